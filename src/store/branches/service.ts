import { messageImageHashes } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import {
  type BranchEvent,
  type BranchRecord,
  type BranchReview,
  Emitter,
  type FileMeta,
  type MergePreview,
  type OpenedFile,
  StoreError,
  type SystemBatchKind,
  type VersionRecord,
  type WorkspaceEvent,
} from '../../shared/store/index.ts'
import { SerialQueue } from '../queue.ts'
import { checkName, invalid, newId } from '../workspace/rules.ts'
import { checkDirection, checkResolutions, checkTab } from './checks.ts'
import type { BranchHost, MergeUnderWay, StoredBranch } from './host.ts'
import { MainNotices } from './notices.ts'
import { snapshotOf } from './preview.ts'
import { Previews } from './previews.ts'
import {
  archived,
  listed,
  merged,
  newBranch,
  noBranch,
  requireActive,
  restored,
  unmerged,
  updated,
  versionTexts,
} from './records.ts'
import { answered, closed, requested, withdrawn } from './reviews.ts'

/** Few at a time: a file has no more than a million, and each branch begins with a block. */
export const SESSION_BLOCK = 256

export interface MergeRequest {
  previewId: string
  resolutions?: unknown
  title?: unknown
  description?: unknown
}

/** Owns the branches of this computer's files. */
export class BranchService {
  readonly #events = new Emitter<BranchEvent>()
  readonly #records = new Map<string, StoredBranch>()
  readonly #queues = new Map<string, SerialQueue>()
  readonly #notices: MainNotices
  readonly #previews: Previews
  #loading?: Promise<void>

  constructor(private readonly host: BranchHost) {
    this.#previews = new Previews(host)
    this.#notices = new MainNotices(host, (branchFileKey, mainHeadSeq) =>
      this.#events.emit({ type: 'branch.main-changed', branchFileKey, mainHeadSeq }),
    )
  }

  onEvent(listener: (event: BranchEvent) => void): () => void {
    return this.#events.on(listener)
  }

  close() {
    this.#notices.close()
  }

  // ---------------------------------------------------------------- records

  load(): Promise<void> {
    this.#loading ??= this.#load()
    return this.#loading
  }

  async #load() {
    const { host } = this
    for (const { fileKey, branch } of [...host.metas()]) {
      if (!branch) continue
      try {
        const record = await host.loadRecord(fileKey)
        // made halfway: as a plain file it is at least seen
        if (!record) await host.patchMeta(fileKey, { branch: null })
        else this.#records.set(fileKey, record)
        if (record) await this.#settled(record)
      } catch (error) {
        host.log('warn', `branch ${fileKey}: its record couldn't be read`, error)
      }
    }
  }

  async #record(branchFileKey: string): Promise<StoredBranch> {
    await this.load()
    const record = this.#records.get(branchFileKey)
    if (!record) throw noBranch(branchFileKey)
    return record
  }

  async get(branchFileKey: string): Promise<BranchRecord> {
    return plain(await this.#record(branchFileKey))
  }

  /** Always the main file's before the branch's. The file store has queues of its own. */
  #serial<T>(fileKey: string, task: () => Promise<T>): Promise<T> {
    let queue = this.#queues.get(fileKey)
    if (!queue) this.#queues.set(fileKey, (queue = new SerialQueue()))
    return queue.run(task)
  }

  #onBranch<T>(branchFileKey: string, task: (record: StoredBranch) => Promise<T>): Promise<T> {
    return this.#serial(branchFileKey, async () =>
      task(await this.#settled(await this.#record(branchFileKey))),
    )
  }

  async #save(record: StoredBranch): Promise<BranchRecord> {
    const { host } = this
    const { branchFileKey, mainFileKey, name, status } = record
    await host.saveRecord(record)
    this.#records.set(branchFileKey, record)
    const meta = host.getMeta(branchFileKey)
    const { branch } = meta ?? {}
    const isSame = branch?.mainFileKey === mainFileKey && branch.name === name && branch.status === status
    if (meta && (meta.name !== name || !isSame))
      await host.patchMeta(branchFileKey, { name, branch: { mainFileKey, name, status } })
    return plain(record)
  }

  #change(branchFileKey: string, change: (record: StoredBranch) => StoredBranch): Promise<BranchRecord> {
    return this.#onBranch(branchFileKey, async (record) => {
      const branch = await this.#save(change(record))
      this.#events.emit({ type: 'branch.updated', branch })
      return branch
    })
  }

  // ---------------------------------------------------------------- branches

  async create(mainFileKey: string, given: unknown): Promise<BranchRecord> {
    const name = checkName(given, 'branch')
    await this.load()
    const { host } = this
    const main = this.#mainMeta(mainFileKey)
    if (main.branch) throw invalid(t("A branch can't have branches of its own"))
    if (host.isTrashed(mainFileKey)) throw new StoreError('trashed', t('This file is in Trash'))
    return this.#serial(mainFileKey, async () => {
      await host.flush(mainFileKey)
      const version = await host.addVersion(mainFileKey, { kind: 'branch', title: name })
      const start = await host.reserveSessionBlock(mainFileKey, SESSION_BLOCK)
      const { fileKey: branchFileKey } = await host.createBranchFile({
        fromFileKey: mainFileKey,
        versionId: version.id,
        name,
        folderId: main.folderId,
        enabledLibraries: [...main.enabledLibraries],
        branch: { mainFileKey, name, status: 'active' },
        sessions: { start, end: start + SESSION_BLOCK },
      })
      try {
        await host.writeBaseFromVersion(branchFileKey, mainFileKey, version.id)
        const point = { branchFileKey, mainFileKey, name, user: host.user(), now: host.now(), version }
        const branch = await this.#save(newBranch(point))
        await host.addVersion(branchFileKey, { kind: 'branch' })
        this.#events.emit({ type: 'branch.updated', branch })
        return branch
      } catch (error) {
        this.#records.delete(branchFileKey)
        await host
          .deleteBranchFile(branchFileKey)
          .catch((fault) => host.log('warn', `branch ${branchFileKey}: couldn't be taken back`, fault))
        throw error
      }
    })
  }

  #mainMeta(fileKey: string): FileMeta {
    const meta = this.host.getMeta(fileKey)
    if (!meta) throw new StoreError('not-found', `no file ${fileKey}`)
    return meta
  }

  async list(mainFileKey: string, tab: unknown): Promise<BranchRecord[]> {
    await this.load()
    this.#mainMeta(mainFileKey)
    return listed(this.#records.values(), mainFileKey, checkTab(tab), this.host.user()).map(plain)
  }

  async rename(branchFileKey: string, given: unknown): Promise<BranchRecord> {
    const name = checkName(given, 'branch')
    return this.#change(branchFileKey, (record) => ({ ...record, name }))
  }

  archive(branchFileKey: string): Promise<BranchRecord> {
    return this.#change(branchFileKey, (record) => archived(record, this.host.now()))
  }

  restore(branchFileKey: string): Promise<BranchRecord> {
    return this.#change(branchFileKey, restored)
  }

  async mainStatus(branchFileKey: string) {
    const { mainFileKey, base } = await this.#record(branchFileKey)
    const mainHeadSeq = await this.host.headSeq(mainFileKey)
    return { changed: mainHeadSeq !== base.mainSeq, mainHeadSeq, baseSeq: base.mainSeq }
  }

  /** For a branch that used up its session numbers. Called by the file store, which holds the branch's queue there. */
  async nextSessionBlock(fileKey: string): Promise<{ start: number; end: number } | null> {
    const mainFileKey = this.host.getMeta(fileKey)?.branch?.mainFileKey
    if (!mainFileKey || !this.host.getMeta(mainFileKey)) return null
    const start = await this.host.reserveSessionBlock(mainFileKey, SESSION_BLOCK)
    return { start, end: start + SESSION_BLOCK }
  }

  // ---------------------------------------------------------------- reviews

  async #review(branchFileKey: string, step: (record: StoredBranch) => BranchReview): Promise<BranchReview> {
    const branch = await this.#change(branchFileKey, (record) => ({ ...record, review: step(record) }))
    return branch.review!
  }

  requestReview(branchFileKey: string, input?: Parameters<typeof requested>[1]): Promise<BranchReview> {
    return this.#review(branchFileKey, (record) => {
      requireActive(record)
      return requested(record.review, input, { user: this.host.user(), now: this.host.now(), newId })
    })
  }

  answerReview(branchFileKey: string, input?: Parameters<typeof answered>[1]): Promise<BranchReview> {
    const [user, now] = [this.host.user(), this.host.now()]
    return this.#review(branchFileKey, ({ review }) => answered(review, input, { user, now }))
  }

  withdrawReview(branchFileKey: string): Promise<BranchReview> {
    return this.#review(branchFileKey, ({ review }) => withdrawn(review, this.host.user()))
  }

  closeReview(branchFileKey: string): Promise<BranchReview> {
    return this.#review(branchFileKey, ({ review }) => closed(review))
  }

  // ---------------------------------------------------------------- merging

  async preview(branchFileKey: string, given: unknown, picks?: unknown): Promise<MergePreview> {
    const direction = checkDirection(given)
    const resolutions = checkResolutions(picks)
    return this.#onBranch(branchFileKey, (record) => {
      requireActive(record)
      return this.#previews.make(record, direction, resolutions)
    })
  }

  async openSide(previewId: string, side: unknown): Promise<OpenedFile> {
    return this.#previews.openSide(previewId, side)
  }

  async applyUpdate(branchFileKey: string, { previewId, resolutions }: MergeRequest): Promise<BranchRecord> {
    const picks = checkResolutions(resolutions)
    const { host } = this
    return this.#onBranch(branchFileKey, async (record) => {
      requireActive(record)
      const { cached, result } = await this.#previews.final(record, previewId, 'update', picks)
      await host.addVersion(branchFileKey, { kind: 'autosave' })
      await host.addVersion(record.mainFileKey, { kind: 'autosave' })
      const label = 'Updated from main'
      await this.#append(branchFileKey, result.batch, {
        kind: 'update',
        label,
        expectSeq: cached.branchHeadSeq,
      })
      await host.addVersion(branchFileKey, { kind: 'update' })
      // after the batch: a base newer than the branch would make main's new work look deleted
      await host.writeBase(branchFileKey, snapshotOf(cached.tables.main))
      const branch = await this.#save(updated(record, cached.mainHeadSeq, host.now()))
      this.#previews.drop(previewId)
      this.#events.emit({ type: 'branch.updated', branch })
      return branch
    })
  }

  async #append(
    fileKey: string,
    batch: Message,
    options: { kind: SystemBatchKind; label: string; expectSeq: number },
  ) {
    if (!batch.nodeChanges?.length) return
    const blobRefsAdded = [...messageImageHashes(batch)]
    await this.host.appendSystem(fileKey, encodeMessage(batch), { ...options, blobRefsAdded })
  }

  async merge(
    branchFileKey: string,
    input: MergeRequest,
  ): Promise<{ branch: BranchRecord; version: VersionRecord }> {
    const picks = checkResolutions(input.resolutions)
    const { host } = this
    const { mainFileKey } = await this.#record(branchFileKey)
    const task = async (record: StoredBranch) => {
      requireActive(record)
      if (host.isTrashed(mainFileKey))
        throw new StoreError('trashed', t('The main file is in Trash. Restore it first.'))
      const { cached, result } = await this.#previews.final(record, input.previewId, 'merge', picks)
      const before = await host.addVersion(mainFileKey, { kind: 'autosave' })
      await host.addVersion(branchFileKey, { kind: 'autosave' })
      const merging: MergeUnderWay = {
        ...versionTexts(record, input),
        expectSeq: cached.mainHeadSeq,
        preMergeVersionId: before.id,
        by: host.user(),
        at: host.now(),
      }
      const label = `Merged ${record.name}`
      const begun = { ...record, merging }
      await this.#save(begun)
      try {
        const { expectSeq } = merging
        await this.#append(mainFileKey, result.batch, { kind: 'merge', label, expectSeq })
      } catch (error) {
        await this.#settled(begun).catch((fault) =>
          host.log('warn', `branch ${branchFileKey}: a merge was cut short`, fault),
        )
        throw error
      }
      const done = await this.#finish(record, merging)
      this.#previews.drop(input.previewId)
      return done
    }
    return this.#serial(mainFileKey, () => this.#onBranch(branchFileKey, task))
  }

  async #finish({ merging: _, ...record }: StoredBranch, merging: MergeUnderWay) {
    const { host } = this
    const { title, description, preMergeVersionId, by, at } = merging
    const input = { kind: 'merge', title, description } as const
    const version = await host.addVersion(record.mainFileKey, input)
    await host.addVersion(record.branchFileKey, input)
    const versions = { mergeVersionId: version.id, preMergeVersionId }
    const branch = await this.#save(merged(record, versions, by, at))
    this.#events.emit({ type: 'branch.merged', branch })
    return { branch, version }
  }

  /** The record after a merge that was cut short: finished when the main file has it, else as if it never began. */
  async #settled(record: StoredBranch): Promise<StoredBranch> {
    const { merging, ...before } = record
    if (!merging) return record
    const kind = await this.host.batchKindAt(record.mainFileKey, merging.expectSeq + 1)
    if (kind === 'merge') return (await this.#finish(record, merging)).branch
    await this.#save(before)
    return before
  }

  undoMerge(branchFileKey: string): Promise<BranchRecord> {
    return this.#change(branchFileKey, unmerged)
  }

  // ---------------------------------------------------------------- what happens to files

  /** Called for each change of any file. */
  fileChanged(fileKey: string, seq: number) {
    for (const { branchFileKey, mainFileKey, status } of this.#records.values())
      if (mainFileKey === fileKey && status === 'active') this.#notices.changed(branchFileKey, seq)
  }

  onWorkspace(event: WorkspaceEvent) {
    if (event.type === 'file.deleted') {
      this.forget(event.fileKey)
      this.#freeBranchesOf(event.fileKey)
    }
    if (event.type !== 'file.updated') return
    const { fileKey, name } = event.file
    const known = this.#records.get(fileKey)
    if (!known || known.name === name) return
    this.#change(fileKey, (record) => ({ ...record, name })).catch((error) =>
      this.host.log('warn', `branch ${fileKey}: rename failed`, error),
    )
  }

  /** No list shows branches but their main file's: without it they go on as files of their own. */
  #freeBranchesOf(mainFileKey: string) {
    for (const record of [...this.#records.values()]) {
      if (record.mainFileKey !== mainFileKey || record.branchKey !== null) continue
      const { branchFileKey } = record
      this.forget(branchFileKey)
      this.host
        .patchMeta(branchFileKey, { branch: null })
        .catch((error) => this.host.log('warn', `branch ${branchFileKey}: stays hidden`, error))
    }
  }

  forget(fileKey: string) {
    this.#records.delete(fileKey)
    this.#previews.forget(fileKey)
    this.#notices.forget(fileKey)
  }
}

function plain({ merging: _, ...record }: StoredBranch): BranchRecord {
  return structuredClone(record)
}
