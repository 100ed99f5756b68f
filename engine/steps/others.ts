import { changedItems, sameValue, textAt, textsBefore } from '../../src/shared/document/index.ts'
import { isGroup, isSizedByContent } from '../../src/shared/document/kinds.ts'
import { IDENTITY, invert, moved, multiply, translation } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import {
  DERIVED,
  guidKey,
  type Matrix,
  type NodeChange,
  type TextBase,
  type Vector,
} from '../../src/shared/schema/index.ts'
import { isTakenApart } from '../../src/shared/text/taken-apart.ts'
import type { Corner, Edits, LeftGroup } from './change.ts'

/*
 * What of a layer is somebody else's work since a step left it, and what only layout made of that. Each asks for the
 * layer's record, and for that of what it lies in.
 */

type Rec = Readonly<Partial<NodeChange>>
type Around = Rec | null | undefined

const AXES = ['x', 'y'] as const

/** Whether somebody changed a layer that a step made: any of these fields, one that it didn't have included. */
export function isEdited(rec: Rec, around: Around, made: NodeChange, fields: object = { ...made, ...rec }) {
  for (const name in fields) {
    const field = name as keyof NodeChange
    if (field === 'editInfo' || DERIVED.has(field) || sameValue(rec[field], made[field])) continue
    if (!followsLayout(rec, around, made, field)) return true
  }
  return false
}

/**
 * The texts that others changed since a step, as it left them, where each one's letters can stand by themselves. Where
 * others wrote anew what the step wrote, their words stay. `again`: the step is undone already, and is to come back.
 */
export const textsApart = (
  field: string,
  before: unknown,
  left: unknown,
  now: unknown,
  again = false,
): TextBase[] =>
  textsBefore(field, left, changedItems(field, left, now) ?? []).filter(({ key = '', data = {} }) => {
    const [old] = textsBefore(field, before, [key])
    return old?.data && !isTakenApart(data, textAt(field, now, key) ?? {}, old.data, again)
  })

/** Whether a size or a place is another one only because of what lies around or in the layer: nobody wrote it. */
export function followsLayout(rec: Rec, around: Around, left: Rec, field: string): boolean {
  if (field === 'transform')
    return isPushed(rec, around, left.transform) || (isSizedByContent(rec) && !isTurned(rec, left.transform))
  if (field !== 'size') return false
  return AXES.every(
    (axis) =>
      left.size?.[axis] === rec.size?.[axis] ||
      isSizedByContent(rec) ||
      sizingOf(rec as SizingNode, around as SizingNode, axis) !== 'FIXED',
  )
}

/** Whether only the row, the column or the grid that a layer stands in gave it another place. */
export const isPushed = (rec: Rec, around: Around, left: Matrix | undefined): boolean =>
  isInFlow(rec as SizingNode, around as SizingNode) && !isTurned(rec, left)

function isTurned({ transform: now = IDENTITY }: Rec, was: Matrix = IDENTITY): boolean {
  return was.m00 !== now.m00 || was.m01 !== now.m01 || was.m10 !== now.m10 || was.m11 !== now.m11
}

/**
 * The size that a layer goes back to where it fills what it lies in or hugs what lies in it: that side is nobody's. The
 * other one stays if somebody wrote it. Null for a layer that does neither.
 */
export function withoutFill(rec: Rec, around: Around, left?: Vector, before?: Vector): Vector | null {
  const { size } = rec
  const isLaid = AXES.map((axis) => sizingOf(rec as SizingNode, around as SizingNode, axis) !== 'FIXED')
  if (!size || !left || !before || !isLaid.includes(true)) return null
  const [x, y] = AXES.map((axis, at) => (isLaid[at] || size[axis] === left[axis] ? before : size)[axis])
  return { x: x!, y: y! }
}

/**
 * How far a group's corner has moved since a step, when that alone gave a layer in it another place: somebody moved what
 * lies at the group's edge. `corner` is where it began then, `now` where it does.
 */
export function refitBy(rec: Rec, left?: Matrix, corner?: Corner, now?: Matrix): Vector | null {
  if (!left || !corner || !now || !rec.transform || isTurned(rec, left)) return null
  if (corner.of && corner.of !== parentOf(rec)) return null
  const by = apart(corner, now)
  const { m02, m12 } = rec.transform
  return by && isNear(m02, left.m02 - by.x) && isNear(m12, left.m12 - by.y) ? by : null
}

/**
 * The place that a layer goes back to where only its group's corner, which moved `by` so much, or a flow gave it another
 * one since; null where somebody did.
 */
export function placeBack(rec: Rec, around: Around, before: Rec, left: Rec, by: Vector | null) {
  const isBackHere = !isElsewhere({ ...rec, ...before }, rec)
  if (by && isBackHere) return moved(before.transform ?? IDENTITY, -by.x, -by.y)
  return by || isPushed(rec, around, left.transform) ? before.transform : null
}

/** How far a group's corner has moved; null if the group was turned or stretched as well. */
function apart(corner: Matrix, now: Matrix): Vector | null {
  const by = multiply(invert(corner), now)
  const isFit = isNear(by.m00, 1) && isNear(by.m11, 1) && isNear(by.m01, 0) && isNear(by.m10, 0)
  return isFit ? { x: by.m02, y: by.m12 } : null
}

/**
 * Edits with the places that layers go back to in groups, as these count now: somebody may have moved what lies at the
 * group's edge since. `found` and `spaceOf` tell of a layer and of where it begins.
 */
export function refitted(
  edits: Edits,
  found: (key: string) => Rec | undefined,
  spaceOf: (key: string) => Matrix | undefined,
): Edits {
  let result = edits
  // all that a step took out of one group has the same
  const known = new Map<LeftGroup, Vector | null>()
  for (const [key, edit] of edits) {
    const { before, after, removed, left } = edit
    const old = removed ?? before
    // one that came back into the same group counts anew by itself
    if (!left || !old?.parentIndex || (after && !isElsewhere(old, after))) continue
    if (!known.has(left)) known.set(left, refitOf(left, guidKey(old.parentIndex.guid), found, spaceOf))
    const by = known.get(left)
    if (!by) continue
    if (result === edits) result = new Map(edits)
    const transform = moved(old.transform ?? IDENTITY, -by.x, -by.y)
    result.set(key, { ...edit, [removed ? 'removed' : 'before']: { ...old, transform } })
  }
  return result
}

function refitOf(
  left: LeftGroup,
  group: string,
  found: (key: string) => Rec | undefined,
  spaceOf: (key: string) => Matrix | undefined,
): Vector | null {
  const now = isGroup(found(group) ?? {}) && spaceOf(group)
  if (!now) return null
  const corner = cornerOfLeft(left, spaceOf)
  let isLeft = left.beside.length > 0
  for (const [key, place] of left.beside) {
    const rec = found(key)
    if (!rec || parentOf(rec) !== group) continue
    isLeft = false
    const by = refitBy(rec, place, corner, now)
    if (by && !(isNear(by.x, 0) && isNear(by.y, 0))) return by
  }
  // none of them is there any more: only the page still tells where it lay
  return isLeft ? apart(corner, now) : null
}

/** Where what a layer was taken out of would begin by now: others may have moved what that lay in. */
export function cornerOfLeft(
  { corner, around }: LeftGroup,
  spaceOf: (key: string) => Matrix | undefined,
): Matrix {
  const now = around && spaceOf(around.of!)
  return now ? multiply(now, multiply(invert(around), corner)) : corner
}

/** Records hold single precision, and places on a page are put together of several. */
const isNear = (a: number, b: number) => Math.abs(a - b) < 0.01

/** A group's place without what fitting had added to it. */
export const withoutShift = (place: Matrix = IDENTITY, shift?: Vector): Matrix =>
  shift ? multiply(place, translation(-shift.x, -shift.y)) : place

/** Whether a layer lies in something else now: a place beside others there says nothing about that. */
export const isElsewhere = (rec: Rec, left: Rec): boolean => parentOf(rec) !== parentOf(left)

const parentOf = ({ parentIndex }: Rec) => parentIndex && guidKey(parentIndex.guid)
