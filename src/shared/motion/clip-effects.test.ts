/*
 * Checks how clips change a field over time, how that change is undone for a typed value, and how
 * a stored record becomes a clip. Most cases sample a curve through `shown`, which combines the
 * clips at a time and then applies the result to the layer's value.
 */
import { expect, test } from 'vitest'
import type { NodeChange } from '../schema/index.ts'
import { applyClipEffect, combinedClipEffectAt, type FieldClip, removeClipEffect } from './clip-effects.ts'
import type { KeyframeValue } from './keyframe-fields.ts'
import { animationTimeRange, readAnimationClip } from './timeline-model.ts'

const float = (value: number): KeyframeValue => ({ type: 'FLOAT', value })
/** Creates a clip that lasts one second, unless `more` says otherwise. */
const clip = (
  operation: FieldClip['operation'],
  startUs: number,
  from: number,
  to: number,
  more = {},
): FieldClip => ({
  operation,
  startUs: startUs * 1_000_000,
  durationUs: 1_000_000,
  builtUs: 1_000_000,
  easing: { type: 'LINEAR' },
  keys: [
    { timeUs: 0, value: float(from) },
    { timeUs: 1_000_000, value: float(to) },
  ],
  ...more,
})
/**
 * Takes seconds, while `clip` converts only its start; lengths passed in `more` are in
 * microseconds.
 */
const shown =
  (clips: FieldClip[], own = 1, manual: KeyframeValue | null = null) =>
  (seconds: number) =>
    applyClipEffect(float(own), manual, combinedClipEffectAt(clips, seconds * 1_000_000)).value

test('a layer fades in, out and in again', () => {
  // The clips are out of order on purpose, since they are sorted by start. At 0 the clip from
  // second 1 already hides the layer. At 5 the new entrance drops the fade-out that ended at 4;
  // otherwise its held 0 would keep the product at 0.
  const opacity = shown([clip('SCALE', 5, 0, 1), clip('SCALE', 1, 0, 1), clip('SCALE', 3, 1, 0)], 0.8)
  expect([0, 1.5, 2.5, 3.5, 4.5, 5, 5.5, 9].map(opacity)).toEqual([0, 0.4, 0.8, 0.4, 0, 0, 0.4, 0.8])
})

test('adds movements, uses the latest set value, and prefers the layer’s own track', () => {
  // At 2.5 the finished first clip still adds its 10, and the second is halfway: 10 + 5 = 15.
  expect([0.5, 2.5].map(shown([clip('OFFSET', 0, 0, 10), clip('OFFSET', 2, 0, 10)], 0))).toEqual([5, 15])
  const set = [clip('SET', 0, 0, 1), clip('SET', 2, 5, 6)]
  expect([1.5, 2.5].map(shown(set))).toEqual([1, 5.5])
  // The track's 8 replaces the set 6, but the finished scale still applies: 8 * 0.5 = 4.
  expect(shown([...set, clip('SCALE', 0, 0, 0.5)], 1, float(8))(3)).toBe(4)
})

test('a longer clip plays more slowly, and its easing applies to keyframes without one', () => {
  // `builtUs` stays at one second, so second 1 of 4 reads the keyframes at 0.25 s.
  const slow = clip('SET', 0, 0, 1, { durationUs: 4_000_000 })
  expect(shown([slow])(1)).toBeCloseTo(0.25, 6)
  expect(shown([{ ...slow, easing: { type: 'HOLD' } }])(3)).toBe(0)
})

test('shows the value that a user typed, whatever clips add', () => {
  const effect = combinedClipEffectAt([clip('SCALE', 0, 0, 0.5), clip('OFFSET', 0, 0, 3)], 2_000_000)
  // (7 - 3) / 0.5 = 8 is stored, and 8 * 0.5 + 3 shows 7 again.
  const stored = removeClipEffect(float(7), effect)
  expect([stored.value, applyClipEffect(stored, null, effect).value]).toEqual([8, 7])
  // A scale of 0 can't be divided out, so the typed value is stored unchanged.
  const hidden = combinedClipEffectAt([clip('SCALE', 0, 1, 0)], 2_000_000)
  expect(removeClipEffect(float(7), hidden).value).toBe(7)
  const both: KeyframeValue = { type: 'VECTOR', value: { x: 2, y: 4 } }
  expect(applyClipEffect(both, null, effect).value).toEqual({ x: 4, y: 5 })
})

test('reads a clip from its record', () => {
  const record: NodeChange = {
    guid: { sessionID: 1, localID: 5 },
    backingAnimationPresetId: { assetRef: { key: 'opacity' } },
    componentPropAssignments: [
      { defID: { sessionID: 0, localID: 1 }, value: { textValue: { characters: 'fadeOut' } } },
    ],
    timelineOffset: 2_000_000n,
    visible: false,
    animationStyleBindingId: { sessionID: 1, localID: 7 },
  }
  const binding = { id: { sessionID: 1, localID: 7 }, animationStyleId: { assetRef: { key: 'fadeOut' } } }
  const read = readAnimationClip(record, [binding])
  expect(read).toEqual({
    id: '1:5',
    preset: 'opacity',
    name: 'Opacity',
    props: { type: 'fadeOut' },
    style: { id: '1:7', key: 'fadeOut' },
    disabled: true,
    startUs: 2_000_000,
    durationUs: 500_000,
    easing: { type: 'EASE_OUT' },
  })
  // The clip is disabled, yet it still counts towards the range.
  expect(animationTimeRange({ tracks: [], clips: [read] })).toEqual({ startUs: 2_000_000, endUs: 2_500_000 })
  expect(animationTimeRange({ tracks: [], clips: [] })).toBeNull()
})
