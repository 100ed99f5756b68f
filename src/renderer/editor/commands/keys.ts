import { IS_MAC } from '../../../shared/design/keys.ts'
import { comboLabel } from '../../../shared/shortcuts/combo-label.ts'
import type { KeyCombo } from '../../../shared/shortcuts/combos.ts'
import type { LayoutMap } from '../../../shared/shortcuts/layouts.ts'

/** The keyboard layout in force; none where every key is in its place. */
let keyLayout: LayoutMap | null = null
export function setKeyLayout(map: LayoutMap | null): void {
  keyLayout = map
}

/** The place that shortcuts know a key by; none for a key that can't have one. */
export const bindingCode = (code: string): string | undefined =>
  keyLayout ? keyLayout.toBinding(code) : code

/** What the user's keyboard prints on the key of a place; none where every key is in its place. */
export const keyLegend = (code: string): string | undefined => keyLayout?.label(code)

/** The keys as a person reads them: ⇧⌘K on a Mac, Ctrl+Shift+K elsewhere. */
export const comboText = (combo: KeyCombo, mac = IS_MAC): string => comboLabel(combo, mac, keyLegend)
