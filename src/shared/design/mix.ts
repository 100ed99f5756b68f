/** Mixes colours and evaluates gradients. The colour picker, style sheets and the canvas use the same functions. */
import {
  type ColorTriple,
  clamp01,
  hslToRgb,
  linearToSrgb,
  oklabToRgb,
  type Rgb,
  type Rgba,
  rgbToHsl,
  rgbToOklab,
  srgbToLinear,
} from './color.ts'

export const INTERPOLATION_SPACES = ['DEFAULT', 'SRGB_LINEAR', 'OKLAB', 'OKLCH', 'HSL'] as const
export type InterpolationSpace = (typeof INTERPOLATION_SPACES)[number]
export const HUE_METHODS = ['SHORTER', 'LONGER', 'INCREASING', 'DECREASING'] as const
export type HueMethod = (typeof HUE_METHODS)[number]

export interface ColorStop {
  color: Rgba
  /** Position along the gradient, from 0 to 1. */
  position: number
}

export const hasHueChannel = (space?: InterpolationSpace): boolean => space === 'OKLCH' || space === 'HSL'
export const BLACK: Rgba = { r: 0, g: 0, b: 0, a: 1 }

const between = (p: number, q: number, t: number) => p + (q - p) * t

/** Mixes two colours by interpolating their sRGB channels, as canvases do by default. */
export function mixRgba(a: Rgba, b: Rgba, t: number): Rgba {
  const k = clamp01(t)
  return {
    r: between(a.r, b.r, k),
    g: between(a.g, b.g, k),
    b: between(a.b, b.b, k),
    a: between(a.a, b.a, k),
  }
}

/**
 * Adjusts two hues so that interpolating between them goes around the colour wheel in the requested direction. Hues are
 * in degrees.
 */
export function adjustHuesForDirection(h1: number, h2: number, method: HueMethod): [number, number] {
  if (Number.isNaN(h1)) return Number.isNaN(h2) ? [0, 0] : [h2, h2]
  if (Number.isNaN(h2)) return [h1, h1]
  const d = h2 - h1
  switch (method) {
    case 'SHORTER':
      return d > 180 ? [h1 + 360, h2] : d < -180 ? [h1, h2 + 360] : [h1, h2]
    case 'LONGER':
      return d > 0 && d < 180 ? [h1 + 360, h2] : d > -180 && d <= 0 ? [h1, h2 + 360] : [h1, h2]
    case 'INCREASING':
      return d < 0 ? [h1, h2 + 360] : [h1, h2]
    default:
      return d > 0 ? [h1 + 360, h2] : [h1, h2]
  }
}

/**
 * Converts colours to and from a colour space. `hue` is the index of the channel with the hue, which must not be
 * multiplied by alpha.
 */
interface Space {
  read: (color: Rgb) => ColorTriple
  write: (value: ColorTriple) => Rgb
  hue?: 0 | 2
}

const SPACES: Readonly<Record<Exclude<InterpolationSpace, 'DEFAULT'>, Space>> = {
  SRGB_LINEAR: {
    read: ({ r, g, b }) => [srgbToLinear(r), srgbToLinear(g), srgbToLinear(b)],
    write: ([r, g, b]) => ({ r: linearToSrgb(r), g: linearToSrgb(g), b: linearToSrgb(b) }),
  },
  OKLAB: { read: rgbToOklab, write: (value) => oklabToRgb(...value) },
  OKLCH: {
    hue: 2,
    read(color) {
      const [L, a, b] = rgbToOklab(color)
      const chroma = Math.hypot(a, b)
      const angle = (Math.atan2(b, a) * 180) / Math.PI
      return [L, chroma, chroma < 0.000004 ? Number.NaN : angle < 0 ? angle + 360 : angle]
    },
    write([L, chroma, hue]) {
      const angle = (hue * Math.PI) / 180
      return oklabToRgb(L, chroma * Math.cos(angle), chroma * Math.sin(angle))
    },
  },
  HSL: {
    hue: 0,
    read(color) {
      const { h, s, l } = rgbToHsl(color)
      return [s <= 1e-9 ? Number.NaN : h, s, l]
    },
    write: ([h, s, l]) => hslToRgb({ h, s: clamp01(s), l: clamp01(l) }),
  },
}

export function mixColorsInSpace(
  a: Rgba,
  b: Rgba,
  t: number,
  space: InterpolationSpace = 'DEFAULT',
  method: HueMethod = 'SHORTER',
): Rgba {
  if (space === 'DEFAULT') return mixRgba(a, b, t)
  const k = clamp01(t)
  const { read, write, hue } = SPACES[space] ?? SPACES.HSL
  const alpha = between(a.a, b.a, k)
  const from = read(a)
  const to = read(b)
  const mixed = from.map((p, at) => {
    const q = to[at] as number
    if (at === hue) {
      const [h1, h2] = adjustHuesForDirection(p, q, method)
      return between(h1, h2, k)
    }
    return alpha > 1e-12 ? between(p * a.a, q * b.a, k) / alpha : between(p, q, k)
  }) as ColorTriple
  const rgb = write(mixed)
  return { r: clamp01(rgb.r), g: clamp01(rgb.g), b: clamp01(rgb.b), a: alpha }
}

/** Returns the stops in order of their position. Those with the same position keep their order. */
export const sortStops = <Stop extends ColorStop>(stops: readonly Stop[]): Stop[] =>
  [...stops].sort((a, b) => a.position - b.position)

/** Returns the colour of a gradient at a position. */
export function colorAt(
  stops: readonly ColorStop[],
  position: number,
  space?: InterpolationSpace,
  method?: HueMethod,
): Rgba {
  const sorted = sortStops(stops)
  const end = sorted.findIndex((stop) => stop.position >= position)
  const next = sorted[end]
  const before = sorted[end - 1]
  if (!next) return sorted.at(-1)?.color ?? BLACK
  if (!before) return next.color
  const length = next.position - before.position
  const t = length === 0 ? 0 : (position - before.position) / length
  return mixColorsInSpace(before.color, next.color, t, space, method)
}
