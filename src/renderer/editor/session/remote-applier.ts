import { E_BUSY, type Engine, OK, type Status } from '../../../../engine/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import type { DocumentSource, ExternalChange } from '../source/document-source.ts'
import { HeldBackChanges } from './held-back-changes.ts'

/** How often to check whether waiting changes can be applied, in ms. */
const PEER_RETRY_MS = 50

type ApplyingEngine = Pick<Engine, 'destroyed' | 'idle' | 'applyChangesKiwi' | 'readNodes'>
type LocalChanges = Pick<DocumentSource, 'withoutLocal' | 'noteApplied'>

/**
 * Applies other people's changes to the engine, in their order. They wait while the user is in the middle of an action,
 * such as a drag.
 */
export class RemoteChangeApplier {
  #queue: ExternalChange[] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #stopped = false
  #isPaused = false
  readonly #heldBack = new HeldBackChanges()
  /**
   * Journal numbers of changes that were applied but not yet reported to the source. They are reported when no part of
   * any change is held back any more.
   */
  #unreported: number[] = []

  constructor(
    private readonly engine: ApplyingEngine,
    private readonly local: LocalChanges,
    /** Called if the engine can't apply a change, so that its document differs from the store's. */
    private readonly onRefused: (error: unknown) => void,
  ) {}

  get waiting(): number {
    return this.#queue.length
  }

  push(change: ExternalChange): void {
    if (this.#stopped) return
    this.#queue.push(change)
    if (this.#queue.length === 1) this.#applyWaiting()
  }

  /**
   * Keeps changes waiting until `resumeAfter` is called, because the document is about to be reloaded from the store.
   */
  pause(): void {
    this.#isPaused = true
  }

  /** Applies changes again after the document was reloaded. It already contains all changes up to `seq`. */
  resumeAfter(seq: number): void {
    this.#isPaused = false
    this.#heldBack.clear()
    this.#unreported = []
    this.#queue = this.#queue.filter((change) => change.seq > seq)
    this.#applyWaiting()
  }

  stop(): void {
    this.#stopped = true
    this.#queue = []
    clearTimeout(this.#timer)
  }

  #applyWaiting() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    for (let next = this.#queue[0]; next && !this.engine.destroyed; next = this.#queue[0]) {
      if (this.#isPaused) return
      if (!this.engine.idle()) return this.#later()
      let status: Status
      try {
        status = this.#apply(next)
      } catch (error) {
        this.#queue.shift()
        this.onRefused(error)
        continue
      }
      if (status === E_BUSY) return this.#later()
      this.#queue.shift()
      if (status === OK) this.#reportApplied(next.seq)
      else this.onRefused(new Error(`the engine refused a colleague's change (${status})`))
    }
    if (this.#heldBack.isEmpty || this.engine.destroyed) return
    if (this.engine.idle()) this.#reportApplied()
    if (!this.#heldBack.isEmpty) this.#later()
  }

  /** Applies held-back parts that have become valid. Reports changes as applied when nothing is held back any more. */
  #reportApplied(...applied: number[]) {
    this.#unreported.push(...applied)
    const released = this.#heldBack.releaseValidChanges(this.engine, (bytes, seq) =>
      this.#stillApplies(bytes, seq),
    )
    if (released) this.engine.applyChangesKiwi(released, 'peer')
    if (this.#heldBack.isEmpty) for (const seq of this.#unreported.splice(0)) this.local.noteApplied?.(seq)
  }

  #later() {
    this.#timer ??= setTimeout(() => this.#applyWaiting(), PEER_RETRY_MS)
  }

  #apply({ bytes, seq }: ExternalChange): Status {
    const left = this.#left(bytes, seq)
    return left
      ? this.engine.applyChangesKiwi(this.#heldBack.holdBackInvalid(this.engine, left, seq), 'peer')
      : OK
  }

  /**
   * Whether a held-back change still has an effect. It has none if this editor has overwritten all of its values in the
   * meantime.
   */
  #stillApplies(bytes: Uint8Array, seq: number): boolean {
    const left = this.#left(bytes, seq)
    // the rest of the message may contain no changes, but only a list of overwritten values
    return !!left && !!decodeMessage(left).nodeChanges?.length
  }

  /**
   * Returns a change without the fields that this editor's unacknowledged changes overwrite. Call it just before
   * applying the change, because more of them may have been acknowledged since the change arrived.
   */
  #left(bytes: Uint8Array, seq: number): Uint8Array | undefined {
    return this.local.withoutLocal ? this.local.withoutLocal(bytes, seq) : bytes
  }
}
