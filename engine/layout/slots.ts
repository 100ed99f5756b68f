import { isFlow } from '../../src/shared/document/kinds.ts'
import { least, most } from '../../src/shared/extremes.ts'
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

export const standsInFlow = (layer: Layer) =>
  layer.get('visible') && layer.get('stackPositioning') !== 'ABSOLUTE'

/** Whether it is a row that goes on in a new line where its width ends. */
export const isWrapped = (layer: Layer) =>
  layer.get('stackMode') === 'HORIZONTAL' && layer.get('stackWrap') === 'WRAP'

/** Where a flow has a layer, also while that hangs on the pointer. */
function placeOf(layer: Layer): Box {
  const { size, transform } = layer.laid
  return boundsOf(layer.node.doc.held?.get(layer) ?? transform, 0, 0, size.x, size.y)
}

/** What is put on a layer's very middle, as a copy in place is, comes after it, however the numbers were rounded. */
const HAIR = 0.001

/** Where layers dropped at a point of a container go; null when it has no flow. */
export function dropSlot(container: Layer, point: Vector, refs: readonly Layer[]): DropSlot | null {
  const kind = kindOf(container)
  if (kind === 'GRID') return gridSlot(container, point, refs)
  if (kind !== 'ROW' && kind !== 'COLUMN') return null
  const moving = new Set(refs.map((layer) => layer.id))
  const stays = (layer: Layer) => !moving.has(layer.id)
  const others = container.children.filter(stays)
  const flow = container.children.filter(standsInFlow)
  const boxes = flow.map(placeOf)
  const down = kind === 'COLUMN'
  // in wrapped rows the line under the pointer decides first; in a single one only left and right count
  const { start, end, isPast } = isWrapped(container)
    ? lineAt(boxes, point.y)
    : { start: 0, end: boxes.length, isPast: false }
  const isBefore = ({ x, y, width, height }: Box) =>
    down ? point.y < y + height / 2 - HAIR : !isPast && point.x < x + width / 2 - HAIR
  const next = flow.findIndex((layer, i) => i >= start && stays(layer) && (i >= end || isBefore(boxes[i])))
  const after = next < 0 || next >= end ? undefined : boxes[next]
  const last = after ? next : end
  const before = boxes[flow.findLastIndex((layer, i) => i >= start && i < last && stays(layer))]
  return {
    index: next < 0 ? others.length : others.indexOf(flow[next]),
    // where the only layer of a line is held, its own place shows
    line: lineBetween(container, down, before, after ?? (before ? undefined : boxes[start])),
  }
}

function lineBetween(
  container: Layer,
  down: boolean,
  before: Box | undefined,
  after: Box | undefined,
): NonNullable<DropSlot['line']> {
  const { left, top, right, bottom } = new Cell(container).padding
  const { x: width, y: height } = container.laid.size
  if (down) {
    const end = before ? before.y + before.height : top
    const y = before && after ? (end + after.y) / 2 : after ? after.y : end
    return { x1: left, y1: y, x2: width - right, y2: y }
  }
  const end = before ? before.x + before.width : left
  const x = before && after ? (end + after.x) / 2 : after ? after.x : end
  const near = after ?? before ?? { y: top, height: height - top - bottom }
  return { x1: x, y1: near.y, x2: x, y2: near.y + near.height }
}

/** The line of a wrapped row that lies nearest to a height; `isPast`: a new one would begin there. */
function lineAt(boxes: readonly Box[], y: number): { start: number; end: number; isPast: boolean } {
  const topOf = (line: readonly Box[]) => least(line.map((box) => box.y))
  const lines = linesOf(boxes)
  let start = 0
  for (const [i, line] of lines.entries()) {
    const end = start + line.length
    const below = lines[i + 1]
    const bottom = most(line.map((box) => box.y + box.height))
    if (!below) return { start, end, isPast: y > bottom + (bottom - topOf(line)) / 2 }
    if (y < (bottom + topOf(below)) / 2) return { start, end, isPast: false }
    start = end
  }
  return { start: 0, end: 0, isPast: false }
}

/** The lines of a row that wraps. */
export function linesOf(boxes: readonly Box[]): Box[][] {
  const lines: Box[][] = []
  for (const [i, box] of boxes.entries()) {
    const before = boxes[i - 1]
    if (!before || box.x <= before.x || box.y >= before.y + before.height) lines.push([])
    lines[lines.length - 1].push(box)
  }
  return lines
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
