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
import type { BranchHost, StoredBranch } from './host.ts'
import { updateMarks, withMarks } from './marks.ts'
import { snapshotOf } from './preview.ts'
import type { Previews } from './previews.ts'
import { updated, versionTexts } from './records.ts'
import { type JoinedBranch, type RemoteBranches, recordOf } from './remote.ts'
import { type BranchShelf, plain } from './shelf.ts'

/** ms that a preview waits for what colleagues did last; then it shows what is here. */
const PREVIEW_PATIENCE = 3000
/** ms that a merge waits: it needs all that the rooms hold. */
const MERGE_PATIENCE = 20_000
/** Tries to make a version of a file that people edit just now. */
const TRIES = 10

const unreachable = () =>
  new StoreError('offline', t('Couldn’t reach this file’s room. Check your connection and try again.'))
const moved = () =>
  new StoreError('stale', t('The files changed since the preview. Review the changes again.'))

type Final = Awaited<ReturnType<Previews['final']>>

/** Branches of shared files: their records, merges and updates are the service's, this computer has copies. */
export class SharedBranches {
  /** Before that nobody looks for a branch's copy. */
  readonly #linked: Promise<void>

  constructor(
    readonly remote: RemoteBranches,
    private readonly host: BranchHost,
    private readonly shelf: BranchShelf,
    private readonly previews: Previews,
  ) {
    this.#linked = this.#linkAgain()
  }

  // ---------------------------------------------------------------- copies and their rooms

  async #linkAgain(): Promise<void> {
    const { host, remote, shelf } = this
    await shelf.load()
    for (const record of shelf.all())
      await remote
        .linkAgain(record)
        .catch((error) => host.log('warn', `branch ${record.branchFileKey} has no room`, error))
  }

  /** Lets go of the one that was reached when the other wasn't. */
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
      ;(await this.#catchUp(record, PREVIEW_PATIENCE))()
    } catch (error) {
      this.host.log('info', "branch preview: the copies aren't caught up", error)
    }
  }

  async caughtUp<T>(record: BranchRecord, step: () => Promise<T>): Promise<T> {
    const leave = await this.#catchUp(record, MERGE_PATIENCE)
    return step().finally(leave)
  }

  /** Where both rooms stand: only what was previewed may be merged, so the copies must be just that. */
  async #seqs({ mainFileKey, branchFileKey }: BranchRecord, { cached }: Final) {
    const { host, remote } = this
    for (const fileKey of [mainFileKey, branchFileKey])
      if (!(await remote.isCaughtUp(fileKey))) throw unreachable()
    const seqs = { mainSeq: remote.roomSeq(mainFileKey), branchSeq: remote.roomSeq(branchFileKey) }
    const heads = await Promise.all([host.headSeq(mainFileKey), host.headSeq(branchFileKey)])
    if (heads[0] === cached.mainHeadSeq && heads[1] === cached.branchHeadSeq) return seqs
    this.previews.drop(cached.previewId)
    throw moved()
  }

  // ---------------------------------------------------------------- records

  /** A version of the main file that is exactly what its room held at a frame. */
  async versionInRoom(mainFileKey: string, name: string): Promise<{ version: VersionRecord; seq: number }> {
    const { host, remote } = this
    const leave = await remote.catchUp(mainFileKey, MERGE_PATIENCE)
    try {
      for (let left = TRIES; left > 0; left--) {
        const [seq, head] = [remote.roomSeq(mainFileKey), await host.headSeq(mainFileKey)]
        const version = await host.addVersion(mainFileKey, { kind: 'branch', title: name })
        const isExact = version.seq === head && remote.roomSeq(mainFileKey) === seq
        if (isExact && (await remote.isCaughtUp(mainFileKey))) return { version, seq }
        await host.dropVersion(mainFileKey, version.id)
      }
      throw unreachable()
    } finally {
      leave()
    }
  }

  async create(main: FileMeta, branchFileKey: string, name: string, baseSeq: number): Promise<BranchRecord> {
    const { fileKey: mainFileKey } = main
    const { branch, mainVersionId } = await this.remote.create({ mainFileKey, branchFileKey, name, baseSeq })
    const record = recordOf(branch, { branchFileKey, mainFileKey })
    return this.shelf.save({ ...record, base: { ...record.base, mainVersionId } })
  }

  /** The service's word on a branch, over what only this computer knows. */
  #merged(record: StoredBranch, branch: Branch): StoredBranch {
    const { base, branchFileKey } = record
    // another copy of the main file may have its room by now
    const mainFileKey = this.remote.copyOf(branch.mainKey) ?? record.mainFileKey
    return { ...record, ...recordOf(branch, { branchFileKey, mainFileKey }), base }
  }

  async #take(branchFileKey: string, branch: Branch): Promise<void> {
    await this.shelf.change(branchFileKey, (record) => {
      const next = this.#merged(record, branch)
      return JSON.stringify(plain(next)) === JSON.stringify(plain(record)) ? record : next
    })
  }

  async list(mainFileKey: string, tab: BranchTab): Promise<BranchRecord[]> {
    const { host, remote, shelf } = this
    await this.#linked
    const rows = await remote.list(mainFileKey, tab)
    for (const { branch, branchFileKey } of rows) {
      if (!branchFileKey || !host.getMeta(branchFileKey)) continue
      await (shelf.known(branchFileKey)
        ? this.#take(branchFileKey, branch)
        : this.#adopt(branch, { branchFileKey, mainFileKey })
      ).catch((error) => host.log('warn', `branch ${branchFileKey}: couldn't be taken in`, error))
    }
    return rows.map(({ branch, branchFileKey }) => {
      const known = shelf.known(branchFileKey)
      return known ? plain(known) : recordOf(branch, { branchFileKey, mainFileKey })
    })
  }

  /** A branch that was made on another computer and opened here. */
  async #adopt(branch: Branch, files: { branchFileKey: string; mainFileKey: string }): Promise<void> {
    const { seq, snapshot } = await this.remote.base(branch.branchKey, 0)
    await this.host.writeBase(files.branchFileKey, snapshot)
    const record = recordOf(branch, files)
    const point = { mainSeq: seq, mainVersionId: null, at: record.createdAt }
    const saved = await this.shelf.save({ ...record, point })
    this.shelf.events.emit({ type: 'branch.updated', branch: saved })
  }

  /** A copy on this computer is the branch from now on. */
  async takeIn({ branchKey, ...files }: JoinedBranch): Promise<void> {
    await this.#adopt(await this.remote.get(branchKey), files)
  }

  /** Others may have renamed, reviewed or merged it meanwhile. */
  async refresh({ branchKey, branchFileKey }: BranchRecord): Promise<void> {
    await this.#take(branchFileKey, await this.remote.get(branchKey!))
  }

  async patch(record: StoredBranch, patch: Parameters<RemoteBranches['patch']>[1]): Promise<StoredBranch> {
    return this.#merged(record, await this.remote.patch(record.branchKey!, patch))
  }

  /** Brings the main file as an update on another computer had it. */
  async fetchBase({ branchKey, branchFileKey }: BranchRecord, mainSeq: number): Promise<void> {
    const { snapshot } = await this.remote.base(branchKey!, mainSeq)
    await this.host.writeBase(branchFileKey, snapshot, mainSeq)
  }

  mainHeadSeq = ({ mainFileKey }: BranchRecord) => this.remote.roomSeq(mainFileKey)

  // ---------------------------------------------------------------- merging

  /** The change comes back to this computer's copy as everybody's does: through its room. */
  async update(record: StoredBranch, final: Final): Promise<BranchRecord> {
    const { host, remote, shelf } = this
    const seqs = await this.#seqs(record, final)
    const { mainSeq } = seqs
    const base = snapshotOf(final.cached.tables.main)
    const batch = withMarks(final.result.batch, final.merged, updateMarks(record, mainSeq))
    const said = await remote.update(record, seqs, base, encodeMessage(batch))
    await host.writeBase(record.branchFileKey, base, mainSeq)
    const branch = await shelf.save(
      updated(this.#merged(record, said), { mainSeq, mainVersionId: null, at: host.now() }),
    )
    shelf.events.emit({ type: 'branch.updated', branch })
    return branch
  }

  async merge(record: StoredBranch, final: Final, input: { title?: unknown; description?: unknown }) {
    const { remote, shelf } = this
    const seqs = await this.#seqs(record, final)
    const texts = versionTexts(record, input)
    shelf.events.emit({ type: 'branch.merging', branch: plain(record) })
    const done = await remote.merge(record, seqs, texts, bytesOf(final.result.batch))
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
    const branch = await shelf.save(this.#merged(record, done.branch))
    shelf.events.emit({ type: 'branch.merged', branch })
    return { branch, version }
  }
}

const bytesOf = (batch: Message) => (batch.nodeChanges?.length ? encodeMessage(batch) : new Uint8Array())
