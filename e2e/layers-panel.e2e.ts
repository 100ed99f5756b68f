import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page

async function openSampleDocument(doc: string) {
  page = await openSampleInEditor(web, doc)
  await page.waitForSelector('.ds-layer')
}

/**
 * Returns the names of the rows from top to bottom. They are sorted by position, since the sticky parent rows are
 * elsewhere in the DOM.
 */
const rows = () =>
  page.locator('.ds-layer [data-layer-name]').evaluateAll((names) => {
    const top = (name: Element) => name.getBoundingClientRect().top
    return names.sort((a, b) => top(a) - top(b)).map((name) => name.textContent)
  })
const row = (name: string) => page.locator('.ds-layer').filter({ hasText: new RegExp(`^${name}$`) })
const selected = () => page.locator('.ds-layer[aria-selected=true] [data-layer-name]').allTextContents()
const undo = () => page.evaluate(() => window.__quorixEditor!.store.undo.undoLabel)

async function middle(name: string, fraction = 0.5): Promise<[number, number]> {
  const box = (await row(name).boundingBox())!
  return [box.x + 120, box.y + box.height * fraction]
}
/**
 * Drags a row over other rows without releasing the mouse button. `way` lists these rows and the height at which each
 * is crossed.
 */
async function dragRowOver(name: string, ...way: [name: string, fraction: number][]) {
  await page.mouse.move(...(await middle(name)))
  await page.mouse.down()
  for (const [over, fraction] of way) await page.mouse.move(...(await middle(over, fraction)), { steps: 4 })
}

test('rows are selected singly and in ranges, and the selection is the same on the canvas', async () => {
  await openSampleDocument('sample')
  expect(await rows()).toEqual(['Locked', 'Group 1', 'Turned', 'Ring', 'Outside stroke', 'Mobile', 'Desktop'])
  await row('Group 1').click()
  await row('Ring').click({ modifiers: ['Shift'] })
  await expect.poll(selected).toEqual(['Group 1', 'Turned', 'Ring'])
  await row('Turned').click({ modifiers: ['Control'] })
  await expect.poll(selected).toEqual(['Group 1', 'Ring'])
  // a press on one of several selected rows could start a drag, so the selection changes only when the button is
  // released
  await row('Ring').click()
  await expect.poll(selected).toEqual(['Ring'])

  // selecting a layer on the canvas expands its parents in the list
  await page.mouse.click(900, 360)
  await expect.poll(selected).toEqual(['Button'])
  expect(await rows()).toContain('Handle')
})

test('a layer that is dragged into a collapsed frame on the canvas stays visible in the list', async () => {
  await openSampleDocument('sample')
  const onCanvas = (name: string) =>
    page.evaluate((wanted) => {
      const { engine, store, canvas } = window.__quorixEditor!
      const found = engine.readNodes([store.page], { subtree: true }).find((node) => node.name === wanted)!
      const box = engine.pageBox([found.guid])!
      const { left, top } = canvas!.getBoundingClientRect()
      const { x, y, zoom } = store.camera
      return [left + x + (box.x + 10) * zoom, top + y + (box.y + box.height / 2) * zoom] as const
    }, name)
  await row('Turned').click()
  await page.mouse.move(...(await onCanvas('Outside stroke')))
  await page.mouse.down()
  await page.mouse.move(...(await onCanvas('Mobile')), { steps: 6 })
  await page.mouse.up()
  await expect.poll(selected).toEqual(['Outside stroke'])
  expect(await rows()).toContain('Handle')
})

test('after a click on a row, Enter selects the layer’s children, Space pans, and a name can be edited', async () => {
  await openSampleDocument('sample')
  await row('Mobile').click()
  await page.keyboard.press('Enter')
  await expect.poll(selected).toContain('Handle')

  await row('Ring').click()
  const left = () => page.evaluate(() => window.__quorixEditor!.store.camera.x)
  const before = await left()
  await page.keyboard.down('Space')
  await page.mouse.move(600, 500)
  await page.mouse.down()
  await page.mouse.move(650, 500, { steps: 3 })
  await page.mouse.up()
  await page.keyboard.up('Space')
  expect(await left()).toBeCloseTo(before + 50)

  await page.keyboard.press('Shift+\\')
  await page.keyboard.press('Control+r')
  await expect.poll(() => page.locator('.ds-layer input').inputValue()).toBe('Ring')
})

test('rows are dragged between others and into collapsed frames, but not into forbidden places', async () => {
  await openSampleDocument('sample')
  await dragRowOver('Ring', ['Locked', 0.1])
  await expect(row('Locked').getAttribute('data-drop')).resolves.toBe('before')
  await page.mouse.up()
  await expect
    .poll(rows)
    .toEqual(['Ring', 'Locked', 'Group 1', 'Turned', 'Outside stroke', 'Mobile', 'Desktop'])

  await dragRowOver('Ring', ['Turned', 0.5], ['Mobile', 0.5])
  await expect.poll(rows).toContain('Handle')
  await page.mouse.move(...(await middle('Handle', 0.9)), { steps: 3 })
  await page.mouse.up()
  await expect
    .poll(async () => (await rows()).slice(3, 8))
    .toEqual(['Outside stroke', 'Mobile', 'Handle', 'Ring', 'Label'])

  // dropping a row below the last one moves the layer to the back of the page
  await dragRowOver('Locked', ['Turned', 0.5])
  const list = (await page.locator('.layers').boundingBox())!
  await page.mouse.move(list.x + 100, list.y + list.height - 40)
  await page.mouse.up()
  await expect.poll(async () => (await rows()).at(-1)).toBe('Locked')

  const before = await rows()
  await dragRowOver('Mobile', ['Handle', 0.5])
  expect(await page.locator('[data-drop]').count()).toBe(0)
  await page.mouse.up()
  await dragRowOver('Group 1', ['Desktop', 0.9])
  await page.keyboard.press('Escape')
  await page.mouse.up()
  expect(await rows()).toEqual(before)
})

test('dragging over visibility buttons hides every crossed layer in one undo step', async () => {
  await openSampleDocument('sample')
  const hidden = () => page.locator('.ds-layer[data-hidden=""]').count()
  await row('Group 1').hover()
  const eye = (await row('Group 1').locator('[data-cell=visible]').boundingBox())!
  await page.mouse.move(eye.x + 12, eye.y + 12)
  await page.mouse.down()
  // the pointer jumps over several rows and back
  for (const name of ['Ring', 'Mobile', 'Ring']) {
    const [, y] = await middle(name)
    await page.mouse.move(eye.x + 12, y)
  }
  await page.mouse.up()
  await expect.poll(hidden).toBe(5)
  expect(await undo()).toBe('Hide')
  expect(await selected()).toEqual([])
  await page.keyboard.press('Control+z')
  await expect.poll(hidden).toBe(0)

  // if the browser never reports the release, the step must still end, so that the engine is idle
  await page.mouse.move(eye.x + 12, eye.y + 12)
  await page.mouse.down()
  await page.evaluate(() => window.dispatchEvent(new Event('blur')))
  expect(await page.evaluate(() => window.__quorixEditor!.engine.idle())).toBe(true)
  await page.mouse.up()
})

test('names are edited in the list, and Tab continues with the next row', async () => {
  await openSampleDocument('sample')
  const field = page.locator('.ds-layer input')
  await row('Group 1').locator('[data-layer-name]').dblclick()
  await field.fill('First')
  await page.keyboard.press('Tab')
  await field.fill('Second')
  await page.keyboard.press('Shift+Tab')
  await expect.poll(() => field.inputValue()).toBe('First')
  await page.keyboard.press('Escape')
  await expect
    .poll(rows)
    .toEqual(['Locked', 'First', 'Second', 'Ring', 'Outside stroke', 'Mobile', 'Desktop'])
  expect(await undo()).toBe('Rename')
  // after renaming, shortcuts work on the canvas again
  await page.keyboard.press('r')
  expect(await page.evaluate(() => window.__quorixEditor!.store.tool)).toBe('RECTANGLE')
})

test('pages are added, renamed, turned into dividers, sorted and switched', async () => {
  await openSampleDocument('sample')
  const pages = () =>
    page.locator('[data-ds=PageRow]').evaluateAll((all) => all.map((each) => each.textContent))
  const add = () => page.getByRole('button', { name: 'Add new page' }).click()
  await add()
  await page.keyboard.type('Ideas')
  await page.keyboard.press('Enter')
  await add()
  await page.keyboard.type('--- Later')
  await page.keyboard.press('Enter')
  await expect.poll(pages).toEqual(['Page 1', 'Ideas', 'Later'])
  await expect.poll(() => page.locator('[data-divider=titled]').count()).toBe(1)

  const line = page.locator('[data-ds=PageRow]').nth(2)
  await line.dragTo(page.locator('[data-ds=PageRow]').nth(1), { targetPosition: { x: 40, y: 2 } })
  await expect.poll(pages).toEqual(['Page 1', 'Later', 'Ideas'])
  await page.locator('[data-ds=PageRow]').first().click()
  await expect.poll(rows).toContain('Desktop')
})

test('the icon of a shape’s row shows its current proportions', async () => {
  await openSampleDocument('sample')
  await page.keyboard.press('r')
  await page.mouse.move(400, 100)
  await page.mouse.down()
  await page.mouse.move(440, 101)
  const glyph = page.locator('.ds-layer[aria-selected=true] [data-layer-shape] rect')
  const height = async () => Number(await glyph.getAttribute('height'))
  await expect.poll(height).toBeLessThan(2)
  await page.mouse.move(440, 140)
  await page.mouse.up()
  await expect.poll(height).toBeCloseTo(9, 0)
  const field = page.getByRole('textbox', { name: 'Width', exact: true })
  await field.fill('1000')
  await field.press('Enter')
  await expect.poll(height).toBeLessThan(2)
})

test('the list expands to show a layer that is dropped into a slot', async () => {
  await openSampleDocument('sample')
  const inside = (guid: string, parent: string, name: string) =>
    createLayerRecord(guid, '!', 0, 0, { type: 'FRAME', name, parentIndex: { guid: parent, position: '!' } })
  const { make, select, selection } = createPanelControls(page, page)
  const card = createLayerRecord('9:1', '~', 0, 2000, { type: 'SYMBOL', name: 'Card' })
  await make([card, inside('9:2', '9:1', 'Middle'), inside('9:3', '9:2', 'Body')], [])
  await page.evaluate(() => {
    const ed = window.__quorixEditor!
    ed.engine.runCommand('CONVERT_TO_SLOT', { refs: ['9:3'] })
    ed.engine.runCommand('INSERT_INSTANCE', { main: '9:1', x: 200, y: 2000 })
    ed.setProps(ed.selection, { name: 'Offer' }, 'Rename')
  })
  const toggleAll = async () => {
    await row('Offer').hover()
    await row('Offer')
      .locator('button[aria-expanded]')
      .click({ modifiers: ['Alt'] })
  }
  const top = async () => (await rows()).slice(0, 4)
  await toggleAll()
  await dragRowOver('Ring', ['Turned', 0.5], ['Body', 0.5])
  await page.mouse.up()
  await expect.poll(top).toEqual(['Offer', 'Middle', 'Body', 'Ring'])

  // a layer in a slot also appears in the list when it is selected elsewhere
  const ring = await selection()
  await select([])
  await toggleAll()
  await expect.poll(rows).not.toContain('Ring')
  await select(ring)
  await expect.poll(top).toEqual(['Offer', 'Middle', 'Body', 'Ring'])
})

test('input that arrives before the design panel is updated still changes the selected layer', async () => {
  await openSampleDocument('sample')
  const hands = createPanelControls(page, page)
  await hands.make([createLayerRecord('9:1', '~1', 0, 0), createLayerRecord('9:2', '~2', 300, 0)], ['9:1'])
  await expect.poll(() => hands.field('Width').inputValue()).toBe('100')
  await hands.field('Width').evaluate(async (field: HTMLInputElement) => {
    window.__quorixEditor!.engine.setSelection(['9:2'])
    await Promise.resolve()
    field.focus()
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', code: 'ArrowUp', bubbles: true }))
    field.dispatchEvent(new KeyboardEvent('keyup', { key: 'ArrowUp', code: 'ArrowUp', bubbles: true }))
  })
  expect(await hands.values(['9:1', '9:2'], 'size')).toMatchObject([{ x: 100 }, { x: 101 }])
})
