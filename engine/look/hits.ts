/*
 * Decides whether a point touches what a layer paints, going from cheap tests to costly ones.
 * `hitsLayer` settles box-like layers by their size, drops points too far outside the box, then
 * tries the fill and finally the stroke's band along the outline. `nearPath` measures the
 * distances for this, in the layer's own units.
 */
import { isDesign } from '../../src/shared/document/kinds.ts'
import type { PathData } from '../../src/shared/look/path.ts'
import { paintsItself, shownKind } from '../doc/layers.ts'
import { contoursOf, curveAt } from '../geom/contour.ts'
import { insidePath } from '../geom/ops.ts'
import type { Layer } from '../layer.ts'
import { outline } from './outline.ts'
import { hasStroke, sideWeights, strokeSplit } from './stroke.ts'

/** Whether a point in a layer's own space lies on its ink, `reach` units around counted in. */
export function hitsLayer(layer: Layer, x: number, y: number, reach: number): boolean {
  const { x: w, y: h } = layer.laid.size
  const type = layer.get('type')
  const inBox = x >= -reach && y >= -reach && x <= w + reach && y <= h + reach
  const boxLike = !paintsItself(layer) || isDesign(shownKind(layer))
  if (boxLike || type === 'TEXT' || type === 'SLICE') return inBox
  const shape = outline(layer)
  if (type === 'TEXT_PATH') return nearPath(shape.line, x, y, Math.max(reach, layer.get('fontSize')))
  const stroked = hasStroke(layer)
  const { inner, outer } = strokeSplit(layer)
  const sides = sideWeights(layer)
  const weight = stroked ? (sides ? Math.max(...sides) : (layer.get('strokeWeight') ?? 1)) : 0
  const band = Math.max(weight * Math.max(inner, outer), reach)
  if (x < -band || y < -band || x > w + band || y > h + band) return false
  const filled = layer.get('fillPaints').some((p) => p.visible !== false)
  if ((filled || shape.regions) && shape.filled) {
    // With only zeros here, the box test alone settles the fill. A stroked layer goes on after a
    // miss, as its stroke may reach past the box.
    if (shape.box?.every((r) => r === 0)) {
      if (inBox || !stroked) return inBox
    } else if (insidePath(shape.fill, x, y)) return true
  }
  if (!stroked && filled) return nearPath(shape.line, x, y, reach)
  // The band runs along the line; an inner stroke has no business outside it, and the other way round.
  const most = Math.max(reach, weight * (inner === outer ? inner : 1))
  if (!nearPath(shape.line, x, y, most)) return false
  if (inner === outer || nearPath(shape.line, x, y, reach)) return true
  // Further away than `reach`, a one-sided stroke counts only on its own side: inside the shape if
  // `inner` is 1, otherwise outside.
  return insidePath(shape.filled ? shape.fill : shape.line, x, y) === (inner === 1)
}

/** Whether a path runs within a distance of a point. */
export function nearPath(path: PathData, x: number, y: number, distance: number): boolean {
  const most = distance * distance
  for (const contour of contoursOf(path)) {
    for (const c of contour.curves) {
      const steps = c.straight ? 1 : 16
      let [px, py] = [c.x0, c.y0]
      for (let i = 1; i <= steps; i++) {
        const [qx, qy] = i === steps ? [c.x3, c.y3] : curveAt(c, i / steps)
        const dx = qx - px
        const dy = qy - py
        // Clamping keeps the nearest point on the segment. From (0, 0) to (10, 0), the point (13,
        // 4) gives 1.3, cut to 1, and a squared distance of 25. A segment without length divides
        // by 1, not 0.
        const t = Math.min(1, Math.max(0, ((x - px) * dx + (y - py) * dy) / (dx * dx + dy * dy || 1)))
        if ((px + dx * t - x) ** 2 + (py + dy * t - y) ** 2 <= most) return true
        px = qx
        py = qy
      }
    }
  }
  return false
}
