import { mixRgba } from '../../src/shared/design/mix.ts'
import { deepEqual, valueOrDefault } from '../../src/shared/document/index.ts'
import { type Matrix, multiply, transformPoint } from '../../src/shared/geometry/matrix.ts'
import {
  type Color,
  type Effect,
  type Paint,
  STROKE_AND_CORNER_LENGTHS,
} from '../../src/shared/schema/index.ts'
import type { NodeChange, Vector } from '../layer.ts'
import { isVisiblePaint } from '../look/paints.ts'

/**
 * Computes values between two states of an animated layer. Positions and sizes may overshoot the final value, colours
 * don't.
 */

const CLEAR: Color = { r: 0, g: 0, b: 0, a: 0 }

export const interpolate = (from: number, to: number, at: number) => from + (to - from) * at
const clampProgress = (at: number) => Math.min(1, Math.max(0, at))

const interpolatePoints = (from: Vector, to: Vector, at: number): Vector => ({
  x: interpolate(from.x, to.x, at),
  y: interpolate(from.y, to.y, at),
})

export const interpolateSizes = (from: Vector, to: Vector, at: number): Vector => ({
  x: Math.max(0, interpolate(from.x, to.x, at)),
  y: Math.max(0, interpolate(from.y, to.y, at)),
})

export interface Box {
  transform: Matrix
  size: Vector
}

/**
 * Returns the transform between those of two boxes, at `progress`. It rotates by the smaller angle, around the middle
 * of the box.
 */
export function interpolateTransforms(from: Box, to: Box, progress: number): Matrix {
  const [a, b] = [from.transform, to.transform]
  const size = interpolateSizes(from.size, to.size, progress)
  const [p, q] = [decomposeMatrix(a), decomposeMatrix(b)]
  let turn = q.turn - p.turn
  if (turn > Math.PI) turn -= 2 * Math.PI
  if (turn < -Math.PI) turn += 2 * Math.PI
  const angle = p.turn + turn * progress
  const [x, y, skew] = [
    interpolate(p.x, q.x, progress),
    interpolate(p.y, q.y, progress),
    interpolate(p.skew, q.skew, progress),
  ]
  const [cos, sin] = turn === 0 && p.turn === 0 ? [1, 0] : [Math.cos(angle), Math.sin(angle)]
  const turned = multiply(
    { m00: cos, m01: -sin, m02: 0, m10: sin, m11: cos, m12: 0 },
    { m00: x, m01: skew, m02: 0, m10: 0, m11: y, m12: 0 },
  )
  const middle = interpolatePoints(
    transformPoint(a, from.size.x / 2, from.size.y / 2),
    transformPoint(b, to.size.x / 2, to.size.y / 2),
    progress,
  )
  const own = transformPoint(turned, size.x / 2, size.y / 2)
  return { ...turned, m02: middle.x - own.x, m12: middle.y - own.y }
}

/** Splits a matrix into a rotation, a scale and a skew. */
function decomposeMatrix({ m00, m01, m10, m11 }: Matrix) {
  const turn = Math.atan2(m10, m00)
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  return { turn, x: Math.hypot(m00, m10), skew: m01 * cos + m11 * sin, y: m11 * cos - m01 * sin }
}

// ---------------------------------------------------------------- appearance

const NUMBERS = [...STROKE_AND_CORNER_LENGTHS, 'cornerSmoothing', 'starInnerScale'] as const
const MIXED = new Set<string>([...NUMBERS, 'opacity', 'fillPaints', 'strokePaints', 'effects', 'arcData'])
/**
 * Fields that have no values in between, such as text. If two states differ in one of them, one state fades out while
 * the other fades in.
 */
const SHOWN = [
  'textData',
  'fontName',
  'textCase',
  'textDecoration',
  'textAlignHorizontal',
  'textAlignVertical',
  'vectorData',
  'count',
  'booleanOperation',
  'blendMode',
  'strokeAlign',
  'dashPattern',
  'strokeCap',
  'maskType',
] as const

type Fields = Readonly<Partial<NodeChange>>

/** Whether two states of a layer look different, apart from position and size. */
export function looksDifferent(a: Fields, b: Fields): boolean {
  if (a === b) return false
  for (const field of MIXED) if (!hasEqualField(a, b, field)) return true
  return mustCrossfade(a, b)
}

const hasEqualField = (a: Fields, b: Fields, field: string) => {
  const [x, y] = [valueOrDefault(a, field as keyof Fields), valueOrDefault(b, field as keyof Fields)]
  return x === y || deepEqual(x, y)
}

/** Whether one state can't gradually change into the other, so that one has to fade out while the other fades in. */
export const mustCrossfade = (a: Fields, b: Fields): boolean =>
  SHOWN.some((field) => !hasEqualField(a, b, field)) ||
  !canInterpolatePaints(a.fillPaints, b.fillPaints) ||
  !canInterpolatePaints(a.strokePaints, b.strokePaints)

function canInterpolatePaints(a: readonly Paint[] = [], b: readonly Paint[] = []): boolean {
  // a solid fill or stroke may appear or disappear gradually
  if (!a.length || !b.length) return [...a, ...b].every(({ type = 'SOLID' }) => type === 'SOLID')
  return (
    a.length === b.length &&
    a.every((from, i) => {
      const to = b[i]!
      if ((from.type ?? 'SOLID') !== (to.type ?? 'SOLID') || from.stops?.length !== to.stops?.length)
        return false
      return deepEqual(from.image?.hash, to.image?.hash)
    })
  )
}

/**
 * Returns a layer's appearance between two states, at `progress`. If the layer has no children (`hasNoChildren`), its
 * shadows fade together with its fills and strokes. Otherwise the shadows may belong to the children.
 */
export function interpolateFields(
  from: Fields,
  to: Fields,
  progress: number,
  hasNoChildren: boolean,
): Partial<NodeChange> {
  const look: Record<string, unknown> = { ...to }
  for (const field of NUMBERS) {
    const [a, b] = [valueOrDefault(from, field), valueOrDefault(to, field)]
    if (a !== b) look[field] = Math.max(0, interpolate(a ?? 0, b ?? 0, progress))
  }
  const shown = clampProgress(progress)
  look.opacity = interpolate(from.opacity ?? 1, to.opacity ?? 1, shown)
  look.fillPaints = interpolatePaints(from.fillPaints, to.fillPaints, shown)
  look.strokePaints = interpolatePaints(from.strokePaints, to.strokePaints, shown)
  look.effects = hasNoChildren
    ? interpolateEffects(effectsTransparentIfUnpainted(from), effectsTransparentIfUnpainted(to), shown)
    : interpolateEffects(from.effects, to.effects, shown)
  const [arc, next] = [from.arcData, to.arcData]
  if (arc && next)
    look.arcData = {
      startingAngle: interpolate(arc.startingAngle ?? 0, next.startingAngle ?? 0, progress),
      endingAngle: interpolate(arc.endingAngle ?? 0, next.endingAngle ?? 0, progress),
      innerRadius: Math.max(0, interpolate(arc.innerRadius ?? 0, next.innerRadius ?? 0, progress)),
    }
  return look as Partial<NodeChange>
}

/** Returns the paints between two lists. Lists that don't match in number and type aren't mixed. */
function interpolatePaints(
  from: readonly Paint[] = [],
  to: readonly Paint[] = [],
  progress: number,
): readonly Paint[] {
  if (from === to) return to
  const fading = (paints: readonly Paint[], share: number) =>
    paints.map((paint) => ({ ...paint, opacity: (paint.opacity ?? 1) * share }))
  if (!from.length) return fading(to, progress)
  if (!to.length) return fading(from, 1 - progress)
  if (!canInterpolatePaints(from, to)) return to
  return to.map((paint, i) => {
    const old = from[i]!
    const mixed: Paint = {
      ...paint,
      opacity: interpolate(shownOpacity(old), shownOpacity(paint), progress),
      visible: true,
    }
    if (old.color && paint.color) mixed.color = mixRgba(old.color, paint.color, progress)
    if (old.stops && paint.stops)
      mixed.stops = paint.stops.map((stop, k) => ({
        ...stop,
        color: mixRgba(old.stops![k]!.color ?? CLEAR, stop.color ?? CLEAR, progress),
        position: interpolate(old.stops![k]!.position ?? 0, stop.position ?? 0, progress),
      }))
    if (old.transform && paint.transform)
      mixed.transform = interpolateMatrices(old.transform, paint.transform, progress)
    return mixed
  })
}

const shownOpacity = (paint: Paint) => (paint.visible === false ? 0 : (paint.opacity ?? 1))

function interpolateMatrices(a: Matrix, b: Matrix, progress: number): Matrix {
  const mixed = { ...b }
  for (const key of ['m00', 'm01', 'm02', 'm10', 'm11', 'm12'] as const)
    mixed[key] = interpolate(a[key], b[key], progress)
  return mixed
}

const EFFECT_NUMBERS = ['radius', 'spread', 'startRadius', 'density', 'opacity', 'refractionRadius'] as const

/**
 * Makes the shadows transparent if the layer itself has no visible paints. Otherwise a layer that is fading in would
 * have its full shadow from the start, because even a faint fill casts one.
 */
function effectsTransparentIfUnpainted({
  effects,
  fillPaints = [],
  strokePaints = [],
  textData,
  vectorData,
}: Fields) {
  if (!effects || textData || vectorData || [...fillPaints, ...strokePaints].some(isVisiblePaint))
    return effects
  return effects.map((effect) => (effect.color ? { ...effect, color: { ...effect.color, a: 0 } } : effect))
}

/**
 * Mixes effects of the same type in pairs. An effect that is missing in one of the lists appears or disappears
 * gradually.
 */
function interpolateEffects(
  from: readonly Effect[] = [],
  to: readonly Effect[] = [],
  progress: number,
): readonly Effect[] {
  if (from === to) return to
  const effects: Effect[] = []
  const old = from.filter(({ visible }) => visible !== false)
  const rest = [...old]
  for (const next of to) {
    if (next.visible === false) continue
    const i = rest.findIndex(({ type }) => type === next.type)
    const [match = invisibleEffect(next)] = i < 0 ? [] : rest.splice(i, 1)
    effects.push(interpolateEffect(match, next, progress))
  }
  for (const leaving of rest) effects.push(interpolateEffect(leaving, invisibleEffect(leaving), progress))
  return effects
}

const invisibleEffect = (effect: Effect): Effect => ({
  ...effect,
  radius: 0,
  startRadius: effect.startRadius === undefined ? undefined : 0,
  opacity: effect.opacity === undefined ? undefined : 0,
  color: effect.color && { ...effect.color, a: 0 },
})

function interpolateEffect(from: Effect, to: Effect, progress: number): Effect {
  const mixed: Effect = { ...to }
  for (const field of EFFECT_NUMBERS)
    if (from[field] !== undefined || to[field] !== undefined)
      mixed[field] = interpolate(from[field] ?? 0, to[field] ?? 0, progress)
  if (from.color && to.color) mixed.color = mixRgba(from.color, to.color, progress)
  if (from.offset && to.offset) mixed.offset = interpolatePoints(from.offset, to.offset, progress)
  return mixed
}
