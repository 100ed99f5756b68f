import { isOpenReview, markReviewClosed, type Person } from '../../shared/branches/reviews.ts'
import { t } from '../../shared/i18n/index.ts'
import { type BranchRecord, type BranchTab, StoreError } from '../../shared/store/index.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { cleanText } from './checks.ts'
import type { BranchBase, StoredBranch } from './host.ts'
import { type BranchMarkers, lastUpdateIn, mergeMarkKey } from './marks.ts'

interface BranchPoint {
  branchFileKey: string
  mainFileKey: string
  name: string
  user: Person
  now: number
  /** The main file's version that the branch starts from. */
  version: { id: string; seq: number }
}

export function createBranchRecord({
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
  if (record.status === 'merged') throw invalidInputError(t('This branch was merged'))
  if (record.status !== 'active') throw invalidInputError(t('This branch is archived. Restore it first.'))
}

export const asArchived = (record: StoredBranch, now: number): StoredBranch =>
  record.status === 'active' ? { ...record, status: 'archived', archivedAt: now } : record

export function asRestored(record: StoredBranch): StoredBranch {
  if (record.status === 'merged')
    throw invalidInputError(t("A merged branch can't be restored. Duplicate it instead."))
  return { ...record, status: 'active', archivedAt: null }
}

/**
 * Returns the base for the next merge: the state of the main file that the branch's document contains. Marks in the
 * document say which state that is. `key` is the number under which the base is saved, or undefined for the base from
 * the branch's creation.
 */
export function currentBaseOf(
  record: StoredBranch,
  markers: BranchMarkers,
): { base: BranchBase; key: number | undefined } {
  const mainSeq = lastUpdateIn(record, markers)
  if (mainSeq === null) return { base: record.point ?? record.base, key: undefined }
  const isLast = record.base.mainSeq === mainSeq
  return { base: isLast ? record.base : { mainSeq, mainVersionId: null, at: record.createdAt }, key: mainSeq }
}

/** Returns a branch's record after an update. The branch now contains all of the main file's changes up to `base`. */
export const withUpdatedBase = (record: StoredBranch, base: BranchBase): StoredBranch => ({
  ...record,
  point: record.point ?? record.base,
  base,
  mainSeenSeq: base.mainSeq,
})

export interface MergeVersions {
  mergeVersionId: string
  preMergeVersionId: string
}

export const asMerged = (
  record: StoredBranch,
  { seq, ...versions }: MergeVersions & { seq: number },
  user: Person,
  now: number,
): StoredBranch => ({
  ...record,
  ...versions,
  merge: { seq },
  status: 'merged',
  mergedAt: now,
  mergedBy: user.id,
  archivedAt: record.archivedAt ?? now,
  review: isOpenReview(record.review) ? markReviewClosed(record.review) : record.review,
})

/**
 * Returns a branch's record after its merge was undone. The branch is active, so it can be edited and merged again. The
 * main file has to be restored separately.
 */
export function withMergeUndone(record: StoredBranch): StoredBranch {
  if (record.status !== 'merged') throw invalidInputError(t("This branch wasn't merged"))
  if (record.branchKey !== null || !record.preMergeVersionId)
    throw invalidInputError(t("This merge can't be undone"))
  const { merge, mergedAt, mergedBy, mergeVersionId, preMergeVersionId, archivedAt } = record
  const undone = { mergedAt, mergedBy, mergeVersionId, preMergeVersionId, archivedAt }
  return {
    ...record,
    status: 'active',
    mergedAt: null,
    mergedBy: null,
    mergeVersionId: null,
    preMergeVersionId: null,
    archivedAt: null,
    ...(merge && { merge: { seq: merge.seq, undone } }),
  }
}

const isUnmergeable = ({ status, branchKey, preMergeVersionId }: BranchRecord) =>
  status === 'merged' && branchKey === null && Boolean(preMergeVersionId)

/** Whether undoing the merge of `undoneBranch` also removed this branch's later merge from the main file. */
export const wasUndoneWith = (
  record: StoredBranch,
  undoneBranch: StoredBranch,
  mainMarkers: BranchMarkers,
): boolean =>
  isUnmergeable(record) &&
  record.merge !== undefined &&
  record.merge.seq > (undoneBranch.merge?.seq ?? Number.POSITIVE_INFINITY) &&
  !isMergeIn(mainMarkers, record)

/** Whether the main file contains the branch's latest merge. */
export const isMergeIn = (main: BranchMarkers, record: StoredBranch) =>
  record.merge !== undefined && main.get(mergeMarkKey(record)) === String(record.merge.seq)

/**
 * Updates a branch's status after a change to the main file. If the file contains the branch's undone merge again, the
 * branch counts as merged. If the file no longer contains the merge, the branch becomes active, but only with
 * `mayReactivate`.
 */
export function withStatusFromMain(
  record: StoredBranch,
  mainMarkers: BranchMarkers,
  mayReactivate: boolean,
): StoredBranch {
  const undone = record.merge?.undone
  if (!undone) return record
  if (record.status === 'active' && isMergeIn(mainMarkers, record))
    return { ...record, ...undone, status: 'merged' }
  return mayReactivate && isUnmergeable(record) && !isMergeIn(mainMarkers, record)
    ? withMergeUndone(record)
    : record
}

export function versionTexts(record: BranchRecord, input: { title?: unknown; description?: unknown }) {
  return { title: cleanText(input.title) || record.name, description: cleanText(input.description) || null }
}

/** Returns copies of a main file's branches for one tab of the list of branches, newest first. */
export function branchesForTab(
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

export const missingBranchError = (fileKey: string) => new StoreError('not-found', `no branch ${fileKey}`)
