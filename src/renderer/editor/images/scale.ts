import { base64ToBytes, bytesToBase64 } from '../../../shared/schema/index.ts'

/** Scales a size down so that its longer side is at most `maxSide`. Smaller sizes don't change. */
export function fitSize(width: number, height: number, maxSide: number): { width: number; height: number } {
  const scale = Math.min(1, maxSide / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** Draws an image on a new canvas of the given size. */
export async function drawScaled(
  bitmap: ImageBitmap | OffscreenCanvas,
  width: number,
  height: number,
  colorSpace: PredefinedColorSpace = 'srgb',
): Promise<OffscreenCanvas> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d', { colorSpace })
  if (!context) throw new Error('no 2d context')
  const same = width === bitmap.width && height === bitmap.height
  const resized = same
    ? null
    : await createImageBitmap(bitmap, {
        resizeWidth: width,
        resizeHeight: height,
        resizeQuality: 'high',
      }).catch(() => null)
  context.imageSmoothingQuality = 'high'
  context.drawImage(resized ?? bitmap, 0, 0, width, height)
  resized?.close()
  return canvas
}

/**
 * Reduces an image before it is sent to an AI model. `data` is in base64. If the image is already a small PNG or can't
 * be decoded, it is returned unchanged.
 */
export async function shrinkForModel(
  { data, mime }: { data: string; mime: string },
  maxSide: number,
  type: 'image/png' | 'image/webp' = 'image/png',
): Promise<{ data: string; mime: string }> {
  try {
    const file = new Blob([base64ToBytes(data) as Uint8Array<ArrayBuffer>], { type: mime })
    const bitmap = await createImageBitmap(file)
    try {
      const { width, height } = fitSize(bitmap.width, bitmap.height, maxSide)
      if (mime === 'image/png' && width === bitmap.width && height === bitmap.height) return { data, mime }
      const drawn = await drawScaled(bitmap, width, height)
      const small = await drawn.convertToBlob({ type, quality: 0.92 })
      return { data: bytesToBase64(new Uint8Array(await small.arrayBuffer())), mime: type }
    } finally {
      bitmap.close()
    }
  } catch {
    return { data, mime }
  }
}
