import { layerBox } from '../calls/reads.ts'
import { apply, multiply, translation, union } from '../doc/matrix.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix, Vector } from '../layer.ts'

/** The box around the selection: one layer's own, turned with it; several have an upright one. */
export interface SelectionBox {
  layers: readonly Layer[]
  /** From the box's space to the page. */
  matrix: Matrix
  size: Vector
}

export function selectionBox(it: EngineInstance, refs = it.shownSelection): SelectionBox | null {
  const layers = it.layers(refs)
  if (!layers.length) return null
  if (layers.length === 1) {
    const layer = layers[0]!
    return { layers, matrix: it.doc.pageMatrix(layer), size: layer.laid.size }
  }
  let box: Box | null = null
  for (const layer of layers) box = union(box, layerBox(it, layer))
  return { layers, matrix: translation(box!.x, box!.y), size: { x: box!.width, y: box!.height } }
}

/** Which edges a handle moves: −1 the near one, 1 the far one, 0 none. */
export interface Handle {
  x: -1 | 0 | 1
  y: -1 | 0 | 1
}

/** Edge handles vanish when the box gets smaller than this. */
export const LEAST_EDGE = 24
const REACH = 6
/** Turning begins so far outside a corner. */
const TURN_FROM = 6
const TURN_TO = 20

export function corner(it: EngineInstance, box: SelectionBox, x: number, y: number): Vector {
  const page = apply(box.matrix, (box.size.x * (x + 1)) / 2, (box.size.y * (y + 1)) / 2)
  return it.toScreen(page.x, page.y)
}

/** The box's directions on screen: lengths in pixels, and how far it is turned in degrees. */
export function screenBox(it: EngineInstance, box: SelectionBox) {
  const { m00, m01, m10, m11 } = multiply(translation(0, 0), box.matrix)
  const { zoom } = it.camera
  return {
    width: Math.hypot(m00, m10) * box.size.x * zoom,
    height: Math.hypot(m01, m11) * box.size.y * zoom,
    angle: (Math.atan2(m10, m00) * 180) / Math.PI,
  }
}

export function handleAt(it: EngineInstance, box: SelectionBox, x: number, y: number): Handle | null {
  const { width, height } = screenBox(it, box)
  const near = (hx: number, hy: number) => {
    const p = corner(it, box, hx, hy)
    return Math.abs(p.x - x) <= REACH && Math.abs(p.y - y) <= REACH
  }
  for (const hy of [1, -1] as const)
    for (const hx of [1, -1] as const) if (near(hx, hy)) return { x: hx, y: hy }
  // edges: anywhere along them
  const along = (a: Vector, b: Vector) => {
    const length = Math.hypot(b.x - a.x, b.y - a.y) || 1
    const t = ((x - a.x) * (b.x - a.x) + (y - a.y) * (b.y - a.y)) / length
    const off = Math.abs((x - a.x) * (b.y - a.y) - (y - a.y) * (b.x - a.x)) / length
    return t > 0 && t < length && off <= 4
  }
  const [tl, tr, br, bl] = [
    corner(it, box, -1, -1),
    corner(it, box, 1, -1),
    corner(it, box, 1, 1),
    corner(it, box, -1, 1),
  ]
  if (width >= LEAST_EDGE) {
    if (along(tl, tr)) return { x: 0, y: -1 }
    if (along(bl, br)) return { x: 0, y: 1 }
  }
  if (height >= LEAST_EDGE) {
    if (along(tl, bl)) return { x: -1, y: 0 }
    if (along(tr, br)) return { x: 1, y: 0 }
  }
  return null
}

/** The corner whose turning ring a point lies in. */
export function turnAt(it: EngineInstance, box: SelectionBox, x: number, y: number): Handle | null {
  const inside = insideBox(it, box, x, y)
  if (inside) return null
  for (const hy of [-1, 1] as const)
    for (const hx of [-1, 1] as const) {
      const p = corner(it, box, hx, hy)
      const away = Math.hypot(p.x - x, p.y - y)
      if (away > TURN_FROM && away <= TURN_TO) return { x: hx, y: hy }
    }
  return null
}

export function insideBox(it: EngineInstance, box: SelectionBox, x: number, y: number): boolean {
  const a = corner(it, box, -1, -1)
  const b = corner(it, box, 1, -1)
  const d = corner(it, box, -1, 1)
  const det = (b.x - a.x) * (d.y - a.y) - (b.y - a.y) * (d.x - a.x)
  if (!det) return false
  const u = ((x - a.x) * (d.y - a.y) - (y - a.y) * (d.x - a.x)) / det
  const v = ((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)) / det
  return u >= 0 && u <= 1 && v >= 0 && v <= 1
}
