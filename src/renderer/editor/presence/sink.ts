import type { Engine, Peer } from '../../../../engine/index.ts'
import { sameValue } from '../../../shared/document/index.ts'

type Layer = 'people' | 'agents'

/** The one way to the engine for everybody who is shown in a file: people first, then agents. */
export class PresenceSink {
  readonly #layers: Record<Layer, readonly Peer[]> = { people: [], agents: [] }
  #told: readonly Peer[] = []

  constructor(private readonly engine: Pick<Engine, 'setPresence' | 'destroyed'>) {}

  set(layer: Layer, peers: readonly Peer[]): void {
    this.#layers[layer] = peers
    if (this.engine.destroyed) return
    const all = [...this.#layers.people, ...this.#layers.agents]
    // a still room costs no drawing
    if (sameValue(all, this.#told)) return
    this.#told = all
    this.engine.setPresence(all)
  }
}
