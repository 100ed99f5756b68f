import type { NodeRecord } from '../../../../../../engine/index.ts'
import { isText } from '../../../../../shared/document/layer-kinds.ts'
import type { LayerTree } from '../reading/trees.ts'
import { boxOf } from './reading-order.ts'

/** How far a layer may extend beyond the shape that it is on, in px. */
const TOLERANCE = 1
/** A shape that covers at least this share of its container is the container's background. */
const BACKGROUND_SHARE = 0.9

type Box = ReturnType<typeof boxOf>

const containsBox = (outer: Box, inner: Box) =>
  inner.x >= outer.x - TOLERANCE &&
  inner.y >= outer.y - TOLERANCE &&
  inner.x + inner.width <= outer.x + outer.width + TOLERANCE &&
  inner.y + inner.height <= outer.y + outer.height + TOLERANCE
const areaOf = ({ width, height }: Box) => width * height

const isHandPlaced = ({ stackMode }: NodeRecord) => stackMode !== 'HORIZONTAL' && stackMode !== 'VERTICAL'

/** A shape with the layers on it, such as a button with its label or a card with its text. */
export interface ShapeGroup {
  id: string
  name: string
  /** Ids of the shape and then of the layers on it. */
  layers: string[]
}

/**
 * Finds shapes with other layers on them, among layers that were placed by hand. These groups must stay together in a
 * new layout: a white label, for example, is only readable on its button. Smaller shapes come first, because they may
 * be on larger ones.
 */
export function findShapeGroups({ node, children }: LayerTree): ShapeGroup[] {
  if (children.length < 2 || !isHandPlaced(node)) return []
  const whole = areaOf(boxOf(node)) * BACKGROUND_SHARE
  const layers = children
    .filter((each) => each.node.visible !== false)
    .map((each, at) => ({ ...each, at, box: boxOf(each.node) }))
  const shapes = layers.filter(
    ({ node: { type }, children: inside, box }) =>
      !isText(type) && inside.length === 0 && type !== 'INSTANCE' && areaOf(box) < whole,
  )
  const on = new Map<(typeof layers)[number], typeof layers>()
  for (const layer of layers) {
    const under = shapes
      .filter((shape) => shape.at < layer.at && containsBox(shape.box, layer.box))
      .sort((a, b) => areaOf(a.box) - areaOf(b.box))[0]
    if (under) on.set(under, [...(on.get(under) ?? []), layer])
  }
  return [...on]
    .sort(([a], [b]) => areaOf(a.box) - areaOf(b.box))
    .map(([shape, above]) => ({
      id: shape.node.guid,
      name: shape.node.name ?? '',
      layers: [shape, ...above].map((each) => each.node.guid),
    }))
}
