import { expect, test } from 'vitest'
import { diffTables, NodeTable, newDocumentMessage } from '../../shared/document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  guidKey,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { replaceText } from '../../shared/text/text-data.ts'
import { type Disk, idle, newDisk, openCopy, type Road, Room, SlowTime, seeded } from './fixture.ts'

// People change, move, delete and bring back the same few layers, now and then without a connection.

const id = (localID: number): GUID => ({ sessionID: 1, localID })
const made = (localID: number, parent: GUID, more: NodeChange): NodeChange => ({
  guid: id(localID),
  phase: 'CREATED',
  parentIndex: { guid: parent, position: '!' },
  ...more,
})
const START: Message = {
  nodeChanges: [1, 2, 3].flatMap((n) => [
    made(n, FIRST_PAGE_GUID, { type: 'FRAME' }),
    made(n + 3, id(n), { type: 'TEXT', textData: { characters: 'start wonderful end' } }),
    made(n + 6, id(n), { type: 'RECTANGLE' }),
  ]),
}
/** Each person has one that nobody else changes. */
const FIELDS = ['strokeWeight', 'cornerRadius', 'miterLimit'] as const

let pages = 100

class Person {
  disk = newDisk('file-1234567890', 'a'.repeat(24))
  copy!: ReturnType<typeof openCopy>
  road!: Road
  isAway = false
  #page = 0

  constructor(readonly room: Room) {
    this.disk.journal.push({ seq: 1, isOwn: false, message: encodeMessage(START), batchSeq: 0 })
    this.disk.table.apply(START)
    this.disk.record.acked = 1
    this.#open()
  }

  #open() {
    this.#page = ++pages
    this.copy = openCopy(this.disk, {
      time: new SlowTime(),
      address: () => 'ws://room',
      connect: (_, events) => {
        const road: Road = { events, up: [], down: [], sessionID: 0 }
        this.road = road
        setTimeout(() => events.open())
        return { send: (data) => road.up.push(data), close: () => this.room.roads.delete(road) }
      },
    })
    this.copy.link.start()
  }

  startAgain() {
    const table = NodeTable.fromMessage(newDocumentMessage())
    for (const { message } of this.disk.journal) table.apply(decodeMessage(message))
    const { record, journal } = this.disk
    this.disk = { record: structuredClone(record), journal: [...journal], table } satisfies Disk
    this.copy.link.stop()
    this.#open()
  }

  write(...changes: (() => Message)[]) {
    const sessionID = this.#page
    return this.copy.edit(...changes.map((make) => () => ({ sessionID, ...make() })))
  }

  get layers(): NodeChange[] {
    return [...this.disk.table.nodes.values()].filter(({ guid }) => guid!.sessionID === 1)
  }

  below(top: NodeChange): NodeChange[] {
    const found = new Set([top])
    for (const { guid } of found)
      for (const each of this.layers) if (guidKey(each.parentIndex!.guid) === guidKey(guid!)) found.add(each)
    return [...found]
  }

  pass() {
    const [up, down] = [this.road.up.shift(), this.road.down.shift()]
    if (up !== undefined) this.room.hear(this.road, up)
    if (down !== undefined) this.road.events.message(down)
  }

  get isBusy(): boolean {
    const { up, down } = this.road
    return up.length > 0 || down.length > 0 || this.copy.link.pendingCount > 0
  }
}

/** What is wrong in the end, in words. */
async function faultsAfter(seed: number): Promise<string[]> {
  const random = seeded(seed)
  const below = (count: number) => Math.floor(random() * count)
  const room = new Room()
  const people = Array.from({ length: 2 + (seed % 2) }, () => new Person(room))
  await idle()
  /** By layer, what each person set last in their own field, and the letters typed. */
  const last = new Map<string, number>()
  const typed = new Map<string, string>()
  let count = 0
  // a letter may come twice where two bring its text back at the same moment
  const isTyping = seed % 4 < 2

  const edit = (person: Person, index: number) => {
    const [what, which, where] = [random(), random(), random()]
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
      const at = Math.floor(where * (data!.characters!.length + 1))
      return {
        nodeChanges: [{ guid, textData: replaceText(data!, at, at, letter) }],
        itemChanges: [{ guid, field: 'textData', keys: [''], texts: [{ key: '', data: data! }] }],
      }
    }
    const move = (): Message => {
      const [layer, parent] = [one(person.layers)!, one(kind('FRAME'), where)]
      if (!parent || person.below(layer).includes(parent)) return {}
      const position = String.fromCharCode(33 + (++count % 80))
      return { nodeChanges: [{ guid: layer.guid, parentIndex: { guid: parent.guid!, position } }] }
    }
    if (what < 0.5 || (isTyping && index > 0 && what > 0.75)) return person.write(set)
    if (what < 0.65) return person.write(isTyping ? type : set)
    if (what < 0.75) return person.write(move)
    let gone: NodeChange[] = []
    const remove = (): Message => {
      gone = person.below(one(person.layers)!)
      return { nodeChanges: gone.toReversed().map(({ guid }) => ({ guid, phase: 'REMOVED' })) }
    }
    return person.write(remove, () => ({ nodeChanges: gone.map((each) => ({ ...each, phase: 'CREATED' })) }))
  }

  for (let step = 0; step < 60; step++) {
    const index = below(people.length)
    const person = people[index]!
    if (random() < 0.15) person.isAway = !person.isAway
    if (random() < 0.9) void edit(person, index)
    else {
      await idle()
      person.startAgain()
    }
    for (let i = below(12); i > 0; i--) {
      for (const each of people) if (!each.isAway) each.pass()
      await idle()
    }
  }
  for (let round = 0; round < 2000 && people.some(({ isBusy }) => isBusy); round++) {
    for (const each of people) each.pass()
    await idle()
  }

  const faults: string[] = []
  if (people.some(({ isBusy }) => isBusy)) faults.push('they never come to an end')
  const newcomer = NodeTable.fromMessage(newDocumentMessage())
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
    for (const field of FIELDS)
      if (layer?.[field] !== last.get(`${key} ${field}`)) faults.push(`${key} has an old ${field}`)
    for (const letter of typed.get(key) ?? [])
      if (layer?.textData?.characters?.split(letter).length !== 2)
        faults.push(`${key} lacks or doubles a letter`)
  }
  return faults
}

/** MIRELO_SEEDS=1000 tries so many. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 12) }, (_, i) => i)

test('what people did last to layers that are deleted and brought back stands in all copies', async () => {
  const found: Record<number, string[]> = {}
  for (const seed of SEEDS) {
    const faults = await faultsAfter(seed)
    if (faults.length > 0) found[seed] = faults
  }
  expect(found).toEqual({})
}, 2_000_000)
