/**
 * The number of elements that were converted because other programs don't support them. The converted elements look the
 * same.
 */
export interface ConversionCounts {
  /** Strokes drawn with a brush, which are converted to outlines. */
  brushes: number
  /** Texts on paths, which are converted to outlines. */
  paths: number
  /** Grids with columns or rows of a certain size, which are converted to layers at fixed positions. */
  grids: number
}
export const NOTHING_CONVERTED: ConversionCounts = { brushes: 0, paths: 0, grids: 0 }

/** A document that an editor has converted for other programs. `document` is null if nothing had to be converted. */
export interface PlainDocument {
  document: Uint8Array | null
  turned: ConversionCounts
}
