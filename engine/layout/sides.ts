import { effective } from '../../src/shared/document/index.ts'
import { type Cell, shareDown } from './cell.ts'
import { isSpread, LEAST } from './flow.ts'

// How the layout fields of records determine the sizes and positions of a container's children.

/**
 * Whether the natural lengths of the children that fill a container already add up to its length, as in a container
 * that fits its content. Dividing the space again would store slightly different lengths, and the container would grow
 * with every edit.
 */
export function keepsNatural(freeSpace: number, naturalLengths: readonly number[]): boolean {
  const sum = naturalLengths.reduce((total, side) => total + side, 0)
  return Math.abs(sum - freeSpace) < 0.01
}

/**
 * Returns the children that determine a container's size across its direction, if the container fits its content.
 * Stretched children get their length from the container, so they count only if there are no others. Otherwise the
 * container could never shrink.
 */
export function decisive(children: readonly Cell[], axis: 'x' | 'y'): readonly Cell[] {
  if (!children.some(stretches)) return children
  const own = children.filter((kid) => !stretches(kid) || (axis === 'x' ? kid.hugsWidth : kid.hugsHeight))
  return own.length ? own : children
}

export const linesOf = ({ flow, lines }: Cell): (readonly Cell[])[] =>
  lines && lines.length > 1 ? lines.map((from, i) => flow.slice(from, lines[i + 1])) : [flow]

export const isFlow = ({ kind }: Cell) => kind === 'ROW' || kind === 'COLUMN' || kind === 'GRID'

export const grows = ({ grow }: Cell) => grow > 0
export const stretches = (kid: Cell) => kid.self === 'STRETCH' && !kid.turned && canBeResized(kid)
export const fillsAlong = (kid: Cell) => grows(kid) && !kid.turned && canBeResized(kid)

/** Whether a child's width follows from the height that it fills in a column, because its proportions are locked. */
export const followsHeight = (kid: Cell) =>
  fillsAlong(kid) && !!kid.inputs.proportionsConstrained && !stretches(kid)

/**
 * Whether the width of a child in a column, or of a layer in that child, can be computed only when the child's height
 * is known.
 */
export const waitsForHeight = (kid: Cell) =>
  fillsAlong(kid) && (followsHeight(kid) || containsHeightFollower(kid))

/**
 * Whether the width of a stretched child in a row, or of a layer in that child, can be computed only when the row's
 * height is known.
 */
export const waitsAcross = (kid: Cell) =>
  stretches(kid) && (!!kid.inputs.proportionsConstrained || containsHeightFollower(kid))

/** Whether a row or column contains a layer with locked proportions that fills its height, at any depth. */
function containsHeightFollower(cell: Cell): boolean {
  if (cell.inside || (cell.kind !== 'ROW' && cell.kind !== 'COLUMN')) return false
  const fills = cell.kind === 'ROW' ? stretches : fillsAlong
  return cell.flow.some(
    (kid) => fills(kid) && (kid.inputs.proportionsConstrained || containsHeightFollower(kid)),
  )
}

/** Whether a row or column contains an instance with locked proportions that fills its height, at any depth. */
export function hasFollowingInstance(cell: Cell): boolean {
  if (cell.inside || (cell.kind !== 'ROW' && cell.kind !== 'COLUMN')) return false
  const fills = cell.kind === 'ROW' ? stretches : fillsAlong
  return cell.flow.some(
    (kid) =>
      fills(kid) &&
      (kid.inputs.type === 'INSTANCE' ? !!kid.inputs.proportionsConstrained : hasFollowingInstance(kid)),
  )
}

/**
 * Whether a layer can take a size that its parent gives it. A group does so by scaling its children. That is impossible
 * for children whose size follows from their content, a limit or a variable: with each edit, the group would be
 * stretched again and grow.
 */
function canBeResized(cell: Cell): boolean {
  if (cell.kind !== 'GROUP') return true
  return (
    cell.kids.length > 0 &&
    cell.kids.every(
      (kid) =>
        !kid.inputs.minSize &&
        !kid.inputs.maxSize &&
        !kid.isBound('WIDTH') &&
        !kid.isBound('HEIGHT') &&
        (!kid.turned || (kid.transform.m00 === 0 && kid.transform.m11 === 0)) &&
        (kid.kind === 'GROUP' ? canBeResized(kid) : !hugsContent(kid)),
    )
  )
}

export const fillerOf = (cell: Cell, axis: 'x' | 'y') => ({
  grow: cell.grow,
  min: Math.max(cell.min[axis], leastOf(cell, axis)),
  max: cell.max[axis],
})

/**
 * Returns the minimum length of a side. If a layer's proportions are locked, its longer side stops shrinking when the
 * shorter one reaches the smallest possible length, so that the proportions are kept. This doesn't apply if the other
 * side has a minimum size, as that breaks the proportions anyway.
 */
export function leastOf(cell: Cell, axis: 'x' | 'y'): number {
  const { x, y } = cell.fitted ?? cell.record
  const isFree = !cell.inputs.proportionsConstrained || (fillsAlong(cell) && stretches(cell))
  if (isFree || cell.min[axis === 'x' ? 'y' : 'x'] > LEAST || !(x > 0 && y > 0)) return LEAST
  return LEAST * Math.max(1, axis === 'x' ? x / y : y / x)
}

/** Whether a layer's width or height is determined by its content. */
export const hugsContent = (cell: Cell) => cell.kind === 'GROUP' || cell.hugsWidth || cell.hugsHeight

export const justifyOf = ({ inputs }: Cell) => inputs.stackPrimaryAlignItems ?? 'MIN'

/**
 * Returns the gap between a container's children. It is 0 if free space is distributed between them, as the gaps are
 * then whatever space remains.
 */
export function gapOf(cell: Cell): number {
  return isSpread(justifyOf(cell)) ? 0 : (cell.inputs.stackSpacing ?? 0)
}

export const lineGapOf = ({ inputs }: Cell) => effective(inputs, 'stackCounterSpacing')

export function blockAlign({ inputs }: Cell) {
  if (inputs.stackCounterAlignContent === 'SPACE_BETWEEN') return 'SPACE_BETWEEN' as const
  const align = inputs.stackCounterAlignItems
  return align === 'CENTER' || align === 'MAX' ? align : ('MIN' as const)
}

export function alignOf({ inputs, kind }: Cell, kid: Cell): string {
  const own = kid.self
  // A child that a limit keeps from being stretched is aligned to the start, as in CSS
  const align = own === 'AUTO' ? (inputs.stackCounterAlignItems ?? 'MIN') : own === 'STRETCH' ? 'MIN' : own
  return align === 'BASELINE' && kind !== 'ROW' ? 'MIN' : align
}

/** Returns which part of the free space is before a layer with this alignment. */
export const shareOf = (align: string) => (align === 'CENTER' ? 0.5 : align === 'MAX' ? 1 : 0)

export const textTop = ({ layer, height }: Cell, linesHeight: number): number =>
  (height - linesHeight) * shareDown(layer)
