import { Type } from 'typebox'
import { Key } from './file-routes.ts'
import { SIZES } from './limits.ts'
import { Branch, BranchReview, Count, FileName, Nothing, OneOf, Text } from './records.ts'
import type { Route } from './route.ts'

/** A whole number in the query string, where all values are text. */
const Whole = Type.String({ pattern: '^\\d{1,15}$' })
const Changed = Type.Object({ branch: Branch })
const Reviewed = Type.Object({ review: BranchReview })

/**
 * Routes for branches. A branch is a file that shares the members of its main file. `who` only determines who may see
 * the branch. The handlers check who may change it, because an archived or merged branch can't be edited but can still
 * be renamed or restored.
 */
export const branchRoutes = {
  'GET /files/:key/branches': {
    who: 'viewer',
    account: true,
    query: Type.Object({ tab: Type.Optional(OneOf('active', 'archived', 'yours')) }),
    answer: Type.Object({ branches: Type.Array(Branch) }),
  },
  /**
   * Creates the file of a branch with the images of its main file. The client uploads the document
   * afterwards, as for any file.
   */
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

  /**
   * Returns the snapshot of the main file on which the branch is based: the one from the branch's last update or, with
   * `seq=0`, from its creation. The header `x-seq` is the snapshot's frame number.
   */
  'GET /branches/:key/base': {
    who: 'viewer',
    query: Type.Object({ seq: Type.Optional(Whole) }),
    answer: 'bytes',
  },
  /**
   * Uploads a snapshot of the main file. It takes effect when an update of the branch refers to its `seq`.
   */
  'PUT /branches/:key/base': {
    who: 'editor',
    query: Type.Object({ seq: Whole }),
    body: { bytes: SIZES.snapshot },
    answer: Nothing,
  },

  /**
   * Updates a branch from its main file or, below, merges it. The body is an `Envelope` with the change.
   * Fails with `head_moved` if a file has changed since the client computed the change.
   */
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
