/**
 * Measures the contrast between colours as defined by WCAG 2. Finds the colours in the colour picker whose contrast is
 * high enough.
 */
import { clamp01, type Rgba, srgbToLinear } from './color.ts'

export const CONTRAST_RATIOS = {
  normalText: { AA: 4.5, AAA: 7 },
  largeText: { AA: 3, AAA: 4.5 },
  graphics: { AA: 3 },
} as const satisfies Record<string, { AA: number; AAA?: number }>
export type ContrastCategory = keyof typeof CONTRAST_RATIOS
export type ContrastLevel = 'AA' | 'AAA'

/**
 * A point on the colour picker's square, which shows saturation and value for one hue. The hue is a fraction of a full
 * turn.
 */
export interface HsvPoint {
  h: number
  s: number
  v: number
  a: number
}
export interface ContrastLines {
  lighter: HsvPoint[] | null
  darker: HsvPoint[] | null
}

export const wcagLuminance = ({ r, g, b }: Pick<Rgba, 'r' | 'g' | 'b'>): number =>
  0.2126 * srgbToLinear(r) + 0.7152 * srgbToLinear(g) + 0.0722 * srgbToLinear(b)

const blendOver = (color: Rgba, bg: Rgba): Rgba => {
  const mix = (c: number, b: number) => c * color.a + b * (1 - color.a)
  return { r: mix(color.r, bg.r), g: mix(color.g, bg.g), b: mix(color.b, bg.b), a: 1 }
}

/**
 * Returns the contrast ratio between a colour and its opaque background. A transparent colour is measured as it appears
 * on the background.
 */
export function contrastRatio(fg: Rgba, bg: Rgba): number {
  const [a, b] = [wcagLuminance(blendOver(fg, bg)), wcagLuminance(bg)]
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

/**
 * Returns which contrast requirements apply to a layer. Text counts as large from 24 px, or from 18.66 px if it is
 * bold. Layers without text are graphics.
 */
export function contrastCategoryOf(
  layerType: string,
  textRuns: readonly { fontSize: number; fontWeight: number }[],
): ContrastCategory {
  if (layerType !== 'TEXT') return 'graphics'
  const large = textRuns.every(
    (run) => run.fontSize >= 24 || (run.fontSize >= 18.66 && run.fontWeight >= 700),
  )
  return large && textRuns.length > 0 ? 'largeText' : 'normalText'
}

export const commonContrastCategory = (
  categories: ReadonlySet<ContrastCategory>,
): ContrastCategory | 'mixed' => {
  const [first, ...others] = categories
  return first && others.length === 0 ? first : 'mixed'
}

/** Converts a point on the colour picker's square to RGB. If `v` is above 1, the result has channels above 1. */
export function hsvPointToRgb({ h, s, v, a }: HsvPoint): Rgba {
  const t = (h - Math.floor(h)) * 6
  const n = v * s
  const x = n * (1 - Math.abs((t % 2) - 1))
  const low = v - n
  if (s <= 0) return { r: low, g: low, b: low, a }
  return {
    r: low + (t < 1 ? n : t < 2 ? x : t < 4 ? 0 : t < 5 ? x : n),
    g: low + (t < 1 ? x : t < 3 ? n : t < 4 ? x : 0),
    b: low + (t < 2 ? 0 : t < 3 ? x : t < 5 ? n : x),
    a,
  }
}

const TOLERANCE = 0.0002
const MOST_STEPS = 150

/**
 * Finds the value of `v` (or of `s`, if `solvesValue` is false) for which the colour has the luminance
 * `targetLuminance` on its background. Returns null if there is none.
 */
function solveForLuminance(
  start: HsvPoint,
  bg: Rgba,
  solvesValue: boolean,
  targetLuminance: number,
): number | null {
  const error = (at: number) =>
    wcagLuminance(blendOver(hsvPointToRgb(solvesValue ? { ...start, v: at } : { ...start, s: at }), bg)) -
    targetLuminance
  let at = solvesValue ? start.v : start.s
  let off = error(at)
  let side = Math.sign(off)
  let step = 1
  for (let round = 0; round < MOST_STEPS; round++) {
    if (Math.abs(off) < TOLERANCE) return at
    if (Math.sign(off) !== side) {
      step /= 2
      side = Math.sign(off)
    } else if (at < 0 || at > 1) return null
    // A higher value makes the colour lighter, a higher saturation darker.
    at += solvesValue ? -step * off : step * off
    off = error(at)
  }
  return null
}

const SAMPLE = 0.02

/**
 * Returns the line on the colour picker's square along which all colours have the luminance `targetLuminance`. `hue` is
 * the hue that the square shows. Returns null if there is no such colour.
 */
function isoLuminanceLine(hue: number, alpha: number, bg: Rgba, targetLuminance: number): HsvPoint[] | null {
  const line: HsvPoint[] = []
  let v = 0
  let slope = 0
  for (let s = 0; ; s = Math.min(1, s + SAMPLE)) {
    const found = solveForLuminance(
      { h: hue, s, v: line.length ? v + SAMPLE * slope : 0, a: alpha },
      bg,
      true,
      targetLuminance,
    )
    if (found === null) {
      const edge =
        line.length > 0 ? solveForLuminance({ h: hue, s, v: 1, a: alpha }, bg, false, targetLuminance) : null
      if (edge !== null) line.push({ h: hue, s: edge, v: 1, a: alpha })
      break
    }
    slope = line.length ? (found - v) / SAMPLE : 0
    v = found
    line.push({ h: hue, s, v, a: alpha })
    if (s === 1) break
  }
  return line.length > 0 ? line : null
}

export function contrastLines(ratio: number, hue: number, alpha: number, bg: Rgba): ContrastLines {
  const light = wcagLuminance(bg) + 0.05
  const line = (target: number) =>
    target >= 0 && target <= 1 ? isoLuminanceLine(hue, alpha, bg, target) : null
  return { lighter: line(ratio * light - 0.05), darker: line(light / ratio - 0.05) }
}

function rgbToLab(color: Rgba): [number, number, number] {
  const white = { r: 1, g: 1, b: 1, a: 1 }
  const { r, g, b } = blendOver(color, white)
  const [R, G, B] = [srgbToLinear(r), srgbToLinear(g), srgbToLinear(b)]
  const f = (t: number) => (t > 0.008856 ? Math.cbrt(t) : 7.787 * t + 16 / 116)
  const x = f((0.4124 * R + 0.3576 * G + 0.1805 * B) / 0.95047)
  const y = f(0.2126 * R + 0.7152 * G + 0.0722 * B)
  const z = f((0.0193 * R + 0.1192 * G + 0.9505 * B) / 1.08883)
  return [116 * y - 16, 500 * (x - y), 200 * (y - z)]
}

/**
 * Returns how different two colours look. Black and white have a distance of 100. The result depends on the order of
 * the colours.
 */
export function perceivedColorDistance(a: Rgba, b: Rgba): number {
  const [L1, a1, b1] = rgbToLab(a)
  const [L2, a2, b2] = rgbToLab(b)
  const chroma = Math.hypot(a1, b1)
  const dC = chroma - Math.hypot(a2, b2)
  const dH = Math.sqrt(Math.max(0, (a1 - a2) ** 2 + (b1 - b2) ** 2 - dC ** 2))
  return Math.hypot(L1 - L2, dC / (1 + 0.045 * chroma), dH / (1 + 0.015 * chroma))
}

export interface CorrectionRequest {
  ratio: number
  /** The hue as a fraction of a full turn. */
  hue: number
  alpha: number
  fg: Rgba
  bg: Rgba
}

/**
 * Returns the colour with the same hue that has enough contrast and looks most similar to the current one. Its contrast
 * is slightly higher than required.
 */
export function findContrastingColor({ ratio, hue, alpha, fg, bg }: CorrectionRequest): Rgba | null {
  const { lighter, darker } = contrastLines(ratio + 0.05, hue, alpha, bg)
  let best: Rgba | null = null
  let nearest = Number.POSITIVE_INFINITY
  for (const point of [...(lighter ?? []), ...(darker ?? [])]) {
    const color = hsvPointToRgb(point)
    // Points on the lines are approximate, so they can be slightly outside the valid range.
    if (Math.max(color.r, color.g, color.b) > 1.001) continue
    const candidate = { r: clamp01(color.r), g: clamp01(color.g), b: clamp01(color.b), a: alpha }
    const away = perceivedColorDistance(fg, candidate)
    if (away >= nearest) continue
    best = candidate
    nearest = away
  }
  return best
}
