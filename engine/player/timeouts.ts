import { timeoutOf } from '../../src/shared/prototype/triggers.ts'
import type { PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { perform } from './actions.ts'
import type { Timer } from './clock.ts'
import { interactionsOf } from './hits.ts'
import { secondsOf } from './moves.ts'
import type { Run } from './run.ts'
import { surveyOf } from './survey.ts'

/** Interactions that wait for a time after their design, or their variant, came into view: once each time it does. */
export class Timeouts {
  /** By layer, interaction and showing; the timer is null once it ran. */
  readonly #started = new Map<string, Timer | null>()
  /** How many variants each instance has shown. */
  readonly #showings = new Map<string, number>()

  constructor(readonly run: Run) {}

  showsAnew({ id }: Layer) {
    this.#showings.set(id, (this.#showings.get(id) ?? 0) + 1)
  }

  /** Starts what came into view, and ends what left it. While a transition runs nothing is in view yet. */
  follow() {
    const { run } = this
    const { clock } = run
    const live = new Set<string>()
    for (const { node } of run.shown)
      for (const layer of surveyOf(node).timed) {
        const showing = this.#showingOf(layer)
        for (const [i, interaction] of interactionsOf(layer, 'AFTER_TIMEOUT').entries()) {
          const key = `${layer.id} ${interaction.id ? guidKey(interaction.id) : i} ${showing}`
          live.add(key)
          if (this.#started.has(key)) continue
          const timer = { due: null, run: () => this.#fire(key, layer, interaction) }
          this.#started.set(key, clock.add(timer))
        }
      }
    for (const [key, timer] of this.#started) {
      if (live.has(key)) continue
      clock.cancel(timer)
      this.#started.delete(key)
    }
    if (run.passage.changesScene) return
    for (const [key, timer] of this.#started) {
      if (timer?.due !== null) continue
      const [ref] = key.split(' ') as [string]
      const layer = run.it.doc.layer(ref)
      const interaction = layer && this.#interactionOf(key, layer)
      // its own variant isn't there yet
      if (!interaction || run.motions.moves(layer)) continue
      const seconds =
        secondsOf(interaction.event?.transitionTimeoutVar, layer) ?? timeoutOf(interaction.event)
      timer.due = clock.time + seconds * 1000
    }
  }

  #interactionOf(key: string, layer: Layer): PrototypeInteraction | undefined {
    const [, id] = key.split(' ')
    return interactionsOf(layer, 'AFTER_TIMEOUT').find(
      (each, i) => (each.id ? guidKey(each.id) : String(i)) === id,
    )
  }

  #fire(key: string, layer: Layer, interaction: PrototypeInteraction) {
    this.#started.set(key, null)
    // read again: it may have been changed since
    const now = this.#interactionOf(key, layer) ?? interaction
    perform(this.run, layer, now.actions ?? [])
  }

  #showingOf(layer: Layer): string {
    let count = 0
    for (let up: Layer | null = layer; up; up = up.parent) count += this.#showings.get(up.id) ?? 0
    return String(count)
  }
}
