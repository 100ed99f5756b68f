import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import {
  decodeMessage,
  RESERVED_SESSION_LIMIT,
  SCHEMA_BINARY,
  SCHEMA_SHA1,
  sessionIdFor,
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
import type { Journaled } from '../batches.ts'
import type { Clock, HlcClock } from '../clock.ts'
import { highestCounter, isRandomSession, randomSessionBlock, randomSessionId } from '../counters.ts'
import { isMissing, isMoved, readJsonOrNull, writeJsonInPlace } from '../disk/atomic.ts'
import { type FrameRecord, scanSegment } from '../disk/journal.ts'
import { readWhole } from '../disk/read.ts'
import type { SchemaRegistry } from '../disk/schemas.ts'
import { decodeWithSchemaBytes, type PackedSnapshot, readPackedSnapshot } from '../disk/snapshot-file.ts'
import type { Place } from '../disk/whereabouts.ts'
import type { Log } from '../log.ts'
import type { ChangesAfter, Owner } from '../server.ts'
import type { FromRoom, Kept, LateChange } from '../tree-keeper.ts'
import type { WorkspaceDirs } from '../workspace/local.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { invalid } from '../workspace/rules.ts'
import { FileActor, type Head } from './actor.ts'
import type { Compactor } from './compactor.ts'
import { loadHead } from './load.ts'
import type { Outdone } from './set-back.ts'
import { type FileState, type Generation, type SessionBlock, segmentName, segmentSeqOf } from './state.ts'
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
  place: Place
  compactor: Compactor
  log: Log
  timers: Timers
  /** The signed-in user's id. */
  editor?: () => string | null
}

/** Sessions whose last batch is remembered across restarts. */
const KEPT_SESSIONS = 64
/** Files closed last, which are likely to be asked for again: their heads stay loaded. */
const KEPT_CLOSED = 8
const MOST_IDLE_ROUNDS = 100

export const shuttingDown = () => new StoreError('shutting-down', t('The store is shutting down'))

/** Each file's document on disk: a snapshot, a journal after it, and who edits it. */
export class FileStore {
  readonly changes = new Emitter<Journaled>()
  closing = false
  /** Set by what folds journals: a file that opens with a long one is folded first. */
  foldOnOpen: { isLong(head: Head): boolean; fold(actor: FileActor): Promise<void> } | null = null
  /** A file was opened for editing that had to be converted from another schema. */
  whenOutdated: (actor: FileActor) => void = () => {}
  afterClose: (actor: FileActor) => void = () => {}
  /** A branch's next block of session numbers; the end isn't part of it. */
  nextSessionBlock: (fileKey: string) => Promise<{ start: number; end: number } | null> = async () => null
  /**
   * The last entry of a shared file's journal before anything that its room lacks; null for a file without a room. What
   * comes later is never folded away.
   */
  sentUpTo: (fileKey: string) => number | null = () => null
  /**
   * Whether a file's room certainly has no layers with the session numbers that come next. An older disk image can be restored
   * without a trace, and the file may have got its room after the image was made. So this is only known of files that were
   * created or in step with their room since the program started. In all others, sessions get random numbers.
   */
  isSessionCountCurrent: (fileKey: string) => boolean = () => true
  /** A shared file's journal ends before what its room has: the next changes get numbers that count as sent. */
  whenShort: (fileKey: string, lastSeq: number) => void = () => {}
  /** A version of a document that another one takes the place of while the file is loaded. */
  keepOutdone: (actor: FileActor, outdone: Outdone) => Promise<void> = async () => {}
  /** What has to follow such a change, in one go with it. */
  late: (change: LateChange, head: Head, actor: FileActor) => Promise<FromRoom[]> = async () => []
  #actors = new Map<string, FileActor>()
  /** The one closed longest ago first. */
  #closed = new Set<FileActor>()
  #background = new Set<Promise<unknown>>()

  constructor(readonly parts: FileStoreParts) {}

  get actors(): Iterable<FileActor> {
    return this.#actors.values()
  }

  actor(fileKey: string): FileActor {
    let actor = this.#actors.get(fileKey)
    if (!actor) {
      actor = new FileActor(fileKey, join(this.parts.dirs.files, fileKey))
      this.#actors.set(fileKey, actor)
    }
    return actor
  }

  /** Drops what is kept in memory; the next operation reads the disk. */
  forget(actor: FileActor): void {
    if (this.#actors.get(actor.key) === actor) this.#actors.delete(actor.key)
  }

  /** Runs a task with the file's head, after every earlier task on the file. */
  run<T>(actor: FileActor, task: (head: Head) => T | Promise<T>): Promise<T> {
    return actor.queue.run(async () => {
      const head = await this.#loaded(actor)
      try {
        return await task(head)
      } finally {
        head.fresh = null
      }
    })
  }

  /** As `run`, for a file of the workspace named by its key. */
  on<T>(fileKey: string, task: (head: Head, actor: FileActor) => T | Promise<T>): Promise<T> {
    this.parts.workspace.getMeta(fileKey)
    const actor = this.actor(fileKey)
    return this.run(actor, (head) => task(head, actor))
  }

  async #loaded(actor: FileActor): Promise<Head> {
    if (actor.head) return actor.head
    const { workspace, dirs, schemas, deviceOrdinal, log, hlc } = this.parts
    const isBranch = Boolean(workspace.files.get(actor.key)?.branch)
    const { key: fileKey, dir } = actor
    const afterBranches = () => this.#afterBranches(fileKey)
    const moved = await isMoved(join(dir, 'store.json'))
    const head = await loadHead({
      fileKey,
      dir,
      isMoved: moved,
      isShared: this.sentUpTo(fileKey) !== null,
      keepOutdone: (outdone) => this.keepOutdone(actor, outdone),
      tmpDir: dirs.tmp,
      schemas,
      deviceOrdinal,
      isBranch,
      afterBranches,
      log,
    })
    if (head.lastHlc) hlc.observe(head.lastHlc)
    if (moved) {
      // changes since the backup, or on the device with the original, already use the next numbers
      const { id } = this.parts.place
      head.state.sessions.block = { ...randomSessionBlock(), ...(id && { place: id }) }
    }
    if (head.lastSeq < (this.sentUpTo(fileKey) ?? 0)) this.whenShort(fileKey, head.lastSeq)
    if (head.unsaved) return head
    actor.head = head
    if (head.stateDirty) {
      // a repair that a full disk doesn't take is done again the next time; until then the file can be read
      await this.saveState(actor, head).catch((error) =>
        log('warn', `${actor.key}: the repaired state couldn't be saved`, error),
      )
    }
    return head
  }

  async #afterBranches(mainFileKey: string): Promise<number> {
    const { workspace, dirs } = this.parts
    let after = 1
    for (const { fileKey, branch } of workspace.files.values()) {
      if (branch?.mainFileKey !== mainFileKey) continue
      const state = await readJsonOrNull<Partial<FileState>>(join(dirs.files, fileKey, 'store.json'))
      after = Math.max(after, Number(state?.sessions?.blockEnd) || 1)
    }
    return after
  }

  async saveState(actor: FileActor, head: Head): Promise<void> {
    if (head.unsaved) throw head.unsaved
    const { state } = head
    state.sessions.lastBatchSeq = lastBatchesOf(head)
    state.blobRefs = [...head.refs].sort()
    await writeJsonInPlace(this.parts.dirs.tmp, join(actor.dir, 'store.json'), state)
    head.stateDirty = false
    head.refsUnsaved = false
  }

  /** The file's record tells when it was last edited. */
  dateEdit({ key }: FileActor): Promise<void> {
    const { workspace, clock } = this.parts
    return workspace.queue.run(async () => {
      if (workspace.files.has(key)) await workspace.patchFile(key, { updatedAt: clock.now() })
    })
  }

  async open(fileKey: string, options: OpenOptions, owner: Owner): Promise<OpenedFile> {
    if (this.closing) throw shuttingDown()
    const { workspace } = this.parts
    const meta = workspace.getMeta(fileKey)
    const mode = options.mode === 'edit' ? 'edit' : 'view'
    if (mode === 'edit' && workspace.isHidden(meta))
      throw new StoreError('trashed', t('This file is in Trash'))
    const actor = this.actor(fileKey)
    const open = (head: Head) => this.#open(actor, head, mode, owner, options)
    const { foldOnOpen } = this
    const opened = await this.run(actor, (head) => (foldOnOpen?.isLong(head) ? null : open(head)))
    if (opened) return opened
    await foldOnOpen?.fold(actor)
    return this.run(actor, open)
  }

  async #open(
    actor: FileActor,
    head: Head,
    mode: 'view' | 'edit',
    owner: Owner,
    { tabId, onDeflated }: OpenOptions,
  ): Promise<OpenedFile> {
    if (mode === 'edit') actor.sessions.requireFree()
    const packed = await this.#packedSnapshot(actor, head)
    const deflated = onDeflated && packed.deflated
    if (deflated) onDeflated(deflated)
    const snapshot = deflated ? new Uint8Array() : await packed.message()
    if (mode === 'view') return this.#opened(actor, head, 0, snapshot)
    const isCounted = this.isSessionCountCurrent(actor.key)
    const sessionID = isCounted ? await this.#nextSession(actor, head) : randomSessionId()
    actor.sessions.add(sessionID, owner, tabId)
    head.tree.begin(sessionID)
    try {
      const opened = await this.#opened(actor, head, sessionID, snapshot)
      const isOlder = (segment: string) => (head.segmentSchemas.get(segment) ?? SCHEMA_SHA1) !== SCHEMA_SHA1
      if (!packed.current || head.state.head.segments.some(isOlder)) this.whenOutdated(actor)
      return opened
    } catch (error) {
      // nobody learns of this session, so nobody could ever end it
      actor.sessions.end(sessionID, owner)
      throw error
    }
  }

  async #nextSession(actor: FileActor, head: Head): Promise<number> {
    const { sessions } = head.state
    const block = this.#blockOf(head)
    const isGiven = block !== undefined && block.next < block.end
    const ordinal = isGiven ? block.ordinal : this.parts.deviceOrdinal
    let n = isGiven ? block.next : Math.max(sessions.nextLocal, this.parts.place.countFrom)
    if (!isGiven && sessions.blockEnd !== undefined && n >= sessions.blockEnd) {
      if (this.parts.workspace.files.get(actor.key)?.branch) {
        const block = await this.nextSessionBlock(actor.key)
        if (!block) throw new StoreError('io', t('This branch has run out of session ids'))
        n = block.start
        sessions.blockEnd = block.end
      } else {
        // without its main file it counts on by itself, past all that it ever got from there
        const { start, changes } = await this.kept(actor, head)
        const highest = [start, ...changes].map((bytes) => highestCounter(decodeMessage(bytes), ordinal))
        n = 1 + Math.max(n - 1, ...highest)
        delete sessions.blockEnd
      }
    }
    if (n >= RESERVED_SESSION_LIMIT) throw outOfSessions()
    if (isGiven) block.next = n + 1
    if (ordinal === this.parts.deviceOrdinal) sessions.nextLocal = Math.max(sessions.nextLocal, n + 1)
    // save the counter before a layer uses it
    await this.saveState(actor, head)
    return sessionIdFor(ordinal, n)
  }

  /** The numbers that the service gave this computer for a file. */
  #blockOf({ state }: Head): SessionBlock | undefined {
    const { block } = state.sessions
    return (block?.place ?? '') === this.parts.place.id ? block : undefined
  }

  reserveSessionBlock(fileKey: string, size: number): Promise<number> {
    return this.on(fileKey, async (head, actor) => {
      const { nextLocal } = head.state.sessions
      const block = this.#blockOf(head)
      // the rest of a shared file's block stays the file's own
      const isOwn = block?.ordinal === this.parts.deviceOrdinal
      const start = isOwn ? Math.max(nextLocal, block.end) : nextLocal
      if (start + size >= RESERVED_SESSION_LIMIT) throw outOfSessions()
      head.state.sessions.nextLocal = start + size
      await this.saveState(actor, head)
      return start
    })
  }

  /** The last batch of each session that drew in a file, as far as they are remembered. */
  lastBatches(fileKey: string): Promise<Record<string, number>> {
    return this.on(fileKey, lastBatchesOf)
  }

  /** How many session numbers a shared file has left, and up to which this computer used its own. */
  numbersOf(fileKey: string): Promise<{ left: number; used: number }> {
    return this.on(fileKey, (head) => {
      const block = this.#blockOf(head)
      return { left: block ? block.end - block.next : 0, used: head.state.sessions.nextLocal - 1 }
    })
  }

  takeNumbers(fileKey: string, block: SessionBlock): Promise<void> {
    return this.on(fileKey, async (head, actor) => {
      // a session or a branch may have begun while the service was asked
      const next = Math.max(block.next, head.state.sessions.nextLocal)
      const { id } = this.parts.place
      head.state.sessions.block = { ...block, next, ...(id && { place: id }) }
      await this.saveState(actor, head)
    })
  }

  async #opened(actor: FileActor, head: Head, sessionID: number, snapshot: Uint8Array): Promise<OpenedFile> {
    const { snapshotSeq, derivedDataVersion = 0 } = head.state.head
    const frames = head.fresh?.frames ?? (await this.readFrames(actor, head, snapshotSeq))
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

  /** The head snapshot's message in the current schema. */
  async snapshot(actor: FileActor, head: Head): Promise<Uint8Array> {
    return (await this.#packedSnapshot(actor, head)).message()
  }

  async #packedSnapshot(actor: FileActor, head: Head): Promise<PackedSnapshot> {
    const { snapshot, sha1 } = head.state.head
    return head.fresh?.snapshot ?? readPackedSnapshot(join(actor.dir, snapshot), sha1)
  }

  /** The journal's frames after a number, their messages in the current schema. */
  async readFrames(actor: FileActor, head: Head, fromSeq: number): Promise<FrameRecord[]> {
    const frames: FrameRecord[] = []
    for (const { segment, last } of head.spans) {
      if (last <= fromSeq) continue
      const bytes = await this.#segment(actor, segment)
      const scan = scanSegment(bytes)
      const schemaSha1 = head.segmentSchemas.get(segment) ?? scan.header.schemaSha1
      const schema = schemaSha1 === SCHEMA_SHA1 ? null : await this.parts.schemas.get(schemaSha1)
      for (const frame of scan.frames) {
        if (frame.seq <= fromSeq) continue
        frames.push(schema ? frame.withMessage(decodeWithSchemaBytes(schema, frame.message)) : frame)
      }
    }
    return frames
  }

  /** The oldest document that is kept, and every change since. */
  async kept(actor: FileActor, head: Head): Promise<Kept> {
    const { previous, ...current } = head.state.head
    const readFrom = async ({ snapshot, sha1, snapshotSeq }: Generation): Promise<Kept> => {
      const packed = await readPackedSnapshot(join(actor.dir, snapshot), sha1)
      const frames = await this.readFrames(actor, head, snapshotSeq)
      return { start: await packed.message(), changes: frames.map(({ message }) => message) }
    }
    return (previous && (await readFrom(previous).catch(() => null))) || readFrom(current)
  }

  async #segment(actor: FileActor, segment: string): Promise<Uint8Array> {
    try {
      return await readWhole(join(actor.dir, segment))
    } catch (error) {
      if (isMissing(error)) throw new StoreError('io', `journal segment ${segment} is missing`)
      throw error
    }
  }

  async reattach(
    fileKey: string,
    sessionID: number,
    lastAcked: number,
    owner: Owner,
  ): Promise<{ headSeq: number }> {
    if (this.closing) throw shuttingDown()
    return this.on(fileKey, (head, actor) => {
      const { deviceOrdinal, n } = splitSessionId(Number(sessionID))
      const { nextLocal, block } = head.state.sessions
      // random numbers aren't counted
      const isKnown = n < Math.max(nextLocal, block?.next ?? 0) || isRandomSession(sessionID)
      if (!(deviceOrdinal >= 1 && n >= 1 && isKnown)) {
        throw invalid(`session ${sessionID} was never opened for this file`)
      }
      actor.sessions.requireFree(sessionID)
      actor.sessions.add(sessionID, owner)
      const acked = Number(lastAcked) || 0
      if (head.ledger.lastOf(sessionID) < acked) {
        const lacks = `session ${sessionID} acked batch ${acked} the journal lacks`
        this.parts.log('warn', `${fileKey}: ${lacks}`)
        head.ledger.raise(sessionID, acked)
      }
      return { headSeq: head.lastSeq }
    })
  }

  async close(fileKey: string, sessionID: number, owner: Owner): Promise<void> {
    const actor = this.#actors.get(fileKey)
    if (!actor?.sessions.has(sessionID)) return
    await this.run(actor, async (head) => {
      if (!actor.sessions.end(sessionID, owner)) return
      // whoever edited was told
      head.recovery = null
      await head.writer?.sync()
      if (head.stateDirty) await this.saveState(actor, head)
    })
    if (actor.sessions.size > 0) return
    this.afterClose(actor)
    this.#closed.delete(actor)
    this.#closed.add(actor)
    for (const old of [...this.#closed].slice(0, -KEPT_CLOSED)) {
      this.#closed.delete(old)
      this.track(`${old.key}: unloading failed`, this.#unload(old))
    }
  }

  /** Frees a closed file's memory and its journal's descriptor, unless it is in use again. */
  #unload(actor: FileActor): Promise<void> {
    return actor.queue.run(async () => {
      const { head } = actor
      if (!head || actor.sessions.size > 0 || actor.folding) return
      const { writer } = head
      await writer?.sync()
      head.writer = null
      await writer?.close()
      if (head.stateDirty) await this.saveState(actor, head)
      actor.head = null
    })
  }

  async endSessionsOf(owner: Owner): Promise<void> {
    const ended = [...this.#actors.values()].flatMap((actor) =>
      actor.sessions.of(owner).map((sessionID) => this.close(actor.key, sessionID, owner)),
    )
    await Promise.all(ended)
  }

  changesAfter(fileKey: string, fromSeq: number): Promise<ChangesAfter> {
    return this.on(fileKey, async (head, actor) => {
      const headSeq = head.lastSeq
      // the index reaches back to the previous generation
      const first = head.spans[0]?.first ?? headSeq + 1
      const complete = fromSeq <= headSeq && fromSeq + 1 >= first
      if (fromSeq >= headSeq) return { changes: [], complete, headSeq }
      const frames = await this.readFrames(actor, head, fromSeq)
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
   * Whether the journal holds changes after a number that no room sent. Of a file that isn't loaded only the journal's
   * end is read.
   */
  async hasOwnAfter(fileKey: string, fromSeq: number): Promise<boolean> {
    const isOwn = ({ kind, seq }: { kind: string; seq: number }) => kind !== 'remote' && seq > fromSeq
    const { dir, head } = this.actor(fileKey)
    if (head) return (await this.changesAfter(fileKey, fromSeq)).changes.some(isOwn)
    const bases = (await readdir(dir)).flatMap((name) => segmentSeqOf(name) ?? []).sort((a, b) => b - a)
    for (const base of bases) {
      const { frames } = scanSegment(await readWhole(join(dir, segmentName(base))), undefined, false)
      if (frames.some(isOwn)) return true
      if (base <= fromSeq + 1) return false
    }
    return false
  }

  /** The changes after a number as far back as they are kept: the first may be a later one than asked. */
  async backlog(fileKey: string, fromSeq: number): Promise<FileChange[]> {
    return (await this.changesAfter(fileKey, fromSeq)).changes
  }

  /** Everything acknowledged before the call is on disk when this resolves. */
  async flush(fileKey: string): Promise<void> {
    this.parts.workspace.getMeta(fileKey)
    const actor = this.#actors.get(fileKey)
    if (!actor) return
    await actor.queue.run(async () => {
      const { head } = actor
      await head?.writer?.sync()
      if (head?.stateDirty) await this.saveState(actor, head)
    })
  }

  headSeqOf(fileKey: string): Promise<number> {
    return this.on(fileKey, (head) => head.lastSeq)
  }

  openFiles(): { fileKey: string; sessions: number }[] {
    return [...this.#actors.values()]
      .filter((actor) => actor.head)
      .map(({ key, sessions }) => ({ fileKey: key, sessions: sessions.size }))
  }

  setDeviceOrdinal(ordinal: number): void {
    this.parts.deviceOrdinal = ordinal
    this.parts.place = { ...this.parts.place, countFrom: 1 }
  }

  /** Work that nobody waits for, except a shutdown. */
  track(label: string, work: Promise<unknown>): void {
    const tracked = work
      .catch((error) => this.parts.log('error', label, error))
      .finally(() => this.#background.delete(tracked))
    this.#background.add(tracked)
  }

  /** Resolves when no file has anything left to do. */
  async idle(): Promise<void> {
    for (let round = 0; round < MOST_IDLE_ROUNDS; round++) {
      await Promise.all(this.#background)
      for (const actor of this.#actors.values()) {
        await actor.queue.idle()
        await Promise.resolve(actor.folding).catch(() => {})
      }
      const busy = [...this.#actors.values()].some((actor) => actor.queue.busy || actor.folding)
      if (this.#background.size === 0 && !busy) return
    }
  }
}

export const lastBatchesOf = ({ ledger }: Head): Record<string, number> =>
  Object.fromEntries(ledger.lastBatches().slice(-KEPT_SESSIONS))

const outOfSessions = () => new StoreError('io', t('This file has run out of session ids'))
