/*
 * Tests the branch routes end to end against one running test service that all tests share. Each
 * test starts with createBranch, which sets up its own main file and branch, so tests don't depend
 * on each other's data. They then send requests as different people and compare status codes,
 * error codes and stored state, from creation through membership, merging and updating to reviews.
 * Where no request would produce a situation quickly, such as a moved head or a lost object, they
 * change the database or storage directly.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { packEnvelope } from '../../src/shared/cloud/envelope.ts'
import { sendDueEmails } from '../jobs/notification-emails.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

const bytes = (text: string) => new TextEncoder().encode(text)
/**
 * Counts across all tests, because they share one service and each branch needs a key of its own.
 */
let made = 0

/**
 * Creates a branch as "editor", from a file with three changes. `step` merges or updates the branch. `heads` are the
 * last changes of the main file and the branch that the client knows.
 */
async function createBranch() {
  const main = await cloud.addFile()
  // Sets the head directly instead of sending three changes, so that `baseSeq: 3` below matches
  // the main file.
  await cloud.service.db.all('INSERT INTO rooms (key, head) VALUES ($1, 3)', [main])
  const branchKey = `branch-${++made}`
  const body = { branchKey, name: 'Try', baseSeq: 3 }
  const { json } = await cloud.call('editor', 'POST /files/:key/branches', { params: { key: main }, body })
  // Both routes take the same envelope, so the cast lets one helper call either with the types of
  // the merge route.
  const step = (who: 'owner' | 'editor' | 'viewer', what: 'merge' | 'update', heads: [number, number]) =>
    cloud.call(who, `POST /branches/:key/${what}` as 'POST /branches/:key/merge', {
      params: { key: branchKey },
      bytes: packEnvelope(
        { mainSeq: heads[0], branchSeq: heads[1] },
        bytes('change'),
      ) as Uint8Array<ArrayBuffer>,
    })
  return { main, branchKey, json, body, step, params: { key: branchKey } }
}

it('lets editors of a file create a branch, and shows it to everybody with access to the file', async () => {
  const { main, branchKey, json, body, params } = await createBranch()
  expect(json.branch).toMatchObject({ mainKey: main, branchKey, status: 'active', baseSeq: 3, review: null })
  // Repeating a request with the same branch key returns the existing branch, so a client can
  // retry after a lost response.
  const again = await cloud.call('editor', 'POST /files/:key/branches', { params: { key: main }, body })
  expect(again.json).toEqual(json)
  // A function instead of a value, so that each call gets an unused branch key. With a fixed key,
  // later users would repeat the first user's request.
  const other = () => ({ params: { key: main }, body: { ...body, branchKey: `branch-${++made}` } })
  expect(await cloud.statusForEveryUser('POST /files/:key/branches', other)).toEqual([
    200, 200, 403, 404, 401, 403,
  ])
  // The third user gets 200 here but 403 above: reading a file is enough to list its branches, but
  // not to create one.
  expect(await cloud.statusForEveryUser('GET /files/:key/branches', { params: { key: main } })).toEqual([
    200, 200, 200, 404, 401, 403,
  ])
  expect(await cloud.statusForEveryUser('GET /files/:key', { params })).toEqual([
    200, 200, 200, 404, 404, 403,
  ])
  const ofBranch = await cloud.call('editor', 'POST /files/:key/branches', {
    params,
    body: { ...body, branchKey: 'branch-of-branch' },
  })
  expect([ofBranch.status, ofBranch.json.error]).toEqual([400, "A branch can't have branches of its own"])
})

it('gives a branch the members of its main file, until that is deleted', async () => {
  const { main, params } = await createBranch()
  const { email } = cloud.people.viewer
  // A request with the branch's key changes the members of its main file.
  const members = await cloud.call('owner', 'POST /files/:key/members', {
    params,
    body: { email: cloud.people.stranger.email, role: 'editor' },
  })
  expect(members.json.members.map(({ role }) => role)).toEqual(['owner', 'editor', 'viewer', 'editor'])
  expect((await cloud.call('stranger', 'GET /files/:key', { params })).json.role).toBe('editor')
  // Removes the viewer through the main file's key. The branch has no member list of its own, so
  // access to it ends too.
  await cloud.call('owner', 'DELETE /files/:key/members/:email', { params: { key: main, email } })
  expect((await cloud.call('viewer', 'GET /files/:key', { params })).status).toBe(404)
  await cloud.deleteFile('owner', main)
  expect((await cloud.call('owner', 'GET /files/:key', { params })).json.code).toBe('gone')
})

it('merges only if the main file hasn’t changed since the preview, and makes the branch read-only', async () => {
  const { main, branchKey, params, step } = await createBranch()
  expect((await step('viewer', 'merge', [3, 0])).status).toBe(403)
  // The client claims head 2 while the main file is at 3, so the merge is refused instead of
  // overwriting a change that the user hasn't seen.
  expect((await step('editor', 'merge', [2, 0])).json.code).toBe('head_moved')
  const { json } = await step('owner', 'merge', [3, 0])
  expect(json).toMatchObject({ mainSeq: 4, branch: { status: 'merged', mergedBy: cloud.people.owner.id } })
  // The merge raised the main file's head to 4, so these heads are up to date and only the
  // branch's status can be the reason for the refusal.
  expect((await step('owner', 'merge', [4, 0])).json.error).toBe('This branch was merged')
  const kindsOf = async (key: string) =>
    (await cloud.call('owner', 'GET /files/:key/versions', { params: { key } })).json.versions.map(
      ({ kind }) => kind,
    )
  // Newest first: the merge adds a version to both histories, while creating the branch left one
  // only in the main file's.
  expect([await kindsOf(main), await kindsOf(branchKey)]).toEqual([
    ['merge', 'autosave', 'branch'],
    ['merge', 'autosave'],
  ])
  expect((await cloud.call('owner', 'GET /files/:key', { params })).json.access.canEdit).toBe(false)
  const reopened = await cloud.call('owner', 'PATCH /branches/:key', { params, body: { status: 'active' } })
  expect(reopened.status).toBe(400)
})

it('updates a branch only if the new state of its main file was uploaded, which can’t be replaced later', async () => {
  const { params, step } = await createBranch()
  const put = (seq: string, text: string) =>
    cloud.call('editor', 'PUT /branches/:key/base', { params, query: { seq }, bytes: bytes(text) })
  const base = async (seq?: string) =>
    (await cloud.call('viewer', 'GET /branches/:key/base', { params, query: { seq } as { seq?: string } }))
      .text
  await put('3', 'start')
  // Moves the main file ahead of the branch's base. Rooms of earlier tests that still have head 3
  // move too, which doesn't matter because those tests are done.
  await cloud.service.db.all('UPDATE rooms SET head = 5 WHERE head = 3')
  // No document for state 5 has been uploaded yet, so the update is refused and names `mainSeq`.
  expect((await step('editor', 'update', [5, 0])).json.field).toBe('mainSeq')
  await put('5', 'later')
  // Without `seq`, the route returns the branch's current base. That is still 3, although 5 is
  // already stored.
  expect(await cloud.call('editor', 'GET /branches/:key/base', { params, query: {} })).toMatchObject({
    text: 'start',
  })
  expect((await step('editor', 'update', [5, 0])).json.branch.baseSeq).toBe(5)
  // The update made 5 the base, so this upload is ignored without an error and the next check
  // still reads “later”.
  await put('5', 'forged')
  expect([await base('3'), await base('5')]).toEqual(['start', 'later'])
  await cloud.damageStoredObject('branch_bases', 'seq = 5 AND branch = $1', params.key)
  const lost = await cloud.call('viewer', 'GET /branches/:key/base', { params, query: { seq: '5' } })
  expect(lost.status).toBe(404)
})

it('requests reviews, and lets each reviewer answer for themselves', async () => {
  const { params } = await createBranch()
  const { viewer, owner, stranger } = cloud.people
  // People without access to the file aren't notified, and their names aren't revealed.
  const body = { reviewerIds: [viewer.id, stranger.id, 'nobody'], description: 'Look' }
  expect((await cloud.call('viewer', 'POST /branches/:key/reviews', { params, body })).status).toBe(403)
  const asked = (await cloud.call('editor', 'POST /branches/:key/reviews', { params, body })).json.review
  expect(asked.reviewers).toMatchObject([{ userId: viewer.id, name: 'viewer', verdict: 'pending' }])
  const { text } = await cloud.call('stranger', 'GET /notifications', { query: {} })
  expect(text).not.toContain('branch_review_request')
  const of = { params: { ...params, review: asked.id } }
  const say = (who: 'viewer' | 'owner' | 'stranger', verdict: 'approved' | 'changes-suggested') =>
    cloud.call(who, 'POST /branches/:key/reviews/:review/verdict', {
      ...of,
      body: { verdict, comment: `${who}: wider, please` },
    })
  expect((await say('stranger', 'approved')).status).toBe(404)
  expect((await say('viewer', 'approved')).json.review.state).toBe('approved')
  // The owner wasn't asked but may answer anyway. A single suggested change outweighs the viewer's
  // approval.
  expect((await say('owner', 'changes-suggested')).json.review.state).toBe('changes-suggested')
  // Withdrawing keeps the owner in the list as pending, and the viewer's approval decides the
  // state again.
  const left = await cloud.call('owner', 'DELETE /branches/:key/reviews/:review/verdict', of)
  expect(left.json.review).toMatchObject({
    state: 'approved',
    reviewers: [{}, { userId: owner.id, verdict: 'pending' }],
  })
  // The user who requested the review gets an email with the reviewer's comment.
  const letters: string[] = []
  // Collects emails in memory. It must be set before sendDueEmails runs.
  cloud.service.mail = { send: async ({ to, text }) => void letters.push(`${to} ${text}`) }
  await sendDueEmails(cloud.service)
  const letter = letters.find((each) => each.startsWith('editor@'))
  expect(letter).toContain('“viewer: wider, please”')
  expect(letter).toContain(`/f/${params.key}?review=1`)
  const bell = await cloud.call('viewer', 'GET /notifications', { query: {} })
  expect(bell.json.items[0]).toMatchObject({ kind: 'branch_review_request' })
  await cloud.call('editor', 'POST /branches/:key/reviews/:review/close', of)
  // The closed review keeps its ID, so the request is refused because the review is closed and not
  // because it is unknown.
  expect((await say('viewer', 'approved')).json.error).toBe('This review was closed.')
})
