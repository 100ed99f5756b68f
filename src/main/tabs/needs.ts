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
  /** Position and size of the window when it was last neither maximised, minimised nor in full screen. */
  readonly bounds: { x?: number; y?: number; width: number; height: number }
  contentBounds(): Rect
  reloadOnCrash(view: View, title: () => string): void
  /** Saves the changed session of the window, from which the next launch restores it. */
  persist(): void
  requestClose(): Promise<void>
}

/** All windows that are open. */
export interface TabWindows {
  readonly controllers: ReadonlyMap<string, TabWindow>
  openNewWindow(from?: TabWindow): TabWindow
  /**
   * Updates menus after a change: the list of recently closed tabs ("history"), or the commands that the front page
   * offers.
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
