/**
 * The time of the last change of each field in a record. When two copies of a record are merged, the later change of
 * each field is kept.
 */
export type FieldStamps = Record<string, string>

export interface WorkspaceRecord {
  wid: string
  formatVersion: 1
  teamName: string
  createdAt: number
  /** The keys of the libraries that are enabled in new files. */
  defaultLibraries: string[]
  ownerUid: string | null
  _clk: FieldStamps
}

export type BrowseLayout = 'grid' | 'list'
export type BrowseSortKey = 'last-viewed' | 'last-modified' | 'alphabetical' | 'date-created'
export interface BrowseSort {
  key: BrowseSortKey | 'date-trashed'
  order: 'default' | 'reversed'
}

export interface BrowsePrefs {
  layout: BrowseLayout
  sort: BrowseSortKey
  /** "local" for the files on this device, or the id of an organisation. */
  space: string
  sorts: Record<string, BrowseSort>
}

export interface WorkspacePrefs {
  /** The files that were opened recently, newest first. */
  recents: { fileKey: string; viewedAt: number }[]
  viewedAt: Record<string, number>
  starred: { files: string[]; folders: string[] }
  browse: BrowsePrefs
}

export interface FolderRecord {
  id: string
  name: string
  parentId: string | null
  color: string
  createdAt: number
  updatedAt: number
  trashedAt: number | null
  /** The account that created the folder. Missing if no user was signed in. */
  madeBy?: string
  _clk: FieldStamps
}

/** The type of a file. Social files have the type "buzz". */
export type EditorType = 'design' | 'buzz'

export interface ThumbnailRecord {
  /** Increases whenever a new thumbnail is saved. */
  version: number
  width: number
  height: number
}

/** The location of a file that belongs to an organisation. */
export interface FileSpace {
  orgId: string
  key: string
  teamId: string | null
  projectId: string | null
}

export interface FileMeta {
  fileKey: string
  name: string
  editorType: EditorType
  /** The folder that contains the file, or null if it is in the drafts. */
  folderId: string | null
  createdAt: number
  updatedAt: number
  trashedAt: number | null
  thumbnail: ThumbnailRecord | null
  enabledLibraries: string[]
  library: { status: 'none' | 'published' | 'unpublished'; latestVersion: number | null }
  importedFrom: { kind: string; name: string } | null
  space?: FileSpace | null
  /**
   * Set if the file belongs to an organisation but the user was only invited to it. The organisation's rules apply, but
   * the file isn't listed among the organisation's files.
   */
  invitedTo?: Pick<FileSpace, 'orgId' | 'key'> | null
  /** Connects the file with the user's draft at the service. */
  cloud?: Record<string, unknown> | null
  /**
   * The shared file from which this file was copied. The user may no longer edit the shared file, so the copy with
   * their changes became a separate file.
   */
  copyOf?: { key: string; name: string } | null
  /** Set if this file is a branch of another file. */
  branch?: { mainFileKey: string; name?: string; status?: string; [field: string]: unknown } | null
  _clk: FieldStamps
}

/** A file with the information that the home screen shows. */
export interface ListedFile extends FileMeta {
  lastViewedAt?: number
  starred: boolean
  /** Set if the user may only view the file. */
  viewOnly?: true
}

/** What the home screen shows for a folder. Only files directly inside the folder are considered. */
export interface FolderContents {
  count: number
  /** The four files that were changed last, newest first. */
  newest: Pick<FileMeta, 'fileKey' | 'thumbnail'>[]
}

export type FileQuery =
  | { in: 'recents' | 'drafts' | 'starred' | 'trash' }
  | { in: 'folder'; folderId: string }
  | { in: 'search'; text: string }

export type WorkspaceEvent =
  | { type: 'workspace.updated'; workspace: WorkspaceRecord }
  /** Sent when favourites, recently opened files or view settings have changed. */
  | { type: 'prefs.updated' }
  | {
      type: 'folder.created' | 'folder.updated' | 'folder.trashed' | 'folder.restored'
      folder: FolderRecord
    }
  | { type: 'folder.deleted'; folderId: string }
  | { type: 'file.created' | 'file.updated' | 'file.restored'; file: FileMeta }
  | { type: 'file.renamed'; fileKey: string; name: string }
  | { type: 'file.moved'; fileKey: string; folderId: string | null }
  | { type: 'file.trashed'; fileKey: string; viaFolder: string | null }
  | { type: 'file.deleted'; fileKey: string }

const FILE_KEY = /^[0-9A-Za-z]{22}$/

export function isFileKey(value: unknown): value is string {
  return typeof value === 'string' && FILE_KEY.test(value)
}

const BLOB_ID = /^[0-9a-f]{40}$/

/** Whether a value is the id of an image or another binary file: its SHA-1 hash in 40 lower-case hexadecimal digits. */
export function isBlobId(value: unknown): value is string {
  return typeof value === 'string' && BLOB_ID.test(value)
}

/**
 * Whether a key belongs to a library on this device. Such a library has the same key as its file. Libraries of
 * organisations have keys of another form.
 */
export const isLocalLibraryKey = isFileKey

export function libraryKeyOfFile(meta: Pick<FileMeta, 'fileKey' | 'space'>): string {
  return meta.space?.key ?? meta.fileKey
}

/**
 * Returns the organisation whose rules apply to a file. For a branch, pass its main file, which decides this.
 * `mainFile` is null if that file isn't on this device.
 */
export function organisationSpaceOf(
  { space, invitedTo }: Pick<FileMeta, 'space' | 'invitedTo'>,
  mainFile: Pick<FileMeta, 'space' | 'invitedTo'> | null = null,
): FileSpace | null {
  const ofMain = mainFile && organisationSpaceOf(mainFile)
  return ofMain ?? space ?? (invitedTo ? { ...invitedTo, teamId: null, projectId: null } : null)
}

/**
 * Whether an organisation counts which library assets a file uses. Branches aren't counted, since they would count
 * their main file twice.
 */
export const countsLibraryUsage = ({ space, branch }: Pick<FileMeta, 'space' | 'branch'>): boolean =>
  Boolean(space) && !branch
