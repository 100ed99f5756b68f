import { invert, multiply } from '../../../src/shared/geometry/matrix.ts'
import type { VectorNetwork } from '../../../src/shared/look/network.ts'
import type { PathData } from '../../../src/shared/look/path-data.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import {
  areasOfTouchingShapes,
  type EnclosedAreas,
  enclosedAreasOf,
  innermostAreaAt,
  networkOfArea,
  pointInsideArea,
} from '../../geom/network-areas.ts'
import { removeSegments } from '../../geom/network-edits.ts'
import { regionPaths } from '../../geom/network-lines.ts'
import { isInsidePath } from '../../geom/path-operations.ts'
import type { Vector } from '../../layer.ts'
import { sameItems } from '../../look/recent-results.ts'
import type { Write } from '../../steps/write.ts'
import { combineNetworks, transformNetwork } from '../network.ts'
import type { EditedPath } from './edited-path.ts'
import { type Drag, GestureUndoStep, pointsBetween } from './gesture.ts'
import { DRAG_THRESHOLD } from './point-drags.ts'
import type { VectorEdit } from './vector-edit.ts'

const keepStyle = (style: number) => style

/** Returns a path's network, converted to the coordinates of the frontmost edited layer. */
const networkInFrontSpace = (front: EditedPath, path: EditedPath): VectorNetwork =>
  path === front ? path.net : transformNetwork(path.net, multiply(invert(front.matrix), path.matrix))

const kept = new WeakMap<VectorEdit, { nets: VectorNetwork[]; areas: EnclosedAreas }>()

/** Returns the areas that all edited paths together enclose, in the coordinates of the frontmost layer. */
function areasOfAllPaths(edit: VectorEdit, frontPath: EditedPath): EnclosedAreas {
  const nets = edit.paths.map(({ net }) => net)
  const known = kept.get(edit)
  if (known && sameItems(known.nets, nets)) return known.areas
  const parts = edit.paths.map((path) => ({
    net: networkInFrontSpace(frontPath, path),
    ...(path === frontPath && { styleOf: keepStyle }),
  }))
  const areas = areasOfTouchingShapes(combineNetworks(parts))
  kept.set(edit, { nets, areas })
  return areas
}

/**
 * Returns the outline of the area that a click at a page point would select, in the coordinates of the frontmost edited
 * layer.
 */
export function shapeBuilderAreaAt(edit: VectorEdit, pagePoint: Vector): PathData | undefined {
  const front = edit.paths.at(-1)
  const areas = front && areasOfAllPaths(edit, front)
  return front && areas?.paths[innermostAreaAt(areas, front.toLayer(pagePoint))]
}

/**
 * A drag with the shape builder. It merges the areas that the pointer crosses, across all edited layers. With Alt it
 * deletes these areas, and a click without dragging detaches a single area. The frontmost layer receives the result and
 * the other layers are removed. Untouched areas keep their appearance.
 */
export class BuildShapeDrag implements Drag {
  private readonly touched = new Set<number>()
  private last: PointerInput

  private constructor(
    private readonly edit: VectorEdit,
    private readonly front: EditedPath,
    private readonly areas: EnclosedAreas,
    private readonly press: PointerInput,
  ) {
    this.last = press
    this.move(press)
  }

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    const front = edit.paths.at(-1)
    return front ? new BuildShapeDrag(edit, front, areasOfAllPaths(edit, front), e) : null
  }

  /** Outlines of the areas that the pointer has crossed, in the coordinates of the frontmost layer. */
  get crossedAreas(): PathData[] {
    return [...this.touched].map((i) => this.areas.paths[i])
  }

  move(e: PointerInput): void {
    for (const at of pointsBetween(this.last, e))
      this.touched.add(innermostAreaAt(this.areas, this.front.toLayer(at)))
    this.touched.delete(-1)
    this.last = e
    this.edit.it.redraw()
  }

  release(): void {
    const { edit, front, areas, touched, press, last } = this
    const step = touched.size > 0 && GestureUndoStep.begin(edit.it, 'Shape builder')
    if (!step) return
    const [first] = touched
    const apart =
      !press.alt && touched.size === 1 && Math.hypot(last.x - press.x, last.y - press.y) < DRAG_THRESHOLD
    const styles = this.visibleFills()
    const joined = [...touched].map((i) => styles[i]).find((style) => style !== null) ?? 0
    for (const i of touched) styles[i] = press.alt || apart ? null : joined
    const net = removeSegments(areas.net, this.segmentsToRemove(press.alt || apart, styles))
    const points = areas.faces.map((_, i) => pointInsideArea(areas, i))
    const left = enclosedAreasOf(net)
    const regions = left.faces.flatMap(({ loops }, i) => {
      const style = styles.find(
        (style, k) => style !== null && isInsidePath(left.paths[i], points[k].x, points[k].y),
      )
      return typeof style === 'number' ? [{ evenOdd: true, style, loops }] : []
    })
    const nets = [{ ...left.net, regions }, ...(apart ? [networkOfArea(areas, first, joined)] : [])]
    front.net = combineNetworks(nets.map((net) => ({ net, styleOf: keepStyle })))
    edit.deselectPoints()
    if (apart) for (let i = nets[0].vertices.length; i < front.net.vertices.length; i++) front.vertices.add(i)
    const stays = front.net.segments.length > 0
    if (stays) {
      this.moveFillToLayer(step.write, joined)
      front.writeToLayer(step.write, true)
    }
    for (const path of edit.paths) if (path !== front || !stays) step.write.remove(path.node)
    step.commit()
    edit.forgetMissingLayers()
    if (stays) edit.it.select([front.node.key])
    edit.emitStateAndRedraw()
  }

  /**
   * Makes the joined area's fill the fill of the whole layer if a separate fill is set for every area. Otherwise
   * changing the layer's fill would have no visible effect.
   */
  private moveFillToLayer(write: Write, joined: number): void {
    const { front } = this
    const { regions } = front.net
    if (regions.length === 0 || regions.some(({ style }) => !front.table.entry(style)?.fillPaints)) return
    const shown = regions.find(({ style }) => style === joined) ?? regions.at(-1)!
    const { fillPaints } = front.table.entry(shown.style)!
    const ground = JSON.stringify(fillPaints)
    write.set(front.node, { fillPaints, styleIdForFill: undefined })
    for (const region of regions)
      if (JSON.stringify(front.table.entry(region.style)!.fillPaints) === ground)
        region.style = front.table.findOrAddStyle(region.style, { fillPaints: undefined })
  }

  /** Returns the visible fill of each area as a style number of the frontmost layer. Holes have null. */
  private visibleFills(): (number | null)[] {
    const { edit, front, areas } = this
    const ground = JSON.stringify(front.node.get('fillPaints'))
    const regions = edit.paths.flatMap((path) =>
      regionPaths(networkInFrontSpace(front, path), { radiusOf: () => 0 }).map((region) => ({
        area: region.path,
        fills: path.table.entry(region.style)?.fillPaints ?? [...path.node.get('fillPaints')],
      })),
    )
    return areas.faces.map((_, i) => {
      const { x, y } = pointInsideArea(areas, i)
      const over = regions.filter(({ area }) => isInsidePath(area, x, y))
      const fillPaints = (over.findLast(({ fills }) => fills.length > 0) ?? over[0])?.fills
      if (!fillPaints) return null
      return JSON.stringify(fillPaints) === ground ? 0 : front.table.findOrAddStyle(0, { fillPaints })
    })
  }

  /**
   * Returns the segments to remove:
   * - When merging, the borders between the crossed areas.
   * - When deleting (`away`), the borders of the crossed areas, except borders that a filled area still needs.
   */
  private segmentsToRemove(away: boolean, styles: readonly (number | null)[]): Set<number> {
    const sides = new Map<number, number[]>()
    for (const [i, { loops }] of this.areas.faces.entries())
      for (const segment of loops.flat()) sides.set(segment, [...(sides.get(segment) ?? []), i])
    const touched = (i: number) => this.touched.has(i)
    const goes = (faces: number[]) =>
      away
        ? faces.some(touched) && faces.every((i) => styles[i] === null)
        : faces.length > 1 && faces.every(touched)
    return new Set([...sides].flatMap(([segment, faces]) => (goes(faces) ? [segment] : [])))
  }

  cancel(): void {
    this.edit.it.redraw()
  }
}
