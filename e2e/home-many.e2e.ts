import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { writeWorkspace } from './generated-workspace.ts'

const userData = mkdtempSync(join(tmpdir(), 'mirelo-many-'))
let app: Application
let home: Frame

beforeAll(async () => {
  writeWorkspace(userData, { files: 3000, folders: 200 })
  app = await startApplication({ userData })
  home = await app.frame('files')
  await home.waitForSelector('[data-collection-item]')
})
afterAll(async () => {
  await app?.end()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

const cards = () => home.locator('.home-collection [data-collection-item]')
const place = (name: string) =>
  home.locator('.home-sidebar').getByRole('button', { name, exact: true }).first()
const title = (text: string) =>
  waitUntil(`the place ${text}`, async () =>
    (await home.locator('.home-title').textContent())?.includes(text),
  )

test('only visible items are rendered, at any scroll position', async () => {
  await home.getByRole('searchbox').first().fill('e')
  await title('Results')
  const view = home.locator('.home-collection .ds-scroll-viewport')
  for (const part of [0, 0.5, 1]) {
    await view.evaluate((element, at) => {
      element.scrollTop = element.scrollHeight * at
    }, part)
    await waitUntil('cards in view', () =>
      view.evaluate((element) => {
        const box = element.getBoundingClientRect()
        const at = document.elementFromPoint(box.left + 150, box.top + box.height / 2)
        return at?.closest('[data-collection-item]') !== null
      }),
    )
    expect(await cards().count()).toBeLessThan(60)
  }
})

test('Shift with arrow keys selects a range in the grid, which can be dragged and restored with Undo', async () => {
  await place('Drafts').click()
  await title('Drafts')
  await home.getByText('Website sketches', { exact: true }).click()
  const { keyboard } = app.window
  const selected = () => home.locator('[data-collection-item][aria-selected="true"]').count()
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowRight'])
    await keyboard.press(`Shift+${key}`)
  const columns = await cards().evaluateAll(
    (all) =>
      all.filter((card) => card.getBoundingClientRect().top === all[0]!.getBoundingClientRect().top).length,
  )
  await waitUntil('the range', async () => (await selected()) === 2 * columns + 3)

  await cards().first().dragTo(place('Acme'))
  await home.getByText('Moved to Acme').waitFor()
  await home.getByText('Website sketches', { exact: true }).waitFor({ state: 'detached' })
  await home.getByRole('button', { name: 'Undo' }).click()
  await cards().filter({ hasText: 'Website sketches' }).first().waitFor()
})

test('a selection rectangle selects the cards that it touches, and scrolls at the edge', async () => {
  await place('Drafts').click()
  await title('Drafts')
  const frame = await home.locator('.home-collection').boundingBox()
  const { mouse } = app.window
  const selected = () => home.locator('[data-collection-item][aria-selected="true"]').count()
  const left = frame!.x + 8
  await mouse.move(left, frame!.y + 20)
  await mouse.down()
  await mouse.move(left + 60, frame!.y + 60, { steps: 3 })
  await waitUntil('one card', async () => (await selected()) === 1)
  await mouse.move(left + 60, frame!.y + frame!.height - 6, { steps: 3 })
  await waitUntil('the list to scroll along', () =>
    home.locator('.home-collection .ds-scroll-viewport').evaluate((view) => view.scrollTop > 300),
  )
  await mouse.up()
  expect(await selected()).toBeGreaterThan(2)
  await mouse.click(left, frame!.y + 20)
  expect(await selected()).toBe(0)
})

test('dropped files are imported, and unsupported ones are reported once', async () => {
  await place('Events').click()
  await title('Events')
  // create a real file of the application and save it as a local copy
  const { fileKey } = await home.evaluate(() => (window.quorix as any).nav.newFile({ name: 'Source' }))
  const saved = join(userData, 'Source.fig')
  await app.setChosenFiles([saved])
  await home.evaluate((key) => (window.quorix as any).files.saveLocalCopy({ fileKey: key }), fileKey)
  await app.command('file.open-file-browser')

  const bytes = [...readFileSync(saved)]
  await home.evaluate((content) => {
    const transfer = new DataTransfer()
    for (const name of ['One.fig', 'Two.FIG', 'Three.fig', 'picture.png'])
      transfer.items.add(new File([new Uint8Array(content)], name))
    const target = document.querySelector('.home-content')!
    for (const type of ['dragenter', 'dragover', 'drop'])
      target.dispatchEvent(new DragEvent(type, { dataTransfer: transfer, bubbles: true, cancelable: true }))
  }, bytes)
  await home.getByText('Only .fig files can be imported').waitFor()
  await home.getByText('Imported 3 files').waitFor()
  // A drop next to the list must be ignored. By default the browser would open the file in a new window
  const hand = await app.window.context().newCDPSession(app.window)
  const data = { items: [], files: [saved], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await hand.send('Input.dispatchDragEvent', { type, x: 400, y: 60, data })
  // an imported file keeps the name of the original
  await waitUntil(
    'the imported files',
    async () => (await cards().filter({ hasText: 'Source' }).count()) === 3,
  )
  const pages = app.browser.contexts().flatMap((context) => context.pages())
  expect(pages.filter((page) => page.url().startsWith('file:'))).toEqual([])
})

test('after an import from the menu bar, Home shows the file in its folder', async () => {
  await app.setChosenFiles([join(userData, 'Source.fig')])
  await app.command('file.import')
  await title('Drafts')
  await home.locator('[data-collection-item][aria-selected="true"]').filter({ hasText: 'Source' }).waitFor()
  await waitUntil('the focus on it', () =>
    home.evaluate(() => document.activeElement?.getAttribute('aria-label') === 'Source'),
  )
})

test('a folder is renamed directly in the tree', async () => {
  await place('Acme').click({ button: 'right' })
  await home.getByRole('menuitem', { name: 'Rename', exact: true }).click()
  await title('All folders')
  await home.getByRole('textbox', { name: 'Rename' }).waitFor()
  await app.window.keyboard.type('Acme & Co')
  await app.window.keyboard.press('Enter')
  await place('Acme & Co').waitFor()
})

test('a starred file is renamed from the sidebar, whatever folder it is in', async () => {
  await place('Trash').click()
  await title('Trash')
  const starred = home.locator('.home-sidebar section').filter({ hasText: 'Starred' })
  await starred.getByText('Poster review').click({ button: 'right' })
  await home.getByRole('menuitem', { name: 'Rename', exact: true }).click()
  await title('Product')
  await home.getByRole('textbox', { name: 'Rename' }).waitFor()
  await app.window.keyboard.type('Poster for print')
  await app.window.keyboard.press('Enter')
  await starred.getByText('Poster for print').waitFor()
})
