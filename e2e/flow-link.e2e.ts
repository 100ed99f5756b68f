import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import { startApplication } from './application.ts'
import { CloudProcess, createFakeBrowser, signUpAndShareByLink } from './cloud-users.ts'
import { openEditor } from './editor.ts'
import { createLinkedScreens, currentScreenName } from './prototype-player.ts'

test('a flow’s link from the application plays its screen in a client’s browser', async () => {
  const cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
  await cloud.start()
  const browsers = createFakeBrowser()
  const app = await startApplication({ env: { ...browsers.env, MIRELO_HEADLESS: '1280x800' } })
  const client = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  try {
    const editor = await openEditor(app, 'Plan')
    const { page } = editor
    await createLinkedScreens(page, await page.evaluate(() => window.__quorixEditor!.store.page))
    await page.evaluate(() => window.__quorixEditor!.engine.setSelection(['77:3']))
    await page.getByRole('tab', { name: 'Prototype', exact: true }).click()
    await page.getByRole('button', { name: 'Add starting point' }).click()
    const copy = page.getByRole('button', { name: 'Copy flow link' })
    await copy.click()
    // the file isn't shared yet, so no other user could open the link
    await page.getByText(/Share this file from the editor first/).waitFor()
    await signUpAndShareByLink(app, editor, browsers, cloud.origin, 'can view')
    await app.browser.contexts()[0]!.grantPermissions(['clipboard-read', 'clipboard-write'])
    await copy.click()
    await page.getByText('Link copied to clipboard').waitFor()
    const link = await page.evaluate(() => navigator.clipboard.readText())
    const viewer = await client.newPage()
    await viewer.goto(link)
    await expect.poll(() => currentScreenName(viewer)).toBe('There')
  } finally {
    await client.close()
    await app.stop()
    await cloud.stop()
  }
})
