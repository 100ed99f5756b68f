import { multiply } from '../geometry/matrix.ts'
import type { Affine } from './path.ts'

/** The members of an image paint that say where its picture lies. */
export interface PlacedImage {
  readonly imageScaleMode?: string
  readonly transform?: Affine
  /** Degrees, a multiple of 90 */
  readonly rotation?: number
  readonly scale?: number
  readonly originalImageWidth?: number
  readonly originalImageHeight?: number
}

/**
 * Whether a paint is a picture that can be seen through, as its placeholder says: a bit of its third byte. Pictures
 * without one count as whole.
 */
export const isSeeThrough = ({
  type,
  thumbHash,
}: {
  type?: string
  thumbHash?: ArrayLike<number>
}): boolean => type === 'IMAGE' && hasAlpha(thumbHash)

export const hasAlpha = (thumbHash: ArrayLike<number> = []): boolean => ((thumbHash[2] ?? 0) & 0x80) !== 0

export interface ImageMap {
  /** Layer point → the picture's unit square */
  toPicture: Affine
  /** Repeats outside the unit square, instead of drawing nothing */
  tiled: boolean
  /** Picture pixels per layer unit, the larger of both axes */
  density: number
}

/**
 * Where a picture lies in a layer of w × h. Always reckoned from the picture's original size, never from
 * the copy at hand: otherwise pictures jump and tiles shrink when a better copy arrives.
 */
export function imageMap(
  paint: PlacedImage,
  w: number,
  h: number,
  held?: { width: number; height: number },
): ImageMap {
  const iw = paint.originalImageWidth || held?.width || 1
  const ih = paint.originalImageHeight || held?.height || 1
  const mode = paint.imageScaleMode ?? 'FILL'
  const done = (toPicture: Affine, tiled = false): ImageMap => ({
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
      m00: t.m00 / (w || 1),
      m01: t.m01 / (h || 1),
      m02: t.m02,
      m10: t.m10 / (w || 1),
      m11: t.m11 / (h || 1),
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
  const across = w / (turned ? ih : iw)
  const down = h / (turned ? iw : ih)
  const s = (mode === 'FIT' ? Math.min(across, down) : Math.max(across, down)) || 1
  const sx = 1 / (iw * s)
  const sy = 1 / (ih * s)
  return done({
    m00: cos * sx,
    m01: sin * sx,
    m02: 0.5 - (cos * w + sin * h) * 0.5 * sx,
    m10: -sin * sy,
    m11: cos * sy,
    m12: 0.5 - (-sin * w + cos * h) * 0.5 * sy,
  })
}

/** Whether a paint shows a picture that can be cropped. */
export const isCroppable = ({ type, imageScaleMode }: { type?: string; imageScaleMode?: string }): boolean =>
  (type === 'IMAGE' || type === 'VIDEO') && imageScaleMode !== 'TILE'

/**
 * The paint set free to be cropped: its picture stays where it lies in a layer of `size` while the layer's box
 * becomes `box`, given as the way from the new box's unit square into the layer as it is.
 */
export function cropped<Image extends PlacedImage>(
  paint: Image,
  size: { x: number; y: number },
  box: Affine = { m00: size.x, m01: 0, m02: 0, m10: 0, m11: size.y, m12: 0 },
): Image {
  const { rotation: _, ...rest } = paint
  const transform = multiply(imageMap(paint, size.x, size.y).toPicture, box)
  return { ...rest, imageScaleMode: 'STRETCH', transform } as PlacedImage as Image
}
