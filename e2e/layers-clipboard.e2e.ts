import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, until } from './application.ts'
import { type EditorHands, openEditor } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

const names = ({ page }: EditorHands) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const { childIds = [] } = engine.readNode(store.page, { childIds: true }) ?? {}
    return engine.readNodes(childIds, { fields: ['name'] }).map(({ name }) => name)
  })

/** Where the selection lies on its page. */
const box = ({ page }: EditorHands) =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    return engine.pageBox(engine.getSelection().refs)
  })

test('layers go to another file and back by the keys alone', async () => {
  app = await startApplication()
  const { keyboard } = app.window
  const first = await openEditor(app, 'First')
  await first.click(900, 600)
  await keyboard.press('r')
  await first.drag([400, 200], [500, 300])
  await keyboard.press('o')
  await first.drag([520, 200], [560, 240])
  await keyboard.press('Control+a')
  const there = await box(first)
  await keyboard.press('Control+c')

  const second = await openEditor(app, 'Second')
  await second.click(600, 300)
  await keyboard.press('Control+v')
  await until('the copies', async () => (await names(second)).length === 2)
  expect(await names(second)).toEqual(await names(first))
  expect(await box(second)).toMatchObject({ width: there!.width, height: there!.height })

  await keyboard.press('Control+x')
  expect(await names(second)).toEqual([])
  await openEditor(app, 'First', first.fileKey)
  await first.click(900, 600)
  await keyboard.press('Control+v')
  await until('four layers', async () => (await names(first)).length === 4)
  await keyboard.press('Control+z')
  expect(await names(first)).toHaveLength(2)
})

test('words and pictures from other programs become layers, and menus paste where they were opened', async () => {
  app = await startApplication()
  const { keyboard, mouse } = app.window
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await editor.click(900, 600)
  await page.evaluate(() => navigator.clipboard.writeText('One\r\ntwo\n'))
  await keyboard.press('Control+v')
  const selected = () => page.evaluate(() => window.__quorixEditor!.selectedNodes()[0])
  const text = await until('the text', selected)
  expect(text).toMatchObject({ type: 'TEXT', name: 'One two', textData: { characters: 'One\ntwo' } })

  await editor.click(900, 600)
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(30, 20)
    canvas.getContext('2d')!.fillRect(0, 0, 30, 20)
    const png = await canvas.convertToBlob({ type: 'image/png' })
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
  })
  await keyboard.press('Control+v')
  const picture = await until('the picture', selected)
  expect(picture).toMatchObject({ size: { x: 30, y: 20 }, fillPaints: [{ type: 'IMAGE' }] })

  await keyboard.press('Control+c')
  await mouse.click(700, 500, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Paste here' }).click()
  await until('the copy', async () => (await names(editor)).length === 3)
  const at = await page.evaluate(() => {
    const { x, y, zoom } = window.__quorixEditor!.store.camera
    const place = window.__quorixEditor!.engine.pageBox(window.__quorixEditor!.selection)!
    return { x: place.x * zoom + x, y: place.y * zoom + y }
  })
  const corner = await (await page.frameElement()).boundingBox()
  expect(at.x).toBeCloseTo(700 - corner!.x, -0.5)
  expect(at.y).toBeCloseTo(500 - corner!.y, -0.5)
})
