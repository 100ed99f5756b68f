// People see layers where they lie on the page, while a layer's place is stored as that in its parent. Where one moves a
// layer that somebody else puts into another parent, the two go together only by way of the page.
import { invert, moved, multiply, sameMatrix, translation } from '../geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../geometry/sizing.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type NodeChange,
  nodeFieldName,
  type Vector,
} from '../schema/index.ts'
import { laidIn } from './laid.ts'

const FIELDS = [
  'type',
  'resizeToFit',
  'parentIndex',
  'transform',
  'size',
  'stackMode',
  'stackPositioning',
] as const

/** What changes say last of where a node lies, and whether a flow says so. */
export interface Placing extends Pick<NodeChange, 'phase' | (typeof FIELDS)[number]> {
  /** Only layout gave it its place, or its size. */
  isLaid?: boolean
  isSizeLaid?: boolean
  /** How far a group begins from where it did because somebody moved what lies at its edge. */
  fit?: Vector
  /** Its place in such a group is as before, since somebody moved it there, or else as it only went along. */
  isPut?: boolean
}
export type Placings = Map<GuidText, Placing>

/** What a change says of that; null for nothing. A field that it clears is there, and undefined. */
export function placingOf(change: NodeChange): Placing | null {
  const { phase, clearedFields = [] } = change
  const placing: Record<string, unknown> = phase ? { phase } : {}
  let isEmpty = !phase
  const note = (field: (typeof FIELDS)[number]) => {
    placing[field] = change[field]
    isEmpty = false
  }
  for (const field of FIELDS) if (change[field] != null) note(field)
  for (const id of clearedFields) {
    const name = nodeFieldName(id)
    if (name === 'stackMode' || name === 'stackPositioning') note(name)
  }
  return isEmpty ? null : (placing as Placing)
}

/** Adds what a message does to what changes before it did. Of a removed node it stays known where it lay. */
export function notePlacings(into: Placings, message: Message): Placings {
  const laid = laidIn(message)
  for (const change of message.nodeChanges ?? []) {
    const placing = change.guid && placingOf(change)
    if (!placing) continue
    const key = guidKey(change.guid!)
    const old = into.get(key)
    const { phase } = placing
    if (phase === 'CREATED') into.set(key, placing)
    else if (phase) into.set(key, { ...old, phase })
    else if (old?.phase !== 'REMOVED') {
      const { fields = [] } = laid.get(key) ?? {}
      const isLaid = fields.includes('transform') && (!old?.transform || old.isLaid)
      const isSizeLaid = fields.includes('size') && (!old?.size || old.isSizeLaid)
      into.set(key, {
        ...old,
        ...placing,
        ...(placing.transform && { isLaid }),
        ...(placing.size && { isSizeLaid }),
      })
    }
  }
  for (const [key, { fit, put = [], along = [] }] of laid) {
    const group = into.get(key)
    // what a side made begins where it says, and of a step that came in parts one has the group
    if (!fit || group?.phase || !message.nodeChanges?.some(({ guid }) => guid && guidKey(guid) === key))
      continue
    const { x, y } = group?.fit ?? { x: 0, y: 0 }
    into.set(key, { ...group, fit: { x: x + fit.x, y: y + fit.y } })
    for (const child of along) into.set(child, { isPut: false, ...into.get(child) })
    for (const child of put) into.set(child, { ...into.get(child), isPut: true })
  }
  return into
}

/** So many parents are more than any document has around a layer. */
const MOST_STEPS = 10_000

/** A document as somebody sees it: one side's changes lie upon another's. */
export class Places {
  readonly #layers: readonly Placings[]

  /** The first is the document itself. */
  constructor(...layers: readonly Placings[]) {
    this.#layers = layers.toReversed()
  }

  at(key: GuidText): Placing | undefined {
    let found: Placing | undefined
    for (const layer of this.#layers) {
      const placing = layer.get(key)
      if (!placing) continue
      found = found ? { ...placing, ...found } : placing
      if (placing.phase === 'CREATED') break
    }
    return found
  }

  has(key: GuidText): boolean {
    const phase = this.at(key)?.phase
    return phase !== undefined && phase !== 'REMOVED'
  }

  /** Whether a row, a column or a grid says where a node lies. */
  isInFlow(key: GuidText): boolean {
    const [placing, parent] = [this.at(key), this.#parentOf(key)]
    return !!parent && isInFlow(placing as SizingNode, this.at(parent) as SizingNode)
  }

  /** What a node lies in, from the inside out; what is gone counts as it was. */
  around(key: GuidText): GuidText[] {
    const way = new Set([key])
    for (let up = this.#parentOf(key); up && !way.has(up) && way.size < MOST_STEPS; up = this.#parentOf(up))
      way.add(up)
    way.delete(key)
    return [...way]
  }

  /** Whether a node lies in itself, since two people put one thing into another and that into the first. */
  isInItself(key: GuidText): boolean {
    return this.#parentOf(this.around(key).at(-1) ?? key) === key
  }

  #parentOf(key: GuidText): GuidText | undefined {
    const guid = this.at(key)?.parentIndex?.guid
    return guid && guidKey(guid)
  }

  /** Together, what lies in the innermost of them has its place on the outside of the last. */
  spaceOf(around: readonly GuidText[]): Matrix | undefined {
    let space: Matrix | undefined
    for (const key of around) {
      const { transform } = this.at(key) ?? {}
      if (transform) space = space ? multiply(transform, space) : transform
    }
    return space
  }

  /** Where on its page a node lies. */
  onPage(key: GuidText): Matrix | undefined {
    return this.at(key)?.transform && this.spaceOf([key, ...this.around(key)])
  }
}

/** The place with which a node lies in `now` where another sees it: with what both have around it, it goes along. */
export function placeAsSeen(seen: Places, now: Places, key: GuidText): Matrix | undefined {
  const place = seen.at(key)?.transform
  const [before, after] = [seen.around(key), now.around(key)]
  if (!place || before[0] === after[0]) return place
  const shared = before.find((each) => after.includes(each))
  const upTo = (around: GuidText[]) => (shared ? around.slice(0, around.indexOf(shared)) : around)
  const [outer, inner] = [seen.spaceOf(upTo(before)), now.spaceOf(upTo(after))]
  const outside = outer ? multiply(outer, place) : place
  return inner ? multiply(invert(inner), outside) : outside
}

/**
 * One side's changes as if no group had begun elsewhere because of them. Only so do places in it count from the same point
 * for everybody. `inside` are the layers in such groups.
 */
export function unfitted(room: Placings, side: Placings, inside: Iterable<GuidText>): Placings {
  const places = new Places(room, side)
  const result = new Map(side)
  for (const key of new Set([...side.keys(), ...inside])) {
    const placing = places.at(key)
    if (!placing?.transform || placing.phase === 'REMOVED') continue
    const { parentIndex } = placing
    let { transform } = placing
    const [around, own] = [parentIndex && side.get(guidKey(parentIndex.guid))?.fit, side.get(key)?.fit]
    if (around) transform = moved(transform, around.x, around.y)
    if (own) transform = multiply(transform, translation(-own.x, -own.y))
    if (transform !== placing.transform) result.set(key, { ...side.get(key), transform })
  }
  return result
}

/** Records hold single precision, and places on a page are put together of several. */
export const isNear = (a: Matrix, b: Matrix): boolean =>
  sameMatrix(a, b) ||
  (isTurnedAlike(a, b) && (['m02', 'm12'] as const).every((part) => differsBy(a, b, part) < 0.01))

const isTurnedAlike = (a: Matrix, b: Matrix): boolean =>
  (['m00', 'm01', 'm10', 'm11'] as const).every((part) => differsBy(a, b, part) < 1e-4)

const differsBy = (a: Matrix, b: Matrix, part: keyof Matrix) => Math.abs(a[part] - b[part])

/**
 * Whether somebody gave a node another place on its page, and not only another parent. In a row, a column or a grid its
 * place follows from the order there.
 */
export function hasMoved(before: Places, after: Places, key: GuidText): boolean {
  const place = after.onPage(key)
  if (!place) return false
  const old = before.has(key) && before.onPage(key)
  return !old || !(isNear(old, place) || (isPushed(before, after, key) && isTurnedAlike(old, place)))
}

/** Whether a flow has a node that it had before. */
function isPushed(before: Places, after: Places, key: GuidText): boolean {
  const [parent, old] = [after, before].map((places) => places.at(key)?.parentIndex?.guid)
  if (!parent || !old || guidKey(parent) !== guidKey(old)) return false
  return after.isInFlow(key)
}
