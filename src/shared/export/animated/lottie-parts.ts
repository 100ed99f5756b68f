import {
  CLOSE_COMMAND,
  CUBIC_COMMAND,
  MOVE_COMMAND,
  POINTS_PER_COMMAND,
  parseAbsoluteSvgPath,
  QUAD_COMMAND,
} from '../../look/path-data.ts'
import type { ScenePaint, ScenePath } from '../../motion/vector-scene.ts'
import type { Effect } from '../../schema/index.ts'
import type { ValueKeyframe } from './keyframe-reduction.ts'

/** Converts values to the JSON of Lottie documents. */

export type Json = Record<string, unknown>

export const round = (value: number): number => Math.round(value * 1000) / 1000 || 0
export const fixedValue = (value: unknown): Json => ({ a: 0, k: value })
export const fixedNumbers = (value: readonly number[]): Json => fixedValue(value.map(round))

const LINEAR_EASING = [0, 0, 1, 1] as const

/**
 * Returns an animated value. `toLottieValue` converts each keyframe's numbers to the value that Lottie expects. With
 * `hasSharedEasing`, an easing applies to all numbers together, otherwise it is repeated for each.
 */
export function animatedValue(
  keyframes: readonly ValueKeyframe[],
  fps: number,
  toLottieValue: (key: ValueKeyframe, at: number) => unknown,
  hasSharedEasing = false,
): Json {
  const frames = keyframes.map((key, i) => {
    const frame = { t: round((key.timeUs * fps) / 1_000_000), s: toLottieValue(key, i) }
    if (i === keyframes.length - 1) return frame
    if (key.way === 'HOLD') return { ...frame, h: 1 }
    const [x1, y1, x2, y2] = key.way ?? LINEAR_EASING
    const each = (value: number) => (hasSharedEasing ? value : key.value.map(() => value))
    return { ...frame, o: { x: each(x1), y: each(y1) }, i: { x: each(x2), y: each(y2) } }
  })
  return { a: 1, k: frames }
}

/**
 * A contour in Lottie: whether it is closed, its vertices, and the control points before and after each vertex,
 * relative to it.
 */
export interface Contour {
  c: boolean
  v: number[][]
  i: number[][]
  o: number[][]
}
const NOTHING: Contour = { c: false, v: [[0, 0]], i: [[0, 0]], o: [[0, 0]] }

/** Repeats the last vertex of a contour, since players need the same number of vertices in each keyframe. */
function padVertices({ c, v, i, o }: Contour, vertexCount: number): Contour {
  const more = Array.from({ length: vertexCount - v.length }, () => [0, 0])
  const last = v.at(-1)!
  return {
    c,
    v: [...v, ...more.map(() => last)],
    i: [...i, ...more],
    o: [...o.slice(0, -1), ...more, o.at(-1)!],
  }
}

/**
 * Converts a closed contour to an open contour that looks the same. The open contour returns to its start and continues
 * a little, so that a corner is drawn there.
 */
function toOpenContour(contour: Contour): Contour {
  const { c, v, i, o } = contour
  if (!c) return contour
  const [from, way, next = from] = [v[0]!, o[0]!, v[1]]
  const ahead = way.some(Boolean) ? way : next.map((value, k) => value - from[k]!)
  const end = from.map((value, k) => round(value + ahead[k]! / 20))
  const still = [0, 0]
  return { c: false, v: [...v, from, end], i: [still, ...i.slice(1), i[0]!, still], o: [...o, still, still] }
}

/** Converts SVG path data to contours. `offset` is added to all coordinates. */
export function parseContours(pathData: string, offset = 0): Contour[] {
  const path = parseAbsoluteSvgPath(pathData)
  const all: Contour[] = []
  let at = 0
  for (const verb of path?.verbs ?? []) {
    const open = all.at(-1)
    if (verb === CLOSE_COMMAND) {
      if (open) closeContour(open)
      continue
    }
    const [a, b, c] = Array.from({ length: POINTS_PER_COMMAND[verb]! }, (_, k) =>
      [0, 1].map((axis) => path!.points[at + k * 2 + axis]! + offset),
    ) as [number[], number[], number[]]
    at += POINTS_PER_COMMAND[verb]! * 2
    if (verb === MOVE_COMMAND) all.push({ c: false, v: [a], i: [[0, 0]], o: [[0, 0]] })
    else if (open) {
      const from = open.v.at(-1)!
      const to = verb === CUBIC_COMMAND ? c : verb === QUAD_COMMAND ? b : a
      const minus = (p: number[], q: number[], share = 1) => p.map((value, k) => (value - q[k]!) * share)
      if (verb === CUBIC_COMMAND) open.o.splice(-1, 1, minus(a, from))
      if (verb === QUAD_COMMAND) open.o.splice(-1, 1, minus(a, from, 2 / 3))
      open.v.push(to)
      open.i.push(
        verb === CUBIC_COMMAND ? minus(b, to) : verb === QUAD_COMMAND ? minus(a, to, 2 / 3) : [0, 0],
      )
      open.o.push([0, 0])
    }
  }
  return all.map(({ c, v, i, o }) => ({
    c,
    v: v.map(roundPoint),
    i: i.map(roundPoint),
    o: o.map(roundPoint),
  }))
}
const roundPoint = (point: number[]) => point.map(round)

/** Closes a contour. If its last vertex is at the same point as the first, it is removed. */
function closeContour(contour: Contour) {
  const { v, i, o } = contour
  contour.c = true
  const last = v.at(-1)!
  if (v.length < 2 || v[0]!.some((value, k) => Math.abs(value - last[k]!) > 1e-6)) return
  i[0] = i.at(-1)!
  for (const list of [v, i, o]) list.pop()
}

/** Returns a shape for each contour of a path, animated if there are keyframes. */
export function createPathProperties(
  pathDataByTime: readonly string[],
  keyframes: readonly ValueKeyframe[] | null,
  fps: number,
  { shift = 0, isLine = false } = {},
): Json[] {
  if (!keyframes) return parseContours(pathDataByTime[0]!, shift).map((contour) => fixedValue(contour))
  const each = keyframes.map(({ at }) => parseContours(pathDataByTime[at]!, shift))
  const most = Math.max(...each.map((all) => all.length))
  return Array.from({ length: most }, (_, k) => {
    // A line that is missing at a keyframe gets the shape of the first line, which covers it. A line of length zero
    // would still be visible as a dot if it has round ends.
    const contours = each.map((all) => all[k] ?? (isLine ? all[0]! : NOTHING))
    // players check only in the first keyframe whether a line is closed, so all keyframes must be the same in this
    const isMixed = new Set(contours.map(({ c }) => c)).size > 1
    const alike = isMixed ? contours.map(toOpenContour) : contours
    const corners = Math.max(...alike.map(({ v }) => v.length))
    return animatedValue(keyframes, fps, (_, at) => [padVertices(alike[at]!, corners)], true)
  })
}

/** Returns the kind and the colours of a gradient. Its position is written separately, since it can be animated. */
export function gradientTypeAndColors(paint: Exclude<ScenePaint, { type: 'SOLID' }>): Json {
  const { type, stops } = paint
  const colors = stops.flatMap(({ position, color }) => [position, color.r, color.g, color.b])
  const alphas = stops.flatMap(({ position, color }) => [position, color.a])
  return {
    t: type === 'GRADIENT_LINEAR' ? 1 : 2,
    g: { p: stops.length, k: fixedNumbers([...colors, ...alphas]) },
  }
}

export function strokeOptions({ cap, join, miterLimit, dashes }: NonNullable<ScenePath['stroke']>): Json {
  const all = dashes.length % 2 ? [...dashes, ...dashes] : dashes
  const dash = all.map((length, i) => ({
    n: i % 2 ? 'g' : 'd',
    nm: i % 2 ? 'gap' : 'dash',
    v: fixedValue(round(length)),
  }))
  return {
    lc: cap === 'ROUND' ? 2 : cap === 'SQUARE' ? 3 : 1,
    lj: join === 'ROUND' ? 2 : join === 'BEVEL' ? 3 : 1,
    ml: miterLimit,
    ...(dash.length && { d: [...dash, { n: 'o', nm: 'offset', v: fixedValue(0) }] }),
  }
}

const BLENDS = [
  ...['', 'MULTIPLY', 'SCREEN', 'OVERLAY', 'DARKEN', 'LIGHTEN', 'COLOR_DODGE', 'COLOR_BURN', 'HARD_LIGHT'],
  ...['SOFT_LIGHT', 'DIFFERENCE', 'EXCLUSION', 'HUE', 'SATURATION', 'COLOR', 'LUMINOSITY'],
]
export const blendNumber = (mode: string): number => Math.max(0, BLENDS.indexOf(mode))

/**
 * Players multiply the strength of a blur and the softness of a shadow by these factors to get the standard deviation.
 */
const [BLUR_SIGMA, SOFT_SIGMA] = [0.3, 0.25]

/**
 * How far an effect may extend beyond its layer, in px. Without this information, players cut effects off close to the
 * layer.
 */
const EFFECT_REACH = 150

/**
 * Converts a shadow or a blur to a Lottie effect. `toLottieProperty` returns one property of the effect, with keyframes
 * if it changes.
 */
export function createLottieEffect(
  { type }: Effect,
  toLottieProperty: (read: (effect: Effect) => readonly number[]) => Json,
  effectIndex: number,
  { width, height }: { width: number; height: number },
): Json {
  const one = (read: (effect: Effect) => number) => {
    const { a, k } = toLottieProperty((effect) => [read(effect)])
    return a ? { a, k } : fixedValue((k as number[])[0])
  }
  const part = (nm: string, ty: number, v: Json, at: number) => ({ ty, nm, ix: at, v })
  const sigma = ({ radius = 0 }: Effect) => radius / 2
  const far = (100 * EFFECT_REACH) / Math.max(1, Math.min(width, height, EFFECT_REACH))
  const fs = { x: `-${far}%`, y: `-${far}%`, width: `${100 + 2 * far}%`, height: `${100 + 2 * far}%` }
  if (type === 'FOREGROUND_BLUR') {
    const ef = [
      part(
        'Blurriness',
        0,
        one((effect) => sigma(effect) / BLUR_SIGMA),
        1,
      ),
      part('Blur Dimensions', 7, fixedValue(1), 2),
      part('Repeat Edge Pixels', 7, fixedValue(0), 3),
    ]
    return { ty: 29, nm: 'Gaussian Blur', np: 5, en: 1, ix: effectIndex, fs, ef }
  }
  const place = ({ offset }: Effect) => [offset?.x ?? 0, offset?.y ?? 0] as const
  const angle = (effect: Effect) => {
    const [x, y] = place(effect)
    return (Math.atan2(y, x) * 180) / Math.PI + 90
  }
  const ef = [
    part(
      'Shadow Color',
      2,
      toLottieProperty(({ color }) => [color?.r ?? 0, color?.g ?? 0, color?.b ?? 0, 1]),
      1,
    ),
    part(
      'Opacity',
      0,
      one(({ color }) => 255 * (color?.a ?? 0.25)),
      2,
    ),
    part('Direction', 1, one(angle), 3),
    part(
      'Distance',
      0,
      one((effect) => Math.hypot(...place(effect))),
      4,
    ),
    part(
      'Softness',
      0,
      one((effect) => sigma(effect) / SOFT_SIGMA),
      5,
    ),
    part('Shadow Only', 7, fixedValue(0), 6),
  ]
  return { ty: 25, nm: 'Drop Shadow', np: 8, en: 1, ix: effectIndex, fs, ef }
}
