/*
 * Checks what a layer looks like while its motion is shown at a time, and what its stored record
 * holds meanwhile. The tests build a small document, add keyframes or clips by command and pick a
 * time with setMotion. They then compare readNode, which gives the layer as shown, with the record
 * in the document, which holds the design. Edits made while a time is shown must end up either in
 * a keyframe or in the design, so many tests look at both, and again at a second time. Expected
 * numbers follow from linear easing and a layer 100 units wide and high.
 */
import { expect, test } from 'vitest'
import type { PointerInput } from '../core-interfaces.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { ResizeLayers } from '../input/gestures/resize.ts'
import { resizeHandleAt, rotationCornerAt, selectionBox } from '../input/selection-box.ts'

/**
 * Times are in microseconds, so SECOND / 2 is 500,000.
 */
const SECOND = 1_000_000
/**
 * The frame 1:1 is also the root that the tests pass to setMotion. Layers put beside it under 0:1
 * lie outside the motion being shown.
 */
const frame = (...more: ReturnType<typeof layer>[]) =>
  documentOf(layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }), ...more)
/**
 * A matrix that only moves. Comparing a whole transform with it therefore also proves that no
 * rotation or scale is left in the layer.
 */
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

/**
 * The layer 1:2 starts at (50, 40) without an opacity of its own, which is why some tests read
 * `opacity ?? 1`.
 */
function scene() {
  const engine = testEngine(
    frame(
      layer('1:2', '1:1', '!', {
        transform: at(50, 40),
        fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }],
      }),
    ),
  )
  const show = (timeUs: number, autoKeyframe = false) => {
    engine.setMotion({ on: true, root: '1:1', timeUs, autoKeyframe })
    engine.events()
  }
  // Easing is linear unless given, so that a value half way between two keyframes is their plain
  // average.
  const key = (field: unknown, timeUs: number, value?: unknown, easing = 'LINEAR') =>
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: ['1:2'], field, timeUs, value, easing })
  // Reads the layer anew on each call, because the result depends on the time that is shown.
  const look = () => engine.readNode('1:2')!
  return { engine, show, key, look, stored: () => engine.it.doc.node('1:2')!.rec }
}

test('layers show at the playhead, and the document stays as it is', () => {
  const { engine, show, key, look, stored } = scene()
  // A copy of the record's fields from before any keyframe exists, to be compared at the end.
  const before = { ...stored() }
  key('OPACITY', 0, 0)
  key('OPACITY', SECOND, 1)
  key('TRANSLATION_XY', 0, { x: 0, y: 0 })
  key('TRANSLATION_XY', SECOND, { x: 100, y: 20 })
  key({ type: 'INDEXED_ITEM', collection: 'fills', index: 0 }, 0, { r: 0, g: 0, b: 1, a: 1 })
  key({ type: 'INDEXED_ITEM', collection: 'fills', index: 0 }, SECOND, { r: 0, g: 1, b: 1, a: 1 })
  // A translation is added to the place in the design: half way, x is 50 + 100 / 2 = 100 and y is
  // 40 + 20 / 2 = 50. The fill, by contrast, takes its colour from the keyframes alone, and the
  // red of the design doesn't show.
  show(SECOND / 2)
  expect(look()).toMatchObject({ opacity: 0.5, transform: at(100, 50) })
  expect(look().fillPaints![0]!.color).toMatchObject({ r: 0, g: 0.5, b: 1 })
  show(SECOND)
  expect(look()).toMatchObject({ opacity: 1, transform: at(150, 60) })
  engine.setMotion({ on: false })
  expect(look()).toMatchObject({ transform: at(50, 40) })
  expect(look().opacity ?? 1).toBe(1)
  // editInfo is blanked on both sides, so that the comparison covers all other fields of the
  // record.
  expect({ ...stored(), editInfo: undefined }).toEqual({ ...before, editInfo: undefined })
})

// In both cases auto layout would decide the width: the first layer fills a row that is 300 wide,
// the second hugs a child that is 300 wide. The animated width has to win over either.
test.each<[what: string, fields: object, around?: object]>([
  ['a layer that fills its list', { stackChildPrimaryGrow: 1 }, { stackMode: 'HORIZONTAL' }],
  ['a button that hugs', { type: 'FRAME', stackMode: 'HORIZONTAL' }],
])('%s grows evenly between two widths', (_, fields, around) => {
  const row = { type: 'FRAME', size: { x: 300, y: 200 }, stackPrimarySizing: 'FIXED', ...around }
  const engine = testEngine(
    frame(
      layer('1:3', '1:1', '!', row),
      layer('1:2', '1:3', '!', { size: { x: 300, y: 20 }, ...fields }),
      layer('1:4', '1:2', '!', { size: { x: 300, y: 20 } }),
    ),
  )
  for (const [timeUs, value] of [
    [0, 20],
    [SECOND, 220],
  ])
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
      nodes: ['1:2'],
      field: 'WIDTH',
      timeUs,
      value,
      easing: 'LINEAR',
    })
  // The width goes from 20 to 220, so each tenth of a second adds 20. A layout that still took
  // part would give 300 or a jump between the steps.
  const widths = [0, 1, 2, 3, 4].map((tenth) => {
    engine.setMotion({ on: true, root: '1:1', timeUs: (tenth * SECOND) / 10, autoKeyframe: false })
    return Math.round(engine.readNode('1:2')!.size!.x)
  })
  expect(widths).toEqual([20, 40, 60, 80, 100])
})

test('a user’s change becomes a keyframe if the field has some, otherwise it changes the design', () => {
  const { engine, show, key, look, stored } = scene()
  key('TRANSLATION_XY', 0, { x: 0, y: 0 })
  key('TRANSLATION_XY', SECOND, { x: 100, y: 0 })
  show(SECOND)
  // Place has keyframes, so the new x of 300 is kept as a translation of 250 at this time and the
  // stored x stays 50. The corner radius has none and goes straight into the design, though a time
  // is shown.
  engine.setProps(['1:2'], { transform: at(300, 40), cornerRadius: 8 })
  expect(look()).toMatchObject({ transform: at(300, 40), cornerRadius: 8 })
  expect(stored()).toMatchObject({ transform: at(50, 40), cornerRadius: 8 })
  show(0)
  expect(look()).toMatchObject({ transform: at(50, 40) })

  // With autoKeyframe on, a field without keyframes gets one too. The opacity at 0 must remain 1,
  // so the change may not spread back over the earlier time.
  show(SECOND, true)
  engine.setProps(['1:2'], { opacity: 0.4 })
  expect(look().opacity).toBeCloseTo(0.4)
  show(0)
  expect(look().opacity).toBe(1)
  engine.undo()
  show(SECOND)
  expect(look().opacity ?? 1).toBe(1)
  // The second undo takes back the move, and the old keyframe applies again: 50 + 100 = 150.
  engine.undo()
  expect(look()).toMatchObject({ transform: at(150, 40) })
})

// At scale 0 the shown matrix can't be inverted, so a move can't be worked out by dividing the new
// matrix by the old one.
test.each([false, true])(
  'a layer moves while it is scaled to nothing, and keeps its size (keyed place: %s)',
  (keyed) => {
    const { engine, show, key, look, stored } = scene()
    key('SCALE_XY', 0, { x: 0, y: 0 })
    key('SCALE_XY', SECOND, { x: 1, y: 1 })
    if (keyed) for (const timeUs of [0, SECOND]) key('TRANSLATION_XY', timeUs, { x: 0, y: 0 })
    show(0)
    const { transform } = look()
    engine.setProps(['1:2'], { transform: { ...transform!, m02: transform!.m02 + 10 } })
    expect(look().transform).toEqual({ ...transform!, m02: transform!.m02 + 10 })
    // With a keyed place, the 10 units go into the keyframe at 0, and the design stays at 50.
    // Otherwise the design itself moves to 60, which then also holds at one second.
    expect(stored().transform).toEqual(at(keyed ? 50 : 60, 40))
    show(SECOND)
    expect(look().transform).toEqual(at(keyed ? 50 : 60, 40))
  },
)

// A matrix doesn't tell 180° from -180°, so the angle half way reveals which one was recorded:
// from 0° it must pass 90°, not -90°.
test.each([
  [0, 180, 90],
  [180, 0, 90],
  [-90, 90, 0],
])('a layer that is turned by hand from %i° to %i° turns on its way there', (from, to, half) => {
  const { engine, show, key, look } = scene()
  key('ROTATION', 0, from)
  show(SECOND, true)
  // The matrix of the layer turned around its middle, which stays at (100, 90). For 90° the
  // offsets x and y are 0 and 100, which puts the origin at (50, 140).
  const turned = (degrees: number) => {
    const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
    const [x, y] = [50 - 50 * (cos + sin), 50 - 50 * (cos - sin)]
    return { m00: cos, m01: sin, m02: 50 + x, m10: -sin, m11: cos, m12: 40 + y }
  }
  // Compares to three decimals, because the cosine of 90° isn't exactly 0 in floating point.
  const shows = (degrees: number) => {
    const { transform } = look()
    for (const [name, value] of Object.entries(turned(degrees)))
      expect(transform![name as keyof typeof transform]).toBeCloseTo(value, 3)
  }
  engine.setProps(['1:2'], { transform: turned(to) })
  shows(to)
  show(SECOND / 2)
  shows(half)
})

test('a layer that is scaled to zero can’t be clicked', () => {
  const { engine, show, key } = scene()
  key('SCALE_XY', 0, { x: 0, y: 0 })
  show(0)
  engine.setSelection(['1:2'])
  // Tries two opposite corners of the unscaled layer and a point far outside it, since a box
  // without size must not claim distant points either.
  const taken = () =>
    [
      [50, 40],
      [150, 140],
      [300, 200],
    ].some(([x, y]) => {
      const box = selectionBox(engine.it)!
      return resizeHandleAt(engine.it, box, x!, y!) || rotationCornerAt(engine.it, box, x!, y!)
    })
  expect(taken()).toBe(false)
  // The counter-check: at full size, at least one of the same points does hit a handle.
  engine.setMotion({ on: false })
  expect(taken()).toBe(true)
})

test('a layer moves in a frame that is scaled to nothing', () => {
  const engine = testEngine(
    frame(
      layer('1:2', '1:1', '!', { type: 'FRAME', transform: at(50, 40) }),
      layer('1:3', '1:2', '!', { transform: at(20, 10) }),
    ),
  )
  for (const [timeUs, scale] of [
    [0, 0],
    [SECOND, 1],
  ] as const) {
    const value = { x: scale, y: scale }
    const given = { nodes: ['1:2'], field: 'SCALE_XY', timeUs, value, easing: 'LINEAR' }
    engine.runMotionCommand('MOTION_ADD_KEYFRAME', given)
  }
  engine.setMotion({ on: true, root: '1:1', timeUs: 0 })
  engine.setSelection(['1:3'])
  // The child's place has no keyframes, so the nudge goes into the design, as 10 units of the
  // frame's own coordinates: 20 becomes 30. The frame's scale of 0 must not swallow or blow up
  // that distance.
  expect(engine.command('NUDGE', { dx: 10 })).toBe(0)
  expect(engine.it.doc.node('1:3')!.rec.transform).toEqual(at(30, 10))
})

test('commands see the design without animation, whatever time is shown', () => {
  const { engine, show, key, look, stored } = scene()
  key('TRANSLATION_XY', 0, { x: 0, y: 0 })
  key('TRANSLATION_XY', SECOND, { x: 100, y: 0 })
  key('ROTATION', SECOND, 45)
  show(SECOND)
  const before = look().transform
  engine.setSelection(['1:2'])
  expect(engine.command('GROUP', {})).toBe(0)
  // Grouping gives the layer a new parent, yet at the same time it must appear exactly where it
  // was, turned by 45° and moved by 100.
  expect(engine.it.doc.pageMatrix(engine.it.doc.node('1:2')!)).toEqual(before)
  engine.setMotion({ on: false })
  expect(engine.it.doc.pageMatrix(engine.it.doc.node('1:2')!)).toEqual(at(50, 40))
  engine.undo()
  expect(stored()).toMatchObject({ transform: at(50, 40), parentIndex: { guid: { localID: 1 } } })
})

test('an entrance hides the layer until it begins, and moving the clip writes one record', () => {
  const { engine, show, look } = scene()
  // The operation SCALE multiplies the layer's own opacity, here 1, by a factor that rises from 0
  // to 1.
  const output = {
    tracks: [
      {
        field: { type: 'PROPERTY', name: 'OPACITY' },
        operation: 'SCALE',
        keyframes: [
          { timeUs: 0, value: { type: 'FLOAT', value: 0 } },
          { timeUs: SECOND, value: { type: 'FLOAT', value: 1 } },
        ],
      },
    ],
  }
  const { created, status } = engine.runMotionCommandCreating('MOTION_ADD_ANIMATION', {
    nodes: ['1:2'],
    preset: 'opacity',
    name: 'Opacity',
    props: [],
    startUs: SECOND,
    durationUs: SECOND,
    easing: { type: 'LINEAR' },
    output,
  })
  expect([status, created.length]).toEqual([0, 1])
  // The clip runs from one to two seconds. Before it starts, its first value already holds; at 1.5
  // seconds it is half done.
  show(SECOND / 2)
  expect(look().opacity).toBe(0)
  show(1.5 * SECOND)
  expect(look().opacity).toBe(0.5)
  // Takes the events so far, so that the first DOCUMENT_CHANGED found below comes from moving the
  // clip.
  engine.events()
  // The clip now ends at one second, so at the 1.5 seconds still shown its last value holds.
  engine.runMotionCommand('MOTION_SET_ANIMATION', { id: created[0], startUs: 0 })
  expect(look().opacity).toBe(1)
  const [change] = engine.events().filter(({ type }) => type === 'DOCUMENT_CHANGED') as { refs: string[] }[]
  expect(change!.refs).toContain(created[0])
})

test('an animated gap spreads the row, and instances play their component’s animation after their own delay', () => {
  const engine = testEngine(
    frame(
      layer('2:1', '0:1', '"', { type: 'SYMBOL', size: { x: 50, y: 50 } }),
      layer('2:2', '2:1', '!', { size: { x: 10, y: 10 } }),
      layer('1:2', '1:1', '!', {
        type: 'FRAME',
        stackMode: 'HORIZONTAL',
        stackSpacing: 10,
        size: { x: 300, y: 50 },
        stackPrimarySizing: 'FIXED',
      }),
      layer('1:3', '1:2', '!', { type: 'INSTANCE', symbolData: { symbolID: '2:1' }, size: { x: 50, y: 50 } }),
      layer('1:4', '1:2', '"', { type: 'INSTANCE', symbolData: { symbolID: '2:1' }, size: { x: 50, y: 50 } }),
      layer('3:1', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '2:1' }, size: { x: 50, y: 50 } }),
    ),
  )
  // Requires status 0, so that a refused command fails here and not later as a wrong position.
  const run = (name: Parameters<typeof engine.runMotionCommand>[0], args: Record<string, unknown>) =>
    expect(engine.runMotionCommand(name, args)).toBe(0)
  for (const [timeUs, value] of [
    [0, 0],
    [SECOND, 100],
  ]) {
    run('MOTION_ADD_KEYFRAME', { nodes: ['2:2'], field: 'TRANSLATION_X', timeUs, value, easing: 'LINEAR' })
    run('MOTION_ADD_KEYFRAME', { nodes: ['1:2'], field: 'STACK_SPACING', timeUs, value, easing: 'LINEAR' })
  }
  run('MOTION_SET_INSTANCE_OFFSET', { node: '1:4', offsetUs: SECOND / 2 })
  engine.setMotion({ on: true, root: '1:1', timeUs: SECOND / 2, autoKeyframe: false })
  const x = (id: string) => engine.readNode(id)!.transform!.m02
  // Half way the gap is 50, so the second instance starts at 50 + 50 = 100.
  expect([x('1:3'), x('1:4')]).toEqual([0, 100])
  // The first instance is half way through its component's motion, and the second, delayed by half
  // a second, is just starting. The instance outside the frame and the component itself aren't
  // part of the shown root and stay at 0.
  expect([x('I1:3;2:2'), x('I1:4;2:2'), x('I3:1;2:2'), x('2:2')]).toEqual([50, 0, 0, 0])
  engine.setMotion({ on: false })
  expect([x('1:4'), x('I1:3;2:2')]).toEqual([60, 0])
})

test('keyframes stay with their paint when paints change places, also while a time shows', () => {
  const { engine, show, key, look, stored } = scene()
  const solid = (r: number, g: number, b: number) => ({ type: 'SOLID' as const, color: { r, g, b, a: 1 } })
  const [red, blue, green] = [solid(1, 0, 0), solid(0, 0, 1), solid(0, 1, 0)]
  engine.setProps(['1:2'], { fillPaints: [red, blue] })
  const first = { type: 'INDEXED_ITEM', collection: 'fills', index: 0 }
  key(first, 0, red.color)
  key(first, SECOND, green.color)
  // The position of the paint that each track animates. A missing index counts as 0.
  const tracks = () =>
    engine.it.doc.node('1:2')!.motion.map(({ rec }) => rec.keyframeBindingLocation?.index ?? 0)
  show(SECOND)
  const colors = () => look().fillPaints!.map(({ color }) => [color!.r, color!.g, color!.b].join(''))
  expect(colors()).toEqual(['010', '001'])
  // The list handed back contains the shown green, not the stored red. The design must still end
  // up with blue and red, while the track follows its paint from index 0 to 1.
  engine.setProps(['1:2'], { fillPaints: look().fillPaints!.toReversed() })
  expect([colors(), tracks()]).toEqual([['001', '010'], [1]])
  expect(stored().fillPaints!.map(({ color }) => color)).toMatchObject([blue.color, red.color])
  // A new paint is added on top, then the animated one is removed.
  engine.setProps(['1:2'], { fillPaints: [solid(1, 1, 1), ...look().fillPaints!] })
  expect([colors(), tracks()]).toEqual([['111', '001', '010'], [2]])
  // Drops the third paint, the animated one. Its track has to go with it, and undo must bring both
  // back.
  engine.setProps(['1:2'], { fillPaints: look().fillPaints!.slice(0, 2) })
  expect([colors(), tracks()]).toEqual([['111', '001'], []])
  engine.undo()
  expect([colors(), tracks()]).toEqual([['111', '001', '010'], [2]])
  show(0)
  expect(colors()).toEqual(['111', '001', '100'])
})

test('an effect changed at a time is a keyframe, like everything else', () => {
  const { engine, show, key, look, stored } = scene()
  const shadow = { type: 'DROP_SHADOW' as const, radius: 4, color: { r: 0, g: 0, b: 0, a: 0.5 } }
  engine.setProps(['1:2'], { effects: [shadow] })
  const radius = { type: 'INDEXED_ITEM', collection: 'effects', index: 0, field: 'RADIUS' }
  key(radius, 0, 4)
  show(SECOND)
  // The radius already has a keyframe, so the edit adds one at this time even without
  // autoKeyframe, and the stored radius stays 4.
  engine.setProps(['1:2'], { effects: [{ ...look().effects![0]!, radius: 20 }] })
  expect([look().effects![0]!.radius, stored().effects![0]!.radius]).toEqual([20, 4])
  show(0)
  expect(look().effects![0]!.radius).toBe(4)
})

test('a group pulled larger at a time gets a keyframe of its scale, or else grows in the design itself', () => {
  const engine = testEngine(
    frame(
      layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true, transform: at(50, 40), fillPaints: [] }),
      layer('1:3', '1:2', '!', {}),
    ),
  )
  const show = (timeUs: number, autoKeyframe = false) =>
    engine.setMotion({ on: true, root: '1:1', timeUs, autoKeyframe })
  for (const [node, value] of [
    ['1:2', 100],
    ['1:3', 30],
  ])
    for (const timeUs of [0, SECOND])
      engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
        nodes: [node],
        field: 'TRANSLATION_X',
        timeUs,
        value: timeUs ? value : 0,
      })
  const places = () => ['1:2', '1:3'].map((id) => engine.it.doc.node(id)!.rec.transform!.m02)
  // Drags the right edge by the full width of the box as it is shown, which doubles the group's
  // width, and commits that as one step to undo.
  const pull = () => {
    engine.setSelection(['1:2'])
    const { x, y, width, height } = engine.pageBox(['1:2'])!
    const point = (dx: number) =>
      ({ x: 0, y: 0, page: { x: x + width + dx, y: y + height }, primary: false }) as unknown as PointerInput
    const gesture = new ResizeLayers(engine.it, point(0), selectionBox(engine.it)!, { x: 1, y: 0 })
    gesture.move(point(width))
    engine.it.steps.commit()
  }
  show(SECOND)
  pull()
  // The animated scale wasn't written to the design, and the child is twice as wide.
  expect(places()).toEqual([50, 0])
  expect(engine.it.doc.node('1:3')!.rec.size!.x).toBe(200)
  engine.undo()
  show(SECOND, true)
  const before = engine.pageBox(['1:2'])!
  pull()
  const after = engine.pageBox(['1:2'])!
  expect([after.x, after.width]).toEqual([before.x, 2 * before.width])
  // With autoKeyframe the design is untouched: the doubling lies in the group's scale alone, and
  // at 0 the group is 100 wide as before.
  expect([places(), engine.it.doc.node('1:3')!.rec.size!.x]).toEqual([[50, 0], 100])
  show(0, true)
  expect(engine.pageBox(['1:2'])!.width).toBe(100)
})
