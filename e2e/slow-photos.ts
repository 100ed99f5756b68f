/** Puts many large photos into an open editor. Their image data is loaded only when the test allows it. */
import type { Frame, Page } from 'playwright-core'
import { createImageRowMessage } from '../src/renderer/editor/controller/place-layers.ts'
import type { ImportedImage } from '../src/renderer/editor/images/import-media.ts'

/** Controls the loading of photos in the page, and records which images were requested. */
export interface SlowSource {
  /**
   * The hashes of the images that were read from the store, in order. In contrast, `requests` contains the images that
   * the engine requested.
   */
  reads: string[]
  requests: { hash: string; maxDevicePx?: number }[]
  /** Lets the images with these hashes load, also if they are requested later. */
  deliver(hashes: string[]): void
  /** Returns a row of pixels of the canvas, starting at a point of the page, as [red, green, blue]. */
  row(x: number, y: number, width: number): number[][]
}

declare global {
  interface Window {
    slowSource: SlowSource
  }
}

export const PHOTO = { width: 400, height: 300, step: 420, columns: 20 }

/**
 * Stores test photos of 12 megapixels. Each has three bands: a solid colour that is visible even in the blurred
 * placeholder, bars that need the small copy, and hairlines that only the full image shows. There are four different
 * photos, one with a wide colour gamut and one with transparency.
 */
async function storeTestPhotos(page: Page | Frame, count: number): Promise<ImportedImage[]> {
  const photos = await page.evaluate(async (count) => {
    const { images } = window.__quorixEditor!
    const files: File[] = []
    for (const [i, color] of ['#c22', '#2a2', '#22c', '#c2c'].slice(0, count).entries()) {
      const canvas = new OffscreenCanvas(4000, 3000)
      const context = canvas.getContext('2d', { colorSpace: i === 1 ? 'display-p3' : 'srgb' })!
      context.fillStyle = '#fff'
      context.fillRect(0, 1000, 4000, i === 3 ? 1900 : 2000)
      context.fillStyle = color
      context.fillRect(0, 0, 4000, 1000)
      context.fillStyle = '#000'
      for (let x = 0; x < 4000; x += 250) context.fillRect(x, 1000, 125, 1000)
      for (let x = 0; x < 4000; x += 4) context.fillRect(x, 2000, 2, 900)
      const blob = await canvas.convertToBlob({ type: i % 2 ? 'image/png' : 'image/jpeg' })
      files.push(new File([blob], `Photo ${i}`, { type: blob.type }))
    }
    const kinds = (await images.importFiles(files)).images
    const store = images.store!
    // To get many different images from a few photos, append a byte to their files. This changes an image's hash, but
    // not how it looks
    const twin = async (hash: string, i: number) => {
      const bytes = (await store.get(hash))!
      const longer = new Uint8Array(bytes.length + 1).fill(i)
      longer.set(bytes)
      return store.put(longer, 'application/octet-stream')
    }
    return Promise.all(
      Array.from({ length: count }, async (_, i) => {
        const kind = kinds[i % kinds.length]!
        const thumbnail = { ...kind.thumbnail!, hash: await twin(kind.thumbnail!.hash, i) }
        return { ...kind, hash: await twin(kind.hash, i), thumbnail, thumbHash: [...kind.thumbHash!] }
      }),
    )
  }, count)
  return photos.map((photo) => ({ ...photo, thumbHash: Uint8Array.from(photo.thumbHash) }))
}

/**
 * Stores the photos and blocks their loading. Returns a message that creates layers with the photos, in rows from the
 * page's origin.
 */
export async function createSlowPhotos(page: Page | Frame, count: number) {
  const photos = await storeTestPhotos(page, count)
  const message = createImageRowMessage(photos, { x: 0, y: 0 })
  for (const [i, node] of message.nodeChanges.entries()) {
    const [m02, m12] = [(i % PHOTO.columns) * PHOTO.step, Math.floor(i / PHOTO.columns) * PHOTO.step]
    node.size = { x: PHOTO.width, y: PHOTO.height }
    node.transform = { m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 }
  }
  await page.evaluate(() => {
    const { engine, images } = window.__quorixEditor!
    const store = images.store!
    const get = store.get.bind(store)
    const gates = new Map<string, { opened: Promise<void>; open(): void }>()
    const gate = (hash: string) => {
      let open = () => {}
      if (!gates.has(hash)) gates.set(hash, { opened: new Promise((done) => (open = done)), open })
      return gates.get(hash)!
    }
    window.slowSource = {
      reads: [],
      requests: [],
      deliver: (hashes) => hashes.forEach((hash) => void gate(hash).open()),
      row(x, y, width) {
        const camera = engine.getCamera()
        const length = Math.round(width * camera.zoom)
        const [left, top] = [x * camera.zoom + camera.x, y * camera.zoom + camera.y].map(Math.round)
        const context = new OffscreenCanvas(length, 1).getContext('2d', { willReadFrequently: true })!
        context.drawImage(engine.canvas!, -left!, -top!)
        const { data } = context.getImageData(0, 0, length, 1)
        return Array.from({ length }, (_, i) => [...data.subarray(i * 4, i * 4 + 3)])
      },
    }
    store.get = (hash) => {
      window.slowSource.reads.push(hash)
      return gate(hash).opened.then(() => get(hash))
    }
    engine.on('REQUEST_IMAGE', (request) => void window.slowSource.requests.push(request))
  })
  return { photos, message }
}
