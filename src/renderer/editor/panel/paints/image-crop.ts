import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import type { Paint } from '../../images/paints.ts'

/** The part of an image that its layer shows: left edge, top edge, width and height as fractions of the image. */
export interface Crop {
  x: number
  y: number
  w: number
  h: number
}

type Matrix = NonNullable<Paint['transform']>
const WHOLE_IMAGE: Matrix = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }

export function cropOf(paint: Paint): Crop {
  const { m00, m02, m11, m12 } = { ...WHOLE_IMAGE, ...paint.transform }
  return { x: m02, y: m12, w: m00, h: m11 }
}

/** Whether an image isn't rotated in its layer. Rotated images can only be cropped on the canvas. */
export const isUnrotatedImage = ({ transform }: Paint): boolean => !transform?.m01 && !transform?.m10

export const withCrop = (paint: Paint, { x, y, w, h }: Crop): Paint => ({
  ...paint,
  transform: { ...WHOLE_IMAGE, m00: w, m02: x, m11: h, m12: y },
})

/** Relative difference up to which two proportions count as equal, because the stored values are rounded. */
const RATIO_TOLERANCE = 0.005

/**
 * Returns a crop that shows the image without distortion. It has the same centre and, if possible, the same area. An
 * image is distorted if its layer was resized to other proportions.
 */
export function undistortCrop(crop: Crop, paint: Paint, layerSize?: { x: number; y: number }): Crop {
  const { originalImageWidth: width = 0, originalImageHeight: height = 0 } = paint
  const by = layerSize ? (layerSize.x * crop.h * height) / (layerSize.y * crop.w * width) : 1
  if (!(by > 0 && by < Number.POSITIVE_INFINITY) || Math.abs(by - 1) < RATIO_TOLERANCE) return crop
  const [w, h] = [crop.w * Math.sqrt(by), crop.h / Math.sqrt(by)]
  // a crop that was inside the image must not become larger than the image
  const scale = Math.max(crop.w, crop.h) <= 1 ? Math.min(1, 1 / Math.max(w, h)) : 1
  const [x, y] = [crop.x + (crop.w - w * scale) / 2, crop.y + (crop.h - h * scale) / 2]
  return clampCropToImage({ x, y, w: w * scale, h: h * scale })
}

/** Whether two paints show the same part of images with equal dimensions. */
export const haveSameCrop = (a: Paint, b: Paint): boolean =>
  isEquivalentEngineValue(a.transform, b.transform) &&
  a.originalImageWidth === b.originalImageWidth &&
  a.originalImageHeight === b.originalImageHeight

/** Smallest fraction of an image that a layer can show. */
const MIN_SHARE = 0.02

/** Enlarges or reduces a crop around its centre. At a `zoom` of 1 it is as large as the image allows. */
export function zoomCrop(crop: Crop, zoom: number): Crop {
  const most = 1 / Math.max(crop.w, crop.h)
  const scale = Math.max(MIN_SHARE / Math.min(crop.w, crop.h), most / zoom)
  const [w, h] = [crop.w * scale, crop.h * scale]
  return clampCropToImage({ x: crop.x + (crop.w - w) / 2, y: crop.y + (crop.h - h) / 2, w, h })
}
export const cropZoom = ({ w, h }: Crop): number => 1 / Math.max(w, h)

/**
 * Adapts a cropped image to a layer with other proportions. The crop keeps its centre and zoom as far as possible, and
 * the image isn't distorted.
 */
export function adaptCropToLayer(paint: Paint, layerSize: { x: number; y: number } = { x: 0, y: 0 }): Paint {
  const { originalImageWidth: width = 0, originalImageHeight: height = 0 } = paint
  const w = (layerSize.x * height) / (layerSize.y * width)
  if (!isUnrotatedImage(paint) || !(w > 0 && w < Number.POSITIVE_INFINITY)) return paint
  const crop = cropOf(paint)
  const [x, y] = [crop.x + (crop.w - w) / 2, crop.y + (crop.h - 1) / 2]
  return withCrop(paint, zoomCrop({ x, y, w, h: 1 }, cropZoom(crop)))
}

/** Moves a crop back inside the image. A crop that is larger than the image stays where it is. */
export const clampCropToImage = ({ x, y, w, h }: Crop): Crop => ({
  x: w <= 1 ? Math.min(1 - w, Math.max(0, x)) : x,
  y: h <= 1 ? Math.min(1 - h, Math.max(0, y)) : y,
  w,
  h,
})
