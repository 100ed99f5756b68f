import { canContainDesigns } from '../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  invert,
  multiply,
  transformedBounds,
  transformPoint,
} from '../../src/shared/geometry/matrix.ts'
import type { Matrix, Vector } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import {
  alignContentOf,
  childAlignmentOf,
  childrenDecidingSize,
  containsLockedRatioInstance,
  doesWidthFollowHeight,
  doNaturalLengthsFit,
  fillsAlongFlow,
  flexItemOf,
  flowLinesOf,
  gapOf,
  growsInFlow,
  hasFlowLayout,
  lineGapOf,
  mainAlignmentOf,
  minimumLengthOf,
  needsHeightInColumn,
  needsHeightInRow,
  spaceShareBefore,
  stretchesAcrossFlow,
  topOfTextLines,
} from './child-sizing.ts'
import { applyConstraint, isRotatedByQuarter } from './constraints.ts'
import { distributeSpace, findFixedPoint, justifyItems, MIN_SIDE } from './distribute.ts'
import { GridCells } from './grid-cells.ts'
import { LayoutCell, layoutKindOf } from './layout-cell.ts'

export interface LayoutEnvironment {
  /** Measures a text that is broken into lines of this width. Returns null if the text keeps its stored box. */
  text(layer: Layer, width: number): { width: number; height: number; baseline: number } | null
  /**
   * Whether the write in progress sets a text's position itself. If so, layout doesn't move the text when the size of
   * its box changes.
   */
  isTextPositioned(text: Layer): boolean
  /**
   * Returns the size that a container had when the positions of its children were stored. If its size is different now,
   * the constraints of the children are applied.
   */
  space(container: Layer): Vector
  /** Receives the computed size and position of a layer. */
  place(layer: Layer, size: Vector, transform: Matrix): void
  /** Receives the distance between a group's stored origin and the top left corner of its content. */
  storeGroupOffset(group: Layer, x: number, y: number): void
}

const NO_SHARES: readonly number[] = []

/**
 * A container whose size has changed, so that the constraints of its children must be applied. `was` is its size when
 * their positions were stored, and `is` the present one. `matrix` is only needed for children of a group in the
 * container: it converts the group's coordinates to those of the container.
 */
interface ResizedContainer {
  was: Vector
  is: Vector
  matrix: Matrix
}

/**
 * Whether a group's origin must not be moved to the top left corner of its content, because a variable determines a
 * coordinate. If the variable sets a child's coordinate, the group would move further with each layout. If it sets the
 * group's own coordinate, the group would jump back.
 */
const isOriginFixed = (group: LayoutCell, field: 'X_POSITION' | 'Y_POSITION') =>
  group.followsVariable(field) ||
  (group.isTurned && group.followsVariable(field === 'X_POSITION' ? 'Y_POSITION' : 'X_POSITION')) ||
  group.childCells.some((kid) => kid.followsVariable(field))

/**
 * Computes the layout of a tree of layers. The result depends only on the records, not on earlier layouts. Widths come
 * first, from the parents to their children, because the height of a text depends on its width. Heights and positions
 * follow.
 */
export class LayoutSolver {
  /**
   * Keeps one layout cell in memory after each layout. If none were left, the JavaScript engine would discard the
   * compiled code for such objects.
   */
  private last: LayoutCell | null = null
  /**
   * Layers that are nested too deeply to be laid out together with their ancestors. Their content is laid out
   * afterwards.
   */
  private readonly cut = new Set<Layer>()

  constructor(private readonly env: LayoutEnvironment) {}

  /**
   * Returns the distance from the top of a container to its first baseline, if the container has this width and height.
   */
  firstBaseline(container: Layer, width: number, height: number): number {
    const cell = new LayoutCell(container)
    this.layOutAtWidth(cell, width)
    this.layOutAtHeight(cell, height)
    return this.baselineOf(cell)
  }

  /** Returns the width that a container needs for its content. */
  naturalWidth(container: Layer): number {
    return this.naturalWidthOf(new LayoutCell(container))
  }
  /** Returns the height that a container with this width needs for its content. */
  naturalHeight(container: Layer, width: number): number {
    const cell = new LayoutCell(container)
    this.layOutAtWidth(cell, width)
    return this.naturalHeightOf(cell)
  }

  /** Lays out all descendants of a container whose own size is final. */
  layOutContent(container: Layer) {
    this.layOutDescendants(container)
    if (this.cut.size) this.layOutDeepLayers()
  }

  private layOutDescendants(container: Layer) {
    const cell = new LayoutCell(container)
    this.last = cell
    cell.fixedHeight = container.laid.size.y
    this.layOutAtWidth(cell, container.laid.size.x)
    this.layOutAtHeight(cell, container.laid.size.y)
  }

  /**
   * Lays out a layer and its descendants. The layer must not be positioned by an auto layout. `container` is its
   * parent, or null if the parent is a page.
   */
  layOutFreeLayer(layer: Layer, container: Layer | null) {
    this.layOutAlone(layer, container)
    if (this.cut.size) this.layOutDeepLayers()
  }

  private layOutAlone(layer: Layer, container: Layer | null) {
    const cell = new LayoutCell(layer)
    this.last = cell
    this.layOutOutsideFlow(cell, container && this.resizedContainer(container, container.laid.size))
    this.place(cell)
  }

  private layOutDeepLayers() {
    // the loop also visits layers that are added while it runs
    for (const layer of this.cut) {
      this.cut.delete(layer)
      if (layoutKindOf(layer) === 'GROUP') this.layOutAlone(layer, null)
      else this.layOutDescendants(layer)
    }
  }

  private place(cell: LayoutCell) {
    // a trial only tests a size, so its result isn't stored
    if (cell.isTrial) return
    const { layer, width, height, transform } = cell
    const { size } = layer.laid
    if (cell.isLaidOutLater) this.cut.add(layer)
    this.env.place(layer, size.x === width && size.y === height ? size : { x: width, y: height }, transform)
  }

  private storeOffset(group: LayoutCell, x: number, y: number) {
    if (!group.isTrial) this.env.storeGroupOffset(group.layer, x, y)
  }

  /**
   * Returns the old and the new size of a container, to apply the constraints of its children. Null if they don't
   * apply: on a page, in a section, or if the container still has the size that it had when their positions were
   * stored.
   */
  private resizedContainer(container: Layer, presentSize: Vector): ResizedContainer | null {
    const type = container.get('type')
    if (canContainDesigns(type)) return null
    const was = this.env.space(container)
    const same = Math.abs(was.x - presentSize.x) < 0.001 && Math.abs(was.y - presentSize.y) < 0.001
    return same ? null : { was, is: presentSize, matrix: IDENTITY_MATRIX }
  }

  // ---------------------------------------------------------------- widths and natural sizes

  /** Returns the width that a layer has if its parent doesn't determine it. */
  naturalWidthOf(cell: LayoutCell): number {
    if (cell.isFinal) return cell.width
    if (cell.isTurned || cell.kind === 'GROUP') {
      this.layOutOutsideFlow(cell, null)
      return cell.width
    }
    if (cell.naturalWidth < 0) cell.naturalWidth = this.computeNaturalWidth(cell)
    return cell.naturalWidth
  }

  private computeNaturalWidth(cell: LayoutCell): number {
    const { layer, kind, record } = cell
    let width = record.x
    if (kind === 'TEXT') {
      if (cell.hugsWidth) {
        const text = this.env.text(layer, Number.POSITIVE_INFINITY)
        if (text) return cell.clampSide('x', Math.ceil(text.width - 0.001))
      }
    } else if (cell.hugsWidth) width = this.contentWidth(cell)
    else if (cell.fixedHeight >= 0 && cell.inputs.proportionsConstrained)
      width = cell.proportionalLength('x', cell.fixedHeight)
    return Math.max(MIN_SIDE, cell.clampSide('x', width))
  }

  private contentWidth(cell: LayoutCell): number {
    if (cell.contentMeasure) return cell.contentMeasure.width()
    if (!cell.childCells.length) return cell.record.x
    const { left, right } = cell.padding
    if (!cell.flowChildren.length) return left + right
    this.fixFilledHeights(cell, null)
    if (cell.kind === 'GRID')
      return left + right + GridCells.ofLayoutCell(cell).computeContentWidth((kid) => this.outerWidthOf(kid))
    if (cell.kind === 'COLUMN') {
      let widest = 0
      for (const kid of childrenDecidingSize(cell.flowChildren, 'x'))
        widest = Math.max(widest, this.outerWidthOf(kid))
      return left + right + widest
    }
    let width = left + right + gapOf(cell) * (cell.flowChildren.length - 1)
    for (const kid of cell.flowChildren) width += this.outerWidthOf(kid)
    return width
  }

  private outerWidthOf(kid: LayoutCell): number {
    const width = this.naturalWidthOf(kid)
    return kid.isFinal
      ? kid.outerWidth + groupClampDelta(kid, 'x')
      : width + kid.outerStrokes[0] + kid.outerStrokes[2]
  }

  /**
   * Sets the heights of children that fill the height of their row or column. This happens before the available width
   * is divided, because some widths follow from these heights. `width` is null while the container's own width isn't
   * known.
   */
  private fixFilledHeights(cell: LayoutCell, width: number | null) {
    cell.childrenWidth = -1
    const { kind, inputs, flowChildren, record } = cell
    if ((kind !== 'ROW' && kind !== 'COLUMN') || inputs.stackWrap === 'WRAP') return
    let height: number | null = cell.fixedHeight
    if (height < 0) {
      if (!cell.hugsHeight) height = cell.clampSide('y', record.y)
      else
        height =
          kind === 'ROW' && flowChildren.some(needsHeightInRow)
            ? this.findHuggingRowHeight(cell, width)
            : null
    }
    if (height === null) return
    const { top, bottom } = cell.padding
    const inner = height - top - bottom
    if (kind === 'COLUMN') return this.fixHeightsInColumn(cell, inner)
    for (const kid of flowChildren)
      if (kid.ownAlignment === 'STRETCH' && !kid.isTurned)
        kid.fixHeight(
          Math.max(
            minimumLengthOf(kid, 'y'),
            kid.clampSide('y', inner - kid.outerStrokes[1] - kid.outerStrokes[3]),
          ),
        )
  }

  /**
   * Returns the height of a row that hugs its content and has children whose widths follow from the row's height.
   * Returns null if these children can keep their stored widths.
   */
  private findHuggingRowHeight(cell: LayoutCell, width: number | null): number | null {
    const standing = this.knownRowHeight(cell.flowChildren)
    if (standing !== null) return cell.clampSide('y', standing + cell.padding.top + cell.padding.bottom)
    // Trying heights within a trial would take too long. A row that fills its container gets its height from the
    // container
    if (cell.isTrial || (cell.depth > 0 && fillsParentAlong(cell, 'y'))) return null
    // A wider photo leaves less width for text that fills the row. The text then gets higher and the photo still wider,
    // until no width is left for the text. So the photo keeps its stored width
    if (cell.flowChildren.some(fillsAlongFlow)) return null
    // An instance's record contains its component's width, so the next layout would undo the width that is found here
    if (containsLockedRatioInstance(cell)) return null
    const heightAt = (tall: number) => {
      const same = new LayoutCell(cell.layer, cell.depth, true)
      same.fixedHeight = tall
      this.layOutAtWidth(same, width ?? this.computeNaturalWidth(same))
      return cell.clampSide('y', this.contentHeight(same))
    }
    const natural = heightAt(-1)
    if (Math.abs(natural - cell.record.y) < 0.01) return null
    // Text next to a photo gets higher the wider the photo is, so there may be no height that fits both
    let change = 0
    const height = findFixedPoint(natural, (last) => {
      const next = heightAt(last)
      change = next - last
      return next
    })
    return Math.abs(change) < 0.01 ? height : null
  }

  /** Returns the height of a row if it can be computed before the widths of its children, otherwise null. */
  private knownRowHeight(flow: readonly LayoutCell[]): number | null {
    let most = 0
    for (const kid of childrenDecidingSize(flow, 'y')) {
      const isLine = kid.kind === 'TEXT' && kid.hugsWidth && !fillsAlongFlow(kid)
      if (isLine) this.setWidthWithin(kid, null)
      else if (kid.isTurned || kid.kind === 'GROUP' || kid.hugsHeight || kid.inputs.proportionsConstrained)
        return null
      most = Math.max(most, this.outerHeightOf(kid))
    }
    return most
  }

  /**
   * Sets the heights of children with locked proportions in a column whose width hugs its content. The children's
   * widths follow from their heights, and the width of the column follows from the widths of its children.
   */
  private fixHeightsInColumn(cell: LayoutCell, innerHeight: number) {
    const { flowChildren } = cell
    if (!cell.hugsWidth || !flowChildren.some(needsHeightInColumn)) return
    let free = innerHeight - gapOf(cell) * (flowChildren.length - 1)
    for (const kid of flowChildren) {
      if (fillsAlongFlow(kid)) free -= kid.outerStrokes[1] + kid.outerStrokes[3]
      else if (!stretchesAcrossFlow(kid)) {
        this.setWidthWithin(kid, null)
        free -= this.outerHeightOf(kid)
      }
    }
    const sharesBeside = (used: number) => this.lengthsOfFillingChildren(cell, flowChildren, 'y', free - used)
    const heights = sharesBeside(this.heightOfStretchedChildren(cell, sharesBeside))
    for (const [i, kid] of flowChildren.filter(fillsAlongFlow).entries()) {
      if (!needsHeightInColumn(kid)) continue
      kid.fixHeight(heights[i])
      if (kid.kind !== 'GROUP') continue
      // a group's natural width is that of its content, which may have changed since the width was stored
      this.layOutOutsideFlow(kid, null)
      this.layOutAtWidth(kid, this.widthAtHeight(kid, heights[i]))
    }
  }

  /**
   * Returns how much of a column's height is used by children that are stretched to its width. Their height depends on
   * the column's width. That width, in turn, depends on the height that remains for children with locked proportions.
   * This finds values that fit together, as each layout would otherwise give the column another width.
   */
  private heightOfStretchedChildren(
    cell: LayoutCell,
    sharesBeside: (used: number) => readonly number[],
  ): number {
    const { flowChildren, record } = cell
    const stretched = flowChildren.filter((kid) => stretchesAcrossFlow(kid) && !fillsAlongFlow(kid))
    if (!stretched.length) return 0
    // trials within trials would take too long, so they use the stored heights
    if (cell.isTrial)
      return stretched.reduce((sum, kid) => sum + kid.record.y + kid.outerStrokes[1] + kid.outerStrokes[3], 0)
    const { left, right } = cell.padding
    const usedAt = (width: number) =>
      stretched.reduce((sum, kid) => sum + this.heightAtWidth(kid, width - left - right), 0)
    const deciding = childrenDecidingSize(flowChildren, 'x')
    const others = deciding.filter((kid) => !needsHeightInColumn(kid))
    const least = Math.max(0, ...others.map((kid) => this.outerWidthOf(kid)))
    const fillers = flowChildren.filter(fillsAlongFlow)
    const widthOfPhotos = (heights: readonly number[]) =>
      fillers.reduce((widest, kid, i) => {
        if (!needsHeightInColumn(kid) || !deciding.includes(kid)) return widest
        return Math.max(widest, this.outerWidthAtHeight(kid, heights[i]))
      }, 0)
    const widthFrom = (start: number) =>
      findFixedPoint(start, (last) =>
        cell.clampSide('x', left + right + Math.max(least, widthOfPhotos(sharesBeside(usedAt(last))))),
      )
    const smallest = widthOfPhotos(fillers.map((kid) => minimumLengthOf(kid, 'y'))) + 0.001
    let width = widthFrom(record.x)
    // In a narrow column, the text can be so high that no height is left for photos. A wider column may have room for
    // both, so start again from the width that the photos would have without the text
    if (widthOfPhotos(sharesBeside(usedAt(width))) <= smallest)
      width = widthFrom(left + right + Math.max(least, widthOfPhotos(sharesBeside(0))))
    // if there is no such width either, and so no width for the column, the text's height is ignored
    return width - left - right > Math.max(MIN_SIDE, smallest) ? usedAt(width) : 0
  }

  /** Returns the height that a stretched child needs if its column offers this width. */
  private heightAtWidth(kid: LayoutCell, availableWidth: number): number {
    const same = new LayoutCell(kid.layer, kid.depth, true)
    this.layOutAtWidth(
      same,
      Math.max(
        minimumLengthOf(kid, 'x'),
        kid.clampSide('x', availableWidth - kid.outerStrokes[0] - kid.outerStrokes[2]),
      ),
    )
    return this.naturalHeightOf(same) + kid.outerStrokes[1] + kid.outerStrokes[3]
  }

  /** Returns the width that a child of a column needs at this height, for itself or for a photo inside it. */
  private outerWidthAtHeight(kid: LayoutCell, height: number): number {
    const strokes = kid.outerStrokes[0] + kid.outerStrokes[2]
    if (doesWidthFollowHeight(kid)) return this.widthAtHeight(kid, height) + strokes
    const same = new LayoutCell(kid.layer, kid.depth, true)
    same.fixedHeight = height
    return this.naturalWidthOf(same) + strokes
  }

  private widthAtHeight(kid: LayoutCell, height: number): number {
    return Math.max(MIN_SIDE, kid.clampSide('x', kid.proportionalLength('x', height)))
  }

  layOutAtWidth(cell: LayoutCell, width: number) {
    const { kind } = cell
    if (kind === 'GROUP') this.layOutOutsideFlow(cell, null)
    // Parents set the same width several times. Without this check, the time would double with each level of nested
    // columns
    if (cell.childrenWidth === width) return
    cell.width = width
    // a child with locked proportions may get another width now than when its height was computed
    cell.naturalHeight = -1
    if (!hasFlowLayout(cell) || cell.contentMeasure) return
    this.fixFilledHeights(cell, width)
    const { left, right } = cell.padding
    const inner = width - left - right
    if (kind === 'ROW') this.setWidthsInRow(cell, inner)
    else if (kind === 'COLUMN') this.setWidthsInColumn(cell, inner)
    else {
      const grid = GridCells.ofLayoutCell(cell)
      grid.sizeColumns(inner, (kid) => this.outerWidthOf(kid))
      for (const kid of cell.flowChildren)
        this.setWidthWithin(kid, growsInFlow(kid) ? grid.cellWidthOf(kid) : null)
    }
    cell.childrenWidth = width
  }

  /**
   * Sets a child's width. `room` is the available width, including strokes outside the child's box. If it is null, the
   * child gets its natural width.
   */
  private setWidthWithin(kid: LayoutCell, room: number | null) {
    if (kid.isTurned || (kid.kind === 'GROUP' && room === null)) {
      this.naturalWidthOf(kid)
      return
    }
    const width =
      room === null
        ? this.naturalWidthOf(kid)
        : Math.max(
            minimumLengthOf(kid, 'x'),
            kid.clampSide('x', room - kid.outerStrokes[0] - kid.outerStrokes[2]),
          )
    this.layOutAtWidth(kid, width)
  }

  private setWidthsInColumn(cell: LayoutCell, innerWidth: number) {
    const { flowChildren } = cell
    const give = (kid: LayoutCell) => this.setWidthWithin(kid, stretchesAcrossFlow(kid) ? innerWidth : null)
    // children whose width depends on their height come last, when it is known how much height the others leave
    const waiting = new Set(
      cell.hugsHeight && cell.fixedHeight < 0 ? [] : flowChildren.filter(needsHeightInColumn),
    )
    for (const kid of flowChildren) if (!waiting.has(kid)) give(kid)
    if (!waiting.size) return
    const { top, bottom } = cell.padding
    const height = cell.fixedHeight < 0 ? cell.clampSide('y', cell.record.y) : cell.fixedHeight
    const heights = this.heightsOfFillingChildren(cell, height - top - bottom)
    for (const [i, kid] of flowChildren.filter(fillsAlongFlow).entries()) {
      if (!waiting.has(kid)) continue
      kid.fixHeight(heights[i])
      give(kid)
    }
  }

  private setWidthsInRow(cell: LayoutCell, innerWidth: number) {
    const gap = gapOf(cell)
    const { flowChildren } = cell
    if (cell.inputs.stackWrap === 'WRAP') {
      cell.lines = [0]
      let used = 0
      for (let i = 0; i < flowChildren.length; i++) {
        const kid = flowChildren[i]
        const least = fillsAlongFlow(kid)
          ? Math.max(minimumLengthOf(kid, 'x'), kid.clampSide('x', 0)) +
            kid.outerStrokes[0] +
            kid.outerStrokes[2]
          : this.outerWidthOf(kid)
        const first = i === cell.lines[cell.lines.length - 1]
        if (!first && used + gap + least > innerWidth + 0.001) {
          cell.lines.push(i)
          used = least
        } else used += first ? least : gap + least
      }
    }
    for (const line of flowLinesOf(cell)) {
      let free = innerWidth - gap * (line.length - 1)
      for (const kid of line)
        free -= fillsAlongFlow(kid) ? kid.outerStrokes[0] + kid.outerStrokes[2] : this.outerWidthOf(kid)
      const widths = this.lengthsOfFillingChildren(cell, line, 'x', free)
      let next = 0
      for (const kid of line) {
        if (fillsAlongFlow(kid)) this.layOutAtWidth(kid, widths[next++])
        else this.setWidthWithin(kid, null)
      }
    }
  }

  /** Returns the lengths of the children that fill the free space of a line, in the order of the children. */
  private lengthsOfFillingChildren(
    cell: LayoutCell,
    line: readonly LayoutCell[],
    axis: 'x' | 'y',
    freeSpace: number,
  ): readonly number[] {
    if (!line.some(fillsAlongFlow)) return NO_SHARES
    const fillers = line.filter(fillsAlongFlow)
    const limits = fillers.map((kid) => flexItemOf(kid, axis))
    const hugs = (each: LayoutCell) => (axis === 'x' ? each.hugsWidth : each.hugsHeight)
    if (hugs(cell)) {
      const naturals = fillers.map((kid) =>
        axis === 'x' ? this.naturalWidthOf(kid) : this.naturalHeightOf(kid),
      )
      if (doNaturalLengthsFit(freeSpace, naturals)) return naturals
      // A child that fits its content gets at least the length that its content needs. Otherwise the next layout would
      // add the missing length, and the container would grow each time
      const isWider = naturals.reduce((sum, side) => sum + side, 0) < freeSpace
      for (const [i, kid] of fillers.entries())
        if (isWider && hugs(kid)) limits[i].min = Math.max(limits[i].min, naturals[i])
    }
    return distributeSpace(freeSpace, limits)
  }

  /** Returns the height that a layer has if its parent doesn't determine it. The layer's width must be set before. */
  naturalHeightOf(cell: LayoutCell): number {
    if (cell.isFinal) return cell.height
    if (cell.naturalHeight < 0) cell.naturalHeight = this.computeNaturalHeight(cell)
    return cell.naturalHeight
  }

  private computeNaturalHeight(cell: LayoutCell): number {
    const { layer, kind, record, width } = cell
    let height = record.y
    if (kind === 'TEXT') {
      if (cell.hugsHeight) {
        const text = this.env.text(layer, width)
        if (text) height = Math.ceil(text.height - 0.001)
      }
    } else if (cell.hugsHeight) height = this.contentHeight(cell)
    else if (cell.inputs.proportionsConstrained) height = cell.proportionalLength('y', width)
    const limited = cell.clampSide('y', height)
    return cell.inputs.type === 'LINE' ? limited : Math.max(MIN_SIDE, limited)
  }

  private contentHeight(cell: LayoutCell): number {
    if (cell.contentMeasure) return cell.contentMeasure.height(cell.width)
    if (!cell.childCells.length) return cell.record.y
    const { top, bottom } = cell.padding
    if (!cell.flowChildren.length) return top + bottom
    if (cell.kind === 'GRID')
      return (
        top + bottom + GridCells.ofLayoutCell(cell).computeContentHeight((kid) => this.outerHeightOf(kid))
      )
    if (cell.kind === 'COLUMN') {
      let height = top + bottom + gapOf(cell) * (cell.flowChildren.length - 1)
      for (const kid of cell.flowChildren) height += this.outerHeightOf(kid)
      return height
    }
    const lines = flowLinesOf(cell)
    let height = top + bottom + lineGapOf(cell) * (lines.length - 1)
    for (const line of lines) height += this.lineHeight(cell, line)
    return height
  }

  private outerHeightOf(kid: LayoutCell): number {
    const height = this.naturalHeightOf(kid)
    return kid.isFinal
      ? kid.outerHeight + groupClampDelta(kid, 'y')
      : height + kid.outerStrokes[1] + kid.outerStrokes[3]
  }

  private lineHeight(cell: LayoutCell, line: readonly LayoutCell[]): number {
    let height = 0
    let above = 0
    let below = 0
    for (const kid of childrenDecidingSize(line, 'y')) {
      const room = this.outerHeightOf(kid)
      if (childAlignmentOf(cell, kid) === 'BASELINE') {
        const baseline = this.naturalBaseline(kid)
        above = Math.max(above, baseline)
        below = Math.max(below, room - baseline)
      } else height = Math.max(height, room)
    }
    return Math.max(height, above + below)
  }

  private naturalBaseline(kid: LayoutCell): number {
    if (kid.kind === 'TEXT') {
      const text = this.env.text(kid.layer, kid.width)
      if (text) return text.baseline + kid.outerStrokes[1]
    }
    if (kid.isFinal || !hasFlowLayout(kid)) return this.outerHeightOf(kid)
    if (kid.contentMeasure)
      return kid.outerStrokes[1] + kid.contentMeasure.baseline(kid.width, this.naturalHeightOf(kid))
    this.layOutAtHeight(kid, this.naturalHeightOf(kid))
    return this.baselineOf(kid)
  }

  /**
   * Returns the distance from the top of a laid-out layer (including its outer strokes) to its first baseline. A layer
   * without a baseline is aligned by its bottom edge.
   */
  private baselineOf(kid: LayoutCell): number {
    if (kid.isTurned) return kid.outerHeight
    if (kid.kind === 'TEXT') {
      const text = this.env.text(kid.layer, kid.width)
      if (text) return kid.outerStrokes[1] + text.baseline + topOfTextLines(kid, text.height)
    }
    if (kid.contentMeasure) return kid.outerStrokes[1] + kid.contentMeasure.baseline(kid.width, kid.height)
    // as in CSS, this is the baseline of the first child that is aligned to the baseline, or else of the first child
    const first =
      hasFlowLayout(kid) &&
      (kid.flowChildren.find((each) => childAlignmentOf(kid, each) === 'BASELINE') ?? kid.flowChildren[0])
    return first ? kid.outerStrokes[1] + first.y + this.baselineOf(first) : kid.outerHeight
  }

  // ---------------------------------------------------------------- heights and positions

  layOutAtHeight(cell: LayoutCell, height: number) {
    if (cell.kind === 'GROUP') return this.stretchGroup(cell, height)
    cell.height = height
    if (cell.kind === 'TEXT' || !cell.childCells.length) return
    if (cell.kind === 'ROW') this.placeRows(cell)
    else if (cell.kind === 'COLUMN') this.placeColumn(cell)
    else if (cell.kind === 'GRID') this.placeGrid(cell)
    const flows = cell.kind !== 'BOX'
    if (flows && cell.flowChildren.length === cell.childCells.length) return
    const placed = flows && new Set(cell.flowChildren)
    const frame = this.resizedContainer(cell.layer, { x: cell.width, y: cell.height })
    for (const kid of cell.childCells) {
      if (placed && placed.has(kid)) continue
      this.layOutOutsideFlow(kid, frame)
      this.place(kid)
    }
  }

  private setHeightWithin(kid: LayoutCell, room: number | null) {
    if (kid.isFinal && kid.kind !== 'GROUP') return
    const height =
      room === null
        ? this.naturalHeightOf(kid)
        : Math.max(
            minimumLengthOf(kid, 'y'),
            kid.clampSide('y', room - kid.outerStrokes[1] - kid.outerStrokes[3]),
          )
    this.layOutAtHeight(kid, height)
  }

  private positionChild(kid: LayoutCell, x: number, y: number) {
    kid.moveTo(x, y)
    this.place(kid)
  }

  private placeRows(cell: LayoutCell) {
    const { top, bottom } = cell.padding
    const inner = cell.height - top - bottom
    if (cell.inputs.stackWrap !== 'WRAP') return this.placeLine(cell, cell.flowChildren, top, inner)
    const lines = flowLinesOf(cell)
    const heights = lines.map((line) => this.lineHeight(cell, line))
    const used = heights.reduce((sum, height) => sum + height, 0)
    const block = justifyItems(alignContentOf(cell), inner, used, lines.length, lineGapOf(cell))
    let y = top + block.start
    for (const [i, line] of lines.entries()) {
      this.placeLine(cell, line, y, heights[i])
      y += heights[i] + block.gap
    }
  }

  private placeLine(cell: LayoutCell, line: readonly LayoutCell[], y: number, height: number) {
    const { left, right } = cell.padding
    let rooms = 0
    let deepest = 0
    for (const kid of line) {
      this.setHeightWithin(kid, stretchesAcrossFlow(kid) ? height : null)
      rooms += kid.outerWidth
      if (childAlignmentOf(cell, kid) === 'BASELINE') deepest = Math.max(deepest, this.baselineOf(kid))
    }
    const along = justifyItems(
      mainAlignmentOf(cell),
      cell.width - left - right,
      rooms,
      line.length,
      gapOf(cell),
    )
    let x = left + along.start
    for (const kid of line) {
      const align = childAlignmentOf(cell, kid)
      const down =
        align === 'BASELINE'
          ? deepest - this.baselineOf(kid)
          : (height - kid.outerHeight) * spaceShareBefore(align)
      this.positionChild(kid, x, y + down)
      x += kid.outerWidth + along.gap
    }
  }

  private placeColumn(cell: LayoutCell) {
    const { left, top, right, bottom } = cell.padding
    const inner = cell.height - top - bottom
    const gap = gapOf(cell)
    const { flowChildren } = cell
    // In some rows, a column gets its width before its height is known. A photo in it must not exceed that width: the
    // column would get wider with each layout, and the text next to it narrower
    const isInRow = cell.depth > 0 && layoutKindOf(cell.layer.parent!) === 'ROW'
    const isLate =
      isInRow && cell.hugsWidth && cell.fixedHeight < 0 && stretchesAcrossFlow(cell) && !fillsAlongFlow(cell)
    const heights = this.heightsOfFillingChildren(cell, inner)
    let next = 0
    let rooms = 0
    for (const kid of flowChildren) {
      if (fillsAlongFlow(kid)) {
        const height = heights[next++]
        if (doesWidthFollowHeight(kid)) {
          const width = this.widthAtHeight(kid, height)
          const room = cell.width - left - right - kid.outerStrokes[0] - kid.outerStrokes[2]
          this.layOutAtWidth(kid, isLate ? Math.min(width, Math.max(MIN_SIDE, room)) : width)
          cell.childrenWidth = -1
        }
        this.layOutAtHeight(kid, height)
      } else this.setHeightWithin(kid, null)
      rooms += kid.outerHeight
    }
    const along = justifyItems(mainAlignmentOf(cell), inner, rooms, flowChildren.length, gap)
    let y = top + along.start
    for (const kid of flowChildren) {
      const across = cell.width - left - right - kid.outerWidth
      this.positionChild(kid, left + across * spaceShareBefore(childAlignmentOf(cell, kid)), y)
      y += kid.outerHeight + along.gap
    }
  }

  /** Returns the heights of the children that fill the free height of a column, in the order of the children. */
  private heightsOfFillingChildren(cell: LayoutCell, innerHeight: number): readonly number[] {
    const { flowChildren } = cell
    let free = innerHeight - gapOf(cell) * (flowChildren.length - 1)
    for (const kid of flowChildren)
      free -= fillsAlongFlow(kid) ? kid.outerStrokes[1] + kid.outerStrokes[3] : this.outerHeightOf(kid)
    return this.lengthsOfFillingChildren(cell, flowChildren, 'y', free)
  }

  private placeGrid(cell: LayoutCell) {
    const { left, top, bottom } = cell.padding
    const grid = GridCells.ofLayoutCell(cell)
    grid.sizeRows(cell.height - top - bottom, (kid) => this.outerHeightOf(kid))
    const across = spaceShareBefore(mainAlignmentOf(cell))
    for (const kid of cell.flowChildren) {
      const box = grid.cellsBoxOf(kid)
      this.setHeightWithin(kid, stretchesAcrossFlow(kid) ? box.height : null)
      const x = left + box.x + (box.width - kid.outerWidth) * across
      this.positionChild(
        kid,
        x,
        top + box.y + (box.height - kid.outerHeight) * spaceShareBefore(childAlignmentOf(cell, kid)),
      )
    }
  }

  // ---------------------------------------------------------------- layers that no auto layout positions

  private layOutOutsideFlow(cell: LayoutCell, resized: ResizedContainer | null) {
    if (cell.isFinal) return
    if (cell.kind === 'GROUP') this.fitGroupToContent(cell, resized)
    else if (resized && !cell.layer.node.doc.draggedLayers?.has(cell.layer)) this.follow(cell, resized)
    else this.size(cell, null, null)
    if (cell.kind === 'TEXT' && !this.env.isTextPositioned(cell.layer)) cell.keepAlignedSideInPlace()
    cell.isFinal = true
  }

  private size(cell: LayoutCell, width: number | null, height: number | null) {
    if (height !== null && !cell.hugsHeight) cell.fixedHeight = cell.clampSide('y', height)
    const wide =
      width === null || cell.hugsWidth ? this.computeNaturalWidth(cell) : cell.clampSide('x', width)
    // an empty text has a width of 0, so the minimum width doesn't apply to it
    this.layOutAtWidth(cell, cell.kind === 'TEXT' && cell.hugsWidth ? wide : Math.max(MIN_SIDE, wide))
    const high =
      height === null || cell.hugsHeight ? this.computeNaturalHeight(cell) : cell.clampSide('y', height)
    this.layOutAtHeight(cell, cell.inputs.type === 'LINE' ? high : Math.max(MIN_SIDE, high))
  }

  /** Applies a child's constraints after its container has changed its size. */
  private follow(cell: LayoutCell, { was, is, matrix }: ResizedContainer) {
    const { layer, record } = cell
    const full = matrix === IDENTITY_MATRIX ? cell.transform : multiply(matrix, cell.transform)
    const box = transformedBounds(full, 0, 0, record.x, record.y)
    const across = applyConstraint(layer.get('horizontalConstraint') ?? 'MIN', box.x, box.width, was.x, is.x)
    const down = applyConstraint(layer.get('verticalConstraint') ?? 'MIN', box.y, box.height, was.y, is.y)
    const upright = Math.abs(full.m01) < 1e-9 && Math.abs(full.m10) < 1e-9
    const quarter = isRotatedByQuarter(full)
    let x = across.start
    let y = down.start
    if (upright || quarter) {
      const wider = box.width > 0 ? across.length / box.width : 1
      const higher = box.height > 0 ? down.length / box.height : 1
      const width = record.x * (upright ? wider : higher)
      const height = record.y * (upright ? higher : wider)
      const isWide = width === record.x || cell.followsVariable('WIDTH')
      const isHigh = height === record.y || cell.followsVariable('HEIGHT')
      this.size(cell, isWide ? null : width, isHigh ? null : height)
    } else {
      this.size(cell, null, null)
      x += (across.length - box.width) / 2
      y += (down.length - box.height) / 2
    }
    // A text that hugs its characters is positioned with its stored size here. `keepAlignedSideInPlace` corrects the
    // position afterwards.
    const isText = cell.kind === 'TEXT'
    const [wide, high] = [isText && cell.hugsWidth, isText && cell.hugsHeight]
    const now = transformedBounds(full, 0, 0, wide ? record.x : cell.width, high ? record.y : cell.height)
    const moved = { ...full, m02: full.m02 + x - now.x, m12: full.m12 + y - now.y }
    cell.transform = matrix === IDENTITY_MATRIX ? moved : multiply(invert(matrix), moved)
  }

  /**
   * Makes a group exactly as large as the box around its children, including hidden ones, and moves the group's origin
   * to that box.
   */
  private fitGroupToContent(cell: LayoutCell, frame: ResizedContainer | null) {
    cell.width = cell.record.x
    cell.height = cell.record.y
    if (!cell.childCells.length) return this.storeOffset(cell, 0, 0)
    const own = frame && { ...frame, matrix: multiply(frame.matrix, cell.transform) }
    let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity]
    for (const kid of cell.childCells) {
      this.layOutOutsideFlow(kid, own)
      const box = transformedBounds(kid.transform, 0, 0, kid.width, kid.height)
      x0 = Math.min(x0, box.x)
      y0 = Math.min(y0, box.y)
      x1 = Math.max(x1, box.x + box.width)
      y1 = Math.max(y1, box.y + box.height)
    }
    if (Math.abs(x0) > 0.001 && isOriginFixed(cell, 'X_POSITION')) x0 = 0
    if (Math.abs(y0) > 0.001 && isOriginFixed(cell, 'Y_POSITION')) y0 = 0
    // Records store 32-bit numbers. A shift below their precision would be found and stored again with every layout
    const shifted = Math.abs(x0) > 0.001 || Math.abs(y0) > 0.001
    if (shifted) {
      for (const kid of cell.childCells) {
        const t = kid.transform
        kid.transform = { ...t, m02: t.m02 - x0, m12: t.m12 - y0 }
      }
      const origin = transformPoint(cell.transform, x0, y0)
      cell.transform = { ...cell.transform, m02: origin.x, m12: origin.y }
    }
    this.storeOffset(cell, shifted ? x0 : 0, shifted ? y0 : 0)
    for (const kid of cell.childCells) this.place(kid)
    cell.width = Math.max(MIN_SIDE, x1 - x0)
    cell.height = Math.max(0, y1 - y0)
    cell.contentSize = { x: cell.width, y: cell.height }
  }

  /** Sets the height of a group that fills its row, column or cell, and scales its children to the group's new size. */
  private stretchGroup(group: LayoutCell, height: number) {
    const { contentSize } = group
    group.height = height
    if (!contentSize || (group.width === contentSize.x && height === contentSize.y)) return
    // A group can't get so small that its children would lose their proportions. When there is enough space again, they
    // look as before
    const least = (axis: 'x' | 'y') => contentSize[axis] * Math.min(1, MIN_SIDE / shortestSideIn(group, axis))
    const width = (group.width = Math.max(group.width, least('x')))
    group.height = Math.max(height, least('y'))
    const sx = width / contentSize.x
    const sy = contentSize.y > 0 ? group.height / contentSize.y : 1
    for (const kid of group.childCells) {
      const m = kid.transform
      const old = { x: kid.width, y: kid.height }
      const across = Math.hypot(m.m00 * sx, m.m10 * sy) / (Math.hypot(m.m00, m.m10) || 1)
      const down = Math.hypot(m.m01 * sx, m.m11 * sy) / (Math.hypot(m.m01, m.m11) || 1)
      this.layOutAtWidth(kid, Math.max(MIN_SIDE, old.x * across))
      this.layOutAtHeight(kid, old.y === 0 ? 0 : Math.max(MIN_SIDE, old.y * down))
      const x = (m.m00 * old.x + m.m01 * old.y) / 2 + m.m02
      const y = (m.m10 * old.x + m.m11 * old.y) / 2 + m.m12
      kid.transform = {
        ...m,
        m02: x * sx - (m.m00 * kid.width + m.m01 * kid.height) / 2,
        m12: y * sy - (m.m10 * kid.width + m.m11 * kid.height) / 2,
      }
      this.place(kid)
    }
    group.contentSize = { x: width, y: group.height }
  }
}

/**
 * Returns by how much the minimum or maximum size of a group changes its length. 0 if the group doesn't fill its row,
 * column or cell.
 */
function groupClampDelta(child: LayoutCell, axis: 'x' | 'y'): number {
  const { minSize, maxSize } = child.inputs
  if (child.kind !== 'GROUP' || !(minSize || maxSize)) return 0
  if (!fillsParentAlong(child, axis)) return 0
  const side = axis === 'x' ? child.width : child.height
  return child.clampSide(axis, side) - side
}

/** Whether a layer fills its row, column or grid along an axis. */
function fillsParentAlong(kid: LayoutCell, axis: 'x' | 'y'): boolean {
  const isAlong = (layoutKindOf(kid.layer.parent!) === 'COLUMN') === (axis === 'y')
  return isAlong ? fillsAlongFlow(kid) : stretchesAcrossFlow(kid)
}

/**
 * Returns the length of the shortest side on an axis among all layers in a group. Sides of length 0, such as a line's
 * height, don't count.
 */
function shortestSideIn({ childCells }: LayoutCell, axis: 'x' | 'y'): number {
  let shortest = Number.POSITIVE_INFINITY
  for (const kid of childCells) {
    const isOnSide = kid.transform.m00 === 0
    const own = isOnSide === (axis === 'x') ? 'y' : 'x'
    const side = kid.kind === 'GROUP' ? shortestSideIn(kid, own) : own === 'x' ? kid.width : kid.height
    if (side > 0) shortest = Math.min(shortest, side)
  }
  return shortest
}
