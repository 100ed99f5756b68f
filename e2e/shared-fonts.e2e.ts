import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, until } from './application.ts'
import { editorOf, openEditor } from './editor.ts'
import { renamed } from './faces.ts'
import { CloudProcess, joinOrganizations, leftWelcome, ownBrowser } from './people.ts'

const cloud = new CloudProcess()
const [adasBrowser, bensBrowser] = [ownBrowser(), ownBrowser()]
const folder = mkdtempSync(join(tmpdir(), 'shared-fonts-'))
let ada: Application
let ben: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
  rmSync(folder, { recursive: true, force: true })
})

async function start(browser: ReturnType<typeof ownBrowser>, name: string) {
  const app = await startApplication({ env: { ...browser.env, MIRELO_SERVER: cloud.origin } })
  const welcome = await app.frame('welcome')
  await welcome.getByRole('button', { name: 'Log in with Google' }).click()
  await browser.signUp(name)
  await leftWelcome(app)
  return app
}

/** An organisation of Ada's with Ben in it, and a team's folder for both. */
async function organization() {
  let token = ''
  const send = async (method: string, path: string, body: object) => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    const answer = await fetch(cloud.origin + path, { method, headers, body: JSON.stringify(body) })
    expect(answer.status, path).toBe(200)
    return answer.json()
  }
  token = (await send('POST', '/dev/token', { email: 'ada@example.com' })).token
  const { org } = await send('POST', '/orgs', { name: 'Studio' })
  await send('POST', `/orgs/${org.id}/admin/people`, { emails: ['ben@example.com'], role: 'member' })
  await joinOrganizations(cloud.origin, 'ben@example.com')
  const { team } = await send('POST', `/orgs/${org.id}/teams`, { name: 'Brand' })
  await send('PUT', `/teams/${team.id}/members`, { email: 'ben@example.com', role: 'editor' })
  await send('POST', `/teams/${team.id}/projects`, { name: 'Spring' })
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

test('a font that somebody shares is everybody’s in its team, also while the service is gone', {
  timeout: 240_000,
}, async () => {
  ;[ada, ben] = await Promise.all([start(adasBrowser, 'Ada'), start(bensBrowser, 'Ben')])
  await organization()

  // Ben has a file open when Ada uploads
  const his = await teamOf(ben)
  await his.getByRole('option', { name: 'Spring' }).dblclick()
  await his.getByRole('button', { name: 'New design file' }).click()
  const tab = await until('his file', async () => (await ben.state()).windows[0].state.tabs[0])
  let editor = await editorOf(ben, tab.fileKey)
  await editor.page.evaluate(() => window.__quorixEditor!.setTool('TEXT'))
  await editor.click(500, 300)
  await ben.window.keyboard.type('Hamburg')
  await ben.window.keyboard.press('Escape')

  const [house, broken] = ['House.ttf', 'Broken.ttf'].map((name) => join(folder, name)) as [string, string]
  writeFileSync(house, renamed('Inter', 'House'))
  writeFileSync(broken, 'no font')
  await ada.chooseFiles([house, broken])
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
  await editor.page.locator('[data-family="House Variable"]').click({ timeout: 15_000 })
  const drawn = () =>
    editor.page.evaluate(() => window.__quorixEditor!.engine.fontInfo('House Variable', 'Regular') !== null)
  await until('the font', drawn)
  await editor.saved()

  await cloud.kill()
  await ben.end('quit')
  ben = await ben.restart()
  editor = await openEditor(ben, 'Untitled', tab.fileKey)
  await until('the font without the service', drawn)
  expect(await editor.page.locator('[data-missing-fonts]').count()).toBe(0)
})
