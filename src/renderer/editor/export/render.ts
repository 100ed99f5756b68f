import { E_HANDLE } from '../../../../engine/index.ts'
import { exportFileName } from '../../../shared/export/describe.ts'
import { MOST_ENCODED, MOST_PIXELS } from '../../../shared/export/encode.ts'
import type { ExportFile, Lacking, PageByPage } from '../../../shared/export/pipeline.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import { isStill, STILLS } from '../../../shared/export/stills.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { nextTask } from '../session/idle.ts'
import { documentSide, type Side } from '../sides/side.ts'
import { CompressingThreads } from './threads.ts'

export interface ExportItem {
  /** The layer; without one, the shown page. */
  ref?: string
  /** Several as one picture. */
  refs?: readonly string[]
  name: string
  settings: readonly Setting[]
}
export interface ExportedFile {
  /** A "/" in it stands for folders. */
  name: string
  bytes: Uint8Array
}

/**
 * Draws layers with one setting, as one file. Never throws. Several pages are drawn at once, unless somebody sees between
 * them whether the document is still the same.
 */
export async function renderExport(
  ed: Pick<EditorController, 'engine' | 'images'>,
  refs: readonly string[],
  setting: Setting,
  between?: PageByPage['between'],
  /** Those of several files, which their owner ends */
  shared?: CompressingThreads,
): Promise<ExportFile> {
  const threads = shared ?? new CompressingThreads()
  const { compress, spare } = threads
  const byPage = between || refs.length < 2 ? { compress, spare, between } : undefined
  try {
    ed.images.hurry(ed.engine.exportInfo(refs, setting)?.images ?? [])
    const { renderEngineExport } = await import('../../../shared/export/pipeline.ts')
    return await renderEngineExport(ed.engine, (hash) => ed.images.bytes(hash), refs, setting, byPage)
  } catch (error) {
    // that part of the page is gone when another version was put in its place meanwhile
    console.error(error)
    return { error: 'Export failed' }
  } finally {
    if (!shared) threads.end()
  }
}

/** The document as it was when this was made, for layers to be drawn from it. */
interface Moment {
  /** Never throws. */
  draw(refs: readonly string[], setting: Setting): Promise<ExportFile>
  end(): void
}

/**
 * What is exported together shows the document of one moment: hundreds of files or pages take a minute, in which others may
 * write new figures. A second document is needed only once somebody does.
 */
export function momentOf(
  ed: Pick<EditorController, 'engine' | 'images'> & { store: { page: string } },
  drawings: number,
  { onPage, signal }: { onPage?: (done: number, pages: number) => void; signal?: AbortSignal } = {},
): Moment {
  const { engine, images } = ed
  if (drawings < 2) return { draw: (refs, setting) => renderExport(ed, refs, setting), end() {} }
  const document = engine.takeMoment()
  const { page } = ed.store
  let isChanged = false
  const change = () => {
    isChanged = true
  }
  const ends = [engine.on('DOCUMENT_CHANGED', change), engine.on('PEER_CHANGED', change)]
  const isSame = () => {
    // what somebody drags lies elsewhere already
    if (!isChanged && !engine.idle()) isChanged = true
    return !isChanged
  }
  // a thread takes longer to begin than to compress what most files have
  const threads = new CompressingThreads()
  let side: Promise<Side> | null = null
  const kept = () => {
    side ??= documentSide(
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

/** Two frames. */
const FRAMES_MS = 35

interface Watching {
  onProgress?: (done: number, total: number) => void
  signal?: AbortSignal
}

interface Rendered {
  files: ExportedFile[]
  failed: string[]
  lacking?: Lacking
}

/** Whether the next file may be drawn while this one is encoded. */
function isLight({ engine }: EditorController, refs: readonly string[], setting: Setting): boolean {
  if (isStill(setting.imageType) && STILLS[setting.imageType].isVector) return false
  const { width = 0, height = 0 } = engine.exportInfo(refs, setting)?.targets[0] ?? {}
  return width * height <= MOST_PIXELS
}

/** Every layer with every setting of its own, as they are now. `failed` names each that couldn't be drawn. */
export async function renderItems(
  ed: EditorController,
  items: readonly ExportItem[],
  watching: Watching = {},
): Promise<Rendered> {
  const total = items.reduce((sum, item) => sum + item.settings.length, 0)
  const drawings = items.reduce(
    (sum, { refs = [], settings }) => sum + settings.length * (refs.length || 1),
    0,
  )
  const moment = momentOf(ed, drawings, watching)
  try {
    return await drawItems(ed, moment, items, total, watching)
  } finally {
    moment.end()
  }
}

/** One after another. */
async function drawItems(
  ed: EditorController,
  moment: Moment,
  items: readonly ExportItem[],
  total: number,
  { onProgress, signal }: Watching,
): Promise<Rendered> {
  const begun: { name: string; files: { setting: Setting; file: Promise<ExportFile> }[] }[] = []
  const running = new Set<Promise<unknown>>()
  let wait = FRAMES_MS
  let done = 0
  const isOver = () => signal?.aborted || ed.engine.destroyed
  for (const { ref, refs = ref ? [ref] : [], name, settings } of items) {
    // thousands that nobody wants any more would each wait below
    if (isOver()) break
    const own: (typeof begun)[number] = { name, files: [] }
    begun.push(own)
    for (const setting of settings) {
      // a large one holds up the page: first it shows that it works, or how far it is
      await new Promise((next) => setTimeout(next, wait))
      wait = 0
      if (isOver()) break
      const file = moment.draw(refs, setting)
      own.files.push({ setting, file })
      const ended = file.then(() => {
        running.delete(ended)
        onProgress?.(++done, total)
      })
      running.add(ended)
      if (!isLight(ed, refs, setting)) await Promise.all(running)
      else if (running.size >= MOST_ENCODED) await Promise.race(running)
    }
  }

  const files: ExportedFile[] = []
  const failed: string[] = []
  const lacks = { images: 0, texts: 0 }
  for (const { name, files: made } of begun) {
    // the same picture or font lacks in each file of a layer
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
