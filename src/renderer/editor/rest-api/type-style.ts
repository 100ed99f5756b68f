/*
 * Converts stored text styles to REST API fields, either in full or as the overrides of a part of
 * a text. The font size is settled first, because letter spacing and line height are calculated
 * from it. Line heights are given in pixels and relative to the font's own line height, which is
 * estimated if the caller doesn't pass it.
 */
import type { NodeRecord } from '../../../../engine/index.ts'
import { fontWeightOf } from '../plugins/host/values/texts.ts'
import { toRestPaint } from './values.ts'

/** The style of a text, or of a part of it. */
export type TextStyle = Partial<NodeRecord>

const DEFAULT_FONT_SIZE = 12
/** Line height relative to the font size, for fonts whose own line height isn't known. */
const DEFAULT_LINE_HEIGHT = 1.21

export const roundToThousandths = (value: number): number => Math.round(value * 1000) / 1000
/**
 * Compares objects by content. The order of keys matters, so equal values with differently ordered
 * keys count as different.
 */
const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

/**
 * Converts a text style to the form that the REST API uses. With `base`, the result contains only the differences from
 * that style.
 */
export function toRestTextStyle(
  style: TextStyle,
  base?: TextStyle,
  intrinsicLineHeight?: number,
): Record<string, unknown> {
  // Without a base, it is enough that the style contains the field. With one, the value must also
  // differ from the base's.
  const has = (field: keyof NodeRecord) => field in style && (!base || !same(style[field], base[field]))
  // A part without its own size uses the base's, so that its percentages still refer to the right
  // size.
  const size = style.fontSize ?? base?.fontSize ?? DEFAULT_FONT_SIZE
  const out: Record<string, unknown> = {}

  if (has('fontName')) {
    const { family = 'Inter', style: name = 'Regular', postscript } = style.fontName ?? {}
    out.fontFamily = family
    if (postscript) out.fontPostScriptName = postscript
    out.fontStyle = name
    // Slant and weight are derived from the style's name: “Bold Italic” sets italic to true.
    out.italic = /italic|oblique/i.test(name)
    out.fontWeight = fontWeightOf(name)
  }
  if (has('fontSize')) out.fontSize = size
  // Alignment is written only for a whole style, not for a part compared with a base.
  if (!base && 'textAlignHorizontal' in style) out.textAlignHorizontal = style.textAlignHorizontal ?? 'LEFT'
  if (!base && 'textAlignVertical' in style) out.textAlignVertical = style.textAlignVertical ?? 'TOP'
  if (has('letterSpacing')) {
    const { value = 0, units = 'PERCENT' } = style.letterSpacing ?? {}
    // Percentages are relative to the font size: 5 percent at size 16 gives 0.8. Other units pass
    // through as they are.
    out.letterSpacing = roundToThousandths(units === 'PERCENT' ? (size * value) / 100 : value)
  }
  if (has('lineHeight'))
    Object.assign(
      out,
      toRestLineHeight(style.lineHeight, size, intrinsicLineHeight ?? size * DEFAULT_LINE_HEIGHT),
    )
  if (has('textCase') && (style.textCase ?? 'ORIGINAL') !== 'ORIGINAL') out.textCase = style.textCase
  if (has('textDecoration') && (style.textDecoration ?? 'NONE') !== 'NONE')
    out.textDecoration = style.textDecoration
  if (base) {
    if (style.fillPaints) out.fills = style.fillPaints.map((paint) => toRestPaint(paint))
  } else {
    const { textAutoResize = 'NONE', textTruncation, maxLines, paragraphSpacing, paragraphIndent } = style
    if (textAutoResize !== 'NONE') out.textAutoResize = textAutoResize
    // The line limit is written only together with truncation at the end.
    if (textTruncation === 'ENDING') {
      out.textTruncation = 'ENDING'
      if (maxLines) out.maxLines = maxLines
    }
    if (paragraphSpacing) out.paragraphSpacing = paragraphSpacing
    if (paragraphIndent) out.paragraphIndent = paragraphIndent
  }
  const link = has('hyperlink') && style.hyperlink
  // If a link has both a node and a URL, the node wins.
  if (link && link.guid) out.hyperlink = { type: 'NODE', nodeID: String(link.guid) }
  else if (link && link.url) out.hyperlink = { type: 'URL', url: link.url }
  return out
}

function toRestLineHeight(stored: NodeRecord['lineHeight'], fontSize: number, intrinsicPx: number) {
  const { value = 100, units = 'PERCENT' } = stored ?? {}
  if (units === 'PIXELS')
    return {
      lineHeightPx: roundToThousandths(value),
      lineHeightPercent: roundToThousandths((value / intrinsicPx) * 100),
      lineHeightPercentFontSize: roundToThousandths((value / fontSize) * 100),
      lineHeightUnit: 'PIXELS',
    }
  // RAW is a factor of the font size, so 1.5 becomes 150 percent. At size 16 that gives 24 px, or
  // 123.967 percent of an estimated own height of 19.36 px.
  const percent = units === 'RAW' ? value * 100 : value
  // Exactly 100 in PERCENT, also the default, stands for the font's own line height. RAW 1
  // doesn't: it stays at 100 percent of the font size.
  if (units !== 'RAW' && (units !== 'PERCENT' || percent === 100))
    return {
      lineHeightPx: roundToThousandths(intrinsicPx),
      lineHeightPercent: 100,
      lineHeightUnit: 'INTRINSIC_%',
    }
  const px = (fontSize * percent) / 100
  return {
    lineHeightPx: roundToThousandths(px),
    lineHeightPercent: roundToThousandths((px / intrinsicPx) * 100),
    lineHeightPercentFontSize: roundToThousandths(percent),
    lineHeightUnit: 'FONT_SIZE_%',
  }
}
