import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, until } from './application.ts'
import { openEditor } from './editor.ts'

let app: Application
let home: string
let server: Server
afterEach(async () => {
  await app?.stop()
  await new Promise((done) => server.close(done))
  rmSync(home, { recursive: true, force: true })
})

/** A real font under another family's name of the same length. */
function renamed(from: string, to: string): Uint8Array {
  const folder = new URL('../engine/text/faces/', import.meta.url)
  const file = readdirSync(folder).find((name) => name === 'InterVariable.ttf')
  const bytes = Buffer.from(readFileSync(new URL(file as string, folder)))
  const wide = (text: string) => Buffer.from([...text].flatMap((letter) => [0, letter.charCodeAt(0)]))
  for (let at = bytes.indexOf(wide(from)); at >= 0; at = bytes.indexOf(wide(from), at + 1))
    wide(to).copy(bytes, at)
  return bytes
}

test('a missing font is named and comes as soon as it is installed; Google families are fetched', async () => {
  home = mkdtempSync(join(tmpdir(), 'home-'))
  const fonts = join(home, '.local/share/fonts')
  mkdirSync(fonts, { recursive: true })
  const asked: string[] = []
  server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? '')
    asked.push(path)
    if (path === '/catalog') {
      const style = { family: 'Gnter', fonts: { 400: {} } }
      response.end(`)]}'\n${JSON.stringify({ familyMetadataList: [style] })}`)
    } else if (path === '/repository/ofl/gnter/METADATA.pb') {
      response.end('fonts {\n  style: "normal"\n  weight: 400\n  filename: "Gnter.ttf"\n}\n')
    } else if (path.endsWith('/Gnter.ttf')) response.end(renamed('Inter', 'Gnter'))
    else response.writeHead(404).end()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo

  app = await startApplication({
    env: { HOME: home },
    settings: { googleFontsServer: `http://127.0.0.1:${port}` },
  })
  const editor = await openEditor(app, 'Letters')
  const { page } = editor
  await page.evaluate(() => window.__quorixEditor!.setTool('TEXT'))
  await editor.click(500, 300)
  await app.window.keyboard.type('Hamburg')
  await app.window.keyboard.press('Escape')
  const setFamily = (family: string) =>
    page.evaluate((name) => {
      const ed = window.__quorixEditor!
      ed.setProps(ed.selection, { fontName: { family: name, style: 'Regular', postscript: '' } }, 'Font')
    }, family)
  const known = (family: string) =>
    page.evaluate((name) => window.__quorixEditor!.engine.fontInfo(name, 'Regular') !== null, family)

  await setFamily('Gnter')
  await until('the Google font', () => known('Gnter'))
  expect(asked.filter((path) => path.endsWith('.ttf'))).toHaveLength(1)

  await setFamily('Inser Variable')
  await until('the missing mark', () => page.locator('[data-missing-fonts="1"]').count())
  expect(await known('Inser Variable')).toBe(false)
  // the application follows the folder a few seconds after its start
  await new Promise((done) => setTimeout(done, 3500))
  writeFileSync(join(home, 'Inser.ttf'), renamed('Inter', 'Inser'))
  copyFileSync(join(home, 'Inser.ttf'), join(fonts, 'Inser.ttf'))
  await until('the installed font', () => known('Inser Variable'))
  await until('no missing mark', async () => (await page.locator('[data-missing-fonts]').count()) === 0)
}, 60_000)
