/** Determines which files and folders a location lists, and in which order. */
import type { BrowseSort, FolderRecord, ListedFile } from '../../shared/store/index.ts'
import { compareByName, type FolderIndex } from './folders.ts'
import type { HomeLocation, SortKey } from './locations.ts'

export type HomeItem =
  | { kind: 'folder'; id: string; folder: FolderRecord; fileCount: number | undefined }
  | { kind: 'file'; id: string; file: ListedFile }

export interface HomeTargets {
  files: string[]
  folders: string[]
}

export const folderItemId = (folderId: string): string => `folder:${folderId}`
export const fileItemId = (fileKey: string): string => `file:${fileKey}`

export function targetsOfItemIds(ids: readonly string[]): HomeTargets {
  const of = (kind: string) => ids.filter((id) => id.startsWith(kind)).map((id) => id.slice(kind.length))
  return { files: of('file:'), folders: of('folder:') }
}

/** The filter of the file list. It shows all items, or only those of one kind. */
export type HomeFilter = 'all' | 'folders' | 'design' | 'social'

const filterFolders = (folders: readonly FolderRecord[], filter: HomeFilter) =>
  filter === 'all' || filter === 'folders' ? folders : []

function filterFiles(files: readonly ListedFile[], filter: HomeFilter): readonly ListedFile[] {
  if (filter === 'all') return files
  if (filter === 'folders') return []
  return files.filter(({ editorType }) => (editorType === 'buzz') === (filter === 'social'))
}

type Order = BrowseSort['order']
type DateField = 'lastViewedAt' | 'createdAt' | 'trashedAt' | 'updatedAt'

/**
 * Returns the heading of the list's date column in English, and the date that the column shows. Both depend on the sort
 * order.
 */
export function dateColumn(sort: SortKey): { label: string; value: DateField } {
  if (sort === 'last-viewed') return { label: 'Last viewed', value: 'lastViewedAt' }
  if (sort === 'date-created') return { label: 'Created', value: 'createdAt' }
  if (sort === 'date-trashed') return { label: 'Deleted', value: 'trashedAt' }
  return { label: 'Last modified', value: 'updatedAt' }
}

export function sortFiles(
  files: readonly ListedFile[],
  sort: SortKey,
  order: Order = 'default',
): ListedFile[] {
  const sign = order === 'reversed' ? -1 : 1
  const field = dateColumn(sort).value
  // a missing date counts as the oldest, for example if a file was never viewed
  const primary =
    sort === 'alphabetical'
      ? compareByName
      : (a: ListedFile, b: ListedFile) => (b[field] ?? 0) - (a[field] ?? 0) || b.updatedAt - a.updatedAt
  return [...files].sort(
    (a, b) =>
      sign * primary(a, b) ||
      compareByName(a, b) ||
      (a.fileKey < b.fileKey ? -1 : a.fileKey > b.fileKey ? 1 : 0),
  )
}

function sortFolders(folders: readonly FolderRecord[], sort: SortKey, order: Order): readonly FolderRecord[] {
  const sign = order === 'reversed' ? -1 : 1
  const field = dateColumn(sort).value
  // there is no record of when a folder was last viewed, so folders are sorted by name instead
  const primary =
    sort === 'alphabetical' || field === 'lastViewedAt'
      ? compareByName
      : (a: FolderRecord, b: FolderRecord) => (b[field] ?? 0) - (a[field] ?? 0)
  return [...folders].sort((a, b) => sign * primary(a, b) || compareByName(a, b) || (a.id < b.id ? -1 : 1))
}

function foldersAtLocation(
  location: HomeLocation,
  index: FolderIndex,
  starredIds: readonly string[],
): FolderRecord[] {
  switch (location.kind) {
    case 'folders':
      return index.children(null)
    case 'folder':
      return index.children(location.folderId)
    case 'starred':
      return starredIds.flatMap((id) => (index.isTrashedOrMissing(id) ? [] : (index.get(id) ?? [])))
    case 'search':
      return index.search(location.text)
    case 'trash':
      return index.topLevelTrashedFolders()
    default:
      return []
  }
}

interface Listing {
  location: HomeLocation
  folders: FolderIndex
  files: readonly ListedFile[]
  counts?: ReadonlyMap<string, number>
  starredFolders?: readonly string[]
  sort: SortKey
  order?: Order
  filter?: HomeFilter
}

/** Returns the sorted and filtered items of a location: first folders, then files. */
export function listItems({
  location,
  folders,
  files,
  counts,
  starredFolders = [],
  sort,
  order = 'default',
  filter = 'all',
}: Listing): HomeItem[] {
  const shown = sortFolders(
    filterFolders(foldersAtLocation(location, folders, starredFolders), filter),
    sort,
    order,
  )
  return [
    ...shown.map(
      (folder): HomeItem => ({
        kind: 'folder',
        id: folderItemId(folder.id),
        folder,
        fileCount: counts?.get(folder.id),
      }),
    ),
    ...sortFiles(filterFiles(files, filter), sort, order).map(
      (file): HomeItem => ({ kind: 'file', id: fileItemId(file.fileKey), file }),
    ),
  ]
}
