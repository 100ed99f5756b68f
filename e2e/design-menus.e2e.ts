import type { Locator, Page } from 'playwright-core'
import { beforeEach, describe, expect, it } from 'vitest'
import { openControlGallery, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
beforeEach(async () => {
  page = await openControlGallery(web, 'Menus')
  await page.getByTestId('menus').waitFor()
})

const MENU = '[data-ds="Menu"]:not([data-static])'
const highlighted = () => page.locator(`${MENU} [data-highlighted]`).allInnerTexts()
const log = () => page.getByTestId('log').innerText()
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}
const centre = async (locator: Locator) => {
  const box = await locator.boundingBox()
  if (!box) throw new Error('not on the page')
  return { x: box.x + box.width / 2, y: box.y + box.height / 2, box }
}

describe('a menu by keys', () => {
  it('walks past separators and disabled items, into submenus and back, and returns the focus', async () => {
    const button = page.getByRole('button', { name: 'Menu', exact: true })
    await button.focus()
    await press('ArrowDown', 'ArrowDown')
    expect(await highlighted()).toEqual(['Copy\nCtrl+C'])
    await press('ArrowDown', 'ArrowDown')
    expect(await highlighted()).toEqual(['Select layer'])
    await press('ArrowRight', 'ArrowRight', 'ArrowDown')
    expect(await page.locator(MENU).count()).toBe(3)
    await press('ArrowLeft', 'ArrowLeft')
    expect(await page.locator(MENU).count()).toBe(1)
    // typing a letter highlights an item that starts with it, and the same letter again goes to the next one
    await press('p')
    expect(await highlighted()).toEqual(['Plugins'])
    await press('p')
    expect(await highlighted()).toEqual(['Pixel grid'])
    await press('Enter')
    expect(await log()).toBe('grid')
    expect(await page.locator(MENU).count()).toBe(0)
    expect(await button.evaluate((element) => element === document.activeElement)).toBe(true)

    await press('Enter', 'Escape')
    expect(await page.locator(MENU).count()).toBe(0)
    expect(await log()).toBe('grid')
  })

  it('keeps the same submenu open when an entry is added above', async () => {
    await page.getByRole('button', { name: 'Changing menu' }).focus()
    await press('ArrowDown', 's', 'ArrowRight', 'ArrowDown')
    await page.getByRole('menuitem', { name: 'Added' }).waitFor()
    expect(await highlighted()).toEqual(['Select layer', 'Layer B1'])
    await press('ArrowLeft', 'ArrowDown')
    expect(await highlighted()).toEqual(['Plugins'])
  })

  it('works with the keyboard even if the system reduces motion', async () => {
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.getByRole('button', { name: 'Menu', exact: true }).click()
    await press('ArrowDown')
    expect(await highlighted()).toEqual(['Copy\nCtrl+C'])
  })
})

describe('a menu by the pointer', () => {
  it('keeps a submenu open while the pointer heads for it across other items', async () => {
    await page.getByRole('button', { name: 'Menu', exact: true }).click()
    const opener = await centre(page.locator(MENU).getByRole('menuitem', { name: 'Select layer' }))
    await page.mouse.move(opener.x, opener.y)
    const submenu = page.locator('[data-menu-parent]')
    await submenu.waitFor()
    const target = await centre(submenu.getByRole('menuitem').last())
    // The direct path to the submenu's last item crosses other items. All moves are sent in one call, since the pointer
    // would rest on those items on a busy machine
    await page.evaluate(
      ([from, to]) => {
        for (let step = 1, over = document.elementFromPoint(from.x, from.y); step <= 12; step++) {
          const clientX = from.x + ((to.x - from.x) * step) / 12
          const clientY = from.y + ((to.y - from.y) * step) / 12
          const next = document.elementFromPoint(clientX, clientY)
          const event = { clientX, clientY, bubbles: true }
          if (next !== over)
            over?.dispatchEvent(new PointerEvent('pointerout', { ...event, relatedTarget: next }))
          next?.dispatchEvent(new PointerEvent('pointermove', event))
          over = next
        }
      },
      [opener, target] as const,
    )
    await page.mouse.move(target.x, target.y)
    // the submenu must stay open longer than the delay after which a crossed item would replace it
    await page.waitForTimeout(400)
    expect(await submenu.count()).toBe(1)
    expect(await submenu.getAttribute('aria-label')).toBe('Select layer')
    await page.mouse.down()
    await page.mouse.up()
    expect(await log()).toBe('D1')
  })

  it('switches at once when the pointer goes straight down', async () => {
    await page.getByRole('button', { name: 'Menu', exact: true }).click()
    const first = await centre(page.locator(MENU).getByRole('menuitem', { name: 'Select layer' }))
    const second = await centre(page.locator(MENU).getByRole('menuitem', { name: 'Plugins' }))
    await page.mouse.move(first.x, first.y)
    await page.locator('[data-menu-parent]').waitFor()
    await page.mouse.move(first.x - 4, second.y)
    await page.mouse.move(first.x - 8, second.y)
    await page.waitForFunction(
      () => document.querySelector('[data-menu-parent]')?.getAttribute('aria-label') === 'Plugins',
    )
  })

  it('stays in the window near every edge, submenus too', async () => {
    const { width, height } = page.viewportSize() ?? { width: 0, height: 0 }
    const area = await centre(page.getByTestId('menus'))
    const points = [
      [area.box.x + 4, area.box.y + 4],
      [width - 30, area.box.y + 4],
      [width - 30, height - 6],
      [area.box.x + 4, height - 6],
    ]
    await page
      .getByTestId('menus')
      .evaluate((element) => (element as HTMLElement).style.setProperty('min-height', '100vh'))
    for (const [x = 0, y = 0] of points) {
      await page.mouse.click(x, y, { button: 'right' })
      await page.locator(MENU).first().waitFor()
      await press('s', 'ArrowRight', 'ArrowRight')
      await page.waitForFunction((menu) => document.querySelectorAll(menu).length === 3, MENU)
      // the menus don't overlap: together they are not wider than the window
      let taken = 0
      for (const panel of await page.locator(MENU).all()) {
        const { box } = await centre(panel)
        taken += box.width
        expect(box.x).toBeGreaterThanOrEqual(8)
        expect(box.y).toBeGreaterThanOrEqual(7)
        expect(box.x + box.width).toBeLessThanOrEqual(width - 8)
        expect(box.y + box.height).toBeLessThanOrEqual(height - 7)
      }
      const sides = await page.locator(MENU).evaluateAll((panels) =>
        panels.flatMap((panel) => {
          const { left, right } = panel.getBoundingClientRect()
          return [left, right]
        }),
      )
      expect(Math.max(...sides) - Math.min(...sides)).toBeGreaterThan(taken)
      await page.mouse.click(2, height / 2)
      await page.waitForFunction((menu) => document.querySelectorAll(menu).length === 0, MENU)
    }
  })

  it('shows no tooltip while it is open', async () => {
    const button = page.getByRole('button', { name: 'Menu', exact: true })
    await button.hover()
    await page.getByRole('tooltip').waitFor()
    await button.click()
    expect(await page.getByRole('tooltip').count()).toBe(0)
    await page.waitForTimeout(1200)
    expect(await page.getByRole('tooltip').count()).toBe(0)
  })
})

describe('a select field', () => {
  it('previews the highlighted option after a moment, and ends the preview once', async () => {
    const field = page.getByRole('combobox', { name: 'Font' }).first()
    await field.focus()
    await press('Enter')
    // the list opens so that the selected option covers the field
    const [option, trigger] = [await centre(page.getByRole('option', { name: 'Inter' })), await centre(field)]
    expect(Math.abs(option.y - trigger.y)).toBeLessThanOrEqual(1)
    await press('ArrowDown')
    await expect.poll(log).toBe('preview:roboto')
    await press('Escape')
    expect(await log()).toBe('preview:roboto preview:null')
    expect(await field.innerText()).toBe('Inter')
    await press('Enter', 'End', 'Enter')
    expect(await field.innerText()).toBe('Spline Mono')
    await press('Enter', 'Tab')
    const next = page.getByRole('combobox', { name: 'Font' }).nth(1)
    expect(await next.evaluate((element) => element === document.activeElement)).toBe(true)
  })
})
