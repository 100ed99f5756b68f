import type { ColorTriple } from '../../../shared/design/color.ts'
import { IDENTITY_MATRIX, type Matrix } from '../../../shared/geometry/matrix.ts'
import { GRAY, type PdfColorSpace } from './colors.ts'
import type { SurroundingGroup } from './svg-markup.ts'
import type { Box, TransparencyMask } from './transparency-masks.ts'

export type Paint = ({ rgb: ColorTriple } | { gradient: string }) & {
  /** The area of the pattern's first tile. The paint is valid only there, because repeated tiles can't be converted. */
  within?: Box
  /** Whether this is a grey that replaces a pattern or shading that can't be converted */
  isUnread?: true
}

export interface GraphicsState {
  /** The current transformation matrix, from the page's coordinates to the drawing's */
  ctm: Matrix
  /** The matrix that the matrices of patterns are relative to */
  base: Matrix
  fillCs: PdfColorSpace
  strokeCs: PdfColorSpace
  fill: Paint | null
  stroke: Paint | null
  /** Line width, before `ctm` is applied */
  lw: number
  /** Line caps: 0 butt, 1 round, 2 square */
  cap: number
  /** Line joins: 0 miter, 1 round, 2 bevel */
  join: number
  miter: number
  /** Lengths of dashes and gaps, before `ctm` is applied */
  dash: readonly number[]
  fillAlpha: number
  strokeAlpha: number
  fade: TransparencyMask | null
  /** The clips and opacities that apply. Replace this array to change it: saved states share it. */
  clips: readonly SurroundingGroup[]
}

const BLACK: Paint = { rgb: [0, 0, 0] }

export const initialState = (pageToDrawing: Matrix = IDENTITY_MATRIX): GraphicsState => ({
  ctm: pageToDrawing,
  base: pageToDrawing,
  fillCs: GRAY,
  strokeCs: GRAY,
  fill: BLACK,
  stroke: BLACK,
  lw: 1,
  cap: 0,
  join: 0,
  miter: 10,
  dash: [],
  fillAlpha: 1,
  strokeAlpha: 1,
  fade: null,
  clips: [],
})

export const meanScale = ({ m00, m01, m10, m11 }: Matrix): number =>
  Math.sqrt(Math.abs(m00 * m11 - m01 * m10))

/** Converts the six numbers of a PDF matrix. Returns null for any other number of values. */
export const toMatrix = (parts: readonly number[]): Matrix | null =>
  parts.length === 6
    ? { m00: parts[0], m10: parts[1], m01: parts[2], m11: parts[3], m02: parts[4], m12: parts[5] }
    : null
