import { IS_MAC } from '../design/keys.ts'
import type { KeyCombo as PlainCombo } from './calls.ts'
import { getKeyCodeMap, typedCharactersByCode, US_LIKE_LAYOUTS } from './keyboard-layouts.ts'
import { activeTableShortcuts, SHORTCUT_TABLE, type TableContext, type TableKeys } from './shortcut-table.ts'

/**
 * A shortcut. Its key code refers to a US keyboard: "KeyZ" is the key labelled Z, wherever that key is on the user's
 * keyboard.
 */
export interface KeyCombo extends PlainCombo {
  /** Edit modes in which the shortcut is disabled. */
  except?: string[]
  /** The keys that menus show, if they differ from the keys to press. */
  shown?: { key: string } & Omit<PlainCombo, 'code'>
}

const FLAGS = ['mod', 'ctrl', 'alt', 'shift'] as const

export const isSameCombo = (a: PlainCombo, b: PlainCombo): boolean =>
  a.code === b.code && FLAGS.every((flag) => !a[flag] === !b[flag])

/** Returns a copy of a shortcut that contains only the fields to store in the settings. */
export function keepStoredFields(combo: PlainCombo): PlainCombo {
  const kept: PlainCombo = { code: combo.code }
  for (const flag of FLAGS) if (combo[flag]) kept[flag] = true
  return kept
}

// ---------------------------------------------------------------- default shortcuts

const NAMED_KEYS: ReadonlyMap<string, string> = new Map(
  ['Enter', 'Escape', 'Tab', 'Backspace', 'Delete', 'Space', 'PageUp', 'PageDown', 'Home', 'End']
    .map((name): [string, string] => [name, name])
    .concat(['Up', 'Down', 'Left', 'Right'].map((name) => [name, `Arrow${name}`])),
)

/** The keys that type punctuation characters on a US keyboard. */
const US_KEYS: ReadonlyMap<string, { code: string; shift?: true }> = new Map([
  ['`', { code: 'Backquote' }],
  ['-', { code: 'Minus' }],
  ['=', { code: 'Equal' }],
  ['+', { code: 'Equal', shift: true }],
  ['[', { code: 'BracketLeft' }],
  [']', { code: 'BracketRight' }],
  ['\\', { code: 'Backslash' }],
  [';', { code: 'Semicolon' }],
  ["'", { code: 'Quote' }],
  [',', { code: 'Comma' }],
  ['.', { code: 'Period' }],
  ['/', { code: 'Slash' }],
  ['?', { code: 'Slash', shift: true }],
])
/** Keyboard layouts that have punctuation characters on the same keys as a US keyboard. */
const LAYOUTS_WITH_US_PUNCTUATION = [...US_LIKE_LAYOUTS, 'en-gb-mac', 'en-gb-pc', 'ko', 'ja']

interface KeyPosition {
  code: string
  shift?: true
}
/**
 * Characters that no default shortcut uses. If a layout has no key for another character, that character can take over
 * one of their keys.
 */
const CHARACTERS_WITH_SPARE_KEYS = [';', '`']
const signs = new Map<string, ReadonlyMap<string, KeyPosition>>()

/**
 * Returns the key for each punctuation character of a layout.
 * - A character that can only be typed with a modifier keeps its key from a US keyboard.
 * - If that key types another character on this layout, a spare key is used instead. For example, a German keyboard has
 *   "+" where a US keyboard has "]".
 * - On a Turkish keyboard, one key is missing because two of its keys type an I.
 */
function punctuationKeyPositions(layout: string): ReadonlyMap<string, KeyPosition> {
  const known = signs.get(layout)
  if (known) return known
  const places = new Map<string, KeyPosition>()
  const { toBinding, toPhysical } = getKeyCodeMap(layout)
  for (const [code, character] of typedCharactersByCode(layout)) {
    if (US_KEYS.has(character) && !places.has(character))
      places.set(character, { code: toBinding(code) ?? code })
  }
  const hasKey = (code: string) => toBinding(toPhysical(code)) === code
  const taken = new Set([...places.values()].map(({ code }) => code))
  const homeless: string[] = []
  for (const [sign, place] of US_KEYS) {
    if (places.has(sign) || CHARACTERS_WITH_SPARE_KEYS.includes(sign)) continue
    if (hasKey(place.code) && (place.shift || !taken.has(place.code))) places.set(sign, place)
    else homeless.push(sign)
    if (!place.shift) taken.add(place.code)
  }
  const free = CHARACTERS_WITH_SPARE_KEYS.map((sign) => US_KEYS.get(sign) as KeyPosition).filter(
    ({ code }) => !taken.has(code),
  )
  for (const sign of homeless) {
    const place = free.shift()
    if (place) places.set(sign, place)
  }
  signs.set(layout, places)
  return places
}

function findKeyPosition(keyName: string, layout: string): KeyPosition | undefined {
  const named = NAMED_KEYS.get(keyName)
  if (named) return { code: named }
  if (/^Num \d$/.test(keyName)) return { code: `Numpad${keyName.slice(4)}` }
  if (/^[A-Za-z]$/.test(keyName)) return { code: `Key${keyName.toUpperCase()}` }
  if (/^\d$/.test(keyName)) return { code: `Digit${keyName}` }
  return LAYOUTS_WITH_US_PUNCTUATION.includes(layout)
    ? US_KEYS.get(keyName)
    : punctuationKeyPositions(layout).get(keyName)
}

function comboOfTableKeys(keys: TableKeys, layout: string, isMac: boolean): KeyCombo | undefined {
  if (keys.meta && !isMac) return undefined
  const place = findKeyPosition(keys.key, layout)
  if (!place) return undefined
  const combo: KeyCombo = { code: place.code }
  if (isMac ? keys.meta : keys.control) combo.mod = true
  if (isMac && keys.control) combo.ctrl = true
  if (keys.alt) combo.alt = true
  if (keys.shift || place.shift) combo.shift = true
  return combo
}

/** Names of commands in the table of default shortcuts, for commands whose id is different. */
const TABLE_ACTIONS: ReadonlyMap<string, string> = new Map([
  ['edit.undo', 'undo'],
  ['edit.redo', 'redo'],
  ['tool.image', 'place'],
])
/** The edit modes that the editor has. Conditions in the shortcut table for any other mode are ignored. */
const SUPPORTED_MODES = ['VECTOR']

/** Returns a command's default shortcuts, or undefined if the table doesn't list the command. */
export function defaultCombosOf(
  commandId: string,
  context: Omit<TableContext, 'flags'>,
): KeyCombo[] | undefined {
  const { layout, mac, editor } = context
  const action = TABLE_ACTIONS.get(commandId) ?? commandId
  if (!Object.hasOwn(SHORTCUT_TABLE, action)) return undefined
  const combos: KeyCombo[] = []
  for (const binding of activeTableShortcuts(action, { ...context, flags: [] })) {
    const { only, except, display } = binding
    if (only.length > 0 && !(editor === 'dev_handoff' && only.includes('DEV_HANDOFF'))) continue
    const combo = comboOfTableKeys(binding, layout, mac)
    if (!combo || combos.some((other) => isSameCombo(other, combo))) continue
    if (display) {
      const { code: _, ...held } = comboOfTableKeys({ ...display, key: 'A' }, layout, mac) ?? { code: '' }
      combo.shown = { key: display.key, ...held }
    }
    const off = except.filter((mode) => SUPPORTED_MODES.includes(mode))
    if (off.length > 0) combo.except = off
    combos.push(combo)
  }
  return combos
}

// ---------------------------------------------------------------- key presses

interface KeyPress {
  code: string
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
}

/** Returns the shortcut for a key press, or undefined if only a modifier key was pressed. */
export function comboOfKeyPress(event: KeyPress, code = event.code, isMac = IS_MAC): KeyCombo | undefined {
  if (!code || /^(Meta|Control|Alt|Shift|CapsLock|Fn|OS)(Left|Right)?$/.test(code)) return undefined
  const combo: KeyCombo = { code }
  if (isMac ? event.metaKey : event.ctrlKey) combo.mod = true
  if (isMac && event.ctrlKey) combo.ctrl = true
  if (event.altKey) combo.alt = true
  if (event.shiftKey) combo.shift = true
  return combo
}
