/** What tabs know of the windows that hold them, and of the services below. */
import type { Questions } from '../ask.ts'
import type { AppWindow, Platform, Rect, View } from '../platform/types.ts'
import type { Look } from '../settings/look.ts'
import type { StoreHost } from '../store-host.ts'
import type { Views } from '../views.ts'
import type { TabManager } from './manager.ts'

export interface TabWindow {
  readonly id: string
  readonly win: AppWindow
  readonly tabbar: View
  readonly tabs: TabManager
  /** The card under the strip. */
  readonly preview: { hide(): void }
  readonly closed: boolean
  /** Where it was while neither maximised, minimised nor in full screen. */
  readonly bounds: { x?: number; y?: number; width: number; height: number }
  contentBounds(): Rect
  keepAlive(view: View, title: () => string): void
  /** Its session has changed. */
  persist(): void
  requestClose(): Promise<void>
}

/** All windows that are open. */
export interface TabWindows {
  readonly controllers: ReadonlyMap<string, TabWindow>
  newWindow(from?: TabWindow): TabWindow
  /** What menus show of tabs has changed: the history of the front window, or what its front page offers. */
  tabsChanged(tabs: TabManager, what: 'history' | 'commands'): void
}

export interface TabNeeds {
  platform: Platform
  look: Look
  store: StoreHost
  views: Views
  questions: Questions
  windows: TabWindows
}
