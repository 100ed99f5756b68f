import { isFlow } from '../../src/shared/document/kinds.ts'
import { least } from '../../src/shared/extremes.ts'
import { boundsOf } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode, sizingChanges, sizingOf } from '../../src/shared/geometry/sizing.ts'
import { type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import type { DropSlot } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { Cell, kindOf } from './cell.ts'
import { GridCells, storedTracks } from './grid-cells.ts'
import { dryRun } from './run.ts'
import { Solver } from './solve.ts'

const boxOf = ({ laid }: Layer): Box => boundsOf(laid.transform, 0, 0, laid.size.x, laid.size.y)

export const standsInFlow = (layer: Layer) =>
  layer.get('visible') && layer.get('stackPositioning') !== 'ABSOLUTE'

/** Where layers dropped at a point of a container go; null when it has no flow. */
export function dropSlot(container: Layer, point: Vector, refs: readonly Layer[]): DropSlot | null {
  const kind = kindOf(container)
  if (kind === 'GRID') return gridSlot(container, point, refs)
  if (kind !== 'ROW' && kind !== 'COLUMN') return null
  const moving = new Set(refs.map((layer) => layer.id))
  const others = container.children.filter((layer) => !moving.has(layer.id))
  const flow = others.filter(standsInFlow)
  const boxes = flow.map(boxOf)
  const down = kind === 'COLUMN'
  const at = down
    ? boxes.findIndex((box) => point.y < box.y + box.height / 2)
    : rowPlace(boxes, point, container.get('stackWrap') === 'WRAP')
  const place = at < 0 ? boxes.length : at
  return {
    index: place < flow.length ? others.indexOf(flow[place]) : others.length,
    line: lineAt(container, boxes, place, down, point),
  }
}

/** In wrapped rows the line under the pointer decides first; in a single one only left and right count. */
function rowPlace(boxes: readonly Box[], point: Vector, wraps: boolean): number {
  if (!wraps) return boxes.findIndex((box) => point.x < box.x + box.width / 2)
  const below = boxes.findIndex((box) => box.y > point.y)
  const end = below < 0 ? boxes.length : below
  const line = boxes.findIndex((box, i) => i < end && point.y < box.y + box.height)
  for (let i = Math.max(0, line); i < end; i++) if (point.x < boxes[i].x + boxes[i].width / 2) return i
  return end
}

function lineAt(
  container: Layer,
  boxes: readonly Box[],
  place: number,
  down: boolean,
  point: Vector,
): NonNullable<DropSlot['line']> {
  const { left, top, right, bottom } = new Cell(container).padding
  const { x: width, y: height } = container.laid.size
  const before = boxes[place - 1]
  const after = boxes[place]
  if (down) {
    const y =
      before && after
        ? (before.y + before.height + after.y) / 2
        : after
          ? after.y
          : before
            ? before.y + before.height
            : top
    return { x1: left, y1: y, x2: width - right, y2: y }
  }
  const sameLine = before && after && before.y < after.y + after.height && after.y < before.y + before.height
  const near = after && (!before || point.y >= after.y) ? after : (before ?? after)
  const x = sameLine
    ? (before.x + before.width + after.x) / 2
    : near === after && after
      ? after.x
      : before
        ? before.x + before.width
        : left
  return near
    ? { x1: x, y1: near.y, x2: x, y2: near.y + near.height }
    : { x1: x, y1: top, x2: x, y2: height - bottom }
}

function gridSlot(container: Layer, point: Vector, refs: readonly Layer[]): DropSlot {
  const { cell, grid } = laidGrid(container)
  const { left, top } = cell.padding
  const { column, row, box } = grid.cellAt(point.x - left, point.y - top)
  const moving = new Set(refs.map((layer) => layer.id))
  const others = container.children.filter((layer) => !moving.has(layer.id))
  const shown = { ...box, x: box.x + left, y: box.y + top }
  if (!container.get('gridReflowEnabled'))
    return { index: others.length, box: shown, fields: anchorsAt(container)(column, row) }
  // Placed in order: it goes in front of the first child at or behind this cell, which those that leave a cell before
  // it draw near by one each
  let gone = 0
  const next = cell.flow.find((kid) => {
    const place = grid.placeOf(kid)
    const behind = place.row > row || (place.row === row && place.column >= column)
    if (moving.has(kid.layer.id) && !behind) gone++
    return behind && !moving.has(kid.layer.id)
  })
  return { index: next ? others.indexOf(next.layer) + gone : others.length, box: shown }
}

/** What ties a child to a cell of a grid, by the places of its tracks. */
export function anchorsAt(grid: Layer): (column: number, row: number) => Partial<NodeChange> {
  const columns = storedTracks(grid.get('gridColumns'), grid.get('gridColumnSizes'))
  const rows = storedTracks(grid.get('gridRows'), grid.get('gridRowSizes'))
  return (column, row) => ({
    ...(columns[column] && { gridColumnAnchor: parseGuid(columns[column].id) }),
    ...(rows[row] && { gridRowAnchor: parseGuid(rows[row].id) }),
  })
}

/** The tracks of a grid as it stands now. */
export function laidGrid(container: Layer): { cell: Cell; grid: GridCells } {
  const cell = new Cell(container)
  const solver = new Solver(dryRun)
  const { x, y } = container.laid.size
  solver.widthOf(cell)
  solver.setWidth(cell, x)
  solver.heightOf(cell)
  solver.setHeight(cell, y)
  return { cell, grid: GridCells.of(cell) }
}

const SIZING = [
  'type',
  'size',
  'stackMode',
  'stackPrimarySizing',
  'stackCounterSizing',
  'textAutoResize',
  'stackChildPrimaryGrow',
  'stackChildAlignSelf',
  'stackPositioning',
  'minSize',
  'maxSize',
] as const

export const sizingNode = (layer: Layer): SizingNode =>
  Object.fromEntries(SIZING.map((field) => [field, layer.get(field)])) as SizingNode

/** What a drag at a layer's edge writes: a side that something else ruled stays as it is dragged. */
export function resized(
  layer: Layer,
  size: Vector,
  axes: { x: boolean; y: boolean },
  rest?: Partial<NodeChange>,
): Partial<NodeChange> {
  const node = rest ? (rest as SizingNode) : sizingNode(layer)
  const parent = layer.parent && sizingNode(layer.parent)
  const inGrid = layer.parent && parent?.stackMode === 'GRID' && node.stackPositioning !== 'ABSOLUTE'
  const spans = inGrid ? spansFor(layer.parent as Layer, layer, size, axes) : {}
  let fields: Partial<SizingNode> = { size, ...spans }
  for (const axis of ['x', 'y'] as const) {
    if (!axes[axis] || (axis === 'x' ? spans.gridColumnSpan : spans.gridRowSpan)) continue
    const now = { ...node, ...fields }
    if (sizingOf(now, parent, axis) !== 'FIXED')
      fields = { ...fields, ...sizingChanges(now, parent, axis, 'FIXED').node }
  }
  return fields as Partial<NodeChange>
}

/** A child that fills its cells covers as many as it is drawn over. */
function spansFor(
  grid: Layer,
  layer: Layer,
  size: Vector,
  axes: { x: boolean; y: boolean },
): Partial<NodeChange> {
  const laid = laidGrid(grid)
  const cell = laid.cell.flow.find((kid) => kid.layer.id === layer.id)
  if (!cell) return {}
  const place = laid.grid.placeOf(cell)
  const covered = (axis: 'columns' | 'rows', first: number, length: number) => {
    const tracks = laid.grid.tracks(axis).slice(first)
    const end = tracks[0].start + length
    // The nearest edge of a track wins
    const distances = tracks.map((track) => Math.abs(track.start + track.length - end))
    return 1 + distances.indexOf(least(distances))
  }
  return {
    ...(axes.x && cell.grow > 0 && { gridColumnSpan: covered('columns', place.column, size.x) }),
    ...(axes.y && cell.self === 'STRETCH' && { gridRowSpan: covered('rows', place.row, size.y) }),
  }
}

/** A double press on a side makes it hug the content, with Alt fill the container; false when it can't. */
export function fitSide(it: EngineInstance, layer: Layer, axis: 'x' | 'y', fill: boolean): boolean {
  const node = sizingNode(layer)
  const container = layer.parent
  const parent = container && sizingNode(container)
  const hugs = node.type === 'TEXT' || isFlow(node.stackMode)
  if (fill ? !isInFlow(node, parent) : !hugs) return false
  const changes = sizingChanges(node, parent, axis, fill ? 'FILL' : 'HUG')
  it.write(fill ? 'Fill container' : 'Hug contents', (write) => {
    if (changes.parent && container) write.setShown(container, changes.parent as Partial<NodeChange>)
    write.setShown(layer, changes.node as Partial<NodeChange>)
  })
  return true
}
