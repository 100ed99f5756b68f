/*
 * Paints two instances of one red symbol side by side and reads back a pixel from each. An opacity
 * keyframe targets only the first, so with motion on its pixel must turn white while the other
 * stays red, and with motion off both must be red. One engine serves both scales, but each reading
 * gets its own painter and surface.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { PagePainter, pageToCanvasMatrix } from './page-painter.ts'

test('an animated fade of one instance shows at any zoom and doesn’t affect equal instances', async () => {
  const kit = await startPaintingInNode()
  const at = (x: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 0 })
  const size = { x: 400, y: 400 }
  const instance = { type: 'INSTANCE', symbolData: { symbolID: { sessionID: 8, localID: 1 } }, size }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 800, y: 400 } }),
      layer('1:2', '1:1', '!', { ...instance, transform: at(0) }),
      layer('1:3', '1:1', '"', { ...instance, transform: at(400) }),
      layer('8:1', '0:1', '"', {
        type: 'SYMBOL',
        size,
        transform: at(9000),
        fillPaints: [solidPaint(1, 0, 0)],
      }),
    ),
    1,
    kit,
  )
  // At time 0 the value 0 hides `1:2` completely; `1:3` has no keyframe.
  const key = { nodes: ['1:2'], field: 'OPACITY', timeUs: 0, value: 0, easing: 'LINEAR' }
  engine.runMotionCommand('MOTION_ADD_KEYFRAME', key)
  /**
   * Returns the green channel in the middle of both instances. The white background shines through red that is
   * translucent.
   */
  const greens = (scale: number) => {
    const { it } = engine
    it.updateDerivedState()
    const surface = kit.MakeSurface(800 * scale, 400 * scale)!
    const canvas = surface.getCanvas()
    canvas.clear(kit.WHITE)
    const region = { x: 0, y: 0, width: 800, height: 400 }
    const painter = new PagePainter(it)
    painter.paint(canvas, it.doc.pages[0]!, region, pageToCanvasMatrix(scale, region))
    const pixels = canvas.readPixels(0, 0, {
      width: 800 * scale,
      height: 400 * scale,
      alphaType: kit.AlphaType.Unpremul,
      colorType: kit.ColorType.RGBA_8888,
      colorSpace: kit.ColorSpace.SRGB,
    })!
    // CanvasKit objects hold WebAssembly memory that garbage collection doesn't free, so they are
    // released by hand.
    painter.destroy()
    surface.delete()
    // Four bytes per pixel, with green at offset 1. At scale 1/20 a row has 40 pixels, so x = 600
    // gives (10 * 40 + 30) * 4 + 1 = 1721.
    return [200, 600].map((x) => pixels[(200 * scale * 800 * scale + x * scale) * 4 + 1])
  }
  for (const scale of [1, 1 / 20]) {
    engine.setMotion({ on: true, root: '1:1', timeUs: 0 })
    expect(greens(scale)).toEqual([255, 0])
    engine.setMotion({ on: false })
    expect(greens(scale)).toEqual([0, 0])
  }
})
