/*
 * Checks the translation between a keyboard's own keys and the US key codes that shortcuts are
 * stored with, in both directions, and the labels that result. It also checks how a layout is
 * recognised from the characters its keys type, and how wide the drawn rows are. For detection,
 * `typedCharactersByCode` plays the system's keyboard, so the layout table is the source of both
 * the input and the expected result.
 */
import { expect, test } from 'vitest'
import {
  ANSI_KEY_ROWS,
  detectKeyboardLayout,
  getKeyCodeMap,
  KEYBOARD_LAYOUT_DEFS,
  keyboardRowsToDraw,
  typedCharactersByCode,
  US_LEGENDS,
  US_LIKE_LAYOUTS,
} from './keyboard-layouts.ts'

/**
 * Lists just the keys whose binding has another code, so an empty object means that each key keeps
 * its US code.
 */
const moves = (id: string) =>
  Object.fromEntries(
    [...ANSI_KEY_ROWS.flat(), 'IntlBackslash']
      .map((code) => [code, getKeyCodeMap(id).toBinding(code)])
      .filter(([code, binding]) => code !== binding),
  )

/** The keys that differ from a US keyboard on French keyboards of both Macs and PCs. */
const FRENCH = {
  KeyQ: 'KeyA',
  KeyA: 'KeyQ',
  KeyW: 'KeyZ',
  KeyZ: 'KeyW',
  Semicolon: 'KeyM',
  KeyM: 'Comma',
  Comma: 'Semicolon',
  Digit4: 'Quote',
}

// A key takes the US code of its character. Keys left without one get the unused US codes in row
// order. On "de", Slash types "-" and becomes Minus. The Minus key types "ß", which no US key has,
// so it gets Slash, the one code left.
test.each([
  ['en-gb-pc', {}],
  ['ko', {}],
  ['ja', {}],
  ['de', { KeyY: 'KeyZ', KeyZ: 'KeyY', Minus: 'Slash', Slash: 'Minus' }],
  [
    'fr',
    {
      ...FRENCH,
      Quote: 'Slash',
      Slash: 'Equal',
      Equal: 'Minus',
      Minus: 'Backslash',
      Backslash: 'Backquote',
      Backquote: 'Digit4',
    },
  ],
  [
    'fr-pc',
    {
      ...FRENCH,
      Digit6: 'Minus',
      Minus: 'Digit4',
      Quote: 'Digit6',
    },
  ],
])('%s moves the keys whose characters sit elsewhere', (id, expected) => {
  expect(moves(id)).toEqual(expected)
})

test('maps each key of a layout to a different US key, and back to the same key', () => {
  for (const { id } of KEYBOARD_LAYOUT_DEFS) {
    const map = getKeyCodeMap(id)
    // A Turkish keyboard has two keys that type an "i".
    const typed = [...typedCharactersByCode(id)].filter(
      ([, character]) => !(id.startsWith('tr') && character === 'i'),
    )
    // `toBinding` may return undefined when no US key is left, so such keys are taken out before
    // the comparison.
    const bindings = typed.map(([code]) => [code, map.toBinding(code)] as const)
    const placed = bindings.filter(([, binding]) => binding !== undefined)
    expect(new Set(placed.map(([, binding]) => binding)).size).toBe(placed.length)
    for (const [code, binding] of placed) expect(map.toPhysical(binding!)).toBe(code)
  }
  for (const id of US_LIKE_LAYOUTS)
    for (const [code, legend] of US_LEGENDS) expect(getKeyCodeMap(id).label(code)).toBe(legend)
})

test.each([
  ['tr-q-mac', 'KeyI', 'Quote'],
  ['tr-f', 'KeyR', 'KeyS'],
])('%s has two keys that are an I, and names the one without a dot', (id, dotless, dotted) => {
  // The functions can be taken out of the map because none of them uses `this`.
  const { toBinding, toPhysical, label } = getKeyCodeMap(id)
  expect([toBinding(dotless), toBinding(dotted)]).toEqual(['KeyI', 'KeyI'])
  // Both keys lead to KeyI, but the way back keeps the key that was entered first. The dotless key
  // is in the second row and the dotted one in the third, so the label is "I" and not "İ".
  expect([toPhysical('KeyI'), label('KeyI')]).toEqual([dotless, 'I'])
})

test('labels keys with their printed characters', () => {
  // `label` takes a US code: KeyZ leads to the physical key KeyY, which has "Z" printed on it.
  expect(getKeyCodeMap('de').label('KeyZ')).toBe('Z')
  expect(getKeyCodeMap('de').label('BracketLeft')).toBe('Ü')
  expect(getKeyCodeMap('ko').label('KeyQ')).toBe('Q')
  expect(getKeyCodeMap('de').label('Enter')).toBeUndefined()
  for (const id of ['tr-q-mac', 'tr-f']) {
    expect(getKeyCodeMap(id).toBinding('IntlBackslash')).toBe('IntlBackslash')
    expect(getKeyCodeMap(id).label('IntlBackslash')).toBe('<')
  }
})

test("detects the layout of the system's keyboard by the characters that its keys type", () => {
  expect(detectKeyboardLayout(typedCharactersByCode('us'))).toBeUndefined()
  // This layout differs from "generic" just in Backquote, which detection skips. With equal misses
  // the earlier definition wins, here "generic", which is reported as undefined. For the same
  // reason "fi" gives "sv" below.
  expect(detectKeyboardLayout(typedCharactersByCode('en-gb-mac'))).toBeUndefined()
  expect(detectKeyboardLayout(typedCharactersByCode('fi'))).toBe('sv')
  expect(detectKeyboardLayout(typedCharactersByCode('de'))).toBe('de')
  // Two missing keys are still tolerated. The third exceeds the limit, and the fallback fails too,
  // because it needs all letters from a to z in place.
  const lacking = typedCharactersByCode('de')
  for (const code of ['KeyA', 'KeyB']) lacking.delete(code)
  expect(detectKeyboardLayout(lacking)).toBe('de')
  lacking.delete('KeyC')
  expect(detectKeyboardLayout(lacking)).toBeUndefined()
  expect(detectKeyboardLayout(typedCharactersByCode('fr-pc'))).toBe('fr-pc')
  // Equal letters are enough to detect a layout, even if all other characters differ.
  const withOthers = (id: string) =>
    new Map([...typedCharactersByCode(id)].map(([code, key]) => [code, /[a-z]/.test(key) ? key : 'ě']))
  expect(detectKeyboardLayout(withOthers('de'))).toBe('de')
  expect(detectKeyboardLayout(withOthers('us'))).toBeUndefined()
})

test.each(['us', 'tr-f'])('draws the rows of %s equally long', (id) => {
  const gap = 5
  // The sum starts at `-gap` because a row has one gap fewer than it has keys.
  const rows = keyboardRowsToDraw(id).map((row) => row.reduce((sum, { width }) => sum + width + gap, -gap))
  // On "us", the first four rows are 458 pixels long and the one with the space bar 463, so the
  // difference is 5.
  expect(Math.max(...rows) - Math.min(...rows)).toBeLessThan(6)
})
