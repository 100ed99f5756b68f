import { base64ToBytes, bytesToBase64 } from '../../../shared/schema/index.ts'

/** The size that keeps its proportions and fits `longest`; the size itself when it does already. */
export function fitted(width: number, height: number, longest: number): { width: number; height: number } {
  const scale = Math.min(1, longest / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** The picture on a canvas of that size. */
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

/** A picture as models are given it, in base64; a PNG that fits already stays as it is, as does what can't be read. */
export async function shrinkPicture(
  { data, mime }: { data: string; mime: string },
  longest: number,
  type: 'image/png' | 'image/webp' = 'image/png',
): Promise<{ data: string; mime: string }> {
  try {
    const file = new Blob([base64ToBytes(data) as Uint8Array<ArrayBuffer>], { type: mime })
    const bitmap = await createImageBitmap(file)
    try {
      const { width, height } = fitted(bitmap.width, bitmap.height, longest)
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
