import {
  E_READONLY,
  type NodeRecord,
  OK,
  type Status,
  type WrittenFields,
} from '../../../../../engine/index.ts'
import { isGroup } from '../../../../shared/document/layer-kinds.ts'
import { MAX_EXACT_NUMBER } from '../../../../shared/properties/index.ts'
import { NodeHandle } from '../../../machine/codec.ts'
import type { NodeType } from '../interface/vuzir.d.ts'
import { type PluginContext, refuse } from './context.ts'

export const DOCUMENT_ID = '0:0'

const API_TYPE_NAMES: Readonly<Record<string, NodeType>> = {
  CANVAS: 'PAGE',
  SYMBOL: 'COMPONENT',
  RECTANGLE: 'RECTANGLE',
  ROUNDED_RECTANGLE: 'RECTANGLE',
  REGULAR_POLYGON: 'POLYGON',
  BRUSH: 'VECTOR',
  TRANSFORM: 'TRANSFORM_GROUP',
}

/** Fields that `apiType` needs to determine the type of a node. */
export const TYPE_FIELDS = ['isStateGroup', 'resizeToFit']

export function apiType(node: Pick<NodeRecord, 'type' | 'isStateGroup' | 'resizeToFit'>): NodeType {
  if (node.type === 'FRAME') return node.isStateGroup ? 'COMPONENT_SET' : isGroup(node) ? 'GROUP' : 'FRAME'
  return API_TYPE_NAMES[node.type] ?? (node.type as NodeType)
}

export const toNodeHandle = (node: NodeRecord): NodeHandle => new NodeHandle(node.guid, apiType(node))

const documentNode = (name?: string): NodeRecord => ({ guid: DOCUMENT_ID, type: 'DOCUMENT', name })

/** Reads a node with the given fields, or with all fields if none are given. Returns null if the node doesn't exist. */
export function readNode(
  { ed: { engine } }: PluginContext,
  id: string,
  fields?: readonly string[],
  withChildIds = false,
): NodeRecord | null {
  const node = engine.readNode(id, {
    ...(fields && { fields: [...fields, ...TYPE_FIELDS] }),
    childIds: withChildIds,
  })
  // Plugins can't access the internal page, which contains copies of styles and components from libraries. Users don't
  // see this page, so layers that a plugin moved there would be lost to them.
  if (node && isPage(node) && engine.readNode(id, { fields: ['internalOnly'] })?.internalOnly) return null
  return node ?? (id === DOCUMENT_ID ? documentNode() : null)
}

export const requireNode = (
  context: PluginContext,
  id: string,
  fields?: readonly string[],
  withChildIds = false,
): NodeRecord =>
  readNode(context, id, fields, withChildIds) ?? refuse(`The node with id "${id}" does not exist`)

export const findHandle = (context: PluginContext, id: string | null | undefined): NodeHandle | null => {
  const node = id ? readNode(context, id, []) : null
  return node && toNodeHandle(node)
}

export const parentIdOf = (node: NodeRecord): string | null => node.parentIndex?.guid ?? null

export function parentOf(
  context: PluginContext,
  node: NodeRecord,
  fields?: readonly string[],
): NodeRecord | null {
  const id = parentIdOf(node)
  return id ? readNode(context, id, fields) : null
}

export const isPage = ({ type }: Pick<NodeRecord, 'type'>): boolean => type === 'CANVAS'

/**
 * Maximum number of ancestors to go through, in case a damaged document contains a cycle. Real documents have fewer
 * levels.
 */
const MAX_LEVELS = 400

/** Yields the ancestors of a node, from its parent up to the page. */
export function* ancestors(context: PluginContext, node: NodeRecord): Generator<NodeRecord> {
  let at: NodeRecord | null = node
  for (let level = 0; level < MAX_LEVELS; level++) {
    at = parentOf(context, at, ['parentIndex', 'name'])
    if (!at || at.type === 'DOCUMENT') return
    yield at
  }
}

/**
 * Throws an error for the plugin if the engine refused a change. The message contains the property's name in the plugin
 * interface.
 */
export function throwIfRefused(status: Status, propertyName: string): void {
  if (status === OK) return
  refuse(
    status === E_READONLY
      ? `in set_${propertyName}: Cannot write to a read-only node (a library copy)`
      : `in set_${propertyName}: the engine refused the change (status ${status})`,
  )
}

/** Whether a value contains a number, at any depth, that is too large for documents. */
const containsTooLargeNumber = (value: unknown): boolean =>
  typeof value === 'number'
    ? Math.abs(value) > MAX_EXACT_NUMBER
    : typeof value === 'object' &&
      value !== null &&
      !ArrayBuffer.isView(value) &&
      Object.values(value).some(containsTooLargeNumber)

/**
 * Writes fields of a node. All operations of plugins must use this function to write fields. `propertyName` is only
 * used in error messages.
 */
export function writeFields(
  context: PluginContext,
  id: string,
  fields: WrittenFields,
  propertyName: string,
  options?: { keepChildren?: boolean },
): void {
  if (Object.keys(fields).length === 0) return
  // don't check a Dev Mode status, because it contains the time when it was set, and the time in ms is above this limit
  if (propertyName !== 'devStatus' && containsTooLargeNumber(fields))
    refuse(`in set_${propertyName}: Numbers must be between ${-MAX_EXACT_NUMBER} and ${MAX_EXACT_NUMBER}`)
  context.write()
  throwIfRefused(context.ed.engine.setProps([id], fields, options), propertyName)
}

/** Returns the ids in a list of nodes, and fails if one of them doesn't exist. */
export function requireNodeIds(context: PluginContext, nodes: unknown, methodName: string): string[] {
  if (!Array.isArray(nodes) || nodes.length === 0 || !nodes.every((id) => typeof id === 'string'))
    refuse(`in ${methodName}: First argument must be an array of at least one node`)
  for (const id of nodes as string[]) requireNode(context, id, [])
  return nodes as string[]
}

/**
 * Runs a command that needs or changes the selection, without changing what the user has selected. `nodeIds` are
 * selected for the command. Returns the ids of the layers that are selected after it.
 */
export function runWithTemporarySelection(
  context: PluginContext,
  nodeIds: readonly string[],
  run: () => void,
  pageId?: string,
): string[] {
  const { engine } = context.ed
  context.write()
  throwIfRefused(engine.beginAside({ refs: nodeIds, page: pageId }), 'selection')
  try {
    run()
  } finally {
    nodeIds = engine.endAside()
  }
  return [...nodeIds]
}
