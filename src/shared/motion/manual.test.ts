/*
 * Checks the path of manual keyframes between stored records, the interface that callers write to,
 * and the commands that change a layer. `track` builds records with `locationOf` and `dataOf` and
 * reads them back with `trackOf`, so the tests for commands start from tracks in the form that is
 * read from a file. Input goes through `keyframesFrom` or `trackSetFrom` first, and
 * `trackCommands` or `trackSetCommands` compare the outcome with the layer's present tracks.
 * Finding the timeline's root and limiting timeline settings are tested separately.
 */
import { expect, test } from 'vitest'
import type { NodeChange } from '../schema/index.ts'
import { fieldKey, KEYFRAME_FIELDS, type KeyframeField } from './fields.ts'
import { fieldFrom } from './input.ts'
import {
  interfaceTrackSet,
  keyframesFrom,
  type TrackLayer,
  timelineChange,
  trackCommands,
  trackSetCommands,
  trackSetFrom,
} from './manual.ts'
import { dataOf, fieldOf, frameRateOf, locationOf, timelineOf, trackOf, valueOf } from './records.ts'
import { animatable, type Placed, timelineRootOf } from './root.ts'

const none = () => null
const item = (collection: string, index: number, more = {}) =>
  ({ type: 'INDEXED_ITEM', collection, index, ...more }) as KeyframeField

/** Creates a track with a keyframe every second. */
function track(field: KeyframeField, ...values: number[]) {
  const record = { guid: { sessionID: 1, localID: 1 }, keyframeBindingLocation: locationOf(field) }
  // The keyframes get the ids 2:0, 2:1 and so on, which the tests below use to address them.
  // Tracks made by separate calls share these ids.
  const keyframes = values.map(
    (value, i): NodeChange => ({
      guid: { sessionID: 2, localID: i },
      keyframeTimeUs: BigInt(i * 1_000_000),
      keyframeValue: dataOf(field, { type: 'FLOAT', value }),
    }),
  )
  // Reversed, so that the records don't arrive in order of time.
  return trackOf(record, keyframes.reverse())!
}
const layer = (type: string, ...tracks: ReturnType<typeof track>[]): TrackLayer => ({
  node: '1:9',
  kind: { type },
  tracks,
})
const names = (commands: { name: string }[]) => commands.map(({ name }) => name.replace('MOTION_', ''))

test('reads fields and values as they were written', () => {
  // Takes the names from the table itself, so a field added there is covered as well.
  const fields = [
    ...Object.keys(KEYFRAME_FIELDS).map((name) => fieldFrom(name)),
    item('fills', 2),
    item('strokes', 0, { opacity: true }),
    item('effects', 1, { field: 'RADIUS' }),
  ]
  for (const field of fields) expect(fieldOf(locationOf(field))).toEqual(field)
  const [opacity, rotation] = [fieldFrom('OPACITY'), fieldFrom('ROTATION')]
  // Opacity is stored as a percentage, so 0.4 becomes 40.
  expect(dataOf(opacity, { type: 'FLOAT', value: 0.4 }).value?.floatValue).toBeCloseTo(40)
  const turned = dataOf(rotation, { type: 'FLOAT', value: 90 }).value!.floatValue!
  // Rotation is stored in radians with the opposite sign.
  expect(turned).toBeCloseTo(-Math.PI / 2)
  // Rounding to a 32-bit float loses digits, but reading must still give exactly 90 degrees.
  expect(valueOf(rotation, { value: { floatValue: Math.fround(turned) } })?.value).toBe(90)
  // A paint's value is not a plain number, so a number stored for it is refused.
  expect(valueOf(item('fills', 0), { value: { floatValue: 1 } })).toBeNull()
})

test('a layer is animated on the timeline of its top-level frame', () => {
  const nodes: Record<string, Placed> = {
    doc: { type: 'DOCUMENT' },
    page: { type: 'CANVAS', parent: 'doc' },
    section: { type: 'SECTION', parent: 'page' },
    frame: { type: 'FRAME', parent: 'section' },
    group: { type: 'GROUP', parent: 'frame' },
    box: { type: 'ROUNDED_RECTANGLE', parent: 'group' },
    ring: { type: 'FRAME', parent: 'ring' },
  }
  const read = (id: string) => nodes[id] ?? null
  const roots = Object.keys(nodes).map((id) => timelineRootOf(read, id))
  // The document, page and section lie above any top-level frame and have no timeline. The ring is
  // its own parent: the search has to end with null instead of running forever.
  expect(roots).toEqual([null, null, null, 'frame', 'frame', 'frame', null])
  expect(animatable(read, 'box')).toBe('frame')
  expect(() => animatable(read, 'frame')).toThrow('Do not animate top-level frames')
  expect(() => animatable(read, 'lost')).toThrow('No layer lost in this file')
})

test('changes a track with as few commands as possible', () => {
  const opacity = fieldFrom('OPACITY')
  const three = track(opacity, 0, 0.5, 1)
  const from = (...keys: object[]) => keyframesFrom(none, opacity, keys, 'track')
  // Each entry stands for one case: 2:0 gets a new value, x matches no keyframe and is added, and
  // 2:2 is changed in time, value and easing. Since 2:1 isn't mentioned, it is deleted.
  const wanted = from(
    { id: '2:0', timelinePosition: 0, value: 1 },
    { id: 'x', timelinePosition: 3, value: 0.2 },
    { id: '2:2', timelinePosition: 2.5, value: 0, easing: 'LINEAR' },
  )
  const commands = trackCommands(layer('FRAME', three), opacity, wanted)
  expect(names(commands)).toEqual(['DELETE_KEYFRAMES', 'SET_KEYFRAMES', 'ADD_KEYFRAME'])
  expect(commands[0]!.args).toEqual({ ids: ['2:1'] })
  // Positions are given in seconds and become microseconds, so 2.5 turns into 2,500,000. The first
  // edit has no easing because none was given.
  expect(commands[1]!.args.edits).toEqual([
    { id: '2:0', timeUs: 0, value: { type: 'FLOAT', value: 1 } },
    { id: '2:2', timeUs: 2_500_000, value: { type: 'FLOAT', value: 0 }, easing: { type: 'LINEAR' } },
  ])
  // With the last argument set, keyframes that aren't mentioned are kept. An empty list then
  // changes nothing, while without it the whole track is deleted.
  expect(names(trackCommands(layer('FRAME', three), opacity, wanted, true))).not.toContain('DELETE_KEYFRAMES')
  expect(names(trackCommands(layer('FRAME', three), opacity, []))).toEqual(['DELETE_TRACKS'])
  expect(trackCommands(layer('FRAME', three), opacity, [], true)).toEqual([])
  expect(() => from({ timelinePosition: -1 })).toThrow(
    'track.keyframes[0].timelinePosition: seconds, 0 or more',
  )
})

test('a set of tracks replaces all tracks that it can express', () => {
  const tracks = [
    track(fieldFrom('OPACITY'), 1),
    track(fieldFrom('SCALE_X'), 1),
    track(item('fills', 0, { opacity: true }), 1),
  ]
  const read = trackSetFrom(none, interfaceTrackSet(tracks))
  // The opacity of a paint has no place in the set and is dropped here. Writing the set back must
  // therefore leave that track alone, not delete it.
  expect(read.map(({ field }) => fieldKey(field))).toEqual(['OPACITY', 'SCALE_X'])
  expect(names(trackSetCommands(layer('FRAME', ...tracks), read))).toEqual(['SET_KEYFRAMES', 'SET_KEYFRAMES'])

  // the separate track is deleted, so a combined one can be added
  const combined = trackSetFrom(none, {
    OPACITY: null,
    SCALE_XY: { keyframes: [{ timelinePosition: 0, value: { x: 1, y: 1 } }] },
  })
  const commands = trackSetCommands(layer('FRAME', ...tracks), combined)
  // Deleting comes first, because a track for both directions is refused as long as one for a
  // single direction exists.
  expect(names(commands)).toEqual(['DELETE_TRACKS', 'ADD_KEYFRAME'])
  // OPACITY is given as null and SCALE_X is not mentioned, and both lead to deletion.
  expect((commands[0]!.args.fields as KeyframeField[]).map(fieldKey)).toEqual(['OPACITY', 'SCALE_X'])
  expect(() => trackCommands(layer('FRAME', ...tracks), fieldFrom('SCALE_XY'), [])).toThrow(
    'has a SCALE_X track',
  )
  expect(() => trackCommands(layer('BOOLEAN_OPERATION'), fieldFrom('WIDTH'), [])).toThrow(
    'on a boolean group',
  )
  // An array is an object to `typeof` too, but must be refused.
  expect(() => trackSetFrom(none, [])).toThrow('manualKeyframeTracks: an object')
  expect(() => trackSetFrom(none, { effects: { 0: { RADIUS: {} } } })).toThrow(
    'manualKeyframeTracks.effects[0].RADIUS.keyframes: an array',
  )
})

test('limits the values of timelines', () => {
  expect(timelineOf({})).toEqual({
    durationUs: 5_000_000,
    playback: 'LOOP',
    snappingFps: 60,
    quantized: false,
  })
  // 600 seconds and 1000 fps are still accepted, while 600.001 seconds fails below. Playback is
  // absent from the result because it wasn't given.
  expect(timelineChange({ duration: 600, fps: 1000 })).toEqual({ durationUs: 600_000_000, snappingFps: 1000 })
  for (const wrong of [
    { duration: 600.001 },
    { duration: 0 },
    { duration: Number.NaN },
    { fps: 0.5 },
    { playback: 'loop' },
  ])
    expect(() => timelineChange(wrong)).toThrow()
  // 29.97 and 23.976 are shortened forms of 30000/1001 and 24000/1001 and are turned into these
  // exact fractions. Other broken rates are written in thousandths and not reduced, so 12.5 gives
  // 12500/1000.
  expect([60, 29.97, 23.976, 12.5].map(frameRateOf).map((r) => [r.numerator, r.denominator])).toEqual([
    [60, 1],
    [30000, 1001],
    [24000, 1001],
    [12500, 1000],
  ])
})
