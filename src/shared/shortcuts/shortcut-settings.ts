/*
 * Turns unknown data into shortcut settings that the rest of the program can use without further
 * checks of their shape. Objects are rebuilt field by field instead of being copied, so unexpected
 * fields don't get through.
 */
import type { KeyCombo, ShortcutSettings } from './calls.ts'
import { KEYBOARD_LAYOUT_DEFS } from './keyboard-layouts.ts'

/** The keyboard layouts that users can choose from. */
export const KEYBOARD_LAYOUTS: readonly string[] = KEYBOARD_LAYOUT_DEFS.map(({ id }) => id)
const isKeyboardLayout = (value: unknown): value is string => KEYBOARD_LAYOUTS.includes(value as string)

function parseKeyCombo(value: unknown): KeyCombo | null {
  const given = value as Record<string, unknown> | null
  if (typeof given !== 'object' || given === null || typeof given.code !== 'string') return null
  // Limits codes to letters and digits, as in "KeyA" or "Digit1".
  if (!/^[A-Za-z0-9]{1,40}$/.test(given.code)) return null
  const combo: KeyCombo = { code: given.code }
  for (const flag of ['mod', 'ctrl', 'alt', 'shift'] as const) if (given[flag] === true) combo[flag] = true
  return combo
}

/**
 * Reads shortcut settings from a file or a page, where they may be invalid. Drops invalid entries and limits the number
 * of entries.
 */
export function sanitizeShortcutSettings(value: unknown): ShortcutSettings {
  const given = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const bindings: Record<string, KeyCombo[]> = {}
  if (typeof given.bindings === 'object' && given.bindings !== null) {
    for (const [id, combos] of Object.entries(given.bindings).slice(0, 1000)) {
      // Assigning to `__proto__` would replace the object's prototype instead of adding an entry.
      // An empty list is kept, unlike a value that isn't a list.
      if (id.length > 100 || id === '__proto__' || !Array.isArray(combos)) continue
      bindings[id] = combos
        .slice(0, 8)
        .map(parseKeyCombo)
        .filter((combo) => combo !== null)
    }
  }
  const used = Array.isArray(given.used)
    ? given.used.filter((id): id is string => typeof id === 'string' && id.length <= 100)
    : []
  const layout = isKeyboardLayout(given.layout) ? given.layout : 'generic'
  // Duplicates are removed before the limit is applied, so they don't use up places. A layout
  // other than "generic" counts as picked, even if `layoutPicked` is absent.
  return {
    bindings,
    used: [...new Set(used)].slice(0, 2000),
    layout,
    layoutPicked: given.layoutPicked === true || layout !== 'generic',
  }
}
