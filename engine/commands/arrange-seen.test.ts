/*
 * Checks that aligning a boolean shape goes by its painted outline rather than its stored size,
 * which still spans the layers it was made from.
 */
import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { startPaintingInNode } from '../look/fixture.ts'

let kit: Awaited<ReturnType<typeof startPaintingInNode>>
beforeAll(async () => {
  kit = await startPaintingInNode()
})

test('a boolean shape is aligned by its visible part', () => {
  const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
  const fillPaints = [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 200, y: 200 } }),
      // the bar is cut out of the circle, and reaches beyond it only on the right
      layer('1:2', '1:1', '!', { type: 'ELLIPSE', size: { x: 40, y: 40 }, fillPaints }),
      layer('1:3', '1:1', '"', { size: { x: 60, y: 6 }, ...at(10, 17), fillPaints }),
    ),
    1,
    kit,
  )
  const [shape] = engine.runCommand('BOOLEAN_SUBTRACT', { refs: ['1:2', '1:3'] }).created
  engine.command('ALIGN_HORIZONTAL_CENTER', { refs: [shape] })
  const { transform, size } = engine.readNode(shape!)!
  expect(size!.x).toBeGreaterThan(60)
  // The circle's visible part is about 40 wide, so centring it in the 200 wide frame gives (200 -
  // 40) / 2 = 80. Going by the stored width of about 70 would give 65.
  expect(transform!.m02).toBeCloseTo(80, 0)
})
