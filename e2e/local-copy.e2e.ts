import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPaintingInNode } from '../engine/look/fixture.ts'
import { INSTANCES, POSTER } from '../src/renderer/editor/export/fixture.ts'
import type { HomeBridge } from '../src/shared/bridge.ts'
import { newDocumentMessage } from '../src/shared/document/index.ts'
import { createLocalFigCopy } from '../src/shared/interchange/index.ts'
import { createDevelopmentPluginId } from '../src/shared/plugins/plugin-manifest.ts'
import { encodeMessage, type NodeChange } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { greatestDifference, type Picture } from './image-difference.ts'
import { captureLayer, saveAndDecodePng } from './shots.ts'

// Features that other programs don't support must still look the same in the copies that are saved for them.

/** Plugins that each draw a test poster. */
const POSTERS = { Draw: POSTER, Instances: INSTANCES }

let app: Application
const userData = mkdtempSync(join(tmpdir(), 'mirelo-copy-'))

beforeAll(async () => {
  await startPaintingInNode()
  mkdirSync(join(userData, 'plugins'))
  const list = Object.entries(POSTERS).map(([name, code]) => {
    const folder = join(userData, name)
    mkdirSync(folder)
    const path = join(folder, 'manifest.json')
    const manifest = {
      name,
      id: `test-${name}`,
      api: '1.0.0',
      main: 'code.js',
      documentAccess: 'dynamic-page',
    }
    writeFileSync(path, JSON.stringify(manifest))
    writeFileSync(join(folder, 'code.js'), code)
    return { path, id: createDevelopmentPluginId(path), name, addedAt: 0 }
  })
  writeFileSync(join(userData, 'plugins/development.json'), JSON.stringify(list))
  app = await startApplication({ userData })
})
afterAll(async () => {
  await app?.stop()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

async function posterOf(name: string, { page }: EditorControls): Promise<Picture> {
  const id = await waitUntil('the poster', () =>
    page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const nodes = engine.readNodes([engine.getSelection().pageId], { fields: ['name'], subtree: true })
      return nodes.find((node) => node.name === 'Poster')?.guid
    }),
  )
  return saveAndDecodePng(name, await captureLayer(page, id))
}

test.each([
  ['Draw', /^Saved a local copy\. A brush stroke is an outline in it\. A text .+ A grid/, [1, 1, 1]],
  ['Instances', /^Saved a local copy\./, [7, 6, 6]],
])(
  'a local copy looks as the file does, from its tab and from the file browser (%s)',
  async (plugin, told, [brushes, paths, grids]) => {
    const editor = await openEditor(app, plugin)
    const { page, fileKey } = editor
    await page.locator('[data-tool="actions"]').click()
    await page.getByLabel('Search actions').fill(plugin)
    await page.getByRole('option', { name: plugin, exact: true }).first().click()
    const drawn = await posterOf('poster', editor)
    await editor.waitUntilSaved()

    const copies = ['open', 'closed'].map((name) => join(userData, `${plugin} ${name}.fig`))
    await app.setChosenFiles(...copies.map((copy) => [copy]))
    await app.window.keyboard.press('Escape')
    await page.getByRole('button', { name: 'Main menu' }).click()
    await page.getByRole('menuitem', { name: 'File', exact: true }).hover()
    await page.getByRole('menuitem', { name: 'Save local copy…' }).click()
    await page.getByText(told).waitFor()

    await app.command('file.close-tab')
    await waitUntil('the end of the editor', () => page.isDetached())
    const home = await app.frame('files')
    const { saved, keys } = await home.evaluate(
      async ([key, paths]) => {
        const { files } = window.quorix as HomeBridge
        const saved = await files.saveLocalCopy({ fileKey: key })
        const { files: made } = await files.import({ paths })
        return { saved, keys: made.map((file) => file.fileKey) }
      },
      [fileKey, copies] as const,
    )
    expect(saved).toMatchObject({ turned: { brushes, paths, grids } })
    for (const [i, key] of keys.entries()) {
      const copy = await openEditor(app, `${plugin} copy ${i}`, key)
      expect(greatestDifference(drawn, await posterOf(`copy ${i}`, copy))).toBeLessThan(0.1)
    }
  },
)

test('saving a copy of a file with a missing image from Home reports the missing image', async () => {
  const lost = { type: 'IMAGE', image: { hash: new Uint8Array(20).fill(7) } } as const
  const start = newDocumentMessage()
  const page = start.nodeChanges!.find(({ type }) => type === 'CANVAS')!
  const card: NodeChange = {
    guid: { sessionID: 1, localID: 1 },
    phase: 'CREATED',
    type: 'FRAME',
    name: 'Card',
    parentIndex: { guid: page.guid!, position: '!' },
    size: { x: 100, y: 100 },
    fillPaints: [lost],
  }
  const { bytes } = await createLocalFigCopy({
    message: encodeMessage({ ...start, nodeChanges: [...start.nodeChanges!, card] }),
    meta: { name: 'Lacking', thumbnail: null },
    thumbnail: null,
    blobRefs: ['07'.repeat(20)],
    blob: async () => null,
    now: 0,
  })
  const [source, copy] = ['Lacking.fig', 'Again.fig'].map((name) => join(userData, name)) as [string, string]
  writeFileSync(source, bytes)
  const home = await app.frame('files')
  await home.evaluate((path) => (window.quorix as HomeBridge).files.import({ paths: [path] }), source)
  await app.setChosenFiles([copy])
  // close the message about missing images, which the import shows, too
  await app.window.getByText('Some images weren’t in the file.').waitFor()
  await app.window.keyboard.press('Escape')
  await (await app.frame('tabbar')).locator('.ds-strip-home').click()
  await home.getByText('Lacking', { exact: true }).first().click()
  await app.command('file.save-local-copy')
  await home.getByText("Saved a local copy. An image couldn't be loaded and is missing or blurred.").waitFor()
})
