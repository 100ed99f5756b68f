import {
  composeSessionId,
  RESERVED_SESSION_LIMIT,
  SCHEMA_BINARY,
  SCHEMA_SHA1,
  splitSessionId,
} from '../../shared/schema/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { mergeFileUi } from '../../shared/store/file-ui.ts'
import {
  type Acknowledgement,
  type ChangeBatch,
  type FileUi,
  type OpenedFile,
  type OpenOptions,
  StoreError,
  type SystemBatchKind,
} from '../../shared/store/index.ts'
import {
  BatchLedger,
  checkBatch,
  checkBatchSize,
  decodeChangeAndBlobIds,
  EditSessions,
  type JournaledChange,
  UPDATED_AT_DEBOUNCE_MS,
} from '../batches.ts'
import type { HlcClock } from '../clock.ts'
import type { SessionBlock } from '../files/file-state.ts'
import type { Log } from '../log.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { ChangesAfter, Owner } from '../server.ts'
import { isRandomSession, randomSessionId, skipUsedSessions } from '../session-numbers.ts'
import {
  type JournalEntryInput,
  type LateChange,
  type MergedChange,
  STORE_CHANGE,
  TreeRepairer,
} from '../tree-keeper.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { type FileLock, holdLockUnlessEdited, lockFile } from './locks.ts'
import {
  convertToCurrentSchema,
  type FileRecord,
  flushToDisk,
  type JournalEntryRecord,
  KEYS,
  parseFileKey,
  parseRecord,
  readMessage,
  writeMessage,
  writeRecord,
} from './records.ts'
import type { KeyValueStorage } from './storage.ts'

/** How many session numbers a branch reserves from its main file at a time. */
const BRANCH_SESSION_BLOCK = 4096

export interface PageFilesParts {
  storage: KeyValueStorage
  workspace: WorkspaceModel
  hlc: HlcClock
  log: Log
  deviceOrdinal: () => number
}

/** A file's record and journal, as this page last read or wrote them. */
export interface FileData {
  record: FileRecord
  /** Changes since the snapshot, oldest first. */
  frames: JournalEntryRecord[]
  ledger: BatchLedger
  tree: TreeRepairer
}

/** The state of a file in this page's memory. */
export class PageFile {
  readonly queue = new SerialQueue()
  readonly sessions = new EditSessions()
  data: FileData | null = null
  lock: FileLock | null = null
  /** Connections that view the file and receive its changes. */
  readonly viewers = new Set<Owner>()
  /** Ends the synchronisation for all viewers. */
  stopSynchronising: (() => void) | null = null
  /**
   * Whether this page synchronises the file for its viewers. Only one page does so, and only while no page is editing
   * the file.
   */
  isSynchronisedHere = false
  undoHistory: { headSeq: number; bytes: Uint8Array } | null = null
  updatedAtTimer: ReturnType<typeof setTimeout> | undefined

  constructor(readonly key: string) {}
}

function readJournalEntry(storage: KeyValueStorage, text: string | null): JournalEntryRecord | null {
  const frame = parseRecord<JournalEntryRecord>(text)
  return frame && { ...frame, message: convertToCurrentSchema(storage, frame.message, frame.schema) }
}

export const lastSeqOf = ({ record, frames }: FileData) => frames.at(-1)?.seq ?? record.snapshotSeq

/**
 * Stores documents and journals in the browser's storage. A file can be edited in only one of the browser's pages at a
 * time.
 */
export class PageFiles {
  readonly changes = new Emitter<JournaledChange>()
  /**
   * Returns the number of the last journal entry that was sent to the cloud service, or null for a file that isn't
   * shared. Later entries aren't merged into the snapshot, so that they can still be sent.
   */
  sentUpTo: (fileKey: string) => number | null = () => null
  /**
   * Whether the next session numbers are certainly unused at the service. The browser's storage may come from an older
   * disk image, so sessions get random numbers until this is known.
   */
  isSessionCountCurrent: (fileKey: string) => boolean = () => true
  /**
   * Returns corrections for a late change, which is one by an editor that hadn't received the latest journal entries.
   * They are added to the journal after the change.
   */
  followLateChange: (change: LateChange, data: FileData, file: PageFile) => Promise<MergedChange[]> =
    async () => []
  /**
   * Called when this page starts to synchronise a file for its viewers (true), or when another page takes over (false).
   */
  onSynchronisationChange: (fileKey: string, isOurs: boolean) => Promise<void> = async () => {}
  #files = new Map<string, PageFile>()

  constructor(readonly parts: PageFilesParts) {}

  getOrCreateFile(fileKey: string): PageFile {
    let file = this.#files.get(fileKey)
    if (!file) this.#files.set(fileKey, (file = new PageFile(fileKey)))
    return file
  }

  has(fileKey: string): boolean {
    return this.parts.storage.get(KEYS.file(fileKey)) !== null
  }

  /** Whether this page is editing the file, or synchronising it for viewers. */
  isOpen(fileKey: string): boolean {
    const file = this.#files.get(fileKey)
    return !!file && (file.sessions.size > 0 || file.isSynchronisedHere)
  }

  /** Runs a task with a file's data, after all earlier tasks for that file. */
  run<T>(fileKey: string, task: (file: PageFile, data: FileData) => T | Promise<T>): Promise<T> {
    const file = this.getOrCreateFile(fileKey)
    return file.queue.run(() => task(file, this.#load(file)))
  }

  #load(file: PageFile): FileData {
    this.parts.workspace.getMeta(file.key)
    if (file.data) return file.data
    const { storage, hlc } = this.parts
    const record = parseRecord<FileRecord>(storage.get(KEYS.file(file.key)))
    if (!record) throw new StoreError('corrupt', "This file's data is missing")
    const ledger = new BatchLedger()
    for (const [id, last] of Object.entries(record.lastBatchSeq)) ledger.markSavedUpTo(Number(id), last)
    const frames: JournalEntryRecord[] = []
    for (const key of storage.keys(KEYS.frames(file.key)).sort()) {
      const frame = readJournalEntry(storage, storage.get(key))
      // stop at a gap, because changes after a missing one may not fit the document
      if (!frame || frame.seq > (frames.at(-1)?.seq ?? record.snapshotSeq) + 1) break
      if (frame.seq <= record.snapshotSeq) continue
      frames.push(frame)
      if (frame.sessionID)
        ledger.addAcknowledgement(frame.sessionID, frame.batchSeq, { seq: frame.seq, hlc: frame.hlc })
    }
    if (frames.length > 0) hlc.observe(frames.at(-1)!.hlc)
    file.data = { record, frames, ledger, tree: new TreeRepairer() }
    return file.data
  }

  async save(file: PageFile, data: FileData): Promise<void> {
    writeRecord(this.parts.storage, KEYS.file(file.key), data.record)
    await flushToDisk(this.parts.storage)
  }

  async open(fileKey: string, options: OpenOptions, owner: Owner): Promise<OpenedFile> {
    const { workspace } = this.parts
    const mode = options.mode === 'edit' ? 'edit' : 'view'
    if (mode === 'edit' && workspace.isInTrash(workspace.getMeta(fileKey))) {
      throw new StoreError('trashed', 'This file is in Trash')
    }
    const file = this.getOrCreateFile(fileKey)
    if (mode === 'view' && options.subscribe) this.#follow(file, owner)
    return file.queue.run(async () => {
      const sessionID = mode === 'edit' ? await this.#startSession(file, options, owner) : 0
      try {
        return await this.#buildOpenedFile(file, mode, sessionID)
      } catch (error) {
        if (sessionID) this.#endSession(file, sessionID, owner)
        throw error
      }
    })
  }

  async #startSession(file: PageFile, options: OpenOptions, owner: Owner): Promise<number> {
    file.sessions.requireNoOtherSession()
    await this.#lockForEditing(file)
    try {
      const data = this.#load(file)
      const isCounted = this.isSessionCountCurrent(file.key)
      const sessionID = isCounted ? await this.#nextSession(file, data) : randomSessionId()
      file.sessions.add(sessionID, owner, options.tabId)
      data.tree.sessionStarted(sessionID)
      return sessionID
    } catch (error) {
      this.#releaseLock(file)
      throw error
    }
  }

  async #nextSession(file: PageFile, data: FileData): Promise<number> {
    const { record } = data
    if (record.blockEnd !== undefined && record.nextLocal >= record.blockEnd) {
      record.nextLocal = await this.#reserveBranchBlock(file.key)
      record.blockEnd = record.nextLocal + BRANCH_SESSION_BLOCK
    }
    const { block } = record
    const isGiven = block !== undefined && block.next < block.end
    const n = isGiven ? block.next : record.nextLocal
    if (n >= RESERVED_SESSION_LIMIT) throw new StoreError('io', 'This file has run out of session ids')
    const ordinal = isGiven ? block.ordinal : this.parts.deviceOrdinal()
    if (isGiven) block.next = n + 1
    if (ordinal === this.parts.deviceOrdinal()) record.nextLocal = Math.max(record.nextLocal, n + 1)
    // save the counter before any layer uses the number
    await this.save(file, data)
    return composeSessionId(ordinal, n)
  }

  #follow(file: PageFile, owner: Owner) {
    file.viewers.add(owner)
    const tell = (isOurs: boolean) => {
      file.isSynchronisedHere = isOurs
      return this.onSynchronisationChange(file.key, isOurs).catch((error) =>
        this.parts.log('error', `${file.key}: what is drawn in it doesn't come`, error),
      )
    }
    file.stopSynchronising ??= holdLockUnlessEdited(file.key, {
      taken: async () => {
        // Read the file again, because another page may have changed it. But in a browser without locks, this page
        // itself may be editing the file, and then has the latest data.
        await file.queue.run(async () => file.sessions.size || this.#rereadFile(file))
        await tell(true)
      },
      left: async () => {
        await tell(false)
        await file.queue.run(() => flushToDisk(this.parts.storage))
      },
    })
  }

  /** Synchronises a file as if this page showed it. Returns a function that ends this. */
  startSynchronising(fileKey: string): () => void {
    const [file, viewer] = [this.getOrCreateFile(fileKey), {}]
    this.#follow(file, viewer)
    return () => {
      if (file.viewers.delete(viewer) && !file.viewers.size) this.#stopSynchronising(file)
    }
  }

  #stopSynchronising(file: PageFile) {
    file.stopSynchronising?.()
    file.stopSynchronising = null
  }

  /** Locks the file, so that no other page of this browser can edit it. Then reads what other pages have written. */
  async #lockForEditing(file: PageFile): Promise<void> {
    if (file.lock) return
    const lock = await lockFile(file.key)
    if (!lock) {
      throw new StoreError('already-open', 'This file is already open for editing', { tabId: null })
    }
    file.lock = lock
    await this.#rereadFile(file)
  }

  async #rereadFile(file: PageFile): Promise<void> {
    file.data = null
    const { storage } = this.parts
    await storage.refresh?.(KEYS.file(file.key))
    await storage.refresh?.(KEYS.frames(file.key))
    await storage.refresh?.(KEYS.snapshots(file.key))
  }

  #releaseLock(file: PageFile) {
    if (file.sessions.size > 0) return
    file.lock?.release()
    file.lock = null
  }

  async #reserveBranchBlock(branchKey: string): Promise<number> {
    const main = this.parts.workspace.getMeta(branchKey).branch?.mainFileKey
    if (!main || !this.has(main)) throw new StoreError('io', 'This branch has run out of session ids')
    return this.reserveSessionNumbers(main, BRANCH_SESSION_BLOCK)
  }

  /**
   * Returns how many reserved session numbers a shared file has left, and the highest number that this browser has used
   * together with its usual device number.
   */
  countSessionNumbers(fileKey: string): Promise<{ left: number; used: number }> {
    return this.run(fileKey, (_, { record: { block, nextLocal } }) => ({
      left: block ? block.end - block.next : 0,
      used: nextLocal - 1,
    }))
  }

  setSessionBlock(fileKey: string, block: SessionBlock): Promise<void> {
    return this.run(fileKey, async (file, data) => {
      // skip numbers that an edit session has taken while this page was waiting for the service
      data.record.block = { ...block, next: Math.max(block.next, data.record.nextLocal) }
      await this.save(file, data)
    })
  }

  reserveSessionNumbers(fileKey: string, count: number): Promise<number> {
    return this.run(fileKey, async (file, data) => {
      const start = data.record.nextLocal
      if (start + count >= RESERVED_SESSION_LIMIT) {
        throw new StoreError('io', 'This file has run out of session ids')
      }
      data.record.nextLocal = start + count
      await this.save(file, data)
      return start
    })
  }

  async #buildOpenedFile(file: PageFile, mode: 'view' | 'edit', sessionID: number): Promise<OpenedFile> {
    const data = this.#load(file)
    const { record, frames } = data
    const headSeq = lastSeqOf(data)
    const opened: OpenedFile = {
      meta: structuredClone(this.parts.workspace.getMeta(file.key)),
      mode,
      sessionID,
      schema: SCHEMA_BINARY.slice(),
      snapshot: await this.readSnapshot(file.key, record),
      snapshotSeq: record.snapshotSeq,
      derivedDataVersion: record.derivedDataVersion ?? 0,
      journal: frames.map(({ seq, kind, message }) => ({ seq, kind, message })),
      headSeq,
      ui: record.ui,
      recovery: null,
    }
    if (mode === 'edit' && file.undoHistory?.headSeq === headSeq) opened.undoHistory = file.undoHistory.bytes
    return opened
  }

  async readSnapshot(fileKey: string, record: FileRecord): Promise<Uint8Array> {
    const bytes = await readMessage(this.parts.storage, KEYS.snapshot(fileKey, record.snapshotSeq))
    if (!bytes) throw new StoreError('corrupt', "This file's data is missing")
    return bytes
  }

  async reattach(
    fileKey: string,
    sessionID: number,
    lastAcked: number,
    owner: Owner,
  ): Promise<{ headSeq: number }> {
    return this.run(fileKey, async (file, { record }) => {
      const { deviceOrdinal, n } = splitSessionId(sessionID)
      const isKnown = n < Math.max(record.nextLocal, record.block?.next ?? 0) || isRandomSession(sessionID)
      if (deviceOrdinal < 1 || n < 1 || !isKnown) {
        throw invalidInputError(`session ${sessionID} was never opened for this file`)
      }
      file.sessions.requireNoOtherSession(sessionID)
      await this.#lockForEditing(file)
      file.sessions.add(sessionID, owner)
      const data = this.#load(file)
      data.ledger.markSavedUpTo(sessionID, Number(lastAcked) || 0)
      return { headSeq: lastSeqOf(data) }
    })
  }

  async append(fileKey: string, batch: ChangeBatch, owner: Owner): Promise<Acknowledgement> {
    checkBatch(batch)
    const { hlc, workspace } = this.parts
    const ack = await this.run(fileKey, async (file, data) => {
      file.sessions.requireOwnedSession(batch.sessionID, owner)
      const known = data.ledger.findAcknowledgement(batch, () => ({
        seq: data.record.snapshotSeq,
        hlc: hlc.now(),
      }))
      if (known) return known
      const { sessionID, batchSeq, kind, message, label = '', wallClock = workspace.clock.now() } = batch
      const change = decodeChangeAndBlobIds(message, batch.blobRefsAdded)
      const decoded = change.message
      const entry = { sessionID, batchSeq, kind, label, wallClock, message, decoded }
      const given = await this.#journal(file, data, entry, change, batch.seen)
      data.ledger.addAcknowledgement(sessionID, batchSeq, given)
      this.#scheduleDateUpdate(file)
      return { ...given }
    })
    // A change that is sent again after an error may already be in memory, but it only counts as saved once it is on
    // disk.
    await flushToDisk(this.parts.storage)
    return ack
  }

  /** Adds a change that the store itself makes. Editors treat it like a change by another user. */
  async appendSystem(
    fileKey: string,
    message: Uint8Array,
    options: { kind: SystemBatchKind; label?: string; expectSeq?: number; blobRefsAdded?: string[] },
  ): Promise<Acknowledgement> {
    checkBatchSize(message)
    const ack = await this.run(fileKey, (file, data) => {
      if (options.expectSeq !== undefined && options.expectSeq !== lastSeqOf(data)) {
        throw new StoreError('stale', 'The file changed meanwhile')
      }
      const change = decodeChangeAndBlobIds(message, options.blobRefsAdded)
      const wallClock = this.parts.workspace.clock.now()
      const { kind, label = '' } = options
      const entry = { ...STORE_CHANGE, kind, label, wallClock, message, decoded: change.message }
      return this.#journal(file, data, entry, change)
    })
    await flushToDisk(this.parts.storage)
    return ack
  }

  /**
   * Adds the changes that `makeChanges` returns to the journal, with no other change in between. Returns the journal's
   * last number without waiting for the disk: if the browser crashes, the cloud service sends the missing changes
   * again.
   */
  merge(
    fileKey: string,
    makeChanges: (file: PageFile, data: FileData) => Promise<MergedChange[]>,
  ): Promise<number> {
    return this.run(fileKey, async (file, data) => {
      const made = await makeChanges(file, data)
      data.tree.discardTree()
      this.#writeMerged(file, data, made)
      return lastSeqOf(data)
    })
  }

  #writeMerged(file: PageFile, data: FileData, made: readonly MergedChange[]) {
    const wallClock = this.parts.workspace.clock.now()
    for (const each of made) {
      const { message: decoded, refs } = decodeChangeAndBlobIds(each.message, [], each.decoded)
      if (each.kind === 'remote' && skipUsedSessions(data.record.block, decoded))
        writeRecord(this.parts.storage, KEYS.file(file.key), data.record)
      this.#write(file, data, { ...STORE_CHANGE, ...each, wallClock, decoded }, refs)
    }
  }

  async #journal(
    file: PageFile,
    data: FileData,
    entry: JournalEntryInput,
    change: ReturnType<typeof decodeChangeAndBlobIds>,
    seen = lastSeqOf(data),
  ): Promise<Acknowledgement> {
    // in a shared file, only the device whose change isn't acknowledged yet repairs the layer tree; otherwise the
    // service would receive the same repair from every device
    if (this.sentUpTo(file.key) !== null) {
      data.tree.discardTree()
      const isLate = entry.sessionID !== 0 && seen < lastSeqOf(data)
      const ack = this.#write(file, data, entry, change.refs)
      if (isLate) await this.#followLate(file, data, { ...entry, fileKey: file.key, seq: ack.seq, seen })
      return ack
    }
    const entries = await data.tree.withRepairs(
      entry,
      change.message,
      async () => ({
        start: await this.readSnapshot(file.key, data.record),
        changes: data.frames.map(({ message }) => message),
      }),
      (error) => this.parts.log('error', `${file.key}: the tree couldn't be checked`, error),
      lastSeqOf(data) - seen,
    )
    try {
      const ack = this.#write(file, data, entry, change.refs)
      for (const mending of entries.slice(1))
        this.#write(file, data, mending, decodeChangeAndBlobIds(mending.message, [], mending.decoded).refs)
      return ack
    } catch (error) {
      data.tree.discardTree()
      throw error
    }
  }

  async #followLate(file: PageFile, data: FileData, change: LateChange) {
    try {
      this.#writeMerged(file, data, await this.followLateChange(change, data, file))
    } catch (error) {
      // the change itself is saved, so the error is only logged
      this.parts.log('error', `${file.key}: what others did before a change wasn't looked at`, error)
    }
  }

  #write(
    file: PageFile,
    data: FileData,
    { decoded, ...batch }: JournalEntryInput,
    refs: Set<string>,
  ): Acknowledgement {
    const { storage, hlc } = this.parts
    const frame: JournalEntryRecord = {
      ...batch,
      seq: lastSeqOf(data) + 1,
      hlc: hlc.now(),
      schema: SCHEMA_SHA1,
    }
    const { seq, sessionID, batchSeq, kind, message } = frame
    // save the references to images first, or a cleanup could delete the images of this change
    const added = [...refs].filter((id) => !data.record.blobRefs.includes(id))
    if (added.length > 0) {
      const blobRefs = [...data.record.blobRefs, ...added].sort()
      writeRecord(storage, KEYS.file(file.key), { ...data.record, blobRefs })
      data.record.blobRefs = blobRefs
    }
    writeRecord(storage, KEYS.frame(file.key, seq), frame)
    data.frames.push(frame)
    this.changes.emit({ fileKey: file.key, seq, sessionID, batchSeq, kind, message, decoded })
    return { seq, hlc: frame.hlc }
  }

  #scheduleDateUpdate(file: PageFile) {
    const { workspace } = this.parts
    file.updatedAtTimer ??= setTimeout(() => {
      file.updatedAtTimer = undefined
      workspace.queue
        .run(async () => {
          if (workspace.files.has(file.key)) {
            await workspace.patchFile(file.key, { updatedAt: workspace.clock.now() })
          }
        })
        .catch(() => {})
    }, UPDATED_AT_DEBOUNCE_MS)
  }

  async close(fileKey: string, sessionID: number, owner: Owner): Promise<void> {
    const file = this.#files.get(fileKey)
    if (!file?.sessions.has(sessionID)) return
    await file.queue.run(() => this.#endSession(file, sessionID, owner))
    await flushToDisk(this.parts.storage)
  }

  #endSession(file: PageFile, sessionID: number, owner: Owner) {
    if (file.sessions.end(sessionID, owner)) this.#releaseLock(file)
  }

  async endSessionsOf(owner: Owner): Promise<void> {
    for (const file of this.#files.values()) {
      if (file.viewers.delete(owner) && !file.viewers.size) this.#stopSynchronising(file)
      for (const sessionID of file.sessions.sessionsOf(owner)) await this.close(file.key, sessionID, owner)
    }
  }

  changesAfter(fileKey: string, afterSeq: number): Promise<ChangesAfter> {
    return this.run(fileKey, (_, data) => {
      const headSeq = lastSeqOf(data)
      const changes = data.frames
        .filter((frame) => frame.seq > afterSeq)
        .map(({ seq, sessionID, batchSeq, kind, label, message }) => ({
          fileKey,
          seq,
          sessionID,
          batchSeq,
          kind,
          label,
          message,
        }))
      return { changes, headSeq, complete: afterSeq >= data.record.snapshotSeq && afterSeq <= headSeq }
    })
  }

  setUiState(fileKey: string, patch: Partial<FileUi>): Promise<void> {
    return this.run(fileKey, async (file, data) => {
      data.record.ui = mergeFileUi(data.record.ui, patch)
      await this.save(file, data)
    })
  }

  /** Saves the document of a new file. The workspace gets a record of the file afterwards. */
  async saveNewFile(fileKey: string, snapshot: Uint8Array, record: FileRecord): Promise<void> {
    const { storage } = this.parts
    writeMessage(storage, KEYS.snapshot(fileKey, record.snapshotSeq), snapshot)
    writeRecord(storage, KEYS.file(fileKey), record)
    await flushToDisk(storage)
  }

  /** Deletes a file's document, journal and versions, and forgets its state in this page. */
  async remove(fileKey: string): Promise<void> {
    const { storage } = this.parts
    const file = this.getOrCreateFile(fileKey)
    await file.queue.run(async () => {
      clearTimeout(file.updatedAtTimer)
      this.#stopSynchronising(file)
      file.sessions.clear()
      this.#releaseLock(file)
      for (const prefix of [KEYS.frames, KEYS.snapshots, KEYS.versions]) {
        for (const key of storage.keys(prefix(fileKey))) storage.remove(key)
      }
      storage.remove(KEYS.file(fileKey))
      await flushToDisk(storage)
    })
    this.#files.delete(fileKey)
  }

  /** Handles a value that another page has written. Returns true if it belongs to a file's document. */
  handleOtherPageWrite(storageKey: string, value: string | null): boolean {
    const frameOf = parseFileKey(storageKey, 'frame')
    const fileKey = frameOf ?? parseFileKey(storageKey, 'file')
    if (!fileKey) return false
    const file = this.#files.get(fileKey)
    // if this page edits or synchronises the file, the data on this page is the latest and must stay
    const isOurs = this.isOpen(fileKey)
    if (file && !isOurs) file.data = null
    const frame = frameOf && readJournalEntry(this.parts.storage, value)
    if (frame && !isOurs) {
      const { seq, sessionID, batchSeq, kind, message } = frame
      this.changes.emit({ fileKey, seq, sessionID, batchSeq, kind, message })
    }
    return true
  }

  dispose(): void {
    for (const file of this.#files.values()) {
      clearTimeout(file.updatedAtTimer)
      this.#stopSynchronising(file)
      file.lock?.release()
    }
  }
}
