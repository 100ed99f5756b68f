import { E_BUSY, type Engine, OK, type Status } from '../../../../engine/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import type { DocumentSource, ExternalChange } from '../source/contract.ts'
import { HeldBack } from './held-back.ts'

const PEER_RETRY_MS = 50

type Applying = Pick<Engine, 'destroyed' | 'idle' | 'applyChangesKiwi' | 'readNodes'>
type Local = Pick<DocumentSource, 'withoutLocal' | 'noteApplied'>

/** Puts other sessions' changes into the engine, in their order, whenever no step of the user's is open. */
export class RemoteApplier {
  #queue: ExternalChange[] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #stopped = false
  #held = false
  readonly #heldBack = new HeldBack()
  /** Changes that the document holds but for what was held back. */
  #unnoted: number[] = []

  constructor(
    private readonly engine: Applying,
    private readonly local: Local,
    /** The engine couldn't take a change: its document is no longer the store's. */
    private readonly onRefused: (error: unknown) => void,
  ) {}

  get waiting(): number {
    return this.#queue.length
  }

  push(change: ExternalChange): void {
    if (this.#stopped) return
    this.#queue.push(change)
    if (this.#queue.length === 1) this.#drain()
  }

  /** Changes wait until `goOn`: the document will be read again from the store. */
  hold(): void {
    this.#held = true
  }

  /** The document that was read holds everything up to `seq`. */
  goOn(seq: number): void {
    this.#held = false
    this.#heldBack.clear()
    this.#unnoted = []
    this.#queue = this.#queue.filter((change) => change.seq > seq)
    this.#drain()
  }

  stop(): void {
    this.#stopped = true
    this.#queue = []
    clearTimeout(this.#timer)
  }

  #drain() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    for (let next = this.#queue[0]; next && !this.engine.destroyed; next = this.#queue[0]) {
      if (this.#held) return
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
      if (status === OK) this.#note(next.seq)
      else this.onRefused(new Error(`the engine refused a colleague's change (${status})`))
    }
    if (this.#heldBack.isEmpty || this.engine.destroyed) return
    if (this.engine.idle()) this.#note()
    if (!this.#heldBack.isEmpty) this.#later()
  }

  /** A change counts as applied once nothing of any waits. */
  #note(...applied: number[]) {
    this.#unnoted.push(...applied)
    const released = this.#heldBack.release(this.engine, (bytes, seq) => this.#stands(bytes, seq))
    if (released) this.engine.applyChangesKiwi(released, 'peer')
    if (this.#heldBack.isEmpty) for (const seq of this.#unnoted.splice(0)) this.local.noteApplied?.(seq)
  }

  #later() {
    this.#timer ??= setTimeout(() => this.#drain(), PEER_RETRY_MS)
  }

  #apply({ bytes, seq }: ExternalChange): Status {
    const left = this.#left(bytes, seq)
    return left ? this.engine.applyChangesKiwi(this.#heldBack.sift(this.engine, left, seq), 'peer') : OK
  }

  #stands(bytes: Uint8Array, seq: number): boolean {
    const left = this.#left(bytes, seq)
    // it may only tell what was written over
    return !!left && !!decodeMessage(left).nodeChanges?.length
  }

  /** Asked late, not on arrival: what was acknowledged meanwhile no longer holds fields back. */
  #left(bytes: Uint8Array, seq: number): Uint8Array | undefined {
    return this.local.withoutLocal ? this.local.withoutLocal(bytes, seq) : bytes
  }
}
