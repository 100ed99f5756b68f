/*
 * Checks the helpers behind the font menu and the type settings as plain functions: each gets
 * literal input and its return value is compared, with no engine, store or rendering involved.
 * `family` builds input for the font list tests, and the later tests pin down number parsing,
 * slider marks, feature lists, layout versions and CSS escaping.
 */
import { describe, expect, test } from 'vitest'
import type { FontFaceEntry } from '../../../../shared/fonts/face.ts'
import { axisSliderMarks, axisStepSizes } from './font-axes.ts'
import { type FontFamilyEntry, filterFamilies, fontFilterMenuEntries } from './font-families.ts'
import { featureListsAfterToggle } from './font-features.ts'
import { toCssString } from './font-previews.ts'
import {
  latestLayoutVersions,
  layoutVersionsOf,
  OFFSET_LIMITS,
  outdatedLayoutParts,
  parseUnderlineMetric,
} from './text-metrics.ts'

/**
 * `more` is spread last, so a test can override any default, such as `source` or `styles`.
 */
const family = (name: string, more: Partial<FontFamilyEntry> = {}): FontFamilyEntry => ({
  family: name,
  styles: ['Regular'],
  faces: [{ variable: false } as FontFaceEntry],
  source: 'google',
  variable: false,
  ...more,
})
const names = (list: FontFamilyEntry[]) => list.map((each) => each.family)

test('the font search first lists families that begin with the first word', () => {
  const list = [
    family('Beta Alpha'),
    family('Alpha Sans'),
    family('Alphabet'),
    family('.Alpha', { source: 'local' }),
  ]
  // 'Beta Alpha' matches by its second word, so it moves from first to last. '.Alpha' isn't found
  // here, but the empty search below lists it.
  expect(names(filterFamilies(list, 'all', 'alp'))).toEqual(['Alpha Sans', 'Alphabet', 'Beta Alpha'])
  expect(names(filterFamilies(list, 'all', ''))).toContain('.Alpha')
  // The keys are lower case although the families' names aren't. The two families that the map
  // lacks drop out.
  const used = new Map([
    ['alphabet', 3],
    ['alpha sans', 7],
  ])
  expect(names(filterFamilies(list, 'file', '', used))).toEqual(['Alpha Sans', 'Alphabet'])
})

test('families that are unsuitable for text are hidden, unless the user installed them', () => {
  const list = [
    family('Playwrite US Modern'),
    family('Playwrite DE Grund'),
    family('Noto Charted'),
    family('Playwrite DE Grund', { source: 'local' }),
    family('Empty', { styles: [] }),
  ]
  expect(filterFamilies(list, 'all', '')).toEqual([list[0], list[3]])
})

test("the filter menu doesn't end with a separator", () => {
  const ids = fontFilterMenuEntries(null, { local: false }).map((entry) =>
    entry === '-' ? '-' : 'id' in entry && entry.id,
  )
  expect(ids).toEqual(['all', '-', 'file', '-', 'popular', 'google', 'variable'])
})

describe('typed offsets of underlines', () => {
  const px = (value: number) => ({ value, units: 'PIXELS' as const })
  const pct = (value: number) => ({ value, units: 'PERCENT' as const })
  test.each([
    ['%', px(2), 16, pct(12.5)],
    ['px', pct(10), 16, px(1.6)],
    ['px', null, 20, px(1)],
    ['au', px(2), 16, null],
    ['-2.5PX', null, 16, px(-2.5)],
    ['10 %', null, 16, pct(10)],
    ['3', px(1), 16, px(3)],
    ['3', null, 16, pct(3)],
    ['900%', null, 16, pct(200)],
    ['p', null, 16, undefined],
    ['5.', null, 16, undefined],
  ] as const)('"%s"', (typed, current, size, meant) => {
    // A unit alone converts the current value: 2 px at size 16 is 12.5%. Without a current value,
    // 0.05 of the size counts, so 'px' at size 20 gives 1 px. A bare number keeps the current
    // unit, or means percent if there is none. 'au' gives null, but unreadable text gives
    // undefined.
    expect(parseUnderlineMetric(typed, current, 0.05, OFFSET_LIMITS, size)).toEqual(meant)
  })
})

test('an axis has marks at named values that are far enough apart', () => {
  const weight = { tag: 'wght', name: 'Weight', min: 100, max: 900, default: 400 }
  const hundreds = [100, 200, 300, 400, 500, 600, 700, 800, 900]
  expect(axisStepSizes(weight)).toEqual({ step: 10, big: 100 })
  // The default, 400, gets a mark although 100 and 300 would also be far enough apart. 900 gets
  // none because it is too close to 800.
  expect(axisSliderMarks({ ...weight, instances: hundreds })).toEqual([100, 400, 600, 800])
})

test('a feature in its default state is in neither list', () => {
  // The second argument is the wanted state, the third the font's default. Both are true here, so
  // 'LIGA' just leaves the off list.
  expect(featureListsAfterToggle('liga', true, true, [], ['LIGA'])).toEqual({
    toggledOnOTFeatures: [],
    toggledOffOTFeatures: [],
  })
  expect(featureListsAfterToggle('ss01', true, false, ['ZERO'], []).toggledOnOTFeatures).toEqual([
    'ZERO',
    'SS01',
  ])
})

test('only texts with a stored version can be outdated', () => {
  const node = { guid: '1:1', type: 'TEXT' } as const
  expect(outdatedLayoutParts(node)).toEqual([])
  const old = { ...node, textUserLayoutVersion: 0, textBidiVersion: 9 }
  expect(outdatedLayoutParts(old)).toEqual(['layout'])
  // updating keeps a higher version, and reverting restores the original versions
  expect(latestLayoutVersions(old)).toEqual({
    textUserLayoutVersion: 1,
    textExplicitLayoutVersion: 1,
    textBidiVersion: 9,
  })
  // `old` doesn't store this version, so it comes back as null, not as the 1 that updating gives
  // it.
  expect(layoutVersionsOf(old).textExplicitLayoutVersion).toBeNull()
})

test('special characters in the name of a font are escaped for CSS', () => {
  // The space after each hex escape ends it. Without it, `\5c c` would be read as the single code
  // 5cc.
  expect(toCssString('A "b\\c\nd')).toBe('"A \\22 b\\5c c\\a d"')
})
