/*
 * Lets plugins change the tracks of a grid and the cells of its children. Tracks have ids, and a
 * child stores the id of its row and column, while plugins work with indices, so the code here
 * converts between the two using the current track order. The track arithmetic is done by the
 * shared geometry helpers, which return fields that are then stored with `writeFields`. Arguments
 * are checked before the fields are written, and a layer that isn't a grid is refused.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  addsRowsAutomatically,
  type GridAxis,
  reorderTracks,
  setTrackCount,
  type Track,
  trackFields,
  tracksOf,
} from '../../../../shared/geometry/grid-tracks.ts'
import { isNumber, isObject, type PluginContext, refuse } from './context.ts'
import { parentOf, requireNode, writeFields } from './nodes.ts'
import { insertChild } from './tree.ts'

/**
 * The fields of a child that hold the id of its track, not an index.
 */
const ANCHOR = { rows: 'gridRowAnchor', columns: 'gridColumnAnchor' } as const
const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 1

function requireGrid(node: NodeRecord, name: string): void {
  if (node.stackMode !== 'GRID') refuse(`in set_${name}: Can only set ${name} on a node with layoutMode GRID`)
}

/**
 * Changes the number of rows or columns. `setTrackCount` gets the children as well as the grid,
 * because it can return new fields for both: `frame` for the grid itself and `items` for single
 * children. Both parts must be written, or the children no longer fit the tracks.
 */
export function setGridTrackCount(
  context: PluginContext,
  node: NodeRecord,
  axis: GridAxis,
  propertyName: string,
  value: unknown,
) {
  requireGrid(node, propertyName)
  if (!isCount(value)) return refuse(`in set_${propertyName}: Expected an integer greater than or equal to 1`)
  if (axis === 'rows' && addsRowsAutomatically(node))
    refuse(
      `in set_${propertyName}: Cannot set gridRowCount while the number of rows is automatic (gridAutoTracks ROWS)`,
    )
  const ids = requireNode(context, node.guid, [], true).childIds ?? []
  const children = context.ed.engine.readNodes(ids).map((child) => ({ guid: child.guid, node: child }))
  // the ids of new columns and rows contain the session id, so that two users who add one at the same time create
  // different ids
  const session = context.ed.source.sessionID ?? 1
  const { frame, items } = setTrackCount(node, axis, value, session, children)
  writeFields(context, node.guid, frame, propertyName)
  for (const { guid, fields } of items) writeFields(context, guid, fields, propertyName)
}

const SIZINGS: readonly unknown[] = ['FIXED', 'FLEX', 'HUG']

/**
 * Needs one entry for each existing track, so it can't add or remove tracks.
 */
export function setGridTrackSizes(
  context: PluginContext,
  node: NodeRecord,
  axis: GridAxis,
  propertyName: string,
  value: unknown,
) {
  requireGrid(node, propertyName)
  const tracks = tracksOf(node, axis)
  if (!Array.isArray(value) || value.length !== tracks.length)
    return refuse(
      `in set_${propertyName}: Grid track sizes must be the same length as the grid ${axis === 'rows' ? 'row' : 'column'} count`,
    )
  const sized = tracks.map((track, i): Track => {
    const given: unknown = value[i]
    if (!isObject(given) || !SIZINGS.includes(given.type))
      return refuse(`in set_${propertyName}: Expected {type: "FIXED" | "FLEX" | "HUG", value?} at index ${i}`)
    // HUG takes no value, and a value that is missing or not a number becomes 1, so `{type:
    // 'FLEX'}` is stored with the value 1.
    const size = given.type !== 'HUG' && isNumber(given.value) ? given.value : 1
    if (given.type === 'FIXED' && size < 0)
      refuse(`in set_${propertyName}: Grid track size value must be non-negative for FIXED tracks`)
    // Spreading the old track keeps its id, which the children's anchors refer to.
    return { ...track, sizing: { type: given.type as Track['sizing']['type'], value: size } }
  })
  writeFields(context, node.guid, trackFields(axis, sized), propertyName)
}

export function gridTrackIndexOf(node: NodeRecord, parent: NodeRecord | null, axis: GridAxis): number {
  const anchor = node[ANCHOR[axis]]
  if (parent?.stackMode !== 'GRID' || !anchor) return 0
  // `findIndex` gives -1 if no track has this id, which becomes 0. A result of 0 can therefore
  // mean the first track, an unknown anchor or a parent that isn't a grid.
  return Math.max(
    0,
    tracksOf(parent, axis).findIndex(({ id }) => id === anchor),
  )
}

/**
 * Sets the row, the column or both. An axis whose index is undefined keeps its anchor. Both
 * indices are checked before the single write, so a valid row isn't stored when the column is out
 * of bounds.
 */
export function placeInGrid(
  context: PluginContext,
  node: NodeRecord,
  trackIndices: Partial<Record<GridAxis, unknown>>,
  methodName: string,
): void {
  const grid = parentOf(context, node)
  if (grid?.stackMode !== 'GRID')
    return refuse(`in ${methodName}: The node's parent isn't a grid (layoutMode GRID)`)
  if (grid.gridReflowEnabled)
    refuse(
      `in ${methodName}: cannot set grid child position directly inside of a grid with automatically positioned items, use parent.insertChild() instead to change the layer index.`,
    )
  const tracks = { rows: tracksOf(grid, 'rows'), columns: tracksOf(grid, 'columns') }
  const fields: Record<string, string> = {}
  for (const axis of ['rows', 'columns'] as const) {
    const index = trackIndices[axis]
    if (index === undefined) continue
    // Negative indices and numbers in strings are refused too: `tracks[axis][-1]` is undefined,
    // and '1' isn't an integer. In a grid with 2 columns, the valid column indices are 0 and 1.
    const track = Number.isInteger(index) ? tracks[axis][index as number] : undefined
    if (!track)
      return refuse(
        `in ${methodName}: ${axis === 'rows' ? 'Row' : 'Column'} index ${String(index)} is out of bounds for a grid with ${tracks.columns.length} columns and ${tracks.rows.length} rows`,
      )
    fields[ANCHOR[axis]] = track.id
  }
  writeFields(context, node.guid, fields, methodName)
}

export function appendChildAt(
  context: PluginContext,
  gridId: string,
  childId: string,
  row: unknown,
  column: unknown,
) {
  if (requireNode(context, gridId, ['stackMode']).stackMode !== 'GRID')
    refuse('in appendChildAt: Can only call appendChildAt on a node with layoutMode GRID')
  // The insertion must come first, because `placeInGrid` looks up the parent of the child and
  // refuses if it isn't a grid. The child is read after the move for the same reason.
  insertChild(context, gridId, childId)
  placeInGrid(context, requireNode(context, childId), { rows: row, columns: column }, 'appendChildAt')
}

export function reorderGridTracks(
  context: PluginContext,
  gridId: string,
  axis: GridAxis,
  fromIndices: unknown,
  toIndex: unknown,
): void {
  const what = axis === 'rows' ? 'reorderRows' : 'reorderColumns'
  const node = requireNode(context, gridId)
  if (node.stackMode !== 'GRID') refuse(`in ${what}: Can only reorder tracks on a node with layoutMode GRID`)
  // Accepts one index or an array of them, and converts numeric strings, so '2' works as 2. Values
  // that don't convert become NaN and fail the integer check.
  const indices = (Array.isArray(fromIndices) ? fromIndices : [fromIndices]).map(Number)
  if (!indices.every(Number.isInteger) || !isNumber(toIndex))
    return refuse(`in ${what}: Expected track indices`)
  writeFields(context, gridId, reorderTracks(node, axis, indices, toIndex), what)
}
