import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, until } from './application.ts'
import { type EditorHands, openEditor } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

const useTool = ({ page }: EditorHands, tool: 'RECTANGLE' | 'ELLIPSE' | 'TEXT') =>
  page.evaluate((name) => window.__quorixEditor!.setTool(name), tool)

/** Where the user is: what a reopen has to bring back beside the document. */
const place = ({ page }: EditorHands) =>
  page.evaluate(() => {
    const { store, engine } = window.__quorixEditor!
    return {
      page: store.page,
      camera: store.camera,
      selection: store.selection.refs,
      undo: engine.undoState(),
    }
  })

test('what hands and keyboard made survives the death of the page, the store and the application', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  const { keyboard, mouse } = app.window

  await useTool(editor, 'RECTANGLE')
  await editor.drag([500, 200], [640, 300])

  await useTool(editor, 'TEXT')
  await editor.click(500, 400)
  await keyboard.type('Caf')
  // a dead key, then the letter it makes
  const input = await app.window.context().newCDPSession(page)
  await input.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await input.send('Input.imeSetComposition', { text: 'é', selectionStart: 1, selectionEnd: 1 })
  await input.send('Input.insertText', { text: 'é' })
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate(() => navigator.clipboard.writeText(' one\ntwo\nthree'))
  await keyboard.press('Control+V')
  await until('the text', () =>
    page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]?.textData?.characters?.endsWith('three')),
  )
  await keyboard.press('Escape')

  const zoom = () => page.evaluate(() => window.__quorixEditor!.store.camera.zoom)
  const before = await zoom()
  await editor.moveTo(600, 300)
  await keyboard.down('Control')
  await mouse.wheel(0, -20)
  await keyboard.up('Control')
  await until('a larger view', async () => (await zoom()) > before)
  await mouse.wheel(0, 60)

  await editor.saved()
  const [document, left] = [await editor.document(), await place(editor)]
  expect(
    Object.values(document).map(
      (node) => (node as { textData?: { characters: string } }).textData?.characters,
    ),
  ).toContain('Café one\ntwo\nthree')
  expect(left.undo.canUndo).toBe(true)
  // page, camera and history are written down a moment after their last change
  await new Promise((done) => setTimeout(done, 4500))
  await app.end('kill')

  app = await startApplication({ userData: app.userData })
  const again = await openEditor(app, 'Poster', editor.fileKey)
  expect(await again.document()).toEqual(document)
  expect(await place(again)).toEqual(left)

  // the store dies in the middle of the work, and the work goes on
  await useTool(again, 'ELLIPSE')
  await again.drag([700, 200], [760, 260])
  process.kill((await app.state()).store.pid, 'SIGKILL')
  await useTool(again, 'RECTANGLE')
  await again.drag([700, 300], [760, 360])
  await again.saved()
  const last = await again.document()
  expect(Object.keys(last).length).toBe(Object.keys(document).length + 2)
  await app.end('kill')

  app = await startApplication({ userData: app.userData })
  expect(await (await openEditor(app, 'Poster', editor.fileKey)).document()).toEqual(last)
}, 60_000)
