import { afterEach, expect, test } from 'vitest'
import type { EngineMessage } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, switchToTab } from './editor.ts'

let app: Application
afterEach(() => app?.stop())

async function start(): Promise<EditorControls> {
  app = await startApplication()
  const hands = await openEditor(app, 'Poster')
  await hands.page.waitForFunction(() => document.querySelector('[role=toolbar]'))
  return hands
}

/** Sends a key press as the operating system does: `code` is the physical key, `key` the character that it types. */
async function pressPhysicalKey(code: string, key: string, { ctrl = false, shift = false } = {}) {
  const session = await app.window.context().newCDPSession(app.window)
  const modifiers = (ctrl ? 2 : 0) | (shift ? 8 : 0)
  const keyCode = key.length === 1 ? key.toUpperCase().charCodeAt(0) : 0
  const event = { code, key, modifiers, windowsVirtualKeyCode: keyCode }
  await session.send('Input.dispatchKeyEvent', {
    type: ctrl ? 'rawKeyDown' : 'keyDown',
    ...event,
    ...(ctrl || key.length > 1 ? {} : { text: key }),
  })
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
  await session.detach()
}

const state = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { store, selection, vector } = window.__quorixEditor!
    const layer = selection[0] ? store.readNode(selection[0]) : null
    const layers = window.__quorixEditor!.engine.readNode(store.page, { childIds: true })!.childIds!.length
    return {
      tool: store.tool,
      vector: vector.state.get().active ? vector.state.get().tool : null,
      points: vector.state.get().selectedVertices.length,
      undo: store.undo.undoLabel,
      layers,
      selected: selection.length,
      opacity: Math.round((layer?.opacity ?? 1) * 100),
      x: layer?.transform?.m02,
    }
  })

test('each key press has exactly one effect: on the canvas, a path, the opacity or a command', async () => {
  const hands = await start()
  const { keyboard } = app.window
  await hands.click(600, 500)
  // another page takes the keyboard focus, as a dialog does that closes late
  await (await app.frame('files')).evaluate(() => document.querySelector<HTMLElement>('button')!.focus())
  await expect.poll(() => hands.page.evaluate(() => document.hasFocus())).toBe(true)
  await keyboard.press('r')
  expect((await state(hands)).tool).toBe('RECTANGLE')
  await hands.drag([500, 300], [600, 400])
  const drawn = await state(hands)
  expect(drawn).toMatchObject({ tool: 'MOVE', layers: 1, selected: 1 })

  // the arrow key moves the layer, and neither scrolls nor changes the lists in the panels
  await keyboard.press('ArrowRight')
  expect(await state(hands)).toMatchObject({ x: drawn.x! + 1, layers: 1, undo: 'Move' })

  // After a click on a button in a panel, Space still pans the canvas and doesn't press the button again
  const camera = () => hands.page.evaluate(() => window.__quorixEditor!.engine.getCamera().x)
  const before = await camera()
  const row = hands.page.locator('[data-ds=LayerRow]').first()
  await row.hover()
  await row.locator('[data-cell=visible]').click()
  await keyboard.down('Space')
  await hands.drag([700, 500], [650, 500])
  await keyboard.up('Space')
  expect(await camera()).not.toBe(before)
  await expect(row.locator('[data-cell=visible]').getAttribute('aria-pressed')).resolves.toBe('true')
  await keyboard.press('Control+Z')
  expect(await state(hands)).toMatchObject({ undo: 'Move', selected: 1 })

  // one digit sets the opacity in steps of 10 %, and two digits in quick succession set the exact value
  await keyboard.press('5')
  expect((await state(hands)).opacity).toBe(50)
  await hands.page.waitForTimeout(600)
  // Both digits in one call, so that no delay of a busy machine can separate them
  await hands.page.evaluate(() => {
    for (let i = 0; i < 2; i++) {
      const key = { key: '0', code: 'Digit0', bubbles: true, cancelable: true }
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key))
    }
  })
  expect((await state(hands)).opacity).toBe(0)
  // Control+Z is also a shortcut of the menu bar, but it must undo only once
  await keyboard.press('Control+Z')
  expect((await state(hands)).opacity).toBe(50)
  await keyboard.press('Control+Z')
  expect(await state(hands)).toMatchObject({ opacity: 100, x: drawn.x! + 1 })
  // Control+Z also undoes changes while a number field has the focus, unless something was typed there
  await hands.page.getByRole('textbox', { name: 'X-position' }).click()
  await keyboard.press('ArrowUp')
  expect(await state(hands)).toMatchObject({ x: drawn.x! + 2 })
  await keyboard.press('Control+Z')
  await waitUntil('the step to go', async () => (await state(hands)).x === drawn.x! + 1)
  await keyboard.press('Escape')
  await keyboard.press('Control+D')
  await waitUntil('one duplicate', async () => (await state(hands)).layers > 1)
  expect((await state(hands)).layers).toBe(2)

  // while a path is edited, the same keys choose path tools
  await keyboard.press('Shift+P')
  await hands.drag([300, 600], [420, 640])
  await keyboard.press('v')
  await keyboard.press('Enter')
  expect((await state(hands)).vector).toBe('MOVE')
  await keyboard.press('Control+A')
  expect((await state(hands)).points).toBeGreaterThan(1)
  await keyboard.press('p')
  expect(await state(hands)).toMatchObject({ vector: 'PEN', tool: 'MOVE' })
  await keyboard.press('5')
  expect((await state(hands)).opacity).toBe(100)
  await keyboard.press('Escape')
  await keyboard.press('Escape')
  expect((await state(hands)).vector).toBeNull()

  // text fields receive all letters, and the menu bar's Undo applies to the field
  const { layers } = await state(hands)
  await hands.page.getByRole('button', { name: 'Zoom', exact: true }).click()
  const field = hands.page.getByRole('textbox', { name: 'Zoom' })
  await field.fill('')
  await keyboard.type('rt25')
  expect(await field.inputValue()).toBe('rt25')
  await keyboard.press('Control+A')
  await keyboard.type('250')
  await keyboard.press('Enter')
  expect(await state(hands)).toMatchObject({ tool: 'MOVE', layers })
  expect(await hands.page.evaluate(() => window.__quorixEditor!.store.camera.zoom)).toBeCloseTo(2.5)

  // commands of the menu bar also run while a field has the focus
  await hands.page.getByRole('button', { name: 'Zoom', exact: true }).click()
  await field.click()
  await app.command('edit.select-none')
  await waitUntil('nothing selected', async () => (await state(hands)).selected === 0)

  // Enter selects the children of a layer, also after a click on a button in its row
  await keyboard.press('Escape')
  await hands.page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await keyboard.press('f')
  await hands.drag([500, 150], [700, 350])
  await keyboard.press('r')
  await hands.drag([550, 200], [600, 250])
  const selected = () => hands.page.evaluate(() => window.__quorixEditor!.selection)
  const inner = await selected()
  await keyboard.press('Shift+Enter')
  expect(await selected()).not.toEqual(inner)
  await row.hover()
  await row.locator('[data-cell=lock]').dblclick()
  await keyboard.press('Enter')
  expect(await selected()).toEqual(inner)

  // If a colleague deletes the text that the user is typing in, the next letters must not choose tools
  await keyboard.press('t')
  await hands.click(400, 200)
  await keyboard.type('Over')
  await hands.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const nodeChanges = [{ guid: engine.textEdit!.ref, phase: 'REMOVED' }]
    const message = { type: 'NODE_CHANGES', sessionID: 77, nodeChanges } as unknown as EngineMessage
    engine.applyChanges(message, 'peer')
    // in the same call, so that no delay of a busy machine comes in between
    const key = { key: 'r', code: 'KeyR', bubbles: true, cancelable: true }
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key))
  })
  expect(await state(hands)).toMatchObject({ tool: 'MOVE' })
  // This still applies after 5 s of not typing, and also to keys that delete or select text
  await hands.page.waitForTimeout(5500)
  const behind = (await state(hands)).layers
  for (const key of ['n', 'Backspace', 'Control+A', 'Control+Backspace', 'Backspace', 'r'])
    await keyboard.press(key)
  expect(await state(hands)).toMatchObject({ layers: behind, selected: 0, tool: 'MOVE' })
  await keyboard.press('Escape')
  await keyboard.press('r')
  expect(await state(hands)).toMatchObject({ tool: 'RECTANGLE' })
  // the same applies if the user loses the right to edit while typing
  await keyboard.press('t')
  await hands.click(400, 200)
  await keyboard.type('Over')
  await hands.page.evaluate(() => {
    const { engine, ui } = window.__quorixEditor!
    ui.set({ viewOnly: true })
    engine.setViewerMode(true)
    const key = { key: 'h', code: 'KeyH', bubbles: true, cancelable: true }
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key))
    ui.set({ viewOnly: false })
    engine.setViewerMode(false)
  })
  expect(await state(hands)).toMatchObject({ tool: 'MOVE' })

  // If a colleague deletes the fill whose colour the user is typing, the next keys must not change the layer
  await keyboard.press('Escape')
  await keyboard.press('r')
  await hands.drag([300, 500], [360, 560])
  const fill = hands.page.getByRole('textbox', { name: 'Fill', exact: true })
  await fill.click()
  await keyboard.type('ff0')
  const held = await state(hands)
  await hands.page.evaluate(() => {
    const { engine, selection } = window.__quorixEditor!
    const nodeChanges = [{ guid: selection[0], fillPaints: [] }]
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 77, nodeChanges } as never, 'peer')
  })
  await fill.waitFor({ state: 'detached' })
  await keyboard.press('Backspace')
  expect(await state(hands)).toMatchObject({ layers: held.layers, selected: 1 })

  // keys don't change layers while an old version is previewed, or next to a playing prototype
  const { page } = hands
  await keyboard.press('Escape')
  await keyboard.press('Control+A')
  await page.evaluate(() => window.__quorixEditor!.source.saveVersion!({ title: 'First' }))
  const drawing = await hands.readDocument()
  const keys = ['Delete', 'ArrowRight', 'Control+X', 'Control+V', 'Control+Z']
  const pressAll = async () => {
    for (const key of keys) await keyboard.press(key)
    expect(await hands.readDocument()).toEqual(drawing)
  }
  await page.evaluate(() => window.__quorixEditor!.ui.set({ versionDialog: 'history' }))
  await page.getByText('First', { exact: true }).click()
  await page.locator('#version-preview-canvas').waitFor()
  await pressAll()
  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await pressAll()
  await page.getByRole('button', { name: 'Main menu' }).click()
  await page.getByRole('menuitem', { name: 'Edit', exact: true }).hover()
  const entry = page.getByRole('menuitem', { name: /^Delete/ })
  expect(await entry.getAttribute('aria-disabled')).toBe('true')
  await keyboard.press('Escape')
  await page.evaluate(() => window.__quorixEditor!.ui.set({ versionDialog: null, historyVersion: null }))

  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await keyboard.press('Shift+Space')
  await page.locator('.preview-viewer canvas').first().focus()
  await keyboard.press('Control+X')
  expect(await hands.readDocument()).toEqual(drawing)
})

test('a custom shortcut replaces the one of another command, also after a restart', async () => {
  const hands = await start()
  const { keyboard } = app.window
  // the new shortcut must also work in a tab that is already open
  const other = await openEditor(app, 'Leaflet')
  await switchToTab(app, 'Poster', hands)
  await hands.click(600, 500)
  await keyboard.press('Control+Shift+?')
  const { page } = hands
  await page.getByRole('tab', { name: 'Arrange' }).click()
  const change = page.getByRole('button', { name: 'Change shortcut: Create component' })
  await change.click()
  // the window reserves this shortcut
  await keyboard.press('Control+T')
  await page.getByText('Ctrl+T is kept for “New tab”').waitFor()
  await page.getByRole('button', { name: 'OK' }).click()
  await change.click()
  await keyboard.press('Control+G')
  await page.getByText('Ctrl+G is already used by “Group selection”').waitFor()
  await page.getByRole('button', { name: 'Replace' }).click()
  await waitUntil('the new keys', async () => (await change.textContent()) === 'CtrlG')
  expect(await page.getByRole('button', { name: 'Change shortcut: Group selection' }).textContent()).toBe(
    'None',
  )

  const tryKeys = async (editor: EditorControls) => {
    await editor.page.waitForFunction(() => document.querySelector('[role=toolbar]'))
    await editor.click(600, 500)
    await app.window.keyboard.press('r')
    await editor.drag([500, 300], [600, 400])
    await app.window.keyboard.press('Control+G')
    await waitUntil('a component', async () => (await state(editor)).undo === 'Create component')
    await editor.waitUntilSaved()
  }
  await switchToTab(app, 'Leaflet', other)
  await tryKeys(other)
  app = await app.restart()
  await tryKeys(await openEditor(app, 'Poster', hands.fileKey))
  // the menu bar shows the new shortcut
  const strip = await app.frame('tabbar')
  await strip.getByRole('button', { name: 'Main menu' }).click()
  await app.window.getByText('Object', { exact: true }).hover()
  await app.window.getByText('Create component').waitFor()
  expect(await app.window.getByText('Create component').locator('..').textContent()).toContain('Ctrl+G')
})

test.each([
  ['German', 'KeyY', 'KeyZ'],
  ['French', 'KeyW', 'KeyY'],
] as const)('on a %s keyboard shortcuts are where their letters are printed', async (layout, z, y) => {
  const hands = await start()
  const { page } = hands
  const { keyboard } = app.window
  await hands.click(600, 500)
  await keyboard.press('Control+Shift+?')
  await page.getByRole('tab', { name: 'Layout' }).click()
  await page.getByRole('combobox', { name: 'Keyboard layout' }).click()
  await page.getByRole('option', { name: layout, exact: true }).click()
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await keyboard.press('r')
  await hands.drag([500, 300], [600, 400])
  expect((await state(hands)).layers).toBe(1)
  await pressPhysicalKey(z, 'z', { ctrl: true })
  await waitUntil('the rectangle to go', async () => (await state(hands)).layers === 0)
  await pressPhysicalKey(y, 'y', { ctrl: true })
  await waitUntil('the rectangle again', async () => (await state(hands)).layers === 1)
  if (layout === 'French') {
    // on a French keyboard A and Q are swapped, so the key labelled A chooses the frame tool
    await pressPhysicalKey('KeyQ', 'a')
    expect((await state(hands)).tool).toBe('FRAME')
  }
})
