/*
 * Checks the time and keyframe conversions with small tracks whose results can be worked out by
 * hand, then follows a preset through storage. The preset is generated, turned into records, read
 * back for a clip with other timing, and applied to a layer's value. Times are in microseconds,
 * though some are as small as 50 to keep the sums easy.
 */
import { expect, test } from 'vitest'
import { applyClipEffect, combinedClipEffectAt } from './clip-effects.ts'
import { clipTrackToRecords, readFieldClip } from './clip-records.ts'
import type { Easing } from './easing.ts'
import {
  applyTimeChange,
  combineAxisKeyframes,
  displayedPlayheadTime,
  separateAxisKeyframes,
  timelinePositionAfter,
} from './keyframe-times.ts'
import { generatePresetAnimation } from './presets.ts'
import type { TrackKeyframe } from './track-value.ts'

const LINEAR: Easing = { type: 'LINEAR' }
const key = (timeUs: number, value: number, easing = LINEAR): TrackKeyframe => ({
  timeUs,
  value: { type: 'FLOAT', value },
  easing,
})

test('an instance plays according to its component’s timeline', () => {
  const at = (playback: Parameters<typeof timelinePositionAfter>[2]) =>
    [-5, 50, 100, 130, 230].map((time) => timelinePositionAfter(time, 100, playback))
  // A time of exactly one duration already starts the next round when looping, but is still the
  // far end for ping-pong. There, 130 has turned back to 200 - 130 = 70, and 230 is 30 into the
  // second round trip.
  expect(at('LOOP')).toEqual([0, 50, 0, 30, 30])
  expect(at('ONCE')).toEqual([0, 50, 100, 100, 100])
  expect(at('PING_PONG')).toEqual([0, 50, 100, 70, 30])
  const timeline = { durationUs: 1_000_000, playback: 'LOOP', snappingFps: 24, quantized: true } as const
  // At 24 fps a frame lasts about 41,667 µs, so 100,000 lies at frame 2.4 and snaps to frame 2, at
  // 83,333.
  expect([100_000, 2_000_000, -1].map((time) => displayedPlayheadTime(time, timeline))).toEqual([
    83_333, 1_000_000, 0,
  ])
  expect(displayedPlayheadTime(100_000, { ...timeline, quantized: false })).toBe(100_000)
})

test('moved times never become negative', () => {
  expect([applyTimeChange(500, { deltaUs: -900 }), applyTimeChange(500, { deltaUs: 40 })]).toEqual([0, 540])
  expect(applyTimeChange(500, { scale: { factor: 2, pivotUs: 400 } })).toBe(600)
  // 400 + (100 - 400) * 2 gives -200, which is cut off at 0.
  expect(applyTimeChange(100, { scale: { factor: 2, pivotUs: 400 } })).toBe(0)
})

test('combines two tracks into one with the same movement, and separates them again', () => {
  const hold: Easing = { type: 'HOLD' }
  // Only y has a keyframe at 50, so the combined one takes its easing from there, while x is
  // interpolated to 5.
  const combined = combineAxisKeyframes([key(0, 0), key(100, 10)], [key(50, 3, hold)], 0)
  expect(combined.map(({ timeUs, easing }) => [timeUs, easing!.type])).toEqual([
    [0, 'LINEAR'],
    [50, 'HOLD'],
    [100, 'LINEAR'],
  ])
  expect(combined[1]!.value.value).toEqual({ x: expect.closeTo(5, 5), y: 3 })
  // The keyframes added by combining stay after the split: y began with one and now has three.
  expect(separateAxisKeyframes(combined).y.map(({ value }) => value.value)).toEqual([3, 3, 3])
  expect(combineAxisKeyframes([key(0, 2)], [], 1)[0]!.value.value).toEqual({ x: 2, y: 1 })
})

test('reads a preset as it was written, and adapts it to its clip', () => {
  const easeOut: Easing = { type: 'EASE_OUT' }
  const stored = (preset: string, props = {}) =>
    generatePresetAnimation(preset, props, 1_000_000, easeOut)!.tracks.map((track) =>
      clipTrackToRecords(track, 1_000_000, easeOut),
    )
  const [fade] = stored('opacity')
  // An easing equal to the clip's own is left out of the record, so the keyframe follows the clip
  // if that is eased differently later.
  expect(fade!.keyframes[1]).not.toHaveProperty('easingData')
  const [reveal] = stored('text')
  expect(reveal!.keyframes[1]!.easingData).toEqual({ easingType: 'HOLD' })

  // twice as long and with linear easing, so half of the animation is over after a second
  const clip = { startUs: 0, durationUs: 2_000_000, easing: LINEAR }
  const { field, clip: played } = readFieldClip(clip, fade!.track, fade!.keyframes)!
  expect(field).toEqual({ type: 'PROPERTY', name: 'OPACITY' })
  const shown = applyClipEffect(
    { type: 'FLOAT', value: 0.8 },
    null,
    combinedClipEffectAt([played], 1_000_000),
  )
  // Halfway through a linear fade the factor is 0.5, and 0.8 * 0.5 = 0.4. A stored ease-out would
  // give another value.
  expect(shown.value).toBeCloseTo(0.4, 5)
  expect(readFieldClip(clip, {}, [])).toBeNull()
})
