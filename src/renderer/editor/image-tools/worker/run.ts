/*
 * Carries out the image tasks, except `trace`: each one decodes its input, computes on the pixels
 * and encodes the result, usually with previews. Nothing is kept between calls. The work for a
 * provider is therefore split into ask and take tasks, and the take task works out the provider
 * canvas again from the file and the ratios. Both calls of a pair need the same inputs, or the
 * answer is cropped in the wrong place. Pixels stay in the image's own colour space, are sent to
 * providers as sRGB, and answers are converted back before use.
 */
import { decodeBase64 } from '../../../../shared/media/detect-file-type.ts'
import { readImageInfo } from '../../../../shared/media/image-info.ts'
import type { Work } from '../../../models/worker-line.ts'
import { blurAndPixelateMasked } from '../pixels/blur.ts'
import { expandCanvas, pasteOriginalOverGenerated } from '../pixels/expand.ts'
import {
  drawAtImageResolution,
  type Point,
  rasterizeAreaInImage,
  rasterizeAreaInLayer,
} from '../pixels/image-in-layer.ts'
import { maskBounds } from '../pixels/mask.ts'
import { blankImage, type Mask, type PixelImage, round } from '../pixels/pixel-image.ts'
import { cropProviderResult, drawOnProviderCanvas, providerCanvasFor } from '../pixels/provider-canvas.ts'
import { resizeImage } from '../pixels/resize.ts'
import { inputSizeForBoost, upscaleImage } from '../runs/boost.ts'
import { cutOutSubject, removeBackground } from '../runs/cut-out.ts'
import { inpaintMasked } from '../runs/erase.ts'
import type { RunModel } from '../runs/tensors.ts'
import { convertProfile, decodeImageFile, encodeAsBase64, encodeWithPreviews } from './image-files.ts'
import type { ImageTasks, PlacedFile } from './task-types.ts'

/**
 * Derived from `ImageTasks`, so a task that is added there doesn't compile until it is implemented
 * here.
 */
type Does = {
  [Name in Exclude<keyof ImageTasks, 'trace'>]: (
    task: Parameters<ImageTasks[Name]>[0],
    work: Work & { run: RunModel },
  ) => Promise<ReturnType<ImageTasks[Name]>>
}

const REFERENCE_SIDE = 1024
/**
 * Alpha value of the mask pixels that a provider should change; all others get 255.
 */
const ERASED = 0
/** The longest side that an image from a provider may have, in px. */
const MAX_RESULT_SIDE = 8192

/**
 * Draws the image the way the layer shows it, for tasks that work in the layer's coordinates. The
 * result includes `k`, the pixels per layer unit, which the expand tasks use for their margins.
 */
async function drawLayerImage({ file, placement }: PlacedFile) {
  const { image, profile } = await decodeImageFile(file)
  return { ...drawAtImageResolution(image, placement), profile }
}

/**
 * Reads the image in which an area will be changed. This is the stored image itself, so that everything outside the
 * area keeps its exact colours. A tiled image is first drawn as a single image that covers the layer, because it isn't
 * possible to change only one of the tiles.
 */
async function decodeEditableImage({ file, placement }: PlacedFile) {
  const { image, profile } = await decodeImageFile(file)
  const covers = placement.paint.imageScaleMode === 'TILE'
  const picture = covers ? drawAtImageResolution(image, placement).image : image
  // The mask must use the same pixel grid as `picture`, because callers compare the two by index.
  // A drawn tile picture spans the layer, whereas a stored image needs the area mapped into its
  // own pixels.
  const maskOf = (area: readonly Point[]) =>
    (covers ? rasterizeAreaInLayer : rasterizeAreaInImage)(area, placement, picture)
  return { image: picture, profile, covers, maskOf }
}

const isEmpty = (mask: Mask, { width, height }: PixelImage) => maskBounds(mask, width, height) === null

/**
 * Returns the supported aspect ratio that is closest to the aspect ratio of an image. `ratios` lists the aspect ratios
 * that a provider supports.
 */
const nearestRatio = ({ width, height }: { width: number; height: number }, ratios: readonly number[]) => {
  // The logarithm makes twice as wide and half as wide equally far away. For a square image,
  // ratios 2 and 0.5 both give 0.69, whereas plain subtraction would give 1 and 0.5.
  const far = (ratio: number) => Math.abs(Math.log(width / height / ratio))
  // On a tie, the earlier ratio wins. An empty list throws, because `reduce` has no initial value.
  return ratios.reduce((best, ratio) => (far(ratio) < far(best) ? ratio : best))
}

/** Decodes a provider's image, and converts it to the colour space of the image that it will be inserted into. */
async function decodeProviderResult(base64: string, targetProfile: 'SRGB' | 'DISPLAY_P3') {
  const bytes = decodeBase64(base64)
  if (!bytes) throw new Error('The answer is no picture.')
  const size = readImageInfo(bytes)
  // Check the size before decoding: a file can claim dimensions that would take gigabytes of memory.
  if (size && Math.max(size.width, size.height) > MAX_RESULT_SIDE)
    throw new Error(`The answer is too large: ${size.width} × ${size.height} px.`)
  const read = await decodeImageFile(bytes)
  // Without this, the pixels would show wrong colours once they are mixed with the original or
  // encoded with its profile.
  return convertProfile(read.image, read.profile, targetProfile)
}

/** Converts margins from the layer's units to pixels. `k` is the number of pixels per unit. */
const scaleMargins = (margins: { left: number; top: number; right: number; bottom: number }, k: number) => ({
  left: round(margins.left * k),
  top: round(margins.top * k),
  right: round(margins.right * k),
  bottom: round(margins.bottom * k),
})

export const imageTasks: Does = {
  async measure({ file }) {
    const bitmap = await createImageBitmap(new Blob([file]))
    const { width, height } = bitmap
    bitmap.close()
    return { width, height }
  },

  async removeBackground({ file }, { run }) {
    const { image, profile } = await decodeImageFile(file)
    const cut = await removeBackground(image, run)
    return cut && encodeWithPreviews(cut, profile)
  },

  async boost({ file, to, model }, { run, signal, onProgress }) {
    const { image, profile } = await decodeImageFile(file)
    // The larger of the two ratios, so that neither side falls short of the target.
    const ratio = Math.max(to.width / image.width, to.height / image.height)
    // Each pass counts as a fourfold enlargement: ratio 4 needs one pass, ratio 5 gives 1.16 and
    // needs two. The small subtraction keeps a rounding error just above a whole number from
    // adding a pass. One pass runs even if the target isn't larger than the image.
    const passes = Math.max(1, Math.ceil(Math.log(ratio) / Math.log(4) - 1e-9))
    let large = image
    for (let pass = 0; pass < passes; pass++) {
      // Spreads the progress evenly over the passes: halfway through the second of two, it is (1 +
      // 0.5) / 2 = 0.75.
      const onTile = (done: number, total: number) => onProgress((pass + done / total) / passes)
      // Reduce the result of the first pass before the second one. At full size, the second pass would need 13 times as
      // many tiles without showing more detail.
      const { width, height } = pass > 0 ? inputSizeForBoost(large.width, large.height) : large
      const size = pass === passes - 1 ? to : undefined
      large = await upscaleImage(resizeImage(large, width, height), { model, run, signal, onTile }, size)
    }
    // Ensures exactly the requested size, whatever size the last pass returned.
    return encodeWithPreviews(resizeImage(large, to.width, to.height), profile)
  },

  async covers(task) {
    const { image } = await drawLayerImage(task)
    const mask = rasterizeAreaInLayer(task.area, task.placement, image)
    return isEmpty(mask, image) ? null : { megapixels: (image.width * image.height) / 1e6 }
  },

  async erase(task, { run }) {
    const { image, profile, covers, maskOf } = await decodeEditableImage(task)
    const mask = maskOf(task.area)
    if (isEmpty(mask, image)) return null
    return { picture: await encodeWithPreviews(await inpaintMasked(image, mask, run), profile), covers }
  },

  // The subject is cut from the image as the layer shows it, but the background comes from
  // `erase`, which decodes the file again and edits the stored image. Passing only `run` is
  // enough, because `erase` reads nothing else from its second argument.
  async isolate(task, { run }) {
    const { image, profile } = await drawLayerImage(task)
    const { size } = task.placement
    const found = await cutOutSubject(image, rasterizeAreaInLayer(task.area, task.placement, image), run)
    if (!found) return null
    const { rect } = found
    // Pixels per layer unit on each axis. With 1000 px across 500 units, `kx` is 2, so a subject
    // at pixel 300 is placed at 150.
    const [kx, ky] = [image.width / size.width, image.height / size.height]
    return {
      subject: await encodeWithPreviews(found.image, profile),
      rect: { x: rect.x / kx, y: rect.y / ky, width: rect.width / kx, height: rect.height / ky },
      background: task.fill ? await imageTasks.erase(task, { run } as never) : null,
    }
  },

  async blur(task) {
    const { image, profile, covers, maskOf } = await decodeEditableImage(task)
    const masks = task.areas.map(maskOf).filter((mask) => !isEmpty(mask, image))
    if (masks.length === 0) return null
    // Each area is applied to the result of the previous one, so overlapping areas are processed
    // more than once.
    const picture = masks.reduce(blurAndPixelateMasked, image)
    return { picture: await encodeWithPreviews(picture, profile), covers }
  },

  async askErase(task) {
    const { image, profile, maskOf } = await decodeEditableImage(task)
    const area = maskOf(task.area)
    if (isEmpty(area, image)) return null
    const mask = blankImage(image.width, image.height)
    // Alpha is the fourth byte of each pixel, so pixel 2 is written at byte 11.
    for (const [i, inside] of area.entries()) mask.data[i * 4 + 3] = inside ? ERASED : 255
    const frame = providerCanvasFor(image, nearestRatio(image, task.ratios))
    return {
      image: await encodeAsBase64(drawOnProviderCanvas(convertProfile(image, profile, 'SRGB'), frame)),
      mask: await encodeAsBase64(drawOnProviderCanvas(mask, frame, 255)),
    }
  },

  async takeErase(task) {
    const { image, profile, covers, maskOf } = await decodeEditableImage(task)
    const area = maskOf(task.area)
    const frame = providerCanvasFor(image, nearestRatio(image, task.ratios))
    const made = cropProviderResult(await decodeProviderResult(task.answer, profile), frame, image)
    // Copies back every pixel outside the area, so the provider's changes elsewhere are dropped.
    // This relies on `made` having the same dimensions as `image`.
    for (const [i, inside] of area.entries())
      if (!inside) made.data.set(image.data.subarray(i * 4, i * 4 + 4), i * 4)
    return { picture: await encodeWithPreviews(made, profile), covers }
  },

  async askExpand(task) {
    const { image, k, profile } = await drawLayerImage(task)
    // One pixel that isn't fully opaque is enough to refuse. The check uses the image as drawn in
    // the layer, not the stored file.
    if (image.data.some((value, i) => i % 4 === 3 && value < 255)) return null
    const { canvas, mask } = expandCanvas(
      convertProfile(image, profile, 'SRGB'),
      scaleMargins(task.insets, k),
    )
    // The ratio is chosen for the enlarged canvas, not for the image itself.
    const frame = providerCanvasFor(canvas, nearestRatio(canvas, task.ratios))
    return {
      image: await encodeAsBase64(drawOnProviderCanvas(canvas, frame)),
      mask: await encodeAsBase64(drawOnProviderCanvas(mask, frame)),
    }
  },

  async takeExpand(task) {
    const { image, k, profile } = await drawLayerImage(task)
    // Margins are rounded by the same function as in `askExpand`. With `k` = 2, margins of 50 and
    // 25 beside a 1000 px image give a canvas 1150 px wide.
    const insets = scaleMargins(task.insets, k)
    const canvas = {
      width: image.width + insets.left + insets.right,
      height: image.height + insets.top + insets.bottom,
    }
    const frame = providerCanvasFor(canvas, nearestRatio(canvas, task.ratios))
    const made = cropProviderResult(await decodeProviderResult(task.answer, profile), frame, canvas)
    const at = { x: insets.left, y: insets.top }
    return encodeWithPreviews(
      pasteOriginalOverGenerated(made, image, canvas.width, canvas.height, at),
      profile,
    )
  },

  async askEdit({ file, ratios }) {
    const { image, profile } = await decodeImageFile(file)
    const frame = providerCanvasFor(image, nearestRatio(image, ratios))
    return {
      image: await encodeAsBase64(drawOnProviderCanvas(convertProfile(image, profile, 'SRGB'), frame)),
    }
  },

  async takeEdit({ file, ratios, answer }) {
    // The original only supplies the size and the colour space here; none of its pixels are kept.
    const { image, profile } = await decodeImageFile(file)
    const frame = providerCanvasFor(image, nearestRatio(image, ratios))
    return encodeWithPreviews(
      cropProviderResult(await decodeProviderResult(answer, profile), frame, image),
      profile,
    )
  },

  async takeMade({ answer }) {
    return encodeWithPreviews(await decodeProviderResult(answer, 'SRGB'))
  },

  async reference({ file }) {
    const { image, profile } = await decodeImageFile(file)
    // Never enlarges: 4096 × 2048 gives 0.25 and becomes 1024 × 512, while an image within the
    // limit keeps its size.
    const k = Math.min(1, REFERENCE_SIDE / Math.max(image.width, image.height))
    return encodeAsBase64(
      convertProfile(resizeImage(image, image.width * k, image.height * k), profile, 'SRGB'),
    )
  },
}
