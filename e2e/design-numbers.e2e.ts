import type { Page } from 'playwright-core'
import { beforeEach, expect, it } from 'vitest'
import { openControlGallery, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
beforeEach(async () => {
  page = await openControlGallery(web, 'Numbers')
  await page.getByTestId('width').waitFor()
})

const log = async () => (await page.getByTestId('log').innerText()).split(' ').filter(Boolean)
const finalValues = async () => (await log()).filter((line) => line.includes('!'))
const field = () => page.getByTestId('width').getByRole('textbox')
const handle = async (id: string) => {
  const box = await page.getByTestId(id).locator('[data-ds-scrub-handle]').boundingBox()
  if (!box) throw new Error('no handle')
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
}

it('scrubs past the window’s edge and reports one final value', async () => {
  const at = await handle('width')
  await page.mouse.move(at.x, at.y)
  await page.mouse.down()
  await page.mouse.move(at.x + 10, at.y)
  await page.waitForFunction(() => document.pointerLockElement)
  for (let x = 100; x <= 1800; x += 100) await page.mouse.move(at.x + x, at.y)
  await page.mouse.up()
  const lines = await log()
  expect(await finalValues()).toHaveLength(1)
  expect(lines.at(-1)).toMatch(/^scrub!:\d+$/)
  // The window is 1,280 px wide, which allows at most 640 steps. Only a locked pointer can go further
  const value = Number(lines.at(-1)?.split(':')[1])
  expect(value).toBeGreaterThan(240 + 640)
  const prefix = page.getByTestId('width').locator('[data-ds-scrub-handle]')
  expect(await prefix.evaluate((element) => (element as HTMLElement).style.cursor)).toBe('')
})

it('Escape cancels dragging a number, and a press without movement is a click', async () => {
  const at = await handle('width')
  await page.mouse.move(at.x, at.y)
  await page.mouse.down()
  await page.mouse.move(at.x + 40, at.y, { steps: 4 })
  await page.keyboard.press('Escape')
  await page.waitForFunction(() =>
    document.querySelector('[data-testid="log"]')?.textContent?.endsWith('cancel'),
  )
  await page.mouse.up()
  expect(await finalValues()).toHaveLength(0)
  await page.mouse.click(at.x, at.y)
  expect(await field().evaluate((element) => element === document.activeElement)).toBe(true)
  expect((await log()).at(-1)).toBe('cancel')

  // dragging continues from the value that was typed
  await page.keyboard.type('100')
  await page.mouse.move(at.x, at.y)
  await page.mouse.down()
  await page.mouse.move(at.x + 20, at.y, { steps: 4 })
  await page.mouse.up()
  expect((await finalValues()).map((line) => line.split(':')[0])).toEqual(['type!', 'scrub!'])
  expect(Number(await field().inputValue())).toBeCloseTo(110, -1)
})

it('accepts expressions, arrow keys and the wheel, each with one final value', async () => {
  await field().click()
  await page.keyboard.type('10+5*2')
  await page.keyboard.press('Enter')
  expect(await field().inputValue()).toBe('20')
  await field().click()
  await page.keyboard.type('50%')
  await page.keyboard.press('Tab')
  await field().click()
  await page.keyboard.type('999')
  await page.keyboard.press('Escape')
  expect(await field().inputValue()).toBe('10')
  await page.keyboard.press('Shift+ArrowUp')
  expect(await log()).toEqual(['type!:20', 'type!:10', 'step!:20'])

  await field().hover()
  // all three wheel events in one call, so that no delay of a busy machine separates them
  await field().evaluate((element) => {
    const turn = { deltaY: -10, bubbles: true, cancelable: true }
    for (let turns = 0; turns < 3; turns++) element.dispatchEvent(new WheelEvent('wheel', turn))
  })
  await page.waitForFunction(() =>
    document.querySelector('[data-testid="log"]')?.textContent?.includes('scrub!'),
  )
  expect((await finalValues()).slice(3)).toEqual(['scrub!:35'])
  // typing replaces the value, also if it changed while the field had the focus
  await page.keyboard.type('7')
  await page.keyboard.press('Enter')
  expect(await field().inputValue()).toBe('7')
})

it('changes different values relative to each of them', async () => {
  const mixed = page.getByTestId('mixed').getByRole('textbox')
  expect(await mixed.getAttribute('placeholder')).toBe('Mixed')
  await mixed.click()
  await page.keyboard.type('2x')
  await page.keyboard.press('Enter')
  await mixed.click()
  await page.keyboard.press('ArrowDown')
  expect(await log()).toEqual(['each:10,14', 'step:-1'])
})

it('arrow keys change the number at the caret in a list', async () => {
  const list = page.getByTestId('padding').getByRole('textbox')
  await list.click()
  await list.evaluate((element: HTMLInputElement) => element.setSelectionRange(5, 5))
  await page.keyboard.press('ArrowUp')
  expect(await list.inputValue()).toBe('10, 21, 30')
  await page.waitForFunction(() => getSelection()?.toString() === '21')
})
