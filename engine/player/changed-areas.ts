import {
  type Box,
  boxesOverlap,
  expandBox,
  extendBox,
  invert,
  type Matrix,
  multiply,
  transformedBounds,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { clipsChildren, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { Layer } from '../layer.ts'
import { backdropReach, effectMargins, paintedBoundsOf } from '../look/painted-bounds.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import { fitIntoCurrentBox } from './layer-animations.ts'
import { backgroundColorOf, colorBehindScreen } from './player-state.ts'
import type { PrototypeRun } from './run.ts'
import { isFixed, type ScrollOffsets } from './scroll-offsets.ts'
import type { VisibleScreen } from './visible-designs.ts'

/** Pixels that are repainted around a changed area, because edges are smoothed. */
const RIM = 2
/** If more separate areas than this changed, they are repainted as one. */
const MOST_PLACES = 6

/**
 * Finds the areas of the canvas that changed since the last frame of a prototype, so that all other pixels can be kept.
 */
export class ChangedAreas {
  /**
   * Everything that affects the whole canvas, such as sizes and scroll positions, as a text. If this text differs from
   * that of the last frame, everything is repainted.
   */
  #stamp = ''
  /** Areas with animated layers in the last frame. */
  #moved: readonly Box[] = []
  /**
   * Layers that were animated in the last frame. If their animation has ended, they have to be repainted at their final
   * position.
   */
  #movers: ReadonlySet<Layer> = new Set()
  /** Areas of the page that changed in the document since the last frame, or null if that is unknown. */
  changed: readonly Box[] | null = null

  constructor(readonly run: PrototypeRun) {}

  /** Makes the next frame repaint everything. */
  repaintAll() {
    this.#stamp = ''
  }

  /**
   * Returns the changed areas in device pixels, or null if everything has to be repainted. `canvasMatrixOf` returns the
   * matrix from a design to the canvas.
   */
  takeChangedAreas(canvasMatrixOf: (shown: VisibleScreen) => Matrix): readonly Box[] | null {
    const { run } = this
    const { it, page, visibleScreens, layerAnimations } = run
    this.changed = pageSceneOf(it, page).repaintAreas.take()
    const { width, height, ratio } = it.viewport
    const places = visibleScreens.map(({ id, x, y, scale, outer, inner, scrolls }) => [
      id,
      x,
      y,
      scale,
      outer,
      inner,
      scrolls,
    ])
    const stamp = JSON.stringify([
      width,
      height,
      ratio,
      run.clock.time < run.highlightUntil,
      backgroundColorOf(run),
      colorBehindScreen(run),
      run.area.box,
      places,
    ])
    const same = stamp === this.#stamp
    this.#stamp = stamp
    const last = this.#moved
    // opening or closing designs and playing videos can change any area, so everything is repainted then
    const isCalm =
      !layerAnimations.areScreensAnimated && !run.fields.selectionGeometry && !run.media.presentedMedia.length
    const moving: Box[] = []
    const damage: Box[] = []
    for (const each of isCalm ? visibleScreens : []) {
      const shifts = run.scrollOffsetsOf(each)
      const matrix = canvasMatrixOf(each)
      moving.push(...this.#animatedAreasIn(each, shifts, matrix))
      const changed = this.changed && this.#documentChangesIn(each, shifts, matrix, this.changed)
      if (changed) damage.push(...changed)
      else this.#stamp = ''
    }
    this.#moved = moving
    this.#movers = new Set(layerAnimations.animatedLayers())
    if (!same || !isCalm || !this.changed || !this.#stamp) {
      if (!isCalm) this.#stamp = ''
      return null
    }
    return mergeOverlappingBoxes([...last, ...moving, ...damage].map((box) => expandBox(box, RIM)))
  }

  /**
   * Returns the areas of the canvas in which changes to the document are visible in a design. Null if they can't be
   * determined.
   */
  #documentChangesIn(
    { node, content }: VisibleScreen,
    shifts: ScrollOffsets,
    matrix: Matrix,
    boxes: readonly Box[],
  ): Box[] | null {
    const onPage = node.doc.pageMatrix(node)
    // skip changes outside the design's visible and scrollable content
    const own = transformedBounds(onPage, 0, 0, content.x, content.y)
    const near = clipsChildren(node) ? boxes.filter((box) => boxesOverlap(box, own)) : boxes
    if (!near.length) return []
    const moved = [...shifts.movedLayers()]
    // inside a scrolled frame, layers aren't at their position in the document
    if (moved.some((layer) => !isFixed(layer))) return null
    const toCanvas = multiply(matrix, invert(onPage))
    const matrices = [toCanvas]
    // fixed layers are shown at another position than in the document, so include both
    for (const layer of moved) {
      const { x, y } = shifts.offsetOf(layer)!
      matrices.push(multiply(matrix, multiply(translation(x, y), invert(onPage))))
    }
    return near.flatMap(({ x, y, width, height }) =>
      matrices.map((each) => transformedBounds(each, x, y, width, height)),
    )
  }

  /** Returns the areas of a design's layers that are animated, or were until the last frame. */
  #animatedAreasIn({ node }: VisibleScreen, shifts: ScrollOffsets, matrix: Matrix): Box[] {
    const { run } = this
    const { layerAnimations } = run
    const matrices = new Map<Layer, Matrix>([[node, matrix]])
    /**
     * Returns the matrix from a layer's parent to the canvas. A layer in a slot may be shown deeper inside than its
     * parent in the document.
     */
    const aroundOf = (layer: Layer): Matrix | null => {
      const around = layer.parent && matrixOf(layer.parent)
      const [own, within] = [layer.laid.transform, visibleTransformInParent(layer)]
      return around && own !== within ? multiply(around, multiply(own, invert(within))) : around
    }
    const matrixOf = (layer: Layer): Matrix | null => {
      const known = matrices.get(layer)
      if (known) return known
      const around = aroundOf(layer)
      if (!around) return null
      const target = run.scrolledLayoutOf(layer, shifts)
      const own = multiply(
        around,
        layerAnimations.animatedStateOf(layer, target)?.laid.transform ?? target.transform,
      )
      matrices.set(layer, own)
      return own
    }
    const boxes: Box[] = []
    const add = (layer: Layer, at: Matrix) => {
      const { x, y, width, height } = paintedBoundsOf(layer)
      boxes.push(transformedBounds(at, x, y, width, height))
    }
    for (const layer of new Set([...this.#movers, ...layerAnimations.layersWithAnimations()])) {
      const own = matrixOf(layer)
      const around = layer === node ? matrix : aroundOf(layer)
      if (!own || !around) continue
      const target = run.scrolledLayoutOf(layer, shifts)
      const stand = layerAnimations.animatedStateOf(layer, target)
      const first = boxes.length
      if (stand || this.#movers.has(layer)) add(stand ?? layer, own)
      for (const still of layerAnimations.fadingLayersAt(layer, 'under'))
        add(still, layer === node ? own : multiply(around, fitIntoCurrentBox(still, stand, target)))
      for (const still of layerAnimations.fadingLayersAt(layer, 'inside'))
        add(still, multiply(own, still.laid.transform))
      for (const where of ['over', 'behind'] as const)
        for (const still of layerAnimations.fadingLayersAt(layer, where))
          add(still, multiply(around, still.laid.transform))
      // shadows and blurs of the ancestors depend on the layer, so they change too
      for (let up = layer === node ? null : layer.parent; up; up = up === node ? null : up.parent) {
        const effects = up.get('effects')
        const at = effects.length ? matrixOf(up) : null
        if (!at) continue
        const reach = Math.max(...effects.flatMap(effectMargins)) * Math.hypot(at.m00, at.m10)
        for (let i = first; i < boxes.length; i++) boxes[i] = expandBox(boxes[i]!, reach)
        add(up, at)
      }
    }
    if (!boxes.length) return boxes
    for (const layer of interactiveLayersOf(node).glasses) {
      const at = matrixOf(layer)
      if (!at) continue
      const { x, y, width, height } = paintedBoundsOf(layer)
      const box = transformedBounds(at, x, y, width, height)
      const around = expandBox(box, backdropReach(layer) * Math.hypot(at.m00, at.m10))
      if (boxes.some((each) => boxesOverlap(each, around))) boxes.push(box)
    }
    return boxes
  }
}

/** Merges areas that overlap, so that nothing is painted twice. */
function mergeOverlappingBoxes(boxes: readonly Box[]): Box[] {
  const apart: Box[] = []
  for (const each of boxes) {
    let box = each
    for (let i = apart.length - 1; i >= 0; i--)
      if (boxesOverlap(apart[i]!, box)) {
        box = extendBox(box, apart.splice(i, 1)[0]!)
        i = apart.length
      }
    apart.push(box)
  }
  return apart.length > MOST_PLACES ? [apart.reduce(extendBox)] : apart
}
