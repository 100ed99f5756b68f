import { placedBox } from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsItself } from '../doc/layers.ts'
import { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { hooks, type Look } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { paintOrder } from '../layout/order.ts'
import { blends } from './blend.ts'
import { isBackdropEffect, isShadow } from './effects.ts'
import { cornersOf } from './outline.ts'
import { isOpaque, isWholePicture } from './paints.ts'

/** An area of a container: left, top, right and bottom. */
type Part = readonly [number, number, number, number]

/**
 * An area at the edge of a container in which an opaque box, such as a header, hides everything else. The box ends at
 * the same edge.
 */
export interface Rim {
  /** The opaque box. */
  by: Layer
  /** The position of the box in the container. */
  x: number
  y: number
  paint: Paint
  /**
   * The area in the container's coordinates. It extends far beyond the edges that the box shares with the container.
   */
  part: Part
  /** Children of the container that are behind the box and extend to the same edge. */
  under: Layer[]
}

const BOXES = new Set(['FRAME', 'SYMBOL', 'INSTANCE', 'RECTANGLE', 'ROUNDED_RECTANGLE'])
/** Maximum number of covered edges per container. Painting more would take longer than they are worth. */
const MOST = 6
/** Maximum number of layers to search for covered edges in a container. */
const MOST_LAYERS = 500
const FAR = 1e5
/** The area ends this far inside the box, because the box's smoothed edges are partly transparent. */
const WITHIN = 1
/**
 * Width of the strip along an edge that is painted with an image. It covers the pixel at the edge, even if the page is
 * zoomed out a bit.
 */
const STRIP = 2
/** Tolerance for the rounding errors of layout. */
const HAIR = 1e-3
const ALL: Part = [-FAR, -FAR, FAR, FAR]
const NONE: readonly Rim[] = []

const known = new WeakMap<Layer, { look: number; rims: readonly Rim[] }>()

/**
 * Finds the areas at a container's edges where only one opaque box may be painted, the frontmost box first.
 *
 * If a header ends exactly where its frame ends, the smoothed edges of both cover the same pixels only partly. The
 * frame's colour would then be visible as a thin line around the header.
 */
export function rimsOf(container: Layer, isAway?: Look['isAway']): readonly Rim[] {
  if (isAway?.(container) || !endsWithOne(container)) return NONE
  const look = (container as Partial<DocNode>).look ?? container.rev
  let found = known.get(container)
  if (found?.look !== look) {
    const search: Search = { container, rims: [], left: MOST_LAYERS }
    gather(search, container, 0, 0, ALL)
    known.set(container, (found = { look, rims: search.rims.length ? search.rims : NONE }))
  }
  const { rims } = found
  if (!isAway || !rims.length) return rims
  return rims.filter(({ by }) => {
    for (let up: Layer | null = by; up && up !== container; up = up.parent) if (isAway(up)) return false
    return true
  })
}

/** Whether any child has an edge in common with the container. This quick test excludes most containers. */
function endsWithOne({ laid: { size }, children }: Layer): boolean {
  for (const { laid } of children) {
    const { m02, m12 } = laid.transform
    if (meets(m02, 0) || meets(m12, 0)) return true
    if (meets(m02 + laid.size.x, size.x) || meets(m12 + laid.size.y, size.y)) return true
  }
  return false
}

interface Search {
  container: Layer
  rims: Rim[]
  /** How many more layers may be searched. In a large design, searching may have to decode them first. */
  left: number
}

/**
 * Searches the children of `layer`, which starts at (`x`, `y`) in the container. The last argument is the part of the
 * container in which they are visible.
 */
function gather(search: Search, layer: Layer, x: number, y: number, room: Part) {
  const { container, rims } = search
  search.left -= layer.children.length
  if (search.left < 0 || layer.children.some((child) => child.get('mask'))) return
  const children = paintOrder(layer, layer.children)
  const { x: width, y: height } = container.laid.size
  for (let i = children.length - 1; i >= 0; i--) {
    const child = children[i]!
    const box = placedBox(child.laid.transform, child.laid.size)
    const left = x + box.x
    const top = y + box.y
    const right = left + box.width
    const bottom = top + box.height
    // layers of any shape are considered here, as they can extend to the edge too
    const isWithin = left > HAIR && top > HAIR && right < width - HAIR && bottom < height - HAIR
    if ((isWithin && !rims.length) || !child.get('visible')) continue
    // a blur or glass effect in this layer would show the colours of boxes in front of it, so the edges that these
    // cover don't count
    if (rims.length && looksAround(child)) rims.length = 0
    if (isWithin) continue
    // if the container doesn't clip its children, the part of this layer outside the container must be painted
    if (layer === container && clipsChildren(container))
      for (const { paint, part, under } of rims) {
        // an image may not have loaded yet, so the layers behind it are painted too
        if (!isOpaque(paint)) continue
        const reaches =
          (part[0] === -FAR && left <= HAIR) ||
          (part[1] === -FAR && top <= HAIR) ||
          (part[2] === FAR && right >= width - HAIR) ||
          (part[3] === FAR && bottom >= height - HAIR)
        if (reaches && left < part[2] && right > part[0] && top < part[3] && bottom > part[1])
          under.push(child)
      }
    if (rims.length >= MOST || !hidesGround(child)) continue
    const [l, t, r, b] = [meets(left, 0), meets(top, 0), meets(right, width), meets(bottom, height)]
    if (!(l || t || r || b)) continue
    const [tl, tr, br, bl] = bendsOf(child)
    // in a corner that the box shares with the container, its rounding leaves the layers behind it visible
    if ((l && t && tl) || (r && t && tr) || (r && b && br) || (l && b && bl)) continue
    const part: Part = [
      Math.max(room[0], l ? -FAR : left + WITHIN + Math.max(t ? tl : 0, b ? bl : 0)),
      Math.max(room[1], t ? -FAR : top + WITHIN + Math.max(tl, tr)),
      Math.min(room[2], r ? FAR : right - WITHIN - Math.max(t ? tr : 0, b ? br : 0)),
      Math.min(room[3], b ? FAR : bottom - WITHIN - Math.max(bl, br)),
    ]
    if (part[0] >= part[2] || part[1] >= part[3]) continue
    if (child.children.length) gather(search, child, left, top, part)
    const paint = child.get('fillPaints').findLast((fill) => isOpaque(fill) || isWholePicture(fill))
    if (!paint) continue
    const parts = isOpaque(paint) ? [part] : stripsOf(part, width, height)
    rims.push(...parts.map((each) => ({ by: child, x: left, y: top, paint, part: each, under: [] })))
  }
}

/** Divides an area into strips along the shared edges. Painting a whole image twice would take too long. */
function stripsOf([left, top, right, bottom]: Part, width: number, height: number): Part[] {
  const strips: Part[] = []
  if (left === -FAR) strips.push([left, top, STRIP, bottom])
  if (right === FAR) strips.push([width - STRIP, top, right, bottom])
  if (top === -FAR) strips.push([left, top, right, STRIP])
  if (bottom === FAR) strips.push([left, height - STRIP, right, bottom])
  return strips
}

/** Returns how far from each corner the sides of a box begin to bend. */
function bendsOf(box: Layer): readonly number[] {
  const smoothing = box.get('cornerSmoothing') ?? 0
  return smoothing ? cornersOf(box).map((radius) => radius * (1 + smoothing)) : cornersOf(box)
}

const lookers = new WeakMap<Layer, { rev: number; looks: boolean }>()

/** Whether a layer or its content shows what is behind it, as with a background blur or glass. */
function looksAround(layer: Layer): boolean {
  // reading a layer without children is as fast as looking up an earlier result
  if (layer instanceof DocNode && layer.type !== 'INSTANCE' && !layer.packed && !layer.nodes.length)
    return hasGlass(layer)
  const known = lookers.get(layer)
  if (known?.rev === layer.rev) return known.looks
  const looks = hasGlass(layer)
  lookers.set(layer, { rev: layer.rev, looks })
  return looks
}

/** Whether a layer or its content has a background blur or glass. Layers that surely have none aren't decoded. */
function hasGlass(layer: Layer): boolean {
  const node = layer instanceof DocNode ? layer : null
  if (node?.type === 'INSTANCE') return hooks.backdropReach(node) > 0
  if (!node || node.mayHave(Trait.BACKDROP)) {
    // reading the record is faster than `get`, and enough for layers that nothing overrides
    const effects = node?.whole ? node.whole.effects : layer.get('effects')
    if (effects?.some(isBackdropEffect)) return true
  }
  if (node?.packed && !node.hides(Trait.BACKDROP)) return false
  return layer.children.some(looksAround)
}

const meets = (a: number, b: number) => Math.abs(a - b) < HAIR

/** Whether a layer is a box without rotation that hides everything behind it where it has an opaque fill. */
function hidesGround(layer: Layer): boolean {
  const { m00, m01, m10, m11 } = layer.laid.transform
  if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return false
  if (!BOXES.has(layer.get('type')) || !paintsItself(layer)) return false
  if (layer.get('opacity') < 1 || blends(layer.get('blendMode'))) return false
  return layer
    .get('effects')
    .every((e) => e.visible === false || isShadow(e, 'DROP_SHADOW') || isShadow(e, 'INNER_SHADOW'))
}
