/** A window's tabs as plain data, and their normal form. */
import { randomBytes } from 'node:crypto'
import { type GroupColor, HOME, type TabKind, type TabStatus } from '../../shared/tabs.ts'

export const MAX_CLOSED = 25
export const MAX_GROUP_NAME = 50
/** The title that a new-tab tab carries; what people read is translated from its kind. */
export const NEW_TAB = 'New tab'

export interface TabRecord {
  id: string
  kind: TabKind
  /** Empty for a new-tab tab. */
  fileKey: string
  title: string
  status: TabStatus
  /** A prototype's page and the screen it starts with. */
  pageId?: string
  startNodeId?: string
  pinned?: true
  groupId?: string
  /** When the tab last came to the front, epoch ms. */
  viewedAt?: number
  /** The other half of its split. */
  splitWith?: string
}

export interface TabGroup {
  id: string
  /** An unnamed group is called "Group {number}". */
  number: number
  name: string
  color: GroupColor
}

export type ClosedTab = Pick<TabRecord, 'kind' | 'fileKey' | 'title' | 'pageId' | 'startNodeId'>

export interface TabsState {
  tabs: TabRecord[]
  /** A tab's id, or `HOME`. */
  active: string
  /** Newest first. */
  closed: ClosedTab[]
  groups?: TabGroup[]
}

export const emptyTabs = (): TabsState => ({ tabs: [], active: HOME, closed: [] })

export const newTabId = () => randomBytes(6).toString('hex')
export const idOk = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{12}$/.test(value)

/** New-tab and developer tabs are pages of Home's kind: nothing in them can be lost. */
export const isPageTab = (tab: Pick<TabRecord, 'kind'>) => tab.kind === 'new-tab' || tab.kind === 'developer'

export function placeOf(tab: Pick<TabRecord, 'kind' | 'pageId' | 'startNodeId'>) {
  if (tab.kind !== 'prototype') return {}
  return {
    ...(tab.pageId ? { pageId: tab.pageId } : {}),
    ...(tab.startNodeId ? { startNodeId: tab.startNodeId } : {}),
  }
}

type Identity = Pick<TabRecord, 'kind' | 'fileKey' | 'pageId' | 'startNodeId'>

/** Two new-tab tabs are never the same one. */
export const sameTab = (a: Identity, b: Identity) =>
  a.kind !== 'new-tab' &&
  a.kind === b.kind &&
  a.fileKey === b.fileKey &&
  (a.kind !== 'prototype' || (a.pageId === b.pageId && (a.startNodeId ?? '') === (b.startNodeId ?? '')))

export const groupsOf = (state: TabsState): TabGroup[] => state.groups ?? []

export function splitPartner(state: TabsState, id: string): TabRecord | undefined {
  const tab = state.tabs.find((one) => one.id === id)
  const other = tab?.splitWith && state.tabs.find((one) => one.id === tab.splitWith)
  return other && other.splitWith === id && !other.pinned && !tab.pinned ? other : undefined
}

const without = <K extends keyof TabRecord>(tab: TabRecord, key: K): TabRecord => {
  const { [key]: _, ...rest } = tab
  return rest as TabRecord
}

/**
 * The state in its normal form: splits are mutual and stand side by side, pinned tabs come first and in no
 * group, the tabs of a group stand together, and no group is empty. The same object when nothing changes.
 */
export function arrange(state: TabsState): TabsState {
  const groupIds = new Set(groupsOf(state).map((group) => group.id))
  let tabs = state.tabs.map((tab) => {
    let next = tab
    if (tab.splitWith !== undefined && !splitPartner(state, tab.id)) next = without(next, 'splitWith')
    if (tab.groupId !== undefined && (tab.pinned || !groupIds.has(tab.groupId)))
      next = without(next, 'groupId')
    return next
  })

  // the later half of a split follows the earlier one into its group
  const seen = new Map<string, TabRecord>()
  tabs = tabs.map((tab) => {
    const first = tab.splitWith === undefined ? undefined : seen.get(tab.splitWith)
    let next = tab
    if (first && first.groupId !== tab.groupId) {
      next = first.groupId === undefined ? without(tab, 'groupId') : { ...tab, groupId: first.groupId }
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
