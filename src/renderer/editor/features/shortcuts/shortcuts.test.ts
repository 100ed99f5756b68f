/*
 * Checks the functions behind the shortcuts panel without rendering it: the texts on the key caps,
 * which key presses count as a used shortcut, when a tab is completed and how the keyboard layouts
 * are ordered. The tests pass plain ids, events and times.
 */
import { expect, test } from 'vitest'
import { keyboardLayoutOptions } from './KeyboardLayoutTab.tsx'
import { compactCapsOfCommands } from './key-caps.ts'
import { findNewlyCompletedTab, type ShortcutTab } from './tabs.ts'
import { shortcutIdOfCanvasKey, shortcutIdOfOpacityDigit } from './usage.ts'

/**
 * Joins the caps of each command into one string. A cap with an empty text, such as the globe on a
 * Mac, shows up as its icon name.
 */
const caps = (commands: string[], bindings = {}, mac = false) =>
  compactCapsOfCommands(commands, bindings, mac).map((part) =>
    part.caps.map(({ text, icon }) => text || icon).join(' '),
  )

test('shows the modifiers only once if two commands share them', () => {
  expect(caps(['edit.copy-properties', 'edit.paste-properties'])).toEqual(['Ctrl Alt C', 'V'])
  expect(caps(['object.group', 'object.ungroup'])).toEqual(['Ctrl G', 'Ctrl Shift G'])
  // An empty list leaves the command without a shortcut, so the other one keeps its modifiers.
  expect(caps(['object.group', 'object.ungroup'], { 'object.group': [] })).toEqual(['', 'Ctrl Shift G'])
  expect(caps(['view.next-page'], {}, true)).toEqual(['24.globe ↓'])
})

const held = { metaKey: false, ctrlKey: false, altKey: false, shiftKey: false }
test.each([
  [{ code: 'Escape' }, 1, 'select-none'],
  [{ code: 'Tab', shiftKey: true }, 1, 'select-previous-sibling'],
  [{ code: 'Tab' }, 0, undefined],
  [{ code: 'Backslash', ctrlKey: true }, 1, undefined],
])('%j with %i selected counts as %s', (event, selection, usage) => {
  expect(shortcutIdOfCanvasKey({ ...held, ...event }, { selection, vector: false })).toBe(usage)
})

test('counts shortcuts for an opacity, but not the digits of another value', () => {
  // The digit 0 means 0% when it comes 200 ms after another 0, but 100% when it comes 8000 ms
  // later or first.
  const before = { digit: 0, time: 1000 }
  expect([
    shortcutIdOfOpacityDigit(0, null, 0),
    shortcutIdOfOpacityDigit(0, before, 1200),
    shortcutIdOfOpacityDigit(0, before, 9000),
  ]).toEqual(['opacity-100', 'opacity-0', 'opacity-100'])
  expect([shortcutIdOfOpacityDigit(4, null, 0), shortcutIdOfOpacityDigit(5, before, 1200)]).toEqual([
    undefined,
    undefined,
  ])
})

test('a tab is completed by its last unused shortcut, whose position is returned', () => {
  const row = (id: string) => ({ kind: 'fixed', id, label: '', caps: [] }) as const
  const tab: ShortcutTab = { id: 'a', label: '', columns: [[row('x'), row('y')], [row('z')]] }
  expect(findNewlyCompletedTab(['x'], ['x', 'y'], [tab])).toBeUndefined()
  expect(findNewlyCompletedTab(['x', 'z'], ['x', 'z', 'y'], [tab])).toEqual({ tab, from: 1 })
  // The tab was complete before, and w isn't on it.
  expect(findNewlyCompletedTab(['x', 'y', 'z'], ['x', 'y', 'z', 'w'], [tab])).toBeUndefined()
})

test('lists the detected keyboard layout first, and “Other” last', () => {
  // Options without a value are turned into #, so their places stay visible in the order.
  const ids = (detected?: string) =>
    keyboardLayoutOptions(detected, (text) => text).map((option) =>
      typeof option === 'object' && 'value' in option ? option.value : '#',
    )
  expect(ids('de').slice(0, 4)).toEqual(['#', 'de', '#', 'us'])
  expect([ids()[0], ids().at(-1)]).toEqual(['us', 'generic'])
})
