/*
 * Tests how a panel field turns edits into keyframes or plain property writes, and how the
 * keyframe states of several layers combine. `scene` builds one layer inside a group and a fake
 * editor whose engine keeps its keyframes in arrays; the layer's `opacity` serves as the plain
 * value that the field reads and writes, whatever the axis. The tests drive the field through
 * `onChange` and `onStep`, then look at `keys` or at the layer itself.
 */
import { expect, test } from 'vitest'
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { KeyframeValue } from '../../../../shared/motion/fields.ts'
import type { EditorController } from '../../controller/controller.ts'
import { motionPerLayer } from './edit.ts'
import { combinedState } from './states.ts'

interface Key {
  id: string
  timeUs: number
  value: KeyframeValue
}
/**
 * Builds a rotation matrix without any translation. `at(90)` gives about m01 = -1 and m10 = 1,
 * with m00 and m11 close to 0 but not exactly 0.
 */
const at = (degrees: number) => {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)]
  return { m00: cos, m01: -sin, m02: 0, m10: sin, m11: cos, m12: 0 }
}

/** A layer inside a group, and a timeline that keeps keyframes as an engine would. */
function scene({ autoKeyframe = false, timeUs = 1_000_000, tracked = false, turned = 0 } = {}) {
  // `setProps` changes this object in place, so a test can read the result of a plain edit from
  // `layer.opacity`.
  const layer = {
    guid: '1:2',
    type: 'FRAME',
    parentIndex: { guid: '1:1', position: 'a' },
    transform: at(0),
    opacity: 0,
  } as unknown as NodeRecord
  const group = { guid: '1:1', type: 'GROUP', transform: at(turned) } as unknown as NodeRecord
  const keys: Key[] = []
  // Holds at most one name, because adding a keyframe always overwrites entry 0. The timeline then
  // has a single track that lists all of `keys`.
  const fields: string[] = []
  const ed = {
    ui: { get: () => ({ motion: { timeUs, autoKeyframe, playing: false } }) },
    store: {
      readNode: (ref: string) => [layer, group].find((node) => node.guid === ref) ?? null,
      readNodes: () => [layer],
    },
    finishEdit: () => {},
    cancelEdit: () => {},
    // Runs the write at once, so a test can check the result straight after `onChange` returns.
    edit: (_: string, __: unknown, write: () => void) => write(),
    engine: {
      setProps: (_: unknown, props: object) => Object.assign(layer, props),
      // Reports `track` even while `keys` is still empty, which lets a test start with an animated
      // field that has no keyframe at the playhead.
      motionFieldStates: () => ({
        '1:2': tracked ? { [fields[0] ?? 'TRANSLATION_XY']: { state: 'track' } } : {},
      }),
      motionTimeline: () => ({
        layers: [
          {
            node: '1:2',
            tracks: fields.map((name) => ({ field: { type: 'PROPERTY', name }, keyframes: keys })),
          },
        ],
      }),
      runMotionCommand(name: string, args: Record<string, any>) {
        // A new keyframe starts at zero whatever the layer's value is. Any other command is taken
        // as a list of value edits, and each id in it must exist in `keys`.
        if (name === 'MOTION_ADD_KEYFRAME') {
          fields[0] = args.field.name
          const vector = args.field.name === 'TRANSLATION_XY'
          const value: KeyframeValue = vector
            ? { type: 'VECTOR', value: { x: 0, y: 0 } }
            : { type: 'FLOAT', value: 0 }
          keys.push({ id: `k${keys.length}`, timeUs: args.timeUs, value })
        } else for (const edit of args.edits) keys.find((key) => key.id === edit.id)!.value = edit.value
      },
    },
  } as unknown as EditorController
  const fieldOf = (axis: 'x' | 'rotation') =>
    motionPerLayer(
      ed,
      axis,
      ['1:2'],
      (node) => node.opacity ?? 0,
      (_, opacity) => ({ opacity }),
      axis,
      () => {},
    )
  return { keys, layer, fieldOf }
}
const live = { final: false, source: 'scrub' } as const
const last = { final: true, source: 'scrub' } as const

test('with auto-keyframing a drag moves the keyframe at the playhead, from where it was at first', () => {
  const { keys, fieldOf } = scene({ autoKeyframe: true })
  const field = fieldOf('x')
  // The values are absolute positions of one drag, so the keyframe must end at 10 and not at the
  // sum, 3 + 7 + 10 = 20.
  for (const value of [3, 7]) field.onChange(value, live)
  field.onChange(10, last)
  expect(keys.map(({ timeUs, value }) => [timeUs, value.value])).toEqual([
    [0, { x: 0, y: 0 }],
    [1_000_000, { x: 10, y: 0 }],
  ])
  // With the playhead at 0, the start of the timeline and the playhead are the same time, so one
  // keyframe is enough instead of two.
  const start = scene({ autoKeyframe: true, timeUs: 0 })
  start.fieldOf('x').onStep(1)
  expect(start.keys).toHaveLength(1)
})

test('a group around the layer turns the way its keyframe goes', () => {
  const { keys, fieldOf } = scene({ tracked: true, turned: 90 })
  // The step of (10, 0) is taken back through the group's turn of 90°, which gives (0, -10). The
  // cosine of 90° isn't exactly 0 in floating point, hence `closeTo`.
  fieldOf('x').onStep(10)
  const { x, y } = keys[0]!.value.value as { x: number; y: number }
  expect([x, y]).toEqual([expect.closeTo(0), expect.closeTo(-10)])
})

test('a turn takes the short way, and without a track it is the plain value that changes', () => {
  const { keys, layer, fieldOf } = scene()
  layer.opacity = 170
  // From 170, the angle -170 is the same as 190. Going to 190 is a turn of 20°, while going to
  // -170 would be one of 340°.
  fieldOf('rotation').onChange(-170, last)
  expect(layer.opacity).toBe(190)
  expect(keys).toHaveLength(0)
})

test('one layer without a keyframe at the playhead makes the button offer one', () => {
  const keyframe = { id: 'k', value: { type: 'FLOAT', value: 1 } } as const
  const states = {
    a: { OPACITY: { state: 'keyframe', keyframe } },
    b: { OPACITY: { state: 'track' } },
  } as const
  expect(combinedState(states, ['a', 'b'], 'OPACITY')).toEqual({ state: 'track', keyframes: [keyframe] })
  expect(combinedState(states, ['a'], 'OPACITY').state).toBe('keyframe')
  // Without layers, "every layer has a keyframe" would hold trivially, so the empty list has to
  // give `none`.
  expect(combinedState(states, [], 'OPACITY').state).toBe('none')
})
