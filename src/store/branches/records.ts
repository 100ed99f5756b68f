import { t } from '../../shared/i18n/index.ts'
import { type BranchRecord, type BranchTab, StoreError } from '../../shared/store/index.ts'
import { invalid } from '../workspace/rules.ts'
import { cleanText } from './checks.ts'
import { closed, isOpen, type Person } from './reviews.ts'

interface BranchPoint {
  branchFileKey: string
  mainFileKey: string
  name: string
  user: Person
  now: number
  /** the main file's version that the branch begins with */
  version: { id: string; seq: number }
}

export function newBranch({
  branchFileKey,
  mainFileKey,
  name,
  user,
  now,
  version,
}: BranchPoint): BranchRecord {
  return {
    branchFileKey,
    mainFileKey,
    mainKey: null,
    branchKey: null,
    name,
    createdBy: { ...user },
    createdAt: now,
    status: 'active',
    base: { mainSeq: version.seq, mainVersionId: version.id, at: now },
    mainSeenSeq: version.seq,
    archivedAt: null,
    mergedAt: null,
    mergedBy: null,
    mergeVersionId: null,
    review: null,
  }
}

export function requireActive(record: BranchRecord) {
  if (record.status === 'merged') throw invalid(t('This branch was merged'))
  if (record.status !== 'active') throw invalid(t('This branch is archived. Restore it first.'))
}

export const archived = (record: BranchRecord, now: number): BranchRecord =>
  record.status === 'active' ? { ...record, status: 'archived', archivedAt: now } : record

export function restored(record: BranchRecord): BranchRecord {
  if (record.status === 'merged') throw invalid(t("A merged branch can't be restored. Duplicate it instead."))
  return { ...record, status: 'active', archivedAt: null }
}

/** The branch holds all that the main file held at this point. */
export const updated = (record: BranchRecord, mainSeq: number, now: number): BranchRecord => ({
  ...record,
  base: { mainSeq, mainVersionId: null, at: now },
  mainSeenSeq: mainSeq,
})

export interface MergeVersions {
  mergeVersionId: string
  preMergeVersionId: string
}

export const merged = (
  record: BranchRecord,
  versions: MergeVersions,
  user: Person,
  now: number,
): BranchRecord => ({
  ...record,
  ...versions,
  status: 'merged',
  mergedAt: now,
  mergedBy: user.id,
  archivedAt: record.archivedAt ?? now,
  review: isOpen(record.review) ? closed(record.review) : record.review,
})

/** Active again, so that it can be changed and merged once more. The main file is restored on its own. */
export function unmerged(record: BranchRecord): BranchRecord {
  if (record.status !== 'merged') throw invalid(t("This branch wasn't merged"))
  if (record.branchKey !== null || !record.preMergeVersionId) throw invalid(t("This merge can't be undone"))
  return {
    ...record,
    status: 'active',
    mergedAt: null,
    mergedBy: null,
    mergeVersionId: null,
    preMergeVersionId: null,
    archivedAt: null,
  }
}

export function versionTexts(record: BranchRecord, input: { title?: unknown; description?: unknown }) {
  return { title: cleanText(input.title) || record.name, description: cleanText(input.description) || null }
}

/** Newest first. */
export function listed(
  records: Iterable<BranchRecord>,
  mainFileKey: string,
  tab: BranchTab,
  user: Person,
): BranchRecord[] {
  const isShown = ({ status, createdBy }: BranchRecord) =>
    tab === 'yours' ? createdBy.id === user.id : (status === 'active') === (tab === 'active')
  const own = [...records].filter((record) => record.mainFileKey === mainFileKey && isShown(record))
  return own.sort((a, b) => b.createdAt - a.createdAt).map((record) => structuredClone(record))
}

export const noBranch = (fileKey: string) => new StoreError('not-found', `no branch ${fileKey}`)
