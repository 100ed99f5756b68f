import type { Rgba } from '../design/color.ts'
import {
  type Box,
  IDENTITY_MATRIX,
  invert,
  type Matrix,
  multiply,
  type Point,
  transformPoint,
  unitSquareToBox,
} from '../geometry/matrix.ts'
import type { ColorStop, Paint } from '../schema/index.ts'
import { LIMITS, TooLargeError } from './budget.ts'
import type { SvgDocument } from './document.ts'
import { isCurrentColor } from './style.ts'
import {
  diagonalReference,
  parseColor,
  parseFraction,
  parseLength,
  parseTransform,
  parseUrlReference,
} from './values.ts'
import type { XmlElement } from './xml.ts'

export type SvgPaint =
  | { kind: 'solid'; color: Rgba; opacity: number }
  /**
   * A gradient. `A` maps the unit square in which it is defined to the coordinates of the drawing's outermost element.
   */
  | { kind: 'linear' | 'radial'; stops: ColorStop[]; opacity: number; A: Matrix }
  | { kind: 'vuzir'; paint: Paint }

/** The shape to which a fill or stroke is applied. */
export interface PaintedShape {
  /** The colour that `currentColor` means. */
  color: string
  /** The transform from the shape's own coordinates to those of the outermost element. */
  matrix: Matrix
  /** The shape's bounding box, in the shape's coordinate system. */
  box: Box
}

/** Converts the value of a `fill` or `stroke` property. Returns null if nothing is painted. */
export function parsePaint(
  document: SvgDocument,
  value: string,
  opacity: number,
  shape: PaintedShape,
): SvgPaint | null {
  const reference = parseUrlReference(value)
  const referred = reference && parseGradient(document, reference.id, opacity, shape)
  if (referred) return referred
  const text = (reference ? reference.rest : value).trim()
  const color = parseColor(isCurrentColor(text) ? shape.color : text, document.wide)
  return color && color.a > 0 ? solidPaint(color, opacity) : null
}

export const BLACK: Rgba = { r: 0, g: 0, b: 0, a: 1 }

export const solidPaint = (color: Rgba, opacity: number): SvgPaint => ({
  kind: 'solid',
  color: { ...color, a: 1 },
  opacity: opacity * color.a,
})

const MAX_GRADIENT_REFERENCES = 8

function parseGradient(
  document: SvgDocument,
  id: string | null,
  opacity: number,
  shape: PaintedShape,
): SvgPaint | null {
  const element = document.byId(id)
  if (element?.name !== 'linearGradient' && element?.name !== 'radialGradient') return null
  const chain: XmlElement[] = []
  for (
    let next: XmlElement | undefined = element;
    next && chain.length <= MAX_GRADIENT_REFERENCES;
    next = document.referencedElement(next)
  ) {
    document.spendAttributeBudget(next)
    document.budget.spend('work', next.children.length)
    chain.push(next)
  }
  const gradAttr = (name: string) => chain.find(({ attrs }) => attrs.has(name))?.attrs.get(name)
  const stops = parseColorStops(document, chain)
  const last = stops.at(-1)
  if (!last) return null
  if (stops.length === 1) return solidPaint(last.color, opacity)

  const inUserSpace = gradAttr('gradientUnits') === 'userSpaceOnUse'
  if (!inUserSpace && !(shape.box.width > 0 && shape.box.height > 0)) return null
  const whole = inUserSpace ? document.viewport : { width: 1, height: 1 }
  const length = (name: string, part: number, of: number) => parseLength(gradAttr(name), part * of, of)
  const toRoot = multiply(
    multiply(shape.matrix, inUserSpace ? IDENTITY_MATRIX : unitSquareToBox(shape.box)),
    parseTransform(gradAttr('gradientTransform')),
  )
  const repeats = /^(?:reflect|repeat)$/.test(gradAttr('spreadMethod') ?? '')
  if (element.name === 'radialGradient') {
    const [x, y] = [length('cx', 0.5, whole.width), length('cy', 0.5, whole.height)]
    const r = length('r', 0.5, diagonalReference(whole))
    const A = multiply(toRoot, unitSquareToBox({ x: x - r, y: y - r, width: r * 2, height: r * 2 }))
    if (!(r > 0)) return null
    const focus = [
      parseLength(gradAttr('fx'), x, whole.width) - x,
      parseLength(gradAttr('fy'), y, whole.height) - y,
    ]
    const isBeyond = ({ x, y }: Point) => Math.hypot(x - 0.5, y - 0.5) > 0.5 + TOLERANCE
    if (Math.hypot(...focus) > r * TOLERANCE || (repeats && cornersInGradient(A, shape).some(isBeyond)))
      document.hasSimplifiedPaint = true
    return { kind: 'radial', stops, opacity, A }
  }
  const from = { x: length('x1', 0, whole.width), y: length('y1', 0, whole.height) }
  const to = { x: length('x2', 1, whole.width), y: length('y2', 0, whole.height) }
  const [p, q] = [transformPoint(toRoot, from.x, from.y), transformPoint(toRoot, to.x, to.y)]
  if (Math.hypot(q.x - p.x, q.y - p.y) < 1e-9) return solidPaint(last.color, opacity)
  // In SVG, the lines of equal colour are perpendicular to the gradient, but only before it is transformed. So its unit
  // square is built first and then transformed.
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const own = { m00: dx, m01: -dy, m02: from.x + dy / 2, m10: dy, m11: dx, m12: from.y - dx / 2 }
  const A = multiply(toRoot, own)
  const isBeyond = ({ x }: Point) => x < -TOLERANCE || x > 1 + TOLERANCE
  if (repeats && cornersInGradient(A, shape).some(isBeyond)) document.hasSimplifiedPaint = true
  return { kind: 'linear', stops, opacity, A }
}

/** Colours may be shifted by this fraction of the gradient's length without a visible difference. */
const TOLERANCE = 0.01

/** Returns the corners of a shape's bounding box in the coordinates of its gradient's unit square. */
function cornersInGradient(A: Matrix, { matrix, box }: PaintedShape): Point[] {
  const inGradient = multiply(invert(A), multiply(matrix, unitSquareToBox(box)))
  return [0, 1].flatMap((x) => [0, 1].map((y) => transformPoint(inGradient, x, y)))
}

/** Returns the colour stops. A gradient without any uses those of the gradient to which it refers. */
function parseColorStops(document: SvgDocument, gradientChain: readonly XmlElement[]): ColorStop[] {
  const lists = gradientChain.map(({ children }) => children.filter(({ name }) => name === 'stop'))
  const stops = lists.find((list) => list.length > 0) ?? []
  if (stops.length > LIMITS.stops) throw new TooLargeError('stops')
  let position = 0
  return stops.map((stop) => {
    const declared = document.declaredPropertiesOf(stop)
    const color = parseColor(declared.get('stop-color') ?? '', document.wide) ?? BLACK
    position = Math.max(position, parseFraction(stop.attrs.get('offset'), 0))
    return { color: { ...color, a: color.a * parseFraction(declared.get('stop-opacity')) }, position }
  })
}

/**
 * Converts a fill or stroke to the paint of a layer. `box` is the area of the layer's gradients, in the coordinates of
 * the outermost element.
 */
export function toLayerPaint(svgPaint: SvgPaint, box: Box): Paint {
  if (svgPaint.kind === 'vuzir') return svgPaint.paint
  const common = { opacity: svgPaint.opacity, visible: true, blendMode: 'NORMAL' } as const
  if (svgPaint.kind === 'solid') return { type: 'SOLID', color: svgPaint.color, ...common }
  const transform = multiply(invert(svgPaint.A), unitSquareToBox(box))
  return {
    type: svgPaint.kind === 'linear' ? 'GRADIENT_LINEAR' : 'GRADIENT_RADIAL',
    stops: svgPaint.stops,
    transform: Object.values(transform).every(isSinglePrecisionNumber) ? transform : IDENTITY_MATRIX,
    ...common,
  }
}

/**
 * Whether a document can store the number. Documents use single precision (32 bits), so very large numbers become
 * infinite.
 */
export const isSinglePrecisionNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(Math.fround(value))
