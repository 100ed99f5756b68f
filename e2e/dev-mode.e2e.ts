import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { NodeChange } from '../src/shared/schema/index.ts'
import { type Application, pressKeysThatClose, startApplication, waitUntil } from './application.ts'
import { createDevModeDesign, DESIGN } from './dev-design.ts'
import { type EditorControls, openEditor, simulateColleagueChange } from './editor.ts'

// All tests share one start of the application, and each continues where the previous one ended.

let app: Application
let ed: EditorControls

beforeAll(async () => {
  app = await startApplication({ env: { MIRELO_HEADLESS: '1440x900' } })
  ed = await openEditor(app, 'Shop')
  const page = await ed.page.evaluate(() => window.__quorixEditor!.store.page)
  await ed.page.evaluate(
    ([design, button, label]) => {
      const { engine } = window.__quorixEditor!
      engine.applyChanges(design, 'user')
      engine.command('ADD_COMPONENT_PROPERTY', {
        ref: button,
        type: 'TEXT',
        name: 'Label',
        defaultValue: 'Book now',
        bind: [label],
      })
      engine.command('ZOOM_TO_FIT')
    },
    [createDevModeDesign(page), DESIGN.button, DESIGN.label] as const,
  )
  await ed.click(500, 700)
  await app.window.keyboard.press('Shift+D')
  await ed.page.getByRole('region', { name: 'Inspect panel' }).waitFor()
})
afterAll(() => app?.stop())

const button = (name: string | RegExp) => ed.page.getByRole('button', { name })
const press = (name: string | RegExp) => button(name).first().click()
const pressKeys = (...names: string[]) =>
  names.reduce((before, name) => before.then(() => app.window.keyboard.press(name)), Promise.resolve())
const row = (name: string) => ed.page.getByRole('treeitem').filter({ hasText: name })

/** Returns a point of a layer in coordinates of the canvas. `x` and `y` are fractions of the layer's size. */
const pointInLayer = (layer: string, x = 0.5, y = 0.5): Promise<[number, number]> =>
  ed.page.evaluate(
    ([ref, across, down]) => {
      const { engine, store } = window.__quorixEditor!
      const { zoom, ...camera } = store.camera
      const box = engine.pageBox([ref])!
      return [
        (box.x + box.width * across) * zoom + camera.x,
        (box.y + box.height * down) * zoom + camera.y,
      ] as [number, number]
    },
    [layer, x, y] as const,
  )
const read = (layer: string) => ed.page.evaluate((ref) => window.__quorixEditor!.engine.readNode(ref), layer)

test('a card is selected in the layer tree and its code copied; the panel shows a colleague’s changes', async () => {
  await row('Checkout').locator('.ds-layer-disclosure').first().click()
  await row('Card').click()
  await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await button('Copy Layout').click({ modifiers: ['Shift'] })
  const css = await ed.page.evaluate(() => navigator.clipboard.readText())
  const card = await ed.page.evaluate((rules) => {
    const made = document.createElement('div')
    made.style.cssText = rules
    document.body.append(made)
    const { width, height, paddingLeft, display, gap, borderTopLeftRadius } = getComputedStyle(made)
    made.remove()
    return { width, height, paddingLeft, display, gap, borderTopLeftRadius }
  }, css)
  expect(card).toEqual({
    width: '327px',
    height: '200px',
    paddingLeft: '20px',
    display: 'flex',
    gap: '12px',
    borderTopLeftRadius: '16px',
  })

  const change: NodeChange = { guid: { sessionID: 7, localID: 2 }, stackHorizontalPadding: 28 }
  simulateColleagueChange(app, ed.fileKey, change)
  await button('Padding: 28px').waitFor()
})

test('the distances to the layer under the pointer are shown', async () => {
  await ed.moveTo(...(await pointInLayer(DESIGN.screen, 0.5, 0.9)))
  const labels = () => ed.page.locator('.dev-measurements text').allTextContents()
  await waitUntil('four distances', async () => (await labels()).length === 4)
  expect((await labels()).sort()).toEqual(['24', '24', '240', '40'])
})

test('changes to a design that is ready for development are listed and can be compared', async () => {
  await row('Checkout').click()
  await press('Mark as ready for dev')
  await ed.page.getByRole('menuitemcheckbox', { name: 'Ready for dev' }).click()
  const versions = () =>
    ed.page.evaluate(async () =>
      (await window.__quorixEditor!.source.listVersions!()).map(({ title }) => title),
    )
  await waitUntil('the version to compare with', async () =>
    (await versions()).includes('“Checkout” marked Ready for dev'),
  )
  // a status stores the second in which it was set, so only a change in a later second counts as a change to the design
  await new Promise((done) => setTimeout(done, 1100))
  await pressKeys('Shift+D')
  await ed.page.evaluate(({ title, card, price }) => {
    const editor = window.__quorixEditor!
    editor.setProps([title], { textData: { characters: 'Plan a trip to the sea' } }, 'Edit text')
    const color = { r: 1, g: 0.95, b: 0.8, a: 1 }
    editor.setProps([card], { fillPaints: [{ type: 'SOLID', color }] }, 'Fill')
    editor.engine.setSelection([price])
    editor.engine.command('DELETE')
  }, DESIGN)
  await pressKeys('Shift+D')
  await row('Checkout').click()
  await ed.page.locator('.dev-head .dev-status em', { hasText: 'Changed' }).waitFor()
  await press('More options')
  await ed.page.getByRole('menuitem', { name: 'Compare changes' }).click()
  const changed = ed.page.getByRole('listbox', { name: 'Changed layers' }).getByRole('option')
  await changed.first().waitFor()
  expect(await changed.allInnerTexts()).toEqual([
    expect.stringMatching(/^Card\s+Edited$/),
    expect.stringMatching(/^Plan a trip to the north\s+Edited$/),
    expect.stringMatching(/^From 240 a night\s+Deleted$/),
  ])
  const comparison = ed.page.getByRole('dialog', { name: 'Compare changes' })
  expect(await comparison.locator('tr').innerText()).toMatch(/Fill\s+#ffffff\s+#fff2cc/)
  await waitUntil('both pictures', async () => (await comparison.locator('img').count()) === 2)
  expect(await comparison.locator('[data-sign="+"]').allInnerTexts()).toEqual(['+ background: #fff2cc;\n'])

  await comparison.getByRole('textbox', { name: 'Reason' }).fill('Seaside offer')
  await press('Done with changes')
  const tag = ed.page.locator('.dev-head .dev-status')
  await waitUntil('a design without changes', async () => (await tag.innerText()) === 'Ready for dev')
  expect((await read(DESIGN.screen))?.sectionStatusInfo?.description).toBe('Seaside offer')
  await pressKeys('Control+z')
  await waitUntil('its changes again', async () => (await tag.innerText()).includes('Changed'))
  // in Dev Mode, Undo doesn't affect earlier steps that were made in design mode
  await pressKeys('Control+z', 'Control+z')
  expect((await read(DESIGN.card))?.fillPaints?.[0]?.color?.b).toBeCloseTo(0.8)
})

test('notes and measurements are added, changed and undone', async () => {
  await pressKeys('y')
  await ed.click(...(await pointInLayer(DESIGN.card, 0.5, 0.8)))
  await app.window.keyboard.type('# Card\nKeeps its shadow')
  await press('Pin a property')
  await ed.page.getByRole('menuitemcheckbox', { name: 'Corner radius' }).click()
  await press('Done')
  const notes = async () => (await read(DESIGN.card))?.annotations ?? []
  await waitUntil('the note', async () => (await notes()).length === 1)
  expect((await notes())[0]).toMatchObject({
    label: 'Card\nKeeps its shadow',
    properties: [{ type: 'CORNER_RADIUS' }],
  })

  await pressKeys('Shift+M')
  await ed.drag(await pointInLayer(DESIGN.card, 0.3, 0), await pointInLayer(DESIGN.screen, 0.3, 0))
  const measured = () => ed.page.evaluate(() => window.__quorixEditor!.engine.devInfo().measurements)
  await waitUntil('the distance', async () => (await measured()).length === 1)
  expect(await measured()).toEqual([expect.objectContaining({ value: 40, text: '' })])
  const [x, top] = await pointInLayer(DESIGN.screen, 0.3, 0)
  const [, bottom] = await pointInLayer(DESIGN.card, 0.3, 0)
  await ed.click(x, (top + bottom) / 2)
  await ed.page.getByRole('textbox', { name: 'Measurement text' }).fill('safe area')
  await pressKeys('Enter')
  await waitUntil('its words', async () => JSON.stringify(await measured()).includes('safe area'))
  await pressKeys('Delete')
  expect(await measured()).toEqual([])
  await pressKeys('Control+z', 'Control+z', 'Control+z', 'Control+z')
  expect([await measured(), await notes()]).toEqual([[], []])
})

test('a component is connected to code and tried out, without changing the file', async () => {
  await row('Button').click()
  await press('Connect components')
  // Enter in the search field doesn't submit the form
  await ed.page.getByRole('searchbox', { name: 'Search components' }).fill('but')
  await pressKeys('Enter')
  await press('Save')
  await pressKeys('Escape')
  await ed.page.locator('.dev-snippet', { hasText: '<Button label="Book now" />' }).waitFor()
  await press('Edit connections')
  await ed.page.locator('.dev-connection', { hasText: 'React' }).waitFor()
  // no empty form may open, because saving it would overwrite the connection that was just created
  const inCode = ed.page.getByRole('textbox', { name: 'Component name in code' })
  expect(await inCode.count()).toBe(0)
  // A colleague changes other fields of the same connection. Saving the instructions here must keep those changes
  await ed.page.evaluate(async () => {
    const { devMode, fileKey } = window.__quorixEditor!.source
    const { nodeId, label } = (await devMode!.mappings(fileKey!))[0]!
    await devMode!.setMapping({ nodeId, label, component: 'Knob', source: './knob', instructions: '' })
  })
  await press('Add a connection')
  await expect.poll(() => inCode.inputValue()).toBe('Knob')
  await ed.page.getByRole('textbox', { name: 'Instructions for developers and agents' }).fill('Once a screen')
  await press('Save')
  await ed.page.locator('.dev-connection', { hasText: 'Knob · ./knob' }).waitFor()
  await pressKeys('Escape')

  await ed.waitUntilSaved()
  const before = await ed.readDocument()
  await press('Explore component behavior')
  const words = ed.page
    .getByRole('dialog', { name: 'Component playground' })
    .getByRole('textbox', { name: 'Label' })
  await words.fill('Reserve')
  await pressKeys('Enter', 'Escape')
  expect(await ed.readDocument()).toEqual(before)
})

test('a layer’s animation is shown as timings and code, and played on the canvas', async () => {
  await pressKeys('Shift+D')
  await ed.page.evaluate((card) => {
    const { engine } = window.__quorixEditor!
    for (const [timeUs, value] of [
      [0, 0],
      [400_000, 60],
    ])
      engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
        nodes: [card],
        field: 'TRANSLATION_X',
        timeUs,
        value: { type: 'FLOAT', value },
        easing: 'LINEAR',
      })
  }, DESIGN.card)
  await pressKeys('Shift+D')
  await row('Card').click()
  await ed.page.getByRole('tab', { name: 'Motion' }).click()
  expect(await ed.page.locator('.dev-timing').innerText()).toMatch(
    /Card · Position X\s+0–400 ms · Linear\s+0 → 60/,
  )
  expect(await ed.page.locator('.dev-code').innerText()).toContain('@keyframes card-translate {')
  const before = await ed.readDocument()
  await press('Show in timeline view')
  const place = () =>
    ed.page.evaluate((card) => window.__quorixEditor!.engine.pageBox([card])!.x, DESIGN.card)
  const start = await place()
  await ed.page.getByRole('textbox', { name: 'Playhead' }).fill('200')
  await pressKeys('Enter')
  await waitUntil('the design half way', async () => Math.round((await place()) - start) === 30)
  await press('Collapse timeline')
  await waitUntil('the design at rest', async () => (await place()) === start)
  expect(await ed.readDocument()).toEqual(before)
  await ed.page.getByRole('tab', { name: 'Inspect' }).click()
})

test('assets are saved one by one and together, and only web addresses become links', async () => {
  await row('Card').click()
  const folder = join(app.userData, 'assets')
  mkdirSync(folder, { recursive: true })
  await app.setChosenFiles([join(folder, 'star.svg')], [folder])
  await press('Download Star icon')
  // the file exists before its content is written
  const icon = join(folder, 'star.svg')
  await waitUntil('the icon', () => existsSync(icon) && readFileSync(icon, 'utf8').includes('<svg'))
  await press('Add export settings')
  await press('Add export settings')
  await press('Export Card')
  // each export is written to a temporary `.part` file first
  const whole = () => readdirSync(folder).filter((name) => !name.endsWith('.part'))
  await waitUntil('all three sizes', () => whole().length === 4)
  expect(whole().sort()).toEqual(['Card.png', 'Card@2x.png', 'Card@3x.png', 'star.svg'])

  await press('Add a dev resource link')
  const link = ed.page.getByRole('textbox', { name: 'Dev resource link' })
  await link.fill('javascript:alert(1)')
  await pressKeys('Enter')
  await ed.page.getByRole('alert').filter({ hasText: 'https://' }).waitFor()
  await link.fill('https://github.com/acme/card')
  await pressKeys('Enter')
  await button('card · github.com').waitFor()

  // closing the tab saves a note that is still being typed
  await pressKeys('Escape', 'y')
  await ed.click(...(await pointInLayer(DESIGN.card, 0.5, 0.8)))
  await app.window.keyboard.type('Mind the gap')
  pressKeysThatClose(app.window, 'Control+w')
  await waitUntil('the closed tab', async () => (await app.state()).windows[0].state.tabs.length === 0)
  ed = await openEditor(app, 'Shop', ed.fileKey)
  await waitUntil(
    'the note',
    async () => (await read(DESIGN.card))?.annotations?.[0]?.label === 'Mind the gap',
  )
})
