import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { type GUID, guidKey, type NodeChange } from '../../src/shared/schema/index.ts'
import { layerKeyOf } from '../components/main-components.ts'
import type { DocNode } from '../doc/node.ts'
import { listSubtreeNodes } from './content-hash.ts'

/**
 * Maps the layers of an asset from another file to the corresponding layers of an asset in this document. The root
 * comes first.
 */
export type LayerPairs = Map<NodeChange, DocNode>

/**
 * Pairs the layers of two versions of the same asset by their keys. Keys are unique within a component. The variants of
 * a component set have layers with the same keys, so each variant is paired separately.
 */
export function pairLayersByKey(sourceLayers: readonly NodeChange[], targetAsset: DocNode): LayerPairs {
  const childrenOf = createChildLookup(sourceLayers)
  const pairs: LayerPairs = new Map()
  const pair = (root: NodeChange, home: DocNode) => {
    pairs.set(root, home)
    const free = (isComponentSet(home) ? home.nodes : listSubtreeNodes(home).slice(1)).map(
      (layer) => [libraryKeyOf(layer, targetAsset), layer] as const,
    )
    const byKey = new Map(free.reverse())
    const visit = (layer: NodeChange) => {
      const found = byKey.get(layerKeyOf(layer))
      byKey.delete(layerKeyOf(layer))
      if (isComponentSet(home)) return void (found && pair(layer, found))
      if (found) pairs.set(layer, found)
      childrenOf(layer).forEach(visit)
    }
    childrenOf(root).forEach(visit)
  }
  pair(sourceLayers[0]!, targetAsset)
  return pairs
}

/**
 * Pairs the layers of two different assets by name and type. Their keys aren't related, and could be equal by chance.
 */
export function pairLayersByName(sourceLayers: readonly NodeChange[], targetAsset: DocNode): LayerPairs {
  const childrenOf = createChildLookup(sourceLayers)
  const pairs: LayerPairs = new Map()
  const visit = (theirs: NodeChange, node: DocNode) => {
    pairs.set(theirs, node)
    const free = [...node.nodes]
    for (const child of childrenOf(theirs)) {
      const at = free.findIndex(({ rec }) => rec.name === child.name && rec.type === child.type)
      if (at >= 0) visit(child, free.splice(at, 1)[0]!)
    }
  }
  visit(sourceLayers[0]!, targetAsset)
  return pairs
}

/**
 * Whether a library copy was switched to another library's asset. Its layers keep their old keys, so that overrides
 * still apply, and store the new library's keys in `publishID`. The root of such a copy has no `layerKey`.
 */
export const isRedirected = (copy: DocNode) => !!copy.rec.sourceLibraryKey && !copy.rec.layerKey

/**
 * Whether a library copy was switched to another library's asset, but doesn't have that asset's content yet. Until
 * then, it has no keys of the new library, so layers are paired by name.
 */
export const isPairedByName = (copy: DocNode) => isRedirected(copy) && !copy.rec.publishID

export const libraryKeyOf = ({ rec }: DocNode, copy: DocNode): string =>
  (isRedirected(copy) && rec.publishID) || layerKeyOf(rec)

export const pairLayers = (sourceLayers: readonly NodeChange[], targetAsset: DocNode): LayerPairs =>
  (isPairedByName(targetAsset) ? pairLayersByName : pairLayersByKey)(sourceLayers, targetAsset)

function createChildLookup(layers: readonly NodeChange[]): (parent: NodeChange) => NodeChange[] {
  const lists = new Map<string, NodeChange[]>()
  for (const layer of layers.slice(1)) {
    const parent = guidKey(layer.parentIndex!.guid)
    if (!lists.get(parent)?.push(layer)) lists.set(parent, [layer])
  }
  return (parent) => lists.get(guidKey(parent.guid!)) ?? []
}

export const pairedIds = (pairs: LayerPairs): Map<string, GUID> =>
  new Map([...pairs].map(([theirs, own]) => [guidKey(theirs.guid!), own.guid]))

/**
 * Maps the ids of layers (`keys`), and of properties and modes (`parts`), in another file's asset to their ids in the
 * document's copy.
 */
export interface IdReplacements {
  keys: Map<string, GUID>
  parts: Map<string, GUID>
}

/**
 * Finds out which ids the layers, properties and modes of another file's asset have in the document's copy, and adds
 * them to the maps. New ones keep their original id, unless the copy already uses it for something else.
 */
export function collectIdReplacements(
  sourceLayers: readonly NodeChange[],
  pairs: LayerPairs,
  { keys, parts }: IdReplacements,
) {
  const root = sourceLayers[0]!
  const own = pairs.get(root)!
  for (const [theirs, { rec }] of pairs)
    if (!keys.has(layerKeyOf(theirs))) keys.set(layerKeyOf(theirs), rec.layerKey ?? rec.guid!)
  const taken = new Set(listSubtreeNodes(own).map(({ rec }) => layerKeyOf(rec)))
  for (const key of sourceLayers.map(layerKeyOf))
    if (!keys.has(key) && taken.has(key)) keys.set(key, own.doc.newGuid())
  const ownParts = propertiesAndModesOf(own.rec)
  const parted = propertiesAndModesOf(root)
  const isNamed = (a: PropertyOrMode, b: PropertyOrMode) => a.name === b.name && a.type === b.type
  // if the copy already has the library's content, its properties are in the same order, so a renamed one can be found
  // by its position
  const renamed = own.rec.publishID ? ownParts.filter((a) => !parted.some((b) => isNamed(a, b))) : []
  for (const part of parted) {
    const { id, type, sortPosition } = part
    if (!id) continue
    const same = (
      ownParts.find((each) => isNamed(each, part)) ??
      renamed.find((each) => each.type === type && each.sortPosition === sortPosition)
    )?.id
    const used = ownParts.some((each) => each.id && guidKey(each.id) === guidKey(id))
    if (same || used) parts.set(guidKey(id), same ?? own.doc.newGuid())
  }
}

/** A component property or a mode of a variable collection. */
interface PropertyOrMode {
  id?: GUID
  name?: string
  type?: string
  sortPosition?: string
}

const propertiesAndModesOf = (rec: Readonly<NodeChange>): PropertyOrMode[] => [
  ...(rec.variableSetModes ?? []),
  ...(rec.componentPropDefs ?? []),
]
