import { mkdirSync } from 'node:fs'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, publishAndEnableLibrary } from './editor.ts'
import { createPanelControls } from './panel.ts'

let app: Application | undefined
afterEach(() => app?.stop())

/** Places the page's origin on a part of the canvas that panels don't cover. */
const CAMERA = { x: 320, y: 120, zoom: 1 }
type Point = [number, number]

/**
 * Returns functions that work as a designer does: with tools, mouse and keyboard on the canvas, and with the fields and
 * buttons of the panel.
 */
async function designerActions(editor: EditorControls) {
  const { page } = editor
  const { keyboard } = app!.window
  const panel = createPanelControls(page, app!.window)
  const at = ([x, y]: Point): Point => [CAMERA.x + x, CAMERA.y + y]
  const boxOf = (ref: string) => page.evaluate((id) => window.__quorixEditor!.engine.pageBox([id])!, ref)
  await page.waitForSelector('.design-panel')
  await page.evaluate((camera) => window.__quorixEditor!.engine.setCamera(camera), CAMERA)
  const hands = {
    ...panel,
    settled: () => page.evaluate(() => window.__quorixEditor!.frameQueue.whenDone()),
    click: (x: number, y: number) => editor.click(...at([x, y])),
    async draw(key: string, from: Point, to: Point): Promise<string> {
      const [before] = await hands.selection()
      await keyboard.press(key)
      await editor.drag(at(from), at(to))
      return waitUntil('a drawn layer', async () => {
        const [made] = await hands.selection()
        return made === before ? null : made
      })
    },
    /** Selects the deepest layer near the upper left corner of the given layer. */
    async pick(ref: string) {
      const { x, y } = await boxOf(ref)
      await keyboard.down('Control')
      await hands.click(x + 4, y + 4)
      await keyboard.up('Control')
      await expect.poll(hands.selection).toEqual([ref])
      await hands.settled()
    },
    /** Selects a layer by clicking its row in the layers panel. */
    async row(name: string) {
      await page.locator('[data-ds="LayerRow"]', { hasText: name }).first().click()
      await hands.settled()
    },
    /** Types into a field, in the panel or in a popover. */
    async fill(label: string, text: string) {
      await page.getByRole('textbox', { name: label, exact: true }).fill(text)
      await keyboard.press('Enter')
      await hands.settled()
    },
    async menu(button: string, item: string) {
      await panel.button(button).first().click()
      await page.getByRole('menu').getByText(item, { exact: true }).click()
      await hands.settled()
    },
    /** Returns the texts of an instance's text layers and the names of its other visible layers. */
    shows: (ref: string) =>
      page.evaluate((id) => {
        const rows = window.__quorixEditor!.engine.readNodes([id], { subtree: true })
        return rows
          .filter(({ visible }) => visible !== false)
          .map(({ name, textData }) => textData?.characters ?? name)
          .join(', ')
      }, ref),
    variants: () =>
      page.evaluate(() => {
        const { engine, store } = window.__quorixEditor!
        const rows = engine.readNodes([store.page], { subtree: true })
        const set = rows.find(({ isStateGroup }) => isStateGroup)
        return Object.fromEntries(
          rows
            .filter(({ parentIndex }) => set && parentIndex?.guid === set.guid)
            .map(({ name, guid }) => [name, guid]),
        )
      }),
    async shot(name: string) {
      if (!process.env.SHOTS) return
      mkdirSync(process.env.SHOTS, { recursive: true })
      await app!.window.screenshot({ path: `${process.env.SHOTS}/${name}.png` })
    },
  }
  return hands
}

test('a component set is created, used, changed, deleted and restored through the interface', {
  timeout: 600_000,
}, async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Buttons')
  const { page } = editor
  const { keyboard, mouse } = app.window
  const hands = await designerActions(editor)
  const { panel, button, node, pick, row, fill, menu, shows, variants, settled, shot } = hands
  await waitUntil('the faces', () =>
    page.evaluate(() => Number(window.__quorixEditor!.engine.stats().faces) > 0),
  )
  await hands.click(400, 500)

  // create two icon components, and a button with an icon, a text, a badge and a slot
  for (const [key, x, name] of [
    ['o', 0, 'Icons/Dot'],
    ['r', 40, 'Icons/Box'],
  ] as const) {
    await hands.draw(key, [x, 0], [x + 16, 16])
    await keyboard.press('Control+Alt+k')
    await fill('Component name', name)
  }
  await hands.draw('f', [0, 60], [260, 100])
  await hands.draw('f', [200, 66], [250, 94])
  await hands.draw('r', [170, 72], [186, 88])
  await keyboard.press('t')
  await hands.click(60, 72)
  await keyboard.type('Save')
  await keyboard.press('Escape')
  await row('Icons/Dot')
  await keyboard.press('Control+c')
  await row('Frame 1')
  await keyboard.press('Control+v')
  await expect.poll(async () => (await node((await hands.selection())[0]!)).type).toBe('INSTANCE')
  await row('Frame 1')
  await keyboard.press('Shift+a')
  await keyboard.press('Control+Alt+k')
  await settled()
  await fill('Component name', 'Button')

  // create the component's properties
  for (const [layer, type, name] of [
    ['Save', 'text', 'Words'],
    ['Rectangle 2', 'boolean', 'Badge'],
  ] as const) {
    await row(layer)
    await button(`Create ${type} property`).click()
    await page
      .getByRole('dialog')
      .getByRole('button', { name: `Create ${type} property` })
      .click()
    await fill('Name', name)
  }
  await row('Icons/Dot')
  await menu('Create instance swap property', 'Create instance swap property…')
  await fill('Name', 'Icon')
  await row('Frame 2')
  await button('Convert to slot').click()
  await row('Button')
  await panel.locator('[data-property="Frame 2"] .definition-main').dblclick()
  await fill('Property name', 'More')
  await menu('Create property', 'Slot')
  await fill('Name', 'Below')
  await panel.locator('[data-property="Below"]').waitFor()
  await keyboard.press('Control+z')

  // create variants for two sizes and two states
  await button('Add variant').click()
  await settled()
  await button('Edit property name for Property').click()
  await fill('Property name for Property', 'Size')
  await fill('Edit property value for Size', 'Large')
  await fill('Edit property value for Size', 'a=b, c')
  expect(Object.keys(await variants())).toEqual(['Size=Default', 'Size=Large'])
  await button('Select component').click()
  await settled()
  await menu('Create property', 'Variant')
  await page.getByRole('textbox', { name: 'Value', exact: true }).fill('Rest')
  await fill('Name', 'State')
  await panel.locator('[data-property="Size"] .definition-main').click()
  await fill('Value 1', 'Small')
  await keyboard.press('Escape')
  for (const size of ['Small', 'Large']) {
    await button('Add variant').click()
    await settled()
    await menu('Values of Size', size)
    await menu('Values of State', 'Add new…')
    await expect(
      page.getByRole('textbox', { name: 'Edit property value for State' }).inputValue(),
    ).resolves.toBe('')
    await keyboard.type('Hover')
    await keyboard.press('Enter')
    await settled()
  }
  const made = await variants()
  expect(Object.keys(made)).toEqual([
    'Size=Small, State=Rest',
    'Size=Large, State=Rest',
    'Size=Small, State=Hover',
    'Size=Large, State=Hover',
  ])
  await shot('set')

  // layers that are edited in several variants at once can be bound to one property together
  const last = await hands.selection()
  await button('Multi-edit variants').click()
  await page.evaluate((variant) => {
    const { engine } = window.__quorixEditor!
    const text = engine.readNodes([variant], { subtree: true }).find(({ type }) => type === 'TEXT')
    engine.setSelection([text!.guid])
  }, last[0]!)
  await expect.poll(async () => (await hands.selection()).length).toBe(4)
  await panel.getByRole('button', { name: 'Words', exact: true }).waitFor()
  await button('Multi-edit variants').click()
  await page.evaluate((refs) => window.__quorixEditor!.engine.setSelection(refs), last)

  // hovering over a property highlights its layers in every variant, and dragging changes the order of properties
  await button('Select component').click()
  await settled()
  const [set] = (await hands.selection()) as [string]
  const middle = async (name: string): Promise<Point> => {
    const { x, y, height } = (await panel.locator(`[data-property="${name}"]`).boundingBox())!
    return [x + 60, y + height / 2]
  }
  const [fromX, fromY] = await middle('More')
  const [toX, toY] = await middle('Words')
  await mouse.move(fromX, fromY)
  await shot('pointed-out')
  await mouse.down()
  await mouse.move(toX, toY - 8, { steps: 4 })
  await mouse.up()
  await expect
    .poll(() => panel.locator('.definition-name').allTextContents())
    .toEqual(['Size', 'State', 'More', 'Words', 'Badge', 'Icon'])

  // add a description and a link to the documentation
  await button('Component configuration').click()
  await page.getByRole('textbox', { name: 'Description' }).click()
  await keyboard.type('Use ')
  await keyboard.press('Control+b')
  await keyboard.type('one')
  await keyboard.press('Control+b')
  await keyboard.type(' a view, not 2*3*4')
  await fill('Link to documentation', 'javascript:alert(1)')
  await fill('Link to documentation', 'https://docs.example/button')
  await shot('configuration')
  await keyboard.press('Escape')
  expect(await node(set)).toMatchObject({
    description: 'Use **one** a view, not 2\\*3\\*4',
    symbolLinks: [{ uri: 'https://docs.example/button' }],
  })

  // create ten instances
  await pick(made['Size=Small, State=Rest']!)
  await keyboard.press('Control+c')
  await hands.click(450, 350)
  await keyboard.press('Control+v')
  const buttons: string[] = []
  for (let i = 0; i < 10; i++) {
    if (i > 0) await keyboard.press('Control+d')
    await expect.poll(async () => buttons.includes((await hands.selection())[0]!)).toBe(false)
    buttons.push((await hands.selection())[0]!)
    await settled()
    await hands.type('X-position', '320')
    await hands.type('Y-position', String(i * 46 - 20))
  }
  const [first, sent, plain] = buttons as [string, string, string]

  // override the variant, text, icon and badge of one instance, and fill its slot
  await pick(sent)
  await panel.getByRole('combobox', { name: 'State' }).click()
  await page.getByRole('option', { name: 'Hover' }).click()
  await settled()
  await fill('Words', 'Send')
  await panel.getByRole('switch', { name: 'Badge' }).click()
  await button('Icon: Dot').click()
  await page.getByRole('menuitemradio', { name: 'Box' }).click()
  await settled()
  await button('Add instances').click()
  await shot('picker')
  await page.getByRole('searchbox', { name: 'Search' }).last().fill('icons dot')
  await page.getByRole('menuitemradio', { name: 'Dot' }).click()
  await settled()
  expect(await hands.selection()).toEqual([sent])
  await shot('instance')
  const changed = 'Button, Send, Icons/Box, Rectangle 1, Frame 2, Icons/Dot, Ellipse 1'
  const untouched = 'Button, Save, Icons/Dot, Ellipse 1, Rectangle 2, Frame 2'
  expect([await shows(sent), await shows(plain)]).toEqual([changed, untouched])

  // a change to the component reaches the instance, whose overrides stay
  await pick(made['Size=Small, State=Hover']!)
  await hands.type('Corner radius', '8')
  await expect.poll(async () => (await node(sent)).cornerRadius).toBe(8)
  expect(await shows(sent)).toBe(changed)

  // resetting an instance is one undo step, and a detached instance becomes a frame
  await pick(sent)
  await menu('More actions', 'Reset instance')
  expect(await shows(sent)).toBe(untouched)
  await keyboard.press('Control+z')
  await expect.poll(() => shows(sent)).toBe(changed)
  await pick(buttons[9]!)
  await menu('More actions', 'Detach instance')
  expect((await node((await hands.selection())[0]!)).type).toBe('FRAME')

  // delete a variant, then the whole component set, and restore them from an instance
  await pick(made['Size=Small, State=Hover']!)
  await keyboard.press('Delete')
  await pick(sent)
  await shot('missing-variant')
  await button('Reset to default').click()
  await expect.poll(async () => (await node(sent)).cornerRadius ?? 0).toBe(0)
  await keyboard.press('Control+z')
  await keyboard.press('Control+z')
  await expect.poll(async () => Object.keys(await variants()).length).toBe(4)
  await row('Icons/Dot')
  await page.locator('[data-ds="LayerRow"]', { hasText: 'Button' }).last().click()
  await expect.poll(hands.selection).toEqual([set])
  await keyboard.press('Delete')
  await expect.poll(variants).toEqual({})
  await pick(first)
  await shot('deleted-main')
  await button('Restore component').click()
  await expect.poll(variants).toEqual(made)
  expect([await shows(sent), await shows(first)]).toEqual([changed, untouched])

  const before = await editor.readDocument()
  await editor.waitUntilSaved()
  app = await app.restart()
  const again = await openEditor(app, 'Buttons', editor.fileKey)
  expect(await again.readDocument()).toEqual(before)
  await again.page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), sent)
  await expect.poll(() => again.page.getByRole('textbox', { name: 'Words' }).inputValue()).toBe('Send')

  // in another file, selecting a component in the picker copies it from its library
  const screen = await openEditor(app, 'Screen')
  await publishAndEnableLibrary(again, screen)
  const user = await designerActions(screen)
  await user.click(400, 500)
  await user.draw('r', [0, 0], [40, 40])
  await app.window.keyboard.press('Control+Alt+k')
  await user.settled()
  await app.window.keyboard.press('Control+c')
  await user.click(200, 200)
  await app.window.keyboard.press('Control+v')
  await user.button(/^Swap instance/).click()
  await screen.page.getByRole('searchbox', { name: 'Search' }).last().fill('button')
  await screen.page.getByRole('menuitemradio', { name: 'Button' }).click()
  await expect.poll(async () => user.shows((await user.selection())[0]!)).toBe(untouched)
  await user.shot('library')
  const main = user.panel.getByRole('button', { name: 'Go to main component' })
  expect(await main.innerText()).toBe('Buttons')
  await main.click()
  const chosen = () =>
    again.page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      return engine.getSelection().refs.map((ref) => engine.readNode(ref)!.type)
    })
  await expect.poll(chosen).toEqual(['SYMBOL'])
})
