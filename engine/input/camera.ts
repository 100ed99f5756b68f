import type { CameraMove } from '../core-interfaces.ts'
import { type Camera, WHEEL_MOUSE, WHEEL_PINCH } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Vector } from '../layer.ts'

/** The smallest zoom. At this zoom, a whole street that is drawn in millimetres fits on the screen. */
const MIN_ZOOM = 0.002
const MAX_ZOOM = 256
/** How fast a pinch gesture zooms: 50 units of the gesture double or halve the zoom. */
const PINCH_RATE = Math.LN2 / 50
/** Maximum change of the zoom by one event of a mouse wheel, in units of a pinch. */
const MAX_WHEEL_STEP = 40
/**
 * Maximum zoom change per notch of a mouse wheel, for wheels that report the same amount for each notch, however slowly
 * they turn. In units of a pinch gesture, so that three notches double the zoom.
 */
const NOTCH_STEP = 16
/**
 * The scroll distance that a mouse wheel typically reports per notch. If the page is busy, one event can contain
 * several notches.
 */
const WHEEL_NOTCH = 120
/** Space around a layer that the view scrolls or zooms to, in CSS pixels. */
const MARGIN = 48
/**
 * Space between a layer that the view zooms to and the toolbar below it, in CSS pixels. The label with the selection's
 * size is there.
 */
const BAR_MARGIN = 32
/** Space between the card at the top of a board and a layer that the view zooms to, in CSS pixels. */
const CARD_MARGIN = 16

export function clampZoom(zoom: number): number {
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom))
}

/** Zooms so that the page point under the position (x, y) on the canvas stays there. */
function zoomAround(engine: EngineInstance, x: number, y: number, targetZoom: number) {
  const zoom = clampZoom(targetZoom)
  const page = engine.toPage(x, y)
  engine.setCamera({ x: x - page.x * zoom, y: y - page.y * zoom, zoom })
}

export function handleWheel(
  engine: EngineInstance,
  x: number,
  y: number,
  dx: number,
  dy: number,
  deltaMode: number,
  flags: number,
) {
  const unit = deltaMode === 1 ? 16 : deltaMode === 2 ? engine.viewport.height : 1
  dx *= unit
  dy *= unit
  const { camera, view } = engine
  const isMouse = flags & WHEEL_MOUSE
  // on Linux, a mouse wheel reports whole numbers like a trackpad, but in larger steps
  const notch = isMouse || (!dx && Math.abs(dy) >= 50 && Number.isInteger(dy))
  if (flags & WHEEL_PINCH || (view.scrollWheelZoom && notch)) {
    // A mouse wheel is limited, as a single notch with Control pressed would otherwise zoom by a factor of four. A
    // trackpad zooms exactly as far as the fingers move.
    const most = isMouse ? MAX_WHEEL_STEP : NOTCH_STEP * Math.max(1, Math.round(Math.abs(dy) / WHEEL_NOTCH))
    const held = notch ? Math.max(-most, Math.min(most, dy)) : dy
    const step = held * (view.invertZoom ? -1 : 1)
    return zoomAround(engine, x, y, camera.zoom * Math.exp(-step * PINCH_RATE))
  }
  engine.setCamera({ x: camera.x - dx, y: camera.y - dy, zoom: camera.zoom })
}

/** Returns the part of the canvas that no panel, ruler or floating card covers. */
export function uncoveredCanvasBox(engine: EngineInstance, rightCardWidth = engine.rightCard): Box {
  const [left, top, right, bottom] = engine.insets
  return {
    x: left,
    y: top,
    width: Math.max(1, engine.viewport.width - left - Math.max(right, rightCardWidth)),
    height: Math.max(1, engine.viewport.height - top - bottom),
  }
}

/** Returns the part of the page that is visible between the panels, in page units. */
export function visiblePartOfPage(it: EngineInstance): Box {
  const { x, y, width, height } = uncoveredCanvasBox(it)
  return { ...it.toPage(x, y), width: width / it.camera.zoom, height: height / it.camera.zoom }
}

const middleOf = ({ x, y, width, height }: Box): Vector => ({ x: x + width / 2, y: y + height / 2 })

/**
 * If panels open or close within this time after a window was resized, the view treats this as part of the resize. In
 * milliseconds.
 */
const SAME_RESIZE_MS = 3000

/**
 * The page point that was in the middle of the view when a resize began. Computing it again for each step of the resize
 * would add up rounding errors.
 */
const pointsKeptInMiddle = new WeakMap<EngineInstance, { page: Vector; camera: Camera; since: number }>()

/**
 * Runs `change`, which resizes the canvas or moves panels. Then moves the view so that the same page point stays in the
 * middle of the area between the panels. `isCanvasResize`: whether the canvas is resized. If only panels move, the view
 * stays as it is, unless they move as part of a resize.
 */
export function keepViewCentredDuring(engine: EngineInstance, isCanvasResize: boolean, change: () => void) {
  const { width } = engine.viewport
  const last = pointsKeptInMiddle.get(engine)
  const now = performance.now()
  const goesOn = last?.camera === engine.camera && now - last.since < SAME_RESIZE_MS
  const before = middleOf(uncoveredCanvasBox(engine))
  const page = goesOn ? last.page : engine.toPage(before.x, before.y)
  change()
  if (!width || engine.glide || !(isCanvasResize || goesOn)) return
  const { x, y, zoom } = engine.camera
  const to = middleOf(uncoveredCanvasBox(engine))
  // moved by whole pixels, so that the cached pixels of the canvas can be reused
  engine.setCamera({
    x: x + Math.round(to.x - page.x * zoom - x),
    y: y + Math.round(to.y - page.y * zoom - y),
    zoom,
  })
  pointsKeptInMiddle.set(engine, { page, camera: engine.camera, since: isCanvasResize ? now : last!.since })
}

/**
 * Ends the current resize, because the user has pressed a button on the canvas. If this press opens a panel, the view
 * then stays where it is.
 */
export const endViewResize = (it: EngineInstance) => pointsKeptInMiddle.delete(it)

/** The camera position to which the view last moved by itself, to show a layer. */
const automaticCameras = new WeakMap<EngineInstance, Camera>()

/** Whether the view is still where it last moved by itself. False once the user has moved it. */
export function isCameraAutoPositioned(engine: EngineInstance): boolean {
  const to = automaticCameras.get(engine)
  const { x, y, zoom } = engine.glide?.to ?? engine.camera
  return x === to?.x && y === to.y && zoom === to.zoom
}

/**
 * Moves the view just far enough to show a box completely. A box that is larger than the free area only has to be
 * partly visible.
 */
export function scrollIntoView(engine: EngineInstance, box: Box) {
  // Without a size, the canvas shows nothing. And the view doesn't follow changes that an agent or plugin makes.
  if (!engine.viewport.width || engine.isProgramActing) return
  const free = uncoveredCanvasBox(engine)
  const { x, y, zoom } = engine.glide?.to ?? engine.camera
  const shift = (from: number, length: number, start: number, room: number) => {
    const [end, until] = [from + length, start + room]
    if (from >= start && end <= until) return 0
    const [first, last] = [start + MARGIN - from, until - MARGIN - end]
    if (first > last) return end < start || from > until ? first : 0
    return Math.max(first, Math.min(0, last))
  }
  const dx = shift(box.x * zoom + x, box.width * zoom, free.x, free.width)
  const dy = shift(box.y * zoom + y, box.height * zoom, free.y, free.height - engine.bottomBar)
  if (!dx && !dy) return
  const to = { x: x + dx, y: y + dy, zoom }
  automaticCameras.set(engine, to)
  if (!engine.canvas) return engine.setCamera(to)
  engine.glide = new CameraAnimation(engine, to)
  engine.redraw()
}

/**
 * Returns the camera position at which a box is completely visible between the panels. The box is centred, unless it
 * would then be too close to the card at the top or the toolbar at the bottom. `topCardHeight`: the height of the card
 * at the top.
 */
export function cameraToFit(engine: EngineInstance, box: Box, maxZoom = MAX_ZOOM, topCardHeight = 0) {
  const free = uncoveredCanvasBox(engine)
  const above = Math.max(MARGIN, topCardHeight + CARD_MARGIN)
  const below = Math.max(MARGIN, engine.bottomBar + BAR_MARGIN)
  const room = {
    x: Math.max(1, free.width - 2 * MARGIN),
    y: Math.max(1, free.height - above - below),
  }
  const zoom = clampZoom(
    Math.min(maxZoom, room.x / Math.max(box.width, 0.01), room.y / Math.max(box.height, 0.01)),
  )
  const half = (box.height * zoom) / 2
  const middle = Math.max(above + half, Math.min(free.height / 2, free.height - below - half))
  return {
    x: free.x + free.width / 2 - (box.x + box.width / 2) * zoom,
    y: free.y + middle - (box.y + box.height / 2) * zoom,
    zoom,
  }
}

const GLIDE_MS = 200

/** An animated move of the camera. The zoom changes on a logarithmic scale, and the move ends exactly at the target. */
export class CameraAnimation implements CameraMove {
  readonly #from
  readonly #start = performance.now()

  constructor(
    readonly it: EngineInstance,
    readonly to: { x: number; y: number; zoom: number },
  ) {
    this.#from = it.camera
  }

  /** Moves the camera to its position at the current time. Returns false when it has reached the target. */
  step(): boolean {
    const t = Math.min(1, (performance.now() - this.#start) / GLIDE_MS)
    const { it, to } = this
    if (t >= 1) {
      it.setCamera({ ...to })
      return false
    }
    const ease = 1 - (1 - t) ** 3
    const from = this.#from
    const zoom = from.zoom * (to.zoom / from.zoom) ** ease
    // coupled to the zoom, so that the movement looks equally fast from near and from far
    const k = from.zoom === to.zoom ? ease : (1 / from.zoom - 1 / zoom) / (1 / from.zoom - 1 / to.zoom)
    const { width, height } = it.viewport
    const a = { x: (width / 2 - from.x) / from.zoom, y: (height / 2 - from.y) / from.zoom }
    const b = { x: (width / 2 - to.x) / to.zoom, y: (height / 2 - to.y) / to.zoom }
    const x = a.x + (b.x - a.x) * k
    const y = a.y + (b.y - a.y) * k
    it.setCamera({ x: width / 2 - x * zoom, y: height / 2 - y * zoom, zoom })
    return true
  }
}
