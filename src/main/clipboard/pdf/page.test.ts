/*
 * Runs small PDFs built in memory through the converter and compares the SVG that comes out. Most
 * cases pass page content to `createTestPagePdf`, with page entries or resources as options; the
 * extra arguments become objects that resources refer to from `5 0 R` upwards. `convertPdfOrThrow`
 * then returns the markup, the number of paths and what was skipped. The PostScript cases call the
 * parser and the runner directly on an array used as the stack.
 */
import { expect, it } from 'vitest'
import { svgToMessage } from '../../../shared/svg/message.ts'
import { firstPageToSvg } from './page.ts'
import { parsePostScript, runPostScript } from './postscript.ts'
import { convertPdfOrThrow, createTestPagePdf, pdfOf, streamOf } from './testing.ts'

/**
 * Covers 10 to 30 on both axes. PDF's y axis points up and SVG's points down, so on a page 100
 * high the edge at y = 10 lands at 90.
 */
const square = '10 10 20 20 re'
/**
 * Drops the root tag and leading definitions, so comparisons don't depend on the page size or on
 * how clips and gradients are defined.
 */
const body = (svg: string) => svg.replace(/^<svg[^>]*>(<defs>.*<\/defs>)?/, '').replace('</svg>', '')

// A corner at -10, -10 shifts the square: x becomes 10 + 10 = 20, and y becomes 90 - 10 = 80. A
// box with three numbers falls back to 612 by 792, hence 792 - 10 = 782. A quarter turn swaps
// width and height.
it.each([
  ['a page', '/MediaBox [0 0 200 100]', '200 100', 'M10 90L30 90L30 70L10 70Z'],
  ["a page whose corner isn't at 0, 0", '/MediaBox [-10 -10 190 90]', '200 100', 'M20 80L40 80L40 60L20 60Z'],
  ['a crop', '/MediaBox [0 0 9 9] /CropBox [0 0 200 100]', '200 100', 'M10 90L30 90L30 70L10 70Z'],
  ['a page with an invalid size', '/MediaBox [0 0 200]', '612 792', 'M10 782L30 782L30 762L10 762Z'],
  ['a page rotated clockwise', '/MediaBox [0 0 200 100] /Rotate 90', '100 200', 'M10 10L10 30L30 30L30 10Z'],
  ['a page upside down', '/MediaBox [0 0 200 100] /Rotate 180', '200 100', 'M190 10L170 10L170 30L190 30Z'],
  [
    'a page rotated anticlockwise',
    '/MediaBox [0 0 200 100] /Rotate -90',
    '100 200',
    'M90 190L90 170L70 170L70 190Z',
  ],
])('positions a path on %s', (_case, page, size, path) => {
  const { svg, paths } = convertPdfOrThrow(createTestPagePdf(`${square} f`, { page }))
  expect(svg).toBe(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size}"><path d="${path}" fill="#000000"/></svg>`,
  )
  expect(paths).toBe(1)
})

// Widths and dashes are scaled by the matrix: with `2 0 0 2`, width 3 becomes 6 and dashes 1 2
// become 2 4. Width 0 still has to give a visible line, and dashes that are all zero are dropped.
// `Q` brings black back after the green set inside `q`.
it.each([
  [
    '0 w 1 J 2 j [0 0] 0 d 4 M 10 10 m 20 10 l S',
    'fill="none" stroke="#000000" stroke-width="1" stroke-linecap="round" stroke-linejoin="bevel"',
  ],
  [
    '2 0 0 2 0 0 cm 3 w [1 2] 0 d 1 0 0 RG 5 5 m 10 5 l S',
    'fill="none" stroke="#ff0000" stroke-width="6" stroke-miterlimit="10" stroke-dasharray="2 4"',
  ],
  [`q 0 1 0 rg Q /A gs ${square} f*`, 'fill="#000000" fill-opacity="0.5" fill-rule="evenodd"'],
  [`/All cs 1 scn ${square} f`, 'fill="#000000"'],
  [`/None cs 1 1 scn ${square} f`, 'fill="#ffffff"'],
  [`/Table cs 1 sc ${square} f`, 'fill="#0000ff"'],
  [`0 0 0 0 k ${square} f`, 'fill="#ffffff"'],
  [`/Pattern cs /Missing scn ${square} f`, 'fill="#808080"'],
])('paints %s', (content, attributes) => {
  // The Indexed table holds two RGB colours of three bytes each, so index 1 selects `0000FF`.
  const resources = `/ExtGState << /A << /ca .5 >> >> /ColorSpace << /All [/Separation /All /DeviceGray 9 0 R]
    /None [/DeviceN [/None /None] /DeviceGray 9 0 R] /Table [/Indexed /DeviceRGB 1 <FF00000000FF>] >>`
  // The leading quote closes the path data and `$` ends the match, so an extra or reordered
  // attribute fails.
  expect(body(convertPdfOrThrow(createTestPagePdf(content, { resources })).svg)).toMatch(
    new RegExp(`" ${attributes}/>$`),
  )
})

it('puts consecutive paths with the same clips into one group', () => {
  const clip = '0 0 50 50 re W n'
  // The first clip still applies after `Q`, yet the last path is expected outside any group: a
  // clip covering the whole page adds none.
  const { svg } = convertPdfOrThrow(
    createTestPagePdf(
      `0 0 200 100 re W n q ${clip} ${square} f ${square} f 5 5 9 9 re W* n ${square} f Q ${square} f`,
    ),
  )
  expect(body(svg).replace(/<path[^>]*>/g, '.')).toBe(
    '<g clip-path="url(#c1)">..<g clip-path="url(#c2)">.</g></g>.',
  )
})

const axial = (run: string) => `<< /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceRGB
  /Coords [0 0 200 0] /Function ${run} >> >>`
const blend = (from: string, to: string, n = 1) =>
  `<< /FunctionType 2 /Domain [0 1] /C0 [${from}] /C1 [${to}] /N ${n} >>`
/**
 * Stops reading at the colour, so a stop's opacity doesn't show up here.
 */
const offsets = (svg: string) =>
  [...svg.matchAll(/offset="([^"]*)" stop-color="([^"]*)"/g)].map(([, at, color]) => `${at} ${color}`)

it('converts shadings to gradients', () => {
  const filled = (pattern: string) =>
    convertPdfOrThrow(
      createTestPagePdf(`/Pattern cs /P scn ${square} f`, { resources: '/Pattern << /P 5 0 R >>' }, pattern),
    ).svg
  const straight = filled(axial(blend('1 0 0', '0 0 1')))
  expect(straight).toContain('x2="200" y2="0" gradientTransform="matrix(1 0 0 -1 0 100)"')
  expect(straight).toContain('fill="url(#g1)"')
  expect(offsets(straight)).toEqual(['0 #ff0000', '1 #0000ff'])
  // An exponent of 2 gives a curve, which needs intermediate stops; the linear blend above needs
  // just its two ends.
  expect(offsets(filled(axial(blend('1 0 0', '0 0 1', 2))))).toHaveLength(17)
  const halves = `<< /FunctionType 3 /Domain [0 1] /Bounds [.5] /Encode [0 1 0 1]
    /Functions [${blend('1 0 0', '1 0 0')} ${blend('0 0 1', '0 0 1')}] >>`
  // Two stops at 0.5 keep the jump sharp. With one, red would fade into blue.
  expect(offsets(filled(axial(halves)))).toEqual(['0 #ff0000', '0.5 #ff0000', '0.5 #0000ff', '1 #0000ff'])
  const ring = filled(`<< /PatternType 2 /Shading << /ShadingType 3 /ColorSpace /DeviceGray
    /Coords [50 50 10 50 50 40] /Function ${blend('0', '1')} >> >>`)
  // The radii run from 10 to 40, while SVG offsets count from the centre, so the inner circle sits
  // at 10 / 40 = 0.25.
  expect(offsets(ring)).toEqual(['0.25 #000000', '1 #ffffff'])
})

it('converts colours under a mask of greys to transparent colours', () => {
  // White at the left keeps a colour opaque, and black at the right makes it transparent.
  const greys = axial(blend('1 1 1', '0 0 0'))
  const fades = (mask: string, content = `/Fade gs 1 0 0 rg ${square} f`, more = greys) => {
    const resources = `/ExtGState << /Fade << /SMask << /S /Luminosity /G 5 0 R >> >> >>
      /Pattern << /Run 6 0 R /Tile 7 0 R >>`
    // The tile applies the mask inside its own content, so the fade must survive being drawn
    // through a pattern.
    const tile = streamOf(`/Fade gs 0 0 1 rg 0 0 200 100 re f`, '/PatternType 1 /BBox [0 0 200 100]')
    const group = streamOf(mask, '/Subtype /Form /BBox [0 0 200 100]')
    return convertPdfOrThrow(createTestPagePdf(content, { resources }, group, more, tile)).svg
  }
  const whole = '/Pattern cs /Run scn 0 0 200 100 re f'
  expect(fades(whole)).toContain(
    'stop-color="#ff0000"/><stop offset="1" stop-color="#ff0000" stop-opacity="0"/>',
  )
  expect(fades(whole, `/Fade gs /Pattern cs /Run scn ${square} f`)).toContain('"#000000" stop-opacity="0"')
  expect(fades(whole, `/Pattern cs /Tile scn ${square} f`)).toContain('"#0000ff" stop-opacity="0"')
  expect(fades('.5 g 0 0 200 100 re f')).toContain('fill="#ff0000" fill-opacity="0.5"')
  // a mask that isn't a rectangle, or doesn't cover the path, is ignored
  expect(body(fades('1 g 0 0 m 9 9 l 0 9 l f'))).toContain('fill="#ff0000"/>')
  // The mask ends at 15 but the square reaches 30.
  expect(body(fades('1 g 0 0 15 15 re f'))).toContain('fill="#ff0000"/>')
})

it.each([
  ['a pattern that repeats', '/Pattern cs /Dots scn', true],
  ["a pattern that isn't used", '/Pattern cs /Dots scn 0 g', undefined],
  ['a mask with a shape', '/Mask gs', true],
  ['a blend mode', '/Multiply gs', true],
  ['the plain blend mode', '/Normal gs', undefined],
])("reports whether effects couldn't be converted: %s", (_case, state, looks) => {
  const resources = `/Pattern << /Dots 5 0 R >> /ExtGState << /Multiply << /BM [/Multiply] >>
    /Normal << /BM /Normal /SMask /None >> /Mask << /SMask << /S /Alpha /G 6 0 R >> >> >>`
  // Tiles of 4 by 4 must repeat to fill the 20 by 20 square, so one copy can't stand for the
  // pattern.
  const dots = streamOf('0 0 2 2 re f', '/PatternType 1 /PaintType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4')
  const shape = streamOf('0 0 m 9 9 l 0 9 l f', '/Subtype /Form /BBox [0 0 99 99]')
  expect(
    convertPdfOrThrow(createTestPagePdf(`${state} ${square} f`, { resources }, dots, shape)).skipped.looks,
  ).toBe(looks)
})

it('reads colours from samples and programs', () => {
  const space = (tint: string) =>
    body(
      convertPdfOrThrow(
        createTestPagePdf(
          `/Ink cs .5 scn ${square} f`,
          { resources: '/ColorSpace << /Ink [/Separation /Gold /DeviceRGB 5 0 R] >>' },
          tint,
        ),
      ).svg,
    )
  const ranges = '/Domain [0 1] /Range [0 1 0 1 0 1]'
  // Two samples, red and blue: 0.5 lies halfway, and 127.5 rounds to 80 in hexadecimal.
  expect(
    space(streamOf('\xff\x00\x00\x00\x00\xff', `/FunctionType 0 /Size [2] /BitsPerSample 8 ${ranges}`)),
  ).toContain('#800080')
  // 0.5 exceeds 0.4, so the first branch replaces it with 1 0, and the final 0 completes red.
  expect(
    space(streamOf('{ dup 0.4 gt { pop 1 0 } { 0 1 } ifelse 0 }', `/FunctionType 4 ${ranges}`)),
  ).toContain('#ff0000')
})

// The first program keeps the smaller number: 3 > 5 is false, so nothing is swapped and `pop`
// removes 5. Division by zero yields 0, not infinity.
it.each([
  ['{ 2 copy gt { exch } if pop }', [3, 5], [3]],
  ['{ 1 0 div }', [], [0]],
  ['{ 3 1 roll }', [1, 2, 3], [3, 1, 2]],
  ['{ 3 -1 roll }', [1, 2, 3], [2, 3, 1]],
  ['{ 1 index }', [7, 8], [7, 8, 7]],
])('calculates %s', (program, stack, left) => {
  // The result is left in the array that was passed in.
  runPostScript(parsePostScript(program), stack)
  expect(stack).toEqual(left)
})

it('stops programs and content that would run endlessly', () => {
  const stack = [1, 1]
  runPostScript(parsePostScript(`{ ${'dup copy 99 '.repeat(1000)} }`), stack)
  expect(stack.length).toBeLessThanOrEqual(100)
  expect(parsePostScript('{'.repeat(100_000))).toHaveLength(1)
  // The form draws itself three times, so each level of nesting would triple the work.
  const form = streamOf('/F Do '.repeat(3), '/Subtype /Form')
  expect(() =>
    convertPdfOrThrow(createTestPagePdf('/F Do', { resources: '/XObject << /F 5 0 R >>' }, form)),
  ).toThrow()
})

it('draws forms in a page, and counts omitted texts and images', () => {
  const form = streamOf(
    `${square} f`,
    '/Subtype /Form /Group << >> /Matrix [1 0 0 1 100 0] /BBox [0 0 50 50]',
  )
  // The empty string adds nothing to the text count. The inline image's data contains an `EI`
  // between spaces before the real end, so that word alone doesn't end the image.
  const { svg, skipped, paths } = convertPdfOrThrow(
    createTestPagePdf(
      'BT (Hi) Tj [(a) 3 (b)] TJ () Tj ET BI /W 1 /H 1 ID \x00 EI f\x01 EI /A gs /F Do /I Do',
      { resources: '/XObject << /F 5 0 R /I 6 0 R >> /ExtGState << /A << /ca .5 >> >>' },
      form,
      streamOf('', '/Subtype /Image'),
    ),
  )
  expect(skipped).toEqual({ text: 2, images: 2 })
  expect(paths).toBe(1)
  // The opacity belongs on the group because the form is a transparency group. Its matrix moves
  // the square 100 to the right.
  expect(body(svg)).toBe(
    '<g opacity="0.5"><g clip-path="url(#c1)"><path d="M110 90L130 90L130 70L110 70Z" fill="#000000"/></g></g>',
  )
  expect(svgToMessage(svg).layers).toBeGreaterThan(0)
})

it("returns null for data that isn't a PDF or has no page", () => {
  // Returns its input because nothing here is compressed.
  const inflate = (data: Uint8Array) => data
  expect(firstPageToSvg(Buffer.from('<svg/>'), inflate)).toBeNull()
  expect(firstPageToSvg(pdfOf('<< /Type /Font >>'), inflate)).toBeNull()
})
