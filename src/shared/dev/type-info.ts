import { parseStyleName } from '../fonts/match.ts'
import type { EngineNodeChange } from '../schema/index.ts'

/** The font settings of a text, independent of the form in which the document stores them. */
export interface Typography {
  family: string
  style: string
  weight: number
  italic: boolean
  size: number
  /** Line height in pixels, or null if the font determines it. */
  lineHeightPx: number | null
  lineHeightPercent: number | null
  /** The unit that the designer chose for the line height. */
  lineHeightUnit: 'PIXELS' | 'PERCENT' | null
  letterSpacingPx: number
  /** Letter spacing in percent of the font size, or null if the designer used another unit. */
  letterSpacingPercent: number | null
  align: string
  textCase: string
  decoration: string
}

/** Line height relative to the font size for texts without a line height of their own. */
export const DEFAULT_LINE_HEIGHT_RATIO = 1.21
export const lineHeightOf = ({ lineHeightPx, size }: Typography): number =>
  lineHeightPx || size * DEFAULT_LINE_HEIGHT_RATIO || 1

export function typographyOf(node: EngineNodeChange): Typography {
  const { lineHeight, letterSpacing, fontSize: size = 12 } = node
  const style = node.fontName?.style ?? 'Regular'
  const automatic = !lineHeight || (lineHeight.units === 'PERCENT' && lineHeight.value === 100)
  const inPixels = ({ value, units }: NonNullable<typeof lineHeight>, raw: number) =>
    units === 'PIXELS' ? value : units === 'PERCENT' ? (value / 100) * size : value * raw
  const lineHeightPx = automatic ? null : inPixels(lineHeight, size)
  return {
    family: node.fontName?.family ?? 'Inter',
    style,
    ...parseStyleName(style),
    size,
    lineHeightPx,
    lineHeightPercent: lineHeightPx === null ? null : size ? (lineHeightPx / size) * 100 : 0,
    lineHeightUnit: automatic ? null : lineHeight.units === 'PIXELS' ? 'PIXELS' : 'PERCENT',
    letterSpacingPx: letterSpacing ? inPixels(letterSpacing, size / 100) : 0,
    letterSpacingPercent: letterSpacing?.units === 'PERCENT' ? letterSpacing.value : null,
    align: node.textAlignHorizontal ?? 'LEFT',
    textCase: node.textCase ?? 'ORIGINAL',
    decoration: node.textDecoration ?? 'NONE',
  }
}
