/*
 * Checks the round trip between document paints and the colour picker's form, and the edits to
 * gradients, image adjustments and shader parameters. Several tests share the paints declared at
 * the top, which works because the functions under test return new objects instead of changing
 * their input. Some tests go full circle, such as a conversion and its reverse or four quarter
 * turns, and expect to get the starting paint back.
 */
import { describe, expect, test } from 'vitest'
import { SHADER_FILLS } from '../../../shared/look/shader-presets.ts'
import {
  applyPickerPaint,
  DEFAULT_LINEAR_TRANSFORM,
  IDENTITY_MATRIX,
  type Paint,
  paintSwatchCss,
  rotateGradient90,
  shaderSwatchCss,
  shaderValue,
  toPickerPaint,
  withImageAdjustment,
  withShaderValue,
} from './paints.ts'

/**
 * Opacity and blend mode differ from the defaults, so a conversion that loses either one fails the
 * test.
 */
const solid: Paint = { type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 }, opacity: 0.5, blendMode: 'MULTIPLY' }
const image: Paint = {
  type: 'IMAGE',
  opacity: 1,
  image: { hash: new Array(20).fill(1) },
  thumbHash: [1],
  transform: IDENTITY_MATRIX,
  imageScaleMode: 'STRETCH',
}
const stops = [
  { color: { r: 0, g: 0, b: 0, a: 1 }, position: 0 },
  { color: { r: 1, g: 1, b: 1, a: 0 }, position: 1 },
]

describe('the colour picker', () => {
  test('shows a paint of an unknown type as a colour', () => {
    expect(toPickerPaint({ type: 'NOISE', color: { r: 0, g: 1, b: 0, a: 0.2 } })).toEqual({
      type: 'SOLID',
      opacity: 1,
      color: { r: 0, g: 1, b: 0, a: 1 },
    })
    // A single `spacing` number stands for both axes when there is no `patternSpacing`.
    expect(toPickerPaint({ type: 'PATTERN', spacing: 0.2 }).patternSpacing).toEqual({ x: 0.2, y: 0.2 })
    expect(toPickerPaint(image).imageScaleMode).toBe('CROP')
  })

  test('returns a paint unchanged if the user changes nothing', () => {
    for (const paint of [
      solid,
      image,
      { ...image, imageScaleMode: 'TILE', scale: 0.25 } as Paint,
      { ...solid, type: 'GRADIENT_RADIAL', stops, color: undefined } as Paint,
    ]) {
      const { color, ...rest } = applyPickerPaint(paint, toPickerPaint(paint))
      const { color: before, ...expected } = paint
      expect(rest).toEqual(expected)
      expect(color).toEqual(before)
    }
  })

  test('removes fields that belong to the previous type', () => {
    const linear = applyPickerPaint(solid, { type: 'GRADIENT_LINEAR', stops })
    expect(linear).toEqual({
      type: 'GRADIENT_LINEAR',
      stops,
      opacity: 0.5,
      blendMode: 'MULTIPLY',
      transform: DEFAULT_LINEAR_TRANSFORM,
    })
    // The transform survives because both types are gradients. A radial gradient made from a solid
    // would get the identity matrix.
    expect(applyPickerPaint(linear, { type: 'GRADIENT_RADIAL', stops }).transform).toEqual(
      DEFAULT_LINEAR_TRANSFORM,
    )
    // The alpha of 0.4 is replaced by 1, since `opacity` alone carries the transparency of a
    // solid.
    expect(
      applyPickerPaint(image, { type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 0.4 }, opacity: 0.4 }),
    ).toEqual({
      type: 'SOLID',
      opacity: 0.4,
      color: { r: 0, g: 0, b: 0, a: 1 },
    })
  })
})

test('rotating a gradient four times restores it', () => {
  let paint: Paint = { type: 'GRADIENT_LINEAR', transform: IDENTITY_MATRIX }
  paint = rotateGradient90(paint)
  expect(paint.transform).toEqual(DEFAULT_LINEAR_TRANSFORM)
  for (let i = 0; i < 3; i++) paint = rotateGradient90(paint)
  expect(paint.transform).toEqual(IDENTITY_MATRIX)
})

test('removes an image adjustment when its slider returns to 0', () => {
  const adjusted = withImageAdjustment(withImageAdjustment(image, 'contrast', 50), 'exposure', 150)
  // Contrast is stored on a scale of 0.3, so 50 gives 0.5 × 0.3 = 0.15. Exposure of 150 is clamped
  // to 100, which gives 1.
  expect(adjusted.paintFilter).toEqual({ contrast: 0.15, exposure: 1 })
  expect(withImageAdjustment(withImageAdjustment(adjusted, 'contrast', 0), 'exposure', 0)).toEqual(image)
})

test('stores one value for each parameter of a shader, in the preset’s order', () => {
  const preset = SHADER_FILLS.find(({ params }) => params.filter((p) => p.type === 'color').length > 1)
  const [first, second] = preset?.params.filter((param) => param.type === 'color') ?? []
  if (!preset || !first || !second) throw new Error('no preset with two colours')
  const paint: Paint = { type: 'CUSTOM', customEffectId: { assetRef: { key: preset.key, version: '' } } }
  const red = { r: 1, g: 0, b: 0, a: 1 }
  const blue = { r: 0, g: 0, b: 1, a: 0.5 }
  // The second colour is set first and the first colour twice, so the test covers both sorting and
  // replacing.
  let set = withShaderValue(paint, second, blue)
  set = withShaderValue(withShaderValue(set, first, blue), first, red)
  expect(set.componentPropAssignments?.map((given) => given.defID)).toEqual([
    `0:${first.id}`,
    `0:${second.id}`,
  ])
  expect([shaderValue(set, first), shaderValue(set, second)]).toEqual([red, blue])
  // The closing bracket is left out, so a preset with more than two colours also passes.
  expect(shaderSwatchCss(set)).toContain('linear-gradient(135deg, rgba(255, 0, 0, 1), rgba(0, 0, 255, 0.5)')
  expect(paintSwatchCss(image, null)).toBe('var(--vuzir-color-bg-tertiary)')
})
