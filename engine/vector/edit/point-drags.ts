import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import { PathBuilder } from '../../../src/shared/look/path-data.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import { pointOnCurve, reversedCurve, unitTangentAt } from '../../geom/contour.ts'
import { segmentCurve } from '../../geom/network-lines.ts'
import { isInsidePath } from '../../geom/path-operations.ts'
import { pointSnapDistance } from '../../input/snapping.ts'
import type { Vector } from '../../layer.ts'
import type { EditedPath } from './edited-path.ts'
import { type Drag, GestureUndoStep, snapTo45Degrees } from './gesture.ts'
import type { Picked } from './pick.ts'
import type { VectorEdit } from './vector-edit.ts'

/** Distance in CSS pixels that the pointer must move before a press becomes a drag. */
export const DRAG_THRESHOLD = 3

/** Returns the vertices that a drag moves: the selected ones and both ends of selected segments. */
export function verticesToMove(path: EditedPath): Set<number> {
  const out = new Set(path.vertices)
  for (const i of path.segments) {
    out.add(path.net.segments[i].a)
    out.add(path.net.segments[i].b)
  }
  return out
}

/** Drags the selected points and segments. Each move starts from their positions at the press. */
export class MovePointsDrag implements Drag {
  private step: GestureUndoStep | null = null
  private readonly starts = new Map<EditedPath, ReturnType<EditedPath['snapshot']>>()

  constructor(
    private readonly edit: VectorEdit,
    private readonly press: PointerInput,
    /**
     * The point under the pointer when the drag began. Only this point snaps to other points, guides and the pixel
     * grid.
     */
    private readonly grabbed: { path: EditedPath; vertex: number } | null,
    private readonly click: () => void,
  ) {}

  move(e: PointerInput): void {
    if (!this.step) {
      if (Math.hypot(e.x - this.press.x, e.y - this.press.y) < DRAG_THRESHOLD) return
      this.step = GestureUndoStep.begin(this.edit.it, 'Move points')
      if (!this.step) return
      for (const path of this.edit.paths) this.starts.set(path, path.snapshot())
    }
    const to = e.shift ? snapTo45Degrees(this.press.page, e.page) : e.page
    const target = this.snapPointer(to)
    for (const [path, start] of this.starts) {
      const moving = verticesToMove(path)
      if (moving.size === 0) continue
      const a = path.toLayer(this.press.page)
      const b = path.toLayer(target)
      path.net = { ...start, vertices: start.vertices.map((v) => ({ ...v })) }
      for (const i of moving) {
        path.net.vertices[i].x += b.x - a.x
        path.net.vertices[i].y += b.y - a.y
      }
      path.writeToLayer(this.step.write, false)
    }
    this.edit.emitStateAndRedraw()
  }

  /** Returns the pointer position at which the dragged point snaps to another point, a guide or the pixel grid. */
  private snapPointer(to: Vector): Vector {
    if (!this.grabbed) return to
    const { path, vertex } = this.grabbed
    const start = this.starts.get(path)?.vertices[vertex]
    if (!start) return to
    const at = this.edit.toPage(path, start.x, start.y)
    const wanted = { x: at.x + to.x - this.press.page.x, y: at.y + to.y - this.press.page.y }
    const moving = verticesToMove(path)
    const { it } = this.edit
    const { snapToGeometry } = it.view
    let [x, y] = [wanted.x, wanted.y]
    const reach = { x: pointSnapDistance(it, x), y: pointSnapDistance(it, y) }
    let [dx, dy] = [reach.x, reach.y]
    for (const other of snapToGeometry === false ? [] : this.edit.paths) {
      const net = this.starts.get(other) ?? other.net
      net.vertices.forEach((v, i) => {
        if (other === path && moving.has(i)) return
        const p = this.edit.toPage(other, v.x, v.y)
        if (Math.abs(p.x - wanted.x) < dx) [x, dx] = [p.x, Math.abs(p.x - wanted.x)]
        if (Math.abs(p.y - wanted.y) < dy) [y, dy] = [p.y, Math.abs(p.y - wanted.y)]
      })
    }
    const around = this.edit.snapPoint(wanted)
    if (dx === reach.x) x = around.x
    if (dy === reach.y) y = around.y
    return { x: to.x + x - wanted.x, y: to.y + y - wanted.y }
  }

  release(): void {
    if (!this.step) return this.click()
    for (const path of this.starts.keys())
      if (verticesToMove(path).size) path.writeToLayer(this.step.write, true)
    this.step.commit()
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reloadPaths()
  }
}

/** Drags a handle of a point. The opposite handle follows according to the point's mirroring; with Alt it stays. */
export class MoveHandleDrag implements Drag {
  private step: GestureUndoStep | null = null

  constructor(
    private readonly edit: VectorEdit,
    private readonly picked: Extract<Picked, { kind: 'handle' }>,
  ) {}

  move(e: PointerInput): void {
    this.step ??= GestureUndoStep.begin(this.edit.it, 'Move points')
    if (!this.step) return
    const { path, segment, atEnd } = this.picked
    const s = path.net.segments[segment]
    const v = path.net.vertices[atEnd ? s.b : s.a]
    const p = path.toLayer(e.page)
    const to = e.shift ? snapTo45Degrees(v, p) : p
    // Alt also switches the point's mirroring off, so that later drags without Alt keep the corner.
    if (e.alt) path.setMirroring(atEnd ? s.b : s.a, 'NONE')
    path.moveHandle(segment, atEnd, to.x - v.x, to.y - v.y, e.alt)
    path.writeToLayer(this.step.write, false)
    this.edit.emitStateAndRedraw()
  }

  release(): void {
    if (!this.step) return
    this.picked.path.writeToLayer(this.step.write, true)
    this.step.commit()
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reloadPaths()
  }
}

/** Selects the points inside a rectangle or, with the lasso tool, inside a freehand outline. */
export class SelectPointsDrag implements Drag {
  readonly points: Vector[]
  private readonly before: Map<EditedPath, Set<number>>
  private moved = false

  constructor(
    private readonly edit: VectorEdit,
    press: PointerInput,
    private readonly lasso: boolean,
  ) {
    this.points = [press.page]
    const keeps = press.shift || (lasso && press.alt)
    this.before = new Map(edit.paths.map((p) => [p, keeps ? new Set(p.vertices) : new Set()]))
    if (!keeps) edit.deselectPoints()
  }

  move(e: PointerInput): void {
    this.moved = true
    if (this.lasso) this.points.push(e.page)
    else this.points[1] = e.page
    const area = this.selectionOutline()
    for (const path of this.edit.paths) {
      const before = this.before.get(path) ?? new Set()
      path.vertices.clear()
      path.net.vertices.forEach((v, i) => {
        const p = this.edit.toPage(path, v.x, v.y)
        const inside = isInsidePath(area, p.x, p.y)
        const takesOut = this.lasso && e.alt
        if (takesOut ? before.has(i) && !inside : before.has(i) || inside) path.vertices.add(i)
      })
    }
    this.edit.emitStateAndRedraw()
  }

  selectionOutline() {
    const [a, b = a] = this.points
    const corners = this.lasso ? this.points : [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }]
    const pen = new PathBuilder().moveTo(corners[0].x, corners[0].y)
    for (const p of corners.slice(1)) pen.lineTo(p.x, p.y)
    return pen.close().path()
  }

  release(): void {
    if (!this.moved) this.edit.emitStateAndRedraw()
    this.edit.it.redraw()
  }

  cancel(): void {
    for (const [path, before] of this.before) {
      path.vertices.clear()
      for (const i of before) path.vertices.add(i)
    }
    this.edit.emitStateAndRedraw()
  }
}

/**
 * Drags a segment so that it passes through the pointer, or pulls handles out of a point. A click on a point switches
 * it between corner and smooth.
 */
export class BendDrag implements Drag {
  private step: GestureUndoStep | null = null
  private start: ReturnType<EditedPath['snapshot']>

  constructor(
    private readonly edit: VectorEdit,
    private readonly press: PointerInput,
    private readonly picked: Extract<Picked, { kind: 'segment' | 'point' }>,
  ) {
    this.start = picked.path.snapshot()
  }

  private begin(): GestureUndoStep | null {
    this.step ??= GestureUndoStep.begin(this.edit.it, 'Bend')
    return this.step
  }

  move(e: PointerInput): void {
    if (!this.step && Math.hypot(e.x - this.press.x, e.y - this.press.y) < DRAG_THRESHOLD) return
    const step = this.begin()
    if (!step) return
    const { picked } = this
    const { path } = picked
    const p = path.toLayer(e.page)
    path.net = { ...this.start, segments: this.start.segments.map((s) => ({ ...s })) }
    if (picked.kind === 'point') {
      const v = path.net.vertices[picked.vertex]
      const pull = { x: p.x - v.x, y: p.y - v.y }
      const side = segmentEndTowards(path.net, picked.vertex, pull)
      if (!side) return
      path.setMirroring(picked.vertex, e.alt ? 'NONE' : 'SYMMETRIC')
      path.moveHandle(side.segment, side.atEnd, pull.x, pull.y, e.alt)
    } else {
      const s = path.net.segments[picked.segment]
      const curve = segmentCurve(path.net, s)
      const t = Math.min(0.9, Math.max(0.1, picked.t))
      const [x, y] = pointOnCurve(curve, t)
      // If both handles move by an offset, the curve at `t` moves by this share of the offset.
      const share = 3 * t * (1 - t)
      const dx = (p.x - x) / share
      const dy = (p.y - y) / share
      const third = curve.straight ? 1 / 3 : 0
      const way = { x: (curve.x3 - curve.x0) * third, y: (curve.y3 - curve.y0) * third }
      Object.assign(s, {
        ax: s.ax + way.x + dx,
        ay: s.ay + way.y + dy,
        bx: s.bx - way.x + dx,
        by: s.by - way.y + dy,
      })
    }
    path.writeToLayer(step.write, false)
    this.edit.emitStateAndRedraw()
  }

  release(): void {
    const { picked } = this
    if (!this.step && picked.kind === 'point' && this.begin()) toggleCorner(picked.path, picked.vertex)
    if (!this.step) return
    picked.path.writeToLayer(this.step.write, true)
    this.step.commit()
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reloadPaths()
  }
}

/**
 * Returns the segment end at this vertex that points most nearly in the direction of the drag. This segment gets the
 * new handle. On any other segment, the handle would make the curve double back.
 */
function segmentEndTowards(net: VectorNetwork, vertex: number, direction: Vector) {
  let best: { segment: number; atEnd: boolean; along: number } | null = null
  for (const [segment, s] of net.segments.entries())
    for (const atEnd of [false, true]) {
      if ((atEnd ? s.b : s.a) !== vertex) continue
      const curve = segmentCurve(net, s)
      const [x, y] = unitTangentAt(atEnd ? reversedCurve(curve) : curve, 0)
      const along = x * direction.x + y * direction.y
      if (!best || along > best.along) best = { segment, atEnd, along }
    }
  return best
}

/**
 * Switches a point between corner and smooth. A smooth point loses its handles. A corner gets handles a third as long
 * as the distances to its neighbours.
 */
function toggleCorner(path: EditedPath, vertex: number): void {
  const { net } = path
  const ends = net.segments.flatMap((s, segment) => [
    ...(s.a === vertex ? [{ segment, atEnd: false, other: net.vertices[s.b] }] : []),
    ...(s.b === vertex ? [{ segment, atEnd: true, other: net.vertices[s.a] }] : []),
  ])
  const smooth = ends.some((e) => {
    const t = path.tangent(e.segment, e.atEnd)
    return t.x !== 0 || t.y !== 0
  })
  if (smooth) {
    for (const e of ends) path.setTangent(e.segment, e.atEnd, 0, 0)
    path.setMirroring(vertex, 'NONE')
    return
  }
  if (ends.length !== 2) return
  const [a, b] = ends
  const v = net.vertices[vertex]
  const length = Math.hypot(b.other.x - a.other.x, b.other.y - a.other.y) || 1
  const [dx, dy] = [(b.other.x - a.other.x) / length, (b.other.y - a.other.y) / length]
  const third = (o: Vector) => Math.hypot(o.x - v.x, o.y - v.y) / 3
  path.setTangent(a.segment, a.atEnd, -dx * third(a.other), -dy * third(a.other))
  path.setTangent(b.segment, b.atEnd, dx * third(b.other), dy * third(b.other))
  path.setMirroring(vertex, 'ANGLE')
}
