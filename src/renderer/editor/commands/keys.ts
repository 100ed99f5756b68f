import { IS_MAC, keys } from '../../../shared/design/keys.ts'
import type { KeyCombo } from '../../../shared/shortcuts/combos.ts'
import type { LayoutMap } from '../../../shared/shortcuts/layouts.ts'

/** Names of keys that print no legend. */
export const KEY_LABEL: Readonly<Record<string, string>> = {
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  Enter: 'enter',
  NumpadEnter: 'enter',
  Escape: 'escape',
  Tab: 'tab',
  Backspace: 'backspace',
  Delete: 'delete',
  PageUp: 'pageup',
  PageDown: 'pagedown',
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
}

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
export function comboText(combo: KeyCombo, mac = IS_MAC): string {
  const held = (['ctrl', 'alt', 'shift', 'mod'] as const).filter((name) => (combo.shown ?? combo)[name])
  return keys([...held, combo.shown?.key ?? keyText(combo)], mac)
}

function keyText({ code, mod, ctrl, shift }: KeyCombo): string {
  if (code === 'Slash' && shift && (ctrl || (mod && !IS_MAC))) return '?'
  const legend = keyLegend(code)
  // "ß" has no capital of one letter
  if (legend) return legend.toUpperCase().length === 1 ? legend.toUpperCase() : legend
  return KEY_LABEL[code] ?? code.replace(/^(Key|Digit)/, '')
}
