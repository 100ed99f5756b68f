import { invert } from '../../geometry/matrix.ts'
import { parsePathText, pathText, transformPath } from '../../look/path.ts'
import { isRound, NO_PATH, type ScenePath, type Six } from '../../motion/scene.ts'
import { gradientPlaces, type SceneLayer } from './scene.ts'

/** Lottie's round gradients are circles: an oval one is a circle that is drawn out, with its shape in the circle's space. */
export interface Ovals {
  radius: number
  /** From the circle's space into the layer's: at each time, or one for all. */
  places: Six[]
}

/** Null for what no oval paints. Lines would be drawn out, too. */
export function ovalsOf(layer: SceneLayer, { paint, stroke }: ScenePath, index: number): Ovals | null {
  if (stroke || paint.type !== 'GRADIENT_RADIAL') return null
  const places = gradientPlaces(layer, index) ?? [paint]
  if (places.every(isRound)) return null
  const axes = places.map(({ from, to, side = to }) => [to, side].map(({ x, y }) => [x - from.x, y - from.y]))
  // so large that no rounding shows
  const radius = Math.max(...axes.flat().map(([x, y]) => Math.hypot(x!, y!)))
  return {
    radius,
    places: places.map(({ from }, i) => {
      const [a, b, c, d] = axes[i]!.flat().map((length) => length / radius)
      return [a!, b!, c!, d!, from.x, from.y]
    }),
  }
}

/** The data of a path in its circle's space. */
export const inOvals = (data: readonly string[], { places }: Ovals): string[] =>
  (data.length > places.length ? data : places).map((_, i) => {
    const [m00, m10, m01, m11, m02, m12] = places[i] ?? places[0]!
    const path = parsePathText(data[i] ?? data[0]!)
    return path ? pathText(transformPath(path, invert({ m00, m01, m02, m10, m11, m12 }))) : NO_PATH
  })
