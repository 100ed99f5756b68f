/*
 * Builds small documents, exports them through the functions in `hooks.calls` and checks the
 * status, pixels or SVG text that come back, and does the same for thumbnails. `createTestEngine`
 * numbers its layers from 1:10 in document order, parents before their children, and the refs in
 * the tests rely on that. An export that still needs an image or a font answers `busy`, so tests
 * supply it, report it as failed or pass `allowPending`. Images and fonts are registered without
 * naming an engine, so tests that need one to be absent use a hash or family name of their own.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { READY_TIMEOUT_MS } from '../../src/shared/export/settings.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { E_INVALID, type EnginePixels } from '../engine.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import type { EngineInstance } from '../instance.ts'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { addEncodedImage } from '../look/images.ts'
import { hooks } from '../parts.ts'
import { createEnlargedItalicFont, createFontWithCharacters, createFontWithTables } from '../text/fixture.ts'
import { createSimulatedDevice } from '../text/simulated-device.ts'
import { keepGlyphs } from '../text/stored-glyphs.ts'
import { sourceIdOf } from '../text/text-stamp.ts'
import { layerTextOf, texts } from '../text/texts.ts'
import { pngOf } from './images.ts'

/**
 * Set only after the tables of `it.each` have been built, so those hold plain layers or functions
 * that make them, not engines.
 */
let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const red = [solidPaint(1, 0, 0)]
const star: Drawn = {
  type: 'STAR',
  fillPaints: red,
  strokePaints: [solidPaint(0, 0, 0)],
  strokeWeight: 10,
  strokeAlign: 'OUTSIDE',
}
/**
 * A quarter turn: a point (x, y) goes to (50.5 - y, x + 20). A box of 80 by 20 then covers 30.5 to
 * 50.5 across and 20 to 100 down.
 */
const turned = { m00: 0, m01: -1, m02: 50.5, m10: 1, m11: 0, m12: 20 }

const size = (engine: EngineInstance, settings: object, refs = ['1:10']) =>
  hooks.calls.exportInfo?.(engine, refs, { ...settings })?.targets
/**
 * Gives an empty string for an export that is busy or refused, so a test that looks for an element
 * fails on the missing text.
 */
const svg = (engine: EngineInstance, settings: object = {}) => {
  const answer = hooks.calls.exportNodes?.(engine, ['1:10'], { imageType: 'SVG', ...settings })
  return answer?.status === 'ok' && 'bytes' in answer ? new TextDecoder().decode(answer.bytes) : ''
}

it('lays out what is exported of a large document that was only just opened', () => {
  // Padding makes these keys ascend as text too: a0002 comes before a0010, whereas a2 would come
  // after a10.
  const many = Array.from({ length: 4000 }, (_, i) =>
    layer(`2:${i}`, '0:1', `a${String(i).padStart(4, '0')}`),
  )
  // The stored size is outdated: it is from a time when the frame had other children.
  const list = {
    type: 'FRAME',
    stackMode: 'VERTICAL',
    stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }
  const { it: engine } = testEngine(
    documentOf(
      layer('1:10', '0:1', '!', { ...list, size: { x: 100, y: 30 } }),
      layer('1:11', '1:10', '!'),
      layer('1:12', '1:10', '"'),
      ...many,
    ),
    1,
    kit,
  )
  // The file is written before `size` is asked, so the export itself has to lay out the frame: its
  // two children stack to 200, not the stored 30.
  expect(svg(engine)).toContain('height="200"')
  expect(size(engine, {})).toEqual([{ width: 100, height: 200 }])
})

describe('the size of an export', () => {
  // Each row has a layer, the settings and the expected width and height; a side that isn't given
  // is 100. A width of 300 is three times the layer's 100, so a height of 50 becomes 150. The
  // shadow is moved 30 to the right without a blur, which adds 30 to the width only. The star's
  // outside stroke doesn't count when the layer's own box is asked for.
  it.each([
    ['a box between pixels', { x: 10.5, w: 99.5, fillPaints: red }, {}, [100, 100]],
    ['at a scale', { fillPaints: red }, { constraint: { type: 'CONTENT_SCALE', value: 1.5 } }, [150, 150]],
    [
      'to a width',
      { h: 50, fillPaints: red },
      { constraint: { type: 'CONTENT_WIDTH', value: 300 } },
      [300, 150],
    ],
    ['a turned box', { w: 80, h: 20, transform: turned, fillPaints: red }, {}, [20, 80]],
    [
      'a shadow beside it',
      {
        fillPaints: red,
        effects: [
          { type: 'DROP_SHADOW', radius: 0, offset: { x: 30, y: 0 }, color: { r: 0, g: 0, b: 0, a: 1 } },
        ],
      },
      {},
      [130, 100],
    ],
    ['the box of the layer alone', { ...star }, { useAbsoluteBounds: true }, [100, 100]],
    ['a frame that shows nothing', { type: 'FRAME', w: 40, h: 30 }, {}, [40, 30]],
  ] as [string, Drawn, object, number[]][])('%s', (_name, layer, settings, expected) => {
    const engine = createTestEngine(kit, [layer])
    expect(size(engine, settings)).toEqual([{ width: expected[0], height: expected[1] }])
  })

  it('leaves a layer’s own edges sharp beside a soft shadow', () => {
    const color = { r: 0, g: 0, b: 1, a: 1 }
    const effects: Effect[] = [{ type: 'DROP_SHADOW', radius: 5, offset: { x: 0, y: 0 }, color }]
    const engine = createTestEngine(kit, [{ fillPaints: red, effects }])
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], { imageType: 'PNG' })
    const { pixels, width } = (answer as { pixels: EnginePixels }).pixels
    // The blur adds 8 pixels on the left, so column 7 has only the blue shadow and column 8 is the
    // first of the layer. A red between 0 and 255 would mean that the layer's edge had landed
    // within a pixel.
    const reds = [7, 8].map((x) => pixels[(50 * width + x) * 4])
    expect(reds).toEqual([0, 255])
  })

  it('is a whole pixel more in an SVG that ends within one, which would be cut off', () => {
    // Also checks that the announced width is the one written in the file.
    const of = (w: number) => {
      const engine = createTestEngine(kit, [{ w, fillPaints: red }])
      expect(svg(engine)).toContain(`<svg width="${size(engine, { imageType: 'SVG' })?.[0]?.width}" `)
      return size(engine, { imageType: 'SVG' })?.[0]?.width
    }
    // The last 0.3 of a pixel needs a pixel of its own, but an excess of 0.0001 doesn't add one.
    expect([of(99.3), of(100.0001)]).toEqual([100, 100])
  })

  it('leaves no rim beside a frame that ends within a pixel, which would be a seam where it is repeated', () => {
    const engine = createTestEngine(kit, [{ type: 'FRAME', w: 20.6, h: 10.7, fillPaints: red }])
    // Both formats answer with pixels here, not with an encoded file, so the same check works for
    // them.
    for (const imageType of ['PNG', 'JPEG'] as const) {
      const answer = hooks.calls.exportNodes?.(engine, ['1:10'], { imageType }) as { pixels: EnginePixels }
      const { pixels, width, height } = answer.pixels
      expect([width, height]).toEqual([21, 11])
      // Collects the bytes that are more than 1 away from opaque red, with `i % 4` choosing the
      // channel. The last column covers only 0.6 of a pixel and the last row 0.7, so smoothed
      // edges would show up here as lower alpha values.
      expect([...pixels].filter((value, i) => Math.abs(value - [255, 0, 0, 255][i % 4]) > 1)).toEqual([])
    }
    // Unlike the plain rectangle in the test before, a frame keeps its fractional size in an SVG.
    expect(svg(engine)).toContain('<svg width="20.6" height="10.7" viewBox="0 0 20.6 10.7"')
  })

  it('takes in pointed strokes', () => {
    const [target] = size(createTestEngine(kit, [star]), {}) ?? []
    // The points reach past the layer's 100 on both sides. The upper limit makes sure that the box
    // stays close to what is drawn.
    expect(target.width).toBeGreaterThan(115)
    expect(target.width).toBeLessThan(170)
  })
})

// The last column is the point to look at, at scale 1. The box covers 100 to 300 across and 50 to
// 150 down, so (10, 100) lies 90 to the left of it, where only a drop shadow reaches, and (200,
// 100) is its centre, the farthest from its edges for an inner shadow.
it.each([
  ['a drop shadow', 'DROP_SHADOW', [10, 100]],
  ['an inner shadow', 'INNER_SHADOW', [200, 100]],
] as const)('%s with a wide blur is as wide at every scale', (_, type, [x, y]) => {
  const wide = { type, radius: 120, offset: { x: 0, y: 0 }, color: { r: 0, g: 0, b: 0, a: 1 } }
  const box: Drawn = { x: 100, y: 50, w: 200, fillPaints: [solidPaint(1, 1, 1)], effects: [wide] }
  const engine = createTestEngine(kit, [
    { type: 'FRAME', w: 400, h: 200, fillPaints: [solidPaint(1, 1, 1)], children: [box] },
  ])
  const greys = [1, 4].map((value) => {
    const constraint = { type: 'CONTENT_SCALE' as const, value }
    const { pixels, width } = (
      hooks.calls.exportNodes?.(engine, ['1:10'], { constraint }) as { pixels: EnginePixels }
    ).pixels
    // The point moves with the scale: (10, 100) is read at (40, 400) in the picture at scale 4,
    // whose `width` is four times as large as well.
    return pixels[(y * value * width + x * value) * 4]
  })
  // Without this check, two pictures with no shadow at all at that point would count as equal.
  expect(greys[0]).toBeLessThan(250)
  expect(Math.abs(greys[1] - greys[0])).toBeLessThan(4)
})

it('leaves out the shadow that a layer casts, not those of layers in it', () => {
  const black = { r: 0, g: 0, b: 0, a: 1 }
  // A spread of 30 enlarges the circle's radius from 50 to 80. The corner of the box is about 71
  // from the centre, so the shadow covers it and the circle itself doesn't.
  const effects = [{ type: 'DROP_SHADOW', radius: 0, spread: 30, offset: { x: 0, y: 0 }, color: black }]
  const round = { type: 'ELLIPSE', fillPaints: red, effects } as Drawn
  const corner = (layer: Drawn, options = {}) => {
    // Keeps the picture to the layer's own box, with or without the shadow, so that its first
    // pixel is the same corner in both cases.
    const settings = { useAbsoluteBounds: true }
    const answer = hooks.calls.exportNodes?.(createTestEngine(kit, [layer]), ['1:10'], settings, options)
    // The fourth byte is the alpha of the top left pixel: 255 under the shadow, 0 without it.
    return answer?.status === 'ok' && 'pixels' in answer && answer.pixels.pixels[3]
  }
  expect([corner(round), corner(round, { shadowless: true })]).toEqual([255, 0])
  // The exported layer is now the frame, so the shadow belongs to a layer in it and stays.
  expect(corner({ type: 'FRAME', children: [round] }, { shadowless: true })).toBe(255)
})

it('reports missing images, and refuses a constraint that it doesn’t know', () => {
  const hash = Uint8Array.from({ length: 20 }, (_, i) => i)
  const engine = createTestEngine(kit, [{ fillPaints: [{ type: 'IMAGE', image: { hash } } as Paint] }])
  // Nothing ever supplies this image, so without `allowPending` the answer would be `busy`.
  const answer = (settings: object) =>
    hooks.calls.exportNodes?.(engine, ['1:10'], { ...settings }, { allowPending: true })
  for (const imageType of ['PNG', 'SVG', 'PDF'])
    expect(answer({ imageType })).toMatchObject({ status: 'ok', lacking: { images: 1, texts: 0 } })
  // The type is `CONTENT_WIDTH` elsewhere; a plain `WIDTH` has to be refused instead of being
  // exported at the original size.
  expect(answer({ constraint: { type: 'WIDTH', value: 200 } })).toMatchObject({ code: E_INVALID })
})

it('keeps colour numbers in the document’s own profile', () => {
  const engine = createTestEngine(kit, [{ fillPaints: [solidPaint(1, 0.2, 0)] }])
  const color = () => {
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], {})
    return answer?.status === 'ok' && 'pixels' in answer && [...answer.pixels.pixels.slice(0, 4)]
  }
  // A green of 0.2 is 51 of 255.
  expect(color()).toEqual([255, 51, 0, 255])
  // Changes the profile and no paint. A conversion to sRGB on the way out would now give other
  // numbers for the same paint.
  engine.write('Profile', (write) => {
    if (engine.doc.root) write.set(engine.doc.root, { documentColorProfile: 'DISPLAY_P3' })
  })
  expect(color()).toEqual([255, 51, 0, 255])
})

it.each([
  ['behind frosted glass', 'BACKGROUND_BLUR'],
  ['in a blur', 'FOREGROUND_BLUR'],
  ['with a shadow', 'DROP_SHADOW'],
] as const)('gives the same picture in pieces as at once: %s', (_name, type) => {
  // The radius of 16 and the offset of 12 reach across the borders between pieces, so a piece also
  // depends on what lies outside its own rows.
  const effects = [{ type, radius: 16, offset: { x: 0, y: 12 } }]
  // The first child is a mask for its later siblings, so clipping, a turned layer and pointed
  // strokes are cut into pieces together with the effect.
  const children: Drawn[] = [
    { type: 'ELLIPSE', x: 10, y: 5, w: 80, h: 90, mask: true, fillPaints: red },
    { x: 5, y: 20, w: 60, h: 25, transform: turned, fillPaints: [solidPaint(0, 0, 1)] },
    { ...star, x: 30, y: 30, w: 50, h: 50 },
    { x: 20, y: 40, w: 60, h: 40, fillPaints: [solidPaint(0, 1, 0, 0.5)], effects },
  ]
  const engine = createTestEngine(kit, [{ type: 'FRAME', fillPaints: [solidPaint(1, 1, 1)], children }])
  // `rows` is the first row and the row after the last one; without it the whole picture is drawn.
  const draw = (rows?: [number, number]) => {
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], {}, { rows })
    if (answer?.status !== 'ok' || !('pixels' in answer)) throw new Error(answer?.status)
    return answer.pixels
  }
  const whole = draw()
  const pieces = [0, 30, 60, 90].map((from) => draw([from, from + 30]))
  // The last piece asks for rows 90 to 120 of a picture with 100 rows, and gets only the 10 that
  // exist.
  expect(pieces.map(({ width, height }) => [width, height])).toEqual([30, 30, 30, 10].map((h) => [100, h]))
  // Pieces are as wide as the whole picture and run from top to bottom, so putting their bytes one
  // after another gives the same layout as `whole`.
  const joined = pieces.flatMap(({ pixels }) => [...pixels])
  // Small differences of up to 8 are ignored. Of the 40,000 bytes of 100 by 100 pixels, fewer than
  // 200 may differ by more.
  const apart = joined.filter((value, i) => Math.abs(value - whole.pixels[i]!) > 8)
  // Where two pieces meet, edges are smoothed slightly differently.
  expect(apart.length / joined.length).toBeLessThan(0.005)
})

describe('refusals', () => {
  it('names animated formats, nothing to draw and too large pictures', () => {
    // The first layer, 1:10, has no paint and so nothing to draw; the second, 1:11, can be drawn.
    const engine = createTestEngine(kit, [{ w: 100, h: 100 }, { fillPaints: red }])
    const run = (ref: string, settings: object) => hooks.calls.exportNodes?.(engine, [ref], { ...settings })
    expect(run('1:11', { imageType: 'GIF' })).toMatchObject({
      code: -8,
      message: 'GIF is an animated format',
    })
    expect(run('1:10', {})).toMatchObject({ status: 'error', message: '' })
    // A layer of 100 by 100 would become 100,000 pixels wide and high.
    const huge = { constraint: { type: 'CONTENT_SCALE', value: 1000 } }
    expect(run('1:11', huge)).toMatchObject({ status: 'error', code: -5 })
  })
})

describe('pictures in layers', () => {
  const hash = (n: number) => new Uint8Array(20).fill(n)
  // The text form of `hash(n)`: 7 becomes 07, twenty times. The padding keeps two digits a byte
  // for numbers below 16.
  const hex = (n: number) => n.toString(16).padStart(2, '0').repeat(20)
  const paint = (n: number): Paint => ({
    type: 'IMAGE',
    image: { hash: hash(n) },
    originalImageWidth: 40,
    originalImageHeight: 40,
  })

  it('are requested once, and exports wait for them', () => {
    const engine = createTestEngine(kit, [{ w: 40, h: 40, fillPaints: [paint(7)] }])
    const run = (options?: object) => hooks.calls.exportNodes?.(engine, ['1:10'], {}, options)
    expect(run()).toEqual({ status: 'busy', coming: 1, decoding: 0 })
    // Asking again gives the same answer, but mustn't send a second request, which the events
    // below show.
    expect(run()).toEqual({ status: 'busy', coming: 1, decoding: 0 })
    const asked = engine.takeEvents().filter((e) => e.type === 'REQUEST_IMAGE')
    expect(asked).toEqual([{ type: 'REQUEST_IMAGE', hash: hex(7), maxDevicePx: 40 }])
    // Exporting without the image is possible while it is still on its way.
    expect(run({ allowPending: true })).toMatchObject({ status: 'ok' })
    const pixels = new Uint8ClampedArray(40 * 40 * 4).fill(255)
    addEncodedImage(hex(7), pngOf({ pixels, width: 40, height: 40 }))
    // With the image there, the export no longer needs `allowPending`. The picture is white, so
    // its first byte is 255.
    const answer = run()
    expect(answer?.status === 'ok' && 'pixels' in answer && answer.pixels.pixels[0]).toBe(255)
  })

  it('are waited for only once if they don’t load, but a new image is waited for', () => {
    // The clock is set by hand, so the test passes through the time limits without really waiting.
    const now = vi.spyOn(performance, 'now').mockReturnValue(0)
    const engine = createTestEngine(kit, [
      { w: 40, h: 40, fillPaints: [paint(5)] },
      { w: 40, h: 40, fillPaints: [paint(5), paint(6)] },
    ])
    const run = (ref: string, allowPending = false) =>
      hooks.calls.exportNodes?.(engine, [ref], {}, { allowPending })?.status
    // An export that accepts missing images hasn't waited, so the next one still does.
    expect([run('1:10'), run('1:10', true), run('1:10')]).toEqual(['busy', 'ok', 'busy'])
    now.mockReturnValue(READY_TIMEOUT_MS)
    // Reaching the time limit alone doesn't end the wait: the plain export is still `busy`. It
    // ends when an export accepts the missing image now, which it didn't at time 0.
    expect([run('1:10'), run('1:10', true)]).toEqual(['busy', 'ok'])
    // The wait for image 5 is over, so 1:10 is exported. Layer 1:11 also needs image 6, which
    // hasn't been waited for yet.
    expect([run('1:10'), run('1:11')]).toEqual(['ok', 'busy'])
    // The wait for image 6 began one time limit ago, so accepting that it is missing ends this
    // wait too.
    now.mockReturnValue(2 * READY_TIMEOUT_MS)
    expect([run('1:11', true), run('1:11')]).toEqual(['ok', 'ok'])
    // When the user exports again after a while, loading is tried again.
    now.mockReturnValue(10 * READY_TIMEOUT_MS)
    expect(run('1:10')).toBe('busy')
    // The clock belongs to the whole process, so later tests need the real one back.
    now.mockRestore()
  })

  it('that don’t load delay a PDF only once, not on every page, and so do fonts', () => {
    const now = vi.spyOn(performance, 'now').mockReturnValue(0)
    const text: Drawn = {
      type: 'TEXT',
      textData: { characters: 'Hi' },
      fontName: { family: 'Slow', style: 'Regular', postscript: '' },
      fillPaints: red,
    }
    const engine = createTestEngine(kit, [text, text, { w: 40, h: 40, fillPaints: [paint(20)] }])
    const run = (page: number, allowPending = false) => {
      const refs = ['1:10', '1:11', '1:12']
      return hooks.calls.exportPage?.(engine, refs, page, { imageType: 'PDF' }, { allowPending })
    }
    // Starts the wait at time 0; its answer doesn't matter.
    run(0)
    now.mockReturnValue(READY_TIMEOUT_MS)
    // The first page already waits for what the later pages need: the image is on the third one.
    expect(run(0)).toEqual({ status: 'busy', coming: 3, decoding: 0 })
    // Only page 0 accepts missing things, and the clock moves on by a whole time limit before each
    // later page. A wait started anew for a page would answer `busy` here.
    const pages = [0, 1, 2, 3].map((page) => {
      now.mockReturnValue((page + 1) * READY_TIMEOUT_MS)
      return run(page, page === 0)
    })
    expect(pages.map((answer) => answer?.status)).toEqual(['ok', 'ok', 'ok', 'ok'])
    // The call with 3 comes after the three layers' own pages, and its answer counts what the
    // whole document lacks: two texts without their font and one image.
    expect(pages.at(-1)).toMatchObject({ lacking: { images: 1, texts: 2 } })
    now.mockRestore()
  })

  it('are reported as missing if only their thumbnail was loaded in time', () => {
    const now = vi.spyOn(performance, 'now').mockReturnValue(0)
    const engine = createTestEngine(kit, [{ w: 40, h: 40, fillPaints: [paint(19)] }])
    // A picture of 10 by 10 stands in for an image whose original size is 40 by 40, so there is
    // something to draw, but not in full detail.
    addEncodedImage(hex(19), pngOf({ pixels: new Uint8ClampedArray(400).fill(255), width: 10, height: 10 }))
    const run = (options?: object) => hooks.calls.exportNodes?.(engine, ['1:10'], {}, options)
    expect(run()).toEqual({ status: 'busy', coming: 1, decoding: 0 })
    now.mockReturnValue(READY_TIMEOUT_MS)
    expect(run({ allowPending: true })).toMatchObject({ status: 'ok', lacking: { images: 1, texts: 0 } })
    now.mockRestore()
  })

  it('stop being waited for when they fail, and leave nothing behind', () => {
    // Red lies under the image, so anything painted in place of the failed image would change the
    // colour.
    const engine = createTestEngine(kit, [{ w: 40, h: 40, fillPaints: [...red, paint(8)] }])
    expect(hooks.calls.exportNodes?.(engine, ['1:10'], {})).toEqual({
      status: 'busy',
      coming: 1,
      decoding: 0,
    })
    // After this the same export succeeds without `allowPending`.
    hooks.calls.imageFailed?.(engine, hex(8))
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], {})
    expect(answer?.status === 'ok' && 'pixels' in answer && [...answer.pixels.pixels.slice(0, 4)]).toEqual([
      255, 0, 0, 255,
    ])
  })

  it('are embedded as the file that was handed in, once', () => {
    const engine = createTestEngine(kit, [
      { type: 'FRAME', children: [1, 2].map((x) => ({ x: x * 40, w: 30, h: 30, fillPaints: [paint(9)] })) },
    ])
    // No media type is handed in, so `image/jpeg` has to come from the data, which starts with the
    // two bytes of a JPEG. The rest needn't be a real picture, because the bytes are embedded as
    // they are.
    const data = Uint8Array.from([0xff, 0xd8, 1, 2, 3])
    hooks.calls.exportImage?.(engine, hex(9), { kind: 'file', width: 40, height: 40, data })
    // Ends the wait for an image that can be drawn. The file that was handed in is embedded all
    // the same.
    hooks.calls.imageFailed?.(engine, hex(9))
    const text = svg(engine)
    // Two parts after the split mean that the data occurs once, while each of the two layers
    // refers to it.
    expect(text.split('data:image/jpeg;base64,/9gBAgM=')).toHaveLength(2)
    expect(text.match(/<use /g)).toHaveLength(2)
  })
})

it('keeps every pixel of an image at its original size, also when rotated', () => {
  const [width, height] = [9, 6]
  // Neighbouring pixels differ strongly, so smoothing or a shift by a single pixel would change
  // the result. The alpha is always 255, so no colour is lost to transparency.
  const pixels = Uint8ClampedArray.from({ length: width * height * 4 }, (_, i) =>
    i % 4 === 3 ? 255 : (i * 97 + (i >> 3) * 31) % 256,
  )
  const hash = new Uint8Array(20).fill(77)
  // The byte 77 is 4d in hexadecimal, so this is the text form of `hash`.
  addEncodedImage('4d'.repeat(20), pngOf({ pixels, width, height }))
  const fillPaints = [
    { type: 'IMAGE', image: { hash }, originalImageWidth: width, originalImageHeight: height } as Paint,
  ]
  const exported = (more: Drawn) => {
    const engine = createTestEngine(kit, [{ w: width, h: height, fillPaints, ...more }])
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], {}) as { pixels: EnginePixels }
    return answer.pixels
  }
  expect([...exported({}).pixels]).toEqual([...pixels])
  // The turn sends (x, y) to (6 - y, x), so the picture becomes 6 wide and 9 high. The shift by
  // `height` keeps it from ending up left of the origin.
  const upended = exported({ transform: { m00: 0, m01: -1, m02: height, m10: 1, m11: 0, m12: 0 } })
  const back = Array.from({ length: width * height }, (_, i) => {
    const [x, y] = [i % width, Math.floor(i / width)]
    // Finds where a source pixel went: column `height - 1 - y` of row x. For example, (2, 0) is in
    // column 5 of row 2, which is pixel 2 * 6 + 5 = 17.
    const at = (x * upended.width + height - 1 - y) * 4
    return [...upended.pixels.slice(at, at + 4)]
  })
  expect(back.flat()).toEqual([...pixels])
})

describe('SVG', () => {
  it('keeps simple shapes, one element a line', () => {
    const children: Drawn[] = [
      { x: 10, y: 20, w: 30, h: 40, cornerRadius: 5, fillPaints: red },
      { type: 'ELLIPSE', w: 20, h: 20, fillPaints: [solidPaint(0, 0, 1, 0.5)] },
    ]
    const text = svg(createTestEngine(kit, [{ type: 'FRAME', frameMaskDisabled: true, children }]))
    // The line breaks in the expected text are what checks that every element has its own line.
    // The position is written in the element itself, not as a transform.
    expect(text).toContain('\n<rect x="10" y="20" width="30" height="40" rx="5" fill="#FF0000"/>\n')
    expect(text).toContain('\n<ellipse cx="10" cy="10" rx="10" ry="10" fill="#0000FF" fill-opacity="0.5"/>\n')
  })

  it('spreads a shadow where it falls: on the way there the filter’s edge would cut it off', () => {
    const offset = { x: 0, y: -9 }
    const effects: Effect[] = [{ type: 'DROP_SHADOW', radius: 1, offset, spread: 7 }]
    const written = svg(createTestEngine(kit, [{ fillPaints: red, effects }]))
    // The shadow ends at 100 - 9 + 7 = 98. Spread before it was moved, it would reach down to 107,
    // below the layer's own edge at 100, and the part beyond the filter's area would be lost even
    // though it moves up afterwards.
    expect(written.match(/feOffset|feMorphology/g)?.slice(0, 2)).toEqual(['feOffset', 'feMorphology'])
  })

  it('names layers once when asked, whatever is in their names', () => {
    const children: Drawn[] = ['a"<b', 'a"<b'].map((name) => ({ name, fillPaints: red }))
    const engine = createTestEngine(kit, [{ type: 'FRAME', name: 'Top', children }])
    // Looks only for the layers' names, because ids that the file needs for itself are allowed
    // without the setting.
    expect(svg(engine)).not.toContain(' id="a')
    // Quotes and angle brackets would break the attribute, so they are escaped, and the second
    // layer of the same name gets a number.
    expect(svg(engine, { svgIDMode: 'ALWAYS' }).match(/<rect id="[^"]+"/g)).toEqual([
      '<rect id="a&quot;&lt;b"',
      '<rect id="a&quot;&lt;b_2"',
    ])
  })

  it('gives ids that no layer’s name can take, and keeps signs out that are no XML', () => {
    // The first child sticks out of the frame on the left, so the file needs a clip path with an
    // id of its own, which is the same as this child's name.
    const children: Drawn[] = [
      { name: 'clip0', x: -5, fillPaints: red },
      { name: 'a\u0007b', fillPaints: red },
    ]
    const text = svg(createTestEngine(kit, [{ type: 'FRAME', name: 'clip1', children }]), {
      svgIDMode: 'ALWAYS',
    })
    // In the order of the file: the frame, its two children and the clip path. The generated
    // `clip0` stays as it is and the layer's name gives way. The control character, which XML
    // doesn't allow, becomes a space.
    expect(text.match(/(?<= id=")[^"]+/g)).toEqual(['clip1', 'clip0_2', 'a b', 'clip0'])
  })

  it('marks every path that is not the layer’s area as unfilled', () => {
    const line: Drawn = { type: 'LINE', h: 0, strokePaints: red }
    // A dot doesn't match a line break, so each match is one whole element. SVG fills a path with
    // black unless told otherwise, which is why the attribute matters.
    const paths = svg(createTestEngine(kit, [{ type: 'FRAME', children: [line] }])).match(/<path .*/g)
    expect(paths?.map((path) => path.includes('fill="none"'))).toEqual([true, true])
  })

  it('keeps the line of an icon as a stroke where corners are as wide as half of it', () => {
    // Half of the stroke, 1, lies on each side of the edge. With a corner radius of 1 the outer
    // corner has a radius of 2 and the inner one none.
    const stroke: Drawn = { strokePaints: red, strokeWeight: 2, strokeAlign: 'CENTER', strokeJoin: 'ROUND' }
    expect(svg(createTestEngine(kit, [{ cornerRadius: 1, ...stroke }]))).toContain(
      'stroke="#FF0000" stroke-width="2"',
    )
  })

  it('lets a mask that lies on the page hide its neighbours there', () => {
    const engine = createTestEngine(kit, [
      { type: 'ELLIPSE', mask: true, fillPaints: red },
      { fillPaints: red },
    ])
    // With no refs, the layers that lie directly on the page are exported, so the mask and its
    // neighbour have no frame around them.
    const answer = hooks.calls.exportNodes?.(engine, [], { imageType: 'SVG' })
    const text = answer && 'bytes' in answer ? new TextDecoder().decode(answer.bytes) : ''
    expect(text).toMatch(/<g clip-path="url\(#clip0\)">\n<rect /)
  })

  it('lets a faint layer of one paint mix with what lies under it', () => {
    const over: Drawn = { opacity: 0.7, fillPaints: [{ ...solidPaint(0, 1, 0), blendMode: 'MULTIPLY' }] }
    const of = (more: Drawn) =>
      svg(createTestEngine(kit, [{ type: 'FRAME', fillPaints: red, children: [{ ...over, ...more }] }]))
    // The opacity moves into the paint, and the blend mode into the group around it, so that the
    // paint still mixes with the red below.
    expect(of({})).toMatch(/<g style="mix-blend-mode:multiply">\n<rect [^>]*fill-opacity="0.7"/)
    // The space at the start matters: without it the text would also be found in
    // `fill-opacity="0.7"`.
    expect(of({})).not.toContain(' opacity="0.7"')
    // With a stroke, fill and stroke become transparent together, as on the canvas.
    expect(of({ strokePaints: red, strokeWeight: 4 })).toContain(' opacity="0.7"')
  })

  it('keeps the line under a text, and outlines letters that text can’t paint', () => {
    const text: Drawn = { type: 'TEXT', textData: { characters: 'Hi' }, fillPaints: red }
    const of = (more: Drawn) => svg(createTestEngine(kit, [{ ...text, ...more }]), { svgOutlineText: false })
    // The underline isn't left to the program that opens the file: it follows the text as a shape.
    expect(of({ textDecoration: 'UNDERLINE' })).toMatch(/<\/text>\n<path /)
    const stops = [0, 1].map((position) => ({ position, color: { r: position, g: 0, b: 0, a: 1 } }))
    // SVG has no angular gradient, so these letters can't stay text even when outlining is turned
    // off.
    expect(of({ fillPaints: [{ type: 'GRADIENT_ANGULAR', stops }] })).not.toContain('<text')
  })

  it('writes text as text when asked', () => {
    const text: Drawn = {
      type: 'TEXT',
      textData: { characters: 'Hi & bye' },
      fontSize: 20,
      fillPaints: red,
      w: 200,
    }
    const engine = createTestEngine(kit, [text])
    // Outlines are the default, so text has to be asked for.
    expect(svg(engine)).not.toContain('<text')
    // The positions depend on the font, so the pattern accepts any numbers; `x` may hold a list of
    // them. The ampersand has to be escaped.
    expect(svg(engine, { svgOutlineText: false })).toMatch(
      /<tspan x="[\d. -]+" y="[\d.]+" font-family="Inter" font-size="20" fill="#FF0000">Hi &amp; bye<\/tspan>/,
    )
  })

  it.each<[Drawn['textCase'], string | undefined]>([
    ['UPPER', 'STRASSE 1'],
    ['TITLE', 'Straße 1'],
    // small capitals are drawn as shapes, because not every program has them
    ['SMALL_CAPS', undefined],
  ])('writes the letters of a text as they are shown: %s', (textCase, expected) => {
    const textData = { characters: 'straße 1' }
    const engine = createTestEngine(kit, [{ type: 'TEXT', textData, textCase, fillPaints: red, w: 300 }])
    // `match` finds no `tspan` for small capitals, which gives `undefined`. In capitals, ß turns
    // into two letters, so the text written is longer than the one stored.
    expect(svg(engine, { svgOutlineText: false }).match(/<tspan [^>]*>([^<]*)</)?.[1]).toBe(expected)
  })

  it('writes right-to-left text in one piece, with punctuation on the correct side', () => {
    const data = { characters: 'שלום!' }
    const engine = createTestEngine(kit, [{ type: 'TEXT', textData: data, fillPaints: red, w: 300 }])
    const settings = { imageType: 'SVG' as const, svgOutlineText: false }
    // Hebrew letters need a font besides Inter, so the export has to accept that it is missing.
    // The `svg` helper passes no options, which is why it isn't used here.
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], settings, { allowPending: true })
    const text = new TextDecoder().decode((answer as { bytes: Uint8Array }).bytes)
    // The invisible right-to-left mark at the end puts the exclamation mark between two
    // right-to-left characters. Otherwise a left-to-right reader of the file could place it on the
    // right, before the first letter.
    expect(text).toMatch(/<tspan x="-?[\d.]+" .*>שלום!\u200f<\/tspan>/)
  })

  it('describes unsupported gradients in an attribute, for importers that support them', () => {
    const stops = [0, 1].map((position) => ({ position, color: { r: position, g: 0, b: 0, a: 1 } }))
    const text = svg(createTestEngine(kit, [{ fillPaints: [{ type: 'GRADIENT_ANGULAR', stops }] }]))
    const [, json] = text.match(/data-vuzir-gradient-fill="([^"]+)"/) ?? []
    // The JSON's quotes are escaped to fit in the attribute, so they are restored before parsing.
    expect(JSON.parse(json.replaceAll('&quot;', '"'))).toMatchObject({ type: 'GRADIENT_ANGULAR', stops })
  })
})

it('writes a PDF of a text with one line of 130,000 characters without a space', () => {
  const text: Drawn = { type: 'TEXT', textData: { characters: 'A'.repeat(130_000) }, fillPaints: red }
  // The box grows with its text, so no width forces the line to break.
  const sizing: Drawn = { textAutoResize: 'WIDTH_AND_HEIGHT' }
  const answer = hooks.calls.exportNodes?.(createTestEngine(kit, [{ ...text, ...sizing }]), ['1:10'], {
    imageType: 'PDF',
  })
  expect(answer?.status).toBe('ok')
})

it('lists the layers that want to be exported, at any depth and in instances', () => {
  const exportSettings = [{ imageType: 'PNG' as const }]
  const icon = { name: 'Icon', exportSettings }
  const listed = (...layers: Drawn[]) =>
    hooks.calls.exportList?.(createTestEngine(kit, layers)).map(({ guid, name }) => `${guid} ${name}`)
  // Refers to 1:10, the first layer in each of the lists below.
  const instance: Drawn = { type: 'INSTANCE', symbolData: { symbolID: { sessionID: 1, localID: 10 } } }
  expect(listed({ type: 'FRAME', children: [icon, {}] }, {})).toEqual(['1:11 Icon'])
  // The component's own settings don't carry over to its instance, so only the component is
  // listed.
  expect(listed({ type: 'SYMBOL', ...icon, children: [{}] }, instance)).toEqual(['1:10 Icon'])
  // A layer inside a component is listed once for the component and once for the instance, where
  // its ref is the path through the instance: `I1:12;1:11`.
  expect(listed({ type: 'SYMBOL', children: [icon] }, instance)).toEqual(['1:11 Icon', 'I1:12;1:11 Icon'])
})

describe('thumbnails', () => {
  it('fit a square and answer null for pages that are not there or empty', () => {
    const engine = createTestEngine(kit, [{ x: 500, w: 200, h: 50, fillPaints: red }])
    const thumb = (options: { page?: string; maxSize: number; maxHeight?: number }) =>
      hooks.calls.renderThumbnailPixels?.(engine, options)
    // The picture fits the content, not the page from its origin: a layer of 200 by 50 at x = 500
    // is halved to 100 by 25.
    expect(thumb({ maxSize: 100 })).toMatchObject({ width: 100, height: 25 })
    // The height is the tighter limit here: 50 to 10 is a fifth, so the width becomes 40.
    expect(thumb({ maxSize: 100, maxHeight: 10 })).toMatchObject({ width: 40, height: 10 })
    // Sizes below a pixel are raised to 1, so there is still a picture.
    expect(thumb({ maxSize: 0.3 })).toMatchObject({ width: 1, height: 1 })
    expect(thumb({ page: '9:9', maxSize: 100 })).toBeNull()
    expect(hooks.calls.renderThumbnailPixels?.(createTestEngine(kit, []), { maxSize: 100 })).toBeNull()
  })

  it('follow their layer', () => {
    const engine = createTestEngine(kit, [{ fillPaints: red }])
    const shot = () => hooks.calls.renderNodeThumbnailPixels?.(engine, { node: '1:10', maxSize: 48 })
    const first = shot()
    // `toBe` compares identity: an unchanged layer gets the very same object again, without being
    // drawn anew.
    expect(shot()).toBe(first)
    engine.write('Colour', (write) =>
      write.set(engine.doc.pages[0].nodes[0], { fillPaints: [solidPaint(0, 0, 1)] }),
    )
    // The change of colour has to replace the stored picture.
    expect([...(shot()?.pixels.slice(0, 4) ?? [])]).toEqual([0, 0, 255, 255])
  })
})

it('exports letters in colours of their own, as pictures beside the outlines of the words', async () => {
  const { fonts } = texts()
  const { instance } = fonts.resolveInstance('Inter', 'Regular', 12)
  // The character code 65 is the letter A. Its glyph number comes from Inter and goes into the
  // tables below, so the created font has to number its glyphs the same way.
  const letter = fonts.glyphOf(instance, 65)
  // Splits each 16-bit number into its high and low byte, the order that font files use: 258
  // becomes 1, 2.
  const table = (...words: number[]) => new Uint8Array(words.flatMap((word) => [word >> 8, word & 255]))
  // These font tables define the letter A as a single coloured layer: the letter's outline in red.
  const COLR = table(0, 1, 0, 14, 0, 20, 1, letter, 0, 1, letter, 0)
  const CPAL = table(0, 1, 1, 1, 0, 14, 0, 0x0000, 0xffff)
  fonts.bind('Coloured', 'Regular', fonts.add(await createFontWithTables({ COLR, CPAL })))
  const text = (characters: string): Drawn => ({
    type: 'TEXT',
    fontSize: 40,
    fontName: { family: 'Coloured', style: 'Regular', postscript: '' },
    fillPaints: [solidPaint(0, 0, 1)],
    textData: { characters },
  })
  const shapes = (characters: string) => {
    const written = svg(createTestEngine(kit, [text(characters)]), { svgOutlineText: true })
    return [written.match(/<path/g)?.length ?? 0, written.match(/<image/g)?.length ?? 0]
  }
  // B has no colours of its own and is outlined. In AB the outline of B and the picture of A are
  // separate elements, and A alone leaves no path behind.
  expect(shapes('BB')).toEqual([1, 0])
  expect(shapes('AB')).toEqual([1, 1])
  expect(shapes('A')).toEqual([0, 1])
  const answer = hooks.calls.exportNodes?.(createTestEngine(kit, [text('A')]), ['1:10'], {})
  const { pixels } =
    answer?.status === 'ok' && 'pixels' in answer ? answer.pixels : { pixels: new Uint8Array() }
  // The text's paint is blue, so an opaque pixel with full red can only come from the letter's own
  // colours.
  expect(pixels.some((value, i) => i % 4 === 0 && value === 255 && pixels[i + 3] === 255)).toBe(true)
})

describe('a blurred ground that is transparent in places', () => {
  const blur = { type: 'BACKGROUND_BLUR', radius: 24 } as const
  const glass = { type: 'GLASS', radius: 24, refractionIntensity: 0.2, chromaticAberration: 0.5 } as const
  it.each([
    ['a blur', blur, 1],
    ['a blur of a faint layer', blur, 0.5],
    ['glass that parts colours', glass, 1],
  ])('takes the place of the sharp one and keeps its colours: %s', (_, effect, opacity) => {
    // The sharp layer ends at x = 50 and the frame has no fill, so the ground to the right is
    // transparent. The layer over it adds only 1% of white, which leaves almost nothing but the
    // effect to see.
    const sharp: Drawn = { w: 50, fillPaints: [solidPaint(0, 0.2, 1)] }
    const over: Drawn = { w: 200, fillPaints: [solidPaint(1, 1, 1, 0.01)], effects: [effect], opacity }
    const engine = createTestEngine(kit, [{ type: 'FRAME', w: 200, children: [sharp, over] }])
    const answer = hooks.calls.exportNodes?.(engine, ['1:10'], {})
    const { pixels, width } =
      answer?.status === 'ok' && 'pixels' in answer ? answer.pixels : { pixels: [], width: 0 }
    const at = (x: number) => [...pixels.slice((50 * width + x) * 4, (50 * width + x) * 4 + 4)]
    // Four pixels to each side of the edge at 50, well within the reach of the blur.
    const [inside, outside] = [at(46), at(54)]
    // The sharp colour is (0, 51, 255). Its blurred edge should differ in alpha only; mixing in
    // the black of transparent pixels would darken the blue.
    for (const [red, green, blue] of [inside, outside]) {
      expect(red).toBeLessThan(40)
      expect(green).toBeGreaterThan(35)
      expect(blue).toBeGreaterThan(225)
    }
    // The sharp layer is opaque, so if it still showed under its blur the alpha would be 255. At
    // half opacity part of it remains, hence the higher limit.
    expect(inside[3]).toBeLessThan(opacity < 1 ? 225 : 190)
    expect(outside[3]).toBeGreaterThan(35)
    if (opacity === 1) expect(svg(engine)).toContain('\n<g mask="url(#ground0)">\n')
  })
})

describe.each<[string, Effect[]]>([
  ['alone', []],
  [
    'with a shadow',
    [{ type: 'DROP_SHADOW', radius: 0, offset: { x: 5, y: 5 }, color: { r: 0, g: 0, b: 1, a: 1 } }],
  ],
  ['with a blur', [{ type: 'FOREGROUND_BLUR', radius: 1 }]],
])('what fills the slot of an instance in another, %s,', (_, effects) => {
  const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
  const frame = (width: number, height: number, x = 0, y = 0) => ({
    size: { x: width, y: height },
    ...at(x, y),
  })
  // Nests an instance in an instance: 2:6 shows component 2:4, which contains 2:5, an instance of
  // component 2:1 with the slot in it. The effects are on 2:1, around the slot.
  const filled = () => {
    const engine = testEngine(
      documentOf(
        layer('2:1', '0:1', '!', { type: 'SYMBOL', ...frame(100, 40), effects }),
        layer('2:2', '2:1', '!', { type: 'FRAME', name: 'Part', ...frame(60, 40, 30) }),
        layer('2:3', '2:2', '!', { type: 'FRAME', name: 'Slot', ...frame(20, 20, 30, 10) }),
        layer('2:4', '0:1', '"', { type: 'SYMBOL', ...frame(200, 100, 0, 100) }),
        layer('2:5', '2:4', '!', { type: 'INSTANCE', symbolData: { symbolID: '2:1' }, ...at(80, 50) }),
        layer('2:6', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '2:4' }, ...at(400, 0) }),
        layer('2:7', '0:1', '$', { ...frame(20, 20), fillPaints: red }),
      ),
      1,
      kit,
    )
    // The layer becomes a slot in the component first, because only then can an instance take
    // content of its own there.
    engine.runCommand('CONVERT_TO_SLOT', { refs: ['2:3'] })
    // The target is a path through both instances to the slot, and the answer is the number of
    // layers moved.
    expect(engine.moveNodes(['2:7'], 'I2:6;2:5;2:3', 0)).toBe(1)
    // Puts the square in the slot's top left corner, whatever position the move gave it.
    engine.setProps(['2:7'], at(0, 0))
    return engine.it
  }

  it('is exported where it shows', () => {
    const [engine, settings] = [filled(), { useAbsoluteBounds: true }]
    const answer = hooks.calls.exportNodes?.(engine, ['2:6'], settings)
    const { width, pixels } = (answer as { pixels: EnginePixels }).pixels
    const color = (x: number, y: number) => [...pixels.slice((y * width + x) * 4, (y * width + x) * 4 + 4)]
    // The offsets add up to 80 + 30 + 30 = 140 across and 50 + 10 = 60 down. The square of 20
    // therefore has its centre at (150, 70), and (130, 70) lies left of it.
    expect([color(150, 70), color(130, 70)]).toEqual([
      [255, 0, 0, 255],
      [0, 0, 0, 0],
    ])
    const file = hooks.calls.exportNodes?.(engine, ['2:6'], { ...settings, imageType: 'SVG' })
    const text = new TextDecoder().decode((file as { bytes: Uint8Array }).bytes)
    // The square may be written as a rectangle or as a path. With the blur its position in the
    // file isn't checked.
    if (!effects.some(({ type }) => type === 'FOREGROUND_BLUR'))
      expect(text).toMatch(/x="140" y="60"|M140 60/)
  })
})

it('waits for the bold style of a font that replaces missing letters, but not for the fonts of other texts', async () => {
  const { fonts } = texts()
  const family = 'Noto Sans Hebrew'
  const font = fonts.add(await createFontWithCharacters('ש'))
  fonts.bind(family, 'Regular', font)
  const frameWith = (frame: string, text: string, characters: string) => [
    layer(frame, '0:1', '!', { type: 'FRAME', size: { x: 80, y: 30 } }),
    layer(text, frame, '!', {
      type: 'TEXT',
      size: { x: 80, y: 30 },
      fontName: { family: 'Inter', style: 'Bold', postscript: '' },
      fillPaints: red,
      textData: { characters },
    }),
  ]
  const hebrewAndThai = documentOf(...frameWith('1:10', '1:11', 'ש'), ...frameWith('1:20', '1:21', 'ก'))
  const { it: engine } = testEngine(hebrewAndThai, 1, kit)
  const run = (frame: string) => hooks.calls.exportNodes?.(engine, [frame], {})?.status
  // The regular style of the Hebrew font is there, but the text is bold, so it still waits. The
  // Thai text has no font for its letters at all.
  expect([run('1:10'), run('1:20')]).toEqual(['busy', 'busy'])
  fonts.bind(family, 'Bold', font)
  // Only the Hebrew frame is released; the Thai text in the other frame doesn't hold it up.
  expect([run('1:10'), run('1:20')]).toEqual(['ok', 'busy'])
})

it.each([
  ['letters that it lacks', 'ກ', 'Noto Sans Lao', false],
  ['emoji between stored outlines', '🎉', 'Noto Color Emoji', true],
])('a text in a missing font waits for %s', async (_, characters, fallback, hasOutlines) => {
  const { fonts } = texts()
  // The text's own font is known to be missing, so `busy` can only be about the font that replaces
  // it.
  fonts.setMissing('Gone', 'Regular')
  const fontName = { family: 'Gone', style: 'Regular', postscript: '' }
  const text: Drawn = { type: 'TEXT', fontName, fillPaints: red, textData: { characters } }
  const engine = createTestEngine(kit, [{ type: 'FRAME', children: [text] }])
  const drawn = engine.doc.layer('1:11')!
  const source = sourceIdOf(layerTextOf(drawn).stamp, drawn.laid.size)
  // The stored glyph is an emoji without an outline, so a font is still needed to draw it.
  // `source` ties the glyphs to the text and size that the layer has now.
  if (hasOutlines) keepGlyphs(drawn, { source, glyphs: [{ emojiCodePoints: [characters.codePointAt(0)!] }] })
  const run = () => hooks.calls.exportNodes?.(engine, ['1:10'], {})?.status
  expect(run()).toBe('busy')
  fonts.bind(fallback, 'Regular', fonts.add(await createFontWithCharacters(characters)))
  expect(run()).toBe('ok')
})

const shadowSpread: Effect = {
  type: 'DROP_SHADOW',
  radius: 0,
  spread: 3,
  offset: { x: 9, y: 9 },
  color: { r: 1, g: 0, b: 0, a: 1 },
}

// The designs are functions because the test gives the text a different font family in each case.
// The first takes the fill away, so that only the stroke shows; the last puts the text in a frame
// that is subtracted from a shape.
it.each<[string, (text: Drawn) => Drawn]>([
  ['with a stroke', (text) => ({ ...text, fillPaints: [], strokePaints: red, strokeWeight: 2 })],
  ['with a shadow', (text) => ({ ...text, effects: [shadowSpread] })],
  [
    'cut out of a shape',
    (text) => ({
      type: 'BOOLEAN_OPERATION',
      booleanOperation: 'SUBTRACT',
      fillPaints: red,
      strokePaints: red,
      children: [{ w: 200 }, { type: 'FRAME', resizeToFit: true, children: [text] }],
    }),
  ],
])('a text %s looks the same when its font loads later', async (kind, design) => {
  const { fonts } = texts()
  const family = `Late ${kind}`
  const fontName = { family, style: 'Regular', postscript: '' }
  const text: Drawn = {
    type: 'TEXT',
    fontName,
    fontSize: 40,
    fillPaints: red,
    textData: { characters: 'Hi' },
  }
  const create = () => createTestEngine(kit, [design(text)])
  const draw = (engine: EngineInstance) => {
    const picture = hooks.calls.exportNodes?.(engine, ['1:10'], {}, { allowPending: true })
    const thumbnail = hooks.calls.renderNodeThumbnailPixels?.(engine, { node: '1:10', maxSize: 100 })
    // Buffers can be compared as a whole with `equals`.
    return [(picture as { pixels: EnginePixels }).pixels, thumbnail!].map(({ pixels }) => Buffer.from(pixels))
  }
  const engine = create()
  // Drawing now matters for more than the comparison: the engine gets the chance to keep outlines
  // and pictures made with the substitute font.
  const substituted = draw(engine)
  fonts.bind(family, 'Regular', fonts.add(await createEnlargedItalicFont()))
  engine.updateForNewFonts()
  // A new engine has never seen the substitute, so its pictures show how the text should look.
  const expected = draw(create())
  // The real font has to look different, or the check after this one would prove nothing.
  expect(expected.map((image, i) => image.equals(substituted[i]))).toEqual([false, false])
  // The first engine now has to match, with nothing left from the substitute font in the export or
  // the thumbnail.
  expect(draw(engine).map((image, i) => image.equals(expected[i]))).toEqual([true, true])
})

it('the thumbnail of a text is requested again when its font has loaded', async () => {
  const { start, install } = await createSimulatedDevice()
  const fontName = { family: 'Late', style: 'Regular', postscript: '' }
  const text = { type: 'TEXT', fontName, textData: { characters: 'Hi' }, size: { x: 90, y: 30 } }
  const frame = { type: 'FRAME', size: { x: 90, y: 30 } }
  const engine = start(documentOf(layer('1:1', '0:1', '!', frame), layer('1:2', '1:1', '!', text)), 1, kit)
  // Reading the events each time also empties the list, so what is read after `install` comes from
  // the new font alone.
  const drawAndReadEvents = () => {
    engine.renderNodeThumbnailPixels({ node: '1:1', maxSize: 64 })
    return engine.events()
  }
  drawAndReadEvents()
  install('Late')
  // The event names the frame whose thumbnail was drawn, not the text inside it.
  expect(engine.events()).toEqual([{ type: 'NODES_CHANGED', refs: ['1:1'], fieldGroupMask: [0] }])
  drawAndReadEvents()
  install('Other')
  // The text doesn't use this font, so its thumbnail stays valid.
  expect(engine.events()).toEqual([])
})
