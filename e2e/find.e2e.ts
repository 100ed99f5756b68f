import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorBridge } from '../src/shared/bridge.ts'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import { type Application, startApplication } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

let app: Application
let ed: EditorControls
beforeAll(async () => {
  app = await startApplication()
  ed = await openEditor(app, 'Words')
})
afterAll(() => app?.stop())

const TEXTS = 10_000

/** Creates texts with prices, and a component with an instance at the end. */
function createPriceTexts(): EngineNodeChange[] {
  const node = (guid: string, parent: string, at: number, more: object) =>
    ({
      guid,
      phase: 'CREATED',
      parentIndex: { guid: parent, position: `a${String(at).padStart(6, '0')}` },
      size: { x: 160, y: 20 },
      transform: { m00: 1, m01: 0, m02: (at % 100) * 200, m10: 0, m11: 1, m12: Math.floor(at / 100) * 40 },
      ...more,
    }) as EngineNodeChange
  const text = (characters: string) => ({
    type: 'TEXT',
    name: 'Price',
    fontSize: 14,
    textData: { characters },
  })
  const large = { styleOverrideTable: [{ styleID: 4, fontSize: 18 }] }
  return [
    ...Array.from({ length: TEXTS }, (_, i) =>
      node(`9:${i + 1}`, '0:1', i, {
        type: 'TEXT',
        name: `Price ${i + 1}`,
        fontSize: 14,
        textData: { characters: '5 euro now', characterStyleIDs: [0, 0, 4, 4, 4, 4], ...large },
      }),
    ),
    node('8:1', '0:1', TEXTS, { type: 'SYMBOL', name: 'Tag' }),
    node('8:2', '8:1', 0, text('Tag')),
    node('8:3', '0:1', TEXTS + 1, { type: 'INSTANCE', symbolData: { symbolID: '8:1' } }),
  ]
}

const read = (...refs: string[]) =>
  ed.page.evaluate(
    (ids) => window.__quorixEditor!.engine.readNodes(ids).map(({ textData }) => textData),
    refs,
  )
const undoLabel = () => ed.page.evaluate(() => window.__quorixEditor!.store.undo.undoLabel)
const press = (keys: string) => app.window.keyboard.press(keys)
const type = (text: string) => app.window.keyboard.type(text)
const shown = (locator: Locator) => expect.poll(() => locator.isVisible()).toBe(true)

test('replacing in ten thousand texts is one undo step, keeps their styles and overrides instances', async () => {
  await ed.page.evaluate((nodeChanges) => {
    const { engine } = window.__quorixEditor!
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges }, 'user')
    engine.setProps(['I8:3;8:2'], { textData: { characters: '1 euro' } })
  }, createPriceTexts())
  await ed.click(600, 700)
  await press('Control+f')
  await type('euro')
  const status = ed.page.getByRole('status').filter({ hasText: /result|of/ })
  await expect.poll(() => status.textContent()).toBe(`${TEXTS + 1} results`)

  await ed.page.getByRole('button', { name: 'Find settings' }).click()
  await ed.page.getByText('Find and replace', { exact: true }).click()
  await ed.page.getByRole('textbox', { name: 'Replace with' }).click()
  await type('dollars')
  await ed.page.getByRole('button', { name: 'Replace all' }).click()
  await shown(ed.page.getByText(`Replaced in ${TEXTS + 1} layers`))
  const replaced = { characters: '5 dollars now', characterStyleIDs: [0, 0, 4, 4, 4, 4, 4, 4, 4] }
  expect(await read('9:1', `9:${TEXTS}`, '8:2', 'I8:3;8:2')).toMatchObject([
    { characters: '5 dollars now' },
    replaced,
    { characters: 'Tag' },
    { characters: '1 dollars' },
  ])
  expect(await undoLabel()).toBe('Replace all')
  await press('Escape')
  await press('Control+z')
  expect(await read('9:1', 'I8:3;8:2')).toMatchObject([
    { characters: '5 euro now' },
    { characters: '1 euro' },
  ])
  expect(await undoLabel()).not.toBe('Replace all')
})

test('hundreds of layers are renamed by a pattern, as previewed', async () => {
  await ed.page.evaluate(() => {
    const refs = Array.from({ length: 300 }, (_, i) => `9:${i + 1}`)
    window.__quorixEditor!.engine.setSelection(refs)
  })
  await press('Control+r')
  await shown(ed.page.getByRole('heading', { name: 'Rename 300 layers' }))
  await ed.page.getByRole('textbox', { name: 'Match (optional)' }).click()
  await type('Price')
  await ed.page.getByRole('textbox', { name: 'Rename to' }).click()
  await type('Cost ')
  await ed.page.getByRole('button', { name: 'Number ↑' }).click()
  await type(':')
  // the front layer is at the top of the list, and numbers increase from the bottom
  await expect.poll(() => ed.page.locator('.rename-row').first().textContent()).toBe('Cost 300: 300')
  await press('Enter')
  const names = () =>
    ed.page.evaluate(() =>
      window.__quorixEditor!.engine.readNodes(['9:1', '9:300', '9:301']).map(({ name }) => name),
    )
  await expect.poll(names).toEqual(['Cost 1: 1', 'Cost 300: 300', 'Price 301'])
  await press('Control+z')
  await expect.poll(names).toEqual(['Price 1', 'Price 300', 'Price 301'])
})

test.each([
  ['English', 300, 'I recieve letters', 'recieve', 'receive'],
  ['Turkish', 400, 'Bu metin yanlis oldu', 'yanlis', 'yanlış'],
])(
  'a misspelt word is marked while one types, and its menu corrects it: %s',
  async (_, top, text, wrong, right) => {
    await ed.page.evaluate(() => window.__quorixEditor!.engine.setCamera({ x: 0, y: 30_000, zoom: 1 }))
    await press('t')
    await ed.click(600, top)
    await type(text)
    // the centre of the misspelt word, calculated from the position of the caret in it
    const caret = () => ed.page.evaluate(() => window.__quorixEditor!.engine.textEdit!.caretRectCss!)
    await press('Home')
    for (let i = 0; i < text.indexOf(wrong) + 3; i++) await press('ArrowRight')
    const { x, y, height } = await caret()
    const canvas = await ed.page.evaluate(() => {
      const box = window.__quorixEditor!.canvas!.getBoundingClientRect()
      return { left: box.left, top: box.top }
    })
    const frame = (await (await ed.page.frameElement()).boundingBox())!
    // the dictionaries are loaded in the background, so wait until the word is known to be misspelt
    const known = () =>
      ed.page.evaluate((word) => (window.quorix as EditorBridge).spelling.misspelled([word]), wrong)
    await expect.poll(known, { timeout: 60_000 }).toEqual([true])
    const choice = ed.page.getByRole('menuitem', { name: right, exact: true })
    await expect
      .poll(
        async () => {
          const at = [frame.x + canvas.left + x, frame.y + canvas.top + y + height / 2] as const
          await app.window.mouse.click(...at, { button: 'right' })
          await choice.waitFor({ timeout: 5000 }).catch(() => {})
          return choice.isVisible()
        },
        { timeout: 60_000 },
      )
      .toBe(true)
    await choice.click()
    await expect
      .poll(() =>
        ed.page.evaluate(() => {
          const { engine } = window.__quorixEditor!
          return engine.readNode(engine.textEdit?.ref ?? '')?.textData?.characters
        }),
      )
      .toBe(text.replace(wrong, right))
    expect(await undoLabel()).toBe('Correct spelling')
    await press('Escape')
  },
)
