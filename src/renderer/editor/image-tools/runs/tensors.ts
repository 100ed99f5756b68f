import type { FloatTensor, Tensor } from '../../../models/onnx.ts'
import { blankImage, clamp, copyImage, type Mask, type PixelImage, round } from '../pixels/pixel-image.ts'

/** Runs a model. The data of `inputs` is transferred to another thread and can't be used afterwards. */
export type RunModel = (model: string, inputs: Tensor[]) => Promise<FloatTensor[]>

/**
 * Converts an image to the format that models expect: all red values, then all green and all blue ones, without alpha.
 */
export function imageToTensor(
  { width, height, data }: PixelImage,
  mean = 0,
  deviation = 1,
): Float32Array<ArrayBuffer> {
  const count = width * height
  const values = new Float32Array(count * 3)
  for (let i = 0; i < count; i++)
    for (let c = 0; c < 3; c++) values[c * count + i] = (data[i * 4 + c]! / 255 - mean) / deviation
  return values
}

export function imageFromTensor(
  values: Float32Array,
  width: number,
  height: number,
  valueScale: number,
): PixelImage {
  const count = width * height
  const image = blankImage(width, height)
  for (let i = 0; i < count; i++) {
    for (let c = 0; c < 3; c++)
      image.data[i * 4 + c] = clamp(round(values[c * count + i]! * valueScale), 0, 255)
    image.data[i * 4 + 3] = 255
  }
  return image
}

export const maskFromProbabilities = (values: Float32Array): Mask =>
  Uint8Array.from(values, (value) => round(clamp(value, 0, 1) * 255))

export function multiplyAlpha(image: PixelImage, matte: Mask): PixelImage {
  const out = copyImage(image)
  for (const [i, share] of matte.entries()) out.data[i * 4 + 3] = round((out.data[i * 4 + 3]! * share) / 255)
  return out
}
