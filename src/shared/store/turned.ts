/** How much of a document a local copy holds as something else that looks the same. */
export interface Turned {
  /** Brush strokes, as outlines. */
  brushes: number
  /** Words on paths, as outlines. */
  paths: number
  /** Grids whose columns or rows have sizes, as layers in their places. */
  grids: number
}
export const NOTHING_TURNED: Turned = { brushes: 0, paths: 0, grids: 0 }

/** What an editor made of a document for programs that know less; null where there was nothing to do. */
export interface PlainDocument {
  document: Uint8Array | null
  turned: Turned
}
