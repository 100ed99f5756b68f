import type { EnginePixels } from '../../../../engine/index.ts'

/**
 * Centres an image on a white square, which is the form that the models expect. Transparent pixels would otherwise
 * count as black.
 */
export function padToWhiteSquare({ width, height, pixels }: EnginePixels): EnginePixels {
  const side = Math.max(width, height, 1)
  const out = new Uint8ClampedArray(side * side * 4).fill(255)
  const left = Math.floor((side - width) / 2)
  const top = Math.floor((side - height) / 2)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = (y * width + x) * 4
      const to = ((y + top) * side + x + left) * 4
      const alpha = pixels[from + 3]! / 255
      for (let c = 0; c < 3; c++) out[to + c] = Math.round(pixels[from + c]! * alpha + 255 * (1 - alpha))
    }
  }
  return { width: side, height: side, pixels: out }
}

/** Returns the size of an image after scaling it down so that its longer side has at most `maxSide` pixels. */
export function scaleDownToFit(
  width: number,
  height: number,
  maxSide: number,
): { width: number; height: number } {
  const scale = Math.min(1, maxSide / Math.max(width, height))
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  }
}

/** Decodes an image that the user searches with, and scales it down to the size that the models need. */
export async function decodeSearchImage(file: Blob, maxSide = 448): Promise<EnginePixels> {
  const bitmap = await createImageBitmap(file)
  try {
    const { width, height } = scaleDownToFit(bitmap.width, bitmap.height, maxSide)
    const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
    if (!context) throw new Error('No 2D canvas')
    context.imageSmoothingQuality = 'high'
    context.drawImage(bitmap, 0, 0, width, height)
    return { width, height, pixels: context.getImageData(0, 0, width, height).data }
  } finally {
    bitmap.close()
  }
}
