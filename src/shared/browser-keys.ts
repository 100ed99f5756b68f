import type { KeyPress } from './accelerator.ts'

type Event = KeyPress & { getModifierState(key: string): boolean }

/**
 * Whether a browser would act on the key: load anew, print, search, zoom, go back, open a tab or a window of its own.
 * Whole in itself, as its source also goes into pages that others wrote.
 */
export function isBrowserKey(event: Event): boolean {
  const { key, code, altKey, metaKey, shiftKey } = event
  if (event.getModifierState('AltGraph')) return false
  if (/^(F\d+|Browser.+)$/.test(key)) return true
  if (key === 'Escape') return shiftKey
  // with Option a Mac writes signs
  const isMac = /Mac/.test(globalThis.navigator?.platform)
  if (altKey && (/^(ArrowLeft|ArrowRight|Home)$/.test(key) || (!isMac && /^\p{L}$/u.test(key)))) return true
  if (!event.ctrlKey && !metaKey) return false
  // keyboards that write another script have the letter in its place
  const meant = /^[ -~]+$/.test(key) ? key : code.replace('Key', '')
  // it clears what was browsed, and finds things in pages
  if (shiftKey && (metaKey ? /^([acx]|backspace)$/i : /^([acx]|delete)$/i).test(meant)) return true
  // the rest stays the page's and its text fields' own
  return !/^([acvxyz]|arrow.+|backspace|delete|home|end|insert|enter|control|meta|shift|alt)$/i.test(meant)
}
