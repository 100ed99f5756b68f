import { normalizePastedText } from '../../../../shared/clipboard/normalize-text.ts'
import {
  isSpreadsheetHtml,
  parseSpreadsheetTable,
  spreadsheetToGridMessage,
} from '../../../../shared/clipboard/table.ts'
import { textToLayerMessage } from '../../../../shared/clipboard/text-layer.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { type EngineMessage, messageToStoredForm } from '../../../../shared/schema/index.ts'
import { isSvgFile, isSvgText, SVG_TYPE } from '../../../../shared/svg/detect.ts'
import type { Skipped } from '../../../../shared/svg/importer.ts'
import type { SvgImport } from '../../../../shared/svg/message.ts'
import { showToast } from '../../../design/index.ts'
import type { PasteMode } from '../../clipboard/clipboard-state.ts'
import { pasteLayers } from '../../clipboard/paste.ts'
import type { EditorController } from '../../controller/controller.ts'
import {
  convertSvg,
  convertSvgFiles,
  createFileRowMessage,
  fileRowSize,
  mergeSkippedContent,
  moveDrawingTo,
  placeDrawingsAndImages,
  showImportFailure,
  showSkipped,
  showUnreadableFiles,
  withAddingFilesToast,
} from '../../controller/svg-import.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { isInChat } from '../../input/key-targets.ts'
import { warnIfTextTooLong } from '../../input/long-text.ts'
import { replaceImageInPost } from '../../social/templates/fill-posts.ts'

/** Clipboard content that comes from other programs. */
export interface ForeignContent {
  svg: string | null
  /** The parts of the drawing that couldn't be converted. */
  skipped?: Skipped
  /** HTML with the cells of a spreadsheet. */
  table: string | null
  files: readonly File[]
  /** The size of the new layer if a single image is pasted. Without it, each pixel becomes one unit of the page. */
  layerSize?: Point | null
  text: string | null
}

/** Collects what can be pasted from the clipboard. `textOfType` returns the clipboard's text of a MIME type. */
export function readForeignContent(
  textOfType: (type: string) => string | undefined,
  files: readonly File[],
): ForeignContent {
  const svg = findSvg(textOfType)
  const html = svg ? undefined : textOfType('text/html')
  return {
    svg,
    table: html && isSpreadsheetHtml(html) ? html : null,
    files: files.filter((file) => /^(image|video)\//.test(file.type) || isSvgFile(file)),
    text: svg ? null : cleanPastedText(textOfType('text/plain')),
  }
}

export const isEmptyContent = ({ svg, table, files, text }: ForeignContent): boolean =>
  !svg && !table && !text && files.length === 0

const findSvg = (textOfType: (type: string) => string | undefined): string | null =>
  [textOfType(SVG_TYPE), textOfType('text/plain')].find((text) => text && isSvgText(text)) ?? null

/** Removes control characters and trailing line breaks from a text. Returns null if nothing readable is left. */
function cleanPastedText(text: string | null | undefined): string | null {
  const clean = text && normalizePastedText(text).replace(/\n+$/, '')
  return clean?.trim() ? clean : null
}

/**
 * The page, selection and middle of the view at the time of pasting. The user may click elsewhere while the clipboard
 * is being read.
 */
interface PasteTarget {
  page: string
  selection: readonly string[]
  middle: Point
}

export const currentPasteTarget = (ed: EditorController): PasteTarget => ({
  page: ed.store.page,
  selection: ed.selection,
  middle: ed.engine.viewCenter(),
})

/** Pastes the first kind of content that works, in this order: spreadsheet cells, a drawing, files, text. */
export async function pasteForeignContent(
  ed: EditorController,
  foreign: ForeignContent,
  mode: PasteMode | null,
  target: PasteTarget,
): Promise<void> {
  const { table, files, text, layerSize } = foreign
  if (table && (await ed.whenFreeAndFieldLeft()) && pasteSpreadsheet(ed, table, mode)) return
  const drawing = foreign.svg ? await convertSvg(ed, foreign.svg) : null
  if (drawing) drawing.skipped = mergeSkippedContent([drawing.skipped, foreign.skipped])
  if (!(await ed.whenFreeAndFieldLeft()) || (drawing && pasteSvg(ed, drawing, mode, target))) return
  if (files.length > 0) await pasteFiles(ed, files, mode, target, layerSize)
  else if (text) pasteText(ed, text, mode)
  else if (drawing && !drawing.message) showImportFailure(drawing)
  else reportNothingPasted()
}

/**
 * Explains that nothing was pasted, for example because a PDF file was copied. Otherwise users would think that pasting
 * is broken.
 */
export const reportNothingPasted = () =>
  showToast({ message: t('Nothing on the clipboard can be pasted here') })

/** Returns the position of the top left corner that puts a layer of this size in the middle of the view. */
function centredPosition(ed: EditorController, size = { x: 0, y: 0 }) {
  const centre = ed.engine.viewCenter()
  return { x: centre.x - size.x / 2, y: centre.y - size.y / 2 }
}

function pasteSvg(
  ed: EditorController,
  { message, skipped }: SvgImport,
  mode: PasteMode | null,
  target: PasteTarget,
): boolean {
  if (!message) return false
  const placed = moveDrawingTo(message, centredPosition(ed, message.nodeChanges[0].size))
  const count = mode
    ? pasteLayers(ed, messageToStoredForm(placed), mode)
    : placePastedFiles(ed, [placed], [], target)
  if (count > 0) showSkipped(skipped)
  ed.focusCanvas()
  return true
}

function pasteSpreadsheet(ed: EditorController, html: string, mode: PasteMode | null): boolean {
  const table = parseSpreadsheetTable(html)
  if (!table) return false
  const { rows, cut } = table
  // The table's size is only known after layout, so its top left corner goes to the middle of the view.
  if (
    pasteLayers(ed, messageToStoredForm(spreadsheetToGridMessage(rows, centredPosition(ed))), mode) > 0 &&
    cut
  ) {
    const size = { rows: rows.length, columns: rows[0].length }
    showToast({ message: t('The table is too large. Its first {rows} × {columns} cells were pasted.', size) })
  }
  return true
}

function pasteText(ed: EditorController, text: string, mode: PasteMode | null): void {
  if (warnIfTextTooLong(text)) return
  const size = textToLayerMessage(text).nodeChanges?.[0]?.size
  const message = textToLayerMessage(text, centredPosition(ed, size))
  // Without a fill, the text gets the engine's default colour for new texts.
  for (const change of message.nodeChanges ?? []) delete change.fillPaints
  pasteLayers(ed, message, mode)
}

async function pasteFiles(
  ed: EditorController,
  files: readonly File[],
  mode: PasteMode | null,
  target: PasteTarget,
  layerSize: ForeignContent['layerSize'],
): Promise<void> {
  const { drawings, images, failed, isOpen } = await withAddingFilesToast(files, async () => {
    const drawings = await convertSvgFiles(ed, files)
    const media = files.filter((file) => !isSvgFile(file))
    if (media.length > 0 && !ed.images.store) showToast({ message: t("Images can't be added to this file") })
    return { drawings, ...(await ed.images.importFiles(media)), isOpen: await ed.whenFreeAndFieldLeft() }
  })
  if (!isOpen) return
  showUnreadableFiles(failed)
  if (drawings.length + images.length === 0) return
  if (layerSize && images[0]) images[0].layerSize = layerSize
  const isPicture = images.length === 1 && drawings.length === 0
  if (mode)
    pasteLayers(
      ed,
      messageToStoredForm(createFileRowMessage(drawings, images, { x: 0, y: 0 })),
      mode,
      isPicture,
    )
  else placePastedFiles(ed, drawings, images, target)
  // Keep the focus in the agents' chat, because the user may be writing about these files.
  if (!isInChat(document.activeElement)) ed.focusCanvas()
}

/** Adds files where the user pasted them, even if the page, the selection or the view has changed since. */
function placePastedFiles(
  ed: EditorController,
  drawings: readonly EngineMessage[],
  images: readonly ImportedImage[],
  { page, selection, middle }: PasteTarget,
): number {
  const now = ed.selection
  const isElsewhere = page !== ed.store.page
  const [chosen, ...more] = selection
  const [photo] = images
  const isOne = drawings.length + images.length === 1 && more.length === 0
  if (isOne && photo && chosen && !isElsewhere && replaceImageInPost(ed, [chosen], photo)) return 1
  if (!isElsewhere && now.join() === selection.join() && isSamePoint(middle, ed.engine.viewCenter()))
    return placeDrawingsAndImages(ed, drawings, images)
  let count: number
  const around = isElsewhere ? [] : selection.filter((ref) => ed.store.readNode(ref))
  if (around.length > 0) {
    ed.engine.setSelection(around)
    count = placeDrawingsAndImages(ed, drawings, images)
  } else {
    const { x, y } = fileRowSize(drawings, images)
    const at = { x: middle.x - x / 2, y: middle.y - y / 2 }
    count = placeDrawingsAndImages(ed, drawings, images, { page, into: page, at, from: at })
  }
  // Restore the selection that the user has made since pasting, because the next key is meant for it.
  if (now.join() !== selection.join()) ed.engine.setSelection(now)
  return count
}

const isSamePoint = (a: Point, b: Point) => a.x === b.x && a.y === b.y
