/*
 * Turns key combinations into the texts and icons printed on the key caps of the panel and the
 * recorder. A combination becomes its modifiers in a fixed order, followed by the key itself. The
 * platform defaults to the current one, and an optional legend can supply the character to print
 * for a key.
 */
import { formatShortcut, IS_MAC } from '../../../../shared/design/keys.ts'
import { KEY_LABELS } from '../../../../shared/shortcuts/combo-label.ts'
import { type KeyCombo, keepStoredFields } from '../../../../shared/shortcuts/combos.ts'
import type { IconName } from '../../../design/index.ts'
import { shortcutsOf } from '../../commands/bindings.ts'

export interface KeyCapText {
  text: string
  icon?: IconName
}

type Legend = (code: string) => string | undefined

/**
 * The order here is the order of the caps. Only the Mac list has ctrl apart from mod; elsewhere
 * mod is labelled Ctrl.
 */
const MODIFIERS = ['ctrl', 'alt', 'shift', 'mod'] as const
const OTHER_MODIFIERS = ['mod', 'alt', 'shift'] as const

function capsOfKey(code: string, mac = IS_MAC, legend?: Legend): KeyCapText[] {
  if (mac && (code === 'PageUp' || code === 'PageDown'))
    return [{ text: '', icon: '24.globe' }, { text: code === 'PageUp' ? '↑' : '↓' }]
  // The legend wins over the built-in names. If it returns nothing, the name from KEY_LABELS is
  // used, or else the code without its prefix, so that Digit1 becomes 1.
  const printed = legend?.(code)?.toUpperCase()
  if (printed) return [{ text: printed }]
  const named = KEY_LABELS[code]
  return [{ text: named ? formatShortcut([named], mac) : code.replace(/^(Key|Digit|Numpad)/, '') }]
}

export const modifierCaps = (combo: Omit<KeyCombo, 'code'>, mac = IS_MAC): KeyCapText[] =>
  (mac ? MODIFIERS : OTHER_MODIFIERS)
    .filter((name) => combo[name])
    .map((name) => ({ text: formatShortcut([name], mac) }))

const capsWithoutModifiers = ({ code, shown }: KeyCombo, mac: boolean, legend?: Legend): KeyCapText[] =>
  shown ? [{ text: shown.key }] : capsOfKey(code, mac, legend)

/**
 * If the combination has a shown variant, both the modifiers and the key come from it, so the two
 * are never mixed.
 */
const capsOfCombo = (combo: KeyCombo, mac = IS_MAC, legend?: Legend): KeyCapText[] => [
  ...modifierCaps(combo.shown ?? combo, mac),
  ...capsWithoutModifiers(combo, mac, legend),
]

/**
 * Blanking the code keeps the key itself out of the comparison.
 */
const modifiersKey = (combo: KeyCombo) => JSON.stringify({ ...keepStoredFields(combo), code: '' })

/**
 * Returns the keys of the first shortcut of each command, for one row of the panel. If two commands have the same
 * modifiers, only the first one includes them.
 */
export function compactCapsOfCommands(
  commandIds: readonly string[],
  bindings: Parameters<typeof shortcutsOf>[1],
  mac = IS_MAC,
  legend?: Legend,
): { command: string; caps: KeyCapText[] }[] {
  const combos = commandIds.map((command) => shortcutsOf(command, bindings)[0])
  const [first, second] = combos
  // Ctrl Alt C and Ctrl Alt V have equal modifiers, so the second shrinks to V. Ctrl G and Ctrl
  // Shift G differ and stay complete.
  const alike = combos.length === 2 && first && second && modifiersKey(first) === modifiersKey(second)
  return commandIds.map((command, i) => {
    const combo = combos[i]
    if (!combo) return { command, caps: [] }
    return {
      command,
      caps: alike && i === 1 ? capsWithoutModifiers(combo, mac, legend) : capsOfCombo(combo, mac, legend),
    }
  })
}

/**
 * Returns the keys of a shortcut that can't be changed. The words "click" and "drag" stay in English, and the caller
 * translates them.
 */
export const capsOfGesture = (caps: readonly string[], mac = IS_MAC): KeyCapText[] =>
  caps.map((cap) => ({ text: /^(click|drag)$/.test(cap) ? cap : formatShortcut([cap], mac) }))
