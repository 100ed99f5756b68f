import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import type { HomeBridge } from '../src/shared/bridge.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { CloudProcess, createFakeBrowser, signUpAndShareByLink } from './cloud-users.ts'
import { type EditorControls, openEditor } from './editor.ts'

// External programs request data of a shared file from the service. The response comes from an editor that has the file
// open. If there is none, the owner's application opens the file in an invisible editor.

const cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
const browser = createFakeBrowser()
let ada: Application
let editor: EditorControls
let link: string
beforeAll(async () => {
  await cloud.start()
  ada = await startApplication({ env: browser.env })
  // sharing the file by link also logs Ada in
  editor = await openEditor(ada, 'Plan')
  link = await signUpAndShareByLink(ada, editor, browser, cloud.origin)
})
afterAll(async () => {
  await ada?.stop()
  await cloud.stop()
})

async function tokenOf(email: string): Promise<string> {
  const send = async (path: string, body: object, token = '') => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    const answer = await fetch(`${cloud.origin}${path}`, {
      method: 'POST',
      body: JSON.stringify(body),
      headers,
    })
    return (await answer.json()) as { token: string }
  }
  const { token } = await send('/dev/token', { email })
  const scopes = ['files:read', 'variables:read', 'variables:write']
  return (await send('/me/tokens', { description: 'Reports', scopes, expiresInDays: 1 }, token)).token
}

/** Draws a rectangle of 100 × 60 named "Card", and returns its id. */
async function drawCard(): Promise<string> {
  await ada.window.keyboard.press('r')
  await editor.drag([400, 300], [500, 360])
  return editor.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [ref] = engine.getSelection().refs
    engine.setProps([ref!], { name: 'Card' })
    return ref!
  })
}

test('other programs read a file and change its variables, also while nobody has it open', async () => {
  const made = await editor.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const collection = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Brand' }).created[0]!
    const variable = engine.runCommand('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'blue' })
      .created[0]!
    return { variable, mode: engine.variableCollections()[0]!.modes[0]!.modeId }
  })
  const layer = await drawCard()
  const key = /\/f\/([\w-]+)/.exec(link)![1]!
  const token = await tokenOf('ada@example.com')
  const ask = async (path: string, body?: object) => {
    const answer = await fetch(`${cloud.origin}/v1/${path}`, {
      headers: { 'x-vuzir-token': token, 'content-type': 'application/json' },
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    })
    return { status: answer.status, json: await answer.json() }
  }

  // while the file is open, its editor responds
  const { json: file } = await ask(`files/${key}`)
  const [page] = file.document.children
  expect(page.children).toMatchObject([
    { id: layer, name: 'Card', type: 'RECTANGLE', absoluteBoundingBox: { width: 100, height: 60 } },
  ])
  const value = { r: 0, g: 0, b: 1, a: 1 }
  const change = { variableModeValues: [{ variableId: made.variable, modeId: made.mode, value }] }
  // after the store process has been restarted, it must find the open editor again
  process.kill((await ada.state()).store.pid, 'SIGKILL')
  await waitUntil('its answer', async () => (await ask(`files/${key}/variables`, change)).status === 200)
  const blue = () =>
    editor.page.evaluate(
      ([variable, mode]) =>
        (window.__quorixEditor!.engine.variable(variable!)!.valuesByMode as Record<string, unknown>)[mode!],
      [made.variable, made.mode],
    )
  expect(await blue()).toMatchObject(value)
  const circle = { ...change.variableModeValues[0], value: { type: 'VARIABLE_ALIAS', id: made.variable } }
  expect((await ask(`files/${key}/variables`, { variableModeValues: [circle] })).status).toBe(400)
  // the user can undo the other program's change in one step
  await editor.click(700, 600)
  await ada.window.keyboard.press('Control+z')
  await expect.poll(blue).not.toMatchObject(value)

  // no user has the file open, so the owner's application opens it invisibly
  await editor.waitUntilSaved()
  await ada.window.keyboard.press('Control+w')
  await waitUntil('the closed tab', async () => (await ada.state()).windows[0].state.tabs.length === 0)
  const { json: pictures } = await ask(`images/${key}?ids=${encodeURIComponent(layer)}&scale=2`)
  const picture = new Uint8Array(await (await fetch(pictures.images[layer])).arrayBuffer())
  const size = new DataView(picture.buffer)
  expect([size.getUint32(16), size.getUint32(20)]).toEqual([200, 120])
  const { json: local } = await ask(`files/${key}/variables/local`)
  expect(Object.values(local.meta.variables)).toMatchObject([{ name: 'blue', resolvedType: 'COLOR' }])
  expect((await ada.state()).windows[0].state.tabs).toEqual([])

  // When the owner opens the file, the invisible editor closes. The change that it was making must still be confirmed
  const [collection] = Object.keys(local.meta.variableCollections)
  const sky = { action: 'CREATE', name: 'sky', variableCollectionId: collection, resolvedType: 'COLOR' }
  const home = await ada.frame('files')
  const posted = ask(`files/${key}/variables`, { variables: [sky] })
  await home.evaluate((file) => (window.quorix as HomeBridge).nav.openFile({ fileKey: file }), editor.fileKey)
  await waitUntil(
    'the file in a tab',
    async () => (await ada.state()).windows[0].state.tabs[0]?.status === 'ready',
  )
  const { status } = await posted
  const { json: after } = await ask(`files/${key}/variables/local`)
  const names = Object.values<{ name: string }>(after.meta.variables).map(({ name }) => name)
  expect(names).toEqual(status === 200 ? ['blue', 'sky'] : ['blue'])
})

test('a preview opens for everybody at its URL, and as a single file without a network', async () => {
  editor = await openEditor(ada, 'Shop')
  await drawCard()
  const { page } = editor
  await page.getByRole('button', { name: 'Share', exact: true }).click()
  await page.getByRole('button', { name: 'Preview' }).click()
  await page.getByRole('combobox', { name: 'Address works' }).click()
  await page.getByRole('option', { name: '7 days' }).click()
  await page.getByRole('button', { name: 'Publish', exact: true }).click()
  const address = await page.getByRole('link', { name: /\/p\// }).getAttribute('href')
  const saved = join(ada.userData, 'Shop.html')
  await ada.setChosenFiles([saved])
  await page.getByRole('button', { name: 'Export as HTML…' }).click()
  await page.getByText(/Preview exported/).waitFor()

  const stranger = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  try {
    for (const [at, offline, locale, fit] of [
      [address!, false, 'tr-TR', 'Sığdır'],
      [pathToFileURL(saved).href, true, 'en-US', 'Zoom to fit'],
    ] as const) {
      const context = await stranger.newContext({ offline, locale })
      const shown = await context.newPage()
      await shown.goto(at)
      await shown.getByRole('treeitem').filter({ hasText: 'Card' }).click()
      await shown.getByText('width: 100px;').first().waitFor()
      await shown.getByRole('button', { name: fit }).waitFor()
      await context.close()
    }
    await page.getByRole('button', { name: 'Unpublish' }).click()
    await page.getByText('Preview unpublished').waitFor()
    const late = await stranger.newPage()
    await late.goto(address!)
    await late.getByText('This preview isn’t available any more.').waitFor()
  } finally {
    await stranger.close()
  }
})
