/*
 * Handles requests about branches: listing, creating, renaming and archiving them, storing the
 * main file's document that a branch is based on, merging and updating, and reviews. Rights to
 * change a branch come from its main file, so most writing routes first call
 * requireMainFileEditor. Database changes run in transactions, and open clients and notifications
 * are told only afterwards, so that nobody hears of a change that was rolled back. All review
 * routes go through changeReview, which loads the review, applies one step to it and stores the
 * result.
 */
import { Type } from 'typebox'
import { Compile } from 'typebox/compile'
import {
  createOrRestartReview,
  markReviewClosed,
  recordVerdict,
  withdrawVerdict,
} from '../../src/shared/branches/reviews.ts'
import { type Envelope, unpackEnvelope } from '../../src/shared/cloud/envelope.ts'
import { Count, Sha1, Text } from '../../src/shared/cloud/records.ts'
import type { BranchReview } from '../../src/shared/store/branches.ts'
import { type Access, hasAccessBeyondLink } from '../access/access.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { notifyReviewChanged } from '../access/room-notices.ts'
import type { Caller } from '../accounts/sessions.ts'
import {
  type BranchRow,
  branchesOf,
  registerBranch,
  requireBranch,
  reviewOf,
  toBranch,
} from '../branches/branches.ts'
import { mergeBranch, requireActive, updateBranchFromMain } from '../branches/merge-branches.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { firstRow, placeholders } from '../engines/db.ts'
import { addHistoryEvent } from '../files/file-history.ts'
import {
  readBody,
  receiveUploadWithQuota,
  respondWithStoredData,
  storePermanently,
} from '../files/stored-data.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { CheckedRequest, RouteGroup } from './checked-routes.ts'

/**
 * Shape of the words in an envelope. They come from the client, so they must pass this check
 * before readEnvelope casts them to `Envelope`.
 */
const EnvelopeSchema = Compile(
  Type.Object({
    mainSeq: Count,
    branchSeq: Count,
    title: Type.Optional(Text(300)),
    description: Type.Optional(Text(10_000)),
    schema: Type.Optional(Sha1),
  }),
)

/**
 * Collects the whole body in memory before unpacking it. The stream can be read only once, so a
 * request can call this only once.
 */
async function readEnvelope({ stream }: CheckedRequest<'POST /branches/:key/merge'>['bytes']) {
  const parts: Uint8Array[] = []
  for await (const part of readBody(stream)) parts.push(part)
  const envelope = unpackEnvelope(Buffer.concat(parts))
  if (!envelope || !EnvelopeSchema.Check(envelope.words))
    throw new Refusal('invalid', 'That isn’t a change of a branch')
  return { words: envelope.words as Envelope, batch: envelope.batch }
}

/**
 * Throws if the user can't edit the branch's main file. The rights to the branch itself don't matter here, because
 * merged and archived branches are read-only.
 */
function requireMainFileEditor({ main }: Access) {
  // Without `main`, the key belongs to a file that isn't a branch, so the request finds nothing.
  if (!main) throw notFound()
  if (!main.canEdit) throw forbidden()
}

/** Registers the routes to create, update, review and merge branches of shared files. */
export const registerBranches: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /files/:key/branches', async ({ params, query, caller }) => ({
    branches: await branchesOf(db, params.key, query.tab ?? 'active', caller.user.id),
  }))

  serve('POST /files/:key/branches', ({ access, body, caller }) =>
    registerBranch(service, caller, access.file, body),
  )

  serve('GET /branches/:key', async ({ params: { key } }) => ({
    branch: toBranch(await requireBranch(db, key)),
  }))

  serve('PATCH /branches/:key', async ({ params: { key }, access, body, caller }) => {
    requireMainFileEditor(access)
    const branch = await db.tx(async (t) => {
      const before = await requireBranch(t, key)
      // Fields that the request leaves out keep their values. `{ name: 'B' }` therefore only
      // renames, which also works for a merged branch, because its status stays the same.
      const { name = before.name, status = before.status } = body
      if (status !== before.status && before.status === 'merged')
        throw new Refusal('invalid', "A merged branch can't be restored. Duplicate it instead.")
      if (name !== before.name) {
        await t.all('UPDATE files SET name = $2 WHERE key = $1', [key, name])
        await addHistoryEvent(service, t, key, 'renamed', caller.user.id, name)
      }
      if (status !== before.status) {
        // Restoring an archived branch clears the time at which it was archived.
        const archivedAt = status === 'archived' ? service.now() : null
        await t.all('UPDATE branches SET status = $2, archived_at = $3 WHERE key = $1', [
          key,
          status,
          archivedAt,
        ])
        // Archiving or restoring changes who can edit the branch. Marking this in the same
        // transaction ensures that the status never changes without the mark.
        await markRightsChanged(t, `file:${key}`)
      }
      // Reads the row again, because `before` still has the old name and status.
      return toBranch(await requireBranch(t, key))
    })
    // Runs after the commit, when the new status is visible outside the transaction.
    recheckRights(service, `file:${key}`)
    return { branch }
  })

  serve('GET /branches/:key/base', async ({ params: { key }, query }) => {
    const wanted = query.seq === undefined ? (await requireBranch(db, key)).base_seq : Number(query.seq)
    // A positive number must match exactly. With 0, the earliest stored base is returned: if 3 and
    // 5 are stored, that is 3. The header `x-seq` tells the client which one it got.
    const base = await firstRow(
      db.all<{ object: string; size: number; seq: number }>(
        `SELECT object, size, seq FROM branch_bases WHERE branch = $1 AND ${wanted > 0 ? 'seq = $2' : 'seq >= $2'}
         ORDER BY seq LIMIT 1`,
        [key, wanted],
      ),
    )
    if (!base) throw notFound()
    return respondWithStoredData(service, base, { 'x-seq': String(base.seq) })
  })

  serve('PUT /branches/:key/base', async ({ params: { key }, query, bytes, access, recheckAccess }) => {
    requireMainFileEditor(access)
    await receiveUploadWithQuota(service, bytes, access.file, async (received) => {
      await recheckAccess()
      await storePermanently(service, received, async (t, object) => {
        // Reads the base within the transaction and not before the upload, because an update of
        // the branch may have raised it while the bytes arrived.
        const { base_seq } = await requireBranch(t, key)
        // Merging compares the branch with the state from which it was created or last updated. The document of that
        // state therefore can't be replaced.
        const isFixed = Number(query.seq) <= base_seq
        // With base 3, the first upload for 3 is stored and later ones are ignored. An upload for
        // 5 can be replaced until an update makes 5 the base. The conflict clause changes only
        // existing rows, so a missing base can be added at any time.
        await t.all(
          `INSERT INTO branch_bases (branch, seq, object, size) VALUES ($1, $2, $3, $4)
           ON CONFLICT (branch, seq) DO ${isFixed ? 'NOTHING' : 'UPDATE SET object = $3, size = $4'}`,
          [key, Number(query.seq), object, received.size],
        )
      })
    })
    return {}
  })

  // Updating and merging differ only in the step that they run and in the notification. The casts
  // are needed because the types of a route depend on its name.
  for (const [route, step] of [
    ['POST /branches/:key/update', updateBranchFromMain],
    ['POST /branches/:key/merge', mergeBranch],
  ] as const)
    serve(route as 'POST /branches/:key/merge', async ({ params, access, bytes, caller, recheckAccess }) => {
      requireMainFileEditor(access)
      const branch = await requireBranch(db, params.key)
      // Refuses merged and archived branches before the body is read into memory.
      requireActive(branch)
      const carried = { service, user: caller.user, ...(await readEnvelope(bytes)) }
      // The rights may have changed while the body was received. The step gets a function, so that
      // it can check them again at the moment it chooses. The check needs the fresh result of
      // recheckAccess, because `access` still describes the start of the request.
      const done = await step(carried, branch, async () => requireMainFileEditor(await recheckAccess()))
      // Users who merge their own branch need no notification about it.
      if (route === 'POST /branches/:key/merge' && branch.created_by !== caller.user.id)
        await sendNotifications(service, [
          {
            userId: branch.created_by,
            kind: 'branch_merged',
            actorId: caller.user.id,
            fileKey: branch.main_key,
          },
        ])
      return done as Awaited<ReturnType<typeof mergeBranch>>
    })

  /**
   * Changes a branch's review with `step`, stores the review with the current names of the reviewers, and notifies all
   * users who have the branch open.
   */
  async function changeReview(
    key: string,
    step: (review: BranchReview | null, row: BranchRow) => BranchReview,
  ): Promise<{ review: BranchReview; row: BranchRow }> {
    // Reads, changes and stores the review in one transaction. If `step` throws, for example
    // because the review isn't the current one, nothing is stored and nobody is notified.
    const done = await db.tx(async (t) => {
      const row = await requireBranch(t, key)
      const next = step(reviewOf(row), row)
      const ids = next.reviewers.map(({ userId }) => userId)
      const people =
        ids.length === 0
          ? []
          : await t.all<{ id: string; name: string }>(
              `SELECT id, name FROM users WHERE id IN ${placeholders(ids.length)}`,
              ids,
            )
      // Names are looked up at each change, so a renamed user appears with the new name from the
      // next change on. Reviewers who no longer have a row in `users` are dropped, which is why
      // the lookup with `!` below can't fail.
      const names = new Map(people.map(({ id, name }) => [id, name]))
      const reviewers = next.reviewers.filter(({ userId }) => names.has(userId))
      const named = {
        ...next,
        reviewers: reviewers.map((each) => ({ ...each, name: names.get(each.userId)! })),
      }
      await t.all('UPDATE branches SET review = $2 WHERE key = $1', [key, JSON.stringify(named)])
      return { review: named, row }
    })
    // Comes after the commit, so that clients that load the review in response get the new one.
    notifyReviewChanged(service, key)
    return done
  }
  const personOf = ({ user: { id, name } }: Caller) => ({ id, name })
  /** Throws if a request answers or closes a review that isn't the branch's current one. */
  const requireCurrentReview = (review: BranchReview | null, id: string) => {
    // Also throws if the branch has no review at all, because `undefined` never equals the ID.
    if (review?.id !== id) throw new Refusal('invalid', 'No review was requested')
  }

  serve('POST /branches/:key/reviews', async ({ params: { key }, access, body, caller }) => {
    requireMainFileEditor(access)
    const person = { user: personOf(caller), now: service.now(), newId: () => randomCharacters(16) }
    // Only people with access to the file can review it. The notification would otherwise reveal the branch's name to
    // strangers, and the response would reveal the strangers' names to the caller.
    const allowed = new Set<string>()
    // The set avoids checking a repeated ID twice.
    for (const id of new Set(body.reviewerIds))
      if (await hasAccessBeyondLink(service, { id, guest: false }, key)) allowed.add(id)
    // Drops the other IDs silently, and the order of the rest stays. If only the first of three
    // people has access, the review is requested from that one alone.
    const asked = { ...body, reviewerIds: body.reviewerIds.filter((id) => allowed.has(id)) }
    const done = await changeReview(key, (before, row) => {
      // Checked on the row that the transaction has just read, because the branch may have been
      // merged or archived during the access checks above.
      requireActive(row)
      return createOrRestartReview(before, asked, person)
    })
    // Uses the stored reviewers, not the requested IDs, and leaves out callers who asked
    // themselves.
    const others = done.review.reviewers.filter(({ userId }) => userId !== caller.user.id)
    await sendNotifications(
      service,
      others.map(({ userId }) => ({
        userId,
        kind: 'branch_review_request',
        actorId: caller.user.id,
        fileKey: key,
      })),
    )
    return { review: done.review }
  })

  serve('POST /branches/:key/reviews/:review/verdict', async ({ params, access, body, caller }) => {
    // Answering a review needs only access to the branch, not the right to edit, so viewers can
    // review too. Files that aren't branches have no reviews.
    if (!access.main) throw notFound()
    const done = await changeReview(params.key, (before) => {
      requireCurrentReview(before, params.review)
      return recordVerdict(before, body, { user: personOf(caller), now: service.now() })
    })
    const { requestedBy } = done.review
    // Requesters who answer their own review aren't notified.
    if (requestedBy && requestedBy !== caller.user.id)
      await sendNotifications(service, [
        {
          userId: requestedBy,
          kind: 'branch_review',
          actorId: caller.user.id,
          fileKey: params.key,
          state: body.verdict,
        },
      ])
    return { review: done.review }
  })

  serve('DELETE /branches/:key/reviews/:review/verdict', async ({ params, access, caller }) => {
    if (!access.main) throw notFound()
    // Unlike a new verdict, a withdrawn one sends no notification. Only clients that have the
    // branch open learn of it, through changeReview.
    const done = await changeReview(params.key, (before) => {
      requireCurrentReview(before, params.review)
      return withdrawVerdict(before, personOf(caller))
    })
    return { review: done.review }
  })

  serve('POST /branches/:key/reviews/:review/close', async ({ params, access }) => {
    requireMainFileEditor(access)
    // The closed review stays stored with its ID until another replaces it. A late verdict
    // therefore passes requireCurrentReview, and it is recordVerdict that refuses it.
    const done = await changeReview(params.key, (before) => {
      requireCurrentReview(before, params.review)
      return markReviewClosed(before)
    })
    return { review: done.review }
  })
}
