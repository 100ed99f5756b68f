import { boundsOfLayer, IDENTITY_MATRIX, type Point, unionBoxes } from '../geometry/matrix.ts'
import { type GUID, guidKey, INTERNAL_CANVAS_GUID, type Message, type NodeChange } from '../schema/index.ts'

const NOWHERE: Point = { x: 0, y: 0 }
const HIDDEN = guidKey(INTERNAL_CANVAS_GUID)
const keyOf = (guid: GUID | undefined) => (guid ? guidKey(guid) : '')
const parentOf = (node: NodeChange) => keyOf(node.parentIndex?.guid)

/**
 * Returns the copied layers with new paste offsets, so that "paste in place" puts their top-left corner at
 * `point`. Offsets are rounded to whole pixels.
 */
export function setPastePosition(message: Message, point: Point): Message {
  const nodes = message.nodeChanges ?? []
  const inside = new Set(nodes.map(({ guid }) => keyOf(guid)))
  // leave out copied components and styles: they belong to the hidden internal page and have no position
  const tops = nodes.filter((node) => !inside.has(parentOf(node)) && parentOf(node) !== HIDDEN)
  const regions = new Map(
    (message.clipboardSelectionRegions ?? []).map((region) => [keyOf(region.parent), region]),
  )
  const offsetOf = (parent: string): Point => {
    const { x = 0, y = 0 } = regions.get(parent)?.enclosingFrameOffset ?? NOWHERE
    return { x, y }
  }
  const box = unionBoxes(
    tops
      .filter(({ phase }) => phase !== 'REMOVED')
      .map((node) => {
        const { m02, m12, ...turn } = node.transform ?? IDENTITY_MATRIX
        const offset = offsetOf(parentOf(node))
        return boundsOfLayer({ ...turn, m02: m02 + offset.x, m12: m12 + offset.y }, node.size ?? NOWHERE)
      }),
  )
  if (!box) return message
  const by = { x: Math.round(point.x - box.x), y: Math.round(point.y - box.y) }
  const moved = new Map<string, NodeChange[]>()
  for (const node of tops) moved.set(parentOf(node), [...(moved.get(parentOf(node)) ?? []), node])
  return {
    ...message,
    clipboardSelectionRegions: [...moved].map(([parent, own]) => {
      const { x, y } = offsetOf(parent)
      return {
        parent: own[0]?.parentIndex?.guid,
        nodes: regions.get(parent)?.nodes ?? own.flatMap(({ guid }) => guid ?? []),
        enclosingFrameOffset: { x: x + by.x, y: y + by.y },
      }
    }),
  }
}
