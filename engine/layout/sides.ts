import { effective } from '../../src/shared/document/index.ts'
import { type Cell, shareDown } from './cell.ts'
import { isSpread, LEAST } from './flow.ts'

// What a record's fields mean for the sides and places of a container's children.

/**
 * Whether the natural sides of what fills a container that hugs it make up its length: shared out anew they
 * would be recorded, counted again, and the container would grow with every edit.
 */
export function keepsNatural(free: number, sides: readonly number[]): boolean {
  const sum = sides.reduce((total, side) => total + side, 0)
  return Math.abs(sum - free) < 0.01
}

/**
 * Who decides how far a hugging container reaches across its flow. A stretched shape takes its side from there,
 * so it has no say while anybody else does: the container could never shrink again.
 */
export function decisive(line: readonly Cell[], axis: 'x' | 'y'): readonly Cell[] {
  if (!line.some(stretches)) return line
  const own = line.filter((kid) => !stretches(kid) || (axis === 'x' ? kid.hugsWidth : kid.hugsHeight))
  return own.length ? own : line
}

export const linesOf = ({ flow, lines }: Cell): (readonly Cell[])[] =>
  lines && lines.length > 1 ? lines.map((from, i) => flow.slice(from, lines[i + 1])) : [flow]

export const isFlow = ({ kind }: Cell) => kind === 'ROW' || kind === 'COLUMN' || kind === 'GRID'

export const grows = ({ grow }: Cell) => grow > 0
export const stretches = (kid: Cell) => kid.self === 'STRETCH' && !kid.turned && scales(kid)
export const fillsAlong = (kid: Cell) => grows(kid) && !kid.turned && scales(kid)

/** Whether its width follows from the height that it fills in a column. */
export const followsHeight = (kid: Cell) =>
  fillsAlong(kid) && !!kid.inputs.proportionsConstrained && !stretches(kid)

/** Whether its width, or that of something in it, can only follow the height that it fills in a column. */
export const waitsForHeight = (kid: Cell) => fillsAlong(kid) && (followsHeight(kid) || hasFollower(kid))

/** The same of the height that it is stretched to in a row. */
export const waitsAcross = (kid: Cell) =>
  stretches(kid) && (!!kid.inputs.proportionsConstrained || hasFollower(kid))

/** Whether something in a row or column keeps its proportions with the height that it fills there. */
function hasFollower(cell: Cell): boolean {
  if (cell.inside || (cell.kind !== 'ROW' && cell.kind !== 'COLUMN')) return false
  const fills = cell.kind === 'ROW' ? stretches : fillsAlong
  return cell.flow.some((kid) => fills(kid) && (kid.inputs.proportionsConstrained || hasFollower(kid)))
}

/** Whether an instance in a row or column keeps its proportions with the height that it fills there. */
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
 * A group takes a given side by scaling what lies in it. Texts and frames as large as their content, or as a variable
 * says, won't be scaled: stretched from record to record such a group would grow with every edit.
 */
function scales(cell: Cell): boolean {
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
        (kid.kind === 'GROUP' ? scales(kid) : !hugsContent(kid)),
    )
  )
}

export const fillerOf = (cell: Cell, axis: 'x' | 'y') => ({
  grow: cell.grow,
  min: Math.max(cell.min[axis], leastOf(cell, axis)),
  max: cell.max[axis],
})

/**
 * Without room, what keeps its proportions stays so large that its other side isn't cut off: or it would lose them. A
 * limit of that side takes them in any case.
 */
export function leastOf(cell: Cell, axis: 'x' | 'y'): number {
  const { x, y } = cell.fitted ?? cell.record
  const isFree = !cell.inputs.proportionsConstrained || (fillsAlong(cell) && stretches(cell))
  if (isFree || cell.min[axis === 'x' ? 'y' : 'x'] > LEAST || !(x > 0 && y > 0)) return LEAST
  return LEAST * Math.max(1, axis === 'x' ? x / y : y / x)
}

/** Whether what lies inside decides a side of a layer. */
export const hugsContent = (cell: Cell) => cell.kind === 'GROUP' || cell.hugsWidth || cell.hugsHeight

export const justifyOf = ({ inputs }: Cell) => inputs.stackPrimaryAlignItems ?? 'MIN'

/** The gap as set; where things are spread it is what is left over, so nothing while hugging. */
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
  // What is held back from stretching by a limit stands at the start, as in CSS
  const align = own === 'AUTO' ? (inputs.stackCounterAlignItems ?? 'MIN') : own === 'STRETCH' ? 'MIN' : own
  return align === 'BASELINE' && kind !== 'ROW' ? 'MIN' : align
}

/** Share of the free room before a thing. */
export const shareOf = (align: string) => (align === 'CENTER' ? 0.5 : align === 'MAX' ? 1 : 0)

export const textTop = ({ layer, height }: Cell, lines: number): number => (height - lines) * shareDown(layer)
