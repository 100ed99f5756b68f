import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { copyToOtherFileAndBack, drawMobileScreen, undoOrRedoAll } from './mobile-screen.ts'

let app: Application
afterEach(() => app?.stop())

/** Returns a hash of the page's image, to compare it with that of another time or editor. */
const pageImageHash = ({ page }: EditorControls) =>
  page.evaluate(async () => {
    const { engine, store } = window.__quorixEditor!
    const seen = engine.renderThumbnailPixels({ page: store.page, maxSize: 800 })!
    const digest = await crypto.subtle.digest('SHA-1', seen.pixels)
    return [seen.width, seen.height, ...new Uint8Array(digest)].join()
  })

test('a mobile screen is drawn with mouse and keyboard, and survives undo, redo, copying and a restart', async () => {
  app = await startApplication()
  const second = await openEditor(app, 'Parts')
  const first = await openEditor(app, 'Shop')
  await first.click(1000, 700)
  const empty = await first.readDocument()
  await drawMobileScreen({ app, hands: first, at: [400, 120] })
  const drawn = await first.readDocument()
  const names = Object.values(drawn).map((node) => (node as { name: string }).name)
  expect(names).toEqual(expect.arrayContaining(['Screen', 'Status', 'List', 'Card copy 9', 'Footer', 'Tabs']))

  await copyToOtherFileAndBack(second, { app, hands: first })
  const count = async (editor: EditorControls) => Object.keys(await editor.readDocument()).length
  const copied = (await count(second)) - Object.keys(empty).length
  expect(copied).toBe(51)
  expect(await count(first)).toBe(names.length + copied)

  const last = await first.readDocument()
  const seen = await pageImageHash(first)
  await undoOrRedoAll('undo', { app, hands: first })
  expect(await first.readDocument()).toEqual(empty)
  await undoOrRedoAll('redo', { app, hands: first })
  expect(await first.readDocument()).toEqual(last)
  expect(await pageImageHash(first)).toBe(seen)

  await first.waitUntilSaved()
  app = await app.restart()
  const again = await openEditor(app, 'Shop', first.fileKey)
  expect(await again.readDocument()).toEqual(last)
  await waitUntil('the same picture', async () => (await pageImageHash(again)) === seen)
})
