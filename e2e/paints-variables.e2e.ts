import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { type EditorControls, openEditor, publishAndEnableLibrary } from './editor.ts'
import {
  addAndApplyDarkMode,
  createAndSelectLayers,
  readColorsAt,
  readLayer,
  solidPaint,
  translation,
  undoStep,
} from './paints.ts'

let app: Application
beforeAll(async () => {
  app = await startApplication()
})
afterAll(() => app?.stop())

const pixel = async ({ page }: EditorControls, x: number, y: number) => (await readColorsAt(page, [x, y]))[0]

test('a colour becomes a variable, is used by another layer, and follows the mode of the page', async () => {
  const editor = await openEditor(app, 'Modes')
  const { page } = editor
  const [first, second] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#ff0000')] },
    { type: 'ROUNDED_RECTANGLE', transform: translation(200, 0), fillPaints: [solidPaint('#00ff00')] },
  ])
  const select = (...refs: string[]) =>
    page.evaluate((list) => window.__quorixEditor!.engine.setSelection(list), refs)

  await select(first!)
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.click('[aria-label="Create color variable"]')
  await page.locator('[data-ds="Popover"] [aria-label="Close"]').click()
  const pill = page.locator('[data-paints="fillPaints"] [data-bound-variable]')
  expect(await pill.getAttribute('data-bound-variable')).toBe('Color')

  // find the variable by typing, and choose it with Enter
  await select(second!)
  await page.click('[data-styles-button="fill"]')
  await page.locator('.variable-list input').pressSequentially('col')
  await page.locator('.variable-list input').press('Enter')
  expect(await pill.getAttribute('data-bound-variable')).toBe('Color')
  expect(await pixel(editor, 250, 50)).toEqual([255, 0, 0])

  await addAndApplyDarkMode(page, { r: 0, g: 0, b: 1, a: 1 })
  expect(await pixel(editor, 250, 50)).toEqual([0, 0, 255])
  expect(await page.locator('[data-mode-row]').count()).toBe(1)
  await select(second!)
  expect(await pill.locator('.ds-swatch > span').first().getAttribute('style')).toContain('rgb(0, 0, 255)')
  await undoStep(page)
  expect(await pixel(editor, 250, 50)).toEqual([255, 0, 0])

  // one layer can use another mode than its page
  await select(second!)
  await page.click('[aria-label="Apply variable mode"]')
  await page.locator('[role=menuitem]').first().hover()
  await page.click('[role^=menuitem]:has-text("Dark")')
  expect([await pixel(editor, 50, 50), await pixel(editor, 250, 50)]).toEqual([
    [255, 0, 0],
    [0, 0, 255],
  ])
  await page.click('[aria-label="Remove variable mode"]')
  expect(await pixel(editor, 250, 50)).toEqual([255, 0, 0])
})

test('a colour with 50 % opacity keeps it as a variable, with a blend mode, detached and in a shader', async () => {
  const editor = await openEditor(app, 'Half')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#ff0000', 0.5)] },
  ])
  const fills = page.locator('[data-paints="fillPaints"]')
  const fill = async () => (await readLayer(page, box!))!.fillPaints![0]!
  const blend = async (name: string) => {
    await page.getByRole('button', { name: 'Blend mode' }).last().click()
    await page.getByRole('menuitemradio', { name, exact: true }).click()
  }
  const half = await pixel(editor, 50, 50)
  await fills.locator('.ds-color-swatch').click()
  await page.click('[aria-label="Create color variable"]')
  expect(await pixel(editor, 50, 50)).toEqual(half)
  await blend('Darken')
  expect(await fill()).toMatchObject({ blendMode: 'DARKEN', colorVar: expect.anything() })
  await undoStep(page)
  await page.locator('[data-ds="Popover"] [aria-label="Close"]').click()
  await fills.hover()
  await fills.getByRole('button', { name: 'Detach variable' }).click()
  expect(await pixel(editor, 50, 50)).toEqual(half)
  expect(await fills.getByRole('textbox', { name: /opacity/i }).inputValue()).toMatch(/^50/)

  await fills.locator('.ds-color-swatch').click()
  await page.getByRole('radio', { name: 'Shader' }).click()
  await page.getByRole('button', { name: 'Waves' }).click()
  await blend('Multiply')
  expect(await fill()).toMatchObject({ type: 'CUSTOM', blendMode: 'MULTIPLY', opacity: 0.5 })
})

test('binding one corner to another variable keeps the other corners’ variable, in one undo step', async () => {
  const editor = await openEditor(app, 'Radius')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#888888')] },
  ])
  const [large, small] = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    const make = (name: string, value: number) =>
      engine.runCommand('CREATE_VARIABLE', { collection, type: 'FLOAT', name, value }).created[0]!
    return [make('large', 24), make('small', 4)]
  })
  const apply = async (field: string, name: string) => {
    const around = page.locator(`[data-bind-field="${field}"]`)
    await around.hover()
    await around.locator('[aria-label="Apply variable"]').click()
    await page.click(`[data-variable="${name}"]`)
  }
  const bound = () =>
    page.evaluate((ref) => {
      const all = window.__quorixEditor!.engine.boundVariables(ref)
      return Object.fromEntries(all.map(({ target, variable }) => [target, variable]))
    }, box!)

  await apply('CORNER_RADIUS', 'large')
  expect(await bound()).toEqual({ CORNER_RADIUS: large })
  expect((await readLayer(page, box!))?.cornerRadius).toBe(24)
  await page.click('[aria-label="Individual corners"]')
  // the field of a single corner shows the variable of the whole radius, and can be bound to another one
  await page.locator('[data-bind-field="RECTANGLE_TOP_LEFT_CORNER_RADIUS"] .bound-pill-name').click()
  await page.click('[data-variable="small"]')
  expect(await bound()).toEqual({
    RECTANGLE_TOP_LEFT_CORNER_RADIUS: small,
    RECTANGLE_TOP_RIGHT_CORNER_RADIUS: large,
    RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: large,
    RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: large,
  })
  await undoStep(page)
  expect(await bound()).toEqual({ CORNER_RADIUS: large })
})

test('changing a style made from a gradient updates all layers that use it live', async () => {
  const editor = await openEditor(app, 'Styles')
  const { page } = editor
  const stops = [
    { position: 0, color: { r: 1, g: 0, b: 0, a: 1 } },
    { position: 1, color: { r: 0, g: 0, b: 1, a: 1 } },
  ]
  const gradient = { ...solidPaint('#000000'), type: 'GRADIENT_LINEAR' as const, color: undefined, stops }
  const refs = await createAndSelectLayers(
    editor,
    Array.from({ length: 50 }, (_, i) => ({
      type: 'ROUNDED_RECTANGLE' as const,
      size: { x: 20, y: 20 },
      transform: translation((i % 10) * 30, Math.floor(i / 10) * 30),
      fillPaints: [gradient],
    })),
  )
  await page.click('[data-styles-button="fill"]')
  await page.click('[aria-label="Create style"]')
  await page.locator('[data-create-style] input').fill('Brand/Dawn')
  await page.locator('[data-create-style] input').press('Enter')
  const applied = page.locator('[data-applied-style="Brand/Dawn"]')
  await applied.locator('button').first().click()

  await page.click('[data-edit-style] ~ .style-values .ds-color-swatch')
  const firsts = () =>
    page.evaluate((list) => {
      const nodes = window.__quorixEditor!.engine.readNodes(list, { fields: ['fillPaints'] })
      return [...new Set(nodes.map(({ fillPaints }) => fillPaints?.[0]?.stops?.[0]?.position))]
    }, refs)
  expect(await firsts()).toEqual([0])
  const stop = (await page.locator('.ds-stop').first().boundingBox())!
  const { mouse } = app.window
  await mouse.move(stop.x + stop.width / 2, stop.y + stop.height / 2)
  await mouse.down()
  await mouse.move(stop.x + stop.width / 2 + 50, stop.y + stop.height / 2, { steps: 5 })
  const [dragged] = await firsts()
  expect(dragged).toBeGreaterThan(0.1)
  await mouse.up()
  await undoStep(page)
  expect(await firsts()).toEqual([0])
  expect((await readLayer(page, refs[49]!))?.styleIdForFill?.guid).toBeTruthy()
})

test('the editor of a colour style shows, changes and detaches its variable', async () => {
  const editor = await openEditor(app, 'Style of a variable')
  const { page } = editor
  const [box] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#888888')] },
  ])
  await page.evaluate((ref) => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    const make = (name: string, value: object) =>
      engine.runCommand('CREATE_VARIABLE', { collection, type: 'COLOR', name, value }).created[0]!
    const sea = make('sea', { r: 0, g: 0, b: 1, a: 1 })
    make('leaf', { r: 0, g: 1, b: 0, a: 1 })
    engine.runCommand('BIND_VARIABLE', { refs: [ref], target: 'fillPaints[0].color', variable: sea })
  }, box!)
  await page.click('[data-styles-button="fill"]')
  await page.click('[aria-label="Create style"]')
  await page.locator('[data-create-style] input').fill('Water')
  await page.locator('[data-create-style] input').press('Enter')
  // the swatch shows the colour in the mode of the selected layer, which isn't the default mode here
  const disc = page.locator('[data-applied-style="Water"] .ds-swatch > span')
  const color = () => disc.evaluate((element) => getComputedStyle(element).backgroundColor)
  expect(await color()).toBe('rgb(0, 0, 255)')
  await page.evaluate(
    (refs) => {
      const { engine } = window.__quorixEditor!
      const collection = engine.variableCollections()[0]!.id
      const [mode] = engine.runCommand('ADD_VARIABLE_MODE', { collection, name: 'Night' }).created
      const sea = engine.variables().find(({ name }) => name === 'sea')!.id
      engine.runCommand('SET_VARIABLE_VALUE', { variable: sea, mode, value: { r: 1, g: 0, b: 0, a: 1 } })
      engine.runCommand('SET_VARIABLE_MODE', { refs, collection, mode })
    },
    [box!],
  )
  await expect.poll(color).toBe('rgb(255, 0, 0)')
  await undoStep(page)
  await page.click('[data-applied-style="Water"] button')

  const pill = page.locator('.style-values [data-bound-variable]')
  expect(await pill.getAttribute('data-bound-variable')).toBe('sea')
  await pill.locator('.bound-pill-name').click()
  await page.click('[data-variable="leaf"]')
  expect(await pill.getAttribute('data-bound-variable')).toBe('leaf')
  expect(await pixel(editor, 50, 50)).toEqual([0, 255, 0])
  await undoStep(page)
  expect(await pixel(editor, 50, 50)).toEqual([0, 0, 255])
  await pill.hover()
  await pill.getByRole('button', { name: 'Detach variable' }).click()
  expect(await pill.count()).toBe(0)
  expect(await pixel(editor, 50, 50)).toEqual([0, 0, 255])
})

test('a variable sets the number of columns of a layout grid', async () => {
  const editor = await openEditor(app, 'Columns')
  const { page } = editor
  const [frame] = await createAndSelectLayers(editor, [
    {
      type: 'FRAME',
      transform: translation(0, 0),
      size: { x: 400, y: 200 },
      fillPaints: [solidPaint('#ffffff')],
    },
  ])
  const variable = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    return engine.runCommand('CREATE_VARIABLE', { collection, type: 'FLOAT', name: 'columns', value: 4 })
      .created[0]!
  })
  await page.click('[aria-label="Add layout guide"]')
  await page.click('[aria-label="Layout guide settings"]')
  await page.click('[role=combobox][aria-label="Layout guide type"]')
  await page.click('[role=option]:has-text("Columns")')
  const count = page.locator('.form-row:has-text("Count") .variable-field')
  await count.hover()
  await count.locator('[aria-label="Apply variable"]').click()
  await page.click('[data-variable="columns"]')
  const guide = async () => (await readLayer(page, frame!))?.layoutGrids?.[0]
  expect(await guide()).toMatchObject({ pattern: 'STRIPES', numSections: 4 })
  await page.evaluate((id) => {
    const { engine } = window.__quorixEditor!
    const mode = engine.variableCollections()[0]!.modes[0]!.modeId
    engine.runCommand('SET_VARIABLE_VALUE', { variable: id, mode, value: 6 })
  }, variable)
  expect(await guide()).toMatchObject({ numSections: 6 })
  await expect.poll(() => count.innerText()).toBe('6')
})

test('colours of shadows and of the selection can be bound to variables, and picking a colour removes the binding', async () => {
  const editor = await openEditor(app, 'Shadows')
  const { page } = editor
  const effects = [
    { type: 'DROP_SHADOW' as const, color: { r: 0, g: 0, b: 0, a: 1 }, radius: 4, visible: true },
  ]
  const [first] = await createAndSelectLayers(
    editor,
    ['#ff0000', '#ff0000', '#00ff00'].map((color, n) => ({
      type: 'ROUNDED_RECTANGLE',
      transform: translation(120 * n, 0),
      fillPaints: [solidPaint(color)],
      effects,
    })),
  )
  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    const value = { r: 0, g: 0, b: 1, a: 1 }
    engine.runCommand('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'brand', value })
  })
  const takeBrand = async () => {
    await page.getByRole('tab', { name: 'Libraries' }).click()
    await page.click('[data-variable="brand"]')
  }
  await page.click('[aria-label="Effect settings"]')
  await page.click('[data-ds="Popover"] .ds-color-swatch')
  await takeBrand()
  await page.waitForSelector('[data-ds="Popover"] [data-bound-variable="brand"]')
  expect((await readLayer(page, first!))?.effects?.[0]?.color).toMatchObject({ b: 1 })
  await page.click('[data-ds="Popover"] [aria-label="Close"]')

  const fills = async () => [await pixel(editor, 50, 50), await pixel(editor, 170, 50)].flat()
  await page.getByRole('button', { name: 'Solid color hex: FF0000' }).click()
  await takeBrand()
  expect(await fills()).toEqual([0, 0, 255, 0, 0, 255])
  await page.getByRole('tab', { name: 'Custom' }).click()
  const typed = page.locator('[data-ds="ColorPicker"] input[value="0000FF"]')
  await typed.fill('FFFF00')
  await app.window.keyboard.press('Enter')
  expect(await fills()).toEqual([255, 255, 0, 255, 255, 0])
  await undoStep(page)
  await undoStep(page)
  expect(await fills()).toEqual([255, 0, 0, 255, 0, 0])
})

test('a variable and a style of a library can be chosen before the file has copies of them', async () => {
  const library = await openEditor(app, 'Kit')
  await library.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const make = (name: 'CREATE_VARIABLE_COLLECTION' | 'CREATE_VARIABLE' | 'CREATE_STYLE', args: object) =>
      engine.runCommand(name, { ...args }).created[0]!
    const color = (r: number, g: number, b: number) => ({ r, g, b, a: 1 })
    const collection = make('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
    const base = make('CREATE_VARIABLE', {
      collection,
      type: 'COLOR',
      name: 'base/blue',
      value: color(0, 0, 1),
    })
    make('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'accent', value: { alias: base } })
    make('CREATE_VARIABLE', { collection, type: 'FLOAT', name: 'round', value: 12 })
    const mode = engine.runCommand('ADD_VARIABLE_MODE', { collection, name: 'Dark' }).created[0]!
    engine.runCommand('SET_VARIABLE_VALUE', { variable: base, mode, value: color(1, 0, 1) })
    const style = make('CREATE_STYLE', { type: 'FILL', name: 'Brand/Leaf' })
    engine.setProps([style], {
      fillPaints: [{ type: 'SOLID', color: color(0, 1, 0), opacity: 1, visible: true }],
    })
  })
  const editor = await openEditor(app, 'Uses the kit')
  const { page } = editor
  const [first, second] = await createAndSelectLayers(editor, [
    { type: 'ROUNDED_RECTANGLE', transform: translation(0, 0), fillPaints: [solidPaint('#ff0000')] },
    { type: 'ROUNDED_RECTANGLE', transform: translation(200, 0), fillPaints: [solidPaint('#ff0000')] },
  ])
  await publishAndEnableLibrary(library, editor)
  const select = (...refs: string[]) =>
    page.evaluate((list) => window.__quorixEditor!.engine.setSelection(list), refs)

  await select(first!)
  await page.click('[data-styles-button="fill"]')
  const accent = page.locator('[data-variable="accent"][data-library="Kit"]')
  expect(await accent.locator('.ds-swatch > span').first().getAttribute('style')).toContain('rgb(0, 0, 255)')
  await accent.click()
  const pill = page.locator('[data-paints="fillPaints"] [data-bound-variable]')
  expect(await pill.getAttribute('data-bound-variable')).toBe('accent')
  expect(await pixel(editor, 50, 50)).toEqual([0, 0, 255])

  await select()
  await page.click('[aria-label="Apply variable mode"]')
  await page.locator('[role=menuitem]:has-text("Theme")').hover()
  await page.click('[role^=menuitem]:has-text("Dark")')
  expect(await pixel(editor, 50, 50)).toEqual([255, 0, 255])
  await page.locator('[data-mode-row="Theme"]').waitFor()
  await page.click('[aria-label="Remove variable mode"]')
  expect(await pixel(editor, 50, 50)).toEqual([0, 0, 255])
  await undoStep(page)
  await undoStep(page)

  await select(second!)
  await page.click('[data-styles-button="fill"]')
  await page.click('[data-style="Brand/Leaf"]')
  await page.waitForSelector('[data-applied-style="Brand/Leaf"]')
  expect(await pixel(editor, 250, 50)).toEqual([0, 255, 0])

  // undo the two changes, which leaves the copies of the library's assets in the file
  await undoStep(page)
  await undoStep(page)
  expect([await pixel(editor, 50, 50), await pixel(editor, 250, 50)]).toEqual([
    [255, 0, 0],
    [255, 0, 0],
  ])

  // the colour picker also lists the colours of the library
  await select(second!)
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.click('[role=combobox]:has-text("On this page")')
  await page.click('[role=option]:has-text("Kit")')
  expect(await page.locator('.ds-swatch-grid button').count()).toBe(2)
})
