/*
 * Checks the calculations behind the grid, padding and spacing fields on plain records and boxes,
 * without an editor. The helpers `node` and `grid` build frames that hold just the fields a test
 * needs.
 */
import { expect, test } from 'vitest'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { setTrackCount, setTrackSizing, type Track } from '../../../../shared/geometry/grid-tracks.ts'
import { parseRowCount, trackSizePx, trackSizingForType } from './grid.ts'
import { displayedPadding, paddingOf, parsePaddingList } from './padding.ts'
import { axesWithSpacing, commonSpacing, offsetsForGap } from './spacing.ts'

const node = (fields: Partial<NodeRecord>) => ({ guid: '1:1', type: 'FRAME', ...fields }) as NodeRecord

/**
 * The track count is set first because sizings are then assigned by index. Each result is merged
 * into `frame`, so the next call sees the tracks changed so far.
 */
function grid(...sizings: Track['sizing'][]): NodeRecord {
  const base = node({
    stackMode: 'GRID',
    size: { x: 290, y: 100 },
    stackHorizontalPadding: 10,
    gridColumnGap: 10,
  })
  let frame: NodeRecord = { ...base, ...setTrackCount(base, 'columns', sizings.length, 1).frame }
  for (const [at, sizing] of sizings.entries())
    frame = { ...frame, ...setTrackSizing(frame, 'columns', [at], sizing) }
  return frame
}

test('flexible tracks share the space that paddings, gaps and fixed tracks leave', () => {
  const shared = grid({ type: 'FIXED', value: 100 }, { type: 'FLEX', value: 1 }, { type: 'FLEX', value: 2 })
  // From the width of 290, two paddings of 10, two gaps of 10 and the fixed 100 leave 150, which
  // is split 1 to 2 into 50 and 100. Index 3 is past the last track and gives null.
  expect([0, 1, 2, 3].map((at) => trackSizePx(shared, 'columns', at))).toEqual([100, 50, 100, null])
  // while one track hugs its contents, the size of flexible tracks isn't known
  const hugging = grid({ type: 'HUG', value: 1 }, { type: 'FLEX', value: 1 })
  expect(trackSizePx(hugging, 'columns', 1)).toBeNull()
  // The size of this track is unknown, yet it gets 100. On the next line, 100 is also the size
  // calculated for that track above.
  expect(trackSizingForType(hugging, 'columns', 1, 'FIXED')).toEqual({ type: 'FIXED', value: 100 })
  expect(trackSizingForType(shared, 'columns', 2, 'FIXED')).toEqual({ type: 'FIXED', value: 100 })
})

// Numbers are limited to the range from 1 to 500, so "0" is raised to 1, but a negative number is
// rejected instead. The start of the word "auto" is enough.
test.each([
  ['3', 3],
  ['0', 1],
  ['9999', 500],
  ['au', 'auto'],
  ['-2', null],
  ['', null],
])('a number of rows typed as "%s"', (text, rows) => expect(parseRowCount(text)).toBe(rows))

test('a padding field shows several sides as a list, and parses such a list', () => {
  const frame = node({ stackHorizontalPadding: 19, stackPaddingRight: 22, stackVerticalPadding: 7 })
  // Right has its own value of 22. Bottom has none and takes the vertical padding of 7.
  expect(paddingOf(frame)).toEqual({ left: 19, right: 22, top: 7, bottom: 7 })
  expect(displayedPadding([frame], ['left', 'right'])).toEqual({ text: '19, 22' })
  expect(displayedPadding([frame], ['top', 'bottom'])).toEqual({ value: 7 })
  expect(displayedPadding([frame, { ...frame, stackVerticalPadding: 8 }], ['top', 'bottom'])).toEqual({
    mixed: true,
  })
  const all = ['top', 'right', 'bottom', 'left'] as const
  expect(parsePaddingList('19, 22', ['left', 'right'])).toEqual({ left: 19, right: 22 })
  // Two values for four sides are repeated: the first for top and bottom, the second for right and
  // left.
  expect(parsePaddingList('4 8', all)).toEqual({ top: 4, right: 8, bottom: 4, left: 8 })
  expect(parsePaddingList('1, 2, 3, 4', all)).toEqual({ top: 1, right: 2, bottom: 3, left: 4 })
  expect(parsePaddingList('10+5, 2*4', ['left', 'right'])).toEqual({ left: 15, right: 8 })
  // None of these is a list for two sides: one value, a sum with spaces, three values, a value
  // that isn't a number, and a missing second value.
  for (const text of ['12', '10 + 5', '1, 2, 3', '1, x', '10,'])
    expect(parsePaddingList(text, ['left', 'right'])).toBeNull()
})

test('layers in a row have a common gap, and move when the gap changes', () => {
  // Boxes are 100 wide, so a gap is the distance between two starts minus 100. The id is the
  // position in the arguments, not on the canvas.
  const row = (...starts: number[]) =>
    starts.map((x, at) => ({ id: `${at}`, box: { x, y: 0, width: 100, height: 20 } }))
  expect(commonSpacing(row(0, 110, 220), 'x')).toBe(10)
  expect(commonSpacing(row(220, 0, 110), 'x')).toBe(10)
  // Two layers at the same place overlap completely, which counts as a negative gap.
  expect(commonSpacing(row(0, 0), 'x')).toBe(-100)
  // gaps of 12 and 8; of 10, 5 and 15 (their average is equal to the first); of -100 and 200
  for (const starts of [
    [0, 112, 220],
    [0, 110, 215, 330],
    [0, 0, 300],
  ])
    expect(commonSpacing(row(...starts), 'x')).toBe('mixed')
  // Sorted by position, the layers are "1", "2" and "0". The first stays and gets no entry, and
  // the others move from 110 to 120 and from 220 to 240.
  expect([...offsetsForGap(row(220, 0, 110), 'x', 20)]).toEqual([
    ['2', 10],
    ['0', 20],
  ])
  // gaps of 10 and 30, halved
  expect([...offsetsForGap(row(0, 110, 240), 'x', (own) => own / 2)]).toEqual([
    ['1', -5],
    ['2', -20],
  ])
  expect(axesWithSpacing(row(0, 110))).toEqual(['x'])
  expect(axesWithSpacing(row(0))).toEqual([])
  // overlapping cards have a spacing, but an icon on top of a card has none
  expect(axesWithSpacing(row(0, 80, 150))).toEqual(['x'])
  // The icon spans 20 to 30 horizontally and 5 to 15 vertically, so it lies entirely within the
  // card.
  const icon = { id: 'icon', box: { x: 20, y: 5, width: 10, height: 10 } }
  expect(axesWithSpacing([...row(0), icon])).toEqual([])
})

test('columns and rows of layers stay aligned when the spacing between them changes', () => {
  // two columns with a gap of 20 and two rows with a gap of 30; the narrow card is centred in its column
  const at = (id: string, x: number, y: number, width = 100) => ({ id, box: { x, y, width, height: 50 } })
  const cards = [at('a', 0, 0), at('b', 120, 0), at('c', 0, 80), at('d', 150, 80, 40)]
  expect([commonSpacing(cards, 'x'), commonSpacing(cards, 'y')]).toEqual([20, 30])
  // The second column moves by 50 - 20 = 30 as a whole. Card "d" moves equally far although its
  // own distance to "c" is 50, which keeps it centred.
  expect([...offsetsForGap(cards, 'x', 50)]).toEqual([
    ['b', 30],
    ['d', 30],
  ])
  // The row gap shrinks from 30 to 10, so both cards of the second row move up by 20.
  expect([...offsetsForGap(cards, 'y', 10)]).toEqual([
    ['c', -20],
    ['d', -20],
  ])
})
