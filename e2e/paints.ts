/** Helpers for tests of fills, strokes and effects in the design panel. */
import type { Frame } from 'playwright-core'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import type { EditorControls } from './editor.ts'

type Fields = Partial<EngineNodeChange>

/** Adds layers to the page, scrolls to them and selects them. Returns their ids. */
export const createAndSelectLayers = (
  { page }: EditorControls,
  layers: readonly Fields[],
  zoom = 1,
): Promise<string[]> =>
  page.evaluate(
    async ([list, scale]) => {
      const { engine } = window.__quorixEditor!
      const root = engine.getSelection().pageId
      const nodeChanges = list.map((fields, i) => ({
        phase: 'CREATED' as const,
        guid: `9:${i + 1}`,
        name: `Layer ${i + 1}`,
        visible: true,
        opacity: 1,
        size: { x: 100, y: 100 },
        strokeWeight: 1,
        parentIndex: { guid: root, position: String.fromCharCode(33 + Math.floor(i / 90), 33 + (i % 90)) },
        ...fields,
      }))
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges } as never, 'user')
      const refs = nodeChanges.map(({ guid }) => guid)
      engine.setCamera({ x: 300, y: 100, zoom: scale })
      engine.setSelection(refs)
      await new Promise((done) => setTimeout(done, 100))
      await window.__quorixEditor!.frameQueue.whenDone()
      return refs
    },
    [list(layers), zoom] as const,
  )
const list = <T>(items: readonly T[]): T[] => [...items]

export const translation = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

export const solidPaint = (hexColor: string, opacity = 1) => {
  const [r, g, b] = [1, 3, 5].map((from) => Number.parseInt(hexColor.slice(from, from + 2), 16) / 255)
  return { type: 'SOLID' as const, color: { r, g, b, a: 1 }, opacity, visible: true } as NonNullable<
    Fields['fillPaints']
  >[number]
}

export const readLayer = (page: Frame, ref: string) =>
  page.evaluate((guid) => window.__quorixEditor!.engine.readNode(guid), ref)

/** Undoes one step, and returns whether there was one. */
export const undoStep = (page: Frame) => page.evaluate(() => window.__quorixEditor!.engine.undo())

/** Returns the red, green and blue values that the page shows at points of the document. */
export const readColorsAt = (page: Frame, ...points: [x: number, y: number][]): Promise<number[][]> =>
  page.evaluate((list) => {
    const { engine } = window.__quorixEditor!
    return list.map(([x, y]) => {
      const seen = engine.renderRegionPixels({ x, y, w: 1, h: 1, width: 1, height: 1 })
      return [...(seen?.pixels ?? [])].slice(0, 3)
    })
  }, points)

/** Adds a mode "Dark" in which the first variable has another colour, and switches the page to it. */
export async function addAndApplyDarkMode(
  page: Frame,
  color: { r: number; g: number; b: number; a: number },
) {
  await page.evaluate((value) => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.variableCollections()
    const [variable] = engine.variables()
    const [mode] = engine.runCommand('ADD_VARIABLE_MODE', {
      collection: collection!.id,
      name: 'Dark',
    }).created
    engine.runCommand('SET_VARIABLE_VALUE', { variable: variable!.id, mode, value })
    engine.setSelection([])
  }, color)
  await page.click('[aria-label="Apply variable mode"]')
  await page.locator('[role=menuitem]').first().hover()
  await page.click('[role^=menuitem]:has-text("Dark")')
}
