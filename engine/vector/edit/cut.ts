import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import { PathBuilder } from '../../../src/shared/look/path-data.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import { curveLength, pointOnCurve, straightCurve } from '../../geom/contour.ts'
import { findCurveCrossings } from '../../geom/curve-crossings.ts'
import {
  type EnclosedAreas,
  enclosedAreasOf,
  networkOfArea,
  pointInsideArea,
} from '../../geom/network-areas.ts'
import { copyNetwork, removeSegments, splitSegment } from '../../geom/network-edits.ts'
import { regionPaths, segmentCurve, segmentsByVertex } from '../../geom/network-lines.ts'
import { isInsidePath } from '../../geom/path-operations.ts'
import type { Vector } from '../../layer.ts'
import { isVisiblePaint } from '../../look/paints.ts'
import { combineNetworks, networkFromPath } from '../network.ts'
import type { EditedPath } from './edited-path.ts'
import { type Drag, GestureUndoStep, pointsBetween, snapTo45Degrees } from './gesture.ts'
import { pickPathPart } from './pick.ts'
import { DRAG_THRESHOLD } from './point-drags.ts'
import type { VectorEdit } from './vector-edit.ts'

/**
 * Disconnects the segments that meet at a vertex: all but the first get their own copy of the vertex. Outlines of
 * filled regions that are opened by this are removed from their region.
 */
function separateSegmentsAt(source: VectorNetwork, vertex: number): VectorNetwork {
  const net = copyNetwork(source)
  const [, ...others] = segmentsByVertex(net)[vertex]
  for (const i of others) {
    const own = net.vertices.push({ ...net.vertices[vertex] }) - 1
    const s = net.segments[i]
    // This segment may start and end at the vertex. Then only its end moves to the copy.
    if (s.b === vertex) s.b = own
    else s.a = own
  }
  const broken = new Set(others)
  net.regions = net.regions
    .map((r) => ({ ...r, loops: r.loops.filter((l) => !l.some((i) => broken.has(i))) }))
    .filter((r) => r.loops.length > 0)
  return net
}

/**
 * A drag with the cut tool. A click opens the path at the clicked position; a dragged line cuts every path that it
 * crosses.
 */
export class CutDrag implements Drag {
  to: Vector | null = null

  constructor(
    private readonly edit: VectorEdit,
    readonly press: PointerInput,
  ) {}

  move(e: PointerInput): void {
    if (!this.to && Math.hypot(e.x - this.press.x, e.y - this.press.y) < DRAG_THRESHOLD) return
    this.to = e.shift ? snapTo45Degrees(this.press.page, e.page) : e.page
    this.edit.it.redraw()
  }

  release(): void {
    const { edit, press, to } = this
    const hit = to ? null : pickPathPart(edit.paths, press.page)
    if (!to && (!hit || hit.kind === 'handle')) return
    const step = GestureUndoStep.begin(edit.it, 'Cut path')
    if (!step) return
    for (const path of edit.paths) {
      const before = path.net
      if (to) path.net = cutPath(path, path.toLayer(press.page), path.toLayer(to))
      else if (hit?.path === path && hit.kind !== 'handle') {
        const net = copyNetwork(path.net)
        path.net = separateSegmentsAt(
          net,
          hit.kind === 'point' ? hit.vertex : splitSegment(net, hit.segment, hit.t),
        )
      }
      if (path.net !== before) path.writeToLayer(step.write, true)
    }
    step.commit()
    edit.deselectPoints()
    edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.edit.it.redraw()
  }
}

/**
 * Cuts a path along the line from `lineStart` to `lineEnd`. Areas that the line crosses completely become separate
 * closed parts. If the line ends inside a filled area, this area stays whole, because opening its border would remove
 * the fill. All other segments are opened where the line crosses them.
 */
function cutPath({ net, table, node }: EditedPath, lineStart: Vector, lineEnd: Vector): VectorNetwork {
  const knife = straightCurve(lineStart.x, lineStart.y, lineEnd.x, lineEnd.y)
  if (!net.segments.some((s) => findCurveCrossings(segmentCurve(net, s), knife).length > 0)) return net
  const blade = networkFromPath(
    new PathBuilder().moveTo(lineStart.x, lineStart.y).lineTo(lineEnd.x, lineEnd.y).path(),
  )
  const styleOf = (style: number) => style
  const without = (gone: (segment: number) => boolean, regions: VectorNetwork['regions']) =>
    removeSegments({ ...net, regions }, new Set([...net.segments.keys()].filter(gone)))
  const parts: VectorNetwork[] = []
  const whole = net.regions.filter((region) => {
    const border = new Set(region.loops.flat())
    const alone = without((i) => !border.has(i), [region])
    const [filled] = regionPaths(alone, { radiusOf: () => 0 })
    const inside = (areas: EnclosedAreas) =>
      [...areas.faces.keys()].filter((i) => {
        const { x, y } = pointInsideArea(areas, i)
        return filled && isInsidePath(filled.path, x, y)
      })
    const areas = enclosedAreasOf(combineNetworks([{ net: alone, styleOf }, { net: blade }]))
    const pieces = inside(areas)
    if (pieces.length <= inside(enclosedAreasOf(alone)).length) return true
    for (const i of pieces) parts.push(networkOfArea(areas, i, region.style))
    return false
  })
  const [bordering, staying] = [net.regions, whole].map(
    (regions) => new Set(regions.flatMap((r) => r.loops.flat())),
  )
  let open = without((i) => bordering.has(i) && !staying.has(i), whole)
  let isCut = parts.length > 0
  const isFilled = (style: number) =>
    (table.entry(style)?.fillPaints ?? node.get('fillPaints')).some(isVisiblePaint)
  const kept = new Set(open.regions.filter((r) => isFilled(r.style)).flatMap((r) => r.loops.flat()))
  for (let i = 0; i < open.segments.length; i++) {
    if (kept.has(i)) continue
    const along = findCurveCrossings(segmentCurve(open, open.segments[i]), knife).map(([t]) => t)
    // Splitting appends the rest of the segment to the list, so a later iteration checks the rest for more crossings.
    const t = Math.min(...along.filter((t) => t > 1e-3 && t < 1 - 1e-3))
    if (t < 1) {
      open = separateSegmentsAt(open, splitSegment(open, i, t))
      isCut = true
    }
  }
  if (!isCut) return net
  return combineNetworks([open, ...parts].map((net) => ({ net, styleOf })))
}

/** Radius of the eraser in CSS pixels. */
export const ERASER_RADIUS = 10

/** A drag with the eraser. It removes the parts of paths that are covered by a disc around the pointer. */
export class EraseDrag implements Drag {
  private readonly step: GestureUndoStep | null

  constructor(
    private readonly edit: VectorEdit,
    private last: PointerInput,
  ) {
    this.step = GestureUndoStep.begin(edit.it, 'Erase')
    this.move(last)
  }

  move(e: PointerInput): void {
    if (!this.step) return
    for (const path of this.edit.paths) {
      const next = pointsBetween(this.last, e).reduce(
        (net, at) => eraseDisc(net, path.toLayer(at), ERASER_RADIUS * path.pixelSize),
        path.net,
      )
      if (next === path.net) continue
      path.net = next
      path.writeToLayer(this.step.write, false)
    }
    this.last = e
    this.edit.deselectPoints()
    this.edit.emitStateAndRedraw()
  }

  release(): void {
    if (!this.step) return
    for (const path of this.edit.paths)
      if (path.net.segments.length > 0) path.writeToLayer(this.step.write, true)
    for (const path of this.edit.paths) if (path.net.segments.length === 0) this.step.write.remove(path.node)
    this.step.commit()
    this.edit.forgetMissingLayers()
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reloadPaths()
  }
}

function eraseDisc(source: VectorNetwork, center: Vector, radius: number): VectorNetwork {
  const net = copyNetwork(source)
  const gone = new Set<number>()
  const count = net.segments.length
  for (let i = 0; i < count; i++) {
    const curve = segmentCurve(net, net.segments[i])
    const covers = (t: number) => {
      const [x, y] = pointOnCurve(curve, t)
      return (x - center.x) ** 2 + (y - center.y) ** 2 < radius * radius
    }
    const xs = [curve.x0, curve.x1, curve.x2, curve.x3]
    const ys = [curve.y0, curve.y1, curve.y2, curve.y3]
    const beside = (values: number[], at: number) =>
      Math.min(...values) > at + radius || Math.max(...values) < at - radius
    if (beside(xs, center.x) || beside(ys, center.y)) continue
    const steps = Math.max(64, Math.min(20_000, Math.ceil((2 * curveLength(curve)) / radius)))
    const edge = (outside: number, inside: number) => {
      let [a, b] = [outside, inside]
      for (let k = 0; k < 16; k++) {
        const mid = (a + b) / 2
        if (covers(mid)) b = mid
        else a = mid
      }
      return a
    }
    // The covered parts of the curve. There may be several, because a curve can enter the disc more than once.
    const covered: { start: number; end: number }[] = []
    let wasCovered = false
    for (let k = 0; k <= steps; k++) {
      const t = k / steps
      const isCovered = covers(t)
      if (isCovered && !wasCovered) covered.push({ start: k === 0 ? 0 : edge((k - 1) / steps, t), end: 1 })
      if (!isCovered && wasCovered) covered[covered.length - 1].end = edge(t, (k - 1) / steps)
      wasCovered = isCovered
    }
    // Start with the last covered part. Segment `i` then remains the beginning of the curve, up to `segmentEnd`.
    let segmentEnd = 1
    for (const { start, end } of covered.reverse()) {
      if (end < segmentEnd) splitSegment(net, i, end / segmentEnd)
      if (start > 0) {
        splitSegment(net, i, start / end)
        gone.add(net.segments.length - 1)
      } else gone.add(i)
      segmentEnd = start
    }
  }
  return gone.size ? removeSegments(net, gone) : source
}
