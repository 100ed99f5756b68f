import type { Canvas, Image } from 'canvaskit-wasm'
import { mixRgba } from '../../src/shared/design/mix.ts'
import { deepEqual } from '../../src/shared/document/index.ts'
import { extendBox, intersectBoxes, type Matrix } from '../../src/shared/geometry/matrix.ts'
import type { Color, TransitionType } from '../../src/shared/schema/index.ts'
import { clipsChildren } from '../doc/layer-tree.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { clipToOutline } from '../look/draw-shapes.ts'
import { requestMissingImages } from '../look/image-requests.ts'
import { outlineOf } from '../look/outline.ts'
import type { CanvasStage, StageFrame } from '../paint/canvas.ts'
import { toNativeMatrix } from '../paint/page-painter.ts'
import type { Surfaces } from '../paint/surfaces.ts'
import { drawPlayerControls } from './canvas-controls.ts'
import { ChangedAreas } from './changed-areas.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import { interpolate } from './interpolate.ts'
import type { AnimatedOffset, SharedLayers } from './layer-animations.ts'
import type { LayerSnapshot } from './layer-snapshots.ts'
import { createPaintSettings } from './paint-settings.ts'
import { backgroundColorOf, colorBehindScreen } from './player-state.ts'
import type { PrototypeRun } from './run.ts'
import type { OldScreen } from './scene-transition.ts'
import { ScrollCache } from './scroll-cache.ts'
import {
  closingOverlayPositionAt,
  movesOldScreenOut,
  type SceneImage,
  type ScreenPosition,
  screenPositionsAt,
  type Transition,
  transitionProgressAt,
  transitionSideOf,
} from './transition-types.ts'
import { backdropColorOf, toNativeRect, type VisibleScreen } from './visible-designs.ts'

/**
 * An area that contains the whole page. Only images that were needed for painting are requested, so their position on
 * the page doesn't matter.
 */
const EVERYWHERE: Box = { x: -1e9, y: -1e9, width: 2e9, height: 2e9 }

/** An image of the whole prototype area. */
class Snapshot implements SceneImage {
  constructor(
    readonly image: Image,
    readonly room: Box,
    /** The edges of the screen if it clips its contents and no overlay is open, else null. */
    readonly edges: Box | null,
  ) {}
  release() {
    this.image.delete()
  }
}

/** Draws a running prototype on the engine's canvas. */
export class PrototypeStage implements CanvasStage {
  #frame: StageFrame | null = null
  /** An image of the new scene, painted once for all frames of a transition. */
  #fresh: { snapshot: Snapshot; stamp: string } | null = null
  #kept: ScrollCache | null = null
  readonly #damage: ChangedAreas
  /**
   * Whether no frame has been drawn yet. The first frame is painted directly, without preparing cached pixels, so that
   * it appears sooner.
   */
  #isFirst = true

  constructor(readonly run: PrototypeRun) {
    this.#damage = new ChangedAreas(run)
  }

  end() {
    // the image of the old scene is lost with the surfaces, so end its transition; other animations continue
    if (this.run.sceneTransition.transition?.oldScene) this.run.sceneTransition.finishTransition()
    this.#releaseNewSceneImage()
    this.#kept?.end()
    this.#kept = null
    this.#frame = null
    this.#damage.repaintAll()
  }

  releaseUnused(since: number) {
    this.#kept?.releaseIfUnusedSince(since)
  }

  #releaseNewSceneImage() {
    this.#fresh?.snapshot.release()
    this.#fresh = null
  }

  draw(frame: StageFrame): Box | null {
    // a new surface is empty, so everything has to be painted
    if (frame.surface !== this.#frame?.surface) this.#damage.repaintAll()
    this.#frame = frame
    const { run } = this
    const { it } = run
    const { transition } = run.sceneTransition
    const { canvas } = frame
    const { ratio } = it.viewport
    frame.painter.dropRecordingsOnMemoryShortage()
    const damage = this.#takeChangedAreas(frame.surfaces)
    const whole = this.#room
    const rooms = damage?.map((box) => roundOutwards(intersectBoxes(box, whole))) ?? [whole]
    if (!transition?.oldScene) this.#releaseNewSceneImage()
    for (const room of rooms) {
      if (!(room.width > 0 && room.height > 0)) continue
      canvas.save()
      if (damage) canvas.clipRect(toNativeRect(room), it.kit.ClipOp.Intersect, false)
      canvas.clear(toOpaqueColor(backgroundColorOf(run)))
      canvas.clipRect(toNativeRect(room), it.kit.ClipOp.Intersect, false)
      if (run.area.covered) canvas.clear(this.#backgroundColor)
      if (transition?.oldScene)
        this.#drawTransition(canvas, transition, transition.oldScene as Snapshot, room)
      else this.#drawScene(canvas, room, transition, damage ? null : this.#kept)
      drawPlayerControls(canvas, run, ratio)
      canvas.restore()
    }
    // frames without changes leave time to paint what scrolling may uncover next
    if (damage?.length === 0) this.#kept?.continuePainting()
    if (this.#kept?.unfinished) it.redraw()
    run.sceneTransition.setTransitionStartTimes()
    requestMissingImages(it, run.area.scale * ratio, EVERYWHERE)
    return damage && (rooms.length ? rooms.reduce(extendBox) : NOTHING)
  }

  /** Returns the areas to repaint if the canvas keeps its pixels between frames, or null to repaint everything. */
  #takeChangedAreas(surfaces: Surfaces | null): readonly Box[] | null {
    const { run } = this
    if (!surfaces || this.#isFirst) {
      this.#isFirst = false
      return null
    }
    this.#kept ??= new ScrollCache(run, surfaces)
    const damage = this.#damage.takeChangedAreas((shown) => this.#placeOf(shown).matrix)
    this.#kept.invalidateAreas(run.visibleScreens, this.#damage.changed)
    if (run.sceneTransition.transition) this.#damage.repaintAll()
    return surfaces.pixels && !run.sceneTransition.transition ? damage : null
  }

  /** Returns an image of the current scene, or of an old screen, to be shown during a transition. */
  captureScene(oldScreen?: OldScreen): SceneImage | null {
    if (!oldScreen) return this.#snapshot()
    const { shown, snapshot, without } = oldScreen
    return this.#snapshot([shown], (canvas, room) => this.#drawDesign(canvas, shown, room, snapshot, without))
  }

  /** Returns the edges of the screen if it clips its contents and no overlay is open, else null. */
  #clippedScreenEdges([screen, ...others]: readonly VisibleScreen[]): Box | null {
    return screen && !others.length && clipsChildren(screen.node) ? this.#placeOf(screen).part : null
  }

  get #room(): Box {
    return toDevicePixels(this.run.area.box, this.run.it.viewport.ratio)
  }

  get #backgroundColor(): Float32Array {
    return toOpaqueColor(colorBehindScreen(this.run))
  }

  #snapshot(
    shown: readonly VisibleScreen[] = this.run.visibleScreens,
    draw = (canvas: Canvas, room: Box) => this.#drawScene(canvas, room, null),
  ): Snapshot | null {
    const frame = this.#frame
    const room = this.#room
    if (!frame || room.width < 1 || room.height < 1) return null
    const { surfaces } = frame
    const sheet = surfaces
      ? surfaces.createSurface(room.width, room.height)
      : this.run.it.kit.MakeSurface(room.width, room.height)
    if (!sheet) return null
    const canvas = sheet.getCanvas()
    canvas.clear(this.#backgroundColor)
    canvas.save()
    canvas.translate(-room.x, -room.y)
    draw(canvas, room)
    canvas.restore()
    const image = sheet.makeImageSnapshot()
    if (surfaces) surfaces.release(sheet)
    else sheet.dispose()
    return new Snapshot(image, room, this.#clippedScreenEdges(shown))
  }

  // ---------------------------------------------------------------- transitions

  #drawTransition(canvas: Canvas, transition: Transition, old: Snapshot, room: Box) {
    const { style, isReversed, sharedLayers } = transition
    const eased = style.ease(transitionProgressAt(transition, this.run.clock.time))
    const placed = screenPositionsAt(style.type, isReversed ? 1 - eased : eased)
    const now = sharedLayers ? null : this.#newSceneImage()
    const pieces: [Snapshot | null, ScreenPosition][] = [
      [isReversed ? now : old, placed.oldScreen],
      [isReversed ? old : now, placed.newScreen],
    ]
    if (placed.isOldInFront) pieces.reverse()
    // the first layer that moves separately, and all layers in front of it, are painted one by one, to keep the paint
    // order
    const [screen] = this.run.visibleScreens
    const children = screen ? childrenInPaintOrder(screen.node, screen.node.children) : []
    const first = placed.isOldInFront ? -1 : children.findIndex((layer) => sharedLayers?.layers.has(layer))
    const late = sharedLayers ? (first < 0 ? sharedLayers.layers : new Set(children.slice(first))) : null
    // if both screens have the same edges, the transition stays within them
    const edges = this.#clippedScreenEdges(this.run.visibleScreens)
    const within = edges && deepEqual(edges, old.edges) ? edges : room
    const wayOf = ({ x, y }: ScreenPosition): Vector => ({
      x: Math.round(x * within.width),
      y: Math.round(y * within.height),
    })
    canvas.save()
    canvas.clipRect(toNativeRect(within), this.run.it.kit.ClipOp.Intersect, false)
    for (const [picture, at] of pieces) {
      const { x, y } = wayOf(at)
      canvas.save()
      canvas.translate(x, y)
      canvas.clipRect(toNativeRect(within), this.run.it.kit.ClipOp.Intersect, false)
      if (picture) this.#drawSnapshot(canvas, picture, at.opacity)
      else this.#drawAnimatedScene(canvas, room, late, at.opacity)
      canvas.restore()
    }
    if (sharedLayers)
      this.#drawSharedLayers(
        canvas,
        room,
        sharedLayers,
        late!,
        wayOf(placed.newScreen),
        wayOf(placed.oldScreen),
      )
    canvas.restore()
    if (sharedLayers) this.#drawFadingDesigns(canvas, room)
  }

  /**
   * Draws the new scene directly instead of from an image, because something in it is animated. The background is
   * included, so that it covers the old scene like an image would.
   */
  #drawAnimatedScene(canvas: Canvas, room: Box, without: ReadonlySet<Layer> | null, opacity: number) {
    this.#through(canvas, room, opacity, () => {
      canvas.clear(this.#backgroundColor)
      this.#drawScene(canvas, room, null, null, without)
    })
  }

  /**
   * Draws the layers that exist on both screens, between their old and new positions. Also draws the layers in front of
   * them, which move with their own screen.
   */
  #drawSharedLayers(
    canvas: Canvas,
    room: Box,
    { layers, over, last }: SharedLayers,
    late: ReadonlySet<Layer>,
    fresh: Vector,
    old: Vector,
  ) {
    const [screen] = this.run.visibleScreens
    if (!screen) return
    const { run } = this
    const painted = (shown: VisibleScreen, lag: AnimatedOffset | null = null, edges: Box | null = null) => {
      const { matrix, part } = this.#placeOf(shown, lag)
      const look = createPaintSettings(run, this.#frame!.painter, shown, matrix, room)
      return (layer: Layer, way?: Vector) => {
        canvas.save()
        if (way) {
          canvas.translate(way.x, way.y)
          canvas.clipRect(toNativeRect(part), run.it.kit.ClipOp.Intersect, false)
        } else if (edges) canvas.clipRect(toNativeRect(edges), run.it.kit.ClipOp.Intersect, false)
        canvas.concat(toNativeMatrix(matrix))
        look.child(canvas, layer)
        canvas.restore()
      }
    }
    const at = run.layerAnimations.openingStateOf(screen.node)?.at ?? 1
    const [from, to] = [this.#placeOf(last).part, this.#placeOf(screen).part]
    const isCut = clipsChildren(last.node) && clipsChildren(screen.node)
    // shared layers start where they were on the old screen, including its scroll position, and are clipped by its
    // edges
    const drawMoving = painted(
      screen,
      run.layerAnimations.currentOffsetOf(screen.node),
      isCut ? interpolateBoxes(from, to, at) : null,
    )
    const [drawFresh, drawOld] = [painted(screen), painted(last)]
    for (const layer of childrenInPaintOrder(screen.node, screen.node.children)) {
      if (layers.has(layer)) drawMoving(layer)
      else if (late.has(layer)) drawFresh(layer, fresh)
      for (const snapshot of over.get(layer) ?? []) drawOld(snapshot, old)
    }
  }

  #drawSnapshot(canvas: Canvas, { image, room: { x, y } }: Snapshot, opacity: number) {
    if (opacity >= 1) return canvas.drawImage(image, x, y)
    const paint = new this.run.it.kit.Paint()
    paint.setAlphaf(opacity)
    canvas.drawImage(image, x, y, paint)
    paint.delete()
  }

  /** Returns an image of the new scene, or null while something in it is animated. */
  #newSceneImage(): Snapshot | null {
    const { run } = this
    if (run.layerAnimations.busy) return null
    // an image would freeze videos, which continue to play during a transition
    if (run.media.presentedMedia.some(({ playing }) => playing)) return null
    const stamp = run.visibleScreens
      .map(({ id, node, x, y, outer, inner }) =>
        [id, node.appearanceVersion, x, y, outer.x, outer.y, inner.x, inner.y].join(),
      )
      .join(' ')
    if (this.#fresh?.stamp === stamp) return this.#fresh.snapshot
    this.#releaseNewSceneImage()
    const snapshot = this.#snapshot()
    if (snapshot) this.#fresh = { snapshot, stamp }
    return snapshot
  }

  // ---------------------------------------------------------------- designs

  /**
   * Draws the screen and its overlays. `kept` holds cached pixels, which can only be used when drawing on the visible
   * canvas.
   */
  #drawScene(
    canvas: Canvas,
    room: Box,
    transition: Transition | null,
    kept: ScrollCache | null = null,
    without: ReadonlySet<Layer> | null = null,
  ) {
    const { run } = this
    const eased = transition ? transition.style.ease(transitionProgressAt(transition, run.clock.time)) : 1
    const closingOverlay = transition?.closingOverlay
    for (const shown of run.visibleScreens) {
      if (!without) this.#drawFadingDesigns(canvas, room, shown.id)
      const id = shown.overlay?.id
      const comes = id !== undefined && transition?.openingOverlayId === id
      if (
        closingOverlay &&
        !transition.openingOverlayId &&
        id !== undefined &&
        transition.frontOverlayId === id
      )
        this.#drawClosingOverlay(canvas, room, closingOverlay, transition, eased)
      if (comes && closingOverlay) {
        this.#drawReplacedOverlay(canvas, room, closingOverlay, shown, transition.style.type, eased)
        continue
      }
      const placing = comes ? screenPositionsAt(transition.style.type, eased).newScreen : STILL
      const arrival = run.layerAnimations.openingStateOf(shown.node)
      this.#drawBackdrop(canvas, room, shown, comes ? eased : (arrival?.at ?? 1), arrival?.old)
      if (!kept || comes || !this.#drawFromCache(canvas, room, shown, kept))
        this.#drawDesignAt(canvas, room, shown, placing, comes ? transition.style.type : null, without)
    }
    if (closingOverlay && !transition.openingOverlayId && !transition.frontOverlayId)
      this.#drawClosingOverlay(canvas, room, closingOverlay, transition, eased)
    // if some layers move on their own, closed overlays are drawn later, in front of those layers
    if (!without) this.#drawFadingDesigns(canvas, room)
  }

  /** Draws closed overlays that are fading out at their old position. */
  #drawFadingDesigns(canvas: Canvas, room: Box, above?: string) {
    for (const { shown, snapshot, share } of this.run.layerAnimations.closingScreens(above)) {
      this.#drawBackdrop(canvas, room, shown, share)
      this.#drawDesign(canvas, shown, room, snapshot)
    }
  }

  /**
   * Draws an overlay that replaces another one. If the old overlay doesn't move out of view, it fades out, because it
   * may be larger than the new one.
   */
  #drawReplacedOverlay(
    canvas: Canvas,
    room: Box,
    old: VisibleScreen,
    shown: VisibleScreen,
    type: TransitionType,
    eased: number,
  ) {
    const at = screenPositionsAt(type, eased)
    const opacity = movesOldScreenOut(type) ? 1 : 1 - eased
    this.#drawBackdrop(canvas, room, shown, eased, old)
    // add up both opacities, so that the area covered by both overlays doesn't become translucent
    const mixes = at.newScreen.opacity < 1
    if (mixes) canvas.saveLayer(undefined, toNativeRect(room))
    this.#drawDesignAt(canvas, room, old, { ...at.oldScreen, opacity }, type)
    this.#drawDesignAt(canvas, room, shown, at.newScreen, type, null, mixes)
    if (mixes) canvas.restore()
  }

  #drawClosingOverlay(
    canvas: Canvas,
    room: Box,
    shown: VisibleScreen,
    { style, isReversed }: Transition,
    eased: number,
  ) {
    const at = isReversed
      ? screenPositionsAt(style.type, 1 - eased).newScreen
      : closingOverlayPositionAt(style.type, eased)
    this.#drawBackdrop(canvas, room, shown, 1 - eased)
    this.#drawDesignAt(canvas, room, shown, at, style.type)
  }

  /**
   * Draws a screen or overlay at its current position in a transition. Overlays move in from outside the prototype's
   * area, so the distance depends on their final position.
   */
  #drawDesignAt(
    canvas: Canvas,
    room: Box,
    shown: VisibleScreen,
    at: ScreenPosition,
    type: TransitionType | null,
    without: ReadonlySet<Layer> | null = null,
    adds = false,
  ) {
    const { ratio } = this.run.it.viewport
    canvas.save()
    if (type && (at.x || at.y)) {
      const way = overlaySlideOffset(shown, this.run.area.box, transitionSideOf(type), at)
      canvas.translate(Math.round(way.x * ratio), Math.round(way.y * ratio))
    }
    this.#through(canvas, room, at.opacity, () => this.#drawDesign(canvas, shown, room, null, without), adds)
    canvas.restore()
  }

  /**
   * Calls `draw` and applies an opacity to the result. `adds`: adds the colours to those below instead of covering
   * them, so that the background doesn't show through during a crossfade.
   */
  #through(canvas: Canvas, room: Box, opacity: number, draw: () => void, adds = false) {
    if (opacity <= 0) return
    if (opacity >= 1) return draw()
    const { kit } = this.run.it
    const paint = new kit.Paint()
    paint.setAlphaf(opacity)
    if (adds) paint.setBlendMode(kit.BlendMode.Plus)
    canvas.saveLayer(paint, toNativeRect(room))
    paint.delete()
    draw()
    canvas.restore()
  }

  /**
   * Draws the coloured backdrop behind an overlay. While `share` goes from 0 to 1, the backdrop fades in, or changes
   * from that of the replaced overlay `old`.
   */
  #drawBackdrop(canvas: Canvas, room: Box, shown: VisibleScreen, share: number, old?: VisibleScreen | null) {
    const [from, to] = [old && backdropColorOf(old), backdropColorOf(shown)]
    const color = from ?? to
    if (!color) return
    const clear = { ...color, a: 0 }
    this.#fill(canvas, room, mixRgba(from ?? clear, to ?? clear, share))
  }

  #fill(canvas: Canvas, { x, y, width, height }: Box, { r, g, b, a }: Color) {
    const paint = new this.run.it.kit.Paint()
    paint.setColorComponents(r, g, b, a)
    canvas.drawRect4f(x, y, x + width, y + height, paint)
    paint.delete()
  }

  /** Draws a screen from cached pixels. Returns false if that isn't possible, so that the screen has to be painted. */
  #drawFromCache(canvas: Canvas, room: Box, shown: VisibleScreen, kept: ScrollCache): boolean {
    const { run } = this
    const { node } = shown
    if (run.layerAnimations.busy || interactiveLayersOf(node).media.length) return false
    const fixed = kept.fixedLayersIfCacheable(shown)
    const shifts = run.scrollOffsetsOf(shown)
    if (!fixed || [...shifts.movedLayers()].some((layer) => !fixed.includes(layer))) return false
    const { matrix, part } = this.#placeOf(shown)
    const paint = (into: Canvas, at: Matrix, within: Box, without: ReadonlySet<Layer>) => {
      into.save()
      into.concat(toNativeMatrix(at))
      createPaintSettings(run, this.#frame!.painter, shown, at, within, without).draw(into, node, {
        size: node.laid.size,
        transform: NOWHERE,
      })
      into.restore()
    }
    const seen = intersectBoxes(part, room)
    kept.draw(canvas, shown, matrix, seen, this.#backgroundColor, new Set(fixed), paint)
    if (!fixed.length) return true
    canvas.save()
    canvas.clipRect(toNativeRect(seen), run.it.kit.ClipOp.Intersect, false)
    canvas.concat(toNativeMatrix(matrix))
    if (clipsChildren(node)) clipToOutline(canvas, outlineOf(node), node)
    const look = createPaintSettings(run, this.#frame!.painter, shown, matrix, seen)
    for (const layer of fixed) look.child(canvas, layer)
    canvas.restore()
    return true
  }

  /**
   * Returns the transform from a screen or overlay to the canvas, aligned to whole pixels, and its visible area on the
   * canvas.
   */
  #placeOf(
    { x: left, y: top, outer, view, scale: units }: VisibleScreen,
    late: AnimatedOffset | null = null,
  ) {
    const { ratio } = this.run.it.viewport
    const scale = units * ratio
    const shown = scale * (late?.scale ?? 1)
    const [x, y] = [Math.round((left + (late?.x ?? 0)) * ratio), Math.round((top + (late?.y ?? 0)) * ratio)]
    const matrix: Matrix = {
      m00: shown,
      m01: 0,
      m02: x - Math.round(outer.x * scale),
      m10: 0,
      m11: shown,
      m12: y - Math.round(outer.y * scale),
    }
    return { matrix, part: { x, y, width: Math.ceil(view.x * scale), height: Math.ceil(view.y * scale) } }
  }

  /** Draws a screen or overlay. If `snapshot` is given, draws this copy of its earlier state instead. */
  #drawDesign(
    canvas: Canvas,
    shown: VisibleScreen,
    room: Box,
    snapshot: LayerSnapshot | null = null,
    without: ReadonlySet<Layer> | null = null,
  ) {
    const { run } = this
    const { it, layerAnimations } = run
    const { node, most } = shown
    // if some layers are left out because they move on their own, only those start from an offset, and the rest doesn't
    const late = without ? null : layerAnimations.currentOffsetOf(node)
    const { matrix, part } = this.#placeOf(shown, late)
    canvas.save()
    // clip scrolling screens at their edges, but not others, as these may have shadows outside
    if (!late && (most.x > 0 || most.y > 0))
      canvas.clipRect(toNativeRect(part), it.kit.ClipOp.Intersect, false)
    canvas.concat(toNativeMatrix(matrix))
    const look = createPaintSettings(run, this.#frame!.painter, shown, matrix, room, without)
    look.draw(canvas, snapshot ?? node, { size: node.laid.size, transform: NOWHERE })
    canvas.restore()
  }
}

const interpolateBoxes = (from: Box, to: Box, at: number): Box => ({
  x: interpolate(from.x, to.x, at),
  y: interpolate(from.y, to.y, at),
  width: interpolate(from.width, to.width, at),
  height: interpolate(from.height, to.height, at),
})

const toOpaqueColor = ({ r, g, b }: Color) => Float32Array.of(r, g, b, 1)
const NOTHING: Box = { x: 0, y: 0, width: 0, height: 0 }
const STILL: ScreenPosition = { x: 0, y: 0, opacity: 1 }
const NOWHERE: Matrix = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }

/**
 * Returns the distance of an overlay from its final position while it slides in or out, in CSS pixels. At full
 * distance, it is just outside the prototype's area.
 */
function overlaySlideOffset(
  { x, y, scale, view }: VisibleScreen,
  area: Box,
  [right, down]: readonly [number, number],
  slideProgress: Vector,
) {
  // with a negative progress, the overlay leaves at the opposite edge
  const [across, along] = [slideProgress.x < 0 ? -1 : 1, slideProgress.y < 0 ? -1 : 1]
  const [width, height] = [view.x * scale, view.y * scale]
  return {
    x: right && Math.abs(slideProgress.x) * (across > 0 ? area.x + area.width - x : -(x + width - area.x)),
    y: down && Math.abs(slideProgress.y) * (along > 0 ? area.y + area.height - y : -(y + height - area.y)),
  }
}

/** Converts a box from CSS pixels to whole device pixels. */
function toDevicePixels({ x, y, width, height }: Box, ratio: number): Box {
  const [left, top] = [Math.round(x * ratio), Math.round(y * ratio)]
  return {
    x: left,
    y: top,
    width: Math.round((x + width) * ratio) - left,
    height: Math.round((y + height) * ratio) - top,
  }
}

function roundOutwards({ x, y, width, height }: Box): Box {
  const [left, top] = [Math.floor(x), Math.floor(y)]
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top }
}
