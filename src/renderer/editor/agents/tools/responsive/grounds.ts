import type { NodeRecord } from '../../../../../../engine/index.ts'
import { isText } from '../../../../../shared/document/kinds.ts'
import type { LayerTree } from '../reading/trees.ts'
import { boxOf } from './reading-order.ts'

/** In px that a layer may reach over its ground. */
const SLACK = 1
/** Whatever covers so much of its container is the container's own. */
const WHOLE = 0.9

type Box = ReturnType<typeof boxOf>

const holds = (outer: Box, inner: Box) =>
  inner.x >= outer.x - SLACK &&
  inner.y >= outer.y - SLACK &&
  inner.x + inner.width <= outer.x + outer.width + SLACK &&
  inner.y + inner.height <= outer.y + outer.height + SLACK
const areaOf = ({ width, height }: Box) => width * height

const isHandPlaced = ({ stackMode }: NodeRecord) => stackMode !== 'HORIZONTAL' && stackMode !== 'VERTICAL'

/** A shape with the layers that lie on it: a button and its word, a card and its text. */
export interface Ground {
  id: string
  name: string
  /** The shape first. */
  layers: string[]
}

/**
 * What lies on a shape was put there by hand. Laid out anew it has to stay there: a button's white word would be lost
 * beside it. The smallest come first, as they lie on others themselves.
 */
export function groundsIn({ node, children }: LayerTree): Ground[] {
  if (children.length < 2 || !isHandPlaced(node)) return []
  const whole = areaOf(boxOf(node)) * WHOLE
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
      .filter((shape) => shape.at < layer.at && holds(shape.box, layer.box))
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
