/*
 * Checks the drag arithmetic and the ruler's time helpers with plain numbers, without an editor.
 * Each drag test passes the state before the drag and compares the complete result, so a field
 * that is absent from the expected object must be absent from the change too. Microseconds are
 * written as multiples of `S`, or in full below one second.
 */
import { expect, test } from 'vitest'
import { copyKeyframes, dragAudioClip, dragClip, dragKeyframes, dragLayerBar } from './drags.ts'
import {
  formatTime,
  gridRateFromMs,
  gridRateOptions,
  parseTimeUs,
  rulerTicks,
  snapTime,
  snapToFrame,
} from './timeline-times.ts'

const S = 1_000_000
/**
 * Ten frames per second make a grid of 100_000 µs, the same length as the minimum passed to
 * `dragClip` below.
 */
const snap = (time: number) => snapToFrame(time, 10)

test('parses, formats and snaps times', () => {
  for (const [text, unit, rate, time] of [
    ['1.5s', 'frames', 24, 1_500_000],
    ['1,5 s', 'ms', 60, 1_500_000],
    [' 2 S ', 'ms', 60, 2_000_000],
    ['250', 'ms', 60, 250_000],
    ['12', 'frames', 24, 500_000],
    ['-5', 'ms', 60, null],
    ['1e3', 'ms', 60, null],
    ['soon', 'ms', 60, null],
  ] as const)
    expect(parseTimeUs(text, unit, rate), text).toBe(time)
  expect([formatTime(500_000, 'frames', 24), formatTime(500_000, 'ms', 24)]).toEqual(['12f', '500ms'])
  // Both candidates lie within 20_000 of 140_000, and the nearer one wins (7_000 against 15_000).
  // Without candidates the grid decides.
  expect([snapTime(140_000, 10, [155_000, 133_000], 20_000), snapTime(140_000, 10, [], 20_000)]).toEqual([
    133_000, 100_000,
  ])
  expect(gridRateOptions('frames', 25)).toHaveLength(7)
  expect([
    gridRateOptions('ms', 1000).at(-1),
    gridRateFromMs(50),
    gridRateFromMs(0),
    gridRateFromMs(-1),
  ]).toEqual([1000, 20, null, null])
})

test('keeps a minimum distance between the labels of the ruler', () => {
  // At 100 px per second, eleven ticks fit but only those 100 px apart get a label.
  const ticks = rulerTicks(2 * S, 100 / S, 'ms', 60)
  expect(ticks).toHaveLength(11)
  expect(ticks.filter(({ label }) => label).map(({ x, label }) => [x, label])).toEqual([
    [0, '0ms'],
    [100, '1s'],
    [200, '2s'],
  ])
  // each tick is at the start of a frame
  const frames = rulerTicks(S, 200 / S, 'frames', 25)
  expect(frames.every(({ timeUs }) => snapToFrame(timeUs, 25) === timeUs)).toBe(true)
  expect(frames.flatMap(({ timeUs, label }) => (label ? [[timeUs, label]] : []))).toEqual([
    [0, '0f'],
    [400_000, '10f'],
    [800_000, '20f'],
  ])
})

test('moved keyframes stop at 0 and keep their distances', () => {
  const items = [300, 100, 200].map((ms) => ({ id: `${ms}`, timeUs: ms * 1000 }))
  // The earliest would land at -50_000, so the shared offset stops at -100_000. Results keep the
  // order of the input.
  expect(dragKeyframes(items, -150_000, snap).map(({ timeUs }) => timeUs)).toEqual([200_000, 0, 100_000])
  const layer = { node: 'a', tracks: [{ field: 'f', keyframes: items }] } as never
  const copied = copyKeyframes([layer], new Set(['300', '200']))
  // Counted from 200, the earliest chosen keyframe; 100 isn't chosen.
  expect(copied[0]!.tracks[0]!.keyframes.map(({ dtUs }) => dtUs)).toEqual([100_000, 0])
  expect(copyKeyframes([layer], new Set())).toEqual([])
})

test('dragging one end of a bar keeps the other end, and a length of one frame', () => {
  const clip = { startUs: S, durationUs: S }
  expect(dragClip(clip, 'move', -5 * S, snap, 100_000)).toEqual({ startUs: 0 })
  // The start stops one minimum length before the fixed end: 2_000_000 - 100_000.
  expect(dragClip(clip, 'start', 5 * S, snap, 100_000)).toEqual({ startUs: 1_900_000, durationUs: 100_000 })
  expect(dragClip(clip, 'end', -5 * S, snap, 100_000)).toEqual({ durationUs: 100_000 })
  expect(dragLayerBar({ startUs: S, endUs: 2 * S }, 'move', S, snap, 1)).toEqual({
    startUs: 2 * S,
    endUs: 3 * S,
  })
})

test('trims a clip only within the length of its sound', () => {
  const clip = { offsetUs: 3 * S, startUs: 2 * S, durationUs: 4 * S }
  expect(dragAudioClip({ ...clip, startUs: 0 }, 'start', 0, null, 1)).toMatchObject({ offsetUs: 3 * S })
  // The clip skips 2 s of its sound, so its start can move back from 3 s to 1 s at most.
  expect(dragAudioClip(clip, 'start', 0, null, 1)).toEqual({ offsetUs: S, startUs: 0, durationUs: 6 * S })
  // 10 s of sound less the 2 s skipped leaves 8 s.
  expect(dragAudioClip(clip, 'end', 99 * S, 10 * S, 1)).toEqual({ durationUs: 8 * S })
  expect(dragAudioClip(clip, 'end', 99 * S, null, 1)).toEqual({ durationUs: 96 * S })
  expect(dragAudioClip(clip, 'move', -S, null, 1)).toEqual({ offsetUs: 0 })
})
