import { SCATTER_STROKE_DEFAULTS, type ScatterStroke } from '../../src/shared/look/option-ranges.ts'
import { EMPTY_PATH, PathBuilder, type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { type Contour, contoursOf, curveLength, curvePart } from '../geom/contour.ts'
import { measureContour, pointAtLength } from '../geom/path-length.ts'
import type { Point } from '../geom/smooth-curve.ts'
import type { Layer } from '../layer.ts'
import { outlineOf } from './outline.ts'
import { randomForIndex } from './random.ts'

/** Returns the area that a layer's brush covers along a path. Null if the brush no longer exists. */
export function brushStrokeArea(layer: Layer, path: PathData, weight: number): PathData | null {
  const brush = layer.node.doc.node(layer.get('strokeBrush'))
  return brush && placeBrushAlong(brush, path, weight, (field) => layer.get(field))
}

/**
 * Places the artwork of a brush along a path. `strokeSetting` returns the brush settings of the stroke, which have
 * priority over those of the brush.
 */
export function placeBrushAlong(
  brush: DocNode,
  path: PathData,
  weight: number,
  strokeSetting: <F extends 'scatterStrokeSettings' | 'stretchStrokeSettings'>(field: F) => NodeChange[F],
): PathData | null {
  // in a layer pasted from another file, the brush's id may be that of another layer here
  if (brush.type !== 'BRUSH') return null
  const artwork = outlineOf(brush).fill
  const scatter = strokeSetting('scatterStrokeSettings')
  const type = brush.get('brushType')
  if (type === 'SCATTER' || (type !== 'STRETCH' && scatter)) {
    const settings = { ...SCATTER_STROKE_DEFAULTS, ...brush.get('scatterStrokeSettings'), ...scatter }
    return scatterArtworkAlong(artwork, path, weight, settings)
  }
  return stretchArtworkAlong(
    artwork,
    path,
    weight,
    strokeSetting('stretchStrokeSettings')?.orientation === 'REVERSE',
  )
}

/**
 * Bends artwork along each contour of a path. The artwork is stretched to the contour's length, and gets as high as the
 * stroke is wide.
 */
export function stretchArtworkAlong(
  artwork: PathData,
  path: PathData,
  weight: number,
  reverse = false,
): PathData {
  const box = pathBounds(artwork)
  if (!box || box.x1 <= box.x0 || box.y1 <= box.y0) return EMPTY_PATH
  const pen = new PathBuilder()
  const shapes = contoursOf(artwork)
  for (const contour of contoursOf(path)) {
    const r = measureContour(contour)
    if (r.length === 0) continue
    const bend = (x: number, y: number): Point => {
      const share = (x - box.x0) / (box.x1 - box.x0)
      const p = pointAtLength(r, Math.min(1, Math.max(0, reverse ? 1 - share : share)) * r.length)
      const across = ((y - box.y0) / (box.y1 - box.y0) - 0.5) * weight
      return [p.x - p.dy * across, p.y + p.dx * across]
    }
    for (const shape of shapes) bendContour(pen, shape, bend, r.length / (box.x1 - box.x0))
  }
  return pen.path()
}

/**
 * Adds a contour to `pen`, with its points moved by `bendPoint`. `lengthPerUnit` converts lengths on the contour to
 * lengths on the path along which it is bent.
 */
export function bendContour(
  pen: PathBuilder,
  shape: Contour,
  bendPoint: (x: number, y: number) => Point,
  lengthPerUnit: number,
): void {
  if (shape.curves.length === 0) return
  pen.moveTo(...bendPoint(shape.curves[0].x0, shape.curves[0].y0))
  for (const curve of shape.curves) {
    // Each curve is divided into pieces so short that the path hardly changes its direction along one of them.
    const pieces = Math.min(400, Math.max(1, Math.ceil((curveLength(curve) * lengthPerUnit) / 12)))
    for (let i = 0; i < pieces; i++) {
      const c = pieces === 1 ? curve : curvePart(curve, i / pieces, (i + 1) / pieces)
      if (c.straight) pen.lineTo(...bendPoint(c.x3, c.y3))
      else pen.cubicTo(...bendPoint(c.x1, c.y1), ...bendPoint(c.x2, c.y2), ...bendPoint(c.x3, c.y3))
    }
  }
  pen.close()
}

/**
 * Places copies of the artwork along a path at equal distances. They are as high as the stroke is wide. The settings
 * vary their position, rotation and size randomly.
 */
export function scatterArtworkAlong(
  artwork: PathData,
  path: PathData,
  weight: number,
  settings: ScatterStroke,
): PathData {
  const box = pathBounds(artwork)
  if (!box || box.y1 <= box.y0) return EMPTY_PATH
  const scale = weight / (box.y1 - box.y0)
  const width = Math.max(1e-3, (box.x1 - box.x0) * scale)
  const cx = (box.x0 + box.x1) / 2
  const cy = (box.y0 + box.y1) / 2
  const pen = new PathBuilder()
  let index = 0
  const random = () => randomForIndex(index++) * 2 - 1
  for (const contour of contoursOf(path)) {
    const r = measureContour(contour)
    const step = Math.max(settings.gap * width, r.length / 5000, 1e-3)
    for (let at = 0; at <= r.length && r.length > 0; at += step) {
      const p = pointAtLength(r, at)
      const aside = random() * settings.wiggle * width
      const turn = ((settings.rotation + random() * settings.angularJitter) * Math.PI) / 180
      const size = scale * (1 - ((random() + 1) / 2) * settings.sizeJitter)
      const angle = Math.atan2(p.dy, p.dx) + turn
      const c = Math.cos(angle) * size
      const s = Math.sin(angle) * size
      pen.addPath(artwork, {
        m00: c,
        m01: -s,
        m02: p.x + p.dy * aside - c * cx + s * cy,
        m10: s,
        m11: c,
        m12: p.y - p.dx * aside - s * cx - c * cy,
      })
    }
  }
  return pen.path()
}
