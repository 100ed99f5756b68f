/** Opens files, prototypes and recently closed tabs in a window. */
import type { OpenedTab } from '../../shared/bridge.ts'
import type { LinkedPosition } from '../../shared/shared-link.ts'
import { HOME_TAB_ID } from '../../shared/tabs.ts'
import { type ClosedTab, haveSameContent } from './state.ts'
import type { TabManager } from './tab-manager.ts'

const MAX_REOPEN_TRIES = 20

export interface OpenRequest {
  fileKey: string
  title?: string
  background?: boolean
  /** The layer, comment or version to show first. */
  place?: LinkedPosition
  /**
   * Whether a program opens the file, not the user. The window then isn't brought to the front, because the user may be
   * typing elsewhere.
   */
  unasked?: boolean
}

/**
 * Opens a file in a tab. A file has only one tab in the whole application: if any window has it open, that tab is shown
 * instead.
 */
export function openFile(
  tabs: TabManager,
  request: OpenRequest,
  requestedAt = Date.now(),
  replacedTabId?: string,
): OpenedTab {
  const { fileKey, title, background = false, place, unasked = false } = request
  const other = tabs.findInOtherWindow(fileKey)
  if (other) {
    if (replacedTabId && tabs.tab(replacedTabId)?.kind === 'new-tab')
      tabs.dispatch({ type: 'close', ids: [replacedTabId] })
    if (!background && unasked) other.tabs.dispatch({ type: 'activate', id: other.tab.id, at: requestedAt })
    else if (!background) other.tabs.bringForward(other.tab.id)
    if (place) other.tabs.land(other.tab.id, place)
    return { tabId: other.tab.id, existing: true }
  }
  const find = () => tabs.state.tabs.find((tab) => haveSameContent(tab, { kind: 'file', fileKey }))
  const existing = find() !== undefined
  tabs.openRequest = { at: requestedAt, fileKey }
  tabs.dispatch({ type: 'open', fileKey, title, background, replace: replacedTabId, at: Date.now() })
  const tab = find()
  if (!tab) return { tabId: HOME_TAB_ID, existing }
  if (place) tabs.land(tab.id, place)
  if (!existing && !title) void tabs.files.refreshTabTitles(fileKey)
  return { tabId: tab.id, existing }
}

export function openPrototype(
  tabs: TabManager,
  request: { fileKey: string; pageId: string; startNodeId?: string; title?: string },
): OpenedTab {
  const wanted = { kind: 'prototype', ...request } as const
  const find = () => tabs.state.tabs.find((tab) => haveSameContent(tab, wanted))
  const existing = find() !== undefined
  const file = tabs.state.tabs.find((tab) => tab.kind === 'file' && tab.fileKey === request.fileKey)
  tabs.dispatch({ type: 'open', ...wanted, title: request.title ?? file?.title, at: Date.now() })
  return { tabId: find()?.id ?? HOME_TAB_ID, existing }
}

export async function createAndOpenFile(
  tabs: TabManager,
  options: { name?: string; folderId?: string | null; editorType?: 'buzz'; replace?: string } = {},
) {
  const requestedAt = Date.now()
  const { name, folderId = null, editorType, replace } = options
  const making = tabs.needs.store.client.workspace.createFile({
    ...(name ? { name } : {}),
    folderId,
    ...(editorType ? { editorType } : {}),
  })
  const opening = making.then((file) => {
    const { tabId } = openFile(tabs, { fileKey: file.fileKey, title: file.name }, requestedAt, replace)
    return { fileKey: file.fileKey, tabId }
  })
  tabs.ctl.win.holdInputUntil(opening)
  return opening
}

/** Returns the closed tabs that menus offer to reopen. Files that another window has open by now are left out. */
export const listRecentlyClosed = (tabs: TabManager | undefined): ClosedTab[] =>
  tabs?.state.closed.filter(({ kind, fileKey }) => kind !== 'file' || !tabs.findInOtherWindow(fileKey)) ?? []

const lastReopen = new WeakMap<TabManager, Promise<void>>()

/**
 * Reopens the most recently closed tab whose file still exists. Repeated calls run one after another, so that each
 * reopens a different tab.
 */
export function reopenLastClosedTab(tabs: TabManager): Promise<void> {
  const next = (lastReopen.get(tabs) ?? Promise.resolve()).then(() => reopenNewestClosedTab(tabs))
  lastReopen.set(
    tabs,
    next.catch(() => {}),
  )
  return next
}

async function reopenNewestClosedTab(tabs: TabManager) {
  for (let tries = 0; tries < MAX_REOPEN_TRIES; tries++) {
    const newest = tabs.state.closed[0]
    if (!newest) return
    if (newest.fileKey && (await tabs.files.state(newest.fileKey)) === 'gone') {
      tabs.dispatch({ type: 'drop-file', fileKey: newest.fileKey })
      continue
    }
    if (newest !== tabs.state.closed[0]) return
    if (showIfOpenInOtherWindow(tabs, newest)) return
    return tabs.dispatch({ type: 'reopen', at: Date.now() })
  }
}

function showIfOpenInOtherWindow(tabs: TabManager, closedTab: ClosedTab): boolean {
  const other = closedTab.kind === 'file' ? tabs.findInOtherWindow(closedTab.fileKey) : undefined
  if (!other) return false
  tabs.dispatch({ type: 'forget-closed', fileKey: closedTab.fileKey })
  other.tabs.bringForward(other.tab.id)
  return true
}

export async function reopenClosedTab(tabs: TabManager, closedTab: ClosedTab) {
  if (closedTab.fileKey && (await tabs.files.state(closedTab.fileKey)) === 'gone') {
    return tabs.dispatch({ type: 'drop-file', fileKey: closedTab.fileKey })
  }
  if (!showIfOpenInOtherWindow(tabs, closedTab)) tabs.dispatch({ type: 'open', ...closedTab, at: Date.now() })
}
