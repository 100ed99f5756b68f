import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import type { Engine } from '../engine/index.ts'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import { webBuild } from './web.ts'

declare global {
  interface Window {
    __quorixEngine?: Engine
  }
}

const build = webBuild()
let page: Page
beforeAll(async () => {
  page = await build.open('playground', { permissions: ['clipboard-read', 'clipboard-write'] })
  await page.waitForFunction('window.__quorixEngine')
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
const LIST = [
  node('7:1', '0:1', {
    type: 'FRAME',
    transform: { m00: 1, m01: 0, m02: 300, m10: 0, m11: 1, m12: 300 },
    stackMode: 'VERTICAL',
    stackPrimarySizing: HUG,
    stackCounterSizing: HUG,
  }),
  node('7:2', '7:1', {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackHorizontalPadding: 10,
    stackVerticalPadding: 10,
    stackPrimarySizing: HUG,
    stackCounterSizing: HUG,
  }),
  node('7:3', '7:2', {
    type: 'TEXT',
    fontSize: 16,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters: 'Buy' },
  }),
]

const read = () =>
  page.evaluate(() => {
    const engine = window.__quorixEngine as Engine
    return {
      text: engine.readNode('7:3')?.textData?.characters ?? '',
      list: engine.readNode('7:1')?.size?.x ?? 0,
      bytes: [...engine.encodeDocumentKiwi()].join(),
    }
  })

it('typing into a button widens it and its list, and undo takes it back letter burst by letter burst', async () => {
  await page.evaluate((nodeChanges) => {
    const engine = window.__quorixEngine as Engine
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges }, 'user')
    const box = engine.pageBox(['7:1'])
    if (box) engine.centerOn(box.x + 20, box.y + 20, 1)
    engine.setSelection(['7:3'])
  }, LIST)
  const start = await read()
  await page.locator('canvas').focus()
  await page.keyboard.press('Enter')
  await page.keyboard.press('End')
  await page.keyboard.type(' now 👍🏽!', { delay: 5 })
  const typed = await read()
  expect(typed.text).toBe('Buy now 👍🏽!')
  expect(typed.list).toBeGreaterThan(start.list + 30)
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Backspace')
  expect((await read()).text).toBe('Buy now ')

  const keyboard = await page.context().newCDPSession(page)
  const before = (await read()).bytes
  await keyboard.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  expect((await read()).bytes).toBe(before)
  await keyboard.send('Input.insertText', { text: '日本' })
  expect((await read()).text).toBe('Buy now 日本')

  await page.evaluate(() => {
    const engine = window.__quorixEngine as Engine
    engine.actorBegin(3, { label: 'Agent', undoTo: 3 })
    engine.setProps(['7:3'], { textData: { characters: 'Please buy now 日本' } })
    engine.actorEnd(false)
  })
  await page.keyboard.type('!')
  expect((await read()).text).toBe('Please buy now 日本!')
  // What both changed can only be taken back from the newest on
  await page.keyboard.press('Control+z')
  await page.evaluate(() => (window.__quorixEngine as Engine).actorUndo(3, false))
  expect((await read()).text).toBe('Buy now 日本')

  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  await page.keyboard.press('End')
  await page.keyboard.press('Control+v')
  await page.keyboard.press('Escape')
  const steps: string[] = []
  for (let i = 0; i < 20 && (await read()).bytes !== start.bytes; i++)
    steps.push(
      await page.evaluate(() => {
        const engine = window.__quorixEngine as Engine
        const { undoLabel } = engine.undoState()
        engine.undo()
        return undoLabel
      }),
    )
  expect((await read()).text).toBe('Buy')
  expect((await read()).list).toBe(start.list)
  expect(steps).toContain('Type')
  expect(steps.length).toBeLessThan(12)
})
