import { guidKey, type NodeChange, parseGuid } from '../schema/index.ts'
import { type KeyframeField, keyframeFieldSpecOf } from './keyframe-fields.ts'
import { findPreset, storedPropId } from './presets.ts'
import { readKeyframeField } from './timeline-records.ts'

/** Adapts animations when a layer is scaled, so that their distances match its new size. */

const EFFECT_LENGTHS = /^(RADIUS|SPREAD|OFFSET_[XY]|START_RADIUS|NOISE_SIZE_[XY]|REFRACTION_RADIUS)$/

const isLengthField = (field: KeyframeField): boolean =>
  field.type === 'PROPERTY'
    ? keyframeFieldSpecOf(field)?.length === true
    : field.collection === 'effects' && EFFECT_LENGTHS.test(field.field ?? '')

function scaleKeyframeDistances(
  { keyframeValue, motionPathBezierHandles: handles }: NodeChange,
  track: NodeChange,
  by: number,
): Partial<NodeChange> {
  const field = readKeyframeField(track.keyframeBindingLocation)
  // a track with the operation `SCALE` contains factors, which don't depend on the layer's size
  if (!field || !isLengthField(field) || track.keyframeOperation === 'SCALE') return {}
  const { floatValue, vectorValue } = keyframeValue?.value ?? {}
  const value = {
    ...(floatValue !== undefined && { floatValue: floatValue * by }),
    ...(vectorValue && { vectorValue: { x: vectorValue.x * by, y: vectorValue.y * by } }),
  }
  const { p1x = 0, p1y = 0, p2x = 0, p2y = 0 } = handles ?? {}
  return {
    keyframeValue: { ...keyframeValue, value },
    ...(handles && {
      motionPathBezierHandles: { p1x: p1x * by, p1y: p1y * by, p2x: p2x * by, p2y: p2y * by },
    }),
  }
}

/** Scales the distances among an animation clip's settings. These are the numbers without a unit. */
function scaleClipDistances(
  { backingAnimationPresetId, componentPropAssignments: told = [] }: NodeChange,
  factor: number,
): Partial<NodeChange> {
  const props = findPreset(backingAnimationPresetId?.assetRef?.key ?? '')?.props ?? []
  const lengths = props.filter(({ kind, unit }) => kind === 'number' && !unit)
  if (!lengths.length) return {}
  const values = new Map(told.map(({ defID, value }) => [defID && guidKey(defID), value?.floatValue]))
  const scaled = lengths.map(({ key, default: usual }) => {
    const id = storedPropId(key)!
    return { id, value: { floatValue: (values.get(id) ?? (usual as number)) * factor } }
  })
  const others = told.filter(({ defID }) => !scaled.some(({ id }) => defID && guidKey(defID) === id))
  return {
    componentPropAssignments: [
      ...others,
      ...scaled.map(({ id, value }) => ({ defID: parseGuid(id), value })),
    ],
  }
}

/**
 * Returns the changed fields of an animation record whose layer was scaled by the factor `factor`. `parentRecord` is
 * the record that contains it, such as a keyframe's track.
 */
export function scaleAnimationDistances(
  record: NodeChange,
  parentRecord: NodeChange | undefined,
  factor: number,
): Partial<NodeChange> {
  if (record.type === 'ANIMATION_PRESET_INSTANCE') return scaleClipDistances(record, factor)
  return record.type === 'KEYFRAME' && parentRecord
    ? scaleKeyframeDistances(record, parentRecord, factor)
    : {}
}

/**
 * Whether the animation moves its layer within the parent. If the parent isn't scaled, such movements aren't either.
 */
export function isMovementInParent({
  type,
  guidPath,
  keyframeBindingLocation,
  backingAnimationPresetId,
}: NodeChange): boolean {
  if (type === 'ANIMATION_PRESET_INSTANCE') return backingAnimationPresetId?.assetRef?.key === 'position'
  const field = readKeyframeField(keyframeBindingLocation)
  return !guidPath && field?.type === 'PROPERTY' && field.name.startsWith('TRANSLATION')
}
