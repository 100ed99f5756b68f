import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CanvasKit } from 'canvaskit-wasm'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { EngineInstance } from '../engine/instance.ts'
import { engineOf, solid, startLookInNode } from '../engine/look/fixture.ts'
import { lookSheet } from '../engine/look/sheet.ts'
import { pngOf } from '../engine/out/images.ts'
import { hooks } from '../engine/parts.ts'
import { findBrowser } from '../scripts/setup.mjs'

// One sheet with every shape, stroke, paint, effect and mask must look the same in all formats. All are drawn at
// twice the size, as pictures inside vector files are, and compared in blocks of 8 × 8 pixels, so that edges
// smoothed another way don't count.

let kit: CanvasKit
let browser: Browser
let engine: EngineInstance
const sheet = lookSheet()
const folder = mkdtempSync(join(tmpdir(), 'formats-'))
const FRAME = '1:5'

beforeAll(async () => {
  kit = await startLookInNode()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  const { width: w, height: h, layers: children } = sheet
  const frame = {
    guid: { sessionID: 1, localID: 5 },
    type: 'FRAME' as const,
    w,
    h,
    fillPaints: [solid(1, 1, 1)],
    children,
  }
  engine = engineOf(kit, [frame], sheet.blobs)
})
afterAll(async () => {
  await browser?.close()
  rmSync(folder, { recursive: true })
})

function exported(imageType: 'PNG' | 'SVG' | 'PDF'): Uint8Array {
  const constraint = { type: 'CONTENT_SCALE', value: imageType === 'PNG' ? 2 : 1 }
  const answer = hooks.calls.exportNodes?.(engine, [FRAME], { imageType, constraint })
  if (answer?.status !== 'ok') throw new Error(`${imageType}: ${JSON.stringify(answer)}`)
  return 'pixels' in answer ? pngOf(answer.pixels) : answer.bytes
}

function blocks(png: Uint8Array): { values: Float32Array; across: number } {
  const image = kit.MakeImageFromEncoded(png)
  if (!image) throw new Error('No picture')
  const [width, height] = [image.width(), image.height()]
  expect([width, height]).toEqual([sheet.width * 2, sheet.height * 2])
  const pixels = image.readPixels(0, 0, {
    width,
    height,
    alphaType: kit.AlphaType.Unpremul,
    colorType: kit.ColorType.RGBA_8888,
    colorSpace: kit.ColorSpace.SRGB,
  }) as Uint8Array
  image.delete()
  const across = width >> 3
  const values = new Float32Array(across * (height >> 3) * 3)
  for (let y = 0; y < (height >> 3) << 3; y++) {
    for (let x = 0; x < across << 3; x++) {
      for (let c = 0; c < 3; c++)
        values[((y >> 3) * across + (x >> 3)) * 3 + c] += pixels[(y * width + x) * 4 + c] / 64
    }
  }
  return { values, across }
}

/** Blocks that differ clearly, counted by the sheet's cells (column,row). */
function differences(a: Uint8Array, b: Uint8Array): Record<string, number> {
  const [p, q] = [blocks(a), blocks(b)]
  const cells: Record<string, number> = {}
  for (let i = 0; i < p.values.length; i += 3) {
    if ([0, 1, 2].every((c) => Math.abs(p.values[i + c] - q.values[i + c]) < 32)) continue
    const [x, y] = [((i / 3) % p.across) * 4, Math.floor(i / 3 / p.across) * 4]
    const cell = `${Math.floor((x - 10) / 120)},${Math.floor((y - 10) / 120)}`
    cells[cell] = (cells[cell] ?? 0) + 1
  }
  return Object.fromEntries(Object.entries(cells).filter(([, count]) => count > 6))
}

it('makes the same picture twice, byte for byte', () => {
  expect(Buffer.from(exported('PNG')).equals(Buffer.from(exported('PNG')))).toBe(true)
})

it('looks the same as SVG in a browser', async () => {
  const page = await browser.newPage({
    viewport: { width: sheet.width, height: sheet.height },
    deviceScaleFactor: 2,
  })
  const svg = new TextDecoder().decode(exported('SVG'))
  await page.setContent(`<body style="margin:0">${svg.replace('<svg', '<svg style="display:block"')}`)
  const shot = await page.screenshot()
  await page.close()
  expect(differences(exported('PNG'), shot)).toEqual({})
})

function hasPoppler(): boolean {
  try {
    execFileSync('pdftoppm', ['-v'], { stdio: 'ignore' })
    return true
  } catch {
    return false
  }
}

it.runIf(hasPoppler())('looks the same as PDF, and its texts can be found', () => {
  const file = join(folder, 'sheet.pdf')
  writeFileSync(file, exported('PDF'))
  execFileSync('pdftoppm', ['-r', '144', '-png', '-singlefile', file, join(folder, 'sheet')])
  expect(differences(exported('PNG'), readFileSync(join(folder, 'sheet.png')))).toEqual({})
  const text = execFileSync('pdftotext', [file, '-'], { encoding: 'utf8' })
  expect(text.replace(/\s+/g, ' ')).toContain('Hello world Ångström Ag')
})
