import { type Browser, chromium, type Page } from 'playwright-core'
import { documentOf, layer, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { codeOf } from '../../src/renderer/editor/features/clipboard/copy-code.ts'
import { convertPixels } from '../../src/shared/export/images.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { findBrowser } from '../setup.mjs'
import { Fault, type Law } from './law.ts'

interface Case {
  profile: 'SRGB' | 'DISPLAY_P3'
  layers: EngineNodeChange[]
}

const SIDE = 48
const COLUMNS = 6
const [WIDTH, HEIGHT] = [COLUMNS * SIDE, 3 * SIDE]
const FRAME = '1:1'
/** Between stops browsers go their own way, by less than one sees. */
const NEAR = { SOLID: 3, GRADIENT_LINEAR: 32 }

const channel = (d: Dice) => d.of([0, 1, d.next(), d.next()])
const color = (d: Dice) => ({ r: channel(d), g: channel(d), b: channel(d), a: 1 })

function paintOf(d: Dice) {
  const more = { opacity: 1, visible: true }
  if (d.is(0.6)) return { type: 'SOLID', color: color(d), ...more }
  const stops = [0, d.int(3, 7) / 10, 1].map((position) => ({ position, color: color(d) }))
  const transform = d.of([
    { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 },
  ])
  return { type: 'GRADIENT_LINEAR', stops: d.is(0.5) ? stops : [stops[0], stops[2]], transform, ...more }
}

// ---------------------------------------------------------------- a display with more colours

let browser: Browser | null = null
let page: Page | null = null

/** What somebody with such a display sees, in its own numbers. */
async function seen(svg: string): Promise<number[]> {
  browser ??= await chromium.launch({ executablePath: findBrowser() ?? undefined })
  page ??= await browser.newPage()
  return page.evaluate(
    async ([source, width, height]) => {
      const image = new Image()
      image.src = `data:image/svg+xml,${encodeURIComponent(source)}`
      await image.decode()
      const wide = { colorSpace: 'display-p3' } as const
      const context = new OffscreenCanvas(width, height).getContext('2d', wide)!
      context.drawImage(image, 0, 0)
      return [...context.getImageData(0, 0, width, height, wide).data]
    },
    [svg, WIDTH, HEIGHT] as const,
  )
}

const asPicture = (html: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}"><foreignObject width="100%" height="100%"><div xmlns="http://www.w3.org/1999/xhtml" style="height: 100%; background: white">${html}</div></foreignObject></svg>`

/** Copied code and exported drawings show the colours of the canvas, also those that few displays have. */
export const wideColors: Law<Case> = {
  caseOf: (d) => ({
    profile: d.of(['SRGB', 'DISPLAY_P3', 'DISPLAY_P3']),
    layers: Array.from({ length: COLUMNS * 3 }, (_, i) =>
      layer(`1:${i + 2}`, FRAME, String.fromCharCode(40 + i), {
        size: { x: SIDE, y: SIDE },
        transform: {
          m00: 1,
          m01: 0,
          m02: (i % COLUMNS) * SIDE,
          m10: 0,
          m11: 1,
          m12: Math.floor(i / COLUMNS) * SIDE,
        },
        fillPaints: [paintOf(d)],
      } as never),
    ),
  }),
  async play({ profile, layers }) {
    const white = [{ type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }]
    const frame = { type: 'FRAME', size: { x: WIDTH, y: HEIGHT }, fillPaints: white }
    const engine = testEngine(documentOf(layer(FRAME, '0:1', '!', frame as never), ...layers), 1, kit())
    engine.setProps(['0:0'], { documentColorProfile: profile })
    const png = engine.exportNodes([FRAME], { imageType: 'PNG' })
    const svg = engine.exportNodes([FRAME], { imageType: 'SVG' })
    if (!('pixels' in png) || !('bytes' in svg)) throw new Fault('No export')
    const canvas = convertPixels(png.pixels.pixels, profile, 'DISPLAY_P3')
    const boxes = await Promise.all(
      layers.map(async ({ guid, transform: t }) => {
        const css = await codeOf(engine, [`${guid}`], 'css')
        return `<div style="position: absolute; left: ${t!.m02}px; top: ${t!.m12}px; ${css.replaceAll('\n', ' ')}"></div>`
      }),
    )
    const pictures = {
      'Copied code': await seen(asPicture(boxes.join(''))),
      'An exported drawing': await seen(new TextDecoder().decode(svg.bytes)),
    }
    for (const [name, picture] of Object.entries(pictures))
      for (const { guid, transform: t, fillPaints } of layers)
        for (const share of [0.15, 0.4, 0.6, 0.85]) {
          const at = ((t!.m12 + Math.floor(share * SIDE)) * WIDTH + t!.m02 + Math.floor(share * SIDE)) * 4
          const drawn = [...canvas.subarray(at, at + 3)]
          const found = picture.slice(at, at + 3)
          const { type } = fillPaints![0]!
          if (drawn.some((value, i) => Math.abs(value - found[i]!) > NEAR[type as keyof typeof NEAR]))
            throw new Fault(
              `${name} has another ${type} in ${profile} {${guid} ${share}: ${found}, not ${drawn}`,
            )
        }
  },
  async end() {
    await browser?.close()
    browser = page = null
  },
}
