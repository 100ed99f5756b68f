import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import {
  CloudProcess,
  createFakeBrowser,
  signUpAndOpenLink,
  signUpAndShareByLink,
  waitForFileWindow,
} from './cloud-users.ts'
import { type EditorControls, openEditor } from './editor.ts'

const cloud = new CloudProcess()
const [adasBrowser, bensBrowser] = [createFakeBrowser(), createFakeBrowser()]
let ada: Application
let ben: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
})

const names = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const nodes = engine.readNodes(
      engine.pages().map(({ guid }) => guid),
      { subtree: true },
    )
    return nodes.flatMap(({ type, name }) => (type === 'ROUNDED_RECTANGLE' ? [name] : [])).sort()
  })

async function drawNamedRectangle(
  app: Application,
  editor: EditorControls,
  name: string,
  at: [number, number],
) {
  await app.window.keyboard.press('r')
  await editor.drag(at, [at[0] + 60, at[1] + 40])
  await editor.page.evaluate((name) => {
    const { engine } = window.__quorixEditor!
    engine.setProps(engine.getSelection().refs, { name })
  }, name)
}

const waitForLayers = (editor: EditorControls, ...expected: string[]) =>
  expect.poll(() => names(editor)).toEqual(expected.sort())

const postOf = ({ page }: EditorControls, patch?: object) =>
  page.evaluate((patch) => {
    const { engine } = window.__quorixEditor!
    const layers = engine.readNodes([engine.pages()[0]!.guid], { subtree: true })
    const card = layers.find(({ name }) => name === 'Card')!
    const post = JSON.parse(
      card.pluginData?.[0]?.value ?? '{"formatId":"square","caption":"","status":"draft"}',
    )
    const value = JSON.stringify({ ...post, ...patch })
    if (patch)
      engine.setProps([card.guid], { pluginData: [{ pluginID: 'quorix.social', key: 'post', value }] })
    return post
  }, patch)

/**
 * Checks that undoing an agent's changes keeps a new component if another user has already inserted an instance of it.
 */
async function checkUndoOfAgent(first: EditorControls, second: EditorControls) {
  const main = await first.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const guid = engine.newGuid()
    const [page] = engine.pages()
    const text = { guid: engine.newGuid(), type: 'TEXT', name: 'Label', textData: { characters: 'Buy' } }
    engine.actorBegin(900, { label: 'Agent', merge: true, undoTo: 900 })
    const layers = [
      { guid, type: 'SYMBOL', name: 'Made', parentIndex: { guid: page!.guid, position: '~' } },
      { ...text, parentIndex: { guid, position: '!' } },
    ]
    const nodeChanges = layers.map((layer) => ({ ...layer, phase: 'CREATED', size: { x: 90, y: 40 } }))
    engine.applyChanges({ nodeChanges } as never, 'user')
    engine.actorEnd(false)
    return guid
  })
  const shown = ({ page }: EditorControls) =>
    page.evaluate((main) => {
      const { engine } = window.__quorixEditor!
      const layers = engine.readNodes([engine.pages()[0]!.guid], { subtree: true, childIds: true })
      const copy = layers.find(({ symbolData }) => symbolData?.symbolID === main)
      const inside = copy ? engine.readNodes([copy.guid], { subtree: true }) : []
      return inside.find(({ type }) => type === 'TEXT')?.textData?.characters
    }, main)
  await expect
    .poll(() =>
      second.page.evaluate((main) => {
        const { engine } = window.__quorixEditor!
        return engine.readNode(main)
          ? engine.runCommand('INSERT_INSTANCE', { main, x: 900, y: 0 }).status
          : null
      }, main),
    )
    .toBe(0)
  await expect.poll(() => shown(first)).toBe('Buy')
  await first.page.evaluate(() => window.__quorixEditor!.engine.actorUndo(900, false))
  for (const hands of [first, second]) await expect.poll(() => shown(hands)).toBe('Buy')
}

/**
 * Checks that two users can type in the same word at the same time, even while the service is unavailable. No character
 * is lost, and each user's characters stay in the order in which they were typed. While the service is unavailable, one
 * user also edits the caption of a post, and the other sets its status.
 */
async function checkTypingTogether(first: EditorControls, second: EditorControls) {
  const textIn = ({ page }: EditorControls) =>
    page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const pages = engine.pages().map(({ guid }) => guid)
      const [text] = engine.readNodes(pages, { subtree: true }).filter(({ type }) => type === 'TEXT')
      return text ? { ref: text.guid, characters: text.textData?.characters ?? '' } : null
    })
  await ada.window.keyboard.press('t')
  await first.click(420, 120)
  await ada.window.keyboard.type('start wonderful end')
  await ada.window.keyboard.press('Escape')
  await expect.poll(async () => (await textIn(second))?.characters).toBe('start wonderful end')
  const begin = async (app: Application, editor: EditorControls, caret: number) => {
    const { ref } = (await textIn(editor))!
    await editor.page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), ref)
    for (const key of ['Enter', 'Home', ...Array(caret).fill('ArrowRight')])
      await app.window.keyboard.press(key)
  }
  await begin(ada, first, 8)
  await begin(ben, second, 12)
  const [upper, lower] = ['ABCDEFGHIJKLMNOPQRSTUVWXYZ', '01234567890123456789012345']
  const type = (at: number, delay: number) =>
    Promise.all([
      ada.window.keyboard.type(upper.slice(at, at + 9), { delay }),
      ben.window.keyboard.type(lower.slice(at, at + 9), { delay }),
    ])
  await type(0, 60)
  await postOf(first, { altText: 'A card' })
  await expect.poll(() => postOf(second)).toMatchObject({ altText: 'A card' })
  await cloud.kill()
  await postOf(first, { caption: 'Summer sale', hashtags: ['sale'] })
  await postOf(second, { status: 'approved' })
  await type(9, 20)
  await cloud.start()
  await type(18, 60)
  const whole = `start wo${upper}nder${lower}ful end`
  await expect.poll(async () => (await textIn(first))?.characters).toBe(whole)
  await expect.poll(async () => (await textIn(second))?.characters).toBe(whole)
  const post = { altText: 'A card', caption: 'Summer sale', hashtags: ['sale'], status: 'approved' }
  for (const hands of [first, second]) await expect.poll(() => postOf(hands)).toMatchObject(post)
  for (const app of [ada, ben]) await app.window.keyboard.press('Escape')
}

test('two users draw in one file, also offline, and a crash loses nothing', async () => {
  const server = cloud.origin
  ada = await startApplication({ env: adasBrowser.env })
  const first = await openEditor(ada, 'Plan')
  await drawNamedRectangle(ada, first, 'Card', [400, 300])
  await waitForLayers(first, 'Card')

  // sharing uploads Ada's file to the service
  const link = await signUpAndShareByLink(ada, first, adasBrowser, server)
  expect(link).toMatch(new RegExp(`^${server}/f/[\\w-]+\\?node-id=`))

  // Ben's application is preset to this service, so he first has to log in
  ben = await startApplication({ env: { ...bensBrowser.env, MIRELO_SERVER: server } })
  let second = await signUpAndOpenLink(ben, bensBrowser, 'Ben', link)
  await waitForLayers(second, 'Card')

  await drawNamedRectangle(ben, second, 'Button', [600, 300])
  await waitForLayers(first, 'Button', 'Card')
  await drawNamedRectangle(ada, first, 'Badge', [400, 500])
  await waitForLayers(second, 'Badge', 'Button', 'Card')

  // the service is unavailable for a while, and Ben's application crashes during this time
  await cloud.kill()
  await drawNamedRectangle(ada, first, 'Offline A', [500, 500])
  await drawNamedRectangle(ben, second, 'Offline B', [700, 500])
  await second.waitUntilSaved()
  await ben.end('kill')
  await cloud.start()
  ben = await ben.restart()
  second = await openEditor(ben, 'Plan', second.fileKey)
  const everything = ['Badge', 'Button', 'Card', 'Offline A', 'Offline B']
  await waitForLayers(first, ...everything)
  await waitForLayers(second, ...everything)

  await checkTypingTogether(first, second)
  await checkUndoOfAgent(first, second)

  // the stored tokens are encrypted, so copying a user's files doesn't give access to the account
  for (const { userData } of [ada, ben]) {
    const accounts = readFileSync(join(userData, 'accounts.json'), 'utf8')
    expect(JSON.parse(accounts).accounts[0].token).toMatch(/^enc:/)
  }
})

test('each account has its own files, and the application also works without an account', async () => {
  const home = () => ada.frame('files')
  // Home reloads for another account, so look up its page each time
  const filesAre = (...names: string[]) =>
    expect
      .poll(
        async () => {
          const page = await home()
          if (!(await page.getByRole('heading', { name: 'Recents' }).isVisible())) return null
          return page
            .locator('[data-collection-item]')
            .evaluateAll((cards) => cards.map((card) => card.ariaLabel))
        },
        { timeout: 60_000 },
      )
      .toEqual(names)
  const choose = async (role: 'menuitem' | 'menuitemcheckbox', name: string) => {
    const page = await home()
    await page.getByRole('button', { name: 'Account', exact: true }).click()
    await page.getByRole(role, { name }).click()
  }
  await ada.command('file.close-tab')
  await filesAre('Plan')
  await choose('menuitem', 'Add account')
  await adasBrowser.signUp('Cem')
  await filesAre()
  await choose('menuitemcheckbox', 'Ada')
  await filesAre('Plan')

  await choose('menuitem', 'Log out of all accounts')
  await waitUntil('the welcome window', async () => {
    const { windows, welcome, loading } = await ada.state()
    return welcome && windows.length === 0 && loading === 0
  })
  await ada.reconnect()
  const welcome = await ada.frame('welcome')
  await welcome.getByRole('button', { name: 'Continue without an account' }).click()
  await waitForFileWindow(ada)
  await filesAre()
})
