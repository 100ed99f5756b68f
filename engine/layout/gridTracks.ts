/*
 * Keeps the chosen columns or rows of a grid for each engine and computes where the pills beside
 * it lie on screen. Choosing tracks checks them against the existing pills, stores them, sends the
 * page an event with the first track's box, and redraws. A stored choice counts while its grid is
 * the one selected layer.
 */
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../kernel.ts'
import { paddingOf } from './cell.ts'
import { laidGrid } from './slots.ts'

export interface TrackSelection {
  frame: string
  axis: 'COLUMNS' | 'ROWS'
  tracks: readonly number[]
}

const selections = new WeakMap<EngineInstance, TrackSelection>()

/** The chosen tracks of the selected grid; null once something else is selected. */
export function selectedTracks(it: EngineInstance): TrackSelection | null {
  const chosen = selections.get(it)
  return chosen && it.selection.length === 1 && it.selection[0] === chosen.frame ? chosen : null
}

/** Chooses tracks; `edit` asks the page for the field of their size. */
export function selectTracks(it: EngineInstance, chosen: TrackSelection, edit = false) {
  const layer = it.doc.layer(chosen.frame)
  const known = layer?.get('stackMode') === 'GRID' ? pillsOf(it, layer, chosen.axis) : []
  // Drops duplicates and indices without a pill, then sorts: with three columns, [2, 0, 2, 5]
  // becomes [0, 2].
  const tracks = [...new Set(chosen.tracks)].filter((i) => known[i]).sort((a, b) => a - b)
  if (tracks.length) {
    // The grid must be the sole selection, or selectedTracks would return null for the tracks
    // stored next.
    if (it.selection[0] !== chosen.frame || it.selection.length !== 1) it.select([chosen.frame])
    selections.set(it, { ...chosen, tracks })
  } else selections.delete(it)
  const box = known[tracks[0]] ?? { x: 0, y: 0, width: 0, height: 0 }
  it.raise({
    type: 'GRID_TRACKS',
    frame: tracks.length ? chosen.frame : '',
    axis: chosen.axis,
    tracks,
    ...(edit && { edit }),
    ...box,
  })
  it.redraw()
}

const PILL = { thickness: 20, gap: 6 }

/** Boxes of the pills beside a grid, on screen: above it for columns, left of it for rows. */
export function pillsOf(it: EngineInstance, layer: Layer, axis: TrackSelection['axis']): Box[] {
  const { cell, grid } = laidGrid(layer)
  const [left, top] = paddingOf(cell)
  const { m02, m12 } = it.doc.pageMatrix(layer)
  const { zoom } = it.camera
  const origin = it.toScreen(m02, m12)
  const across = PILL.thickness + PILL.gap
  // Lengths along the grid scale with the zoom, but a pill's thickness and gap don't. At zoom 2, a
  // column with start 10 and length 50 behind a left padding of 5 gets a pill 30 pixels right of
  // the origin and 100 wide.
  return grid.tracks(axis === 'COLUMNS' ? 'columns' : 'rows').map(({ start, length }) =>
    axis === 'COLUMNS'
      ? {
          x: origin.x + (left + start) * zoom,
          y: origin.y - across,
          width: length * zoom,
          height: PILL.thickness,
        }
      : {
          x: origin.x - across,
          y: origin.y + (top + start) * zoom,
          width: PILL.thickness,
          height: length * zoom,
        },
  )
}
