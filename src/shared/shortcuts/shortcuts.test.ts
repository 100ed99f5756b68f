/*
 * Checks the path of a shortcut from the default table to the key press that triggers it: parsing,
 * the choice by system and layout, conversion to and from menu accelerators, and matching of
 * keyboard events. Two tests go through all keyboard layouts, so a new layout or default shortcut
 * can make them fail without any change to the code. The remaining tests cover the cleaning of
 * stored settings and the notation in menus.
 */
import { expect, test } from 'vitest'
import { acceleratorLabel, findPressedAccelerator } from '../accelerator.ts'
import { acceleratorToCombo, comboToAccelerator } from './accelerators.ts'
import { defaultCombosOf, keepStoredFields } from './combos.ts'
import { DEFAULT_SHORTCUTS } from './default-shortcuts.ts'
import { getKeyCodeMap, KEYBOARD_LAYOUT_DEFS, typedCharactersByCode } from './keyboard-layouts.ts'
import { sanitizeShortcutSettings } from './shortcut-settings.ts'
import { parseTableKeys } from './shortcut-table.ts'

/**
 * Tests that go through the layouts spread this object and then set their own `layout`.
 */
const context = (mac: boolean) => ({
  mac,
  desktop: true,
  editor: 'design',
  layout: 'us_qwerty',
  numbersForOpacity: true,
  oldOutlineShortcuts: false,
  flags: [],
})

test.each([
  ['Shift++', { key: '+', shift: true }],
  ['+', { key: '+' }],
  ['Meta+Shift+Z', { key: 'Z', meta: true, shift: true }],
])('reads the keys of %s', (text, keys) => {
  expect(parseTableKeys(text)).toEqual(keys)
})

test('default shortcuts depend on the system', () => {
  // Compares the first combo of a command, so the order in the table matters: outside the Mac,
  // redo lists Control+Y before Control+Shift+Z.
  const first = (id: string, mac: boolean) => comboToAccelerator(defaultCombosOf(id, context(mac))![0]!)
  expect([first('edit.redo', true), first('edit.redo', false), first('edit.undo', false)]).toEqual([
    'Shift+CmdOrCtrl+Z',
    'CmdOrCtrl+Y',
    'CmdOrCtrl+Z',
  ])
  // Objects inherit a property named "constructor", which must not be taken for a command.
  expect(defaultCombosOf('constructor', context(true))).toBeUndefined()
})

test('no two commands have the same default shortcut, with one exception that asks the user', () => {
  for (const mac of [true, false]) {
    for (const { id: layout } of KEYBOARD_LAYOUT_DEFS) {
      const owner = new Map<string, string>()
      for (const id of [...Object.keys(DEFAULT_SHORTCUTS), 'edit.undo', 'edit.redo', 'tool.image']) {
        // An id without default combos makes this loop throw, so it fails the test as well.
        for (const combo of defaultCombosOf(id, { ...context(mac), layout })!) {
          const key = JSON.stringify(keepStoredFields(combo))
          const other = owner.get(key)
          // For a new combo, `other` is undefined and the text ends in "undefined". Otherwise it
          // ends in the id of the earlier owner, so the failure message names the layout, the keys
          // and the command. A command that lists the same combo twice fails too.
          if (`${other} ${id}` !== 'text.create-link tool.actions')
            expect(`${layout} ${key} ${other}`).toMatch(/undefined$/)
          owner.set(key, id)
        }
      }
    }
  }
})

test.each(KEYBOARD_LAYOUT_DEFS.map(({ id }) => id))(
  '%s has a key for each character of the default shortcuts',
  (layout) => {
    // The US codes that can be reached from this layout's keys. A shortcut with any other
    // punctuation code couldn't be pressed.
    const places = [...typedCharactersByCode(layout).keys()].map((code) =>
      getKeyCodeMap(layout).toBinding(code),
    )
    const signs = Object.keys(DEFAULT_SHORTCUTS)
      .flatMap((id) => defaultCombosOf(id, { ...context(false), layout })!.map(({ code }) => code))
      .filter((code) =>
        /^(Backquote|Backslash|Bracket|Comma|Equal|Intl|Minus|Period|Quote|Semicolon|Slash)/.test(code),
      )
    // Comparing with an empty list makes a failure show the missing codes.
    expect(signs.filter((code) => !places.includes(code))).toEqual([])
  },
)

test('punctuation in shortcuts uses the key with that character on every layout', () => {
  const keyOf = (id: string, layout: string) => defaultCombosOf(id, { ...context(false), layout })![0]!.code
  // A German keyboard has a key for "-". It has none for "[", which stays next to P.
  expect([keyOf('view.zoom-out', 'de'), keyOf('object.send-to-back', 'de')]).toEqual(['Minus', 'BracketLeft'])
})

test.each([
  ['CmdOrCtrl+Shift+T', { code: 'KeyT', mod: true, shift: true }],
  ['Ctrl+Tab', { code: 'Tab', mod: true }],
  ['CmdOrCtrl+Alt+Plus', { code: 'Equal', mod: true, alt: true }],
])('reads the menu key %s', (accelerator, combo) => {
  // With `false`, "Ctrl" is read as `mod`, like "CmdOrCtrl", and "Plus" stands for the key Equal.
  expect(acceleratorToCombo(accelerator, false)).toEqual(combo)
})

test.each([
  [{ code: 'KeyK', mod: true, shift: true }, 'Shift+CmdOrCtrl+K'],
  [{ code: 'Numpad3', ctrl: true }, 'Ctrl+num3'],
  [{ code: 'IntlRo', mod: true }, undefined],
] as const)('names the combo %j', (combo, accelerator) => {
  // The comparison is by exact text, so Shift has to come before CmdOrCtrl. A key that
  // accelerators can't name gives undefined.
  expect(comboToAccelerator(combo)).toBe(accelerator)
})

test('sanitizes settings from pages and files', () => {
  // Ten combos exceed the limit of eight, and each has a field that must disappear.
  const many = Array.from({ length: 10 }, () => ({ code: 'KeyA', mod: true, evil: 1 }))
  const clean = sanitizeShortcutSettings({
    bindings: { a: many, b: [], c: 'x', ['d'.repeat(101)]: [] },
    used: ['x', 'x', 'y'.repeat(101), 3],
    layout: 'tr-f',
  })
  expect(clean.bindings.a).toEqual(Array(8).fill({ code: 'KeyA', mod: true }))
  // "b" stays with its empty list. "c" isn't a list, and the id of 101 characters is one too long.
  // `layoutPicked` wasn't given, but follows from the layout "tr-f".
  expect({ ...clean, bindings: Object.keys(clean.bindings) }).toEqual({
    bindings: ['a', 'b'],
    used: ['x'],
    layout: 'tr-f',
    layoutPicked: true,
  })
})

/**
 * `held` has one letter for each modifier held down: c for Ctrl, m for Meta, s for Shift and a for
 * Alt.
 */
const press = (key: string, code: string, held = '') => ({
  key,
  code,
  ctrlKey: held.includes('c'),
  metaKey: held.includes('m'),
  shiftKey: held.includes('s'),
  altKey: held.includes('a'),
})

// An additional Shift prevents a match for W, but not for Plus, since many keyboards need Shift to
// type "+". A digit also matches by its key code when the key types another character, as with "&"
// on Digit1.
test.each([
  ['CmdOrCtrl+W', press('w', 'KeyW', 'c'), true],
  ['CmdOrCtrl+W', press('W', 'KeyW', 'cs'), false],
  // The Cyrillic letter on the key that is labelled W on a US keyboard.
  ['CmdOrCtrl+W', press('ц', 'KeyW', 'c'), true],
  // On a German keyboard, the key labelled Z has the code "KeyY".
  ['CmdOrCtrl+Z', press('z', 'KeyY', 'c'), true],
  ['CmdOrCtrl+1', press('&', 'Digit1', 'c'), true],
  ['CmdOrCtrl+Plus', press('+', 'Equal', 'cs'), true],
  ['Ctrl+Shift+Tab', press('Tab', 'Tab', 'cs'), true],
])('%s is pressed by %j: %s', (accelerator, key, is) => {
  expect(findPressedAccelerator([accelerator], key, false)).toBe(is ? accelerator : null)
})

test('matches punctuation by the typed character, not by the position of the key', () => {
  const keys = ['CmdOrCtrl+/', 'CmdOrCtrl+]', 'CmdOrCtrl+-', 'CmdOrCtrl+Plus']
  // The code Slash would fit the first accelerator in the list, but the typed "-" decides. In the
  // same way, "+" on BracketRight must not match "]".
  expect(findPressedAccelerator(keys, press('-', 'Slash', 'c'), false)).toBe('CmdOrCtrl+-')
  expect(findPressedAccelerator(keys, press('+', 'BracketRight', 'c'), false)).toBe('CmdOrCtrl+Plus')
  // "=" counts as Plus, so the shortcut also works without Shift on a keyboard that has both
  // characters on one key.
  expect(findPressedAccelerator(keys, press('=', 'Equal', 'c'), false)).toBe('CmdOrCtrl+Plus')
})

test('menus show shortcuts in the notation of the system', () => {
  expect(acceleratorLabel('CmdOrCtrl+Shift+R', false)).toBe('Ctrl+Shift+R')
  expect(acceleratorLabel('CmdOrCtrl+Shift+R', true)).toBe('⇧⌘R')
  // With Shift, the label shows the character that Shift produces on a US keyboard, "?" instead of
  // "/", and still names Shift.
  expect(acceleratorLabel('Ctrl+Shift+/', false)).toBe('Ctrl+Shift+?')
})
