/*
 * Checks how a grid's columns and rows are read, parsed, added, removed and moved, and what
 * happens to the children anchored to them. Children refer to tracks by id, so the tests compare
 * ids rather than positions. The edits return only the changed fields, which are cast to a node so
 * that they can be read again.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../schema/index.ts'
import {
  createGridLayoutFields,
  MAX_GRID_TRACKS,
  maxSpanOf,
  parseTrackInput,
  removeTrackAt,
  reorderTracks,
  sessionForNewTracks,
  setTrackCount,
  tracksOf,
} from './grid-tracks.ts'

/**
 * With session 7 and no tracks yet, the ids are 7:1, 7:2 and so on.
 */
const grid = (columns: number): EngineNodeChange =>
  setTrackCount({ stackMode: 'GRID' }, 'columns', columns, 7).frame as EngineNodeChange
const ids = (node: EngineNodeChange) => tracksOf(node, 'columns').map((track) => track.id)

test('tracks come in the order of their keys, entries without an id are skipped', () => {
  const node: EngineNodeChange = {
    gridColumns: { entries: [{ id: '1:2', position: 'b' }, { position: 'a' }, { id: '1:1', position: 'a' }] },
    gridColumnSizes: { entries: [{ id: '1:1', trackSize: { minSizing: { type: 'FIXED', value: 40 } } }] },
  }
  // The first track has only a minimum size, which is used when there is no maximum. The second
  // has no size entry and falls back to HUG.
  expect(tracksOf(node, 'columns')).toEqual([
    { id: '1:1', position: 'a', sizing: { type: 'FIXED', value: 40 } },
    { id: '1:2', position: 'b', sizing: { type: 'HUG', value: 1 } },
  ])
})

// Case is ignored, and a space is accepted before "fr" but not before "px". A decimal point needs
// a digit after it.
test.each([
  ['Auto', { type: 'FLEX', value: 1 }],
  ['H', { type: 'HUG', value: 1 }],
  ['2fr', { type: 'FLEX', value: 2 }],
  ['2 fr', { type: 'FLEX', value: 2 }],
  ['.5fr', { type: 'FLEX', value: 0.5 }],
  ['120', { type: 'FIXED', value: 120 }],
  ['120px', { type: 'FIXED', value: 120 }],
  ['120 px', null],
  ['-5', null],
  ['5.', null],
])('a track typed as %s', (text, sizing) => expect(parseTrackInput(text)).toEqual(sizing))

test('limits the number of tracks, and moves the children of removed tracks to the last one', () => {
  // A count is rounded and then kept between 1 and the maximum, so 0 gives one track and 3.6 gives
  // four.
  expect(ids(setTrackCount(grid(3), 'columns', 0, 7).frame as EngineNodeChange)).toHaveLength(1)
  expect(ids(setTrackCount(grid(1), 'columns', 3.6, 7).frame as EngineNodeChange)).toHaveLength(4)
  expect(ids(setTrackCount(grid(1), 'columns', 9999, 7).frame as EngineNodeChange)).toHaveLength(
    MAX_GRID_TRACKS,
  )
  const four = grid(4)
  const all = ids(four)
  const items = all.map((id, i) => ({ guid: `2:${i}`, node: { gridColumnAnchor: id } }))
  // Only the children of the removed third and fourth columns are listed; the other two need no
  // change.
  expect(setTrackCount(four, 'columns', 2, 7, items).items).toEqual([
    { guid: '2:2', fields: { gridColumnAnchor: all[1] } },
    { guid: '2:3', fields: { gridColumnAnchor: all[1] } },
  ])
})

test('rows take ids that no column has', () => {
  // The rows are numbered after the columns exist: 7:1 and 7:2 are columns, 7:3 and 7:4 are rows.
  const node = createGridLayoutFields({ gridColumnGap: 4 }, 7) as EngineNodeChange
  const both = [...tracksOf(node, 'columns'), ...tracksOf(node, 'rows')].map((track) => track.id)
  expect(new Set(both).size).toBe(4)
  expect(node).toMatchObject({
    gridColumnGap: 4,
    gridRowGap: 10,
    gridAutoTracks: 'ROWS',
    gridReflowEnabled: true,
  })
})

test('keeps the only track, and moves the children of a removed first track to the next', () => {
  expect(removeTrackAt(grid(1), 'columns', 0)).toBeNull()
  const two = grid(2)
  const [first, second] = ids(two)
  const items = [{ guid: '2:1', node: { gridColumnAnchor: first } }]
  expect(removeTrackAt(two, 'columns', 0, items)?.items).toEqual([
    { guid: '2:1', fields: { gridColumnAnchor: second } },
  ])
})

test('keeps the order of tracks that are moved together', () => {
  const node = grid(4)
  const [a, b, c, d] = ids(node)
  // The target index counts the tracks as they were before the move. Taking out a leaves b, c, d
  // and lowers the target from 3 to 2, so a lands in front of d.
  expect(ids(reorderTracks(node, 'columns', [0], 3) as EngineNodeChange)).toEqual([b, c, a, d])
  // Moved tracks follow their order in the grid, not that of the given indices.
  expect(ids(reorderTracks(node, 'columns', [2, 0], 1) as EngineNodeChange)).toEqual([a, c, b, d])
})

test('a child spans tracks up to the last one, or more rows if they are added as needed', () => {
  const node = grid(5)
  const item = { gridColumnAnchor: ids(node)[2] }
  // The child starts at index 2 of 5 columns, which leaves 5 - 2 = 3 to span.
  expect(maxSpanOf(node, item, 'columns')).toBe(3)
  expect(maxSpanOf({ ...node, gridAutoTracks: 'ROWS' }, item, 'rows')).toBe(MAX_GRID_TRACKS)
})

test('new tracks belong to the session of the grid, inside instances too', () => {
  // Inside an instance, the number directly after the "I" counts, not the one after the semicolon.
  expect([
    sessionForNewTracks('12:5'),
    sessionForNewTracks('I12:5;3:1'),
    sessionForNewTracks(undefined),
  ]).toEqual([12, 12, 1])
})
