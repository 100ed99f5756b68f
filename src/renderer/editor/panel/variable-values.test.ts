/*
 * Writes one paint to two layers whose modes give its variable different colours, and checks that
 * each layer keeps the variable and its own colour. It runs against a test engine, first with a
 * solid paint and then with a gradient, which builds on the result of the first write.
 */
import { expect, test } from 'vitest'
import { testEngine } from '../../../../engine/fixture.ts'
import type { EditorController } from '../controller/controller.ts'
import { VARIABLES_DOCUMENT } from '../samples/variables.ts'
import { commonPaints, writePaints } from './paints/paint-edits.ts'

test('keeps each layer’s colour from a variable when layers in two modes get the same paint', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  // One card is in light mode, the other one in dark mode.
  const refs = ['2:1', '2:10']
  const read = () => refs.map((ref) => engine.readNode(ref)!)
  const ed = {
    engine,
    store: { readNodes: (given: string[]) => engine.readNodes(given) },
    // Runs the change at once, so the layers can be read straight after a write.
    edit: (_label: string, _info: unknown, run: () => unknown) => run(),
  } as unknown as EditorController
  const reds = () => read().map(({ fillPaints: [paint] = [] }) => Math.round(paint!.color!.r * 255))
  expect(reds()).toEqual([0xf5, 0x1e])
  const [paint] = commonPaints(read(), 'fillPaints')!
  // A single paint has a single colour, so it can match at most one of the two layers.
  writePaints(ed, refs, 'fillPaints', [{ ...paint, opacity: 0.5 }], 'Fill')
  expect(reds()).toEqual([0xf5, 0x1e])
  const paints = read().map(({ fillPaints }) => fillPaints![0]!)
  expect(paints.map(({ opacity }) => opacity)).toEqual([0.5, 0.5])
  expect(paints.every(({ colorVar }) => colorVar)).toBe(true)

  // The same variable colour is now the end of a gradient that has a new stop.
  const { color, colorVar } = paint!
  const white = { color: { r: 1, g: 1, b: 1, a: 1 }, position: 0 }
  const end = { color: color!, position: 1 }
  const gradient = { type: 'GRADIENT_LINEAR', stops: [white, end], stopsVar: [white, { ...end, colorVar }] }
  // The layers still hold the solid paint at this point. Its `color` has the same member name and
  // variable as the new stop, so each layer's own value can be taken from there.
  writePaints(ed, refs, 'fillPaints', [gradient as typeof paint & object], 'Fill')
  const ends = read().map(({ fillPaints: [each] = [] }) => Math.round(each!.stops![1]!.color.r * 255))
  expect(ends).toEqual([0xf5, 0x1e])
})
