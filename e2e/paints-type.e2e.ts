import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { createAndSelectLayers, readLayer, solidPaint, translation, undoStep } from './paints.ts'
import { createPanelControls } from './panel.ts'

let app: Application
beforeAll(async () => {
  app = await startApplication()
})
afterAll(() => app?.stop())

test('fonts are previewed in the list, and a custom font weight is kept when the file is reopened', async () => {
  const editor = await openEditor(app, 'Type')
  let { page } = editor
  const [text] = await createAndSelectLayers(editor, [
    {
      type: 'TEXT',
      transform: translation(0, 0),
      size: { x: 200, y: 40 },
      fillPaints: [solidPaint('#000000')],
      fontSize: 24,
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
      textData: { characters: 'Weight of its own' },
    },
  ])
  const label = () => page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)
  const before = await label()
  const name = async () => (await readLayer(page, text!))?.fontName

  await page.click('[aria-label="Font family"]')
  const other = page.locator('.font-row:not([data-family="Inter"])').first()
  await other.waitFor()
  const family = await other.getAttribute('data-family')
  await other.hover()
  await expect.poll(async () => (await name())?.family).toBe(family)
  await app.window.keyboard.press('Escape')
  await expect.poll(name).toMatchObject({ family: 'Inter', style: 'Regular' })
  expect(await label()).toBe(before)

  await page.click('[aria-label="Type settings"]')
  await page.click('[role=tab]:has-text("Variable")')
  const weight = page.locator('[data-axis="wght"] input').first()
  expect(await weight.inputValue()).toBe('400')
  await weight.fill('350')
  await weight.press('Enter')
  expect(await readLayer(page, text!)).toMatchObject({
    fontVariations: [{ axisTag: 2003265652, value: 350 }],
  })
  const ink = () =>
    page.evaluate((node) => {
      const seen = window.__quorixEditor!.engine.renderNodeThumbnailPixels({ node, maxSize: 400 })
      return seen!.pixels.reduce((sum, value, i) => (i % 4 === 3 ? sum + value : sum), 0)
    }, text!)
  const light = await ink()
  await undoStep(page)
  expect(await ink()).toBeGreaterThan(light)
  await page.evaluate(() => window.__quorixEditor!.engine.redo())
  await editor.waitUntilSaved()
  app = await app.restart()
  page = (await openEditor(app, 'Type', editor.fileKey)).page
  await expect.poll(ink).toBe(light)
})

test('only the selected words change', async () => {
  const editor = await openEditor(app, 'Words')
  const { page } = editor
  const [text] = await createAndSelectLayers(editor, [
    {
      type: 'TEXT',
      transform: translation(0, 0),
      size: { x: 300, y: 40 },
      fillPaints: [solidPaint('#000000')],
      fontSize: 20,
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
      textData: { characters: 'large small' },
    },
  ])
  await editor.click(310, 110)
  await app.window.keyboard.press('Enter')
  await app.window.keyboard.press('Home')
  for (let i = 0; i < 5; i++) await app.window.keyboard.press('Shift+ArrowRight')
  const size = page.locator('input[aria-label="Font size"]')
  await size.fill('40')
  await size.press('Enter')
  expect((await readLayer(page, text!))?.textData?.styleOverrideTable).toMatchObject([{ fontSize: 40 }])
  expect((await readLayer(page, text!))?.fontSize).toBe(20)
  const fill = page.locator('[data-paints="fillPaints"] input').first()
  await fill.fill('ff0000')
  await fill.press('Enter')
  expect((await readLayer(page, text!))?.fillPaints?.[0]?.color).toMatchObject({ r: 0 })
  await expect.poll(() => fill.inputValue()).toBe('FF0000')
  // a style created from the selected words applies only to them, and not to the whole text
  await page.click('[data-styles-button="fill"]')
  await page.click('[aria-label="Create style"]')
  await page.locator('[data-create-style] input').fill('Alarm')
  await page.locator('[data-create-style] input').press('Enter')
  await page.locator('[data-applied-style="Alarm"]').waitFor()
  const styled = await readLayer(page, text!)
  expect(styled?.textData?.styleOverrideTable?.[0]?.styleIdForFill?.guid).toBeTruthy()
  expect(styled?.styleIdForFill?.guid).toBeFalsy()
  // with the whole layer selected, the field shows that the font sizes differ
  await app.window.keyboard.press('Escape')
  await expect.poll(() => size.getAttribute('placeholder')).toBe('Mixed')
})

test('with no text selected, the fields show and change the style of the next typed characters', async () => {
  const editor = await openEditor(app, 'Caret')
  const { page } = editor
  const { keyboard } = app.window
  const [text] = await createAndSelectLayers(editor, [
    {
      type: 'TEXT',
      transform: translation(0, 0),
      size: { x: 300, y: 40 },
      fontSize: 20,
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
      textData: { characters: 'ab' },
    },
  ])
  await editor.click(310, 110)
  await keyboard.press('Enter')
  await keyboard.press('End')
  const size = page.locator('input[aria-label="Font size"]')
  await size.press('ArrowUp')
  await size.press('ArrowUp')
  expect(await size.inputValue()).toBe('22')
  await size.press('Enter')

  // cancelling the drag restores the letter spacing for the next typed character
  await createPanelControls(page, app.window).scrub('Letter spacing', 30)
  const spacing = page.locator('input[aria-label="Letter spacing"]')
  expect(await spacing.inputValue()).not.toBe('0%')
  await keyboard.press('Escape')
  await app.window.mouse.up()
  await expect.poll(() => spacing.inputValue()).toBe('0%')

  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await keyboard.type('c')
  const runs = async () => (await readLayer(page, text!))?.textData?.styleOverrideTable
  await expect.poll(runs).toEqual([{ styleID: expect.any(Number), fontSize: 22 }])
  // the fields show the style of the character before the caret
  expect(await size.inputValue()).toBe('22')
  await keyboard.press('ArrowLeft')
  await expect.poll(() => size.inputValue()).toBe('20')

  // choosing a list style at the caret changes the caret's paragraph
  await keyboard.press('End')
  await keyboard.press('Enter')
  await keyboard.type('d')
  await page.click('[aria-label="Type settings"]')
  await page.click('[aria-label="Bulleted list"]')
  const lines = (await readLayer(page, text!))?.textData?.lines
  expect(lines?.map(({ lineType = 'PLAIN' }) => lineType)).toEqual(['PLAIN', 'UNORDERED_LIST'])
})

test('a font size typed while editing a text applies when the canvas is clicked', async () => {
  const editor = await openEditor(app, 'Written')
  const { page } = editor
  const { keyboard } = app.window
  await keyboard.press('t')
  await editor.click(400, 300)
  await keyboard.type('Hello')
  const text = await page.evaluate(() => window.__quorixEditor!.engine.textEdit!.ref)
  const size = page.locator('input[aria-label="Font size"]')
  await keyboard.press('Control+A')
  await size.click()
  await keyboard.type('40')
  await editor.click(400, 600)
  await expect.poll(async () => (await readLayer(page, text))?.fontSize).toBe(40)

  // a click back into the text also applies the typed font size, to the characters typed next
  await editor.click(405, 310)
  await keyboard.press('Enter')
  await keyboard.press('End')
  await size.click()
  await keyboard.type('20')
  const { width } = await page.evaluate((ref) => window.__quorixEditor!.engine.pageBox([ref])!, text)
  await editor.click(400 + width, 310)
  await keyboard.type('!')
  const runs = async () => (await readLayer(page, text))?.textData?.styleOverrideTable
  await expect.poll(runs).toEqual([{ styleID: expect.any(Number), fontSize: 20 }])
})

test('typing continues in the edited text after a popover was opened or moved', async () => {
  const editor = await openEditor(app, 'Coloured')
  const { page } = editor
  const { keyboard, mouse } = app.window
  await keyboard.press('t')
  await editor.click(400, 300)
  await keyboard.type('Go')
  const text = await page.evaluate(() => window.__quorixEditor!.engine.textEdit!.ref)
  await page.getByRole('button', { name: /^Solid color hex/ }).click()
  await page.locator('.ds-square').waitFor()
  await keyboard.type(' it')
  await page.locator('.ds-square').click({ position: { x: 50, y: 50 } })
  const { x, y, width } = (await page.locator('.ds-popover-header').boundingBox())!
  await mouse.move(x + width * 0.65, y + 8)
  await mouse.down()
  await mouse.move(x, y + 60, { steps: 4 })
  await mouse.up()
  await keyboard.type(' on')
  // after a menu closes, typing continues in the text
  await page.getByRole('button', { name: 'Zoom', exact: true }).click()
  await page.getByRole('menu').waitFor()
  await keyboard.press('Escape')
  await keyboard.type('!')
  expect((await readLayer(page, text))?.textData?.characters).toBe('Go it on!')
})

test('typing continues in the edited text after a click on the panel', async () => {
  const editor = await openEditor(app, 'Beside')
  const { page } = editor
  const { keyboard } = app.window
  await keyboard.press('t')
  await editor.click(400, 300)
  await keyboard.type('Tea')
  const text = await page.evaluate(() => window.__quorixEditor!.engine.textEdit!.ref)
  const written = async () => (await readLayer(page, text))?.textData?.characters
  await page.getByText('Typography', { exact: true }).click()
  await keyboard.type(' v2')
  await expect.poll(written).toBe('Tea v2')
  await page.getByRole('radio', { name: 'Align center' }).click()
  for (const key of ['Backspace', 'r', 'Enter', 'Space', 'p']) await keyboard.press(key)
  await expect.poll(written).toBe('Tea vr\n p')
  expect(await readLayer(page, text)).toMatchObject({ textAlignHorizontal: 'CENTER' })
})

test('increasing the font size of several texts changes each relative to its own size', async () => {
  const editor = await openEditor(app, 'Sizes')
  const { page } = editor
  const text = (fontSize: number, y: number) => ({
    type: 'TEXT' as const,
    transform: translation(0, y),
    size: { x: 100, y: 30 },
    fontSize,
    textData: { characters: String(fontSize) },
  })
  const refs = await createAndSelectLayers(editor, [text(12, 0), text(20, 50)])
  const sizes = () => Promise.all(refs.map(async (ref) => (await readLayer(page, ref))?.fontSize))
  const size = page.locator('input[aria-label="Font size"]')
  await size.press('ArrowUp')
  expect(await sizes()).toEqual([13, 21])
  await size.fill('m*2')
  await size.press('Enter')
  expect(await sizes()).toEqual([26, 42])
  await undoStep(page)
  await undoStep(page)
  expect(await sizes()).toEqual([12, 20])

  // In a text with several styles, increasing the size changes each of them, and another font family keeps bold words
  // bold
  const words = {
    characters: 'big bold',
    characterStyleIDs: [0, 0, 0, 0, 1, 1, 1, 1],
    styleOverrideTable: [
      { styleID: 1, fontSize: 40, fontName: { family: 'Inter', style: 'Bold', postscript: '' } },
    ],
  }
  await page.evaluate(
    ([ref, textData]) => {
      const { engine, frameQueue } = window.__quorixEditor!
      engine.setProps([ref], { textData })
      engine.setSelection([ref])
      return frameQueue.whenDone()
    },
    [refs[1]!, words] as const,
  )
  await size.press('ArrowUp')
  const node = () => readLayer(page, refs[1]!)
  expect(await node()).toMatchObject({ fontSize: 21, textData: { styleOverrideTable: [{ fontSize: 41 }] } })
  expect(await page.locator('[aria-label="Font family"]').textContent()).toBe('Inter')
  await page.click('[aria-label="Font family"]')
  // a click next to the filter leaves the focus in the search field
  await page.locator('.font-picker-head').click({ position: { x: 200, y: 50 } })
  await app.window.keyboard.type('inter')
  expect(await page.locator('.font-picker input').inputValue()).toBe('inter')
  await page.click('.font-row[data-family="Inter"]')
  const runs = (await node())?.textData?.styleOverrideTable
  expect(runs).toMatchObject([{ fontSize: 41, fontName: { style: 'Bold' } }])

  // shortcuts also change all sizes, both with the layer and with its text selected
  const { keyboard } = app.window
  const bigger = async () => (await node())?.textData?.styleOverrideTable?.map(({ fontSize }) => fontSize)
  const [before] = (await bigger()) ?? []
  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await keyboard.press('Control+Shift+>')
  expect(await bigger()).toEqual([before! + 1])
  await keyboard.press('Enter')
  await keyboard.press('Control+Shift+>')
  await keyboard.press('Control+Shift+8')
  expect(await bigger()).toEqual([before! + 2])
  expect((await node())?.textData?.lines).toMatchObject([{ lineType: 'UNORDERED_LIST' }])
})

test('effects are previewed in the menu, and a drag in their settings is one undo step', async () => {
  const editor = await openEditor(app, 'Effects')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#8080ff')] },
  ])
  const effects = async () => (await readLayer(page, box!))?.effects ?? []
  await page.click('[aria-label="Add effect"]')
  await page.hover('[role=menuitem]:has-text("Inner shadow")')
  await expect.poll(async () => (await effects()).map(({ type }) => type)).toEqual(['INNER_SHADOW'])
  await page.hover('[role=menuitem]:has-text("Noise")')
  await expect.poll(async () => (await effects()).map(({ type }) => type)).toEqual(['NOISE'])
  await app.window.keyboard.press('Escape')
  await expect.poll(effects).toEqual([])
  await page.click('[aria-label="Add effect"]')
  await page.click('[role=menuitem]:has-text("Drop shadow")')
  expect(await effects()).toMatchObject([{ type: 'DROP_SHADOW', radius: 4, offset: { x: 0, y: 4 } }])

  await page.click('[aria-label="Effect settings"]')
  const slider = (await page.locator('[role=slider][aria-label="Blur slider"]').boundingBox())!
  const { mouse, keyboard } = app.window
  const y = slider.y + slider.height / 2
  await mouse.move(slider.x + 10, y)
  await mouse.down()
  await mouse.move(slider.x + slider.width / 2, y, { steps: 6 })
  await expect.poll(async () => (await effects())[0]?.radius).toBeGreaterThan(30)
  await mouse.up()
  await undoStep(page)
  expect((await effects())[0]?.radius).toBe(4)
  // cancelling the drag restores the value
  await mouse.move(slider.x + 10, y)
  await mouse.down()
  await mouse.move(slider.x + slider.width / 2, y, { steps: 6 })
  await keyboard.press('Escape')
  await mouse.up()
  expect((await effects())[0]?.radius).toBe(4)
  expect(await page.locator('[role=slider][aria-label="Blur slider"]').count()).toBe(1)

  // while the settings of a progressive blur are open, its end point can be dragged on the canvas
  await page.click('[role=combobox][aria-label="Effect type"]')
  await page.click('[role=option]:has-text("Layer blur")')
  await page.click('[role=radio]:has-text("Progressive")')
  await editor.drag([350, 200], [350, 150])
  expect((await effects())[0]?.endOffset).toMatchObject({ x: 0.5, y: 0.5 })
  expect(await page.locator('[role=radio]:has-text("Progressive")').count()).toBe(1)
})
