/*
 * Plays people who edit one shared document through an in-memory room and checks the document they
 * end up with. An edit goes from a `Person` through its copy's link into the `up` queue of its
 * road, `pass` hands it to the room, and what the room sends back waits in `down` for another
 * `pass`. Since nothing is delivered without `pass`, the tests decide how edits and deliveries
 * interleave, in the random runs by a seed. `settle` then empties the queues, which has to happen
 * before the copies are compared.
 */
import { expect, test } from 'vitest'
import { HEARTBEAT_TEXT } from '../../shared/cloud/room.ts'
import {
  diffTables,
  MOVES_NOTHING_ON_PAGE,
  NodeTable,
  newDocumentMessage,
} from '../../shared/document/index.ts'
import {
  IDENTITY_MATRIX,
  invert,
  type Matrix,
  multiply,
  rotation,
  translation,
} from '../../shared/geometry/matrix.ts'
import {
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  guidKey,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { replaceTextRange } from '../../shared/text/edit-text.ts'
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

// Two or three simulated people randomly change, move, delete and restore the same few layers, sometimes offline. In
// the end all of them must have the same document.

const id = (localID: number): GUID => ({ sessionID: 1, localID })
/**
 * `more` is spread last, so it can replace the default position as well as add fields.
 */
const made = (localID: number, parent: GUID, more: NodeChange): NodeChange => ({
  guid: id(localID),
  phase: 'CREATED',
  parentIndex: { guid: parent, position: '!' },
  ...more,
})
/**
 * Frame n holds text n + 3 and rectangle n + 6, so frame 2 holds layers 5 and 8.
 */
const START: Message = {
  nodeChanges: [1, 2, 3].flatMap((n) => [
    made(n, FIRST_PAGE_GUID, { type: 'FRAME' }),
    made(n + 3, id(n), { type: 'TEXT', textData: { characters: 'start wonderful end' } }),
    made(n + 6, id(n), { type: 'RECTANGLE' }),
  ]),
}
/**
 * Fields to which the people assign numbers. Each person changes only one of them, so that the expected value is known.
 */
const FIELDS = ['strokeWeight', 'cornerRadius', 'miterLimit'] as const

/**
 * Each opened page takes the next number as its session ID. The first is 101, so none equals the
 * session ID 1 in the GUIDs of the test's layers.
 */
let pages = 100

/**
 * One participant with a disk of their own. `startAgain` carries the disk's record and journal
 * over to a new copy, while the road and a drag in progress are lost.
 */
class Person {
  disk = newDisk('file-1234567890', 'a'.repeat(24))
  copy!: ReturnType<typeof openCopy>
  /**
   * Set when the link calls `connect`, and replaced on each new connection. The tests wait a turn
   * after creating people, because `pass` and `isBusy` need it.
   */
  road!: QueuedConnection
  /**
   * While this is true, the random runs don't call `pass` for this person, so messages pile up in
   * both queues. `settle` ignores it and thereby brings everybody back.
   */
  isAway = false
  #page = 0
  /** During a drag: the document as the page showed it when the drag began, and the number of journal entries then. */
  #held: { table: NodeTable; seen: number } | null = null

  constructor(
    readonly room: Room,
    start = START,
  ) {
    // The start content is entered as a change of somebody else that is already acknowledged. It
    // therefore never passes through the room, but `startAgain` can still rebuild the table from
    // the journal alone.
    this.disk.journal.push({ seq: 1, isOwn: false, message: encodeMessage(start), batchSeq: 0 })
    this.disk.table.apply(start)
    this.disk.record.acked = 1
    this.#open()
  }

  #open() {
    this.#page = ++pages
    this.copy = openCopy(this.disk, {
      time: new SlowTime(),
      address: () => 'ws://room',
      // A new connection begins with empty queues. Messages left in the queues of the previous
      // road are no longer delivered, so the link has to cope with their loss.
      connect: (_, events) => {
        const road: QueuedConnection = { events, up: [], down: [], sessionID: 0 }
        this.road = road
        // Delayed so that `connect` has returned the socket before the link hears that it is open.
        setTimeout(() => events.open())
        // heartbeats aren't queued, because the test decides when each queued message is delivered
        const send = (data: string | Uint8Array) => void (data !== HEARTBEAT_TEXT && road.up.push(data))
        return { send, close: () => this.room.roads.delete(road) }
      },
    })
    this.copy.link.start()
  }

  /**
   * Simulates closing and reopening the app. The table is replayed from the journal onto a new
   * document, so a change that hadn't reached the journal is gone.
   */
  startAgain() {
    const table = NodeTable.fromMessage(newDocumentMessage())
    for (const { message } of this.disk.journal) table.apply(decodeMessage(message))
    const { record, journal } = this.disk
    // The record and the journal array are copied, so that work the old copy still finishes can't
    // alter what the new one starts from.
    this.disk = { record: structuredClone(record), journal: [...journal], table } satisfies Disk
    this.copy.link.stop()
    this.#held = null
    this.#open()
  }

  /**
   * Takes functions instead of messages, because a change may depend on what an earlier one found.
   * Restoring layers, for example, needs the list that the removal before it has filled.
   */
  write(...changes: (() => Message)[]) {
    // Read now and not inside `now`, so that a change keeps the session of the page that made it
    // even if the person restarts before it is built.
    const sessionID = this.#page
    const now = (make: () => Message) => {
      // A drag may be in progress when the copy asks for the change. Hiding it for the moment
      // makes `table` return the current document instead of the drag's snapshot.
      const held = this.#held
      this.#held = null
      const change = { sessionID, ...make() }
      this.#held = held
      return change
    }
    return this.copy.edit(...changes.map((make) => () => now(make)))
  }

  /** Starts a drag. Until it ends, the person's page doesn't show changes of others. */
  async hold() {
    // let the person's own earlier changes reach the journal first, since the page has them
    await nextTurn()
    // A second call during a drag keeps the first snapshot. The table is cloned because the one on
    // the disk goes on changing as messages arrive.
    this.#held ??= { table: this.disk.table.clone(), seen: this.disk.journal.length }
  }

  /**
   * Ends the drag with a change to the document as the page showed it. Without a drag, the change applies to the
   * current document.
   */
  async letGo(make: () => Message) {
    if (!this.#held) return this.write(make)
    const { seen } = this.#held
    // Built while `#held` is still set, so that `make` reads the snapshot through `table`. The
    // drag ends before the `await`, so edits that start meanwhile already see the current
    // document.
    const change = { sessionID: this.#page, ...make() }
    this.#held = null
    await this.copy.editLate(seen, change)
  }

  /**
   * `layers` and `below` read the document through this, so during a drag they too see the
   * snapshot.
   */
  get table(): NodeTable {
    return this.#held?.table ?? this.disk.table
  }

  /** The test's layers that the person's page shows. */
  get layers(): NodeChange[] {
    // two frames may contain each other until the later move is undone
    const isShown = ({ parentIndex, type }: NodeChange, depth = 0): boolean => {
      // Climbs from parent to parent until it reaches the document. A missing parent hides the
      // layer. A chain without a loop has fewer steps than the table has nodes, so the depth limit
      // only ends chains that run in a circle.
      const parent = parentIndex && this.table.get(parentIndex.guid)
      return type === 'DOCUMENT' || (!!parent && depth < this.table.size && isShown(parent, depth + 1))
    }
    return [...this.table.nodes.values()].filter((each) => each.guid!.sessionID === 1 && isShown(each))
  }

  /**
   * Returns the layer itself and everything inside it, with parents before their children. Callers
   * rely on this order for deleting and restoring, and on `top` being included to refuse moving a
   * frame into itself.
   */
  below(top: NodeChange): NodeChange[] {
    const found = new Set([top])
    // Iterating over a set also visits entries added during the loop, so this one loop reaches all
    // levels.
    for (const { guid } of found)
      for (const each of this.layers) if (guidKey(each.parentIndex!.guid) === guidKey(guid!)) found.add(each)
    return [...found]
  }

  /**
   * Takes at most one message from each queue. Both are taken before either is handled, so an
   * answer that the room queues at once waits for a later call.
   */
  pass() {
    const [up, down] = [this.road.up.shift(), this.road.down.shift()]
    if (up !== undefined) this.room.hear(this.road, up)
    if (down !== undefined) this.road.events.message(down)
  }

  /**
   * Empty queues aren't enough, since the link may still count changes as pending.
   */
  get isBusy(): boolean {
    const { up, down } = this.road
    return up.length > 0 || down.length > 0 || this.copy.link.pendingCount > 0
  }
}

/** Plays one random run and returns a description of each fault in its result. */
async function faultsAfter(seed: number): Promise<string[]> {
  // The seed determines the choices of the run. Even seeds have two people and odd ones three, so
  // seed 51 has three.
  const random = seeded(seed)
  const below = (count: number) => Math.floor(random() * count)
  const room = new Room()
  const people = Array.from({ length: 2 + (seed % 2) }, () => new Person(room))
  await nextTurn()
  /** The last number that was assigned to each field of each layer. */
  const last = new Map<string, number>()
  /** The letters that were typed into each text, by layer. */
  const typed = new Map<string, string>()
  // Rises with each use, so no two assigned numbers or typed letters of a run are the same and a
  // wrong value can't pass for the expected one.
  let count = 0
  // In runs with typing, only the first person deletes layers. If two people restored a text at the same moment, a
  // letter could be doubled.
  const isTyping = seed % 4 < 2

  const edit = (person: Person, index: number) => {
    // Drawn at once and not inside the functions below. Those run when the copy gets to them, and
    // drawing there would make the random sequence depend on that moment.
    const [what, which, where] = [random(), random(), random()]
    // Turns a share from 0 up to but excluding 1 into an entry: 0.5 of three entries gives index
    // 1. An empty list gives undefined.
    const one = <T>(list: T[], share = which) => list[Math.floor(share * list.length)]
    const kind = (wanted: string) => person.layers.filter(({ type }) => type === wanted)
    const set = (): Message => {
      const { guid } = one(person.layers)!
      last.set(`${guidKey(guid!)} ${FIELDS[index]}`, ++count)
      return { nodeChanges: [{ guid, [FIELDS[index]!]: count }] }
    }
    const type = (): Message => {
      const layer = one(kind('TEXT'))
      if (!layer) return {}
      const { guid, textData: data } = layer
      const letter = String.fromCharCode(0x4e00 + ++count)
      typed.set(guidKey(guid!), (typed.get(guidKey(guid!)) ?? '') + letter)
      // The 1 is added so that a letter can also land at the very end. The start text has 19
      // characters, so `where` = 0.5 gives 10 and 0.99 gives 19, behind the last one.
      const at = Math.floor(where * (data!.characters!.length + 1))
      return {
        nodeChanges: [{ guid, textData: replaceTextRange(data!, at, at, letter) }],
        itemChanges: [{ guid, field: 'textData', keys: [''], texts: [{ key: '', data: data! }] }],
      }
    }
    const move = (): Message => {
      const [layer, parent] = [one(person.layers)!, one(kind('FRAME'), where)]
      // Refuses a loop only as far as this person's page shows it. Two people can still put two
      // frames into each other at the same time.
      if (!parent || person.below(layer).includes(parent)) return {}
      // Gives one of 80 characters, from '!' to 'p'. They repeat, for example at counts 5 and 85,
      // so siblings may share a position.
      const position = String.fromCharCode(33 + (++count % 80))
      return { nodeChanges: [{ guid: layer.guid, parentIndex: { guid: parent.guid!, position } }] }
    }
    // Half of the edits assign a number, 15% type if the run has typing, 10% move a layer and the
    // remaining quarter deletes and restores.
    if (what < 0.5 || (isTyping && index > 0 && what > 0.75)) return person.letGo(set)
    if (what < 0.65) return person.letGo(isTyping ? type : set)
    if (what < 0.75) return person.letGo(move)
    // End a drag first, since the page must have the latest changes before it can delete and restore layers.
    void person.letGo(() => ({}))
    let gone: NodeChange[] = []
    const remove = (): Message => {
      gone = person.below(one(person.layers)!)
      // Reversed so that children are removed before the frame that holds them.
      return { nodeChanges: gone.toReversed().map(({ guid }) => ({ guid, phase: 'REMOVED' })) }
    }
    // The restored layers carry all fields as this person had them, possibly outdated. The final
    // check demands that newer numbers from others survive this.
    return person.write(remove, () => ({ nodeChanges: gone.map((each) => ({ ...each, phase: 'CREATED' })) }))
  }

  for (let step = 0; step < 60; step++) {
    const index = below(people.length)
    const person = people[index]!
    if (random() < 0.15) person.isAway = !person.isAway
    // A tenth of the steps begins a drag, 81% edit and 9% restart. Edits aren't awaited, so they
    // overlap with deliveries and with each other.
    if (random() < 0.1) await person.hold()
    else if (random() < 0.9) void edit(person, index)
    else {
      // Gives edits begun earlier a turn to reach the journal, because `last` and `typed` may
      // already count on them.
      await nextTurn()
      person.startAgain()
    }
    // Up to 11 rounds of delivery. With none, the next edit is made before anybody has heard of
    // this one.
    for (let i = below(12); i > 0; i--) {
      for (const each of people) if (!each.isAway) each.pass()
      await nextTurn()
    }
  }
  const faults = (await settle(people)) ? [] : ['they never come to an end']
  const newcomer = NodeTable.fromMessage(newDocumentMessage())
  // `START` has to come first, since the room's frames contain only what was sent after it.
  for (const message of [START, ...room.frames.map((frame) => decodeMessage(frame.message))])
    newcomer.apply(message)
  for (const { disk, copy } of people) {
    if (diffTables(newcomer, disk.table).nodeChanges!.length > 0) faults.push('copies differ')
    copy.link.stop()
  }
  for (const { guid } of START.nodeChanges!) {
    const key = guidKey(guid!)
    const layer = newcomer.get(key)
    if (!layer) faults.push(`${key} is gone`)
    // A field that nobody assigned is undefined on both sides, so this also notices a number that
    // appears from nowhere.
    for (const field of FIELDS)
      if (layer?.[field] !== last.get(`${key} ${field}`)) faults.push(`${key} has an old ${field}`)
    // Splitting at a letter that occurs once gives two parts. One part means that it was lost,
    // three that it was doubled.
    for (const letter of typed.get(key) ?? [])
      if (layer?.textData?.characters?.split(letter).length !== 2)
        faults.push(`${key} lacks or doubles a letter`)
  }
  return faults
}

/** Delivers all messages between the people. Returns false if they never stop sending new ones. */
async function settle(people: Person[]): Promise<boolean> {
  await nextTurn()
  // The limit turns an endless exchange into a reported fault instead of a hanging test.
  for (let round = 0; round < 2000 && people.some(({ isBusy }) => isBusy); round++) {
    for (const each of people) each.pass()
    await nextTurn()
  }
  return !people.some(({ isBusy }) => isBusy)
}

/**
 * Layers 5, 7 and 9 lie on the page, while 4, 6 and 8 lie in frames 2, 1 and 3. Layer 4 is at 4, 4
 * in a frame at 200, 40, hence at 204, 44 on the page. Layer n has index n - 1, which `back`
 * relies on.
 */
const PLACED: Message = {
  nodeChanges: [
    ...[1, 2, 3].map((n) => made(n, FIRST_PAGE_GUID, { type: 'FRAME', transform: translation(n * 100, 40) })),
    ...[4, 5, 6, 7, 8, 9].map((n) =>
      made(n, n % 2 ? FIRST_PAGE_GUID : id((n % 3) + 1), { type: 'ELLIPSE', transform: translation(n, n) }),
    ),
  ],
}

/** Returns a layer's transform relative to its page. */
function onPage(table: NodeTable, guid: GUID): Matrix {
  // Multiplies the transforms from the outermost ancestor down to the layer. A missing node or
  // transform counts as the identity.
  const { transform = IDENTITY_MATRIX, parentIndex } = table.get(guid) ?? {}
  return parentIndex ? multiply(onPage(table, parentIndex.guid!), transform) : transform
}

/**
 * Plays one random run and returns the layers that end in a wrong position. Each person moves their own shapes. All of
 * them also wrap shapes in frames, nest frames and remove them, which must not move any shape on the page.
 */
async function misplacedAfter(seed: number): Promise<string[]> {
  const random = seeded(seed)
  const below = (count: number) => Math.floor(random() * count)
  const room = new Room()
  const people = Array.from({ length: 2 + (seed % 2) }, () => new Person(room, PLACED))
  await nextTurn()
  const start = NodeTable.fromMessage(newDocumentMessage())
  start.apply(PLACED)
  // Where each layer must lie on the page in the end. Only `drop` and `draw` update it, since the
  // other edits must not move anything.
  const places = new Map(PLACED.nodeChanges!.map(({ guid }) => [guidKey(guid!), onPage(start, guid!)]))
  // Also numbers new layers. Starting at 100 keeps them apart from layers 1 to 9.
  let count = 100

  const edit = (person: Person, index: number) => {
    const [what, which, where] = [random(), random(), random()]
    const [x, y] = [below(1000), below(1000)]
    const one = <T>(list: T[], share = which) => list[Math.floor(share * list.length)]
    const frames = () => person.layers.filter(({ type }) => type === 'FRAME')
    const shapes = () => person.layers.filter(({ type }) => type !== 'FRAME')
    // Converts a place on the page into one relative to the parent. For a parent at 200, 40 and a
    // place at 286, 518, the transform is a shift by 86, 478.
    const into = (parent: GUID, place: Matrix): NodeChange => ({
      parentIndex: { guid: parent, position: String.fromCharCode(33 + (++count % 80)) },
      transform: multiply(invert(onPage(person.table, parent)), place),
    })
    const drop = (): Message => {
      // Gives each person two shapes of their own: 4 and 7 for the first, 5 and 8 for the second,
      // 6 and 9 for the third. With a single person dropping a shape, its last place is known
      // whatever the order of arrival.
      const guid = id(4 + index + 3 * Math.floor(which * 2))
      const layer = person.layers.find((each) => guidKey(each.guid!) === guidKey(guid))
      if (!layer) return {}
      const place = multiply(translation(x, y), where < 0.3 ? rotation(where * 9) : IDENTITY_MATRIX)
      places.set(guidKey(guid), place)
      // A quarter of the drops also change the parent. The others send only the transform, so they
      // say nothing about the frame the shape is in.
      const parent = what < 0.1 ? one(frames(), where)?.guid : undefined
      const { transform, parentIndex } = into(parent ?? layer.parentIndex!.guid!, place)
      return { nodeChanges: [{ guid, transform, ...(parent && { parentIndex }) }] }
    }
    const draw = (): Message => {
      const [parent, guid] = [one(frames()), id(++count)]
      if (!parent) return {}
      places.set(guidKey(guid), translation(x, y))
      const fields = into(parent.guid!, translation(x, y))
      return { nodeChanges: [{ guid, phase: 'CREATED', type: 'ELLIPSE', ...fields }] }
    }
    const wrap = (): Message => {
      const [layer, guid] = [one(shapes())!, id(++count)]
      const frame = into(layer.parentIndex!.guid!, translation(x, y))
      // Cancels the new frame's own shift. A shape at 204, 44 that gets a frame at 150, 30 is
      // placed at 54, 14 inside it.
      const inner = multiply(translation(-x, -y), onPage(person.table, layer.guid!))
      return {
        ackID: MOVES_NOTHING_ON_PAGE,
        nodeChanges: [
          { guid, phase: 'CREATED', type: 'FRAME', ...frame },
          { guid: layer.guid, parentIndex: { guid, position: '!' }, transform: inner },
        ],
      }
    }
    const unwrap = (): Message => {
      const frame = one(frames())
      if (!frame) return {}
      const children = person.layers.filter(
        (each) => guidKey(each.parentIndex!.guid!) === guidKey(frame.guid!),
      )
      const out = children.map(({ guid }) => ({
        guid,
        ...into(frame.parentIndex!.guid!, onPage(person.table, guid!)),
      }))
      // The children leave before the frame is removed. A shape that a colleague has just put into
      // it isn't among them, and it must survive as well.
      return { ackID: MOVES_NOTHING_ON_PAGE, nodeChanges: [...out, { guid: frame.guid, phase: 'REMOVED' }] }
    }
    const nest = (): Message => {
      const [layer, parent] = [one(person.layers)!, one(frames(), where)]
      if (!parent || person.below(layer).includes(parent)) return {}
      return {
        ackID: MOVES_NOTHING_ON_PAGE,
        nodeChanges: [{ guid: layer.guid, ...into(parent.guid!, onPage(person.table, layer.guid!)) }],
      }
    }
    return person.letGo(
      what < 0.4 ? drop : what < 0.5 ? draw : what < 0.65 ? wrap : what < 0.85 ? unwrap : nest,
    )
  }

  for (let step = 0; step < 60; step++) {
    const index = below(people.length)
    const person = people[index]!
    if (random() < 0.1) person.isAway = !person.isAway
    if (random() < 0.3) await person.hold()
    else void edit(person, index)
    for (let i = below(10); i > 0; i--) {
      for (const each of people) if (!each.isAway) each.pass()
      await nextTurn()
    }
  }
  const faults = (await settle(people)) ? [] : ['they never come to an end']
  const [{ disk }] = people as [Person]
  for (const { copy, ...each } of people) {
    if (diffTables(disk.table, each.disk.table).nodeChanges!.length > 0) faults.push('copies differ')
    copy.link.stop()
  }
  for (const [key, place] of places) {
    const layer = disk.table.get(key)
    if (!layer) {
      // The frames of the start may be missing, since `unwrap` removes them. No edit removes a
      // shape, so a missing one is a fault.
      if (!PLACED.nodeChanges!.some(({ guid, type }) => guidKey(guid!) === key && type === 'FRAME'))
        faults.push(`${key} is gone`)
      continue
    }
    const now = onPage(disk.table, layer.guid!)
    // Small differences are allowed, because repeated inverting and multiplying rounds. `m01` is
    // compared too, so that a lost rotation is noticed.
    const away = Math.hypot(now.m02 - place.m02, now.m12 - place.m12)
    if (away > 1 || Math.abs(now.m01 - place.m01) > 0.01) faults.push(`${key} lies ${Math.round(away)} away`)
  }
  return faults
}

test('a layer stays where it was last dropped, although two people remove its frame and one adds a new frame', async () => {
  const room = new Room()
  const people = [new Person(room, PLACED), new Person(room, PLACED)] as const
  const [ada, ben] = people
  await nextTurn()
  await settle([...people])
  const [layer, frame, around] = [id(4), id(2), id(100)]
  const onto = (place: Matrix): NodeChange => ({
    guid: layer,
    parentIndex: { guid: FIRST_PAGE_GUID, position: '7' },
    transform: place,
  })
  const takeAway = (place: Matrix): Message => ({
    ackID: MOVES_NOTHING_ON_PAGE,
    nodeChanges: [onto(place), { guid: frame, phase: 'REMOVED' }],
  })
  // Ben removes the frame and leaves the layer at 204, 44. The room hears of it before Ada does.
  await ben.write(() => takeAway(translation(204, 44)))
  await nextTurn()
  ben.pass()
  // Ada still sees the layer in the frame at 200, 40, so 602, 21 inside it is 802, 61 on the page.
  // Her second change removes the same frame and keeps that place.
  await ada.write(
    () => ({ nodeChanges: [{ guid: layer, transform: translation(602, 21) }] }),
    () => takeAway(translation(802, 61)),
  )
  // Ben wraps the layer where he still sees it: 4, 4 in a frame at 200, 40 is 204, 44. As this
  // only claims to move nothing, it must not undo Ada's drop.
  const framed = { guid: layer, parentIndex: { guid: around, position: '!' }, transform: translation(4, 4) }
  const anew = made(100, FIRST_PAGE_GUID, { type: 'FRAME', transform: translation(200, 40) })
  await ben.write(() => ({ ackID: MOVES_NOTHING_ON_PAGE, nodeChanges: [anew, framed] }))
  // Ada receives and sends more messages than Ben, as with a faster connection
  for (const each of [ada, ben, ada, ada, ada, ada]) {
    await nextTurn()
    each.pass()
  }
  expect(await settle([...people])).toBe(true)
  for (const { disk, copy } of people) {
    expect(onPage(disk.table, layer)).toMatchObject(translation(802, 61))
    copy.link.stop()
  }
})

const shape = (n: number, parent: GUID, x: number, y: number): NodeChange => ({
  guid: id(n),
  parentIndex: { guid: parent, position: '7' },
  transform: translation(x, y),
})
/**
 * Removes the layers in the given order and restores them in reverse, as they were in `PLACED`. A
 * frame therefore has to be named after its contents: `back(4, 2)` restores frame 2 before layer
 * 4.
 */
const back = (...layers: number[]): Message[] => [
  { nodeChanges: layers.map((n) => ({ guid: id(n), phase: 'REMOVED' })) },
  { nodeChanges: layers.toReversed().map((n) => PLACED.nodeChanges![n - 1]!) },
]

test.each<[string, Message, Message[], Matrix]>([
  [
    'whose frame is removed',
    { nodeChanges: [{ guid: id(4), transform: translation(86, 478) }] },
    [
      ...back(4),
      {
        ackID: MOVES_NOTHING_ON_PAGE,
        nodeChanges: [shape(4, FIRST_PAGE_GUID, 204, 44), { guid: id(2), phase: 'REMOVED' }],
      },
    ],
    translation(286, 518),
  ],
  [
    'that was moved into a frame which is removed',
    { nodeChanges: [shape(4, id(3), 352, 384)] },
    [
      ...back(4, 2),
      {
        ackID: MOVES_NOTHING_ON_PAGE,
        nodeChanges: [shape(8, FIRST_PAGE_GUID, 308, 48), { guid: id(3), phase: 'REMOVED' }],
      },
    ],
    translation(652, 424),
  ],
])(
  'a layer %s stays where a colleague dropped it, although it was deleted and restored meanwhile',
  async (_, drop, changes, place) => {
    const room = new Room()
    const people = [new Person(room, PLACED), new Person(room, PLACED)] as const
    await nextTurn()
    await settle([...people])
    // Both write before anything is delivered, so the colleague deletes, restores and unwraps
    // without knowing of the drop.
    await people[0].write(() => drop)
    await people[1].write(...changes.map((each) => () => each))
    expect(await settle([...people])).toBe(true)
    for (const { disk, copy } of people) {
      expect(onPage(disk.table, id(4))).toMatchObject(place)
      copy.link.stop()
    }
  },
)

test('if several people replace the same number in a text, the last one is kept as a whole', async () => {
  const figure = made(1, FIRST_PAGE_GUID, { type: 'TEXT', textData: { characters: 'Seats: 1,240' } })
  for (let seed = 0; seed < 20; seed++) {
    const random = seeded(seed)
    const room = new Room()
    const people = [0, 1, 2].map(() => new Person(room, { nodeChanges: [figure] }))
    await nextTurn()
    await settle(people)
    for (const [i, number] of ['1,318', `${1 + (seed % 9)},290`, '2,405'].entries()) {
      // All three start from the same text with 1,240, as no change has been delivered yet.
      // Merging letter by letter could mix their numbers.
      const data = people[i]!.table.get(id(1))!.textData!
      const typed = { guid: id(1), field: 'textData', keys: [''], texts: [{ key: '', data }] }
      const textData = { characters: `Seats: ${number}` }
      await people[i]!.write(() => ({ nodeChanges: [{ guid: id(1), textData }], itemChanges: [typed] }))
    }
    // Six random deliveries vary the order in which the room hears the three changes.
    for (let i = 0; i < 6; i++) {
      people[Math.floor(random() * 3)]!.pass()
      await nextTurn()
    }
    expect(await settle(people)).toBe(true)
    // The room's last frame decides which number all copies must show.
    const last = decodeMessage(room.frames.at(-1)!.message).nodeChanges![0]!.textData!.characters
    for (const table of people.map(({ disk }) => disk.table))
      expect(table.get(id(1))!.textData!.characters).toBe(last)
    for (const { copy } of people) copy.link.stop()
  }
})

/** Numbers of the random runs. `MIRELO_SEEDS=1000` plays 1000 of them, beginning with `MIRELO_FIRST_SEED`. */
const SEEDS = Array.from(
  { length: Number(process.env.MIRELO_SEEDS ?? 12) },
  (_, i) => i + Number(process.env.MIRELO_FIRST_SEED ?? 0),
)

test.each([
  // in this run a change was once lost that a client still had to repeat after its restart
  ['layers that are deleted and restored keep the latest changes in all copies', faultsAfter, [51]],
  // in these runs an older position of a layer once replaced the latest one
  [
    'layers stay where they were dropped, whatever frames are added or removed around them',
    misplacedAfter,
    [37, 194, 370],
  ],
] as const)(
  '%s',
  async (_, run, more) => {
    // Collects the faults by seed instead of stopping at the first, so that a failure names each
    // run to repeat. `MIRELO_SEEDS=1` with `MIRELO_FIRST_SEED=51` plays only run 51.
    const found: Record<number, string[]> = {}
    for (const seed of process.env.MIRELO_SEEDS ? SEEDS : [...SEEDS, ...more]) {
      const faults = await run(seed)
      if (faults.length > 0) found[seed] = faults
    }
    expect(found).toEqual({})
  },
  2_000_000,
)
