/*
 * Exercises SCIM provisioning end to end against one test cloud, whose DNS lookups are answered
 * from the `records` map. Each test sets up its own organisation at its own domain, because the
 * tests share one database and one map. A test first publishes the TXT record in `records` and
 * then calls `verify`, since the provider can only save people at verified domains. After that it
 * acts in three ways: as the identity provider through `scim`, as a named user through
 * `cloud.call`, and directly on the service to create accounts, sessions and logins. Results are
 * mostly checked from the other side, for example a SCIM update through the admin's list of
 * people.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import { createSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { readOrgAsAdmin } from '../orgs/orgs.ts'
import { addMemberOnSignIn } from '../saml/sso-members.ts'
import { EXAMPLE_IDP } from '../testing/example-provider.ts'
import { startNameServer } from '../testing/name-server.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

/**
 * Maps a domain to its TXT strings. The name server holds this same map, so an entry set in the
 * middle of a test shows up in the next `verify`.
 */
const records = new Map<string, string[]>()
let names: Awaited<ReturnType<typeof startNameServer>>
let cloud: TestCloud
beforeAll(async () => {
  // The name server has to start first, because its address is passed to the cloud as the DNS
  // server to ask.
  names = await startNameServer(records)
  cloud = await startTestCloud({ dns: [names.address] })
})
afterAll(async () => {
  await cloud.stop()
  names.stop()
})

/**
 * Creates an organisation whose identity provider manages the people at `domain`. `scim` sends requests as the identity
 * provider.
 */
async function createManagedOrg(domain: string) {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  const added = await cloud.call('owner', 'POST /orgs/:org/admin/domains', { params, body: { domain } })
  // Returned as a function rather than run here, because the test first has to put the TXT record
  // into `records`.
  const verify = () =>
    cloud.call('owner', 'POST /orgs/:org/admin/domains/:name/verify', { params: { ...params, name: domain } })
  const idp = await cloud.call('owner', 'PUT /orgs/:org/admin/identity/saml', { params, body: EXAMPLE_IDP })
  // The response text is the assertion message, so a failed setup shows the reason here instead of
  // as a confusing error in a later test.
  expect(idp.status, idp.text).toBe(200)
  const { json: made } = await cloud.call('owner', 'POST /orgs/:org/admin/identity/scim-token', { params })
  const { baseUrl } = (await cloud.call('owner', 'GET /orgs/:org/admin/identity', { params })).json.scim!
  // Uses `fetch` with the base URL that the identity settings report, so that URL is tested too.
  // `token` can be overridden to try a wrong or deleted one.
  const scim = async (method: string, path: string, body?: unknown, token = made.token) => {
    const answer = await fetch(`${baseUrl}${path}`, {
      method,
      ...(body ? { body: JSON.stringify(body) } : {}),
      headers: {
        authorization: `Bearer ${token}`,
        ...(body ? { 'content-type': 'application/scim+json' } : {}),
      },
    })
    // A successful DELETE answers 204 without a body, and `JSON.parse('')` would throw. So the
    // text is read first and an empty one becomes `{}`.
    const text = await answer.text()
    return { status: answer.status, json: text ? JSON.parse(text) : {} }
  }
  const people = async () =>
    (await cloud.call('owner', 'GET /orgs/:org/admin/people', { params })).json.items as OrgPerson[]
  return { params, record: added.json.domain.txtRecord, verify, scim, people, token: made.token }
}

it('verifies a domain once DNS contains the required TXT record', async () => {
  const { verify, record, scim } = await createManagedOrg('shown.test')
  const ada = { userName: 'ada@shown.test' }
  // The domain is added but not verified yet, so `saveScimUser` refuses the address with 400. The
  // same request succeeds at the end of the test.
  expect((await scim('POST', '/Users', ada)).status).toBe(400)
  expect(await verify()).toMatchObject({ status: 409, json: { code: 'domain_unverified', found: [] } })
  // An unrelated TXT record is reported in `found` but doesn't verify the domain. The required
  // record also counts when it stands beside others, as in the next step.
  records.set('shown.test', ['v=spf1 -all'])
  expect((await verify()).json).toMatchObject({ found: ['v=spf1 -all'] })
  records.set('shown.test', ['v=spf1 -all', record])
  expect((await verify()).json.domain).toMatchObject({ verified: true })
  expect((await scim('POST', '/Users', ada)).status).toBe(201)
})

it('lets an identity provider add, update and remove people', async () => {
  const { verify, record, scim, people, params } = await createManagedOrg('studio.test')
  records.set('studio.test', [record])
  await verify()
  const { service } = cloud
  const account = { email: 'grace@studio.test', name: 'Grace', provider: 'dev', confirmed: true } as const
  // The account is confirmed, so `saveScimUser` treats it as `proven` and links the new member to
  // it. That is why the person below has Grace's ID and isn't pending.
  const grace = await createUser(service, service.db, account)

  const find = async (email: string) =>
    (await scim('GET', `/Users?filter=${encodeURIComponent(`userName eq "${email}"`)}`)).json.Resources
  // Grace has an account but is neither a member nor linked, so the provider doesn't find her yet.
  expect(await find('grace@studio.test')).toEqual([])
  const made = await scim('POST', '/Users', {
    schemas: [],
    userName: 'Grace@studio.test',
    externalId: '00u1',
    name: { givenName: 'Grace', familyName: 'Hopper' },
    title: 'Engineer',
    'urn:ietf:params:scim:schemas:extension:enterprise:2.0:User': { department: 'Compilers' },
  })
  expect(made.json).toMatchObject({ active: true, externalId: '00u1', meta: { resourceType: 'User' } })
  const { id } = made.json
  expect(await find('grace@studio.test')).toMatchObject([{ id }])
  // A create has no existing ID, so the lookup for the same target excludes no link and finds the
  // one just made.
  expect((await scim('POST', '/Users', { userName: 'grace@studio.test' })).status).toBe(409)
  // The owner comes first in the list and the person added last is at the end, hence `at(-1)`.
  expect((await people()).at(-1)).toMatchObject({
    id: grace.id,
    role: 'member',
    pending: false,
    idp: { provisionedBy: 'scim', title: 'Engineer', department: 'Compilers' },
  })

  // Identity providers write these operations in different ways, for example "Replace" or "replace".
  const patch = (...Operations: object[]) => scim('PATCH', `/Users/${id}`, { Operations })
  // Covers four forms of path: a plain attribute, a filtered list entry, a nested attribute and a
  // key prefixed with the schema's URN. Changing `name.givenName` must leave `familyName` as it
  // was.
  const renamed = await patch(
    { op: 'Replace', path: 'title', value: 'Admiral' },
    { op: 'add', path: 'emails[type eq "work"].value', value: 'grace@studio.test' },
    { op: 'replace', path: 'name.givenName', value: 'Amazing' },
    {
      op: 'replace',
      value: { 'urn:ietf:params:scim:schemas:extension:enterprise:2.0:User:division': 'Navy' },
    },
  )
  expect(renamed.json).toMatchObject({
    title: 'Admiral',
    name: { givenName: 'Amazing', familyName: 'Hopper' },
  })
  expect((await people()).at(-1)).toMatchObject({ idp: { title: 'Admiral', division: 'Navy' } })

  const { token } = await createSession(service, service.db, {
    userId: grace.id,
    client: 'test',
    ip: '127.0.0.1',
  })
  const me = () => cloud.call(null, 'GET /me', { headers: { authorization: `Bearer ${token}` } })
  expect((await me()).status).toBe(200)
  // The text 'False' has to be read as a boolean. As a plain JavaScript value it would be truthy
  // and Grace would stay active. Deactivation also deletes her sessions, so her token gets 401
  // next.
  expect((await patch({ op: 'Replace', path: 'active', value: 'False' })).json.active).toBe(false)
  expect((await me()).status).toBe(401)
  expect((await people()).map(({ email }) => email)).not.toContain('grace@studio.test')
  // The provider has deactivated Grace, so logging in doesn't make her a member again.
  const org = (await readOrgAsAdmin(service.db, params.org))!
  await addMemberOnSignIn(service, org, grace, { client: '', ip: '' })
  expect((await people()).map(({ email }) => email)).not.toContain('grace@studio.test')
  // The stored record says inactive, so `staysOut` is false in `saveScimUser` and Grace is added
  // again.
  expect((await patch({ op: 'replace', value: { active: true } })).json.active).toBe(true)
  // When the provider changes Grace's address, she stays in her team at another organisation.
  const other = await cloud.call('viewer', 'POST /orgs', { body: { name: 'Elsewhere' } })
  const team = await cloud.call('viewer', 'POST /orgs/:org/teams', {
    params: { org: other.json.org.id },
    body: { name: 'Choir' },
  })
  await cloud.call('viewer', 'PUT /teams/:team/members', {
    params: { team: team.json.team.id },
    body: { email: 'grace@studio.test', role: 'editor' },
  })
  // The stored `emails` still contain the old address. `emailOfScimUser` looks at `userName`
  // first, so the new address wins.
  expect((await patch({ op: 'replace', path: 'userName', value: 'murray@studio.test' })).status).toBe(200)
  expect((await people()).at(-1)).toMatchObject({ id: grace.id, email: 'murray@studio.test' })
  // Grace's first session ended when she was deactivated, so reading the team needs a new one.
  const again = await createSession(service, service.db, {
    userId: grace.id,
    client: 'test',
    ip: '127.0.0.1',
  })
  const choir = await cloud.call(null, 'GET /teams/:team', {
    params: { team: team.json.team.id },
    headers: { authorization: `Bearer ${again.token}` },
  })
  expect(choir.json.team.me).toMatchObject({ role: 'editor' })
  expect((await scim('DELETE', `/Users/${id}`)).status).toBe(204)
  expect((await scim('GET', `/Users/${id}`)).status).toBe(404)

  const log = await cloud.call('owner', 'GET /orgs/:org/admin/activity', { params })
  // The newest entry comes first. `actor` is null because the identity provider made the change,
  // not a logged-in user.
  expect(log.json.activity_logs[0]).toMatchObject({ actor: null, action: { type: 'org_user_delete' } })
})

it('doesn’t add people whom an admin has removed until the provider activates them again', async () => {
  const { verify, record, scim, people, params } = await createManagedOrg('left.test')
  records.set('left.test', [record])
  await verify()
  const { service } = cloud
  const account = { email: 'ada@left.test', name: 'Ada', provider: 'dev', confirmed: true } as const
  const ada = await createUser(service, service.db, account)
  const userName = account.email
  const { id } = (await scim('POST', '/Users', { userName })).json
  // PUT sends the whole user. Without `active` in `fields`, the provider is asking for an active
  // person, because `attributeAsBoolean` falls back to true.
  const save = async (fields: object) =>
    (await scim('PUT', `/Users/${id}`, { userName, ...fields })).json.active
  const remove = (userId: string) =>
    cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params, body: { userIds: [userId] } })
  const signIn = async () => {
    await addMemberOnSignIn(service, (await readOrgAsAdmin(service.db, params.org))!, ada, {
      client: '',
      ip: '',
    })
    // The owner is counted too, so 1 means that Ada is out and 2 that she is in.
    return (await people()).length
  }
  await remove(ada.id)
  // The stored record is active and Ada is removed, so `staysOut` holds: the answer says inactive
  // although the request asked for active. Logging in doesn't bring her back either.
  expect([await save({ title: 'Chief' }), await signIn()]).toEqual([false, 1])
  // The order matters. The first save stores `active: false`, and only then does the second count
  // as a change from inactive to active, which adds Ada again.
  expect([await save({ active: false }), await save({ active: true })]).toEqual([false, true])

  // An admin removes Ada's second account. Updates of her first account by the provider still work.
  const second = await createUser(service, service.db, { ...account, email: 'ada+trial@left.test' })
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: [second.email], role: 'member' },
  })
  await remove(second.id)
  // `staysOut` also requires that the person is no longer a member. Ada still is one under her
  // first address, so she stays active whatever the removal of the second address matches.
  expect(await save({ title: 'Chief of all' })).toBe(true)

  // After the provider has deleted Ada, she becomes a member again when she logs in.
  await scim('DELETE', `/Users/${id}`)
  // Deleting the user also deletes the link, unlike deactivating, which keeps it with `active:
  // false`.
  expect([(await people()).length, await signIn()]).toEqual([1, 2])

  // Removing Bob before he has accepted his invitation doesn't prevent him from joining at login.
  await scim('DELETE', `/Users/${(await scim('POST', '/Users', { userName })).json.id}`)
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: ['bob@left.test'], role: 'member' },
  })
  // Bob has no account yet, so his email address takes the place of a user ID.
  await remove('bob@left.test')
  const bob = await createUser(service, service.db, { ...account, email: 'bob@left.test' })
  await addMemberOnSignIn(service, (await readOrgAsAdmin(service.db, params.org))!, bob, {
    client: '',
    ip: '',
  })
  expect((await people()).map(({ email }) => email)).toContain('bob@left.test')
})

it('doesn’t change accounts at a domain that the organisation has given up', async () => {
  const { verify, record, scim, params } = await createManagedOrg('sold.test')
  records.set('sold.test', [record])
  await verify()
  const body = { domain: 'kept.test' }
  // `createManagedOrg` sets up one domain only, so the second is added and verified by hand.
  const { json } = await cloud.call('owner', 'POST /orgs/:org/admin/domains', { params, body })
  records.set('kept.test', [json.domain.txtRecord])
  const kept = { ...params, name: 'kept.test' }
  await cloud.call('owner', 'POST /orgs/:org/admin/domains/:name/verify', { params: kept })
  const { service } = cloud
  const account = { email: 'ada@sold.test', name: 'Ada', provider: 'dev', confirmed: true } as const
  const ada = await createUser(service, service.db, account)
  const { id } = (await scim('POST', '/Users', { userName: account.email })).json
  const sold = { ...params, name: 'sold.test' }
  expect((await cloud.call('owner', 'DELETE /orgs/:org/admin/domains/:name', { params: sold })).status).toBe(
    200,
  )
  // If the provider could change Ada's address to an address at the provider's domain, its admins could log in as her.
  for (const active of [true, false])
    expect((await scim('PUT', `/Users/${id}`, { userName: 'eve@kept.test', active })).status).toBe(400)
  expect(await service.db.all('SELECT email, name FROM users WHERE id = $1', [ada.id])).toEqual([
    { email: 'ada@sold.test', name: 'Ada' },
  ])
})

it('updates the members of workspaces and user groups from the provider’s groups', async () => {
  const { verify, record, scim, people, params } = await createManagedOrg('groups.test')
  records.set('groups.test', [record])
  await verify()
  const [admin] = await people()
  const workspace = await cloud.call('owner', 'POST /orgs/:org/admin/workspaces', {
    params,
    body: { name: 'Brand', adminIds: [admin.id] },
  })
  const ids: string[] = []
  for (const name of ['ada', 'bob'])
    ids.push((await scim('POST', '/Users', { userName: `${name}@groups.test`, displayName: name })).json.id)
  const [ada, bob] = ids
  const members = [{ value: ada }, { value: bob }]
  // The name matches the workspace 'Brand' despite the different case, so the members are put into
  // that workspace.
  const brand = await scim('POST', '/Groups', { displayName: 'brand', members })
  expect(brand.json.members).toMatchObject([{ value: ada, display: 'ada' }, { value: bob }])
  const { id } = workspace.json.workspace
  expect(await people()).toMatchObject([
    { workspaceId: null },
    { workspaceId: id, name: 'ada' },
    { workspaceId: id },
  ])

  // No workspace has this name, so it becomes a user group.
  const writers = await scim('POST', '/Groups', { displayName: 'Writers' })
  const path = `/Groups/${writers.json.id}`
  const patch = (...Operations: object[]) => scim('PATCH', path, { Operations })
  await patch({ op: 'Add', path: 'members', value: members })
  await patch({ op: 'Remove', path: `members[value eq "${ada}"]` })
  await patch({ op: 'replace', value: { id: writers.json.id, displayName: 'Authors' } })
  const groups = async () => (await cloud.call('owner', 'GET /orgs/:org/groups', { params })).json.groups
  // `toMatchObject` also compares the length of arrays. So this proves that Ada is gone from the
  // group and that 'brand' isn't listed as a user group.
  expect(await groups()).toMatchObject([
    { name: 'Authors', external: true, members: [{ email: 'bob@groups.test' }] },
  ])
  // When Bob logs in for the first time, he stays a member of the group.
  const { service } = cloud
  const account = { email: 'bob@groups.test', name: 'Bob', provider: 'dev', confirmed: true } as const
  const { id: bobs } = await createUser(service, service.db, account)
  // Until now Bob was in the group without an account. The same entry must now carry his account's
  // ID.
  expect((await groups())[0].members).toMatchObject([{ id: bobs }])
  await scim('PATCH', `/Users/${bob}`, {
    Operations: [{ op: 'replace', path: 'userName', value: 'robert@groups.test' }],
  })
  expect((await groups())[0].members).toMatchObject([{ id: bobs, email: 'robert@groups.test' }])
  await scim('DELETE', path)
  await scim('DELETE', `/Groups/${brand.json.id}`)
  expect(await groups()).toEqual([])
  // Deleting the provider's group doesn't take its people out of the workspace.
  expect((await people())[1].workspaceId).toBe(id)
})

it('finds and updates one person without changing others', async () => {
  const { verify, record, scim, people, params } = await createManagedOrg('many.test')
  records.set('many.test', [record])
  await verify()
  const add = async (body: object) => (await scim('POST', '/Users', body)).json.id
  const ada = await add({ userName: 'ada@many.test' })
  // 'bob' isn't an email address, so the login address comes from `emails`. No entry is marked as
  // primary, so the first one is used.
  const bob = await add({ userName: 'bob', emails: [{ value: 'bob@many.test' }] })
  const find = async (filter: string) => {
    const { json } = await scim('GET', `/Users?filter=${encodeURIComponent(filter)}`)
    return json.Resources.map(({ id }: { id: string }) => id)
  }
  expect(await find('USERNAME eq "Ada@Many.test" and active eq true')).toEqual([ada])
  expect(await find('userName eq "ada@many.test" and active eq false')).toEqual([])
  // This isn't an email address, so `listAndLinkScimUsers` can't narrow the search and loads
  // everyone. The match is then on the `userName` that the provider sent.
  expect(await find('userName eq "bob"')).toEqual([bob])
  // Ada was created without `emails`. The match relies on the work address that `toScimUser` fills
  // in from the link's target.
  expect(await find('emails[type eq "work"].value eq "ada@many.test"')).toEqual([ada])

  await scim('POST', '/Groups', { displayName: 'Writers', members: [{ value: ada }, { value: bob }] })
  const members = async () => {
    const { json } = await cloud.call('owner', 'GET /orgs/:org/groups', { params })
    return json.groups[0].members.map(({ email }: { email: string }) => email)
  }
  const activate = (active: boolean) =>
    scim('PATCH', `/Users/${ada}`, { Operations: [{ op: 'replace', value: { active } }] })
  await activate(false)
  expect(await members()).toEqual(['bob@many.test'])
  // Activating Ada again doesn't bring her back into the group.
  await activate(true)
  expect(await members()).toEqual(['bob@many.test'])
  // Sorted because the test is about who is a member, not about the order after Ada was added
  // again.
  expect((await people()).map(({ email }) => email).sort()).toEqual([
    'ada@many.test',
    'bob@many.test',
    'owner@example.com',
  ])
})

it('doesn’t change guests or roles, or remove the last admin', async () => {
  // The owner's address is at this domain, so the provider can manage the organisation's only
  // admin.
  const { verify, record, scim, people, params, token } = await createManagedOrg('example.com')
  records.set('example.com', [record])
  await verify()
  const add = (emails: string[], role: 'guest' | 'admin') =>
    cloud.call('owner', 'POST /orgs/:org/admin/people', { params, body: { emails, role } })
  await add(['stranger@example.com'], 'guest')
  // The provider finds people who were members before it was connected, but no guests.
  const { Resources } = (await scim('GET', '/Users')).json
  expect(Resources).toMatchObject([{ userName: 'owner@example.com', active: true }])
  const owner = `/Users/${Resources[0].id}`
  expect((await scim('POST', '/Users', { userName: 'stranger@example.com' })).status).toBe(409)
  // The owner is the only admin, so the removal is refused. `deleteScimUser` removes the person
  // before it deletes the link, so the link survives and the next PUT still finds it.
  expect((await scim('DELETE', owner)).status).toBe(409)
  expect((await scim('PUT', owner, { userName: 'owner@example.com', title: 'Chief' })).status).toBe(200)
  expect(await people()).toMatchObject([{ role: 'admin', idp: { title: 'Chief' } }, { role: 'guest' }])
  // With a second admin, the owner can be deactivated, which the provider couldn't do before.
  await add(['editor@example.com'], 'admin')
  expect((await scim('PUT', owner, { userName: 'owner@example.com', active: false })).status).toBe(200)
  expect((await cloud.call('owner', 'GET /me')).status).toBe(401)

  // The owner is out and has no session any more, so the remaining steps run as the new admin.
  const asEditor = { params: { ...params, tenant: 'x' } }
  expect((await scim('GET', '/Users', undefined, 'mrlo_scim_wrong')).status).toBe(401)
  const used = await cloud.call('editor', 'GET /orgs/:org/admin/identity', asEditor)
  expect(used.json.scim?.token?.lastUsedAt).toBeGreaterThan(0)
  await cloud.call('editor', 'DELETE /orgs/:org/admin/identity/scim-token', asEditor)
  // The same token worked until it was deleted, so the 401 comes from the deletion.
  expect((await scim('GET', '/Users', undefined, token)).status).toBe(401)
})
