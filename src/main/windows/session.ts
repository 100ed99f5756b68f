/** Reads the session file. It stores which windows and tabs were open, so that the next launch can restore them. */

import { isObject } from '../../shared/json.ts'
import { isFileKey } from '../../shared/store/index.ts'
import { GROUP_COLORS, type GroupColor, HOME_TAB_ID, type TabKind } from '../../shared/tabs.ts'
import type { DataFolder } from '../data-folder.ts'
import {
  type ClosedTab,
  emptyTabs,
  groupsOf,
  haveSameContent,
  isTabId,
  MAX_CLOSED_TABS,
  MAX_GROUP_NAME,
  NEW_TAB_TITLE,
  newTabId,
  normalizeTabs,
  prototypeFieldsOf,
  type TabGroup,
  type TabRecord,
  type TabsState,
} from '../tabs/state.ts'

export interface Bounds {
  x?: number
  y?: number
  width: number
  height: number
}

export interface WindowSession {
  /** "main" for the first window; "w" and a random id for all others. */
  id: string
  /**
   * The window's position and size. If the window was maximised, minimised or in full screen, these are the values from
   * before.
   */
  bounds: Bounds
  maximized: boolean
  fullScreen: boolean
  tabs: SavedTab[]
  activeTabId: string
  closed: ClosedTab[]
  groups?: TabGroup[]
}
export type SavedTab = Omit<TabRecord, 'status'>

/**
 * Leaves out `status`, because `restoreTabs` gives each tab the status `discarded` anyway.
 * `groups` is absent rather than empty when there are none. The window controller stores `active`
 * as `activeTabId` and maps it back before it calls `restoreTabs`.
 */
export function toSavedTabs(state: TabsState) {
  const tabs = state.tabs.map(({ status: _, ...tab }): SavedTab => tab)
  const groups = groupsOf(state)
  return { tabs, active: state.active, closed: state.closed, ...(groups.length > 0 ? { groups } : {}) }
}

const KINDS: readonly TabKind[] = ['file', 'prototype', 'new-tab', 'developer']

/**
 * Only files and prototypes need a valid file key; the other two kinds pass without one.
 */
function isValidTab(value: unknown): value is Record<string, unknown> & { kind: TabKind } {
  if (!isObject(value) || !KINDS.includes(value.kind as TabKind)) return false
  return value.kind === 'new-tab' || value.kind === 'developer' || isFileKey(value.fileKey)
}

const parseNodeId = (value: unknown) =>
  typeof value === 'string' && /^\d+:\d+$/.test(value) ? value : undefined
const parseTitle = (value: unknown) => (typeof value === 'string' ? value.slice(0, 300) : '')

/**
 * Expects a value that has passed `isValidTab`, so `String` only satisfies the type checker here:
 * the key of a file or prototype is already known to be valid.
 */
const parseTabIdentity = (saved: Record<string, unknown> & { kind: TabKind }) => ({
  kind: saved.kind,
  fileKey: saved.kind === 'file' || saved.kind === 'prototype' ? String(saved.fileKey) : '',
  ...prototypeFieldsOf({
    kind: saved.kind,
    pageId: parseNodeId(saved.pageId),
    startNodeId: parseNodeId(saved.startNodeId),
  }),
})

/**
 * Of several groups with the same id, the first is kept. Anything but an array gives no groups.
 */
function restoreGroups(saved: unknown): TabGroup[] {
  const groups: TabGroup[] = []
  for (const group of Array.isArray(saved) ? saved : []) {
    if (!isObject(group) || !isTabId(group.id) || groups.some(({ id }) => id === group.id)) continue
    // A missing or invalid number becomes the group's place among those kept so far: with two
    // groups already restored, the next gets 3.
    const number =
      Number.isInteger(group.number) && (group.number as number) > 0
        ? (group.number as number)
        : groups.length + 1
    // An unknown colour is replaced by one chosen from the number. Numbers start at 1, so group 1
    // takes the first colour, and the remainder starts over after the last.
    const color = GROUP_COLORS.includes(group.color as GroupColor)
      ? (group.color as GroupColor)
      : GROUP_COLORS[(number - 1) % GROUP_COLORS.length]!
    const name = typeof group.name === 'string' ? group.name.slice(0, MAX_GROUP_NAME) : ''
    groups.push({ id: group.id, number, name, color })
  }
  return groups
}

/** Rebuilds a window's tabs from the session file. Invalid and duplicate entries are dropped. */
export function restoreTabs(saved: unknown): TabsState {
  if (!isObject(saved)) return emptyTabs()
  const groups = restoreGroups(saved.groups)
  const tabs: TabRecord[] = []
  for (const tab of Array.isArray(saved.tabs) ? saved.tabs : []) {
    if (!isValidTab(tab)) continue
    const own = parseTabIdentity(tab)
    // The comparison covers only the tabs kept so far, so the earliest of several equal tabs
    // survives.
    if (tabs.some((kept) => haveSameContent(kept, own))) continue
    // Ids must be unique within the window, so a tab whose id is malformed or already taken gets a
    // new one.
    const kept: TabRecord = {
      id: isTabId(tab.id) && !tabs.some(({ id }) => id === tab.id) ? tab.id : newTabId(),
      ...own,
      title: tab.kind === 'new-tab' ? NEW_TAB_TITLE : parseTitle(tab.title),
      status: 'discarded',
    }
    if (tab.pinned === true) kept.pinned = true
    // The tab joins a group only if that group was itself restored; otherwise it would point to
    // nothing.
    if (groups.some(({ id }) => id === tab.groupId)) kept.groupId = tab.groupId as string
    if (Number.isFinite(tab.viewedAt) && (tab.viewedAt as number) > 0) kept.viewedAt = tab.viewedAt as number
    // The partner may come later in the list, so its existence can't be checked yet. Only the form
    // of the id and a link to itself are ruled out here.
    if (isTabId(tab.splitWith) && tab.splitWith !== kept.id) kept.splitWith = tab.splitWith
    tabs.push(kept)
  }
  // Filtering comes before the cut, so invalid entries don't use up places among the
  // `MAX_CLOSED_TABS`.
  const closed = (Array.isArray(saved.closed) ? saved.closed : [])
    .filter((entry) => isValidTab(entry) && entry.kind !== 'new-tab')
    .slice(0, MAX_CLOSED_TABS)
    .map((entry): ClosedTab => ({ ...parseTabIdentity(entry), title: parseTitle(entry.title) }))
  // If the active tab was dropped above, Home becomes active.
  const active = tabs.some(({ id }) => id === saved.active) ? (saved.active as string) : HOME_TAB_ID
  return normalizeTabs({ tabs, active, closed, ...(groups.length > 0 ? { groups } : {}) })
}

/**
 * Entries of `windows` are only known to be objects. Their fields are still unchecked, so callers
 * pass them through `readSavedBounds` and `restoreTabs`.
 */
export function readSession(folder: DataFolder): { version: 1; windows: Record<string, unknown>[] } {
  const session = folder.readJson('session.json')
  if (isObject(session) && session.version === 1 && Array.isArray(session.windows)) {
    return { version: 1, windows: session.windows.filter(isObject) }
  }
  // Without a usable `session.json`, the position and size in `window.json` become a single window
  // without tabs. If its width or height isn't a number, the result is an empty list.
  const older = folder.readJson('window.json')
  if (!isObject(older) || typeof older.width !== 'number' || typeof older.height !== 'number') {
    return { version: 1, windows: [] }
  }
  const { x, y, width, height } = older
  const window = {
    id: 'main',
    bounds: { x, y, width, height },
    maximized: older.maximized === true,
    fullScreen: false,
    tabs: [],
    activeTabId: HOME_TAB_ID,
    closed: [],
  }
  return { version: 1, windows: [window] }
}
