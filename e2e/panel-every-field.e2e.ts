import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { createDefaultEffect } from '../src/shared/look/effects.ts'
import { createDefaultLayoutGuide } from '../src/shared/look/layout-guides.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
const both = ['9:1', '9:2']
const black = [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 }, opacity: 0.5, visible: true }]

const gradient = {
  type: 'GRADIENT_LINEAR',
  visible: true,
  opacity: 1,
  transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
  stops: [0.1, 0.8].map((position) => ({ color: { r: position, g: 0, b: 1, a: 0.5 }, position })),
}

/** For each kind of layer, returns the fields of two test layers, `n` 1 and 2, that differ in all numbers. */
const KINDS: Record<string, (n: number) => Record<string, unknown>> = {
  rectangles: (n) => ({
    size: { x: 40 * n, y: 30 * n },
    opacity: 0.3 * n,
    rectangleCornerRadiiIndependent: true,
    rectangleTopLeftCornerRadius: 4 * n,
    fillPaints: black,
    strokePaints: black,
    strokeWeight: n,
  }),
  'rows that wrap': (n) => ({
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackWrap: 'WRAP',
    stackSpacing: 4 * n,
    stackHorizontalPadding: 3 * n,
    stackVerticalPadding: 5 * n,
    minSize: { value: { x: 10 * n, y: 0 } },
    maxSize: { value: { x: 500 * n, y: 0 } },
  }),
  grids: (n) => ({ type: 'FRAME', stackMode: 'GRID', gridColumnGap: 4 * n, gridRowGap: 6 * n }),
  stars: (n) => ({ type: 'STAR', count: 4 * n, starInnerScale: 0.2 * n }),
  arcs: (n) => ({
    type: 'ELLIPSE',
    arcData: { startingAngle: n / 2, endingAngle: 2 * n, innerRadius: n / 4 },
  }),
  texts: (n) => ({
    type: 'TEXT',
    textData: { characters: 'Ag' },
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    fontSize: 10 * n,
    lineHeight: { value: 20 * n, units: 'PIXELS' },
    letterSpacing: { value: n, units: 'PIXELS' },
  }),
}

const effect = (type: string) => ({ effects: [{ ...createDefaultEffect(type as never), seed: 1 }] })

/** A layer's fields, and the name of the button that opens a popover with number fields. */
const POPOVERS: [name: string, button: string, fields: Record<string, unknown>][] = [
  ['a colour', 'Solid color hex: 000000', { fillPaints: black }],
  ['a gradient', 'Linear', { fillPaints: [gradient] }],
  ['a shadow', 'Effect settings', effect('DROP_SHADOW')],
  ['noise', 'Effect settings', effect('NOISE')],
  ['glass', 'Effect settings', effect('GLASS')],
  ['dashes', 'Advanced stroke settings', { strokePaints: black, dashPattern: [4, 2] }],
  ['paragraphs', 'Type settings', KINDS.texts!(1)],
  [
    'columns',
    'Layout guide settings',
    { type: 'FRAME', layoutGrids: [{ ...createDefaultLayoutGuide('COLUMNS'), gutterSize: 8 }] },
  ],
]

const NUMBER = '[data-ds="NumericInput"] input:enabled'

const layers = (page: Page) =>
  page.evaluate(
    (refs) => window.__quorixEditor!.engine.readNodes(refs).map(({ editInfo: _, ...node }) => node),
    both,
  )
const panelContent = (page: Page) =>
  page.$$eval('.design-panel input', (all) =>
    (all as HTMLInputElement[]).map(({ ariaLabel, value, placeholder }) => [ariaLabel, value || placeholder]),
  )

interface Between {
  /** Opens the popover again, because Escape closes it. */
  reopen?: () => Promise<void>
  afterScrub?: (label: string | null) => Promise<void>
}

/**
 * Changes each number field under `root` by typing, arrow keys and dragging. Each change must be one undo step, and
 * Escape must cancel the drag.
 */
async function changeEachNumber(page: Page, root: string, { reopen, afterScrub }: Between) {
  const { keyboard, mouse } = page
  const { undo } = createPanelControls(page, page)
  const inputs = page.locator(`${root} ${NUMBER}`)
  await inputs.first().waitFor()
  // the canvas doesn't matter here, and drawing it is slow without a graphics card
  await page.evaluate(() => window.__quorixEditor!.engine.setPaused(true))
  const before = await layers(page)
  const all = await inputs.all()

  for (const input of all) {
    const label = await input.getAttribute('aria-label')
    const changed = async (how: string) => expect(await layers(page), `${label}, ${how}`).not.toEqual(before)
    const restored = async (how: string) => expect(await layers(page), `${label}, ${how}`).toEqual(before)
    const full = (await input.inputValue()) === '100%'

    await input.fill('11+6*2')
    await keyboard.press('Escape')
    await restored('typing given up')
    await reopen?.()
    await input.fill('11+6*2')
    await keyboard.press('Enter')
    await changed('typed')
    await expect
      .poll(async () => Number.parseFloat(await input.inputValue()), { message: `${label}` })
      .toBe(23)
    await undo()
    await restored('typing undone')

    await input.press(full ? 'ArrowDown' : 'ArrowUp')
    await changed('stepped')
    await undo()
    await restored('a step undone')

    // drag the field's icon, or the field itself with Alt pressed if it has no icon
    const scrub = async () => {
      const handle = input.locator('..').locator('[data-ds-scrub-handle]')
      const bare = (await handle.count()) === 0
      const grip = bare ? input : handle
      // unlike `mouse.move`, this waits until no toast covers the field
      await grip.hover({ position: { x: 10, y: 12 } })
      const { x, y } = (await grip.boundingBox())!
      if (bare) await keyboard.down('Alt')
      await mouse.down()
      if (bare) await keyboard.up('Alt')
      await mouse.move(x + (full ? -2 : 22), y + 12, { steps: 2 })
      await changed('scrubbed')
    }
    await scrub()
    await keyboard.press('Escape')
    await mouse.up()
    await restored('a scrub given up')
    await reopen?.()

    await scrub()
    await mouse.up()
    await afterScrub?.(label)
    await undo()
    await restored('a scrub undone')
  }
  return all.length
}

test.each(Object.keys(KINDS))(
  'typing, stepping and dragging any number field for two %s is one undo step',
  async (kind) => {
    const page = await openSampleInEditor(web, 'empty')
    const { make, select } = createPanelControls(page, page)
    await make(
      both.map((ref, at) =>
        createLayerRecord(ref, 'ab'.charAt(at), 400 + 200 * at, 200 + 100 * at, KINDS[kind]!(at + 1)),
      ),
      both,
    )
    const tried = await changeEachNumber(page, '.design-panel', {
      afterScrub: async (label) => {
        // sections that weren't rendered again must show the same as a newly opened panel
        const kept = await panelContent(page)
        await select([])
        await select(both)
        expect(await panelContent(page), `after ${label}`).toEqual(kept)
      },
    })
    expect(tried).toBeGreaterThan(7)
  },
)

test.each(POPOVERS)('each change of a number for %s is one undo step', async (_, opener, fields) => {
  const page = await openSampleInEditor(web, 'empty')
  const { make, button } = createPanelControls(page, page)
  await page.evaluate(() => localStorage.setItem('mirelo-color-format', 'rgb'))
  await make([createLayerRecord('9:1', 'a', 400, 200, fields)], ['9:1'])
  const reopen = async () => {
    if ((await page.locator('.ds-popover').count()) === 0) await button(opener).click()
  }
  await reopen()
  expect(await changeEachNumber(page, '.ds-popover', { reopen })).toBeGreaterThan(1)
})
