import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { EditorBridge, HomeBridge } from '../src/shared/bridge.ts'
import { STORED } from '../src/shared/clipboard/index.ts'
import { encodeCanvas, PRELUDE_DESIGN } from '../src/shared/container/index.ts'
import { newDocumentMessage } from '../src/shared/document/index.ts'
import { encodeForExport, exportSchema } from '../src/shared/interchange/export-schema.ts'
import { bytesToBase64, type GUID, type NodeChange } from '../src/shared/schema/index.ts'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'

let app: Application | undefined
const ends: (() => void)[] = []
afterEach(async () => {
  await app?.stop()
  for (const end of ends.splice(0)) end()
})

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
)
const PICTURE = 'ab'.repeat(20)
const LOST = 'cd'.repeat(20)

/** Starts a stand-in for the service that provides the images of pasted layers. Returns its URL. */
async function startImageService(): Promise<string> {
  const server = createServer((request, response) => {
    if (request.url === '/picture') return void response.end(PNG)
    const images = { [PICTURE]: `http://${request.headers.host}/picture` }
    response.end(JSON.stringify({ handle: 'ada', meta: { images } }))
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  ends.push(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Returns layers in the clipboard format of the other program. */
function copiedLayers(): string {
  const id = (localID: number): GUID => ({ sessionID: 5, localID })
  const page = { sessionID: 0, localID: 1 }
  const at = (localID: number, position: string, node: NodeChange): NodeChange => ({
    guid: id(localID),
    phase: 'CREATED',
    parentIndex: { guid: page, position },
    size: { x: 200, y: 120 },
    transform: { m00: 1, m01: 0, m02: localID * 240, m10: 0, m11: 1, m12: 0 },
    ...node,
  })
  const image = (hash: string) => ({ type: 'IMAGE', image: { hash: Buffer.from(hash, 'hex') } }) as const
  const start = newDocumentMessage()
  const message = encodeForExport({
    ...start,
    nodeChanges: [
      ...start.nodeChanges!,
      at(1, '!', { type: 'ROUNDED_RECTANGLE', name: 'Photo', fillPaints: [image(PICTURE)] }),
      at(2, '"', { type: 'ROUNDED_RECTANGLE', name: 'Lost', fillPaints: [image(LOST)] }),
      at(3, '#', { type: 'INSTANCE', name: 'Button', symbolData: { symbolID: id(99) } }),
    ],
  })
  const archive = encodeCanvas(
    { prelude: PRELUDE_DESIGN, version: 1, schema: exportSchema(), message, compression: 'deflate-raw' },
    STORED,
  )
  const meta = bytesToBase64(new TextEncoder().encode(JSON.stringify({ fileKey: 'Abc123' })))
  return `<span data-metadata="<!--(figmeta)${meta}(/figmeta)-->"></span><span data-buffer="<!--(vuzir)${bytesToBase64(archive)}(/vuzir)-->"></span>`
}

test('layers pasted from the other program include their images, and can be exported to its file format', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'mirelo-'))
  ends.push(() => rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }))
  // written by a former version as plain text, so it can be read without a key store
  writeFileSync(join(userData, 'vuzir.json'), JSON.stringify({ token: `raw:${'t'.repeat(20)}` }))
  app = await startApplication({ userData, settings: { vuzirServer: await startImageService() } })
  const copy = join(app.userData, 'copy.fig')
  await app.setChosenFiles([copy])
  const editor = await openEditor(app, 'Poster')
  const { page } = editor
  await editor.click(900, 600)
  const paste = () =>
    page.evaluate((html) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/html', html)
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
      document.body.dispatchEvent(event)
    }, copiedLayers())
  await paste()
  await page.getByText('An instance was pasted as a frame').waitFor()
  await page.getByText('1 image wasn’t found in the Vuzir file.').waitFor()
  const photo = () =>
    page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]?.fillPaints?.[0]?.image?.hash)
  // the image is stored under the hash of the downloaded bytes, which differs from the hash in the pasted layers
  const digest = createHash('sha1').update(PNG).digest()
  expect(String(await photo())).toBe([...digest].join())
  const names = () =>
    page.evaluate(() => window.__quorixEditor!.selectedNodes().map(({ name, type }) => `${type} ${name}`))
  expect(await names()).toEqual(['ROUNDED_RECTANGLE Photo', 'ROUNDED_RECTANGLE Lost', 'FRAME Button'])
  await editor.waitUntilSaved()

  // the application reports progress for every image that it has
  const progress = await page.evaluate(async (hash) => {
    const told: string[] = []
    const { vuzir } = window.quorix as EditorBridge
    vuzir.onProgress(({ done, total }) => void told.push(`${done} of ${total}`))
    await vuzir.images({ job: 0, fileKey: 'Abc123', hashes: [hash] })
    return told
  }, PICTURE)
  expect(progress).toEqual(['1 of 1'])

  await page.evaluate(() => (window.quorix as EditorBridge).vuzir.disconnect())
  await paste()
  const dialog = page.getByRole('dialog', { name: 'Bring images from Vuzir' })
  await dialog.waitFor()
  await dialog.getByLabel('Personal access token').fill('short')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  await dialog.getByText('Vuzir didn’t accept this token.').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await editor.waitUntilSaved()

  const home = await app.frame('files')
  const files = await home.evaluate(
    async ([key, path]) => {
      const { files } = window.quorix as HomeBridge
      return [
        await files.saveLocalCopy({ fileKey: key, partial: true }),
        await files.import({ paths: [path] }),
      ] as const
    },
    [editor.fileKey, copy] as const,
  )
  expect(files).toMatchObject([{ path: copy }, { files: [{ name: 'Poster' }], failed: [] }])
})

test('fills are selected, copied, pasted onto another layer and deleted by keyboard', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Rows')
  const { page } = editor
  const { keyboard } = app.window
  await page.waitForSelector('[role=toolbar]')
  for (const x of [400, 650]) {
    await keyboard.press('r')
    await editor.drag([x, 200], [x + 150, 300])
  }
  const fills = () =>
    page.evaluate(() => window.__quorixEditor!.selectedNodes().map(({ fillPaints }) => fillPaints?.length))
  await page.getByRole('button', { name: 'Add fill', exact: true }).click()
  const rows = page.locator('[data-paints=fillPaints] .panel-item')
  // clicks the margin of a row, next to its fields, to select the row
  const press = async (row: number) => {
    const { width, height } = (await rows.nth(row).boundingBox())!
    await rows.nth(row).click({ position: { x: width + 4, y: height / 2 }, force: true })
  }
  await press(0)
  await page.locator('.panel-item[data-selected]').waitFor()
  if (process.env.MIRELO_SHOTS)
    await app.window.screenshot({ path: join(process.env.MIRELO_SHOTS, 'rows.png') })
  await keyboard.press('Control+c')
  await editor.click(450, 250)
  expect(await fills()).toEqual([1])
  await keyboard.press('Control+v')
  await expect.poll(fills).toEqual([2])
  await press(1)
  await keyboard.press('Delete')
  await expect.poll(fills).toEqual([1])

  // a row isn't selected by dragging it to another position
  await editor.click(520, 220)
  await page.getByRole('button', { name: 'Add fill', exact: true }).click()
  await expect.poll(fills).toEqual([2])
  await rows.first().hover()
  const grip = (await rows.first().locator('.panel-grip').boundingBox())!
  const { mouse } = app.window
  await mouse.move(grip.x + grip.width / 2, grip.y + grip.height / 2)
  await mouse.down()
  await mouse.move(grip.x + grip.width / 2, grip.y + 50, { steps: 4 })
  await mouse.up()
  await keyboard.press('Delete')
  await expect.poll(fills).toEqual([])
})
