/**
 * An image in memory, row by row from the top. Each pixel has four bytes (RGBA), and its colours aren't multiplied by
 * alpha.
 */
export interface PixelImage {
  width: number
  height: number
  data: Uint8ClampedArray<ArrayBuffer>
}
/** A rectangle in whole pixels. */
export interface Rect {
  x: number
  y: number
  width: number
  height: number
}
export interface Margins {
  left: number
  top: number
  right: number
  bottom: number
}
/** Selects a part of an image. Each pixel has one byte: 0 outside, 255 inside. */
export type Mask = Uint8Array<ArrayBuffer>

/** Rounds to the nearest integer. Halves are rounded up. */
export const round = (value: number) => Math.floor(value + 0.5)
export const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

export const blankImage = (width: number, height: number): PixelImage => ({
  width,
  height,
  data: new Uint8ClampedArray(width * height * 4),
})
export const copyImage = ({ width, height, data }: PixelImage): PixelImage => ({
  width,
  height,
  data: data.slice(),
})

/** Returns a part of an image. The rectangle must be inside the image. */
export function cropImage(image: PixelImage, rect: Rect): PixelImage {
  const part = blankImage(rect.width, rect.height)
  for (let y = 0; y < rect.height; y++) {
    const from = ((rect.y + y) * image.width + rect.x) * 4
    part.data.set(image.data.subarray(from, from + rect.width * 4), y * rect.width * 4)
  }
  return part
}

export function cropMask(mask: Mask, maskWidth: number, rect: Rect): Mask {
  const part = new Uint8Array(rect.width * rect.height)
  for (let y = 0; y < rect.height; y++) {
    const from = (rect.y + y) * maskWidth + rect.x
    part.set(mask.subarray(from, from + rect.width), y * rect.width)
  }
  return part
}

/** Copies an image into another one at (x, y). Parts outside the target are left out. */
export function pasteImage(target: PixelImage, source: PixelImage, x: number, y: number): void {
  const left = Math.max(0, -x)
  const right = Math.min(source.width, target.width - x)
  if (right <= left) return
  for (let row = Math.max(0, -y); row < Math.min(source.height, target.height - y); row++) {
    const from = row * source.width * 4
    target.data.set(
      source.data.subarray(from + left * 4, from + right * 4),
      ((y + row) * target.width + x + left) * 4,
    )
  }
}

/** Extends a rectangle by a margin on all sides, but not beyond the image. */
export function growRectWithinImage(rect: Rect, margin: number, maxWidth: number, maxHeight: number): Rect {
  const x = Math.max(0, rect.x - margin)
  const y = Math.max(0, rect.y - margin)
  return {
    x,
    y,
    width: Math.min(maxWidth, rect.x + rect.width + margin) - x,
    height: Math.min(maxHeight, rect.y + rect.height + margin) - y,
  }
}
