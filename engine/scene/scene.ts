import { isGroup } from '../../src/shared/document/kinds.ts'
import { isTopDesign } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { ViewOptions } from '../engine.ts'
import type { Box, Layer } from '../layer.ts'
import { MeasuredList } from './boxes.ts'
import { MOST_DAMAGE } from './damage.ts'
import { BOX, CLIPS, gistOf, QUIET, VISIBLE } from './gist.ts'
import { layersAt } from './hits.ts'
import { topOf } from './list.ts'

/**
 * One page's layers in paint order with their boxes on the page. Queries walk the list and jump over a whole
 * subtree when its box misses, which beats a spatial tree: it is built in one pass and costs nothing to keep.
 * An instance is one entry; what it shows is walked when something looks inside.
 */
export class PageScene extends MeasuredList {
  #built = false
  #reordered = false
  /** What the list has to catch up with since child lists changed; the rest of it stays. */
  #behind: Behind | null = null
  #titled: DocNode[] | null = null
  /** What an update knows of each place. */
  #notes = new Uint8Array(0)

  constructor(
    readonly page: DocNode,
    view: Pick<ViewOptions, 'outlines' | 'outlineHiddenLayers'> = {},
  ) {
    super(view)
  }

  /** Child lists changed: the listed layers came or went, and `changed` ones look or lie differently. */
  reset(listed: Iterable<DocNode>, changed: Iterable<DocNode>) {
    if (this.#built) {
      // where they were: some are gone from there, whether they left the list or only moved meanwhile
      for (const nodes of [listed, changed])
        for (const node of nodes) if (this.layers[node.at] === node) this.damage.add(node.at)
      this.#behind = { changed: new Set(), touched: new Set() }
    }
    const behind = this.#behind
    if (behind)
      for (const nodes of [listed, changed])
        for (const node of nodes) {
          // who comes back to the page is told of anew
          if (node.page === this.page) behind.changed.add(node)
          // asked now: another page may soon give it another place
          if (this.layers[node.at] === node) behind.touched.add(topOf(this.parent, node.at))
        }
    this.#built = false
    this.#titled = null
  }

  /** Layers that show their name on the canvas, back to front. */
  get titled(): readonly DocNode[] {
    if (!this.#titled) {
      const found: DocNode[] = []
      const visit = (nodes: readonly DocNode[]) => {
        for (const node of nodes) {
          if (!isTopDesign(node)) continue
          found.push(node)
          if (node.type === 'SECTION') visit(node.nodes)
        }
      }
      visit(this.page.nodes)
      this.#titled = found
    }
    return this.#titled
  }

  /** Whether places in the list have moved since the painter last asked. */
  takeReordered(): boolean {
    const reordered = this.#reordered
    this.#reordered = false
    return reordered
  }

  get ready(): this {
    if (!this.#built) this.#build()
    return this
  }

  indexOf(node: DocNode): number {
    return this.ready.layers[node.at] === node ? node.at : -1
  }

  /** Boxes and matrices of changed layers, with all that moved along or lies around them. */
  update(nodes: readonly DocNode[]) {
    if (!this.#built) return
    if (this.#titled && this.#retitles(nodes, this.#titled)) this.#titled = null
    const { layers, parent, end } = this
    if (this.#notes.length < end.length) this.#notes = new Uint8Array(end.length)
    this.#notes.fill(0, 0, layers.length)
    const notes = this.#notes
    for (const node of nodes) {
      const { at } = node
      if (layers[at] !== node) continue
      // what lies in the others needs no measuring of its own
      notes[at] = end[at]! === at + 1 || this.#onlyMoved(node) ? CHANGED : CHANGED | MEASURED
      if (!node.gist) notes[at]! |= LOOKS
    }
    const outer: DocNode[] = []
    for (const node of nodes) {
      const { at } = node
      if (layers[at] !== node) continue
      if (!(node.gist & BOX) && node.type === 'VECTOR') this.outgrow(node)
      if (this.#liesInMeasured(at)) this.damage.note(node)
      else outer.push(node)
    }
    const stretched = this.#stretched(outer)
    this.#harmOuter(outer, stretched)
    const above: number[] = []
    for (const node of outer) {
      const { at } = node
      const within = (notes[parent[at]!]! & CHANGED) > 0 && this.closedAround(at) !== at
      if (within || this.#liesInMeasured(at)) {
        // nobody may look there for long
        this.damage.note(node)
        continue
      }
      this.reveal(at)
      if (!this.#moveAlong(node)) {
        this.measure(at)
        if (end[at]! > at + 1) notes[at]! |= MEASURED
      }
      for (let up = parent[at]!; up >= 0 && !(notes[up]! & ABOVE); up = parent[up]!) {
        notes[up]! |= ABOVE
        above.push(up)
      }
    }
    for (const i of above.sort((a, b) => b - a)) this.surround(i)
    this.#harmOuter(outer, stretched)
    for (const group of stretched.values()) this.#harmInside(group)
  }

  /** Whether others than `titled` layers have a title now. */
  #retitles(nodes: readonly DocNode[], titled: readonly DocNode[]): boolean {
    const { page } = this
    const unsure = nodes.filter(
      (node) => !node.gist && (node.parent === page || node.parent?.type === 'SECTION'),
    )
    // listing the titles anew is quicker than looking for many layers among them
    if (unsure.length * titled.length > MOST_COMPARED) return true
    return unsure.some((node) => !this.#onlyMoved(node) && isTopDesign(node) !== titled.includes(node))
  }

  /** The box of what lies around a layer holds that of the layer; the page itself has none. */
  #harmOuter(nodes: readonly DocNode[], but: ReadonlyMap<number, Stretched>) {
    const most = nodes.length > MOST_DAMAGE ? 0 : MOST_DAMAGE
    for (const { at } of nodes) {
      if (!(this.#notes[at]! & CHANGED) || but.has(at)) continue
      const up = this.parent[at]!
      if (up < 0 || !(this.#notes[up]! & CHANGED)) this.damage.add(at, most)
    }
  }

  /**
   * Groups that took another size, as they do around a layer that is dragged in them. They show nothing themselves, so
   * only what really moved in them has to be painted.
   */
  #stretched(nodes: readonly DocNode[]): Map<number, Stretched> {
    const found = new Map<number, Stretched>()
    if (nodes.length > MOST_STRETCHED || this.damage.masks.size || this.view.outlines) return found
    for (const node of nodes) {
      const { at } = node
      const stop = this.end[at]!
      if (stop - at > MOST_INSIDE || this.#onlyMoved(node) || this.#notes[at]! & LOOKS || !isBare(node))
        continue
      let up = this.closedAround(at) === at ? this.parent[at]! : at
      while (up >= 0 && up !== at && gistOf(this.layers[up]!) & QUIET) up = this.parent[up]!
      if (up >= 0) continue
      const matrices = this.matrices.slice(at * 6, stop * 6)
      found.set(at, { at, matrices, boxes: this.boxes.slice(at * 4, stop * 4) })
    }
    return found
  }

  #harmInside({ at, matrices, boxes }: Stretched) {
    const differs = (now: Float64Array, was: Float64Array, i: number, count: number) => {
      for (let k = i * count; k < (i + 1) * count; k++) {
        const old = was[k - at * count]!
        // endless ones are equal, too
        if (now[k] !== old && !(Math.abs(now[k]! - old) < SAME)) return true
      }
      return false
    }
    const stop = this.end[at]!
    for (let i = at + 1; i < stop; ) {
      const layer = this.layers[i]!
      const next = this.end[i]!
      const looks = (this.#notes[i]! & LOOKS) > 0
      if (!looks && next > i + 1 && isBare(layer)) {
        i++
        continue
      }
      // what lies in one with effects, or in one that nobody looked into, shows in its box
      const whole = this.closed.has(layer) || !(gistOf(layer) & QUIET)
      let harmed = looks || differs(this.matrices, matrices, i, 6) || differs(this.boxes, boxes, i, 4)
      if (whole) for (let k = i + 1; k < next && !harmed; k++) harmed = (this.#notes[k]! & CHANGED) > 0
      if (harmed) {
        this.damage.addBox(boxes, i - at)
        this.damage.addBox(this.boxes, i)
      }
      i = harmed || whole ? next : i + 1
    }
  }

  #liesInMeasured(i: number): boolean {
    for (let up = this.parent[i]!; up >= 0; up = this.parent[up]!)
      if (this.#notes[up]! & MEASURED) return true
    return false
  }

  #onlyMoved(node: DocNode): boolean {
    return node.measured === node.look
  }

  /** A container that only went elsewhere since it was last measured takes all boxes in it along. */
  #moveAlong(node: DocNode): boolean {
    if (!this.#onlyMoved(node)) return false
    const { matrices: m, boxes: b } = this
    const k = node.at * 6
    const [m00, m01, x, m10, m11, y] = [m[k], m[k + 1], m[k + 2]!, m[k + 3], m[k + 4], m[k + 5]!]
    this.place(node.at)
    if (m00 !== m[k] || m01 !== m[k + 1] || m10 !== m[k + 3] || m11 !== m[k + 4]) return false
    const [dx, dy] = [m[k + 2]! - x, m[k + 5]! - y]
    for (let i = node.at + 1; i < this.end[node.at]!; i++) {
      m[i * 6 + 2]! += dx
      m[i * 6 + 5]! += dy
      b[i * 4]! += dx
      b[i * 4 + 1]! += dy
      b[i * 4 + 2]! += dx
      b[i * 4 + 3]! += dy
    }
    this.surround(node.at)
    return true
  }

  /** The boxes of layers that need no measuring: those that came before a reset, those in new colours. */
  harm(nodes: Iterable<DocNode>) {
    const { layers } = this.ready
    const all = nodes instanceof Set ? nodes : new Set(nodes)
    for (const node of all) {
      const { at, parent } = node
      // the box of what lies around a layer holds that of the layer; the page itself has none
      if (layers[at] !== node || (parent && all.has(parent) && layers[parent.at] === parent)) continue
      this.reveal(node.at)
      this.damage.add(node.at)
    }
  }

  /** Visits the places of the layers whose boxes meet a box on the page, back to front; each says how to go on. */
  walk({ x, y, width, height }: Box, visit: (i: number) => 'into' | 'over' | 'stop'): void {
    const { layers, end } = this.ready
    const [left, top, right, bottom] = [x, y, x + width, y + height]
    const b = this.boxes
    for (let i = 0; i < layers.length; ) {
      const at = i * 4
      const meets = b[at]! <= right && b[at + 2]! >= left && b[at + 1]! <= bottom && b[at + 3]! >= top
      const next = meets ? visit(i) : 'over'
      if (next === 'stop') return
      if (next === 'into' && end[i]! > i + 1) this.lookInside(i++)
      else i = end[i]!
    }
  }

  #isWithin(i: number, { x, y, width, height }: Box): boolean {
    const b = this.boxes
    const at = i * 4
    return b[at]! >= x && b[at + 1]! >= y && b[at + 2]! <= x + width && b[at + 3]! <= y + height
  }

  /** How many layers meet a box, counted up to a limit; hidden ones may count. */
  countWithin(box: Box, limit: number): number {
    let count = 0
    this.walk(box, (i) => {
      if (++count >= limit) return 'stop'
      if (!this.closed.has(this.layers[i]!) || !this.#isWithin(i, box)) return 'into'
      count += this.end[i]! - i - 1
      return 'over'
    })
    return Math.min(count, limit)
  }

  /** Everything under a page point, topmost first. */
  hits(x: number, y: number, reach: number): Layer[] {
    return layersAt(this, x, y, reach)
  }

  #build() {
    const behind = this.#behind
    this.#behind = null
    this.#built = true
    this.#reordered = true
    if (behind) return this.#catchUp(behind)
    this.list(this.page.nodes, 0, 0)
    for (let top = 0; top < this.layers.length; top = this.end[top]!) {
      this.noteInside(top)
      this.measure(top)
    }
  }

  /** Lists anew only from the first top layer in which something changed to the last. */
  #catchUp({ changed, touched }: Behind) {
    const { layers, end, parent } = this
    const tops = this.page.nodes
    const moved = new Set([...changed].map((node) => topLayer(node, this.page)))
    const stays = (top: DocNode, at: number) =>
      layers[at] === top && parent[at] === -1 && !moved.has(top) && !touched.has(at)
    let [first, start] = [0, 0]
    for (; first < tops.length && stays(tops[first]!, start); first++) start = end[start]!
    let [last, stop] = [tops.length, layers.length]
    for (; last > first; last--) {
      const top = tops[last - 1]!
      if (!stays(top, top.at) || end[top.at] !== stop) break
      stop = top.at
    }
    const before: Before = {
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
      if (before.layers[node.at - start] === node) before.were[at - start] = node.at - start
    })
    for (const node of changed) if (layers[node.at] === node) before.fresh.add(node.at)
    for (let top = start; top < until; top = this.end[top]!)
      if (!this.#takeOver(top, before)) this.#renew(top, before)
  }

  /** A top layer in which nothing changed keeps all it had. */
  #takeOver(top: number, { start, layers, end, matrices, boxes, closed, were, fresh }: Before): boolean {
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

  /** In the others, boxes are made anew for what changed, what lies in it and what lies around it. */
  #renew(top: number, { start, layers, parent, end, boxes, closed, were, fresh }: Before) {
    const stop = this.end[top]!
    const known = were[top - start] !== undefined
    const placed: number[] = []
    for (let i = top; i < stop; i++) {
      const [layer, was, up] = [this.layers[i]!, were[i - start] ?? -1, this.parent[i]!]
      const stayed = known && was >= 0 && layers[parent[was]! - start] === this.layers[up]
      if (!stayed || fresh.has(up)) fresh.add(i)
      this.place(i)
      placed.push(i)
      if (!closed.has(layer) && !layer.packed) continue
      if (this.clips(layer)) {
        this.closed.add(layer)
        this.noteInside(i)
        i = this.end[i]! - 1
      } else {
        fresh.add(i)
        layer.unpack()
      }
    }
    for (const i of placed.reverse()) {
      const was = were[i - start] ?? -1
      // another number of layers inside: some came or went
      if (!fresh.has(i) && this.end[i]! - i === end[was]! - start - was) {
        for (let k = 0; k < 4; k++) this.boxes[i * 4 + k] = boxes[was * 4 + k]!
        continue
      }
      if (i > top) fresh.add(this.parent[i]!)
      this.surround(i)
    }
  }
}

const CHANGED = 1
const MEASURED = 2
/** Something that changed lies in it. */
const ABOVE = 4
/** It changed in more than its box: what was known of its look is forgotten until it is measured. */
const LOOKS = 8
const MOST_COMPARED = 1_000_000
/** So many groups at once, each with so many layers, are looked through for what moved in them. */
const MOST_STRETCHED = 16
const MOST_INSIDE = 5000
/** A group's corner moves, and its layers back by as much: what rounding leaves of that nobody sees. */
const SAME = 1e-6

/** A group as it was before it took another size. */
interface Stretched extends Pick<MeasuredList, 'matrices' | 'boxes'> {
  at: number
}

/** Whether a layer shows only what lies in it, and looks as it did apart from its size. */
function isBare(node: DocNode): boolean {
  const { gist, rec } = node
  return (
    (gist & (BOX | QUIET | CLIPS | VISIBLE)) === (BOX | QUIET | VISIBLE) &&
    isGroup(rec) &&
    !rec.fillPaints?.length
  )
}

interface Behind {
  changed: Set<DocNode>
  /** Places of the top layers in which those were. */
  touched: Set<number>
}

/** A stretch of the list as it was, from the place `start` on. */
interface Before extends Pick<MeasuredList, 'layers' | 'end' | 'parent' | 'matrices' | 'boxes'> {
  start: number
  closed: Set<DocNode>
  /** For each layer that is listed there now, where in the stretch it was; nothing for those that came. */
  were: (number | undefined)[]
  /** Places in the new list that need new boxes. */
  fresh: Set<number>
}

function topLayer(node: DocNode, page: DocNode): DocNode | null {
  // the parents of a layer on no page may form a circle
  let top = node.page === page ? node : null
  while (top && top.parent !== page) top = top.parent
  return top
}
