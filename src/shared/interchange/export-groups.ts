import { isLayer, isSizedByContent } from '../document/layer-kinds.ts'
import { multiply, transformedBounds, translateMatrix, translation, unionBoxes } from '../geometry/matrix.ts'
import { type GuidText, guidKey, IDENTITY_MATRIX, type NodeChange } from '../schema/index.ts'

/** Smaller differences are rounding errors of single precision. */
const TOLERANCE = 0.001

/**
 * Moves the origin of each group to the top left corner of its contents, where other programs expect it. In our
 * documents, a group keeps its origin when its layers are moved. The layers keep their positions on the page.
 */
export function moveGroupOriginsToTopLeft(nodes: readonly NodeChange[]): NodeChange[] {
  const layers = new Map(nodes.flatMap((node) => (node.guid ? [[guidKey(node.guid), node] as const] : [])))
  const inside = new Map<GuidText, GuidText[]>()
  for (const [key, { type, parentIndex }] of layers) {
    const parent = isLayer(type) && parentIndex && guidKey(parentIndex.guid)
    if (!parent || !isSizedByContent(layers.get(parent) ?? {})) continue
    const others = inside.get(parent)
    if (others) others.push(key)
    else inside.set(parent, [key])
  }
  // Nested groups first, since the outer group's box depends on them.
  const within = (keys: readonly GuidText[]) => keys.flatMap((key) => (inside.has(key) ? key : []))
  const groups = [...inside.keys()].filter((key) => !inside.has(parentOf(layers.get(key)!)))
  for (const group of groups) groups.push(...within(inside.get(group)!))
  for (const group of groups.reverse()) {
    const children = inside.get(group)!
    const boxes = children.map((key) => {
      const { transform = IDENTITY_MATRIX, size } = layers.get(key)!
      return transformedBounds(transform, 0, 0, size?.x ?? 0, size?.y ?? 0)
    })
    const { x, y } = unionBoxes(boxes)!
    if (Math.abs(x) < TOLERANCE && Math.abs(y) < TOLERANCE) continue
    for (const key of children) {
      const child = layers.get(key)!
      layers.set(key, { ...child, transform: translateMatrix(child.transform ?? IDENTITY_MATRIX, -x, -y) })
    }
    const own = layers.get(group)!
    layers.set(group, { ...own, transform: multiply(own.transform ?? IDENTITY_MATRIX, translation(x, y)) })
  }
  return nodes.map((node) => (node.guid ? layers.get(guidKey(node.guid))! : node))
}

const parentOf = ({ parentIndex }: NodeChange): GuidText => (parentIndex ? guidKey(parentIndex.guid) : '')
