import { least, most } from '../../src/shared/extremes.ts'
import { union } from '../../src/shared/geometry/matrix.ts'
import type { NodeChange, StackAlign } from '../../src/shared/schema/index.ts'
import type { Box } from '../layer.ts'

/** A layer as far as the search for a layout looks at it, in its container's space. */
export interface Item {
  box: Box
  isText: boolean
  /** The sides that follow its words: they can't follow its container as well. */
  hugs: { x: boolean; y: boolean }
}

export interface FoundLayout {
  container: Partial<NodeChange>
  /** Places of the items in the order of the flow. */
  order: number[]
  /** What each item gets, by its old place. */
  items: Partial<NodeChange>[]
}

/** Between and around layers where nothing shows what was meant. */
export const DEFAULT_SPACE = 10

/** Two edges this near count as one. */
const NEAR = 1

/** Paddings may be uneven by this much where they are too small to compare. */
const ODD = 12

export const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' as const

/** Finds the row or column that things already stand in. `keepsSize`: the container is there to stay as it is. */
export function findLayout(
  size: { x: number; y: number },
  items: readonly Item[],
  keepsSize: boolean,
  asked?: 'HORIZONTAL' | 'VERTICAL',
): FoundLayout {
  const fields: Partial<NodeChange>[] = items.map(() => ({}))
  // A layer behind all others that covers the frame is its ground
  const ground = items.length > 1 && covers(items[0].box, size) ? 0 : -1
  if (ground === 0)
    fields[0] = {
      stackPositioning: 'ABSOLUTE',
      horizontalConstraint: 'STRETCH',
      verticalConstraint: 'STRETCH',
    }
  const flow = items.map((_, i) => i).filter((i) => i !== ground)
  const boxes = flow.map((i) => items[i].box)
  const direction = asked ?? directionOf(boxes)
  const down = direction === 'VERTICAL'
  const [start, length, side] = down ? (['y', 'height', 'y'] as const) : (['x', 'width', 'x'] as const)
  const [crossStart, crossLength, crossSide] = down
    ? (['x', 'width', 'x'] as const)
    : (['y', 'height', 'y'] as const)
  const lines = linesOf(flow, items, down)
  // cards in rows are read row by row
  const isGrid = lines.some((line) => line.items.length > 1)
  const isRead = !down && isGrid && bandsAlong(boxes, 'y', 'height') > 1
  const order = (isRead ? linesOf(flow, items, true) : lines).flatMap((line) => line.items)
  // what stands side by side says together where it starts
  const wholes = lines.map((line) => line.items.map((i) => items[i].box).reduce(union))
  const gaps = lines.slice(1).map((line, i) => line.start - lines[i].end)
  // things lie over each other on purpose only where all of them do
  const smallest = gaps.some((each) => each >= 0) ? 0 : Number.NEGATIVE_INFINITY
  const between = gaps.length ? Math.max(smallest, Math.round(median(gaps))) : DEFAULT_SPACE
  // one that hid another, such as a copy pasted onto it, is to be seen beside it
  const hides = between < -NEAR && between <= NEAR - least(boxes.map((box) => box[length]))
  const gap = hides ? DEFAULT_SPACE : between
  const first = least(boxes.map((box) => box[start]))
  const last = most(boxes.map((box) => box[start] + box[length]))
  const low = least(boxes.map((box) => box[crossStart]))
  const high = most(boxes.map((box) => box[crossStart] + box[crossLength]))
  const inset = (value: number) => Math.max(0, Math.round(value))
  const before = inset(first)
  const after = inset(size[side] - last)
  const above = inset(low)
  const below = inset(size[crossSide] - high)
  const inner = size[crossSide] - above - below
  const wide = flow.filter(
    (i) => Math.abs(items[i].box[crossLength] - inner) <= NEAR && !items[i].hugs[crossSide],
  )
  const stretched = keepsSize && (wide.length > 1 || wide.some((i) => items[i].isText))
  if (stretched) for (const i of wide) fields[i] = { stackChildAlignSelf: 'STRETCH' }
  // what stood side by side across the direction stands one after the other from now on
  const content = boxes.reduce((sum, box) => sum + box[length], 0) + gap * (boxes.length - 1)
  const widest = most(boxes.map((box) => box[crossLength]))
  // gaps that were only nearly equal are made up for behind the last thing
  const left = size[side] - before - content - after
  const exactAlong = Math.abs(left) <= Math.max(NEAR, gaps.length / 2) && after + left >= 0
  const behind = keepsSize && exactAlong ? after + left : after
  // the rest of a screen is no padding: it is there to align things in, and for those that are to fill it; and where a
  // long text is cut off, nothing tells how far the others are to keep from that edge
  const padding = (near: number, far: number, isCut: boolean) =>
    keepsSize && (isCut || (far > near && !isLike(near, far))) ? near : far
  const aligned = alignment(wholes, crossStart, crossLength, low, high)
  const beside = stretched || aligned !== 'MIN' ? below : padding(above, below, high > size[crossSide] + NEAR)
  const end = padding(before, behind, last > size[side] + NEAR)
  const exactAcross = Math.abs(above + widest + below - size[crossSide]) <= NEAR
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
      stackPrimarySizing: !keepsSize || (exactAlong && isLike(before, behind)) ? HUG : 'FIXED',
      // a screen's column stays as wide as the screen, however long its headline gets
      stackCounterSizing:
        !keepsSize || (!down && exactAcross && !stretched && isLike(above, below)) ? HUG : 'FIXED',
      stackPrimaryAlignItems: 'MIN',
      stackCounterAlignItems: aligned,
    },
  }
}

/** Whether room on two sides was meant as one padding, as in a button or a card. Behind the rest of a screen is more. */
const isLike = (a: number, b: number) => Math.abs(a - b) <= Math.max(ODD, Math.min(a, b) / 2)

/** In order along the direction; things side by side across it, as in a grid, stand in one line. */
function linesOf(flow: readonly number[], items: readonly Item[], down: boolean) {
  const [start, length] = down ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const [side, width] = down ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const lines: { items: number[]; start: number; end: number }[] = []
  for (const i of [...flow].sort((a, b) => items[a].box[start] - items[b].box[start])) {
    const { box } = items[i]
    const [line, end] = [lines.at(-1), box[start] + box[length]]
    const beside = (other: number) => {
      const { [side]: at, [width]: size } = items[other].box
      return at + size <= box[side] + NEAR || at >= box[side] + box[width] - NEAR
    }
    if (line && (box[start] + end) / 2 < line.end && line.items.every(beside)) {
      line.items.push(i)
      line.items.sort((a, b) => items[a].box[side] - items[b].box[side])
      line.end = Math.max(line.end, end)
    } else lines.push({ items: [i], start: box[start], end })
  }
  return lines
}

const covers = (box: Box, size: { x: number; y: number }) =>
  Math.abs(box.x) <= NEAR &&
  Math.abs(box.y) <= NEAR &&
  Math.abs(box.width - size.x) <= NEAR &&
  Math.abs(box.height - size.y) <= NEAR

/** Into how many bands a line straight across the axis can part boxes without cutting one. */
export function bandsAlong(boxes: readonly Box[], start: 'x' | 'y', length: 'width' | 'height'): number {
  let [bands, end] = [0, Number.NEGATIVE_INFINITY]
  for (const box of [...boxes].sort((a, b) => a[start] - b[start])) {
    if (box[start] >= end - NEAR) bands++
    end = Math.max(end, box[start] + box[length])
  }
  return bands
}

/**
 * The axis on which neighbours don't overlap, or the only one on which things part into rows or columns; when that says
 * nothing, the one on which they lie further apart.
 */
export function directionOf(boxes: readonly Box[]): 'HORIZONTAL' | 'VERTICAL' {
  if (boxes.length < 2) return 'HORIZONTAL'
  const columns = bandsAlong(boxes, 'x', 'width')
  const rows = bandsAlong(boxes, 'y', 'height')
  const [across, down] = [columns === boxes.length, rows === boxes.length]
  if (across !== down) return across ? 'HORIZONTAL' : 'VERTICAL'
  if (Math.min(columns, rows) === 1 && columns !== rows) return columns > rows ? 'HORIZONTAL' : 'VERTICAL'
  const spread = (start: 'x' | 'y', length: 'width' | 'height') => {
    const centres = boxes.map((box) => box[start] + box[length] / 2)
    return most(centres) - least(centres)
  }
  return spread('y', 'height') > spread('x', 'width') ? 'VERTICAL' : 'HORIZONTAL'
}

function alignment(
  boxes: readonly Box[],
  start: 'x' | 'y',
  length: 'width' | 'height',
  low: number,
  high: number,
): StackAlign {
  const off = (share: number) =>
    boxes.reduce((sum, box) => sum + Math.abs(box[start] - (low + (high - low - box[length]) * share)), 0)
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
