/*
 * Checks which key presses count as browser shortcuts and which stay with the page, using plain
 * objects built from strings instead of real keyboard events. The last test runs the function from
 * its source text.
 */
import { expect, test } from 'vitest'
import { isBrowserShortcut } from './browser-keys.ts'

/**
 * The last part is the key and the others are held: "AltGraph+Ctrl+Alt+q" gives key "q", with
 * AltGraph visible only through `getModifierState`.
 */
const press = (keys: string, code = '') => {
  const held = keys.split('+')
  const key = held.pop()!
  const has = (name: string) => held.includes(name)
  return {
    key,
    code,
    ctrlKey: has('Ctrl'),
    metaKey: has('Meta'),
    shiftKey: has('Shift'),
    altKey: has('Alt'),
    getModifierState: has,
  }
}

test.each([
  'BrowserRefresh',
  'BrowserBack',
  'F5',
  'Alt+ArrowLeft',
  'Ctrl+r',
  'Ctrl+p',
  'Shift+Escape',
  'Ctrl+Shift+Delete',
  'Meta+Shift+Backspace',
  'Ctrl+Shift+C',
  'Alt+Shift+P',
])('%s is a key of the browser', (keys) => {
  expect(isBrowserShortcut(press(keys))).toBe(true)
})

test.each([
  ['Escape'],
  ['Shift+Delete'],
  ['Delete'],
  ['a'],
  ['Shift+P'],
  ['Ctrl+c'],
  ['Ctrl+Shift+Z'],
  ['Ctrl+Shift+V'],
  ['Ctrl+Shift+ArrowLeft'],
  ['Ctrl+Shift+Backspace'],
  ['AltGraph+Ctrl+Alt+q'],
  ['Alt+1'],
  // Ctrl+C on a Russian keyboard
  ['Ctrl+с', 'KeyC'],
])('%s is left to the page', (keys, code?: string) => {
  expect(isBrowserShortcut(press(keys, code))).toBe(false)
})

test('works as source code that is inserted into other pages', () => {
  // `new Function` sees only globals, so a helper or import used on these paths would throw here.
  const copy = new Function(`return ${isBrowserShortcut}`)() as typeof isBrowserShortcut
  expect([copy(press('BrowserRefresh')), copy(press('Ctrl+c'))]).toEqual([true, false])
})
