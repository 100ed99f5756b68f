/*
 * Checks that the two implementations of the colour adjustments agree. Each case builds one set of
 * pixels, draws it through the shader and reads the result back, then runs `adjustPixels` on the
 * same array and compares the bytes.
 */
import { beforeAll, expect, test } from 'vitest'
import { startPaintingInNode } from './fixture.ts'
import { adjustPixels, colorAdjustmentShader } from './image-adjustments.ts'
import { kit, TemporaryObjects } from './kit.ts'

beforeAll(startPaintingInNode)

test.each([
  {},
  { exposure: 0.6 },
  { exposure: -0.5, temperature: 0.7, tint: -0.8 },
  { contrast: 0.6, highlights: -0.9, shadows: 0.8 },
  { contrast: -0.4, vibrance: 0.9, exposure: 0.2 },
  { vibrance: -1 },
])('colour adjustments in memory match those of the shader: %j', (filter) => {
  const module = kit()
  const side = 64
  // many different colours; every fourth pixel is semi-transparent
  const pixels = new Uint8Array(side * side * 4)
  for (let i = 0; i < pixels.length; i += 4) {
    const alpha = i % 16 ? 255 : 90
    const at = i / 4
    // The image is declared as premultiplied, so colours are scaled by alpha first: 200 at alpha
    // 90 is stored as 71.
    pixels.set(
      [at, at * 7, at * 31].map((value) => Math.round(((value % 256) * alpha) / 255)),
      i,
    )
    pixels[i + 3] = alpha
  }
  const info = {
    width: side,
    height: side,
    alphaType: module.AlphaType.Premul,
    colorType: module.ColorType.RGBA_8888,
    colorSpace: module.ColorSpace.SRGB,
  }
  const scratch = new TemporaryObjects()
  const image = scratch.deleteLater(module.MakeImage(info, pixels, side * 4)!)
  const { Clamp } = module.TileMode
  const shader = image.makeShaderOptions(Clamp, Clamp, module.FilterMode.Nearest, module.MipmapMode.None)
  const paint = scratch.deleteLater(new module.Paint())
  paint.setShader(colorAdjustmentShader(filter, scratch.deleteLater(shader), scratch))
  const surface = module.MakeSurface(side, side)!
  surface.getCanvas().drawPaint(paint)
  const drawn = surface.getCanvas().readPixels(0, 0, info) as Uint8Array
  // This overwrites `pixels`, so the image for the shader has to be made from them earlier.
  adjustPixels(pixels, filter)
  let most = 0
  for (let i = 0; i < pixels.length; i++) most = Math.max(most, Math.abs(pixels[i]! - drawn[i]!))
  // Exact equality can't be expected, because `adjustPixels` rounds to entries of lookup tables
  // while the shader computes each colour directly.
  expect(most).toBeLessThanOrEqual(3)
  surface.dispose()
  scratch.deleteAll()
})
