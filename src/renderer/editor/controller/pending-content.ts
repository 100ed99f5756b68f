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
  /** Operations that create an undo step when they finish. A subset of `#operations`. */
  readonly #undoableOperations = new Set<Promise<unknown>>()
  /** Maps each finished operation to the time of the undo step that it created. */
  readonly #stepTimes = new Map<Promise<unknown>, number>()
  /**
   * Whether an undo step was created in the current task of the event loop. If an operation finishes in the same task,
   * it must have created this step, because user input is always handled in a separate task.
   */
  #isStepInThisTask = false
  /**
   * Time of the newest undo step when the last operation began or finished. If there is a newer step now, the user has
   * made it since. Undo then takes back that step and doesn't need to wait.
   */
  #before = 0
  // The time until which undo waits for operations, in ms as returned by `performance.now()`.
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

  /** Whether undo may have to wait for content that is still loading. */
  get mayUndoPending(): boolean {
    return this.#undoableOperations.size > 0 || this.#waitingUndo !== null
  }

  /**
   * Registers an operation that adds content to the document. With `byHand`, the operation only loads the content. The
   * user then places it, which creates a separate undo step.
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
   * Runs undo or redo by calling `run`. If the user's last action was to add content that is still loading, waits for
   * the content first and returns a promise. Otherwise, undo would take back an earlier step, and the arriving content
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
    // don't undo anything if the content couldn't be read, or if the user has made another step while waiting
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
