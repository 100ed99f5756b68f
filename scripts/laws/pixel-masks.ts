import { exportBox } from '../../engine/export/target.ts'
import { regionPixels } from '../../engine/export/thumbnails.ts'
import type { EngineInstance } from '../../engine/instance.ts'

/** The visible part of a page in page units, and the size of its image in pixels. */
export interface View {
  x: number
  y: number
  w: number
  h: number
  width: number
  height: number
  scale: number
}

/** A set of pixels: 1 for each pixel in it, 0 for the others. */
export type Mask = Uint8Array

/**
 * Returns a view of the whole page with a margin, or null if the page is empty. `marginFraction` is the margin as a
 * fraction of the page's size.
 */
export function viewOfWholePage({ doc }: EngineInstance, marginFraction = 0.05): View | null {
  const layers = doc.pages[0]!.nodes.map((layer) => ({ layer, matrix: layer.laid.transform }))
  const box = exportBox(layers, false)
  const size = box && Math.max(box.width, box.height)
  if (!size) return null
  const whole = size * (1 + 2 * marginFraction)
  const scale = whole > 250 || whole < 25 ? 700 / whole : 4
  const edge = size * marginFraction + 4 / scale
  const width = Math.ceil((box.width + 2 * edge) * scale)
  const height = Math.ceil((box.height + 2 * edge) * scale)
  return { x: box.x - edge, y: box.y - edge, w: width / scale, h: height / scale, width, height, scale }
}

export const renderView = (engine: EngineInstance, view: View): Uint8ClampedArray =>
  regionPixels(engine, view)!.pixels

/** Returns the dark pixels of a page. `lightest` is the highest green value (0 to 255) that counts as dark. */
export function darkPixels(engine: EngineInstance, view: View, lightest = 122): Mask {
  const pixels = renderView(engine, view)
  return Uint8Array.from({ length: pixels.length / 4 }, (_, i) => Number(pixels[i * 4 + 1]! <= lightest))
}

export const combineMasks = (a: Mask, b: Mask, both: (a: number, b: number) => number): Mask =>
  a.map((each, i) => both(each, b[i]!))

const VISIBLE = 90

/** Returns the pixels in which two images clearly differ. */
export const differingPixels = (a: Uint8ClampedArray, b: Uint8ClampedArray): Mask =>
  Uint8Array.from({ length: a.length / 4 }, (_, i) =>
    Number([0, 1, 2].some((channel) => Math.abs(a[i * 4 + channel]! - b[i * 4 + channel]!) > VISIBLE)),
  )

/** Returns the pixels of the set that are at least `radius` pixels away from its edge. */
function erodeMask(mask: Mask, { width, height }: View, radius: number): Mask {
  const left = new Uint8Array(mask.length)
  for (let y = radius; y < height - radius; y++)
    for (let x = radius; x < width - radius; x++) {
      let isInside = mask[y * width + x] === 1
      for (let row = y - radius; isInside && row <= y + radius; row++)
        for (let at = row * width + x - radius; isInside && at <= row * width + x + radius; at++)
          isInside = mask[at] === 1
      if (isInside) left[y * width + x] = 1
    }
  return left
}

/**
 * Describes where `mask` has pixels, usually those in which two images differ. Returns null if there are none. Ignores
 * thin lines along edges, which come from smoothing.
 */
export function describeErodedMask(mask: Mask, view: View, minRadius = 1): string | null {
  const left = erodeMask(mask, view, Math.max(minRadius, Math.round(0.08 * view.scale)))
  const first = left.indexOf(1)
  if (first < 0) return null
  const [x, y] = [first % view.width, Math.floor(first / view.width)]
  const place = [view.x + x / view.scale, view.y + y / view.scale].map((each) => each.toFixed(2))
  return `${left.reduce((sum, each) => sum + each, 0)} pixels from ${place} on`
}

export const describeMaskDifference = (a: Mask, b: Mask, view: View, minRadius?: number) =>
  describeErodedMask(
    combineMasks(a, b, (one, other) => one ^ other),
    view,
    minRadius,
  )

/**
 * Returns each pixel's distance to the nearest pixel of the set. Uses the lower envelope of parabolas, first along
 * columns and then along rows.
 */
export function distancesToMask(mask: Mask, { width, height }: View): Float64Array {
  const squares = Float64Array.from(mask, (each) => (each ? 0 : 1e12))
  const longest = Math.max(width, height)
  const [from, tops, line] = [
    new Float64Array(longest + 1),
    new Int32Array(longest),
    new Float64Array(longest),
  ]
  const pass = (start: number, step: number, count: number) => {
    for (let i = 0; i < count; i++) line[i] = squares[start + i * step]!
    let last = 0
    tops[0] = 0
    from[0] = Number.NEGATIVE_INFINITY
    for (let i = 1; i < count; i++) {
      const meets = (top: number) => (line[i]! + i * i - line[top]! - top * top) / (2 * (i - top))
      while (last > 0 && meets(tops[last]!) <= from[last]!) last--
      const at = meets(tops[last]!)
      tops[++last] = i
      from[last] = at
    }
    from[last + 1] = Number.POSITIVE_INFINITY
    for (let i = 0, top = 0; i < count; i++) {
      while (from[top + 1]! < i) top++
      squares[start + i * step] = (i - tops[top]!) ** 2 + line[tops[top]!]!
    }
  }
  for (let x = 0; x < width; x++) pass(x, width, height)
  for (let y = 0; y < height; y++) pass(y * width, 1, width)
  return squares.map(Math.sqrt)
}
