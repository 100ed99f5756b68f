import type { CanvasKit, Image, ImageInfo } from 'canvaskit-wasm'
import { copyPixels, copySide, LEAST_COPY, type PictureCopy, sizeAt } from '../../src/shared/look/copies.ts'
import { IMAGE_DISPLAY_P3, IMAGE_STRAIGHT } from '../engine.ts'
import { roomFor } from '../room.ts'
import { kit } from './kit.ts'
import type { Picture } from './pictures.ts'

/** A picture as one kind of surface needs it. All can be made again from its bitmap. */
interface Copies {
  /** For surfaces on the graphics card */
  texture: Image | null
  /** For surfaces in memory, where textures draw nothing; by their longer side, and by their colours where these are others */
  readonly rasters: Map<number | string, Image>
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
/** So many bytes are carried over before the clock is looked at: memory that is new to the page takes long. */
const STEP = 2 ** 20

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
  const own = copiesOf(picture)
  if (!raster) return (own.texture ??= texture(source, flags))
  let size = copySide(picture.held, side)
  const hasRoom = (longer: number) =>
    makeRoom(bytesAt(sizeAt(picture, longer)), picture, exact) || longer / 2 < LEAST_COPY
  while (!own.rasters.has(size) && !hasRoom(size)) size = Math.ceil(size / 2)
  const known = own.rasters.get(size)
  if (known) return known
  const { width, height } = sizeAt(picture, size)
  const image = rasterCopy(source, width, height, flags)
  if (image) keep(own, size, image)
  return image
}

/** They count as used now. */
function copiesOf(picture: Picture): Copies {
  const own = copies.get(picture) ?? { texture: null, rasters: new Map(), used: 0 }
  own.used = performance.now()
  copies.delete(picture)
  copies.set(picture, own)
  return own
}

const bytesAt = ({ width, height }: Pick<PictureCopy, 'width' | 'height'>): number => width * height * 4

function keep({ rasters }: Copies, key: number | string, image: Image): void {
  rasters.set(key, image)
  bytes += image.width() * image.height() * 4
}

/** What a picture's copies in other colours may take, in bytes. */
const MOST_RECOLOURED = 32 * 2 ** 20
/** By layer, the copy in other colours that it showed last. */
const shownLast = new WeakMap<object, { own: Copies; side: number; key: string }>()

/** Answers how many bytes it took. */
function drop({ rasters }: Copies, key: number | string): number {
  const image = rasters.get(key)
  if (!image) return 0
  const size = bytesAt({ width: image.width(), height: image.height() })
  rasters.delete(key)
  image.delete()
  bytes -= size
  return size
}

/**
 * A copy in memory in other colours, which `look` names. Null where the image is no such copy, or memory has no room for
 * another one. A slider makes a new one with each step, which takes the place of the layer's last one.
 */
export function recoloured(
  layer: object,
  picture: Picture,
  copy: Image,
  look: string,
  recolour: (pixels: Uint8Array) => void,
): Image | null {
  const own = copies.get(picture)
  const [width, height] = [copy.width(), copy.height()]
  const side = Math.max(width, height)
  if (own?.rasters.get(side) !== copy) return null
  const key = `${side} ${look}`
  const last = shownLast.get(layer)
  shownLast.set(layer, { own, side, key })
  if (last?.own === own && last.side === side && last.key !== key) drop(own, last.key)
  const known = own.rasters.get(key)
  if (known) return known
  const others = [...own.rasters].filter(([key]) => typeof key === 'string')
  let taken = bytesOf(new Map(others))
  for (const [other] of others) {
    if (taken + bytesAt({ width, height }) <= MOST_RECOLOURED) break
    taken -= drop(own, other)
  }
  if (!makeRoom(bytesAt({ width, height }), picture, false)) return null
  const info = infoOf(width, height, picture.flags & ~IMAGE_STRAIGHT)
  const pixels = copy.readPixels(0, 0, info) as Uint8Array | null
  if (!pixels) return null
  recolour(pixels)
  const image = kit().MakeImage(info, pixels, width * 4)
  if (image) keep(own, key, image)
  return image
}

/** A copy that was made beside the page, on its way into the drawing module's memory. */
interface Coming extends PictureCopy {
  /** Where it will lie there; 0 before any of it does */
  address: number
  done: number
}
const coming = new WeakMap<Picture, Coming[]>()

/** What the drawing module's own way does in one go. */
interface Heap {
  readonly HEAPU8: Uint8Array
  _malloc(size: number): number
  _free(address: number): void
  _MakeImage(info: ImageInfo, address: number, size: number, rowBytes: number): Image | null
}
const heapOf = (module: CanvasKit) => module as unknown as Heap

/** Their pixels are gone once they are carried over. */
export function expectCopies(picture: Picture, made: readonly PictureCopy[]): void {
  if (made.length)
    coming.set(
      picture,
      made.map((copy) => ({ ...copy, address: 0, done: 0 })),
    )
}

/** Carries over what was made for a picture, until a time; answers whether that's all. */
export function carryCopies(picture: Picture, until: number): boolean {
  const left = coming.get(picture) ?? []
  for (let copy = left[0]; copy; copy = left[0]) {
    const { width, height, pixels } = copy
    const heap = heapOf(kit())
    if (!copy.address && makeRoom(pixels.length, picture, false)) copy.address = heap._malloc(pixels.length)
    while (copy.address && copy.done < pixels.length) {
      if (performance.now() >= until) return false
      heap.HEAPU8.set(pixels.subarray(copy.done, copy.done + STEP), copy.address + copy.done)
      copy.done += STEP
    }
    left.shift()
    // without room a smaller one is made when it is drawn
    if (!copy.address) continue
    const info = infoOf(width, height, picture.flags & ~IMAGE_STRAIGHT)
    const image = heap._MakeImage(info, copy.address, pixels.length, width * 4)
    if (image) keep(copiesOf(picture), Math.max(width, height), image)
    // a garbage collection that would give it back may be minutes away
    const spent = pixels.buffer as ArrayBuffer
    spent.transfer?.(0)
  }
  coming.delete(picture)
  return true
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
  for (const { address } of coming.get(picture) ?? []) if (address) heapOf(kit())._free(address)
  coming.delete(picture)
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
  const copy = copyPixels(source, { width, height })
  return copy && kit().MakeImage(infoOf(width, height, flags & ~IMAGE_STRAIGHT), copy.pixels, width * 4)
}
