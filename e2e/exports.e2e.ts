import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import { connectExternalAgent } from './agent-client.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { openEditor } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

const TYPES: Record<string, string> = { png: 'image/png', jpg: 'image/jpeg', svg: 'image/svg+xml' }

/** Decodes an image file in the browser, and returns its size and the colour of its centre. */
const decodeImageFile = (page: Frame, path: string) => {
  const type = TYPES[path.split('.').pop()!]!
  const address = `data:${type};base64,${readFileSync(path).toString('base64')}`
  return page.evaluate(async (src) => {
    const image = Object.assign(new Image(), { src })
    await image.decode()
    const { naturalWidth: width, naturalHeight: height } = image
    const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!
    context.drawImage(image, 0, 0)
    return { width, height, color: [...context.getImageData(width / 2, height / 2, 1, 1).data].join() }
  }, address)
}

test('layers are exported with their settings from panel, dialog and menu, unless the owner forbids it', async () => {
  needs('pdfinfo')
  app = await startApplication()
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  const { keyboard } = app.window
  await page.waitForSelector('[role=toolbar]')
  await page.waitForFunction(() => document.hasFocus())
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const type = async (label: string, value: string) => {
    await page.getByRole('textbox', { name: label, exact: true }).last().click()
    await keyboard.press('Control+A')
    await keyboard.type(value)
    await keyboard.press('Enter')
  }
  const choose = async (label: string, value: string) => {
    await page.getByRole('combobox', { name: label, exact: true }).last().click()
    await page.getByRole('option', { name: value, exact: true }).click()
  }
  const toast = (text: string | RegExp) => page.getByText(text).waitFor()
  const rename = async (name: string) => {
    await keyboard.press('Control+R')
    await page.getByRole('textbox', { name: /^Rename/ }).waitFor()
    await keyboard.type(name)
    await keyboard.press('Enter')
  }
  const folder = (name: string) => {
    const path = join(app.userData, name)
    mkdirSync(path)
    return path
  }
  const filesIn = (path: string, count: number) =>
    waitUntil(`${count} files`, () => {
      const names = readdirSync(path).sort()
      return names.length === count && names
    })

  // draw three layers with four export settings in total, two of them with the same name
  await keyboard.press('r')
  await editor.drag([400, 200], [600, 300])
  await rename('Icon')
  await type('Fill', 'FF0000')
  await button('Add export settings').click()
  await button('Add export settings').click()
  await type('Export size', '300w')
  await choose('Export format', 'JPG')
  await button('Preview').click()
  const preview = page.getByAltText('Export preview')
  await preview.waitFor()
  const before = await preview.getAttribute('src')
  await type('Fill', '0000FF')
  await waitUntil('the next preview', async () => (await preview.getAttribute('src')) !== before)

  await keyboard.press('r')
  await editor.drag([650, 200], [750, 300])
  await rename('Icon')
  await button('Add export settings').click()
  await keyboard.press('f')
  await editor.drag([400, 400], [700, 600])
  await rename('art/Card')
  await button('Add export settings').click()
  await choose('Export format', 'SVG')
  // decoding fails while the preview's source is being replaced, so it is repeated
  const width = () =>
    preview.evaluate((image: HTMLImageElement) => image.decode().then(() => image.naturalWidth))
  await expect.poll(() => width().catch(() => null)).toBe(300)

  const all = folder('all')
  writeFileSync(join(all, 'Icon.png'), 'mine')
  await app.setChosenFiles([all])
  await editor.click(900, 700)
  await keyboard.press('Control+A')
  await button('Export 3 layers').click()
  expect(await filesIn(all, 5)).toEqual(['Icon.jpg', 'Icon.png', 'Icon1.png', 'Icon2.png', 'art'])
  const shape = (name: string) => decodeImageFile(page, join(all, name))
  expect(await shape('Icon.jpg')).toMatchObject({ width: 300, height: 150 })
  const pngs = [await shape('Icon1.png'), await shape('Icon2.png')].sort((a, b) => b.width - a.width)
  expect(pngs).toEqual([
    { width: 200, height: 100, color: '0,0,255,255' },
    { width: 100, height: 100, color: '217,217,217,255' },
  ])
  expect(await shape('art/Card.svg')).toEqual({ width: 300, height: 200, color: '255,255,255,255' })
  expect(readFileSync(join(all, 'Icon.png'), 'utf8')).toBe('mine')

  // The dialog lists the exports. It stays open if the user cancels the choice of a folder
  await keyboard.press('Control+Shift+E')
  const dialog = page.getByRole('dialog', { name: 'Export' })
  await dialog.getByText('JPG 300w').waitFor()
  await dialog.getByRole('checkbox', { name: 'Export art/Card' }).click()
  const one = folder('one')
  await app.setChosenFiles([], [one])
  const go = dialog.getByRole('button', { name: 'Export', exact: true })
  await go.click()
  await waitUntil('the cancelled export', () => go.isEnabled())
  await go.click()
  await dialog.waitFor({ state: 'detached' })
  expect(await filesIn(one, 3)).toEqual(['Icon.jpg', 'Icon.png', 'Icon1.png'])

  // The next export starts in the last folder. “..” is double-clicked, and the second click must not open another
  // folder
  await keyboard.press('Control+Shift+E')
  await go.click()
  const folders = app.window.locator('.box')
  await folders.getByText(one, { exact: true }).waitFor()
  await folders.getByText('..', { exact: true }).dblclick({ delay: 100 })
  await folders.getByText(dirname(app.userData), { exact: true }).waitFor()
  await folders.getByText(basename(app.userData), { exact: true }).click()
  await folders.getByText('one', { exact: true }).dblclick({ delay: 100 })
  await folders.getByText(one, { exact: true }).waitFor()
  await folders.getByText('Cancel').click()
  await dialog.getByRole('button', { name: 'Close' }).click()

  // export frames as pages of one PDF, from top to bottom and left to right
  await keyboard.press('f')
  await editor.drag([750, 420], [850, 520])
  const pdf = join(app.userData, 'frames.pdf')
  await app.setChosenFiles([pdf])
  await app.command('file.export-frames-to-pdf')
  await waitUntil('the PDF', () => readdirSync(app.userData).includes('frames.pdf'))
  const info = execFileSync('pdfinfo', ['-l', '9', pdf], { encoding: 'utf8' })
  expect(info).toMatch(/Page +1 size: +300 x 200/)
  expect(info).toMatch(/Page +2 size: +100 x 100/)

  const agent = await connectExternalAgent(app)
  const { saved } = await agent.json('save_version', { title: 'Finished' })

  // if the owner forbids exports, every command for copying and exporting says so
  await page.evaluate(() => window.__quorixEditor!.ui.set({ exportBlocked: true }))
  const refusal = 'The owner of this file doesn’t allow viewers to copy or export it.'
  const refused = async (act: () => Promise<unknown>) => {
    await act()
    await toast(refusal)
    await page.getByRole('button', { name: 'Dismiss' }).click()
    await page.getByText(refusal).waitFor({ state: 'detached' })
  }
  await refused(() => keyboard.press('Control+C'))
  await refused(() => keyboard.press('Control+X'))
  await refused(() => keyboard.press('Control+Shift+C'))
  await refused(() => app.command('file.export-frames-to-pdf'))
  await button('Add export settings').click()
  await refused(() => button('Export Frame 1').click())
  const left = await page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNode(store.page, { childIds: true })!.childIds
  })
  expect(left).toHaveLength(4)

  // the rule also applies to old versions of the file
  const copied = await agent.call('restore_version', { id: saved.id, duplicate: true })
  expect(copied).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('viewers to copy') }],
  })
  await agent.close()
  await app.command('file.version-history')
  const history = page.getByRole('region', { name: 'Version history' })
  await history.getByRole('option', { name: /^Finished/ }).click({ button: 'right' })
  await refused(() => page.getByRole('menuitem', { name: 'Duplicate', exact: true }).click())
})
