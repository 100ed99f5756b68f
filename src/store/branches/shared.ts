import type { Branch } from '../../shared/cloud/records.ts'
import { t } from '../../shared/i18n/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import {
  type BranchRecord,
  type BranchTab,
  type FileMeta,
  StoreError,
  type VersionRecord,
} from '../../shared/store/index.ts'
import { type BranchRecords, withoutInternalFields } from './branch-records.ts'
import type { BranchHost, StoredBranch } from './host.ts'
import { addBranchMarkers, createUpdateMarker } from './marks.ts'
import type { MergePreviews } from './merge-previews.ts'
import { encodeTable } from './preview-format.ts'
import { versionTexts, withUpdatedBase } from './records.ts'
import { type JoinedBranch, type RemoteBranches, toBranchRecord } from './remote.ts'

/** How long a preview waits for other users' latest changes, in ms. After that, it shows the state on this device. */
const PREVIEW_TIMEOUT_MS = 3000
/** How long a merge waits for other users' latest changes, in ms. It fails without them. */
const MERGE_TIMEOUT_MS = 20_000
/** How often to try to save a version of a file that others are editing at the same time. */
const MAX_VERSION_ATTEMPTS = 10

const serviceUnreachableError = () =>
  new StoreError('offline', t('Couldn’t reach this file’s room. Check your connection and try again.'))
const filesChangedError = () =>
  new StoreError('stale', t('The files changed since the preview. Review the changes again.'))

type Final = Awaited<ReturnType<MergePreviews['final']>>

/**
 * Handles branches of shared files. The cloud service keeps their records and carries out merges and updates, while
 * this device has local copies.
 */
export class SharedBranches {
  /** Resolves when all local branches are connected with the service, so that their copies can be found. */
  readonly #linked: Promise<void>

  constructor(
    readonly remote: RemoteBranches,
    private readonly host: BranchHost,
    private readonly records: BranchRecords,
    private readonly previews: MergePreviews,
  ) {
    this.#linked = this.#linkAgain()
  }

  async #linkAgain(): Promise<void> {
    const { host, remote, records } = this
    await records.load()
    for (const record of records.all())
      await remote
        .reconnect(record)
        .catch((error) => host.log('warn', `branch ${record.branchFileKey} has no room`, error))
  }

  /**
   * Waits until the local copies of both files are up to date. They stay connected until the returned function is
   * called. If one fails, both are disconnected.
   */
  async #catchUp({ mainFileKey, branchFileKey }: BranchRecord, patience: number): Promise<() => void> {
    const found = await Promise.allSettled(
      [mainFileKey, branchFileKey].map((fileKey) => this.remote.catchUp(fileKey, patience)),
    )
    const leave = () => {
      for (const each of found) if (each.status === 'fulfilled') each.value()
    }
    const failed = found.find((each) => each.status === 'rejected')
    if (!failed) return leave
    leave()
    throw failed.reason
  }

  async catchUpForPreview(record: BranchRecord): Promise<void> {
    try {
      ;(await this.#catchUp(record, PREVIEW_TIMEOUT_MS))()
    } catch (error) {
      this.host.log('info', "branch preview: the copies aren't caught up", error)
    }
  }

  async runWhenUpToDate<T>(record: BranchRecord, step: () => Promise<T>): Promise<T> {
    const leave = await this.#catchUp(record, MERGE_TIMEOUT_MS)
    return step().finally(leave)
  }

  /**
   * Returns the numbers of the latest changes to both files at the service. Throws if the local copies have changed
   * since the preview, because only previewed changes may be merged.
   */
  async #checkServiceSeqs({ mainFileKey, branchFileKey }: BranchRecord, { cached }: Final) {
    const { host, remote } = this
    for (const fileKey of [mainFileKey, branchFileKey])
      if (!(await remote.isCaughtUp(fileKey))) throw serviceUnreachableError()
    const seqs = { mainSeq: remote.roomSeq(mainFileKey), branchSeq: remote.roomSeq(branchFileKey) }
    const heads = await Promise.all([host.headSeq(mainFileKey), host.headSeq(branchFileKey)])
    if (heads[0] === cached.mainHeadSeq && heads[1] === cached.branchHeadSeq) return seqs
    this.previews.deletePreview(cached.previewId)
    throw filesChangedError()
  }

  /**
   * Saves a version of the main file for a new branch. Returns it with `seq`, the number of the last change at the
   * service that the version contains. If other users change the file while the version is being saved, tries again.
   */
  async createMatchingVersion(
    mainFileKey: string,
    name: string,
  ): Promise<{ version: VersionRecord; seq: number }> {
    const { host, remote } = this
    const leave = await remote.catchUp(mainFileKey, MERGE_TIMEOUT_MS)
    try {
      for (let left = MAX_VERSION_ATTEMPTS; left > 0; left--) {
        const [seq, head] = [remote.roomSeq(mainFileKey), await host.headSeq(mainFileKey)]
        const version = await host.addVersion(mainFileKey, { kind: 'branch', title: name })
        const isExact = version.seq === head && remote.roomSeq(mainFileKey) === seq
        if (isExact && (await remote.isCaughtUp(mainFileKey))) return { version, seq }
        await host.dropVersion(mainFileKey, version.id)
      }
      throw serviceUnreachableError()
    } finally {
      leave()
    }
  }

  async create(main: FileMeta, branchFileKey: string, name: string, baseSeq: number): Promise<BranchRecord> {
    const { fileKey: mainFileKey } = main
    const { branch, mainVersionId } = await this.remote.create({ mainFileKey, branchFileKey, name, baseSeq })
    const record = toBranchRecord(branch, { branchFileKey, mainFileKey })
    return this.records.save({ ...record, base: { ...record.base, mainVersionId } })
  }

  /** Returns a branch's record with the latest data from the service. Fields that the service doesn't have are kept. */
  #withServiceData(record: StoredBranch, branch: Branch): StoredBranch {
    const { base, branchFileKey } = record
    // the record may still name an older local copy of the main file
    const mainFileKey = this.remote.localCopyOf(branch.mainKey) ?? record.mainFileKey
    return { ...record, ...toBranchRecord(branch, { branchFileKey, mainFileKey }), base }
  }

  async #take(branchFileKey: string, branch: Branch): Promise<void> {
    await this.records.change(branchFileKey, (record) => {
      const next = this.#withServiceData(record, branch)
      return JSON.stringify(withoutInternalFields(next)) === JSON.stringify(withoutInternalFields(record))
        ? record
        : next
    })
  }

  async loadAndStoreBranches(mainFileKey: string, tab: BranchTab): Promise<BranchRecord[]> {
    const { host, remote, records } = this
    await this.#linked
    const rows = await remote.list(mainFileKey, tab)
    for (const { branch, branchFileKey } of rows) {
      if (!branchFileKey || !host.getMeta(branchFileKey)) continue
      await (records.findBranch(branchFileKey)
        ? this.#take(branchFileKey, branch)
        : this.#createRecord(branch, { branchFileKey, mainFileKey })
      ).catch((error) => host.log('warn', `branch ${branchFileKey}: couldn't be taken in`, error))
    }
    return rows.map(({ branch, branchFileKey }) => {
      const known = records.findBranch(branchFileKey)
      return known ? withoutInternalFields(known) : toBranchRecord(branch, { branchFileKey, mainFileKey })
    })
  }

  /** Creates the local record of a branch that was created on another device. */
  async #createRecord(branch: Branch, files: { branchFileKey: string; mainFileKey: string }): Promise<void> {
    const { seq, snapshot } = await this.remote.base(branch.branchKey, 0)
    await this.host.writeBase(files.branchFileKey, snapshot)
    const record = toBranchRecord(branch, files)
    const point = { mainSeq: seq, mainVersionId: null, at: record.createdAt }
    const saved = await this.records.save({ ...record, point })
    this.records.events.emit({ type: 'branch.updated', branch: saved })
  }

  /** Registers a local file as the copy of a branch from another device. */
  async registerBranch({ branchKey, ...files }: JoinedBranch): Promise<void> {
    await this.#createRecord(await this.remote.get(branchKey), files)
  }

  /** Loads a branch's record from the service again. Other users may have renamed, reviewed or merged the branch. */
  async refresh({ branchKey, branchFileKey }: BranchRecord): Promise<void> {
    await this.#take(branchFileKey, await this.remote.get(branchKey!))
  }

  async patch(record: StoredBranch, patch: Parameters<RemoteBranches['patch']>[1]): Promise<StoredBranch> {
    return this.#withServiceData(record, await this.remote.patch(record.branchKey!, patch))
  }

  /** Downloads the main file's state that another device used to update the branch. */
  async fetchBase({ branchKey, branchFileKey }: BranchRecord, mainSeq: number): Promise<void> {
    const { snapshot } = await this.remote.base(branchKey!, mainSeq)
    await this.host.writeBase(branchFileKey, snapshot, mainSeq)
  }

  mainHeadSeq = ({ mainFileKey }: BranchRecord) => this.remote.roomSeq(mainFileKey)

  /**
   * Updates a branch from its main file. The service applies the change, and the local copy then receives it like other
   * users' changes.
   */
  async updateFromMain(record: StoredBranch, checkedMerge: Final): Promise<BranchRecord> {
    const { host, remote, records } = this
    const seqs = await this.#checkServiceSeqs(record, checkedMerge)
    const { mainSeq } = seqs
    const base = encodeTable(checkedMerge.cached.tables.main)
    const batch = addBranchMarkers(
      checkedMerge.result.batch,
      checkedMerge.merged,
      createUpdateMarker(record, mainSeq),
    )
    const said = await remote.update(record, seqs, base, encodeMessage(batch))
    await host.writeBase(record.branchFileKey, base, mainSeq)
    const branch = await records.save(
      withUpdatedBase(this.#withServiceData(record, said), { mainSeq, mainVersionId: null, at: host.now() }),
    )
    records.events.emit({ type: 'branch.updated', branch })
    return branch
  }

  async merge(record: StoredBranch, checkedMerge: Final, input: { title?: unknown; description?: unknown }) {
    const { remote, records } = this
    const seqs = await this.#checkServiceSeqs(record, checkedMerge)
    const texts = versionTexts(record, input)
    records.events.emit({ type: 'branch.merging', branch: withoutInternalFields(record) })
    const done = await remote.merge(record, seqs, texts, encodeBatch(checkedMerge.result.batch))
    const version = await remote.version(record.mainFileKey, done.versionId).catch(
      (): VersionRecord => ({
        id: done.versionId,
        kind: 'merge',
        ...texts,
        createdAt: this.host.now(),
        seq: done.mainSeq,
        sizeBytes: 0,
        blobRefs: [],
        restoredFrom: null,
        libraryVersion: null,
      }),
    )
    const branch = await records.save(this.#withServiceData(record, done.branch))
    records.events.emit({ type: 'branch.merged', branch })
    return { branch, version }
  }
}

const encodeBatch = (batch: Message) => (batch.nodeChanges?.length ? encodeMessage(batch) : new Uint8Array())
