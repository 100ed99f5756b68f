import { VUZIR_FILE_KEY_PREFIX } from '../../src/shared/clipboard/vuzir-paste.ts'
import { type GUID, RESERVED_SESSION_LIMIT } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { FileKeys } from '../doc/file-keys.ts'
import type { DocNode } from '../doc/node.ts'
import { assetKindOf } from './kinds.ts'
import { sha1Hex } from './sha1.ts'

/**
 * Returns the creation time for a new asset. Different files can give assets the same id; in a file and its duplicate,
 * the equal creation time then shows that it is the same asset.
 */
export const newAssetTime = () => ({ createdAt: Math.floor(Date.now() / 1000) })

/**
 * Returns the key for an asset that has none. It is the same whether the asset's own file computes it, or a file into
 * which the asset was copied before.
 */
export const computeAssetKey = (fileKey: string, id: string): string => sha1Hex(`${fileKey}|${id}`)

/** Returns the key of an asset of this file, including the one that it will get. */
export const assetKeyOf = (node: DocNode): string | undefined =>
  node.rec.key ||
  (node.doc.file.key && assetKindOf(node) ? computeAssetKey(node.doc.file.key, node.key) : undefined)

/** Whether this is the key of a file of this application, and not of layers from another clipboard format. */
export const isOwnFileKey = (fileKey: string | undefined): fileKey is string =>
  !!fileKey && !fileKey.startsWith(VUZIR_FILE_KEY_PREFIX)

/** Returns the key that earlier versions gave to an asset that was copied before it had one. */
export const legacyAssetKey = (fileKey: string | undefined, id: string, name: string | undefined): string =>
  sha1Hex(`${fileKey}|${id}|${name}`)

/**
 * Whether another file may know this file's asset with that id under this key. Checks all keys that the file has or
 * had.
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
 * Returns a new id for a layer with the id `sourceId` in a library. All devices compute the same one. Otherwise an
 * asset would be added twice if two users insert or update it at the same time. `copyOrVersion` is the existing copy,
 * or the asset with its version, so that two versions never mix. The ids are in sessions reserved for library copies,
 * where they can't collide with users' own layers.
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
    // the id may be taken by a deleted variant that instances still show
    if (!doc.node(guid)) return guid
  }
}
