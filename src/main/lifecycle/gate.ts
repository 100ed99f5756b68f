import { Emitter } from '../../shared/store/index.ts'
import type { Account } from '../account/account.ts'
import { type WelcomeNeeds, WelcomeWindow } from '../windows/welcome.ts'
import type { Windows } from '../windows/windows.ts'

const MOST_KEPT = 20
/** ms that the kept accounts get before a window says that somebody has to log in. */
const WELCOME_AFTER = 1500

interface GateNeeds extends WelcomeNeeds {
  account: Account
  windows: Windows
}

/**
 * Decides whether windows with files are open. Without a server nobody signs in, and they always are; with one the
 * welcome window stands in their place until somebody did. What is to be opened meanwhile waits.
 */
export class Gate {
  /** No window is left, and none comes in its place. */
  readonly ended = new Emitter<void>()
  /** There is a window in which somebody can be asked. */
  started: Promise<void> = new Promise(() => {})
  #needs: GateNeeds
  #welcome: WelcomeWindow | null = null
  #isOpening = false
  #hasStarted = false
  #queue: { key: string; run: () => void }[] = []

  constructor(needs: GateNeeds) {
    this.#needs = needs
    needs.look.changes.on(() => this.#welcome?.lookChanged())
    needs.windows.emptied.on(() => {
      if (!this.isWelcoming && !this.#isOpening) this.ended.emit()
    })
  }

  /** No session is needed. */
  get bypassed(): boolean {
    return this.#needs.account.server === null
  }

  get #mayOpen(): boolean {
    return this.bypassed || this.#needs.account.session !== null
  }

  /** The application has a window although no file can open. */
  get isWelcoming(): boolean {
    return this.#welcome !== null
  }

  /** Runs at once when files may open; a later action of the same key replaces the earlier one. */
  whenOpen(key: string, run: () => void): 'ran' | 'queued' {
    if (this.#hasStarted && this.#mayOpen && this.#needs.windows.controllers.size > 0) {
      run()
      return 'ran'
    }
    this.#queue = [...this.#queue.filter((kept) => kept.key !== key), { key, run }].slice(-MOST_KEPT)
    this.#welcome?.focus()
    // an application may run on without any window
    if (this.#hasStarted && this.#mayOpen && !this.#needs.windows.keepSession) void this.#open()
    return 'queued'
  }

  /** Opens the first window. */
  start(): Promise<void> {
    this.started = this.#start()
    return this.started
  }

  async #start(): Promise<void> {
    const { account } = this.#needs
    account.sessions.on(() => void this.#follow())
    this.#hasStarted = true
    if (this.bypassed) return this.#open()
    const late = new Promise((done) => setTimeout(done, WELCOME_AFTER))
    await Promise.race([account.load(), late])
    if (!account.session) this.#welcome = this.#newWelcome()
    await this.#follow()
  }

  #newWelcome(bounds = this.#needs.windows.savedBounds()): WelcomeWindow {
    return new WelcomeWindow(this.#needs, bounds, () => {
      this.#welcome = null
      const { controllers, keepSession } = this.#needs.windows
      if (controllers.size === 0 && !this.#isOpening && !keepSession) this.ended.emit()
    })
  }

  /** All windows died with the browser. */
  async reopen(): Promise<void> {
    if (this.#mayOpen) await this.#open()
    else this.#welcome ??= this.#newWelcome()
  }

  /** After each change of who is signed in. */
  async #follow(): Promise<void> {
    const { account, windows } = this.#needs
    if (!this.#hasStarted || account.state.loading) return
    if (this.#mayOpen) {
      if (windows.controllers.size === 0) await this.#open()
      else this.#flush()
      return
    }
    const open = [...windows.controllers.values()]
    if (open.length === 0) return
    // the next person starts without the tabs of this one
    for (const { tabs } of open) tabs.forgetAll()
    windows.flushSession()
    this.#welcome ??= this.#newWelcome(open[0]!.bounds)
    // a window that is going can't open another
    await this.#welcome.whenShown()
    if (this.#mayOpen) return void (await this.#welcome?.close())
    await Promise.all(open.map(({ win }) => win.destroy()))
  }

  async #open(): Promise<void> {
    const { account, windows, platform } = this.#needs
    if (this.#isOpening || windows.controllers.size > 0) return
    this.#isOpening = true
    try {
      if (!this.bypassed) await account.toStore()
      if (!this.#mayOpen) return
      const welcome = this.#welcome
      const first = windows.openSession(welcome ? await welcome.bounds() : undefined)
      if (welcome) {
        await platform.whenShown(first.win)
        await welcome.close()
        platform.app.toFront()
      }
    } finally {
      this.#isOpening = false
    }
    this.#flush()
  }

  #flush(): void {
    for (const { run } of this.#queue.splice(0)) {
      try {
        run()
      } catch (error) {
        console.error('[gate] a kept link didn’t open:', error)
      }
    }
  }
}
