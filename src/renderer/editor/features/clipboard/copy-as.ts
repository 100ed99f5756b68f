/*
 * Puts the selection on the clipboard as a PNG image, as SVG source or as plain text. Each copy
 * function first asks `canCopySelection`, then produces its content and writes it. PNG and SVG are
 * rendered by `renderSelection`, while text reuses the encoding of an ordinary copy. A PNG write
 * may be refused after a slow rendering, so the finished bytes stay available to a toast button,
 * whose click allows a new attempt.
 */
import type { Setting } from '../../../../shared/export/settings.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { copyTextWithToast, showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { showMissingContentError } from '../../controller/missing-content.ts'
import { warnUnlessExportAllowed } from '../../export/permission.ts'
import { renderExport } from '../../export/render.ts'
import { encodeForClipboard } from './controller.ts'
import { hasClipboardReadPermission, ORIGINAL_PNG_TYPE } from './system-clipboard.ts'

/** Copies the selection in formats that other programs can paste: as an image, as SVG or as text. */

/** Renders at double size, so that the image is sharp on high-resolution screens. */
const PNG_SETTING: Setting = {
  imageType: 'PNG',
  constraint: { type: 'CONTENT_SCALE', value: 2 },
  contentsOnly: true,
}
const SVG_SETTING: Setting = {
  imageType: 'SVG',
  constraint: { type: 'CONTENT_SCALE', value: 1 },
  contentsOnly: true,
  svgOutlineText: true,
}

/** Exports the selection as an image. Returns null if there is nothing to draw or rendering fails. */
async function renderSelection(ed: EditorController, setting: Setting) {
  const file = await renderExport(ed, [...ed.selection], setting)
  return file.bytes ? { bytes: file.bytes as Uint8Array<ArrayBuffer>, lacking: file.lacking } : null
}

/**
 * The length is tested first, so an empty selection ends quietly, without a warning about
 * permissions.
 */
export const canCopySelection = (ed: EditorController) =>
  ed.selection.length > 0 && warnUnlessExportAllowed(ed)

export async function copyAsPng(ed: EditorController): Promise<void> {
  if (!canCopySelection(ed)) return
  const file = await renderSelection(ed, PNG_SETTING)
  // Retry runs the whole function again: it renders what is selected by then, not the layers of
  // the failed attempt.
  const failed = () =>
    showToast({
      kind: 'error',
      message: t("Couldn't copy as PNG"),
      action: { label: t('Retry'), onAction: () => void copyAsPng(ed) },
    })
  if (!file) return void failed()
  const { bytes, lacking } = file
  // A message about missing content takes the place of the success message, so that the user
  // doesn't see both.
  const copied = () => {
    if (!showMissingContentError(lacking)) showToast({ message: t('Copied as PNG') })
  }
  try {
    await writePngToClipboard(bytes)
    copied()
  } catch (error) {
    // Only a refused permission leads to the button below. After other errors the same bytes would
    // probably fail again, so the user gets Retry, which renders anew.
    if (!isPermissionError(error)) return void failed()
    // Browsers allow writing to the clipboard only shortly after a click or key press, and rendering a large image
    // takes longer. Offer a button instead.
    const onAction = () =>
      void writePngToClipboard(bytes).then(copied, () =>
        showToast({ kind: 'error', message: t("Couldn't copy as PNG") }),
      )
    showToast({ message: t('Export completed'), action: { label: t('Copy to clipboard'), onAction } })
  }
}

const isPermissionError = (error: unknown) =>
  error instanceof DOMException && ['NotAllowedError', 'SecurityError'].includes(error.name)

/**
 * Writes the image under a second type as well if the clipboard may be read, and falls back to
 * plain PNG if the browser rejects that pair.
 */
async function writePngToClipboard(bytes: Uint8Array<ArrayBuffer>): Promise<void> {
  const write = (...types: string[]) => {
    // Both types hold the same bytes and belong to one `ClipboardItem`, as two forms of a single
    // image.
    const blobs = types.map((type) => [type, new Blob([bytes], { type })])
    return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
  }
  if (!(await hasClipboardReadPermission())) return write('image/png')
  try {
    await write('image/png', ORIGINAL_PNG_TYPE)
  } catch (error) {
    // Without permission the plain PNG would be refused, too. The caller needs this error to offer
    // its button.
    if (isPermissionError(error)) throw error
    await write('image/png')
  }
}

export async function copyAsSvg(ed: EditorController): Promise<void> {
  if (!canCopySelection(ed)) return
  const file = await renderSelection(ed, SVG_SETTING)
  // `written` is false both if rendering gave nothing and if the clipboard refused the text.
  const written = file !== null && (await writeTextToClipboard(new TextDecoder().decode(file.bytes)))
  // `file.lacking` is read only if `written` is true, which rules out a null `file`. A failed copy
  // therefore reports the failure and not the missing content.
  if (!written || !showMissingContentError(file.lacking))
    showResult(written, t('Copied as SVG'), t("Couldn't copy as SVG"))
}

export async function copyAsText(ed: EditorController): Promise<void> {
  if (!canCopySelection(ed)) return
  // If rows of the design panel are selected, `encodeForClipboard` returns those instead of the
  // layers. Without any plain text, the clipboard stays as it is.
  const words = encodeForClipboard(ed)?.['text/plain']
  if (words) await copyTextWithToast(words)
}

/**
 * Turns a rejected write into false, so that callers can test the result without catching errors.
 */
const writeTextToClipboard = (text: string): Promise<boolean> =>
  navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  )

const showResult = (done: boolean, success: string, failure: string) =>
  showToast(done ? { message: success } : { kind: 'error', message: failure })
