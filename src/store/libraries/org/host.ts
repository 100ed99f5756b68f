import type { FileMeta, FileSpace } from '../../../shared/store/index.ts'
import type { CloudClient } from '../../cloud/client.ts'
import type { Part } from '../../cloud/transfers/uploads.ts'
import type { Log } from '../../log.ts'
import type { LibraryCache } from './cache.ts'

/** What an organisation's libraries need of the cloud service. */
export interface LibraryCloud {
  client: Pick<CloudClient, 'call' | 'bytes'>
  /** Null while nobody is signed in, and for guests. */
  readonly userId: string | null
  /** Sends bytes that belong to a file of this computer; the list of transfers shows them. */
  upload(fileKey: string, parts: readonly Part[], atOnce: number): Promise<void>
  /** The file's history tells of the publish. */
  noteVersion(key: string, version: number, description: string): Promise<unknown>
}

/** What they need of the store. */
export interface LibraryHost {
  getMeta(fileKey: string): FileMeta | null
  /** The organisation's place whose libraries a file uses: a branch has those of its main file. */
  placeOf(fileKey: string): FileSpace | null
  /** This computer's copy of a file in the cloud. */
  copyOf(key: string): FileMeta | null
  patchFile(
    fileKey: string,
    patch: Partial<Pick<FileMeta, 'enabledLibraries' | 'library'>>,
  ): Promise<FileMeta>
  blobs: {
    has(ids: string[]): Promise<boolean[]>
    put(bytes: Uint8Array): Promise<{ sha1: string }>
    get(id: string): Promise<Uint8Array>
  }
  /** A picture is here: open editors draw it. */
  arrived(sha1: string): void
  /** What one account read is never shown to another. */
  cacheOf(uid: string): LibraryCache
  /** Between a message and the container that travels. */
  pack(message: Uint8Array): Uint8Array
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  /** ms by a clock that nobody sets. */
  now(): number
  log: Log
}
