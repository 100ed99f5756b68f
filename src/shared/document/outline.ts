// People who change one document at the same moment can each do something sound and break its tree together: A goes
// into B while B goes into A, a frame is deleted while somebody draws in it, a component while somebody places it.
// An outline notices that without the whole document. What has to follow for components stands here, too; for where layers
// lie `structure.ts` says it.
import {
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  MODEL,
  type NodeChange,
  parseGuid,
} from '../schema/index.ts'
import { isMain } from './kinds.ts'
import { asCreated, NodeTable, withoutDerived } from './table.ts'
import { rebaseBlobIndices } from './values.ts'

interface Place {
  parent: GuidText | null
  /** The component that an instance shows. */
  main: GuidText | null
  /** Whether instances can show it: a component or a set of them. */
  isMain: boolean
}

/** The document before a change, and what was removed until then and by it, with the number of the change that did. */
export interface Past {
  before: NodeTable
  removed: ReadonlyMap<GuidText, { record: NodeChange; by: number }>
}

/** The component that an instance shows. */
export const mainOf = ({ overriddenSymbolID, symbolData }: NodeChange): GuidText | null => {
  const main = overriddenSymbolID ?? symbolData?.symbolID
  return main ? guidKey(main) : null
}

/** Whether a change says where nodes lie, which component they show, or what is one. */
export const concernsOutline = ({ nodeChanges = [] }: Message): boolean => nodeChanges.some(isPlacing)

const isPlacing = (change: NodeChange) =>
  change.phase || change.parentIndex || change.type || change.isStateGroup != null || mainOf(change)

/** The components that a change gives instances to show, and all that it removes or makes something else. */
export function mainsIn({ nodeChanges = [] }: Message): { shown: GuidText[]; ended: GuidText[] } {
  const shown: GuidText[] = []
  const ended: GuidText[] = []
  for (const change of nodeChanges) {
    if (!change.guid) continue
    const main = mainOf(change)
    if (main) shown.push(main)
    if (change.phase === 'REMOVED' || (!change.phase && change.type && !isMain(change)))
      ended.push(guidKey(change.guid))
  }
  return { shown, ended }
}

/** What has to follow the last of a document's messages for the instances of some components to go on showing them. */
export function keepMains(messages: readonly Message[], mains: ReadonlySet<GuidText>): Message | null {
  const outline = new Outline(messages)
  const instances = [...outline.places].filter(([, { main }]) => mains.has(main!))
  const [start, ...changes] = messages
  if (instances.length === 0 || !start) return null
  const suspects = new Set(instances.map(([key]) => key))
  const mending = new Mending(outline, pastOf(start, changes)).mend(suspects)
  return mending.nodeChanges!.length > 0 ? mending : null
}

/** The past of the last of these changes, which began with the document `start`. */
export function pastOf(start: Message, changes: readonly Message[]): Past {
  const before = NodeTable.fromMessage(start)
  const removed = new Map<GuidText, { record: NodeChange; by: number }>()
  for (const [by, message] of changes.entries()) {
    for (const { phase, guid } of message.nodeChanges ?? []) {
      const record = phase === 'REMOVED' && guid && before.get(guid)
      if (record) removed.set(guidKey(guid), { record: withoutDerived(record), by })
    }
    if (by < changes.length - 1) before.apply(message)
  }
  return { before, removed }
}

/** What a change leaves broken. */
export interface Broken {
  /** Whether layers lie in each other, or in what is gone. */
  isOfTree: boolean
  /** What instances show though it is gone, or no component any more. */
  mains: ReadonlySet<GuidText>
}

/** Where everything lies in a document, and where removed nodes lay. */
export class Outline {
  readonly places = new Map<GuidText, Place>()
  readonly gone = new Map<GuidText, Place>()

  constructor(messages: Iterable<Message>) {
    for (const message of messages) this.note(message)
  }

  /** Takes a change that is known to be sound. */
  note(message: Message): void {
    this.#apply(message)
  }

  /**
   * Whether the next change may move a layer that others deleted with what it lay in, or delete one so that others took out
   * of that: then its author hadn't seen it all.
   */
  mayTakeOut({ nodeChanges = [] }: Message, isLate: boolean): boolean {
    const removed = new Set<GuidText>()
    for (const { guid, phase, parentIndex } of nodeChanges) {
      if (!guid) continue
      if (phase === 'REMOVED') removed.add(guidKey(guid))
      else if (
        !phase &&
        parentIndex &&
        this.gone.has(guidKey(guid)) &&
        !this.gone.has(guidKey(parentIndex.guid))
      )
        return true
    }
    if (!isLate || removed.size < 2) return false
    // what goes with one thing lies in it
    const tops = [...removed].filter((key) => !removed.has(this.places.get(key)?.parent ?? ''))
    return tops.length > 1
  }

  /** Takes the next change and answers what has to be mended behind it; null while all is whole. */
  follow(message: Message): Broken | null {
    const { moved, lost, placed } = this.#apply(message)
    const suspects = new Set(placed)
    if (lost.size > 0) {
      for (const [key, { parent, main }] of this.places)
        if (lost.has(parent!) || lost.has(main!)) suspects.add(key)
    }
    // one that nobody knows any more was deleted long ago, but its own author's may come yet
    for (const key of placed) {
      const { parent } = this.places.get(key)!
      const isKnown = parent === null || this.places.has(parent) || this.gone.has(parent)
      if (!isKnown && parseGuid(parent).sessionID !== message.sessionID)
        this.gone.set(parent, { ...placeOf({}), parent: DOCUMENT })
    }
    let isOfTree = false
    const mains = new Set<GuidText>()
    for (const key of suspects) {
      const { parent, main } = this.places.get(key)!
      isOfTree ||= this.gone.has(parent!) || (moved.has(key) && this.#isInItself(key))
      if (this.gone.has(main!) || this.places.get(main!)?.isMain === false) mains.add(main!)
    }
    return isOfTree || mains.size > 0 ? { isOfTree, mains } : null
  }

  /** Takes what mended that. Nobody can bring back a component that was deleted long ago: it isn't asked for again. */
  mended({ mains }: Broken, messages: readonly Message[]): void {
    for (const message of messages) this.note(message)
    for (const main of mains) this.gone.delete(main)
  }

  /** Answers what it moved, what it took from others, and what it placed. */
  #apply({ nodeChanges = [] }: Message) {
    const moved = new Set<GuidText>()
    const lost = new Set<GuidText>()
    const placed = new Set<GuidText>()
    for (const change of nodeChanges) {
      if (!change.guid) continue
      const key = guidKey(change.guid)
      const old = this.places.get(key)
      const { phase, parentIndex } = change
      const main = mainOf(change)
      if (old && (phase || parentIndex)) moved.add(key)
      if (phase === 'REMOVED') {
        placed.delete(key)
        if (!old) continue
        lost.add(key)
        this.places.delete(key)
        this.gone.set(key, old)
      } else if (phase === 'CREATED') {
        this.put(key, placeOf(change))
        placed.add(key)
      } else if (old && isPlacing(change)) {
        this.put(key, {
          ...old,
          ...(parentIndex && { parent: guidKey(parentIndex.guid) }),
          ...(main && { main }),
          isMain: isMain(change) || (old.isMain && !change.type),
        })
        if (parentIndex || main) placed.add(key)
      }
      if (old?.isMain && !this.places.get(key)?.isMain) lost.add(key)
    }
    return { moved, lost, placed }
  }

  put(key: GuidText, place: Place) {
    this.places.set(key, place)
    this.gone.delete(key)
  }

  #isInItself(key: GuidText): boolean {
    const way = new Set<GuidText>()
    for (let at = this.places.get(key)?.parent; at && !way.has(at); at = this.places.get(at)?.parent) {
      if (at === key) return true
      way.add(at)
    }
    return false
  }
}

const placeOf = (record: NodeChange): Place => ({
  parent: record.parentIndex ? guidKey(record.parentIndex.guid) : null,
  main: mainOf(record),
  isMain: isMain(record),
})

const DOCUMENT = guidKey(DOCUMENT_GUID)
const INTERNAL = guidKey(INTERNAL_CANVAS_GUID)

/** Lets instances go on showing their components, and notes what everybody has to be told for that. */
class Mending {
  readonly #back = new Map<GuidText, NodeChange>()
  readonly #mains = new Set<GuidText>()

  constructor(
    readonly outline: Outline,
    readonly past: Past,
  ) {}

  mend(suspects: Set<GuidText>): Message {
    const { places, gone } = this.outline
    // what comes back is looked at too
    for (const key of suspects) {
      const { parent, main } = places.get(key)!
      // a component that can't be hidden away needs what it lay in
      const around = this.#back.has(key) && gone.has(parent!) && this.past.removed.get(parent!)
      if (around) this.#bring(parent!, around.record, suspects)
      if (gone.has(main!)) this.#bringMain(main!, suspects)
      if (places.get(main!)?.isMain === false) this.#makeMain(main!)
    }
    return this.#message()
  }

  /** A deleted component that somebody placed goes on being shown, hidden away as any that is deleted in use. */
  #bringMain(main: GuidText, suspects: Set<GuidText>) {
    const { removed } = this.past
    const found = removed.get(main)
    if (!found) return void this.outline.gone.delete(main)
    /** A node and what it lay in that was deleted with it, from the inside out. */
    const wayUp = (record: NodeChange) => {
      const way = new Set([record])
      for (let at = record; at.parentIndex; ) {
        const up = removed.get(guidKey(at.parentIndex.guid))
        if (up?.by !== found.by || way.has(up.record)) break
        way.add((at = up.record))
      }
      return way
    }
    const top = [...wayUp(found.record)].findLast(isMain) ?? found.record
    for (const [key, { record, by }] of removed) {
      if (by !== found.by || !wayUp(record).has(top)) continue
      const hidden = record === top && this.outline.places.has(INTERNAL)
      const parentIndex = { guid: INTERNAL_CANVAS_GUID, position: record.parentIndex?.position ?? '' }
      this.#bring(key, hidden ? { ...record, parentIndex, isSoftDeleted: true } : record, suspects)
    }
  }

  #bring(key: GuidText, record: NodeChange, suspects: Set<GuidText>) {
    this.#back.set(key, record)
    this.outline.put(key, placeOf(record))
    suspects.add(key)
  }

  /** So does one that became a frame again. */
  #makeMain(main: GuidText) {
    this.outline.places.get(main)!.isMain = true
    this.#mains.add(main)
  }

  #message(): Message {
    const dense = this.past.before.denseBlobs()
    const nodeChanges = [...this.#back.values()].map((record) =>
      asCreated(rebaseBlobIndices(MODEL, record, dense.index)),
    )
    for (const key of this.#mains) nodeChanges.push({ guid: parseGuid(key), type: 'SYMBOL' })
    return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: dense.blobs }
  }
}
