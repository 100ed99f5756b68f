import { isGroup } from '../../src/shared/document/layer-kinds.ts'
import { isTopDesign } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { ViewOptions } from '../engine.ts'
import type { Box, Layer } from '../layer.ts'
import {
  AFFECTS_NO_OTHERS,
  appearanceFlagsOf,
  CLIPS_CHILDREN,
  IS_PLAIN_BOX,
  IS_VISIBLE,
} from './appearance-flags.ts'
import { layersAt } from './hit-test.ts'
import { MeasuredList } from './measured-list.ts'
import { topLevelIndexOf } from './paint-list.ts'
import { MAX_REPAINT_AREAS } from './repaint-areas.ts'

/**
 * The layers of one page in paint order, with their bounding boxes, for painting and hit testing. Queries go through
 * the list and skip a layer with all its descendants if its box is elsewhere. This is faster than a spatial index,
 * because the list is built in one pass and needs no upkeep. An instance is a single entry; the layers inside it aren't
 * in the list.
 */
export class PageScene extends MeasuredList {
  #isUpToDate = false
  #wasRebuilt = false
  /**
   * The changes since the list was last built, so that only the affected part has to be built again. Null if nothing
   * has changed, or if the list was never built.
   */
  #behind: PendingChanges | null = null
  #layersWithTitle: DocNode[] | null = null
  /**
   * Flags that `update` sets for each layer while it runs, by the layer's index: `IS_CHANGED`, `IS_MEASURED_WHOLE`,
   * `CONTAINS_CHANGED` and `LOOKS_DIFFERENT`.
   */
  #notes = new Uint8Array(0)

  constructor(
    readonly page: DocNode,
    view: Pick<ViewOptions, 'outlines' | 'outlineHiddenLayers'> = {},
  ) {
    super(view)
  }

  /**
   * Marks the list as outdated after layers were added, removed or reordered in the document. `changed` are layers with
   * another position or appearance.
   */
  markOutdated(addedOrRemoved: Iterable<DocNode>, changed: Iterable<DocNode>) {
    if (this.#isUpToDate) {
      // the areas in which the layers were before must be repainted, whether the layers were removed or only moved
      for (const nodes of [addedOrRemoved, changed])
        for (const node of nodes)
          if (this.layers[node.paintIndex] === node) this.repaintAreas.addLayer(node.paintIndex)
      this.#behind = { changed: new Set(), touched: new Set() }
    }
    const behind = this.#behind
    if (behind)
      for (const nodes of [addedOrRemoved, changed])
        for (const node of nodes) {
          // skip layers that are now on another page: they are reported again if they return to this one
          if (node.page === this.page) behind.changed.add(node)
          // `node.at` must be read now, because the paint order of another page may soon change it
          if (this.layers[node.paintIndex] === node)
            behind.touched.add(topLevelIndexOf(this.parent, node.paintIndex))
        }
    this.#isUpToDate = false
    this.#layersWithTitle = null
  }

  /**
   * The layers whose names are shown on the canvas, back to front: top-level frames, components and sections, also
   * inside sections.
   */
  get titledLayers(): readonly DocNode[] {
    if (!this.#layersWithTitle) {
      const found: DocNode[] = []
      const visit = (nodes: readonly DocNode[]) => {
        for (const node of nodes) {
          if (!isTopDesign(node)) continue
          found.push(node)
          if (node.type === 'SECTION') visit(node.nodes)
        }
      }
      visit(this.page.nodes)
      this.#layersWithTitle = found
    }
    return this.#layersWithTitle
  }

  /** Returns whether the list was built again since the last call, so that layers may have other indexes. */
  takeRebuiltFlag(): boolean {
    const reordered = this.#wasRebuilt
    this.#wasRebuilt = false
    return reordered
  }

  /** This object, after its list was updated if necessary. */
  get upToDate(): this {
    if (!this.#isUpToDate) this.#updateList()
    return this
  }

  indexOf(node: DocNode): number {
    return this.upToDate.layers[node.paintIndex] === node ? node.paintIndex : -1
  }

  /**
   * Updates the boxes and transforms of changed layers, of the layers inside them, and of their ancestors. Marks the
   * changed areas for repainting.
   */
  update(nodes: readonly DocNode[]) {
    if (!this.#isUpToDate) return
    if (this.#layersWithTitle && this.#changesTitles(nodes, this.#layersWithTitle))
      this.#layersWithTitle = null
    const { layers, parent, end } = this
    if (this.#notes.length < end.length) this.#notes = new Uint8Array(end.length)
    this.#notes.fill(0, 0, layers.length)
    const notes = this.#notes
    for (const node of nodes) {
      const { paintIndex } = node
      if (layers[paintIndex] !== node) continue
      // if a container has changed in another way than by moving, the layers inside are measured together with it, and
      // not individually
      notes[paintIndex] =
        end[paintIndex]! === paintIndex + 1 || this.#hasOnlyMoved(node)
          ? IS_CHANGED
          : IS_CHANGED | IS_MEASURED_WHOLE
      if (!node.appearanceFlags) notes[paintIndex]! |= LOOKS_DIFFERENT
    }
    const outer: DocNode[] = []
    for (const node of nodes) {
      const { paintIndex } = node
      if (layers[paintIndex] !== node) continue
      if (!(node.appearanceFlags & IS_PLAIN_BOX) && node.type === 'VECTOR') this.notePathBeyondLayer(node)
      if (this.#isMeasuredWithContainer(paintIndex)) this.repaintAreas.registerMaskOrBackdrop(node)
      else outer.push(node)
    }
    const stretched = this.#findResizedGroups(outer)
    this.#repaintChanged(outer, stretched)
    const above: number[] = []
    for (const node of outer) {
      const { paintIndex } = node
      const within =
        (notes[parent[paintIndex]!]! & IS_CHANGED) > 0 &&
        this.outermostUnmeasuredIndex(paintIndex) !== paintIndex
      if (within || this.#isMeasuredWithContainer(paintIndex)) {
        // the layer's container is updated as a whole, now or later, so the layer doesn't have to be updated separately
        this.repaintAreas.registerMaskOrBackdrop(node)
        continue
      }
      this.ensureMeasured(paintIndex)
      if (!this.#moveContentsAlong(node)) {
        this.measure(paintIndex)
        if (end[paintIndex]! > paintIndex + 1) notes[paintIndex]! |= IS_MEASURED_WHOLE
      }
      for (let up = parent[paintIndex]!; up >= 0 && !(notes[up]! & CONTAINS_CHANGED); up = parent[up]!) {
        notes[up]! |= CONTAINS_CHANGED
        above.push(up)
      }
    }
    for (const i of above.sort((a, b) => b - a)) this.updatePageBox(i)
    this.#repaintChanged(outer, stretched)
    for (const group of stretched.values()) this.#repaintMovedInGroup(group)
  }

  /**
   * Whether these changes add or remove a layer name that is shown on the canvas. `titled` are the layers whose names
   * were shown before.
   */
  #changesTitles(nodes: readonly DocNode[], titled: readonly DocNode[]): boolean {
    const { page } = this
    const unsure = nodes.filter(
      (node) => !node.appearanceFlags && (node.parent === page || node.parent?.type === 'SECTION'),
    )
    // with many layers, collecting the names again is faster than searching for each layer
    if (unsure.length * titled.length > MAX_TITLE_COMPARISONS) return true
    return unsure.some((node) => !this.#hasOnlyMoved(node) && isTopDesign(node) !== titled.includes(node))
  }

  /**
   * Marks the areas of changed layers for repainting. If a layer's parent changed as well, the parent's area is enough.
   * `resizedGroups`: groups to leave out, whose contents are checked individually.
   */
  #repaintChanged(nodes: readonly DocNode[], resizedGroups: ReadonlyMap<number, ResizedGroup>) {
    const most = nodes.length > MAX_REPAINT_AREAS ? 0 : MAX_REPAINT_AREAS
    for (const { paintIndex } of nodes) {
      if (!(this.#notes[paintIndex]! & IS_CHANGED) || resizedGroups.has(paintIndex)) continue
      const up = this.parent[paintIndex]!
      if (up < 0 || !(this.#notes[up]! & IS_CHANGED)) this.repaintAreas.addLayer(paintIndex, most)
    }
  }

  /**
   * Returns the groups of which only the size has changed, with the old boxes of the layers inside. This happens when a
   * layer in a group is dragged. A group paints nothing itself, so only the layers that really moved have to be
   * repainted.
   */
  #findResizedGroups(nodes: readonly DocNode[]): Map<number, ResizedGroup> {
    const found = new Map<number, ResizedGroup>()
    if (nodes.length > MAX_RESIZED_GROUPS || this.repaintAreas.maskLayers.size || this.view.outlines)
      return found
    for (const node of nodes) {
      const { paintIndex } = node
      const stop = this.end[paintIndex]!
      if (
        stop - paintIndex > MAX_LAYERS_IN_RESIZED_GROUP ||
        this.#hasOnlyMoved(node) ||
        this.#notes[paintIndex]! & LOOKS_DIFFERENT ||
        !isPlainGroup(node)
      )
        continue
      let up =
        this.outermostUnmeasuredIndex(paintIndex) === paintIndex ? this.parent[paintIndex]! : paintIndex
      while (up >= 0 && up !== paintIndex && appearanceFlagsOf(this.layers[up]!) & AFFECTS_NO_OTHERS)
        up = this.parent[up]!
      if (up >= 0) continue
      const matrices = this.matrices.slice(paintIndex * 6, stop * 6)
      found.set(paintIndex, { at: paintIndex, matrices, boxes: this.boxes.slice(paintIndex * 4, stop * 4) })
    }
    return found
  }

  /**
   * After a group was resized, marks the areas to repaint: those of the layers inside that moved or changed themselves.
   */
  #repaintMovedInGroup({ at, matrices, boxes }: ResizedGroup) {
    const differs = (now: Float64Array, was: Float64Array, i: number, count: number) => {
      for (let k = i * count; k < (i + 1) * count; k++) {
        const old = was[k - at * count]!
        // hidden layers have infinite boxes, and the difference of two infinite numbers isn't a number
        if (now[k] !== old && !(Math.abs(now[k]! - old) < POSITION_TOLERANCE)) return true
      }
      return false
    }
    const stop = this.end[at]!
    for (let i = at + 1; i < stop; ) {
      const layer = this.layers[i]!
      const next = this.end[i]!
      const looks = (this.#notes[i]! & LOOKS_DIFFERENT) > 0
      if (!looks && next > i + 1 && isPlainGroup(layer)) {
        i++
        continue
      }
      // repaint a container as a whole if it has effects, or if its contents haven't been measured yet
      const whole = this.closed.has(layer) || !(appearanceFlagsOf(layer) & AFFECTS_NO_OTHERS)
      let harmed = looks || differs(this.matrices, matrices, i, 6) || differs(this.boxes, boxes, i, 4)
      if (whole) for (let k = i + 1; k < next && !harmed; k++) harmed = (this.#notes[k]! & IS_CHANGED) > 0
      if (harmed) {
        this.repaintAreas.addBoxAt(boxes, i - at)
        this.repaintAreas.addBoxAt(this.boxes, i)
      }
      i = harmed || whole ? next : i + 1
    }
  }

  #isMeasuredWithContainer(index: number): boolean {
    for (let up = this.parent[index]!; up >= 0; up = this.parent[up]!)
      if (this.#notes[up]! & IS_MEASURED_WHOLE) return true
    return false
  }

  #hasOnlyMoved(node: DocNode): boolean {
    return node.measuredAppearance === node.appearanceVersion
  }

  /**
   * If a container has only moved since its contents were measured, moves their boxes by the same distance. Returns
   * false if it changed in another way, so that it has to be measured.
   */
  #moveContentsAlong(node: DocNode): boolean {
    if (!this.#hasOnlyMoved(node)) return false
    const { matrices: m, boxes: b } = this
    const k = node.paintIndex * 6
    const [m00, m01, x, m10, m11, y] = [m[k], m[k + 1], m[k + 2]!, m[k + 3], m[k + 4], m[k + 5]!]
    this.place(node.paintIndex)
    if (m00 !== m[k] || m01 !== m[k + 1] || m10 !== m[k + 3] || m11 !== m[k + 4]) return false
    const [dx, dy] = [m[k + 2]! - x, m[k + 5]! - y]
    for (let i = node.paintIndex + 1; i < this.end[node.paintIndex]!; i++) {
      m[i * 6 + 2]! += dx
      m[i * 6 + 5]! += dy
      b[i * 4]! += dx
      b[i * 4 + 1]! += dy
      b[i * 4 + 2]! += dx
      b[i * 4 + 3]! += dy
    }
    this.updatePageBox(node.paintIndex)
    return true
  }

  /**
   * Marks the areas of layers for repainting. The boxes of these layers must be up to date already, as after the list
   * was built again, or if only colours have changed.
   */
  markForRepainting(nodes: Iterable<DocNode>) {
    const { layers } = this.upToDate
    const all: ReadonlySet<DocNode> = nodes instanceof Set ? nodes : new Set(nodes)
    for (const node of all) {
      const { paintIndex, parent } = node
      // a layer's box is part of its parent's box, so the parent's area is enough if both are in the list
      if (layers[paintIndex] !== node || (parent && all.has(parent) && layers[parent.paintIndex] === parent))
        continue
      this.ensureMeasured(paintIndex)
      this.repaintAreas.addLayer(paintIndex)
    }
  }

  /**
   * Visits the layers whose boxes overlap an area of the page, back to front. `visit` receives a layer's index and
   * returns whether to continue with the layers inside ('into'), with those after it ('over') or not at all ('stop').
   */
  visitLayersIn({ x, y, width, height }: Box, visit: (i: number) => 'into' | 'over' | 'stop'): void {
    const { layers, end } = this.upToDate
    const [left, top, right, bottom] = [x, y, x + width, y + height]
    const b = this.boxes
    for (let i = 0; i < layers.length; ) {
      const at = i * 4
      const meets = b[at]! <= right && b[at + 2]! >= left && b[at + 1]! <= bottom && b[at + 3]! >= top
      const next = meets ? visit(i) : 'over'
      if (next === 'stop') return
      if (next === 'into' && end[i]! > i + 1) this.ensureChildrenMeasured(i++)
      else i = end[i]!
    }
  }

  #isInsideArea(index: number, { x, y, width, height }: Box): boolean {
    const b = this.boxes
    const at = index * 4
    return b[at]! >= x && b[at + 1]! >= y && b[at + 2]! <= x + width && b[at + 3]! <= y + height
  }

  /** Counts the layers that overlap an area of the page, up to `limit`. Hidden layers may be included. */
  countLayersIn(area: Box, limit: number): number {
    let count = 0
    this.visitLayersIn(area, (i) => {
      if (++count >= limit) return 'stop'
      if (!this.closed.has(this.layers[i]!) || !this.#isInsideArea(i, area)) return 'into'
      count += this.end[i]! - i - 1
      return 'over'
    })
    return Math.min(count, limit)
  }

  /**
   * Returns the layers at a point of the page, topmost first. `maxDistance`: the maximum distance between the point and
   * a layer.
   */
  layersAtPoint(x: number, y: number, maxDistance: number): Layer[] {
    return layersAt(this, x, y, maxDistance)
  }

  #updateList() {
    const behind = this.#behind
    this.#behind = null
    this.#isUpToDate = true
    this.#wasRebuilt = true
    if (behind) return this.#rebuildChangedSection(behind)
    this.list(this.page.nodes, 0, 0)
    for (let top = 0; top < this.layers.length; top = this.end[top]!) {
      this.registerContents(top)
      this.measure(top)
    }
  }

  /**
   * Updates the list after changes. Only the section from the first to the last top-level layer with a change is built
   * again.
   */
  #rebuildChangedSection({ changed, touched }: PendingChanges) {
    const { layers, end, parent } = this
    const tops = this.page.nodes
    const moved = new Set([...changed].map((node) => topLevelLayerOf(node, this.page)))
    const stays = (top: DocNode, at: number) =>
      layers[at] === top && parent[at] === -1 && !moved.has(top) && !touched.has(at)
    let [first, start] = [0, 0]
    for (; first < tops.length && stays(tops[first]!, start); first++) start = end[start]!
    let [last, stop] = [tops.length, layers.length]
    for (; last > first; last--) {
      const top = tops[last - 1]!
      if (!stays(top, top.paintIndex) || end[top.paintIndex] !== stop) break
      stop = top.paintIndex
    }
    const before: FormerSection = {
      start,
      layers: layers.slice(start, stop),
      end: end.slice(start, stop),
      parent: parent.slice(start, stop),
      matrices: this.matrices.slice(start * 6, stop * 6),
      boxes: this.boxes.slice(start * 4, stop * 4),
      closed: new Set(),
      were: [],
      fresh: new Set(),
    }
    if (this.closed.size)
      for (const node of before.layers) if (node && this.closed.delete(node)) before.closed.add(node)
    const until = this.list(tops.slice(first, last), start, stop, (node, at) => {
      if (before.layers[node.paintIndex - start] === node) before.were[at - start] = node.paintIndex - start
    })
    for (const node of changed) if (layers[node.paintIndex] === node) before.fresh.add(node.paintIndex)
    for (let top = start; top < until; top = this.end[top]!)
      if (!this.#reuseMeasurements(top, before)) this.#remeasureChanged(top, before)
  }

  /**
   * Copies the old transforms and boxes of a top-level layer and its contents to their new indexes. Returns false if
   * the layer or its contents have changed, so that they must be measured.
   */
  #reuseMeasurements(
    top: number,
    { start, layers, end, matrices, boxes, closed, were, fresh }: FormerSection,
  ): boolean {
    const was = were[top - start] ?? -1
    const size = this.end[top]! - top
    if (was < 0 || end[was]! - start - was !== size) return false
    for (let k = 0; k < size; k++)
      if (fresh.has(top + k) || (layers[was + k] && were[top - start + k] !== was + k)) return false
    this.matrices.set(matrices.subarray(was * 6, (was + size) * 6), top * 6)
    this.boxes.set(boxes.subarray(was * 4, (was + size) * 4), top * 4)
    if (closed.size)
      for (const node of this.layers.slice(top, top + size))
        if (node && closed.has(node)) this.closed.add(node)
    return true
  }

  /**
   * Updates a top-level layer in which something changed. Computes new boxes only for the changed layers, the layers
   * inside them and their ancestors.
   */
  #remeasureChanged(top: number, { start, layers, parent, end, boxes, closed, were, fresh }: FormerSection) {
    const stop = this.end[top]!
    const known = were[top - start] !== undefined
    const placed: number[] = []
    for (let i = top; i < stop; i++) {
      const [layer, was, up] = [this.layers[i]!, were[i - start] ?? -1, this.parent[i]!]
      const stayed = known && was >= 0 && layers[parent[was]! - start] === this.layers[up]
      if (!stayed || fresh.has(up)) fresh.add(i)
      this.place(i)
      placed.push(i)
      if (!closed.has(layer) && !layer.isUnopened) continue
      if (this.clips(layer)) {
        this.closed.add(layer)
        this.registerContents(i)
        i = this.end[i]! - 1
      } else {
        fresh.add(i)
        layer.createChildren()
      }
    }
    for (const i of placed.reverse()) {
      const was = were[i - start] ?? -1
      // the old box is still valid, unless layers inside were added or removed, which changes their number
      if (!fresh.has(i) && this.end[i]! - i === end[was]! - start - was) {
        for (let k = 0; k < 4; k++) this.boxes[i * 4 + k] = boxes[was * 4 + k]!
        continue
      }
      if (i > top) fresh.add(this.parent[i]!)
      this.updatePageBox(i)
    }
  }
}

/** The layer changed in the current update. */
const IS_CHANGED = 1
/** The layer is measured together with all layers inside it, so that these need no update of their own. */
const IS_MEASURED_WHOLE = 2
/** The layer contains a changed layer, so the box of the containing layer must be computed again. */
const CONTAINS_CHANGED = 4
/** The layer changed its appearance, and not only its position or size. */
const LOOKS_DIFFERENT = 8
/**
 * Maximum number of comparisons to find out whether a change affects the layer names on the canvas. Beyond this, the
 * names are collected again.
 */
const MAX_TITLE_COMPARISONS = 1_000_000
/**
 * Maximum number of resized groups for which an update finds out which layers in them moved. With more groups, it
 * repaints them completely.
 */
const MAX_RESIZED_GROUPS = 16
/** Maximum number of layers in a resized group for which an update finds out which of them moved. */
const MAX_LAYERS_IN_RESIZED_GROUP = 5000
/**
 * Differences between old and new positions that are smaller than this are rounding errors, and don't cause repainting.
 * They occur when a group's corner moves and the positions of its layers are changed in the opposite direction, so that
 * these stay in place.
 */
const POSITION_TOLERANCE = 1e-6

/**
 * The transforms and boxes of a group and of the layers inside, as they were before a change. `at` is the group's
 * index.
 */
interface ResizedGroup extends Pick<MeasuredList, 'matrices' | 'boxes'> {
  at: number
}

/**
 * Whether a layer is a visible group that paints only its children, without a fill, effects or clipping. Also false if
 * anything but the group's position and size has changed.
 */
function isPlainGroup(node: DocNode): boolean {
  const { appearanceFlags, rec } = node
  return (
    (appearanceFlags & (IS_PLAIN_BOX | AFFECTS_NO_OTHERS | CLIPS_CHILDREN | IS_VISIBLE)) ===
      (IS_PLAIN_BOX | AFFECTS_NO_OTHERS | IS_VISIBLE) &&
    isGroup(rec) &&
    !rec.fillPaints?.length
  )
}

interface PendingChanges {
  changed: Set<DocNode>
  /** The old indexes of the top-level layers in which something changed. */
  touched: Set<number>
}

/** The state of a section of the list before it was built again. `start` is the index of its first layer. */
interface FormerSection extends Pick<MeasuredList, 'layers' | 'end' | 'parent' | 'matrices' | 'boxes'> {
  start: number
  closed: Set<DocNode>
  /**
   * For each layer in the new section, its index in the old one, both relative to `start`. Undefined for added layers.
   */
  were: (number | undefined)[]
  /** The indexes, in the new list, of the layers that need a new box. */
  fresh: Set<number>
}

function topLevelLayerOf(node: DocNode, page: DocNode): DocNode | null {
  // the parents of a node that is on no page can form a cycle
  let top = node.page === page ? node : null
  while (top && top.parent !== page) top = top.parent
  return top
}
