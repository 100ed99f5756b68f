/*
 * Connects local copies to a test service through real WebSockets and checks them against the
 * changes that the service has stored. `open` joins a disk to the service and adds `cut`, which
 * breaks the connection. The tests edit through such copies, wait until nothing is pending any
 * more, and then read the stored frames back with a separate client. Both tests share one service,
 * but each adds its own file and stores a snapshot for it before any copy is opened.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { unpackChangeFrames } from '../../src/shared/cloud/room.ts'
import { diffTables, NodeTable, newDocumentMessage } from '../../src/shared/document/index.ts'
import { decodeMessage, encodeMessage, FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { CloudClient } from '../../src/store/cloud/client.ts'
import { type Disk, newDisk, openCopy } from '../../src/store/cloud/fixture.ts'
import type { Socket, SocketEvents } from '../../src/store/cloud/link-host.ts'
import { Schemas } from '../../src/store/cloud/schemas.ts'
import { randomCharacters } from '../secrets.ts'
import { sleep } from '../testing/killed-service.ts'
import { RandomEditor } from '../testing/random-edits.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

const clientOf = (who: Person) => {
  const client = new CloudClient({ log: () => {}, onEnded: () => {} })
  client.setSession({ server: cloud.service.origin, token: cloud.people[who].token })
  return client
}

/** Connects a local copy with the application's own code. The real WebSocket can be interrupted with `cut`. */
function open(disk: Disk, who: Person) {
  const client = clientOf(who)
  const schemas = new Schemas(client)
  let socket: WebSocket | null = null
  const copy = openCopy(disk, {
    address: () => client.roomSocketUrl(disk.record.key),
    uploadSchema: () => schemas.uploadOwn(),
    schemaConverter: (sha1) => schemas.converterFrom(sha1),
    time: {
      now: () => performance.now(),
      after(ms, run) {
        // Shorten all waiting times for the test.
        const timer = setTimeout(run, ms / 20)
        return () => clearTimeout(timer)
      },
    },
    connect(address: string, events: SocketEvents): Socket {
      const own = new WebSocket(address, { perMessageDeflate: false })
      // Each new connection replaces the socket here, so that `cut` hits the current one and not
      // one that is closed already.
      socket = own
      own.on('open', events.open)
      // The ws library hands over text messages as a Buffer too. Only `isBinary` tells them apart,
      // so text becomes a string here.
      own.on('message', (data: Buffer, isBinary) => events.message(isBinary ? data : String(data)))
      own.on('close', events.close)
      // Node throws when an 'error' event has no listener, which would break the test run. The
      // link still learns of the failure, because ws emits 'close' afterwards.
      own.on('error', () => {})
      return { send: (data) => own.send(data), close: (code, reason) => own.close(code, reason) }
    },
  })
  copy.link.start()
  return { ...copy, cut: () => socket?.terminate() }
}

it('keeps the application’s local copies identical despite interruptions and restarts', async () => {
  const owner = clientOf('owner')
  const key = await cloud.addFile({ link_access: 'editor' })
  const params = { key }
  const start = newDocumentMessage()
  await owner.call('PUT /files/:key/snapshot', { params, query: { seq: '0' }, bytes: encodeMessage(start) })
  const people: Person[] = ['owner', 'editor', 'stranger']
  const copies = people.map((who) => open(newDisk(key, randomCharacters(24)), who))
  const hands = copies.map(({ disk }, i) => new RandomEditor(i + 1, disk.table))
  for (let step = 0; step < 300; step++) {
    const i = Math.floor(Math.random() * copies.length)
    const copy = copies[i]!
    await copy.edit(...hands[i]!.nextChange())
    // With 300 steps, these chances give about 15 cut connections and 6 restarts on average.
    if (Math.random() < 0.05) copy.cut()
    if (Math.random() < 0.02) {
      copy.link.stop()
      // The restarted copy gets the old disk, so it has to carry on from what was kept there.
      copies[i] = open(copy.disk, people[i]!)
    }
    if (Math.random() < 0.3) await sleep(5)
  }
  const isSettled = () => {
    // A live copy with nothing pending can still lag behind the others. With `since` at 40, 40 and
    // 38, the head is 40 and the third copy isn't settled yet.
    const head = Math.max(...copies.map(({ disk }) => disk.record.since))
    return copies.every(
      ({ link, disk }) => link.connection === 'live' && link.pendingCount === 0 && disk.record.since === head,
    )
  }
  for (let i = 0; i < 1000 && !isSettled(); i++) await sleep(20)
  expect(isSettled()).toBe(true)

  const truth = NodeTable.fromMessage(start)
  // Reads the stored changes page by page: after a page that ends with seq 120, the next request
  // asks for what follows 120. An empty page ends the loop.
  for (let after = 0; ; ) {
    const { bytes } = await owner.bytes('GET /files/:key/frames', { params, query: { after: `${after}` } })
    const frames = unpackChangeFrames(bytes)
    if (frames.length === 0) break
    for (const { message } of frames) truth.apply(decodeMessage(message))
    after = frames.at(-1)!.seq
  }
  for (const { disk, link } of copies) {
    link.stop()
    expect(diffTables(truth, disk.table).nodeChanges).toEqual([])
  }
  // Without this, the comparison would also pass if hardly anything had been edited.
  expect(truth.size).toBeGreaterThan(10)
})

it('stores a change once if two devices with copies of the same folder send it at the same time', async () => {
  const owner = clientOf('owner')
  const key = await cloud.addFile()
  const params = { key }
  const bytes = encodeMessage(newDocumentMessage())
  await owner.call('PUT /files/:key/snapshot', { params, query: { seq: '0' }, bytes })
  const copies = [0, 1].map(() => open(newDisk(key, randomCharacters(24)), 'owner'))
  const inStep = () => copies.map(({ link }) => [link.connection, link.pendingCount])
  await expect.poll(inStep).toEqual(copies.map(() => ['live', 0]))
  const rename = (name: string) => ({ nodeChanges: [{ guid: FIRST_PAGE_GUID, name }] })
  // Both copies make the same two changes at once, while both are connected.
  await Promise.all(copies.map(({ edit }) => edit(rename('first'), rename('second'))))
  await expect.poll(inStep).toEqual(copies.map(() => ['live', 0]))
  for (const { link } of copies) link.stop()
  const stored = await owner.bytes('GET /files/:key/frames', { params, query: { after: '0' } })
  // Four edits were made, but only two batches may be stored. A change that was stored twice would
  // add another entry.
  expect(unpackChangeFrames(stored.bytes).map(({ batch }) => batch)).toEqual([1, 2])
})
