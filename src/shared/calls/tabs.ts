import type { GroupColor, TabKind, TabStatus } from '../tabs.ts'
import { flag, number, optional, text } from './args.ts'
import { group, type } from './group.ts'

export interface SnapshotTab {
  id: string
  kind: TabKind | 'home'
  title: string
  status: TabStatus
  fileKey?: string
  pageId?: string
  startNodeId?: string
  pinned?: true
  groupId?: string
  viewedAt?: number
  splitWith?: string
}

export interface SnapshotGroup {
  id: string
  number: number
  /** Empty: "Group {number}". */
  name: string
  color: GroupColor
}

export interface TabsSnapshot {
  windowId: string
  /** Home first. */
  tabs: SnapshotTab[]
  /** "home" for Home. */
  activeTabId: string
  canReopen: boolean
  fullScreen: boolean
  groups: SnapshotGroup[]
}

export interface TabPreviewCard {
  tabId: string
  title: string
  kind: 'design' | 'prototype'
  image: string | null
  time: { kind: 'edited' | 'viewed'; at: number } | null
  memory: { kind: 'usage' | 'freed'; mb: number } | null
  immediate: boolean
}

const strip = ['tabbar'] as const
const tab = { tabId: text() }
const at = { x: number(), y: number() }

/** The tabs of the page's own window. */
export const tabCalls = group('tabs', ['tabbar', 'home'], {
  get: { answers: type<TabsSnapshot>() },
  activate: { note: true, takes: tab },
  reopen: { note: true, from: ['home'] },
  close: { note: true, from: strip, takes: tab },
  /** `index` counts Home as 0. */
  move: { note: true, from: strip, takes: { ...tab, index: number() } },
  newTab: { note: true, from: strip },
  renameGroup: { note: true, from: strip, takes: { groupId: text(), name: text() } },
  listMenu: { note: true, from: strip, takes: at },
  groupMenu: { note: true, from: strip, takes: { groupId: text(), ...at } },
  contextMenu: { note: true, from: strip, takes: { ...tab, ...at } },
  mainMenu: { note: true, from: strip, takes: at },
  /** No tab: the card goes. */
  hover: { note: true, from: strip, takes: { tabId: optional(text()), x: number(), keyboard: flag() } },
  onState: { tells: type<TabsSnapshot>() },
  onEditGroup: { from: strip, tells: type<{ groupId: string }>() },
  onPreview: { from: strip, tells: type<TabPreviewCard | null>() },
})
