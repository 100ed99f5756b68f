import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { createAndSelectLayers, readLayer, solidPaint, translation, undoStep } from './paints.ts'

let app: Application
beforeAll(async () => {
  app = await startApplication()
})
afterAll(() => app?.stop())

test('a stroke gets a single side, a scatter brush, and is a plain line again', async () => {
  const editor = await openEditor(app, 'Strokes')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0) },
  ])
  const node = () => readLayer(page, box!)
  await page.click('[aria-label="Add stroke"]')
  expect(await node()).toMatchObject({ strokePaints: [{ type: 'SOLID', opacity: 1 }] })
  const weight = page.locator('input[aria-label="Stroke weight"]')
  await weight.fill('6')
  await weight.press('Enter')
  await page.click('[aria-label="Stroke per side"]')
  await page.click('[role^=menuitem]:has-text("Top")')
  expect(await node()).toMatchObject({ borderTopWeight: 6, borderLeftWeight: 0 })

  await page.click('[aria-label="Advanced stroke settings"]')
  // no brush has been used before, so the user has to choose one
  await page.click('[role=radio]:has-text("Brush")')
  const brushes = page.locator('[role=listbox][aria-label="Brush styles"]')
  await brushes.locator('[role=option][aria-label="Stars"]').click()
  const brush = await node()
  expect(brush?.strokeBrush).toBeTruthy()
  const gap = page.locator('[data-ds="Popover"] input[aria-label="Gap"]')
  // the default value of this brush
  expect(await gap.inputValue()).toBe('1.2')
  await gap.fill('3')
  await gap.press('Enter')
  expect((await node())?.scatterStrokeSettings).toMatchObject({ gap: 3 })
  await undoStep(page)
  expect((await node())?.scatterStrokeSettings?.gap ?? 0.5).not.toBe(3)
  await page.click('[role=radio]:has-text("Basic")')
  expect((await node())?.strokeBrush).toBeFalsy()
})

test('a shape is repeated eight times in a circle, and the copies become layers', async () => {
  const editor = await openEditor(app, 'Repeats')
  const { page } = editor
  const [petal] = await createAndSelectLayers(editor, [
    {
      type: 'ELLIPSE',
      transform: translation(100, 100),
      size: { x: 20, y: 50 },
      fillPaints: [solidPaint('#ff8800')],
    },
  ])
  await page.evaluate(() => window.__quorixEditor!.ui.set({ mode: 'draw' }))
  await page.click('[aria-label="Additional transform modifier"]')
  await page.click('[role=menuitem]:has-text("Radial repeat")')
  const [group] = await page.evaluate(() => window.__quorixEditor!.engine.getSelection().refs)
  expect(await readLayer(page, group!)).toMatchObject({
    type: 'TRANSFORM',
    transformModifiers: [{ repeatType: 'RADIAL', count: 8 }],
  })
  await page.click('[aria-label="Radial repeat settings"]')
  const count = page.locator('input[aria-label="Count"]')
  await count.fill('500')
  await count.press('Enter')
  expect((await readLayer(page, group!))?.transformModifiers?.[0]?.count).toBe(100)
  await undoStep(page)
  await page.locator('[data-ds="Popover"] [aria-label="Close"]').click()
  await page.click('button:has-text("Apply transforms to selection")')
  const layers = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    return engine.readNodes(engine.getSelection().refs, { childIds: true, fields: [] })[0]?.childIds?.length
  })
  expect(layers).toBe(8)
  expect(await readLayer(page, petal!)).toBeNull()
})

test('a pattern uses a layer of the canvas as its tile, but never one of its own parents', async () => {
  const editor = await openEditor(app, 'Patterns')
  const { page } = editor
  const [star, frame, inside] = await createAndSelectLayers(editor, [
    {
      type: 'STAR',
      transform: translation(0, 0),
      size: { x: 60, y: 60 },
      fillPaints: [solidPaint('#ffcc00')],
    },
    {
      type: 'FRAME',
      transform: translation(0, 100),
      size: { x: 300, y: 200 },
      fillPaints: [solidPaint('#eeeeee')],
    },
    {
      type: 'ROUNDED_RECTANGLE',
      parentIndex: { guid: '9:2', position: '!' },
      transform: translation(10, 10),
      size: { x: 100, y: 100 },
      fillPaints: [solidPaint('#888888')],
    },
  ])
  await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), inside!)
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.click('[role=radio][aria-label="Pattern"]')
  const source = async () => (await readLayer(page, inside!))?.fillPaints?.[0]?.sourceNodeId
  const pick = async (x: number, y: number) => {
    await page.click('.ds-pattern-source')
    await editor.click(x, y)
  }
  await pick(500, 350)
  expect(frame).toBe('9:2')
  expect(await source()).toBeUndefined()
  await pick(330, 130)
  expect(await source()).toBe(star)
  // the click chose a source for the pattern without changing the selection, and the picker is still open
  expect(await page.evaluate(() => window.__quorixEditor!.engine.getSelection().refs)).toEqual([inside])
  await page.locator('[aria-label="Pattern source: Layer 1"]').waitFor()
})
