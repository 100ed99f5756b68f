import { blankImage, clamp, type Margins, type PixelImage, pasteImage, round } from './pixel-image.ts'
import { resizeImage } from './resize.ts'

export interface ExpandedCanvas {
  canvas: PixelImage
  /** Opaque where the original image is, and transparent where new content must be generated. */
  mask: PixelImage
  at: { x: number; y: number }
}

export function expandCanvas(image: PixelImage, { left, top, right, bottom }: Margins): ExpandedCanvas {
  const canvas = blankImage(image.width + left + right, image.height + top + bottom)
  pasteImage(canvas, image, left, top)
  const mask = blankImage(canvas.width, canvas.height)
  for (let y = 0; y < image.height; y++)
    for (let x = 0; x < image.width; x++) mask.data[((top + y) * mask.width + left + x) * 4 + 3] = 255
  return { canvas, mask, at: { x: left, y: top } }
}

/**
 * Returns the margins that must be added to a layer to give it an aspect ratio (width divided by height). The layer is
 * only extended, never cropped.
 */
export function marginsForAspect(width: number, height: number, targetAspect: number): Margins {
  const insets = { left: 0, top: 0, right: 0, bottom: 0 }
  if (!(targetAspect > 0) || Math.abs(width / height - targetAspect) <= 1e-6) return insets
  if (width / height < targetAspect) {
    const extra = height * targetAspect - width
    return { ...insets, left: Math.floor(extra / 2), right: Math.ceil(extra / 2) }
  }
  const extra = width / targetAspect - height
  return { ...insets, top: Math.floor(extra / 2), bottom: Math.ceil(extra / 2) }
}

/**
 * Inserts the original image into the larger image that was generated around it. All pixels of the original stay
 * exactly the same.
 */
export function pasteOriginalOverGenerated(
  generated: PixelImage,
  original: PixelImage,
  canvasWidth: number,
  canvasHeight: number,
  originalPosition: { x: number; y: number },
): PixelImage {
  const result = resizeImage(generated, canvasWidth, canvasHeight)
  for (let i = 3; i < result.data.length; i += 4) result.data[i] = 255
  blendSeamAround(result, original, originalPosition)
  pasteImage(result, original, originalPosition.x, originalPosition.y)
  return result
}

/** Around the original image, a band of this width in px is adjusted to the original's colours. */
const SEAM_WIDTH = 24
/** Colour differences along the original's border are averaged over this many pixels to each side. */
const SEAM_SMOOTHING = 4

/**
 * Hides the seam around the original image. Generated colours never match the original exactly, so the difference at
 * the border is added to the generated pixels. This correction fades out with the distance from the border.
 */
function blendSeamAround(
  result: PixelImage,
  source: PixelImage,
  sourcePosition: { x: number; y: number },
): void {
  const { width, height } = source
  const border = borderPixels(width, height)
  const missed = border.map(([x, y]) => {
    const from = (y * width + x) * 4
    const to = ((sourcePosition.y + y) * result.width + sourcePosition.x + x) * 4
    return [0, 1, 2].map((k) => source.data[from + k]! - result.data[to + k]!)
  })
  const smooth = missed.map((_, i) =>
    [0, 1, 2].map((k) => {
      let sum = 0
      for (let j = -SEAM_SMOOTHING; j <= SEAM_SMOOTHING; j++)
        sum += missed[(((i + j) % missed.length) + missed.length) % missed.length]![k]!
      return sum / (2 * SEAM_SMOOTHING + 1)
    }),
  )
  const places = new Map(border.map(([x, y], i) => [y * width + x, i]))
  for (
    let y = Math.max(-sourcePosition.y, -SEAM_WIDTH);
    y < Math.min(result.height - sourcePosition.y, height + SEAM_WIDTH);
    y++
  ) {
    for (
      let x = Math.max(-sourcePosition.x, -SEAM_WIDTH);
      x < Math.min(result.width - sourcePosition.x, width + SEAM_WIDTH);
      x++
    ) {
      if (x >= 0 && y >= 0 && x < width && y < height) {
        // Skip the original image, which will cover these pixels.
        x = width - 1
        continue
      }
      const [nx, ny] = [clamp(x, 0, width - 1), clamp(y, 0, height - 1)]
      const share = 1 - Math.hypot(x - nx, y - ny) / SEAM_WIDTH
      if (share <= 0) continue
      const difference = smooth[places.get(ny * width + nx)!]!
      const to = ((sourcePosition.y + y) * result.width + sourcePosition.x + x) * 4
      for (let k = 0; k < 3; k++)
        result.data[to + k] = clamp(round(result.data[to + k]! + difference[k]! * share), 0, 255)
    }
  }
}

/** Returns the pixels along the border of a rectangle, clockwise from the top left corner. */
function borderPixels(width: number, height: number): [x: number, y: number][] {
  const border: [number, number][] = []
  for (let x = 0; x < width; x++) border.push([x, 0])
  for (let y = 1; y < height; y++) border.push([width - 1, y])
  if (height > 1) for (let x = width - 2; x >= 0; x--) border.push([x, height - 1])
  if (width > 1) for (let y = height - 2; y > 0; y--) border.push([0, y])
  return border
}
