/*
 * Runs the service that hosts shared files in this process and checks how it stores, orders,
 * refuses and distributes changes. One instance, `cloud`, is started before the tests and shared
 * by them, so a test that alters its clock, quota, database functions or `ROOM_TIMES` puts the old
 * state back before it ends. Most tests connect simulated clients with `open`, let them edit the
 * name of the same page, and compare the copies with the service in `expectSameContent`. Where the
 * exact messages and close code matter, `recordConversation` uses a bare socket instead. The last
 * test stops the shared service, so it has to stay last.
 */
import { connect } from 'node:net'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { COUNTS, SIZES } from '../../src/shared/cloud/limits.ts'
import {
  CLOSE,
  encodeClientChange,
  type FromRoom,
  PROTOCOL_VERSION,
  ROOM_TIMES,
} from '../../src/shared/cloud/room.ts'
import { newDocumentMessage } from '../../src/shared/document/index.ts'
import { encodeMessage, FIRST_PAGE_GUID, type Message } from '../../src/shared/schema/index.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { startService } from '../start.ts'
import { findDifferences, sleep, waitUntilSynchronised } from '../testing/killed-service.ts'
import { createTestOrganisation } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'
import { createStoredClientState, SimulatedClient } from '../testing/simulated-client.ts'

let cloud: TestCloud
/**
 * `open` adds its clients here, because they connect again after a disconnection and would go on
 * doing so if nobody stopped them.
 */
const links: SimulatedClient[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  for (const link of links) link.stop()
  await cloud.stop()
})

const address = (key: string, who: Person, more = '') =>
  `${cloud.service.origin.replace('http', 'ws')}/files/${key}/ws?token=${cloud.people[who].token}${more}`

/** Creates a shared file and uploads its first content. */
async function createFileWithContent(columns?: Record<string, string | number | null>): Promise<string> {
  const key = await cloud.addFile(columns)
  const bytes = new Uint8Array(encodeMessage(newDocumentMessage()))
  const put = await cloud.call('owner', 'PUT /files/:key/snapshot', {
    params: { key },
    query: { seq: '0' },
    bytes,
  })
  expect(put.status).toBe(200)
  return key
}

/**
 * `disk` is the client's stored state and outlives `link`, its connection. Passing the `disk` of a
 * stopped client continues that copy; leaving it out creates a new state for this call.
 */
function open(key: string, who: Person, disk = createStoredClientState(newDocumentMessage()), more = '') {
  const link = new SimulatedClient(disk, () => address(key, who, more))
  links.push(link)
  return { disk, link }
}

/**
 * Every rename sets the same field of the same node. Edits by two clients therefore conflict, and
 * the copies only agree if all of them apply the changes in the same order.
 */
const rename = (name: string): Message => ({
  type: 'NODE_CHANGES',
  nodeChanges: [{ guid: FIRST_PAGE_GUID, name }],
})

/**
 * Waits first, because the checks below are only meaningful when no change is under way. The
 * service is asked with the owner's token, so the comparison also works for clients with fewer
 * rights.
 */
const expectSameContent = async (key: string, ...copies: ReturnType<typeof open>[]) => {
  await waitUntilSynchronised(copies)
  const ask = (path: string) =>
    fetch(cloud.service.origin + path, { headers: { authorization: `Bearer ${cloud.people.owner.token}` } })
  expect(copies.flatMap(({ link }) => link.problems)).toEqual([])
  // Comparing one number per copy, for example `[0, 3]` with `[0, 0]`, shows in a failure which
  // client still has unsent changes.
  expect(copies.map(({ disk }) => disk.waiting.length)).toEqual(copies.map(() => 0))
  expect(await findDifferences(ask, key, newDocumentMessage(), copies)).toEqual([])
}

const nameIn = ({ disk }: ReturnType<typeof open>) => disk.table.get(FIRST_PAGE_GUID)?.name

/**
 * Connects to a file and sends messages: the first one at once, the others when the connection is ready. Returns
 * everything that the service has sent, and the close code.
 */
async function recordConversation(
  url: string,
  ...say: (string | object | Uint8Array)[]
): Promise<{ said: FromRoom[]; code: number }> {
  const socket = new WebSocket(url, { perMessageDeflate: false })
  const said: FromRoom[] = []
  socket.on('message', (data: Buffer, isBinary) => {
    // Binary messages are not JSON, so only text messages are parsed and recorded.
    if (!isBinary) said.push(JSON.parse(String(data)))
    if (said.at(-1)?.t !== 'ready') return
    // Strings and bytes go out as they are, so that a test can send broken JSON such as `{"t":`.
    // Objects are encoded first.
    for (const each of say.slice(1))
      socket.send(typeof each === 'string' || each instanceof Uint8Array ? each : JSON.stringify(each))
  })
  socket.on('open', () => socket.send(JSON.stringify(say[0])))
  // The promise settles only when the connection closes. A conversation that the service would
  // leave open needs a last message that makes it hang up.
  return new Promise((done) => {
    const end = (code: number) => done({ said, code })
    socket.on('close', end)
    // An `error` event without a listener would be thrown and end the test run. `close` follows
    // it, so the promise still settles.
    socket.on('error', () => {})
  })
}
const hello = { t: 'hello', since: 0, v: PROTOCOL_VERSION, client: 'test' }

/** Delays all transactions by a number of ms. Returns a function that stops the delay. */
function delayTransactions(ms: number): () => void {
  // Replaces the function on the service's own `db` object, so whatever calls `db.tx` meanwhile is
  // delayed too. A transaction that is already sleeping when the delay is removed still runs,
  // because it holds the original `tx`.
  const { db } = cloud.service
  const { tx } = db
  db.tx = async (run) => {
    await sleep(ms)
    return tx(run)
  }
  return () => {
    db.tx = tx
  }
}

it('sends the organisation’s rules for collaboration, also when they change', async () => {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  const settle = (body: object) => cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params, body })
  await settle({ audio: false })
  const key = await createFileWithContent({ org_id: params.org })
  const { link } = open(key, 'owner')
  // Collects the policy from any message that has one, whatever its type. The rules received on
  // connecting and those sent after a change thus end up in one list, in order of arrival.
  const policies = () => link.said.flatMap((message) => ('policy' in message ? [message.policy] : []))
  await expect.poll(policies).toEqual([{ cursorChat: true, audio: false }])
  await settle({ cursorChat: false })
  // Waits for the second entry before reading it. Its `audio: false` shows that changing one
  // setting keeps the other, and that the client gets the complete rules again.
  await expect.poll(policies).toHaveLength(2)
  expect(policies()[1]).toEqual({ cursorChat: false, audio: false })
})

it('sends changes to all clients in the same order, and missed ones when a client connects again', async () => {
  const key = await createFileWithContent()
  const [ada, ben] = [open(key, 'owner'), open(key, 'editor')]
  await waitUntilSynchronised([ada, ben])
  ada.link.edit(rename('ada'))
  ben.link.edit(rename('ben'))
  await expectSameContent(key, ada, ben)
  ben.link.stop()
  ada.link.edit(rename('later'))
  ben.disk.waiting.length = 0
  // The new connection uses ben's old state, so it has to fetch the rename made while he was away.
  // `nameIn(ben)` below can still be used, as both share one `disk`.
  await expectSameContent(key, ada, open(key, 'editor', ben.disk))
  expect(nameIn(ben)).toBe('later')
})

it('never stores a change twice, even if it is being stored or arrives late', async () => {
  const key = await createFileWithContent()
  const [ada, ben] = [open(key, 'owner'), open(key, 'editor')]
  await waitUntilSynchronised([ada, ben])
  const fast = delayTransactions(200)
  ada.link.edit(rename('once'))
  // After 50 ms the transaction is still in its delay of 200 ms. The connection thus drops while
  // the change is being stored but not yet confirmed, and the client has to offer it again.
  await sleep(50)
  ada.link.dropConnection()
  // Wait until the change could have been stored a second time, which must not happen.
  await sleep(600)
  fast()
  await expectSameContent(key, ada, ben)
  // Two sessions, one before and one after the drop, show that the client really connected again.
  expect(ada.disk.sessions.size).toBe(2)

  // The client has given up this connection, but the service still believes that it is open.
  const old = new WebSocket(address(key, 'owner'))
  old.on('open', () => old.send(JSON.stringify({ ...hello, copy: 'c'.repeat(24) })))
  await new Promise((done) => old.on('message', (data) => String(data).includes('"ready"') && done(null)))
  const closed = new Promise((done) => old.on('close', done))
  // The same `copy` tells the service that this is the same client, so it closes the older
  // connection. The invalid second message makes the service close this one too, without which
  // `next` would never settle.
  const next = recordConversation(address(key, 'owner'), { ...hello, copy: 'c'.repeat(24) }, 'nonsense')
  old.send(encodeClientChange({ batch: 1, message: encodeMessage(rename('early')) }))
  expect(await closed).toBe(CLOSE.replaced)
  await next
  const { bytes } = await cloud.call('owner', 'GET /files/:key/frames', {
    params: { key },
    query: { after: '0' },
  })
  // `early` may or may not have been stored before the old connection was replaced. The length is
  // therefore taken after both connections have ended, and only has to stay the same from here on.
  const count = bytes.length
  old.send(encodeClientChange({ batch: 2, message: encodeMessage(rename('late')) }), () => {})
  await sleep(50)
  const again = await cloud.call('owner', 'GET /files/:key/frames', {
    params: { key },
    query: { after: '0' },
  })
  expect(again.bytes.length).toBe(count)
})

it('stores nothing after another process has taken the room, and can take it back', async () => {
  const key = await createFileWithContent()
  const ada = open(key, 'owner')
  await waitUntilSynchronised([ada])
  // The room in memory keeps its old epoch, so its next attempt to store fails. For example, it
  // holds 1 while the database says 2. The owner column still names this process, so when the
  // client connects again, `takeRoom` may take the room and raises the epoch to 3.
  await cloud.service.db.all('UPDATE rooms SET epoch = epoch + 1 WHERE key = $1', [key])
  ada.link.edit(rename('mine'))
  await expectSameContent(key, ada)
  // Exactly one close: the client was sent away once and admitted at its next attempt, with the
  // change still waiting in its state.
  expect(ada.link.closes).toEqual([CLOSE.moving])
})

it('reports a full disk, and stores all changes when there is space again', async () => {
  const key = await createFileWithContent()
  const [ada, ben] = [open(key, 'owner'), open(key, 'viewer')]
  await waitUntilSynchronised([ada, ben])
  await cloud.call(null, 'POST /dev/fault', { body: { full: true } })
  // Makes 40 different changes of over 20,000 characters each, about 800,000 in total. The number
  // at the start of each name tells them apart, and the last one begins with 39.
  for (let i = 0; i < 40; i++) ada.link.edit(rename(`${i} ${'x'.repeat(20_000)}`))
  while (!ada.link.closes.includes(CLOSE.full)) await sleep(10)
  expect(ada.link.said).toContainEqual(expect.objectContaining({ t: 'error', code: 'capacity_reached' }))
  // Reading must go on working while nothing can be stored.
  expect((await cloud.call('viewer', 'GET /files/:key/snapshot', { params: { key } })).status).toBe(200)
  // An empty body ends the fault. The client has kept its unconfirmed changes and sends them
  // again.
  await cloud.call(null, 'POST /dev/fault', { body: {} })
  await expectSameContent(key, ada, ben)
})

it('neither accepts nor sends changes after a user has lost access', async () => {
  const key = await createFileWithContent({ link_access: 'editor' })
  const [ada, ben] = [open(key, 'owner'), open(key, 'editor')]
  const eve = open(key, 'stranger')
  await waitUntilSynchronised([ada, ben, eve])
  const { db } = cloud.service
  // Runs the update and `markRightsChanged` in one transaction, so a change of rights can't become
  // visible without its mark. It notifies nobody, which is why the second case below calls
  // `recheckRights` itself.
  const change = (sql: string) =>
    db.tx(async (t) => [await t.all(sql, [key]), await markRightsChanged(t, `file:${key}`)])

  // No client is notified of the changed rights here. The service notices them when it stores the next change.
  await change("UPDATE files SET link_access = 'none' WHERE key = $1")
  eve.link.edit(rename('eve'))
  while (eve.link.closes.length === 0) await sleep(10)
  expect([eve.link.said.at(-1), eve.link.closes]).toEqual([
    { t: 'mp-signal', name: 'invalid-permissions' },
    [CLOSE.unshared],
  ])

  await change("UPDATE members SET role = 'viewer' WHERE file_key = $1 AND role = 'editor'")
  recheckRights(cloud.service, `file:${key}`)
  while (ben.link.closes.length === 0) await sleep(10)
  // Ben keeps access, but his role differs from the one he was admitted with. `recheckRights`
  // disconnects such clients instead of changing their session, and the next welcome carries the
  // new role.
  expect(ben.link.closes).toEqual([CLOSE.access])
  ada.link.edit(rename('ada'))
  await expectSameContent(key, ada, ben)
  expect(ben.link.said.findLast(({ t }) => t === 'welcome')).toMatchObject({ role: 'viewer' })

  // The link's password is changed while a user who came by the link is connected.
  const linked = await createFileWithContent({ link_access: 'editor' })
  const link = (linkPassword: string) =>
    cloud.call('owner', 'PATCH /files/:key/link', { params: { key: linked }, body: { linkPassword } })
  await link('open sesame')
  const unlocked = await cloud.call('stranger', 'POST /files/:key/unlock', {
    params: { key: linked },
    body: { password: 'open sesame' },
  })
  const mal = open(linked, 'stranger', undefined, `&pass=${unlocked.json.pass}`)
  await waitUntilSynchronised([mal])
  await link('other words')
  // The first close ends the running session, the second refuses the attempt to return with the
  // pass for the old password. More attempts may follow, so only the first two closes are
  // compared.
  while (mal.link.closes.length < 2) await sleep(10)
  expect(mal.link.closes.slice(0, 2)).toEqual([CLOSE.access, CLOSE.access])
  // A single welcome proves that the client never got in again after the password had changed.
  expect(mal.link.said.filter(({ t }) => t === 'welcome')).toHaveLength(1)

  // This ends the viewer's sign-in for the rest of the run, as the token in `cloud.people` is not
  // renewed. Tests further down have to use other people.
  await db.all('DELETE FROM auth_sessions WHERE user_id = $1', [cloud.people.viewer.id])
  expect(await recordConversation(address(key, 'viewer'), hello)).toMatchObject({ code: CLOSE.access })
})

it('disconnects users when their link or guest access expires, even if they only view the file', async () => {
  const end = cloud.service.now() + 60_000
  const key = await createFileWithContent({ link_access: 'editor', link_expires_at: end })
  const { org, project } = await createTestOrganisation(cloud)
  const inTeam = await createFileWithContent({ org_id: org, folder_id: project })
  await cloud.service.db.all("UPDATE org_people SET expires_at = $2 WHERE org_id = $1 AND role = 'guest'", [
    org,
    end,
  ])
  const [ada, eve, guest] = [open(key, 'owner'), open(key, 'stranger'), open(key, 'guest')]
  // The stranger enters this file through the organisation, not through a link, so the expiry of
  // guest access is covered separately.
  const invited = open(inTeam, 'stranger')
  await waitUntilSynchronised([ada, eve, guest, invited])
  // Moves the service's clock to `end` or just after it. Sessions count as expired as soon as
  // `until <= now`, and a timer looks for them every second, so even clients that send nothing are
  // found.
  cloud.service.faults.ahead += 60_000
  eve.link.edit(rename('too late'))
  // These are the clients' own arrays, not copies, so the loop below sees new entries appear.
  const outside = [eve, guest, invited].map(({ link }) => link.closes)
  while (outside.some((closes) => closes.length === 0)) await sleep(10)
  expect(outside.map(([code]) => code)).toEqual([CLOSE.access, CLOSE.access, CLOSE.access])
  // The file's first content was uploaded as a snapshot, which adds no frames. An empty result
  // therefore means that eve's late edit was not stored.
  expect(await cloud.service.db.all('SELECT seq FROM frames WHERE room = $1', [key])).toEqual([])
  // The owner's rights don't come from the link, so the same check leaves this connection open.
  expect([ada.link.ready, ada.link.closes]).toEqual([true, []])
  cloud.service.faults.ahead = 0
})

it('counts changes as storage of the file’s owner, and stores them when there is space', async () => {
  const key = await createFileWithContent({ owner_id: cloud.people.stranger.id, link_access: 'editor' })
  const used = async () => (await cloud.call('stranger', 'GET /me/usage')).json.usage.storageBytes
  // Measured after the first content was uploaded, so the growth checked at the end comes from the
  // change alone.
  const before = await used()
  // Leaves 10 bytes of storage, far less than the name of 10,000 characters needs. Ben makes the
  // change, but the stranger owns the file, and it is the stranger's usage that is read.
  cloud.service.faults.quota = { storage_bytes: 10 }
  const ben = open(key, 'editor')
  await waitUntilSynchronised([ben])
  ben.link.edit(rename('n'.repeat(10_000)))
  while (!ben.link.closes.includes(CLOSE.full)) await sleep(10)
  expect(ben.link.said).toContainEqual(expect.objectContaining({ t: 'error', code: 'quota_exceeded' }))
  cloud.service.faults.quota = {}
  await expectSameContent(key, ben)
  expect(await used()).toBeGreaterThan(before + 10_000)
})

it('refuses invalid clients and messages, and says why', async () => {
  const key = await createFileWithContent()
  const locked = await createFileWithContent({ link_access: 'editor', link_password: 'x' })
  // One byte more than the largest change. The connection is closed with 1009, the WebSocket code
  // for a message that is too big, and without an explanation, so `ready` stays the last message.
  const large = encodeClientChange({ batch: 1, message: new Uint8Array(SIZES.change + 1) })
  const change = encodeClientChange({ batch: 1, message: encodeMessage(rename('no')) })
  const signal = (name: string) => ({ t: 'mp-signal', name })
  const error = (code: string) => expect.objectContaining({ t: 'error', code })
  // Each case lists the messages to send, the last message expected from the service and the close
  // code. Messages after the first are sent only when the client is ready, so those cases test a
  // client that was already admitted.
  const cases: [url: string, say: (string | object | Uint8Array)[], last: unknown, code: number][] = [
    [address(key, 'stranger'), [hello], signal('invalid-permissions'), CLOSE.unshared],
    [address(locked, 'stranger'), [hello], error('forbidden'), CLOSE.access],
    [address(key, 'suspended'), [hello], error('account_suspended'), CLOSE.access],
    [
      address(key, 'owner'),
      [{ ...hello, v: 1 }],
      { ...signal('client-too-old'), v: PROTOCOL_VERSION },
      CLOSE.full,
    ],
    [address(key, 'owner'), [{ ...hello, since: 1 }], error('parted'), CLOSE.tooOld],
    [address(key, 'owner'), [{ ...hello, since: -1 }], error('bad-frame'), 1008],
    [address(key, 'owner'), [{ ...hello, schema: 'f'.repeat(40) }], error('unknown-schema'), 1008],
    [address(key, 'owner'), [{ t: 'presence', data: 1 }], error('bad-frame'), 1008],
    [address(key, 'owner'), [hello, '{"t":'], error('bad-frame'), 1008],
    [
      address(key, 'owner'),
      [hello, JSON.stringify({ t: 'presence', data: 'x'.repeat(SIZES.roomText) })],
      error('bad-frame'),
      1008,
    ],
    [address(key, 'owner'), [hello, Uint8Array.of(9)], error('bad-frame'), 1008],
    [address(key, 'owner'), [hello, large], { t: 'ready' }, 1009],
    [address(key, 'guest'), [hello], signal('invalid-permissions'), CLOSE.unshared],
  ]
  const heard = await Promise.all(cases.map(([url, say]) => recordConversation(url, ...say)))
  // The cases run at the same time and many use the same file, so they also hear about each other.
  // Such `peer-` messages arrive at random moments and would hide the answer to the client's own
  // message.
  const own = ({ t }: FromRoom) => !t.startsWith('peer-')
  expect(heard.map(({ said, code }) => [said.findLast(own), code])).toEqual(
    cases.map(([, , last, code]) => [last, code]),
  )

  // The change itself is valid and the guest may open this file. Only the viewer's role makes the
  // service refuse it.
  const reader = await createFileWithContent({ link_access: 'viewer' })
  expect((await recordConversation(address(reader, 'guest'), hello, change)).code).toBe(CLOSE.access)
})

it('shows users what others do, and lets only 100 of them edit', async () => {
  const key = await createFileWithContent()
  const first = open(key, 'owner')
  await waitUntilSynchronised([first])
  first.link.say({ t: 'presence', data: { cursor: { x: 1, y: 2 } } })
  // Gives the service time to record the owner's presence, so that the owner counts as the first
  // editor and appears in the welcomes below.
  await sleep(100)
  // Clients that only synchronise their copy in the background don't count for the limit of editors.
  const idle = Array.from({ length: COUNTS.editors }, () => open(key, 'editor'))
  await waitUntilSynchronised(idle)
  const others: typeof idle = []
  // Clients join one by one, because the order of arrival decides who is limited. The owner is
  // already editing, so with a limit of 100 the first 99 of these fill it, and the last one is the
  // only one over it.
  while (others.length < COUNTS.editors) {
    const other = open(key, 'editor')
    await waitUntilSynchronised([other])
    other.link.say({ t: 'presence', data: {} })
    others.push(other)
  }
  const welcomes = others.map(({ link }) => link.said.find((each) => each.t === 'welcome')!)
  const [peer] = welcomes[0].peers
  expect(peer).toMatchObject({ name: 'owner', role: 'owner', presence: { cursor: { x: 1, y: 2 } } })
  // There are more peers than colours, so colours repeat, but all of them must be in use.
  expect(new Set(welcomes.at(-1)!.peers.map(({ color }) => color)).size).toBe(COUNTS.peerColors)
  expect(welcomes.filter(({ limited }) => limited)).toHaveLength(1)
  // The owner and the others make `1 + COUNTS.editors` people with a presence. All but the first
  // `COUNTS.cursors` of them are hidden, including the one who may not edit.
  expect(welcomes.filter(({ cursorHidden }) => cursorHidden)).toHaveLength(
    1 + COUNTS.editors - COUNTS.cursors,
  )

  const waiting = others.find((_, i) => welcomes[i].limited)!
  const hidden = others.find((_, i) => welcomes[i].cursorHidden && !welcomes[i].limited)!
  // Compares with `===`, so it finds text such as `'unseen'` but would never find an object.
  const heard = (data: unknown) => first.link.said.some((each) => each.t === 'presence' && each.data === data)
  hidden.link.say({ t: 'presence', data: 'unseen' })
  const { sessionID } = hidden.link.said.find((each) => each.t === 'welcome')!
  // Something that must not arrive can't be awaited, so this leaves enough time for it to arrive
  // by mistake.
  await sleep(300)
  expect(heard('unseen')).toBe(false)
  first.link.say({ t: 'presence', data: { observing: sessionID } })
  first.link.say({ t: 'signal', to: sessionID, data: 'psst' })
  // The hidden client doesn't send its presence again. The service has to keep the latest one and
  // deliver it once somebody observes that client.
  while (!heard('unseen')) await sleep(10)
  expect(hidden.link.said).toContainEqual({ t: 'cursor', why: 'observed' })
  const { sessionID: from } = first.link.said.find((each) => each.t === 'welcome')!
  expect(hidden.link.said).toContainEqual({ t: 'signal', from, data: 'psst' })

  const late = idle[0].link
  late.say({ t: 'presence', data: {} })
  // This client was already welcomed when it connected, so only the latest welcome can tell that
  // it has become an editor too many.
  const lastWelcome = () => late.said.findLast((each) => each.t === 'welcome')
  await expect.poll(lastWelcome).toMatchObject({ limited: 'editors', cursorHidden: true })

  first.link.stop()
  // The owner's departure frees one place. The client that was limited first is sent away and gets
  // the place when it connects again, ahead of `idle[0]`, which was limited later.
  while (!waiting.link.closes.includes(CLOSE.moving)) await sleep(10)
  await waitUntilSynchronised([waiting])
  expect(waiting.link.said.findLast((each) => each.t === 'welcome')).not.toHaveProperty('limited')
})

it('separates users who may only play the prototype from all others', async () => {
  const key = await createFileWithContent()
  const body = { email: 'stranger@example.com' }
  await cloud.call('owner', 'PUT /files/:key/prototype-members', { params: { key }, body })
  const [ada, eve] = [open(key, 'owner'), open(key, 'stranger')]
  await waitUntilSynchronised([ada, eve])
  const numberOf = ({ link }: typeof ada) => link.said.find((each) => each.t === 'welcome')!.sessionID
  ada.link.say({ t: 'signal', to: numberOf(eve), data: 'psst' })
  ada.link.say({ t: 'presence', data: 'here' })
  eve.link.say({ t: 'signal', to: numberOf(ada), data: 'hey' })
  eve.link.say({ t: 'presence', data: 'there' })
  const ben = open(key, 'editor')
  await waitUntilSynchronised([ben])
  // Serves as a marker. Eve's messages were sent before ben even connected, so when ada has
  // received this one, they would have arrived too.
  ben.link.say({ t: 'signal', to: numberOf(ada), data: 'last' })
  await expect.poll(() => JSON.stringify(ada.link.said)).toContain('last')
  await cloud.call('owner', 'PATCH /files/:key', { params: { key }, body: { name: 'Shop' } })
  await expect.poll(() => eve.link.said.at(-1)).toMatchObject({ t: 'label', label: { name: 'Shop' } })
  // The exact list matters: no signal, presence or news of peers may reach this user, while the
  // new name of the file still does.
  expect(eve.link.said.map(({ t }) => t)).toEqual(['welcome', 'ready', 'label'])
  expect(eve.link.said[0]).toMatchObject({ prototypeOnly: true, peers: [] })
  expect(JSON.stringify(ada.link.said)).not.toMatch(/hey|there/)
})

it('admits the owner although the file is full of guests', async () => {
  const key = await createFileWithContent({ link_access: 'viewer' })
  const codes: number[] = []
  const guests = Array.from({ length: COUNTS.sessions }, () => new WebSocket(address(key, 'guest')))
  await Promise.all(
    guests.map((socket) => {
      socket.on('open', () => socket.send(JSON.stringify(hello)))
      socket.on('close', (code) => codes.push(code))
      // Waits until each guest is admitted, since the file is only full when all of them have a
      // session.
      return new Promise((done) =>
        socket.on('message', (data) => String(data).includes('"ready"') && done(null)),
      )
    }),
  )
  expect((await recordConversation(address(key, 'guest'), hello)).code).toBe(CLOSE.full)
  const ada = open(key, 'owner')
  ada.link.edit(rename('mine'))
  await expectSameContent(key, ada)
  // Admitting the owner costs exactly one guest the connection, and the others stay.
  expect(codes).toEqual([CLOSE.full])
  // These sockets are not in `links`, so nothing else would close them.
  for (const socket of guests) socket.terminate()
})

it('serves other users while one sends too many messages or opens too many connections', async () => {
  const key = await createFileWithContent()
  const [ada, ben] = [open(key, 'owner'), open(key, 'editor')]
  await waitUntilSynchronised([ada, ben])
  const from = performance.now()
  for (let i = 0; i < 3000; i++) ben.link.say({ t: 'presence', data: i })
  ada.link.edit(rename('calm'))
  while (nameIn(ada) !== 'calm' || ada.disk.waiting.length > 0) await sleep(5)
  await sleep(500)
  // Rounds up, so 1.2 seconds count as 2 and the divisor is at least 1. A very short run can't
  // make the rate look higher than it is.
  const seconds = Math.ceil((performance.now() - from) / 1000)
  const shown = ada.link.said.filter(({ t }) => t === 'presence').length
  expect(shown / seconds).toBeLessThan(COUNTS.presencePerSecond)

  // A busy machine takes long to open so many connections, and resets some of them.
  const { hello: helloTime } = ROOM_TIMES
  // The service reads the same object, as it runs in this process. The sockets below never say
  // hello, and must not be closed for that while they are being counted.
  Object.assign(ROOM_TIMES, { hello: 300_000 })
  // A user may have 1000 connections, and they are counted before the hello is awaited, so silent
  // ones count as well. The extra 100 make up for attempts that fail.
  const silent = Array.from({ length: 1100 }, () => new WebSocket(address(key, 'stranger')))
  const settles = (socket: WebSocket) => new Promise((done) => void socket.on('open', done).on('error', done))
  await Promise.all(silent.map(settles))
  // The stranger has no access to this file, yet hears `rate_limited`: the connections are counted
  // before any rights are read.
  expect(await recordConversation(address(key, 'stranger'), hello)).toMatchObject({
    said: [{ code: 'rate_limited' }],
    code: CLOSE.full,
  })
  ada.link.edit(rename('still here'))
  while (ada.disk.waiting.length > 0) await sleep(5)
  for (const socket of silent) socket.terminate()
  Object.assign(ROOM_TIMES, { hello: helloTime })
})

it('closes the files of a suspended account, and stores waiting changes when it is restored', async () => {
  const { owner, stranger } = cloud.people
  await cloud.service.db.all('UPDATE users SET operator = 1 WHERE id = $1', [owner.id])
  const key = await createFileWithContent({ owner_id: stranger.id, link_access: 'editor' })
  const ben = open(key, 'editor')
  await waitUntilSynchronised([ben])
  const account = { params: { id: stranger.id } }
  await cloud.call('owner', 'POST /operator/accounts/:id/suspend', account)
  ben.link.edit(rename('meanwhile'))
  while (ben.link.closes.length === 0) await sleep(10)
  expect(ben.link.closes[0]).toBe(CLOSE.access)
  // The refused edit exists only in ben's own state at this point. He is not suspended himself;
  // the account of the file's owner decides.
  expect(await cloud.service.db.all('SELECT seq FROM frames WHERE room = $1', [key])).toEqual([])
  await cloud.call('owner', 'POST /operator/accounts/:id/unsuspend', account)
  await expectSameContent(key, ben)
  expect(nameIn(ben)).toBe('meanwhile')
})

it('survives invalid and interrupted connection attempts', async () => {
  const { port } = new URL(cloud.service.origin)
  const knock = (path: string, hangUp: boolean) =>
    new Promise<string>((done) => {
      let heard = ''
      const socket = connect(Number(port), '127.0.0.1')
      socket.on('data', (bytes) => {
        heard += bytes
      })
      socket.on('error', () => {})
      socket.on('close', () => done(heard))
      const request = `GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`
      // Hanging up waits until the request has been written, so the service receives it and then
      // loses the connection while answering. `resetAndDestroy` resets the connection instead of
      // closing it in the normal way.
      socket.write(request, () => hangUp && setImmediate(() => socket.resetAndDestroy()))
    })
  // The first two can't be parsed as URLs, while the third has the form of a file's address. Each
  // is also interrupted five times, as the moment of the reset varies.
  for (const path of ['//', 'http://[', '/files/x/ws']) {
    expect(await knock(path, false)).toContain('404')
    for (let i = 0; i < 5; i++) await knock(path, true)
  }
  // An uncaught error would have ended the process, so any answer shows that it still runs.
  expect((await cloud.call('owner', 'GET /me')).status).toBe(200)
})

it('disconnects all clients when it stops, and continues after a restart', async () => {
  const key = await createFileWithContent()
  const [ada, ben] = [open(key, 'owner'), open(key, 'editor')]
  await waitUntilSynchronised([ada, ben])
  ada.link.edit(rename('before'))
  await sleep(1)
  const { settings, origin } = cloud.service
  await cloud.service.stop()
  // Nothing is listening now, so this change can only wait in the client's state until the
  // restart.
  ada.link.edit(rename('meanwhile'))
  expect([ada.link.closes[0], ben.link.closes[0]]).toEqual([CLOSE.moving, CLOSE.moving])
  // Uses the same port, because the clients build their address from the origin of the stopped
  // service.
  const next = await startService({ ...settings, port: Number(new URL(origin).port) })
  await expectSameContent(key, ada, ben)
  expect(nameIn(ben)).toBe('meanwhile')
  // Clients are stopped first, or they would try to connect again after the service has gone.
  // `cloud` doesn't know about `next`, so it has to be stopped here.
  for (const link of links) link.stop()
  await next.stop()
})
