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
 * Whether a node is a stand-in: a hidden copy of another file's unpublished asset, added when layers from that file
 * were pasted. Its `version` is the hash of the asset's content at that time.
 */
export const isUnpublishedAssetCopy = ({ rec, parent }: DocNode): boolean => isStandInRecord(rec, parent?.rec)

/**
 * Whether a node is one of this file's own components that was deleted or cut, but is kept, hidden, because instances
 * still use it. If it was pasted into another file, the component there may be newer.
 */
export const isHiddenOwnComponent = (node: DocNode): boolean =>
  isInstantiable(node.rec) && !!node.rec.isSoftDeleted && !isUnpublishedAssetCopy(node)

/**
 * Returns the key that an asset has in its original file. If this document contains two versions of the asset, one of
 * them has a different `key` here, as keys must be unique, and keeps the original one in `componentKey`.
 */
export const originalAssetKeyOf = ({
  componentKey,
  key,
  sourceLibraryKey,
}: Readonly<NodeChange>): string | undefined => (!sourceLibraryKey && componentKey) || key

/**
 * Returns the content hash to store with an asset when it is copied to another file. For a stand-in, that is the hash
 * from the asset's original file.
 */
export function copiedVersionOf(asset: DocNode): string | undefined {
  if (asset.rec.sourceLibraryKey) return asset.rec.version
  return (
    (isInstantiable(asset.rec) && isUnpublishedAssetCopy(asset) && asset.rec.version) || contentHashOf(asset)
  )
}

/**
 * Whether a node is a stand-in for this library asset. Also recognises stand-ins created by earlier versions of the
 * application, which used different keys.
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
 * Turns a stand-in into a regular copy of a library asset, after the asset's file was published as a library. The copy
 * then receives updates.
 */
export function convertToLibraryCopy(write: Write, assetCopy: DocNode, libraryKey: string, assetKey: string) {
  write.set(assetCopy, {
    key: assetKey,
    componentKey: undefined,
    sourceLibraryKey: libraryKey,
    version: assetCopy.rec.version ?? contentHashOf(assetCopy),
  })
}
