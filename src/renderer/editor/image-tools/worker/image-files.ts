/** Reading and writing image files without losing colours outside sRGB. */
import { type ColorProfile, convertColorProfile, encodePixels } from '../../../../shared/export/images.ts'
import { bytesToBase64 } from '../../../../shared/schema/base64.ts'
import { decodeWithoutColorConversion } from '../../images/decode.ts'
import {
  type EncodedImage,
  SMALL_VERSION_QUALITY,
  SMALL_VERSION_SIDE,
  storedSizeOf,
} from '../../images/import-media.ts'
import { fitSize } from '../../images/scale.ts'
import { rgbaToThumbHash, THUMBHASH_MAX_INPUT } from '../../images/thumb-hash.ts'
import type { PixelImage } from '../pixels/pixel-image.ts'
import { resizeImage } from '../pixels/resize.ts'

export type FileBytes = Uint8Array<ArrayBuffer>

export interface ImageFileWithPreviews extends EncodedImage {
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
export interface Base64Image {
  data: string
  width: number
  height: number
}

/**
 * Decodes an image file. The colours of wide-gamut photos aren't converted to sRGB; `profile` says which colour space
 * the values belong to.
 */
export async function decodeImageFile(
  bytes: Uint8Array,
): Promise<{ image: PixelImage; profile: ColorProfile }> {
  const { bitmap, profile } = await decodeWithoutColorConversion(bytes)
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

export async function encodeWithPreviews(
  drawn: PixelImage,
  profile: ColorProfile = 'SRGB',
): Promise<ImageFileWithPreviews> {
  // Limit the size in the same way as for imported images.
  const { width, height } = storedSizeOf(drawn.width, drawn.height)
  const image = width < drawn.width ? resizeImage(drawn, width, height) : drawn
  const tier = fitSize(width, height, SMALL_VERSION_SIDE)
  const reduced = resizeImage(image, tier.width, tier.height)
  const hashed = fitSize(tier.width, tier.height, THUMBHASH_MAX_INPUT)
  const tiny = resizeImage(reduced, hashed.width, hashed.height)
  return {
    ...(await encodeImageFile(image, 'image/png', profile)),
    small:
      tier.width < width
        ? await encodeImageFile(reduced, 'image/webp', profile, SMALL_VERSION_QUALITY)
        : null,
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

export async function encodeAsBase64(image: PixelImage): Promise<Base64Image> {
  const { bytes, width, height } = await encodeImageFile(image, 'image/png', 'SRGB')
  return { data: bytesToBase64(bytes), width, height }
}

export const convertProfile = (image: PixelImage, from: ColorProfile, to: ColorProfile): PixelImage =>
  from === to ? image : { ...image, data: convertColorProfile(image.data, from, to) }
