import { type PendingAssets, READY_TIMEOUT_MS } from '../../src/shared/export/settings.ts'
import { boxesOverlap, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { calculateImagePlacement } from '../../src/shared/look/image-placement.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { cacheLimitFor } from '../cache-limits.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import {
  decodedImageBytes,
  decodedImageOf,
  hasImageFailed,
  imageHashToHex,
  isImageDecoding,
  onImageChange,
  SMALL_COPY_SIDE,
  shrinkImage,
} from './images.ts'

/** How an engine uses one image: which layers show it, and in which size it was requested. */
interface ImageUse {
  readonly hash: string
  readonly paint: Paint
  /**
   * The layers that were drawn with the image since it last changed, each with the length of the whole image's longer
   * side in the layer's units.
   */
  readonly layers: Map<Layer, { side: number; rev: number }>
  /** Upper bound for the sides in `layers`. With it, most frames needn't visit thousands of layers. */
  longest: number
  /** The size that was last requested, as the longer side in device pixels; −1 if there was no request. */
  asked: number
  /** Whether the requested image hasn't arrived yet. */
  waiting: boolean
  /**
   * Whether the image's small copy was requested and hasn't arrived yet. The full image may have been requested since
   * then.
   */
  smallComing: boolean
  /**
   * The size that an export needs: `side` is the longer side in pixels. Before the time `until`, the image isn't
   * reduced below this size, even if memory is short.
   */
  reserved: { side: number; until: number } | null
  /** Since when exports have been waiting for the image, and whether one of them has continued without it. */
  missed: { since: number; isLeft: boolean } | null
}

interface ImageDemand {
  readonly uses: Map<string, ImageUse>
  /** The part of the page that the canvas last showed, and its scale in device pixels per unit. */
  view: { box: Box; scale: number } | null
  /**
   * The largest scale at which no image on the page is missing or too small. Up to this scale, frames needn't check
   * again.
   */
  settled: number
  /** The earliest time at which an unfinished canvas checks again for missing images. */
  nextCheck: number
}

const demands = new WeakMap<EngineInstance, ImageDemand>()
/** Engines that show images. The references are weak, as engines don't report when they are no longer used. */
const enginesWithImages = new Set<WeakRef<EngineInstance>>()
/**
 * The images in the thumbnail that is being drawn, each with the length of its longer side in the thumbnail's units.
 * Null at other times.
 */
let imagesInThumbnail: Map<ImageUse, number> | null = null

/**
 * When zooming in, the canvas reuses recorded drawings up to this magnification. Images need enough pixels for that.
 */
export const REUSE_MAGNIFICATION = 1.5
/** An image is requested again when it is drawn this many times larger than it is available. */
const TOLERANCE = 1.25
/**
 * The memory that decoded images may use, in bytes. Beyond that, they are reduced to the size in which they are shown.
 */
const IMAGE_MEMORY_BYTES = 512 * 2 ** 20
/**
 * How long an image stays reserved for an export. A waiting export keeps renewing its reservation. If it hasn't done so
 * for this long, the export was abandoned.
 */
const RESERVED_MS = 15_000
/**
 * How often an unfinished canvas checks for missing images, in milliseconds. It draws more frames until it is finished,
 * so no image is missed.
 */
const UNFINISHED_CHECK_MS = 100
/**
 * How long an export must have waited for an image before later exports no longer wait for it. Some exports, such as
 * screenshots, never wait, so their giving up doesn't mean that the image won't arrive.
 */
const MIN_WAIT_MS = READY_TIMEOUT_MS / 2

function imageDemandOf(instance: EngineInstance): ImageDemand {
  let found = demands.get(instance)
  if (!found) {
    demands.set(instance, (found = { uses: new Map(), view: null, settled: -1, nextCheck: 0 }))
    enginesWithImages.add(new WeakRef(instance))
  }
  return found
}

const originalSideOf = (paint: Paint): number =>
  Math.max(paint.originalImageWidth ?? 0, paint.originalImageHeight ?? 0)

function hasSmallCopy({ hash, paint }: ImageUse): boolean {
  const small = imageHashToHex(paint.imageThumbnail?.hash)
  return small !== '' && small !== hash
}

function imageUseOf(instance: EngineInstance, hash: string, paint: Paint): ImageUse {
  const { uses } = imageDemandOf(instance)
  let use = uses.get(hash)
  if (!use) {
    use = {
      hash,
      paint,
      layers: new Map(),
      longest: 0,
      asked: -1,
      waiting: false,
      smallComing: false,
      reserved: null,
      missed: null,
    }
    uses.set(hash, use)
  }
  return use
}

/** Returns the length of the whole image's longer side in the layer's units, including parts that are cropped. */
export function uncroppedImageSide(layer: Layer, paint: Paint, hash: string): number {
  const { x: w, y: h } = layer.laid.size
  const picture = decodedImageOf(hash)
  const pixels = originalSideOf(paint) || Math.max(picture?.width ?? 0, picture?.height ?? 0)
  const { density } = calculateImagePlacement(paint, w, h, picture)
  return pixels && density > 0 ? pixels / density : Math.max(w, h)
}

/** Records that a layer shows an image, and in which size. */
export function recordImageUse(
  instance: EngineInstance,
  layer: Layer,
  paint: Paint,
  hash: string,
  side: number,
): void {
  if (layer.animatedLayer) layer = layer.animatedLayer
  const use = imageUseOf(instance, hash, paint)
  const known = use.layers.get(layer)
  if (!known || side > known.side) imageDemandOf(instance).settled = -1
  // a layer may show the same image several times, in different sizes
  if (known?.rev !== layer.rev || side > known.side) use.layers.set(layer, { side, rev: layer.rev })
  use.longest = Math.max(use.longest, side)
  imagesInThumbnail?.set(use, Math.max(side, imagesInThumbnail.get(use) ?? 0))
}

function requestImage(instance: EngineInstance, use: ImageUse, maxDevicePx: number, copySide?: number): void {
  use.waiting = true
  use.asked = maxDevicePx
  if (maxDevicePx <= SMALL_COPY_SIDE && hasSmallCopy(use)) use.smallComing = true
  const thumbnailHash = imageHashToHex(use.paint.imageThumbnail?.hash)
  const { thumbHash } = use.paint
  instance.emit({
    type: 'REQUEST_IMAGE',
    hash: use.hash,
    maxDevicePx,
    ...(copySide ? { copySide } : {}),
    ...(thumbnailHash ? { thumbnailHash } : {}),
    ...(thumbHash?.length ? { thumbHash: btoa(String.fromCharCode(...thumbHash)) } : {}),
  })
}

/**
 * Whether an image must be requested to be drawn `drawnSide` pixels long. Returns false if this size was already
 * requested, so that not every frame requests it again.
 */
function mustRequestImage(use: ImageUse, drawnSide: number, tolerance = TOLERANCE): boolean {
  if (hasImageFailed(use.hash) || (use.asked >= 0 && drawnSide <= tolerance * use.asked)) return false
  const held = decodedImageOf(use.hash)?.held ?? 0
  if (held === 0) return true
  return drawnSide > tolerance * held && held < (originalSideOf(use.paint) || Number.POSITIVE_INFINITY)
}

/**
 * Requests the images that are missing or too small in the visible part of the page. Runs with every frame, and usually
 * there is nothing to do.
 */
export function requestMissingImages(instance: EngineInstance, scale: number, visibleBox: Box): void {
  const demand = imageDemandOf(instance)
  demand.view = { box: visibleBox, scale }
  if (demand.settled >= scale) return
  const now = performance.now()
  if (instance.canvas?.unfinished && now < demand.nextCheck) return
  demand.nextCheck = now + UNFINISHED_CHECK_MS
  demand.settled = scale
  for (const use of demand.uses.values()) {
    if (!use.longest || !mustRequestImage(use, Math.ceil(use.longest * scale))) continue
    const drawn = visibleImageSide(instance, use)
    if (drawn && mustRequestImage(use, drawn))
      requestImage(instance, use, drawn, instance.canvas?.software ? drawn * REUSE_MAGNIFICATION : undefined)
    // layers outside the view need a larger version of the image, so the next frame must check again
    if (drawn < use.longest * scale) demand.settled = -1
  }
}

/** Returns the longer side of an image on the canvas in device pixels, or 0 if the image isn't visible. */
function visibleImageSide(instance: EngineInstance, use: ImageUse): number {
  const { view } = imageDemandOf(instance)
  if (!view) return 0
  let most = 0
  for (const [layer, { side }] of use.layers) {
    if (side <= most) continue
    const { x, y } = layer.laid.size
    // a layer that several instances share may be anywhere on the page, so it counts as visible
    const seen =
      layer.shared ||
      (layer.node.page === instance.page &&
        boxesOverlap(transformedBounds(instance.doc.pageMatrix(layer), 0, 0, x, y), view.box))
    if (seen) most = side
  }
  return Math.ceil(most * view.scale)
}

/**
 * Draws a thumbnail with the images that are available now, and requests images that are missing or too small for
 * `scale`.
 */
export function drawAndRequestImages<T>(instance: EngineInstance, scale: number, draw: () => T): T {
  const sides = new Map<ImageUse, number>()
  imagesInThumbnail = sides
  try {
    return draw()
  } finally {
    imagesInThumbnail = null
    for (const [use, side] of sides) {
      const drawn = Math.ceil(side * scale)
      if (mustRequestImage(use, drawn)) requestImage(instance, use, drawn)
    }
  }
}

/**
 * Requests the images that an export at `scale` needs, and returns how many it has to wait for. Images that an earlier
 * export gave up on aren't waited for again.
 */
export function requestImagesForExport(
  instance: EngineInstance,
  paints: Iterable<readonly [Layer, Paint]>,
  scale: number,
): PendingAssets {
  const sides = new Map<ImageUse, number>()
  for (const [layer, paint] of paints) {
    const hash = imageHashToHex(paint.image?.hash)
    if (!hash) continue
    const use = imageUseOf(instance, hash, paint)
    sides.set(use, Math.max(uncroppedImageSide(layer, paint, hash), sides.get(use) ?? 0))
  }
  const awaited = { coming: 0, decoding: 0 }
  const now = performance.now()
  for (const [use, side] of sides) {
    // Small copies have lost detail through compression, which is visible unless they are drawn at half their size or
    // less. So twice the needed size is requested.
    const needed = Math.ceil(side * scale) * (hasSmallCopy(use) ? 2 : 1)
    if (!use.reserved || use.reserved.until < now) use.missed = null
    use.reserved = { side: needed, until: now + RESERVED_MS }
    if (mustRequestImage(use, needed, 1)) requestImage(instance, use, needed)
    const enough = Math.min(needed, originalSideOf(use.paint) || needed)
    const isMissing = use.waiting && (decodedImageOf(use.hash)?.held ?? 0) < enough
    use.missed = isMissing ? (use.missed ?? { since: now, isLeft: false }) : null
    if (!use.missed || use.missed.isLeft) continue
    awaited.coming++
    if (isImageDecoding(use.hash)) awaited.decoding++
  }
  return awaited
}

/**
 * Records that an export continues without images that it has waited for. Later exports then don't wait for them
 * either.
 */
export function giveUpOnImages(instance: EngineInstance, paints: Iterable<readonly [Layer, Paint]>): void {
  const { uses } = imageDemandOf(instance)
  const now = performance.now()
  for (const [, paint] of paints) {
    const missed = uses.get(imageHashToHex(paint.image?.hash))?.missed
    if (missed && now - missed.since >= MIN_WAIT_MS) missed.isLeft = true
  }
}

/** Whether exports draw an image from its small copy, because an earlier export waited for the full image in vain. */
export function isExportedFromSmallCopy(instance: EngineInstance, hash: string): boolean {
  const use = imageDemandOf(instance).uses.get(hash)
  return use?.waiting === true && use.missed?.isLeft === true
}

/**
 * Scales images down to the size that the canvas and exports need, until all images fit into the memory budget. Starts
 * with the oldest image, and never reduces the newest.
 */
function shrinkImagesToBudget(instances: readonly EngineInstance[], newestHash: string): void {
  let over = decodedImageBytes() - cacheLimitFor(IMAGE_MEMORY_BYTES)
  if (over <= 0) return
  const now = performance.now()
  for (const hash of new Set(instances.flatMap((instance) => [...imageDemandOf(instance).uses.keys()]))) {
    const picture = decodedImageOf(hash)
    if (!picture || picture.held <= SMALL_COPY_SIDE || hash === newestHash) continue
    const uses = instances.flatMap((instance) => {
      const use = imageDemandOf(instance).uses.get(hash)
      return use ? { instance, use } : []
    })
    let side = SMALL_COPY_SIDE
    for (const { instance, use } of uses) {
      const reserved = use.reserved && use.reserved.until > now ? use.reserved.side : 0
      // if the image hasn't been drawn since it arrived, it is needed in the requested size
      const drawn = use.layers.size ? visibleImageSide(instance, use) : use.asked
      side = Math.max(side, reserved, Math.ceil(drawn * TOLERANCE))
    }
    if (side * TOLERANCE >= picture.held) continue
    for (const { use } of uses) use.asked = -1
    void shrinkImage(hash, side).catch(() => {})
    over -= picture.width * picture.height * 4
    if (over <= 0) return
  }
}

/** Redraws the layers that show an image when the image arrives, gets better or fails to load. */
onImageChange((hash, came) => {
  const instances: EngineInstance[] = []
  for (const ref of enginesWithImages) {
    const instance = ref.deref()
    if (instance) instances.push(instance)
    else enginesWithImages.delete(ref)
  }
  for (const instance of instances) {
    const demand = imageDemandOf(instance)
    const use = demand.uses.get(hash)
    if (!use) continue
    demand.settled = -1
    if (came !== 0) {
      const ahead = came !== null && came <= SMALL_COPY_SIDE && use.smallComing && use.asked > SMALL_COPY_SIDE
      use.waiting &&= ahead
      use.smallComing = false
    }
    for (const layer of use.layers.keys()) instance.doc.markForRedraw(layer)
    use.layers.clear()
    use.longest = 0
    instance.redraw()
  }
  if (came) shrinkImagesToBudget(instances, hash)
})
