import type { Engine } from '../../../../engine/index.ts'

/** Undo waits no longer for what is on its way: a network drive may take minutes, or never answer. */
const MOST_WAIT_MS = 10_000

/** What somebody brought and the document hasn't got yet, such as a large photo that is still being read. */
export class Arrivals {
  readonly #works = new Set<Promise<unknown>>()
  /** Those of them that end with a step of their own. */
  readonly #bringing = new Set<Promise<unknown>>()
  /** The times of the steps with which some came. */
  readonly #brought = new Map<Promise<unknown>, number>()
  /** A step was made in the task that runs now. A file lands in the task in which its work ends, and no hand does. */
  #isStepping = false
  /** When the newest step was made before the latest that is on its way. */
  #before = 0
  #waitsUntil = 0
  /** How many of those on their way are taken back as soon as they come. */
  #taken = 0
  /** The undo or redo that was asked for last, while it waits; whether it did something in the end. */
  #waiting: Promise<boolean> | null = null

  constructor(private readonly engine: Pick<Engine, 'on' | 'undoAt'>) {
    engine.on('DOCUMENT_CHANGED', ({ kind, actor }) => {
      if (actor || kind !== 'USER' || !this.isBringing) return
      this.#isStepping = true
      setTimeout(() => {
        this.#isStepping = false
      })
    })
  }

  get any(): boolean {
    return this.#works.size > 0
  }

  /** Undo may mean something that is still to come. */
  get isBringing(): boolean {
    return this.#bringing.size > 0 || this.#waiting !== null
  }

  /** `byHand`: it only gets ready to be put down by somebody, which is a step of theirs. */
  add<T>(work: Promise<T>, { byHand = false } = {}): Promise<T> {
    this.#follow(work)
    if (byHand) return work
    if (!this.isBringing) this.#brought.clear()
    this.#waitsUntil = performance.now() + MOST_WAIT_MS
    this.#before = this.#newest
    this.#bringing.add(work)
    const end = () => {
      this.#bringing.delete(work)
      if (!this.#isStepping) return
      this.#before = this.#newest
      this.#brought.set(work, this.#newest)
    }
    work.then(end, end)
    return work
  }

  #follow(work: Promise<unknown>): void {
    this.#works.add(work)
    const end = () => void this.#works.delete(work)
    work.then(end, end)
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
    const waits = redo ? this.#waiting : this.isBringing && this.#newest <= this.#before
    if (!waits || left <= 0) {
      this.#waiting = null
      run()
      return null
    }
    const before = this.#newest
    const last = this.#waiting
    const meant = [...this.#bringing].at(-1 - Math.max(0, this.#taken))
    // what can't be read leaves nothing to take back, and what was drawn since isn't meant
    const isDue = () =>
      meant
        ? this.#brought.has(meant) && [...this.#brought.values()].includes(this.#newest)
        : this.#newest <= before
    const by = redo ? -1 : 1
    this.#taken += by
    const come = Promise.allSettled([...this.#bringing, last]).then(() => true)
    const late = new Promise<boolean>((done) => setTimeout(done, left, false))
    const waiting: Promise<boolean> = Promise.race([come, late])
      .then(async (isThere) => {
        const runs = isThere && (redo ? (await last) === true : isDue())
        if (runs) run()
        return runs
      })
      .catch((error) => {
        reportError(error)
        return false
      })
      .finally(() => {
        this.#taken -= by
        if (this.#waiting === waiting) this.#waiting = null
      })
    this.#waiting = waiting
    this.#follow(waiting)
    return waiting
  }
}
