/*
 * Rebuilds a file's current document from its stored snapshot and journal, merges the two when
 * that is allowed, and keeps each version as a separate full message. Work on a file's stored data
 * goes through files.run, so tasks for the same file don't overlap. The private methods expect to
 * be called inside such a task, with its file and data. A task that awaited another run for the
 * same file would wait for itself. Merging and replacing both end in #replaceSnapshot, which
 * changes the storage and the data in memory together.
 */
import { createRestoreMessage, messageImageHashes, NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage } from '../../shared/schema/index.ts'
import {
  type OpenedFile,
  type SnapshotAnswer,
  type SnapshotSave,
  StoreError,
  type VersionInput,
  type VersionRecord,
} from '../../shared/store/index.ts'
import { checkSnapshotSave } from '../batches.ts'
import { checkEngineSnapshot } from '../check-snapshot.ts'
import type { Owner } from '../server.ts'
import { skipUsedSessions } from '../session-numbers.ts'
import {
  checkVersionInput,
  createVersionRecord,
  missingVersionError,
  type NewVersion,
  versionAsOpenedFile,
  withPatchedTexts,
} from '../versions.ts'
import { type FileData, lastSeqOf, type PageFile, type PageFiles } from './files.ts'
import { type FileRecord, flushToDisk, KEYS, readMessage, writeMessage, writeRecord } from './records.ts'

/**
 * Maximum number of changes in a journal. A longer journal is merged into the snapshot. Few get that long, because
 * editors also send snapshots.
 */
const MAX_JOURNAL_CHANGES = 1000

/** Handles whole documents in the browser's storage: snapshots and versions. */
export class PageDocuments {
  constructor(private readonly files: PageFiles) {}

  /** Returns the current document: the snapshot with all changes of the journal applied. */
  async #currentTable(file: PageFile, data: FileData): Promise<NodeTable> {
    const table = NodeTable.fromMessage(decodeMessage(await this.files.readSnapshot(file.key, data.record)))
    for (const frame of data.frames) table.apply(decodeMessage(frame.message))
    return table
  }

  /**
   * Whether the journal may be merged into the snapshot. Changes that the cloud service doesn't have yet must stay
   * separate, so that they can be sent.
   */
  #mayCompact(file: PageFile, data: FileData): boolean {
    // A file that isn't shared gives null, which becomes infinity and always allows merging. In a
    // shared file with entry 7 sent and entry 9 last, 7 >= 9 is false, so entries 8 and 9 stay in
    // the journal.
    return (this.files.sentUpTo(file.key) ?? Number.POSITIVE_INFINITY) >= lastSeqOf(data)
  }

  /** Returns the whole current document. Also merges the journal into the snapshot if possible. */
  async #compactedDocument(file: PageFile, data: FileData): Promise<Uint8Array> {
    // Without journal entries the stored snapshot already is the current document, so nothing is
    // decoded or written.
    if (data.frames.length === 0) return this.files.readSnapshot(file.key, data.record)
    const table = await this.#currentTable(file, data)
    const message = encodeMessage(table.toMessage({ keepDerived: true }))
    // The result is complete either way. If merging isn't allowed, only the storage stays as it
    // was.
    if (this.#mayCompact(file, data))
      await this.#replaceSnapshot(file, data, message, table.derivedDataVersion, table.imageHashes())
    return message
  }

  async #replaceSnapshot(
    file: PageFile,
    data: FileData,
    message: Uint8Array,
    derivedDataVersion: number,
    blobRefs: Set<string>,
    headSeq = lastSeqOf(data),
  ): Promise<void> {
    const { storage } = this.files.parts
    const old = data.record
    const { derivedDataVersion: _, ...kept } = old
    // The batch numbers come from the ledger, because the journal entries that carried them are
    // about to be deleted. After a reload, #load needs them to recognise a batch that an editor
    // sends again.
    const record: FileRecord = {
      ...kept,
      snapshotSeq: headSeq,
      lastBatchSeq: Object.fromEntries(data.ledger.lastBatchNumbers()),
      blobRefs: [...blobRefs].sort(),
    }
    // The old value was left out of the copy above, so version 0 leaves the field absent instead
    // of keeping one that belongs to the previous snapshot.
    if (derivedDataVersion) record.derivedDataVersion = derivedDataVersion
    // write the new snapshot before the record refers to it, and delete the old one last
    writeMessage(storage, KEYS.snapshot(file.key, headSeq), message)
    writeRecord(storage, KEYS.file(file.key), record)
    const folded = data.frames
    data.record = record
    data.frames = []
    // If the page stops before all entries are removed, the rest do no harm: #load skips entries
    // whose number isn't above snapshotSeq.
    for (const frame of folded) storage.remove(KEYS.frame(file.key, frame.seq))
    // With an empty journal the number can stay the same. Old and new snapshot then share one key,
    // and removing it would delete what was just written.
    if (old.snapshotSeq !== headSeq) storage.remove(KEYS.snapshot(file.key, old.snapshotSeq))
    await flushToDisk(storage)
  }

  /** Merges the journal into the snapshot if it has become long. Called after each change. */
  compactIfLong(fileKey: string): Promise<void> {
    return this.files.run(fileKey, async (file, data) => {
      // Exactly 1000 entries are still left alone; the 1001st triggers the merge. Unsent entries
      // postpone it, however long the journal is.
      if (data.frames.length > MAX_JOURNAL_CHANGES && this.#mayCompact(file, data))
        await this.#compactedDocument(file, data)
    })
  }

  /** Returns the current document as a single encoded message. */
  compactToSnapshot(fileKey: string): Promise<{ message: Uint8Array; record: FileRecord; seq: number }> {
    return this.files.run(fileKey, async (file, data) => {
      const message = await this.#compactedDocument(file, data)
      // The message is the document at seq, but record.snapshotSeq can be lower if the journal
      // couldn't be merged. The record is the live object, not a copy.
      return { message, record: data.record, seq: lastSeqOf(data) }
    })
  }

  /** Replaces the document of a file that isn't open. Later changes continue the numbering of the journal. */
  replaceDocument(
    fileKey: string,
    message: Uint8Array,
    table: NodeTable,
    nextSessionNumber: number,
  ): Promise<void> {
    return this.files.run(fileKey, async (file, data) => {
      if (file.sessions.size > 0) throw new StoreError('invalid', 'The file is open')
      // The counter only moves up: with 40 stored and 25 given, it stays 40, so numbers already
      // handed out aren't used again. The change reaches the disk with the record that
      // #replaceSnapshot writes.
      data.record.nextLocal = Math.max(data.record.nextLocal, nextSessionNumber)
      skipUsedSessions(data.record.block, table)
      // The new document takes a number of its own. If the journal ended at 12, the snapshot
      // becomes 13 and the next change 14. A reader that has 12 then learns from changesAfter that
      // its list of changes isn't complete.
      const next = lastSeqOf(data) + 1
      await this.#replaceSnapshot(file, data, message, table.derivedDataVersion, table.imageHashes(), next)
    })
  }

  headTable(fileKey: string): Promise<NodeTable> {
    return this.files.run(fileKey, (file, data) => this.#currentTable(file, data))
  }

  saveEditorSnapshot(fileKey: string, editorSnapshot: SnapshotSave, owner: Owner): Promise<SnapshotAnswer> {
    checkSnapshotSave(editorSnapshot)
    return this.files.run(fileKey, async (file, data) => {
      file.sessions.requireOwnedSession(editorSnapshot.sessionID, owner)
      const seq = lastSeqOf(data)
      // The editor's snapshot must describe exactly the journal's end. One made at 12 when the
      // journal is at 14 lacks two changes, so it is turned down and the editor gets 14 back.
      if (seq !== editorSnapshot.headSeq || !this.#mayCompact(file, data)) return { adopted: false, seq }
      const { message, losses } = checkEngineSnapshot(editorSnapshot, await this.#currentTable(file, data))
      if (losses) {
        // Adds up nodes and values for the log: 2 missing nodes and dropped fields counted 3 and 1
        // give 6.
        const total = losses.missingNodes + Object.values(losses.droppedFields).reduce((a, b) => a + b, 0)
        const reason = `it lacks ${total} nodes or values the head holds`
        this.files.parts.log('warn', `${fileKey}: refused the engine's snapshot (${reason})`, losses)
        return { adopted: false, seq, refused: 'loses-data', losses }
      }
      const hashes = messageImageHashes(message)
      await this.#replaceSnapshot(file, data, editorSnapshot.message, message.derivedDataVersion ?? 0, hashes)
      return { adopted: true, seq }
    })
  }

  listVersions(fileKey: string): Promise<VersionRecord[]> {
    return this.files.run(fileKey, (_, { record }) => structuredClone(record.versions))
  }

  addVersion(fileKey: string, input: NewVersion): Promise<VersionRecord> {
    return this.files.run(fileKey, async (file, data) => {
      // Merging may put a new object into data.record, so the record is read only after this step.
      const snapshot = await this.#compactedDocument(file, data)
      const { storage, workspace } = this.files.parts
      const version = createVersionRecord(input, {
        now: workspace.clock.now(),
        seq: lastSeqOf(data),
        sizeBytes: snapshot.length,
        blobRefs: data.record.blobRefs,
        derivedDataVersion: data.record.derivedDataVersion,
      })
      // Written before the record lists the version, so a listed version has its data. The save
      // below flushes both.
      writeMessage(storage, KEYS.version(fileKey, version.id), snapshot)
      data.record.versions = [version, ...data.record.versions]
      await this.files.save(file, data)
      return structuredClone(version)
    })
  }

  async createVersion(fileKey: string, input: VersionInput): Promise<VersionRecord> {
    // The list is read in a task of its own, which ends before addVersion queues the next one.
    const versions = await this.listVersions(fileKey)
    return this.addVersion(
      fileKey,
      checkVersionInput(input, (id) => versions.some((version) => version.id === id)),
    )
  }

  updateVersion(
    fileKey: string,
    id: string,
    patch: { title?: string | null; description?: string | null },
  ): Promise<VersionRecord> {
    return this.files.run(fileKey, async (file, data) => {
      // An unknown id throws here, before the record is touched. Only the texts change; the stored
      // document of the version stays as it is.
      const changed = withPatchedTexts(getVersionOrThrow(data.record, id), patch)
      data.record.versions = data.record.versions.map((version) => (version.id === id ? changed : version))
      await this.files.save(file, data)
      return structuredClone(changed)
    })
  }

  readVersion(fileKey: string, id: string): Promise<{ record: VersionRecord; message: Uint8Array }> {
    return this.files.run(fileKey, async (_, data) => {
      const record = getVersionOrThrow(data.record, id)
      const message = await readMessage(this.files.parts.storage, KEYS.version(fileKey, id))
      if (!message) throw new StoreError('corrupt', "This file's data is missing")
      return { record: structuredClone(record), message }
    })
  }

  async openVersion(fileKey: string, id: string): Promise<OpenedFile> {
    const { record, message } = await this.readVersion(fileKey, id)
    return versionAsOpenedFile(this.files.parts.workspace.getMeta(fileKey), record, message)
  }

  async createRestoreChange(fileKey: string, versionId: string): Promise<Uint8Array> {
    const { message } = await this.readVersion(fileKey, versionId)
    const target = NodeTable.fromMessage(decodeMessage(message))
    // The current document is read in this later task, so changes made while the version was
    // loading are included. Nothing is saved here: the caller gets an encoded change to add to the
    // journal.
    return this.files.run(fileKey, async (file, data) =>
      encodeMessage(createRestoreMessage(await this.#currentTable(file, data), target)),
    )
  }
}

/**
 * Returns the record's own object, so callers copy it before handing it out.
 */
function getVersionOrThrow(record: FileRecord, id: string): VersionRecord {
  const version = record.versions.find((each) => each.id === id)
  if (!version) throw missingVersionError(id)
  return version
}
