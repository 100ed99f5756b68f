/*
 * Checks that restoring a file's stored view gives the engine the kept camera, shifted when the
 * window's size differs from the kept one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { EditorController } from '../controller/controller.ts'
import { restoreUiState } from './ui-memory.ts'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['the same size', [1440, 880], { x: 300, y: 100, zoom: 2 }],
  ['a window that has yet to grow', [1050, 700], { x: 105, y: 10, zoom: 2 }],
])('a file is shown where it was left: %s', (_, [innerWidth, innerHeight], expected) => {
  vi.stubGlobal('innerWidth', innerWidth)
  vi.stubGlobal('innerHeight', innerHeight)
  const setCamera = vi.fn()
  // Half the size difference shifts the camera: (1050 - 1440) / 2 = -195 turns x 300 into 105, and
  // (700 - 880) / 2 = -90 turns y 100 into 10.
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
