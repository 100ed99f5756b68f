import type { Triple } from '../../../shared/design/color.ts'
import { apply, type Point } from '../../../shared/geometry/matrix.ts'
import type { Subpath } from '../../../shared/look/network-blob.ts'
import { bounds } from '../../../shared/svg/geometry.ts'
import type { Around } from './markup.ts'
import type { Gradient, Stop } from './shading.ts'

/**
 * Programs write a colour that fades as an opaque one under a mask of greys. Where that mask is one run of greys over
 * a box, the colour gets its transparency back; no other mask can be told by a gradient.
 */
export interface Fade {
  within: Box
  /** How much shows: everywhere the same, or along a gradient of greys */
  greys: Gradient | number
}

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/** Rounding in files, in the drawing's units */
const NEAR = 0.05

/** The box that a path draws, if it is one that stands upright. */
export function uprightBox(paths: readonly Subpath[], near = NEAR): Box | null {
  const [first, ...others] = paths
  if (!first || others.length > 0 || first.segs.some(({ c1 }) => c1)) return null
  if (first.segs.length !== 3 && first.segs.length !== 4) return null
  const corners = [first.start, ...first.segs.map(({ p }) => p)]
  const upright = corners.every(({ x, y }, i) => {
    const next = corners[(i + 1) % corners.length]
    return Math.abs(x - next.x) <= near || Math.abs(y - next.y) <= near
  })
  return upright ? boxOf(paths) : null
}

function boxOf(paths: readonly Subpath[]): Box | null {
  const box = bounds(paths)
  return box && { left: box.x, top: box.y, right: box.x + box.width, bottom: box.y + box.height }
}

/** Where a path under some clips shows, if all of them are upright boxes. */
export function shownBox(path: readonly Subpath[], clips: readonly Around[]): Box | null {
  const clipped = clips.flatMap((clip) => ('paths' in clip ? [clip.paths] : []))
  const boxes = [path, ...clipped].map((paths) => uprightBox(paths))
  if (!boxes.every((box) => box !== null)) return null
  return {
    left: Math.max(...boxes.map(({ left }) => left)),
    top: Math.max(...boxes.map(({ top }) => top)),
    right: Math.min(...boxes.map(({ right }) => right)),
    bottom: Math.min(...boxes.map(({ bottom }) => bottom)),
  }
}

/** Whether a box holds all of a path that shows on the page. */
export function holds(box: Box, path: readonly Subpath[], page: { w: number; h: number }): boolean {
  const drawn = boxOf(path)
  return (
    !drawn ||
    (box.left <= Math.max(0, drawn.left) + NEAR &&
      box.top <= Math.max(0, drawn.top) + NEAR &&
      box.right >= Math.min(page.w, drawn.right) - NEAR &&
      box.bottom >= Math.min(page.h, drawn.bottom) - NEAR)
  )
}

const light = ([r, g, b]: Triple) => Math.round((0.3 * r + 0.59 * g + 0.11 * b) * 1e6) / 1e6

/** How much a mask lets through that is painted like this. */
export function greysOf(
  paint: { rgb: Triple } | Gradient,
  opacity: number,
  kind: 'Alpha' | 'Luminosity',
): Fade['greys'] {
  const share = (rgb: Triple, alpha = 1) => opacity * alpha * (kind === 'Alpha' ? 1 : light(rgb))
  if ('rgb' in paint) return share(paint.rgb)
  const grey = (value: number): Triple => [value, value, value]
  return {
    ...paint,
    stops: paint.stops.map(({ offset, rgb, alpha }) => ({ offset, rgb: grey(share(rgb, alpha)) })),
  }
}

/** A colour or gradient under a mask of greys; null where the two run along different lines. */
export function faded(paint: { rgb: Triple } | Gradient, greys: Gradient): Gradient | null {
  if ('rgb' in paint)
    return {
      ...greys,
      stops: greys.stops.map(({ offset, rgb }) => ({ offset, rgb: paint.rgb, alpha: light(rgb) })),
    }
  if (!sameLine(paint, greys)) return null
  const offsets = [...new Set([...paint.stops, ...greys.stops].map(({ offset }) => offset))].sort(
    (a, b) => a - b,
  )
  const stops = offsets.flatMap((offset) => {
    const sides = [false, true].map((after): Stop => {
      const alpha = light(colorAt(greys.stops, offset, after))
      return { offset, rgb: colorAt(paint.stops, offset, after), alpha }
    })
    const jumps =
      sides[0].alpha !== sides[1].alpha || sides[0].rgb.some((part, i) => part !== sides[1].rgb[i])
    return jumps ? sides : [sides[0]]
  })
  return { ...paint, stops }
}

/** Right before or after the place, since colours may jump there. */
function colorAt(stops: readonly Stop[], offset: number, after: boolean): Triple {
  const next = stops.findIndex((stop) => (after ? stop.offset > offset : stop.offset >= offset))
  if (next <= 0) return stops[next === 0 ? 0 : stops.length - 1].rgb
  const [a, b] = [stops[next - 1], stops[next]]
  const share = (offset - a.offset) / (b.offset - a.offset || 1)
  return a.rgb.map((part, i) => part + (b.rgb[i] - part) * share) as Triple
}

function sameLine(a: Gradient, b: Gradient): boolean {
  if (a.radial !== b.radial) return false
  const [ours, theirs] = [pointsOf(a), pointsOf(b)]
  const reach = Math.hypot(ours[1].x - ours[0].x, ours[1].y - ours[0].y)
  return ours.every(({ x, y }, i) => Math.hypot(x - theirs[i].x, y - theirs[i].y) <= NEAR + reach / 1000)
}

function pointsOf({ radial, coords, m }: Gradient): Point[] {
  const [x, y, x2, y2 = 0] = coords
  return radial
    ? [apply(m, x, y), apply(m, x + x2, y), apply(m, x, y + x2)]
    : [apply(m, x, y), apply(m, x2, y2)]
}
