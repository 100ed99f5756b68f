/** The places of the file browser, and what each lists. */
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

/** What the store is asked for; null where a place lists no files of its own. */
export function fileQuery(location: HomeLocation): FileQuery | null {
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

/** Equal for the same place. */
export const locationKey = (location: HomeLocation): string => JSON.stringify(location)

/** Under which name a place remembers its order; organisations' places have none here. */
export const viewOf = (location: HomeLocation): BrowseView | null =>
  Object.hasOwn(VIEW_SORTS, location.kind) ? (location.kind as BrowseView) : null

export type SortKey = BrowseSort['key']
export const offeredSorts = (view: BrowseView): readonly SortKey[] => VIEW_SORTS[view]

/** The order a place is shown in: the chosen one while the place still offers it. */
export function sortOf(location: HomeLocation, prefs: WorkspacePrefs | null): BrowseSort {
  const view = viewOf(location) ?? 'drafts'
  const chosen = prefs?.browse.sorts?.[view]
  if (chosen && offeredSorts(view).includes(chosen.key)) return chosen
  return { key: VIEW_SORTS[view][0], order: 'default' }
}

/** The order after a click on a column's heading, or null when it stays as it is. */
export function columnSort(view: BrowseView, sort: BrowseSort, column: string): BrowseSort | null {
  const isName = column === 'name'
  if (isName === (sort.key === 'alphabetical'))
    return { key: sort.key, order: sort.order === 'default' ? 'reversed' : 'default' }
  const offered = offeredSorts(view)
  const key = isName ? 'alphabetical' : offered.includes('last-modified') ? 'last-modified' : offered[0]
  return key && offered.includes(key) ? { key, order: 'default' } : null
}

/** Where new files and folders of a place go: null for Drafts and for the top level. */
export const newFileFolder = (location: HomeLocation): string | null =>
  location.kind === 'folder' ? location.folderId : null
export const newFolderParent = newFileFolder
