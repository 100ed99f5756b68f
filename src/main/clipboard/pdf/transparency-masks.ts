import type { ColorTriple } from '../../../shared/design/color.ts'
import { type Point, transformPoint } from '../../../shared/geometry/matrix.ts'
import type { Subpath } from '../../../shared/look/paths-to-network.ts'
import { boundsOfPaths } from '../../../shared/svg/geometry.ts'
import type { Gradient, Stop } from './shading.ts'
import type { SurroundingGroup } from './svg-markup.ts'

/**
 * A transparency mask that covers a rectangle with one grey or one gradient of greys. Programs write a gradient that
 * fades out as an opaque gradient under such a mask, so it can be converted back to a gradient with transparency. Masks
 * of other shapes can't be converted.
 */
export interface TransparencyMask {
  within: Box
  /** How much of the colour shows through the mask: a number from 0 to 1, or a gradient of greys */
  greys: Gradient | number
}

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/** Tolerance for rounding errors in PDF files, in the drawing's units */
const TOLERANCE = 0.05

/** Returns the rectangle that a path draws, or null if it draws another shape or a rotated rectangle. */
export function asAxisAlignedRectangle(paths: readonly Subpath[], tolerance = TOLERANCE): Box | null {
  const [first, ...others] = paths
  if (!first || others.length > 0 || first.segs.some(({ c1 }) => c1)) return null
  if (first.segs.length !== 3 && first.segs.length !== 4) return null
  const corners = [first.start, ...first.segs.map(({ p }) => p)]
  const upright = corners.every(({ x, y }, i) => {
    const next = corners[(i + 1) % corners.length]
    return Math.abs(x - next.x) <= tolerance || Math.abs(y - next.y) <= tolerance
  })
  return upright ? boundingBoxOf(paths) : null
}

function boundingBoxOf(paths: readonly Subpath[]): Box | null {
  const box = boundsOfPaths(paths)
  return box && { left: box.x, top: box.y, right: box.x + box.width, bottom: box.y + box.height }
}

/**
 * Returns the part of a rectangular path that isn't clipped away. Returns null if the path or a clip isn't an unrotated
 * rectangle.
 */
export function visibleRectangle(path: readonly Subpath[], clips: readonly SurroundingGroup[]): Box | null {
  const clipped = clips.flatMap((clip) => ('paths' in clip ? [clip.paths] : []))
  const boxes = [path, ...clipped].map((paths) => asAxisAlignedRectangle(paths))
  if (!boxes.every((box) => box !== null)) return null
  return {
    left: Math.max(...boxes.map(({ left }) => left)),
    top: Math.max(...boxes.map(({ top }) => top)),
    right: Math.min(...boxes.map(({ right }) => right)),
    bottom: Math.min(...boxes.map(({ bottom }) => bottom)),
  }
}

/** Whether the box contains a path. Parts of the path outside the page don't matter. */
export function coversPath(box: Box, path: readonly Subpath[], pageSize: { w: number; h: number }): boolean {
  const drawn = boundingBoxOf(path)
  return (
    !drawn ||
    (box.left <= Math.max(0, drawn.left) + TOLERANCE &&
      box.top <= Math.max(0, drawn.top) + TOLERANCE &&
      box.right >= Math.min(pageSize.w, drawn.right) - TOLERANCE &&
      box.bottom >= Math.min(pageSize.h, drawn.bottom) - TOLERANCE)
  )
}

const luminosityOf = ([r, g, b]: ColorTriple) => Math.round((0.3 * r + 0.59 * g + 0.11 * b) * 1e6) / 1e6

/**
 * Returns how much of a colour shows through a mask that is painted with `paint`. Masks of the kind "Alpha" use only
 * the opacity, "Luminosity" masks also the brightness.
 */
export function maskGreysFromPaint(
  paint: { rgb: ColorTriple } | Gradient,
  opacity: number,
  kind: 'Alpha' | 'Luminosity',
): TransparencyMask['greys'] {
  const share = (rgb: ColorTriple, alpha = 1) => opacity * alpha * (kind === 'Alpha' ? 1 : luminosityOf(rgb))
  if ('rgb' in paint) return share(paint.rgb)
  const grey = (value: number): ColorTriple => [value, value, value]
  return {
    ...paint,
    stops: paint.stops.map(({ offset, rgb, alpha }) => ({ offset, rgb: grey(share(rgb, alpha)) })),
  }
}

/**
 * Applies a mask's gradient of greys to a colour or gradient. The result is a gradient with transparent stops, or null
 * if the two gradients run along different lines.
 */
export function applyGradientMask(paint: { rgb: ColorTriple } | Gradient, mask: Gradient): Gradient | null {
  if ('rgb' in paint)
    return {
      ...mask,
      stops: mask.stops.map(({ offset, rgb }) => ({ offset, rgb: paint.rgb, alpha: luminosityOf(rgb) })),
    }
  if (!haveSameGradientLine(paint, mask)) return null
  const offsets = [...new Set([...paint.stops, ...mask.stops].map(({ offset }) => offset))].sort(
    (a, b) => a - b,
  )
  const stops = offsets.flatMap((offset) => {
    const sides = [false, true].map((after): Stop => {
      const alpha = luminosityOf(colorAt(mask.stops, offset, after))
      return { offset, rgb: colorAt(paint.stops, offset, after), alpha }
    })
    const jumps =
      sides[0].alpha !== sides[1].alpha || sides[0].rgb.some((part, i) => part !== sides[1].rgb[i])
    return jumps ? sides : [sides[0]]
  })
  return { ...paint, stops }
}

/**
 * Returns a gradient's colour at an offset. Where the colour changes abruptly, `isAfterEdge` selects the colour after
 * the edge instead of the one before it.
 */
function colorAt(stops: readonly Stop[], offset: number, isAfterEdge: boolean): ColorTriple {
  const next = stops.findIndex((stop) => (isAfterEdge ? stop.offset > offset : stop.offset >= offset))
  if (next <= 0) return stops[next === 0 ? 0 : stops.length - 1].rgb
  const [a, b] = [stops[next - 1], stops[next]]
  const share = (offset - a.offset) / (b.offset - a.offset || 1)
  return a.rgb.map((part, i) => part + (b.rgb[i] - part) * share) as ColorTriple
}

function haveSameGradientLine(a: Gradient, b: Gradient): boolean {
  if (a.radial !== b.radial) return false
  const [ours, theirs] = [pointsOf(a), pointsOf(b)]
  const reach = Math.hypot(ours[1].x - ours[0].x, ours[1].y - ours[0].y)
  return ours.every(({ x, y }, i) => Math.hypot(x - theirs[i].x, y - theirs[i].y) <= TOLERANCE + reach / 1000)
}

function pointsOf({ radial, coords, m }: Gradient): Point[] {
  const [x, y, x2, y2 = 0] = coords
  return radial
    ? [transformPoint(m, x, y), transformPoint(m, x + x2, y), transformPoint(m, x, y + x2)]
    : [transformPoint(m, x, y), transformPoint(m, x2, y2)]
}
