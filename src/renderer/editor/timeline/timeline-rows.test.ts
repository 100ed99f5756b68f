/*
 * Checks the pure functions behind the rows of the timeline panel with small hand-built tracks and
 * layers: how values are written, which keyframe is found near a time, and which rows remain when
 * layers are collapsed.
 */
import { expect, test } from 'vitest'
import type { KeyframeValue } from '../../../shared/motion/keyframe-fields.ts'
import { parseKeyframeField } from '../../../shared/motion/parse-input.ts'
import type { TimelineLayer, TimelineModel } from '../../../shared/motion/timeline-model.ts'
import type { TimelineTrack } from '../../../shared/motion/timeline-records.ts'
import {
  createTimelineRows,
  formatTrackValue,
  keyframeAtPlayhead,
  nextKeyframeTime,
} from './timeline-rows.ts'

/**
 * The id of each keyframe is its time as text, so an expected id shows directly which keyframe was
 * found.
 */
const track = (...times: number[]): TimelineTrack => ({
  id: 't',
  field: parseKeyframeField('OPACITY'),
  label: 'Opacity',
  keyframes: times.map((timeUs) => ({
    id: `${timeUs}`,
    timeUs,
    value: { type: 'FLOAT', value: 0 },
    easing: { type: 'LINEAR' },
  })),
})

test('formats the values that are shown next to a track', () => {
  const shown = (field: unknown, value: KeyframeValue) =>
    formatTrackValue({ field: parseKeyframeField(field) }, value)
  const float = (value: number): KeyframeValue => ({ type: 'FLOAT', value })
  expect(shown('SCALE_X', float(0.5))).toBe('50%')
  expect(shown('ROTATION', float(12.34))).toBe('12.3°')
  expect(shown('TRANSLATION_XY', { type: 'VECTOR', value: { x: -0.01, y: 2 } })).toBe('0, 2')
  const fill = { type: 'INDEXED_ITEM', collection: 'fills', index: 0 }
  // The channel 0.5 becomes 127.5, which rounds up to 128, or 80 in hex. The alpha of 0.2 doesn't
  // appear in the text.
  expect(shown(fill, { type: 'COLOR', value: { r: 1, g: 0.5, b: 0, a: 0.2 } })).toBe('ff8000')
  expect(shown({ ...fill, opacity: true }, float(0.25))).toBe('25%')
})

test('finds the keyframes near the playhead', () => {
  const one = track(0, 100_000, 300_000)
  // At 100 frames per second, a frame lasts 10,000 µs and the tolerance is 5000 µs. 104,000 is
  // 4000 away from the keyframe and matches, but 106,000 is 6000 away.
  expect([104_000, 106_000].map((time) => keyframeAtPlayhead(one, time, 100)?.id)).toEqual([
    '100000',
    undefined,
  ])
  // The keyframe at the given time itself doesn't count as the next one in either direction.
  expect([nextKeyframeTime(one, 100_000, -1), nextKeyframeTime(one, 100_000, 1)]).toEqual([0, 300_000])
  expect(nextKeyframeTime(one, 300_000, 1)).toBeNull()
})

test('hides the tracks of a collapsed layer', () => {
  const layer = (node: string, tracks: TimelineTrack[]) =>
    ({ node, tracks, clips: [{ id: 'c' }] }) as unknown as TimelineLayer
  const model = {
    layers: [layer('a', [track(0)]), layer('b', [])],
    audio: [{ id: 's', trackId: 'x' }],
    audioTracks: [{ id: 'x' }],
  } as unknown as TimelineModel
  const kinds = (...collapsed: string[]) =>
    createTimelineRows(model, new Set(collapsed)).map(({ kind }) => kind)
  expect(kinds()).toEqual(['layer', 'clip', 'track', 'layer', 'clip', 'audio'])
  // Layer "b" has no tracks and so can't be collapsed: its clip stays visible although its id is
  // in the set.
  expect(kinds('a', 'b')).toEqual(['layer', 'layer', 'clip', 'audio'])
})
