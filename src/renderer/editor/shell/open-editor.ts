import { type Camera, type Engine, OK } from '../../../../engine/index.ts'
import { size } from '../../../shared/design/tokens.ts'
import { t } from '../../../shared/i18n/index.ts'
import { releaseMemoryReserve } from '../../../shared/memory-reserve.ts'
import type { EngineMessage, Message } from '../../../shared/schema/index.ts'
import { attachKeyboardHandlers, runCommandWhileTyping } from '../commands/keyboard.ts'
import { syncViewportInsets } from '../controller/canvas-facades.ts'
import { EditorController } from '../controller/controller.ts'
import { EngineStore } from '../controller/engine-store.ts'
import { applyModeToEngine } from '../controller/modes.ts'
import { followPreferencesOfOtherTabs, syncPreferencesWithAccount } from '../controller/preferences.ts'
import type { EditorUiState } from '../controller/ui-state.ts'
import { syncViewOptions } from '../controller/view-options.ts'
import { addMissingPlaceholdersWhenIdle } from '../images/placeholders.ts'
import { attachCanvasInput } from '../input/index.ts'
import type { PreparedDocument } from '../load/document.ts'
import { isJournalShort } from '../load/engine-document.ts'
import { attachFeatures, type EditorParts } from '../registry.ts'
import { runCleanups } from '../run-cleanups.ts'
import { applyFontScope, planFontLoading, requestFonts } from '../session/document-fonts.ts'
import { repairLostLayersWhenSynced } from '../session/lost-layers.ts'
import { RemoteChangeApplier } from '../session/remote-applier.ts'
import { nextFrame, nextTask, whenIdle } from '../session/scheduling.ts'
import { autosaveSnapshots } from '../session/snapshot.ts'
import {
  autosaveUiState,
  persistUndoHistory,
  rememberPageCameras,
  restoreUiState,
  zoomToArrivingLayers,
} from '../session/stored-view.ts'
import { autosaveThumbnails } from '../session/thumbnail.ts'
import { persistUnfinishedPaths } from '../session/unfinished-paths.ts'
import type { DocumentSource } from '../source/document-source.ts'
import { takePreparedCanvas } from './prepared-canvas.ts'

/** The first view of a file that was never open before. "fit" shows all layers of the page. */
export type InitialView = 'fit' | { zoom: number; at: { x: number; y: number } }

export interface SetUpOptions {
  theme: 'LIGHT' | 'DARK'
  initialView: InitialView
  ui?: Partial<EditorUiState>
  /**
   * Called when the document has been drawn for the first time. What this function renders appears in the same frame.
   */
  onPicture?: () => void
  /** Called when the document is visible on the screen. Panels and tools are set up after that. */
  onFirstFrame?: () => void
}

export interface OpenEditor {
  ed: EditorController
  close(): void
}

const FONTS_IDLE_MS = 300
const PAINTED_POLL_MS = 200

/** Collects cleanup functions, and calls them in reverse order. */
class CleanupList {
  #ends: (() => void)[] = []
  add(end: () => void) {
    this.#ends.push(end)
  }
  end() {
    runCleanups(this.#ends)
  }
}

/**
 * Opens a document in a new canvas, which is added to `containers.area`. If `signal` is aborted, everything is removed
 * again and the result is null.
 */
export async function openEditor(
  source: DocumentSource,
  containers: Omit<EditorParts, 'canvas'>,
  options: SetUpOptions,
  signal: AbortSignal,
): Promise<OpenEditor | null> {
  const started = new CleanupList()
  try {
    // read the document again if it has changed since, for example in an editor that used the same source before
    await source.renew?.()
    if (signal.aborted) return null
    const prepared = source.prepare?.('kiwi')
    started.add(applyFontScope(source))

    // the engine is paused, so it draws no frame before the view is in the right position
    const { canvas, engine } = await takePreparedCanvas()
    started.add(() => {
      engine.destroy()
      canvas.remove()
    })
    // decompress, load and draw in separate tasks, because a single long one would block the page
    if (prepared) await nextTask()
    if (signal.aborted) return endStarted(started)
    engine.setSessionID(source.sessionID)
    engine.setTheme(options.theme)
    // listen before loading, because repairs that the engine makes while it loads must be saved, too
    started.add(forwardChangesToSource(engine, source))

    const shownPage = source.uiState?.currentPageId
    const askForFonts = () =>
      void prepared?.facts.then((facts) => {
        if (!signal.aborted) started.add(requestFonts(planFontLoading(facts, shownPage), { prefetch: true }))
      })
    // The engine itself requests the fonts of the text that it draws. The document's other fonts are only preloaded. If
    // they aren't listed yet, that means reading the document again, so it waits until the editor is visible.
    const replayed = prepared && isReplayed(prepared)
    if (prepared) {
      if (!replayed) askForFonts()
      await loadPreparedDocument(engine, prepared, shownPage, signal)
    } else {
      const document = await source.load()
      if (!signal.aborted) requireOk(engine.load(document))
    }
    source.noteLoaded?.()
    if (prepared) await nextTask()
    if (signal.aborted) return endStarted(started)

    const parts = { ...containers, canvas }
    canvas.tabIndex = 0
    canvas.setAttribute('aria-label', t('Canvas'))
    containers.area.prepend(canvas)
    const store = new EngineStore(engine)
    started.add(() => store.dispose())
    const ed = new EditorController(engine, store, source, options.ui)
    started.add(() => ed.dispose())
    // start with the size of the canvas and the areas that panels cover, because the initial view depends on both
    started.add(attachCanvasInput(ed, parts.canvas, (event) => runCommandWhileTyping(ed, event)))
    started.add(syncViewportInsets(engine, parts.canvas, parts.view))
    // the expected height of the toolbar, which reports its real height later
    engine.setBottomBar(size.toolbar + size['toolbar-bottom'])
    started.add(syncViewOptions(ed))
    // the first frame requests images, so the image service must be ready
    started.add(ed.images.attach())
    started.add(addMissingPlaceholdersWhenIdle(ed))
    if (!restoreUiState(ed)) {
      setInitialView(engine, options.initialView, parts.view)
      if (options.initialView === 'fit') started.add(zoomToArrivingLayers(ed))
    }
    engine.frameNow()
    if (!signal.aborted) options.onPicture?.()
    releaseMemoryReserve()
    await nextFrame()
    engine.setPaused(false)
    if (signal.aborted) return endStarted(started)
    options.onFirstFrame?.()
    attachServices(ed, parts, started)
    if (replayed) started.add(whenPaintedAndIdle(engine, askForFonts))
    return { ed, close: () => started.end() }
  } catch (error) {
    started.end()
    if (signal.aborted) return null
    throw error
  }
}

/** Runs a function once the whole view has been painted and the page is idle. Returns a function that cancels this. */
function whenPaintedAndIdle(engine: Engine, run: () => void): () => void {
  let cancelIdle = () => {}
  const timer = setInterval(() => {
    if (engine.stats().unfinished) return
    clearInterval(timer)
    cancelIdle = whenIdle(run, FONTS_IDLE_MS)
  }, PAINTED_POLL_MS)
  return () => {
    clearInterval(timer)
    cancelIdle()
  }
}

function endStarted(started: CleanupList): null {
  started.end()
  return null
}

function requireOk(status: number) {
  if (status !== OK) throw new Error(`The document couldn't be read (${status})`)
}

async function loadPreparedDocument(
  engine: Engine,
  prepared: PreparedDocument,
  pageId: string | null | undefined,
  signal: AbortSignal,
) {
  // if the journal is short, the engine replays it itself, which is faster than waiting for the worker
  const bytes = isReplayed(prepared) ? null : (await prepared.document).bytes
  if (!signal.aborted) loadIntoEngine(engine, prepared, bytes, pageId ? { page: pageId } : {})
}

const isReplayed = ({ raw }: PreparedDocument) =>
  !!raw && isJournalShort(raw.frames.map((message) => ({ message })))

function loadIntoEngine(
  engine: Engine,
  prepared: PreparedDocument,
  bytes: Uint8Array | null,
  options: Parameters<Engine['loadKiwi']>[1],
) {
  const { raw } = prepared
  if (raw && isReplayed(prepared)) {
    requireOk(engine.loadKiwi(raw.snapshot, options))
    for (const frame of raw.frames) {
      // skip a change that can't be read, otherwise the file couldn't be opened any more
      const status = engine.applyChangesKiwi(frame, 'load')
      if (status !== OK) console.warn('[editor] a change was set aside', status)
    }
    return
  }
  if (!bytes) throw new Error("The document couldn't be prepared")
  requireOk(engine.loadKiwi(bytes, options))
}

/** Passes every committed change to the document source, which saves it. */
function forwardChangesToSource(engine: Engine, source: DocumentSource): () => void {
  return engine.on('DOCUMENT_CHANGED', (event) => {
    const { kind, label, bytes, plain } = event
    const message = {
      type: 'NODE_CHANGES',
      sessionID: source.sessionID,
      // a getter, so that the change is only decoded if the source reads it
      get nodeChanges() {
        return engine.changesOf(event)
      },
    } as EngineMessage
    source.onChanges(message, { kind, label, bytes, plain, decoded: () => event.message as Message })
  })
}

function setInitialView(engine: Engine, view: InitialView, element: HTMLElement) {
  if (view === 'fit') return void engine.command('ZOOM_TO_FIT')
  const { zoom, at } = view
  const { width, height } = element.getBoundingClientRect()
  const camera: Camera = { zoom, x: width / 2 - at.x * zoom, y: height / 2 - at.y * zoom }
  engine.setCamera(camera)
}

function attachServices(ed: EditorController, parts: EditorParts, cleanups: CleanupList) {
  const { engine, source } = ed
  cleanups.add(subscribeToRemoteChanges(ed))
  cleanups.add(repairLostLayersWhenSynced(ed))
  cleanups.add(persistUndoHistory(ed))
  cleanups.add(persistUnfinishedPaths(ed))
  cleanups.add(autosaveUiState(ed))
  cleanups.add(rememberPageCameras(ed))
  cleanups.add(autosaveThumbnails(ed))
  cleanups.add(autosaveSnapshots(ed))

  applyModeToEngine(ed)
  // if the graphics context fails, the engine continues with a new canvas, so track gestures there
  let untrack = ed.attachGestureTracking(parts.canvas)
  const off = engine.onCanvasChange((canvas) => {
    untrack()
    untrack = ed.attachGestureTracking(canvas)
  })
  cleanups.add(() => {
    off()
    untrack()
  })
  cleanups.add(followPreferencesOfOtherTabs(ed))
  void syncPreferencesWithAccount(ed)
  cleanups.add(attachFeatures(ed, parts))
  // last, so that features receive keys before the keyboard shortcuts do
  cleanups.add(attachKeyboardHandlers(ed))
  const { libraries } = source
  const nameFile = () => {
    const { key, ...names } = libraries?.names() ?? { key: source.fileKey ?? '', isLibrary: false }
    engine.setFileKey(key, names)
  }
  nameFile()
  if (libraries) cleanups.add(libraries.onChange(({ type }) => type === 'key' && nameFile()))
}

/** Delay before the document is reloaded again after a failure, in ms. */
const RELOAD_DELAY_MS = 3000
/** How long the user must pause before their document is replaced by the reloaded one, in ms. */
const USER_PAUSE_MS = 300

/** Applies other people's changes to the document. If that fails, the document is reloaded from the store. */
function subscribeToRemoteChanges(ed: EditorController): () => void {
  const { engine, source } = ed
  if (!source.onExternalChanges) return () => {}
  let reading = false
  let retry: ReturnType<typeof setTimeout> | undefined
  const readAgain = async (reason: unknown) => {
    if (reading || engine.destroyed) return
    reading = true
    clearTimeout(retry)
    console.warn('editor: reading the document again', reason)
    // changes that arrive now must be applied to the reloaded document, not to the old one
    applier.pause()
    let ownAt = 0
    const off = engine.on('DOCUMENT_CHANGED', () => {
      ownAt = performance.now()
    })
    const isBusy = () => performance.now() - ownAt < USER_PAUSE_MS || !!engine.textEdit?.composing
    try {
      for (;;) {
        // Wait until the user pauses, but don't interrupt text editing. Otherwise, the next typed characters would
        // trigger keyboard shortcuts.
        if (!(await ed.whenFree(isBusy))) return
        const begun = performance.now()
        await source.renew?.(true)
        const prepared = source.prepare?.('kiwi')
        if (!prepared) return
        const { bytes } = await prepared.document
        if (engine.destroyed) return
        // Text editing can continue in the reloaded document. End all other kinds of editing now, although this may
        // change the document again.
        if (ownAt < begun && engine.idle() && !engine.textEdit) engine.setViewerMode(true)
        // the user has changed something since the document was read, and the reloaded document would lack it, so read
        // it again
        if (ownAt >= begun || !engine.idle() || engine.textEdit?.composing) continue
        engine.together(() => {
          const camera = engine.getCamera()
          const { page, selection } = ed.store
          loadIntoEngine(engine, prepared, bytes, { ...(page && { page }), again: true })
          source.noteLoaded?.()
          engine.setCamera(camera)
          if (!engine.textEdit)
            engine.setSelection(selection.refs.filter((ref) => engine.readNode(ref, { fields: [] })))
        })
        applier.resumeAfter(source.knownHeadSeq ?? 0)
        return
      }
    } catch (error) {
      // the store may be restarting, so try again later
      retry = setTimeout(() => void readAgain(error), RELOAD_DELAY_MS)
    } finally {
      off()
      reading = false
      applyModeToEngine(ed)
    }
  }
  const applier = new RemoteChangeApplier(engine, source, (error) => void readAgain(error))
  const off = source.onExternalChanges(
    (change) => applier.push(change),
    () => void readAgain('some changes are no longer kept'),
  )
  return () => {
    off()
    clearTimeout(retry)
    applier.stop()
  }
}
