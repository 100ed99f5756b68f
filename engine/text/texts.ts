import type { CanvasKit } from 'canvaskit-wasm'
import type { PathData } from '../../src/shared/look/path-data.ts'
import type { FontName, TextData } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { Fonts, isBundledFamily } from './fonts.ts'
import { HarfBuzz } from './harfbuzz.ts'
import { LayerText } from './layer-text.ts'
import { ShapeCache } from './pieces.ts'
import { TextBlock } from './text-block.ts'
import { layOutText } from './text-layout.ts'
import { TEXT_LAYOUT_FIELDS, type TextSource, type TextSpec } from './text-spec.ts'
import type { FaceInstance, TextLayout } from './text-types.ts'
import { Typefaces } from './typefaces.ts'

/**
 * The fonts and the cache of shaped text, shared by all documents of an engine module. Created once, before the first
 * document is laid out.
 */
export interface Texts {
  fonts: Fonts
  cache: ShapeCache
}

let live: Texts | null = null

export async function startTextEngine(
  wasm: BufferSource | WebAssembly.Module | Response,
  builtInFaces: readonly Uint8Array[],
): Promise<Texts> {
  if (live) return live
  const fonts = new Fonts(await HarfBuzz.load(wasm))
  for (const face of builtInFaces) {
    if (fonts.add(face, 0, true) < 0) throw new Error('A face that ships with the application is damaged')
  }
  live = { fonts, cache: new ShapeCache(fonts) }
  return live
}

export function texts(): Texts {
  if (!live) throw new Error('Text was used before it was started')
  return live
}

export const isTextStarted = () => live !== null

/** Increases whenever a font has loaded. Texts may then have another shape, although their layers haven't changed. */
export const fontsVersion = (): number => live?.fonts.version ?? 0

/** Returns the number of fonts, font instances and shaped texts so far. */
export const textStats = () => live?.fonts.stats ?? { faces: 0, instances: 0, shapings: 0 }

/**
 * Text layouts of the layers inside instances. Layers stored in the document keep their layout in a field instead: it
 * is faster to read, and auto layout reads tens of thousands in a row.
 */
const settings = new WeakMap<Layer, LayerText>()

const composed = new WeakMap<Layer, TextData>()

/**
 * Shows the text that an input method is composing, without writing it to the document. Pass null to show the stored
 * text again.
 */
export function previewComposedText(doc: Doc, layer: Layer, data: TextData | null) {
  if (layer.containingInstance) return hooks.preview(layer, data && { textData: data })
  if (data) composed.set(layer, data)
  else composed.delete(layer)
  doc.markChanged(layer.node, FieldGroup.TEXT)
}

export const isComposing = (layer: Layer) => composed.has(layer)

function textSourceOf(layer: Layer): TextSource {
  const source: TextSource =
    layer.visibleRecord ?? Object.fromEntries(SOURCE_FIELDS.map((field) => [field, layer.get(field)]))
  const data = composed.get(layer) ?? source.textData
  if (source.type === 'TEXT_PATH') return { ...source, textData: data && toOneLine(data) }
  return data === source.textData ? source : { ...source, textData: data }
}

const SOURCE_FIELDS = ['type', ...TEXT_LAYOUT_FIELDS] as const

/** Replaces line breaks with spaces, because text on a path has a single line. */
function toOneLine(data: TextData): TextData {
  const characters = data.characters?.replace(/[\n\u2028]/g, ' ')
  return characters === data.characters ? data : { ...data, characters, lines: undefined }
}

/** Returns a layer's text layout, which is reused until its text, style or fonts change. */
export function layerTextOf(layer: Layer): LayerText {
  const stored = layer instanceof DocNode
  const last = stored ? (layer.textLines as LayerText | null) : settings.get(layer)
  const known = last?.hasCurrentFonts ? last : undefined
  if (known?.rev === layer.rev) return known
  const source = textSourceOf(layer)
  // Moving or recolouring a text also raises its revision, but doesn't affect its lines
  if (known && (source === known.source || hasSameLayoutFields(source, known.source))) {
    known.rev = layer.rev
    known.source = source
    return known
  }
  const setting = new LayerText(texts().cache, layer, source, known)
  if (stored) layer.textLines = setting
  else settings.set(layer, setting)
  return setting
}

const hasSameLayoutFields = (a: TextSource, b: TextSource) =>
  TEXT_LAYOUT_FIELDS.every((field) => a[field] === b[field])

/**
 * Whether a text uses a font that is missing or still loading. Cheap enough to check all texts of a page before any is
 * laid out.
 */
export function usesMissingFont(layer: Layer): boolean {
  const isAbsent = ({ family, style }: FontName) =>
    !isBundledFamily(family) && live?.fonts.state(family, style) !== 'BOUND'
  const runs = layer.get('textData')?.styleOverrideTable ?? []
  return isAbsent(layer.get('fontName')) || runs.some(({ fontName }) => fontName && isAbsent(fontName))
}

/** Returns a text layer's lines and glyph positions in its current box. */
export const textLayoutOf = (layer: Layer): TextLayout => layerTextOf(layer).layout

/** Returns the boxes of a text's links with their targets. */
export function linkBoxesOf(layer: Layer) {
  if (!isTextStarted()) return []
  const { layout, spec } = layerTextOf(layer)
  return layout.links.map((box) => ({ ...box, link: spec.styles.find(({ id }) => id === box.style)?.link }))
}

/** Lays out text that belongs to no layer, such as titles and badges. */
export function layOutLabel(spec: TextSpec, width = Infinity): TextLayout {
  const block = new TextBlock(texts().cache, spec)
  const measured = block.measure(width)
  return layOutText(block, width === Infinity ? measured.width : width, measured.height)
}

const typefaces = new WeakMap<CanvasKit, Typefaces>()

/** Returns the cache of typefaces and fonts for a loaded instance of the drawing library. */
export function typefacesOf(kit: CanvasKit): Typefaces {
  let own = typefaces.get(kit)
  if (!own) {
    own = new Typefaces(kit, (instance) => texts().fonts.anyCoveredCharacter(instance))
    typefaces.set(kit, own)
  }
  return own
}

const outlines = new Map<number, Map<number, PathData>>()

/**
 * Frees memory that can be recomputed: shaped text, glyph outlines and the drawing library's typefaces. Loaded fonts
 * stay.
 */
export function freeTextCaches(kit: CanvasKit | null) {
  live?.cache.clear()
  outlines.clear()
  const own = kit && typefaces.get(kit)
  if (!own) return
  own.delete()
  typefaces.delete(kit)
}

/**
 * Returns a glyph's outline in em, with y pointing down. Outlines are cached, as the same glyphs are used repeatedly.
 */
export function glyphOutlineOf(instance: FaceInstance, glyph: number): PathData {
  if (instance.outlined) return instance.outlined(glyph)
  let own = outlines.get(instance.id)
  if (!own) outlines.set(instance.id, (own = new Map()))
  let outline = own.get(glyph)
  if (!outline) {
    const { fonts } = texts()
    own.set(glyph, (outline = fonts.hb.outline(fonts.shaperFontOf(instance), glyph)))
  }
  return outline
}

/** Returns the caret positions inside a ligature, in em from its left edge. */
export function ligatureCarets(instance: FaceInstance, glyph: number, rtl: boolean): number[] {
  if (instance.outlined) return []
  const { fonts } = texts()
  return fonts.hb.ligatureCarets(fonts.shaperFontOf(instance), glyph, rtl)
}
