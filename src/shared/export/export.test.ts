import { describe, expect, it, vi } from 'vitest'
import {
  addDpiIfMissing,
  convertColorProfile,
  isUprightColorJpeg,
  sizeOfHighDpiPng,
  sniffMime,
} from './images.ts'
import { sortByReadingOrder } from './reading-order.ts'
import { type ExportingEngine, exportWhenReady, renderEngineExport } from './render-export.ts'
import { nextExportSetting, parseExportSize, READY_TIMEOUT_MS, withExportFormat } from './settings.ts'

describe('export settings', () => {
  it.each([
    ['2x', { type: 'CONTENT_SCALE', value: 2 }],
    ['0.5', { type: 'CONTENT_SCALE', value: 0.5 }],
    ['512W', { type: 'CONTENT_WIDTH', value: 512 }],
    ['100*3h', { type: 'CONTENT_HEIGHT', value: 300 }],
    ['12 w h', { type: 'CONTENT_WIDTH', value: 12 }],
    ['', null],
    ['abc', null],
    ['(2', null],
  ])('reads %s', (text, constraint) => {
    expect(parseExportSize(text)).toEqual(constraint)
  })

  it('proposes the first unused scale and updates the suffix with the scale', () => {
    const one = nextExportSetting([])
    const two = nextExportSetting([one])
    expect(two).toMatchObject({ suffix: '@2x', constraint: { value: 2 } })
    expect(nextExportSetting([one, two, nextExportSetting([one, two])]).constraint?.value).toBe(1)
    expect(withExportFormat(two, 'SVG')).toMatchObject({ svgOutlineText: true, constraint: { value: 1 } })
    expect(withExportFormat(two, 'SVG')).not.toHaveProperty('suffix')
    expect(withExportFormat({ ...two, suffix: '-big' }, 'SVG').suffix).toBe('-big')
  })
})

it('writes vector files one after another, since the engine holds the images of only one', async () => {
  const calls: string[] = []
  const engine: ExportingEngine = {
    destroyed: false,
    colorProfile: 'SRGB',
    exportInfo: ([ref]) => {
      calls.push(`pictures for ${ref}`)
      return { images: [ref] }
    },
    exportImage() {},
    exportNodes: ([ref]) => {
      calls.push(`file ${ref}`)
      return { status: 'ok', format: 'SVG', bytes: new Uint8Array() }
    },
    exportPage: () => ({ status: 'error', code: 1, message: '' }),
    clearExportImages: () => calls.push('clear'),
  }
  const source = () => new Promise<null>((resolve) => setTimeout(() => resolve(null), 5))
  await Promise.all(['a', 'b'].map((ref) => renderEngineExport(engine, source, [ref], { imageType: 'SVG' })))
  expect(calls).toEqual(['pictures for a', 'file a', 'clear', 'pictures for b', 'file b', 'clear'])
})

it('waits for images as long as they keep arriving or are being decoded', async () => {
  vi.useFakeTimers()
  const lacks = async (arrivals: readonly number[], decodedFrom = Number.POSITIVE_INFINITY) => {
    const began = Date.now()
    const exportNodes: ExportingEngine['exportNodes'] = (_refs, _settings, { allowPending } = {}) => {
      const passed = Date.now() - began
      const coming = arrivals.filter((ms) => ms > passed).length
      if (coming > 0 && !allowPending)
        return { status: 'busy', coming, decoding: passed >= decodedFrom ? coming : 0 }
      return { status: 'ok', format: 'PDF', bytes: new Uint8Array([coming]) }
    }
    const drawn = exportWhenReady({ exportNodes } as ExportingEngine, ['a'], {})
    await vi.runAllTimersAsync()
    const answer = await drawn
    return 'bytes' in answer && answer.bytes[0]
  }
  const slow = READY_TIMEOUT_MS * 0.8
  expect(await lacks([slow, 2 * slow, 3 * slow])).toBe(0)
  expect(await lacks([slow, 4 * slow])).toBe(1)
  expect(await lacks([slow, 4 * slow], slow)).toBe(0)
  vi.useRealTimers()
})

describe('files', () => {
  it('adds the resolution to a PNG once, right after the header', () => {
    const chunk = (type: string, length: number) => [
      0,
      0,
      0,
      length,
      ...Buffer.from(type),
      ...new Array(length + 4).fill(0),
    ]
    const png = Uint8Array.from([137, 80, 78, 71, 13, 10, 26, 10, ...chunk('IHDR', 13), ...chunk('IDAT', 0)])
    png[19] = 101
    png[23] = 50
    const dense = addDpiIfMissing(png, 144)
    expect(new DataView(dense.buffer).getUint32(33 + 8)).toBe(5669)
    expect(Buffer.from(dense.subarray(37, 41)).toString()).toBe('pHYs')
    expect(addDpiIfMissing(dense, 72)).toBe(dense)
    expect([png, addDpiIfMissing(png, 72), dense].map(sizeOfHighDpiPng)).toEqual([
      null,
      null,
      { x: 50.5, y: 25 },
    ])
  })

  it('keeps grey when converting between colour profiles, and changes saturated colours', () => {
    const pixels = Uint8ClampedArray.from([128, 128, 128, 7, 255, 0, 0, 255])
    const p3 = convertColorProfile(pixels, 'SRGB', 'DISPLAY_P3')
    expect([...p3.slice(0, 4)]).toEqual([128, 128, 128, 7])
    expect(p3[4]).toBe(234)
    expect(Math.abs(convertColorProfile(p3, 'DISPLAY_P3', 'SRGB')[4] - 255)).toBeLessThan(2)
  })

  it('needs 12 bytes to recognise the format of an image', () => {
    const jpeg = Uint8Array.from([0xff, 0xd8, ...new Array(10).fill(0)])
    expect([sniffMime(jpeg), sniffMime(jpeg.slice(1)), sniffMime(jpeg.slice(0, 11))]).toEqual([
      'image/jpeg',
      null,
      null,
    ])
  })
})

it('sorts frames by rows, where frames that only touch are in different rows', () => {
  const at = (id: string, x: number, y: number) => ({ id, x, y, w: 100, h: 100 })
  const order = sortByReadingOrder([at('c', 0, 150), at('b', 200, 10), at('a', 0, 0), at('d', 500, 250)])
  expect(order.map((f) => f.id)).toEqual(['a', 'b', 'c', 'd'])
})

it('recognises JPEG files that a PDF can contain unchanged', () => {
  const jpeg = (channels: number, orientation: number) => {
    const exif = [...'Exif\0\0MM\0*'].map((c) => c.charCodeAt(0))
    const directory = [0, 0, 0, 8, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0]
    const frame = [0xff, 0xc0, 0, 11, 8, 0, 1, 0, 1, channels, 0, 0, 0]
    return Uint8Array.of(0xff, 0xd8, 0xff, 0xe1, 0, 30, ...exif, ...directory, ...frame)
  }
  expect([jpeg(3, 1), jpeg(1, 1), jpeg(4, 1), jpeg(3, 6)].map(isUprightColorJpeg)).toEqual([
    true,
    false,
    false,
    false,
  ])
})
