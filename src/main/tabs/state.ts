/** The tabs of a window as plain data, and the functions that keep them in a valid order. */
import { randomBytes } from 'node:crypto'
import { type GroupColor, HOME_TAB_ID, type TabKind, type TabStatus } from '../../shared/tabs.ts'

export const MAX_CLOSED_TABS = 25
export const MAX_GROUP_NAME = 50
/** Stored title of new-tab pages. The title that the user sees is translated. */
export const NEW_TAB_TITLE = 'New tab'

export interface TabRecord {
  id: string
  kind: TabKind
  /** Empty for tabs that don't show a file, such as new-tab pages. */
  fileKey: string
  title: string
  status: TabStatus
  /** Id of the page that a prototype shows. */
  pageId?: string
  /** The frame that a prototype starts with. */
  startNodeId?: string
  pinned?: true
  groupId?: string
  /** When the tab last came to the front, in ms since 1970. */
  viewedAt?: number
  /** Id of the tab that is shown next to this one in a split view. */
  splitWith?: string
}

export interface TabGroup {
  id: string
  /** Used in the name of a group that the user hasn't named, such as "Group 2". */
  number: number
  name: string
  color: GroupColor
}

export type ClosedTab = Pick<TabRecord, 'kind' | 'fileKey' | 'title' | 'pageId' | 'startNodeId'>

export interface TabsState {
  tabs: TabRecord[]
  /** Id of the front tab, or `HOME_TAB_ID`. */
  active: string
  /** Recently closed tabs, newest first. */
  closed: ClosedTab[]
  groups?: TabGroup[]
}

export const emptyTabs = (): TabsState => ({ tabs: [], active: HOME_TAB_ID, closed: [] })

export const newTabId = () => randomBytes(6).toString('hex')
export const isTabId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{12}$/.test(value)

/** Whether a tab shows a page of the application instead of a file. Such tabs never have unsaved work. */
export const isPageTab = (tab: Pick<TabRecord, 'kind'>) => tab.kind === 'new-tab' || tab.kind === 'developer'

export function prototypeFieldsOf(tab: Pick<TabRecord, 'kind' | 'pageId' | 'startNodeId'>) {
  if (tab.kind !== 'prototype') return {}
  return {
    ...(tab.pageId ? { pageId: tab.pageId } : {}),
    ...(tab.startNodeId ? { startNodeId: tab.startNodeId } : {}),
  }
}

type TabIdentity = Pick<TabRecord, 'kind' | 'fileKey' | 'pageId' | 'startNodeId'>

/** Whether two tabs show the same content. New-tab pages are always different from each other. */
export const haveSameContent = (a: TabIdentity, b: TabIdentity) =>
  a.kind !== 'new-tab' &&
  a.kind === b.kind &&
  a.fileKey === b.fileKey &&
  (a.kind !== 'prototype' || (a.pageId === b.pageId && (a.startNodeId ?? '') === (b.startNodeId ?? '')))

export const groupsOf = (state: TabsState): TabGroup[] => state.groups ?? []

export function findSplitPartner(state: TabsState, tabId: string): TabRecord | undefined {
  const tab = state.tabs.find((one) => one.id === tabId)
  const other = tab?.splitWith && state.tabs.find((one) => one.id === tab.splitWith)
  return other && other.splitWith === tabId && !other.pinned && !tab.pinned ? other : undefined
}

const withoutField = <K extends keyof TabRecord>(tab: TabRecord, key: K): TabRecord => {
  const { [key]: _, ...rest } = tab
  return rest as TabRecord
}

/**
 * Puts the tabs in a valid order and returns the new state. Returns the same object if nothing changes.
 * - Pinned tabs come first and are in no group.
 * - The tabs of a group or a split view are next to each other.
 * - Empty groups are removed.
 */
export function normalizeTabs(state: TabsState): TabsState {
  const groupIds = new Set(groupsOf(state).map((group) => group.id))
  let tabs = state.tabs.map((tab) => {
    let next = tab
    if (tab.splitWith !== undefined && !findSplitPartner(state, tab.id))
      next = withoutField(next, 'splitWith')
    if (tab.groupId !== undefined && (tab.pinned || !groupIds.has(tab.groupId)))
      next = withoutField(next, 'groupId')
    return next
  })

  // if the two halves of a split view are in different groups, move the second half to the group of the first
  const seen = new Map<string, TabRecord>()
  tabs = tabs.map((tab) => {
    const first = tab.splitWith === undefined ? undefined : seen.get(tab.splitWith)
    let next = tab
    if (first && first.groupId !== tab.groupId) {
      next = first.groupId === undefined ? withoutField(tab, 'groupId') : { ...tab, groupId: first.groupId }
    }
    seen.set(tab.id, next)
    return next
  })

  const placed = new Set<TabRecord>()
  const byId = new Map(tabs.map((tab) => [tab.id, tab]))
  const place = (tab: TabRecord) => {
    if (placed.has(tab)) return
    placed.add(tab)
    const partner = tab.splitWith === undefined ? undefined : byId.get(tab.splitWith)
    if (partner) placed.add(partner)
  }
  for (const tab of tabs) if (tab.pinned) place(tab)
  for (const tab of tabs) {
    if (placed.has(tab)) continue
    if (tab.groupId === undefined) place(tab)
    else for (const member of tabs) if (member.groupId === tab.groupId) place(member)
  }

  const order = [...placed]
  const used = new Set(order.map((tab) => tab.groupId))
  const groups = groupsOf(state).filter((group) => used.has(group.id))
  const sameTabs = order.every((tab, index) => tab === state.tabs[index])
  if (
    sameTabs &&
    groups.length === groupsOf(state).length &&
    (state.groups === undefined || groups.length > 0)
  ) {
    return state
  }
  const { groups: _, ...rest } = state
  return {
    ...rest,
    tabs: sameTabs ? state.tabs : order,
    ...(groups.length > 0 ? { groups } : {}),
  }
}
