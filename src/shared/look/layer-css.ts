/*
 * Turns a layer into readable CSS text: a comment with its name, then its box, then its
 * appearance. `layerToCss` joins lists of lines that helpers return for position and size, auto
 * layout, text, fills, border, corners and effects. A helper returns an empty list if it has
 * nothing to say, and empty strings in a list become blank lines. Paints pass through
 * `formatCssPaint` as strings, and later steps inspect these strings to tell plain colours from
 * images. The helpers share no changing state, but the order of their lines is the order of the
 * output.
 */
import { valueOrDefault } from '../document/default-values.ts'
import { parseStyleName } from '../fonts/match.ts'
import { isInFlow, type SizingNode, sizingOf } from '../geometry/sizing.ts'
import type { Color, NodeChange, Paint } from '../schema/index.ts'
import { withCommonCharacterStyle } from '../text/edit-text.ts'

/**
 * Every field is optional, so each reader below needs a fallback for a missing value.
 */
type StyledNode = Partial<Omit<NodeChange, 'guid' | 'parentIndex'>>

/**
 * The final `|| 0` also turns NaN into 0, so that it can't get into the CSS.
 */
const roundToDigits = (v: number, digits: number): number => Math.round(v * 10 ** digits) / 10 ** digits || 0
const formatPixels = (v: number | undefined): string => `${roundToDigits(v ?? 0, 2)}px`

/** Formats a colour for CSS: "#rrggbb" if it is opaque, otherwise `rgba()` with two decimals of alpha. */
export function formatCssColor(color: Color, opacity = 1): string {
  // Channels are limited to 0 to 1 first, so that each byte fits in two hex digits. For example,
  // 0.5 becomes 128, or "80".
  const bytes = [color.r, color.g, color.b].map((v) => Math.round(Math.min(1, Math.max(0, v)) * 255))
  const alpha = (color.a ?? 1) * opacity
  // This tests the alpha before rounding, so 0.999 is still written as `rgba()`, with an alpha of
  // 1.
  if (alpha >= 1) return `#${bytes.map((b) => b.toString(16).padStart(2, '0')).join('')}`
  return `rgba(${bytes.join(', ')}, ${roundToDigits(Math.max(0, alpha), 2)})`
}

/**
 * Returns null for a paint that is hidden or can't be written as CSS, and callers must filter it
 * out. `size` affects only the angle of linear gradients.
 */
export function formatCssPaint(paint: Paint, size: { x: number; y: number }): string | null {
  if (paint.visible === false) return null
  const opacity = paint.opacity ?? 1
  // The paint's opacity is multiplied into every stop, because a CSS gradient has no opacity of
  // its own.
  const stops = () =>
    (paint.stops ?? [])
      .map((s) => `${formatCssColor(s.color, opacity)} ${roundToDigits(s.position * 100, 2)}%`)
      .join(', ')
  switch (paint.type ?? 'SOLID') {
    case 'SOLID':
      return paint.color ? formatCssColor(paint.color, opacity) : null
    case 'GRADIENT_LINEAR': {
      const { m00, m01, m10, m11 } = paint.transform ?? { m00: 1, m01: 0, m10: 0, m11: 1 }
      // A transform that can't be inverted has a determinant of 0. Using 1 instead avoids a
      // division by zero.
      const det = m00 * m11 - m01 * m10 || 1
      // The transform leads from the layer's unit square to the gradient, so the gradient's
      // direction is the first column of the inverse matrix, (m11, -m10) / det. Scaling it by the
      // size gives the angle as seen in a layer that isn't square.
      const angle = (Math.atan2((-m10 / det) * size.y, (m11 / det) * size.x) * 180) / Math.PI
      // `atan2` counts from the right and CSS from the top, which adds 90°. The other 360° keep
      // the sum positive. The second remainder turns a rounded 360 into 0, as with 359.7.
      return `linear-gradient(${Math.round((angle + 450) % 360) % 360}deg, ${stops()})`
    }
    case 'GRADIENT_RADIAL':
      return `radial-gradient(50% 50% at 50% 50%, ${stops()})`
    case 'GRADIENT_ANGULAR':
      return `conic-gradient(from 90deg at 50% 50%, ${stops()})`
    case 'IMAGE':
      return 'url(image.png)'
    default:
      return null
  }
}

/** Describes a layer's position, size and appearance as CSS. In an auto layout `parent`, the position is left out. */
export function layerToCss(node: StyledNode, parent?: StyledNode | null): string {
  // a name may contain the characters that end a comment
  const name = (node.name || 'Layer').replaceAll('*/', '* /')
  const lines = [`/* ${name} */`, '', ...boxDeclarations(node, parent)]
  // Only the appearance uses the result of `withCommonCharacterStyle`. The box is built from the
  // layer itself.
  const look = appearanceDeclarations(withCommonCharacterStyle(node))
  if (look.length) lines.push('', ...look)
  // The auto layout block ends with an empty line. If nothing follows it, `trimEnd` removes that
  // line, so the text ends with exactly one line break.
  return `${lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trimEnd()}\n`
}

function boxDeclarations(node: StyledNode, parent: StyledNode | null | undefined): string[] {
  const { size, transform: t } = node
  const angle = t ? roundToDigits((Math.atan2(t.m10, t.m00) * 180) / Math.PI, 2) : 0
  // A negative determinant means that the layer is mirrored, which `rotate()` can't express.
  const isMirrored = t && t.m00 * t.m11 < t.m01 * t.m10
  // CSS `matrix()` takes its values column by column, hence m10 before m01. The offset stays 0
  // because `left` and `top` already contain it. Without mirroring or rotation, `turn` is 0 and no
  // transform is written.
  const turn = isMirrored
    ? `matrix(${[t.m00, t.m10, t.m01, t.m11].map((part) => roundToDigits(part, 4)).join(', ')}, 0, 0)`
    : angle && `rotate(${angle}deg)`
  if (isInFlow(node as SizingNode, parent as SizingNode | null | undefined))
    return [
      ...autoLayoutSizeDeclarations(node, parent as StyledNode),
      ...(turn ? [`transform: ${turn};`] : []),
    ]
  return [
    'position: absolute;',
    `width: ${formatPixels(size?.x)};`,
    `height: ${formatPixels(size?.y)};`,
    `left: ${formatPixels(t?.m02)};`,
    `top: ${formatPixels(t?.m12)};`,
    // a layer's position is that of its top left corner, around which it also rotates
    ...(turn ? ['transform-origin: 0 0;', `transform: ${turn};`] : []),
  ]
}

/**
 * Returns the CSS for a layer's size in auto layout. The layer is stretched on an axis on which it fills its parent,
 * and has a fixed size on any other axis.
 */
function autoLayoutSizeDeclarations(node: StyledNode, parent: StyledNode): string[] {
  const lines: string[] = []
  for (const [axis, name] of [
    ['x', 'width'],
    ['y', 'height'],
  ] as const) {
    // True for the axis along which the parent places its children: y in a column, otherwise x. It
    // has no effect in a grid.
    const isAlong = (parent.stackMode === 'VERTICAL') === (axis === 'y')
    const fills = sizingOf(node as SizingNode, parent as SizingNode, axis) === 'FILL'
    if (!fills) lines.push(`${name}: ${formatPixels(node.size?.[axis])};`)
    else if (parent.stackMode === 'GRID') lines.push(`${axis === 'x' ? 'justify' : 'align'}-self: stretch;`)
    else lines.push(isAlong ? 'flex: 1 0 0;' : 'align-self: stretch;')
  }
  // By default, flex items shrink if space is short. This keeps the fixed size of a layer that
  // doesn't fill its parent along the main axis.
  if (parent.stackMode !== 'GRID' && !lines.includes('flex: 1 0 0;')) lines.push('flex: none;')
  return lines
}

const FLEX_ALIGNMENTS: Record<string, string> = {
  MIN: 'flex-start',
  CENTER: 'center',
  MAX: 'flex-end',
  BASELINE: 'baseline',
  SPACE_BETWEEN: 'space-between',
  SPACE_EVENLY_CSS: 'space-evenly',
  SPACE_AROUND: 'space-around',
}

const BORDER_BOX = 'box-sizing: border-box;'

function appearanceDeclarations(node: StyledNode): string[] {
  const size = node.size ?? { x: 0, y: 0 }
  const text = node.type === 'TEXT'
  const lines = flexContainerDeclarations(node)
  // Fills are stored from bottom to top, and CSS lists the top one first, so they are reversed
  // when joined. `toBackgroundLayer` must run before that, as it takes index 0 for the lowest
  // fill.
  const fills = (node.fillPaints ?? []).map((p) => formatCssPaint(p, size)).filter((v) => v !== null)
  if (text) {
    lines.push(...textDeclarations(node))
    if (fills.length)
      lines.push(
        '',
        ...(isCssImage(fills[0]) ? imageFilledTextDeclarations(fills[0]) : [`color: ${fills[0]};`]),
      )
  } else if (fills.length) lines.push(`background: ${fills.map(toBackgroundLayer).reverse().join(', ')};`)
  const stroke = (node.strokePaints ?? []).find((p) => p.visible !== false)
  const weight = valueOrDefault(node, 'strokeWeight')
  if (!text && stroke && weight > 0) {
    lines.push(`border: ${formatPixels(weight)} solid ${borderColorOf(stroke)};`)
    // With `border-box`, the border lies within the width and height, as an inside stroke does.
    // Padding may already have added the line.
    if (valueOrDefault(node, 'strokeAlign') === 'INSIDE' && !lines.includes(BORDER_BOX))
      lines.push(BORDER_BOX)
  }
  lines.push(...borderRadiusDeclarations(node), ...effectDeclarations(node))
  if ((node.opacity ?? 1) < 1) lines.push(`opacity: ${roundToDigits(node.opacity ?? 1, 2)};`)
  return lines
}

/**
 * Works on the output of `formatCssPaint`, so a new kind of image there must also be recognised
 * here.
 */
const isCssImage = (value: string) => value.includes('gradient(') || value.startsWith('url(')

/** Converts a colour to a gradient, unless it is the lowest background. CSS allows a plain colour only there. */
const toBackgroundLayer = (value: string, index: number) =>
  index === 0 || isCssImage(value) ? value : `linear-gradient(${value}, ${value})`

/**
 * Returns the CSS that fills characters with an image or gradient. `color` accepts only plain colours, so a background
 * is made visible through the characters.
 */
const imageFilledTextDeclarations = (value: string) => [
  `background: ${value};`,
  'background-clip: text;',
  '-webkit-background-clip: text;',
  '-webkit-text-fill-color: transparent;',
]

/**
 * Returns the colour for a border. CSS borders with round corners can't have gradients, so the first colour of a
 * gradient is used.
 */
const borderColorOf = ({ type = 'SOLID', color, stops, opacity }: Paint) => {
  const shown = type === 'SOLID' ? color : stops?.[0]?.color
  // An image or a gradient without stops has no colour to take, so its border is black.
  return shown ? formatCssColor(shown, opacity) : '#000000'
}

function flexContainerDeclarations(node: StyledNode): string[] {
  if (node.stackMode !== 'HORIZONTAL' && node.stackMode !== 'VERTICAL') return []
  const justify = FLEX_ALIGNMENTS[node.stackPrimaryAlignItems ?? 'MIN'] ?? 'flex-start'
  const align = FLEX_ALIGNMENTS[node.stackCounterAlignItems ?? 'MIN'] ?? 'flex-start'
  // CSS expects top, right, bottom, left. The vertical padding is the top one here and the
  // horizontal padding the left one.
  const padding = (
    ['stackVerticalPadding', 'stackPaddingRight', 'stackPaddingBottom', 'stackHorizontalPadding'] as const
  ).map((side) => formatPixels(valueOrDefault(node, side)))
  return [
    '/* Auto layout */',
    'display: flex;',
    `flex-direction: ${node.stackMode === 'HORIZONTAL' ? 'row' : 'column'};`,
    `justify-content: ${justify};`,
    `align-items: ${align};`,
    `padding: ${padding.join(' ')};`,
    `gap: ${formatPixels(node.stackSpacing)};`,
    // in our documents, a layer's size includes its padding, but not in CSS by default
    ...(padding.some((side) => side !== formatPixels(0)) ? [BORDER_BOX] : []),
    '',
  ]
}

function textDeclarations(node: StyledNode): string[] {
  const { family, style } = node.fontName ?? { family: 'Inter', style: 'Regular' }
  const line = node.lineHeight
  const spacing = node.letterSpacing
  const { weight, italic } = parseStyleName(style)
  const lines = [
    `font-family: '${family.replace(/['\\]/g, '\\$&')}';`,
    `font-style: ${italic ? 'italic' : 'normal'};`,
    `font-weight: ${weight};`,
    `font-size: ${formatPixels(node.fontSize ?? 12)};`,
  ]
  // 100 percent stands for the font's normal line height, so it isn't written as a percentage. RAW
  // values are multiples of the font size and have no unit: 1.5 stays 1.5.
  if (line?.units === 'PIXELS') lines.push(`line-height: ${formatPixels(line.value)};`)
  else if (line?.units === 'PERCENT' && line.value !== 100)
    lines.push(`line-height: ${Math.round(line.value)}%;`)
  else if (line?.units === 'RAW') lines.push(`line-height: ${roundToDigits(line.value, 4)};`)
  else lines.push('line-height: normal;')
  if (spacing?.value) {
    // Any unit except pixels counts as a percentage of the font size, so 5 becomes 0.05em.
    const em = `${roundToDigits(spacing.value / 100, 4)}em`
    lines.push(`letter-spacing: ${spacing.units === 'PIXELS' ? formatPixels(spacing.value) : em};`)
  }
  const align = node.textAlignHorizontal
  if (align && align !== 'LEFT')
    lines.push(`text-align: ${align === 'JUSTIFIED' ? 'justify' : align.toLowerCase()};`)
  return lines
}

function borderRadiusDeclarations(node: StyledNode): string[] {
  if (node.type === 'ELLIPSE') return ['border-radius: 50%;']
  const corners = [
    node.rectangleTopLeftCornerRadius,
    node.rectangleTopRightCornerRadius,
    node.rectangleBottomRightCornerRadius,
    node.rectangleBottomLeftCornerRadius,
  ]
  // Corners without a value are written as 0px once another corner differs from the first. Radii
  // of 8, none, 0 and none give `8px 0px 0px 0px`.
  if (corners.some((c) => c !== undefined && c !== corners[0]))
    return [`border-radius: ${corners.map(formatPixels).join(' ')};`]
  const radius = corners[0] ?? node.cornerRadius ?? 0
  return radius > 0 ? [`border-radius: ${formatPixels(radius)};`] : []
}

function effectDeclarations(node: StyledNode): string[] {
  const lines: string[] = []
  // Shadows are collected because a second `box-shadow` declaration would replace the first.
  const shadows: string[] = []
  for (const e of node.effects ?? []) {
    if (e.visible === false) continue
    if (e.type === 'DROP_SHADOW' || e.type === 'INNER_SHADOW') {
      shadows.push(
        [
          ...(e.type === 'INNER_SHADOW' ? ['inset'] : []),
          formatPixels(e.offset?.x),
          formatPixels(e.offset?.y),
          formatPixels(e.radius),
          ...(e.spread ? [formatPixels(e.spread)] : []),
          formatCssColor(e.color ?? { r: 0, g: 0, b: 0, a: 0.25 }),
        ].join(' '),
      )
    }
    // The CSS blur gets half the stored radius, so 20 becomes `blur(10px)`.
    if (e.type === 'FOREGROUND_BLUR') lines.push(`filter: blur(${formatPixels((e.radius ?? 0) / 2)});`)
    if (e.type === 'BACKGROUND_BLUR')
      lines.push(`backdrop-filter: blur(${formatPixels((e.radius ?? 0) / 2)});`)
  }
  if (shadows.length) lines.push(`box-shadow: ${shadows.join(', ')};`)
  return lines
}
