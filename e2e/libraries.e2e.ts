import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil, waitUntilMouseReaches } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await new Promise((done) => setTimeout(done, 600))
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

/** Opens a file or brings its tab to the front, and waits until the mouse reaches it. */
async function open(name: string, fileKey?: string): Promise<EditorControls> {
  const editor = await openEditor(app, name, fileKey)
  await editor.page.waitForSelector('[role=toolbar]')
  await waitUntilMouseReaches(app, editor.page)
  return editor
}

/** Waits until the page shows this text, which may appear late or in a toast behind another one. */
const waitForText = ({ page }: EditorControls, text: string) =>
  waitUntil(`“${text}”`, () => page.evaluate((words) => document.body.innerText.includes(words), text))

const press = ({ page }: EditorControls, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).first().click()

async function publish(editor: EditorControls, leftOut: string[] = []) {
  await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ publishOpen: true }))
  await editor.page.waitForSelector('[data-change]')
  for (const name of leftOut) await editor.page.locator(`[data-change="${name}"] input`).uncheck()
  await press(editor, /^Publish \d+ changes?$/)
  await waitForText(editor, 'Library published')
}

const selected = ({ page }: EditorControls) =>
  page.evaluate(() => window.__quorixEditor!.selectedNodes()[0] ?? null)

/** Returns the colour of the first layer that has a fill, for example of the shape in a component. */
const firstFillColor = ({ page }: EditorControls, ref: string) =>
  page.evaluate((id) => {
    const layers = window.__quorixEditor!.engine.readNodes([id], { subtree: true })
    const found = layers.flatMap(({ fillPaints }) => fillPaints?.[0]?.color ?? [])[0]
    return found && [found.r, found.g, found.b].map((part) => Math.round(part * 255)).join()
  }, ref)

test('a library is published, used and updated, and its users keep their overrides, also after a restart', async () => {
  app = await startApplication()
  const { keyboard, mouse } = app.window
  const kit = await open('Kit')
  const made = await kit.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const create = (name: Parameters<typeof engine.runCommand>[0], args: object) =>
      engine.runCommand(name, args as Record<string, unknown>).created[0]!
    const style = create('CREATE_STYLE', { type: 'FILL', name: 'Brand' })
    const paint = { type: 'SOLID', color: { r: 0, g: 0, b: 1, a: 1 }, opacity: 1, visible: true } as const
    engine.setProps([style], { fillPaints: [paint] })
    const heading = create('CREATE_STYLE', { type: 'TEXT', name: 'Heading' })
    engine.setProps([heading], { fontSize: 32 })
    const collection = create('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
    const accent = create('CREATE_VARIABLE', {
      collection,
      type: 'COLOR',
      name: 'accent',
      value: { r: 1, g: 0, b: 0, a: 1 },
    })
    return { style, heading, collection, accent }
  })
  // create a button with two variants that use the accent colour, and an icon
  await keyboard.press('r')
  await kit.drag([500, 200], [620, 240])
  await kit.page.evaluate(({ accent }) => {
    const { engine } = window.__quorixEditor!
    const [ref] = engine.getSelection().refs
    engine.runCommand('BIND_VARIABLE', { refs: [ref], target: 'fillPaints[0].color', variable: accent })
    engine.setProps([ref!], { name: 'Button' })
  }, made)
  await keyboard.press('Control+Alt+K')
  await kit.page.evaluate(() => void window.__quorixEditor!.engine.runCommand('ADD_VARIANT', {}))
  await keyboard.press('Escape')
  await keyboard.press('Escape')
  await keyboard.press('o')
  await kit.drag([800, 200], [840, 240])
  await kit.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.setProps(engine.getSelection().refs, { name: 'Dot' })
  })
  await keyboard.press('Control+Alt+K')

  // publishing a file in Drafts first creates a folder for it
  await keyboard.press('Alt+2')
  await press(kit, 'Libraries')
  await press(kit, 'Publish…')
  await saveScreenshot('01-move')
  await press(kit, 'Create folder and move')
  await kit.page.waitForSelector('[data-change]')
  await saveScreenshot('02-publish')
  await press(kit, /^Publish \d+ changes$/)
  await waitForText(kit, 'Library published')

  // removing the library and publishing it again restores it, so that other files still find it
  await press(kit, 'Libraries')
  await press(kit, 'Remove library')
  await kit.page.getByRole('button', { name: 'Remove library' }).last().click()
  await waitForText(kit, 'Library unpublished')
  await press(kit, 'Publish…')
  await press(kit, 'Publish')
  await waitForText(kit, 'Library published')

  const screens = await open('Screens')
  await keyboard.press('Alt+2')
  await press(screens, 'Libraries')
  await screens.page.locator('.library-tile').click()
  await saveScreenshot('03-preview')
  await press(screens, 'Add to file')
  await waitForText(screens, 'Added Kit to this file')
  await keyboard.press('Escape')
  await screens.page.locator('.library-card', { hasText: 'Kit' }).click()
  await saveScreenshot('04-assets')
  const tile = (await screens.page.getByRole('button', { name: 'Button', exact: true }).boundingBox())!
  await mouse.move(tile.x + 30, tile.y + 30)
  await mouse.down()
  await mouse.move(700, 300, { steps: 10 })
  await mouse.up()
  await waitUntil('the instance', async () => (await selected(screens))?.type === 'INSTANCE')
  await saveScreenshot('05-dropped')
  const instance = (await selected(screens))!
  expect(await firstFillColor(screens, instance.guid)).toBe('255,0,0')

  // override the instance's opacity, which must survive all later updates
  await screens.page.evaluate((ref) => {
    window.__quorixEditor!.engine.setProps([ref], { opacity: 0.5 })
  }, instance.guid)
  await keyboard.press('Escape')
  await keyboard.press('r')
  await screens.drag([700, 500], [800, 560])
  const box = (await selected(screens))!.guid
  await screens.page.getByRole('button', { name: /^Fill, Apply styles/ }).click()
  await saveScreenshot('06-styles')
  await screens.page.getByText('Brand', { exact: true }).click()
  await waitUntil('the style', async () => (await firstFillColor(screens, box)) === '0,0,255')
  const before = await screens.readDocument()
  await screens.waitUntilSaved()

  await open('Kit', kit.fileKey)
  await kit.page.evaluate(({ style, accent, collection }) => {
    const { engine } = window.__quorixEditor!
    const green = { r: 0, g: 1, b: 0, a: 1 }
    engine.setProps([style], { fillPaints: [{ type: 'SOLID', color: green, opacity: 1, visible: true }] })
    const [mode] = engine.variableCollections().find(({ id }) => id === collection)!.modes
    engine.runCommand('SET_VARIABLE_VALUE', { variable: accent, mode: mode!.modeId, value: green })
  }, made)
  await publish(kit)

  await open('Screens', screens.fileKey)
  await waitForText(screens, 'library updates available')
  await saveScreenshot('07-toast')
  await press(screens, 'Review')
  await screens.page.waitForSelector('[data-update]')
  await saveScreenshot('08-updates')
  await press(screens, 'Update all')
  await waitForText(screens, 'Everything is up to date')
  await saveScreenshot('09-updated')
  await keyboard.press('Escape')
  const colors = async () =>
    `${await firstFillColor(screens, instance.guid)} ${await firstFillColor(screens, box)}`
  expect(await colors()).toBe('0,255,0 0,255,0')
  expect((await screens.readDocument())[instance.guid]).toMatchObject({ opacity: 0.5 })
  await screens.page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await keyboard.press('Control+Z')
  await waitUntil('the old colours', async () => (await colors()) === '255,0,0 0,0,255')
  expect(Object.keys(await screens.readDocument())).toEqual(Object.keys(before))
  await keyboard.press('Control+Shift+Z')
  await waitUntil('the new colours', async () => (await colors()) === '0,255,0 0,255,0')

  // after a restart both documents are unchanged
  const documents = [await kit.readDocument(), await screens.readDocument()]
  await Promise.all([kit.waitUntilSaved(), screens.waitUntilSaved()])
  await app.end()
  app = await app.restart()
  const again = { kit: await open('Kit', kit.fileKey), screens: await open('Screens', screens.fileKey) }
  expect([await again.kit.readDocument(), await again.screens.readDocument()]).toEqual(documents)
})

test('components that are moved, deleted or lose their library still work, and can be relinked', async () => {
  app = await startApplication()
  const { keyboard } = app.window
  const kit = await open('Kit')
  /** Creates a component from a rectangle, and returns its id. */
  const component = async (editor: EditorControls, name: string, x: number) => {
    await keyboard.press('r')
    await editor.drag([x, 200], [x + 80, 240])
    await keyboard.press('Control+Alt+K')
    await editor.page.evaluate((title) => {
      const { engine } = window.__quorixEditor!
      engine.setProps(engine.getSelection().refs, { name: title })
    }, name)
    return (await selected(editor))!.guid
  }
  const dot = await component(kit, 'Dot', 400)
  await component(kit, 'Card', 520)
  const old = await component(kit, 'Old', 640)
  const publishNew = async (editor: EditorControls) => {
    await editor.page.evaluate(() => window.__quorixEditor!.ui.set({ publishOpen: true }))
    await press(editor, /^(Create folder and move|Move file)$/)
    await editor.page.waitForSelector('[data-change]')
    await press(editor, /^Publish \d+ changes?$/)
    await waitForText(editor, 'Library published')
  }
  await publishNew(kit)

  const screens = await open('Screens')
  await keyboard.press('Alt+2')
  await press(screens, 'Libraries')
  await screens.page.getByRole('searchbox', { name: 'Search libraries' }).fill('ki')
  await screens.page.getByRole('switch', { name: 'Use Kit in this file' }).click()
  await waitForText(screens, 'Added Kit to this file')
  await keyboard.press('Escape')
  await keyboard.press('Escape')
  await screens.page.locator('.library-card', { hasText: 'Kit' }).click()
  /** Inserts a component in the centre of the view by clicking it in the assets panel. */
  const insert = async (name: string) => {
    await screens.page.getByRole('button', { name, exact: true }).click()
    await waitUntil(name, async () => (await selected(screens))?.name === name)
    return (await selected(screens))!.guid
  }
  const used = { dot: await insert('Dot'), card: await insert('Card'), old: await insert('Old') }
  /** Returns the key of the library that an instance's component comes from. */
  const libraryOf = (ref: string) =>
    screens.page.evaluate((id) => {
      const { engine } = window.__quorixEditor!
      const main = engine.componentInfo(id)?.main?.ref
      return (main && engine.readNode(main)?.sourceLibraryKey) ?? null
    }, ref)
  expect(await libraryOf(used.dot)).toBe(kit.fileKey)

  // Move the component Dot to another library, which also contains a component called Card. Then delete the component
  // Old
  await open('Kit', kit.fileKey)
  await kit.page.evaluate((ref) => {
    window.__quorixEditor!.engine.setSelection([ref])
    window.__quorixEditor!.focusCanvas()
  }, dot)
  await keyboard.press('Control+X')
  await kit.page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), old)
  const icons = await open('Icons')
  await keyboard.press('Control+V')
  await waitUntil('the dot', async () => (await selected(icons))?.name === 'Dot')
  await component(icons, 'Card', 800)
  await publishNew(icons)
  await open('Kit', kit.fileKey)
  await kit.page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await keyboard.press('Delete')
  await publish(kit)

  await open('Screens', screens.fileKey)
  await saveScreenshot('10-before')
  await press(screens, 'Review library updates')
  await screens.page
    .locator('[data-update="Dot"][data-kind="moved"]')
    .getByRole('button', { name: 'Update' })
    .click()
  await waitUntil('the new library', async () => (await libraryOf(used.dot)) === icons.fileKey)
  await saveScreenshot('11-moved')
  await screens.page.locator('[data-update="Old"]').getByRole('button', { name: 'Restore' }).click()
  await waitUntil('a component of its own', async () => (await libraryOf(used.old)) === null)
  expect((await selected(screens))?.type).toBe('SYMBOL')

  // swap this library for the other one
  await press(screens, 'Libraries')
  await press(screens, 'Preview Kit')
  await press(screens, 'Swap library')
  await screens.page.getByRole('combobox', { name: 'Library' }).click()
  await screens.page.getByRole('option', { name: 'Icons' }).click()
  await screens.page.waitForSelector('[data-swap="Card"]')
  await saveScreenshot('12-swap')
  await screens.page.locator('.libraries-foot').getByRole('button', { name: 'Swap library' }).click()
  await waitUntil('the other card', async () => (await libraryOf(used.card)) === icons.fileKey)
  expect(await libraryOf(used.dot)).toBe(icons.fileKey)
  await keyboard.press('Escape')

  // After the library's file is deleted, its components still work in other files, name their origin and can be
  // relinked to another library
  await screens.waitUntilSaved()
  const home = await app.frame('files')
  await app.command('file.open-file-browser')
  await waitUntilMouseReaches(app, home)
  const item = home.locator('.home-collection [data-collection-item]').filter({ hasText: 'Icons' })
  await item.first().click()
  await keyboard.press('Delete')
  await home.locator('.home-sidebar [data-ds="SidebarItem"]').filter({ hasText: 'Trash' }).click()
  await item.first().click()
  await keyboard.press('Delete')
  await home
    .getByRole('dialog')
    .getByRole('button', { name: /^Delete/ })
    .click()
  await home.getByText('Trash is empty').waitFor()
  await open('Screens', screens.fileKey)
  await press(screens, 'Libraries')
  await waitForText(screens, '1 missing library')
  await saveScreenshot('13-missing')
  await press(screens, /1 missing library/)
  await press(screens, 'Swap library')
  await screens.page.getByRole('combobox', { name: 'Library' }).click()
  await screens.page.getByRole('option', { name: 'Kit' }).click()
  await screens.page.locator('.libraries-foot').getByRole('button', { name: 'Swap library' }).click()
  await waitUntil('the first card', async () => (await libraryOf(used.card)) === kit.fileKey)
})
