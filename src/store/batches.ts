import { messageImageHashes } from '../shared/document/index.ts'
import { t } from '../shared/i18n/index.ts'
import { decodeMessage, type Message } from '../shared/schema/index.ts'
import {
  type Acknowledgement,
  type ChangeBatch,
  type FileChange,
  isBlobId,
  MAX_BATCH_BYTES,
  type SnapshotSave,
  StoreError,
} from '../shared/store/index.ts'
import type { Owner } from './server.ts'
import { invalid } from './workspace/rules.ts'

export const MAX_SNAPSHOT_BYTES = 1024 * 1024 * 1024
export const UPDATED_AT_DEBOUNCE_MS = 2000

const SESSION_KINDS: readonly unknown[] = ['edit', 'undo', 'redo', 'restore']

export function checkBatch(batch: ChangeBatch): void {
  if (!(batch?.message instanceof Uint8Array)) throw invalid('a batch needs a message')
  checkBatchSize(batch.message)
  if (!Number.isInteger(batch.batchSeq) || batch.batchSeq < 1) throw invalid(`bad batchSeq ${batch.batchSeq}`)
  if (!SESSION_KINDS.includes(batch.kind)) throw invalid(`bad batch kind ${batch.kind}`)
  if (batch.label !== undefined && typeof batch.label !== 'string') throw invalid('a label is text')
}

export function checkBatchSize(message: Uint8Array): void {
  if (message.length > MAX_BATCH_BYTES)
    throw new StoreError('too-large', t('This change is too large to save'))
}

/**
 * A change that entered a journal. What was read of its bytes where it came in goes along with them through the store,
 * so that nobody there reads them again.
 */
export interface Journaled extends FileChange {
  decoded?: Message
}

/**
 * A change's message and the blobs it refers to. One that doesn't decode fails here, before it can reach the journal
 * and block every later opening of the file.
 */
export function readChange(bytes: Uint8Array, named: readonly unknown[] = [], decoded?: Message) {
  try {
    const message = decoded ?? decodeMessage(bytes)
    const refs = messageImageHashes(message)
    for (const id of named) if (isBlobId(id)) refs.add(id)
    return { message, refs }
  } catch (error) {
    throw invalid(`the change doesn't decode: ${(error as Error).message}`)
  }
}

export function checkSnapshotSave(save: SnapshotSave): void {
  if (!(save?.message instanceof Uint8Array) || save.message.length === 0) {
    throw invalid('a snapshot needs a message')
  }
  if (save.message.length > MAX_SNAPSHOT_BYTES) {
    throw new StoreError('too-large', t('This snapshot is too large to save'))
  }
  if (!Number.isInteger(save.headSeq) || save.headSeq < 0) throw invalid(`bad headSeq ${save.headSeq}`)
}

class SessionLedger {
  /** The last batch that is in the document. */
  last = 0
  /** The first batch whose acknowledgement is known: those before it were folded into the snapshot. */
  first = 0
  acks: (Acknowledgement | undefined)[] = []

  note(batchSeq: number, ack: Acknowledgement) {
    if (this.acks.length === 0) this.first = batchSeq
    this.acks[batchSeq - this.first] = ack
    if (batchSeq > this.last) this.last = batchSeq
  }
}

/** Which batches a file's journal holds, by session. The order of its sessions is that of last activity. */
export class BatchLedger {
  #sessions = new Map<number, SessionLedger>()
  #latest = 0

  lastOf(sessionID: number): number {
    return this.#sessions.get(sessionID)?.last ?? 0
  }

  /** Each session's last batch, the most recently active last. */
  lastBatches(): [sessionID: number, batchSeq: number][] {
    return [...this.#sessions].flatMap(([sessionID, { last }]) => (last > 0 ? [[sessionID, last]] : []))
  }

  /** The session's batches up to this number are in the document, wherever they are. */
  raise(sessionID: number, batchSeq: number): void {
    const session = this.#of(sessionID)
    session.last = Math.max(session.last, batchSeq)
  }

  note(sessionID: number, batchSeq: number, ack: Acknowledgement): void {
    const session = this.#of(sessionID)
    if (this.#latest !== sessionID) {
      // moves to the end: the session that was active last
      this.#sessions.delete(sessionID)
      this.#sessions.set(sessionID, session)
      this.#latest = sessionID
    }
    session.note(batchSeq, ack)
  }

  /** Drops the acknowledgements of frames that are no longer kept, so that a long day needs no more memory. */
  forgetUpTo(seq: number): void {
    for (const session of this.#sessions.values()) {
      const kept = session.acks.findIndex((ack) => ack !== undefined && ack.seq > seq)
      const gone = kept < 0 ? session.acks.length : kept
      session.acks.splice(0, gone)
      session.first += gone
    }
  }

  /**
   * The acknowledgement of a batch that is in the document already, or null for the session's next one.
   * Anything else is out of order: accepting it would acknowledge a change that was never written.
   */
  find(batch: ChangeBatch, folded: () => Acknowledgement): Acknowledgement | null {
    const { sessionID, batchSeq, after = batchSeq - 1 } = batch
    const session = this.#of(sessionID)
    const { last, first, acks } = session
    if (batchSeq > last && after <= last) return null
    const ack = batchSeq > last ? undefined : acks[batchSeq - first]
    if (ack) return { ...ack }
    const wasFolded = batchSeq <= last && (acks.length === 0 || batchSeq < first)
    if (!wasFolded) throw new StoreError('stale', t('A change before this one is missing'), { last })
    return { ...(acks.at(-1) ?? folded()), folded: true }
  }

  #of(sessionID: number): SessionLedger {
    let session = this.#sessions.get(sessionID)
    if (!session) this.#sessions.set(sessionID, (session = new SessionLedger()))
    return session
  }
}

/** The live edit sessions of one file: at most one. */
export class EditSessions {
  #live = new Map<number, { owner: Owner; tabId: string | null }>()

  get size(): number {
    return this.#live.size
  }

  has(sessionID: number): boolean {
    return this.#live.has(sessionID)
  }

  /** Fails while another session than this one holds the file. */
  requireFree(sessionID?: number): void {
    for (const [id, { tabId }] of this.#live) {
      if (id === sessionID) continue
      throw new StoreError('already-open', t('This file is already open for editing'), { tabId })
    }
  }

  add(sessionID: number, owner: Owner, tabId?: string | null): void {
    this.#live.set(sessionID, { owner, tabId: tabId ?? this.#live.get(sessionID)?.tabId ?? null })
  }

  require(sessionID: number, owner: Owner): void {
    const session = this.#live.get(sessionID)
    if (!session) throw new StoreError('read-only', t("This file isn't open for editing in this session"))
    if (session.owner !== owner) throw new StoreError('forbidden', t('This session belongs to another view'))
  }

  /** True when the owner held the session. */
  end(sessionID: number, owner: Owner): boolean {
    return this.#live.get(sessionID)?.owner === owner && this.#live.delete(sessionID)
  }

  of(owner: Owner): number[] {
    return [...this.#live].filter(([, session]) => session.owner === owner).map(([id]) => id)
  }

  clear(): void {
    this.#live.clear()
  }
}

/** A document as messages: its snapshot, then its journal's frames but for those in `skip`. */
export function* messagesOf(
  snapshot: Uint8Array,
  frames: Iterable<Pick<FileChange, 'seq' | 'message'>>,
  skip: readonly number[],
): Iterable<Message> {
  yield decodeMessage(snapshot)
  for (const { seq, message } of frames) if (!skip.includes(seq)) yield decodeMessage(message)
}
