import type { Image } from 'canvaskit-wasm'
import { IMAGE_DISPLAY_P3, IMAGE_STRAIGHT } from '../engine.ts'
import { roomFor } from '../room.ts'
import { kit } from './kit.ts'
import type { Picture } from './pictures.ts'

/** A picture as one kind of surface needs it. All can be made again from its bitmap. */
interface Copies {
  /** For surfaces on the graphics card */
  texture: Image | null
  /** For surfaces in memory, where textures draw nothing; by their longer side */
  readonly rasters: Map<number, Image>
  used: number
}

/** The longest side of a picture that the graphics card takes; in memory any has room. */
export const graphics = { mostTexture: 16_384 }

/** What copies in memory may take, in bytes: the drawing module's memory has an end, and never shrinks. */
const MOST_BYTES = 128 * 2 ** 20
/** The same for what is being drawn together: a frame's photos would push each other out and be copied without end. */
const MOST_AT_ONCE = 768 * 2 ** 20
/** So long ago something counts as drawn together: large copies take seconds on a busy computer. */
const AT_ONCE_MS = 30_000
/** No copy is made smaller than this. */
const LEAST_SIDE = 32

/** The one used last stands last. */
const copies = new Map<Picture, Copies>()
let bytes = 0
let shortages = 0

/** Rises when copies had to go: recordings that hold some keep their memory taken. */
export const copyShortages = (): number => shortages

export function copyCount(): number {
  let count = 0
  for (const { texture, rasters } of copies.values()) count += rasters.size + (texture ? 1 : 0)
  return count
}

/**
 * The native image for a kind of surface, on which the whole picture is drawn `side` pixels long. One that need not be
 * `exact` is smaller where memory has no room for all that is drawn together.
 */
export function imageFor(picture: Picture, raster: boolean, side = picture.held, exact = true): Image | null {
  const { source, flags } = picture
  if (!source) return picture.image
  const own = copies.get(picture) ?? { texture: null, rasters: new Map(), used: 0 }
  own.used = performance.now()
  copies.delete(picture)
  copies.set(picture, own)
  if (!raster) return (own.texture ??= texture(source, flags))
  let size = picture.held
  while (size / 2 >= Math.max(side, LEAST_SIDE)) size = Math.ceil(size / 2)
  const sidesAt = (longer: number) =>
    [picture.width, picture.height].map((whole) => Math.max(1, Math.round((whole * longer) / picture.held)))
  const hasRoom = (longer: number) =>
    makeRoom(sidesAt(longer).reduce((a, b) => a * b) * 4, picture, exact) || longer / 2 < LEAST_SIDE
  while (!own.rasters.has(size) && !hasRoom(size)) size = Math.ceil(size / 2)
  const known = own.rasters.get(size)
  if (known) return known
  const [width, height] = sidesAt(size) as [number, number]
  const image = rasterCopy(source, width, height, flags)
  if (!image) return null
  own.rasters.set(size, image)
  bytes += width * height * 4
  return image
}

/** Whether there is room for another copy, once those went that nothing was drawn from for a while. */
function makeRoom(needed: number, keep: Picture, exact: boolean): boolean {
  const most = roomFor(MOST_BYTES)
  if (bytes + needed <= most) return true
  const since = performance.now() - AT_ONCE_MS
  const before = bytes
  // more than is needed, or each further picture would push one out
  for (const [picture, { rasters, used }] of copies) {
    const isDrawnNow = used > since
    if (bytes + needed <= (isDrawnNow ? roomFor(MOST_AT_ONCE) : most * 0.75)) break
    if (isDrawnNow && !exact) break
    if (picture !== keep && rasters.size) dropCopiesOf(picture)
  }
  const together = roomFor(MOST_AT_ONCE)
  if (!exact && bytes + needed > together) {
    // the ones that were drawn first leave more than crumbs to the last
    const drawn = [...copies].filter(([, { used }]) => used > since)
    const taken = drawn.map(([picture, { rasters }]) => (picture === keep ? needed : bytesOf(rasters)))
    const share = fairShare(taken, together)
    if (needed <= share)
      for (const [picture, { rasters }] of copies) {
        if (bytes + needed <= together) break
        if (picture !== keep && bytesOf(rasters) > share) dropCopiesOf(picture)
      }
  }
  if (bytes < before) shortages++
  return exact || bytes + needed <= together
}

/** What each may take of some room: the same, after those that need less. */
function fairShare(all: readonly number[], room: number): number {
  let [left, count] = [room, all.length]
  for (const needed of all.toSorted((a, b) => a - b)) {
    if (needed > left / count) break
    left -= needed
    count--
  }
  return left / Math.max(1, count)
}

const bytesOf = (rasters: Copies['rasters']): number =>
  [...rasters.values()].reduce((sum, image) => sum + image.width() * image.height() * 4, 0)

export function dropCopiesOf(picture: Picture): void {
  const own = copies.get(picture)
  if (!own) return
  copies.delete(picture)
  own.texture?.delete()
  bytes -= bytesOf(own.rasters)
  for (const image of own.rasters.values()) image.delete()
}

/** Those that nothing was drawn from since a moment; without one, all. */
export function dropCopies(since = Number.POSITIVE_INFINITY): void {
  for (const [picture, { used }] of copies) if (used <= since) dropCopiesOf(picture)
}

function infoOf(width: number, height: number, flags: number) {
  const module = kit()
  return {
    width,
    height,
    alphaType: flags & IMAGE_STRAIGHT ? module.AlphaType.Unpremul : module.AlphaType.Premul,
    colorType: module.ColorType.RGBA_8888,
    colorSpace: flags & IMAGE_DISPLAY_P3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
  }
}

/** Without its record a premultiplied bitmap is multiplied a second time. */
const texture = (bitmap: ImageBitmap, flags: number): Image =>
  kit().MakeLazyImageFromTextureSource(
    bitmap,
    infoOf(bitmap.width, bitmap.height, flags),
    !(flags & IMAGE_STRAIGHT),
  )

/** Pixels of a bitmap or an element in the drawing module's memory. */
export function rasterCopy(
  source: CanvasImageSource,
  width: number,
  height: number,
  flags = 0,
): Image | null {
  // The bitmap's values are the file's own and the browser takes them for sRGB: any other canvas converts them.
  const context = new OffscreenCanvas(width, height).getContext('2d', {
    colorSpace: 'srgb',
    willReadFrequently: true,
  })
  if (!context) return null
  context.imageSmoothingQuality = 'medium'
  context.drawImage(source, 0, 0, width, height)
  const { data } = context.getImageData(0, 0, width, height)
  premultiply(data)
  return kit().MakeImage(infoOf(width, height, flags & ~IMAGE_STRAIGHT), data, width * 4)
}

/** Scaled with straight alpha, what lies beside a clear part would take on the black of it. */
function premultiply(data: Uint8ClampedArray): void {
  for (let i = 3; i < data.length; i += 4) {
    const alpha = data[i] as number
    if (alpha === 255) continue
    for (let c = i - 3; c < i; c++) data[c] = Math.round(((data[c] as number) * alpha) / 255)
  }
}
