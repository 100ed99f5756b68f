import type { Frame, Page } from 'playwright-core'
import type { NodeRecord } from '../engine/index.ts'

type Fields = Record<string, unknown>

const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const paint = (r: number, g: number, b: number) => [
  { type: 'SOLID', color: { r, g, b, a: 1 }, opacity: 1, visible: true },
]

/** Returns a change that creates a layer: a rectangle on the page, unless `fields` say otherwise. */
export const createLayerRecord = (
  guid: string,
  orderKey: string,
  x: number,
  y: number,
  fields: Fields = {},
): Fields => ({
  guid,
  phase: 'CREATED',
  type: 'ROUNDED_RECTANGLE',
  name: `Layer ${guid}`,
  parentIndex: { guid: '0:1', position: orderKey },
  size: { x: 100, y: 50 },
  transform: at(x, y),
  fillPaints: paint(0.2, 0.5, 0.9),
  ...fields,
})

/**
 * Returns functions for testing the design panel. They find its fields by their accessible names, and also read the
 * engine's values to compare the panel with.
 */
export function createPanelControls(page: Page | Frame, { keyboard, mouse }: Page) {
  const panel = page.locator('.design-panel')
  const field = (label: string | RegExp) => panel.getByRole('textbox', { name: label, exact: true })
  const hands = {
    panel,
    field,
    button: (name: string | RegExp) => panel.getByRole('button', { name, exact: true }),
    async make(layers: Fields[], selected: readonly string[]) {
      await page.evaluate(
        ([nodeChanges, refs]) => {
          const { engine, frameQueue } = window.__quorixEditor!
          if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not made')
          engine.setSelection(refs)
          return frameQueue.whenDone()
        },
        [layers, selected] as const,
      )
    },
    select: (refs: readonly string[]) =>
      page.evaluate((all) => {
        const { engine, frameQueue } = window.__quorixEditor!
        engine.setSelection(all)
        return frameQueue.whenDone()
      }, refs),
    node: (ref: string): Promise<NodeRecord> =>
      page.evaluate((one) => window.__quorixEditor!.engine.readNode(one)!, ref),
    /** Returns the value of one field for each of these layers. */
    async values<Key extends keyof NodeRecord>(refs: readonly string[], key: Key) {
      return Promise.all(refs.map(async (ref) => (await hands.node(ref))[key]))
    },
    selection: () => page.evaluate(() => window.__quorixEditor!.selection),
    async type(label: string | RegExp, text: string) {
      await field(label).click({ position: { x: 4, y: 12 } })
      await field(label).fill(text)
      await keyboard.press('Enter')
    },
    /**
     * Drags a field's icon sideways without releasing the mouse button, so that the caller can release it or cancel the
     * drag. Returns the start position.
     */
    async scrub(label: string, distance: number) {
      const input = page.getByRole('textbox', { name: label, exact: true })
      const root = panel.locator('[data-ds="NumericInput"]', { has: input })
      const box = (await root.locator('[data-ds-scrub-handle]').boundingBox())!
      const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
      await mouse.move(x, y)
      await mouse.down()
      await mouse.move(x + distance, y, { steps: 5 })
      return { x, y }
    },
    undo: () =>
      page.evaluate(() => {
        const { engine, store } = window.__quorixEditor!
        const label = store.undo.undoLabel
        engine.undo()
        return label
      }),
  }
  return hands
}
