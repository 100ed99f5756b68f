import type { KeyframeField, KeyframeValue } from '../../../shared/motion/keyframe-fields.ts'
import type { EasingOrVariable } from '../../../shared/motion/parse-input.ts'
import type { AnimationClip, AudioClip, TimelineLayer } from '../../../shared/motion/timeline-model.ts'

/**
 * Calculates where a drag on the timeline moves keyframes, clips, layers and sounds. All functions start from the state
 * before the drag. Times are in microseconds.
 */

/** The part of a bar that the user drags: all of it, or one of its ends. */
export type BarPart = 'move' | 'start' | 'end'
export type Snap = (time: number) => number

export interface TimeRange {
  startUs: number
  endUs: number
}

/** Moves keyframes together. The earliest one snaps to the grid, and none is moved before 0. */
export function dragKeyframes(
  items: readonly { id: string; timeUs: number }[],
  deltaUs: number,
  snap: Snap,
): { id: string; timeUs: number }[] {
  const first = items.reduce((least, { timeUs }) => Math.min(least, timeUs), Number.POSITIVE_INFINITY)
  const offset = Math.max(-first, snap(first + deltaUs) - first)
  return items.map(({ id, timeUs }) => ({ id, timeUs: Math.max(0, Math.round(timeUs + offset)) }))
}

/** Returns the start and end of a layer's bar after a drag. */
export function dragLayerBar(
  { startUs, endUs }: TimeRange,
  part: BarPart,
  deltaUs: number,
  snap: Snap,
  minDurationUs: number,
): TimeRange {
  if (part === 'end') return { startUs, endUs: Math.max(startUs + minDurationUs, snap(endUs + deltaUs)) }
  const start = Math.max(0, snap(startUs + deltaUs))
  if (part === 'move') return { startUs: start, endUs: start + endUs - startUs }
  return { startUs: Math.min(endUs - minDurationUs, start), endUs }
}

/** Returns the changed start and length of an animation after a drag. */
export function dragClip(
  { startUs, durationUs }: Pick<AnimationClip, 'startUs' | 'durationUs'>,
  part: BarPart,
  deltaUs: number,
  snap: Snap,
  minDurationUs: number,
): Partial<Pick<AnimationClip, 'startUs' | 'durationUs'>> {
  const next = dragLayerBar({ startUs, endUs: startUs + durationUs }, part, deltaUs, snap, minDurationUs)
  const start = Math.max(0, Math.round(next.startUs))
  if (part === 'move') return { startUs: start }
  const length = { durationUs: Math.max(1, Math.round(next.endUs - start)) }
  return part === 'end' ? length : { startUs: start, ...length }
}

/**
 * Returns the changed position and length of a sound clip after a drag. `edgeTimeUs` is the new position of the dragged
 * edge. `soundDurationUs` is the length of the whole sound, or null if it is unknown.
 */
export function dragAudioClip(
  { offsetUs, startUs, durationUs }: Pick<AudioClip, 'offsetUs' | 'startUs' | 'durationUs'>,
  part: BarPart,
  edgeTimeUs: number,
  soundDurationUs: number | null,
  minDurationUs: number,
): Partial<Pick<AudioClip, 'offsetUs' | 'startUs' | 'durationUs'>> {
  if (part === 'move') return { offsetUs: Math.max(0, Math.round(edgeTimeUs)) }
  if (part === 'end') {
    const room = soundDurationUs === null ? Number.POSITIVE_INFINITY : soundDurationUs - startUs
    return { durationUs: Math.round(Math.max(minDurationUs, Math.min(room, edgeTimeUs - offsetUs))) }
  }
  const end = offsetUs + durationUs
  // the clip can't begin before the start of its sound
  const offset = Math.round(Math.min(end - minDurationUs, Math.max(0, offsetUs - startUs, edgeTimeUs)))
  return { offsetUs: offset, startUs: startUs + offset - offsetUs, durationUs: end - offset }
}

export interface CopiedLayer {
  node: string
  tracks: {
    field: KeyframeField
    keyframes: { dtUs: number; value: KeyframeValue; easing: EasingOrVariable }[]
  }[]
}

/** Copies keyframes. Their times become relative to the earliest one. */
export function copyKeyframes(
  layers: readonly Pick<TimelineLayer, 'node' | 'tracks'>[],
  keyframeIds: ReadonlySet<string>,
): CopiedLayer[] {
  const chosen = layers.map(({ node, tracks }) => ({
    node,
    tracks: tracks
      .map(({ field, keyframes }) => ({
        field,
        keyframes: keyframes.filter(({ id }) => keyframeIds.has(id)),
      }))
      .filter(({ keyframes }) => keyframes.length),
  }))
  const times = chosen.flatMap(({ tracks }) =>
    tracks.flatMap(({ keyframes }) => keyframes.map(({ timeUs }) => timeUs)),
  )
  const first = times.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY)
  return chosen
    .filter(({ tracks }) => tracks.length)
    .map(({ node, tracks }) => ({
      node,
      tracks: tracks.map(({ field, keyframes }) => ({
        field,
        keyframes: keyframes.map(({ timeUs, value, easing, easingVariable }) => ({
          dtUs: timeUs - first,
          value,
          easing: easingVariable ? { variable: easingVariable } : easing,
        })),
      })),
    }))
}
