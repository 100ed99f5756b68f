import type { Color } from '../schema/index.ts'
import { p3ToSrgb, p3ToUnclampedSrgb, srgbToP3 } from './color.ts'
import { mixRgba } from './mix.ts'

/**
 * A colour of a document in Display P3. `r`, `g` and `b` are the nearest colour in sRGB; `p3` contains the original
 * channels.
 */
export interface WideColor extends Color {
  p3?: Omit<Color, 'a'>
  /** Whether sRGB can't represent the original colour. */
  isBeyond?: boolean
}

/**
 * Channels that differ by less than this count as equal. Such differences disappear when channels are stored as 8-bit
 * numbers.
 */
const SAME = 0.5 / 255
/** Smallest difference of a colour channel that is visible between two stops of a gradient. */
const LEAST_SEEN = 0.02

export function p3ToWideColor(color: Color): WideColor {
  const { r, g, b } = color
  // Greys have the same channels in sRGB and Display P3.
  if (r === g && g === b) return color
  const near = p3ToSrgb(r, g, b)
  const back = srgbToP3(near.r, near.g, near.b)
  const isBeyond = Math.max(Math.abs(back.r - r), Math.abs(back.g - g), Math.abs(back.b - b)) >= SAME
  return { ...color, ...near, p3: { r, g, b }, ...(isBeyond && { isBeyond }) }
}

const wideColorToP3 = (color: WideColor) => ({
  ...(color.p3 ?? srgbToP3(color.r, color.g, color.b)),
  a: color.a,
})

/** Mixes two colours in equal parts, in the colour space of their document. */
export const mixHalf = (a: WideColor, b: WideColor): WideColor =>
  a.p3 || b.p3 ? p3ToWideColor(mixRgba(wideColorToP3(a), wideColorToP3(b), 0.5)) : mixRgba(a, b, 0.5)

/**
 * Whether browsers must mix the colours of a gradient in Display P3. Otherwise, they would show visibly different
 * colours between the stops.
 */
export const needsP3Mixing = (stopColors: readonly WideColor[]): boolean =>
  stopColors.some(
    (color, i) => color.isBeyond || (i > 0 && srgbMixingError(stopColors[i - 1], color) > LEAST_SEEN),
  )

/**
 * Returns the error that a browser makes halfway between two colours if it mixes them in sRGB instead of Display P3. It
 * is the largest difference of a channel.
 */
function srgbMixingError(a: WideColor, b: WideColor): number {
  if (!a.p3 && !b.p3) return 0
  const wide = ({ r, g, b }: WideColor) => p3ToUnclampedSrgb(r, g, b)
  const [from, to, half] = [
    wideColorToP3(a),
    wideColorToP3(b),
    mixRgba(wideColorToP3(a), wideColorToP3(b), 0.5),
  ].map(wide)
  return Math.max(...(['r', 'g', 'b'] as const).map((c) => Math.abs((from![c] + to![c]) / 2 - half![c])))
}
