import { boundsOf } from '../../src/shared/geometry/matrix.ts'
import { SPACING_HIGHLIGHT, type SpacingArea } from '../../src/shared/geometry/spacing.ts'
import type { Box, Layer } from '../layer.ts'
import { Cell } from './cell.ts'
import { justifyOf, shareOf } from './sides.ts'
import { laidGrid, linesOf, standsInFlow } from './slots.ts'

export type Side = 'left' | 'top' | 'right' | 'bottom'

/** A gap or a padding of a frame, in its own space. */
export interface Area {
  kind: SpacingArea
  box: Box
  /** The direction in which its value is measured. */
  along: 'x' | 'y'
  /** How far the edge that a drag takes along moves for each unit of the value. */
  pace: number
}

export function paddings(frame: Layer): Record<Side, number> {
  return {
    left: frame.get('stackHorizontalPadding'),
    top: frame.get('stackVerticalPadding'),
    right: frame.get('stackPaddingRight'),
    bottom: frame.get('stackPaddingBottom'),
  }
}

const { gap, lineGap } = SPACING_HIGHLIGHT
const GAPS = gap | lineGap
const EVERY = Object.values(SPACING_HIGHLIGHT).reduce((mask, bit) => mask | bit, 0)

/** Those of the kinds in `mask`. */
export function areasOf(frame: Layer, mask = EVERY): Area[] {
  const cell = new Cell(frame)
  if (cell.kind !== 'ROW' && cell.kind !== 'COLUMN' && cell.kind !== 'GRID') return []
  const { x: width, y: height } = frame.laid.size
  const { left, top, right, bottom } = paddings(frame)
  const areas: Area[] = []
  const add = (kind: Side, along: 'x' | 'y', pace: number, x: number, y: number, w: number, h: number) => {
    if (mask & SPACING_HIGHLIGHT[kind]) areas.push({ kind, box: { x, y, width: w, height: h }, along, pace })
  }
  const inner = { x: left, y: top, width: width - left - right, height: height - top - bottom }
  // a side that hugs grows outwards, a fixed one makes room inside
  add('left', 'x', 1, 0, top, left, inner.height)
  add('right', 'x', cell.hugsWidth ? 1 : -1, width - right, top, right, inner.height)
  add('top', 'y', 1, 0, 0, width, top)
  add('bottom', 'y', cell.hugsHeight ? 1 : -1, 0, height - bottom, width, bottom)
  if (!(mask & GAPS)) return areas
  for (const each of cell.kind === 'GRID' ? gridGaps(frame, inner) : flowGaps(cell, inner))
    if (mask & SPACING_HIGHLIGHT[each.kind]) areas.push(each)
  return areas
}

function flowGaps(cell: Cell, inner: Box): Area[] {
  const boxes = cell.layer.children
    .filter(standsInFlow)
    .map(({ laid }) => boundsOf(laid.transform, 0, 0, laid.size.x, laid.size.y))
  const share = shareOf(justifyOf(cell))
  if (cell.kind === 'COLUMN') return between('gap', boxes, 'y', inner, cell.hugsHeight ? 0 : share)
  if (cell.inputs.stackWrap !== 'WRAP') return between('gap', boxes, 'x', inner, cell.hugsWidth ? 0 : share)
  const lines = linesOf(boxes)
  const bands = lines.map((line) => {
    const y = line.reduce((least, box) => Math.min(least, box.y), Infinity)
    return { ...inner, y, height: line.reduce((most, box) => Math.max(most, box.y + box.height), y) - y }
  })
  const down = cell.hugsHeight ? 0 : shareOf(cell.inputs.stackCounterAlignItems ?? 'MIN')
  return [
    ...lines.flatMap((line, i) =>
      between('gap', line, 'x', lines.length > 1 ? bands[i] : inner, cell.hugsWidth ? 0 : share),
    ),
    ...between('lineGap', bands, 'y', inner, down),
  ]
}

/** `share`: how much of what a row of things grows by goes to its start, a half where it is centred. */
function between(
  kind: SpacingArea,
  boxes: readonly Box[],
  along: 'x' | 'y',
  band: Box,
  share: number,
): Area[] {
  const length = along === 'x' ? 'width' : 'height'
  return boxes.slice(1).map((box, i) => {
    const start = boxes[i][along] + boxes[i][length]
    // all gaps grow at once; where the thing behind this one would stay, the one before it goes with the drag
    const behind = i + 1 - share * (boxes.length - 1)
    const pace = behind > 0 ? behind : behind - 1
    return { kind, box: { ...band, [along]: start, [length]: box[along] - start }, along, pace }
  })
}

function gridGaps(frame: Layer, inner: Box): Area[] {
  const { grid } = laidGrid(frame)
  const columns = grid
    .tracks('columns')
    .map(({ start, length }) => ({ ...inner, x: inner.x + start, width: length }))
  const rows = grid
    .tracks('rows')
    .map(({ start, length }) => ({ ...inner, y: inner.y + start, height: length }))
  return [...between('gap', columns, 'x', inner, 0), ...between('lineGap', rows, 'y', inner, 0)]
}
