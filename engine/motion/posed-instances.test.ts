/*
 * Exercises keyframe animation of layers inside component instances through the engine's public
 * calls. Each test builds a new engine with `scene`, adds keyframes by command, moves the playhead
 * with `show`, and then reads back the values the layers have at that time. Because the playhead
 * and the document are shared state within a test, every expectation depends on the last `show`
 * and on the edits before it. The cases cover overrides per instance, detaching, scaling, and an
 * instance whose own width is animated.
 */
import { expect, test } from 'vitest'
import { generatePresetAnimation } from '../../src/shared/motion/presets.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'

const SECOND = 1_000_000
/**
 * A transform without rotation or scale, so `m02` and `m12` are simply the x and y position in the
 * parent.
 */
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const instance = { type: 'INSTANCE', symbolData: { symbolID: { sessionID: 8, localID: 1 } } }
const [ONE, TWO] = ['1:2', '1:3']
/**
 * Inner layers have no record of their own here; they are addressed by the instance's id followed
 * by the id of the component's layer.
 */
const dot = (holder: string) => `I${holder};8:2`

/** A design with two instances of a badge, whose dot moves 50 to the right within a second. */
function scene() {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }),
      layer('8:1', '0:1', '"', { type: 'SYMBOL', transform: at(900, 0) }),
      layer('8:2', '8:1', '!', { transform: at(10, 0), size: { x: 20, y: 20 } }),
      layer(ONE, '1:1', '!', { ...instance, transform: at(0, 0) }),
      layer(TWO, '1:1', '"', { ...instance, transform: at(200, 0) }),
    ),
  )
  const key = (node: string, field: string, timeUs: number, value: unknown) =>
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: [node], field, timeUs, value, easing: 'LINEAR' })
  const show = (timeUs: number, autoKeyframe = false) =>
    engine.setMotion({ on: true, root: '1:1', timeUs, autoKeyframe })
  // Positions are relative to the instance, which is why both dots can read 35 although the second
  // instance itself sits at x 200.
  const places = () => [ONE, TWO].map((holder) => engine.readNode(dot(holder))!.transform!.m02)
  // The keyframes are on the component's own layer, so both instances play them. Values are
  // offsets from the resting x of 10, not absolute positions.
  key('8:2', 'TRANSLATION_X', 0, 0)
  key('8:2', 'TRANSLATION_X', SECOND, 50)
  return { engine, key, show, places }
}

test('a layer of one instance has keyframes of its own, in place of its component’s', () => {
  const { engine, key, show, places } = scene()
  show(SECOND / 2)
  expect(places()).toEqual([35, 35])
  expect(key(dot(ONE), 'TRANSLATION_X', 0, 0)).toBe(0)
  expect(key(dot(ONE), 'TRANSLATION_X', SECOND, -8)).toBe(0)
  key(dot(ONE), 'OPACITY', 0, 0.5)
  // Halfway, the first dot's own track gives 10 - 4 = 6, replacing the component's offset of 25
  // instead of adding to it. The second dot stays at 10 + 25 = 35.
  expect(places()).toEqual([6, 35])
  expect(engine.readNode(dot(ONE))!.opacity).toBe(0.5)
  expect(engine.readNode(dot(TWO))!.opacity ?? 1).toBe(1)
  // The timeline lists these layers below their instance.
  const model = engine.motionTimeline('1:1')!
  const row = model.layers.find(({ node }) => node === dot(ONE))
  expect([row?.tracks.length, row?.depth]).toEqual([2, 1])
  expect(engine.motionFieldStates([dot(ONE)])[dot(ONE)]).toMatchObject({ TRANSLATION_X: { state: 'track' } })
  // A change by the user sets a keyframe on the inner layer, and a single undo removes it.
  engine.setProps([dot(ONE)], { opacity: 1 })
  expect(engine.readNode(dot(ONE))!.opacity ?? 1).toBe(1)
  show(0)
  expect(engine.readNode(dot(ONE))!.opacity).toBe(0.5)
  engine.undo()
  show(SECOND / 2)
  // The keyframe at time 0 is the only one left after the undo, so its value also holds at half a
  // second.
  expect(engine.readNode(dot(ONE))!.opacity).toBe(0.5)
  // Inside an instance the position itself can't be changed, but keyframes can move the layer.
  expect(engine.setProps([dot(ONE)], { transform: at(90, 0) })).toBe(0)
  // The drop at x 90 becomes an offset of 80 from the resting 10, at the current time and for this
  // instance only.
  expect(places()).toEqual([90, 35])
  engine.setMotion({ on: false })
  expect(places()).toEqual([10, 10])
})

test('layers of a detached instance keep their animation', () => {
  const { engine, key, show } = scene()
  key(dot(ONE), 'TRANSLATION_X', 0, 0)
  key(dot(ONE), 'TRANSLATION_X', SECOND, -8)
  engine.setSelection([ONE])
  expect(engine.command('DETACH_INSTANCE', {})).toBe(0)
  const [made] = engine.readNode(ONE, { childIds: true })!.childIds!
  show(SECOND)
  // The detached layer rests at 10 and ends at offset -8, which gives 2. The tracks have left the
  // former instance, so its `motion` is empty.
  expect(engine.readNode(made!)!.transform!.m02).toBe(2)
  expect(engine.it.doc.node(ONE)!.motion).toHaveLength(0)
  engine.undo()
  expect(engine.readNode(dot(ONE))!.transform!.m02).toBe(2)
})

test('a scaled design plays the same animation at the new scale', () => {
  const { engine, key, show, places } = scene()
  const { it } = engine
  const add = (rec: object) => it.steps.run('', (write) => write.create(it.doc.node('1:1')!, rec).key)
  const box = add({ type: 'RECTANGLE', size: { x: 40, y: 40 }, transform: at(100, 100) })
  key(dot(TWO), 'TRANSLATION_X', 0, 0)
  key(dot(TWO), 'TRANSLATION_X', SECOND, -8)
  key(box, 'TRANSLATION_XY', 0, { x: 0, y: 0 })
  key(box, 'TRANSLATION_XY', SECOND, { x: 60, y: 0 })
  key(box, 'WIDTH', 0, 40)
  key(box, 'WIDTH', SECOND, 80)
  key(box, 'ROTATION', SECOND, 90)
  const easing = { type: 'LINEAR' } as const
  const output = generatePresetAnimation('position', { distance: 200 }, SECOND, easing)
  const run = { preset: 'position', durationUs: SECOND, easing, output }
  expect(engine.runMotionCommand('MOTION_ADD_ANIMATION', { nodes: [box], startUs: 0, ...run })).toBe(0)
  const scale = (ref: string, factor: number) => {
    // Motion is switched off first, so the command scales resting values. The next `show` switches
    // it on again.
    engine.setMotion({ on: false })
    engine.setSelection([ref])
    expect(engine.command('SCALE_LAYERS', { factor })).toBe(0)
  }
  // Samples start, middle and end, so that interpolated values are compared as well as the
  // keyframes themselves.
  const film = () =>
    [0, SECOND / 2, SECOND].map((timeUs) => {
      show(timeUs)
      const { transform, size } = engine.readNode(box)!
      return [transform!.m02, transform!.m12, size!.x, ...places()]
    })
  const before = film()
  scale('1:1', 0.5)
  for (const [i, values] of film().entries())
    for (const [k, value] of values.entries()) expect(value).toBeCloseTo(before[i]![k]! / 2, 3)
  const clip = () => engine.motionTimeline('1:1')!.layers.find(({ node }) => node === box)!.clips[0]!
  expect(clip().props).toMatchObject({ distance: 100 })
  // A layer that is scaled alone still moves as far as before, like its neighbours.
  scale(box, 2)
  expect(clip().props).toMatchObject({ distance: 100 })
  show(SECOND)
  // The end width of 80 was halved to 40 with the design, then doubled with the layer.
  expect(engine.readNode(box)!.size!.x).toBe(80)
  // After detaching, the layers keep their scaled animation.
  engine.setMotion({ on: false })
  engine.setSelection([ONE])
  engine.command('DETACH_INSTANCE', {})
  const [made] = engine.readNode(ONE, { childIds: true })!.childIds!
  show(SECOND)
  // At half scale the dot rests at 5 and moves by 25.
  expect(engine.readNode(made!)!.transform!.m02).toBe(30)
})

test('layers inside an instance keep moving while the instance gets wider', () => {
  const { engine, key, show, places } = scene()
  key(ONE, 'WIDTH', 0, 100)
  key(ONE, 'WIDTH', SECOND, 200)
  // The times run backwards too, and end at 0, so a position left over from an earlier update
  // would show. At 0.25, the width is 125 and both dots are at 22.5.
  for (const share of [0.25, 0.5, 0.25, 1, 0]) {
    show(share * SECOND)
    expect(engine.readNode(ONE)!.size!.x).toBeCloseTo(100 + 100 * share, 3)
    for (const x of places()) expect(x).toBeCloseTo(10 + 50 * share, 3)
  }
})
