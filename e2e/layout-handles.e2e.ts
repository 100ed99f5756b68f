import { afterAll, beforeAll, expect, it } from 'vitest'
import { layer } from '../engine/fixture.ts'
import { setTrackCount, setTrackSizing, tracksOf } from '../src/shared/geometry/grid-tracks.ts'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

let app: Application
let editor: EditorControls
beforeAll(async () => {
  app = await startApplication({ settings: { theme: 'light' } })
  editor = await openEditor(app, 'Handles')
})
afterAll(() => app?.stop())

const grey = (r: number) => [{ type: 'SOLID', color: { r, g: r, b: r, a: 1 } }]

/** Creates and selects a frame at the point (400, 200) of the canvas, with some boxes of 60 × 40 in it. */
const createFrameWithBoxes = (frame: string, fields: object, boxes: number) =>
  editor.page.evaluate(
    (nodeChanges) => {
      const { engine, store } = window.__quorixEditor!
      engine.command('SELECT_ALL')
      engine.command('DELETE')
      nodeChanges[0].parentIndex!.guid = store.page
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges }, 'user')
      engine.setCamera({ x: 400, y: 200, zoom: 1 })
      engine.setSelection([nodeChanges[0].guid as string])
    },
    [
      layer(frame, '0:1', '!', { type: 'FRAME', fillPaints: grey(1), ...fields }),
      ...Array.from({ length: boxes }, (_, i) =>
        layer(`${frame}${i}`, frame, `!${i}`, { size: { x: 60, y: 40 }, fillPaints: grey(0.8) }),
      ),
    ],
  )

const read = (ref: string) =>
  editor.page.evaluate((ref) => {
    const { engine } = window.__quorixEditor!
    return { ...engine.readNode(ref), step: engine.undoState().undoLabel }
  }, ref)

const cursor = () => editor.page.evaluate(() => document.querySelector('canvas')!.style.cursor)

it('gaps and paddings are changed by dragging their handles, or typed after a click on them', async () => {
  const { keyboard, mouse } = app.window
  const row = { stackMode: 'HORIZONTAL', stackCounterSizing: 'RESIZE_TO_FIT', stackSpacing: 20 }
  await createFrameWithBoxes('7:1', { ...row, stackHorizontalPadding: 20, stackVerticalPadding: 10 }, 3)
  await editor.moveTo(490, 213)
  const plain = await cursor()
  await editor.moveTo(490, 230)
  await waitUntil('the cursor of the bar', async () => (await cursor()) !== plain)
  await editor.drag([490, 230], [501, 230])
  expect(await read('7:1')).toMatchObject({ stackSpacing: 31, step: 'Gap' })
  // The box after the second gap moves by the change of both gaps. So the gap changes by half of the drag, and the box
  // stays at the pointer
  await editor.drag([586, 230], [596, 230])
  expect(await read('7:1')).toMatchObject({ stackSpacing: 36 })
  await keyboard.press('Control+z')
  expect(await read('7:1')).toMatchObject({ stackSpacing: 31 })

  await editor.moveTo(410, 230)
  await mouse.down()
  await keyboard.down('Alt')
  await editor.moveTo(425, 230)
  expect(await read('7:1')).toMatchObject({ stackHorizontalPadding: 35, stackPaddingRight: 35 })
  await keyboard.up('Alt')
  await editor.moveTo(420, 230)
  await mouse.up()
  expect(await read('7:1')).toMatchObject({
    stackHorizontalPadding: 30,
    stackPaddingRight: 20,
    step: 'Padding',
  })

  await editor.click(505, 230)
  await waitUntil('the field', () => editor.page.evaluate(() => document.activeElement?.tagName === 'INPUT'))
  await keyboard.type('12\n')
  await waitUntil('the typed gap', async () => (await read('7:1')).stackSpacing === 12)

  await createFrameWithBoxes(
    '7:2',
    { ...row, stackWrap: 'WRAP', stackPrimarySizing: 'FIXED', size: { x: 160, y: 100 } },
    4,
  )
  await editor.drag([480, 250], [480, 260])
  expect(await read('7:2')).toMatchObject({ stackSpacing: 20, stackCounterSpacing: 30 })
})

it('rows and columns of a grid are resized, moved, added and deleted with their handles', async () => {
  const { keyboard } = app.window
  const columns = setTrackCount({}, 'columns', 3, 7).frame as EngineNodeChange
  const grid = {
    ...setTrackSizing(columns, 'columns', [0, 1, 2], { type: 'FLEX', value: 1 }),
    ...setTrackCount(columns, 'rows', 2, 7).frame,
    stackMode: 'GRID',
    stackPrimarySizing: 'FIXED',
    gridReflowEnabled: true,
    gridColumnGap: 15,
    gridRowGap: 15,
    size: { x: 330, y: 140 },
  }
  await createFrameWithBoxes('7:3', grid, 4)
  const sizes = async () =>
    tracksOf((await read('7:3')) as EngineNodeChange, 'columns').map(
      ({ sizing }) => `${sizing.value} ${sizing.type}`,
    )
  const places = () =>
    editor.page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      return engine.readNode('7:3', { childIds: true })!.childIds!.map((id) => engine.pageBox([id]))
    })
  const placed = await places()
  expect(new Set(placed.map((box) => JSON.stringify(box))).size).toBe(4)
  await editor.page.getByRole('button', { name: 'Toggle automatic positioning' }).click()
  expect((await read('7:3'))?.gridReflowEnabled).toBe(false)
  expect(await places()).toEqual(placed)
  await keyboard.press('Control+z')

  const Y = 169
  await editor.drag([500, Y], [480, Y])
  expect(await sizes()).toEqual(['80 FIXED', '1 FLEX', '1 FLEX'])
  await editor.click(745, Y)
  expect(await sizes()).toHaveLength(4)
  await keyboard.press('Control+z')

  await editor.click(550, Y)
  await keyboard.down('Shift')
  await editor.click(680, Y)
  await keyboard.up('Shift')
  await editor.drag([550, Y], [410, Y])
  expect(await sizes()).toEqual(['1 FLEX', '1 FLEX', '80 FIXED'])
  await editor.click(690, Y)
  await keyboard.press('Delete')
  expect(await sizes()).toEqual(['1 FLEX', '1 FLEX'])

  await editor.moveTo(480, Y)
  await app.window.mouse.down({ clickCount: 1 })
  await app.window.mouse.up()
  await app.window.mouse.down({ clickCount: 2 })
  await app.window.mouse.up()
  await waitUntil('the field', () => editor.page.evaluate(() => document.activeElement?.tagName === 'INPUT'))
  await keyboard.type('3fr\n')
  await waitUntil('the typed size', async () => (await sizes())[0] === '3 FLEX')
})
