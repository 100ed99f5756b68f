import type { Color } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Vector } from '../layer.ts'
import { type CanvasArea, type OverlayPosition, overlayPositionIn, stackDirection } from './canvas-area.ts'
import type { OpenOverlay, Pair } from './run-state.ts'
import { clampFromZero, maxScrollOf } from './scroll-offsets.ts'

/** The current screen or an overlay above it, with its position on the canvas and how far it is scrolled. */
export interface VisibleScreen {
  /** The id of the screen or overlay, in the document and in the run's state. */
  readonly id: string
  /** The node that is painted. For a main component, that is a temporary instance. */
  readonly node: DocNode
  readonly overlay: OpenOverlay | null
  /** Upper left corner of the visible part, in CSS pixels of the canvas. */
  readonly x: number
  readonly y: number
  readonly scale: number
  /** Size of the visible part, in document units. */
  readonly view: Vector
  /** Maximum scroll distance: that of the frame itself (`outer`) plus that of its contents (`inner`). */
  readonly most: Vector
  /** How far the whole frame is scrolled, because it is larger than the visible part. */
  readonly outer: Vector
  /** How far the frame's contents are scrolled within the frame. */
  readonly inner: Vector
  /** How far fixed layers are moved down, because the visible window starts below the canvas's edge. */
  readonly top: number
  /** Size of the frame including everything that can be scrolled into view. */
  readonly content: Vector
  /** Scroll positions of the frames inside, by layer id. */
  readonly scrolls: Readonly<Record<string, Pair>>
}

export interface PrototypeScreen {
  id: string
  node: DocNode
  overlay: OpenOverlay | null
  scrolls: Readonly<Record<string, Pair>>
}

/**
 * Returns the screen's position and scrolling. If the web page around the canvas scrolls the screen, `pageScroll` is
 * its scroll position, and the visible window starts `windowTop` below the canvas's edge.
 */
export function positionScreen(
  screen: PrototypeScreen,
  area: CanvasArea,
  pageScroll: Vector | null,
  windowTop: number,
): VisibleScreen {
  const { box, scale } = area
  const room = { x: box.width / scale, y: box.height / scale }
  const { x: width, y: height } = screen.node.laid.size
  const x = box.x + Math.max(0, Math.round((box.width - width * scale) / 2))
  const y = box.y + (pageScroll ? 0 : Math.max(0, Math.round((box.height - height * scale) / 2)))
  return toVisibleScreen(screen, { x, y }, room, area, pageScroll, pageScroll ? windowTop : 0)
}

function toVisibleScreen(
  prototypeScreen: PrototypeScreen,
  canvasPosition: Vector,
  availableSize: Vector,
  area: CanvasArea,
  pageScroll: Vector | null = null,
  windowTop = 0,
): VisibleScreen {
  const { node, scrolls } = prototypeScreen
  const { x: width, y: height } = node.laid.size
  const view = {
    x: Math.min(width, availableSize.x),
    y: pageScroll ? availableSize.y : Math.min(height, availableSize.y),
  }
  const inside = maxScrollOf(node)
  const under = prototypeScreen.overlay ? 0 : area.covered
  const most = { x: width - view.x + inside.x, y: height - view.y + inside.y }
  if (most.y > 0 || height > availableSize.y - under) most.y += under
  const [sx, sy] = scrolls[prototypeScreen.id] ?? [0, 0]
  // the web page's scroll position is used as it is, even beyond the ends, so that the screen bounces with the page
  const to = pageScroll ?? { x: clampFromZero(sx, most.x), y: clampFromZero(sy, most.y) }
  const inner = {
    x: clampFromZero(to.x - (most.x - inside.x), inside.x),
    y: clampFromZero(to.y - (most.y - inside.y), inside.y),
  }
  const outer = { x: to.x - inner.x, y: to.y - inner.y }
  const content = { x: width + inside.x, y: height + inside.y }
  return {
    ...prototypeScreen,
    ...canvasPosition,
    scale: area.scale,
    view,
    most,
    outer,
    inner,
    top: windowTop,
    content,
  }
}

/**
 * Returns the positions of the open overlays. Overlays with the same position are stacked away from the edge, if they
 * are set to do so.
 */
export function positionOverlays(
  overlays: readonly PrototypeScreen[],
  area: CanvasArea,
  windowTop: number,
): VisibleScreen[] {
  const { box, scale } = area
  // the canvas extends beyond the visible window by `windowTop` both above and below, so subtract it twice
  const room = { x: box.width / scale, y: box.height / scale - 2 * windowTop }
  const taken = new Map<string, number>()
  return overlays.map((design) => {
    const { node, overlay } = design
    const { x: width, y: height } = node.laid.size
    const size = { x: Math.min(width, room.x), y: Math.min(height, room.y) }
    const place = overlayPositionOf(node, overlay!)
    const corner = overlayPositionIn(place, room, place.edge === 'CLIP' ? node.laid.size : size)
    const stack = node.get('overlayStack')
    if (stack && place.type !== 'MANUAL') {
      const before = taken.get(place.type) ?? 0
      corner.y += before * stackDirection(place.type)
      taken.set(place.type, before + size.y + (stack.gap ?? 0))
    }
    const at = { x: box.x + corner.x * scale, y: box.y + (corner.y + windowTop) * scale }
    return toVisibleScreen(design, at, place.edge === 'CLIP' ? node.laid.size : room, area)
  })
}

const overlayPositionOf = (node: DocNode, { x, y }: OpenOverlay): OverlayPosition => ({
  type: node.get('overlayPositionType') ?? 'CENTER',
  edge: node.get('overlayEdgeBehavior') ?? 'AUTO',
  at: { x, y },
})

/** Returns the colour with which an overlay covers everything below it, or null if it has no backdrop. */
export function backdropColorOf({ node, overlay }: VisibleScreen): Color | null {
  const ground = overlay && node.get('overlayBackgroundAppearance')
  return (ground?.backgroundType === 'SOLID_COLOR' && ground.backgroundColor) || null
}

/** Converts a box to the form that the drawing library expects. */
export const toNativeRect = ({ x, y, width, height }: Box): number[] => [x, y, x + width, y + height]
