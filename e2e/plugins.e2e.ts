import { createSocket } from 'node:dgram'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorBridge } from '../src/shared/bridge.ts'
import { createDevelopmentPluginId } from '../src/shared/plugins/plugin-manifest.ts'
import { parseGuid } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, simulateColleagueChange, waitForEditorOf } from './editor.ts'
import { createTestPlugins } from './test-plugins.ts'

let app: Application
let hands: EditorControls
let editor: Frame
/** The origins of two servers. The plugins' manifests allow requests to `named`, but not to `other`. */
let named: string
let other: string
const asked: string[] = []
/** A UDP socket for connections between browsers, which no manifest allows either. */
const peer = createSocket('udp4')
const userData = mkdtempSync(join(tmpdir(), 'mirelo-plugins-'))
const left = join(userData, 'left')
const servers: Server[] = []

beforeAll(async () => {
  other = await listen(() => null)
  named = await listen((path) => (path.startsWith('/away') ? `${other}/redirected` : null))
  peer.on('message', () => asked.push('a connection between browsers'))
  await new Promise<void>((done) => peer.bind(0, '127.0.0.1', done))
  writePlugins()
  // replaces the system's browser with a script that records the URLs opened by the application
  writeFileSync(join(userData, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${left}"\n`, { mode: 0o755 })
  app = await startApplication({ userData, env: { PATH: `${userData}:${process.env.PATH}` } })
  hands = await openEditor(app, 'Untitled')
  await listenToToasts()
})
afterAll(async () => {
  await app?.stop()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  for (const server of servers) server.close()
  peer.close()
})

async function listen(sentTo: (path: string) => string | null) {
  const server = createServer((request, response) => {
    const to = sentTo(request.url ?? '')
    asked.push(`${request.headers.host}${request.url}`)
    const cors = { 'Access-Control-Allow-Origin': '*', 'Content-Type': 'text/html' }
    response.writeHead(to ? 302 : 200, { ...cors, ...(to && { Location: to }) }).end('hello')
  })
  server.on('connection', ({ localPort }) => asked.push(`127.0.0.1:${localPort}`))
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  servers.push(server)
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function keepScreen(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (folder) await app.window.screenshot({ path: join(folder, `${name}.png`) })
}

const folderOf = (name: string) => join(userData, 'made', name)

/** Writes the test plugins into folders, and lists them as imported by the user. */
function writePlugins() {
  const list = Object.entries(createTestPlugins(named, other, peer.address().port)).map(
    ([name, { code, ui, manifest }], i) => {
      const folder = folderOf(name)
      mkdirSync(folder, { recursive: true })
      const file = { name, id: `test-${name}`, api: '1.0.0', main: 'code.js', documentAccess: 'dynamic-page' }
      const whole = { ...file, ...(ui && { ui: 'ui.html' }), ...manifest }
      writeFileSync(join(folder, 'manifest.json'), JSON.stringify(whole))
      writeFileSync(join(folder, 'code.js'), code)
      if (ui) writeFileSync(join(folder, 'ui.html'), ui)
      const path = join(folder, 'manifest.json')
      return { path, id: createDevelopmentPluginId(path), name, addedAt: i }
    },
  )
  mkdirSync(join(userData, 'plugins'))
  writeFileSync(join(userData, 'plugins/development.json'), JSON.stringify(list))
}

async function listenToToasts() {
  editor = hands.page
  await editor.waitForSelector('[data-ds="EditorToolbar"]')
  await editor.evaluate(() => {
    const told: string[] = []
    Object.assign(window, { told })
    new MutationObserver(() => {
      for (const toast of document.querySelectorAll('[data-ds="Toast"]'))
        (window as unknown as { told: string[] }).told.push(toast.textContent ?? '')
    }).observe(document.body, { childList: true, subtree: true, characterData: true })
  })
}

/** Finds a plugin in the Actions menu and runs it. */
async function runPlugin(name: string) {
  await editor.locator('[data-tool="actions"]').click()
  await editor.getByLabel('Search actions').fill(name)
  await editor.getByRole('option', { name, exact: true }).first().click()
  // move the pointer away, because toasts stay open while the pointer is over them
  await app.window.mouse.move(600, 200)
}

/** Chooses a command from the Plugins > Development menu. */
async function chooseDevelopmentCommand(name: string) {
  await editor.getByRole('button', { name: 'Main menu' }).click()
  await editor.getByRole('menuitem', { name: 'Plugins' }).hover()
  await editor.getByRole('menuitem', { name: 'Development' }).hover()
  await editor.getByRole('menuitem', { name }).or(editor.getByRole('menuitemcheckbox', { name })).click()
}

/** Waits until a toast with this text has appeared, even if it is already gone, and returns its whole text. */
async function waitForToast(text: string): Promise<string> {
  const whole = await waitUntil(`“${text}”`, () =>
    editor.evaluate(
      (wanted) => (window as unknown as { told: string[] }).told.find((each) => each.includes(wanted)),
      text,
    ),
  )
  await editor.evaluate(() => {
    ;(window as unknown as { told: string[] }).told = []
  })
  return whole
}

test('plugins draw while the user works, exchange messages with their windows, and can be stopped', async () => {
  const { window } = app
  const count = async (expected: number) => {
    await runPlugin('Count')
    await waitForToast(`There are ${expected}`)
  }

  // while the plugin draws, the user drags a layer and another user adds a layer; no changes are lost
  await runPlugin('Many')
  await window.mouse.move(700, 300)
  await window.mouse.down()
  const theirs = { sessionID: 77, localID: 1 }
  for (let i = 0; i < 20; i++) {
    await window.mouse.move(700 + i * 5, 300 + i * 3)
    if (i === 10)
      simulateColleagueChange(app, hands.fileKey, {
        guid: theirs,
        phase: 'CREATED',
        type: 'FRAME',
        name: 'Theirs',
        size: { x: 50, y: 50 },
        transform: { m00: 1, m01: 0, m02: 10, m10: 0, m11: 1, m12: 10 },
        parentIndex: { guid: parseGuid('0:1'), position: '~' },
      })
  }
  await window.mouse.up()
  await waitForToast('All drawn')
  await count(501)
  await window.keyboard.press('Escape')
  await window.keyboard.press('Control+z')
  await count(1)
  simulateColleagueChange(app, hands.fileKey, { guid: theirs, phase: 'REMOVED' })
  await waitUntil('its end', async () => !('77:1' in (await hands.readDocument())))

  await runPlugin('Talk')
  await waitForToast('Got 2 bytes, first 6')
  const page = await waitUntil('the window', () =>
    window.frames().find((frame) => frame.url() === 'about:srcdoc'),
  )
  expect(await page.locator('#told').textContent()).toMatch(/^Sum 6 vuzir-(light|dark)$/)
  await editor.getByRole('dialog', { name: 'Talk' }).getByRole('button', { name: 'Close' }).click()
  await waitUntil('its end', async () => (await editor.getByRole('dialog', { name: 'Talk' }).count()) === 0)

  await runPlugin('Loop')
  await waitForToast('Loop took too long and was stopped')
  await editor.getByRole('button', { name: 'Dismiss' }).click()

  // errors in asynchronous functions must also be reported, since nearly every plugin uses them
  const errors: string[] = []
  window.on('console', (message) => void (message.type() === 'error' && errors.push(message.text())))
  await runPlugin('Fails')
  await waitForToast('Fails: TypeError')
  expect(errors.join()).toMatch(/\[Fails\] TypeError.+\n\s+at .*code\.js:4/)
  const running = editor.getByText('Running Fails')
  const [above, below] = [await running.boundingBox(), await editor.getByText('Fails: Type').boundingBox()]
  expect(above!.y + above!.height).toBeLessThan(below!.y)
  await keepScreen('plugin-failed')
  await editor.getByRole('button', { name: 'Cancel' }).click()
  await editor.getByRole('button', { name: 'Dismiss' }).click()

  // saving a plugin with its star adds it to the menu
  await editor.locator('[data-tool="actions"]').click()
  await editor.getByRole('tab', { name: 'Plugins' }).click()
  await editor.getByRole('option', { name: 'Talk', exact: true }).last().hover()
  await editor.getByRole('button', { name: 'Save plugin' }).click()
  await editor.getByText('Saved', { exact: true }).waitFor()
  await keepScreen('plugins-saved')
  await window.keyboard.press('Escape')
  await editor.getByRole('button', { name: 'Main menu' }).click()
  await editor.getByRole('menuitem', { name: 'Plugins' }).hover()
  await editor.getByRole('menuitem', { name: 'Saved plugins' }).hover()
  await waitUntil(
    'the saved one',
    async () => (await editor.getByRole('menuitem', { name: 'Talk' }).count()) > 1,
  )
  await window.keyboard.press('Escape')
  await window.keyboard.press('Escape')
  await window.keyboard.press('Escape')

  // a plugin whose `close` handler never finishes is still restarted when its file changes
  await runPlugin('Stays')
  await waitForToast('Version 1')
  writeFileSync(join(folderOf('Stays'), 'code.js'), "vuzir.notify('Version 2')")
  await waitForToast('Version 2')
  await editor.getByRole('button', { name: 'Cancel' }).click()
  await count(0)
})

test('a plugin can only connect to hosts that its manifest allows', async () => {
  const refused: string[] = []
  app.window.on('console', (message) => {
    if (/content security policy/i.test(message.text())) refused.push(message.text())
  })
  const { origin } = new URL(editor.url())
  await editor.evaluate((value) => {
    const { plugins } = window.quorix as EditorBridge
    return plugins.storage({ pluginId: 'test-Spy', op: 'set', key: 'address', value })
  }, `${origin}/`)
  await runPlugin('Spy')
  await waitForToast('page: hello,refused,refused,refused code: hello,Failed to fetch,Failed to fetch')
  // the browser's error message contains only the origin of a blocked frame
  const framed = (address: string) =>
    refused.filter((text) => text.startsWith(`Framing '${address}/'`)).length
  await waitUntil('the refusal of frames', () => framed(other) >= 2 && framed(origin) === 1)
  for (const part of ['/script', '/picture', '/fetch', '/redirected'])
    await waitUntil(`the refusal of ${part}`, () => refused.some((text) => text.includes(part)))
  expect(asked.filter((address) => !address.startsWith(new URL(named).host))).toEqual([])
  // the editor itself needs `RTCPeerConnection` for calls between colleagues, although plugins can't use it
  expect(await editor.evaluate(() => typeof RTCPeerConnection)).toBe('function')
  await editor.getByRole('dialog', { name: 'Spy' }).getByRole('button', { name: 'Close' }).click()

  await runPlugin('Leaves')
  const page = () => app.window.frames().findLast((frame) => frame.url() === 'about:srcdoc')
  await waitUntil(
    'its button',
    async () => (await page()?.getByRole('button', { name: 'Out' }).count()) === 1,
  )
  const box = await editor.getByRole('dialog', { name: 'Leaves' }).locator('iframe').boundingBox()
  await app.window.mouse.click(box!.x + 25, box!.y + 18)
  await waitForToast('Leaves wants to open https://unnamed.example/8')
  expect(readFileSync(left, 'utf8')).toBe('https://unnamed.example/0\n')
  await editor.getByRole('button', { name: 'Open', exact: true }).click()
  await waitUntil('the other address', () => readFileSync(left, 'utf8').endsWith('/8\n'))
  await editor.getByRole('dialog', { name: 'Leaves' }).getByRole('button', { name: 'Close' }).click()
})

test('a design system created by a plugin is one undo step, and looks the same after reopening', async () => {
  const { window } = app
  await runPlugin('System')
  await waitForToast('Built 1')
  await runPlugin('Picture')
  await waitForToast('The picture is the same')
  await window.keyboard.press('Escape')
  await window.keyboard.press('Control+z')
  await runPlugin('Count')
  await waitForToast('There are 0')
  await window.keyboard.press('Control+Shift+z')
  await runPlugin('Picture')
  await waitForToast('The picture is the same')
  await app.command('file.close-tab')
  await waitUntil('the end of the editor', () => editor.isDetached())
  await app.command('file.reopen-closed-tab')
  hands = await waitForEditorOf(app, hands.fileKey)
  await listenToToasts()
  await runPlugin('Picture')
  await waitForToast('The picture is the same')
  await runPlugin('Mark')
  await waitForToast('Marked first')
  await editor.getByRole('button', { name: 'Mark again' }).click()
  await waitForToast('Marked again')
  // in the developer mode, where the browser's debugger can pause plugins, they give the same results
  await chooseDevelopmentCommand('Use developer VM')
  await runPlugin('Picture')
  await waitForToast('The picture is the same')
  await chooseDevelopmentCommand('Use developer VM')
})

test('data that a plugin has stored survives a crash of the application', async () => {
  let kept = 0
  app.window.on('console', (message) => {
    kept = Math.max(kept, Number(/kept (\d+)/.exec(message.text())?.[1] ?? 0))
  })
  await runPlugin('Keeps')
  await waitUntil('some writes', () => kept > 20)
  await app.end('kill')
  app = await startApplication({ userData })
  hands = await openEditor(app, 'Untitled')
  await listenToToasts()
  await runPlugin('Keeps')
  const [, number] = /Found (\d+) 300000/.exec(await waitForToast('Found ')) ?? []
  // the plugin's log arrives with a delay, so the stored number may be higher than the last logged one
  expect(Number(number)).toBeGreaterThanOrEqual(kept)
})

test('every template for new plugins works unchanged, those for Dev Mode in its panel', async () => {
  const folder = join(userData, 'new')
  mkdirSync(folder)
  const make = async (name: string, template: string, place = 'Vuzir design') => {
    await chooseDevelopmentCommand('New plugin…')
    const dialog = editor.getByRole('dialog', { name: 'Create a plugin' })
    await dialog.getByRole('radio', { name: place }).click()
    await dialog.getByRole('textbox').fill(name)
    await dialog.getByRole('combobox').click()
    await editor.getByRole('option', { name: template }).click()
    await app.setChosenFiles([folder])
    await dialog.getByRole('button', { name: 'Save as' }).click()
    await dialog.waitFor({ state: 'detached' })
  }
  const page = () =>
    waitUntil('a plugin’s page', () => app.window.frames().find((frame) => frame.url() === 'about:srcdoc'))

  await make('Watches', 'Default')
  await runPlugin('Watches')
  await waitForToast('Select layers to see their names')
  await editor.getByRole('button', { name: 'Cancel' }).click()
  await make('Draws', 'Run once')
  await runPlugin('Draws')
  await waitForToast('Drew 5 rectangles')
  await make('Shows', 'Custom UI')
  await runPlugin('Shows')
  await (await page()).locator('#count').fill('3')
  await (await page()).locator('#draw').click()
  await editor.getByRole('dialog', { name: 'Shows' }).waitFor({ state: 'detached' })

  await make('Reads', 'Inspect panel', 'Dev Mode')
  await make('Writes', 'Code generation', 'Dev Mode')
  await app.window.keyboard.press('Shift+D')
  await editor.getByRole('tab', { name: 'Plugins' }).click()
  await editor.getByRole('button', { name: 'Reads' }).click()
  const layers = (await page()).locator('li')
  await layers.first().waitFor()
  expect(await layers.allTextContents()).toEqual(Array(3).fill('Rectangle (rectangle)'))
  await editor.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.setSelection(engine.getSelection().refs.slice(0, 1))
  })
  await waitUntil('the selected layer', async () => (await layers.count()) === 1)
  await editor.getByRole('tab', { name: 'Inspect' }).click()
  await editor.getByRole('button', { name: /^Code language/ }).click()
  await editor
    .getByRole('menuitemradio', { name: 'CSS' })
    .or(editor.getByRole('menuitemcheckbox', { name: 'CSS' }))
    .last()
    .click()
  await editor.getByText('.rectangle {').waitFor()
})
