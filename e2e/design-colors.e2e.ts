import type { Locator, Page } from 'playwright-core'
import { beforeEach, expect, it } from 'vitest'
import { openControlGallery, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
beforeEach(async () => {
  page = await openControlGallery(web, 'Colours')
  await page.getByTestId('solid').waitFor()
})

const reportedValues = async () => (await page.getByTestId('log').innerText()).split(' ').filter(Boolean)
const boxOf = async (locator: Locator) => {
  const box = await locator.boundingBox()
  if (!box) throw new Error('not on the page')
  return box
}
const hex = () => page.getByTestId('solid').getByRole('textbox', { name: 'Hex' })

it('dragging in the colour area changes the colour live, and reports one final value or none', async () => {
  const square = page.getByTestId('solid').getByRole('slider', { name: 'Color picker reticle' })
  const box = await boxOf(square)
  const before = await hex().inputValue()
  await page.mouse.move(box.x + 20, box.y + 20)
  await page.mouse.down()
  await page.mouse.move(box.x + 120, box.y + 90, { steps: 5 })
  expect(await hex().inputValue()).not.toBe(before)
  await page.keyboard.press('Escape')
  await page.mouse.up()
  expect(await hex().inputValue()).toBe(before)

  await page.mouse.move(box.x + 20, box.y + 20)
  await page.mouse.down()
  await page.mouse.move(box.x - 50, box.y + box.height + 50, { steps: 5 })
  await page.mouse.up()
  expect(await hex().inputValue()).toBe('000000')
  expect((await reportedValues()).filter((line) => line.endsWith('!'))).toHaveLength(2)

  // Black has no hue, but the slider keeps the previous one, which applies again when the colour gets brighter
  const hue = page.getByTestId('solid').getByRole('slider', { name: 'Hue' })
  const kept = await hue.getAttribute('aria-valuetext')
  expect(kept).not.toBe('0°')
  await square.focus()
  await page.keyboard.press('PageUp')
  await page.keyboard.press('End')
  expect(await hue.getAttribute('aria-valuetext')).toBe(kept)
  expect(await hex().inputValue()).not.toBe('FFFFFF')
})

it('reads what is typed, and corrects a colour whose contrast falls short', async () => {
  await hex().fill('rgb(255 230 0 / 50%)')
  await page.keyboard.press('Enter')
  expect(await hex().inputValue()).toBe('FFE600')
  await page.getByTestId('solid').getByRole('textbox', { name: 'Opacity' }).fill('100')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Check color contrast' }).click()
  const offer = page.getByRole('button', { name: "Doesn't meet AA" })
  await offer.hover()
  expect(await page.locator('[data-offered]').count()).toBe(1)
  await offer.click()
  expect(await page.getByRole('status', { name: 'Contrast' }).innerText()).toMatch(/4\.[56]\d\s:\s1/)
  expect(await offer.count()).toBe(0)
})

it.each(['FFFFFF', '000000'])(
  'takes hue, saturation and lightness typed one after the other over %s',
  async (start) => {
    await hex().fill(start)
    await page.keyboard.press('Enter')
    const solid = page.getByTestId('solid')
    await solid.getByRole('combobox', { name: 'Color format' }).click()
    await page.getByRole('option', { name: 'HSL' }).click()
    await solid.getByRole('textbox', { name: 'Hue' }).click()
    for (const number of ['210', '80', '60']) {
      await page.keyboard.type(number)
      await page.keyboard.press('Tab')
    }
    await solid.getByRole('combobox', { name: 'Color format' }).click()
    await page.getByRole('option', { name: 'Hex' }).click()
    expect(await hex().inputValue()).toBe('4799EB')
  },
)

it('a gradient stop dragged onto another one is placed next to it', async () => {
  const gradient = page.getByTestId('gradient')
  const stops = gradient.getByRole('button', { name: /^Stop at/ })
  const [first, second] = [await boxOf(stops.nth(0)), await boxOf(stops.nth(1))]
  const middle = (box: { x: number; width: number }) => box.x + box.width / 2
  await page.mouse.move(middle(first), first.y + 8)
  await page.mouse.down()
  await page.mouse.move(middle(second), first.y + 8, { steps: 8 })
  await page.mouse.up()
  expect(await stops.count()).toBe(3)
  const places = await stops.evaluateAll((elements) => elements.map((element) => element.style.left))
  expect(places[0]).not.toBe(places[1])

  // pressing on the gradient's bar adds a stop, and Escape during the drag removes it
  const bar = await boxOf(gradient.locator('.ds-stop-track'))
  await page.mouse.move(bar.x + 60, bar.y + 10)
  await page.mouse.down()
  await page.mouse.move(bar.x + 70, bar.y + 10, { steps: 3 })
  expect(await stops.count()).toBe(4)
  await page.keyboard.press('Escape')
  await page.mouse.up()
  expect(await stops.count()).toBe(3)

  // the focus stays on a stop that is moved past another one, and goes to the next stop when the focused one is deleted
  await stops.nth(0).focus()
  const place = () => page.evaluate(() => (document.activeElement as HTMLElement).style.left)
  const start = Number.parseFloat(await place())
  for (let step = 0; step < 4; step++) await page.keyboard.press('Shift+ArrowRight')
  expect(Number.parseFloat(await place())).toBeCloseTo(start + 20)
  await stops.nth(2).focus()
  await page.keyboard.press('Delete')
  expect(await stops.nth(1).evaluate((element) => element === document.activeElement)).toBe(true)
})

it('shows colours even if the system forces its own colours on all pages', async () => {
  const chip = page.locator('.ds-swatch > span').first()
  const before = await chip.screenshot()
  await page.emulateMedia({ forcedColors: 'active' })
  expect((await chip.screenshot()).equals(before)).toBe(true)
})
