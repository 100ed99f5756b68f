import type { CodeConnectMapping, NewMapping } from '../dev/connect/mapping.ts'
import type { DevResourceRecord } from '../dev/resource.ts'
import type { DevStatusReport } from '../dev/review/mark.ts'
import type {
  Acknowledgement,
  ChangeBatch,
  FileChange,
  FileDetails,
  FileUi,
  OpenedFile,
  OpenOptions,
  SnapshotAnswer,
  SnapshotSave,
  VersionInput,
  VersionRecord,
} from './files.ts'
import type {
  AssetVersion,
  LibraryDiff,
  LibraryRecord,
  LibraryVersion,
  PublishAsset,
  PublishedVersion,
  PublishPreview,
  PublishRequest,
} from './libraries.ts'
import type { ConversionCounts, PlainDocument } from './plain-documents.ts'
import type {
  BrowsePrefs,
  EditorType,
  FileMeta,
  FileQuery,
  FolderContents,
  FolderRecord,
  ListedFile,
  WorkspacePrefs,
  WorkspaceRecord,
} from './records.ts'

export interface OrgFolderLocation {
  orgId: string
  projectId: string | null
}

export interface FilesRepository {
  open(fileKey: string, options?: OpenOptions): Promise<OpenedFile>
  subscribe(fileKey: string, fromSeq: number): Promise<FileChange[]>
  unsubscribe(fileKey: string): Promise<void>
  close(fileKey: string, sessionID: number): Promise<void>
  reattach(fileKey: string, sessionID: number, lastAcked: number): Promise<{ headSeq: number }>
  append(fileKey: string, batch: ChangeBatch): Promise<Acknowledgement>
  /**
   * Replaces the stored document with the snapshot that the editor's engine has written, unless changes would be lost.
   */
  saveSnapshot(fileKey: string, save: SnapshotSave): Promise<SnapshotAnswer>
  /** Resolves when all acknowledged changes are on disk. */
  flush(fileKey: string): Promise<void>
  /**
   * Changes the stored state of the file's interface. Only the fields in `patch` are replaced, and pages that it
   * doesn't contain keep their state.
   */
  setUiState(fileKey: string, patch: Partial<FileUi>): Promise<void>
  /**
   * Stores the undo history until the file is opened for editing again. If the file has changed by then, the history is
   * discarded. `bytes: null` deletes it.
   */
  setUndoHistory(fileKey: string, history: { headSeq: number; bytes: Uint8Array | null }): Promise<void>
  /** Saves a PNG of at most 800 × 600 pixels as the file's thumbnail. */
  saveThumbnail(fileKey: string, png: Uint8Array, size?: { width?: number; height?: number }): Promise<void>
  listVersions(fileKey: string): Promise<VersionRecord[]>
  createVersion(fileKey: string, input: VersionInput): Promise<VersionRecord>
  updateVersion(
    fileKey: string,
    id: string,
    patch: { title?: string | null; description?: string | null },
  ): Promise<VersionRecord>
  openVersion(fileKey: string, id: string): Promise<OpenedFile>
  duplicateVersion(fileKey: string, id: string): Promise<FileMeta>
  /** Returns the changes that turn the current document into this version, as an encoded `Message`. */
  restoreDiff(fileKey: string, id: string): Promise<Uint8Array>
  importLocalCopy(path: string, folderId: string | null): Promise<FileMeta>
  importFigBytes(
    bytes: Uint8Array,
    name: string,
    folderId?: string | null,
    org?: OrgFolderLocation | null,
  ): Promise<FileMeta>
  exportLocalCopy(
    fileKey: string,
    path: string,
    /**
     * `partial` allows an export without the images that aren't on this device. `awaits` waits for an editor that is
     * converting the document for other programs.
     */
    options?: { partial?: boolean; awaits?: boolean },
  ): Promise<LocalCopyOutcome>
  /**
   * Whether the document contains artwork that other programs can't show, and that only an editor can convert for them.
   */
  needsPlainDocument(fileKey: string): Promise<boolean>
  /** Provides a converted document for other programs. The next exported copy is written from it. Null removes it. */
  givePlainDocument(fileKey: string, plain: PlainDocument | null): Promise<void>
  details(fileKey: string): Promise<FileDetails>
  /** Returns how many images of the file aren't on this device yet. */
  missingImages(fileKey: string): Promise<number>
  /** Returns the file as a `.fig` file. Only available in a browser, where the store runs in the page. */
  exportFigBytes(fileKey: string): Promise<{ bytes: Uint8Array } & CopyAge>
}

/** Describes a copy of a shared file that was made while the service couldn't be reached. */
export interface CopyAge {
  /** When this device last had the changes of all users, in milliseconds since 1970. Null if that isn't known. */
  seenAt?: number | null
}

export interface LocalCopyOutcome extends CopyAge {
  /** The size of the file in bytes. */
  bytes: number
  images: number
  /** The number of images that weren't available and are missing in the file. */
  missing: number
  turned: ConversionCounts
}

export interface ItemSelection {
  files?: string[]
  folders?: string[]
}

export interface WorkspaceRepository {
  getWorkspace(): Promise<WorkspaceRecord>
  getPrefs(): Promise<WorkspacePrefs>
  /** Lists all folders, including those in the trash. */
  listFolders(): Promise<FolderRecord[]>
  listFiles(query: FileQuery): Promise<ListedFile[]>
  getFile(fileKey: string): Promise<FileMeta>
  recordViewed(fileKey: string): Promise<void>
  createFile(input: { name?: string; folderId?: string | null; editorType?: EditorType }): Promise<FileMeta>
  duplicateFile(
    fileKey: string,
    options?: { name?: string; editorType?: EditorType },
  ): Promise<FileMeta & CopyAge>
  renameFile(fileKey: string, name: string): Promise<FileMeta>
  moveFiles(fileKeys: string[], folderId: string | null): Promise<void>
  setEditorType(fileKey: string, editorType: EditorType): Promise<FileMeta>
  setStarred(target: { fileKey: string } | { folderId: string }, on: boolean): Promise<void>
  trash(items: ItemSelection): Promise<{ files: { fileKey: string; viaFolder: string | null }[] }>
  restore(items: ItemSelection): Promise<{ files: string[] }>
  emptyTrash(): Promise<void>
  /** Deletes files and folders that are in the trash, and everything inside them. */
  deleteForever(items: ItemSelection): Promise<void>
  removeFromRecents(fileKeys: string[]): Promise<void>
  /** Returns the files to show for each folder, by folder id. Empty folders aren't included. */
  folderContents(): Promise<Record<string, FolderContents>>
  createFolder(input: { name: string; parentId?: string | null; color?: string }): Promise<FolderRecord>
  updateFolder(
    id: string,
    patch: { name?: string; parentId?: string | null; color?: string },
  ): Promise<FolderRecord>
  updateWorkspace(
    patch: Partial<Pick<WorkspaceRecord, 'teamName' | 'defaultLibraries'>>,
  ): Promise<WorkspaceRecord>
  setBrowsePrefs(patch: Partial<BrowsePrefs>): Promise<WorkspacePrefs>
}

export interface BlobsRepository {
  put(bytes: Uint8Array, hint?: { mime?: string }): Promise<{ sha1: string; size: number; mime: string }>
  has(ids: string[]): Promise<boolean[]>
  get(id: string): Promise<Uint8Array>
}

export interface LibrariesRepository {
  /**
   * Lists the published libraries that a file can use. The library that is published from this file is left out.
   * Without a file, lists all published libraries.
   */
  listAvailable(forFileKey?: string): Promise<LibraryRecord[]>
  getRecord(libraryFileKey: string): Promise<LibraryRecord | null>
  getVersion(libraryFileKey: string, version?: number): Promise<LibraryVersion>
  previewPublish(libraryFileKey: string, assets: PublishAsset[]): Promise<PublishPreview>
  publish(request: PublishRequest): Promise<PublishedVersion>
  unpublish(libraryFileKey: string): Promise<void>
  setEnabled(fileKey: string, libraryFileKey: string, enabled: boolean): Promise<FileMeta>
  getPayloads(
    libraryFileKey: string,
    wants: AssetVersion[],
    options?: { withDependencies?: boolean },
  ): Promise<(AssetVersion & { message: Uint8Array })[]>
  diff(libraryFileKey: string, have: AssetVersion[]): Promise<LibraryDiff>
}

/** A person who may only view a file's prototype. */
export interface PrototypeMember {
  email: string
  name?: string
}

/** Information for developers that is stored with a file: links, connected code and the status of designs. */
export interface DevModeRepository {
  /** Lists the links that were added to these layers, or to all layers. */
  devResources(fileKey: string, nodeIds?: readonly string[] | null): Promise<DevResourceRecord[]>
  addDevResource(
    fileKey: string,
    input: { nodeId: string; name?: string; url: string },
  ): Promise<DevResourceRecord>
  editDevResource(
    fileKey: string,
    id: string,
    patch: { name?: string; url?: string },
  ): Promise<DevResourceRecord>
  removeDevResource(fileKey: string, id: string): Promise<void>
  codeConnect(fileKey: string): Promise<CodeConnectMapping[]>
  /** Connects a component with its code. Replaces an existing connection with the same label. */
  setCodeConnect(fileKey: string, mapping: NewMapping): Promise<CodeConnectMapping>
  removeCodeConnect(fileKey: string, nodeId: string, label: string): Promise<void>
  /**
   * Notifies the people who follow the file that a design's status has changed. Files that aren't shared have no
   * followers.
   */
  reportStatus(fileKey: string, report: DevStatusReport): Promise<void>
  viewed(fileKey: string): Promise<void>
  setStatusNotifications(fileKey: string, notify: boolean): Promise<void>
  prototypeMembers(fileKey: string): Promise<PrototypeMember[]>
  invitePrototype(fileKey: string, email: string): Promise<{ noLetter?: boolean }>
  removePrototype(fileKey: string, email: string): Promise<void>
}
export interface DevModeEvent {
  fileKey: string
  what: 'resources' | 'codeConnect'
}

export interface StoreInfo {
  wid: string
  generation: number
  workspaceDir: string | null
  files: number
  openFiles: { fileKey: string; sessions: number }[]
  connections: number
}

export interface ProcessRepository {
  info(): Promise<StoreInfo>
  flushAll(): Promise<void>
  shutdown(): Promise<void>
}
