/*
 * Tests how preferences are saved, read back and reconciled with the account, using a map in place
 * of `localStorage`. The map is emptied before each test so that no saved value leaks into the
 * next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { loadPreferences, planPreferenceSync, preferenceValue, setPreference } from './preferences.ts'
import { Store } from './store.ts'
import { type EditorUiState, initialUiState } from './ui-state.ts'

const kept = new Map<string, string>()
beforeEach(() => {
  kept.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  })
})

test('uses the default for invalid values, and keeps preferences that another window has saved', () => {
  const ed = { ui: new Store<EditorUiState>(initialUiState('')) }
  setPreference(ed, 'invertZoom', true)
  const [[key, record]] = [...kept] as [[string, string]]
  // Imitates another window's save: a string instead of a boolean, a valid value and an unknown
  // key.
  kept.set(
    key,
    JSON.stringify({ ...JSON.parse(record), snapToGeometry: 'false', showAgents: false, other: true }),
  )
  // Saving merges into what is stored now, not into the UI state, so `showAgents` survives
  // although this window never set it.
  setPreference(ed, 'smartQuotes', false)
  expect(loadPreferences()).toEqual({ invertZoom: true, showAgents: false, smartQuotes: false })
  expect(preferenceValue(loadPreferences(), 'snapToGeometry')).toBe(true)
  expect(preferenceValue(ed.ui.get(), 'invertZoom')).toBe(true)
  kept.set(key, '{broken')
  expect(loadPreferences()).toEqual({})
})

test.each([
  [
    'the value on this device wins',
    { smartQuotes: false },
    { smart_quotes: true },
    {},
    { smart_quotes: false },
  ],
  [
    'the account’s value is adopted if the device has none',
    {},
    { smart_quotes: false },
    { smartQuotes: false },
    {},
  ],
  ['the account gets the default', {}, {}, {}, { smart_quotes: true }],
])('syncs preferences with the account: %s', (_, local, theirs, adopt, push) => {
  // In the last case neither side has a value, so the default is pushed but not adopted.
  const result = planPreferenceSync(local, theirs)
  expect(result.adopt).toEqual(adopt)
  expect(result.push).toMatchObject(push)
})
