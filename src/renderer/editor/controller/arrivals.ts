import type { Engine } from '../../../../engine/index.ts'

/** Undo waits no longer for what is on its way: a network drive may take minutes, or never answer. */
const MOST_WAIT_MS = 10_000

/** What somebody brought and the document hasn't got yet, such as a large photo that is still being read. */
export class Arrivals {
  readonly #works = new Set<Promise<unknown>>()
  /** The steps that somebody made so far. */
  #steps = 0
  /** When the newest step was made before the latest that is on its way. */
  #before = 0
  #waitsUntil = 0
  /** The undo or redo that was asked for last, while it waits. */
  #waiting: Promise<unknown> | null = null

  constructor(private readonly engine: Pick<Engine, 'on' | 'undoAt'>) {
    engine.on('DOCUMENT_CHANGED', ({ kind, actor }) => {
      if (!actor && kind === 'USER') this.#steps++
    })
  }

  get any(): boolean {
    return this.#works.size > 0
  }

  add<T>(work: Promise<T>): Promise<T> {
    this.#waitsUntil = performance.now() + MOST_WAIT_MS
    return this.#follow(work)
  }

  #follow<T>(work: Promise<T>): Promise<T> {
    this.#works.add(work)
    this.#before = this.#newest
    const end = () => {
      this.#works.delete(work)
      this.#before = this.#newest
    }
    work.then(end, end)
    return work
  }

  get #newest(): number {
    return this.engine.undoAt()
  }

  settled(): Promise<unknown> {
    return Promise.allSettled(this.#works)
  }

  /**
   * Undo and redo in the order of the keys: what was brought last is what they mean, also before it is there. Otherwise
   * they would take back what was done before, and its coming would leave no way to get that again.
   */
  travel(run: () => void, redo = false): Promise<unknown> | null {
    const left = this.#waitsUntil - performance.now()
    // what was taken back at once also comes again at once
    const waits = redo ? this.#waiting : this.any && this.#newest <= this.#before
    if (!waits || left <= 0) {
      this.#waiting = null
      run()
      return null
    }
    const steps = this.#steps
    const come = this.settled().then(() => true)
    const late = new Promise<boolean>((done) => setTimeout(done, left, false))
    const after = Promise.race([come, late]).then((isThere) => {
      if (this.#waiting === waiting) this.#waiting = null
      // what can't be read leaves nothing to take back
      if (isThere && this.#steps > steps) run()
    })
    const waiting = this.#follow(after.catch((error) => reportError(error)))
    this.#waiting = waiting
    return waiting
  }
}
