import bidiFactory from 'bidi-js'
import { parseStyleName } from '../../src/shared/fonts/match.ts'
import { fontStyleNameFor } from '../../src/shared/text/styles.ts'
import { splitGraphemes } from '../../src/shared/text-rules.ts'
import type { Fonts } from './fonts.ts'
import { type Feature, type Shaped, tagNumber } from './harfbuzz.ts'
import { isLineEnd } from './line-breaks.ts'
import type { RunStyle } from './text-spec.ts'
import type { FaceInstance } from './text-types.ts'
import {
  EMOJI_PATTERN,
  fallbackFamiliesFor,
  hasRightToLeftText,
  isPlainLatin,
  type Script,
  scriptOf,
} from './writing-systems.ts'

/** A piece of text with the same font instance, size, features, script and direction, which is shaped as a whole. */
export interface ShapedPiece {
  from: number
  to: number
  style: RunStyle
  instance: FaceInstance
  /** The font instance that the style names. `instance` differs from it if that font lacks the characters. */
  primary: FaceInstance
  size: number
  /** OpenType features from the style, plus those for small capitals. */
  features: readonly Feature[]
  featureKey: string
  /** The text that was shaped. Changing its case can make it differ from the document's text: "ß" becomes "SS". */
  text: string
  /**
   * For each UTF-16 unit of `text`: index of the unit in the original piece from which it was made. Null if the indexes
   * are the same.
   */
  map: Uint32Array | null
  shaped: Shaped
  level: number
  /** Whether this is a tab character. Its initial width is that of four spaces. */
  tab: boolean
}

const bidi = bidiFactory()

/** Caches shaped text in em, so that equal texts share their glyphs at all font sizes. */
export class ShapeCache {
  /**
   * Results by font instance, direction and features, then by text. When `young` is full, it becomes `old`, and the
   * previous `old` is dropped.
   */
  private young = new Map<number | string, Map<string, Shaped>>()
  private old = new Map<number | string, Map<string, Shaped>>()
  private bytes = 0

  constructor(
    readonly fonts: Fonts,
    private limit = 64 << 20,
  ) {}

  shape(
    instance: FaceInstance,
    text: string,
    rtl: boolean,
    features: readonly Feature[],
    key: string,
  ): Shaped {
    const kind = rtl || key ? `${instance.id}${rtl ? '<' : '>'}${key}` : instance.id
    let kept = this.young.get(kind)
    if (!kept) this.young.set(kind, (kept = new Map()))
    const known = kept.get(text)
    if (known) return known
    const shaped = this.old.get(kind)?.get(text) ?? this.fonts.shape(instance, text, rtl, features)
    kept.set(text, shaped)
    this.bytes += 400 + text.length * 2 + shaped.ids.length * 11
    if (this.bytes > this.limit / 2) this.dropUnused()
    return shaped
  }

  /** Removes cached results that weren't used since the last call. Existing text layouts keep their results. */
  private dropUnused() {
    this.old = this.young
    this.young = new Map()
    this.bytes = 0
  }

  clear() {
    this.dropUnused()
    this.old.clear()
  }
}

export interface BidiLevels {
  /** The bidirectional embedding level of each UTF-16 unit of the paragraph, or null if all text runs left to right. */
  levels: Uint8Array | null
  rtl: boolean
}

const LEFT_TO_RIGHT: BidiLevels = { levels: null, rtl: false }

/** Returns the direction of a paragraph and of the text in it, by the Unicode bidirectional algorithm. */
export function bidiLevelsOf(paragraph: string, intent: 'AUTO' | 'LTR' | 'RTL'): BidiLevels {
  if (intent !== 'RTL' && !hasRightToLeftText(paragraph)) return LEFT_TO_RIGHT
  const asked = intent === 'AUTO' ? undefined : intent === 'RTL' ? 'rtl' : 'ltr'
  const { levels, paragraphs } = bidi.getEmbeddingLevels(paragraph, asked)
  const rtl = paragraphs.length ? (paragraphs[0].level & 1) === 1 : intent === 'RTL'
  return { levels, rtl }
}

/**
 * The text that is being cut into pieces, which is a part of a paragraph in one style, and the pieces created so far.
 */
interface ShapingContext {
  cache: ShapeCache
  text: string
  style: RunStyle
  instance: FaceInstance
  out: ShapedPiece[]
  flags: number
}

/** Flag: the font that the style names is missing, and another one replaces it. */
export const HAS_SUBSTITUTE_FONT = 1
/**
 * Flag: some characters come from a fallback font, or no font has them. Loading another font may change how they look.
 */
const HAS_FALLBACK_FONTS = 2
/** Flag: no loaded font has some of the characters. */
export const LACKS_GLYPHS = 4
/** Flag: a more suitable fallback font is still loading. */
export const AWAITS_FALLBACK = 8

/**
 * Cuts a part of a paragraph that has a single style into pieces, shapes them and appends them to `shapedPieces`.
 * Returns the flags `HAS_SUBSTITUTE_FONT`, `HAS_FALLBACK_FONTS` and `LACKS_GLYPHS`.
 */
export function shapeStyledText(
  cache: ShapeCache,
  text: string,
  from: number,
  to: number,
  style: RunStyle,
  levels: BidiLevels,
  paragraphFrom: number,
  shapedPieces: ShapedPiece[],
): number {
  const { instance, substitute } = cache.fonts.resolveInstance(
    style.family,
    style.style,
    style.size,
    style.variations,
    style.ownOpticalSize,
  )
  cache.fonts.request(style.family, style.style)
  const cut: ShapingContext = {
    cache,
    text,
    style,
    instance,
    out: shapedPieces,
    flags: substitute ? HAS_SUBSTITUTE_FONT : 0,
  }
  const level0 = levels.rtl ? 1 : 0
  if (!levels.levels && isPlainLatin(text.slice(from, to))) {
    shapeWithCase(cut, from, to, level0)
    return cut.flags
  }
  let start = from
  let script: Script = 0
  let level = levels.levels ? levels.levels[from - paragraphFrom] : level0
  for (let i = from; i < to; i++) {
    const unit = text.charCodeAt(i)
    if (unit === 9 || isLineEnd(unit)) {
      if (i > start) shapeWithCase(cut, start, i, level)
      if (unit === 9) shapedPieces.push(createTabPiece(cache, i, style, instance, level))
      start = i + 1
      script = 0
      if (levels.levels && start < to) level = levels.levels[start - paragraphFrom]
      continue
    }
    const codePoint = unit < 0xd800 || unit > 0xdbff ? unit : (text.codePointAt(i) as number)
    const own = codePoint < 128 && script === 1 ? 0 : scriptOf(codePoint)
    const ownLevel = levels.levels ? levels.levels[i - paragraphFrom] : level0
    if ((own && script && own !== script) || ownLevel !== level) {
      if (i > start) shapeWithCase(cut, start, i, level)
      start = i
      script = own
      level = ownLevel
    } else if (own) script = own
    if (codePoint > 0xffff) i++
  }
  if (to > start) shapeWithCase(cut, start, to, level)
  return cut.flags
}

function createTabPiece(
  cache: ShapeCache,
  index: number,
  style: RunStyle,
  instance: FaceInstance,
  level: number,
): ShapedPiece {
  const space = cache.shape(instance, ' ', false, [], '')
  const shaped: Shaped = {
    ids: space.ids,
    advances: Float32Array.of(space.width * 4),
    offsets: null,
    clusters: Uint32Array.of(0),
    unsafe: null,
    width: space.width * 4,
  }
  return {
    from: index,
    to: index + 1,
    style,
    instance,
    primary: instance,
    size: style.size,
    features: [],
    featureKey: '',
    text: '\t',
    map: null,
    shaped,
    level,
    tab: true,
  }
}

/** Relative size of capitals that replace small capitals in fonts without them. */
const SMALL_CAPITAL = 0.8

function shapeWithCase(context: ShapingContext, from: number, to: number, level: number) {
  const { style } = context
  const source = context.text.slice(from, to)
  const plain = (shown: string, map: Uint32Array | null) =>
    shapeWithFallbacks(context, { shown, map, from, to, size: style.size, level, features: style.features })
  if (style.textCase === 'ORIGINAL') return plain(source, null)
  if (style.textCase === 'SMALL_CAPS' || style.textCase === 'SMALL_CAPS_FORCED')
    return shapeSmallCapitals(context, source, from, to, level)
  const { cased, map } = changeCaseByStyle(context.text, from, to, style)
  plain(cased, map)
}

/** Whether a style shows capitals instead of lower-case letters or the reverse. Small capitals don't count. */
export const changesCase = ({ textCase }: RunStyle): boolean =>
  textCase === 'UPPER' || textCase === 'LOWER' || textCase === 'TITLE'

/**
 * Returns a part of a text as it is shown by a style that changes its case. `map` has the original index of each
 * character in this part. It is null if no index has changed.
 */
export function changeCaseByStyle(text: string, from: number, to: number, { textCase, turkish }: RunStyle) {
  const source = text.slice(from, to)
  const { capital, upper, lower } = caseRulesAt(text, from, turkish)
  if (textCase === 'UPPER') return changeCase(source, upper)
  if (textCase === 'LOWER') return changeCase(source, lower)
  return changeCase(source, (letter, i) => (startsWord(text, from + i) ? capital(letter) : letter))
}

/** Letters that occur only in Turkish and related languages. They are the only hint at the language of a text. */
const TURKISH = /[ıİğĞşŞ]/

function paragraphTextAt(text: string, at: number): string {
  const end = text.indexOf('\n', at)
  return text.slice(text.lastIndexOf('\n', at) + 1, end < 0 ? undefined : end)
}

const GREEK_WORDS = /\p{Script=Greek}[\p{Script=Greek}\p{M}]*/gu

/**
 * Converts Greek words to capitals, which have no accents. Needs whole words, because a diaeresis may have to be added
 * depending on the neighbouring letters.
 */
const withGreekCapitals = (paragraph: string) =>
  paragraph.replace(GREEK_WORDS, (word) => {
    const capitals = word.toLocaleUpperCase('el')
    return capitals.length === word.length ? capitals : word
  })

/**
 * Returns functions that change the case of characters after `index` by the rules of the paragraph's language. In
 * Turkish, "i" becomes "İ" and "I" becomes "ı"; a Greek sigma at the end of a word becomes "ς".
 */
function caseRulesAt(text: string, index: number, isTurkish = false) {
  const paragraph = paragraphTextAt(text, index)
  const turkish = isTurkish || TURKISH.test(paragraph)
  const ahead = index - text.lastIndexOf('\n', index) - 1
  const capitals = withGreekCapitals(paragraph)
  const capital = (letter: string) => (turkish && letter === 'i' ? 'İ' : letter.toUpperCase())
  return {
    /** Converts a letter to a capital, without the special rules for Greek words in capitals. */
    capital,
    upper: (letter: string, i: number) => capital(capitals.slice(ahead + i, ahead + i + letter.length)),
    lower(letter: string, i: number) {
      if (letter === 'İ') return 'i'
      if (turkish && letter === 'I') return 'ı'
      const place = index + i
      return letter === 'Σ' && !startsWord(text, place) && endsWord(text, place) ? 'ς' : letter.toLowerCase()
    },
  }
}

/** Matches lower-case letters together with their combining marks, because both must be shaped together. */
const SMALL_LETTERS = /(?:\p{Ll}\p{M}*)+/gu
const LETTERS = /(?:\p{L}\p{M}*)+/gu

function shapeSmallCapitals(
  context: ShapingContext,
  source: string,
  from: number,
  to: number,
  level: number,
) {
  const { style, instance } = context
  const wanted = style.textCase === 'SMALL_CAPS' ? ['smcp'] : ['smcp', 'c2sc']
  if (wanted.every((tag) => instance.face.features.includes(tag))) {
    const features = [...style.features, ...wanted.map((tag) => ({ tag, value: 1 }))]
    shapeWithFallbacks(context, { shown: source, map: null, from, to, size: style.size, level, features })
    return
  }
  const { features } = style
  const { upper } = caseRulesAt(context.text, from, style.turkish)
  let at = 0
  const addPlain = (end: number) => {
    if (end > at) {
      const shown = source.slice(at, end)
      shapeWithFallbacks(context, {
        shown,
        map: null,
        from: from + at,
        to: from + end,
        size: style.size,
        level,
        features,
      })
    }
  }
  for (const match of source.matchAll(style.textCase === 'SMALL_CAPS' ? SMALL_LETTERS : LETTERS)) {
    addPlain(match.index)
    at = match.index + match[0].length
    const { cased, map } = changeCase(match[0], (letter, i) => upper(letter, match.index + i))
    const size = style.size * SMALL_CAPITAL
    shapeWithFallbacks(context, {
      shown: cased,
      map,
      from: from + match.index,
      to: from + at,
      size,
      level,
      features,
    })
  }
  addPlain(source.length)
}

const startsWord = (text: string, at: number) => at === 0 || !/[\p{L}\p{N}\p{M}'’]/u.test(text[at - 1])

const endsWord = (text: string, at: number) => !/^[\p{L}\p{M}]/u.test(text.slice(at + 1, at + 3))

function changeCase(source: string, change: (letter: string, index: number) => string) {
  let cased = ''
  const indexes: number[] = []
  let same = true
  let at = 0
  for (const letter of source) {
    const changed = change(letter, at)
    if (changed.length !== letter.length) same = false
    for (let i = 0; i < changed.length; i++) indexes.push(at + Math.min(i, letter.length - 1))
    cased += changed
    at += letter.length
  }
  return { cased, map: same ? null : Uint32Array.from(indexes) }
}

const WEIGHT = tagNumber('wght')

interface ShapingSpan {
  shown: string
  map: Uint32Array | null
  from: number
  to: number
  size: number
  level: number
  features: readonly Feature[]
}

/**
 * Returns the style to request from fallback fonts. A custom weight of a variable font has no style name, so the
 * nearest named weight is used.
 */
function fallbackStyleFor({ style, variations }: RunStyle): string {
  const weight = variations?.find(({ axisTag }) => axisTag === WEIGHT)?.value
  if (weight === undefined) return style
  const nearest = Math.min(900, Math.max(100, Math.round(weight / 100) * 100))
  return fontStyleNameFor(nearest, parseStyleName(style).italic)
}

/** Shapes a piece of text. Characters that the style's font lacks get glyphs from fallback fonts. */
function shapeWithFallbacks(context: ShapingContext, span: ShapingSpan) {
  const { cache, style, instance, out } = context
  const { shown, map, from, to, size, level, features } = span
  const key = features === style.features ? style.featureKey : features.map((f) => f.tag + f.value).join()
  const add = (text: string, own: Uint32Array | null, a: number, b: number, face: FaceInstance) => {
    const shaped = cache.shape(face, text, (level & 1) === 1, features, key)
    out.push({
      from: a,
      to: b,
      style,
      instance: face,
      primary: instance,
      size,
      features,
      featureKey: key,
      text,
      map: own,
      shaped,
      level,
      tab: false,
    })
  }
  const pictures = !isPlainLatin(shown) && EMOJI_PATTERN.test(shown)
  if (!pictures && cache.fonts.hasGlyphsFor(instance, shown)) return add(shown, map, from, to, instance)
  context.flags |= HAS_FALLBACK_FONTS
  const sourceAt = (i: number) => (i >= shown.length ? to : from + (map ? map[i] : i))
  const paragraph = paragraphTextAt(context.text, from)
  const wanted = fallbackStyleFor(style)
  let start = 0
  let face = instance
  const { awaitedFallbacks } = cache.fonts
  for (const { segment, index } of splitGraphemes(shown)) {
    const own = !(pictures && EMOJI_PATTERN.test(segment)) && cache.fonts.hasGlyphsFor(instance, segment)
    const found = own
      ? instance
      : cache.fonts.fallbackInstanceFor(
          segment,
          wanted,
          style.size,
          fallbackFamiliesFor(segment, shown, paragraph),
        )
    if (!found) context.flags |= LACKS_GLYPHS
    const next = found ?? browserInstanceFor(cache.fonts, segment, wanted) ?? instance
    if (next !== face && index > start) {
      add(shown.slice(start, index), sliceIndexMap(map, start, index), sourceAt(start), sourceAt(index), face)
      start = index
    }
    face = next
  }
  if (cache.fonts.awaitedFallbacks > awaitedFallbacks) context.flags |= AWAITS_FALLBACK
  add(shown.slice(start), sliceIndexMap(map, start, shown.length), sourceAt(start), to, face)
}

/**
 * Returns a font instance that uses the browser's own text drawing, or null for emoji and private-use characters, which
 * it can't outline correctly.
 */
const browserInstanceFor = (fonts: Fonts, cluster: string, style: string) =>
  EMOJI_PATTERN.test(cluster) || /\p{Co}/u.test(cluster) ? null : fonts.browserDrawnInstance(style)

function sliceIndexMap(map: Uint32Array | null, from: number, to: number): Uint32Array | null {
  if (!map) return null
  const first = map[from]
  return map.slice(from, to).map((i) => i - first)
}
