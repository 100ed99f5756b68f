import { VUZIR_FILE_KEY_PREFIX } from '../../src/shared/clipboard/vuzir-paste.ts'
import { type GUID, RESERVED_SESSION_LIMIT } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { FileKeys } from '../doc/file-keys.ts'
import type { DocNode } from '../doc/node.ts'
import { assetKindOf } from './kinds.ts'
import { sha1Hex } from './sha1.ts'

/**
 * Returns the creation time to store in a new asset. Unrelated files can contain different assets with the same id. A
 * file and its duplicate contain the same asset if the creation times are equal, too.
 */
export const newAssetTime = () => ({ createdAt: Math.floor(Date.now() / 1000) })

/**
 * Computes the key of an asset that has none yet. Depends only on the asset's original file and id, so that every file
 * that contains a copy of the asset computes the same key.
 */
export const computeAssetKey = (fileKey: string, id: string): string => sha1Hex(`${fileKey}|${id}`)

/** Returns the key of an asset in this file. If the asset has no key yet, returns the key that it will get. */
export const assetKeyOf = (node: DocNode): string | undefined =>
  node.rec.key ||
  (node.doc.file.key && assetKindOf(node) ? computeAssetKey(node.doc.file.key, node.key) : undefined)

/**
 * Whether a key belongs to one of this application's files. Layers pasted from another application have file keys with
 * a special prefix.
 */
export const isOwnFileKey = (fileKey: string | undefined): fileKey is string =>
  !!fileKey && !fileKey.startsWith(VUZIR_FILE_KEY_PREFIX)

/** Computes the key that earlier versions of the application gave to a copied asset if the original had no key yet. */
export const legacyAssetKey = (fileKey: string | undefined, id: string, name: string | undefined): string =>
  sha1Hex(`${fileKey}|${id}|${name}`)

/**
 * Whether `key` may be another file's key for the asset with the id `nodeId` in this file. Checks all keys that this
 * file has or had, as asset keys are computed from them.
 */
export const isPossibleAssetKey = (
  file: FileKeys,
  nodeId: string,
  key: string,
  possibleNames: readonly (string | undefined)[],
) =>
  [file.key, file.address, ...file.others].some(
    (fileKey) =>
      fileKey &&
      (computeAssetKey(fileKey, nodeId) === key ||
        possibleNames.some((name) => legacyAssetKey(fileKey, nodeId, name) === key)),
  )

/**
 * Returns the id for this document's copy of a library layer that has the id `sourceId` in the library. Every device
 * computes the same id, so an asset isn't added twice if two users insert or update it at the same time.
 * `copyOrVersion` is the id of the existing copy, or else the asset's key and version, so that layers of two versions
 * never get the same id. The ids belong to sessions that are reserved for library copies, so they can't collide with
 * the ids of users' own layers.
 */
export function deriveLibraryLayerId(
  doc: Doc,
  copyOrVersion: string,
  libraryKey: string,
  sourceId: string,
): GUID {
  for (let n = 0; ; n++) {
    const digest = sha1Hex(`${copyOrVersion} ${libraryKey} ${sourceId} ${n}`)
    const guid = {
      sessionID: 1 + (Number.parseInt(digest.slice(0, 8), 16) % (RESERVED_SESSION_LIMIT - 1)),
      localID: Number.parseInt(digest.slice(8, 15), 16),
    }
    // skip ids that exist already, for example in a deleted variant that instances still show
    if (!doc.node(guid)) return guid
  }
}
