import { isComponentSet } from '../../src/shared/document/kinds.ts'
import { type GUID, guidKey, type NodeChange } from '../../src/shared/schema/index.ts'
import { effectiveKey } from '../components/mains.ts'
import type { DocNode } from '../doc/node.ts'
import { layersOf } from './content.ts'

/** An asset's layers from elsewhere, its root first, each with the layer that it is in an asset of this document. */
export type Pairs = Map<NodeChange, DocNode>

/** For two versions of one asset. Keys are unique in a component, not in a set: its variants share them. */
export function pairedByKey(layers: readonly NodeChange[], own: DocNode): Pairs {
  const childrenOf = childLists(layers)
  const pairs: Pairs = new Map()
  const pair = (root: NodeChange, home: DocNode) => {
    pairs.set(root, home)
    const free = (isComponentSet(home) ? home.nodes : layersOf(home).slice(1)).map(
      (layer) => [libraryKeyOf(layer, own), layer] as const,
    )
    const byKey = new Map(free.reverse())
    const visit = (layer: NodeChange) => {
      const found = byKey.get(effectiveKey(layer))
      byKey.delete(effectiveKey(layer))
      if (isComponentSet(home)) return void (found && pair(layer, found))
      if (found) pairs.set(layer, found)
      childrenOf(layer).forEach(visit)
    }
    childrenOf(root).forEach(visit)
  }
  pair(layers[0]!, own)
  return pairs
}

/** For two different assets: their keys say nothing about each other, and may be equal by chance. */
export function pairedByName(layers: readonly NodeChange[], own: DocNode): Pairs {
  const childrenOf = childLists(layers)
  const pairs: Pairs = new Map()
  const visit = (theirs: NodeChange, node: DocNode) => {
    pairs.set(theirs, node)
    const free = [...node.nodes]
    for (const child of childrenOf(theirs)) {
      const at = free.findIndex(({ rec }) => rec.name === child.name && rec.type === child.type)
      if (at >= 0) visit(child, free.splice(at, 1)[0]!)
    }
  }
  visit(layers[0]!, own)
  return pairs
}

/**
 * A copy that took another asset's place kept its old keys. That is told by its root, which has none. Its layers say
 * in `publishID` which keys the library has for them.
 */
export const isRedirected = (copy: DocNode) => !!copy.rec.sourceLibraryKey && !copy.rec.layerKey

/** Until it is first written as the other asset. */
export const goesByName = (copy: DocNode) => isRedirected(copy) && !copy.rec.publishID

export const libraryKeyOf = ({ rec }: DocNode, copy: DocNode): string =>
  (isRedirected(copy) && rec.publishID) || effectiveKey(rec)

export const paired = (layers: readonly NodeChange[], own: DocNode): Pairs =>
  (goesByName(own) ? pairedByName : pairedByKey)(layers, own)

function childLists(layers: readonly NodeChange[]): (parent: NodeChange) => NodeChange[] {
  const lists = new Map<string, NodeChange[]>()
  for (const layer of layers.slice(1)) {
    const parent = guidKey(layer.parentIndex!.guid)
    if (!lists.get(parent)?.push(layer)) lists.set(parent, [layer])
  }
  return (parent) => lists.get(guidKey(parent.guid!)) ?? []
}

export const nodeIds = (pairs: Pairs): Map<string, GUID> =>
  new Map([...pairs].map(([theirs, own]) => [guidKey(theirs.guid!), own.guid]))

/** What the keys, properties and modes of an asset from elsewhere are called here. */
export interface Renamed {
  keys: Map<string, GUID>
  parts: Map<string, GUID>
}

/**
 * Notes the names that an asset's layers and parts have in the copy it was paired with. What is new keeps its
 * own, unless that means something else there.
 */
export function noteRenamed(layers: readonly NodeChange[], pairs: Pairs, { keys, parts }: Renamed) {
  const root = layers[0]!
  const own = pairs.get(root)!
  for (const [theirs, { rec }] of pairs)
    if (!keys.has(effectiveKey(theirs))) keys.set(effectiveKey(theirs), rec.layerKey ?? rec.guid!)
  const taken = new Set(layersOf(own).map(({ rec }) => effectiveKey(rec)))
  for (const key of layers.map(effectiveKey))
    if (!keys.has(key) && taken.has(key)) keys.set(key, own.doc.newGuid())
  const ownParts = partsOf(own.rec)
  const parted = partsOf(root)
  const isNamed = (a: Part, b: Part) => a.name === b.name && a.type === b.type
  // a copy that has the library's order already knows a renamed part by its place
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

/** A property or a mode. */
interface Part {
  id?: GUID
  name?: string
  type?: string
  sortPosition?: string
}

const partsOf = (rec: Readonly<NodeChange>): Part[] => [
  ...(rec.variableSetModes ?? []),
  ...(rec.componentPropDefs ?? []),
]
