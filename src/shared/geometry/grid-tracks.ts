import {
  comparePositionKeys,
  type EngineNodeChange,
  type GridTrackSizingFunction,
  type GridTrackSizingType,
  keyAfter,
} from '../schema/index.ts'

/**
 * The columns and rows (tracks) of a grid frame. The design panel, plugins and agents all write the changes that these
 * functions return, together with the fields of the children that have to move.
 */
export type GridAxis = 'columns' | 'rows'

type GuidText = string

export interface Track {
  id: GuidText
  position: string
  sizing: { type: GridTrackSizingType; value: number }
}

export interface GridItem {
  guid: GuidText
  node: EngineNodeChange
}
/** New values for the fields of a child. */
export interface GridItemChange {
  guid: GuidText
  fields: Partial<EngineNodeChange>
}
/** A change of the grid's tracks, and the changes of its children that result from it. */
export interface TrackChange {
  frame: Partial<EngineNodeChange>
  items: GridItemChange[]
}

export const MAX_GRID_TRACKS = 500

const FIELDS = {
  columns: { list: 'gridColumns', sizes: 'gridColumnSizes', anchor: 'gridColumnAnchor' },
  rows: { list: 'gridRows', sizes: 'gridRowSizes', anchor: 'gridRowAnchor' },
} as const

export const addsRowsAutomatically = (grid: EngineNodeChange): boolean => grid.gridAutoTracks === 'ROWS'

/** Returns the grid's columns or rows in their order, with their sizes. */
export function tracksOf(node: EngineNodeChange, axis: GridAxis): Track[] {
  const { list, sizes } = FIELDS[axis]
  const byId = new Map(node[sizes]?.entries?.map((entry) => [entry.id, entry.trackSize]))
  const tracks: Track[] = []
  for (const { id, position = '' } of node[list]?.entries ?? []) {
    if (id === undefined) continue
    const size = byId.get(id)
    tracks.push({ id, position, sizing: sizingOf(size?.maxSizing ?? size?.minSizing) })
  }
  return tracks.sort((a, b) => comparePositionKeys(a.position, b.position))
}

const sizingOf = (sizing?: GridTrackSizingFunction) => ({
  type: sizing?.type ?? ('HUG' as const),
  value: sizing?.value ?? 1,
})

/**
 * Returns the ids of the tracks at these indices. The ids stay valid when tracks are moved. Rows that were added
 * automatically have no id yet, so their index is used.
 */
export function stableTrackIds(node: EngineNodeChange, axis: GridAxis, indices: readonly number[]): string[] {
  const tracks = tracksOf(node, axis)
  return indices.map((place) => tracks[place]?.id ?? String(place))
}

/**
 * Returns the current indices of tracks by their ids from `stableTrackIds`. Tracks that were removed in the meantime
 * are left out.
 */
export function findTrackIndicesByIds(
  node: EngineNodeChange,
  axis: GridAxis,
  trackIds: readonly string[],
): number[] {
  const tracks = tracksOf(node, axis)
  const places = trackIds.map((name) => {
    const place = Number(name)
    return Number.isNaN(place) ? tracks.findIndex(({ id }) => id === name) : place
  })
  return places.filter((place) => place >= 0).sort((a, b) => a - b)
}

/** Returns the fields that store an axis's tracks. */
export function trackFields(axis: GridAxis, tracks: readonly Track[]): Partial<EngineNodeChange> {
  const { list, sizes } = FIELDS[axis]
  return {
    [list]: { entries: tracks.map(({ id, position }) => ({ id, position })) },
    [sizes]: {
      entries: tracks.map(({ id, sizing }) => ({ id, trackSize: { minSizing: sizing, maxSizing: sizing } })),
    },
  }
}

/** Parses the size of a track that a user typed, such as "2fr" or "100px". Returns null if the text is invalid. */
export function parseTrackInput(text: string): Track['sizing'] | null {
  const typed = text.trim().toLowerCase()
  if (typed === 'a' || typed === 'auto') return { type: 'FLEX', value: 1 }
  if (typed === 'h' || typed === 'hug') return { type: 'HUG', value: 1 }
  const match = /^(\d+(?:\.\d+)?|\.\d+)(?:(\s*fr)|px)?$/.exec(typed)
  return match && { type: match[2] ? 'FLEX' : 'FIXED', value: Math.max(0, Number(match[1])) }
}

/** Adds tracks at the end or removes the last ones. The children of removed tracks move to the last remaining one. */
export function setTrackCount(
  node: EngineNodeChange,
  axis: GridAxis,
  count: number,
  sessionID: number,
  items: readonly GridItem[] = [],
): TrackChange {
  const tracks = tracksOf(node, axis)
  const want = Math.min(MAX_GRID_TRACKS, Math.max(1, Math.round(count) || 1))
  const kept = tracks.slice(0, want)
  const taken = new Set([...tracksOf(node, 'columns'), ...tracksOf(node, 'rows')].map((track) => track.id))
  for (let local = 1; kept.length < want; local++) {
    const id = `${sessionID}:${local}`
    if (taken.has(id)) continue
    kept.push({ id, position: keyAfter(kept.at(-1)?.position ?? ''), sizing: { type: 'HUG', value: 1 } })
  }
  const gone = new Set(tracks.slice(want).map((track) => track.id))
  return {
    frame: trackFields(axis, kept),
    items: reanchorItems(items, axis, gone, (kept.at(-1) as Track).id),
  }
}

/**
 * Removes a track. Its children move to the previous track, or to the next one if the first track is removed. Returns
 * null if the track doesn't exist or is the only one.
 */
export function removeTrackAt(
  node: EngineNodeChange,
  axis: GridAxis,
  index: number,
  items: readonly GridItem[] = [],
): TrackChange | null {
  const tracks = tracksOf(node, axis)
  if (tracks.length < 2 || !Number.isInteger(index) || index < 0 || index >= tracks.length) return null
  const [gone] = tracks.splice(index, 1)
  const next = tracks[Math.max(0, index - 1)]
  return { frame: trackFields(axis, tracks), items: reanchorItems(items, axis, new Set([gone.id]), next.id) }
}

function reanchorItems(
  items: readonly GridItem[],
  axis: GridAxis,
  removedTrackIds: ReadonlySet<GuidText>,
  newTrackId: GuidText,
): GridItemChange[] {
  const { anchor } = FIELDS[axis]
  return items
    .filter(({ node }) => node[anchor] !== undefined && removedTrackIds.has(node[anchor] as GuidText))
    .map(({ guid }) => ({ guid, fields: { [anchor]: newTrackId } }))
}

/**
 * Moves the tracks at `fromIndices` in front of the track that is now at `toIndex`. The moved tracks keep their order.
 */
export function reorderTracks(
  node: EngineNodeChange,
  axis: GridAxis,
  fromIndices: readonly number[],
  toIndex: number,
): Partial<EngineNodeChange> {
  const tracks = tracksOf(node, axis)
  const moving = new Set(fromIndices.filter((i) => i >= 0 && i < tracks.length))
  const others = tracks.filter((_, i) => !moving.has(i))
  const before = [...moving].filter((i) => i < toIndex).length
  const at = Math.min(others.length, Math.max(0, toIndex - before))
  others.splice(at, 0, ...tracks.filter((_, i) => moving.has(i)))
  let position = ''
  const placed = others.map((track) => ({ ...track, position: (position = keyAfter(position)) }))
  return trackFields(axis, placed)
}

export function setTrackSizing(
  node: EngineNodeChange,
  axis: GridAxis,
  indices: readonly number[],
  sizing: Track['sizing'],
): Partial<EngineNodeChange> {
  const chosen = new Set(indices)
  return trackFields(
    axis,
    tracksOf(node, axis).map((track, i) => (chosen.has(i) ? { ...track, sizing } : track)),
  )
}

/**
 * Makes flexible tracks as large as their content. This is necessary if the grid's own size depends on its tracks,
 * because there is no remaining space to distribute.
 */
export function makeFlexibleTracksHug(node: EngineNodeChange, axis: GridAxis): Partial<EngineNodeChange> {
  const tracks = tracksOf(node, axis)
  const flexible = tracks.flatMap(({ sizing }, i) => (sizing.type === 'FLEX' ? [i] : []))
  return flexible.length > 0 ? setTrackSizing(node, axis, flexible, { type: 'HUG', value: 1 }) : {}
}

/** Returns how many tracks a child can span, counted from the track where it starts. */
export function maxSpanOf(grid: EngineNodeChange, item: EngineNodeChange, axis: GridAxis): number {
  if (axis === 'rows' && addsRowsAutomatically(grid)) return MAX_GRID_TRACKS
  const tracks = tracksOf(grid, axis)
  const start = tracks.findIndex((track) => track.id === item[FIELDS[axis].anchor])
  return Math.max(1, tracks.length - Math.max(0, start))
}

/** Returns the fields that turn a frame into a grid. If it has been a grid before, its tracks and settings are kept. */
export function createGridLayoutFields(
  node: EngineNodeChange,
  sessionID: number,
  columnCount = 2,
  rowCount = 2,
): Partial<EngineNodeChange> {
  const own = tracksOf(node, 'columns').length
    ? {}
    : setTrackCount(node, 'columns', columnCount, sessionID).frame
  const withColumns = { ...node, ...own }
  const rest = tracksOf(node, 'rows').length
    ? {}
    : setTrackCount(withColumns, 'rows', rowCount, sessionID).frame
  return {
    stackMode: 'GRID',
    gridReflowEnabled: true,
    gridAutoTracks: node.gridAutoTracks ?? 'ROWS',
    gridColumnGap: node.gridColumnGap ?? 10,
    gridRowGap: node.gridRowGap ?? 10,
    ...own,
    ...rest,
  }
}

/** Returns the session number for the ids of new tracks: that of the grid's own id, or 1 if it has none. */
export function sessionForNewTracks(guid: GuidText | undefined): number {
  const session = Number(/^I?(\d+):/.exec(guid ?? '')?.[1])
  return Number.isFinite(session) ? session : 1
}
