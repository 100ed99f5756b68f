import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import type { StoreClient } from '../src/shared/store/index.ts'
import { WAIT_TIMEOUT_MS } from './application.ts'
import { CloudProcess, createApiCaller } from './cloud-users.ts'

// Mirelo in browsers, served by the cloud service. Each test continues where the previous one ended.

const cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
let browser: Browser
let ada: Page
let ben: Page
let link = ''
beforeAll(async () => {
  await cloud.start()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
})
afterAll(async () => {
  await browser?.close()
  await cloud.stop()
})

const openBrowserPage = async (options: BrowserContextOptions = {}) => {
  const context = await browser.newContext({ viewport: { width: 1280, height: 800 }, ...options })
  context.setDefaultTimeout(WAIT_TIMEOUT_MS)
  return context.newPage()
}
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(page: Page, name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await page.screenshot({ path: join(folder, `${name}.png`) })
}

async function signUp(page: Page, name: string) {
  await button(page, 'Log in').click()
  await page.getByText('Create an account').click()
  await page.getByLabel('Name').fill(name)
  await page.getByLabel('Email').fill(`${name.toLowerCase()}@example.com`)
  await page.getByLabel('Password').fill('correct horse')
  await page.keyboard.press('Enter')
  await button(page, 'New design file').first().waitFor()
}
const waitForEditor = (page: Page) => page.waitForFunction(() => window.__quorixEditor)
const layers = (page: Page) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNodes([store.page], { subtree: true }).length - 1
  })
async function drag(page: Page, key: string, from: [number, number], to: [number, number]) {
  await page.keyboard.press(key)
  await page.mouse.move(...from)
  await page.mouse.down()
  await page.mouse.move(...to, { steps: 5 })
  await page.mouse.up()
}
const waitForLayerCount = (page: Page, count: number) =>
  expect.poll(() => layers(page).catch(() => null)).toBe(count)

test('a user logs in, draws, and shares a link that opens without an account', async () => {
  ada = await openBrowserPage({ permissions: ['clipboard-read', 'clipboard-write'] })
  await ada.goto(cloud.origin)
  await signUp(ada, 'Ada')
  await saveScreenshot(ada, 'web-home')
  await button(ada, 'New design file').first().click()
  await waitForEditor(ada)
  await drag(ada, 'f', [500, 300], [700, 500])
  await waitForLayerCount(ada, 1)
  await button(ada, 'Share').click()
  await ada.getByRole('button', { name: /People invited to file/ }).click()
  await ada.getByRole('combobox', { name: 'Who can open the link' }).click()
  await ada.getByRole('option', { name: 'Anyone' }).click()
  await ada.getByRole('combobox', { name: 'They' }).click()
  await ada.getByRole('option', { name: 'can edit' }).click()
  await button(ada, 'Save').click()
  await button(ada, 'Copy link').click()
  await button(ada, 'Copied').waitFor()
  link = await ada.evaluate(() => navigator.clipboard.readText())
  await ada.keyboard.press('Escape')

  const guest = await openBrowserPage({ colorScheme: 'dark' })
  await guest.goto(link)
  await waitForEditor(guest)
  await waitForLayerCount(guest, 1)
  await drag(ada, 'r', [520, 320], [560, 360])
  await waitForLayerCount(guest, 2)
  await button(guest, 'Sign up').waitFor()
  expect(await button(guest, 'Share').count()).toBe(0)
  await saveScreenshot(guest, 'web-guest')
  // the notice above the canvas also offers to log in
  await button(guest, 'Log in').last().click()
  await guest.getByText('Create an account').waitFor()
  await guest.goBack()
  await button(guest, 'Sign up').click()
  await guest.getByLabel('Name').waitFor()
  await guest.context().close()
})

test('pages say so if the browser doesn’t let them store anything', async () => {
  const page = await openBrowserPage()
  await page.addInitScript(() => {
    const get = () => {
      throw new DOMException('Access is denied', 'SecurityError')
    }
    Object.defineProperty(window, 'localStorage', { get })
  })
  await page.goto(cloud.origin)
  await page.getByText('Your browser blocks cookies and site data').waitFor()
  await page.context().close()
})

test('drawings made offline survive closing the page, and reach other users', async () => {
  ben = await openBrowserPage()
  await ben.goto(cloud.origin)
  await signUp(ben, 'Ben')
  await ben.goto(link)
  await waitForEditor(ben)
  await waitForLayerCount(ben, 2)
  await cloud.kill()
  await drag(ben, 'r', [600, 320], [640, 360])
  await drag(ada, 'r', [520, 420], [560, 460])
  await waitForLayerCount(ben, 3)
  await ben.evaluate(() => window.__quorixEditor!.flush())
  await ben.close()
  await cloud.start()
  ben = await ben.context().newPage()
  await ben.goto(link)
  await waitForEditor(ben)
  await waitForLayerCount(ben, 4)
  await waitForLayerCount(ada, 4)
  await saveScreenshot(ben, 'web-together')
})

test('text typed while a colleague closes their tab appears once, for them and for new visitors', async () => {
  const words = (page: Page) =>
    page.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      const text = engine.readNodes([store.page], { subtree: true }).find(({ type }) => type === 'TEXT')
      return text?.textData?.characters
    })
  await ada.keyboard.press('t')
  await ada.mouse.click(500, 600)
  const typing = ada.keyboard.type('one two three four five six seven eight nine ten', { delay: 60 })
  await expect.poll(() => words(ben)).toContain('three')
  await ben.close()
  await typing
  await ada.keyboard.press('Escape')
  ben = await ben.context().newPage()
  const newcomer = await openBrowserPage()
  // the URL in the address bar of the browser works like the shared link
  for (const [page, address] of [
    [ben, link],
    [newcomer, ada.url()],
  ] as const) {
    await page.goto(address)
    await waitForEditor(page)
    await expect.poll(() => words(page)).toBe('one two three four five six seven eight nine ten')
  }
  await newcomer.context().close()
})

test('the title of the browser’s tab is the file’s name, also after a colleague renames it', async () => {
  await ada.getByText('Untitled', { exact: true }).first().dblclick()
  await ada.keyboard.type('Summer')
  await ada.keyboard.press('Enter')
  await expect.poll(() => ada.title()).toBe('Summer')
  await expect.poll(() => ben.title()).toBe('Summer')
  expect(await ben.getByText('Summer', { exact: true }).count()).toBe(1)
  await ada.evaluate(() => window.__quorixEditor!.source.rename!('Untitled'))
})

test('a reloaded tab is still in Dev Mode, with the user’s current permissions', async () => {
  const key = new URL(link).pathname.split('/').at(-1)
  const call = createApiCaller(cloud.origin, 'ada@example.com')
  const give = (linkAccess: string) => call('PATCH', `/files/${key}/link`, { linkAccess })
  const marks = button(ben, 'Mark as ready for dev')
  const inspects = () => ben.getByRole('region', { name: 'Inspect panel' }).waitFor()
  await ben.keyboard.press('Shift+D')
  await marks.waitFor()
  await give('viewer')
  await marks.waitFor({ state: 'detached' })
  await ben.reload()
  await inspects()
  await marks.waitFor({ state: 'detached' })
  await ben.goto(cloud.origin)
  await button(ben, 'New design file').first().waitFor()
  await ben.goBack()
  await inspects()
  await give('editor')
  await marks.waitFor()
  await ben.keyboard.press('Shift+D')
})

test('a reply in an open thread counts as read, and a link opens the thread', async () => {
  const pin = (page: Page) => page.locator('.comment-pin')
  await ada.keyboard.press('c')
  await ada.mouse.click(560, 480)
  await ada.keyboard.type('Blue or green?')
  await ada.keyboard.press('Enter')
  await pin(ben).click()
  await ben.getByText('Blue or green?').last().waitFor()
  await expect.poll(() => pin(ben).getAttribute('class')).not.toContain('is-unread')
  await pin(ada).click()
  await ada.keyboard.type('Green')
  await ada.keyboard.press('Enter')
  await ben.getByText('Green', { exact: true }).last().waitFor()
  await expect.poll(() => pin(ben).getAttribute('class')).not.toContain('is-unread')
  await button(ada, 'More options').click()
  await ada.getByRole('menuitem', { name: 'Copy link' }).click()
  await ada.getByText('Copied link to clipboard').waitFor()
  await ada.keyboard.press('Escape')
  await ada.keyboard.press('v')

  // the link opens the comment only once: after it was closed, reloading the page doesn't open it again
  await ben.goto(await ada.evaluate(() => navigator.clipboard.readText()))
  await ben.getByText('Green', { exact: true }).last().waitFor()
  await ben.keyboard.press('Escape')
  await ben.reload()
  await pin(ben).waitFor()
  expect(await ben.evaluate(() => window.__quorixEditor!.store.tool)).toBe('MOVE')
})

test('a name that is still being typed is saved when the tab is closed', async () => {
  await ada.getByText('Frame 1').first().dblclick()
  await ada.keyboard.type('Poster')
  const question = ada.waitForEvent('dialog')
  await ada.close({ runBeforeUnload: true })
  // the change hasn't been sent yet, so the browser asks for confirmation
  await (await question).dismiss()
  const names = () =>
    ada.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      return engine.readNodes([store.page], { subtree: true }).map(({ name }) => name)
    })
  expect(await names()).toContain('Poster')
})

test('a tab asks for confirmation before closing while a photo is being uploaded', async () => {
  let goOn = () => {}
  const line = new Promise<void>((done) => {
    goOn = done
  })
  await ada.route('**/blobs/**', async (route) => {
    await line
    await route.continue()
  })
  await ada.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 200 })
    canvas.getContext('2d')!.fillRect(0, 0, 300, 200)
    const photo = await new Promise<Blob | null>((done) => canvas.toBlob(done))
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': photo! })])
  })
  const before = await layers(ada)
  await ada.keyboard.press('Control+V')
  await waitForLayerCount(ada, before + 1)
  await waitForLayerCount(ben, before + 1)
  // the change has been sent by now, but the photo hasn't
  const question = ada.waitForEvent('dialog')
  await ada.close({ runBeforeUnload: true })
  await (await question).dismiss()
  goOn()
  const asks = () =>
    ada.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true })))
  await expect.poll(asks).toBe(false)
})

test('a link shows its frame even if it arrives later, and visitors see it after each reload', async () => {
  const shown = (page: Page) =>
    page.evaluate(() => {
      const { selection, store } = window.__quorixEditor!
      return { page: store.page, selection }
    })
  await button(ada, 'Add new page').click()
  await ada.keyboard.press('Escape')
  await drag(ada, 'f', [500, 300], [600, 400])
  await waitForLayerCount(ada, 1)
  const { page, selection } = await shown(ada)
  const next = selection[0]!.replace(/\d+$/, (count) => `${Number(count) + 1}`)
  const there = { page, selection: [next] }
  const address = link.replace(/\?.*|$/, `?node-id=${next.replace(':', '-')}`)
  await ben.goto(address)
  await waitForEditor(ben)
  expect((await shown(ben)).page).not.toBe(page)
  await drag(ada, 'f', [650, 300], [750, 400])
  await expect.poll(() => shown(ada)).toEqual(there)
  await expect.poll(() => shown(ben)).toEqual(there)

  const guest = await openBrowserPage()
  await guest.goto(address)
  await waitForEditor(guest)
  await expect.poll(() => shown(guest)).toEqual(there)
  await guest.reload()
  await waitForEditor(guest)
  await expect.poll(() => shown(guest)).toEqual(there)
  await guest.context().close()
})

test('a file that is moved to Trash in another tab keeps everything typed until its page closed', async () => {
  const writing = await ada.context().newPage()
  await writing.goto(cloud.origin)
  await button(writing, 'New design file').first().click()
  await waitForEditor(writing)
  const key = await writing.evaluate(() => window.__quorixEditor!.source.fileKey!)
  const inTrash = (put: boolean) =>
    ada.evaluate(
      async ([file, put]) => {
        const { source } = window.__quorixEditor! as unknown as { source: { store: StoreClient } }
        await source.store.workspace[put ? 'trash' : 'restore']({ files: [file] })
      },
      [key, put] as const,
    )
  let shown = ''
  await writing.exposeFunction('show', (text: string) => {
    shown = text
  })
  await writing.keyboard.press('t')
  await writing.mouse.click(500, 300)
  await writing.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const { show } = window as unknown as { show: (text: string) => void }
    engine.on('NODES_CHANGED', () => {
      const text = engine.textEdit && engine.readNode(engine.textEdit.ref)?.textData?.characters
      if (text) show(text)
    })
  })
  const questions: string[] = []
  writing.on('dialog', (dialog) => {
    questions.push(dialog.type())
    void dialog.accept()
  })
  const typing = writing.keyboard.type('one two three four five six seven eight', { delay: 30 })
  await expect.poll(() => shown).toContain('two')
  await inTrash(true)
  await button(writing, 'New design file').first().waitFor()
  await typing
  expect(questions).toEqual([])
  await inTrash(false)
  await writing.goto(`${cloud.origin}/?editor&file=${key}`)
  await waitForEditor(writing)
  const words = await writing.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNodes([store.page], { subtree: true }).at(-1)?.textData?.characters
  })
  expect(words).toBe(shown)
  await writing.close()
})

test('a user whose session ends during a drag is told, and keeps the drawing after logging in', async () => {
  await ben.goto(link)
  await waitForEditor(ben)
  await button(ben, 'Share').waitFor()
  const before = await layers(ben)
  await ben.keyboard.press('r')
  await ben.mouse.move(800, 600)
  await ben.mouse.down()
  await ben.mouse.move(820, 620, { steps: 3 })
  const call = createApiCaller(cloud.origin, 'ben@example.com')
  const { sessions } = await call('GET', '/me/sessions')
  for (const { id, current } of sessions) if (!current) await call('DELETE', `/me/sessions/${id}`)
  // wait until the page has noticed that its session has ended
  await expect.poll(() => ben.evaluate(() => localStorage.getItem('mirelo-session'))).toBe(null)
  await ben.mouse.move(840, 640, { steps: 3 })
  await ben.mouse.up()
  await button(ben, 'Log in').last().click()
  await ben.getByLabel('Email').fill('ben@example.com')
  await ben.getByLabel('Password').fill('correct horse')
  await ben.keyboard.press('Enter')
  await waitForLayerCount(ben, before + 1)
})

test('a user who creates a branch is told that it is a separate copy in a browser, and gets that copy', async () => {
  await button(ada, 'Edit file menu').click()
  await ada.getByRole('menuitem', { name: 'Create branch…' }).click()
  await ada.getByText('It can’t be merged into this file').waitFor()
  await ada.keyboard.type('Night')
  const opened = ada.context().waitForEvent('page')
  await ada.keyboard.press('Enter')
  const copy = await opened
  await waitForEditor(copy)
  await expect.poll(() => copy.title()).toBe('Untitled / Night')
  await copy.close()
})

test('returning to Home finishes the path that is being drawn, and a colleague sees it', async () => {
  await drag(ada, 'f', [500, 500], [800, 650])
  await ada.evaluate(() => {
    const { engine, selection } = window.__quorixEditor!
    engine.setProps(selection, { stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED' })
  })
  await ada.keyboard.press('p')
  for (const x of [650, 700]) await ada.mouse.click(x, 560)
  const standing = () =>
    ben.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const pages = engine.pages().map(({ guid }) => guid)
      const path = engine.readNodes(pages, { subtree: true }).find(({ type }) => type === 'VECTOR')
      return path && (path.stackPositioning ?? 'AUTO')
    })
  await expect.poll(standing).toBe('ABSOLUTE')
  await button(ada, 'Main menu').click()
  await ada.getByRole('menuitem', { name: 'Back to files' }).click()
  await expect.poll(standing).toBe('AUTO')
})

test('logging out hides the files, and logging in again shows them', async () => {
  await ada
    .getByRole('option', { name: /Untitled/ })
    .or(ada.getByText('Untitled'))
    .first()
    .waitFor()
  await button(ada, 'Account').click()
  await ada.getByRole('menuitem', { name: 'Log out' }).click()
  await button(ada, 'Log in').waitFor()
  expect(await ada.getByText('Untitled').count()).toBe(0)
  await button(ada, 'Log in').click()
  await ada.getByLabel('Email').fill('ada@example.com')
  await ada.getByLabel('Password').fill('correct horse')
  await ada.keyboard.press('Enter')
  await ada.getByText('Untitled').first().waitFor()
})

test('deleting an account removes its data from the browser, and all open pages say so', async () => {
  const other = await ada.context().newPage()
  await other.goto(link)
  await waitForEditor(other)
  await button(ada, 'Account').click()
  await ada.getByRole('menuitem', { name: 'Settings' }).click()
  await button(ada, 'Delete account…').click()
  await ada.getByText('Your files are deleted').waitFor()
  await ada.keyboard.type('ada@example.com')
  await button(ada, 'Delete account').click()
  await button(ada, 'Log in').waitFor()
  await other.getByText('The file could not be opened').waitFor()
  // the other page may still be writing when it is notified, so wait
  await expect.poll(() => ada.evaluate(() => indexedDB.databases())).toEqual([])
})
