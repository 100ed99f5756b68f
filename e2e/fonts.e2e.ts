import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { installRareFont, RARE_FAMILY, renameFontFamily } from './faces.ts'
import { captureCanvasArea, greatestDifference } from './image-difference.ts'

let app: Application
let home: string
let server: Server
afterEach(async () => {
  await app?.stop()
  if (server?.listening) await new Promise((done) => server.close(done))
  rmSync(home, { recursive: true, force: true })
})

test('a missing font is reported, and used as soon as it is installed; Google fonts are downloaded', async () => {
  home = mkdtempSync(join(tmpdir(), 'home-'))
  const asked: string[] = []
  server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? '')
    asked.push(path)
    if (path === '/catalog') {
      const style = { family: 'Gnter', fonts: { 400: {} } }
      response.end(`)]}'\n${JSON.stringify({ familyMetadataList: [style] })}`)
    } else if (path === '/repository/ofl/gnter/METADATA.pb') {
      response.end('fonts {\n  style: "normal"\n  weight: 400\n  filename: "Gnter.ttf"\n}\n')
    } else if (path.endsWith('/Gnter.ttf')) response.end(renameFontFamily('Inter', 'Gnter'))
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
  await waitUntil('the Google font', () => known('Gnter'))
  expect(asked.filter((path) => path.endsWith('.ttf'))).toHaveLength(1)

  await setFamily('Inser Variable')
  await waitUntil('the missing mark', () => page.locator('[data-missing-fonts="1"]').count())
  expect(await known('Inser Variable')).toBe(false)
  // the application starts to watch the font folder a few seconds after its start
  await new Promise((done) => setTimeout(done, 3500))
  writeFileSync(join(home, 'Inser.ttf'), renameFontFamily('Inter', 'Inser'))
  const fonts = join(home, '.local/share/fonts')
  mkdirSync(fonts, { recursive: true })
  copyFileSync(join(home, 'Inser.ttf'), join(fonts, 'Inser.ttf'))
  await waitUntil('the installed font', () => known('Inser Variable'))
  await waitUntil('no missing mark', async () => (await page.locator('[data-missing-fonts]').count()) === 0)

  const [own, broken] = ['Own.ttf', 'Broken.ttf'].map((name) => join(home, name)) as [string, string]
  writeFileSync(own, renameFontFamily('Inter', 'Unter'))
  writeFileSync(broken, 'no font')
  await app.setChosenFiles([own, broken])
  await page.click('[aria-label="Font family"]')
  await page.click('.font-filter')
  await page.getByText('Uploaded by you').click()
  await page.getByRole('button', { name: 'Upload font' }).click()
  await page.getByText('Couldn’t upload Broken.ttf').waitFor()
  await page.click('[data-family="Unter Variable"]')
  await waitUntil('the uploaded font', () => known('Unter Variable'))
})

const picture = ({ page }: EditorControls) => captureCanvasArea(page, { x: 0, y: 0, width: 400, height: 200 })

test('texts keep their appearance when their font is missing', async () => {
  home = mkdtempSync(join(tmpdir(), 'home-'))
  const font = await installRareFont(home)
  app = await startApplication({ env: { HOME: home }, settings: { theme: 'light' } })
  let editor = await openEditor(app, 'Letters')
  const { fileKey } = editor
  await editor.page.evaluate(() => window.__quorixEditor!.setTool('TEXT'))
  await editor.click(500, 300)
  await app.window.keyboard.type('Hamburgefonts')
  await app.window.keyboard.press('Escape')
  const instance = await editor.page.evaluate((family) => {
    const { engine } = window.__quorixEditor!
    const [text] = engine.getSelection().refs
    const place = (ref: string, m12: number) =>
      engine.setProps([ref], { transform: { m00: 1, m01: 0, m02: 20, m10: 0, m11: 1, m12 } })
    engine.setProps([text], {
      fontName: { family, style: 'Italic', postscript: '' },
      fontSize: 28,
    })
    engine.command('ADD_AUTO_LAYOUT')
    engine.command('CREATE_COMPONENT')
    place(engine.getSelection().refs[0], 10)
    engine.command('DUPLICATE')
    const [made] = engine.getSelection().refs
    place(made, 90)
    engine.setProps([`I${made};${text}`], { textData: { characters: 'Words of its own' } })
    return made
  }, RARE_FAMILY)
  await waitUntil('the font', () =>
    editor.page.evaluate((family) => window.__quorixEditor!.engine.fontInfo(family, 'Italic'), RARE_FAMILY),
  )
  const original = await picture(editor)
  const restart = async () => {
    app = await app.restart()
    editor = await openEditor(app, 'Letters', fileKey)
  }
  // After the crash the journal has no glyph outlines for the texts. The next session computes them, although nothing
  // is edited in it
  await editor.waitUntilSaved()
  await app.end('kill')
  await restart()
  await waitUntil('the letters', () =>
    editor.page.evaluate(() => window.__quorixEditor!.engine.stats().outlinedTexts >= 2),
  )

  const reopen = async (how: 'quit' | 'kill') => {
    await app.end(how)
    rmSync(font, { force: true })
    await restart()
    await waitUntil('the missing mark', () => editor.page.locator('[data-missing-fonts="1"]').count())
    return greatestDifference(await picture(editor), original)
  }
  const setOpacity = (opacity: number) =>
    editor.page.evaluate(([ref, opacity]) => window.__quorixEditor!.engine.setProps([ref], { opacity }), [
      instance,
      opacity,
    ] as const)

  expect(await reopen('quit')).toBeLessThan(0.2)
  // without the font, the application keeps the stored glyph outlines, both when it saves a new snapshot and when it
  // only adds changes to the journal
  for (const how of ['quit', 'kill'] as const) {
    await setOpacity(0.5)
    await setOpacity(1)
    await editor.waitUntilSaved()
    expect(await reopen(how), how).toBeLessThan(0.2)
  }
})
