/** The locations that the file browser can show, such as Recents or a folder, and how each is sorted. */
import { t } from '../../shared/i18n/index.ts'
import {
  type BrowseSort,
  type BrowseView,
  type FileQuery,
  type FolderRecord,
  VIEW_SORTS,
  type WorkspacePrefs,
} from '../../shared/store/index.ts'

export type HomeLocation =
  | { kind: 'recents' | 'drafts' | 'folders' | 'starred' | 'trash' }
  | { kind: 'folder'; folderId: string }
  | { kind: 'search'; text: string }
  | { kind: 'shared' | 'brands' }
  | { kind: 'all-projects' | 'org-drafts' | 'teams' | 'org-trash' | 'resources' | 'admin' }
  | { kind: 'team'; teamId: string }
  | { kind: 'project'; projectId: string }

const TITLES: Record<Exclude<HomeLocation['kind'], 'search'>, string> = {
  recents: 'Recents',
  drafts: 'Drafts',
  folders: 'All folders',
  folder: 'Folder',
  starred: 'Starred',
  trash: 'Trash',
  shared: 'Shared',
  brands: 'Brands',
  'all-projects': 'All projects',
  'org-drafts': 'Drafts',
  teams: 'All teams',
  team: 'Team',
  project: 'Folder',
  'org-trash': 'Trash',
  resources: 'Resources',
  admin: 'Admin',
}

/**
 * Returns the query with which the store lists the files of a location, or null if the location has no files to list.
 */
export function fileQueryFor(location: HomeLocation): FileQuery | null {
  switch (location.kind) {
    case 'recents':
    case 'drafts':
    case 'starred':
    case 'trash':
      return { in: location.kind }
    case 'folder':
      return { in: 'folder', folderId: location.folderId }
    case 'search':
      return location.text.trim() ? { in: 'search', text: location.text } : null
    default:
      return null
  }
}

export function locationTitle(location: HomeLocation, folders: readonly FolderRecord[]): string {
  if (location.kind === 'search') return t('Results for “{text}”', { text: location.text.trim() })
  const folder = location.kind === 'folder' ? folders.find(({ id }) => id === location.folderId) : undefined
  return folder?.name ?? t(TITLES[location.kind])
}

/** Returns a text that identifies a location. It is the same for equal locations. */
export const locationKey = (location: HomeLocation): string => JSON.stringify(location)

/**
 * Returns the name under which a location's sort order is saved. Returns null for pages of an organisation, whose sort
 * order isn't saved here.
 */
export const sortViewOf = (location: HomeLocation): BrowseView | null =>
  Object.hasOwn(VIEW_SORTS, location.kind) ? (location.kind as BrowseView) : null

export type SortKey = BrowseSort['key']
export const offeredSorts = (view: BrowseView): readonly SortKey[] => VIEW_SORTS[view]

/**
 * Returns the sort order of a location. This is the user's choice, or the default if the user hasn't chosen an order or
 * the chosen order is no longer available.
 */
export function savedOrDefaultSort(location: HomeLocation, prefs: WorkspacePrefs | null): BrowseSort {
  const view = sortViewOf(location) ?? 'drafts'
  const chosen = prefs?.browse.sorts?.[view]
  if (chosen && offeredSorts(view).includes(chosen.key)) return chosen
  return { key: VIEW_SORTS[view][0], order: 'default' }
}

/**
 * Returns the sort order after a click on a column's heading, or null if the location can't be sorted by this column.
 */
export function sortAfterHeaderClick(view: BrowseView, sort: BrowseSort, column: string): BrowseSort | null {
  const isName = column === 'name'
  if (isName === (sort.key === 'alphabetical'))
    return { key: sort.key, order: sort.order === 'default' ? 'reversed' : 'default' }
  const offered = offeredSorts(view)
  const key = isName ? 'alphabetical' : offered.includes('last-modified') ? 'last-modified' : offered[0]
  return key && offered.includes(key) ? { key, order: 'default' } : null
}

/** Returns the id of the folder in which new files are created, or null for Drafts. */
export const folderForNewFiles = (location: HomeLocation): string | null =>
  location.kind === 'folder' ? location.folderId : null
