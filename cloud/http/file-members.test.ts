/*
 * Tests the routes for a file's members, its link password, requests to edit and change of owner,
 * by calling them as different people. One service is started for the whole run and shared, so
 * users, mails and switches left by one test are still there in the next. Each test therefore adds
 * its own file and undoes what it changes on the service. `roleOf` does most of the checking: it
 * opens the file as a person and reports what they get.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { TRIES } from '../../src/shared/cloud/limits.ts'
import type { Body } from '../../src/shared/cloud/routes.ts'
import { claimInvitations } from '../access/members.ts'
import { onRoomNotice } from '../access/room-notices.ts'
import { createSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/**
 * Reduces the reply to one word: 'locked', the role, or an error code such as 'not_found'.
 * `needsPassword` is tested first, so a locked file is reported as locked whatever else the reply
 * holds.
 */
const roleOf = async (who: Person, key: string, pass?: string) => {
  const { json } = await cloud.call(who, 'GET /files/:key', { params: { key }, pass })
  return json.needsPassword ? 'locked' : (json.role ?? json.code)
}
/**
 * Returns the whole reply, because callers read `pass` from it after a success and `code` after a
 * refusal.
 */
const unlock = async (who: Person, key: string, password: string) =>
  (await cloud.call(who, 'POST /files/:key/unlock', { params: { key }, body: { password } })).json

/**
 * Creates a session directly, without logging in. This is for users whom a test creates itself,
 * who aren't among the people the service starts with.
 */
const tokenOf = async (userId: string) => {
  return (await createSession(cloud.service, cloud.service.db, { userId, client: 'test', ip: '' })).token
}

it('opens a protected link with its password, until the password changes', async () => {
  const key = await cloud.addFile({ name: 'Secret plan', link_access: 'editor' })
  const setPassword = (linkPassword: string) =>
    cloud.call('owner', 'PATCH /files/:key/link', { params: { key }, body: { linkPassword } })
  await setPassword('first')

  // Until it is unlocked, the file gives away neither its name nor that its link allows editing:
  // the link's access reads 'none', although it was added as 'editor'.
  expect((await cloud.call('stranger', 'GET /files/:key', { params: { key } })).json).toMatchObject({
    name: '',
    needsPassword: true,
    linkAccess: 'none',
    access: { canEdit: false, canExport: false, canComment: false },
  })
  expect((await cloud.call('stranger', 'GET /files/:key/members', { params: { key } })).status).toBe(403)
  expect((await unlock('stranger', key, 'second')).code).toBe('password_wrong')

  const { pass } = await unlock('stranger', key, 'first')
  expect(await roleOf('stranger', key, pass)).toBe('editor')
  // A pass belongs to the person who entered the password, so the stranger's pass doesn't help the
  // guest.
  expect(await roleOf('guest', key, pass)).toBe('locked')
  // The viewer is a member of the file. The password protects only access by the link, so members
  // are never asked for it.
  expect(await roleOf('viewer', key)).toBe('viewer')
  // A pass also belongs to one file: it doesn't open another protected file.
  expect(
    await roleOf('stranger', await cloud.addFile({ link_access: 'viewer', link_password: 'x' }), pass),
  ).toBe('locked')
  // Setting a new password ends the passes that were given for the old one.
  await setPassword('second')
  expect(await roleOf('stranger', key, pass)).toBe('locked')
})

it('doesn’t ask for the password again after a guest has logged in', async () => {
  const key = await cloud.addFile({ link_access: 'viewer' })
  await cloud.call('owner', 'PATCH /files/:key/link', { params: { key }, body: { linkPassword: 'right' } })
  const { pass: guestPass } = await unlock('guest', key, 'right')
  // Exchanges a guest's pass for one that belongs to the logged-in stranger, without sending the
  // password. The guest proves who they were with their session token.
  const goOn = async (guestToken: string, pass = guestPass) =>
    (
      await cloud.call('stranger', 'POST /files/:key/unlock', {
        params: { key },
        body: { guestToken, guestPass: pass },
      })
    ).json
  // The guest's pass doesn't work for the account as it is. It has to be exchanged first.
  expect(await roleOf('stranger', key, guestPass)).toBe('locked')
  const { pass } = await goOn(cloud.people.guest.token)
  expect(await roleOf('stranger', key, pass)).toBe('viewer')
  // A guest's token and the pass must belong to the same guest.
  expect((await goOn(cloud.people.stranger.token)).code).toBe('password_wrong')
  // Here the token is the guest's, but the pass is the one already issued to the stranger.
  expect((await goOn(cloud.people.guest.token, pass)).code).toBe('password_wrong')
})

it('limits the attempts to guess a link’s password', async () => {
  const key = await cloud.addFile({ link_access: 'viewer' })
  await cloud.call('owner', 'PATCH /files/:key/link', { params: { key }, body: { linkPassword: 'right' } })
  cloud.enableAttemptLimits(TRIES.filePassword.window)
  const codes = []
  // The sixth attempt has the right password and must still be refused, so the limit has to be
  // checked whether or not the password is correct.
  for (const password of ['1', '2', '3', '4', '5', 'right'])
    codes.push((await unlock('guest', key, password)).code)
  // Switch the limits off before the assertion, so that a failure here doesn't leave them on for
  // the tests that follow.
  cloud.service.faults.limits = false
  expect(codes).toEqual([...Array(5).fill('password_wrong'), 'rate_limited'])
})

it('gives invited people access after they have confirmed their address', async () => {
  // The line break must not reach the subject of the email, where it would start a new header. The
  // expected subject below has a space in its place, and keeps `<i>` as plain text.
  const key = await cloud.addFile({ name: 'Plan\nB <i>' })
  const email = 'Zoe@Example.com'
  const invite = (address: string) =>
    cloud.call('editor', 'POST /files/:key/members', {
      params: { key },
      body: { email: address, role: 'editor' },
    })
  expect((await invite(email)).json.members.at(-1)).toMatchObject({
    email: email.toLowerCase(),
    userId: null,
    pending: true,
  })

  // The mention names an address that has no account yet. It has to be kept and reach Zoe once she
  // claims her invitations.
  const question = {
    id: 'c_early1',
    threadId: null,
    message: 'Is this true @zoe?',
    mentions: [email.toLowerCase()],
    anchor: { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null },
  }
  await cloud.call('editor', 'POST /files/:key/comments', { params: { key }, body: question })

  const { service } = cloud
  const zoe = { email, name: 'Zoe', provider: 'password' as const }
  const user = await createUser(service, service.db, { ...zoe, confirmed: false })
  const headers = { authorization: `Bearer ${await tokenOf(user.id)}` }
  const open = () => cloud.call(null, 'GET /files/:key', { params: { key }, headers })
  // The account has the invited address, but it isn't confirmed. Until then the file must look as
  // if it didn't exist, or anybody could sign up with somebody else's address to get in.
  expect((await open()).status).toBe(404)
  // Claims the invitations directly, in a transaction, and leaves the account itself unconfirmed.
  await service.db.tx((t) => claimInvitations(t, user.id, user.email, service.now()))
  expect((await open()).json.role).toBe('editor')
  const bell = await cloud.call(null, 'GET /notifications', { query: {}, headers })
  expect(bell.json.items).toMatchObject([
    { kind: 'mention', threadId: 'c_early1', fileKey: key, actor: { name: 'editor' } },
    { kind: 'invite', role: 'editor', fileKey: key },
  ])

  await invite('stranger@example.com')
  const mail = join(service.settings.data, 'mail')
  // The letters may be written after the reply, so this retries until the expectation holds. It
  // counts the whole directory: a test placed above this one that sends an email would change the
  // number.
  const letters = await vi.waitFor(async () => {
    const names = (await readdir(mail)).filter((name) => name.endsWith('.txt'))
    expect(names.length).toBe(2)
    return Promise.all(names.map((name) => readFile(join(mail, name), 'utf8')))
  })
  // The order of a directory listing says nothing about which letter came first. The letter
  // without the key sorts as 0 and the one with it as 1, so the one to Zoe comes first.
  const [toNobody, toSomebody] = letters.sort((a, b) => Number(a.includes(key)) - Number(b.includes(key)))
  expect(toNobody).toMatch(/^To: zoe@example.com\nSubject: editor shared “Plan B <i>” with you\n/)
  // An email to an address without an account doesn't contain the file's key, because anybody can open a file with its
  // key while its link is on.
  expect(toNobody).not.toContain(key)
  expect(toSomebody).toContain(`${service.origin}/f/${key}`)
})

it('notifies editors of requests for permission to edit, and the user before their rights change', async () => {
  const key = await cloud.addFile()
  const heard: string[] = []
  // Both listeners write to the same list, so that the order of notices and changes of rights can
  // be compared.
  const stop = [
    onRoomNotice(
      cloud.service,
      ({ to, notice }) => notice.t === 'notice' && heard.push(`${notice.kind} from ${notice.name} to ${to}`),
    ),
    cloud.service.bus.on('rights', (scope) => heard.push(scope)),
  ]
  const viewer = cloud.people.viewer.id
  await cloud.call('viewer', 'POST /files/:key/requests', { params: { key } })
  // Asking twice must leave one request and send one notice, as the exact list at the end shows.
  await cloud.call('viewer', 'POST /files/:key/requests', { params: { key } })
  const asked = await cloud.call('editor', 'GET /files/:key/requests', { params: { key } })
  expect(asked.json.requests).toMatchObject([{ userId: viewer, name: 'viewer' }])
  const answer = { params: { key, user: viewer }, body: { approve: true } }
  expect((await cloud.call('editor', 'POST /files/:key/requests/:user', answer)).json).toEqual({
    requests: [],
  })
  expect(await roleOf('viewer', key)).toBe('editor')
  // Stop listening, because the service goes on to serve the other tests.
  for (const end of stop) end()
  expect(heard).toEqual([
    'access-request from viewer to editors',
    `access-granted from editor to ${viewer}`,
    `file:${key}`,
  ])
})

it('transfers a file to a member, and ends the access of members who leave', async () => {
  const key = await cloud.addFile()
  const transfer = (email: string) =>
    cloud.call('owner', 'POST /files/:key/transfer', { params: { key }, body: { email } })
  const remove = (who: Person, email: string) =>
    cloud.call(who, 'DELETE /files/:key/members/:email', { params: { key, email } })

  // Only somebody who has joined the file can become its owner.
  expect((await transfer('stranger@example.com')).json.field).toBe('email')
  // Not even an editor can remove the owner. The owner has to transfer the file first.
  expect((await remove('editor', 'owner@example.com')).status).toBe(400)
  expect((await transfer('Editor@example.com')).status).toBe(200)
  expect(await roleOf('editor', key)).toBe('owner')
  // The former owner stays as an editor, and so can leave like any other member, which the next
  // step does.
  expect(await roleOf('owner', key)).toBe('editor')
  const left = await remove('owner', 'owner@example.com')
  expect(left.json.members.map(({ name, role }) => `${name} ${role}`)).toEqual([
    'editor owner',
    'viewer viewer',
  ])
  expect(await roleOf('owner', key)).toBe('not_found')
})

it('lets users with only a link for editing invite others, but remove nobody', async () => {
  const key = await cloud.addFile({ link_access: 'editor' })
  const invite = (email: string, role: 'viewer' | 'editor') =>
    cloud.call('stranger', 'POST /files/:key/members', { params: { key }, body: { email, role } })
  const [editor, viewer] = ['editor@example.com', 'viewer@example.com']
  // Adding a person and raising a viewer to editor both take nothing away, so the link is enough
  // for them.
  expect([
    (await invite('new@example.com', 'viewer')).status,
    (await invite(viewer, 'editor')).status,
  ]).toEqual([200, 200])
  // Lowering an editor does take something away, so it needs access that doesn't come from the
  // link.
  expect((await invite(editor, 'viewer')).status).toBe(403)
  const remove = { params: { key, email: editor } }
  expect((await cloud.call('stranger', 'DELETE /files/:key/members/:email', remove)).status).toBe(403)

  // Users who came by the link can't keep their access after it is closed: not by changing the link's end or password,
  // by inviting themselves, or by approving their own earlier request.
  const { id, email: own } = cloud.people.stranger
  // Insert the request directly: the route refuses requests from people who can already edit, as
  // the stranger can by the link. It stands for one made earlier.
  await cloud.service.db.all('INSERT INTO edit_requests (file_key, user_id, at) VALUES ($1, $2, 1)', [
    key,
    id,
  ])
  const settle = (body: Body<'PATCH /files/:key/link'>) =>
    cloud.call('stranger', 'PATCH /files/:key/link', { params: { key }, body })
  // Each of these would outlast the link. The address is sent in capitals to check that inviting
  // oneself is recognised regardless of case.
  const stays = [
    await settle({ linkExpiresAt: null }),
    await settle({ linkPassword: null }),
    await invite(own.toUpperCase(), 'editor'),
    await cloud.call('stranger', 'PUT /files/:key/prototype-members', {
      params: { key },
      body: { email: own },
    }),
    await cloud.call('stranger', 'POST /files/:key/requests/:user', {
      params: { key, user: id },
      body: { approve: true },
    }),
  ]
  expect(stays.map(({ status }) => status)).toEqual([403, 403, 403, 403, 403])
})

it('removes a member with a very long email address', async () => {
  const key = await cloud.addFile()
  // In a URL each ö is encoded as six characters (%C3%B6), so the 200 of them take 1200 in the
  // path of the DELETE request.
  const email = `${'ö'.repeat(200)}@example.com`
  const body = { email, role: 'viewer' as const }
  const given = await cloud.call('owner', 'POST /files/:key/members', { params: { key }, body })
  // The owner, the editor and the viewer come with the file, so the new member is the fourth.
  expect(given.json.members).toHaveLength(4)
  const left = await cloud.call('owner', 'DELETE /files/:key/members/:email', { params: { key, email } })
  expect(left.json.members).toHaveLength(3)
})

it('gives access to people who sign up while they are being invited', async () => {
  const key = await cloud.addFile()
  const { service } = cloud
  const email = 'Özgür@example.com'
  // Create the account after the request has looked for it, but before its transaction begins.
  const { tx } = service.db
  // Replaces `tx` for a single call. It puts the real one back first, so that `createUser` and all
  // later transactions don't run into this function again.
  service.db.tx = async (run) => {
    service.db.tx = tx
    await createUser(service, service.db, { email, name: 'Özgür', provider: 'password', confirmed: true })
    return tx(run)
  }
  const body = { email, role: 'viewer' as const }
  const { members } = (await cloud.call('owner', 'POST /files/:key/members', { params: { key }, body })).json
  // An invitation left unlinked would show as pending here. The capital Ö also checks that
  // addresses are matched regardless of case beyond ASCII.
  expect(members.at(-1)).toMatchObject({ name: 'Özgür', pending: false })
})
