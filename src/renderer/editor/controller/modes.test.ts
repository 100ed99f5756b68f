/*
 * Checks which UI state `setMode` leaves behind and what it passes to the engine. The editor is a
 * stub with a real `Store` and mocked engine methods. No mode providers are registered here, so
 * the engine gets the default values that depend only on the UI state.
 */
import { expect, test, vi } from 'vitest'
import type { EditorController } from './controller.ts'
import { setMode } from './modes.ts'
import { Store } from './store.ts'
import { type EditorMode, type EditorUiState, initialUiState } from './ui-state.ts'

const editor = (ui: Partial<EditorUiState>, editorType: 'design' | 'buzz' = 'design') => {
  const calls = {
    setViewerMode: vi.fn(),
    setAnnotationView: vi.fn(),
    setAnnotationFilter: vi.fn(),
    setMotion: vi.fn(),
  }
  // `on` has to return a function, because `setMode` calls it to stop watching when the timeline
  // is turned off.
  const ed = {
    ui: new Store<EditorUiState>({ ...initialUiState(''), ...ui }),
    source: { editorType },
    engine: { ...calls, destroyed: false, on: () => () => {} },
    store: { invalidateAllNodes: vi.fn() },
    focusCanvas: vi.fn(),
  } as unknown as EditorController
  return { ed, ...calls }
}

test.each([
  ['file', 'social', 'design', 'agents'],
  ['file', 'social', 'buzz', 'agents'],
  ['brands', 'social', 'buzz', 'brands'],
  ['templates', 'design', 'design', 'file'],
  ['assets', 'draw', 'design', 'assets'],
])(
  'from the left tab %s, entering %s mode in a %s file leads to the tab %s',
  (railTab, mode, kind, shown) => {
    // Starts in a different mode than the one being entered, because `setMode` returns early if
    // the mode stays the same.
    const { ed } = editor({ railTab, mode: mode === 'social' ? 'design' : 'social' }, kind as 'design')
    setMode(ed, mode as EditorMode)
    expect(ed.ui.get()).toMatchObject({ mode, railTab: shown })
  },
)

test('leaving motion mode stops playback at its current time; dev mode is read-only; choosing the current mode again does nothing', () => {
  const motion = { timeUs: 5, autoKeyframe: true, playing: true }
  const { ed, setViewerMode, setMotion } = editor({ mode: 'motion', motion })
  setMode(ed, 'motion')
  setMode(ed, 'dev')
  expect(ed.ui.get().motion).toEqual({ ...motion, playing: false })
  expect(setViewerMode.mock.lastCall?.[0]).toBe(true)
  expect(setMotion.mock.lastCall?.[0]).toMatchObject({ on: false, timeUs: 5 })
  setMode(ed, 'motion')
  expect(setViewerMode.mock.lastCall?.[0]).toBe(false)
  // Of the four calls of `setMode`, the first changes nothing and must not reach the engine.
  expect(setViewerMode).toHaveBeenCalledTimes(2)
})
