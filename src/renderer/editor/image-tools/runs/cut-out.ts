import { blurMask, maskBounds } from '../pixels/mask.ts'
import {
  cropImage,
  cropMask,
  growRectWithinImage,
  type Mask,
  type PixelImage,
  type Rect,
} from '../pixels/pixel-image.ts'
import { resizeImage, resizeMask } from '../pixels/resize.ts'
import { imageToTensor, maskFromProbabilities, multiplyAlpha, type RunModel } from './tensors.ts'

/** The ISNet model was trained with images of this size in px, and with this mean and deviation of the colours. */
const ISNET_SIZE = 1024
const ISNET_MEAN = 0.5
const ISNET_DEVIATION = 1

/** Returns a mask of the image's main subject, with soft edges. */
async function detectSubjectMask(image: PixelImage, runModel: RunModel): Promise<Mask> {
  const size = ISNET_SIZE
  const data = imageToTensor(resizeImage(image, size, size), ISNET_MEAN, ISNET_DEVIATION)
  const outputs = await runModel('isnet', [{ data, dims: [1, 3, size, size] }])
  const matte = outputs.find((output) => output.data.length === size * size)
  if (!matte) throw new Error('The background model answered an unexpected shape.')
  return resizeMask(maskFromProbabilities(matte.data), size, size, image.width, image.height)
}

/** The minimum mask value of pixels that surely belong to the subject. */
const SUBJECT_THRESHOLD = 128
/**
 * The minimum share of the image's pixels that must surely belong to the subject. Below this, the image counts as
 * having no subject.
 */
const MIN_SUBJECT_SHARE = 0.01

function hasSubject(matte: Mask, areaMask?: Mask): boolean {
  let [sure, all] = [0, 0]
  for (const [i, value] of matte.entries()) {
    if (areaMask?.[i] === 0) continue
    all++
    if (value >= SUBJECT_THRESHOLD) sure++
  }
  return sure > all * MIN_SUBJECT_SHARE
}

/**
 * Makes everything except the subject transparent. Returns null if the model finds no subject, because nothing would
 * remain.
 */
export async function removeBackground(image: PixelImage, run: RunModel): Promise<PixelImage | null> {
  const matte = await detectSubjectMask(image, run)
  return hasSubject(matte) ? multiplyAlpha(image, matte) : null
}

/** Cuts out the subject within a lasso. Returns it with its position in the image, or null if the lasso is empty. */
export async function cutOutSubject(
  image: PixelImage,
  lassoMask: Mask,
  runModel: RunModel,
): Promise<{ image: PixelImage; rect: Rect } | null> {
  const { width, height } = image
  const bounds = maskBounds(lassoMask, width, height)
  if (!bounds) return null
  const rect = growRectWithinImage(bounds, 2, width, height)
  const part = cropImage(image, rect)
  const matte = await detectSubjectMask(part, runModel)
  const drawn = cropMask(lassoMask, width, rect)
  const lasso = blurMask(drawn, rect.width, rect.height, 1)
  // If the lasso closely follows an object, the model sees no background around it, and finds no subject. In this case,
  // use everything within the lasso.
  const shape = hasSubject(matte, drawn) ? matte.map((value, i) => Math.min(value, lasso[i]!)) : lasso
  return { image: multiplyAlpha(part, shape), rect }
}
