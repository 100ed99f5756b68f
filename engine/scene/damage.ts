import { type Box, grown, overlaps, union } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import { isBackdropType, Trait } from '../doc/traits.ts'
import { hooks } from '../hooks.ts'
import { backdropReach } from '../look/bounds.ts'
import type { MeasuredList } from './boxes.ts'
import { changesInside, gistOf, QUIET } from './gist.ts'
import { topOf } from './list.ts'

/** More changed boxes than this are told as one around them all. */
export const MOST_DAMAGE = 256

/** What looks different on a page since its painter last asked, with all that changes because it lies near. */
export class Damage {
  /** Boxes on the page that look different since the painter last asked; null: everything. */
  #boxes: Box[] | null = null
  /** Damage that the painter hears of later; while damage goes there, the other is kept here. */
  #aside: Box[] | null = []
  #postponing = false
  /** With how far around they look, once somebody asked. */
  readonly #backdrops = new Map<DocNode, number | null>()
  /** Packed layers that may have such ones in them. */
  readonly #hiding = new Set<DocNode>()
  readonly masks = new Set<DocNode>()

  constructor(readonly scene: MeasuredList) {}

  /** Some layers change what lies around them. */
  note(layer: DocNode) {
    if (layer.over === null && gistOf(layer) & QUIET && !layer.packed) return
    if (layer.hides(Trait.BACKDROP)) this.#hiding.add(layer)
    if (!layer.mayHave(Trait.BACKDROP | Trait.MASK)) return
    const { effects, styleIdForEffect, mask } = layer.rec
    // a style may have got other effects since it was applied
    if (styleIdForEffect || effects?.some(({ type }) => isBackdropType(type)))
      this.#backdrops.set(layer, null)
    if (mask) this.masks.add(layer)
  }

  /** What an instance shows may look beneath it, whatever its own record says. */
  noteInstance(layer: DocNode) {
    const reach = hooks.backdropReach(layer)
    if (reach) this.#backdrops.set(layer, reach)
    else if (this.#backdrops.size) this.#backdrops.delete(layer)
  }

  take(): Box[] | null {
    const all = this.#boxes
    const damage = all && all.length > MOST_DAMAGE ? [all.reduce(union)] : all
    this.#boxes = []
    // those that were masks until now have changed the picture a last time
    for (const node of this.masks) if (!node.get('mask')) this.masks.delete(node)
    // what lies under a blur shows in it too, some way beyond its edge
    if (damage?.length)
      for (const { box, reach } of this.backdropsAt(damage.reduce(union)))
        if (damage.some((each) => overlaps(each, grown(box, reach)))) damage.push(box)
    return damage
  }

  /** Layers that show something of a part of the page under them, blurred or bent, and how far around they look. */
  backdropsAt(region: Box, leastReach = 0): { box: Box; reach: number }[] {
    const { scene } = this
    const found: { box: Box; reach: number }[] = []
    // nothing in them was painted yet, so how far it looks makes no difference
    for (const node of this.#hiding) {
      const listed = scene.layers[node.at] === node
      if (listed && node.packed && !scene.meets(scene.closedAround(node.at), region)) continue
      this.#hiding.delete(node)
      if (listed) node.unpack()
    }
    this.#backdrops.forEach((known, node) => {
      if (scene.layers[node.at] !== node) return
      const reach = known ?? (node.type === 'INSTANCE' ? hooks.backdropReach(node) : backdropReach(node))
      if (!reach) this.#backdrops.delete(node)
      else if (known === null) this.#backdrops.set(node, reach)
      if (!reach || reach < leastReach || !scene.meets(topOf(scene.parent, node.at), region, reach)) return
      for (let up = scene.closedAround(node.at); up !== node.at; up = scene.closedAround(node.at)) {
        if (!scene.meets(up, region, reach)) return
        scene.lookInside(up)
      }
      const at = this.#shownBy(node.at)
      const box = scene.boxOf(at)
      if (box && scene.meets(at, region, reach)) found.push({ box, reach })
    })
    return found
  }

  /** The outermost layer around a place that makes something else of it, such as copies or a shadow. */
  #shownBy(i: number): number {
    const { layers, parent } = this.scene
    let at = i
    for (let up = parent[i]!; up >= 0; up = parent[up]!) if (changesInside(layers[up]!)) at = up
    return at
  }

  /** While this is on, damage is put aside until it is released. */
  postpone(on: boolean) {
    if (on !== this.#postponing) [this.#boxes, this.#aside] = [this.#aside, this.#boxes]
    this.#postponing = on
  }

  release() {
    this.#boxes = this.#boxes && this.#aside && this.#boxes.concat(this.#aside)
    this.#aside = []
  }

  addAll() {
    this.#boxes = null
  }

  /**
   * What lies around may change with a layer: effects are made from what they cover, masks cut their neighbours.
   * `most`: when there are more boxes, they become one.
   */
  add(i: number, most = MOST_DAMAGE) {
    const { scene } = this
    const damage = this.#boxes
    if (!damage) return
    // nobody knows where things lay in a closed one
    const first = scene.closedAround(i)
    let at = first
    for (let up = first; up >= 0; up = scene.parent[up]!) {
      const layer = scene.layers[up]!
      const quiet = (gistOf(layer) & QUIET) > 0
      if (!quiet && up !== first && changesInside(layer)) at = up
      if (!this.masks.has(layer) && (quiet || !layer.get('mask'))) continue
      at = scene.parent[up]!
      if (at < 0) return this.addAll()
    }
    // the painter is told of one box around them all then, and thousands of others would cost more than they tell
    if (damage.length > most) return this.#widen(damage[0]!, at)
    const box = scene.boxOf(at)
    if (box) damage.push(box)
  }

  /** A box out of a list of them, for a layer that changes nothing around it. */
  addBox(boxes: Float64Array, i: number) {
    const [x, y, right, bottom] = boxes.subarray(i * 4, i * 4 + 4)
    if (right! >= x!) this.#boxes?.push({ x: x!, y: y!, width: right! - x!, height: bottom! - y! })
  }

  /** Makes a box reach around the one at a place. */
  #widen(box: Box, i: number) {
    this.scene.reveal(i)
    const b = this.scene.boxes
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
}
