import { styleWeight } from '../fonts/match.ts'
import type { EngineNodeChange } from '../schema/index.ts'

/** A text's type settings, whatever form the document has them in. */
export interface TypeInfo {
  family: string
  style: string
  weight: number
  italic: boolean
  size: number
  /** Null: as high as the font says. */
  lineHeightPx: number | null
  lineHeightPercent: number | null
  /** The unit that the designer chose. */
  lineHeightUnit: 'PIXELS' | 'PERCENT' | null
  letterSpacingPx: number
  /** Null unless the designer gave it in percent. */
  letterSpacingPercent: number | null
  align: string
  textCase: string
  decoration: string
}

/** What a text's height is to its size where nobody chose a line height. */
export const NATURAL_HEIGHT = 1.21
export const lineOf = ({ lineHeightPx, size }: TypeInfo): number => lineHeightPx || size * NATURAL_HEIGHT || 1

export function typographyOf(node: EngineNodeChange): TypeInfo {
  const { lineHeight, letterSpacing, fontSize: size = 12 } = node
  const style = node.fontName?.style ?? 'Regular'
  const automatic = !lineHeight || (lineHeight.units === 'PERCENT' && lineHeight.value === 100)
  const inPixels = ({ value, units }: NonNullable<typeof lineHeight>, raw: number) =>
    units === 'PIXELS' ? value : units === 'PERCENT' ? (value / 100) * size : value * raw
  const lineHeightPx = automatic ? null : inPixels(lineHeight, size)
  return {
    family: node.fontName?.family ?? 'Inter',
    style,
    ...styleWeight(style),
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
