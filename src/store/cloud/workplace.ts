import type { NodeTable } from '../../shared/document/index.ts'
import type { PreviewRecord } from '../../shared/preview/package.ts'
import type { Message } from '../../shared/schema/index.ts'
import type { Emitter } from '../../shared/store/emitter.ts'
import type { EditorType, FileMeta, FileSpace, ServiceEvent } from '../../shared/store/index.ts'
import type { AiReports } from '../ai/reports.ts'
import type { KeptRecord } from '../analytics/queue.ts'
import type { Journaled } from '../batches.ts'
import type { SessionBlock } from '../files/state.ts'
import type { PersonalHost } from '../hosts/personal.ts'
import type { LocalLibraries } from '../libraries/local.ts'
import type { LibraryCache } from '../libraries/org/cache.ts'
import type { Entry, Missed, ReadRoom } from '../live/merge.ts'
import type { Log } from '../log.ts'
import type { NewFiles } from '../operations.ts'
import type { OrgHost } from '../orgs/host.ts'
import type { PluginTexts } from '../plugins/organisation.ts'
import type { PreviewsHost } from '../previews/service.ts'
import type { ChangesAfter } from '../server.ts'
import type { Services } from '../services.ts'
import type { LateChange } from '../tree-keeper.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import type { Drawn } from './copies/drawn.ts'
import type { ImageStore } from './transfers/downloads.ts'
import type { Content } from './transfers/uploads.ts'

/** A document that came from a room. */
export interface Received {
  fileKey: string
  name: string
  editorType?: EditorType
  snapshot: Uint8Array
  message: Message
  space?: FileMeta['space']
  invitedTo?: FileMeta['invitedTo']
  branch?: FileMeta['branch']
}

/** Files' documents, as rooms need them. */
export interface Journals {
  readonly changes: Emitter<Journaled>
  /** Set by the cloud: up to which entry a shared file's room has everything, by what is on disk. */
  sentUpTo: (fileKey: string) => number | null
  /** Set by the cloud: whether a file's room certainly has no layers with the session numbers that come next. */
  isSessionCountCurrent: (fileKey: string) => boolean
  /** Set by the cloud: hears of a shared file whose journal ends before what its room has; only where there is a disk. */
  whenShort?: (fileKey: string, lastSeq: number) => void
  /**
   * Set by the cloud: what has to follow a shared file's change whose page hadn't seen the whole journal. `readMissed`
   * answers what others had put there by then.
   */
  late: (change: LateChange, readMissed: () => Promise<Missed[]>, readRoom: ReadRoom) => Promise<Entry[]>
  changesAfter(fileKey: string, after: number): Promise<ChangesAfter>
  hasOwnAfter(fileKey: string, after: number): Promise<boolean>
  /** Everything acknowledged is on disk. */
  flush(fileKey: string): Promise<void>
  /** Journals what `make` answers in one go; answers the last entry's number. */
  merge(fileKey: string, make: (readRoom: ReadRoom) => Promise<Entry[]>): Promise<number>
  /** Who drew in a file. */
  drawn(fileKey: string): Promise<Drawn>
  numbersOf(fileKey: string): Promise<{ left: number; used: number }>
  takeNumbers(fileKey: string, block: SessionBlock): Promise<void>
}

/** What the cloud's services need of the store that they run in. */
export interface Workplace {
  ws: WorkspaceModel
  log: Log
  serviceEvents: Emitter<ServiceEvent>
  /** Those of the store itself. */
  services: Services
  personal: PersonalHost
  fetch: typeof fetch
  /** Whether `fetch` sends bodies piece by piece. */
  streams: boolean
  journals: Journals
  blobs: Pick<ImageStore, 'has'> & {
    put(bytes: Uint8Array): Promise<{ sha1: string }>
    get(id: string): Promise<Uint8Array>
    /** Null for those that aren't here. */
    sizes(ids: string[]): Promise<(number | null)[]>
    whenMissing: ((id: string) => Promise<boolean>) | null
  }
  /** Who hears of new files. */
  newFiles(hear: NewFiles): void
  /** Names where the folder stands: see `placeOf`. */
  place?: string
  loadState(): Promise<unknown>
  saveState(state: object): Promise<void>
  /** Stores each file's link also next to its document. Only on disk, where a restored backup may have an older list of links. */
  fileLinks?: {
    /** Null when there is none. */
    read(fileKey: string): Promise<unknown>
    write(fileKey: string, link: object): Promise<void>
    remove(fileKey: string): Promise<void>
  }
  deviceOrdinal(): number
  setDeviceOrdinal(ordinal: number): Promise<void>
  /** The document as it is now, in the form in which rooms keep it. */
  content(fileKey: string): Promise<Content>
  /** The ids of the images that a file shows, and of some that it showed lately: known without reading it. */
  imagesOf(fileKey: string): Promise<string[]>
  headTable(fileKey: string): Promise<NodeTable>
  hasDocument(fileKey: string): Promise<boolean>
  thumbnail(fileKey: string): Promise<Uint8Array | null>
  create(file: Received): Promise<FileMeta>
  fill(fileKey: string, snapshot: Uint8Array, message: Message): Promise<void>
  /** A new file that the cloud hears of by itself: `cloud` says whose it is, and where it goes. */
  createDraft(input: { name: string; editorType?: EditorType; cloud: FileMeta['cloud'] }): Promise<FileMeta>
  importFig(bytes: Uint8Array, name: string, space: FileSpace): Promise<FileMeta>
  /** A service's own small record. */
  records(name: 'analytics' | 'library-usage'): KeptRecord
  /** What organisations hear of their people's use of AI; only where there is a disk. */
  aiReports?: AiReports
  /** What is kept of a person's organisations. */
  orgCaches: Pick<OrgHost, 'cachedOrgIds' | 'loadCache' | 'saveCache'>
  /** The libraries of this computer's own files. */
  localLibraries: LocalLibraries
  /** What one account read of its organisations' libraries. */
  libraryCache(uid: string): LibraryCache
  /** Private plugins of organisations. */
  pluginTexts: PluginTexts
  /** Published previews, and the road to HTML files; only where there is a disk. */
  previews?: Pick<PreviewsHost, 'load' | 'save' | 'html'> & {
    /** Pictures that they show stay, and a file's details count them. */
    keep(refs: () => Promise<string[]>, of: (fileKey: string) => Promise<PreviewRecord[]>): void
  }
  /** Between a message and the container that rooms keep it in. */
  pack(message: Uint8Array): Uint8Array
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  /** Only where several pages of a browser have a store over the same files. */
  sharing?: {
    /** The page that has a file open joins its room, no other. */
    isMine(fileKey: string): boolean
    /** This page sees to a file, as though somebody looked at it here, while no other page has it. Answers what ends that. */
    follow(fileKey: string): () => void
    /** Any page, this one too, has the file open: nobody may put another document in its place. */
    isTaken(fileKey: string): Promise<boolean>
    /** One kind of page follows the list of drafts; the others see to their own file. */
    followsDrafts: boolean
    /** Runs a task on a file while no other page runs one. */
    alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  }
}
