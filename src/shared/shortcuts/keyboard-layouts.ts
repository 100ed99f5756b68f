/**
 * Keyboard layouts: which character is printed on each key, and on which key a US keyboard has that character.
 * Shortcuts are stored with the US key, so that Ctrl+Z uses the key labelled Z on every keyboard.
 */

const US_ROWS = [
  '` 1 2 3 4 5 6 7 8 9 0 - =',
  'Q W E R T Y U I O P [ ] \\',
  "A S D F G H J K L ; '",
  'Z X C V B N M , . /',
]
const NORDIC_LETTERS = 'Z X C V B N M , . -'
const [US_1, US_2, US_3, US_4] = US_ROWS as [string, string, string, string]

interface LayoutDef {
  readonly id: string
  /** The printed characters by row, from left to right. */
  readonly rows: readonly string[]
  readonly latin: boolean
  readonly iso: boolean
  readonly locale?: string
}

const layout = (id: string, rows: readonly string[], more: Partial<LayoutDef> = {}): LayoutDef => ({
  id,
  rows,
  latin: true,
  iso: false,
  ...more,
})

/** The supported keyboard layouts. If several match the system's keyboard equally well, the first one is chosen. */
export const KEYBOARD_LAYOUT_DEFS = [
  layout('generic', US_ROWS),
  layout('us', US_ROWS),
  layout('zh', US_ROWS),
  layout('dvorak', [
    '` 1 2 3 4 5 6 7 8 9 0 [ ]',
    "' , . P Y F G C R L / = \\",
    'A O E U I D H T N S -',
    '; Q J K X B M W V Z',
  ]),
  layout('en-gb-mac', ['§ 1 2 3 4 5 6 7 8 9 0 - =', US_2, US_3, US_4]),
  layout('en-gb-pc', [US_1, 'Q W E R T Y U I O P [ ] #', US_3, US_4]),
  layout('de', [
    '^ 1 2 3 4 5 6 7 8 9 0 ß ´',
    'Q W E R T Z U I O P Ü + #',
    'A S D F G H J K L Ö Ä',
    'Y X C V B N M , . -',
  ]),
  layout('fr', [
    '@ & é " \' ( § è ! ç à ) -',
    'A Z E R T Y U I O P ^ $ `',
    'Q S D F G H J K L M ù',
    'W X C V B N , ; : =',
  ]),
  layout('fr-pc', [
    '² & é " \' ( - è _ ç à ) =',
    'A Z E R T Y U I O P ^ $ *',
    'Q S D F G H J K L M ù',
    'W X C V B N , ; : !',
  ]),
  layout('it', [
    "\\ 1 2 3 4 5 6 7 8 9 0 ' ì",
    'Q W E R T Y U I O P è + ù',
    'A S D F G H J K L ò à',
    NORDIC_LETTERS,
  ]),
  layout('es', [
    "º 1 2 3 4 5 6 7 8 9 0 ' ¡",
    'Q W E R T Y U I O P ` + ç',
    'A S D F G H J K L Ñ ´',
    NORDIC_LETTERS,
  ]),
  layout('es-419', [
    "| 1 2 3 4 5 6 7 8 9 0 ' ¿",
    'Q W E R T Y U I O P ´ + }',
    'A S D F G H J K L Ñ {',
    NORDIC_LETTERS,
  ]),
  layout('pt', [
    "\\ 1 2 3 4 5 6 7 8 9 0 ' «",
    'Q W E R T Y U I O P + ´ ~',
    'A S D F G H J K L Ç º',
    NORDIC_LETTERS,
  ]),
  ...['sv', 'fi'].map((id) =>
    layout(id, [
      '§ 1 2 3 4 5 6 7 8 9 0 + ´',
      "Q W E R T Y U I O P Å ¨ '",
      'A S D F G H J K L Ö Ä',
      NORDIC_LETTERS,
    ]),
  ),
  layout('no', [
    '| 1 2 3 4 5 6 7 8 9 0 + \\',
    "Q W E R T Y U I O P Å ¨ '",
    'A S D F G H J K L Ø Æ',
    NORDIC_LETTERS,
  ]),
  layout('da', [
    '½ 1 2 3 4 5 6 7 8 9 0 + ´',
    "Q W E R T Y U I O P Å ¨ '",
    'A S D F G H J K L Æ Ø',
    NORDIC_LETTERS,
  ]),
  layout(
    'ko',
    [
      US_1,
      'ㅂ ㅈ ㄷ ㄱ ㅅ ㅛ ㅕ ㅑ ㅐ ㅔ [ ] \\',
      "ㅁ ㄴ ㅇ ㄹ ㅎ ㅗ ㅓ ㅏ ㅣ ; '",
      'ㅋ ㅌ ㅊ ㅍ ㅠ ㅜ ㅡ , . /',
    ],
    {
      latin: false,
    },
  ),
  layout(
    'ja',
    [
      'ー ぬ ふ あ う え お や ゆ よ わ ほ へ',
      'た て い す か ん な に ら せ ゛ ゜ む',
      'ち と し は き く ま の り れ け',
      'つ さ そ ひ こ み も ね る め',
    ],
    { latin: false },
  ),
  layout(
    'tr-q-mac',
    [
      '" 1 2 3 4 5 6 7 8 9 0 * -',
      'Q W E R T Y U I O P Ğ Ü',
      'A S D F G H J K L Ş İ ,',
      '< Z X C V B N M Ö Ç .',
    ],
    { iso: true, locale: 'tr' },
  ),
  layout(
    'tr-f',
    [
      '+ 1 2 3 4 5 6 7 8 9 0 / -',
      'F G Ğ I O D R N H P Q W',
      'U İ E A Ü T K M L Y Ş X',
      '< J Ö V C Ç Z S B . ,',
    ],
    { iso: true, locale: 'tr' },
  ),
] as const satisfies readonly LayoutDef[]

/** Layouts with the same characters on the same keys as a US keyboard. */
export const US_LIKE_LAYOUTS: readonly string[] = ['generic', 'us', 'zh']

const digits = [1, 2, 3, 4, 5, 6, 7, 8, 9, 0].map((n) => `Digit${n}`)
const letters = (text: string) => [...text].map((letter) => `Key${letter}`)

/** Codes of the keys that type a character, by row. This is the ANSI arrangement, which US keyboards have. */
export const ANSI_KEY_ROWS: readonly (readonly string[])[] = [
  ['Backquote', ...digits, 'Minus', 'Equal'],
  [...letters('QWERTYUIOP'), 'BracketLeft', 'BracketRight', 'Backslash'],
  [...letters('ASDFGHJKL'), 'Semicolon', 'Quote'],
  [...letters('ZXCVBNM'), 'Comma', 'Period', 'Slash'],
]
/**
 * Codes of the keys that type a character, by row, in the ISO arrangement. It has an additional key next to the left
 * Shift key.
 */
const ISO_KEY_ROWS: readonly (readonly string[])[] = [
  ANSI_KEY_ROWS[0]!,
  ANSI_KEY_ROWS[1]!.slice(0, 12),
  [...ANSI_KEY_ROWS[2]!, 'Backslash'],
  ['IntlBackslash', ...ANSI_KEY_ROWS[3]!],
]

/** Returns the definition of a layout. Unknown layouts are treated as "generic". */
const findLayout = (id: string): LayoutDef =>
  KEYBOARD_LAYOUT_DEFS.find((def) => def.id === id) ?? KEYBOARD_LAYOUT_DEFS[0]
const isIso = (id: string): boolean => findLayout(id).iso

/** Returns the printed character of each key, by key code. */
function printedCharactersByCode(layoutId: string): Map<string, string> {
  const { rows, iso } = findLayout(layoutId)
  const codes = iso ? ISO_KEY_ROWS : ANSI_KEY_ROWS
  return new Map(
    rows.flatMap((row, r) => row.split(' ').map((legend, i): [string, string] => [codes[r]![i]!, legend])),
  )
}

export function typedCharactersByCode(layoutId: string): Map<string, string> {
  const { locale } = findLayout(layoutId)
  return new Map(
    [...printedCharactersByCode(layoutId)].map(([code, legend]) => [code, legend.toLocaleLowerCase(locale)]),
  )
}

export const US_LEGENDS: ReadonlyMap<string, string> = printedCharactersByCode('us')
const US_TYPED: ReadonlyMap<string, string> = typedCharactersByCode('us')
const US_CODE_OF = new Map([...US_TYPED].map(([code, character]) => [character, code]))

export interface KeyCodeMap {
  /**
   * Converts the code of a pressed key to the code of the US key with the same character. Returns undefined if all US
   * keys are already taken by other characters.
   */
  toBinding(code: string): string | undefined
  /** Converts the code of a US key to the key with the same character on this keyboard. */
  toPhysical(code: string): string
  /** Returns the character printed on this keyboard's key for a US key code. */
  label(code: string): string | undefined
}

const maps = new Map<string, KeyCodeMap>()

export function getKeyCodeMap(layoutId: string): KeyCodeMap {
  const key = findLayout(layoutId).id
  let map = maps.get(key)
  if (!map) maps.set(key, (map = findLayout(key).latin ? createLatinKeyCodeMap(key) : SAME_POSITION_MAP))
  return map
}

/** For keyboards without Latin letters, shortcuts use the position of the keys. */
const SAME_POSITION_MAP: KeyCodeMap = {
  toBinding: (code) => code,
  toPhysical: (code) => code,
  label: (code) => US_LEGENDS.get(code),
}

function createLatinKeyCodeMap(layoutId: string): KeyCodeMap {
  const typed = typedCharactersByCode(layoutId)
  const printed = printedCharactersByCode(layoutId)
  const types = new Set(typed.values())
  const toBinding = new Map<string, string>()
  const toPhysical = new Map<string, string>()
  const put = (physical: string, binding: string) => {
    toBinding.set(physical, binding)
    if (!toPhysical.has(binding)) toPhysical.set(binding, physical)
  }
  const free: string[] = []
  for (const [code, character] of typed) {
    // Turkish keyboards have an I with a dot and one without. Shortcuts treat both as the same letter.
    const same = US_CODE_OF.get(character === 'ı' ? 'i' : character)
    const ours = US_TYPED.get(code)
    if (same) put(code, same)
    // US keyboards don't have a key with the code "IntlBackslash", so this code is free.
    else if ((ours !== undefined && !types.has(ours)) || code === 'IntlBackslash') put(code, code)
    else free.push(code)
  }
  const left = [...US_TYPED.keys()].filter((code) => !toPhysical.has(code))
  for (const code of free) {
    const next = left.shift()
    if (next) put(code, next)
  }
  return {
    toBinding: (code) => (typed.has(code) ? toBinding.get(code) : code),
    toPhysical: (code) => toPhysical.get(code) ?? code,
    label(code) {
      if (!US_LEGENDS.has(code) && !printed.has(code)) return undefined
      return printed.get(toPhysical.get(code) ?? code)
    },
  }
}

const MOST_MISSES = 2

/**
 * Returns the layout of a system's keyboard, based on the characters that its keys type. Returns undefined for a US
 * keyboard and for unknown ones.
 */
export function detectKeyboardLayout(charactersByCode: ReadonlyMap<string, string>): string | undefined {
  let best: { id: string; misses: number } | undefined
  for (const { id, latin, locale } of KEYBOARD_LAYOUT_DEFS as readonly LayoutDef[]) {
    if (!latin || id === 'us' || id === 'zh') continue
    let misses = 0
    for (const [code, character] of typedCharactersByCode(id)) {
      if (code === 'Backquote' || code === 'IntlBackslash') continue
      if (charactersByCode.get(code)?.toLocaleLowerCase(locale) !== character) misses++
    }
    if (!best || misses < best.misses) best = { id, misses }
  }
  if (best && best.misses <= MOST_MISSES) return best.id === 'generic' ? undefined : best.id
  // Some keyboards, such as Swiss and Czech ones, only have their letters at the same position as a known layout. That
  // is enough.
  const hasLettersOf = (id: string) =>
    [...typedCharactersByCode(id)].every(
      ([code, character]) => !/^[a-z]$/.test(character) || charactersByCode.get(code) === character,
    )
  if (hasLettersOf('us')) return undefined
  return KEYBOARD_LAYOUT_DEFS.find(({ id, latin }) => latin && hasLettersOf(id))?.id
}

export interface DrawnKey {
  code: string
  legend?: string
  /**
   * Width in pixels. If the key extends into the next row, as Enter does on some keyboards, `tall` contains its width
   * there.
   */
  width: number
  tall?: { width: number }
}

const key = (code: string, legend: string | undefined, width: number): DrawnKey => ({
  code,
  ...(legend ? { legend } : {}),
  width,
})
const KEY = 26

/** Returns the keyboard as rows of keys, as the shortcuts panel draws it. */
export function keyboardRowsToDraw(layoutId: string): DrawnKey[][] {
  const iso = isIso(layoutId)
  const printed = printedCharactersByCode(layoutId)
  const [first, second, third, fourth] = (iso ? ISO_KEY_ROWS : ANSI_KEY_ROWS).map((row) =>
    row.map((code) => key(code, printed.get(code), KEY)),
  ) as [DrawnKey[], DrawnKey[], DrawnKey[], DrawnKey[]]
  const enter = iso ? 39 : 45
  return [
    [...first, key('Backspace', '⌫', 55)],
    [
      key('Tab', '⇥', iso ? 42 : 55),
      ...second,
      ...(iso ? [{ ...key('Enter', '↩', enter), tall: { width: 31 } }] : []),
    ],
    [
      key('CapsLock', '⇪', iso ? 50 : 67),
      ...third,
      iso ? key('EnterLower', undefined, 31) : key('Enter', '↩', enter),
    ],
    [key('ShiftLeft', '⇧', iso ? 50 : 80), ...fourth, key('ShiftRight', '⇧', 63)],
    [
      key('ControlLeft', '⌃', KEY),
      key('AltLeft', '⌥', KEY),
      key('MetaLeft', '⌘', KEY),
      key('Space', undefined, 308),
      key('MetaRight', '⌘', KEY),
      key('AltRight', '⌥', KEY),
    ],
  ]
}
