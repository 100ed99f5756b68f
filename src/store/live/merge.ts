// While changes of this copy wait for their echo, frames of others arrive that were made without them and that the
// room has ordered before them. What the waiting changes set therefore stays. Where moves and deletions meet, only the
// copy whose change still waits mends the tree, by a change of its own: everybody else gets that as any other.
import {
  fieldsOfChange,
  forMade,
  forMadeHere,
  isLaid,
  isRepeat,
  KEPT,
  type KeptTexts,
  keepMains,
  laidIn,
  type MadeLayers,
  madeIn,
  mainsIn,
  mayType,
  NodeTable,
  notePlacings,
  OrderedTexts,
  Places,
  type Placings,
  placeAsSeen,
  repeatOf,
  STILL,
  type Structure,
  sourceOf,
  structureTouched,
  type TextPlace,
  type Touched,
  textAt,
  touchedBy,
  withOverruled,
  withoutPending,
  withPendingOnRemade,
} from '../../shared/document/index.ts'
import {
  base64ToBytes,
  bytesToBase64,
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type ItemChange,
  type Message,
  type NodeChange,
  nodeFieldName,
  RESERVED_SESSION_LIMIT,
} from '../../shared/schema/index.ts'
import type { Log } from '../log.ts'
import type { LateChange } from '../tree-keeper.ts'
import { settleCrossing } from './crossing.ts'
import { type Crossing, crossingKeys, isOnPage, movedHere } from './in-sight.ts'
import { fits, followRoom, type RoomTree, roomTreeOf, stampMoves } from './room-tree.ts'
import { bringBackTaken, mayTakeOut, without } from './taken-out.ts'
import {
  isOfTree,
  type Mine,
  placesOf,
  placingsOf,
  type Waiting,
  withoutLetters,
  withoutText,
} from './waiting.ts'

/** While nothing waits, more than these are read anew when they are needed: they are kept with each frame. */
const MOST_TEXTS = 16
/** Who brings layers back repeats at once what was done to them: nobody has to know them for ever. */
const MOST_RETURNED = 500

/** For the journal. `merge` is a change of this copy, which goes to the room; `remote` came from there. */
export interface Entry {
  kind: 'merge' | 'remote'
  message: Uint8Array
  /** The same, where somebody has read it. */
  decoded?: Message
  /**
   * Of the last entry that came of a room's frame: the frame's number, and the mark that tells it from another one with that.
   */
  batchSeq?: number
  label?: string
}

/**
 * The document without these entries of its journal, as messages; null when one of them is in the snapshot already.
 */
export type ReadRoom = (without: readonly number[]) => Promise<Iterable<Message> | null>

/** An entry of the journal that a page hadn't seen when it made a change. */
export interface Missed {
  seq: number
  message: Uint8Array
}

/** What others had put into a journal by the time of a change: its own session's changes it knew. */
export const missedBy = (
  { seq, seen, sessionID }: Pick<LateChange, 'seq' | 'seen' | 'sessionID'>,
  frames: readonly (Missed & { sessionID: number })[],
): Missed[] => frames.filter((each) => each.seq > seen && each.seq < seq && each.sessionID !== sessionID)

const messageOf = (nodeChanges: NodeChange[]): Message => ({
  type: 'NODE_CHANGES',
  sessionID: 0,
  ackID: 0,
  nodeChanges,
})

const LAYOUT: ReadonlySet<string> = new Set(['guid', 'size', 'transform', 'editInfo'])

/** What a frame that writes in a text says of sizes and positions; null if it also does something else. */
function layoutOf({
  ackID,
  nodeChanges = [],
  itemChanges = [],
  blobs,
  overruled,
}: Message): NodeChange[] | null {
  const isOther = ({ guid, field, keys = [] }: ItemChange) =>
    field === 'laid'
      ? !!guid || !keys.every((key) => key === 'size' || key.includes(':'))
      : field !== 'textData'
  if (ackID || blobs?.length || overruled?.length || itemChanges.some(isOther)) return null
  const rest = nodeChanges.map((change) => {
    const { textData, name, ...layout } = change
    return textData ? layout : change
  })
  const isLayout = rest.every((change) => Object.keys(change).every((field) => LAYOUT.has(field)))
  return isLayout ? rest.filter((change) => Object.keys(change).length > 1) : null
}

/** Adds sizes and positions to the last of some messages. */
function withLayout(messages: readonly Message[], layout: Message): Message[] {
  const last = messages.at(-1)
  if (!last) return [layout]
  const { nodeChanges = [], itemChanges = [], overruled = [] } = layout
  const byKey = new Map<GuidText, NodeChange>()
  for (const change of [...nodeChanges, ...last.nodeChanges!]) {
    const key = guidKey(change.guid!)
    byKey.set(key, { ...byKey.get(key), ...change })
  }
  const all = [...(last.overruled ?? []), ...overruled]
  const joined: Message = {
    ...last,
    nodeChanges: [...byKey.values()],
    itemChanges: [...last.itemChanges!, ...itemChanges],
    ...(all.length > 0 && { overruled: all }),
  }
  return [...messages.slice(0, -1), joined]
}

/** A frame of the room, as much of it as places such layers. */
interface Crossed {
  number: number
  message: Message
  /** The same as it is kept. */
  written: string
}

/** The same for JSON: frames by their numbers. */
export type KeptPlaces = [number: number, message: string][]

/** Who has moved more at once goes without. */
const MOST_CROSSED = 500

export class Merge {
  /** Where everything lies in the room; kept only while changes to that wait here. */
  #room: RoomTree | null = null
  /** Where others have put layers that changes which wait here place as well: the journal lacks that. */
  #crossed: Crossed[] = []
  /** The layers that others deleted, and may have brought back without what is still to follow again. */
  readonly #removed = new Set<GuidText>()
  /** Those of them that somebody did bring back, the last ones. */
  readonly #returned = new Set<GuidText>()
  /** Those that others made while this copy's creation of the same ones waits. */
  readonly #alike = new Set<GuidText>()
  /** What others and this copy write in at once. */
  readonly #texts = new OrderedTexts(true)
  /** What layout made of gathered texts: by layer, and which of that changes say to be layout's. */
  readonly #layout = new Map<GuidText, NodeChange>()
  readonly #laid = new Set<string>()

  constructor(
    private readonly waiting: Waiting,
    private readonly log: Log,
  ) {}

  /** Goes on from what an earlier start `kept` of the texts, and from the layers that had `returned` by then. */
  begin(kept: KeptTexts, returned: readonly GuidText[] = [], places: KeptPlaces = []): void {
    for (const key of returned) for (const keys of [this.#removed, this.#returned]) keys.add(key)
    this.#texts.read(kept, this.waiting.typed())
    try {
      this.#crossed = places.map(([number, written]) => ({
        number,
        message: decodeMessage(base64ToBytes(written)),
        written,
      }))
    } catch {
      this.#crossed = []
    }
  }

  /** To be kept with the last frame's number. */
  get places(): KeptPlaces {
    return this.#crossed.map(({ number, written }) => [number, written])
  }

  /** A change that the room has now. The journal doesn't tell it of layers that are to be placed here. */
  #noteCrossed(told: Message, number: number, isMet: (key: GuidText) => boolean) {
    const places = { ...told, nodeChanges: told.nodeChanges!.map((change) => this.#withParent(change)) }
    const next = new Map(places.nodeChanges.map((change) => [change.guid && guidKey(change.guid), change]))
    // somebody may drag a layer on and on
    const isOver = (key: GuidText, change: NodeChange) => {
      const later = places.ackID ? undefined : next.get(key)
      return !!later && Object.keys(change).every((field) => field in later)
    }
    const known = this.#crossed.flatMap((each) =>
      crossedBy(each.message, each.number, (key, change) => isMet(key) && !isOver(key, change), each),
    )
    this.#crossed = [...known, ...crossedBy(places, number, isMet)]
  }

  /** A place says nothing without what it is in, and soon this copy's changes may have put the layer elsewhere. */
  #withParent(change: NodeChange): NodeChange {
    const { guid, phase, parentIndex, transform } = change
    const home = guid && transform && !phase && !parentIndex && this.#room?.places.get(guidKey(guid))
    return home && home.parentIndex ? { ...change, parentIndex: home.parentIndex } : change
  }

  #isPlacedHere(corrections: readonly Uint8Array[] = []) {
    const { all } = this.waiting.placings()
    const corrected = new Set(corrections.flatMap((each) => placedIn(decodeMessage(each))))
    return (key: GuidText) => all.has(key) || corrected.has(key)
  }

  /** How texts that others write in too are in the room, to be kept together with the last frame's number. */
  get texts(): KeptTexts {
    return this.#texts.written()
  }

  /** The layers that others deleted and brought back: what they still have to repeat may come after a start. */
  get returned(): GuidText[] {
    return [...this.#returned]
  }

  /** A part of a change of this copy came back: the room has it now, as this number. Answers as `Waiting.echo`. */
  echo(seq: number, number = 0): ReturnType<Waiting['echo']> {
    const echo = this.waiting.echo(seq)
    if (this.#room && echo?.part.places) followRoom(this.#room, echo.part.places, number)
    if (echo?.part.typed) this.#texts.follow(echo.part.typed)
    if (this.#crossed.length > 0 && echo?.part.places) {
      const keys = new Set(this.#crossed.flatMap(({ message }) => [...keysOf(message)]))
      this.#noteCrossed(echo.part.places, number, (key) => keys.has(key))
    }
    this.#forget()
    return echo
  }

  /** Whether others wrote in the very words that wait here. */
  clashes(): boolean {
    return this.#texts.clashes(this.waiting.typed())
  }

  /** A frame that is in the journal already. */
  pass(frame: Message, number: number): void {
    this.#texts.follow(frame)
    const places = placesOf(frame)
    if (places && this.waiting.size > 0) this.#noteCrossed(places, number, this.#isPlacedHere())
  }

  /**
   * Finds out how texts are in the room in which a frame is the first to write beside waiting changes. True when there are
   * any: once the frame is in the journal nobody can tell any more, so that has to be kept before.
   */
  async learn(frame: Message, readRoom: ReadRoom): Promise<boolean> {
    const places = this.#texts.unknown(frame, this.waiting.typed())
    if (places.length > 0) await this.#learn(places, readRoom)
    return places.length > 0
  }

  /**
   * What has to go into the journal, in one go, for another copy's frame. Nothing may be journaled between this call
   * and its entries. Who can't write to the room mends nothing. `number` is the frame's in the room.
   */
  async take(
    frame: Uint8Array,
    readRoom: ReadRoom,
    canMend = true,
    decoded = decodeMessage(frame),
    number = 0,
  ): Promise<Entry[]> {
    await this.learn(decoded, readRoom)
    const typed = this.waiting.typed()
    this.#texts.follow(decoded)
    const gone = this.#noteRemoved(decoded)
    if (this.waiting.size === 0) return [{ kind: 'remote', message: frame, decoded }]
    const told = placesOf(decoded)
    const back = told && canMend ? await this.#takenOut(decoded, readRoom) : null
    if (back) {
      // they come with all that was done to them, unless somebody had deleted and brought them back before
      for (const key of keysOf(back)) if (gone.has(key)) this.#removed.delete(key)
      decoded = without(decoded, keysOf(back))
      frame = encodeMessage(decoded)
    }
    const mains = mainsIn(decoded)
    const touched = this.#touchedFor(decoded)
    const places = placesOf(decoded)
    const mending = places && canMend ? await this.#mend(readRoom, places, number) : null
    const moved = told && canMend ? await this.#movedOfReturned(told, readRoom, number) : new Set<GuidText>()
    // `mending.local` is a view of the room's tree, from which `followRoom` also removes the layers that `back` restores
    const tree = back && mending ? new Map(mending.local) : mending?.local
    if (this.#room && told) followRoom(this.#room, told, number)
    const corrections = mending?.corrections ?? []
    if (canMend) corrections.push(...(await this.#keepMains(mains, [decoded], readRoom, corrections)))
    if (told) this.#noteCrossed(told, number, this.#isPlacedHere(corrections))
    // these come whole behind the frame, with what it does to them
    if (back) corrections.unshift(encodeMessage(back))
    const left = this.#kept(frame, touched, corrections)
    const { removed } = this.waiting.treeTouched()
    const kept = left && this.#texts.together(left, decoded, typed, removed)
    const entries: Entry[] = corrections.map((message) => ({ kind: 'merge', message }))
    const remote = mending?.reasserts.length ? withChanges(kept, mending.reasserts) : kept
    if (remote) entries.push({ kind: 'remote', message: remote, ...(remote === frame && { decoded }) })
    if (!canMend) return entries
    const [replaced, again] = [this.#replaced(decoded), this.#again(decoded, tree, number, moved)]
    for (const message of [replaced, again]) if (message) entries.push({ kind: 'merge', message })
    return [...entries, ...this.#inside(frame, decoded), ...insideOf(typed, madeIn(decoded))]
  }

  /** Whether a frame does nothing but write in a known text, so that it can be gathered with others. */
  canGather(frame: Message): boolean {
    const { waiting } = this
    if (waiting.isOfLayers || !this.#texts.canGather(frame) || !layoutOf(frame)) return false
    const places = placesOf(frame)
    return !places || crossingKeys(waiting.placings(), notePlacings(new Map(), places)).length === 0
  }

  /** Reads the texts in which a frame writes from the room's document, so that it can be gathered although nothing waits. */
  async learnTyped(frame: Message, readRoom: ReadRoom): Promise<void> {
    const places = layoutOf(frame) ? this.#texts.unknown(frame, [frame]) : []
    if (places.length > 0) await this.#learn(places, readRoom)
  }

  /** Merges such a frame. `gathered` returns the result of all gathered frames at once. */
  gather(frame: Message, number = 0): void {
    this.#texts.gather(frame)
    for (const change of layoutOf(frame)!) {
      const key = guidKey(change.guid!)
      this.#layout.set(key, { ...this.#layout.get(key), ...change })
    }
    for (const { keys = [] } of frame.itemChanges?.filter(isLaid) ?? [])
      for (const key of keys) this.#laid.add(key)
    const places = this.waiting.size > 0 && placesOf(frame)
    if (!places) return
    if (this.#room) followRoom(this.#room, places, number)
    this.#noteCrossed(places, number, this.#isPlacedHere())
  }

  /** Whether `gathered` has a text to correct, although no frame was gathered. */
  get isUnsettled(): boolean {
    return this.#texts.isUnsettled(this.waiting.typed())
  }

  /** Returns the journal entries for the gathered frames. */
  gathered(): Entry[] {
    const touched = this.waiting.touched()
    const joined = this.#texts.joined(this.waiting.typed()).map(({ message, named }) => {
      // undo restores the name that others gave the layer
      const isRenamed = named && touched.get(guidKey(message.nodeChanges![0]!.guid!))?.has('name')
      if (!isRenamed) return message
      return decodeMessage(
        withOverruled(encodeMessage(message), encodeMessage(named), () => this.waiting.firsts())!,
      )
    })
    const layout = this.#layout.size > 0 && {
      ...messageOf([...this.#layout.values()]),
      ...(this.#laid.size > 0 && { itemChanges: [{ field: 'laid', keys: [...this.#laid] }] }),
    }
    this.#layout.clear()
    this.#laid.clear()
    const kept = layout && this.#kept(encodeMessage(layout), touched, [])
    this.#forget()
    const entries = kept ? withLayout(joined, decodeMessage(kept)) : joined
    return entries.map((decoded) => ({ kind: 'remote', message: encodeMessage(decoded), decoded }))
  }

  /** Of the layers that others place, and that this copy deleted and brought back, those that were moved here, too. */
  async #movedOfReturned(
    { nodeChanges = [] }: Message,
    readRoom: ReadRoom,
    number: number,
  ): Promise<Set<GuidText>> {
    const [touched, { removed }] = [this.waiting.touched(), this.waiting.treeTouched()]
    const keys = new Set<GuidText>()
    for (const { guid, phase, parentIndex, transform } of nodeChanges) {
      const key = guid && !phase && (parentIndex || transform) && guidKey(guid)
      if (key && touched.get(key)?.has('*') && !removed.has(key)) keys.add(key)
    }
    if (keys.size === 0) return keys
    this.#room ??= await this.#read(readRoom, number - 1)
    const mine = this.waiting.parts().flatMap(({ places }) => places ?? [])
    return this.#room ? movedHere(this.#room, new Map(), mine, keys).moved : new Set()
  }

  /** What brings back layers that one side took out of what the other deletes. */
  async #takenOut(frame: Message, readRoom: ReadRoom): Promise<Message | null> {
    if (!mayTakeOut(this.waiting.treeTouched(), this.waiting.touched(), [frame])) return null
    const room = await readRoom(this.waiting.seqs())
    if (!room) return null
    const [echoed, waiting] = [this.waiting.echoedParts(), this.waiting.parts()].map((parts) =>
      parts.map(({ message }) => decodeMessage(message)),
    ) as [Message[], Message[]]
    const texts = this.#texts.corrections(this.waiting.typed())
    return bringBackTaken([...room, ...echoed], [frame, ...texts], waiting)
  }

  /** What a frame changes in instances that this copy detached, and hasn't changed there itself. */
  #inside(frame: Uint8Array, theirs: Message): Entry[] {
    const made = this.waiting.made()
    if (made.size === 0 || isRepeat(theirs) || !mayType(theirs)) return []
    const { own } = this.waiting.given()
    const left = withoutPending(frame, own)
    const touched = this.waiting.touched()
    // one that was brought back by undo gets it anyway
    const isDetached = (key: GuidText) => !touched.get(key)?.has('*')
    const found = left ? forMadeHere(decodeMessage(left), made, isDetached) : []
    return found.flatMap((each) => {
      const message = withoutPending(encodeMessage(each), own)
      return message ? { kind: 'merge', message } : []
    })
  }

  /**
   * A library gives everybody the same layers, and this copy's may get to the room after others', and after the update that
   * took some of those away or made others of them: that has to follow once more.
   */
  #replaced({ nodeChanges = [], blobs }: Message): Uint8Array | undefined {
    const touched = this.waiting.touched()
    const changes = nodeChanges.filter(({ guid, phase, layerKey }) => {
      const key = phase && guid && guid.sessionID < RESERVED_SESSION_LIMIT && guidKey(guid)
      if (!key || !touched.get(key)?.has('*')) return false
      const isKnown = this.#alike.has(key)
      if (phase === 'CREATED' && layerKey) this.#alike.add(key)
      return isKnown
    })
    return changes.length > 0 ? encodeMessage({ ...messageOf(changes), blobs }) : undefined
  }

  /**
   * What somebody did to layers that this copy deleted and brought back meanwhile. They come back as they were, and the
   * room orders that behind the change: so it has to follow once more, but for what was changed here, too. What they do
   * next may meet that on its way: then it follows as well, or the older would stand over it. So does what others repeat,
   * if it is newer.
   */
  #again(
    theirs: Message,
    tree: Structure | undefined,
    number: number,
    moved: ReadonlySet<GuidText>,
  ): Uint8Array | undefined {
    const touched = this.waiting.touched()
    const keyOf = ({ guid }: Pick<NodeChange, 'guid'>) => (guid ? guidKey(guid) : '')
    const isBack = (key: GuidText) => !!touched.get(key)?.has('*')
    const { own, again } = this.waiting.given()
    const source = sourceOf(theirs, number)
    /** What follows already, and is as new as this or newer. */
    const newer = (key: GuidText) =>
      [...(again.get(key) ?? [])].flatMap(([field, from]) =>
        isRepeat(theirs) && from >= source ? field : [],
      )
    // letters that others repeat for a layer which both brought back are in it already
    const takesLetters = (key: GuidText) => isBack(key) && (!isRepeat(theirs) || this.#removed.has(key))
    const changed = theirs.nodeChanges?.filter(
      (change) => !change.phase && (isBack(keyOf(change)) || again.has(keyOf(change))),
    )
    if (!changed?.length) return undefined
    const { removed } = this.waiting.treeTouched()
    const laid = laidIn(theirs)
    const given: Placings = new Map()
    const [room, { all }] = [this.#room?.places, this.waiting.placings()]
    // the room may lack the layer right now
    const [there, here, now] = [[notePlacings(new Map(), theirs)], [all], [all, given]].map(
      (sides) => new Places(room ?? new Map(), ...sides),
    )
    const rest: Touched = new Map()
    const changes = changed.flatMap((change) => {
      const key = keyOf(change)
      if (removed.has(key)) return []
      const settled = new Set([...(own.get(key) ?? []), ...newer(key)])
      rest.set(key, settled)
      const whole = takesLetters(key) ? change : withoutText(change)
      const met = isBack(key) ? whole : only(change, [...(again.get(key)?.keys() ?? [])])
      const { parentIndex, transform, ...others } = met
      // where the others lie was seen to, and what only layout gave them says nothing against what was told again
      if (!isBack(key) && laid.get(key)?.fields.includes('size')) delete others.size
      const next: NodeChange = others
      if (isBack(key) && (parentIndex || transform)) {
        const isInto = parentIndex && !settled.has('parentIndex') && tree && fits(tree, met)
        if (isInto) {
          next.parentIndex = parentIndex
          notePlacings(given, { nodeChanges: [{ guid: met.guid, parentIndex }] })
        }
        const isLaid = laid.get(key)?.fields.includes('transform') && own.get(key)?.has('transform')
        // a place among others says nothing of where it lies
        const isOurs = moved.has(key) || theirs.ackID === STILL || isLaid || !transform
        // it may lie in something else here, and a place says nothing without that
        const place = room ? placeAsSeen((isOurs ? here : there)!, now!, key) : transform
        // a group on a page begins where the room has it: what lies in it counts from there
        const isFit = !!laid.get(key)?.fit && isOnPage(now!.at(key), now!)
        if (place && !isFit && (isInto || !isOurs)) next.transform = place
        if (room) settled.delete('transform')
      }
      return fieldsOfChange(next).length > 0 ? [next] : []
    })
    if (changes.length === 0) return undefined
    const keys = new Set(changes.map(keyOf))
    const itemChanges = theirs.itemChanges
      ?.filter((each) => keys.has(keyOf(each)))
      .map((each) => (takesLetters(keyOf(each)) ? each : withoutLetters(each)))
    const message = encodeMessage({ ...theirs, ackID: repeatOf(source), nodeChanges: changes, itemChanges })
    return withoutPending(message, rest)
  }

  /** The same for what waits at the start: nobody may have looked at it yet. */
  async check(readRoom: ReadRoom): Promise<Entry[]> {
    return followUp(await this.#mend(readRoom))
  }

  /** The same for layers that others left in what is gone, once nothing waits here. */
  async bringBack(stranded: NodeChange[], readRoom: ReadRoom): Promise<Entry[]> {
    const room = this.waiting.size === 0 && (await this.#read(readRoom))
    if (!room) return []
    const mine = [messageOf(stranded.filter(({ guid }) => room.tree.has(guidKey(guid!))))]
    const places = placingsOf(mine.map((each) => ({ places: each })))
    return followUp(this.#settled({ room, theirs: [], frame: 0, mine, places }))
  }

  /**
   * The same for a change made here just now, in the order in which it got into the journal: its page hadn't seen what
   * others did ahead of it, which it `missed`. The change waits already. `number` is the last frame's in the room.
   */
  async late(seq: number, missed: readonly Missed[], readRoom: ReadRoom, number = 0): Promise<Entry[]> {
    const known = missed.map(({ message }) => decodeMessage(message))
    const own = this.waiting.partsOf(seq).map(({ message }) => decodeMessage(message))
    const readBoth = async () => [...((await readRoom([...missed.map((each) => each.seq), seq])) ?? [])]
    const isTaken = mayTakeOut(
      structureTouched(own),
      own.reduce((all, each) => touchedBy(each, all), new Map() as Touched),
      known,
    )
    const back = isTaken ? bringBackTaken(await readBoth(), known, own) : null
    const messages = back ? known.map((each) => without(each, keysOf(back))) : known
    const theirs = messages.flatMap((message) => placesOf(message) ?? [])
    const parts = this.waiting.partsOf(seq)
    const mine = parts.flatMap(({ places }) => places ?? [])
    const places = placingsOf(parts)
    const mending = meet(mine.some(isOfTree), places, theirs)
      ? this.#settled({
          room: roomTreeOf(
            (await readRoom([...missed.map((each) => each.seq), seq])) ?? (await readRoom([])) ?? [],
          ),
          theirs,
          frame: number,
          mine,
          places,
        })
      : null
    const mains = messages.map(mainsIn)
    const met = { shown: mains.flatMap(({ shown }) => shown), ended: mains.flatMap(({ ended }) => ended) }
    const corrections = mending?.corrections ?? []
    if (back) corrections.unshift(encodeMessage(back))
    corrections.push(...(await this.#keepMains(met, [], readRoom, corrections)))
    const [made, detached] = [own, messages].map((each) =>
      each.reduce((all, message) => madeIn(message, all), new Map() as MadeLayers),
    ) as [MadeLayers, MadeLayers]
    return [
      ...followUp({ corrections, reasserts: mending?.reasserts ?? [] }),
      ...insideOf(messages, made, forMadeHere),
      ...insideOf(own, detached),
    ]
  }

  async #learn(places: readonly TextPlace[], readRoom: ReadRoom) {
    const keys = new Set(places.map(({ guid }) => guidKey(guid)))
    const messages = await readRoom(this.waiting.seqs())
    const echoed = this.waiting.echoedParts().map(({ message }) => decodeMessage(message))
    const table = new NodeTable()
    for (const message of messages ? [...messages, ...echoed] : []) {
      const nodeChanges = message.nodeChanges?.filter(({ guid }) => guid && keys.has(guidKey(guid)))
      if (nodeChanges?.length) table.apply({ ...message, nodeChanges })
    }
    for (const place of places) {
      const { guid, field, key, base } = place
      const record = table.get(guid)
      this.#texts.know(place, record ? textAt(field, record[field as keyof NodeChange], key) : base)
    }
  }

  /** A frame less what waits here. */
  #kept(frame: Uint8Array, touched: Touched, corrections: readonly Uint8Array[]): Uint8Array | undefined {
    const waiting = () => [...this.waiting.parts().map(({ message }) => message), ...corrections]
    if (corrections.length > 0) touched = new Map([...touched].map(([key, fields]) => [key, new Set(fields)]))
    for (const correction of corrections) touchedBy(decodeMessage(correction), touched)
    const left = withoutPending(frame, touched)
    const rehoused = new Set(corrections.flatMap((each) => [...placedIn(decodeMessage(each))]))
    const kept = withOverruled(left, frame, () => this.waiting.firsts(), rehoused)
    return kept && withPendingOnRemade(kept, touched, waiting)
  }

  /**
   * What waits here and is left out of a frame. What that does to layers that this copy removed stays in it, but for what
   * was changed here, too: it changes nothing, but undo brings them back with it.
   */
  #touchedFor({ nodeChanges = [] }: Message): Touched {
    const touched = this.waiting.touched()
    const met = nodeChanges.filter(({ guid }) => guid && touched.get(guidKey(guid))?.has('*'))
    if (met.length === 0) return touched
    const { removed } = this.waiting.treeTouched()
    // what the frame makes anew or removes, too, is settled by what waits
    const spared = met.flatMap(({ guid, phase }) => {
      const key = guidKey(guid!)
      return !phase && removed.has(key) ? key : []
    })
    if (spared.length === 0) return touched
    const { own } = this.waiting.given()
    const rest = new Map(touched)
    for (const key of spared) rest.set(key, own.get(key) ?? new Set())
    return rest
  }

  async #mend(readRoom: ReadRoom, theirs?: Message, frame = 0) {
    const places = this.waiting.placings()
    const { placed, removed } = this.waiting.treeTouched()
    if (!meet(placed.size + removed.size > 0, places, theirs ? [theirs] : null)) return null
    const mine = this.waiting.parts().flatMap((part) => part.places ?? [])
    this.#room ??= await this.#read(readRoom, frame - 1)
    if (this.#room)
      return this.#settled({ room: this.#room, theirs: theirs ? [theirs] : [], frame, mine, places })
    this.log('warn', "the tree can't be checked (this copy's waiting changes are compacted)")
    return null
  }

  #settled(crossing: Crossing) {
    const { messages, reasserts, tree } = settleCrossing(crossing)
    const count = messages.reduce((sum, { nodeChanges }) => sum + nodeChanges.length, 0)
    if (count > 0) this.log('info', `${count} layer(s) put back after a concurrent move or delete`)
    const corrections = messages.map(({ ackID, nodeChanges }) =>
      encodeMessage({ ...messageOf(nodeChanges), ackID }),
    )
    return { corrections, reasserts, local: tree }
  }

  /** A component that one side deletes while the other places it goes on being shown: answers what has to follow. */
  async #keepMains(
    theirs: ReturnType<typeof mainsIn>,
    frames: readonly Message[],
    readRoom: ReadRoom,
    corrections: readonly Uint8Array[],
  ): Promise<Uint8Array[]> {
    const [shown, ended] = [new Set(theirs.shown), new Set(theirs.ended)]
    if (shown.size + ended.size === 0) return []
    const parts = this.waiting.parts()
    const mains = parts.flatMap((part) => [
      ...(ended.size > 0 ? part.mains.shown.filter((main) => ended.has(main)) : []),
      ...(shown.size > 0 ? part.mains.ended.filter((main) => shown.has(main)) : []),
    ])
    const room = mains.length > 0 && (await readRoom(this.waiting.seqs()))
    if (!room) return []
    const [echoed, waiting] = [this.waiting.echoedParts(), parts].map((each) =>
      each.map(({ message }) => decodeMessage(message)),
    ) as [Message[], Message[]]
    const placed = corrections.map((each) => decodeMessage(each))
    const others = [...echoed, ...frames, ...this.#texts.corrections(this.waiting.typed())]
    const mending = keepMains([...room, ...others, ...waiting, ...placed], new Set(mains))
    return mending ? [encodeMessage(mending)] : []
  }

  /** `heard` is the last frame that the journal has. */
  async #read(readRoom: ReadRoom, heard = 0): Promise<RoomTree | null> {
    const messages = await readRoom(this.waiting.seqs())
    if (!messages) return null
    const room = roomTreeOf(messages)
    for (const { places } of this.waiting.echoedParts()) if (places) followRoom(room, places)
    for (const { message, number } of this.#crossed) followRoom(room, message, number)
    stampMoves(room, heard)
    return room
  }

  /** Answers those that nobody else had deleted before. */
  #noteRemoved({ ackID, nodeChanges = [] }: Message): Set<GuidText> {
    const gone = new Set<GuidText>()
    for (const { guid, phase } of nodeChanges) {
      if (!phase || !guid) continue
      const key = guidKey(guid)
      const own = this.waiting.touched().get(key)
      const isKnown = this.#removed.has(key)
      if (phase === 'REMOVED') {
        if (isKnown || own?.has('*')) continue
        this.#removed.add(key)
        gone.add(key)
      } else if (isKnown || (!own?.has('*') && (own || ackID === KEPT))) {
        // also one that was deleted before a start, or here: whoever brings it back may not know all that was done to it
        this.#removed.add(key)
        this.#returned.delete(key)
        this.#returned.add(key)
      }
    }
    for (const key of this.#returned) {
      if (this.#returned.size <= MOST_RETURNED) break
      this.#returned.delete(key)
    }
    return gone
  }

  #forget() {
    if (this.waiting.size === 0) this.#alike.clear()
    if (this.waiting.size === 0) this.#crossed = []
    if (this.waiting.size === 0 && this.#texts.size > MOST_TEXTS && !this.#texts.isGathering)
      this.#texts.clear()
    if (this.#room && !this.waiting.parts().some(({ places }) => places)) this.#room = null
  }
}

/** As much of a frame as places such layers; `known` is the same frame where somebody has looked at it before. */
function crossedBy(
  places: Message,
  number: number,
  isMet: (key: GuidText, change: NodeChange) => boolean,
  known?: Crossed,
): Crossed[] {
  const { nodeChanges = [] } = places
  const met = nodeChanges.filter((change) => change.guid && isMet(guidKey(change.guid), change))
  if (met.length === 0 || met.length > MOST_CROSSED) return []
  if (known && met.length === nodeChanges.length) return [known]
  const message = { ...places, nodeChanges: met }
  return [{ number, message, written: bytesToBase64(encodeMessage(message)) }]
}

/** As much of a change as sets these fields, or items of them. */
function only(change: NodeChange, fields: readonly string[]): NodeChange {
  const names = new Set(fields.map((field) => field.split('#', 1)[0]))
  const { guid, clearedFields } = change
  const cleared = clearedFields?.filter((id) => names.has(nodeFieldName(id) ?? ''))
  const kept = Object.entries(change).filter(([name]) => names.has(name))
  return { guid, ...Object.fromEntries(kept), ...(cleared?.length && { clearedFields: cleared }) }
}

const keysOf = ({ nodeChanges = [] }: Message): Set<GuidText> =>
  new Set(nodeChanges.flatMap(({ guid }) => (guid ? guidKey(guid) : [])))

const placedIn = ({ nodeChanges = [] }: Message): GuidText[] =>
  nodeChanges.flatMap(({ guid, phase, parentIndex }) => (guid && parentIndex && !phase ? guidKey(guid) : []))

/** What messages change in instances that are detached goes to the layers made of those. */
const insideOf = (messages: readonly Message[], made: MadeLayers, hand: typeof forMade = forMade): Entry[] =>
  messages
    .flatMap((each) => (isRepeat(each) ? [] : hand(each, made)))
    .map((each) => ({ kind: 'merge', message: encodeMessage(each) }))

/**
 * Whether one side's changes to where nodes lie may need something more because of the other's. `theirs` is null where
 * nobody knows them.
 */
function meet(isOfTreeHere: boolean, places: Mine, theirs: readonly Message[] | null): boolean {
  if (isOfTreeHere && (!theirs || theirs.some(isOfTree))) return true
  return !!theirs && crossingKeys(places, theirs.reduce(notePlacings, new Map())).length > 0
}

function followUp(mending: { corrections: Uint8Array[]; reasserts: NodeChange[] } | null): Entry[] {
  const entries = (mending?.corrections ?? []).map((message): Entry => ({ kind: 'merge', message }))
  if (mending?.reasserts.length)
    entries.push({ kind: 'remote', message: encodeMessage(messageOf(mending.reasserts)) })
  return entries
}

function withChanges(bytes: Uint8Array | undefined, changes: NodeChange[]): Uint8Array {
  const message = bytes ? decodeMessage(bytes) : messageOf([])
  return encodeMessage({ ...message, nodeChanges: [...(message.nodeChanges ?? []), ...changes] })
}
