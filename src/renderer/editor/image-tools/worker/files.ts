/** Reading and writing image files without losing colours outside sRGB. */
import { type ColorProfile, convertPixels, encodePixels } from '../../../../shared/export/images.ts'
import { bytesToBase64 } from '../../../../shared/schema/base64.ts'
import { decodeUntouched } from '../../images/decode.ts'
import { type EncodedImage, importSize, TIER_QUALITY, TIER_SIZE } from '../../images/import.ts'
import { fitted } from '../../images/scale.ts'
import { rgbaToThumbHash, THUMBHASH_MAX_INPUT } from '../../images/thumb-hash.ts'
import type { PixelImage } from '../pixels/picture.ts'
import { resize } from '../pixels/resize.ts'

export type FileBytes = Uint8Array<ArrayBuffer>

export interface PictureFile extends EncodedImage {
  /**
   * A small version, which is shown until the image has loaded. It is created in the worker, because drawing a large
   * image would block the page.
   */
  small: EncodedImage | null
  thumbHash: Uint8Array
}

/**
 * A PNG in base64, which is how providers receive images. The worker encodes it, because converting megabytes to text
 * would block the page.
 */
export interface PictureText {
  data: string
  width: number
  height: number
}

/**
 * Decodes an image file. The colours of wide-gamut photos aren't converted to sRGB; `profile` says which colour space
 * the values belong to.
 */
export async function readPicture(bytes: Uint8Array): Promise<{ image: PixelImage; profile: ColorProfile }> {
  const { bitmap, profile } = await decodeUntouched(bytes)
  const { width, height } = bitmap
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('no 2D canvas')
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  const { data } = context.getImageData(0, 0, width, height)
  return {
    image: { width, height, data: data as Uint8ClampedArray<ArrayBuffer> },
    profile: profile === 'DISPLAY_P3' ? profile : 'SRGB',
  }
}

export async function writePicture(drawn: PixelImage, profile: ColorProfile = 'SRGB'): Promise<PictureFile> {
  // Images that users import have the same size limit.
  const { width, height } = importSize(drawn.width, drawn.height)
  const image = width < drawn.width ? resize(drawn, width, height) : drawn
  const tier = fitted(width, height, TIER_SIZE)
  const reduced = resize(image, tier.width, tier.height)
  const hashed = fitted(tier.width, tier.height, THUMBHASH_MAX_INPUT)
  const tiny = resize(reduced, hashed.width, hashed.height)
  return {
    ...(await encodeImageFile(image, 'image/png', profile)),
    small: tier.width < width ? await encodeImageFile(reduced, 'image/webp', profile, TIER_QUALITY) : null,
    thumbHash: rgbaToThumbHash(tiny.width, tiny.height, tiny.data),
  }
}

async function encodeImageFile(
  { width, height, data }: PixelImage,
  mime: string,
  profile: ColorProfile,
  quality?: number,
): Promise<EncodedImage> {
  const bytes = await encodePixels({ pixels: data, width, height }, mime, quality, profile)
  return { bytes: bytes as FileBytes, mime, width, height }
}

export async function writeText(image: PixelImage): Promise<PictureText> {
  const { bytes, width, height } = await encodeImageFile(image, 'image/png', 'SRGB')
  return { data: bytesToBase64(bytes), width, height }
}

export const inProfile = (image: PixelImage, from: ColorProfile, to: ColorProfile): PixelImage =>
  from === to ? image : { ...image, data: convertPixels(image.data, from, to) }
