import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { createDevelopmentPluginId } from '../src/shared/plugins/plugin-manifest.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import { type Application, waitUntilMouseReaches } from './application.ts'
import { CloudProcess, createApiCaller, startApplicationAsUser } from './cloud-users.ts'
import { type EditorControls, openEditor, switchToTab } from './editor.ts'

const cloud = new CloudProcess()
const userData = mkdtempSync(join(tmpdir(), 'mirelo-private-plugins-'))
let app: Application
beforeAll(async () => {
  await cloud.start()
  mkdirSync(join(userData, 'plugins'))
  // two plugins whose manifests have the same id
  const list = Object.entries({
    Greeter: `vuzir.clientStorage.setAsync('token', 'secret').then(() => vuzir.closePlugin('Hello there'))`,
    Impostor: `vuzir.clientStorage.getAsync('token').then((token) => vuzir.closePlugin('Found ' + (token || 'nothing')))`,
  }).map(([name, code]) => {
    const folder = join(userData, name)
    mkdirSync(folder, { recursive: true })
    const path = join(folder, 'manifest.json')
    const manifest = { name, id: '1234567890123456789', api: '1.0.0', main: 'code.js' }
    writeFileSync(path, JSON.stringify({ ...manifest, documentAccess: 'dynamic-page' }))
    writeFileSync(join(folder, 'code.js'), code)
    return { path, id: createDevelopmentPluginId(path), name, addedAt: 1 }
  })
  writeFileSync(join(userData, 'plugins/development.json'), JSON.stringify(list))
})
afterAll(async () => {
  await app?.stop()
  await cloud.stop()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/**
 * Creates two organisations. The lab publishes plugins. The studio only allows approved plugins, and has a workspace
 * for each team.
 */
async function createOrganisations(hands: EditorControls) {
  return hands.page.evaluate(async () => {
    const { orgs, admin, teams, projects } = (
      window.__quorixEditor!.source as unknown as { store: StoreClient }
    ).store
    const fileIn = async (orgId: string, name: string) => {
      const team = await teams.create(orgId, { name })
      const folder = await projects.create(team.id, { name: 'Files' })
      const { fileKey } = await projects.createFile(folder.id, { name })
      return { team: team.id, fileKey: fileKey! }
    }
    const lab = await orgs.create({ name: 'Lab' })
    const { fileKey: tools } = await fileIn(lab.id, 'Tools')
    const studio = await orgs.create({ name: 'Studio' })
    const [me] = (await admin.people(studio.id)).items
    const placed = async (name: string) => {
      const { team, fileKey } = await fileIn(studio.id, name)
      const { id } = await admin.createWorkspace(studio.id, { name, adminIds: [me!.id] })
      await admin.updateWorkspace(id, { teams: { add: [team] } })
      return fileKey
    }
    const [brand, web] = [await placed('Brand'), await placed('Web')]
    await admin.updateSettings(studio.id, { pluginApproval: 'approved', pluginRequests: true })
    return { tools, brand, web }
  })
}

/** Runs a plugin from the Actions menu, where it can be in two lists: recently used and published. */
async function runPlugin({ page }: EditorControls, which: 'recent' | 'published', name = 'Greeter') {
  await page.locator('[data-tool="actions"]').click()
  await page.getByRole('tab', { name: 'Plugins' }).click()
  const rows = page.getByRole('option', { name })
  await (which === 'recent' ? rows.first() : rows.last()).click()
}
const waitForToast = ({ page }: EditorControls, text: string) =>
  page.locator('[data-ds="Toast"]', { hasText: text }).waitFor()

test('a plugin of one organisation only runs where another organisation has approved it', async () => {
  app = await startApplicationAsUser('Ada', cloud.origin, { userData })
  const { tools, brand, web } = await createOrganisations(await openEditor(app, 'Mine'))

  const lab = await openEditor(app, 'Tools', tools)
  const publish = async (names: readonly string[], version: number) => {
    await lab.page.getByRole('button', { name: 'Main menu' }).click()
    await lab.page.getByRole('menuitem', { name: 'Plugins' }).hover()
    await lab.page.getByRole('menuitem', { name: 'Development' }).hover()
    await lab.page.getByRole('menuitem', { name: 'Manage plugins in development…' }).click()
    for (const name of names) {
      const row = lab.page.locator('.plugin-list').first().getByRole('listitem').filter({ hasText: name })
      await row.getByRole('button', { name: 'Publish' }).click()
      await waitForToast(lab, `Published version ${version} of ${name}`)
    }
    await app.window.keyboard.press('Escape')
  }
  await publish(['Greeter', 'Impostor'], 1)
  await runPlugin(lab, 'published')
  await waitForToast(lab, 'Hello there')
  // A plugin in development is identified by the id in its manifest, so it can read the data of another one on its
  // author's device. A published plugin can't
  await runPlugin(lab, 'recent', 'Impostor')
  await waitForToast(lab, 'Found secret')
  await runPlugin(lab, 'published', 'Impostor')
  await waitForToast(lab, 'Found nothing')

  // a user of the studio asks for approval, and an admin approves the plugin for one workspace
  const inWeb = await openEditor(app, 'Web', web)
  await runPlugin(inWeb, 'recent')
  await waitForToast(inWeb, 'Your organization only allows approved plugins')
  await inWeb.page.getByRole('button', { name: 'Ask for approval' }).click()
  await waitForToast(inWeb, 'Asked your admins to approve Greeter')
  await app.command('file.open-file-browser')
  const home = await app.frame('files')
  await waitUntilMouseReaches(app, home)
  await home.locator('.home-space').click()
  await home.getByRole('menuitemradio', { name: 'Studio' }).click()
  await home.getByRole('button', { name: 'Admin', exact: true }).click()
  await home.getByRole('tab', { name: 'Plugins and widgets' }).click()
  await home.locator('[data-row]', { hasText: 'Greeter' }).first().click()
  await home.getByRole('radio', { name: 'Specific workspaces' }).click()
  await home.getByRole('checkbox', { name: 'Brand' }).check()
  await home.getByRole('button', { name: 'Approve', exact: true }).click()
  await home.getByText('Approved Greeter').waitFor()

  const inBrand = await openEditor(app, 'Brand', brand)
  await runPlugin(inBrand, 'recent')
  await waitForToast(inBrand, 'Hello there')
  // the list of recent plugins runs the latest published version
  writeFileSync(join(userData, 'Greeter/code.js'), `vuzir.closePlugin('Hello again')`)
  await switchToTab(app, 'Tools', lab)
  await publish(['Greeter'], 2)
  await switchToTab(app, 'Brand', inBrand)
  await runPlugin(inBrand, 'recent')
  await waitForToast(inBrand, 'Hello again')
  await switchToTab(app, 'Web', inWeb)
  await runPlugin(inWeb, 'recent')
  await waitForToast(inWeb, 'Your organization only allows approved plugins')

  // a plugin that an admin has removed is still listed as recently used, but doesn't start any more
  await switchToTab(app, 'Tools', lab)
  const call = createApiCaller(cloud.origin, 'ada@example.com')
  const labId = await lab.page.evaluate(() => window.__quorixEditor!.source.fileSpace!()!.orgId)
  const { plugins } = await call('GET', `/orgs/${labId}/plugins`)
  await call('DELETE', `/plugins/${plugins.find(({ name }: { name: string }) => name === 'Impostor').id}`)
  await runPlugin(lab, 'recent', 'Impostor')
  await waitForToast(lab, 'Your organization removed it')

  // without the service, the plugin and its approval are read from this device
  await cloud.kill()
  await app.end('quit')
  app = await app.restart()
  const later = await openEditor(app, 'Brand', brand)
  await runPlugin(later, 'recent')
  await waitForToast(later, 'Hello again')
})
