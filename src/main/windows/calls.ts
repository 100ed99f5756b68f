import { navCalls } from '../../shared/calls/nav.ts'
import { tabCalls } from '../../shared/calls/tabs.ts'
import { isFileKey } from '../../shared/store/index.ts'
import { registerCallHandlers, textUpTo, throwRefusal } from '../calls.ts'
import type { Channels, View } from '../platform/types.ts'
import type { Appearance } from '../settings/appearance.ts'
import { showGroupMenu, showTabListMenu, showTabMenu } from '../tabs/menus.ts'
import { createAndOpenFile, openFile, openPrototype, reopenLastClosedTab } from '../tabs/open-tabs.ts'
import type { TabManager } from '../tabs/tab-manager.ts'
import type { Views } from '../views.ts'
import type { WindowController } from './controller.ts'
import type { Windows } from './windows.ts'

interface TabCallServices {
  windows: Windows
  look: Appearance
  /** Shows the main menu at a point of the window. */
  popupMenu(tabs: TabManager, x: number, y: number): Promise<void>
}

/** Handles the calls with which the tab strip and Home control the tabs of their window. */
export function registerTabCalls(channels: Channels, { windows, look, popupMenu }: TabCallServices): void {
  /**
   * Runs a handler with the window of the calling view. Calls from a view whose window has closed are
   * ignored.
   */
  const inWindow =
    <Given>(run: (window: WindowController, given: Given) => unknown) =>
    (given: Given, view: View): void => {
      const window = windows.findWindowOf(view)
      if (window) void run(window, given)
    }

  registerCallHandlers(channels, tabCalls, {
    get: (_none, view) => windows.requireWindowOf(view).tabs.snapshot(),
    activate: inWindow(({ tabs }, { tabId }) =>
      tabs.dispatch({ type: 'activate', id: tabId, at: Date.now() }),
    ),
    reopen: inWindow(({ tabs }) => reopenLastClosedTab(tabs)),
    close: inWindow(({ tabs }, { tabId }) => tabs.saver.saveAndCloseTabs([tabId])),
    move: inWindow(({ tabs }, { tabId, index }) =>
      tabs.dispatch({ type: 'move', id: tabId, index: index - 1 }),
    ),
    newTab: inWindow(({ tabs }) => tabs.newTab()),
    renameGroup: inWindow(({ tabs }, { groupId, name }) =>
      tabs.dispatch({ type: 'group-set', groupId, name: name.trim() }),
    ),
    listMenu: inWindow(({ tabs }, { x, y }) => showTabListMenu(tabs, x, y)),
    groupMenu: inWindow(({ tabs }, { groupId, x, y }) => showGroupMenu(tabs, groupId, x, y)),
    contextMenu: inWindow(({ tabs }, { tabId, x, y }) => showTabMenu(tabs, tabId, x, y)),
    mainMenu: inWindow(({ tabs }, { x, y }) =>
      popupMenu(tabs, Math.round(x * look.zoom), Math.round(y * look.zoom)),
    ),
    hover: inWindow(({ preview }, { tabId, x, keyboard }) =>
      preview.handleTabHover(tabId || null, x, keyboard),
    ),
  })
}

const isNodeId = (value: unknown): value is string => typeof value === 'string' && /^\d+:\d+$/.test(value)

/** Handles the calls with which pages open files, prototypes and Home in tabs of their window. */
export function registerNavigationCalls(
  channels: Channels,
  { windows, views }: { windows: Windows; views: Views },
): void {
  /**
   * If the view is a new-tab page, returns the id of its tab, which the opened file will reuse. Other pages keep their
   * tab.
   */
  const replaced = (view: View) =>
    view.role === 'home' && view !== windows.requireWindowOf(view).tabs.home
      ? (views.infoOf(view)?.tabId ?? undefined)
      : undefined

  registerCallHandlers(channels, navCalls, {
    openFile({ fileKey, background, ...given }, view) {
      if (!isFileKey(fileKey)) return throwRefusal('nav:openFile', 'not a file key')
      const wanted = {
        nodeId: textUpTo(given.nodeId, 64) ?? undefined,
        commentId: textUpTo(given.commentId, 64) ?? undefined,
        versionId: textUpTo(given.versionId, 64) ?? undefined,
      }
      // without a target, a tab that is already open keeps its current location in the file
      const place = Object.values(wanted).some(Boolean) ? wanted : undefined
      const title = textUpTo(given.title, 300) ?? undefined
      const { tabs } = windows.requireWindowOf(view)
      return openFile(tabs, { fileKey, title, background, place }, Date.now(), replaced(view))
    },
    newFile: ({ name, folderId, editorType }, view) =>
      createAndOpenFile(windows.requireWindowOf(view).tabs, {
        name: textUpTo(name, 300) ?? undefined,
        folderId: textUpTo(folderId, 100),
        editorType,
        replace: replaced(view),
      }),
    openPrototype({ fileKey, pageId, startNodeId, title }, view) {
      if (!isFileKey(fileKey)) return throwRefusal('nav:openPrototype', 'not a file key')
      if (!isNodeId(pageId)) return throwRefusal('nav:openPrototype', 'not a page')
      const start = isNodeId(startNodeId) ? { startNodeId } : {}
      const { tabs } = windows.requireWindowOf(view)
      return openPrototype(tabs, { fileKey, pageId, ...start, title: textUpTo(title, 300) ?? undefined })
    },
    goHome: ({ revealFileKey }, view) =>
      windows.findWindowOf(view)?.tabs.goHome(isFileKey(revealFileKey) ? revealFileKey : undefined),
    openDeveloper: (_none, view) => windows.findWindowOf(view)?.tabs.openDeveloper(),
  })
}
