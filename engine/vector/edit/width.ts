/*
 * Lets a drag on a path set how wide its stroke is at one place, and finds where the handles for
 * those places lie. Places are shares of the path's length from 0 to 1, and widths are multiples
 * of the layer's stroke weight, so both must be scaled before use in layer space. A drag picks a
 * path, then each move rewrites the whole list of width points inside one open step, which release
 * commits and cancel drops. The chosen point is kept in `edit.widthPoint`, which removal reads
 * later.
 */
import { profileAt, readWidthPoints, type WidthPoint } from '../../../src/shared/look/widthProfile.ts'
import { strokeChains } from '../../geom/chains.ts'
import { contoursOf } from '../../geom/contour.ts'
import { pointAt, type Ruler, ruler } from '../../geom/measure.ts'
import type { PointerInput, Vector } from '../../kernel.ts'
import { outline } from '../../look/outline.ts'
import { type Drag, OpenStep } from './gesture.ts'
import type { VectorEdit } from './mode.ts'
import type { EditedPath } from './path.ts'

/** Only a path that runs from one point to another can have a width of its own at each place. */
export const takesWidth = (path: EditedPath): boolean => strokeChains(path.net).length === 1

const rulerOf = (path: EditedPath): Ruler | null => {
  const [contour] = contoursOf(outline(path.node).line)
  return contour?.curves.length ? ruler(contour) : null
}

/** The place along a path that is nearest to a point, as a share of its length, and on which side it lies. */
function nearest(r: Ruler, p: Vector): { share: number; distance: number; left: boolean } {
  let [share, distance] = [0, Infinity]
  const try_ = (s: number) => {
    const at = pointAt(r, s * r.length)
    const d = Math.hypot(at.x - p.x, at.y - p.y)
    if (d < distance) [share, distance] = [s, d]
  }
  // Samples 101 places first, then narrows in on the best one with steps that halve from 0.005. A
  // bend that comes close again between two samples can be missed.
  for (let i = 0; i <= 100; i++) try_(i / 100)
  for (let step = 0.005; step > 1e-4; step /= 2) {
    const s = share
    try_(Math.max(0, s - step))
    try_(Math.min(1, s + step))
  }
  const at = pointAt(r, share * r.length)
  // The sign of the cross product with the path's direction gives the side. It must agree with
  // `widthMarks`, where ascent lies on the left.
  return { share, distance, left: (p.x - at.x) * at.dy - (p.y - at.y) * at.dx > 0 }
}

/** Width points in layer space, with the width they give on either side. */
export function widthMarks(path: EditedPath): { x: number; y: number; left: Vector; right: Vector }[] {
  const r = rulerOf(path)
  const weight = path.node.get('strokeWeight') ?? 1
  if (!r) return []
  return readWidthPoints(path.node.get('variableWidthPoints')).map((w) => {
    const p = pointAt(r, w.position * r.length)
    return {
      x: p.x,
      y: p.y,
      left: { x: p.x + p.dy * w.ascent * weight, y: p.y - p.dx * w.ascent * weight },
      right: { x: p.x - p.dy * w.descent * weight, y: p.y + p.dx * w.descent * weight },
    }
  })
}

/** Pulls the stroke wider or thinner at one place. */
export class Widening implements Drag {
  private step: OpenStep | null = null

  private constructor(
    private readonly edit: VectorEdit,
    private readonly path: EditedPath,
    private readonly ruler: Ruler,
    private readonly points: WidthPoint[],
    private index: number,
  ) {}

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    // Tries the last path first. The copy is needed because `reverse` changes an array in place.
    for (const path of [...edit.paths].reverse()) {
      const r = takesWidth(path) ? rulerOf(path) : null
      if (!r) continue
      const near = nearest(r, path.toLayer(e.page))
      const weight = path.node.get('strokeWeight') ?? 1
      if (near.distance > Math.max(weight, 8 * path.unit)) continue
      const points = readWidthPoints(path.node.get('variableWidthPoints'))
      const index = points.findIndex((w) => Math.abs(w.position - near.share) * r.length < 8 * path.unit)
      edit.widthPoint = index < 0 ? null : { path, index }
      // A negative index holds the place of a point not yet added: share 0.25 becomes -250001, and
      // `move` turns it back into 0.25. The extra -1 keeps share 0 negative.
      return new Widening(edit, path, r, points, index >= 0 ? index : -1 - Math.round(near.share * 1e6))
    }
    edit.widthPoint = null
    return null
  }

  move(e: PointerInput): void {
    // The step opens on the first move, so a press without movement writes nothing.
    this.step ??= OpenStep.begin(this.edit.it, 'Stroke width')
    if (!this.step) return
    const { points, ruler: r, path } = this
    if (this.index < 0) {
      const position = (-1 - this.index) / 1e6
      points.push({ position, ...profileAt(points, position) })
      points.sort((a, b) => a.position - b.position)
      this.index = points.findIndex((w) => w.position === position)
    }
    const near = nearest(r, path.toLayer(e.page))
    const weight = path.node.get('strokeWeight') ?? 1
    // With weight 10, a pointer 15 away gives 1.5. A weight of 0 counts as 1 to avoid dividing by
    // zero.
    const width = near.distance / (weight || 1)
    const low = points[this.index - 1]?.position ?? 0
    const high = points[this.index + 1]?.position ?? 1
    const old = points[this.index]
    // Staying between its neighbours keeps the list sorted, so the index remains valid. With alt,
    // only the side under the pointer changes.
    points[this.index] = {
      position: Math.min(high, Math.max(low, near.share)),
      ascent: e.alt && !near.left ? old.ascent : width,
      descent: e.alt && near.left ? old.descent : width,
    }
    this.edit.widthPoint = { path, index: this.index }
    this.step.write.set(path.node, { variableWidthPoints: points.map((p) => ({ ...p })) })
    this.edit.changed()
  }

  release(): void {
    this.step?.commit()
    this.edit.changed()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reload()
  }
}

export function removeWidthPoint(edit: VectorEdit): boolean {
  const at = edit.widthPoint
  if (!at) return false
  const points = readWidthPoints(at.path.node.get('variableWidthPoints'))
  points.splice(at.index, 1)
  edit.it.write('Stroke width', (write) =>
    write.set(at.path.node, { variableWidthPoints: points.length ? points : undefined }),
  )
  edit.widthPoint = null
  edit.changed()
  return true
}
