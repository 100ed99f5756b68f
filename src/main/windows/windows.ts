import { Emitter } from '../../shared/store/index.ts'
import type { Account } from '../account/account.ts'
import type { AccountWindows } from '../account/accounts.ts'
import type { DataFolder } from '../files.ts'
import type { View } from '../platform/types.ts'
import type { TabManager } from '../tabs/manager.ts'
import { newTabId } from '../tabs/state.ts'
import type { TabNeeds, TabWindow, TabWindows } from '../tabs/window.ts'
import { backgroundOf } from '../views.ts'
import { boundsOf, MIN_WINDOW_SIZE, WindowController, type WindowHost } from './controller.ts'
import { type Bounds, readSession, type WindowSession } from './session.ts'

const NEW_WINDOW_OFFSET = 24
/** Changes of one moment are written together. */
const WRITE_AFTER_MS = 300
/** ms that pages whose work is saved get for what was drawn since. */
const LAST_STROKES = 1000

interface WindowNeeds extends Omit<TabNeeds, 'windows'> {
  data: DataFolder
  account: Account
}

/** The open windows, and the file from which the next launch opens them again. */
export class Windows implements TabWindows, WindowHost, AccountWindows {
  /** In the order in which they were opened. */
  readonly controllers = new Map<string, WindowController>()
  #needs: WindowNeeds
  #focusOrder: string[] = []
  #timer: NodeJS.Timeout | undefined
  /** Tells when somebody turns to one of them. */
  readonly focuses = new Emitter<void>()
  /** What menus show of the tabs in front has changed. */
  readonly menuChanges = new Emitter<'history' | 'commands'>()
  /** The last window has closed, other than to end the application. */
  readonly emptied = new Emitter<void>()
  /** The browser is gone or the application quits: closing windows leave the file alone. */
  keepSession = false

  constructor(needs: WindowNeeds) {
    this.#needs = needs
    needs.account.windows = this
    needs.look.changes.on((what) => {
      for (const window of this.controllers.values()) {
        if (what === 'theme') window.themeChanged()
        // with the language go the names of the frames
        else window.layout()
      }
    })
  }

  get front(): WindowController | undefined {
    const open = this.#focusOrder.map((id) => this.controllers.get(id)).find((window) => window)
    return open ?? this.controllers.values().next().value
  }

  /** The window of a view; a window that has gone hears its views no more. */
  of(view: View): WindowController | undefined {
    const window = this.controllers.get(this.#needs.views.of(view)?.windowId ?? '')
    return window?.closed ? undefined : window
  }

  /** The same for a call, which has to be answered. */
  need(view: View): WindowController {
    const window = this.of(view)
    if (!window) throw new Error('not a view')
    return window
  }

  /** Somebody looks at one of them. */
  get hasFocus(): boolean {
    return [...this.controllers.values()].some(({ win }) => win.state.focused)
  }

  /** Where the first window was. */
  savedBounds(): Bounds {
    return boundsOf((readSession(this.#needs.data).windows[0] as Partial<WindowSession> | undefined) ?? null)
  }

  /** Opens the windows of the last session, at least one; the first in the place of another window, if there is one. */
  openSession(bounds?: Bounds): WindowController {
    const [first, ...others] = readSession(this.#needs.data).windows as Partial<WindowSession>[]
    const id = typeof first?.id === 'string' && first.id ? first.id : 'main'
    const place = bounds && { bounds }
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
      bounds: boundsOf(record),
      minimum: MIN_WINDOW_SIZE,
      background: backgroundOf('tabbar', theme),
      dark: theme === 'dark',
      title: 'Mirelo',
    })
    return new WindowController({ ...this.#needs, windows: this }, this, win, record, primary)
  }

  newWindow(from?: TabWindow): WindowController {
    const { x, y, width, height } = from && !from.closed ? from.bounds : boundsOf(null)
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

  focused(window: WindowController) {
    this.#focusOrder = [window.id, ...this.#focusOrder.filter((id) => id !== window.id)]
    this.menuChanges.emit('history')
    window.tabs.applyMenu()
    this.focuses.emit()
  }

  closed(window: WindowController) {
    // the last window stays in the file and comes back at the next launch
    if (this.controllers.size === 1) this.flushSession()
    this.controllers.delete(window.id)
    this.#focusOrder = this.#focusOrder.filter((id) => id !== window.id)
    if (this.keepSession) return
    if (this.controllers.size === 0) return this.emptied.emit()
    this.flushSession()
    this.menuChanges.emit('history')
    this.front?.tabs.applyMenu()
  }

  /** Before another person signs in. */
  async settle(): Promise<boolean> {
    for (const { tabs } of [...this.controllers.values()])
      if (!(await tabs.keeping.settleAll('close'))) return false
    return true
  }

  leavesFiles(server: string): Promise<boolean> {
    return this.#needs.questions.logOutOffline(this.front?.win ?? null, server)
  }

  async leave() {
    const all = [...this.controllers.values()]
    // strokes made while another tab's question was up
    await Promise.all(all.map(({ tabs }) => tabs.keeping.flushQuietly(LAST_STROKES)))
    for (const { tabs } of all) tabs.forgetAll()
  }

  async arrived() {
    // its lists are the other person's
    for (const { tabs } of this.controllers.values()) tabs.home.reload()
  }

  persist() {
    this.#timer ??= setTimeout(() => this.flushSession(), WRITE_AFTER_MS)
  }

  flushSession() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (this.controllers.size === 0 || this.keepSession) return
    const windows = [...this.controllers.values()].map((window) => window.session())
    this.#needs.data.writeAtomic('session.json', { version: 1, windows })
  }
}
