/*
 * Checks that enlarging a layer's properties gives the same picture as zooming in on the unchanged
 * layer. Each case puts one layer in a frame, paints it zoomed, scales the frame in the document
 * by the same factor, and paints it again without zoom.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, it } from 'vitest'
import { regionPixels } from '../export/thumbnails.ts'
import { captureRecords, scaleLayer } from '../input/scale.ts'
import type { EngineInstance } from '../instance.ts'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const SIDE = 300
const FACTOR = 2
/**
 * The output is 300 pixels wide either way: scale 2 shows 150 units, the whole unscaled frame, and
 * scale 1 shows 300 units, the frame after scaling.
 */
const picture = (engine: EngineInstance, scale: number) =>
  regionPixels(engine, { x: 0, y: 0, w: SIDE / scale, h: SIDE / scale, width: SIDE, height: SIDE })!.pixels

const blue = [solidPaint(0, 0, 1)]
const red = [solidPaint(1, 0, 0)]
const grains = { type: 'NOISE', noiseType: 'MONOTONE', color: { r: 0, g: 0, b: 0, a: 1 } } as const

it.each<[string, Drawn]>([
  ['a line of the usual weight', { fillPaints: [], strokePaints: red }],
  [
    'a wavy line',
    {
      strokePaints: red,
      strokeWeight: 4,
      dynamicStrokeSettings: { frequency: 5, wiggle: 12, smoothen: 0.5 },
    },
  ],
  [
    'a blur that begins strong',
    {
      fillPaints: blue,
      effects: [{ type: 'FOREGROUND_BLUR', blurOpType: 'PROGRESSIVE', startRadius: 40, radius: 0 }],
    },
  ],
  ['grains in a fill', { fillPaints: [{ ...grains, density: 0.5, noiseSize: { x: 8, y: 8 } }] }],
])('%s looks the same when it is scaled and when it is zoomed', (_, layer) => {
  const engine = createTestEngine(kit, [
    { type: 'FRAME', children: [{ x: 20, y: 20, ...layer }], w: 150, h: 150 },
  ])
  const [frame] = engine.doc.pages[0]!.nodes
  // Must be painted before `scaleLayer`, which changes the same document.
  const near = picture(engine, FACTOR)
  scaleLayer(engine.steps.begin('step', 'Scale'), frame!, captureRecords(frame!), FACTOR)
  engine.steps.commit()
  const scaled = picture(engine, 1)
  let count = 0
  // Counts pixels in which red, green or blue differs by more than 40. Fewer than 20 of the 90,000
  // may do so, which tolerates small differences at edges.
  for (let i = 0; i < near.length; i += 4)
    if ([0, 1, 2].some((k) => Math.abs(near[i + k]! - scaled[i + k]!) > 40)) count++
  expect(count).toBeLessThan(20)
})
