import { IS_MAC } from '../../../shared/design/keys.ts'
import { comboLabel } from '../../../shared/shortcuts/combo-label.ts'
import type { KeyCombo } from '../../../shared/shortcuts/combos.ts'
import type { KeyCodeMap } from '../../../shared/shortcuts/keyboard-layouts.ts'

/** The user's keyboard layout; null if all keys are in their standard positions. */
let keyLayout: KeyCodeMap | null = null
export function setKeyLayout(map: KeyCodeMap | null): void {
  keyLayout = map
}

/**
 * Converts the code of a physical key into the code that shortcuts use in the user's keyboard layout. Returns undefined
 * if the key can't be used in shortcuts.
 */
export const toBindingCode = (code: string): string | undefined =>
  keyLayout ? keyLayout.toBinding(code) : code

/**
 * Returns the character that the user's keyboard has on a key; undefined if all keys are in their standard positions.
 */
export const printedCharacter = (code: string): string | undefined => keyLayout?.label(code)

/** Returns a shortcut as text: ⇧⌘K on a Mac, Ctrl+Shift+K elsewhere. */
export const formatShortcut = (combo: KeyCombo, mac = IS_MAC): string =>
  comboLabel(combo, mac, printedCharacter)
