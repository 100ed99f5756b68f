import type { Playback } from './keyframe-fields.ts'
import { frameRateToFraction, type Timeline } from './timeline-records.ts'
import { type TrackKeyframe, toXY, trackValueAt } from './track-value.ts'

/** Converts times and keyframes for playback and editing. Times are in microseconds. */

/** Returns the position on an animated component's timeline after its instance has played for `elapsedUs`. */
export function timelinePositionAfter(elapsedUs: number, durationUs: number, playback: Playback): number {
  if (elapsedUs <= 0) return 0
  if (playback === 'ONCE') return Math.min(elapsedUs, durationUs)
  if (playback === 'LOOP') return elapsedUs % durationUs
  const there = elapsedUs % (2 * durationUs)
  return there > durationUs ? 2 * durationUs - there : there
}

/**
 * Returns the time that is displayed for the playhead. It is within the timeline and, if playback is quantised, rounded
 * to a frame.
 */
export function displayedPlayheadTime(
  timeUs: number,
  { durationUs, quantized, snappingFps }: Timeline,
): number {
  const within = Math.min(durationUs, Math.max(0, timeUs))
  if (!quantized) return within
  const { numerator = 60, denominator = 1 } = frameRateToFraction(snappingFps)
  const frame = (denominator * 1_000_000) / numerator
  return Math.min(durationUs, Math.round(Math.round(within / frame) * frame))
}

export type TimeChange = { deltaUs: number } | { scale: { factor: number; pivotUs: number } }

/** Returns the new time of a keyframe or clip after its layer was moved or stretched on the timeline. */
export function applyTimeChange(timeUs: number, change: TimeChange): number {
  if ('deltaUs' in change) return Math.max(0, Math.round(timeUs + change.deltaUs))
  const { factor, pivotUs } = change.scale
  return Math.max(0, Math.round(pivotUs + (timeUs - pivotUs) * factor))
}

/**
 * Combines separate tracks for x and y into one track. It has a keyframe at each time at which at least one of them has
 * a keyframe. `missingValue` is used for an axis without a track.
 */
export function combineAxisKeyframes(
  xKeyframes: readonly TrackKeyframe[],
  yKeyframes: readonly TrackKeyframe[],
  missingValue: number,
): TrackKeyframe[] {
  const times = [...new Set([...xKeyframes, ...yKeyframes].map(({ timeUs }) => timeUs))].sort((a, b) => a - b)
  const at = (keys: readonly TrackKeyframe[], time: number) => {
    const value = trackValueAt(keys, time)
    return value ? toXY(value)![0] : missingValue
  }
  return times.map((timeUs) => {
    const there =
      xKeyframes.find((key) => key.timeUs === timeUs) ?? yKeyframes.find((key) => key.timeUs === timeUs)
    return {
      timeUs,
      value: { type: 'VECTOR', value: { x: at(xKeyframes, timeUs), y: at(yKeyframes, timeUs) } },
      ...(there?.easing && { easing: there.easing }),
    }
  })
}

/** Splits a track for x and y into separate ones. A curved motion path becomes straight. */
export function separateAxisKeyframes(keys: readonly TrackKeyframe[]): {
  x: TrackKeyframe[]
  y: TrackKeyframe[]
} {
  const part = (axis: 0 | 1) =>
    keys.map(
      ({ timeUs, value, easing }): TrackKeyframe => ({
        timeUs,
        value: { type: 'FLOAT', value: toXY(value)![axis] },
        ...(easing && { easing }),
      }),
    )
  return { x: part(0), y: part(1) }
}
