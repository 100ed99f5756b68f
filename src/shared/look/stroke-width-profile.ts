/**
 * The width of a stroke at one point of its path. `position` is 0 at the start of the path and 1 at its end. `ascent`
 * and `descent` are the widths on the two sides of the path, as multiples of the stroke weight. The normal width is 0.5
 * on each side, also for strokes without width points.
 */
export interface WidthPoint {
  position: number
  ascent: number
  descent: number
}

export const WIDTH_PROFILES = [
  { value: 'UNIFORM', label: 'Uniform' },
  { value: 'WEDGE', label: 'Wedge' },
  { value: 'TAPER', label: 'Taper' },
  { value: 'QUARTER_TAPER', label: 'Quarter taper' },
  { value: 'EYE', label: 'Eye' },
  { value: 'MIRRORED_TAPER', label: 'Mirrored taper' },
] as const

const PROFILE_PRESETS: Record<string, readonly (readonly [position: number, width: number])[]> = {
  WEDGE: [
    [0, 1],
    [1, 0],
  ],
  TAPER: [
    [0, 1],
    [1, 0.375],
  ],
  QUARTER_TAPER: [
    [0, 0.375],
    [0.25, 1],
    [1, 0.375],
  ],
  EYE: [
    [0, 0],
    [0.5, 1],
    [1, 0],
  ],
  MIRRORED_TAPER: [
    [0, 0.375],
    [0.5, 1],
    [1, 0.375],
  ],
}

/** Creates a point with the same width on both sides. `width` is relative to the stroke weight. */
const symmetricPoint = (position: number, width: number): WidthPoint => ({
  position,
  ascent: width / 2,
  descent: width / 2,
})

export function presetWidthPoints(presetName: string): WidthPoint[] {
  return Object.hasOwn(PROFILE_PRESETS, presetName)
    ? PROFILE_PRESETS[presetName].map(([p, w]) => symmetricPoint(p, w))
    : []
}

/** Reverses the direction of a width profile. The two sides of the path aren't swapped. */
export function reverseWidthPoints(points: readonly WidthPoint[]): WidthPoint[] {
  return points.map((p) => ({ ...p, position: 1 - p.position })).reverse()
}

export function parseWidthPoints(raw: unknown): WidthPoint[] {
  if (!Array.isArray(raw)) return []
  const number = (v: unknown, otherwise: number) =>
    typeof v === 'number' && Number.isFinite(v) ? v : otherwise
  return raw
    .filter((p): p is Record<string, unknown> => typeof p === 'object' && p !== null)
    .map((p) => ({
      position: Math.min(1, Math.max(0, number(p.position, 0))),
      ascent: Math.max(0, number(p.ascent, 0.5)),
      descent: Math.max(0, number(p.descent, 0.5)),
    }))
    .sort((a, b) => a.position - b.position)
}

export function findProfilePreset(points: readonly WidthPoint[]): string {
  if (points.length === 0) return 'UNIFORM'
  const near = (a: number, b: number) => Math.abs(a - b) < 0.0001
  const same = (other: WidthPoint[]) =>
    other.length === points.length &&
    other.every(
      (p, i) =>
        near(p.position, points[i].position) &&
        near(p.ascent, points[i].ascent) &&
        near(p.descent, points[i].descent),
    )
  for (const { value } of WIDTH_PROFILES) {
    if (value === 'UNIFORM') continue
    const preset = presetWidthPoints(value)
    if (same(preset) || same(reverseWidthPoints(preset))) return value
  }
  return 'CUSTOM'
}

export function strokeWidthsAt(
  points: readonly WidthPoint[],
  position: number,
): { ascent: number; descent: number } {
  if (points.length === 0) return { ascent: 0.5, descent: 0.5 }
  const knots = normalizeWidthPoints(points)
  const xs = knots.map((k) => k.position)
  return {
    ascent: interpolateMonotoneCubic(
      xs,
      knots.map((k) => k.ascent),
      position,
    ),
    descent: interpolateMonotoneCubic(
      xs,
      knots.map((k) => k.descent),
      position,
    ),
  }
}

function normalizeWidthPoints(points: readonly WidthPoint[]): WidthPoint[] {
  const near = 0.000000001
  const knots: WidthPoint[] = points[0].position > near ? [symmetricPoint(0, 1)] : []
  for (const p of points) {
    const last = knots.at(-1)
    if (last && Math.abs(p.position - last.position) <= near) {
      knots[knots.length - 1] = { ...p, position: last.position }
    } else knots.push(p)
  }
  if (knots[knots.length - 1].position < 1 - near) knots.push(symmetricPoint(1, 1))
  return knots
}

/** Interpolates smoothly between the given values without exceeding them (method of Fritsch and Carlson). */
export function interpolateMonotoneCubic(xs: readonly number[], ys: readonly number[], x: number): number {
  const n = xs.length
  if (n === 0) return 0.5
  if (n === 1 || x <= xs[0]) return ys[0]
  if (x >= xs[n - 1]) return ys[n - 1]
  const secants: number[] = []
  for (let i = 0; i < n - 1; i++) {
    const gap = xs[i + 1] - xs[i]
    secants.push(gap <= 1e-12 ? 0 : (ys[i + 1] - ys[i]) / gap)
  }
  const tangents = [secants[0]]
  for (let i = 1; i < n - 1; i++) {
    tangents.push(secants[i - 1] * secants[i] <= 0 ? 0 : (secants[i - 1] + secants[i]) / 2)
  }
  tangents.push(secants[n - 2])
  for (let i = 0; i < n - 1; i++) {
    const secant = secants[i]
    if (secant === 0) {
      tangents[i] = 0
      tangents[i + 1] = 0
      continue
    }
    const a = tangents[i] / secant
    const b = tangents[i + 1] / secant
    const sum = a * a + b * b
    if (sum > 9) {
      const factor = 3 / Math.sqrt(sum)
      tangents[i] = factor * a * secant
      tangents[i + 1] = factor * b * secant
    }
  }
  let i = 0
  while (xs[i + 1] < x) i++
  const width = xs[i + 1] - xs[i]
  if (width <= 1e-12) return ys[i + 1]
  const t = (x - xs[i]) / width
  const t2 = t * t
  const t3 = t2 * t
  const value =
    (2 * t3 - 3 * t2 + 1) * ys[i] +
    (t3 - 2 * t2 + t) * width * tangents[i] +
    (-2 * t3 + 3 * t2) * ys[i + 1] +
    (t3 - t2) * width * tangents[i + 1]
  return Math.max(0, value)
}

/** Returns an SVG path that shows a width profile in a box of `width` × `height`. */
export function createProfilePreviewPath(points: readonly WidthPoint[], width = 62, height = 4): string {
  const round = (v: number) => String(Math.round(v * 100) / 100)
  const mid = height / 2
  const top: string[] = []
  const bottom: string[] = []
  for (let i = 0; i <= 62; i++) {
    const u = i / 62
    const { ascent, descent } = strokeWidthsAt(points, u)
    top.push(`${round(u * width)} ${round(mid - Math.min(mid, ascent * height))}`)
    bottom.push(`${round(u * width)} ${round(mid + Math.min(mid, descent * height))}`)
  }
  return `M${top.join('L')}L${bottom.reverse().join('L')}Z`
}
