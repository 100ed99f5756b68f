import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import {
  composeSessionId,
  decodeMessage,
  RESERVED_SESSION_LIMIT,
  SCHEMA_BINARY,
  SCHEMA_SHA1,
  splitSessionId,
} from '../../shared/schema/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import {
  type FileChange,
  type FileUi,
  type OpenedFile,
  type OpenOptions,
  StoreError,
} from '../../shared/store/index.ts'
import type { JournaledChange } from '../batches.ts'
import type { Clock, HlcClock } from '../clock.ts'
import {
  isMissing,
  readJsonOrNull,
  wasCopiedOrRestored,
  writeJsonWithIdentity,
} from '../disk/atomic-files.ts'
import { type FrameRecord, parseSegment } from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import type { SchemaRegistry } from '../disk/schemas.ts'
import { convertToCurrentSchema, type PackedSnapshot, readPackedSnapshot } from '../disk/snapshot-file.ts'
import type { WorkspaceLocation } from '../disk/workspace-location.ts'
import type { Log } from '../log.ts'
import type { ChangesAfter, Owner } from '../server.ts'
import {
  createRandomSessionBlock,
  highestSessionNumber,
  isRandomSession,
  randomSessionId,
} from '../session-numbers.ts'
import type { KeptHistory, LateChange, MergedChange } from '../tree-keeper.ts'
import type { WorkspaceDirs } from '../workspace/load-from-disk.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { invalidInputError } from '../workspace/rules.ts'
import type { Compactor } from './compactor.ts'
import {
  type FileState,
  type SessionBlock,
  type SnapshotAndJournal,
  segmentName,
  segmentSeqOf,
} from './file-state.ts'
import { loadDocument } from './load-file.ts'
import { FileInMemory, type LoadedDocument } from './loaded-file.ts'
import type { ReplacedDocument } from './restored-backup.ts'
import { readUndoHistory } from './undo-file.ts'

export interface Timers {
  setTimeout(run: () => void, ms: number): unknown
  clearTimeout(timer: unknown): void
}

export interface FileStoreParts {
  dirs: WorkspaceDirs
  workspace: WorkspaceModel
  schemas: SchemaRegistry
  hlc: HlcClock
  clock: Clock
  deviceOrdinal: number
  place: WorkspaceLocation
  compactor: Compactor
  log: Log
  timers: Timers
  /** The signed-in user's id. */
  editor?: () => string | null
}

/** Maximum number of edit sessions per file for which the number of the last change is saved. */
const MAX_SAVED_SESSIONS = 64
/** How many recently closed files stay loaded, because they are likely to be opened again. */
const MAX_LOADED_CLOSED_FILES = 8
const MOST_IDLE_ROUNDS = 100

export const shuttingDownError = () => new StoreError('shutting-down', t('The store is shutting down'))

/**
 * Manages the documents of all files on disk. Each document has a snapshot, a journal with the changes made after it,
 * and the editors that have it open.
 */
export class FileStore {
  /** Emits each change that was appended to a journal. */
  readonly journaledChanges = new Emitter<JournaledChange>()
  isShuttingDown = false
  /** Merges a long journal into a new snapshot before the file is opened. */
  compactOnOpen: { isLong(head: LoadedDocument): boolean; fold(actor: FileInMemory): Promise<void> } | null =
    null
  /** Called when a file with an older schema was opened for editing. Its document had to be converted for that. */
  onOutdatedOpened: (actor: FileInMemory) => void = () => {}
  onClosed: (actor: FileInMemory) => void = () => {}
  /** Reserves more session numbers for a branch: from `start` up to, but not including, `end`. */
  reserveBranchSessions: (fileKey: string) => Promise<{ start: number; end: number } | null> = async () =>
    null
  /**
   * Returns the number of the last journal entry that was sent to the cloud service, or null for a file that isn't
   * shared. Later entries stay in the journal until they are sent too.
   */
  lastSentSeqOf: (fileKey: string) => number | null = () => null
  /**
   * Whether a file's next session numbers are certainly unused at the cloud service. If an older disk image was
   * restored, the service may already have layers with these numbers, and nothing on the disk shows it. So only files
   * that were created or synchronised since the application started are certain. In all others, edit sessions get
   * random numbers.
   */
  areNextSessionsUnused: (fileKey: string) => boolean = () => true
  /**
   * Called if the journal of a shared file has lost entries that were already sent to the cloud service. New changes
   * would get the numbers of the lost ones, and would count as sent.
   */
  onJournalTooShort: (fileKey: string, lastSeq: number) => void = () => {}
  /** Saves a document as a version before a restored backup replaces it. Called while the file is being loaded. */
  saveReplacedDocument: (actor: FileInMemory, outdone: ReplacedDocument) => Promise<void> = async () => {}
  /**
   * Returns corrections for a change by an editor that hadn't received the latest journal entries. They are added to
   * the journal after the change.
   */
  correctionsForLateChange: (
    change: LateChange,
    head: LoadedDocument,
    actor: FileInMemory,
  ) => Promise<MergedChange[]> = async () => []
  #filesByKey = new Map<string, FileInMemory>()
  /** Closed files that are still loaded, in the order in which they were closed. */
  #closed = new Set<FileInMemory>()
  #backgroundTasks = new Set<Promise<unknown>>()

  constructor(readonly parts: FileStoreParts) {}

  get filesInMemory(): Iterable<FileInMemory> {
    return this.#filesByKey.values()
  }

  getOrCreateFile(fileKey: string): FileInMemory {
    let actor = this.#filesByKey.get(fileKey)
    if (!actor) {
      actor = new FileInMemory(fileKey, join(this.parts.dirs.files, fileKey))
      this.#filesByKey.set(fileKey, actor)
    }
    return actor
  }

  /** Removes a file from memory. The next operation loads it again. */
  removeFromMemory(actor: FileInMemory): void {
    if (this.#filesByKey.get(actor.key) === actor) this.#filesByKey.delete(actor.key)
  }

  /** Runs a task with the loaded state of a file, after all earlier tasks for that file. */
  run<T>(actor: FileInMemory, task: (head: LoadedDocument) => T | Promise<T>): Promise<T> {
    return actor.queue.run(async () => {
      const head = await this.#loadedDocument(actor)
      try {
        return await task(head)
      } finally {
        head.dataJustRead = null
      }
    })
  }

  /** Like `run`, but finds the file by its key. Throws if the workspace has no such file. */
  on<T>(fileKey: string, task: (head: LoadedDocument, actor: FileInMemory) => T | Promise<T>): Promise<T> {
    this.parts.workspace.getMeta(fileKey)
    const actor = this.getOrCreateFile(fileKey)
    return this.run(actor, (head) => task(head, actor))
  }

  async #loadedDocument(actor: FileInMemory): Promise<LoadedDocument> {
    if (actor.head) return actor.head
    const { workspace, dirs, schemas, deviceOrdinal, log, hlc } = this.parts
    const isBranch = Boolean(workspace.files.get(actor.key)?.branch)
    const { key: fileKey, dir } = actor
    const afterBranches = () => this.#sessionsAfterBranches(fileKey)
    const moved = await wasCopiedOrRestored(join(dir, 'store.json'))
    const head = await loadDocument({
      fileKey,
      dir,
      isMoved: moved,
      isShared: this.lastSentSeqOf(fileKey) !== null,
      saveReplacedDocument: (outdone) => this.saveReplacedDocument(actor, outdone),
      tmpDir: dirs.tmp,
      schemas,
      deviceOrdinal,
      isBranch,
      sessionsAfterBranches: afterBranches,
      log,
    })
    if (head.lastClockStamp) hlc.observe(head.lastClockStamp)
    if (moved) {
      // The next session numbers may already be in use: by changes made after the backup, or in the original from which
      // the folder was copied. So random numbers are used instead.
      const { id } = this.parts.place
      head.state.sessions.block = { ...createRandomSessionBlock(), ...(id && { place: id }) }
    }
    if (head.lastSeq < (this.lastSentSeqOf(fileKey) ?? 0)) this.onJournalTooShort(fileKey, head.lastSeq)
    if (head.saveError) return head
    actor.head = head
    if (head.hasUnsavedState) {
      // If the disk is full, the repaired state can't be saved. The file still opens, and is repaired again the next
      // time.
      await this.saveState(actor, head).catch((error) =>
        log('warn', `${actor.key}: the repaired state couldn't be saved`, error),
      )
    }
    return head
  }

  /** Returns the first session number that isn't reserved for a branch of the file. */
  async #sessionsAfterBranches(mainFileKey: string): Promise<number> {
    const { workspace, dirs } = this.parts
    let after = 1
    for (const { fileKey, branch } of workspace.files.values()) {
      if (branch?.mainFileKey !== mainFileKey) continue
      const state = await readJsonOrNull<Partial<FileState>>(join(dirs.files, fileKey, 'store.json'))
      after = Math.max(after, Number(state?.sessions?.blockEnd) || 1)
    }
    return after
  }

  async saveState(actor: FileInMemory, head: LoadedDocument): Promise<void> {
    if (head.saveError) throw head.saveError
    const { state } = head
    state.sessions.lastBatchSeq = lastBatchOfSessions(head)
    state.blobRefs = [...head.refs].sort()
    await writeJsonWithIdentity(this.parts.dirs.tmp, join(actor.dir, 'store.json'), state)
    head.hasUnsavedState = false
    head.hasUnsavedMediaIds = false
  }

  /** Stores the current time as the file's last edit. */
  saveEditTime({ key }: FileInMemory): Promise<void> {
    const { workspace, clock } = this.parts
    return workspace.queue.run(async () => {
      if (workspace.files.has(key)) await workspace.patchFile(key, { updatedAt: clock.now() })
    })
  }

  async open(fileKey: string, options: OpenOptions, owner: Owner): Promise<OpenedFile> {
    if (this.isShuttingDown) throw shuttingDownError()
    const { workspace } = this.parts
    const meta = workspace.getMeta(fileKey)
    const mode = options.mode === 'edit' ? 'edit' : 'view'
    if (mode === 'edit' && workspace.isInTrash(meta))
      throw new StoreError('trashed', t('This file is in Trash'))
    const actor = this.getOrCreateFile(fileKey)
    const open = (head: LoadedDocument) => this.#open(actor, head, mode, owner, options)
    const { compactOnOpen } = this
    const opened = await this.run(actor, (head) => (compactOnOpen?.isLong(head) ? null : open(head)))
    if (opened) return opened
    await compactOnOpen?.fold(actor)
    return this.run(actor, open)
  }

  async #open(
    actor: FileInMemory,
    head: LoadedDocument,
    mode: 'view' | 'edit',
    owner: Owner,
    { tabId, onDeflated }: OpenOptions,
  ): Promise<OpenedFile> {
    if (mode === 'edit') actor.sessions.requireNoOtherSession()
    const packed = await this.#readPacked(actor, head)
    const deflated = onDeflated && packed.deflated
    if (deflated) onDeflated(deflated)
    const snapshot = deflated ? new Uint8Array() : await packed.message()
    if (mode === 'view') return this.#describeOpened(actor, head, 0, snapshot)
    const isCounted = this.areNextSessionsUnused(actor.key)
    const sessionID = isCounted ? await this.#takeSessionId(actor, head) : randomSessionId()
    actor.sessions.add(sessionID, owner, tabId)
    head.treeKeeper.sessionStarted(sessionID)
    try {
      const opened = await this.#describeOpened(actor, head, sessionID, snapshot)
      const isOlder = (segment: string) => (head.segmentSchemas.get(segment) ?? SCHEMA_SHA1) !== SCHEMA_SHA1
      if (!packed.hasCurrentSchema || head.state.head.segments.some(isOlder)) this.onOutdatedOpened(actor)
      return opened
    } catch (error) {
      // End the session here. The editor never receives its id, so it couldn't end the session itself.
      actor.sessions.end(sessionID, owner)
      throw error
    }
  }

  /** Returns the id for a new edit session. New layers get ids that contain it, so it must not be used twice. */
  async #takeSessionId(actor: FileInMemory, head: LoadedDocument): Promise<number> {
    const { sessions } = head.state
    const block = this.#reservedSessionsOf(head)
    const isGiven = block !== undefined && block.next < block.end
    const ordinal = isGiven ? block.ordinal : this.parts.deviceOrdinal
    let n = isGiven ? block.next : Math.max(sessions.nextLocal, this.parts.place.countFrom)
    if (!isGiven && sessions.blockEnd !== undefined && n >= sessions.blockEnd) {
      if (this.parts.workspace.files.get(actor.key)?.branch) {
        const block = await this.reserveBranchSessions(actor.key)
        if (!block) throw new StoreError('io', t('This branch has run out of session ids'))
        n = block.start
        sessions.blockEnd = block.end
      } else {
        // The file used to be a branch, but is now separate, because its main file is gone. It continues after the
        // highest session number that it has used.
        const { start, changes } = await this.readKeptHistory(actor, head)
        const highest = [start, ...changes].map((bytes) =>
          highestSessionNumber(decodeMessage(bytes), ordinal),
        )
        n = 1 + Math.max(n - 1, ...highest)
        delete sessions.blockEnd
      }
    }
    if (n >= RESERVED_SESSION_LIMIT) throw outOfSessionsError()
    if (isGiven) block.next = n + 1
    if (ordinal === this.parts.deviceOrdinal) sessions.nextLocal = Math.max(sessions.nextLocal, n + 1)
    // Save the counter before any layer uses the number. Otherwise, a crash could cause the number to be used twice.
    await this.saveState(actor, head)
    return composeSessionId(ordinal, n)
  }

  /** Returns the session numbers that the cloud service has reserved for this device in a file. */
  #reservedSessionsOf({ state }: LoadedDocument): SessionBlock | undefined {
    const { block } = state.sessions
    return (block?.place ?? '') === this.parts.place.id ? block : undefined
  }

  /** Reserves session numbers for a branch, and returns the first one. */
  reserveSessionNumbers(fileKey: string, count: number): Promise<number> {
    return this.on(fileKey, async (head, actor) => {
      const { nextLocal } = head.state.sessions
      const block = this.#reservedSessionsOf(head)
      // Numbers that the cloud service has reserved for the file itself are skipped, because the file still needs them.
      const isOwn = block?.ordinal === this.parts.deviceOrdinal
      const start = isOwn ? Math.max(nextLocal, block.end) : nextLocal
      if (start + count >= RESERVED_SESSION_LIMIT) throw outOfSessionsError()
      head.state.sessions.nextLocal = start + count
      await this.saveState(actor, head)
      return start
    })
  }

  /** Returns the number of the last change in each of the recent edit sessions of a file. */
  lastBatches(fileKey: string): Promise<Record<string, number>> {
    return this.on(fileKey, lastBatchOfSessions)
  }

  /**
   * Returns how many reserved session numbers a shared file has left, and the highest number that this device has used.
   */
  countSessionNumbers(fileKey: string): Promise<{ left: number; used: number }> {
    return this.on(fileKey, (head) => {
      const block = this.#reservedSessionsOf(head)
      return { left: block ? block.end - block.next : 0, used: head.state.sessions.nextLocal - 1 }
    })
  }

  /** Saves session numbers that the cloud service has reserved for a file. */
  saveSessionBlock(fileKey: string, block: SessionBlock): Promise<void> {
    return this.on(fileKey, async (head, actor) => {
      // Skip numbers that an edit session or a branch has taken while the request was in progress.
      const next = Math.max(block.next, head.state.sessions.nextLocal)
      const { id } = this.parts.place
      head.state.sessions.block = { ...block, next, ...(id && { place: id }) }
      await this.saveState(actor, head)
    })
  }

  async #describeOpened(
    actor: FileInMemory,
    head: LoadedDocument,
    sessionID: number,
    snapshot: Uint8Array,
  ): Promise<OpenedFile> {
    const { snapshotSeq, derivedDataVersion = 0 } = head.state.head
    const frames = head.dataJustRead?.frames ?? (await this.readFrames(actor, head, snapshotSeq))
    const opened: OpenedFile = {
      meta: structuredClone(this.parts.workspace.getMeta(actor.key)),
      mode: sessionID ? 'edit' : 'view',
      sessionID,
      schema: SCHEMA_BINARY.slice(),
      snapshot,
      snapshotSeq,
      derivedDataVersion,
      journal: frames,
      headSeq: head.lastSeq,
      ui: await readJsonOrNull<FileUi>(join(actor.dir, 'ui.json')),
      recovery: head.recovery,
    }
    if (sessionID) {
      const history = await readUndoHistory(actor.dir)
      if (history?.headSeq === head.lastSeq) opened.undoHistory = history.bytes
    }
    return opened
  }

  /** Returns the document of the current snapshot, converted to the current schema. */
  async snapshot(actor: FileInMemory, head: LoadedDocument): Promise<Uint8Array> {
    return (await this.#readPacked(actor, head)).message()
  }

  async #readPacked(actor: FileInMemory, head: LoadedDocument): Promise<PackedSnapshot> {
    const { snapshot, sha1 } = head.state.head
    return head.dataJustRead?.snapshot ?? readPackedSnapshot(join(actor.dir, snapshot), sha1)
  }

  /** Returns the changes in the journal after a number, converted to the current schema. */
  async readFrames(actor: FileInMemory, head: LoadedDocument, afterSeq: number): Promise<FrameRecord[]> {
    const frames: FrameRecord[] = []
    for (const { segment, last } of head.segmentRanges) {
      if (last <= afterSeq) continue
      const bytes = await this.#segment(actor, segment)
      const scan = parseSegment(bytes)
      const schemaSha1 = head.segmentSchemas.get(segment) ?? scan.header.schemaSha1
      const schema = schemaSha1 === SCHEMA_SHA1 ? null : await this.parts.schemas.get(schemaSha1)
      for (const frame of scan.frames) {
        if (frame.seq <= afterSeq) continue
        frames.push(schema ? frame.withMessage(convertToCurrentSchema(schema, frame.message)) : frame)
      }
    }
    return frames
  }

  /** Returns the oldest document that is still stored, and all changes since then. */
  async readKeptHistory(actor: FileInMemory, head: LoadedDocument): Promise<KeptHistory> {
    const { previous, ...current } = head.state.head
    const readFrom = async ({ snapshot, sha1, snapshotSeq }: SnapshotAndJournal): Promise<KeptHistory> => {
      const packed = await readPackedSnapshot(join(actor.dir, snapshot), sha1)
      const frames = await this.readFrames(actor, head, snapshotSeq)
      return { start: await packed.message(), changes: frames.map(({ message }) => message) }
    }
    return (previous && (await readFrom(previous).catch(() => null))) || readFrom(current)
  }

  async #segment(actor: FileInMemory, segment: string): Promise<Uint8Array> {
    try {
      return await readFileBytes(join(actor.dir, segment))
    } catch (error) {
      if (isMissing(error)) throw new StoreError('io', `journal segment ${segment} is missing`)
      throw error
    }
  }

  /** Continues an edit session after its page has lost the connection to the store. */
  async reattach(
    fileKey: string,
    sessionID: number,
    lastAcked: number,
    owner: Owner,
  ): Promise<{ headSeq: number }> {
    if (this.isShuttingDown) throw shuttingDownError()
    return this.on(fileKey, (head, actor) => {
      const { deviceOrdinal, n } = splitSessionId(Number(sessionID))
      const { nextLocal, block } = head.state.sessions
      // A valid session number is either below one of the counters or random. Random numbers don't advance the
      // counters.
      const isKnown = n < Math.max(nextLocal, block?.next ?? 0) || isRandomSession(sessionID)
      if (!(deviceOrdinal >= 1 && n >= 1 && isKnown)) {
        throw invalidInputError(`session ${sessionID} was never opened for this file`)
      }
      actor.sessions.requireNoOtherSession(sessionID)
      actor.sessions.add(sessionID, owner)
      const acked = Number(lastAcked) || 0
      if (head.savedBatches.lastBatchOf(sessionID) < acked) {
        const lacks = `session ${sessionID} acked batch ${acked} the journal lacks`
        this.parts.log('warn', `${fileKey}: ${lacks}`)
        head.savedBatches.markSavedUpTo(sessionID, acked)
      }
      return { headSeq: head.lastSeq }
    })
  }

  async close(fileKey: string, sessionID: number, owner: Owner): Promise<void> {
    const actor = this.#filesByKey.get(fileKey)
    if (!actor?.sessions.has(sessionID)) return
    await this.run(actor, async (head) => {
      if (!actor.sessions.end(sessionID, owner)) return
      // The editor has already shown the user which data was lost, so the report is no longer needed.
      head.recovery = null
      await head.writer?.sync()
      if (head.hasUnsavedState) await this.saveState(actor, head)
    })
    if (actor.sessions.size > 0) return
    this.onClosed(actor)
    this.#closed.delete(actor)
    this.#closed.add(actor)
    for (const old of [...this.#closed].slice(0, -MAX_LOADED_CLOSED_FILES)) {
      this.#closed.delete(old)
      this.runInBackground(`${old.key}: unloading failed`, this.#unload(old))
    }
  }

  /** Frees the memory of a closed file and closes its journal, unless the file is in use again. */
  #unload(actor: FileInMemory): Promise<void> {
    return actor.queue.run(async () => {
      const { head } = actor
      if (!head || actor.sessions.size > 0 || actor.compaction) return
      const { writer } = head
      await writer?.sync()
      head.writer = null
      await writer?.close()
      if (head.hasUnsavedState) await this.saveState(actor, head)
      actor.head = null
    })
  }

  async endSessionsOf(owner: Owner): Promise<void> {
    const ended = [...this.#filesByKey.values()].flatMap((actor) =>
      actor.sessions.sessionsOf(owner).map((sessionID) => this.close(actor.key, sessionID, owner)),
    )
    await Promise.all(ended)
  }

  /** Returns the journal's changes after a number. `complete` is false if some of them aren't stored any more. */
  changesAfter(fileKey: string, afterSeq: number): Promise<ChangesAfter> {
    return this.on(fileKey, async (head, actor) => {
      const headSeq = head.lastSeq
      // `segmentRanges` also covers the changes between the previous and the current snapshot.
      const first = head.segmentRanges[0]?.first ?? headSeq + 1
      const complete = afterSeq <= headSeq && afterSeq + 1 >= first
      if (afterSeq >= headSeq) return { changes: [], complete, headSeq }
      const frames = await this.readFrames(actor, head, afterSeq)
      const changes = frames.map(({ seq, sessionID, batchSeq, kind, label, message }) => ({
        fileKey,
        seq,
        sessionID,
        batchSeq,
        kind,
        label,
        message,
      }))
      return { changes, complete, headSeq }
    })
  }

  /**
   * Whether the journal contains changes after a number that didn't come from the cloud service. If the file isn't
   * loaded, only the end of the journal is read.
   */
  async hasOwnChangesAfter(fileKey: string, afterSeq: number): Promise<boolean> {
    const isOwn = ({ kind, seq }: { kind: string; seq: number }) => kind !== 'remote' && seq > afterSeq
    const { dir, head } = this.getOrCreateFile(fileKey)
    if (head) return (await this.changesAfter(fileKey, afterSeq)).changes.some(isOwn)
    const bases = (await readdir(dir)).flatMap((name) => segmentSeqOf(name) ?? []).sort((a, b) => b - a)
    for (const base of bases) {
      const { frames } = parseSegment(await readFileBytes(join(dir, segmentName(base))), undefined, false)
      if (frames.some(isOwn)) return true
      if (base <= afterSeq + 1) return false
    }
    return false
  }

  /**
   * Returns the changes after the number `fromSeq`. The oldest of them may be missing, if they are no longer stored.
   */
  async storedChangesAfter(fileKey: string, fromSeq: number): Promise<FileChange[]> {
    return (await this.changesAfter(fileKey, fromSeq)).changes
  }

  /** Resolves when all changes acknowledged so far are on disk. */
  async flush(fileKey: string): Promise<void> {
    this.parts.workspace.getMeta(fileKey)
    const actor = this.#filesByKey.get(fileKey)
    if (!actor) return
    await actor.queue.run(async () => {
      const { head } = actor
      await head?.writer?.sync()
      if (head?.hasUnsavedState) await this.saveState(actor, head)
    })
  }

  lastSeqOf(fileKey: string): Promise<number> {
    return this.on(fileKey, (head) => head.lastSeq)
  }

  listLoadedFiles(): { fileKey: string; sessions: number }[] {
    return [...this.#filesByKey.values()]
      .filter((actor) => actor.head)
      .map(({ key, sessions }) => ({ fileKey: key, sessions: sessions.size }))
  }

  setDeviceOrdinal(ordinal: number): void {
    this.parts.deviceOrdinal = ordinal
    this.parts.place = { ...this.parts.place, countFrom: 1 }
  }

  /** Runs a task in the background and logs its errors. Only a shutdown waits for it. */
  runInBackground(label: string, work: Promise<unknown>): void {
    const tracked = work
      .catch((error) => this.parts.log('error', label, error))
      .finally(() => this.#backgroundTasks.delete(tracked))
    this.#backgroundTasks.add(tracked)
  }

  /** Resolves when no file has any pending work. */
  async waitUntilIdle(): Promise<void> {
    for (let round = 0; round < MOST_IDLE_ROUNDS; round++) {
      await Promise.all(this.#backgroundTasks)
      for (const actor of this.#filesByKey.values()) {
        await actor.queue.idle()
        await Promise.resolve(actor.compaction).catch(() => {})
      }
      const busy = [...this.#filesByKey.values()].some((actor) => actor.queue.busy || actor.compaction)
      if (this.#backgroundTasks.size === 0 && !busy) return
    }
  }
}

export const lastBatchOfSessions = ({ savedBatches }: LoadedDocument): Record<string, number> =>
  Object.fromEntries(savedBatches.lastBatchNumbers().slice(-MAX_SAVED_SESSIONS))

const outOfSessionsError = () => new StoreError('io', t('This file has run out of session ids'))
