/*
 * Splits vector paths into the separate areas their lines enclose and runs two pointer drags over
 * them. Both drags find the area under the pointer in layer space and remember its face index,
 * which stays valid because the split network is fixed when the drag begins. Filling opens its
 * step at the press and rewrites one path at each newly touched area. Shape building only collects
 * areas while moving, then opens a step on release, rebuilds the network and merges the edited
 * layers into one.
 */
import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import type { PathData } from '../../../src/shared/look/path.ts'
import { invert, multiply } from '../../doc/matrix.ts'
import { segmentCurve } from '../../geom/chains.ts'
import { curveAt, directionAt } from '../../geom/contour.ts'
import { removeSegments } from '../../geom/edits.ts'
import { type Face, facePath, facesOf, splitCrossings } from '../../geom/faces.ts'
import type { PointerInput, Vector } from '../../kernel.ts'
import { insidePath } from '../../look/hits.ts'
import { joinedNetworks, transformedNetwork } from '../network.ts'
import { type Drag, OpenStep } from './gesture.ts'
import type { VectorEdit } from './mode.ts'
import type { EditedPath } from './path.ts'

/** A path's areas, lines that cross split apart; kept while the path stays the same. */
export interface Areas {
  net: VectorNetwork
  faces: Face[]
  paths: PathData[]
}

/**
 * Results are found by object identity, so a network whose vertices or segments were changed in
 * place would still get its old areas. Assign a new network instead.
 */
export function areasOf(source: VectorNetwork): Areas {
  let areas = kept.get(source)
  if (!areas) {
    const net = splitCrossings(source)
    const faces = facesOf(net)
    areas = { net, faces, paths: faces.map((f) => facePath(net, f)) }
    kept.set(source, areas)
  }
  return areas
}

/** The pointer asks at every move; each change of a path makes a new network. */
const kept = new WeakMap<VectorNetwork, Areas>()

/** The innermost area under a point, -1 for none. */
export function areaAt(areas: Areas, p: Vector): number {
  let best = -1
  areas.paths.forEach((path, i) => {
    // The strict comparison keeps the earlier face on a tie. With nested faces of area 100 and 9
    // both under the point, the 9 wins.
    if (insidePath(path, p.x, p.y) && (best < 0 || areas.faces[i].area < areas.faces[best].area)) best = i
  })
  return best
}

/** A place just inside an area, beside the middle of its border. */
function innerPoint(areas: Areas, index: number): Vector {
  const { net, paths, faces } = areas
  for (const segment of faces[index].loops[0]) {
    const c = segmentCurve(net, net.segments[segment])
    for (const t of [0.5, 0.25, 0.75]) {
      const [x, y] = curveAt(c, t)
      const [dx, dy] = directionAt(c, t)
      for (const side of [0.05, -0.05]) {
        const p = { x: x - dy * side, y: y + dx * side }
        if (insidePath(paths[index], p.x, p.y)) return p
      }
    }
  }
  const s = net.vertices[net.segments[faces[index].loops[0][0]].a]
  return { x: s.x, y: s.y }
}

/** Fills or empties the areas that the pointer touches, all of them as the first. */
export class FillingAreas implements Drag {
  private readonly touched = new Set<number>()
  private fills: boolean | null = null

  private constructor(
    private readonly edit: VectorEdit,
    private readonly step: OpenStep,
    private readonly path: EditedPath,
    private readonly areas: Areas,
    private readonly filled: boolean[],
  ) {}

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    // Copied first because reverse works in place; the last path is tried first, as it is the
    // front one for shape building too.
    for (const path of [...edit.paths].reverse()) {
      const areas = areasOf(path.net)
      if (areaAt(areas, path.toLayer(e.page)) < 0) continue
      const step = OpenStep.begin(edit.it, 'Fill area')
      if (!step) return null
      // Read before the first move, which replaces path.net and its regions.
      const old = path.net.regions.map((r) => ({ ...facePath(path.net, r), evenOdd: r.evenOdd }))
      const filled = areas.faces.map((_, i) => {
        const p = innerPoint(areas, i)
        return old.some((region) => insidePath(region, p.x, p.y))
      })
      const drag = new FillingAreas(edit, step, path, areas, filled)
      drag.move(e)
      return drag
    }
    return null
  }

  move(e: PointerInput): void {
    const { path, areas, filled } = this
    const i = areaAt(areas, path.toLayer(e.page))
    if (i < 0 || this.touched.has(i)) return
    this.touched.add(i)
    // Only null is replaced, so a first decision of false also holds for the whole drag.
    this.fills ??= !filled[i]
    filled[i] = this.fills
    path.net = {
      ...areas.net,
      regions: areas.faces.flatMap((f, k) =>
        filled[k] ? [{ evenOdd: true, style: 0, loops: f.loops }] : [],
      ),
    }
    path.store(this.step.write, false)
    this.edit.changed()
  }

  release(): void {
    this.path.store(this.step.write, true)
    this.step.commit()
    this.edit.changed()
  }

  cancel(): void {
    // Moves have already put new regions into path.net, so the edit reloads after the step is
    // dropped.
    this.step.cancel()
    this.edit.reload()
  }
}

/** Joins the areas of all edited layers that the pointer crosses; with Alt it takes them away. */
export class BuildingShape implements Drag {
  private readonly touched = new Set<number>()

  private constructor(
    private readonly edit: VectorEdit,
    private readonly front: EditedPath,
    private readonly areas: Areas,
    private readonly removes: boolean,
  ) {}

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    const front = edit.paths[edit.paths.length - 1]
    if (!front) return null
    const home = invert(front.matrix)
    // Brings every other path into the front layer's space. With plain shifts, a front at x 100
    // and a path at x 130 give an offset of 30.
    const all = joinedNetworks(
      edit.paths.map((p) => ({
        net: p === front ? p.net : transformedNetwork(p.net, multiply(home, p.matrix)),
      })),
    )
    const drag = new BuildingShape(edit, front, areasOf(all), e.alt)
    drag.move(e)
    // A press that touches no area starts no drag.
    return drag.touched.size ? drag : null
  }

  /** What the pointer has crossed, in the front layer's space. */
  get shown(): PathData[] {
    return [...this.touched].map((i) => this.areas.paths[i])
  }

  get home(): EditedPath {
    return this.front
  }

  move(e: PointerInput): void {
    const i = areaAt(this.areas, this.front.toLayer(e.page))
    if (i >= 0) this.touched.add(i)
    this.edit.it.redraw()
  }

  release(): void {
    const { edit, front, areas, touched, removes } = this
    const step = OpenStep.begin(edit.it, 'Shape builder')
    if (!step) return
    // Maps each segment to the faces it borders. If faces 0 and 1 share a segment and both are
    // touched, it goes; a segment listing only face 0 goes just when removing.
    const sides = new Map<number, number[]>()
    areas.faces.forEach((f, i) => {
      for (const s of f.loops.flat()) sides.set(s, [...(sides.get(s) ?? []), i])
    })
    const gone = new Set<number>()
    for (const [segment, faces] of sides) {
      const inside = faces.every((f) => touched.has(f))
      // Joined areas lose what lay between them; areas taken away also lose the border nobody else has.
      if (inside && (removes || faces.length > 1)) gone.add(segment)
    }
    // Face indices change once segments are gone, so points inside the old areas tell which new
    // ones to fill.
    const points = areas.faces.flatMap((_, i) => (removes && touched.has(i) ? [] : [innerPoint(areas, i)]))
    const net = removeSegments({ ...areas.net, regions: [] }, gone)
    const left = areasOf(net)
    net.regions = left.faces.flatMap((f, i) =>
      points.some((p) => insidePath(left.paths[i], p.x, p.y))
        ? [{ evenOdd: true, style: 0, loops: f.loops }]
        : [],
    )
    front.net = net
    front.store(step.write, true)
    for (const path of edit.paths) if (path !== front) step.write.remove(path.node)
    step.commit()
    // Emptied and refilled in place, so holders of this array see the single remaining path.
    edit.paths.splice(0, edit.paths.length, front)
    edit.it.select([front.node.key])
    edit.deselect()
    edit.changed()
  }

  /**
   * Nothing was written during the moves, so there is no step to undo.
   */
  cancel(): void {
    this.edit.it.redraw()
  }
}
