import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { StoreClient } from '../src/shared/store/index.ts'
import { type Application, waitUntil } from './application.ts'
import { CloudProcess, startApplicationAsUser } from './cloud-users.ts'
import { type EditorControls, openEditor } from './editor.ts'

const cloud = new CloudProcess()
let app: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await app?.stop()
  await cloud.stop()
})

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await new Promise((done) => setTimeout(done, 600))
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

/** Creates an organisation with a folder and two files in it, and returns the keys of the files. */
const makeFiles = ({ page }: EditorControls) =>
  page.evaluate(async () => {
    const { store } = window.__quorixEditor!.source as unknown as { store: StoreClient }
    const org = await store.orgs.create({ name: 'Studio' })
    const team = await store.teams.create(org.id, { name: 'Brand' })
    const folder = await store.projects.create(team.id, { name: 'Systems' })
    const files: string[] = []
    for (const name of ['Kit', 'Screens'])
      files.push((await store.projects.createFile(folder.id, { name })).fileKey)
    return files
  })

async function publishCard({ page }: EditorControls) {
  await page.evaluate(() => {
    const { engine, ui } = window.__quorixEditor!
    const [guid, parent] = [engine.newGuid(), engine.pages()[0]!.guid]
    const layer = { guid, phase: 'CREATED', type: 'FRAME', name: 'Card', size: { x: 80, y: 40 } }
    const parentIndex = { guid: parent, position: '!' }
    engine.applyChanges({ nodeChanges: [{ ...layer, parentIndex }] } as never, 'user')
    engine.runCommand('CREATE_COMPONENT', { refs: [guid] })
    ui.set({ publishOpen: true })
  })
  await page.getByRole('button', { name: /^Publish \d+ change/ }).click()
  await page.getByText('Library published').waitFor()
  return page.evaluate(() => window.__quorixEditor!.source.libraries!.libraryKey)
}

/** Inserts five instances of the library's card, detaches one of them, and undoes that. */
const insertCards = ({ page }: EditorControls, library: string) =>
  page.evaluate(async (key) => {
    const { engine, source } = window.__quorixEditor!
    const { assets } = await source.libraries!.version(key)
    const payloads = await source.libraries!.payloads(key, assets, { withDependencies: true })
    const copies = engine.importAssets(payloads as never, { libraryKey: key }).assets
    const main = copies[0]!.id as string
    const place = (_: unknown, i: number) =>
      engine.runCommand('INSERT_INSTANCE', { main, x: i * 100, y: 0 }).created[0]!
    const [first] = Array.from({ length: 5 }, place)
    engine.runCommand('DETACH_INSTANCE', { refs: [first!] })
    engine.undo()
  }, library)

test('the library’s analytics count five inserted cards and one detachment that was undone', async () => {
  app = await startApplicationAsUser('Ada', cloud.origin)
  const [kitKey, screensKey] = await makeFiles(await openEditor(app, 'Notes'))
  const library = await publishCard(await openEditor(app, 'Kit', kitKey))
  const screens = await openEditor(app, 'Screens', screensKey)
  await insertCards(screens, library)
  await screens.waitUntilSaved()
  // the file reports which library assets it uses when its tab is closed
  await app.window.keyboard.press('Control+w')
  const told = () =>
    (readdirSync(app.userData, { recursive: true }) as string[]).some(
      (path) =>
        path.endsWith('library-usage.json') &&
        readFileSync(join(app.userData, path), 'utf8').includes(screensKey!),
    )
  await waitUntil('what the file uses', told)
  // quitting sends the counted insertions and detachments to the service
  await app.end('quit')
  app = await app.restart()

  const { page } = await openEditor(app, 'Kit', kitKey)
  const figures = page.getByRole('dialog', { name: 'Library analytics' })
  await page.evaluate(() => window.__quorixEditor!.ui.set({ librariesDialog: { tab: 'libraries' } }))
  await page.getByRole('button', { name: 'Library analytics' }).click()
  await saveScreenshot('opened')
  await figures.getByText('5 insertions · 1 detachment').waitFor()
  await saveScreenshot('overview')
  await figures.getByRole('tab', { name: 'Analytics' }).click()
  const row = figures.locator('tbody tr', { hasText: 'Card' })
  await expect.poll(() => row.locator('td').allInnerTexts()).toEqual(['Card', '5', '1', '5', '1', '1'])
  await saveScreenshot('analytics')
  const csv = await page.evaluate((key) => {
    const { views } = window.__quorixEditor!.source.libraries!.analytics
    return views.analytics.csv(key, { type: 'component', range: 30 })
  }, library)
  expect(csv.split('\r\n')[1]).toMatch(/,Card,,,5,5,1,1,1$/)
})
