import {
  CLIPBOARD_TYPE,
  type ClipboardFormats,
  type ClipboardPayload,
  encodeClipboardMessage,
  readClipboard,
} from '../../../../shared/clipboard/index.ts'
import { clipboardOf, type PasteMode } from '../../clipboard/clipboard-state.ts'
import { activeNonLayerSelection, deleteNonLayerSelection, isDeleteDisabled } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isExportAllowed } from '../../controller/permissions.ts'
import { warnUnlessExportAllowed } from '../../export/permission.ts'
import { isCanvasOutOfUse, isEditable } from '../../input/key-targets.ts'
import { encodeSelectedRows } from '../design-panel/selected-properties.ts'
import {
  currentPasteTarget,
  isEmptyContent,
  pasteForeignContent,
  readForeignContent,
  reportNothingPasted,
} from './foreign-content.ts'
import { holdKeysUntilPasted } from './held-keys.ts'
import { pastePayload } from './payload.ts'
import { readDrawingOrImage, readSystemClipboard, readVectorDrawing } from './system-clipboard.ts'

interface CopiedSelection {
  formats: ClipboardFormats
  /** The copied layers as an encoded message. Missing if paints or effects were copied instead. */
  layers?: Uint8Array
}

/**
 * Encodes the selection for the clipboard. Returns null if there is nothing to copy, or if the file's owner doesn't
 * allow copying.
 */
function encodeSelection(ed: EditorController, isCut = false): CopiedSelection | null {
  if (!isExportAllowed(ed)) return null
  const rows = encodeSelectedRows(ed)
  if (rows) return { formats: rows }
  // Don't cut the selected layers if the user has since selected something else that can't be cut, such as a variable.
  if (isCut && (activeNonLayerSelection(ed) || isDeleteDisabled(ed))) return null
  const layers = ed.engine.encodeSelectionKiwi({ cut: isCut })
  if (!layers?.length) return null
  const plain = ed.engine.selectionWords()
  return { formats: encodeClipboardMessage(layers, { fileKey: ed.source.fileKey ?? null, plain }), layers }
}

export const encodeForClipboard = (ed: EditorController, cut = false): ClipboardFormats | null =>
  encodeSelection(ed, cut)?.formats ?? null

/**
 * Clipboard type for a random id that identifies the last copy from this page. If a paste contains this id, the layers
 * are taken from memory, because reading them from the system's clipboard can take a second.
 */
const COPY_ID_TYPE = 'application/x-mirelo-copy'

/**
 * If the copied layers have more characters than this, they are written to the system's clipboard in one format instead
 * of two. Each format takes the page and the browser half a second.
 */
const MAX_DUPLICATED_LENGTH = 2 ** 20

/**
 * Returns what to write to the system's clipboard. Large copies are written only as HTML, which contains the same
 * layers as the application's own type.
 */
function withoutDuplicateLayers(formats: ClipboardFormats): ClipboardFormats {
  const { [CLIPBOARD_TYPE]: own = '', ...others } = formats
  return own.length > MAX_DUPLICATED_LENGTH && others['text/html']?.includes(own) ? others : formats
}

/**
 * Whether a clipboard event isn't meant for layers, but for a text field, for something over the canvas, or for text
 * that is selected on the page.
 */
const isNotForLayers = (ed: EditorController, { target }: Event) =>
  isEditable(target) ||
  isCanvasOutOfUse(ed, target) ||
  (getSelection()?.isCollapsed === false && !!String(getSelection()))

/** Copies, cuts and pastes layers while the canvas or a panel has the focus. */
export function attachClipboard(ed: EditorController): () => void {
  const end = new AbortController()
  const listen = (type: string, run: (event: ClipboardEvent) => void) =>
    document.addEventListener(
      type,
      (event) => {
        if (!ed.engine.destroyed && !event.defaultPrevented && !isNotForLayers(ed, event))
          run(event as ClipboardEvent)
      },
      { signal: end.signal },
    )
  const take = (cut: boolean) => (event: ClipboardEvent) => {
    const data = event.clipboardData
    if (!data || ed.selection.length === 0) return
    event.preventDefault()
    const copy = encodeSelection(ed, cut)
    if (!copy) return
    const { formats, layers } = copy
    const clipboard = clipboardOf(ed)
    const mark = crypto.randomUUID()
    for (const [type, text] of Object.entries(withoutDuplicateLayers(formats))) data.setData(type, text)
    data.setData(COPY_ID_TYPE, mark)
    clipboard.lastCopy = formats
    clipboard.lastLayers = layers ? { mark, layers } : null
    // Delete exactly the layers that were copied, even if single points of a path are selected.
    if (cut && !deleteNonLayerSelection(ed)) ed.engine.command('DELETE', { refs: ed.selection })
  }
  listen('copy', take(false))
  listen('cut', take(true))
  listen('paste', (event) => {
    const data = event.clipboardData
    if (!data) return
    const clipboard = clipboardOf(ed)
    const mode = clipboard.pendingPaste
    clipboard.pendingPaste = null
    // Paste events may not contain a copied drawing. The desktop app can read the rest of the clipboard; a browser
    // would have to ask the user for permission.
    const seesMore = !!window.quorix
    if (data.types.length === 0 && seesMore) {
      event.preventDefault()
      return pasteFromSystemClipboard(ed, mode)
    }
    const { lastLayers } = clipboard
    const isLast = !!lastLayers && data.getData(COPY_ID_TYPE) === lastLayers.mark
    const payload: ClipboardPayload | null = isLast
      ? { kind: 'layers', message: lastLayers.layers }
      : (readClipboard((type) => data.getData(type)) ??
        (data.types.length === 0 ? lastCopiedPayload(ed) : null))
    if (payload) {
      event.preventDefault()
      return queuePaste(ed, () => pastePayload(ed, payload, mode))
    }
    const foreign = readForeignContent((type) => data.getData(type), [...data.files])
    const mayHoldMore = seesMore && !foreign.svg && !foreign.table
    event.preventDefault()
    if (isEmptyContent(foreign) && !mayHoldMore) return void reportNothingPasted()
    const unseen = foreign.svg || foreign.table ? null : readDrawingOrImage()
    const from = currentPasteTarget(ed)
    queuePaste(ed, async () => pasteForeignContent(ed, { ...foreign, ...(await unseen) }, mode, from))
  })
  // On Linux, pressing the mouse wheel pastes the text that was last selected in any program. Allow this only in text
  // fields. If another button is still pressed, the wheel's release arrives as a `pointermove`.
  for (const type of ['pointermove', 'pointerup', 'mouseup'] as const)
    document.addEventListener(
      type,
      (event) => event.button === 1 && !isEditable(event.target) && event.preventDefault(),
      { capture: true, signal: end.signal },
    )
  // Browsers enable their own "Copy", "Cut" and "Paste" menu entries only if the page cancels these events.
  for (const type of ['beforecopy', 'beforecut', 'beforepaste'])
    listen(type, (event) => event.preventDefault())
  return () => end.abort()
}

function queuePaste(ed: EditorController, paste: () => Promise<unknown>): void {
  const clipboard = clipboardOf(ed)
  const run = () => (ed.engine.destroyed ? undefined : paste())
  clipboard.lastPaste = ed.trackLoading(clipboard.lastPaste.then(run).catch(reportError))
  holdKeysUntilPasted(ed, clipboard.lastPaste)
}

function lastCopiedPayload(ed: EditorController): ClipboardPayload | null {
  const { lastCopy } = clipboardOf(ed)
  return lastCopy && readClipboard((type) => lastCopy[type])
}

/**
 * Triggers the browser's own clipboard event on the canvas. A text field that was used before may still contain the
 * caret and would receive the event instead, so the caret is removed first.
 */
function triggerClipboardEvent(ed: EditorController, type: 'copy' | 'cut' | 'paste'): boolean {
  ed.focusCanvas()
  const caret = getSelection()
  if (caret?.isCollapsed && !isEditable(document.activeElement)) caret.removeAllRanges()
  return document.execCommand(type)
}

/**
 * Copies or cuts for a menu entry, by triggering the browser's clipboard event. If the browser doesn't allow that,
 * writes to the clipboard directly.
 */
export function copyOrCutFromMenu(ed: EditorController, isCut: boolean): void {
  if (!warnUnlessExportAllowed(ed)) return
  if (triggerClipboardEvent(ed, isCut ? 'cut' : 'copy')) return
  const formats = encodeForClipboard(ed, isCut)
  if (!formats) return
  const clipboard = clipboardOf(ed)
  clipboard.lastCopy = formats
  const blobs = ['text/html', 'text/plain'].map((type) => [type, new Blob([formats[type] ?? ''], { type })])
  const refs = ed.selection
  // Delete cut layers only after they were written to the clipboard, and only if the selection hasn't changed.
  const remove = () =>
    isCut &&
    !ed.engine.destroyed &&
    ed.selection.join() === refs.join() &&
    !deleteNonLayerSelection(ed) &&
    ed.engine.command('DELETE', { refs })
  const written = navigator.clipboard
    ?.write([new ClipboardItem(Object.fromEntries(blobs))])
    .then(remove, () => {})
  clipboard.lastPaste = Promise.all([clipboard.lastPaste, written])
}

export function pasteFromMenu(ed: EditorController, mode: PasteMode | null = null): void {
  const clipboard = clipboardOf(ed)
  clipboard.pendingPaste = mode
  const raised = triggerClipboardEvent(ed, 'paste')
  // If something other than the canvas received the event, `mode` is still pending. It must not affect the next paste.
  clipboard.pendingPaste = null
  if (raised) return
  pasteFromSystemClipboard(ed, mode)
}

function pasteFromSystemClipboard(ed: EditorController, mode: PasteMode | null): void {
  const reading = readSystemClipboard()
  const from = currentPasteTarget(ed)
  queuePaste(ed, async () => {
    const system = await reading
    // Prefer the system's clipboard: its content is newer than the last copy in this editor.
    const payload = system && readClipboard((type) => system.texts[type])
    if (payload) return pastePayload(ed, payload, mode)
    const foreign = readForeignContent((type) => system?.texts[type], system?.files ?? [])
    const artwork = foreign.svg || foreign.table ? null : await readVectorDrawing()
    const last = system || artwork ? null : lastCopiedPayload(ed)
    if (last) await pastePayload(ed, last, mode)
    else await pasteForeignContent(ed, { ...foreign, layerSize: system?.layerSize, ...artwork }, mode, from)
  })
}
