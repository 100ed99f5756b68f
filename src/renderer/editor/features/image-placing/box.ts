interface Point {
  x: number
  y: number
}
export interface PlacingBox extends Point {
  width: number
  height: number
}

/** How far the pointer must move, in px, before a press draws a box instead of being a click. */
export const DRAG_THRESHOLD = 3

/** Returns the box that a drag draws for an image. The box has the image's proportions. */
export function boxWithAspectRatio(
  from: Point,
  to: Point,
  imageSize: { width: number; height: number },
): PlacingBox {
  const ratio = imageSize.width / Math.max(1, imageSize.height)
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const width = Math.max(Math.abs(dx), Math.abs(dy) * ratio)
  const height = width / ratio
  return { x: dx < 0 ? from.x - width : from.x, y: dy < 0 ? from.y - height : from.y, width, height }
}
