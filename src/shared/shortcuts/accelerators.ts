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
/** Codes that are keys' names already. */
const CODE = /^(F\d{1,2}|Space|Tab|Backspace|Delete|Insert|Home|End|PageUp|PageDown)$/

const CODE_OF_NAME = new Map(Object.entries(NAMED_CODES).map(([code, name]) => [name, code]))

/** The shortcut that a menu key such as "CmdOrCtrl+Shift+T" stands for. */
export function acceleratorCombo(accelerator: string, mac: boolean): KeyCombo {
  const parts = accelerator.split('+')
  const name = parts.pop()!
  const combo: KeyCombo = {
    code:
      CODE_OF_NAME.get(name) ??
      (/^[A-Z]$/.test(name) ? `Key${name}` : /^\d$/.test(name) ? `Digit${name}` : name),
  }
  if (parts.includes('CmdOrCtrl') || parts.includes(mac ? 'Cmd' : 'Ctrl')) combo.mod = true
  if (mac && parts.includes('Ctrl')) combo.ctrl = true
  if (parts.includes('Alt')) combo.alt = true
  if (parts.includes('Shift')) combo.shift = true
  return combo
}

/** Nothing when menus have no name for the key. */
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
