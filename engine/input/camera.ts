import { type Camera, WHEEL_MOUSE, WHEEL_PINCH } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { CameraMove } from '../kernel.ts'
import type { Box, Vector } from '../layer.ts'

/** A street drawn 1:1 in millimetres is seen whole. */
const LEAST_ZOOM = 0.002
const MOST_ZOOM = 256
/** So many units of a pinch double or halve the zoom. */
const PINCH_RATE = Math.LN2 / 50
const MOST_STEP = 40
/** For a wheel whose notches all report the same, however slowly it turns: three of them double the size. */
const NOTCH_STEP = 16
/** What such a notch reports. A busy page gets several in one. */
const NOTCH = 120
const MARGIN = 48
/** Above a bar there is room for the selection's size. */
const BAR_MARGIN = 32
const CARD_MARGIN = 16

export function clampZoom(zoom: number): number {
  return Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, zoom))
}

/** Zooms and keeps the page point under a canvas point where it is. */
function zoomAbout(it: EngineInstance, x: number, y: number, to: number) {
  const zoom = clampZoom(to)
  const page = it.toPage(x, y)
  it.setCamera({ x: x - page.x * zoom, y: y - page.y * zoom, zoom })
}

export function wheel(
  it: EngineInstance,
  x: number,
  y: number,
  dx: number,
  dy: number,
  mode: number,
  flags: number,
) {
  const unit = mode === 1 ? 16 : mode === 2 ? it.viewport.height : 1
  dx *= unit
  dy *= unit
  const { camera, view } = it
  const isMouse = flags & WHEEL_MOUSE
  // a wheel mouse on Linux reports whole numbers like a trackpad, but in large steps
  const notch = isMouse || (!dx && Math.abs(dy) >= 50 && Number.isInteger(dy))
  if (flags & WHEEL_PINCH || (view.scrollWheelZoom && notch)) {
    // one notch with Control held must not jump to four times the size; fingers zoom exactly as far as they move
    const most = isMouse ? MOST_STEP : NOTCH_STEP * Math.max(1, Math.round(Math.abs(dy) / NOTCH))
    const held = notch ? Math.max(-most, Math.min(most, dy)) : dy
    const step = held * (view.invertZoom ? -1 : 1)
    return zoomAbout(it, x, y, camera.zoom * Math.exp(-step * PINCH_RATE))
  }
  it.setCamera({ x: camera.x - dx, y: camera.y - dy, zoom: camera.zoom })
}

/** The part of the canvas that panels and rulers leave free, without what a floating one covers. */
export function freeView(it: EngineInstance, card = it.rightCard): Box {
  const [left, top, right, bottom] = it.insets
  return {
    x: left,
    y: top,
    width: Math.max(1, it.viewport.width - left - Math.max(right, card)),
    height: Math.max(1, it.viewport.height - top - bottom),
  }
}

/** The part of the page that shows between panels. */
export function seenPart(it: EngineInstance): Box {
  const { x, y, width, height } = freeView(it)
  return { ...it.toPage(x, y), width: width / it.camera.zoom, height: height / it.camera.zoom }
}

const middleOf = ({ x, y, width, height }: Box): Vector => ({ x: x + width / 2, y: y + height / 2 })

/** Panels that make way for a narrower window do so within this time. */
const SAME_RESIZE_MS = 3000

/** What the view showed in its middle before it got its size: each step of a resize would round a little of it away. */
const middles = new WeakMap<EngineInstance, { page: Vector; camera: Camera; since: number }>()

/** Gives the view another size, or other panels while it gets one; what was in its middle stays there. */
export function resizeView(it: EngineInstance, isSize: boolean, change: () => void) {
  const { width } = it.viewport
  const last = middles.get(it)
  const now = performance.now()
  const goesOn = last?.camera === it.camera && now - last.since < SAME_RESIZE_MS
  const before = middleOf(freeView(it))
  const page = goesOn ? last.page : it.toPage(before.x, before.y)
  change()
  if (!width || it.glide || !(isSize || goesOn)) return
  const { x, y, zoom } = it.camera
  const to = middleOf(freeView(it))
  // by whole pixels, or what is drawn already would have to be drawn anew
  it.setCamera({
    x: x + Math.round(to.x - page.x * zoom - x),
    y: y + Math.round(to.y - page.y * zoom - y),
    zoom,
  })
  middles.set(it, { page, camera: it.camera, since: isSize ? now : last!.since })
}

/** A hand is on the canvas: a panel that its press opens no longer belongs to the resize, and moves nothing. */
export const endResize = (it: EngineInstance) => middles.delete(it)

/** Where the view went by itself to show something. */
const went = new WeakMap<EngineInstance, Camera>()

/** Whether nobody has moved the view since it went along with what was made. */
export function wentAlong(it: EngineInstance): boolean {
  const to = went.get(it)
  const { x, y, zoom } = it.glide?.to ?? it.camera
  return x === to?.x && y === to.y && zoom === to.zoom
}

/** Moves the view as little as it takes to show a box; one that is larger than the free part only has to meet it. */
export function keepInView(it: EngineInstance, box: Box) {
  // without a size nothing is in view, and nobody's view follows what a program makes
  if (!it.viewport.width || it.aside) return
  const free = freeView(it)
  const { x, y, zoom } = it.glide?.to ?? it.camera
  const shift = (from: number, length: number, start: number, room: number) => {
    const [end, until] = [from + length, start + room]
    if (from >= start && end <= until) return 0
    const [first, last] = [start + MARGIN - from, until - MARGIN - end]
    if (first > last) return end < start || from > until ? first : 0
    return Math.max(first, Math.min(0, last))
  }
  const dx = shift(box.x * zoom + x, box.width * zoom, free.x, free.width)
  const dy = shift(box.y * zoom + y, box.height * zoom, free.y, free.height - it.bottomBar)
  if (!dx && !dy) return
  const to = { x: x + dx, y: y + dy, zoom }
  went.set(it, to)
  if (!it.canvas) return it.setCamera(to)
  it.glide = new Glide(it, to)
  it.redraw()
}

/** The camera that shows a box whole in the free part, in its middle if what lies above and below leaves room. */
export function cameraFor(it: EngineInstance, box: Box, most = MOST_ZOOM, card = 0) {
  const free = freeView(it)
  const above = Math.max(MARGIN, card + CARD_MARGIN)
  const below = Math.max(MARGIN, it.bottomBar + BAR_MARGIN)
  const room = {
    x: Math.max(1, free.width - 2 * MARGIN),
    y: Math.max(1, free.height - above - below),
  }
  const zoom = clampZoom(
    Math.min(most, room.x / Math.max(box.width, 0.01), room.y / Math.max(box.height, 0.01)),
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

/** Glides between two cameras, zooming on a log scale; ends exactly on the second. */
export class Glide implements CameraMove {
  readonly #from
  readonly #start = performance.now()

  constructor(
    readonly it: EngineInstance,
    readonly to: { x: number; y: number; zoom: number },
  ) {
    this.#from = it.camera
  }

  /** False once it has arrived. */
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
    // the middle of the view moves so that near and far ends feel even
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
