/*
 * Checks the pure functions behind lists and menus with small, fixed inputs: selection, keyboard
 * movement, typeahead, windowing, separators and sort order. Nothing is rendered, so the cards in
 * the grid test are plain objects that have only a `rect`. Results are given as indexes, where −1
 * means that no item fits and null means that the key or the thumb has no effect.
 */
import { describe, expect, it } from 'vitest'
import { nextItemIndexForKey } from '../files/collection.ts'
import { sortAfterClick } from '../files/ListView.tsx'
import { removeExtraSeparators, toNativeTemplate } from '../menus/menu-entries.ts'
import { nextEnabledIndex, nextIndexForKey } from './roving-focus.ts'
import { type SelectionState, selectionAfterClick } from './selection.ts'
import { findTypeaheadMatch, isSpaceInName } from './typeahead.ts'
import { rowRangeToRender, scrollbarThumbGeometry } from './windowing.ts'

describe('selecting', () => {
  const order = ['a', 'b', 'c', 'd']
  // `keys` is searched for the two words, so 'shift toggle' holds both modifiers and the default
  // holds neither.
  const click = (state: SelectionState, id: string, keys = '') =>
    selectionAfterClick(order, state, id, { shift: keys.includes('shift'), toggle: keys.includes('toggle') })
  const start: SelectionState = { selected: ['b'], anchor: 'b' }

  it('selects the range from the anchor in both directions, and adds it while the toggle key is held', () => {
    expect(click(start, 'd', 'shift')).toEqual({ selected: ['b', 'c', 'd'], anchor: 'b' })
    // The anchor stays at b after the first Shift click, so the second range is a–b and drops c
    // and d.
    expect(click(click(start, 'd', 'shift'), 'a', 'shift').selected).toEqual(['a', 'b'])
    // The range a–b joins the selected d, and the result is in list order, not in click order.
    expect(click({ selected: ['d'], anchor: 'b' }, 'a', 'shift toggle').selected).toEqual(['a', 'b', 'd'])
    expect(click(start, 'b', 'toggle')).toEqual({ selected: [], anchor: 'b' })
  })
  it('selects only the clicked item when the anchor is no longer in the list', () => {
    // A missing anchor has no index to measure a range from, so Shift counts as a plain click and
    // c becomes the new anchor.
    expect(click({ selected: [], anchor: 'gone' }, 'c', 'shift')).toEqual({ selected: ['c'], anchor: 'c' })
  })
})

describe('moving by keys', () => {
  it('skips disabled items and wraps around at the ends', () => {
    const enabled = (index: number) => index % 2 === 0
    expect(nextIndexForKey('ArrowRight', 5, enabled, 4)).toBe(0)
    // End starts from the count: with 4 items it tries 3, which is disabled, and then 2.
    expect([nextIndexForKey('Home', 5, enabled, 2), nextIndexForKey('End', 4, enabled, 0)]).toEqual([0, 2])
    expect(nextIndexForKey('ArrowDown', 5, enabled, 0, 'horizontal')).toBeNull()
    expect(nextEnabledIndex(3, () => false, 0, 1)).toBe(-1)
  })
  it('finds items by their first letters, and the next one when a letter is repeated', () => {
    const labels = ['Paste', null, 'Plugins', 'Pages', 'İndir']
    // A single letter starts its search after the current item: from 3 it passes 4 and wraps to 0.
    // The null at 1 is skipped but keeps its place.
    expect([0, 2, 3].map((at) => findTypeaheadMatch(labels, 'p', at))).toEqual([2, 3, 0])
    // A longer query starts at the current item itself, so Pages keeps the highlight although
    // Paste matches too.
    expect(findTypeaheadMatch(labels, 'pa', 3)).toBe(3)
    expect([findTypeaheadMatch(labels, 'x', 0), findTypeaheadMatch(labels, 'i', 0)]).toEqual([-1, 4])
  })
  it('treats a space within a name as text, not as choosing the item', () => {
    const labels = ['iPhone 16', 'iPhone SE', 'Desktop']
    expect(['iPhone', 'Desktop', ''].map((typed) => isSpaceInName(' ', typed, labels))).toEqual([
      true,
      false,
      false,
    ])
  })
  it('goes to the nearest card of the next row', () => {
    const card = (left: number, top: number, width = 90) => ({
      rect: { left, top, right: left + width, bottom: top + 50 },
    })
    // Three rows: two cards, one wide card, two cards. Both cards of the last row lie below the
    // wide one, and Down from it is expected to reach the left one.
    const cards = [card(0, 0), card(100, 0), card(0, 60, 190), card(0, 120), card(100, 120)]
    const go = (key: string, from: number) => nextItemIndexForKey(key, cards, from, 'grid')
    expect([go('ArrowDown', 1), go('ArrowDown', 2), go('ArrowUp', 4), go('ArrowDown', 4)]).toEqual([
      2, 3, 2, 4,
    ])
    // Movement in the grid stops at the ends instead of wrapping. Without a current card, Up
    // enters at the last card and Down at the first.
    expect([go('ArrowRight', 4), go('ArrowUp', -1), go('ArrowDown', -1)]).toEqual([4, 4, 0])
    expect(nextItemIndexForKey('ArrowLeft', cards, 1, 'list')).toBeNull()
  })
})

it('renders only visible rows, and keeps the scrollbar thumb large enough to grab', () => {
  // 320 / 32 is row 10, less 8 gives 2; 420 / 32 rounds up to 14, plus 8 gives 22.
  expect(rowRangeToRender(320, 100, 32, 50_000, 8)).toEqual({ first: 2, last: 22 })
  expect(rowRangeToRender(0, 600, 32, 3)).toEqual({ first: 0, last: 3 })
  expect(scrollbarThumbGeometry(100, 101, 0, 96)).toBeNull()
  // The thumb would be 9.6 px long, so the minimum of 20 applies. Half of the scroll range then
  // gives half of the remaining 76 px.
  expect(scrollbarThumbGeometry(100, 1000, 450, 96)).toEqual({ size: 20, offset: 38 })
})

// In the native template, an entry with `items` becomes a submenu even if it is checked, while
// `checked: false` still makes a checkbox.
it('removes needless separators from drawn and native menus', () => {
  const item = { id: 'a', label: 'A' }
  expect(removeExtraSeparators(['-', item, '-', '-', item, '-'])).toEqual([item, '-', item])
  expect(
    toNativeTemplate([
      { header: 'View' },
      { ...item, checked: true, items: [item] },
      { ...item, checked: false },
    ]),
  ).toEqual([
    { label: 'View', enabled: false },
    {
      id: 'a',
      label: 'A',
      enabled: true,
      type: 'submenu',
      submenu: [{ id: 'a', label: 'A', enabled: true }],
    },
    { id: 'a', label: 'A', enabled: true, type: 'checkbox', checked: false },
  ])
})

it('reverses a column’s sort order at the second click', () => {
  const first = sortAfterClick(null, 'name')
  expect([
    first.direction,
    sortAfterClick(first, 'name').direction,
    sortAfterClick(first, 'size').direction,
  ]).toEqual(['ascending', 'descending', 'ascending'])
})
