import { normalizeForSearch, type SearchDoc, type SearchVectors } from '../../shared/store/index.ts'

/** Position of a thumbnail in its index file, in bytes. */
export interface ThumbPosition {
  at: number
  length: number
}

/** Search data of one layer. Entries are never modified but replaced, so that a running search isn't disturbed. */
export interface IndexEntry {
  readonly doc: SearchDoc
  /** The layer's name, normalised for comparison with the search text. */
  readonly key: string
  /** Vector that describes the layer's appearance, with length 1. Null if it couldn't be computed. */
  readonly clip: Float32Array | null
  /** Vector that describes the meaning of the layer's text, with length 1 or null. */
  readonly text: Float32Array | null
  /**
   * The thumbnail's data until it is saved, and then only its position in the file. All thumbnails together wouldn't
   * fit into memory.
   */
  readonly thumb: Uint8Array | ThumbPosition
}

/** Scales a vector to length 1. Returns null if all of its values are 0. */
export function normalizeVector(values: ArrayLike<number>): Float32Array | null {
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

export const createIndexEntry = (
  doc: SearchDoc,
  thumb: Uint8Array | ThumbPosition,
  { clip, text }: SearchVectors,
): IndexEntry => ({
  doc,
  key: normalizeForSearch(doc.name),
  clip: normalizeVector(clip),
  text: normalizeVector(text),
  thumb,
})
