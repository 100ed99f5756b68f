import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Application, pressKeysThatClose, startApplication, waitUntil } from './application.ts'
import { type EditorControls, waitForEditorOf } from './editor.ts'
import { addAndApplyDarkMode, readColorsAt } from './paints.ts'

let app: Application
afterEach(() => app?.stop())

/** Returns the colours that the page shows at points of the document, as "red,green,blue". */
const colorsAtPoints = async ({ page }: EditorControls, ...points: [x: number, y: number][]) =>
  (await readColorsAt(page, ...points)).map((color) => color.join())

const selected = ({ page }: EditorControls) =>
  page.evaluate(() => window.__quorixEditor!.selectedNodes().map(({ guid, name }) => ({ guid, name })))

/** Writes an image file that is half red and half blue. */
async function writeTestImage({ page }: EditorControls, path: string) {
  const bytes = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(200, 200)
    const context = canvas.getContext('2d')!
    context.fillStyle = '#f00'
    context.fillRect(0, 0, 100, 200)
    context.fillStyle = '#00f'
    context.fillRect(100, 0, 100, 200)
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())]
  })
  writeFileSync(path, Buffer.from(bytes))
  return path
}

test('a landing page is designed from the first start on, and its file reopens unchanged', async () => {
  app = await startApplication()
  const { keyboard, mouse } = app.window
  const home = await app.frame('files')
  await home.getByRole('button', { name: 'New design file' }).first().click()
  const file = await waitUntil('the new file', async () => (await app.state()).windows[0].state.tabs[0])
  const editor = await waitForEditorOf(app, file.fileKey)
  const { page } = editor
  await page.waitForSelector('[role=toolbar]')
  await page.waitForFunction(() => document.hasFocus())

  /** Converts a point of the document to a point of the editor's page. */
  const seen = (x: number, y: number) =>
    page.evaluate(
      ([left, top]) => {
        const { camera } = window.__quorixEditor!.store
        return [left * camera.zoom + camera.x, top * camera.zoom + camera.y] as [number, number]
      },
      [x, y] as const,
    )
  const draw = async (key: string, from: [number, number], to: [number, number]) => {
    await keyboard.press(key)
    await editor.drag(await seen(...from), await seen(...to))
  }
  const write = async (x: number, y: number, text: string) => {
    await keyboard.press('t')
    await editor.click(...(await seen(x, y)))
    await keyboard.type(text)
    await keyboard.press('Escape')
  }
  const field = async (name: string, value: string) => {
    await page.getByRole('textbox', { name, exact: true }).first().click()
    await keyboard.press('Control+A')
    await keyboard.type(value)
    await keyboard.press('Enter')
  }

  // right after the start, the first key already reaches the canvas
  await draw('f', [300, 100], [700, 400])
  await page.getByRole('button', { name: 'Frame, Frame Dimension Presets' }).click()
  await page.getByRole('menuitem', { name: /^Desktop/ }).click()
  await field('X-position', '0')
  await field('Y-position', '0')
  await keyboard.press('Shift+1')
  await waitUntil('the whole frame in view', async () => (await seen(0, 0))[0] > 280)
  await write(100, 150, 'Design together')
  await field('Font size', '64')
  expect(
    (await page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]?.size?.y)) ?? 0,
  ).toBeGreaterThan(70)

  // a label becomes a button with padding, and then a component
  await write(100, 300, 'Start')
  await keyboard.press('Shift+A')
  await page.getByRole('button', { name: 'Add fill' }).click()
  await field('Fill', '2563EB')
  await field('Corner radius', '8')
  const [button] = await selected(editor)
  const node = (ref: string) => page.evaluate((guid) => window.__quorixEditor!.engine.readNode(guid), ref)
  expect(await node(button!.guid)).toMatchObject({ stackHorizontalPadding: 10, stackVerticalPadding: 10 })
  await keyboard.press('Control+Alt+K')
  expect((await node(button!.guid))?.type).toBe('SYMBOL')
  // duplicating a main component creates an instance
  await keyboard.press('Control+D')
  await field('X-position', '500')
  const instance = (await selected(editor))[0]!.guid
  expect(await node(instance)).toMatchObject({ type: 'INSTANCE', symbolData: { symbolID: button!.guid } })
  const shown = await page.evaluate(
    (ref) => window.__quorixEditor!.engine.readNodes([ref], { subtree: true }).map(({ guid }) => guid),
    instance,
  )
  expect(shown).toHaveLength(2)

  // the driver only intercepts file choosers a moment after the first listener was added, so add one early
  app.window.on('filechooser', () => {})
  // draw three cards with a shadow, one of them with an image, and a star with a gradient
  await draw('r', [100, 500], [400, 800])
  await field('Corner radius', '24')
  await page.getByRole('button', { name: 'Add effect' }).click()
  await page.getByRole('menuitem', { name: 'Drop shadow' }).click()
  const [card] = await selected(editor)
  await keyboard.down('Alt')
  await editor.drag(await seen(250, 650), await seen(650, 650))
  await keyboard.up('Alt')
  const corner = async () =>
    (await page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]?.transform?.m02)) ?? 0
  const second = await corner()
  await keyboard.press('Control+D')
  const first = (await node(card!.guid))?.transform?.m02 ?? 0
  expect(second).toBeGreaterThan(first + 350)
  expect(await corner()).toBeCloseTo(2 * second - first)
  await editor.click(...(await seen(250, 650)))
  const choosing = app.window.waitForEvent('filechooser')
  await keyboard.press('Control+Shift+K')
  await (await choosing).setFiles(await writeTestImage(editor, join(app.userData, 'halves.png')))
  await waitUntil('the picture', async () => (await node(card!.guid))?.fillPaints?.[0]?.type === 'IMAGE')
  await expect.poll(() => colorsAtPoints(editor, [150, 650], [350, 650])).toEqual(['255,0,0', '0,0,255'])

  // the button's colour becomes a variable, and the page is switched to the variable's other mode
  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), button!.guid)
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.click('[aria-label="Create color variable"]')
  await page.locator('[data-ds="Popover"] [aria-label="Close"]').click()
  await addAndApplyDarkMode(page, { r: 0, g: 1, b: 0, a: 1 })
  const { transform, size } = (await node(instance))!
  const inside: [number, number] = [(transform?.m02 ?? 0) + 5, (transform?.m12 ?? 0) + (size?.y ?? 0) / 2]
  await expect.poll(() => colorsAtPoints(editor, inside)).toEqual(['0,255,0'])

  // a file can also be renamed in the menu of its tab, even while Home is shown
  const strip = await app.frame('tabbar')
  await mouse.click(60, 19)
  await strip.locator(`[data-tab-id="${file.id}"]`).click({ button: 'right' })
  await app.window.getByText('Rename File').click()
  await page.getByRole('textbox', { name: 'File name' }).waitFor()
  await keyboard.type('Landing page')
  await keyboard.press('Enter')
  await strip.getByText('Landing page').waitFor()

  await editor.waitUntilSaved()
  const left = await editor.readDocument()
  const look = () => colorsAtPoints(editor, [150, 650], [350, 650], [600, 650], inside)
  const looked = await look()
  await page.evaluate(() => {
    ;(window as { old?: boolean }).old = true
  })
  pressKeysThatClose(app.window, 'Control+W')
  const thumbnail = home.locator('img[src*="_thumb"]').first()
  await thumbnail.waitFor()
  expect(
    await thumbnail.evaluate((image: HTMLImageElement) => image.decode().then(() => image.naturalWidth)),
  ).toBeGreaterThan(100)

  await home.getByText('Landing page').first().dblclick()
  const again = await waitUntil('the file in a new page', async () => {
    const hands = await waitForEditorOf(app, file.fileKey)
    return (await hands.page.evaluate(() => 'old' in window)) ? null : hands
  })
  expect(await again.readDocument()).toEqual(left)
  await expect.poll(() => colorsAtPoints(again, [150, 650], [350, 650], [600, 650], inside)).toEqual(looked)
  // the undo history is still there after closing and reopening the file
  await waitUntil('the history', () =>
    again.page.evaluate(() => window.__quorixEditor!.engine.undoState().canUndo),
  )
  await again.page.waitForFunction(() => document.hasFocus())
  await keyboard.press('Control+Z')
  await expect.poll(() => colorsAtPoints(again, inside)).toEqual(['37,99,235'])
})
