import type { Image } from 'canvaskit-wasm'
import type { ScaledImage } from '../../src/shared/look/scaled-images.ts'
import { IMAGE_STRAIGHT } from '../engine.ts'
import { freeCopiesOf, registerWorkerCopies, transferCopiesToWasm } from './image-copies.ts'
import { kit } from './kit.ts'

/**
 * A decoded image, shared by all engines on the page. It is kept until a larger version arrives, or until it is reduced
 * because memory is short.
 */
export interface DecodedImage {
  readonly width: number
  readonly height: number
  /**
   * The longer side of the decoded pixels. 0 for the blurred placeholder that is shown until the first pixels arrive.
   */
  readonly held: number
  /** The bitmap from which the copies for drawing are created. */
  readonly source: ImageBitmap | null
  /**
   * An image in the drawing module's memory, which can be drawn on all surfaces. Placeholders have it instead of a
   * bitmap.
   */
  readonly image: Image | null
  readonly flags: number
}

/**
 * A function that is called when an image changes. `came` is the longer side of the pixels that have arrived. It is 0
 * if there are no new pixels (for a placeholder or a reduced image), and null if loading has failed.
 */
type Listener = (hash: string, came: number | null) => void

/** The longer side of the small copy that is stored for each image, in pixels. */
export const SMALL_COPY_SIDE = 512
/** Bitmaps with more pixels take long to prepare for drawing, so only one of them is added per frame. */
const LARGE_IMAGE_PIXELS = 1_000_000

const decodedImages = new Map<string, DecodedImage>()
const arriving = new Map<string, DecodedImage>()
const shrinking = new WeakSet<DecodedImage>()
const failed = new Set<string>()
const decoding = new Set<string>()
const listeners = new Set<Listener>()

export const hasImageFailed = (hash: string): boolean => failed.has(hash)
export const isImageDecoding = (hash: string): boolean => decoding.has(hash)
export const markImageDecoding = (hash: string, isOn: boolean): void =>
  void (isOn ? decoding.add(hash) : decoding.delete(hash))
export const decodedImageOf = (hash: string): DecodedImage | undefined => decodedImages.get(hash)

/**
 * Registers a listener for images that arrive, get better or fail to load. Returns a function that removes the
 * listener.
 */
export function onImageChange(listener: Listener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Keeps the larger one of two versions of an image, and frees the other. */
function keepLargerImage(images: Map<string, DecodedImage>, hash: string, picture: DecodedImage): void {
  const before = images.get(hash)
  if (before?.source && before.source === picture.source) return
  if (before && picture.held < before.held) return freeDecodedImage(picture)
  if (before) freeDecodedImage(before)
  images.set(hash, picture)
}

function storeDecodedImage(hash: string, picture: DecodedImage): void {
  keepLargerImage(decodedImages, hash, picture)
  failed.delete(hash)
  for (const listener of listeners) listener(hash, picture.held)
}

function freeDecodedImage(picture: DecodedImage): void {
  freeCopiesOf(picture)
  picture.image?.delete()
  picture.source?.close()
}

function imageFromBitmap(source: ImageBitmap, flags: number): DecodedImage {
  const { width, height } = source
  return { width, height, held: Math.max(width, height), source, image: null, flags }
}

/**
 * Adds a decoded image. Large images can't be drawn until there is time to transfer them to the drawing module.
 * `scaledCopies` are smaller copies that were created together with the bitmap.
 */
export function addImageBitmap(
  hash: string,
  bitmap: ImageBitmap,
  flags: number,
  scaledCopies: readonly ScaledImage[] = [],
): void {
  const picture = imageFromBitmap(bitmap, flags)
  registerWorkerCopies(picture, scaledCopies)
  if (bitmap.width * bitmap.height > LARGE_IMAGE_PIXELS) keepLargerImage(arriving, hash, picture)
  else storeDecodedImage(hash, picture)
}

/**
 * Transfers up to `maxCount` of the waiting large images to the drawing module, so that they can be drawn. Transfers
 * are slow, so this stops at the time `deadline`. Returns whether any images are still waiting.
 */
export function storeWaitingLargeImages(
  maxCount = Number.POSITIVE_INFINITY,
  deadline = Number.POSITIVE_INFINITY,
): boolean {
  let count = 0
  for (const [hash, picture] of arriving) {
    if (count++ >= maxCount || !transferCopiesToWasm(picture, deadline)) break
    arriving.delete(hash)
    storeDecodedImage(hash, picture)
  }
  return areLargeImagesWaiting()
}

/** Whether large images are waiting to be transferred for drawing. */
export const areLargeImagesWaiting = (): boolean => arriving.size > 0

/** Returns the memory that decoded images use, in bytes. */
export function decodedImageBytes(): number {
  let size = 0
  for (const picture of decodedImages.values())
    if (picture.source && !shrinking.has(picture)) size += picture.width * picture.height * 4
  return size
}

/**
 * Replaces an image by a smaller version to save memory. If more pixels are needed later, the image is requested again.
 */
export async function shrinkImage(hash: string, side: number): Promise<void> {
  const picture = decodedImages.get(hash)
  if (!picture?.source || picture.held <= side || shrinking.has(picture)) return
  const { source, flags } = picture
  const scale = side / picture.held
  shrinking.add(picture)
  const small = await createImageBitmap(source, {
    resizeWidth: Math.max(1, Math.round(picture.width * scale)),
    resizeHeight: Math.max(1, Math.round(picture.height * scale)),
    resizeQuality: 'high',
    premultiplyAlpha: flags & IMAGE_STRAIGHT ? 'none' : 'premultiply',
    colorSpaceConversion: 'none',
  }).finally(() => shrinking.delete(picture))
  if (decodedImages.get(hash) !== picture) return small.close()
  freeDecodedImage(picture)
  decodedImages.set(hash, imageFromBitmap(small, flags))
  // 0 means that no new pixels have arrived, so listeners that wait for pixels keep waiting
  for (const listener of listeners) listener(hash, 0)
}

/**
 * Adds a small, premultiplied image as a blurred placeholder, which is shown first. Returns false if there is no memory
 * for it.
 */
export function addBlurredPlaceholder(
  hash: string,
  width: number,
  height: number,
  rgba: Uint8Array,
): boolean {
  const module = kit()
  const image = module.MakeImage(
    {
      width,
      height,
      alphaType: module.AlphaType.Premul,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: module.ColorSpace.SRGB,
    },
    rgba,
    width * 4,
  )
  if (image) storeDecodedImage(hash, { width, height, held: 0, source: null, image, flags: 0 })
  return image !== null
}

/**
 * Decodes an image file with the drawing module, for environments without a browser's image decoder. Returns false if
 * the format is unknown.
 */
export function addEncodedImage(hash: string, bytes: Uint8Array): boolean {
  const image = kit().MakeImageFromEncoded(bytes)
  if (!image) return false
  const [width, height] = [image.width(), image.height()]
  storeDecodedImage(hash, { width, height, held: Math.max(width, height), source: null, image, flags: 0 })
  return true
}

/**
 * Records that loading an image has failed. An existing small copy is kept. A blurred placeholder is removed, as it
 * looks as if the image were still loading.
 */
export function markImageFailed(hash: string): void {
  const picture = decodedImages.get(hash)
  if (!picture?.held) {
    if (picture) freeDecodedImage(picture)
    decodedImages.delete(hash)
    failed.add(hash)
  }
  for (const listener of listeners) listener(hash, null)
}

export const imageHashToHex = (hash: Uint8Array | undefined): string => {
  let text = ''
  if (hash) for (const byte of hash) text += byte.toString(16).padStart(2, '0')
  return text
}
