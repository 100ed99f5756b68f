/*
 * Checks how animation tracks are read from document records and how wanted tracks become a list
 * of commands. The helpers build tracks through the same conversion functions that are tested, so
 * an error there can show up in several tests. Keyframe ids follow from the order of the values
 * given to the helper, and the expected commands refer to them. The remaining tests cover the
 * search for a layer's timeline and the limits and defaults of timeline settings.
 */
import { expect, test } from 'vitest'
import type { NodeChange } from '../schema/index.ts'
import { KEYFRAME_FIELDS, type KeyframeField, keyframeFieldKey } from './keyframe-fields.ts'
import { parseKeyframeField } from './parse-input.ts'
import { type LayerWithParent, requireTimelineFrameId, timelineFrameIdOf } from './timeline-frame.ts'
import {
  frameRateToFraction,
  keyframeFieldToLocation,
  keyframeValueToData,
  readKeyframeField,
  readKeyframeValue,
  readTimeline,
  readTrack,
} from './timeline-records.ts'
import {
  type AnimatedLayer,
  createReplaceTracksCommands,
  createTrackCommands,
  parseKeyframes,
  parseTimelineChange,
  parseTracks,
  tracksToPlugin,
} from './track-commands.ts'

const none = () => null
const item = (collection: string, index: number, more = {}) =>
  ({ type: 'INDEXED_ITEM', collection, index, ...more }) as KeyframeField

/** Creates a track with a keyframe every second. */
function track(field: KeyframeField, ...values: number[]) {
  const record = {
    guid: { sessionID: 1, localID: 1 },
    keyframeBindingLocation: keyframeFieldToLocation(field),
  }
  const keyframes = values.map(
    (value, i): NodeChange => ({
      guid: { sessionID: 2, localID: i },
      keyframeTimeUs: BigInt(i * 1_000_000),
      keyframeValue: keyframeValueToData(field, { type: 'FLOAT', value }),
    }),
  )
  // The records are passed in reverse order, so the tests also depend on `readTrack` sorting them
  // by time.
  return readTrack(record, keyframes.reverse())!
}
const layer = (type: string, ...tracks: ReturnType<typeof track>[]): AnimatedLayer => ({
  node: '1:9',
  kind: { type },
  tracks,
})
const names = (commands: { name: string }[]) => commands.map(({ name }) => name.replace('MOTION_', ''))

test('reads fields and values as they were written', () => {
  const fields = [
    ...Object.keys(KEYFRAME_FIELDS).map((name) => parseKeyframeField(name)),
    item('fills', 2),
    item('strokes', 0, { opacity: true }),
    item('effects', 1, { field: 'RADIUS' }),
  ]
  // Writes each field to its stored location and reads it back. A new entry in `KEYFRAME_FIELDS`
  // is covered without changing this test.
  for (const field of fields) expect(readKeyframeField(keyframeFieldToLocation(field))).toEqual(field)
  const [opacity, rotation] = [parseKeyframeField('OPACITY'), parseKeyframeField('ROTATION')]
  expect(keyframeValueToData(opacity, { type: 'FLOAT', value: 0.4 }).value?.floatValue).toBeCloseTo(40)
  // Rotation is stored in radians with the opposite sign, so 90 degrees becomes about -1.5708.
  const turned = keyframeValueToData(rotation, { type: 'FLOAT', value: 90 }).value!.floatValue!
  expect(turned).toBeCloseTo(-Math.PI / 2)
  // `Math.fround` imitates the 32-bit number in a document. The exact `toBe(90)` passes only
  // because reading rounds the angle to five decimals.
  expect(readKeyframeValue(rotation, { value: { floatValue: Math.fround(turned) } })?.value).toBe(90)
  // A fill without `opacity` expects a color, so a number is rejected instead of converted.
  expect(readKeyframeValue(item('fills', 0), { value: { floatValue: 1 } })).toBeNull()
})

test('a layer is animated on the timeline of its top-level frame', () => {
  // `ring` is its own parent. The search for it ends only at the depth limit and then returns
  // null.
  const nodes: Record<string, LayerWithParent> = {
    doc: { type: 'DOCUMENT' },
    page: { type: 'CANVAS', parent: 'doc' },
    section: { type: 'SECTION', parent: 'page' },
    frame: { type: 'FRAME', parent: 'section' },
    group: { type: 'GROUP', parent: 'frame' },
    box: { type: 'ROUNDED_RECTANGLE', parent: 'group' },
    ring: { type: 'FRAME', parent: 'ring' },
  }
  const read = (id: string) => nodes[id] ?? null
  const roots = Object.keys(nodes).map((id) => timelineFrameIdOf(read, id))
  // The results are in the order of the keys above. `box` and `group` climb to `frame`, which is
  // top-level although it lies in a section.
  expect(roots).toEqual([null, null, null, 'frame', 'frame', 'frame', null])
  expect(requireTimelineFrameId(read, 'box')).toBe('frame')
  expect(() => requireTimelineFrameId(read, 'frame')).toThrow('Do not animate top-level frames')
  expect(() => requireTimelineFrameId(read, 'lost')).toThrow('No layer lost in this file')
})

test('changes a track with as few commands as possible', () => {
  const opacity = parseKeyframeField('OPACITY')
  const three = track(opacity, 0, 0.5, 1)
  const from = (...keys: object[]) => parseKeyframes(none, opacity, keys, 'track')
  // The existing keyframes are `2:0`, `2:1` and `2:2` at 0, 1 and 2 seconds. This list changes the
  // first, moves the last to 2.5 seconds, leaves out `2:1` and adds one with the unknown id `x`.
  const wanted = from(
    { id: '2:0', timelinePosition: 0, value: 1 },
    { id: 'x', timelinePosition: 3, value: 0.2 },
    { id: '2:2', timelinePosition: 2.5, value: 0, easing: 'LINEAR' },
  )
  const commands = createTrackCommands(layer('FRAME', three), opacity, wanted)
  expect(names(commands)).toEqual(['DELETE_KEYFRAMES', 'SET_KEYFRAMES', 'ADD_KEYFRAME'])
  expect(commands[0]!.args).toEqual({ ids: ['2:1'] })
  // Both changes share one command. `2:0` has no `easing` in its edit because none was given.
  expect(commands[1]!.args.edits).toEqual([
    { id: '2:0', timeUs: 0, value: { type: 'FLOAT', value: 1 } },
    { id: '2:2', timeUs: 2_500_000, value: { type: 'FLOAT', value: 0 }, easing: { type: 'LINEAR' } },
  ])
  // With `true` as the last argument, keyframes missing from the list are kept. An empty list then
  // changes nothing, whereas without it the whole track is deleted.
  expect(names(createTrackCommands(layer('FRAME', three), opacity, wanted, true))).not.toContain(
    'DELETE_KEYFRAMES',
  )
  expect(names(createTrackCommands(layer('FRAME', three), opacity, []))).toEqual(['DELETE_TRACKS'])
  expect(createTrackCommands(layer('FRAME', three), opacity, [], true)).toEqual([])
  expect(() => from({ timelinePosition: -1 })).toThrow(
    'track.keyframes[0].timelinePosition: seconds, 0 or more',
  )
})

test('a set of tracks replaces all tracks that it can express', () => {
  const tracks = [
    track(parseKeyframeField('OPACITY'), 1),
    track(parseKeyframeField('SCALE_X'), 1),
    track(item('fills', 0, { opacity: true }), 1),
  ]
  // The opacity track of the fill is lost in the conversion to the plugin form and back. The
  // replacement must therefore leave it alone, and no command below deletes it.
  const read = parseTracks(none, tracksToPlugin(tracks))
  expect(read.map(({ field }) => keyframeFieldKey(field))).toEqual(['OPACITY', 'SCALE_X'])
  expect(names(createReplaceTracksCommands(layer('FRAME', ...tracks), read))).toEqual([
    'SET_KEYFRAMES',
    'SET_KEYFRAMES',
  ])

  // the separate track is deleted, so a combined one can be added
  const combined = parseTracks(none, {
    OPACITY: null,
    SCALE_XY: { keyframes: [{ timelinePosition: 0, value: { x: 1, y: 1 } }] },
  })
  const commands = createReplaceTracksCommands(layer('FRAME', ...tracks), combined)
  expect(names(commands)).toEqual(['DELETE_TRACKS', 'ADD_KEYFRAME'])
  expect((commands[0]!.args.fields as KeyframeField[]).map(keyframeFieldKey)).toEqual(['OPACITY', 'SCALE_X'])
  // Called for a single field, the function doesn't remove the conflicting `SCALE_X` track as the
  // replacement above does, but throws, even for an empty list.
  expect(() => createTrackCommands(layer('FRAME', ...tracks), parseKeyframeField('SCALE_XY'), [])).toThrow(
    'has a SCALE_X track',
  )
  // The size of a boolean group depends on its content, so its width can't be animated.
  expect(() => createTrackCommands(layer('BOOLEAN_OPERATION'), parseKeyframeField('WIDTH'), [])).toThrow(
    'on a boolean group',
  )
  expect(() => parseTracks(none, [])).toThrow('manualKeyframeTracks: an object')
  expect(() => parseTracks(none, { effects: { 0: { RADIUS: {} } } })).toThrow(
    'manualKeyframeTracks.effects[0].RADIUS.keyframes: an array',
  )
})

test('limits the values of timelines', () => {
  expect(readTimeline({})).toEqual({
    durationUs: 5_000_000,
    playback: 'LOOP',
    snappingFps: 60,
    quantized: false,
  })
  // 600 seconds is exactly `MAX_DURATION_US` and still accepted. The first wrong value below
  // exceeds it by a millisecond.
  expect(parseTimelineChange({ duration: 600, fps: 1000 })).toEqual({
    durationUs: 600_000_000,
    snappingFps: 1000,
  })
  for (const wrong of [
    { duration: 600.001 },
    { duration: 0 },
    { duration: Number.NaN },
    { fps: 0.5 },
    { playback: 'loop' },
  ])
    expect(() => parseTimelineChange(wrong)).toThrow()
  // 29.97 is within 0.005 of 30000 / 1001 and becomes that fraction. 12.5 rounds to 13, but 13000
  // / 1001 is about 12.99, too far away, so it falls back to thousandths.
  expect([60, 29.97, 23.976, 12.5].map(frameRateToFraction).map((r) => [r.numerator, r.denominator])).toEqual(
    [
      [60, 1],
      [30000, 1001],
      [24000, 1001],
      [12500, 1000],
    ],
  )
})
