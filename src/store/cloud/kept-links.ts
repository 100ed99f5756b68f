import { SerialQueue } from '../queue.ts'
import type { CloudLinks, CloudState } from './links.ts'
import type { Workplace } from './workplace.ts'

/** The links' records as they are on disk: after a crash nothing else is known. */
export class KeptLinks {
  readonly #saving = new SerialQueue()
  #onDisk: CloudState['links'] = {}

  constructor(
    private readonly place: Pick<Workplace, 'ws' | 'journals' | 'loadState' | 'saveState' | 'log'>,
    private readonly links: () => CloudLinks,
  ) {}

  async load(): Promise<CloudState | null> {
    const state = (await this.place.loadState()) as CloudState | null
    this.#onDisk = state?.links ?? {}
    return state
  }

  save(state: CloudState): Promise<void> {
    const { ws, journals, log } = this.place
    return this.#saving.run(async () => {
      const kept = structuredClone(state)
      // after a power cut a record must not know more than its journal: frames would be missing for ever
      const live = Object.keys(kept.links).filter(
        (fileKey) => this.links().live(fileKey) && ws.files.has(fileKey),
      )
      for (const fileKey of live)
        await journals.flush(fileKey).catch((error) => {
          log('warn', `${fileKey}: what its room sent last isn't on disk`, error)
          const old = this.#onDisk[fileKey]
          if (old) kept.links[fileKey] = old
        })
      await this.place.saveState(kept)
      this.#onDisk = kept.links
    })
  }

  /** Up to which entry of its journal a file's room has everything for sure; null for a file without a room. */
  sentUpTo(fileKey: string): number | null {
    const linked = this.links().record(fileKey)?.acked
    const kept = this.#onDisk[fileKey]?.acked
    if (linked === undefined) return kept ?? null
    return Math.min(linked, kept ?? 0)
  }
}
