import type { PrototypeInteraction, TransitionType } from '../../src/shared/schema/index.ts'
import type { Layer, Vector } from '../layer.ts'
import { perform } from './actions.ts'
import { interactionsOf } from './hits.ts'
import { sideOf } from './moves.ts'
import type { Run } from './run.ts'
import type { Undo } from './scenes.ts'

/** CSS pixels before a drag is one. */
const SLOP = 8
/** Let go beyond half the way, or this fast in pixels a millisecond, it goes on to the end. */
const ENOUGH = 0.5
const FAST = 0.5

/** The way that things move: towards a side, or away from it. */
function directionOf(type: TransitionType = 'INSTANT_TRANSITION'): Vector {
  const [x, y] = sideOf(type)
  return type.includes('_FROM_') ? { x: -x, y: -y } : { x, y }
}

/** A transition that hangs on the pointer. */
export class DragTransition {
  readonly #undo: NonNullable<Undo> = []
  readonly #way: Vector
  readonly #length: number
  /** Also where nothing moves that would show it. */
  #progress = 0

  /** 'waits': there is one for this drag, but it has hardly begun. */
  static start(
    run: Run,
    layers: readonly Layer[],
    from: Vector,
    at: Vector,
  ): DragTransition | 'waits' | null {
    const source = layers.find((layer) => interactionsOf(layer, 'DRAG').length)
    if (!source) return null
    const way = { x: at.x - from.x, y: at.y - from.y }
    const length = Math.hypot(way.x, way.y)
    if (length < SLOP) return 'waits'
    const fit = (interaction: PrototypeInteraction) => {
      const { x, y } = directionOf(interaction.actions?.[0]?.transitionType)
      // what has no direction of its own goes with any
      return x || y ? (x * way.x + y * way.y) / length : 0.5
    }
    const best = interactionsOf(source, 'DRAG').sort((a, b) => fit(b) - fit(a))[0]!
    return fit(best) > 0 ? new DragTransition(run, source, best, from, way) : null
  }

  private constructor(
    readonly run: Run,
    source: Layer,
    { actions = [] }: PrototypeInteraction,
    readonly from: Vector,
    way: Vector,
  ) {
    const { box } = run.area
    const own = directionOf(actions[0]?.transitionType)
    const directed = own.x !== 0 || own.y !== 0
    const length = Math.hypot(way.x, way.y)
    this.#way = directed ? own : { x: way.x / length, y: way.y / length }
    this.#length = directed ? (own.x ? box.width : box.height) : Math.min(box.width, box.height) / 2
    perform(run, source, actions, this.#undo)
    run.passage.hold(0)
  }

  move(at: Vector) {
    const way = (at.x - this.from.x) * this.#way.x + (at.y - this.from.y) * this.#way.y
    this.#progress = Math.min(1, Math.max(0, way / this.#length))
    this.run.passage.hold(this.#progress)
  }

  end(speed: Vector) {
    const along = speed.x * this.#way.x + speed.y * this.#way.y
    const goes = along > FAST || (this.#progress > ENOUGH && along > -FAST)
    this.run.passage.letGo(goes ? 1 : 0, () => {
      if (goes) return
      for (const step of this.#undo.reverse()) step()
      this.run.passage.finish()
      this.run.motions.finish()
    })
  }
}
