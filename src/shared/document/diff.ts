import {
  DERIVED,
  type GuidText,
  type Message,
  MODEL,
  type NodeChange,
  type NodeType,
  type SchemaModel,
  UNCLEARABLE,
} from '../schema/index.ts'
import { isShape } from './layer-kinds.ts'
import { type NodeTable, toCreation, withoutDerived } from './node-table.ts'
import { mapBlobIndices, valuesEqual } from './schema-values.ts'

/**
 * Whether a node can change from one type to another without being replaced. For all other changes of type, the node is
 * deleted and created again.
 */
export const canChangeTypeInPlace = (from: NodeType | undefined, to: NodeType | undefined): boolean =>
  from === to ||
  (from === 'FRAME' && to === 'SYMBOL') ||
  (from === 'INSTANCE' && to === 'FRAME') ||
  (to === 'VECTOR' && (isShape(from) || from === 'BOOLEAN_OPERATION' || from === 'TEXT'))

/**
 * Returns the message that turns `current` into `target`. Computed fields, such as the layout of texts, are ignored.
 */
export function diffTables(current: NodeTable, target: NodeTable, model: SchemaModel = MODEL): Message {
  const dense = target.createMessageBlobs()
  const nodeChanges: NodeChange[] = []
  const created = (node: NodeChange) => toCreation(mapBlobIndices(model, node, dense.index))
  if ([...current.nodes.keys()].some((key) => !target.nodes.has(key))) {
    for (const key of current.keysInTreeOrder().reverse()) {
      if (!target.nodes.has(key)) nodeChanges.push({ guid: current.get(key)!.guid, phase: 'REMOVED' })
    }
  }
  const isRelated = current.blobs.isRelated(target.blobs)
  for (const key of target.keysInTreeOrder()) {
    const record = target.nodes.get(key)!
    const old = current.nodes.get(key)
    if (record === old && isRelated) continue
    const node = withoutDerived(record)
    if (!old) {
      nodeChanges.push(created(node))
    } else if (!canChangeTypeInPlace(old.type, node.type)) {
      nodeChanges.push({ guid: node.guid, phase: 'REMOVED' }, created(node))
    } else {
      const change = diffNode(old, node, current, target, model)
      if (change) nodeChanges.push(mapBlobIndices(model, change, dense.index))
    }
  }
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: dense.blobs }
}

/**
 * Returns the id of a layer that differs between two documents, or null if there is none. Computed fields are ignored.
 */
export function findDifferingLayer(one: NodeTable, other: NodeTable): GuidText | null {
  for (const key of one.nodes.keys()) if (isLayerDifferent(one, other, key)) return key
  for (const key of other.nodes.keys()) if (!one.nodes.has(key)) return key
  return null
}

export function isLayerDifferent(one: NodeTable, other: NodeTable, key: GuidText): boolean {
  const [before, after] = [one.nodes.get(key), other.nodes.get(key)]
  if (!before || !after) return before !== after
  if (before.type !== after.type) return true
  return diffNode(before, withoutDerived(after), one, other, MODEL) !== undefined
}

function diffNode(
  currentNode: NodeChange,
  targetNode: NodeChange,
  current: NodeTable,
  target: NodeTable,
  model: SchemaModel,
): NodeChange | undefined {
  const { byName } = model.definition('NodeChange')
  const [before, after] = [currentNode as Record<string, unknown>, targetNode as Record<string, unknown>]
  const changed: Record<string, unknown> = {}
  const cleared: number[] = []
  const blobBefore = (index: number) => current.blob(index)
  const blobAfter = (index: number) => target.blob(index)
  for (const name in after) {
    const field = byName.get(name)
    if (!field?.type || after[name] == null || isBookkeeping(name)) continue
    if (!valuesEqual(model, field.type, field.isArray, before[name], after[name], blobBefore, blobAfter)) {
      changed[name] = after[name]
    }
  }
  for (const name in before) {
    const field = byName.get(name)
    if (!field?.type || before[name] == null || after[name] != null) continue
    if (!isBookkeeping(name) && !UNCLEARABLE.has(name)) cleared.push(field.value)
  }
  if (cleared.length > 0) changed.clearedFields = cleared.sort((a, b) => a - b)
  return Object.keys(changed).length > 0 ? { guid: targetNode.guid, ...changed } : undefined
}

const isBookkeeping = (name: string) =>
  name === 'guid' || name === 'phase' || name === 'clearedFields' || DERIVED.has(name)
