import { tabCalls } from '../../shared/tab-calls.ts'
import { serve } from '../calls.ts'
import type { Look } from '../look.ts'
import type { Channels, View } from '../platform/types.ts'
import type { TabManager } from '../tabs/manager.ts'
import { contextMenu, groupMenu, listMenu } from '../tabs/menus.ts'
import { reopen } from '../tabs/opening.ts'
import type { WindowController } from './controller.ts'
import type { Windows } from './windows.ts'

interface StripNeeds {
  windows: Windows
  look: Look
  /** The whole menu, at a point of the window. */
  popupMenu(tabs: TabManager, x: number, y: number): Promise<void>
}

/** What the tab strip and Home ask of their window's tabs. */
export function serveTabs(channels: Channels, { windows, look, popupMenu }: StripNeeds): void {
  /** Nothing is done for a view whose window has gone. */
  const inWindow =
    <Given>(run: (window: WindowController, given: Given) => unknown) =>
    (given: Given, view: View): void => {
      const window = windows.of(view)
      if (window) void run(window, given)
    }

  serve(channels, tabCalls, {
    get(_none, view) {
      const window = windows.of(view)
      if (!window) throw new Error('tabs:get: not a view')
      return window.tabs.snapshot()
    },
    activate: inWindow(({ tabs }, { tabId }) =>
      tabs.dispatch({ type: 'activate', id: tabId, at: Date.now() }),
    ),
    reopen: inWindow(({ tabs }) => reopen(tabs)),
    close: inWindow(({ tabs }, { tabId }) => tabs.keeping.close([tabId])),
    move: inWindow(({ tabs }, { tabId, index }) =>
      tabs.dispatch({ type: 'move', id: tabId, index: index - 1 }),
    ),
    newTab: inWindow(({ tabs }) => tabs.newTab()),
    renameGroup: inWindow(({ tabs }, { groupId, name }) =>
      tabs.dispatch({ type: 'group-set', groupId, name: name.trim() }),
    ),
    listMenu: inWindow(({ tabs }, { x, y }) => listMenu(tabs, x, y)),
    groupMenu: inWindow(({ tabs }, { groupId, x, y }) => groupMenu(tabs, groupId, x, y)),
    contextMenu: inWindow(({ tabs }, { tabId, x, y }) => contextMenu(tabs, tabId, x, y)),
    mainMenu: inWindow(({ tabs }, { x, y }) =>
      popupMenu(tabs, Math.round(x * look.zoom), Math.round(y * look.zoom)),
    ),
    hover: inWindow(({ preview }, { tabId, x, keyboard }) => preview.hover(tabId || null, x, keyboard)),
  })
}
