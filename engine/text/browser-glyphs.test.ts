/*
 * Lays out two Chinese characters without a font for them, so that their outlines are traced from
 * the pixels of a simulated canvas, and measures the result. Then a font with both characters is
 * bound, and the outline has to change.
 */
import { expect, test, vi } from 'vitest'
import { createFontWithCharacters } from './fixture.ts'
import { createSimulatedDevice } from './simulated-device.ts'

/**
 * Simulates a browser canvas whose fonts draw every character as a ring, 32 pixels wide, on the baseline, with a hole
 * of 16 pixels.
 */
class Sheet {
  readonly #ink = new Set<string>()
  constructor(readonly width: number) {}
  getContext() {
    const ink = this.#ink
    return {
      measureText: () => ({ width: 32 }),
      // Column 7 is 8.5 from the centre and gets ink, column 8 is 7.5 from it and stays empty, so
      // the hole spans 8 to 23.
      clearRect: () => ink.clear(),
      fillText(_: string, left: number, baseline: number) {
        for (let x = 0; x < 32; x++)
          for (let y = 0; y < 32; y++)
            if (Math.max(Math.abs(x - 15.5), Math.abs(y - 15.5)) > 8)
              ink.add(`${Math.round(left) + x} ${Math.round(baseline) - 32 + y}`)
      },
      getImageData(_x: number, _y: number, width: number, height: number) {
        const data = new Uint8ClampedArray(width * height * 4)
        for (const pixel of ink) {
          const [x, y] = pixel.split(' ').map(Number)
          data[(y * width + x) * 4 + 3] = 255
        }
        return { data }
      },
    }
  }
}

test('characters that no font has are drawn by the browser until a font is loaded', async () => {
  // Has to happen before glyphs are first needed, because the canvas context is looked up once and
  // even a null result is kept.
  vi.stubGlobal('OffscreenCanvas', Sheet)
  const { start, look, fonts } = await createSimulatedDevice()
  const { documentOf, layer } = await import('../fixture.ts')
  const engine = start(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'TEXT',
        fontSize: 64,
        textAutoResize: 'WIDTH_AND_HEIGHT',
        textData: { characters: '中文' },
      }),
    ),
  )
  const { glyphs } = look(engine, '1:1')
  // Han characters count as one em without being measured, so the second starts at 64, not at the
  // 32 that measureText reports.
  expect(glyphs.map(({ at }) => at[0])).toEqual([0, 64])
  const points = glyphs[1].outline.split(',').map(Number)
  const [xs, ys] = [0, 1].map((part) => points.filter((_, i) => i % 2 === part))
  const ends = [xs, ys].map((all) => [Math.min(...all), Math.max(...all)].map((at) => Math.round(at * 64)))
  // Joining also writes a rounded negative zero as 0.
  expect(ends.join()).toBe('0,32,-32,0')
  fonts.bind('Noto Sans SC', 'Regular', fonts.add(await createFontWithCharacters('中文')))
  expect(look(engine, '1:1').glyphs[1].outline).not.toBe(glyphs[1].outline)
})
