/*
 * Simulates several clients that edit one document at once and checks that merging leaves them
 * with equal documents and without lost edits. A client puts its changes into an outbox. A test
 * moves them into an array such as `room`, whose order stands for the service's, and the clients
 * then receive them in that order. A client's own change comes back as an acknowledgement, while
 * others' changes go through the merger, whose corrections are written like edits and so enter the
 * outbox too. Several tests compare the clients with a table that applies the ordered changes
 * without any merging. Other tests call the merger directly and check the exact entries that it
 * returns.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { RandomEditor } from '../../../cloud/testing/random-edits.ts'
import {
  ackIdForRepeat,
  changedItemKeys,
  deepEqual,
  diffTables,
  KEEPS_PAGE_POSITIONS,
  NodeTable,
  newDocumentMessage,
  previousTexts,
  REPEATS_CHANGE,
} from '../../shared/document/index.ts'
import { translation } from '../../shared/geometry/matrix.ts'
import {
  DOCUMENT_GUID,
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  guidKey,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { replaceTextRange } from '../../shared/text/edit-text.ts'
import { messagesOf } from '../batches.ts'
import { seeded } from '../cloud/fixture.ts'
import { ChangeMerger } from './merge.ts'
import { UnacknowledgedChanges } from './unacknowledged-changes.ts'

// The tests with random input replace `Math.random` by a seeded generator. Without this, a later
// test would go on with the sequence of an earlier one.
afterEach(() => vi.restoreAllMocks())

/** A change on its way to all clients through the service. */
interface Frame {
  /**
   * Compared by identity in `hear`, which decides whether a frame is an acknowledgement or a
   * change to merge. Tests that make up a colleague's change pass another `Copy` here just to be a
   * different sender.
   */
  from: Copy
  /**
   * The change's number in its sender's own journal, not its place in the service's order. All
   * parts of a change share it, and it means nothing to other clients.
   */
  seq: number
  message: Uint8Array
}

/**
 * One client's copy of a shared file: a document, its journal, and the changes that the service hasn't acknowledged.
 */
class Copy {
  /**
   * The editor in `hand` is given this same object, so it has to be changed in place and not be
   * replaced.
   */
  readonly table = NodeTable.fromMessage(newDocumentMessage())
  /**
   * An entry's number is its index plus one, both for own changes and for received ones as they
   * were merged. The message that creates the empty document isn't in here; `hear` puts it in
   * front.
   */
  readonly journal: Uint8Array[] = []
  /** Changes that haven't been sent yet. */
  readonly outbox: Frame[] = []
  /**
   * The merger holds this same object, so the two are replaced together at a restart. This field
   * also has to stand before `merge`, because initializers run in the order of the fields.
   */
  waiting = new UnacknowledgedChanges()
  merge = new ChangeMerger(this.waiting, () => {})
  /** Generates random edits. */
  readonly hand: RandomEditor
  /** How many changes this client has received. */
  heard = 0

  /**
   * The table's initializer has already run when this body starts, so the editor can be given the
   * table here.
   */
  constructor(number: number) {
    this.hand = new RandomEditor(number, this.table)
  }

  /** Makes a change, split into the given messages. */
  write(parts: Uint8Array[]) {
    // The encoded parts are decoded again, so that this table gets the values that other clients
    // will decode, including what encoding does to them.
    for (const part of parts) this.table.apply(decodeMessage(part))
    const whole = parts.flatMap((part) => decodeMessage(part).nodeChanges ?? [])
    // However many parts a change has, it gets one journal entry, with nothing but the parts' node
    // changes. `push` returns the new length, which is the entry's number: the first entry gets 1.
    const seq = this.journal.push(encodeMessage({ nodeChanges: whole }))
    this.waiting.add(seq, parts)
    // Each part travels as a frame of its own, so others' changes can come between two parts at
    // the service. The parts keep one number, which is therefore acknowledged once for each part.
    for (const message of parts) this.outbox.push({ from: this, seq, message })
  }

  /** Simulates a restart, after which only the saved state is known. */
  startAgain() {
    // Both values have to be read before the next lines replace the objects that they come from.
    // The table, the journal and the outbox stay as they are.
    const [parts, { textsToSave }] = [this.waiting.parts(), this.merge]
    this.waiting = new UnacknowledgedChanges()
    // The saved parts come as a flat list, so a change that had several parts is added by several
    // calls with the same number.
    for (const { seq, message } of parts) this.waiting.add(seq, [message])
    this.merge = new ChangeMerger(this.waiting, () => {})
    this.merge.restoreSaved(textsToSave)
  }

  /** Receives a change, and merges it unless it is this client's own. */
  async hear({ from, seq, message }: Frame) {
    // This is also the index of the next frame to receive in `room`, so the client's own frames
    // have to count as well.
    this.heard++
    // The table and the journal got this change when it was written. Applying it again could
    // overwrite what was merged since then.
    if (from === this) return void this.merge.acknowledge(seq)
    // The numbers are made to match those that `write` got from `push`, since the merger asks by
    // number for a document without certain changes.
    const frames = this.journal.map((each, i) => ({ seq: i + 1, message: each }))
    const start = encodeMessage(newDocumentMessage())
    const entries = await this.merge.mergeChange(message, async (without) =>
      messagesOf(start, frames, without),
    )
    // A correction is a new change of this client: `write` applies it, notes it as unacknowledged
    // and puts it into the outbox. Any other entry matters to this client alone, so it is applied
    // and added to the journal, but not sent. The entries are handled in the order in which the
    // merger returned them.
    for (const entry of entries)
      if (entry.kind === 'merge') this.write([entry.message])
      else {
        this.table.apply(decodeMessage(entry.message))
        this.journal.push(entry.message)
      }
  }
}

/** Whether an editor could have made this change: it must not move a layer into itself or into a deleted parent. */
function isSound(table: NodeTable, parts: Message[]): boolean {
  // The clone keeps the real table unchanged if the edit is rejected. Just the state after the
  // last part counts, so a layer may be without a parent between two parts.
  const after = table.clone()
  for (const part of parts) after.apply(part)
  // Layers that were loose before the edit are tolerated. Another client's correction may still be
  // on its way, and this edit isn't the cause.
  const before = new Set(loose(table))
  return loose(after).every((key) => before.has(key))
}

/** Returns nodes without an existing parent, or that are inside themselves. */
function loose(table: NodeTable): string[] {
  // Climbs from every node to the root `0:0`. Whatever lies inside a loose node is reported too,
  // since its path doesn't reach the root either.
  return [...table.nodes.keys()].filter((key) => {
    let at = key
    // A path without a cycle visits a node at most once, so it ends within `table.size` steps. If
    // `a` lies in `b` and `b` in `a`, the climb goes back and forth until the limit, and the check
    // after the loop reports both. For the root itself the loop doesn't run, and it isn't
    // reported.
    for (let steps = 0; steps <= table.size && at !== '0:0'; steps++) {
      const parentIndex = table.get(at)?.parentIndex
      // This covers a node without a parent as well as one whose parent isn't in the table,
      // because `get` was then asked for a key that doesn't exist.
      if (!parentIndex) return true
      at = guidKey(parentIndex.guid)
    }
    return at !== '0:0'
  })
}

// Seeds 8 and 19 once left layers without a parent.
test.each([5, 8, 19])('clients that make random edits end up with the same document (%i)', async (seed) => {
  // The spy replaces the global function, so the steps below and all other code that calls
  // `Math.random` draw from one sequence. One more or one fewer call anywhere changes the rest of
  // the run for a seed.
  const random = vi.spyOn(Math, 'random').mockImplementation(seeded(seed))
  const copies = [1, 2, 3].map((number) => new Copy(number))
  const room: Frame[] = []
  // Lets one random client do one thing. While editing, a value below 0.3 makes an edit, one from
  // 0.3 to 0.6 sends the oldest waiting frame, and a higher one receives the next frame. With 0.4
  // and an empty outbox, the client receives instead. Without editing, values below 0.3 send as
  // well.
  const step = async (editing: boolean) => {
    const copy = copies[Math.floor(random() * copies.length)]!
    const what = random()
    if (editing && what < 0.3) {
      const { sessionID } = copy.hand
      const parts = copy.hand.nextChange().map((part) => ({ ...part, sessionID }))
      // Edits that are wrong by themselves are dropped. So if the tree breaks, this comes from
      // changes that crossed on their way, which is what merging has to handle.
      if (isSound(copy.table, parts)) copy.write(parts.map((part) => encodeMessage(part)))
    } else if (what < 0.6 && copy.outbox.length > 0) room.push(copy.outbox.shift()!)
    else if (copy.heard < room.length) await copy.hear(room[copy.heard]!)
  }
  for (let i = 0; i < 1500; i++) await step(true)
  // Receiving can put corrections into an outbox, so this has to be asked anew after each step.
  // The run ends when every client has received every frame and has nothing left to send. Clients
  // that kept answering each other's corrections would never get there.
  const busy = () => copies.some(({ outbox, heard }) => outbox.length > 0 || heard < room.length)
  while (busy()) await step(false)

  // This is the document of someone who applies the service's changes in order and merges nothing.
  // If a correction had been made locally but not sent, a client would differ from it.
  const truth = NodeTable.fromMessage(newDocumentMessage())
  for (const { message } of room) truth.apply(decodeMessage(message))
  for (const copy of copies) {
    // Every frame has come back to its sender by now, so no change may still count as
    // unacknowledged.
    expect(copy.waiting.size).toBe(0)
    expect(diffTables(truth, copy.table).nodeChanges).toEqual([])
  }
  // Equal documents aren't enough, because all clients could share the same broken tree.
  expect(loose(truth)).toEqual([])
})

test('if a colleague deletes layers that were moved here, the document is read only once', async () => {
  const waiting = new UnacknowledgedChanges()
  const merge = new ChangeMerger(waiting, () => {})
  const layers = [1, 2, 3, 4].map((localID): GUID => ({ sessionID: 1, localID }))
  const into = (guid: GUID, parent: GUID): NodeChange => ({
    guid,
    parentIndex: { guid: parent, position: '!' },
  })
  const [frame, ...inside] = layers as [GUID, ...GUID[]]
  const nodeChanges = layers.map(
    (guid): NodeChange => ({
      ...into(guid, guid === frame ? FIRST_PAGE_GUID : frame),
      phase: 'CREATED',
      type: 'FRAME',
    }),
  )
  // The document as it is without the change that waits here: the three layers still lie in the
  // frame. The spy counts how often the merger asks for it.
  const read = vi.fn(async () => [newDocumentMessage(), { nodeChanges }])
  // The unacknowledged change moves the three layers out of the frame and onto the page.
  waiting.add(7, [encodeMessage({ nodeChanges: inside.map((guid) => into(guid, FIRST_PAGE_GUID)) })])
  // The deletions come as three messages on purpose. The first may read the document, and the
  // other two have to manage with what is already known.
  for (const guid of inside)
    await merge.mergeChange(encodeMessage({ nodeChanges: [{ guid, phase: 'REMOVED' }] }), read)
  expect(read).toHaveBeenCalledOnce()
})

test('acknowledged parts of a change can be overwritten by received changes', async () => {
  const waiting = new UnacknowledgedChanges()
  const merge = new ChangeMerger(waiting, () => {})
  const set = (fields: NodeChange) => encodeMessage({ nodeChanges: [{ guid: FIRST_PAGE_GUID, ...fields }] })
  // The two parts set different fields, so that one field can be acknowledged while the other
  // still waits.
  waiting.add(7, [set({ name: 'mine' }), set({ opacity: 0.5 })])
  // Acknowledges the first part, the name. The opacity is still on its way and will come after the
  // colleague's change at the service.
  merge.acknowledge(7)
  const entries = await merge.mergeChange(set({ name: 'theirs', opacity: 1 }), async () => null)
  // The colleague's name comes after the acknowledged one and replaces it. Their opacity of 1 is
  // left out, because the 0.5 that waits here will overwrite it at the service.
  expect(entries.map(({ message }) => decodeMessage(message).nodeChanges)).toEqual([
    [{ guid: FIRST_PAGE_GUID, name: 'theirs' }],
  ])
  // The second call completes the change: two of its two parts have come back, so nothing waits
  // any more. A further call for the same number then finds nothing and returns null.
  expect(merge.acknowledge(7)).toMatchObject({ echoed: 2, parts: 2 })
  expect([waiting.size, merge.acknowledge(7)]).toEqual([0, null])
})

test('an editor that hasn’t received a colleague’s moves yet can’t break the layer tree', async () => {
  const [a, b, gone, made] = [1, 2, 3, 4].map((localID) => ({ sessionID: 1, localID })) as GUID[]
  const at = (guid: GUID) => ({ guid, position: '!' })
  // At the service, `b` was moved into `a`, and the layer `gone` was deleted.
  const document: Message = {
    nodeChanges: [
      ...newDocumentMessage().nodeChanges!,
      { guid: a, phase: 'CREATED', parentIndex: at(FIRST_PAGE_GUID) },
      { guid: b, phase: 'CREATED', parentIndex: at(a!) },
    ],
  }
  const waiting = new UnacknowledgedChanges()
  const merge = new ChangeMerger(waiting, () => {})
  // Either move is sound by itself, but together `a` would lie in `b` and `b` in `a`. The new
  // layer's parent doesn't exist in the document below.
  waiting.add(9, [
    encodeMessage({
      nodeChanges: [
        { guid: a, parentIndex: at(b!) },
        { guid: made, phase: 'CREATED', parentIndex: at(gone!) },
      ],
    }),
  ])
  // No change is received here. The merger compares what waits with the service's document, as it
  // is without the waiting change.
  const entries = await merge.check(async () => [document])
  // The waiting change comes later in the service's order, so its layers are the ones that give
  // way: both go to the first page, and this correction is sent. The second entry tells this
  // client's own records again that `b` lies in `a`, and isn't sent.
  expect(entries.map(({ kind, message }) => [kind, decodeMessage(message).nodeChanges])).toEqual([
    [
      'merge',
      [
        { guid: a, parentIndex: at(FIRST_PAGE_GUID) },
        { guid: made, parentIndex: at(FIRST_PAGE_GUID) },
      ],
    ],
    ['remote', [{ guid: b, parentIndex: at(a!) }]],
  ])
})

test('a component stays available if it is deleted by an editor that doesn’t know of a new instance', async () => {
  const [main, instance] = [1, 2].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID]
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const placed: Message = {
    nodeChanges: [
      { guid: instance, phase: 'CREATED', type: 'INSTANCE', parentIndex, symbolData: { symbolID: main } },
    ],
  }
  const document: Message = {
    nodeChanges: [
      ...newDocumentMessage().nodeChanges!,
      { guid: main, phase: 'CREATED', type: 'SYMBOL', parentIndex },
    ],
  }
  const waiting = new UnacknowledgedChanges()
  const merge = new ChangeMerger(waiting, () => {})
  waiting.add(9, [encodeMessage({ nodeChanges: [{ guid: main, phase: 'REMOVED' }] })])
  const missed = [{ seq: 8, message: encodeMessage(placed) }]
  // The merger needs the document from before and after the missed change, so the callback leaves
  // the instance out when change 8 is excluded. The deletion, number 9, is in neither of the two.
  const entries = await merge.correctLateChange(9, missed, async (without) =>
    without.includes(8) ? [document] : [document, placed],
  )
  // The deletion would leave the new instance without its component. The correction therefore
  // creates the component again, but marks it as softly deleted.
  expect(entries.map(({ kind, message }) => [kind, decodeMessage(message).nodeChanges])).toMatchObject([
    ['merge', [{ guid: main, phase: 'CREATED', type: 'SYMBOL', isSoftDeleted: true }]],
  ])
})

test.each(['theirs', 'mine'])(
  'layers drawn on a page that is deleted at the same time stay visible (the deletion is %s)',
  async (side) => {
    const [page, frame, made] = [1, 2, 3].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID, GUID]
    const at = (guid: GUID, position = '!') => ({ guid, position })
    const transform = (m02: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12: 0 })
    const document: Message = {
      nodeChanges: [
        ...newDocumentMessage().nodeChanges!,
        { guid: page, phase: 'CREATED', type: 'CANVAS', parentIndex: at(DOCUMENT_GUID, '#') },
        { guid: frame, phase: 'CREATED', parentIndex: at(page), transform: transform(100) },
      ],
    }
    const drawn = encodeMessage({
      nodeChanges: [{ guid: made, phase: 'CREATED', parentIndex: at(frame), transform: transform(10) }],
    })
    // The frame is deleted before the page that contains it. The new layer isn't in the list,
    // because whoever deletes doesn't know of it yet.
    const deleted = encodeMessage({ nodeChanges: [frame, page].map((guid) => ({ guid, phase: 'REMOVED' })) })
    // In both cases this client's change is the later one, so this client has to send the
    // correction, whether it drew the layer or deleted the page.
    const [mine, theirs] = side === 'mine' ? [deleted, drawn] : [drawn, deleted]
    const waiting = new UnacknowledgedChanges()
    waiting.add(9, [mine])
    const [correction] = await new ChangeMerger(waiting, () => {}).mergeChange(theirs, async () => [document])
    const { nodeChanges = [] } = decodeMessage(correction!.message)
    // The frame lay at 100 on the deleted page and the layer at 10 in the frame, so the layer gets
    // 100 + 10 = 110 on the first page.
    const kept = { guid: made, parentIndex: at(FIRST_PAGE_GUID), transform: transform(110) }
    // Spreading the changes also checks that there is exactly one: a second correction would make
    // the array longer.
    expect([correction!.kind, ...nodeChanges]).toEqual(['merge', kept])
  },
)

test('if two frames are moved into each other, the corrected one stays where it was dropped', async () => {
  const [a, b] = [1, 2].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID]
  const at = (guid: GUID, m02: number) => ({
    parentIndex: { guid, position: '!' },
    transform: { m00: 1, m01: 0, m02, m10: 0, m11: 1, m12: 0 },
  })
  const document: Message = {
    nodeChanges: [
      ...newDocumentMessage().nodeChanges!,
      { guid: a, phase: 'CREATED', ...at(FIRST_PAGE_GUID, 100) },
      { guid: b, phase: 'CREATED', ...at(FIRST_PAGE_GUID, 500) },
    ],
  }
  const waiting = new UnacknowledgedChanges()
  // Frame `b` lies at 500 on the page, so this user saw `a` land at 500 + 20 = 520.
  waiting.add(9, [encodeMessage({ nodeChanges: [{ guid: a, ...at(b, 20) }] })])
  const theirs = encodeMessage({ nodeChanges: [{ guid: b, ...at(a, 30) }] })
  const [correction] = await new ChangeMerger(waiting, () => {}).mergeChange(theirs, async () => [document])
  // The colleague's move of `b` into `a` comes first and stays, so `a` can't go into `b`. It goes
  // back to the page at 520, where it was dropped, and not to 100, where it came from.
  expect(decodeMessage(correction!.message).nodeChanges).toEqual([{ guid: a, ...at(FIRST_PAGE_GUID, 520) }])
})

test.each([3, 4, 11])(
  'no typed character is lost or doubled if several users type in one text, partly offline (%i)',
  async (seed) => {
    const random = vi.spyOn(Math, 'random').mockImplementation(seeded(seed))
    const guid = { sessionID: 1, localID: 1 }
    const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
    const start: Message = {
      nodeChanges: [
        {
          guid,
          phase: 'CREATED',
          type: 'TEXT',
          parentIndex,
          textData: { characters: 'start wonderful end' },
        },
      ],
    }
    const copies = [1, 2, 3].map((number) => new Copy(number))
    for (const copy of copies) {
      // The text is put directly into the journal and the table. Through `write` it would be sent,
      // and every client would create it again. The clients' own changes therefore start at number
      // 2.
      copy.journal.push(encodeMessage(start))
      copy.table.apply(start)
    }
    const room: Frame[] = []
    // Each user has eight capital letters of their own, and the original text has none. So the
    // final text shows who typed which character.
    const letters = ['abcdefgh', 'ijklmnop', 'qrstuvwx'].map((own) => own.toUpperCase())
    // What each user typed, in order. It is the measure for the final text.
    const typed = ['', '', '']
    const textOf = ({ table }: Copy) => table.get(guid)!.textData!
    const ownOf = (text: string, index: number) => text.replace(new RegExp(`[^${letters[index]}]`, 'g'), '')
    /**
     * Adds a character after the last character that this user typed. Two of the users type at the same position in a
     * word.
     */
    const type = (index: number) => {
      const [copy, before] = [copies[index]!, textOf(copies[index]!)]
      // The letters repeat after eight characters, so a user's ninth character is the same as the
      // first. Merging can't rely on characters being unique.
      const letter = letters[index]![typed[index]!.length % 8]!
      typed[index] += letter
      // Because letters repeat, the greatest index among all eight is needed. It is -1 as long as
      // this user has no character in the text.
      const last = Math.max(...[...letters[index]!].map((own) => before.characters!.lastIndexOf(own)))
      // In the original text, index 3 lies in `start`, and index 9 lies between `won` and
      // `derful`. Later characters follow the user's last one, so each user's characters should
      // stay in the order of typing.
      const at = last < 0 ? [3, 9, 9][index]! : last + 1
      const textData = replaceTextRange(before, at, at, letter)
      // A change contains the whole text, not the typed character. With the text from before the
      // change, a receiver can tell what was typed and merge just that.
      const texts = previousTexts('textData', before, [''])
      copy.write([
        encodeMessage({
          nodeChanges: [{ guid, textData }],
          itemChanges: [{ guid, field: 'textData', keys: [''], texts }],
        }),
      ])
    }
    for (let i = 0; i < 600; i++) {
      const index = Math.floor(random() * 3)
      const copy = copies[index]!
      // The third user is offline for a while.
      if (index === 2 && i > 100 && i < 400) {
        // During these steps the third user neither sends nor receives. Their changes pile up in
        // the outbox, and so do the others' unread frames in `room`.
        if (random() < 0.3) type(index)
      } else if (random() < 0.2) type(index)
      else if (copy.outbox.length > 0) room.push(copy.outbox.shift()!)
      else if (copy.heard < room.length) await copy.hear(room[copy.heard]!)
    }
    // The outboxes are emptied once, before the last frames are received. Corrections made while
    // receiving those aren't sent any more, so the texts have to become equal without them.
    for (const copy of copies) room.push(...copy.outbox.splice(0))
    for (const copy of copies) while (copy.heard < room.length) await copy.hear(room[copy.heard]!)

    const [first, ...others] = copies.map((copy) => textOf(copy).characters!)
    expect(others).toEqual([first, first])
    // A lost, doubled or swapped character of any user makes these strings differ, even if all
    // clients agree on the text.
    expect(letters.map((_, index) => ownOf(first!, index))).toEqual(typed)
    expect(first!.replace(/[A-X]/g, '')).toBe('start wonderful end')
    // The original text was never sent through `room`, so it has to be applied first.
    const truth = NodeTable.fromMessage(newDocumentMessage())
    for (const message of [start, ...room.map(({ message }) => decodeMessage(message))]) truth.apply(message)
    expect(truth.get(guid)!.textData!.characters).toBe(first)
  },
)

/**
 * A fixed session makes the same number give the same id on every client. So users who never
 * exchanged a message can still add or change the same item.
 */
const named = (localID: number) => ({ sessionID: 9, localID })
type Item = Record<string, unknown>
/**
 * For fields whose value is the list itself. Other fields bring their own pair of functions, to
 * wrap the items and to get them out again.
 */
const plain = { hold: (items: Item[]) => items as unknown, read: (value: unknown) => value as Item[] }
/** Fields that contain lists, each with a function that creates an item from a number and a text. */
const LISTS: [field: keyof NodeChange, make: (n: number, text: string) => Item, form: typeof plain][] = [
  ['guides', (n, text) => ({ guid: named(n), axis: 'X', offset: text.length }), plain],
  ['annotations', (n, text) => ({ labelV2: `${n} ${text}` }), plain],
  ['symbolLinks', (n, text) => ({ uri: `${n}`, displayName: text }), plain],
  ['componentPropDefs', (n, name) => ({ id: named(n), name }), plain],
  [
    'gridColumns',
    (n, position) => ({ id: named(n), position }),
    { hold: (entries) => ({ entries }), read: (value) => (value as { entries: Item[] }).entries },
  ],
  [
    'pluginData',
    (n, name) => ({ id: `${n}`, name }),
    {
      // The items are JSON text inside a single entry of the field. Two users who change different
      // items therefore change the same string.
      hold: (items) => [{ pluginID: 'quorix.social', key: 'campaigns', value: JSON.stringify(items) }],
      read: (value) => JSON.parse((value as { value: string }[])[0]!.value),
    },
  ],
]

test.each([1, 2, 3])(
  'lists that several users edit end up with the same items in the same order (%i)',
  async (seed) => {
    const random = vi.spyOn(Math, 'random').mockImplementation(seeded(seed))
    const pick = (below: number) => Math.floor(random() * below)
    const guid = { sessionID: 1, localID: 1 }
    const start: Message = {
      nodeChanges: [{ guid, phase: 'CREATED', parentIndex: { guid: FIRST_PAGE_GUID, position: '!' } }],
    }
    const copies = [1, 2, 3].map((number) => new Copy(number))
    for (const copy of copies) {
      copy.journal.push(encodeMessage(start))
      copy.table.apply(start)
    }
    const room: Frame[] = []
    const edit = (copy: Copy) => {
      const [field, make, { hold, read }] = LISTS[pick(LISTS.length)]!
      const before = copy.table.get(guid)![field]
      const items = before ? read(before) : []
      // Ten digits would be too many to collide often, so there are nine item numbers. The text
      // has one to eight characters: a cut at 5 gives `fgh`, and a guide then gets the offset 3.
      const item = make(pick(9), 'abcdefgh'.slice(pick(8)))
      // The first property identifies an item, so in `LISTS` it has to stand first. For
      // annotations it also contains the text, so the same number with another text is another
      // item.
      const [name] = Object.keys(item)
      const at = items.findIndex((each) => deepEqual(each[name!], item[name!]))
      // A new item goes to the end. An existing one is removed or replaced at its place, with
      // equal chance. All three ways create a new array, so the list in the table isn't changed
      // before the message is applied.
      const value = hold(
        at < 0 ? [...items, item] : random() < 0.5 ? items.toSpliced(at, 1) : items.with(at, item),
      )
      // The message contains the whole list, including items that others may have changed
      // meanwhile. The keys tell which items this edit is about.
      const keys = changedItemKeys(field, before, value)!
      const message = { nodeChanges: [{ guid, [field]: value }], itemChanges: [{ guid, field, keys }] }
      copy.write([encodeMessage(message)])
    }
    for (let i = 0; i < 900; i++) {
      const copy = copies[pick(3)]!
      if (random() < 0.3) edit(copy)
      else if (random() < 0.4 && copy.outbox.length > 0) room.push(copy.outbox.shift()!)
      else if (copy.heard < room.length) await copy.hear(room[copy.heard]!)
    }
    for (const copy of copies) room.push(...copy.outbox.splice(0))
    for (const copy of copies) while (copy.heard < room.length) await copy.hear(room[copy.heard]!)
    const truth = NodeTable.fromMessage(newDocumentMessage())
    for (const message of [start, ...room.map((frame) => decodeMessage(frame.message))]) truth.apply(message)
    // A field without a value counts as an empty list, so it doesn't matter whether a client that
    // removed the last item stores an empty list or nothing.
    const itemsOf = ({ nodes }: NodeTable) =>
      LISTS.map(([field, , { read }]) => {
        const value = nodes.get(guidKey(guid))![field]
        return value ? read(value) : []
      })
    for (const { table } of copies) expect(itemsOf(table)).toEqual(itemsOf(truth))
  },
)

test('unacknowledged characters aren’t doubled after a restart', async () => {
  const guid = { sessionID: 1, localID: 1 }
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const start: Message = {
    nodeChanges: [{ guid, phase: 'CREATED', type: 'TEXT', parentIndex, textData: { characters: '()' } }],
  }
  const [ada, ben] = [1, 2].map((number) => new Copy(number)) as [Copy, Copy]
  for (const copy of [ada, ben]) {
    copy.journal.push(encodeMessage(start))
    copy.table.apply(start)
  }
  const type = (copy: Copy, letter: string) => {
    const before = copy.table.get(guid)!.textData!
    const texts = previousTexts('textData', before, [''])
    copy.write([
      encodeMessage({
        nodeChanges: [{ guid, textData: replaceTextRange(before, 1, 1, letter) }],
        itemChanges: [{ guid, field: 'textData', keys: [''], texts }],
      }),
    ])
  }
  // This change stays in the outbox until the end of the test. It is therefore unacknowledged at
  // both restarts, and has to be merged with each text that arrives.
  type(ben, 'B')
  for (const letter of ['x', 'y']) {
    type(ada, letter)
    // Both of the colleague's letters go to index 1, so their text is first `(x)` and then `(yx)`.
    // With the own letter in front, this client should have `(Bx)` and then `(Byx)`.
    await ben.hear(ada.outbox.at(-1)!)
    ben.startAgain()
  }
  expect(ben.table.get(guid)!.textData!.characters).toBe('(Byx)')
})

test('an instance’s text ends up equal if two users override it at once and one application restarts', async () => {
  const [main, inner, instance] = [1, 2, 3].map((localID) => ({ sessionID: 1, localID })) as [
    GUID,
    GUID,
    GUID,
  ]
  const at = (guid: GUID) => ({ guid, position: '!' })
  const symbolData = { symbolID: main }
  const start: Message = {
    nodeChanges: [
      { guid: main, phase: 'CREATED', type: 'SYMBOL', parentIndex: at(FIRST_PAGE_GUID) },
      { guid: inner, phase: 'CREATED', type: 'TEXT', parentIndex: at(main), textData: { characters: 'old' } },
      { guid: instance, phase: 'CREATED', type: 'INSTANCE', parentIndex: at(FIRST_PAGE_GUID), symbolData },
    ],
  }
  const [ada, ben] = [1, 2].map((number) => new Copy(number)) as [Copy, Copy]
  for (const copy of [ada, ben]) {
    copy.journal.push(encodeMessage(start))
    copy.table.apply(start)
  }
  /** Types into an instance's text. `shown` is the text before, which comes from the component. */
  const type = (copy: Copy, shown: string, characters: string) => {
    const symbolOverrides = [{ guidPath: { guids: [inner] }, textData: { characters } }]
    // Names one override in the field: the text of the layer `1:2`, which is `inner`. The change
    // thus doesn't claim the instance's other overrides.
    const key = 'symbolOverrides#1:2~#textData'
    const texts = [{ key, data: { characters: shown } }]
    copy.write([
      encodeMessage({
        nodeChanges: [{ guid: instance, symbolData: { ...symbolData, symbolOverrides } }],
        itemChanges: [{ guid: instance, field: 'symbolData', keys: [key], texts }],
      }),
    ])
  }
  type(ben, 'old', 'old!')
  ben.startAgain()
  // The two users start from different texts, `old` and `quite new`, so the changes have no common
  // text before them.
  type(ada, 'quite new', 'quite new?')
  // Only these two frames are delivered. Corrections that a client writes while receiving them
  // don't reach the other, so both have to come to the same result alone.
  const room = [ada.outbox[0]!, ben.outbox[0]!]
  for (const copy of [ada, ben]) for (const frame of room) await copy.hear(frame)
  // The test asks for equal documents and leaves open which text wins.
  expect(diffTables(ada.table, ben.table).nodeChanges).toEqual([])
})

test('a layer drawn into a frame that a colleague deletes keeps its position on the page', async () => {
  const [outer, frame, drawn] = [1, 2, 3].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID, GUID]
  const at = (guid: GUID) => ({ guid, position: '!' })
  const moved = (m02: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12: 10 })
  const document: Message = {
    nodeChanges: [
      ...newDocumentMessage().nodeChanges!,
      { guid: outer, phase: 'CREATED', parentIndex: at(FIRST_PAGE_GUID), transform: moved(700) },
      { guid: frame, phase: 'CREATED', parentIndex: at(outer), transform: moved(26) },
    ],
  }
  const waiting = new UnacknowledgedChanges()
  const merge = new ChangeMerger(waiting, () => {})
  const created = { guid: drawn, phase: 'CREATED' as const, parentIndex: at(frame), transform: moved(27) }
  waiting.add(9, [encodeMessage({ nodeChanges: [created] })])
  // Both frames are gone at once, so neither parent remains in the received state. The layer's
  // position has to be worked out from the document before the deletion.
  const gone = { nodeChanges: [frame, outer].map((guid) => ({ guid, phase: 'REMOVED' as const })) }
  const [correction] = await merge.mergeChange(encodeMessage(gone), async () => [document])
  // The offsets of all three levels add up: 700 + 26 + 27 = 753 across and 10 + 10 + 10 = 30 down.
  expect(decodeMessage(correction!.message).nodeChanges).toEqual([
    { guid: drawn, parentIndex: at(FIRST_PAGE_GUID), transform: { ...moved(753), m12: 30 } },
  ])
})

test.each(['the deletion', 'the instance'])(
  'a component that one client deletes stays visible in another client’s new instance (%s first)',
  async (first) => {
    const [main, inner, instance] = [1, 2, 3].map((localID) => ({ sessionID: 1, localID })) as [
      GUID,
      GUID,
      GUID,
    ]
    const at = (guid: GUID) => ({ guid, position: '!' })
    const start: Message = {
      nodeChanges: [
        { guid: main, phase: 'CREATED', type: 'SYMBOL', parentIndex: at(FIRST_PAGE_GUID) },
        { guid: inner, phase: 'CREATED', type: 'ELLIPSE', parentIndex: at(main) },
      ],
    }
    const [ada, ben] = [1, 2].map((number) => new Copy(number)) as [Copy, Copy]
    for (const copy of [ada, ben]) {
      copy.journal.push(encodeMessage(start))
      copy.table.apply(start)
    }
    ada.write([encodeMessage({ nodeChanges: [inner, main].map((guid) => ({ guid, phase: 'REMOVED' })) })])
    const placed: NodeChange = {
      guid: instance,
      phase: 'CREATED',
      type: 'INSTANCE',
      parentIndex: at(FIRST_PAGE_GUID),
      symbolData: { symbolID: main },
    }
    ben.write([encodeMessage({ nodeChanges: [placed] })])
    const room: Frame[] = []
    // The client named first empties its outbox first, so this order decides which change comes
    // earlier at the service.
    const copies = first === 'the deletion' ? [ada, ben] : [ben, ada]
    while (copies.some(({ outbox, heard }) => outbox.length > 0 || heard < room.length)) {
      // All clients send before any of them receives, so the two first changes cross in either
      // order. Corrections go out in the next round.
      for (const { outbox } of copies) room.push(...outbox.splice(0))
      for (const copy of copies) while (copy.heard < room.length) await copy.hear(room[copy.heard]!)
    }
    // The layer inside the component has to come back as well, in its old parent. Otherwise the
    // instance would have nothing to show.
    for (const { table } of copies)
      expect([table.get(main), table.get(inner)]).toMatchObject([
        { type: 'SYMBOL', isSoftDeleted: true },
        { type: 'ELLIPSE', parentIndex: at(main) },
      ])
    expect(diffTables(ada.table, ben.table).nodeChanges).toEqual([])
  },
)

test('a frame that was deleted and restored offline keeps a colleague’s changes', async () => {
  const [frame, other, text] = [1, 2, 3].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID, GUID]
  const at = (guid: GUID) => ({ guid, position: '!' })
  const made: NodeChange[] = [
    {
      guid: frame,
      phase: 'CREATED',
      type: 'FRAME',
      parentIndex: at(FIRST_PAGE_GUID),
      opacity: 1,
      name: 'Old',
    },
    { guid: other, phase: 'CREATED', type: 'FRAME', parentIndex: at(FIRST_PAGE_GUID) },
    { guid: text, phase: 'CREATED', type: 'TEXT', parentIndex: at(frame), textData: { characters: 'Sale' } },
  ]
  const [ada, ben] = [1, 2].map((number) => new Copy(number)) as [Copy, Copy]
  for (const { journal, table } of [ada, ben]) {
    journal.push(encodeMessage({ nodeChanges: made }))
    table.apply({ nodeChanges: made })
  }
  const write = (copy: Copy, message: Message) =>
    copy.write([encodeMessage({ ...message, sessionID: copy.hand.sessionID })])
  // In here, `at` is an index in the text and hides the function of the same name.
  const type = (copy: Copy, at: number, letter: string) => {
    const before = copy.table.get(text)!.textData!
    write(copy, {
      nodeChanges: [{ guid: text, textData: replaceTextRange(before, at, at, letter) }],
      itemChanges: [{ guid: text, field: 'textData', keys: [''], texts: [{ key: '', data: before }] }],
    })
  }
  write(ada, { nodeChanges: [{ guid: frame, name: 'Ada' }] })
  type(ada, 0, '>')
  // Has to be read before the deletion, while the table still has both layers. It contains the new
  // name and the typed `>`, but also values that this user never changed, such as the opacity of
  // 1.
  const back = [frame, text].map((guid): NodeChange => ({ ...ada.table.get(guid)!, phase: 'CREATED' }))
  // The text is deleted before its frame, and the restoring change lists the frame before its
  // text, so a parent exists whenever its child does.
  write(ada, { nodeChanges: [text, frame].map((guid) => ({ guid, phase: 'REMOVED' })) })
  write(ada, { nodeChanges: back })
  write(ben, { nodeChanges: [{ guid: frame, name: 'Ben', opacity: 0.5 }] })
  type(ben, 4, '!')
  type(ben, 5, '?')
  write(ben, { nodeChanges: [{ guid: text, parentIndex: at(other) }] })
  const room: Frame[] = []
  // The colleague sends first in each round, so their changes are ordered before those of the
  // client that deleted and restored the frame. The latter sends all its changes before it hears
  // of them.
  while ([ada, ben].some(({ outbox, heard }) => outbox.length > 0 || heard < room.length))
    for (const copy of [ben, ada]) {
      room.push(...copy.outbox.splice(0))
      while (copy.heard < room.length) await copy.hear(room[copy.heard]!)
    }
  expect(diffTables(ada.table, ben.table).nodeChanges).toEqual([])
  // Both users renamed the frame, and the later name wins. Just the colleague changed the opacity,
  // so their 0.5 has to outlast the 1 in the restored layer.
  expect(ben.table.get(frame)).toMatchObject({ name: 'Ada', opacity: 0.5 })
  // Typing from both sides is kept: `>` in front, and `!` and `?` at the indexes 4 and 5 of
  // `Sale`. The restored text names its old frame as parent, but the colleague's move counts.
  expect(ben.table.get(text)).toMatchObject({ textData: { characters: '>Sale!?' }, parentIndex: at(other) })
})

test('a change to a layer that is deleted here is kept, so that undo restores the layer with it', async () => {
  const [gone, there] = [1, 2].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID]
  const waiting = new UnacknowledgedChanges()
  const merge = new ChangeMerger(waiting, () => {})
  waiting.add(7, [encodeMessage({ nodeChanges: [{ guid: gone, phase: 'REMOVED' }] })])
  const take = async (...nodeChanges: NodeChange[]) => {
    const entries = await merge.mergeChange(encodeMessage({ nodeChanges }), async () => null)
    return entries.map(({ kind, message }) => [kind, decodeMessage(message).nodeChanges])
  }
  const named = { guid: gone, name: 'Theirs' }
  // The layer doesn't exist here any more, and still the rename is returned for the journal. Undo
  // can apply it after restoring the layer.
  expect(await take(named)).toEqual([['remote', [named]]])
  // A received creation of the layer is left out, because the deletion that waits here comes
  // later. The other layer in the same message isn't deleted here, so its deletion has to get
  // through.
  expect(await take({ ...named, phase: 'CREATED' }, { guid: there, phase: 'REMOVED' })).toEqual([
    ['remote', [{ guid: there, phase: 'REMOVED' }]],
  ])
})

test.each([
  ['deleted', 1],
  ['deleted, restored and deleted again', 2],
])('undo restores a text that was %s offline, including what a colleague typed', async (_, times) => {
  const guid = { sessionID: 1, localID: 1 }
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const made = (characters: string): Message => ({
    nodeChanges: [
      { guid, phase: 'CREATED', type: 'TEXT', parentIndex, name: characters, textData: { characters } },
    ],
  })
  // The name always equals the text, so the test also shows what becomes of a name that follows
  // its text.
  const typed = (from: string, to: string, more: NodeChange): Message => ({
    nodeChanges: [{ guid, textData: { characters: to }, name: to, ...more }],
    itemChanges: [{ guid, field: 'textData', keys: [''], texts: [{ key: '', data: { characters: from } }] }],
  })
  const copy = new Copy(1)
  copy.journal.push(encodeMessage(made('Sale')))
  copy.table.apply(made('Sale'))
  copy.write([encodeMessage(typed('Sale', '>Sale', { opacity: 0.5 }))])
  // The layer as undo will restore it, with this user's own changes. It has to be read before the
  // loop deletes the layer.
  const held = copy.table.get(guid)!
  for (let i = 0; i < times; i++) {
    // The first round just deletes. With two rounds the order is delete, restore, delete, so the
    // layer is gone at the end in both cases.
    if (i > 0) copy.write([encodeMessage({ nodeChanges: [{ ...held, phase: 'CREATED' }] })])
    copy.write([encodeMessage({ nodeChanges: [{ guid, phase: 'REMOVED' }] })])
  }
  const start = copy.journal.length
  const message = encodeMessage(typed('Sale', 'Sale!', { opacity: 0.2, visible: false }))
  await copy.hear({ from: new Copy(2), seq: 1, message })
  // The table can't show the result, as the layer is deleted there. So the held layer is restored
  // in a new table, and the entries that the received change added to the journal are applied to
  // it.
  const undo = NodeTable.fromMessage({ nodeChanges: [{ ...held, phase: 'CREATED' }] })
  for (const entry of copy.journal.slice(start)) undo.apply(decodeMessage(entry))
  // The text has both users' characters, and the name follows it. The opacity was set by both, so
  // the later 0.5 stays, while the visibility was changed by the colleague alone.
  expect(undo.get(guid)).toMatchObject({
    textData: { characters: '>Sale!' },
    name: '>Sale!',
    opacity: 0.5,
    visible: false,
  })
})

test('repeated typing isn’t doubled in a text that two users deleted and restored', async () => {
  const guid = { sessionID: 1, localID: 1 }
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const made = (characters: string): NodeChange => ({
    guid,
    phase: 'CREATED',
    type: 'TEXT',
    parentIndex,
    textData: { characters },
  })
  const [copy, colleague] = [new Copy(1), new Copy(2)]
  // The number is the same for every message, which is harmless: `hear` uses it just for a
  // client's own changes.
  const hear = (message: Message) => copy.hear({ from: colleague, seq: 1, message: encodeMessage(message) })
  const repeat = (characters: string) =>
    hear({
      ackID: REPEATS_CHANGE,
      nodeChanges: [{ guid, textData: { characters } }],
      itemChanges: [
        { guid, field: 'textData', keys: [''], texts: [{ key: '', data: { characters: 'Sale' } }] },
      ],
    })
  await hear({ nodeChanges: [made('Sale')] })
  await hear({ nodeChanges: [{ guid, phase: 'REMOVED' }] })
  await hear({ nodeChanges: [made('Sale')] })
  copy.write([encodeMessage({ nodeChanges: [{ guid, phase: 'REMOVED' }] })])
  // The restored text already contains the `!` that the next message repeats, so that message must
  // not add another one.
  copy.write([encodeMessage({ nodeChanges: [made('Sale!')] })])
  await repeat('Sale!')
  // Two other clients restored the text, so both may repeat the same change.
  await repeat('>Sale')
  await repeat('>Sale')
  // Three repeated messages arrive, but they stand for two typed characters, so `!` and `>` each
  // appear once.
  expect(copy.table.get(guid)!.textData!.characters).toBe('>Sale!')
})

test('repeated typing is kept in a text that a colleague restored and this client deleted and restored', async () => {
  const guid = { sessionID: 1, localID: 1 }
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const data = { characters: 'Sale' }
  const made: Message = {
    nodeChanges: [{ guid, phase: 'CREATED', type: 'TEXT', parentIndex, textData: data }],
  }
  const [copy, colleague] = [new Copy(1), new Copy(2)]
  const hear = (message: Message) => copy.hear({ from: colleague, seq: 1, message: encodeMessage(message) })
  await hear({ ...made, ackID: KEEPS_PAGE_POSITIONS })
  // Unlike in the test before, this client restores the text without the `!`. The repeated change
  // is thus the only source of that character and has to count.
  for (const each of [{ nodeChanges: [{ guid, phase: 'REMOVED' as const }] }, made])
    copy.write([encodeMessage(each)])
  await hear({
    ackID: ackIdForRepeat(1),
    nodeChanges: [{ guid, textData: { characters: 'Sale!' } }],
    itemChanges: [{ guid, field: 'textData', keys: [''], texts: [{ key: '', data }] }],
  })
  expect(copy.table.get(guid)!.textData!.characters).toBe('Sale!')
})

test('the newest repeated change wins if the layer was deleted and restored again', async () => {
  const guid = { sessionID: 1, localID: 1 }
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const made: Message = {
    nodeChanges: [{ guid, phase: 'CREATED', type: 'FRAME', parentIndex, opacity: 0.3 }],
  }
  const gone: Message = { nodeChanges: [{ guid, phase: 'REMOVED' }] }
  const [copy, colleague] = [new Copy(1), new Copy(2)]
  const hear = (message: Message) => copy.hear({ from: colleague, seq: 1, message: encodeMessage(message) })
  for (const each of [made, gone, made]) await hear(each)
  for (const each of [gone, made]) copy.write([encodeMessage(each)])
  // The argument is the number of the change that is repeated. The later message repeats change 2,
  // so its 0.3 is newer than this 0.2.
  await hear({ ackID: ackIdForRepeat(1), nodeChanges: [{ guid, opacity: 0.2 }] })
  // Acknowledges just the deletion and the restoration. Whatever this client wrote in answer to
  // the first repeated change still waits when the second one arrives.
  for (const each of copy.outbox.slice(0, 2)) await copy.hear(each)
  await hear({ ackID: ackIdForRepeat(2), nodeChanges: [{ guid, opacity: 0.3 }] })
  // At the service, this client's repeated change comes after the colleague's.
  const last = decodeMessage(copy.outbox.at(-1)!.message).nodeChanges![0]
  for (const each of [copy.table.get(guid), last]) expect(each!.opacity).toBeCloseTo(0.3)
})

test('the newest repeated change wins if two users deleted the layer and one of them did so twice', async () => {
  const guid = { sessionID: 1, localID: 1 }
  const parentIndex = { guid: FIRST_PAGE_GUID, position: '!' }
  const made = (opacity: number): Message => ({
    nodeChanges: [{ guid, phase: 'CREATED', type: 'FRAME', parentIndex, opacity }],
  })
  const gone: Message = { nodeChanges: [{ guid, phase: 'REMOVED' }] }
  const [copy, colleague] = [new Copy(1), new Copy(2)]
  const hear = (message: Message) => copy.hear({ from: colleague, seq: 1, message: encodeMessage(message) })
  const write = (...messages: Message[]) => messages.forEach((each) => void copy.write([encodeMessage(each)]))
  await hear(made(0.3))
  write(gone, made(0.3))
  for (const each of [gone, made(0.1)]) await hear(each)
  // Emptying the outbox as well leaves only later messages in it, which the table at the end is
  // built from.
  for (const each of copy.outbox.splice(0)) await copy.hear(each)
  await hear({ ackID: ackIdForRepeat(1), nodeChanges: [{ guid, opacity: 0.2 }] })
  write(gone, made(0.2))
  await hear({ ackID: ackIdForRepeat(2), nodeChanges: [{ guid, opacity: 0.3 }] })
  // Another client repeats an older change, which must not replace the newer value.
  await hear({ ackID: ackIdForRepeat(1), nodeChanges: [{ guid, opacity: 0.2 }] })
  const room = NodeTable.fromMessage(newDocumentMessage())
  // These messages include the second restoration, which creates the layer, so an empty document
  // is enough to start from.
  for (const { message } of copy.outbox) room.apply(decodeMessage(message))
  for (const { table } of [copy, { table: room }]) expect(table.get(guid)!.opacity).toBeCloseTo(0.3)
})

test('a layer that a colleague moved out of a frame deleted here has the same parent on all clients', async () => {
  const [frame, layer] = [1, 2].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID]
  const at = (guid: GUID) => ({ guid, position: '!' })
  const made: Message = {
    nodeChanges: [
      { guid: frame, phase: 'CREATED', type: 'FRAME', parentIndex: at(FIRST_PAGE_GUID) },
      { guid: layer, phase: 'CREATED', type: 'FRAME', parentIndex: at(frame) },
    ],
  }
  const gone = (...guids: GUID[]): Message => ({
    nodeChanges: guids.map((guid) => ({ guid, phase: 'REMOVED' })),
  })
  const [copy, colleague] = [new Copy(1), new Copy(2)]
  const hear = (message: Message) => copy.hear({ from: colleague, seq: 1, message: encodeMessage(message) })
  await hear(made)
  // In the end the frame exists again but the layer doesn't, and the colleague's move of that
  // layer is still to come.
  for (const each of [gone(layer, frame), made, gone(layer)]) copy.write([encodeMessage(each)])
  const out: Message = { nodeChanges: [{ guid: layer, parentIndex: at(FIRST_PAGE_GUID) }] }
  await hear(out)
  const room = NodeTable.fromMessage(newDocumentMessage())
  // Read after the colleague's move was received, so that corrections made in answer to it are
  // included.
  const own = copy.outbox.map(({ message }) => decodeMessage(message))
  // The colleague's move stands before this client's messages, as it does at the service.
  for (const message of [made, out, ...own]) room.apply(message)
  expect(diffTables(room, copy.table).nodeChanges).toEqual([])
})

test('no typing is lost or doubled in a text that is moved out of a frame while others edit and delete it', async () => {
  const [frame, other, text] = [1, 2, 3].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID, GUID]
  const at = (guid: GUID) => ({ guid, position: '!' })
  const old = { characters: 'old' }
  const ada = new Copy(1)
  const made: NodeChange[] = [
    { guid: frame, phase: 'CREATED', type: 'FRAME', parentIndex: at(FIRST_PAGE_GUID) },
    { guid: other, phase: 'CREATED', type: 'FRAME', parentIndex: at(FIRST_PAGE_GUID) },
    { guid: text, phase: 'CREATED', type: 'TEXT', parentIndex: at(frame), textData: old },
  ]
  ada.journal.push(encodeMessage({ nodeChanges: made }))
  ada.table.apply({ nodeChanges: made })
  // The default of 0 is for typing that is sent for the first time. Repeated typing passes the
  // number that marks it as such.
  const typed = (from: string, characters: string, ackID = 0) =>
    encodeMessage({
      ackID,
      nodeChanges: [{ guid: text, textData: { characters } }],
      itemChanges: [
        { guid: text, field: 'textData', keys: [''], texts: [{ key: '', data: { characters: from } }] },
      ],
    })
  ada.write([typed('old', 'old!')])
  ada.write([encodeMessage({ nodeChanges: [{ guid: text, parentIndex: at(other) }] })])
  const gone = encodeMessage({ nodeChanges: [text, frame].map((guid) => ({ guid, phase: 'REMOVED' })) })
  const hear = (message: Uint8Array) => ada.hear({ from: new Copy(2), seq: 1, message })
  for (const message of [typed('old', 'not old'), typed('not old', '>not old'), gone]) await hear(message)
  // The colleague's `not ` and `>` join the `!` typed here. The move into the other frame comes
  // after the deletion at the service, so the text has to survive there.
  const whole = { parentIndex: at(other), textData: { characters: '>not old!' } }
  expect(ada.table.get(text)).toMatchObject(whole)
  // The client that deleted the text restores it without the characters it didn't know, and then repeats these changes.
  await hear(encodeMessage({ nodeChanges: made }))
  // Both repeated changes are already part of the text here, so neither may add its characters
  // again, and the restored old parent must not replace the new one.
  await hear(typed('old', 'not old', ackIdForRepeat(1)))
  await hear(typed('not old', '>not old', ackIdForRepeat(2)))
  expect(ada.table.get(text)).toMatchObject(whole)
})

test('a change without a layer’s id doesn’t prevent merging', async () => {
  const copy = new Copy(1)
  // With a waiting change to the same layer, the received message really has to be merged and not
  // just passed on.
  copy.write([encodeMessage({ nodeChanges: [{ guid: FIRST_PAGE_GUID, name: 'Mine' }] })])
  const message = encodeMessage({
    nodeChanges: [{ phase: 'REMOVED' }, { guid: FIRST_PAGE_GUID, opacity: 0.5 }],
  })
  await copy.hear({ from: new Copy(2), seq: 1, message })
  expect(copy.table.get(FIRST_PAGE_GUID)).toMatchObject({ name: 'Mine', opacity: 0.5 })
})

test('a restored layer keeps its position on the page if a colleague only reorders it', async () => {
  const [frame, layer] = [1, 2].map((localID) => ({ sessionID: 1, localID })) as [GUID, GUID]
  const into = (guid: GUID, position = '!') => ({ parentIndex: { guid, position } })
  const made = (guid: GUID, fields: NodeChange): NodeChange => ({
    guid,
    phase: 'CREATED',
    type: 'FRAME',
    ...fields,
  })
  const back = made(layer, { ...into(frame), transform: translation(10, 10) })
  const [copy, colleague] = [new Copy(1), new Copy(2)]
  const hear = (nodeChanges: NodeChange[]) =>
    copy.hear({ from: colleague, seq: 1, message: encodeMessage({ nodeChanges }) })
  await hear([made(frame, { ...into(FIRST_PAGE_GUID), transform: translation(800, 0) }), back])
  copy.write([encodeMessage({ nodeChanges: [{ guid: layer, phase: 'REMOVED' }] })])
  copy.write([encodeMessage({ nodeChanges: [back] })])
  // Only the deletion is acknowledged. The restoration, which puts the layer back into the frame,
  // still waits and comes later at the service than the next change.
  await copy.hear(copy.outbox[0]!)
  // The other client still has the layer directly on the page, because it hasn't received that the layer was moved.
  await hear([{ guid: layer, ...into(FIRST_PAGE_GUID, '~') }])
  // The colleague's order and parent are taken, but their message has no position. The layer
  // showed at 800 + 10 = 810 on the page. If it kept the 10 from inside the frame, it would jump
  // 800 to the left.
  expect(copy.table.get(layer)).toMatchObject({
    ...into(FIRST_PAGE_GUID, '~'),
    transform: translation(810, 10),
  })
})
