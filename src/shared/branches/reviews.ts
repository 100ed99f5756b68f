// State changes of a branch's review. The store and the cloud service share them, so that local and shared files behave
// the same.
import { t } from '../i18n/index.ts'
import type { BranchReview, BranchReviewer, ReviewVerdict } from '../store/branches.ts'
import { StoreError } from '../store/errors.ts'

export interface Person {
  id: string | null
  name: string | null
}

type Review = BranchReview | null

/** Id of a reviewer who isn't signed in. */
const LOCAL = 'local'
const invalidInputError = (message: string) => new StoreError('invalid', message)
const noOpenReviewError = (review: Review) =>
  invalidInputError(review ? t('This review was closed.') : t('No review was requested'))
const cleanText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
const isVerdict = (value: unknown): value is ReviewVerdict =>
  value === 'approved' || value === 'changes-suggested'
export const isOpenReview = (review: Review): review is BranchReview =>
  review !== null && review.state !== 'closed'

/** Requests a review, or requests it again. Earlier verdicts are discarded. */
export function createOrRestartReview(
  review: Review,
  input: { reviewerIds?: unknown; description?: unknown } | undefined,
  { user, now, newId }: { user: Person; now: number; newId: () => string },
): BranchReview {
  const before = isOpenReview(review) ? review : null
  const given = Array.isArray(input?.reviewerIds) ? input.reviewerIds : []
  const ids = [...new Set(given)].filter((id): id is string => typeof id === 'string' && id !== '')
  const known = before?.reviewers ?? []
  return {
    id: before?.id ?? newId(),
    state: 'in-review',
    requestedBy: user.id,
    description: cleanText(input?.description) || (before?.description ?? ''),
    createdAt: before?.createdAt ?? now,
    reviewers: (ids.length > 0 ? ids : known.map(({ userId }) => userId)).map((userId) =>
      pendingReviewer(userId, known.find((each) => each.userId === userId)?.name ?? null),
    ),
  }
}

const pendingReviewer = (userId: string, name: string | null): BranchReviewer => ({
  userId,
  name,
  verdict: 'pending',
  comment: '',
  at: null,
})

export function recordVerdict(
  review: Review,
  input: { verdict?: unknown; comment?: unknown } | undefined,
  { user, now }: { user: Person; now: number },
): BranchReview {
  const verdict = input?.verdict
  if (!isVerdict(verdict)) throw invalidInputError(`bad verdict ${verdict}`)
  if (!isOpenReview(review)) throw noOpenReviewError(review)
  const userId = user.id ?? LOCAL
  const old = review.reviewers.find((each) => each.userId === userId) ?? pendingReviewer(userId, user.name)
  return addOrReplaceReviewer(review, { ...old, verdict, comment: cleanText(input?.comment), at: now })
}

export function withdrawVerdict(review: Review, user: Person): BranchReview {
  if (!isOpenReview(review)) throw noOpenReviewError(review)
  const old = review.reviewers.find(({ userId }) => userId === (user.id ?? LOCAL))
  return old ? addOrReplaceReviewer(review, pendingReviewer(old.userId, old.name)) : structuredClone(review)
}

export function markReviewClosed(review: Review): BranchReview {
  if (!review) throw noOpenReviewError(review)
  return { ...structuredClone(review), state: 'closed' }
}

function addOrReplaceReviewer(review: BranchReview, reviewer: BranchReviewer): BranchReview {
  const isKnown = review.reviewers.some(({ userId }) => userId === reviewer.userId)
  const reviewers = isKnown
    ? review.reviewers.map((each) => (each.userId === reviewer.userId ? reviewer : each))
    : [...review.reviewers, reviewer]
  return { ...review, reviewers, state: reviewStateOf(reviewers) }
}

/** Returns the state of a review: the most recent verdict, or "in-review" as long as there is none. */
function reviewStateOf(reviewers: readonly BranchReviewer[]): BranchReview['state'] {
  const answers = reviewers.filter(({ verdict }) => verdict !== 'pending')
  const last = answers.reduce<BranchReviewer | undefined>(
    (newest, each) => ((each.at ?? 0) >= (newest?.at ?? 0) ? each : newest),
    undefined,
  )
  return last && last.verdict !== 'pending' ? last.verdict : 'in-review'
}
