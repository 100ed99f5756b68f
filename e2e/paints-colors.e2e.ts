import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { createAndSelectLayers, readLayer, solidPaint, translation, undoStep } from './paints.ts'

let app: Application
beforeAll(async () => {
  app = await startApplication()
})
afterAll(() => app?.stop())

const swatch = '[data-paints="fillPaints"] .ds-color-swatch'

test('changes to a gradient on the canvas appear in the picker, and the other way round', async () => {
  const editor = await openEditor(app, 'Gradient')
  const { page } = editor
  const [star] = await createAndSelectLayers(editor, [
    {
      type: 'STAR',
      size: { x: 200, y: 200 },
      transform: translation(0, 0),
      fillPaints: [solidPaint('#ff0000')],
    },
  ])
  await page.click(swatch)
  await page.click('[role=radio][aria-label="Gradient"]')
  const paint = async () => (await readLayer(page, star!))?.fillPaints?.[0]
  expect((await paint())?.type).toBe('GRADIENT_LINEAR')

  // The gradient's line runs down the middle of the layer. Pressing on it adds a stop, which the picker also shows and
  // selects
  const stops = page.locator('.ds-stop[aria-label^="Stop at"]')
  const shown = () =>
    stops.evaluateAll((buttons) => buttons.map((button) => button.getAttribute('aria-label')))
  expect(await shown()).toEqual(['Stop at 0%', 'Stop at 100%'])
  await editor.drag([400, 200], [400, 250])
  await expect.poll(shown).toContain('Stop at 75%')
  expect((await paint())?.stops?.[1]?.position).toBeCloseTo(0.75, 2)
  expect(await page.locator('.ds-stop[aria-pressed="true"]').getAttribute('aria-label')).toBe('Stop at 75%')

  // dragging the end of the gradient's line keeps the picker open and changes the layer's gradient
  const { transform } = (await paint()) ?? {}
  await editor.drag([400, 300], [500, 300])
  expect((await paint())?.transform).not.toEqual(transform)
  expect(await page.locator('.ds-picker').count()).toBe(1)
  await undoStep(page)
  expect((await paint())?.transform).toEqual(transform)

  // four rotations by 90° give the original gradient
  const rotate = page.getByRole('button', { name: 'Rotate 90°' })
  await rotate.click()
  expect((await paint())?.transform).not.toEqual(transform)
  for (let i = 0; i < 3; i++) await rotate.click()
  expect((await paint())?.transform).toEqual(transform)

  // Escape first cancels typing or dragging, and only the next press closes the picker
  const position = page.locator('.ds-picker').getByRole('textbox', { name: 'Position' }).first()
  await position.fill('7')
  await position.press('Escape')
  expect([await position.inputValue(), await page.locator('.ds-picker').count()]).toEqual(['0%', 1])
  const { keyboard, mouse } = app.window
  await editor.moveTo(400, 300)
  await mouse.down()
  await editor.moveTo(500, 300)
  expect((await paint())?.transform).not.toEqual(transform)
  await keyboard.press('Escape')
  await mouse.up()
  expect((await paint())?.transform).toEqual(transform)
  expect(await page.locator('.ds-picker').count()).toBe(1)
  await keyboard.press('Escape')
  expect(await page.locator('.ds-picker').count()).toBe(0)
})

test('the colour of 200 icons changes live, and is restored in one undo step', async () => {
  const editor = await openEditor(app, 'Icons')
  const { page } = editor
  const icons = Array.from({ length: 200 }, (_, i) => ({
    type: i % 2 ? ('ELLIPSE' as const) : ('ROUNDED_RECTANGLE' as const),
    size: { x: 16, y: 16 },
    transform: translation((i % 20) * 20, Math.floor(i / 20) * 20),
    fillPaints: [solidPaint('#1e1e1e'), ...(i % 4 ? [] : [solidPaint('#00aa55', 0.5)])],
  }))
  const refs = await createAndSelectLayers(editor, icons)
  const colors = () =>
    page.evaluate((ids) => {
      const nodes = window.__quorixEditor!.engine.readNodes(ids, { fields: ['fillPaints'] })
      const text = ({ r, g, b } = { r: 0, g: 0, b: 0 }) => [r, g, b].map((c) => Math.round(c * 255)).join()
      return [...new Set(nodes.map(({ fillPaints }) => text(fillPaints?.[0]?.color)))]
    }, refs)

  const row = page.locator('section[aria-label="Selection colors"] [data-color="#1e1e1e"]')
  expect(await row.getAttribute('data-uses')).toBe('200')
  await row.locator('.ds-color-swatch').click()
  // while the colour is dragged in the picker, every icon changes before the button is released
  const square = (await page.locator('.ds-picker-area > :first-child').boundingBox())!
  const frame = (await (await page.frameElement()).boundingBox())!
  const { mouse } = app.window
  const point = (x: number, y: number) => [square.x + square.width * x, square.y + square.height * y] as const
  expect(square.x).toBeGreaterThan(frame.x)
  await mouse.move(...point(0.2, 0.8))
  await mouse.down()
  await mouse.move(...point(0.5, 0.3), { steps: 5 })
  await expect.poll(colors).not.toEqual(['30,30,30'])
  expect(await colors()).toHaveLength(1)
  await mouse.up()
  const [chosen] = await colors()
  expect(chosen).not.toBe('30,30,30')

  expect(await undoStep(page)).toBe(true)
  expect(await colors()).toEqual(['30,30,30'])
  // a typed colour is also one undo step, and the icons' other colour stays
  const field = row.locator('input').first()
  await field.fill('f80')
  await field.press('Enter')
  expect(await colors()).toEqual(['255,136,0'])
  expect((await readLayer(page, refs[0]!))?.fillPaints?.[1]).toMatchObject({ opacity: 0.5 })
  await undoStep(page)
  expect(await colors()).toEqual(['30,30,30'])

  // in a selected frame, only visible layers are counted
  await app.window.keyboard.press('Control+Alt+G')
  await page.evaluate((ref) => window.__quorixEditor!.engine.setProps([ref], { visible: false }), refs[1]!)
  await expect.poll(() => row.getAttribute('data-uses')).toBe('199')
})
