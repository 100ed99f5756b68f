import { isText } from '../../src/shared/document/kinds.ts'
import type { DerivedTextData } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { Layer, Vector } from '../layer.ts'
import { readSource, rounded } from './stamp.ts'

/** The stored letters of a document, by the stamp of the text they show; one entry for each box it was set in. */
class Shelf {
  readonly #byStamp = new Map<string, DerivedTextData[]>()
  /** Kinds of records that were gone through; that reads them all, so it waits for a text that carries none. */
  readonly #searched = new Set<'texts' | 'instances'>()

  constructor(private readonly doc: Doc) {}

  put(letters: DerivedTextData | undefined) {
    if (!letters?.source) return
    const { stamp } = readSource(letters.source)
    const known = this.#byStamp.get(stamp)
    if (!known) this.#byStamp.set(stamp, [letters])
    else if (!known.some(({ source }) => source === letters.source)) known.push(letters)
  }

  get(stamp: string): readonly DerivedTextData[] {
    return this.#byStamp.get(stamp) ?? []
  }

  all(): DerivedTextData[] {
    return [...this.#byStamp.values()].flat()
  }

  search(kind: 'texts' | 'instances') {
    if (this.#searched.has(kind)) return
    this.#searched.add(kind)
    for (const node of this.doc.all()) {
      if (kind === 'instances' && node.type === 'INSTANCE')
        for (const entry of node.rec.derivedSymbolData ?? []) this.put(entry.derivedTextData)
      if (kind === 'texts' && isText(node.type)) this.put(node.rec.derivedTextData)
    }
  }
}

/** By the pool that holds their outlines: a document that is loaded anew has another. */
const shelves = new WeakMap<object, Shelf>()

function shelfOf(doc: Doc): Shelf {
  let shelf = shelves.get(doc.blobs)
  if (!shelf) shelves.set(doc.blobs, (shelf = new Shelf(doc)))
  return shelf
}

export const keepLetters = (layer: Layer, letters: DerivedTextData) => shelfOf(layer.node.doc).put(letters)

/** Those that were found or made so far, for a document that takes over this one's blobs. */
export const lettersOf = (doc: Doc): readonly DerivedTextData[] => shelves.get(doc.blobs)?.all() ?? []
export function bringLetters(doc: Doc, letters: readonly DerivedTextData[]) {
  const shelf = letters.length ? shelfOf(doc) : null
  for (const each of letters) shelf?.put(each)
}

/** How well stored letters suit a box. */
export const Fit = { OTHER_BOX: 0, SAME_WIDTH: 1, SAME_BOX: 2 } as const

export function fitOf({ source = '' }: DerivedTextData, { x, y }: Vector): number {
  const { width, height } = readSource(source)
  return width !== rounded(x) ? Fit.OTHER_BOX : height !== rounded(y) ? Fit.SAME_WIDTH : Fit.SAME_BOX
}

/** The letters of a text with that stamp which suit a box best; those of the layer's own record go first. */
export function findLetters(layer: Layer, stamp: string, box: Vector): DerivedTextData | null {
  const own = layer.node.rec.derivedTextData
  let best = own?.source?.startsWith(`${stamp} `) ? own : null
  let fit = best ? fitOf(best, box) : -1
  const shelf = shelfOf(layer.node.doc)
  // they outlive the layer: it may be cut and pasted
  if (best) shelf.put(best)
  if (fit === Fit.SAME_BOX) return best
  if (layer.holder || !best) shelf.search('instances')
  if (!best && !(layer.holder && shelf.get(stamp).length)) shelf.search('texts')
  for (const letters of shelf.get(stamp)) {
    const next = fitOf(letters, box)
    if (next > fit) [best, fit] = [letters, next]
  }
  return best
}
