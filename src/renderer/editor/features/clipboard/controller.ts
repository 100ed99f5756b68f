import {
  type ClipboardFormats,
  type ClipboardPayload,
  encodeClipboardKiwi,
  readClipboard,
} from '../../../../shared/clipboard/index.ts'
import type { EditorController, PasteMode } from '../../controller/controller.ts'
import { inOverlay, isEditable } from '../../input/targets.ts'
import { pastableText, pasteForeign, readClipboardImage } from './foreign.ts'
import { pastePayload } from './payload.ts'

/** The selection as the clipboard carries it; null when there is nothing to copy. */
export function copyFormats(ed: EditorController, cut = false): ClipboardFormats | null {
  const bytes = ed.engine.encodeSelectionKiwi({ cut })
  return bytes?.length ? encodeClipboardKiwi(bytes, { fileKey: ed.source.fileKey ?? null }) : null
}

/** The event belongs to a field, a dialog or a marked text of the page. */
const isPages = ({ target }: Event) =>
  isEditable(target) ||
  inOverlay(target) ||
  (getSelection()?.isCollapsed === false && !!String(getSelection()))

/** Copies, cuts and pastes layers when the canvas or a panel has the keyboard. */
export function attachClipboard(ed: EditorController): () => void {
  const end = new AbortController()
  const listen = (type: string, run: (event: ClipboardEvent) => void) =>
    document.addEventListener(
      type,
      (event) => {
        if (!ed.engine.destroyed && !event.defaultPrevented && !isPages(event)) run(event as ClipboardEvent)
      },
      { signal: end.signal },
    )
  const take = (cut: boolean) => (event: ClipboardEvent) => {
    const data = event.clipboardData
    if (!data || ed.selection.length === 0) return
    event.preventDefault()
    const formats = copyFormats(ed, cut)
    if (!formats) return
    for (const [type, text] of Object.entries(formats)) data.setData(type, text)
    ed.lastCopy = formats
    if (cut) ed.engine.command('DELETE')
  }
  listen('copy', take(false))
  listen('cut', take(true))
  listen('paste', (event) => {
    const data = event.clipboardData
    if (!data) return
    const mode = ed.pendingPaste
    ed.pendingPaste = null
    const payload =
      readClipboard((type) => data.getData(type)) ?? (data.types.length === 0 ? lastPayload(ed) : null)
    if (payload) {
      event.preventDefault()
      void pastePayload(ed, payload, mode)
      return
    }
    const files = [...data.files].filter(({ type }) => /^(image|video)\//.test(type))
    const text = pastableText(data.getData('text/plain'))
    if (files.length === 0 && !text) return
    event.preventDefault()
    void pasteForeign(ed, files, text, mode)
  })
  // the page offers its own commands only where somebody says that there is something to copy
  for (const type of ['beforecopy', 'beforecut', 'beforepaste'])
    listen(type, (event) => event.preventDefault())
  return () => end.abort()
}

const lastPayload = ({ lastCopy }: EditorController): ClipboardPayload | null =>
  lastCopy && readClipboard((type) => lastCopy[type])

/** Copy and cut for menus: through the page's own event where it raises one. */
export function copyFromMenu(ed: EditorController, cut: boolean): void {
  ed.focusCanvas()
  if (document.execCommand(cut ? 'cut' : 'copy')) return
  const formats = copyFormats(ed, cut)
  if (!formats) return
  ed.lastCopy = formats
  const blobs = ['text/html', 'text/plain'].map((type) => [type, new Blob([formats[type] ?? ''], { type })])
  navigator.clipboard?.write([new ClipboardItem(Object.fromEntries(blobs))]).catch(() => {})
  if (cut) ed.engine.command('DELETE')
}

export async function pasteFromMenu(ed: EditorController, mode: PasteMode | null = null): Promise<void> {
  ed.pendingPaste = mode
  ed.focusCanvas()
  if (document.execCommand('paste')) return
  ed.pendingPaste = null
  const payload = (await readSystemClipboard()) ?? lastPayload(ed)
  if (ed.engine.destroyed) return
  if (payload) return void (await pastePayload(ed, payload, mode))
  const image = await readClipboardImage()
  const text = image ? null : pastableText(await navigator.clipboard.readText().catch(() => ''))
  if (!ed.engine.destroyed) await pasteForeign(ed, image ? [image] : [], text, mode)
}

/** Cleaned markup would lose what holds the layers; nothing of it ever becomes part of the page. */
const WHOLE = { unsanitized: ['text/html'] }

export async function readSystemClipboard(): Promise<ClipboardPayload | null> {
  try {
    const read = navigator.clipboard.read as (options?: typeof WHOLE) => Promise<ClipboardItem[]>
    for (const item of await read.call(navigator.clipboard, WHOLE))
      for (const type of ['text/html', 'text/plain']) {
        if (!item.types.includes(type)) continue
        const text = await (await item.getType(type)).text()
        const payload = readClipboard((asked) => (asked === type ? text : null))
        if (payload) return payload
      }
  } catch {
    // refused, or out of focus
  }
  return null
}
