/*
 * Checks where commands that wrap or merge layers put their result, above all if the layers come
 * from different frames. Each test builds its own document with `pair`, runs a command and reads
 * the layer tree or boxes back. CanvasKit is loaded once for all of them, before the first engine
 * is made.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { solidFill } from '../components/fixture.ts'
import { E_INVALID, OK } from '../engine.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { startPaintingInNode } from '../look/fixture.ts'
import type { CommandName } from './command-ids.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const SHAPE = { size: { x: 20, y: 20 }, fillPaints: solidFill(1, 0, 0) }
const MAKING: [CommandName, string[]][] = [
  ['GROUP', ['1:2', '1:4']],
  ['FRAME_SELECTION', ['1:2', '1:4']],
  ['CREATE_COMPONENT', ['1:2', '1:4']],
  ['BOOLEAN_UNION', ['1:2', '1:4']],
  ['FLATTEN', ['1:2', '1:4']],
  ['PATHFINDER_DIVIDE', ['1:2', '1:4']],
]

/** Creates two frames next to each other with one shape each. `front` changes the second frame, `inner` its shape. */
const pair = (front: Partial<EngineNodeChange>, inner: Partial<EngineNodeChange> = {}) =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME' }),
      layer('1:2', '1:1', '!', { ...at(10, 10), ...SHAPE }),
      layer('1:3', '0:1', '"', { type: 'FRAME', ...at(200, 0), ...front }),
      layer('1:4', '1:3', '!', { ...at(30, 10), ...SHAPE, ...inner }),
      layer('1:5', '0:1', '#'),
    ),
    1,
    kit,
  )

test.each(MAKING)(
  '%s puts layers from two frames in front of both frames, where they aren’t clipped',
  (name, refs) => {
    // Each variant rules out the second frame as parent for another reason. The plain frame would
    // clip 1:2, which starts at x = 10 on the page and so at 10 - 200 = -190 in the frame. Auto
    // layout would move it. The last one doesn't clip, but its mask 1:4 would affect a layer added
    // beside it.
    for (const front of [
      {},
      { stackMode: 'HORIZONTAL' },
      { resizeToFit: true, frameMaskDisabled: true },
    ] as const) {
      const engine = pair(front, 'resizeToFit' in front ? { mask: true } : {})
      const before = engine.pageBox(refs)
      const { status, created } = engine.runCommand(name, { refs })
      expect(status).toBe(OK)
      expect(engine.pageBox(created)).toEqual(before)
      const { childIds } = engine.readNode('0:1', { childIds: true })!
      // 1:5 was in front of both frames and stays there, so the result has to be second to last.
      expect(childIds!.at(-2)).toBe(created[0])
    }
  },
)

test('layers that fit into the front frame are grouped inside it', () => {
  // The front frame now starts at the page's origin, so 1:2 covers 10 to 30 on both axes, well
  // within 400 × 100, and nothing forces the group out.
  const engine = pair({ size: { x: 400, y: 100 }, ...at(0, 0) })
  const [group] = engine.runCommand('GROUP', { refs: ['1:2', '1:4'] }).created
  expect(engine.readNode(group!)!.parentIndex!.guid).toBe('1:3')
})

test.each(MAKING)('%s can’t take a variant out of its component set', (name) => {
  const engine = pair({})
  engine.runCommand('CREATE_COMPONENT', { refs: ['1:1', '1:3'], mode: 'MULTIPLE' })
  engine.runCommand('COMBINE_AS_VARIANTS', { refs: ['1:1', '1:3'] })
  const before = engine.readNodes(['0:1'], { subtree: true })
  expect(engine.command(name, { refs: ['1:1', '1:3'] })).toBe(E_INVALID)
  // A refused command must leave no partial changes, so the whole subtree is compared, not just
  // the status.
  expect(engine.readNodes(['0:1'], { subtree: true })).toEqual(before)
})

test('wrapping a mask turns the wrapper into the mask', () => {
  for (const name of ['GROUP', 'FRAME_SELECTION', 'CREATE_COMPONENT'] as const) {
    const engine = pair({}, { mask: true })
    const [around] = engine.runCommand(name, { refs: ['1:4'] }).created
    // An unset `mask` counts as false. The shape has to lose the flag that its wrapper takes over.
    expect(engine.readNodes([around!, '1:4']).map(({ mask }) => mask ?? false)).toEqual([true, false])
  }
})
