import { deepEqual } from '../../src/shared/document/index.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import { areMatricesEqual, multiply, scaling } from '../../src/shared/geometry/matrix.ts'
import { visibleTransformInParent } from '../doc/layer-tree.ts'
import { type DocNode, defaultValueOf } from '../doc/node.ts'
import type { Fields, Layer, LayoutResult, Matrix, NodeChange, Vector } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { isOpaqueColor } from '../look/paints.ts'
import { castsOutlineShadow } from '../look/shadows.ts'
import {
  interpolateFields,
  interpolateSizes,
  interpolateTransforms,
  looksDifferent,
  mustCrossfade,
} from './interpolate.ts'
import { type LayerSnapshot, matchSnapshots, resolvedFieldsOf, takeLayerSnapshot } from './layer-snapshots.ts'
import type { PrototypeRun } from './run.ts'
import type { OldScreen } from './scene-transition.ts'
import { movesOldScreenOut, type TransitionStyle } from './transition-types.ts'
import { backdropColorOf, type VisibleScreen } from './visible-designs.ts'

/** Temporarily replaces a layer while it is animated from one appearance to another. */
export class AnimatedLayer implements Layer {
  readonly containingInstance = null
  rev = 0
  laid: LayoutResult
  visibleRecord: Readonly<Partial<NodeChange>>
  /**
   * Whether the shadow has the shape of everything that the layer shows, instead of that of its outline. This is used
   * if the old and the new state have different kinds of shadows, so that the shadow doesn't jump during the animation.
   */
  castsContentShadow = false

  constructor(
    readonly real: Layer,
    /** The layer's state before the animation. Null if the layer is new and fades in. */
    readonly from: LayerSnapshot | null,
    readonly fades: boolean,
  ) {
    this.laid = real.laid
    this.visibleRecord = resolvedFieldsOf(real)
  }

  get animatedLayer() {
    return this.real
  }
  get id() {
    return this.real.id
  }
  get node() {
    return this.real.node
  }
  get parent() {
    return this.real.parent
  }
  get children() {
    return this.real.children
  }
  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.visibleRecord[field as keyof NodeChange] ?? defaultValueOf(this, field)) as Fields[K]
  }

  /**
   * Computes the layer's appearance and position at `progress`, from 0 (old state) to 1 (new state). `finalLayout` is
   * its position and size in the new state, including scrolling.
   */
  setProgress(progress: number, finalLayout: LayoutResult) {
    const { from, real } = this
    const fields = resolvedFieldsOf(real)
    this.rev++
    if (!from) {
      this.visibleRecord = { ...fields, opacity: (fields.opacity ?? 1) * Math.min(1, Math.max(0, progress)) }
      this.laid = finalLayout
      return
    }
    this.castsContentShadow =
      real.children.length > 0 && castsOutlineShadow(from) !== castsOutlineShadow(real)
    const box = { transform: finalLayout.transform, size: finalLayout.size }
    const transform = interpolateTransforms(from.laid, box, progress)
    const size = interpolateSizes(from.laid.size, finalLayout.size, progress)
    this.visibleRecord = interpolateFields(from.fields, fields, progress, !real.children.length)
    if (this.fades)
      this.visibleRecord = {
        ...this.visibleRecord,
        opacity: (fields.opacity ?? 1) * Math.min(1, Math.max(0, progress)),
      }
    // scale texts instead of resizing them, so that their lines don't break differently
    const scales = isText(real.node.type) && finalLayout.size.x > 0 && finalLayout.size.y > 0
    const letters = scales ? currentTextScale(from, real, progress) : 1
    this.laid = scales
      ? {
          size: finalLayout.size,
          transform: letters === 1 ? transform : multiply(transform, scaling(letters, letters)),
        }
      : { size, transform }
  }
}

/** Returns the current font size of an animated text as a multiple of its final font size. */
function currentTextScale(from: LayerSnapshot, to: Layer, at: number): number {
  const [old, next] = [from.get('fontSize'), to.get('fontSize')]
  return old === next || !next ? 1 : (old + (next - old) * at) / next
}

interface LayerAnimation {
  readonly layer: AnimatedLayer
  /** The progress for which `blend` was last computed. */
  progress?: number
  readonly style: TransitionStyle
  started: number | null
}

/** The screen and overlays that were visible before a change, with copies of their layers as they looked then. */
export interface SceneSnapshot {
  readonly snapshots: ReadonlyMap<string, LayerSnapshot>
  readonly shown: readonly VisibleScreen[]
}

/**
 * Where a removed layer is painted while it fades out:
 * - `over`: in front of a remaining layer that was below it
 * - `behind`: behind a remaining layer that was above it, if none was below
 * - `inside`: in its parent, if no sibling remains
 * - `under`: behind the layer that replaces it
 */
type FadePosition = 'over' | 'behind' | 'inside' | 'under'

interface FadingLayer {
  readonly snapshot: LayerSnapshot
  readonly position: FadePosition
  /**
   * Whether the new layer covers the old one completely. The old one then doesn't fade, because two translucent layers
   * would let the background through.
   */
  readonly covered: boolean
  readonly style: TransitionStyle
  started: number | null
}

/**
 * The offset of an animated screen or overlay from its final position, in CSS pixels. `scale` is relative to its final
 * size.
 */
export interface AnimatedOffset extends Vector {
  scale: number
}

/** Layers that exist on both screens of a transition and move independently of the screens. */
export interface SharedLayers {
  readonly layers: ReadonlySet<Layer>
  /**
   * For each shared layer, the other layers of the old screen that were in front of it, up to the next shared layer.
   */
  readonly over: ReadonlyMap<Layer, readonly LayerSnapshot[]>
  readonly last: VisibleScreen
}

interface MovingScreen {
  from: AnimatedOffset
  /** The screen or overlay that the new one replaces, or null. */
  old: VisibleScreen | null
  style: TransitionStyle
  started: number | null
}

/**
 * Animates layers from their last visible state to their current one in the document. Only painting changes; nothing is
 * laid out again.
 */
export class LayerAnimations {
  readonly #animations = new Map<Layer, LayerAnimation>()
  readonly #fadingLayers = new Map<Layer, FadingLayer[]>()
  /**
   * Closed overlays that are still fading out. `above` is the id of the first open overlay in front of the closed one.
   */
  #closedOverlays: { shown: VisibleScreen; above: string | undefined; fadingLayer: FadingLayer }[] = []
  /** Screens and overlays that are moving to their final position, or whose backdrop is changing. */
  readonly #movingScreens = new Map<DocNode, MovingScreen>()
  dragProgress: number | null = null
  /** The transition of the last scene change, if it animates layers individually instead of moving whole screens. */
  scene: TransitionStyle | null = null

  constructor(readonly run: PrototypeRun) {}

  get busy(): boolean {
    return (
      this.#animations.size +
        this.#fadingLayers.size +
        this.#closedOverlays.length +
        this.#movingScreens.size >
      0
    )
  }

  get isChangingScene(): boolean {
    const { scene } = this
    if (!scene) return false
    const all = [
      ...this.#animations.values(),
      ...[...this.#fadingLayers.values()].flat(),
      ...this.#movingScreens.values(),
    ]
    if (
      all.some(({ style }) => style === scene) ||
      this.#closedOverlays.some(({ fadingLayer }) => fadingLayer.style === scene)
    )
      return true
    this.scene = null
    return false
  }

  /** Whether a layer or one of its ancestors is animated. */
  isLayerAnimated(layer: Layer): boolean {
    for (let up: Layer | null = layer; up; up = up.parent) if (this.#animations.has(up)) return true
    return false
  }

  takeSceneSnapshot(): SceneSnapshot {
    const { visibleScreens } = this.run
    const snapshots = visibleScreens.map(
      (each) => [each.id, takeLayerSnapshot(each.node, this.run.scrollOffsetsOf(each), this)] as const,
    )
    return { snapshots: new Map(snapshots), shown: visibleScreens }
  }

  /** Returns a layer's current appearance and position while it is animated, else null. */
  animatedAppearanceOf(
    layer: Layer,
    target: LayoutResult,
  ): { fields: Readonly<Partial<NodeChange>>; laid: LayoutResult } | null {
    const animation = this.#animations.get(layer)
    if (!animation) return null
    animation.progress = this.#progressOf(animation)
    animation.layer.setProgress(animation.progress, target)
    return { fields: animation.layer.visibleRecord, laid: animation.layer.laid }
  }

  animateSceneChange({ snapshots, shown: before }: SceneSnapshot, transition: TransitionStyle) {
    const { run } = this
    const left = new Map(before.map((shown) => [shown.id, shown]))
    const now = run.visibleScreens
    const olds = new Map<VisibleScreen, VisibleScreen>()
    // first match screens and overlays by id, then the remaining old screen with the new one, and remaining old
    // overlays with new ones
    for (const shown of now) {
      const same = left.get(shown.id)
      if (same && left.delete(shown.id)) olds.set(shown, same)
    }
    for (const shown of now) {
      if (olds.has(shown)) continue
      const old = [...left.values()].find(({ overlay }) => !overlay === !shown.overlay)
      if (old && left.delete(old.id)) olds.set(shown, old)
    }
    for (const shown of now) {
      const old = olds.get(shown) ?? null
      this.#animateDesign(shown, old, transition)
      if (!old) {
        this.#animations.set(shown.node, {
          layer: new AnimatedLayer(shown.node, null, true),
          style: transition,
          started: null,
        })
        continue
      }
      this.#animateLayer(snapshots.get(old.id)!, shown.node, shown, transition)
    }
    const heirs = new Map([...olds].map(([shown, old]) => [old, shown.id]))
    for (const shown of left.values()) {
      const over = before.slice(before.indexOf(shown) + 1).find((each) => heirs.has(each))
      this.#fadeOutDesign(snapshots, shown, transition, over && heirs.get(over))
    }
    run.it.redraw()
  }

  #animateDesign(shown: VisibleScreen, old: VisibleScreen | null, style: TransitionStyle) {
    const from = old ? offsetBetween(old, shown) : NO_LAG
    const { x, y, scale } = from
    if (x || y || scale !== 1 || !deepEqual(old && backdropColorOf(old), backdropColorOf(shown)))
      this.#movingScreens.set(shown.node, { from, old, style, started: null })
  }

  #fadeOutDesign(
    snapshots: SceneSnapshot['snapshots'],
    shown: VisibleScreen,
    style: TransitionStyle,
    above?: string,
  ) {
    this.#closedOverlays.push({
      shown,
      above,
      fadingLayer: createFadingLayer(snapshots.get(shown.id)!, 'over', style),
    })
  }

  #animateLayer(old: LayerSnapshot, layer: Layer, shown: VisibleScreen, style: TransitionStyle) {
    const shifts = this.run.scrollOffsetsOf(shown)
    const target = this.run.scrolledLayoutOf(layer, shifts)
    const fields = resolvedFieldsOf(layer)
    const isTop = layer === shown.node
    const same = (laid: LayoutResult) =>
      laid.size.x === target.size.x &&
      laid.size.y === target.size.y &&
      (isTop || areMatricesEqual(laid.transform, target.transform))
    const goesOn =
      this.#animations.has(layer) && same(old.target.laid) && !looksDifferent(old.target.fields, fields)
    if (!goesOn) {
      const isJoinedAnew = layer.node.type === 'BOOLEAN_OPERATION' && !hasEqualChildren(old, layer)
      const fades = isJoinedAnew || mustCrossfade(old.fields, fields)
      if (fades || !same(old.laid) || looksDifferent(old.fields, fields)) {
        this.#animations.set(layer, {
          layer: new AnimatedLayer(layer, old, fades),
          style,
          started: null,
        })
        // the result of a boolean operation is computed from its children, so keep them in the fading copy
        if (fades) this.#addFadingLayer(layer, isJoinedAnew ? old : old.withoutChildren, 'under', style)
      } else this.#animations.delete(layer)
    }
    const fresh = layer.children.filter((child) => child.get('visible'))
    const found = matchSnapshots(old.children, fresh)
    for (const child of fresh) {
      const snapshot = found.get(child)
      if (snapshot) this.#animateLayer(snapshot, child, shown, style)
      else if (!this.#animations.has(child))
        this.#animations.set(child, {
          layer: new AnimatedLayer(child, null, true),
          style,
          started: null,
        })
    }
    const matched = new Map([...found].map(([child, snapshot]) => [snapshot, child]))
    let below: Layer | null = null
    const snapshots = childrenInPaintOrder(old, old.children)
    const lowest = snapshots.map((snapshot) => matched.get(snapshot)).find(Boolean)
    for (const snapshot of snapshots) {
      const child = matched.get(snapshot)
      if (child) below = child
      else if (below) this.#addFadingLayer(below, snapshot, 'over', style)
      else this.#addFadingLayer(lowest ?? layer, snapshot, lowest ? 'behind' : 'inside', style)
    }
  }

  /**
   * Starts animating layers that exist on both the old and the new screen. Returns the rest of the old screen, to be
   * moved as one image.
   */
  separateSharedLayers(
    { snapshots, shown: before }: SceneSnapshot,
    style: TransitionStyle,
  ): (OldScreen & { apart: SharedLayers }) | null {
    this.run.invalidatePositions()
    const [now, old] = [this.run.visibleScreens[0], before[0]]
    const snapshot = old && snapshots.get(old.id)
    if (!now || !snapshot) return null
    const fresh = now.node.children.filter((child) => child.get('visible'))
    const found = matchSnapshots(snapshot.children, fresh)
    for (const [layer, from] of found) this.#animateLayer(from, layer, now, style)
    this.#animateDesign(now, old, style)
    for (const overlay of before.slice(1)) this.#fadeOutDesign(snapshots, overlay, style)
    const matched = new Map([...found].map(([layer, snapshot]) => [snapshot, layer]))
    const over = new Map<Layer, LayerSnapshot[]>()
    let below: Layer | null = null
    // keep the old screen in one piece if it has masks, or if the new screen moves over it
    const stays = !movesOldScreenOut(style.type) || snapshot.children.some((child) => child.get('mask'))
    const parts = stays ? [] : childrenInPaintOrder(snapshot, snapshot.children)
    for (const child of parts) {
      const layer = matched.get(child)
      if (layer) over.set((below = layer), [])
      else if (below) over.get(below)!.push(child)
    }
    const without = new Set([...found.values(), ...[...over.values()].flat()])
    return { shown: old, snapshot, without, apart: { layers: new Set(found.keys()), over, last: old } }
  }

  /** Fades a layer from its old appearance to the new one. */
  crossfadeLayer(old: LayerSnapshot, layer: Layer, transition: TransitionStyle) {
    this.#animations.set(layer, {
      layer: new AnimatedLayer(layer, null, true),
      style: transition,
      started: null,
    })
    this.#addFadingLayer(layer, old, 'under', transition)
    this.run.it.redraw()
  }

  #addFadingLayer(place: Layer, snapshot: LayerSnapshot, position: FadePosition, style: TransitionStyle) {
    const fadingLayers = this.#fadingLayers.get(place) ?? []
    // texts, lines and round shapes don't fill their box, so the old layer would remain visible behind them
    const covered =
      position === 'under' &&
      FILLS_BOX.test(place.get('type')) &&
      place.get('fillPaints').some((paint) => isOpaqueColor(paint) || !!paint.image)
    fadingLayers.push({ ...createFadingLayer(snapshot, position, style), covered })
    this.#fadingLayers.set(place, fadingLayers)
  }

  // ---------------------------------------------------------------- frames

  #progressOf({ style, started }: { style: TransitionStyle; started: number | null }): number {
    const { time } = this.run.clock
    const progress =
      this.dragProgress ?? (started === null ? 0 : Math.min(1, Math.max(0, time - started) / style.ms))
    return style.ease(progress)
  }

  removeEndedAnimations(time: number) {
    if (this.dragProgress !== null || !this.busy) return
    // request another frame, so that the last one shows the document without animation
    this.run.it.redraw()
    const isDone = ({ style, started }: { style: TransitionStyle; started: number | null }) =>
      started !== null && time - started >= style.ms
    for (const [layer, animation] of this.#animations) if (isDone(animation)) this.#animations.delete(layer)
    for (const [layer, fadingLayers] of this.#fadingLayers) {
      const left = fadingLayers.filter((fadingLayer) => !isDone(fadingLayer))
      if (left.length) this.#fadingLayers.set(layer, left)
      else this.#fadingLayers.delete(layer)
    }
    for (const [node, movingScreen] of this.#movingScreens)
      if (isDone(movingScreen)) this.#movingScreens.delete(node)
    this.#closedOverlays = this.#closedOverlays.filter(({ fadingLayer }) => !isDone(fadingLayer))
  }

  /**
   * Sets the start time of new animations. Called after their first frame has been drawn, so that a slow first frame
   * doesn't shorten them.
   */
  startNewAnimations(time: number) {
    const all = [...this.#fadingLayers.values()].flat()
    for (const each of [
      ...this.#animations.values(),
      ...all,
      ...this.#movingScreens.values(),
      ...this.#closedOverlays.map(({ fadingLayer }) => fadingLayer),
    ])
      each.started ??= time
  }

  endAllAnimations() {
    this.dragProgress = null
    this.#animations.clear()
    this.#fadingLayers.clear()
    this.#movingScreens.clear()
    this.#closedOverlays = []
  }

  /** Whether a whole screen or overlay is appearing, disappearing or moving. */
  get areScreensAnimated(): boolean {
    return this.#closedOverlays.length + this.#movingScreens.size > 0
  }

  /** Returns the layers that are animated themselves, without layers that only move with an animated parent. */
  animatedLayers(): Iterable<Layer> {
    return this.#animations.keys()
  }

  /** Yields the layers that are being animated, and the layers next to which a removed layer is fading out. */
  *layersWithAnimations(): Generator<Layer> {
    yield* this.#animations.keys()
    yield* this.#fadingLayers.keys()
  }

  /** Returns the animated state to paint instead of a layer, or null if the layer isn't being animated. */
  animatedStateOf(layer: Layer, finalLayout: LayoutResult): AnimatedLayer | null {
    const animation = this.#animations.get(layer)
    if (!animation) return null
    const at = this.#progressOf(animation)
    // several painters request this in each frame, so compute it only once
    if (animation.progress !== at) animation.layer.setProgress((animation.progress = at), finalLayout)
    return animation.layer
  }

  /** Returns the removed layers that are fading out at this position relative to `layer`. */
  fadingLayersAt(layer: Layer, position: FadePosition): readonly LayerSnapshot[] {
    const fadingLayers = this.#fadingLayers.get(layer)
    if (!fadingLayers) return NONE
    return fadingLayers.flatMap((fadingLayer) =>
      fadingLayer.position === position ? this.#withCurrentOpacity(fadingLayer) : [],
    )
  }

  #withCurrentOpacity(fadingLayer: FadingLayer): LayerSnapshot {
    if (!fadingLayer.covered)
      fadingLayer.snapshot.setOpacity(Math.min(1, Math.max(0, 1 - this.#progressOf(fadingLayer))))
    return fadingLayer.snapshot
  }

  /**
   * Returns the closed overlays that are still fading out directly behind the open overlay `frontOverlayId`. Without an
   * id, returns those in front of all open overlays.
   */
  closingScreens(
    frontOverlayId?: string,
  ): { shown: VisibleScreen; snapshot: LayerSnapshot; share: number }[] {
    const isHere = (id: string) => this.run.visibleScreens.some((shown) => shown.id === id)
    return this.#closedOverlays
      .filter((each) => (each.above && isHere(each.above) ? each.above : undefined) === frontOverlayId)
      .map(({ shown, fadingLayer }) => ({
        shown,
        snapshot: this.#withCurrentOpacity(fadingLayer),
        share: 1 - this.#progressOf(fadingLayer),
      }))
  }

  /**
   * Returns the animation progress of a screen or overlay (`at`), and the screen or overlay that it replaces (`old`).
   * Null if `node` isn't appearing or moving.
   */
  openingStateOf(node: DocNode): { at: number; old: VisibleScreen | null } | null {
    const movingScreen = this.#movingScreens.get(node)
    return movingScreen ? { at: this.#progressOf(movingScreen), old: movingScreen.old } : null
  }

  currentOffsetOf(node: DocNode): AnimatedOffset | null {
    const movingScreen = this.#movingScreens.get(node)
    if (!movingScreen) return null
    const { x, y, scale } = movingScreen.from
    if (!x && !y && scale === 1) return null
    const left = 1 - this.#progressOf(movingScreen)
    return { x: x * left, y: y * left, scale: 1 + (scale - 1) * left }
  }
}

/** Whether two layers have the same children at the same positions. */
function hasEqualChildren(old: LayerSnapshot, layer: Layer): boolean {
  const fresh = layer.children.filter((child) => child.get('visible'))
  return (
    fresh.length === old.children.length &&
    fresh.every((child, i) => {
      const snapshot = old.children[i]!
      const { size } = child.laid
      return (
        snapshot.laid.size.x === size.x &&
        snapshot.laid.size.y === size.y &&
        areMatricesEqual(snapshot.laid.transform, visibleTransformInParent(child)) &&
        !looksDifferent(snapshot.fields, resolvedFieldsOf(child)) &&
        hasEqualChildren(snapshot, child)
      )
    })
  )
}

const NO_LAG: AnimatedOffset = { x: 0, y: 0, scale: 1 }

function offsetBetween(old: VisibleScreen, shown: VisibleScreen): AnimatedOffset {
  const [from, to] = [designOriginOf(old), designOriginOf(shown)]
  return { x: from.x - to.x, y: from.y - to.y, scale: old.scale / shown.scale }
}

const designOriginOf = ({ x, y, outer, scale }: VisibleScreen): Vector => ({
  x: x - outer.x * scale,
  y: y - outer.y * scale,
})

const NONE: readonly LayerSnapshot[] = []
const FILLS_BOX = /^(FRAME|SYMBOL|INSTANCE|RECTANGLE|ROUNDED_RECTANGLE)$/

const createFadingLayer = (
  snapshot: LayerSnapshot,
  position: FadePosition,
  style: TransitionStyle,
): FadingLayer => ({
  snapshot,
  position,
  covered: false,
  style,
  started: null,
})

/**
 * Returns the transform that fits a layer's old state into its current box. Texts aren't stretched, even if the new
 * text is longer.
 */
export function fitIntoCurrentBox(
  snapshot: LayerSnapshot,
  animatedLayer: AnimatedLayer | null,
  finalLayout: LayoutResult,
): Matrix {
  const to = animatedLayer?.laid ?? finalLayout
  if (isText(snapshot.node.type)) {
    // the box belongs to the new text; scale the old text to the same font size
    const scale = animatedLayer?.from ? animatedLayer.real.get('fontSize') / snapshot.get('fontSize') : 1
    return scale === 1 || !Number.isFinite(scale)
      ? to.transform
      : multiply(to.transform, scaling(scale, scale))
  }
  const { size } = snapshot.laid
  const [x, y] = [size.x ? to.size.x / size.x : 1, size.y ? to.size.y / size.y : 1]
  return x === 1 && y === 1 ? to.transform : multiply(to.transform, scaling(x, y))
}
