import { formatShortcut } from '../design/keys.ts'
import type { KeyCombo } from './combos.ts'

/** Labels of keys by key code, for keys whose printed character isn't known. */
export const KEY_LABELS: Readonly<Record<string, string>> = {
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

/**
 * Formats a shortcut as text, such as "Ctrl+Z". `printedCharacterOf` returns the character that is printed on a key of
 * the user's keyboard.
 */
export function comboLabel(
  combo: KeyCombo,
  isMac: boolean,
  printedCharacterOf: (code: string) => string | undefined,
): string {
  const held = (['ctrl', 'alt', 'shift', 'mod'] as const).filter((name) => (combo.shown ?? combo)[name])
  return formatShortcut(
    [...held, combo.shown?.key ?? keyLabelOf(combo, isMac, printedCharacterOf(combo.code))],
    isMac,
  )
}

function keyLabelOf(
  { code, mod, ctrl, shift }: KeyCombo,
  isMac: boolean,
  printedCharacter: string | undefined,
): string {
  if (code === 'Slash' && shift && (ctrl || (mod && !isMac))) return '?'
  // The capital of "ß" has two letters. Such characters are shown in lower case.
  if (printedCharacter)
    return printedCharacter.toUpperCase().length === 1 ? printedCharacter.toUpperCase() : printedCharacter
  return KEY_LABELS[code] ?? code.replace(/^(Key|Digit)/, '')
}
