import { type Browser, chromium, type Page } from 'playwright-core'
import { pngOf } from '../../engine/export/images.ts'
import { documentOf, layer, testEngine } from '../../engine/fixture.ts'
import { addEncodedImage } from '../../engine/look/images.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { generateCodeForLayers } from '../../src/renderer/editor/features/clipboard/copy-code.ts'
import { type ColorProfile, convertColorProfile } from '../../src/shared/export/images.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { findBrowser } from '../setup.mjs'
import { Fault, type PropertyTest } from './law.ts'

interface Case {
  profile: ColorProfile
  display: ColorProfile
  layers: EngineNodeChange[]
}

const SIDE = 48
const COLUMNS = 8
const ROWS = 6
const [WIDTH, HEIGHT] = [COLUMNS * SIDE, ROWS * SIDE]
const FRAME = '1:1'
const BORDER = 8
const SHADE = 18
/**
 * Points at which the colours of each layer are compared: on its border, in its inner shadow and beyond both. They are
 * on the diagonal from the layer's top left corner. In px.
 */
const SAMPLE_OFFSETS = [3, 15, 21, 30, 44]
/** Tolerated difference per channel (0 to 255), because browsers round colours. */
const ROUNDING_TOLERANCE = 4
/**
 * Tolerated difference if the display has another colour profile than the document. Also applies to gradients in copied
 * code, which omits stops without visible effect to stay readable.
 */
const LOOSE_TOLERANCE = 8

const randomChannel = (d: Dice) => d.of([0, 1, d.next(), d.next()])
const randomColor = (d: Dice, a = 1) => ({
  r: randomChannel(d),
  g: randomChannel(d),
  b: randomChannel(d),
  a,
})
const randomOpacity = (d: Dice) => (d.is(0.75) ? 1 : d.int(2, 9) / 10)
const visibleWithOpacity = (d: Dice) => ({ opacity: randomOpacity(d), visible: true })
const randomSolidFill = (d: Dice) => ({
  type: 'SOLID',
  color: randomColor(d),
  ...visibleWithOpacity(d),
})

function randomGradient(d: Dice) {
  const stops = [0, d.int(3, 7) / 10, 1].map((position) => ({
    position,
    color: randomColor(d, d.is(0.9) ? 1 : 0.2),
  }))
  const transform = d.of([
    { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 },
  ])
  const type = d.of(['GRADIENT_LINEAR', 'GRADIENT_LINEAR', 'GRADIENT_RADIAL', 'GRADIENT_ANGULAR'])
  return { type, stops: d.is(0.5) ? stops : [stops[0], stops[2]], transform, ...visibleWithOpacity(d) }
}

const randomImageFill = (d: Dice) => ({
  type: 'IMAGE',
  image: { hash: d.of(PICTURES) },
  imageScaleMode: 'FILL',
  originalImageWidth: SIDE,
  originalImageHeight: SIDE,
  ...visibleWithOpacity(d),
})

const noFields = () => ({})
const borderFields = (d: Dice) => ({
  strokePaints: [d.of([randomSolidFill, randomSolidFill, randomGradient])(d)],
  strokeWeight: BORDER,
  strokeAlign: 'INSIDE',
})
/**
 * Returns an inner shadow over a solid fill. In copied code, images with opacity become separate elements that would
 * cover the shadow.
 */
const innerShadowFields = (d: Dice) => ({
  fillPaints: [randomSolidFill(d)],
  effects: [
    {
      type: 'INNER_SHADOW',
      offset: { x: 0, y: SHADE },
      radius: 0,
      color: randomColor(d, d.of([1, 0.5])),
      visible: true,
    },
  ],
})

const randomLayer = (d: Dice, index: number) =>
  layer(`1:${index + 2}`, FRAME, String.fromCharCode(40 + index), {
    size: { x: SIDE, y: SIDE },
    transform: {
      m00: 1,
      m01: 0,
      m02: (index % COLUMNS) * SIDE,
      m10: 0,
      m11: 1,
      m12: Math.floor(index / COLUMNS) * SIDE,
    },
    fillPaints: [
      d.of([
        randomSolidFill,
        randomSolidFill,
        randomSolidFill,
        randomGradient,
        randomGradient,
        randomGradient,
        randomImageFill,
      ])(d),
    ],
    // Use either a border or an inner shadow: CSS starts the shadow inside the border, the canvas at the layer's edge.
    ...d.of([borderFields, borderFields, innerShadowFields, noFields, noFields, noFields])(d),
    ...(d.is(0.2) && { opacity: randomOpacity(d) }),
  } as never)

/**
 * Removes all transparency. Browsers blend transparent colours in the display's colour space, the canvas in the
 * document's.
 */
const withoutTransparency = (layers: EngineNodeChange[]): EngineNodeChange[] =>
  JSON.parse(JSON.stringify(layers), (key, value) => (key === 'a' || key === 'opacity' ? 1 : value))

// ---------------------------------------------------------------- images

const HUES = [
  [255, 0, 0],
  [0, 200, 60],
  [90, 40, 250],
  [240, 220, 0],
] as const
const PICTURES = HUES.map((_, i) => new Array<number>(20).fill(0xa0 + i))
const files: string[] = []

/** Creates images of one colour each, without an embedded colour profile like most image files. */
function registerTestImages(): readonly string[] {
  if (files.length) return files
  for (const [i, hue] of HUES.entries()) {
    const pixels = Uint8ClampedArray.from({ length: SIDE * SIDE * 4 }, (_, at) => hue[at % 4] ?? 255)
    const png = pngOf({ width: SIDE, height: SIDE, pixels })
    addEncodedImage(PICTURES[i]!.map((byte) => byte.toString(16)).join(''), png)
    files.push(`data:image/png;base64,${Buffer.from(png).toString('base64')}`)
  }
  return files
}

// ---------------------------------------------------------------- rendering in a browser with a wide-gamut display

let browser: Browser | null = null
let page: Page | null = null

/** Renders SVG images in a browser and returns their colours at the given pixels. */
async function samplePixelsInBrowser(
  svgSources: readonly string[],
  pixelOffsets: readonly number[],
  displayProfile: ColorProfile,
): Promise<Uint8Array[]> {
  browser ??= await chromium.launch({ executablePath: findBrowser() ?? undefined })
  page ??= await browser.newPage()
  const pixels = await page.evaluate(
    ([sources, at, colorSpace, width, height]) =>
      Promise.all(
        sources.map(async (source) => {
          const image = new Image()
          image.src = `data:image/svg+xml,${encodeURIComponent(source)}`
          await image.decode()
          // Use 16-bit colours. With 8 bits and without a GPU, transparent white in a transparent layer overflows and
          // gets a wrong colour.
          const settings = { colorSpace, colorType: 'float16' } as const
          const context = new OffscreenCanvas(width, height).getContext('2d', settings)!
          context.drawImage(image, 0, 0)
          const { data } = context.getImageData(0, 0, width, height, { colorSpace })
          return at.flatMap((i) => [...data.subarray(i, i + 4)])
        }),
      ),
    [svgSources, pixelOffsets, displayProfile === 'SRGB' ? 'srgb' : 'display-p3', WIDTH, HEIGHT] as const,
  )
  return pixels.map((each) => Uint8Array.from(each))
}

const htmlAsSvg = (rules: string, boxes: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}"><foreignObject width="100%" height="100%"><style><![CDATA[${rules}]]></style><div xmlns="http://www.w3.org/1999/xhtml" style="height: 100%; background: white">${boxes}</div></foreignObject></svg>`

/**
 * Renders copied CSS and exported SVG in a browser. They must show the colours of the canvas, including those outside
 * sRGB.
 */
export const wideColors: PropertyTest<Case> = {
  generateCase(d) {
    const profile = d.of<ColorProfile>(['SRGB', 'DISPLAY_P3', 'DISPLAY_P3'])
    const display = d.is(0.75) ? profile : profile === 'SRGB' ? 'DISPLAY_P3' : 'SRGB'
    const layers = Array.from({ length: COLUMNS * ROWS }, (_, i) => randomLayer(d, i))
    return { profile, display, layers: display === profile ? layers : withoutTransparency(layers) }
  },
  async checkCase({ profile, display, layers }) {
    const pictures = registerTestImages()
    const white = [{ type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }]
    const frame = { type: 'FRAME', size: { x: WIDTH, y: HEIGHT }, fillPaints: white }
    const engine = testEngine(documentOf(layer(FRAME, '0:1', '!', frame as never), ...layers), 1, kit())
    engine.setProps(['0:0'], { documentColorProfile: profile })
    const png = engine.exportNodes([FRAME], { imageType: 'PNG' })
    const svg = engine.exportNodes([FRAME], { imageType: 'SVG' })
    if (!('pixels' in png) || !('bytes' in svg)) throw new Fault('No export')
    const shown = convertColorProfile(png.pixels.pixels, profile, display)
    const rules: string[] = []
    for (const [i, { guid, transform: t, fillPaints }] of layers.entries()) {
      const css = await generateCodeForLayers(engine, [`${guid}`], 'css')
      const file = pictures[PICTURES.findIndex((hash) => `${hash}` === `${fillPaints?.[0]?.image?.hash}`)]
      const place = `position: absolute; left: ${t!.m02}px; top: ${t!.m12}px;`
      rules.push(`#l${i} { ${place} ${css.replaceAll('<path-to-image>', file ?? '')} }`)
    }
    const at = layers.flatMap(({ transform: t }) =>
      SAMPLE_OFFSETS.map((by) => ((t!.m12 + by) * WIDTH + t!.m02 + by) * 4),
    )
    const boxes = layers.map((_, i) => `<div id="l${i}"></div>`).join('')
    const [code, drawing] = await samplePixelsInBrowser(
      [htmlAsSvg(rules.join('\n'), boxes), new TextDecoder().decode(svg.bytes)],
      at,
      display,
    )
    // Compare in the wider of the two colour spaces. In sRGB, tiny differences would become large for colours at the
    // edge of its gamut.
    const scale = display === profile ? display : 'DISPLAY_P3'
    const canvas = convertColorProfile(shown, display, scale)
    for (const [name, own] of Object.entries({ 'Copied code': code!, 'An exported drawing': drawing! })) {
      const picture = convertColorProfile(own, display, scale)
      for (const [i, from] of at.entries()) {
        const drawn = [...canvas.subarray(from, from + 3)]
        const found = picture.subarray(i * 4, i * 4 + 3)
        const { guid, fillPaints, strokePaints, effects } = layers[Math.floor(i / SAMPLE_OFFSETS.length)]!
        const by = SAMPLE_OFFSETS[i % SAMPLE_OFFSETS.length]!
        const off = Math.max(...drawn.map((value, c) => Math.abs(value - found[c]!)))
        if (off <= ROUNDING_TOLERANCE) continue
        const under = fillPaints?.[0]?.type ?? 'nothing'
        const isBorder = by < BORDER || by >= SIDE - BORDER
        const over = (isBorder && strokePaints?.[0]?.type) || (by < SHADE && effects?.[0]?.type)
        const type = over ? `${over} over ${under}` : under
        const isLoose = display !== profile || (own === code && type.includes('GRADIENT'))
        if (isLoose && off <= LOOSE_TOLERANCE) continue
        throw new Fault(
          `${name} has another ${type} of ${profile} on ${display} {${guid} ${by}: ${found}, not ${drawn}`,
        )
      }
    }
  },
  async end() {
    await browser?.close()
    browser = page = null
  },
}
