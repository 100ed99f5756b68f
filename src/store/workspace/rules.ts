/*
 * Checks workspace input of unknown type and builds the records and preferences that a workspace
 * starts with. The checking functions either return a usable value or throw a `StoreError` of kind
 * 'invalid', while the yes-or-no tests leave the reaction to the caller. Builders take the time as
 * an argument instead of reading the clock, and they don't check names or ids, so checks must come
 * first. Nothing is saved here, and no state is kept between calls.
 */
import { t } from '../../shared/i18n/index.ts'
import {
  type BrowseSort,
  type BrowseSortKey,
  type EditorType,
  type FileMeta,
  type FileSpace,
  FOLDER_COLORS,
  type FolderRecord,
  StoreError,
  VIEW_SORTS,
  type WorkspacePrefs,
  type WorkspaceRecord,
} from '../../shared/store/index.ts'

/**
 * Lacks 'date-trashed', which `checkSorts` accepts in addition.
 */
export const BROWSE_SORT_KEYS: readonly BrowseSortKey[] = [
  'last-viewed',
  'last-modified',
  'alphabetical',
  'date-created',
]
const LONGEST_NAME = 512
const LONGEST_TEAM_NAME = 100

export const invalidInputError = (message: string) => new StoreError('invalid', message)

/** Checks a name and returns it without surrounding spaces. `itemKind` names the item in the error message. */
export function checkName(name: unknown, itemKind: string): string {
  if (typeof name !== 'string') throw invalidInputError(`a ${itemKind} name must be a string`)
  const trimmed = name.trim()
  if (!trimmed) throw invalidInputError(`a ${itemKind} name can't be empty`)
  // Measured after trimming, in UTF-16 units: 512 letters between spaces pass, but many emoji
  // count as two.
  if (trimmed.length > LONGEST_NAME)
    throw invalidInputError(`a ${itemKind} name is at most ${LONGEST_NAME} characters`)
  return trimmed
}

/** Returns the name of a new file, which is "Untitled" if none is given. */
export const checkNewFileName = (name: unknown): string =>
  typeof name === 'string' && name.trim() ? checkName(name, 'file') : t('Untitled')

/**
 * A value that isn't a string is treated like an empty one, so both give the same error.
 */
export function checkTeamName(name: unknown): string {
  const trimmed = typeof name === 'string' ? name.trim() : ''
  if (!trimmed) throw invalidInputError("a team name can't be empty")
  if (trimmed.length > LONGEST_TEAM_NAME) {
    throw invalidInputError(`a team name is at most ${LONGEST_TEAM_NAME} characters`)
  }
  return trimmed
}

export function checkFolderColor(color: unknown): string {
  if (!(FOLDER_COLORS as readonly unknown[]).includes(color))
    throw invalidInputError(`bad folder color ${color}`)
  return color as string
}

/**
 * One bad entry rejects the whole object. The result is built anew from `key` and `order`, so
 * other properties of an entry are dropped.
 */
export function checkSorts(sorts: unknown): Record<string, BrowseSort> {
  if (typeof sorts !== 'object' || sorts === null || Array.isArray(sorts))
    throw invalidInputError('bad sorts')
  const checked: Record<string, BrowseSort> = {}
  for (const [view, sort] of Object.entries(sorts as Record<string, Partial<BrowseSort> | null>)) {
    // `Object.hasOwn` keeps out inherited names such as 'toString'. An entry that is null fails at
    // the key instead of crashing.
    const fits =
      Object.hasOwn(VIEW_SORTS, view) &&
      [...BROWSE_SORT_KEYS, 'date-trashed'].includes(sort?.key as string) &&
      (sort?.order === 'default' || sort?.order === 'reversed')
    if (!fits) throw invalidInputError(`bad sort for ${view}`)
    checked[view] = { key: sort!.key as BrowseSort['key'], order: sort!.order as BrowseSort['order'] }
  }
  return checked
}

export function isSpaceId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{1,64}$/.test(value)
}

/**
 * Unknown values become 'design' and raise no error.
 */
export function cleanEditorType(value: unknown): EditorType {
  return value === 'buzz' ? 'buzz' : 'design'
}

/**
 * Two missing spaces are the same, even if one is null and the other undefined. A missing space
 * never equals an existing one.
 */
export function isSameSpace(a: FileSpace | null | undefined, b: FileSpace | null | undefined): boolean {
  if (!a || !b) return !a && !b
  return a.orgId === b.orgId && a.key === b.key && a.teamId === b.teamId && a.projectId === b.projectId
}

const CHARACTERS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const KEY_LENGTH = 22

function randomCharacters(length: number): string {
  let text = ''
  // About 3% of bytes are skipped, so twice the needed number nearly always suffices; otherwise
  // the loop draws again. Byte 247 gives index 61, the last character.
  while (text.length < length) {
    for (const byte of crypto.getRandomValues(new Uint8Array(length * 2))) {
      // skip bytes from 248, the largest multiple of 62 in a byte; otherwise some characters would be more frequent
      if (byte < 248 && text.length < length) text += CHARACTERS[byte % 62]
    }
  }
  return text
}

export const newFileKey = () => randomCharacters(KEY_LENGTH)
export const newId = () => randomCharacters(16)

/**
 * Without the `g` flag, `test` keeps no position between calls, so the shared expression is safe
 * to reuse.
 */
const FOLDER_ID = /^[0-9A-Za-z_-]{1,64}$/
export const isFolderId = (value: unknown): value is string =>
  typeof value === 'string' && FOLDER_ID.test(value)

export function newFileRecord(
  fileKey: string,
  name: string,
  folderId: string | null,
  now: number,
  editorType: EditorType = 'design',
): FileMeta {
  return {
    fileKey,
    name,
    editorType,
    folderId,
    createdAt: now,
    updatedAt: now,
    trashedAt: null,
    thumbnail: null,
    enabledLibraries: [],
    library: { status: 'none', latestVersion: null },
    importedFrom: null,
    _clk: {},
  }
}

export const newFolderRecord = (id: string, now = 0): FolderRecord => ({
  id,
  name: 'Untitled',
  parentId: null,
  color: 'none',
  createdAt: now,
  updatedAt: now,
  trashedAt: null,
  _clk: {},
})

/**
 * Each call draws a new `wid`, so calling it twice makes two different workspaces.
 */
export function newWorkspaceRecord(now: number, teamName = 'My team'): WorkspaceRecord {
  return {
    wid: newId(),
    formatVersion: 1,
    teamName,
    createdAt: now,
    defaultLibraries: [],
    ownerUid: null,
    _clk: {},
  }
}

/**
 * Returns new objects on each call, so changing one result can't alter the defaults of another.
 */
export function defaultPrefs(): WorkspacePrefs {
  return {
    recents: [],
    viewedAt: {},
    starred: { files: [], folders: [] },
    browse: { layout: 'grid', sort: 'last-viewed', space: 'local', sorts: {} },
  }
}

/** Returns a folder and all its parents, innermost first. If damaged records form a loop, the list ends there. */
export function folderWithAncestors(
  folders: ReadonlyMap<string, FolderRecord>,
  id: string | null,
): FolderRecord[] {
  const path: FolderRecord[] = []
  // If A lies in B and B in A, starting at A gives [A, B] and stops when A returns. An unknown id
  // or parent also ends the list. `includes` compares objects, not ids.
  for (let at = id === null ? undefined : folders.get(id); at && !path.includes(at); ) {
    path.push(at)
    at = at.parentId === null ? undefined : folders.get(at.parentId)
  }
  return path
}
