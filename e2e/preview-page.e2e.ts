import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorBridge } from '../src/shared/bridge.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { createDevModeDesign, DESIGN } from './dev-design.ts'
import { openEditor } from './editor.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let app: Application
beforeAll(async () => {
  app = await startApplication()
})
afterAll(() => app?.stop())

test('a preview in one file shows what developers see in the editor', async () => {
  const { page, fileKey } = await openEditor(app, 'Shop')
  const path = join(app.userData, 'shop.html')
  await app.setChosenFiles([path])
  await page.waitForFunction(() => window.__quorixEditor)
  const current = await page.evaluate(() => window.__quorixEditor!.store.page)
  await page.evaluate(
    async ([message, button, key]) => {
      const { engine, source } = window.__quorixEditor!
      engine.applyChanges(message, 'user')
      await source.flush()
      await source.devMode!.addLink(button, { name: 'Button story', url: 'https://stories.example/button' })
      engine.pump()
      const snapshot = engine.encodeDocumentKiwi({ derived: true })
      const options = { pageIds: 'all' as const, inspect: true, export: true }
      await (window.quorix as EditorBridge).files.exportPreview({ fileKey: key, snapshot, options })
    },
    [createDevModeDesign(current), DESIGN.button, fileKey] as const,
  )

  const viewer = await web.browser.newPage({ viewport: { width: 1280, height: 900 } })
  await viewer.goto(pathToFileURL(path).href)
  const row = (name: string) => viewer.getByRole('treeitem').filter({ hasText: name })
  const keep = async (name: string) => {
    const folder = process.env.MIRELO_SHOTS
    if (folder) await viewer.screenshot({ path: join(folder, `${name}.png`) })
  }
  await row('Checkout').waitFor()
  await row('Checkout').locator('.ds-layer-disclosure').first().click()
  await row('Card').click()
  await viewer.getByText('display: flex').first().waitFor()
  await keep('preview-card')

  // choose another code language
  await viewer.getByRole('button', { name: /^Code language/ }).click()
  await viewer
    .getByRole('menuitem', { name: 'iOS' })
    .or(viewer.getByText('iOS', { exact: true }))
    .first()
    .hover()
  await viewer.getByText('SwiftUI', { exact: true }).last().click()
  await viewer.getByText('VStack').first().waitFor()
  await keep('preview-swift')

  await row('Button').first().click()
  await viewer.getByText('Button story').waitFor()

  // pointing at a layer shows its distance to the selected one
  await row('Card').click()
  const box = (await viewer.locator('#engine-canvas').boundingBox())!
  const labels = viewer.locator('.dev-measurements text')
  await waitUntil('distances', async () => {
    for (const y of [0.6, 0.65]) {
      await viewer.mouse.move(box.x + box.width / 2, box.y + box.height * y)
      if ((await labels.count()) > 0) return true
    }
    return false
  })
  await keep('preview-distances')
  expect(await viewer.getByRole('button', { name: /Set status|Explore component/ }).count()).toBe(0)
  await viewer.close()
})
