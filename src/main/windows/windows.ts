import { Emitter } from '../../shared/store/index.ts'
import type { Shell } from '../shell.ts'
import { newTabId } from '../tabs/state.ts'
import { backgroundOf } from '../views.ts'
import { boundsOf, MIN_WINDOW_SIZE, WindowController } from './controller.ts'
import { type Bounds, readSession, type WindowSession } from './session.ts'

const NEW_WINDOW_OFFSET = 24
/** Changes of one moment are written together. */
const WRITE_AFTER_MS = 300

/** The open windows, and the file from which the next launch opens them again. */
export class Windows {
  /** In the order in which they were opened. */
  readonly controllers = new Map<string, WindowController>()
  #shell: Shell
  #focusOrder: string[] = []
  #timer: NodeJS.Timeout | undefined
  /** Tells when somebody turns to one of them. */
  readonly focuses = new Emitter<void>()
  /** The browser is gone or the application quits: closing windows leave the file alone. */
  keepSession = false

  constructor(shell: Shell) {
    this.#shell = shell
  }

  get front(): WindowController | undefined {
    const open = this.#focusOrder.map((id) => this.controllers.get(id)).find((window) => window)
    return open ?? this.controllers.values().next().value
  }

  /** Somebody looks at one of them. */
  get hasFocus(): boolean {
    return [...this.controllers.values()].some(({ win }) => win.state.focused)
  }

  /** Where the first window was. */
  savedBounds(): Bounds {
    return boundsOf((readSession(this.#shell.data).windows[0] as Partial<WindowSession> | undefined) ?? null)
  }

  /** Opens the windows of the last session, at least one; the first in the place of another window, if there is one. */
  openSession(bounds?: Bounds): WindowController {
    const [first, ...others] = readSession(this.#shell.data).windows as Partial<WindowSession>[]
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
    const { platform, look } = this.#shell
    const theme = look.theme().resolved
    const win = platform.openWindow({
      bounds: boundsOf(record),
      minimum: MIN_WINDOW_SIZE,
      background: backgroundOf('tabbar', theme),
      dark: theme === 'dark',
      title: 'Mirelo',
    })
    return new WindowController(this.#shell, win, record, primary)
  }

  newWindow(from?: WindowController): WindowController {
    const { x, y, width, height } = from && !from.closed ? from.bounds : boundsOf(null)
    const moved =
      x === undefined || y === undefined ? {} : { x: x + NEW_WINDOW_OFFSET, y: y + NEW_WINDOW_OFFSET }
    const window = this.#open({ id: `w${newTabId()}`, bounds: { ...moved, width, height } }, false)
    this.persist()
    return window
  }

  focused(window: WindowController) {
    this.#focusOrder = [window.id, ...this.#focusOrder.filter((id) => id !== window.id)]
    this.#shell.menu.closedTabsChanged()
    window.tabs.applyMenu()
    this.focuses.emit()
  }

  closed(window: WindowController) {
    // the last window stays in the file and comes back at the next launch
    if (this.controllers.size === 1) this.flushSession()
    this.controllers.delete(window.id)
    this.#focusOrder = this.#focusOrder.filter((id) => id !== window.id)
    if (this.keepSession) return
    if (this.controllers.size === 0) {
      if (!this.#shell.gate.keepsRunning) this.#shell.lifecycle.lastWindowClosed()
      return
    }
    this.flushSession()
    this.#shell.menu.closedTabsChanged()
    this.front?.tabs.applyMenu()
  }

  persist() {
    this.#timer ??= setTimeout(() => this.flushSession(), WRITE_AFTER_MS)
  }

  flushSession() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (this.controllers.size === 0 || this.keepSession) return
    const windows = [...this.controllers.values()].map((window) => window.session())
    this.#shell.data.writeAtomic('session.json', { version: 1, windows })
  }
}
