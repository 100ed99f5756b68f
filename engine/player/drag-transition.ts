import type { PrototypeInteraction, TransitionType } from '../../src/shared/schema/index.ts'
import type { Layer, Vector } from '../layer.ts'
import { performActions } from './actions.ts'
import { interactionsOf } from './hit-testing.ts'
import type { UndoCallbacks } from './navigation.ts'
import type { PrototypeRun } from './run.ts'
import { transitionSideOf } from './transition-types.ts'

/** CSS pixels that the pointer has to move before a transition starts. */
const SLOP = 8
/** If the pointer is released beyond this progress, the transition continues to its end. Otherwise it is reverted. */
const ENOUGH = 0.5
/**
 * If the pointer moves faster than this when it is released, in CSS pixels per millisecond, the transition also
 * continues to its end.
 */
const FAST = 0.5

/** Returns the direction in which a transition moves its content. */
function directionOf(type: TransitionType = 'INSTANT_TRANSITION'): Vector {
  const [x, y] = transitionSideOf(type)
  return type.includes('_FROM_') ? { x: -x, y: -y } : { x, y }
}

/** A transition whose progress follows the pointer. */
export class DragTransition {
  readonly #undo: NonNullable<UndoCallbacks> = []
  readonly #way: Vector
  readonly #length: number
  /**
   * The progress from 0 to 1. It decides on release whether the actions are kept or reverted, even if they have no
   * visible movement.
   */
  #progress = 0

  /**
   * Starts the transition that fits the drag's direction best. Returns 'waits' if there is one but the pointer has
   * hardly moved. Returns null if there is none.
   */
  static start(
    run: PrototypeRun,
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
      // transitions without a direction, such as dissolves, fit any drag
      return x || y ? (x * way.x + y * way.y) / length : 0.5
    }
    const best = interactionsOf(source, 'DRAG').sort((a, b) => fit(b) - fit(a))[0]!
    return fit(best) > 0 ? new DragTransition(run, source, best, from, way) : null
  }

  private constructor(
    readonly run: PrototypeRun,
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
    performActions(run, source, actions, this.#undo)
    run.sceneTransition.setDragProgress(0)
  }

  move(point: Vector) {
    const way = (point.x - this.from.x) * this.#way.x + (point.y - this.from.y) * this.#way.y
    this.#progress = Math.min(1, Math.max(0, way / this.#length))
    this.run.sceneTransition.setDragProgress(this.#progress)
  }

  end(velocity: Vector) {
    const along = velocity.x * this.#way.x + velocity.y * this.#way.y
    const goes = along > FAST || (this.#progress > ENOUGH && along > -FAST)
    this.run.sceneTransition.settleAfterDrag(goes ? 1 : 0, () => {
      if (goes) return
      for (const step of this.#undo.reverse()) step()
      this.run.sceneTransition.finishTransition()
      this.run.layerAnimations.endAllAnimations()
    })
  }
}
