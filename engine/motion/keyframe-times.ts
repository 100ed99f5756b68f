import type { FieldClip } from '../../src/shared/motion/clip-effects.ts'
import {
  bezierControlPointsOf,
  DEFAULT_KEYFRAME_EASING,
  type Easing,
} from '../../src/shared/motion/easing.ts'
import type { LayerAnimations } from '../../src/shared/motion/layer-animation.ts'
import type { TrackKeyframe } from '../../src/shared/motion/track-value.ts'
import type { MotionShape } from '../../src/shared/motion/vector-scene.ts'

/**
 * Returns the time of a preset animation's keyframe on the design's timeline. The preset is stretched to the duration
 * of its clip.
 */
export const clipKeyframeTimeUs = ({ startUs, durationUs, builtUs }: FieldClip, key: TrackKeyframe): number =>
  startUs + Math.round((key.timeUs * durationUs) / Math.max(1, builtUs))

/** Returns all keyframe times of a layer's animations, in microseconds, and the Bézier curves of their easings. */
export function keyframeTimesAndCurves(
  motions: readonly { motion: LayerAnimations; delayUs: number }[],
): Pick<MotionShape, 'turns' | 'curves'> {
  const times = new Set<number>()
  const curves = new Map<string, NonNullable<ReturnType<typeof bezierControlPointsOf>>>()
  const add = (timeUs: number, easing: Easing) => {
    times.add(timeUs)
    const curve = bezierControlPointsOf(easing)
    if (curve) curves.set(curve.join(), curve)
  }
  for (const { motion, delayUs } of motions) {
    for (const { keyframes } of motion.tracks)
      for (const { timeUs, easing } of keyframes) add(timeUs + delayUs, easing ?? DEFAULT_KEYFRAME_EASING)
    for (const { clip } of motion.clips)
      for (const key of clip.keys) add(clipKeyframeTimeUs(clip, key) + delayUs, key.easing ?? clip.easing)
  }
  return { turns: [...times].sort((a, b) => a - b), curves: [...curves.values()] }
}
