/** Extracts the changes of a layer's properties, with their strength and the time at which they are fastest. */
import type { Easing } from '../../motion/easing.ts'
import { analyzeEasing } from './easing-shape.ts'
import type { MotionSample, MotionSamples, MotionValue, ResolvedLayer } from './timeline.ts'

export type ChangeGroup = 'position' | 'scale' | 'rotation' | 'size' | 'opacity' | 'color' | 'shape'

/** The change of a property between two keyframes. */
export interface PropertyChange {
  /** Time of the first keyframe in seconds. `t1` is the time of the second one. */
  t0: number
  t1: number
  group: ChangeGroup
  field: string
  from: number
  to: number
  overshoot: number
  easing: Easing
  /** Whether the value jumps instead of changing gradually. */
  hold: boolean
}

/** A text whose parts, such as its words, change one after another. Times are in seconds. */
export interface TextStagger {
  t0: number
  t1: number
  step: number
  count: number
  grouping: string
}

const HOLD_US = 2000
const SAME = 0.0001

export function changeGroupOf(field: string): ChangeGroup {
  if (field.startsWith('TRANSLATION')) return 'position'
  if (field.startsWith('SCALE')) return 'scale'
  if (field === 'ROTATION') return 'rotation'
  if (field === 'WIDTH' || field === 'HEIGHT') return 'size'
  if (field === 'OPACITY') return 'opacity'
  return /^(fills|strokes)\[/.test(field) ? 'color' : 'shape'
}

/**
 * Converts two values of a property, such as points or colours, to two numbers. The difference between the numbers
 * corresponds to the visible change.
 */
function toComparableNumbers(from: MotionValue, to: MotionValue, group: ChangeGroup): [number, number] {
  if (typeof from === 'number' || typeof to === 'number') return [Number(from), Number(to)]
  if ('x' in from && 'x' in to) {
    if (group === 'position') return [0, Math.hypot(to.x - from.x, to.y - from.y)]
    return Math.abs(to.x - from.x) >= Math.abs(to.y - from.y) ? [from.x, to.x] : [from.y, to.y]
  }
  if (!('r' in from && 'r' in to)) return [0, 0]
  const apart = [to.r - from.r, to.g - from.g, to.b - from.b, (to.a ?? 1) - (from.a ?? 1)]
  return [0, Math.max(...apart.map(Math.abs))]
}

export function findPropertyChanges(layer: ResolvedLayer): {
  segments: PropertyChange[]
  staggers: TextStagger[]
} {
  const segments: PropertyChange[] = []
  const staggers: TextStagger[] = []
  for (const { field, keyframes, stagger } of layer.properties) {
    const keys = [...keyframes].sort((a, b) => a.timeUs - b.timeUs)
    const group = changeGroupOf(field)
    for (const [index, key] of keys.entries()) {
      const before = keys[index - 1]
      if (!before) continue
      const [from, to] = toComparableNumbers(before.value, key.value, group)
      if (!(Math.abs(to - from) >= SAME)) continue
      const easing = key.easing ?? { type: 'EASE_OUT' }
      segments.push({
        t0: before.timeUs / 1e6,
        t1: key.timeUs / 1e6,
        group,
        field,
        from,
        to,
        overshoot: analyzeEasing(easing).overshoot,
        easing,
        hold: easing.type === 'HOLD' || key.timeUs - before.timeUs < HOLD_US,
      })
    }
    const [first, last] = [keys[0], keys.at(-1)]
    if (!stagger || stagger.elements <= 1 || !first || !last || first === last) continue
    const t0 = first.timeUs / 1e6
    if (staggers.some((each) => Math.abs(each.t0 - t0) <= 0.001)) continue
    const { delayMs, elements, grouping } = stagger
    staggers.push({ t0, t1: last.timeUs / 1e6, step: delayMs / 1000, count: elements, grouping })
  }
  return { segments: segments.sort((a, b) => a.t0 - b.t0), staggers }
}

/** Returns how noticeable a change is, from 0 to 1. `frameDiagonal` is the length of the frame's diagonal. */
export function changeStrength(
  { group, from, to }: PropertyChange,
  frameDiagonal: number,
  layerWeight: number,
): number {
  const change = Math.abs(to - from)
  const strength = {
    position: (5 * change) / frameDiagonal,
    scale: 1.2 * change,
    rotation: change / 270,
    size: (2 * change) / frameDiagonal,
    opacity: 0.5 * change,
    color: 0.15,
    shape: 0.15,
  }[group]
  return Math.min(1, strength * layerWeight)
}

/**
 * Returns a function that finds the time in seconds at which a layer moves fastest between two times. The function
 * returns null if the layer doesn't move then.
 */
export function createFastestMomentFinder(
  samples: MotionSamples | null,
  nodeId: string,
): ((t0: number, t1: number) => number | null) | null {
  const frames = samples?.layers.get(nodeId)
  if (!samples || !frames) return null
  const times = samples.timesUs.map((time) => time / 1e6)
  return (t0, t1) => {
    let fastest = 0
    let at: number | null = null
    for (let k = 1; k < times.length; k++) {
      const [before, now] = [times[k - 1]!, times[k]!]
      const [from, to] = [frames[k - 1], frames[k]]
      if (now < t0 || before > t1 || !from || !to || now <= before) continue
      const speed = motionBetweenSamples(from, to) / (now - before)
      if (speed <= fastest) continue
      fastest = speed
      at = (before + now) / 2
    }
    return at
  }
}

/**
 * Returns how far a layer moves between two samples, in pixels. Rotating and scaling count as the distance that the
 * layer's edge moves.
 */
export function motionBetweenSamples({ matrix: m, w, h }: MotionSample, { matrix: n }: MotionSample): number {
  const size = Math.max(w, h, 1)
  const grown = Math.abs(Math.hypot(n[0], n[1]) - Math.hypot(m[0], m[1]))
  const turned = Math.abs(Math.atan2(n[1], n[0]) - Math.atan2(m[1], m[0]))
  return Math.hypot(n[4] - m[4], n[5] - m[5]) + grown * size + turned * size * 0.5
}
