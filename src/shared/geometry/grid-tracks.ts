import {
  compareKeys,
  type EngineNodeChange,
  type GridTrackSizingFunction,
  type GridTrackSizingType,
  keyAfter,
} from '../schema/index.ts'

/**
 * The columns and rows of a grid frame. Everybody who changes them, from the design panel to plugins, writes
 * what these functions answer, in one step with the fields of the children that have to move.
 */
export type GridAxis = 'columns' | 'rows'

type GuidText = string

export interface Track {
  id: GuidText
  position: string
  sizing: { type: GridTrackSizingType; value: number }
}

/** A child of the grid, or the fields it gets. */
export interface GridItem {
  guid: GuidText
  node: EngineNodeChange
}
export interface ItemFields {
  guid: GuidText
  fields: Partial<EngineNodeChange>
}
export interface TrackChange {
  frame: Partial<EngineNodeChange>
  items: ItemFields[]
}

export const MAX_GRID_TRACKS = 500

const FIELDS = {
  columns: { list: 'gridColumns', sizes: 'gridColumnSizes', anchor: 'gridColumnAnchor' },
  rows: { list: 'gridRows', sizes: 'gridRowSizes', anchor: 'gridRowAnchor' },
} as const

export const isAutoRows = (grid: EngineNodeChange): boolean => grid.gridAutoTracks === 'ROWS'

export function tracksOf(node: EngineNodeChange, axis: GridAxis): Track[] {
  const { list, sizes } = FIELDS[axis]
  const byId = new Map(node[sizes]?.entries?.map((entry) => [entry.id, entry.trackSize]))
  const tracks: Track[] = []
  for (const { id, position = '' } of node[list]?.entries ?? []) {
    if (id === undefined) continue
    const size = byId.get(id)
    tracks.push({ id, position, sizing: sizingOf(size?.maxSizing ?? size?.minSizing) })
  }
  return tracks.sort((a, b) => compareKeys(a.position, b.position))
}

const sizingOf = (sizing?: GridTrackSizingFunction) => ({
  type: sizing?.type ?? ('HUG' as const),
  value: sizing?.value ?? 1,
})

/** What the tracks at some places are called wherever they go; rows that are there for their content have no ids yet. */
export function trackNames(node: EngineNodeChange, axis: GridAxis, places: readonly number[]): string[] {
  const tracks = tracksOf(node, axis)
  return places.map((place) => tracks[place]?.id ?? String(place))
}

/** Where those are by now, without the ones that are gone. */
export function tracksNamed(node: EngineNodeChange, axis: GridAxis, names: readonly string[]): number[] {
  const tracks = tracksOf(node, axis)
  const places = names.map((name) => {
    const place = Number(name)
    return Number.isNaN(place) ? tracks.findIndex(({ id }) => id === name) : place
  })
  return places.filter((place) => place >= 0).sort((a, b) => a - b)
}

/** The two fields of an axis as its tracks say. */
export function trackFields(axis: GridAxis, tracks: readonly Track[]): Partial<EngineNodeChange> {
  const { list, sizes } = FIELDS[axis]
  return {
    [list]: { entries: tracks.map(({ id, position }) => ({ id, position })) },
    [sizes]: {
      entries: tracks.map(({ id, sizing }) => ({ id, trackSize: { minSizing: sizing, maxSizing: sizing } })),
    },
  }
}

/** What a user typed as a track's size; null for anything that isn't one. */
export function parseTrackInput(text: string): Track['sizing'] | null {
  const typed = text.trim().toLowerCase()
  if (typed === 'a' || typed === 'auto') return { type: 'FLEX', value: 1 }
  if (typed === 'h' || typed === 'hug') return { type: 'HUG', value: 1 }
  const match = /^(\d+(?:\.\d+)?|\.\d+)(?:(\s*fr)|px)?$/.exec(typed)
  return match && { type: match[2] ? 'FLEX' : 'FIXED', value: Math.max(0, Number(match[1])) }
}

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
    items: anchored(items, axis, gone, (kept.at(-1) as Track).id),
  }
}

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
  return { frame: trackFields(axis, tracks), items: anchored(items, axis, new Set([gone.id]), next.id) }
}

function anchored(
  items: readonly GridItem[],
  axis: GridAxis,
  gone: ReadonlySet<GuidText>,
  to: GuidText,
): ItemFields[] {
  const { anchor } = FIELDS[axis]
  return items
    .filter(({ node }) => node[anchor] !== undefined && gone.has(node[anchor] as GuidText))
    .map(({ guid }) => ({ guid, fields: { [anchor]: to } }))
}

/** Moves tracks, in their old order, in front of the one that now stands at `to`. */
export function reorderTracks(
  node: EngineNodeChange,
  axis: GridAxis,
  from: readonly number[],
  to: number,
): Partial<EngineNodeChange> {
  const tracks = tracksOf(node, axis)
  const moving = new Set(from.filter((i) => i >= 0 && i < tracks.length))
  const others = tracks.filter((_, i) => !moving.has(i))
  const before = [...moving].filter((i) => i < to).length
  const at = Math.min(others.length, Math.max(0, to - before))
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

/** What takes its size from its tracks has no room to share out among them. */
export function huggingTracks(node: EngineNodeChange, axis: GridAxis): Partial<EngineNodeChange> {
  const tracks = tracksOf(node, axis)
  const flexible = tracks.flatMap(({ sizing }, i) => (sizing.type === 'FLEX' ? [i] : []))
  return flexible.length > 0 ? setTrackSizing(node, axis, flexible, { type: 'HUG', value: 1 }) : {}
}

/** How many tracks a child may cover from where it starts. */
export function spanMax(grid: EngineNodeChange, item: EngineNodeChange, axis: GridAxis): number {
  if (axis === 'rows' && isAutoRows(grid)) return MAX_GRID_TRACKS
  const tracks = tracksOf(grid, axis)
  const start = tracks.findIndex((track) => track.id === item[FIELDS[axis].anchor])
  return Math.max(1, tracks.length - Math.max(0, start))
}

/** What turns a frame into a grid; a former grid keeps its tracks and settings. */
export function gridDefaults(
  node: EngineNodeChange,
  sessionID: number,
  columns = 2,
  rows = 2,
): Partial<EngineNodeChange> {
  const own = tracksOf(node, 'columns').length ? {} : setTrackCount(node, 'columns', columns, sessionID).frame
  const withColumns = { ...node, ...own }
  const rest = tracksOf(node, 'rows').length ? {} : setTrackCount(withColumns, 'rows', rows, sessionID).frame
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

/** The session for a grid's new tracks: that of the grid's own id; 1 when it has none to read. */
export function sessionOf(guid: GuidText | undefined): number {
  const session = Number(/^I?(\d+):/.exec(guid ?? '')?.[1])
  return Number.isFinite(session) ? session : 1
}
