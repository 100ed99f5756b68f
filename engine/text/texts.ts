import type { CanvasKit } from 'canvaskit-wasm'
import type { PathData } from '../../src/shared/look/path.ts'
import type { TextData } from '../../src/shared/schema/index.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Doc } from '../kernel.ts'
import type { Layer } from '../layer.ts'
import { TextBlock } from './block.ts'
import { storedLayout } from './derived.ts'
import { Fonts } from './fonts.ts'
import { HarfBuzz } from './harfbuzz.ts'
import { ShapeCache } from './items.ts'
import { layOut } from './layout.ts'
import { layOnPath } from './onPath.ts'
import { TEXT_LAYOUT_FIELDS, type TextSource, type TextSpec, textSpec } from './spec.ts'
import { Typefaces } from './typefaces.ts'
import type { Face, FaceInstance, TextLayout } from './types.ts'

/**
 * The module's text: one set of faces and one cache of shaped words for all documents of a page. It starts
 * once, before the first document is laid out.
 */
export interface Texts {
  fonts: Fonts
  cache: ShapeCache
}

let live: Texts | null = null

export async function startText(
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

export const isText = (layer: Layer) => layer.get('type') === 'TEXT' || layer.get('type') === 'TEXT_PATH'

export const textStarted = () => live !== null

/** Counts of the module: faces, their instances, and stretches shaped so far. */
export const textStats = () => live?.fonts.stats ?? { faces: 0, instances: 0, shapings: 0 }

interface Kept {
  rev: number
  /** The fields the text was set from, in the order of `TEXT_LAYOUT_FIELDS`. */
  fields: unknown[]
  block: TextBlock
  layout: TextLayout | null
  width: number
  height: number
}

const kept = new WeakMap<Layer, Kept>()

const composed = new WeakMap<Layer, TextData>()

/** What an input method is composing shows in the text, but is in no record yet; null ends it. */
export function setShownText(doc: Doc, layer: Layer, data: TextData | null) {
  if (layer.holder) return hooks.preview(layer, data && { textData: data })
  if (data) composed.set(layer, data)
  else composed.delete(layer)
  kept.delete(layer)
  doc.touch(layer.node, FieldGroup.TEXT)
}

function sourceOf(layer: Layer): TextSource {
  const data = composed.get(layer)
  if (layer.get('type') === 'TEXT_PATH') return oneLine(layer, data ?? layer.get('textData'))
  return data ? { get: (field) => (field === 'textData' ? (data as never) : layer.get(field)) } : layer
}

/** A path holds one line: what would end it reads as a space. */
function oneLine(layer: Layer, data?: TextData): TextSource {
  const characters = data?.characters?.replace(/[\n\u2028]/g, ' ')
  const flat = characters === data?.characters ? data : { ...data, characters, lines: undefined }
  return { get: (field) => (field === 'textData' ? (flat as never) : layer.get(field)) }
}

const isFresh = (block: TextBlock, fonts: Fonts) =>
  block.fontsVersion === fonts.version || (block.settled && block.fontsVersion > fonts.reboundVersion)

function keptOf(layer: Layer): Kept {
  const { fonts, cache } = texts()
  const known = kept.get(layer)
  const fresh = known && isFresh(known.block, fonts)
  if (known && fresh && known.rev === layer.rev) return known
  const source = sourceOf(layer)
  const fields = TEXT_LAYOUT_FIELDS.map((field) => source.get(field))
  // Moving or recolouring a text raises its revision too, but leaves its lines alone
  if (known && fresh && fields.every((value, i) => value === known.fields[i])) {
    known.rev = layer.rev
    return known
  }
  const block = new TextBlock(cache, textSpec(source), fonts.version)
  const entry = { rev: layer.rev, fields, block, layout: null, width: 0, height: 0 }
  kept.set(layer, entry)
  return entry
}

/** The glyphs of a text layer, ready for any width. */
export const blockOf = (layer: Layer): TextBlock => keptOf(layer).block

/** A text layer's lines and glyphs in the box it has. */
export function textLayoutOf(layer: Layer): TextLayout {
  const entry = keptOf(layer)
  const { x, y } = layer.laid.size
  if (!entry.layout || entry.width !== x || entry.height !== y) {
    // Without its font a text shows the letters that came with it, until somebody changes it
    const onPath = layer.get('type') === 'TEXT_PATH'
    entry.layout =
      (entry.block.substituted && storedLayout(layer)) ||
      (onPath ? layOnPath(entry.block, layer) : layOut(entry.block, x, y))
    entry.width = x
    entry.height = y
  }
  return entry.layout
}

/** Sets text that belongs to no layer: titles, badges, previews. */
export function setText(spec: TextSpec, width = Infinity): TextLayout {
  const block = new TextBlock(texts().cache, spec, texts().fonts.version)
  const measured = block.measure(width)
  return layOut(block, width === Infinity ? measured.width : width, measured.height)
}

const typefaces = new WeakMap<CanvasKit, Typefaces>()

/** The drawing library's typefaces and fonts; one set for each copy of the library. */
export function typefacesOf(kit: CanvasKit): Typefaces {
  let own = typefaces.get(kit)
  if (!own) {
    own = new Typefaces(kit, (instance) => texts().fonts.someLetter(instance))
    typefaces.set(kit, own)
  }
  return own
}

const outlines = new Map<number, Map<number, PathData>>()

/** Gives back what can be made again: shaped words, outlines, the drawing library's faces. Bound fonts stay. */
export function purgeTexts(kit: CanvasKit | null) {
  live?.cache.clear()
  outlines.clear()
  const own = kit && typefaces.get(kit)
  if (!own) return
  own.delete()
  typefaces.delete(kit)
}

let outlinedInstances = 0

/** An instance of a font that is missing, whose letters came with the document. */
export function outlinedInstance(face: Face, letters: PathData[]): FaceInstance {
  const instance: FaceInstance = { id: -++outlinedInstances, face, axes: [], outlined: true }
  ownLetters.set(instance, letters)
  return instance
}
const ownLetters = new WeakMap<FaceInstance, PathData[]>()

/** A glyph's outline in em, y down. Kept: the same letter is asked for again and again. */
export function glyphOutline(instance: FaceInstance, glyph: number): PathData {
  const letters = ownLetters.get(instance)
  if (letters) return letters[glyph]
  let own = outlines.get(instance.id)
  if (!own) outlines.set(instance.id, (own = new Map()))
  let outline = own.get(glyph)
  if (!outline) {
    const { fonts } = texts()
    own.set(glyph, (outline = fonts.hb.outline(fonts.fontOf(instance), glyph)))
  }
  return outline
}

/** Where a caret may stand inside a ligature, in em from its left edge. */
export function ligatureCarets(instance: FaceInstance, glyph: number, rtl: boolean): number[] {
  if (instance.outlined) return []
  const { fonts } = texts()
  return fonts.hb.ligatureCarets(fonts.fontOf(instance), glyph, rtl)
}
