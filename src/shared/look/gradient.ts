import { type HueMethod, type InterpolationSpace, mixInSpace } from '../design/mix.ts'
import type { Affine } from './path.ts'

interface Rgba {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly a: number
}
export interface Stop {
  readonly color: Rgba
  readonly position: number
}
interface GradientPaint {
  readonly type?: string
  readonly stops?: readonly Stop[]
  readonly interpolationColorSpace?: string
  readonly interpolationHueMethod?: string
}

export const isGradient = (paint: { type?: string }): boolean => !!paint.type?.startsWith('GRADIENT_')

/** Most steps between two stops; as many more cost nothing to draw. */
const MOST_STEPS = 64

/**
 * A gradient's stops in order, with as many between them that plain mixing of neighbours shows no difference
 * from mixing in the paint's own colour space. Canvas, SVG and PDF all draw this one list.
 */
export function gradientStops(paint: GradientPaint): Stop[] {
  const stops = [...(paint.stops ?? [])].sort((a, b) => a.position - b.position)
  const space = paint.interpolationColorSpace ?? 'DEFAULT'
  if (space === 'DEFAULT' || stops.length < 2) return stops
  const hue = paint.interpolationHueMethod ?? 'SHORTER'
  const at = (position: number, a: Stop, b: Stop): Rgba => mixed(a, b, position, space, hue)
  const out: Stop[] = [stops[0]]
  for (let i = 1; i < stops.length; i++) {
    const [a, b] = [stops[i - 1], stops[i]]
    const length = b.position - a.position
    if (length > 1e-6) {
      let steps = 1
      while (steps < MOST_STEPS && !isFineEnough(a, b, steps, at)) steps *= 2
      for (let k = 1; k < steps; k++) {
        const position = a.position + (length * k) / steps
        out.push({ color: at(position, a, b), position })
      }
    }
    out.push(b)
  }
  return out
}

function isFineEnough(a: Stop, b: Stop, steps: number, at: (p: number, a: Stop, b: Stop) => Rgba): boolean {
  const length = b.position - a.position
  const colors = Array.from({ length: steps * 2 + 1 }, (_, i) =>
    at(a.position + (length * i) / (steps * 2), a, b),
  )
  for (let i = 1; i < colors.length; i += 2) {
    for (const c of ['r', 'g', 'b', 'a'] as const) {
      if (Math.abs((colors[i - 1][c] + colors[i + 1][c]) / 2 - colors[i][c]) > 1 / 255) return false
    }
  }
  return true
}

/** Layer point → the gradient's own unit square; null when it is squashed to a line. */
export function gradientMap(transform: Affine | undefined, w: number, h: number): Affine | null {
  const t = transform ?? { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
  if (Math.abs(t.m00 * t.m11 - t.m01 * t.m10) < 1e-9 || !(w > 0) || !(h > 0)) return null
  return { m00: t.m00 / w, m01: t.m01 / h, m02: t.m02, m10: t.m10 / w, m11: t.m11 / h, m12: t.m12 }
}

function mixed(a: Stop, b: Stop, position: number, space: string, hue: string): Rgba {
  const t = (position - a.position) / (b.position - a.position)
  return mixInSpace(a.color, b.color, t, space as InterpolationSpace, hue as HueMethod)
}
