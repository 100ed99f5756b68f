import { isComponentSet, isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import { groupBy } from '../../src/shared/group-by.ts'
import { guidKey, RESERVED_SESSION_LIMIT } from '../../src/shared/schema/index.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { toCollectionRecord } from '../../src/shared/variables/records.ts'
import { assetKeyOf, computeAssetKey } from '../assets/keys.ts'
import { pairLayersByKey } from '../assets/layer-pairs.ts'
import { listLocalAssets } from '../assets/own-assets.ts'
import { originalAssetKeyOf } from '../assets/stand-ins.ts'
import type { Doc } from '../doc/doc.ts'
import { isKeyOfFile, type PasteOrigin } from '../doc/file-keys.ts'
import type { DocNode } from '../doc/node.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { internalPageOf } from '../variables/asset-lists.ts'
import { assetReferencesOf, layerKeyReference } from '../variables/asset-references.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { closestComponent, componentSetOf, layerKeyOf, propertyOwnerOf } from './main-components.ts'
import { detachFromSet, updateVariantMembershipOfCopy } from './variant-membership.ts'

/** Clears the fields that identify a published asset, because a copy is a new asset. */
const CLEARED_ASSET_FIELDS: Partial<NodeChange> = {
  key: undefined,
  publishedVersion: undefined,
  publishID: undefined,
  sharedSymbolVersion: undefined,
  libraryMoveInfo: undefined,
}

/**
 * Gives copied layers their asset keys and layer keys. `sourceFile` describes the file from which they were pasted, if
 * it isn't this one.
 */
export function assignKeysToCopies(
  write: Write,
  copies: ReadonlyMap<DocNode, NodeChange>,
  sourceFile?: PasteOrigin,
) {
  const here = !sourceFile
  const keys = new UsedAssetKeys(write.doc)
  for (const [copy, rec] of copies) {
    const source = here ? write.doc.node(rec.guid!) : null
    // a component that was cut from this file and pasted back is still the same asset, unless another one has its key
    // now
    const isSame = () => source === copy || (here && !source && !keys.isTaken(copy, rec.key))
    if (sourceFile && isInstantiable(rec)) {
      write.set(copy, { ...CLEARED_ASSET_FIELDS, ...originFieldsForPaste(sourceFile, copy, rec, keys) })
      keys.add(copy)
    } else if ((rec.key || rec.publishedVersion) && !isSame()) write.set(copy, CLEARED_ASSET_FIELDS)
    const withSet = isComponentSet(copy.parent) && copies.has(copy.parent!)
    if (copy.type === 'SYMBOL' && !withSet)
      updateVariantMembershipOfCopy(write, copy, here ? write.doc.node(rec.parentIndex?.guid) : null)
    const main = closestComponent(copy.parent)
    const keeps = main
      ? copies.has(main) || (here && canKeepLayerKey(source, main, layerKeyOf(rec)))
      : // a cut variant keeps its key, so that it is recognised after it was pasted together with its set
        withSet && sourceFile?.isCut
    if (keeps || copy.rec.layerKey)
      write.set(copy, { layerKey: keeps ? (rec.layerKey ?? rec.guid) : undefined })
  }
}

/** Keeps track of the asset keys that are already used in a document, while copied components receive their keys. */
class UsedAssetKeys {
  #holders: Map<string | undefined, DocNode[]> | null = null

  constructor(private readonly doc: Doc) {}

  isTaken(asset: DocNode, key: string | undefined): boolean {
    this.#holders ??= groupBy(listLocalAssets(this.doc), assetKeyOf)
    return !!this.#holders.get(key)?.some((other) => other !== asset && assetKeyOf(other) === key)
  }

  /** Registers the new key of an asset. */
  add(asset: DocNode) {
    const key = this.#holders && assetKeyOf(asset)
    if (key) this.#holders!.set(key, [...(this.#holders!.get(key) ?? []), asset])
  }
}

/**
 * Returns the original asset key of a component that was pasted from another file. If the component was first moved
 * there from this file, this is its former key here.
 */
function originalAssetKey(doc: Doc, rec: NodeChange, { file }: PasteOrigin): string | undefined {
  const { oldKey, pasteFileKey } = rec.libraryMoveInfo ?? {}
  return isKeyOfFile(doc.file, pasteFileKey)
    ? oldKey
    : originalAssetKeyOf(rec) || (file && computeAssetKey(file, guidKey(rec.guid!)))
}

/**
 * Returns the fields that link a component pasted from another file to its original. A published component is marked as
 * moved, which takes effect when this file is published. An unpublished one keeps its original key if it was cut.
 */
function originFieldsForPaste(
  pasteOrigin: PasteOrigin,
  copy: DocNode,
  rec: NodeChange,
  keys: UsedAssetKeys,
): Partial<NodeChange> {
  const { key, publishedVersion, libraryMoveInfo } = rec
  const { file, isCut } = pasteOrigin
  if (file && key && publishedVersion) return { libraryMoveInfo: { oldKey: key, pasteFileKey: file } }
  const isBack = isKeyOfFile(copy.doc.file, libraryMoveInfo?.pasteFileKey)
  const first = file && (isCut || isBack) ? originalAssetKey(copy.doc, rec, pasteOrigin) : undefined
  return {
    ...(!isBack && { libraryMoveInfo }),
    // a component that gets its original key back also keeps its published version
    ...(first && !keys.isTaken(copy, first) && { key: first, publishedVersion: copy.rec.publishedVersion }),
  }
}

/**
 * Finds components that were cut from this file while instances used them, pasted into another file, and are now pasted
 * back. Returns a map from the ids of the pasted layers to the hidden layers that were kept here for the instances.
 */
export function findSoftDeletedOriginals(
  doc: Doc,
  layers: readonly NodeChange[],
  sourceFile: PasteOrigin,
): Map<string, DocNode> {
  const found = new Map<string, DocNode>()
  const hidden =
    (sourceFile.isCut &&
      internalPageOf(doc)?.nodes.filter(({ rec }) => isInstantiable(rec) && rec.isSoftDeleted)) ||
    []
  if (!hidden.length) return found
  const childrenOf = groupBy(layers, ({ parentIndex }) => (parentIndex ? guidKey(parentIndex.guid) : ''))
  const below = (rec: NodeChange): NodeChange[] => [
    rec,
    ...(childrenOf.get(guidKey(rec.guid!)) ?? []).flatMap(below),
  ]
  const named = groupBy(hidden, assetKeyOf)
  for (const rec of layers) {
    const key = isInstantiable(rec) && originalAssetKey(doc, rec, sourceFile)
    const first = key && named.get(key)?.find(({ type }) => type === rec.type)
    if (first)
      for (const [layer, node] of pairLayersByKey(below(rec), first)) found.set(guidKey(layer.guid!), node)
  }
  return found
}

/**
 * Whether a copied layer can keep its layer key, which overrides use to find the layer. This is possible in two cases:
 * - the layer is copied to another variant of the same component set, so overrides still apply when an instance
 *   switches variants
 * - the layer was cut and returns to its component
 */
function canKeepLayerKey(source: DocNode | null, main: DocNode, key: string): boolean {
  const from = source && closestComponent(source.parent)
  if (source && (!from || propertyOwnerOf(from) !== propertyOwnerOf(main))) return false
  return ![...descendantsOf(main)].some(({ rec }) => layerKeyOf(rec) === key)
}

/**
 * Hides deleted components that instances still show, instead of deleting them. Returns the outermost of these
 * components. Everything else in `deletedLayers` can be deleted.
 */
export function softDeleteUsedComponents(
  write: Write,
  deletedLayers: readonly DocNode[],
): ReadonlySet<DocNode> {
  const internal = internalPageOf(write.doc)
  if (!internal) return NONE
  const { saved, going } = separateUsedComponents(write.doc, deletedLayers)
  for (const main of saved) {
    write.move(main, internal, Number.POSITIVE_INFINITY, { keepLocal: true })
    write.set(main, { isSoftDeleted: true })
  }
  const sets = [...going].filter(isComponentSet)
  // if a component set is deleted, its variants that were deleted earlier but are still shown need their own copy of
  // its properties
  for (const main of sets.length ? internal.nodes : [])
    if (main.rec.isSoftDeleted && main.type === 'SYMBOL' && sets.includes(componentSetOf(main)))
      detachFromSet(write, main, null, componentSetOf(main).rec.name)
  return saved
}

const NONE: ReadonlySet<DocNode> = new Set()

/**
 * Separates the deleted layers: `saved` contains the outermost components and component sets that remaining layers
 * still show, and `going` contains all layers that can be deleted.
 */
function separateUsedComponents(
  doc: Doc,
  deletedLayers: readonly DocNode[],
): { saved: Set<DocNode>; going: Set<DocNode> } {
  const going = new Set(deletedLayers.flatMap((top) => [top, ...descendantsOf(top)]))
  const mains = [...going].filter(isInstantiable)
  removeUsedFrom(doc, going, mains)
  const saved = new Set(
    mains.filter((main) => !going.has(main) && (deletedLayers.includes(main) || going.has(main.parent!))),
  )
  return { saved, going }
}

/**
 * Removes from `toDelete` the components, variables and styles that remaining layers use, because another user may be
 * working with them.
 */
export function excludeUsedAssets(doc: Doc, toDelete: Set<DocNode>) {
  const assets = [...toDelete].filter(
    (node) => isInstantiable(node) || isVariable(node) || isStyleNode(node.rec),
  )
  // never delete local copies of library assets: they have the same id for all users, so another user may have added
  // this one at the same time
  for (const asset of assets)
    if (asset.rec.sourceLibraryKey && asset.guid.sessionID < RESERVED_SESSION_LIMIT)
      for (const node of [asset, ...descendantsOf(asset)]) toDelete.delete(node)
  removeUsedFrom(doc, toDelete, assets)
}

const isVariable = ({ type }: DocNode) => type === 'VARIABLE' || type === 'VARIABLE_SET'

/** Removes from `toDelete` each asset that remaining layers use, together with all layers inside it. */
function removeUsedFrom(doc: Doc, toDelete: Set<DocNode>, assets: readonly DocNode[]) {
  const registry = assetRegistryOf(doc)
  const known = new Set(assets)
  // skip nested components that aren't deleted, as instances of them don't use this asset
  const isApart = (node: DocNode) => isInstantiable(node) && !known.has(node)
  // instances of other variants can have overrides that refer to a layer of this variant by its key; outside component
  // sets this isn't checked, because an equal key can belong to a layer of another file
  const isUsed = (asset: DocNode) => {
    const family = componentSetOf(asset)
    const isVariant = family !== asset && !toDelete.has(family)
    // selecting a mode doesn't count as using the collection, except for an extended collection, which can have
    // different values for the mode
    const byMode = asset.type !== 'VARIABLE_SET' || !!toCollectionRecord(asset.rec).parent
    return [asset, ...descendantsOf(asset, isComponentSet(asset) ? undefined : isApart)]
      .flatMap(({ key, rec }) => (rec.layerKey || !isVariant ? [key] : [key, layerKeyReference(key)]))
      .some((ref) =>
        registry
          .nodesUsing(ref)
          .some((user) => !toDelete.has(user) && user.page && refersTo(user, ref, byMode)),
      )
  }
  // repeat, because an asset that is kept may use others that were already checked
  for (let count = 0; count !== toDelete.size; ) {
    count = toDelete.size
    for (const asset of assets)
      if (toDelete.has(asset) && isUsed(asset))
        for (const node of [asset, ...descendantsOf(asset)]) toDelete.delete(node)
  }
}

/**
 * Whether a layer refers to an asset. This reads the record, because the registry's list of users isn't updated until
 * an undo has ended.
 */
const refersTo = ({ rec }: DocNode, ref: string, byMode: boolean) =>
  assetReferencesOf(byMode ? rec : withoutVariableModes(rec)).includes(ref)

/** Returns a record without the variable modes that were selected for the layer, or for layers inside the instance. */
function withoutVariableModes(rec: Readonly<NodeChange>): Readonly<NodeChange> {
  const own = { ...rec, variableModeBySetMap: undefined }
  const { symbolData } = rec
  if (!symbolData?.symbolOverrides) return own
  const symbolOverrides = symbolData.symbolOverrides.map((each) => ({
    ...each,
    variableModeBySetMap: undefined,
  }))
  return { ...own, symbolData: { ...symbolData, symbolOverrides } }
}

function* descendantsOf(node: DocNode, isApart?: (node: DocNode) => boolean): Generator<DocNode> {
  for (const child of node.nodes) {
    if (isApart?.(child)) continue
    yield child
    yield* descendantsOf(child, isApart)
  }
}
