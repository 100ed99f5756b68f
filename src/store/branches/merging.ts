import { messageImageHashes } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import {
  type BranchRecord,
  StoreError,
  type SystemBatchKind,
  type VersionRecord,
} from '../../shared/store/index.ts'
import { type BranchRecords, withoutInternalFields } from './branch-records.ts'
import { parseResolutions } from './checks.ts'
import type { BranchHost, MergeUnderWay, StoredBranch, UpdateUnderWay } from './host.ts'
import { addBranchMarkers, createUpdateMarker, mergeMarkKey, readBranchMarkers } from './marks.ts'
import type { MergePreviews } from './merge-previews.ts'
import { encodeTable } from './preview-format.ts'
import {
  asMerged,
  isMergeIn,
  requireActive,
  versionTexts,
  wasUndoneWith,
  withMergeUndone,
  withUpdatedBase,
} from './records.ts'
import type { SharedBranches } from './shared.ts'

export interface MergeRequest {
  previewId: string
  resolutions?: unknown
  title?: unknown
  description?: unknown
}

/**
 * Carries out merges that the user has previewed: merges a branch into its main file, or updates a branch from its main
 * file. Each step is first noted in the branch's record. If the program ends in between, the merge is finished or
 * discarded when the record is next read.
 */
export class BranchMerger {
  /** Returns the object that handles branches of shared files, or null if the branch is local. */
  sharedBranchesOf: (record: BranchRecord) => SharedBranches | null = () => null

  constructor(
    private readonly host: BranchHost,
    private readonly records: BranchRecords,
    private readonly previews: MergePreviews,
  ) {
    records.finishInterrupted = (record) => this.#finishOrDiscard(record)
  }

  /** Merges the main file's changes into the branch. */
  async updateFromMain(
    branchFileKey: string,
    { previewId, resolutions }: MergeRequest,
  ): Promise<BranchRecord> {
    const picks = parseResolutions(resolutions)
    const { host, records } = this
    return records.runOnBranch(branchFileKey, async (record) => {
      requireActive(record)
      const { mainFileKey } = record
      const final = () => this.previews.final(record, previewId, 'update', picks)
      const shared = this.sharedBranchesOf(record)
      if (shared) {
        const branch = await shared.runWhenUpToDate(record, async () =>
          shared.updateFromMain(record, await final()),
        )
        this.previews.deletePreview(previewId)
        return branch
      }
      const { cached, result, merged } = await final()
      const { mainHeadSeq: mainSeq, branchHeadSeq: expectSeq, tables } = cached
      await host.addVersion(branchFileKey, { kind: 'autosave' })
      const version = await host.addVersion(mainFileKey, { kind: 'autosave' })
      // this base is only used once the branch's document refers to it, so it can be saved first
      if (version.seq === mainSeq)
        await host.writeBaseFromVersion(branchFileKey, mainFileKey, version.id, mainSeq)
      else await host.writeBase(branchFileKey, encodeTable(tables.main), mainSeq)
      const base = { mainSeq, mainVersionId: null, at: host.now() }
      const updating: UpdateUnderWay = { expectSeq, base }
      const batch = addBranchMarkers(result.batch, merged, createUpdateMarker(record, mainSeq))
      const options = { kind: 'update', label: 'Updated from main', expectSeq } as const
      const begun = { ...record, updating }
      await this.#append(branchFileKey, begun, batch, options)
      const branch = await this.#finishUpdate(begun, updating)
      this.previews.deletePreview(previewId)
      return branch
    })
  }

  async #finishUpdate({ updating: _, ...record }: StoredBranch, { base }: UpdateUnderWay) {
    await this.host.addVersion(record.branchFileKey, { kind: 'update' })
    const branch = await this.records.save(withUpdatedBase(record, base))
    this.records.events.emit({ type: 'branch.updated', branch })
    return branch
  }

  async #append(
    fileKey: string,
    begun: StoredBranch,
    batch: Message,
    options: { kind: SystemBatchKind; label: string; expectSeq: number },
  ) {
    await this.records.save(begun)
    try {
      const blobRefsAdded = [...messageImageHashes(batch)]
      await this.host.appendSystem(fileKey, encodeMessage(batch), { ...options, blobRefsAdded })
    } catch (error) {
      await this.#finishOrDiscard(begun).catch((fault) =>
        this.host.log('warn', `branch ${begun.branchFileKey}: a ${options.kind} was cut short`, fault),
      )
      throw error
    }
  }

  async merge(
    branchFileKey: string,
    input: MergeRequest,
  ): Promise<{ branch: BranchRecord; version: VersionRecord }> {
    const picks = parseResolutions(input.resolutions)
    const { host, records } = this
    const { mainFileKey } = await records.get(branchFileKey)
    const task = async (record: StoredBranch) => {
      requireActive(record)
      if (host.isTrashed(mainFileKey))
        throw new StoreError('trashed', t('The main file is in Trash. Restore it first.'))
      const looked = () => this.previews.final(record, input.previewId, 'merge', picks)
      const shared = this.sharedBranchesOf(record)
      if (shared) {
        const done = await shared.runWhenUpToDate(record, async () =>
          shared.merge(record, await looked(), input),
        )
        this.previews.deletePreview(input.previewId)
        return done
      }
      const final = await looked()
      const { mainHeadSeq: expectSeq, mainMarks } = final.cached
      const before = await host.addVersion(mainFileKey, { kind: 'autosave', isKept: true })
      await host.addVersion(branchFileKey, { kind: 'autosave' })
      const merging: MergeUnderWay = {
        ...versionTexts(record, input),
        expectSeq,
        preMergeVersionId: before.id,
        by: host.user(),
        at: host.now(),
      }
      const marks = new Map([...mainMarks, [mergeMarkKey(record), String(expectSeq + 1)]])
      const batch = addBranchMarkers(final.result.batch, final.merged, marks)
      const options = { kind: 'merge', label: `Merged ${record.name}`, expectSeq } as const
      const begun = { ...record, merging }
      records.events.emit({ type: 'branch.merging', branch: withoutInternalFields(record) })
      await this.#append(mainFileKey, begun, batch, options)
      const done = await this.#finishMerge(begun, merging)
      this.previews.deletePreview(input.previewId)
      return done
    }
    return records.runInQueue(mainFileKey, () => records.runOnBranch(branchFileKey, task))
  }

  async #finishMerge({ merging: _, ...record }: StoredBranch, merging: MergeUnderWay) {
    const { host, records } = this
    const { title, description, preMergeVersionId, expectSeq, by, at } = merging
    const input = { kind: 'merge', title, description } as const
    const version = await host.addVersion(record.mainFileKey, input)
    await host.addVersion(record.branchFileKey, input)
    const versions = { mergeVersionId: version.id, preMergeVersionId, seq: expectSeq + 1 }
    const branch = await records.save(asMerged(record, versions, by, at))
    records.events.emit({ type: 'branch.merged', branch })
    return { branch, version }
  }

  /**
   * Handles a merge or update that was interrupted: finishes it if the file already contains its change, and discards
   * it otherwise. Returns the resulting record.
   */
  async #finishOrDiscard(record: StoredBranch): Promise<StoredBranch> {
    const { merging, updating, ...before } = record
    if (!merging && !updating) return record
    const { host, records } = this
    const { mainFileKey, branchFileKey } = record
    if (merging && (await host.batchKindAt(mainFileKey, merging.expectSeq + 1)) === 'merge')
      await this.#finishMerge(record, merging)
    else if (updating && (await host.batchKindAt(branchFileKey, updating.expectSeq + 1)) === 'update')
      await this.#finishUpdate(record, updating)
    else await records.save(before)
    // records may still be loading, so the new one isn't necessarily in memory
    return records.findBranch(branchFileKey) ?? before
  }

  /**
   * Notes that the main file is about to be restored to its state before the merge. If the process is killed in
   * between, `finishInterruptedUndos` finishes the work.
   */
  beginMergeUndo(branchFileKey: string): Promise<BranchRecord> {
    return this.records.change(branchFileKey, (record) => {
      const { merge } = withMergeUndone(record)
      return merge ? { ...record, merge: { seq: merge.seq, undoing: true } } : record
    })
  }

  /**
   * Marks a branch as not merged, after the main file was restored to its state before the merge. Branches that were
   * merged later are marked too, because that state doesn't contain their merges either.
   */
  async finishMergeUndo(branchFileKey: string): Promise<BranchRecord> {
    const { host, records } = this
    const first = await records.get(branchFileKey)
    const main = readBranchMarkers((await host.headTable(first.mainFileKey)).table)
    for (const other of records.branchesOf(first.mainFileKey))
      if (wasUndoneWith(other, first, main)) await records.change(other.branchFileKey, withMergeUndone)
    return records.change(branchFileKey, withMergeUndone)
  }

  /**
   * Finishes undoing merges after the process was killed in between. If the main file still contains a merge, its undo
   * is cancelled.
   */
  async finishInterruptedUndos(): Promise<void> {
    const { host, records } = this
    for (const record of records.all()) {
      const { branchFileKey, mainFileKey, merge } = record
      if (!merge?.undoing) continue
      const main = readBranchMarkers((await host.headTable(mainFileKey)).table)
      if (!isMergeIn(main, record)) await this.finishMergeUndo(branchFileKey)
      else await records.change(branchFileKey, (now) => ({ ...now, merge: { seq: merge.seq } }))
    }
  }
}
