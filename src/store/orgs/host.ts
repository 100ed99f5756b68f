import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import type { EditorType, FileMeta, FileSpace } from '../../shared/store/index.ts'
import type { CloudClient } from '../cloud/client.ts'
import type { OrgDestination } from '../cloud/drafts/draft-state.ts'
import type { Log } from '../log.ts'
import type { OrgCache } from './cache.ts'

/** What the code for organisations needs from the connection to the cloud service. */
export interface OrgCloud {
  client: Pick<CloudClient, 'call' | 'ask' | 'bytes'>
  /** Id of the signed-in user. Null if there is none, and for guests, who belong to no organisation. */
  readonly userId: string | null
  /**
   * Returns the local copies of the signed-in user's shared files. Maps each file's key at the service to the key of
   * its local copy.
   */
  copies(): Promise<Map<string, string>>
  localCopyOf(key: string): string | null
  /**
   * Returns a local copy's name if it was renamed on this device and the service doesn't have the name yet. Otherwise
   * null.
   */
  unsentName(fileKey: string): string | null
  /** Called with each list of files from the service, because files may have been renamed. */
  updateFileNames(files: readonly OrgFile[]): Promise<void>
  /**
   * Waits until a running upload of a local file has ended. Returns the file's key at the service, or null if it isn't
   * shared.
   */
  keyAfterUpload(fileKey: string): Promise<string | null>
  newRoomKey(base: string): string
  /**
   * Moves a file that `createOrgFile` has created to its folder in the organisation. Throws if the service refuses the
   * move. If the service can't be reached, the move is tried again in the background.
   */
  placeNewFile(fileKey: string): Promise<void>
  /** Uploads a local file. `register` first creates the file at the service. */
  uploadFile<T>(
    fileKey: string,
    key: string,
    register: (key: string, name: string) => Promise<T>,
    content?: { snapshot: Uint8Array; headSeq: number },
  ): Promise<T>
}

/** What the code for organisations needs from the store. */
export interface OrgHost {
  /** Returns the ids of the organisations for which a user has cached data. */
  cachedOrgIds(uid: string): Promise<string[]>
  loadCache(uid: string, orgId: string): Promise<unknown>
  /** Saves an organisation's cached data. Null deletes it. */
  saveCache(uid: string, orgId: string, cache: OrgCache | null): Promise<void>
  now(): number
  /**
   * Resolves after the longest time that users should wait for the service when outdated data could be shown instead.
   */
  afterMaxWait(): Promise<null>
  log: Log
  getMeta(fileKey: string): FileMeta | null
  setFileSpace(fileKey: string, space: FileSpace): Promise<void>
  /** Creates a file for an organisation. Until the service has it, it is a draft of the signed-in user. */
  createOrgFile(input: { name: string; into: OrgDestination; editorType?: EditorType }): Promise<FileMeta>
  /** Returns the signed-in user's new files for this folder that aren't in the service's lists yet. */
  newFilesFor(place: Pick<FileSpace, 'orgId' | 'projectId'>): FileMeta[]
  /**
   * Deletes a local file that was just created. If the user has already opened or changed it, it stays as an ordinary
   * local file.
   */
  deleteUnlessUsed(fileKey: string): Promise<void>
}
