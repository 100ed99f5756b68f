/** Parses menu shortcuts such as "CmdOrCtrl+Shift+R", matches them with key presses and formats them for display. */
import { formatShortcut } from './design/keys.ts'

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

function parseAccelerator(accelerator: string, isMac: boolean): Keys {
  // in "Ctrl++" the last "+" is the key itself, not a separator
  const parts = accelerator.replace(/\+\+$/, '+Plus').split('+')
  const found: Keys = { ctrl: false, meta: false, shift: false, alt: false, key: parts.pop() ?? '' }
  for (const part of parts) {
    if (part === 'CmdOrCtrl' || part === 'CommandOrControl') found[isMac ? 'meta' : 'ctrl'] = true
    else if (part === 'Cmd' || part === 'Command' || part === 'Super' || part === 'Meta') found.meta = true
    else if (part === 'Ctrl' || part === 'Control') found.ctrl = true
    else if (part === 'Shift') found.shift = true
    else if (part === 'Alt' || part === 'Option') found.alt = true
  }
  return found
}

/**
 * Physical keys (`KeyboardEvent.code`) for shortcuts with punctuation. They match even if the user's keyboard types
 * another character with that key.
 */
const PHYSICAL_KEYS: Record<string, string[]> = {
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
/** Shortcut keys that `KeyboardEvent.key` calls by another name. */
const KEY_NAMES: Record<string, string> = {
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
  Esc: 'Escape',
  Return: 'Enter',
  Space: ' ',
}

function matchesPhysicalKey(acceleratorKey: string, keyPress: KeyPress): boolean {
  if (/^[A-Z]$/.test(acceleratorKey)) {
    // on keyboards without Latin letters, such as Russian ones, compare the physical key
    const latin = /^[a-z]$/i.test(keyPress.key)
    return latin ? keyPress.key.toUpperCase() === acceleratorKey : keyPress.code === `Key${acceleratorKey}`
  }
  if (/^\d$/.test(acceleratorKey)) return keyPress.code === `Digit${acceleratorKey}`
  if (/^num\d$/.test(acceleratorKey)) return keyPress.code === `Numpad${acceleratorKey.slice(3)}`
  return PHYSICAL_KEYS[acceleratorKey]
    ? PHYSICAL_KEYS[acceleratorKey].includes(keyPress.code)
    : keyPress.key === (KEY_NAMES[acceleratorKey] ?? acceleratorKey)
}

/**
 * Whether the key press typed the shortcut's character, no matter which physical key has this character on the user's
 * keyboard.
 */
const matchesTypedCharacter = (key: string, press: KeyPress) =>
  PHYSICAL_KEYS[key] !== undefined && press.key === (key === 'Plus' ? '+' : key)

/** Returns the first of the shortcuts that matches a key press, or null. */
export function findPressedAccelerator(
  accelerators: readonly string[],
  keyPress: KeyPress,
  isMac: boolean,
): string | null {
  const held = accelerators.filter((accelerator) => {
    const keys = parseAccelerator(accelerator, isMac)
    if (keys.ctrl !== keyPress.ctrlKey || keys.meta !== keyPress.metaKey || keys.alt !== keyPress.altKey)
      return false
    // many keyboards need Shift to type "+", so Shift is ignored for this character
    return keys.shift === keyPress.shiftKey || (keys.key === 'Plus' && keyPress.key === '+')
  })
  const first = (means: typeof matchesPhysicalKey) =>
    held.find((accelerator) => means(parseAccelerator(accelerator, isMac).key, keyPress))
  // compare typed characters first: a German keyboard types "-" with the physical key that types "/" on a US keyboard
  return first(matchesTypedCharacter) ?? first(matchesPhysicalKey) ?? null
}

const LABELS: Record<string, string> = {
  Plus: '+',
  Esc: 'escape',
  Return: 'enter',
  PageUp: 'pageup',
  PageDown: 'pagedown',
}

/** Formats a shortcut for display: "Ctrl+Shift+R", or "⇧⌘R" on macOS. */
export function acceleratorLabel(accelerator: string, isMac: boolean): string {
  const parsed = parseAccelerator(accelerator, isMac)
  const isHelp = parsed.key === '/' && parsed.shift && parsed.ctrl
  const parts = [
    parsed.meta && (isMac ? 'mod' : 'super'),
    parsed.ctrl && 'ctrl',
    parsed.alt && 'alt',
    parsed.shift && 'shift',
    // Ctrl+Shift+/ opens the help. It is shown with "?", the character that users type.
    isHelp ? '?' : (LABELS[parsed.key] ?? parsed.key.toLowerCase()),
  ]
  return formatShortcut(
    parts.filter((part) => part !== false),
    isMac,
  )
}
