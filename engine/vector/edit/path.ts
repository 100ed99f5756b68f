import { looksWentTo } from '../../../src/shared/document/index.ts'
import { isDesign, isInstance } from '../../../src/shared/document/kinds.ts'
import { apply, invert } from '../../../src/shared/geometry/matrix.ts'
import { encodeNetwork, type VectorNetwork } from '../../../src/shared/look/network.ts'
import type { NodeChange, VertexMirroring } from '../../../src/shared/schema/index.ts'
import type { DocNode } from '../../doc/node.ts'
import { strokeChains } from '../../geom/chains.ts'
import { copyNetwork } from '../../geom/edits.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Matrix, Vector } from '../../layer.ts'
import { networkOf, outline } from '../../look/outline.ts'
import type { Write } from '../../steps/write.ts'
import { SHAPE_ONLY } from '../flatten.ts'
import { fittedFields, networkOfPath } from '../network.ts'
import { editableNetwork, StyleTable } from '../styles.ts'

interface Placed {
  net: VectorNetwork
  home: Matrix
}

/** Parts of a path have numbers alone. While there are as many as before, they keep them; else they lie where they lay. */
function partsWentTo(
  before: Placed | undefined,
  after: Placed,
  what: 'vertices' | 'segments',
): (at: number) => number | null {
  if (!before || before.net[what].length === after.net[what].length) return (at) => at
  const looks = ({ net, home }: Placed) => {
    const points = net.vertices.map(({ x, y }) => {
      const p = apply(home, x, y)
      // the part added keeps usual fractions away from where rounding turns
      return `${Math.round(p.x * 100 + 0.3)} ${Math.round(p.y * 100 + 0.3)}`
    })
    return what === 'vertices' ? points : net.segments.map(({ a, b }) => `${points[a]} ${points[b]}`)
  }
  const to = looksWentTo(looks(before), looks(after))
  return (at) => to[at] ?? null
}

/** One layer in vector editing: its network in the layer's own space, and what of it is selected. */
export class EditedPath {
  net!: VectorNetwork
  table!: StyleTable
  /** From the network's space into the one around the layer. */
  home!: Matrix
  readonly vertices = new Set<number>()
  readonly segments = new Set<number>()

  constructor(
    readonly it: EngineInstance,
    readonly node: DocNode,
  ) {
    this.reload()
  }

  /**
   * Takes the layer as it is stored; a shape that is no path yet is read as one. What is selected stays so when others
   * take points away or add some. Answers where each point went.
   */
  reload(): (vertex: number) => number | null {
    const { node } = this
    const before = this.net && { net: this.net, home: this.home }
    this.table = new StyleTable(node)
    this.net =
      networkOf(node) ?? editableNetwork(node) ?? networkOfPath(outline(node).line, outline(node).filled)
    if (!node.get('vectorData')) this.markSmoothPoints()
    this.home = node.laid.transform
    const point = partsWentTo(before, this, 'vertices')
    const follow = (set: Set<number>, to: (at: number) => number | null) => {
      const chosen = [...set]
      set.clear()
      for (const at of chosen) {
        const now = to(at)
        if (now !== null) set.add(now)
      }
    }
    follow(this.vertices, point)
    follow(this.segments, partsWentTo(before, this, 'segments'))
    return point
  }

  /** A circle stays round where one of its handles is pulled. */
  private markSmoothPoints(): void {
    for (const [i, s] of this.net.segments.entries()) {
      const twin = this.twin(i, true)
      const across = twin && this.tangent(twin.segment, twin.atEnd)
      const lengths = across ? Math.hypot(s.bx, s.by) * Math.hypot(across.x, across.y) : 0
      if (across && s.bx * across.x + s.by * across.y < -0.9999 * lengths) this.setMirroring(s.b, 'ANGLE')
    }
  }

  get matrix(): Matrix {
    return this.it.doc.pageMatrix(this.node)
  }

  /** Units of the layer in one CSS pixel. */
  get unit(): number {
    const m = this.matrix
    return 1 / (this.it.camera.zoom * (Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10)) || 1))
  }

  toLayer(page: Vector): Vector {
    return apply(invert(this.matrix), page.x, page.y)
  }

  toScreen(x: number, y: number): Vector {
    const page = apply(this.matrix, x, y)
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
    v.style = this.table.with(v.style, { vertexMirroring: mirroring === 'NONE' ? undefined : mirroring })
  }

  /** What the end of a path shows, such as an arrow's head, goes to the point that becomes the end instead. */
  passCapOn(from: number, to: number, { vertices } = this.net): void {
    const strokeCap = this.table.entry(vertices[from].style)?.strokeCap
    vertices[to].style = this.table.with(vertices[to].style, { strokeCap })
    vertices[from].style = this.table.with(vertices[from].style, { strokeCap: undefined })
  }

  /** The network, its points ready to be the ends once others are taken away. */
  netBefore(isGone: (vertex: number) => boolean): VectorNetwork {
    const net = this.snapshot()
    for (const { closed, vertices } of strokeChains(net)) {
      const staying = vertices.filter((v) => !isGone(v))
      if (closed || staying.length < 2) continue
      const [start, end] = [vertices[0], vertices[vertices.length - 1]]
      if (isGone(start)) this.passCapOn(start, staying[0], net)
      if (isGone(end)) this.passCapOn(end, staying[staying.length - 1], net)
    }
    return net
  }

  /**
   * Writes the network. While a gesture runs the box stays as it is, or the path would run away from the pointer;
   * `fit` then gives the layer the path's own box without moving anything.
   */
  store(write: Write, fit: boolean): void {
    const { node, net, table, it } = this
    it.steps.tidy()
    const styles = table.used(net)
    const become: Partial<NodeChange> =
      node.type === 'VECTOR' || node.type === 'TEXT_PATH' ? {} : { ...SHAPE_ONLY, type: 'VECTOR' }
    if (fit) {
      write.set(node, { ...become, ...fittedFields(it.doc, net, node.laid.transform, styles) })
      it.settle()
      this.reload()
      return
    }
    write.set(node, {
      ...become,
      vectorData: {
        vectorNetworkBlob: it.doc.addNetwork(encodeNetwork(net)),
        normalizedSize: node.laid.size,
        ...(styles.length ? { styleOverrideTable: styles } : {}),
      },
    })
  }

  /** The other end of a handle's line through a vertex, null at ends and branches. */
  twin(segment: number, atEnd: boolean): { segment: number; atEnd: boolean } | null {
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

  /** Moves a handle and, as the vertex's mirroring says, the one across from it. */
  moveHandle(segment: number, atEnd: boolean, x: number, y: number, free: boolean): void {
    const s = this.net.segments[segment]
    this.setTangent(segment, atEnd, x, y)
    const mirroring = free ? 'NONE' : this.mirroringOf(atEnd ? s.b : s.a)
    const twin = mirroring === 'NONE' ? null : this.twin(segment, atEnd)
    if (!twin) return
    const old = this.tangent(twin.segment, twin.atEnd)
    const length = Math.hypot(x, y)
    const keep = mirroring === 'SYMMETRIC' || length === 0 ? 1 : Math.hypot(old.x, old.y) / length
    this.setTangent(twin.segment, twin.atEnd, -x * keep, -y * keep)
  }
}

/** The deepest container under a page point that takes new layers. */
export function containerAt(it: EngineInstance, point: Vector): DocNode | null {
  const page = it.page
  if (!page) return null
  const find = (parent: DocNode): DocNode => {
    for (const child of [...parent.nodes].reverse()) {
      if (!child.get('visible') || child.get('locked') || isInstance(child) || !isDesign(child)) continue
      const p = apply(invert(it.doc.pageMatrix(child)), point.x, point.y)
      const { x, y } = child.laid.size
      if (p.x >= 0 && p.y >= 0 && p.x <= x && p.y <= y) return find(child)
    }
    return parent
  }
  return find(page)
}
