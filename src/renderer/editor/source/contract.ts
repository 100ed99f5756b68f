import type { FileNames } from '../../../../engine/index.ts'
import type { CodeConnectMapping, NewMapping } from '../../../shared/dev/connect/mapping.ts'
import type { DevResourceRecord } from '../../../shared/dev/resource.ts'
import type { DevStatusReport } from '../../../shared/dev/review/mark.ts'
import type { LibraryUsageEvent } from '../../../shared/library-usage/usage.ts'
import type { PreviewOptions, PreviewRecord } from '../../../shared/preview/package.ts'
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

/** The pictures and videos of one file, named by the SHA-1 digest of their bytes. */
export interface ImageStore {
  /** Null when the file has no such bytes; never fails. */
  get(hash: string): Promise<Uint8Array | null>
  put(bytes: Uint8Array, mime: string): Promise<string>
  /** Hears the hashes whose bytes arrived after the file opened. */
  watch?(listener: (hashes: string[]) => void): () => void
}

export interface ChangeInfo {
  kind: 'USER' | 'SYSTEM' | 'UNDO' | 'REDO'
  label?: string
  /** The change as the engine encoded it; `message` is then read only when somebody asks. */
  bytes?: Uint8Array
  /** The decoded `bytes`, for whoever has them anyway. */
  decoded?: () => Message
  /** The `bytes` change something, but name no pictures: nobody has to look for them. */
  plain?: boolean
}

export interface SaveState {
  /** Since when something waits for the store; null when nothing does. */
  pendingSince: number | null
  /** When the store last had everything; 0 before the first save. */
  lastSavedAt: number
  /** Why the store refused a change. It stays until a snapshot has brought the store what it lacks. */
  failed: Error | null
  /** What keeps the waiting changes from being stored, such as a full disk. They are tried again and again. */
  held: Error | null
}

export interface MetaSnapshot {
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

/** A version as the list shows it; built-in documents keep fewer facts. */
export type VersionInfo = Pick<VersionRecord, 'id' | 'title' | 'description' | 'createdAt'> & {
  kind: VersionKind
} & Partial<VersionRecord>

export interface NamedFile {
  fileKey: string
  name: string
}

/** Commands on the open file itself. */
export interface FileOps {
  fileKey: string
  duplicate(): Promise<NamedFile>
  /** Where the file can move to; a null id is Drafts. */
  folders(): Promise<{ id: string | null; name: string }[]>
  newFolder(name: string): Promise<{ id: string }>
  moveTo(folderId: string | null): Promise<unknown>
  branch(name: string): Promise<NamedFile>
  duplicateAs(options: { editorType: EditorType; name: string }): Promise<NamedFile>
  setEditorType(editorType: EditorType): Promise<void>
  canChangeKind(): boolean
  setUiStateOf(fileKey: string, patch: Partial<FileUi>): Promise<unknown>
}

export interface PreviewOps {
  fileKey: string
  status(): Promise<{ publish: boolean; reason: string | null }>
  list(): Promise<PreviewRecord[]>
  publish(snapshot: Uint8Array, options: PreviewOptions): Promise<PreviewRecord>
  stop(previewId: string): Promise<void>
}

/**
 * `enabled`: other libraries are added to the file now. `moved`: into Drafts, or out of them. `key`: the file itself is
 * another library by now, or its first. `file`: a library's own file has another name or place, or is gone.
 */
export type LibraryNews =
  | { type: 'published' | 'status' | 'file'; libraryFileKey: string }
  /** "missed": any library may be another one by now. */
  | { type: 'enabled' | 'moved' | 'key' | 'missed' }

/** A library that the file may add. */
export interface AvailableLibrary {
  fileKey: string
  name: string
  /** The name of its folder, or of the team that an organisation's library is from. */
  location: string
  record: LibraryRecord
  org?: OrgLibrary
}

/** What a file of an organisation needs to know of it, as a library. */
export interface OrgContext {
  orgId: string
  orgName: string
  /** The person may say who uses the file. */
  canShare: boolean
  /** Who can use the file's library; null until it is one. */
  scope: 'team' | 'org' | null
}

/** The libraries that the open file can use, and the one that it is itself. Reads of a library fail when it is gone. */
export interface LibraryAccess {
  /** Under which the file itself is a library. */
  readonly libraryKey: string
  names(): FileNames
  /** Files in Drafts can't be published. */
  inDrafts(): boolean
  /** The keys of those added to the file. */
  enabled(): readonly string[]
  setEnabled(library: string, on: boolean): Promise<void>
  /** All that it may add, by name. */
  available(): Promise<AvailableLibrary[]>
  fileName(library: string): Promise<string | null>
  record(library: string): Promise<LibraryRecord | null>
  /** The latest one. */
  version(library: string): Promise<LibraryVersion>
  payloads(
    library: string,
    wants: AssetVersion[],
    options?: { withDependencies?: boolean },
  ): Promise<(AssetVersion & { message: Uint8Array })[]>
  /** What the library has for copies in these states. */
  diff(library: string, have: AssetVersion[]): Promise<LibraryDiff>
  /** What publishing these assets of the file would change. */
  previewPublish(assets: PublishAsset[]): Promise<PublishPreview>
  publish(request: Omit<PublishRequest, 'libraryFileKey'>): Promise<PublishedVersion>
  unpublish(): Promise<void>
  /** Null for a file of this computer. */
  org(): Promise<OrgContext | null>
  /** Hears how many bytes of the file are on their way to the cloud. */
  onUpload(listener: (sent: number, total: number) => void): () => void
  /** The file of this computer that a library is published from; one of an organisation's comes here first. */
  fileOf(library: string): Promise<string>
  /** Where a published picture is, empty when it can't be shown. */
  blobUrl(sha1: string): string
  onChange(listener: (news: LibraryNews) => void): () => void
  /** Resolves once the file has what others did before it was opened, or can't have it now. */
  inStep(): Promise<void>
  /** How organisations use their libraries. */
  readonly analytics: {
    /** What is done in this file counts. */
    reports(): boolean
    record(events: LibraryUsageEvent[]): Promise<void>
    readonly views: {
      analytics: Omit<AnalyticsRepository, 'record'>
      orgLibraries: { list(orgId: string): Promise<readonly { key: string; name: string }[]> }
    }
  }
}

/** A change of this session on its way to the store. */
export interface OwnChange {
  kind: SessionBatchKind
  changes: readonly NodeChange[]
  label?: string
}

/** Another session's change, in the order in which the store took it. */
export interface ExternalChange {
  seq: number
  kind: string
  bytes: Uint8Array
}

/** What developers keep beside the file, and what its followers are told of it. */
export interface DevModeAccess {
  /** Of any file: an instance's main component may lie in a library. */
  links(fileKey: string, layers: readonly string[]): Promise<DevResourceRecord[]>
  addLink(layer: string, link: { name: string; url: string }): Promise<DevResourceRecord>
  editLink(id: string, patch: { name?: string; url?: string }): Promise<DevResourceRecord>
  removeLink(id: string): Promise<void>
  /** How components are written in code, of any file. */
  mappings(fileKey: string): Promise<CodeConnectMapping[]>
  setMapping(mapping: NewMapping): Promise<CodeConnectMapping>
  removeMapping(component: string, label: string): Promise<void>
  reportStatus(report: DevStatusReport): Promise<void>
  /** Somebody looks at the file in Dev Mode. */
  viewed(): Promise<void>
  /** Links or mappings of some file changed. */
  onChange(listener: (what: 'resources' | 'codeConnect') => void): () => void
}

/**
 * The editor's one link between an open file and everything outside the page. Members after the first group
 * exist only where a store stands behind the file: callers leave the feature out without them.
 */
export interface DocumentSource {
  readonly fileName: string
  /** Marks this session's changes and the nodes it creates. */
  readonly sessionID: number
  /** The file's place as the header shows it. */
  readonly location: string
  images: ImageStore | null
  load(): Promise<EngineMessage>
  onChanges(message: EngineMessage, info: ChangeInfo): void
  /** Settles when every change handed over so far is stored, and fails when one couldn't be. */
  flush(): Promise<void>

  readonly fileKey?: string
  readonly editorType?: EditorType
  prepare?(format?: WireFormat): PreparedDocument
  /** Hears this session's changes, but for those that only give layers other places and plain values. */
  onOwnChanges?(listener: (change: OwnChange) => void): () => void
  onExternalChanges?(listener: (change: ExternalChange) => void, onGap?: () => void): () => void
  withoutLocal?(bytes: Uint8Array, seq: number): Uint8Array | undefined
  /** The engine now holds this change of another session (or needn't). */
  noteApplied?(seq: number): void
  /**
   * Reads the document again when it changed since it was opened, so that an editor set up later, or one whose
   * copy went astray, starts from what the store has.
   */
  renew?(force?: boolean): Promise<void>
  /** The engine now holds the document as it was read last. */
  noteLoaded?(): void
  /** `onSent`: the store was given the bytes, and adopts them also when the file is closed meanwhile. */
  saveSnapshot?(
    bytes: Uint8Array,
    info: { derivedDataVersion: number; onSent?: () => void },
  ): Promise<boolean | 'refused'>
  readonly knownHeadSeq?: number
  saveState?(): SaveState
  onSaveState?(listener: () => void): () => void
  readonly uiState?: Partial<FileUi> | null
  /** `now`: it mustn't be lost with what is written at the same time. */
  setUiState?(patch: Partial<FileUi>, options?: { now?: boolean }): void
  readonly undoHistory?: Uint8Array | null
  keepUndoHistory?(bytes: Uint8Array | null): void
  saveThumbnail?(png: Uint8Array, size: { width: number; height: number }): Promise<void>
  readonly hasThumbnail?: boolean
  /** Whether its person could only look at the file as it was opened. */
  readonly viewOnly?: boolean
  readonly recovery?: Recovery | null
  /** The newest first. */
  listVersions?(): Promise<VersionInfo[]>
  saveVersion?(input?: VersionInput): Promise<VersionInfo>
  updateVersion?(id: string, patch: VersionInput): Promise<VersionInfo>
  openVersion?(id: string): Promise<EngineMessage>
  restoreVersion?(
    id: string,
    apply: (diff: EngineMessage, bytes: Uint8Array) => void | Promise<void>,
    /** Of the version that the history then shows. */
    title?: string,
  ): Promise<VersionInfo>
  duplicateVersion?(id: string): Promise<FileMeta>
  onError?(listener: (error: unknown) => void): () => void
  rename?(name: string): void | Promise<void>
  onMetaChanged?(listener: (meta: MetaSnapshot) => void): () => void
  fileSpace?(): { orgId: string; teamId: string | null } | null
  orgName?(orgId: string): Promise<string | null>
  readonly previews?: PreviewOps
  readonly fileOps?: FileOps
  readonly libraries?: LibraryAccess
  readonly devMode?: DevModeAccess
  /** The person's own lists of plugins, and what organisations have. */
  readonly plugins?: PluginsRepository & { watch(listener: (event: PluginsEvent) => void): () => void }
  close?(): Promise<void>
}
