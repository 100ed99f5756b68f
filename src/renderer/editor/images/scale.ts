/** The size that keeps its proportions and fits `longest`; the size itself when it does already. */
export function fitted(width: number, height: number, longest: number): { width: number; height: number } {
  const scale = Math.min(1, longest / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** The picture on a canvas of that size. */
export async function drawScaled(
  bitmap: ImageBitmap,
  width: number,
  height: number,
): Promise<OffscreenCanvas> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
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
