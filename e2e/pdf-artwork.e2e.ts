import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startPaintingInNode } from '../engine/look/fixture.ts'
import { needs } from '../scripts/needs.ts'
import { findBrowser, missingTools } from '../scripts/setup.mjs'
import { convertPdfOrThrow, createTestPagePdf, streamOf } from '../src/main/clipboard/pdf/testing.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { greatestDifference } from './image-difference.ts'
import { captureSvg, saveAndDecodePng } from './shots.ts'
import { SVG_SAMPLES } from './svg-samples.ts'
import { startXvfb } from './virtual-display.ts'

const SIZE = { width: 200, height: 200 }
const SQUARE = '/MediaBox [0 0 200 200]'

/** PDF pages with features that browsers don't use when they print. */
const HAND_MADE = {
  'four inks, turned': createTestPagePdf(
    '1 0 0 0 k 10 10 80 50 re f 0 1 1 0 k 100 10 80 50 re f .2 .4 0 .3 k 10 80 80 50 re f 0 0 0 1 K 9 w 110 90 60 80 re S',
    { page: `${SQUARE} /Rotate 90` },
  ),
  'content within content': createTestPagePdf(
    'q .5 0 0 .5 20 20 cm /F Do Q 1 0 0 rg q 1 0 0 1 90 90 cm /F Do Q',
    { page: SQUARE, resources: '/XObject << /F 5 0 R >>' },
    streamOf('0 0 100 100 re f 0 .5 1 rg 50 50 60 20 re f', '/Subtype /Form /BBox [0 0 90 90]'),
  ),
}

describe('a PDF page looks the same as in another program', () => {
  let browser: Browser
  beforeAll(async () => {
    await startPaintingInNode()
    browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  })
  afterAll(() => browser?.close())
  beforeEach(() => needs('pdftoppm'))

  async function compare(name: string, pdf: Uint8Array) {
    const args = ['-png', '-singlefile', '-scale-to-x', '200', '-scale-to-y', '200', '-']
    const theirs = saveAndDecodePng(`${name} theirs`, execFileSync('pdftoppm', args, { input: pdf }))
    const ours = saveAndDecodePng(`${name} ours`, await captureSvg(browser, convertPdfOrThrow(pdf).svg, SIZE))
    // the other program draws the edges of gradients without antialiasing
    expect(greatestDifference(ours, theirs)).toBeLessThan(0.3)
  }

  it.each(Object.entries(SVG_SAMPLES))('printed: %s', async (name, svg) => {
    const page = await browser.newPage()
    const address = `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`
    await page.setContent(`<body style="margin:0"><img style="display:block" src="${address}">`)
    const pdf = await page.pdf({ width: '200px', height: '200px', printBackground: true, pageRanges: '1' })
    await page.close()
    await compare(name, pdf)
  })

  it.each(Object.entries(HAND_MADE))('%s', compare)
})

const CLIPBOARD_TOOLS = ['Xvfb', 'xclip']
describe('on the system’s clipboard', () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-artwork-'))
  let screen: Awaited<ReturnType<typeof startXvfb>>
  let app: Application
  let editor: EditorControls
  beforeAll(async () => {
    if (missingTools(...CLIPBOARD_TOOLS).length > 0) return
    screen = await startXvfb()
    app = await startApplication({ env: screen.env })
    editor = await openEditor(app, 'Artwork')
  })
  afterAll(async () => {
    await app?.stop()
    screen?.server.kill()
    rmSync(folder, { recursive: true })
  })

  function copy(type: string, content: Uint8Array) {
    const file = join(folder, 'copied')
    writeFileSync(file, content)
    const args = ['-selection', 'clipboard', '-in', '-target', type, file]
    execFileSync('xclip', args, { env: { ...process.env, ...screen.env }, stdio: 'ignore' })
  }

  it('pastes artwork that is on the clipboard only as PDF, and reports what was left out', async () => {
    needs(...CLIPBOARD_TOOLS)
    copy(
      'application/pdf',
      createTestPagePdf('1 0 0 rg 10 10 50 50 re f 0 0 1 rg 80 10 50 50 re f BT (Hi) Tj ET'),
    )
    await editor.click(350, 650)
    await app.window.keyboard.press('Control+v')
    const layers = await waitUntil('new layers', async () => {
      const selected = await editor.page.evaluate(() => window.__quorixEditor!.selectedNodes())
      return selected.length > 0 && selected
    })
    expect(layers).toMatchObject([{ type: 'FRAME', name: 'Group' }])
    await editor.page.getByText('Text was left out.').waitFor()
  })
})
