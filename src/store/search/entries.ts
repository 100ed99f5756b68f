import { type SearchDoc, type SearchVectors, searchKey } from '../../shared/store/index.ts'

/** Where a thumbnail lies in its index file, in bytes. */
export interface ThumbPlace {
  at: number
  length: number
}

/** One layer as the store holds it. Entries are never changed but replaced: a running query keeps those it began with. */
export interface IndexEntry {
  readonly doc: SearchDoc
  /** The name as searches compare it. */
  readonly key: string
  /** Of length 1; null without a model. */
  readonly clip: Float32Array | null
  readonly text: Float32Array | null
  /** Its bytes only until they are written: those of all files would fill the memory. */
  readonly thumb: Uint8Array | ThumbPlace
}

/** The vector at length 1; null when it points nowhere. */
export function normalize(values: ArrayLike<number>): Float32Array | null {
  const vector = new Float32Array(values.length)
  let sum = 0
  for (let i = 0; i < values.length; i++) {
    const value = Number.isFinite(values[i]) ? values[i]! : 0
    vector[i] = value
    sum += value * value
  }
  if (sum === 0) return null
  const length = Math.sqrt(sum)
  for (let i = 0; i < vector.length; i++) vector[i]! /= length
  return vector
}

export const entryOf = (
  doc: SearchDoc,
  thumb: Uint8Array | ThumbPlace,
  { clip, text }: SearchVectors,
): IndexEntry => ({ doc, key: searchKey(doc.name), clip: normalize(clip), text: normalize(text), thumb })
