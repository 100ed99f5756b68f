import { IS_MAC } from '../design/keys.ts'
import type { KeyCombo as PlainCombo } from './calls.ts'
import { IDENTITY_LAYOUTS, layoutMap, typedCharacters } from './layouts.ts'
import { TABLE, type TableContext, type TableKeys, tableBindings } from './table.ts'

/** A shortcut by the place its key has on a US keyboard, whatever the user's keyboard prints there. */
export interface KeyCombo extends PlainCombo {
  /** Edit modes in which it is off. */
  except?: string[]
  /** What menus show in its place. */
  shown?: { key: string } & Omit<PlainCombo, 'code'>
}

const FLAGS = ['mod', 'ctrl', 'alt', 'shift'] as const

export const sameCombo = (a: PlainCombo, b: PlainCombo): boolean =>
  a.code === b.code && FLAGS.every((flag) => !a[flag] === !b[flag])

/** As the settings keep it. */
export function plain(combo: PlainCombo): PlainCombo {
  const kept: PlainCombo = { code: combo.code }
  for (const flag of FLAGS) if (combo[flag]) kept[flag] = true
  return kept
}

// ---------------------------------------------------------------- from the table of defaults

const NAMED_KEYS: ReadonlyMap<string, string> = new Map(
  ['Enter', 'Escape', 'Tab', 'Backspace', 'Delete', 'Space', 'PageUp', 'PageDown', 'Home', 'End']
    .map((name): [string, string] => [name, name])
    .concat(['Up', 'Down', 'Left', 'Right'].map((name) => [name, `Arrow${name}`])),
)

/** Where characters other than letters and digits sit on a US keyboard. */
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
/** Layouts whose signs sit where they do on a US keyboard. */
const US_PLACES = [...IDENTITY_LAYOUTS, 'en-gb-mac', 'en-gb-pc', 'ko', 'ja']

interface Place {
  code: string
  shift?: true
}
/** No usual shortcut uses these signs, so others may have their keys. */
const SPARE_SIGNS = [';', '`']
const signs = new Map<string, ReadonlyMap<string, Place>>()

/**
 * Where signs sit on a layout. One that the keyboard types only with a modifier keeps its place from a US keyboard,
 * unless another sign sits there now: a German keyboard has "+" where "]" would be. A Turkish one has no key at all for
 * one of the places, since two of its keys are an I.
 */
function signPlaces(layout: string): ReadonlyMap<string, Place> {
  const known = signs.get(layout)
  if (known) return known
  const places = new Map<string, Place>()
  const { toBinding, toPhysical } = layoutMap(layout)
  for (const [code, character] of typedCharacters(layout)) {
    if (US_KEYS.has(character) && !places.has(character))
      places.set(character, { code: toBinding(code) ?? code })
  }
  const hasKey = (code: string) => toBinding(toPhysical(code)) === code
  const taken = new Set([...places.values()].map(({ code }) => code))
  const homeless: string[] = []
  for (const [sign, place] of US_KEYS) {
    if (places.has(sign) || SPARE_SIGNS.includes(sign)) continue
    if (hasKey(place.code) && (place.shift || !taken.has(place.code))) places.set(sign, place)
    else homeless.push(sign)
    if (!place.shift) taken.add(place.code)
  }
  const free = SPARE_SIGNS.map((sign) => US_KEYS.get(sign) as Place).filter(({ code }) => !taken.has(code))
  for (const sign of homeless) {
    const place = free.shift()
    if (place) places.set(sign, place)
  }
  signs.set(layout, places)
  return places
}

function tableKeyOf(key: string, layout: string): Place | undefined {
  const named = NAMED_KEYS.get(key)
  if (named) return { code: named }
  if (/^Num \d$/.test(key)) return { code: `Numpad${key.slice(4)}` }
  if (/^[A-Za-z]$/.test(key)) return { code: `Key${key.toUpperCase()}` }
  if (/^\d$/.test(key)) return { code: `Digit${key}` }
  return US_PLACES.includes(layout) ? US_KEYS.get(key) : signPlaces(layout).get(key)
}

function comboOf(keys: TableKeys, layout: string, mac: boolean): KeyCombo | undefined {
  if (keys.meta && !mac) return undefined
  const place = tableKeyOf(keys.key, layout)
  if (!place) return undefined
  const combo: KeyCombo = { code: place.code }
  if (mac ? keys.meta : keys.control) combo.mod = true
  if (mac && keys.control) combo.ctrl = true
  if (keys.alt) combo.alt = true
  if (keys.shift || place.shift) combo.shift = true
  return combo
}

/** Commands whose keys the table lists under another name. */
const VUZIR_ACTION: ReadonlyMap<string, string> = new Map([
  ['edit.undo', 'undo'],
  ['edit.redo', 'redo'],
  ['tool.image', 'place'],
])
/** Modes of the table that the editor's keys know. */
const KEPT_MODES = ['VECTOR']

/** A command's default shortcuts; nothing when the table has none for it. */
export function vuzirKeys(id: string, context: Omit<TableContext, 'flags'>): KeyCombo[] | undefined {
  const { layout, mac, editor } = context
  const action = VUZIR_ACTION.get(id) ?? id
  if (!Object.hasOwn(TABLE, action)) return undefined
  const combos: KeyCombo[] = []
  for (const binding of tableBindings(action, { ...context, flags: [] })) {
    const { only, except, display } = binding
    if (only.length > 0 && !(editor === 'dev_handoff' && only.includes('DEV_HANDOFF'))) continue
    const combo = comboOf(binding, layout, mac)
    if (!combo || combos.some((other) => sameCombo(other, combo))) continue
    if (display) {
      const { code: _, ...held } = comboOf({ ...display, key: 'A' }, layout, mac) ?? { code: '' }
      combo.shown = { key: display.key, ...held }
    }
    const off = except.filter((mode) => KEPT_MODES.includes(mode))
    if (off.length > 0) combo.except = off
    combos.push(combo)
  }
  return combos
}

// ---------------------------------------------------------------- from the keyboard

interface Press {
  code: string
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
}

/** The shortcut that a key press makes; nothing for a modifier alone. */
export function comboOfPress(event: Press, code = event.code, mac = IS_MAC): KeyCombo | undefined {
  if (!code || /^(Meta|Control|Alt|Shift|CapsLock|Fn|OS)(Left|Right)?$/.test(code)) return undefined
  const combo: KeyCombo = { code }
  if (mac ? event.metaKey : event.ctrlKey) combo.mod = true
  if (mac && event.ctrlKey) combo.ctrl = true
  if (event.altKey) combo.alt = true
  if (event.shiftKey) combo.shift = true
  return combo
}
