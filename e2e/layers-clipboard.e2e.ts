import { afterEach, expect, test } from 'vitest'
import { type Application, blockMainThread, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, switchToTab } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

const names = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const { childIds = [] } = engine.readNode(store.page, { childIds: true }) ?? {}
    return engine.readNodes(childIds, { fields: ['name'] }).map(({ name }) => name)
  })

const selectionBounds = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    return engine.pageBox(engine.getSelection().refs)
  })

test('layers are copied to another file and back with the keyboard', async () => {
  app = await startApplication()
  const { keyboard } = app.window
  const first = await openEditor(app, 'First')
  await first.click(900, 600)
  await keyboard.press('r')
  await first.drag([400, 200], [500, 300])
  await keyboard.press('o')
  await first.drag([520, 200], [560, 240])
  await keyboard.press('Control+a')
  const there = await selectionBounds(first)
  await keyboard.press('Control+c')

  const second = await openEditor(app, 'Second')
  await second.click(600, 300)
  await keyboard.press('Control+v')
  await waitUntil('the copies', async () => (await names(second)).length === 2)
  expect(await names(second)).toEqual(await names(first))
  expect(await selectionBounds(second)).toMatchObject({ width: there!.width, height: there!.height })

  await keyboard.press('Control+x')
  expect(await names(second)).toEqual([])
  await switchToTab(app, 'First', first)
  await first.click(900, 600)
  await keyboard.press('Control+v')
  await waitUntil('four layers', async () => (await names(first)).length === 4)
  await keyboard.press('Control+z')
  expect(await names(first)).toHaveLength(2)

  // after a number was typed in a field, Copy in the context menu copies the layer and not the field's text
  await first.click(540, 220)
  await first.page.getByRole('textbox', { name: 'Width' }).click()
  await keyboard.type('50')
  await keyboard.press('Enter')
  await first.moveTo(540, 220)
  await app.window.mouse.down({ button: 'right' })
  await app.window.mouse.up({ button: 'right' })
  await first.page.getByRole('menuitem', { name: /^Copy/ }).first().click()
  await first.click(900, 600)
  await keyboard.press('Control+v')
  await expect.poll(() => names(first)).toHaveLength(3)
})

test('the shortcut for pasting over the selection works once while its tab comes to the front', async () => {
  app = await startApplication()
  const { keyboard } = app.window
  const editor = await openEditor(app, 'First')
  await keyboard.press('r')
  await editor.drag([400, 200], [500, 300])
  await keyboard.press('Control+c')
  const other = await openEditor(app, 'Second')
  // until the blocked page responds, the first page stores its input in order to repeat it later
  const end = await blockMainThread(app, other.page)
  try {
    await app.command('window.previous-tab')
    await editor.page.waitForFunction(() => !document.hidden && document.hasFocus())
    await keyboard.press('Control+Shift+v')
    await keyboard.press('o')
  } finally {
    await end()
  }
  const tool = () => editor.page.evaluate(() => window.__quorixEditor!.store.tool)
  await waitUntil('the key behind it', async () => (await tool()) === 'ELLIPSE')
  await expect.poll(() => names(editor)).toEqual(['Rectangle 1', 'Rectangle 1'])
})

test('texts and images from other programs become layers, and context menus paste at their position', async () => {
  app = await startApplication()
  const { keyboard, mouse } = app.window
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await editor.click(900, 600)
  await page.evaluate(() => navigator.clipboard.writeText('One\r\ntwo\n'))
  await keyboard.press('Control+v')
  const selected = () => page.evaluate(() => window.__quorixEditor!.selectedNodes()[0])
  const text = await waitUntil('the text', selected)
  expect(text).toMatchObject({ type: 'TEXT', name: 'One two', textData: { characters: 'One\ntwo' } })

  await page.evaluate(() => navigator.clipboard.writeText('words '.repeat(200_000)))
  await keyboard.press('Control+v')
  await page.getByText('This text is too long to paste.').waitFor()
  expect(await names(editor)).toEqual(['One two'])

  await editor.click(900, 600)
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(30, 20)
    canvas.getContext('2d')!.fillRect(0, 0, 30, 20)
    const png = await canvas.convertToBlob({ type: 'image/png' })
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
  })
  await keyboard.press('Control+v')
  const picture = await waitUntil('the picture', selected)
  expect(picture).toMatchObject({ size: { x: 30, y: 20 }, fillPaints: [{ type: 'IMAGE' }] })

  await keyboard.press('Control+z')
  await keyboard.press('o')
  await editor.drag([400, 150], [500, 250])
  const ellipse = await selectionBounds(editor)
  for (const [keys, layers, size] of [
    ['Control+Shift+v', 3, { width: 30, height: 20 }],
    // “Paste to replace” gives the image the size of the replaced layer
    ['Control+Shift+r', 2, {}],
  ] as const) {
    await keyboard.press(keys)
    await waitUntil('the picture', async () => (await selected())?.type !== 'ELLIPSE')
    expect(await selectionBounds(editor)).toEqual({ ...ellipse, ...size })
    expect(await names(editor)).toHaveLength(layers)
    await keyboard.press('Control+z')
  }

  await mouse.click(700, 500, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Paste here' }).click()
  await waitUntil('the copy', async () => (await names(editor)).length === 3)
  const at = await page.evaluate(() => {
    const { x, y, zoom } = window.__quorixEditor!.store.camera
    const place = window.__quorixEditor!.engine.pageBox(window.__quorixEditor!.selection)!
    return { x: place.x * zoom + x, y: place.y * zoom + y }
  })
  const corner = await (await page.frameElement()).boundingBox()
  expect(at.x).toBeCloseTo(700 - corner!.x, -0.5)
  expect(at.y).toBeCloseTo(500 - corner!.y, -0.5)
})

test('an image that takes long to read waits for the end of a drag, and replaces the intended layer', async () => {
  app = await startApplication()
  const { keyboard, mouse } = app.window
  const editor = await openEditor(app, 'Slow')
  const { page } = editor
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await editor.click(900, 600)
  await keyboard.press('o')
  await editor.drag([400, 200], [500, 300])
  const slow = await page.evaluateHandle(async () => {
    const canvas = new OffscreenCanvas(30, 20)
    canvas.getContext('2d')!.fillRect(0, 0, 30, 20)
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
    const { images } = window.__quorixEditor!
    const read = images.importFiles.bind(images)
    const state: { finish?: () => void } = {}
    images.importFiles = async (files) => {
      const result = await read(files)
      return new Promise((done) => (state.finish = () => done(result)))
    }
    return state
  })
  await keyboard.press('Control+Shift+r')
  await waitUntil('the picture to be read', () => slow.evaluate(({ finish }) => !!finish))

  await keyboard.press('r')
  await editor.moveTo(600, 400)
  await mouse.down()
  await editor.moveTo(700, 500)
  await slow.evaluate(({ finish }) => finish!())
  await editor.moveTo(720, 520)
  await mouse.up()
  await expect.poll(() => names(editor)).toEqual(['image', 'Rectangle 1'])

  /**
   * Pastes an image and runs `before` while the image is still being read, and `after` when it has been pasted. If the
   * user starts typing in a field before the paste is finished, the rest of the text must reach the same field.
   */
  const pasteWhile = async (before: () => Promise<void>, after: () => Promise<void>) => {
    await slow.evaluate((state) => void delete state.finish)
    await keyboard.press('Control+v')
    await waitUntil('the picture to be read', () => slow.evaluate(({ finish }) => !!finish))
    await before()
    await slow.evaluate(({ finish }) => finish!())
    await page.waitForTimeout(200)
    await after()
  }
  const field = page.getByRole('textbox', { name: 'Width' })
  await pasteWhile(
    async () => {
      await field.click()
      await keyboard.type('12')
    },
    async () => {
      await keyboard.type('5')
      await keyboard.press('Enter')
    },
  )
  await expect.poll(() => names(editor)).toHaveLength(3)
  const sizes = () =>
    page.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      return engine.readNodes([store.page], { subtree: true }).map(({ size, opacity }) => [size?.x, opacity])
    })
  expect(await sizes()).toContainEqual([125, undefined])

  await pasteWhile(
    async () => {
      await keyboard.press('t')
      await editor.click(300, 600)
      await keyboard.type('Pri')
    },
    async () => {
      await keyboard.type('ce')
      expect(await names(editor)).toHaveLength(4)
      await keyboard.press('Escape')
    },
  )
  await expect.poll(() => names(editor)).toHaveLength(5)
  expect(await names(editor)).toContain('Price')

  // an undo that is requested during the paste must undo the paste, not a layer that was drawn while the image was
  // being read
  await pasteWhile(
    async () => {
      await keyboard.press('Control+z')
      await keyboard.press('o')
      await editor.drag([600, 600], [640, 640])
    },
    async () => {},
  )
  await expect.poll(() => names(editor)).toHaveLength(6)
  expect(await names(editor)).toContain('Ellipse 1')
  await keyboard.press('Control+Shift+z')
  await expect.poll(() => names(editor)).toHaveLength(7)

  // Delete right after a paste must delete the pasted image, not the layers that are still selected
  const before = await names(editor)
  await page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const layers = engine.readNodes([store.page], { subtree: true, fields: ['name'] })
    engine.setSelection(layers.filter(({ name }) => name === 'Ellipse 1').map(({ guid }) => guid))
  })
  const undoAt = () => page.evaluate(() => window.__quorixEditor!.engine.undoAt())
  await slow.evaluate((state) => void delete state.finish)
  await keyboard.press('Control+v')
  await keyboard.press('Delete')
  await waitUntil('the picture to be read', () => slow.evaluate(({ finish }) => !!finish))
  expect(await names(editor)).toEqual(before)
  const came = await undoAt()
  await slow.evaluate(({ finish }) => finish!())
  await expect.poll(undoAt).toBeGreaterThan(came)
  await expect.poll(() => names(editor)).toEqual(before)
})

test('a copy is pasted over a frame, in place of layers in a row, and as an instance at the pointer position', async () => {
  app = await startApplication()
  const { keyboard, mouse } = app.window
  const editor = await openEditor(app, 'Swaps')
  const { page } = editor
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const draw = async (tool: string, x: number, y: number, side = 40) => {
    await keyboard.press(tool)
    await editor.drag([x, y], [x + side, y + side])
    return (await selectionBounds(editor))!
  }
  const inSelected = () =>
    page.evaluate(() => {
      const { engine, selection } = window.__quorixEditor!
      const parent = engine.readNode(selection[0]!)!.parentIndex!.guid
      return engine.readNodes(engine.readNode(parent, { childIds: true })!.childIds!).map(({ name }) => name)
    })
  await editor.click(900, 700)
  for (const x of [400, 460, 520]) await draw('r', x, 400)
  await keyboard.press('Control+a')
  await keyboard.press('Shift+a')
  const frame = await draw('f', 700, 200, 200)
  await draw('o', 400, 200)
  await keyboard.press('Control+c')
  const before = await editor.readDocument()

  await editor.click(800, 300)
  await keyboard.press('Control+Shift+v')
  await waitUntil('the copy', async () => (await names(editor)).length === 4)
  expect(await names(editor)).toEqual(['Frame 1', 'Frame 2', 'Ellipse 1', 'Ellipse 1'])
  expect(await selectionBounds(editor)).toEqual({ x: frame.x, y: frame.y, width: 40, height: 40 })
  await keyboard.press('Control+z')
  expect(await editor.readDocument()).toEqual(before)

  await editor.click(420, 420)
  const first = await selectionBounds(editor)
  await keyboard.down('Shift')
  await editor.click(540, 420)
  await keyboard.up('Shift')
  await keyboard.press('Control+Shift+r')
  await waitUntil('the copies', async () => (await inSelected()).includes('Ellipse 1'))
  expect(await inSelected()).toEqual(['Ellipse 1', 'Rectangle 2', 'Ellipse 1'])
  expect(await selectionBounds(editor)).toEqual({ ...first, width: 160 })
  await keyboard.press('Control+z')
  expect(await editor.readDocument()).toEqual(before)

  // the clipboard also contains the component of a copied instance, which must not be pasted as a layer
  await editor.click(420, 220)
  await keyboard.press('Control+Alt+k')
  await keyboard.press('Control+d')
  for (let i = 0; i < 8; i++) await keyboard.press('Shift+ArrowRight')
  await keyboard.press('Control+c')
  const corner = (await (await page.frameElement()).boundingBox())!
  await mouse.click(corner.x + 700, corner.y + 600, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Paste here' }).click()
  await waitUntil('the instance', async () => (await names(editor)).length > 4)
  expect(await names(editor)).toHaveLength(5)
  expect(await selectionBounds(editor)).toMatchObject({ x: frame.x, y: frame.y + 400 })
})
