import { sameData } from '../../controller/canvas-facades.ts'
import type { Paint } from '../../images/paints.ts'

/** The part of a picture that its layer shows, in shares of the picture: x and y of its corner, width, height. */
export interface Crop {
  x: number
  y: number
  w: number
  h: number
}

type Matrix = NonNullable<Paint['transform']>
const WHOLE: Matrix = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }

export function cropOf(paint: Paint): Crop {
  const { m00, m02, m11, m12 } = { ...WHOLE, ...paint.transform }
  return { x: m02, y: m12, w: m00, h: m11 }
}

/** Turned pictures are cropped by their own frame on the canvas, not here. */
export const isUpright = ({ transform }: Paint): boolean => !transform?.m01 && !transform?.m10

export const withCrop = (paint: Paint, { x, y, w, h }: Crop): Paint => ({
  ...paint,
  transform: { ...WHOLE, m00: w, m02: x, m11: h, m12: y },
})

/** Proportions that differ by less are those of the picture, rounded. */
const SAME = 0.005

/** As much of the picture in its true proportions, which a layer that was pulled to another size has stretched. */
export function unstretched(crop: Crop, paint: Paint, layer?: { x: number; y: number }): Crop {
  const { originalImageWidth: width = 0, originalImageHeight: height = 0 } = paint
  const by = layer ? (layer.x * crop.h * height) / (layer.y * crop.w * width) : 1
  if (!(by > 0 && by < Number.POSITIVE_INFINITY) || Math.abs(by - 1) < SAME) return crop
  const [w, h] = [crop.w * Math.sqrt(by), crop.h / Math.sqrt(by)]
  // what showed no more than the picture goes on doing so
  const scale = Math.max(crop.w, crop.h) <= 1 ? Math.min(1, 1 / Math.max(w, h)) : 1
  const [x, y] = [crop.x + (crop.w - w * scale) / 2, crop.y + (crop.h - h * scale) / 2]
  return held({ x, y, w: w * scale, h: h * scale })
}

/** Whether both show the same part of pictures that have the same proportions. */
export const isSameCrop = (a: Paint, b: Paint): boolean =>
  sameData(a.transform, b.transform) &&
  a.originalImageWidth === b.originalImageWidth &&
  a.originalImageHeight === b.originalImageHeight

/** The smallest share of a picture that a layer may show. */
const LEAST = 0.02

/** Shows less or more of the picture about the same middle; `zoom` 1 is as much as fits inside it. */
export function zoomed(crop: Crop, zoom: number): Crop {
  const most = 1 / Math.max(crop.w, crop.h)
  const scale = Math.max(LEAST / Math.min(crop.w, crop.h), most / zoom)
  const [w, h] = [crop.w * scale, crop.h * scale]
  return held({ x: crop.x + (crop.w - w) / 2, y: crop.y + (crop.h - h) / 2, w, h })
}
export const zoomOf = ({ w, h }: Crop): number => 1 / Math.max(w, h)

/** As near to the same middle of its picture, in the true proportions of a layer of another shape. */
export function croppedFor(paint: Paint, layer: { x: number; y: number } = { x: 0, y: 0 }): Paint {
  const { originalImageWidth: width = 0, originalImageHeight: height = 0 } = paint
  const w = (layer.x * height) / (layer.y * width)
  if (!isUpright(paint) || !(w > 0 && w < Number.POSITIVE_INFINITY)) return paint
  const crop = cropOf(paint)
  const [x, y] = [crop.x + (crop.w - w) / 2, crop.y + (crop.h - 1) / 2]
  return withCrop(paint, zoomed({ x, y, w, h: 1 }, zoomOf(crop)))
}

/** Kept inside the picture, where it fits. */
export const held = ({ x, y, w, h }: Crop): Crop => ({
  x: w <= 1 ? Math.min(1 - w, Math.max(0, x)) : x,
  y: h <= 1 ? Math.min(1 - h, Math.max(0, y)) : y,
  w,
  h,
})
