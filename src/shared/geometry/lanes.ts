import type { Box } from './matrix.ts'

export type Axis = 'x' | 'y'

/** What moves as one along an axis: a layer, or a whole column or row of a grid. */
export interface Lane<Item> {
  start: number
  end: number
  items: Item[]
}

/** Places closer than this count as the same. */
const EPS = 0.01

const startOf = ({ box }: { box: Box }, axis: Axis) => (axis === 'x' ? box.x : box.y)
const endOf = ({ box }: { box: Box }, axis: Axis) => (axis === 'x' ? box.x + box.width : box.y + box.height)

/** Layers that start together keep the order they have. */
export const inOrder = <Item extends { box: Box }>(items: readonly Item[], axis: Axis): Item[] =>
  items.toSorted((a, b) => startOf(a, axis) - startOf(b, axis))

const SIDES = [0, 0.5, 1] as const

/** Whether all share their first edges, their middles or their last edges. */
const areAligned = (items: readonly { box: Box }[], axis: Axis) =>
  SIDES.some((side) => {
    const places = items.map((item) => startOf(item, axis) * (1 - side) + endOf(item, axis) * side)
    return places.every((place) => Math.abs(place - places[0]!) <= EPS)
  })

/** Layers that are aligned on this axis and apart on the other stand in one lane. */
export function lanesOf<Item extends { box: Box }>(items: readonly Item[], axis: Axis): Lane<Item>[] {
  const lanes: Lane<Item>[] = []
  for (const item of inOrder(items, axis)) {
    const [start, end] = [startOf(item, axis), endOf(item, axis)]
    const lane = lanes.at(-1)
    if (lane && (start <= lane.start + EPS || end <= lane.end + EPS)) {
      lane.end = Math.max(lane.end, end)
      lane.items.push(item)
    } else lanes.push({ start, end, items: [item] })
  }
  const other = axis === 'x' ? 'y' : 'x'
  return lanes.flatMap((lane) => {
    const areApart = inOrder(lane.items, other).every((item, at, all) => {
      const before = all[at - 1]
      return !before || startOf(item, other) >= endOf(before, other) - EPS
    })
    if (areApart && areAligned(lane.items, axis)) return [lane]
    return lane.items.map((item) => ({ start: startOf(item, axis), end: endOf(item, axis), items: [item] }))
  })
}
