import { multiply, translation } from '../../src/shared/geometry/matrix.ts'
import { emptyNetwork, encodeNetwork, type VectorNetwork } from '../../src/shared/look/network.ts'
import { type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { contoursOf, pathFromContours } from '../geom/contour.ts'
import { segmentCurve } from '../geom/network-lines.ts'
import type { Matrix } from '../layer.ts'

/**
 * Converts a path to a vector network of vertices and segments. With `filled`, all closed contours together form one
 * region.
 */
export function networkFromPath(path: PathData, filled = true): VectorNetwork {
  const net = emptyNetwork()
  const loops: number[][] = []
  for (const contour of contoursOf(path)) {
    const curves = contour.curves.filter(
      (c) => !c.straight || Math.abs(c.x3 - c.x0) > 1e-6 || Math.abs(c.y3 - c.y0) > 1e-6,
    )
    if (curves.length === 0) continue
    const first = net.vertices.length
    const loop: number[] = []
    net.vertices.push({ x: curves[0].x0, y: curves[0].y0, style: 0 })
    curves.forEach((c, i) => {
      const last = i === curves.length - 1
      const b = last && contour.closed ? first : net.vertices.push({ x: c.x3, y: c.y3, style: 0 }) - 1
      const a = i === 0 ? first : first + i
      loop.push(
        net.segments.push({
          a,
          b,
          ax: c.straight ? 0 : c.x1 - c.x0,
          ay: c.straight ? 0 : c.y1 - c.y0,
          bx: c.straight ? 0 : c.x2 - c.x3,
          by: c.straight ? 0 : c.y2 - c.y3,
          style: 0,
        }) - 1,
      )
    })
    if (contour.closed) loops.push(loop)
  }
  if (filled && loops.length > 0) net.regions.push({ evenOdd: !!path.evenOdd, style: 0, loops })
  return net
}

export interface NetworkBox {
  x: number
  y: number
  width: number
  height: number
}

/** Returns the smallest box around a network's curves and unconnected points. */
export function networkBox(net: VectorNetwork): NetworkBox {
  const curves = net.segments.map((s) => segmentCurve(net, s))
  const b = pathBounds(
    pathFromContours(curves.map((c) => ({ curves: [c], closed: false, x: c.x0, y: c.y0 }))),
  )
  let [x0, y0, x1, y1] = b ? [b.x0, b.y0, b.x1, b.y1] : [Infinity, Infinity, -Infinity, -Infinity]
  for (const v of net.vertices) {
    x0 = Math.min(x0, v.x)
    y0 = Math.min(y0, v.y)
    x1 = Math.max(x1, v.x)
    y1 = Math.max(y1, v.y)
  }
  return x1 >= x0 ? { x: x0, y: y0, width: x1 - x0, height: y1 - y0 } : { x: 0, y: 0, width: 0, height: 0 }
}

/**
 * Returns the fields that store a network in a layer. `transform` converts from the network's coordinates to those of
 * the layer's parent. The layer's box is fitted to the network without moving it on the page.
 */
export function networkLayerFields(
  doc: Doc,
  net: VectorNetwork,
  transform: Matrix,
  styles?: NodeChange[],
): Pick<NodeChange, 'vectorData' | 'size' | 'transform'> {
  const box = networkBox(net)
  const moved: VectorNetwork = {
    ...net,
    vertices: net.vertices.map((v) => ({ ...v, x: v.x - box.x, y: v.y - box.y })),
  }
  const size = { x: box.width, y: box.height }
  return {
    vectorData: {
      vectorNetworkBlob: doc.addPathShape(encodeNetwork(moved)),
      normalizedSize: size,
      ...(styles?.length ? { styleOverrideTable: styles } : {}),
    },
    size,
    transform: multiply(transform, translation(box.x, box.y)),
  }
}

/**
 * Combines several networks into one, without connecting them. `styleOf` returns the new number for each style; without
 * it, styles are dropped.
 */
export function combineNetworks(
  parts: readonly { net: VectorNetwork; styleOf?: (style: number, region: boolean) => number }[],
): VectorNetwork {
  const all = emptyNetwork()
  for (const { net, styleOf = () => 0 } of parts) {
    const v = all.vertices.length
    const s = all.segments.length
    // Push items one by one: spreading a very long array into arguments overflows the stack.
    for (const p of net.vertices) all.vertices.push({ ...p, style: styleOf(p.style, false) })
    for (const g of net.segments) all.segments.push({ ...g, a: g.a + v, b: g.b + v, style: 0 })
    for (const r of net.regions)
      all.regions.push({
        ...r,
        style: styleOf(r.style, true),
        loops: r.loops.map((l) => l.map((i) => i + s)),
      })
  }
  return all
}

export function transformNetwork(net: VectorNetwork, m: Matrix): VectorNetwork {
  const turn = (x: number, y: number): [number, number] => [m.m00 * x + m.m01 * y, m.m10 * x + m.m11 * y]
  return {
    ...net,
    vertices: net.vertices.map((v) => {
      const [x, y] = turn(v.x, v.y)
      return { ...v, x: x + m.m02, y: y + m.m12 }
    }),
    segments: net.segments.map((s) => {
      const [ax, ay] = turn(s.ax, s.ay)
      const [bx, by] = turn(s.bx, s.by)
      return { ...s, ax, ay, bx, by }
    }),
  }
}
