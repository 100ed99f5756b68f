import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { DOCUMENT_FORMAT_VERSION, SCHEMA_SHA1 } from '../../shared/schema/index.ts'
import {
  type Acknowledgement,
  type ChangeBatch,
  StoreError,
  type SystemBatchKind,
} from '../../shared/store/index.ts'
import { checkBatch, checkBatchSize, decodeChangeAndBlobIds, UPDATED_AT_DEBOUNCE_MS } from '../batches.ts'
import { isMissing, syncFolder } from '../disk/atomic-files.ts'
import { encodeFrame, parseSegment } from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import { SegmentWriter } from '../disk/segment-writer.ts'
import type { Owner } from '../server.ts'
import { skipUsedSessions } from '../session-numbers.ts'
import { type JournalEntryInput, type LateChange, type MergedChange, STORE_CHANGE } from '../tree-keeper.ts'
import { segmentName } from './file-state.ts'
import { type FileStore, shuttingDownError } from './file-store.ts'
import type { FileInMemory, LoadedDocument } from './loaded-file.ts'

/**
 * Delay before appended changes are forced to disk, in ms. It is short enough that they are on disk within a second.
 */
const DISK_SYNC_DELAY_MS = 400

/**
 * Maximum length of a change's label, in characters. Even with four bytes per character, such a label fits into a
 * journal entry.
 */
const MAX_LABEL_CHARACTERS = 16_000

export class JournalAppender {
  /** Called after each change that counts as an edit. */
  onEdit: (actor: FileInMemory, head: LoadedDocument) => void = () => {}

  constructor(private readonly store: FileStore) {}

  async append(fileKey: string, batch: ChangeBatch, owner: Owner): Promise<Acknowledgement> {
    if (this.store.isShuttingDown) throw shuttingDownError()
    checkBatch(batch)
    const change = decodeChangeAndBlobIds(batch.message, batch.blobRefsAdded)
    return this.store.on(fileKey, async (head, actor) => {
      actor.sessions.requireOwnedSession(batch.sessionID, owner)
      const { hlc, clock } = this.store.parts
      const folded = () => ({ seq: head.state.head.snapshotSeq, hlc: hlc.now() })
      const known = head.savedBatches.findAcknowledgement(batch, folded)
      if (known) return known
      const { sessionID, batchSeq, kind, label = '', wallClock = clock.now(), message } = batch
      // Shorten a label that is too long for the journal, so that the change can still be saved.
      const decoded = change.message
      const named = label.slice(0, MAX_LABEL_CHARACTERS)
      const entry = { sessionID, batchSeq, kind, label: named, wallClock, message, decoded }
      const ack = await this.#journal(actor, head, entry, change, batch.seen)
      head.savedBatches.addAcknowledgement(sessionID, batchSeq, ack)
      this.#noteEditTime(actor, head)
      this.onEdit(actor, head)
      return { ...ack }
    })
  }

  /** Appends a change that the store itself makes. Open editors receive it like a change by another user. */
  async appendStoreChange(
    fileKey: string,
    message: Uint8Array,
    options: { kind: SystemBatchKind; label?: string; expectSeq?: number; blobRefsAdded?: string[] },
  ): Promise<Acknowledgement> {
    if (this.store.isShuttingDown) throw shuttingDownError()
    checkBatchSize(message)
    const change = decodeChangeAndBlobIds(message, options.blobRefsAdded)
    return this.store.on(fileKey, async (head, actor) => {
      if (options.expectSeq !== undefined && options.expectSeq !== head.lastSeq) {
        throw new StoreError('stale', t('The file changed meanwhile'))
      }
      const { kind, label = '' } = options
      const wallClock = this.store.parts.clock.now()
      const entry = { ...STORE_CHANGE, kind, label, wallClock, message, decoded: change.message }
      const ack = await this.#journal(actor, head, entry, change)
      if (kind !== 'remote') this.#noteEditTime(actor, head)
      return ack
    })
  }

  /**
   * Appends the changes that `merge` returns when other clients' changes to a shared file are merged. Nothing else can
   * be appended while `merge` runs. Returns the number of the last entry in the journal.
   */
  async appendMerged(
    fileKey: string,
    merge: (head: LoadedDocument, actor: FileInMemory) => Promise<MergedChange[]>,
  ): Promise<number> {
    if (this.store.isShuttingDown) throw shuttingDownError()
    return this.store.on(fileKey, async (head, actor) => {
      const made = await merge(head, actor)
      if (made.length === 0) return head.lastSeq
      head.treeKeeper.discardTree()
      await this.#writeMergeResult(actor, head, made)
      this.onEdit(actor, head)
      return head.lastSeq
    })
  }

  async #writeMergeResult(actor: FileInMemory, head: LoadedDocument, mergeResult: readonly MergedChange[]) {
    const wallClock = this.store.parts.clock.now()
    const refs = new Set<string>()
    const entries = mergeResult.map((each): JournalEntryInput => {
      const change = decodeChangeAndBlobIds(each.message, [], each.decoded)
      for (const id of change.refs) refs.add(id)
      if (each.kind === 'remote' && skipUsedSessions(head.state.sessions.block, change.message))
        head.hasUnsavedState = true
      return { ...STORE_CHANGE, ...each, wallClock, decoded: change.message }
    })
    await this.#write(actor, head, entries, refs)
  }

  async #journal(
    actor: FileInMemory,
    head: LoadedDocument,
    entry: JournalEntryInput,
    { message, refs }: ReturnType<typeof decodeChangeAndBlobIds>,
    lastSeenSeq = head.lastSeq,
  ): Promise<Acknowledgement> {
    // In a shared file, only the client with the unacknowledged change corrects the layer tree (see `src/store/live`).
    // Otherwise the service would receive the same correction from every client.
    if (this.store.lastSentSeqOf(actor.key) !== null) {
      head.treeKeeper.discardTree()
      const isLate = entry.sessionID !== 0 && lastSeenSeq < head.lastSeq
      const ack = await this.#write(actor, head, [entry], refs)
      if (isLate)
        await this.#appendCorrections(actor, head, {
          ...entry,
          fileKey: actor.key,
          seq: ack.seq,
          seen: lastSeenSeq,
        })
      return ack
    }
    const entries = await head.treeKeeper.withRepairs(
      entry,
      message,
      () => this.store.readKeptHistory(actor, head),
      (error) => this.store.parts.log('error', `${actor.key}: the tree couldn't be checked`, error),
      head.lastSeq - lastSeenSeq,
    )
    for (const { message, decoded } of entries.slice(1))
      for (const id of decodeChangeAndBlobIds(message, [], decoded).refs) refs.add(id)
    try {
      return await this.#write(actor, head, entries, refs)
    } catch (error) {
      head.treeKeeper.discardTree()
      throw error
    }
  }

  /** Appends corrections for a change by an editor that hadn't received the latest journal entries. */
  async #appendCorrections(actor: FileInMemory, head: LoadedDocument, change: LateChange) {
    try {
      const made = await this.store.correctionsForLateChange(change, head, actor)
      if (made.length > 0) await this.#writeMergeResult(actor, head, made)
    } catch (error) {
      // Only log the error, because the change itself is already saved.
      this.store.parts.log('error', `${actor.key}: what others did before a change wasn't looked at`, error)
    }
  }

  /** Appends entries to the journal, and notifies listeners. Returns the acknowledgement of the first entry. */
  async #write(
    actor: FileInMemory,
    head: LoadedDocument,
    entries: readonly JournalEntryInput[],
    refs: Set<string>,
  ): Promise<Acknowledgement> {
    const { hlc } = this.store.parts
    const first = head.lastSeq + 1
    const acks = entries.map((_, i) => ({ seq: first + i, hlc: hlc.now() }))
    const frames = entries.map(({ message, decoded: _, ...meta }, i) =>
      encodeFrame({ ...meta, ...acks[i]! }, message),
    )
    const size = frames.reduce((sum, { length }) => sum + length, 0)
    await this.#saveMediaIds(actor, head, refs)
    const { writer } = head
    // If writing to disk has failed before, first try to write the earlier changes again. If that fails too, the editor
    // is notified and keeps the new change.
    if (writer?.failing) await writer.sync()
    if (writer) writer.append(...frames)
    else await this.#beginSegment(actor, head, first, frames)
    head.lastSeq = acks.at(-1)!.seq
    const span = head.segmentRanges.at(-1)
    if (span && writer && writer.frames > frames.length) span.last = head.lastSeq
    else
      head.segmentRanges.push({
        segment: segmentName(writer?.header.baseSeq ?? first),
        first,
        last: head.lastSeq,
      })
    head.journalBytes += size
    if (actor.sizeBytes !== null) actor.sizeBytes += size
    this.#scheduleSync(actor)
    // `src/store/cloud/cloud.ts` listens to this event and sends the change to the file's room at the service.
    for (const [i, { label: _, wallClock: _at, ...change }] of entries.entries())
      this.store.journaledChanges.emit({ fileKey: actor.key, seq: acks[i]!.seq, ...change })
    return acks[0]!
  }

  /** Saves new image ids before the change itself. Otherwise cleaning up after a crash could delete these images. */
  async #saveMediaIds(actor: FileInMemory, head: LoadedDocument, refs: Set<string>) {
    for (const id of refs) {
      head.hasUnsavedMediaIds ||= !head.refs.has(id)
      head.refs.add(id)
      head.newMediaIds.add(id)
    }
    if (head.hasUnsavedMediaIds) await this.store.saveState(actor, head)
  }

  /**
   * Starts a new segment file of the journal with these changes. The file is written first, and listed in the state
   * afterwards. If a crash happens in between, loading still finds the file, because it continues the journal.
   */
  async #beginSegment(
    actor: FileInMemory,
    head: LoadedDocument,
    baseSeq: number,
    frames: readonly Uint8Array[],
  ) {
    const name = segmentName(baseSeq)
    const path = join(actor.dir, name)
    await removeEmptySegment(path, name)
    const writer = SegmentWriter.create(path, {
      formatVersion: 1,
      documentFormatVersion: DOCUMENT_FORMAT_VERSION,
      schemaSha1: SCHEMA_SHA1,
      baseSeq,
      createdAt: this.store.parts.clock.now(),
    })
    writer.onFileRestored = () => {
      // Another program, such as a backup, had replaced this segment file. It may also have replaced the saved state by
      // an older state that doesn't list the segment. Save the state again, or a crash could lose the segment.
      head.hasUnsavedState = true
      this.store.runInBackground(`${actor.key}: saving the state again failed`, this.store.flush(actor.key))
    }
    const headerSize = writer.size
    const { segments } = head.state.head
    try {
      writer.append(...frames)
      await writer.sync()
      await syncFolder(actor.dir)
      if (!segments.includes(name)) segments.push(name)
      await this.store.saveState(actor, head)
    } catch (error) {
      await writer.close().catch(() => {})
      // Delete the incomplete file. The editor still has the change and sends it again.
      await rm(path, { force: true })
      head.state.head.segments = segments.filter((each) => each !== name)
      throw error
    }
    head.segmentSchemas.set(name, SCHEMA_SHA1)
    head.journalBytes += headerSize
    head.writer = writer
  }

  #scheduleSync(actor: FileInMemory) {
    const { timers } = this.store.parts
    actor.syncTimer ??= timers.setTimeout(() => {
      actor.syncTimer = null
      // Look up the writer only now, because the file may have been closed and opened again in the meantime.
      const writer = actor.head?.writer
      if (!writer?.hasUnsyncedEntries) return
      this.store.runInBackground(
        `${actor.key}: writing the journal to disk failed`,
        writer.sync().catch((error) => {
          if (actor.head?.writer === writer) this.#scheduleSync(actor)
          throw error
        }),
      )
    }, DISK_SYNC_DELAY_MS)
  }

  /** Notes that the file was edited, for automatic versions and for the time of the last edit in lists of files. */
  #noteEditTime(actor: FileInMemory, head: LoadedDocument) {
    const { checkpoint } = head.state
    const { clock, timers } = this.store.parts
    if (!checkpoint.editedSince) {
      checkpoint.editedSince = true
      checkpoint.lastAt ??= clock.now()
      head.hasUnsavedState = true
    }
    actor.updatedAtTimer ??= timers.setTimeout(() => {
      actor.updatedAtTimer = null
      this.store.runInBackground(`${actor.key}: updatedAt`, this.store.saveEditTime(actor))
    }, UPDATED_AT_DEBOUNCE_MS)
  }
}

/** Deletes a segment file without changes, as a crash can leave it behind. Throws if it contains changes. */
async function removeEmptySegment(path: string, fileName: string) {
  let bytes: Uint8Array
  try {
    bytes = await readFileBytes(path)
  } catch (error) {
    if (isMissing(error)) return
    throw error
  }
  let frames = 0
  try {
    frames = parseSegment(bytes, undefined, false).frames.length
  } catch {}
  if (frames > 0) throw new StoreError('io', `segment ${fileName} already holds frames`)
  await rm(path)
}
