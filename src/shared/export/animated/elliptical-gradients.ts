import { invert } from '../../geometry/matrix.ts'
import { formatSvgPath, parseAbsoluteSvgPath, transformPath } from '../../look/path-data.ts'
import {
  EMPTY_PATH_TEXT,
  isLinearOrCircularGradient,
  type ScenePath,
  type SvgMatrix,
} from '../../motion/vector-scene.ts'
import { gradientPositions, type SceneLayer } from './scene.ts'

/**
 * How to draw elliptical gradients in Lottie, which only has circular ones. The shape gets a circular gradient in a
 * separate coordinate system, and is stretched together with it.
 */
export interface EllipticalGradient {
  radius: number
  /**
   * The transforms from the circular gradient's coordinate system to the layer's: one for each time, or a single one if
   * the gradient doesn't change.
   */
  places: SvgMatrix[]
}

/**
 * Returns how to draw the elliptical gradient of a fill, or null if there is none. It isn't possible for strokes, whose
 * width would be stretched too.
 */
export function ellipticalGradientOf(
  layer: SceneLayer,
  { paint, stroke }: ScenePath,
  pathIndex: number,
): EllipticalGradient | null {
  if (stroke || paint.type !== 'GRADIENT_RADIAL') return null
  const places = gradientPositions(layer, pathIndex) ?? [paint]
  if (places.every(isLinearOrCircularGradient)) return null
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
export const toGradientSpace = (pathData: readonly string[], { places }: EllipticalGradient): string[] =>
  (pathData.length > places.length ? pathData : places).map((_, i) => {
    const [m00, m10, m01, m11, m02, m12] = places[i] ?? places[0]!
    const path = parseAbsoluteSvgPath(pathData[i] ?? pathData[0]!)
    return path
      ? formatSvgPath(transformPath(path, invert({ m00, m01, m02, m10, m11, m12 })))
      : EMPTY_PATH_TEXT
  })
