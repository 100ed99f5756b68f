import type { Cell } from './cell.ts'
import { isSpread } from './flow.ts'

// What a record's fields mean for the sides and places of a container's children.

/**
 * The natural sides of what fills a container that hugs it, when they make up its length: shared out anew they
 * would be recorded, counted again, and the container would grow with every edit.
 */
export function keepsNatural(free: number, sides: readonly number[]): readonly number[] | null {
  const sum = sides.reduce((total, side) => total + side, 0)
  return Math.abs(sum - free) < 0.01 ? sides : null
}

/**
 * Who decides how far a hugging container reaches across its flow. A stretched shape takes its side from there,
 * so it has no say while anybody else does: the container could never shrink again.
 */
export function decisive(cell: Cell, axis: 'x' | 'y', line: readonly Cell[] = cell.flow): readonly Cell[] {
  const hugging = axis === 'x' ? hugsWidth : hugsHeight
  if (!line.some(stretches)) return line
  const own = line.filter((kid) => !stretches(kid) || hugging(kid))
  return own.length ? own : line
}

export const linesOf = ({ flow, lines }: Cell): (readonly Cell[])[] =>
  lines && lines.length > 1 ? lines.map((from, i) => flow.slice(from, lines[i + 1])) : [flow]

export const isFlow = ({ kind }: Cell) => kind === 'ROW' || kind === 'COLUMN' || kind === 'GRID'

export const grows = ({ grow }: Cell) => grow > 0
export const stretches = (kid: Cell) => kid.self === 'STRETCH' && !kid.turned && scales(kid)
export const fillsAlong = (kid: Cell) => grows(kid) && !kid.turned && scales(kid)

/**
 * A group takes a given side by scaling what lies in it. Texts and frames as large as their content won't be
 * scaled: stretched from record to record such a group would grow with every edit.
 */
function scales(cell: Cell): boolean {
  if (cell.kind !== 'GROUP') return true
  return (
    cell.kids.length > 0 &&
    cell.kids.every(
      (kid) =>
        !kid.layer.get('minSize') &&
        !kid.layer.get('maxSize') &&
        (!kid.turned || (kid.transform.m00 === 0 && kid.transform.m11 === 0)) &&
        (kid.kind === 'GROUP' ? scales(kid) : !hugsContent(kid)),
    )
  )
}

export const fillerOf = ({ grow, limits: { min, max } }: Cell, axis: 'x' | 'y') => ({
  grow,
  min: min[axis],
  max: max[axis],
})

export function hugsWidth({ layer, kind }: Cell): boolean {
  if (kind === 'TEXT') return layer.get('textAutoResize') === 'WIDTH_AND_HEIGHT'
  if (kind === 'COLUMN') return (layer.get('stackCounterSizing') ?? 'FIXED') !== 'FIXED'
  return kind !== 'BOX' && layer.get('stackPrimarySizing') !== 'FIXED'
}

export function hugsHeight({ layer, kind }: Cell): boolean {
  if (kind === 'TEXT') return (layer.get('textAutoResize') ?? 'NONE') !== 'NONE'
  if (kind === 'COLUMN') return layer.get('stackPrimarySizing') !== 'FIXED'
  return kind !== 'BOX' && (layer.get('stackCounterSizing') ?? 'FIXED') !== 'FIXED'
}

/** Whether what lies inside decides a side of a layer. */
export const hugsContent = (cell: Cell) => cell.kind === 'GROUP' || hugsWidth(cell) || hugsHeight(cell)

export const justifyOf = ({ layer }: Cell) => layer.get('stackPrimaryAlignItems') ?? 'MIN'

/** The gap as set; where things are spread it is what is left over, so nothing while hugging. */
export function gapOf(cell: Cell): number {
  return isSpread(justifyOf(cell)) ? 0 : (cell.layer.get('stackSpacing') ?? 0)
}

export const lineGapOf = ({ layer }: Cell) =>
  layer.get('stackCounterSpacing') ?? layer.get('stackSpacing') ?? 0

export function blockAlign({ layer }: Cell) {
  if (layer.get('stackCounterAlignContent') === 'SPACE_BETWEEN') return 'SPACE_BETWEEN' as const
  const align = layer.get('stackCounterAlignItems')
  return align === 'CENTER' || align === 'MAX' ? align : ('MIN' as const)
}

export function alignOf({ layer, kind }: Cell, kid: Cell): string {
  const own = kid.self
  // What is held back from stretching by a limit stands at the start, as in CSS
  const align =
    own === 'AUTO' ? (layer.get('stackCounterAlignItems') ?? 'MIN') : own === 'STRETCH' ? 'MIN' : own
  return align === 'BASELINE' && kind !== 'ROW' ? 'MIN' : align
}

/** Share of the free room before a thing. */
export const shareOf = (align: string) => (align === 'CENTER' ? 0.5 : align === 'MAX' ? 1 : 0)

export function textTop({ layer, height }: Cell, lines: number): number {
  const align = layer.get('textAlignVertical')
  return align === 'CENTER' ? (height - lines) / 2 : align === 'BOTTOM' ? height - lines : 0
}
