/**
 * Creates smaller copies of images. A copy is drawn instead of the original when the image is shown at a small size.
 * This code runs on the page and in the worker that decodes images.
 */

export interface ScaledImage {
  width: number
  height: number
  /** RGBA values, with the colours already multiplied by alpha. */
  pixels: Uint8ClampedArray
}

interface Size {
  width: number
  height: number
}

/** Minimum longer side of a copy, in pixels. */
export const MIN_SCALED_IMAGE_SIDE = 32

/**
 * Returns the longer side of the smallest copy that is sharp when it is drawn `drawnSide` pixels long. Copies have half
 * the image's size, a quarter and so on.
 */
export function scaledImageSideFor(originalSide: number, drawnSide: number): number {
  let size = originalSide
  while (size / 2 >= Math.max(drawnSide, MIN_SCALED_IMAGE_SIDE)) size = Math.ceil(size / 2)
  return size
}

/** Scales a size so that its longer side has `longerSide` pixels. */
export function fitSizeToLongerSide({ width, height }: Size, longerSide: number): Size {
  const longer = Math.max(width, height)
  const at = (own: number) => Math.max(1, Math.round((own * longerSide) / longer))
  return { width: at(width), height: at(height) }
}

/** Draws an image at the given size and returns the pixels. Returns null if the browser has no memory for it. */
export function createScaledImage(source: CanvasImageSource, { width, height }: Size): ScaledImage | null {
  // The bitmap contains the file's own colour values, which the browser takes for sRGB. A canvas in another colour
  // space would convert them.
  const context = new OffscreenCanvas(width, height).getContext('2d', {
    colorSpace: 'srgb',
    willReadFrequently: true,
  })
  if (!context) return null
  context.imageSmoothingQuality = 'medium'
  context.drawImage(source, 0, 0, width, height)
  const { data: pixels } = context.getImageData(0, 0, width, height)
  premultiplyAlpha(pixels)
  return { width, height, pixels }
}

/**
 * Multiplies colours by alpha. Without this, scaling would mix the black of transparent pixels into their neighbours.
 */
function premultiplyAlpha(data: Uint8ClampedArray): void {
  for (let i = 3; i < data.length; i += 4) {
    const alpha = data[i] as number
    if (alpha === 255) continue
    for (let c = i - 3; c < i; c++) data[c] = Math.round(((data[c] as number) * alpha) / 255)
  }
}
