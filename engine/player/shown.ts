import type { Color } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Vector } from '../layer.ts'
import { type Area, type OverlayPlace, overlayCorner, stackDirection } from './area.ts'
import { clamp, reachOf } from './scrolls.ts'
import type { OpenOverlay, Pair } from './state.ts'

/** A design on show: the screen, or an overlay over it. */
export interface Shown {
  /** As the document and the run's state name it. */
  readonly id: string
  /** What is painted. */
  readonly node: DocNode
  readonly overlay: OpenOverlay | null
  /** The corner of its visible part, in CSS pixels of the canvas. */
  readonly x: number
  readonly y: number
  readonly scale: number
  /** The visible part, in the design's own units. */
  readonly view: Vector
  /** How far it can be scrolled, and how far it is: the design itself first, then what lies in it. */
  readonly most: Vector
  readonly outer: Vector
  readonly inner: Vector
  /** How far what doesn't scroll is pushed down: the window begins there. */
  readonly top: number
  /** With all that can be scrolled to. */
  readonly content: Vector
  /** Of its other layers. */
  readonly scrolls: Readonly<Record<string, Pair>>
}

export interface Design {
  id: string
  node: DocNode
  overlay: OpenOverlay | null
  scrolls: Readonly<Record<string, Pair>>
}

/** `base`: the page around the canvas scrolls the screen, and its window begins `top` below the canvas's edge. */
export function showScreen(design: Design, area: Area, base: Vector | null, top: number): Shown {
  const { box, scale } = area
  const room = { x: box.width / scale, y: box.height / scale }
  const { x: width, y: height } = design.node.laid.size
  const x = box.x + Math.max(0, Math.round((box.width - width * scale) / 2))
  const y = box.y + (base ? 0 : Math.max(0, Math.round((box.height - height * scale) / 2)))
  return scrolled(design, { x, y }, room, area, base, base ? top : 0)
}

function scrolled(
  design: Design,
  at: Vector,
  room: Vector,
  area: Area,
  base: Vector | null = null,
  top = 0,
): Shown {
  const { node, scrolls } = design
  const { x: width, y: height } = node.laid.size
  const view = { x: Math.min(width, room.x), y: base ? room.y : Math.min(height, room.y) }
  const inside = reachOf(node)
  const under = design.overlay ? 0 : area.covered
  const most = { x: width - view.x + inside.x, y: height - view.y + inside.y }
  if (most.y > 0 || height > room.y - under) most.y += under
  const [sx, sy] = scrolls[design.id] ?? [0, 0]
  // a page that scrolls by itself says where it is, even beyond the ends
  const to = base ?? { x: clamp(sx, most.x), y: clamp(sy, most.y) }
  const inner = {
    x: clamp(to.x - (most.x - inside.x), inside.x),
    y: clamp(to.y - (most.y - inside.y), inside.y),
  }
  const outer = { x: to.x - inner.x, y: to.y - inner.y }
  const content = { x: width + inside.x, y: height + inside.y }
  return { ...design, ...at, scale: area.scale, view, most, outer, inner, top, content }
}

/** Overlays at one place line up away from the edge; each moves those that come after it. */
export function showOverlays(designs: readonly Design[], area: Area, top: number): Shown[] {
  const { box, scale } = area
  // the canvas goes as far beyond the window below as above
  const room = { x: box.width / scale, y: box.height / scale - 2 * top }
  const taken = new Map<string, number>()
  return designs.map((design) => {
    const { node, overlay } = design
    const { x: width, y: height } = node.laid.size
    const size = { x: Math.min(width, room.x), y: Math.min(height, room.y) }
    const place = placeOf(node, overlay!)
    const corner = overlayCorner(place, room, place.edge === 'CLIP' ? node.laid.size : size)
    const stack = node.get('overlayStack')
    if (stack && place.type !== 'MANUAL') {
      const before = taken.get(place.type) ?? 0
      corner.y += before * stackDirection(place.type)
      taken.set(place.type, before + size.y + (stack.gap ?? 0))
    }
    const at = { x: box.x + corner.x * scale, y: box.y + (corner.y + top) * scale }
    return scrolled(design, at, place.edge === 'CLIP' ? node.laid.size : room, area)
  })
}

const placeOf = (node: DocNode, { x, y }: OpenOverlay): OverlayPlace => ({
  type: node.get('overlayPositionType') ?? 'CENTER',
  edge: node.get('overlayEdgeBehavior') ?? 'AUTO',
  at: { x, y },
})

/** The colour that an overlay lays over all that is below it. */
export function backdropOf({ node, overlay }: Shown): Color | null {
  const ground = overlay && node.get('overlayBackgroundAppearance')
  return (ground?.backgroundType === 'SOLID_COLOR' && ground.backgroundColor) || null
}

/** A box as the drawing library takes it. */
export const ltrb = ({ x, y, width, height }: Box): number[] => [x, y, x + width, y + height]
