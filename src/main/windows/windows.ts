import { Emitter } from '../../shared/store/index.ts'
import type { Account } from '../account/account.ts'
import type { AccountWindows } from '../account/accounts.ts'
import type { DataFolder } from '../data-folder.ts'
import type { View } from '../platform/types.ts'
import type { TabNeeds, TabWindow, TabWindows } from '../tabs/needs.ts'
import { newTabId } from '../tabs/state.ts'
import type { TabManager } from '../tabs/tab-manager.ts'
import { backgroundColorOf } from '../views.ts'
import { MIN_WINDOW_SIZE, readSavedBounds, WindowController, type WindowHost } from './controller.ts'
import { type Bounds, readSession, type WindowSession } from './session.ts'

const NEW_WINDOW_OFFSET = 24
/** Delay before the session file is written, so that several changes cause one write. */
const SESSION_WRITE_DELAY_MS = 300
/** How long each page may take to save its latest edits before it is closed on log-out, in ms. */
const LAST_SAVE_TIMEOUT_MS = 1000

interface WindowNeeds extends Omit<TabNeeds, 'windows'> {
  data: DataFolder
  account: Account
}

/** All open windows. Saves them in the session file, from which the next launch restores them. */
export class Windows implements TabWindows, WindowHost, AccountWindows {
  /** The open windows by id, in the order in which they were opened. */
  readonly controllers = new Map<string, WindowController>()
  #needs: WindowNeeds
  #focusOrder: string[] = []
  #timer: NodeJS.Timeout | undefined
  readonly focusChanges = new Emitter<void>()
  /**
   * Emitted when menus must be updated, because the list of recently closed tabs ("history") or the commands that the
   * front tab offers ("commands") have changed.
   */
  readonly menuChanges = new Emitter<'history' | 'commands'>()
  /** Emitted when the user has closed the last window. Quitting the application doesn't emit it. */
  readonly lastClosed = new Emitter<void>()
  /**
   * Whether the session file stays unchanged when windows close. Set when the application quits or the browser has
   * crashed, so that the next launch restores these windows.
   */
  keepSession = false

  constructor(needs: WindowNeeds) {
    this.#needs = needs
    needs.account.windows = this
    needs.look.changes.on((what) => {
      for (const window of this.controllers.values()) {
        if (what === 'theme') window.applyTheme()
        // also after a language change: the layout includes the translated titles of the frames
        else window.layout()
      }
    })
  }

  get front(): WindowController | undefined {
    const open = this.#focusOrder.map((id) => this.controllers.get(id)).find((window) => window)
    return open ?? this.controllers.values().next().value
  }

  /** Returns the window of a view, or undefined if that window has closed. */
  findWindowOf(view: View): WindowController | undefined {
    const window = this.controllers.get(this.#needs.views.infoOf(view)?.windowId ?? '')
    return window?.closed ? undefined : window
  }

  /** Returns the window of a view. Throws if the window has closed. For calls that must return a result. */
  requireWindowOf(view: View): WindowController {
    const window = this.findWindowOf(view)
    if (!window) throw new Error('not a view')
    return window
  }

  get hasFocus(): boolean {
    return [...this.controllers.values()].some(({ win }) => win.state.focused)
  }

  readFirstWindowBounds(): Bounds {
    return readSavedBounds(
      (readSession(this.#needs.data).windows[0] as Partial<WindowSession> | undefined) ?? null,
    )
  }

  /**
   * Restores the windows of the last session, or opens one empty window. The first window gets the position and size in
   * `firstWindowBounds`, if given.
   */
  restoreSession(firstWindowBounds?: Bounds): WindowController {
    const [first, ...others] = readSession(this.#needs.data).windows as Partial<WindowSession>[]
    const id = typeof first?.id === 'string' && first.id ? first.id : 'main'
    const place = firstWindowBounds && { bounds: firstWindowBounds }
    const main = this.#open(first || place ? { ...first, ...place, id } : null, true)
    for (const record of others) {
      if (typeof record.id === 'string' && record.id && !this.controllers.has(record.id)) {
        this.#open(record, false)
      }
    }
    return main
  }

  #open(record: Partial<WindowSession> | null, primary: boolean): WindowController {
    const { platform, look } = this.#needs
    const theme = look.theme().resolved
    const win = platform.openWindow({
      bounds: readSavedBounds(record),
      minimum: MIN_WINDOW_SIZE,
      background: backgroundColorOf('tabbar', theme),
      dark: theme === 'dark',
      title: 'Mirelo',
    })
    return new WindowController({ ...this.#needs, windows: this }, this, win, record, primary)
  }

  openNewWindow(sourceWindow?: TabWindow): WindowController {
    const { x, y, width, height } =
      sourceWindow && !sourceWindow.closed ? sourceWindow.bounds : readSavedBounds(null)
    const moved =
      x === undefined || y === undefined ? {} : { x: x + NEW_WINDOW_OFFSET, y: y + NEW_WINDOW_OFFSET }
    const window = this.#open({ id: `w${newTabId()}`, bounds: { ...moved, width, height } }, false)
    this.persist()
    return window
  }

  opened(window: WindowController) {
    this.controllers.set(window.id, window)
  }

  tabsChanged(tabs: TabManager, what: 'history' | 'commands') {
    if (what === 'history' || this.front === tabs.ctl) this.menuChanges.emit(what)
  }

  handleWindowFocus(window: WindowController) {
    this.#focusOrder = [window.id, ...this.#focusOrder.filter((id) => id !== window.id)]
    this.menuChanges.emit('history')
    window.tabs.applyMenu()
    this.focusChanges.emit()
  }

  handleWindowClosed(window: WindowController) {
    // the last window stays in the session file, so the next launch restores it
    if (this.controllers.size === 1) this.flushSession()
    this.controllers.delete(window.id)
    this.#focusOrder = this.#focusOrder.filter((id) => id !== window.id)
    if (this.keepSession) return
    if (this.controllers.size === 0) return this.lastClosed.emit()
    this.flushSession()
    this.menuChanges.emit('history')
    this.front?.tabs.applyMenu()
  }

  /** Saves the work in all tabs before another user signs in. Returns false if the user cancels. */
  async saveAllTabsBeforeClosing(): Promise<boolean> {
    for (const { tabs } of [...this.controllers.values()])
      if (!(await tabs.saver.saveAllBeforeClosing('close'))) return false
    return true
  }

  confirmOfflineLogOut(server: string): Promise<boolean> {
    return this.#needs.questions.confirmOfflineLogOut(this.front?.win ?? null, server)
  }

  async saveAndCloseAllTabs() {
    const all = [...this.controllers.values()]
    // save edits made while a question about another tab was open
    await Promise.all(all.map(({ tabs }) => tabs.saver.saveAllWithoutAsking(LAST_SAVE_TIMEOUT_MS)))
    for (const { tabs } of all) tabs.forgetAll()
  }

  async reloadHome() {
    // Home still lists the previous user's files
    for (const { tabs } of this.controllers.values()) tabs.home.reload()
  }

  persist() {
    this.#timer ??= setTimeout(() => this.flushSession(), SESSION_WRITE_DELAY_MS)
  }

  flushSession() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (this.controllers.size === 0 || this.keepSession) return
    const windows = [...this.controllers.values()].map((window) => window.session())
    this.#needs.data.tryWriteJson('session.json', { version: 1, windows })
  }
}
