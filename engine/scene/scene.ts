import { apply, invert, multiply, overlaps, union } from '../../src/shared/geometry/matrix.ts'
import { pathBounds } from '../../src/shared/look/path.ts'
import { largeArray } from '../../src/shared/reserve.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { isBackdropType, Trait } from '../doc/traits.ts'
import type { ViewOptions } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { paintOrder } from '../layout/order.ts'
import { roughHeight } from '../look/bounds.ts'
import { outline } from '../look/outline.ts'
import { listLayers, type Stretch } from './listing.ts'

/** What they show changes far from a child that changes. */
const MADE_OF_CHILDREN = new Set(['BOOLEAN_OPERATION', 'TRANSFORM'])
/** More changed boxes than this are told as one around them all. */
const MOST_DAMAGE = 256

/**
 * One page's layers in paint order with their boxes on the page. Queries walk the list and jump over a whole
 * subtree when its box misses, which beats a spatial tree: it is built in one pass and costs nothing to keep.
 * An instance is one entry; what it shows is walked when something looks inside.
 */
export class PageScene {
  /** The places of what lies in packed layers are kept empty; those are closed, and looking inside fills them. */
  layers: (DocNode | undefined)[] = []
  /** The place after the last layer of the subtree that begins here. */
  end = new Int32Array(0)
  /** Place of the parent, −1 for the page. */
  parent = new Int32Array(0)
  /** From layer to page space, six numbers each. */
  matrices = new Float64Array(0)
  /** Ink on the page as left, top, right, bottom: own and, where it isn't clipped, that of what lies inside. */
  boxes = new Float64Array(0)
  #built = false
  #reordered = false
  /**
   * Large containers that cut off what lies in them: that has neither matrices nor boxes, and its records stay
   * unread, until somebody looks inside.
   */
  readonly #closed = new Set<DocNode>()
  /** What the list has to catch up with since child lists changed; the rest of it stays. */
  #behind: Behind | null = null
  /** Boxes on the page that look different since the painter last asked; null: everything. */
  #damage: Box[] | null = null
  /** Damage that the painter hears of later; while damage goes there, the other is kept here. */
  #aside: Box[] | null = []
  #postponing = false
  #titled: DocNode[] | null = null
  /** With how far around they look, once somebody asked. */
  readonly #backdrops = new Map<DocNode, number | null>()
  /** Packed layers that may have such ones in them. */
  readonly #hiding = new Set<DocNode>()
  readonly #masks = new Set<DocNode>()
  /** What an update knows of each place. */
  #notes = new Uint8Array(0)
  /** Paths under the hand, which stick out of their layer's box until it lets go. */
  readonly #outgrown = new Map<DocNode, Box>()

  constructor(
    readonly doc: Doc,
    readonly page: DocNode,
    /** As lines, layers show that are cut off or hidden otherwise. */
    readonly view: Pick<ViewOptions, 'outlines' | 'outlineHiddenLayers'> = {},
  ) {}

  #clips(layer: DocNode): boolean {
    if (this.view.outlines) return false
    const gist = gistOf(layer)
    return gist ? (gist & CLIPS) > 0 : hooks.clips(layer)
  }

  #shows(layer: DocNode, gist: number): boolean {
    const visible = gist ? (gist & VISIBLE) > 0 : layer.get('visible')
    return visible || !!(this.view.outlines && this.view.outlineHiddenLayers)
  }

  /** Child lists changed: the listed layers came or went, and `changed` ones look or lie differently. */
  reset(listed: Iterable<DocNode>, changed: Iterable<DocNode>) {
    if (this.#built) {
      // where they were: some are gone from there, whether they left the list or only moved meanwhile
      for (const nodes of [listed, changed])
        for (const node of nodes) if (this.layers[node.at] === node) this.#harm(node.at)
      this.#behind = { changed: new Set(), touched: new Set() }
    }
    const behind = this.#behind
    if (behind)
      for (const nodes of [listed, changed])
        for (const node of nodes) {
          behind.changed.add(node)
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
          if (!hasTitle(node)) continue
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

  takeDamage(): Box[] | null {
    const all = this.#damage
    const damage = all && all.length > MOST_DAMAGE ? [all.reduce(union)] : all
    this.#damage = []
    // those that were masks until now have changed the picture a last time
    for (const node of this.#masks) if (!node.get('mask')) this.#masks.delete(node)
    // what lies under a blur shows in it too, some way beyond its edge
    if (damage?.length)
      for (const { box, reach } of this.backdropsAt(damage.reduce(union)))
        if (damage.some((each) => overlaps(each, grown(box, reach)))) damage.push(box)
    return damage
  }

  /** Layers that show something of a part of the page under them, blurred or bent, and how far around they look. */
  backdropsAt(region: Box, leastReach = 0): { box: Box; reach: number }[] {
    const found: { box: Box; reach: number }[] = []
    // nothing in them was painted yet, so how far it looks makes no difference
    for (const node of this.#hiding) {
      const listed = this.layers[node.at] === node
      if (listed && node.packed && !this.meets(this.#closedAround(node.at), region)) continue
      this.#hiding.delete(node)
      if (listed) node.unpack()
    }
    this.#backdrops.forEach((known, node) => {
      if (this.layers[node.at] !== node) return
      const reach = known ?? reachOf(node)
      if (known === null) this.#backdrops.set(node, reach)
      if (!reach || reach < leastReach || !this.meets(topOf(this.parent, node.at), region, reach)) return
      for (let up = this.#closedAround(node.at); up !== node.at; up = this.#closedAround(node.at)) {
        if (!this.meets(up, region, reach)) return
        this.#lookInside(up)
      }
      const box = this.boxOf(node.at)
      if (box && this.meets(node.at, region, reach)) found.push({ box, reach })
    })
    return found
  }

  /** Whether the box at a place comes within `reach` of a part of the page. */
  meets(i: number, { x, y, width, height }: Box, reach = 0): boolean {
    this.reveal(i)
    const b = this.boxes
    const at = i * 4
    return (
      b[at]! <= x + width + reach &&
      b[at + 2]! >= x - reach &&
      b[at + 1]! <= y + height + reach &&
      b[at + 3]! >= y - reach
    )
  }

  /** While this is on, damage is put aside until it is released. */
  postponeDamage(on: boolean) {
    if (on !== this.#postponing) [this.#damage, this.#aside] = [this.#aside, this.#damage]
    this.#postponing = on
  }

  releaseDamage() {
    this.#damage = this.#damage && this.#aside && this.#damage.concat(this.#aside)
    this.#aside = []
  }

  harmAll() {
    this.#damage = null
  }

  /**
   * What lies around may change with a layer: effects are made from what they cover, masks cut their neighbours.
   * `most`: when there are more boxes, they become one.
   */
  #harm(i: number, most = MOST_DAMAGE) {
    if (!this.#damage) return
    // nobody knows where things lay in a closed one
    const first = this.#closedAround(i)
    let at = first
    for (let up = first; up >= 0; up = this.parent[up]!) {
      const layer = this.layers[up]!
      const quiet = (gistOf(layer) & QUIET) > 0
      if (!quiet && up !== first && (layer.get('effects').length || MADE_OF_CHILDREN.has(layer.type))) at = up
      if (!this.#masks.has(layer) && (quiet || !layer.get('mask'))) continue
      at = this.parent[up]!
      if (at < 0) return this.harmAll()
    }
    const damage = this.#damage
    // the painter is told of one box around them all then, and thousands of others would cost more than they tell
    if (damage.length > most) return this.#widen(damage[0]!, at)
    const box = this.boxOf(at)
    if (box) damage.push(box)
  }

  /** Makes a box reach around the one at a place. */
  #widen(box: Box, i: number) {
    this.reveal(i)
    const b = this.boxes
    const at = i * 4
    // what is hidden has an empty one
    if (b[at + 2]! < b[at]!) return
    const right = Math.max(box.x + box.width, b[at + 2]!)
    const bottom = Math.max(box.y + box.height, b[at + 3]!)
    box.x = Math.min(box.x, b[at]!)
    box.y = Math.min(box.y, b[at + 1]!)
    box.width = right - box.x
    box.height = bottom - box.y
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
    }
    const outer: DocNode[] = []
    for (const node of nodes) {
      const { at } = node
      if (layers[at] !== node) continue
      if (!(node.gist & BOX) && node.type === 'VECTOR') this.#outgrow(node)
      if (this.#liesInMeasured(at)) this.#note(node)
      else outer.push(node)
    }
    this.#harmOuter(outer)
    const above: number[] = []
    for (const node of outer) {
      const { at } = node
      const within = (notes[parent[at]!]! & CHANGED) > 0 && this.#closedAround(at) !== at
      if (within || this.#liesInMeasured(at)) {
        // nobody may look there for long
        this.#note(node)
        continue
      }
      this.reveal(at)
      if (!this.#moveAlong(node)) {
        this.#measure(at)
        if (end[at]! > at + 1) notes[at]! |= MEASURED
      }
      for (let up = parent[at]!; up >= 0 && !(notes[up]! & ABOVE); up = parent[up]!) {
        notes[up]! |= ABOVE
        above.push(up)
      }
    }
    for (const i of above.sort((a, b) => b - a)) this.#surround(i)
    this.#harmOuter(outer)
  }

  /** Whether others than `titled` layers have a title now. */
  #retitles(nodes: readonly DocNode[], titled: readonly DocNode[]): boolean {
    const { page } = this
    const unsure = nodes.filter(
      (node) => !node.gist && (node.parent === page || node.parent?.type === 'SECTION'),
    )
    // listing the titles anew is quicker than looking for many layers among them
    if (unsure.length * titled.length > MOST_COMPARED) return true
    return unsure.some((node) => !this.#onlyMoved(node) && hasTitle(node) !== titled.includes(node))
  }

  /** The box of what lies around a layer holds that of the layer; the page itself has none. */
  #harmOuter(nodes: readonly DocNode[]) {
    const most = nodes.length > MOST_DAMAGE ? 0 : MOST_DAMAGE
    for (const { at } of nodes) {
      if (!(this.#notes[at]! & CHANGED)) continue
      const up = this.parent[at]!
      if (up < 0 || !(this.#notes[up]! & CHANGED)) this.#harm(at, most)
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
    this.#place(node.at)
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
    this.#surround(node.at)
    return true
  }

  /** Gives the layer at a place its matrix and box, where it still lacks them. */
  reveal(i: number) {
    for (let up = this.#closedAround(i); up !== i; up = this.#closedAround(i)) this.#lookInside(up)
  }

  /** The outermost closed layer around a place; without one, the place itself. */
  #closedAround(i: number): number {
    let found = i
    if (this.#closed.size)
      for (let up = this.parent[i]!; up >= 0; up = this.parent[up]!)
        if (this.#closed.has(this.layers[up]!)) found = up
    return found
  }

  #lookInside(i: number) {
    if (this.#closed.delete(this.layers[i]!)) this.#measureChildren(i)
  }

  /** Matrix and box of a layer, and of what lies in it unless somebody has to look inside for that. */
  #measure(i: number) {
    const layer = this.layers[i]!
    const inside = this.end[i]! - i - 1
    this.#place(i)
    if (inside > 0) {
      layer.measured = layer.look
      if (inside >= LEAST_CLOSED && this.#clips(layer)) this.#closed.add(layer)
      else {
        this.#closed.delete(layer)
        this.#measureChildren(i)
      }
    }
    this.#surround(i)
  }

  #measureChildren(i: number) {
    this.layers[i]!.unpack()
    for (let child = i + 1; child < this.end[i]!; child = this.end[child]!) this.#measure(child)
  }

  #noteInside(i: number) {
    for (let inner = i + 1; inner < this.end[i]!; inner++) {
      const layer = this.layers[inner]
      if (!layer) return
      this.#note(layer)
      if (!this.layers[inner + 1]) inner = this.end[inner]! - 1
    }
  }

  #outgrow(node: DocNode) {
    const path = pathBounds(outline(node).line)
    const { x, y } = node.size
    if (path && (path.x0 < -0.5 || path.y0 < -0.5 || path.x1 > x + 0.5 || path.y1 > y + 0.5))
      this.#outgrown.set(node, {
        x: path.x0,
        y: path.y0,
        width: path.x1 - path.x0,
        height: path.y1 - path.y0,
      })
    else this.#outgrown.delete(node)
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
      this.#harm(node.at)
    }
  }

  matrixOf(i: number): Matrix {
    this.reveal(i)
    const m = this.matrices
    const at = i * 6
    return {
      m00: m[at]!,
      m01: m[at + 1]!,
      m02: m[at + 2]!,
      m10: m[at + 3]!,
      m11: m[at + 4]!,
      m12: m[at + 5]!,
    }
  }

  boxOf(i: number): Box | null {
    this.reveal(i)
    const b = this.boxes
    const at = i * 4
    const width = b[at + 2]! - b[at]!
    return width >= 0 ? { x: b[at]!, y: b[at + 1]!, width, height: b[at + 3]! - b[at + 1]! } : null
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
      if (next === 'into' && end[i]! > i + 1) this.#lookInside(i++)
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
      if (!this.#closed.has(this.layers[i]!) || !this.#isWithin(i, box)) return 'into'
      count += this.end[i]! - i - 1
      return 'over'
    })
    return Math.min(count, limit)
  }

  /** Everything under a page point, topmost first; sublayers of instances too, never what is hidden or clipped. */
  hits(x: number, y: number, reach: number): Layer[] {
    const { layers, end, boxes } = this.ready
    const found: number[] = []
    const count = layers.length
    for (let i = 0; i < count; ) {
      const at = i * 4
      if (
        !(
          x >= boxes[at]! - reach &&
          x <= boxes[at + 2]! + reach &&
          y >= boxes[at + 1]! - reach &&
          y <= boxes[at + 3]! + reach
        )
      ) {
        i = end[i]!
        continue
      }
      const layer = layers[i]!
      if (this.view.outlineHiddenLayers && !layer.get('visible')) {
        i = end[i]!
        continue
      }
      const own = invert(this.matrixOf(i))
      const p = apply(own, x, y)
      const scale = Math.sqrt(Math.abs(own.m00 * own.m11 - own.m01 * own.m10))
      if (hooks.hits(layer, p.x, p.y, reach * scale)) found.push(i)
      else if (hooks.clips(layer)) {
        i = end[i]!
        continue
      }
      this.#lookInside(i++)
    }
    const layersHit: Layer[] = []
    for (let k = found.length - 1; k >= 0; k--) {
      const i = found[k]!
      const layer = layers[i]!
      if (this.#masks.size && this.#maskedAway(i, x, y)) continue
      if (layer.type === 'INSTANCE') hitInside(layer, this.matrixOf(i), x, y, reach, layersHit)
      layersHit.push(layer)
    }
    return layersHit
  }

  /** Whether a mask beneath a layer, or beneath one that it lies in, doesn't cover a page point. */
  #maskedAway(i: number, x: number, y: number): boolean {
    for (let up = i; up >= 0; up = this.parent[up]!) {
      if (this.layers[up]!.get('mask')) continue
      let mask = -1
      for (const node of this.#masks) {
        const { at } = node
        const near = at > mask && at < up && this.layers[at] === node && this.parent[at] === this.parent[up]
        if (near && node.get('mask') && node.get('visible')) mask = at
      }
      if (mask >= 0 && !covers(this.layers[mask]!, this.matrixOf(mask), x, y)) return true
    }
    return false
  }

  #build() {
    const behind = this.#behind
    this.#behind = null
    this.#built = true
    this.#reordered = true
    if (behind) return this.#catchUp(behind)
    this.#list(this.page.nodes, 0, 0)
    for (let top = 0; top < this.layers.length; top = this.end[top]!) {
      this.#noteInside(top)
      this.#measure(top)
    }
  }

  /** Lists top layers, with all in them, in place of a stretch of the list. Answers where they end. */
  #list(
    tops: readonly DocNode[],
    start: number,
    stop: number,
    seen?: (node: DocNode, at: number) => void,
  ): number {
    const stretch = listLayers(tops, start, -1, seen)
    if (stretch.end !== stop) this.#shift(stop, stretch.end - stop)
    this.layers.fill(undefined, start, stretch.end)
    this.#enter(stretch)
    return stretch.end
  }

  #enter({ nodes, parents, ends, packed }: Stretch) {
    for (let k = 0; k < nodes.length; k++) {
      const node = nodes[k]!
      this.layers[node.at] = node
      this.parent[node.at] = parents[k]!
      this.end[node.at] = ends[k]!
    }
    // putting a flow in order may have looked into them
    for (const node of packed) if (!node.packed) this.unpacked(node)
  }

  /** A layer's children were made: they take the places that were kept for them. */
  unpacked(node: DocNode) {
    const { at } = node
    if (this.layers[at] !== node || this.end[at] === at + 1 || this.layers[at + 1]) return
    this.#enter(listLayers(node.nodes, at + 1, at))
    this.#noteInside(at)
  }

  /** Moves the list's end from a place on. The arrays keep room, so that a new layer doesn't cost new ones. */
  #shift(from: number, by: number) {
    const { layers } = this
    const [count, next] = [layers.length, layers.length + by]
    if (next > this.end.length) {
      const room = next + (next >> 3) + 64
      this.end = lengthened(this.end, largeArray(Int32Array, room))
      this.parent = lengthened(this.parent, largeArray(Int32Array, room))
      this.matrices = lengthened(this.matrices, largeArray(Float64Array, room * 6))
      this.boxes = lengthened(this.boxes, largeArray(Float64Array, room * 4))
    }
    const { end, parent } = this
    end.copyWithin(from + by, from, count)
    parent.copyWithin(from + by, from, count)
    this.matrices.copyWithin((from + by) * 6, from * 6, count * 6)
    this.boxes.copyWithin((from + by) * 4, from * 4, count * 4)
    const moved = layers.slice(from)
    layers.length = next
    for (let i = from + by; i < next; i++) {
      const node = moved[i - from - by]
      layers[i] = node
      if (!node) continue
      node.at = i
      end[i]! += by
      if (parent[i]! >= 0) parent[i]! += by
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
    if (this.#closed.size)
      for (const node of before.layers) if (node && this.#closed.delete(node)) before.closed.add(node)
    const until = this.#list(tops.slice(first, last), start, stop, (node, at) => {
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
        if (node && closed.has(node)) this.#closed.add(node)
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
      this.#place(i)
      placed.push(i)
      if (!closed.has(layer) && !layer.packed) continue
      if (this.#clips(layer)) {
        this.#closed.add(layer)
        this.#noteInside(i)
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
      this.#surround(i)
    }
  }

  /** Page matrix from the parent's. */
  #place(i: number) {
    const t = this.layers[i]!.transform
    const m = this.matrices
    const at = i * 6
    const up = this.parent[i]! * 6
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

  /** Some layers change what lies around them. */
  #note(layer: DocNode) {
    if (layer.over === null && gistOf(layer) & QUIET && !layer.packed) return
    if (layer.hides(Trait.BACKDROP)) this.#hiding.add(layer)
    if (!layer.mayHave(Trait.BACKDROP | Trait.MASK)) return
    if (layer.rec.effects?.some(looksBeneath)) this.#backdrops.set(layer, null)
    if (layer.rec.mask) this.#masks.add(layer)
  }

  /** The box on the page, once those of the children are right. */
  #surround(i: number) {
    const layer = this.layers[i]!
    const b = this.boxes
    const at = i * 4
    const gist = gistOf(layer)
    this.#note(layer)
    if (!this.#shows(layer, gist)) {
      // an empty box hides the whole subtree from every query
      b[at] = b[at + 1] = Number.POSITIVE_INFINITY
      b[at + 2] = b[at + 3] = Number.NEGATIVE_INFINITY
      return
    }
    const m = this.matrices
    const k = i * 6
    let left = m[k + 2]!
    let top = m[k + 5]!
    let { x: width, y: height } = layer.size
    if (this.#outgrown.size || !(gist & BOX)) {
      let ink = roughBox(layer) ?? hooks.drawnBox(layer)
      const path = this.#outgrown.get(layer)
      if (path) ink = union(ink, grown(path, Math.max(0, -ink.x, -ink.y)))
      const open = layer.type === 'INSTANCE' && !this.#clips(layer)
      const shown = open ? hooks.overhang(layer, !!this.view.outlines) : null
      if (shown) ink = union(ink, shown)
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
    if (this.end[i]! > i + 1 && !this.#clips(layer)) {
      for (let child = i + 1; child < this.end[i]!; child = this.end[child]!) {
        const c = child * 4
        if (b[c]! < x0) x0 = b[c]!
        if (b[c + 1]! < y0) y0 = b[c + 1]!
        if (b[c + 2]! > x1) x1 = b[c + 2]!
        if (b[c + 3]! > y1) y1 = b[c + 3]!
      }
    }
    b[at] = x0
    b[at + 1] = y0
    b[at + 2] = x1
    b[at + 3] = y1
  }
}

const CHANGED = 1
const MEASURED = 2
/** Something that changed lies in it. */
const ABOVE = 4
/** A container with fewer layers in it is measured whole at once. */
const LEAST_CLOSED = 2
const MOST_COMPARED = 1_000_000

interface Behind {
  changed: Set<DocNode>
  /** Places of the top layers in which those were. */
  touched: Set<number>
}

/** A stretch of the list as it was, from the place `start` on. */
interface Before extends Pick<PageScene, 'layers' | 'end' | 'parent' | 'matrices' | 'boxes'> {
  start: number
  closed: Set<DocNode>
  /** For each layer that is listed there now, where in the stretch it was; nothing for those that came. */
  were: (number | undefined)[]
  /** Places in the new list that need new boxes. */
  fresh: Set<number>
}

function lengthened<T extends Int32Array | Float64Array>(array: T, longer: T): T {
  longer.set(array)
  return longer
}

function topOf(parent: Int32Array, i: number): number {
  let top = i
  while (parent[top]! >= 0) top = parent[top]!
  return top
}

function topLayer(node: DocNode, page: DocNode): DocNode | null {
  // the parents of a layer on no page may form a circle
  let top = node.page === page ? node : null
  while (top && top.parent !== page) top = top.parent
  return top
}

const BOXES = new Set(['ROUNDED_RECTANGLE', 'RECTANGLE', 'ELLIPSE', 'FRAME'])

const KNOWN = 1
const VISIBLE = 2
const CLIPS = 4
/** Neither it nor a change in it makes layers around it look different. */
const QUIET = 8
/** It ends at its size, without strokes and effects. */
const BOX = 16

/** What matters here of a layer that looks as its record says; 0 for others. */
function gistOf(layer: DocNode): number {
  const rec = layer.whole
  if (!rec) return 0
  if (layer.gist) return layer.gist
  const plain = !rec.effects?.length
  return (layer.gist =
    KNOWN |
    (layer.get('visible') ? VISIBLE : 0) |
    (hooks.clips(layer) ? CLIPS : 0) |
    (plain && !rec.mask && !MADE_OF_CHILDREN.has(rec.type!) ? QUIET : 0) |
    (plain && BOXES.has(rec.type!) && !rec.strokePaints?.length ? BOX : 0))
}

/**
 * A text in a box of a set size may run over it. Setting every text of a page only to learn that would keep the first
 * picture waiting, so inside containers a box is taken that is surely large enough.
 */
function roughBox(layer: DocNode): Box | null {
  const { rec } = layer
  if (layer.over !== null || rec.effects?.length || rec.strokePaints?.length) return null
  const { x, y } = layer.size
  if (BOXES.has(rec.type!)) return { x: 0, y: 0, width: x, height: y }
  if (rec.type !== 'TEXT' || rec.textAutoResize || layer.parent?.rec.type === 'CANVAS') return null
  const font = rec.fontSize ?? 12
  const over = Math.max(0, roughHeight(layer) - y) + font
  const above = (rec.textAlignVertical ?? 'TOP') === 'TOP' ? font : over
  return { x: -font, y: -above, width: x + 2 * font, height: above + y + over }
}

function hasTitle(node: DocNode): boolean {
  const { type, resizeToFit } = node.rec
  const parent = node.parent?.rec.type
  return (
    (parent === 'CANVAS' || parent === 'SECTION') &&
    (type === 'SECTION' || ((type === 'FRAME' || type === 'SYMBOL' || type === 'INSTANCE') && !resizeToFit))
  )
}

export function grown(box: Box, by: number): Box {
  return { x: box.x - by, y: box.y - by, width: box.width + 2 * by, height: box.height + 2 * by }
}

/** Layers that an instance shows under a point, topmost first. */
function hitInside(holder: Layer, matrix: Matrix, x: number, y: number, reach: number, found: Layer[]) {
  const children = paintOrder(holder, holder.children)
  for (let i = children.length - 1; i >= 0; i--) {
    const layer = children[i]!
    if (!layer.get('visible')) continue
    const place = multiply(matrix, layer.laid.transform)
    const own = invert(place)
    const p = apply(own, x, y)
    const scale = Math.sqrt(Math.abs(own.m00 * own.m11 - own.m01 * own.m10))
    const hit = hooks.hits(layer, p.x, p.y, reach * scale)
    if (!hit && hooks.clips(layer)) continue
    const mask = layer.get('mask')
      ? undefined
      : children.slice(0, i).findLast((below) => below.get('mask') && below.get('visible'))
    if (mask && !covers(mask, multiply(matrix, mask.laid.transform), x, y)) continue
    hitInside(layer, place, x, y, reach, found)
    if (hit) found.push(layer)
  }
}

function covers(mask: Layer, matrix: Matrix, x: number, y: number): boolean {
  const p = apply(invert(matrix), x, y)
  return hooks.hits(mask, p.x, p.y, 0)
}

const looksBeneath = ({ type }: Effect) => isBackdropType(type)

function reachOf(backdrop: DocNode): number {
  let reach = 0
  for (const effect of backdrop.get('effects'))
    if (effect.visible !== false && looksBeneath(effect)) reach = Math.max(reach, (effect.radius ?? 0) * 2)
  return reach
}
