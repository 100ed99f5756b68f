import type { BrowseSort } from './records.ts'

export const FOLDER_COLORS = [
  'none',
  'gray',
  'red',
  'orange',
  'yellow',
  'green',
  'teal',
  'blue',
  'purple',
  'pink',
] as const
export type FolderColor = (typeof FOLDER_COLORS)[number]

/** How deeply folders can be nested. */
export const MAX_FOLDER_DEPTH = 10

type SortKey = BrowseSort['key']

/**
 * The sort orders that each view of the home screen offers. The first is the default. The user's choice is remembered
 * separately for each view.
 */
export const VIEW_SORTS = {
  recents: ['last-viewed', 'last-modified', 'date-created', 'alphabetical'],
  drafts: ['last-modified', 'last-viewed', 'date-created', 'alphabetical'],
  folders: ['alphabetical', 'last-modified', 'date-created'],
  folder: ['last-modified', 'last-viewed', 'date-created', 'alphabetical'],
  starred: ['last-viewed', 'last-modified', 'date-created', 'alphabetical'],
  search: ['last-modified', 'last-viewed', 'date-created', 'alphabetical'],
  trash: ['date-trashed', 'last-modified', 'alphabetical'],
} as const satisfies Record<string, SortKey[]>
export type BrowseView = keyof typeof VIEW_SORTS

/** Converts a text to the form in which searches compare names: without accents and in lower case. */
export function normalizeForSearch(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .toLowerCase()
    .replaceAll('ı', 'i')
}
