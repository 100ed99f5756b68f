import { hexDigitsToRgba, type Rgba, rgbToHex } from './color.ts'

/** Converts colours from and to the notations that agents and plugins use. */

const RGB = /^rgba?\(\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*(?:,\s*([\d.]+)\s*)?\)$/i

/**
 * Parses a colour given as {r, g, b, a?}, "#RGB", "#RRGGBBAA" or "rgba(255, 0, 0, 0.5)". Returns null for any other
 * value.
 */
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

/**
 * Added to a channel before it is rounded to two hex digits. Files store 0.9 as a slightly lower number, which would
 * otherwise result in different digits.
 */
const STORED = 1e-6

/** Formats a colour as "#FF0000". Transparent colours get two more digits for alpha. */
export function colorToHex(
  color: { r: number; g: number; b: number; a?: number } | null | undefined,
): string {
  if (!color) return '#000000'
  const { r, g, b, a = 1 } = color
  // Alpha is converted to hex digits in the same way as a colour channel.
  const digits = (share: number) => rgbToHex({ r: share + STORED, g: 0, b: 0 }).slice(1, 3)
  const alpha = digits(a)
  return `#${digits(r)}${digits(g)}${digits(b)}${alpha === 'ff' ? '' : alpha}`.toUpperCase()
}
