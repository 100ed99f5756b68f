import { p3ToSrgb, p3ToWideSrgb, srgbToP3 } from '../design/color.ts'
import { mixRgba } from '../design/mix.ts'
import type { Color } from '../schema/index.ts'

/** Of a document in Display P3: the nearest colour that sRGB has, and its own numbers where that is another one. */
export interface WideColor extends Color {
  p3?: Omit<Color, 'a'>
}

/** Less than half a step of 255 isn't told apart. */
const SAME = 0.5 / 255

export function fromP3(color: Color): WideColor {
  const { r, g, b } = color
  // greys are the same in both
  if (r === g && g === b) return color
  const near = p3ToSrgb(r, g, b)
  const back = srgbToP3(near.r, near.g, near.b)
  const isSame = Math.max(Math.abs(back.r - r), Math.abs(back.g - g), Math.abs(back.b - b)) < SAME
  return { ...color, ...near, ...(!isSame && { p3: { r, g, b } }) }
}

const inP3 = (color: WideColor) => ({ ...(color.p3 ?? srgbToP3(color.r, color.g, color.b)), a: color.a })

/** Half of each, as their document mixes them. */
export const halfOf = (a: WideColor, b: WideColor): WideColor =>
  a.p3 || b.p3 ? fromP3(mixRgba(inP3(a), inP3(b), 0.5)) : mixRgba(a, b, 0.5)

/** How far from that the half is which a browser makes of their numbers in sRGB. */
export function bendOf(a: WideColor, b: WideColor): number {
  if (!a.p3 && !b.p3) return 0
  const wide = ({ r, g, b }: WideColor) => p3ToWideSrgb(r, g, b)
  const [from, to, half] = [inP3(a), inP3(b), mixRgba(inP3(a), inP3(b), 0.5)].map(wide)
  return Math.max(...(['r', 'g', 'b'] as const).map((c) => Math.abs((from![c] + to![c]) / 2 - half![c])))
}
