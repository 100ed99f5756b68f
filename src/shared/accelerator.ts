/** Menu keys such as "CmdOrCtrl+Shift+R": which key press they are, and how they read in a menu. */
import { keys } from './design/keys.ts'

export interface KeyPress {
  key: string
  code: string
  ctrlKey: boolean
  metaKey: boolean
  shiftKey: boolean
  altKey: boolean
}

interface Keys {
  ctrl: boolean
  meta: boolean
  shift: boolean
  alt: boolean
  key: string
}

function parse(accelerator: string, mac: boolean): Keys {
  // the key itself may be "+"
  const parts = accelerator.replace(/\+\+$/, '+Plus').split('+')
  const found: Keys = { ctrl: false, meta: false, shift: false, alt: false, key: parts.pop() ?? '' }
  for (const part of parts) {
    if (part === 'CmdOrCtrl' || part === 'CommandOrControl') found[mac ? 'meta' : 'ctrl'] = true
    else if (part === 'Cmd' || part === 'Command' || part === 'Super' || part === 'Meta') found.meta = true
    else if (part === 'Ctrl' || part === 'Control') found.ctrl = true
    else if (part === 'Shift') found.shift = true
    else if (part === 'Alt' || part === 'Option') found.alt = true
  }
  return found
}

/** Names whose key press is called otherwise; the codes stand for the key whatever the layout types. */
const CODES: Record<string, string[]> = {
  Plus: ['Equal', 'NumpadAdd'],
  '=': ['Equal'],
  '-': ['Minus', 'NumpadSubtract'],
  ',': ['Comma'],
  '.': ['Period'],
  '/': ['Slash'],
  '\\': ['Backslash'],
  '[': ['BracketLeft'],
  ']': ['BracketRight'],
  ';': ['Semicolon'],
  "'": ['Quote'],
  '`': ['Backquote'],
}
const NAMES: Record<string, string> = {
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
  Esc: 'Escape',
  Return: 'Enter',
  Space: ' ',
}

function isPressed(key: string, press: KeyPress): boolean {
  if (/^[A-Z]$/.test(key)) {
    // a layout without Latin letters still has the key in its place
    const latin = /^[a-z]$/i.test(press.key)
    return latin ? press.key.toUpperCase() === key : press.code === `Key${key}`
  }
  if (/^\d$/.test(key)) return press.code === `Digit${key}`
  if (/^num\d$/.test(key)) return press.code === `Numpad${key.slice(3)}`
  return CODES[key] ? CODES[key].includes(press.code) : press.key === (NAMES[key] ?? key)
}

/** Whether the key writes the accelerator's sign, wherever it lies. */
const isSign = (key: string, press: KeyPress) =>
  CODES[key] !== undefined && press.key === (key === 'Plus' ? '+' : key)

/** The first of the accelerators that the press means. */
export function pressed(accelerators: readonly string[], press: KeyPress, mac: boolean): string | null {
  const held = accelerators.filter((accelerator) => {
    const keys = parse(accelerator, mac)
    if (keys.ctrl !== press.ctrlKey || keys.meta !== press.metaKey || keys.alt !== press.altKey) return false
    // "+" is Shift and "=" on many layouts
    return keys.shift === press.shiftKey || (keys.key === 'Plus' && press.key === '+')
  })
  const first = (means: typeof isPressed) =>
    held.find((accelerator) => means(parse(accelerator, mac).key, press))
  // a German keyboard has "-" where others have "/"
  return first(isSign) ?? first(isPressed) ?? null
}

const LABELS: Record<string, string> = {
  Plus: '+',
  Esc: 'escape',
  Return: 'enter',
  PageUp: 'pageup',
  PageDown: 'pagedown',
}

/** "Ctrl+Shift+R", or "⇧⌘R" on macOS. */
export function acceleratorLabel(accelerator: string, mac: boolean): string {
  const parsed = parse(accelerator, mac)
  const isHelp = parsed.key === '/' && parsed.shift && parsed.ctrl
  const parts = [
    parsed.meta && (mac ? 'mod' : 'super'),
    parsed.ctrl && 'ctrl',
    parsed.alt && 'alt',
    parsed.shift && 'shift',
    // a question mark is what people press for help
    isHelp ? '?' : (LABELS[parsed.key] ?? parsed.key.toLowerCase()),
  ]
  return keys(
    parts.filter((part) => part !== false),
    mac,
  )
}
