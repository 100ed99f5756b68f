/**
 * AI providers return images only in a few aspect ratios. To avoid distortion, an image is sent on a canvas with one of
 * these ratios. Afterwards, the part with the image is cut out of the result.
 */

import type { Size } from './image-in-layer.ts'
import { blankImage, cropImage, type PixelImage, pasteImage, round } from './pixel-image.ts'
import { resizeImage } from './resize.ts'

/**
 * The longest side of an image that is sent to a provider, in px. Providers ignore more detail, and larger images take
 * longer to send.
 */
const MAX_PROVIDER_SIDE = 2048

export interface ProviderCanvas {
  /** The size of the canvas that is sent to the provider. */
  canvas: Size
  /** The position and size of the original image on the canvas. */
  x: number
  y: number
  width: number
  height: number
}

/** Returns the smallest canvas with the given aspect ratio (width divided by height) that contains the whole image. */
export function providerCanvasFor({ width, height }: Size, aspectRatio: number): ProviderCanvas {
  const whole =
    width / height < aspectRatio
      ? { width: height * aspectRatio, height }
      : { width, height: width / aspectRatio }
  const k = Math.min(1, MAX_PROVIDER_SIDE / Math.max(whole.width, whole.height))
  const size = { width: Math.max(1, round(width * k)), height: Math.max(1, round(height * k)) }
  const canvas = {
    width: Math.max(size.width, round(whole.width * k)),
    height: Math.max(size.height, round(whole.height * k)),
  }
  return {
    canvas,
    x: Math.floor((canvas.width - size.width) / 2),
    y: Math.floor((canvas.height - size.height) / 2),
    ...size,
  }
}

/**
 * Draws an image or a mask on the canvas that is sent to a provider. Pixels around it get the alpha value
 * `surroundingAlpha`, and are transparent by default.
 */
export function drawOnProviderCanvas(
  image: PixelImage,
  providerCanvas: ProviderCanvas,
  surroundingAlpha = 0,
): PixelImage {
  const out = blankImage(providerCanvas.canvas.width, providerCanvas.canvas.height)
  if (surroundingAlpha) for (let i = 3; i < out.data.length; i += 4) out.data[i] = surroundingAlpha
  pasteImage(
    out,
    resizeImage(image, providerCanvas.width, providerCanvas.height),
    providerCanvas.x,
    providerCanvas.y,
  )
  return out
}

/**
 * Cuts the part with the original image out of a provider's result, and scales it to `targetSize`. If the result
 * doesn't have the requested aspect ratio, its edges are cropped.
 */
export function cropProviderResult(
  result: PixelImage,
  providerCanvas: ProviderCanvas,
  targetSize: Size,
): PixelImage {
  const { canvas } = providerCanvas
  const k = Math.min(result.width / canvas.width, result.height / canvas.height)
  const left = (result.width - canvas.width * k) / 2
  const top = (result.height - canvas.height * k) / 2
  const x = Math.min(result.width - 1, round(left + providerCanvas.x * k))
  const y = Math.min(result.height - 1, round(top + providerCanvas.y * k))
  const part = cropImage(result, {
    x,
    y,
    width: Math.max(1, Math.min(result.width - x, round(providerCanvas.width * k))),
    height: Math.max(1, Math.min(result.height - y, round(providerCanvas.height * k))),
  })
  return resizeImage(part, targetSize.width, targetSize.height)
}
