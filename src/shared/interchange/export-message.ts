import {
  mapNestedValues,
  NodeTable,
  type ReplaceValue,
  VUZIR_DERIVED_DATA_VERSION,
} from '../document/index.ts'
import { type AssetRef, type GUID, guidKey, type Message, MODEL, type NodeChange } from '../schema/index.ts'
import { convertComponentsForExport } from './export-components.ts'
import { moveGroupOriginsToTopLeft } from './export-groups.ts'
import { convertNodeForExport } from './export-nodes.ts'
import { resolveOverridePathsToGuids } from './export-override-paths.ts'

/** The types of references that can identify a library's asset by its key. */
const REFERENCES: ReadonlySet<string> = new Set(['StyleId', 'VariableID', 'VariableSetID'])
const ASSET_REFS: ReadonlySet<string> = new Set(['AssetRef'])

const isVariable = ({ type }: NodeChange) => type === 'VARIABLE' || type === 'VARIABLE_SET'
const isStyle = ({ styleType }: NodeChange) => !!styleType && styleType !== 'NONE'

function isLibraryStyleOrVariable(node: NodeChange): boolean {
  const { key, sourceLibraryKey, isPublishable } = node
  if (!key) return false
  return isVariable(node)
    ? !!sourceLibraryKey
    : isStyle(node) && (!!sourceLibraryKey || isPublishable === false)
}

/** Replaces references to local copies of library variables and styles by references to the library's originals. */
function replaceGuidsWithAssetRefs(nodes: NodeChange[]): NodeChange[] {
  const copies = new Map<string, AssetRef>()
  for (const node of nodes) {
    const { guid, key, version } = node
    if (guid && isLibraryStyleOrVariable(node))
      copies.set(guidKey(guid), version ? { key, version } : { key })
  }
  if (copies.size === 0) return nodes
  const hook: ReplaceValue = (_, value) => {
    const assetRef = value.guid && !value.assetRef && copies.get(guidKey(value.guid as GUID))
    return assetRef ? { assetRef } : value
  }
  return nodes.map((node) => mapNestedValues(MODEL, 'NodeChange', node, REFERENCES, hook) as NodeChange)
}

/**
 * Removes the keys of the file's own variables and styles, so that they get new ones when the exported file is opened
 * and published.
 */
function removeLocalAssetKeys(nodes: NodeChange[]): NodeChange[] {
  return nodes.map((node) => {
    if (!(isVariable(node) || isStyle(node)) || node.sourceLibraryKey || isLibraryStyleOrVariable(node))
      return node
    const { key, ...rest } = node
    return { ...rest, isPublishable: node.isPublishable ?? true }
  })
}

const withAssetVersions = (node: NodeChange): NodeChange =>
  mapNestedValues(MODEL, 'NodeChange', node, ASSET_REFS, (_, value) =>
    value.key && value.version === undefined ? { ...value, version: '' } : value,
  ) as NodeChange

/** Converts a document to the form that other programs read. */
export async function convertMessageForExport(message: Message): Promise<Message> {
  const table = NodeTable.fromMessage(message)
  const keepDerived = table.derivedDataVersion === VUZIR_DERIVED_DATA_VERSION
  const { nodeChanges = [], blobs } = table.toMessage({ keepDerived })
  const components = await convertComponentsForExport(
    resolveOverridePathsToGuids(moveGroupOriginsToTopLeft(nodeChanges)).map(convertNodeForExport),
  )
  const assets = removeLocalAssetKeys(replaceGuidsWithAssetRefs(components))
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    ackID: 0,
    nodeChanges: assets.map(withAssetVersions),
    blobs,
  }
}
