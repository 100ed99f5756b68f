// How much of a node is its document's content, and how much its life as an asset of that file.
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
import { isAbsentValue, nodeDefault } from './absent.ts'
import { diffTables } from './diff.ts'
import type { NodeTable } from './table.ts'

/** Copies of assets of other files: nodes that name their library, and all beneath them. */
export function libraryCopyNodes(nodes: ReadonlyMap<GuidText, NodeChange>): Set<GuidText> {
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
 * Whether an asset came with layers from a file that hadn't published it: it lies hidden in a document, and goes by the key
 * that it has in its own file.
 */
export const isStandIn = (
  { layerKey, sourceLibraryKey, publishedVersion }: Readonly<NodeChange>,
  parent: Readonly<NodeChange> | undefined,
): boolean => !!layerKey && !sourceLibraryKey && !publishedVersion && !!parent?.internalOnly

/** The message with its own assets unpublished and new, for a duplicated file. */
export function withNewAssetIdentity(message: Message): Message {
  const nodes = message.nodeChanges ?? []
  const byGuid = new Map(nodes.flatMap((node) => (node.guid ? [[guidKey(node.guid), node]] : [])))
  const copies = libraryCopyNodes(byGuid)
  const parentOf = ({ parentIndex }: NodeChange) => parentIndex && byGuid.get(guidKey(parentIndex.guid))
  const isOwn = (node: NodeChange) =>
    !(node.guid && copies.has(guidKey(node.guid))) && !isStandIn(node, parentOf(node))
  const byKey = new Map<string, GuidText>()
  for (const node of nodes) if (node.key && node.guid && isOwn(node)) byKey.set(node.key, guidKey(node.guid))

  let isChanged = false
  const nodeChanges = nodes.map((node) => {
    if (!isOwn(node)) return node
    const defs = renamePreferredValues(node.componentPropDefs, byKey)
    if (!defs && node.key == null && node.publishedVersion == null && node.libraryMoveInfo == null)
      return node
    isChanged = true
    const { key: _key, publishedVersion: _version, libraryMoveInfo: _move, ...rest } = node
    return defs ? { ...rest, componentPropDefs: defs } : rest
  })
  return isChanged ? { ...message, nodeChanges } : message
}

/** Names the file's own components by their nodes, as they lose their asset keys. Null when nothing changes. */
export function renamePreferredValues(
  defs: ComponentPropDef[] | undefined,
  byKey: ReadonlyMap<string, GuidText>,
): ComponentPropDef[] | null {
  if (!Array.isArray(defs) || byKey.size === 0) return null
  let isChanged = false
  const renamed = defs.map((def) => {
    const values = def.preferredValues?.instanceSwapValues
    if (!values?.some(({ key }) => key !== undefined && byKey.has(key))) return def
    isChanged = true
    const instanceSwapValues = values.map((v) => ({
      ...v,
      ...(byKey.has(v.key ?? '') && { key: byKey.get(v.key!) }),
    }))
    return { ...def, preferredValues: { ...def.preferredValues, instanceSwapValues } }
  })
  return isChanged ? renamed : null
}

/** The change that brings back a version's content and leaves the bookkeeping of the present as it is. */
export function restoreDiff(current: NodeTable, target: NodeTable, model: SchemaModel = MODEL): Message {
  const diff = diffTables(current, target, model)
  const copiesNow = libraryCopyNodes(current.nodes)
  const copiesThen = libraryCopyNodes(target.nodes)
  const nodeChanges: NodeChange[] = []
  for (const change of diff.nodeChanges!) {
    const key = guidKey(change.guid!)
    const node = current.get(key)
    const isLocal = node !== undefined && target.nodes.has(key) && !copiesNow.has(key) && !copiesThen.has(key)
    if (change.phase === 'REMOVED' || (change.phase === 'CREATED' && !isLocal)) {
      nodeChanges.push(change)
    } else if (change.phase === 'CREATED') {
      nodeChanges.push(withCurrentBookkeeping(change, node!))
    } else {
      const kept = node!.type === 'DOCUMENT' ? DOCUMENT_BOOKKEEPING : isLocal ? ASSET_BOOKKEEPING : NOTHING
      const restored = contentOf(change, node!, kept, model)
      if (Object.keys(restored).length > 1) nodeChanges.push(restored)
    }
  }
  return { ...diff, nodeChanges }
}

const NOTHING: ReadonlySet<string> = new Set()

function withCurrentBookkeeping(change: NodeChange, current: NodeChange): NodeChange {
  const record = { ...change } as Record<string, unknown>
  for (const name of ASSET_BOOKKEEPING) {
    const value = current[name as keyof NodeChange]
    if (value == null) delete record[name]
    else record[name] = value
  }
  return record
}

function contentOf(
  change: NodeChange,
  current: NodeChange,
  kept: ReadonlySet<string>,
  model: SchemaModel,
): NodeChange {
  const now = current as Record<string, unknown>
  const restored: Record<string, unknown> = { guid: change.guid }
  const cleared: number[] = []
  for (const [name, value] of Object.entries(change)) {
    if (name === 'guid' || name === 'clearedFields' || kept.has(name)) continue
    if (now[name] == null && isAbsentValue(name, value, model)) continue
    restored[name] = value
  }
  for (const id of change.clearedFields ?? []) {
    const name = nodeFieldName(id, model)
    if (name === undefined || kept.has(name) || isAbsentValue(name, now[name], model)) continue
    const usual = nodeDefault(name)
    if (usual === undefined) cleared.push(id)
    else restored[name] = structuredClone(usual)
  }
  if (cleared.length > 0) restored.clearedFields = cleared
  return restored
}
