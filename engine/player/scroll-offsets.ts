import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { invert, multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { ConstraintType } from '../../src/shared/schema/index.ts'
import { clipsChildren, visibleTransformInParent, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer, Vector } from '../layer.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import type { VisibleScreen } from './visible-designs.ts'

/** Computes how far frames can be scrolled, and where their layers are while scrolled. */

export const clampFromZero = (value: number, most: number) => Math.max(0, Math.min(value, most))
const NO_SHIFT: Vector = Object.freeze({ x: 0, y: 0 })

export const isFixed = (layer: Layer) => layer.get('scrollBehavior') === 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME'

const reaches = new WeakMap<Layer, { rev: number; reach: Vector }>()

/** Returns how far a frame's contents extend beyond its edges, which is how far it can be scrolled. */
export function maxScrollOf(layer: Layer): Vector {
  const direction = layer.get('scrollDirection') ?? 'NONE'
  if (direction === 'NONE' || !clipsChildren(layer)) return NO_SHIFT
  const known = reaches.get(layer)
  if (known?.rev === layer.rev) return known.reach
  let [right, bottom] = [0, 0]
  for (const child of layer.children) {
    if (!child.get('visible') || isFixed(child)) continue
    const { size } = child.laid
    const box = transformedBounds(visibleTransformInParent(child), 0, 0, size.x, size.y)
    right = Math.max(right, box.x + box.width)
    bottom = Math.max(bottom, box.y + box.height)
  }
  if (isAutoLayoutMode(layer.get('stackMode'))) {
    right += layer.get('stackPaddingRight')
    bottom += layer.get('stackPaddingBottom')
  }
  const { x, y } = layer.laid.size
  const reach = {
    x: direction === 'VERTICAL' ? 0 : Math.max(0, right - x),
    y: direction === 'HORIZONTAL' ? 0 : Math.max(0, bottom - y),
  }
  reaches.set(layer, { rev: layer.rev, reach })
  return reach
}

/**
 * How far scrolling has moved the layers of a screen or overlay. Each offset is relative to the layer's position in the
 * document, in its parent's coordinates.
 */
export class ScrollOffsets {
  /** The scroll position of each scrolled layer. Its children are moved by that distance. */
  readonly #scrolled = new Map<Layer, Vector>()
  readonly #stuck = new Map<Layer, Vector>()

  constructor(readonly shown: VisibleScreen) {
    const { node, inner, scrolls } = shown
    if (inner.x || inner.y) this.#scrolled.set(node, inner)
    const survey = interactiveLayersOf(node)
    for (const layer of survey.scrollers) {
      const at = layer === node ? undefined : scrolls[layer.id]
      if (!at) continue
      const most = maxScrollOf(layer)
      const [x, y] = [clampFromZero(at[0], most.x), clampFromZero(at[1], most.y)]
      if (x || y) this.#scrolled.set(layer, { x, y })
    }
    for (const layer of survey.sticky) this.#keepStickyLayer(layer)
  }

  /** Yields the layers that scrolling has moved, and the frames whose contents are scrolled. */
  *movedLayers(): Generator<Layer> {
    yield* this.#scrolled.keys()
    yield* this.#stuck.keys()
    // fixed layers are moved against the scroll, so that they stay in place
    for (const child of this.shown.node.children) {
      const by = isFixed(child) && this.offsetOf(child)
      if (by && (by.x || by.y)) yield child
    }
  }

  offsetOf(layer: Layer): Vector | null {
    const { parent } = layer
    if (!parent) return null
    if (isFixed(layer)) return parent === this.shown.node ? fixedOffsetOf(this.shown, layer) : null
    const stuck = this.#stuck.get(layer)
    const by = this.#scrolled.get(parent)
    if (!by) return stuck ?? null
    return { x: (stuck?.x ?? 0) - by.x, y: (stuck?.y ?? 0) - by.y }
  }

  /**
   * Keeps a sticky layer at the upper edge of the scrolling frame until the end of the layer's parent pushes it out.
   */
  #keepStickyLayer(layer: Layer) {
    const { node, outer, inner, top } = this.shown
    const { parent } = layer
    if (!parent || isFixed(layer)) return
    let up: Layer | null = parent
    while (up && up !== node && !this.#scrolled.has(up)) up = up.parent
    if (!up) return
    const scroll =
      up === node ? { x: outer.x + inner.x, y: outer.y + inner.y + top } : this.#scrolled.get(up)!
    const { by, matrix } = stickyOffsetIn(up, layer, scroll)
    if (!by.x && !by.y) return
    // convert the offset from the scrolling frame's coordinates to those of the layer's parent
    const turn = { ...invert(multiply(matrix, invert(layer.laid.transform))), m02: 0, m12: 0 }
    this.#stuck.set(layer, {
      x: turn.m00 * by.x + turn.m01 * by.y,
      y: turn.m10 * by.x + turn.m11 * by.y,
    })
  }
}

/**
 * Returns the offset that keeps a sticky layer visible while a frame is scrolled, and the layer's original position in
 * that frame.
 */
function stickyOffsetIn(scroller: Layer, layer: Layer, scroll: Vector) {
  const parent = layer.parent!
  let matrix = layer.laid.transform
  for (let up = parent; up !== scroller; up = up.parent!) matrix = multiply(up.laid.transform, matrix)
  const { x: width, y: height } = layer.laid.size
  const box = transformedBounds(matrix, 0, 0, width, height)
  const own = transformedBounds(layer.laid.transform, 0, 0, width, height)
  // if the sticky layer is directly in the scrolling frame, it can stay until the end of the scrollable content
  const most = scroller === parent ? maxScrollOf(parent) : NO_SHIFT
  const room = {
    x: parent.laid.size.x + most.x - own.x - own.width,
    y: parent.laid.size.y + most.y - own.y - own.height,
  }
  // if the layer extends beyond the frame's edge in the document, it does so by the same distance while it sticks
  const by = {
    x: clampFromZero(scroll.x - Math.max(0, box.x), room.x),
    y: clampFromZero(scroll.y - Math.max(0, box.y), room.y),
  }
  return { by, box, matrix }
}

/**
 * Returns the offset that keeps a fixed layer at its position in the visible part of a screen. A layer near the end of
 * a long screen would never be visible that way, so it keeps its distance from the end of the visible part instead.
 */
function fixedOffsetOf({ node, outer, top, view }: VisibleScreen, layer: Layer): Vector {
  const { size, transform } = layer.laid
  const box = transformedBounds(transform, 0, 0, size.x, size.y)
  const whole = node.laid.size
  const toEnd = (
    tie: ConstraintType | undefined,
    start: number,
    length: number,
    room: number,
    drawn: number,
  ) => {
    const isHidden = tie === 'MAX' ? start + length > room : start >= room
    const by = room - drawn
    return isHidden && by < 0 && start + by >= 0 ? by : 0
  }
  return {
    x: outer.x + toEnd(layer.get('horizontalConstraint'), box.x, box.width, view.x, whole.x),
    // the canvas extends beyond the visible window by `top` both above and below, so subtract it twice
    y: outer.y + top + toEnd(layer.get('verticalConstraint'), box.y, box.height, view.y - 2 * top, whole.y),
  }
}

/**
 * Returns the height that fixed and sticky bars cover at the upper edge of a scrolling frame, once it has been scrolled
 * to `target`.
 */
export function pinnedHeaderHeight(
  screen: DocNode,
  scroller: Layer,
  viewSize: Vector,
  target: Layer,
  scrollPosition: Vector,
) {
  const isApart = (bar: Layer) => !withAncestors(bar).includes(target) && !withAncestors(target).includes(bar)
  const isScrolledHere = (bar: Layer) => {
    let up = bar.parent
    while (up && up !== scroller && up !== screen && !maxScrollOf(up).x && !maxScrollOf(up).y) up = up.parent
    return up === scroller
  }
  const fixed = scroller.children
    .filter((bar) => isFixed(bar) && bar.get('visible') && isApart(bar))
    .map((bar) => transformedBounds(bar.laid.transform, 0, 0, bar.laid.size.x, bar.laid.size.y))
  const sticky = interactiveLayersOf(screen)
    .sticky.filter((bar) => !isFixed(bar) && isScrolledHere(bar) && isApart(bar))
    .map((bar) => {
      const { by, box } = stickyOffsetIn(scroller, bar, scrollPosition)
      return { ...box, y: box.y + by.y - scrollPosition.y }
    })
  let covered = 0
  for (const { y, width, height } of [...fixed, ...sticky].sort((a, b) => a.y - b.y)) {
    const isBar = width >= viewSize.x / 2 && y + height <= viewSize.y / 2
    if (isBar && y <= covered) covered = Math.max(covered, y + height)
  }
  return covered
}
