import { E_BUSY, type Engine, OK, type Status } from '../../../../engine/index.ts'
import {
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type NodeChange,
} from '../../../shared/schema/index.ts'
import type { DocumentSource, ExternalChange } from '../source/contract.ts'

const PEER_RETRY_MS = 50
const LONGEST_CHAIN = 10_000

type Applying = Pick<Engine, 'destroyed' | 'idle' | 'applyChangesKiwi' | 'readNodes'>
type Local = Pick<DocumentSource, 'withoutLocal' | 'noteApplied'>

/** Puts other sessions' changes into the engine, in their order, whenever no step of the user's is open. */
export class RemoteApplier {
  #queue: ExternalChange[] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #stopped = false
  #held = false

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
      if (status === OK) this.local.noteApplied?.(next.seq)
      else this.onRefused(new Error(`the engine refused a colleague's change (${status})`))
    }
  }

  #later() {
    this.#timer ??= setTimeout(() => this.#drain(), PEER_RETRY_MS)
  }

  #apply({ bytes, seq }: ExternalChange): Status {
    // asked now, not on arrival: what was acknowledged meanwhile no longer holds fields back
    const left = this.local.withoutLocal ? this.local.withoutLocal(bytes, seq) : bytes
    return left ? this.engine.applyChangesKiwi(withoutCycles(this.engine, left), 'peer') : OK
  }
}

/** The change without moves that would put a layer inside itself; everything else of it stays. */
export function withoutCycles(engine: Pick<Engine, 'readNodes'>, bytes: Uint8Array): Uint8Array {
  const message = decodeMessage(bytes)
  const changes = message.nodeChanges ?? []
  if (!changes.some((change) => change.parentIndex && !change.phase)) return bytes

  const parents = new Map<GuidText, GuidText | null>()
  const parentOf = (key: GuidText): GuidText | null => {
    const known = parents.get(key)
    if (known !== undefined) return known
    const parent = engine.readNodes([key], { fields: ['parentIndex'] })[0]?.parentIndex?.guid ?? null
    parents.set(key, parent)
    return parent
  }
  const isInside = (key: GuidText, under: GuidText) => {
    let at: GuidText | null = under
    for (let steps = 0; at && steps < LONGEST_CHAIN; steps++, at = parentOf(at)) if (at === key) return true
    return false
  }

  let refused = false
  const nodeChanges = changes.map((change): NodeChange => {
    const key = change.guid && guidKey(change.guid)
    if (!key) return change
    if (change.phase === 'REMOVED') parents.set(key, null)
    if (change.phase === 'REMOVED' || !change.parentIndex) return change
    const parent = guidKey(change.parentIndex.guid)
    if (!change.phase && isInside(key, parent)) {
      refused = true
      const { parentIndex, ...rest } = change
      return rest
    }
    parents.set(key, parent)
    return change
  })
  return refused ? encodeMessage({ ...message, nodeChanges }) : bytes
}
