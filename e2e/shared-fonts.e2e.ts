import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, waitUntil } from './application.ts'
import { CloudProcess, createApiCaller, createTestOrg, startApplicationAsUser } from './cloud-users.ts'
import { openEditor, waitForEditorOf } from './editor.ts'
import { renameFontFamily } from './faces.ts'

const cloud = new CloudProcess()
const folder = mkdtempSync(join(tmpdir(), 'shared-fonts-'))
let ada: Application
let ben: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
  rmSync(folder, { recursive: true, force: true })
})

/** Creates a team with a folder that Ada and Ben share. */
async function createSharedFolder() {
  const call = createApiCaller(cloud.origin, 'ada@example.com')
  const { team } = await call('POST', `/orgs/${await createTestOrg(cloud.origin)}/teams`, { name: 'Brand' })
  await call('PUT', `/teams/${team.id}/members`, { email: 'ben@example.com', role: 'editor' })
  await call('POST', `/teams/${team.id}/projects`, { name: 'Spring' })
}

async function teamOf(app: Application) {
  const home = await app.frame('files')
  await expect
    .poll(async () => {
      await home.locator('.home-space').click()
      const count = await home.getByRole('menuitemradio', { name: 'Studio' }).count()
      if (count === 0) await home.locator('body').press('Escape')
      return count
    })
    .toBe(1)
  await home.getByRole('menuitemradio', { name: 'Studio' }).click()
  await home.getByRole('button', { name: 'Brand' }).click()
  return home
}

test('a shared font can be used by the whole team, also while the service is unavailable', async () => {
  ;[ada, ben] = await Promise.all([
    startApplicationAsUser('Ada', cloud.origin),
    startApplicationAsUser('Ben', cloud.origin),
  ])
  await createSharedFolder()

  // Ben has a file open while Ada uploads the font
  const his = await teamOf(ben)
  await his.getByRole('option', { name: 'Spring' }).dblclick()
  await his.getByRole('button', { name: 'New design file' }).click()
  const tab = await waitUntil('his file', async () => (await ben.state()).windows[0].state.tabs[0])
  let editor = await waitForEditorOf(ben, tab.fileKey)
  await editor.page.evaluate(() => window.__quorixEditor!.setTool('TEXT'))
  await editor.click(500, 300)
  await ben.window.keyboard.type('Hamburg')
  await ben.window.keyboard.press('Escape')

  const [house, broken] = ['House.ttf', 'Broken.ttf'].map((name) => join(folder, name)) as [string, string]
  writeFileSync(house, renameFontFamily('Inter', 'House'))
  writeFileSync(broken, 'no font')
  await ada.setChosenFiles([house, broken])
  const hers = await teamOf(ada)
  await hers.getByRole('button', { name: 'Team menu' }).click()
  await hers.getByRole('menuitem', { name: 'Team settings…' }).click()
  await hers.getByRole('button', { name: 'View team’s fonts' }).click()
  await hers.getByText('No fonts have been uploaded to Brand yet').waitFor()
  await hers.getByRole('button', { name: 'Upload fonts' }).click()
  await hers.getByText('Broken.ttf: Not a font file').waitFor()
  const upload = hers.getByRole('button', { name: 'Upload', exact: true })
  expect(await upload.isDisabled()).toBe(true)
  await hers.getByRole('checkbox', { name: /necessary rights/ }).click()
  await upload.click()
  await hers.getByText('Uploaded 1 font').waitFor()
  await hers.getByRole('list', { name: 'Brand fonts' }).getByText('House Variable').waitFor()

  await editor.page.click('[aria-label="Font family"]')
  await editor.page.locator('[data-family="House Variable"]').click()
  const drawn = () =>
    editor.page.evaluate(() => window.__quorixEditor!.engine.fontInfo('House Variable', 'Regular') !== null)
  await waitUntil('the font', drawn)
  await editor.waitUntilSaved()

  await cloud.kill()
  await ben.end('quit')
  ben = await ben.restart()
  editor = await openEditor(ben, 'Untitled', tab.fileKey)
  await waitUntil('the font without the service', drawn)
  expect(await editor.page.locator('[data-missing-fonts]').count()).toBe(0)
})
