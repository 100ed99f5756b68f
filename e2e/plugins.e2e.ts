import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import type { EditorBridge } from '../src/shared/bridge.ts'
import { developmentId } from '../src/shared/plugins/manifest.ts'
import { type Application, startApplication, until } from './application.ts'

let app: Application | undefined
let userData = ''
const servers: Server[] = []
afterEach(async () => {
  await app?.stop()
  app = undefined
  if (userData) rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  for (const server of servers.splice(0)) server.close()
})

interface Files {
  code: string
  ui?: string
  manifest?: object
}

const folderOf = (name: string) => join(userData, 'made', name)

/** Plugins in folders of their own, as if somebody had imported them. */
function writePlugins(plugins: Record<string, Files>) {
  userData = mkdtempSync(join(tmpdir(), 'mirelo-plugins-'))
  const list = Object.entries(plugins).map(([name, { code, ui, manifest }], i) => {
    const folder = folderOf(name)
    mkdirSync(folder, { recursive: true })
    const file = { name, id: `test-${name}`, api: '1.0.0', main: 'code.js', documentAccess: 'dynamic-page' }
    const whole = { ...file, ...(ui && { ui: 'ui.html' }), ...manifest }
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(whole))
    writeFileSync(join(folder, 'code.js'), code)
    if (ui) writeFileSync(join(folder, 'ui.html'), ui)
    const path = join(folder, 'manifest.json')
    return { path, id: developmentId(path), name, addedAt: i }
  })
  mkdirSync(join(userData, 'plugins'))
  writeFileSync(join(userData, 'plugins/development.json'), JSON.stringify(list))
}

async function openEditor(): Promise<Frame> {
  app = await startApplication({ userData })
  await app.command('file.new')
  const editor = await app.frame('editor&file')
  await editor.waitForSelector('[data-ds="EditorToolbar"]')
  await editor.evaluate(() => {
    const told: string[] = []
    Object.assign(window, { told })
    new MutationObserver(() => {
      for (const toast of document.querySelectorAll('[data-ds="Toast"]'))
        (window as unknown as { told: string[] }).told.push(toast.textContent ?? '')
    }).observe(document.body, { childList: true, subtree: true, characterData: true })
  })
  return editor
}

/** Finds a plugin in the Actions menu and starts it. */
async function run(editor: Frame, name: string) {
  await editor.locator('[data-tool="actions"]').click()
  const search = editor.getByRole('combobox').or(editor.getByPlaceholder('Search actions')).first()
  await search.fill(name)
  await editor.getByRole('option', { name, exact: true }).first().click()
  // toasts stay for as long as the pointer rests on them
  await app!.window.mouse.move(600, 200)
}

/** A toast may come and go while a busy machine does something else. */
async function said(editor: Frame, text: string) {
  await until(`“${text}”`, () =>
    editor.evaluate(
      (wanted) => (window as unknown as { told: string[] }).told.some((each) => each.includes(wanted)),
      text,
    ),
  )
  await editor.evaluate(() => {
    ;(window as unknown as { told: string[] }).told = []
  })
}

test('plugins draw while somebody works, talk to their windows, and can be stopped', async () => {
  writePlugins({
    Count: { code: "vuzir.closePlugin('There are ' + vuzir.currentPage.children.length)" },
    Many: {
      code: `let left = 500
      const draw = () => {
        for (let i = 0; i < 50; i++) {
          const box = vuzir.createRectangle()
          box.resize(20, 20)
          box.x = (left % 25) * 30
          box.y = Math.floor(left-- / 25) * 30
        }
        if (left > 0) setTimeout(draw, 30)
        else vuzir.closePlugin('All drawn')
      }
      draw()`,
    },
    Talk: {
      ui: `<!doctype html><p id="told"></p><script>
        onmessage = ({ data: { pluginMessage } }) => {
          const sum = pluginMessage.reduce((a, b) => a + b, 0)
          document.getElementById('told').textContent = 'Sum ' + sum + ' ' + document.documentElement.className
          parent.postMessage({ pluginMessage: new Uint8Array([sum, 7]) }, '*')
        }
      </script>`,
      code: `vuzir.showUI(__html__, { themeColors: true })
      vuzir.ui.postMessage(new Uint8Array([1, 2, 3]))
      vuzir.ui.onmessage = (bytes) => vuzir.notify('Got ' + bytes.length + ' bytes, first ' + bytes[0])`,
    },
    Loop: { code: 'for (;;) {}' },
    Stays: { code: "vuzir.on('close', () => new Promise(() => {})); vuzir.notify('Version 1')" },
  })
  const editor = await openEditor()
  const { window } = app!
  const count = async (expected: number) => {
    await run(editor, 'Count')
    await said(editor, `There are ${expected}`)
  }

  // a drag over the canvas while it draws: neither gets into the other's way
  await run(editor, 'Many')
  await window.mouse.move(700, 300)
  await window.mouse.down()
  for (let i = 0; i < 20; i++) await window.mouse.move(700 + i * 5, 300 + i * 3)
  await window.mouse.up()
  await said(editor, 'All drawn')
  await count(500)
  await window.keyboard.press('Escape')
  await window.keyboard.press('Control+z')
  await count(0)

  await run(editor, 'Talk')
  await said(editor, 'Got 2 bytes, first 6')
  const page = await until('the window', () =>
    app!.window.frames().find((frame) => frame.url() === 'about:srcdoc'),
  )
  expect(await page.locator('#told').textContent()).toMatch(/^Sum 6 vuzir-(light|dark)$/)
  await editor.getByRole('dialog', { name: 'Talk' }).getByRole('button', { name: 'Close' }).click()
  await until('its end', async () => (await editor.getByRole('dialog', { name: 'Talk' }).count()) === 0)

  await run(editor, 'Loop')
  await said(editor, 'Loop took too long and was stopped')
  await editor.getByRole('button', { name: 'Dismiss' }).click()

  // one whose goodbye never ends starts again when its file is saved
  await run(editor, 'Stays')
  await said(editor, 'Version 1')
  writeFileSync(join(folderOf('Stays'), 'code.js'), "vuzir.notify('Version 2')")
  await said(editor, 'Version 2')
  await editor.getByRole('button', { name: 'Cancel' }).click()
  await count(0)
})

test('a plugin reaches what its manifest names, and nothing else', async () => {
  const asked: string[] = []
  const listen = async (answer: (path: string) => string | null) => {
    const server = createServer((request, response) => {
      const to = answer(request.url ?? '')
      asked.push(`${request.headers.host}${request.url}`)
      response.writeHead(to ? 302 : 200, {
        'Access-Control-Allow-Origin': '*',
        'Content-Type': 'text/html',
        ...(to && { Location: to }),
      })
      response.end('hello')
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    servers.push(server)
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  }
  const other = await listen(() => null)
  const named = await listen((path) => (path.startsWith('/away') ? `${other}/redirected` : null))
  const tries = `async (own) => {
    const frame = (src) => document.body.append(Object.assign(document.createElement('iframe'), { src }))
    const script = (src) => document.body.append(Object.assign(document.createElement('script'), { src }))
    frame('${other}/frame')
    frame('${named}/away?frame')
    frame(own)
    script('${other}/script')
    new Image().src = '${other}/picture'
    const get = (url) => fetch(url).then((answer) => answer.text(), () => 'refused')
    const results = await Promise.all(['${named}/ok', '${other}/fetch', '${named}/away', own].map(get))
    setTimeout(() => { location.href = '${other}/gone' })
    return results.join()
  }`
  writePlugins({
    Spy: {
      manifest: { networkAccess: { allowedDomains: [named] } },
      ui: `<script>
        const tries = ${tries}
        onmessage = ({ data }) => tries(data.pluginMessage).then((told) => parent.postMessage({ pluginMessage: told }, '*'))
      </script>`,
      code: `const get = (url) => fetch(url).then((answer) => answer.text(), (error) => error.message.slice(0, 15))
      vuzir.showUI(__html__)
      vuzir.ui.onmessage = async (told) => {
        const own = await Promise.all(['${named}/code', '${other}/code', '${named}/away'].map(get))
        vuzir.notify('page: ' + told + ' code: ' + own.join())
      }
      vuzir.parameters.on('input', () => {})
      vuzir.clientStorage.getAsync('address').then((address) => vuzir.ui.postMessage(address))`,
    },
  })
  const editor = await openEditor()
  const refused: string[] = []
  app!.window.on('console', (message) => {
    if (/content security policy/i.test(message.text())) refused.push(message.text())
  })
  const { origin } = new URL(editor.url())
  await editor.evaluate(
    (value) =>
      (window.quorix as EditorBridge).plugins.storage({
        pluginId: 'test-Spy',
        op: 'set',
        key: 'address',
        value,
      }),
    `${origin}/`,
  )
  await run(editor, 'Spy')
  await said(editor, 'page: hello,refused,refused,refused code: hello,Failed to fetch,Failed to fetch')
  // the browser names no path of a frame
  const framed = (address: string) =>
    refused.filter((text) => text.startsWith(`Framing '${address}/'`)).length
  await until('the refusal of frames', () => framed(other) >= 2 && framed(origin) === 1)
  for (const part of ['/script', '/picture', '/fetch', '/redirected'])
    await until(`the refusal of ${part}`, () => refused.some((text) => text.includes(part)))
  expect(asked.filter((address) => address.startsWith(new URL(other).host))).toEqual([])
})
