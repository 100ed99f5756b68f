import type { FileKeys } from '../../../../engine/index.ts'
import type { CodeConnectMapping, NewMapping } from '../../../shared/dev/connect/mapping.ts'
import type { DevResourceRecord } from '../../../shared/dev/resource.ts'
import type { DevStatusReport } from '../../../shared/dev/review/mark.ts'
import type { LibraryUsageEvent } from '../../../shared/library-usage/usage.ts'
import type { PreviewOptions, PreviewRecord } from '../../../shared/preview/preview-package.ts'
import type { EngineMessage, Message, NodeChange } from '../../../shared/schema/index.ts'
import type {
  AnalyticsRepository,
  AssetVersion,
  EditorType,
  FileMeta,
  FileUi,
  LibraryDiff,
  LibraryRecord,
  LibraryVersion,
  OrgLibrary,
  PluginsEvent,
  PluginsRepository,
  PublishAsset,
  PublishedVersion,
  PublishPreview,
  PublishRequest,
  Recovery,
  SessionBatchKind,
  VersionKind,
  VersionRecord,
} from '../../../shared/store/index.ts'
import type { PreparedDocument, WireFormat } from '../load/document.ts'

/** The images and videos of a file, identified by the SHA-1 hashes of their content. */
export interface ImageStore {
  /** Returns the content, or null if the file doesn't have it. Never throws. */
  get(hash: string): Promise<Uint8Array | null>
  put(bytes: Uint8Array, mime: string): Promise<string>
  /** Calls the listener with the hashes of images and videos that arrive after the file was opened. */
  watch?(listener: (hashes: string[]) => void): () => void
}

/** Details about a change that the engine has committed. */
export interface ChangeInfo {
  kind: 'USER' | 'SYSTEM' | 'UNDO' | 'REDO'
  label?: string
  /**
   * The encoded form of the change. If it is set, the message that is passed along with it is only decoded when it is
   * read.
   */
  bytes?: Uint8Array
  /** Returns the decoded form of `bytes`. Callers that need it themselves pass this, so that it isn't decoded twice. */
  decoded?: () => Message
  /**
   * Whether the change only sets positions and simple values, such as numbers. It then can't contain images, and
   * needn't be decoded to look for them.
   */
  plain?: boolean
}

/** Whether the changes of the open file are saved. */
export interface SaveState {
  /** Since when changes have been waiting to be saved, in ms since the epoch. Null if none are. */
  pendingSince: number | null
  /** When all changes were last saved, in ms since the epoch. 0 before the first time. */
  lastSavedAt: number
  /** Why the store has refused a change. Stays set until a snapshot has saved the missing content. */
  failed: Error | null
  /** Why changes can't be saved at the moment, for example because the disk is full. They are kept and tried again. */
  held: Error | null
}

export interface FileNameAndLocation {
  fileName: string
  location: string
  folderId: string | null
  trashed: boolean
  deleted: boolean
}

export interface VersionInput {
  title?: string | null
  description?: string | null
}

/** A version in the file's history. Built-in documents store fewer details. */
export type VersionInfo = Pick<VersionRecord, 'id' | 'title' | 'description' | 'createdAt'> & {
  kind: VersionKind
} & Partial<VersionRecord>

export interface NamedFile {
  fileKey: string
  name: string
}

/** Operations on the open file as a whole. */
export interface FileOperations {
  fileKey: string
  duplicate(): Promise<NamedFile>
  /** Returns the folders to which the file can be moved. The id null means Drafts. */
  folders(): Promise<{ id: string | null; name: string }[]>
  newFolder(name: string): Promise<{ id: string }>
  moveTo(folderId: string | null): Promise<unknown>
  branch(name: string): Promise<NamedFile>
  duplicateAs(options: { editorType: EditorType; name: string }): Promise<NamedFile>
  setEditorType(editorType: EditorType): Promise<void>
  canChangeKind(): boolean
  setUiStateOf(fileKey: string, patch: Partial<FileUi>): Promise<unknown>
}

export interface PreviewOperations {
  fileKey: string
  status(): Promise<{ publish: boolean; reason: string | null }>
  list(): Promise<PreviewRecord[]>
  publish(snapshot: Uint8Array, options: PreviewOptions): Promise<PreviewRecord>
  stop(previewId: string): Promise<void>
}

/**
 * An event that may change which libraries the file can use.
 * - "published", "status": a library has a new version or another status.
 * - "file": a library's file was renamed, moved or deleted.
 * - "enabled": the open file now uses other libraries.
 * - "moved": the open file was moved into Drafts, or out of it.
 * - "key": the open file is now known under another library key.
 * - "missed": events were lost, so any library may have changed.
 */
export type LibraryChange =
  | { type: 'published' | 'status' | 'file'; libraryFileKey: string }
  | { type: 'enabled' | 'moved' | 'key' | 'missed' }

/** A library that can be added to the file. */
export interface AvailableLibrary {
  fileKey: string
  name: string
  /** Name of the library's folder. For a library of an organisation, the name of its team. */
  location: string
  record: LibraryRecord
  org?: OrgLibrary
}

/** Details about the organisation that owns the open file. The editor needs them to publish the file as a library. */
export interface PublishingOrg {
  orgId: string
  orgName: string
  /** Whether the user may decide who has access to the file. */
  canShare: boolean
  /** Who can use the file's library, or null if it isn't published yet. */
  scope: 'team' | 'org' | null
}

/**
 * The libraries that the open file can use, and the library that it is itself. Methods that read a library throw an
 * error if it no longer exists.
 */
export interface LibraryAccess {
  /** The key that identifies the open file as a library. */
  readonly libraryKey: string
  names(): FileKeys
  /** Whether the file is in Drafts, from where it can't be published. */
  inDrafts(): boolean
  /** Returns the keys of the libraries that the file uses. */
  enabled(): readonly string[]
  setEnabled(library: string, on: boolean): Promise<void>
  /** Returns all libraries that can be added to the file, sorted by name. */
  available(): Promise<AvailableLibrary[]>
  fileName(library: string): Promise<string | null>
  record(library: string): Promise<LibraryRecord | null>
  /** Returns the library's latest version. */
  version(library: string): Promise<LibraryVersion>
  payloads(
    library: string,
    wants: AssetVersion[],
    options?: { withDependencies?: boolean },
  ): Promise<(AssetVersion & { message: Uint8Array })[]>
  /** Compares the file's copies of assets with the latest version of their library. */
  diff(library: string, have: AssetVersion[]): Promise<LibraryDiff>
  /** Returns what would change if these assets of the file were published. */
  previewPublish(assets: PublishAsset[]): Promise<PublishPreview>
  publish(request: Omit<PublishRequest, 'libraryFileKey'>): Promise<PublishedVersion>
  unpublish(): Promise<void>
  /** Returns details about the file's organisation, or null if the file belongs to none. */
  org(): Promise<PublishingOrg | null>
  /** Reports how many bytes of the file have been uploaded to the service. */
  onUpload(listener: (sent: number, total: number) => void): () => void
  /** Returns the key with which the library's own file can be opened. A file of an organisation is downloaded first. */
  fileOf(library: string): Promise<string>
  /** Returns the URL of a published image, or an empty text if it can't be shown. */
  blobUrl(sha1: string): string
  onChange(listener: (news: LibraryChange) => void): () => void
  /**
   * Resolves when the file has all changes that other people made before it was opened. Also resolves if those changes
   * can't be loaded now.
   */
  inStep(): Promise<void>
  /** Statistics about the use of an organisation's libraries. */
  readonly analytics: {
    /** Whether the use of libraries in this file is counted. */
    reports(): boolean
    record(events: LibraryUsageEvent[]): Promise<void>
    readonly views: {
      analytics: Omit<AnalyticsRepository, 'record'>
      orgLibraries: { list(orgId: string): Promise<readonly { key: string; name: string }[]> }
    }
  }
}

/** A change of this session that is being sent to the store. */
export interface OwnChange {
  kind: SessionBatchKind
  changes: readonly NodeChange[]
  label?: string
}

/** A change of another session. `seq` is its number in the store's order. */
export interface ExternalChange {
  seq: number
  kind: string
  bytes: Uint8Array
}

/** Information for developers that is stored separately from the document: links, code and the status of designs. */
export interface DevModeAccess {
  /**
   * Returns the links on layers of any file. An instance also shows the links of its main component, which may be in a
   * library's file.
   */
  links(fileKey: string, layers: readonly string[]): Promise<DevResourceRecord[]>
  addLink(layer: string, link: { name: string; url: string }): Promise<DevResourceRecord>
  editLink(id: string, patch: { name?: string; url?: string }): Promise<DevResourceRecord>
  removeLink(id: string): Promise<void>
  /** Returns the mappings that connect the components of a file with components in code. */
  mappings(fileKey: string): Promise<CodeConnectMapping[]>
  setMapping(mapping: NewMapping): Promise<CodeConnectMapping>
  removeMapping(component: string, label: string): Promise<void>
  reportStatus(report: DevStatusReport): Promise<void>
  /** Notes that the user has opened the file in Dev Mode. */
  viewed(): Promise<void>
  /** Reports that links or code have changed in some file. */
  onChange(listener: (what: 'resources' | 'codeConnect') => void): () => void
}

/**
 * Connects an open file with everything outside the page. The optional members are missing if the file isn't in a
 * store; features that need them are then hidden.
 */
export interface DocumentSource {
  readonly fileName: string
  /** Number of the session that edits the file. It is part of the ids of new nodes. */
  readonly sessionID: number
  /** Name of the file's folder, as the header shows it. */
  readonly location: string
  images: ImageStore | null
  load(): Promise<EngineMessage>
  onChanges(message: EngineMessage, info: ChangeInfo): void
  /** Resolves when all changes so far are saved. Rejects if one of them couldn't be. */
  flush(): Promise<void>

  readonly fileKey?: string
  readonly editorType?: EditorType
  prepare?(format?: WireFormat): PreparedDocument
  /** Reports this session's changes, except for changes that only set positions and simple values. */
  onOwnChanges?(listener: (change: OwnChange) => void): () => void
  onExternalChanges?(listener: (change: ExternalChange) => void, onGap?: () => void): () => void
  withoutLocal?(bytes: Uint8Array, seq: number): Uint8Array | undefined
  /** Notes that the engine has applied a change of another session, or doesn't need it. */
  noteApplied?(seq: number): void
  /**
   * Reads the document from the store again if it has changed since it was opened, or with `force` in any case. Call
   * this before another editor uses this source, or to replace a faulty document.
   */
  renew?(force?: boolean): Promise<void>
  /** Notes that the engine has loaded the document that was last read from the store. */
  noteLoaded?(): void
  /**
   * Saves the whole document. `onSent` is called when the store has received the data. From then on, nothing is lost if
   * the file is closed.
   */
  saveSnapshot?(
    bytes: Uint8Array,
    info: { derivedDataVersion: number; onSent?: () => void },
  ): Promise<boolean | 'refused'>
  readonly knownHeadSeq?: number
  saveState?(): SaveState
  onSaveState?(listener: () => void): () => void
  readonly uiState?: Partial<FileUi> | null
  /**
   * Changes settings that are stored with the file, such as the user's view. With `now`, they are saved without a
   * delay.
   */
  setUiState?(patch: Partial<FileUi>, options?: { now?: boolean }): void
  readonly undoHistory?: Uint8Array | null
  keepUndoHistory?(bytes: Uint8Array | null): void
  saveThumbnail?(png: Uint8Array, size: { width: number; height: number }): Promise<void>
  readonly hasThumbnail?: boolean
  /** Whether the user could only view the file when it was opened. */
  readonly viewOnly?: boolean
  readonly recovery?: Recovery | null
  /** Returns the versions, newest first. */
  listVersions?(): Promise<VersionInfo[]>
  saveVersion?(input?: VersionInput): Promise<VersionInfo>
  updateVersion?(id: string, patch: VersionInput): Promise<VersionInfo>
  openVersion?(id: string): Promise<EngineMessage>
  restoreVersion?(
    id: string,
    apply: (diff: EngineMessage, bytes: Uint8Array) => void | Promise<void>,
    /** Title of the new version that the restoring creates. */
    title?: string,
  ): Promise<VersionInfo>
  duplicateVersion?(id: string): Promise<FileMeta>
  onError?(listener: (error: unknown) => void): () => void
  rename?(name: string): void | Promise<void>
  onMetaChanged?(listener: (meta: FileNameAndLocation) => void): () => void
  fileSpace?(): { orgId: string; teamId: string | null } | null
  orgName?(orgId: string): Promise<string | null>
  readonly previews?: PreviewOperations
  readonly fileOps?: FileOperations
  readonly libraries?: LibraryAccess
  readonly devMode?: DevModeAccess
  /** The user's own list of plugins, and those of their organisations. */
  readonly plugins?: PluginsRepository & { watch(listener: (event: PluginsEvent) => void): () => void }
  close?(): Promise<void>
}
