import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { createDefaultEffect } from '../src/shared/look/effects.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
let hands: ReturnType<typeof createPanelControls>
beforeEach(async () => {
  page = await openSampleInEditor(web, 'empty')
  hands = createPanelControls(page, page)
})

const A = '9:1'
const B = '9:2'

test('values of stars, ellipses and corners stay within their limits', async () => {
  const { type, node, button } = hands
  await hands.make(
    [
      createLayerRecord(A, 'a', 500, 200, { type: 'STAR' }),
      createLayerRecord(B, 'b', 700, 200, { type: 'ELLIPSE' }),
    ],
    [A],
  )
  await type('Count', '61')
  await type('Ratio', '0')
  expect(await node(A)).toMatchObject({ count: 60, starInnerScale: expect.closeTo(0.001) })
  await hands.select([B])
  await type('Sweep', '50')
  await type('Ratio', '40')
  await type('Start', '90')
  expect((await node(B)).arcData).toEqual({
    startingAngle: expect.closeTo(Math.PI / 2),
    endingAngle: expect.closeTo(1.5 * Math.PI),
    innerRadius: expect.closeTo(0.4),
  })

  await hands.make([createLayerRecord('9:3', 'c', 500, 400, { cornerRadius: 10 })], ['9:3'])
  const smoothing = async () => (await node('9:3')).cornerSmoothing ?? 0
  await button('Individual corners').click()
  await hands.scrub('Top left corner radius', -60)
  await page.mouse.up()
  expect((await node('9:3')).rectangleTopLeftCornerRadius).toBe(0)
  expect((await node('9:3')).invertedCornerMask ?? 0).toBe(0)
  await button('Corner smoothing').click()
  const slider = page.getByRole('slider', { name: 'Corner smoothing' })
  const box = (await slider.boundingBox())!
  await page.mouse.move(box.x + 10, box.y + box.height / 2)
  await page.mouse.down()
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2, { steps: 5 })
  await page.mouse.up()
  expect(await smoothing()).toBeCloseTo(0.5, 1)
  expect(await hands.undo()).toBe('Corner smoothing')
  expect(await smoothing()).toBe(0)
  await page.getByRole('button', { name: 'iOS corner smoothing (60%)' }).click()
  await slider.focus()
  await page.keyboard.press('Shift+ArrowRight')
  expect(await smoothing()).toBeCloseTo(0.7)
})

test('mask types and blend modes are previewed in their menus, and choosing one is one undo step', async () => {
  const { panel, node, button } = hands
  await hands.make(
    [createLayerRecord(A, 'a', 500, 200, { mask: true }), createLayerRecord(B, 'b', 500, 200)],
    [A],
  )
  const undoLabel = () => page.evaluate(() => window.__quorixEditor!.store.undo.undoLabel)
  const before = await undoLabel()
  const select = panel.getByRole('combobox', { name: 'Mask' })
  await select.click()
  await page.getByRole('option', { name: 'Luminance' }).hover()
  await expect.poll(async () => (await node(A)).maskType).toBe('LUMINANCE')
  await page.keyboard.press('Escape')
  await expect.poll(async () => (await node(A)).maskType ?? 'ALPHA').toBe('ALPHA')
  expect(await undoLabel()).toBe(before)
  await select.click()
  await page.getByRole('option', { name: 'Vector' }).click()
  expect((await node(A)).maskType).toBe('OUTLINE')
  expect(await undoLabel()).toBe('Mask type')

  await hands.select([B])
  await button('Blend mode').click()
  await page.getByRole('menuitemcheckbox', { name: 'Multiply' }).hover()
  await expect.poll(async () => (await node(B)).blendMode).toBe('MULTIPLY')
  await page.getByRole('menuitemcheckbox', { name: 'Screen' }).click()
  expect((await node(B)).blendMode).toBe('SCREEN')
  expect(await hands.undo()).toBe('Blend mode')
  expect((await node(B)).blendMode ?? 'PASS_THROUGH').toBe('PASS_THROUGH')

  // choosing an effect for layers with different effects replaces them, and the preview shows it on all layers
  const shadow = (radius: number) => ({ effects: [{ ...createDefaultEffect('DROP_SHADOW'), radius }] })
  const pair = ['9:3', '9:4']
  await hands.make(
    [createLayerRecord('9:3', 'c', 500, 400, shadow(2)), createLayerRecord('9:4', 'd', 700, 400, shadow(8))],
    pair,
  )
  const effects = async () =>
    (await hands.values(pair, 'effects')).map((list) => list!.map(({ type }) => type))
  await button('Add effect').click()
  const blur = page.getByRole('menuitem', { name: 'Layer blur' })
  await blur.hover()
  await expect.poll(effects).toEqual([['FOREGROUND_BLUR'], ['FOREGROUND_BLUR']])
  await blur.click()
  expect(await effects()).toEqual([['FOREGROUND_BLUR'], ['FOREGROUND_BLUR']])
  await hands.undo()
  expect((await hands.values(pair, 'effects')).map((list) => list![0]!.radius)).toEqual([2, 8])
})

test('links of a button are kept next to other data, and `javascript:` URLs are refused', async () => {
  const { panel, button, node } = hands
  const other = { pluginID: 'another', key: 'k', value: 'v' }
  const own = { pluginID: 'mirelo', key: 'button', value: '{broken' }
  await hands.make(
    [createLayerRecord(A, 'a', 500, 200, { pluginData: [own, other] }), createLayerRecord(B, 'b', 700, 200)],
    [A],
  )
  const add = async (text: string) => {
    await button('Add link').click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  const links = () => panel.locator('.design-link > span').allTextContents()
  await add('example.com/help')
  await add(B)
  expect(await links()).toEqual(['example.com/help', `Layer ${B}`])
  await add('javascript:alert(1)')
  await page.getByText(/^Paste a layer’s link .+ or a website’s address$/).waitFor()
  expect(await links()).toHaveLength(2)
  expect((await node(A)).pluginData).toMatchObject([other, { key: 'button' }])
  expect(await hands.undo()).toBe('Add button link')
  await expect.poll(links).toEqual(['example.com/help'])
})

test('rows and columns of a grid are resized in the panel and on the canvas', async () => {
  const { panel, button, node } = hands
  const frame = createLayerRecord(A, 'a', 500, 200, { type: 'FRAME', size: { x: 300, y: 200 } })
  await hands.make([frame, createLayerRecord(B, 'a', 0, 0, { parentIndex: { guid: A, position: 'a' } })], [A])
  await panel.getByRole('radio', { name: 'Grid', exact: true }).click()
  const [, second] = (await node(A)).gridColumns!.entries!
  await hands.make([{ guid: B, gridColumnAnchor: second!.id }], [A])
  await button(/^Open grid dimensions picker/).click()
  // dragging the number of columns down and back restores the columns with their layers
  const columns = page.locator('[data-ds="NumericInput"]', {
    has: page.getByRole('textbox', { name: 'Number of columns' }),
  })
  const { x, y } = (await columns.locator('[data-ds-scrub-handle]').boundingBox())!
  await page.mouse.move(x + 5, y + 5)
  await page.mouse.down()
  await page.mouse.move(x - 40, y + 5, { steps: 3 })
  expect((await node(A)).gridColumns!.entries).toHaveLength(1)
  await page.mouse.move(x + 5, y + 5, { steps: 3 })
  await page.mouse.up()
  expect((await node(B)).gridColumnAnchor).toBe(second!.id)
  await page.getByRole('button', { name: 'Open grid settings' }).click()
  const first = hands.field('Column 1')
  await first.fill('2fr')
  await page.keyboard.press('Tab')
  // tracks that share the available space need a frame with a fixed size
  expect((await node(A)).stackPrimarySizing).toBe('FIXED')
  expect(await first.inputValue()).toBe('2fr')
  expect(await hands.undo()).toBe('Column size')
  await button('Add column').click()
  expect((await node(A)).gridColumns!.entries).toHaveLength(3)
  await button('Remove column').first().click()
  expect((await node(A)).gridColumns!.entries).toHaveLength(2)

  await page.evaluate(
    (ref) =>
      window.__quorixEditor!.ui.set({
        gridTracks: { frame: ref, axis: 'rows', tracks: ['0', '1'] },
        gridTrackEditor: { x: 480, y: 220, width: 60, height: 24 },
      }),
    A,
  )
  const size = page.getByRole('textbox', { name: 'Row size' })
  await expect.poll(() => size.evaluate((input) => input === document.activeElement)).toBe(true)
  await page.keyboard.type('64')
  await page.keyboard.press('Enter')
  await size.waitFor({ state: 'detached' })
  const sizes = (await node(A)).gridRowSizes!.entries!.map((entry) => entry.trackSize!.maxSizing)
  expect(sizes).toEqual([0, 1].map(() => ({ type: 'FIXED', value: 64 })))
  expect(await hands.undo()).toBe('Rows size')

  await button('Back').click()
  await hands.field('X-position').waitFor()

  // more columns need fewer automatic rows, and the empty ones are removed
  const cards = ['b', 'c', 'd', 'e', 'f'].map((at, i) =>
    createLayerRecord(`9:2${i}`, at, 0, 0, {
      size: { x: 40, y: 40 },
      parentIndex: { guid: A, position: at },
    }),
  )
  await hands.make(cards, [A])
  expect((await node(A)).gridRows!.entries).toHaveLength(3)
  await button(/^Open grid dimensions picker/).click()
  await page.getByRole('textbox', { name: 'Number of columns' }).fill('3')
  await page.keyboard.press('Tab')
  await page.getByRole('radio', { name: '3 × 2', exact: true, checked: true }).waitFor()
})

test('multi-edit of variants selects the corresponding layer in each, found by name and order', async () => {
  const { button, select } = hands
  const inside = (parent: string, position: string) => ({ parentIndex: { guid: parent, position } })
  const small = { size: { x: 20, y: 20 }, name: 'Dot' }
  const variant = (guid: string, at: string, x: number) => [
    createLayerRecord(guid, at, x, 10, {
      type: 'SYMBOL',
      name: `Size=${at}`,
      size: { x: 90, y: 60 },
      ...inside(A, at),
    }),
    createLayerRecord(`${guid}1`, 'a', 5, 5, { ...small, ...inside(guid, 'a') }),
    createLayerRecord(`${guid}2`, 'b', 40, 5, { ...small, ...inside(guid, 'b') }),
  ]
  const set = { type: 'FRAME', isStateGroup: true, name: 'Badge', size: { x: 300, y: 100 } }
  await hands.make(
    [createLayerRecord(A, 'a', 400, 200, set), ...variant('9:20', 'a', 10), ...variant('9:30', 'b', 120)],
    [],
  )
  await select(['9:202'])
  expect(await hands.selection()).toEqual(['9:202'])
  await button('Multi-edit variants').click()
  await select([])
  await select(['9:202'])
  await expect.poll(hands.selection).toEqual(['9:202', '9:302'])
  await hands.type('Width', '30')
  expect((await hands.values(['9:202', '9:302', '9:201'], 'size')).map((size) => size!.x)).toEqual([
    30, 30, 20,
  ])
  await select(['9:20'])
  expect(await hands.selection()).toEqual(['9:20'])

  // the component determines the position and size of a layer in an instance, so these fields are disabled
  const copy = { type: 'INSTANCE', symbolData: { symbolID: '9:20' } }
  await hands.make([createLayerRecord('9:4', 'b', 400, 400, copy)], ['I9:4;9:201'])
  for (const label of ['X-position', 'Rotation', 'Width'])
    expect(await hands.field(label).isDisabled(), label).toBe(true)
  await hands.type('Opacity', '50')
  expect((await hands.node('I9:4;9:201')).opacity).toBe(0.5)
  // the style of a layer in an instance can be overridden, including the kind of its stroke
  await button('Add stroke').click()
  await button('Advanced stroke settings').click()
  const shaky = async () =>
    (await hands.values(['I9:4;9:201', '9:201'], 'dynamicStrokeSettings')).map((settings) => !!settings)
  await page.getByRole('radio', { name: 'Dynamic' }).click()
  expect(await shaky()).toEqual([true, false])
  await page.getByRole('radio', { name: 'Basic' }).click()
  expect(await shaky()).toEqual([false, false])
})
