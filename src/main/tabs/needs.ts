/** Interfaces to a tab's window and to the services that tabs need. */

import type { AppWindow, Platform, Rect, View } from '../platform/types.ts'
import type { QuestionDialogs } from '../question-dialogs.ts'
import type { Appearance } from '../settings/appearance.ts'
import type { StoreHost } from '../store-host.ts'
import type { Views } from '../views.ts'
import type { TabManager } from './tab-manager.ts'

export interface TabWindow {
  readonly id: string
  readonly win: AppWindow
  readonly tabbar: View
  readonly tabs: TabManager
  /** The preview card that is shown below the tab strip. */
  readonly preview: { hide(): void }
  readonly closed: boolean
  /**
   * The window's position and size. While the window is maximised, minimised or in full screen, these are the values
   * from before.
   */
  readonly bounds: { x?: number; y?: number; width: number; height: number }
  contentBounds(): Rect
  reloadOnCrash(view: View, title: () => string): void
  /** Saves the window's tabs and position, so that the next launch can restore them. */
  persist(): void
  requestClose(): Promise<void>
}

/** Gives a window's tabs access to all open windows. */
export interface TabWindows {
  readonly controllers: ReadonlyMap<string, TabWindow>
  openNewWindow(from?: TabWindow): TabWindow
  /**
   * Updates menus after a change. 'history' means the list of recently closed tabs, 'commands' the commands that the
   * front page offers.
   */
  tabsChanged(tabs: TabManager, what: 'history' | 'commands'): void
}

export interface TabNeeds {
  platform: Platform
  look: Appearance
  store: StoreHost
  views: Views
  questions: QuestionDialogs
  windows: TabWindows
}
