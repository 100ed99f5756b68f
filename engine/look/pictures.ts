import type { Image } from 'canvaskit-wasm'
import { IMAGE_DISPLAY_P3, IMAGE_STRAIGHT } from '../engine.ts'
import { kit } from './kit.ts'

/**
 * The decoded pictures of the page, shared by all its engines. A bitmap once given is kept until a better one
 * comes: whoever decodes hands each one out a single time.
 */
export interface Picture {
  readonly width: number
  readonly height: number
  /** A blur that stands in until any real pixels come */
  readonly placeholder: boolean
  /** Longer side in pixels; 0 for a placeholder */
  readonly held: number
  /** For surfaces on the graphics card */
  texture: Image | null
  /** For surfaces in memory, where textures draw nothing */
  raster: Image | null
  source: ImageBitmap | null
  flags: number
}

const held = new Map<string, Picture>()
const failed = new Set<string>()
const listeners = new Set<(hash: string) => void>()

export const isFailed = (hash: string): boolean => failed.has(hash)
export const pictureOf = (hash: string): Picture | undefined => held.get(hash)

/** Hears of each picture that came, got better or failed. */
export function onPicture(listener: (hash: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function put(hash: string, picture: Picture): boolean {
  const before = held.get(hash)
  if (before && !before.placeholder && (picture.placeholder || picture.held < before.held)) return false
  if (before && before.source !== picture.source) release(before)
  held.set(hash, picture)
  failed.delete(hash)
  for (const listener of listeners) listener(hash)
  return true
}

export function addBitmap(hash: string, bitmap: ImageBitmap, flags: number): void {
  const { width, height } = bitmap
  put(hash, {
    width,
    height,
    placeholder: false,
    held: Math.max(width, height),
    texture: null,
    raster: null,
    source: bitmap,
    flags,
  })
}

/** What decoded pictures take, in bytes. */
export function picturesSize(): number {
  let size = 0
  for (const { source, width, height } of held.values()) if (source) size += width * height * 4
  return size
}

/** The longer side of what stays of a picture out of sight. */
export const SMALL = 512

/** Keeps but a small copy of a picture, to show until it is asked for anew. */
export async function shrink(hash: string): Promise<void> {
  const picture = held.get(hash)
  if (!picture?.source || picture.held <= SMALL) return
  const { source, flags } = picture
  const scale = SMALL / picture.held
  const small = await createImageBitmap(source, {
    resizeWidth: Math.max(1, Math.round(picture.width * scale)),
    resizeHeight: Math.max(1, Math.round(picture.height * scale)),
    resizeQuality: 'medium',
    premultiplyAlpha: flags & IMAGE_STRAIGHT ? 'none' : 'premultiply',
    colorSpaceConversion: 'none',
  })
  if (held.get(hash) !== picture) return small.close()
  held.delete(hash)
  release(picture)
  addBitmap(hash, small, flags)
}

function release({ texture, raster, source }: Picture): void {
  texture?.delete()
  if (raster !== texture) raster?.delete()
  source?.close()
}

/** A small premultiplied picture, the blur that is shown first. */
export function addPlaceholder(hash: string, width: number, height: number, rgba: Uint8Array): boolean {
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
  if (!image) return false
  const used = put(hash, {
    width,
    height,
    placeholder: true,
    held: 0,
    texture: image,
    raster: image,
    source: null,
    flags: 0,
  })
  if (!used) image.delete()
  return true
}

/** A picture file where no browser decodes it; false when its format isn't known. */
export function addEncoded(hash: string, bytes: Uint8Array): boolean {
  const image = kit().MakeImageFromEncoded(bytes)
  if (!image) return false
  const [width, height] = [image.width(), image.height()]
  const used = put(hash, {
    width,
    height,
    placeholder: false,
    held: Math.max(width, height),
    texture: image,
    raster: image,
    source: null,
    flags: 0,
  })
  if (!used) image.delete()
  return true
}

export function markFailed(hash: string): void {
  if (held.has(hash) || failed.has(hash)) return
  failed.add(hash)
  for (const listener of listeners) listener(hash)
}

/** The native image for a kind of surface, made when it is first drawn there. */
export function imageFor(picture: Picture, raster: boolean): Image | null {
  const module = kit()
  if (raster) {
    if (!picture.raster && picture.source) picture.raster = rasterCopy(picture.source, picture.flags)
    return picture.raster
  }
  if (!picture.texture && picture.source) {
    const straight = (picture.flags & IMAGE_STRAIGHT) !== 0
    // Without this record premultiplied bitmaps are multiplied a second time.
    picture.texture = module.MakeLazyImageFromTextureSource(
      picture.source,
      {
        width: picture.width,
        height: picture.height,
        alphaType: straight ? module.AlphaType.Unpremul : module.AlphaType.Premul,
        colorType: module.ColorType.RGBA_8888,
        colorSpace: picture.flags & IMAGE_DISPLAY_P3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
      },
      !straight,
    )
  }
  return picture.texture
}

function rasterCopy(bitmap: ImageBitmap, flags: number): Image | null {
  const module = kit()
  const p3 = (flags & IMAGE_DISPLAY_P3) !== 0
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
  // The bitmap's values are the file's own and the browser takes them for sRGB: any other canvas converts them.
  const context = canvas.getContext('2d', { colorSpace: 'srgb', willReadFrequently: true })
  if (!context) return null
  context.drawImage(bitmap, 0, 0)
  const { data } = context.getImageData(0, 0, bitmap.width, bitmap.height)
  premultiply(data)
  return module.MakeImage(
    {
      width: bitmap.width,
      height: bitmap.height,
      alphaType: module.AlphaType.Premul,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: p3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
    },
    data,
    bitmap.width * 4,
  )
}

/** Scaled with straight alpha, what lies beside a clear part would take on the black of it. */
function premultiply(data: Uint8ClampedArray): void {
  for (let i = 3; i < data.length; i += 4) {
    const alpha = data[i] as number
    if (alpha === 255) continue
    for (let c = i - 3; c < i; c++) data[c] = Math.round(((data[c] as number) * alpha) / 255)
  }
}

/** Copies that can be made again from their bitmaps. */
export function dropCopies(): void {
  for (const picture of held.values()) {
    if (!picture.source) continue
    picture.texture?.delete()
    picture.raster?.delete()
    picture.texture = null
    picture.raster = null
  }
}

export const pictureHash = (hash: Uint8Array | undefined): string => {
  let text = ''
  if (hash) for (const byte of hash) text += byte.toString(16).padStart(2, '0')
  return text
}
