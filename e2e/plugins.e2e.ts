import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { developmentId } from '../src/shared/plugins/manifest.ts'
import { type Application, startApplication, until } from './application.ts'

let app: Application | undefined
let userData = ''
afterEach(async () => {
  await app?.stop()
  app = undefined
  if (userData) rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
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
