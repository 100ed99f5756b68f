import {
  type GUID,
  guidKey,
  keysBetween,
  type Message,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { createReferenceAdapter } from '../calls/pasted-links.ts'
import { createRecordImporter } from '../doc/message.ts'
import { replaceIds } from '../doc/record-values.ts'
import type { Write } from '../steps/write.ts'
import { internalPageOf } from '../variables/asset-lists.ts'
import { type PastedAsset, PastedAssets } from './arriving-assets.ts'
import { computeAssetKey, deriveLibraryLayerId } from './keys.ts'
import { pairedIds } from './layer-pairs.ts'
import { convertToLibraryCopy, isUnpublishedAssetCopy } from './stand-ins.ts'

/**
 * Makes sure that the document contains the assets that pasted layers need. Reuses assets that exist already, and adds
 * the others as hidden copies. `newIds` maps the original ids of pasted layers to their ids in this document. The ids
 * of the assets' layers are added to it.
 */
export function pasteAssets(
  write: Write,
  assets: readonly NodeChange[],
  message: Message,
  isSameFile: boolean,
  newIds: Map<string, GUID>,
): void {
  const { doc } = write
  const arrivals = new PastedAssets(doc, assets, message, isSameFile)
  const fresh: PastedAsset[] = []
  const newId = ({ root }: PastedAsset) => guidKey(newIds.get(guidKey(root.guid!))!)
  for (const asset of arrivals.all) {
    const known = arrivals.findExisting(asset)
    if (!known) {
      const { root, key, library } = asset
      for (const { guid } of asset.layers) {
        const id = guidKey(guid!)
        const isOfLibrary = library && root.version
        newIds.set(
          id,
          isOfLibrary ? deriveLibraryLayerId(doc, `${key} ${root.version}`, library, id) : doc.newGuid(),
        )
      }
      fresh.push(asset)
    } else if (known.pairs) for (const [id, guid] of pairedIds(known.pairs)) newIds.set(id, guid)
  }
  const marks = new Map(
    fresh.map((asset) => [
      asset,
      pastedAssetFields(asset, isSameFile, arrivals.findAssetsWithSameKey(asset).length > 0 && newId(asset)),
    ]),
  )
  for (const asset of arrivals.all)
    if (asset.library)
      for (const node of arrivals.findAssetsWithSameKey(asset))
        if (isUnpublishedAssetCopy(node)) convertToLibraryCopy(write, node, asset.library, asset.key)
  const internal = internalPageOf(doc)
  if (!fresh.length || !internal) return
  const positions = keysBetween(internal.nodes.at(-1)?.rec.parentIndex?.position ?? '', null, fresh.length)
  const taken = createRecordImporter(doc, message)
  const linked = createReferenceAdapter(doc, message.pasteFileKey, (id) => newIds.has(id))
  doc.batch(() => {
    for (const [i, asset] of fresh.entries())
      for (const layer of asset.layers) {
        // keep the layer's original key, so that instances' overrides still apply to it
        const rec = replaceIds(linked(taken(layer)), newIds, { own: true })
        rec.layerKey = layer.layerKey ?? layer.guid
        const mark = marks.get(asset)!
        if (layer === asset.root)
          Object.assign(rec, mark, { parentIndex: { guid: internal.guid, position: positions[i]! } })
        // if the document has another version of this component set, the new variants need their own keys
        else if (mark.componentKey) rec.key = undefined
        doc.putRecord(rec)
      }
  })
}

/**
 * Returns the fields that identify a pasted asset and its library. An asset that another file has published becomes a
 * copy of that library's asset, and so receives updates. `duplicateId` is the asset's new id if the document already
 * has another asset with the same key. The new asset then gets a different key.
 */
function pastedAssetFields(
  { root, key, library }: PastedAsset,
  isSameFile: boolean,
  duplicateId: string | false,
): Partial<NodeChange> {
  const { sourceLibraryKey, publishedVersion, layerKey } = root
  if (library && sourceLibraryKey) return { layerKey }
  if (library)
    return { key, sourceLibraryKey: library, version: publishedVersion, publishedVersion: undefined }
  const own = { sourceLibraryKey: undefined, publishedVersion: undefined }
  if (duplicateId) return { ...own, key: computeAssetKey(key, duplicateId), componentKey: key }
  return { ...own, key, ...(isSameFile && { publishedVersion }) }
}
