/** Takes screenshots of the editor's canvas and of SVG files in the browser, in order to compare them. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser, Frame, Page } from 'playwright-core'
import { kit } from '../engine/look/kit.ts'
import type { Picture } from './image-difference.ts'

/**
 * Decodes a PNG file. The drawing module must be loaded. If `MIRELO_SHOTS` names a folder, the file is also saved
 * there.
 */
export function saveAndDecodePng(name: string, png: Uint8Array): Picture {
  const folder = process.env.MIRELO_SHOTS
  if (folder) {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `${name.replace(/\W+/g, '-')}.png`), png)
  }
  const { AlphaType, ColorType, ColorSpace } = kit()
  const image = kit().MakeImageFromEncoded(png)
  if (!image) throw new Error(`${name} is no picture`)
  const size = { width: image.width(), height: image.height() }
  const form = { alphaType: AlphaType.Unpremul, colorType: ColorType.RGBA_8888, colorSpace: ColorSpace.SRGB }
  const pixels = image.readPixels(0, 0, { ...size, ...form }) as Uint8Array
  image.delete()
  return { ...size, pixels }
}

/** Returns a PNG image of a layer's box, as the canvas shows it at 100 %. */
export async function captureLayer(page: Page | Frame, layerId: string): Promise<Uint8Array> {
  const address = await page.evaluate(async (layer) => {
    const { engine, canvas } = window.__quorixEditor!
    const box = engine.pageBox([layer])!
    const margin = 40
    engine.setSelection([])
    // remove the insets for the panels. With them, nothing would be painted under the panels, and a large layer would
    // be incomplete
    engine.setViewportInsets(0, 0, 0, 0)
    engine.setCamera({ x: margin - box.x, y: margin - box.y, zoom: 1 })
    const copy = Object.assign(document.createElement('canvas'), {
      width: Math.round(box.width),
      height: Math.round(box.height),
    })
    // wait until everything is painted, because the canvas is painted in tiles over several frames
    do {
      await new Promise((done) => setTimeout(done, 100))
      engine.frameNow()
    } while (engine.stats().unfinished)
    copy.getContext('2d')!.drawImage(canvas!, -margin, -margin)
    return copy.toDataURL()
  }, layerId)
  return Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')
}

/** Returns a PNG image of an SVG file, as the browser shows it on white. Invalid XML isn't shown. */
export async function captureSvg(
  browser: Browser,
  svg: string,
  size: { width: number; height: number },
): Promise<Uint8Array> {
  const page = await browser.newPage({ viewport: size })
  const address = `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`
  await page.setContent(
    `<body style="margin:0"><img style="display:block" width="${size.width}" height="${size.height}" src="${address}">`,
  )
  await page.evaluate(() => document.images[0].decode())
  const shot = await page.screenshot()
  await page.close()
  return shot
}
