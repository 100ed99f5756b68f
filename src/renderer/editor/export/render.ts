import { E_HANDLE } from '../../../../engine/index.ts'
import { MAX_PARALLEL_IMAGES, MAX_PIXELS_IN_PROGRESS } from '../../../shared/export/image-encoding.ts'
import { IMAGE_FORMATS, isImageFormat } from '../../../shared/export/image-formats.ts'
import type { ExportFile, MissingContent, PageByPageOptions } from '../../../shared/export/render-export.ts'
import { exportFileName } from '../../../shared/export/setting-labels.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { nextTask } from '../session/scheduling.ts'
import { type DocumentView, viewDocument } from '../sides/document-view.ts'
import { CompressingThreads } from './threads.ts'

export interface ExportItem {
  /** Id of the layer to export. If both `ref` and `refs` are absent, the page is exported. */
  ref?: string
  /** Ids of several layers to export as one image. */
  refs?: readonly string[]
  name: string
  settings: readonly Setting[]
}
export interface ExportedFile {
  /** The file's name. Each "/" in it creates a folder. */
  name: string
  bytes: Uint8Array
}

/**
 * Exports layers with one export setting as one file. Errors are returned, never thrown.
 * A PDF with several pages is drawn in one go, unless `onPageDrawn` is given. This function is called after each page
 * and can end the export, for example because the document has changed.
 */
export async function renderExport(
  ed: Pick<EditorController, 'engine' | 'images'>,
  refs: readonly string[],
  setting: Setting,
  onPageDrawn?: PageByPageOptions['between'],
  /** Threads that all files of an export share. The caller has to end them. */
  sharedThreads?: CompressingThreads,
): Promise<ExportFile> {
  const threads = sharedThreads ?? new CompressingThreads()
  const { compress, spare } = threads
  const byPage = onPageDrawn || refs.length < 2 ? { compress, spare, between: onPageDrawn } : undefined
  try {
    ed.images.hurry(ed.engine.exportInfo(refs, setting)?.images ?? [])
    const { renderEngineExport } = await import('../../../shared/export/render-export.ts')
    return await renderEngineExport(ed.engine, (hash) => ed.images.bytes(hash), refs, setting, byPage)
  } catch (error) {
    // usually, the code for exporting couldn't be loaded, because a newer version of the application has replaced it
    console.error(error)
    return { error: 'Export failed' }
  } finally {
    if (!sharedThreads) threads.end()
  }
}

/** The document at a certain time, from which layers can be drawn later. */
interface DocumentSnapshot {
  /** Draws layers as one file. Errors are returned, never thrown. */
  draw(refs: readonly string[], setting: Setting): Promise<ExportFile>
  end(): void
}

/**
 * Remembers the document as it is now, so that all files and pages of an export show the same state. An export of
 * hundreds of pages takes a minute, in which other users may change the document. Only if they do, a second engine with
 * the old state is created.
 */
export function takeDocumentSnapshot(
  ed: Pick<EditorController, 'engine' | 'images'> & { store: { page: string } },
  drawingCount: number,
  { onPage, signal }: { onPage?: (done: number, pages: number) => void; signal?: AbortSignal } = {},
): DocumentSnapshot {
  const { engine, images } = ed
  if (drawingCount < 2) return { draw: (refs, setting) => renderExport(ed, refs, setting), end() {} }
  const document = engine.takeMoment()
  const { page } = ed.store
  let isChanged = false
  const change = () => {
    isChanged = true
  }
  const ends = [engine.on('DOCUMENT_CHANGED', change), engine.on('PEER_CHANGED', change)]
  const isSame = () => {
    // an unfinished drag counts as a change, because it has already modified the document
    if (!isChanged && !engine.idle()) isChanged = true
    return !isChanged
  }
  // shared by all files, because starting a thread takes longer than compressing the images of most files
  const threads = new CompressingThreads()
  let side: Promise<DocumentView> | null = null
  const kept = () => {
    side ??= viewDocument(
      (hash) => images.bytes(hash),
      (other) => (document ? other.loadMoment(document, { page }) : E_HANDLE),
    )
    return side
  }
  const goesOn = async (done: number, pages: number) => {
    onPage?.(done, pages)
    await nextTask()
    return !signal?.aborted
  }
  return {
    async draw(refs, setting) {
      if (isSame()) {
        const between: typeof goesOn = async (...at) => (await goesOn(...at)) && isSame()
        const file = await renderExport(ed, refs, setting, between, threads)
        if (!isChanged || signal?.aborted) return file
      }
      try {
        const { engine } = await kept()
        return await renderExport({ engine, images }, refs, setting, goesOn, threads)
      } catch (error) {
        console.error(error)
        return { error: 'Export failed' }
      }
    },
    end() {
      for (const end of ends) end()
      threads.end()
      side?.then(({ end }) => end()).catch(() => {})
    },
  }
}

/**
 * The time of about two animation frames in ms, in which the browser can show a message before drawing blocks the page.
 */
const TWO_FRAMES_MS = 35

interface ProgressOptions {
  onProgress?: (done: number, total: number) => void
  signal?: AbortSignal
}

interface Rendered {
  files: ExportedFile[]
  failed: string[]
  lacking?: MissingContent
}

/** Whether an exported image is small enough to be encoded while the next image is drawn. */
function isQuickToDraw({ engine }: EditorController, refs: readonly string[], setting: Setting): boolean {
  if (isImageFormat(setting.imageType) && IMAGE_FORMATS[setting.imageType].isVector) return false
  const { width = 0, height = 0 } = engine.exportInfo(refs, setting)?.targets[0] ?? {}
  return width * height <= MAX_PIXELS_IN_PROGRESS
}

/**
 * Exports each layer with each of its export settings. Later changes of the document don't appear in the files.
 * `failed` contains the names and errors of files that couldn't be created.
 */
export async function renderExportItems(
  ed: EditorController,
  items: readonly ExportItem[],
  progressOptions: ProgressOptions = {},
): Promise<Rendered> {
  const total = items.reduce((sum, item) => sum + item.settings.length, 0)
  const drawings = items.reduce(
    (sum, { refs = [], settings }) => sum + settings.length * (refs.length || 1),
    0,
  )
  const moment = takeDocumentSnapshot(ed, drawings, progressOptions)
  try {
    return await drawExportItems(ed, moment, items, total, progressOptions)
  } finally {
    moment.end()
  }
}

/** Draws the files one after another. Small images are encoded while the next ones are drawn. */
async function drawExportItems(
  ed: EditorController,
  snapshot: DocumentSnapshot,
  items: readonly ExportItem[],
  fileCount: number,
  { onProgress, signal }: ProgressOptions,
): Promise<Rendered> {
  const begun: { name: string; files: { setting: Setting; file: Promise<ExportFile> }[] }[] = []
  const running = new Set<Promise<unknown>>()
  let wait = TWO_FRAMES_MS
  let done = 0
  const isOver = () => signal?.aborted || ed.engine.destroyed
  for (const { ref, refs = ref ? [ref] : [], name, settings } of items) {
    // after a cancellation, don't wait for the remaining layers
    if (isOver()) break
    const own: (typeof begun)[number] = { name, files: [] }
    begun.push(own)
    for (const setting of settings) {
      // let the browser show the progress first, because drawing a large layer blocks the page
      await new Promise((next) => setTimeout(next, wait))
      wait = 0
      if (isOver()) break
      const file = snapshot.draw(refs, setting)
      own.files.push({ setting, file })
      const ended = file.then(() => {
        running.delete(ended)
        onProgress?.(++done, fileCount)
      })
      running.add(ended)
      if (!isQuickToDraw(ed, refs, setting)) await Promise.all(running)
      else if (running.size >= MAX_PARALLEL_IMAGES) await Promise.race(running)
    }
  }

  const files: ExportedFile[] = []
  const failed: string[] = []
  const lacks = { images: 0, texts: 0 }
  for (const { name, files: made } of begun) {
    // an image or text that is missing in several files of one layer counts once
    const own = { images: 0, texts: 0 }
    for (const { setting, file } of made) {
      const { bytes, error, lacking } = await file
      if (bytes) files.push({ name: exportFileName(name, setting), bytes })
      else failed.push(`${name}: ${t(error ?? '')}`)
      own.images = Math.max(own.images, lacking?.images ?? 0)
      own.texts = Math.max(own.texts, lacking?.texts ?? 0)
    }
    lacks.images += own.images
    lacks.texts += own.texts
  }
  return { files, failed, ...(lacks.images + lacks.texts > 0 && { lacking: lacks }) }
}
