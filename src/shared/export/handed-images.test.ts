import { afterEach, expect, test, vi } from 'vitest'
import { provideExportImages } from './render-export.ts'

afterEach(() => vi.unstubAllGlobals())

const WEBP = new TextEncoder().encode('RIFF0000WEBPVP8 ')
const PNG = Uint8Array.from([0x89, 0x50, 0x4e, 0x47, ...Array(12).fill(0)])

test.each([
  ['a PNG as it is', PNG, 255, null],
  ['others without clear parts as JPEG', WEBP, 255, 'image/jpeg'],
  ['others as PNG', WEBP, 100, 'image/png'],
  ['a photo in sRGB as it is', jpegIn('sRGB'), 255, null],
  ['a photo in other colours in those of the document', jpegIn('Adobe RGB (1998)'), 255, 'image/jpeg'],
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
    colorProfile: 'SRGB',
    exportInfo: () => ({ images: ['a'] }),
    exportImage: (_hash: string, image: { data: Uint8Array }) => given.push(image.data),
  }
  await provideExportImages(engine as never, async () => data, ['1:1'], { imageType: 'SVG' })
  expect(given).toEqual([type === null ? data : new TextEncoder().encode(type)])
})

/** Returns an upright JPEG with three channels and a colour profile called `name`. */
function jpegIn(name: string): Uint8Array {
  const icc = Buffer.alloc(170)
  icc.write('acsp', 36)
  icc.writeUInt32BE(1, 128)
  icc.write('desc', 132)
  icc.writeUInt32BE(144, 136)
  icc.writeUInt32BE(26, 140)
  icc.write('desc', 144)
  icc.writeUInt32BE(name.length, 152)
  icc.write(name, 156)
  const profile = [...Buffer.from('ICC_PROFILE\0'), 1, 1, ...icc]
  const frame = [0xff, 0xc0, 0, 11, 8, 0, 1, 0, 1, 3, 0, 0, 0, 0xff, 0xd9]
  return Uint8Array.of(0xff, 0xd8, 0xff, 0xe2, 0, profile.length + 2, ...profile, ...frame)
}

test.each([
  ['as it is where its colours are', 'sRGB', 'SRGB', null],
  ['in the colours of', 'Display P3', 'SRGB', 'srgb'],
  ['in the wide colours of', 'sRGB', 'DISPLAY_P3', 'display-p3'],
])('a PDF gets a photo %s the document’s', async (_, name, colorProfile, drawnIn) => {
  const spaces: unknown[] = []
  const decode = vi.fn(async () => ({ width: 1, height: 1, close() {} }))
  vi.stubGlobal('createImageBitmap', decode)
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext(_kind: string, { colorSpace }: { colorSpace: string }) {
        spaces.push(colorSpace)
        return { drawImage() {}, fillRect() {}, getImageData: () => ({ data: [0, 0, 0, 255] }) }
      }
      convertToBlob = async () => new Blob(['drawn'])
    },
  )
  const given: Uint8Array[] = []
  const engine = {
    colorProfile,
    exportInfo: () => ({ images: ['a'] }),
    exportImage: (_hash: string, image: { data: Uint8Array }) => given.push(image.data),
  }
  const data = jpegIn(name)
  await provideExportImages(engine as never, async () => data, ['1:1'], { imageType: 'PDF' })
  expect(given).toEqual([drawnIn === null ? data : new TextEncoder().encode('drawn')])
  expect(spaces).toEqual(drawnIn ? [drawnIn] : [])
  // a file that is used unchanged isn't decoded, which would take long for a large one
  expect(decode).toHaveBeenCalledTimes(drawnIn ? 1 : 0)
})

test.each([
  ['all small images', 200, 6],
  ['one large image', 5000, 1],
])('converts %s at once', async (_, side, expected) => {
  let running = 0
  let most = 0
  vi.stubGlobal('createImageBitmap', async () => {
    most = Math.max(most, ++running)
    await new Promise((done) => setTimeout(done, 5))
    running--
    return { width: side, height: side, close() {} }
  })
  const png = Buffer.alloc(33)
  png.write('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1')
  png.writeUInt32BE(side, 16)
  png.writeUInt32BE(side, 20)
  const given: string[] = []
  const engine = {
    colorProfile: 'SRGB',
    exportInfo: () => ({ images: ['a', 'b', 'c', 'd', 'e', 'f'] }),
    exportImage: (hash: string) => given.push(hash),
  }
  await provideExportImages(engine as never, async () => png, ['1:1'], { imageType: 'SVG' })
  expect([most, given.sort().join('')]).toEqual([expected, 'abcdef'])
})
