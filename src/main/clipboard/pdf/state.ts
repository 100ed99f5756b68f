import type { Triple } from '../../../shared/design/color.ts'
import { IDENTITY, type Matrix } from '../../../shared/geometry/matrix.ts'
import { GRAY, type PdfColorSpace } from './colors.ts'
import type { Box, Fade } from './fading.ts'
import type { Around } from './markup.ts'

export type Paint = ({ rgb: Triple } | { gradient: string }) & {
  /** A tile that stands alone: beyond it there would be others */
  within?: Box
  /** It stands for something that can't be painted here */
  isUnread?: true
}

export interface GraphicsState {
  /** From user space to the drawing's */
  ctm: Matrix
  /** What the matrices of patterns start from */
  base: Matrix
  fillCs: PdfColorSpace
  strokeCs: PdfColorSpace
  fill: Paint | null
  stroke: Paint | null
  /** In user space, like the dashes */
  lw: number
  /** 0 butt, 1 round, 2 square */
  cap: number
  /** 0 miter, 1 round, 2 bevel */
  join: number
  miter: number
  dash: readonly number[]
  fillAlpha: number
  strokeAlpha: number
  fade: Fade | null
  /** Replaced as a whole, never changed in place: saved states share it */
  clips: readonly Around[]
}

const BLACK: Paint = { rgb: [0, 0, 0] }

export const initialState = (flip: Matrix = IDENTITY): GraphicsState => ({
  ctm: flip,
  base: flip,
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

/** A PDF's six numbers; null for anything else. */
export const toMatrix = (parts: readonly number[]): Matrix | null =>
  parts.length === 6
    ? { m00: parts[0], m10: parts[1], m01: parts[2], m11: parts[3], m02: parts[4], m12: parts[5] }
    : null
