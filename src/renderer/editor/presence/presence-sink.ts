import type { Engine, Peer } from '../../../../engine/index.ts'
import { deepEqual } from '../../../shared/document/index.ts'

type PeerKind = 'people' | 'agents'

/** Passes people and agents to the engine, which draws their pointers and selections. People come first. */
export class PresenceSink {
  readonly #layers: Record<PeerKind, readonly Peer[]> = { people: [], agents: [] }
  #told: readonly Peer[] = []

  constructor(private readonly engine: Pick<Engine, 'setPresence' | 'destroyed'>) {}

  set(kind: PeerKind, peers: readonly Peer[]): void {
    this.#layers[kind] = peers
    if (this.engine.destroyed) return
    const all = [...this.#layers.people, ...this.#layers.agents]
    // if nothing has changed, don't make the engine draw
    if (deepEqual(all, this.#told)) return
    this.#told = all
    this.engine.setPresence(all)
  }
}
