import type { KeyPress } from './accelerator.ts'

type KeyPressWithModifiers = KeyPress & { getModifierState(key: string): boolean }

/**
 * Whether browsers use a key press for a built-in command, such as reload, print, search, zoom, back or new tab. This
 * function must not use anything outside itself, because its source code is also inserted into pages of plugins.
 */
export function isBrowserShortcut(event: KeyPressWithModifiers): boolean {
  const { key, code, altKey, metaKey, shiftKey } = event
  if (event.getModifierState('AltGraph')) return false
  if (/^(F\d+|Browser.+)$/.test(key)) return true
  if (key === 'Escape') return shiftKey
  // Alt and a letter open a browser menu, except on a Mac, where they type a special character
  const isMac = /Mac/.test(globalThis.navigator?.platform)
  if (altKey && (/^(ArrowLeft|ArrowRight|Home)$/.test(key) || (!isMac && /^\p{L}$/u.test(key)))) return true
  if (!event.ctrlKey && !metaKey) return false
  // for keyboards with other scripts, such as Cyrillic, use the Latin letter of the physical key
  const meant = /^[ -~]+$/.test(key) ? key : code.replace('Key', '')
  // with Shift these are browser commands, such as clearing the browsing data or inspecting an element
  if (shiftKey && (metaKey ? /^([acx]|backspace)$/i : /^([acx]|delete)$/i).test(meant)) return true
  // keys for editing text, such as copy, paste and undo, belong to the page; the browser has all others
  return !/^([acvxyz]|arrow.+|backspace|delete|home|end|insert|enter|control|meta|shift|alt)$/i.test(meant)
}
