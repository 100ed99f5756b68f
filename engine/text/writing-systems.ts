/**
 * A writing system, as a number. It decides how text is shaped and which fallback fonts are tried. Latin, Greek and
 * Cyrillic count as one, as they are shaped alike and mostly share a font. 0 is for characters such as punctuation,
 * which take the script of the text around them.
 */
export type Script = number

const RANGES: [from: number, to: number, script: Script][] = []
const FAMILIES: (readonly string[])[] = [[]]

function addScript(families: readonly string[], ...ranges: [number, number][]): Script {
  const id = FAMILIES.length
  FAMILIES.push(families)
  for (const [from, to] of ranges) RANGES.push([from, to, id])
  return id
}

const EUROPEAN = addScript([], [0x41, 0x5a], [0x61, 0x7a], [0xc0, 0x2af], [0x370, 0x52f], [0x1e00, 0x1fff])
// Fallback fonts by script. Freely available web fonts come first, because with them a text looks the same on every
// device. The fonts of Linux, Windows and macOS follow.
addScript(['Noto Sans Armenian', 'DejaVu Sans', 'Segoe UI', 'Mshtakan'], [0x530, 0x58f])
addScript(['Noto Sans Hebrew', 'DejaVu Sans', 'Segoe UI', 'Arial Hebrew'], [0x590, 0x5ff], [0xfb1d, 0xfb4f])
addScript(
  ['Noto Sans Arabic', 'Segoe UI', 'Geeza Pro', 'DejaVu Sans'],
  [0x600, 0x6ff],
  [0x750, 0x77f],
  [0x8a0, 0x8ff],
  [0xfb50, 0xfdff],
  [0xfe70, 0xfefc],
)
/** The font that Windows uses for all scripts of India. */
const INDIAN = 'Nirmala UI'
addScript(
  ['Noto Sans Devanagari', INDIAN, 'Kohinoor Devanagari', 'Lohit Devanagari'],
  [0x900, 0x963],
  [0x966, 0x97f],
)
addScript(['Noto Sans Bengali', INDIAN, 'Kohinoor Bangla', 'Lohit Bengali'], [0x980, 0x9ff])
addScript(['Noto Sans Gurmukhi', INDIAN, 'Gurmukhi MN', 'Lohit Gurmukhi'], [0xa00, 0xa7f])
addScript(['Noto Sans Gujarati', INDIAN, 'Kohinoor Gujarati', 'Lohit Gujarati'], [0xa80, 0xaff])
addScript(['Noto Sans Oriya', INDIAN, 'Oriya MN', 'Lohit Odia'], [0xb00, 0xb7f])
addScript(['Noto Sans Tamil', INDIAN, 'Tamil Sangam MN', 'Lohit Tamil'], [0xb80, 0xbff])
addScript(['Noto Sans Telugu', INDIAN, 'Kohinoor Telugu', 'Lohit Telugu'], [0xc00, 0xc7f])
addScript(['Noto Sans Kannada', INDIAN, 'Noto Sans Kannada UI', 'Lohit Kannada'], [0xc80, 0xcff])
addScript(['Noto Sans Malayalam', INDIAN, 'Malayalam Sangam MN', 'Lohit Malayalam'], [0xd00, 0xd7f])
addScript(['Noto Sans Sinhala', INDIAN, 'Sinhala Sangam MN'], [0xd80, 0xdff])
addScript(['Noto Sans Thai', 'Leelawadee UI', 'Thonburi', 'Loma', 'Garuda'], [0xe00, 0xe7f])
addScript(['Noto Sans Lao', 'Leelawadee UI', 'Lao Sangam MN', 'DejaVu Sans'], [0xe80, 0xeff])
addScript(['Noto Sans Tibetan', 'Noto Serif Tibetan', 'Microsoft Himalaya', 'Kailasa'], [0xf00, 0xfff])
addScript(['Noto Sans Myanmar', 'Myanmar Text', 'Myanmar Sangam MN', 'Padauk'], [0x1000, 0x109f])
addScript(['Noto Sans Georgian', 'DejaVu Sans', 'Segoe UI', 'Helvetica Neue'], [0x10a0, 0x10ff])
addScript(['Noto Sans Ethiopic', 'Ebrima', 'Kefa', 'Abyssinica SIL'], [0x1200, 0x139f])
addScript(['Noto Sans Khmer', 'Leelawadee UI', 'Khmer Sangam MN', 'Khmer OS'], [0x1780, 0x17ff])
// Less common scripts: the name of their web font, other fonts, and ranges of code points
for (const [name, others, ...ranges] of [
  ['Syriac', ['Estrangelo Edessa', 'Segoe UI Historic'], [0x700, 0x74f]],
  ['Thaana', ['MV Boli'], [0x780, 0x7bf]],
  ['NKo', ['Ebrima'], [0x7c0, 0x7ff]],
  ['Cherokee', ['Gadugi', 'Plantagenet Cherokee'], [0x13a0, 0x13ff], [0xab70, 0xabbf]],
  ['Canadian Aboriginal', ['Gadugi', 'Euphemia UCAS'], [0x1400, 0x167f], [0x18b0, 0x18ff]],
  ['Ogham', ['Segoe UI Historic'], [0x1680, 0x169f]],
  ['Runic', ['Segoe UI Historic'], [0x16a0, 0x16ff]],
  ['Tagalog', [], [0x1700, 0x171f]],
  ['Mongolian', ['Mongolian Baiti'], [0x1800, 0x18af]],
  ['Tai Le', ['Microsoft Tai Le'], [0x1950, 0x197f]],
  ['New Tai Lue', ['Microsoft New Tai Lue'], [0x1980, 0x19df]],
  ['Balinese', [], [0x1b00, 0x1b7f]],
  ['Sundanese', [], [0x1b80, 0x1bbf]],
  ['Ol Chiki', [INDIAN], [0x1c50, 0x1c7f]],
  ['Coptic', ['Segoe UI Historic'], [0x2c80, 0x2cff]],
  ['Tifinagh', ['Ebrima'], [0x2d30, 0x2d7f]],
  ['Yi', ['Microsoft Yi Baiti'], [0xa000, 0xa4cf]],
  ['Lisu', ['Segoe UI'], [0xa4d0, 0xa4ff]],
  ['Vai', ['Ebrima'], [0xa500, 0xa63f]],
  ['Javanese', ['Javanese Text'], [0xa980, 0xa9df]],
  ['Cham', [], [0xaa00, 0xaa5f]],
  ['Gothic', ['Segoe UI Historic'], [0x10330, 0x1034f]],
  ['Cuneiform', ['Segoe UI Historic'], [0x12000, 0x1254f]],
  ['Egyptian Hieroglyphs', ['Segoe UI Historic'], [0x13000, 0x1345f]],
  ['Math', ['Cambria Math', 'STIX Two Math', 'STIXGeneral', 'DejaVu Serif'], [0x1d400, 0x1d7ff]],
] as [string, string[], ...[number, number][]][])
  addScript([`Noto Sans ${name}`, ...others, 'FreeSans', 'FreeSerif'], ...ranges)
const KOREAN = [
  'Noto Sans KR',
  'Noto Sans CJK KR',
  'Malgun Gothic',
  'Apple SD Gothic Neo',
  'NanumGothic',
  'Source Han Sans KR',
]
const JAPANESE = [
  'Noto Sans JP',
  'Noto Sans CJK JP',
  'Yu Gothic',
  'Hiragino Sans',
  'Meiryo',
  'IPAGothic',
  'TakaoPGothic',
  'VL Gothic',
  'Source Han Sans JP',
  'Droid Sans Fallback',
]
const CHINESE = [
  'Noto Sans SC',
  'Noto Sans CJK SC',
  'Microsoft YaHei',
  'PingFang SC',
  'Hiragino Sans GB',
  'WenQuanYi Micro Hei',
  'WenQuanYi Zen Hei',
  'Source Han Sans SC',
  'Droid Sans Fallback',
]
addScript(KOREAN, [0x1100, 0x11ff], [0x3130, 0x318f], [0xac00, 0xd7af])
addScript(JAPANESE, [0x3040, 0x30ff], [0x31f0, 0x31ff], [0xff66, 0xff9f])
const HAN = addScript(
  [...CHINESE, ...JAPANESE],
  [0x2e80, 0x2fdf],
  // Chinese characters in circles and squares
  [0x3200, 0x33ff],
  [0x3400, 0x4dbf],
  [0x4e00, 0x9fff],
  [0xf900, 0xfaff],
  [0x20000, 0x3ffff],
)
const FROM_JAPAN = [...JAPANESE, ...CHINESE]
const EMOJI = addScript(['Noto Color Emoji', 'Apple Color Emoji', 'Segoe UI Emoji'], [0x1f000, 0x1faff])
RANGES.sort((a, b) => a[0] - b[0])

export function scriptOf(codePoint: number): Script {
  if (codePoint < 0x250) return codePoint >= 0xc0 || ((codePoint | 32) - 97) >>> 0 < 26 ? EUROPEAN : 0
  let low = 0
  let high = RANGES.length - 1
  while (low <= high) {
    const mid = (low + high) >> 1
    const range = RANGES[mid]
    if (codePoint < range[0]) high = mid - 1
    else if (codePoint > range[1]) low = mid + 1
    else return range[2]
  }
  return 0
}

/** Matches an emoji that is shown in colour, either by default or because U+FE0F follows it. */
export const EMOJI_PATTERN = /\p{Emoji_Presentation}|\p{Emoji}\uFE0F/u

const KANA = /[\u3040-\u30ff]/
/** Matches full-width punctuation and letters, which are as wide as Chinese characters. */
const WIDE = /[\u3000-\u303f\ufe30-\ufe4f\uff00-\uffef]/

/**
 * Returns fallback fonts that are likely to have the characters of a cluster, in order of preference. For punctuation
 * and other characters that belong to no script, the neighbouring text decides. Some Chinese characters look different
 * in Japanese, so Japanese fonts come first if the paragraph contains Japanese letters.
 */
export function fallbackFamiliesFor(
  cluster: string,
  neighbouringText = '',
  paragraph = neighbouringText,
): readonly string[] {
  if (EMOJI_PATTERN.test(cluster)) return FAMILIES[EMOJI]
  let script = scriptOf(cluster.codePointAt(0) as number)
  if (!script && WIDE.test(cluster)) script = HAN
  for (const letter of script ? '' : neighbouringText) {
    const neighbour = scriptOf(letter.codePointAt(0) as number)
    // a symbol next to an emoji keeps the colour of the text
    if (neighbour !== EMOJI) script ||= neighbour
  }
  return script === HAN && KANA.test(paragraph) ? FROM_JAPAN : FAMILIES[script]
}

/**
 * Whether a text only has Latin letters and common punctuation. Such text runs left to right, is shaped as a whole and
 * can be broken at spaces only.
 */
export const isPlainLatin = (text: string): boolean => /^[ -~\u00a0-\u02af\u2018-\u201d\u2026]*$/.test(text)

export const hasRightToLeftText = (text: string): boolean =>
  /[\u0590-\u08ff\u200f\u202a-\u202e\u2066-\u2069\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u.test(
    text,
  )
