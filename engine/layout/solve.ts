import { canContainDesigns } from '../../src/shared/document/kinds.ts'
import {
  boundsOf,
  IDENTITY_MATRIX,
  invert,
  multiply,
  transformPoint,
} from '../../src/shared/geometry/matrix.ts'
import type { Matrix, Vector } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { Cell, kindOf } from './cell.ts'
import { constrain, isQuarterTurned } from './constraints.ts'
import { LEAST, shareRoom, spread, steady } from './flow.ts'
import { GridCells } from './grid-cells.ts'
import {
  alignOf,
  blockAlign,
  decisive,
  fillerOf,
  fillsAlong,
  followsHeight,
  gapOf,
  grows,
  hasFollowingInstance,
  isFlow,
  justifyOf,
  keepsNatural,
  leastOf,
  lineGapOf,
  linesOf,
  shareOf,
  stretches,
  textTop,
  waitsAcross,
  waitsForHeight,
} from './sides.ts'

export interface Environment {
  /** Measures a text that is broken into lines of this width. Returns null if the text keeps its stored box. */
  text(layer: Layer, width: number): { width: number; height: number; baseline: number } | null
  /**
   * Whether the write in progress sets a text's position itself. The text then stays there, although its box may
   * change.
   */
  isPut(text: Layer): boolean
  /**
   * Returns the size of a container for which the positions of its children are stored. If it differs from the present
   * size, the children's constraints are applied.
   */
  space(container: Layer): Vector
  /** Receives the computed size and position of a layer. */
  place(layer: Layer, size: Vector, transform: Matrix): void
  /** Receives the distance between a group's stored origin and the top left corner of its content. */
  fit(group: Layer, x: number, y: number): void
}

const NO_SHARES: readonly number[] = []

/**
 * A container that has changed its size, so that the constraints of its children must be applied. `was` is the size for
 * which their positions are stored, `presentSize` the present one. `matrix` converts the coordinates of a group in the container
 * to those of the container.
 */
interface ResizedContainer {
  was: Vector
  is: Vector
  matrix: Matrix
}

/**
 * Whether a group's origin can't move to the top left corner of its content, because a variable determines a
 * coordinate. If it is a child's coordinate, the group would move further with each layout; if it is the group's own,
 * the group would jump back.
 */
const isOriginFixed = (group: Cell, field: 'X_POSITION' | 'Y_POSITION') =>
  group.isBound(field) ||
  (group.turned && group.isBound(field === 'X_POSITION' ? 'Y_POSITION' : 'X_POSITION')) ||
  group.kids.some((kid) => kid.isBound(field))

/**
 * Computes the layout of a tree of layers. The result depends only on the records, not on earlier layouts. Widths come
 * first, from the parents to their children, because the height of a text depends on its width. Heights and positions
 * follow.
 */
export class Solver {
  /**
   * Keeps one layout cell in memory after each layout. If none were left, the JavaScript engine would discard the
   * compiled code for such objects.
   */
  private last: Cell | null = null
  /**
   * Layers that are nested too deeply to be laid out together with their ancestors. Their content is laid out
   * afterwards.
   */
  private readonly cut = new Set<Layer>()

  constructor(private readonly env: Environment) {}

  /** Returns the distance from the top of a container with this size to its first baseline. */
  firstBaseline(container: Layer, width: number, height: number): number {
    const cell = new Cell(container)
    this.setWidth(cell, width)
    this.setHeight(cell, height)
    return this.baselineOf(cell)
  }

  /** Returns the width that a container needs for its content. */
  naturalWidth(container: Layer): number {
    return this.widthOf(new Cell(container))
  }
  /** Returns the height that a container with this width needs for its content. */
  naturalHeight(container: Layer, width: number): number {
    const cell = new Cell(container)
    this.setWidth(cell, width)
    return this.heightOf(cell)
  }

  /** Lays out all descendants of a container whose own size is final. */
  inside(container: Layer) {
    this.layOutInside(container)
    if (this.cut.size) this.layOutCut()
  }

  private layOutInside(container: Layer) {
    const cell = new Cell(container)
    this.last = cell
    cell.tall = container.laid.size.y
    this.setWidth(cell, container.laid.size.x)
    this.setHeight(cell, container.laid.size.y)
  }

  /**
   * Lays out a layer that no auto layout positions, and its descendants. `container` is its parent, or null if that is
   * a page.
   */
  alone(layer: Layer, container: Layer | null) {
    this.layOutAlone(layer, container)
    if (this.cut.size) this.layOutCut()
  }

  private layOutAlone(layer: Layer, container: Layer | null) {
    const cell = new Cell(layer)
    this.last = cell
    this.settleFree(cell, container && this.frameOf(container, container.laid.size))
    this.place(cell)
  }

  private layOutCut() {
    // the loop also visits layers that are added while it runs
    for (const layer of this.cut) {
      this.cut.delete(layer)
      if (kindOf(layer) === 'GROUP') this.layOutAlone(layer, null)
      else this.layOutInside(layer)
    }
  }

  private place(cell: Cell) {
    // a trial only tests a size, so its result isn't stored
    if (cell.isTrial) return
    const { layer, width, height, transform } = cell
    const { size } = layer.laid
    if (cell.isCut) this.cut.add(layer)
    this.env.place(layer, size.x === width && size.y === height ? size : { x: width, y: height }, transform)
  }

  private fit(group: Cell, x: number, y: number) {
    if (!group.isTrial) this.env.fit(group.layer, x, y)
  }

  /**
   * Returns what is needed to apply the constraints of a container's children. Null if nothing changes: on a page, in a
   * section, or if the container still has the size for which their positions are stored.
   */
  private frameOf(container: Layer, presentSize: Vector): ResizedContainer | null {
    const type = container.get('type')
    if (canContainDesigns(type)) return null
    const was = this.env.space(container)
    const same = Math.abs(was.x - presentSize.x) < 0.001 && Math.abs(was.y - presentSize.y) < 0.001
    return same ? null : { was, is: presentSize, matrix: IDENTITY_MATRIX }
  }

  // ---------------------------------------------------------------- widths and natural sizes

  /** Returns the width that a layer has if its parent doesn't determine it. */
  widthOf(cell: Cell): number {
    if (cell.settled) return cell.width
    if (cell.turned || cell.kind === 'GROUP') {
      this.settleFree(cell, null)
      return cell.width
    }
    if (cell.naturalWidth < 0) cell.naturalWidth = this.ownWidth(cell)
    return cell.naturalWidth
  }

  private ownWidth(cell: Cell): number {
    const { layer, kind, record } = cell
    let width = record.x
    if (kind === 'TEXT') {
      if (cell.hugsWidth) {
        const text = this.env.text(layer, Number.POSITIVE_INFINITY)
        if (text) return cell.limit('x', Math.ceil(text.width - 0.001))
      }
    } else if (cell.hugsWidth) width = this.contentWidth(cell)
    else if (cell.tall >= 0 && cell.inputs.proportionsConstrained) width = cell.proportional('x', cell.tall)
    return Math.max(LEAST, cell.limit('x', width))
  }

  private contentWidth(cell: Cell): number {
    if (cell.inside) return cell.inside.width()
    if (!cell.kids.length) return cell.record.x
    const { left, right } = cell.padding
    if (!cell.flow.length) return left + right
    this.noteHeights(cell, null)
    if (cell.kind === 'GRID') return left + right + GridCells.of(cell).contentWidth((kid) => this.roomX(kid))
    if (cell.kind === 'COLUMN') {
      let widest = 0
      for (const kid of decisive(cell.flow, 'x')) widest = Math.max(widest, this.roomX(kid))
      return left + right + widest
    }
    let width = left + right + gapOf(cell) * (cell.flow.length - 1)
    for (const kid of cell.flow) width += this.roomX(kid)
    return width
  }

  private roomX(kid: Cell): number {
    const width = this.widthOf(kid)
    return kid.settled ? kid.roomX + groupLimitDifference(kid, 'x') : width + kid.outer[0] + kid.outer[2]
  }

  /**
   * Sets the heights of children that fill the height of their row or column. This happens before the widths are
   * divided, as some widths follow from these heights. `width` is null while the container's own width isn't known.
   */
  private noteHeights(cell: Cell, width: number | null) {
    cell.childrenWidth = -1
    const { kind, inputs, flow, record } = cell
    if ((kind !== 'ROW' && kind !== 'COLUMN') || inputs.stackWrap === 'WRAP') return
    let height: number | null = cell.tall
    if (height < 0) {
      if (!cell.hugsHeight) height = cell.limit('y', record.y)
      else height = kind === 'ROW' && flow.some(waitsAcross) ? this.huggedHeight(cell, width) : null
    }
    if (height === null) return
    const { top, bottom } = cell.padding
    const inner = height - top - bottom
    if (kind === 'COLUMN') return this.noteShares(cell, inner)
    for (const kid of flow)
      if (kid.self === 'STRETCH' && !kid.turned)
        kid.setTall(Math.max(leastOf(kid, 'y'), kid.limit('y', inner - kid.outer[1] - kid.outer[3])))
  }

  /**
   * Returns the height of a row that fits its content, if the widths of some children follow from that height. Returns
   * null if these children can keep their stored widths.
   */
  private huggedHeight(cell: Cell, width: number | null): number | null {
    const standing = this.standingHeight(cell.flow)
    if (standing !== null) return cell.limit('y', standing + cell.padding.top + cell.padding.bottom)
    // Trying heights within a trial would take too long. A row that fills its container gets its height from the
    // container
    if (cell.isTrial || (cell.depth > 0 && fillsParentAlong(cell, 'y'))) return null
    // A wider photo leaves less width for text that fills the row. The text then gets higher and the photo still wider,
    // until no width is left for the text. So the photo keeps its stored width
    if (cell.flow.some(fillsAlong)) return null
    // An instance's record contains its component's width, so the next layout would undo the width that is found here
    if (hasFollowingInstance(cell)) return null
    const heightAt = (tall: number) => {
      const same = new Cell(cell.layer, cell.depth, true)
      same.tall = tall
      this.setWidth(same, width ?? this.ownWidth(same))
      return cell.limit('y', this.contentHeight(same))
    }
    const natural = heightAt(-1)
    if (Math.abs(natural - cell.record.y) < 0.01) return null
    // Text next to a photo gets higher the wider the photo is, so there may be no height that fits both
    let change = 0
    const height = steady(natural, (last) => {
      const next = heightAt(last)
      change = next - last
      return next
    })
    return Math.abs(change) < 0.01 ? height : null
  }

  /** Returns the height of a row if it can be computed before the widths of its children, otherwise null. */
  private standingHeight(flow: readonly Cell[]): number | null {
    let most = 0
    for (const kid of decisive(flow, 'y')) {
      const isLine = kid.kind === 'TEXT' && kid.hugsWidth && !fillsAlong(kid)
      if (isLine) this.giveWidth(kid, null)
      else if (kid.turned || kid.kind === 'GROUP' || kid.hugsHeight || kid.inputs.proportionsConstrained)
        return null
      most = Math.max(most, this.roomY(kid))
    }
    return most
  }

  /**
   * Sets the heights of children with locked proportions in a column that is as wide as its widest child. Their widths
   * follow from their share of the column's height, and the column's width follows from theirs.
   */
  private noteShares(cell: Cell, innerHeight: number) {
    const { flow } = cell
    if (!cell.hugsWidth || !flow.some(waitsForHeight)) return
    let free = innerHeight - gapOf(cell) * (flow.length - 1)
    for (const kid of flow) {
      if (fillsAlong(kid)) free -= kid.outer[1] + kid.outer[3]
      else if (!stretches(kid)) {
        this.giveWidth(kid, null)
        free -= this.roomY(kid)
      }
    }
    const sharesBeside = (used: number) => this.shares(cell, flow, 'y', free - used)
    const heights = sharesBeside(this.stretchedHeight(cell, sharesBeside))
    for (const [i, kid] of flow.filter(fillsAlong).entries()) {
      if (!waitsForHeight(kid)) continue
      kid.setTall(heights[i])
      if (kid.kind !== 'GROUP') continue
      // a group's natural width is that of its content, which may have changed since the width was stored
      this.settleFree(kid, null)
      this.setWidth(kid, this.widthBy(kid, heights[i]))
    }
  }

  /**
   * Returns how much of a column's height is used by children that are stretched across it. Their height depends on the
   * column's width. That width depends on the height that remains for children with locked proportions. Both must fit
   * together, or each layout would give the column another width.
   */
  private stretchedHeight(cell: Cell, sharesBeside: (used: number) => readonly number[]): number {
    const { flow, record } = cell
    const stretched = flow.filter((kid) => stretches(kid) && !fillsAlong(kid))
    if (!stretched.length) return 0
    // trials within trials would take too long, so they use the stored heights
    if (cell.isTrial)
      return stretched.reduce((sum, kid) => sum + kid.record.y + kid.outer[1] + kid.outer[3], 0)
    const { left, right } = cell.padding
    const usedAt = (width: number) =>
      stretched.reduce((sum, kid) => sum + this.roomWithin(kid, width - left - right), 0)
    const others = decisive(flow, 'x').filter((kid) => !followsHeight(kid))
    const least = Math.max(0, ...others.map((kid) => this.roomX(kid)))
    const fillers = flow.filter(fillsAlong)
    const width = steady(record.x, (last) => {
      const heights = sharesBeside(usedAt(last))
      const rooms = fillers.map((kid, i) =>
        followsHeight(kid) ? this.widthBy(kid, heights[i]) + kid.outer[0] + kid.outer[2] : 0,
      )
      return cell.limit('x', left + right + Math.max(least, ...rooms))
    })
    // if a high text leaves no width for the column, the text's height is ignored
    return width - left - right > LEAST + 0.001 ? usedAt(width) : 0
  }

  /** Returns the height that a stretched child needs if its column offers this width. */
  private roomWithin(kid: Cell, availableWidth: number): number {
    const same = new Cell(kid.layer, kid.depth, true)
    this.setWidth(
      same,
      Math.max(leastOf(kid, 'x'), kid.limit('x', availableWidth - kid.outer[0] - kid.outer[2])),
    )
    return this.heightOf(same) + kid.outer[1] + kid.outer[3]
  }

  private widthBy(kid: Cell, height: number): number {
    return Math.max(LEAST, kid.limit('x', kid.proportional('x', height)))
  }

  setWidth(cell: Cell, width: number) {
    const { kind } = cell
    if (kind === 'GROUP') this.settleFree(cell, null)
    // Parents set a width several times. Without this check, nested columns take twice as long with each level
    if (cell.childrenWidth === width) return
    cell.width = width
    // a child with locked proportions may get another width now than when its height was computed
    cell.naturalHeight = -1
    if (!isFlow(cell) || cell.inside) return
    this.noteHeights(cell, width)
    const { left, right } = cell.padding
    const inner = width - left - right
    if (kind === 'ROW') this.rowWidths(cell, inner)
    else if (kind === 'COLUMN') this.columnWidths(cell, inner)
    else {
      const grid = GridCells.of(cell)
      grid.setWidth(inner, (kid) => this.roomX(kid))
      for (const kid of cell.flow) this.giveWidth(kid, grows(kid) ? grid.widthOf(kid) : null)
    }
    cell.childrenWidth = width
  }

  /**
   * Sets a child's width. `room` is the available width, including strokes outside the child's box. If it is null, the
   * child gets its natural width.
   */
  private giveWidth(kid: Cell, room: number | null) {
    if (kid.turned || (kid.kind === 'GROUP' && room === null)) {
      this.widthOf(kid)
      return
    }
    const width =
      room === null
        ? this.widthOf(kid)
        : Math.max(leastOf(kid, 'x'), kid.limit('x', room - kid.outer[0] - kid.outer[2]))
    this.setWidth(kid, width)
  }

  private columnWidths(cell: Cell, innerWidth: number) {
    const { flow } = cell
    const give = (kid: Cell) => this.giveWidth(kid, stretches(kid) ? innerWidth : null)
    // children whose width depends on their height come last, when it is known how much height the others leave
    const waiting = new Set(cell.hugsHeight ? [] : flow.filter(waitsForHeight))
    for (const kid of flow) if (!waiting.has(kid)) give(kid)
    if (!waiting.size) return
    const { top, bottom } = cell.padding
    const height = cell.tall < 0 ? cell.limit('y', cell.record.y) : cell.tall
    const heights = this.filledHeights(cell, height - top - bottom)
    for (const [i, kid] of flow.filter(fillsAlong).entries()) {
      if (!waiting.has(kid)) continue
      kid.setTall(heights[i])
      give(kid)
    }
  }

  private rowWidths(cell: Cell, innerWidth: number) {
    const gap = gapOf(cell)
    const { flow } = cell
    if (cell.inputs.stackWrap === 'WRAP') {
      cell.lines = [0]
      let used = 0
      for (let i = 0; i < flow.length; i++) {
        const kid = flow[i]
        const least = fillsAlong(kid)
          ? Math.max(leastOf(kid, 'x'), kid.limit('x', 0)) + kid.outer[0] + kid.outer[2]
          : this.roomX(kid)
        const first = i === cell.lines[cell.lines.length - 1]
        if (!first && used + gap + least > innerWidth + 0.001) {
          cell.lines.push(i)
          used = least
        } else used += first ? least : gap + least
      }
    }
    for (const line of linesOf(cell)) {
      let free = innerWidth - gap * (line.length - 1)
      for (const kid of line) free -= fillsAlong(kid) ? kid.outer[0] + kid.outer[2] : this.roomX(kid)
      const widths = this.shares(cell, line, 'x', free)
      let next = 0
      for (const kid of line) {
        if (fillsAlong(kid)) this.setWidth(kid, widths[next++])
        else this.giveWidth(kid, null)
      }
    }
  }

  /** Returns the lengths of the children that fill a line, in their order. */
  private shares(cell: Cell, line: readonly Cell[], axis: 'x' | 'y', freeSpace: number): readonly number[] {
    if (!line.some(fillsAlong)) return NO_SHARES
    const fillers = line.filter(fillsAlong)
    const limits = fillers.map((kid) => fillerOf(kid, axis))
    const hugs = (each: Cell) => (axis === 'x' ? each.hugsWidth : each.hugsHeight)
    if (hugs(cell)) {
      const naturals = fillers.map((kid) => (axis === 'x' ? this.widthOf(kid) : this.heightOf(kid)))
      if (keepsNatural(freeSpace, naturals)) return naturals
      // A child that fits its content gets at least the length that its content needs. Otherwise the next layout would
      // add the missing length, and the container would grow each time
      const isWider = naturals.reduce((sum, side) => sum + side, 0) < freeSpace
      for (const [i, kid] of fillers.entries())
        if (isWider && hugs(kid)) limits[i].min = Math.max(limits[i].min, naturals[i])
    }
    return shareRoom(freeSpace, limits)
  }

  /** Returns the height that a layer has if its parent doesn't determine it. The layer's width must be set before. */
  heightOf(cell: Cell): number {
    if (cell.settled) return cell.height
    if (cell.naturalHeight < 0) cell.naturalHeight = this.ownHeight(cell)
    return cell.naturalHeight
  }

  private ownHeight(cell: Cell): number {
    const { layer, kind, record, width } = cell
    let height = record.y
    if (kind === 'TEXT') {
      if (cell.hugsHeight) {
        const text = this.env.text(layer, width)
        if (text) height = Math.ceil(text.height - 0.001)
      }
    } else if (cell.hugsHeight) height = this.contentHeight(cell)
    else if (cell.inputs.proportionsConstrained) height = cell.proportional('y', width)
    const limited = cell.limit('y', height)
    return cell.inputs.type === 'LINE' ? limited : Math.max(LEAST, limited)
  }

  private contentHeight(cell: Cell): number {
    if (cell.inside) return cell.inside.height(cell.width)
    if (!cell.kids.length) return cell.record.y
    const { top, bottom } = cell.padding
    if (!cell.flow.length) return top + bottom
    if (cell.kind === 'GRID') return top + bottom + GridCells.of(cell).contentHeight((kid) => this.roomY(kid))
    if (cell.kind === 'COLUMN') {
      let height = top + bottom + gapOf(cell) * (cell.flow.length - 1)
      for (const kid of cell.flow) height += this.roomY(kid)
      return height
    }
    const lines = linesOf(cell)
    let height = top + bottom + lineGapOf(cell) * (lines.length - 1)
    for (const line of lines) height += this.lineHeight(cell, line)
    return height
  }

  private roomY(kid: Cell): number {
    const height = this.heightOf(kid)
    return kid.settled ? kid.roomY + groupLimitDifference(kid, 'y') : height + kid.outer[1] + kid.outer[3]
  }

  private lineHeight(cell: Cell, line: readonly Cell[]): number {
    let height = 0
    let above = 0
    let below = 0
    for (const kid of decisive(line, 'y')) {
      const room = this.roomY(kid)
      if (alignOf(cell, kid) === 'BASELINE') {
        const baseline = this.naturalBaseline(kid)
        above = Math.max(above, baseline)
        below = Math.max(below, room - baseline)
      } else height = Math.max(height, room)
    }
    return Math.max(height, above + below)
  }

  private naturalBaseline(kid: Cell): number {
    if (kid.kind === 'TEXT') {
      const text = this.env.text(kid.layer, kid.width)
      if (text) return text.baseline + kid.outer[1]
    }
    if (kid.settled || !isFlow(kid)) return this.roomY(kid)
    if (kid.inside) return kid.outer[1] + kid.inside.baseline(kid.width, this.heightOf(kid))
    this.setHeight(kid, this.heightOf(kid))
    return this.baselineOf(kid)
  }

  /**
   * Returns the distance from the top of a laid-out layer (including its outer strokes) to its first baseline. A layer
   * without a baseline is aligned by its bottom edge.
   */
  private baselineOf(kid: Cell): number {
    if (kid.turned) return kid.roomY
    if (kid.kind === 'TEXT') {
      const text = this.env.text(kid.layer, kid.width)
      if (text) return kid.outer[1] + text.baseline + textTop(kid, text.height)
    }
    if (kid.inside) return kid.outer[1] + kid.inside.baseline(kid.width, kid.height)
    // as in CSS, the first child that is aligned to the baseline counts, or else the first child
    const first = isFlow(kid) && (kid.flow.find((each) => alignOf(kid, each) === 'BASELINE') ?? kid.flow[0])
    return first ? kid.outer[1] + first.y + this.baselineOf(first) : kid.roomY
  }

  // ---------------------------------------------------------------- heights and positions

  setHeight(cell: Cell, height: number) {
    if (cell.kind === 'GROUP') return this.stretchGroup(cell, height)
    cell.height = height
    if (cell.kind === 'TEXT' || !cell.kids.length) return
    if (cell.kind === 'ROW') this.placeRows(cell)
    else if (cell.kind === 'COLUMN') this.placeColumn(cell)
    else if (cell.kind === 'GRID') this.placeGrid(cell)
    const flows = cell.kind !== 'BOX'
    if (flows && cell.flow.length === cell.kids.length) return
    const placed = flows && new Set(cell.flow)
    const frame = this.frameOf(cell.layer, { x: cell.width, y: cell.height })
    for (const kid of cell.kids) {
      if (placed && placed.has(kid)) continue
      this.settleFree(kid, frame)
      this.place(kid)
    }
  }

  private giveHeight(kid: Cell, room: number | null) {
    if (kid.settled && kid.kind !== 'GROUP') return
    const height =
      room === null
        ? this.heightOf(kid)
        : Math.max(leastOf(kid, 'y'), kid.limit('y', room - kid.outer[1] - kid.outer[3]))
    this.setHeight(kid, height)
  }

  private put(kid: Cell, x: number, y: number) {
    kid.moveTo(x, y)
    this.place(kid)
  }

  private placeRows(cell: Cell) {
    const { top, bottom } = cell.padding
    const inner = cell.height - top - bottom
    if (cell.inputs.stackWrap !== 'WRAP') return this.placeLine(cell, cell.flow, top, inner)
    const lines = linesOf(cell)
    const heights = lines.map((line) => this.lineHeight(cell, line))
    const used = heights.reduce((sum, height) => sum + height, 0)
    const block = spread(blockAlign(cell), inner, used, lines.length, lineGapOf(cell))
    let y = top + block.start
    for (const [i, line] of lines.entries()) {
      this.placeLine(cell, line, y, heights[i])
      y += heights[i] + block.gap
    }
  }

  private placeLine(cell: Cell, line: readonly Cell[], y: number, height: number) {
    const { left, right } = cell.padding
    let rooms = 0
    let deepest = 0
    for (const kid of line) {
      this.giveHeight(kid, stretches(kid) ? height : null)
      rooms += kid.roomX
      if (alignOf(cell, kid) === 'BASELINE') deepest = Math.max(deepest, this.baselineOf(kid))
    }
    const along = spread(justifyOf(cell), cell.width - left - right, rooms, line.length, gapOf(cell))
    let x = left + along.start
    for (const kid of line) {
      const align = alignOf(cell, kid)
      const down =
        align === 'BASELINE' ? deepest - this.baselineOf(kid) : (height - kid.roomY) * shareOf(align)
      this.put(kid, x, y + down)
      x += kid.roomX + along.gap
    }
  }

  private placeColumn(cell: Cell) {
    const { left, top, right, bottom } = cell.padding
    const inner = cell.height - top - bottom
    const gap = gapOf(cell)
    const { flow } = cell
    // In some rows, a column gets its width before its height is known. A photo in it must not exceed that width: the
    // column would get wider with each layout, and the text next to it narrower
    const isInRow = cell.depth > 0 && kindOf(cell.layer.parent!) === 'ROW'
    const isLate = isInRow && cell.hugsWidth && cell.tall < 0 && stretches(cell) && !fillsAlong(cell)
    const heights = this.filledHeights(cell, inner)
    let next = 0
    let rooms = 0
    for (const kid of flow) {
      if (fillsAlong(kid)) {
        const height = heights[next++]
        if (followsHeight(kid)) {
          const width = this.widthBy(kid, height)
          const room = cell.width - left - right - kid.outer[0] - kid.outer[2]
          this.setWidth(kid, isLate ? Math.min(width, Math.max(LEAST, room)) : width)
          cell.childrenWidth = -1
        }
        this.setHeight(kid, height)
      } else this.giveHeight(kid, null)
      rooms += kid.roomY
    }
    const along = spread(justifyOf(cell), inner, rooms, flow.length, gap)
    let y = top + along.start
    for (const kid of flow) {
      const across = cell.width - left - right - kid.roomX
      this.put(kid, left + across * shareOf(alignOf(cell, kid)), y)
      y += kid.roomY + along.gap
    }
  }

  /** Returns the heights of the children that fill a column's height, in their order. */
  private filledHeights(cell: Cell, innerHeight: number): readonly number[] {
    const { flow } = cell
    let free = innerHeight - gapOf(cell) * (flow.length - 1)
    for (const kid of flow) free -= fillsAlong(kid) ? kid.outer[1] + kid.outer[3] : this.roomY(kid)
    return this.shares(cell, flow, 'y', free)
  }

  private placeGrid(cell: Cell) {
    const { left, top, bottom } = cell.padding
    const grid = GridCells.of(cell)
    grid.setHeight(cell.height - top - bottom, (kid) => this.roomY(kid))
    const across = shareOf(justifyOf(cell))
    for (const kid of cell.flow) {
      const box = grid.boxOf(kid)
      this.giveHeight(kid, stretches(kid) ? box.height : null)
      const x = left + box.x + (box.width - kid.roomX) * across
      this.put(kid, x, top + box.y + (box.height - kid.roomY) * shareOf(alignOf(cell, kid)))
    }
  }

  // ---------------------------------------------------------------- layers that no auto layout positions

  private settleFree(cell: Cell, resized: ResizedContainer | null) {
    if (cell.settled) return
    if (cell.kind === 'GROUP') this.fitGroup(cell, resized)
    else if (resized && !cell.layer.node.doc.carried?.has(cell.layer)) this.follow(cell, resized)
    else this.size(cell, null, null)
    if (cell.kind === 'TEXT' && !this.env.isPut(cell.layer)) cell.keepSide()
    cell.settled = true
  }

  private size(cell: Cell, width: number | null, height: number | null) {
    if (height !== null && !cell.hugsHeight) cell.tall = cell.limit('y', height)
    const wide = width === null || cell.hugsWidth ? this.ownWidth(cell) : cell.limit('x', width)
    // an empty text has a width of 0
    this.setWidth(cell, cell.kind === 'TEXT' && cell.hugsWidth ? wide : Math.max(LEAST, wide))
    const high = height === null || cell.hugsHeight ? this.ownHeight(cell) : cell.limit('y', height)
    this.setHeight(cell, cell.inputs.type === 'LINE' ? high : Math.max(LEAST, high))
  }

  /** Applies a child's constraints after its container has changed its size. */
  private follow(cell: Cell, { was, is, matrix }: ResizedContainer) {
    const { layer, record } = cell
    const full = matrix === IDENTITY_MATRIX ? cell.transform : multiply(matrix, cell.transform)
    const box = boundsOf(full, 0, 0, record.x, record.y)
    const across = constrain(layer.get('horizontalConstraint') ?? 'MIN', box.x, box.width, was.x, is.x)
    const down = constrain(layer.get('verticalConstraint') ?? 'MIN', box.y, box.height, was.y, is.y)
    const upright = Math.abs(full.m01) < 1e-9 && Math.abs(full.m10) < 1e-9
    const quarter = isQuarterTurned(full)
    let x = across.start
    let y = down.start
    if (upright || quarter) {
      const wider = box.width > 0 ? across.length / box.width : 1
      const higher = box.height > 0 ? down.length / box.height : 1
      const width = record.x * (upright ? wider : higher)
      const height = record.y * (upright ? higher : wider)
      const isWide = width === record.x || cell.isBound('WIDTH')
      const isHigh = height === record.y || cell.isBound('HEIGHT')
      this.size(cell, isWide ? null : width, isHigh ? null : height)
    } else {
      this.size(cell, null, null)
      x += (across.length - box.width) / 2
      y += (down.length - box.height) / 2
    }
    // a text that fits its characters is positioned with its stored size here; the difference is made up for later
    const isText = cell.kind === 'TEXT'
    const [wide, high] = [isText && cell.hugsWidth, isText && cell.hugsHeight]
    const now = boundsOf(full, 0, 0, wide ? record.x : cell.width, high ? record.y : cell.height)
    const moved = { ...full, m02: full.m02 + x - now.x, m12: full.m12 + y - now.y }
    cell.transform = matrix === IDENTITY_MATRIX ? moved : multiply(invert(matrix), moved)
  }

  /** Gives a group the size and origin of the box around its children, including hidden ones. */
  private fitGroup(cell: Cell, frame: ResizedContainer | null) {
    cell.width = cell.record.x
    cell.height = cell.record.y
    if (!cell.kids.length) return this.fit(cell, 0, 0)
    const own = frame && { ...frame, matrix: multiply(frame.matrix, cell.transform) }
    let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity]
    for (const kid of cell.kids) {
      this.settleFree(kid, own)
      const box = boundsOf(kid.transform, 0, 0, kid.width, kid.height)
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
      for (const kid of cell.kids) {
        const t = kid.transform
        kid.transform = { ...t, m02: t.m02 - x0, m12: t.m12 - y0 }
      }
      const origin = transformPoint(cell.transform, x0, y0)
      cell.transform = { ...cell.transform, m02: origin.x, m12: origin.y }
    }
    this.fit(cell, shifted ? x0 : 0, shifted ? y0 : 0)
    for (const kid of cell.kids) this.place(kid)
    cell.width = Math.max(LEAST, x1 - x0)
    cell.height = Math.max(0, y1 - y0)
    cell.fitted = { x: cell.width, y: cell.height }
  }

  /** Sets the height of a group that fills its row, column or cell, and scales its children to the group's new size. */
  private stretchGroup(group: Cell, height: number) {
    const { fitted } = group
    group.height = height
    if (!fitted || (group.width === fitted.x && height === fitted.y)) return
    // A group never gets so small that its children would lose their proportions, so they are as before when there is
    // space again
    const least = (axis: 'x' | 'y') => fitted[axis] * Math.min(1, LEAST / shortestSideIn(group, axis))
    const width = (group.width = Math.max(group.width, least('x')))
    group.height = Math.max(height, least('y'))
    const sx = width / fitted.x
    const sy = fitted.y > 0 ? group.height / fitted.y : 1
    for (const kid of group.kids) {
      const m = kid.transform
      const old = { x: kid.width, y: kid.height }
      const across = Math.hypot(m.m00 * sx, m.m10 * sy) / (Math.hypot(m.m00, m.m10) || 1)
      const down = Math.hypot(m.m01 * sx, m.m11 * sy) / (Math.hypot(m.m01, m.m11) || 1)
      this.setWidth(kid, Math.max(LEAST, old.x * across))
      this.setHeight(kid, old.y === 0 ? 0 : Math.max(LEAST, old.y * down))
      const x = (m.m00 * old.x + m.m01 * old.y) / 2 + m.m02
      const y = (m.m10 * old.x + m.m11 * old.y) / 2 + m.m12
      kid.transform = {
        ...m,
        m02: x * sx - (m.m00 * kid.width + m.m01 * kid.height) / 2,
        m12: y * sy - (m.m10 * kid.width + m.m11 * kid.height) / 2,
      }
      this.place(kid)
    }
    group.fitted = { x: width, y: group.height }
  }
}

/**
 * Returns by how much the minimum or maximum size of a group changes its length. 0 if the group doesn't fill its row,
 * column or cell.
 */
function groupLimitDifference(kid: Cell, axis: 'x' | 'y'): number {
  const { minSize, maxSize } = kid.inputs
  if (kid.kind !== 'GROUP' || !(minSize || maxSize)) return 0
  if (!fillsParentAlong(kid, axis)) return 0
  const side = axis === 'x' ? kid.width : kid.height
  return kid.limit(axis, side) - side
}

/** Whether a layer fills its row, column or grid along an axis. */
function fillsParentAlong(kid: Cell, axis: 'x' | 'y'): boolean {
  const isAlong = (kindOf(kid.layer.parent!) === 'COLUMN') === (axis === 'y')
  return isAlong ? fillsAlong(kid) : stretches(kid)
}

/**
 * Returns the length of the shortest side on an axis among all layers in a group. Sides of length 0, such as a line's
 * height, don't count.
 */
function shortestSideIn({ kids }: Cell, axis: 'x' | 'y'): number {
  let shortest = Number.POSITIVE_INFINITY
  for (const kid of kids) {
    const isOnSide = kid.transform.m00 === 0
    const own = isOnSide === (axis === 'x') ? 'y' : 'x'
    const side = kid.kind === 'GROUP' ? shortestSideIn(kid, own) : own === 'x' ? kid.width : kid.height
    if (side > 0) shortest = Math.min(shortest, side)
  }
  return shortest
}
