/*
 * Runs `ImageService` with a stubbed engine, store and page, and checks the order in which twelve
 * requested pictures are decoded once picture 11 is hurried.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { type Engine, OK } from '../../../../engine/index.ts'
import { ImageService } from './service.ts'

afterEach(() => vi.unstubAllGlobals())

it('decodes what an export waits for before the other photos of a file that was just opened', async () => {
  const decoded: number[] = []
  vi.stubGlobal('document', { visibilityState: 'hidden' })
  vi.stubGlobal('cancelAnimationFrame', () => {})
  vi.stubGlobal('createImageBitmap', async (file: Blob) => {
    decoded.push(file.size)
    return { close() {} }
  })
  let ask = (_: { hash: string }) => {}
  const engine = {
    on: (_: string, heard: typeof ask) => {
      ask = heard
      return () => {}
    },
    imageColorFlags: () => 0,
    imageDecoding() {},
    addImage: () => OK,
  }
  const hash = (n: number) => n.toString(16).padStart(40, '0')
  // The store returns as many bytes as the number in the hash, so the blob size recorded in
  // `decoded` tells which picture it was.
  const store = { get: async (name: string) => new Uint8Array(Number.parseInt(name, 16)) }
  const images = new ImageService(engine as unknown as Engine, store as never)
  images.attach()
  for (let n = 1; n <= 12; n++) ask({ hash: hash(n) })
  images.hurry([hash(11)])
  images.releaseUploads()
  await images.settled()
  // Each picture counts as `LARGE` pixels, so 1 to 4 fill `MOST_DECODING`; 11 takes the first turn
  // that frees up, and the rest keep their order.
  expect(decoded).toEqual([1, 2, 3, 4, 11, 5, 6, 7, 8, 9, 10, 12])
})
