/*
 * Turns text of one style into shaped pieces, appended to a list in text order. `directionOf`
 * finds the bidi levels of a paragraph, and `shapeStretch` cuts at tabs, line ends and changes of
 * script or level. Each part then has its letter case applied and is divided among the faces that
 * cover it. All shaping goes through `ShapeCache`, so equal text in the same instance, direction
 * and features is shaped once. What went wrong with fonts is gathered as flags on the shared
 * `Cut`.
 */
import bidiFactory from 'bidi-js'
import { isLineEnd } from './breaks.ts'
import type { Fonts } from './fonts.ts'
import type { Feature, Shaped } from './harfbuzz.ts'
import { familiesFor, PICTURE, runsRightToLeft, type Script, scriptOf } from './scripts.ts'
import type { RunStyle } from './spec.ts'
import type { FaceInstance } from './types.ts'

/** A stretch of one instance, size, feature set, script and direction, shaped as a whole. */
export interface Piece {
  from: number
  to: number
  style: RunStyle
  instance: FaceInstance
  size: number
  /** What was shaped, where that differs from the text itself ("ß" becomes "SS"). */
  text: string
  /** Per UTF-16 unit of `text`: the unit of the piece it comes from; null when they are the same. */
  map: Uint32Array | null
  shaped: Shaped
  /**
   * Bidi embedding level; an odd one means right to left.
   */
  level: number
  /** A tab, wide as four spaces. */
  tab: boolean
}

const bidi = bidiFactory()

/** Shaped stretches in em, shared by equal texts and all sizes. */
export class ShapeCache {
  private kept = new Map<string, Shaped>()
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
    // The size is left out, as results are in em. Whatever else changes the result must be in
    // here, or one text would get the glyphs of another.
    const id = `${instance.id}${rtl ? '<' : '>'}${key}|${text}`
    const known = this.kept.get(id)
    if (known) return known
    const shaped = this.fonts.hb.shape(this.fonts.fontOf(instance), text, rtl, features)
    this.kept.set(id, shaped)
    // An estimate: ten letters that become ten glyphs count as 160 + 20 + 110 = 290 bytes.
    this.bytes += 160 + text.length * 2 + shaped.ids.length * 11
    if (this.bytes > this.limit) this.drop()
    return shaped
  }

  /** The older half goes; laid-out texts keep what they hold. */
  private drop() {
    // A map lists its keys in order of insertion, so the first ones are the oldest, however
    // recently they were used. Of five entries two go.
    let left = this.kept.size >> 1
    for (const id of this.kept.keys()) {
      if (left-- <= 0) break
      this.kept.delete(id)
    }
    // Entries aren't weighed one by one; half of them are taken for half of the bytes.
    this.bytes /= 2
  }

  clear() {
    this.kept.clear()
    this.bytes = 0
  }
}

export interface Levels {
  /** Per UTF-16 unit of the paragraph; null when all run left to right. */
  levels: Uint8Array | null
  rtl: boolean
}

export function directionOf(paragraph: string, intent: 'AUTO' | 'LTR' | 'RTL'): Levels {
  // Skips the bidi algorithm for plain left-to-right text. An intent of RTL needs it even then,
  // because Latin words get a level of their own inside such a paragraph.
  if (intent !== 'RTL' && !runsRightToLeft(paragraph)) return { levels: null, rtl: false }
  const asked = intent === 'AUTO' ? undefined : intent === 'RTL' ? 'rtl' : 'ltr'
  const { levels, paragraphs } = bidi.getEmbeddingLevels(paragraph, asked)
  // The base direction is that of the first paragraph found; without one, only an explicit RTL
  // counts.
  const rtl = paragraphs.length ? (paragraphs[0].level & 1) === 1 : intent === 'RTL'
  return { levels, rtl }
}

/** One style's part of a paragraph while it is cut into pieces. */
interface Cut {
  cache: ShapeCache
  text: string
  style: RunStyle
  instance: FaceInstance
  out: Piece[]
  flags: number
}

/** Another face stands in for the one a style names. */
export const SUBSTITUTED = 1
/** Some letters come from other faces, or from none: the next font that arrives may change them. */
export const PATCHED = 2
/** Some letters come from no face. */
export const LACKING = 4

/** Cuts a stretch of one style into pieces and shapes them; answers the flags above. */
export function shapeStretch(
  cache: ShapeCache,
  text: string,
  from: number,
  to: number,
  style: RunStyle,
  levels: Levels,
  paragraphFrom: number,
  out: Piece[],
): number {
  const { instance, substitute } = cache.fonts.resolve(
    style.family,
    style.style,
    style.size,
    style.variations,
    style.ownOpticalSize,
  )
  cache.fonts.request(style.family, style.style)
  const cut: Cut = { cache, text, style, instance, out, flags: substitute ? SUBSTITUTED : 0 }
  const level0 = levels.rtl ? 1 : 0
  let start = from
  let script: Script = 0
  // Levels are indexed from the start of the paragraph, `text` from its own start, hence the
  // subtraction here and below.
  let level = levels.levels ? levels.levels[from - paragraphFrom] : level0
  for (let i = from; i < to; i++) {
    const unit = text.charCodeAt(i)
    // Neither tabs nor line ends are shaped with their neighbours. A tab gets a piece of its own,
    // a line end none at all.
    if (unit === 9 || isLineEnd(unit)) {
      if (i > start) addCased(cut, start, i, level)
      if (unit === 9) out.push(tabPiece(cache, i, style, instance, level))
      start = i + 1
      script = 0
      if (levels.levels && start < to) level = levels.levels[start - paragraphFrom]
      continue
    }
    const codePoint = unit < 0xd800 || unit > 0xdbff ? unit : (text.codePointAt(i) as number)
    // 0 stands for a character that fits any script: it never causes a cut. ASCII inside a stretch
    // of script 1 is treated so without a lookup.
    const own = codePoint < 128 && script === 1 ? 0 : scriptOf(codePoint)
    const ownLevel = levels.levels ? levels.levels[i - paragraphFrom] : level0
    // A stretch that has no script yet takes the first one it meets instead of being cut there.
    if ((own && script && own !== script) || ownLevel !== level) {
      if (i > start) addCased(cut, start, i, level)
      start = i
      script = own
      level = ownLevel
    } else if (own) script = own
    // Steps over the second half of a surrogate pair, which was read with the first.
    if (codePoint > 0xffff) i++
  }
  if (to > start) addCased(cut, start, to, level)
  return cut.flags
}

function tabPiece(
  cache: ShapeCache,
  at: number,
  style: RunStyle,
  instance: FaceInstance,
  level: number,
): Piece {
  // Shaped without features or direction, so all tabs of an instance share one cache entry. A
  // space of 0.25 em makes a tab of 1 em, which is 16 pixels at size 16.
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
    from: at,
    to: at + 1,
    style,
    instance,
    size: style.size,
    text: '\t',
    map: null,
    shaped,
    level,
    tab: true,
  }
}

/** Small capitals of a face without them are capitals of this size. */
const SMALL_CAPITAL = 0.8

function addCased(cut: Cut, from: number, to: number, level: number) {
  const { style } = cut
  const source = cut.text.slice(from, to)
  const plain = (shown: string, map: Uint32Array | null) =>
    addCovered(cut, { shown, map, from, to, size: style.size, level, features: style.features })
  if (style.textCase === 'ORIGINAL') return plain(source, null)
  if (style.textCase === 'SMALL_CAPS' || style.textCase === 'SMALL_CAPS_FORCED')
    return addSmallCapitals(cut, source, from, to, level)
  // In the remaining case only letters that start a word change. That is looked up in the whole
  // text, since a stretch may begin in the middle of a word.
  const { cased, map } =
    style.textCase === 'UPPER'
      ? changeCase(source, (letter) => letter.toUpperCase())
      : style.textCase === 'LOWER'
        ? changeCase(source, (letter) => letter.toLowerCase())
        : changeCase(source, (letter, i) => (startsWord(cut.text, from + i) ? letter.toUpperCase() : letter))
  plain(cased, map)
}

function addSmallCapitals(cut: Cut, source: string, from: number, to: number, level: number) {
  const { style, instance } = cut
  const wanted = style.textCase === 'SMALL_CAPS' ? ['smcp'] : ['smcp', 'c2sc']
  // The face's own small capitals are used only if it has every wanted feature; otherwise they are
  // imitated below with scaled capitals.
  if (wanted.every((tag) => instance.face.features.includes(tag))) {
    const features = [...style.features, ...wanted.map((tag) => ({ tag, value: 1 }))]
    addCovered(cut, { shown: source, map: null, from, to, size: style.size, level, features })
    return
  }
  const { features } = style
  let at = 0
  const addPlain = (end: number) => {
    if (end > at) {
      const shown = source.slice(at, end)
      addCovered(cut, {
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
  // Cuts out the letters to shrink. With SMALL_CAPS, "Ab" at size 20 gives "A" at 20 and "B" at
  // 16; the forced kind shrinks both.
  for (const match of source.matchAll(style.textCase === 'SMALL_CAPS' ? /\p{Ll}+/gu : /\p{L}+/gu)) {
    addPlain(match.index)
    // Moved on before the piece is added, because `at` also serves as its end.
    at = match.index + match[0].length
    const { cased, map } = changeCase(match[0], (letter) => letter.toUpperCase())
    const size = style.size * SMALL_CAPITAL
    addCovered(cut, { shown: cased, map, from: from + match.index, to: from + at, size, level, features })
  }
  addPlain(source.length)
}

/**
 * Apostrophes count as part of a word, so the "t" of "don't" stays small.
 */
const startsWord = (text: string, at: number) => at === 0 || !/[\p{L}\p{N}\p{M}'’]/u.test(text[at - 1])

/**
 * Goes by code point and notes for each resulting unit where it came from. "aß" in capitals is
 * "ASS" with the indexes 0, 1, 1. If every letter keeps its length, positions agree and no map is
 * needed.
 */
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

const graphemes = new Intl.Segmenter('en', { granularity: 'grapheme' })

/**
 * `from` and `to` are positions in the source text, while `map` is relative to `from` and has one
 * entry per unit of `shown`, which may be longer.
 */
interface Stretch {
  shown: string
  map: Uint32Array | null
  from: number
  to: number
  size: number
  level: number
  features: readonly Feature[]
}

/** Shapes a stretch, with other faces where the first one lacks a cluster. */
function addCovered(cut: Cut, stretch: Stretch) {
  const { cache, style, instance, out } = cut
  const { shown, map, from, to, size, level, features } = stretch
  // Features that differ from the style's need a key of their own, or the cache would answer with
  // glyphs shaped without them.
  const key = features === style.features ? style.featureKey : features.map((f) => f.tag + f.value).join()
  const add = (text: string, own: Uint32Array | null, a: number, b: number, face: FaceInstance) => {
    const shaped = cache.shape(face, text, (level & 1) === 1, features, key)
    out.push({ from: a, to: b, style, instance: face, size, text, map: own, shaped, level, tab: false })
  }
  const pictures = PICTURE.test(shown)
  // The usual case: one face has everything, and no graphemes need to be looked at.
  if (!pictures && cache.fonts.covers(instance, shown)) return add(shown, map, from, to, instance)
  cut.flags |= PATCHED
  // Leads from an index in `shown` back to the source. With `from` 10 and "ASS" made from "aß",
  // index 2 gives 11; the end gives `to`.
  const sourceAt = (i: number) => (i >= shown.length ? to : from + (map ? map[i] : i))
  let start = 0
  let face = instance
  for (const { segment, index } of graphemes.segment(shown)) {
    // Pictures are sent to the fallback even if the style's face covers them.
    const own = !(pictures && PICTURE.test(segment)) && cache.fonts.covers(instance, segment)
    const found = own
      ? instance
      : cache.fonts.fallback(segment, style.style, style.size, familiesFor(segment))
    if (!found) cut.flags |= LACKING
    // What no face has stays with the style's instance, so that its text still belongs to a piece.
    const next = found ?? instance
    // Neighbouring graphemes of the same face stay in one piece and are shaped together. The
    // second condition prevents an empty piece when the very first grapheme needs another face.
    if (next !== face && index > start) {
      add(shown.slice(start, index), sliceMap(map, start, index), sourceAt(start), sourceAt(index), face)
      start = index
    }
    face = next
  }
  add(shown.slice(start), sliceMap(map, start, shown.length), sourceAt(start), to, face)
}

function sliceMap(map: Uint32Array | null, from: number, to: number): Uint32Array | null {
  if (!map) return null
  // Makes the indexes relative to the new piece: the last two entries of 0, 1, 1 become 0, 0, as
  // the piece's `from` already holds the difference.
  const first = map[from]
  return map.slice(from, to).map((i) => i - first)
}
