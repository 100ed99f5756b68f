import { maxOf, minOf } from '../../src/shared/min-max.ts'
import { contoursOf, pointOnCurve } from '../geom/contour.ts'
import { type MeasuredContour, measureContour, pointAtLength } from '../geom/path-length.ts'
import { hooks } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import type { TextBlock } from './text-block.ts'
import { layOutText } from './text-layout.ts'
import type { GlyphRun, LinkBox, TextLayout } from './text-types.ts'

/** The path that a text follows, and the distance along the path at which the text starts. */
export interface TextPath {
  ruler: MeasuredContour
  start: number
  /** Whether the text runs against the path's direction, which puts it on the path's other side. */
  backward: boolean
}

function textPathOf(layer: Layer): TextPath | null {
  const contour = contoursOf(hooks.outlinePathOf(layer)).find((each) => each.curves.length > 0)
  if (!contour) return null
  const measure = measureContour(contour)
  const { tValue = 0, forward = true } = layer.get('textPathStart') ?? {}
  const segment = Math.min(contour.curves.length - 1, Math.max(0, Math.floor(tValue)))
  const [from, to] = [measure.starts[segment], measure.starts[segment + 1]]
  return { ruler: measure, start: from + (to - from) * Math.min(1, tValue - segment), backward: !forward }
}

/**
 * Returns the point and direction at a distance from the text's start along the path, or null beyond the ends of an
 * open path.
 */
function pointOnPath({ ruler: measure, start, backward }: TextPath, distanceFromStart: number) {
  const { length, contour } = measure
  let at = backward ? start - distanceFromStart : start + distanceFromStart
  if (contour.closed) at = ((at % length) + length) % length
  else if (at < 0 || at > length) return null
  const { x, y, dx, dy } = pointAtLength(measure, at)
  return backward ? { x, y, dx: -dx, dy: -dy } : { x, y, dx, dy }
}

/**
 * Places a single line of text along the layer's path. Each cluster is centred on a point of the path and rotated to
 * the path's direction there. Text that doesn't fit on the path is left out.
 */
export function layOutOnPath(block: TextBlock, layer: Layer): TextLayout {
  const { width, height } = block.measure(Number.POSITIVE_INFINITY)
  const flat = layOutText(block, width, height)
  const path = textPathOf(layer)
  if (!path) return flat
  const { align, alignVertical } = block.spec
  const first = align === 'CENTER' ? -width / 2 : align === 'RIGHT' ? -width : 0
  const [line] = flat.lines
  const rise =
    alignVertical === 'CENTER' ? line.height / 2 : alignVertical === 'BOTTOM' ? line.top : line.baseline
  const { length, contour } = path.ruler
  const runs = flat.runs
    .map((run) => placeRunOnPath(run, path, first, rise, contour.closed ? length : Number.POSITIVE_INFINITY))
    .filter((run) => run !== null)
  const bent = (x: number) => {
    const place = pointOnPath(path, first + x)
    return place && { ...place, rise }
  }
  // Underlines and links end where the path ends, or after one turn of a closed path
  const from = contour.closed ? 0 : (path.backward ? path.start - length : -path.start) - first
  const kept = <T extends { x: number; width: number }>(boxes: readonly T[]): T[] =>
    boxes.flatMap((box) => {
      const x = Math.max(box.x, from)
      const end = Math.min(box.x + box.width, from + length)
      return end > x ? [{ ...box, x, width: end - x }] : []
    })
  const links = kept(flat.links).map((link) => ({ ...link, ...boundsOnPath(link, bent) }))
  return { ...flat, runs, decorations: kept(flat.decorations), links, bent }
}

type MapToPath = NonNullable<TextLayout['bent']>

/**
 * Converts a point of the straight line of text to its position on the path, or returns null beyond the path's ends.
 */
export function toPathPoint(mapToPath: MapToPath, x: number, y: number): [x: number, y: number] | null {
  const place = mapToPath(x)
  if (!place) return null
  const down = y - place.rise
  return [place.x - place.dy * down, place.y + place.dx * down]
}

function boundsOnPath({ x, y, width, height }: LinkBox, mapToPath: MapToPath) {
  const points: [number, number][] = []
  const steps = Math.ceil(width / 8)
  for (let i = 0; i <= steps; i++)
    for (const side of [y, y + height]) {
      const point = toPathPoint(mapToPath, x + (width * i) / steps, side)
      if (point) points.push(point)
    }
  const xs = points.map((point) => point[0])
  const ys = points.map((point) => point[1])
  const [left, top] = [minOf(xs), minOf(ys)]
  return { x: left, y: top, width: maxOf(xs) - left, height: maxOf(ys) - top }
}

function placeRunOnPath(
  run: GlyphRun,
  path: TextPath,
  textStart: number,
  pathLineY: number,
  maxDistance: number,
): GlyphRun | null {
  const count = run.ids.length
  const kept: number[] = []
  const positions: number[] = []
  const rotations: number[] = []
  let pen = run.x
  for (let i = 0; i < count; i++) {
    const middle = pen + run.advances[i] / 2
    const place = middle > maxDistance ? null : pointOnPath(path, textStart + middle)
    if (place) {
      const { x, y, dx, dy } = place
      const along = run.positions[i * 2] - middle
      const down = run.positions[i * 2 + 1] - pathLineY
      kept.push(i)
      positions.push(x + dx * along - dy * down, y + dy * along + dx * down)
      rotations.push(Math.atan2(dy, dx))
    }
    pen += run.advances[i]
  }
  if (!kept.length) return null
  // Text after the last glyph that fits on the path isn't part of the run
  const endIn = (starts: Uint32Array, end: number) => {
    const last = maxOf(kept.map((i) => starts[i]))
    return starts.reduce((first, start) => (start > last ? Math.min(first, start) : first), end)
  }
  return {
    instance: run.instance,
    size: run.size,
    style: run.style,
    from: run.from,
    to: endIn(run.clusters, run.to),
    x: run.x,
    line: run.line,
    level: run.level,
    added: run.added,
    says: run.signs ? run.says?.slice(0, endIn(run.signs, run.says.length)) : run.says,
    signs: run.signs && Uint32Array.from(kept, (i) => run.signs![i]),
    ids: Uint16Array.from(kept, (i) => run.ids[i]),
    advances: Float32Array.from(kept, (i) => run.advances[i]),
    clusters: Uint32Array.from(kept, (i) => run.clusters[i]),
    positions: Float32Array.from(positions),
    rotations: Float32Array.from(rotations),
  }
}

/**
 * Returns the position on a layer's outline nearest to a point, as a segment index plus a fraction, for
 * `textPathStart`. The point is in the layer's coordinates.
 */
export function nearestPathParameter(layer: Layer, point: { x: number; y: number }): number {
  const [contour] = contoursOf(hooks.outlinePathOf(layer))
  let value = 0
  let nearest = Infinity
  contour?.curves.forEach((curve, i) => {
    for (let t = 0; t < 1; t += 1 / 32) {
      const [x, y] = pointOnCurve(curve, t)
      const distance = Math.hypot(x - point.x, y - point.y)
      if (distance < nearest) {
        nearest = distance
        value = i + t
      }
    }
  })
  return value
}
