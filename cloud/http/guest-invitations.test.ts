/*
 * Checks what happens when people from outside an organisation are given access to its files and
 * folders: an admin is asked, the invitation is refused, or they become guests at once, depending
 * on the organisation's settings. An invitation that needs approval becomes a request, which the
 * owner answers through the admin route or a notification, and only then does access change. The
 * tests share one cloud, organisation and project, and settings, guests and the verified domain
 * carry over from one test to the next.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { addVerifiedDomain, sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let params: { org: string }
let project: string
beforeAll(async () => {
  cloud = await startTestCloud()
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  params = { org: json.org.id }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: ['editor@example.com'], role: 'member' },
  })
  await sayYes(cloud, params.org)
  const team = await cloud.call('editor', 'POST /orgs/:org/teams', { params, body: { name: 'Brand' } })
  const folder = await cloud.call('editor', 'POST /teams/:team/projects', {
    params: { team: team.json.team.id },
    body: { name: 'Spring' },
  })
  project = folder.json.project.id
})
afterAll(() => cloud.stop())

/**
 * The key is 'file-' followed by the letter 22 times, so each call needs a letter that no other
 * test uses. With `inOrg` false the file belongs to no organisation.
 */
const newFile = async (letter: string, inOrg = true) => {
  const key = `file-${letter.repeat(22)}`
  const place = inOrg ? { orgId: params.org, projectId: project } : {}
  await cloud.call('editor', 'POST /files', { body: { key, name: 'Poster', ...place } })
  return key
}
/**
 * Signs in people who aren't among the named test users. Their calls pass null as the person and
 * send these headers instead.
 */
const logIn = async (email: string) => {
  const { json } = await cloud.call(null, 'POST /dev/token', { body: { email } })
  return { authorization: `Bearer ${json.token}` }
}
const openRequestsOfOwner = async () =>
  (await cloud.call('owner', 'GET /notifications', { query: { filter: 'requests' } })).json.items
/**
 * Replaces the whole settings column, so keys from an earlier call are gone unless they are passed
 * again.
 */
const setOrgSettings = (settings: object) =>
  cloud.service.db.all('UPDATE orgs SET settings = $2 WHERE id = $1', [params.org, JSON.stringify(settings)])

it('asks an admin before people from outside get access to a folder or file', async () => {
  const key = await newFile('a')
  const body = { email: 'Dana@agency.test', role: 'editor' as const }
  const headers = await logIn(body.email)
  // Gives the error code if the file can't be opened and the user's role if it can, so one helper
  // shows both states.
  const open = async () => {
    const { json } = await cloud.call(null, 'GET /files/:key', { params: { key }, headers })
    return json.code ?? json.role
  }
  const invite = () => cloud.call('editor', 'POST /files/:key/members', { params: { key }, body })
  // `toMatchObject` also compares the length of arrays, so this proves that Dana wasn't added as a
  // member yet.
  expect((await invite()).json).toMatchObject({ asked: true, members: [{ role: 'owner' }] })
  expect((await invite()).json.asked).toBe(true)
  const inFolder = await cloud.call('editor', 'PUT /projects/:project/members', { params: { project }, body })
  expect(inFolder.json.asked).toBe(true)
  expect(await open()).toBe('not_found')

  // Repeating an invitation adds no second request. Admins can answer in the admin console or in their notifications.
  const requests = async () =>
    (await cloud.call('owner', 'GET /orgs/:org/admin/guest-requests', { params })).json.requests
  expect(await requests()).toMatchObject([
    { email: 'dana@agency.test', role: 'editor', resource: { type: 'project', name: 'Spring' } },
    { resource: { type: 'file', name: 'Poster' }, invitedBy: { email: 'editor@example.com' } },
  ])
  const [, ofFile] = (await requests()) as { id: string }[]
  const answered = await cloud.call('owner', 'POST /orgs/:org/admin/guest-requests/:id', {
    params: { ...params, id: ofFile!.id },
    body: { approve: true },
  })
  expect(answered.json.request).toMatchObject({ state: 'approved' })
  expect(await open()).toBe('editor')
  const asks = await openRequestsOfOwner()
  expect(asks).toMatchObject([{ kind: 'guest_request', text: 'dana@agency.test', actor: { name: 'editor' } }])
  const folders = async () =>
    (await cloud.call(null, 'GET /projects/:project', { params: { project }, headers })).status
  // Approval for the file gives no access to the folder that contains it. The folder has its own
  // request, which is still open.
  expect(await folders()).toBe(404)
  await cloud.call('owner', 'POST /notifications/:id/answer', {
    params: { id: (asks as { id: string }[])[0]!.id },
    body: { approve: true },
  })
  // An answer given in the notifications also closes the request in the admin console, so both
  // lists are empty.
  expect([await folders(), await openRequestsOfOwner(), await requests()]).toEqual([200, [], []])
})

it('accepts people at the organisation’s own domain at once, and can refuse all others', async () => {
  await addVerifiedDomain(cloud, params.org, 'example.com')
  const key = await newFile('b')
  const invite = (email: string) =>
    cloud.call('editor', 'POST /files/:key/members', { params: { key }, body: { email, role: 'viewer' } })
  expect((await invite('viewer@example.com')).json.asked).toBeUndefined()
  // Someone at the verified domain joins as a member, not as a guest, so there is nothing to
  // approve.
  expect((await cloud.call('viewer', 'GET /orgs/:org', { params })).json.org.role).toBe('member')
  const shared = await newFile('c', false)
  await cloud.call('editor', 'POST /files/:key/members', {
    params: { key: shared },
    body: { email: 'emre@agency.test', role: 'viewer' },
  })
  // Posting an existing key with an organisation and project moves the file there. Emre already
  // has access to it, so the move would bring an outsider in and is subject to the same rule as an
  // invitation.
  const moved = { key: shared, name: 'Poster', orgId: params.org, projectId: project }
  await setOrgSettings({ guestMembership: 'blocked' })
  expect((await invite('finn@agency.test')).json.code).toBe('guest_blocked')
  expect((await cloud.call('editor', 'POST /files', { body: moved })).json.code).toBe('guest_blocked')
  await setOrgSettings({ guestMembership: 'allowed' })
  // People with whom the file was shared before become guests of the organisation, so that its rules apply to them.
  expect((await cloud.call('editor', 'POST /files', { body: moved })).status).toBe(200)
  await invite('finn@agency.test')
  const people = await cloud.call('owner', 'GET /orgs/:org/admin/people', {
    params,
    query: { text: 'agency' },
  })
  const items = (people.json as unknown as { items: { email: string; role: string }[] }).items
  // Dana became a guest in the first test, so this list depends on that test having run.
  expect(items.map(({ email, role }) => `${email} ${role}`).sort()).toEqual([
    'dana@agency.test guest',
    'emre@agency.test guest',
    'finn@agency.test guest',
  ])
})

it('applies the rule for guests also to requests for permission to edit, and to prototypes', async () => {
  const key = await newFile('p')
  const file = { params: { key } }
  const asker = { email: 'gus@client.test' }
  const { json } = await cloud.call(null, 'POST /dev/token', { body: asker })
  const headers = { authorization: `Bearer ${json.token}` }
  const user = json.user.id
  // The link lets the stranger reach the file with the right to edit, but without being a member
  // of the organisation. The refusal of the stranger's approval below needs this.
  await cloud.call('editor', 'PATCH /files/:key/link', { ...file, body: { linkAccess: 'editor' } })
  // Writes the request for permission to edit directly to the database. It is inserted once and
  // serves all three approvals below.
  const ask = () =>
    cloud.service.db.all('INSERT INTO edit_requests (file_key, user_id, at) VALUES ($1, $2, 1)', [key, user])
  const approve = async (who: 'editor' | 'stranger') =>
    (
      await cloud.call(who, 'POST /files/:key/requests/:user', {
        params: { key, user },
        body: { approve: true },
      })
    ).json
  const play = async () =>
    (await cloud.call('editor', 'PUT /files/:key/prototype-members', { ...file, body: asker })).json.code
  const roles = async () => {
    const { json } = await cloud.call('editor', 'GET /files/:key/members', file)
    return json.members.map(({ email, role }) => `${email} ${role}`)
  }

  await ask()
  await setOrgSettings({ guestMembership: 'blocked' })
  expect([(await approve('editor')).code, await play()]).toEqual(['guest_blocked', 'guest_blocked'])
  // Turning off public links leaves inviting people to a prototype to admins, even where guests
  // could be approved. The next call drops `publicLinks` again.
  await setOrgSettings({ guestMembership: 'approval', publicLinks: false })
  expect(await play()).toBe('admins_only')
  await setOrgSettings({ guestMembership: 'approval' })
  // Users who have the file only by its link can't bring anybody into the organisation.
  expect((await approve('stranger')).code).toBe('admins_only')
  expect((await approve('editor')).requests).toEqual([])
  // The editor's approval settles the request on the file but gives no role yet. It only passes
  // the question on to an admin, whose answer below adds Gus as an editor and as a guest of the
  // organisation.
  expect(await roles()).toEqual(['editor@example.com owner'])

  const [asked] = (await openRequestsOfOwner()) as { id: string }[]
  await cloud.call('owner', 'POST /notifications/:id/answer', {
    params: { id: asked!.id },
    body: { approve: true },
  })
  expect(await roles()).toContain('gus@client.test editor')
  const { json: org } = await cloud.call(null, 'GET /orgs/:org', { params, headers })
  expect(org.org.role).toBe('guest')
})

it('makes files outside the organisation read-only if it doesn’t let its members edit them', async () => {
  // The three files differ in who holds them: `outside` is someone else's and only shared with the
  // editor, `inside` belongs to the organisation, and `own` is the editor's own file outside it.
  const outside = await cloud.addFile()
  const inside = await newFile('d')
  const own = await newFile('e', false)
  const rights = async () => {
    const calls = [outside, inside, own].map((key) =>
      cloud.call('editor', 'GET /files/:key', { params: { key } }),
    )
    return (await Promise.all(calls)).map(({ json }) => [json.role, json.access.capped])
  }
  expect(await rights()).toEqual([
    ['editor', null],
    ['owner', null],
    ['owner', null],
  ])
  await setOrgSettings({ domainCapture: true, externalContent: 'restricted' })
  // Only the file of someone else is capped, from editor to viewer. The editor stays owner of
  // `own`, although it is outside the organisation too.
  expect(await rights()).toEqual([
    ['viewer', 'external'],
    ['owner', null],
    ['owner', null],
  ])
  const rename = { params: { key: outside }, body: { name: 'Mine' } }
  expect((await cloud.call('editor', 'PATCH /files/:key', rename)).status).toBe(403)
  // The list of shared files has to show the reduced role as well, not the one that was granted.
  const { files } = (await cloud.call('editor', 'GET /me/shared')).json
  expect(files.find(({ key }) => key === outside)?.role).toBe('viewer')
})

it('gives a guest no access to a file that left the organisation before an admin answered', async () => {
  // Clears the restrictions of the previous test. Without a setting for guests, an invitation asks
  // an admin, as in the first test.
  await setOrgSettings({})
  const key = await newFile('m')
  await cloud.call('editor', 'POST /files/:key/members', {
    params: { key },
    body: { email: 'lee@agency.test', role: 'editor' },
  })
  // Takes the file out of the organisation while the request is still open, so that the answer
  // comes too late.
  await cloud.service.db.all('UPDATE files SET org_id = NULL, folder_id = NULL WHERE key = $1', [key])
  const [ask] = (await openRequestsOfOwner()) as { id: string }[]
  await cloud.call('owner', 'POST /notifications/:id/answer', {
    params: { id: ask!.id },
    body: { approve: true },
  })
  // The late approval still closes the request, but Lee isn't added: the owner remains the only
  // member.
  expect(await openRequestsOfOwner()).toEqual([])
  const { json } = await cloud.call('editor', 'GET /files/:key/members', { params: { key } })
  expect(json.members).toMatchObject([{ role: 'owner' }])
})
