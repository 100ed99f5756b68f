import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EnginePixels } from '../engine/index.ts'
import { type ModelServer, startModelServer } from '../scripts/models/repository.ts'
import { createFakeSearchModelFiles } from '../scripts/models/search.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, publishAndEnableLibrary } from './editor.ts'

let app: Application
let repository: ModelServer
beforeAll(async () => {
  const words = ['login', 'form', 'welcome', 'checkout', 'cart']
  repository = await startModelServer(createFakeSearchModelFiles(words))
  app = await startApplication({ env: { MIRELO_MODELS: repository.catalogue } })
})
afterAll(async () => {
  await app?.stop()
  await repository?.close()
})

const shots = process.env.MIRELO_SHOTS
const saveScreenshot = async (name: string) => {
  if (shots) await app.window.screenshot({ path: join(shots, `visual-search-${name}.png`) })
}

/** Draws screens with a coloured bar and a text each. */
const drawScreens = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const solid = (r: number, g: number, b: number) => [
      { type: 'SOLID', color: { r, g, b, a: 1 }, opacity: 1, visible: true },
    ]
    const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
    const screens: { name: string; text: string; fill: object; y: number; type?: string }[] = [
      { name: 'Giriş ekranı', text: 'login form', fill: solid(0.9, 0.2, 0.1), y: 0 },
      { name: 'Welcome', text: 'welcome', fill: solid(0.9, 0.2, 0.1), y: 0 },
      { name: 'Sepet', text: 'checkout cart', fill: solid(0.1, 0.3, 0.9), y: 200 },
      { name: 'Ödeme', text: 'checkout', fill: solid(0.1, 0.7, 0.3), y: 100, type: 'SYMBOL' },
    ]
    const nodeChanges = screens.flatMap(({ name, text, fill, y, type = 'FRAME' }, i) => {
      const [frame, bar, label] = [1, 2, 3].map((n) => `9:${i * 10 + n}`)
      const made = { phase: 'CREATED' }
      return [
        {
          ...made,
          guid: frame,
          type,
          name,
          fillPaints: solid(1, 1, 1),
          parentIndex: { guid: '0:1', position: `a${i}` },
          size: { x: 240, y: 300 },
          transform: at(i * 280, 0),
        },
        {
          ...made,
          guid: bar,
          type: 'ROUNDED_RECTANGLE',
          name: 'Bar',
          fillPaints: fill,
          parentIndex: { guid: frame, position: 'a' },
          size: { x: 240, y: 100 },
          transform: at(0, y),
        },
        {
          ...made,
          guid: label,
          type: 'TEXT',
          name: 'Label',
          textData: { characters: text },
          parentIndex: { guid: frame, position: 'b' },
          size: { x: 100, y: 20 },
          fontSize: 12,
          transform: at(20, 140),
        },
      ]
    })
    if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not drawn')
  })

const tiles = ({ page }: EditorControls) => page.locator('.visual-search-tile > strong').allTextContents()

test('a design is found by its appearance, text and name, and inserted into another file', async () => {
  const screens = await openEditor(app, 'Screens')
  await drawScreens(screens)
  await screens.page.evaluate(() => window.__quorixEditor!.engine.setSelection(['9:1']))
  const { page } = screens
  const open = (hands: EditorControls, label: string) =>
    hands.page.evaluate((text) => {
      const { ui } = window.__quorixEditor!
      ui.set({ visualSearch: { count: 1, ...(text && { layer: { nodeId: '9:1', name: text } }) } })
    }, label)
  await open(screens, 'Giriş ekranı')
  await page.locator('.visual-search .ds-empty').waitFor()
  await saveScreenshot('without-models')
  await page.locator('.visual-search .ds-banner button').first().click()
  const [alike] = await waitUntil('designs that look alike', async () => {
    const found = await tiles(screens)
    return found.length > 0 ? found : null
  })
  expect(alike).toBe('Welcome')
  expect(await tiles(screens)).not.toContain('Giriş ekranı')
  await saveScreenshot('alike')
  await page.locator('.visual-search input').first().fill('checkout cart')
  await waitUntil('a design by its words', async () => (await tiles(screens))[0] === 'Sepet')

  // searching with a screenshot of a design finds that design first
  await page.evaluate(async () => {
    const { engine } = window.__quorixEditor!
    const { pixels } = engine.exportNodes(['9:21'], { imageType: 'PNG' }) as { pixels: EnginePixels }
    const { width, height } = pixels
    const canvas = new OffscreenCanvas(width, height)
    canvas.getContext('2d')!.putImageData(new ImageData(pixels.pixels, width, height), 0, 0)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'Shot.png', { type: 'image/png' }))
    const field = document.querySelector('.visual-search input')!
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await page.locator('.visual-search-image').waitFor()
  await waitUntil('the design of the screenshot', async () => (await tiles(screens))[0] === 'Sepet')

  const work = await openEditor(app, 'Work')
  await open(work, '')
  await work.page.locator('.visual-search input').first().fill('giris')
  const tile = work.page.locator('.visual-search-grid > li', { hasText: 'Giriş ekranı' })
  await tile.locator('img').waitFor()
  expect(await tile.locator('small').textContent()).toBe('Screens')
  await saveScreenshot('by-name')
  await tile.locator('button').first().click()
  const names = await waitUntil('the copy', () =>
    work.page.evaluate(() => {
      const { engine, selection } = window.__quorixEditor!
      const rows = selection[0] ? engine.readNodes([selection[0]], { subtree: true }) : []
      return rows.length > 0 ? rows.map(({ name }) => name) : null
    }),
  )
  expect(names.sort()).toEqual(['Bar', 'Giriş ekranı', 'Label'])

  await work.page.evaluate(() => window.__quorixEditor!.ui.set({ visualSearch: null, railTab: 'assets' }))
  await work.page.locator('.assets-search input').fill('checkout')
  await work.page.locator('.assets-group .asset[aria-label="Ödeme"] img').waitFor()
  await saveScreenshot('similar')
  // until the library is added to this file, clicking a result inserts a copy instead of an instance
  const placed = async () => {
    const before = await work.page.evaluate(() => window.__quorixEditor!.selection[0])
    await work.page.locator('.assets-group .asset[aria-label="Ödeme"]').first().click()
    return waitUntil('the component', () =>
      work.page.evaluate((old) => {
        const { engine, selection } = window.__quorixEditor!
        return selection[0] && selection[0] !== old ? engine.readNode(selection[0])!.type : null
      }, before),
    )
  }
  expect(await placed()).toBe('SYMBOL')
  await publishAndEnableLibrary(screens, work)
  await waitUntil('an instance', async () => (await placed()) === 'INSTANCE')
})
