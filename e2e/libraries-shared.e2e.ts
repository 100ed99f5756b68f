import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorBridge } from '../src/shared/bridge.ts'
import { type Application, waitUntil, waitUntilMouseReaches } from './application.ts'
import { CloudProcess, createApiCaller, createTestOrg, startApplicationAsUser } from './cloud-users.ts'
import { type EditorControls, openEditor, switchToTab, waitForEditorOf } from './editor.ts'

const cloud = new CloudProcess()
let ada: Application
let ben: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
})

async function saveScreenshot(app: Application, name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await new Promise((done) => setTimeout(done, 600))
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

const press = ({ page }: EditorControls, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).first().click()
const waitForText = ({ page }: EditorControls, text: string) =>
  waitUntil(`“${text}”`, () => page.evaluate((words) => document.body.innerText.includes(words), text))

/** Opens a folder of the organisation in Home, and returns Home's page. */
async function openFolder(app: Application, team: string, folder: string) {
  const home = await app.frame('files')
  await expect
    .poll(async () => {
      await home.locator('.home-space').click()
      const studio = home.getByRole('menuitemradio', { name: 'Studio' })
      if ((await studio.count()) > 0) return studio.click().then(() => true)
      await home.locator('body').press('Escape')
      return false
    })
    .toBe(true)
  await home.getByRole('button', { name: team }).click()
  await home.getByRole('option', { name: folder }).dblclick()
  return home
}

async function shownFile(app: Application): Promise<EditorControls> {
  const tab = await waitUntil('the file', async () => (await app.state()).windows[0].state.tabs.at(-1))
  const editor = await waitForEditorOf(app, tab.fileKey)
  await editor.page.waitForSelector('[role=toolbar]')
  await waitUntilMouseReaches(app, editor.page)
  return editor
}

async function createComponent(app: Application, editor: EditorControls, name: string, x: number) {
  await app.window.keyboard.press('r')
  await editor.drag([x, 200], [x + 120, 240])
  await app.window.keyboard.press('Control+Alt+K')
  await editor.page.evaluate((title) => {
    const { engine } = window.__quorixEditor!
    engine.setProps(engine.getSelection().refs, { name: title })
  }, name)
}

const showPublish = async ({ page }: EditorControls) => {
  await page.evaluate(() => window.__quorixEditor!.ui.set({ publishOpen: true }))
  await page.waitForSelector('[data-change]')
}

const instances = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const pages = engine.pages().map(({ guid }) => guid)
    return engine.readNodes(pages, { subtree: true }).filter(({ type }) => type === 'INSTANCE').length
  })

/** Drags a component from the library's card in the assets panel to the canvas. */
async function dragComponentToCanvas(app: Application, { page }: EditorControls, y: number) {
  const tile = page.getByRole('button', { name: 'Button', exact: true })
  const picture = tile.locator('img').first()
  await waitUntil('its picture', () =>
    picture.evaluate((image) => (image as HTMLImageElement).naturalWidth > 0).catch(() => false),
  )
  const box = (await tile.boundingBox())!
  const { mouse } = app.window
  await mouse.move(box.x + 30, box.y + 30)
  await mouse.down()
  await mouse.move(700, y, { steps: 10 })
  await mouse.up()
}

test('one team uses another team’s library, also offline; of two simultaneous publishers one must review again', async () => {
  ;[ada, ben] = await Promise.all([
    startApplicationAsUser('Ada', cloud.origin),
    startApplicationAsUser('Ben', cloud.origin),
  ])
  const [asAda, asBen] = ['ada', 'ben'].map((name) => createApiCaller(cloud.origin, `${name}@example.com`))
  const org = await createTestOrg(cloud.origin)
  const makeTeam = async (as: typeof asAda, name: string, folder: string) => {
    const { team } = await as('POST', `/orgs/${org}/teams`, { name })
    await as('POST', `/teams/${team.id}/projects`, { name: folder })
    return team.id as string
  }
  const systems = await makeTeam(asAda, 'Systems', 'Library')
  await makeTeam(asBen, 'Product', 'Screens')

  const home = await openFolder(ada, 'Systems', 'Library')
  await home.getByRole('button', { name: 'New design file' }).first().click()
  const kit = await shownFile(ada)
  await kit.page.evaluate(() => window.__quorixEditor!.source.rename!('Kit'))
  await createComponent(ada, kit, 'Button', 500)
  await showPublish(kit)
  await kit.page.getByRole('combobox', { name: 'Who can use this library' }).click()
  await kit.page.getByRole('option', { name: 'All files of Studio' }).click()
  await saveScreenshot(ada, '01-publish')
  await press(kit, /^Publish \d+ changes?$/)
  await waitForText(kit, 'Library published')

  const his = await openFolder(ben, 'Product', 'Screens')
  await his.getByRole('button', { name: 'New design file' }).first().click()
  const screens = await shownFile(ben)
  await ben.window.keyboard.press('Alt+2')
  await press(screens, 'Libraries')
  await screens.page.locator('.library-tile', { hasText: 'Kit' }).waitFor()
  await saveScreenshot(ben, '02-libraries')
  await screens.page.locator('.library-tile', { hasText: 'Kit' }).click()
  await saveScreenshot(ben, '03-preview')
  await press(screens, 'Add to file')
  await waitForText(screens, 'Added Kit to this file')
  await saveScreenshot(ben, '04-added')
  await ben.window.keyboard.press('Escape')
  await screens.page.locator('.library-card', { hasText: 'Kit' }).click()
  await dragComponentToCanvas(ben, screens, 300)
  await waitUntil('the instance', async () => (await instances(screens)) === 1)
  await screens.waitUntilSaved()

  // the service stops, and Ben restarts his application offline
  await cloud.kill()
  await ben.end('quit')
  ben = await ben.restart()
  const again = await openEditor(ben, 'Screens', screens.fileKey)
  await again.page.waitForSelector('[role=toolbar]')
  await waitUntilMouseReaches(ben, again.page)
  await ben.window.keyboard.press('Alt+2')
  await again.page.locator('.library-card', { hasText: 'Kit' }).click()
  await dragComponentToCanvas(ben, again, 500)
  await waitUntil('another instance', async () => (await instances(again)) === 2)
  await saveScreenshot(ben, '05-offline')

  // Ada publishes an update before Ben is connected again. His application must then ask for what it missed
  await cloud.start()
  await kit.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const nodes = engine.readNodes([store.page], { subtree: true })
    engine.setProps([nodes.find(({ name }) => name === 'Button')!.guid], { opacity: 0.5 })
  })
  await showPublish(kit)
  await press(kit, /^Publish \d+ changes?$/)
  await waitForText(kit, 'Library published')
  await waitForText(again, '1 library update available')

  // the assets of Ada's own library can be searched from another file that uses the library
  const library = await kit.page.evaluate(() => {
    const { nav } = window.quorix as EditorBridge
    void nav.goHome()
    return window.__quorixEditor!.source.libraries!.libraryKey
  })
  await waitUntilMouseReaches(ada, home)
  await home.getByRole('button', { name: 'New design file' }).first().click()
  await waitUntil('another tab', async () => (await ada.state()).windows[0].state.tabs.length === 2)
  const poster = await shownFile(ada)
  await poster.page.evaluate(async (key) => {
    const { source, ui } = window.__quorixEditor!
    await source.libraries!.setEnabled(key, true)
    ui.set({ visualSearch: { count: 1 } })
  }, library)
  const search = poster.page.locator('.visual-search')
  await search.getByRole('combobox', { name: 'Search in' }).click()
  await poster.page.getByRole('option', { name: 'Kit' }).click()
  const tile = search.locator('.visual-search-grid > li', { hasText: 'Button' })
  // the search index of the library is built when the library hasn't changed for half a minute
  const isFound = async () => {
    for (const typed of ['', 'butt']) await search.locator('input').first().fill(typed)
    await poster.page.waitForTimeout(1000)
    return (await tile.count()) > 0
  }
  await expect.poll(isFound, { timeout: 120_000 }).toBe(true)
  await tile.locator('img').waitFor()
  await saveScreenshot(ada, '06-search')
  await tile.locator('button').first().click()
  await waitUntil('the instance that was found', async () => (await instances(poster)) === 1)
  await switchToTab(ada, 'Kit', kit)

  // Ada and Ben both change the library and publish it at the same time
  await asAda('PUT', `/teams/${systems}/members`, { email: 'ben@example.com', role: 'editor' })
  await ben.window.keyboard.press('Control+w')
  await waitUntil('Home', async () => (await ben.state()).windows[0].state.tabs.length === 0)
  const folder = await openFolder(ben, 'Systems', 'Library')
  await folder.getByRole('option', { name: 'Kit' }).dblclick()
  const bens = await shownFile(ben)
  await createComponent(ada, kit, 'Card', 700)
  await waitUntil('the card at Ben’s', async () =>
    Object.values(await bens.readDocument()).some((node) => (node as { name?: string }).name === 'Card'),
  )
  await Promise.all([showPublish(kit), showPublish(bens)])
  await Promise.all([kit, bens].map((editor) => press(editor, /^Publish \d+ changes?$/)))
  const refused = await waitUntil('who came second', async () => {
    for (const editor of [kit, bens])
      if ((await editor.page.getByText('Someone else published this library').count()) > 0) return editor
    return null
  })
  await waitForText(refused === kit ? bens : kit, 'Library published')
  await saveScreenshot(refused === kit ? ada : ben, '07-refused')
  await press(refused, 'Review')
  await refused.page.getByRole('dialog', { name: 'Publish changes' }).waitFor()
})
