import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import {
  addsRowsAutomatically,
  type GridAxis,
  MAX_GRID_TRACKS,
  maxSpanOf,
  parseTrackInput,
  sessionForNewTracks,
  setTrackCount,
  setTrackSizing,
  type Track,
  tracksOf,
} from '../../../../shared/geometry/grid-tracks.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { formatNumber, type IconName, type MenuEntry } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { type Fields, readLayers } from '../handlers.ts'
import { childIds, parentLayerOf } from '../hooks.ts'
import { ignoresAutoLayout } from '../position/constraints.ts'
import { paddingOf } from './padding.ts'

const SPAN_FIELD = { columns: 'gridColumnSpan', rows: 'gridRowSpan' } as const
export const gridSpanOf = (child: NodeRecord, axis: GridAxis): number =>
  Math.max(1, child[SPAN_FIELD[axis]] ?? 1)

export interface GridCounts {
  /** The new number of columns. A function calculates it for each grid from the grid's current number. */
  columns?: number | ((own: number) => number)
  rows?: number
  /** Whether the grid adds rows automatically as needed. */
  auto?: boolean
}

/**
 * Changes the number of columns or rows of grids. Children in a removed column or row move to the last remaining one,
 * and spans that reach beyond the grid are reduced.
 */
export function setGridTrackCounts(
  ed: EditorController,
  gridIds: readonly string[],
  undoLabel: string,
  info: Pick<ChangeInfo, 'final'>,
  counts: GridCounts,
): void {
  ed.edit(undoLabel, info, () => {
    for (const grid of readLayers(ed, gridIds)) {
      const children = readLayers(ed, childIds(ed, grid.guid))
      const items = children.map((node) => ({ guid: node.guid, node }))
      const moved = new Map<string, Partial<NodeRecord>>()
      let fields: Partial<NodeRecord> = {}
      for (const axis of ['columns', 'rows'] as const) {
        const asked = counts[axis]
        if (asked === undefined) continue
        const count = typeof asked === 'function' ? asked(tracksOf(grid, axis).length) : asked
        const change = setTrackCount(
          { ...grid, ...fields },
          axis,
          count,
          sessionForNewTracks(grid.guid),
          items,
        )
        fields = { ...fields, ...change.frame }
        for (const item of change.items) moved.set(item.guid, { ...moved.get(item.guid), ...item.fields })
      }
      const emptied = counts.rows === undefined ? countEmptiedRows(grid, { ...grid, ...fields }, children) : 0
      if (emptied > 0) {
        const left = tracksOf(grid, 'rows').length - emptied
        fields = {
          ...fields,
          ...setTrackCount({ ...grid, ...fields }, 'rows', left, sessionForNewTracks(grid.guid)).frame,
        }
      }
      if (counts.auto !== undefined) fields.gridAutoTracks = counts.auto ? 'ROWS' : 'NONE'
      else if (counts.rows !== undefined) fields.gridAutoTracks = 'NONE'
      const next: NodeRecord = { ...grid, ...fields }
      for (const child of children) {
        const now = { ...child, ...moved.get(child.guid) }
        for (const axis of ['columns', 'rows'] as const)
          if (counts[axis] !== undefined && gridSpanOf(child, axis) > maxSpanOf(next, now, axis))
            moved.set(child.guid, {
              ...moved.get(child.guid),
              [SPAN_FIELD[axis]]: maxSpanOf(next, now, axis),
            })
      }
      ed.engine.setProps([grid.guid], fields)
      for (const [guid, change] of moved) ed.engine.setProps([guid], change)
    }
  })
}

/** Returns how many automatically added rows become empty, and can be removed, because the grid got more columns. */
function countEmptiedRows(oldGrid: NodeRecord, newGrid: NodeRecord, children: readonly NodeRecord[]): number {
  const standing = children.filter((child) => child.visible !== false && !ignoresAutoLayout(child))
  const isPlain = standing.every(
    (child) => gridSpanOf(child, 'columns') === 1 && gridSpanOf(child, 'rows') === 1,
  )
  if (!addsRowsAutomatically(oldGrid) || !oldGrid.gridReflowEnabled || !isPlain) return 0
  const [was, is] = [oldGrid, newGrid].map((grid) =>
    Math.ceil(standing.length / Math.max(1, tracksOf(grid, 'columns').length)),
  )
  return was! - is!
}

// ---------------------------------------------------------------- restoring grids

const GRID_FIELDS = ['gridColumns', 'gridRows', 'gridColumnSizes', 'gridRowSizes', 'gridAutoTracks'] as const
const ITEM_FIELDS = ['gridColumnAnchor', 'gridRowAnchor', 'gridColumnSpan', 'gridRowSpan'] as const

/**
 * The stored fields of a grid, or of a grid child's position, for undoing an edit. Null means that a field didn't
 * exist, so restoring removes the field again.
 */
export interface GridSnapshotEntry {
  guid: string
  fields: Fields
}

const pickFields = (node: NodeRecord, names: readonly (keyof NodeRecord)[]): GridSnapshotEntry => ({
  guid: node.guid,
  fields: Object.fromEntries(names.map((name) => [name, node[name] ?? null])),
})

export const createGridSnapshot = (ed: EditorController, gridIds: readonly string[]): GridSnapshotEntry[] =>
  readLayers(ed, gridIds).flatMap((grid) => [
    pickFields(grid, GRID_FIELDS),
    ...readLayers(ed, childIds(ed, grid.guid)).map((child) => pickFields(child, ITEM_FIELDS)),
  ])

/** Restores grids to a snapshot. Returns false if nothing had changed since. */
export function restoreGrids(ed: EditorController, snapshot: readonly GridSnapshotEntry[]): boolean {
  const changed = snapshot.filter(({ guid, fields }) => {
    const [node] = readLayers(ed, [guid])
    return (
      node &&
      JSON.stringify(pickFields(node, Object.keys(fields) as (keyof NodeRecord)[]).fields) !==
        JSON.stringify(fields)
    )
  })
  if (changed.length === 0) return false
  ed.batch('Grid', () => {
    for (const { guid, fields } of changed) ed.engine.setProps([guid], fields)
  })
  return true
}

// ---------------------------------------------------------------- labels

/**
 * Returns the size of a column or row as text, for example "100", "1fr" or "Hug". `parseTrackLabel` parses this text.
 */
export function trackLabel({ sizing: { type, value } }: Track): string {
  if (type === 'HUG') return t('Hug')
  return type === 'FLEX' ? `${formatNumber(value)}fr` : formatNumber(value)
}

export const parseTrackLabel = (text: string): Track['sizing'] | null =>
  parseTrackInput(text.trim().toLowerCase() === t('Hug').toLowerCase() ? 'hug' : text)

/** Returns the common size of several columns or rows as text. The text is empty if the sizes differ. */
export function commonTrackLabel(tracks: readonly Track[]): string {
  const labels = new Set(tracks.map(trackLabel))
  return labels.size === 1 ? ([...labels][0] ?? '') : ''
}

export const rowCountLabel = (grid: NodeRecord): string =>
  addsRowsAutomatically(grid) ? t('Auto') : String(Math.max(1, tracksOf(grid, 'rows').length))

export function parseRowCount(text: string): number | 'auto' | null {
  const typed = text.trim().toLowerCase()
  if (typed && ('auto'.startsWith(typed) || t('Auto').toLowerCase().startsWith(typed))) return 'auto'
  return /^\d+$/.test(typed) ? Math.min(MAX_GRID_TRACKS, Math.max(1, Number(typed))) : null
}

// ---------------------------------------------------------------- sizes

/** Returns the size of a column or row in px. Returns null if it depends on the contents. */
export function trackSizePx(frame: NodeRecord, axis: GridAxis, index: number): number | null {
  const tracks = tracksOf(frame, axis)
  const track = tracks[index]
  if (!track) return null
  if (track.sizing.type === 'FIXED') return Math.round(track.sizing.value)
  if (tracks.some(({ sizing }) => sizing.type === 'HUG')) return null
  const { left, right, top, bottom } = paddingOf(frame)
  const columns = axis === 'columns'
  const inner = (columns ? frame.size?.x : frame.size?.y) ?? 0
  const gap = (columns ? frame.gridColumnGap : frame.gridRowGap) ?? 0
  const total = (type: Track['sizing']['type']) =>
    tracks.reduce((sum, { sizing }) => sum + (sizing.type === type ? sizing.value : 0), 0)
  const free = inner - (columns ? left + right : top + bottom) - (tracks.length - 1) * gap - total('FIXED')
  const weight = total('FLEX')
  return weight > 0 ? Math.round((Math.max(0, free) * track.sizing.value) / weight) : null
}

export function trackSizingMenu(frame: NodeRecord, axis: GridAxis, index: number): MenuEntry[] {
  const track = tracksOf(frame, axis)[index]
  if (!track) return []
  const word = axis === 'columns' ? 'width' : 'height'
  const icon = (kind: string) => `24.al.${word}-${kind}` as IconName
  const { type } = track.sizing
  const size = trackSizePx(frame, axis, index)
  const fixed = axis === 'columns' ? t('Fixed width') : t('Fixed height')
  const entry = (id: Track['sizing']['type'], label: string, kind: string): MenuEntry => ({
    id,
    label,
    icon: icon(kind),
    radio: true,
    checked: type === id,
  })
  return [
    entry('FIXED', size === null ? fixed : `${fixed} (${size})`, 'fixed'),
    entry('HUG', t('Hug contents'), 'hug'),
    entry('FLEX', `${t('Fill container')} (${type === 'FLEX' ? trackLabel(track) : '1fr'})`, 'fill'),
  ]
}

/**
 * Returns the new size setting of a column or row after the user picked a type (fixed, hug contents or fill container)
 * in its menu.
 */
export function trackSizingForType(
  frame: NodeRecord,
  axis: GridAxis,
  index: number,
  type: Track['sizing']['type'],
): Track['sizing'] {
  const now = tracksOf(frame, axis)[index]?.sizing
  if (type === 'HUG') return { type, value: 1 }
  if (type === 'FLEX') return { type, value: now?.type === 'FLEX' ? now.value : 1 }
  const size = trackSizePx(frame, axis, index)
  return { type, value: size ?? (now?.type === 'FIXED' ? Math.round(now.value) : 100) }
}

export function writeTrackSizing(
  ed: EditorController,
  gridId: string,
  axis: GridAxis,
  indices: readonly number[],
  sizing: Track['sizing'],
): void {
  const [frame] = readLayers(ed, [gridId])
  if (!frame) return
  const columns = axis === 'columns'
  // a flexible column or row gets a share of the frame's free space, so the frame must have a fixed size on this axis
  const hugs = columns
    ? frame.stackPrimarySizing !== 'FIXED'
    : (frame.stackCounterSizing ?? 'FIXED') !== 'FIXED'
  const own = sizing.type === 'FLEX' && hugs
  const many = indices.length > 1
  ed.setProps(
    [gridId],
    {
      ...setTrackSizing(frame, axis, indices, sizing),
      ...(own && { [columns ? 'stackPrimarySizing' : 'stackCounterSizing']: 'FIXED' }),
    },
    columns ? (many ? 'Columns size' : 'Column size') : many ? 'Rows size' : 'Row size',
  )
}

/** Returns the fields that make a child span `span` columns or rows. The span is reduced if the grid has fewer. */
export function fieldsForGridSpan(
  ed: EditorController,
  child: NodeRecord,
  axis: GridAxis,
  span: number,
): Fields {
  const grid = parentLayerOf(ed, child)
  const most = grid ? maxSpanOf(grid, child, axis) : MAX_GRID_TRACKS
  return { [SPAN_FIELD[axis]]: Math.min(most, Math.max(1, Math.round(span))) }
}
