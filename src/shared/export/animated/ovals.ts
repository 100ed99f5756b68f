import { invert } from '../../geometry/matrix.ts'
import { parsePathText, pathText, transformPath } from '../../look/path.ts'
import { isRound, NO_PATH, type ScenePath, type Six } from '../../motion/scene.ts'
import { gradientPlaces, type SceneLayer } from './scene.ts'

/**
 * How to draw elliptical gradients in Lottie, which only has circular ones. The shape gets a circular gradient in a
 * coordinate system of its own, and is stretched together with it.
 */
export interface Ovals {
  radius: number
  /** The transforms from this coordinate system to the layer's: one for each time, or a single one. */
  places: Six[]
}

/**
 * Returns how to draw the elliptical gradient of a fill, or null if there is none. It isn't possible for strokes, whose
 * width would be stretched too.
 */
export function ovalsOf(layer: SceneLayer, { paint, stroke }: ScenePath, index: number): Ovals | null {
  if (stroke || paint.type !== 'GRADIENT_RADIAL') return null
  const places = gradientPlaces(layer, index) ?? [paint]
  if (places.every(isRound)) return null
  const axes = places.map(({ from, to, side = to }) => [to, side].map(({ x, y }) => [x - from.x, y - from.y]))
  // the longest radius, so that rounding errors don't become visible
  const radius = Math.max(...axes.flat().map(([x, y]) => Math.hypot(x!, y!)))
  return {
    radius,
    places: places.map(({ from }, i) => {
      const [a, b, c, d] = axes[i]!.flat().map((length) => length / radius)
      return [a!, b!, c!, d!, from.x, from.y]
    }),
  }
}

/** Converts path data from the layer's coordinates to those of the circular gradient. */
export const inOvals = (data: readonly string[], { places }: Ovals): string[] =>
  (data.length > places.length ? data : places).map((_, i) => {
    const [m00, m10, m01, m11, m02, m12] = places[i] ?? places[0]!
    const path = parsePathText(data[i] ?? data[0]!)
    return path ? pathText(transformPath(path, invert({ m00, m01, m02, m10, m11, m12 }))) : NO_PATH
  })
