/*
 * Turns glyph records saved with a document into the same kind of layout that shaped text has,
 * with no shaping except for emoji. Lines are built first from the saved baselines, because each
 * run is then assigned to a line and cut at its end. Neighbouring glyphs are gathered into runs,
 * whose ids index a list of decoded outlines instead of glyphs in a font file. Style ids are
 * resolved against the current spec, and an unknown id falls back to the layer's own style.
 */
import { decodePath, EMPTY_PATH, type PathData } from '../../src/shared/look/path-data.ts'
import type { Baseline, DerivedTextData, Glyph } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { createOutlinedInstance } from './outlined-instance.ts'
import { changeCaseByStyle, changesCase, type ShapeCache } from './pieces.ts'
import type { RunStyle, TextSpec } from './text-spec.ts'
import type { Face, GlyphRun, TextDecorationBox, TextLayout, TextLine } from './text-types.ts'
import { fallbackFamiliesFor } from './writing-systems.ts'

/** Creates a text's layout from the glyph outlines stored in the document, for devices without its fonts. */
export function layoutFromStoredGlyphs(
  data: DerivedTextData,
  spec: TextSpec,
  doc: Doc,
  cache: ShapeCache,
): TextLayout {
  const lines = linesOf(data, spec)
  // Read before the runs are built, since looking up an emoji font there can raise the count. The
  // comparison at the end then tells whether this text raised it.
  const { awaitedFallbacks } = cache.fonts
  const runs = runsOf(data.glyphs ?? [], lines, spec, doc, cache)
  return {
    width: data.layoutSize?.x ?? 0,
    height: data.layoutSize?.y ?? 0,
    lines,
    runs,
    decorations: (data.decorations ?? []).flatMap(({ rects = [], styleID: style = 0 }) => {
      const { kind = 'SOLID', under = true } = spec.styles[styleIndex(spec, style)].decoration ?? {}
      return rects.map(
        ({ x, y, w, h }): TextDecorationBox => ({ x, y, width: w, height: h, kind, under, style, line: 0 }),
      )
    }),
    links: (data.hyperlinkBoxes ?? []).flatMap(({ bounds, hyperlinkID: style = 0 }) =>
      bounds ? [{ x: bounds.x, y: bounds.y, width: bounds.w, height: bounds.h, style, from: 0, to: 0 }] : [],
    ),
    truncatedAt: data.truncationStartIndex ?? -1,
    substituted: true,
    // Emoji have no stored outlines, so they need a font
    awaitsFallback: cache.fonts.awaitedFallbacks > awaitedFallbacks,
  }
}

const styleIndex = ({ styles }: TextSpec, id = 0) =>
  Math.max(
    0,
    styles.findIndex((style) => style.id === id),
  )

function linesOf({ baselines, derivedLines }: DerivedTextData, { characters }: TextSpec): TextLine[] {
  let paragraph = 0
  // Without baselines a single line of zeros stands in, so that `runsOf` can always read
  // `lines[line]`.
  return (baselines?.length ? baselines : [{} as Baseline]).map((baseline) => {
    const { position, width = 0, lineY = 0, lineHeight = 0, lineAscent = 0 } = baseline
    const { firstCharacter: from = 0, endCharacter: to = 0 } = baseline
    const last = to >= characters.length || characters[to - 1] === '\n'
    const line = {
      from,
      to,
      x: position?.x ?? 0,
      width,
      top: lineY,
      height: lineHeight,
      baseline: position?.y ?? lineY + lineAscent,
      ascent: lineAscent,
      paragraph,
      rtl: derivedLines?.[paragraph]?.directionality === 'RTL',
      last,
    }
    if (last) paragraph++
    return line
  })
}

function runsOf(
  glyphs: readonly Glyph[],
  lines: readonly TextLine[],
  spec: TextSpec,
  doc: Doc,
  cache: ShapeCache,
): GlyphRun[] {
  const outlines: PathData[] = []
  // The instances look outlines up on demand, so they can be created while the list is still
  // empty.
  const outlined = spec.styles.map(({ family, style }) =>
    createOutlinedInstance({ ...MISSING_FACE, family, style }, (id) => outlines[id]),
  )
  const ids = new Map<number | undefined, number>()
  const idOf = ({ commandsBlob: blob }: Glyph) => {
    // `push` returns the new length, so one less is the index of the added outline. Glyphs that
    // share a blob share an id, and those without a blob share an empty path.
    if (!ids.has(blob))
      ids.set(blob, outlines.push(outlineOf(blob === undefined ? null : doc.blob(blob))) - 1)
    return ids.get(blob) as number
  }
  // A glyph stores only where its characters begin, so they end where the next higher start is. In
  // "office" with an "ffi" ligature the starts are 0, 1, 4 and 5, so the ligature covers 1 to 4.
  const starts = [...new Set(glyphs.map((glyph) => glyph.firstCharacter ?? 0))].sort((a, b) => a - b)
  const ends = new Map(starts.map((start, i) => [start, starts[i + 1] ?? spec.characters.length]))
  const runs: GlyphRun[] = []
  let line = 0
  // `i = end++` starts the next run at the old end and leaves `end` one past it, so a run has at
  // least one glyph.
  for (let i = 0, end = 1; i < glyphs.length; i = end++) {
    const first = glyphs[i]
    const from = first.firstCharacter
    // The line only moves forward, and a glyph without a character stays on the current one.
    while (from !== undefined && from >= lines[line].to && line + 1 < lines.length) line++
    while (end < glyphs.length && continuesRun(glyphs[end - 1], glyphs[end], lines[line])) end++
    const own = glyphs.slice(i, end)
    const picture = first.emojiCodePoints?.length ? emojiGlyphOf(first, cache) : null
    const last = own[own.length - 1].firstCharacter ?? 0
    // A newline that ends the line is left out of the run's range.
    const feed = spec.characters[lines[line].to - 1] === '\n' ? 1 : 0
    const style = styleIndex(spec, first.styleID)
    const run: GlyphRun = {
      instance: picture?.instance ?? outlined[style],
      size: first.fontSize ?? 12,
      style: first.styleID ?? 0,
      from: from ?? 0,
      to: Math.min(ends.get(last) ?? last + 1, lines[line].to - feed),
      ids: picture ? Uint16Array.of(picture.id) : Uint16Array.from(own, idOf),
      x: first.position?.x ?? 0,
      positions: Float32Array.from(own.flatMap(({ position }) => [position?.x ?? 0, position?.y ?? 0])),
      advances: Float32Array.from(own, ({ advance }) => advance ?? 0),
      clusters: Uint32Array.from(own, ({ firstCharacter }) => firstCharacter ?? 0),
      rotations: own.some(({ rotation }) => rotation) ? Float32Array.from(own, (g) => g.rotation ?? 0) : null,
      line,
      level: 0,
      added: from === undefined,
    }
    // An added glyph stands for no character of the text, so there is nothing to change the case
    // of.
    runs.push(run.added ? run : withShownCase(run, spec.characters, spec.styles[style]))
  }
  return runs
}

/** Adds the characters that a run shows if its style changes their case. Only exports read and so compute them. */
function withShownCase(run: GlyphRun, text: string, style: RunStyle): GlyphRun {
  if (!changesCase(style)) return run
  const { from, to, clusters } = run
  // Properties defined this way aren't enumerable: copying a run with a spread would lose them.
  return Object.defineProperties(run, {
    says: { get: () => changeCaseByStyle(text, from, to, style).cased },
    signs: {
      get() {
        const { map } = changeCaseByStyle(text, from, to, style)
        // `sign` never goes back, which works because `continuesRun` keeps clusters in ascending
        // order. With a map of [0, 0, 1], where one character became two, offset 1 gives sign 2.
        let sign = 0
        return clusters.map((at) => {
          while (map && map[sign] < at - from) sign++
          return map ? sign : at - from
        })
      },
    },
  })
}

/** Whether a glyph continues the run of the preceding glyph. */
function continuesRun(before: Glyph, glyph: Glyph, line: TextLine): boolean {
  // Equal indexes continue a run, as several glyphs may belong to one character.
  const [was, is] = [before.firstCharacter, glyph.firstCharacter]
  if (was === undefined || is === undefined || is < was || is > was + MAX_INDEX_STEP || is >= line.to)
    return false
  // An emoji gets a run to itself because its instance comes from another font.
  if (before.emojiCodePoints?.length || glyph.emojiCodePoints?.length) return false
  return before.styleID === glyph.styleID && before.fontSize === glyph.fontSize
}

/**
 * Maximum difference between the character indexes of neighbouring glyphs in a run, which allows for ligatures. A
 * larger difference means that there is text of the other direction between them.
 */
const MAX_INDEX_STEP = 3

/** Returns an emoji's glyph from a font on this device, because emoji have no outlines that could be stored. */
function emojiGlyphOf({ emojiCodePoints = [], fontSize = 12 }: Glyph, cache: ShapeCache) {
  // `String.fromCodePoint` throws a RangeError for values above 0x10ffff.
  const text = String.fromCodePoint(...emojiCodePoints.slice(0, 32).filter((point) => point <= 0x10ffff))
  const instance = cache.fonts.fallbackInstanceFor(text, 'Regular', fontSize, fallbackFamiliesFor(text))
  // Without an instance the caller falls back to the stored outline, which is empty if the glyph
  // has no blob.
  return instance && { instance, id: cache.shape(instance, text, false, [], '').ids[0] }
}

const decoded = new WeakMap<Uint8Array, PathData>()

function outlineOf(bytes: Uint8Array | null): PathData {
  if (!bytes) return EMPTY_PATH
  let path = decoded.get(bytes)
  // A path that can't be decoded is remembered as empty, so it isn't tried again for the same
  // bytes.
  if (!path) decoded.set(bytes, (path = decodePath(bytes) ?? EMPTY_PATH))
  return path
}

/**
 * `runsOf` replaces the family and style for each text style. With one unit per em the metrics are
 * fractions of the font size: at size 20, an underline thickness of 0.05 is 1 pixel.
 */
const MISSING_FACE: Face = {
  id: -1,
  bytes: new Uint8Array(0),
  index: 0,
  family: '',
  style: 'Regular',
  upem: 1,
  metrics: {
    ascent: 1,
    descent: 0.25,
    lineGap: 0,
    capHeight: 0.7,
    xHeight: 0.5,
    underlineOffset: 0.1,
    underlineThickness: 0.05,
    strikeOffset: 0.3,
    strikeThickness: 0.05,
  },
  axes: [],
  named: [],
  features: [],
  builtIn: false,
}
