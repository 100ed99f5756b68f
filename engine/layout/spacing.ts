import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { SPACING_HIGHLIGHT, type SpacingArea } from '../../src/shared/geometry/spacing.ts'
import type { Box, Layer } from '../layer.ts'
import { mainAlignmentOf, spaceShareBefore } from './child-sizing.ts'
import { isVisibleInFlow, measureGrid, wrappedLinesOf } from './edit-in-layout.ts'
import { LayoutCell } from './layout-cell.ts'

export type Side = 'left' | 'top' | 'right' | 'bottom'

/** A gap or a padding of a frame. The box is in the frame's coordinates. */
export interface SpacingBox {
  kind: SpacingArea
  box: Box
  /** The axis on which the gap or padding is measured. */
  along: 'x' | 'y'
  /**
   * How far the dragged edge moves if the value grows by 1. Drags divide by this, so that the edge stays under the
   * pointer.
   */
  pace: number
}

export function paddingsOf(frame: Layer): Record<Side, number> {
  return {
    left: frame.get('stackHorizontalPadding'),
    top: frame.get('stackVerticalPadding'),
    right: frame.get('stackPaddingRight'),
    bottom: frame.get('stackPaddingBottom'),
  }
}

const { gap, lineGap } = SPACING_HIGHLIGHT
const GAPS = gap | lineGap
const ALL_SPACING = Object.values(SPACING_HIGHLIGHT).reduce((mask, bit) => mask | bit, 0)

/** Returns a frame's gaps and paddings. `mask` selects the kinds to return, as bits of `SPACING_HIGHLIGHT`. */
export function spacingBoxesOf(frame: Layer, mask = ALL_SPACING): SpacingBox[] {
  const cell = new LayoutCell(frame)
  if (cell.kind !== 'ROW' && cell.kind !== 'COLUMN' && cell.kind !== 'GRID') return []
  const { x: width, y: height } = frame.laid.size
  const { left, top, right, bottom } = paddingsOf(frame)
  const areas: SpacingBox[] = []
  const add = (kind: Side, along: 'x' | 'y', pace: number, x: number, y: number, w: number, h: number) => {
    if (mask & SPACING_HIGHLIGHT[kind]) areas.push({ kind, box: { x, y, width: w, height: h }, along, pace })
  }
  const inner = { x: left, y: top, width: width - left - right, height: height - top - bottom }
  // if a frame fits its content, larger padding moves its edge outwards; otherwise it moves the content inwards
  add('left', 'x', 1, 0, top, left, inner.height)
  add('right', 'x', cell.hugsWidth ? 1 : -1, width - right, top, right, inner.height)
  add('top', 'y', 1, 0, 0, width, top)
  add('bottom', 'y', cell.hugsHeight ? 1 : -1, 0, height - bottom, width, bottom)
  if (!(mask & GAPS)) return areas
  for (const each of cell.kind === 'GRID' ? gridGaps(frame, inner) : flowGaps(cell, inner))
    if (mask & SPACING_HIGHLIGHT[each.kind]) areas.push(each)
  return areas
}

function flowGaps(cell: LayoutCell, inner: Box): SpacingBox[] {
  const boxes = cell.layer.children
    .filter(isVisibleInFlow)
    .map(({ laid }) => transformedBounds(laid.transform, 0, 0, laid.size.x, laid.size.y))
  const share = spaceShareBefore(mainAlignmentOf(cell))
  if (cell.kind === 'COLUMN') return gapsBetween('gap', boxes, 'y', inner, cell.hugsHeight ? 0 : share)
  if (cell.inputs.stackWrap !== 'WRAP')
    return gapsBetween('gap', boxes, 'x', inner, cell.hugsWidth ? 0 : share)
  const lines = wrappedLinesOf(boxes)
  const bands = lines.map((line) => {
    const y = line.reduce((least, box) => Math.min(least, box.y), Infinity)
    return { ...inner, y, height: line.reduce((most, box) => Math.max(most, box.y + box.height), y) - y }
  })
  const down = cell.hugsHeight ? 0 : spaceShareBefore(cell.inputs.stackCounterAlignItems ?? 'MIN')
  return [
    ...lines.flatMap((line, i) =>
      gapsBetween('gap', line, 'x', lines.length > 1 ? bands[i] : inner, cell.hugsWidth ? 0 : share),
    ),
    ...gapsBetween('lineGap', bands, 'y', inner, down),
  ]
}

/**
 * Returns the gaps between the items of a row or column. `freeSpaceShareBefore`: if the items take up more space, the
 * share of it that is added at the start. For example, 0.5 if the items are centred.
 */
function gapsBetween(
  kind: SpacingArea,
  boxes: readonly Box[],
  along: 'x' | 'y',
  band: Box,
  freeSpaceShareBefore: number,
): SpacingBox[] {
  const length = along === 'x' ? 'width' : 'height'
  return boxes.slice(1).map((box, i) => {
    const start = boxes[i][along] + boxes[i][length]
    // All gaps grow together. For each unit, the item after this gap moves by `behind` towards the end. If it doesn't
    // move towards the end, the item before the gap follows the pointer instead
    const behind = i + 1 - freeSpaceShareBefore * (boxes.length - 1)
    const pace = behind > 0 ? behind : behind - 1
    return { kind, box: { ...band, [along]: start, [length]: box[along] - start }, along, pace }
  })
}

function gridGaps(frame: Layer, inner: Box): SpacingBox[] {
  const { grid } = measureGrid(frame)
  const columns = grid
    .tracks('columns')
    .map(({ start, length }) => ({ ...inner, x: inner.x + start, width: length }))
  const rows = grid
    .tracks('rows')
    .map(({ start, length }) => ({ ...inner, y: inner.y + start, height: length }))
  return [...gapsBetween('gap', columns, 'x', inner, 0), ...gapsBetween('lineGap', rows, 'y', inner, 0)]
}
