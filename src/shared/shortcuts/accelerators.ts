import type { KeyCombo } from './calls.ts'

const NAMED_CODES: Record<string, string> = {
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  Enter: 'Return',
  Escape: 'Esc',
  Minus: '-',
  Equal: 'Plus',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backslash: '\\',
  BracketLeft: '[',
  BracketRight: ']',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
}
/** Matches key codes that menus use unchanged as the name of the key. */
const CODE = /^(F\d{1,2}|Space|Tab|Backspace|Delete|Insert|Home|End|PageUp|PageDown)$/

const CODE_OF_NAME = new Map(Object.entries(NAMED_CODES).map(([code, name]) => [name, code]))

/**
 * Converts an accelerator to a shortcut. Accelerators are the texts that menus use for shortcuts, such as
 * "CmdOrCtrl+Shift+T".
 */
export function acceleratorToCombo(accelerator: string, isMac: boolean): KeyCombo {
  const parts = accelerator.split('+')
  const name = parts.pop()!
  const combo: KeyCombo = {
    code:
      CODE_OF_NAME.get(name) ??
      (/^[A-Z]$/.test(name) ? `Key${name}` : /^\d$/.test(name) ? `Digit${name}` : name),
  }
  if (parts.includes('CmdOrCtrl') || parts.includes(isMac ? 'Cmd' : 'Ctrl')) combo.mod = true
  if (isMac && parts.includes('Ctrl')) combo.ctrl = true
  if (parts.includes('Alt')) combo.alt = true
  if (parts.includes('Shift')) combo.shift = true
  return combo
}

/** Converts a shortcut to an accelerator for menus. Returns undefined if menus have no name for the key. */
export function comboToAccelerator(combo: KeyCombo): string | undefined {
  const { code } = combo
  const key =
    NAMED_CODES[code] ??
    /^Key([A-Z])$/.exec(code)?.[1] ??
    /^Digit(\d)$/.exec(code)?.[1] ??
    (/^Numpad\d$/.test(code) ? `num${code.slice(6)}` : CODE.test(code) ? code : undefined)
  if (key === undefined) return undefined
  const parts = [
    combo.ctrl && 'Ctrl',
    combo.alt && 'Alt',
    combo.shift && 'Shift',
    combo.mod && 'CmdOrCtrl',
    key,
  ]
  return parts.filter(Boolean).join('+')
}
