import type { PathData } from '../../src/shared/look/path.ts'
import type { Face, FaceInstance } from './types.ts'

let count = 0

/** An instance of no font that is here: all that is known of its letters are their outlines. */
export const outlinedInstance = (face: Face, outlined: (glyph: number) => PathData): FaceInstance => ({
  id: -++count,
  face,
  axes: [],
  outlined,
})
