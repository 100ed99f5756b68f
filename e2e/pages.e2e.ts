/** Tests how the application's pages and the browser around them interact. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../scripts/setup.mjs'
import { type EditorBridge, PREVIEW_WINDOW } from '../src/shared/bridge.ts'
import { type Application, blockMainThread, startApplication, waitUntil } from './application.ts'

let app: Application
afterEach(() => app?.stop())

async function start() {
  app = await startApplication()
  return app.frame('files')
}

async function openFile(home: Frame, name: string): Promise<Frame> {
  await home.evaluate(
    (n) => (window.quorix as { nav: { newFile(file: { name: string }): unknown } }).nav.newFile({ name: n }),
    name,
  )
  const view = await waitUntil('the view', async () => {
    const [{ views }] = (await app.state()).windows
    return views.find((one: { state: string }) => one.state === 'live')
  })
  return app.frame(`//${view.view}.`)
}

/**
 * Replaces the page's content with simple HTML, so that the application's own shortcuts and handlers don't interfere.
 */
const replaceContent = (frame: Frame, html: string) =>
  frame.evaluate((text) => {
    document.body.innerHTML = text
  }, html)

async function chooseInMainMenu(...path: string[]) {
  const strip = await app.frame('tabbar')
  await strip.getByRole('button', { name: 'Main menu' }).click()
  const item = (name: string) => app.window.getByRole('menuitem', { name, exact: true })
  for (const name of path.slice(0, -1)) await item(name).hover()
  await item(path.at(-1)!).click()
}

test('the Edit menu works in the focused text field', async () => {
  const home = await start()
  await replaceContent(home, '<input id="field" value="twice">')
  const field = home.locator('#field')
  await field.click()
  await field.press('Control+A')
  const copied = home.evaluate(() => new Promise((done) => addEventListener('copy', () => setTimeout(done))))
  await chooseInMainMenu('Edit', 'Copy')
  await copied
  await field.press('End')
  await chooseInMainMenu('Edit', 'Paste')
  await waitUntil('the pasted text', async () => (await field.inputValue()) === 'twicetwice')
  await field.press('Control+Z')
  await waitUntil('the old text', async () => (await field.inputValue()) === 'twice')
})

test('an editor has one preview window, which closes with its page', async () => {
  const home = await start()
  const page = await openFile(home, 'Poster')
  const previews = () =>
    app.browser
      .contexts()
      .flatMap((c) => c.pages())
      .filter((one) => one.url() === 'about:blank')
  const open = (frame: Frame) =>
    frame.evaluate((name) => {
      const opened = window.open('about:blank', name, 'popup=yes,width=420,height=600')
      if (opened) opened.document.body.textContent = 'drawn'
      return opened?.document.body.textContent ?? null
    }, PREVIEW_WINDOW)
  expect(await open(page)).toBe('drawn')
  expect(await open(page)).toBe('drawn')
  await waitUntil('one preview', () => previews().length === 1)
  expect(await open(home)).toBeNull()
  expect(await page.evaluate(() => window.open('file:///etc/passwd'))).toBeNull()
  await page.evaluate(() => location.reload()).catch(() => {})
  await waitUntil('no preview', () => previews().length === 0)
})

test('an older browser also gets a process and shared memory for each view, and a preview', async () => {
  const older = join(mkdtempSync(join(tmpdir(), 'mirelo-older-')), 'browser')
  onTestFinished(() => rmSync(dirname(older), { recursive: true }))
  const script = `#!/bin/sh\nexec '${findBrowser()}' "$@" --disable-features=DocumentIsolationPolicy\n`
  writeFileSync(older, script, { mode: 0o755 })
  app = await startApplication({ env: { MIRELO_BROWSER: older } })
  expect(app.output()).toContain('an older browser')
  const home = await app.frame('files')
  const page = await openFile(home, 'Poster')
  await page.getByText('Page 1').waitFor()
  expect(await page.evaluate(() => typeof SharedArrayBuffer)).toBe('function')

  const strip = await app.frame('tabbar')
  const end = await blockMainThread(app, page)
  await Promise.all([home, strip, app.window].map((one) => one.evaluate(() => 1)))
  await end()

  const previews = () => app.browser.contexts()[0]!.pages().length - 1
  const drawn = await page.evaluate(async (name) => {
    const opened = await (window.quorix as EditorBridge).tab.openPreview(name)
    opened!.document.body.textContent = 'drawn'
    return opened!.document.body.textContent
  }, PREVIEW_WINDOW)
  expect(drawn).toBe('drawn')
  await waitUntil('one preview', () => previews() === 1)
  await app.command('file.close-tab')
  await waitUntil('no preview', () => previews() === 0)
})

test('the main process knows the path of a chosen file, and pages get it only from there', async () => {
  const home = await start()
  await replaceContent(home, '<input id="file" type="file">')
  const path = join(app.userData, 'picked ü.fig')
  writeFileSync(path, 'x')
  const session = await app.browser.newBrowserCDPSession()
  const { targetInfos } = await session.send('Target.getTargets')
  const { targetId } = targetInfos.find(({ url }) => url === home.url())!
  const { sessionId } = await session.send('Target.attachToTarget', { targetId })
  const drive = (id: number, method: string, params: object) =>
    new Promise<{ result: { result: { objectId: string } } }>((done) => {
      session.on('Target.receivedMessageFromTarget', ({ message }) => {
        const answer = JSON.parse(message)
        if (answer.id === id) done(answer)
      })
      void session.send('Target.sendMessageToTarget', {
        sessionId,
        message: JSON.stringify({ id, method, params }),
      })
    })
  const field = await drive(1, 'Runtime.evaluate', { expression: 'document.querySelector("#file")' })
  await drive(2, 'DOM.setFileInputFiles', { objectId: field.result.result.objectId, files: [path] })
  const answer = await home.evaluate(() => {
    const [file] = document.querySelector<HTMLInputElement>('#file')!.files!
    return (window.quorix as { files: { pathFor(file: File): Promise<string> } }).files.pathFor(file!)
  })
  expect(answer).toBe(path)
})

test('a new editor page whose workers don’t start loads its file and engine itself', async () => {
  app = await startApplication({ env: { QUORIX_DISABLE_SPARE: '1' } })
  const refused: string[] = []
  await app.window.context().route('**/_shell/*.js', (route) => {
    refused.push(route.request().url())
    return route.abort()
  })
  const page = await openFile(await app.frame('files'), 'Poster')
  await page.waitForFunction(() => window.__quorixEditor)
  expect(refused).toHaveLength(2)
})

/** Opens an editor with an additional text field, which has the focus and contains "before ". */
async function openEditorWithField(): Promise<Frame> {
  const page = await openFile(await start(), 'Poster')
  await page.waitForFunction(() => window.__quorixEditor)
  await page.evaluate(() => {
    const field = Object.assign(document.createElement('input'), { id: 'field' })
    field.style.cssText = 'position: fixed; inset: 100px; z-index: 1000'
    document.body.append(field)
  })
  await page.locator('#field').click()
  await app.window.keyboard.type('before ')
  return page
}

const blockPage = (page: Frame, ms: number) =>
  page.evaluate((time) => {
    const end = Date.now() + time
    while (Date.now() < end);
  }, ms)

test.each([
  ['in front', false],
  ['that its tab has just brought forward', true],
])('a busy page %s gets every key, in the field that had the keyboard', async (_, behind) => {
  const page = await openEditorWithField()
  const { keyboard } = app.window
  if (behind) {
    await app.command('window.next-tab')
    await page.waitForFunction(() => document.hidden && !document.hasFocus(), null, { polling: 20 })
  }
  const busy = blockPage(page, 5500)
  await sleep(3500)
  if (behind) {
    await app.command('window.next-tab')
    await app.window.waitForFunction(() => document.activeElement?.getAttribute('title') === 'Canvas')
  }
  // the driver waits until the blocked page has received each key, so send the keys without waiting
  await Promise.all([busy, ...[...'busy '].map((key) => keyboard.down(key))])
  await keyboard.type('after')
  expect(await page.locator('#field').inputValue()).toBe('before busy after')
})

/**
 * How long it takes until the application notices that a page hangs, in ms. The main process checks every few seconds,
 * and notices it after 12 s at the latest.
 */
const HANG_MS = 14_000

test('typed text is complete although a page behind takes the focus or the own page is still loading', async () => {
  const page = await openEditorWithField()
  const home = await app.frame('files')
  // simulates a busy machine, on which the window pauses while it passes on the focus
  await app.window.evaluate(() => {
    const { blur } = HTMLElement.prototype
    HTMLElement.prototype.blur = function () {
      blur.call(this)
      const end = Date.now() + 80
      while (Date.now() < end);
    }
  })
  await home.evaluate(() => {
    const buttons = document.querySelectorAll('button')
    let turn = 0
    setInterval(() => buttons[++turn % 2]!.focus(), 150)
  })
  await page.evaluate(() => void setInterval(() => dispatchEvent(new Event('load')), 250))
  const words = 'since then every letter counts'
  await app.window.keyboard.type(words, { delay: 30 })
  expect(await page.locator('#field').inputValue()).toBe(`before ${words}`)

  await app.command('window.next-tab')
  await home.waitForFunction(() => document.hasFocus() && document.activeElement?.matches('button'))
})

test('a page that was hanging gets the focus back when the warning about it closes', async () => {
  const page = await openEditorWithField()
  const question = app.window.getByText('“Poster” isn’t responding.')
  await Promise.all([blockPage(page, HANG_MS), question.waitFor()])
  await page.waitForFunction(() => document.hasFocus() && document.activeElement?.id === 'field')
  await app.window.keyboard.type('after')
  expect(await page.locator('#field').inputValue()).toBe('before after')
})

test('while a page hangs, shortcuts still work and the user can wait for it', async () => {
  const home = await start()
  const page = await openFile(home, 'Poster')
  const busy = blockPage(page, HANG_MS)
  await app.window.getByText('“Poster” isn’t responding.').waitFor()
  await app.window.getByRole('button', { name: 'Wait' }).click()
  await app.window.keyboard.press('Control+Tab')
  await waitUntil('Home', async () => (await app.state()).windows[0].shown === 'home')
  await busy
  await waitUntil('the page', async () => (await app.state()).windows[0].state.tabs[0].status === 'ready')
})

test('shortcuts don’t zoom the browser, and links open outside the application', async () => {
  const home = await start()
  await replaceContent(
    home,
    '<a id="link" href="https://example.test/">out</a><div style="height: 300px"></div>',
  )
  const ratio = () => home.evaluate(() => devicePixelRatio)
  const before = await ratio()
  await app.window.mouse.move(400, 300)
  await app.window.keyboard.down('Control')
  await app.window.mouse.wheel(0, -500)
  await app.window.keyboard.press('Equal')
  await app.window.keyboard.up('Control')
  await app.command('app.interface-scale-larger')
  await waitUntil('the larger interface', async () => Math.abs((await ratio()) - before * 1.1) < 0.01)
  const address = home.url()
  await home.locator('#link').click()
  await home.evaluate(() => new Promise((done) => setTimeout(done, 200)))
  expect(home.url()).toBe(address)
})
