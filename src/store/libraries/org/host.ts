import type { FileMeta, FileSpace } from '../../../shared/store/index.ts'
import type { CloudClient } from '../../cloud/client.ts'
import type { Part } from '../../cloud/transfers/uploads.ts'
import type { Log } from '../../log.ts'
import type { LibraryCache } from './cache.ts'

/** What organisations' libraries need from the cloud service's client. */
export interface LibraryCloud {
  client: Pick<CloudClient, 'call' | 'bytes'>
  /** Id of the signed-in account. Null for guests, and if no user is signed in. */
  readonly userId: string | null
  /** Uploads data that belongs to a file on this device. The list of transfers shows the progress. */
  upload(fileKey: string, parts: readonly Part[], atOnce: number): Promise<void>
  /** Adds a published version to the history of the library's file. */
  addToHistory(key: string, version: number, description: string): Promise<unknown>
}

/** What organisations' libraries need from the store. */
export interface LibraryHost {
  getMeta(fileKey: string): FileMeta | null
  /**
   * Returns where a file is in its organisation, or null if it belongs to none. For a branch, returns where its main
   * file is, because a branch uses the libraries of its main file.
   */
  placeOf(fileKey: string): FileSpace | null
  /** Returns the local copy of a cloud file, or null. */
  localCopyOf(key: string): FileMeta | null
  patchFile(
    fileKey: string,
    patch: Partial<Pick<FileMeta, 'enabledLibraries' | 'library'>>,
  ): Promise<FileMeta>
  blobs: {
    has(ids: string[]): Promise<boolean[]>
    put(bytes: Uint8Array): Promise<{ sha1: string }>
    get(id: string): Promise<Uint8Array>
  }
  /** Called when an image was downloaded, so that open editors draw it. */
  onImageDownloaded(sha1: string): void
  /** Returns the cache of one account. Other accounts must not see its content. */
  cacheOf(uid: string): LibraryCache
  /** Converts the encoded content of an asset to the format in which it is uploaded. */
  compressAsset(message: Uint8Array): Uint8Array
  /** Reverses `compressAsset`. */
  decompressAsset(bytes: Uint8Array): Promise<Uint8Array>
  /** Returns a time in ms that never jumps, unlike the device's clock. */
  now(): number
  log: Log
}
