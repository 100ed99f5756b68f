import type { GroupColor, TabKind, TabStatus } from '../tabs.ts'
import { flag, number, optional, text } from './arguments.ts'
import { defineCallGroup, typed } from './call-group.ts'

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
  /** Name of the group. If it is empty, the group is shown as "Group {number}". */
  name: string
  color: GroupColor
}

export interface TabsSnapshot {
  windowId: string
  /** All tabs of the window. Home is the first. */
  tabs: SnapshotTab[]
  /** Id of the tab that is shown, or "home". */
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

/** Calls about the tabs of the page's own window. */
export const tabCalls = defineCallGroup('tabs', ['tabbar', 'home'], {
  get: { result: typed<TabsSnapshot>() },
  activate: { note: true, args: tab },
  reopen: { note: true, from: ['home'] },
  close: { note: true, from: strip, args: tab },
  /** Moves a tab to another position. Home has index 0. */
  move: { note: true, from: strip, args: { ...tab, index: number() } },
  newTab: { note: true, from: strip },
  renameGroup: { note: true, from: strip, args: { groupId: text(), name: text() } },
  listMenu: { note: true, from: strip, args: at },
  groupMenu: { note: true, from: strip, args: { groupId: text(), ...at } },
  contextMenu: { note: true, from: strip, args: { ...tab, ...at } },
  mainMenu: { note: true, from: strip, args: at },
  /** Shows a preview card for the tab under the pointer. Without `tabId`, hides the card. */
  hover: { note: true, from: strip, args: { tabId: optional(text()), x: number(), keyboard: flag() } },
  onState: { event: typed<TabsSnapshot>() },
  onEditGroup: { from: strip, event: typed<{ groupId: string }>() },
  onPreview: { from: strip, event: typed<TabPreviewCard | null>() },
})
