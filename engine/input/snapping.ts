import { transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { PathData } from '../../src/shared/look/path-data.ts'
import { columnsOrRowsOf, isPixelGridVisible } from '../chrome/grids.ts'
import type { ChromePen } from '../core-interfaces.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { contoursOf } from '../geom/contour.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { outlineOf } from '../look/outline.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'

/** Distance within which a dragged layer snaps to a line, in CSS pixels. */
const SNAP_DISTANCE = 5
const ROUNDING = 1e-6
/** Maximum number of lines to snap to. Once there are more, no further layers are considered. */
const MAX_SNAP_LINES = 2000
/** Maximum number of layers whose distances are compared to find equal gaps. */
const MAX_NEIGHBOURS = 300
/**
 * Maximum number of points in a path to which layers can snap. A path with more points is a drawing, and everything
 * near it would constantly snap.
 */
const MAX_SNAP_POINTS = 200
const TYPES_WITH_POINTS = new Set(['VECTOR', 'REGULAR_POLYGON', 'STAR', 'LINE', 'TEXT_PATH'])

/**
 * Returns the distance within which a point of a path snaps to a line, in page units. If the user has zoomed in so far
 * that single pixels are visible, it is at most the distance to the nearest whole pixel. The point then stays close to
 * the pointer.
 */
export function pointSnapDistance(engine: EngineInstance, coordinate: number): number {
  const reach = SNAP_DISTANCE / engine.camera.zoom
  if (!engine.view.snapToPixelGrid || !isPixelGridVisible(engine)) return reach
  return Math.min(reach, Math.abs(Math.round(coordinate) - coordinate) + ROUNDING)
}

interface SnapLine {
  at: number
  /** The extent of the layer to which this line belongs, along the line. The line is drawn at least this long. */
  from: number
  to: number
}

interface EqualGap {
  by: number
  /** The start and end of the two equal gaps. */
  spans: [from: number, to: number][]
  /** The position of the marks that show the gaps, on the other axis. */
  across: number
}

/**
 * The lines to which a dragged layer can snap. They are collected when the drag begins, and when it reaches another
 * container.
 */
export class Snapping {
  #x: SnapLine[] = []
  #y: SnapLine[] = []
  #shownLines: { x: { line: SnapLine; box: Box } | null; y: { line: SnapLine; box: Box } | null } = {
    x: null,
    y: null,
  }

  /**
   * The boxes of nearby layers. The dragged layer can snap to a position where its gap to a neighbour is as wide as a
   * gap between these.
   */
  readonly #boxes: Box[] = []
  #gaps: { x: EqualGap | null; y: EqualGap | null } = { x: null, y: null }

  #draggedIds: ReadonlySet<string> = new Set()
  readonly #home: ReadonlySet<Layer>
  #target: Layer | null | undefined

  constructor(
    readonly it: EngineInstance,
    readonly moving: readonly Layer[],
    target: Layer | null = null,
  ) {
    this.#home = new Set(moving.map((layer) => layer.parent).filter((parent) => parent !== null))
    this.setDraggedLayers(moving, target)
  }

  /** Sets which layers are dragged. Layers can't snap to themselves, but copies can snap to their originals. */
  setDraggedLayers(layers: readonly Layer[], target: Layer | null = this.#target ?? null) {
    this.#draggedIds = new Set(layers.map((layer) => layer.id))
    this.#target = undefined
    this.setTargetContainer(target)
  }

  /** Makes the drag snap to the layers in this container. Null: in the original parents of the dragged layers. */
  setTargetContainer(container: Layer | null) {
    const target = container && this.#home.has(container) ? null : container
    if (target === this.#target) return
    this.#target = target
    const parents = target ? [target] : [...this.#home]
    this.#x = []
    this.#y = []
    this.#boxes.length = 0
    const { view, shownPage } = this.it
    if (view.snapToObjects || view.snapToGeometry) for (const parent of parents) this.#addContent(parent)
    if (view.layoutGuides) for (const parent of parents) this.#addLayoutGuides(parent)
    if (view.rulers)
      for (const { axis, offset } of shownPage?.get('guides') ?? []) {
        const line = { at: offset ?? 0, from: Number.NaN, to: Number.NaN }
        if (axis === 'Y') this.#y.push(line)
        else this.#x.push(line)
      }
    this.#x.sort((a, b) => a.at - b.at)
    this.#y.sort((a, b) => a.at - b.at)
  }

  #addContent(parent: Layer) {
    const { it } = this
    const { snapToObjects, snapToGeometry } = it.view
    if (snapToObjects && parent.node.type !== 'CANVAS') this.#addBoxLines(boundingBoxOnPage(parent))
    // most layers of a page are far away, and the page's paint order can skip them quickly
    const scene = parent.node.type === 'CANVAS' ? pageSceneOf(it, parent as DocNode) : null
    const view = {
      ...it.toPage(0, 0),
      width: it.viewport.width / it.camera.zoom,
      height: it.viewport.height / it.camera.zoom,
    }
    for (const layer of parent.children) {
      if (scene && !scene.overlapsArea((layer as DocNode).paintIndex, view)) continue
      if (this.#draggedIds.has(layer.id) || !layer.get('visible') || !this.#inView(layer)) continue
      if (snapToGeometry) this.#addPoints(layer)
      if (snapToObjects) {
        const box = boundingBoxOnPage(layer)
        this.#addBoxLines(box)
        if (this.moving.length && this.#boxes.length < MAX_NEIGHBOURS) this.#boxes.push(box)
      }
      if (this.#x.length > MAX_SNAP_LINES) break
    }
  }

  /** Adds the points of a path, or the corners of a polygon. Other shapes only have their boxes to snap to. */
  #addPoints(layer: Layer) {
    if (!TYPES_WITH_POINTS.has(layer.get('type'))) return
    const points = anchorPointsOf(outlineOf(layer).line)
    if (points.length > MAX_SNAP_POINTS) return
    const matrix = this.it.doc.pageMatrix(layer)
    for (const point of points) {
      const { x, y } = transformPoint(matrix, ...point)
      this.#x.push({ at: x, from: y, to: y })
      this.#y.push({ at: y, from: x, to: x })
    }
  }

  /** Adds both edges of each column and row of a frame's layout guides. Rotated frames are ignored. */
  #addLayoutGuides(parent: Layer) {
    const grids = (parent.get('layoutGrids') ?? []).filter(
      ({ visible, pattern }) => visible !== false && pattern !== 'GRID',
    )
    if (!grids.length) return
    const { m00, m01, m02, m10, m11, m12 } = this.it.doc.pageMatrix(parent)
    if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return
    const { x: width, y: height } = parent.laid.size
    for (const grid of grids) {
      const down = grid.axis === 'Y'
      for (const { from, size } of columnsOrRowsOf(grid, down ? height : width))
        for (const at of [from, from + size])
          if (down) this.#y.push({ at: m12 + at, from: m02, to: m02 + width })
          else this.#x.push({ at: m02 + at, from: m12, to: m12 + height })
    }
  }

  #inView(layer: Layer): boolean {
    const { camera, viewport } = this.it
    const box = boundingBoxOnPage(layer)
    const a = this.it.toScreen(box.x, box.y)
    return (
      a.x <= viewport.width &&
      a.y <= viewport.height &&
      a.x + box.width * camera.zoom >= 0 &&
      a.y + box.height * camera.zoom >= 0
    )
  }

  #addBoxLines({ x, y, width, height }: Box) {
    for (const at of [x, x + width / 2, x + width]) this.#x.push({ at, from: y, to: y + height })
    for (const at of [y, y + height / 2, y + height]) this.#y.push({ at, from: x, to: x + width })
  }

  /**
   * Returns how far a box on the page has to move to snap to the nearest lines and to whole pixels. `isSnappingOff`: no
   * snapping. `edges`: which positions of the box can snap, from 0 for its left or top side to 1 for the right or
   * bottom side. `exact`: a position that snaps to a line isn't rounded to a whole pixel.
   */
  shift(
    box: Box,
    isSnappingOff: boolean,
    edges = { x: [0, 0.5, 1], y: [0, 0.5, 1] },
    exact = false,
  ): { x: number; y: number } {
    const before = this.#shownLines
    this.#shownLines = { x: null, y: null }
    this.#gaps = { x: null, y: null }
    if (isSnappingOff) return { x: 0, y: 0 }
    const x = this.#nearest(this.#x, box.x, box.width, edges.x, exact)
    const y = this.#nearest(this.#y, box.y, box.height, edges.y, exact)
    if (!x && edges.x.length === 3) this.#gaps.x = this.#findEqualGap(box, 'x')
    if (!y && edges.y.length === 3) this.#gaps.y = this.#findEqualGap(box, 'y')
    const whole = (axis: 'x' | 'y', by: number) => {
      if (!this.it.view.snapToPixelGrid || !edges[axis].length || (exact && (axis === 'x' ? x : y))) return by
      const side = box[axis] + (edges[axis].includes(0) ? 0 : box[axis === 'x' ? 'width' : 'height'])
      return Math.round(side + by) - side
    }
    const by = {
      x: whole('x', x?.by ?? this.#gaps.x?.by ?? 0),
      y: whole('y', y?.by ?? this.#gaps.y?.by ?? 0),
    }
    // a line isn't shown if rounding to whole pixels has moved the box visibly away from it
    const lies = (caught: { by: number } | null, at: number) =>
      caught && Math.abs(caught.by - at) * this.it.camera.zoom <= 1
    const shifted = { ...box, x: box.x + by.x, y: box.y + by.y }
    if (lies(x, by.x)) this.#shownLines.x = { line: x!.line, box: shifted }
    if (lies(y, by.y)) this.#shownLines.y = { line: y!.line, box: shifted }
    const catches = (axis: 'x' | 'y') =>
      this.#shownLines[axis] && this.#shownLines[axis].line !== before[axis]?.line
    if (catches('x') || catches('y')) this.it.emit({ type: 'HAPTIC' })
    return by
  }

  /**
   * Hides the snap lines for one or both axes. Needed if the size of the box was changed after snapping, so that the
   * box no longer touches the lines.
   */
  hideLines(x: boolean, y: boolean) {
    if (x) this.#shownLines.x = null
    if (y) this.#shownLines.y = null
  }

  #nearest(
    lines: readonly SnapLine[],
    start: number,
    size: number,
    edges: readonly number[],
    exact: boolean,
  ) {
    let best: { by: number; line: SnapLine } | null = null
    for (const edge of edges) {
      const at = start + size * edge
      const reach = exact ? pointSnapDistance(this.it, at) : SNAP_DISTANCE / this.it.camera.zoom
      let low = 0
      let high = lines.length
      while (low < high) {
        const middle = (low + high) >> 1
        if (lines[middle]!.at < at) low = middle + 1
        else high = middle
      }
      for (const line of [lines[low - 1], lines[low]]) {
        if (!line) continue
        const by = line.at - at
        if (Math.abs(by) <= reach && (!best || Math.abs(by) < Math.abs(best.by))) best = { by, line }
      }
    }
    return best
  }

  /**
   * Returns the move that makes the gap to a neighbour as wide as another gap in the same row or column. Null if there
   * is no such gap nearby.
   */
  #findEqualGap(box: Box, axis: 'x' | 'y'): EqualGap | null {
    const [side, other, otherSide] =
      axis === 'x' ? (['width', 'y', 'height'] as const) : (['height', 'x', 'width'] as const)
    const row = this.#boxes.filter(
      (each) => each[other] < box[other] + box[otherSide] && each[other] + each[otherSide] > box[other],
    )
    const end = (each: Box) => each[axis] + each[side]
    const before = row
      .filter((each) => end(each) <= box[axis] + box[side] / 2)
      .sort((a, b) => end(b) - end(a))
    const after = row
      .filter((each) => each[axis] >= box[axis] + box[side] / 2)
      .sort((a, b) => a[axis] - b[axis])
    const across = box[other] + box[otherSide] / 2
    const found: EqualGap[] = []
    const whole = this.it.view.snapToPixelGrid ? Math.round : (at: number) => at
    const put = (at: number, spans: EqualGap['spans']) => found.push({ by: at - box[axis], spans, across })
    const [left, farLeft] = before
    const [right, farRight] = after
    if (left && right) {
      const gap = (right[axis] - end(left) - box[side]) / 2
      const at = whole(end(left) + gap)
      if (gap > 0)
        put(at, [
          [end(left), at],
          [at + box[side], right[axis]],
        ])
    }
    if (left && farLeft && end(farLeft) < left[axis]) {
      const gap = left[axis] - end(farLeft)
      put(end(left) + gap, [
        [end(farLeft), left[axis]],
        [end(left), end(left) + gap],
      ])
    }
    if (right && farRight && end(right) < farRight[axis]) {
      const gap = farRight[axis] - end(right)
      put(right[axis] - gap - box[side], [
        [right[axis] - gap, right[axis]],
        [end(right), farRight[axis]],
      ])
    }
    const reach = SNAP_DISTANCE / this.it.camera.zoom
    const near = found.filter(({ by }) => Math.abs(by) <= reach)
    return near.sort((a, b) => Math.abs(a.by) - Math.abs(b.by))[0] ?? null
  }

  drawSnapGuides(pen: ChromePen) {
    for (const axis of ['x', 'y'] as const) {
      const gap = this.#gaps[axis]
      for (const [from, to] of gap?.spans ?? []) {
        const a = axis === 'x' ? this.it.toScreen(from, gap!.across) : this.it.toScreen(gap!.across, from)
        const b = axis === 'x' ? this.it.toScreen(to, gap!.across) : this.it.toScreen(gap!.across, to)
        pen.drawLine(a.x, a.y, b.x, b.y, 'spacingGuide')
        const text = String(Math.round((to - from) * 100) / 100)
        const width = pen.measure(text, 10) + 6
        const box = { x: (a.x + b.x - width) / 2, y: (a.y + b.y) / 2 - 7, width, height: 14 }
        pen.drawRect(box, 'spacingGuide', null, 3)
        pen.drawText(text, box.x + 3, Math.round(box.y) + 10.5, 'measureText', 10)
      }
    }
    const { x, y } = this.#shownLines
    const { it } = this
    if (x) {
      const from = Number.isNaN(x.line.from) ? x.box.y : Math.min(x.line.from, x.box.y)
      const to = Number.isNaN(x.line.to)
        ? x.box.y + x.box.height
        : Math.max(x.line.to, x.box.y + x.box.height)
      const a = it.toScreen(x.line.at, from)
      const b = it.toScreen(x.line.at, to)
      pen.drawLine(a.x, a.y, a.x, b.y, 'snapGuide')
    }
    if (y) {
      const from = Number.isNaN(y.line.from) ? y.box.x : Math.min(y.line.from, y.box.x)
      const to = Number.isNaN(y.line.to) ? y.box.x + y.box.width : Math.max(y.line.to, y.box.x + y.box.width)
      const a = it.toScreen(from, y.line.at)
      const b = it.toScreen(to, y.line.at)
      pen.drawLine(a.x, a.y, b.x, a.y, 'snapGuide')
    }
  }
}

function anchorPointsOf(path: PathData): [x: number, y: number][] {
  return contoursOf(path).flatMap(({ curves, x, y }): [number, number][] => [
    [x, y],
    ...curves.map(({ x3, y3 }): [number, number] => [x3, y3]),
  ])
}
