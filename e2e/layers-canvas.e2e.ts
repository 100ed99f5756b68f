import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page

async function openSampleDocument(doc: string) {
  page = await openSampleInEditor(web, doc)
  await page.waitForSelector('.ds-layer')
}

const guides = () =>
  page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return (engine.readNode(store.page)?.guides ?? []).map(({ axis, offset }) => [axis, offset])
  })
/** Finds a layer of the sample document by its name. Returns its centre on the screen and its record. */
const layer = (name: string) =>
  page.evaluate((wanted) => {
    const { engine, store, canvas } = window.__quorixEditor!
    const node = engine.readNodes([store.page], { subtree: true }).find((each) => each.name === wanted)!
    const { x, y, zoom } = store.camera
    const box = engine.pageBox([node.guid])!
    const { left, top } = canvas!.getBoundingClientRect()
    return {
      node,
      x: left + x + (box.x + box.width / 2) * zoom,
      y: top + y + (box.y + box.height / 2) * zoom,
    }
  }, name)
const drag = async (from: [number, number], to: [number, number]) => {
  await page.mouse.move(...from)
  await page.mouse.down()
  await page.mouse.move(...to, { steps: 4 })
  await page.mouse.up()
}

test('guides are dragged out of the rulers, and removed by dragging them back or by menu', async () => {
  await openSampleDocument('sample')
  await page.mouse.click(700, 640)
  await page.keyboard.press('Shift+R')
  await page.locator('.ruler-left').waitFor()
  const zoom = await page.evaluate(() => window.__quorixEditor!.store.camera.zoom)
  await drag([290, 400], [600, 400])
  await drag([700, 10], [700, 300])
  const [across, down] = await guides()
  expect([across?.[0], down?.[0]]).toEqual(['X', 'Y'])
  await drag([600, 660], [600 + Math.round(100 * zoom), 660])
  expect((await guides()).find(([axis]) => axis === 'X')![1]).toBeCloseTo(Number(across![1]) + 100, -1)

  await page.mouse.click(700, 300, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Remove guide' }).click()
  expect(await guides()).toHaveLength(1)
  await drag([600 + Math.round(100 * zoom), 660], [290, 660])
  expect(await guides()).toEqual([])
})

test('titles, gaps and links are edited directly on the canvas', async () => {
  await openSampleDocument('types')
  const frame = await layer('Auto layout')
  const title = await page.evaluate(() => {
    const { engine, store, canvas } = window.__quorixEditor!
    const node = engine.readNodes([store.page], { subtree: true }).find(({ name }) => name === 'Auto layout')!
    const box = engine.pageBox([node.guid])!
    const { x, y, zoom } = store.camera
    const { left, top } = canvas!.getBoundingClientRect()
    return [left + x + box.x * zoom + 15, top + y + box.y * zoom - 10] as [number, number]
  })
  await page.mouse.dblclick(...title)
  const field = page.getByRole('textbox', { name: 'Rename' })
  await field.fill('Row')
  await page.keyboard.press('Enter')
  expect((await layer('Row')).node.guid).toBe(frame.node.guid)

  await page.evaluate((ref) => {
    const { ui } = window.__quorixEditor!
    ui.set({ inlineValueEdit: { ref, field: 'GAP', value: 4, x: 600, y: 300, width: 40, height: 20 } })
  }, frame.node.guid)
  await page.getByRole('textbox', { name: 'Gap', exact: true }).fill('12+4')
  await page.keyboard.press('Enter')
  expect((await layer('Row')).node.stackSpacing).toBe(16)

  await page.keyboard.press('t')
  await page.mouse.click(500, 620)
  await page.keyboard.type('Read more')
  await page.keyboard.press('Control+Shift+ArrowLeft')
  await page.keyboard.press('Control+k')
  const link = page.getByRole('textbox', { name: 'Link', exact: true })
  await link.fill('no link at all')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').waitFor()
  await link.fill('example.com/a')
  await page.keyboard.press('Enter')
  // with the caret in a linked word, the command edits that link
  await page.keyboard.press('End')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Control+k')
  expect(await link.inputValue()).toBe('https://example.com/a')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  const words = await layer('Read more')
  await page.mouse.move(words.x + 10, words.y - 3)
  await page.mouse.move(words.x + 20, words.y)
  await page.getByRole('button', { name: 'example.com/a' }).waitFor()
  await page.mouse.move(800, 500, { steps: 3 })
  await page.getByRole('button', { name: 'example.com/a' }).waitFor({ state: 'detached' })
})

const selection = () => page.evaluate(() => window.__quorixEditor!.store.selection.refs)

test('a link to a layer on another page opens that page', async () => {
  await openSampleDocument('types')
  const frame = await layer('Auto layout')
  await page.getByRole('button', { name: 'Add new page' }).click()
  await page.keyboard.press('Enter')
  await page.keyboard.press('t')
  await page.mouse.click(500, 620)
  await page.keyboard.type('Back')
  await page.keyboard.press('Escape')
  const words = await layer('Back')
  await page.keyboard.press('Control+k')
  await page.getByRole('textbox', { name: 'Link', exact: true }).fill(frame.node.guid)
  await page.keyboard.press('Enter')
  await page.mouse.move(words.x, words.y, { steps: 3 })
  await page.getByRole('button', { name: 'Auto layout', exact: true }).click()
  expect(await page.evaluate(() => window.__quorixEditor!.store.selection)).toEqual({
    pageId: frame.node.parentIndex!.guid,
    refs: [frame.node.guid],
  })

  // a linked button follows its link when it is clicked, and is selected when Control is pressed
  await page.mouse.click(500, 620)
  await page.mouse.click(500, 620, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Buttons' }).hover()
  await page.getByRole('menuitem', { name: 'Primary button' }).click()
  await expect.poll(selection).not.toEqual([])
  const [button] = await selection()
  await page.mouse.click(400, 560)
  await page.keyboard.down('Control')
  await page.mouse.click(560, 640)
  await page.keyboard.up('Control')
  expect(await selection()).toEqual([button])
  await page.getByRole('button', { name: 'Add link' }).click()
  await page.keyboard.type(frame.node.guid)
  await page.keyboard.press('Enter')
  await page.mouse.click(400, 560)
  expect(await selection()).toEqual([])
  // like any click on the canvas, following a link first saves the text that was typed into a field
  await page.evaluate(() => window.__quorixEditor!.frameQueue.whenDone())
  await page.getByRole('textbox', { name: 'Color', exact: true }).fill('FF0000')
  await page.mouse.click(560, 640)
  expect(await selection()).toEqual([frame.node.guid])
  const ground = await page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNode(store.page)?.backgroundColor
  })
  expect(ground).toMatchObject({ r: 1, g: 0, b: 0 })
})

test('a colour is picked from the canvas’s own pixels', async () => {
  await openSampleDocument('sample')
  const [button, locked] = [await layer('Button'), await layer('Turned')]
  await page.mouse.click(button.x, button.y)
  await page.keyboard.press('i')
  await page.mouse.move(locked.x - 5, locked.y)
  await page.mouse.move(locked.x, locked.y)
  await page.locator('.loupe-text').getByText(/^#/).waitFor()
  const shown = await page.locator('.loupe-text').textContent()
  await page.mouse.click(locked.x, locked.y)
  const color = (paints: { color?: unknown }[] = []) =>
    Object.values(paints[0]?.color as Record<string, number>).map((channel) => Math.round(channel * 255))
  const picked = color((await layer('Button')).node.fillPaints)
  expect(picked).toEqual(color(locked.node.fillPaints))
  expect(shown).toBe(
    `#${picked
      .slice(0, 3)
      .map((channel) => channel.toString(16).padStart(2, '0'))
      .join('')
      .toUpperCase()}`,
  )
})

test('arrow keys move layers by the chosen distance, also after a reload', async () => {
  await openSampleDocument('sample')
  await page.evaluate(() => window.__quorixEditor!.ui.set({ nudgeDialog: true }))
  await page.getByRole('textbox', { name: 'Small nudge' }).fill('4')
  await page.keyboard.press('Enter')
  await page.reload()
  await page.waitForSelector('.ds-layer')
  const before = await layer('Ring')
  await page.evaluate((ref) => {
    window.__quorixEditor!.engine.setSelection([ref])
    window.__quorixEditor!.focusCanvas()
  }, before.node.guid)
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Shift+ArrowRight')
  expect((await layer('Ring')).node.transform!.m02 - before.node.transform!.m02).toBeCloseTo(14)

  // the canvas extends below the panels, but a pointer resting on a panel must not highlight the layer under it
  const panel = (await page.locator('.left-panel').boundingBox())!
  const edge = { x: panel.x + panel.width, y: 400 }
  const outlined = await page.evaluateHandle(
    ({ ref, x, y }) => {
      const { engine } = window.__quorixEditor!
      const box = engine.pageBox([ref])!
      // scroll to the edge of the ring, since its centre is empty
      engine.setCamera({ x: x - box.x - box.width / 2, y: y - box.y - 2, zoom: 1 })
      const refs: (string | null)[] = []
      engine.on('HOVER_CHANGED', (event) => void refs.push(event.ref))
      return refs
    },
    { ref: before.node.guid, ...edge },
  )
  const last = () => outlined.evaluate((refs) => refs.at(-1))
  await page.mouse.move(edge.x + 4, edge.y)
  await expect.poll(last).toBeTruthy()
  await page.mouse.move(edge.x - 4, edge.y, { steps: 4 })
  await expect.poll(last).toBeNull()
  await page.keyboard.press('Control+Z')
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 50))))
  expect(await last()).toBeNull()
})
