import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import { mergeFileUi } from '../../shared/store/file-ui.ts'
import { type FileUi, StoreError } from '../../shared/store/index.ts'
import { CHATS_FOLDER } from '../chats/disk.ts'
import {
  atomicWrite,
  fallbackIfMissing,
  isMissing,
  readJsonOrNull,
  renameWithRetries,
  wasCopiedOrRestored,
  writeJsonAtomic,
  writeJsonWithIdentity,
} from '../disk/atomic-files.ts'
import { FILE_TEXT_NAMES } from '../disk/file-texts.ts'
import { parseSegment } from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import { sha1Of } from '../disk/schemas.ts'
import { encodeSnapshot } from '../disk/snapshot-file.ts'
import type { DiskUsage } from '../file-details.ts'
import { requireThumbnailSize } from '../png-size.ts'
import { skipUsedSessions } from '../session-numbers.ts'
import { checkUndoHistory } from '../undo-history.ts'
import {
  createFileState,
  createSnapshotRecord,
  type FileState,
  isFileState,
  isSetAsideName,
  MEDIA_LIST_VERSION,
  segmentSeqOf,
  snapshotName,
  snapshotSeqOf,
} from './file-state.ts'
import type { FileStore } from './file-store.ts'
import type { FileInMemory } from './loaded-file.ts'
import { encodeUndoHistory, UNDO_HISTORY_FILE } from './undo-file.ts'

/** How long the store waits for running compactions when it shuts down, in ms. */
const COMPACTION_WAIT_MS = 2000

/** Stores data next to a file's document, such as its thumbnail. Also deletes and replaces documents. */
export class FileFolders {
  constructor(private readonly store: FileStore) {}

  #actor(fileKey: string): FileInMemory {
    return this.store.getOrCreateFile(this.store.parts.workspace.getMeta(fileKey).fileKey)
  }

  async saveThumbnail(
    fileKey: string,
    png: Uint8Array,
    size: { width?: number; height?: number } = {},
  ): Promise<void> {
    const own = requireThumbnailSize(png)
    const actor = this.#actor(fileKey)
    const { workspace, dirs } = this.store.parts
    await actor.queue.run(async () => {
      await atomicWrite(dirs.tmp, join(actor.dir, 'thumbnail.png'), png)
      if (!actor.head) return
      actor.head.state.thumbnail.seq = actor.head.lastSeq
      actor.head.hasUnsavedState = true
    })
    await workspace.queue.run(() => workspace.updateThumbnailRecord(fileKey, own, size))
  }

  async setUiState(fileKey: string, patch: Partial<FileUi>): Promise<void> {
    const actor = this.#actor(fileKey)
    const path = join(actor.dir, 'ui.json')
    await actor.queue.run(async () => {
      const next = mergeFileUi(await readJsonOrNull<FileUi>(path), patch)
      await writeJsonAtomic(this.store.parts.dirs.tmp, path, next)
    })
  }

  async setUndoHistory(
    fileKey: string,
    history: { headSeq: number; bytes: Uint8Array | null },
  ): Promise<void> {
    const actor = this.#actor(fileKey)
    const { headSeq, bytes } = checkUndoHistory(history)
    const path = join(actor.dir, UNDO_HISTORY_FILE)
    await actor.queue.run(async () => {
      if (!bytes) return rm(path, { force: true })
      // Force the journal to disk first. If the undo history were ahead of the journal on disk, the next start would
      // conclude that the journal has lost changes.
      await actor.head?.writer?.sync()
      await atomicWrite(this.store.parts.dirs.tmp, path, encodeUndoHistory(headSeq, bytes))
    })
  }

  /** Closes a file's journal and removes the file from memory. Returns its state. */
  async #closeJournal(actor: FileInMemory): Promise<FileState | null> {
    const { timers } = this.store.parts
    for (const timer of [actor.syncTimer, actor.updatedAtTimer, actor.autosaveTimer])
      timers.clearTimeout(timer)
    const { head } = actor
    actor.head = null
    await head?.writer?.close().catch(() => {})
    return head?.state ?? (await readJsonOrNull<FileState>(join(actor.dir, 'store.json')).catch(() => null))
  }

  /**
   * Deletes a file's folder permanently. The folder is moved away at once, and its content is deleted in the
   * background.
   */
  async deleteFolder(fileKey: string): Promise<void> {
    const actor = this.store.getOrCreateFile(fileKey)
    await actor.queue.run(async () => {
      await this.#closeJournal(actor)
      actor.sessions.clear()
      const { dirs, clock, log } = this.store.parts
      const doomed = join(dirs.trashPending, `${fileKey}-${clock.now()}`)
      try {
        await renameWithRetries(actor.dir, doomed)
      } catch (error) {
        if (isMissing(error)) return
        throw error
      }
      void rm(doomed, { recursive: true, force: true }).catch((error) =>
        log('warn', `could not remove ${doomed}`, error),
      )
    })
    this.store.removeFromMemory(actor)
  }

  /**
   * Removes a file's document from this device, but keeps data that only exists here. The cloud service also has the
   * document.
   */
  async removeDocument(fileKey: string): Promise<void> {
    const actor = this.#actor(fileKey)
    await actor.queue.run(async () => {
      if (actor.sessions.size > 0) throw new StoreError('invalid', t('The file is open'))
      const state = await this.#closeJournal(actor)
      if (state) {
        const { nextLocal } = state.sessions
        await writeJsonAtomic(this.store.parts.dirs.tmp, join(actor.dir, 'sessions.json'), { nextLocal })
      }
      const kept = [
        'meta.json',
        'thumbnail.png',
        'sessions.json',
        'versions',
        'branch',
        CHATS_FOLDER,
        ...FILE_TEXT_NAMES,
      ]
      for (const name of await readdir(actor.dir)) {
        if (!kept.some((each) => name.startsWith(each)))
          await rm(join(actor.dir, name), { recursive: true, force: true })
      }
    })
    this.store.removeFromMemory(actor)
  }

  /**
   * Replaces the document of a closed file. The old document is only deleted once the new one is saved. The journal's
   * numbers continue: changes up to a certain number count as sent to the cloud service, so new changes must have
   * higher numbers.
   */
  async replaceDocument(fileKey: string, document: Message, nextSessionNumber: number): Promise<void> {
    const { dirs } = this.store.parts
    const actor = this.#actor(fileKey)
    const last = await this.store.lastSeqOf(fileKey)
    const snapshot = encodeSnapshot(encodeMessage(document))
    await actor.queue.run(async () => {
      if (actor.sessions.size > 0) throw new StoreError('invalid', t('The file is open'))
      const seq = 1 + Math.max(last, actor.head?.lastSeq ?? 0)
      const name = snapshotName(seq)
      await atomicWrite(dirs.tmp, join(actor.dir, name), snapshot)
      const old = await this.#closeJournal(actor)
      const made = createSnapshotRecord(seq, sha1Of(snapshot), [], document.derivedDataVersion ?? 0)
      const state = createFileState(made, [...messageImageHashes(document)].sort())
      const sessions = { ...state.sessions, ...old?.sessions, lastBatchSeq: {} }
      sessions.nextLocal = Math.max(sessions.nextLocal, nextSessionNumber)
      skipUsedSessions(sessions.block, document)
      await writeJsonWithIdentity(dirs.tmp, join(actor.dir, 'store.json'), { ...state, sessions })
      for (const other of await readdir(actor.dir)) {
        const isOld = snapshotSeqOf(other) !== null || segmentSeqOf(other) !== null
        if ((isOld && other !== name) || other === UNDO_HISTORY_FILE) await rm(join(actor.dir, other))
      }
    })
    this.store.removeFromMemory(actor)
  }

  /** Whether the file's document is kept on this device. */
  async hasDocument(fileKey: string): Promise<boolean> {
    const actor = this.store.getOrCreateFile(fileKey)
    if (actor.head) return true
    const names = await readdir(actor.dir).catch(fallbackIfMissing<string[]>([]))
    const isPart = (name: string) => snapshotSeqOf(name) !== null || segmentSeqOf(name) !== null
    return names.some((name) => name === 'store.json' || isPart(name))
  }

  /**
   * Returns the ids of the images that the document uses. With `retired`, also returns those of deleted images that
   * undo can restore. Throws if the file's state can't be read, because all images may still be needed then.
   */
  async blobRefs(fileKey: string, { retired = false } = {}): Promise<string[]> {
    const of = (state: FileState) => [...state.blobRefs, ...((retired && state.retiredRefs) || [])]
    const actor = this.store.getOrCreateFile(fileKey)
    if (actor.head) return of({ ...actor.head.state, blobRefs: [...actor.head.refs] })
    const path = join(actor.dir, 'store.json')
    const state = await readJsonOrNull<FileState>(path)
    if (isFileState(state) && state.countedMedia === MEDIA_LIST_VERSION && !(await wasCopiedOrRestored(path)))
      return of(state)
    if (!(await this.hasDocument(fileKey))) return []
    // Loading the file rebuilds its state, including the image ids.
    return this.store.run(actor, (head) => of({ ...head.state, blobRefs: [...head.refs] }))
  }

  async sizeOf(fileKey: string): Promise<number> {
    const actor = this.store.getOrCreateFile(fileKey)
    if (actor.sizeBytes !== null) return actor.sizeBytes
    const entries = await listRegularFiles(actor.dir)
    actor.sizeBytes = entries.reduce((sum, entry) => sum + entry.size, 0)
    return actor.sizeBytes
  }

  cachedSize(fileKey: string): number | null {
    return this.store.getOrCreateFile(fileKey).sizeBytes
  }

  forgetSize(fileKey: string): void {
    this.store.getOrCreateFile(fileKey).sizeBytes = null
  }

  async diskUsage(fileKey: string): Promise<DiskUsage> {
    const actor = this.#actor(fileKey)
    return actor.queue.run(async () => {
      const usage: DiskUsage = { document: 0, versions: 0, thumbnail: 0, frames: [] }
      // A version and a snapshot may be two names of the same file on disk, which counts only once.
      const counted = new Set<string>()
      for (const { name, size, identity } of await listRegularFiles(actor.dir)) {
        counted.add(identity)
        usage[name === 'thumbnail.png' ? 'thumbnail' : 'document'] += size
      }
      for (const { size, identity } of await listRegularFiles(join(actor.dir, 'versions'))) {
        if (counted.has(identity)) continue
        counted.add(identity)
        usage.versions += size
      }
      const state = actor.head?.state ?? (await readJsonOrNull<FileState>(join(actor.dir, 'store.json')))
      for (const segment of state?.head.segments ?? []) {
        const scan = await readFileBytes(join(actor.dir, segment))
          .then((bytes) => parseSegment(bytes, undefined, false))
          .catch(() => null)
        for (const { sessionID, wallClock, kind } of scan?.frames ?? []) {
          usage.frames.push({ sessionID, wallClock, kind })
        }
      }
      return usage
    })
  }

  /** Closes all files. If some can't be closed, throws one error with all failures at the end. */
  async shutdown(): Promise<void> {
    this.store.isShuttingDown = true
    const failures: unknown[] = []
    await this.#waitForCompactions()
    const closing = [...this.store.filesInMemory].map(async (actor) => {
      const { timers } = this.store.parts
      for (const timer of [actor.syncTimer, actor.updatedAtTimer, actor.autosaveTimer]) {
        timers.clearTimeout(timer)
      }
      if (actor.updatedAtTimer !== null)
        this.store.runInBackground(`${actor.key}: updatedAt`, this.store.saveEditTime(actor))
      await actor.queue.run(async () => {
        const { head } = actor
        if (!head) return
        const { writer } = head
        head.writer = null
        await writer?.close()
        await this.store.saveState(actor, head)
      })
    })
    for (const result of await Promise.allSettled(closing)) {
      if (result.status === 'rejected') failures.push(result.reason)
    }
    if (failures.length > 0) throw new AggregateError(failures, `${failures.length} files couldn't be closed`)
  }

  /** Waits for running compactions, up to a time limit. */
  async #waitForCompactions(): Promise<void> {
    const folds = [...this.store.filesInMemory].flatMap(({ compaction }) => compaction ?? [])
    if (folds.length === 0) return
    let timer: NodeJS.Timeout | undefined
    const late = new Promise((resolve) => (timer = setTimeout(resolve, COMPACTION_WAIT_MS)))
    await Promise.race([Promise.allSettled(folds), late])
    clearTimeout(timer)
  }
}

async function listRegularFiles(dir: string): Promise<{ name: string; size: number; identity: string }[]> {
  const names = await readdir(dir).catch(() => [] as string[])
  const files = await Promise.all(
    names
      .filter((name) => !isSetAsideName(name))
      .map(async (name) => {
        const status = await stat(join(dir, name)).catch(() => null)
        return status?.isFile() ? { name, size: status.size, identity: `${status.dev}:${status.ino}` } : null
      }),
  )
  return files.filter((file) => file !== null)
}
