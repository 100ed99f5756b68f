import { isComponentSet } from '../../src/shared/document/kinds.ts'
import { valuesEqual } from '../../src/shared/document/values.ts'
import {
  decodeMessage,
  encodeMessage,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { encodeNodes } from '../doc/message.ts'
import { isCalled } from '../doc/names.ts'
import type { DocNode } from '../doc/node.ts'
import { internalCanvas } from '../variables/lists.ts'
import { assetRefs } from '../variables/refs.ts'
import { shelfOf } from '../variables/shelf.ts'
import { assetFor } from './closure.ts'
import { LEFT_OUT, layersOf } from './content.ts'
import { assetKey, formerKey, isKnownAs, isOurFile } from './keys.ts'
import { ownAssets } from './list.ts'
import { isRedirected, type Pairs, pairedByKey, pairedByName } from './pairs.ts'
import { isCutAway, isStandIn, originKey } from './stand-ins.ts'

/** An asset that comes with pasted layers. */
export interface Arriving {
  root: NodeChange
  /** Itself and all in it. */
  layers: NodeChange[]
  /** What it is called in its own file. */
  key: string
  /** Whose it is, where that is published. */
  library: string | undefined
}

/** What the document has for an asset that arrives, and which of its layers are which. */
interface Known {
  node: DocNode
  /** Null where they have the same ids. */
  pairs: Pairs | null
}

const PLACE: ReadonlySet<string> = new Set(['parentIndex', 'transform'])

const contentOf = (layer: NodeChange = {}, isRoot: boolean): NodeChange =>
  Object.fromEntries(
    Object.entries(layer).filter(([field]) => !LEFT_OUT.has(field) && !(isRoot && PLACE.has(field))),
  )

const setOf = ({ variableSetID }: NodeChange) => variableSetID?.guid && guidKey(variableSetID.guid)

/** The assets that come with pasted layers, and which of them are here already. */
export class Arrivals {
  readonly all: readonly Arriving[]
  readonly #treeOf = new Map<string, Arriving>()
  readonly #known = new Map<Arriving, Known | null>()
  #held: Map<string, DocNode[]> | null = null
  #asked: Set<string> | null = null

  constructor(
    private readonly doc: Doc,
    assets: readonly NodeChange[],
    private readonly message: Message,
    /** They have their ids from this very file, or from a branch of it. */
    private readonly same: boolean,
  ) {
    for (const layer of assets) {
      const around = layer.parentIndex && this.#treeOf.get(guidKey(layer.parentIndex.guid))
      around?.layers.push(layer)
      this.#treeOf.set(guidKey(layer.guid!), around ?? this.#arriving(layer))
    }
    this.all = [...new Set(this.#treeOf.values())]
  }

  #arriving(root: NodeChange): Arriving {
    const { pasteFileKey } = this.message
    const { guid, name, sourceLibraryKey, publishedVersion } = root
    const id = guidKey(guid!)
    const published = sourceLibraryKey ?? (publishedVersion && !this.same ? pasteFileKey : undefined)
    return {
      root,
      layers: [root],
      key:
        originKey(root) ||
        (isOurFile(pasteFileKey) ? assetKey(pasteFileKey, id) : formerKey(pasteFileKey, id, name)),
      // a file has no copies of its own assets
      library: isCalled(this.doc.file, published) ? undefined : published,
    }
  }

  find(asset: Arriving): Known | null {
    let known = this.#known.get(asset)
    if (known === undefined) {
      // components may hold each other
      this.#known.set(asset, null)
      known = this.#find(asset)
      this.#known.set(asset, known)
    }
    return known
  }

  #find(asset: Arriving): Known | null {
    const own = this.#own(asset) ?? this.#unchanged(asset)
    if (own && !this.#lacks(own, asset)) return own
    for (const node of this.named(asset)) {
      if (isCutAway(node) && !asset.root.layerKey) continue
      const known = node !== own?.node && this.#paired(node, asset)
      if (known && !this.#lacks(known, asset) && this.#isLike(node, asset)) return known
    }
    const brush = likeBrush(this.doc, asset.root)
    return brush && this.#paired(brush, asset)
  }

  /** This file's own asset, which comes back. */
  #own({ root, key }: Arriving): Known | null {
    const { doc, message, same } = this
    const { guid, layerKey, type, name } = root
    const node = doc.node(guid)
    const isHere = same || (!message.pasteFileKey && node?.rec.name === name && node?.rec.key === root.key)
    if (node?.type === type && isHere) return { node: node!, pairs: null }
    const first = doc.node(layerKey)
    const isFirst = first?.type === type && isKnownAs(doc.file, first!.key, key, [name, first!.rec.name])
    return isFirst ? this.#paired(first!, this.#treeOf.get(guidKey(guid!))!) : null
  }

  /** This file's own asset where it comes from a duplicate of the file, or from its original, and is the same in both. */
  #unchanged(asset: Arriving): Known | null {
    const { root, layers, library } = asset
    const pairs = library ? null : this.#sameLayers(asset)
    if (!pairs) return null
    const id = guidKey(root.guid!)
    // a collection is the same with all variables that come
    const inside = root.type === 'VARIABLE_SET' ? this.all.filter(({ root: each }) => setOf(each) === id) : []
    if (!inside.every((variable) => this.#sameLayers(variable))) return null
    const needed = layers.flatMap((layer) => assetRefs(layer).flatMap((ref) => this.#treeOf.get(ref) ?? []))
    const isSame = (other: Arriving) =>
      other === asset || this.find(other)?.node === this.doc.node(other.root.guid)
    return needed.every(isSame) ? { node: pairs.get(root)!, pairs } : null
  }

  /** Duplicates go on with the ids of their original. Files that have nothing in common share some, but no whole asset. */
  #sameLayers({ root, layers }: Arriving): Pairs | null {
    const { doc, message } = this
    const own = doc.node(root.guid)
    if (!own || own.rec.name !== root.name || own.rec.sourceLibraryKey || isStandIn(own)) return null
    const ownLayers = layersOf(own)
    if (ownLayers.length !== layers.length) return null
    // as a copy has them: numbers lose some of their places on the way
    const ours = decodeMessage(encodeMessage(encodeNodes(doc, ownLayers)))
    const byId = new Map(ours.nodeChanges!.map((layer) => [guidKey(layer.guid!), layer]))
    const blobsOf =
      ({ blobs }: Message) =>
      (index: number) =>
        blobs?.[index]?.bytes
    const [ourBlob, theirBlob] = [blobsOf(ours), blobsOf(message)]
    const isSame = (layer: NodeChange) => {
      const own = byId.get(guidKey(layer.guid!))
      if (own?.editInfo?.createdAt !== layer.editInfo?.createdAt) return false
      const [mine, theirs] = [own, layer].map((each) => contentOf(each, layer === root))
      return valuesEqual(MODEL, 'NodeChange', false, mine, theirs, ourBlob, theirBlob)
    }
    return layers.every(isSame) ? new Map(layers.map((layer) => [layer, doc.node(layer.guid)!])) : null
  }

  #paired(node: DocNode, { layers }: Arriving): Known {
    // a redirected copy's keys are those of neither file
    const pairs = (isRedirected(node) ? pairedByName : pairedByKey)(layers, node)
    // a variant that was deleted in its set may still show
    if (!node.rec.sourceLibraryKey)
      for (const layer of layers) {
        const left = layer.type === 'SYMBOL' && !pairs.has(layer) && this.doc.node(layer.layerKey)
        if (left && left.rec.isSoftDeleted && left.type === 'SYMBOL') pairs.set(layer, left)
      }
    return { node, pairs }
  }

  /** What the document has under its key: a library's newest copy first. */
  named({ root, key }: Arriving): readonly DocNode[] {
    if (!this.#held) {
      this.#held = new Map()
      // brushes and the layers of patterns are no assets, but come once too
      const all = [...(internalCanvas(this.doc)?.nodes ?? []), ...ownAssets(this.doc)]
      for (const node of new Set(all.reverse())) {
        const name = originKey(node.rec)
        if (name) this.#held.set(name, [...(this.#held.get(name) ?? []), node])
      }
    }
    const { pasteFileKey } = this.message
    const former = pasteFileKey && formerKey(pasteFileKey, guidKey(root.guid!), root.name)
    const found = [...(this.#held.get(key) ?? []), ...((former && this.#held.get(former)) || [])]
    return found.sort((a, b) => Number(!a.rec.sourceLibraryKey) - Number(!b.rec.sourceLibraryKey))
  }

  /** Whether it has no variant for one that something shows. */
  #lacks({ pairs }: Known, { root, layers }: Arriving): boolean {
    if (!isComponentSet(root)) return false
    const missing = layers.filter(
      (layer) => layer.type === 'SYMBOL' && !(pairs ? pairs.has(layer) : this.doc.node(layer.guid)),
    )
    if (!missing.length) return false
    this.#asked ??= new Set((this.message.nodeChanges ?? []).flatMap((change) => assetRefs(change)))
    return missing.some(({ guid }) => this.#asked!.has(guidKey(guid!)))
  }

  /** Unpublished assets go on changing in their own file: an earlier state of one shows something else. */
  #isLike(node: DocNode, asset: Arriving): boolean {
    const { root, layers } = asset
    // modes are chosen for a collection: a second one would never hear
    if (!isStandIn(node) || root.type?.startsWith('VARIABLE')) return true
    const { version } = node.rec
    if (!version || !root.version) return !asset.library
    if (version !== root.version) return false
    const uses = new Set(
      layersOf(node).flatMap((layer) =>
        shelfOf(this.doc)
          .refs(layer)
          .map((ref) => assetFor(this.doc, ref)),
      ),
    )
    return layers.every((layer) =>
      assetRefs(layer).every((ref) => {
        const needed = this.#treeOf.get(ref)
        if (!needed || needed === asset || needed.root.type?.startsWith('VARIABLE')) return true
        return uses.has(this.find(needed)?.node ?? null)
      }),
    )
  }
}

/** The brush that this document has already: those that ship with the program are in many files. */
function likeBrush(doc: Doc, { type, name, brushType, size }: NodeChange): DocNode | null {
  if (type !== 'BRUSH' || !size) return null
  const found = internalCanvas(doc)?.nodes.find(
    ({ rec }) =>
      rec.type === type &&
      rec.name === name &&
      rec.brushType === brushType &&
      Math.hypot(rec.size!.x - size.x, rec.size!.y - size.y) < 0.01,
  )
  return found ?? null
}
