import {
  oklabToRgb,
  p3ToUnclampedSrgb,
  type Rgb,
  rgbToOklab,
  srgbToP3,
} from '../../src/shared/design/color.ts'
import { mixRgba } from '../../src/shared/design/mix.ts'
import { p3ToWideColor } from '../../src/shared/design/wide-colors.ts'
import { addStopsForRenderer, type MixColors, type Stop } from '../../src/shared/look/gradient.ts'

/** Smallest visible difference between two gradient stops, as a share of a colour channel's range. */
const MIN_VISIBLE_DIFFERENCE = 0.01

const toSrgb = ({ r, g, b }: Rgb): Rgb => p3ToUnclampedSrgb(r, g, b)
const fromSrgb = ({ r, g, b }: Rgb): Rgb => srgbToP3(r, g, b)

function toOklab(color: Rgb): Rgb {
  const [r, g, b] = rgbToOklab(toSrgb(color))
  return { r, g, b }
}
const fromOklab = ({ r, g, b }: Rgb): Rgb => fromSrgb(oklabToRgb(r, g, b))

/** Returns a function that mixes two Display P3 colours in another colour space. */
const mixingIn =
  (numbers: (color: Rgb) => Rgb, back: (numbers: Rgb) => Rgb): MixColors =>
  (a, b, t) => {
    const mixed = mixRgba({ ...numbers(a), a: a.a }, { ...numbers(b), a: b.a }, t)
    return { ...back(mixed), a: mixed.a }
  }

const mixInSrgb = mixingIn(toSrgb, fromSrgb)
const mixInOklab = mixingIn(toOklab, fromOklab)

/** Converts a Display P3 gradient for renderers that mix colours in sRGB. Additional stops keep its appearance. */
export const stopsForSrgbMixing = (stops: readonly Stop[]): Stop[] =>
  addStopsForRenderer(stops, mixInSrgb, MIN_VISIBLE_DIFFERENCE)

/**
 * Converts a Display P3 gradient for SVG, with additional stops so that all browsers show it alike. They mix colours in
 * sRGB, but some use Oklab if one of the colours is outside sRGB.
 */
export function p3StopsForSvg(gradientStops: readonly Stop[]): Stop[] {
  const stops = stopsForSrgbMixing(gradientStops)
  const isWide = stops.some(({ color }) => p3ToWideColor(color).isBeyond)
  return isWide ? addStopsForRenderer(stops, mixInOklab, MIN_VISIBLE_DIFFERENCE) : stops
}
