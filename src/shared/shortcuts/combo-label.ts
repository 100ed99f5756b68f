import { keys } from '../design/keys.ts'
import type { KeyCombo } from './combos.ts'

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

/** The keys as a person reads them on a keyboard that prints `legend` on the key of a place. */
export function comboLabel(
  combo: KeyCombo,
  mac: boolean,
  legend: (code: string) => string | undefined,
): string {
  const held = (['ctrl', 'alt', 'shift', 'mod'] as const).filter((name) => (combo.shown ?? combo)[name])
  return keys([...held, combo.shown?.key ?? keyText(combo, mac, legend(combo.code))], mac)
}

function keyText({ code, mod, ctrl, shift }: KeyCombo, mac: boolean, legend: string | undefined): string {
  if (code === 'Slash' && shift && (ctrl || (mod && !mac))) return '?'
  // "ß" has no capital of one letter
  if (legend) return legend.toUpperCase().length === 1 ? legend.toUpperCase() : legend
  return KEY_LABEL[code] ?? code.replace(/^(Key|Digit)/, '')
}
