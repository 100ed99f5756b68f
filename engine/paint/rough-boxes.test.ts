import { expect, test } from 'vitest'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { PagePainter, pageToCanvasMatrix } from './page-painter.ts'

test('until it is painted, a container is shown in its fill colour, never in its border colour', async () => {
  const kit = await startPaintingInNode()
  const box: Drawn = { type: 'FRAME', w: 10, h: 10, strokePaints: [solidPaint(0.6, 0.3, 1)], strokeWeight: 1 }
  const inside = [{ w: 4, h: 4, fillPaints: [solidPaint(1, 0, 0)] }]
  const it = createTestEngine(kit, [
    { ...box, fillPaints: [], children: inside },
    { ...box, x: 10, fillPaints: [solidPaint(0, 0, 0)], children: inside },
  ])
  const surface = kit.MakeSurface(20, 10)!
  const canvas = surface.getCanvas()
  canvas.clear(kit.WHITE)
  const region = { x: 0, y: 0, width: 20, height: 10 }
  const painter = new PagePainter(it)
  painter.drawRoughBoxes(canvas, it.page!, region, pageToCanvasMatrix(1, region), 0, null)
  const { AlphaType, ColorType, ColorSpace } = kit
  const one = {
    width: 1,
    height: 1,
    alphaType: AlphaType.Unpremul,
    colorType: ColorType.RGBA_8888,
    colorSpace: ColorSpace.SRGB,
  }
  const at = (x: number) => [...(canvas.readPixels(x, 5, one) as Uint8Array)].slice(0, 3)
  expect(at(5)).toEqual([255, 255, 255])
  expect(at(15)[0]).toBeLessThan(60)
  painter.destroy()
  surface.delete()
})
