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
import type { PlainDocument, Turned } from './turned.ts'

export interface OrgPlace {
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
  /** Takes the engine's whole document as the new head snapshot, unless it would lose something. */
  saveSnapshot(fileKey: string, save: SnapshotSave): Promise<SnapshotAnswer>
  /** Resolves when everything acknowledged before is on disk. */
  flush(fileKey: string): Promise<void>
  /** Replaces top-level fields; `pages` is merged page by page. */
  setUiState(fileKey: string, patch: Partial<FileUi>): Promise<void>
  /** Keeps the undo history for the next edit open at that head; null forgets it. */
  setUndoHistory(fileKey: string, history: { headSeq: number; bytes: Uint8Array | null }): Promise<void>
  /** A PNG of at most 800 × 600 pixels. */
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
  /** The encoded `Message` that turns the head into the version. */
  restoreDiff(fileKey: string, id: string): Promise<Uint8Array>
  importLocalCopy(path: string, folderId: string | null): Promise<FileMeta>
  importFigBytes(
    bytes: Uint8Array,
    name: string,
    folderId?: string | null,
    org?: OrgPlace | null,
  ): Promise<FileMeta>
  exportLocalCopy(
    fileKey: string,
    path: string,
    /** `partial`: images that aren't here aren't waited for. `awaits`: an editor is on its way that gives the document for it. */
    options?: { partial?: boolean; awaits?: boolean },
  ): Promise<LocalCopyOutcome>
  /** Whether a local copy would lose artwork that only an editor can turn into something else. */
  needsPlainDocument(fileKey: string): Promise<boolean>
  /** An editor gives the document that the next local copy is written from; null lets go of it. */
  givePlainDocument(fileKey: string, plain: PlainDocument | null): Promise<void>
  details(fileKey: string): Promise<FileDetails>
  /** How many images the file uses that aren't on this computer yet. */
  missingImages(fileKey: string): Promise<number>
  /** Only a page without a store process answers this one. */
  exportFigBytes(fileKey: string): Promise<{ bytes: Uint8Array } & Aged>
}

/** Of a copy of a shared file whose room was out of reach. */
export interface Aged {
  /** When this computer last had all that others did, in ms since the epoch; null where nobody knows. */
  seenAt?: number | null
}

export interface LocalCopyOutcome extends Aged {
  /** of the file written */
  bytes: number
  images: number
  /** images that couldn't be had and are left out */
  missing: number
  turned: Turned
}

export interface ItemSelection {
  files?: string[]
  folders?: string[]
}

export interface WorkspaceRepository {
  getWorkspace(): Promise<WorkspaceRecord>
  getPrefs(): Promise<WorkspacePrefs>
  /** Every folder, those in Trash included. */
  listFolders(): Promise<FolderRecord[]>
  listFiles(query: FileQuery): Promise<ListedFile[]>
  getFile(fileKey: string): Promise<FileMeta>
  recordViewed(fileKey: string): Promise<void>
  createFile(input: { name?: string; folderId?: string | null; editorType?: EditorType }): Promise<FileMeta>
  duplicateFile(
    fileKey: string,
    options?: { name?: string; editorType?: EditorType },
  ): Promise<FileMeta & Aged>
  renameFile(fileKey: string, name: string): Promise<FileMeta>
  moveFiles(fileKeys: string[], folderId: string | null): Promise<void>
  setEditorType(fileKey: string, editorType: EditorType): Promise<FileMeta>
  setStarred(target: { fileKey: string } | { folderId: string }, on: boolean): Promise<void>
  trash(items: ItemSelection): Promise<{ files: { fileKey: string; viaFolder: string | null }[] }>
  restore(items: ItemSelection): Promise<{ files: string[] }>
  emptyTrash(): Promise<void>
  /** Deletes items that are in Trash, and what is inside them. */
  deleteForever(items: ItemSelection): Promise<void>
  removeFromRecents(fileKeys: string[]): Promise<void>
  /** By folder id; folders without files are left out. */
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
  /** The published libraries that the file may use: all but itself. Without a file, all. */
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

/** Somebody who may play a file's prototype and nothing else of it. */
export interface PrototypeMember {
  email: string
  name?: string
}

/** What developers keep beside a file. */
export interface DevModeRepository {
  /** Of these layers, or of all. */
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
  /** In place of the one that the component had for that label. */
  setCodeConnect(fileKey: string, mapping: NewMapping): Promise<CodeConnectMapping>
  removeCodeConnect(fileKey: string, nodeId: string, label: string): Promise<void>
  /** Tells the file's followers; nobody follows a file that isn't shared. */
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
