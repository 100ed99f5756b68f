/*
 * Converts the notations for easings into an `Ease`, a list of points that each become a keyframe.
 * `parseEase` tries the notations from the most specific to the most general: arrays and objects,
 * document easings, CSS names and functions, steps, springs, and finally named families. Most of
 * them give a single point that covers the whole tween. Bounce and elastic are described only as
 * `out`; `createEaseInDirection` derives the other directions from that. Whatever no branch
 * accepts ends in a `ScriptError`.
 */
import { isObject } from '../../json.ts'
import type { Easing } from '../easing.ts'
import { isEasing, MOTION_EASING_TYPES } from '../easing.ts'
import { MotionInputError, parseEasing } from '../parse-input.ts'
import { throwScriptError } from './parse-values.ts'

type Curve = readonly [x1: number, y1: number, x2: number, y2: number]

/**
 * A point of an easing that needs several keyframes. At the fraction `p` of the time, the value has changed by the
 * fraction `f`.
 */
export interface EasePoint {
  p: number
  f: number
  /** Easing between the previous point and this one. */
  ease: Easing
}
/** An easing as one or more points. The last one has `p` and `f` 1. */
export type Ease = readonly EasePoint[]

export const HOLD_EASING: Easing = { type: 'HOLD' }
const LINEAR_EASING: Easing = { type: 'LINEAR' }
const createBezierEasing = ([x1, y1, x2, y2]: Curve): Easing => ({
  type: 'CUSTOM_CUBIC_BEZIER',
  easingFunctionCubicBezier: { x1, y1, x2, y2 },
})
const createSinglePointEase = (ease: Easing): Ease => [{ p: 1, f: 1, ease }]

/** The curves of each family of easings, in the order `in`, `out`, `inOut`. */
const FAMILIES: Readonly<Record<string, readonly [Curve, Curve, Curve]>> = {
  power1: [
    [0.11, 0, 0.5, 0],
    [0.5, 1, 0.89, 1],
    [0.45, 0, 0.55, 1],
  ],
  power2: [
    [0.32, 0, 0.67, 0],
    [0.33, 1, 0.68, 1],
    [0.65, 0, 0.35, 1],
  ],
  power3: [
    [0.5, 0, 0.75, 0],
    [0.25, 1, 0.5, 1],
    [0.76, 0, 0.24, 1],
  ],
  power4: [
    [0.64, 0, 0.78, 0],
    [0.22, 1, 0.36, 1],
    [0.83, 0, 0.17, 1],
  ],
  sine: [
    [0.12, 0, 0.39, 0],
    [0.61, 1, 0.88, 1],
    [0.37, 0, 0.63, 1],
  ],
  expo: [
    [0.7, 0, 0.84, 0],
    [0.16, 1, 0.3, 1],
    [0.87, 0, 0.13, 1],
  ],
  circ: [
    [0.55, 0, 1, 0.45],
    [0, 0.55, 0.45, 1],
    [0.85, 0, 0.15, 1],
  ],
}
const FAMILY_ALIAS: Readonly<Record<string, string>> = {
  quad: 'power1',
  cubic: 'power2',
  quart: 'power3',
  quint: 'power4',
  strong: 'power4',
  exponential: 'expo',
  circular: 'circ',
}
/**
 * The keys must be in lower case and without spaces, because `parseEase` normalizes the text that
 * way before it looks here.
 */
const CSS_EASINGS: Readonly<Record<string, Easing>> = {
  ease: createBezierEasing([0.25, 0.1, 0.25, 1]),
  'ease-in': createBezierEasing([0.42, 0, 1, 1]),
  'ease-out': createBezierEasing([0, 0, 0.58, 1]),
  'ease-in-out': createBezierEasing([0.42, 0, 0.58, 1]),
  none: LINEAR_EASING,
  linear: LINEAR_EASING,
  power0: LINEAR_EASING,
  'power0.in': LINEAR_EASING,
  'power0.out': LINEAR_EASING,
  'power0.inout': LINEAR_EASING,
  'step-end': HOLD_EASING,
  hold: HOLD_EASING,
}
const HELP =
  'an ease: "power2.out", "back.out(1.7)", "elastic.out(1, 0.3)", "bounce.out", "steps(4)", "spring(0.3)", "ease-in-out", "cubic-bezier(x1, y1, x2, y2)", [x1, y1, x2, y2] or a document easing ("EASE_OUT")'

interface CurvePoint {
  p: number
  f: number
  b: Curve
}

// a bouncing object moves along parabolas, which these curves match exactly
const FALLING_CURVE: Curve = [1 / 3, 0, 2 / 3, 1 / 3]
const RISING_CURVE: Curve = [1 / 3, 2 / 3, 2 / 3, 1]
/**
 * Pairs of time and value, scaled so that the last time, 2.75, becomes 1. A point with the value 1
 * is an impact, reached by falling; the others are the tops between impacts, reached by rising.
 */
const BOUNCE_POINTS: readonly CurvePoint[] = [
  [1, 1],
  [1.5, 0.75],
  [2, 1],
  [2.25, 0.9375],
  [2.5, 1],
  [2.625, 0.984375],
  [2.75, 1],
].map(([time, f]) => ({ p: time! / 2.75, f: f!, b: f === 1 ? FALLING_CURVE : RISING_CURVE }))

const SAMPLES = 4000

/** Returns the turning points of a value that oscillates around its end value. */
function elasticOutPoints(amplitude: number, wantedPeriod: number): CurvePoint[] {
  // The arcsine below is only defined up to 1, so an amplitude under 1 counts as 1.
  const a = Math.max(1, amplitude)
  const period = wantedPeriod > 0 ? wantedPeriod : 0.3
  // This phase shift makes the value exactly 0 at the time 0: the sine of -asin(1 / a) times `a`
  // is -1, and 1 is added.
  const s = (period / (2 * Math.PI)) * Math.asin(1 / a)
  const at = (i: number) => {
    const t = i / SAMPLES
    return a * 2 ** (-10 * t) * Math.sin(((t - s) * 2 * Math.PI) / period) + 1
  }
  const shape: Omit<CurvePoint, 'b'>[] = []
  for (let i = 1; i < SAMPLES; i++) {
    const value = at(i)
    // Two steps in the same direction have a positive product, so only samples where the value
    // turns get past this line.
    if ((value - at(i - 1)) * (at(i + 1) - value) > 0) continue
    if (Math.abs(value - 1) < 0.001) break
    shape.push({ p: i / SAMPLES, f: value })
  }
  const [, out, both] = FAMILIES.sine!
  // The first curve starts at full speed, as the value leaves 0 quickly. The others run from one
  // turning point to the next and so are slow at both ends.
  return [...shape, { p: 1, f: 1 }].map((point, i) => ({ ...point, b: i === 0 ? out : both }))
}

const reverseCurve = ([x1, y1, x2, y2]: Curve): Curve => [1 - x2, 1 - y2, 1 - x1, 1 - y1]

function createEaseInDirection(easeOutPoints: readonly CurvePoint[], direction: 0 | 1 | 2): Ease {
  const turned = [...easeOutPoints].reverse().map(({ b }, i): CurvePoint => {
    // Played backwards, a segment ends where it used to begin, so each point takes the position of
    // its predecessor, and the first segment starts at 0. For "bounce.in" the first point is 1 -
    // 2.625 / 2.75 = 0.0455 with the value 1 - 0.984375 = 0.0156.
    const before = easeOutPoints[easeOutPoints.length - 2 - i] ?? { p: 0, f: 0 }
    return { p: 1 - before.p, f: 1 - before.f, b: reverseCurve(b) }
  })
  // The curves stay as they are, because they are relative to their own segment.
  const half = (points: readonly CurvePoint[], from: number) =>
    points.map(({ p, f, b }) => ({ p: from + p / 2, f: from + f / 2, b }))
  const points = [turned, easeOutPoints, [...half(turned, 0), ...half(easeOutPoints, 0.5)]][direction]!
  return points.map(({ p, f, b }) => ({ p, f, ease: createBezierEasing(b) }))
}

function createSpringEasing(springOptions: {
  bounce?: unknown
  stiffness?: unknown
  damping?: unknown
  mass?: unknown
}): Easing {
  const or = (value: unknown, usual: number) => (typeof value === 'number' ? value : usual)
  // The damping at which a spring just stops swinging. With stiffness 100 and mass 1 it is 20, so
  // a damping of 15 gives the bounce 1 - 15 / 20 = 0.25. An explicit `bounce` takes precedence.
  const swing = 2 * Math.sqrt(or(springOptions.stiffness, 100) * or(springOptions.mass, 1))
  const bounce = or(springOptions.bounce, 1 - or(springOptions.damping, 10) / swing)
  // A stiffness or mass of 0 leads to a division by 0, and a negative one to the root of a
  // negative number.
  if (!Number.isFinite(bounce)) return { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce: 0 } }
  return { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce: Math.min(1, Math.max(0, bounce)) } }
}

const DIRECTIONS: Readonly<Record<string, 0 | 1 | 2>> = {
  in: 0,
  easein: 0,
  out: 1,
  easeout: 1,
  inout: 2,
  easeinout: 2,
}
const FAMILY_PATTERN = /^([a-z]+[0-4]?)(?:\.(in|out|inout|easein|easeout|easeinout))?(?:\(([^()]*)\))?$/
const DECIMAL = String.raw`\d+\.?\d*|\.\d+`

export function parseEase(raw: unknown, inputPath = 'ease'): Ease {
  const refused = (text = '') => throwScriptError(`${inputPath}: ${text && `"${text}" — `}${HELP}`)
  const curve = (numbers: readonly unknown[]) =>
    numbers.length === 4 && numbers.every((each) => typeof each === 'number' && Number.isFinite(each))
      ? createSinglePointEase(createBezierEasing(numbers as unknown as Curve))
      : null
  if (Array.isArray(raw)) return curve(raw) ?? refused()
  if (isObject(raw)) {
    if (raw.type === 'spring') return createSinglePointEase(createSpringEasing(raw))
    try {
      return createSinglePointEase(parseEasing(raw, inputPath))
    } catch (error) {
      // Callers then get a `ScriptError` for invalid easing objects too; unexpected errors pass
      // through unchanged.
      if (error instanceof MotionInputError) return throwScriptError(error.message)
      throw error
    }
  }
  if (typeof raw !== 'string' || !raw.trim()) return refused()
  const text = raw.trim()
  if (isEasing({ type: text }) && !text.startsWith('CUSTOM'))
    return createSinglePointEase({ type: text } as Easing)
  // Names of easings that need parameters, such as "CUSTOM_SPRING", can't stand alone.
  if ((MOTION_EASING_TYPES as readonly string[]).includes(text)) return refused(text)
  const plain = text.toLowerCase().replaceAll(/\s+/g, '')
  if (Object.hasOwn(CSS_EASINGS, plain)) return createSinglePointEase(CSS_EASINGS[plain]!)
  const [, numbers] = /^cubic-bezier\((.*)\)$/.exec(plain) ?? []
  // `Number('')` is 0, so an empty entry is turned into NaN, and "cubic-bezier(0,,1,1)" is
  // refused.
  if (numbers !== undefined)
    return (
      curve(numbers.split(',').map((each) => (each ? Number(each) : Number.NaN))) ??
      throwScriptError(`${inputPath}: cubic-bezier(x1, y1, x2, y2)`)
    )
  const [, steps] = /^steps\((\d+)\)$/.exec(plain) ?? []
  if (steps) {
    // "steps(0)" gives one step, and the upper limit keeps the number of keyframes bounded.
    const n = Math.min(240, Math.max(1, Number(steps)))
    return Array.from({ length: n }, (_, i) => ({ p: (i + 1) / n, f: (i + 1) / n, ease: HOLD_EASING }))
  }
  const [isSpring, bounce] = new RegExp(`^spring(?:\\((${DECIMAL})\\))?$`).exec(plain) ?? []
  if (isSpring)
    return createSinglePointEase(createSpringEasing({ bounce: bounce === undefined ? 0.3 : Number(bounce) }))
  return parseNamedEase(plain) ?? refused(text)
}

function parseNamedEase(text: string): Ease | null {
  const [, named = '', way = 'out', list = ''] = FAMILY_PATTERN.exec(text) ?? []
  // `Object.hasOwn` keeps inherited names such as "constructor" from being found in the table.
  const name = Object.hasOwn(FAMILY_ALIAS, named) ? FAMILY_ALIAS[named]! : named
  const direction = DIRECTIONS[way]!
  const [first, second] = list.split(',').map((each) => (each ? Number(each) : Number.NaN))
  const or = (value: number | undefined, usual: number) => (Number.isFinite(value) ? value! : usual)
  if (Object.hasOwn(FAMILIES, name))
    return createSinglePointEase(createBezierEasing(FAMILIES[name]![direction]))
  if (name === 'bounce') return createEaseInDirection(BOUNCE_POINTS, direction)
  if (name === 'elastic')
    return createEaseInDirection(elasticOutPoints(or(first, 1), or(second, 0.3)), direction)
  if (name !== 'back') return null
  // The curves below fit the usual overshoot of 1.70158, and `k` scales them: "back.out(3)" has
  // `k` 1.763, so its `y1` is 1 + 0.56 * 1.763 = 1.987.
  const k = or(first, 1.70158) / 1.70158
  const curves: readonly Curve[] = [
    [0.36, 0, 0.66, -0.56 * k],
    [0.34, 1 + 0.56 * k, 0.64, 1],
    [0.68, -0.6 * k, 0.32, 1 + 0.6 * k],
  ]
  return createSinglePointEase(createBezierEasing(curves[direction]!))
}
