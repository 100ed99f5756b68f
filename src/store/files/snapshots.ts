import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { NodeTable } from '../../shared/document/index.ts'
import { minOf } from '../../shared/min-max.ts'
import { decodeMessage, type Message } from '../../shared/schema/index.ts'
import {
  type SnapshotAnswer,
  type SnapshotSave,
  StoreError,
  type VersionRecord,
} from '../../shared/store/index.ts'
import { checkSnapshotSave, messagesOf } from '../batches.ts'
import { atomicWrite } from '../disk/atomic-files.ts'
import { readPackedSnapshot } from '../disk/snapshot-file.ts'
import type { Owner } from '../server.ts'
import type { NewVersion } from '../versions.ts'
import type { CompactionResult } from './compact-journal.ts'
import {
  createSnapshotRecord,
  earlierSnapshotsOf,
  segmentSeqOf,
  snapshotBefore,
  snapshotName,
  snapshotSeqOf,
} from './file-state.ts'
import { type FileStore, lastBatchOfSessions, shuttingDownError } from './file-store.ts'
import type { FileInMemory, LoadedDocument } from './loaded-file.ts'
import { readUndoHistory } from './undo-file.ts'

const MB = 1024 * 1024
/** Journals longer than this are compacted before their file opens. */
const COMPACT_ON_OPEN_BYTES = 32 * MB
/** Journals longer than this are compacted when their file is closed. */
const COMPACT_ON_CLOSE_BYTES = 1 * MB
/** A journal is compacted during editing if its latest segment file is longer than this. */
const COMPACT_SEGMENT_BYTES = 16 * MB
/** A journal is compacted during editing if its latest segment file contains more changes than this. */
const COMPACT_SEGMENT_FRAMES = 20_000
/** Minimum time between two compactions during editing or on closing, in ms. */
const COMPACT_MIN_INTERVAL_MS = 60_000

/**
 * Time between automatic versions of a file that is being edited, in ms. `cloud/files/snapshots.ts` has that for shared
 * files.
 */
const AUTOSAVE_INTERVAL_MS = 30 * 60_000
/** An automatic version is saved when the user has paused for this time, in ms. */
const AUTOSAVE_QUIET_MS = 2000
/** An automatic version is saved after this time at the latest, even if the user doesn't pause. In ms. */
const AUTOSAVE_MAX_WAIT_MS = 60_000

/** How often a compaction is repeated, at most, because the file was changed in the meantime. */
const MAX_COMPACTIONS = 20

/**
 * Whether an interval has passed. Also true if `since` is in the future: the clock must have been wrong, and tasks
 * shouldn't wait until that time.
 */
const hasIntervalPassed = (interval: number, since: number, now: number) =>
  now < since || now - since >= interval

interface CompactionReason {
  save?: SnapshotSave
  /**
   * Whether the file is only converted to the current schema, so that it opens faster the next time. This must not lose
   * any data, because the user has only opened the file.
   */
  renew?: boolean
}

/** Merges journals into new snapshots (compaction), so that files open quickly. The previous snapshot is kept. */
export class Snapshots {
  constructor(
    private readonly store: FileStore,
    private readonly addVersion: (fileKey: string, input: NewVersion) => Promise<VersionRecord>,
  ) {
    store.compactOnOpen = {
      isLong: (head) => head.journalBytes > COMPACT_ON_OPEN_BYTES,
      fold: (actor) =>
        this.compact(actor).catch((error) =>
          store.parts.log('error', `${actor.key}: compaction on open failed`, error),
        ),
    }
    store.onOutdatedOpened = (actor) => {
      if (actor.compaction || actor.wasConversionTried) return
      actor.wasConversionTried = true
      store.runInBackground(`${actor.key}: renewal failed`, this.#startCompaction(actor, { renew: true }))
    }
    store.onClosed = (actor) => {
      if ((actor.head?.journalBytes ?? 0) > COMPACT_ON_CLOSE_BYTES && this.#isCompactionDue(actor)) {
        store.runInBackground(`${actor.key}: compaction on close failed`, this.compact(actor))
      }
    }
  }

  /** Whether the last compaction was long enough ago to start another one. */
  #isCompactionDue(actor: FileInMemory): boolean {
    return hasIntervalPassed(COMPACT_MIN_INTERVAL_MS, actor.lastCompactionAt, this.store.parts.clock.now())
  }

  /** Called after each edit. Compacts a long journal, and saves a version after a period of editing. */
  compactOrVersionIfDue(actor: FileInMemory, head: LoadedDocument): void {
    const { writer, state } = head
    const long = writer && (writer.size > COMPACT_SEGMENT_BYTES || writer.frames > COMPACT_SEGMENT_FRAMES)
    if (long && !actor.compaction && this.#isCompactionDue(actor)) {
      this.store.runInBackground(`${actor.key}: compaction failed`, this.compact(actor))
    }
    // For shared files, the cloud service saves the automatic versions, once for all users.
    if (this.store.lastSentSeqOf(actor.key) !== null) return
    const { editedSince, lastAt } = state.checkpoint
    const { clock } = this.store.parts
    if (editedSince && lastAt !== null && hasIntervalPassed(AUTOSAVE_INTERVAL_MS, lastAt, clock.now())) {
      this.#scheduleVersion(actor)
    }
  }

  /**
   * Merges the journal into a new snapshot. Resolves when a snapshot contains all changes that were made before the
   * call.
   */
  async compact(actor: FileInMemory): Promise<void> {
    const target = await this.store.run(actor, (head) => head.lastSeq)
    for (let fold = 0; fold < MAX_COMPACTIONS; fold++) {
      if (actor.compaction) await actor.compaction.catch(() => {})
      const covered = await this.store.run(actor, (head) => head.state.head.snapshotSeq >= target)
      if (covered) return
      if (!actor.compaction) await this.#startCompaction(actor)
    }
    throw new StoreError('io', `${actor.key} changes faster than it can be folded`)
  }

  /**
   * Saves an editor's complete document as the new snapshot. It includes the results of layout, so the file can be
   * drawn sooner the next time.
   */
  async save(fileKey: string, editorSnapshot: SnapshotSave, owner: Owner): Promise<SnapshotAnswer> {
    if (this.store.isShuttingDown) throw shuttingDownError()
    checkSnapshotSave(editorSnapshot)
    const check = () =>
      this.store.on(fileKey, (head, actor) => {
        actor.sessions.requireOwnedSession(editorSnapshot.sessionID, owner)
        return { actor, seq: head.lastSeq }
      })
    let { actor, seq } = await check()
    while (actor.compaction) {
      await actor.compaction.catch(() => {})
      ;({ actor, seq } = await check())
    }
    if (seq !== editorSnapshot.headSeq) return { adopted: false, seq }
    const folded = await this.#startCompaction(actor, { save: editorSnapshot })
    if (!folded) return { adopted: false, seq: await this.store.lastSeqOf(fileKey) }
    const { losses } = folded
    if (!losses) {
      // This document also contains the changes that were lost on disk, so there is no loss left to report.
      if (actor.head) actor.head.recovery = null
      return { adopted: true, seq }
    }
    const others = Object.values(losses.droppedFields).reduce((sum, count) => sum + count, 0)
    const lacks = `it lacks ${losses.missingNodes} nodes and ${others} values the head holds`
    this.store.parts.log('warn', `${fileKey}: refused the engine's snapshot: ${lacks}`, losses)
    return { adopted: false, seq, refused: 'loses-data', losses }
  }

  #startCompaction(actor: FileInMemory, reason: CompactionReason = {}): Promise<CompactionResult | null> {
    const folding = this.#compactNow(actor, reason).finally(() => {
      if (actor.compaction === folding) actor.compaction = null
    })
    actor.compaction = folding
    return folding
  }

  /**
   * Creates a new snapshot from the journal, or from an editor's document (`save`). Returns null if there was nothing
   * to compact, or if the file has changed so that the result can't be used.
   */
  async #compactNow(
    actor: FileInMemory,
    { save, renew }: CompactionReason,
  ): Promise<CompactionResult | null> {
    const { compactor, dirs, log } = this.store.parts
    const plan = await this.store.run(actor, async (head) => {
      const upTo = head.lastSeq
      if (save ? upTo !== save.headSeq : upTo === head.state.head.snapshotSeq && !renew) return null
      // Close the latest segment file, so that new changes go into another one while the worker reads this one.
      const { writer } = head
      await writer?.sync()
      head.writer = null
      await writer?.close()
      const { snapshot, snapshotSeq, sha1, segments } = head.state.head
      return {
        head,
        upTo,
        snapshot,
        snapshotSeq,
        sha1,
        segments: [...segments],
        refs: new Set(head.newMediaIds),
      }
    })
    if (!plan) return null
    const out = await compactor.compact({
      snapshotPath: join(actor.dir, plan.snapshot),
      snapshotSha1: plan.sha1,
      snapshotSeq: plan.snapshotSeq,
      segmentPaths: plan.segments.map((name) => join(actor.dir, name)),
      schemasDir: dirs.schemas,
      upTo: plan.upTo,
      offer: save,
      isDamaged: (plan.head.recovery?.droppedFrames ?? 0) > 0,
      onlyWhole: renew,
    })
    if (Object.values(out.anomalies).some((count) => count > 0)) {
      log('warn', `${actor.key}: compaction merged with anomalies`, out.anomalies)
    }
    if (!out.snapshot) return out
    const adopted = await actor.queue.run(async () => {
      const { head } = actor
      // The file got another snapshot in the meantime, which this result must not replace.
      if (head !== plan.head || head.state.head.snapshot !== plan.snapshot) return false
      if (head.state.head.snapshotSeq !== plan.snapshotSeq) return false
      await this.#replaceSnapshot(actor, head, out, plan.upTo, plan.segments, plan.refs)
      return true
    })
    return adopted ? out : null
  }

  /** Makes a compacted document the file's new snapshot, and updates the file's state. */
  async #replaceSnapshot(
    actor: FileInMemory,
    head: LoadedDocument,
    out: CompactionResult,
    upTo: number,
    folded: string[],
    refsBefore: Set<string>,
  ) {
    const { dirs, clock } = this.store.parts
    const { previous, unsent, ...old } = head.state.head
    if (old.snapshotSeq === upTo) {
      // The new snapshot will have the same name as the old one. Remove the old digest first: after a crash, the new
      // snapshot would otherwise count as damaged.
      delete head.state.head.sha1
      await this.store.saveState(actor, head)
    }
    await atomicWrite(dirs.tmp, join(actor.dir, snapshotName(upTo)), out.snapshot!)
    const remaining = old.segments.filter((name) => !folded.includes(name))
    const isNew = old.snapshotSeq !== upTo
    const sent = this.store.lastSentSeqOf(actor.key) ?? Number.POSITIVE_INFINITY
    const reaching =
      sent < old.snapshotSeq ? snapshotBefore(earlierSnapshotsOf({ unsent, previous }), sent + 1) : undefined
    const lacking = isNew ? reaching : unsent
    head.state.head = {
      ...createSnapshotRecord(upTo, out.sha1, remaining, out.derivedDataVersion),
      previous: isNew ? { ...old, segments: folded } : previous,
      ...(lacking && { unsent: lacking }),
    }
    const added = [...head.newMediaIds].filter((id) => !refsBefore.has(id))
    head.newMediaIds = new Set(added)
    const refs = new Set([...out.blobRefs, ...added])
    const canUndo = actor.sessions.size > 0 || (await readUndoHistory(actor.dir)) !== null
    const before = [...head.refs, ...(canUndo ? (head.state.retiredRefs ?? []) : [])]
    head.state.retiredRefs = [...new Set(before.filter((id) => !refs.has(id)))].sort()
    head.refs = refs
    await this.store.saveState(actor, head)

    await this.#deleteOldFiles(actor, head)
    const oldest = earlierSnapshotsOf(head.state.head)[0]?.snapshotSeq ?? upTo
    head.segmentRanges = head.segmentRanges.filter((span) => span.last > oldest)
    head.savedBatches.forgetAcknowledgementsUpTo(oldest)
    const sizes = await Promise.all(remaining.map((name) => stat(join(actor.dir, name)).then((s) => s.size)))
    head.journalBytes = sizes.reduce((sum, size) => sum + size, 0)
    actor.lastCompactionAt = clock.now()
    actor.sizeBytes = null
  }

  /** Deletes snapshots and segment files that the state no longer lists, including those left behind by a crash. */
  async #deleteOldFiles(actor: FileInMemory, head: LoadedDocument) {
    const current = head.state.head
    const kept = new Set(
      [current, ...earlierSnapshotsOf(current)].flatMap(({ snapshot, segments }) => [snapshot, ...segments]),
    )
    for (const name of await readdir(actor.dir)) {
      const seq = snapshotSeqOf(name) ?? segmentSeqOf(name)
      if (seq !== null && seq <= current.snapshotSeq && !kept.has(name)) await rm(join(actor.dir, name))
    }
  }

  /** Saves an automatic version as soon as the user pauses. */
  #scheduleVersion(actor: FileInMemory) {
    const { clock, timers } = this.store.parts
    const now = clock.now()
    if (!actor.autosaveDueSince || actor.autosaveDueSince > now) actor.autosaveDueSince = now
    timers.clearTimeout(actor.autosaveTimer)
    const latest = actor.autosaveDueSince + AUTOSAVE_MAX_WAIT_MS - now
    actor.autosaveTimer = timers.setTimeout(
      () => {
        actor.autosaveTimer = null
        actor.autosaveDueSince = 0
        this.store.runInBackground(`${actor.key}: autosave failed`, this.saveVersionIfEdited(actor.key))
      },
      Math.max(0, Math.min(AUTOSAVE_QUIET_MS, latest)),
    )
  }

  /** Saves an automatic version. Returns null if nothing was edited since the last one. */
  async saveVersionIfEdited(fileKey: string): Promise<VersionRecord | null> {
    if (!(await this.store.on(fileKey, (head) => head.state.checkpoint.editedSince))) return null
    const version = await this.addVersion(fileKey, { kind: 'autosave' })
    await this.store.on(fileKey, async (head, actor) => {
      const lastAt = this.store.parts.clock.now()
      head.state.checkpoint = { lastAt, editedSince: head.lastSeq > version.seq }
      // Cancel the scheduled version. Edits that were made while this version was being saved belong to the next one.
      this.store.parts.timers.clearTimeout(actor.autosaveTimer)
      actor.autosaveTimer = null
      actor.autosaveDueSince = 0
      await this.store.saveState(actor, head)
    })
    return version
  }

  /** Returns the current document as a table of its nodes. */
  readCurrentTable(fileKey: string): Promise<{ table: NodeTable; seq: number }> {
    return this.store.on(fileKey, async (head, actor) => {
      const table = NodeTable.fromMessage(decodeMessage(await this.store.snapshot(actor, head)))
      const { snapshotSeq } = head.state.head
      for (const frame of await this.store.readFrames(actor, head, snapshotSeq)) {
        table.apply(decodeMessage(frame.message))
      }
      return { table, seq: head.lastSeq }
    })
  }

  /**
   * Returns the document without the journal entries in `skippedSeqs`, as messages. These entries are changes that the
   * cloud service hasn't acknowledged. Returns null if there is no snapshot from before them any more. May only be
   * called in a task of the file's queue.
   */
  async messagesWithout(
    actor: FileInMemory,
    head: LoadedDocument,
    skippedSeqs: readonly number[],
  ): Promise<Iterable<Message> | null> {
    const first = minOf(skippedSeqs)
    const start = [...earlierSnapshotsOf(head.state.head), head.state.head].findLast(
      ({ snapshotSeq }) => snapshotSeq < first,
    )
    if (!start) return null
    const packed = await readPackedSnapshot(join(actor.dir, start.snapshot), start.sha1)
    const frames = await this.store.readFrames(actor, head, start.snapshotSeq)
    return messagesOf(await packed.message(), frames, skippedSeqs)
  }

  /** Compacts a file, and returns its new snapshot, which contains all changes until now. */
  async compactToSnapshot(fileKey: string): Promise<{
    path: string
    seq: number
    blobRefs: string[]
    derivedDataVersion: number
    nextLocal: number
    lastBatchSeq: Record<string, number>
  }> {
    await this.store.flush(fileKey)
    await this.compact(this.store.getOrCreateFile(fileKey))
    return this.store.on(fileKey, (head, actor) => {
      const { snapshot, snapshotSeq: seq, derivedDataVersion = 0 } = head.state.head
      const { nextLocal } = head.state.sessions
      const blobRefs = [...head.refs].sort()
      return {
        path: join(actor.dir, snapshot),
        seq,
        blobRefs,
        derivedDataVersion,
        nextLocal,
        lastBatchSeq: lastBatchOfSessions(head),
      }
    })
  }
}
