import type { WideColor } from '../design/wide-colors.ts'
import { isGradient } from '../look/gradient.ts'
import type { Color, EngineNodeChange, EnginePaint } from '../schema/index.ts'
import { roundToDigits } from './numbers.ts'

export const visiblePaints = (paints: readonly EnginePaint[] | undefined): EnginePaint[] =>
  (paints ?? []).filter((paint) => paint.visible !== false)

export const isSolidPaint = ({ type }: EnginePaint): boolean => type === 'SOLID'

/** Returns the first visible paint that is a solid colour. */
export const firstSolidPaint = (paints: readonly EnginePaint[] | undefined): EnginePaint | undefined =>
  visiblePaints(paints).find(isSolidPaint)

/**
 * Whether a paint is a solid colour or gradient with an opacity of at least 50 %, so that it mostly hides the paints
 * below it.
 */
const coversPaintsBelow = ({
  type,
  color,
  stops = [],
  opacity = 1,
  blendMode = 'NORMAL',
}: EnginePaint): boolean =>
  (type === 'SOLID' || isGradient({ type })) &&
  blendMode === 'NORMAL' &&
  opacity * Math.min(color?.a ?? 1, ...stops.map((stop) => stop.color.a ?? 1)) >= 0.5

/**
 * Selects the visible paint to write in languages that support only one. This is the topmost paint that covers those
 * below it or, if there is none, the lowest paint.
 */
export function coveringPaint(paints: readonly EnginePaint[] | undefined): EnginePaint | undefined {
  const visible = visiblePaints(paints)
  return visible.findLast(coversPaintsBelow) ?? visible[0]
}

export const visibleEffects = (node: Pick<EngineNodeChange, 'effects'>) =>
  (node.effects ?? []).filter((effect) => effect.visible !== false)

const byte = (channel: number) => Math.round(channel * 255)

/** Formats a colour as "#rrggbb". Channels outside the valid range are limited to it. */
export const colorToHexCode = ({ r, g, b }: Color): string =>
  `#${[r, g, b]
    .map((channel) =>
      Math.min(255, Math.max(0, byte(channel)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`

/** Formats a colour for CSS, as short as possible. Colours that sRGB can't represent are written in Display P3. */
export function formatCssColor(color: WideColor, opacity = 1): string {
  const alpha = color.a ?? 1
  if (color.p3 && color.isBeyond) {
    const { r, g, b } = color.p3
    const share = alpha * opacity === 1 ? '' : ` / ${(alpha * opacity).toFixed(2)}`
    return `color(display-p3 ${[r, g, b].map((channel) => roundToDigits(channel, 3)).join(' ')}${share})`
  }
  if (alpha !== 1 || opacity !== 1)
    return `rgba(${byte(color.r)}, ${byte(color.g)}, ${byte(color.b)}, ${(alpha * opacity).toFixed(2)})`
  return colorToHexCode(color).replace(/^#(.)\1(.)\2(.)\3$/, '#$1$2$3')
}
