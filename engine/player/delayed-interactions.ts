import { delaySeconds } from '../../src/shared/prototype/triggers.ts'
import type { PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { performActions } from './actions.ts'
import { interactionsOf } from './hit-testing.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import type { PrototypeRun } from './run.ts'
import type { Timer } from './run-clock.ts'
import { durationFromVariable } from './transition-types.ts'

/**
 * Triggers interactions that start some time after their design or variant has appeared. Each one runs only once, until
 * the design or variant appears again.
 */
export class DelayedInteractions {
  /**
   * The timer of each interaction, by layer, interaction and number of appearances. Null once the interaction has run.
   */
  readonly #started = new Map<string, Timer | null>()
  /** How often each instance has changed its variant. */
  readonly #showings = new Map<string, number>()

  constructor(readonly run: PrototypeRun) {}

  onVariantShown({ id }: Layer) {
    this.#showings.set(id, (this.#showings.get(id) ?? 0) + 1)
  }

  /**
   * Starts timers for layers that have appeared, and cancels those of layers that have disappeared. Time starts only
   * after a transition has ended.
   */
  updateTimers() {
    const { run } = this
    const { clock } = run
    const live = new Set<string>()
    for (const { node } of run.visibleScreens)
      for (const layer of interactiveLayersOf(node).timed) {
        const showing = this.#appearanceNumberOf(layer)
        for (const [i, interaction] of interactionsOf(layer, 'AFTER_TIMEOUT').entries()) {
          const key = `${layer.id} ${interaction.id ? guidKey(interaction.id) : i} ${showing}`
          live.add(key)
          if (this.#started.has(key)) continue
          const timer = { due: null, run: () => this.#triggerInteraction(key, layer, interaction) }
          this.#started.set(key, clock.addTimer(timer))
        }
      }
    for (const [key, timer] of this.#started) {
      if (live.has(key)) continue
      clock.cancel(timer)
      this.#started.delete(key)
    }
    if (run.sceneTransition.isChangingScene) return
    for (const [key, timer] of this.#started) {
      if (timer?.due !== null) continue
      const [ref] = key.split(' ') as [string]
      const layer = run.it.doc.layer(ref)
      const interaction = layer && this.#interactionOf(key, layer)
      // the delay starts only after the change to this variant has been animated
      if (!interaction || run.layerAnimations.isLayerAnimated(layer)) continue
      const seconds =
        durationFromVariable(interaction.event?.transitionTimeoutVar, layer) ??
        delaySeconds(interaction.event)
      timer.due = clock.time + seconds * 1000
    }
  }

  #interactionOf(key: string, layer: Layer): PrototypeInteraction | undefined {
    const [, id] = key.split(' ')
    return interactionsOf(layer, 'AFTER_TIMEOUT').find(
      (each, i) => (each.id ? guidKey(each.id) : String(i)) === id,
    )
  }

  #triggerInteraction(key: string, layer: Layer, interaction: PrototypeInteraction) {
    this.#started.set(key, null)
    // the interaction may have been edited since the timer was started
    const now = this.#interactionOf(key, layer) ?? interaction
    performActions(this.run, layer, now.actions ?? [])
  }

  #appearanceNumberOf(layer: Layer): string {
    let count = 0
    for (let up: Layer | null = layer; up; up = up.parent) count += this.#showings.get(up.id) ?? 0
    return String(count)
  }
}
