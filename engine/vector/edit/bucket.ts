import { GREY_FILL } from '../../../src/shared/look/new-layer-defaults.ts'
import type { PointerInput } from '../../core-interfaces.ts'
import {
  type EnclosedAreas,
  enclosedAreasOf,
  innermostAreaAt,
  pointInsideArea,
} from '../../geom/network-areas.ts'
import { regionPaths } from '../../geom/network-lines.ts'
import { isInsidePath } from '../../geom/path-operations.ts'
import type { Vector } from '../../layer.ts'
import { isVisiblePaint } from '../../look/paints.ts'
import type { EditedPath } from './edited-path.ts'
import { type Drag, GestureUndoStep, pointsBetween } from './gesture.ts'
import type { VectorEdit } from './vector-edit.ts'

/** Returns the frontmost edited path that encloses an area at a page point. */
export const pathWithAreaAt = (edit: VectorEdit, at: Vector): EditedPath | undefined =>
  edit.paths.findLast((path) => innermostAreaAt(enclosedAreasOf(path.net), path.toLayer(at)) >= 0)

/**
 * A drag with the paint bucket. If the first area under the pointer is empty, the drag fills all areas that the pointer
 * crosses; otherwise it removes their fills.
 */
export class FillAreasDrag implements Drag {
  private fills: boolean | null = null

  private constructor(
    private readonly edit: VectorEdit,
    private readonly step: GestureUndoStep,
    private readonly path: EditedPath,
    private readonly areas: EnclosedAreas,
    /** Style number of each area's fill; null for empty areas */
    private readonly styles: (number | null)[],
    private last: PointerInput,
  ) {}

  static begin(edit: VectorEdit, e: PointerInput): Drag | null {
    const path = pathWithAreaAt(edit, e.page)
    const step = path && GestureUndoStep.begin(edit.it, 'Fill area')
    if (!path || !step) return null
    const areas = enclosedAreasOf(path.net)
    // The pen also creates regions without paints. They look empty, so they count as empty.
    const painted = path.node.get('fillPaints').some(isVisiblePaint)
    const regions = regionPaths(path.net, { radiusOf: () => 0 }).filter(
      ({ style }) => painted || path.table.entry(style)?.fillPaints,
    )
    const styles = areas.faces.map((_, i) => {
      const { x, y } = pointInsideArea(areas, i)
      return regions.findLast((region) => isInsidePath(region.path, x, y))?.style ?? null
    })
    const drag = new FillAreasDrag(edit, step, path, areas, styles, e)
    drag.move(e)
    if (drag.fills && !painted) step.write.set(path.node, { fillPaints: [GREY_FILL] })
    return drag
  }

  move(e: PointerInput): void {
    const { path, areas, styles } = this
    for (const at of pointsBetween(this.last, e)) {
      const i = innermostAreaAt(areas, path.toLayer(at))
      if (i < 0) continue
      this.fills ??= styles[i] === null
      styles[i] = this.fills ? (styles[i] ?? 0) : null
    }
    this.last = e
    const regions = areas.faces.flatMap(({ loops }, i) => {
      const style = styles[i]
      return style === null ? [] : [{ evenOdd: true, style, loops }]
    })
    path.net = { ...areas.net, regions }
    path.writeToLayer(this.step.write, false)
    this.edit.emitStateAndRedraw()
  }

  release(): void {
    this.path.writeToLayer(this.step.write, true)
    this.step.commit()
    this.edit.emitStateAndRedraw()
  }

  cancel(): void {
    this.step.cancel()
    this.edit.reloadPaths()
  }
}
