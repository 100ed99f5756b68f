import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import type { EditorType, FileMeta, FileSpace } from '../../shared/store/index.ts'
import type { CloudClient } from '../cloud/client.ts'
import type { OrgDestination } from '../cloud/drafts/place.ts'
import type { Log } from '../log.ts'
import type { OrgCache } from './cache.ts'

/** What organisations need of the cloud service. */
export interface OrgCloud {
  client: Pick<CloudClient, 'call' | 'ask' | 'bytes'>
  /** Null while nobody is signed in, and for guests, who belong to no organisation. */
  readonly userId: string | null
  /** The signed-in person's copies on this computer, by the files' keys in the cloud. */
  copies(): Promise<Map<string, string>>
  copyOf(key: string): string | null
  /** The name that a copy got here, while the service doesn't have it. */
  unsentName(fileKey: string): string | null
  /** A list says what files are called by now. */
  listed(files: readonly OrgFile[]): Promise<void>
  /** The key in the cloud of a file of this computer, once nothing brings it there any more; null if it isn't shared. */
  settledRoomKey(fileKey: string): Promise<string | null>
  newRoomKey(base: string): string
  /** Brings a file that `createOrgFile` made to its place. Throws what the service says; out of reach, it goes on by itself. */
  createdInto(fileKey: string): Promise<void>
  /** Registers a file of this computer by what `register` tells the service, and sends its content. */
  share<T>(
    fileKey: string,
    key: string,
    register: (key: string, name: string) => Promise<T>,
    content?: { snapshot: Uint8Array; headSeq: number },
  ): Promise<T>
}

/** What they need of the store. */
export interface OrgHost {
  /** The organisations that there is a record of for a person. */
  cachedOrgIds(uid: string): Promise<string[]>
  loadCache(uid: string, orgId: string): Promise<unknown>
  /** Null forgets the record. */
  saveCache(uid: string, orgId: string, cache: OrgCache | null): Promise<void>
  now(): number
  /** Resolves when people would wait no longer for the service where there is an older answer. */
  patience(): Promise<null>
  log: Log
  getMeta(fileKey: string): FileMeta | null
  setFileSpace(fileKey: string, space: FileSpace): Promise<void>
  /** A draft of whoever is signed in, until it is in its place. */
  createOrgFile(input: { name: string; into: OrgDestination; editorType?: EditorType }): Promise<FileMeta>
  /** Those of whoever is signed in that no list of the service has yet. */
  waitingFor(place: Pick<FileSpace, 'orgId' | 'projectId'>): FileMeta[]
  /** Deletes a file of this computer, unless somebody opened or changed it. */
  deleteUntouched(fileKey: string): Promise<void>
}
