import { copyImage, type Mask, type PixelImage, type Rect, round } from './pixel-image.ts'

interface Point {
  x: number
  y: number
}

/**
 * Returns a mask of the pixels whose centres are inside a polygon. Where the polygon overlaps itself, areas that are
 * enclosed twice count as outside.
 */
export function rasterizePolygon(points: readonly Point[], width: number, height: number): Mask {
  const mask = new Uint8Array(width * height)
  if (points.length < 3) return mask
  // Check only the rows that the polygon reaches.
  const ys = points.map(({ y }) => y)
  const first = Math.max(0, Math.floor(Math.min(...ys)))
  const last = Math.min(height - 1, Math.ceil(Math.max(...ys)))
  for (let y = first; y <= last; y++) {
    const cy = y + 0.5
    const crossings: number[] = []
    for (const [i, a] of points.entries()) {
      const b = points[(i + 1) % points.length]!
      if (a.y > cy !== b.y > cy) crossings.push(a.x + ((cy - a.y) / (b.y - a.y)) * (b.x - a.x))
    }
    crossings.sort((a, b) => a - b)
    for (let i = 0; i + 1 < crossings.length; i += 2) {
      const from = Math.max(0, Math.ceil(crossings[i]! - 0.5))
      const to = Math.min(width - 1, Math.floor(crossings[i + 1]! - 0.5))
      if (to >= from) mask.fill(255, y * width + from, y * width + to + 1)
    }
  }
  return mask
}

/**
 * Calls `visitLine` for each row of an image, then for each column. `at` is the index of the line's first pixel, and
 * `step` the distance to the next one.
 */
function forEachRowAndColumn(
  width: number,
  height: number,
  visitLine: (pass: 0 | 1, at: number, step: number, length: number) => void,
) {
  for (let y = 0; y < height; y++) visitLine(0, y * width, 1, width)
  for (let x = 0; x < width; x++) visitLine(1, x, width, height)
}

/** Grows a mask by `radius` pixels in every direction, corners included. */
export function growMask(mask: Mask, width: number, height: number, radius: number): Mask {
  if (radius <= 0) return mask.slice()
  const steps = [mask, new Uint8Array(mask.length), new Uint8Array(mask.length)] as const
  forEachRowAndColumn(width, height, (pass, at, step, length) => {
    const [from, to] = [steps[pass], steps[(pass + 1) as 1 | 2]]
    /**
     * The index of the first masked pixel that is at most `radius` before the current one. It only moves forward, so no
     * pixel is checked twice.
     */
    let next = 0
    for (let i = 0; i < length; i++) {
      next = Math.max(next, i - radius)
      while (next < length && next <= i + radius && from[at + next * step] === 0) next++
      if (next < length && next <= i + radius) to[at + i * step] = from[at + next * step]!
    }
  })
  return steps[2]
}

/** Softens the edge of a mask. The mask then fades out over `2 * radius` pixels on each side of the edge. */
export function blurMask(mask: Mask, width: number, height: number, radius: number): Mask {
  if (radius <= 0) return mask.slice()
  const size = 2 * radius + 1
  let values = Float32Array.from(mask)
  for (let round = 0; round < 2; round++) {
    const steps = [values, new Float32Array(mask.length), new Float32Array(mask.length)] as const
    forEachRowAndColumn(width, height, (pass, at, step, length) => {
      const [from, to] = [steps[pass], steps[(pass + 1) as 1 | 2]]
      const value = (i: number) => from[at + Math.min(length - 1, Math.max(0, i)) * step]!
      let sum = 0
      for (let i = -radius; i <= radius; i++) sum += value(i)
      for (let i = 0; i < length; i++) {
        to[at + i * step] = sum / size
        sum += value(i + radius + 1) - value(i - radius)
      }
    })
    values = steps[2]
  }
  return Uint8Array.from(values, round)
}

export function maskBounds(mask: Mask, width: number, height: number): Rect | null {
  let [left, right, top, bottom] = [width, -1, -1, -1]
  for (let y = 0; y < height; y++) {
    const row = mask.subarray(y * width, (y + 1) * width)
    const first = row.findIndex((value) => value !== 0)
    if (first < 0) continue
    left = Math.min(left, first)
    right = Math.max(
      right,
      row.findLastIndex((value) => value !== 0),
    )
    if (top < 0) top = y
    bottom = y
  }
  return bottom < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 }
}

/**
 * Returns a copy of `base` with `overlay` blended in at (x, y). The mask contains the opacity of each pixel of
 * `overlay`.
 */
export function blendMasked(
  base: PixelImage,
  overlay: PixelImage,
  mask: Mask,
  x: number,
  y: number,
): PixelImage {
  const out = copyImage(base)
  for (let row = Math.max(0, -y); row < Math.min(overlay.height, base.height - y); row++) {
    for (let column = Math.max(0, -x); column < Math.min(overlay.width, base.width - x); column++) {
      const share = mask[row * overlay.width + column]! / 255
      if (share === 0) continue
      const to = ((y + row) * base.width + x + column) * 4
      const from = (row * overlay.width + column) * 4
      for (let k = 0; k < 4; k++)
        out.data[to + k] = round(base.data[to + k]! * (1 - share) + overlay.data[from + k]! * share)
    }
  }
  return out
}
