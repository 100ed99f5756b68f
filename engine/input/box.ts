import { apply, invert, isFlat, multiply, translation } from '../../src/shared/geometry/matrix.ts'
import { layerBox } from '../doc/layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix, Vector } from '../layer.ts'

/** The box around the selection: one layer's own, turned with it; several have an upright one. */
export interface SelectionBox {
  layers: readonly Layer[]
  /** From the box's space to the page. */
  matrix: Matrix
  size: Vector
}

export function selectionBox(it: EngineInstance): SelectionBox | null {
  const layers = it.shownLayers
  if (!layers.length) return null
  if (layers.length === 1) {
    const layer = layers[0]!
    return { layers, matrix: it.doc.pageMatrix(layer), size: layer.laid.size }
  }
  // every frame asks, with thousands selected: a box made for each would be work for the garbage collector
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const layer of layers) {
    const { x, y, width, height } = layerBox(layer)
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { layers, matrix: translation(left, top), size: { x: right - left, y: bottom - top } }
}

/** Which edges a handle moves: −1 the near one, 1 the far one, 0 none. */
export interface Handle {
  x: -1 | 0 | 1
  y: -1 | 0 | 1
}

/** Edge handles vanish when the box gets smaller than this. */
export const LEAST_EDGE = 24
const REACH = 6
const EDGE_REACH = 4
/** Turning begins in a ring around a corner, thin enough that one can draw and pull close to a selection. */
const TURN_FROM = 6
const TURN_TO = 16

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

/** A text of one line is lower than that; what people drag there is its width. */
export const isLowText = (box: SelectionBox, height: number): boolean =>
  height < LEAST_EDGE && box.layers.length === 1 && box.layers[0]!.get('type') === 'TEXT'

/** Screen pixels: what is so thin lies under its edges' handles. It is moved by its middle, and resized at its corners. */
const THIN = 8

/** None of a layer that motion scales to nothing: nobody sees where they would be. */
export function handleAt(it: EngineInstance, box: SelectionBox, x: number, y: number): Handle | null {
  if (isFlat(box.matrix)) return null
  const { width, height } = screenBox(it, box)
  const page = it.toPage(x, y)
  const own = apply(invert(box.matrix), page.x, page.y)
  // in screen pixels along the box's sides
  const across = box.size.x ? (own.x / box.size.x) * width : own.x * it.camera.zoom
  const down = box.size.y ? (own.y / box.size.y) * height : own.y * it.camera.zoom
  const atX = sideAt(across, width)
  const atY = sideAt(down, height)
  const low = isLowText(box, height)
  if (atX && (low ? down >= -REACH && down <= height + REACH : atY)) return { x: atX, y: low ? 0 : atY }
  // edges: anywhere along them
  const near = (distance: number) => Math.abs(distance) <= EDGE_REACH
  if (width >= LEAST_EDGE && height > THIN && !low && across > 0 && across < width) {
    if (near(down)) return { x: 0, y: -1 }
    if (near(down - height)) return { x: 0, y: 1 }
  }
  if (height >= LEAST_EDGE && width > THIN && down > 0 && down < height) {
    if (near(across)) return { x: -1, y: 0 }
    if (near(across - width)) return { x: 1, y: 0 }
  }
  return null
}

/** Which end of a side a point lies at. Inside small boxes the ends reach less far, or nobody could grab them. */
function sideAt(at: number, length: number): -1 | 0 | 1 {
  const inner = Math.min(REACH, length / 4)
  if (at >= length - inner && at <= length + REACH) return 1
  return at >= -REACH && at <= inner ? -1 : 0
}

/** The corner whose turning ring a point lies in. */
export function turnAt(it: EngineInstance, box: SelectionBox, x: number, y: number): Handle | null {
  if (isFlat(box.matrix) || insideBox(it, box, x, y)) return null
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
