import { base64ToBytes, bytesToBase64 } from '../../shared/schema/index.ts'
import { drawScaled, fitted } from '../editor/images/scale.ts'

/** A picture's file as base64. */
export interface PictureData {
  data: string
  mime: string
}

/**
 * At most so many pixels on the longer side, for whoever looks at it with a model. A PNG that is small enough stays as it
 * is, and so does whatever can't be drawn here.
 */
export async function shrink(
  picture: PictureData,
  longest: number,
  type: 'image/png' | 'image/webp' = 'image/png',
): Promise<PictureData> {
  if (typeof createImageBitmap === 'undefined' || typeof OffscreenCanvas === 'undefined') return picture
  try {
    const file = new Blob([base64ToBytes(picture.data) as Uint8Array<ArrayBuffer>], { type: picture.mime })
    const bitmap = await createImageBitmap(file)
    try {
      const { width, height } = fitted(bitmap.width, bitmap.height, longest)
      if (width === bitmap.width && height === bitmap.height && picture.mime === 'image/png') return picture
      const blob = await (await drawScaled(bitmap, width, height)).convertToBlob({ type, quality: 0.92 })
      return { data: bytesToBase64(new Uint8Array(await blob.arrayBuffer())), mime: blob.type }
    } finally {
      bitmap.close()
    }
  } catch {
    return picture
  }
}
