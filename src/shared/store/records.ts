/** Field name to the clock stamp of the field's last write. */
export type FieldStamps = Record<string, string>

export interface WorkspaceRecord {
  wid: string
  formatVersion: 1
  teamName: string
  createdAt: number
  /** File keys of the libraries that new files subscribe to. */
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
  /** "local", or an organisation's id. */
  space: string
  sorts: Record<string, BrowseSort>
}

export interface WorkspacePrefs {
  /** Most recent first. */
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
  /** The account that made it; missing where nobody was signed in. */
  madeBy?: string
  _clk: FieldStamps
}

export type EditorType = 'design' | 'buzz'

export interface ThumbnailRecord {
  /** Counts up with each save. */
  version: number
  width: number
  height: number
}

/** An organisation copy's place. */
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
  /** Null for Drafts. */
  folderId: string | null
  createdAt: number
  updatedAt: number
  trashedAt: number | null
  thumbnail: ThumbnailRecord | null
  enabledLibraries: string[]
  library: { status: 'none' | 'published' | 'unpublished'; latestVersion: number | null }
  importedFrom: { kind: string; name: string } | null
  space?: FileSpace | null
  /** An organisation's file that its person was only invited to: its rules hold here, but it is no place of theirs. */
  invitedTo?: Pick<FileSpace, 'orgId' | 'key'> | null
  /** The link to the file's personal cloud draft. */
  cloud?: Record<string, unknown> | null
  /** A shared file that this was a copy of, until its person couldn't edit there any more: with their work it is theirs. */
  copyOf?: { key: string; name: string } | null
  /** Only on a branch's working file. */
  branch?: { mainFileKey: string; name?: string; status?: string; [field: string]: unknown } | null
  _clk: FieldStamps
}

/** A file as the home screen lists it. */
export interface ListedFile extends FileMeta {
  lastViewedAt?: number
  starred: boolean
  /** Somebody shared it to be looked at. */
  viewOnly?: true
}

/** What a folder's card shows of the files directly inside. */
export interface FolderContents {
  count: number
  /** The four that were modified last, newest first. */
  newest: Pick<FileMeta, 'fileKey' | 'thumbnail'>[]
}

export type FileQuery =
  | { in: 'recents' | 'drafts' | 'starred' | 'trash' }
  | { in: 'folder'; folderId: string }
  | { in: 'search'; text: string }

export type WorkspaceEvent =
  | { type: 'workspace.updated'; workspace: WorkspaceRecord }
  /** Stars, Recents, or how lists are shown. */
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

/** The SHA-1 digest of a blob's bytes in lower-case hexadecimal digits. */
export function isBlobId(value: unknown): value is string {
  return typeof value === 'string' && BLOB_ID.test(value)
}

/** A local library is named by its file's key; any other key names an organisation's library. */
export const isLocalLibraryKey = isFileKey

export function libraryKeyOfFile(meta: Pick<FileMeta, 'fileKey' | 'space'>): string {
  return meta.space?.key ?? meta.fileKey
}

/** The organisation whose rules hold in a file. A branch stands where its main file stands, which is null when it isn't here. */
export function spaceOf(
  { space, invitedTo }: Pick<FileMeta, 'space' | 'invitedTo'>,
  main: Pick<FileMeta, 'space' | 'invitedTo'> | null = null,
): FileSpace | null {
  const ofMain = main && spaceOf(main)
  return ofMain ?? space ?? (invitedTo ? { ...invitedTo, teamId: null, projectId: null } : null)
}

/** Whether an organisation counts what the file uses of libraries. A branch would have its main file counted twice. */
export const reportsUsage = ({ space, branch }: Pick<FileMeta, 'space' | 'branch'>): boolean =>
  Boolean(space) && !branch

export const LIBRARY_EDITOR_TYPES = ['design', 'vidudo', 'slides', 'buzz'] as const
