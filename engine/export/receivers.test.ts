/*
 * Exports small test documents as SVG, PDF or PNG and checks the outcome, largely by matching
 * patterns in the file's text. Layers usually go through `file`, which builds an engine, registers
 * the photo's data and then calls the export hook; `svg` and `pdf` wrap it and return a string.
 * Tests that need a wide-gamut profile, a photo with transparency or an export in several calls
 * set up an engine of their own. The engines share the drawing library, which has to be loaded
 * before the first test runs.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { unzlibSync, zlibSync } from 'fflate'
import { beforeAll, describe, expect, it } from 'vitest'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { UncompressedImage } from '../engine.ts'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { hooks } from '../parts.ts'
import { createFontWithCharacters } from '../text/fixture.ts'
import { texts } from '../text/texts.ts'
import { compressImage } from './compress.ts'

/**
 * Checks that exported files work in other programs, which may support only a part of a format or interpret it
 * differently.
 */

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const red = [solidPaint(1, 0, 0)]
/**
 * The hash is twenty bytes of 5, which is `'05'.repeat(20)` in hexadecimal. `file` registers the
 * image data under that key, so the two must change together, or the paint no longer finds its
 * image.
 */
const photo = {
  type: 'IMAGE',
  image: { hash: new Uint8Array(20).fill(5) },
  originalImageWidth: 40,
  originalImageHeight: 40,
} as Paint
const noise = { type: 'NOISE', noiseType: 'MONOTONE', noiseSize: { x: 1, y: 1 }, density: 0.5 } as const
const blur = { type: 'BACKGROUND_BLUR', radius: 8 } as const
/**
 * The mask comes before the layer it masks. Its ellipse covers 40 by 40 units of a rectangle of
 * 100 by 100, so tests can tell the visible part from the whole by the size alone.
 */
const masked: Drawn[] = [
  { type: 'ELLIPSE', x: 20, y: 20, w: 40, h: 40, mask: true, fillPaints: [solidPaint(0, 0, 0)] },
  { w: 100, h: 100, fillPaints: red },
]

/**
 * Refs follow the order of the layers: the first one is 1:10, then come its children, then the
 * next layer. A frame with two children is thus followed by 1:13. The image has to be registered
 * before the export. Text formats answer with bytes, PNG with pixels that have a width and height,
 * so callers expecting text wrap the result in `String`.
 */
function file(layers: Drawn[], settings: object, refs = ['1:10']) {
  const engine = createTestEngine(kit, layers)
  const data = Uint8Array.from([0xff, 0xd8, 1, 2, 3])
  hooks.calls.exportImage?.(engine, '05'.repeat(20), { kind: 'file', width: 40, height: 40, data })
  const answer = hooks.calls.exportNodes?.(engine, refs, { ...settings }, { allowPending: true })
  if (answer?.status !== 'ok') throw new Error('nothing exported')
  return 'bytes' in answer ? new TextDecoder('latin1').decode(answer.bytes) : answer.pixels
}
/**
 * Without `refs` the default of `file` applies and the first layer is exported. An empty list is
 * different: it exports the whole page.
 */
const svg = (layers: Drawn[], refs?: string[]) => String(file(layers, { imageType: 'SVG' }, refs))

describe('SVG for programs with limited support', () => {
  it.each([
    ['photos', { w: 40, h: 40, fillPaints: [photo] }],
    ['tiles', { w: 40, h: 40, fillPaints: [{ ...photo, imageScaleMode: 'TILE' } as Paint] }],
    ['noise', { fillPaints: red, effects: [noise as never] }],
    ['what shows blurred', { w: 99, children: [{ fillPaints: red }, { effects: [blur] }], type: 'FRAME' }],
  ] as [string, Drawn][])('refers by the old name to %s', (_, layer) => {
    const text = svg([layer])
    // The last pattern of this test has a space before `href`, so it finds the attribute without a
    // prefix but not `xlink:href`, where a colon comes first.
    expect(text).toMatch(/<svg [^>]*xmlns:xlink=/)
    expect(text).toMatch(/<image [^>]*xlink:href="data:/)
    expect(text).not.toMatch(/ href=/)
  })

  it('holds the bytes of photos', () => {
    // The base64 text is the five bytes ff d8 01 02 03 from `file`, unchanged. They aren't a
    // complete JPEG, so this also shows that the photo is copied and not encoded again.
    expect(svg([{ w: 40, h: 40, fillPaints: [photo] }])).toContain('"data:image/jpeg;base64,/9gBAgM="')
  })

  it('draws masks in white, limited to the mask’s area', () => {
    const faint = { ...masked[0], opacity: 0.5 }
    const text = svg([{ type: 'GROUP' as never, resizeToFit: true, children: [faint, masked[1]!] }])
    // If there is no mask, the empty string makes the following expectations fail with a readable
    // message instead of an exception.
    const [mask] = text.match(/<mask [\s\S]*?<\/mask>/) ?? ['']
    // The mask's area is the ellipse's 40 units plus 2, and not the 100 units of the rectangle
    // that it masks.
    expect(mask).toMatch(/ width="42" height="42">/)
    expect(mask).toContain('fill="#FFFFFF"')
    // For a luminance mask the brightness of the colours counts, so the ellipse must keep its own
    // black here. White would show everything that the black hides.
    const luminance = [{ ...masked[0], maskType: 'LUMINANCE' as const }, masked[1]]
    expect(svg([{ type: 'FRAME', children: luminance }])).toMatch(/<mask [^>]*>\n<ellipse [^>]*"#000000"/)
  })

  it.each<[string, Drawn, Drawn, string]>([
    ['an opaque mask as a clip', {}, {}, '<g clip-path="url(#clip0)">'],
    [
      'nothing under it mixing with what it shows',
      {},
      { blendMode: 'MULTIPLY' },
      '<g style="isolation:isolate" clip-path="url(#clip0)">',
    ],
    [
      'the line of a mask alone as a mask',
      { fillPaints: [], strokePaints: red },
      {},
      '<g mask="url(#mask0)">',
    ],
  ])('has %s', (_, mask, shown, group) => {
    // The spread order matters: each row of the table overrides only the properties that it names,
    // and the rest comes from `masked`.
    const children = [
      { ...masked[0], ...mask },
      { ...masked[1], ...shown },
    ]
    // The expected strings contain `clip0`, so the mask's clip has to be the first in the file.
    // `frameMaskDisabled` keeps the frame from adding a clip of its own.
    expect(svg([{ type: 'FRAME', frameMaskDisabled: true, children }])).toContain(group)
  })

  it('draws masks in white, also with blend modes and shadows', () => {
    const shadow = { type: 'INNER_SHADOW', color: { r: 0, g: 0, b: 0, a: 1 }, radius: 9 } as const
    const mask: Drawn = { ...masked[0], blendMode: 'DIFFERENCE', effects: [shadow] }
    const text = svg([{ type: 'FRAME', children: [mask, masked[1]] }])
    // The matrix expected below has five numbers per output channel. The first three rows are 0 0
    // 0 0 1, which sets red, green and blue to 1 whatever the input is; the last row, 0 0 0 1 0,
    // keeps the alpha. The filter's result is therefore white in the mask's shape.
    expect(text).toMatch(/<mask /)
    expect(text).not.toContain('mix-blend-mode')
    expect(text).toMatch(/values="0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 0 0 0 1 0"\/>\n<\/filter>/)
  })

  it.each([
    [20, 25, 0],
    // With this many small shapes, other programs take longer to display the file than with an image.
    [1, 0, 1],
  ])(
    'has a pattern of motifs %s wide as one shape in %s places in an SVG, and %s images',
    (side, uses, images) => {
      // The paint finds its motif by this id. The dot lies at y 500 and isn't among the exported
      // refs, so the ellipses counted below come from the pattern and not from the dot itself.
      const guid = { sessionID: 5, localID: 5 }
      const pattern = { type: 'PATTERN', sourceNodeId: guid } as Paint
      const dot: Drawn = { type: 'ELLIPSE', guid, y: 500, w: side, h: side, fillPaints: red }
      const text = svg([{ fillPaints: [pattern] }, dot])
      const count = (part: string) => text.split(part).length - 1
      // The filled layer has the default size of 100 by 100. A dot of 20 fits 5 × 5 = 25 times, as
      // one ellipse and 25 uses. A dot of 1 would need 10,000 places, so a single image replaces
      // them.
      expect([count('<use '), count('<ellipse '), count('<image ')]).toEqual([uses, images ? 0 : 1, images])
    },
  )

  it('leaves to a frame the opacity of what shows blurred in it', () => {
    const children = [
      { w: 99, h: 99, fillPaints: red },
      { w: 99, h: 99, fillPaints: [], effects: [blur] },
    ]
    // The frame's group applies the opacity of 0.5 to the image. If the pixels had it as well, it
    // would count twice, so the embedded PNG must be opaque.
    const [, png] = svg([{ type: 'FRAME', opacity: 0.5, children }]).match(/base64,([^"]+)/) ?? []
    const image = kit.MakeImageFromEncoded(Buffer.from(png!, 'base64'))!
    const { AlphaType, ColorType, ColorSpace } = kit
    // With unpremultiplied RGBA the four bytes read are the plain colour and its alpha, and can be
    // compared directly with opaque red.
    const form = {
      alphaType: AlphaType.Unpremul,
      colorType: ColorType.RGBA_8888,
      colorSpace: ColorSpace.SRGB,
    }
    const [x, y] = [image.width() / 2, image.height() / 2].map(Math.floor)
    expect([...image.readPixels(x!, y!, { width: 1, height: 1, ...form })!]).toEqual([255, 0, 0, 255])
  })

  it('exports the colour and blend mode of shadows', () => {
    const shadow = { type: 'DROP_SHADOW', color: { r: 1, g: 0, b: 0, a: 1 }, radius: 9 } as const
    const plain = svg([{ fillPaints: red, effects: [shadow] }])
    // Some programs draw a shadow black if the filter is based on "SourceAlpha".
    expect([plain.includes('<filter'), plain.includes('SourceAlpha')]).toEqual([true, false])
    // The order in the pattern matters: the shadow's image with the blend mode has to come before
    // the layer's rectangle, since SVG paints later elements on top.
    const blended = svg([{ fillPaints: red, effects: [{ ...shadow, blendMode: 'MULTIPLY' }] }])
    expect(blended).toMatch(/mix-blend-mode:multiply[\s\S]*<image [\s\S]*<rect /)
  })

  it.each([
    [1, 'goes on under', false],
    [0.5, 'is cut out where it would show through', true],
  ])('a shadow of a gradient of alpha %s %s it', (a, _, isCut) => {
    // The position also serves as the blue channel, so the gradient runs from red to magenta, and
    // both ends have the alpha being tested.
    const stops = [0, 1].map((position) => ({ position, color: { r: 1, g: 0, b: position, a } }))
    const fillPaints = [{ type: 'GRADIENT_LINEAR', stops } as Paint]
    const text = svg([{ type: 'ELLIPSE', fillPaints, effects: [{ type: 'DROP_SHADOW', radius: 9 }] }])
    // Cutting out the shadow leaves a light seam along the layer's edge, so it is done only below transparent layers. A
    // filter can't do it, since it doesn't know where the edge is.
    expect([text.includes('<filter'), text.includes('<clipPath')]).toEqual([true, isCut])
    expect(text).not.toContain('operator="out"')
  })

  it('writes wide-gamut colours together with the closest sRGB colour', () => {
    const wide = (fill: Paint, more: Drawn = {}) => {
      const stroke = { strokePaints: [solidPaint(0, 1, 0)], strokeWeight: 2, strokeAlign: 'CENTER' as const }
      const engine = createTestEngine(kit, [{ fillPaints: [fill], ...stroke, ...more }])
      // The profile is set on the document's root before the export, so the same channel values
      // now mean Display P3 colours.
      engine.write('Profile', (write) => write.set(engine.doc.root!, { documentColorProfile: 'DISPLAY_P3' }))
      const answer = hooks.calls.exportNodes?.(engine, ['1:10'], { imageType: 'SVG' })
      return answer?.status === 'ok' && 'bytes' in answer ? new TextDecoder().decode(answer.bytes) : ''
    }
    // The attribute has the sRGB colour for programs that don't know `color()`. Where the style is
    // understood, it takes precedence over the attribute, so both must be there for the fill and
    // for the stroke.
    expect(wide(solidPaint(1, 0, 0))).toMatch(
      /<rect [^>]*fill="#FF0000" style="fill:color\(display-p3 1 0 0\);stroke:color\(display-p3 0 1 0\)" stroke="#00FF00"/,
    )
    const shadow = { type: 'DROP_SHADOW', color: { r: 0.9, g: 0.3, b: 0.2, a: 1 }, radius: 9 } as const
    // Unconverted, the shadow's colour would be about 230, 77, 51. Its sRGB equivalent is 249, 59,
    // 33, which is F93B21. No channel reaches 0 or 255, so the colour lies inside sRGB and a plain
    // hexadecimal value is enough.
    expect(wide(solidPaint(1, 0, 0), { effects: [shadow] })).toContain('<feFlood flood-color="#F93B21"')
    // Browsers draw a semi-transparent wide-gamut colour in a semi-transparent group wrongly: red becomes blue. In a
    // gradient the colour is correct.
    expect(wide(solidPaint(1, 0, 0, 0.7), { opacity: 0.4 })).toMatch(
      /<rect [^>]*fill="url\(#paint0\)"[^]*<stop stop-color="#FF0000" stop-opacity="0.7" style="stop-color:color\(display-p3 1 0 0\)"/,
    )
  })

  it('clips only where that cuts something off', () => {
    const frame = (x: number): Drawn => ({ type: 'FRAME', children: [{ x, w: 50, fillPaints: red }] })
    // The frame is 100 units wide. A child at 0 ends at 50 and needs no clip; one at 70 ends at
    // 120 and is cut off.
    expect([0, 70].map((x) => svg([frame(x)]).includes('clip-path'))).toEqual([false, true])
  })
})

it('limits the size of a masked photo’s file to the visible part', () => {
  const group: Drawn = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true, children: masked }
  expect(file([group], { imageType: 'PNG' })).toMatchObject({ width: 40, height: 40 })
})

it('gives a whole page its colour in every format', () => {
  const layer = { w: 40, h: 40, fillPaints: [solidPaint(1, 0, 0, 0)] }
  // `svgElementOf` leaves out x and y if they are 0 and writes them before the width otherwise. So
  // the pattern requires that the first element is a rectangle starting at the file's corner.
  expect(svg([layer, { ...layer, x: 80, fillPaints: red }], [])).toMatch(
    /<svg .*\n<rect width="\d+" height="40"/,
  )
  // Both files contain the same layer, so the comparison takes the additional length as the page's
  // colour.
  const pdf = (refs: string[]) => String(file([{ fillPaints: red }], { imageType: 'PDF' }, refs)).length
  expect(pdf([])).toBeGreaterThan(pdf(['1:10']))
})

describe('a PDF', () => {
  const text = (characters: string, more: Drawn = {}): Drawn => ({
    type: 'TEXT',
    w: 300,
    h: 30,
    fillPaints: red,
    textData: { characters },
    ...more,
  })
  /** Returns the PDF's objects as text, with compressed data decompressed. */
  const pdf = (layers: Drawn[], refs?: string[]) => {
    // Decompressing the streams in place lets the tests match drawing operators and character maps
    // as text. The lookbehind stops at the first `>`, so a dictionary with a nested one after the
    // filter's name would stay compressed.
    const whole = String(file(layers, { imageType: 'PDF' }, refs))
    return whole.replace(/(?<=FlateDecode[^>]*>>\n)stream\n([\s\S]*?)\nendstream/g, (_, data) =>
      Buffer.from(unzlibSync(Buffer.from(data, 'latin1'))).toString('latin1'),
    )
  }

  // Matches lines that map a one-byte glyph code, two hexadecimal digits, to the UTF-16 units of
  // its text, four digits each. The text may be empty.
  const meaningsIn = (file: string) => [...file.matchAll(/^<\w\w> <((?:\w{4})*)>$/gm)].map(([, hex]) => hex)

  it('contains the text of each character, including list numbers, line ends and separate accents', () => {
    const lines = [{ lineType: 'ORDERED_LIST' as const, indentationLevel: 1 }]
    const file = pdf([text('Qx\u0302', { textData: { characters: 'Qx\u0302', lines } })])
    // In order: the list number "1", the full stop and the space after it, then Q, x, the
    // combining accent, and a space for the end of the line.
    expect(meaningsIn(file)).toEqual(['0031', '002e', '0020', '0051', '0078', '0302', '0020'])
    // PDF readers interpret a step backwards to the accent's letter as a new line.
    expect(file.match(/\[<.*\] TJ/g)?.join()).not.toMatch(/>\d\d/)
  })

  it('keeps a word in one font, however many letters a file has', () => {
    // One-byte codes allow 256 glyphs per font, so 300 letters need more than one. The word
    // alternates between "a" and the last of these letters, which would fall into different fonts
    // if glyphs were simply assigned as they appear.
    const many = Array.from({ length: 300 }, (_, i) => String.fromCharCode(0x100 + i)).join('')
    const word = text('aɏaɏaɏ'.replace(/ɏ/g, many.at(-1)!), { y: 900 })
    const page: Drawn = { type: 'FRAME', w: 999, h: 999, children: [text(`abc${many}`, { h: 800 }), word] }
    expect(
      pdf([page])
        .match(/\[<.*\] TJ/g)
        ?.at(-1),
    ).toMatch(/^\[(<\w\w>[-.\d]*){6}\] TJ$/)
  })

  it('makes equal lines differ and separates vertical ones, since readers would drop or reverse them', () => {
    const lettersOf = (more: Drawn) => pdf([text('ab\nab', more)]).match(/\[<.*\] TJ/g)
    const [line, same, ...more] = lettersOf({})!
    // Nine characters are the bracket and two codes of four characters each, as in `[<01><02>`.
    // The two lines must show the same letters there and differ only after them.
    expect(line!.slice(0, 9)).toBe(same!.slice(0, 9))
    expect(line).not.toBe(same)
    expect(more).toEqual([])
    // The matrix is a quarter turn, which makes the lines vertical. The text is then written as
    // four pieces, one per letter, instead of one per line.
    expect(lettersOf({ transform: { m00: 0, m01: -1, m02: 50, m10: 1, m11: 0, m12: 0 } })).toHaveLength(4)
  })

  it('separates words on a path at the end of a line', () => {
    const vectorData = { normalizedSize: { x: 99, y: 99 } }
    // `text` spreads this object after its own defaults, so the type and the characters given here
    // win.
    const onPath = { type: 'TEXT_PATH', vectorData, textData: { characters: 'a\nb' } } as Drawn
    expect(meaningsIn(pdf([text('a\nb', onPath)]))).toContain('0020')
  })

  it('writes a word in one piece, whatever its letters’ sizes: readers guess at each new one where words end', () => {
    const file = pdf([text('Don’t mind', { textCase: 'SMALL_CAPS' })])
    // In small capitals the D is larger than the letters after it. Splitting by size would
    // separate it from its word; two pieces mean one for each word.
    expect(file.match(/ TJ/g)).toHaveLength(2)
  })

  it('gives each right-to-left character its own position, since readers reverse them', async () => {
    const { fonts } = texts()
    fonts.bind('Hebrew', 'Regular', fonts.add(await createFontWithCharacters('ב\u05bcג')))
    const fontName = { family: 'Hebrew', style: 'Regular', postscript: '' }
    const file = pdf([text('ב\u05bcג', { fontName })])
    // The characters are stored as bet, dagesh, gimel but come out as gimel, dagesh, bet, which is
    // their order on the page from left to right.
    expect(meaningsIn(file)).toEqual(['05d2', '05bc', '05d1'])
  })

  it('contains visible text, also in blurs and masks, but no text without a colour', () => {
    const blurred = [text('b', { opacity: 0 }), text('c'), text('d', { fillPaints: [] })]
    const effects = [{ type: 'FOREGROUND_BLUR', radius: 2 } as never]
    const behind = [text('e', { mask: true }), { fillPaints: red }]
    const file = pdf([
      {
        type: 'FRAME',
        children: [
          text('a', { fillPaints: [] }),
          { type: 'FRAME', effects, children: blurred },
          { type: 'FRAME', children: behind },
        ],
      },
    ])
    // Only "c" (0063) with the space of its line end and the mask's "e" (0065) remain. "a" and "d"
    // have no fill, and "b" has an opacity of 0.
    expect(meaningsIn(file)).toEqual(['0063', '0020', '0065'])
  })

  it('keeps letters within their lines, or readers select and copy several lines as one', () => {
    const boxes = [...pdf([text('Ag j')]).matchAll(/^[\d.]+ 0 (\S+) (\S+) (\S+) (\S+) d1$/gm)]
    // The five boxes belong to A, g, the space, j and the line end, so a missing box can't go
    // unnoticed in the loop below.
    expect(boxes.length).toBe(5)
    for (const [, left, bottom, right, top] of boxes.map((box) => box.map(Number))) {
      expect(right! - left!).toBeLessThan(1000)
      // A space without a height would be ignored at the edge of a page.
      expect(top! - bottom!).toBeGreaterThan(0)
      expect(top! - bottom!).toBeLessThan(1000)
    }
  })

  it('leaves no gaps in words whose letters stand apart, which readers would take for spaces', () => {
    const apart = text('Menu', { y: 40, letterSpacing: { value: 30, units: 'PERCENT' } })
    const file = pdf([{ type: 'FRAME', w: 300, h: 200, children: [text('Menu'), apart] }])
    const words = file.match(/\[<.*\] TJ/g) ?? []
    expect(words.length).toBe(2)
    // Numbers between codes are shifts in thousandths of the text size. A letter spacing of 30%
    // would show up as about 300 here, so the limit of 100 fails if the spacing is written as
    // shifts.
    for (const [, shift] of words.join().matchAll(/>(-?[\d.]+)</g))
      expect(Math.abs(Number(shift))).toBeLessThan(100)
  })

  it.each<[string, number, Drawn, boolean]>([
    ['shapes in each of its places', 0.25, { type: 'ELLIPSE', fillPaints: red }, true],
    ['letters that are found nowhere', 0.25, text('Hi', { w: 20, h: 20 }), true],
    ['tiles of one colour that touch', 0, { type: 'FRAME', fillPaints: red }, true],
    // The page would be visible through the seams between the strokes.
    ['a picture of others that touch', 0, { type: 'FRAME', fillPaints: red, strokePaints: red }, false],
  ])('has for a pattern %s', (_, space, motif, isShapes) => {
    const guid = { sessionID: 5, localID: 5 }
    const patternSpacing = { x: space, y: space }
    const pattern = { type: 'PATTERN', sourceNodeId: guid, patternSpacing } as Paint
    const file = pdf([{ fillPaints: [pattern] }, { ...motif, guid, y: 500, w: 20, h: 20 }])
    const places = file.match(/ cm \/X\d+ Do Q/g) ?? []
    // A motif of 20 with a spacing of 0.25 repeats every 25 units, which gives 4 × 4 = 16 places
    // on a layer of 100 by 100; without spacing there are 25. No row may contain a font, since
    // text that repeats in a pattern shouldn't turn up in searches.
    expect([places.length >= 16, file.includes('/Image'), file.includes('/Font')]).toEqual([
      isShapes,
      !isShapes,
      false,
    ])
  })

  it('has links to URLs and to its other pages', () => {
    // The same object is the link's target in the first frame and the id of the text in the second
    // one, which ties the two together.
    const chapter = { guid: { sessionID: 5, localID: 5 } }
    const contents: Drawn = {
      type: 'FRAME',
      w: 300,
      h: 200,
      children: [
        text('Site', { hyperlink: { url: 'example.com/a(b)' } }),
        text('Chapter', { y: 50, hyperlink: chapter }),
        text('Gone', { y: 80, hyperlink: { guid: { sessionID: 9, localID: 9 } } }),
        text('Cut off', { y: 300, hyperlink: { url: 'example.com' } }),
      ],
    }
    const far: Drawn = {
      type: 'FRAME',
      x: 500,
      w: 20_000,
      children: [text('Chapter', { ...chapter, y: 40 })],
    }
    // The first frame is 1:10 and its four children take the next four numbers, so the second
    // frame is 1:15.
    const file = pdf([contents, far], ['1:10', '1:15'])
    const links = file.match(/(?<=URI\(|XYZ ).*?(?=\)>|\])/g) ?? []
    // Two of the four links remain: one target doesn't exist, and one text lies at y 300, below
    // the frame's height of 200. The chapter's position is measured from the bottom of its page in
    // units of 2 points: (100 − 40) / 2 = 30.
    expect(links).toEqual(['https://example.com/a\\(b\\)', '0 30 null'])
    // PDF pages are limited to 14,400 units, so each unit is 2 points here.
    expect(file).toContain('/MediaBox[0 0 10000 50]/UserUnit 2/')
  })
})

it('keeps the transparency of a photo in a PDF', () => {
  const engine = createTestEngine(kit, [{ w: 40, h: 40, fillPaints: [photo] }])
  // One byte for each of the 40 × 40 pixels. Values above 255 wrap around, so the rows differ and
  // a shifted or truncated mask would be noticed.
  const alpha = Uint8Array.from({ length: 1600 }, (_, i) => i)
  const data = Uint8Array.from([0xff, 0xd8, 1, 2, 3])
  const image = { kind: 'jpeg', width: 40, height: 40, data, alpha: zlibSync(alpha) } as const
  hooks.calls.exportImage?.(engine, '05'.repeat(20), image)
  const answer = hooks.calls.exportNodes?.(engine, ['1:10'], { imageType: 'PDF' }, { allowPending: true })
  const text = new TextDecoder('latin1').decode((answer as { bytes: Uint8Array }).bytes)
  const mask = /DeviceGray\/Matte[^>]*FlateDecode[^>]*>>\nstream\n([\s\S]*?)\nendstream/.exec(text)?.[1]
  expect(unzlibSync(Buffer.from(mask ?? '', 'latin1'))).toEqual(alpha)
})

it('gives images in a PDF the resolution that print needs', () => {
  const sizes = [1, 2].map((value) => {
    const constraint = { type: 'CONTENT_SCALE', value }
    // A PDF unit is 1/72 inch, so 72 units are one inch and 300 pixels mean 300 per inch. At a
    // scale of 2 the layer is two inches wide and needs 600. The noise is what makes the layer an
    // image.
    const layer: Drawn = { w: 72, h: 72, fillPaints: red, effects: [noise as never] }
    const text = String(file([layer], { imageType: 'PDF', constraint }))
    return Math.max(...[...text.matchAll(/\/Subtype\/Image\/Width (\d+)/g)].map(([, width]) => Number(width)))
  })
  expect(sizes[0]).toBeGreaterThanOrEqual(300)
  expect(sizes[1]).toBeGreaterThanOrEqual(600)
})

it('writes the same PDF whether its pictures are drawn at once or one by one, into memory that others had', () => {
  const shadow = {
    type: 'DROP_SHADOW',
    radius: 9,
    offset: { x: 0, y: 4 },
    color: { r: 0.5, g: 0, b: 0, a: 0.4 },
  }
  const page: Drawn = {
    type: 'FRAME',
    w: 99,
    h: 99,
    children: [{ fillPaints: red, effects: [shadow as never] }, { effects: [blur] }],
  }
  // Repeats the export call, starting where the previous one stopped, and collects the pictures.
  // Once the last page is done, every picture is compressed and handed back through `take`; the
  // call after that returns the finished bytes. Each run has a new engine, so nothing drawn in one
  // can be reused by the other.
  const write = (options?: object) => {
    const engine = createTestEngine(kit, [page, { ...page, x: 200 }])
    const drawn: number[] = []
    for (let at = 0, taken: UncompressedImage[] = []; ; ) {
      const answer = hooks.calls.exportPage!(engine, ['1:10', '1:13'], at, { imageType: 'PDF' }, options)
      if (answer.status !== 'ok') throw new Error(answer.status)
      if (answer.bytes) return { bytes: answer.bytes, drawn }
      at = answer.next
      drawn.push(answer.pictures.length)
      taken.push(...answer.pictures)
      if (at === answer.pages) for (const picture of taken) picture.take(compressImage(picture))
    }
  }
  // The buffers, from 64 KiB to 2 MiB, are filled with 77, so that leftover content would change
  // the file if it weren't overwritten.
  const spare = [16, 17, 18, 19, 20, 21].map((power) => new Uint8Array(2 ** power).fill(77).buffer)
  const [whole, slow] = [write(), write({ sliceMs: 0, spare })]
  // Each page has two pictures, the shadow and the blurred background, and starts with a call that
  // returns none. With a time slice of 0 each picture takes a call of its own.
  expect([whole.drawn, slow.drawn]).toEqual([
    [0, 2, 0, 2],
    [0, 1, 1, 0, 1, 1],
  ])
  // Shows that the export really took buffers out of the list. Otherwise the comparison below
  // would say nothing about reused memory.
  expect(spare.length).toBeLessThan(6)
  expect(Buffer.compare(whole.bytes, slow.bytes)).toBe(0)
})
