import { boundsOfLayer } from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { clipsChildren, hasOwnPaints } from '../doc/layer-tree.ts'
import { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { hooks, type PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { mixesWithBackground } from './blend.ts'
import { isBackdropEffect, isShadow } from './effects.ts'
import { cornerRadiiOf } from './outline.ts'
import { isOpaqueColor, isOpaqueImage } from './paints.ts'

/** An area of a container: left, top, right and bottom. */
type EdgeArea = readonly [number, number, number, number]

/**
 * An area at the edge of a container in which an opaque box, such as a header, hides everything else. The box ends at
 * the same edge.
 */
export interface CoveredEdge {
  /** The opaque box. */
  by: Layer
  /** The position of the box in the container. */
  x: number
  y: number
  paint: Paint
  /**
   * The area in the container's coordinates. It extends far beyond the edges that the box shares with the container.
   */
  part: EdgeArea
  /** Children of the container that are behind the box and extend to the same edge. */
  under: Layer[]
}

const BOXES = new Set(['FRAME', 'SYMBOL', 'INSTANCE', 'RECTANGLE', 'ROUNDED_RECTANGLE'])
/** Maximum number of covered edges per container. Painting more of them would take too long for a small improvement. */
const MAX_COVERED_EDGES = 6
/** Maximum number of layers to search for covered edges in a container. */
const MOST_LAYERS = 500
const FAR = 1e5
/**
 * How far inside the box the covered area ends. The smoothed edges of the box are partly transparent and wouldn't hide
 * the layers behind them.
 */
const EDGE_INSET = 1
/**
 * Width of the strip along an edge that is painted with an image. It covers the pixel at the edge, even if the page is
 * zoomed out a bit.
 */
const IMAGE_STRIP_WIDTH = 2
/** Tolerance for the rounding errors of layout. */
const LAYOUT_TOLERANCE = 1e-3
const ALL: EdgeArea = [-FAR, -FAR, FAR, FAR]
const NONE: readonly CoveredEdge[] = []

const known = new WeakMap<Layer, { look: number; rims: readonly CoveredEdge[] }>()

/**
 * Finds the areas at a container's edges where only one opaque box may be painted, the frontmost box first.
 *
 * If a header ends exactly where its frame ends, the smoothed edges of both cover the same pixels only partly. The
 * frame's colour would then be visible as a thin line around the header.
 */
export function findCoveredEdges(
  container: Layer,
  isPaintedApart?: PaintSettings['isAway'],
): readonly CoveredEdge[] {
  if (isPaintedApart?.(container) || !sharesEdgeWithChild(container)) return NONE
  const look = (container as Partial<DocNode>).appearanceVersion ?? container.rev
  let found = known.get(container)
  if (found?.look !== look) {
    const search: Search = { container, rims: [], left: MOST_LAYERS }
    searchForCoveredEdges(search, container, 0, 0, ALL)
    known.set(container, (found = { look, rims: search.rims.length ? search.rims : NONE }))
  }
  const { rims } = found
  if (!isPaintedApart || !rims.length) return rims
  return rims.filter(({ by }) => {
    for (let up: Layer | null = by; up && up !== container; up = up.parent)
      if (isPaintedApart(up)) return false
    return true
  })
}

/** Whether any child has an edge in common with the container. This quick test excludes most containers. */
function sharesEdgeWithChild({ laid: { size }, children }: Layer): boolean {
  for (const { laid } of children) {
    const { m02, m12 } = laid.transform
    if (isSamePosition(m02, 0) || isSamePosition(m12, 0)) return true
    if (isSamePosition(m02 + laid.size.x, size.x) || isSamePosition(m12 + laid.size.y, size.y)) return true
  }
  return false
}

interface Search {
  container: Layer
  rims: CoveredEdge[]
  /** How many more layers may be searched. In a large design, searching may have to decode them first. */
  left: number
}

/**
 * Searches the children of `layer`, which is at (`x`, `y`) in the container. `visibleArea` is the part of the container
 * in which these children are visible.
 */
function searchForCoveredEdges(search: Search, layer: Layer, x: number, y: number, visibleArea: EdgeArea) {
  const { container, rims } = search
  search.left -= layer.children.length
  if (search.left < 0 || layer.children.some((child) => child.get('mask'))) return
  const children = childrenInPaintOrder(layer, layer.children)
  const { x: width, y: height } = container.laid.size
  for (let i = children.length - 1; i >= 0; i--) {
    const child = children[i]!
    const box = boundsOfLayer(child.laid.transform, child.laid.size)
    const left = x + box.x
    const top = y + box.y
    const right = left + box.width
    const bottom = top + box.height
    // layers of any shape are considered here, as they can extend to the edge too
    const isWithin =
      left > LAYOUT_TOLERANCE &&
      top > LAYOUT_TOLERANCE &&
      right < width - LAYOUT_TOLERANCE &&
      bottom < height - LAYOUT_TOLERANCE
    if ((isWithin && !rims.length) || !child.get('visible')) continue
    // At covered edges, the container is painted in the colour of the box in front. A blur or glass effect in this
    // layer would show that colour, so discard the edges that were found so far
    if (rims.length && containsBackdropEffect(child)) rims.length = 0
    if (isWithin) continue
    // Edges of the container only hide parts of this child if the container clips its children. Otherwise the child may
    // extend beyond the container, and is painted completely
    if (layer === container && clipsChildren(container))
      for (const { paint, part, under } of rims) {
        // an image may not have loaded yet, so the layers behind it are painted too
        if (!isOpaqueColor(paint)) continue
        const reaches =
          (part[0] === -FAR && left <= LAYOUT_TOLERANCE) ||
          (part[1] === -FAR && top <= LAYOUT_TOLERANCE) ||
          (part[2] === FAR && right >= width - LAYOUT_TOLERANCE) ||
          (part[3] === FAR && bottom >= height - LAYOUT_TOLERANCE)
        if (reaches && left < part[2] && right > part[0] && top < part[3] && bottom > part[1])
          under.push(child)
      }
    if (rims.length >= MAX_COVERED_EDGES || !isOpaqueBoxIfFilled(child)) continue
    const [l, t, r, b] = [
      isSamePosition(left, 0),
      isSamePosition(top, 0),
      isSamePosition(right, width),
      isSamePosition(bottom, height),
    ]
    if (!(l || t || r || b)) continue
    const [tl, tr, br, bl] = cornerBendsOf(child)
    // if the box has a rounded corner in a corner of the container, the layers behind it are visible there
    if ((l && t && tl) || (r && t && tr) || (r && b && br) || (l && b && bl)) continue
    const part: EdgeArea = [
      Math.max(visibleArea[0], l ? -FAR : left + EDGE_INSET + Math.max(t ? tl : 0, b ? bl : 0)),
      Math.max(visibleArea[1], t ? -FAR : top + EDGE_INSET + Math.max(tl, tr)),
      Math.min(visibleArea[2], r ? FAR : right - EDGE_INSET - Math.max(t ? tr : 0, b ? br : 0)),
      Math.min(visibleArea[3], b ? FAR : bottom - EDGE_INSET - Math.max(bl, br)),
    ]
    if (part[0] >= part[2] || part[1] >= part[3]) continue
    if (child.children.length) searchForCoveredEdges(search, child, left, top, part)
    const paint = child.get('fillPaints').findLast((fill) => isOpaqueColor(fill) || isOpaqueImage(fill))
    if (!paint) continue
    const parts = isOpaqueColor(paint) ? [part] : edgeStripsOf(part, width, height)
    rims.push(...parts.map((each) => ({ by: child, x: left, y: top, paint, part: each, under: [] })))
  }
}

/** Divides an area into strips along the shared edges. Painting a whole image twice would take too long. */
function edgeStripsOf([left, top, right, bottom]: EdgeArea, width: number, height: number): EdgeArea[] {
  const strips: EdgeArea[] = []
  if (left === -FAR) strips.push([left, top, IMAGE_STRIP_WIDTH, bottom])
  if (right === FAR) strips.push([width - IMAGE_STRIP_WIDTH, top, right, bottom])
  if (top === -FAR) strips.push([left, top, right, IMAGE_STRIP_WIDTH])
  if (bottom === FAR) strips.push([left, height - IMAGE_STRIP_WIDTH, right, bottom])
  return strips
}

/** Returns how far from each corner the sides of a box begin to bend. */
function cornerBendsOf(box: Layer): readonly number[] {
  const smoothing = box.get('cornerSmoothing') ?? 0
  return smoothing ? cornerRadiiOf(box).map((radius) => radius * (1 + smoothing)) : cornerRadiiOf(box)
}

const lookers = new WeakMap<Layer, { rev: number; looks: boolean }>()

/** Whether a layer or its content has an effect that shows the layers behind it, such as a background blur or glass. */
function containsBackdropEffect(layer: Layer): boolean {
  // reading a layer without children is as fast as looking up an earlier result
  if (layer instanceof DocNode && layer.type !== 'INSTANCE' && !layer.isUnopened && !layer.nodes.length)
    return searchForBackdropEffect(layer)
  const known = lookers.get(layer)
  if (known?.rev === layer.rev) return known.looks
  const looks = searchForBackdropEffect(layer)
  lookers.set(layer, { rev: layer.rev, looks })
  return looks
}

/** Whether a layer or its content has a background blur or glass. Layers that surely have none aren't decoded. */
function searchForBackdropEffect(layer: Layer): boolean {
  const node = layer instanceof DocNode ? layer : null
  if (node?.type === 'INSTANCE') return hooks.backdropReach(node) > 0
  if (!node || node.mayHaveTraits(Trait.BACKDROP)) {
    // reading the record is faster than `get`, and enough for layers that nothing overrides
    const effects = node?.visibleRecord ? node.visibleRecord.effects : layer.get('effects')
    if (effects?.some(isBackdropEffect)) return true
  }
  if (node?.isUnopened && !node.mayHideTraits(Trait.BACKDROP)) return false
  return layer.children.some(containsBackdropEffect)
}

const isSamePosition = (a: number, b: number) => Math.abs(a - b) < LAYOUT_TOLERANCE

/** Whether a layer is an unrotated box that hides everything behind it, provided that it has an opaque fill. */
function isOpaqueBoxIfFilled(layer: Layer): boolean {
  const { m00, m01, m10, m11 } = layer.laid.transform
  if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return false
  if (!BOXES.has(layer.get('type')) || !hasOwnPaints(layer)) return false
  if (layer.get('opacity') < 1 || mixesWithBackground(layer.get('blendMode'))) return false
  return layer
    .get('effects')
    .every((e) => e.visible === false || isShadow(e, 'DROP_SHADOW') || isShadow(e, 'INNER_SHADOW'))
}
