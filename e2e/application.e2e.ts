import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { EditorBridge, HomeBridge, TabbarBridge } from '../src/shared/bridge.ts'
import {
  type Application,
  type ApplicationOptions,
  blockMainThread,
  findCommandLinesUsing,
  pressKeysThatClose,
  startApplication,
  waitUntil,
} from './application.ts'
import { openEditor, switchToTab } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

type Tab = { id: string; title: string; fileKey: string; status: string; pinned?: true; groupId?: string }

const start = async (options?: ApplicationOptions) => {
  app = await startApplication(options)
  return app.frame('files')
}
const tabsOf = async (window = 0): Promise<Tab[]> => (await app.state()).windows[window].state.tabs

/** Creates files and opens each in a tab. Returns the pages of the editors. */
async function openFiles(home: Frame, ...names: string[]): Promise<Frame[]> {
  const pages: Frame[] = []
  for (const name of names) {
    const { fileKey } = await home.evaluate(
      (n) => (window.quorix as HomeBridge).nav.newFile({ name: n }),
      name,
    )
    const view = await waitUntil(`the view of ${name}`, async () => {
      const [window] = (await app.state()).windows
      const tab = window.state.tabs.find((one: Tab) => one.fileKey === fileKey)
      return window.views.find(
        (one: { id: string; state: string }) => one.id === tab?.id && one.state === 'live',
      )
    })
    const page = await app.frame(`//${view.view}.`)
    await page.waitForFunction(() => document.readyState === 'complete')
    pages.push(page)
  }
  return pages
}

/** Replaces the page's save handler, so that the test decides whether saving succeeds. */
async function replaceSaveHandler(page: Frame, error: string | null) {
  // the editor also registers a handler when it loads, so wait for that first
  await page.waitForFunction(() => window.__quorixEditor)
  await page.evaluate((message) => {
    const { tab } = window.quorix as EditorBridge
    tab.onFlush((reason) => {
      sessionStorage.flushed = `${sessionStorage.flushed ?? ''}${reason} `
      if (message) throw new Error(message)
    })
  }, error)
}

const running = (pid: number) => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

test('tabs are restored with their order, groups, pins, splits and the active tab', async () => {
  const home = await start()
  await openFiles(home, 'Poster', 'Book', 'Icons', 'Site')
  const strip = await app.frame('tabbar')
  const [poster, , icons, site] = await tabsOf()
  const choose = async (tab: Tab, ...path: string[]) => {
    await strip.locator(`[data-tab-id="${tab.id}"]`).click({ button: 'right' })
    for (const name of path) await app.window.getByRole('menuitem', { name, exact: true }).click()
  }
  await choose(icons!, 'Add to Tab Group', 'New Tab Group')
  await choose(poster!, 'Open in Split Tab')
  await choose(site!, 'Separate Tabs')
  await choose(icons!, 'Open in Split Tab')
  await choose(poster!, 'Pin')
  await waitUntil('the pin', async () => (await tabsOf())[0]?.pinned)
  const plain = async () => {
    const [{ state, bounds }] = (await app.state()).windows
    return {
      bounds,
      active: state.active,
      tabs: state.tabs.map(({ status, viewedAt, ...tab }: Tab & { viewedAt: number }) => tab),
    }
  }
  const before = await plain()
  expect(before.tabs.map((tab: Tab) => tab.title)).toEqual(['Poster', 'Site', 'Icons', 'Book'])
  expect(before.tabs.filter((tab: { splitWith?: string }) => tab.splitWith)).toHaveLength(2)
  app = await app.restart()
  expect(await plain()).toEqual(before)
})

test('in a narrow split view the toolbar covers no panel, and panels return when there is space', async () => {
  const home = await start()
  const [page] = await openFiles(home, 'Poster', 'Book')
  const strip = await app.frame('tabbar')
  const choose = async (name: string) => {
    await strip.getByRole('tab', { name: /Poster/ }).click({ button: 'right' })
    await app.window.getByRole('menuitem', { name }).click()
  }
  await choose('Open in Split Tab')
  await page!.getByRole('button', { name: 'Expand UI' }).click()
  await page!.getByText('Page 1').waitFor()
  await page!.waitForFunction(() => {
    const [tools, canvas] = ['.editor-toolbars .ds-toolbar', '[data-canvas-view]'].map((part) =>
      document.querySelector(part)!.getBoundingClientRect(),
    )
    return tools!.left >= canvas!.left && tools!.right <= canvas!.right
  })
  await page!.getByRole('button', { name: 'Minimize UI' }).click()
  // with the UI minimised the pointer works on the whole canvas
  await page!.getByRole('button', { name: 'Expand UI' }).waitFor()
  await page!.evaluate(() => window.__quorixEditor!.setTool('RECTANGLE'))
  const { mouse } = app.window
  await mouse.move(300, 300)
  await mouse.down()
  await mouse.move(400, 400, { steps: 4 })
  await mouse.up()
  // after a click in the other half of the split, a press in this half starts a drag at once
  await mouse.click(1000, 500)
  await waitUntil(
    'the other half',
    async () => (await app.state()).windows[0].shown === (await tabsOf())[1]!.id,
  )
  await mouse.move(350, 350)
  await mouse.down()
  await waitUntil('this half', async () => (await app.state()).windows[0].shown === (await tabsOf())[0]!.id)
  await mouse.move(350, 500, { steps: 4 })
  await mouse.up()
  await page!.waitForFunction(() => window.__quorixEditor!.engine.getSelection().refs.length === 1)
  const box = () => {
    const { engine } = window.__quorixEditor!
    return engine.pageBox(engine.getSelection().refs)!.y
  }
  const drawn = await page!.evaluate(box)
  expect(drawn).toBeGreaterThan(350)
  await choose('Separate Tabs')
  await page!.getByText('Rectangle 1').waitFor()
  await page!.getByText('Page 1').waitFor()
})

test('a crashed page says so and can be reloaded, while the others keep working', async () => {
  const home = await start()
  await openFiles(home, 'Poster', 'Book')
  const { views } = (await app.state()).windows[0]
  const view = views.find((one: { visible: boolean }) => one.visible)
  const client = await app.browser.newBrowserCDPSession()
  const { targetInfos } = await client.send('Target.getTargets')
  // The empty frame that was kept to reserve the process for this page has the same host name and may still exist
  const isPage = ({ url }: { url: string }) => url.includes(`//${view.view}.`) && !url.endsWith('/_blank')
  const target = targetInfos.find(isPage)!
  const { sessionId } = await client.send('Target.attachToTarget', { targetId: target.targetId })
  await client.send('Target.sendMessageToTarget', { sessionId, message: '{"id":1,"method":"Page.crash"}' })

  await waitUntil('the crash', async () => (await tabsOf())[1]?.status === 'crashed')
  await app.reconnect()
  await app.window.getByText('“Book” crashed.').waitFor()
  const strip = await app.frame('tabbar')
  await strip.getByText('Book — crashed').waitFor()
  const poster = await app.frame(`//${views[0].view}.`)
  expect(await poster.evaluate(() => 1 + 1)).toBe(2)
  await app.window.getByRole('button', { name: 'Reload' }).click()
  await waitUntil('the page', async () => (await tabsOf())[1]?.status !== 'crashed')
  const again = await app.frame(`//${view.view}.`)
  expect(await again.evaluate(() => window.quorix?.role)).toBe('editor')
})

test('the canvas of a tab in the background is complete in the first frame when the tab is shown again', async () => {
  await start()
  const editor = await openEditor(app, 'Left')
  const { page } = editor
  await app.window.keyboard.press('r')
  await editor.drag([500, 300], [700, 500])
  await page.evaluate(() => {
    const later = window.setTimeout
    // Shortens the wait of one minute to 2 s. It can't be 0, since the window still draws a page for a moment after it
    // was left
    const soon = (run: TimerHandler, ms?: number) => later(run, ms === 60_000 ? 2000 : ms)
    Object.assign(window, { setTimeout: soon })
  })
  const picture = () => document.querySelector<HTMLCanvasElement>('.editor-canvas canvas')!.toDataURL()
  const before = await page.evaluate(picture)
  await openEditor(app, 'Other')
  await page.waitForFunction(
    () => document.querySelector<HTMLCanvasElement>('.editor-canvas canvas')!.width === 0,
    null,
    { polling: 50 },
  )
  const first = page.evaluate(
    () =>
      new Promise<string>((done) =>
        requestAnimationFrame(() =>
          done(document.querySelector<HTMLCanvasElement>('.editor-canvas canvas')!.toDataURL()),
        ),
      ),
  )
  await switchToTab(app, 'Left', editor)
  expect((await first) === before).toBe(true)
})

test('a window whose main page crashes is restored each time, and can be closed', async () => {
  await start()
  await app.browser.close()
  const [port] = readFileSync(join(app.userData, 'browser/DevToolsActivePort'), 'utf8').split('\n')
  const find = async (part: string) => {
    const all = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()
    return (all as { id: string; url: string; webSocketDebuggerUrl: string }[]).find(({ url }) =>
      url.includes(part),
    )
  }
  for (let crash = 0; crash < 2; crash++) {
    const home = await waitUntil('the files', () => find('?files'))
    const socket = new WebSocket((await find('//app.'))!.webSocketDebuggerUrl)
    socket.on('open', () => socket.send('{"id":1,"method":"Page.crash"}'))
    await waitUntil('the files again', async () => {
      const again = await find('?files')
      return again && again.id !== home.id
    })
    socket.close()
  }
  await waitUntil('all pages', async () => (await app.state()).loading === 0)
  const ended = new Promise((done) => app.process.once('exit', done))
  await app.closeWindow('main')
  expect(await ended).toBe(0)
})

test('the tab bar responds while a page is blocked', async () => {
  const home = await start()
  const [, busy] = await openFiles(home, 'Poster', 'Book')
  const end = await blockMainThread(app, busy!)
  const strip = await app.frame('tabbar')
  await strip.locator('.ds-strip-home').click()
  await waitUntil('Home', async () => (await app.state()).windows[0].shown === 'home')
  await end()
})

test('after a failed save the user can try again, close anyway or cancel', async () => {
  const home = await start()
  const [page] = await openFiles(home, 'Poster')
  await replaceSaveHandler(page!, 'The disk is full')
  await app.answer('Try Again', 'Cancel')
  await app.command('file.close-tab')
  const asked = await waitUntil('two questions', async () => {
    const list = await app.shownDialogs()
    return list.length === 2 ? list : null
  })
  expect(asked[0]).toMatchObject({
    message: 'Your recent changes to “Poster” couldn’t be saved.',
    buttons: ['Try Again', 'Close Anyway', 'Cancel'],
  })
  expect(await tabsOf()).toHaveLength(1)

  // cancelling also stops quitting, and every window stays open
  await app.answer('Cancel')
  await app.command('role.quit')
  await waitUntil('the question', async () => (await app.shownDialogs()).length === 3)
  expect((await app.shownDialogs())[2]!.buttons).toContain('Quit Anyway')
  expect(await page!.evaluate(() => sessionStorage.flushed)).toBe('close close quit ')

  await app.answer('Close Anyway')
  await app.command('file.close-tab')
  await waitUntil('no tab', async () => (await tabsOf()).length === 0)
})

test('closing the window by its own button waits for the save', async () => {
  const home = await start()
  const [page] = await openFiles(home, 'Poster')
  await replaceSaveHandler(page!, 'No')
  await app.answer('Cancel')
  await app.window.close({ runBeforeUnload: true })
  await waitUntil('the question', async () => (await app.shownDialogs()).length === 1)
  expect(await page!.evaluate(() => 1)).toBe(1)
  await replaceSaveHandler(page!, null)
  await app.window.close({ runBeforeUnload: true })
  await waitUntil('the end', () => app.process.exitCode !== null)
  const session = JSON.parse(readFileSync(join(app.userData, 'session.json'), 'utf8'))
  expect(session.windows[0].tabs).toHaveLength(1)
})

test('a crashed store process restarts three times with all pages, then the user is asked', async () => {
  const home = await start()
  const list = () => home.evaluate(() => (window.quorix as HomeBridge).nav.newFile({ name: 'Again' }))
  const store = async () => (await app.state()).store as { pid: number; generation: number; running: boolean }
  for (const generation of [1, 2, 3]) {
    const { pid } = await waitUntil(`generation ${generation}`, async () => {
      const now = await store()
      return now.generation === generation && now.pid ? now : null
    })
    await list()
    process.kill(pid, 'SIGKILL')
  }
  const last = await waitUntil('generation 4', async () => {
    const now = await store()
    return now.generation === 4 ? now : null
  })
  await app.answer('Try Again')
  process.kill(last.pid, 'SIGKILL')
  await waitUntil('generation 5', async () => (await store()).generation === 5)
  expect((await app.shownDialogs())[0]!.message).toBe('Mirelo can’t save changes right now.')
  await list()
})

test('other programs and pages get no access, and the log names who tried', async () => {
  const home = await start()
  const { port, hostname } = new URL(home.url())
  const get = (path: string, headers: Record<string, string>) =>
    new Promise<number>((done, fail) =>
      http
        .get({ host: '127.0.0.1', port, path, headers }, (answer) => done(answer.resume().statusCode!))
        .on('error', fail),
    )
  expect(await get('/', { host: `${hostname}:${port}` })).toBe(403)
  expect(await get('/?w=1&again=', { host: `app.mirelo.localhost:${port}` })).toBe(403)
  expect(await get('/', { host: `evil.test:${port}` })).toBe(403)
  expect(await get('/', { host: `${hostname}:${port}`, cookie: 'k=guess' })).toBe(403)
  const socket = (path: string) =>
    new Promise<string>((done) => {
      const ws = new WebSocket(`ws://127.0.0.1:${port}${path}`, { headers: { host: `${hostname}:${port}` } })
      ws.on('error', (error) => done(error.message)).on('open', () => done('open'))
    })
  for (const path of ['/_main?token=x', '/_store?token=x', '/_host?token=x']) {
    expect(await socket(path)).toContain('403')
  }
  // neither a page without a token nor a page of another view gets access, although both have our browser's cookie
  const fromPage = (address: string) =>
    home.evaluate(
      (to) =>
        new Promise<string>((done) => {
          const ws = new window.WebSocket(to)
          ws.onopen = () => done('open')
          ws.onerror = () => done('refused')
        }),
      address,
    )
  expect(await fromPage(`ws://${hostname}:${port}/_main?token=used`)).toBe('refused')
  expect(await fromPage(`ws://t1.mirelo.localhost:${port}/_main?token=used`)).toBe('refused')
  expect(app.output()).toMatch(/refused GET \/ of evil\.test.*foreign host name/)
  expect(app.output()).toContain('no valid token')
  // each page can only load files that its role needs
  const refused = await home.evaluate(() =>
    fetch('/%2e%2e/%2e%2e/package.json').then((answer) => answer.status),
  )
  expect(refused).toBe(404)
})

test.each(['quit', 'kill'] as const)('after a %s no process and no lock file remains', async (how) => {
  await start()
  const { pid } = (await app.state()).store
  await app.end(how)
  await waitUntil('no process', () => findCommandLinesUsing(app.userData).length === 0 && !running(pid))
  if (how === 'quit') expect(existsSync(join(app.userData, 'instance.sock'))).toBe(false)
  // the next start works normally
  app = await startApplication({ userData: app.userData })
  await app.frame('files')
})

test('drawings survive when the main process is killed', async () => {
  await start()
  const { mouse, keyboard } = app.window
  await app.command('file.new')
  await waitUntil('the editor', async () => (await tabsOf())[0]?.status === 'ready')
  const editor = () => app.frame('//e1.')
  await (await editor()).getByText('Page 1').waitFor()
  await mouse.click(700, 500)
  await keyboard.press('r')
  await mouse.move(500, 300)
  await mouse.down()
  await mouse.move(800, 550, { steps: 8 })
  await mouse.up()
  await (await editor()).getByText('Rectangle 1').waitFor()
  await (await editor()).evaluate(() => new Promise((done) => setTimeout(done, 500)))
  await app.end('kill')
  app = await startApplication({ userData: app.userData })
  await (await editor()).getByText('Rectangle 1').waitFor()
})

test('after the browser crashes, its windows reopen with their tabs', async () => {
  const home = await start()
  await openFiles(home, 'Poster')
  const browser = readdirSync('/proc').find((pid) => {
    try {
      const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      return line.includes(`--user-data-dir=${app.userData}`) && !line.includes('--type=')
    } catch {
      return false
    }
  })
  process.kill(Number(browser), 'SIGKILL')
  await waitUntil('the log', () => app.output().includes('the browser stopped'))
  await waitUntil('the window', async () => {
    const [window] = (await app.state()).windows
    return window?.state.tabs[0]?.title === 'Poster' && window.views[0]?.state === 'live'
  })
})

test('a second start passes its link to the running application and exits', async () => {
  const home = await start()
  await openFiles(home, 'Poster')
  const links = home.evaluate(
    () => new Promise((done) => (window.quorix as HomeBridge).home.onOpenShared(done)),
  )
  await home.evaluate(() => window.quorix!.ready())
  const link = 'quorix://open?key=abcdef123&m=dev'
  await expect(startApplication({ userData: app.userData, args: [link] })).rejects.toThrow(
    'The application ended',
  )
  expect(await links).toEqual({ key: 'abcdef123', link })
  expect((await app.state()).windows[0].shown).toBe('home')
  // a user without an account is asked to log in
  await home.getByText('Work with others').waitFor()
  await home.getByRole('button', { name: 'Cancel' }).click()

  // a copied link to a file of this device also opens through a second start
  const [poster] = await tabsOf()
  await expect(
    startApplication({ userData: app.userData, args: [`quorixv2://file/${poster!.fileKey}`] }),
  ).rejects.toThrow('The application ended')
  const inFront = () => waitUntil('the file', async () => (await app.state()).windows[0].shown !== 'home')
  await inFront()

  // Links can also be pasted into Home's dialog, which reports missing files and folders
  const gone = `file/${'A'.repeat(22)}`
  for (const what of ['folder/gone', gone, `file/${poster!.fileKey}`]) {
    await app.command('file.open-link')
    await home.getByLabel('File link').fill(`quorixv2://${what}`)
    await app.window.keyboard.press('Enter')
    if (what === 'folder/gone') await home.getByText('This folder isn’t here any more').waitFor()
    if (what === gone) await home.getByText('No such file').waitFor()
  }
  await inFront()
})

test('files are saved to disk and imported again, also through a second start', async () => {
  const home = await start()
  const copy = join(app.userData, 'copy.fig')
  await app.setChosenFiles([copy], [], [app.userData])
  const { saved, cancelled, exported } = await home.evaluate(async () => {
    const { nav, files } = window.quorix as HomeBridge
    const { fileKey } = await nav.newFile({ name: 'Poster' })
    const assets = ['a/icon.png', 'a/ICON.png'].map((name, i) => ({ name, bytes: new Uint8Array([i]) }))
    return {
      saved: await files.saveLocalCopy({ fileKey }),
      cancelled: await files.saveLocalCopy({ fileKey }),
      exported: await files.exportAssets(assets),
    }
  })
  expect(saved).toMatchObject({ path: copy, missing: 0 })
  expect(cancelled).toEqual({ cancelled: true })
  expect(exported).toEqual({ paths: ['a/icon.png', 'a/ICON1.png'].map((path) => join(app.userData, path)) })
  expect([...readFileSync(join(app.userData, 'a/ICON1.png'))]).toEqual([1])
  await expect(startApplication({ userData: app.userData, args: [copy] })).rejects.toThrow(
    'The application ended',
  )
  await waitUntil('the imported file', async () => (await tabsOf()).length === 2)

  const broken = join(app.userData, 'broken.fig')
  writeFileSync(broken, 'nonsense')
  const answer = await home.evaluate(
    (path) => (window.quorix as HomeBridge).files.import({ paths: [path, '/x.png'] }),
    broken,
  )
  expect(answer.files).toEqual([])
  expect(answer.failed.map(({ path }) => path)).toEqual([broken, '/x.png'])
  await app.window.getByText('2 files couldn’t be imported.').waitFor()
})

test('keyboard shortcuts reach the menu bar or the text field, and never the browser', async () => {
  const home = await start()
  const [page] = await openFiles(home, 'Poster')
  await page!.evaluate(() => {
    const field = document.createElement('input')
    field.id = 'typed'
    field.spellcheck = false
    // as the application's text fields do, so that the page's shortcuts don't react
    field.addEventListener('keydown', (event) => event.stopPropagation())
    document.body.replaceChildren(field)
    field.focus()
  })
  const { keyboard } = app.window
  await page!.locator('#typed').click()
  await keyboard.type('Twice')
  await page!.locator('#typed').click({ button: 'right' })
  await app.window.getByText('Select all').click()
  // the menu keeps the keyboard until the page knows that the menu has closed, so the key is repeated
  await waitUntil('the emptied field', async () => {
    await keyboard.press('Delete')
    return (await page!.locator('#typed').inputValue()) === ''
  })
  await keyboard.type('Rr')
  await keyboard.press('Control+T')
  await waitUntil('a new tab', async () => (await tabsOf()).length === 2)
  expect(await page!.locator('#typed').inputValue()).toBe('Rr')
  expect((await tabsOf())[1]!.title).toBe('New tab')
  const newTab = await app.frame('newtab')
  await newTab.locator('[data-recent]').waitFor()
  await keyboard.press('ArrowDown')
  await newTab.locator('[data-recent]:focus').waitFor()
  pressKeysThatClose(app.window, 'Control+W')
  await waitUntil('one tab', async () => (await tabsOf()).length === 1)
  // a key pressed too early would still go to the page that is closing
  await page!.waitForFunction(() => document.hasFocus())
  await keyboard.press('Control+Shift+N')
  await waitUntil('a second window', async () => (await app.state()).windows.length === 2)
  await waitUntil('its page', () => app.windows().length === 2)
  await keyboard.press('Control+P')
  expect(app.windows()).toHaveLength(2)
  // keys work in the window that has the focus, not in the window that was opened last
  await waitUntil('its views', async () => (await app.state()).loading === 0)
  await page!.locator('#typed').press('Control+T')
  await waitUntil('a new tab in the first window', async () => (await tabsOf()).length === 2)
  expect(await tabsOf(1)).toEqual([])
})

test('theme and language change on every page at once, and all pages share one storage', async () => {
  const home = await start({ settings: { locale: 'tr', theme: 'dark' } })
  const [page] = await openFiles(home, 'Afiş')
  const strip = await app.frame('tabbar')
  await strip.getByRole('button', { name: 'Ana menü' }).waitFor()
  expect(await page!.evaluate(() => [window.quorix!.locale, window.quorix!.theme.resolved])).toEqual([
    'tr',
    'dark',
  ])
  await page!.evaluate(() => {
    window.quorix!.onThemeChanged((theme) => (document.title = theme.resolved))
    addEventListener('storage', (event) => (document.body.dataset.stored = `${event.key}=${event.newValue}`))
  })
  await home.evaluate(async () => {
    localStorage.setItem('shared', 'yes')
    await window.quorix!.setTheme('light')
  })
  await app.command('app.language-en')
  await strip.getByRole('button', { name: 'Main menu' }).waitFor()
  await page!.waitForFunction(
    () => document.title === 'light' && document.body.dataset.stored === 'shared=yes',
  )
  expect(await page!.evaluate(() => [localStorage.shared, localStorage.length > 0])).toEqual(['yes', true])
})

test('a tab moves to where it is dropped, and a group can be renamed in the tab bar', async () => {
  const home = await start()
  await openFiles(home, 'One', 'Two', 'Three')
  const strip = await app.frame('tabbar')
  const tab = (name: string) => strip.getByRole('tab', { name: new RegExp(name) })
  const from = (await tab('One').boundingBox())!
  const to = (await tab('Three').boundingBox())!
  const { mouse, keyboard } = app.window
  await mouse.move(from.x + 20, from.y + 15)
  await mouse.down()
  await mouse.move(to.x + to.width - 5, to.y + 15, { steps: 8 })
  await mouse.up()
  await waitUntil(
    'the new order',
    async () => (await tabsOf()).map(({ title }) => title).join() === 'Two,Three,One',
  )

  await tab('Two').click({ button: 'right' })
  await app.window.getByRole('menuitem', { name: 'Add to Tab Group' }).click()
  await app.window.getByRole('menuitem', { name: 'New Tab Group' }).click()
  await strip.getByText('Group 1').click({ button: 'right' })
  await app.window.getByRole('menuitem', { name: 'Edit group name' }).click()
  await strip.getByRole('textbox', { name: 'Group name' }).fill('Print')
  await keyboard.press('Enter')
  await strip.getByText('Print').waitFor()
  await waitUntil('its name', async () => (await app.state()).windows[0].state.groups[0].name === 'Print')
})

test('a tab can be moved to a new window and back', async () => {
  const home = await start()
  await openFiles(home, 'Poster', 'Book')
  const strip = await app.frame('tabbar')
  const [, book] = await tabsOf()
  await strip.locator(`[data-tab-id="${book!.id}"]`).click({ button: 'right' })
  await app.window.getByRole('menuitem', { name: 'Move to New Window' }).click()
  await waitUntil('two windows', async () => {
    const { windows } = await app.state()
    return windows.length === 2 && windows[1].state.tabs[0]?.fileKey === book!.fileKey
  })
  // a file has only one tab, so opening it again brings that tab to the front
  const opened = await home.evaluate(
    (key) => (window.quorix as HomeBridge).nav.openFile({ fileKey: key }),
    book!.fileKey,
  )
  expect(opened.existing).toBe(true)
  expect(await tabsOf()).toHaveLength(1)
})

test('the first page loads no engine code, and each role’s bridge has only its own functions', async () => {
  const home = await start()
  const loaded = await home.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
  expect(loaded.join()).toMatch(/home-/)
  expect(loaded.join()).not.toMatch(/(engine|document)-/)
  const strip = await app.frame('tabbar')
  const refused = await strip.evaluate(async () => {
    const { tabs } = window.quorix as TabbarBridge
    return [typeof tabs.get, 'nav' in window.quorix!, 'files' in window.quorix!]
  })
  expect(refused).toEqual(['function', false, false])
  expect(await home.evaluate(() => Object.isFrozen(window.quorix))).toBe(true)
})
