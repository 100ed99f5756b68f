/*
 * Runs requests for profiles, devices, sessions, suspension, deletion, tokens and comments against
 * one test service that is started before the first test and stopped after the last. Requests are
 * sent either under the name of a prepared person such as "owner" or "editor", or with null and
 * the bearer headers of a user made for the test. Where a response isn't enough, the tests read or
 * change the database directly, or record what the service publishes on its bus. Database and
 * clock are shared, so accounts, files and operator rights from one test still exist in the next.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ORDINALS } from '../../src/shared/cloud/limits.ts'
import { deleteUser } from '../accounts/deletion.ts'
import { createSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { createTestOrganisation, sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/**
 * Returns a live array: the listener keeps appending to it after this function has returned. Call
 * it after the setup and before the action under test, because earlier messages aren't recorded.
 * The listener is not removed, so the array also receives messages that later tests cause.
 */
const recordMessages = (topic: 'rights' | 'session-ended') => {
  const texts: string[] = []
  cloud.service.bus.on(topic, (text) => texts.push(text))
  return texts
}

/** Creates a user with a file that "editor" may edit. */
async function createUserWithFile(email: string) {
  const { service } = cloud
  const user = await createUser(service, service.db, { email, name: 'New', provider: 'dev', confirmed: true })
  const { token } = await createSession(service, service.db, { userId: user.id, client: 'test', ip: '' })
  const key = await cloud.addFile({ owner_id: user.id, link_access: 'viewer' })
  return { id: user.id, key, headers: { authorization: `Bearer ${token}` } }
}

// The second change sends only a name and one preference. Role and view history must survive from
// the first change, and the preferences must be merged key by key: agents stays true, while zoom
// goes from false to true.
it('changes only the given fields and preferences of a profile', async () => {
  const change = (body: object) => cloud.call('viewer', 'PATCH /me/profile', { body })
  await change({ role: 'Design', viewHistory: false, prefs: { agents: true, zoom: false } })
  const { json } = await change({ name: ' Vera ', prefs: { zoom: true } })
  expect(json).toMatchObject({
    name: 'Vera',
    role: 'Design',
    viewHistory: false,
    prefs: { agents: true, zoom: true },
  })
  // A name of spaces is empty after trimming, which is refused instead of being treated as "no
  // change".
  expect((await change({ name: '  ' })).json.field).toBe('name')
  // The route's handler stores a picture as it gets it, so this refusal has to come from the check
  // of the request body before the handler runs.
  expect((await change({ picture: 'data:image/svg+xml;base64,PHN2Zy8+' })).json.field).toBe('picture')
})

// A device's number is ORDINALS.first plus the count of existing rows, modulo the size of the
// range. The expectations therefore depend on how many devices are in the shared database, and a
// test that registers devices before this one would shift them.
it('gives each device a number, and reuses numbers only after all of them were given', async () => {
  const register = async (installationId: string) =>
    (await cloud.call('owner', 'POST /devices', { body: { installationId } })).json.ordinal
  const first = await register('computer-number-one')
  expect(await register('computer-number-two')).toBe(first + 1)
  // Registering a known installation again returns its stored number and adds no row.
  expect(await register('computer-number-one')).toBe(first)
  // Adds 1292 rows to the two from above, which makes 1294. The count then wraps to a remainder of
  // 0, so the next device gets the first number again. The filler rows can all have the ordinal 0,
  // because only the number of rows matters.
  await cloud.service.db.all(
    `WITH RECURSIVE more (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM more WHERE n < 1292)
     INSERT INTO devices (installation, ordinal, user_id, seen_at) SELECT 'x' || n, 0, '', 0 FROM more`,
  )
  expect(await register('the-first-one-too-many')).toBe(ORDINALS.first)
})

// The limit is 100,000 ms, and the clock is set to an offset, not moved by a further step each
// time. Activity is reported at 90,000. At 180,000 only 90,000 ms have passed since then, so the
// session is alive; at 200,000 it is 110,000 ms, so it has ended.
it('ends a session after the idle time of the account', async () => {
  const email = 'away@example.com'
  const { headers } = await createUserWithFile(email)
  const ahead = (ms: number) => cloud.call(null, 'POST /dev/clock', { body: { ahead: ms } })
  await cloud.call(null, 'POST /dev/idle', { body: { email, limit: 100_000 } })
  await ahead(90_000)
  const { json } = await cloud.call(null, 'POST /me/sessions/active', { headers })
  expect(json.idleLimitMs).toBe(100_000)
  await ahead(180_000)
  // Equality with the earlier response also proves that an ordinary request doesn't count as
  // activity: activeAt is still the time reported at 90,000.
  expect((await cloud.call(null, 'GET /me', { headers })).json.session).toEqual(json)
  await ahead(200_000)
  // Every request gets the reason for the end of the session, not only the first one.
  for (const route of ['GET /me', 'GET /me/sessions'] as const)
    expect((await cloud.call(null, route, { headers })).json.code).toBe('idle_timeout')
  // The clock belongs to the shared service, so it has to be reset for the tests that follow.
  await ahead(0)
})

it('ends another session of the user, and notifies its connections', async () => {
  const { headers } = await createUserWithFile('two@example.com')
  const ended = recordMessages('session-ended')
  const other = cloud.people.stranger
  const { sessions } = (await cloud.call(null, 'GET /me/sessions', { headers })).json
  expect(sessions).toMatchObject([{ client: 'test', current: true }])
  const params = { id: sessions[0].id }
  // Knowing the ID of a session isn't enough to end it. The route looks only among the caller's
  // own sessions, so another user gets the same 404 as for an unknown ID.
  expect((await cloud.call('stranger', 'DELETE /me/sessions/:id', { params })).status).toBe(404)
  expect((await cloud.call(null, 'DELETE /me/sessions/:id', { params, headers })).status).toBe(200)
  expect((await cloud.call(null, 'GET /me', { headers })).json.code).toBe('logged_out')
  expect((await cloud.call('stranger', 'GET /me')).json.id).toBe(other.id)
  // Exactly one message is expected, so the stranger's failed attempt must not have published
  // anything.
  expect(ended).toEqual([params.id])
})

// Follows one account through suspension and back, then uses it to test quota overrides and the
// operator's search. The file is read as "editor", to see what the suspension of an owner means
// for other people.
it('suspends an account: ends its sessions and closes its files until it is restored', async () => {
  const { db } = cloud.service
  const { id, key, headers } = await createUserWithFile('three@example.com')
  const rights = recordMessages('rights')
  const read = async () => (await cloud.call('editor', 'GET /files/:key', { params: { key } })).status
  const suspend = (id: string) =>
    cloud.call('owner', 'POST /operator/accounts/:id/suspend', { params: { id }, body: { reason: ' Spam ' } })
  // Operator rights are set directly in the database. The requests below then show that operators
  // can't suspend themselves and that an unknown account gives 404.
  await db.all('UPDATE users SET operator = 1 WHERE id = $1', [cloud.people.owner.id])
  expect((await suspend(cloud.people.owner.id)).status).toBe(403)
  expect((await suspend('nobody')).status).toBe(404)

  expect(await read()).toBe(200)
  const { account } = (await suspend(id)).json
  expect(account).toMatchObject({ suspendedReason: 'Spam', sharedFiles: 1 })
  // Both the file and the user must be announced, so that whoever depends on either checks their
  // rights again. Sorting keeps the test independent of the order of the messages.
  expect(rights.sort()).toEqual([`file:${key}`, `user:${id}`])
  expect((await cloud.call(null, 'GET /me', { headers })).json.code).toBe('session_ended')
  // The status isn't 404 or 410, so that local copies stay linked to the file.
  expect(await read()).toBe(403)
  const back = await cloud.call('owner', 'POST /operator/accounts/:id/unsuspend', { params: { id } })
  expect(back.json.account.suspendedAt).toBe(null)
  expect(await read()).toBe(200)

  // A number sets an override for this account, and null removes it again, which leaves the
  // overrides empty.
  const limit = (limit: number | null) =>
    cloud.call('owner', 'POST /operator/accounts/:id/quota', {
      params: { id },
      body: { kind: 'previews', limit },
    })
  expect((await limit(7)).json.account.overrides).toEqual({ previews: 7 })
  const found = async (text: string) => {
    const { json } = await cloud.call('owner', 'GET /operator/accounts', { query: { text } })
    return json.accounts.map(({ email, overrides }) => [email, overrides])
  }
  // The search text is trimmed and compared without regard to case.
  expect(await found(' THREE@')).toEqual([['three@example.com', { previews: 7 }]])
  await cloud.service.db.all("UPDATE users SET name = 'Şule Demir' WHERE id = $1", [id])
  // JavaScript lower-cases "İ" to an "i" followed by a combining dot, which isn't equal to a plain
  // "i". Lower-casing both sides would therefore not be enough to find this name.
  expect((await found('ŞULE DEMİR')).length).toBe(1)
  // The percent sign must be searched for literally. As a wildcard of LIKE, it would match every
  // account.
  expect(await found('%')).toEqual([])
  expect((await limit(null)).json.account.overrides).toEqual({})
})

it('deletes an account with its files, and allows a new account with the same address', async () => {
  const { id, key, headers } = await createUserWithFile('Four@example.com')
  const rights = recordMessages('rights')
  const body = { confirm: ' four@EXAMPLE.com ' }
  expect((await cloud.call(null, 'DELETE /me', { headers, body })).status).toBe(200)
  // The user's other devices learn that the account was deleted, and keep their local files.
  expect((await cloud.call(null, 'GET /me', { headers })).json.code).toBe('account_deleted')
  // One deleted account, one that exists and one that was never known: only the first may be
  // reported. It can be recognised because the row of its file still names it as the owner.
  const ids = [id, cloud.people.owner.id, 'never-here']
  expect((await cloud.call(null, 'POST /accounts/deleted', { body: { ids } })).json).toEqual({ ids: [id] })
  expect((await cloud.call('editor', 'GET /files/:key', { params: { key } })).json.code).toBe('gone')
  expect(rights.sort()).toEqual([`file:${key}`, `user:${id}`])
  // Succeeds only if the deleted account no longer occupies the address, which was first
  // registered with a capital letter.
  await createUserWithFile('four@example.com')
})

// Three files take different paths when their owner or organisation goes away: "poster" lies in a
// team's project, "draft" is in the organisation but in no project, and "guests" belongs to
// another user but lies in an organisation that the deleted user created.
it('keeps a deleted account’s files in organisations, and returns guests’ files to them', async () => {
  const email = 'six@example.com'
  const { id, headers } = await createUserWithFile(email)
  const { org, team, project } = await createTestOrganisation(cloud)
  const join = { emails: [email], role: 'member' as const, seat: 'full' as const }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', { params: { org }, body: join })
  await sayYes(cloud, org)
  await cloud.call('owner', 'PUT /teams/:team/members', { params: { team }, body: { email, role: 'editor' } })
  const [poster, draft, guests] = ['poster', 'draft', 'guests'].map((name) => `file-of-six-${name}`)
  const make = async (key: string, place: object, as = headers) => {
    const made = await cloud.call(null, 'POST /files', { headers: as, body: { key, name: key, ...place } })
    expect(made.status, made.text).toBe(200)
  }
  await make(poster!, { orgId: org, projectId: project })
  await make(draft!, { orgId: org })

  const { json } = await cloud.call(null, 'POST /orgs', { headers, body: { name: 'Alone' } })
  await make(guests!, {}, { authorization: `Bearer ${cloud.people.stranger.token}` })
  // Moves the stranger's file into the organisation "Alone" directly in the database, without
  // going through membership or sharing.
  await cloud.service.db.all('UPDATE files SET org_id = $2 WHERE key = $1', [guests!, json.org.id])

  // The team can still use the member's file while the account is suspended, and after it was deleted.
  const suspend = (at: number | null) =>
    cloud.service.db.all('UPDATE users SET suspended_at = $2 WHERE id = $1', [id, at])
  await suspend(1)
  const read = async (key: string) =>
    (await cloud.call('editor', 'GET /files/:key', { params: { key } })).status
  // Only the file in the project is open to the team. The draft stays hidden from "editor", with a
  // 404 that doesn't reveal that it exists.
  expect([await read(poster!), await read(draft!)]).toEqual([200, 404])
  await suspend(null)
  expect((await cloud.call(null, 'DELETE /me', { headers, body: { confirm: email } })).status).toBe(200)
  const file = await cloud.call('owner', 'GET /files/:key', { params: { key: poster! } })
  expect(file.status, file.text).toBe(200)
  // After the deletion, the draft is offered to the organisation's admins as unassigned, still
  // under the ID of its former owner.
  const left = await cloud.call('owner', 'GET /orgs/:org/admin/unassigned', { params: { org } })
  expect(left.json.unassigned).toMatchObject([{ owner: { id }, files: [{ key: draft }] }])
  const own = (await cloud.call('stranger', 'GET /me/drafts')).json.drafts
  expect(own).toMatchObject([{ key: guests }])
})

// Simulates an account that disappears between the start of a request and its transaction. The
// replaced tx deletes the user just before the first transaction runs, so creating the file has to
// notice this inside the transaction.
it('creates no file for an account that is being deleted', async () => {
  const { id, headers } = await createUserWithFile('five@example.com')
  const { tx } = cloud.service.db
  cloud.service.db.tx = async (run) => {
    // Restore the real function first. Otherwise, a transaction opened by deleteUser would end up
    // here again.
    cloud.service.db.tx = tx
    await deleteUser(cloud.service, id)
    return tx(run)
  }
  const body = { key: 'file-made-too-late-by-five', name: 'Late' }
  expect((await cloud.call(null, 'POST /files', { headers, body })).json.code).toBe('account_deleted')
})

it('refuses settings that are too large', async () => {
  const change = async (name: string) => {
    const body = { prefs: { [name]: 'x'.repeat(600_000) } }
    return (await cloud.call('editor', 'PATCH /me/profile', { body })).status
  }
  // The limit applies to the merged preferences, not to a single request. "one" fits with 600,000
  // characters, "two" would bring the total to about 1,200,000 and is refused, and a new value for
  // "one" replaces the old one and fits again.
  expect([await change('one'), await change('two'), await change('one')]).toEqual([200, 413, 200])
  // The body is put together as text, because serialising 400,000 nested arrays could exhaust the
  // stack in the test itself. The service must answer such input with a 400 instead of failing.
  const deep = await fetch(`${cloud.service.origin}/me/profile`, {
    method: 'PATCH',
    headers: { authorization: `Bearer ${cloud.people.editor.token}`, 'content-type': 'application/json' },
    body: `{"prefs":{"deep":${'['.repeat(400_000)}${']'.repeat(400_000)}}}`,
  })
  expect(deep.status).toBe(400)
})

it('returns an access token once, and afterwards only its description', async () => {
  const body = { description: 'Charts', scopes: ['files:read' as const], expiresInDays: 30 as const }
  const { token, info } = (await cloud.call('editor', 'POST /me/tokens', { body })).json
  const list = await cloud.call('editor', 'GET /me/tokens')
  expect(list.json.tokens).toEqual([info])
  expect(info.expiresAt).toBe(info.createdAt + 30 * 24 * 60 * 60 * 1000)
  // Searches the raw text of the response, so the token would be found in whichever field it
  // appeared.
  expect(list.text).not.toContain(token)
  await cloud.call('editor', 'DELETE /me/tokens/:id', { params: { id: info.id } })
  expect((await cloud.call('editor', 'GET /me/tokens')).json.tokens).toEqual([])
})

it('deletes a user’s comments with their account, but keeps the replies of others', async () => {
  const { id, headers } = await createUserWithFile('six@example.com')
  const key = await cloud.addFile({ link_access: 'viewer' })
  const anchor = { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null }
  // Only a comment that starts a thread has an anchor. For a reply, the condition is false, and
  // spreading false adds nothing to the body.
  const say = (who: 'editor' | null, id: string, threadId: string | null) =>
    cloud.call(who, 'POST /files/:key/comments', {
      params: { key },
      body: { id, threadId, message: `${id} says`, mentions: [], ...(threadId === null && { anchor }) },
      ...(who === null && { headers }),
    })
  // Builds three threads: one without replies, one by the user with an answer from "editor", and
  // one by "editor" with a reply from the user.
  await say(null, 'c_alone1', null)
  await say(null, 'c_asked1', null)
  await say('editor', 'c_answer', 'c_asked1')
  await say('editor', 'c_editor', null)
  await say(null, 'c_reply1', 'c_editor')
  await deleteUser(cloud.service, id)
  const rows = await cloud.service.db.all<{ id: string; message: string }>(
    'SELECT id, message FROM comments WHERE file_key = $1 ORDER BY id',
    [key],
  )
  // "c_alone1" and "c_reply1" are gone. "c_asked1" remains with an empty message, because the
  // answer of "editor" still needs the thread it belongs to.
  expect(rows.map(({ id, message }) => [id, message])).toEqual([
    ['c_answer', 'c_answer says'],
    ['c_asked1', ''],
    ['c_editor', 'c_editor says'],
  ])
})
