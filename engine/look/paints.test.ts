import { expect, test } from 'vitest'
import type { Paint } from '../../src/shared/schema/index.ts'
import { hooks } from '../parts.ts'
import { startTextInNode } from '../text/fixture.ts'
import { type Drawn, docOf, lookFor, pngOf, solid, startLookInNode } from './fixture.ts'

const kit = await startLookInNode()
await startTextInNode()

test.each<[string, Paint]>([
  ['no picture', { type: 'IMAGE' }],
  ['no layer to repeat', { type: 'PATTERN' }],
  ['a layer to repeat that is gone', { type: 'PATTERN', sourceNodeId: { sessionID: 9, localID: 9 } }],
])('a paint with %s shows as missing on the canvas, and not at all in exports', (_, paint) => {
  expect([false, true].map((leaves) => pixelOf({ fillPaints: [paint] }, leaves)[3])).toEqual([255, 0])
})

test('the colour of a line inside of a star does not show through its fill', () => {
  const star: Drawn = { type: 'STAR', fillPaints: [solid(0, 1, 0, 0.5)] }
  const lined: Drawn = { ...star, strokePaints: [solid(1, 0, 0)], strokeAlign: 'INSIDE', strokeWeight: 2 }
  expect(pixelOf(lined)).toEqual(pixelOf(star))
})

test('no ground shines through between letters and the line around them', () => {
  const text: Drawn = {
    type: 'TEXT',
    fontSize: 40,
    textData: { characters: 'Wax' },
    fillPaints: [solid(1, 1, 1)],
  }
  const lined = (strokeAlign: 'OUTSIDE' | 'CENTER', strokeWeight: number) => {
    const line = { strokeAlign, strokeWeight, strokePaints: [solid(1, 1, 1)] }
    return pngOf(kit, docOf([{ fillPaints: [solid(1, 0, 0)] }, { ...text, ...line }]), 100, 100)
  }
  expect(lined('OUTSIDE', 4)).toEqual(lined('CENTER', 8))
})

/** What is painted near the middle of a layer. */
function pixelOf(drawn: Drawn, leaves = true): number[] {
  const [layer] = docOf([drawn]).pages[0].children
  const surface = kit.MakeSurface(100, 100)!
  const canvas = surface.getCanvas()
  hooks.paint(canvas, layer, { ...lookFor(kit), leaves })
  const pixel = canvas.readPixels(50, 50, { ...surface.imageInfo(), width: 1, height: 1 })!
  surface.dispose()
  return [...pixel]
}

test('no ground shines through between a gradient and its shadow', () => {
  const color = { r: 0, g: 0, b: 1, a: 1 }
  const stops = [0, 1].map((position) => ({ position, color }))
  const shadow = {
    type: 'DROP_SHADOW',
    radius: 8,
    offset: { x: 6, y: 6 },
    color: { ...color, b: 0 },
  } as const
  const cast = (fill: Paint) =>
    pngOf(kit, docOf([{ type: 'ELLIPSE', w: 60, h: 60, fillPaints: [fill], effects: [shadow] }]), 100, 100)
  expect(cast({ type: 'GRADIENT_LINEAR', stops })).toEqual(cast(solid(0, 0, 1)))
})
