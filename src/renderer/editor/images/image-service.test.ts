/*
 * Runs the image service with a fake engine and a stubbed decoder, to check the decoding order and
 * how many images reach the engine per frame. The helper requests all files at once, but uploads
 * wait until a test calls `releaseUploads`. A file's hash is its index in hexadecimal, which the
 * fake store parses back.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { type Engine, OK } from '../../../../engine/index.ts'
import { ImageService } from './image-service.ts'

afterEach(() => vi.unstubAllGlobals())

const hashOf = (n: number) => n.toString(16).padStart(40, '0')

/**
 * Creates an image service whose engine requests all files. `added` collects the hashes of the images that the engine
 * receives.
 */
function serviceOf(files: readonly Uint8Array[], decode: (file: Blob) => Promise<object>) {
  vi.stubGlobal('cancelAnimationFrame', () => {})
  vi.stubGlobal('createImageBitmap', decode)
  let request = (_: { hash: string }) => {}
  const added: string[] = []
  const engine = {
    on: (_: string, listener: typeof request) => {
      request = listener
      return () => {}
    },
    // Without the P3 flag, the service calls `createImageBitmap` directly, so the stub sees each
    // decoded file.
    imageColorFlags: () => 0,
    imageDecoding() {},
    addImage: (hash: string) => {
      added.push(hash)
      return OK
    },
  }
  const store = { get: async (name: string) => files[Number.parseInt(name, 16)] }
  const images = new ImageService(engine as unknown as Engine, store as never)
  images.attach()
  for (const n of files.keys()) request({ hash: hashOf(n) })
  return { images, added }
}

it('decodes the images of an export before others that are waiting', async () => {
  const decoded: number[] = []
  vi.stubGlobal('document', { visibilityState: 'hidden' })
  // File n has n + 1 bytes, so the blob size identifies it: 11 is file 10.
  const files = Array.from({ length: 12 }, (_, n) => new Uint8Array(n + 1))
  const { images } = serviceOf(files, async (file) => {
    decoded.push(file.size)
    return { width: 4000, height: 3000, close() {} }
  })
  // An unreadable size counts as 1,000,000 pixels, so four files fill the decoding limit of
  // 4,000,000. They start before file 10 is queued, which therefore comes fifth.
  images.hurry([hashOf(10)])
  images.releaseUploads()
  await images.whenSettled()
  expect(decoded).toEqual([1, 2, 3, 4, 11, 5, 6, 7, 8, 9, 10, 12])
})

// A frame takes 2,000,000 counted pixels: 50 images of 40,000, or 2 large ones, which are capped
// at 1,000,000 each.
it.each([
  [200, [50, 50, 20]],
  [4000, [2, 2, 2]],
])('passes images of %i × %i px to the engine, fewer per frame if they are large', async (side, expected) => {
  let frame = () => {}
  vi.stubGlobal('document', { visibilityState: 'visible' })
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => {
    frame = run
    return 1
  })
  const png = new Uint8Array(24)
  png.set([137, 80, 78, 71, 13, 10, 26, 10])
  for (const at of [16, 20]) new DataView(png.buffer).setUint32(at, side)
  const files = Array.from({ length: expected.reduce((sum, n) => sum + n) }, () => png)
  const { images, added } = serviceOf(files, async () => ({ width: side, height: side, close() {} }))
  images.releaseUploads()
  const perFrame: number[] = []
  for (const _ of expected) {
    // Lets pending promises finish, so that decoded images are queued and `frame` holds the next
    // callback.
    await new Promise((done) => setImmediate(done))
    const before = added.length
    frame()
    perFrame.push(added.length - before)
  }
  await images.whenSettled()
  expect(perFrame).toEqual(expected)
})
