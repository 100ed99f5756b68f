import {
  changedItemKeys,
  deepEqual,
  isNearlySameTransform,
  previousTexts,
  textAt,
} from '../../src/shared/document/index.ts'
import { isGroup, isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  invert,
  multiply,
  translateMatrix,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { hugsContent, isInFlow, type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import {
  DERIVED,
  guidKey,
  type Matrix,
  type NodeChange,
  type TextBase,
  type Vector,
} from '../../src/shared/schema/index.ts'
import { spaceShareAboveLines, spaceShareLeftOfLines } from '../../src/shared/text/free-space.ts'
import { wouldMergeMixWords } from '../../src/shared/text/merge-undo.ts'
import type { Edits, FormerParent, PageTransform } from './node-edits.ts'

/*
 * Functions that tell whether another user has changed a layer since an undo step, or whether only layout did. Usual
 * parameters: `rec` is the layer's current record, `parentRec` that of its parent, and `left` has the layer's fields as
 * the step left them.
 */

type Rec = Readonly<Partial<NodeChange>>
type ParentRec = Rec | null | undefined

const AXES = ['x', 'y'] as const

/**
 * Whether other users have changed a layer that a step created. `createdRec` is its record at the end of the step.
 * `fields` limits the check to some fields; by default, all are compared.
 */
export function wasEditedSinceCreated(
  rec: Rec,
  parentRec: ParentRec,
  createdRec: NodeChange,
  fields: object = { ...createdRec, ...rec },
) {
  for (const name in fields) {
    const field = name as keyof NodeChange
    if (field === 'editInfo' || DERIVED.has(field) || deepEqual(rec[field], createdRec[field])) continue
    if (!isChangedOnlyByLayout(rec, parentRec, createdRec, field)) return true
  }
  return false
}

/**
 * Finds texts in which undo can still revert a step's typing, although another user has edited them since. For example,
 * the step added "today", and the other user then added "Please" in front. If the other user has rewritten the step's
 * words, the text isn't included, and undo leaves it as it is. Returns each text as the step left it. `isRedo`: the
 * step was undone and is being redone.
 */
export const findMergeableTexts = (
  field: string,
  before: unknown,
  after: unknown,
  current: unknown,
  isRedo = false,
): TextBase[] =>
  previousTexts(field, after, changedItemKeys(field, after, current) ?? []).filter(
    ({ key = '', data = {} }) => {
      const [old] = previousTexts(field, before, [key])
      return old?.data && !wouldMergeMixWords(data, textAt(field, current, key) ?? {}, old.data, isRedo)
    },
  )

/**
 * Whether layout alone can have changed a layer's position or size since a step, so that it doesn't count as a user's
 * change. `field` is 'transform' or 'size'.
 */
export function isChangedOnlyByLayout(
  rec: Rec,
  parentRec: ParentRec,
  recAfterStep: Rec,
  field: string,
): boolean {
  if (field === 'transform')
    return (
      isMovedOnlyByAutoLayout(rec, parentRec, recAfterStep.transform) ||
      isMovedOnlyByTextGrowth(rec, parentRec, recAfterStep) ||
      (isSizedByContent(rec) && !isRotatedOrScaledSince(rec, recAfterStep.transform))
    )
  if (field !== 'size') return false
  return AXES.every(
    (axis) =>
      recAfterStep.size?.[axis] === rec.size?.[axis] ||
      isSizedByContent(rec) ||
      sizingOf(rec as SizingNode, parentRec as SizingNode, axis) !== 'FIXED',
  )
}

/**
 * Whether only an auto layout can have moved a layer since a step, and no user. This is so if the layer's parent has
 * auto layout, and the layer wasn't rotated or scaled since. `after` is its transform at the end of the step.
 */
export const isMovedOnlyByAutoLayout = (rec: Rec, parentRec: ParentRec, after: Matrix | undefined): boolean =>
  isInFlow(rec as SizingNode, parentRec as SizingNode) && !isRotatedOrScaledSince(rec, after)

/**
 * Returns how far the origin of a text moves when its box grows with its characters, as a share of the growth on each
 * axis. For example, a centred text grows equally to the left and right, so its origin moves by half of the growth.
 * Null if the origin stays in place, or if an auto layout determines it.
 */
export function originShareOfGrowth(rec: Rec, parentRec: ParentRec): Vector | null {
  if (rec.type !== 'TEXT' || isInFlow(rec as SizingNode, parentRec as SizingNode)) return null
  const hugs = (axis: (typeof AXES)[number]) => hugsContent(rec as SizingNode, axis)
  const x = hugs('x') ? spaceShareLeftOfLines(rec.textAlignHorizontal, rec.textData) : 0
  const y = hugs('y') ? spaceShareAboveLines(rec.textAlignVertical) : 0
  return x || y ? { x, y } : null
}

/** Whether a text has only moved because its box has grown or shrunk with its characters since a step. */
function isMovedOnlyByTextGrowth(rec: Rec, parentRec: ParentRec, after: Rec): boolean {
  const { size, transform } = rec
  if (!size || !transform || !after.size || deepEqual(size, after.size)) return false
  const share = originShareOfGrowth(rec, parentRec)
  if (!share) return false
  const by = translation((after.size.x - size.x) * share.x, (after.size.y - size.y) * share.y)
  return isNearlySameTransform(multiply(after.transform ?? IDENTITY_MATRIX, by), transform)
}

/** Whether a layer was rotated, scaled or skewed since it had the transform `oldTransform`. */
function isRotatedOrScaledSince(
  { transform: now = IDENTITY_MATRIX }: Rec,
  oldTransform: Matrix = IDENTITY_MATRIX,
): boolean {
  return (
    oldTransform.m00 !== now.m00 ||
    oldTransform.m01 !== now.m01 ||
    oldTransform.m10 !== now.m10 ||
    oldTransform.m11 !== now.m11
  )
}

/**
 * Returns the size to which undo resets a layer that fills its parent or hugs its contents. If layout determines the
 * width or height, it gets its old value, because no user chose the current one. A fixed width or height stays as it is
 * if a user has changed it since the step. Null if both are fixed.
 */
export function sizeToRestore(
  rec: Rec,
  parentRec: ParentRec,
  sizeAfterStep?: Vector,
  sizeBeforeStep?: Vector,
): Vector | null {
  const { size } = rec
  const isLaid = AXES.map((axis) => sizingOf(rec as SizingNode, parentRec as SizingNode, axis) !== 'FIXED')
  if (!size || !sizeAfterStep || !sizeBeforeStep || !isLaid.includes(true)) return null
  const [x, y] = AXES.map(
    (axis, at) => (isLaid[at] || size[axis] === sizeAfterStep[axis] ? sizeBeforeStep : size)[axis],
  )
  return { x: x!, y: y! }
}

/**
 * Returns how far the origin of a layer's group has moved since a step, if that alone explains the layer's new position
 * in the group. Null if a user has moved the layer itself. `oldOrigin` is the group's origin at the end of the step,
 * and `currentOrigin` the current one.
 */
export function impliedOriginMove(
  rec: Rec,
  transformAfterStep?: Matrix,
  oldOrigin?: PageTransform,
  currentOrigin?: Matrix,
): Vector | null {
  if (
    !transformAfterStep ||
    !oldOrigin ||
    !currentOrigin ||
    !rec.transform ||
    isRotatedOrScaledSince(rec, transformAfterStep)
  )
    return null
  if (oldOrigin.of && oldOrigin.of !== parentIdOf(rec)) return null
  const by = originMoveBetween(oldOrigin, currentOrigin)
  const { m02, m12 } = rec.transform
  return by &&
    isAlmostEqual(m02, transformAfterStep.m02 - by.x) &&
    isAlmostEqual(m12, transformAfterStep.m12 - by.y)
    ? by
    : null
}

/**
 * Returns the position to which undo resets a layer. This requires that no user has moved the layer since the step, but
 * only an auto layout or a new origin of its group; otherwise, returns null. `originMove` is how far the group's origin
 * has moved.
 */
export function transformToRestore(
  rec: Rec,
  parentRec: ParentRec,
  before: Rec,
  after: Rec,
  originMove: Vector | null,
) {
  const isBackHere = !hasOtherParent({ ...rec, ...before }, rec)
  if (originMove && isBackHere)
    return translateMatrix(before.transform ?? IDENTITY_MATRIX, -originMove.x, -originMove.y)
  const isLaid =
    isMovedOnlyByAutoLayout(rec, parentRec, after.transform) || isMovedOnlyByTextGrowth(rec, parentRec, after)
  return originMove || isLaid ? before.transform : null
}

/**
 * Returns how far a group's origin has moved, in the group's coordinates. Null if the group was also rotated or scaled.
 */
function originMoveBetween(oldOrigin: Matrix, currentOrigin: Matrix): Vector | null {
  const by = multiply(invert(oldOrigin), currentOrigin)
  const isFit =
    isAlmostEqual(by.m00, 1) &&
    isAlmostEqual(by.m11, 1) &&
    isAlmostEqual(by.m01, 0) &&
    isAlmostEqual(by.m10, 0)
  return isFit ? { x: by.m02, y: by.m12 } : null
}

/**
 * Converts the old positions of layers that a step took out of a group, if the group's origin has moved since. Undo
 * then returns the layers to the same position on the page. `findRecord` returns the record of a layer, and
 * `findPageTransform` the transform from its coordinates to those of the page.
 */
export function adaptToMovedOrigins(
  edits: Edits,
  findRecord: (key: string) => Rec | undefined,
  findPageTransform: (key: string) => Matrix | undefined,
): Edits {
  let result = edits
  // layers that left the same group share the object `left`, so one calculation is enough for all
  const known = new Map<FormerParent, Vector | null>()
  for (const [key, edit] of edits) {
    const { before, after, removed, left } = edit
    const old = removed ?? before
    // the layer was back in the same group when the step ended, so its position needs no conversion
    if (!left || !old?.parentIndex || (after && !hasOtherParent(old, after))) continue
    if (!known.has(left))
      known.set(
        left,
        originMoveSinceLeaving(left, guidKey(old.parentIndex.guid), findRecord, findPageTransform),
      )
    const by = known.get(left)
    if (!by) continue
    if (result === edits) result = new Map(edits)
    const transform = translateMatrix(old.transform ?? IDENTITY_MATRIX, -by.x, -by.y)
    result.set(key, { ...edit, [removed ? 'removed' : 'before']: { ...old, transform } })
  }
  return result
}

function originMoveSinceLeaving(
  formerParent: FormerParent,
  groupId: string,
  findRecord: (key: string) => Rec | undefined,
  findPageTransform: (key: string) => Matrix | undefined,
): Vector | null {
  const now = isGroup(findRecord(groupId) ?? {}) && findPageTransform(groupId)
  if (!now) return null
  const corner = formerParentToPageTransform(formerParent, findPageTransform)
  let isLeft = formerParent.beside.length > 0
  for (const [key, place] of formerParent.beside) {
    const rec = findRecord(key)
    if (!rec || parentIdOf(rec) !== groupId) continue
    isLeft = false
    const by = impliedOriginMove(rec, place, corner, now)
    if (by && !(isAlmostEqual(by.x, 0) && isAlmostEqual(by.y, 0))) return by
  }
  // the remaining layers of the group usually show whether its origin has moved; if none is left, compare the group's
  // position on the page
  return isLeft ? originMoveBetween(corner, now) : null
}

/**
 * Returns the transform from the coordinates of a parent that layers have left to those of the page. If other users
 * have moved the layer that contained this parent, the result takes that into account.
 */
export function formerParentToPageTransform(
  { corner, around }: FormerParent,
  findPageTransform: (key: string) => Matrix | undefined,
): Matrix {
  const now = around && findPageTransform(around.of!)
  return now ? multiply(now, multiply(invert(around), corner)) : corner
}

/**
 * Whether two coordinates are equal except for rounding errors. Records have single precision, and a position on the
 * page is computed from several records.
 */
const isAlmostEqual = (a: number, b: number) => Math.abs(a - b) < 0.01

/** Returns the transform of a group without the distance by which a step moved its origin. */
export const withoutOriginMove = (place: Matrix = IDENTITY_MATRIX, shift?: Vector): Matrix =>
  shift ? multiply(place, translation(-shift.x, -shift.y)) : place

/** Whether a layer has another parent now. Another index in the same parent doesn't count. */
export const hasOtherParent = (rec: Rec, other: Rec): boolean => parentIdOf(rec) !== parentIdOf(other)

const parentIdOf = ({ parentIndex }: Rec) => parentIndex && guidKey(parentIndex.guid)
