import type { Frame, Page } from 'playwright-core'
import type { Box } from '../engine/layer.ts'
import { startPaintingInNode } from '../engine/look/fixture.ts'

export interface Picture {
  width: number
  height: number
  /** The red, green, blue and alpha values of each pixel. */
  pixels: ArrayLike<number>
}

const BLOCK = 4

/**
 * Returns the greatest difference between two images of the same size in any block of 4 × 4 pixels, from 0 to 1.
 * Different antialiasing gives a small value. A character that is missing, in another font or off by a pixel gives a
 * large one.
 */
export function greatestDifference(a: Picture, b: Picture): number {
  if (a.width !== b.width || a.height !== b.height) return 1
  return blockDifferences(a, b).reduce((worst, { by }) => Math.max(worst, by), 0)
}

/** Returns the difference of each block of 4 × 4 pixels between two images, with the position of the block's corner. */
export function blockDifferences(a: Picture, b: Picture): { x: number; y: number; by: number }[] {
  const across = Math.ceil(a.width / BLOCK)
  const count = across * Math.ceil(a.height / BLOCK)
  const sums = new Float64Array(count * 3)
  for (let y = 0; y < a.height; y++)
    for (let x = 0; x < a.width; x++) {
      const at = (y * a.width + x) * 4
      const block = (Math.floor(y / BLOCK) * across + Math.floor(x / BLOCK)) * 3
      for (let c = 0; c < 3; c++) sums[block + c] += channelOnWhite(a, at, c) - channelOnWhite(b, at, c)
    }
  return Array.from({ length: count }, (_, i) => ({
    x: (i % across) * BLOCK,
    y: Math.floor(i / across) * BLOCK,
    by: Math.max(...sums.subarray(i * 3, i * 3 + 3).map(Math.abs)) / (255 * BLOCK * BLOCK),
  }))
}

const channelOnWhite = ({ pixels }: Picture, at: number, channel: number) =>
  255 - ((255 - pixels[at + channel]) * pixels[at + 3]) / 255

/**
 * Returns an image of a part of the page, as the canvas shows it at 100 % with nothing selected. For this, the canvas
 * is scrolled until the part is at `canvasPosition`.
 */
export const captureCanvasArea = (
  page: Frame | Page,
  box: Box,
  canvasPosition = { x: 320, y: 60 },
): Promise<Picture> =>
  page
    .evaluate(
      ([{ x, y, width, height }, at]) => {
        const engine = window.__quorixEditor!.engine
        engine.setSelection([])
        engine.setCamera({ x: at.x - x, y: at.y - y, zoom: 1 })
        do engine.frameNow()
        while (engine.stats().unfinished)
        const copy = new OffscreenCanvas(width, height)
        copy.getContext('2d')!.drawImage(document.querySelector('canvas')!, -at.x, -at.y)
        return copy.convertToBlob().then(async (png) => [...new Uint8Array(await png.arrayBuffer())])
      },
      [box, canvasPosition] as const,
    )
    .then((png) => decodePng(Uint8Array.from(png)))

export async function decodePng(png: Uint8Array): Promise<Picture> {
  const kit = await startPaintingInNode()
  const image = kit.MakeImageFromEncoded(png)!
  const size = { width: image.width(), height: image.height() }
  const form = {
    alphaType: kit.AlphaType.Unpremul,
    colorType: kit.ColorType.RGBA_8888,
    colorSpace: kit.ColorSpace.SRGB,
  }
  const pixels = image.readPixels(0, 0, { ...size, ...form }) as Uint8Array
  image.delete()
  return { ...size, pixels }
}
