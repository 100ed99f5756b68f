import { isFrame } from '../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint, translateMatrix } from '../../src/shared/geometry/matrix.ts'
import { liveInteractions } from '../../src/shared/prototype/interactions.ts'
import { normalizeTriggerType } from '../../src/shared/prototype/triggers.ts'
import type { InteractionType, PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { clipsChildren, visibleKindOf } from '../doc/layer-tree.ts'
import { hooks } from '../hooks.ts'
import type { Layer, Vector } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { isOpaqueColor } from '../look/paints.ts'
import type { PrototypeRun } from './run.ts'
import type { ScrollOffsets } from './scroll-offsets.ts'
import type { VisibleScreen } from './visible-designs.ts'

/** The design and layers at a point of the canvas that can receive the pointer. */
export interface PointerTarget {
  /** The design at the point, or null if the point is outside of all designs. */
  shown: VisibleScreen | null
  /** The layers at the point, from front to back. Children come before their parents. */
  layers: readonly Layer[]
  /** The overlay that blocks the designs below it although the point is outside the overlay. Null if there is none. */
  outside: VisibleScreen | null
}

export const interactionsOf = (layer: Layer, type: InteractionType): PrototypeInteraction[] =>
  liveInteractions(layer.get('prototypeInteractions')).filter(
    ({ event }) => normalizeTriggerType(event) === type,
  )

export const hasTrigger = (layer: Layer, types: ReadonlySet<InteractionType>): boolean => {
  const stored = layer.get('prototypeInteractions')
  return (
    !!stored?.length && liveInteractions(stored).some(({ event }) => types.has(normalizeTriggerType(event)))
  )
}

/** Converts a point of the canvas to a design's coordinates, including its scroll position. */
function toDesignPoint({ x, y, scale, outer }: VisibleScreen, at: Vector): Vector {
  return { x: (at.x - x) / scale + outer.x, y: (at.y - y) / scale + outer.y }
}

function isPointInView({ x, y, scale, view }: VisibleScreen, at: Vector): boolean {
  const [left, top] = [(at.x - x) / scale, (at.y - y) / scale]
  return left >= 0 && top >= 0 && left < view.x && top < view.y
}

export function findPointerTarget(run: PrototypeRun, point: Vector): PointerTarget {
  const { area, visibleScreens } = run
  const { x, y, width, height } = area.box
  const isInside = point.x >= x && point.y >= y && point.x < x + width && point.y < y + height
  if (!isInside) return { shown: null, layers: [], outside: null }
  for (const each of [...visibleScreens].reverse()) {
    const layers: Layer[] = []
    // designs that don't clip can have layers beyond their edges
    if (isPointInView(each, point) || !clipsChildren(each.node))
      collectLayersAt(each.node, toDesignPoint(each, point), run.scrollOffsetsOf(each), layers)
    if (layers.length) return { shown: each, layers, outside: null }
    if (each.overlay && blocksDesignsBelow(each)) return { shown: null, layers: [], outside: each }
  }
  return { shown: null, layers: [], outside: null }
}

/** Whether an overlay blocks clicks on designs below it: because it has a backdrop, or closes on a click outside. */
const blocksDesignsBelow = ({ node }: VisibleScreen): boolean =>
  node.get('overlayBackgroundAppearance')?.backgroundType === 'SOLID_COLOR' || closesOnOutsideClick(node)

export const closesOnOutsideClick = (layer: Layer): boolean =>
  layer.get('overlayBackgroundInteraction') === 'CLOSE_ON_CLICK_OUTSIDE'

/**
 * Adds a layer and its descendants to `found` if they are at a point, given in the layer's coordinates. Returns true
 * once an opaque frame was hit: it hides everything behind it, except its ancestors. Texts, shapes and groups don't
 * hide the layers behind them.
 */
function collectLayersAt(layer: Layer, point: Vector, scrollOffsets: ScrollOffsets, found: Layer[]): boolean {
  const { x: width, y: height } = layer.laid.size
  const inBox = point.x >= 0 && point.y >= 0 && point.x < width && point.y < height
  if (!inBox && clipsChildren(layer)) return false
  const children = childrenInPaintOrder(layer, layer.children)
  let covered = false
  const masked = children.some((child) => child.get('mask'))
  for (let i = children.length - 1; i >= 0 && !covered; i--) {
    const child = children[i]!
    if (!child.get('visible')) continue
    const own = toChildPoint(child, point, scrollOffsets)
    if (masked && isHiddenByMask(children, i, point, scrollOffsets)) continue
    covered = collectLayersAt(child, own, scrollOffsets, found)
  }
  const hit = layer.get('prototypeInteractions')?.length
    ? inBox
    : isPointNearLayer(layer, point) && hooks.isPointOnLayer(layer, point.x, point.y, 0)
  if (hit || covered) found.push(layer)
  return (
    covered || (hit && inBox && isFrame(visibleKindOf(layer)) && layer.get('fillPaints').some(isOpaqueColor))
  )
}

/** Whether a point is near a layer. This quick check avoids computing the outlines of distant layers. */
function isPointNearLayer(layer: Layer, at: Vector): boolean {
  const { x, y, width, height } = paintedBoundsOf(layer)
  return at.x >= x && at.y >= y && at.x <= x + width && at.y <= y + height
}

function toChildPoint(child: Layer, point: Vector, scrollOffsets: ScrollOffsets): Vector {
  const by = scrollOffsets.offsetOf(child)
  const { transform } = child.laid
  return transformPoint(invert(by ? translateMatrix(transform, by.x, by.y) : transform), point.x, point.y)
}

function isHiddenByMask(
  children: readonly Layer[],
  index: number,
  point: Vector,
  scrollOffsets: ScrollOffsets,
): boolean {
  if (children[index]!.get('mask')) return false
  for (let below = index - 1; below >= 0; below--) {
    const mask = children[below]!
    if (!mask.get('mask') || !mask.get('visible')) continue
    const own = toChildPoint(mask, point, scrollOffsets)
    return !hooks.isPointOnLayer(mask, own.x, own.y, 0)
  }
  return false
}
