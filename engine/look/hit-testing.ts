import { isDesign } from '../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { PathData } from '../../src/shared/look/path-data.ts'
import { hasOwnPaints, visibleKindOf } from '../doc/layer-tree.ts'
import { contoursOf, pointOnCurve } from '../geom/contour.ts'
import {
  createInsideTest,
  isInsidePath,
  lineAreaWithoutHoles,
  outlineOfStroke,
} from '../geom/path-operations.ts'
import type { Layer } from '../layer.ts'
import { kit } from './kit.ts'
import { outlineOf } from './outline.ts'
import { strokeReach } from './painted-bounds.ts'
import { childrenBoxOf, computeCopyTransforms } from './repeat-transforms.ts'
import { hasStroke, type StrokePiece, strokePartsOf } from './stroke.ts'

/**
 * Whether a point, in the layer's coordinates, hits something that the layer paints. Lines and unfilled outlines are
 * hard to hit, so points up to `reach` units away count too. Filled shapes get no such tolerance, because they would
 * catch clicks meant for the layers next to them.
 */
export function isLayerHit(layer: Layer, x: number, y: number, reach: number): boolean {
  const { x: w, y: h } = layer.laid.size
  const type = layer.get('type')
  // very thin shapes are as hard to hit as lines, so they get the same tolerance
  const beside = (side: number) => Math.max(0, reach - side / 2)
  const [besideX, besideY] = [beside(w), beside(h)]
  const inBox = x >= -besideX && y >= -besideY && x <= w + besideX && y <= h + besideY
  if (type === 'TRANSFORM') return inBox || isInRepeatedCopy(layer, x, y)
  const boxLike = !hasOwnPaints(layer) || isDesign(visibleKindOf(layer))
  if (boxLike || type === 'TEXT' || type === 'SLICE') return inBox
  const shape = outlineOf(layer)
  if (type === 'TEXT_PATH') return isNearPath(shape.line, x, y, Math.max(reach, layer.get('fontSize')))
  const stroked = hasStroke(layer)
  const band = Math.max(strokeReach(layer), reach)
  // only boolean operations that contain repeated layers can have parts outside their box
  const isAside = x < -band || y < -band || x > w + band || y > h + band
  if (isAside && type !== 'BOOLEAN_OPERATION') return false
  const filled = layer.get('fillPaints').some((p) => p.visible !== false)
  const hasInside = (filled || shape.regions) && shape.filled
  if (hasInside) {
    if (shape.box?.every((r) => r === 0)) {
      if (inBox || !stroked) return inBox
    } else if (isInsidePath(shape.fill, x, y)) return true
    reach = Math.max(besideX, besideY)
  }
  if (isNearPath(shape.line, x, y, reach)) return true
  return (
    stroked && (strokePartsOf(layer).some((piece) => isOnStroke(piece, x, y)) || isInDashGap(layer, x, y))
  )
}

function isInRepeatedCopy(layer: Layer, x: number, y: number): boolean {
  const box = childrenBoxOf(layer)
  return computeCopyTransforms(box, layer.get('transformModifiers')).some((place) => {
    const p = transformPoint(invert(place), x, y)
    return p.x >= box.x && p.y >= box.y && p.x <= box.x + box.width && p.y <= box.y + box.height
  })
}

/**
 * Cached hit tests for the areas of strokes. A stroke can have thousands of bends, and is tested on each pointer move.
 */
const areaTests = new WeakMap<StrokePiece, ReturnType<typeof createInsideTest>>()

/** Whether a stroke covers a point. The gaps of a dashed line count as covered. */
function isOnStroke(piece: StrokePiece, x: number, y: number): boolean {
  const { clippedLine, line, path } = piece
  const style = clippedLine?.style ?? line
  if (!style) return isInsidePath(path, x, y)
  const way = clippedLine?.line ?? path
  // At corners and line ends, a stroke can extend further than half its width, or less far. Only the exact area shows
  // how far, and it takes long to compute. So points that are out of reach in any case are excluded first.
  const round = style.join === 'ROUND' && style.cap === 'ROUND'
  const furthest = round
    ? 1
    : Math.max(Math.SQRT2, (style.join ?? 'MITER') === 'MITER' ? (style.miterLimit ?? 4) : 1)
  if (!isNearPath(way, x, y, (style.width / 2) * furthest)) return false
  if (!round) {
    let isInArea = areaTests.get(piece)
    if (!isInArea) {
      const whole = { ...style, dash: undefined }
      isInArea = createInsideTest(
        lineAreaWithoutHoles(kit(), way, whole) ?? outlineOfStroke(kit(), way, whole, 4),
      )
      areaTests.set(piece, isInArea)
    }
    if (!isInArea(x, y)) return false
  }
  return !clippedLine || isInsidePath(clippedLine.shape, x, y) === clippedLine.inside
}

/**
 * Whether a point is on a dashed line, including its gaps. The dashes of lines with special ends, such as arrows, are
 * stored as separate areas, so testing these areas would miss the gaps.
 */
function isInDashGap(layer: Layer, x: number, y: number): boolean {
  if (!layer.get('dashPattern')?.length || outlineOf(layer).closed) return false
  return isNearPath(outlineOf(layer).line, x, y, layer.get('strokeWeight') / 2)
}

/** Whether a path comes within this distance of a point. */
function isNearPath(path: PathData, x: number, y: number, distance: number): boolean {
  const most = distance * distance
  for (const contour of contoursOf(path)) {
    for (const c of contour.curves) {
      if (
        !isNearRange(c.x0, c.x1, c.x2, c.x3, x, distance) ||
        !isNearRange(c.y0, c.y1, c.y2, c.y3, y, distance)
      )
        continue
      const steps = c.straight ? 1 : 16
      let [px, py] = [c.x0, c.y0]
      for (let i = 1; i <= steps; i++) {
        const [qx, qy] = i === steps ? [c.x3, c.y3] : pointOnCurve(c, i / steps)
        const dx = qx - px
        const dy = qy - py
        const t = Math.min(1, Math.max(0, ((x - px) * dx + (y - py) * dy) / (dx * dx + dy * dy || 1)))
        if ((px + dx * t - x) ** 2 + (py + dy * t - y) ** 2 <= most) return true
        px = qx
        py = qy
      }
    }
  }
  return false
}

/** Whether a value is at most `distance` outside the range of four others. */
const isNearRange = (a: number, b: number, c: number, d: number, value: number, distance: number) =>
  value >= Math.min(a, b, c, d) - distance && value <= Math.max(a, b, c, d) + distance
