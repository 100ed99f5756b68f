import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { valuesEqual } from '../../src/shared/document/schema-values.ts'
import {
  decodeMessage,
  encodeMessage,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { isKeyOfFile } from '../doc/file-keys.ts'
import { createMessageFromNodes } from '../doc/message.ts'
import type { DocNode } from '../doc/node.ts'
import { internalPageOf } from '../variables/asset-lists.ts'
import { assetReferencesOf } from '../variables/asset-references.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { listSubtreeNodes, NON_CONTENT_FIELDS } from './content-hash.ts'
import { findReferencedAsset } from './dependencies.ts'
import { computeAssetKey, isOwnFileKey, isPossibleAssetKey, legacyAssetKey } from './keys.ts'
import { isRedirected, type LayerPairs, pairLayersByKey, pairLayersByName } from './layer-pairs.ts'
import { listLocalAssets } from './own-assets.ts'
import { isHiddenOwnComponent, isUnpublishedAssetCopy, originalAssetKeyOf } from './stand-ins.ts'

/** An asset (component, style or variable) that comes with pasted layers. */
export interface PastedAsset {
  root: NodeChange
  /** The records of the asset and of everything in it. */
  layers: NodeChange[]
  /**
   * The asset's key in its original file. If the asset was copied from one file to another before, this isn't the file
   * that the pasted layers come from.
   */
  key: string
  /** The key of the library that the asset belongs to, if it is published. */
  library: string | undefined
}

/** The copy of a pasted asset that the document already has. */
interface ExistingAsset {
  node: DocNode
  /** Maps the pasted asset's layers to the corresponding layers of the document. Null if both have the same ids. */
  pairs: LayerPairs | null
}

const POSITION_FIELDS: ReadonlySet<string> = new Set(['parentIndex', 'transform'])

const contentFieldsOf = (layer: NodeChange = {}, isRoot: boolean): NodeChange =>
  Object.fromEntries(
    Object.entries(layer).filter(
      ([field]) => !NON_CONTENT_FIELDS.has(field) && !(isRoot && POSITION_FIELDS.has(field)),
    ),
  )

const collectionIdOf = ({ variableSetID }: NodeChange) => variableSetID?.guid && guidKey(variableSetID.guid)

/** The assets that come with pasted layers. Finds out which of them the document already has. */
export class PastedAssets {
  readonly all: readonly PastedAsset[]
  readonly #assetByLayer = new Map<string, PastedAsset>()
  readonly #known = new Map<PastedAsset, ExistingAsset | null>()
  #nodesByKey: Map<string, DocNode[]> | null = null
  #referencedIds: Set<string> | null = null

  constructor(
    private readonly doc: Doc,
    assets: readonly NodeChange[],
    private readonly message: Message,
    /** Whether the pasted layers come from this file or a branch of it, so that their ids are valid here. */
    private readonly same: boolean,
  ) {
    for (const layer of assets) {
      const around = layer.parentIndex && this.#assetByLayer.get(guidKey(layer.parentIndex.guid))
      around?.layers.push(layer)
      this.#assetByLayer.set(guidKey(layer.guid!), around ?? this.#createArrivingAsset(layer))
    }
    this.all = [...new Set(this.#assetByLayer.values())]
  }

  #createArrivingAsset(root: NodeChange): PastedAsset {
    const { pasteFileKey } = this.message
    const { guid, name, sourceLibraryKey, publishedVersion } = root
    const id = guidKey(guid!)
    const published = sourceLibraryKey ?? (publishedVersion && !this.same ? pasteFileKey : undefined)
    return {
      root,
      layers: [root],
      key:
        originalAssetKeyOf(root) ||
        (isOwnFileKey(pasteFileKey)
          ? computeAssetKey(pasteFileKey, id)
          : legacyAssetKey(pasteFileKey, id, name)),
      // if the asset comes from this file's own library, it isn't a library copy here
      library: isKeyOfFile(this.doc.file, published) ? undefined : published,
    }
  }

  findExisting(asset: PastedAsset): ExistingAsset | null {
    let known = this.#known.get(asset)
    if (known === undefined) {
      // prevents endless recursion, as components may contain each other
      this.#known.set(asset, null)
      known = this.#searchExisting(asset)
      this.#known.set(asset, known)
    }
    return known
  }

  #searchExisting(asset: PastedAsset): ExistingAsset | null {
    const own = this.#findOwnAsset(asset) ?? this.#findUnchangedOwnAsset(asset)
    if (own && !this.#lacksNeededVariant(own, asset)) return own
    for (const node of this.findAssetsWithSameKey(asset)) {
      if (isHiddenOwnComponent(node) && !asset.root.layerKey) continue
      const known = node !== own?.node && this.#pairWith(node, asset)
      if (known && !this.#lacksNeededVariant(known, asset) && this.#hasSameContent(node, asset)) return known
    }
    const brush = findEqualBrush(this.doc, asset.root)
    return brush && this.#pairWith(brush, asset)
  }

  /** Finds the original of an asset that was copied from this file and is now pasted back into it. */
  #findOwnAsset({ root, key }: PastedAsset): ExistingAsset | null {
    const { doc, message, same } = this
    const { guid, layerKey, type, name } = root
    const node = doc.node(guid)
    const isHere = same || (!message.pasteFileKey && node?.rec.name === name && node?.rec.key === root.key)
    if (node?.type === type && isHere) return { node: node!, pairs: null }
    const first = doc.node(layerKey)
    const isFirst =
      first?.type === type && isPossibleAssetKey(doc.file, first!.key, key, [name, first!.rec.name])
    return isFirst ? this.#pairWith(first!, this.#assetByLayer.get(guidKey(guid!))!) : null
  }

  /**
   * Finds the document's version of a pasted asset if one of the two files was duplicated from the other. The asset
   * must be unchanged in both.
   */
  #findUnchangedOwnAsset(asset: PastedAsset): ExistingAsset | null {
    const { root, layers, library } = asset
    const pairs = library ? null : this.#pairEqualLayers(asset)
    if (!pairs) return null
    const id = guidKey(root.guid!)
    // a variable collection is only unchanged if all its variables are
    const inside =
      root.type === 'VARIABLE_SET' ? this.all.filter(({ root: each }) => collectionIdOf(each) === id) : []
    if (!inside.every((variable) => this.#pairEqualLayers(variable))) return null
    const needed = layers.flatMap((layer) =>
      assetReferencesOf(layer).flatMap((ref) => this.#assetByLayer.get(ref) ?? []),
    )
    const isSame = (other: PastedAsset) =>
      other === asset || this.findExisting(other)?.node === this.doc.node(other.root.guid)
    return needed.every(isSame) ? { node: pairs.get(root)!, pairs } : null
  }

  /**
   * Pairs the layers of a pasted asset with those of the document's asset that has the same ids. Returns null if the
   * two assets aren't equal. A duplicated file keeps the ids of its original. Unrelated files can have some ids in
   * common, but never a whole equal asset.
   */
  #pairEqualLayers({ root, layers }: PastedAsset): LayerPairs | null {
    const { doc, message } = this
    const own = doc.node(root.guid)
    if (!own || own.rec.name !== root.name || own.rec.sourceLibraryKey || isUnpublishedAssetCopy(own))
      return null
    const ownLayers = listSubtreeNodes(own)
    if (ownLayers.length !== layers.length) return null
    // encode and decode our layers too, because the pasted numbers have lost precision in the same way
    const ours = decodeMessage(encodeMessage(createMessageFromNodes(doc, ownLayers)))
    const byId = new Map(ours.nodeChanges!.map((layer) => [guidKey(layer.guid!), layer]))
    const blobsOf =
      ({ blobs }: Message) =>
      (index: number) =>
        blobs?.[index]?.bytes
    const [ourBlob, theirBlob] = [blobsOf(ours), blobsOf(message)]
    const isSame = (layer: NodeChange) => {
      const own = byId.get(guidKey(layer.guid!))
      if (own?.editInfo?.createdAt !== layer.editInfo?.createdAt) return false
      const [mine, theirs] = [own, layer].map((each) => contentFieldsOf(each, layer === root))
      return valuesEqual(MODEL, 'NodeChange', false, mine, theirs, ourBlob, theirBlob)
    }
    return layers.every(isSame) ? new Map(layers.map((layer) => [layer, doc.node(layer.guid)!])) : null
  }

  #pairWith(node: DocNode, { layers }: PastedAsset): ExistingAsset {
    // a copy that was switched to another library has layer keys from neither file, so pair its layers by name
    const pairs = (isRedirected(node) ? pairLayersByName : pairLayersByKey)(layers, node)
    // also pair variants that were deleted from this set but are kept, hidden, because instances still show them
    if (!node.rec.sourceLibraryKey)
      for (const layer of layers) {
        const left = layer.type === 'SYMBOL' && !pairs.has(layer) && this.doc.node(layer.layerKey)
        if (left && left.rec.isSoftDeleted && left.type === 'SYMBOL') pairs.set(layer, left)
      }
    return { node, pairs }
  }

  /** Finds the document's assets with the same key, the latest library copies first. */
  findAssetsWithSameKey({ root, key }: PastedAsset): readonly DocNode[] {
    if (!this.#nodesByKey) {
      this.#nodesByKey = new Map()
      // brushes and source layers of patterns aren't assets, but must exist only once too
      const all = [...(internalPageOf(this.doc)?.nodes ?? []), ...listLocalAssets(this.doc)]
      for (const node of new Set(all.reverse())) {
        const name = originalAssetKeyOf(node.rec)
        if (name) this.#nodesByKey.set(name, [...(this.#nodesByKey.get(name) ?? []), node])
      }
    }
    const { pasteFileKey } = this.message
    const former = pasteFileKey && legacyAssetKey(pasteFileKey, guidKey(root.guid!), root.name)
    const found = [...(this.#nodesByKey.get(key) ?? []), ...((former && this.#nodesByKey.get(former)) || [])]
    return found.sort((a, b) => Number(!a.rec.sourceLibraryKey) - Number(!b.rec.sourceLibraryKey))
  }

  /** Whether a component set lacks a variant that a pasted layer shows. */
  #lacksNeededVariant({ pairs }: ExistingAsset, { root, layers }: PastedAsset): boolean {
    if (!isComponentSet(root)) return false
    const missing = layers.filter(
      (layer) => layer.type === 'SYMBOL' && !(pairs ? pairs.has(layer) : this.doc.node(layer.guid)),
    )
    if (!missing.length) return false
    this.#referencedIds ??= new Set(
      (this.message.nodeChanges ?? []).flatMap((change) => assetReferencesOf(change)),
    )
    return missing.some(({ guid }) => this.#referencedIds!.has(guidKey(guid!)))
  }

  /**
   * Whether a hidden copy from an earlier paste has the same content as the newly pasted asset. The original may have
   * changed in the source file between the two pastes.
   */
  #hasSameContent(node: DocNode, asset: PastedAsset): boolean {
    const { root, layers } = asset
    // always reuse an existing variable or collection: modes that were chosen for it would have no effect on a second
    // copy
    if (!isUnpublishedAssetCopy(node) || root.type?.startsWith('VARIABLE')) return true
    const { version } = node.rec
    if (!version || !root.version) return !asset.library
    if (version !== root.version) return false
    const uses = new Set(
      listSubtreeNodes(node).flatMap((layer) =>
        assetRegistryOf(this.doc)
          .refs(layer)
          .map((ref) => findReferencedAsset(this.doc, ref)),
      ),
    )
    return layers.every((layer) =>
      assetReferencesOf(layer).every((ref) => {
        const needed = this.#assetByLayer.get(ref)
        if (!needed || needed === asset || needed.root.type?.startsWith('VARIABLE')) return true
        return uses.has(this.findExisting(needed)?.node ?? null)
      }),
    )
  }
}

/**
 * Finds the document's equivalent of a pasted brush. Many files contain the brushes that ship with the application, so
 * a pasted one must not be added again.
 */
function findEqualBrush(doc: Doc, { type, name, brushType, size }: NodeChange): DocNode | null {
  if (type !== 'BRUSH' || !size) return null
  const found = internalPageOf(doc)?.nodes.find(
    ({ rec }) =>
      rec.type === type &&
      rec.name === name &&
      rec.brushType === brushType &&
      Math.hypot(rec.size!.x - size.x, rec.size!.y - size.y) < 0.01,
  )
  return found ?? null
}
