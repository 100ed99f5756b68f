import { isText } from '../../src/shared/document/layer-kinds.ts'
import type { DerivedTextData } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { Layer, Vector } from '../layer.ts'
import { parseSourceId, roundLength } from './text-stamp.ts'

/**
 * The glyph outlines that are stored in a document, by a hash (stamp) of the text and style they were made from. If
 * texts with the same stamp have boxes of different sizes, there is an entry for each size.
 */
class StoredGlyphs {
  readonly #byStamp = new Map<string, DerivedTextData[]>()
  /**
   * Kinds of nodes already searched for stored outlines. A search reads the whole document, so it only runs when a text
   * has no outlines itself.
   */
  readonly #searched = new Set<'texts' | 'instances'>()

  constructor(private readonly doc: Doc) {}

  put(derivedText: DerivedTextData | undefined) {
    if (!derivedText?.source) return
    const { stamp } = parseSourceId(derivedText.source)
    const known = this.#byStamp.get(stamp)
    if (!known) this.#byStamp.set(stamp, [derivedText])
    else if (!known.some(({ source }) => source === derivedText.source)) known.push(derivedText)
  }

  get(stamp: string): readonly DerivedTextData[] {
    return this.#byStamp.get(stamp) ?? []
  }

  all(): DerivedTextData[] {
    return [...this.#byStamp.values()].flat()
  }

  indexStoredGlyphs(nodeKind: 'texts' | 'instances') {
    if (this.#searched.has(nodeKind)) return
    this.#searched.add(nodeKind)
    for (const node of this.doc.all()) {
      if (nodeKind === 'instances' && node.type === 'INSTANCE')
        for (const entry of node.rec.derivedSymbolData ?? []) this.put(entry.derivedTextData)
      if (nodeKind === 'texts' && isText(node.type)) this.put(node.rec.derivedTextData)
    }
  }
}

/**
 * Stored outlines by the document's blob store, which contains their paths and is replaced when a document is loaded
 * again.
 */
const glyphsByBlobs = new WeakMap<object, StoredGlyphs>()

function storedGlyphsIn(doc: Doc): StoredGlyphs {
  let glyphs = glyphsByBlobs.get(doc.blobs)
  if (!glyphs) glyphsByBlobs.set(doc.blobs, (glyphs = new StoredGlyphs(doc)))
  return glyphs
}

export const keepGlyphs = (layer: Layer, letters: DerivedTextData) =>
  storedGlyphsIn(layer.node.doc).put(letters)

/**
 * Returns all stored outlines that were found or created so far. They are passed to a document that takes over this
 * document's blobs.
 */
export const allStoredGlyphs = (doc: Doc): readonly DerivedTextData[] =>
  glyphsByBlobs.get(doc.blobs)?.all() ?? []
export function addStoredGlyphs(doc: Doc, letters: readonly DerivedTextData[]) {
  const glyphs = letters.length ? storedGlyphsIn(doc) : null
  for (const each of letters) glyphs?.put(each)
}

/** How well stored outlines suit the size of a text's box. */
export const BoxFit = { OTHER_BOX: 0, SAME_WIDTH: 1, SAME_BOX: 2 } as const

export function boxFitOf({ source = '' }: DerivedTextData, { x, y }: Vector): number {
  const { width, height } = parseSourceId(source)
  return width !== roundLength(x)
    ? BoxFit.OTHER_BOX
    : height !== roundLength(y)
      ? BoxFit.SAME_WIDTH
      : BoxFit.SAME_BOX
}

/**
 * Returns the stored outlines for a text with this stamp that suit its box best, preferring those in the layer's own
 * record. Returns null if there are none.
 */
export function findStoredGlyphs(layer: Layer, textHash: string, boxSize: Vector): DerivedTextData | null {
  const own = layer.node.rec.derivedTextData
  let best = own?.source?.startsWith(`${textHash} `) ? own : null
  let fit = best ? boxFitOf(best, boxSize) : -1
  const glyphs = storedGlyphsIn(layer.node.doc)
  // Keep the outlines even if the layer is deleted, because it may be pasted again
  if (best) glyphs.put(best)
  if (fit === BoxFit.SAME_BOX) return best
  if (layer.containingInstance || !best) glyphs.indexStoredGlyphs('instances')
  if (!best && !(layer.containingInstance && glyphs.get(textHash).length)) glyphs.indexStoredGlyphs('texts')
  for (const letters of glyphs.get(textHash)) {
    const next = boxFitOf(letters, boxSize)
    if (next > fit) [best, fit] = [letters, next]
  }
  return best
}
