// People who change one document at the same moment can each do something sound and break its tree together: A goes
// into B while B goes into A, a frame is deleted while somebody draws in it, a component while somebody places it.
// The store puts all changes in one order. It keeps an outline of the document meanwhile, and lets a change that breaks
// it be followed by one that mends it: so everybody comes to the same tree, and nothing hangs in the air.
import {
  compareKeys,
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  MODEL,
  type NodeChange,
  type ParentIndex,
  parseGuid,
} from '../schema/index.ts'
import { isMain } from './kinds.ts'
import { pageForLost } from './structure.ts'
import { asCreated, NodeTable, withoutDerived } from './table.ts'
import { rebaseBlobIndices } from './values.ts'

interface Place {
  parent: GuidText | null
  position: string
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
  const mending = new Mending(outline, new Map(), pastOf(start, changes)).mend(suspects)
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

  /** Takes the next change and answers what has to follow it; null while the tree is whole. */
  async follow(message: Message, readPast: () => Promise<Past>): Promise<Message | null> {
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
    const isBroken = (key: GuidText) => {
      const { parent, main } = this.places.get(key)!
      if (this.gone.has(parent!) || this.gone.has(main!) || this.places.get(main!)?.isMain === false)
        return true
      return moved.has(key) && this.circleOf(key) !== null
    }
    if (![...suspects].some(isBroken)) return null
    return new Mending(this, moved, await readPast()).mend(suspects)
  }

  /** Answers what it placed, what it took from others, and where nodes lay that were there before. */
  #apply({ nodeChanges = [] }: Message) {
    const moved = new Map<GuidText, Place>()
    const lost = new Set<GuidText>()
    const placed = new Set<GuidText>()
    for (const change of nodeChanges) {
      if (!change.guid) continue
      const key = guidKey(change.guid)
      const old = this.places.get(key)
      const { phase, parentIndex } = change
      const main = mainOf(change)
      if (old && (phase || parentIndex) && !moved.has(key)) moved.set(key, old)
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
          ...(parentIndex && placeAt(parentIndex)),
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

  /** The circle of parents that a node lies on. */
  circleOf(start: GuidText): GuidText[] | null {
    const path = new Set<GuidText>()
    for (let at: GuidText | null = start; at !== null; at = this.places.get(at)?.parent ?? null) {
      if (path.has(at)) return at === start ? [...path] : null
      path.add(at)
    }
    return null
  }
}

const placeAt = (parentIndex: ParentIndex | undefined) => ({
  parent: parentIndex ? guidKey(parentIndex.guid) : null,
  position: parentIndex?.position ?? '',
})

const placeOf = (record: NodeChange): Place => ({
  ...placeAt(record.parentIndex),
  main: mainOf(record),
  isMain: isMain(record),
})

/** A move writes these too: they say where a layer is in its parent. */
const boxOf = ({ transform, size }: NodeChange): NodeChange => ({
  ...(transform && { transform }),
  ...(size && { size }),
})

const MOST_STEPS = 10_000
const DOCUMENT = guidKey(DOCUMENT_GUID)
const INTERNAL = guidKey(INTERNAL_CANVAS_GUID)

/** Makes an outline whole again, and notes what everybody has to be told. */
class Mending {
  readonly #back = new Map<GuidText, NodeChange>()
  readonly #told = new Set<GuidText>()
  /** Those of them that are where they were before the change. */
  readonly #returned = new Set<GuidText>()
  readonly #mains = new Set<GuidText>()

  constructor(
    readonly outline: Outline,
    readonly moved: ReadonlyMap<GuidText, Place>,
    readonly past: Past,
  ) {}

  mend(suspects: Set<GuidText>): Message {
    const { places, gone } = this.outline
    for (let before = -1; before !== this.#count; ) {
      before = this.#count
      // what comes back is looked at too
      for (const key of suspects) {
        const { parent, main } = places.get(key)!
        if (gone.has(parent!)) this.#bringParent(key, parent!, suspects)
        if (gone.has(main!)) this.#bringMain(main!, suspects)
        else if (places.get(main!)?.isMain === false) this.#makeMain(main!)
        this.#openCircle(key)
      }
    }
    return this.#message()
  }

  get #count(): number {
    return this.#back.size + this.#told.size + this.#mains.size
  }

  /** A deleted layer into which somebody else put something comes back, with only that in it. */
  #bringParent(key: GuidText, parent: GuidText, suspects: Set<GuidText>) {
    const record = this.past.removed.get(parent)?.record
    if (record) return this.#bring(parent, record, suspects)
    // nobody can bring back what was deleted long ago
    this.#place(key, this.#refuge(key, parent))
  }

  #bring(key: GuidText, record: NodeChange, suspects: Set<GuidText>) {
    this.#back.set(key, record)
    this.outline.put(key, placeOf(record))
    suspects.add(key)
  }

  /** Where a layer was before, or the nearest place that is left. */
  #refuge(key: GuidText, parent: GuidText): Pick<Place, 'parent' | 'position'> {
    const old = this.moved.get(key)
    return old && this.outline.places.has(old.parent!) ? old : this.#above(key, parent)
  }

  #above(key: GuidText, parent: GuidText | null): Pick<Place, 'parent' | 'position'> {
    const { places, gone } = this.outline
    let up = parent
    for (let steps = 0; gone.has(up!) && steps < MOST_STEPS; steps++) up = gone.get(up!)!.parent
    if (up === null || up === DOCUMENT || gone.has(up)) {
      const pages = [...places].filter(([id, { parent }]) => parent === DOCUMENT && id !== INTERNAL)
      pages.sort(([, a], [, b]) => compareKeys(a.position, b.position))
      up = pageForLost(pages.map(([id]) => id)) ?? DOCUMENT
    }
    return { parent: up, position: places.get(key)!.position }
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

  /** So does one that became a frame again. */
  #makeMain(main: GuidText) {
    this.outline.places.get(main)!.isMain = true
    this.#mains.add(main)
  }

  /** Of moves that close a circle the later ones are taken back. */
  #openCircle(key: GuidText) {
    const circle = this.outline.circleOf(key)
    if (!circle) return
    const back = circle.filter((each) => this.moved.has(each) && !this.#told.has(each))
    // told whole, for an editor may have held some of it back
    for (const each of circle) this.#told.add(each)
    for (const each of back) {
      this.#place(each, this.moved.get(each)!)
      this.#returned.add(each)
    }
    if (back.length === 0) this.#place(key, this.#above(key, null))
  }

  #place(key: GuidText, { parent, position }: Pick<Place, 'parent' | 'position'>) {
    this.outline.put(key, { ...this.outline.places.get(key)!, parent, position })
    this.#told.add(key)
  }

  #message(): Message {
    const { before } = this.past
    const dense = before.denseBlobs()
    const parentIndexOf = (key: GuidText): ParentIndex | undefined => {
      const { parent, position } = this.outline.places.get(key)!
      return parent === null ? undefined : { guid: parseGuid(parent), position }
    }
    const nodeChanges: NodeChange[] = []
    for (const [key, record] of this.#back) {
      const placed = { ...record, parentIndex: parentIndexOf(key) }
      nodeChanges.push(asCreated(rebaseBlobIndices(MODEL, placed, dense.index)))
    }
    for (const key of this.#told)
      if (!this.#back.has(key))
        nodeChanges.push({
          guid: parseGuid(key),
          parentIndex: parentIndexOf(key),
          ...(this.#returned.has(key) && boxOf(before.get(key) ?? {})),
        })
    for (const key of this.#mains) nodeChanges.push({ guid: parseGuid(key), type: 'SYMBOL' })
    return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: dense.blobs }
  }
}
