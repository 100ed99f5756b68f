/** Images as layers show them: cropped, rotated, scaled or tiled. */
import { transformPoint } from '../../../../shared/geometry/matrix.ts'
import { calculateImagePlacement, type PlacedImage } from '../../../../shared/look/image-placement.ts'
import { rasterizePolygon } from './mask.ts'
import { blankImage, clamp, type Mask, type PixelImage, round } from './pixel-image.ts'

export interface Size {
  width: number
  height: number
}
export interface Point {
  x: number
  y: number
}
export interface Placement {
  paint: PlacedImage
  /** The size of the layer, in the layer's local coordinates. */
  size: Size
}

/** The longest side in px at which an image is drawn as in its layer. Stored images have the same limit. */
const MAX_DRAWN_SIDE = 4096

const imageMapOf = ({ paint, size }: Placement, image: Size) => {
  const map = calculateImagePlacement(paint, size.width, size.height, image)
  // The image may be a reduced version of the one for which the paint was created, so adjust the density to its size.
  return { ...map, density: (map.density * image.width) / (paint.originalImageWidth || image.width) }
}

/**
 * Draws an image as the canvas shows it in its layer. Parts of the layer that the image doesn't cover are transparent.
 */
export function drawImageInLayer(
  image: PixelImage,
  placement: Placement,
  width: number,
  height: number,
): PixelImage {
  const { toPicture, tiled } = imageMapOf(placement, image)
  const out = blankImage(width, height)
  const [sx, sy] = [placement.size.width / width, placement.size.height / height]
  const { data } = image
  // Tolerance for rounding errors. Without it, pixels at the very edge of the image could be missing.
  const near = 1e-9
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      let { x: u, y: v } = transformPoint(toPicture, (x + 0.5) * sx, (y + 0.5) * sy)
      if (tiled) {
        u -= Math.floor(u)
        v -= Math.floor(v)
      } else if (u < -near || v < -near || u > 1 + near || v > 1 + near) continue
      const px = clamp(u * image.width - 0.5, 0, image.width - 1)
      const py = clamp(v * image.height - 0.5, 0, image.height - 1)
      const [x0, y0] = [Math.floor(px), Math.floor(py)]
      const [tx, ty] = [px - x0, py - y0]
      const right = x0 + 1 < image.width ? 4 : 0
      const below = y0 + 1 < image.height ? image.width * 4 : 0
      const a = (y0 * image.width + x0) * 4
      const wa = (1 - tx) * (1 - ty) * data[a + 3]!
      const wb = tx * (1 - ty) * data[a + right + 3]!
      const wc = (1 - tx) * ty * data[a + below + 3]!
      const wd = tx * ty * data[a + below + right + 3]!
      const alpha = wa + wb + wc + wd
      if (alpha > 0)
        for (let k = 0; k < 3; k++)
          out.data[at + k] = round(
            (data[a + k]! * wa +
              data[a + right + k]! * wb +
              data[a + below + k]! * wc +
              data[a + below + right + k]! * wd) /
              alpha,
          )
      out.data[at + 3] = round(alpha)
    }
  }
  return out
}

/**
 * Draws an image as its layer shows it, at the image's own resolution. `k` is the number of pixels per unit of the
 * layer.
 */
export function drawAtImageResolution(
  image: PixelImage,
  placement: Placement,
): { image: PixelImage; k: number } {
  const { width, height } = placement.size
  const k = Math.min(imageMapOf(placement, image).density, MAX_DRAWN_SIDE / Math.max(width, height))
  const drawn = drawImageInLayer(
    image,
    placement,
    Math.max(1, round(width * k)),
    Math.max(1, round(height * k)),
  )
  return { image: drawn, k }
}

/**
 * Converts a polygon to a mask for a drawing of the whole layer. `layerPolygon` is in the layer's units; the last
 * parameter is the size of the drawing in px.
 */
export function rasterizeAreaInLayer(
  layerPolygon: readonly Point[],
  { size }: Placement,
  { width, height }: Size,
): Mask {
  const points = layerPolygon.map(({ x, y }) => ({
    x: (x * width) / size.width,
    y: (y * height) / size.height,
  }))
  return rasterizePolygon(points, width, height)
}

/**
 * Converts a polygon to a mask for the original image in a layer. The layer may crop or rotate the image, but not tile
 * it. `layerPolygon` is in the layer's units.
 */
export function rasterizeAreaInImage(
  layerPolygon: readonly Point[],
  placement: Placement,
  imageSize: Size,
): Mask {
  const { toPicture } = imageMapOf(placement, imageSize)
  const points = layerPolygon.map((point) => {
    const { x, y } = transformPoint(toPicture, point.x, point.y)
    return { x: x * imageSize.width, y: y * imageSize.height }
  })
  return rasterizePolygon(points, imageSize.width, imageSize.height)
}
