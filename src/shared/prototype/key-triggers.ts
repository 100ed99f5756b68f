import { IS_MAC } from '../design/keys.ts'

/** Keys that trigger interactions. Documents store them as the legacy key codes of keyboard events (`keyCode`). */

/** Modifier keys in the order in which shortcuts list them: key code, symbol on a Mac, name on other systems. */
const MODIFIER_CODES = [
  [17, '⌃', 'Ctrl'],
  [18, '⌥', 'Alt'],
  [16, '⇧', 'Shift'],
  [91, '⌘', 'Meta'],
] as const

const CONTROL = 17
const ALT = 18
const SHIFT = 16
const META = [91, 93]

/** Names of the keys that aren't letters, digits or function keys, by key code. */
export const NAMED_KEYS: ReadonlyMap<number, string> = new Map([
  ...([
    [8, 'Backspace'],
    [9, 'Tab'],
    [13, 'Enter'],
    [20, 'Caps Lock'],
    [27, 'Esc'],
    [32, 'Space'],
  ] as const),
  ...([
    [33, 'Page Up'],
    [34, 'Page Down'],
    [35, 'End'],
    [36, 'Home'],
    [45, 'Insert'],
    [46, 'Delete'],
  ] as const),
  ...([
    [37, '←'],
    [38, '↑'],
    [39, '→'],
    [40, '↓'],
  ] as const),
  ...([
    [106, '*'],
    [107, '+'],
    [109, '-'],
    [110, '.'],
    [111, '/'],
  ] as const),
  ...([
    [186, ';'],
    [187, '='],
    [188, ','],
    [189, '-'],
    [190, '.'],
    [191, '/'],
    [192, '`'],
  ] as const),
  ...([
    [219, '['],
    [220, '\\'],
    [221, ']'],
    [222, "'"],
  ] as const),
])

interface KeyPress {
  keyCode: number
  ctrlKey: boolean
  altKey: boolean
  shiftKey: boolean
  metaKey: boolean
}

/** Returns the key codes to store for a key press: the pressed modifiers, then the key itself. */
export const keyCodesOfPress = ({ keyCode, ctrlKey, altKey, shiftKey, metaKey }: KeyPress): number[] => [
  ...(ctrlKey && keyCode !== CONTROL ? [CONTROL] : []),
  ...(altKey && keyCode !== ALT ? [ALT] : []),
  ...(shiftKey && keyCode !== SHIFT ? [SHIFT] : []),
  ...(metaKey && !META.includes(keyCode) ? [META[0]!] : []),
  keyCode,
]

function keyName(code: number): string {
  const name = NAMED_KEYS.get(code)
  if (name) return name
  if (code >= 112 && code <= 123) return `F${code - 111}`
  return code >= 96 && code <= 105 ? String(code - 96) : String.fromCharCode(code)
}

/**
 * Formats key codes as a shortcut: "⌃⇧K" on a Mac, "Ctrl+Shift+K" on other systems. Returns an empty text without key
 * codes.
 */
export function keyTriggerLabel(keyCodes: readonly number[] = [], isMac = IS_MAC): string {
  const modifiers = MODIFIER_CODES.filter(([code]) => keyCodes.includes(code))
  const isModifier = (code: number) => code === META[1] || MODIFIER_CODES.some(([each]) => each === code)
  const names = [
    ...modifiers.map(([, glyph, word]) => (isMac ? glyph : word)),
    ...keyCodes.filter((code) => !isModifier(code)).map(keyName),
  ]
  return names.join(isMac ? '' : '+')
}
