/*
 * Turns what was copied elsewhere into layers, either from image files or from plain text. Files
 * take precedence, and a paste without files falls through to the text. Both ways stop early once
 * the engine is destroyed.
 */
import { textToMessage } from '../../../../shared/clipboard/text-layer.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController, PasteMode } from '../../controller/controller.ts'
import { placeImages } from '../../controller/placing.ts'
import { pasteInto } from './land.ts'

/** Text without the traces of the program it comes from; null when nothing readable is left. */
export function pastableText(text: string | null | undefined): string | null {
  // Line ends are unified first, so "a\r\nb\n\n" becomes "a\nb". Tabs and inner line breaks
  // survive.
  const clean = text
    ?.replace(/\r\n?/g, '\n')
    // what no font draws
    .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f\ufeff]/g, '')
    .replace(/\n+$/, '')
  return clean?.trim() ? clean : null
}

export function pasteText(ed: EditorController, text: string, mode: PasteMode | null): boolean {
  const clean = pastableText(text)
  if (!clean || ed.engine.destroyed) return false
  // This first message only serves to measure the text. With the view's centre at (100, 50) and a
  // size of 40 by 20, the second message starts at (80, 40).
  const message = textToMessage(clean)
  const size = message.nodeChanges?.[0]?.size ?? { x: 0, y: 0 }
  const centre = ed.engine.viewCenter()
  const corner = { x: Math.round(centre.x - size.x / 2), y: Math.round(centre.y - size.y / 2) }
  return pasteInto(ed, textToMessage(clean, corner), mode) > 0
}

/** Pastes what other programs copied: pictures, else text. */
export async function pasteForeign(
  ed: EditorController,
  files: readonly File[],
  text: string | null,
  mode: PasteMode | null,
): Promise<void> {
  if (files.length === 0) return void (text && pasteText(ed, text, mode))
  if (!ed.images.store) return void showToast({ message: t("Images can't be added to this file") })
  const { images, failed } = await ed.images.import(files)
  if (ed.engine.destroyed) return
  // Only the first failure is reported; images that could be imported are placed all the same.
  const [lost] = failed
  if (lost) showToast({ kind: 'error', message: `${lost.name}: ${lost.reason}` })
  placeImages(ed, images)
  ed.focusCanvas()
}

export async function readClipboardImage(): Promise<File | null> {
  try {
    for (const item of await navigator.clipboard.read()) {
      // Where an item offers both formats, the web format wins.
      const type = ['web image/png', 'image/png'].find((each) => item.types.includes(each))
      if (type) return new File([await item.getType(type)], 'image.png', { type: 'image/png' })
    }
  } catch {
    // refused, or nothing there
  }
  return null
}
