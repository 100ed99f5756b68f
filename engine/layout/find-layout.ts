import { extendBox } from '../../src/shared/geometry/matrix.ts'
import { maxOf, minOf } from '../../src/shared/min-max.ts'
import type { NodeChange, StackAlign } from '../../src/shared/schema/index.ts'
import type { Box } from '../layer.ts'

/** The properties of a layer that are needed to detect an auto layout. The box is in the container's coordinates. */
export interface LayoutItem {
  box: Box
  isText: boolean
  /**
   * Whether the width and the height follow from the layer's text. A side that follows from the text can't fill the
   * container.
   */
  hugs: { x: boolean; y: boolean }
}

export interface FoundLayout {
  container: Partial<NodeChange>
  /** Indexes of the items in the order that they have in the row or column. */
  order: number[]
  /** Fields to write to each item, in the original order of the items. */
  items: Partial<NodeChange>[]
}

/** The gap or padding if the positions of the layers don't suggest one. */
export const DEFAULT_SPACE = 10

/** Edges that are at most this far apart count as equal. */
const EDGE_TOLERANCE = 1

/** Maximum difference between two paddings that count as equal. For large paddings, the difference can be larger. */
const PADDING_TOLERANCE = 12

export const HUG_SIZING = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' as const

/**
 * Finds the row or column in which layers are already arranged, and returns the auto layout fields that keep them
 * there. `keepsSize`: whether the container must keep its size. `chosenDirection`: the direction that the user chose,
 * if any.
 */
export function detectAutoLayout(
  containerSize: { x: number; y: number },
  items: readonly LayoutItem[],
  keepsSize: boolean,
  chosenDirection?: 'HORIZONTAL' | 'VERTICAL',
): FoundLayout {
  const fields: Partial<NodeChange>[] = items.map(() => ({}))
  // A layer behind all others that covers the whole frame is its background
  const ground = items.length > 1 && coversContainer(items[0].box, containerSize) ? 0 : -1
  if (ground === 0)
    fields[0] = {
      stackPositioning: 'ABSOLUTE',
      horizontalConstraint: 'STRETCH',
      verticalConstraint: 'STRETCH',
    }
  const flow = items.map((_, i) => i).filter((i) => i !== ground)
  const boxes = flow.map((i) => items[i].box)
  const direction = chosenDirection ?? findDirection(boxes)
  const down = direction === 'VERTICAL'
  const [start, length, side] = down ? (['y', 'height', 'y'] as const) : (['x', 'width', 'x'] as const)
  const [crossStart, crossLength, crossSide] = down
    ? (['x', 'width', 'x'] as const)
    : (['y', 'height', 'y'] as const)
  const lines = divideItemsIntoLines(flow, items, down)
  // cards in several rows are ordered row by row
  const isGrid = lines.some((line) => line.items.length > 1)
  const isRead = !down && isGrid && countLinesAlong(boxes, 'y', 'height') > 1
  const order = (isRead ? divideItemsIntoLines(flow, items, true) : lines).flatMap((line) => line.items)
  // layers next to each other count as one box when the alignment is determined
  const wholes = lines.map((line) => line.items.map((i) => items[i].box).reduce(extendBox))
  const gaps = lines.slice(1).map((line, i) => line.start - lines[i].end)
  // layers overlap intentionally only if all neighbours do; otherwise the gap is at least 0
  const smallest = gaps.some((each) => each >= 0) ? 0 : Number.NEGATIVE_INFINITY
  const between = gaps.length ? Math.max(smallest, Math.round(median(gaps))) : DEFAULT_SPACE
  // if a layer is completely covered by another one, for example by a copy of the layer, they are placed next to each
  // other
  const hides =
    between < -EDGE_TOLERANCE && between <= EDGE_TOLERANCE - minOf(boxes.map((box) => box[length]))
  const gap = hides ? DEFAULT_SPACE : between
  const first = minOf(boxes.map((box) => box[start]))
  const last = maxOf(boxes.map((box) => box[start] + box[length]))
  const low = minOf(boxes.map((box) => box[crossStart]))
  const high = maxOf(boxes.map((box) => box[crossStart] + box[crossLength]))
  const inset = (value: number) => Math.max(0, Math.round(value))
  const before = inset(first)
  const after = inset(containerSize[side] - last)
  const above = inset(low)
  const below = inset(containerSize[crossSide] - high)
  const inner = containerSize[crossSide] - above - below
  const wide = flow.filter(
    (i) => Math.abs(items[i].box[crossLength] - inner) <= EDGE_TOLERANCE && !items[i].hugs[crossSide],
  )
  const stretched = keepsSize && (wide.length > 1 || wide.some((i) => items[i].isText))
  if (stretched) for (const i of wide) fields[i] = { stackChildAlignSelf: 'STRETCH' }
  // the total length if all layers are arranged one after another, even layers that were side by side across the
  // direction
  const content = boxes.reduce((sum, box) => sum + box[length], 0) + gap * (boxes.length - 1)
  const widest = maxOf(boxes.map((box) => box[crossLength]))
  // if the gaps weren't exactly equal, the padding at the end makes up for the difference
  const left = containerSize[side] - before - content - after
  const exactAlong = Math.abs(left) <= Math.max(EDGE_TOLERANCE, gaps.length / 2) && after + left >= 0
  const behind = keepsSize && exactAlong ? after + left : after
  // The empty rest of a screen isn't padding, as layers can be aligned in it or fill it. And if a long text is cut off
  // at an edge, its distance from that edge isn't padding either. In both cases, use the padding of the opposite side
  const padding = (near: number, far: number, isCut: boolean) =>
    keepsSize && (isCut || (far > near && !areSimilarPaddings(near, far))) ? near : far
  const aligned = findAlignment(wholes, crossStart, crossLength, low, high)
  const beside =
    stretched || aligned !== 'MIN'
      ? below
      : padding(above, below, high > containerSize[crossSide] + EDGE_TOLERANCE)
  const end = padding(before, behind, last > containerSize[side] + EDGE_TOLERANCE)
  const exactAcross = Math.abs(above + widest + below - containerSize[crossSide]) <= EDGE_TOLERANCE
  return {
    order: ground === 0 ? [0, ...order] : order,
    items: fields,
    container: {
      stackMode: direction,
      stackSpacing: gap,
      stackHorizontalPadding: down ? above : before,
      stackPaddingRight: down ? beside : end,
      stackVerticalPadding: down ? before : above,
      stackPaddingBottom: down ? end : beside,
      stackPrimarySizing:
        !keepsSize || (exactAlong && areSimilarPaddings(before, behind)) ? HUG_SIZING : 'FIXED',
      // a column that keeps its size also keeps its width when a text in it gets longer
      stackCounterSizing:
        !keepsSize || (!down && exactAcross && !stretched && areSimilarPaddings(above, below))
          ? HUG_SIZING
          : 'FIXED',
      stackPrimaryAlignItems: 'MIN',
      stackCounterAlignItems: aligned,
    },
  }
}

/**
 * Whether two distances are similar enough to be meant as equal padding, as in a button or a card. The empty rest of a
 * screen is much larger than the padding at its start.
 */
const areSimilarPaddings = (a: number, b: number) =>
  Math.abs(a - b) <= Math.max(PADDING_TOLERANCE, Math.min(a, b) / 2)

/**
 * Divides items into lines along the direction. Items next to each other across it, as in a grid, are in the same line.
 */
function divideItemsIntoLines(itemIndexes: readonly number[], items: readonly LayoutItem[], asRows: boolean) {
  const [start, length] = asRows ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const [side, width] = asRows ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const lines: { items: number[]; start: number; end: number }[] = []
  for (const i of [...itemIndexes].sort((a, b) => items[a].box[start] - items[b].box[start])) {
    const { box } = items[i]
    const [line, end] = [lines.at(-1), box[start] + box[length]]
    const beside = (other: number) => {
      const { [side]: at, [width]: size } = items[other].box
      return at + size <= box[side] + EDGE_TOLERANCE || at >= box[side] + box[width] - EDGE_TOLERANCE
    }
    if (line && (box[start] + end) / 2 < line.end && line.items.every(beside)) {
      line.items.push(i)
      line.items.sort((a, b) => items[a].box[side] - items[b].box[side])
      line.end = Math.max(line.end, end)
    } else lines.push({ items: [i], start: box[start], end })
  }
  return lines
}

const coversContainer = (box: Box, size: { x: number; y: number }) =>
  Math.abs(box.x) <= EDGE_TOLERANCE &&
  Math.abs(box.y) <= EDGE_TOLERANCE &&
  Math.abs(box.width - size.x) <= EDGE_TOLERANCE &&
  Math.abs(box.height - size.y) <= EDGE_TOLERANCE

/** Returns how many rows or columns boxes form along an axis. Boxes that overlap on the axis count as one. */
export function countLinesAlong(
  boxes: readonly Box[],
  positionKey: 'x' | 'y',
  lengthKey: 'width' | 'height',
): number {
  let [bands, end] = [0, Number.NEGATIVE_INFINITY]
  for (const box of [...boxes].sort((a, b) => a[positionKey] - b[positionKey])) {
    if (box[positionKey] >= end - EDGE_TOLERANCE) bands++
    end = Math.max(end, box[positionKey] + box[lengthKey])
  }
  return bands
}

/**
 * Returns the direction in which boxes are arranged. Uses the first of these rules that gives a clear result:
 * - the only axis on which no boxes overlap
 * - the only axis on which they form more than one row or column
 * - the axis on which their centres are further apart
 */
export function findDirection(boxes: readonly Box[]): 'HORIZONTAL' | 'VERTICAL' {
  if (boxes.length < 2) return 'HORIZONTAL'
  const columns = countLinesAlong(boxes, 'x', 'width')
  const rows = countLinesAlong(boxes, 'y', 'height')
  const [across, down] = [columns === boxes.length, rows === boxes.length]
  if (across !== down) return across ? 'HORIZONTAL' : 'VERTICAL'
  if (Math.min(columns, rows) === 1 && columns !== rows) return columns > rows ? 'HORIZONTAL' : 'VERTICAL'
  const spread = (start: 'x' | 'y', length: 'width' | 'height') => {
    const centres = boxes.map((box) => box[start] + box[length] / 2)
    return maxOf(centres) - minOf(centres)
  }
  return spread('y', 'height') > spread('x', 'width') ? 'VERTICAL' : 'HORIZONTAL'
}

function findAlignment(
  boxes: readonly Box[],
  positionKey: 'x' | 'y',
  lengthKey: 'width' | 'height',
  innerStart: number,
  innerEnd: number,
): StackAlign {
  const off = (share: number) =>
    boxes.reduce(
      (sum, box) =>
        sum + Math.abs(box[positionKey] - (innerStart + (innerEnd - innerStart - box[lengthKey]) * share)),
      0,
    )
  const all: [StackAlign, number][] = [
    ['MIN', off(0)],
    ['CENTER', off(0.5)],
    ['MAX', off(1)],
  ]
  return all.reduce((best, each) => (each[1] < best[1] - 0.01 ? each : best))[0]
}

function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 ? sorted[middle] : (sorted[middle - 1] + sorted[middle]) / 2
}
