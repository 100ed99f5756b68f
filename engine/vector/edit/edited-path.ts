import { mapOldToNewIndices } from '../../../src/shared/document/index.ts'
import { isDesign, isInstance } from '../../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import { encodeNetwork, type VectorNetwork } from '../../../src/shared/look/network.ts'
import type { NodeChange, VertexMirroring } from '../../../src/shared/schema/index.ts'
import type { DocNode } from '../../doc/node.ts'
import { copyNetwork } from '../../geom/network-edits.ts'
import { unbranchedLines } from '../../geom/network-lines.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Matrix, Vector } from '../../layer.ts'
import { networkOf, outlineOf } from '../../look/outline.ts'
import type { Write } from '../../steps/write.ts'
import { CLEARED_SHAPE_FIELDS } from '../flatten.ts'
import { networkFromPath, networkLayerFields } from '../network.ts'
import { editableNetwork, StyleTable } from '../path-styles.ts'

interface PlacedNetwork {
  net: VectorNetwork
  home: Matrix
}

/**
 * Returns a function that converts an old vertex or segment index to the new one, after a path was changed by another
 * client or an undo. If the number of vertices or segments is the same, the indexes are too. Otherwise they are found
 * by position. Removed ones give null.
 */
function createIndexMapper(
  before: PlacedNetwork | undefined,
  after: PlacedNetwork,
  partKind: 'vertices' | 'segments',
): (at: number) => number | null {
  if (!before || before.net[partKind].length === after.net[partKind].length) return (at) => at
  const looks = ({ net, home }: PlacedNetwork) => {
    const points = net.vertices.map(({ x, y }) => {
      const p = transformPoint(home, x, y)
      // Round to 0.01, so that tiny differences don't matter. Adding 0.3 keeps common fractions such as 0.125 away from
      // the limit between rounding up and down.
      return `${Math.round(p.x * 100 + 0.3)} ${Math.round(p.y * 100 + 0.3)}`
    })
    return partKind === 'vertices' ? points : net.segments.map(({ a, b }) => `${points[a]} ${points[b]}`)
  }
  const to = mapOldToNewIndices(looks(before), looks(after))
  return (at) => to[at] ?? null
}

/** A layer in vector editing: its path in layer coordinates, and the selected vertices and segments. */
export class EditedPath {
  net!: VectorNetwork
  table!: StyleTable
  /** The transform from the layer's coordinates to its parent's coordinates. */
  home!: Matrix
  readonly vertices = new Set<number>()
  readonly segments = new Set<number>()

  constructor(
    readonly it: EngineInstance,
    readonly node: DocNode,
  ) {
    this.reloadAndMapVertices()
  }

  /**
   * Reads the layer's stored path, or converts a shape such as an ellipse to a path. If other clients have added or
   * removed points, the remaining selected points stay selected. Returns a function that maps a vertex's old index to
   * its new one, or to null if the vertex is gone.
   */
  reloadAndMapVertices(): (vertex: number) => number | null {
    const { node } = this
    const before = this.net && { net: this.net, home: this.home }
    this.table = new StyleTable(node)
    this.net =
      networkOf(node) ??
      editableNetwork(node) ??
      networkFromPath(outlineOf(node).line, outlineOf(node).filled)
    if (!node.get('vectorData')) this.markSmoothPoints()
    this.home = node.laid.transform
    const point = createIndexMapper(before, this, 'vertices')
    const follow = (set: Set<number>, to: (at: number) => number | null) => {
      const chosen = [...set]
      set.clear()
      for (const at of chosen) {
        const now = to(at)
        if (now !== null) set.add(now)
      }
    }
    follow(this.vertices, point)
    follow(this.segments, createIndexMapper(before, this, 'segments'))
    return point
  }

  /**
   * Marks vertices whose two handles form a straight line as smooth. Dragging a handle of a circle then keeps the curve
   * smooth.
   */
  private markSmoothPoints(): void {
    for (const [i, s] of this.net.segments.entries()) {
      const twin = this.oppositeHandle(i, true)
      const across = twin && this.tangent(twin.segment, twin.atEnd)
      const lengths = across ? Math.hypot(s.bx, s.by) * Math.hypot(across.x, across.y) : 0
      if (across && s.bx * across.x + s.by * across.y < -0.9999 * lengths) this.setMirroring(s.b, 'ANGLE')
    }
  }

  get matrix(): Matrix {
    return this.it.doc.pageMatrix(this.node)
  }

  /** Length of one CSS pixel in layer coordinates. */
  get pixelSize(): number {
    const m = this.matrix
    return 1 / (this.it.camera.zoom * (Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10)) || 1))
  }

  toLayer(page: Vector): Vector {
    return transformPoint(invert(this.matrix), page.x, page.y)
  }

  toScreen(x: number, y: number): Vector {
    const page = transformPoint(this.matrix, x, y)
    return this.it.toScreen(page.x, page.y)
  }

  snapshot(): VectorNetwork {
    return copyNetwork(this.net)
  }

  mirroringOf(vertex: number): VertexMirroring {
    return this.table.entry(this.net.vertices[vertex].style)?.vertexMirroring ?? 'NONE'
  }

  setMirroring(vertex: number, mirroring: VertexMirroring): void {
    const v = this.net.vertices[vertex]
    v.style = this.table.findOrAddStyle(v.style, {
      vertexMirroring: mirroring === 'NONE' ? undefined : mirroring,
    })
  }

  /** Moves the cap at a path's end, such as an arrowhead, to another vertex that becomes the new end. */
  moveStrokeCap(fromVertex: number, toVertex: number, { vertices } = this.net): void {
    const strokeCap = this.table.entry(vertices[fromVertex].style)?.strokeCap
    vertices[toVertex].style = this.table.findOrAddStyle(vertices[toVertex].style, { strokeCap })
    vertices[fromVertex].style = this.table.findOrAddStyle(vertices[fromVertex].style, {
      strokeCap: undefined,
    })
  }

  /**
   * Returns a copy of the path in which the caps are prepared for the removal of vertices. If an end of an open path
   * will be removed, its cap moves to the nearest remaining vertex.
   */
  networkWithMovedCaps(willBeRemoved: (vertex: number) => boolean): VectorNetwork {
    const net = this.snapshot()
    for (const { closed, vertices } of unbranchedLines(net)) {
      const staying = vertices.filter((v) => !willBeRemoved(v))
      if (closed || staying.length < 2) continue
      const [start, end] = [vertices[0], vertices[vertices.length - 1]]
      if (willBeRemoved(start)) this.moveStrokeCap(start, staying[0], net)
      if (willBeRemoved(end)) this.moveStrokeCap(end, staying[staying.length - 1], net)
    }
    return net
  }

  /**
   * Writes the path to the layer. With `shouldFitBounds`, the layer's box is fitted to the path, which keeps its
   * position on the page. Pass false during a drag, or the path would move away from the pointer.
   */
  writeToLayer(write: Write, shouldFitBounds: boolean): void {
    const { node, net, table, it } = this
    it.steps.tidy()
    const styles = table.usedStyles(net)
    const become: Partial<NodeChange> =
      node.type === 'VECTOR' || node.type === 'TEXT_PATH' ? {} : { ...CLEARED_SHAPE_FIELDS, type: 'VECTOR' }
    if (shouldFitBounds) {
      write.set(node, { ...become, ...networkLayerFields(it.doc, net, node.laid.transform, styles) })
      it.updateDerivedState()
      this.reloadAndMapVertices()
      return
    }
    write.set(node, {
      ...become,
      vectorData: {
        vectorNetworkBlob: it.doc.addPathShape(encodeNetwork(net)),
        normalizedSize: node.laid.size,
        ...(styles.length ? { styleOverrideTable: styles } : {}),
      },
    })
  }

  /**
   * Returns the other handle at the same vertex. Returns null if the vertex is an end of the path or connects more than
   * two segments.
   */
  oppositeHandle(segment: number, atEnd: boolean): { segment: number; atEnd: boolean } | null {
    const { net } = this
    const vertex = atEnd ? net.segments[segment].b : net.segments[segment].a
    const others: { segment: number; atEnd: boolean }[] = []
    net.segments.forEach((s, i) => {
      if (s.a === vertex && !(i === segment && !atEnd)) others.push({ segment: i, atEnd: false })
      if (s.b === vertex && !(i === segment && atEnd)) others.push({ segment: i, atEnd: true })
    })
    return others.length === 1 ? others[0] : null
  }

  tangent(segment: number, atEnd: boolean): Vector {
    const s = this.net.segments[segment]
    return atEnd ? { x: s.bx, y: s.by } : { x: s.ax, y: s.ay }
  }

  setTangent(segment: number, atEnd: boolean, x: number, y: number): void {
    const s = this.net.segments[segment]
    if (atEnd) Object.assign(s, { bx: x, by: y })
    else Object.assign(s, { ax: x, ay: y })
  }

  /**
   * Moves a handle. The opposite handle follows according to the vertex's mirroring, unless `ignoresMirroring` is set.
   */
  moveHandle(segment: number, atEnd: boolean, x: number, y: number, ignoresMirroring: boolean): void {
    const s = this.net.segments[segment]
    this.setTangent(segment, atEnd, x, y)
    const mirroring = ignoresMirroring ? 'NONE' : this.mirroringOf(atEnd ? s.b : s.a)
    const twin = mirroring === 'NONE' ? null : this.oppositeHandle(segment, atEnd)
    if (!twin) return
    const old = this.tangent(twin.segment, twin.atEnd)
    const length = Math.hypot(x, y)
    const keep = mirroring === 'SYMMETRIC' || length === 0 ? 1 : Math.hypot(old.x, old.y) / length
    this.setTangent(twin.segment, twin.atEnd, -x * keep, -y * keep)
  }
}

/** Returns the innermost frame under a page point that can receive new layers, or else the page. */
export function containerAt(engine: EngineInstance, pagePoint: Vector): DocNode | null {
  const page = engine.page
  if (!page) return null
  const find = (parent: DocNode): DocNode => {
    for (const child of [...parent.nodes].reverse()) {
      if (!child.get('visible') || child.get('locked') || isInstance(child) || !isDesign(child)) continue
      const p = transformPoint(invert(engine.doc.pageMatrix(child)), pagePoint.x, pagePoint.y)
      const { x, y } = child.laid.size
      if (p.x >= 0 && p.y >= 0 && p.x <= x && p.y <= y) return find(child)
    }
    return parent
  }
  return find(page)
}
