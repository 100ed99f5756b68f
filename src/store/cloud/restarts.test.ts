/*
 * Simulates users who edit the same texts through one shared room, and checks that their documents
 * end up equal. Each user has a simulated disk, an open copy and a connection with two queues, so
 * a test decides when a message is passed on, when a save counts and when a program ends. An edit
 * goes from the copy into the `up` queue, the room hears it, and what comes back waits in `down`
 * until the copy receives it. Documents may differ until the queues are empty and no change is
 * pending, so they are compared only after that.
 */
import { expect, test } from 'vitest'
import { encodeClientChange } from '../../shared/cloud/room.ts'
import {
  changedItemKeys,
  MOVES_NOTHING_ON_PAGE,
  NodeTable,
  newDocumentMessage,
  previousTexts,
} from '../../shared/document/index.ts'
import { IDENTITY_MATRIX } from '../../shared/geometry/matrix.ts'
import {
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { replaceTextRange } from '../../shared/text/edit-text.ts'
import { layerNameFromText } from '../../shared/text/truncate.ts'
import {
  type Disk,
  newDisk,
  nextTurn,
  openCopy,
  type QueuedConnection,
  Room,
  SlowTime,
  seeded,
} from './fixture.ts'
import { type LinkRecord, parseLinkRecord } from './link-record.ts'

// Several people type in the same text while their programs crash, connections break and devices lose power. Afterwards
// all must have the same text.

const [LAYER, MAIN, INNER, INSTANCE] = [1, 2, 3, 4].map((localID) => ({ sessionID: 1, localID })) as GUID[]
const WORDS = 'Hello wonderful world'
const made = (guid: GUID, parent: GUID, more: NodeChange): NodeChange => ({
  guid,
  phase: 'CREATED',
  parentIndex: { guid: parent, position: '!' },
  ...more,
})
const text = { type: 'TEXT', name: WORDS, textData: { characters: WORDS } } as const
const START: Message = {
  nodeChanges: [
    made(LAYER!, FIRST_PAGE_GUID, text),
    made(MAIN!, FIRST_PAGE_GUID, { type: 'SYMBOL' }),
    made(INNER!, MAIN!, text),
    made(INSTANCE!, FIRST_PAGE_GUID, { type: 'INSTANCE', symbolData: { symbolID: MAIN } }),
  ],
}

/**
 * Returns the two texts that the users edit: the text of a layer, and the text that an instance shows instead of its
 * component's text.
 */
const textsOf = (table: NodeTable): NodeChange[] => [
  table.get(LAYER!)!,
  table.get(INSTANCE!)!.symbolData!.symbolOverrides?.[0] ?? text,
]

/** Returns the change that an editor would send to the store when a user types. */
function typed(table: NodeTable, isLayer: boolean, from: number, to: number, letters: string): Message {
  // Until an instance has an override, `textsOf` returns the initial `text` for it, so the first
  // edit starts from the words that the instance shows.
  const [layer, shown] = textsOf(table) as [NodeChange, NodeChange]
  const textData = replaceTextRange((isLayer ? layer : shown).textData!, from, to, letters)
  const name = layerNameFromText(textData.characters!)
  if (isLayer) {
    const texts = previousTexts('textData', layer.textData, [''])
    return {
      nodeChanges: [{ guid: LAYER, textData, name }],
      itemChanges: [{ guid: LAYER, field: 'textData', keys: [''], texts }],
    }
  }
  // An instance keeps its text as an override inside `symbolData`, so the change contains the
  // whole `symbolData`, and `keys` names the parts of it that differ. The override belongs to the
  // layer INNER, whose ID 1:3 is part of the key below.
  const { symbolData } = table.get(INSTANCE!)!
  const symbolOverrides = [{ guidPath: { guids: [INNER!] }, textData, name }]
  const after = { ...symbolData, symbolOverrides }
  const keys = changedItemKeys('symbolData', symbolData, after)!
  const texts = [{ key: 'symbolOverrides#1:3~#textData', data: shown.textData! }]
  return {
    nodeChanges: [{ guid: INSTANCE, symbolData: after }],
    itemChanges: [{ guid: INSTANCE, field: 'symbolData', keys, texts }],
  }
}

/**
 * One user's device. `disk` is what the running program works with, while `#saved` and `#safe`
 * tell how much of it would survive if the program ended now. `copy` is replaced at each start and
 * `road` at each connection, so callers must read them anew each time.
 */
class Person {
  disk = newDisk('file-1234567890', 'a'.repeat(24))
  copy!: ReturnType<typeof openCopy>
  road: QueuedConnection | null = null
  /** The link's record as it was last saved to disk. */
  #saved: LinkRecord
  /** Number of journal entries that would survive a power cut. */
  #safe = 1

  constructor(readonly room: Room) {
    // The common document is entry 1 and not the user's own. Since `acked` is 1 too, the entry
    // counts as settled and isn't waiting to be sent.
    this.disk.journal.push({ seq: 1, isOwn: false, message: encodeMessage(START), batchSeq: 0 })
    this.disk.table.apply(START)
    this.disk.record.acked = 1
    this.#saved = structuredClone(this.disk.record)
    this.#open()
  }

  #open() {
    // The callbacks keep the disk that this run started with. After a `kill`, `this.disk` is
    // another object, by which `save` notices that a request comes from a program that has ended.
    const { disk, room } = this
    this.copy = openCopy(disk, {
      time: new SlowTime(),
      address: () => 'ws://room',
      // Only urgent saves are carried out at once. Otherwise the disk is written just when a test
      // calls `save`, so a crash can find a record that is older than the journal.
      save: async (isUrgent) => {
        if (isUrgent) await this.save(disk)
      },
      connect: (_, events) => {
        const road: QueuedConnection = { events, up: [], down: [], sessionID: 0 }
        // From here on, `up()` and `down()` use the new queues. What is left in the old ones is
        // never delivered, as when a connection breaks.
        this.road = road
        setTimeout(() => events.open())
        return { send: (data) => road.up.push(data), close: () => room.roads.delete(road) }
      },
    })
    this.copy.link.start()
  }

  async save(disk = this.disk) {
    // Takes the state before the wait, since changes made while the disk is writing aren't part of
    // this save.
    const kept = structuredClone(disk.record)
    const { length } = disk.journal
    for (let i = 0; i < 5; i++) await Promise.resolve()
    // The program ended during the write, so its state must not replace that of the new run.
    if (disk !== this.disk) return
    this.#saved = kept
    this.#safe = Math.max(this.#safe, length)
  }

  /**
   * Ends the program and starts it again. Messages in transit are lost. `share` is the part of the latest journal
   * entries that reached the disk, from 0 to 1.
   */
  kill(share: number) {
    const { journal: old } = this.disk
    // Entries up to `#safe` stay, and the given share of the later ones. With 10 entries, 4 of
    // them safe, and a share of 0.5, 4 + 3 = 7 remain.
    const journal = old.slice(0, this.#safe + Math.round((old.length - this.#safe) * share))
    const table = NodeTable.fromMessage(newDocumentMessage())
    // The table is rebuilt from the surviving entries, so it can't contain a change that the
    // journal has lost.
    for (const { message } of journal) table.apply(decodeMessage(message))
    this.disk = { record: structuredClone(this.#saved), journal, table } satisfies Disk
    // Must come before `#open`, which overwrites `this.copy`. Afterwards the old link couldn't be
    // reached any more and would go on working beside the new one.
    this.copy.link.stop()
    this.#open()
  }

  up() {
    const data = this.road!.up.shift()
    if (data !== undefined) this.room.hear(this.road!, data)
  }

  down() {
    const data = this.road!.down.shift()
    if (data !== undefined) this.road!.events.message(data)
  }

  get isBusy(): boolean {
    // Empty queues aren't enough, because a change may still wait to be sent or acknowledged.
    const { up, down } = this.road!
    return up.length > 0 || down.length > 0 || this.copy.link.pendingCount > 0
  }
}

/** Passes messages on until all users have received all changes. */
async function settle(people: readonly Person[]) {
  // The rounds are limited so that a run that never comes to rest ends too. Its texts are then
  // compared as they are.
  for (let round = 0; round < 2000 && people.some(({ isBusy }) => isBusy); round++) {
    for (const person of people) {
      person.up()
      person.down()
    }
    await nextTurn()
  }
}

async function tableAfter(seed: number): Promise<NodeTable[]> {
  const random = seeded(seed)
  const below = (count: number) => Math.floor(random() * count)
  const room = new Room()
  // Even seeds have two users, odd seeds three.
  const people = Array.from({ length: 2 + (seed % 2) }, () => new Person(room))
  await nextTurn()
  let away: Person | null = null
  for (let step = 0; step < 160; step++) {
    const person = people[below(people.length)]!
    const [what, isLayer, place, share] = [random(), random() < 0.6, random(), random()]
    // One user at a time can be cut off: no messages pass in either direction, but typing, saving
    // and crashing go on. If somebody is away, the next hit brings that user back, whoever
    // `person` is.
    if (random() < 0.04) away = away ? null : person
    // About 20% of the steps type, 30% pass a message to the room, 42% pass messages to a user, 3%
    // save, 3% end the program and 2% call `rehello`.
    if (what < 0.2) {
      const letters = 'abcdefghij'.slice(0, 1 + below(share < 0.2 ? 9 : 2))
      // The change is computed inside the function, so that its positions fit the text at the time
      // when the function runs.
      void person.copy.edit(() => {
        const words = textsOf(person.disk.table)[isLayer ? 0 : 1]!.textData!.characters!
        const { length } = words
        // Adding 1 makes the end of the text a possible position. With 21 characters and a `place`
        // of 0.99, this is 21.
        const from = Math.floor(place * (length + 1))
        // sometimes half of the text is replaced
        const to =
          share < 0.7 ? from : Math.min(length, from + Math.ceil(length * (share < 0.75 ? 0.5 : 0.1)))
        // Replacing letters by the same letters would change nothing, so they are inserted in
        // front instead.
        const isSame = words.slice(from, to) === letters
        return typed(person.disk.table, isLayer, from, isSame ? from : to, letters)
      })
    } else if (what < 0.5) person !== away && person.up()
    else if (what < 0.92) {
      // a busy program receives several messages at once
      for (let i = share < 0.4 ? below(12) : 0; i >= 0; i--) person !== away && person.down()
    } else if (what < 0.95) void person.save()
    else if (what < 0.98) person.kill(place < 0.7 ? 1 : share)
    else person.copy.link.rehello()
    // sometimes the next step follows before the program has finished its work
    if (random() < 0.7) await nextTurn()
    else for (let i = below(12); i > 0; i--) await Promise.resolve()
  }
  await settle(people)
  // Someone who joins now knows only the start and the room's changes in their order. Comparing
  // this table with the others shows whether the room has received everything that the users see.
  const newcomer = NodeTable.fromMessage(newDocumentMessage())
  for (const message of [START, ...room.frames.map(({ message }) => decodeMessage(message))])
    newcomer.apply(message)
  return [newcomer, ...people.map(({ disk }) => disk.table)]
}

/** Numbers of the random runs. `MIRELO_SEEDS=1000` plays 1000 of them. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 12) }, (_, i) => i)

test('people whose programs end while they type in the same text have the same text afterwards', async () => {
  // Seeds are collected instead of stopping at the first difference, so that a failure lists each
  // run that has to be repeated.
  const different: number[] = []
  const misnamed: number[] = []
  for (const seed of SEEDS) {
    const texts = (await tableAfter(seed)).map((table) =>
      textsOf(table).map(({ name, textData }) => ({ name, words: textData!.characters! })),
    )
    if (new Set(texts.map((each) => JSON.stringify(each))).size > 1) different.push(seed)
    // A layer is named after the beginning of its text. Long texts aren't checked, since a user may have renamed the
    // layer without having the latest beginning.
    const isMisnamed = ({ name, words }: { name?: string; words: string }) =>
      words && words.length < 40 && name !== layerNameFromText(words)
    if (texts.flat().some(isMisnamed)) misnamed.push(seed)
  }
  expect({ different, misnamed }).toEqual({ different: [], misnamed: [] })
}, 2_000_000)

/** Connects two people who have the same text, with functions that type in it, pass messages on and read it. */
async function twoPeople() {
  const room = new Room()
  const people = [new Person(room), new Person(room)] as const
  // Gives both links enough turns to exchange their first messages with the room, so that tests
  // begin with connected users.
  for (let i = 0; i < 5; i++) {
    await nextTurn()
    for (const person of people) {
      person.up()
      person.down()
    }
  }
  const type = (person: Person, from: number, to: number, letters: string) =>
    person.copy.edit(() => typed(person.disk.table, true, from, to, letters))
  const send = (person: Person) => {
    while (person.road!.up.length > 0) person.up()
  }
  const hear = (person: Person) => {
    while (person.road!.down.length > 0) person.down()
  }
  const read = () => people.map(({ disk }) => textsOf(disk.table)[0]!.textData!.characters)
  return { people, type, send, hear, read }
}

test('a program that ends after it read along still tells its own characters from others', async () => {
  const { people, type, send, hear, read } = await twoPeople()
  const [writer, reader] = people
  for (let i = 0; i < 20; i++) await type(writer, i, i, 'a')
  send(writer)
  hear(reader)
  await nextTurn()
  // The `x` stays in the reader's queue until `settle`, so the writer goes on typing at positions
  // of a text without it.
  await type(reader, 0, 0, 'x')
  for (let i = 0; i < 2; i++) {
    await type(writer, 20, 20, 'b')
    send(writer)
    hear(reader)
    await nextTurn()
    // The whole journal survives, but the record is the one saved last and may be older.
    if (i === 0) reader.kill(1)
    await nextTurn()
  }
  await settle(people)
  expect(read()).toEqual(Array(2).fill(`x${'a'.repeat(20)}bb${WORDS}`))
})

test('a text for which many changes were combined is corrected although the connection breaks', async () => {
  const { people, type, send, hear, read } = await twoPeople()
  const [colleague, typist] = people
  await type(colleague, 2, 2, '-')
  send(colleague)
  // taken together, this changes nothing in the word that the colleague changed
  await type(typist, 0, 5, '')
  for (const [at, letter] of [...'Hello'].entries()) await type(typist, at, at, letter)
  // With the deletion and the five letters, 21 changes are now pending. The word is complete
  // again, so the text ends at index 21 as before. The colleague's hyphen isn't known here yet.
  for (let i = 0; i < 15; i++) await type(typist, WORDS.length + i, WORDS.length + i, '!')
  hear(typist)
  await nextTurn()
  send(typist)
  hear(typist)
  // Waits in microtasks only, so that `rehello` follows directly on the acknowledgement, before
  // any timer can run.
  for (let i = 0; i < 5000 && typist.copy.link.pendingCount > 0; i++) await Promise.resolve()
  typist.copy.link.rehello()
  await nextTurn()
  await settle(people)
  const [characters, other] = read()
  expect(other).toBe(characters)
})

test('a layer that was wrapped in a frame is where a colleague moved it, even after a restart', async () => {
  const place = (x: number, y: number) => ({ transform: { ...IDENTITY_MATRIX, m02: x, m12: y } })
  const size = { x: 500, y: 500 }
  const [FRAME, SHAPE, NEW] = [
    { sessionID: 1, localID: 1 },
    { sessionID: 1, localID: 2 },
    { sessionID: 2, localID: 1 },
  ] as const
  // On the page, the shape is at 800 + 10 = 810 and 0 + 10 = 10. Both the user's new frame and the
  // colleague's change below keep it there.
  const start: Message = {
    nodeChanges: [
      made(FRAME, FIRST_PAGE_GUID, { type: 'FRAME', size, ...place(800, 0) }),
      made(SHAPE, FRAME, { type: 'ROUNDED_RECTANGLE', size: { x: 50, y: 50 }, ...place(10, 10) }),
    ],
  }
  const room = new Room()
  let disk = newDisk('file-1234567890', 'a'.repeat(24))
  disk.journal.push({ seq: 1, isOwn: false, message: encodeMessage(start), batchSeq: 0 })
  disk.table.apply(start)
  disk.record.acked = 1
  let road!: QueuedConnection
  const open = () => {
    const connect: Parameters<typeof openCopy>[1]['connect'] = (_, events) => {
      road = { events, up: [], down: [], sessionID: 0 }
      queueMicrotask(() => events.open())
      // `road` is overwritten by the next connection. With its own constant, an old link can't
      // send into the new queue.
      const own = road
      return { send: (data) => own.up.push(data), close: () => room.roads.delete(own) }
    }
    const copy = openCopy(disk, { time: new SlowTime(), address: () => 'ws://room', connect })
    copy.link.start()
    return copy
  }
  // Passes messages on until the queues are empty. With `isUpToo` false, the user's own changes
  // are held back, and only those of others arrive.
  const pass = async (isUpToo = true) => {
    for (await nextTurn(); road.down.length > 0 || (isUpToo && road.up.length > 0); await nextTurn()) {
      if (isUpToo && road.up.length > 0) room.hear(road, road.up.shift()!)
      if (road.down.length > 0) road.events.message(road.down.shift()!)
    }
  }
  const colleague = { sessionID: 99 } as QueuedConnection
  const theirs = (batch: number, message: Message) =>
    room.hear(colleague, encodeClientChange({ batch, message: encodeMessage(message) }))
  const inside = (guid: GUID) => ({ parentIndex: { guid, position: '!' } })

  const copy = open()
  await pass()
  const framing = [made(NEW, FIRST_PAGE_GUID, { type: 'FRAME', size, ...place(810, 10) })]
  await copy.edit({
    ackID: MOVES_NOTHING_ON_PAGE,
    nodeChanges: [...framing, { guid: SHAPE, ...inside(NEW), ...place(0, 0) }],
  })
  const taken = { guid: SHAPE, ...inside(FIRST_PAGE_GUID), ...place(810, 10) }
  theirs(1, { ackID: MOVES_NOTHING_ON_PAGE, nodeChanges: [{ guid: FRAME, phase: 'REMOVED' }, taken] })
  await pass(false)
  copy.link.stop()
  // The record goes through JSON as it would in a file, so the second run knows only what survives
  // that. Journal and table are kept in full.
  disk = { ...disk, record: parseLinkRecord(JSON.parse(JSON.stringify(disk.record)), String)! }
  open()
  theirs(2, { nodeChanges: [{ guid: SHAPE, ...place(832, -40) }] })
  await pass()
  // The colleague's position is relative to the page, but the shape is now in the new frame at
  // (810, 10). Hence 832 - 810 = 22 and -40 - 10 = -50.
  expect(disk.table.get(SHAPE)).toMatchObject({ parentIndex: { guid: NEW }, ...place(22, -50) })
})
