import type { Layer, Vector } from '../layer.ts'
import { DragTransition } from './drag-transition.ts'
import type { PointerTarget } from './hit-testing.ts'
import type { PrototypeRun } from './run.ts'
import { scrollLayerTo, scrollStateOf } from './scroll-animations.ts'

/** CSS pixels that the pointer has to move before a drag scrolls. */
const SLOP = 4
/** The speed of a flick is measured over this many milliseconds before the release. */
const SPEED_MS = 100
/** Time constant of the slowdown after a flick, in milliseconds. */
const GLIDE_MS = 325
/** The content stops after this many time constants (`GLIDE_MS`). */
const GLIDES = 6
/** Flicks slower than this many CSS pixels per millisecond don't continue after the release. */
const LEAST_SPEED = 0.05
/**
 * The wheel keeps scrolling the same layer, even at its end. It can scroll another one only after a pause of this many
 * milliseconds.
 */
const WHEEL_REST_MS = 150
const LINE = 16

const canScroll = (most: number, at: number, distance: number) =>
  distance > 0 ? at < most - 0.01 : distance < 0 && at > 0.01

/**
 * Returns the innermost layer that can be scrolled in a direction. `layers` are ordered from the inside out, so the
 * design itself comes last.
 */
function findInnermostScrollable(
  run: PrototypeRun,
  layers: readonly Layer[],
  direction: Vector,
): Layer | null {
  for (const layer of layers) {
    const known = scrollStateOf(run, layer)
    if (!known) continue
    const { most, at } = known
    const across = Math.abs(direction.x) > Math.abs(direction.y)
    if (across ? canScroll(most.x, at.x, direction.x) : canScroll(most.y, at.y, direction.y)) return layer
  }
  return null
}

/** Scrolls a prototype by drags, which continue after a flick, and by the wheel. */
export class DragScroll {
  #from: Vector | null = null
  #drag: { layer: Layer; start: Vector; from: Vector } | null = null
  #transition: DragTransition | null = null
  #samples: { time: number; at: Vector }[] = []
  #wheel: { layer: Layer; time: number } | null = null

  constructor(readonly run: PrototypeRun) {}

  startPress(_at: Vector) {
    this.#from = null
    this.#drag = null
    this.#transition = null
    this.#samples = []
  }

  /** Whether a drag controls the progress of a transition. */
  get controlsTransition(): boolean {
    return this.#transition !== null
  }

  /** Whether a drag scrolls something other than the screen itself, such as a list in it. */
  get scrollsInnerFrame(): boolean {
    return this.#drag !== null && this.#drag.layer.node !== this.run.visibleScreens[0]?.node
  }

  /**
   * Handles a pointer move. Returns true if the drag scrolls or controls a transition, so that the release isn't a
   * click.
   */
  move(pressPoint: Vector, point: Vector, { layers }: PointerTarget): boolean {
    const { run } = this
    this.#samples.push({ time: run.clock.time, at: point })
    if (this.#transition) {
      this.#transition.move(point)
      return true
    }
    // Start from the first move instead of the press. Browsers report a touch's first move only after some pixels, and
    // the content would jump by this distance.
    this.#from ??= point
    if (!this.#drag) {
      const transition = DragTransition.start(run, layers, pressPoint, point)
      if (transition === 'waits') return false
      if (transition) {
        this.#transition = transition
        return true
      }
      const way = { x: point.x - this.#from.x, y: point.y - this.#from.y }
      if (Math.hypot(way.x, way.y) < SLOP) return false
      const layer = findInnermostScrollable(run, layers, { x: -way.x, y: -way.y })
      if (!layer) return false
      this.#drag = { layer, start: point, from: scrollStateOf(run, layer)!.at }
    }
    const { layer, start, from } = this.#drag
    const { scale } = run.area
    const to = { x: from.x - (point.x - start.x) / scale, y: from.y - (point.y - start.y) / scale }
    scrollLayerTo(run, layer, to, null)
    return true
  }

  /** Ends the drag. Returns whether it scrolled or controlled a transition. */
  end(): boolean {
    const drag = this.#drag
    const transition = this.#transition
    this.#drag = this.#transition = null
    transition?.end(this.#speed)
    if (!drag) return transition !== null
    const { scale } = this.run.area
    const { x, y } = this.#speed
    const known = scrollStateOf(this.run, drag.layer)
    if (!known || Math.hypot(x, y) < LEAST_SPEED) return true
    const to = { x: known.at.x - (x * GLIDE_MS) / scale, y: known.at.y - (y * GLIDE_MS) / scale }
    scrollLayerTo(this.run, drag.layer, to, {
      type: 'SCROLL_ANIMATE',
      ms: GLIDE_MS * GLIDES,
      ease: (progress) => (1 - Math.exp(-progress * GLIDES)) / (1 - Math.exp(-GLIDES)),
    })
    return true
  }

  /** The pointer's speed at the end of the drag, in CSS pixels per millisecond. */
  get #speed(): Vector {
    const now = this.run.clock.time
    const recent = this.#samples.filter(({ time }) => now - time <= SPEED_MS)
    const [first, last] = [recent[0], recent.at(-1)]
    const time = first && last ? last.time - first.time : 0
    if (!time) return { x: 0, y: 0 }
    return { x: (last!.at.x - first!.at.x) / time, y: (last!.at.y - first!.at.y) / time }
  }

  handleWheel(layers: readonly Layer[], delta: Vector, deltaMode: number): boolean {
    const { run } = this
    const { scale, box } = run.area
    const unit = deltaMode === 1 ? LINE : deltaMode === 2 ? box.height : 1
    const by = { x: (delta.x * unit) / scale, y: (delta.y * unit) / scale }
    const { time } = run.clock
    const last = this.#wheel
    const kept = last && time - last.time < WHEEL_REST_MS && layers.some(({ id }) => id === last.layer.id)
    const layer = kept ? last.layer : findInnermostScrollable(run, layers, by)
    if (!layer) return false
    this.#wheel = { layer, time }
    const known = scrollStateOf(run, layer)
    if (!known) return false
    scrollLayerTo(run, layer, { x: known.at.x + by.x, y: known.at.y + by.y }, null)
    return true
  }
}
