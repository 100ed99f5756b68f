/**
 * Formats keyboard shortcuts. `formatShortcut(['shift', 'mod', 'k'])` returns "⇧⌘K" on a Mac and "Ctrl+Shift+K" on
 * other systems.
 */

const platform = (globalThis as { navigator?: { platform?: string } }).navigator?.platform
/**
 * Outside a browser, the process platform "darwin" is rewritten to "Mac", because the pattern
 * wouldn't match it otherwise.
 */
export const IS_MAC = /Mac|iPhone|iPad/.test(
  platform ??
    (globalThis as { process?: { platform?: string } }).process?.platform?.replace('darwin', 'Mac') ??
    '',
)

const MAC_ORDER = ['ctrl', 'alt', 'shift', 'mod']
const OTHER_ORDER = ['mod', 'ctrl', 'alt', 'shift']

/**
 * Names without an entry here, such as "k", are shown with their first letter in upper case.
 */
const LABELS: Record<string, readonly [mac: string, other: string]> = {
  mod: ['⌘', 'Ctrl'],
  shift: ['⇧', 'Shift'],
  alt: ['⌥', 'Alt'],
  ctrl: ['⌃', 'Ctrl'],
  backspace: ['⌫', 'Backspace'],
  delete: ['⌦', 'Del'],
  enter: ['↵', 'Enter'],
  escape: ['⎋', 'Esc'],
  tab: ['⇥', 'Tab'],
  up: ['↑', 'Up'],
  down: ['↓', 'Down'],
  left: ['←', 'Left'],
  right: ['→', 'Right'],
  pageup: ['🌐↑', 'PgUp'],
  pagedown: ['🌐↓', 'PgDn'],
}

export function formatShortcut(keyNames: readonly string[], isMac = IS_MAC): string {
  const order = isMac ? MAC_ORDER : OTHER_ORDER
  // Keys that aren't in the order list share the last rank. The sort is stable, so they follow the
  // modifiers in the order given.
  const rank = (part: string) => (order.includes(part) ? order.indexOf(part) : order.length)
  // Replacing "mod" before duplicates are removed lets "mod" and "ctrl" merge: ['mod', 'ctrl',
  // 'k'] gives "Ctrl+K", but "⌃⌘K" on a Mac.
  const wanted = isMac ? keyNames : keyNames.map((part) => (part === 'mod' ? 'ctrl' : part))
  const labels = [...new Set(wanted)]
    .sort((a, b) => rank(a) - rank(b))
    .map((part) =>
      Object.hasOwn(LABELS, part)
        ? LABELS[part]?.[isMac ? 0 : 1]
        : part.charAt(0).toUpperCase() + part.slice(1),
    )
  return labels.join(isMac ? '' : '+')
}
