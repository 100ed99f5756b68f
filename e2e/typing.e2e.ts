import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import { setUpWebBuild } from './web.ts'

const build = setUpWebBuild()
let page: Page
beforeAll(async () => {
  page = await build.open('editor&doc=empty', { permissions: ['clipboard-read', 'clipboard-write'] })
  await page.waitForFunction(() => window.__quorixEditor)
})

const node = (guid: string, parent: string, more: object): EngineNodeChange =>
  ({
    guid,
    phase: 'CREATED',
    name: guid,
    parentIndex: { guid: parent, position: '~~' },
    size: { x: 200, y: 40 },
    transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    ...more,
  }) as EngineNodeChange

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const hugging = (stackMode: string) => ({
  type: 'FRAME',
  stackMode,
  stackPrimarySizing: HUG,
  stackCounterSizing: HUG,
})
const fill = (r: number, g: number, b: number) => [{ type: 'SOLID', color: { r, g, b, a: 1 } }]
const at = (m02: number, m12: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 })
const CARD = [
  node('7:1', '0:1', {
    ...hugging('VERTICAL'),
    type: 'SYMBOL',
    stackHorizontalPadding: 16,
    fillPaints: fill(1, 1, 1),
  }),
  node('7:2', '7:1', { ...hugging('VERTICAL'), stackChildAlignSelf: 'STRETCH' }),
  node('7:3', '7:2', {
    ...hugging('HORIZONTAL'),
    stackHorizontalPadding: 10,
    stackVerticalPadding: 10,
    fillPaints: fill(0.8, 0.9, 1),
  }),
  node('7:4', '7:3', {
    type: 'TEXT',
    fontSize: 16,
    fillPaints: fill(0, 0, 0),
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters: 'Buy' },
  }),
  node('7:5', '0:1', { type: 'INSTANCE', symbolData: { symbolID: '7:1' }, transform: at(0, 100) }),
]

const read = () =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const width = (ref: string) => engine.readNode(ref)?.size?.x ?? 0
    return {
      text: engine.readNode('7:4')?.textData?.characters ?? '',
      /** How much wider the button, the list, the component and its instance are than the text. */
      around: ['7:3', '7:2', '7:1', '7:5'].map((ref) => width(ref) - width('7:4')),
      width: width('7:1'),
      bytes: [...engine.encodeDocumentKiwi()].join(),
      undo: engine.undoState().undoLabel,
    }
  })

it('typing in a button widens its parents, and each undo removes the text typed without a pause', async () => {
  const { keyboard, mouse } = page
  await page.evaluate((nodeChanges) => {
    const { engine } = window.__quorixEditor!
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges }, 'user')
    engine.setCamera({ x: 400, y: 300, zoom: 1 })
    engine.setSelection(['7:4'])
  }, CARD)
  // Stop the page's clock, because a pause in typing on a slow machine would start a new undo step
  await page.clock.setFixedTime(Date.now() + 5000)
  const start = await read()
  await mouse.dblclick(440, 320)
  await keyboard.press('End')
  await keyboard.type(' now 👍🏽!')
  const typed = await read()
  expect(typed).toMatchObject({ text: 'Buy now 👍🏽!', around: [20, 20, 52, 52] })
  expect(typed.width).toBeGreaterThan(start.width + 30)
  await keyboard.press('Backspace')
  await keyboard.press('Backspace')
  expect((await read()).text).toBe('Buy now ')

  const inputMethod = await page.context().newCDPSession(page)
  const before = await read()
  await inputMethod.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  const composing = await read()
  expect(composing.bytes).toBe(before.bytes)
  expect(composing.width).toBeGreaterThan(before.width)
  await inputMethod.send('Input.insertText', { text: '日本' })
  expect((await read()).text).toBe('Buy now 日本')

  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.actorBegin(3, { label: 'Agent', undoTo: 0 })
    engine.setProps(['7:4'], { textData: { characters: 'Please buy now 日本' } })
    engine.actorEnd(false)
  })
  await keyboard.type('! ')
  for (const key of ['Control+a', 'Control+c', 'End', 'Control+v']) await keyboard.press(key)
  await keyboard.type('ab')
  await page.clock.setFixedTime(Date.now() + 60_000)
  await keyboard.type('c')

  const steps: string[] = []
  for (let now = await read(); now.bytes !== start.bytes && steps.length < 12; now = await read()) {
    steps.push(`${now.undo}: ${now.text}`)
    expect(now.around).toEqual([20, 20, 52, 52])
    await keyboard.press('Control+z')
  }
  expect(steps).toEqual([
    'Type: Please buy now 日本! Please buy now 日本! abc',
    'Type: Please buy now 日本! Please buy now 日本! ab',
    'Paste: Please buy now 日本! Please buy now 日本! ',
    'Type: Please buy now 日本! ',
    'Agent: Please buy now 日本',
    'Type: Buy now 日本',
    'Delete text: Buy now ',
    'Type: Buy now 👍🏽!',
  ])
})
