import { boundPropertyId } from '../../src/shared/components/properties.ts'
import {
  decodeMessage,
  type EngineMessage,
  guidKey,
  INTERNAL_CANVAS_GUID,
  keysBetween,
  type Message,
  messageToStoredForm,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import { createReferenceAdapter } from '../calls/pasted-links.ts'
import {
  type BoundField,
  keepNestedPropertyValues,
  keepValuesAsOverrides,
  prepareOverrideTransfer,
} from '../components/commands/keep-overrides.ts'
import { redirectOverridesIntoComponent } from '../components/commands/move-out-component.ts'
import { componentDataOf, layerKeyOf } from '../components/main-components.ts'
import type { Doc } from '../doc/doc.ts'
import { isKeyOfFile } from '../doc/file-keys.ts'
import { createRecordImporter } from '../doc/message.ts'
import { compareSiblings, type DocNode } from '../doc/node.ts'
import { replaceIds } from '../doc/record-values.ts'
import type { EngineInstance } from '../instance.ts'
import { ensureInternalPage } from '../variables/asset-lists.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { contentHashOf, listSubtreeNodes } from './content-hash.ts'
import { deriveLibraryLayerId } from './keys.ts'
import {
  collectIdReplacements,
  type IdReplacements,
  isPairedByName,
  isRedirected,
  libraryKeyOf,
  pairedIds,
  pairLayers,
} from './layer-pairs.ts'
import { listLocalAssets } from './own-assets.ts'
import { pasteAssets } from './paste-assets.ts'
import {
  convertToLibraryCopy,
  isHiddenOwnComponent,
  isUnpublishedAssetCopy,
  isUnpublishedCopyOfAsset,
} from './stand-ins.ts'

/** One library asset as it is received for import or update. */
export interface ReceivedAsset {
  key: string
  root: NodeChange
  layers: NodeChange[]
  /** Brushes and pattern layers that its fills and strokes use. */
  painted: NodeChange[]
  /** Placeholders for other assets that this asset refers to, by id. They contain a key but no content. */
  stubs: Map<string, NodeChange>
  message: Message
  versionHash?: string
  /** The key of the library that the asset originally comes from, if another library has sent it. */
  libraryKey?: string
}

/**
 * Reads received assets and returns them by key. Accepts messages, encoded messages, and objects that contain either of
 * these as `message` or `bytes`.
 */
export function parseAssetPayloads(payloads: readonly unknown[]): Map<string, ReceivedAsset> {
  const found = new Map<string, ReceivedAsset>()
  for (const each of payloads) {
    const record = each as Record<string, unknown>
    const inner = record.bytes ?? record.message ?? each
    const message =
      inner instanceof Uint8Array ? decodeMessage(inner) : toSchemaMessage(inner as Message | EngineMessage)
    const [root, ...others] = message.nodeChanges ?? []
    if (!root?.guid || !root.key) continue
    const inside = new Set([guidKey(root.guid)])
    const layers = [root]
    const painted: NodeChange[] = []
    const around = new Set([guidKey(INTERNAL_CANVAS_GUID)])
    const stubs = new Map<string, NodeChange>()
    for (const change of others) {
      const parent = change.parentIndex && guidKey(change.parentIndex.guid)
      if (parent && inside.has(parent)) {
        inside.add(guidKey(change.guid!))
        layers.push(change)
      } else if (parent && around.has(parent)) {
        around.add(guidKey(change.guid!))
        painted.push(change)
      } else stubs.set(guidKey(change.guid!), change)
    }
    found.set(root.key, {
      key: root.key,
      root,
      layers,
      painted,
      stubs,
      message,
      ...(typeof record.versionHash === 'string' && { versionHash: record.versionHash }),
      ...(root.sourceLibraryKey && { libraryKey: root.sourceLibraryKey }),
    })
  }
  return found
}

const toSchemaMessage = (message: Message | EngineMessage): Message =>
  typeof message.nodeChanges?.[0]?.guid === 'string'
    ? messageToStoredForm(message as EngineMessage)
    : (message as Message)

export interface Imported {
  node: DocNode
  created: boolean
}

/**
 * Adds a library's assets to the document as local copies, together with the assets that they refer to, and updates
 * existing copies.
 */
export class LibraryCopies {
  readonly done = new Map<string, Imported>()
  readonly #open = new Set<string>()
  readonly #doc: Doc
  /** Local copies that are about to be switched to another asset, by the key of the new asset. */
  readonly #redirected = new Map<string, DocNode>()
  #own: Map<string | undefined, DocNode> | null = null
  #standIns: readonly DocNode[] | null = null
  #renamed: IdReplacements | null = null

  constructor(
    readonly it: EngineInstance,
    readonly libraryKey: string,
    readonly payloads: ReadonlyMap<string, ReceivedAsset>,
    /** Keys of assets that get a new copy even if the document has one. */
    readonly fresh: ReadonlySet<string> = new Set(),
  ) {
    this.#doc = it.doc
  }

  /** Finds the latest copy of a library's asset. If there is none, finds the document's own asset with that key. */
  findCopyOrOwnAsset(assetKey: string, libraryKey = this.libraryKey): DocNode | null {
    const copies = [...assetRegistryOf(this.#doc).copies].filter(
      ({ rec }) => rec.key === assetKey && rec.sourceLibraryKey === libraryKey,
    )
    if (copies.length) return copies.sort(compareSiblings).at(-1)!
    this.#own ??= new Map(listLocalAssets(this.#doc).map((node) => [node.rec.key, node]))
    const own = this.#redirected.get(assetKey) ?? this.#own.get(assetKey)
    const isOurs = isKeyOfFile(this.#doc.file, libraryKey)
    return own && (isOurs || !(isUnpublishedAssetCopy(own) || isHiddenOwnComponent(own))) ? own : null
  }

  /**
   * Converts stand-ins into regular copies of the library's asset. Stand-ins are hidden copies that came with pasted
   * layers before the library was available. Returns an up-to-date copy, or null if there is none.
   */
  #adoptStandIns({ key, root, versionHash: version }: ReceivedAsset, library: string): DocNode | null {
    if (isKeyOfFile(this.#doc.file, library)) return null
    this.#standIns ??= listLocalAssets(this.#doc).filter(isUnpublishedAssetCopy)
    const earlier = this.#standIns.filter((node) => isUnpublishedCopyOfAsset(node, library, root))
    for (const node of earlier) convertToLibraryCopy(this.it.steps.write!, node, library, key)
    // always reuse an existing variable or collection: modes that were chosen for it would have no effect on a second
    // copy
    const isEnough = (node: DocNode) => root.type?.startsWith('VARIABLE') || node.rec.version === version
    return earlier.find(isEnough) ?? null
  }

  /**
   * Announces that a copy will be switched to another asset. Must be called before writing anything that may refer to
   * the new asset, so that these references lead to the copy.
   */
  announceRedirect(copy: DocNode, key: string) {
    this.#redirected.set(key, copy)
    this.it.steps.write!.set(copy, { layerKey: undefined, publishID: undefined })
  }

  getOrCreateCopy(assetKey: string, libraryKey?: string): DocNode | null {
    const known = this.done.get(assetKey)
    if (known) return known.node
    const payload = this.payloads.get(assetKey)
    const held = this.fresh.has(assetKey)
      ? null
      : this.findCopyOrOwnAsset(assetKey, payload?.libraryKey ?? libraryKey)
    if (held) {
      this.done.set(assetKey, { node: held, created: false })
      return held
    }
    if (!payload) return this.#own?.get(assetKey) ?? null
    if (this.#open.has(assetKey)) return null
    this.#open.add(assetKey)
    const adopted = this.fresh.has(assetKey)
      ? null
      : this.#adoptStandIns(payload, payload.libraryKey ?? this.libraryKey)
    const node = adopted ?? this.writeCopy(payload, null)
    this.done.set(assetKey, { node, created: !adopted })
    return node
  }

  /**
   * Writes a received asset into the document, either as a new copy or over an existing one. Existing layers keep their
   * keys, so that instances' overrides still apply to them.
   */
  writeCopy(payload: ReceivedAsset, existingCopy: DocNode | null): DocNode {
    const { it } = this
    const doc = this.#doc
    const renamed = this.#collectRenamedIds()
    const old = existingCopy ? listSubtreeNodes(existingCopy) : []
    const mains = old.filter(({ type }) => type === 'SYMBOL')
    const keys = mains.map((main) => [...componentDataOf(main, doc).layersByKey.keys()])
    const pairs = existingCopy ? pairLayers(payload.layers, existingCopy) : new Map<NodeChange, DocNode>()
    const guids = pairedIds(pairs)
    const library = payload.libraryKey ?? this.libraryKey
    const home = existingCopy?.key ?? `${payload.key} ${payload.versionHash}`
    for (const { guid } of payload.layers) {
      const id = guidKey(guid!)
      if (!guids.has(id)) guids.set(id, deriveLibraryLayerId(doc, home, library, id))
    }
    // a referenced asset that wasn't received gets an unused id, because its original id may belong to another layer
    // here
    for (const [id, stub] of payload.stubs) guids.set(id, this.#target(payload, stub)?.guid ?? doc.newGuid())
    const internal = ensureInternalPage(it)
    const source = { ...payload.message, pasteFileKey: library }
    pasteAssets(it.steps.write!, payload.painted, source, isKeyOfFile(doc.file, library), guids)
    const place = existingCopy?.rec.parentIndex ?? {
      guid: internal.guid,
      position: keysBetween(internal.nodes.at(-1)?.rec.parentIndex?.position ?? '', null, 1)[0]!,
    }
    const taken = createRecordImporter(doc, payload.message)
    const linked = createReferenceAdapter(doc, library, (id) => guids.has(id))
    const redirected = !!existingCopy && isRedirected(existingCopy)
    const records = payload.layers.map((layer) => {
      const rec = {
        ...replaceIds({ ...linked(taken(layer)), layerKey: layer.layerKey ?? layer.guid }, guids, renamed),
      }
      const kept = pairs.get(layer)
      if (kept) rec.layerKey = kept.rec.layerKey
      rec.publishID = redirected ? layerKeyOf(layer) : undefined
      if (layer === payload.root) {
        rec.parentIndex = place
        rec.sourceLibraryKey = library
        if (existingCopy?.rec.isSoftDeleted) rec.isSoftDeleted = true
      }
      return { rec, kept }
    })
    keepValuesOfRemovedBindings(it, old, records)
    const detached = records.flatMap(({ rec, kept }) => {
      const isDetached = kept?.type === 'INSTANCE' && rec.type !== 'INSTANCE'
      return isDetached ? [{ node: kept, tell: prepareOverrideTransfer(it, kept) }] : []
    })
    const written = new Set<DocNode>()
    doc.batch(() => {
      for (const { rec } of records) written.add(doc.putRecord(rec))
    })
    const root = doc.node(guids.get(guidKey(payload.root.guid!))!)!
    const lost = old.filter(({ type, parent }) => type === 'SYMBOL' && parent === existingCopy)
    const kept = new Set(
      lost.flatMap((variant) => (written.has(variant) ? [] : this.#deleteOrHideVariant(variant))),
    )
    for (const layer of old.reverse()) if (!written.has(layer) && !kept.has(layer)) doc.removeNode(layer)
    it.updateDerivedState()
    for (const [i, main] of mains.entries()) {
      const left = written.has(main) && componentDataOf(main, doc).layersByKey
      if (left) redirectOverridesIntoComponent(it, main, new Set(keys[i]!.filter((key) => !left.has(key))))
    }
    for (const { node, tell } of detached) tell(node)
    it.steps.write!.set(root, { version: payload.versionHash ?? contentHashOf(root) })
    return root
  }

  /**
   * Deletes a variant that the library no longer has. If instances still show it, it is hidden instead. Returns its
   * layers.
   */
  #deleteOrHideVariant(variant: DocNode): DocNode[] {
    const layers = listSubtreeNodes(variant)
    this.it.updateDerivedState()
    this.it.steps.write!.remove(variant)
    if (this.#doc.node(variant.guid)) this.it.steps.write!.set(variant, { key: undefined })
    return layers
  }

  /**
   * Maps the library's ids of layers and properties to the ids that they have in this document. Only contains entries
   * for copies that were switched from another library, as these keep their old ids.
   */
  #collectRenamedIds(): IdReplacements {
    if (this.#renamed) return this.#renamed
    this.#renamed = { keys: new Map(), parts: new Map() }
    for (const { key, libraryKey, layers } of this.payloads.values()) {
      const copy = this.fresh.has(key) ? null : this.findCopyOrOwnAsset(key, libraryKey)
      if (copy && isRedirected(copy)) collectIdReplacements(layers, pairLayers(layers, copy), this.#renamed)
    }
    return this.#renamed
  }

  /** Finds the document's copy of the asset or variant to which a placeholder refers. */
  #target(payload: ReceivedAsset, stub: NodeChange): DocNode | null {
    const parent = stub.parentIndex && payload.stubs.get(guidKey(stub.parentIndex.guid))
    if (!parent)
      return stub.key
        ? (this.getOrCreateCopy(stub.key, stub.sourceLibraryKey) ?? this.#variant(stub.key))
        : null
    const set = parent.key ? this.getOrCreateCopy(parent.key, parent.sourceLibraryKey) : null
    if (!set) return null
    const named = set.nodes.find(({ rec }) => rec.name === stub.name)
    const keyed = set.nodes.find((variant) => libraryKeyOf(variant, set) === layerKeyOf(stub))
    // if the set doesn't contain the variant, return the set itself: a reference to a set means the set's first variant
    return (isPairedByName(set) ? named : (keyed ?? named)) ?? set
  }

  /**
   * Finds a component that has become a variant. This is needed if the library turned the component into a component
   * set after publishing the asset that refers to it.
   */
  #variant(key: string): DocNode | null {
    const holds = ({ root, layers }: ReceivedAsset) =>
      layers.some((layer) => layer !== root && layer.key === key)
    const payload = [...this.payloads.values()].find(holds)
    const sets = payload ? [this.getOrCreateCopy(payload.key)] : [...assetRegistryOf(this.#doc).copies]
    for (const set of sets) {
      const variant = set?.nodes.find(({ rec, type }) => type === 'SYMBOL' && rec.key === key)
      if (variant) return variant
    }
    return null
  }
}

/**
 * Returns the layers that a component's new version no longer contains, with their property bindings. Only includes
 * properties that the component now passes on to a nested instance, as the layers may have moved into it.
 */
function listRemovedBoundLayers(
  oldLayers: readonly DocNode[],
  updatedLayers: readonly UpdatedLayer[],
): UpdatedLayer[] {
  const kept = new Set(updatedLayers.map((each) => each.kept))
  const handedOn = new Set(
    updatedLayers.flatMap(({ rec }) =>
      (rec.componentPropAssignments ?? []).map(({ varValue }) => boundPropertyId({ variableData: varValue })),
    ),
  )
  return oldLayers.flatMap((layer) => {
    const entries = layer.rec.parameterConsumptionMap?.entries
    if (!entries || kept.has(layer)) return []
    const left = entries.filter((each) => handedOn.has(boundPropertyId(each as never)))
    return [{ rec: { parameterConsumptionMap: { entries: left } }, kept: layer }]
  })
}

interface UpdatedLayer {
  rec: Readonly<NodeChange>
  /** The layer before the update. */
  kept: DocNode | undefined
}

/**
 * Keeps the values that instances have set for component properties, even if a property no longer controls the same
 * layer after an update: the values become overrides of that layer. `oldLayers` are the component's layers before the
 * update.
 */
export function keepValuesOfRemovedBindings(
  engine: EngineInstance,
  oldLayers: readonly DocNode[],
  updatedLayers: readonly UpdatedLayer[],
) {
  const left = new Map<string, BoundField[]>()
  const nested = new Map<string, DocNode[]>()
  for (const { rec, kept } of [...updatedLayers, ...listRemovedBoundLayers(oldLayers, updatedLayers)]) {
    for (const { defID, varValue } of (rec.type === 'INSTANCE' && kept?.rec.componentPropAssignments) || []) {
      const id = boundPropertyId({ variableData: varValue })
      const now = rec.componentPropAssignments?.find((each) => idText(each.defID) === idText(defID))
      if (id && boundPropertyId({ variableData: now?.varValue }) !== id)
        nested.set(id, [...(nested.get(id) ?? []), kept!])
    }
    for (const entry of kept?.rec.parameterConsumptionMap?.entries ?? []) {
      const [id, field] = [boundPropertyId(entry as never), entry.variableField!]
      const isSame = (each: typeof entry) =>
        each.variableField === field && boundPropertyId(each as never) === id
      if (id && !rec.parameterConsumptionMap?.entries?.some(isSame))
        left.set(id, [...(left.get(id) ?? []), [kept!, field]])
    }
  }
  for (const [id, bound] of left) keepValuesAsOverrides(engine, bound, id)
  for (const [id, instances] of nested) keepNestedPropertyValues(engine, instances, id)
}
