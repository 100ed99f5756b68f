import type { Frame } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { type Application, startApplication } from './application.ts'
import { openEditor } from './editor.ts'
import { solidPaint } from './paints.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'

let app: Application
afterEach(() => app?.stop())

const line = { strokePaints: [solidPaint('#111111')], strokeWeight: 2 }
const shadow = { color: { r: 0, g: 0, b: 0, a: 0.25 }, offset: { x: 0, y: 4 }, radius: 4, visible: true }

/** Test layers that together show every section of the panel and the button of every popover. */
const KINDS = [
  {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackWrap: 'WRAP',
    layoutGrids: [{ pattern: 'STRIPES', axis: 'X', type: 'STRETCH', numSections: 5, visible: true }],
  },
  { type: 'FRAME', stackMode: 'GRID' },
  { type: 'LINE', size: { x: 100, y: 0 }, ...line },
  {
    type: 'TEXT',
    textData: { characters: 'Ag' },
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  },
  { effects: ['DROP_SHADOW', 'NOISE', 'GLASS'].map((type) => ({ ...shadow, type })) },
]

const POPOVER = '.ds-popover'
const SWATCH = '[data-ds="ColorInput"] button'
const OPENERS = `:is(button[aria-expanded="false"]:not([aria-haspopup="menu"], [role], [tabindex="-1"]), ${SWATCH})`

/**
 * Returns a line for each text that is cut off, and each popover that extends outside the window or covers another one.
 */
const findLayoutProblems = (page: Frame) =>
  page.evaluate(async (popover) => {
    // popovers are positioned one frame after their size is known
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    const found: string[] = []
    // names of fonts and the values after an effect's name may be shortened with an ellipsis
    const texts = `:is(.design-panel, ${popover}) :not(.font-name, .panel-item-name)`
    for (const element of document.querySelectorAll(texts)) {
      const worded = [...element.childNodes].some((node) => node instanceof Text && node.data.trim())
      if (worded && element.clientWidth > 2 && element.scrollWidth > element.clientWidth)
        found.push(`"${element.textContent}" is cut off`)
    }
    const boxes = [...document.querySelectorAll(popover)].map((each) => each.getBoundingClientRect())
    for (const [at, box] of boxes.entries()) {
      if (box.left < 0 || box.top < 0 || box.right > innerWidth || box.bottom > innerHeight)
        found.push('a popover leaves the window')
      if (boxes.slice(0, at).some((other) => box.right > other.left && box.left < other.right))
        found.push('a popover hides the one that it came from')
    }
    return found
  }, POPOVER)

test.each([
  { locale: 'en', theme: 'light', width: 1440, height: 900 },
  { locale: 'tr', theme: 'dark', width: 1024, height: 680 },
])(
  'every section and popover has its room: $locale, $theme, $width px',
  async ({ locale, theme, ...size }) => {
    app = await startApplication({ settings: { locale, theme } })
    await app.window.setViewportSize(size)
    const { page } = await openEditor(app, 'Looks')
    const { make, select, panel } = createPanelControls(page, app.window)
    await make(
      KINDS.map((fields, at) => createLayerRecord(`9:${at + 1}`, 'abcde'.charAt(at), 120 * at, 0, fields)),
      [],
    )
    await page.evaluate(() => {
      const { engine, ui } = window.__quorixEditor!
      ui.set({ propertyLabels: true })
      // the canvas doesn't matter here, and drawing it is slow without a graphics card
      engine.setPaused(true)
    })
    const popovers = page.locator(POPOVER)
    const seen = new Set<string>()
    const look = async (where: string) => expect(await findLayoutProblems(page), where).toEqual([])
    const closeAll = async () => {
      while ((await popovers.count()) > 0) await app.window.keyboard.press('Escape')
    }

    for (const at of KINDS.keys()) {
      await select([`9:${at + 1}`])
      await look(`layer ${at + 1}`)
      for (const opener of await panel.locator(OPENERS).all()) {
        const name = `${await opener.getAttribute('aria-label')} ${await opener.locator('..').innerText()}`
        if (seen.has(name)) continue
        seen.add(name)
        await opener.click()
        await look(name)
        for (const tab of await popovers.getByRole('tab').all()) {
          await tab.click()
          await look(`${name}, ${await tab.innerText()}`)
        }
        const swatch = popovers.locator(SWATCH).first()
        if ((await swatch.count()) > 0) {
          await swatch.click()
          await look(`${name}, its colour`)
        }
        await closeAll()
      }
    }
    expect(seen.size).toBeGreaterThan(12)

    await select(['9:3'])
    await panel
      .locator('.stroke-rows button[aria-expanded]:not([aria-haspopup], [role], [data-field-menu])')
      .click()
    await popovers.getByRole('radiogroup').first().getByRole('radio').last().click()
    await look('the first choice of a brush')
    await page.locator('.brush-option').last().click()
    await page.click('.brush-button')
    await look('brushes')
  },
)
