/*
 * Tests how colours are parsed, converted, mixed and checked for contrast. Results are mostly
 * compared as hex text, which rounds each channel to 8 bits and so hides small floating-point
 * errors from the conversions. Expected values are fixed colours, round trips, or properties that
 * must hold, such as a contrast ratio within a narrow range.
 */
import { describe, expect, it } from 'vitest'
import {
  changeHexChannels,
  hexDigitsToRgba,
  hexToRgba,
  hsvToRgb,
  labToRgb,
  rgbToHex,
  rgbToHsv,
  rgbToOklab,
} from './color.ts'
import {
  contrastLines,
  contrastRatio,
  findContrastingColor,
  hsvPointToRgb,
  perceivedColorDistance,
} from './contrast.ts'
import { adjustHuesForDirection, colorAt, mixColorsInSpace } from './mix.ts'
import { parseColor, parseCssColor, parseTypedColor } from './parse-color.ts'

const hex = (text: string) => hexToRgba(text) as NonNullable<ReturnType<typeof hexToRgba>>
/**
 * Sums up a parsed colour as hex, alpha from 0 to 255, and the word "alpha" if the parser reports
 * one. Text that isn't a colour stays null.
 */
const read = (text: string, options?: Parameters<typeof parseColor>[1]) => {
  const parsed = parseColor(text, options)
  return (
    parsed && `${rgbToHex(parsed.color)} ${Math.round(parsed.color.a * 255)}${parsed.alpha ? ' alpha' : ''}`
  )
}

describe('hex digits', () => {
  // Short input is repeated or doubled to fill the channels. With five digits, the first three are
  // doubled and the last two are the alpha; with seven, the last digit is doubled for the alpha;
  // digits after the eighth are ignored.
  it.each([
    ['f', '#ffffff', 255],
    ['ab', '#ababab', 255],
    ['abc', '#aabbcc', 255],
    ['abcd', '#aabbcc', 0xdd],
    ['abcde', '#aabbcc', 0xde],
    ['1234567', '#123456', 0x77],
    ['123456789', '#123456', 0x78],
  ])('%s', (digits, color, alpha) => {
    const rgba = hexDigitsToRgba(digits)
    expect(rgba && rgbToHex(rgba)).toBe(color)
    expect(rgba && rgba.a * 255).toBeCloseTo(alpha)
  })
  // 0xfe + 10 would be 264, so the channel stays at 255 instead of wrapping around.
  it('stepping stops at the lowest and highest value', () =>
    expect(changeHexChannels('#fe0000', new Set(['r'] as const), 10)).toBe('#ff0000'))
})

describe('typed colours', () => {
  // Half alpha is 127.5 of 255 and rounds to 128. Values out of range are limited, as with 150%
  // saturation or a P3 red that sRGB can't show. A colour name wins over hex digits, so "beige" is
  // a name but "bed" is read as #bed. "constructor" is a property that ordinary objects inherit,
  // so looking up a function by name must not find it.
  it.each([
    ['RGB(255 0 0 / 50%)', '#ff0000 128 alpha'],
    ['rgba(255, 0, 0, 0.5)', '#ff0000 128 alpha'],
    ['rgb(1 2 3 / 0.5 / 0.9)', '#010203 128 alpha'],
    ['hsl(120 150% 50%)', '#00ff00 255'],
    ['hsl(0.5turn 100% 50%)', '#00ffff 255'],
    ['oklch(62.796% 0.25768 29.234)', '#ff0000 255'],
    ['oklab(0.62796 0.22486 0.12585)', '#ff0000 255'],
    ['lab(100 0 0)', '#ffffff 255'],
    ['color(display-p3 1 0 0)', '#ff0000 255'],
    ['RebeccaPurple', '#663399 255'],
    ['beige', '#f5f5dc 255'],
    ['bed', '#bbeedd 255'],
    ['x abc', '#aabbcc 255'],
    ['color: #ef0a48;', '#ef0a48 255'],
    // A function with missing or invalid arguments isn't a colour.
    ['rgb(1 2)', null],
    ['rgb(1 2 pear)', null],
    ['constructor(1 2 3)', null],
    ['', null],
  ])('%s', (text, expected) => expect(read(text)).toBe(expected))

  it('can ignore alpha, and can require that the whole text is a colour', () => {
    expect(read('rgb(255 0 0 / 50%)', { alpha: false })).toBe('#ff0000 255')
    expect(read('#ABC;', { strict: true })).toBe('#aabbcc 255')
    expect(read('x abc', { strict: true })).toBeNull()
  })
  it('reads an opacity after a colour', () => {
    expect(parseTypedColor('#ff0000 50%')).toEqual({ hex: '#ff0000', opacity: 50 })
    // The alpha 0x80 is 128 / 255, which rounds to 50 percent.
    expect(parseTypedColor('ff000080')).toEqual({ hex: '#ff0000', opacity: 50 })
    expect(parseTypedColor('red')).toEqual({ hex: '#ff0000' })
    // Not a colour name, but typed text is read leniently. Only the fact that some colour comes
    // back is fixed here.
    expect(parseTypedColor('pear')?.hex).toBeDefined()
    expect(parseTypedColor('transparent')).toEqual({ hex: '#000000', opacity: 0 })
  })
  it('reads colours from style sheets', () => {
    expect(parseCssColor('transparent')?.a).toBe(0)
    expect(parseCssColor('rgba(0, 0, 0, 0.25)')?.a).toBe(0.25)
    expect(parseCssColor('Arial')).toBeNull()
  })
})

describe('conversions', () => {
  it('convert colours to another space and back', () => {
    for (const color of ['#0d99ff', '#f24822', '#14ae5c', '#808080', '#000000', '#ffffff'])
      expect(rgbToHex(hsvToRgb(rgbToHsv(hex(color))))).toBe(color)
    // Hues wrap around, so -30 and 330 degrees are the same.
    expect(hsvToRgb({ h: -30, s: 1, v: 1 })).toEqual(hsvToRgb({ h: 330, s: 1, v: 1 }))
  })
  it('agree with published values', () => {
    expect(rgbToOklab(hex('#ff0000')).map((n) => n.toFixed(3))).toEqual(['0.628', '0.225', '0.126'])
    expect(rgbToHex(labToRgb(53.24, 80.09, 67.2))).toBe('#ff0000')
  })
})

describe('mixing', () => {
  const red = hex('#ff0000')
  const blue = hex('#0000ff')
  it('interpolates hues in the requested direction', () => {
    // Going from 370 down to 350 covers 20 degrees, where 10 to 350 would cover 340.
    expect(adjustHuesForDirection(10, 350, 'SHORTER')).toEqual([370, 350])
    // With equal hues, the longer way is a full turn.
    expect(adjustHuesForDirection(40, 40, 'LONGER')).toEqual([40, 400])
    // A colour without a hue takes over the hue of the other one.
    expect(adjustHuesForDirection(Number.NaN, 40, 'SHORTER')).toEqual([40, 40])
    // Red is at 0 and blue at 240 degrees. The shorter way passes through 300, magenta, and the
    // longer way through 120, green.
    expect(rgbToHex(mixColorsInSpace(red, blue, 0.5, 'HSL', 'SHORTER'))).toBe('#ff00ff')
    expect(rgbToHex(mixColorsInSpace(red, blue, 0.5, 'HSL', 'LONGER'))).toBe('#00ff00')
  })
  it('mixing with a transparent colour keeps the hue of the visible one', () => {
    // The invisible blue adds nothing to the colour, while the alpha is still the average of 1 and
    // 0.
    const mixed = mixColorsInSpace(red, { ...blue, a: 0 }, 0.5, 'OKLAB')
    expect(rgbToHex(mixed)).toBe('#ff0000')
    expect(mixed.a).toBe(0.5)
  })
  it("returns a gradient's colour between, before and after its stops", () => {
    // The stops are out of order on purpose: the result must depend on their positions, not on
    // their order in the list.
    const stops = [
      { color: blue, position: 0.75 },
      { color: red, position: 0.25 },
    ]
    expect([0, 0.5, 1].map((at) => rgbToHex(colorAt(stops, at)))).toEqual(['#ff0000', '#800080', '#0000ff'])
    expect(rgbToHex(colorAt([], 0.5))).toBe('#000000')
  })
})

describe('contrast', () => {
  const [black, white] = [hex('#000000'), hex('#ffffff')]
  it('measures the contrast of transparent colours as they appear on their background', () => {
    expect(contrastRatio(black, white)).toBe(21)
    // Fully transparent black on white looks white, so there is no contrast left.
    expect(contrastRatio({ ...black, a: 0 }, white)).toBe(1)
    expect(perceivedColorDistance(black, white)).toBeCloseTo(100, 3)
    expect(perceivedColorDistance(white, white)).toBe(0)
  })
  it('returns lines along which the contrast ratio is met', () => {
    // Hues are fractions of a turn here, so 2 / 3 is blue. Nothing is darker than black. Pure blue
    // reaches only about 2.4 against black, so at full brightness the saturation has to drop to
    // about 0.63 to reach 4.5.
    const lines = contrastLines(4.5, 2 / 3, 1, black)
    expect(lines.darker).toBeNull()
    expect(lines.lighter?.at(-1)?.v).toBe(1)
    expect(lines.lighter?.at(-1)?.s).toBeCloseTo(0.63, 1)
    // Pure red already reaches 5.25 against black, so the ratio can be met at every saturation.
    expect(contrastLines(4.5, 0, 1, black).lighter).toHaveLength(51)
    for (const point of contrastLines(4.5, 0, 1, white).darker ?? [])
      expect(contrastRatio(hsvPointToRgb(point), white)).toBeCloseTo(4.5, 1)
  })
  it('corrects a colour to the nearest one with enough contrast, if there is one', () => {
    const fg = hex('#7cc4f8')
    // `rgbToHsv` returns degrees, but the hue is expected as a fraction from 0 to 1.
    const fixed = findContrastingColor({ ratio: 4.5, hue: rgbToHsv(fg).h / 360, alpha: 1, fg, bg: white })
    expect(fixed && contrastRatio(fixed, white)).toBeGreaterThan(4.5)
    // The upper limit shows that the colour was changed only as far as needed. Black would also
    // pass the check above.
    expect(fixed && contrastRatio(fixed, white)).toBeLessThan(4.7)
    // With an alpha of 0, every colour looks like the background, so none can reach the ratio.
    expect(findContrastingColor({ ratio: 4.5, hue: 0, alpha: 0, fg, bg: white })).toBeNull()
  })
})
