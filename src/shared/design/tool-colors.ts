import { hexDigitsToRgba, type Rgba, rgbToHex } from './color.ts'

/** Colours as agents and plugins write and read them. */

const RGB = /^rgba?\(\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*(?:,\s*([\d.]+)\s*)?\)$/i

/** Reads {r, g, b, a?}, "#RGB", "#RRGGBBAA" and "rgba(255, 0, 0, 0.5)"; null for anything else. */
export function parseColorValue(value: unknown): Rgba | null {
  if (typeof value === 'object' && value !== null) {
    const { r, g, b, a } = value as Record<string, unknown>
    if (![r, g, b].every(Number.isFinite)) return null
    return { r: r as number, g: g as number, b: b as number, a: Number.isFinite(a) ? (a as number) : 1 }
  }
  if (typeof value !== 'string') return null
  const text = value.trim().replace(/^#/, '')
  if (/^(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(text)) return hexDigitsToRgba(text)
  const [, ...parts] = RGB.exec(text) ?? []
  if (parts.length === 0) return null
  const [r, g, b, a = 1] = parts.map((part) => (part === undefined ? undefined : Number(part))) as number[]
  const color = { r: r! / 255, g: g! / 255, b: b! / 255, a }
  return Object.values(color).every(Number.isFinite) ? color : null
}

/** A file keeps 0.9 as a little less, and both are the same half of a step. */
const STORED = 1e-6

/** "#FF0000", with two more digits where the colour lets something through. */
export function colorToHex(
  color: { r: number; g: number; b: number; a?: number } | null | undefined,
): string {
  if (!color) return '#000000'
  const { r, g, b, a = 1 } = color
  // an alpha is written as a channel is
  const digits = (share: number) => rgbToHex({ r: share + STORED, g: 0, b: 0 }).slice(1, 3)
  const alpha = digits(a)
  return `#${digits(r)}${digits(g)}${digits(b)}${alpha === 'ff' ? '' : alpha}`.toUpperCase()
}
