/*
 * Turns what a layer paints itself into vector paths that each carry one paint. Fills, letters and
 * strokes are gathered in that order, and every outline goes with its list of paints through
 * `add`, which converts the paints one by one. A paint that can't be expressed leaves no path but
 * clears `whole` on the shared ink. Nothing sets `whole` back, so one such paint is enough to tell
 * the caller that the paths are not the full picture.
 */
import { isText } from '../../src/shared/document/kinds.ts'
import { apply, invert } from '../../src/shared/geometry/matrix.ts'
import { gradientMap, gradientStops } from '../../src/shared/look/gradient.ts'
import { MOVE, type PathData, pathText } from '../../src/shared/look/path.ts'
import type { Rgba, ScenePaint, ScenePath } from '../../src/shared/motion/scene.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { paintsItself } from '../doc/layers.ts'
import { dashLengths } from '../geom/measure.ts'
import type { Layer } from '../layer.ts'
import { blends } from '../look/blend.ts'
import { colorLetters } from '../look/color-letters.ts'
import { outline } from '../look/outline.ts'
import { isShown } from '../look/paints.ts'
import { strokePieces } from '../look/stroke.ts'
import { type Letters, lettersOf } from '../look/text.ts'
import { variant } from '../look/variant.ts'

/** What a layer paints itself, as paths with their paints. */

export const rgba = (color: Paint['color'], opacity = 1): Rgba => ({
  r: color?.r ?? 0,
  g: color?.g ?? 0,
  b: color?.b ?? 0,
  a: (color?.a ?? 1) * opacity,
})

/** Null for paints that only pixels show. */
function scenePaint(paint: Paint, { laid }: Layer): ScenePaint | null {
  const { type = 'SOLID', opacity = 1, color } = paint
  // A blended paint depends on what lies under it, which a path with a colour can't tell.
  if (blends(paint.blendMode)) return null
  if (type === 'SOLID') return { type, color: rgba(color, opacity) }
  if (type !== 'GRADIENT_LINEAR' && type !== 'GRADIENT_RADIAL') return null
  const map = gradientMap(paint.transform, laid.size.x, laid.size.y)
  // The paint's opacity is multiplied into each stop, as the result has no opacity of its own.
  const stops = gradientStops(paint).map((stop) => ({
    position: stop.position,
    color: rgba(stop.color, opacity),
  }))
  // A gradient that can't be mapped or has a single stop becomes the plain colour of its last
  // stop. Without stops there is nothing to paint.
  if (!map || stops.length < 2) return stops[0] ? { type: 'SOLID', color: stops.at(-1)!.color } : null
  // The map leads from the layer to the gradient's unit square, so its inverse gives points in the
  // layer.
  const back = invert(map)
  if (type === 'GRADIENT_RADIAL') {
    // The centre of the unit square and the middles of its right and bottom edges, which give two
    // radii.
    const [from, to, side] = [apply(back, 0.5, 0.5), apply(back, 1, 0.5), apply(back, 0.5, 1)]
    const [x, y] = [to.x - from.x, to.y - from.y]
    const [u, v] = [side.x - from.x, side.y - from.y]
    // only a circle is said by two points
    const isRound = Math.abs(Math.hypot(x, y) - Math.hypot(u, v)) < 0.5 && Math.abs(x * u + y * v) < 0.5
    return isRound ? { type, stops, from, to } : null
  }
  // colours go across the lines of equal colour, which a skewed box slants
  const from = apply(back, 0, 0)
  // The position in the gradient grows by m00 per unit of x and m01 per unit of y. Going along
  // (m00, m01) divided by its squared length raises it by exactly 1. For a plain gradient over 200
  // units, m00 is 1/200, `steep` is 1/40000, and the end lies 200 to the right.
  const steep = map.m00 ** 2 + map.m01 ** 2
  return { type, stops, from, to: { x: from.x + map.m00 / steep, y: from.y + map.m01 / steep } }
}

export interface Ink {
  paths: ScenePath[]
  /** Whether they are all that the layer paints itself. */
  whole: boolean
}

type Figure = Pick<ScenePath, 'data' | 'evenOdd' | 'stroke'>
export const figure = (path: PathData): Figure => ({ data: pathText(path), evenOdd: path.evenOdd === true })

/**
 * Adds a path for each visible paint, all with the same shape. Hidden paints are skipped but still
 * counted, so `index` is the place in the given list: behind one hidden paint, the next has index
 * 1.
 */
export function add(
  ink: Ink,
  layer: Layer,
  shape: Figure,
  paints: readonly Paint[],
  source: ScenePath['source'],
): void {
  for (const [index, paint] of paints.entries()) {
    if (!isShown(paint)) continue
    const shown = scenePaint(paint, layer)
    if (shown) ink.paths.push({ ...shape, paint: shown, source, index })
    else ink.whole = false
  }
}

/** Letters of a style of their own keep its paints. */
export function addLetters(ink: Ink, layer: Layer, letters: readonly Letters[]): void {
  // Compared by identity: only letters that use the layer's own list get 'fills' as source, since
  // an index into another list would point at the wrong paint.
  const fills = layer.get('fillPaints')
  for (const { path, paints } of letters)
    add(ink, layer, figure(path), paints, paints === fills ? 'fills' : null)
}

/** A single whole line can be trimmed by whoever draws it. */
export function untrimmed(layer: Layer): Layer | null {
  // Returns the layer without its trim, or null if it has no trim or can't be drawn that way.
  if (!layer.get('pathTrim')?.value) return null
  const all = variant(layer, { pathTrim: undefined })
  const pieces = strokePieces(all)
  // Each piece must be a stroked line without dashes and with at most one start point. Dashes or a
  // second contour would make a trim of the path come out differently.
  const isLine = pieces.every(
    ({ path, line }) => line && !line.dash?.length && path.verbs.filter((verb) => verb === MOVE).length < 2,
  )
  return isLine ? all : null
}

export function inkOf(layer: Layer): Ink {
  // A layer that paints nothing itself keeps this state: no paths, and still whole.
  const ink: Ink = { paths: [], whole: true }
  if (!paintsItself(layer)) return ink
  const fills = layer.get('fillPaints')
  if (isText(layer.get('type'))) {
    // Coloured letters aren't expressed as paths here, so the ink is marked incomplete.
    if (colorLetters(layer).length) ink.whole = false
    addLetters(ink, layer, lettersOf(layer))
  } else {
    const shape = outline(layer)
    // Regions with fills of their own get no source, for the same reason as styled letters.
    if (shape.regions)
      for (const { path, style } of shape.regions)
        add(ink, layer, figure(path), style?.fillPaints ?? fills, style?.fillPaints ? null : 'fills')
    else if (shape.filled) add(ink, layer, figure(shape.fill), fills, 'fills')
  }
  const strokes = layer.get('strokePaints')
  if (!strokes.some(isShown)) return ink
  // If the line could be untrimmed, its full length is given here, and whoever draws it has to
  // apply the trim.
  for (const { path, line } of strokePieces(untrimmed(layer) ?? layer)) {
    const { width = 1, cap, join, miterLimit = 4, dash } = line ?? {}
    // A piece without `line` is an area already shaped like the stroke, so it is filled and gets
    // no stroke settings.
    const stroke: Figure['stroke'] = line
      ? {
          weight: width,
          cap: cap === 'ROUND' || cap === 'SQUARE' ? cap : 'NONE',
          join: join === 'ROUND' || join === 'BEVEL' ? join : 'MITER',
          miterLimit,
          dashes: dashLengths(dash) ?? [],
        }
      : undefined
    add(ink, layer, { ...figure(path), ...(stroke && { stroke }) }, strokes, 'strokes')
  }
  return ink
}
