import type { NodeChange } from '../schema/index.ts'
import type { FieldClip } from './clip-effects.ts'
import type { MotionTrack } from './create-track.ts'
import { type Easing, easingFromData, easingToData } from './easing.ts'
import type { KeyframeField } from './keyframe-fields.ts'
import type { AnimationClip } from './timeline-model.ts'
import {
  keyframeFieldToLocation,
  keyframeValueToData,
  readKeyframe,
  readKeyframeField,
} from './timeline-records.ts'

/**
 * Converts the tracks of animation clips to records and back. The records contain the generated keyframes, so that a
 * clip can be played even by versions that don't know its preset.
 */

const isSameEasing = (a: Easing, b: Easing) =>
  JSON.stringify(easingToData(a)) === JSON.stringify(easingToData(b))

/** Returns the fields of the records for a track and its keyframes. The caller adds ids, types and parents. */
export function clipTrackToRecords(
  { field, operation, keyframes }: MotionTrack,
  durationUs: number,
  clipEasing: Easing,
): { track: NodeChange; keyframes: NodeChange[] } {
  return {
    track: {
      keyframeBindingLocation: keyframeFieldToLocation(field),
      keyframeOperation: operation,
      timelineDuration: BigInt(durationUs),
    },
    keyframes: keyframes.map(({ timeUs, value, easing }) => ({
      keyframeTimeUs: BigInt(timeUs),
      keyframeValue: keyframeValueToData(field, value),
      // don't store an easing that is the same as the clip's: the keyframe then follows the clip's easing, even if that
      // is changed later
      ...(easing && !isSameEasing(easing, clipEasing) && { easingData: easingToData(easing) }),
    })),
  }
}

/** Reads a clip's track for playback. Returns null if its field can't be animated. */
export function readFieldClip(
  clip: Pick<AnimationClip, 'startUs' | 'durationUs' | 'easing'>,
  track: NodeChange,
  keyframes: readonly NodeChange[],
): { field: KeyframeField; clip: FieldClip } | null {
  const field = readKeyframeField(track.keyframeBindingLocation)
  const { keyframeOperation: stored = 'SET' } = track
  if (!field) return null
  const operation = stored === 'AUTO' ? 'SET' : stored
  const keys = keyframes
    .flatMap((record) => {
      const key = readKeyframe(field, record)
      if (!key) return []
      const easing = record.easingData && easingFromData(record.easingData)
      return { timeUs: key.timeUs, value: key.value, ...(easing && { easing }) }
    })
    .sort((a, b) => a.timeUs - b.timeUs)
  const { startUs, durationUs, easing } = clip
  const builtUs = Number(track.timelineDuration ?? BigInt(durationUs))
  return { field, clip: { startUs, durationUs, easing, operation, builtUs, keys } }
}
