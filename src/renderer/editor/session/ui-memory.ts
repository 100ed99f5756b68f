import type { Camera } from '../../../../engine/index.ts'
import type { PageUi } from '../../../shared/store/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { deferredListener } from '../controller/hooks.ts'
import { whenIdle } from './idle.ts'

const WIDTHS_MS = 400

interface KeptPage extends PageUi {
  viewport?: Camera
  /** Width and height of the page that the camera was kept for. */
  room?: [width: number, height: number]
  selection?: string[]
}

/** What was in the middle stays there, as when a window is resized: a new window may still be on its way to its size. */
function middled({ x, y, zoom }: Camera, [width, height] = [innerWidth, innerHeight]): Camera {
  return { x: x + Math.round((innerWidth - width) / 2), y: y + Math.round((innerHeight - height) / 2), zoom }
}

/** Brings back page, selection, camera and panel widths; whether there was a camera. */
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
  const page = kept.pages?.[engine.getSelection().pageId] as KeptPage | undefined
  if (page?.selection?.length)
    engine.setSelection(page.selection.filter((id) => engine.readNode(id, { fields: ['name'] })))
  if (!page?.viewport || !(page.viewport.zoom > 0)) return false
  engine.setCamera(middled(page.viewport, page.room))
  return true
}

/** Keeps page, selection, camera and panel widths with the file. */
export function trackUiState(ed: EditorController): () => void {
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
  // a hidden page draws no frames, and a tab may be closed right after a change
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

/** A file's newest layers may come so long after the file itself. */
const ARRIVING_MS = 4000

/** A page that was empty when it opened shows all that comes from the others then, until somebody begins to work on it. */
export function fitArrivals({ engine, store }: Pick<EditorController, 'engine' | 'store'>): () => void {
  const { page } = store
  if (engine.readNode(page, { fields: [], childIds: true })?.childIds?.length) return () => {}
  let shown = { ...engine.getCamera() }
  const end = () => {
    clearTimeout(timer)
    for (const off of offs.splice(0)) off()
  }
  const fit = deferredListener(() => {
    if (!offs.length || engine.destroyed) return
    if (store.page !== page || !same(engine.getCamera(), shown)) return end()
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
/** Steps over thousands of layers take a while to encode, so that begins in the moments before. */
const UNDO_AHEAD_MS = 600
const UNDO_SLICE_MS = 4

/** Undo works across a reopen, and after a crash. */
export function trackUndoHistory(ed: EditorController): () => void {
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
      if (!ed.handsBusy && !engine.destroyed && engine.prepareUndoHistory(UNDO_SLICE_MS)) prepare()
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
        cancelIdle = whenIdle(() => (ed.handsBusy ? keepLater() : keep()), UNDO_IDLE_MS)
      }, UNDO_QUIET_MS - UNDO_AHEAD_MS)
    }, UNDO_AHEAD_MS)
  }
  const offs = [
    engine.on('DOCUMENT_CHANGED', keepLater),
    // the history is given back at the document it was kept for: written anew when the file closes
    engine.on('PEER_CHANGED', () => {
      behind = true
    }),
  ]
  // a tab may be closed right after its last change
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

const same = (a: Camera, b: Camera) => a.x === b.x && a.y === b.y && a.zoom === b.zoom

/** Where a new file's page begins, too. */
const ORIGIN: Camera = { x: 0, y: 0, zoom: 1 }

/** Each page is shown again where it was left, if there was something; any other shows all that is on it. */
export function attachPageCameras(ed: Pick<EditorController, 'engine' | 'store' | 'source'>): () => void {
  const { engine, store } = ed
  const isEmpty = (id: string) => !engine.readNode(id, { fields: [], childIds: true })?.childIds?.length
  const cameras = new Map<string, Camera>()
  for (const [page, kept] of Object.entries(ed.source.uiState?.pages ?? {})) {
    const { viewport, room } = kept as KeptPage
    if (viewport && viewport.zoom > 0) cameras.set(page, middled(viewport, room))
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
      // a jump to a layer placed the view for the new page already
      if (!same(engine.getCamera(), last)) return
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
