import { E_BUSY, E_READONLY, type Engine, OK } from '../../../../../engine/index.ts'

export type RunEngine = Pick<Engine, 'destroyed' | 'idle' | 'txnBeginRun' | 'txnCommit'>

/** How often a waiting plugin checks whether the user has finished a drag, in ms. */
const IDLE_POLL_MS = 30

/**
 * Groups the changes that a plugin makes without interruption. A group ends together with the code that started it, so
 * that the user can make changes before the next one. All groups of one run are a single undo step.
 */
export class WriteTransaction {
  private open = false
  private joins = false
  private readonly engine: RunEngine
  private readonly label: string
  constructor(engine: RunEngine, label: string) {
    this.engine = engine
    this.label = label
  }

  /** Must be called before each change of the document. Throws if the document can't be changed now. */
  beginWithAutoCommit(): void {
    if (this.open) return
    const status = this.engine.txnBeginRun(this.label, this.joins)
    if (status === E_BUSY)
      throw new Error('The document is busy (an edit is in progress); try again when it ends')
    if (status === E_READONLY) throw new Error('This file is view-only')
    if (status !== OK) throw new Error(`The document can't be written now (status ${status})`)
    this.open = true
    this.joins = true
    queueMicrotask(() => this.commit())
  }

  commit(): void {
    if (!this.open) return
    this.open = false
    if (!this.engine.destroyed) this.engine.txnCommit()
  }

  /** Waits until no other change is in progress, such as a drag by the user, or until `running` returns false. */
  async wait(running: () => boolean): Promise<void> {
    while (running() && !this.engine.destroyed && !this.open && !this.engine.idle())
      await new Promise((resolve) => setTimeout(resolve, IDLE_POLL_MS))
  }
}
