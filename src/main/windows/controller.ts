import { size } from '../../shared/design/tokens.ts'
import { t } from '../../shared/i18n/index.ts'
import type { AppWindow, Rect, View } from '../platform/types.ts'
import type { TabNeeds, TabWindow } from '../tabs/needs.ts'
import { TabPreviewView } from '../tabs/preview.ts'
import { emptyTabs } from '../tabs/state.ts'
import { TabManager } from '../tabs/tab-manager.ts'
import { backgroundColorOf } from '../views.ts'
import { installCrashReload } from './reload-after-crash.ts'
import { type Bounds, restoreTabs, toSavedTabs, type WindowSession } from './session.ts'

const DEFAULT_WINDOW_SIZE = { width: 1440, height: 900 }
export const MIN_WINDOW_SIZE = { width: 800, height: 600 }

/** Receives the events of one window. Implemented by `Windows`. */
export interface WindowHost {
  opened(window: WindowController): void
  handleWindowFocus(window: WindowController): void
  handleWindowClosed(window: WindowController): void
  /** Schedules saving the session file after a change of this window. `flushSession` saves it immediately. */
  persist(): void
  flushSession(): void
}

/** One application window: a tab strip at the top and the views of its tabs below. */
export class WindowController implements TabWindow {
  readonly id: string
  readonly win: AppWindow
  readonly tabbar: View
  readonly tabs: TabManager
  readonly preview: TabPreviewView
  /**
   * The window's position and size. While the window is maximised, minimised or in full screen, these are the values
   * from before. The next launch restores them.
   */
  bounds: Bounds
  #needs: TabNeeds
  #host: WindowHost
  #closing: Promise<void> | null = null

  constructor(
    needs: TabNeeds,
    host: WindowHost,
    win: AppWindow,
    record: Partial<WindowSession> | null,
    primary: boolean,
  ) {
    this.#needs = needs
    this.#host = host
    this.win = win
    this.id = record?.id ?? 'main'
    this.bounds = readSavedBounds(record)
    host.opened(this)
    this.tabbar = needs.views.create('tabbar', this, null, 'tabbar')
    this.reloadOnCrash(this.tabbar, () => t('Tabs'))
    const { tabs, activeTabId: active, closed, groups } = record ?? {}
    const state = record ? restoreTabs({ tabs, active, closed, groups }) : emptyTabs()
    this.tabs = new TabManager(needs, this, state, primary)
    this.preview = new TabPreviewView(needs, this)
    this.#follow()
    this.layout()
    this.tabs.start()
    if (record?.maximized === true) void win.setState('maximised').catch(() => {})
  }

  /**
   * Reloads a view after a crash. If it keeps crashing, the user chooses between closing the window and
   * trying again.
   */
  reloadOnCrash(view: View, getTitle: () => string) {
    installCrashReload(view, async () => {
      const answer = await this.#needs.questions.askAfterRepeatedCrashes(this.win, getTitle())
      if (answer === 'close' && !this.closed) await this.requestClose()
      return !this.closed
    })
  }

  #follow() {
    const { win } = this
    const tellState = () => {
      const { fullScreen, focused } = win.state
      for (const [view, info] of this.#needs.views.all()) {
        if (info.windowId === this.id) view.push('window:state', { fullScreen, focused })
      }
    }
    win.on('resize', () => {
      this.layout()
      void this.#updateBounds()
    })
    let last = { ...win.state }
    win.on('state', (state) => {
      if (state.focused && !last.focused) this.#host.handleWindowFocus(this)
      if (!state.focused && last.focused) this.preview.hide()
      if (state.fullScreen !== last.fullScreen) {
        this.layout()
        this.tabs.broadcastState()
      }
      last = { ...state }
      tellState()
      void this.#updateBounds()
    })
    win.on('closeRequest', () => void this.requestClose())
    win.on('closed', () => {
      this.preview.destroy()
      this.tabs.destroy()
      this.tabbar.destroy()
      this.#host.handleWindowClosed(this)
    })
  }

  get closed(): boolean {
    return this.win.closed
  }

  async #updateBounds() {
    const { fullScreen, minimised, maximised } = this.win.state
    if (!fullScreen && !minimised && !maximised) {
      try {
        this.bounds = await this.win.bounds()
      } catch {
        // the window was closed in the meantime
      }
    }
    this.persist()
  }

  /**
   * Updates `bounds`. Call this before saving the session, because the platform sends no event when a window is moved.
   */
  async refreshBounds() {
    await this.#updateBounds()
  }

  #tabStripHeight(): number {
    return Math.round(size.tabbar * this.#needs.look.zoom)
  }

  contentBounds(): Rect {
    const { width, height } = this.win.content
    const top = this.#tabStripHeight()
    return { x: 0, y: top, width, height: Math.max(0, height - top) }
  }

  layout() {
    const rect = { x: 0, y: 0, width: this.win.content.width, height: this.#tabStripHeight() }
    this.tabbar.place({ rect, zoom: this.#needs.look.zoom, shown: true, layer: 1 })
    this.tabs.layout()
  }

  applyTheme() {
    const theme = this.#needs.look.theme().resolved
    const dark = theme === 'dark'
    this.win.setTheme(dark, backgroundColorOf('tabbar', theme))
    for (const [view, info] of this.#needs.views.all()) {
      if (info.windowId !== this.id) continue
      const background = backgroundColorOf(info.role, theme, view.query)
      view.setBackground(view === this.preview.view ? 'transparent' : background, dark)
    }
  }

  persist() {
    this.#host.persist()
  }

  /** Closes the window once the work in every tab is saved or the user has agreed to discard it. */
  requestClose(): Promise<void> {
    this.#closing ??= this.#close().finally(() => {
      this.#closing = null
    })
    return this.#closing
  }

  async #close() {
    if (!(await this.tabs.saver.saveAllBeforeClosing('close'))) return
    await this.refreshBounds()
    this.#host.flushSession()
    await this.win.destroy()
  }

  session(): WindowSession {
    const { tabs, active, closed, groups } = toSavedTabs(this.tabs.state)
    return {
      id: this.id,
      bounds: this.bounds,
      maximized: this.win.state.maximised,
      fullScreen: this.win.state.fullScreen,
      tabs,
      activeTabId: active,
      closed,
      ...(groups ? { groups } : {}),
    }
  }
}

export function readSavedBounds(record: Partial<WindowSession> | null): Bounds {
  const saved = record?.bounds
  if (typeof saved?.width !== 'number' || typeof saved.height !== 'number') return DEFAULT_WINDOW_SIZE
  const width = Math.max(MIN_WINDOW_SIZE.width, saved.width)
  const height = Math.max(MIN_WINDOW_SIZE.height, saved.height)
  const placed = Number.isFinite(saved.x) && Number.isFinite(saved.y)
  return placed ? { x: saved.x, y: saved.y, width, height } : { width, height }
}
