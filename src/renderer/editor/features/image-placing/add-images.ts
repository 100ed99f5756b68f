import { canHaveImageFill } from '../../../../shared/document/layer-kinds.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { isSvgFile } from '../../../../shared/svg/detect.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createMediaPaint, dropSpotAt, dropSpotInView } from '../../controller/place-layers.ts'
import {
  convertSvgFiles,
  fileRowSize,
  placeDrawingsAndImages,
  showUnreadableFiles,
  withAddingFilesToast,
} from '../../controller/svg-import.ts'
import type { ImportResult } from '../../images/image-service.ts'
import { type ImportedImage, isRasterOrVideoFile } from '../../images/import-media.ts'
import { pickImageAndSvgFiles } from '../../images/pick-files.ts'
import type { Detach } from '../../registry.ts'
import { isCanvasCovered } from '../../screen-slots.ts'
import { canReplaceImage, isImageLocked, replaceImageInPost } from '../../social/templates/fill-posts.ts'

/** How a layer's video plays unless the user changes it. */
const DEFAULT_VIDEO_PLAYBACK = { autoplay: true, mediaLoop: true, muted: false } as const

/** Shows a single error message for all files. Used if none of them could be read. */
const showUnreadableMessage = () => showToast({ kind: 'error', message: t("Couldn't read that file") })

function showImportFailures({ images, failed }: ImportResult, hasSvgs: boolean): void {
  // If reading failed for other reasons, such as a full disk, the reason is shown for each file.
  const areDamaged = failed.every(({ reason }) => reason === t("The file can't be read"))
  if (images.length === 0 && !hasSvgs && areDamaged) showUnreadableMessage()
  else showUnreadableFiles(failed)
}

const canStoreImages = (ed: EditorController): boolean => {
  if (!ed.images.store) showToast({ message: t("Images can't be added to this file") })
  return ed.images.store !== null
}

/**
 * Imports SVG drawings, images and videos. `result` is null if there are no images and videos, or if this file can't
 * store any. `isOpen` is false if the file was closed in the meantime.
 */
const importSvgsAndMedia = (ed: EditorController, files: readonly File[], mediaFiles: readonly File[]) =>
  withAddingFilesToast(files, async () => ({
    drawings: await convertSvgFiles(ed, files),
    result: mediaFiles.length > 0 && canStoreImages(ed) ? await ed.images.importFiles(mediaFiles) : null,
    isOpen: await ed.whenFreeAndFieldLeft(),
  }))

/**
 * Lets the user choose image files. The images fill the selected shapes, and the user places the remaining ones on the
 * canvas. SVG files are added as layers.
 */
export async function chooseAndPlaceImages(ed: EditorController): Promise<void> {
  const chosen = ed.selection
  const files = await pickImageAndSvgFiles()
  if (files.length === 0 || ed.engine.destroyed) return
  ed.focusCanvas()
  const byHand =
    !files.some(isSvgFile) &&
    !chosen.some((layer) => canReplaceImage(ed, layer)) &&
    fillableLayersAmong(ed, chosen).length === 0
  await ed.trackLoading(addChosenFiles(ed, files, chosen), { byHand })
}

/** Returns the selected layers that can be filled with an image. */
const fillableLayersAmong = (ed: EditorController, chosen: readonly string[]) =>
  ed.engine
    .readNodes(chosen, { fields: ['resizeToFit'] })
    .filter((layer) => canHaveImageFill(layer) && !isImageLocked(ed, layer.guid))

async function addChosenFiles(
  ed: EditorController,
  files: readonly File[],
  selectedLayerIds: readonly string[],
) {
  const media = files.filter((file) => !isSvgFile(file))
  const { drawings, result, isOpen } = await importSvgsAndMedia(ed, files, media)
  if (!isOpen) return
  if (drawings.length > 0) {
    // If nothing is selected, add the drawings to the frame in view.
    placeDrawingsAndImages(
      ed,
      drawings,
      [],
      selectedLayerIds.length > 0 ? undefined : dropSpotInView(ed, fileRowSize(drawings, [])),
    )
    ed.focusCanvas()
  }
  if (!result) return
  showImportFailures(result, drawings.length > 0)
  const { images } = result
  if (images.length === 0) return
  const [first, ...more] = images as ImportedImage[]
  const isFilled =
    selectedLayerIds.length === 1 && !more.length && replaceImageInPost(ed, selectedLayerIds, first!)
  if (isFilled) return ed.focusCanvas()
  const filled = fillableLayersAmong(ed, selectedLayerIds).slice(0, images.length)
  if (filled.length > 0)
    ed.batch('Place image', () => {
      for (const [i, { guid }] of filled.entries()) {
        const image = images[i] as ImportedImage
        // In a social media post, the image replaces one of the post's own images. As a fill of the post, it would be
        // behind everything else.
        if (replaceImageInPost(ed, [guid], image)) continue
        ed.engine.setProps([guid], {
          fillPaints: [createMediaPaint(image)],
          ...(image.video && { videoPlayback: { ...DEFAULT_VIDEO_PLAYBACK } }),
        })
      }
    })
  const waiting = images.slice(filled.length)
  ed.ui.set({ placingImages: waiting.length > 0 ? waiting : null })
  ed.focusCanvas()
}

/** Adds images, videos and SVG drawings where the user drops them on the canvas. */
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
      // Refuse files of other types before reading them. If a file's type is unknown, it may still be an image.
      if (!files.some(({ type }) => type === '' || /^(image|video)\//.test(type)))
        return showUnreadableMessage()
      const box = (ed.canvas ?? area).getBoundingClientRect()
      void ed.trackLoading(
        addDroppedFiles(ed, files, { x: event.clientX - box.left, y: event.clientY - box.top }),
      )
    },
    { signal },
  )
  return () => stop.abort()
}

async function addDroppedFiles(
  ed: EditorController,
  files: readonly File[],
  canvasPoint: { x: number; y: number },
) {
  const spot = dropSpotAt(ed, canvasPoint)
  const under = ed.engine.hitTest(canvasPoint.x, canvasPoint.y)
  const before = ed.selection
  ed.focusCanvas()
  const known = await Promise.all(files.map((file) => isSvgFile(file) || isRasterOrVideoFile(file)))
  if (!known.includes(true)) return showUnreadableMessage()
  // This includes files that are neither images nor videos. They can't be added, so a message lists their names.
  const media = files.filter((file) => !isSvgFile(file))
  const { drawings, result, isOpen } = await importSvgsAndMedia(ed, files, media)
  if ((!result && drawings.length === 0) || !isOpen) return
  if (result) showImportFailures(result, drawings.length > 0)
  const images = result?.images ?? []
  const [photo] = images
  if (photo && images.length + drawings.length === 1 && replaceImageInPost(ed, under, photo)) return
  const now = ed.selection
  placeDrawingsAndImages(ed, drawings, images, spot)
  // Restore the selection that the user has made in the meantime, because the next key is meant for it.
  if (now.join() !== before.join()) ed.engine.setSelection(now)
}
