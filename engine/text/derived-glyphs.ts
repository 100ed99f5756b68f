import { isText } from '../../src/shared/document/layer-kinds.ts'
import { parseStyleName } from '../../src/shared/fonts/match.ts'
import { encodePath } from '../../src/shared/look/path-data.ts'
import type {
  Baseline,
  DerivedTextData,
  FontMetaData,
  Glyph,
  NodeChange,
} from '../../src/shared/schema/index.ts'
import { sha1Bytes } from '../assets/sha1.ts'
import { textsInInstance } from '../components/instance-texts.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { workCounts } from '../work-counts.ts'
import { isBundledFamily } from './fonts.ts'
import { BoxFit, boxFitOf, findStoredGlyphs, keepGlyphs } from './stored-glyphs.ts'
import type { TextSpec } from './text-spec.ts'
import { sourceIdOf } from './text-stamp.ts'
import type { Face, FaceInstance, GlyphRun, TextLayout, TextLine } from './text-types.ts'
import { glyphOutlineOf, isTextStarted, layerTextOf, textLayoutOf, texts } from './texts.ts'
import { EMOJI_PATTERN, isPlainLatin } from './writing-systems.ts'

/**
 * Returns the glyph outlines to store with a text, or with the texts that an instance overrides. Devices without the
 * fonts draw the text from these outlines. Returns null to keep the outlines that are already stored.
 */
export function glyphsToStore(node: DocNode): Partial<NodeChange> | null {
  if (!isTextStarted() || texts().fonts.onlyBuiltIn) return null
  if (isText(node.get('type'))) return { derivedTextData: glyphsOfText(node) ?? undefined }
  const entries: NodeChange[] = []
  for (const { layer, path } of textsInInstance(node)) {
    const derivedTextData = glyphsOfText(layer)
    if (derivedTextData && derivedTextData.source !== glyphsOfText(layer.node)?.source)
      entries.push({ guidPath: { guids: path() }, derivedTextData })
  }
  return { derivedSymbolData: entries.length ? entries : undefined }
}

function glyphsOfText(layer: Layer): DerivedTextData | null {
  const builtIn = usesOnlyBundledFonts(layer)
  if (builtIn && isPlainLatin((layer.get('textData')?.characters ?? '').replaceAll('\n', ''))) return null
  const setting = layerTextOf(layer)
  const { size } = layer.laid
  const known = findStoredGlyphs(layer, setting.stamp, size)
  if (setting.lacksFont || (known && boxFitOf(known, size) === BoxFit.SAME_BOX)) return known
  // If a font for some characters is missing or still loading, keep the stored glyphs instead of replacing them with
  // substitutes
  if (setting.shapedText.lacksGlyphs && (known || texts().fonts.isWaiting)) return known
  const layout = textLayoutOf(layer)
  const { characters } = setting.spec
  const isEverywhere = (run: GlyphRun) => run.instance.face.builtIn || emojiAt(run, 0, characters)
  if (!layout.runs.length || (builtIn && layout.runs.every(isEverywhere))) return null
  const letters = outlineGlyphs(layout, setting.spec, layer.node.doc)
  letters.source = sourceIdOf(setting.stamp, size)
  // While a better fallback font is loading, don't keep these glyphs, so that the next copy gets the right ones
  if (setting.shapedText.awaitsFallback) return letters
  keepGlyphs(layer, letters)
  workCounts.outlinedTexts++
  return letters
}

/**
 * Whether a text uses only the font family that ships with the application. Its glyphs needn't be stored, as every
 * device has them.
 */
const usesOnlyBundledFonts = (layer: Layer) =>
  isBundledFamily(layer.get('fontName').family) &&
  !layer
    .get('textData')
    ?.styleOverrideTable?.some(({ fontName }) => fontName && !isBundledFamily(fontName.family))

function outlineGlyphs(layout: TextLayout, { characters, styles }: TextSpec, doc: Doc): DerivedTextData {
  const glyphs: Glyph[] = []
  const faces = new Set<Face>()
  for (const run of layout.runs) {
    const { instance, ids, positions, advances, clusters, rotations } = run
    faces.add(instance.face)
    for (let i = 0; i < ids.length; i++) {
      const glyph: Glyph = {
        commandsBlob: storeGlyphOutline(doc, instance, ids[i]),
        position: { x: positions[i * 2], y: positions[i * 2 + 1] },
        fontSize: run.size,
        firstCharacter: run.added ? undefined : clusters[i],
        advance: advances[i],
      }
      if (run.style) glyph.styleID = run.style
      if (rotations) glyph.rotation = rotations[i]
      const picture = emojiAt(run, i, characters)
      if (picture) glyph.emojiCodePoints = Array.from(picture, (letter) => letter.codePointAt(0) as number)
      glyphs.push(glyph)
    }
  }
  return {
    layoutSize: { x: layout.width, y: layout.height },
    baselines: layout.lines.map(baselineOf),
    glyphs,
    // Underlines along a curved path can't be stored as boxes
    decorations: (layout.bent ? [] : layout.decorations).map(({ x, y, width: w, height: h, style }) => ({
      rects: [{ x, y, w, h }],
      styleID: style,
    })),
    fontMetaData: [...faces].map(fontMetaDataOf),
    hyperlinkBoxes: layout.links.map(({ x, y, width: w, height: h, style }) => ({
      bounds: { x, y, w, h },
      hyperlinkID: style,
      ...styles.find(({ id }) => id === style)?.link,
    })),
    truncationStartIndex: layout.truncatedAt,
    truncatedHeight: layout.truncatedAt < 0 ? -1 : layout.height,
    derivedLines: layout.lines
      .filter((line) => line.last)
      .map(({ rtl }) => ({ directionality: rtl ? 'RTL' : 'LTR' })),
  }
}

/** Returns the emoji that a glyph without an outline shows, or null if it isn't an emoji. */
function emojiAt({ instance, ids, clusters, to, added }: GlyphRun, glyphIndex: number, characters: string) {
  const from = clusters[glyphIndex]
  if (added || characters[from] === ' ' || glyphOutlineOf(instance, ids[glyphIndex]).verbs.length) return null
  // A cluster may have several glyphs, for example for an invisible variation selector. It is one emoji only if none of
  // them has an outline
  const together = [...clusters.keys()].filter((at) => clusters[at] === from)
  if (together[0] !== glyphIndex || together.some((at) => glyphOutlineOf(instance, ids[at]).verbs.length))
    return null
  const next = clusters.reduce((least, start) => (start > from && start < least ? start : least), to)
  const cluster = characters.slice(from, next)
  return EMOJI_PATTERN.test(cluster) ? cluster : null
}

const blobs = new WeakMap<object, Map<number, number>>()

function storeGlyphOutline(doc: Doc, instance: FaceInstance, glyph: number): number {
  let known = blobs.get(doc.blobs)
  if (!known) blobs.set(doc.blobs, (known = new Map()))
  const key = instance.id * 0x10000 + glyph
  let blob = known.get(key)
  if (blob === undefined) known.set(key, (blob = doc.addBlob(encodePath(glyphOutlineOf(instance, glyph)))))
  return blob
}

const metas = new WeakMap<Face, FontMetaData>()

function fontMetaDataOf(face: Face): FontMetaData {
  let meta = metas.get(face)
  if (meta) return meta
  const { family, style, metrics, bytes } = face
  const { weight, italic } = parseStyleName(style)
  meta = {
    key: { family, style, postscript: '' },
    fontLineHeight: metrics.ascent + metrics.descent + metrics.lineGap,
    fontDigest: sha1Bytes(bytes),
    fontStyle: italic ? 'ITALIC' : 'NORMAL',
    fontWeight: weight,
  }
  metas.set(face, meta)
  return meta
}

const baselineOf = ({ x, baseline, width, top, height, ascent, from, to }: TextLine): Baseline => ({
  position: { x, y: baseline },
  width,
  lineY: top,
  lineHeight: height,
  lineAscent: ascent,
  firstCharacter: from,
  endCharacter: to,
})
