/*
 * Builds a looping two-second logo animation as a node tree. Each animated layer is followed by
 * its tracks, and each track by its keyframes, linked through parent ids. The logo frame defines
 * the timeline, and the tracks name it by id. A module-wide counter numbers tracks and keyframes,
 * so their ids depend on the order in which the layers are created.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
  sortKeyAt,
  translateTo,
} from './node-builders.ts'

/** An animated logo: three bars rise one after another, and a dot lands on them. */

const LOGO = '1:1'
/**
 * Must be the same in the frame's timeline definition and in the tracks, since this id is their
 * one link to the timeline.
 */
const TIMELINE = '9:1'

interface Keyframe {
  /** Time since the start of the animation, in ms. */
  time: number
  /**
   * The unit depends on the field: a shift from the layer's resting place for
   * MOTION_TRANSLATION_Y, a percentage from 0 to 100 for OPACITY.
   */
  value: number
  easingType?: string
}

/**
 * Shared by tracks and keyframes. It starts at 100 to stay clear of the layers "1:1" to "1:5", and
 * it must be declared before the document constant, which uses it while the module loads.
 */
let nextTrack = 100

/**
 * Animates one field of a layer. Returns a track, which is a child of the layer, and its keyframes, which are children
 * of the track.
 */
function createFieldTrack(
  layerId: string,
  field: string,
  childIndex: number,
  keyframes: readonly Keyframe[],
): EngineNodeChange[] {
  // The new ids take the first part of the layer's id. For the first bar, the movement track
  // becomes "1:100" with keyframes "1:101" and "1:102", and the opacity track becomes "1:103".
  const session = layerId.split(':')[0]
  const id = `${session}:${nextTrack++}`
  return [
    createNode({
      guid: id,
      type: 'KEYFRAME_TRACK',
      name: field,
      parentIndex: { guid: layerId, position: sortKeyAt(childIndex) },
      timelineDefId: TIMELINE,
      keyframeBindingLocation: { topLevelField: 'NODE_FIELD', parameterFieldValue: field },
    }),
    ...keyframes.map(({ time, value, easingType = 'OUT_CUBIC' }, k) =>
      createNode({
        guid: `${session}:${nextTrack++}`,
        type: 'KEYFRAME',
        name: 'Keyframe',
        parentIndex: { guid: id, position: sortKeyAt(k) },
        keyframeTimeUs: time * 1000,
        keyframeValue: { value: { floatValue: value }, valueType: 'FLOAT' },
        easingData: { easingType },
      }),
    ),
  ]
}

/**
 * The y position is 240 minus the height, so the bars share a base line at 240 whatever their
 * height. Each starts 200 ms after the one before: the third has index 2, gets the id "1:4",
 * begins at 400 ms, is opaque at 700 ms and comes to rest at 1000 ms.
 */
function createAnimatedBar(barIndex: number, height: number, rgb: number): EngineNodeChange[] {
  const guid = `1:${barIndex + 2}`
  const start = 200 * barIndex
  return [
    createNode({
      guid,
      type: 'ROUNDED_RECTANGLE',
      name: `Bar ${barIndex + 1}`,
      parentIndex: { guid: LOGO, position: sortKeyAt(barIndex) },
      transform: translateTo(96 + barIndex * 72, 240 - height),
      size: { x: 48, y: height },
      cornerRadius: 24,
      fillPaints: solidFill(rgb),
    }),
    ...createFieldTrack(guid, 'MOTION_TRANSLATION_Y', 0, [
      { time: start, value: 120 },
      { time: start + 600, value: 0, easingType: 'OUT_BACK_CUBIC' },
    ]),
    ...createFieldTrack(guid, 'OPACITY', 1, [
      { time: start, value: 0 },
      { time: start + 300, value: 100 },
    ]),
  ]
}

/**
 * The last keyframe is at 1500 ms, within the duration of 2,000,000 microseconds, so the finished
 * logo stays for half a second before the loop restarts. The dot rests at y 96, which leaves 16
 * between it and the first bar. Its first keyframe shifts it by -160 to y -64, wholly above the
 * frame as it is 48 high.
 */
export const MOTION_LOGO_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0, 0x1e1e1e),
  createInternalPage(),
  createNode({
    guid: LOGO,
    type: 'FRAME',
    name: 'Logo',
    parentIndex: { guid: '0:1', position: '!' },
    transform: translateTo(0, 0),
    size: { x: 384, y: 320 },
    fillPaints: solidFill(0xffffff),
    frameMaskDisabled: false,
    timelineDefinitions: {
      entries: [
        {
          id: TIMELINE,
          data: { durationUs: 2_000_000, defaultTimeline: true, playbackStyle: 'LOOP', autoplay: true },
        },
      ],
    },
  }),
  ...createAnimatedBar(0, 80, 0x9747ff),
  ...createAnimatedBar(1, 112, 0x0d99ff),
  ...createAnimatedBar(2, 144, 0x14ae5c),
  createNode({
    guid: '1:5',
    type: 'ELLIPSE',
    name: 'Dot',
    parentIndex: { guid: LOGO, position: sortKeyAt(3) },
    transform: translateTo(96, 96),
    size: { x: 48, y: 48 },
    fillPaints: solidFill(0xff7262),
  }),
  ...createFieldTrack('1:5', 'MOTION_TRANSLATION_Y', 0, [
    { time: 800, value: -160 },
    { time: 1500, value: 0, easingType: 'SPRING_PRESET_TWO' },
  ]),
])
