import { IS_MAC } from '../design/keys.ts'

/** Keys by their old key codes: these are what documents store. */

/** Modifiers in the order in which they are written, with their names on a Mac and elsewhere. */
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

/** Keys that don't write a letter or digit. */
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

/** The codes that a key press stores: the held modifiers, then the key itself. */
export const keyTriggerOf = ({ keyCode, ctrlKey, altKey, shiftKey, metaKey }: KeyPress): number[] => [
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

/** "⌃⇧K" on a Mac, "Ctrl+Shift+K" elsewhere; empty without keys. */
export function keyTriggerLabel(codes: readonly number[] = [], mac = IS_MAC): string {
  const modifiers = MODIFIER_CODES.filter(([code]) => codes.includes(code))
  const isModifier = (code: number) => code === META[1] || MODIFIER_CODES.some(([each]) => each === code)
  const names = [
    ...modifiers.map(([, glyph, word]) => (mac ? glyph : word)),
    ...codes.filter((code) => !isModifier(code)).map(keyName),
  ]
  return names.join(mac ? '' : '+')
}
