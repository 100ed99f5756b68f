import { deepEqual, hasMovedEntries, mapOldToNewEntryIndices } from '../../src/shared/document/index.ts'
import {
  IDENTITY_MATRIX,
  invert,
  isDegenerate,
  multiply,
  transformPoint,
} from '../../src/shared/geometry/matrix.ts'
import {
  NO_TRANSFORM_CHANGE,
  type TransformChange,
  transformChangeToMatrix,
} from '../../src/shared/motion/animated-transform.ts'
import { combinedClipEffectAt, removeClipEffect } from '../../src/shared/motion/clip-effects.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
} from '../../src/shared/motion/keyframe-fields.ts'
import { contentSizedLayerLabel } from '../../src/shared/motion/timeline-frame.ts'
import { toXY } from '../../src/shared/motion/track-value.ts'
import type { Matrix, NodeChange, Vector } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { type AnimatableLayer, isInsideInstance, trackParentOf } from './animatable-layer.ts'
import { ANIMATED_LISTS } from './item-tracks.ts'
import {
  animatableFieldsIn,
  fieldsForKeyframeValue,
  keyframeValueIn,
  type RecordFields,
} from './keyframe-values.ts'
import { fieldsWithoutMotion, findTrackNode, setKeyframe, valueWithoutMotion } from './keyframes.ts'
import type { AnimationPlan } from './layer-plan.ts'
import { animationPlanOf } from './layer-plan.ts'
import type { Pose } from './pose.ts'
import type { PosedLayer } from './posed-layer.ts'
import { timelineFrameOf } from './timeline.ts'

/**
 * Converts a user's change to a layer while the design is shown at a time of its timeline. If the field has keyframes,
 * or gets them automatically, the change is stored as a keyframe. Otherwise it changes the design itself, after
 * subtracting what animations add to the value at this time. In both cases the layer looks as the user has set it.
 * Returns the fields to write to the design, or null if the layer isn't animated.
 */
export function convertToKeyframes(
  { it, design, timeUs, view }: Pose,
  write: Write,
  layer: AnimatableLayer,
  changes: Partial<NodeChange>,
): Partial<NodeChange> | null {
  if (layer === design || timelineFrameOf(trackParentOf(layer)) !== design) return null
  const posed = layer.animationState as PosedLayer | null
  if (!posed && !view.autoKeyframe) return null
  const hand = new UserChange(write, layer, posed, planForUserChange(layer, posed), timeUs, view.autoKeyframe)
  const fields = hand.convertFields(changes)
  const left = changes.transform ? hand.convertTransform(fields, changes.transform) : fields
  if (hand.hasSetKeyframes) it.emit({ type: 'KEYFRAME_SET' })
  return left
}

/**
 * Returns a layer's animations. Inside an instance the component's preset animations are left out, since they play at
 * another time.
 */
const planForUserChange = (layer: AnimatableLayer, posed: PosedLayer | null): AnimationPlan | null =>
  isInsideInstance(layer) ? posed && { ...posed.plan, clips: [], staggered: [] } : animationPlanOf(layer)

const propertyField = (name: string): KeyframeField => ({ type: 'PROPERTY', name })
const toFloatValue = (value: number): KeyframeValue => ({ type: 'FLOAT', value })
const toVectorValue = (x: number, y: number): KeyframeValue => ({ type: 'VECTOR', value: { x, y } })

class UserChange {
  hasSetKeyframes = false

  constructor(
    readonly write: Write,
    readonly layer: AnimatableLayer,
    readonly posed: PosedLayer | null,
    readonly plan: AnimationPlan | null,
    readonly timeUs: number,
    readonly auto: boolean,
  ) {}

  /**
   * Sets keyframes for changed fields where needed, and returns the fields to write to the design. The position isn't
   * included: `convertTransform` handles it.
   */
  convertFields(changes: Partial<NodeChange>): Partial<NodeChange> {
    const { layer, posed } = this
    const rest = fieldsWithoutMotion(layer)
    const shown: RecordFields = posed?.fields ? { ...rest, ...(posed.fields as RecordFields) } : rest
    const lists = rearrangedLists(changes, shown, rest)
    if (!lists) return this.#convertValues(changes, shown, rest)
    const given = Object.fromEntries(Object.entries(changes).filter(([name]) => !(name in lists)))
    return { ...this.#convertValues(given, shown, rest), ...lists }
  }

  #convertValues(given: Partial<NodeChange>, shown: RecordFields, rest: RecordFields): Partial<NodeChange> {
    const { layer } = this
    let next: RecordFields = { ...rest, ...given }
    const wanted: RecordFields = { ...shown, ...given }
    let touched = false
    const sized = contentSizedLayerLabel(isInsideInstance(layer) ? layer.node : layer)
    for (const field of animatableFieldsIn(given, wanted)) {
      if (sized && field.type === 'PROPERTY' && (field.name === 'WIDTH' || field.name === 'HEIGHT')) continue
      const value = keyframeValueIn(wanted, field)
      const now = keyframeValueIn(shown, field)
      const own = keyframeValueIn(rest, field)
      if (!value || !own) continue
      const put = (stored: KeyframeValue) => {
        touched = true
        next = { ...next, ...fieldsForKeyframeValue(next, field, stored) }
      }
      if (deepEqual(value, now)) {
        // The visible value didn't change: the field was only written along with another one, such as a list of paints.
        // So the design keeps its value without animation.
        if (!deepEqual(now, own)) put(own)
      } else if (this.addKeyframe(field, () => this.#withoutPresetEffect(field, value))) put(own)
      else if (this.plan?.clips.length) {
        const stored = this.#withoutPresetEffect(field, value)
        if (!deepEqual(stored, value)) put(stored)
      }
    }
    if (!touched) return given
    const left: Record<string, unknown> = {}
    for (const name in given) {
      const value = next[name as keyof NodeChange]
      if (!deepEqual(value, rest[name as keyof NodeChange])) left[name] = value
    }
    return left as Partial<NodeChange>
  }

  /** Returns the value to store so that the layer shows `value` once preset animations are applied to it. */
  #withoutPresetEffect(field: KeyframeField, value: KeyframeValue): KeyframeValue {
    const key = keyframeFieldKey(field)
    const clips =
      this.plan?.clips.filter((one) => keyframeFieldKey(one.field) === key).map(({ clip }) => clip) ?? []
    return clips.length ? removeClipEffect(value, combinedClipEffectAt(clips, this.timeUs)) : value
  }

  /**
   * Sets a keyframe at the playhead. Returns false if the field has no keyframes and doesn't get them automatically.
   */
  addKeyframe(field: KeyframeField, value: () => KeyframeValue): boolean {
    const isSet = this.#tryAddKeyframe(field, value)
    this.hasSetKeyframes ||= isSet
    return isSet
  }

  #tryAddKeyframe(field: KeyframeField, value: () => KeyframeValue): boolean {
    const { write, layer, timeUs } = this
    if (!findTrackNode(layer, field)) {
      // The component already animates this field. The new keyframe is stored on the instance, in a track that replaces
      // the component's.
      const isDriven = isInsideInstance(layer) && this.#isAnimatedByTrack(field)
      if (isDriven) return setKeyframe(write, layer, field, { timeUs, value: value() }) !== null
      if (!this.auto) return false
      const own = valueWithoutMotion(layer, field)
      if (!own) return false
      if (timeUs > 0) setKeyframe(write, layer, field, { timeUs: 0, value: own })
    }
    return setKeyframe(write, layer, field, { timeUs, value: value() }) !== null
  }

  #isAnimatedByTrack(field: KeyframeField): boolean {
    const key = keyframeFieldKey(field)
    return this.plan?.tracks.some((track) => keyframeFieldKey(track.field) === key) ?? false
  }

  /**
   * Moves, scales and rotates the layer so that it appears with the matrix `targetTransform`, which is relative to its
   * parent. Sets keyframes where needed, and returns the fields to write to the design.
   */
  convertTransform(fields: Partial<NodeChange>, targetTransform: Matrix): Partial<NodeChange> {
    const { layer, posed } = this
    const { transform: _, ...others } = fields
    const rest = posed?.restingTransform ?? layer.laid.transform
    const { x: width, y: height } = fields.size ?? layer.laid.size
    const anchor = this.plan?.anchor ?? { x: 0.5, y: 0.5 }
    const origin = { x: anchor.x * width, y: anchor.y * height }
    const now: TransformChange = { ...(posed?.moves ?? NO_TRANSFORM_CHANGE) }
    const before = multiply(
      rest,
      transformChangeToMatrix(now, { x: anchor.x * layer.laid.size.x, y: anchor.y * layer.laid.size.y }),
    )
    if (isDegenerate(rest) || isSameMatrix(before, targetTransform))
      return isSameMatrix(before, targetTransform) ? others : { ...fields, transform: targetTransform }
    const own = multiply(invert(rest), targetTransform)
    const moves = { ...now }

    const turned = !hasSameLinearPart(before, targetTransform)
    const scale = turned ? this.#scaleIn(own, now) : null
    if (scale && this.#isScaleKeyed) [moves.scaleX, moves.scaleY] = this.#setScaleKeyframes(scale, now)
    else if (turned && this.#isKeyed('ROTATION')) {
      const rotation = this.#rotationIn(own, now)
      moves.rotation = rotation
      this.addKeyframe(propertyField('ROTATION'), () =>
        this.#withoutPresetEffect(propertyField('ROTATION'), toFloatValue(rotation)),
      )
    }
    const at = transformPoint(own, origin.x, origin.y)
    const [x, y] = [at.x - origin.x, at.y - origin.y]
    if (Math.hypot(x - now.x, y - now.y) > 1e-4) [moves.x, moves.y] = this.#setPositionKeyframes(x, y, now)
    const matrix = transformChangeToMatrix(moves, origin)
    const transform = isDegenerate(matrix)
      ? offsetMatrix(
          rest,
          transformPoint(multiply(rest, matrix), origin.x, origin.y),
          transformPoint(targetTransform, origin.x, origin.y),
        )
      : multiply(targetTransform, invert(matrix))
    return isSameMatrix(transform, rest) ? others : { ...others, transform }
  }

  #isKeyed = (name: string) => this.auto || findTrackNode(this.layer, propertyField(name)) !== null

  get #isScaleKeyed() {
    return ['SCALE_XY', 'SCALE_X', 'SCALE_Y'].some(this.#isKeyed)
  }

  /**
   * Returns the horizontal and vertical scale if the user only scaled the layer. Null if the layer was rotated or
   * skewed.
   */
  #scaleIn(own: Matrix, now: TransformChange): readonly [number, number] | null {
    const frame = transformChangeToMatrix({ ...now, x: 0, y: 0, scaleX: 1, scaleY: 1 }, { x: 0, y: 0 })
    const { m00, m01, m10, m11 } = multiply(invert(frame), { ...own, m02: 0, m12: 0 })
    const isPlain = isNear(m01, 0, 1e-4) && isNear(m10, 0, 1e-4)
    // Rotating by 180° gives the same matrix as making both scales negative. It counts as a rotation.
    const isTurn = [1, -1].some(
      (way) => isNear(m00, way * now.scaleX, 1e-5) && isNear(m11, way * now.scaleY, 1e-5),
    )
    return isPlain && !isTurn ? [m00, m11] : null
  }

  /** Sets keyframes for the scale. Returns the scale that the layer's keyframes now result in. */
  #setScaleKeyframes([x, y]: readonly [number, number], now: TransformChange): readonly [number, number] {
    const [both, across, down] = ['SCALE_XY', 'SCALE_X', 'SCALE_Y'].map(propertyField)
    const { layer } = this
    if (!findTrackNode(layer, across!) && !findTrackNode(layer, down!)) {
      const keyed = this.addKeyframe(both!, () => this.#withoutPresetEffect(both!, toVectorValue(x, y)))
      return keyed ? [x, y] : [now.scaleX, now.scaleY]
    }
    const along = (field: KeyframeField, to: number, from: number) =>
      isNear(to, from, 1e-5) ||
      !this.addKeyframe(field, () => this.#withoutPresetEffect(field, toFloatValue(to)))
        ? from
        : to
    return [along(across!, x, now.scaleX), along(down!, y, now.scaleY)]
  }

  /**
   * Returns the layer's new rotation in degrees. A rotation can be described by several angles, such as 10° and 370°.
   * The one closest to the previous rotation is chosen.
   */
  #rotationIn(own: Matrix, now: TransformChange): number {
    const shape = transformChangeToMatrix({ ...now, x: 0, y: 0, rotation: 0 }, { x: 0, y: 0 })
    const turn = isDegenerate(shape) ? own : multiply({ ...own, m02: 0, m12: 0 }, invert(shape))
    const degrees = (-Math.atan2(turn.m10, turn.m00) * 180) / Math.PI
    const told = isNear(degrees, -180, 1e-4) ? 180 : degrees
    const turns = (now.rotation - told) / 360
    // After exactly half a turn, two angles are equally close. Then return the angle that the rotation field displays.
    return told + 360 * Math.sign(turns) * Math.max(0, Math.ceil(Math.abs(turns) - 0.5 - 1e-6))
  }

  /** Sets keyframes for the position. Returns the offset that the layer's keyframes now result in. */
  #setPositionKeyframes(x: number, y: number, now: TransformChange): readonly [number, number] {
    const [both, across, down] = ['TRANSLATION_XY', 'TRANSLATION_X', 'TRANSLATION_Y'].map(propertyField)
    const { layer } = this
    const apart = findTrackNode(layer, across!) || findTrackNode(layer, down!)
    if (!apart && !this.#isKeyed('TRANSLATION_XY')) return [now.x, now.y]
    const part = (field: KeyframeField) => this.#presetOffset(field)
    const [ofBoth, ofX, ofY] = [part(both!), part(across!), part(down!)]
    if (!apart) {
      const keyed = this.addKeyframe(both!, () =>
        this.#withoutPresetEffect(both!, toVectorValue(x - ofX[0], y - ofY[0])),
      )
      return keyed ? [x, y] : [now.x, now.y]
    }
    const along = (field: KeyframeField, to: number, from: number, other: number) =>
      Math.abs(to - from) > 1e-4 &&
      this.addKeyframe(field, () => this.#withoutPresetEffect(field, toFloatValue(to - other)))
        ? to
        : from
    return [along(across!, x, now.x, ofBoth[0]), along(down!, y, now.y, ofBoth[1])]
  }

  /** Returns how far preset animations of one field currently move the layer. */
  #presetOffset(field: KeyframeField): readonly [number, number] {
    const { plan } = this
    const key = keyframeFieldKey(field)
    const clips =
      plan?.clips.filter((one) => keyframeFieldKey(one.field) === key).map(({ clip }) => clip) ?? []
    if (!clips.length) return [0, 0]
    const { offset, set } = combinedClipEffectAt(clips, this.timeUs)
    const [x, y] = (set && toXY(set)) ?? [0, 0]
    return [x + (offset[0] ?? 0), y + (offset[1] ?? offset[0] ?? 0)]
  }
}

/**
 * Returns the changed lists of paints or effects if entries were reordered, added or removed. Such a change sets no
 * keyframes: the lists are written to the design, with the values that they have without animation. Otherwise returns
 * null.
 */
function rearrangedLists(
  changes: Partial<NodeChange>,
  shown: RecordFields,
  rest: RecordFields,
): Partial<NodeChange> | null {
  const lists: Partial<Record<keyof typeof ANIMATED_LISTS, unknown[]>> = {}
  for (const name of Object.keys(ANIMATED_LISTS) as (keyof typeof ANIMATED_LISTS)[]) {
    const [now, own, next] = [shown[name] ?? [], rest[name] ?? [], changes[name]]
    const to = next && mapOldToNewEntryIndices(now, next)
    if (!to || (next.length === now.length && !hasMovedEntries(to))) continue
    lists[name] = next.map((item, at) => own[to.indexOf(at)] ?? item)
  }
  return Object.keys(lists).length ? (lists as Partial<NodeChange>) : null
}

/**
 * Moves the matrix `rest` by the distance that the layer was moved on the canvas. Used for layers that are scaled to
 * zero, whose size and rotation can't be read from their matrix.
 */
const offsetMatrix = (rest: Matrix, from: Vector, to: Vector): Matrix => ({
  ...rest,
  m02: rest.m02 + to.x - from.x,
  m12: rest.m12 + to.y - from.y,
})
const isNear = (a: number, b: number, within: number) => Math.abs(a - b) <= within
const hasSameLinearPart = (a: Matrix, b: Matrix) =>
  isNear(a.m00, b.m00, 1e-5) &&
  isNear(a.m01, b.m01, 1e-5) &&
  isNear(a.m10, b.m10, 1e-5) &&
  isNear(a.m11, b.m11, 1e-5)
const isSameMatrix = (a: Matrix = IDENTITY_MATRIX, b: Matrix = IDENTITY_MATRIX) =>
  hasSameLinearPart(a, b) && isNear(a.m02, b.m02, 1e-4) && isNear(a.m12, b.m12, 1e-4)
