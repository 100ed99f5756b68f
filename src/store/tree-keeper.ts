import {
  applyStructure,
  type Broken,
  concernsOutline,
  cycleFrom,
  keepMains,
  Outline,
  type Structure,
} from '../shared/document/index.ts'
import { decodeMessage, encodeMessage, type GuidText, guidKey, type Message } from '../shared/schema/index.ts'
import type { BatchKind } from '../shared/store/index.ts'
import { settleCrossing } from './live/crossing.ts'
import { roomTreeOf } from './live/room-tree.ts'
import { bringBackTaken } from './live/taken-out.ts'
import { placesOf, placingsOf } from './live/waiting.ts'

/** A document as it once was, and every change since, as they are stored. */
export interface Kept {
  start: Uint8Array
  changes: Uint8Array[]
}

/** A change on its way into the journal. */
export interface Entry {
  /** 0 for a change of nobody's session here. */
  sessionID: number
  batchSeq: number
  kind: BatchKind
  label: string
  wallClock: number
  message: Uint8Array
  /** The same, where somebody has read it. */
  decoded?: Message
}

/** A change of a shared file whose page had seen the journal only up to an earlier entry. */
export interface LateChange extends Pick<Entry, 'sessionID' | 'message' | 'decoded'> {
  fileKey: string
  seq: number
  seen: number
}

/** What a room brought, and what this copy adds to that. */
export type FromRoom = Pick<Entry, 'kind' | 'message' | 'decoded'> &
  Partial<Pick<Entry, 'batchSeq' | 'label'>>

export const BY_STORE = { sessionID: 0, batchSeq: 0, label: '' }

/** Sees to it that changes which cross leave a file's tree whole. */
export class TreeKeeper {
  /** The session whose page knows of every change to the tree: what it does is sound by itself. */
  #alone = 0
  #outline: Outline | null = null

  /** A session that begins has read the whole document. */
  begin(sessionID: number): void {
    this.#alone = sessionID
  }

  /**
   * A change, and behind it what mends the tree where it breaks it: they go into the journal together. Its page hadn't seen
   * the last `unseen` entries before it.
   */
  async mended(
    entry: Entry,
    message: Message,
    readKept: () => Promise<Kept>,
    whenFailed: (error: unknown) => void,
    unseen = 0,
  ): Promise<Entry[]> {
    try {
      return await this.#mended(entry, message, readKept, unseen)
    } catch (error) {
      // a change that can't be checked is still somebody's work
      this.forget()
      whenFailed(error)
      return [entry]
    }
  }

  async #mended(
    entry: Entry,
    message: Message,
    readKept: () => Promise<Kept>,
    unseen: number,
  ): Promise<Entry[]> {
    const { sessionID, wallClock } = entry
    if (!concernsOutline(message)) return [entry]
    if (sessionID && sessionID === this.#alone) {
      this.#outline?.note(message)
      return [entry]
    }
    this.#alone = 0
    const read = async () => {
      const { start, changes } = await readKept()
      return { start: decodeMessage(start), changes: changes.map(decodeMessage) }
    }
    if (!this.#outline) {
      const { start, changes } = await read()
      this.#outline = new Outline([start, ...changes])
    }
    const isTaken = this.#outline.mayTakeOut(message, unseen > 0)
    const broken = this.#outline.follow(message)
    if (!broken && !isTaken) return [entry]
    const { start, changes } = await read()
    const past = [start, ...changes]
    const mending = broken ? mendingOf(past, message, broken) : []
    if (broken) this.#outline.mended(broken, mending)
    const back = isTaken ? takenOut(start, changes, message, unseen) : null
    // an instance that comes back may lack its component
    const lacking = back && this.#outline.follow(back)
    const more = lacking ? mendingOf([...past, message, ...mending], back, lacking) : []
    if (lacking) this.#outline.mended(lacking, more)
    if (back) mending.push(back, ...more)
    return [
      entry,
      ...mending.map(
        (decoded): Entry => ({
          ...BY_STORE,
          kind: 'merge',
          wallClock,
          message: encodeMessage(decoded),
          decoded,
        }),
      ),
    ]
  }

  /** A change that was looked at didn't get into the journal, or one got there that wasn't. */
  forget(): void {
    this.#outline = null
  }
}

/** What has to follow a change that meets others' in a document: the same as in a shared file. */
function mendingOf(before: readonly Message[], message: Message, { isOfTree, mains }: Broken): Message[] {
  const places = placesOf(message)
  const mending: Message[] = []
  if (isOfTree && places) {
    const met = metBy(before, places)
    const { messages, reasserts } = settleCrossing({
      room: roomTreeOf(before.slice(0, met)),
      theirs: before.slice(met),
      frame: 1,
      mine: [places],
      places: placingsOf([{ places }]),
    })
    const nodeChanges = [...messages.flatMap((each) => each.nodeChanges), ...reasserts]
    if (nodeChanges.length > 0) mending.push({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges })
  }
  const kept = mains.size > 0 ? keepMains([...before, message, ...mending], mains) : null
  return kept ? [...mending, kept] : mending
}

/** What brings back layers that one side took out of what the other deletes. */
function takenOut(start: Message, changes: readonly Message[], message: Message, unseen: number) {
  const moved = new Set(keysOf(message))
  const deletion = changes.findLastIndex(({ nodeChanges = [] }) =>
    nodeChanges.some(({ guid, phase }) => phase === 'REMOVED' && guid && moved.has(guidKey(guid))),
  )
  // whoever moves a layer doesn't know that it is gone
  const first = Math.min(changes.length - unseen, deletion < 0 ? changes.length : deletion)
  const isOwn = ({ sessionID }: Message) => !!sessionID && sessionID === message.sessionID
  const missed = changes.slice(Math.max(0, first))
  const known = [...changes.slice(0, Math.max(0, first)), ...missed.filter(isOwn)]
  return bringBackTaken(
    [start, ...known],
    missed.filter((each) => !isOwn(each)),
    [message],
  )
}

/** Where the changes begin that whoever moved layers into each other can't have known of. */
function metBy(before: readonly Message[], places: Message): number {
  const tree = [...before, places].reduce(applyStructure, new Map() as Structure)
  const own = new Set(keysOf(places))
  const circle = new Set([...own].flatMap((key) => cycleFrom(tree, key) ?? []))
  const isOther = (key: GuidText) => circle.has(key) && !own.has(key)
  const met = circle.size > 0 ? before.findLastIndex((each) => keysOf(each).some(isOther)) : -1
  return met > 0 ? met : before.length
}

const keysOf = ({ nodeChanges = [] }: Message): GuidText[] =>
  nodeChanges.flatMap(({ guid, parentIndex }) => (guid && parentIndex ? guidKey(guid) : []))
