import {
  createOrRestartReview,
  markReviewClosed,
  recordVerdict,
  withdrawVerdict,
} from '../../shared/branches/reviews.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type BranchEvent,
  type BranchRecord,
  type BranchReview,
  type FileChange,
  type FileMeta,
  isStoreError,
  type MergePreview,
  type OpenedFile,
  StoreError,
  type WorkspaceEvent,
} from '../../shared/store/index.ts'
import { checkName, invalidInputError, newId } from '../workspace/rules.ts'
import { BranchRecords, withoutInternalFields } from './branch-records.ts'
import { checkDirection, checkTab, parseResolutions } from './checks.ts'
import type { BranchHost, StoredBranch } from './host.ts'
import { MainChangeNotices } from './main-change-notices.ts'
import { mayChangeBranchMarkers, readBranchMarkers } from './marks.ts'
import { MergePreviews } from './merge-previews.ts'
import { BranchMerger, type MergeRequest } from './merging.ts'
import {
  asArchived,
  asRestored,
  branchesForTab,
  createBranchRecord,
  currentBaseOf,
  requireActive,
  withStatusFromMain,
} from './records.ts'
import type { RemoteBranches } from './remote.ts'
import { SharedBranches } from './shared.ts'

/**
 * How many session numbers a branch reserves at once. Each edit session uses one. The block is small, because a file
 * and all its branches share a million numbers.
 */
export const SESSION_BLOCK = 256

/** Creates, updates, merges and reviews the branches of files on this device. */
export class BranchService {
  readonly #records: BranchRecords
  readonly #notices: MainChangeNotices
  readonly #previews: MergePreviews
  readonly #merging: BranchMerger
  #shared: SharedBranches | null = null
  #following: Promise<unknown> = Promise.resolve()

  constructor(private readonly host: BranchHost) {
    this.#records = new BranchRecords(host)
    this.#previews = new MergePreviews(host)
    this.#merging = new BranchMerger(host, this.#records, this.#previews)
    this.#notices = new MainChangeNotices(host, (branchFileKey, mainHeadSeq) =>
      this.#records.events.emit({ type: 'branch.main-changed', branchFileKey, mainHeadSeq }),
    )
  }

  /** From now on, lets the cloud service handle the branches of shared files. */
  connect(remote: RemoteBranches) {
    this.#shared = new SharedBranches(remote, this.host, this.#records, this.#previews)
    this.#merging.sharedBranchesOf = (record) => this.#sharedOf(record)
    remote.replaced = (fileKey, by) => this.#handleReplacedCopy(fileKey, by)
    remote.joined = async (branch) => {
      await this.load()
      if (!this.#records.findBranch(branch.branchFileKey)) await this.#shared?.registerBranch(branch)
    }
  }

  async #handleReplacedCopy(fileKey: string, by: string): Promise<void> {
    await this.load()
    const record = this.#records.findRecord(fileKey)
    this.forgetFile(fileKey)
    // the service's branches of this file now belong to its new local copy
    for (const { branchFileKey, branchKey } of this.#records.branchesOf(fileKey))
      if (branchKey !== null)
        await this.#records.change(branchFileKey, (branch) => ({ ...branch, mainFileKey: by }))
    const { branchKey = null, mainFileKey = '' } = record ?? {}
    if (branchKey !== null) await this.#shared?.registerBranch({ branchKey, branchFileKey: by, mainFileKey })
  }

  #sharedOf = ({ branchKey }: BranchRecord) => (branchKey === null ? null : this.#shared)

  onEvent(listener: (event: BranchEvent) => void): () => void {
    return this.#records.events.on(listener)
  }

  close() {
    this.#notices.close()
  }

  load(): Promise<void> {
    return this.#records.load()
  }

  /**
   * Finishes work on branches that was interrupted when the program last ended. Called once, after the workspace was
   * opened.
   */
  finishInterruptedWork(): void {
    this.#track(
      this.load().then(() => this.#separateOrphanedBranches()),
      'some may stay hidden',
    )
    this.#track(
      this.load().then(() => this.#merging.finishInterruptedUndos()),
      'an undone merge was cut short',
    )
  }

  /** Turns branches of deleted main files into separate files, if the process ended before that was done. */
  async #separateOrphanedBranches() {
    const { host } = this
    for (const mainFileKey of new Set(this.#records.all().map((record) => record.mainFileKey)))
      if (!host.getMeta(mainFileKey) && (await host.isDeleted(mainFileKey)))
        this.#separateBranchesOf(mainFileKey)
  }

  #track(work: Promise<unknown>, failure: string) {
    const tracked = work.catch((error) => this.host.log('warn', `branches: ${failure}`, error))
    this.#following = Promise.all([this.#following, tracked])
  }

  async get(branchFileKey: string): Promise<BranchRecord> {
    const record = await this.#records.get(branchFileKey)
    // don't wait for the service; if it has a newer record, pages receive that as an event
    this.refreshBranch(branchFileKey)
    return withoutInternalFields(record)
  }

  /**
   * Loads a branch's record from the service again, because the branch may have changed while this device was offline.
   */
  refreshBranch(fileKey: string): void {
    const record = this.#records.findBranch(fileKey)
    const shared = record && this.#sharedOf(record)
    shared?.refresh(record!).catch((error) => this.host.log('info', `branch ${fileKey}: no news`, error))
  }

  async create(mainFileKey: string, requestedName: unknown): Promise<BranchRecord> {
    const name = checkName(requestedName, 'branch')
    await this.load()
    const { host } = this
    const main = this.#mainMeta(mainFileKey)
    if (main.branch) throw invalidInputError(t("A branch can't have branches of its own"))
    if (host.isTrashed(mainFileKey)) throw new StoreError('trashed', t('This file is in Trash'))
    const shared = this.#shared?.remote.isShared(mainFileKey) ? this.#shared : null
    return this.#records.runInQueue(mainFileKey, async () => {
      await host.flush(mainFileKey)
      const made = await shared?.createMatchingVersion(mainFileKey, name)
      const version = made?.version ?? (await host.addVersion(mainFileKey, { kind: 'branch', title: name }))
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
        const branch =
          shared && made
            ? await shared.create(main, branchFileKey, name, made.seq)
            : await this.#records.save(createBranchRecord(point))
        await host.addVersion(branchFileKey, { kind: 'branch' })
        // the service has saved a version of the main file, so the local version isn't needed
        if (shared) await host.dropVersion(mainFileKey, version.id)
        this.#records.events.emit({ type: 'branch.updated', branch })
        return branch
      } catch (error) {
        this.#records.forget(branchFileKey)
        await host
          .deleteBranchFile(branchFileKey)
          .then(() => host.dropVersion(mainFileKey, version.id))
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
    const wanted = checkTab(tab)
    const own = branchesForTab(this.#records.all(), mainFileKey, wanted, this.host.user()).map(
      withoutInternalFields,
    )
    if (!this.#shared?.remote.isShared(mainFileKey)) return own
    const others = await this.#shared.loadAndStoreBranches(mainFileKey, wanted).catch((error) => {
      // while offline, list the branches that this device knows
      if (!isStoreError(error) || error.code !== 'offline') throw error
      return own.filter(({ branchKey }) => branchKey !== null)
    })
    // include local branches from before the file was shared
    return [...others, ...own.filter(({ branchKey }) => branchKey === null)]
  }

  /**
   * Changes a branch's record. For a shared file, the service has to accept the change first, so that both records
   * always agree.
   */
  #patchBranch(
    branchFileKey: string,
    patch: { name?: string; status?: 'active' | 'archived' },
    change: (record: StoredBranch) => StoredBranch,
  ): Promise<BranchRecord> {
    return this.#records.change(branchFileKey, async (record) => {
      const next = change(record)
      return next === record ? record : ((await this.#sharedOf(record)?.patch(record, patch)) ?? next)
    })
  }

  async rename(branchFileKey: string, given: unknown): Promise<BranchRecord> {
    const name = checkName(given, 'branch')
    return this.#patchBranch(branchFileKey, { name }, (record) => ({ ...record, name }))
  }

  archive(branchFileKey: string): Promise<BranchRecord> {
    return this.#patchBranch(branchFileKey, { status: 'archived' }, (record) =>
      asArchived(record, this.host.now()),
    )
  }

  restore(branchFileKey: string): Promise<BranchRecord> {
    return this.#patchBranch(branchFileKey, { status: 'active' }, asRestored)
  }

  async mainStatus(branchFileKey: string) {
    const record = await this.#records.get(branchFileKey)
    const { mainFileKey, base } = record
    const mainHeadSeq = this.#sharedOf(record)?.mainHeadSeq(record) ?? (await this.host.headSeq(mainFileKey))
    return { changed: mainHeadSeq !== base.mainSeq, mainHeadSeq, baseSeq: base.mainSeq }
  }

  /**
   * Reserves more session numbers for a branch that has used all of its reserved numbers. The file store calls this
   * while it blocks other work on the branch. So this method must not use the branch's file, or both would wait
   * forever.
   */
  async reserveNextSessionBlock(fileKey: string): Promise<{ start: number; end: number } | null> {
    const mainFileKey = this.host.getMeta(fileKey)?.branch?.mainFileKey
    if (!mainFileKey || !this.host.getMeta(mainFileKey)) return null
    const start = await this.host.reserveSessionBlock(mainFileKey, SESSION_BLOCK)
    return { start, end: start + SESSION_BLOCK }
  }

  async #review(
    branchFileKey: string,
    step: (record: StoredBranch) => BranchReview,
    remotely: (remote: RemoteBranches, record: StoredBranch) => Promise<BranchReview>,
  ): Promise<BranchReview> {
    const branch = await this.#records.change(branchFileKey, async (record) => {
      const shared = this.#sharedOf(record)
      return { ...record, review: shared ? await remotely(shared.remote, record) : step(record) }
    })
    return branch.review!
  }

  requestReview(
    branchFileKey: string,
    input?: Parameters<typeof createOrRestartReview>[1],
  ): Promise<BranchReview> {
    const person = { user: this.host.user(), now: this.host.now(), newId }
    const asked = (record: StoredBranch) => {
      requireActive(record)
      return createOrRestartReview(record.review, input, person)
    }
    return this.#review(branchFileKey, asked, (remote, record) => {
      const { reviewers, description } = asked(record)
      const ids = reviewers.map(({ userId }) => userId)
      return remote.requestReview(record.branchKey!, ids, description)
    })
  }

  answerReview(branchFileKey: string, input?: Parameters<typeof recordVerdict>[1]): Promise<BranchReview> {
    const person = { user: this.host.user(), now: this.host.now() }
    const own = (record: StoredBranch) => recordVerdict(record.review, input, person)
    return this.#review(branchFileKey, own, (remote, record) => {
      own(record)
      return remote.answerReview(record, String(input?.verdict), String(input?.comment ?? '').trim())
    })
  }

  withdrawReview(branchFileKey: string): Promise<BranchReview> {
    const own = ({ review }: StoredBranch) => withdrawVerdict(review, this.host.user())
    return this.#review(branchFileKey, own, (remote, record) => remote.withdrawReview(record))
  }

  closeReview(branchFileKey: string): Promise<BranchReview> {
    const own = ({ review }: StoredBranch) => markReviewClosed(review)
    return this.#review(branchFileKey, own, (remote, record) => remote.closeReview(record))
  }

  async preview(
    branchFileKey: string,
    requestedDirection: unknown,
    requestedResolutions?: unknown,
  ): Promise<MergePreview> {
    const direction = checkDirection(requestedDirection)
    const resolutions = parseResolutions(requestedResolutions)
    return this.#records.runOnBranch(branchFileKey, async (record) => {
      requireActive(record)
      const shared = this.#sharedOf(record)
      await shared?.catchUpForPreview(record)
      const fetchBase = shared ? (mainSeq: number) => shared.fetchBase(record, mainSeq) : undefined
      return this.#previews.make(record, direction, resolutions, fetchBase)
    })
  }

  async openSide(previewId: string, side: unknown, picks?: unknown): Promise<OpenedFile> {
    return this.#previews.openSide(previewId, side, picks === undefined ? undefined : parseResolutions(picks))
  }

  applyUpdate(branchFileKey: string, input: MergeRequest): Promise<BranchRecord> {
    return this.#merging.updateFromMain(branchFileKey, input)
  }

  merge(branchFileKey: string, input: MergeRequest) {
    return this.#merging.merge(branchFileKey, input)
  }

  undoMerge(branchFileKey: string, step?: unknown): Promise<BranchRecord> {
    return step === 'begin'
      ? this.#merging.beginMergeUndo(branchFileKey)
      : this.#merging.finishMergeUndo(branchFileKey)
  }

  /**
   * Handles a change to any file: notifies the file's branches, and updates records if the change was an undo, a redo
   * or a restored version.
   */
  handleFileChange(change: Pick<FileChange, 'fileKey' | 'seq' | 'kind' | 'message'>) {
    const { fileKey, seq } = change
    const own = this.#records.findBranch(fileKey)
    const branches = this.#records.branchesOf(fileKey)
    for (const { branchFileKey, status } of branches)
      if (status === 'active') this.#notices.scheduleNotice(branchFileKey, seq)
    const isTurnable = own?.point !== undefined || branches.some(({ merge }) => merge?.undone)
    if (!isTurnable || !mayChangeBranchMarkers(change)) return
    this.#track(this.#follow(change), `what ${fileKey} holds wasn't noted`)
  }

  /** Resolves when all branch records have been updated to match their documents. */
  async idle(): Promise<void> {
    await this.#following
  }

  /**
   * Updates branch records after an undo or a restored version, which can change the updates and merges that a document
   * contains.
   */
  async #follow({ fileKey, kind }: Pick<FileChange, 'fileKey' | 'kind'>) {
    const marks = readBranchMarkers((await this.host.headTable(fileKey)).table)
    if (this.#records.findBranch(fileKey))
      await this.#records.change(fileKey, (record) => {
        const { base } = currentBaseOf(record, marks)
        return base.mainSeq === record.base.mainSeq ? record : { ...record, base }
      })
    // restoring an older version doesn't make a merged branch active again; only undoing the merge does
    const mayLeave = kind === 'undo' || kind === 'redo'
    for (const { branchFileKey } of this.#records.branchesOf(fileKey))
      await this.#records.change(branchFileKey, (record) => withStatusFromMain(record, marks, mayLeave))
  }

  handleWorkspaceEvent(event: WorkspaceEvent) {
    if (event.type === 'file.deleted') {
      this.forgetFile(event.fileKey)
      this.#separateBranchesOf(event.fileKey)
    }
    if (event.type !== 'file.updated') return
    const { fileKey, name, copyOf } = event.file
    // the user lost access to the branch, so this copy is now a separate file and its name doesn't concern the branch
    if (copyOf) return
    const known = this.#records.findBranch(fileKey)
    if (!known || known.name === name) return
    this.#records
      .change(fileKey, (record) => ({ ...record, name }))
      .catch((error) => this.host.log('warn', `branch ${fileKey}: rename failed`, error))
  }

  /**
   * Turns the branches of a deleted main file into separate files. Otherwise they would be hidden, since branches are
   * only listed with their main file.
   */
  #separateBranchesOf(mainFileKey: string) {
    for (const record of this.#records.branchesOf(mainFileKey)) {
      if (record.branchKey !== null) continue
      const { branchFileKey } = record
      this.forgetFile(branchFileKey)
      this.host
        .turnIntoSeparateFile(branchFileKey)
        .catch((error) => this.host.log('warn', `branch ${branchFileKey}: stays hidden`, error))
    }
  }

  forgetFile(fileKey: string) {
    this.#records.forget(fileKey)
    this.#previews.deletePreviewsOf(fileKey)
    this.#notices.cancelNotice(fileKey)
  }
}
