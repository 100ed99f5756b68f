import type { Engine } from '../../../../engine/index.ts'

/**
 * How long undo waits for content that is still loading, in ms. Reading a file from a network drive may take minutes or
 * never finish.
 */
const MAX_WAIT_MS = 10_000

/**
 * Keeps track of content that the user has added but that isn't in the document yet, such as a large photo that is
 * still being read. Undo can take back such content, too.
 */
export class PendingContent {
  readonly #operations = new Set<Promise<unknown>>()
  /** Those of `#operations` that end with an undo step of their own. */
  readonly #undoableOperations = new Set<Promise<unknown>>()
  /** For each finished operation that made an undo step, the time of that step. */
  readonly #stepTimes = new Map<Promise<unknown>, number>()
  /**
   * Whether an undo step was made in the current task of the event loop. An operation that finishes in that task has
   * made the step, because user input is always handled in a task of its own.
   */
  #isStepInThisTask = false
  /**
   * Time of the newest undo step when the last operation began or finished. If the user has made a newer step since,
   * undo takes that back and doesn't need to wait.
   */
  #before = 0
  // When undo stops waiting for operations, in the time of `performance.now()`.
  #waitsUntil = 0
  /** How many unfinished operations are to be undone as soon as they finish. */
  #undosAhead = 0
  /** The last undo or redo that is waiting for an operation to finish. Resolves to whether it was carried out. */
  #waitingUndo: Promise<boolean> | null = null

  constructor(private readonly engine: Pick<Engine, 'on' | 'undoAt'>) {
    engine.on('DOCUMENT_CHANGED', ({ kind, actor }) => {
      if (actor || kind !== 'USER' || !this.mayUndoPending) return
      this.#isStepInThisTask = true
      setTimeout(() => {
        this.#isStepInThisTask = false
      })
    })
  }

  get any(): boolean {
    return this.#operations.size > 0
  }

  /** Whether undo may refer to content that is still loading. */
  get mayUndoPending(): boolean {
    return this.#undoableOperations.size > 0 || this.#waitingUndo !== null
  }

  /**
   * Registers an operation that adds content to the document. `byHand` means that it only loads the content and the
   * user then places it, which is an undo step of its own.
   */
  add<T>(work: Promise<T>, { byHand = false } = {}): Promise<T> {
    this.#follow(work)
    if (byHand) return work
    if (!this.mayUndoPending) this.#stepTimes.clear()
    this.#waitsUntil = performance.now() + MAX_WAIT_MS
    this.#before = this.#newestStepTime
    this.#undoableOperations.add(work)
    const end = () => {
      this.#undoableOperations.delete(work)
      if (!this.#isStepInThisTask) return
      this.#before = this.#newestStepTime
      this.#stepTimes.set(work, this.#newestStepTime)
    }
    work.then(end, end)
    return work
  }

  #follow(work: Promise<unknown>): void {
    this.#operations.add(work)
    const end = () => void this.#operations.delete(work)
    work.then(end, end)
  }

  get #newestStepTime(): number {
    return this.engine.undoAt()
  }

  whenAllSettled(): Promise<unknown> {
    return Promise.allSettled(this.#operations)
  }

  /**
   * Runs undo or redo through `run`. If the last thing that the user did was adding content that is still loading,
   * waits for it and returns a promise. Without waiting, undo would take back an earlier step, and the arriving content
   * would then clear the redo history.
   */
  undoOrRedoWhenReady(run: () => void, isRedo = false): Promise<unknown> | null {
    const left = this.#waitsUntil - performance.now()
    // redo only waits if the undo before it is still waiting
    const waits = isRedo ? this.#waitingUndo : this.mayUndoPending && this.#newestStepTime <= this.#before
    if (!waits || left <= 0) {
      this.#waitingUndo = null
      run()
      return null
    }
    const before = this.#newestStepTime
    const last = this.#waitingUndo
    const meant = [...this.#undoableOperations].at(-1 - Math.max(0, this.#undosAhead))
    // if the content couldn't be read, there is nothing to undo; steps that the user made meanwhile aren't meant either
    const isDue = () =>
      meant
        ? this.#stepTimes.has(meant) && [...this.#stepTimes.values()].includes(this.#newestStepTime)
        : this.#newestStepTime <= before
    const by = isRedo ? -1 : 1
    this.#undosAhead += by
    const come = Promise.allSettled([...this.#undoableOperations, last]).then(() => true)
    const late = new Promise<boolean>((done) => setTimeout(done, left, false))
    const waiting: Promise<boolean> = Promise.race([come, late])
      .then(async (isThere) => {
        const runs = isThere && (isRedo ? (await last) === true : isDue())
        if (runs) run()
        return runs
      })
      .catch((error) => {
        reportError(error)
        return false
      })
      .finally(() => {
        this.#undosAhead -= by
        if (this.#waitingUndo === waiting) this.#waitingUndo = null
      })
    this.#waitingUndo = waiting
    this.#follow(waiting)
    return waiting
  }
}
