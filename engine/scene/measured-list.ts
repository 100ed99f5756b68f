import { expandBox, extendBox, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { pathBounds } from '../../src/shared/look/path-data.ts'
import { clipsChildren } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { ViewOptions } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Box, Matrix } from '../layer.ts'
import { outlineOf } from '../look/outline.ts'
import {
  appearanceFlagsOf,
  CLIPS_CHILDREN,
  changesHowChildrenLook,
  estimatePaintedBox,
  IS_PLAIN_BOX,
  IS_VISIBLE,
} from './appearance-flags.ts'
import { PaintList } from './paint-list.ts'
import { RepaintAreas } from './repaint-areas.ts'

/**
 * If a clipping container has at least this many layers inside, the bounding boxes of these layers are computed only
 * when they are needed.
 */
const MIN_POSTPONED_LAYERS = 2

/**
 * A page's layers in paint order, with their transforms and bounding boxes on the page. For layers inside large
 * clipping containers, these are computed only when they are needed.
 */
export abstract class MeasuredList extends PaintList {
  /**
   * Containers whose contents haven't been measured yet. They clip their contents, so their own bounding boxes are
   * enough until a query needs a layer inside. Thanks to this, the contents of a file that was just opened needn't be
   * decoded at once.
   */
  protected readonly closed = new Set<DocNode>()
  /**
   * Paths that currently extend beyond the size of their layer, with their bounding boxes in the layer's coordinates.
   * This happens while the user drags points of a path, as the layer's size is updated at the end of the drag.
   */
  readonly #pathsBeyondLayer = new Map<DocNode, Box>()
  readonly repaintAreas = new RepaintAreas(this)

  constructor(
    /** View options. In outline mode, nothing is clipped, and hidden layers can be visible. */
    readonly view: Pick<ViewOptions, 'outlines' | 'outlineHiddenLayers'>,
  ) {
    super()
  }

  /**
   * Whether the bounding box of the layer at this index, extended by `margin` on each side, overlaps an area of the
   * page.
   */
  overlapsArea(index: number, { x, y, width, height }: Box, margin = 0): boolean {
    this.ensureMeasured(index)
    const b = this.boxes
    const at = index * 4
    return (
      b[at]! <= x + width + margin &&
      b[at + 2]! >= x - margin &&
      b[at + 1]! <= y + height + margin &&
      b[at + 3]! >= y - margin
    )
  }

  pageMatrixAt(index: number): Matrix {
    this.ensureMeasured(index)
    const m = this.matrices
    const at = index * 6
    return {
      m00: m[at]!,
      m01: m[at + 1]!,
      m02: m[at + 2]!,
      m10: m[at + 3]!,
      m11: m[at + 4]!,
      m12: m[at + 5]!,
    }
  }

  pageBoxAt(index: number): Box | null {
    this.ensureMeasured(index)
    const b = this.boxes
    const at = index * 4
    const width = b[at + 2]! - b[at]!
    return width >= 0 ? { x: b[at]!, y: b[at + 1]!, width, height: b[at + 3]! - b[at + 1]! } : null
  }

  /** Makes sure that the transform and the bounding box of the layer at this index are computed. */
  ensureMeasured(index: number) {
    for (
      let up = this.outermostUnmeasuredIndex(index);
      up !== index;
      up = this.outermostUnmeasuredIndex(index)
    )
      this.ensureChildrenMeasured(up)
  }

  /**
   * Returns the index of the outermost container around a layer whose contents haven't been measured yet. If there is
   * none, returns the layer's own index.
   */
  outermostUnmeasuredIndex(index: number): number {
    let found = index
    if (this.closed.size)
      for (let up = this.parent[index]!; up >= 0; up = this.parent[up]!)
        if (this.closed.has(this.layers[up]!)) found = up
    return found
  }

  /** Makes sure that the transforms and bounding boxes of a container's children are computed. */
  ensureChildrenMeasured(index: number) {
    if (this.closed.delete(this.layers[index]!)) this.#measureChildren(index)
  }

  /**
   * Computes the transform and the bounding box of a layer on the page, and those of the layers inside. Layers inside
   * large clipping containers are measured later, when they are needed.
   */
  protected measure(index: number) {
    const layer = this.layers[index]!
    const inside = this.end[index]! - index - 1
    this.place(index)
    if (inside > 0) {
      layer.measuredAppearance = layer.appearanceVersion
      if (inside >= MIN_POSTPONED_LAYERS && this.clips(layer)) this.closed.add(layer)
      else {
        this.closed.delete(layer)
        this.#measureChildren(index)
      }
    }
    this.updatePageBox(index)
  }

  #measureChildren(parentIndex: number) {
    this.layers[parentIndex]!.createChildren()
    for (let child = parentIndex + 1; child < this.end[parentIndex]!; child = this.end[child]!)
      this.measure(child)
  }

  protected registerContents(i: number) {
    for (let inner = i + 1; inner < this.end[i]!; inner++) {
      const layer = this.layers[inner]
      if (!layer) return
      this.repaintAreas.registerMaskOrBackdrop(layer)
      if (!this.layers[inner + 1]) inner = this.end[inner]! - 1
    }
  }

  protected notePathBeyondLayer(node: DocNode) {
    const path = pathBounds(outlineOf(node).line)
    const { x, y } = node.size
    if (path && (path.x0 < -0.5 || path.y0 < -0.5 || path.x1 > x + 0.5 || path.y1 > y + 0.5))
      this.#pathsBeyondLayer.set(node, {
        x: path.x0,
        y: path.y0,
        width: path.x1 - path.x0,
        height: path.y1 - path.y0,
      })
    else this.#pathsBeyondLayer.delete(node)
  }

  protected clips(layer: DocNode): boolean {
    if (this.view.outlines) return false
    const gist = appearanceFlagsOf(layer)
    return gist ? (gist & CLIPS_CHILDREN) > 0 : clipsChildren(layer)
  }

  #isShown(layer: DocNode, appearanceFlags: number): boolean {
    const visible = appearanceFlags ? (appearanceFlags & IS_VISIBLE) > 0 : layer.get('visible')
    return visible || !!(this.view.outlines && this.view.outlineHiddenLayers)
  }

  /** Computes a layer's transform on the page from that of its parent. */
  protected place(index: number) {
    const t = this.layers[index]!.transform
    const m = this.matrices
    const at = index * 6
    const up = this.parent[index]! * 6
    if (up < 0) {
      m[at] = t.m00
      m[at + 1] = t.m01
      m[at + 2] = t.m02
      m[at + 3] = t.m10
      m[at + 4] = t.m11
      m[at + 5] = t.m12
      return
    }
    const a = m[up]!
    const b = m[up + 1]!
    const c = m[up + 3]!
    const d = m[up + 4]!
    m[at] = a * t.m00 + b * t.m10
    m[at + 1] = a * t.m01 + b * t.m11
    m[at + 2] = a * t.m02 + b * t.m12 + m[up + 2]!
    m[at + 3] = c * t.m00 + d * t.m10
    m[at + 4] = c * t.m01 + d * t.m11
    m[at + 5] = c * t.m02 + d * t.m12 + m[up + 5]!
  }

  /** Computes a layer's bounding box on the page. The boxes of its children must be up to date. */
  protected updatePageBox(index: number) {
    const layer = this.layers[index]!
    const b = this.boxes
    const at = index * 4
    const gist = appearanceFlagsOf(layer)
    this.repaintAreas.registerMaskOrBackdrop(layer)
    if (layer.type === 'INSTANCE') this.repaintAreas.updateInstanceBackdrop(layer)
    if (!this.#isShown(layer, gist)) {
      // an empty box hides the whole subtree from every query
      b[at] = b[at + 1] = Number.POSITIVE_INFINITY
      b[at + 2] = b[at + 3] = Number.NEGATIVE_INFINITY
      return
    }
    const m = this.matrices
    const k = index * 6
    let left = m[k + 2]!
    let top = m[k + 5]!
    let { x: width, y: height } = layer.size
    // How far the layer's effects and strokes extend beyond its size on each side. Children outside that size get the
    // same effects, so their boxes are extended as well.
    let [west, north, east, south] = [0, 0, 0, 0]
    if (this.#pathsBeyondLayer.size || !(gist & IS_PLAIN_BOX)) {
      let ink = estimatePaintedBox(layer) ?? hooks.paintedBoxOf(layer)
      if (this.end[index]! > index + 1 && layer.type !== 'TRANSFORM' && changesHowChildrenLook(layer)) {
        const turned = { m00: m[k]!, m01: m[k + 1]!, m02: 0, m10: m[k + 3]!, m11: m[k + 4]!, m12: 0 }
        const reach = transformedBounds(turned, ink.x, ink.y, ink.width - width, ink.height - height)
        ;[west, north, east, south] = [reach.x, reach.y, reach.x + reach.width, reach.y + reach.height]
      }
      const path = this.#pathsBeyondLayer.get(layer)
      if (path) ink = extendBox(ink, expandBox(path, Math.max(0, -ink.x, -ink.y)))
      const open = layer.type === 'INSTANCE' && !this.clips(layer)
      const shown = open ? hooks.contentOutsideBox(layer, !!this.view.outlines) : null
      if (shown) ink = extendBox(ink, shown)
      left += m[k]! * ink.x + m[k + 1]! * ink.y
      top += m[k + 3]! * ink.x + m[k + 4]! * ink.y
      width = ink.width
      height = ink.height
    }
    const ax = m[k]! * width
    const ay = m[k + 3]! * width
    const bx = m[k + 1]! * height
    const by = m[k + 4]! * height
    let x0 = left + Math.min(0, ax) + Math.min(0, bx)
    let y0 = top + Math.min(0, ay) + Math.min(0, by)
    let x1 = left + Math.max(0, ax) + Math.max(0, bx)
    let y1 = top + Math.max(0, ay) + Math.max(0, by)
    if (this.end[index]! > index + 1 && !this.clips(layer)) {
      for (let child = index + 1; child < this.end[index]!; child = this.end[child]!) {
        const c = child * 4
        if (b[c]! + west < x0) x0 = b[c]! + west
        if (b[c + 1]! + north < y0) y0 = b[c + 1]! + north
        if (b[c + 2]! + east > x1) x1 = b[c + 2]! + east
        if (b[c + 3]! + south > y1) y1 = b[c + 3]! + south
      }
    }
    b[at] = x0
    b[at + 1] = y0
    b[at + 2] = x1
    b[at + 3] = y1
  }
}
