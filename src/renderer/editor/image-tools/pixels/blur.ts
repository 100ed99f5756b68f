import { blendMasked, blurMask, maskBounds } from './mask.ts'
import {
  blankImage,
  clamp,
  copyImage,
  cropImage,
  cropMask,
  growRectWithinImage,
  type Mask,
  type PixelImage,
  type Rect,
  round,
} from './pixel-image.ts'
import { resizeImage } from './resize.ts'

const BLUR_BLOCK = 4
/** The radius in px with which the edge of a blurred area is softened. Only pixels inside the area change. */
const EDGE_RADIUS = 1

/** Multiplies colours by their alpha, so that transparent pixels don't affect the average of their neighbours. */
function premultiply({ data }: PixelImage): Float32Array {
  const values = new Float32Array(data.length)
  for (let i = 0; i < data.length; i += 4) {
    const alpha = data[i + 3]!
    for (let k = 0; k < 3; k++) values[i + k] = (data[i + k]! * alpha) / 255
    values[i + 3] = alpha
  }
  return values
}

function unpremultiply(values: Float32Array, width: number, height: number): PixelImage {
  const out = blankImage(width, height)
  for (let i = 0; i < values.length; i += 4) {
    const alpha = values[i + 3]!
    const k = alpha > 0 ? 255 / alpha : 0
    for (let c = 0; c < 3; c++) out.data[i + c] = clamp(round(values[i + c]! * k), 0, 255)
    out.data[i + 3] = clamp(round(alpha), 0, 255)
  }
  return out
}

export function gaussianBlur(image: PixelImage, sigma: number): PixelImage {
  const { width, height } = image
  const r = Math.max(1, Math.ceil(3 * sigma))
  const weights = Float64Array.from({ length: 2 * r + 1 }, (_, i) =>
    Math.exp(-((i - r) ** 2) / (2 * sigma ** 2)),
  )
  const sum = weights.reduce((a, b) => a + b, 0)
  for (const i of weights.keys()) weights[i]! /= sum

  const pass = (from: Float32Array, across: boolean) => {
    const to = new Float32Array(from.length)
    const [length, step] = across ? [width, 4] : [height, width * 4]
    for (let y = 0, at = 0; y < height; y++) {
      for (let x = 0; x < width; x++, at += 4) {
        const place = across ? x : y
        let [red, green, blue, alpha] = [0, 0, 0, 0]
        for (let i = -r; i <= r; i++) {
          const weight = weights[i + r]!
          const other = at + (clamp(place + i, 0, length - 1) - place) * step
          red += from[other]! * weight
          green += from[other + 1]! * weight
          blue += from[other + 2]! * weight
          alpha += from[other + 3]! * weight
        }
        to[at] = red
        to[at + 1] = green
        to[at + 2] = blue
        to[at + 3] = alpha
      }
    }
    return to
  }
  return unpremultiply(pass(pass(premultiply(image), true), false), width, height)
}

export function pixelate(image: PixelImage, blockSize: number): PixelImage {
  const { width, height } = image
  const values = premultiply(image)
  for (let top = 0; top < height; top += blockSize) {
    for (let left = 0; left < width; left += blockSize) {
      const [right, bottom] = [Math.min(width, left + blockSize), Math.min(height, top + blockSize)]
      const count = (right - left) * (bottom - top)
      for (let k = 0; k < 4; k++) {
        let sum = 0
        for (let y = top; y < bottom; y++)
          for (let x = left; x < right; x++) sum += values[(y * width + x) * 4 + k]!
        for (let y = top; y < bottom; y++)
          for (let x = left; x < right; x++) values[(y * width + x) * 4 + k] = sum / count
      }
    }
  }
  return unpremultiply(values, width, height)
}

/**
 * Returns the strength of the blur for an area, as a standard deviation in px. Users blur names and number plates, so
 * text must become unreadable even if it fills half of the area's height.
 */
const blurSigma = ({ width, height }: Rect) => Math.max(2, 0.12 * Math.min(width, height))

/**
 * The largest standard deviation, in px, for blurring an image at full size. Stronger blurs are calculated on a reduced
 * image, which looks the same and takes far less time.
 */
const MAX_DIRECT_SIGMA = 8

function blurAtReducedSize(image: PixelImage, sigma: number): PixelImage {
  if (sigma <= MAX_DIRECT_SIGMA) return gaussianBlur(image, sigma)
  const k = MAX_DIRECT_SIGMA / 2 / sigma
  const small = resizeImage(image, image.width * k, image.height * k)
  return resizeImage(gaussianBlur(small, MAX_DIRECT_SIGMA / 2), image.width, image.height)
}

/**
 * Blurs an area of an image beyond recognition. Pixels outside the mask don't change: the blur fades in from the mask's
 * edge inwards.
 */
export function blurAndPixelateMasked(image: PixelImage, mask: Mask): PixelImage {
  const { width, height } = image
  const bounds = maskBounds(mask, width, height)
  if (!bounds) return copyImage(image)
  const sigma = blurSigma(bounds)
  const region = growRectWithinImage(bounds, Math.ceil(3 * sigma) + BLUR_BLOCK, width, height)
  const blurred = blurAtReducedSize(cropImage(image, region), sigma)
  const blocky = pixelate(blurred, BLUR_BLOCK)
  for (const i of blurred.data.keys()) blurred.data[i] = round((blurred.data[i]! + blocky.data[i]!) / 2)
  const inside = cropMask(mask, width, region)
  // Fade only along the outermost pixels, so that everything further inside is fully blurred.
  const soft = blurMask(inside, region.width, region.height, EDGE_RADIUS)
  const share = soft.map((value, i) => (inside[i] ? Math.max(1, Math.min(value, inside[i]!)) : 0))
  return blendMasked(image, blurred, share, region.x, region.y)
}
