import { timing } from '../../../shared/design/tokens.ts'
import { MAX_EXPORTED_FILES, planExportPaths } from '../../../shared/export/file-names.ts'
import { sortGroupsByReadingOrder } from '../../../shared/export/reading-order.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import { boundsOfLayer, IDENTITY_MATRIX } from '../../../shared/geometry/matrix.ts'
import { intlLocale, t, tp } from '../../../shared/i18n/index.ts'
import { errorMessageForUsers } from '../../../shared/store/index.ts'
import { dismissToast, showToast, updateToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { showMissingContentError } from '../controller/missing-content.ts'
import { type ShownPage, shownPageOf } from '../controller/shown-version.ts'
import { warnUnlessExportAllowed } from './permission.ts'
import { type ExportedFile, type ExportItem, renderExportItems, takeDocumentSnapshot } from './render.ts'
import { saveFiles } from './save.ts'

/** How long an export takes before a progress message appears, in ms. */
const PROGRESS_DELAY_MS = 600

const showError = (message: string) => showToast({ kind: 'error', message })

/** Shows a progress message with a button to cancel if an export takes longer than `PROGRESS_DELAY_MS`. */
function startExportProgressToast(abortController = new AbortController()) {
  let message = t('Exporting…')
  let toast = 0
  const cancel = { label: t('Cancel'), onAction: () => abortController.abort() }
  const timer = setTimeout(() => {
    toast = showToast({ message, duration: 0, action: cancel })
  }, PROGRESS_DELAY_MS)
  return {
    signal: abortController.signal,
    onProgress(done: number, total: number) {
      message = t('Exporting {n} of {total}…', { n: Math.min(total, done + 1), total })
      if (toast) updateToast(toast, { message })
    },
    stop() {
      clearTimeout(timer)
      if (toast) dismissToast(toast)
    },
  }
}

/**
 * Id of the error message that files couldn't be saved. The message stays until the user closes it or exports again.
 */
let failureToast = 0

/**
 * Shows a message if exported files were saved under new names because the folder already had files with their names.
 * Otherwise the user might go on working with the old files.
 */
function notifyIfFilesRenamed(files: readonly ExportedFile[], savedNames: readonly string[]): void {
  // there is nothing to report if the user chose the name of a single file, or if a browser saved all files as one
  // archive
  if (files.length < 2 || savedNames.length !== files.length) return
  const wanted = planExportPaths(files.map(({ name }) => name)).map((path) => path.split('/').at(-1))
  const renamed = savedNames.filter((name, at) => name !== wanted[at]).length
  if (renamed === 0) return
  const message = tp(
    renamed,
    '{n} file got a number after its name: the folder already had one of that name',
    '{n} files got a number after their names: the folder already had files of those names',
  )
  showToast({ message, duration: timing.toastLong })
}

/**
 * Saves exported files and returns their names. Returns null if there is nothing to save, if the user cancels, or after
 * an error, which is shown to the user.
 */
export async function saveExportedFiles(
  ed: EditorController,
  files: readonly ExportedFile[],
): Promise<readonly string[] | null> {
  dismissToast(failureToast)
  try {
    const names = await saveFiles(ed, files)
    if (names) notifyIfFilesRenamed(files, names)
    return names
  } catch (error) {
    failureToast = showError(
      t('Couldn’t save the exported files: {error}', { error: errorMessageForUsers(error) ?? '' }),
    )
    return null
  }
}

/**
 * Exports layers and saves the files. Returns false if nothing was saved, so that a dialog can stay open for another
 * try.
 */
export const exportItems = (
  ed: EditorController,
  items: readonly ExportItem[],
  abortController?: AbortController,
): Promise<boolean> => ed.trackExport(renderAndSaveFiles(ed, items, abortController))

async function renderAndSaveFiles(
  ed: EditorController,
  items: readonly ExportItem[],
  abortController?: AbortController,
): Promise<boolean> {
  if (!warnUnlessExportAllowed(ed)) return false
  const count = items.reduce((sum, { settings }) => sum + settings.length, 0)
  if (count > MAX_EXPORTED_FILES) {
    const n = MAX_EXPORTED_FILES.toLocaleString(intlLocale())
    showError(t('Up to {n} files can be exported at once', { n }))
    return false
  }
  const watch = startExportProgressToast(abortController)
  const { files, failed, lacking } = await renderExportItems(ed, items, watch).finally(watch.stop)
  if (watch.signal.aborted) return false
  if (failed.length > 0) {
    showError(
      failed.length === 1
        ? t("Couldn't export {name}", { name: failed[0]! })
        : t("Couldn't export {n} files", { n: failed.length }),
    )
  }
  const saved = (await saveExportedFiles(ed, files)) !== null
  if (saved) showMissingContentError(lacking)
  return saved
}

interface FrameBox {
  ref: string
  name: string
  x: number
  y: number
  w: number
  h: number
}

/**
 * Returns the frames of a page in reading order: rows from top to bottom, each from left to right. Frames of a section
 * stay together.
 */
export function framesInReadingOrder({ engine, page }: ShownPage): { ref: string; name: string }[] {
  const fields = ['name', 'visible', 'resizeToFit', 'transform', 'size']
  const framesIn = (parent: string, left: number, top: number): FrameBox[] => {
    const ids = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
    const groups = engine.readNodes(ids, { fields }).map((node): FrameBox[] => {
      if (!node || node.visible === false) return []
      const { transform = IDENTITY_MATRIX, size = { x: 0, y: 0 } } = node
      const box = boundsOfLayer(transform, size)
      const [x, y] = [left + box.x, top + box.y]
      if (node.type === 'SECTION') return framesIn(node.guid, x, y)
      if (node.resizeToFit || !['FRAME', 'SYMBOL', 'INSTANCE'].includes(node.type)) return []
      return [{ ref: node.guid, name: node.name ?? '', x, y, w: box.width, h: box.height }]
    })
    return sortGroupsByReadingOrder(groups)
  }
  return framesIn(page, 0, 0).map(({ ref, name }) => ({ ref, name }))
}

const PDF: Setting = {
  imageType: 'PDF',
  constraint: { type: 'CONTENT_SCALE', value: 1 },
  contentsOnly: true,
}

/**
 * Saves all frames of the page as a PDF. While an earlier version of the file is shown, exports the frames of this
 * version, because the user expects the PDF to match the screen.
 */
export const exportFramesToPdf = (ed: EditorController): Promise<void> => ed.trackExport(saveFramesAsPdf(ed))

async function saveFramesAsPdf(ed: EditorController): Promise<void> {
  if (!warnUnlessExportAllowed(ed)) return
  const shown = shownPageOf(ed)
  if (!shown) return void showError(t("Couldn't export frames to PDF"))
  const { engine, page } = shown
  const refs = framesInReadingOrder(shown).map(({ ref }) => ref)
  if (refs.length === 0) return void showToast({ message: t('There are no frames on this page to export') })
  const watch = startExportProgressToast()
  const { onProgress: onPage, signal } = watch
  const moment = takeDocumentSnapshot({ engine, images: ed.images, store: { page } }, refs.length, {
    onPage,
    signal,
  })
  const { bytes, lacking } = await moment.draw(refs, PDF).finally(watch.stop)
  moment.end()
  if (watch.signal.aborted) return
  if (!bytes) return void showError(t("Couldn't export frames to PDF"))
  const name = ed.ui.get().fileName || engine.readNode(page, { fields: ['name'] })?.name || t('Page')
  if (await saveExportedFiles(ed, [{ name: `${name.replaceAll('/', '-')}.pdf`, bytes }]))
    showMissingContentError(lacking)
}
