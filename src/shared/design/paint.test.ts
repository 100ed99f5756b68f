/*
 * Checks the functions that edit a paint in the colour picker: changing its type, previewing it as
 * CSS, placing stops and flipping a gradient. Most cases compare plain values, while the flip test
 * samples mixed colours, so it covers stop order and hue direction together.
 */
import { expect, it } from 'vitest'
import { rgbToHex } from './color.ts'
import { colorAt } from './mix.ts'
import {
  changePaintType,
  flipGradient,
  newStopPosition,
  type PickerPaint,
  previewPaintCss,
  setInterpolationSpace,
  snapStopPosition,
} from './paint.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }
/**
 * Gives each stop the same colour, for tests in which only the positions matter.
 */
const at = (...positions: number[]) => positions.map((position) => ({ color: red, position }))

it('turns a solid into a gradient that fades it out, and back', () => {
  const solid: PickerPaint = { type: 'SOLID', color: red, opacity: 0.5, blendMode: 'MULTIPLY' }
  const gradient = changePaintType(solid, 'GRADIENT_LINEAR')
  expect(gradient).toMatchObject({
    opacity: 1,
    blendMode: 'MULTIPLY',
    stops: [
      { color: red, position: 0 },
      { color: { ...red, a: 0 }, position: 1 },
    ],
  })
  // The solid takes the first stop's colour and alpha. That stop was made opaque, so the opacity
  // comes back as 1, not as the initial 0.5.
  expect(changePaintType(gradient, 'SOLID')).toMatchObject({ color: red, opacity: 1 })
})

it('previews gradients in their own colour space', () => {
  const paint: PickerPaint = { type: 'GRADIENT_LINEAR', stops: at(1 / 3) }
  // The single stop is listed twice because a CSS gradient needs two. Its position is rounded to a
  // tenth of a percent.
  expect(previewPaintCss(paint)).toBe('linear-gradient(90deg, #ff0000 33.3%, #ff0000 33.3%)')
  // No hue method was set, so a space with a hue channel gets INCREASING.
  expect(previewPaintCss(setInterpolationSpace(paint, 'OKLCH'))).toContain('90deg in oklch increasing hue')
})

it('places a dropped stop next to its neighbour, on the side that it came from', () => {
  expect(snapStopPosition(at(0.5, 0), 1, 0.49)).toBe(0.499)
  expect(snapStopPosition(at(0.5, 0), 1, 0.51)).toBe(0.501)
  // Nothing fits after position 1, so the dropped stop goes before its neighbour.
  expect(snapStopPosition(at(1, 0), 1, 1)).toBe(0.999)
  expect(snapStopPosition(at(0.5, 0), 1, 0.6)).toBe(0.6)
})

it('returns a position for the next stop', () => {
  expect(newStopPosition([], 0)).toBe(0)
  expect(newStopPosition(at(0.2), 0)).toBe(1)
  // The last stop has no successor, so the gap before it is halved: (0.5 + 1) / 2.
  expect(newStopPosition(at(0, 0.5, 1), 2)).toBe(0.75)
  expect(newStopPosition(at(0, 0.5, 1), 0)).toBe(0.25)
})

it.each(['DEFAULT', 'OKLCH', 'HSL'] as const)('flips a gradient into its mirror image in %s', (space) => {
  const green = { r: 0, g: 1, b: 0, a: 1 }
  const blue = { r: 0, g: 0, b: 1, a: 1 }
  const paint = setInterpolationSpace(
    {
      type: 'GRADIENT_LINEAR',
      stops: [
        { color: red, position: 0 },
        { color: blue, position: 0.5 },
        { color: green, position: 0.5 },
        { color: red, position: 1 },
      ],
    },
    space,
  )
  const look = (
    { stops = [], interpolationColorSpace, interpolationHueMethod }: PickerPaint,
    place: number,
  ) => rgbToHex(colorAt(stops, place, interpolationColorSpace, interpolationHueMethod))
  // These places avoid 0.5, where two stops meet in a hard edge. Comparing hex colours hides tiny
  // rounding differences from 1 - place.
  for (const place of [0.1, 0.4, 0.6, 0.9])
    expect(look(flipGradient(paint), 1 - place)).toBe(look(paint, place))
})
