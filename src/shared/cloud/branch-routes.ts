import { Type } from 'typebox'
import { Key } from './file-routes.ts'
import { SIZES } from './limits.ts'
import { Branch, BranchReview, Count, FileName, Nothing, OneOf, Text } from './records.ts'
import type { Route } from './route.ts'

/** Numbers of a query come as text. */
const Whole = Type.String({ pattern: '^\\d{1,15}$' })
const Changed = Type.Object({ branch: Branch })
const Reviewed = Type.Object({ review: BranchReview })

/**
 * Branches are files whose people are those of their main file. Who may do what with a branch depends on what became of
 * it, so `who` only says who may see it.
 */
export const branchRoutes = {
  'GET /files/:key/branches': {
    who: 'viewer',
    account: true,
    query: Type.Object({ tab: Type.Optional(OneOf('active', 'archived', 'yours')) }),
    answer: Type.Object({ branches: Type.Array(Branch) }),
  },
  /** Makes the branch's file, with the pictures of its main file. Its content comes as any file's does. */
  'POST /files/:key/branches': {
    who: 'editor',
    inRoom: true,
    body: Type.Object({ branchKey: Key, name: FileName, baseSeq: Count }),
    answer: Type.Object({ branch: Branch, mainVersionId: Type.String() }),
  },
  'GET /branches/:key': { who: 'viewer', account: true, answer: Changed },
  'PATCH /branches/:key': {
    who: 'viewer',
    account: true,
    body: Type.Partial(Type.Object({ name: FileName, status: OneOf('active', 'archived') })),
    answer: Changed,
  },

  /** The main file as the branch got it last, by an earlier update or, with 0, at its start. With x-seq. */
  'GET /branches/:key/base': {
    who: 'viewer',
    query: Type.Object({ seq: Type.Optional(Whole) }),
    answer: 'bytes',
  },
  /** Counts once an update names it. */
  'PUT /branches/:key/base': {
    who: 'editor',
    query: Type.Object({ seq: Whole }),
    body: { bytes: SIZES.snapshot },
    answer: Nothing,
  },

  /** Both take an `Envelope` with the change, and refuse with head_moved where a file isn't as it was looked at. */
  'POST /branches/:key/update': {
    who: 'viewer',
    account: true,
    body: { bytes: SIZES.envelope },
    held: true,
    answer: Type.Object({ branch: Branch, seq: Count, versionId: Type.String() }),
  },
  'POST /branches/:key/merge': {
    who: 'viewer',
    account: true,
    body: { bytes: SIZES.envelope },
    held: true,
    answer: Type.Object({
      branch: Branch,
      mainSeq: Count,
      versionId: Type.String(),
      preVersionId: Type.String(),
      branchVersionId: Type.String(),
    }),
  },

  'POST /branches/:key/reviews': {
    who: 'viewer',
    account: true,
    body: Type.Object({
      reviewerIds: Type.Array(Text(64, 1), { maxItems: 100 }),
      description: Text(10_000),
    }),
    answer: Reviewed,
  },
  'POST /branches/:key/reviews/:review/verdict': {
    who: 'viewer',
    account: true,
    body: Type.Object({
      verdict: OneOf('approved', 'changes-suggested'),
      comment: Type.Optional(Text(10_000)),
    }),
    answer: Reviewed,
  },
  'DELETE /branches/:key/reviews/:review/verdict': {
    who: 'viewer',
    account: true,
    answer: Reviewed,
  },
  'POST /branches/:key/reviews/:review/close': {
    who: 'viewer',
    account: true,
    answer: Reviewed,
  },
} satisfies Record<string, Route>
