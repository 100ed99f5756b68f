import { valueOrDefault } from '../../src/shared/document/index.ts'
import { spaceShareAboveLines } from '../../src/shared/text/free-space.ts'
import { distributesSpace, MIN_SIDE } from './distribute.ts'
import type { LayoutCell } from './layout-cell.ts'

// How the layout fields of records determine the sizes and positions of a container's children.

/**
 * Whether the children that fill a container need exactly its free space with their natural lengths, as in a container
 * that hugs its content. They then keep these lengths. Dividing the space again would give slightly different lengths,
 * and the container would grow with every edit.
 */
export function doNaturalLengthsFit(freeSpace: number, naturalLengths: readonly number[]): boolean {
  const sum = naturalLengths.reduce((total, side) => total + side, 0)
  return Math.abs(sum - freeSpace) < 0.01
}

/**
 * Returns the children that determine a container's size across its direction, if the container fits its content.
 * Stretched children get their length from the container, so they count only if there are no others. Otherwise the
 * container could never shrink.
 */
export function childrenDecidingSize(
  children: readonly LayoutCell[],
  axis: 'x' | 'y',
): readonly LayoutCell[] {
  if (!children.some(stretchesAcrossFlow)) return children
  const own = children.filter(
    (kid) => !stretchesAcrossFlow(kid) || (axis === 'x' ? kid.hugsWidth : kid.hugsHeight),
  )
  return own.length ? own : children
}

export const flowLinesOf = ({ flowChildren, lines }: LayoutCell): (readonly LayoutCell[])[] =>
  lines && lines.length > 1 ? lines.map((from, i) => flowChildren.slice(from, lines[i + 1])) : [flowChildren]

export const hasFlowLayout = ({ kind }: LayoutCell) => kind === 'ROW' || kind === 'COLUMN' || kind === 'GRID'

export const growsInFlow = ({ grow }: LayoutCell) => grow > 0
export const stretchesAcrossFlow = (kid: LayoutCell) =>
  kid.ownAlignment === 'STRETCH' && !kid.isTurned && canBeResized(kid)
export const fillsAlongFlow = (kid: LayoutCell) => growsInFlow(kid) && !kid.isTurned && canBeResized(kid)

/**
 * Whether a child of a column gets its width from its height. This is so if it fills the column's height and its
 * proportions are locked.
 */
export const doesWidthFollowHeight = (kid: LayoutCell) =>
  fillsAlongFlow(kid) && !!kid.inputs.proportionsConstrained && !stretchesAcrossFlow(kid)

/**
 * Whether the height of a child in a column must be known before all widths can be computed. This is so if the child,
 * or a layer inside it, has locked proportions.
 */
export const needsHeightInColumn = (kid: LayoutCell) =>
  fillsAlongFlow(kid) && (doesWidthFollowHeight(kid) || containsLockedRatioLayer(kid))

/**
 * Whether the height of a row must be known before the widths of a stretched child and its layers can be computed. This
 * is so if the child, or a layer inside it, has locked proportions.
 */
export const needsHeightInRow = (kid: LayoutCell) =>
  stretchesAcrossFlow(kid) && (!!kid.inputs.proportionsConstrained || containsLockedRatioLayer(kid))

/**
 * Whether a row or column contains, at any depth, a layer that fills the height of its parent and has locked
 * proportions.
 */
function containsLockedRatioLayer(cell: LayoutCell): boolean {
  if (cell.contentMeasure || (cell.kind !== 'ROW' && cell.kind !== 'COLUMN')) return false
  const fills = cell.kind === 'ROW' ? stretchesAcrossFlow : fillsAlongFlow
  return cell.flowChildren.some(
    (kid) => fills(kid) && (kid.inputs.proportionsConstrained || containsLockedRatioLayer(kid)),
  )
}

/**
 * Whether a row or column contains, at any depth, an instance that fills the height of its parent and has locked
 * proportions.
 */
export function containsLockedRatioInstance(cell: LayoutCell): boolean {
  if (cell.contentMeasure || (cell.kind !== 'ROW' && cell.kind !== 'COLUMN')) return false
  const fills = cell.kind === 'ROW' ? stretchesAcrossFlow : fillsAlongFlow
  return cell.flowChildren.some(
    (kid) =>
      fills(kid) &&
      (kid.inputs.type === 'INSTANCE'
        ? !!kid.inputs.proportionsConstrained
        : containsLockedRatioInstance(kid)),
  )
}

/**
 * Whether a layer can take a size that its parent gives it. A group does so by scaling its children. This is impossible
 * if the size of a child follows from its content, a limit or a variable. Such a group would be stretched again with
 * each edit, and grow.
 */
function canBeResized(cell: LayoutCell): boolean {
  if (cell.kind !== 'GROUP') return true
  return (
    cell.childCells.length > 0 &&
    cell.childCells.every(
      (kid) =>
        !kid.inputs.minSize &&
        !kid.inputs.maxSize &&
        !kid.followsVariable('WIDTH') &&
        !kid.followsVariable('HEIGHT') &&
        (!kid.isTurned || (kid.transform.m00 === 0 && kid.transform.m11 === 0)) &&
        (kid.kind === 'GROUP' ? canBeResized(kid) : !hugsContent(kid)),
    )
  )
}

export const flexItemOf = (cell: LayoutCell, axis: 'x' | 'y') => ({
  grow: cell.grow,
  min: Math.max(cell.min[axis], minimumLengthOf(cell, axis)),
  max: cell.max[axis],
})

/**
 * Returns the minimum length of a side. If a layer's proportions are locked, its longer side stops shrinking when the
 * shorter one reaches the smallest possible length, so that the proportions are kept. This doesn't apply if the other
 * side has a minimum size, as that breaks the proportions anyway.
 */
export function minimumLengthOf(cell: LayoutCell, axis: 'x' | 'y'): number {
  const { x, y } = cell.contentSize ?? cell.record
  const isFree = !cell.inputs.proportionsConstrained || (fillsAlongFlow(cell) && stretchesAcrossFlow(cell))
  if (isFree || cell.min[axis === 'x' ? 'y' : 'x'] > MIN_SIDE || !(x > 0 && y > 0)) return MIN_SIDE
  return MIN_SIDE * Math.max(1, axis === 'x' ? x / y : y / x)
}

/** Whether a layer's width or height is determined by its content. */
export const hugsContent = (cell: LayoutCell) => cell.kind === 'GROUP' || cell.hugsWidth || cell.hugsHeight

export const mainAlignmentOf = ({ inputs }: LayoutCell) => inputs.stackPrimaryAlignItems ?? 'MIN'

/**
 * Returns the gap between a container's children. It is 0 if free space is distributed between them, as the gaps are
 * then whatever space remains.
 */
export function gapOf(cell: LayoutCell): number {
  return distributesSpace(mainAlignmentOf(cell)) ? 0 : (cell.inputs.stackSpacing ?? 0)
}

export const lineGapOf = ({ inputs }: LayoutCell) => valueOrDefault(inputs, 'stackCounterSpacing')

export function alignContentOf({ inputs }: LayoutCell) {
  if (inputs.stackCounterAlignContent === 'SPACE_BETWEEN') return 'SPACE_BETWEEN' as const
  const align = inputs.stackCounterAlignItems
  return align === 'CENTER' || align === 'MAX' ? align : ('MIN' as const)
}

export function childAlignmentOf({ inputs, kind }: LayoutCell, kid: LayoutCell): string {
  const own = kid.ownAlignment
  // A child that a limit keeps from being stretched is aligned to the start, as in CSS
  const align = own === 'AUTO' ? (inputs.stackCounterAlignItems ?? 'MIN') : own === 'STRETCH' ? 'MIN' : own
  return align === 'BASELINE' && kind !== 'ROW' ? 'MIN' : align
}

/** Returns which part of the free space is before a layer with this alignment. */
export const spaceShareBefore = (align: string) => (align === 'CENTER' ? 0.5 : align === 'MAX' ? 1 : 0)

export const topOfTextLines = ({ layer, height }: LayoutCell, linesHeight: number): number =>
  (height - linesHeight) * spaceShareAboveLines(layer.get('textAlignVertical'))
