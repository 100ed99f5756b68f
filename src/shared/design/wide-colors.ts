import type { Color } from '../schema/index.ts'
import { p3ToSrgb, p3ToWideSrgb, srgbToP3 } from './color.ts'
import { mixRgba } from './mix.ts'

/** Of a document in Display P3: the nearest colour that sRGB has, and its own numbers. */
export interface WideColor extends Color {
  p3?: Omit<Color, 'a'>
  /** SRGB doesn't have it. */
  isBeyond?: boolean
}

/** Less than half a step of 255 isn't told apart. */
const SAME = 0.5 / 255
/** Of a channel: nobody sees less between two stops of a gradient. */
const LEAST_SEEN = 0.02

export function fromP3(color: Color): WideColor {
  const { r, g, b } = color
  // greys are the same in both
  if (r === g && g === b) return color
  const near = p3ToSrgb(r, g, b)
  const back = srgbToP3(near.r, near.g, near.b)
  const isBeyond = Math.max(Math.abs(back.r - r), Math.abs(back.g - g), Math.abs(back.b - b)) >= SAME
  return { ...color, ...near, p3: { r, g, b }, ...(isBeyond && { isBeyond }) }
}

const inP3 = (color: WideColor) => ({ ...(color.p3 ?? srgbToP3(color.r, color.g, color.b)), a: color.a })

/** Half of each, as their document mixes them. */
export const halfOf = (a: WideColor, b: WideColor): WideColor =>
  a.p3 || b.p3 ? fromP3(mixRgba(inP3(a), inP3(b), 0.5)) : mixRgba(a, b, 0.5)

/** Whether browsers have to be told to mix colours in Display P3: else they show others between them. */
export const mixesInP3 = (colors: readonly WideColor[]): boolean =>
  colors.some((color, i) => color.isBeyond || (i > 0 && bendOf(colors[i - 1], color) > LEAST_SEEN))

/** How far the half of two colours is from that which a browser makes of their numbers in sRGB. */
function bendOf(a: WideColor, b: WideColor): number {
  if (!a.p3 && !b.p3) return 0
  const wide = ({ r, g, b }: WideColor) => p3ToWideSrgb(r, g, b)
  const [from, to, half] = [inP3(a), inP3(b), mixRgba(inP3(a), inP3(b), 0.5)].map(wide)
  return Math.max(...(['r', 'g', 'b'] as const).map((c) => Math.abs((from![c] + to![c]) / 2 - half![c])))
}
