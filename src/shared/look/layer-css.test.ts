/*
 * Checks the exact CSS text that the layer formatter produces, from small layer objects that set
 * only the fields under test. Tables of cases pass a layer, with or without a parent, to
 * `layerToCss` and compare the result with expected text. Appearance cases look for a fragment of
 * the output, whereas placement cases compare all of it, so an additional or missing line fails
 * there. Gradient angles and hidden paints are tested directly through `formatCssPaint`.
 */
import { describe, expect, it } from 'vitest'
import { formatCssPaint, layerToCss } from './layer-css.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const stops = [
  { color: red, position: 0 },
  { color: blue, position: 1 },
]

describe('CSS of a layer', () => {
  it('writes name and box for a layer without fields', () => {
    expect(layerToCss({})).toBe(
      '/* Layer */\n\nposition: absolute;\nwidth: 0px;\nheight: 0px;\nleft: 0px;\ntop: 0px;\n',
    )
  })

  it('a layer’s name can’t end the CSS comment that contains it', () => {
    expect(layerToCss({ name: 'a */ b' })).toMatch(/^\/\* a \* \/ b \*\/\n/)
  })

  // These layers have no parent and mostly no size. An untransformed gradient still gets 90deg
  // then, because `atan2` of two zeros is 0 and CSS counts angles from the top. In the cases with
  // several fills, the expected order is the reverse of the input, as CSS lists the top background
  // first.
  it.each([
    [
      { transform: { m00: Math.cos(Math.PI / 6), m01: -0.5, m02: 0, m10: 0.5, m11: 0.866, m12: 0 } },
      'transform-origin: 0 0;\ntransform: rotate(30deg);',
    ],
    [
      { transform: { m00: -1, m01: 0, m02: 90, m10: 0, m11: 1, m12: 0 } },
      'transform: matrix(-1, 0, 0, 1, 0, 0);',
    ],
    [
      { stackMode: 'HORIZONTAL', stackHorizontalPadding: 16, stackVerticalPadding: 8 },
      'padding: 8px 16px 8px 16px;\ngap: 0px;\nbox-sizing: border-box;',
    ],
    [{ type: 'TEXT', lineHeight: { value: 100, units: 'PERCENT' } }, 'line-height: normal;'],
    [{ type: 'TEXT', lineHeight: { value: 1.5, units: 'RAW' } }, 'line-height: 1.5;'],
    [{ type: 'TEXT', letterSpacing: { value: 5, units: 'PERCENT' } }, 'letter-spacing: 0.05em;'],
    [
      { type: 'TEXT', fontName: { family: 'Inter', style: 'Semi Bold Italic', postscript: '' } },
      'font-weight: 600;',
    ],
    [
      { rectangleTopLeftCornerRadius: 8, rectangleBottomRightCornerRadius: 0 },
      'border-radius: 8px 0px 0px 0px;',
    ],
    [{ effects: [{ type: 'BACKGROUND_BLUR', radius: 20 }] }, 'backdrop-filter: blur(10px);'],
    [{ opacity: 0.456 }, 'opacity: 0.46;'],
    [
      {
        fillPaints: [
          { type: 'SOLID', color: red },
          { type: 'GRADIENT_LINEAR', stops },
        ],
      },
      'background: linear-gradient(90deg, #ff0000 0%, #0000ff 100%), #ff0000;',
    ],
    [
      {
        fillPaints: [
          { type: 'SOLID', color: red },
          { type: 'IMAGE' },
          { type: 'SOLID', color: blue, opacity: 0.5 },
        ],
      },
      'background: linear-gradient(rgba(0, 0, 255, 0.5), rgba(0, 0, 255, 0.5)), url(image.png), #ff0000;',
    ],
    [
      { type: 'TEXT', fillPaints: [{ type: 'GRADIENT_LINEAR', stops }] },
      'background: linear-gradient(90deg, #ff0000 0%, #0000ff 100%);\nbackground-clip: text;',
    ],
    [
      { strokePaints: [{ type: 'GRADIENT_LINEAR', stops, opacity: 0.5 }], strokeWeight: 2 },
      'border: 2px solid rgba(255, 0, 0, 0.5);',
    ],
  ] as const)('%j', (node, line) => {
    // The cast is needed because `as const` makes the rows deeply readonly.
    expect(layerToCss(node as Parameters<typeof layerToCss>[0])).toContain(line)
  })

  // The last case has a parent with auto layout but is positioned absolutely, so it must get the
  // same box as a layer without a parent.
  it.each([
    ['a row', 'HORIZONTAL', { size: { x: 80, y: 20 } }, 'width: 80px;\nheight: 20px;\nflex: none;\n'],
    [
      'a column that it fills',
      'VERTICAL',
      { size: { x: 80, y: 20 }, stackChildPrimaryGrow: 1, stackChildAlignSelf: 'STRETCH' },
      'align-self: stretch;\nflex: 1 0 0;\n',
    ],
    [
      'a row that it doesn’t stand in',
      'HORIZONTAL',
      { stackPositioning: 'ABSOLUTE' },
      'position: absolute;\nwidth: 0px;\nheight: 0px;\nleft: 0px;\ntop: 0px;\n',
    ],
  ] as const)('places a layer in %s', (_, stackMode, node, box) => {
    expect(layerToCss(node, { stackMode })).toBe(`/* Layer */\n\n${box}`)
  })

  it('calculates a gradient’s angle from its transform and the layer’s size', () => {
    // The determinant is 1, so the direction is (0, 10) in a layer of 10 × 10. `atan2` gives 90°
    // for it, and the shift to CSS angles makes that 180deg, which is downwards.
    const down = { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 }
    expect(formatCssPaint({ type: 'GRADIENT_LINEAR', stops, transform: down }, { x: 10, y: 10 })).toMatch(
      /\(180deg/,
    )
    expect(formatCssPaint({ visible: false, color: red }, { x: 1, y: 1 })).toBeNull()
  })
})
