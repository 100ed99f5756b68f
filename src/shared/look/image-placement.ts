import { multiply } from '../geometry/matrix.ts'
import type { Affine } from './path-data.ts'

/** The fields of an image paint that determine where its image is drawn. */
export interface PlacedImage {
  readonly imageScaleMode?: string
  readonly transform?: Affine
  /** In degrees, always a multiple of 90. */
  readonly rotation?: number
  readonly scale?: number
  readonly originalImageWidth?: number
  readonly originalImageHeight?: number
}

/**
 * Whether a paint is an image with transparent areas. This is stored in a bit of the image's placeholder, `thumbHash`.
 * Images without a placeholder count as opaque.
 */
export const isTransparentImage = ({
  type,
  thumbHash,
}: {
  type?: string
  thumbHash?: ArrayLike<number>
}): boolean => type === 'IMAGE' && placeholderHasAlpha(thumbHash)

export const placeholderHasAlpha = (thumbHash: ArrayLike<number> = []): boolean =>
  ((thumbHash[2] ?? 0) & 0x80) !== 0

export interface ImagePlacement {
  /** Transform from the layer's coordinates to the image's unit square. */
  toPicture: Affine
  /** Whether the image is repeated. Otherwise nothing is drawn outside its unit square. */
  tiled: boolean
  /** Image pixels per layer unit, on the axis that has more of them. */
  density: number
}

/**
 * Returns where an image is drawn in a layer of `layerWidth` × `layerHeight`. This is based on the image's original
 * size, not on that of the available copy. Otherwise images would jump and tiles would shrink when a better copy
 * arrives.
 */
export function calculateImagePlacement(
  paint: PlacedImage,
  layerWidth: number,
  layerHeight: number,
  fallbackImageSize?: { width: number; height: number },
): ImagePlacement {
  const iw = paint.originalImageWidth || fallbackImageSize?.width || 1
  const ih = paint.originalImageHeight || fallbackImageSize?.height || 1
  const mode = paint.imageScaleMode ?? 'FILL'
  const done = (toPicture: Affine, tiled = false): ImagePlacement => ({
    toPicture,
    tiled,
    density: Math.max(
      Math.hypot(toPicture.m00, toPicture.m01) * iw,
      Math.hypot(toPicture.m10, toPicture.m11) * ih,
    ),
  })
  if (mode === 'STRETCH') {
    const t = paint.transform ?? { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
    return done({
      m00: t.m00 / (layerWidth || 1),
      m01: t.m01 / (layerHeight || 1),
      m02: t.m02,
      m10: t.m10 / (layerWidth || 1),
      m11: t.m11 / (layerHeight || 1),
      m12: t.m12,
    })
  }
  const quarter = (((Math.round((paint.rotation ?? 0) / 90) % 4) + 4) % 4) as 0 | 1 | 2 | 3
  const cos = [1, 0, -1, 0][quarter]
  const sin = [0, 1, 0, -1][quarter]
  if (mode === 'TILE') {
    const scale = paint.scale || 1
    const sx = 1 / (iw * scale)
    const sy = 1 / (ih * scale)
    return done({ m00: cos * sx, m01: sin * sx, m02: 0, m10: -sin * sy, m11: cos * sy, m12: 0 }, true)
  }
  const turned = quarter % 2 === 1
  const across = layerWidth / (turned ? ih : iw)
  const down = layerHeight / (turned ? iw : ih)
  const s = (mode === 'FIT' ? Math.min(across, down) : Math.max(across, down)) || 1
  const sx = 1 / (iw * s)
  const sy = 1 / (ih * s)
  return done({
    m00: cos * sx,
    m01: sin * sx,
    m02: 0.5 - (cos * layerWidth + sin * layerHeight) * 0.5 * sx,
    m10: -sin * sy,
    m11: cos * sy,
    m12: 0.5 - (-sin * layerWidth + cos * layerHeight) * 0.5 * sy,
  })
}

/** Whether a paint shows an image or video that can be cropped. */
export const isCroppable = ({ type, imageScaleMode }: { type?: string; imageScaleMode?: string }): boolean =>
  (type === 'IMAGE' || type === 'VIDEO') && imageScaleMode !== 'TILE'

/**
 * Converts an image paint to a cropped one. Its image stays in place while the layer gets a new box. `newBoxTransform`
 * is the transform from the new box's unit square to the layer's current coordinates.
 */
export function convertToCroppedImage<Image extends PlacedImage>(
  paint: Image,
  layerSize: { x: number; y: number },
  newBoxTransform: Affine = { m00: layerSize.x, m01: 0, m02: 0, m10: 0, m11: layerSize.y, m12: 0 },
): Image {
  const { rotation: _, ...rest } = paint
  const transform = multiply(
    calculateImagePlacement(paint, layerSize.x, layerSize.y).toPicture,
    newBoxTransform,
  )
  return { ...rest, imageScaleMode: 'STRETCH', transform } as PlacedImage as Image
}
