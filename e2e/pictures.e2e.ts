import { afterEach, beforeEach, expect, test } from 'vitest'
import { imageRectangles } from '../src/renderer/editor/controller/placing.ts'
import type { ImportedImage } from '../src/renderer/editor/images/import.ts'
import { type Application, startApplication } from './application.ts'
import { type EditorHands, openEditor } from './editor.ts'

let app: Application
beforeEach(async () => {
  app = await startApplication()
})
afterEach(() => app.stop())

/** A square picture with a disc of another colour in its middle. */
interface Drawn {
  size: number
  disc: string
  ground?: string
  colorSpace?: 'srgb' | 'display-p3'
}

/** Takes drawn pictures into the open file, as if their files had been chosen, and places them side by side. */
async function place({ page }: EditorHands, pictures: Drawn[]): Promise<ImportedImage[]> {
  const images = await page.evaluate(async (list) => {
    const files: File[] = []
    for (const { size, disc, ground, colorSpace = 'srgb' } of list) {
      const canvas = new OffscreenCanvas(size, size)
      const context = canvas.getContext('2d', { colorSpace })!
      if (ground) {
        context.fillStyle = ground
        context.fillRect(0, 0, size, size)
      }
      context.fillStyle = disc
      context.arc(size / 2, size / 2, size / 4, 0, 7)
      context.fill()
      files.push(new File([await canvas.convertToBlob()], `${files.length}.png`, { type: 'image/png' }))
    }
    const { images, failed } = await window.__quorixEditor!.images.import(files)
    if (failed.length > 0) throw new Error(JSON.stringify(failed))
    return images.map((image) => ({ ...image, thumbHash: null }))
  }, pictures)
  await page.evaluate(
    async (message) => {
      const { engine, images } = window.__quorixEditor!
      engine.paste(message, { inPlace: true })
      engine.command('ZOOM_TO_SELECTION')
      await new Promise((done) => setTimeout(done, 500))
      await images.settled()
    },
    imageRectangles(images, { x: 0, y: 0 }),
  )
  return images
}

test('a logo keeps clean edges and a wide-gamut photo its colours, on the canvas and in exports', async () => {
  const editor = await openEditor(app, 'Colours')
  await place(editor, [
    { size: 600, disc: '#fff' },
    // the file's values are others than the colour's own
    { size: 600, disc: '#f00', ground: '#f00', colorSpace: 'display-p3' },
  ])
  const screenshot = [...(await app.window.screenshot())]
  const box = await (await editor.page.frameElement()).boundingBox()
  const rows = await editor.page.evaluate(
    async ([png, left, top]) => {
      const editor = window.__quorixEditor!
      const { engine } = editor
      const shot = await createImageBitmap(new Blob([Uint8Array.from(png)]))
      const context = new OffscreenCanvas(shot.width, shot.height).getContext('2d')!
      context.drawImage(shot, 0, 0)
      const { x, y, zoom } = engine.getCamera()
      const pixels = (data: Uint8Array | Uint8ClampedArray) =>
        Array.from({ length: data.length / 4 }, (_, i) => [...data.subarray(i * 4, i * 4 + 4)])
      return editor.selectedNodes().map(({ guid, transform }) => {
        const result = engine.exportNodes([guid], {
          imageType: 'PNG',
          constraint: { type: 'CONTENT_SCALE', value: 0.31 },
        })
        if (result.status !== 'ok' || !('pixels' in result)) throw new Error(result.status)
        const { width, height, pixels: all } = result.pixels
        const row = (height >> 1) * width * 4
        const at = [
          left + x + (transform!.m02 + 120) * zoom,
          top + y + (transform!.m12 + 300) * zoom,
        ] as const
        return {
          exported: pixels(all.subarray(row, row + width * 4)),
          drawn: pixels(context.getImageData(...at, 360 * zoom, 1).data),
        }
      })
    },
    [screenshot, box!.x, box!.y] as const,
  )
  const [logo, photo] = rows
  const seen = logo!.exported.filter(([, , , alpha]) => alpha! > 0)
  expect(seen.length).toBeGreaterThan(80)
  expect(seen.filter(([r, g, b]) => r! + g! + b! < 750)).toEqual([])
  // on the light canvas a white disc has nothing darker than the canvas around it
  const canvas = logo!.drawn[0]![0]!
  expect(Math.min(...logo!.drawn.map(([r]) => r!))).toBeGreaterThanOrEqual(canvas - 1)
  for (const [r, g, b] of [photo!.exported[90]!, photo!.drawn[10]!]) {
    expect(r).toBeGreaterThan(250)
    expect(g! + b!).toBeLessThan(8)
  }
}, 60_000)

test('a picture seen from afar costs its small copy, and all of it once it is looked at', async () => {
  const editor = await openEditor(app, 'Photos')
  await place(editor, [
    { size: 2000, disc: '#fff', ground: '#284' },
    { size: 2000, disc: '#fff', ground: '#824' },
  ])
  await editor.page.evaluate(() => {
    window.__quorixEditor!.engine.setCamera({ x: 500, y: 300, zoom: 0.1 })
  })
  await editor.saved()
  // the place in the file is written down a moment later
  await new Promise((done) => setTimeout(done, 4500))
  await app.end('kill')

  app = await startApplication({ userData: app.userData })
  const { page } = await openEditor(app, 'Photos', editor.fileKey)
  const reads = () =>
    page.evaluate(async () => {
      const { images } = window.__quorixEditor!
      await new Promise((done) => setTimeout(done, 500))
      await images.settled()
      return images.requests
    })
  expect(await reads()).toBe(2)
  await page.evaluate(() => window.__quorixEditor!.engine.setCamera({ x: 100, y: 100, zoom: 1 }))
  expect(await reads()).toBe(3)
}, 60_000)
