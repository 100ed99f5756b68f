/**
 * A colour in sRGB with channels from 0 to 1, not multiplied by alpha. Colours outside sRGB have channels below 0 or
 * above 1. Conversions keep such values unless their comment says otherwise.
 */
export interface Rgb {
  r: number
  g: number
  b: number
}
export interface Rgba extends Rgb {
  a: number
}
/** A colour as hue in degrees, and saturation and value from 0 to 1. */
export interface Hsv {
  h: number
  s: number
  v: number
}
export interface Hsl {
  h: number
  s: number
  l: number
}
export type Channel = 'r' | 'g' | 'b'

export const clamp01 = (value: number): number => Math.min(1, Math.max(0, value))
const byte = (channel: number) => Math.round(clamp01(channel) * 255)
const pair = (value: number) => value.toString(16).padStart(2, '0')

/**
 * Parses the digits of a hex colour without "#". Short forms are expanded: "a" and "ab" are repeated until there are
 * six digits, and "abc" becomes "aabbcc". With 4, 5, 7 or 8 digits, the last ones are the alpha channel.
 */
export function hexDigitsToRgba(digits: string, keepAlpha = true): Rgba | null {
  const d = digits.toLowerCase()
  if (!/^[0-9a-f]+$/.test(d)) return null
  const doubled = (text: string) => [...text].map((digit) => digit + digit).join('')
  const color =
    d.length === 1
      ? d.repeat(6)
      : d.length === 2
        ? d.repeat(3)
        : d.length < 6
          ? doubled(d.slice(0, 3))
          : d.slice(0, 6)
  const tail =
    d.length === 4 || d.length === 7 ? doubled(d.slice(-1)) : d.length === 5 ? d.slice(3) : d.slice(6, 8)
  const channel = (at: number) => Number.parseInt(color.slice(at, at + 2), 16) / 255
  return {
    r: channel(0),
    g: channel(2),
    b: channel(4),
    a: keepAlpha && tail ? Number.parseInt(tail, 16) / 255 : 1,
  }
}

/** Returns a hex colour as "#rrggbb" in lower case, without alpha. Returns null if the text isn't a hex colour. */
export function normalizeHex(text: string): string | null {
  const rgba = hexDigitsToRgba(text.trim().replace(/^#/, ''))
  return rgba && rgbToHex(rgba)
}

export const rgbToHex = ({ r, g, b }: Rgb): string => `#${pair(byte(r))}${pair(byte(g))}${pair(byte(b))}`
export const hexWithoutHash = (hex: string): string => (normalizeHex(hex) ?? '#000000').slice(1)

export function hexToRgba(text: string): Rgba | null {
  const digits = text.trim().replace(/^#/, '')
  if (/^[0-9a-f]{8}$/i.test(digits)) return hexDigitsToRgba(digits)
  const hex = normalizeHex(digits)
  return hex ? hexDigitsToRgba(hex.slice(1)) : null
}

/** Adds `byteDelta` to the given channels of a hex colour, whose values range from 0 to 255. */
export function changeHexChannels(hex: string, channels: ReadonlySet<Channel>, byteDelta: number): string {
  const color = hexToRgba(normalizeHex(hex) ?? '#000000') as Rgba
  const stepped = { ...color }
  for (const channel of channels) stepped[channel] = (byte(color[channel]) + byteDelta) / 255
  return rgbToHex(stepped)
}

function hueOf({ r, g, b }: Rgb, max: number, range: number): number {
  if (range === 0) return 0
  const sixth = max === r ? (g - b) / range : max === g ? (b - r) / range + 2 : (r - g) / range + 4
  return sixth < 0 ? sixth * 60 + 360 : sixth * 60
}

export function rgbToHsv(rgb: Rgb): Hsv {
  const max = Math.max(rgb.r, rgb.g, rgb.b)
  const range = max - Math.min(rgb.r, rgb.g, rgb.b)
  return { h: hueOf(rgb, max, range), s: max === 0 ? 0 : range / max, v: max }
}

/** Converts a hue and a chroma to RGB. `minChannel` is the value of the lowest channel in the result. */
function hueToRgb(hue: number, chroma: number, minChannel: number): Rgb {
  const sixth = (((hue % 360) + 360) % 360) / 60
  const x = chroma * (1 - Math.abs((sixth % 2) - 1))
  const c = chroma
  const [r, g, b] =
    sixth < 1
      ? [c, x, 0]
      : sixth < 2
        ? [x, c, 0]
        : sixth < 3
          ? [0, c, x]
          : sixth < 4
            ? [0, x, c]
            : sixth < 5
              ? [x, 0, c]
              : [c, 0, x]
  return { r: r + minChannel, g: g + minChannel, b: b + minChannel }
}

export const hsvToRgb = ({ h, s, v }: Hsv): Rgb => hueToRgb(h, v * s, v - v * s)

export function rgbToHsl(rgb: Rgb): Hsl {
  const max = Math.max(rgb.r, rgb.g, rgb.b)
  const min = Math.min(rgb.r, rgb.g, rgb.b)
  const l = (max + min) / 2
  const room = 1 - Math.abs(2 * l - 1)
  return { h: hueOf(rgb, max, max - min), s: room <= 0 ? 0 : (max - min) / room, l }
}

export function hslToRgb({ h, s, l }: Hsl): Rgb {
  const chroma = (1 - Math.abs(2 * l - 1)) * s
  return hueToRgb(h, chroma, l - chroma / 2)
}

// For negative channels the curve is mirrored, so that colours outside sRGB don't change when converted there and back.
export const srgbToLinear = (channel: number): number =>
  Math.abs(channel) <= 0.04045
    ? channel / 12.92
    : Math.sign(channel) * ((Math.abs(channel) + 0.055) / 1.055) ** 2.4
export const linearToSrgb = (channel: number): number =>
  Math.abs(channel) <= 0.0031308
    ? channel * 12.92
    : Math.sign(channel) * (1.055 * Math.abs(channel) ** (1 / 2.4) - 0.055)

export type ColorTriple = [number, number, number]
type Matrix = readonly [ColorTriple, ColorTriple, ColorTriple]
const times = (m: Matrix, [x, y, z]: ColorTriple): ColorTriple =>
  m.map((row) => row[0] * x + row[1] * y + row[2] * z) as ColorTriple
const linearOf = ({ r, g, b }: Rgb): ColorTriple => [srgbToLinear(r), srgbToLinear(g), srgbToLinear(b)]
const encoded = ([r, g, b]: ColorTriple): Rgb => ({
  r: linearToSrgb(r),
  g: linearToSrgb(g),
  b: linearToSrgb(b),
})

const RGB_TO_LMS: Matrix = [
  [0.4122214708, 0.5363325363, 0.0514459929],
  [0.2119034982, 0.6806995451, 0.1073969566],
  [0.0883024619, 0.2817188376, 0.6299787005],
]
const LMS_TO_OKLAB: Matrix = [
  [0.2104542553, 0.793617785, -0.0040720468],
  [1.9779984951, -2.428592205, 0.4505937099],
  [0.0259040371, 0.7827717662, -0.808675766],
]
const OKLAB_TO_LMS: Matrix = [
  [1, 0.3963377774, 0.2158037573],
  [1, -0.1055613458, -0.0638541728],
  [1, -0.0894841775, -1.291485548],
]
const LMS_TO_RGB: Matrix = [
  [4.0767416621, -3.3077115913, 0.2309699292],
  [-1.2684380046, 2.6097574011, -0.3413193965],
  [-0.0041960863, -0.7034186147, 1.707614701],
]

export const rgbToOklab = (rgb: Rgb): ColorTriple =>
  times(LMS_TO_OKLAB, times(RGB_TO_LMS, linearOf(rgb)).map(Math.cbrt) as ColorTriple)
export const oklabToRgb = (L: number, a: number, b: number): Rgb =>
  encoded(times(LMS_TO_RGB, times(OKLAB_TO_LMS, [L, a, b]).map((c) => c ** 3) as ColorTriple))

const XYZ_TO_RGB: Matrix = [
  [3.2404542, -1.5371385, -0.4985314],
  [-0.969266, 1.8760108, 0.041556],
  [0.0556434, -0.2040259, 1.0572252],
]

/** Converts CIE Lab to sRGB, with D65 as reference white. */
export function labToRgb(L: number, a: number, b: number): Rgb {
  const fy = (L + 16) / 116
  const inverse = (f: number) => (f ** 3 > 0.008856 ? f ** 3 : (f - 16 / 116) / 7.787)
  return encoded(
    times(XYZ_TO_RGB, [inverse(fy + a / 500) * 0.95047, inverse(fy), inverse(fy - b / 200) * 1.08883]),
  )
}

const SRGB_TO_P3: Matrix = [
  [0.8224619687, 0.1775380313, 0],
  [0.0331941989, 0.9668058011, 0],
  [0.0170826307, 0.0723974407, 0.9105199286],
]
const P3_TO_SRGB: Matrix = [
  [1.2249401763, -0.2249401763, 0],
  [-0.0420569547, 1.0420569547, 0],
  [-0.0196375546, -0.0786360456, 1.0982736001],
]

export const srgbToP3 = (r: number, g: number, b: number): Rgb =>
  encoded(times(SRGB_TO_P3, linearOf({ r, g, b })))
/** Converts Display P3 to sRGB. Colours outside sRGB get channels below 0 or above 1. */
export const p3ToUnclampedSrgb = (r: number, g: number, b: number): Rgb =>
  encoded(times(P3_TO_SRGB, linearOf({ r, g, b })))
/** Converts Display P3 to sRGB. For colours outside sRGB, the channels are limited to the range from 0 to 1. */
export function p3ToSrgb(r: number, g: number, b: number): Rgb {
  const rgb = p3ToUnclampedSrgb(r, g, b)
  return { r: clamp01(rgb.r), g: clamp01(rgb.g), b: clamp01(rgb.b) }
}
