import type { Engine } from '../../../../engine/index.ts'

/** What somebody brought and the document hasn't got yet, such as a large photo that is still being read. */
export class Arrivals {
  readonly #works = new Set<Promise<unknown>>()
  /** The steps that somebody made so far. */
  #steps = 0
  /** Of these, those before the latest that is on its way. */
  #before = 0

  constructor(engine: Pick<Engine, 'on'>) {
    engine.on('DOCUMENT_CHANGED', ({ kind, actor }) => {
      if (actor) return
      if (kind === 'USER') this.#steps++
      // what is left to take back is what was brought
      else if (kind === 'UNDO') this.#before = this.#steps
    })
  }

  get any(): boolean {
    return this.#works.size > 0
  }

  add<T>(work: Promise<T>): Promise<T> {
    this.#works.add(work)
    this.#before = this.#steps
    const end = () => {
      this.#works.delete(work)
      this.#before = this.#steps
    }
    work.then(end, end)
    return work
  }

  settled(): Promise<unknown> {
    return Promise.allSettled(this.#works)
  }

  /**
   * Undo and redo in the order of the keys: what was brought last is what they mean, also before it is there. Otherwise
   * they would take back what was done before, and its coming would leave no way to get that again.
   */
  travel(run: () => void): Promise<unknown> | null {
    if (!this.any || this.#steps > this.#before) {
      run()
      return null
    }
    const steps = this.#steps
    // what can't be read leaves nothing to take back
    const after = this.settled().then(() => {
      if (this.#steps > steps) run()
    })
    return this.add(after.catch((error) => reportError(error)))
  }
}
