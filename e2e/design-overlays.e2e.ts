import type { Page } from 'playwright-core'
import { beforeEach, expect, it } from 'vitest'
import { openControlGallery, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
beforeEach(async () => {
  page = await openControlGallery(web, 'Dialogs')
  await page.getByRole('button', { name: 'Popover' }).waitFor()
})

const dialog = () => page.locator('[data-ds="Dialog"]:not([data-static])')
const focused = () => page.evaluate(() => document.activeElement?.textContent)

it('commits a dialog’s field and clicks its main action with one Enter', async () => {
  await page.getByRole('button', { name: 'Dialog', exact: true }).click()
  // the field has the focus when the dialog opens
  await page.keyboard.type('Card')
  await page.keyboard.press('Enter')
  await dialog().waitFor({ state: 'detached' })
  expect(await focused()).toBe('Dialog')
  await page.keyboard.press('Enter')
  expect(await dialog().getByRole('textbox').inputValue()).toBe('Card')

  // Tab stays inside the dialog. The first Escape discards the typed text, and the second one closes the dialog
  for (let stop = 0; stop < 4; stop++) await page.keyboard.press('Tab')
  expect(
    await dialog()
      .getByRole('textbox')
      .evaluate((field) => field === document.activeElement),
  ).toBe(true)
  await page.keyboard.type('Lost')
  await page.keyboard.press('Escape')
  expect(await dialog().getByRole('textbox').inputValue()).toBe('Card')
  await page.keyboard.press('Escape')
  await dialog().waitFor({ state: 'detached' })
  // if nothing was typed, the first Escape closes the dialog
  await page.getByRole('button', { name: 'Dialog', exact: true }).click()
  await page.keyboard.press('Escape')
  await dialog().waitFor({ state: 'detached' })
})

it('drags a dialog by its title, never out of the window, and closes it by the scrim', async () => {
  await page.getByRole('button', { name: 'Dialog', exact: true }).click()
  const before = await dialog().boundingBox()
  if (!before) throw new Error('no dialog')
  await page.mouse.move(before.x + 60, before.y + 20)
  await page.mouse.down()
  await page.mouse.move(-500, -500, { steps: 4 })
  await page.mouse.up()
  expect(await dialog().boundingBox()).toMatchObject({ x: 8, y: 8 })
  await page.mouse.click(1200, 700)
  await dialog().waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Dialog', exact: true }).click()
  expect(await dialog().boundingBox()).toEqual(before)
})

it('a click outside closes a popover, and its own button toggles it only once', async () => {
  const popover = page.locator('[data-ds="Popover"]:not([data-static])')
  const button = page.getByRole('button', { name: 'Popover' })
  await button.click()
  await popover.waitFor()
  await button.click()
  expect(await popover.count()).toBe(0)
  await button.click()
  const field = popover.getByRole('textbox')
  await field.click()
  expect(await popover.count()).toBe(1)
  // Tab stays inside the popover and moves between its close button and its field
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(true)
  await page.keyboard.type('Card')
  await page.mouse.click(5, 500)
  expect(await popover.count()).toBe(0)
  // clicking outside the popover kept the typed text
  await button.click()
  expect(await popover.getByRole('textbox').inputValue()).toBe('Card')
})

it('leaves the keyboard where it was when a toast’s button is pressed', async () => {
  const gallery = await openControlGallery(web, 'Small pieces')
  await gallery.getByRole('button', { name: 'Show', exact: true }).click()
  await gallery.locator('.ds-toast-host').getByRole('button', { name: 'Undo' }).click()
  expect(await gallery.evaluate(() => document.activeElement?.textContent)).toBe('Show')
})
