import { truncateText } from '../../../../../shared/text/truncate.ts'
import type { LayerInfo } from './layers.ts'

/** The properties of a layer that are sent to a model. */
export interface OutlineNode {
  id: string
  type: string
  name: string
  width: number
  height: number
  text?: string
  /** A label that tells the model what to do with this layer, such as "rename". */
  mark?: string
  children?: OutlineNode[]
}

/**
 * The maximum number of layers in a request. A request of this size fits into 4,000 tokens, the limit of many models
 * that run on the user's own device.
 */
const OUTLINE_MAX_LAYERS = 80
const OUTLINE_MAX_DEPTH = 10
const OUTLINE_MAX_TEXT = 200

/** Returns the layers as text for a model, one per line and indented by their depth. */
export function formatOutline(nodes: readonly OutlineNode[], depth = 0): string {
  const lines: string[] = []
  const add = ({ id, type, name, width, height, text, mark, children = [] }: OutlineNode, level: number) => {
    const parts = [
      ...[`${'  '.repeat(level)}${id}`, type, JSON.stringify(name)],
      `${Math.round(width)}×${Math.round(height)}`,
      ...(text === undefined ? [] : [`text=${JSON.stringify(truncateText(text, OUTLINE_MAX_TEXT))}`]),
      ...(mark ? [`[${mark}]`] : []),
    ]
    lines.push(parts.join(' '))
    if (level - depth < OUTLINE_MAX_DEPTH - 1) for (const child of children) add(child, level + 1)
  }
  for (const node of nodes) add(node, depth)
  return lines.join('\n')
}

function countLayersAndLevels({ children }: LayerInfo): { layers: number; levels: number } {
  let [layers, levels] = [1, 1]
  for (const child of children) {
    const inside = countLayersAndLevels(child)
    layers += inside.layers
    levels = Math.max(levels, inside.levels + 1)
  }
  return { layers, levels }
}

type Mark = (layer: LayerInfo) => string | undefined

const toOutlineNode = (layer: LayerInfo, mark: Mark, whole: boolean): OutlineNode => {
  const { id, type, name, width, height, text, children } = layer
  const marked = mark(layer)
  return {
    id,
    type,
    name,
    width,
    height,
    ...(text !== undefined && { text }),
    ...(marked && { mark: marked }),
    ...(whole &&
      children.length > 0 && { children: children.map((child) => toOutlineNode(child, mark, true)) }),
  }
}

/** Splits trees of layers into batches that are small enough for one request, in their original order. */
export function splitIntoBatches(
  roots: readonly LayerInfo[],
  getMark: Mark = () => undefined,
  maxLayers = OUTLINE_MAX_LAYERS,
): OutlineNode[][] {
  const pieces: { node: OutlineNode; layers: number }[] = []
  const split = (layer: LayerInfo) => {
    const { layers, levels } = countLayersAndLevels(layer)
    const whole = layers <= maxLayers && levels <= OUTLINE_MAX_DEPTH
    pieces.push({ node: toOutlineNode(layer, getMark, whole), layers: whole ? layers : 1 })
    if (!whole) for (const child of layer.children) split(child)
  }
  for (const root of roots) split(root)

  const batches: OutlineNode[][] = []
  let room = 0
  for (const { node, layers } of pieces) {
    const last = batches.at(-1)
    if (last && layers <= room) last.push(node)
    else {
      batches.push([node])
      room = maxLayers
    }
    room -= layers
  }
  return batches
}

/** Returns the ids of all layers in a batch that have a certain mark. */
export function idsWithMark(nodes: readonly OutlineNode[], mark: string): string[] {
  return nodes.flatMap((node) => [
    ...(node.mark === mark ? [node.id] : []),
    ...idsWithMark(node.children ?? [], mark),
  ])
}
