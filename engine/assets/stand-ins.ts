import { isCopyOfUnpublishedAsset as isStandInRecord } from '../../src/shared/document/asset-identity.ts'
import { isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { layerKeyOf } from '../components/main-components.ts'
import type { DocNode } from '../doc/node.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { contentHashOf } from './content-hash.ts'
import { legacyAssetKey } from './keys.ts'

/**
 * Whether a node is a stand-in: a hidden copy of another file's unpublished asset, which came with pasted layers. Its
 * `version` is the hash of the asset's content at the time of copying.
 */
export const isUnpublishedAssetCopy = ({ rec, parent }: DocNode): boolean => isStandInRecord(rec, parent?.rec)

/**
 * Whether a node is this file's own component that was deleted or cut but is kept, hidden, for its instances. If it was
 * pasted into another file, it may have changed there.
 */
export const isHiddenOwnComponent = (node: DocNode): boolean =>
  isInstantiable(node.rec) && !!node.rec.isSoftDeleted && !isUnpublishedAssetCopy(node)

/**
 * Returns the key that an asset has in the file it comes from. That is `componentKey` if this document has two versions
 * of the asset, as keys must be unique here.
 */
export const originalAssetKeyOf = ({
  componentKey,
  key,
  sourceLibraryKey,
}: Readonly<NodeChange>): string | undefined => (!sourceLibraryKey && componentKey) || key

/**
 * Returns the content hash that is stored with an asset when it is copied to another file. A stand-in keeps the hash
 * that its own file gave it.
 */
export function copiedVersionOf(asset: DocNode): string | undefined {
  if (asset.rec.sourceLibraryKey) return asset.rec.version
  return (
    (isInstantiable(asset.rec) && isUnpublishedAssetCopy(asset) && asset.rec.version) || contentHashOf(asset)
  )
}

/**
 * Whether a node is a stand-in for this asset of a library, created by this or an earlier version of the application.
 */
export function isUnpublishedCopyOfAsset(
  node: DocNode,
  libraryKey: string,
  { guid, key }: Readonly<NodeChange>,
): boolean {
  if (!isUnpublishedAssetCopy(node)) return false
  if (originalAssetKeyOf(node.rec) === key) return true
  const id = guidKey(guid!)
  return layerKeyOf(node.rec) === id && legacyAssetKey(libraryKey, id, node.rec.name) === node.rec.key
}

/**
 * Turns a stand-in into a regular copy of a library's asset, now that its file is published as that library. From then
 * on it receives updates.
 */
export function convertToLibraryCopy(write: Write, assetCopy: DocNode, libraryKey: string, assetKey: string) {
  write.set(assetCopy, {
    key: assetKey,
    componentKey: undefined,
    sourceLibraryKey: libraryKey,
    version: assetCopy.rec.version ?? contentHashOf(assetCopy),
  })
}
