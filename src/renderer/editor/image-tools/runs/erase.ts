import { blendMasked, blurMask, growMask, maskBounds } from '../pixels/mask.ts'
import {
  clamp,
  cropImage,
  cropMask,
  type Mask,
  type PixelImage,
  type Rect,
  round,
} from '../pixels/pixel-image.ts'
import { resizeImage, resizeMask } from '../pixels/resize.ts'
import { imageFromTensor, imageToTensor, type RunModel } from './tensors.ts'

const LAMA_SIZE = 512

/**
 * Returns the part of the image that is passed to the model. It is about twice as wide and high as the erased area, so
 * that the model sees the surroundings.
 */
export function inpaintRegion(bounds: Rect, width: number, height: number): Rect {
  const side = Math.min(Math.max(width, height), Math.max(64, 2 * Math.max(bounds.width, bounds.height)))
  const [w, h] = [Math.min(width, side), Math.min(height, side)]
  return {
    x: round(clamp(bounds.x + bounds.width / 2 - w / 2, 0, width - w)),
    y: round(clamp(bounds.y + bounds.height / 2 - h / 2, 0, height - h)),
    width: w,
    height: h,
  }
}

/** Removes what the mask covers, and fills the gap so that it matches its surroundings. */
export async function inpaintMasked(image: PixelImage, mask: Mask, runModel: RunModel): Promise<PixelImage> {
  const { width, height } = image
  const bounds = maskBounds(mask, width, height)
  if (!bounds) return image
  const region = inpaintRegion(bounds, width, height)
  const part = cropImage(image, region)
  const hole = cropMask(mask, width, region)
  const size = LAMA_SIZE
  const wide = resizeMask(
    growMask(hole, region.width, region.height, 4),
    region.width,
    region.height,
    size,
    size,
  )
  const [output] = await runModel('lama', [
    { data: imageToTensor(resizeImage(part, size, size)), dims: [1, 3, size, size] },
    { data: Float32Array.from(wide, (value) => (value > 0 ? 1 : 0)), dims: [1, 1, size, size] },
  ])
  if (output?.data.length !== 3 * size * size)
    throw new Error('The erasing model answered an unexpected shape.')
  // Some versions of the model return colours from 0 to 1, others from 0 to 255.
  let most = 0
  for (let i = 0; i < output.data.length; i += 97) most = Math.max(most, output.data[i]!)
  const filled = resizeImage(
    imageFromTensor(output.data, size, size, most <= 1.5 ? 255 : 1),
    region.width,
    region.height,
  )
  // Keep the original alpha values, because erasing must not change the image's transparency.
  for (let i = 3; i < filled.data.length; i += 4) filled.data[i] = part.data[i]!
  const soft = blurMask(growMask(hole, region.width, region.height, 2), region.width, region.height, 3)
  return blendMasked(image, filled, soft, region.x, region.y)
}
