import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { setUpWebBuild } from './web.ts'

const build = setUpWebBuild()
let page: Page
beforeEach(async () => {
  await page?.context().close()
  page = await build.open('editor&doc=capture')
  await page.waitForFunction(() => window.__quorixEditor && document.querySelector('[role=toolbar]'))
  // hide toasts, because the warning about slow graphics would cover the menus of the tools
  await page.addStyleTag({ content: '.ds-toast-host { display: none }' })
})

const screenCentreOf = (name: string) =>
  page.evaluate((wanted) => {
    const { engine, store } = window.__quorixEditor!
    const node = engine
      .readNodes([store.page], { subtree: true, fields: ['name'] })
      .find((n) => n.name === wanted)
    const box = engine.pageBox([node!.guid])!
    const { x, y, zoom } = store.camera
    return { x: (box.x + box.width / 2) * zoom + x, y: (box.y + box.height / 2) * zoom + y }
  }, name)

const menu = () =>
  page
    .getByRole('menu')
    .last()
    .evaluate((element) =>
      [...element.querySelectorAll('[role^=menuitem], [role=separator]')].map((line) =>
        line.getAttribute('role') === 'separator'
          ? '-'
          : (line.querySelector('[data-label]') ?? line).textContent,
      ),
    )

const selected = () =>
  page.evaluate(() => window.__quorixEditor!.selectedNodes().map(({ type, name }) => `${type} ${name}`))
const undoLabel = () => page.evaluate(() => window.__quorixEditor!.store.undo.undoLabel)

test('the context menu fits the layers under the pointer, and its commands work', async () => {
  const { mouse, keyboard } = page
  await mouse.click(1000, 700, { button: 'right' })
  const empty = await menu()
  expect(empty.join()).toContain('Show/Hide UI')
  expect(empty.join()).not.toContain('Group selection')
  await keyboard.press('Escape')

  const first = await screenCentreOf('First')
  await mouse.click(first.x, first.y)
  await mouse.click(first.x, first.y, { button: 'right' })
  const entries = await menu()
  expect(entries[0]).not.toBe('-')
  expect(entries.at(-1)).not.toBe('-')
  expect(entries.join()).not.toContain('-,-')
  // the file has only one page and no components, so commands for them are missing
  expect(entries.join()).not.toMatch(/Move to page|Detach instance|Main component/)
  await page.getByRole('menuitem', { name: /^Group selection/ }).click()
  expect(await selected()).toEqual(['FRAME Group 1'])
  await keyboard.press('Control+Z')

  // submenus work, too
  await mouse.click(first.x, first.y, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Select layer' }).hover()
  await page.getByRole('menuitemcheckbox', { name: 'Row', exact: true }).click()
  expect(await selected()).toEqual(['FRAME Row'])
  await mouse.click(first.x, first.y, { button: 'right' })
  await page.getByRole('menuitem', { name: 'More layout options' }).hover()
  await page.getByRole('menuitem', { name: 'Vertical layout' }).click()
  expect(await undoLabel()).toBe('Add auto layout')
  expect(await page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]!.stackMode)).toBe('VERTICAL')
})

test('the context menu of an instance selects its component and resets its overrides', async () => {
  page = await build.open('editor&doc=components')
  await page.waitForFunction(() => window.__quorixEditor && document.querySelector('[role=toolbar]'))
  const open = async () => {
    const box = await page.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      engine.setSelection(['3:1'])
      const { x, y } = engine.pageBox(['3:1'])!
      return {
        x: (x + 4) * store.camera.zoom + store.camera.x,
        y: (y + 4) * store.camera.zoom + store.camera.y,
      }
    })
    await page.mouse.click(box.x, box.y, { button: 'right' })
  }
  await open()
  expect((await menu()).join()).toContain('Detach instance')
  expect((await menu()).join()).not.toContain('Reset instance')
  await page.getByRole('menuitem', { name: 'Go to main component' }).click()
  expect(await selected()).toEqual(['SYMBOL Button'])

  await page.evaluate(() => window.__quorixEditor!.setProps(['3:1'], { opacity: 0.5 }, 'Opacity'))
  await open()
  await page.getByRole('menuitem', { name: 'Reset instance' }).hover()
  await page.getByRole('menuitem', { name: 'Reset all changes' }).click()
  expect(await page.evaluate(() => window.__quorixEditor!.engine.readNode('3:1')!.opacity ?? 1)).toBe(1)
})

test('the main menu disables commands that don’t apply, and pasting properties changes only the style', async () => {
  const main = page.getByRole('button', { name: 'Main menu' })
  await main.click()
  await page.getByRole('menuitem', { name: 'Object' }).hover()
  expect(await page.getByRole('menuitem', { name: /^Group selection/ }).getAttribute('aria-disabled')).toBe(
    'true',
  )
  // clicking the menu's button again closes the menu
  await main.click()
  expect(await page.getByRole('menu').count()).toBe(0)
  // Escape also closes the menu and returns the focus to the previous element
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
  await main.click()
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  expect(await focused()).toBe('Canvas')
  await main.press('Enter')
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  expect(await focused()).toBe('Main menu')

  const [first, triangle] = [await screenCentreOf('First'), await screenCentreOf('Triangle')]
  await page.mouse.click(first.x, first.y)
  // the focus also returns when the menu of another button is closed
  const zoom = page.getByRole('button', { name: 'Zoom', exact: true })
  for (const close of [() => page.keyboard.press('Escape'), () => zoom.click()]) {
    await zoom.click()
    await page.getByRole('menu').waitFor()
    await close()
    expect(await focused()).toBe('Canvas')
  }
  await page.keyboard.press('Control+Alt+C')
  await page.mouse.click(triangle.x, triangle.y)
  const before = await page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]!)
  await page.keyboard.press('Control+Alt+V')
  await page.waitForFunction(() => window.__quorixEditor!.store.undo.undoLabel === 'Paste properties')
  const after = await page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]!)
  expect(after.fillPaints).not.toEqual(before.fillPaints)
  expect([after.name, after.size, after.transform]).toEqual([before.name, before.size, before.transform])
})

test('each tool group remembers the tool that was used last, chosen by button, menu or key', async () => {
  const bar = page.getByRole('toolbar', { name: 'Tools' })
  await bar.getByRole('button', { name: 'Shape tools' }).click()
  await page.getByRole('menuitemradio', { name: 'Star' }).click()
  await page.mouse.move(640, 640)
  await page.mouse.down()
  await page.mouse.move(700, 690, { steps: 4 })
  await page.mouse.up()
  expect(await selected()).toEqual(['STAR Star 1'])
  expect(await bar.getByRole('button', { name: 'Star', exact: true }).count()).toBe(1)
  await page.keyboard.press('o')
  expect(await bar.getByRole('button', { name: 'Ellipse', exact: true }).getAttribute('aria-pressed')).toBe(
    'true',
  )
})

test('offsetting a path has a live preview: Escape cancels it, Enter makes one undo step', async () => {
  const triangle = await screenCentreOf('Triangle')
  const size = () => page.evaluate(() => window.__quorixEditor!.selectedNodes()[0]!.size!.x)
  await page.mouse.click(triangle.x, triangle.y)
  const start = await size()
  const offset = async (end: string) => {
    await page.getByRole('button', { name: 'Main menu' }).click()
    await page.getByRole('menuitem', { name: 'Vector' }).hover()
    await page.getByRole('menuitem', { name: 'Offset…' }).click()
    const field = page.getByRole('toolbar', { name: 'Offset vector' }).getByRole('textbox')
    await field.fill('20')
    await field.press(end)
    await page.getByRole('toolbar', { name: 'Offset vector' }).waitFor({ state: 'detached' })
  }
  await offset('Escape')
  expect(await size()).toBeCloseTo(start)
  await offset('Enter')
  expect(await size()).toBeGreaterThan(start + 30)
  expect(await page.evaluate(() => window.__quorixEditor!.store.tool)).toBe('MOVE')
  await page.keyboard.press('Control+Z')
  expect(await size()).toBeCloseTo(start)
})

test('the minimised interface consists of two cards, and can be expanded again', async () => {
  const first = await screenCentreOf('First')
  await page.mouse.click(first.x, first.y)
  await page.keyboard.press('Shift+\\')
  await page.getByRole('button', { name: 'Expand UI' }).click()
  await page.getByRole('button', { name: 'Expand UI' }).waitFor({ state: 'detached' })
  await page.keyboard.press('Control+\\')
  expect(await page.getByRole('toolbar').count()).toBe(0)
  await page.keyboard.press('Control+\\')
  await page.getByRole('toolbar', { name: 'Tools' }).waitFor()
})

test('the navigation bar collapses into a strip, whose main menu expands it again', async () => {
  const strip = page.locator('.left-panel').getByRole('toolbar', { name: 'Navigation' })
  const fold = async () => {
    await page.getByRole('button', { name: 'Main menu' }).click()
    await page.getByRole('menuitem', { name: 'View', exact: true }).click()
    await page.getByText('Minimize navigation').click()
  }
  await fold()
  await strip.getByRole('button', { name: 'File', pressed: true }).waitFor()
  expect(await page.locator('.editor-rail').count()).toBe(0)
  await fold()
  await strip.waitFor({ state: 'detached' })
})
