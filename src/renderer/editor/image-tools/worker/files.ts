/** Pictures as files and as pixels, in the colours that the file means. */
import { convertPixels, encodePixels, type Profile } from '../../../../shared/export/images.ts'
import { bytesToBase64 } from '../../../../shared/schema/base64.ts'
import { decodeUntouched } from '../../images/decode.ts'
import type { PixelImage } from '../pixels/picture.ts'

export type FileBytes = Uint8Array<ArrayBuffer>

export interface PictureFile {
  /** A PNG. */
  bytes: FileBytes
  width: number
  height: number
}

/** A PNG as base64: providers get it so, and turning megabytes into text would hold up the page. */
export interface PictureText {
  data: string
  width: number
  height: number
}

/** A wide-gamut photo keeps its colours: its numbers are never turned into those of a smaller space. */
export async function readPicture(bytes: Uint8Array): Promise<{ image: PixelImage; profile: Profile }> {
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

export async function writePicture(image: PixelImage, profile: Profile = 'SRGB'): Promise<PictureFile> {
  const { width, height, data } = image
  const bytes = await encodePixels({ pixels: data, width, height }, 'image/png', undefined, profile)
  return { bytes: bytes as FileBytes, width, height }
}

export async function writeText(image: PixelImage): Promise<PictureText> {
  const { bytes, width, height } = await writePicture(image)
  return { data: bytesToBase64(bytes), width, height }
}

export const inProfile = (image: PixelImage, from: Profile, to: Profile): PixelImage =>
  from === to ? image : { ...image, data: convertPixels(image.data, from, to) }
