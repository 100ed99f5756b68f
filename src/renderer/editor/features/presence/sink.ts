import type { Engine, Peer } from '../../../../../engine/index.ts'

type Layer = 'people' | 'agents'

/** The one way to the engine for everybody who is shown in a file: people first, then agents. */
export class PresenceSink {
  readonly #layers: Record<Layer, readonly Peer[]> = { people: [], agents: [] }
  #told = '[]'

  constructor(private readonly engine: Pick<Engine, 'setPresence' | 'destroyed'>) {}

  set(layer: Layer, peers: readonly Peer[]): void {
    this.#layers[layer] = peers
    if (this.engine.destroyed) return
    const all = [...this.#layers.people, ...this.#layers.agents]
    const text = JSON.stringify(all)
    // a still room costs no drawing
    if (text === this.#told) return
    this.#told = text
    this.engine.setPresence(all)
  }
}
