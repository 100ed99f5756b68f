import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { afterEach, expect, test } from 'vitest'
import { parseGuid } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, simulateColleagueChange } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

const chooseTool = ({ page }: EditorControls, tool: 'RECTANGLE' | 'ELLIPSE' | 'TEXT') =>
  page.evaluate((name) => window.__quorixEditor!.setTool(name), tool)

/**
 * Returns the current page, camera, selection and undo state, which reopening a file has to restore besides the
 * document.
 */
const place = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { store, engine } = window.__quorixEditor!
    return {
      page: store.page,
      camera: store.camera,
      selection: store.selection.refs,
      undo: engine.undoState(),
    }
  })

test('a user’s work survives crashes of the page, the store and the application', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  const { keyboard, mouse } = app.window

  await chooseTool(editor, 'RECTANGLE')
  await editor.drag([500, 200], [640, 300])

  await chooseTool(editor, 'TEXT')
  await editor.click(500, 400)
  await keyboard.type('Caf')
  // an accent key followed by a letter, which together type one character
  const input = await app.window.context().newCDPSession(page)
  await input.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await input.send('Input.imeSetComposition', { text: 'é', selectionStart: 1, selectionEnd: 1 })
  await input.send('Input.insertText', { text: 'é' })
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate(() => navigator.clipboard.writeText(' one\ntwo\nthree'))
  await keyboard.press('Control+V')
  await waitUntil('the text', () =>
    page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]?.textData?.characters?.endsWith('three')),
  )
  await keyboard.press('Escape')

  const zoom = () => page.evaluate(() => window.__quorixEditor!.store.camera.zoom)
  const before = await zoom()
  await editor.moveTo(600, 300)
  await keyboard.down('Control')
  await mouse.wheel(0, -20)
  await keyboard.up('Control')
  await waitUntil('a larger view', async () => (await zoom()) > before)
  await mouse.wheel(0, 60)

  await editor.waitUntilSaved()
  const [document, left] = [await editor.readDocument(), await place(editor)]
  expect(
    Object.values(document).map(
      (node) => (node as { textData?: { characters: string } }).textData?.characters,
    ),
  ).toContain('Café one\ntwo\nthree')
  expect(left.undo.canUndo).toBe(true)
  // the current page, camera and undo history are written to disk a few seconds after their last change
  await new Promise((done) => setTimeout(done, 4500))
  const ui = join(app.userData, 'workspace/files', editor.fileKey, 'ui.json')
  await waitUntil('the place on the disk', () => {
    const { currentPageId, pages } = JSON.parse(readFileSync(ui, 'utf8'))
    return isDeepStrictEqual(pages[currentPageId].viewport, left.camera)
  })
  await app.end('kill')

  app = await startApplication({ userData: app.userData })
  const again = await openEditor(app, 'Poster', editor.fileKey)
  expect(await again.readDocument()).toEqual(document)
  expect(await place(again)).toEqual(left)

  // the store process crashes while the user works, and the work continues
  await chooseTool(again, 'ELLIPSE')
  await again.drag([700, 200], [760, 260])
  process.kill((await app.state()).store.pid, 'SIGKILL')
  await chooseTool(again, 'RECTANGLE')
  await again.drag([700, 300], [760, 360])
  await again.waitUntilSaved()
  const last = await again.readDocument()
  expect(Object.keys(last).length).toBe(Object.keys(document).length + 2)
  await app.end('kill')

  app = await startApplication({ userData: app.userData })
  expect(await (await openEditor(app, 'Poster', editor.fileKey)).readDocument()).toEqual(last)
})

test('a colleague’s edits of the same layers during a drag are kept, and so is the drag', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Shared')
  for (const x of [500, 700]) {
    await chooseTool(editor, 'RECTANGLE')
    await editor.drag([x, 200], [x + 100, 300])
  }
  await editor.waitUntilSaved()
  // the list of layers is updated with the next frame
  const [mine, other] = await waitUntil('both layers', async () => {
    const children = await editor.page.evaluate(
      () => window.__quorixEditor!.getTree().nodes.get('0:1')!.children,
    )
    return children.length === 2 ? children : null
  })
  const node = async (id: string) =>
    (await editor.readDocument())[id] as { name: string; transform: { m02: number } }
  const before = await node(mine!)

  const { mouse } = app.window
  await editor.moveTo(550, 250)
  await mouse.down()
  await editor.moveTo(560, 350)
  const created = { sessionID: 77, localID: 1 }
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(mine!), name: 'Theirs' })
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(other!), name: 'Moved', opacity: 0.5 })
  await editor.moveTo(580, 420)
  simulateColleagueChange(
    app,
    editor.fileKey,
    {
      guid: created,
      phase: 'CREATED',
      type: 'FRAME',
      name: 'New',
      size: { x: 50, y: 50 },
      transform: { m00: 1, m01: 0, m02: 10, m10: 0, m11: 1, m12: 10 },
      parentIndex: { guid: parseGuid('0:1'), position: '~' },
    },
    // The colleague sets the position that the user is dragging. The drag ends later, so its position wins
    { guid: parseGuid(mine!), transform: { m00: 1, m01: 0, m02: 9999, m10: 0, m11: 1, m12: 0 } },
  )
  await editor.moveTo(600, 450)
  // The store receives the changes during the drag, and the page applies them after it
  const waiting = () => readdirSync(join(app.userData, 'colleague')).filter((name) => !name.endsWith('.done'))
  await waitUntil('the colleague’s changes in the store', () => waiting().length === 0)
  await new Promise((done) => setTimeout(done, 300))
  await mouse.up()

  await waitUntil('the colleague’s layer', async () => '77:1' in (await editor.readDocument()))
  await editor.waitUntilSaved()
  await new Promise((done) => setTimeout(done, 300))
  const [after, document] = [await node(mine!), await editor.readDocument()]
  expect(after.name).toBe('Theirs')
  expect(after.transform.m02).toBeCloseTo(before.transform.m02 + 50, 0)
  expect(document[other!]).toMatchObject({ name: 'Moved', opacity: 0.5 })

  // the store has the same document as the editor shows
  await app.end('kill')
  app = await startApplication({ userData: app.userData })
  expect(await (await openEditor(app, 'Shared', editor.fileKey)).readDocument()).toEqual(document)
})

test('if the editor can’t apply a colleague’s change, it loads the document again', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Shared')
  await chooseTool(editor, 'RECTANGLE')
  await editor.drag([500, 200], [600, 300])
  await editor.waitUntilSaved()
  const before = await place(editor)
  const [mine] = before.selection
  const refuseNext = () =>
    editor.page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const take = engine.applyChangesKiwi
      engine.applyChangesKiwi = () => {
        engine.applyChangesKiwi = take
        return -1
      }
    })
  await refuseNext()
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(mine!), name: 'Theirs' })
  // this change arrives while the document is being read again
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(mine!), visible: false })
  const name = async () => ((await editor.readDocument())[mine!] as { name: string }).name
  await waitUntil('the document read again', async () => (await name()) === 'Theirs')
  await waitUntil('the same place', async () => {
    const { page, camera, selection } = await place(editor)
    return JSON.stringify([page, camera, selection]) === JSON.stringify([before.page, before.camera, [mine]])
  })

  // afterwards both users can continue to edit
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(mine!), opacity: 0.5 })
  await chooseTool(editor, 'ELLIPSE')
  await editor.drag([700, 200], [760, 260])
  await waitUntil('the next change', async () => {
    const node = (await editor.readDocument())[mine!] as { opacity?: number; visible?: boolean }
    return node.opacity === 0.5 && node.visible === false
  })

  // a user who is typing stays in the same text while the document is read again
  await chooseTool(editor, 'TEXT')
  await editor.click(500, 400)
  const { keyboard } = app.window
  await keyboard.type('The ')
  await refuseNext()
  simulateColleagueChange(app, editor.fileKey, { guid: parseGuid(mine!), name: 'Read again' })
  await keyboard.type('tall red house ', { delay: 30 })
  await waitUntil('the document read again', async () => (await name()) === 'Read again')
  await keyboard.type('over there')
  await editor.waitUntilSaved()
  const document = await editor.readDocument()
  expect(Object.values(document)).toContainEqual(
    expect.objectContaining({
      textData: expect.objectContaining({ characters: 'The tall red house over there' }),
    }),
  )
  expect(Object.values(document).map((node) => (node as { type: string }).type)).toContain('ELLIPSE')
  await app.end('kill')
  app = await startApplication({ userData: app.userData })
  expect(await (await openEditor(app, 'Shared', editor.fileKey)).readDocument()).toEqual(document)
})

test('a change that the store refuses stays on the screen until it is safe, and closing asks', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  const refuse = (message: string | null) =>
    page.evaluate((reason) => {
      const { files } = (
        window.__quorixEditor!.source as unknown as { store: { files: Record<string, unknown> } }
      ).store
      const own = window as unknown as { files?: Record<string, unknown> }
      own.files ??= { append: files.append, saveSnapshot: files.saveSnapshot }
      Object.assign(files, own.files)
      if (reason) files.append = files.saveSnapshot = () => Promise.reject(new Error(reason))
    }, message)
  await refuse('This change is too large to save')
  await chooseTool(editor, 'RECTANGLE')
  await editor.drag([500, 200], [600, 300])
  const notice = page.getByText("Your latest changes aren't saved: This change is too large to save")
  await notice.waitFor()

  await app.answer('Cancel')
  await app.command('file.close-tab')
  await waitUntil('the question', async () => (await app.shownDialogs()).length === 1)
  expect((await app.shownDialogs())[0]?.message).toContain('couldn’t be saved')
  expect(await notice.isVisible()).toBe(true)

  // Saving the whole document also saves the refused change. The value typed in the field counts without pressing Enter
  await refuse(null)
  await page.getByLabel('Width').first().fill('250')
  await app.command('file.close-tab')
  await waitUntil('the closed tab', async () => (await app.state()).windows[0].state.tabs.length === 0)
  expect(await app.shownDialogs()).toHaveLength(1)
  const again = await openEditor(app, 'Poster', editor.fileKey)
  expect(Object.values(await again.readDocument())).toContainEqual(
    expect.objectContaining({ name: 'Rectangle 1', size: { x: 250, y: 100 } }),
  )
})
