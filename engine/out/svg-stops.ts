import { oklabToRgb, p3ToWideSrgb, type Rgb, rgbToOklab, srgbToP3 } from '../../src/shared/design/color.ts'
import { mixRgba } from '../../src/shared/design/mix.ts'
import { fromP3 } from '../../src/shared/design/wide-colors.ts'
import { type Mix, type Stop, stopsMixedAs } from '../../src/shared/look/gradient.ts'

/** Of a channel: less isn't seen between two stops. */
const LEAST_SEEN = 0.01

const toSrgb = ({ r, g, b }: Rgb): Rgb => p3ToWideSrgb(r, g, b)
const fromSrgb = ({ r, g, b }: Rgb): Rgb => srgbToP3(r, g, b)

function toOklab(color: Rgb): Rgb {
  const [r, g, b] = rgbToOklab(toSrgb(color))
  return { r, g, b }
}
const fromOklab = ({ r, g, b }: Rgb): Rgb => fromSrgb(oklabToRgb(r, g, b))

/** Two colours of Display P3, mixed by other numbers than their own. */
const mixedBy =
  (numbers: (color: Rgb) => Rgb, back: (numbers: Rgb) => Rgb): Mix =>
  (a, b, t) => {
    const mixed = mixRgba({ ...numbers(a), a: a.a }, { ...numbers(b), a: b.a }, t)
    return { ...back(mixed), a: mixed.a }
  }

const inSrgb = mixedBy(toSrgb, fromSrgb)
const inOklab = mixedBy(toOklab, fromOklab)

/** Those of a gradient in Display P3, with as many between them that it looks the same where sRGB is mixed. */
export const stopsInSrgb = (stops: readonly Stop[]): Stop[] => stopsMixedAs(stops, inSrgb, LEAST_SEEN)

/**
 * A gradient in Display P3, with stops between which no browser strays: they mix in sRGB, and some in Oklab as soon as
 * one of the colours lies beyond sRGB.
 */
export function p3Stops(own: readonly Stop[]): Stop[] {
  const stops = stopsInSrgb(own)
  const isWide = stops.some(({ color }) => fromP3(color).isBeyond)
  return isWide ? stopsMixedAs(stops, inOklab, LEAST_SEEN) : stops
}
