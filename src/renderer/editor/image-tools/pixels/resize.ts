/*
 * Scales RGBA images and one-value-per-pixel masks into new pixel buffers, leaving the source as
 * it was. Images are averaged over blocks for strong reductions and otherwise interpolated between
 * neighbouring pixels, while masks are always interpolated. Both interpolating paths take their
 * positions from one shared calculation, run once per axis, so an image and its mask scaled
 * between the same sizes stay aligned.
 */
import { blankImage, clamp, copyImage, type Mask, type PixelImage, round } from './pixel-image.ts'

/** Scales an image. The colours of transparent pixels don't affect their neighbours. */
export function resizeImage(image: PixelImage, width: number, height: number): PixelImage {
  const w = Math.max(1, round(width))
  const h = Math.max(1, round(height))
  // Even at an unchanged size the result is a copy, so callers can write to it without altering
  // the source.
  if (w === image.width && h === image.height) return copyImage(image)
  // Interpolation reads two pixels per axis, so from a factor of 2 it would start to skip source
  // pixels. 1000 to 500 px is averaged, 1000 to 501 px is interpolated.
  return image.width / w >= 2 || image.height / h >= 2
    ? resizeByAveraging(image, w, h)
    : resizeBilinear(image, w, h)
}

function resizeByAveraging({ data, ...from }: PixelImage, width: number, height: number): PixelImage {
  const out = blankImage(width, height)
  const [sx, sy] = [from.width / width, from.height / height]
  for (let y = 0, at = 0; y < height; y++) {
    const y0 = Math.floor(y * sy)
    // Blocks have whole-pixel borders: 5 rows reduced to 2 give rows 0–1 and 2–4. The minimum of
    // one row matters when only the other axis shrinks and this one grows, as a block would
    // otherwise be empty.
    const y1 = Math.max(y0 + 1, Math.min(from.height, Math.floor((y + 1) * sy)))
    for (let x = 0; x < width; x++, at += 4) {
      const x0 = Math.floor(x * sx)
      const x1 = Math.max(x0 + 1, Math.min(from.width, Math.floor((x + 1) * sx)))
      let [r, g, b, alpha] = [0, 0, 0, 0]
      for (let row = y0; row < y1; row++) {
        for (let i = (row * from.width + x0) * 4, end = i + (x1 - x0) * 4; i < end; i += 4) {
          const a = data[i + 3]!
          r += data[i]! * a
          g += data[i + 1]! * a
          b += data[i + 2]! * a
          alpha += a
        }
      }
      if (alpha > 0) {
        out.data[at] = round(r / alpha)
        out.data[at + 1] = round(g / alpha)
        out.data[at + 2] = round(b / alpha)
      }
      // Colours are divided by the summed alpha, but alpha by the pixel count. An opaque red pixel
      // averaged with a transparent one stays fully red at half alpha.
      out.data[at + 3] = round(alpha / ((x1 - x0) * (y1 - y0)))
    }
  }
  return out
}

/**
 * Calculates how to scale a row or column of `sourceLength` pixels to `targetLength` pixels. Each new pixel is a
 * mixture of two original pixels. `low` and `high` are their indexes, and `part` is the share of the pixel at `high`,
 * from 0 to 1.
 */
export function bilinearSamplePositions(sourceLength: number, targetLength: number) {
  const low = new Int32Array(targetLength)
  const high = new Int32Array(targetLength)
  const part = new Float64Array(targetLength)
  for (let i = 0; i < targetLength; i++) {
    // Pixel centres are aligned, hence the halves. Scaling 2 pixels to 4 gives -0.25, 0.25, 0.75
    // and 1.25, and clamping turns the outer two into 0 and 1.
    const at = clamp(((i + 0.5) * sourceLength) / targetLength - 0.5, 0, sourceLength - 1)
    low[i] = Math.floor(at)
    high[i] = Math.min(sourceLength - 1, low[i]! + 1)
    part[i] = at - low[i]!
  }
  return { low, high, part }
}

function resizeBilinear({ data, ...from }: PixelImage, width: number, height: number): PixelImage {
  const out = blankImage(width, height)
  const across = bilinearSamplePositions(from.width, width)
  const down = bilinearSamplePositions(from.height, height)
  for (let y = 0, at = 0; y < height; y++) {
    const ty = down.part[y]!
    const above = down.low[y]! * from.width
    const below = down.high[y]! * from.width
    for (let x = 0; x < width; x++, at += 4) {
      const tx = across.part[x]!
      const a = (above + across.low[x]!) * 4
      const b = (above + across.high[x]!) * 4
      const c = (below + across.low[x]!) * 4
      const d = (below + across.high[x]!) * 4
      const wa = (1 - tx) * (1 - ty) * data[a + 3]!
      const wb = tx * (1 - ty) * data[b + 3]!
      const wc = (1 - tx) * ty * data[c + 3]!
      const wd = tx * ty * data[d + 3]!
      // The position shares add up to 1, so this sum is already the interpolated alpha.
      const alpha = wa + wb + wc + wd
      if (alpha > 0)
        for (let k = 0; k < 3; k++)
          out.data[at + k] = round(
            (data[a + k]! * wa + data[b + k]! * wb + data[c + k]! * wc + data[d + k]! * wd) / alpha,
          )
      out.data[at + 3] = round(alpha)
    }
  }
  return out
}

/**
 * Sizes are used as given, without the rounding in `resizeImage`, so they must be whole numbers. A
 * hard edge of 0 and 255 widened from 2 to 4 pixels becomes 0, 64, 191, 255.
 */
export function resizeMask(
  mask: Mask,
  maskWidth: number,
  maskHeight: number,
  width: number,
  height: number,
): Mask {
  const out = new Uint8Array(width * height)
  const across = bilinearSamplePositions(maskWidth, width)
  const down = bilinearSamplePositions(maskHeight, height)
  for (let y = 0, at = 0; y < height; y++) {
    const ty = down.part[y]!
    const above = down.low[y]! * maskWidth
    const below = down.high[y]! * maskWidth
    for (let x = 0; x < width; x++, at++) {
      const tx = across.part[x]!
      const [left, right] = [across.low[x]!, across.high[x]!]
      const top = mask[above + left]! * (1 - tx) + mask[above + right]! * tx
      const bottom = mask[below + left]! * (1 - tx) + mask[below + right]! * tx
      out[at] = round(top * (1 - ty) + bottom * ty)
    }
  }
  return out
}
