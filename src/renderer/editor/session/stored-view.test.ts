/*
 * Checks how a file's view is set up on opening: from the stored camera, adapted to the window's
 * size, or by fitting layers that arrive on an empty page. The first test uses stubs, the second a
 * real test editor.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import type { EditorController } from '../controller/controller.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { restoreUiState, zoomToArrivingLayers } from './stored-view.ts'

afterEach(() => vi.unstubAllGlobals())

// The second window is 390 px narrower and 180 px lower than the stored one, so the camera moves
// by half of that: 300 - 195 = 105 and 100 - 90 = 10.
test.each([
  ['the same size', [1440, 880], { x: 300, y: 100, zoom: 2 }],
  ['a window that has yet to grow', [1050, 700], { x: 105, y: 10, zoom: 2 }],
])('a file is shown where it was left: %s', (_, [innerWidth, innerHeight], expected) => {
  vi.stubGlobal('innerWidth', innerWidth)
  vi.stubGlobal('innerHeight', innerHeight)
  const setCamera = vi.fn()
  const kept = { viewport: { x: 300, y: 100, zoom: 2 }, room: [1440, 880] }
  const ed = {
    engine: { setCamera, getSelection: () => ({ pageId: '0:1' }) },
    store: { pages: [] },
    ui: { set() {} },
    source: { uiState: { currentPageId: null, pages: { '0:1': kept } } },
  }
  expect(restoreUiState(ed as unknown as EditorController)).toBe(true)
  expect(setCamera).toHaveBeenCalledWith(expected)
})

test('fits other people’s new layers into the view of an empty page, until the user moves the view', async () => {
  const ed = await createTestEditor(documentOf())
  ed.engine.setViewport(1000, 800, 1, 1000, 800)
  const end = zoomToArrivingLayers(ed)
  const arrive = async (guid: string, size: number) => {
    const nodeChanges = [layer(guid, '0:1', guid, { size: { x: size, y: size } })]
    ed.engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 9, nodeChanges }, 'peer')
    // The fit is put off to a microtask, so the camera is read only after it.
    await Promise.resolve()
    return ed.engine.getCamera()
  }
  const first = await arrive('9:1', 3000)
  expect(first.zoom).toBeLessThan(1)
  expect((await arrive('9:2', 9000)).zoom).toBeLessThan(first.zoom)
  // Differs from the camera that the last fit left, which ends the fitting.
  ed.engine.setCamera({ x: 5, y: 5, zoom: 1 })
  expect(await arrive('9:3', 20_000)).toEqual({ x: 5, y: 5, zoom: 1 })
  end()
})
