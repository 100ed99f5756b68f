import {
  invert,
  isDegenerate,
  multiply,
  transformPoint,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix, Vector } from '../layer.ts'

/**
 * The box around the selection. For a single layer, this is the layer's box, rotated like the layer. For several
 * layers, the box isn't rotated.
 */
export interface SelectionBox {
  layers: readonly Layer[]
  /** The transform from the box's coordinates to those of the page. */
  matrix: Matrix
  size: Vector
}

export function selectionBox(engine: EngineInstance): SelectionBox | null {
  const layers = engine.userSelectedLayers
  if (!layers.length) return null
  if (layers.length === 1) {
    const layer = layers[0]!
    return { layers, matrix: engine.doc.pageMatrix(layer), size: layer.laid.size }
  }
  // runs in every frame with thousands of selected layers, so it creates no combined box for each of them
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const layer of layers) {
    const { x, y, width, height } = boundingBoxOnPage(layer)
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { layers, matrix: translation(left, top), size: { x: right - left, y: bottom - top } }
}

/** The sides of a box that a resize handle moves: −1 for left or top, 1 for right or bottom, 0 for none. */
export interface ResizeHandle {
  x: -1 | 0 | 1
  y: -1 | 0 | 1
}

/**
 * Minimum length of a side of the selection box, in screen pixels, for the side to have a resize handle. Shorter sides
 * only have handles at their corners.
 */
export const MIN_SIDE_WITH_HANDLE = 24
/** Distance from a corner within which the pointer grabs its resize handle, in screen pixels. */
const CORNER_REACH = 6
/** Distance from a side within which the pointer grabs its resize handle, in screen pixels. */
const SIDE_REACH = 4
/** Inner radius of the ring around each corner in which a drag rotates the selection, in screen pixels. */
const ROTATE_RING_INNER = 6
/**
 * Outer radius of the ring around each corner in which a drag rotates the selection, in screen pixels. The ring is
 * thin, so that users can draw or start a marquee close to a selection.
 */
const ROTATE_RING_OUTER = 16

export function cornerOnScreen(it: EngineInstance, box: SelectionBox, x: number, y: number): Vector {
  const page = transformPoint(box.matrix, (box.size.x * (x + 1)) / 2, (box.size.y * (y + 1)) / 2)
  return it.toScreen(page.x, page.y)
}

/** Returns the size of the box on the screen in pixels, and its rotation in degrees. */
export function sizeOnScreen(engine: EngineInstance, box: SelectionBox) {
  const { m00, m01, m10, m11 } = multiply(translation(0, 0), box.matrix)
  const { zoom } = engine.camera
  return {
    width: Math.hypot(m00, m10) * box.size.x * zoom,
    height: Math.hypot(m01, m11) * box.size.y * zoom,
    angle: (Math.atan2(m10, m00) * 180) / Math.PI,
  }
}

/**
 * Whether the box contains a single text that is only about one line high. Dragging a corner then only changes the
 * width.
 */
export const isSingleLineText = (box: SelectionBox, height: number): boolean =>
  height < MIN_SIDE_WITH_HANDLE && box.layers.length === 1 && box.layers[0]!.get('type') === 'TEXT'

/**
 * Boxes up to this thickness, in screen pixels, have no handles on their long sides, because these would cover the
 * whole box. Users can drag such a box by its middle, and resize it at its corners.
 */
const MAX_THIN_SIDE = 8

/**
 * Returns the resize handle at a position on the canvas, or null. Layers that an animation has scaled to nothing have
 * no handles.
 */
export function resizeHandleAt(
  engine: EngineInstance,
  box: SelectionBox,
  x: number,
  y: number,
): ResizeHandle | null {
  if (isDegenerate(box.matrix)) return null
  const { width, height } = sizeOnScreen(engine, box)
  const page = engine.toPage(x, y)
  const own = transformPoint(invert(box.matrix), page.x, page.y)
  // the position along both sides of the box, in screen pixels
  const across = box.size.x ? (own.x / box.size.x) * width : own.x * engine.camera.zoom
  const down = box.size.y ? (own.y / box.size.y) * height : own.y * engine.camera.zoom
  const atX = nearbyEndOfSide(across, width)
  const atY = nearbyEndOfSide(down, height)
  const low = isSingleLineText(box, height)
  if (atX && (low ? down >= -CORNER_REACH && down <= height + CORNER_REACH : atY))
    return { x: atX, y: low ? 0 : atY }
  // the handle of a side can be grabbed anywhere along the side
  const near = (distance: number) => Math.abs(distance) <= SIDE_REACH
  if (width >= MIN_SIDE_WITH_HANDLE && height > MAX_THIN_SIDE && !low && across > 0 && across < width) {
    if (near(down)) return { x: 0, y: -1 }
    if (near(down - height)) return { x: 0, y: 1 }
  }
  if (height >= MIN_SIDE_WITH_HANDLE && width > MAX_THIN_SIDE && down > 0 && down < height) {
    if (near(across)) return { x: -1, y: 0 }
    if (near(across - width)) return { x: 1, y: 0 }
  }
  return null
}

/**
 * Returns which end of a side a position is at: −1 for the start, 1 for the end, 0 for neither. In small boxes the ends
 * are shorter, so that the pointer can still grab the middle.
 */
function nearbyEndOfSide(position: number, length: number): -1 | 0 | 1 {
  const inner = Math.min(CORNER_REACH, length / 4)
  if (position >= length - inner && position <= length + CORNER_REACH) return 1
  return position >= -CORNER_REACH && position <= inner ? -1 : 0
}

/** Returns the corner around which a drag from this position on the canvas rotates the selection, or null. */
export function rotationCornerAt(
  engine: EngineInstance,
  box: SelectionBox,
  x: number,
  y: number,
): ResizeHandle | null {
  if (isDegenerate(box.matrix) || isInsideSelectionBox(engine, box, x, y)) return null
  for (const hy of [-1, 1] as const)
    for (const hx of [-1, 1] as const) {
      const p = cornerOnScreen(engine, box, hx, hy)
      const away = Math.hypot(p.x - x, p.y - y)
      if (away > ROTATE_RING_INNER && away <= ROTATE_RING_OUTER) return { x: hx, y: hy }
    }
  return null
}

export function isInsideSelectionBox(
  engine: EngineInstance,
  box: SelectionBox,
  x: number,
  y: number,
): boolean {
  const a = cornerOnScreen(engine, box, -1, -1)
  const b = cornerOnScreen(engine, box, 1, -1)
  const d = cornerOnScreen(engine, box, -1, 1)
  const det = (b.x - a.x) * (d.y - a.y) - (b.y - a.y) * (d.x - a.x)
  if (!det) return false
  const u = ((x - a.x) * (d.y - a.y) - (y - a.y) * (d.x - a.x)) / det
  const v = ((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)) / det
  return u >= 0 && u <= 1 && v >= 0 && v <= 1
}
