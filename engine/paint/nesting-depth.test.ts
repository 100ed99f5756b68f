/*
 * Paints a red square inside a chain of groups far deeper than the recursion limit, then reads
 * single pixels of the canvas to check where it landed.
 */
import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer } from '../fixture.ts'
import { openStage, perform } from './random-tests/play.ts'
import { startStage, WIDTH } from './random-tests/stage.ts'

beforeAll(startStage)

test('a layer nested in a thousand groups is painted at its position', () => {
  const box = (at: number) => ({
    size: { x: 100, y: 100 },
    transform: { m00: 1, m01: 0, m02: at, m10: 0, m11: 1, m12: at },
  })
  const groups = Array.from({ length: 1000 }, (_, i) =>
    layer(`1:${i + 1}`, i ? `1:${i}` : '0:1', '!', { type: 'FRAME', resizeToFit: true, ...box(i ? 0 : 50) }),
  )
  const red = { fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }] }
  const layers = documentOf(...groups, layer('2:1', '1:1000', '!', { ...red, ...box(0) })).nodeChanges
  const stage = openStage({ layers, steps: [] })
  perform(stage, [])
  const at = (x: number, y: number) => [...stage.canvas.pixels.subarray((y * WIDTH + x) * 4).slice(0, 3)]
  // Only the outermost group is shifted, so the square spans 50 to 150; without that offset it
  // would end at 100 and miss this pixel.
  expect(at(100, 100)).toEqual([255, 0, 0])
  expect(at(45, 100)).not.toEqual([255, 0, 0])
  stage.end()
})
