/*
 * Checks the functions that derive new branch records and reviews from old ones, without a host or
 * a service. One active branch record serves as the input of the branch tests, and small helpers
 * request reviews and give verdicts with fixed users, times and ids. Since times are passed in as
 * small numbers, each expected timestamp shows which call set it.
 */
import { describe, expect, it } from 'vitest'
import {
  createOrRestartReview,
  markReviewClosed,
  recordVerdict,
  withdrawVerdict,
} from '../../shared/branches/reviews.ts'
import type { BranchReview } from '../../shared/store/index.ts'
import { parseResolutions } from './checks.ts'
import {
  asArchived,
  asMerged,
  asRestored,
  branchesForTab,
  createBranchRecord,
  versionTexts,
  withMergeUndone,
  withUpdatedBase,
} from './records.ts'

const user = { id: 'me', name: 'Me' }
/**
 * Created at 10 from version 4 of main file "m", active and without a review. The tests share this
 * record, so they spread it into variants instead of changing it.
 */
const branch = createBranchRecord({
  branchFileKey: 'b',
  mainFileKey: 'm',
  name: 'Try',
  user,
  now: 10,
  version: { id: 'v', seq: 4 },
})
/**
 * Reviewer ids are unknown[] so that a test can pass invalid entries. A new review gets the id
 * "r", which tells it apart from one made with another newId.
 */
const asks = (review: BranchReview | null, reviewerIds: unknown[], description?: string) =>
  createOrRestartReview(review, { reviewerIds, description }, { user, now: 20, newId: () => 'r' })
/**
 * The verdict is a plain string so that an invalid one can be passed, and the comment has outer
 * spaces to show that they are trimmed.
 */
const says = (review: BranchReview, id: string | null, verdict: string, now = 30) =>
  recordVerdict(review, { verdict, comment: ' fine ' }, { user: { id, name: null }, now })

describe('a branch', () => {
  it('can be merged, and is active again when the merge is undone', () => {
    const review = asks(null, ['a'])
    const versions = { mergeVersionId: 'after', preMergeVersionId: 'before', seq: 7 }
    const done = asMerged({ ...branch, review }, versions, user, 50)
    expect(done).toMatchObject({
      status: 'merged',
      archivedAt: 50,
      mergedBy: 'me',
      review: { state: 'closed' },
    })
    // A branch archived before its merge keeps the earlier time: 40 stays, whereas the active
    // branch above got the merge time 50.
    expect(asMerged(asArchived(branch, 40), versions, user, 50).archivedAt).toBe(40)
    expect(() => asRestored(done)).toThrow('Duplicate it instead')
    expect(withMergeUndone(done)).toMatchObject({
      status: 'active',
      archivedAt: null,
      base: branch.base,
      mergeVersionId: null,
    })
    expect(() => withMergeUndone(branch)).toThrow("wasn't merged")
    // Undoing needs branchKey to be null, so the same merged record is refused once it has a key.
    expect(() => withMergeUndone({ ...done, branchKey: 'room' })).toThrow("can't be undone")
  })

  it('gets a new base with an update, and names untitled versions after itself', () => {
    expect(withUpdatedBase(branch, { mainSeq: 9, mainVersionId: null, at: 60 })).toMatchObject({
      base: { mainSeq: 9, mainVersionId: null },
      mainSeenSeq: 9,
    })
    // A title of spaces is empty after trimming, so the branch's name "Try" takes its place.
    expect(versionTexts(branch, { title: '  ', description: ' why ' })).toEqual({
      title: 'Try',
      description: 'why',
    })
  })

  it('is listed by its status and by its creator', () => {
    const others = { ...branch, branchFileKey: 'o', createdAt: 11, createdBy: { id: 'you', name: null } }
    const all = [
      branch,
      others,
      { ...asArchived(branch, 5), branchFileKey: 'x' },
      { ...branch, mainFileKey: 'n' },
    ]
    const keys = (tab: 'active' | 'archived' | 'yours') =>
      branchesForTab(all, 'm', tab, user).map(({ branchFileKey }) => branchFileKey)
    // "o" was created at 11 and "b" at 10, so "o" comes first. "b" and "x" share the time 10 and
    // keep their input order. The "yours" tab ignores the status, and the branch of main file "n"
    // appears in no tab.
    expect([keys('active'), keys('archived'), keys('yours')]).toEqual([['o', 'b'], ['x'], ['b', 'x']])
  })
})

describe('a review', () => {
  it('asks each reviewer once, and is a new review if requested again after closing', () => {
    // The empty id, the repeated "a" and the number 7 are dropped, which leaves one reviewer.
    const first = asks(null, ['a', '', 'a', 7], 'Look')
    expect(first).toMatchObject({
      id: 'r',
      state: 'in-review',
      reviewers: [{ userId: 'a', verdict: 'pending' }],
    })
    // Requesting an open review again resets the approval to pending but keeps the id, reviewers
    // and description, so the result equals the first request and "other" isn't used.
    const again = createOrRestartReview(
      says(first, 'a', 'approved'),
      {},
      { user, now: 99, newId: () => 'other' },
    )
    expect(again).toEqual(first)
    expect(
      createOrRestartReview(markReviewClosed(again), {}, { user, now: 99, newId: () => 'other' }),
    ).toMatchObject({
      id: 'other',
      reviewers: [],
      description: '',
    })
  })

  it('has the latest verdict that wasn’t withdrawn', () => {
    const asked = asks(null, ['a', 'b'])
    // The verdict at 40 outweighs the one at 30, until "a" approves again at 50. Withdrawing the
    // verdict of "b" brings back the approval from 30, and withdrawing that too leaves the review
    // waiting.
    const both = says(says(asked, 'a', 'approved'), 'b', 'changes-suggested', 40)
    expect([both.state, says(both, 'a', 'approved', 50).state]).toEqual(['changes-suggested', 'approved'])
    const left = withdrawVerdict(both, { id: 'b', name: null })
    expect([left.state, withdrawVerdict(left, { id: 'a', name: null }).state]).toEqual([
      'approved',
      'in-review',
    ])
    // A user without an id is recorded as "local" and, not having been asked, is added after "a"
    // and "b".
    expect(says(asked, null, 'approved').reviewers.at(-1)).toMatchObject({
      userId: 'local',
      comment: 'fine',
      at: 30,
    })
  })

  it('accepts no verdict after closing', () => {
    // Closing a closed review is allowed and changes nothing that matters here, but closing a
    // review that doesn't exist throws.
    const done = markReviewClosed(markReviewClosed(asks(null, ['a'])))
    expect(() => says(done, 'a', 'approved')).toThrow('This review was closed.')
    // The verdict is checked before the state: even on a closed review, an unknown verdict gets
    // its own error.
    expect(() => says(done, 'a', 'maybe')).toThrow('bad verdict maybe')
    expect(() => markReviewClosed(null)).toThrow('No review was requested')
  })
})

it('accepts resolutions as a map from conflicts to sides', () => {
  expect(parseResolutions(null)).toEqual({})
  // Conflict ids aren't compared with a real merge here, so "other" is accepted. Just the sides
  // are checked.
  expect(parseResolutions({ a: 'main', other: 'branch' })).toEqual({ a: 'main', other: 'branch' })
  expect(() => parseResolutions([])).toThrow('a map of conflict ids')
  expect(() => parseResolutions({ a: 'both' })).toThrow('bad side for a')
})
