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
  /** The asset's key in its own file. */
  key: string
  /** The key of the library that the asset belongs to, if it is published. */
  library: string | undefined
}

/** The document's own copy of an asset that comes with pasted layers. */
interface ExistingAsset {
  node: DocNode
  /** Pairs of arriving layers and the corresponding layers here. Null if the ids are the same in both. */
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
      // a file has no library copies of its own assets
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

  /** Finds this file's own asset if it is pasted back into the file. */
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
   * Finds this file's own asset if the layers come from a duplicate of the file, or from the file that this one was
   * duplicated from. The asset must be unchanged in both.
   */
  #findUnchangedOwnAsset(asset: PastedAsset): ExistingAsset | null {
    const { root, layers, library } = asset
    const pairs = library ? null : this.#pairEqualLayers(asset)
    if (!pairs) return null
    const id = guidKey(root.guid!)
    // a collection only counts as unchanged together with its variables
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
   * Pairs an arriving asset with the own one that has the same ids, if they are equal. A duplicated file keeps the ids
   * of its original. Unrelated files can share ids too, but no complete asset.
   */
  #pairEqualLayers({ root, layers }: PastedAsset): LayerPairs | null {
    const { doc, message } = this
    const own = doc.node(root.guid)
    if (!own || own.rec.name !== root.name || own.rec.sourceLibraryKey || isUnpublishedAssetCopy(own))
      return null
    const ownLayers = listSubtreeNodes(own)
    if (ownLayers.length !== layers.length) return null
    // encode our layers as well: numbers lose some precision on the way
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
    // a copy that was switched to another library has the keys of neither file
    const pairs = (isRedirected(node) ? pairLayersByName : pairLayersByKey)(layers, node)
    // a variant that was deleted from its set may still be shown by instances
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
   * Whether a hidden copy has the same content as the arriving asset. An unpublished asset can change in its own file
   * between two copies, so an older copy may look different.
   */
  #hasSameContent(node: DocNode, asset: PastedAsset): boolean {
    const { root, layers } = asset
    // never add a second copy of a collection: modes chosen for the first would have no effect on it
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

/** Finds a brush that the document already has. The brushes that ship with the application are in many files. */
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
