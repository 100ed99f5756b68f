/*
 * Feeds short SVG texts to `svgToMessage` and checks the message that comes back: which layers
 * exist, how they nest, and their sizes, positions, paints and dashes. `read` wraps a body in an
 * `svg` element, `layers` narrows the result to the node list, and `tree` folds that list into a
 * string, so that a whole hierarchy can be compared at once. Tests that depend on the root element
 * or on damaged text call `svgToMessage` directly. The last group checks that excessive drawings
 * are refused through `tooLarge` and that damaged ones still give values that can be stored.
 */
import { describe, expect, it } from 'vitest'
import { decodeNetwork } from '../look/network.ts'
import { base64ToBytes, type EngineNodeChange, encodeMessage, messageToStoredForm } from '../schema/index.ts'
import { LIMITS } from './budget.ts'
import { type SvgOptions, svgToMessage } from './message.ts'

// These tests check which layers are created. How they look is compared with a browser in e2e/svg-import.

const read = (body: string, root = '', options?: SvgOptions) =>
  svgToMessage(`<svg ${root}>${body}</svg>`, undefined, options)
/**
 * An import without layers has a null message, which becomes an empty list here. A test that
 * indexes the result then sees undefined.
 */
const layers = (...given: Parameters<typeof read>) => read(...given).message?.nodeChanges ?? []
const BOX = 'width="20" height="10"'
const RECT = `<rect ${BOX}/>`
/**
 * The first stop has no attributes, so it is black at 0. The second is needed because a gradient
 * with a single stop becomes a solid paint.
 */
const RAMP = (look: string, kind = 'linear') =>
  `<${kind}Gradient id="g" ${look}><stop/><stop offset="1" stop-color="red"/></${kind}Gradient>`

/**
 * Starts at `0:1`, the temporary parent that the message gives its top layer, and looks up
 * children by parent id. Siblings appear in list order; their position keys are not compared.
 * Opacity is printed only if the layer has one, and `createMessage` leaves it out when it is 1.
 */
function tree(nodes: EngineNodeChange[], parent = '0:1'): string {
  const children = nodes.filter(({ parentIndex }) => parentIndex?.guid === parent)
  const text = ({ name, guid, opacity }: EngineNodeChange) => {
    const inner = tree(nodes, guid)
    return `${name}${opacity ? `@${opacity}` : ''}${inner && `(${inner})`}`
  }
  return children.map(text).join(', ')
}

// In the first row, the unnamed group with one child is dropped and its opacity is multiplied into
// the child: 0.5 × 0.5 = 0.25. A name keeps such a group, as with `Logo`. Rotation, or rounded
// corners under uneven scaling, turn a rectangle into a vector. The open path with fill and stroke
// needs two layers, whereas the line has no area to fill.
it.each([
  [`<g opacity=".5"><rect ${BOX} opacity=".5"/></g>`, 'Rectangle@0.25'],
  [
    `<g id="a" data-name="Logo" opacity=".5">${RECT}</g><circle r="1"/>`,
    'Group(Logo@0.5(Rectangle), Ellipse)',
  ],
  [
    `<rect ${BOX} transform="rotate(45)"/><rect ${BOX} rx="4" transform="scale(2 1)"/>`,
    'Group(Vector, Vector)',
  ],
  [
    `<defs><rect id="r" ${BOX}/></defs><use id="u" href="#r" opacity=".5"/><use id="v" href="#r"/>`,
    'Group(u@0.5(r), r)',
  ],
  [`<switch><foreignObject/><g id="first">${RECT}</g><circle r="1"/></switch>`, 'first(Rectangle)'],
  [`<clipPath id="c">${RECT}</clipPath><circle r="9" clip-path="url(#c)"/>`, 'Clip path group(c, Ellipse)'],
  [
    `<clipPath id="c" clipPathUnits="objectBoundingBox">${RECT}</clipPath><g clip-path="url(#c)">${RECT}</g>`,
    'Rectangle',
  ],
  [
    `<mask id="m">${RECT}</mask><script>x()</script><circle r="9" mask="url(#m)" clip-path="url(#m)"/>`,
    'Ellipse',
  ],
  [
    `<use href="https://example.com/a.svg#r"/><g data-vuzir-skip-parse="true">${RECT}</g><rect id="r" ${BOX}/>`,
    'r',
  ],
  ['<path id="p" d="M0 0H9V9" stroke="red"/><line x2="9" stroke="red"/>', 'Group(p(Fill, Stroke), Vector)'],
])('%s', (body, expected) => expect(tree(layers(body))).toBe(expected))

// Physical units come out at 72 per inch: 10cm / 2.54 × 72 = 283.46. With a view box 100 wide, the
// scale is 2.8346, so the side of 20 becomes 56.69. Without a view box, 96 pixels make an inch, so
// 20 becomes 15. Sizes in pixels stay as they are.
it.each([
  ['width="10cm" height="5cm" viewBox="0 0 100 50"', [283.46, 141.73], 56.69],
  ['width="1in" height="72pt"', [72, 72], 15],
  ['width="200px" height="100"', [200, 100], 20],
])('prints a drawing as large as it says: %s', (root, [width, height], side) => {
  const [frame, square] = layers(RECT, root, { frame: true })
  expect(frame.size).toEqual({ x: expect.closeTo(width, 1), y: expect.closeTo(height, 1) })
  expect(square.size?.x).toBeCloseTo(side, 1)
})

// A missing side follows from the ratio of the view box: a width of 200 for 100 by 50 gives a
// height of 100 and a scale of 2, so 20 becomes 40. In the last row, the symbol's 20 by 20 box is
// fitted into 60 by 100. The scale is 3, and the 40 left over in height is split evenly, hence y =
// 20.
it.each([
  ['viewBox="-50 -50 100 100"', RECT, [100, 100], [50, 50, 20]],
  ['viewBox="0 0 100 50" width="200"', RECT, [200, 100], [0, 0, 40]],
  ['viewBox="0 0 100 50" height="200"', RECT, [400, 200], [0, 0, 80]],
  ['viewBox="0 0 100 100"', `<svg viewBox="0 0 40 40">${RECT}</svg>`, [100, 100], [0, 0, 50]],
  [
    'viewBox="0 0 100 100"',
    '<svg viewBox="0 0 9 9"><rect width="50%" height="9"/></svg>',
    [100, 100],
    [0, 0, 50],
  ],
  [
    'viewBox="0 0 100 100"',
    `<symbol id="s" viewBox="0 0 20 20" width="60">${RECT}</symbol><use href="#s" x="10"/>`,
    [100, 100],
    [10, 20, 60],
  ],
])('shows what has no size as browsers do: %s %s', (root, body, [width, height], [x, y, side]) => {
  // The frame comes first because parents are added before their children. The positions after it
  // are relative to the frame's corner.
  const [frame, ...inner] = layers(body, root, { frame: true, asShown: true })
  expect(frame.size).toEqual({ x: width, y: height })
  expect(inner[0].transform).toMatchObject({ m02: x, m12: y })
  expect(inner[0].size?.x).toBeCloseTo(side)
})

// The rectangle has to stay 20 by 10, which means a scale of 1: the inner view box of 24 must not
// be stretched to some default size of the drawing.
it.each([
  ['', `<symbol id="s" viewBox="0 0 24 24">${RECT}</symbol><use href="#s"/>`],
  ['width="100%"', `<svg viewBox="0 0 24 24">${RECT}</svg>`],
  ['width="100%" height="100%"', `<svg width="100%" height="100%" viewBox="0 0 24 24">${RECT}</svg>`],
])('takes the size of an inner view box where the drawing has none: %s %s', (root, body) => {
  for (const asShown of [true, false])
    expect(layers(body, root, { asShown })[0]?.size).toEqual({ x: 20, y: 10 })
})

// Merging copies must not change what is visible. In the second row, the first circle spans 21 to
// 39 and the second copy's rectangle, drawn later, spans 20 to 40 and hides it. One layer for each
// shape would bring that circle to the front. In the third row, the gradient runs over each copy's
// own box, so a merged shape would stretch it over all three.
it.each([
  ['as one layer', `<rect ${BOX} fill="red"/>`, 'a(Rectangle)', { x: 60, y: 10 }],
  // the second copy of the circle covers the first copy's rectangle
  [
    'apart where motifs overlap in two colours',
    `${RECT}<circle cx="30" r="9" fill="red"/>`,
    'Group(a(Rectangle, Ellipse), a(Rectangle, Ellipse), a(Rectangle, Ellipse))',
  ],
  [
    'apart where each has a gradient',
    `<rect ${BOX} fill="url(#g)"/>`,
    'Group(a(Rectangle), a(Rectangle), a(Rectangle))',
  ],
])('takes the motifs of an exported pattern %s', (_, motif, expected, size?: object) => {
  const uses = ['', 'x="20"', 'x="40"'].map((at) => `<use href="#a" ${at}/>`).join('')
  const found = layers(`<defs>${RAMP('')}<g id="a" data-vuzir-motif="true">${motif}</g></defs>${uses}`)
  expect(tree(found)).toBe(expected)
  // The group `a` is at index 0 and the merged rectangle at index 1. Three copies, each 20 wide
  // and moved by 20, give a width of 60.
  if (size) expect(found[1]!.size).toEqual(size)
})

// There are 7001 layers because the group is kept for its many children and, being the only top
// item, isn't wrapped again. The keys for all children are requested in one call, and they have to
// stay short at this number.
it('leaves positions for layers behind thousands of others in a group', () => {
  const positions = layers(`<g>${RECT.repeat(7000)}</g>`).map(({ parentIndex }) => parentIndex!.position)
  expect(positions).toHaveLength(7001)
  expect(Math.max(...positions.map(({ length }) => length))).toBeLessThan(5)
})

it('puts the top layer at the origin, or creates a frame with the size of the drawing', () => {
  const text = `<svg viewBox="10 10 100 50"><rect x="10" y="10" ${BOX} rx="40"/></svg>`
  const rectangle = { type: 'ROUNDED_RECTANGLE', size: { x: 20, y: 10 } }
  // A radius of 4 fits and stays a corner radius. With 40, the radii are limited to half of each
  // side, 10 and 5, and such uneven corners need a vector. Without a frame, the layer lands at
  // `origin`, whatever its own coordinates are.
  expect(svgToMessage(text.replace('40', '4'), { x: 3, y: 4 })).toMatchObject({
    layers: 1,
    message: {
      nodeChanges: [{ ...rectangle, guid: '4294967294:1', cornerRadius: 4, transform: { m02: 3, m12: 4 } }],
    },
  })
  expect(svgToMessage(text, undefined, { frame: true }).message?.nodeChanges).toMatchObject([
    { type: 'FRAME', name: 'svg', size: { x: 100, y: 50 }, frameMaskDisabled: false },
    { type: 'VECTOR', transform: { m02: 10, m12: 10 }, horizontalConstraint: 'SCALE' },
  ])
})

// Hidden text doesn't count, and a `switch` shows only one child, so one of the two images counts.
it('counts the texts and images that are left out, even if there is nothing else', () => {
  const body = '<g><text>a</text><text display="none"/></g><switch><foreignObject/><image/><image/></switch>'
  expect(read(body)).toEqual({ message: null, skipped: { text: 1, images: 1 }, layers: 0 })
  expect(svgToMessage('<html><text/></html>').skipped).toEqual({ text: 0, images: 0 })
})

// With `x2=".5"` the gradient ends halfway, so the far corners of the shape lie at 2 in its unit
// square and the repetition is lost. At full length no corner lies beyond 1, and nothing is
// reported. A focus counts only if it is off the centre. References that have no effect don't
// count either.
it.each([
  [`<mask id="m">${RECT}</mask><g mask="url(#m)">${RECT}</g>`, true],
  [`<pattern id="p">${RECT}</pattern><circle r="9" style="fill: url(#p)"/>`, true],
  ['<circle r="9" style="mix-blend-mode: multiply"/>', true],
  [`${RAMP('x2=".5" spreadMethod="reflect"')}<g fill="url(#g)">${RECT}</g>`, true],
  [`${RAMP('spreadMethod="reflect"')}<g fill="url(#g)">${RECT}</g>`, undefined],
  [`${RAMP('fx=".2"', 'radial')}<circle r="9" fill="url(#g)"/>`, true],
  [`${RAMP('fx="50%" fy=".5"', 'radial')}<circle r="9" fill="url(#g)"/>`, undefined],
  [
    `<filter id="f"/><circle r="9" filter="none" fill="url(#f)" mask="url(#gone)"/><g filter="url(#f)"/>`,
    undefined,
  ],
])('says whether layers lost some of their look: %s', (body, looks) =>
  expect(read(body).skipped.looks).toBe(looks),
)

it('closes an open path for its fill only', () => {
  const regions = (look: string) =>
    read(`<path d="M0 0H9V9" ${look}/>`).message?.blobs?.map(
      (blob) => decodeNetwork(base64ToBytes(blob))?.regions.length,
    )
  // Each vector has its own blob. With both paints, the fill's blob comes first and has a region,
  // and the stroke's stays open with none.
  expect(['', 'fill="none" stroke="red"', 'stroke="red"'].map(regions)).toEqual([[1], [0], [1, 0]])
})

describe('paints', () => {
  const stop = (offset: number, color: string) => `<stop offset="${offset}" stop-color="${color}"/>`
  const red = { type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }

  it.each([
    ['rgba(255,0,0,.5)', '', [{ ...red, opacity: 0.5 }]],
    ['#f000', '', []],
    ['url(#gone)', '', []],
    ['var(--accent, red)', '', [red]],
    ['context-fill', '', [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }]],
    ['url(#g)', `<linearGradient id="g" href="#g">${stop(0, 'red')}</linearGradient>`, [red]],
    ['url(#g) red', '<linearGradient id="g" href="#g"/>', [red]],
    ['url(#g)', `<linearGradient id="g" x2="0">${stop(0, 'blue')}${stop(1, 'red')}</linearGradient>`, [red]],
    [
      'url(#g)',
      `<radialGradient id="g">${stop(0.6, 'blue')}${stop(0.2, 'red')}</radialGradient>`,
      [{ type: 'GRADIENT_RADIAL', stops: [{ position: 0.6 }, { position: 0.6 }] }],
    ],
  ])('%s %s', (fill, defs, expected) => {
    // Extra fields are ignored, but the number of paints must match, so `[]` means that nothing is
    // painted. A gradient that refers to itself ends at the limit for references. One without
    // length takes its last colour, and an offset of 0.2 after 0.6 is raised to 0.6.
    expect(layers(`${defs}<rect ${BOX} fill="${fill}"/>`)[0].fillPaints).toMatchObject(expected)
  })

  it('keeps wide colours as they are for a wide document', () => {
    const [wide] = layers(`<rect ${BOX} fill="color(display-p3 .8 .2 0)"/>`, '', {
      colorProfile: 'DISPLAY_P3',
    })
    expect(wide.fillPaints?.[0].color).toEqual({ r: 0.8, g: 0.2, b: 0, a: 1 })
  })

  it.each([
    ['5', [10, 10]],
    ['0 0', undefined],
    ['.000001', undefined],
  ])('dashes %s', (dash, expected) => {
    // A single length serves as both dash and gap, and the transform doubles it: 5 becomes 10, and
    // the width of 1 becomes 2. Patterns of zero or almost zero length leave a solid line.
    const [line] = layers(`<line x2="99" stroke="red" stroke-dasharray="${dash}" transform="scale(2)"/>`)
    expect([line.dashPattern, line.strokeWeight]).toEqual([expected, 2])
  })

  // The offset is built into the pattern, whose sum stays 10. After 3, there are 5 left of the
  // dash, then the gap of 2, then the first 3 of the dash and an empty gap. After 9, only 1 of the
  // gap is left, so the pattern begins with an empty dash. Round ends would paint that as a dot,
  // so the offset is dropped and reported as a lost look.
  it.each([
    [3, 'butt', [5, 2, 3, 0]],
    [9, 'butt', [0, 1, 8, 1]],
    [-1, 'butt', [0, 1, 8, 1]],
    [8, 'butt', [0, 2, 8, 0]],
    [20, 'butt', [8, 2]],
    [3, 'round', [5, 2, 3, 0]],
    [9, 'round', [8, 2]],
  ])('dashes that begin after %s, with %s ends', (offset, cap, expected) => {
    const dashes = `stroke-dasharray="8 2" stroke-dashoffset="${offset}" stroke-linecap="${cap}"`
    const { message, skipped } = read(`<line x2="99" stroke="red" ${dashes}/>`)
    expect(message?.nodeChanges[0].dashPattern).toEqual(expected)
    expect(skipped.looks).toBe(cap === 'round' && offset === 9 ? true : undefined)
  })

  // The offset of 100 would begin with a gap of 100, longer than the line of 99, and nothing would
  // be visible. The offset is therefore ignored.
  it('shows a line that an animation would draw later', () => {
    const [line] = layers('<line x2="99" stroke="red" stroke-dasharray="100" stroke-dashoffset="100"/>')
    expect(line.dashPattern).toEqual([100, 100])
  })

  it('restores a gradient from an exported file, for the stroke to which it belongs', () => {
    const transform = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
    const strokes = (paint: object) => {
      const [layer] = layers(
        `<rect ${BOX} fill="none" data-vuzir-gradient-stroke='${JSON.stringify(paint)}'/>`,
      )
      expect(layer.fillPaints).toEqual([])
      return layer.strokePaints
    }
    const type = 'GRADIENT_ANGULAR'
    // Damaged stops are repaired and not dropped: null becomes black at 0, 9 is limited to 1, `x`
    // becomes 0, and the position -1 becomes 0. Unknown fields must not reach the layer.
    const stops = [null, { color: { r: 9, g: 'x', b: 0.5, more: 1 }, position: -1, colorVar: {} }]
    expect(
      strokes({ type, stops, transform: { ...transform, x: 1 }, opacity: '1', blendMode: '-', image: {} }),
    ).toEqual([
      {
        type,
        stops: [
          { color: { r: 0, g: 0, b: 0, a: 1 }, position: 0 },
          { color: { r: 1, g: 0, b: 0.5, a: 1 }, position: 0 },
        ],
        transform,
        opacity: 1,
        visible: true,
        blendMode: 'NORMAL',
      },
    ])
    // These can't be repaired, so the whole paint is rejected. 1e300 is finite here but infinite
    // in single precision.
    for (const wrong of [{ type: 'IMAGE' }, { stops: {} }, { transform: { ...transform, m00: 1e300 } }])
      expect(strokes({ type, stops, transform, ...wrong })).toEqual([])
  })
})

describe('hostile drawings', () => {
  // Nine references to an element that contains them multiply by nine at each level. The limit on
  // depth alone would still allow about 9^17 visits, so the budget has to end the import.
  const fan = '<use href="#a"/>'.repeat(9)

  it.each([
    ['shapes that multiply', `<svg><g id="a">${RECT}${fan}</g></svg>`],
    ['references that draw nothing', `<svg><g id="a">${fan}</g></svg>`],
    [
      'a clip that multiplies',
      `<svg><clipPath id="c"><g id="a">${fan}</g></clipPath><rect ${BOX} clip-path="url(#c)"/></svg>`,
    ],
    ['a long path used often', `<svg><g id="a"><path d="M0 0${'h1'.repeat(50_000)}"/>${fan}</g></svg>`],
    [
      'a long entity used often',
      `<!DOCTYPE svg [<!ENTITY a "${'x'.repeat(1e6)}">]><svg>${'&a;'.repeat(1e4)}</svg>`,
    ],
    [
      'rules for every element',
      `<svg><style>${'*,'.repeat(1e5)}*{fill:red}</style>${'<g/>'.repeat(1e4)}</svg>`,
    ],
    [
      'dashes that multiply',
      `<svg><path id="p" d="M0 0h9e4" stroke="red" stroke-dasharray="1"/>${'<use href="#p"/>'.repeat(999)}</svg>`,
    ],
    ['groups without end', `<svg>${'<g>'.repeat(1e5)}${'</x>'.repeat(1e5)}`],
  ])('refuses %s', (_name, text) =>
    expect(svgToMessage(text)).toMatchObject({ message: null, tooLarge: true }),
  )

  it('imports a drawing whose embedded images exceed the limit for text', () => {
    // The data alone is as long as the limit, so the import succeeds only if embedded images
    // aren't counted as text.
    const photo = `<image href="data:image/jpeg;base64,${'A'.repeat(LIMITS.characters)}"/>`
    expect(svgToMessage(`<svg>${RECT}${photo}</svg>`)).toMatchObject({ layers: 1, skipped: { images: 1 } })
  })

  // The rectangle itself and seventeen copies make 18. The filter is needed because the groups
  // around them are layers too.
  it('stops a chain of references after seventeen', () => {
    expect(
      layers(`<g id="a">${RECT}<use href="#a"/></g>`).filter(({ name }) => name === 'Rectangle'),
    ).toHaveLength(18)
  })

  it('creates only values that a document can store, however the file is damaged', () => {
    const whole =
      '<svg viewBox="0 0 9 9" width="18" height="18"><radialGradient id="g" r="2" gradientTransform="scale(3)"><stop/><stop offset="1"/></radialGradient>' +
      '<clipPath id="c"><circle r="4"/></clipPath><g id="n" transform="skewX(8)scale(2)" clip-path="url(#c)" stroke="red" stroke-width="2" stroke-dasharray="1 2">' +
      '<path d="M1 1a2 3 4 1 0 5 6q1 2 3 4z" fill="url(#g)"/></g><rect width="3" height="4" rx="1" data-vuzir-bg-blur-radius="3"/></svg>'
    // Used as the replacer of `JSON.stringify`, so it visits each nested value. Without it,
    // infinity and NaN would silently turn into null.
    const finite = (_key: string, value: unknown) => {
      if (typeof value === 'number' && !Number.isFinite(Math.fround(value)))
        throw new Error(`${_key} is ${value}`)
      return value
    }
    // Replaces one character at a time, either a digit or the `<` before a tag name, with each of
    // the wrong texts. A null message is an acceptable result; an error is not.
    for (const { index: at } of whole.matchAll(/\d|<[a-z]/g))
      for (const wrong of ['', '0', '-', '1e999', '1e300', '1e-300', '"', '<', '\0']) {
        const text = whole.slice(0, at) + wrong + whole.slice(at + 1)
        const { message } = svgToMessage(text, undefined, { frame: true })
        JSON.stringify(message, finite)
        if (message) encodeMessage(messageToStoredForm(message))
      }
  })
})
