import {
  type ComponentPropDef,
  compareGuids,
  type GUID,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import {
  type CollectionRecord,
  parseValuesByMode,
  toCollectionRecord,
  toVariableRecord,
  type VariableRecord,
} from '../../src/shared/variables/records.ts'
import { idText, MAX_EXTENSIONS, type VariableLookup } from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { assetReferencesOf, mayChangeReferences } from './asset-references.ts'
import { AssetUsers } from './asset-users.ts'
import { VariableOrder } from './variable-order.ts'

type Rec = Readonly<NodeChange>
export type Variable = VariableRecord<Rec>
export type Collection = CollectionRecord<Rec>

/** Number of nodes to read before checking the time limit again. */
const NODES_PER_TIME_CHECK = 256

/**
 * Registry of a document's variables, styles and components, and of the nodes that use each of them. Deleted assets
 * that are still in use stay registered, so that deleting them never changes the design.
 */
export class AssetRegistry implements VariableLookup<Variable, Collection> {
  readonly #users = new AssetUsers()
  readonly order = new VariableOrder()
  readonly #variables = new Map<string, Variable | undefined>()
  readonly #collections = new Map<string, Collection | undefined>()
  /** Layers by the key that identifies them in a component, if it differs from their own ID. */
  readonly #keyed = new Map<string, Set<DocNode>>()
  readonly #keys = new Map<DocNode, string>()
  readonly #definers = new Set<DocNode>()
  readonly #overrides = new Set<DocNode>()
  /**
   * Nodes whose references haven't been read yet, or null if all have. References aren't needed to draw the document,
   * so they are read after it is shown.
   */
  #unsearched: Iterator<DocNode> | null
  /** Local copies of assets from libraries. */
  readonly copies = new Set<DocNode>()
  /**
   * IDs of variables that contain a password typed in a prototype. Password fields show dots instead of their value.
   */
  readonly passwordVariables = new Set<string>()
  /** Increases whenever a variable's value or a mode changes. Caches of resolved values compare it. */
  version = 0
  /** Increases whenever an asset gets, changes or loses its key. */
  keyVersion = 0
  /**
   * Layers and pages that choose a variable mode. If there are none, moving a layer can't change the values of its
   * variables.
   */
  readonly nodesWithModes = new Set<DocNode>()

  constructor(readonly doc: Doc) {
    for (const node of doc.originalNodesWithTraits(Trait.SHELVED)) this.#register(node)
    this.#unsearched = doc.originalNodesWithTraits(Trait.REFERS)
  }

  /** Continues reading the references of all nodes until the time limit. Returns true once all have been read. */
  readPendingReferences(deadline = Number.POSITIVE_INFINITY): boolean {
    for (let count = 1; this.#unsearched; count++) {
      const next = this.#unsearched.next()
      if (next.done) this.#unsearched = null
      // Skip nodes that were changed in the meantime: their references were read then
      else if (!next.value.refs) this.#noteRefs(next.value)
      if (count % NODES_PER_TIME_CHECK === 0 && performance.now() >= deadline) return false
    }
    return true
  }

  nodesUsing(assetId: string): readonly DocNode[] {
    this.readPendingReferences()
    return this.#users.nodesUsing(assetId)
  }

  /** Returns the component property with this ID, from whichever component defines it. */
  propertyDefinition(id: string): ComponentPropDef | undefined {
    return this.nodeDefiningProperty(id)?.rec.componentPropDefs!.find((def) => idText(def.id) === id)
  }

  nodeDefiningProperty(propertyId: string): DocNode | null {
    for (const node of this.#definers)
      if (node.rec.componentPropDefs!.some((def) => idText(def.id) === propertyId)) return node
    return null
  }

  /** Returns the IDs of the assets that a node uses. */
  refs(node: DocNode): readonly string[] {
    return node.refs ?? assetReferencesOf(node.rec)
  }

  variable(id: string): Variable | undefined {
    if (!this.#variables.has(id)) {
      const rec = this.doc.node(id)?.rec
      this.#variables.set(id, rec?.type === 'VARIABLE' ? toVariableRecord(rec) : undefined)
    }
    return this.#variables.get(id)
  }

  collection(id: string, extensionDepth = 0): Collection | undefined {
    if (!this.#collections.has(id)) {
      const node = this.doc.node(id)
      const collection = node?.rec.type === 'VARIABLE_SET' ? toCollectionRecord(node.rec) : undefined
      if (collection?.parent && extensionDepth < MAX_EXTENSIONS) {
        collection.parentCollection = this.collection(collection.parent, extensionDepth + 1)
        for (const { rec } of node!.nodes) {
          const variable = rec.overriddenVariableId?.guid
          if (rec.type === 'VARIABLE_OVERRIDE' && variable)
            collection.overrides.set(
              `${variable.sessionID}:${variable.localID}`,
              parseValuesByMode(rec.variableDataValues),
            )
        }
      }
      this.#collections.set(id, collection)
    }
    return this.#collections.get(id)
  }

  /** Returns the local copy of the library asset with this key, or null. */
  libraryCopyOf(assetKey: string): DocNode | null {
    const stamp = `${this.keyVersion} ${this.copies.size}`
    if (this.#byKey?.stamp !== stamp) {
      const nodes = new Map<string, DocNode>()
      for (const node of this.copies)
        if (node.rec.key && !nodes.has(node.rec.key)) nodes.set(node.rec.key, node)
      this.#byKey = { stamp, nodes }
    }
    return this.#byKey.nodes.get(assetKey) ?? null
  }
  #byKey: { stamp: string; nodes: ReadonlyMap<string, DocNode> } | null = null

  /** Returns the nodes that store a variable's overridden values in extended collections. */
  overridesOf(variable: string): DocNode[] {
    return [...this.#overrides].filter(({ rec }) => idText(rec.overriddenVariableId?.guid) === variable)
  }

  /** Returns a collection followed by all collections that it extends, directly or indirectly. */
  collectionWithParents(id: string): Collection[] {
    const found: Collection[] = []
    for (let at = this.collection(id); at && !found.includes(at); at = at.parentCollection) found.push(at)
    return found
  }

  style(id: string | GUID): DocNode | null {
    const node = this.doc.node(id)
    return node && isStyleNode(node.rec) ? node : null
  }

  /**
   * Returns the layers that have a given key in a component. Their order is the same for all users, no matter when each
   * layer was added.
   */
  layersWithKey(componentLayerKey: string): DocNode[] {
    const first = this.doc.node(componentLayerKey)
    const others = [...(this.#keyed.get(componentLayerKey) ?? [])].sort((a, b) =>
      compareGuids(a.guid, b.guid),
    )
    return first && !first.rec.layerKey ? [first, ...others] : others
  }

  // ---------------------------------------------------------------- updates

  /**
   * Updates the registry after a node was changed, created or removed. `changedFields` is null if the node was created
   * or removed.
   */
  handleNodeChange(node: DocNode, changedFields: object | null, isRemoved: boolean) {
    if (isRemoved) {
      this.#unregister(node)
      this.#users.setReferences(node, [])
    } else if (
      !changedFields ||
      mayChangeReferences(changedFields) ||
      'layerKey' in changedFields ||
      'sourceLibraryKey' in changedFields
    ) {
      this.#unregister(node)
      this.#enter(node)
    }
    if (changedFields ? 'key' in changedFields : node.rec.key) this.keyVersion++
    const { type } = node.rec
    if (type === 'VARIABLE') {
      this.#variables.delete(node.key)
      this.order.handleNodeChange(node, changedFields, isRemoved)
    }
    if (type === 'VARIABLE_SET' || type === 'VARIABLE_OVERRIDE') this.#collections.clear()
  }

  #enter(node: DocNode) {
    this.#register(node)
    this.#noteRefs(node)
  }

  #register(node: DocNode) {
    if (node.rec.variableModeBySetMap?.entries?.length) this.nodesWithModes.add(node)
    if (node.rec.componentPropDefs?.length) this.#definers.add(node)
    if (node.rec.sourceLibraryKey) this.copies.add(node)
    if (node.rec.overriddenVariableId) this.#overrides.add(node)
    const { layerKey } = node.rec
    if (layerKey) {
      const key = `${layerKey.sessionID}:${layerKey.localID}`
      this.#keys.set(node, key)
      const known = this.#keyed.get(key)
      if (known) known.add(node)
      else this.#keyed.set(key, new Set([node]))
    }
  }

  #noteRefs(node: DocNode) {
    this.#users.setReferences(node, assetReferencesOf(node.rec))
  }

  #unregister(node: DocNode) {
    this.nodesWithModes.delete(node)
    this.#definers.delete(node)
    this.#overrides.delete(node)
    this.copies.delete(node)
    const key = this.#keys.get(node)
    if (key === undefined) return
    this.#keys.delete(node)
    const keyed = this.#keyed.get(key)
    keyed?.delete(node)
    if (!keyed?.size) this.#keyed.delete(key)
  }
}

const registries = new WeakMap<Doc, AssetRegistry>()

export function assetRegistryOf(doc: Doc): AssetRegistry {
  let registry = registries.get(doc)
  if (!registry) registries.set(doc, (registry = new AssetRegistry(doc)))
  return registry
}

/** Creates a new registry for a document whose content was replaced by loading another one. */
export function resetAssetRegistry(doc: Doc): AssetRegistry {
  const registry = new AssetRegistry(doc)
  registries.set(doc, registry)
  return registry
}
