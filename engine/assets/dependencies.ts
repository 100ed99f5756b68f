import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { closestComponent, propertyOwnerOf } from '../components/main-components.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { assetReferencesOf } from '../variables/asset-references.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { directPaintSources } from './content-hash.ts'

/**
 * Returns the asset that a reference points to: the component set for a variant, or the variable, collection or style
 * itself. Null for anything that isn't an asset.
 */
export function findReferencedAsset(doc: Doc, nodeId: string): DocNode | null {
  const node = doc.node(nodeId)
  if (!node) return null
  const { type } = node.rec
  if (type === 'SYMBOL') return propertyOwnerOf(node)
  return type === 'VARIABLE' || type === 'VARIABLE_SET' || isStyleNode(node.rec) || isComponentSet(node)
    ? node
    : null
}

/**
 * Returns the assets that nodes refer to, directly or through other assets, in the order in which they are found.
 * Without the layers inside the assets.
 */
export function listReferencedAssets(doc: Doc, nodes: Iterable<DocNode>): DocNode[] {
  const registry = assetRegistryOf(doc)
  const found = new Set<DocNode>()
  const own = new Set(nodes)
  const follow = (refs: readonly string[]) => {
    for (const ref of refs) {
      const asset = findReferencedAsset(doc, ref)
      // the nodes may contain the referenced variant itself, but not its component set
      if (!asset || found.has(asset) || own.has(asset) || own.has(doc.node(ref)!)) continue
      found.add(asset)
      subtree(asset)
    }
  }
  const painted = new Set<DocNode>()
  const needs = (node: DocNode) => {
    follow(registry.refs(node))
    for (const source of directPaintSources(doc, node.rec)) {
      if (painted.has(source) || own.has(source)) continue
      painted.add(source)
      subtree(source)
    }
  }
  const subtree = (node: DocNode) => {
    needs(node)
    for (const child of node.nodes) subtree(child)
  }
  for (const node of own) {
    needs(node)
    // a variant that is copied without its component set takes the set's properties with it, and so needs the assets
    // that these refer to
    const set = propertyOwnerOf(node)
    if (!own.has(set)) follow(assetReferencesOf({ componentPropDefs: set.rec.componentPropDefs }))
  }
  return [...found]
}

/**
 * Returns all assets that nodes need, with the layers inside them, and the brushes and pattern layers that fills and
 * strokes use.
 */
export function listDependencyNodes(doc: Doc, nodes: readonly DocNode[]): DocNode[] {
  const all: DocNode[] = []
  const known = new Set(nodes)
  const add = (node: DocNode) => {
    all.push(node)
    known.add(node)
    for (const child of [...node.nodes, ...node.motion]) add(child)
  }
  for (let fresh = nodes; fresh.length > 0; ) {
    const first = all.length
    for (const root of listReferencedAssets(doc, fresh)) {
      // skip components that are part of the copied layers anyway
      if (!known.has(closestComponent(root) ?? root)) add(root)
    }
    for (const node of [...fresh, ...all.slice(first)])
      for (const source of directPaintSources(doc, node.rec)) if (!containsAny(source, known)) add(source)
    fresh = all.slice(first)
  }
  return all
}

const containsAny = (node: DocNode, known: ReadonlySet<DocNode>): boolean =>
  known.has(node) || node.nodes.some((child) => containsAny(child, known))
