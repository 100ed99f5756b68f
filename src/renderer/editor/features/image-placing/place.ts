import { takesPicture } from '../../../../shared/document/kinds.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { isSvgFile } from '../../../../shared/svg/sniff.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { placeFiles, readDrawingFiles, rowSize, tellUnread, whileAdding } from '../../controller/drawings.ts'
import { mediaPaint, spotAt, spotInView } from '../../controller/placing.ts'
import { type ImportedImage, isMediaFile } from '../../images/import.ts'
import { pickImagesAndDrawings } from '../../images/pick-files.ts'
import type { ImportResult } from '../../images/service.ts'
import { isCanvasCovered } from '../../places.ts'
import type { Detach } from '../../registry.ts'
import { fillPicture, hasPictureFor, keepsPicture } from '../../social/templates/fill.ts'

/** How the video of a layer plays until somebody says otherwise. */
const DEFAULT_VIDEO_PLAYBACK = { autoplay: true, mediaLoop: true, muted: false } as const

/** When nothing came in, one sentence says it. */
const tellUnreadable = () => showToast({ kind: 'error', message: t("Couldn't read that file") })

function tellFailed({ images, failed }: ImportResult, hasDrawings: boolean): void {
  // a full disk or too long a video is no damaged file
  const areDamaged = failed.every(({ reason }) => reason === t("The file can't be read"))
  if (images.length === 0 && !hasDrawings && areDamaged) tellUnreadable()
  else tellUnread(failed)
}

const canTake = (ed: EditorController): boolean => {
  if (!ed.images.store) showToast({ message: t("Images can't be added to this file") })
  return ed.images.store !== null
}

/** Reads drawings, and pictures and videos where the file has room for them; null without any of these. */
const readFiles = (ed: EditorController, files: readonly File[], media: readonly File[]) =>
  whileAdding(files, async () => ({
    drawings: await readDrawingFiles(ed, files),
    result: media.length > 0 && canTake(ed) ? await ed.images.import(media) : null,
    isOpen: await ed.whenFieldLeft(),
  }))

/**
 * Fills the selected shapes with pictures that the user chooses; the rest is placed by hand. Drawings come in as layers.
 */
export async function chooseAndPlaceImages(ed: EditorController): Promise<void> {
  const chosen = ed.selection
  const files = await pickImagesAndDrawings()
  if (files.length === 0 || ed.engine.destroyed) return
  ed.focusCanvas()
  const byHand =
    !files.some(isSvgFile) &&
    !chosen.some((layer) => hasPictureFor(ed, layer)) &&
    targetsAmong(ed, chosen).length === 0
  await ed.arriving(takeFiles(ed, files, chosen), { byHand })
}

/** The layers that pictures fill which somebody chooses for them. */
const targetsAmong = (ed: EditorController, chosen: readonly string[]) =>
  ed.engine
    .readNodes(chosen, { fields: ['resizeToFit'] })
    .filter((layer) => takesPicture(layer) && !keepsPicture(ed, layer.guid))

async function takeFiles(ed: EditorController, files: readonly File[], chosen: readonly string[]) {
  const media = files.filter((file) => !isSvgFile(file))
  const { drawings, result, isOpen } = await readFiles(ed, files, media)
  if (!isOpen) return
  if (drawings.length > 0) {
    // with nothing chosen the frame in sight is meant, as where pictures are put down
    placeFiles(ed, drawings, [], chosen.length > 0 ? undefined : spotInView(ed, rowSize(drawings, [])))
    ed.focusCanvas()
  }
  if (!result) return
  tellFailed(result, drawings.length > 0)
  const { images } = result
  if (images.length === 0) return
  const [first, ...more] = images as ImportedImage[]
  const isFilled = chosen.length === 1 && !more.length && fillPicture(ed, chosen, first!)
  if (isFilled) return ed.focusCanvas()
  const filled = targetsAmong(ed, chosen).slice(0, images.length)
  if (filled.length > 0)
    ed.batch('Place image', () => {
      for (const [i, { guid }] of filled.entries()) {
        const image = images[i] as ImportedImage
        // a fill of the post itself would lie behind all that it shows
        if (fillPicture(ed, [guid], image)) continue
        ed.engine.setProps([guid], {
          fillPaints: [mediaPaint(image)],
          ...(image.video && { videoPlayback: { ...DEFAULT_VIDEO_PLAYBACK } }),
        })
      }
    })
  const waiting = images.slice(filled.length)
  ed.ui.set({ placingImages: waiting.length > 0 ? waiting : null })
  ed.focusCanvas()
}

/** Pictures, videos and SVG drawings dropped on the canvas land where they are dropped. */
export function attachImageDrop(ed: EditorController, area: HTMLElement): Detach {
  const stop = new AbortController()
  const { signal } = stop
  area.addEventListener(
    'dragover',
    (event) => {
      if (!event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = isCanvasCovered(ed.ui.get()) ? 'none' : 'copy'
    },
    { signal },
  )
  area.addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])]
      if (files.length === 0) return
      event.preventDefault()
      if (isCanvasCovered(ed.ui.get())) return
      // a type is known without reading the file; one without may still be a picture
      if (!files.some(({ type }) => type === '' || /^(image|video)\//.test(type))) return tellUnreadable()
      const box = (ed.canvas ?? area).getBoundingClientRect()
      void ed.arriving(dropFiles(ed, files, { x: event.clientX - box.left, y: event.clientY - box.top }))
    },
    { signal },
  )
  return () => stop.abort()
}

async function dropFiles(ed: EditorController, files: readonly File[], at: { x: number; y: number }) {
  const spot = spotAt(ed, at)
  const under = ed.engine.hitTest(at.x, at.y)
  const before = ed.selection
  ed.focusCanvas()
  const known = await Promise.all(files.map((file) => isSvgFile(file) || isMediaFile(file)))
  if (!known.includes(true)) return tellUnreadable()
  // others among them can't come in, and are named
  const media = files.filter((file) => !isSvgFile(file))
  const { drawings, result, isOpen } = await readFiles(ed, files, media)
  if ((!result && drawings.length === 0) || !isOpen) return
  if (result) tellFailed(result, drawings.length > 0)
  const images = result?.images ?? []
  const [photo] = images
  if (photo && images.length + drawings.length === 1 && fillPicture(ed, under, photo)) return
  const now = ed.selection
  placeFiles(ed, drawings, images, spot)
  // the next key is meant for what somebody chose meanwhile
  if (now.join() !== before.join()) ed.engine.setSelection(now)
}
