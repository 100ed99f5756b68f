/*
 * Checks that a field missing from a layer's record counts as the same value wherever it is read
 * or drawn. Each test builds its own engine from one design, in which the missing right padding
 * follows the left one (24), the star has 5 points and the stroke has a weight of 1. What the
 * canvas shows is measured with `drawn`, and the other readers are compared with the same numbers.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, type TestEngine, testEngine } from '../../../engine/fixture.ts'
import type { Engine } from '../../../engine/index.ts'
import { outlineOf } from '../../../engine/look/outline.ts'
import { strokeReach } from '../../../engine/look/painted-bounds.ts'
import { padding as paddingForAgents } from '../../shared/agents/schema/layers/agent-properties.ts'
import { layerPaddingOf as paddingInDevMode } from '../../shared/dev/notes.ts'
import { valueOrDefault } from '../../shared/document/default-values.ts'
import { paddingOf } from './panel/layout/padding.ts'
import { sideWeight } from './panel/strokes/stroke-model.ts'
import { runPluginAndGetLog } from './plugins/host/fixture.ts'
import { RestDocument, type RestEngine } from './rest-api/document.ts'

const BLACK = { type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }
const [FRAME, STAR, BOX] = ['1:2', '1:4', '1:5']

/**
 * Creates a design whose layers lack some fields: a frame without right padding, a star without a point count and a
 * stroke without a weight.
 */
const someEngine = (): TestEngine =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 400 } }),
      layer(FRAME, '1:1', '!', {
        type: 'FRAME',
        stackMode: 'HORIZONTAL',
        stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
        stackHorizontalPadding: 24,
        size: { x: 98, y: 50 },
      }),
      layer('1:3', FRAME, '!', { size: { x: 50, y: 50 } }),
      layer(STAR, '1:1', '"', { type: 'STAR' }),
      layer(BOX, '1:1', '#', { strokePaints: [BLACK], strokeAlign: 'OUTSIDE' }),
    ),
  )

/**
 * Returns what the canvas shows of these layers: the frame's width, the star's number of corners, and how far the
 * stroke extends.
 */
function drawn(engine: TestEngine) {
  const of = (id: string) => engine.it.doc.layer(id)!
  // This counts path commands, not corners, so the number only serves to compare one outline of
  // the star with another.
  const corners = outlineOf(of(STAR)).fill.verbs.length
  // An outside stroke lies wholly beyond the layer's edge, so its reach equals its weight.
  return [of(FRAME).laid.size.x, corners, strokeReach(of(BOX))]
}

test('the canvas uses default values for fields that a layer’s record lacks', () => {
  const engine = someEngine()
  // The stored width of 98 would look right even without a new layout. The child therefore grows
  // first, and the frame has to follow: 24 + 60 + 24 = 108.
  engine.setProps(['1:3'], { size: { x: 60, y: 50 } })
  const [width, corners, reach] = drawn(engine)
  expect([width, reach]).toEqual([108, 1])
  // If the canvas already assumed 5 points, writing that number into the record leaves the outline
  // as it was.
  engine.setProps([STAR], { count: 5 })
  expect(drawn(engine)[1]).toBe(corners)
})

test('panels, Dev Mode, agents and outside programs read the same default values', () => {
  const engine = someEngine()
  const read = (id: string) => engine.readNode(id)!
  expect(paddingOf(read(FRAME))).toEqual({ left: 24, top: 0, right: 24, bottom: 0 })
  expect(paddingInDevMode(read(FRAME))).toEqual([0, 24, 0, 24])
  expect(paddingForAgents.read(read(FRAME), null)).toEqual([0, 24, 0, 24])
  expect(valueOrDefault(read(STAR), 'count')).toBe(5)
  expect(sideWeight(read(BOX), 'LEFT')).toBe(1)
  const outside = new RestDocument(
    Object.assign(engine, { destroyed: false }) as unknown as Engine & RestEngine,
    {},
  )
  expect(outside.convertSubtree(FRAME)).toMatchObject({ paddingLeft: 24, paddingRight: 24 })
  expect(outside.convertSubtree(BOX)).toMatchObject({ strokeWeight: 1 })
})

test('plugins read the same default values, and setting one field changes no other', async () => {
  const engine = someEngine()
  // The values of both `console.log` calls arrive in one flat list, the first four from the first
  // call. With a left padding of 10, the width is 10 + 50 + 24 = 84. If the right padding still
  // followed the left one, it would be 70.
  const told = await runPluginAndGetLog(
    engine,
    `const [frame, star, box] = ['${FRAME}', '${STAR}', '${BOX}'].map((id) => vuzir.root.findOne((node) => node.id === id))
    console.log(frame.paddingRight, star.pointCount, box.strokeWeight, box.strokeLeftWeight)
    frame.paddingLeft = 10
    console.log(frame.paddingRight, frame.width)
    vuzir.closePlugin()`,
  )
  expect(told).toEqual([24, 5, 1, 1, 24, 84])
})

// Left and right padding are both tried, because the missing right one is derived from the left: a
// keyframe for either must leave the frame 98 wide.
test.each([
  [FRAME, 'STACK_PADDING_RIGHT', 24],
  [FRAME, 'STACK_PADDING_LEFT', 24],
  [STAR, 'POLYGON_COUNT', 5],
  [BOX, 'STROKE_WEIGHT', 1],
  [BOX, 'BORDER_LEFT_WEIGHT', 1],
])('a new keyframe of layer %s for %s doesn’t change how the layer looks', (id, name, value) => {
  const engine = someEngine()
  const before = drawn(engine)
  const field = { type: 'PROPERTY', name }
  // No value is passed, so the command has to find the starting value itself, including for fields
  // that the record lacks.
  const { created } = engine.runCommand('MOTION_ADD_KEYFRAME', { nodes: [id], field, timeUs: 0 })
  expect(engine.it.doc.node(created[0]!)!.rec.keyframeValue?.value?.floatValue).toBe(value)
  engine.it.updateDerivedState()
  expect(drawn(engine)).toEqual(before)
})
