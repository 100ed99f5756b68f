import type { EnginePixels } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { nativeImageFor } from '../look/image-copies.ts'
import { decodedImageOf } from '../look/images.ts'
import { kit } from '../look/kit.ts'

/** Image data that the page provides for a vector export. `alpha` is compressed with zlib. */
export type ExportImage =
  | { kind: 'file'; width: number; height: number; data: Uint8Array }
  | { kind: 'jpeg'; width: number; height: number; data: Uint8Array; alpha: Uint8Array | null }

const providedImages = new WeakMap<EngineInstance, Map<string, ExportImage>>()

export function storeExportImage(instance: EngineInstance, hash: string, image: ExportImage): void {
  let own = providedImages.get(instance)
  if (!own) providedImages.set(instance, (own = new Map()))
  own.set(hash.toLowerCase(), image)
}

/** Lets a second engine with the same document use the images that were provided for the first one. */
export function shareExportImages(from: EngineInstance, to: EngineInstance): void {
  const own = providedImages.get(from)
  if (own) providedImages.set(to, own)
}

export const releaseExportImages = (instance: EngineInstance): void => {
  providedImages.delete(instance)
}

export const exportImageOf = (instance: EngineInstance, hash: string): ExportImage | undefined =>
  providedImages.get(instance)?.get(hash)

export function pngOf(pixels: EnginePixels, isDisplayP3 = false): Uint8Array {
  const module = kit()
  const image = module.MakeImage(
    {
      width: pixels.width,
      height: pixels.height,
      alphaType: module.AlphaType.Unpremul,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: isDisplayP3 ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB,
    },
    pixels.pixels,
    pixels.width * 4,
  )
  const bytes = image?.encodeToBytes(module.ImageFormat.PNG, 100)
  image?.delete()
  if (!bytes) throw new Error('No memory for a picture of the export')
  return bytes
}

/**
 * Returns the file to embed for an image. This is the file that was provided for the export, or else the canvas's copy
 * of the image as a PNG. Returns null if there is neither.
 */
export function imageFileToEmbed(
  instance: EngineInstance,
  hash: string,
): { width: number; height: number; data: Uint8Array } | null {
  const image = exportImageOf(instance, hash)
  if (image) return image
  const picture = decodedImageOf(hash)
  const native = picture?.held ? nativeImageFor(picture, true) : null
  const data = native?.encodeToBytes(kit().ImageFormat.PNG, 100)
  return picture && data ? { width: picture.width, height: picture.height, data } : null
}

export function detectImageMimeType(data: Uint8Array): string {
  if (data[0] === 0xff && data[1] === 0xd8) return 'image/jpeg'
  if (data[0] === 0x47 && data[1] === 0x49) return 'image/gif'
  if (data[0] === 0x52 && data[1] === 0x49) return 'image/webp'
  return 'image/png'
}
