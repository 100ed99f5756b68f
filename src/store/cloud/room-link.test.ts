/*
 * Tests how a local copy is kept in step with the service through sending, acknowledgement,
 * reconnection, crashes and merging. The tests play the service by hand: `start` opens a copy on
 * recorded connections, then a test opens the connection, welcomes the client, delivers changes
 * and says `ready`, after which the client may send. A change counts as acknowledged when the
 * service sends it back with its batch number. Restarts are played by stopping one copy and giving
 * its disk, sometimes with an older record or an emptied journal, to another `start`.
 */
import { expect, test } from 'vitest'
import {
  CLOSE,
  decodeClientChange,
  encodeServerChange,
  type FromRoom,
  HEARTBEAT_REPLY,
  HEARTBEAT_TEXT,
  PROTOCOL_VERSION,
} from '../../shared/cloud/room.ts'
import {
  diffTables,
  MOVES_NOTHING_ON_PAGE,
  NodeTable,
  newDocumentMessage,
} from '../../shared/document/index.ts'
import { translation } from '../../shared/geometry/matrix.ts'
import {
  DOCUMENT_GUID,
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  INTERNAL_CANVAS_GUID,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { type Disk, newDisk, nextTurn, openCopy, RecordedConnection, SlowTime } from './fixture.ts'
import type { LinkHost } from './link-host.ts'
import { createServerBusyError } from './retry.ts'

const rename = (name: string): Message => ({
  type: 'NODE_CHANGES',
  nodeChanges: [{ guid: FIRST_PAGE_GUID, name }],
})

/** Connects a local copy with a simulated service, whose messages the test sends. */
function start(disk: Disk = newDisk('file-1234567890', 'a'.repeat(24)), host: Partial<LinkHost> = {}) {
  // Tests move this clock with `time.pass`, so that limits of a minute needn't be waited for.
  const time = new SlowTime()
  // Gets one entry for each attempt to connect, so its length counts the attempts. Connections
  // that were given up stay in it.
  const lines: RecordedConnection[] = []
  const copy = openCopy(disk, {
    time,
    address: () => 'ws://room',
    connect(_, events) {
      const line = new RecordedConnection(events)
      lines.push(line)
      return {
        send: (data) => line.heard.push(data),
        close: (code, reason) => {
          // The closing is only noted, for example as `4000 no ack`. No close event is sent back,
          // so the link has to go on to the next connection by itself.
          line.closed = `${code} ${reason}`
        },
      }
    },
    ...host,
  })
  copy.link.start()
  // Looks up the latest connection at each call, so the helpers below also work after a
  // reconnection.
  const line = () => lines.at(-1)!
  return {
    ...copy,
    time,
    lines,
    line,
    /** Accepts the connection: the client is welcomed and may then send changes. */
    async welcome(sessionID: number, more: object = {}) {
      // There is no line to open until the link has called `connect`.
      await nextTurn()
      line().events.open()
      line().respond({ t: 'welcome', sessionID, role: 'editor', peers: [], snapshotSeq: 0, ...more })
      line().respond({ t: 'ready' })
      await nextTurn()
    },
    async frame(seq: number, sessionID: number, batch: number, message: Message) {
      // `seq` is the place of the change in the service's order, while `batch` is the number that
      // its author gave it. With the client's own session and batch number, this plays an
      // acknowledgement.
      line().events.message(encodeServerChange({ seq, sessionID, batch, message: encodeMessage(message) }))
      await nextTurn()
    },
    /** Returns the numbers of the changes that were sent on this connection. */
    sent: () =>
      line().heard.flatMap((data) => (typeof data === 'string' ? [] : decodeClientChange(data)!.batch)),
  }
}

const nameIn = ({ disk }: { disk: Disk }) => disk.table.get(FIRST_PAGE_GUID)?.name

test.each([
  ['a service with protocol version 1', {}, 'service-too-old'],
  ['a newer service', { v: PROTOCOL_VERSION + 1 }, 'client-too-old'],
])('%s tells which side is outdated', async (_, said, name) => {
  const heard: FromRoom[] = []
  const copy = start(undefined, { onMessage: (message) => heard.push(message) })
  await nextTurn()
  // Without `v`, the service is taken for the outdated side, although the signal itself says
  // `client-too-old`. With a `v` above the client's own, the name stays as it is.
  copy.line().respond({ t: 'mp-signal', name: 'client-too-old', ...said })
  expect(heard).toMatchObject([{ name }])
  copy.link.stop()
})

test('the time since when changes are unacknowledged is one that pages can compare with their clock', async () => {
  const copy = start()
  // Taken from the real clock and not from `time`, since pages compare the value with
  // `Date.now()`.
  const before = Date.now()
  await copy.edit(rename('mine'))
  await nextTurn()
  expect(copy.link.unackedSince).toBeGreaterThanOrEqual(before)
})

test("sends offline changes after connecting, and keeps them over others' changes until they are acknowledged", async () => {
  const copy = start()
  await copy.edit(rename('mine'))
  await nextTurn()
  // The change is in the journal, but nothing may be sent before the connection is open.
  expect(copy.line().heard).toEqual([])
  copy.line().events.open()
  await nextTurn()
  expect(JSON.parse(copy.line().heard[0] as string)).toMatchObject({
    t: 'hello',
    since: 0,
    copy: 'a'.repeat(24),
  })
  copy.line().respond({ t: 'welcome', sessionID: 5, role: 'editor', peers: [], snapshotSeq: 0 })
  await copy.frame(1, 4, 1, rename('theirs'))
  // The user's change hasn't been sent yet, so it will come after this one in the service's order
  // and win. That is why the name stays `mine` already now. Nothing is sent before `ready`,
  // because more changes of others may follow.
  expect([nameIn(copy), copy.sent()]).toEqual(['mine', []])
  copy.line().respond({ t: 'ready' })
  await nextTurn()
  expect([copy.sent(), copy.link.connection, copy.link.pendingCount]).toEqual([[1], 'live', 1])
  // The client's own change comes back with its session 5 and batch 1, which acknowledges it.
  await copy.frame(2, 5, 1, rename('mine'))
  expect(copy.disk.record).toMatchObject({ since: 2, acked: copy.disk.journal.length })
  expect(copy.link.pendingCount).toBe(0)
  await copy.frame(3, 4, 2, rename('later'))
  expect(nameIn(copy)).toBe('later')
  // all changes are acknowledged, so the whole journal may be shortened
  expect(copy.disk.record.acked).toBe(copy.disk.journal.length)
  await copy.edit(rename('mine again'))
  // A change has the number of its journal entry. The latest entry is the user's own, so the
  // length is the batch number under which it is acknowledged below.
  const again = copy.disk.journal.length
  await copy.frame(4, 4, 3, { nodeChanges: [{ guid: FIRST_PAGE_GUID, locked: true }] })
  // `acked` can't move past an entry that is still unacknowledged. The user's change and the one
  // received after it therefore both remain behind it.
  expect(copy.disk.journal.length - copy.disk.record.acked).toBe(2)
  await copy.frame(5, 5, again, rename('mine again'))
  expect(copy.disk.record.acked).toBe(copy.disk.journal.length)
  // changes that are received a second time have no effect
  await copy.frame(3, 4, 2, rename('again'))
  expect(nameIn(copy)).toBe('mine again')
})

test('receives its own change that a crash removed from disk, and still sends the change that now has its number', async () => {
  const first = start()
  await first.welcome(5)
  await first.edit(rename('lost'))
  await nextTurn()
  expect(first.sent()).toEqual([1])
  first.link.stop()

  // The record survives the crash, but the journal is empty, so the next local change gets the
  // number 1 a second time.
  const again = start({ ...newDisk('file-1234567890', 'a'.repeat(24)), record: first.disk.record })
  const child = { sessionID: 9, localID: 1 }
  const added: Message = {
    type: 'NODE_CHANGES',
    nodeChanges: [
      { guid: child, phase: 'CREATED', type: 'FRAME', parentIndex: { guid: FIRST_PAGE_GUID, position: 'a' } },
    ],
  }
  await again.edit(added)
  await nextTurn()
  again.line().events.open()
  again.line().respond({ t: 'welcome', sessionID: 6, role: 'editor', peers: [], snapshotSeq: 0 })
  // The batch number fits the new entry 1, but session 5 belongs to the earlier run, which sent
  // something else under it. The change has to be merged like a received one and must not
  // acknowledge the new layer.
  await again.frame(1, 5, 1, rename('lost'))
  again.line().respond({ t: 'ready' })
  await nextTurn()
  // The layer is still pending. Had the numbers alone decided, it would never have been sent.
  expect([nameIn(again), again.sent(), again.link.pendingCount]).toEqual(['lost', [1], 1])
})

test("a restored backup doesn't send changes again that the original sent, and stays consistent if both send them", async () => {
  const original = start()
  await original.edit(rename('first'), rename('second'))
  // Both devices now have the same two unsent changes under the numbers 1 and 2.
  const backup = structuredCloneOf(original.disk)
  original.link.stop()

  const restored = start(backup)
  await nextTurn()
  restored.line().events.open()
  restored.line().respond({ t: 'welcome', sessionID: 9, role: 'editor', peers: [], snapshotSeq: 0 })
  await restored.frame(1, 5, 1, rename('first'))
  restored.line().respond({ t: 'ready' })
  await nextTurn()
  // The first change has arrived from the original device, so only the second is left to send.
  expect(restored.sent()).toEqual([2])
  // the original device is also connected and sends its change
  await restored.frame(2, 5, 2, rename('second'))
  expect(restored.link.pendingCount).toBe(0)
  await restored.frame(3, 4, 1, rename('theirs'))
  expect(nameIn(restored)).toBe('theirs')
  // Both devices have sent change 2, so the service's order contains it twice, the second time
  // after `theirs`. The copy has to follow this order to agree with all other clients, even though
  // the change was already acknowledged.
  await restored.frame(4, 9, 2, rename('second'))
  expect(nameIn(restored)).toBe('second')
})

test.each([
  ['has other changes under the last numbers', ['theirs', 'theirs too']],
  ['lacks the last changes', ['theirs']],
])('after a crash, recognises that the service was restored from a backup which %s', async (_, names) => {
  const first = start()
  await first.welcome(5)
  // Taken before the two changes arrive. The second run thus has a journal that is ahead of its
  // record, and asks for changes that it already has.
  const record = structuredClone(first.disk.record)
  for (const seq of [1, 2]) await first.frame(seq, 4, seq, rename(`${seq}`))
  first.link.stop()

  const again = start({ ...first.disk, record })
  await nextTurn()
  again.line().events.open()
  again.line().respond({ t: 'welcome', sessionID: 9, role: 'editor', peers: [], snapshotSeq: 0 })
  // The journal has the names `1` and `2` under these numbers. The service now sends other ones,
  // or only one change, so the two histories don't fit together any more.
  for (const [i, name] of names.entries()) await again.frame(i + 1, 8, i + 1, rename(name))
  again.line().respond({ t: 'ready' })
  await nextTurn()
  expect(again.ends).toEqual([{ why: 'parted' }])
})

const layerIn = (parent: GUID, guid: GUID, more: NodeChange = {}): Message => ({
  nodeChanges: [
    { guid, phase: 'CREATED', type: 'FRAME', parentIndex: { guid: parent, position: '!' }, ...more },
  ],
})

test("letters typed by others into a restored text aren't doubled after a crash", async () => {
  const guid = { sessionID: 9, localID: 1 }
  const text = (characters: string) => ({ textData: { characters } })
  const made = layerIn(FIRST_PAGE_GUID, guid, { type: 'TEXT', ...text('word') })
  const first = start()
  await first.welcome(5)
  await first.frame(1, 4, 1, made)
  // Deletes the text and brings it back, as undoing a deletion would. Both changes are still
  // unacknowledged when the colleague's letters arrive.
  await first.edit({ nodeChanges: [{ guid, phase: 'REMOVED' }] }, made)
  // Copied before the letters are received, so the second run doesn't know from its record that
  // they are already in the journal and the table.
  const record = structuredClone(first.disk.record)
  const data = text('word').textData
  const typed: Message = {
    nodeChanges: [{ guid, ...text('a word') }],
    itemChanges: [{ guid, field: 'textData', keys: [''], texts: [{ key: '', data }] }],
  }
  await first.frame(2, 4, 2, typed)
  expect(first.disk.table.get(guid)).toMatchObject(text('a word'))
  first.link.stop()

  const again = start({ ...first.disk, record })
  await nextTurn()
  again.line().events.open()
  again.line().respond({ t: 'welcome', sessionID: 6, role: 'editor', peers: [], snapshotSeq: 0 })
  // The same change arrives a second time. If it were merged again, the text would get the typed
  // letters twice.
  await again.frame(2, 4, 2, typed)
  again.line().respond({ t: 'ready' })
  await nextTurn()
  // Entries 2 and 3 are the deletion and the restoration. The test itself made no change 4, so
  // that one was added by the program.
  expect([again.disk.table.get(guid), again.sent()]).toMatchObject([text('a word'), [2, 3, 4]])
})

test("a restored backup doesn't repeat corrections that the original has made", async () => {
  const [frame, drawn] = [1, 2].map((localID) => ({ sessionID: 9, localID })) as [GUID, GUID]
  const original = start()
  await original.welcome(5)
  await original.frame(1, 4, 1, layerIn(FIRST_PAGE_GUID, frame))
  await original.edit({ nodeChanges: [{ guid: frame, phase: 'REMOVED' }] })
  // The backup has the deletion, but neither the new name nor the correction that the original
  // makes afterwards.
  const backup = structuredCloneOf(original.disk)
  await original.edit(rename('later'))
  await original.frame(2, 4, 2, layerIn(frame, drawn))
  const sent = original
    .line()
    .heard.flatMap((data) => (typeof data === 'string' ? [] : decodeClientChange(data)!))
  // These are the deletion, the new name and a correction that the link made by itself, which
  // takes the drawn layer out of the deleted frame.
  expect(sent).toHaveLength(3)
  original.link.stop()

  const restored = start(backup)
  await nextTurn()
  restored.line().events.open()
  restored.line().respond({ t: 'welcome', sessionID: 6, role: 'editor', peers: [], snapshotSeq: 0 })
  await restored.frame(2, 4, 2, layerIn(frame, drawn))
  // The restored copy gets all three changes from the original's session before `ready`. It must
  // find the correction among them, or it would send another one for the same layer.
  for (const [i, { batch, message }] of sent.entries())
    await restored.frame(3 + i, 5, batch, decodeMessage(message))
  restored.line().respond({ t: 'ready' })
  await nextTurn()
  expect([restored.sent(), restored.link.pendingCount]).toEqual([[], 0])
  expect(restored.disk.table.get(drawn)?.parentIndex?.guid).toEqual(FIRST_PAGE_GUID)
})

test('a layer in a deleted frame is moved to the page although its author never comes back online', async () => {
  const [frame, drawn] = [1, 2].map((localID) => ({ sessionID: 9, localID })) as [GUID, GUID]
  const copy = start()
  await copy.welcome(5)
  await copy.frame(1, 4, 1, layerIn(FIRST_PAGE_GUID, frame, { transform: translation(100, 0) }))
  await copy.frame(2, 4, 2, { nodeChanges: [{ guid: frame, phase: 'REMOVED' }] })
  // The frame is already deleted when session 6 draws in it. On the page, the layer belongs at 100
  // + 20 = 120.
  await copy.frame(3, 6, 1, layerIn(frame, drawn, { transform: translation(20, 0) }))
  // their author's device gets the chance to correct it first
  await copy.time.pass(9000)
  // The client's own correction comes between 9 and 11 seconds after the drawing, so an author who
  // is online can be first.
  expect(copy.sent()).toEqual([])
  await copy.time.pass(2000)
  expect(copy.disk.table.get(drawn)).toMatchObject({
    parentIndex: { guid: FIRST_PAGE_GUID },
    transform: translation(120, 0),
  })
  expect(copy.sent()).toHaveLength(1)
})

test('after a reconnection, only the unacknowledged parts of a change are sent again', async () => {
  const layer = (localID: number) => ({
    guid: { sessionID: 1, localID },
    phase: 'CREATED' as const,
    name: 'x'.repeat(700_000),
  })
  const copy = start()
  await copy.welcome(1)
  await copy.edit({ nodeChanges: [layer(1), layer(2), layer(3)] })
  await nextTurn()
  // Three names of 700,000 letters are too much for one message. The change is sent in three
  // parts, which all have the batch number 1.
  expect(copy.sent()).toEqual([1, 1, 1])
  await copy.frame(1, 1, 1, { nodeChanges: [layer(1)] })
  await copy.frame(2, 1, 1, { nodeChanges: [layer(2)] })
  // The record counts the parts that came back, so that another run can go on after the second
  // one.
  expect(copy.disk.record.partial).toEqual({ batch: 1, parts: 3, echoed: 2 })
  copy.link.stop()
  // the program ended, and another run reads the saved file
  const again = start(structuredCloneOf(copy.disk))
  await again.welcome(2)
  // Only the third part is sent, still as batch 1. The parts must be divided in the same way as
  // before, or the count of two would refer to other layers.
  expect(again.sent()).toEqual([1])
  await again.frame(3, 2, 1, { nodeChanges: [layer(3)] })
  // With the last part the whole batch is acknowledged, so `acked` moves on and the count is
  // dropped.
  expect(again.disk.record).toMatchObject({ acked: 1, since: 3 })
  expect(again.disk.record.partial).toBeUndefined()
})

/**
 * Keeps the state of a disk at one moment. The journal gets its own array, so entries added to the
 * original later don't appear in the copy, but the entries themselves are shared.
 */
const structuredCloneOf = ({ record, journal, table }: Disk): Disk => ({
  record: structuredClone(record),
  journal: [...journal],
  table: table.clone(),
})

/**
 * A time of null means that the client gives up for good, and 0 that it reconnects at once. Code
 * 1006 is what a browser reports when a connection ends without a closing message.
 */
const CLOSES: [code: number, ms: number | null][] = [
  [CLOSE.unshared, null],
  [CLOSE.tooOld, null],
  [CLOSE.replaced, 30_000],
  [CLOSE.full, 30_000],
  [CLOSE.moving, 1000],
  [CLOSE.access, 0],
  [1006, 1000],
]

test('recognises its own change although an update has converted the journal since it was sent', async () => {
  const first = start()
  await first.welcome(5)
  await first.edit(rename('mine'))
  await nextTurn()
  first.link.stop()

  // Plays an older encoding by putting one byte in front of the message. The converter passed
  // below removes that byte again.
  const inOlderForm = (message: Uint8Array) => Uint8Array.from([0, ...message])
  const again = start(first.disk, { schemaConverter: async () => (message) => message.slice(1) })
  await nextTurn()
  again.line().events.open()
  again.line().respond({ t: 'welcome', sessionID: 6, role: 'editor', peers: [], snapshotSeq: 0 })
  again.line().respond({ t: 'schema', sha1: 'b'.repeat(40) })
  const message = inOlderForm(encodeMessage(rename('mine')))
  again.line().events.message(encodeServerChange({ seq: 1, sessionID: 5, batch: 1, message }))
  await nextTurn()
  // The change is acknowledged and not added a second time, so the journal still has one entry.
  expect([again.link.pendingCount, again.disk.journal.length]).toEqual([0, 1])
})

test("a colleague's layer in a deleted frame is kept although the program ended right after the deletion", async () => {
  const [frame, drawn] = [1, 2].map((localID) => ({ sessionID: 9, localID })) as [GUID, GUID]
  const first = start()
  await first.welcome(5)
  await first.frame(1, 4, 1, layerIn(FIRST_PAGE_GUID, frame))
  await first.frame(2, 4, 2, layerIn(frame, drawn))
  first.link.stop()
  // the change comes from a page that hasn't received the drawing
  await first.edit({ nodeChanges: [{ guid: frame, phase: 'REMOVED' }] })
  const again = start(first.disk)
  await again.welcome(6)
  expect(again.disk.table.get(drawn)?.parentIndex?.guid).toEqual(FIRST_PAGE_GUID)
  // Entry 3 is the deletion and entry 4 the correction, which the second run added when it found
  // the layer in a deleted frame.
  expect(again.sent()).toEqual([3, 4])
})

test.each(CLOSES)('after the close code %i, reconnects after %s ms', async (code, ms) => {
  const copy = start()
  await copy.welcome(1)
  copy.line().events.close(code)
  await nextTurn()
  expect(copy.link.connection).toBe('offline')
  // Stops one millisecond before the expected time to show that the client doesn't come back too
  // early. With 0 there is nothing to wait for.
  if (ms) await copy.time.pass(ms - 1)
  if (ms) expect(copy.lines).toHaveLength(1)
  // For null, a long time passes without a new connection, and the copy reports its end once
  // instead.
  await copy.time.pass(ms === null ? 100_000 : 1)
  expect([copy.lines.length, copy.ends.length]).toEqual(ms === null ? [1, 1] : [2, 0])
})

test('gives up a connection without acknowledgements or replies', async () => {
  const copy = start()
  await copy.welcome(1)
  await copy.edit(rename('mine'))
  // The limit for an acknowledgement lies between 14 and 16.1 seconds after the change.
  await copy.time.pass(14_000)
  expect(copy.line().closed).toBeNull()
  await copy.time.pass(2100)
  expect(copy.lines.map(({ closed }) => closed)).toEqual(['4000 no ack', null])
  await copy.welcome(2)
  expect(copy.sent()).toEqual([1])
  await copy.frame(1, 2, 1, rename('mine'))
  copy.line().events.message(HEARTBEAT_REPLY)
  // After the reply above, nothing more is received. The client keeps asking with heartbeats and
  // gives the connection up within about a minute.
  await copy.time.pass(61_000)
  expect(copy.lines[1]!.heard.filter((data) => data === HEARTBEAT_TEXT)).toHaveLength(4)
  expect(copy.lines[1]!.closed).toBe('4000 no pong')
})

test('gives up a dead connection soon after a change, but a busy service only once', async () => {
  const copy = start()
  await copy.welcome(1)
  /** Makes a local change while the service is responsive. After that, nothing is received for `silence` ms. */
  const change = async (name: string, silence: number) => {
    await copy.edit(rename(name))
    // The reply shows that the connection was alive just after the change, so the silence is
    // counted from here.
    copy.line().events.message(HEARTBEAT_REPLY)
    await copy.time.pass(silence)
  }
  const lines = () => copy.lines.map(({ closed }) => closed)
  await change('one', 2900)
  copy.line().events.message(HEARTBEAT_REPLY)
  // The second reply began the silence anew. After 5 seconds the connection is still kept, and
  // after 8.2 seconds it is given up.
  await copy.time.pass(5000)
  expect(lines()).toEqual([null])
  await copy.time.pass(3200)
  expect(lines()).toEqual(['4000 no pong', null])
  await copy.welcome(2)
  expect(copy.sent()).toEqual([1])
  // With this acknowledgement the service has proved that it works, so the next change may again
  // lead to a quick end.
  await copy.frame(1, 2, 1, rename('one'))

  await change('two', 8100)
  expect(lines()).toEqual(['4000 no pong', '4000 no pong', null])
  // the service is known to be busy, so the next connection waits longer
  await copy.time.pass(4000)
  await copy.welcome(3)
  // No change was acknowledged since the last connection was given up, so silence is now put down
  // to a busy service. Ten seconds don't end this connection, although 8.1 were enough for the one
  // before.
  await change('three', 10_000)
  expect(lines()).toHaveLength(3)
  expect(copy.line().closed).toBeNull()
})

test('keeps the connection if the page was too busy to process messages', async () => {
  let finish = () => {}
  // `finish` is set only when the link asks for images. Until the test calls it, the merging of a
  // received change is held up.
  const fetchImages = () => new Promise<void>((done) => void (finish = done))
  const copy = start(undefined, { fetchImages })
  await copy.welcome(1)
  copy.line().events.message(HEARTBEAT_REPLY)
  await copy.edit(rename('mine'))
  // the browser delivers the reply only after the timer that would give the connection up
  copy.time.after(3500, () => copy.time.after(3500, () => copy.line().events.message(HEARTBEAT_REPLY)))
  await copy.time.pass(9000)
  expect(copy.lines).toHaveLength(1)

  // the acknowledgement has arrived, but a change before it takes long to process
  await copy.frame(1, 2, 1, rename('theirs'))
  // This acknowledges the user's change, but it waits behind the first one, because changes are
  // merged in order.
  await copy.frame(2, 1, 1, rename('mine'))
  // These 20 seconds exceed the limit for an acknowledgement. The connection must be kept all the
  // same, since the acknowledgement has arrived and only waits to be processed.
  for (let i = 0; i < 10; i++) {
    copy.line().events.message(HEARTBEAT_REPLY)
    await copy.time.pass(2000)
  }
  expect([copy.link.pendingCount, copy.lines.length]).toEqual([1, 1])
  finish()
  await nextTurn()
  expect(copy.link.pendingCount).toBe(0)
})

test.each([
  ['a client that waits for the service', 1006, 6000],
  ['a client that was replaced by a newer connection', CLOSE.replaced, 30_000],
])('%s reconnects in time while the user moves the pointer in the file', async (_, code, ms) => {
  const copy = start()
  await nextTurn()
  // the first attempts follow each other quickly in any case
  for (const wait of [1000, 2000, 4000, 8000, 16_000]) {
    copy.line().events.close(1006)
    await copy.time.pass(wait)
  }
  copy.line().events.close(code)
  await nextTurn()
  const tries = copy.lines.length
  const move = async (until: number) => {
    for (let at = 0; at < until; at += 100) {
      // Each pointer movement tries to send something while there is no connection. This must
      // neither lead to an attempt each time nor put off the planned one.
      copy.link.sendIfConnected({ t: 'presence', data: { at } })
      await copy.time.pass(100)
    }
  }
  await move(1900)
  expect(copy.lines).toHaveLength(tries)
  // Together with the first 1900 ms this is 100 ms more than the expected time, and exactly one
  // attempt has been made.
  await move(ms - 1900 + 100)
  expect(copy.lines).toHaveLength(tries + 1)
})

test('gives up a connection if the device slept before the service responded', async () => {
  const copy = start()
  await nextTurn()
  copy.line().events.open()
  await nextTurn()
  // The connection is open, but no welcome comes. It is kept for 44 seconds at least, and given up
  // before 64 have passed.
  await copy.time.pass(44_000)
  expect(copy.line().closed).toBeNull()
  await copy.time.pass(20_000)
  expect(copy.lines.map(({ closed }) => closed)).toEqual(['4000 no pong', null])
  // on a slow connection, the first change may take long although a heartbeat was answered just before
  copy.line().events.open()
  await nextTurn()
  copy.line().events.message(HEARTBEAT_REPLY)
  await copy.time.pass(80_000)
  expect(copy.lines.map(({ closed }) => closed)).toEqual(['4000 no pong', null])
})

test("reports why a local copy can't be synchronised any more", async () => {
  const reader = start()
  await reader.edit(rename('unsent'))
  // A viewer can't send, so the unsent change would make the copy differ from the service for
  // good.
  await reader.welcome(1, { role: 'viewer' })
  expect(reader.ends).toEqual([{ why: 'read-only' }])

  const refused = start()
  await refused.welcome(1)
  await refused.edit(rename('odd'))
  // Each answer refuses the change. After the third, the link has ended with a single report
  // instead of offering the same change again and again.
  for (let i = 0; i < 3; i++) {
    refused.line().respond({ t: 'error', code: 'bad-frame', message: '' })
    await nextTurn()
  }
  expect(refused.ends).toEqual([{ why: 'too-large' }])

  const closed = start()
  await closed.welcome(1)
  closed.line().respond({ t: 'error', code: 'policy_required', message: '', gate: { id: 'p' } })
  expect(closed.ends).toEqual([{ why: 'closed', code: 'policy_required', gate: { id: 'p' } }])
})

test("receives a change again that couldn't be merged, and skips none", async () => {
  let isOffline = true
  const copy = start(undefined, {
    fetchImages: async () => {
      if (isOffline) throw new Error('offline')
    },
  })
  await copy.welcome(1)
  const { message } = copy.line().events
  // Both changes are delivered without a pause, so the second is already waiting when the first
  // one fails.
  for (const seq of [1, 2])
    message(encodeServerChange({ seq, sessionID: 9, batch: seq, message: encodeMessage(rename(`${seq}`)) }))
  await nextTurn()
  // Neither change counts as received. If the second had been merged alone, `since` would be 2 and
  // the first would never be sent again.
  expect([copy.line().closed, copy.disk.record.since]).toEqual(['4000 frame failed', 0])
  isOffline = false
  await copy.time.pass(1000)
  await copy.welcome(2)
  // The service repeats the changes after `since`, and this time the first one can be merged.
  await copy.frame(1, 9, 1, rename('1'))
  expect([copy.disk.record.since, nameIn(copy)]).toEqual([1, '1'])
})

test('typed text that is merged in one go brings its images, and other texts that change with it', async () => {
  const fetched: string[] = []
  const copy = start(undefined, { fetchImages: async (ids) => void fetched.push(...ids) })
  await copy.welcome(1)
  const [typed, other] = [1, 2].map((localID) => ({ sessionID: 2, localID })) as [GUID, GUID]
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const layers = [typed, other].map(
    (guid): NodeChange => ({
      guid,
      phase: 'CREATED',
      type: 'TEXT',
      parentIndex,
      textData: { characters: '' },
    }),
  )
  await copy.frame(1, 2, 1, { nodeChanges: layers })
  // The hash has 20 bytes of 0xab, which is `ab` written 20 times in the hexadecimal form that
  // `fetchImages` gets.
  const image = { type: 'IMAGE', image: { hash: new Uint8Array(20).fill(0xab) } } as const
  const textOf = (length: number) => ({
    characters: 'a'.repeat(length),
    characterStyleIDs: Array(length).fill(1),
    styleOverrideTable: [{ styleID: 1, fillPaints: [image] }],
  })
  // The 30 changes arrive without a pause in between, so the link can take them together. Each
  // adds one letter and contains the text before it, which for the first one is empty.
  for (let length = 1; length <= 30; length++) {
    const texts = [{ key: '', data: length === 1 ? {} : textOf(length - 1) }]
    const nodeChanges: NodeChange[] = [{ guid: typed, textData: textOf(length) }]
    // One change in the middle concerns a second text as well. It must not be lost when the
    // changes to the first text are combined.
    if (length === 20) nodeChanges.push({ guid: other, textData: { characters: 'b' } })
    const itemChanges = [{ guid: typed, field: 'textData', keys: [''], texts }]
    const message = encodeMessage({ nodeChanges, itemChanges })
    copy
      .line()
      .events.message(encodeServerChange({ seq: length + 1, sessionID: 2, batch: length + 1, message }))
  }
  await nextTurn()
  const words = [typed, other].map((guid) => copy.disk.table.get(guid)!.textData!.characters)
  expect(words).toEqual(['a'.repeat(30), 'b'])
  // There were 31 received changes, so fewer than 10 entries show that many were combined.
  expect(copy.disk.journal.length).toBeLessThan(10)
  expect(new Set(fetched)).toEqual(new Set(['ab'.repeat(20)]))
})

test('a layer stays where it was dropped although a colleague changed the layer tree during the drag', async () => {
  const [page, frame, shape, made, around] = [1, 2, 3, 4, 5].map((localID) => ({
    sessionID: 1,
    localID,
  })) as [GUID, GUID, GUID, GUID, GUID]
  const at = (guid: GUID, x: number): NodeChange => ({
    parentIndex: { guid, position: '!' },
    transform: translation(x, 0),
  })
  const document: Message = {
    nodeChanges: [
      { guid: page, phase: 'CREATED', type: 'CANVAS', parentIndex: { guid: DOCUMENT_GUID, position: '~' } },
      { guid: frame, phase: 'CREATED', type: 'FRAME', ...at(page, 300) },
      { guid: shape, phase: 'CREATED', type: 'ELLIPSE', ...at(frame, 10) },
    ],
  }
  const remove = (...guids: GUID[]): Message => ({
    nodeChanges: guids.map((guid) => ({ guid, phase: 'REMOVED' })),
  })
  const draw: Message = { nodeChanges: [{ guid: made, phase: 'CREATED', type: 'ELLIPSE', ...at(frame, 50) }] }
  const move: Message = { nodeChanges: [{ guid: shape, transform: translation(90, 0) }] }
  // The shape was at 10 in the frame. It is now at 3 inside a new frame at 7, which is the same
  // place on the page.
  const wrap: Message = {
    ackID: MOVES_NOTHING_ON_PAGE,
    nodeChanges: [
      { guid: around, phase: 'CREATED', type: 'FRAME', ...at(frame, 7) },
      { guid: shape, ...at(around, 3) },
    ],
  }
  // Likewise leaves the shape where it is, since 300 + 10 = 310.
  const unframe: Message = {
    ackID: MOVES_NOTHING_ON_PAGE,
    nodeChanges: [{ guid: shape, ...at(page, 310) }, ...remove(frame).nodeChanges!],
  }
  const takeOut: Message = { nodeChanges: [{ guid: shape, ...at(page, 500) }] }
  const hide: Message = {
    nodeChanges: [
      { guid: shape, ...at(INTERNAL_CANVAS_GUID, 10), isSoftDeleted: true },
      ...remove(frame).nodeChanges!,
    ],
  }
  const keyframe: Message = {
    nodeChanges: [
      {
        guid: made,
        phase: 'CREATED',
        type: 'KEYFRAME_TRACK',
        parentIndex: { guid: shape, position: '!' },
      },
    ],
  }
  // `ends` is where the layer must be after both changes. Places are converted to the parent that
  // remains: a layer drawn at 50 in the deleted frame at 300 ends at 350 on the page. A shape
  // moved to 90 while a colleague wraps it ends at 90 - 7 = 83 in the new frame.
  const cases: [theirs: Message, mine: Message, guid: GUID, ends: NodeChange | undefined][] = [
    [remove(shape, frame), draw, made, at(page, 350)],
    [remove(shape, frame, page), draw, made, at(FIRST_PAGE_GUID, 350)],
    [wrap, move, shape, at(around, 83)],
    [unframe, move, shape, at(page, 390)],
    [move, wrap, shape, at(around, 83)],
    [remove(shape), keyframe, made, undefined],
    // a layer that is moved out of a frame survives the deletion of the frame, but not the deletion of the layer itself
    [remove(shape, frame), takeOut, shape, at(page, 500)],
    [takeOut, remove(shape, frame), shape, at(page, 500)],
    [remove(shape, frame), wrap, shape, at(around, 3)],
    [hide, takeOut, shape, at(page, 500)],
    [takeOut, hide, shape, at(page, 500)],
    [hide, move, shape, at(INTERNAL_CANVAS_GUID, 390)],
    [remove(shape, frame, page), takeOut, shape, undefined],
    [remove(shape), takeOut, shape, undefined],
    [remove(shape, frame), move, shape, undefined],
  ]
  // Each case is played in two ways. Either the user's change is made before the colleague's
  // arrives, or it comes late from a page that hasn't seen the colleague's change.
  for (const [theirs, mine, guid, ends] of cases)
    for (const isLate of [true, false]) {
      const copy = start()
      await copy.welcome(5)
      await copy.frame(1, 4, 1, document)
      // The length of the journal before the colleague's change. `editLate` gets it to know which
      // state of the document the user's change was made for.
      const seen = copy.disk.journal.length
      if (!isLate) await copy.edit(mine)
      await copy.frame(2, 4, 2, theirs)
      // longer than any time limit
      await copy.time.pass(60_000)
      if (isLate) await copy.editLate(seen, mine)
      // A deleted layer isn't in the table. The empty object leaves `parentIndex` undefined, which
      // is what `ends` is for these cases.
      const { parentIndex, transform, isSoftDeleted = false } = copy.disk.table.get(guid) ?? {}
      expect(parentIndex && { parentIndex, transform }).toEqual(ends)
      expect(isSoftDeleted).toBe(ends?.parentIndex?.guid === INTERNAL_CANVAS_GUID)
      // the document as a colleague has it
      const room = NodeTable.fromMessage(newDocumentMessage())
      // The service has the colleague's change before the user's. Applying them in this order must
      // give the same document, so corrections have to be in the journal as own changes and not
      // just in the local table.
      const own = copy.disk.journal.filter(({ isOwn }) => isOwn).map(({ message }) => decodeMessage(message))
      for (const each of [document, theirs, ...own]) room.apply(each)
      expect(diffTables(room, copy.disk.table).nodeChanges).toEqual([])
      copy.link.stop()
    }
})

const FIGURE: GUID = { sessionID: 3, localID: 1 }
const typed = (from: string, to: string): Message => ({
  nodeChanges: [{ guid: FIGURE, textData: { characters: to } }],
  itemChanges: [
    {
      guid: FIGURE,
      field: 'textData',
      keys: [''],
      texts: [{ key: '', data: { characters: from } }],
    },
  ],
})
const set = (fields: NodeChange): Message => ({ nodeChanges: [{ guid: FIGURE, ...fields }] })

// `isOver` tells whether the user's changes replace something that others did. In the first case
// both sides change the number, and 1,318 replaces 1,290. In the second, both edits fit in one
// text. An equal opacity loses nothing, and another position alone doesn't count as replaced work.
test.each([
  {
    what: 'another number',
    own: [typed('Seats: 1,240', 'Seats: 1'), typed('Seats: 1', 'Seats: 1,318')],
    theirs: typed('Seats: 1,240', 'Seats: 1,290'),
    isOver: true,
    text: 'Seats: 1,318',
  },
  {
    what: 'text elsewhere',
    own: [typed('Seats: 1,240', 'Free seats: 1,240')],
    theirs: typed('Seats: 1,240', 'Seats: 1,290'),
    isOver: false,
    text: 'Free seats: 1,290',
  },
  {
    what: 'another opacity',
    own: [set({ opacity: 0.5 })],
    theirs: set({ opacity: 0.75 }),
    isOver: true,
  },
  {
    what: 'the same opacity and another position',
    own: [set({ opacity: 0.5, transform: translation(1, 2) })],
    theirs: set({ opacity: 0.5, transform: translation(3, 4) }),
    isOver: false,
  },
  {
    what: 'a deletion',
    own: [set({ phase: 'REMOVED' })],
    theirs: set({ opacity: 0.5 }),
    isOver: true,
  },
])(
  "others' work is saved as a version before $what from offline replaces it, and the user is told",
  async (given) => {
    const { own, theirs, isOver, text } = given
    const [disk, saved] = [newDisk('file-1234567890', 'a'.repeat(24)), [] as boolean[]]
    const made = set({
      phase: 'CREATED',
      type: 'TEXT',
      parentIndex: { guid: FIRST_PAGE_GUID, position: '!' },
      textData: { characters: 'Seats: 1,240' },
    })
    disk.journal.push({ seq: 1, isOwn: false, message: encodeMessage(made), batchSeq: 0 })
    disk.table.apply(made)
    disk.record.acked = 1
    const copy = start(disk, {
      async savepoint(always) {
        // The savepoint must be made before the first change is sent, or the saved state would
        // already contain the replacement.
        expect(copy.sent()).toEqual([])
        saved.push(always)
      },
    })
    await copy.edit(...own)
    await nextTurn()
    copy.line().events.open()
    copy.line().respond({ t: 'welcome', sessionID: 5, role: 'editor', peers: [], snapshotSeq: 0 })
    // Arrives between the welcome and `ready`, when the client can still compare it with its
    // unsent changes.
    await copy.frame(1, 4, 1, theirs)
    copy.line().respond({ t: 'ready' })
    await nextTurn()
    // `savepoint` is called once in each case and learns through its argument whether work is
    // replaced. `wroteOverAt` is set only if it is.
    expect([saved, copy.link.wroteOverAt !== null]).toEqual([[isOver], isOver])

    // all other clients get the same document from the changes in the service's order
    const room = NodeTable.fromMessage(newDocumentMessage())
    const sent = copy
      .line()
      .heard.flatMap((data) =>
        typeof data === 'string' ? [] : decodeMessage(decodeClientChange(data)!.message),
      )
    // The others' change comes first, as the client sent its own only after receiving it.
    for (const message of [made, theirs, ...sent]) room.apply(message)
    expect(diffTables(room, disk.table).nodeChanges).toEqual([])
    if (text) expect(room.get(FIGURE)?.textData?.characters).toBe(text)
  },
)

test('offline changes wait until the service has saved what they replace, but not forever', async () => {
  for (const isBusyForGood of [false, true]) {
    let isBusy = true
    const copy = start(undefined, {
      async savepoint() {
        // This error counts as temporary, so the link should wait and ask again instead of sending
        // at once.
        if (isBusy) throw createServerBusyError(503, null)
      },
    })
    await copy.edit({ nodeChanges: [{ guid: FIRST_PAGE_GUID, opacity: 0.5 }] })
    // Unlike `welcome`, this leaves out `ready`, so that a colleague's change can be delivered
    // first.
    const enter = async () => {
      await nextTurn()
      copy.line().events.open()
      copy.line().respond({ t: 'welcome', sessionID: 5, role: 'editor', peers: [], snapshotSeq: 0 })
    }
    await enter()
    await copy.frame(1, 4, 1, { nodeChanges: [{ guid: FIRST_PAGE_GUID, opacity: 0.75 }] })
    copy.line().respond({ t: 'ready' })
    await copy.time.pass(60_000)
    // After a minute the change is still held back, but not lost.
    expect([copy.sent(), copy.link.pendingCount]).toEqual([[], 1])
    isBusy = isBusyForGood
    // Allows up to 30 rounds of 30 simulated seconds, which is 15 minutes, and stops as soon as
    // the change is sent.
    for (let tries = 0; tries < 30 && copy.sent().length === 0; tries++) {
      await copy.time.pass(30_000)
      await enter()
      copy.line().respond({ t: 'ready' })
      await nextTurn()
    }
    // The change is sent in both cases. If the service stays busy, nothing was saved, and
    // `wroteOverAt` remains null.
    expect([copy.sent(), copy.link.wroteOverAt !== null]).toEqual([[1], !isBusyForGood])
    copy.link.stop()
  }
})
