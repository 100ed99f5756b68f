// Distinguishes the content of components, styles and variables from their publishing data, such as keys and published
// versions. Restoring a version and duplicating a file treat the two differently.
import {
  ASSET_BOOKKEEPING,
  type ComponentPropDef,
  DOCUMENT_BOOKKEEPING,
  type GuidText,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  nodeFieldName,
  type SchemaModel,
} from '../schema/index.ts'
import { defaultFieldValue, isEquivalentToAbsent } from './default-values.ts'
import { diffTables } from './diff.ts'
import type { NodeTable } from './node-table.ts'

/**
 * Returns all nodes that were copied from libraries. These are the nodes with a source library, and everything inside
 * them.
 */
export function findNodesCopiedFromLibraries(nodes: ReadonlyMap<GuidText, NodeChange>): Set<GuidText> {
  const answers = new Map<GuidText, boolean>()
  for (const start of nodes.keys()) {
    const passed = new Set<GuidText>()
    let answer = false
    for (let key: GuidText | undefined = start; key !== undefined && !passed.has(key); ) {
      const known = answers.get(key)
      const node = nodes.get(key)
      if (known !== undefined || !node) {
        answer = known ?? false
        break
      }
      passed.add(key)
      answer = Boolean(node.sourceLibraryKey)
      if (answer) break
      key = node.parentIndex && guidKey(node.parentIndex.guid)
    }
    for (const key of passed) answers.set(key, answer)
  }
  return new Set([...answers].flatMap(([key, isCopy]) => (isCopy ? [key] : [])))
}

/**
 * Whether a node is a hidden copy of an asset whose file hasn't published it. Such a copy arrives together with pasted
 * layers that use the asset, and keeps the key of the original.
 */
export const isCopyOfUnpublishedAsset = (
  { layerKey, sourceLibraryKey, publishedVersion }: Readonly<NodeChange>,
  parent: Readonly<NodeChange> | undefined,
): boolean => !!layerKey && !sourceLibraryKey && !publishedVersion && !!parent?.internalOnly

/**
 * Returns the document for a duplicate of a file. The file's own assets lose their keys and count as unpublished, while
 * copies of other files' assets stay as they are.
 */
export function withoutLocalPublishingData(message: Message): Message {
  const nodes = message.nodeChanges ?? []
  const byGuid = new Map(nodes.flatMap((node) => (node.guid ? [[guidKey(node.guid), node]] : [])))
  const copies = findNodesCopiedFromLibraries(byGuid)
  const parentOf = ({ parentIndex }: NodeChange) => parentIndex && byGuid.get(guidKey(parentIndex.guid))
  const isOwn = (node: NodeChange) =>
    !(node.guid && copies.has(guidKey(node.guid))) && !isCopyOfUnpublishedAsset(node, parentOf(node))
  const byKey = new Map<string, GuidText>()
  for (const node of nodes) if (node.key && node.guid && isOwn(node)) byKey.set(node.key, guidKey(node.guid))

  let isChanged = false
  const nodeChanges = nodes.map((node) => {
    if (!isOwn(node)) return node
    const defs = replaceKeysInPreferredValues(node.componentPropDefs, byKey)
    if (!defs && node.key == null && node.publishedVersion == null && node.libraryMoveInfo == null)
      return node
    isChanged = true
    const { key: _key, publishedVersion: _version, libraryMoveInfo: _move, ...rest } = node
    return defs ? { ...rest, componentPropDefs: defs } : rest
  })
  return isChanged ? { ...message, nodeChanges } : message
}

/**
 * Updates the preferred values of component properties, which refer to components by their asset keys. For components
 * that have lost their key, the key is replaced by the node id. Returns null if nothing changes.
 */
export function replaceKeysInPreferredValues(
  defs: ComponentPropDef[] | undefined,
  idsByAssetKey: ReadonlyMap<string, GuidText>,
): ComponentPropDef[] | null {
  if (!Array.isArray(defs) || idsByAssetKey.size === 0) return null
  let isChanged = false
  const renamed = defs.map((def) => {
    const values = def.preferredValues?.instanceSwapValues
    if (!values?.some(({ key }) => key !== undefined && idsByAssetKey.has(key))) return def
    isChanged = true
    const instanceSwapValues = values.map((v) => ({
      ...v,
      ...(idsByAssetKey.has(v.key ?? '') && { key: idsByAssetKey.get(v.key!) }),
    }))
    return { ...def, preferredValues: { ...def.preferredValues, instanceSwapValues } }
  })
  return isChanged ? renamed : null
}

/**
 * Returns the change that restores the content of an earlier version, `target`. Publishing data isn't restored: assets
 * keep their current keys and published versions.
 */
export function createRestoreMessage(
  current: NodeTable,
  target: NodeTable,
  model: SchemaModel = MODEL,
): Message {
  const diff = diffTables(current, target, model)
  const copiesNow = findNodesCopiedFromLibraries(current.nodes)
  const copiesThen = findNodesCopiedFromLibraries(target.nodes)
  const nodeChanges: NodeChange[] = []
  for (const change of diff.nodeChanges!) {
    const key = guidKey(change.guid!)
    const node = current.get(key)
    const isLocal = node !== undefined && target.nodes.has(key) && !copiesNow.has(key) && !copiesThen.has(key)
    if (change.phase === 'REMOVED' || (change.phase === 'CREATED' && !isLocal)) {
      nodeChanges.push(change)
    } else if (change.phase === 'CREATED') {
      nodeChanges.push(withCurrentAssetFields(change, node!))
    } else {
      const kept = node!.type === 'DOCUMENT' ? DOCUMENT_BOOKKEEPING : isLocal ? ASSET_BOOKKEEPING : NOTHING
      const restored = omitExcludedAndNoopFields(change, node!, kept, model)
      if (Object.keys(restored).length > 1) nodeChanges.push(restored)
    }
  }
  return { ...diff, nodeChanges }
}

const NOTHING: ReadonlySet<string> = new Set()

function withCurrentAssetFields(change: NodeChange, current: NodeChange): NodeChange {
  const record = { ...change } as Record<string, unknown>
  for (const name of ASSET_BOOKKEEPING) {
    const value = current[name as keyof NodeChange]
    if (value == null) delete record[name]
    else record[name] = value
  }
  return record
}

function omitExcludedAndNoopFields(
  change: NodeChange,
  current: NodeChange,
  excludedFields: ReadonlySet<string>,
  model: SchemaModel,
): NodeChange {
  const now = current as Record<string, unknown>
  const restored: Record<string, unknown> = { guid: change.guid }
  const cleared: number[] = []
  for (const [name, value] of Object.entries(change)) {
    if (name === 'guid' || name === 'clearedFields' || excludedFields.has(name)) continue
    if (now[name] == null && isEquivalentToAbsent(name, value, model)) continue
    restored[name] = value
  }
  for (const id of change.clearedFields ?? []) {
    const name = nodeFieldName(id, model)
    if (name === undefined || excludedFields.has(name) || isEquivalentToAbsent(name, now[name], model))
      continue
    const usual = defaultFieldValue(name)
    if (usual === undefined) cleared.push(id)
    else restored[name] = structuredClone(usual)
  }
  if (cleared.length > 0) restored.clearedFields = cleared
  return restored
}
