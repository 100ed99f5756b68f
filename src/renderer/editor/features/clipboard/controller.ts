import {
  CLIPBOARD_TYPE,
  type ClipboardFormats,
  type ClipboardPayload,
  encodeClipboardKiwi,
  readClipboard,
} from '../../../../shared/clipboard/index.ts'
import { clipboardOf, type PasteMode } from '../../clipboard/clipboard.ts'
import { chosenBeside, deleteBeside, meansNothing } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { exportAllowed } from '../../controller/permissions.ts'
import { mayExport } from '../../export/access.ts'
import { isEditable, isOffCanvas } from '../../input/targets.ts'
import { rowsClipboardFormats } from '../design-panel/rows.ts'
import { aimOf, foreignOf, isEmpty, pasteForeign, tellNothing } from './foreign.ts'
import { keepNextKeys } from './next-keys.ts'
import { pastePayload } from './payload.ts'
import { readArtwork, readSystemClipboard, readUnseen } from './system.ts'

interface Copied {
  formats: ClipboardFormats
  /** Their message, of layers. */
  layers?: Uint8Array
}

/** The selection as the clipboard carries it; null when there is nothing to copy, or the file's owner forbids it. */
function copied(ed: EditorController, cut = false): Copied | null {
  if (!exportAllowed(ed)) return null
  const rows = rowsClipboardFormats(ed)
  if (rows) return { formats: rows }
  // what is chosen beside layers and can't be cut, such as a variable, leaves them where they are
  if (cut && (chosenBeside(ed) || meansNothing(ed))) return null
  const layers = ed.engine.encodeSelectionKiwi({ cut })
  if (!layers?.length) return null
  const plain = ed.engine.selectionWords()
  return { formats: encodeClipboardKiwi(layers, { fileKey: ed.source.fileKey ?? null, plain }), layers }
}

export const copyFormats = (ed: EditorController, cut = false): ClipboardFormats | null =>
  copied(ed, cut)?.formats ?? null

/** Tells a copy of this page by a few letters: a large one takes a second to come back from the system's clipboard. */
const MARK_TYPE = 'application/x-mirelo-copy'

/** More letters cost the page and the browser half a second each time that they go into the system's clipboard. */
const MOST_TWICE = 2 ** 20

/** What the system's clipboard gets of a copy: a large one only once, where its HTML holds the same layers. */
function toldOf(formats: ClipboardFormats): ClipboardFormats {
  const { [CLIPBOARD_TYPE]: own = '', ...others } = formats
  return own.length > MOST_TWICE && others['text/html']?.includes(own) ? others : formats
}

/** The event belongs to a field, to what stands over the canvas, or to a marked text of the page. */
const isPages = (ed: EditorController, { target }: Event) =>
  isEditable(target) ||
  isOffCanvas(ed, target) ||
  (getSelection()?.isCollapsed === false && !!String(getSelection()))

/** Copies, cuts and pastes layers when the canvas or a panel has the keyboard. */
export function attachClipboard(ed: EditorController): () => void {
  const end = new AbortController()
  const listen = (type: string, run: (event: ClipboardEvent) => void) =>
    document.addEventListener(
      type,
      (event) => {
        if (!ed.engine.destroyed && !event.defaultPrevented && !isPages(ed, event))
          run(event as ClipboardEvent)
      },
      { signal: end.signal },
    )
  const take = (cut: boolean) => (event: ClipboardEvent) => {
    const data = event.clipboardData
    if (!data || ed.selection.length === 0) return
    event.preventDefault()
    const copy = copied(ed, cut)
    if (!copy) return
    const { formats, layers } = copy
    const clipboard = clipboardOf(ed)
    const mark = crypto.randomUUID()
    for (const [type, text] of Object.entries(toldOf(formats))) data.setData(type, text)
    data.setData(MARK_TYPE, mark)
    clipboard.lastCopy = formats
    clipboard.lastLayers = layers ? { mark, layers } : null
    // what was copied goes, also while its points are edited
    if (cut && !deleteBeside(ed)) ed.engine.command('DELETE', { refs: ed.selection })
  }
  listen('copy', take(false))
  listen('cut', take(true))
  listen('paste', (event) => {
    const data = event.clipboardData
    if (!data) return
    const clipboard = clipboardOf(ed)
    const mode = clipboard.pendingPaste
    clipboard.pendingPaste = null
    // An event may show nothing of a drawing. A browser would ask the user before it showed more.
    const seesMore = !!window.quorix
    if (data.types.length === 0 && seesMore) {
      event.preventDefault()
      return pasteFromSystem(ed, mode)
    }
    const { lastLayers } = clipboard
    const isLast = !!lastLayers && data.getData(MARK_TYPE) === lastLayers.mark
    const payload: ClipboardPayload | null = isLast
      ? { kind: 'layers', message: lastLayers.layers }
      : (readClipboard((type) => data.getData(type)) ?? (data.types.length === 0 ? lastPayload(ed) : null))
    if (payload) {
      event.preventDefault()
      return inTurn(ed, () => pastePayload(ed, payload, mode))
    }
    const foreign = foreignOf((type) => data.getData(type), [...data.files])
    const mayHoldMore = seesMore && !foreign.svg && !foreign.table
    event.preventDefault()
    if (isEmpty(foreign) && !mayHoldMore) return void tellNothing()
    const unseen = foreign.svg || foreign.table ? null : readUnseen()
    const from = aimOf(ed)
    inTurn(ed, async () => pasteForeign(ed, { ...foreign, ...(await unseen) }, mode, from))
  })
  // On Linux a press of the wheel pastes the words that were marked last, in any program: only a field wants them. While
  // another button is held its release comes as a move.
  for (const type of ['pointermove', 'pointerup', 'mouseup'] as const)
    document.addEventListener(
      type,
      (event) => event.button === 1 && !isEditable(event.target) && event.preventDefault(),
      { capture: true, signal: end.signal },
    )
  // the page offers its own commands only where somebody says that there is something to copy
  for (const type of ['beforecopy', 'beforecut', 'beforepaste'])
    listen(type, (event) => event.preventDefault())
  return () => end.abort()
}

function inTurn(ed: EditorController, paste: () => Promise<unknown>): void {
  const clipboard = clipboardOf(ed)
  const run = () => (ed.engine.destroyed ? undefined : paste())
  clipboard.lastPaste = ed.arriving(clipboard.lastPaste.then(run).catch(reportError))
  keepNextKeys(ed, clipboard.lastPaste)
}

function lastPayload(ed: EditorController): ClipboardPayload | null {
  const { lastCopy } = clipboardOf(ed)
  return lastCopy && readClipboard((type) => lastCopy[type])
}

/** Raises the page's own event where the keyboard is. A field that somebody left keeps its caret, and would get it instead. */
function raise(ed: EditorController, type: 'copy' | 'cut' | 'paste'): boolean {
  ed.focusCanvas()
  const caret = getSelection()
  if (caret?.isCollapsed && !isEditable(document.activeElement)) caret.removeAllRanges()
  return document.execCommand(type)
}

/** Copy and cut for menus: through the page's own event where it raises one. */
export function copyFromMenu(ed: EditorController, cut: boolean): void {
  if (!mayExport(ed)) return
  if (raise(ed, cut ? 'cut' : 'copy')) return
  const formats = copyFormats(ed, cut)
  if (!formats) return
  const clipboard = clipboardOf(ed)
  clipboard.lastCopy = formats
  const blobs = ['text/html', 'text/plain'].map((type) => [type, new Blob([formats[type] ?? ''], { type })])
  const refs = ed.selection
  // layers go only once the clipboard has them, and only those that it has
  const remove = () =>
    cut &&
    !ed.engine.destroyed &&
    ed.selection.join() === refs.join() &&
    !deleteBeside(ed) &&
    ed.engine.command('DELETE', { refs })
  const written = navigator.clipboard
    ?.write([new ClipboardItem(Object.fromEntries(blobs))])
    .then(remove, () => {})
  clipboard.lastPaste = Promise.all([clipboard.lastPaste, written])
}

export function pasteFromMenu(ed: EditorController, mode: PasteMode | null = null): void {
  const clipboard = clipboardOf(ed)
  clipboard.pendingPaste = mode
  const raised = raise(ed, 'paste')
  // an event that went to the page itself took no notice of it
  clipboard.pendingPaste = null
  if (raised) return
  pasteFromSystem(ed, mode)
}

function pasteFromSystem(ed: EditorController, mode: PasteMode | null): void {
  const reading = readSystemClipboard()
  const from = aimOf(ed)
  inTurn(ed, async () => {
    const system = await reading
    // the editor's last copy is older than whatever the clipboard holds
    const payload = system && readClipboard((type) => system.texts[type])
    if (payload) return pastePayload(ed, payload, mode)
    const foreign = foreignOf((type) => system?.texts[type], system?.files ?? [])
    const artwork = foreign.svg || foreign.table ? null : await readArtwork()
    const last = system || artwork ? null : lastPayload(ed)
    if (last) await pastePayload(ed, last, mode)
    else await pasteForeign(ed, { ...foreign, layerSize: system?.layerSize, ...artwork }, mode, from)
  })
}
