import { VUZIR_FILE_KEY_PREFIX } from '../../src/shared/clipboard/vuzir-paste.ts'
import { type GUID, RESERVED_SESSION_LIMIT } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { FileNames } from '../doc/names.ts'
import type { DocNode } from '../doc/node.ts'
import { kindOfAsset } from './kinds.ts'
import { sha1 } from './sha1.ts'

/**
 * For an asset that is made here. All files count their ids alike, so that equal assets of two may have the same: they are
 * one asset, in a file and its duplicate, where they were made at the same time.
 */
export const madeNow = () => ({ createdAt: Math.floor(Date.now() / 1000) })

/** The key of an asset that has none yet: the same whoever gives it, its own file or one that it was copied to before. */
export const assetKey = (fileKey: string, id: string): string => sha1(`${fileKey}|${id}`)

/** What an asset of this file is called, also before it has its key. */
export const keyHere = (node: DocNode): string | undefined =>
  node.rec.key || (node.doc.file.key && kindOfAsset(node) ? assetKey(node.doc.file.key, node.key) : undefined)

/** Whether a file can have been copied from in this program. */
export const isOurFile = (fileKey: string | undefined): fileKey is string =>
  !!fileKey && !fileKey.startsWith(VUZIR_FILE_KEY_PREFIX)

/** What earlier builds called an asset that was copied before it had a key. */
export const formerKey = (fileKey: string | undefined, id: string, name: string | undefined): string =>
  sha1(`${fileKey}|${id}|${name}`)

/** Whether other files can know an asset of this file, which has that id here, by that key. */
export const isKnownAs = (file: FileNames, id: string, key: string, names: readonly (string | undefined)[]) =>
  [file.key, file.address, ...file.others].some(
    (fileKey) =>
      fileKey &&
      (assetKey(fileKey, id) === key || names.some((name) => formerKey(fileKey, id, name) === key)),
  )

/**
 * The id of a layer that comes from a library, where it is `id`: the same on every computer, or people who place or paste an
 * asset or take an update at the same moment would get it twice. `home` is the copy, or the asset and its version: nobody's
 * copy may become a mixture. No one's own layers are in the reserved sessions.
 */
export function idFromLibrary(doc: Doc, home: string, library: string, id: string): GUID {
  for (let n = 0; ; n++) {
    const digest = sha1(`${home} ${library} ${id} ${n}`)
    const guid = {
      sessionID: 1 + (Number.parseInt(digest.slice(0, 8), 16) % (RESERVED_SESSION_LIMIT - 1)),
      localID: Number.parseInt(digest.slice(8, 15), 16),
    }
    // a variant that the library once removed may still be there for its instances
    if (!doc.node(guid)) return guid
  }
}
