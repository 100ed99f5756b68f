import type { CanvasKit, Image, ImageInfo } from 'canvaskit-wasm'
import {
  createScaledImage,
  fitSizeToLongerSide,
  MIN_SCALED_IMAGE_SIDE,
  type ScaledImage,
  scaledImageSideFor,
} from '../../src/shared/look/scaled-images.ts'
import { cacheLimitFor } from '../cache-limits.ts'
import { IMAGE_DISPLAY_P3, IMAGE_STRAIGHT } from '../engine.ts'
import type { DecodedImage } from './images.ts'
import { kit } from './kit.ts'

/**
 * The copies of a decoded image that the drawing module needs to draw it. They can be created again from the image's
 * bitmap at any time.
 */
interface NativeCopies {
  /** The copy for surfaces on the graphics card. */
  texture: Image | null
  /**
   * Copies for surfaces in memory, which can't draw textures. The key is the longer side in pixels, followed by the
   * colour adjustments if the copy has any.
   */
  readonly rasters: Map<number | string, Image>
  /** When the image was last drawn, as a value of `performance.now()`. */
  used: number
}

/** The longest side in pixels that an image on the graphics card can have. Images in memory have no such limit. */
export const graphicsLimits = { mostTexture: 16_384 }

/**
 * The normal limit for all copies in memory, in bytes. The drawing module's memory is limited, and once it has grown it
 * never shrinks.
 */
const MAX_COPY_BYTES = 128 * 2 ** 20
/**
 * The higher limit, in bytes, that applies while all copies belong to images that are being drawn at the same time.
 * With the normal limit, the photos in one frame would replace each other's copies again and again.
 */
const MAX_BYTES_AT_ONCE = 768 * 2 ** 20
/**
 * Images drawn within this time count as drawn at the same time. It is long because copying large images can take
 * seconds on a busy device.
 */
const AT_ONCE_MS = 30_000
/** Number of bytes to copy between two checks of the deadline. Writing to newly allocated memory is slow. */
const TRANSFER_STEP_BYTES = 2 ** 20

/** The copies of each image. The image that was drawn most recently is last. */
const copies = new Map<DecodedImage, NativeCopies>()
let bytes = 0
let shortages = 0

/**
 * Returns how often copies had to be freed because memory was short. When this number rises, the canvas must discard
 * its recordings that contain images, because they still keep the freed copies in memory.
 */
export const countMemoryShortages = (): number => shortages

export function countImageCopies(): number {
  let count = 0
  for (const { texture, rasters } of copies.values()) count += rasters.size + (texture ? 1 : 0)
  return count
}

/**
 * Returns the copy of an image to draw: in memory if `inMemory`, otherwise a texture on the graphics card. `drawnSide`
 * is the length of the whole image's longer side as it is drawn, in device pixels. If `needsFullSize` is false, the
 * copy can be smaller when memory is short.
 */
export function nativeImageFor(
  picture: DecodedImage,
  inMemory: boolean,
  drawnSide = picture.held,
  needsFullSize = true,
): Image | null {
  const { source, flags } = picture
  if (!source) return picture.image
  const own = getOrCreateCopies(picture)
  if (!inMemory) return (own.texture ??= createTexture(source, flags))
  let size = scaledImageSideFor(picture.held, drawnSide)
  const hasRoom = (longer: number) =>
    freeMemoryFor(bytesForSize(fitSizeToLongerSide(picture, longer)), picture, needsFullSize) ||
    longer / 2 < MIN_SCALED_IMAGE_SIDE
  while (!own.rasters.has(size) && !hasRoom(size)) size = Math.ceil(size / 2)
  const known = own.rasters.get(size)
  if (known) return known
  const { width, height } = fitSizeToLongerSide(picture, size)
  const image = createImageInMemory(source, width, height, flags)
  if (image) addCopy(own, size, image)
  return image
}

/** Returns an image's copies, and records that they are being used now. */
function getOrCreateCopies(picture: DecodedImage): NativeCopies {
  const own = copies.get(picture) ?? { texture: null, rasters: new Map(), used: 0 }
  own.used = performance.now()
  copies.delete(picture)
  copies.set(picture, own)
  return own
}

const bytesForSize = ({ width, height }: Pick<ScaledImage, 'width' | 'height'>): number => width * height * 4

function addCopy({ rasters }: NativeCopies, key: number | string, image: Image): void {
  rasters.set(key, image)
  bytes += image.width() * image.height() * 4
}

/** Maximum size of all colour-adjusted copies of one image, in bytes. */
const MAX_ADJUSTED_BYTES = 32 * 2 ** 20
/** The colour-adjusted copy that each layer showed last. It is freed when the layer's adjustments change. */
const shownLast = new WeakMap<object, { own: NativeCopies; side: number; key: string }>()

/** Frees a copy and returns its size in bytes. */
function freeCopy({ rasters }: NativeCopies, key: number | string): number {
  const image = rasters.get(key)
  if (!image) return 0
  const size = bytesForSize({ width: image.width(), height: image.height() })
  rasters.delete(key)
  image.delete()
  bytes -= size
  return size
}

/**
 * Returns a copy of an image in memory with adjusted colours. `adjustmentKey` is a text that identifies the
 * adjustments. Returns null if `nativeImage` isn't one of the image's own copies, or if there isn't enough memory.
 * While a slider is dragged, each new copy replaces the layer's last one.
 */
export function colorAdjustedCopy(
  layer: object,
  picture: DecodedImage,
  nativeImage: Image,
  adjustmentKey: string,
  recolour: (pixels: Uint8Array) => void,
): Image | null {
  const own = copies.get(picture)
  const [width, height] = [nativeImage.width(), nativeImage.height()]
  const side = Math.max(width, height)
  if (own?.rasters.get(side) !== nativeImage) return null
  const key = `${side} ${adjustmentKey}`
  const last = shownLast.get(layer)
  shownLast.set(layer, { own, side, key })
  if (last?.own === own && last.side === side && last.key !== key) freeCopy(own, last.key)
  const known = own.rasters.get(key)
  if (known) return known
  const others = [...own.rasters].filter(([key]) => typeof key === 'string')
  let taken = bytesOfCopies(new Map(others))
  for (const [other] of others) {
    if (taken + bytesForSize({ width, height }) <= MAX_ADJUSTED_BYTES) break
    taken -= freeCopy(own, other)
  }
  if (!freeMemoryFor(bytesForSize({ width, height }), picture, false)) return null
  const info = imageInfoFor(width, height, picture.flags & ~IMAGE_STRAIGHT)
  const pixels = nativeImage.readPixels(0, 0, info) as Uint8Array | null
  if (!pixels) return null
  recolour(pixels)
  const image = kit().MakeImage(info, pixels, width * 4)
  if (image) addCopy(own, key, image)
  return image
}

/** A copy that was created in a worker and is being transferred to the drawing module's memory. */
interface IncomingCopy extends ScaledImage {
  /** Where the copy is in the drawing module's memory; 0 before the transfer starts. */
  address: number
  /** The number of bytes transferred so far. */
  done: number
}
const incomingCopies = new WeakMap<DecodedImage, IncomingCopy[]>()

/**
 * Internal functions of the drawing module, used to create an image in small steps. The public function does it in a
 * single step, which would block the page for too long.
 */
interface Heap {
  readonly HEAPU8: Uint8Array
  _malloc(size: number): number
  _free(address: number): void
  _MakeImage(info: ImageInfo, address: number, size: number, rowBytes: number): Image | null
}
const heapOf = (module: CanvasKit) => module as unknown as Heap

/**
 * Registers copies of an image that were created in a worker. `transferCopiesToWasm` then moves them to the drawing
 * module step by step, and empties their pixel arrays.
 */
export function registerWorkerCopies(picture: DecodedImage, workerCopies: readonly ScaledImage[]): void {
  if (workerCopies.length)
    incomingCopies.set(
      picture,
      workerCopies.map((copy) => ({ ...copy, address: 0, done: 0 })),
    )
}

/**
 * Transfers an image's registered copies to the drawing module, until the time `deadline`. Returns whether all have
 * been transferred.
 */
export function transferCopiesToWasm(picture: DecodedImage, deadline: number): boolean {
  const left = incomingCopies.get(picture) ?? []
  for (let copy = left[0]; copy; copy = left[0]) {
    const { width, height, pixels } = copy
    const heap = heapOf(kit())
    if (!copy.address && freeMemoryFor(pixels.length, picture, false))
      copy.address = heap._malloc(pixels.length)
    while (copy.address && copy.done < pixels.length) {
      if (performance.now() >= deadline) return false
      heap.HEAPU8.set(pixels.subarray(copy.done, copy.done + TRANSFER_STEP_BYTES), copy.address + copy.done)
      copy.done += TRANSFER_STEP_BYTES
    }
    left.shift()
    // without enough memory this copy is skipped, and a smaller one is created when the image is drawn
    if (!copy.address) continue
    const info = imageInfoFor(width, height, picture.flags & ~IMAGE_STRAIGHT)
    const image = heap._MakeImage(info, copy.address, pixels.length, width * 4)
    if (image) addCopy(getOrCreateCopies(picture), Math.max(width, height), image)
    // frees the pixels at once, as the next garbage collection may be minutes away
    const spent = pixels.buffer as ArrayBuffer
    spent.transfer?.(0)
  }
  incomingCopies.delete(picture)
  return true
}

/**
 * Returns whether there is enough memory for another copy. If necessary, first frees copies that haven't been used for
 * a while, but not those of the image `keptPicture`. With `isRequired`, the copy may exceed the limit.
 */
function freeMemoryFor(neededBytes: number, keptPicture: DecodedImage, isRequired: boolean): boolean {
  const most = cacheLimitFor(MAX_COPY_BYTES)
  if (bytes + neededBytes <= most) return true
  const since = performance.now() - AT_ONCE_MS
  const before = bytes
  // Frees more than this copy needs. Otherwise, every further image would have to free memory again.
  for (const [picture, { rasters, used }] of copies) {
    const isDrawnNow = used > since
    if (bytes + neededBytes <= (isDrawnNow ? cacheLimitFor(MAX_BYTES_AT_ONCE) : most * 0.75)) break
    if (isDrawnNow && !isRequired) break
    if (picture !== keptPicture && rasters.size) freeCopiesOf(picture)
  }
  const together = cacheLimitFor(MAX_BYTES_AT_ONCE)
  if (!isRequired && bytes + neededBytes > together) {
    // If the images that are drawn now don't all fit, each may use only its fair share. Otherwise the first ones would
    // leave no memory for the last.
    const drawn = [...copies].filter(([, { used }]) => used > since)
    const taken = drawn.map(([picture, { rasters }]) =>
      picture === keptPicture ? neededBytes : bytesOfCopies(rasters),
    )
    const share = fairShare(taken, together)
    if (neededBytes <= share)
      for (const [picture, { rasters }] of copies) {
        if (bytes + neededBytes <= together) break
        if (picture !== keptPicture && bytesOfCopies(rasters) > share) freeCopiesOf(picture)
      }
  }
  if (bytes < before) shortages++
  return isRequired || bytes + neededBytes <= together
}

/**
 * Returns how much memory each image may use if the available memory is divided fairly. Images that need less than this
 * get all the memory that they need, and the other images share the rest equally.
 */
function fairShare(neededBytes: readonly number[], availableBytes: number): number {
  let [left, count] = [availableBytes, neededBytes.length]
  for (const needed of neededBytes.toSorted((a, b) => a - b)) {
    if (needed > left / count) break
    left -= needed
    count--
  }
  return left / Math.max(1, count)
}

const bytesOfCopies = (rasters: NativeCopies['rasters']): number =>
  [...rasters.values()].reduce((sum, image) => sum + image.width() * image.height() * 4, 0)

export function freeCopiesOf(picture: DecodedImage): void {
  for (const { address } of incomingCopies.get(picture) ?? []) if (address) heapOf(kit())._free(address)
  incomingCopies.delete(picture)
  const own = copies.get(picture)
  if (!own) return
  copies.delete(picture)
  own.texture?.delete()
  bytes -= bytesOfCopies(own.rasters)
  for (const image of own.rasters.values()) image.delete()
}

/**
 * Frees the copies of images that were last drawn at the time `since` or earlier. Without `since`, frees all copies.
 */
export function freeUnusedCopies(since = Number.POSITIVE_INFINITY): void {
  for (const [picture, { used }] of copies) if (used <= since) freeCopiesOf(picture)
}

function imageInfoFor(width: number, height: number, flags: number) {
  const module = kit()
  return {
    width,
    height,
    alphaType: flags & IMAGE_STRAIGHT ? module.AlphaType.Unpremul : module.AlphaType.Premul,
    colorType: module.ColorType.RGBA_8888,
    colorSpace: flags & IMAGE_DISPLAY_P3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
  }
}

/**
 * Creates a texture from a bitmap. The last argument says whether the bitmap's colours are already premultiplied, so
 * that they aren't multiplied by alpha twice.
 */
const createTexture = (bitmap: ImageBitmap, flags: number): Image =>
  kit().MakeLazyImageFromTextureSource(
    bitmap,
    imageInfoFor(bitmap.width, bitmap.height, flags),
    !(flags & IMAGE_STRAIGHT),
  )

/** Copies the pixels of a bitmap or an HTML element into the drawing module's memory. */
export function createImageInMemory(
  source: CanvasImageSource,
  width: number,
  height: number,
  flags = 0,
): Image | null {
  const copy = createScaledImage(source, { width, height })
  return copy && kit().MakeImage(imageInfoFor(width, height, flags & ~IMAGE_STRAIGHT), copy.pixels, width * 4)
}
