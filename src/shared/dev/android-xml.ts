/*
 * Describes one layer as Android XML: a View, or for text a TextView followed by a style resource.
 * Values read from the node are gathered in lists of names and values, where a falsy value means
 * that the entry is left out, and then become lines of code. Drawables, fonts and strings are only
 * referred to, as a comment in the XML says.
 */
import { isText } from '../document/layer-kinds.ts'
import type { Color, EngineNodeChange } from '../schema/index.ts'
import { type CodeSection, type InspectInput, layerSize, VISIBLE_SECTION_LINES } from './inspection.ts'
import { codeLine, counterClockwiseRotation, toAndroidResourceName } from './native.ts'
import { formatShortNumber, roundToDigits } from './numbers.ts'
import { colorToHexCode, coveringPaint, isSolidPaint, visibleEffects, visiblePaints } from './paints.ts'
import { typographyOf } from './type-info.ts'

const NOT_SUPPORTED = 'A starting point: drawables, fonts and texts are resources of your project'

const GRAVITY: Partial<Record<string, string>> = {
  CENTER: 'center_horizontal|top',
  RIGHT: 'right|top',
  JUSTIFIED: 'left|top',
}

/**
 * Returns undefined for an alignment that GRAVITY doesn't list, unless the text is centred
 * vertically or at the bottom of a fixed box.
 */
function textGravity(
  { textAutoResize = 'NONE', textAlignVertical: place }: EngineNodeChange,
  horizontalAlign: string,
) {
  const across = GRAVITY[horizontalAlign]
  if (textAutoResize !== 'NONE' || (place !== 'CENTER' && place !== 'BOTTOM')) return across
  // The fallback provides a "top" to replace. RIGHT with BOTTOM gives "right|bottom".
  return (across ?? 'left|top').replace('top', place === 'CENTER' ? 'center_vertical' : 'bottom')
}

/** Formats a colour as "#AARRGGBB", with alpha first. */
const androidColor = (color: Color, opacity = 1): string => {
  // Clamping keeps alpha within two digits. A colour alpha of 0.5 at opacity 0.5 gives 63.75,
  // which is rounded to 64 and written as "40".
  const alpha = Math.round(Math.min(1, Math.max(0, (color.a ?? 1) * opacity)) * 255)
  return `#${alpha.toString(16).padStart(2, '0')}${colorToHexCode(color).slice(1)}`.toUpperCase()
}

export function generateAndroidXml({ node }: Pick<InspectInput, 'node'>): CodeSection[] {
  const text = isText(node.type)
  // This name links the view to its string, style or drawable, so the style below must use the
  // same one.
  const id = toAndroidResourceName(node.name ?? '')
  const { x, y } = layerSize(node)
  const dp = (value: number | undefined) => `${formatShortNumber(value ?? 0)}dp`
  const { opacity = 1, transform } = node
  const rotation = counterClockwiseRotation(node)
  const shadow = visibleEffects(node).find(({ type }) => type === 'DROP_SHADOW')
  const type = typographyOf(node)
  const painted = visiblePaints(node.fillPaints).length > 0 || visiblePaints(node.strokePaints).length > 0
  // Lengths are already strings here, so a margin of zero stays as "0dp", while a rotation of zero
  // is dropped. The rotation is negated because Android rotates clockwise. A line height of 24 at
  // text size 16 gives "8sp" of extra spacing.
  const attributes: [name: string, value: string | 0 | false | undefined][] = [
    ['id', `@+id/${id}`],
    ['layout_width', dp(x)],
    ['layout_height', dp(y)],
    ['layout_alignParentLeft', 'true'],
    ['layout_marginLeft', dp(transform?.m02)],
    ['layout_alignParentTop', 'true'],
    ['layout_marginTop', dp(transform?.m12)],
    ['elevation', shadow && dp(shadow.radius)],
    ['rotation', rotation !== 0 && formatShortNumber(-rotation)],
    ['alpha', opacity !== 1 && String(roundToDigits(opacity, 4))],
    ['text', text && `@string/${id}`],
    ['textAppearance', text && `@style/${id}`],
    [
      'lineSpacingExtra',
      text && type.lineHeightPx !== null && `${formatShortNumber(type.lineHeightPx - type.size)}sp`,
    ],
    ['gravity', text && textGravity(node, type.align)],
    ['maxLines', text && node.textTruncation === 'ENDING' && node.maxLines && String(node.maxLines)],
    ['ellipsize', text && node.textTruncation === 'ENDING' && 'end'],
    ['background', !text && painted && `@drawable/${id}`],
  ]
  const written = attributes.filter(([, value]) => value).map(([name, value]) => `android:${name}="${value}"`)
  const name = text ? 'TextView' : 'View'
  // The id and the size are never filtered out, so there is always a last attribute to close the
  // tag.
  const view: CodeSection = {
    name,
    language: 'xml',
    lines: [
      codeLine(`<!-- ${NOT_SUPPORTED} -->`),
      codeLine(`<${name}`),
      ...written.map((code, i) => codeLine(i === written.length - 1 ? `${code} />` : code, 1)),
    ],
    collapseAfterIndex: VISIBLE_SECTION_LINES,
  }
  if (!text) return [view]

  const fill = coveringPaint(node.fillPaints?.filter(isSolidPaint))
  const style = [type.weight >= 600 && 'bold', type.italic && 'italic'].filter(Boolean).join('|')
  // Android measures letter spacing in ems: 0.8 pixels at size 16 become 0.05. An empty text style
  // is filtered out below.
  const items: typeof attributes = [
    ['textSize', `${formatShortNumber(type.size)}sp`],
    ['fontFamily', `@font/${toAndroidResourceName(type.family)}`],
    ['textColor', fill?.color && androidColor(fill.color, fill.opacity)],
    ['letterSpacing', type.letterSpacingPx !== 0 && formatShortNumber(type.letterSpacingPx / type.size)],
    ['textStyle', style],
    ['textAllCaps', type.textCase === 'UPPER' && 'true'],
  ]
  const lines = [
    codeLine(`<style name="${id}">`),
    ...items
      .filter(([, value]) => value)
      .map(([key, value]) => codeLine(`<item name="android:${key}">${value}</item>`, 1)),
    codeLine('</style>'),
  ]
  return [view, { name: 'Style', language: 'xml', lines, collapseAfterIndex: VISIBLE_SECTION_LINES }]
}
