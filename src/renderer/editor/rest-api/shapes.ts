/*
 * Describes shapes as SVG path strings and rounded boxes, and reads filled paths out of SVG
 * markup. The path builders compute in the shape's own coordinates, with the origin at the top
 * left, and round each number to thousandths only when writing it. Paths taken from existing
 * markup keep their data unrounded.
 */
import type { NodeRecord } from '../../../../engine/index.ts'
import { type Box, boundsOfLayer, type Matrix } from '../../../shared/geometry/matrix.ts'
import { roundToThousandths } from './type-style.ts'

export interface OutlinePath {
  path: string
  windingRule: 'NONZERO' | 'EVENODD'
}

/** The length of a Bézier curve's handles that approximate a quarter circle, relative to the circle's radius. */
const ARC_HANDLE_LENGTH = 0.5522847498

export function roundedBoundingBox(transform: Matrix, width: number, height: number): Box {
  const box = boundsOfLayer(transform, { x: width, y: height })
  return {
    x: roundToThousandths(box.x),
    y: roundToThousandths(box.y),
    width: roundToThousandths(box.width),
    height: roundToThousandths(box.height),
  }
}

const formatPoints = (...numbers: number[]) => numbers.map(roundToThousandths).join(' ')

/** Returns a rectangle as an SVG path. `radii` are those of its corners, clockwise from the top left one. */
export function roundedRectPath(width: number, height: number, radii: readonly number[]): string {
  // A radius is limited to half the shorter side, so that two arcs can't overlap: in a 100 × 40
  // rectangle, 30 becomes 20. Negative radii become 0.
  const most = Math.min(width, height) / 2
  const [a = 0, b = 0, c = 0, d = 0] = radii.map((radius) => Math.min(Math.max(radius, 0), most))
  if (a + b + c + d === 0)
    return `M ${formatPoints(0, 0)} L ${formatPoints(width, 0)} L ${formatPoints(width, height)} L ${formatPoints(0, height)} L ${formatPoints(0, 0)} Z`
  // Gives a handle's distance from the corner, not from the arc's end. For a radius of 10 it is
  // about 4.477, so the handle is about 5.523 long.
  const near = (radius: number) => radius * (1 - ARC_HANDLE_LENGTH)
  const parts = [`M ${formatPoints(0, a)}`]
  // A corner with radius 0 needs no curve, because the lines before and after it already meet
  // there.
  if (a) parts.push(`C ${formatPoints(0, near(a), near(a), 0, a, 0)}`)
  parts.push(`L ${formatPoints(width - b, 0)}`)
  if (b) parts.push(`C ${formatPoints(width - near(b), 0, width, near(b), width, b)}`)
  parts.push(`L ${formatPoints(width, height - c)}`)
  if (c) parts.push(`C ${formatPoints(width, height - near(c), width - near(c), height, width - c, height)}`)
  parts.push(`L ${formatPoints(d, height)}`)
  if (d) parts.push(`C ${formatPoints(near(d), height, 0, height - near(d), 0, height - d)}`)
  return `${parts.join(' ')} L ${formatPoints(0, a)} Z`
}

export function ellipsePath(width: number, height: number): string {
  // The centre is also the pair of radii. The four curves start at the right and run through the
  // bottom, left and top.
  const [x, y] = [width / 2, height / 2]
  const [dx, dy] = [x * ARC_HANDLE_LENGTH, y * ARC_HANDLE_LENGTH]
  return [
    `M ${formatPoints(width, y)}`,
    `C ${formatPoints(width, y + dy, x + dx, height, x, height)}`,
    `C ${formatPoints(x - dx, height, 0, y + dy, 0, y)}`,
    `C ${formatPoints(0, y - dy, x - dx, 0, x, 0)}`,
    `C ${formatPoints(x + dx, 0, width, y - dy, width, y)} Z`,
  ].join(' ')
}

export function isFullEllipse({ arcData }: Pick<NodeRecord, 'arcData'>): boolean {
  if (!arcData) return true
  const { startingAngle = 0, endingAngle = 0, innerRadius = 0 } = arcData
  // An end angle of 0 counts as a full turn, and so does 2π within a small tolerance. The ellipse
  // must also start at 0 and have no hole.
  const whole = endingAngle === 0 || Math.abs(endingAngle - 2 * Math.PI) < 1e-6
  return startingAngle === 0 && whole && innerRadius === 0
}

/** Returns the filled paths of an SVG. */
export function parseFilledPaths(svg: string): OutlinePath[] {
  const drawing = new DOMParser().parseFromString(svg, 'image/svg+xml')
  return [...drawing.querySelectorAll('path[d]')].flatMap((path): OutlinePath[] => {
    // A path without this attribute is kept, since SVG fills paths by default. The default fill
    // rule is nonzero.
    if (path.getAttribute('fill') === 'none') return []
    const isEven = path.getAttribute('fill-rule') === 'evenodd'
    return [{ path: path.getAttribute('d') ?? '', windingRule: isEven ? 'EVENODD' : 'NONZERO' }]
  })
}
