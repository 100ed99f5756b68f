/*
 * Turns JSON text into a checked gradient paint, or null when it can't. Parsed values stay
 * `unknown` until a check accepts them, and the result is a new object with named fields, so extra
 * fields in the JSON are dropped. A bad type, matrix or stop list rejects the whole paint, while
 * other bad values get defaults.
 */
import { BLEND_MODE_MENU } from '../design/blend-modes.ts'
import { clamp01 } from '../design/color.ts'
import type { BlendMode, ColorStop, Matrix } from '../schema/index.ts'
import { LIMITS } from './budget.ts'
import { isSinglePrecisionNumber, type SvgPaint } from './paints.ts'

const TYPES = ['GRADIENT_ANGULAR', 'GRADIENT_DIAMOND', 'GRADIENT_LINEAR', 'GRADIENT_RADIAL'] as const

const fieldsOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
/**
 * The fallback replaces a value of the wrong kind; an accepted number still goes through
 * `clamp01`.
 */
const fractionOf = (value: unknown, fallback: number) =>
  isSinglePrecisionNumber(value) ? clamp01(value) : fallback

/**
 * Parses a gradient that SVG can't represent. This application's export has stored it as JSON in an attribute. The file
 * may come from an untrusted source, so the paint only gets values that were checked.
 */
export function parseVuzirPaint(json: string | undefined): SvgPaint | null {
  const given = fieldsOf(json && parseJsonOrNull(json))
  const type = TYPES.find((each) => each === given.type)
  const transform = parseMatrix(given.transform)
  if (!type || !transform || !Array.isArray(given.stops) || given.stops.length > LIMITS.stops) return null
  // The menu also contains `-` entries, which must not match a given `-`.
  const blendMode = BLEND_MODE_MENU.find((mode) => mode !== '-' && mode === given.blendMode) ?? 'NORMAL'
  return {
    kind: 'vuzir',
    paint: {
      type,
      stops: given.stops.map(parseColorStop),
      transform,
      opacity: fractionOf(given.opacity, 1),
      visible: given.visible !== false,
      blendMode: blendMode as BlendMode,
    },
  }
}

function parseJsonOrNull(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}

function parseMatrix(value: unknown): Matrix | null {
  // Picking the six entries by name drops others, and one failed entry rejects the matrix.
  const { m00, m01, m02, m10, m11, m12 } = fieldsOf(value)
  const matrix = { m00, m01, m02, m10, m11, m12 }
  return Object.values(matrix).every(isSinglePrecisionNumber) ? (matrix as Matrix) : null
}

/**
 * A stop is never rejected: `null` becomes opaque black at position 0.
 */
function parseColorStop(value: unknown): ColorStop {
  const { color, position } = fieldsOf(value)
  const { r, g, b, a } = fieldsOf(color)
  return {
    color: { r: fractionOf(r, 0), g: fractionOf(g, 0), b: fractionOf(b, 0), a: fractionOf(a, 1) },
    position: fractionOf(position, 0),
  }
}
