/*
 * Checks how tracks, clips and a layer's static values become the values shown at a time. Clips
 * come from a built-in style and pass through their stored records first, so the tests also cover
 * writing and reading them. The results of `animatedValuesAt` are then read directly or summed up
 * by `toTransformChange`.
 */
import { expect, test } from 'vitest'
import { ANIMATION_STYLES, builtinStylePresets, compileStylePresets } from './animation-styles.ts'
import { clipTrackToRecords, readFieldClip } from './clip-records.ts'
import type { KeyframeField, KeyframeValue } from './keyframe-fields.ts'
import { animatedValuesAt, type LayerAnimations, toTransformChange } from './layer-animation.ts'
import { parseKeyframeField } from './parse-input.ts'
import type { TimelineTrack } from './timeline-records.ts'

const LINEAR = { type: 'LINEAR' } as const
/**
 * Places the values one second apart, starting at 0, with linear easing between them.
 */
const track = (field: KeyframeField, ...values: number[]): TimelineTrack => ({
  id: '',
  label: '',
  field,
  keyframes: values.map((value, i) => ({
    id: `${i}`,
    timeUs: i * 1_000_000,
    value: { type: 'FLOAT', value },
    easing: LINEAR,
  })),
})
/**
 * Stands in for the layer's static value. Movement never asks for it, because its neutral value is
 * used instead.
 */
const half = (): KeyframeValue => ({ type: 'FLOAT', value: 0.5 })

/** Creates the clips of a style and reads them back from their records. */
function clipsOf(key: string, startUs: number): LayerAnimations['clips'] {
  const runs = compileStylePresets(builtinStylePresets(ANIMATION_STYLES.find((one) => one.key === key)!))
  return runs.flatMap(({ output, durationUs, easing }) =>
    output.tracks.flatMap((one) => {
      const stored = clipTrackToRecords(one, durationUs, easing)
      // A track that can't be read gives null, which becomes an empty list and so disappears in
      // `flatMap`.
      return readFieldClip({ startUs, durationUs, easing }, stored.track, stored.keyframes) ?? []
    }),
  )
}

test('a style moves a layer to its own position', () => {
  const motion = { tracks: [], clips: clipsOf('slideIn', 1_000_000) }
  const at = (timeUs: number) => {
    const fields = animatedValuesAt(motion, timeUs, half)
    return [toTransformChange(fields).y, fields.get('OPACITY')!.value.value]
  }
  // The clip starts at one second, yet its first values, 40 lower and fully transparent, already
  // apply at 0. Once it has settled, the layer is at its own place with its static opacity of 0.5.
  expect([0, 1_500_000].map(at)).toEqual([
    [40, 0],
    [0, 0.5],
  ])
  const [y, opacity] = at(1_100_000) as [number, number]
  expect(y > 0 && y < 40 && opacity > 0 && opacity < 0.5).toBe(true)
})

test("adds a clip's movement to that of a track for one direction", () => {
  const motion = {
    tracks: [track(parseKeyframeField('TRANSLATION_Y'), 0, 100)],
    clips: clipsOf('slideIn', 0),
  }
  expect(toTransformChange(animatedValuesAt(motion, 0, half))).toMatchObject({ x: 0, y: 40, scaleX: 1 })
  // The track has reached 100 and the clip has settled at 0, so only the track's movement is left.
  // At time 0 it was the other way round, with 0 + 40.
  expect(toTransformChange(animatedValuesAt(motion, 1_000_000, half)).y).toBe(100)
})

test('limits values to the field’s range, and ignores removed paints', () => {
  const fill: KeyframeField = { type: 'INDEXED_ITEM', collection: 'fills', index: 3 }
  const tracks = [
    track(parseKeyframeField('OPACITY'), 7),
    track(parseKeyframeField('POLYGON_COUNT'), 4.6),
    track(fill, 1),
  ]
  // Comparing by identity works because the field object of the track is handed on as it is. Null
  // makes `animatedValuesAt` skip the paint, so it is missing from the result.
  const fields = animatedValuesAt({ tracks, clips: [] }, 0, (field) => (field === fill ? null : half()))
  // The map keeps the order in which the tracks were given, so the entries can be compared as a
  // list.
  expect([...fields].map(([key, { value }]) => [key, value.value])).toEqual([
    ['OPACITY', 1],
    ['POLYGON_COUNT', 5],
  ])
})
