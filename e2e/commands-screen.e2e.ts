import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

/**
 * Returns the names of all layers on the page from front to back, indented by depth, with the marks "locked" and
 * "hidden".
 */
const listLayers = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const lines: string[] = []
    const list = (id: string, depth: number) => {
      for (const child of engine.readNode(id, { childIds: true })!.childIds!.toReversed()) {
        const { name, locked, visible } = engine.readNode(child)!
        lines.push(
          `${'  '.repeat(depth)}${name}${locked ? ' locked' : ''}${visible === false ? ' hidden' : ''}`,
        )
        list(child, depth + 1)
      }
    }
    list(store.page, 0)
    return lines
  })

test('layers are named, ordered, locked and hidden by keys, and a button grows with its label', async () => {
  app = await startApplication()
  const hands = await openEditor(app, 'Phone')
  const { page } = hands
  await page.waitForFunction(() => document.querySelector('[role=toolbar]'))
  await page.addStyleTag({ content: '.ds-toast-host { display: none }' })
  const { keyboard } = app.window
  const draw = async (key: string, from: [number, number], to: [number, number]) => {
    await keyboard.press(key)
    await hands.drag(from, to)
  }
  const write = async (x: number, y: number, text: string) => {
    await keyboard.press('t')
    await hands.click(x, y)
    await keyboard.type(text)
    await keyboard.press('Escape')
  }
  const name = async (text: string) => {
    await keyboard.press('Control+R')
    await page.getByRole('textbox', { name: /^Rename/ }).waitFor()
    await keyboard.press('Control+A')
    await keyboard.type(text)
    await keyboard.press('Enter')
  }
  const row = (layer: string) => page.locator('[data-layer-name]').getByText(layer, { exact: true })
  const select = async (layer: string) => {
    await row(layer).click()
    await page.locator('#engine-canvas').focus()
  }

  await hands.click(300, 700)
  await draw('f', [480, 60], [840, 760])
  await name('Screen')
  await write(500, 80, '9:41')
  // auto layout around the label makes a button that grows with its text
  await write(520, 720, 'Order')
  await keyboard.press('Shift+A')
  await name('Button')
  const width = () => page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]!.size!.x)
  const short = await width()
  await keyboard.press('Enter')
  await keyboard.press('Enter')
  await keyboard.press('End')
  await keyboard.type(' right now')
  await keyboard.press('Escape')
  await keyboard.press('Shift+Enter')
  expect(await width()).toBeGreaterThan(short + 40)
  // draw a tab bar to lock and send to the back, and a note to hide
  await draw('r', [480, 740], [840, 760])
  await draw('o', [500, 742], [516, 758])
  await draw('r', [900, 100], [960, 160])
  await name('Note')
  await keyboard.press('Control+Shift+H')

  await select('Button')
  await keyboard.press('[')
  await keyboard.press('Control+Shift+L')
  const done = await listLayers(hands)
  expect(done[0]).toBe('Note hidden')
  expect(done[1]).toBe('Screen')
  expect(done.slice(-2)).toEqual(['  Button locked', '    Order right now'])

  const end = await hands.readDocument()
  let steps = 0
  while (await page.evaluate(() => window.__quorixEditor!.store.undo.canUndo)) {
    await keyboard.press('Control+Z')
    steps++
  }
  expect(await listLayers(hands)).toEqual([])
  for (let n = 0; n < steps; n++) await keyboard.press('Control+Shift+Z')
  await waitUntil('the same document', async () => (await listLayers(hands)).length === done.length)
  expect(await hands.readDocument()).toEqual(end)
})
