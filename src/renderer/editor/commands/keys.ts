import type { KeyCombo as PlainCombo } from '../../../shared/bridge.ts'
import { IS_MAC, keys } from '../../../shared/design/keys.ts'
import type { KeyCombo } from './types.ts'

/** Names of keys that print no legend. */
const KEY_LABEL: Readonly<Record<string, string>> = {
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
  Space: 'Space',
}

/** The keys as a person reads them: ⇧⌘K on a Mac, Ctrl+Shift+K elsewhere. */
export function comboText(combo: KeyCombo, mac = IS_MAC): string {
  const key = KEY_LABEL[combo.code] ?? combo.code.replace(/^(Key|Digit)/, '')
  return keys([...modifiers(combo), key], mac)
}

const modifiers = (combo: Omit<PlainCombo, 'code'>) =>
  (['ctrl', 'alt', 'shift', 'mod'] as const).filter((name) => combo[name])
