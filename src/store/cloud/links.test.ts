import { expect, test, vi } from 'vitest'
import type { RoomRole } from '../../shared/cloud/room.ts'
import { CLOSE, encodeServerChange } from '../../shared/cloud/room.ts'
import { encodeMessage } from '../../shared/schema/index.ts'
import { SessionNumbers } from './copies/session-numbers.ts'
import { TemporaryConnections } from './copies/temporary-connections.ts'
import { nextTurn, RecordedConnection, SlowTime } from './fixture.ts'
import type { LinkEnd } from './link-host.ts'
import { CloudLinks, type CloudState } from './links.ts'

const SESSION = { server: 'http://cloud.test', token: 'secret' }
const RECORD = { key: 'file-1234567890', since: 3, acked: 2, role: 'editor' as const }

/**
 * Creates the links over a simulated service. `answers` has its responses by method and path. Any other request fails
 * as if there were no network.
 */
function start(
  saved: unknown,
  answers: Record<string, [status: number, body: object]> = {},
  isMine?: (fileKey: string) => boolean,
) {
  const disk = { isBroken: false, uploads: 0 }
  const time = new SlowTime()
  const rooms: { address: string; line: RecordedConnection }[] = []
  const states: CloudState[] = []
  const ended: [string, LinkEnd][] = []
  const over: string[] = []
  const ordinals: number[] = []
  let count = 0
  const links = new CloudLinks(
    {
      time,
      isMine,
      log: () => {},
      async load() {
        if (disk.isBroken) throw new Error('EIO')
        return saved
      },
      save: async (state) => void states.push(structuredClone(state)),
      randomText: (length) => `${++count}`.padStart(length, 'r'),
      setDeviceOrdinal: async (ordinal) => void ordinals.push(ordinal),
      file: () => ({
        readJournalTail: async () => ({ own: [], lastReceivedSeq: 0 }),
        hasOwn: async () => false,
        addToJournal: async () => 0,
        checkAccess: async () => false,
        async finishUpload() {
          disk.uploads++
          return 'refused'
        },
      }),
      filesToConnect: async (fileKeys) => fileKeys.filter((key) => key !== 'old'),
      connect(address, events) {
        const line = new RecordedConnection(events)
        rooms.push({ address, line })
        return { send: (data) => line.heard.push(data), close: () => {} }
      },
      changed() {},
      onMessage() {},
      onLinkEnd: (fileKey, end) => ended.push([fileKey, end]),
      onSessionEnd: (reason) => over.push(reason),
    },
    {
      readDelays: [],
      fetch: async (url, init) => {
        const path = `${init!.method} ${new URL(String(url)).pathname.replace(/[0-9a-f]{40}/, 'sha1')}`
        const [status, body] = answers[path] ?? [0, {}]
        if (!status) throw new TypeError('fetch failed')
        return new Response(JSON.stringify(body), { status })
      },
    },
  )
  /**
   * Waits until so many WebSockets were opened. That takes real time, since a checksum of the schema is computed first.
   */
  const joined = (count: number) => vi.waitFor(() => expect(rooms).toHaveLength(count), 10_000)
  return { disk, links, time, rooms, states, ended, over, ordinals, joined }
}

const welcome = (sessionID: number, role: RoomRole) => ({
  t: 'welcome',
  sessionID,
  role,
  canExport: true,
  label: { name: 'Plan', trashedAt: null, viewersCanCopy: true, invited: true },
  peers: [],
  snapshotSeq: 0,
})

const SERVICE: Record<string, [number, object]> = {
  'GET /me': [200, { id: 'ada', email: 'ada@example.com' }],
  'POST /devices': [200, { ordinal: 7 }],
  'PUT /schemas/sha1': [200, {}],
}

test('signing in registers the device and connects the files in use, signing out disconnects them', async () => {
  const saved = { installationId: 'short', links: { plan: RECORD, old: RECORD, broken: { since: 1 } } }
  const there = start(saved, SERVICE)
  expect(await there.links.setSession(SESSION)).toEqual({ signedIn: true })
  await there.links.setSession({ ...SESSION })
  await there.joined(1)
  expect([there.ordinals, there.links.userId]).toEqual([[7], 'ada'])
  expect(there.rooms.map(({ address }) => address)).toEqual([
    'ws://cloud.test/files/file-1234567890/ws?token=secret',
  ])
  expect(there.states[0]!.installationId).toMatch(/^i_.{24}$/)
  expect(Object.keys(there.states[0]!.links)).toEqual(['plan', 'old'])
  expect(there.links.state('plan')).toMatchObject({ shared: true, connection: 'connecting', role: 'editor' })
  const { line } = there.rooms[0]!
  line.events.open()
  line.respond(welcome(5, 'editor'))
  await nextTurn()
  line.events.message(encodeServerChange({ seq: 4, sessionID: 5, batch: 1, message: new Uint8Array() }))
  await nextTurn()
  expect(there.states.at(-1)!.links.plan!.since).toBe(3)
  await there.links.close()
  expect(there.states.at(-1)!.links.plan!.since).toBe(4)
  expect(there.links.state('plan')).toMatchObject({ shared: true, connection: 'offline' })
})

test('requests ids for new layers only after the device is registered', async () => {
  const asked: string[] = []
  const answers = new Proxy(SERVICE, {
    get(service, path: string) {
      asked.push(path)
      return path.endsWith('/ids') ? [200, { ordinal: 7, start: 1, end: 1025 }] : service[path]
    },
  })
  const { links, time, ordinals } = start(
    { installationId: 'i'.repeat(20), links: { plan: RECORD } },
    answers,
  )
  const taken: object[] = []
  const numbers = new SessionNumbers(links, {
    numbersOf: async () => ({ left: 0, used: 0 }),
    takeNumbers: async (_file, block) => void taken.push(block),
    highestInDocument: async () => 0,
    deviceNumber: () => ordinals.at(-1) ?? 1,
    time,
    log: () => {},
  })
  const signingIn = links.setSession(SESSION)
  await Promise.all([numbers.reserveIfFewLeft('plan'), signingIn])
  expect(taken).toEqual([{ ordinal: 7, next: 1, end: 1025 }])
  expect(asked.slice(0, 3)).toEqual(['GET /me', 'POST /devices', 'POST /files/file-1234567890/ids'])
})

test('signing in works while the service is unreachable, but not if it refuses the session', async () => {
  const away = start({})
  expect(await away.links.setSession(SESSION)).toEqual({ signedIn: true })
  const refused = start({ links: { plan: RECORD } }, { 'GET /me': [401, { code: 'idle_timeout' }] })
  expect(await refused.links.setSession(SESSION)).toEqual({ signedIn: false })
  expect([refused.over, refused.rooms]).toEqual([['idle_timeout'], []])
})

test('keeps a file that is no longer shared as a local one, and tries closed files again', async () => {
  const there = start({ installationId: 'i'.repeat(20), links: { plan: RECORD, map: RECORD } }, SERVICE)
  await there.links.setSession(SESSION)
  await there.joined(2)
  const [plan, map] = there.rooms.map(({ line }) => line)
  plan!.events.close(CLOSE.unshared)
  map!.respond({ t: 'error', code: 'policy_required', message: '' })
  await nextTurn()
  expect(there.ended.map(([fileKey, { why }]) => `${fileKey} ${why}`).sort()).toEqual([
    'map closed',
    'plan unshared',
  ])
  expect(there.links.state('plan').shared).toBe(false)
  expect(Object.keys(there.states.at(-1)!.links)).toEqual(['map'])
  expect(there.links.state('map')).toMatchObject({ shared: true, blocked: { code: 'policy_required' } })
  await there.time.pass(5 * 60_000)
  await there.joined(3)
  expect(there.links.state('map').blocked).not.toBeNull()
  const kept = there.states.at(-1)!
  there.rooms[2]!.line.respond(welcome(5, 'editor'))
  await nextTurn()
  expect(there.links.state('map').blocked).toBeNull()

  // after a start without a connection, the file stays closed
  const later = start(kept)
  await later.links.setSession({ ...SESSION, userId: 'ada' })
  expect(later.links.state('map').blocked).toMatchObject({ code: 'policy_required' })
})

test('a user who loses the right to edit can go on typing until the changes are in a separate copy', async () => {
  const there = start({ links: { plan: RECORD } }, SERVICE)
  await there.links.setSession(SESSION)
  await there.joined(1)
  const { line } = there.rooms[0]!
  const role = () => there.links.state('plan').role
  const typed = encodeMessage({ type: 'NODE_CHANGES', sessionID: 1, ackID: 0, nodeChanges: [] })
  there.links.connectionOf('plan')!.queueLocalChange(3, typed)
  line.respond(welcome(5, 'viewer'))
  await nextTurn()
  expect(role()).toBe('editor')
  line.respond({ t: 'ready' })
  await nextTurn()
  expect([there.ended, role()]).toEqual([[['plan', { why: 'read-only' }]], 'editor'])
  await there.links.unlink('plan')
  expect(role()).toBeNull()

  // a user who has no unsent changes becomes a viewer at once
  await there.links.link('plan', RECORD)
  await there.joined(2)
  there.rooms[1]!.line.respond(welcome(6, 'viewer'))
  await nextTurn()
  expect(role()).toBe('viewer')
})

test('a file that is closed because of the network opens again after a logout or on another network', async () => {
  const { links, rooms, joined, states } = start({ links: { plan: RECORD } }, SERVICE)
  await links.setSession(SESSION)
  await joined(1)
  rooms[0]!.line.respond({ t: 'error', code: 'network_restricted', message: '' })
  await nextTurn()
  expect(links.state('plan').blocked).toMatchObject({ code: 'network_restricted' })
  await links.setSession(null)
  expect(links.state('plan').blocked).toBeNull()
  await links.close()
  expect(start(states.at(-1)!).links.state('plan').blocked).toBeNull()
})

test('reconnects files as soon as the service responds to any request', async () => {
  const saved = { installationId: 'i'.repeat(20), links: { plan: RECORD } }
  const answers: typeof SERVICE = { ...SERVICE }
  const { links, time, rooms, joined } = start(saved, answers)
  await links.setSession(SESSION)
  await joined(1)
  const ask = () => links.client.call('GET /me', {}).catch(() => {})
  delete answers['GET /me']
  for (const wait of [1000, 2000, 4000, 8000, 16_000]) {
    rooms.at(-1)!.line.events.close(1006)
    await time.pass(wait)
  }
  rooms.at(-1)!.line.events.close(1006)
  await ask()
  expect(rooms).toHaveLength(6)
  Object.assign(answers, SERVICE)
  for (let i = 0; i < 3; i++) await ask()
  await time.pass(0)
  await joined(7)
})

test('reconnects after a change of network although the old connection looks open', async () => {
  const saved = { installationId: 'i'.repeat(20), links: { plan: RECORD } }
  const { links, rooms, joined } = start(saved, SERVICE)
  await links.setSession(SESSION)
  await joined(1)
  const { line } = rooms[0]!
  line.events.open()
  for (const message of [welcome(5, 'editor'), { t: 'ready' }]) line.respond(message)
  await vi.waitFor(() => expect(links.connectionOf('plan')?.connection).toBe('live'))
  links.reconnectOfflineFiles()
  expect(links.connectionOf('plan')?.connection).toBe('live')
  links.reconnectAll()
  await joined(2)
})

test('keeps a temporary connection for a while after its last use', async () => {
  const saved = { installationId: 'i'.repeat(20), links: { old: { ...RECORD, copy: 'c'.repeat(24) } } }
  const { links, time, rooms, joined } = start(saved, SERVICE)
  const visits = new TemporaryConnections(links, { time, isWanted: () => false })
  visits.connect('old')()
  await links.setSession(SESSION)
  expect(rooms).toHaveLength(0)
  const [one, two] = [visits.connect('old'), visits.connect('old')]
  await joined(1)
  one()
  one()
  await time.pass(60_000)
  expect(links.connectionOf('old')).not.toBe(null)
  two()
  await time.pass(20_000)
  const three = visits.connect('old')
  await time.pass(20_000)
  expect(links.connectionOf('old')).not.toBe(null)
  three()
  await time.pass(30_000)
  expect(links.connectionOf('old')).toBe(null)
  expect(links.record('old')?.key).toBe(RECORD.key)
})

test('copying several files waits only once for an unreachable service, and tells how old the copies are', async () => {
  const saved = { old: { ...RECORD, seenAt: 1000 }, older: { ...RECORD, key: 'file-0987654321' } }
  const { links, time, joined } = start({ installationId: 'i'.repeat(20), links: saved }, SERVICE)
  await links.setSession(SESSION)
  const visits = new TemporaryConnections(links, { time, isWanted: () => false })
  const first = visits.waitUntilUpToDate('old')
  await joined(2)
  await time.pass(5000)
  expect(await first).toEqual({ seenAt: 1000 })
  expect(await visits.waitUntilUpToDate('older')).toEqual({ seenAt: null })
})

test('offline, an account connects only its own files', async () => {
  const links = { plan: { ...RECORD, uid: 'ada' }, theirs: { ...RECORD, uid: 'bob' } }
  const there = start({ installationId: 'i'.repeat(20), links })
  await there.links.setSession({ ...SESSION, userId: 'ada' })
  expect(there.links.userId).toBe('ada')
  expect([there.links.connectionOf('plan') === null, there.links.connectionOf('theirs')]).toEqual([
    false,
    null,
  ])
})

test('a temporary read error removes no links', async () => {
  const { disk, links, states } = start({ installationId: 'installation-1234', links: { plan: RECORD } })
  disk.isBroken = true
  await expect(links.records()).rejects.toThrow('EIO')
  disk.isBroken = false
  expect((await links.records()).map(([fileKey]) => fileKey)).toEqual(['plan'])
  expect(states).toEqual([])
})

test('a restored copy counts as replaced only while both copies are linked with the same file', async () => {
  const { links } = start({
    installationId: 'i_0123456789abcdef',
    links: { newer: RECORD, restored: RECORD },
  })
  await links.records()
  expect(links.replacementOf('restored')).toBe('newer')
  expect(links.replacementOf('newer')).toBeNull()
  for (const fileKey of ['newer', 'restored']) {
    await links.unlink(fileKey)
    expect(links.replacementOf('restored')).toBeNull()
  }
})

test('a restored copy stays replaced when the newer copy is replaced too, also after a restart', async () => {
  const { links, states } = start({
    installationId: 'i_0123456789abcdef',
    links: { newer: RECORD, restored: RECORD },
  })
  await links.records()
  await links.link('newest', RECORD, 'newer')
  const { links: restarted } = start(states.at(-1))
  await restarted.records()
  for (const each of [links, restarted]) {
    expect(each.replacementOf('restored')).toBe('newest')
    expect(each.replacementOf('newest')).toBeNull()
    expect(each.localFileKeyOf(RECORD.key)).toBe('newest')
  }
})

test('tries a refused upload again only when its file is next opened', async () => {
  const links = { plan: { ...RECORD, role: 'owner', pendingUpload: true } }
  const there = start({ installationId: 'installation-1234', links }, SERVICE)
  await there.links.setSession(SESSION)
  await vi.waitFor(() => expect(there.links.connectionOf('plan')?.refused).toBe(true))
  there.links.reconnectOfflineFiles()
  expect(there.disk.uploads).toBe(1)
  there.links.connect('plan')
  expect(there.disk.uploads).toBe(2)
})

test("a page shows a file's state as another page of the browser received it, but doesn't save its link", async () => {
  let isMine = false
  const there = start({ links: { plan: RECORD } }, SERVICE, () => isMine)
  await there.links.setSession(SESSION)
  there.links.storeLinkOfOtherPage('plan', { ...RECORD, since: 9, locked: true })
  expect([there.links.state('plan').locked, there.links.isClosed('plan')]).toEqual([true, true])
  there.links.reconnectAfterUnlock('plan')
  expect(there.links.state('plan').locked).toBe(true)
  there.links.storeLinkOfOtherPage('plan', { ...RECORD, since: 9 })
  expect(there.links.state('plan').locked).toBe(false)
  there.links.storeLinkOfOtherPage('plan', null)
  expect(there.links.state('plan').shared).toBe(false)
  // what the page then receives itself is newer than what the other page saved
  isMine = true
  there.links.connect('plan')
  there.links.disconnect('plan')
  isMine = false
  expect(there.links.state('plan').shared).toBe(true)
  await there.links.close()
  expect([there.rooms.length, there.states.at(-1)!.links.plan!.since]).toEqual([0, 3])
})
