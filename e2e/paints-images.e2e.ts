import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import {
  createAndSelectLayers,
  readColorsAt,
  readLayer,
  solidPaint,
  translation,
  undoStep,
} from './paints.ts'

let app: Application
const folder = mkdtempSync(join(tmpdir(), 'mirelo-pictures-'))
beforeAll(async () => {
  app = await startApplication()
})
afterAll(async () => {
  await app?.stop()
  rmSync(folder, { recursive: true, force: true })
})

/** Writes an image file whose left half is red and whose right half is blue, and returns its path. */
async function writeTestImage(
  { page }: EditorControls,
  name: string,
  width: number,
  height: number,
): Promise<string> {
  const bytes = await page.evaluate(
    async ([w, h]) => {
      const canvas = new OffscreenCanvas(w, h)
      const context = canvas.getContext('2d')!
      context.fillStyle = '#f00'
      context.fillRect(0, 0, w / 2, h)
      context.fillStyle = '#00f'
      context.fillRect(w / 2, 0, w / 2, h)
      return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())]
    },
    [width, height] as const,
  )
  const path = join(folder, name)
  writeFileSync(path, Buffer.from(bytes))
  return path
}

test('images fill the selected shapes, the next one is placed by dragging, then cropped and adjusted', async () => {
  const editor = await openEditor(app, 'Pictures')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#cccccc')] },
  ])
  const files = [
    await writeTestImage(editor, 'first.png', 200, 100),
    await writeTestImage(editor, 'second.png', 400, 200),
  ]
  files.push(files[0]!)
  const choosing = app.window.waitForEvent('filechooser')
  await editor.click(350, 500)
  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), box!)
  await app.window.keyboard.press('Control+Shift+K')
  await (await choosing).setFiles(files)

  const paint = async (ref: string) => (await readLayer(page, ref))?.fillPaints?.[0]
  await waitUntil('the filled shape', async () => (await paint(box!))?.type === 'IMAGE')
  // dragging an area of 100 × 20 creates a layer with the proportions of the image
  await page.waitForSelector('.image-placer')
  await editor.drag([450, 300], [550, 320])
  const placed = await page.evaluate(() => window.__quorixEditor!.engine.getSelection().refs)
  expect(placed).toHaveLength(1)
  expect((await readLayer(page, placed[0]!))?.size).toEqual({ x: 100, y: 50 })
  // after undo the image is waiting to be placed again, and after redo it no longer is
  const waiting = page.locator('.image-placer-thumb')
  await undoStep(page)
  await editor.moveTo(460, 420)
  await expect.poll(() => waiting.innerText()).toBe('2')
  await page.evaluate(() => window.__quorixEditor!.engine.redo())
  await expect.poll(() => waiting.innerText()).toBe('')
  // the canvas can be scrolled while an image is waiting, and choosing another tool discards the image
  const camera = () => page.evaluate(() => window.__quorixEditor!.engine.getCamera().y)
  const before = await camera()
  await app.window.mouse.wheel(0, 60)
  await waitUntil('the canvas to move', async () => (await camera()) < before)
  await app.window.mouse.wheel(0, -60)
  await waitUntil('the canvas to move back', async () => (await camera()) === before)
  await app.window.keyboard.press('v')
  await page.waitForSelector('.image-placer', { state: 'detached' })

  // The fill shows the middle of the wide image in the square layer, and cropping starts with the same part
  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), box!)
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.click('[role=combobox][aria-label="Image scale mode"]')
  await page.click('[role=option]:has-text("Crop")')
  const crop = async () => (await paint(box!))?.transform
  await expect.poll(crop).toMatchObject({ m00: 0.5, m02: 0.25, m11: 1, m12: 0 })
  const left = () =>
    page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const seen = engine.renderRegionPixels({ x: 2, y: 50, w: 1, h: 1, width: 1, height: 1 })
      return [...(seen?.pixels ?? [])]
    })
  await expect.poll(left).toEqual([255, 0, 0, 255])
  await page.focus('.crop-frame')
  for (let i = 0; i < 3; i++) await page.locator('.crop-frame').press('Shift+ArrowRight')
  expect(await crop()).toMatchObject({ m02: 0.5 })
  expect(await left()).toEqual([0, 0, 255, 255])
  // resizing the layer stretches the cropped image, and the next change of the crop restores its proportions
  await page.evaluate(
    (ref) => window.__quorixEditor!.engine.setProps([ref], { size: { x: 200, y: 100 } }),
    box!,
  )
  await page.locator('.crop-frame').press('ArrowLeft')
  const { m00, m11 } = (await crop())!
  expect(m00).toBeCloseTo(m11)
  await undoStep(page)
  await undoStep(page)
  expect(await crop()).toMatchObject({ m00: 0.5, m02: 0.5, m11: 1 })

  await page.locator('[role=slider][aria-label="Exposure"]').press('End')
  expect((await paint(box!))?.paintFilter).toEqual({ exposure: 1 })
  await page.locator('.adjustment:has([aria-label="Exposure"])').dblclick({ position: { x: 10, y: 10 } })
  expect((await paint(box!))?.paintFilter).toBeUndefined()
  await undoStep(page)
  expect((await paint(box!))?.paintFilter).toEqual({ exposure: 1 })

  // dragging an edge of the layer with Control pressed crops the image: the border between red and blue keeps its
  // position
  const { keyboard, mouse } = app.window
  await keyboard.press('Escape')
  const [second] = placed as [string]
  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), second)
  const { m02: x, m12: y } = (await readLayer(page, second))!.transform!
  const middle = () => readColorsAt(page, [x + 46, y + 25], [x + 54, y + 25])
  const [red, blue] = [
    [255, 0, 0],
    [0, 0, 255],
  ]
  expect(await middle()).toEqual([red, blue])
  await editor.moveTo(450, 325)
  await mouse.down()
  await keyboard.down('Control')
  await editor.moveTo(480, 325)
  expect(await middle()).toEqual([red, blue])
  await keyboard.up('Control')
  await editor.moveTo(481, 325)
  expect(await middle()).toEqual([red, red])
  await keyboard.down('Control')
  await editor.moveTo(480, 325)
  await mouse.up()
  await keyboard.up('Control')
  expect((await readLayer(page, second))?.size).toEqual({ x: 70, y: 50 })
  expect(await middle()).toEqual([red, blue])
  await undoStep(page)
  expect(await paint(second)).toMatchObject({ imageScaleMode: 'FILL' })

  // when layers of different proportions are cropped together, no image gets distorted
  const { fillPaints } = (await readLayer(page, second))!
  const [narrow] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(300, 0), size: { x: 25, y: 50 }, fillPaints },
  ])
  await page.evaluate((refs) => window.__quorixEditor!.engine.setSelection(refs), [narrow!, second])
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.click('[role=combobox][aria-label="Image scale mode"]')
  await page.click('[role=option]:has-text("Crop")')
  await page.locator('[role=slider][aria-label="Exposure"]').press('End')
  await page.locator('.crop-frame').press('Shift+ArrowRight')
  expect((await paint(narrow!))?.transform).toMatchObject({ m00: 0.25, m02: expect.closeTo(0.475), m11: 1 })
  expect(await paint(second)).toMatchObject({
    transform: { m00: 1, m02: 0, m11: 1 },
    paintFilter: { exposure: 1 },
  })
})

test('an image that takes long to load goes into the fill that it was chosen for', async () => {
  const editor = await openEditor(app, 'Late')
  const { page } = editor
  const [red, gray, blue] = ['#ff0000', '#cccccc', '#0000ff'].map(solidPaint)
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [red, gray, blue] },
  ])
  const fills = (...fillPaints: object[]) =>
    page.evaluate(
      ([ref, fillPaints]) => void window.__quorixEditor!.engine.setProps([ref], { fillPaints } as never),
      [box!, fillPaints] as const,
    )
  const kinds = async () => (await readLayer(page, box!))?.fillPaints?.map(({ type }) => type)
  await page.evaluate((ref) => {
    const { engine, images } = window.__quorixEditor!
    const take = images.importFiles.bind(images)
    images.importFiles = async (...given) => {
      const found = await take(...given)
      await new Promise((done) => Object.assign(window, { arrive: done }))
      return found
    }
    engine.setSelection([ref])
  }, box!)
  await page.locator('[data-paints="fillPaints"] .ds-color-swatch').nth(1).click()
  await page.getByRole('radio', { name: 'Image' }).click()
  const choosing = app.window.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Upload from computer' }).click()
  await (await choosing).setFiles([await writeTestImage(editor, 'late.png', 200, 100)])
  await page.waitForFunction(() => 'arrive' in window)
  // while the image is still being imported, another user removes the fill below it, and the picker closes
  const [, image] = (await readLayer(page, box!))!.fillPaints!
  await app.window.keyboard.press('Escape')
  await fills(image!, blue!)
  await page.evaluate(() => (window as unknown as { arrive(): void }).arrive())
  await waitUntil('the picture', async () => !!(await readLayer(page, box!))?.fillPaints?.[0]?.image)
  expect(await kinds()).toEqual(['IMAGE', 'SOLID'])
})

test('a HEIC photo named as a JPEG is stored in a format that every browser can read', async () => {
  const editor = await openEditor(app, 'Phone')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#cccccc')] },
  ])
  const small = readFileSync(new URL('../src/renderer/editor/images/half.heic', import.meta.url))
  // pad the small test file with a block that readers skip, so that it is as large as a real photo
  const filling = Buffer.alloc(100_000)
  filling.writeUInt32BE(filling.length)
  filling.write('free', 4)
  const photo = join(folder, 'photo.jpg')
  writeFileSync(photo, Buffer.concat([small, filling]))
  const choosing = app.window.waitForEvent('filechooser')
  await editor.click(350, 500)
  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), box!)
  await app.window.keyboard.press('Control+Shift+K')
  await (await choosing).setFiles([photo])
  const image = await waitUntil(
    'the photo',
    async () => (await readLayer(page, box!))?.fillPaints?.[0]?.image,
  )
  const width = await page.evaluate(async (hash) => {
    const bytes = await window.__quorixEditor!.images.bytes(hash)
    return (await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>]))).width
  }, Buffer.from(image.hash!).toString('hex'))
  expect(width).toBe(64)
})

test('replacing a photo in a style changes all layers that use it', async () => {
  const editor = await openEditor(app, 'Photo style')
  const { page } = editor
  const boxes = await createAndSelectLayers(
    editor,
    [0, 200].map((x) => ({
      type: 'ROUNDED_RECTANGLE' as const,
      transform: translation(x, 0),
      fillPaints: [solidPaint('#cccccc')],
    })),
  )
  await page.evaluate((refs) => window.__quorixEditor!.engine.setSelection(refs), boxes)
  const fills = async () =>
    (await Promise.all(boxes.map((ref) => readLayer(page, ref)))).map((node) => node?.fillPaints?.[0])
  const choose = async (name: string, width: number, press: () => Promise<void>) => {
    const choosing = app.window.waitForEvent('filechooser')
    await press()
    await (await choosing).setFiles([await writeTestImage(editor, name, width, 100)])
    await waitUntil('the picture', async () =>
      (await fills()).every((paint) => paint?.originalImageWidth === width),
    )
  }
  const upload = () => page.getByRole('button', { name: 'Upload from computer' }).click()
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.getByRole('radio', { name: 'Image' }).click()
  await choose('first.png', 200, upload)
  await app.window.keyboard.press('Escape')

  await page.click('[data-styles-button="fill"]')
  await page.click('[aria-label="Create style"]')
  await page.locator('[data-create-style] input').fill('Sea')
  await page.locator('[data-create-style] input').press('Enter')
  const applied = page.locator('[data-applied-style="Sea"]')
  expect(await applied.locator('.ds-swatch > span').first().getAttribute('style')).toContain('url(')
  await applied.locator('button').first().click()
  await page.click('.style-values .ds-color-swatch')
  await page.waitForSelector('[aria-label="Image preview"]')
  await choose('second.png', 300, upload)
  expect((await readLayer(page, boxes[1]!))?.styleIdForFill?.guid).toBeTruthy()
  await undoStep(page)
  expect((await fills()).map((paint) => paint?.originalImageWidth)).toEqual([200, 200])
})
