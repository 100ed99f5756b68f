import { pageContentBox } from '../commands/view.ts'
import type { Gesture, PointerInput } from '../core-interfaces.ts'
import { uncoveredCanvasBox } from '../input/camera.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import type { CanvasPen } from './pen.ts'

const THICKNESS = 6
/** Space between a scrollbar and the edge of the canvas, and at both ends of its track. In CSS pixels. */
const MARGIN = 3
const MIN_THUMB_LENGTH = 28
/** How long scrollbars stay visible after the view has moved. */
const SHOWN_MS = 1000
/** How close to the canvas's edge the pointer must be for scrollbars to appear, in CSS pixels. */
const EDGE_DISTANCE = 14

interface Scrollbar {
  axis: 'x' | 'y'
  thumb: Box
  /** How far the view moves when the thumb is dragged by one pixel. In CSS pixels. */
  rate: number
}

interface LastMove {
  camera: EngineInstance['camera']
  moved: number
}
const lastMoves = new WeakMap<EngineInstance, LastMove>()

/** Milliseconds until the scrollbars disappear; 0 if the view hasn't moved. */
function remainingVisibleMs(it: EngineInstance): number {
  const state = lastMoves.get(it)
  return state ? Math.max(0, state.moved + SHOWN_MS - performance.now()) : 0
}

/** Returns a scrollbar for each axis on which some content is outside the view. */
function computeScrollbars(engine: EngineInstance): Scrollbar[] {
  const content = pageContentBox(engine)
  if (!content) return []
  const free = uncoveredCanvasBox(engine, 0)
  const at = engine.toScreen(content.x, content.y)
  const { zoom } = engine.camera
  const bars: Scrollbar[] = []
  for (const axis of ['x', 'y'] as const) {
    const [length, other] = axis === 'x' ? (['width', 'height'] as const) : (['height', 'width'] as const)
    const start = Math.min(free[axis], at[axis])
    const end = Math.max(free[axis] + free[length], at[axis] + content[length] * zoom)
    const whole = end - start
    const track = free[length] - 2 * MARGIN - THICKNESS
    if (whole <= free[length] + 1 || track < 2 * MIN_THUMB_LENGTH) continue
    const size = Math.max(MIN_THUMB_LENGTH, (free[length] / whole) * track)
    const rate = (whole - free[length]) / (track - size)
    const along = free[axis] + MARGIN + (free[axis] - start) / rate
    const across = free[axis === 'x' ? 'y' : 'x'] + free[other] - MARGIN - THICKNESS
    bars.push({
      axis,
      rate,
      thumb:
        axis === 'x'
          ? { x: along, y: across, width: size, height: THICKNESS }
          : { x: across, y: along, width: THICKNESS, height: size },
    })
  }
  return bars
}

/** Returns the scrollbar under the pointer, if scrollbars are visible. */
export function scrollbarAt(engine: EngineInstance, x: number, y: number): Scrollbar | null {
  if (!remainingVisibleMs(engine) && !isNearRightOrBottomEdge(engine, x, y)) return null
  const reach = MARGIN
  for (const bar of computeScrollbars(engine)) {
    const { thumb } = bar
    if (
      x >= thumb.x - reach &&
      x <= thumb.x + thumb.width + reach &&
      y >= thumb.y - reach &&
      y <= thumb.y + thumb.height + reach
    )
      return bar
  }
  return null
}

export function isNearRightOrBottomEdge(engine: EngineInstance, x: number, y: number): boolean {
  const free = uncoveredCanvasBox(engine, 0)
  const right = free.x + free.width - x
  const bottom = free.y + free.height - y
  return right >= 0 && bottom >= 0 && Math.min(right, bottom) <= EDGE_DISTANCE
}

export function drawScrollbars(pen: CanvasPen) {
  const it = pen.instance
  const state = lastMoves.get(it)
  if (!state) lastMoves.set(it, { camera: it.camera, moved: Number.NEGATIVE_INFINITY })
  else if (state.camera !== it.camera) {
    state.camera = it.camera
    state.moved = performance.now()
  }
  const p = it.input?.last
  const held = it.input?.gesture instanceof ScrollbarDrag ? it.input.gesture : null
  if (!held && !remainingVisibleMs(it) && !(p && isNearRightOrBottomEdge(it, p.x, p.y))) return
  const under = held?.bar.axis ?? (p && scrollbarAt(it, p.x, p.y)?.axis)
  for (const { axis, thumb } of computeScrollbars(it)) {
    const { x, y, width, height } = thumb
    const rim = { x: x - 1, y: y - 1, width: width + 2, height: height + 2 }
    pen.drawRect(rim, null, 'canvasScrollbarRim', THICKNESS / 2 + 1)
    pen.drawRect(
      thumb,
      axis === under ? 'canvasScrollbarFillHover' : 'canvasScrollbarFill',
      null,
      THICKNESS / 2,
    )
  }
}

export const scrollbarsNextFrame = (it: EngineInstance): number | null => remainingVisibleMs(it) || null

/** Drags a scrollbar. The drag only moves the view, and the scrollbar's position follows from that. */
export class ScrollbarDrag implements Gesture {
  readonly cursor = { kind: 'DEFAULT' }
  readonly #camera

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly bar: Scrollbar,
  ) {
    this.#camera = it.camera
  }

  move(p: PointerInput) {
    const { axis, rate } = this.bar
    const { x, y, zoom } = this.#camera
    const by = (p[axis] - this.press[axis]) * rate
    this.it.setCamera({ x: axis === 'x' ? x - by : x, y: axis === 'y' ? y - by : y, zoom })
  }

  finish() {}
}
