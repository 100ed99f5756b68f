import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openControlGallery, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

const rows = (page: Page) => page.getByTestId('long-list').locator('[data-ds="LayerRow"]')

it('scrolls, selects and searches 50,000 rows with a handful of elements', async () => {
  const page = await openControlGallery(web, 'Rows')
  const list = page.getByTestId('long-list')
  await rows(page).first().waitFor()
  await list.hover()
  await page.mouse.wheel(0, 320 * 100 + 64)
  await page.waitForFunction(() => document.querySelector('[data-id="1005"]'))
  expect(await rows(page).count()).toBeLessThan(50)
  // the row of the frame stays at the top while its layers are scrolled
  const pinned = list.locator('[data-stuck] [data-id="1000"]')
  const [head, view] = [await pinned.boundingBox(), await list.boundingBox()]
  expect(head?.y).toBe(view?.y)

  await page.locator('[data-id="1004"]').click()
  await page.locator('[data-id="1008"]').click({ modifiers: ['Shift'] })
  expect(await page.getByTestId('selected').innerText()).toBe('5')

  // dragging the scrollbar's thumb scrolls from one end of the list to the other
  const thumb = await list.locator('[data-scrollbar="y"] > div').boundingBox()
  if (!thumb || !view) throw new Error('no scrollbar')
  expect(thumb.height).toBe(20)
  await page.mouse.move(thumb.x + 4, thumb.y + 10)
  await page.mouse.down()
  await page.mouse.move(thumb.x + 4, view.y + view.height + 50, { steps: 5 })
  await page.mouse.up()
  await page.locator('[data-id="49999"]').waitFor()

  await page.getByRole('searchbox', { name: 'Find layers' }).fill('frame 4321')
  await page.waitForFunction(
    () => document.querySelectorAll('[data-testid="long-list"] [data-ds="LayerRow"]').length === 1,
  )
  expect(await rows(page).innerText()).toContain('Frame 4321')
})

it('arrow keys follow the positions of cards in a grid, and a selection rectangle selects them', async () => {
  const page = await openControlGallery(web, 'Files')
  const selected = () => page.getByTestId('selected').innerText()
  await page.getByRole('option', { name: 'Design system' }).first().click()
  await page.keyboard.press('ArrowDown')
  const columns = await page.evaluate(() => {
    const tops = [...document.querySelectorAll('[data-layout="grid"] [data-collection-item]')].map(
      (card) => card.getBoundingClientRect().top,
    )
    return tops.filter((top) => top === tops[0]).length
  })
  const names = ['Design system', 'Onboarding', 'Icons', 'Website', 'Mobile app', 'Archive']
  expect(await selected()).toBe(names[columns])
  await page.keyboard.press('Control+a')
  expect((await selected()).split(',')).toHaveLength(6)
  await page.keyboard.press('Escape')
  expect(await selected()).toBe('')

  const first = await page.getByRole('option', { name: 'Design system' }).first().boundingBox()
  const second = await page.getByRole('option', { name: 'Onboarding' }).first().boundingBox()
  if (!first || !second) throw new Error('no cards')
  // the selection rectangle starts in the gap between two cards
  await page.mouse.move(first.x + first.width + 8, first.y + 20)
  await page.mouse.down()
  await page.mouse.move(second.x + 10, second.y + 40, { steps: 5 })
  expect(await page.locator('[data-ds="Marquee"]').count()).toBe(1)
  await page.mouse.up()
  expect(await selected()).toBe('Onboarding')
  expect(await page.locator('[data-ds="Marquee"]').count()).toBe(0)
})
