import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { readColorsAt } from './paints.ts'

let app: Application
let editor: EditorControls
beforeAll(async () => {
  app = await startApplication()
  editor = await openEditor(app, 'Paths')
})
afterAll(() => app.stop())

/** Runs a function in the editor's page with its engine, and returns the result. */
const runInEngine = <T>(run: (engine: Engine) => T): Promise<T> =>
  editor.page.evaluate(`(${run})(window.__quorixEditor.engine)`) as Promise<T>

const press = (keys: string) => app.window.keyboard.press(keys)

/** Returns the bounds of everything that is drawn, as left, top, right and bottom. */
const drawnBounds = () =>
  runInEngine((engine) => {
    const { pixels } = engine.renderRegionPixels({ x: 0, y: 0, w: 900, h: 700, width: 900, height: 700 })!
    const edges = [900, 700, 0, 0]
    for (let i = 0; i < 900 * 700; i++) {
      if (Math.abs(pixels[i * 4]! - pixels[0]!) < 12) continue
      const [x, y] = [i % 900, Math.floor(i / 900)]
      edges.splice(0, 4, Math.min(edges[0]!, x), Math.min(edges[1]!, y), Math.max(edges[2]!, x), y)
    }
    return edges
  })

type Place = readonly [x: number, y: number]

/**
 * Drags with the mouse from the first point over the others. Checks that releasing the button doesn't change the
 * drawing.
 */
async function dragThrough(first: Place, ...others: Place[]) {
  await editor.moveTo(...first)
  await app.window.mouse.down()
  for (const place of others) await editor.moveTo(...place)
  const held = await drawnBounds()
  await app.window.mouse.up()
  expect(await drawnBounds()).toEqual(held)
}

const shape = () =>
  runInEngine((engine) => {
    const { refs } = engine.getSelection()
    return {
      type: engine.readNode(refs[0]!)?.type,
      box: engine.pageBox(refs),
      step: engine.undoState().undoLabel,
      segments: engine.vectorEdit?.segmentCount,
    }
  })

const stored = () => runInEngine((engine) => [...engine.encodeDocumentKiwi()].join())

async function fromMenu(...entries: (string | RegExp)[]) {
  await editor.page.getByRole('button', { name: 'Main menu' }).click()
  for (const name of entries) await editor.page.getByRole('menuitem', { name }).click()
}

it('paths are drawn, bent, cut, filled, combined, flattened, outlined and simplified, and all steps are undone', async () => {
  await runInEngine((engine) => engine.setCamera({ x: 0, y: 0, zoom: 1 }))
  await editor.click(800, 150)
  const before = await stored()
  const [GREY, PAGE] = [217, 245]
  const halves = async () => (await readColorsAt(editor.page, [500, 250], [500, 350])).map(([red]) => red)

  await press('p')
  for (const corner of [
    [400, 200],
    [600, 200],
    [600, 400],
    [400, 400],
    [400, 200],
  ] as const)
    await dragThrough(corner)
  const box = { x: 400, y: 200, width: 200, height: 200 }
  expect(await shape()).toEqual({ type: 'VECTOR', box, step: 'Add point', segments: 4 })
  expect(await runInEngine((engine) => engine.canvas!.style.cursor)).toMatch(/crosshair$/)

  await press('Shift+B')
  await dragThrough([500, 200], [500, 150])
  expect(await shape()).toMatchObject({ step: 'Bend', box: { y: expect.closeTo(150, 0) } })

  await press('c')
  await dragThrough([350, 300], [650, 300])
  expect(await shape()).toMatchObject({ step: 'Cut path', segments: 8 })

  await press('b')
  await dragThrough([500, 250])
  expect(await shape()).toMatchObject({ step: 'Fill area' })
  expect(await halves()).toEqual([GREY, PAGE])

  await press('m')
  await dragThrough([500, 250], [500, 350])
  expect(await shape()).toMatchObject({ step: 'Shape builder', segments: 6 })
  expect(await halves()).toEqual([GREY, GREY])
  await press('Escape')
  expect(await runInEngine((engine) => engine.vectorEdit)).toBeNull()

  await editor.page.getByRole('button', { name: 'Shape tools' }).click()
  await editor.page.getByRole('menu').getByText('Star').click()
  await dragThrough([520, 320], [720, 520])
  // send the star behind the path, because the union takes the stroke of the front layer
  await press('[')
  await press('Control+A')
  await press('Alt+Shift+U')
  const united = await shape()
  expect(united).toMatchObject({ type: 'BOOLEAN_OPERATION', step: 'Union' })
  const drawn = await drawnBounds()

  await press('Control+E')
  expect(await shape()).toMatchObject({ type: 'VECTOR', step: 'Flatten' })
  expect(await drawnBounds()).toEqual(drawn)

  await press('Control+Alt+O')
  expect(await shape()).toMatchObject({ type: 'VECTOR', step: 'Outline stroke' })
  // Allow a difference of 1 px, because the tips of the star are antialiased differently as an area than as a thin
  // stroke
  for (const [i, edge] of (await drawnBounds()).entries())
    expect(Math.abs(edge - drawn[i]!)).toBeLessThanOrEqual(1)

  const size = () =>
    runInEngine(
      (engine) =>
        engine.blob(engine.readNode(engine.getSelection().refs[0]!)!.vectorData!.vectorNetworkBlob!)!.length,
    )
  const intricate = await size()
  await fromMenu('Vector', /^Simplify/)
  await editor.page.getByRole('button', { name: 'Apply', exact: true }).click()
  expect(await shape()).toMatchObject({ step: 'Simplify' })
  expect(await size()).toBeLessThan(intricate)

  await waitUntil('the first step to be undone', async () => {
    await press('Control+Z')
    return !(await runInEngine((engine) => engine.undoState().canUndo))
  })
  expect(await stored()).toBe(before)
})
