// While changes of this copy wait for their echo, frames of others arrive that were made without them and that the
// room has ordered before them. What the waiting changes set therefore stays. Where moves and deletions meet, only the
// copy whose change still waits mends the tree, by a change of its own: everybody else gets that as any other.
import {
  applyStructure,
  cycleFrom,
  fieldsOfChange,
  type KeptTexts,
  keepMains,
  mainsIn,
  NodeTable,
  nodeFieldName,
  OrderedTexts,
  pageForLost,
  repairStructure,
  type Structure,
  structureTouched,
  type TextPlace,
  type Touched,
  textAt,
  touchedBy,
  withoutPending,
  withoutWaiting,
  withPendingOnRemade,
} from '../../shared/document/index.ts'
import { multiply } from '../../shared/geometry/matrix.ts'
import {
  compareKeys,
  DOCUMENT_GUID,
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type ItemChange,
  type Matrix,
  type Message,
  type NodeChange,
  parseGuid,
} from '../../shared/schema/index.ts'
import type { Log } from '../log.ts'
import { AGAIN, treeOf, type Waiting } from './waiting.ts'

/** While nothing waits, more than these are read anew when they are needed: they are kept with each frame. */
const MOST_TEXTS = 16

/** For the journal. `merge` is a change of this copy, which goes to the room; `remote` came from there. */
export interface Entry {
  kind: 'merge' | 'remote'
  message: Uint8Array
  /** The same, where somebody has read it. */
  decoded?: Message
  /** The number of the room's frame that brought it. */
  batchSeq?: number
}

/**
 * The document without these entries of its journal, as messages; null when one of them is in the snapshot already.
 */
export type ReadRoom = (without: readonly number[]) => Promise<Iterable<Message> | null>

const messageOf = (nodeChanges: NodeChange[]): Message => ({
  type: 'NODE_CHANGES',
  sessionID: 0,
  ackID: 0,
  nodeChanges,
})

export class Merge {
  /** The tree as the room has it; kept only while changes to the tree wait here. */
  #room: Structure | null = null
  /** Where nodes lay that went meanwhile: the way up from what somebody still puts into them. */
  #gone: Structure = new Map()
  /** The components that others gave instances to show. */
  readonly #shown = new Set<GuidText>()
  /** The layers that others deleted, and may have brought back without what is still to follow again. */
  readonly #removed = new Set<GuidText>()
  /** What others and this copy write in at once. */
  readonly #texts = new OrderedTexts()
  /**
   * The journal's last entry when this began without knowing how texts were in the room: what others wrote up to there has
   * this copy's letters in it.
   */
  #began = 0

  constructor(
    private readonly waiting: Waiting,
    private readonly log: Log,
  ) {}

  /** Goes on from what an earlier start `kept` of the texts; `head` is the journal's last entry. */
  begin(head: number, kept: KeptTexts | undefined): void {
    if (!kept || !this.#texts.read(kept)) this.#began = head
  }

  /** How texts that others write in too are in the room, to be kept together with the last frame's number. */
  get texts(): KeptTexts | undefined {
    const [first = Number.POSITIVE_INFINITY] = this.waiting.seqs()
    return first > this.#began ? this.#texts.written() : undefined
  }

  /** A part of a change of this copy came back: the room has it now. Answers as `Waiting.echo`. */
  echo(seq: number): ReturnType<Waiting['echo']> {
    const echo = this.waiting.echo(seq)
    if (this.#room && echo?.part.tree) {
      this.#noteGone(this.#room, echo.part.tree)
      applyStructure(this.#room, echo.part.tree)
    }
    if (echo?.part.typed) this.#texts.follow(echo.part.typed)
    this.#forget()
    return echo
  }

  /** A frame that is in the journal already. */
  pass(frame: Message): void {
    this.#texts.follow(frame)
  }

  /**
   * Finds out how texts are in the room in which a frame is the first to write beside waiting changes. True when there are
   * any: once the frame is in the journal nobody can tell any more, so that has to be kept before.
   */
  async learn(frame: Message, readRoom: ReadRoom): Promise<boolean> {
    const typed = this.#typed()
    const places = this.#texts.unknown(frame, typed)
    if (places.length > 0) await this.#learn(places, typed, readRoom)
    return places.length > 0
  }

  #typed = (): Message[] => this.waiting.parts().flatMap((part) => part.typed ?? [])

  /**
   * What has to go into the journal, in one go, for another copy's frame. Nothing may be journaled between this call
   * and its entries. Who can't write to the room mends nothing.
   */
  async take(
    frame: Uint8Array,
    readRoom: ReadRoom,
    canMend = true,
    decoded = decodeMessage(frame),
  ): Promise<Entry[]> {
    await this.learn(decoded, readRoom)
    const typed = this.#typed()
    this.#texts.follow(decoded)
    const mains = mainsIn(decoded)
    for (const main of mains.shown) this.#shown.add(main)
    this.#noteRemoved(decoded)
    if (this.waiting.size === 0) return [{ kind: 'remote', message: frame, decoded }]
    const tree = treeOf(decoded)
    const touched = this.#touchedFor(decoded)
    const mending = tree && canMend ? await this.#mend(readRoom, tree, frame, touched) : null
    const correction = canMend
      ? await this.#keepMains(mains, [decoded], readRoom, mending?.correction)
      : mending?.correction
    const left = this.#kept(frame, touched, correction)
    const kept = left && this.#texts.together(left, decoded, typed)
    const entries: Entry[] = correction ? [{ kind: 'merge', message: correction }] : []
    const remote = mending?.reasserts.length ? withChanges(kept, mending.reasserts) : kept
    if (remote) entries.push({ kind: 'remote', message: remote, ...(remote === frame && { decoded }) })
    const again = canMend && this.#again(decoded, mending?.local)
    if (again) entries.push({ kind: 'merge', message: again })
    return entries
  }

  /**
   * What somebody did to layers that this copy deleted and brought back meanwhile. They come back as they were, and the
   * room orders that behind the change: so it has to follow once more, but for what was changed here, too. What they do
   * next may meet that on its way: then it follows as well, or the older would stand over it.
   */
  #again(theirs: Message, tree: Structure | undefined): Uint8Array | undefined {
    const touched = this.waiting.touched()
    const parts = this.waiting.parts()
    const isRepeating = parts.some(({ isAgain }) => isAgain)
    const keyOf = ({ guid }: Pick<NodeChange, 'guid'>) => (guid ? guidKey(guid) : '')
    const isBack = (key: GuidText) => !!touched.get(key)?.has('*')
    // whoever brings a layer back repeats what they have to, which may come after this copy deleted it once more
    const isMeant = (key: GuidText) => theirs.ackID !== AGAIN || (isBack(key) && this.#removed.has(key))
    const changed = theirs.nodeChanges?.filter(
      (change) => !change.phase && touched.has(keyOf(change)) && isMeant(keyOf(change)),
    )
    if (!changed?.some((change) => isRepeating || isBack(keyOf(change)))) return undefined
    const { removed } = structureTouched(parts.flatMap((part) => part.tree ?? []))
    const { own, again } = this.waiting.given()
    const changes = changed.flatMap((change) => {
      const key = keyOf(change)
      if (removed.has(key)) return []
      const met = isBack(key) ? change : only(change, again.get(key))
      const { parentIndex, transform, ...rest } = met
      const isMoved = !own.get(key)?.has('parentIndex')
      if (parentIndex && !(isMoved && tree && fits(tree, met)))
        return fieldsOfChange(rest).length > 0 ? [rest] : []
      return fieldsOfChange(met).length > 0 ? [met] : []
    })
    if (changes.length === 0) return undefined
    const keys = new Set(changes.map(keyOf))
    const itemChanges = theirs.itemChanges
      ?.filter((each) => keys.has(keyOf(each)))
      .map((each) => (isBack(keyOf(each)) ? each : withoutLetters(each)))
    const message = encodeMessage({ ...theirs, ackID: AGAIN, nodeChanges: changes, itemChanges })
    return withoutPending(message, own)
  }

  /**
   * The same for a change made here just now: its page may not have known yet what a frame did to the tree. The change
   * waits already.
   */
  async check(readRoom: ReadRoom): Promise<Entry[]> {
    const mending = await this.#mend(readRoom)
    const known = { shown: [...this.#shown], ended: [] }
    const correction = await this.#keepMains(known, [], readRoom, mending?.correction)
    const entries: Entry[] = []
    if (correction) entries.push({ kind: 'merge', message: correction })
    if (mending?.reasserts.length)
      entries.push({ kind: 'remote', message: encodeMessage(messageOf(mending.reasserts)) })
    return entries
  }

  async #learn(places: readonly TextPlace[], typed: readonly Message[], readRoom: ReadRoom) {
    const keys = new Set(places.map(({ guid }) => guidKey(guid)))
    const read = async (without: readonly number[], more: readonly Message[] = []) => {
      const messages = await readRoom(without)
      const table = new NodeTable()
      for (const message of messages ? [...messages, ...more] : []) {
        const nodeChanges = message.nodeChanges?.filter(({ guid }) => guid && keys.has(guidKey(guid)))
        if (nodeChanges?.length) table.apply({ ...message, nodeChanges })
      }
      return ({ guid, field, key, base }: TextPlace) => {
        const record = table.get(guid)
        return record ? textAt(field, record[field as keyof NodeChange], key) : base
      }
    }
    const echoed = this.waiting.echoedParts().map(({ message }) => decodeMessage(message))
    const others = await read(this.waiting.seqs(), echoed)
    const [first = 0] = this.waiting.seqs()
    const merged = first <= this.#began ? await read([]) : null
    for (const place of places) {
      const text = others(place)
      // an instance that only this copy gave a text of its own shows its component's in the room
      this.#texts.know(place, merged && text ? withoutWaiting(place, merged(place), typed) : text)
    }
  }

  /** A frame less what waits here. */
  #kept(frame: Uint8Array, touched: Touched, correction?: Uint8Array): Uint8Array | undefined {
    const waiting = this.waiting.parts().map(({ message }) => message)
    if (correction) {
      touched = new Map([...touched].map(([key, fields]) => [key, new Set(fields)]))
      touchedBy(decodeMessage(correction), touched)
      waiting.push(correction)
    }
    const kept = withoutPending(frame, touched)
    return kept && withPendingOnRemade(kept, touched, waiting)
  }

  /**
   * What waits here and is left out of a frame. What that does to layers that this copy removed stays in it: it changes
   * nothing, but undo brings them back with it.
   */
  #touchedFor({ nodeChanges = [] }: Message): Touched {
    const touched = this.waiting.touched()
    const met = nodeChanges.filter(({ guid }) => guid && touched.get(guidKey(guid))?.has('*'))
    if (met.length === 0) return touched
    const { removed } = structureTouched(this.waiting.parts().flatMap(({ tree }) => tree ?? []))
    // what the frame makes anew or removes, too, is settled by what waits
    for (const { guid, phase } of met) if (phase) removed.delete(guidKey(guid!))
    return new Map([...touched].filter(([key]) => !removed.has(key)))
  }

  async #mend(readRoom: ReadRoom, tree?: Message, frame?: Uint8Array, touched: Touched = new Map()) {
    const mine = this.waiting.parts().flatMap((part) => part.tree ?? [])
    if (mine.length === 0) return null
    const before = this.#room ?? (await this.#read(readRoom))
    if (!before) {
      this.log('warn', "the tree can't be checked (this copy's waiting changes are compacted)")
      return null
    }
    const room = tree ? applyStructure(new Map(before), tree) : before
    this.#room = room
    const local: Structure = new Map(before)
    for (const each of mine) applyStructure(local, each)
    const kept = frame && this.#kept(frame, touched)
    if (kept) applyStructure(local, decodeMessage(kept))
    const ancestry = new Map([...this.#gone, ...before])
    const input = { local, room, ancestry, ...structureTouched(mine) }
    const repair = repairStructure(input)
    // nobody sees what lies beside the pages
    const corrections = repair.corrections.filter(({ parentIndex }) => !isDocument(parentIndex))
    if (tree) this.#noteGone(before, tree)
    applyStructure(local, { nodeChanges: corrections })
    corrections.push(...ontoPage(local, input))
    await this.#keepInSight(corrections, frame, ancestry, local, readRoom)
    if (corrections.length > 0)
      this.log('info', `${corrections.length} layer(s) put back after a concurrent move or delete`)
    return {
      correction: corrections.length > 0 ? encodeMessage(messageOf(corrections)) : undefined,
      reasserts: repair.reasserts,
      local,
    }
  }

  /** A component that one side deletes while the other places it goes on being shown. Answers the whole correction. */
  async #keepMains(
    theirs: ReturnType<typeof mainsIn>,
    frames: readonly Message[],
    readRoom: ReadRoom,
    correction?: Uint8Array,
  ) {
    const parts = this.waiting.parts()
    const [shown, ended] = [new Set(theirs.shown), new Set(theirs.ended)]
    const mains = parts.flatMap((part) => [
      ...(ended.size > 0 ? part.mains.shown.filter((main) => ended.has(main)) : []),
      ...(shown.size > 0 ? part.mains.ended.filter((main) => shown.has(main)) : []),
    ])
    const room = mains.length > 0 && (await readRoom(this.waiting.seqs()))
    if (!room) return correction
    const [echoed, waiting] = [this.waiting.echoedParts(), parts].map((each) =>
      each.map(({ message }) => decodeMessage(message)),
    ) as [Message[], Message[]]
    const placed = correction ? [decodeMessage(correction)] : []
    const mending = keepMains([...room, ...echoed, ...frames, ...waiting, ...placed], new Set(mains))
    if (!mending) return correction
    const nodeChanges = [...placed.flatMap((message) => message.nodeChanges ?? []), ...mending.nodeChanges!]
    return encodeMessage({ ...mending, nodeChanges })
  }

  /** What was drawn into a frame that is gone stays where it was drawn: that frame's place goes into its own. */
  async #keepInSight(
    corrections: NodeChange[],
    theirs: Uint8Array | undefined,
    ancestry: Structure,
    now: Structure,
    readRoom: ReadRoom,
  ) {
    if (corrections.length === 0) return
    const waiting = this.waiting.parts().map(({ message }) => decodeMessage(message))
    const incoming = theirs ? (decodeMessage(theirs).nodeChanges ?? []) : []
    const lost = new Map<NodeChange, string[]>()
    for (const correction of corrections) {
      const key = guidKey(correction.guid!)
      const placed = [...incoming, ...waiting.flatMap(({ nodeChanges = [] }) => nodeChanges)].filter(
        ({ guid, parentIndex }) => guid && parentIndex && guidKey(guid) === key,
      )
      const parent = placed.at(-1)?.parentIndex
      const around = parent
        ? frames(ancestry, now, guidKey(parent.guid), guidKey(correction.parentIndex!.guid))
        : []
      if (around.length > 0) lost.set(correction, around)
    }
    if (lost.size === 0) return
    const wanted = new Set([...lost].flatMap(([{ guid }, around]) => [guidKey(guid!), ...around]))
    const transforms = new Map<string, Matrix>()
    // the frames around it count as they were when it was put there
    const corrected = new Set([...lost.keys()].map(({ guid }) => guidKey(guid!)))
    const drawn = { nodeChanges: incoming.filter(({ guid }) => guid && corrected.has(guidKey(guid))) }
    const room = (await readRoom(this.waiting.seqs())) ?? []
    for (const { nodeChanges = [] } of [...room, drawn, ...waiting])
      for (const { guid, transform } of nodeChanges)
        if (guid && transform && wanted.has(guidKey(guid))) transforms.set(guidKey(guid), transform)
    for (const [correction, around] of lost) {
      const own = transforms.get(guidKey(correction.guid!))
      const outer = around.flatMap((key) => transforms.get(key) ?? [])
      if (own && outer.length > 0)
        correction.transform = outer.reduce((at, frame) => multiply(frame, at), own)
    }
  }

  async #read(readRoom: ReadRoom): Promise<Structure | null> {
    const messages = await readRoom(this.waiting.seqs())
    if (!messages) return null
    const tree: Structure = new Map()
    for (const message of messages) applyStructure(tree, message)
    for (const part of this.waiting.echoedParts()) if (part.tree) applyStructure(tree, part.tree)
    return tree
  }

  #noteRemoved({ nodeChanges = [] }: Message) {
    for (const { guid, phase } of nodeChanges) {
      if (phase !== 'REMOVED' || !guid) continue
      if (!this.waiting.touched().get(guidKey(guid))?.has('*')) this.#removed.add(guidKey(guid))
    }
  }

  #noteGone(tree: Structure, { nodeChanges = [] }: Message) {
    for (const { guid, phase } of nodeChanges) {
      const key = guid && guidKey(guid)
      if (phase === 'REMOVED' && key && tree.has(key)) this.#gone.set(key, tree.get(key)!)
    }
  }

  #forget() {
    if (this.waiting.size === 0 && this.#texts.size > MOST_TEXTS) this.#texts.clear()
    if (!this.#room || this.waiting.parts().some(({ tree }) => tree)) return
    this.#room = null
    this.#gone.clear()
  }
}

/**
 * The frames from one up to another, which isn't part of them, or up to their page, if that is gone `now`; none where the
 * other doesn't lie around the first.
 */
function frames(tree: Structure, now: Structure, from: string, to: string): string[] {
  const found: string[] = []
  for (let at = from; at !== to; ) {
    const place = tree.get(at)
    if (!place || found.includes(at)) return []
    if (isDocument(place)) return now.has(at) ? [] : found
    found.push(at)
    at = guidKey(place.guid)
  }
  return found
}

/** As much of a change as sets these fields, or items of them. */
function only(change: NodeChange, fields: ReadonlySet<string> = new Set()): NodeChange {
  const names = new Set([...fields].map((field) => field.split('#', 1)[0]))
  const { guid, clearedFields } = change
  const cleared = clearedFields?.filter((id) => names.has(nodeFieldName(id) ?? ''))
  const kept = Object.entries(change).filter(([name]) => names.has(name))
  return { guid, ...Object.fromEntries(kept), ...(cleared?.length && { clearedFields: cleared }) }
}

/** Letters are merged with those on their way. */
function withoutLetters({ texts = [], keys = [], ...items }: ItemChange): ItemChange {
  const letters = texts.map(({ key = '' }) => key)
  const rest = keys.filter((key) => !letters.includes(key))
  return { ...items, keys: items.others ? [...rest, ...letters] : rest }
}

/** Moves a layer in the tree, unless its new parent is gone or lies in it. */
function fits(tree: Structure, { guid, parentIndex }: NodeChange): boolean {
  const key = guidKey(guid!)
  const before = tree.get(key)
  if (before === undefined || !tree.has(guidKey(parentIndex!.guid))) return false
  tree.set(key, parentIndex!)
  if (!cycleFrom(tree, key)) return true
  tree.set(key, before)
  return false
}

const DOCUMENT = guidKey(DOCUMENT_GUID)
const isDocument = (place: NodeChange['parentIndex'] | null) => !!place && guidKey(place.guid) === DOCUMENT
const INTERNAL = guidKey(INTERNAL_CANVAS_GUID)

/** Where nobody knows any more what a lost parent lay in, the first page takes what this copy's changes leave loose. */
function ontoPage(tree: Structure, mine: ReturnType<typeof structureTouched>): NodeChange[] {
  const loose = [...tree].filter(([key, place]) => {
    const parent = place && guidKey(place.guid)
    return parent !== null && !tree.has(parent) && (mine.placed.has(key) || mine.removed.has(parent))
  })
  if (loose.length === 0) return []
  const pages = [...tree]
    .filter(([key, place]) => isDocument(place) && key !== INTERNAL)
    .sort(([, a], [, b]) => compareKeys(a!.position ?? '', b!.position ?? ''))
  const page = pageForLost(pages.map(([key]) => key))
  if (!page) return []
  return loose.map(([key, place]) => ({
    guid: parseGuid(key),
    parentIndex: { guid: parseGuid(page), position: place!.position },
  }))
}

function withChanges(bytes: Uint8Array | undefined, changes: NodeChange[]): Uint8Array {
  const message = bytes ? decodeMessage(bytes) : messageOf([])
  return encodeMessage({ ...message, nodeChanges: [...(message.nodeChanges ?? []), ...changes] })
}
