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
import { invalidInputError } from './workspace/rules.ts'

export const MAX_SNAPSHOT_BYTES = 1024 * 1024 * 1024
export const UPDATED_AT_DEBOUNCE_MS = 2000

const SESSION_KINDS: readonly unknown[] = ['edit', 'undo', 'redo', 'restore']

export function checkBatch(batch: ChangeBatch): void {
  if (!(batch?.message instanceof Uint8Array)) throw invalidInputError('a batch needs a message')
  checkBatchSize(batch.message)
  if (!Number.isInteger(batch.batchSeq) || batch.batchSeq < 1)
    throw invalidInputError(`bad batchSeq ${batch.batchSeq}`)
  if (!SESSION_KINDS.includes(batch.kind)) throw invalidInputError(`bad batch kind ${batch.kind}`)
  if (batch.label !== undefined && typeof batch.label !== 'string') throw invalidInputError('a label is text')
}

export function checkBatchSize(message: Uint8Array): void {
  if (message.length > MAX_BATCH_BYTES)
    throw new StoreError('too-large', t('This change is too large to save'))
}

/**
 * A change that was just added to a file's journal, as listeners in the store receive it. `decoded` is the decoded
 * message if it is already available, so that listeners don't have to decode the bytes again.
 */
export interface JournaledChange extends FileChange {
  decoded?: Message
}

/**
 * Decodes a change's message and collects the ids of all images and other blobs that it refers to. Throws if the
 * message can't be decoded, because a file with such a change in its journal couldn't be opened any more.
 */
export function decodeChangeAndBlobIds(
  bytes: Uint8Array,
  extraBlobIds: readonly unknown[] = [],
  decodedMessage?: Message,
) {
  try {
    const message = decodedMessage ?? decodeMessage(bytes)
    const refs = messageImageHashes(message)
    for (const id of extraBlobIds) if (isBlobId(id)) refs.add(id)
    return { message, refs }
  } catch (error) {
    throw invalidInputError(`the change doesn't decode: ${(error as Error).message}`)
  }
}

export function checkSnapshotSave(save: SnapshotSave): void {
  if (!(save?.message instanceof Uint8Array) || save.message.length === 0) {
    throw invalidInputError('a snapshot needs a message')
  }
  if (save.message.length > MAX_SNAPSHOT_BYTES) {
    throw new StoreError('too-large', t('This snapshot is too large to save'))
  }
  if (!Number.isInteger(save.headSeq) || save.headSeq < 0)
    throw invalidInputError(`bad headSeq ${save.headSeq}`)
}

class SessionLedger {
  /** Number of the last batch of this session that was saved. */
  lastBatch = 0
  /** Number of the batch that `acks[0]` belongs to. Acknowledgements of earlier batches are no longer kept. */
  firstAcknowledged = 0
  acks: (Acknowledgement | undefined)[] = []

  addAcknowledgement(batchSeq: number, ack: Acknowledgement) {
    if (this.acks.length === 0) this.firstAcknowledged = batchSeq
    this.acks[batchSeq - this.firstAcknowledged] = ack
    if (batchSeq > this.lastBatch) this.lastBatch = batchSeq
  }
}

/**
 * Remembers which batches of changes each edit session has already saved in a file's journal. A batch that is sent
 * twice is therefore saved only once. Sessions are ordered by their last activity.
 */
export class BatchLedger {
  #sessions = new Map<number, SessionLedger>()
  #latest = 0

  lastBatchOf(sessionID: number): number {
    return this.#sessions.get(sessionID)?.lastBatch ?? 0
  }

  /** Returns the number of each session's last batch. The most recently active session comes last. */
  lastBatchNumbers(): [sessionID: number, batchSeq: number][] {
    return [...this.#sessions].flatMap(([sessionID, { lastBatch }]) =>
      lastBatch > 0 ? [[sessionID, lastBatch]] : [],
    )
  }

  /** Marks a session's batches up to `batchSeq` as saved, for example because they are part of the snapshot. */
  markSavedUpTo(sessionID: number, batchSeq: number): void {
    const session = this.#sessionLedger(sessionID)
    session.lastBatch = Math.max(session.lastBatch, batchSeq)
  }

  addAcknowledgement(sessionID: number, batchSeq: number, ack: Acknowledgement): void {
    const session = this.#sessionLedger(sessionID)
    if (this.#latest !== sessionID) {
      // adding the session again moves it to the end, as the most recently active one
      this.#sessions.delete(sessionID)
      this.#sessions.set(sessionID, session)
      this.#latest = sessionID
    }
    session.addAcknowledgement(batchSeq, ack)
  }

  /**
   * Forgets acknowledgements up to the journal entry `seq`, so that memory doesn't grow during a long day of editing.
   */
  forgetAcknowledgementsUpTo(seq: number): void {
    for (const session of this.#sessions.values()) {
      const kept = session.acks.findIndex((ack) => ack !== undefined && ack.seq > seq)
      const gone = kept < 0 ? session.acks.length : kept
      session.acks.splice(0, gone)
      session.firstAcknowledged += gone
    }
  }

  /**
   * Checks whether a batch of changes was already saved.
   * - If it was, returns its acknowledgement again.
   * - If it is the session's next batch, returns null, and the caller has to save it.
   * - If an earlier batch is missing, throws an error. Accepting the batch would also acknowledge the missing changes.
   */
  findAcknowledgement(batch: ChangeBatch, acknowledgeFolded: () => Acknowledgement): Acknowledgement | null {
    const { sessionID, batchSeq, after = batchSeq - 1 } = batch
    const session = this.#sessionLedger(sessionID)
    const { lastBatch, firstAcknowledged, acks } = session
    if (batchSeq > lastBatch && after <= lastBatch) return null
    const ack = batchSeq > lastBatch ? undefined : acks[batchSeq - firstAcknowledged]
    if (ack) return { ...ack }
    const wasFolded = batchSeq <= lastBatch && (acks.length === 0 || batchSeq < firstAcknowledged)
    if (!wasFolded)
      throw new StoreError('stale', t('A change before this one is missing'), { last: lastBatch })
    return { ...(acks.at(-1) ?? acknowledgeFolded()), folded: true }
  }

  #sessionLedger(sessionID: number): SessionLedger {
    let session = this.#sessions.get(sessionID)
    if (!session) this.#sessions.set(sessionID, (session = new SessionLedger()))
    return session
  }
}

/** Tracks which page has a file open for editing. Only one page at a time can edit a file. */
export class EditSessions {
  #openSessions = new Map<number, { owner: Owner; tabId: string | null }>()

  get size(): number {
    return this.#openSessions.size
  }

  has(sessionID: number): boolean {
    return this.#openSessions.has(sessionID)
  }

  /** Throws if the file is open for editing in another session than `sessionID`. */
  requireNoOtherSession(sessionID?: number): void {
    for (const [id, { tabId }] of this.#openSessions) {
      if (id === sessionID) continue
      throw new StoreError('already-open', t('This file is already open for editing'), { tabId })
    }
  }

  add(sessionID: number, owner: Owner, tabId?: string | null): void {
    this.#openSessions.set(sessionID, {
      owner,
      tabId: tabId ?? this.#openSessions.get(sessionID)?.tabId ?? null,
    })
  }

  requireOwnedSession(sessionID: number, owner: Owner): void {
    const session = this.#openSessions.get(sessionID)
    if (!session) throw new StoreError('read-only', t("This file isn't open for editing in this session"))
    if (session.owner !== owner) throw new StoreError('forbidden', t('This session belongs to another view'))
  }

  /** Ends an edit session. Returns false if it isn't open or belongs to another connection. */
  end(sessionID: number, owner: Owner): boolean {
    return this.#openSessions.get(sessionID)?.owner === owner && this.#openSessions.delete(sessionID)
  }

  sessionsOf(owner: Owner): number[] {
    return [...this.#openSessions].filter(([, session]) => session.owner === owner).map(([id]) => id)
  }

  clear(): void {
    this.#openSessions.clear()
  }
}

/**
 * Yields a document as decoded messages: its snapshot, then the changes of its journal. Changes whose numbers are in
 * `skip` are left out.
 */
export function* messagesOf(
  snapshot: Uint8Array,
  frames: Iterable<Pick<FileChange, 'seq' | 'message'>>,
  skip: readonly number[],
): Iterable<Message> {
  yield decodeMessage(snapshot)
  for (const { seq, message } of frames) if (!skip.includes(seq)) yield decodeMessage(message)
}
