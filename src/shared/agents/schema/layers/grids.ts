import {
  addsRowsAutomatically,
  type GridAxis,
  MAX_GRID_TRACKS,
  parseTrackInput,
  sessionForNewTracks,
  setTrackCount,
  type Track,
  trackFields,
  tracksOf,
} from '../../../geometry/grid-tracks.ts'
import {
  type Layer,
  type LayerFields,
  type LayerProperty,
  rejectValue,
  requireNumber,
} from '../../../properties/index.ts'

/**
 * Properties for the columns and rows of grids. After removing a column or row, the caller has to move the children
 * that were in it.
 */

const NAMES = {
  columns: { count: 'gridColumnCount', fields: ['gridColumns', 'gridColumnSizes'] },
  rows: { count: 'gridRowCount', fields: ['gridRows', 'gridRowSizes', 'gridAutoTracks'] },
} as const

const requireGrid = ({ stackMode }: Layer) => (stackMode === 'GRID' ? null : 'only for grid layout frames')

/**
 * Returns the fields that set a grid's number of columns or rows. Once the number of rows is set, the grid no longer
 * adds rows automatically.
 */
const fieldsForTrackCount = (node: Layer, axis: GridAxis, count: number): LayerFields => ({
  ...setTrackCount(node, axis, count, sessionForNewTracks(node.guid)).frame,
  ...(axis === 'rows' && { gridAutoTracks: 'NONE' }),
})

/**
 * Whether the grid adds rows automatically. The number of rows is then hidden from agents: if an agent wrote it back,
 * the grid would stop adding rows.
 */
const hasAutomaticRows = (node: Layer, axis: GridAxis) => axis === 'rows' && addsRowsAutomatically(node)

const trackCountProperty = (axis: GridAxis): LayerProperty => ({
  fields: NAMES[axis].fields,
  on: requireGrid,
  read: (node) => (hasAutomaticRows(node, axis) ? undefined : tracksOf(node, axis).length),
  toFields(value, { node }) {
    const wanted = requireNumber(value, 1, MAX_GRID_TRACKS)
    return fieldsForTrackCount(node, axis, Number.isInteger(wanted) ? wanted : rejectValue('a whole number'))
  },
  schema: { type: 'integer' },
})

const sizeText = ({ sizing: { type, value } }: Track) =>
  type === 'HUG' ? 'hug' : type === 'FLEX' ? `${value}fr` : value

const createTrackSizesProperty = (axis: GridAxis): LayerProperty => ({
  fields: NAMES[axis].fields,
  on: requireGrid,
  read(node) {
    const tracks = tracksOf(node, axis)
    const isUsual = hasAutomaticRows(node, axis) && tracks.every(({ sizing }) => sizing.type === 'HUG')
    return isUsual ? undefined : tracks.map(sizeText)
  },
  toFields(value, { node, spec }) {
    const wanted = 'a list of px, "1fr" or "hug", one for each'
    if (!Array.isArray(value) || value.length < 1 || value.length > MAX_GRID_TRACKS)
      return rejectValue(wanted)
    const asked = spec[NAMES[axis].count]
    if (asked !== undefined && asked !== value.length) rejectValue(`${wanted} of the ${String(asked)}`)
    const sized = value.map((size) => parseTrackInput(String(size)) ?? rejectValue(wanted))
    const fields = fieldsForTrackCount(node, axis, sized.length)
    const tracks = tracksOf({ ...node, ...fields }, axis)
    return {
      ...fields,
      ...trackFields(
        axis,
        tracks.map((track, i) => ({ ...track, sizing: sized[i]! })),
      ),
    }
  },
  schema: { type: 'array', description: 'px, "1fr" or "hug" each' },
})

export const GRID_PROPERTIES = {
  gridColumnCount: trackCountProperty('columns'),
  gridRowCount: trackCountProperty('rows'),
  gridColumnSizes: createTrackSizesProperty('columns'),
  gridRowSizes: createTrackSizesProperty('rows'),
} satisfies Record<string, LayerProperty>
