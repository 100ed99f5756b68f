import { assignCells, type Place } from '../../src/shared/geometry/grid-cells.ts'
import { MAX_GRID_TRACKS } from '../../src/shared/geometry/grid-tracks.ts'
import { maxOf } from '../../src/shared/min-max.ts'
import type {
  GridTrackSize,
  GUID,
  GUIDGridTrackSizeMap,
  GUIDPositionMap,
} from '../../src/shared/schema/index.ts'
import { comparePositionKeys, guidKey } from '../../src/shared/schema/index.ts'
import type { Box } from '../layer.ts'
import { fillsAlongFlow, stretchesAcrossFlow } from './child-sizing.ts'
import type { LayoutCell } from './layout-cell.ts'
import { computeTrackLengths, type TrackNeed, type TrackSize } from './track-lengths.ts'

interface StoredTrack extends TrackSize {
  id: string
}

/** Returns a grid's columns or rows in their order, as its record stores them. */
export function storedTracks(list?: GUIDPositionMap, sizes?: GUIDGridTrackSizeMap): StoredTrack[] {
  const byId = new Map<string, GridTrackSize | undefined>()
  for (const { id, trackSize } of sizes?.entries ?? []) if (id) byId.set(guidKey(id), trackSize)
  const tracks: (StoredTrack & { position: string })[] = []
  for (const { id, position = '' } of list?.entries ?? []) {
    if (!id) continue
    const size = byId.get(guidKey(id))
    const sizing = size?.maxSizing ?? size?.minSizing
    tracks.push({ id: guidKey(id), position, type: sizing?.type ?? 'HUG', value: sizing?.value ?? 1 })
  }
  return tracks.sort((a, b) => comparePositionKeys(a.position, b.position))
}

const HUG: TrackSize = { type: 'HUG', value: 1 }
const grids = new WeakMap<LayoutCell, GridCells>()

/** The columns and rows (tracks) of a grid while it is laid out, and the cells that its children occupy. */
export class GridCells {
  readonly columns: TrackSize[]
  /** The stored rows, followed by the rows that were added because the children need them. */
  readonly rows: TrackSize[]
  private readonly places = new Map<LayoutCell, Place>()
  private readonly columnGap: number
  private readonly rowGap: number
  private widths: number[] = []
  private heights: number[] = []
  /** The total length of the columns and of the rows, if it was computed from their content; otherwise −1. */
  private hugged = { width: -1, height: -1 }

  static ofLayoutCell(cell: LayoutCell): GridCells {
    let grid = grids.get(cell)
    if (!grid) grids.set(cell, (grid = new GridCells(cell)))
    return grid
  }

  private constructor({ layer, flowChildren }: LayoutCell) {
    const columns = storedTracks(layer.get('gridColumns'), layer.get('gridColumnSizes'))
    const rows = storedTracks(layer.get('gridRows'), layer.get('gridRowSizes'))
    this.columnGap = Math.max(0, layer.get('gridColumnGap') ?? 0)
    this.rowGap = Math.max(0, layer.get('gridRowGap') ?? 0)
    const indexOf = (tracks: StoredTrack[], id?: GUID) =>
      id ? tracks.findIndex((track) => track.id === guidKey(id)) : -1
    const places = assignCells(
      flowChildren.map((kid) => ({
        column: indexOf(columns, kid.layer.get('gridColumnAnchor')),
        row: indexOf(rows, kid.layer.get('gridRowAnchor')),
        columns: Math.max(1, kid.layer.get('gridColumnSpan')),
        // rows are added as needed, so a wrong span in a damaged file could create millions of them
        rows: Math.min(Math.max(rows.length, MAX_GRID_TRACKS), Math.max(1, kid.layer.get('gridRowSpan'))),
      })),
      columns.length,
      layer.get('gridReflowEnabled') ?? false,
    )
    flowChildren.forEach((kid, i) => this.places.set(kid, places[i]))
    this.columns = columns.length ? columns : [HUG]
    this.rows = rows.length ? rows : [HUG]
    for (const { row, rows: span } of places) while (this.rows.length < row + span) this.rows.push(HUG)
  }

  private trackNeeds(axis: 'column' | 'row', neededLength: (kid: LayoutCell) => number): TrackNeed[] {
    const needs: TrackNeed[] = []
    for (const [kid, place] of this.places)
      needs.push({
        start: place[axis],
        span: axis === 'column' ? place.columns : place.rows,
        room: neededLength(kid),
        fills:
          axis === 'column'
            ? fillsAlongFlow(kid) && !kid.hugsWidth
            : stretchesAcrossFlow(kid) && !kid.hugsHeight,
      })
    return needs
  }

  computeContentWidth(neededWidth: (kid: LayoutCell) => number): number {
    const widths = computeTrackLengths(
      this.columns,
      this.columnGap,
      this.trackNeeds('column', neededWidth),
      null,
    )
    return (this.hugged.width = totalLength(widths, this.columnGap))
  }

  /** Returns the height of all rows together. Empty rows at the end count only if their height is fixed. */
  computeContentHeight(neededHeight: (kid: LayoutCell) => number): number {
    let used = this.rows.length
    const last = this.usedRows
    while (used > last && used > 1 && this.rows[used - 1].type !== 'FIXED') used--
    const rows = this.rows.slice(0, used)
    const heights = computeTrackLengths(rows, this.rowGap, this.trackNeeds('row', neededHeight), null)
    return (this.hugged.height = totalLength(heights, this.rowGap))
  }

  sizeColumns(innerWidth: number, neededWidth: (kid: LayoutCell) => number) {
    this.widths = computeTrackLengths(
      this.columns,
      this.columnGap,
      this.trackNeeds('column', neededWidth),
      lengthToShare(innerWidth, this.hugged.width),
    )
  }

  sizeRows(innerHeight: number, neededHeight: (kid: LayoutCell) => number) {
    this.heights = computeTrackLengths(
      this.rows,
      this.rowGap,
      this.trackNeeds('row', neededHeight),
      lengthToShare(innerHeight, this.hugged.height),
    )
  }

  cellWidthOf(kid: LayoutCell): number {
    const { column, columns } = this.places.get(kid) as Place
    return totalLength(this.widths.slice(column, column + columns), this.columnGap)
  }

  /** The number of rows up to the last row that contains a child. */
  get usedRows(): number {
    return Math.max(0, maxOf([...this.places.values()].map(({ row, rows }) => row + rows)))
  }

  placeOf(kid: LayoutCell): Place {
    return this.places.get(kid) as Place
  }

  /** Returns the cell at a point, or the nearest one. Coordinates are relative to the area inside the padding. */
  cellAt(x: number, y: number): { column: number; row: number; box: Box } {
    const column = findTrackAt(this.widths, this.columnGap, x)
    const row = findTrackAt(this.heights, this.rowGap, y)
    const box = {
      x: trackStart(this.widths, column, this.columnGap),
      y: trackStart(this.heights, row, this.rowGap),
      width: this.widths[column],
      height: this.heights[row],
    }
    return { column, row, box }
  }

  /** Returns the start and length of each column or row. */
  tracks(axis: 'columns' | 'rows'): { start: number; length: number }[] {
    const lengths = axis === 'columns' ? this.widths : this.heights
    const gap = axis === 'columns' ? this.columnGap : this.rowGap
    return lengths.map((length, i) => ({ start: trackStart(lengths, i, gap), length }))
  }

  /** Returns the box of the cells that a child occupies, relative to the area inside the padding. */
  cellsBoxOf(child: LayoutCell): Box {
    const { column, row, columns, rows } = this.places.get(child) as Place
    return {
      x: trackStart(this.widths, column, this.columnGap),
      y: trackStart(this.heights, row, this.rowGap),
      width: totalLength(this.widths.slice(column, column + columns), this.columnGap),
      height: totalLength(this.heights.slice(row, row + rows), this.rowGap),
    }
  }
}

/**
 * Returns the length that flexible tracks have to share. Null if this length was computed from the tracks' own content:
 * dividing it again could make some tracks too small for their content.
 */
const lengthToShare = (inner: number, hugged: number) => (Math.abs(inner - hugged) < 0.001 ? null : inner)

const totalLength = (lengths: readonly number[], gap: number) =>
  lengths.reduce((sum, length) => sum + length, 0) + gap * Math.max(0, lengths.length - 1)

function findTrackAt(lengths: readonly number[], gap: number, position: number): number {
  let end = 0
  for (let i = 0; i < lengths.length; i++) {
    end += lengths[i] + gap
    if (position < end - gap / 2) return i
  }
  return lengths.length - 1
}

const trackStart = (lengths: readonly number[], index: number, gap: number) =>
  lengths.slice(0, index).reduce((sum, length) => sum + length + gap, 0)
