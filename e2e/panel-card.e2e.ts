import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'

let app: Application
afterEach(() => app?.stop())

const FRAME = '9:1'
const CHILD = '9:2'
const OTHER = '9:3'
/** The label of the width field, which is different while auto layout determines the width. */
const WIDTH = /^(Width|Horizontal resizing)$/

test('a card is built with the design panel, which always shows the engine’s values', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Card')
  const { page } = editor
  await page.waitForSelector('.design-panel')
  const hands = createPanelControls(page, app.window)
  const { panel, field, node, type, select } = hands
  const inFrame = (position: string) => ({ parentIndex: { guid: FRAME, position } })
  await hands.make(
    [
      createLayerRecord(FRAME, 'a', 400, 150, { type: 'FRAME', size: { x: 300, y: 200 }, name: 'Card' }),
      createLayerRecord(CHILD, 'a', 20, 20, inFrame('a')),
      createLayerRecord(OTHER, 'a', 150, 30, inFrame('b')),
    ],
    [FRAME],
  )
  /** Checks that the panel shows the position and size that layout computed. */
  const agree = async (ref: string) => {
    await select([ref])
    const { transform, size } = await node(ref)
    const shown = async (label: RegExp) =>
      Number.parseFloat(await panel.getByRole('textbox', { name: label }).first().inputValue())
    for (const [label, value] of [
      [/^X-position$/, transform!.m02],
      [/^Y-position$/, transform!.m12],
      [WIDTH, size!.x],
      [/^(Height|Vertical resizing)$/, size!.y],
    ] as const)
      await expect.poll(() => shown(label), { message: `${label} of ${ref}` }).toBeCloseTo(value, 1)
  }
  const all = async () => {
    for (const ref of [CHILD, OTHER, FRAME]) await agree(ref)
  }
  const sizing = async (axis: 'Horizontal' | 'Vertical', choice: RegExp) => {
    await hands.button(`${axis} resizing`).click()
    await page.getByRole('menuitemcheckbox', { name: choice }).click()
  }

  // auto layout in a row with padding
  await panel.getByRole('radio', { name: 'Horizontal' }).click()
  expect(await node(FRAME)).toMatchObject({ stackMode: 'HORIZONTAL' })
  await type('Horizontal padding', '16')
  await type('Vertical padding', '16')
  await type('Gap between items', '8')
  await all()
  expect((await node(OTHER)).transform!.m02).toBe(16 + 100 + 8)

  // set both sides of a padding in one field, then each separately
  await type('Horizontal padding', '19, 22')
  expect(await node(FRAME)).toMatchObject({ stackHorizontalPadding: 19, stackPaddingRight: 22 })
  expect(await field('Horizontal padding').inputValue()).toBe('19, 22')
  await field('Horizontal padding').click()
  await app.window.keyboard.press('ArrowUp')
  expect(await hands.undo()).toBe('Padding')
  expect(await hands.undo()).toBe('Padding')
  await hands.button('Individual padding').click()
  await type('Left padding', '24')
  expect(await node(FRAME)).toMatchObject({ stackHorizontalPadding: 24, stackPaddingRight: 16 })
  await hands.undo()

  // If a child is set to fill a parent that hugs its content, the parent gets a fixed width. One undo step reverts both
  await sizing('Horizontal', /^Hug contents/)
  const hugged = (await node(FRAME)).size!.x
  expect(hugged).toBe(16 + 100 + 8 + 100 + 16)
  await select([CHILD])
  await sizing('Horizontal', /^Fill container/)
  expect(await node(FRAME)).toMatchObject({ stackPrimarySizing: 'FIXED' })
  expect(await node(CHILD)).toMatchObject({ stackChildPrimaryGrow: 1 })
  expect(await hands.undo()).toBe('Fill container')
  expect((await node(FRAME)).stackPrimarySizing).not.toBe('FIXED')
  await sizing('Horizontal', /^Fill container/)
  await select([FRAME])
  await type(WIDTH, '320')
  expect((await node(CHILD)).size!.x).toBe(320 - 16 - 8 - 100 - 16)
  await all()

  // minimum and maximum sizes
  await select([CHILD])
  await hands.button('Horizontal resizing').click()
  await page.getByRole('menuitem', { name: 'Min and max width' }).click()
  await type('Max width', '120')
  expect((await node(CHILD)).size!.x).toBe(120)
  await all()
  await select([CHILD])
  await type('Max width', '400')
  await type('Min width', '200')
  expect((await node(CHILD)).size!.x).toBe(200)
  await all()
  await select([CHILD])
  await hands.button('Remove min and max width').click()
  expect((await node(CHILD)).size!.x).toBe(180)

  // distribute the children with an automatic gap, then pack them again with the previous alignment
  await select([FRAME])
  await panel.getByRole('radio', { name: 'Align center' }).click()
  await type('Gap between items', 'auto')
  expect((await node(FRAME)).stackPrimaryAlignItems).toBe('SPACE_BETWEEN')
  await panel
    .getByRole('radio', { name: /^Align .*spaced/ })
    .first()
    .dblclick()
  expect((await node(FRAME)).stackPrimaryAlignItems).toBe('CENTER')

  // change to a grid of 3 × 2, then cancel another change with Escape
  await panel.getByRole('radio', { name: 'Grid', exact: true }).click()
  const grid = () => panel.getByRole('button', { name: /^Open grid dimensions picker/ })
  await grid().click()
  await page.getByRole('radio', { name: '3 × 2', exact: true }).click()
  expect((await node(FRAME)).gridColumns!.entries).toHaveLength(3)
  expect(await node(FRAME)).toMatchObject({ gridAutoTracks: 'NONE' })
  expect(await grid().innerText()).toContain('3 × 2')
  await all()
  const before = await node(FRAME)
  await grid().click()
  await page.getByRole('textbox', { name: 'Number of columns' }).fill('5')
  await app.window.keyboard.press('Tab')
  expect((await node(FRAME)).gridColumns!.entries).toHaveLength(5)
  await app.window.keyboard.press('Escape')
  await expect.poll(async () => (await node(FRAME)).gridColumns).toEqual(before.gridColumns)

  await select([CHILD])
  await type('Column span', '2')
  expect((await node(CHILD)).gridColumnSpan).toBe(2)
  await all()

  // If the selected children have different spans, the arrow keys change each span by one. A child has the typed
  // height, or fills its row
  await select([CHILD, OTHER])
  await field('Column span').press('ArrowDown')
  expect((await node(CHILD)).gridColumnSpan).toBe(1)
  await select([CHILD])
  await type(/^(Height|Vertical resizing)$/, '20')
  expect((await node(CHILD)).size!.y).toBe(20)
  await sizing('Vertical', /^Fill container/)
  expect((await node(CHILD)).size!.y).toBeGreaterThanOrEqual(50)
  await all()
  await editor.waitUntilSaved()
})
