import { getStoreClient } from '../../../../store/page/index.ts'
import { isWebApp } from '../../../boot/web-version.ts'
import type { EditorController } from '../../controller/controller.ts'
import { modeOf, setMode } from '../../controller/modes.ts'
import type { Place } from '../../controller/ui-state.ts'
import { watchFileEvents } from '../../presence/service.ts'
import { runCleanups } from '../../run-cleanups.ts'
import { reportDevModeViewOncePerHour } from './review/viewed.ts'
import { canAnnotate, closeFocusView, openStatusMenu } from './state.ts'

/**
 * Keeps track of whether a user with view-only access has a developer seat. With this seat, they may add links to
 * layers and connect components to code.
 */
function trackDeveloperSeat({ ui }: EditorController, fileKey: string): () => void {
  const { multiplayer } = getStoreClient()
  const read = async () => {
    const { role } = await multiplayer.fileState(fileKey)
    const info = role === 'viewer' ? await multiplayer.fileInfo(fileKey) : null
    ui.set({ develops: info?.access.develops === true })
  }
  // If this fails, the user is offline and couldn't save anything anyway.
  read().catch(() => {})
  return watchFileEvents(fileKey, ({ message }) => {
    if (message?.t === 'welcome') read().catch(() => {})
  })
}

/** Session storage key for the file that this browser tab shows in Dev Mode. */
const SHOWN_KEY = 'dev-mode-file'

/**
 * Opens the file in Dev Mode again after the browser tab was reloaded or the user has navigated back to it. When opened
 * normally, the file starts in design mode.
 */
function persistDevModeAcrossReloads(ed: EditorController, fileKey: string): () => void {
  const [entry] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  if (entry && entry.type !== 'navigate' && sessionStorage.getItem(SHOWN_KEY) === fileKey) setMode(ed, 'dev')
  const keep = () => {
    if (modeOf(ed) === 'dev') sessionStorage.setItem(SHOWN_KEY, fileKey)
    else sessionStorage.removeItem(SHOWN_KEY)
  }
  keep()
  return ed.ui.subscribe(keep)
}

/**
 * Opens Dev Mode's fields and menus when the engine requests them, and closes its views when the user leaves the mode.
 */
export function attachDevMode(ed: EditorController): () => void {
  const { engine, ui } = ed
  const onPage = ({ x, y, width, height }: Place): Place => {
    const { left, top } = ed.canvas?.getBoundingClientRect() ?? { left: 0, top: 0 }
    return { x: left + x, y: top + y, width, height }
  }
  const { fileKey, devMode } = ed.source
  const endKeeping = fileKey && isWebApp() ? persistDevModeAcrossReloads(ed, fileKey) : () => {}
  const looks = () => fileKey && devMode && reportDevModeViewOncePerHour(fileKey, devMode)
  let mode = ui.get().mode
  if (mode === 'dev') looks()
  const offs = [
    endKeeping,
    fileKey && devMode ? trackDeveloperSeat(ed, fileKey) : () => {},
    engine.on('ANNOTATION_OPEN', ({ ref, index, dot, ...box }) => {
      // In Dev Mode, clicking an annotation's dot only selects its layer. The canvas then shows the annotation, so the
      // editor for it must not open.
      if (dot && ui.get().mode === 'dev') return
      if (canAnnotate(ed)) ui.set({ annotationEditor: { ref, index, ...onPage(box) } })
    }),
    engine.on('MEASUREMENT_EDIT', ({ id, text, ...box }) =>
      ui.set({ measurementEditor: { id, text, ...onPage(box) } }),
    ),
    engine.on('DEV_STATUS', ({ ref, action, ...box }) => {
      if (action === 'changed') ui.set({ compare: { ref } })
      else openStatusMenu(ed, ref, onPage(box))
    }),
    ui.subscribe(() => {
      const before = mode
      mode = ui.get().mode
      if (before !== 'dev' && mode === 'dev') looks()
      if (before === 'dev' && mode !== 'dev')
        ui.set({ readyOpen: false, playground: null, codeConnect: null })
    }),
    // The text field of a measurement doesn't move with the canvas, so close it when the user pans or zooms.
    engine.on('CAMERA_CHANGED', () => {
      if (ui.get().measurementEditor) ui.set({ measurementEditor: null })
    }),
    // Close the focus view if its design was deleted.
    engine.on('STRUCTURE_CHANGED', () => {
      const { focus } = ui.get()
      if (focus && !engine.readNode(focus, { fields: ['type'] })) closeFocusView(ed)
    }),
  ]
  return () => runCleanups(offs)
}
