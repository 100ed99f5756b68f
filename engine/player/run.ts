import {
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  scaling,
  transformedBounds,
  translateMatrix,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { deviceScreenSize } from '../../src/shared/prototype/devices.ts'
import { orderPresentationScales, type PresentationScale } from '../../src/shared/prototype/screens.ts'
import { boundingBoxOnPage, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { VisibleArea } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, LayoutResult, Vector } from '../layer.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { type CanvasArea, computeCanvasArea } from './canvas-area.ts'
import { DelayedInteractions } from './delayed-interactions.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import { Keyboard } from './keyboard.ts'
import { LayerAnimations, type SceneSnapshot } from './layer-animations.ts'
import { type LayerSnapshot, takeLayerSnapshot } from './layer-snapshots.ts'
import { MediaPlayback } from './media-playback.ts'
import type { Player } from './player.ts'
import { Pointer } from './pointer.ts'
import { prepareScreenOrOverlay } from './prepare-designs.ts'
import { RunChanges } from './run-changes.ts'
import { RunClock } from './run-clock.ts'
import { createRunState, type OpenOverlay, type RunState, screenStateOf } from './run-state.ts'
import { SceneTransition } from './scene-transition.ts'
import { screensOf } from './screens.ts'
import { ScrollAnimations } from './scroll-animations.ts'
import { ScrollOffsets } from './scroll-offsets.ts'
import { TextFields } from './text-fields.ts'
import type { TransitionStyle } from './transition-types.ts'
import type { PresentEvent } from './types.ts'
import {
  type PrototypeScreen,
  positionOverlays,
  positionScreen,
  type VisibleScreen,
} from './visible-designs.ts'

/** Screens whose width is at least this multiple of their height count as wide. */
const WIDE = 1.3

/**
 * Maximum number of timers that fire in one frame. The others fire in the next frame, so that interactions that keep
 * triggering each other don't freeze the application.
 */
const MOST_AT_ONCE = 100
/** How long clickable areas are highlighted after a click elsewhere, in milliseconds. */
const HINT_MS = 400

/** A running prototype, from its start to its end. */
export class PrototypeRun {
  readonly it: EngineInstance
  state: RunState
  /** Events that the web page hasn't fetched yet. */
  events: PresentEvent[] = []
  isOver = false
  #population = -1
  #isEmpty = false
  readonly clock = new RunClock()
  readonly runChanges: RunChanges
  readonly scrollAnimations = new ScrollAnimations(this)
  readonly layerAnimations = new LayerAnimations(this)
  readonly sceneTransition = new SceneTransition(this)
  readonly pointer = new Pointer(this)
  readonly keys = new Keyboard(this)
  readonly timeouts = new DelayedInteractions(this)
  readonly fields = new TextFields(this)
  readonly media = new MediaPlayback(this)
  /** The temporary instances that are shown instead of main components, by the component's id. */
  readonly temporaryInstances = new Map<string, string>()
  /** The variable modes that were applied to each screen or overlay, as JSON, by its id. */
  readonly appliedModes = new Map<string, string>()
  /** The size to which each screen or overlay was fitted, as text, by its id. */
  readonly fittedSizes = new Map<string, string>()
  /** The transition that opened each overlay. The overlay closes with the same one. */
  readonly openingTransitions = new Map<string, TransitionStyle>()
  /** Time at which the highlight of clickable areas ends, on the run's clock. */
  highlightUntil = 0
  #isUnfit = false
  #shown: readonly VisibleScreen[] | null = null
  #area: CanvasArea | null = null
  readonly #shifts = new Map<VisibleScreen, ScrollOffsets>()
  #screens: { rev: number; list: readonly DocNode[]; allWide: boolean } | null = null

  constructor(
    readonly player: Player,
    readonly page: DocNode,
    start: string,
    screen: string,
  ) {
    this.it = player.it
    this.runChanges = new RunChanges(this.it)
    this.state = createRunState(start, screen)
  }

  // ---------------------------------------------------------------- time

  tick(now: number) {
    const { clock } = this
    clock.advance(now, this.sceneTransition.isMoving || this.scrollAnimations.busy)
    this.invalidatePositions()
    this.#refitAfterResize()
    this.scrollAnimations.tick(clock.time)
    this.sceneTransition.endFinishedAnimations()
    this.replaceDeletedScreens()
    this.timeouts.updateTimers()
    if (clock.runDueTimers(MOST_AT_ONCE)) this.pointer.updateHoveredLayers()
    if (this.isOver) return
    this.timeouts.updateTimers()
    if (this.sceneTransition.isMoving || this.scrollAnimations.busy || clock.time < this.highlightUntil)
      this.it.redraw()
  }

  /** Milliseconds until the next frame is needed, or null if nothing will change by itself. */
  get nextFrame(): number | null {
    return this.sceneTransition.isMoving || this.scrollAnimations.busy ? 0 : this.clock.msUntilNextTimer
  }

  #canvas = ''

  /** Fits the screen and the overlays again after the canvas was resized. */
  #refitAfterResize() {
    const { width, height } = this.it.viewport
    const canvas = `${width} ${height}`
    if (canvas === this.#canvas) return
    const isFirst = !this.#canvas
    this.#canvas = canvas
    if (!isFirst) this.refitScreens()
  }

  // ---------------------------------------------------------------- changes

  /**
   * The areas of the page that contain the visible screen and overlays. Instances outside these areas needn't be
   * updated after every change.
   */
  get view(): VisibleArea {
    const { overlays, screen } = this.state
    const nodes = [screen, ...overlays.map(({ id }) => id)].flatMap((id) => this.shownNodeOf(id) ?? [])
    return { page: this.page, boxes: nodes.map(boundingBoxOnPage) }
  }

  /** Prepares the screen and the overlays that are about to be shown. */
  prepareScene() {
    const { state } = this
    this.invalidatePositions()
    // first apply changes that were postponed because the screens weren't visible
    this.it.updateDerivedState()
    prepareScreenOrOverlay(this, state.screen, true)
    for (const { id } of state.overlays) prepareScreenOrOverlay(this, id, false)
    this.it.updateDerivedState()
    this.invalidatePositions()
  }

  /** Fits the screen and the overlays again after the canvas or the options have changed. */
  refitScreens() {
    this.prepareScene()
    this.changed()
  }

  /**
   * Closes deleted overlays. If the current screen was deleted, returns to the last screen in the history that still
   * exists, or else to the first one on the page. If there is none, the canvas stays empty until the deletion is undone
   * or a new screen is drawn.
   */
  replaceDeletedScreens() {
    const { state } = this
    const { nodesVersion } = this.it.doc
    if (nodesVersion !== this.#population) this.#resetDeletedVariants()
    this.#population = nodesVersion
    const lives = (id: string) => this.it.doc.node(id)?.page === this.page
    if (this.#isUnfit) {
      this.#isUnfit = false
      this.prepareScene()
      this.changed()
    }
    if (!this.#isEmpty && lives(state.screen) && state.overlays.every(({ id }) => lives(id))) return
    state.overlays = state.overlays.filter(({ id }) => lives(id))
    while (!lives(state.screen)) {
      const last = state.history.pop()
      const next = last ?? { screen: state.start, overlays: [] }
      state.screen = next.screen
      state.overlays = next.overlays.filter(({ id }) => lives(id))
      if (last || lives(state.screen)) continue
      const [first] = this.screens
      if (first) state.screen = first.key
      else if (!this.it.doc.node(this.page.key)) return this.player.stop()
      else if (this.#isEmpty) return
      else break
    }
    this.#isEmpty = !lives(state.screen)
    this.sceneTransition.finishTransition()
    this.prepareScene()
    this.changed()
  }

  /**
   * Applies changes by other users. Positions in these changes refer to the original sizes of screens and overlays. So
   * screens and overlays that were fitted to the canvas first get their original size back, and are fitted again in the
   * next frame.
   */
  applyRemoteChange<T>(apply: () => T): T {
    if (![...this.fittedSizes.values()].some(Boolean)) return apply()
    this.runChanges.revertChangesWhere(({ what }) => what === 'size')
    this.fittedSizes.clear()
    this.#isUnfit = true
    return apply()
  }

  /**
   * If the variant that an instance currently shows was deleted, returns the instance to its variant in the document.
   */
  #resetDeletedVariants() {
    for (const { states } of Object.values(this.state.designs))
      for (const [id, variant] of Object.entries(states)) {
        if (this.it.doc.node(variant)) continue
        delete states[id]
        this.runChanges.revertChangesWhere(({ what, layer }) => what === 'state' && layer === id)
        this.changed()
      }
  }

  onVariantShown(layer: Layer) {
    this.timeouts.onVariantShown(layer)
  }

  /** Resets the variants and typed texts of a screen or overlay. */
  resetVariantsAndTexts(screenId: string) {
    const own = screenStateOf(this.state, screenId)
    own.states = {}
    own.texts = {}
    this.fields.forgetPasswordsOf(screenId)
    this.runChanges.revertChangesWhere(
      ({ what, design }) => design === screenId && (what === 'state' || what === 'text'),
    )
  }

  /** Copies the scroll positions of frames in one screen to the frames with the same names in another screen. */
  copyScrollPositions(fromScreenId: string, toScreenId: string) {
    const [old, next] = [this.shownNodeOf(fromScreenId), this.shownNodeOf(toScreenId)]
    if (!old || !next) return
    const { scrolls } = screenStateOf(this.state, fromScreenId)
    const names = new Map(
      interactiveLayersOf(old).scrollers.map((layer) => [layer.get('name'), scrolls[layer.id]]),
    )
    const own = screenStateOf(this.state, toScreenId).scrolls
    for (const layer of interactiveLayersOf(next).scrollers) {
      const at = layer === next ? undefined : names.get(layer.get('name'))
      if (at) own[layer.id] = at
    }
  }

  /** Highlights the clickable areas after a click that hit none of them. */
  showHotspotHints(wasHotspotHit: boolean) {
    if (wasHotspotHit || !this.player.options.hints) return
    this.highlightUntil = this.clock.time + HINT_MS
    this.clock.after(HINT_MS, () => this.it.redraw())
    this.it.redraw()
  }

  /** Records how everything looks before a change, so that the change can be animated. */
  takeSceneSnapshot(): SceneSnapshot {
    return this.layerAnimations.takeSceneSnapshot()
  }

  /** Returns a copy of a layer as it currently looks, or null if the layer isn't visible. */
  snapshotOf(layer: Layer): LayerSnapshot | null {
    const shown = this.visibleScreenOf(layer)
    return shown && takeLayerSnapshot(layer, this.scrollOffsetsOf(shown), this.layerAnimations)
  }

  /** Animates everything that has changed since `seen` was recorded. */
  animateChangesSince(seen: SceneSnapshot, move: TransitionStyle) {
    this.invalidatePositions()
    this.layerAnimations.animateSceneChange(seen, move)
  }

  /** Returns to the first screen and reverts all changes of the run. */
  reset() {
    this.sceneTransition.finishTransition()
    this.layerAnimations.endAllAnimations()
    this.scrollAnimations.stop()
    this.#revertAllChanges()
    this.temporaryInstances.clear()
    this.appliedModes.clear()
    this.fittedSizes.clear()
    this.state = createRunState(this.state.start, this.state.start)
  }

  end() {
    this.isOver = true
    this.sceneTransition.finishTransition()
    this.layerAnimations.endAllAnimations()
    this.#revertAllChanges()
  }

  #revertAllChanges() {
    assetRegistryOf(this.it.doc).passwordVariables.clear()
    this.runChanges.revertChangesWhere(() => true)
  }

  /** Discards computed positions after a change. They are computed again when needed. */
  invalidatePositions() {
    this.#shown = null
    this.#area = null
    this.#shifts.clear()
  }

  /** Discards computed positions and requests a new frame. */
  changed() {
    this.invalidatePositions()
    this.it.redraw()
  }

  // ---------------------------------------------------------------- screens and scales

  get screens(): readonly DocNode[] {
    return this.#screenList.list
  }

  get #screenList() {
    const { rev } = this.page
    if (this.#screens?.rev === rev) return this.#screens
    const list = screensOf(this.page)
    const allWide = list.length > 0 && list.every(({ size }) => size.x >= WIDE * size.y)
    return (this.#screens = { rev, list, allWide })
  }

  /** The size of the simulated device's screen, or null without a device. */
  get deviceScreenSize(): Vector | null {
    return this.player.options.ignoreDevice ? null : deviceScreenSize(this.page.rec.prototypeDevice)
  }

  get allWide(): boolean {
    return this.#screenList.allWide
  }

  get scaleOrder(): readonly PresentationScale[] {
    return orderPresentationScales({
      device: this.deviceScreenSize !== null,
      deviceType: this.page.rec.prototypeDevice?.type ?? 'NONE',
      allWide: this.allWide,
      firstFrameWidth: this.screens[0]?.size.x ?? 0,
    })
  }

  get scale(): PresentationScale {
    // a device is scaled to fit the canvas unless the user has chosen another scale
    return this.player.options.scale ?? (this.deviceScreenSize ? 'FIT' : this.scaleOrder[0]!)
  }

  // ---------------------------------------------------------------- designs on show

  /** Returns the node that is shown for a screen or overlay. For a main component, that is its temporary instance. */
  shownNodeOf(id: string): DocNode | null {
    return this.it.doc.node(this.temporaryInstances.get(id)) ?? this.it.doc.node(id)
  }

  /**
   * Returns the id under which the run's state knows a visible node. For a temporary instance, that is the id of its
   * main component.
   */
  screenIdOf({ key }: DocNode): string {
    return [...this.temporaryInstances].find(([, guest]) => guest === key)?.[0] ?? key
  }

  #design(id: string, overlay: OpenOverlay | null): PrototypeScreen[] {
    const node = this.shownNodeOf(id)
    return node ? [{ id, node, overlay, scrolls: screenStateOf(this.state, id).scrolls }] : []
  }

  get area(): CanvasArea {
    const { viewport } = this.it
    const { options } = this.player
    this.#area ??= computeCanvasArea({
      canvas: { x: viewport.width, y: viewport.height },
      screen: this.shownNodeOf(this.state.screen)?.size ?? { x: 1, y: 1 },
      device: this.deviceScreenSize,
      scale: this.scale,
      responsive: options.responsive,
      ignoreDevice: options.ignoreDevice,
      bars: options.bars,
      around: options.around,
      pushed: this.player.deviceViewOffset,
    })
    return this.#area
  }

  /** The screen and the overlays above it, from back to front. */
  get visibleScreens(): readonly VisibleScreen[] {
    if (this.#shown) return this.#shown
    const { area, state } = this
    const { baseScroll, windowTop } = this.player.options
    const base = baseScroll && { x: baseScroll[0], y: baseScroll[1] }
    const screens = this.#design(state.screen, null).map((design) =>
      positionScreen(design, area, base, windowTop),
    )
    const overlays = state.overlays.flatMap((overlay) => this.#design(overlay.id, overlay))
    this.#shown = [...screens, ...positionOverlays(overlays, area, windowTop)]
    return this.#shown
  }

  /**
   * Returns a layer's size and its transform in the parent, including scrolling. The screen or overlay itself gets no
   * transform, because its position on the page doesn't matter.
   */
  scrolledLayoutOf(layer: Layer, scrollOffsets: ScrollOffsets): LayoutResult {
    const transform =
      layer === scrollOffsets.shown.node
        ? IDENTITY_MATRIX
        : scrolledTransformOf(layer, scrollOffsets, visibleTransformInParent(layer))
    return { size: layer.laid.size, transform }
  }

  scrollOffsetsOf(screen: VisibleScreen): ScrollOffsets {
    let shifts = this.#shifts.get(screen)
    if (!shifts) this.#shifts.set(screen, (shifts = new ScrollOffsets(screen)))
    return shifts
  }

  /**
   * Returns the transform from a layer's own coordinates to CSS pixels of the canvas, or null if the layer isn't
   * visible.
   */
  layerToCanvas(layer: Layer): Matrix | null {
    const shown = this.visibleScreenOf(layer)
    if (!shown) return null
    const { x, y, scale, outer } = shown
    const shifts = this.scrollOffsetsOf(shown)
    let matrix: Matrix = IDENTITY_MATRIX
    for (let up: Layer | null = layer; up && up !== shown.node; up = up.parent)
      matrix = multiply(scrolledTransformOf(up, shifts), matrix)
    return multiply(
      translation(x - outer.x * scale, y - outer.y * scale),
      multiply(scaling(scale, scale), matrix),
    )
  }

  /** Returns the upper left corner of a layer's bounding box on the canvas, in CSS pixels. */
  canvasPositionOf(layer: Layer): Vector {
    const matrix = this.layerToCanvas(layer)
    const { x: width, y: height } = layer.laid.size
    return matrix ? transformedBounds(matrix, 0, 0, width, height) : { x: 0, y: 0 }
  }

  /** Returns the visible screen or overlay that contains a layer. */
  visibleScreenOf(layer: Layer): VisibleScreen | null {
    const tops = new Map(this.visibleScreens.map((shown) => [shown.node as Layer, shown]))
    for (let up: Layer | null = layer; up; up = up.parent) {
      const found = tops.get(up)
      if (found) return found
    }
    return null
  }
}

function scrolledTransformOf(layer: Layer, shifts: ScrollOffsets, own = layer.laid.transform) {
  const by = shifts.offsetOf(layer)
  return by ? translateMatrix(own, by.x, by.y) : own
}
