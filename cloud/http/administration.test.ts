/*
 * Tests the administration of organisations by calling the service's routes as different users and
 * checking what each of them sees afterwards. All tests share one running service and its test
 * users, but each creates its own organisation, so settings, groups and files of one test don't
 * get in the way of another. A few steps go around the normal routes: they read or write the
 * database directly, or set a quota through a development route. Within a test the order of calls
 * matters, because later expectations build on the state that earlier calls left.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { adminRoutes } from '../../src/shared/cloud/admin-routes.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { sayYes } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/** Creates an organisation. "owner" is its admin, "editor" and "viewer" are members, and "stranger" is a guest. */
async function organisation() {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const { id: org } = json.org
  // A request has one role for all its addresses, so members and guests need separate calls.
  const add = (emails: string[], role: 'member' | 'guest') =>
    cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body: { emails, role } })
  await add(['editor@example.com', 'viewer@example.com'], 'member')
  await add(['stranger@example.com'], 'guest')
  await sayYes(cloud, org)
  return org
}

/**
 * Bodies for the admin routes that need one. The entries are optional, so the type doesn't report
 * a missing one, and such a route is called without a body. Most IDs are just 'x', since the
 * requests only have to get as far as the check of rights.
 */
const BODIES: { [R in RouteName]?: TestRequest<R>['body'] } = {
  'POST /orgs/:org/admin/people': { emails: ['new@example.com'], role: 'member' },
  'PATCH /orgs/:org/admin/people': { userIds: ['x'] },
  'POST /orgs/:org/admin/people/remove': { userIds: ['x'] },
  'POST /orgs/:org/admin/seat-requests/:id': { approve: true },
  'POST /orgs/:org/admin/guest-requests/:id': { approve: true },
  'POST /orgs/:org/admin/workspaces': { name: 'Brand', adminIds: ['x'] },
  'POST /orgs/:org/admin/billing-groups': { name: 'Brand' },
  'POST /orgs/:org/admin/unassigned/move': { to: {} },
  'POST /orgs/:org/admin/unassigned/delete': { fileKeys: [] },
  'POST /orgs/:org/admin/plan-tokens': { description: 'x', expiresInDays: 1, scopes: [] },
  'POST /orgs/:org/admin/domains': { domain: 'example.com' },
  'PUT /orgs/:org/admin/domains/:name/idp': { tenantId: null },
  'PUT /orgs/:org/admin/data-region': { region: 'default' },
  'PUT /orgs/:org/admin/governance': { governancePlus: true },
  'PUT /orgs/:org/admin/ip-allowlist': { enabled: false, ranges: [] },
  'POST /orgs/:org/admin/network-ranges': { cidr: '203.0.113.0/24' },
  'PATCH /orgs/:org/admin/network-ranges/:id': { state: 'testing' },
  'POST /orgs/:org/admin/policies': { title: 'x', text: 'x', audience: 'everyone', cadence: 'once' },
  'PATCH /orgs/:org/admin/policies/:id': { enabled: true },
  'PUT /orgs/:org/admin/guests/expiration': { userIds: ['x'], expiresAt: null },
  'PUT /orgs/:org/admin/key-management': { source: 'managed' },
  'POST /orgs/:org/admin/plugins/approvals': {
    pluginId: 'x',
    kind: 'plugin',
    name: 'x',
    scope: { type: 'org' },
  },
  'POST /orgs/:org/admin/plugins/requests/:id': { approve: true },
}

it('allows only admins to use the admin routes', async () => {
  const org = await organisation()
  // This user has an account and a valid login but doesn't belong to the organisation, unlike
  // "stranger", who is a guest in it.
  const { login } = await createTestUser(cloud)
  const headers = { authorization: `Bearer ${await login()}` }
  // The list comes from the route definitions, so a new admin route is tested without a change
  // here.
  for (const route of Object.keys(adminRoutes) as (keyof typeof adminRoutes)[]) {
    // One set of parameters serves all routes, and each route uses those in its path. The cast is
    // needed because the type of a request depends on its route, which varies in this loop.
    const sent = { params: { org, id: 'x', tenant: 'x', name: 'example.com' }, body: BODIES[route] } as never
    const people: Person[] = ['editor', 'viewer', 'stranger']
    // `Promise.all` keeps this order whichever answer comes first: editor, viewer, stranger, the
    // user from outside, and the guest without an account.
    const answers = await Promise.all([
      ...people.map((who) => cloud.call(who, route, sent)),
      cloud.call(null, route, { ...(sent as object), headers }),
      cloud.call('guest', route, sent),
    ])
    // People in the organisation are refused with 403. The user from outside gets 404, as for an
    // organisation that doesn't exist, and the guest gets 401 for lack of an account.
    expect(answers.map(({ status }) => status).join(' '), route).toBe('403 403 403 404 401')
    // The admin's request may still fail, for example because nothing has the ID 'x'. Only a
    // server error counts as a failure here, so this shows that the route copes with the request,
    // not that it succeeds. It runs after the refused requests, since it may change the
    // organisation.
    const { status, text } = await cloud.call('owner', route, sent)
    expect(status, `${route} ${text}`).toBeLessThan(500)
  }
})

it('stores an organisation’s settings, and lets members request seats from admins', async () => {
  const org = await organisation()
  const params = { org }
  const patch = (body: TestRequest<'PATCH /orgs/:org/admin/settings'>['body']) =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params, body })
  expect((await patch({ teamCreation: 'admins' })).json.settings).toMatchObject({ teamCreation: 'admins' })
  // Being an admin isn't enough for every setting: this one is refused in a newly created
  // organisation.
  expect((await patch({ discovery: true })).status).toBe(403)
  expect((await cloud.call('viewer', 'GET /orgs/:org', { params })).json.org.settings.teamCreation).toBe(
    'admins',
  )

  const ask = (seat: 'dev' | 'collab') =>
    cloud.call('viewer', 'POST /orgs/:org/seat-requests', { params, body: { seat } })
  // A request for this seat is approved at once, while the next one, for a 'dev' seat, has to wait
  // for an admin.
  expect((await ask('collab')).json.request).toMatchObject({ state: 'approved' })
  const { id } = (await ask('dev')).json.request
  const list = await cloud.call('owner', 'GET /orgs/:org/admin/seat-requests', { params })
  // `toMatchObject` also compares the length of arrays, so this proves that the approved request
  // isn't in the list.
  expect(list.json.requests).toMatchObject([{ id, seat: 'dev', person: { email: 'viewer@example.com' } }])
  await cloud.call('owner', 'POST /orgs/:org/admin/seat-requests/:id', {
    params: { org, id },
    body: { approve: true },
  })
  expect((await cloud.call('viewer', 'GET /orgs/:org', { params })).json.org.seat).toBe('dev')

  const group = await cloud.call('owner', 'POST /orgs/:org/groups', { params, body: { name: 'Writers' } })
  // Only "editor" is added, so the count of 1 below shows that "owner", who created the group,
  // isn't counted as a member.
  await cloud.call('owner', 'POST /groups/:group/members', {
    params: { group: group.json.group.id },
    body: { add: [cloud.people.editor.id] },
  })
  expect((await cloud.call('viewer', 'GET /orgs/:org/groups', { params })).json.groups).toMatchObject([
    { name: 'Writers', memberCount: 1, canManage: false },
  ])
  const dashboard = await cloud.call('owner', 'GET /orgs/:org/admin/dashboard', { params })
  // The three members are owner, editor and viewer, so the admin is counted among them. The guest
  // is counted separately.
  expect(dashboard.json).toMatchObject({ members: 3, guests: 1 })
  const activity = await cloud.call('owner', 'GET /orgs/:org/admin/activity', {
    params,
    query: { limit: '2' },
  })
  // The steps above logged more than two events, so a limit of 2 must leave a next page. The empty
  // object accepts any second entry, but the list must have exactly two.
  expect(activity.json).toMatchObject({
    next_page: true,
    activity_logs: [{ action: { type: expect.any(String) } }, {}],
  })
  const csv = await cloud.call('owner', 'GET /orgs/:org/admin/people', { params, query: { format: 'csv' } })
  expect(csv.text).toContain('viewer@example.com,Member')
})

it('keeps the drafts of removed people until an admin moves them', async () => {
  const org = await organisation()
  const params = { org }
  // The caller chooses the key of a new file, so the test knows it in advance and can look for it
  // later.
  const key = `file-${'x'.repeat(22)}`
  await cloud.call('editor', 'POST /orgs/:org/drafts', { params, body: { key, name: 'Idea' } })
  const userIds = [cloud.people.editor.id]
  await cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params, body: { userIds } })
  // The draft must not simply pass to the admin who removed its owner. It shows up only in the
  // list of unassigned files, still under the name of its former owner.
  expect((await cloud.call('owner', 'GET /orgs/:org/drafts', { params })).json.files).toEqual([])
  const left = () => cloud.call('owner', 'GET /orgs/:org/admin/unassigned', { params })
  expect((await left()).json.unassigned).toMatchObject([
    { owner: { email: 'editor@example.com' }, files: [{ key, name: 'Idea' }] },
  ])
  const team = await cloud.call('owner', 'POST /orgs/:org/teams', { params, body: { name: 'Brand' } })
  const { id: teamId } = team.json.team
  const move = { fileKeys: [key], to: { teamId } }
  expect(
    (await cloud.call('owner', 'POST /orgs/:org/admin/unassigned/move', { params, body: move })).status,
  ).toBe(200)
  // Moving the files empties the list completely: the entry of the removed person goes too, not
  // only the file in it.
  expect((await left()).json.unassigned).toEqual([])
  const page = await cloud.call('owner', 'GET /teams/:team/page', { params: { team: teamId } })
  // The request names a team but no folder, and the file ends up in a folder called 'Drafts'
  // there.
  expect(page.json.folders).toMatchObject([{ name: 'Drafts' }])
})

it('denies access to content until people meet the organisation’s rules, also in open files', async () => {
  const org = await organisation()
  const params = { org }
  // With `orgAccess`, members can edit the team's files without joining the team. This is why
  // "viewer" starts out as an editor below.
  const team = await cloud.call('owner', 'POST /orgs/:org/teams', {
    params,
    body: { name: 'Brand', orgAccess: 'editor' },
  })
  const folder = await cloud.call('owner', 'POST /teams/:team/projects', {
    params: { team: team.json.team.id },
    body: { name: 'Spring' },
  })
  const key = `file-${'y'.repeat(22)}`
  const project = folder.json.project.id
  await cloud.call('owner', 'POST /projects/:project/files', {
    params: { project },
    body: { key, name: 'Poster' },
  })
  const open = (who: Person) => cloud.call(who, 'GET /files/:key', { params: { key } })
  expect((await open('viewer')).json.role).toBe('editor')
  // Reads the revision numbers stored for the file. A change in them is how this test sees that a
  // new rule also reaches a file which is already open.
  const revs = () => cloud.service.db.all('SELECT n FROM revs WHERE scope = $1', [`file:${key}`])

  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  // Read after the governance setting was changed, so that the difference found below comes from
  // the policy alone.
  const before = await revs()
  const policy = await cloud.call('owner', 'POST /orgs/:org/admin/policies', {
    params,
    body: { title: 'Care', text: 'Be careful.', audience: 'members', cadence: 'once' },
  })
  expect(await revs()).not.toEqual(before)
  const { id } = policy.json.policy
  const gate = { kind: 'policy', orgId: org, policies: [{ id, title: 'Care', text: 'Be careful.' }] }
  expect((await open('viewer')).json).toMatchObject({ code: 'policy_required', gate })
  // Until a member agrees to the policy, they can't read the organisation's lists or add files.
  const inTeam = { params: { team: team.json.team.id } }
  const body = { key: `file-${'z'.repeat(22)}`, name: 'Mine', orgId: org, projectId: project }
  // Collects the error codes of six requests and removes duplicates. One code in the result means
  // that all six were refused for the same reason, and `[undefined]` means that none of them
  // returned a code.
  const lists = async () => {
    const answers = await Promise.all([
      cloud.call('viewer', 'GET /orgs/:org/teams', { params }),
      cloud.call('viewer', 'GET /orgs/:org/search', { params, query: { text: 'p' } }),
      cloud.call('viewer', 'GET /orgs/:org/groups', { params }),
      cloud.call('viewer', 'GET /teams/:team/page', inTeam),
      cloud.call('viewer', 'GET /projects/:project/files', { params: { project } }),
      cloud.call('viewer', 'POST /files', { body }),
    ])
    return [...new Set(answers.map(({ json }) => json.code))]
  }
  expect(await lists()).toEqual(['policy_required'])
  const record = async (who: Person) => (await cloud.call(who, 'GET /orgs/:org', { params })).json.org
  // The organisation's own record stays readable while the policy is open, and it carries the
  // gate, so an application can find out what the member has to agree to.
  expect(await record('viewer')).toMatchObject({ name: 'Studio', gate })
  // The guest has no access to this file, so the answer is the plain `not_found` and doesn't
  // mention the policy.
  expect((await open('stranger')).json.code).toBe('not_found')
  const agree = { params: { org, policy: id } }
  await cloud.call('viewer', 'POST /orgs/:org/policies/:policy/acknowledge', agree)
  expect((await open('viewer')).json.role).toBe('editor')
  // This time the last of the six requests succeeds and creates the file 'Mine', so the function
  // can't be repeated with the same body as a harmless check.
  expect(await lists()).toEqual([undefined])
  expect((await record('viewer')).gate).toBeNull()

  // Created while "viewer" still has access, because the requests about this group further down
  // must fail due to the network rule and not because the group is missing.
  const made = await cloud.call('viewer', 'POST /orgs/:org/groups', { params, body: { name: 'Writers' } })

  // Next, give "viewer" a seat that can't edit, and then allow only a network in which they aren't.
  await cloud.call('owner', 'PATCH /orgs/:org/admin/people', {
    params,
    body: { userIds: [cloud.people.viewer.id], seat: 'collab' },
  })
  // The team still grants editing, but the seat lowers the role from editor to viewer.
  expect((await open('viewer')).json.access).toMatchObject({ role: 'viewer', canEdit: false })
  await cloud.service.db.all('UPDATE orgs SET gates = $2 WHERE id = $1', [
    org,
    JSON.stringify({ policies: [], allowed: ['203.0.113.0/24'], guestTwoFactor: false }),
  ])
  expect((await open('viewer')).json).toMatchObject({
    code: 'ip_restricted',
    gate: { kind: 'ip', ip: '127.0.0.1' },
  })
  // The body names no organisation or project. The refusal can therefore only come from the file
  // to be copied, whose organisation's rule also covers its copies.
  const copy = { key: `file-${'c'.repeat(22)}`, name: 'Copy', duplicateOf: key }
  expect((await cloud.call('viewer', 'POST /files', { body: copy })).json.code).toBe('ip_restricted')
  const inGroup = { params: { group: made.json.group.id } }
  // These run at the same time although one of them deletes the group that others use. That works
  // because each is expected to be refused before it changes anything.
  const changes = await Promise.all([
    cloud.call('viewer', 'POST /orgs/:org/groups', { params, body: { name: 'Readers' } }),
    cloud.call('viewer', 'PATCH /groups/:group', { ...inGroup, body: { name: 'Mine' } }),
    cloud.call('viewer', 'POST /groups/:group/members', { ...inGroup, body: { add: [] } }),
    cloud.call('viewer', 'DELETE /groups/:group', inGroup),
    cloud.call('viewer', 'DELETE /teams/:team/icon', inTeam),
  ])
  expect([...new Set(changes.map(({ json }) => json.code))]).toEqual(['ip_restricted'])
  // The network rule doesn't lock out the admin, who can still open the file.
  expect((await open('owner')).status).toBe(200)
  // Guests can see when their access ends.
  const expiresAt = Date.now() + 86_400_000
  const userIds = [cloud.people.stranger.id]
  await cloud.call('owner', 'PUT /orgs/:org/admin/guests/expiration', {
    params,
    body: { userIds, expiresAt },
  })
  expect((await cloud.call('stranger', 'GET /orgs/:org', { params })).json.org.guestExpiresAt).toBe(expiresAt)
})

it('returns error messages in the user’s language', async () => {
  const org = await organisation()
  const refused = async (languages: string, emails: string[]) => {
    const headers = { 'accept-language': languages }
    const sent = { params: { org }, body: { emails, role: 'member' as const }, headers }
    return (await cloud.call('owner', 'POST /orgs/:org/admin/people', sent)).json.error
  }
  // This person is already a member, which gives an error message with a variable part to
  // translate.
  const again = ['viewer@example.com']
  expect(await refused('tr', again)).toBe('viewer@example.com zaten kuruluşta')
  // An empty language header leads to the English message.
  expect(await refused('', again)).toBe('viewer@example.com is already in the organization')
  const headers = { 'accept-language': 'tr' }
  // Refusals for missing rights have to be translated as well, not only errors about the content
  // of a request.
  const denied = await cloud.call('viewer', 'GET /orgs/:org/admin/dashboard', { params: { org }, headers })
  expect(denied.json.error).toBe('Erişimin yok')
})

it('invites all people of a request or none, and counts only sent invitations', async () => {
  const org = await organisation()
  const invite = async (...names: string[]) => {
    const body = { emails: names.map((name) => `${name}@count.example`), role: 'member' as const }
    return (await cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body })).json
  }
  // Lowers the daily limit to 3 for the whole service, so a few requests are enough to reach it.
  await cloud.call(null, 'POST /dev/fault', { body: { quota: { invitations_per_day: 3 } } })
  try {
    const wrong = { error: '"ed@count@count.example" isn\'t an email address' }
    // Each round pairs a valid address with an invalid one. If 'ann' were counted although the
    // request fails, three rounds would use up the limit of 3 and the next invitation would be
    // refused.
    for (let i = 0; i < 3; i++) expect(await invite('ann', 'ed@count')).toMatchObject(wrong)
    expect((await invite('a')).people).toHaveLength(1)
    // One of 3 invitations is used, so 2 are left and a request for three people doesn't fit. It
    // is refused as a whole, which is why 'b' and 'c' can be invited next and bring the count to
    // exactly 3.
    expect(await invite('b', 'c', 'd')).toMatchObject({ code: 'quota_exceeded', limit: 3, left: 2 })
    expect((await invite('b', 'c')).people).toHaveLength(2)
    expect(await invite('d')).toMatchObject({ code: 'quota_exceeded', left: 0 })
  } finally {
    // The service is shared, so the lowered limit must go even if an expectation fails, or it
    // would affect later tests.
    await cloud.call(null, 'POST /dev/fault', { body: {} })
  }
})

it('lets the admins of a billing group rename only their own group', async () => {
  const org = await organisation()
  const make = async (name: string, adminIds: string[]) => {
    const sent = { params: { org }, body: { name, adminIds } }
    return (await cloud.call('owner', 'POST /orgs/:org/admin/billing-groups', sent)).json.billingGroup.id
  }
  const { editor, viewer } = cloud.people
  const [own, other] = [await make('Berlin', [editor.id]), await make('Izmir', [])]
  const list = await cloud.call('editor', 'GET /orgs/:org/admin/billing-groups', { params: { org } })
  // "editor" is no admin of the organisation, yet may read this list. It contains only the group
  // they manage, and 'Izmir' is left out.
  expect(list.json.billingGroups).toMatchObject([{ name: 'Berlin' }])
  const change = async (id: string, body: { name?: string; adminIds?: string[] }) =>
    (await cloud.call('editor', 'PATCH /orgs/:org/admin/billing-groups/:id', { params: { org, id }, body }))
      .status
  expect(await change(own, { name: 'Hamburg' })).toBe(200)
  // The rights of a group's admin end at its name: they can't choose its admins, not even in their
  // own group.
  expect(await change(own, { adminIds: [viewer.id] })).toBe(403)
  expect(await change(other, { name: 'Mine' })).toBe(403)
})

it('adds new members of a workspace to its default teams, and keeps plugin requests when the workspace is deleted', async () => {
  const org = await organisation()
  const params = { org }
  const { id: viewer } = cloud.people.viewer
  const team = async (name: string) =>
    (await cloud.call('owner', 'POST /orgs/:org/teams', { params, body: { name } })).json.team.id
  const teams = [await team('Welcome'), await team('Other')]
  const body = { name: 'Brand', adminIds: [cloud.people.owner.id] }
  const made = await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', { params, body })
  const { id } = made.json.workspace
  const change = (patch: object) =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/workspaces/:id', { params: { org, id }, body: patch })
  // Both teams belong to the workspace but only the first is a default team. This way the test can
  // tell default teams from teams that are merely in the workspace.
  await change({ teams: { add: teams }, defaultTeamIds: [teams[0]] })
  // Reads the role of "viewer" in each team, in the order of `teams`. It is `undefined` for a team
  // that they can see but haven't joined.
  const membership = () =>
    Promise.all(
      teams.map(
        async (team) =>
          (await cloud.call('viewer', 'GET /teams/:team', { params: { team } })).json.team.me?.role,
      ),
    )
  expect(await membership()).toEqual([undefined, undefined])
  await change({ members: { add: [viewer] } })
  expect(await membership()).toEqual(['editor', undefined])

  await cloud.call('owner', 'PATCH /orgs/:org/admin/settings', {
    params,
    body: { pluginApproval: 'approved' },
  })
  const wish = { pluginId: '1', kind: 'plugin', name: 'Charts', manifest: null, reason: '' } as const
  await cloud.call('viewer', 'POST /orgs/:org/plugins/requests', { params, body: wish })
  const requests = async () =>
    (await cloud.call('owner', 'GET /orgs/:org/admin/plugins', { params, query: { kind: 'plugin' } })).json
      .requests
  // The request itself named no workspace. It was assigned to this one, which "viewer" joined
  // above.
  expect(await requests()).toMatchObject([{ workspaceId: id }])
  await cloud.call('owner', 'DELETE /orgs/:org/admin/workspaces/:id', { params: { org, id } })
  // The request outlives its workspace and only loses the reference to it.
  expect(await requests()).toMatchObject([{ workspaceId: null }])
})
