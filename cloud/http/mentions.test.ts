/*
 * Exercises the comment, people, link and notification routes against a running test cloud,
 * checking who is told about what and who may see names, addresses and the design. The first hook
 * creates one organisation and one file, and the first three tests share them, so comments,
 * exclusions and link settings left by one test are still there in the next. The last test adds
 * files of its own. Results are mostly compared as lists of notification kinds, which makes both
 * their order and their number part of each check.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestOrganisation, sayYes, type TestOrganisation } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let place: TestOrganisation
const key = `file-${'c'.repeat(22)}`
const params = { key }
// The steps depend on each other: the organisation is created in the cloud, and the file needs the
// organisation's and project's ids.
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await createTestOrganisation(cloud)
  const { org: orgId, project: projectId } = place
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Poster', orgId, projectId } })
  // Start with an empty table. The tests compare whole lists, such as [['mention'], [], []], so an
  // entry left by the setup would break them.
  await cloud.service.db.all('DELETE FROM notifications')
})
afterAll(() => cloud.stop())

const ANCHOR = { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null }
/**
 * Returns the kinds in the order of the response. The tests rely on the newest entry coming first:
 * a mention followed by a reply reads ['reply', 'mention'].
 */
const notificationKindsOf = async (who: Person) => {
  const { items } = (await cloud.call(who, 'GET /notifications')).json
  return (items as { kind: string }[]).map(({ kind }) => kind)
}
/**
 * A null `threadId` starts a new thread and sends the anchor. For a reply the condition is false,
 * and spreading false adds nothing to the body. Callers choose the ids, so that later calls can
 * reply or react to a comment by its id.
 */
const addComment = (who: Person, id: string, mentions: string[] = [], threadId: string | null = null) =>
  cloud.call(who, 'POST /files/:key/comments', {
    params,
    body: { id, threadId, message: 'Hello', mentions, ...(threadId === null && { anchor: ANCHOR }) },
  })

it('suggests the team’s members after “@”, and notifies them of mentions, replies and requests', async () => {
  const people = await cloud.call('viewer', 'GET /files/:key/people', { params })
  // The list contains the viewer, who is asking, and is compared in this exact order, by name.
  expect(people.json.members.map(({ name, email }) => `${name} ${email}`)).toEqual([
    'editor editor@example.com',
    'owner owner@example.com',
    'stranger stranger@example.com',
    'viewer viewer@example.com',
  ])
  const { viewer, owner } = cloud.people
  // Only the viewer is mentioned. The owner and the stranger belong to the team too, but a new
  // thread alone must leave their lists empty.
  expect((await addComment('editor', 'c_first1', [viewer.id])).status).toBe(200)
  expect([
    await notificationKindsOf('viewer'),
    await notificationKindsOf('owner'),
    await notificationKindsOf('stranger'),
  ]).toEqual([['mention'], [], []])
  // The viewer's own reply must not notify the viewer. Only the editor's reply after it adds an
  // entry, which makes two in total with the mention from before.
  await addComment('viewer', 'c_second', [], 'c_first1')
  await addComment('editor', 'c_third1', [], 'c_first1')
  expect(await notificationKindsOf('viewer')).toEqual(['reply', 'mention'])
  // The owner reacts to the comment that the viewer wrote, so the viewer is the one to be told.
  await cloud.call('owner', 'PUT /files/:key/comments/:id/reactions', {
    params: { key, id: 'c_second' },
    body: { emoji: '👍' },
  })
  expect((await notificationKindsOf('viewer'))[0]).toBe('reaction')
  await cloud.call('viewer', 'POST /files/:key/requests', { params })
  expect([(await notificationKindsOf('editor'))[0], (await notificationKindsOf('owner'))[0]]).toEqual([
    'edit-request',
    'edit-request',
  ])
  // After users were excluded from the file, they get no notifications about it, and earlier ones disappear.
  await cloud.call('editor', 'PUT /files/:key/exclusions/:user', { params: { key, user: viewer.id } })
  // One comment mentions both people, which shows that the exclusion affects the viewer alone. The
  // viewer's reaction, reply and mention from above are gone as well, so the whole list is empty.
  await addComment('editor', 'c_fourth', [viewer.id, owner.id])
  expect([await notificationKindsOf('viewer'), (await notificationKindsOf('owner'))[0]]).toEqual([
    [],
    'mention',
  ])
})

it('notifies users who came by a link of replies to their comments, while the link is open', async () => {
  // `more` is merged into the body, so that a step can also set the access to the prototype.
  const link = (linkAccess: 'viewer' | 'none', more = {}) =>
    cloud.call('editor', 'PATCH /files/:key/link', { params, body: { linkAccess, ...more } })
  await link('viewer')
  // This visitor isn't one of the test cloud's named people. Their calls pass null as the person
  // and identify them by the token in the header.
  const visitor = (await cloud.call(null, 'POST /dev/token', { body: { email: 'visitor@example.com' } })).json
  const headers = { authorization: `Bearer ${visitor.token}` }
  const bell = async () => {
    const { items } = (await cloud.call(null, 'GET /notifications', { headers })).json
    return (items as { kind: string }[]).map(({ kind }) => kind)
  }
  const body = { id: 'c_byLink', threadId: null, message: 'Prove it', mentions: [], anchor: ANCHOR }
  expect((await cloud.call(null, 'POST /files/:key/comments', { params, headers, body })).status).toBe(200)
  // A thread in which the visitor hasn't written must not reach them. The reply to their own
  // comment below does.
  await addComment('editor', 'c_other1')
  expect(await bell()).toEqual([])
  await addComment('editor', 'c_answer', [], 'c_byLink')
  expect(await bell()).toEqual(['reply'])
  const reaction = { params: { key, id: 'c_byLink' }, body: { emoji: '👍' } }
  await cloud.call('editor', 'PUT /files/:key/comments/:id/reactions', reaction)
  expect(await bell()).toEqual(['reaction', 'reply'])
  // Users who may only play the prototype can't see comments, so they aren't notified of replies.
  await cloud.call(null, 'POST /notifications/read', { headers, body: { all: true, read: true } })
  await link('none', { protoLinkAccess: 'viewer' })
  await addComment('editor', 'c_played', [], 'c_byLink')
  // These are still the reaction and the reply from before. Marking them as read didn't remove
  // them, and the reply `c_played` added nothing.
  expect(await bell()).toHaveLength(2)
  // Now neither the file nor its prototype is open by link, so the two older entries must
  // disappear too.
  await link('none', { protoLinkAccess: 'none' })
  await addComment('editor', 'c_later1', [], 'c_byLink')
  expect(await bell()).toEqual([])
})

it('suggests the whole organisation after “@” if the team is open to it, but not to guests', async () => {
  const { org, team } = place
  const far = (await cloud.call(null, 'POST /dev/token', { body: { email: 'far@example.com' } })).json
  const headers = { authorization: `Bearer ${far.token}` }
  const people = { emails: ['far@example.com'], role: 'member' as const }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body: people })
  await sayYes(cloud, org)
  // Searches the raw text of the response for the id, so it doesn't matter in which of its lists
  // the person appears.
  const sees = async (who: Person) =>
    (await cloud.call(who, 'GET /files/:key/people', { params })).text.includes(far.user.id)
  // Being in the organisation isn't enough: the person is suggested only once the team is opened
  // to the organisation in the next step.
  expect(await sees('editor')).toBe(false)
  await cloud.call('owner', 'PATCH /teams/:team', { params: { team }, body: { orgAccess: 'viewer' } })
  expect([await sees('editor'), await sees('stranger')]).toEqual([true, false])
  // Users outside the organisation don't see the name of the file's team.
  await cloud.call('editor', 'PATCH /files/:key/link', { params, body: { linkAccess: 'viewer' } })
  const outsider = (await cloud.call(null, 'POST /dev/token', { body: { email: 'out@example.com' } })).json
  // The expected null for the outsider is stricter than it looks. If `org` were absent, the result
  // would be undefined and the comparison would fail.
  const teamSeen = async (token: string) => {
    const headers = { authorization: `Bearer ${token}` }
    return (await cloud.call(null, 'GET /files/:key', { params, headers })).json.org?.teamName
  }
  expect([await teamSeen(far.token), await teamSeen(outsider.token)]).toEqual(['Design', null])
  // Asks for this file's notifications only, because the same person was also added to the
  // organisation.
  const told = async () => {
    const { items } = (await cloud.call(null, 'GET /notifications', { query: { file: key }, headers })).json
    return (items as { kind: string }[]).map(({ kind }) => kind)
  }
  await addComment('editor', 'c_aside1')
  expect(await told()).toEqual([])
  // Access through the open team doesn't subscribe anybody to new threads: `c_aside1` left the
  // list empty, and only the mention by id adds an entry.
  await addComment('editor', 'c_called', [far.user.id])
  expect(await told()).toEqual(['mention'])

  // Users who can edit only through the link can't exclude members of the team, or remove the file from it.
  await cloud.call('editor', 'PATCH /files/:key/link', { params, body: { linkAccess: 'editor' } })
  const colleague = {
    params: { key, user: cloud.people.stranger.id },
    headers: { authorization: `Bearer ${outsider.token}` },
  }
  // The calls run one after the other. Where `params` or `body` follows the spread `colleague`, it
  // replaces or extends those values, while the outsider's token stays in the headers.
  const taken = [
    await cloud.call(null, 'PUT /files/:key/exclusions/:user', colleague),
    await cloud.call(null, 'DELETE /files/:key/prototype-members/:email', {
      ...colleague,
      params: { key, email: 'player@example.com' },
    }),
    await cloud.call(null, 'POST /files/:key/trash', colleague),
    await cloud.call(null, 'POST /files/:key/move', { ...colleague, body: { projectId: null } }),
  ]
  expect(taken.map(({ status }) => status)).toEqual([403, 403, 403, 403])
  // Takes over the key and user without the outsider's headers, so the next two calls act as the
  // editor and the stranger.
  const { params: shutOut } = colleague
  await cloud.call('editor', 'PUT /files/:key/exclusions/:user', { params: shutOut })
  // The excluded person can't lift their own exclusion, whereas the outsider who can edit through
  // the link may do so.
  const back = await cloud.call('stranger', 'DELETE /files/:key/exclusions/:user', { params: shutOut })
  expect(back.status).toBe(403)
  expect((await cloud.call(null, 'DELETE /files/:key/exclusions/:user', colleague)).status).toBe(200)
})

it('hides email addresses from users with only a link, and the design from users who play the prototype', async () => {
  const open = await cloud.addFile({ link_access: 'viewer' })
  for (const route of ['GET /files/:key/people', 'GET /files/:key/members'] as const) {
    const { members } = (await cloud.call('stranger', route, { params: { key: open } })).json
    // Joining name and email gives the bare name only if the email is an empty string. A missing
    // one would give 'ownerundefined'.
    expect(members.map(({ name, email }) => name + email)).toEqual(['owner', 'editor', 'viewer'])
  }
  // Puts a recognisable address into the file's activity, for the checks below to look for.
  await cloud.call('owner', 'POST /files/:key/members', {
    params: { key: open },
    body: { email: 'secret@example.com', role: 'viewer' },
  })
  const leaving = { key: open, email: 'stranger@example.com' }
  const left = await cloud.call('stranger', 'DELETE /files/:key/members/:email', { params: leaving })
  expect([left.status, /@example/.test(left.text)]).toEqual([200, false])
  for (const route of ['GET /files/:key/report', 'GET /files/:key/activity', 'GET /me/shared'] as const) {
    const read = async (who: Person) => (await cloud.call(who, route, { params: { key: open } })).text
    // The route is part of both sides, so that a failure shows which route revealed an address.
    expect([route, /@example/.test(await read('stranger'))]).toEqual([route, false])
  }
  // The counterpart of the loop above: the address really is in the activity, so its absence for
  // the stranger comes from hiding it.
  expect((await cloud.call('viewer', 'GET /files/:key/activity', { params: { key: open } })).text).toContain(
    'secret@example.com',
  )

  const played = await cloud.addFile()
  await cloud.call('owner', 'PUT /files/:key/prototype-members', {
    params: { key: played },
    body: { email: 'stranger@example.com' },
  })
  const statuses = []
  for (const route of [
    'GET /files/:key',
    'GET /files/:key/versions',
    'GET /files/:key/branches',
    'GET /files/:key/activity',
    'GET /files/:key/dev-resources',
    'GET /files/:key/code-connect',
  ] as const)
    statuses.push((await cloud.call('stranger', route, { params: { key: played } })).status)
  // The prototype's player can load the file itself, but each of the five other routes refuses.
  expect(statuses).toEqual([200, 403, 403, 403, 403, 403])

  // Notifications about a file disappear when the user loses access to it.
  const invited = async () =>
    (await cloud.call('stranger', 'GET /notifications', { query: { file: played } })).json.items.length
  expect(await invited()).toBe(1)
  // Deletes the row directly, without the route that removes prototype members. The entry must
  // therefore disappear when the list is next read.
  await cloud.service.db.all('DELETE FROM prototype_members WHERE file_key = $1', [played])
  expect(await invited()).toBe(0)
})
