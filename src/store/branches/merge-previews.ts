import type { NodeTable } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type MergeDirection,
  MergeInvalidError,
  type MergeResolutions,
  mergeDocuments,
} from '../../shared/merge/index.ts'
import { type MergePreview, type OpenedFile, StoreError } from '../../shared/store/index.ts'
import { newFileKey } from '../workspace/rules.ts'
import { checkSide } from './checks.ts'
import type { BranchHost, StoredBranch } from './host.ts'
import { type BranchMarkers, removeBranchMarkers } from './marks.ts'
import {
  createMergePreview,
  documentAsOpenedFile,
  encodeTable,
  type PreviewedHeads,
} from './preview-format.ts'
import { currentBaseOf } from './records.ts'

/** Maximum number of previews in memory. Each one contains three whole documents. */
const MAX_PREVIEWS = 4
const MAX_PREVIEW_AGE_MS = 30 * 60_000

export interface CachedPreview extends PreviewedHeads {
  /**
   * The branch's record. Its `base` fits the branch's current document, which may have been restored to an older state.
   */
  branch: StoredBranch
  mainMarks: BranchMarkers
  tables: { base: NodeTable; main: NodeTable; branch: NodeTable }
  /** Version numbers of library components, by library, component and content hash. Null if the version is unknown. */
  versions: Map<string, number | null>
  resolutions: MergeResolutions
  at: number
}

const filesChangedError = () =>
  new StoreError('stale', t('The files changed since the preview. Review the changes again.'))
const copyId = (...parts: string[]) => parts.join(' ')

/** Computes the results of merges in advance. They stay in memory until they are applied or outdated. */
export class MergePreviews {
  readonly #cached = new Map<string, CachedPreview>()

  constructor(private readonly host: BranchHost) {}

  async make(
    record: StoredBranch,
    direction: MergeDirection,
    resolutions: MergeResolutions,
    /** Downloads the base version of an update that was made on another device. */
    fetchBase?: (mainSeq: number) => Promise<void>,
  ): Promise<MergePreview> {
    const { host } = this
    const { branchFileKey, mainFileKey } = record
    await Promise.all([host.flush(mainFileKey), host.flush(branchFileKey)])
    const [main, own] = await Promise.all([host.headTable(mainFileKey), host.headTable(branchFileKey)])
    const mainMarks = removeBranchMarkers(main.table)
    const { base: point, key } = currentBaseOf(record, removeBranchMarkers(own.table))
    const base = await host.readBase(branchFileKey, key).catch(async (error) => {
      if (key === undefined || !fetchBase) throw error
      await fetchBase(key)
      return host.readBase(branchFileKey, key)
    })
    removeBranchMarkers(base)
    this.deletePreviewsOf(branchFileKey, direction)
    const cached: CachedPreview = {
      previewId: newFileKey(),
      direction,
      branch: { ...record, base: point },
      mainMarks,
      mainHeadSeq: main.seq,
      branchHeadSeq: own.seq,
      tables: { base, main: main.table, branch: own.table },
      versions: await this.#findLibraryVersions(main.table, own.table),
      resolutions,
      at: host.now(),
    }
    const { result } = this.#run(cached, resolutions)
    this.#cached.set(cached.previewId, cached)
    this.#deleteOldPreviews()
    return createMergePreview(cached, result)
  }

  #run({ tables, direction, versions }: CachedPreview, resolutions: MergeResolutions) {
    const libraryVersion = (...copy: [string, string, string]) => versions.get(copyId(...copy))
    try {
      return mergeDocuments({ ...tables, direction, resolutions }, { libraryVersion })
    } catch (error) {
      if (!(error instanceof MergeInvalidError)) throw error
      throw new StoreError('invalid', error.message, { guids: error.guids })
    }
  }

  /**
   * Looks up the library versions of components that differ between both files, so that the merge itself needs no
   * asynchronous calls.
   */
  async #findLibraryVersions(main: NodeTable, branch: NodeTable): Promise<CachedPreview['versions']> {
    const versions: CachedPreview['versions'] = new Map()
    for (const [guid, { sourceLibraryKey, key = '', version }] of main.nodes) {
      const other = branch.nodes.get(guid)?.version
      if (!sourceLibraryKey || !version || !other || other === version) continue
      for (const hash of [version, other]) {
        const id = copyId(sourceLibraryKey, key, hash)
        if (versions.has(id)) continue
        const found = await this.host.libraryVersionOf(sourceLibraryKey, key, hash).catch(() => null)
        versions.set(id, found)
      }
    }
    return versions
  }

  #get(previewId: string): CachedPreview {
    const cached = this.#cached.get(previewId)
    if (!cached) throw filesChangedError()
    return cached
  }

  /** Opens one of the documents of a preview for viewing: base, main file, branch or merged result. */
  openSide(previewId: string, requestedSide: unknown, pickedResolutions?: MergeResolutions): OpenedFile {
    const cached = this.#get(previewId)
    const side = checkSide(requestedSide)
    const { tables, branch, direction, mainHeadSeq, branchHeadSeq, resolutions } = cached
    const isOfBranch = side === 'branch' || (side === 'merged' && direction === 'update')
    const table =
      side === 'merged' ? this.#run(cached, pickedResolutions ?? resolutions).merged.toTable() : tables[side]
    const own = this.host.getMeta(branch.branchFileKey)
    const meta = isOfBranch ? own : (this.host.getMeta(branch.mainFileKey) ?? own)
    if (!meta) throw filesChangedError()
    const seq = side === 'base' ? branch.base.mainSeq : isOfBranch ? branchHeadSeq : mainHeadSeq
    return documentAsOpenedFile(meta, encodeTable(table), seq)
  }

  /**
   * Returns the merge that is about to be saved. Throws if a file has changed since the preview or a conflict isn't
   * resolved.
   */
  async final(
    record: StoredBranch,
    previewId: string,
    direction: MergeDirection,
    resolutions: MergeResolutions,
  ) {
    const { host } = this
    const { branchFileKey, mainFileKey } = record
    const cached = this.#get(previewId)
    if (cached.branch.branchFileKey !== branchFileKey || cached.direction !== direction)
      throw new StoreError('stale', t('This preview is for another change. Review the changes again.'))
    await Promise.all([host.flush(mainFileKey), host.flush(branchFileKey)])
    const heads = await Promise.all([host.headSeq(mainFileKey), host.headSeq(branchFileKey)])
    if (heads[0] !== cached.mainHeadSeq || heads[1] !== cached.branchHeadSeq) {
      this.deletePreview(previewId)
      throw filesChangedError()
    }
    const { result, merged } = this.#run(cached, resolutions)
    const { unresolved } = result
    if (unresolved.length > 0)
      throw new StoreError('invalid', t('Resolve every conflict first'), { unresolved })
    return { cached, result, merged }
  }

  deletePreview(previewId: string) {
    this.#cached.delete(previewId)
  }

  deletePreviewsOf(branchFileKey: string, direction?: MergeDirection) {
    for (const [id, cached] of this.#cached) {
      const isOne = direction === undefined || cached.direction === direction
      if (isOne && cached.branch.branchFileKey === branchFileKey) this.#cached.delete(id)
    }
  }

  #deleteOldPreviews() {
    const tooOld = this.host.now() - MAX_PREVIEW_AGE_MS
    for (const [id, { at }] of this.#cached)
      if (at < tooOld || this.#cached.size > MAX_PREVIEWS) this.#cached.delete(id)
  }
}
