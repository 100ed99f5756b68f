import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode, sizingChanges, sizingOf } from '../../src/shared/geometry/sizing.ts'
import { maxOf, minOf } from '../../src/shared/min-max.ts'
import { type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import type { DropSlot } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { GridCells, storedTracks } from './grid-cells.ts'
import { LayoutCell, layoutKindOf } from './layout-cell.ts'
import { LayoutSolver } from './layout-solver.ts'
import { measuringEnvironment } from './run-layout.ts'

export const isVisibleInFlow = (layer: Layer) =>
  layer.get('visible') && layer.get('stackPositioning') !== 'ABSOLUTE'

/** Whether a layer is a row that continues in a new line when its width is full. */
export const isWrappingRow = (layer: Layer) =>
  layer.get('stackMode') === 'HORIZONTAL' && layer.get('stackWrap') === 'WRAP'

/** Returns the box in which auto layout would place a layer, even while the user is dragging it elsewhere. */
function boxInFlow(layer: Layer): Box {
  const { size, transform } = layer.laid
  return transformedBounds(
    layer.node.doc.draggedLayoutPositions?.get(layer) ?? transform,
    0,
    0,
    size.x,
    size.y,
  )
}

/**
 * Tolerance for rounding errors. A layer that is dropped exactly on the middle of another one, as when pasting in
 * place, is inserted after it.
 */
const DROP_TOLERANCE = 0.001

/**
 * Returns where layers are inserted if they are dropped at this point of a container. Null if the container has no auto
 * layout.
 */
export function findDropSlot(
  container: Layer,
  point: Vector,
  draggedLayers: readonly Layer[],
): DropSlot | null {
  const kind = layoutKindOf(container)
  if (kind === 'GRID') return findGridDropSlot(container, point, draggedLayers)
  if (kind !== 'ROW' && kind !== 'COLUMN') return null
  const moving = new Set(draggedLayers.map((layer) => layer.id))
  const stays = (layer: Layer) => !moving.has(layer.id)
  const others = container.children.filter(stays)
  const flow = container.children.filter(isVisibleInFlow)
  const boxes = flow.map(boxInFlow)
  const down = kind === 'COLUMN'
  // in a row with several lines, the vertical position first determines the line; in other rows only the horizontal one
  // counts
  const { start, end, isPast } = isWrappingRow(container)
    ? findWrappedLine(boxes, point.y)
    : { start: 0, end: boxes.length, isPast: false }
  const isBefore = ({ x, y, width, height }: Box) =>
    down ? point.y < y + height / 2 - DROP_TOLERANCE : !isPast && point.x < x + width / 2 - DROP_TOLERANCE
  const next = flow.findIndex((layer, i) => i >= start && stays(layer) && (i >= end || isBefore(boxes[i])))
  const after = next < 0 || next >= end ? undefined : boxes[next]
  const last = after ? next : end
  const before = boxes[flow.findLastIndex((layer, i) => i >= start && i < last && stays(layer))]
  return {
    index: next < 0 ? others.length : others.indexOf(flow[next]),
    // if the only layer of a line is being dragged, the insertion mark is at the layer's own position
    line: insertionLineBetween(container, down, before, after ?? (before ? undefined : boxes[start])),
  }
}

function insertionLineBetween(
  container: Layer,
  isColumn: boolean,
  before: Box | undefined,
  after: Box | undefined,
): NonNullable<DropSlot['line']> {
  const { left, top, right, bottom } = new LayoutCell(container).padding
  const { x: width, y: height } = container.laid.size
  if (isColumn) {
    const end = before ? before.y + before.height : top
    const y = before && after ? (end + after.y) / 2 : after ? after.y : end
    return { x1: left, y1: y, x2: width - right, y2: y }
  }
  const end = before ? before.x + before.width : left
  const x = before && after ? (end + after.x) / 2 : after ? after.x : end
  const near = after ?? before ?? { y: top, height: height - top - bottom }
  return { x1: x, y1: near.y, x2: x, y2: near.y + near.height }
}

/**
 * Finds the line of a wrapping row that is nearest to `y`. Returns the index of the line's first child and that of the
 * next line. `isPast`: whether `y` is so far below the last line that a new one would start there.
 */
function findWrappedLine(boxes: readonly Box[], y: number): { start: number; end: number; isPast: boolean } {
  const topOf = (line: readonly Box[]) => minOf(line.map((box) => box.y))
  const lines = wrappedLinesOf(boxes)
  let start = 0
  for (const [i, line] of lines.entries()) {
    const end = start + line.length
    const below = lines[i + 1]
    const bottom = maxOf(line.map((box) => box.y + box.height))
    if (!below) return { start, end, isPast: y > bottom + (bottom - topOf(line)) / 2 }
    if (y < (bottom + topOf(below)) / 2) return { start, end, isPast: false }
    start = end
  }
  return { start: 0, end: 0, isPast: false }
}

/** Divides the boxes of a wrapping row into its lines. */
export function wrappedLinesOf(boxes: readonly Box[]): Box[][] {
  const lines: Box[][] = []
  for (const [i, box] of boxes.entries()) {
    const before = boxes[i - 1]
    if (!before || box.x <= before.x || box.y >= before.y + before.height) lines.push([])
    lines[lines.length - 1].push(box)
  }
  return lines
}

function findGridDropSlot(container: Layer, point: Vector, draggedLayers: readonly Layer[]): DropSlot {
  const { cell, grid } = measureGrid(container)
  const { left, top } = cell.padding
  const { column, row, box } = grid.cellAt(point.x - left, point.y - top)
  const moving = new Set(draggedLayers.map((layer) => layer.id))
  const others = container.children.filter((layer) => !moving.has(layer.id))
  const shown = { ...box, x: box.x + left, y: box.y + top }
  if (!container.get('gridReflowEnabled'))
    return { index: others.length, box: shown, fields: createCellAnchorLookup(container)(column, row) }
  // The layer is inserted before the first child at or after this cell. When dragged layers leave earlier cells, the
  // children after them move forward. `gone` counts these layers, to correct the index.
  let gone = 0
  const next = cell.flowChildren.find((kid) => {
    const place = grid.placeOf(kid)
    const behind = place.row > row || (place.row === row && place.column >= column)
    if (moving.has(kid.layer.id) && !behind) gone++
    return behind && !moving.has(kid.layer.id)
  })
  return { index: next ? others.indexOf(next.layer) + gone : others.length, box: shown }
}

/**
 * Returns a function that returns the fields which place a child in a certain cell of this grid. The cell is specified
 * by the indexes of its column and row.
 */
export function createCellAnchorLookup(grid: Layer): (column: number, row: number) => Partial<NodeChange> {
  const columns = storedTracks(grid.get('gridColumns'), grid.get('gridColumnSizes'))
  const rows = storedTracks(grid.get('gridRows'), grid.get('gridRowSizes'))
  return (column, row) => ({
    ...(columns[column] && { gridColumnAnchor: parseGuid(columns[column].id) }),
    ...(rows[row] && { gridRowAnchor: parseGuid(rows[row].id) }),
  })
}

/** Computes the present columns, rows and cells of a grid without changing the document. */
export function measureGrid(container: Layer): { cell: LayoutCell; grid: GridCells } {
  const cell = new LayoutCell(container)
  const solver = new LayoutSolver(measuringEnvironment)
  const { x, y } = container.laid.size
  solver.naturalWidthOf(cell)
  solver.layOutAtWidth(cell, x)
  solver.naturalHeightOf(cell)
  solver.layOutAtHeight(cell, y)
  return { cell, grid: GridCells.ofLayoutCell(cell) }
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

export const sizingFieldsOf = (layer: Layer): SizingNode =>
  Object.fromEntries(SIZING.map((field) => [field, layer.get(field)])) as SizingNode

/**
 * Returns the fields to write when the user drags a layer's edge. A dragged side gets a fixed length, even if its
 * content or its parent has determined the length before.
 */
export function fieldsForResize(
  layer: Layer,
  newSize: Vector,
  resizedAxes: { x: boolean; y: boolean },
  unanimatedFields?: Partial<NodeChange>,
): Partial<NodeChange> {
  const node = unanimatedFields ? (unanimatedFields as SizingNode) : sizingFieldsOf(layer)
  const parent = layer.parent && sizingFieldsOf(layer.parent)
  const inGrid = layer.parent && parent?.stackMode === 'GRID' && node.stackPositioning !== 'ABSOLUTE'
  const spans = inGrid ? coveredCellSpans(layer.parent as Layer, layer, newSize, resizedAxes) : {}
  let fields: Partial<SizingNode> = { size: newSize, ...spans }
  for (const axis of ['x', 'y'] as const) {
    if (!resizedAxes[axis] || (axis === 'x' ? spans.gridColumnSpan : spans.gridRowSpan)) continue
    const now = { ...node, ...fields }
    if (sizingOf(now, parent, axis) !== 'FIXED')
      fields = { ...fields, ...sizingChanges(now, parent, axis, 'FIXED').node }
  }
  return fields as Partial<NodeChange>
}

/** Returns how many columns and rows a grid child covers with this size, if it fills its cells. */
function coveredCellSpans(
  grid: Layer,
  layer: Layer,
  newSize: Vector,
  resizedAxes: { x: boolean; y: boolean },
): Partial<NodeChange> {
  const laid = measureGrid(grid)
  const cell = laid.cell.flowChildren.find((kid) => kid.layer.id === layer.id)
  if (!cell) return {}
  const place = laid.grid.placeOf(cell)
  const covered = (axis: 'columns' | 'rows', first: number, length: number) => {
    const tracks = laid.grid.tracks(axis).slice(first)
    const end = tracks[0].start + length
    // The child ends at the track edge that is nearest to the child's new edge
    const distances = tracks.map((track) => Math.abs(track.start + track.length - end))
    return 1 + distances.indexOf(minOf(distances))
  }
  return {
    ...(resizedAxes.x && cell.grow > 0 && { gridColumnSpan: covered('columns', place.column, newSize.x) }),
    ...(resizedAxes.y &&
      cell.ownAlignment === 'STRETCH' && { gridRowSpan: covered('rows', place.row, newSize.y) }),
  }
}

/**
 * Handles a double click on a layer's edge: that side then fits its content, or fills the container if Alt is held.
 * Returns false if this layer can't do that.
 */
export function hugOrFillSide(engine: EngineInstance, layer: Layer, axis: 'x' | 'y', fill: boolean): boolean {
  const node = sizingFieldsOf(layer)
  const container = layer.parent
  const parent = container && sizingFieldsOf(container)
  const hugs = node.type === 'TEXT' || isAutoLayoutMode(node.stackMode)
  if (fill ? !isInFlow(node, parent) : !hugs) return false
  const changes = sizingChanges(node, parent, axis, fill ? 'FILL' : 'HUG')
  engine.write(fill ? 'Fill container' : 'Hug contents', (write) => {
    if (changes.parent && container) write.setVisibleFields(container, changes.parent as Partial<NodeChange>)
    write.setVisibleFields(layer, changes.node as Partial<NodeChange>)
  })
  return true
}
