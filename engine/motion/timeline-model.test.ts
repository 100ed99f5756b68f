/*
 * Checks which rows, durations, playback settings and sounds a design's timeline reports. Small
 * documents are built from layer records and read back through `timelineModelOf` or the engine's
 * `motionTimeline`. The first test only reads a shared document. The others build their own
 * engines, because they run commands that change the document, and their later expectations depend
 * on the earlier commands having run in order.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { timelineModelOf } from './timeline-model.ts'

/**
 * Times run backwards through `values`: the first value gets the latest time. With 100 and 50, 100
 * is stored at 2000 µs and 50 at 1000 µs, so a reader that kept the stored order would return them
 * unsorted.
 */
const track = (id: string, parent: string, field: string, ...values: number[]) => [
  layer(id, parent, '!', {
    type: 'KEYFRAME_TRACK',
    keyframeBindingLocation: { topLevelField: 'NODE_FIELD', parameterFieldValue: field },
  }),
  ...values.map((value, i) =>
    layer(`${id}${i}`, id, '!', {
      type: 'KEYFRAME',
      keyframeTimeUs: (values.length - i) * 1000,
      keyframeValue: { valueType: 'FLOAT', value: { floatValue: value } },
    }),
  ),
]
const DURATION = { entries: [{ id: '9:9', data: { durationUs: 2_000_000, playbackStyle: 'ONCE' } }] }

/**
 * The card has no `timelineDefinitions`, so its model shows the default duration and playback.
 * Only 1:3 uses auto layout, which lets one document cover both orders of children.
 */
const { it } = testEngine(
  documentOf(
    layer('1:1', '0:1', '!', {
      type: 'FRAME',
      name: 'Card',
      audioFills: [{ id: '7:1', mediaHash: 'song', trackId: '7:2', durationUs: 5000 }],
    }),
    layer('1:2', '1:1', '!'),
    ...track('2:1', '1:2', 'OPACITY', 100, 50),
    layer('1:3', '1:1', '"', { type: 'FRAME', stackMode: 'HORIZONTAL' }),
    layer('1:4', '1:3', '!', {
      type: 'INSTANCE',
      symbolData: { symbolID: '3:1' },
      timelineAssignments: { entries: [{ value: { offsetUs: 300 } }] },
    }),
    layer('1:5', '1:3', '"', {
      type: 'ROUNDED_RECTANGLE',
    }),
    layer('5:1', '1:5', '!', {
      type: 'ANIMATION_PRESET_INSTANCE',
      backingAnimationPresetId: { assetRef: { key: 'position' } },
      timelineOffset: 1000,
    }),
    layer('3:1', '0:1', '"', { type: 'SYMBOL', name: 'Badge', timelineDefinitions: DURATION }),
    layer('3:2', '3:1', '!'),
    ...track('4:1', '3:2', 'MOTION_ROTATION', 0),
  ),
)
const modelOf = (id: string) => timelineModelOf(it.doc.node(id)!)

test('the timeline lists the animated layers in the order of the layers panel', () => {
  const model = modelOf('1:5')!
  expect(model).toMatchObject({ root: '1:1', rootName: 'Card', durationUs: 5_000_000, playback: 'LOOP' })
  // The card's children are listed in reverse, so the content of 1:3 comes before 1:2. Inside 1:3
  // the order is kept. 1:3 isn't animated and gets no row, but it still adds a level of depth to
  // its children.
  expect(model.layers.map(({ node, depth }) => [node, depth])).toEqual([
    ['1:4', 1],
    ['1:5', 1],
    ['1:2', 0],
  ])
  const [badge, slid, faded] = model.layers
  expect(slid!.clips).toMatchObject([{ preset: 'position', startUs: 1000, durationUs: 500_000 }])
  // The offset comes from the instance's own assignment, the duration from the timeline of
  // component 3:1. The instance has no name in the fixture and shows the component's.
  expect(badge).toMatchObject({ name: 'Badge', instance: { offsetUs: 300, durationUs: 2_000_000 } })
  expect(faded!.tracks[0]!.keyframes.map(({ timeUs, value }) => [timeUs, value.value])).toEqual([
    [1000, 0.5],
    [2000, 1],
  ])
  expect(model.audio).toMatchObject([{ id: '7:1', trackId: '7:2', durationUs: 5000, volume: 1 }])
  // A component at the top level is its own root. It reports the id of its stored timeline, while
  // a design without one reports its own layer id.
  expect(modelOf('3:1')).toMatchObject({ root: '3:1', timelineId: '9:9', playback: 'ONCE', audio: [] })
  expect(modelOf('0:1')).toBeNull()
})

test('two tracks of one field, created by two users at the same time, are merged', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME' }),
      layer('1:2', '1:1', '!'),
      ...track('2:1', '1:2', 'OPACITY', 100, 50),
      ...track('3:1', '1:2', 'OPACITY', 10, 20, 30),
    ),
  )
  const keys = () =>
    timelineModelOf(engine.it.doc.node('1:2')!)!.layers[0]!.tracks.map(({ keyframes }) =>
      keyframes.map(({ timeUs, value }) => [timeUs, value.value]),
    )
  // The merged keyframes are sorted by time. Where both tracks have a keyframe at the same time, the first track's is
  // kept.
  const joined = [
    [1000, 0.5],
    [2000, 1],
    [3000, 0.1],
  ]
  // The second track holds 0.3, 0.2 and 0.1 at 1000, 2000 and 3000 µs. Only its last keyframe has
  // a time that the first track lacks.
  expect(keys()).toEqual([joined])
  const stored = () => engine.it.doc.node('1:2')!.motion.length
  // Reading merges the tracks in the model only; the document still holds both.
  expect(stored()).toBe(2)
  const added = { nodes: ['1:2'], field: 'OPACITY', timeUs: 5000, value: 0.2 }
  expect(engine.runMotionCommand('MOTION_ADD_KEYFRAME', added)).toBe(0)
  // Adding a keyframe also merges the stored tracks into one, without losing any keyframe that the
  // model showed before.
  expect([stored(), keys()]).toEqual([1, [[...joined, [5000, 0.2]]]])
})

test('a top-level instance uses its component’s timeline until it gets its own', () => {
  const data = { ...DURATION.entries[0]!.data, keyframeSnappingFps: { numerator: 25, denominator: 1 } }
  const engine = testEngine(
    documentOf(
      layer('3:1', '0:1', '!', {
        type: 'SYMBOL',
        timelineDefinitions: { entries: [{ id: '9:9', data }] },
        audioFills: [{ id: '7:1', mediaHash: 'gong', trackId: '7:2', durationUs: 5000 }],
        audioTracks: [{ id: '7:2' }],
      }),
      layer('3:2', '3:1', '!'),
      ...track('4:1', '3:2', 'MOTION_ROTATION', 0),
      layer('1:1', '0:1', '"', {
        type: 'INSTANCE',
        symbolData: { symbolID: { sessionID: 3, localID: 1 } },
      }),
    ),
  )
  const made = { durationUs: 2_000_000, playback: 'ONCE', snappingFps: 25, audio: [{ mediaHash: 'gong' }] }
  const model = () => engine.motionTimeline('1:1')!
  // The rotation track belongs to a layer of the component, so the instance gets a single row for
  // itself and none for the layer inside.
  expect(model()).toMatchObject({ ...made, layers: [{ node: '1:1', instance: { durationUs: 2_000_000 } }] })
  const set = (root: string, change: object) =>
    expect(engine.runMotionCommand('MOTION_SET_TIMELINE', { root, ...change })).toBe(0)
  set('3:1', { durationUs: 3_000_000 })
  expect(model().durationUs).toBe(3_000_000)
  // The first change to the instance's timeline gives it its own copy. It keeps the 3 seconds and
  // the snapping rate that it showed until then, so the component's later change to 4 seconds
  // doesn't reach it.
  set('1:1', { playback: 'LOOP' })
  set('3:1', { durationUs: 4_000_000 })
  expect(model()).toMatchObject({ ...made, durationUs: 3_000_000, playback: 'LOOP' })
  expect(engine.runMotionCommand('MOTION_REMOVE_AUDIO', { root: '1:1', ids: ['7:1'] })).toBe(0)
  // An empty list of sounds still counts as the instance's own, because `audioOwnerOf` falls back
  // to the component only if `audioFills` is missing.
  expect([model().audio, engine.motionTimeline('3:1')!.audio.length]).toEqual([[], 1])
  expect(engine.runMotionCommand('MOTION_SET_INSTANCE_OFFSET', { node: '1:1', offsetUs: 500 })).toBe(0)
  // The row's duration is that of the component's animation, 4 seconds, and not the 3 seconds of
  // the instance's own timeline.
  expect(model().layers[0]!.instance).toEqual({ offsetUs: 500, durationUs: 4_000_000 })
})

test('a component keeps its timeline in a set of variants, until the set gets another', () => {
  const engine = testEngine(
    documentOf(
      layer('3:1', '0:1', '!', { type: 'SYMBOL', name: 'Badge', timelineDefinitions: DURATION }),
      layer('3:2', '3:1', '!'),
      ...track('4:1', '3:2', 'MOTION_ROTATION', 0),
      layer('1:1', '0:1', '"', {
        type: 'INSTANCE',
        symbolData: { symbolID: { sessionID: 3, localID: 1 } },
      }),
    ),
  )
  engine.setSelection(['3:1'])
  expect(engine.command('COMBINE_AS_VARIANTS', {})).toBe(0)
  // Once combined, the component is no longer at the top level, so its timeline's root is the new
  // set.
  const set = engine.motionTimeline('3:1')!.root
  const lengths = () => [set, '1:1'].map((id) => engine.motionTimeline(id)!.durationUs)
  // The set has no timeline yet and plays that of its first variant with one. The instance finds
  // the same timeline through its component.
  expect([set === '3:1', lengths()]).toEqual([false, [2_000_000, 2_000_000]])
  expect(engine.runMotionCommand('MOTION_SET_TIMELINE', { root: set, durationUs: 3_000_000 })).toBe(0)
  // The set's own timeline now takes precedence over the variant's, also for the instance. Its
  // playback was carried over from the variant, since the command changed only the duration.
  expect([lengths(), engine.motionTimeline(set)!.playback]).toEqual([[3_000_000, 3_000_000], 'ONCE'])
})
