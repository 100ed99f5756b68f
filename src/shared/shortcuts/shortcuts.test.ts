import { expect, test } from 'vitest'
import { acceleratorLabel, pressed } from '../accelerator.ts'
import { comboToAccelerator, tableAccelerator } from './accelerators.ts'
import { sanitizeShortcutSettings } from './settings.ts'
import { parseTableKeys, tableBindings } from './table.ts'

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

test('the table gives each system its own menu keys', () => {
  const first = (action: string, mac: boolean) =>
    tableAccelerator(tableBindings(action, context(mac))[0]!, mac)
  expect([first('redo', true), first('redo', false), first('undo', false)]).toEqual([
    'Shift+Cmd+Z',
    'Ctrl+Y',
    'Ctrl+Z',
  ])
  expect(tableBindings('constructor', context(true))).toEqual([])
})

test.each([
  [{ code: 'KeyK', mod: true, shift: true }, 'Shift+CmdOrCtrl+K'],
  [{ code: 'Numpad3', ctrl: true }, 'Ctrl+num3'],
  [{ code: 'IntlRo', mod: true }, undefined],
] as const)('names the combo %j', (combo, accelerator) => {
  expect(comboToAccelerator(combo)).toBe(accelerator)
})

test('cleans what pages and files hold', () => {
  const many = Array.from({ length: 10 }, () => ({ code: 'KeyA', mod: true, evil: 1 }))
  const clean = sanitizeShortcutSettings({
    bindings: { a: many, b: [], c: 'x', ['d'.repeat(101)]: [] },
    used: ['x', 'x', 'y'.repeat(101), 3],
    layout: 'tr-f',
  })
  expect(clean.bindings.a).toEqual(Array(8).fill({ code: 'KeyA', mod: true }))
  expect({ ...clean, bindings: Object.keys(clean.bindings) }).toEqual({
    bindings: ['a', 'b'],
    used: ['x'],
    layout: 'tr-f',
    layoutPicked: true,
  })
})

const press = (key: string, code: string, held = '') => ({
  key,
  code,
  ctrlKey: held.includes('c'),
  metaKey: held.includes('m'),
  shiftKey: held.includes('s'),
  altKey: held.includes('a'),
})

test.each([
  ['CmdOrCtrl+W', press('w', 'KeyW', 'c'), true],
  ['CmdOrCtrl+W', press('W', 'KeyW', 'cs'), false],
  // the Cyrillic key in the place of W
  ['CmdOrCtrl+W', press('ц', 'KeyW', 'c'), true],
  // on another layout Z lies where Y is
  ['CmdOrCtrl+Z', press('z', 'KeyY', 'c'), true],
  ['CmdOrCtrl+1', press('&', 'Digit1', 'c'), true],
  ['CmdOrCtrl+Plus', press('+', 'Equal', 'cs'), true],
  ['Ctrl+Shift+Tab', press('Tab', 'Tab', 'cs'), true],
])('%s is pressed by %j: %s', (accelerator, key, is) => {
  expect(pressed([accelerator], key, false)).toBe(is ? accelerator : null)
})

test('menus show keys as the system writes them', () => {
  expect(acceleratorLabel('CmdOrCtrl+Shift+R', false)).toBe('Ctrl+Shift+R')
  expect(acceleratorLabel('CmdOrCtrl+Shift+R', true)).toBe('⇧⌘R')
})
