import { mapOldToNewEntryIndices } from '../../../src/shared/document/index.ts'
import {
  parseWidthPoints,
  strokeWidthsAt,
  type WidthPoint,
} from '../../../src/shared/look/stroke-width-profile.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import { contoursOf } from '../../geom/contour.ts'
import { unbranchedLines } from '../../geom/network-lines.ts'
import { type MeasuredContour, measureContour, pointAtLength } from '../../geom/path-length.ts'
import type { Vector } from '../../layer.ts'
import { outlineOf } from '../../look/outline.ts'
import type { EditedPath } from './edited-path.ts'
import { type Drag, GestureUndoStep } from './gesture.ts'
import { DRAG_THRESHOLD } from './point-drags.ts'
import type { VectorEdit } from './vector-edit.ts'

/** Whether the stroke width can vary along a path. Only a single line without branches supports this. */
export const supportsVariableWidth = (path: EditedPath): boolean => unbranchedLines(path.net).length === 1

/** The selected width point of a stroke, at `index` in the list `points`. */
export interface SelectedWidthPoint {
  path: EditedPath
  index: number
  points: readonly WidthPoint[]
}

const widthPointsOf = ({ node }: EditedPath) => parseWidthPoints(node.get('variableWidthPoints'))

/** Finds the selected width point again after other clients have changed the path. Returns null if it was removed. */
export function remapSelectedWidthPoint(selected: SelectedWidthPoint | null): SelectedWidthPoint | null {
  if (!selected) return null
  const points = widthPointsOf(selected.path)
  const index = mapOldToNewEntryIndices(selected.points, points)[selected.index] ?? null
  return index === null ? null : { ...selected, index, points }
}

const rulerOf = (path: EditedPath): MeasuredContour | null => {
  const [contour] = contoursOf(outlineOf(path.node).line)
  return contour?.curves.length ? measureContour(contour) : null
}

/**
 * Returns the position on a path that is nearest to a point, as a share of the path's length, and the distance to it.
 */
function nearestPositionOnPath(contour: MeasuredContour, point: Vector): { share: number; distance: number } {
  let [share, distance] = [0, Infinity]
  const try_ = (s: number) => {
    const at = pointAtLength(contour, s * contour.length)
    const d = Math.hypot(at.x - point.x, at.y - point.y)
    if (d < distance) [share, distance] = [s, d]
  }
  for (let i = 0; i <= 100; i++) try_(i / 100)
  for (let step = 0.005; step > 1e-4; step /= 2) {
    const s = share
    try_(Math.max(0, s - step))
    try_(Math.min(1, s + step))
  }
  return { share, distance }
}

/** Returns the width points in layer coordinates, each with the two edges of the stroke at its position. */
export function widthPointHandles(path: EditedPath): { x: number; y: number; left: Vector; right: Vector }[] {
  const r = rulerOf(path)
  const weight = path.node.get('strokeWeight')
  if (!r) return []
  return widthPointsOf(path).map((w) => {
    const p = pointAtLength(r, w.position * r.length)
    return {
      x: p.x,
      y: p.y,
      left: { x: p.x + p.dy * w.ascent * weight, y: p.y - p.dx * w.ascent * weight },
      right: { x: p.x - p.dy * w.descent * weight, y: p.y + p.dx * w.descent * weight },
    }
  })
}

/**
 * A drag with the variable-width tool. Dragging the edge of a stroke makes it wider or thinner at one position.
 * Dragging an existing width point along the path moves it instead.
 */
export class WidthDrag implements Drag {
  private step: GestureUndoStep | null = null
  /** Whether this drag moves the width point along the path, without changing the width */
  private slides = false

  private constructor(
    private readonly edit: VectorEdit,
    private readonly path: EditedPath,
    private readonly ruler: MeasuredContour,
    private readonly points: WidthPoint[],
    private index: number,
    private readonly press: PointerInput,
    /** Position of the press on the path, as a share of the path's length */
    private readonly share: number,
  ) {}

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    for (const path of [...edit.paths].reverse()) {
      const r = supportsVariableWidth(path) ? rulerOf(path) : null
      if (!r) continue
      const near = nearestPositionOnPath(r, path.toLayer(e.page))
      const weight = path.node.get('strokeWeight')
      const points = widthPointsOf(path)
      const { ascent, descent } = strokeWidthsAt(points, near.share)
      if (near.distance > Math.max(ascent, descent) * weight + 8 * path.pixelSize) continue
      const index = points.findIndex((w) => Math.abs(w.position - near.share) * r.length < 8 * path.pixelSize)
      edit.widthPoint = index < 0 ? null : { path, index, points: [...points] }
      return new WidthDrag(edit, path, r, points, index, e, near.share)
    }
    edit.widthPoint = null
    return null
  }

  move(e: PointerInput): void {
    const { points, ruler: r, path, press, share } = this
    if (!this.step) {
      if (Math.hypot(e.x - press.x, e.y - press.y) < DRAG_THRESHOLD) return
      this.step = GestureUndoStep.begin(this.edit.it, 'Stroke width')
      if (!this.step) return
      const [from, to] = [path.toLayer(press.page), path.toLayer(e.page)]
      const { dx, dy } = pointAtLength(r, share * r.length)
      const [x, y] = [to.x - from.x, to.y - from.y]
      this.slides = this.index >= 0 && Math.abs(x * dx + y * dy) > Math.abs(x * dy - y * dx)
    }
    if (this.index < 0) {
      this.index = points.filter((w) => w.position < share).length
      points.splice(this.index, 0, { position: share, ...strokeWidthsAt(points, share) })
    }
    const old = points[this.index]
    const p = path.toLayer(e.page)
    if (this.slides) {
      const low = points[this.index - 1]?.position ?? 0
      const high = points[this.index + 1]?.position ?? 1
      points[this.index] = {
        ...old,
        position: Math.min(high, Math.max(low, nearestPositionOnPath(r, p).share)),
      }
    } else {
      const at = pointAtLength(r, old.position * r.length)
      const left = ((p.x - at.x) * at.dy - (p.y - at.y) * at.dx) / (path.node.get('strokeWeight') || 1)
      points[this.index] = {
        ...old,
        ...((!e.alt || left > 0) && { ascent: Math.abs(left) }),
        ...((!e.alt || left <= 0) && { descent: Math.abs(left) }),
      }
    }
    this.edit.widthPoint = { path, index: this.index, points: [...points] }
    this.step.write.set(path.node, { variableWidthPoints: points.map((p) => ({ ...p })) })
    this.edit.emitStateAndRedraw()
  }

  release(): void {
    this.step?.commit()
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reloadPaths()
  }
}

export function removeSelectedWidthPoint(edit: VectorEdit): boolean {
  const at = edit.widthPoint
  if (!at) return false
  const points = widthPointsOf(at.path)
  points.splice(at.index, 1)
  edit.it.write('Stroke width', (write) =>
    write.set(at.path.node, { variableWidthPoints: points.length ? points : undefined }),
  )
  edit.widthPoint = null
  edit.emitStateAndRedraw()
  return true
}
