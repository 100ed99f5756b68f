import type { Frame, Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { createImageRowMessage } from '../src/renderer/editor/controller/place-layers.ts'
import type { ImportedImage } from '../src/renderer/editor/images/import-media.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

import { createSlowPhotos, PHOTO } from './slow-photos.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let app: Application
afterEach(() => app?.stop())

/** A square test image with a disc of another colour in its centre. */
interface Drawn {
  size: number
  disc: string
  ground?: string
  colorSpace?: 'srgb' | 'display-p3'
}

/** Imports generated images into the open file as if a user had chosen their files, and places them side by side. */
async function place({ page }: EditorControls, pictures: Drawn[]): Promise<ImportedImage[]> {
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
    const { images, failed } = await window.__quorixEditor!.images.importFiles(files)
    if (failed.length > 0) throw new Error(JSON.stringify(failed))
    return images.map((image) => ({ ...image, thumbHash: null }))
  }, pictures)
  await page.evaluate(
    async (message) => {
      const { engine, images } = window.__quorixEditor!
      engine.paste(message, { inPlace: true })
      engine.command('ZOOM_TO_SELECTION')
      await new Promise((done) => setTimeout(done, 500))
      engine.frameNow()
      await images.whenSettled()
      do engine.frameNow()
      while (engine.stats().unfinished)
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    },
    createImageRowMessage(images, { x: 0, y: 0 }),
  )
  return images
}

test('a logo has clean edges and a wide-gamut photo keeps its colours, on the canvas and in exports', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Colours')
  await place(editor, [
    { size: 600, disc: '#fff' },
    // in a Display P3 file the same colour has other values than in sRGB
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
  // at the edges of the white disc, no pixel may be darker than the light canvas around it
  const canvas = logo!.drawn[0]![0]!
  expect(Math.min(...logo!.drawn.map(([r]) => r!))).toBeGreaterThanOrEqual(canvas - 1)
  for (const [r, g, b] of [photo!.exported[90]!, photo!.drawn[10]!]) {
    expect(r).toBeGreaterThan(250)
    expect(g! + b!).toBeLessThan(8)
  }
})

test('a wide-gamut photo that is scaled down keeps its colours', async () => {
  const page = await openSampleInEditor(web, 'empty')
  const [width, red] = await page.evaluate(async () => {
    const wide = { colorSpace: 'display-p3' } as const
    const canvas = new OffscreenCanvas(9000, 60)
    const context = canvas.getContext('2d', wide)!
    context.fillStyle = 'color(display-p3 1 0 0)'
    context.fillRect(0, 0, 9000, 60)
    const { images } = window.__quorixEditor!
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 1 })
    const [image] = (await images.importFiles([new File([blob], 'Wall.jpg', { type: blob.type })])).images
    const stored = await createImageBitmap(new Blob([(await images.store!.get(image!.hash))!.slice()]))
    context.drawImage(stored, 0, 0)
    return [stored.width, [...context.getImageData(9, 9, 1, 1, wide).data]] as const
  })
  expect(width).toBeLessThan(9000)
  expect(red[0]).toBeGreaterThan(250)
  expect(red[1]! + red[2]!).toBeLessThan(8)
})

test('a zoomed-out image loads only its small copy, and the full image when zooming in', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Photos')
  await place(editor, [
    { size: 2000, disc: '#fff', ground: '#284' },
    { size: 2000, disc: '#fff', ground: '#824' },
  ])
  await editor.page.evaluate(() => {
    window.__quorixEditor!.engine.setCamera({ x: 500, y: 300, zoom: 0.1 })
  })
  await editor.kept()
  await app.end('kill')

  app = await startApplication({ userData: app.userData })
  const { page } = await openEditor(app, 'Photos', editor.fileKey)
  const reads = () =>
    page.evaluate(async () => {
      const { images } = window.__quorixEditor!
      await new Promise((done) => setTimeout(done, 500))
      await images.whenSettled()
      return images.storeReads
    })
  // A busy page may read an image twice, so the test compares the memory and the engine's requests instead of the reads
  await waitUntil('both pictures', async () => (await reads()) >= 2)
  const held = await page.evaluate(() => window.__quorixEditor!.engine.stats().imageBytes)
  expect(held).toBeLessThan(2000 * 2000 * 4)
  const before = await reads()
  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const asked = ((window as unknown as { asked: number[] }).asked = [] as number[])
    engine.on('REQUEST_IMAGE', ({ maxDevicePx = 0 }) => void asked.push(maxDevicePx))
    engine.setCamera({ x: 100, y: 100, zoom: 1 })
  })
  expect(await reads()).toBeGreaterThan(before)
  expect(await page.evaluate(() => (window as unknown as { asked: number[] }).asked)).toEqual([2000])
})

/**
 * The application draws without the graphics card if the card is only emulated. The web build can be forced to use it.
 */
const EDITORS: [string, () => Promise<Page | Frame>][] = [
  ['in the application', async () => (await openEditor((app = await startApplication()), 'Photos')).page],
  ['on the graphics card', () => openSampleInEditor(web, 'empty&gfx=webgl2')],
]

const contrast = (row: number[][]) =>
  Math.max(...row.map(([, g]) => g!)) - Math.min(...row.map(([, g]) => g!))

test.each(EDITORS)(
  '200 slowly loading photos appear blurred, as small copies and in full %s, and an export waits for them',
  async (_, open) => {
    const page = await open()
    const { photos, message } = await createSlowPhotos(page, 200)
    const smalls = photos.map(({ thumbnail }) => thumbnail!.hash)
    const fulls = photos.map(({ hash }) => hash)
    const deliver = (hashes: string[]) => page.evaluate((list) => window.slowSource.deliver(list), hashes)
    const asked = () => page.evaluate(() => ({ ...window.slowSource, deliver: null, row: null }))
    const places = photos.map((_, i) =>
      [i % PHOTO.columns, Math.floor(i / PHOTO.columns)].map((n) => n * PHOTO.step),
    )
    /** Returns a row of pixels through one of the three bands of some photos. */
    const rows = (band: number, width: number, of = places) =>
      page.evaluate(
        ([band, width, of]) => {
          window.__quorixEditor!.engine.frameNow()
          return of.map(([x, y]) => window.slowSource.row(x! + 100, y! + 50 + band * 100, width))
        },
        [band, width, of] as const,
      )
    /**
     * Exports the first photo at its full size and returns a row of its hairlines, or null while the export is waiting
     * for the image.
     */
    const exported = () =>
      page.evaluate(() => {
        const { engine } = window.__quorixEditor!
        const [first] = engine
          .readNodes([engine.getSelection().pageId], { subtree: true })
          .filter((n) => n.fillPaints?.[0]?.image)
        const result = engine.exportNodes([first!.guid], { constraint: { type: 'CONTENT_SCALE', value: 10 } })
        if (!('pixels' in result)) return null
        const at = (2500 * 4000 + 1000) * 4
        return Array.from({ length: 16 }, (_, i) => [
          ...result.pixels.pixels.subarray(at + i * 4, at + i * 4 + 3),
        ])
      })

    const first = await page.evaluate(
      ([message, places]) => {
        const { engine } = window.__quorixEditor!
        // remove the panels' insets, because photos under the panels wouldn't be painted
        engine.setViewportInsets(0, 0, 0, 0)
        engine.paste(message, { inPlace: true })
        engine.setSelection([])
        engine.setCamera({ x: 20, y: 60, zoom: 0.14 })
        do engine.frameNow()
        while (engine.stats().unfinished)
        return places.map(([x, y]) => window.slowSource.row(x! + 200, y! + 30, 10)[0]!)
      },
      [message, places] as const,
    )
    // the page is grey, so any colour comes from a blurred placeholder
    expect(first.filter((pixel) => Math.max(...pixel) - Math.min(...pixel) < 40)).toEqual([])
    expect(Math.max(...(await rows(1, 100)).map(contrast))).toBeLessThan(100)
    expect(await exported()).toBeNull()

    await deliver(smalls)
    await waitUntil('the small copies', async () => (await rows(1, 100)).every((row) => contrast(row) > 150))
    expect(await exported()).toBeNull()
    expect((await asked()).reads.sort()).toEqual([...smalls, fulls[0]].sort())

    await deliver(fulls)
    expect(contrast(await waitUntil('the export', exported))).toBeGreaterThan(200)

    // View more photos than fit into memory, one after another. The pixel grid is off because it would weaken their
    // hairlines
    await page.evaluate(() => window.__quorixEditor!.engine.setViewOptions({ pixelGrid: false }))
    const visited = 14
    for (const place of places.slice(1, visited)) {
      const camera = { x: 400 - (place[0]! + 100) * 10, y: 400 - 2500, zoom: 10 }
      await page.evaluate((camera) => window.__quorixEditor!.engine.setCamera(camera), camera)
      await waitUntil('a sharp photo', async () => contrast((await rows(2, 2, [place]))[0]!) > 200)
    }
    const { reads, requests } = await asked()
    expect(reads.sort()).toEqual([...smalls, ...fulls.slice(0, visited)].sort())
    const sizes = (hash: string) => requests.filter((r) => r.hash === hash).map((r) => r.maxDevicePx! > 512)
    expect(fulls.map(sizes)).toEqual(fulls.map((_, i) => (i < visited ? [false, true] : [false])))
    const memory = await page.evaluate(() => window.__quorixEditor!.engine.stats().imageBytes)
    expect(memory).toBeLessThan(600 * 2 ** 20)

    // a photo that was removed from memory is loaded again
    await page.evaluate(() => window.__quorixEditor!.engine.setCamera({ x: -4800, y: -2100, zoom: 10 }))
    await waitUntil('the photo again', async () => contrast((await rows(2, 2, [places[1]!]))[0]!) > 200)
  },
)

test.each(['auto', 'webgl2'])(
  'a playing video shows its frames in one layer, then its poster again (%s)',
  async (gfx) => {
    const page = await openSampleInEditor(web, `empty&gfx=${gfx}`)
    const { photos, message } = await createSlowPhotos(page, 2)
    for (const node of message.nodeChanges)
      node.fillPaints = [{ ...message.nodeChanges[0]!.fillPaints![0]!, type: 'VIDEO' }]
    const seen = await page.evaluate(
      async ([message, poster]) => {
        const { engine, images } = window.__quorixEditor!
        engine.paste(message, { inPlace: true })
        const [id] = engine.getSelection().refs
        engine.setCamera({ x: 100, y: 100, zoom: 1 })
        const colors = () => {
          engine.frameNow()
          return [200, 620].map((x) =>
            window.slowSource
              .row(x, 50, 1)[0]!
              .map((v) => Math.round(v / 255))
              .join(''),
          )
        }
        colors()
        window.slowSource.deliver(poster)
        await images.whenSettled()
        const element = Object.assign(document.createElement('canvas'), { width: 64, height: 48 })
        const context = element.getContext('2d')!
        const seen = [colors()]
        for (const color of ['#0f0', '#00f']) {
          context.fillStyle = color
          context.fillRect(0, 0, 64, 48)
          engine.presentMediaFrame(id!, { element, time: 0, duration: 1, ended: false, seekSerial: 0 })
          seen.push(colors())
        }
        engine.forgetVideo(element)
        return [...seen, colors()]
      },
      [message, photos.flatMap(({ hash, thumbnail }) => [hash, thumbnail!.hash])] as const,
    )
    expect(seen).toEqual([
      ['100', '100'],
      ['010', '100'],
      ['001', '100'],
      ['100', '100'],
    ])
    await page.context().close()
  },
)
