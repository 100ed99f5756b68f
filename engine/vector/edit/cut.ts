import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import { Pen } from '../../../src/shared/look/path.ts'
import { meetings, regionPaths, segmentCurve } from '../../geom/chains.ts'
import { curveAt, straightCurve } from '../../geom/contour.ts'
import { crossings } from '../../geom/crossings.ts'
import { copyNetwork, removeSegments, splitSegment } from '../../geom/edits.ts'
import { combined } from '../../geom/ops.ts'
import type { PointerInput, Vector } from '../../kernel.ts'
import { kit } from '../../look/kit.ts'
import { joinedNetworks, networkOfPath } from '../network.ts'
import { type Drag, held45, OpenStep } from './gesture.ts'
import type { VectorEdit } from './mode.ts'
import { SLACK } from './moves.ts'
import { pickAt } from './pick.ts'

/** Gives each path that meets at a vertex an end of its own there. */
export function openVertex(source: VectorNetwork, vertex: number): VectorNetwork {
  const net = copyNetwork(source)
  const [, ...others] = meetings(net)[vertex]
  for (const i of others) {
    const own = net.vertices.push({ ...net.vertices[vertex] }) - 1
    const s = net.segments[i]
    // A loop of one segment starts and ends here: only its end lets go.
    if (s.b === vertex) s.b = own
    else s.a = own
  }
  const broken = new Set(others)
  net.regions = net.regions
    .map((r) => ({ ...r, loops: r.loops.filter((l) => !l.some((i) => broken.has(i))) }))
    .filter((r) => r.loops.length > 0)
  return net
}

/** A press opens the path where it is; a pulled line cuts all it crosses. */
export class Cutting implements Drag {
  to: Vector | null = null

  constructor(
    private readonly edit: VectorEdit,
    readonly press: PointerInput,
  ) {}

  move(e: PointerInput): void {
    if (!this.to && Math.hypot(e.x - this.press.x, e.y - this.press.y) < SLACK) return
    this.to = e.shift ? held45(this.press.page, e.page) : e.page
    this.edit.it.redraw()
  }

  release(): void {
    const { edit, press, to } = this
    const hit = to ? null : pickAt(edit.paths, press.page)
    if (!to && (!hit || hit.kind === 'handle')) return
    const step = OpenStep.begin(edit.it, 'Cut path')
    if (!step) return
    for (const path of edit.paths) {
      const before = path.net
      if (to) path.net = cutAlong(path.net, path.toLayer(press.page), path.toLayer(to))
      else if (hit?.path === path && hit.kind !== 'handle') {
        const net = copyNetwork(path.net)
        path.net = openVertex(net, hit.kind === 'point' ? hit.vertex : splitSegment(net, hit.segment, hit.t))
      }
      if (path.net !== before) path.store(step.write, true)
    }
    step.commit()
    edit.deselect()
    edit.changed()
  }

  cancel(): void {
    this.edit.it.redraw()
  }
}

function cutAlong(net: VectorNetwork, a: Vector, b: Vector): VectorNetwork {
  const knife = straightCurve(a.x, a.y, b.x, b.y)
  const areas = regionPaths(net, { radiusOf: () => 0 })
  const crossed = net.segments.some((s) => crossings(segmentCurve(net, s), knife).length > 0)
  if (!crossed) return net
  const filled = new Set(net.regions.flatMap((r) => r.loops.flat()))
  // Filled shapes fall into halves, each closed along the cut.
  const length = Math.hypot(b.x - a.x, b.y - a.y) || 1
  const far = 1e5
  const [dx, dy] = [((b.x - a.x) / length) * far, ((b.y - a.y) / length) * far]
  const half = (side: number) =>
    new Pen()
      .move(a.x - dx, a.y - dy)
      .line(a.x + dx, a.y + dy)
      .line(a.x + dx - dy * side, a.y + dy + dx * side)
      .line(a.x - dx - dy * side, a.y - dy + dx * side)
      .close()
      .path()
  const halves = areas.flatMap(({ path, style }) =>
    [1, -1].flatMap((side) => {
      const part = combined(kit(), path, half(side), 'INTERSECT')
      return part?.verbs.length
        ? [{ net: networkOfPath(part), styleOf: (_: number, region: boolean) => (region ? style : 0) }]
        : []
    }),
  )
  const loose = new Set(net.segments.flatMap((_, i) => (filled.has(i) ? [i] : [])))
  let open = removeSegments(net, loose)
  for (let i = 0; i < open.segments.length; i++) {
    const [first] = crossings(segmentCurve(open, open.segments[i]), knife)
    if (!first || first[0] < 1e-3 || first[0] > 1 - 1e-3) continue
    open = openVertex(open, splitSegment(open, i, first[0]))
  }
  return joinedNetworks([{ net: open, styleOf: (style) => style }, ...halves])
}

/** CSS pixels of the eraser's radius. */
export const ERASER = 10

/** Takes away what a disc covers. */
export class Erasing implements Drag {
  private readonly step: OpenStep | null

  constructor(
    private readonly edit: VectorEdit,
    press: PointerInput,
  ) {
    this.step = OpenStep.begin(edit.it, 'Erase')
    this.move(press)
  }

  move(e: PointerInput): void {
    if (!this.step) return
    for (const path of this.edit.paths) {
      const next = erased(path.net, path.toLayer(e.page), ERASER * path.unit)
      if (next === path.net) continue
      path.net = next
      path.store(this.step.write, false)
    }
    this.edit.deselect()
    this.edit.changed()
  }

  release(): void {
    if (!this.step) return
    for (const path of this.edit.paths) if (path.net.segments.length > 0) path.store(this.step.write, true)
    for (const path of this.edit.paths) if (path.net.segments.length === 0) this.step.write.remove(path.node)
    this.step.commit()
    this.edit.dropEmptied()
    this.edit.changed()
  }

  cancel(): void {
    this.step?.cancel()
    this.edit.reload()
  }
}

export function erased(source: VectorNetwork, p: Vector, r: number): VectorNetwork {
  const net = copyNetwork(source)
  const gone = new Set<number>()
  const count = net.segments.length
  for (let i = 0; i < count; i++) {
    const curve = segmentCurve(net, net.segments[i])
    const covers = (t: number) => {
      const [x, y] = curveAt(curve, t)
      return (x - p.x) ** 2 + (y - p.y) ** 2 < r * r
    }
    const steps = 64
    let [from, to] = [-1, -1]
    for (let k = 0; k <= steps; k++) {
      if (!covers(k / steps)) continue
      if (from < 0) from = k / steps
      to = k / steps
    }
    if (from < 0) continue
    const edge = (outside: number, inside: number) => {
      let [a, b] = [outside, inside]
      for (let k = 0; k < 16; k++) {
        const mid = (a + b) / 2
        if (covers(mid)) b = mid
        else a = mid
      }
      return a
    }
    const start = from === 0 ? 0 : edge(from - 1 / steps, from)
    const end = to === 1 ? 1 : edge(to + 1 / steps, to)
    let middle = i
    if (end < 1) splitSegment(net, i, end)
    if (start > 0) {
      splitSegment(net, i, start / end)
      middle = net.segments.length - 1
    }
    gone.add(middle)
  }
  return gone.size ? removeSegments(net, gone) : source
}
