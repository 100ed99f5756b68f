import { afterEach, expect, test, vi } from 'vitest'
import { handImages } from './pipeline.ts'

afterEach(() => vi.unstubAllGlobals())

const WEBP = new TextEncoder().encode('RIFF0000WEBPVP8 ')
const PNG = Uint8Array.from([0x89, 0x50, 0x4e, 0x47, ...Array(12).fill(0)])

test.each([
  ['a PNG as it is', PNG, 255, null],
  ['others without clear parts as JPEG', WEBP, 255, 'image/jpeg'],
  ['others as PNG', WEBP, 100, 'image/png'],
])('an SVG gets %s', async (_, data, alpha, type) => {
  vi.stubGlobal('createImageBitmap', async () => ({ width: 1, height: 1, close() {} }))
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({ drawImage() {}, getImageData: () => ({ data: [0, 0, 0, alpha] }) })
      convertToBlob = async (options: { type: string }) => new Blob([options.type], options)
    },
  )
  const given: Uint8Array[] = []
  const engine = {
    exportInfo: () => ({ images: ['a'] }),
    exportImage: (_hash: string, image: { data: Uint8Array }) => given.push(image.data),
  }
  await handImages(engine as never, async () => data, ['1:1'], { imageType: 'SVG' })
  expect(given).toEqual([type === null ? data : new TextEncoder().encode(type)])
})
