/*
 * Lets the user pick image files and puts them into the document. `choosePictures` imports the
 * picked files, pairs the images in order with the fillable selected layers, and hands the
 * remainder to `placeImages`. The selection is read only after picking and importing, so the
 * layers selected by then are the ones filled.
 */
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { mediaPaint, placeImages } from '../../controller/placing.ts'
import { ACCEPTED_MEDIA } from '../../images/import.ts'

function pickFiles(): Promise<File[]> {
  const input = Object.assign(document.createElement('input'), {
    type: 'file',
    accept: ACCEPTED_MEDIA,
    multiple: true,
    hidden: true,
  })
  document.body.append(input)
  return new Promise((resolve) => {
    const end = () => {
      resolve([...(input.files ?? [])])
      input.remove()
    }
    input.addEventListener('change', end)
    // Cancelling must settle the promise too, or the caller would wait forever and the input would
    // stay in the page.
    input.addEventListener('cancel', end)
    input.click()
  })
}

const FILLED = new Set(['FRAME', 'SYMBOL', 'INSTANCE', 'ROUNDED_RECTANGLE', 'RECTANGLE', 'ELLIPSE', 'VECTOR'])
const ALSO_FILLED = new Set(['REGULAR_POLYGON', 'STAR', 'BOOLEAN_OPERATION', 'SECTION'])

/** Fills the selected shapes with pictures that the user picks; the rest go to the middle of the view. */
export async function choosePictures(ed: EditorController): Promise<void> {
  if (!ed.images.store) return void showToast({ message: t("Images can't be added to this file") })
  const files = await pickFiles()
  if (files.length === 0) return
  const { images, failed } = await ed.images.import(files)
  if (ed.engine.destroyed) return
  const [lost] = failed
  if (lost) showToast({ kind: 'error', message: `${lost.name}: ${lost.reason}` })
  const targets = ed.engine
    .readNodes(ed.selection, { fields: ['resizeToFit'] })
    .filter(({ type, resizeToFit }) => !resizeToFit && (FILLED.has(type) || ALSO_FILLED.has(type)))
  // With three images and two targets, the third image is left for `placeImages`; with one image,
  // the second target keeps its fill.
  const filled = targets.slice(0, images.length)
  if (filled.length > 0) {
    ed.batch('Place image', () => {
      for (const [i, { guid }] of filled.entries())
        ed.engine.setProps([guid], { fillPaints: [mediaPaint(images[i]!)] })
    })
  }
  placeImages(ed, images.slice(filled.length))
  ed.focusCanvas()
}
