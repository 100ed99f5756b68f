import { type Box, boxesOverlap, expandBox, extendBox } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import { isBackdropType, Trait } from '../doc/traits.ts'
import { hooks } from '../hooks.ts'
import { backdropReach } from '../look/painted-bounds.ts'
import { AFFECTS_NO_OTHERS, appearanceFlagsOf, changesHowChildrenLook } from './appearance-flags.ts'
import type { MeasuredList } from './measured-list.ts'
import { topLevelIndexOf } from './paint-list.ts'

/** Maximum number of changed areas that the painter receives. If there are more, they are merged into one. */
export const MAX_REPAINT_AREAS = 256

/**
 * Collects the areas of a page that have to be repainted. If something changes behind a background blur or a similar
 * effect, the area of that layer is included.
 */
export class RepaintAreas {
  /** The bounding boxes on the page that changed since the last call of `take`. Null means that everything changed. */
  #boxes: Box[] | null = null
  /**
   * The other list of changed areas, for postponing: areas that are added while postponing is on are kept apart, and
   * `take` returns them only after `releasePostponed`. To switch between the two lists, `setPostponing` swaps them.
   */
  #otherAreas: Box[] | null = []
  #isPostponing = false
  /**
   * Layers with effects that depend on the content behind them, such as background blurs. The value is the distance
   * around the layer within which changes affect it, or null if this distance must be computed again.
   */
  readonly #backdropLayers = new Map<DocNode, number | null>()
  /** Containers whose contents aren't decoded yet, and may include layers with background blurs or similar effects. */
  readonly #undecodedContainers = new Set<DocNode>()
  /** Mask layers. A layer that is no longer a mask stays in the set until the next call of `take`. */
  readonly maskLayers = new Set<DocNode>()

  constructor(readonly scene: MeasuredList) {}

  /**
   * Registers a layer if it is a mask or has effects such as background blurs. Repainting must treat these separately,
   * since they depend on other layers or change them.
   */
  registerMaskOrBackdrop(layer: DocNode) {
    if (layer.differingFields === null && appearanceFlagsOf(layer) & AFFECTS_NO_OTHERS && !layer.isUnopened)
      return
    if (layer.mayHideTraits(Trait.BACKDROP)) this.#undecodedContainers.add(layer)
    if (!layer.mayHaveTraits(Trait.BACKDROP | Trait.MASK)) return
    const { effects, styleIdForEffect, mask } = layer.rec
    // a layer with an effect style is always registered, because the style may have got a background blur since it was
    // applied
    if (styleIdForEffect || effects?.some(({ type }) => isBackdropType(type)))
      this.#backdropLayers.set(layer, null)
    if (mask) this.maskLayers.add(layer)
  }

  /**
   * Registers an instance if layers inside it have effects such as background blurs. The instance's own record doesn't
   * contain them.
   */
  updateInstanceBackdrop(layer: DocNode) {
    const reach = hooks.backdropReach(layer)
    if (reach) this.#backdropLayers.set(layer, reach)
    else if (this.#backdropLayers.size) this.#backdropLayers.delete(layer)
  }

  /** Returns the areas of the page that changed since the last call. Null means the whole page. */
  take(): Box[] | null {
    const all = this.#boxes
    const damage = all && all.length > MAX_REPAINT_AREAS ? [all.reduce(extendBox)] : all
    this.#boxes = []
    // forget layers that are no longer masks: the returned areas already include everything that they had masked
    for (const node of this.maskLayers) if (!node.get('mask')) this.maskLayers.delete(node)
    // background blurs have to be repainted if something changed behind them or near their edge
    if (damage?.length)
      for (const { box, reach } of this.backdropLayersNear(damage.reduce(extendBox)))
        if (damage.some((each) => boxesOverlap(each, expandBox(box, reach)))) damage.push(box)
    return damage
  }

  /**
   * Returns the layers near an area of the page that show a blurred or distorted image of the content behind them.
   * `reach` is the distance around such a layer's box within which it depends on other layers. Layers with less than
   * `minReach` are left out.
   */
  backdropLayersNear(region: Box, minReach = 0): { box: Box; reach: number }[] {
    const { scene } = this
    const found: { box: Box; reach: number }[] = []
    // A container that isn't decoded was never painted. If it is outside the region, it can't contain an outdated blur,
    // so it isn't decoded now.
    for (const node of this.#undecodedContainers) {
      const listed = scene.layers[node.paintIndex] === node
      if (
        listed &&
        node.isUnopened &&
        !scene.overlapsArea(scene.outermostUnmeasuredIndex(node.paintIndex), region)
      )
        continue
      this.#undecodedContainers.delete(node)
      if (listed) node.createChildren()
    }
    this.#backdropLayers.forEach((known, node) => {
      if (scene.layers[node.paintIndex] !== node) return
      const reach = known ?? (node.type === 'INSTANCE' ? hooks.backdropReach(node) : backdropReach(node))
      if (!reach) this.#backdropLayers.delete(node)
      else if (known === null) this.#backdropLayers.set(node, reach)
      if (
        !reach ||
        reach < minReach ||
        !scene.overlapsArea(topLevelIndexOf(scene.parent, node.paintIndex), region, reach)
      )
        return
      for (
        let up = scene.outermostUnmeasuredIndex(node.paintIndex);
        up !== node.paintIndex;
        up = scene.outermostUnmeasuredIndex(node.paintIndex)
      ) {
        if (!scene.overlapsArea(up, region, reach)) return
        scene.ensureChildrenMeasured(up)
      }
      const at = this.#outermostWithEffects(node.paintIndex)
      const box = scene.pageBoxAt(at)
      if (box && scene.overlapsArea(at, region, reach)) found.push({ box, reach })
    })
    return found
  }

  /**
   * Returns the index of the outermost ancestor that changes how its contents look, for example by a shadow or by
   * repeating them. If there is none, returns `index`.
   */
  #outermostWithEffects(index: number): number {
    const { layers, parent } = this.scene
    let at = index
    for (let up = parent[index]!; up >= 0; up = parent[up]!) if (changesHowChildrenLook(layers[up]!)) at = up
    return at
  }

  /**
   * Switches postponing on or off. While it is on, added areas are kept back: `take` returns them only after
   * `releasePostponed`.
   */
  setPostponing(on: boolean) {
    if (on !== this.#isPostponing) [this.#boxes, this.#otherAreas] = [this.#otherAreas, this.#boxes]
    this.#isPostponing = on
  }

  releasePostponed() {
    this.#boxes = this.#boxes && this.#otherAreas && this.#boxes.concat(this.#otherAreas)
    this.#otherAreas = []
  }

  addWholePage() {
    this.#boxes = null
  }

  /**
   * Marks the area of a changed layer for repainting. If an ancestor has effects such as a shadow, the ancestor's whole
   * area is marked. For a mask, the area of its parent is marked, since other layers in the parent look different.
   * `maxAreas`: if there are more areas than this, the first one is enlarged instead of adding another.
   */
  addLayer(index: number, maxAreas = MAX_REPAINT_AREAS) {
    const { scene } = this
    const damage = this.#boxes
    if (!damage) return
    // if no boxes were computed for the contents of a container yet, the container's own box is used
    const first = scene.outermostUnmeasuredIndex(index)
    let at = first
    for (let up = first; up >= 0; up = scene.parent[up]!) {
      const layer = scene.layers[up]!
      const quiet = (appearanceFlagsOf(layer) & AFFECTS_NO_OTHERS) > 0
      if (!quiet && up !== first && changesHowChildrenLook(layer)) at = up
      if (!this.maskLayers.has(layer) && (quiet || !layer.get('mask'))) continue
      at = scene.parent[up]!
      if (at < 0) return this.addWholePage()
    }
    // `take` would merge so many areas anyway, and storing thousands of them costs time
    if (damage.length > maxAreas) return this.#includeLayer(damage[0]!, at)
    const box = scene.pageBoxAt(at)
    if (box) damage.push(box)
  }

  /**
   * Marks the box at index `index` of a list of boxes for repainting. Only for layers that don't change how others
   * look.
   */
  addBoxAt(boxes: Float64Array, index: number) {
    const [x, y, right, bottom] = boxes.subarray(index * 4, index * 4 + 4)
    if (right! >= x!) this.#boxes?.push({ x: x!, y: y!, width: right! - x!, height: bottom! - y! })
  }

  /** Enlarges a box so that it includes the layer at index `index`. */
  #includeLayer(box: Box, index: number) {
    this.scene.ensureMeasured(index)
    const b = this.scene.boxes
    const at = index * 4
    // hidden layers have an empty box
    if (b[at + 2]! < b[at]!) return
    const right = Math.max(box.x + box.width, b[at + 2]!)
    const bottom = Math.max(box.y + box.height, b[at + 3]!)
    box.x = Math.min(box.x, b[at]!)
    box.y = Math.min(box.y, b[at + 1]!)
    box.width = right - box.x
    box.height = bottom - box.y
  }
}
