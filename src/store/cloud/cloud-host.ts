import type { NodeTable } from '../../shared/document/index.ts'
import type { PreviewRecord } from '../../shared/preview/preview-package.ts'
import type { Message } from '../../shared/schema/index.ts'
import type { Emitter } from '../../shared/store/emitter.ts'
import type { EditorType, FileMeta, FileSpace, ServiceEvent } from '../../shared/store/index.ts'
import type { AiReports } from '../ai/reports.ts'
import type { SharedRecord } from '../analytics/queue.ts'
import type { JournaledChange } from '../batches.ts'
import type { DraftRegistration } from '../file-operations.ts'
import type { SessionBlock } from '../files/file-state.ts'
import type { DraftsHost } from '../hosts/drafts-host.ts'
import type { LocalLibraries } from '../libraries/local-libraries.ts'
import type { LibraryCache } from '../libraries/org/cache.ts'
import type { MergeEntry, MissedEntry, ReadDocumentWithout } from '../live/merge.ts'
import type { Log } from '../log.ts'
import type { OrgHost } from '../orgs/host.ts'
import type { PluginTexts } from '../plugins/organisation.ts'
import type { PreviewsHost } from '../previews/service.ts'
import type { ChangesAfter } from '../server.ts'
import type { Services } from '../services.ts'
import type { LateChange } from '../tree-keeper.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import type { EditSessions } from './copies/edit-sessions.ts'
import type { ImageStore } from './transfers/downloads.ts'
import type { Content } from './transfers/uploads.ts'

/** A shared file as it was downloaded from the service, to be stored on this device. */
export interface DownloadedFile {
  fileKey: string
  name: string
  editorType?: EditorType
  snapshot: Uint8Array
  message: Message
  space?: FileMeta['space']
  invitedTo?: FileMeta['invitedTo']
  branch?: FileMeta['branch']
}

/** Access to the journals, in which the store keeps all changes to files. */
export interface Journals {
  /** Emits each change that was added to a journal. */
  readonly changes: Emitter<JournaledChange>
  /**
   * Returns the number of the last journal entry that the service has received for a shared file, or null for other
   * files. Later entries must stay in the journal. Set by `createCloud`.
   */
  sentUpTo: (fileKey: string) => number | null
  /**
   * Whether new layers of a file may use the next free ids on this device. After each start of the program, this is
   * false for an existing file until the file was synchronised: if a backup was restored, the service may already have
   * layers with these ids. Set by `createCloud`.
   */
  isSessionCountCurrent: (fileKey: string) => boolean
  /**
   * Called when a shared file's journal has lost entries that the service already has. Only stores on disk call this.
   * Set by `createCloud`.
   */
  whenShort?: (fileKey: string, lastSeq: number) => void
  /**
   * Called when a page has changed a file before it received the latest journal entries. Returns changes that correct
   * the result. `readMissed` reads the entries that the page had missed. Set by `createCloud`.
   */
  correctionsForLateChange: (
    change: LateChange,
    readMissed: () => Promise<MissedEntry[]>,
    readDocumentWithout: ReadDocumentWithout,
  ) => Promise<MergeEntry[]>
  changesAfter(fileKey: string, after: number): Promise<ChangesAfter>
  hasOwnChangesAfter(fileKey: string, after: number): Promise<boolean>
  /** Resolves when all changes that were acknowledged to pages are on disk. */
  flush(fileKey: string): Promise<void>
  /**
   * Adds the entries that `make` returns to the journal, with no other change in between. Returns the number of the
   * journal's last entry.
   */
  merge(
    fileKey: string,
    make: (readDocumentWithout: ReadDocumentWithout) => Promise<MergeEntry[]>,
  ): Promise<number>
  /** Returns the last change of each edit session that a file's document contains. */
  editSessionsOf(fileKey: string): Promise<EditSessions>
  /**
   * Returns how many session numbers are reserved for this device, and the highest number that it has used so far. The
   * ids of new layers contain a session number.
   */
  sessionNumbersOf(fileKey: string): Promise<{ left: number; used: number }>
  /** Stores a range of session numbers that the service has reserved for this device. */
  saveSessionNumbers(fileKey: string, block: SessionBlock): Promise<void>
}

/**
 * Everything that the cloud features need from the store. There is one implementation for stores on disk and one for
 * stores in a browser.
 */
export interface CloudHost {
  ws: WorkspaceModel
  log: Log
  serviceEvents: Emitter<ServiceEvent>
  /** The store's own services, such as comments and Dev Mode. */
  services: Services
  personal: DraftsHost
  fetch: typeof fetch
  /** Whether `fetch` can send a body as a stream, which is needed to report progress. */
  streams: boolean
  journals: Journals
  blobs: Pick<ImageStore, 'has'> & {
    put(bytes: Uint8Array): Promise<{ sha1: string }>
    get(id: string): Promise<Uint8Array>
    /** Returns the sizes of images in bytes, or null for each image that isn't on this device. */
    sizes(ids: string[]): Promise<(number | null)[]>
    /** Downloads an image that isn't on this device, and returns whether that succeeded. Set by `createCloud`. */
    whenMissing: ((id: string) => Promise<boolean>) | null
  }
  /** Sets the object that registers new files as drafts of the signed-in account. */
  newFiles(hear: DraftRegistration): void
  /** Identifies where the workspace's folder is, so that a copied folder is recognised. */
  place?: string
  loadState(): Promise<unknown>
  saveState(state: object): Promise<void>
  /**
   * Stores each file's link to the service a second time, next to the file's document. Only set for stores on disk,
   * where a restored backup may contain an outdated list of links.
   */
  fileLinks?: {
    /** Returns null if the file has no stored link. */
    read(fileKey: string): Promise<unknown>
    write(fileKey: string, link: object): Promise<void>
    remove(fileKey: string): Promise<void>
  }
  deviceOrdinal(): number
  setDeviceOrdinal(ordinal: number): Promise<void>
  /** Returns the current document in the format in which the service stores it. */
  content(fileKey: string): Promise<Content>
  /**
   * Returns the ids of the images that a file uses, without reading the document. May include some that it used
   * recently.
   */
  imagesOf(fileKey: string): Promise<string[]>
  headTable(fileKey: string): Promise<NodeTable>
  hasDocument(fileKey: string): Promise<boolean>
  thumbnail(fileKey: string): Promise<Uint8Array | null>
  createSharedFile(file: DownloadedFile): Promise<FileMeta>
  fill(fileKey: string, snapshot: Uint8Array, message: Message): Promise<void>
  /**
   * Creates an empty file, which is then registered at the service. `cloud` contains the account and, for a file of an
   * organisation, the folder.
   */
  createDraft(input: { name: string; editorType?: EditorType; cloud: FileMeta['cloud'] }): Promise<FileMeta>
  importFig(bytes: Uint8Array, name: string, space: FileSpace): Promise<FileMeta>
  /** Returns the storage for a small record of the service `name`. */
  recordStorage(name: 'analytics' | 'library-usage'): SharedRecord
  /** Reports the used AI credits to the users' organisations. Only for stores on disk. */
  aiReports?: AiReports
  /** Stores cached data of organisations, so that they can be shown offline. */
  orgCaches: Pick<OrgHost, 'cachedOrgIds' | 'loadCache' | 'saveCache'>
  /** The libraries that were published from files on this device. */
  localLibraries: LocalLibraries
  /** Returns an account's cache for the libraries of its organisations. */
  libraryCache(uid: string): LibraryCache
  /** Stores the private plugins of organisations. */
  pluginTexts: PluginTexts
  /** Stores published previews and exports files as web pages. Only for stores on disk. */
  previews?: Pick<PreviewsHost, 'load' | 'save' | 'html'> & {
    /**
     * Registers two functions:
     * - `refs` returns the images that previews use, so that they aren't deleted as unused.
     * - `of` returns the previews of one file, for the file's details.
     */
    keep(refs: () => Promise<string[]>, of: (fileKey: string) => Promise<PreviewRecord[]>): void
  }
  /** Converts a message into the format in which the service stores documents. */
  pack(message: Uint8Array): Uint8Array
  /** Returns the message from a document in the service's format. */
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  /**
   * Coordinates the pages of a browser. Each page has a separate store, and all of these stores use the same files. Not
   * set for a store on disk.
   */
  sharing?: {
    /** Whether this page has the file open. Only the page with the open file connects it with the service. */
    isMine(fileKey: string): boolean
    /**
     * Lets this page connect a file as if the user had opened it here, unless another page has it open. Returns a
     * function that ends this.
     */
    follow(fileKey: string): () => void
    /** Whether any page has the file open, including this one. Its document must not be replaced then. */
    isTaken(fileKey: string): Promise<boolean>
    /**
     * Whether this page synchronises the list of drafts. Only the home page does. An editor's page only synchronises
     * the file that it shows.
     */
    followsDrafts: boolean
    /** Runs a task on a file while no other page runs one. */
    alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  }
}
