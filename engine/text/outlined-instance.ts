import type { PathData } from '../../src/shared/look/path-data.ts'
import type { Face, FaceInstance } from './text-types.ts'

let count = 0

/**
 * Creates a font instance for text whose font file isn't available. Its glyphs exist only as outlines, which
 * `getOutline` returns.
 */
export const createOutlinedInstance = (
  face: Face,
  getOutline: (glyph: number) => PathData,
): FaceInstance => ({
  id: -++count,
  face,
  axes: [],
  outlined: getOutline,
})
