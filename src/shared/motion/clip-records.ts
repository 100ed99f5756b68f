import type { NodeChange } from '../schema/index.ts'
import type { FieldClip } from './clips.ts'
import { type Easing, easingFromData, easingToData } from './easing.ts'
import type { KeyframeField } from './fields.ts'
import type { AnimationClip } from './model.ts'
import { dataOf, fieldOf, keyframeOf, locationOf } from './records.ts'
import type { MotionTrack } from './tweens.ts'

/** A clip's tracks in documents: its preset's output, which plays without knowing the preset. */

const isSame = (a: Easing, b: Easing) => JSON.stringify(easingToData(a)) === JSON.stringify(easingToData(b))

/** The fields of a track's record and of its keyframes; ids, types and places are the writer's. */
export function clipTrackFields(
  { field, operation, keyframes }: MotionTrack,
  durationUs: number,
  clipEasing: Easing,
): { track: NodeChange; keyframes: NodeChange[] } {
  return {
    track: {
      keyframeBindingLocation: locationOf(field),
      keyframeOperation: operation,
      timelineDuration: BigInt(durationUs),
    },
    keyframes: keyframes.map(({ timeUs, value, easing }) => ({
      keyframeTimeUs: BigInt(timeUs),
      keyframeValue: dataOf(field, value),
      // keys built with the clip's own easing follow it when it changes
      ...(easing && !isSame(easing, clipEasing) && { easingData: easingToData(easing) }),
    })),
  }
}

/** A clip's track as it plays; null where it can't be played. */
export function fieldClipOf(
  clip: Pick<AnimationClip, 'startUs' | 'durationUs' | 'easing'>,
  track: NodeChange,
  keyframes: readonly NodeChange[],
): { field: KeyframeField; clip: FieldClip } | null {
  const field = fieldOf(track.keyframeBindingLocation)
  const { keyframeOperation: stored = 'SET' } = track
  if (!field) return null
  const operation = stored === 'AUTO' ? 'SET' : stored
  const keys = keyframes
    .flatMap((record) => {
      const key = keyframeOf(field, record)
      if (!key) return []
      const easing = record.easingData && easingFromData(record.easingData)
      return { timeUs: key.timeUs, value: key.value, ...(easing && { easing }) }
    })
    .sort((a, b) => a.timeUs - b.timeUs)
  const { startUs, durationUs, easing } = clip
  const builtUs = Number(track.timelineDuration ?? BigInt(durationUs))
  return { field, clip: { startUs, durationUs, easing, operation, builtUs, keys } }
}
