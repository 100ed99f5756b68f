import { deepEqual } from '../../src/shared/document/index.ts'
import { multiply } from '../../src/shared/geometry/matrix.ts'
import {
  NO_TRANSFORM_CHANGE,
  type TransformChange,
  transformChangeToMatrix,
} from '../../src/shared/motion/animated-transform.ts'
import {
  type KeyframeField,
  keyframeFieldKey,
  keyframeFieldSpecOf,
} from '../../src/shared/motion/keyframe-fields.ts'
import {
  animatedValuesAt,
  type LayerAnimations,
  toTransformChange,
} from '../../src/shared/motion/layer-animation.ts'
import type { TimelineTrack } from '../../src/shared/motion/timeline-records.ts'
import { hooks } from '../hooks.ts'
import type {
  AnimationState,
  Fields,
  Layer,
  Matrix,
  NodeChange,
  TextElementAnimation,
  Vector,
} from '../layer.ts'
import { fieldsForKeyframeValue, keyframeValueIn, type RecordFields } from './keyframe-values.ts'
import type { AnimationPlan } from './layer-plan.ts'
import { elementPosesAt, wholeLayerMotion } from './staggered-text.ts'

/** The animated values of one layer at the time that is currently shown. */
export class PosedLayer implements AnimationState {
  fields: Partial<Fields> | null = null
  moves: TransformChange | null = null
  sizeWithoutAnimation: Vector | null = null
  elements: readonly TextElementAnimation[] | null = null
  #whole: LayerAnimations | null = null

  constructor(
    readonly plan: AnimationPlan,
    public restingTransform: Matrix,
  ) {}

  applyMotion(restTransform: Matrix, size: Vector): Matrix {
    this.restingTransform = restTransform
    const { moves, plan } = this
    if (!moves) return restTransform
    return multiply(
      restTransform,
      transformChangeToMatrix(moves, { x: plan.anchor.x * size.x, y: plan.anchor.y * size.y }),
    )
  }

  /**
   * Updates the values to another time. `rec` has the layer's fields without animation. `replacingTracks` has tracks
   * that replace the layer's tracks for the same fields. Returns the previous values of all visible fields that have
   * changed.
   */
  show(
    layer: Layer,
    rec: RecordFields,
    timeUs: number,
    replacingTracks: readonly TimelineTrack[] = [],
  ): { fields: Partial<NodeChange> | null; moved: boolean } {
    this.#whole ??= wholeLayerMotion(this.plan)
    const motion = replacingTracks.length ? withReplacedTracks(this.#whole, replacingTracks) : this.#whole
    const values = animatedValuesAt(motion, timeUs, (field) => keyframeValueIn(rec, field))
    const moves = toTransformChange(values)
    let isMoved = false
    for (const name in moves)
      isMoved ||= moves[name as keyof TransformChange] !== NO_TRANSFORM_CHANGE[name as keyof TransformChange]
    const next: Record<string, unknown> = {}
    // Each value may depend on fields that were changed before it, so it needs a copy of the record with these changes.
    // The first one can use the record itself.
    let base: RecordFields | null = rec
    for (const { field, value } of values.values()) {
      if (isRelativeField(field)) continue
      base ??= { ...rec, ...next }
      const fields = fieldsForKeyframeValue(base, field, value)
      if (!fields) continue
      Object.assign(next, fields)
      base = null
    }
    this.sizeWithoutAnimation = null
    const size = next.size as Vector | undefined
    if (size && rec.size && (size.x !== rec.size.x || size.y !== rec.size.y)) {
      const axes = { x: size.x !== rec.size.x, y: size.y !== rec.size.y }
      Object.assign(next, hooks.resizeFields(layer, size, axes, rec))
      this.sizeWithoutAnimation = rec.size
    }
    const elements = elementPosesAt(layer, this.plan, timeUs)
    const changed = previousValues(this.fields ?? {}, next, rec)
    const moved = !deepEqual(this.moves, isMoved ? moves : null)
    const stirred = !deepEqual(this.elements, elements)
    this.fields = Object.keys(next).length ? (next as Partial<Fields>) : null
    this.moves = isMoved ? moves : null
    this.elements = elements
    // Separately moving characters are painted together with the fills, so their movement is reported as a change of
    // the fills.
    return { fields: changed ?? (stirred ? { fillPaints: rec.fillPaints } : null), moved }
  }
}

function withReplacedTracks(
  animations: LayerAnimations,
  replacements: readonly TimelineTrack[],
): LayerAnimations {
  const replaced = new Set(replacements.map(({ field }) => keyframeFieldKey(field)))
  const tracks = animations.tracks.filter(({ field }) => !replaced.has(keyframeFieldKey(field)))
  return { clips: animations.clips, tracks: [...tracks, ...replacements] }
}

const isRelativeField = (field: KeyframeField) =>
  (keyframeFieldSpecOf(field)?.kind ?? 'absolute') !== 'absolute'

/**
 * Returns the previous values of all fields that differ between two states, or null if none do. A field that a state
 * doesn't override has its value from `rec`.
 */
export function previousValues(
  overridesBefore: object,
  overridesAfter: object,
  rec: RecordFields,
): Partial<NodeChange> | null {
  const changed: Record<string, unknown> = {}
  const [old, now, own] = [overridesBefore, overridesAfter, rec] as Record<string, unknown>[]
  for (const field of new Set([...Object.keys(overridesBefore), ...Object.keys(overridesAfter)])) {
    const was = field in overridesBefore ? old![field] : own![field]
    const is = field in overridesAfter ? now![field] : own![field]
    if (!deepEqual(was, is)) changed[field] = was
  }
  return Object.keys(changed).length ? changed : null
}
