/*
 * Checks how picker changes are merged into paints, how image crops are computed, and which
 * colours become swatches. The paint tests turn a paint into what the picker shows with
 * `toPickerPaint`, spread a change over that, and pass it to `paintFromPicker` together with the
 * original. Crops are rectangles in fractions of the image, so `w: 0.25` is a quarter of its width
 * whatever its size in pixels.
 */
import { expect, test } from 'vitest'
import { convertToCroppedImage } from '../../../../shared/look/image-placement.ts'
import { type Paint, toPickerPaint } from '../../images/paints.ts'
import { recolor } from '../colors/change-colors.ts'
import { adaptCropToLayer, type Crop, cropOf, undistortCrop, withCrop, zoomCrop } from './image-crop.ts'
import { paintFromPicker } from './paint-edits.ts'
import { collectSwatches } from './swatches.ts'

const color = (r: number) => ({ r, g: 0, b: 0, a: 1 })
const alias = { dataType: 'ALIAS', value: { alias: { guid: '1:9' } } } as Paint['colorVar']

test("choosing another colour detaches the variable, changing the opacity doesn't", () => {
  const bound: Paint = { type: 'SOLID', color: color(1), opacity: 1, colorVar: alias }
  const picker = toPickerPaint(bound)
  // The RGB is the same as before, so `paintFromPicker` puts the original colour back and the
  // alias survives.
  expect(paintFromPicker(bound, { ...picker, opacity: 0.5 }).colorVar).toEqual(alias)
  expect(paintFromPicker(bound, { ...picker, color: color(0.5) }).colorVar).toBeUndefined()
})

test('changing the opacity or blend mode of a paint keeps a translucent variable', () => {
  const half = { ...color(1), a: 0.5 }
  const bound: Paint = { type: 'SOLID', color: half, opacity: 1, colorVar: alias }
  const changes = { opacity: 0.8, blendMode: 'MULTIPLY' } as const
  // The picker's colour has lost the alpha of 0.5. If the original colour weren't restored, it
  // would count as changed and the alias would be dropped.
  expect(paintFromPicker(bound, { ...toPickerPaint(bound), ...changes })).toEqual({ ...bound, ...changes })
  expect(recolor({ color: color(1), opacity: 0.8 })(bound)).toEqual({ ...bound, opacity: 0.8 })
  expect(recolor({ color: color(0) })(bound).color).toEqual(color(0))
})

test('a shader stays one when its opacity or blend mode changes, but not when a colour is chosen', () => {
  const shader = { type: 'CUSTOM', opacity: 1, customEffectId: { guid: '1:9' } } as Paint
  const picker = toPickerPaint(shader)
  const changes = { opacity: 0.5, blendMode: 'MULTIPLY' } as const
  // The shown colour is the same but the opacity differs, so the original shader is copied with
  // just these two values replaced.
  expect(paintFromPicker(shader, { ...picker, ...changes })).toEqual({ ...shader, ...changes })
  // opening the picker's tab for solid colours sends the shown colour unchanged
  for (const next of [picker, { ...picker, color: color(1) }])
    expect(paintFromPicker(shader, next)).toEqual({ type: 'SOLID', opacity: 1, color: next.color })
})

test('a gradient keeps the variables of the stops that were only moved', () => {
  const stops = [
    { color: color(1), position: 0 },
    { color: color(0), position: 1 },
  ]
  // `stopsVar` repeats the colours and positions of `stops` and adds the alias to each.
  const stopsVar = stops.map((stop) => ({ ...stop, colorVar: alias }))
  const gradient: Paint = { type: 'GRADIENT_LINEAR', stops, stopsVar } as Paint
  const edited = paintFromPicker(gradient, {
    ...toPickerPaint(gradient),
    stops: [
      { color: color(1), position: 0.2 },
      { color: color(0.5), position: 1 },
    ],
  })
  // The first stop moved from 0 to 0.2 with its colour intact and keeps its alias. The second
  // stayed at 1 but changed colour, so it loses its own.
  expect(edited.stopsVar).toEqual([
    { color: color(1), position: 0.2, colorVar: alias },
    { color: color(0.5), position: 1 },
  ])
  // the stops in reverse order, and a new one with the colour of an existing stop
  const turned = [color(0), color(1), color(1)].map((each, i) => ({ color: each, position: i / 2 }))
  // There are two aliases for three stops. Black and the first red take them, and the second red
  // gets none.
  const { stopsVar: after } = paintFromPicker(gradient, { ...toPickerPaint(gradient), stops: turned })
  expect(after?.map(({ colorVar }) => !!colorVar)).toEqual([true, true, false])
})

test('cropping starts from the visible part of the image and stays inside the image', () => {
  const wide: Paint = {
    type: 'IMAGE',
    imageScaleMode: 'FILL',
    originalImageWidth: 400,
    originalImageHeight: 100,
  }
  const free = convertToCroppedImage(wide, { x: 50, y: 50 })
  // Filling a 50 × 50 layer scales the 400 × 100 image to 200 × 50. A quarter of the width is
  // visible, starting at (1 - 0.25) / 2 = 0.375.
  expect(cropOf(free)).toEqual({ x: 0.375, y: 0, w: 0.25, h: 1 })
  // Zooming by 2 halves both sides around the centre, so `x` becomes 0.5 - 0.125 / 2 = 0.4375.
  // This constant hides the function `near` within this test.
  const near = zoomCrop(cropOf(free), 2)
  expect(near).toEqual({ x: 0.4375, y: 0.25, w: 0.125, h: 0.5 })
  expect(cropOf(withCrop(free, near))).toEqual(near)
})

// The starting crop covers 50 × 50 pixels of the image. For the 200 × 50 layer it becomes 100 ×
// 25, which has the same area. For the 50 × 450 layer that area would need a height of 150, so the
// height stops at the image's 100 and the width is 100 / 9 pixels, or 1/36 of 400.
test.each([
  ['as it was', { x: 50, y: 50 }, near(0.125, 0.5)],
  ['pulled wide', { x: 200, y: 50 }, near(0.25, 0.25)],
  ['pulled so high that the picture ends', { x: 50, y: 450 }, near(1 / 36, 1)],
])('a crop gets true proportions in a layer %s', (_, layer, expected) => {
  const paint: Paint = { type: 'IMAGE', originalImageWidth: 400, originalImageHeight: 100 }
  const crop = undistortCrop(near(0.125, 0.5), paint, layer)
  for (const side of ['x', 'y', 'w', 'h'] as const) expect(crop[side]).toBeCloseTo(expected[side])
})

test('layers with other proportions keep the centre and zoom of a cropped image', () => {
  const paint: Paint = { type: 'IMAGE', originalImageWidth: 400, originalImageHeight: 100 }
  const inSquare = withCrop(paint, { x: 0.5, y: 0.25, w: 0.125, h: 0.5 })
  const shown = (x: number, y: number) => cropOf(adaptCropToLayer(inSquare, { x, y }))
  expect(shown(50, 50)).toEqual(cropOf(inSquare))
  // The height stays 0.5 and the width follows the layer's proportions: 4:1 gives 200 × 50 pixels,
  // so `w` is 0.5. The centre stays at 0.5625, hence `x` is 0.3125.
  expect(shown(200, 50)).toEqual({ x: 0.3125, y: 0.25, w: 0.5, h: 0.5 })
  expect(shown(50, 200)).toEqual({ x: 0.546875, y: 0.25, w: 0.03125, h: 0.5 })
  // A layer without height has no usable proportions, so the same paint object comes back.
  expect(adaptCropToLayer(inSquare, { x: 50, y: 0 })).toBe(inSquare)
})

/** Returns a crop of the given size around the centre of the image. */
function near(w: number, h: number): Crop {
  // Equal margins on opposite sides centre the crop. The table of `test.each` above can call this
  // function because function declarations are hoisted.
  return { x: (1 - w) / 2, y: (1 - h) / 2, w, h }
}

test('swatches contain each colour once, translucent ones with their alpha', () => {
  const style = (fillPaints: Paint[]) => ({ kind: 'FILL' as const, node: { fillPaints } as never })
  const found = collectSwatches(
    [
      { id: 'a', type: 'COLOR' },
      { id: 'b', type: 'FLOAT' },
    ],
    [
      style([
        { type: 'SOLID', color: color(1) },
        { type: 'SOLID', color: color(0), visible: false },
      ]),
      style([{ type: 'SOLID', color: color(0), opacity: 0.5 }]),
      style([{ type: 'GRADIENT_LINEAR' }]),
    ],
    () => color(1),
  )
  // The lookup returns red for either id, but 'b' isn't a colour variable. In the first style the
  // hidden black is skipped and red is a duplicate. The gradient adds nothing.
  expect(found).toEqual(['#ff0000', 'rgba(0, 0, 0, 0.5)'])
})
