import type { Camera } from '../../../../engine/index.ts'
import type { PageUi } from '../../../shared/store/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { debounceToMicrotask } from '../controller/hooks.ts'
import { whenIdle } from './scheduling.ts'

const WIDTHS_MS = 400

/** The user's stored view of a page, including the camera and the selection. */
interface StoredPageView extends PageUi {
  viewport?: Camera
  /** Width and height of the window in which `viewport` was stored, in px. */
  room?: [width: number, height: number]
  selection?: string[]
}

/**
 * Adapts a stored camera to the current size of the window, so that the same point of the page is in the centre. The
 * size can differ because a new window may not have reached its final size yet.
 */
function cameraForWindow({ x, y, zoom }: Camera, [width, height] = [innerWidth, innerHeight]): Camera {
  return { x: x + Math.round((innerWidth - width) / 2), y: y + Math.round((innerHeight - height) / 2), zoom }
}

/**
 * Restores the current page, the selection, the camera and the widths of panels as they were when the file was closed.
 * Returns whether there was a stored camera.
 */
export function restoreUiState(ed: EditorController): boolean {
  const { engine, store } = ed
  const kept = ed.source.uiState
  if (!kept) return false
  const { currentPageId, leftPanelWidth = 0, rightPanelWidth = 0, rulers } = kept
  if (currentPageId && store.pages.some((page) => page.guid === currentPageId))
    engine.setCurrentPage(currentPageId)
  ed.ui.set({
    ...(leftPanelWidth > 0 ? { leftWidth: leftPanelWidth } : {}),
    ...(rightPanelWidth > 0 ? { rightWidth: rightPanelWidth } : {}),
    ...(typeof rulers === 'boolean' ? { rulers } : {}),
  })
  const page = kept.pages?.[engine.getSelection().pageId] as StoredPageView | undefined
  if (page?.selection?.length)
    engine.setSelection(page.selection.filter((id) => engine.readNode(id, { fields: ['name'] })))
  if (!page?.viewport || !(page.viewport.zoom > 0)) return false
  engine.setCamera(cameraForWindow(page.viewport, page.room))
  return true
}

/** Stores the current page, the selection, the camera and the widths of panels with the file, whenever they change. */
export function autosaveUiState(ed: EditorController): () => void {
  const { engine, source, store } = ed
  if (!source.setUiState) return () => {}
  const pages = { ...source.uiState?.pages }
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const write = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    frame = 0
    timer = undefined
    if (engine.destroyed) return
    const { leftWidth, rightWidth } = ed.ui.get()
    const room = [innerWidth, innerHeight]
    pages[store.page] = { viewport: store.camera, room, selection: store.selection.refs }
    source.setUiState?.({
      currentPageId: store.page,
      pages: { ...pages },
      leftPanelWidth: leftWidth,
      rightPanelWidth: rightWidth,
    })
  }
  const schedule = () => {
    frame ||= requestAnimationFrame(write)
  }
  let shown = ed.ui.get()
  const offs = [
    store.subscribe('camera', schedule),
    store.subscribe('selection', schedule),
    store.subscribe('page', schedule),
    ed.ui.subscribe(() => {
      const before = shown
      shown = ed.ui.get()
      if (shown.rulers !== before.rulers) source.setUiState?.({ rulers: shown.rulers })
      if (shown.leftWidth === before.leftWidth && shown.rightWidth === before.rightWidth) return
      clearTimeout(timer)
      timer = setTimeout(schedule, WIDTHS_MS)
    }),
  ]
  // Write pending changes at once when the tab may be about to close. The scheduled frame or timer might come too late,
  // and a hidden page gets no frames.
  const writeDue = async () => {
    if (frame || timer !== undefined) write()
  }
  ed.beforeFlush.add(writeDue)
  return () => {
    for (const off of offs) off()
    ed.beforeFlush.delete(writeDue)
    void writeDue()
  }
}

/** How long after opening a file its latest layers may still arrive from the service, in ms. */
const ARRIVING_MS = 4000

/**
 * Fits the view to layers that arrive from other people, if the page was empty when the file was opened. Stops when the
 * user moves the view or edits something.
 */
export function zoomToArrivingLayers({
  engine,
  store,
}: Pick<EditorController, 'engine' | 'store'>): () => void {
  const { page } = store
  if (engine.readNode(page, { fields: [], childIds: true })?.childIds?.length) return () => {}
  let shown = { ...engine.getCamera() }
  const end = () => {
    clearTimeout(timer)
    for (const off of offs.splice(0)) off()
  }
  const fit = debounceToMicrotask(() => {
    if (!offs.length || engine.destroyed) return
    if (store.page !== page || !isSameCamera(engine.getCamera(), shown)) return end()
    engine.command('ZOOM_TO_FIT')
    shown = { ...engine.getCamera() }
  })
  const offs = [
    engine.on('PEER_CHANGED', fit),
    engine.on('DOCUMENT_CHANGED', ({ kind }) => {
      if (kind !== 'SYSTEM') end()
    }),
  ]
  const timer = setTimeout(end, ARRIVING_MS)
  return end
}

const UNDO_QUIET_MS = 1000
const UNDO_IDLE_MS = 2000
/**
 * Time after a change before its undo step is encoded, in ms. Steps with thousands of layers take a while to encode, so
 * this begins before the history is stored.
 */
const UNDO_AHEAD_MS = 600
const UNDO_SLICE_MS = 4

/**
 * Stores the undo history with the file, so that undo still works after the file is reopened or the application has
 * crashed.
 */
export function persistUndoHistory(ed: EditorController): () => void {
  const { engine, source } = ed
  const kept = source.undoHistory
  if (kept?.length && !engine.importUndoHistory(kept)) {
    console.warn("undo history: the last session's couldn't be read")
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancelIdle = () => {}
  let behind = false
  const keep = () => {
    if (!source.keepUndoHistory || engine.destroyed) return
    behind = false
    try {
      const bytes = engine.exportUndoHistory()
      source.keepUndoHistory(bytes.length > 0 ? bytes : null)
    } catch (error) {
      console.warn("undo history: couldn't keep it", error)
    }
  }
  const prepare = () => {
    cancelIdle = whenIdle(() => {
      if (!ed.isUserDragging && !engine.destroyed && engine.prepareUndoHistory(UNDO_SLICE_MS)) prepare()
    }, UNDO_IDLE_MS)
  }
  const keepLater = () => {
    behind = true
    clearTimeout(timer)
    cancelIdle()
    timer = setTimeout(() => {
      prepare()
      timer = setTimeout(() => {
        cancelIdle()
        cancelIdle = whenIdle(() => (ed.isUserDragging ? keepLater() : keep()), UNDO_IDLE_MS)
      }, UNDO_QUIET_MS - UNDO_AHEAD_MS)
    }, UNDO_AHEAD_MS)
  }
  const offs = [
    engine.on('DOCUMENT_CHANGED', keepLater),
    // Another person's change makes the stored history unusable, because it only fits the document with which it was
    // stored. Store the history again before the file closes.
    engine.on('PEER_CHANGED', () => {
      behind = true
    }),
  ]
  // Store the latest history at once, because the tab may be closed before the timer has done so.
  const keepNow = async () => {
    if (behind) keep()
  }
  ed.beforeFlush.add(keepNow)
  return () => {
    for (const off of offs) off()
    ed.beforeFlush.delete(keepNow)
    clearTimeout(timer)
    cancelIdle()
    keep()
  }
}

const isSameCamera = (a: Camera, b: Camera) => a.x === b.x && a.y === b.y && a.zoom === b.zoom

/** The camera of an empty page, which is also that of a new file. */
const ORIGIN: Camera = { x: 0, y: 0, zoom: 1 }

/**
 * Restores a page's last camera when the user returns to it. On a page without one, all layers are fitted into the
 * view.
 */
export function rememberPageCameras(ed: Pick<EditorController, 'engine' | 'store' | 'source'>): () => void {
  const { engine, store } = ed
  const isEmpty = (id: string) => !engine.readNode(id, { fields: [], childIds: true })?.childIds?.length
  const cameras = new Map<string, Camera>()
  for (const [page, kept] of Object.entries(ed.source.uiState?.pages ?? {})) {
    const { viewport, room } = kept as StoredPageView
    if (viewport && viewport.zoom > 0) cameras.set(page, cameraForWindow(viewport, room))
  }
  let page = store.page
  let last = { ...engine.getCamera() }
  cameras.set(page, last)
  const offs = [
    store.subscribe('camera', () => {
      if (engine.destroyed) return
      last = { ...store.camera }
      cameras.set(page, last)
    }),
    store.subscribe('page', () => {
      if (engine.destroyed || store.page === page) return
      if (isEmpty(page)) cameras.delete(page)
      page = store.page
      // If the camera has moved together with the page change, the user jumped to a certain layer. Don't move it again.
      if (!isSameCamera(engine.getCamera(), last)) return
      const known = cameras.get(page)
      if (known) engine.setCamera(known)
      else if (isEmpty(page)) engine.setCamera(ORIGIN)
      else engine.command('ZOOM_TO_FIT')
      last = { ...engine.getCamera() }
      cameras.set(page, last)
    }),
  ]
  return () => offs.forEach((off) => void off())
}
