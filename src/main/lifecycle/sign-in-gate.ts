import { Emitter } from '../../shared/store/index.ts'
import type { Account } from '../account/account.ts'
import { type WelcomeNeeds, WelcomeWindow } from '../windows/welcome.ts'
import type { Windows } from '../windows/windows.ts'

const MAX_WAITING_ACTIONS = 20
/** How long the saved accounts may take to load before the welcome window asks the user to sign in, in ms. */
const WELCOME_DELAY_MS = 1500

interface GateNeeds extends WelcomeNeeds {
  account: Account
  windows: Windows
}

/**
 * Decides whether windows with files may open. Without an account server, they always may. With an account server, the
 * welcome window is shown until the user has signed in. Until then, files and links that are opened wait in a queue.
 */
export class SignInGate {
  /** Emitted when the last window has closed and no other will open */
  readonly ended = new Emitter<void>()
  /** Resolves when there is a window that can show questions to the user */
  started: Promise<void> = new Promise(() => {})
  #needs: GateNeeds
  #welcome: WelcomeWindow | null = null
  #isOpening = false
  #hasStarted = false
  #queue: { key: string; run: () => void }[] = []

  constructor(needs: GateNeeds) {
    this.#needs = needs
    needs.look.changes.on(() => this.#welcome?.applyAppearance())
    needs.windows.lastClosed.on(() => {
      if (!this.isWelcoming && !this.#isOpening) this.ended.emit()
    })
  }

  /** Whether files can be opened without signing in, because no account server is configured */
  get needsNoSignIn(): boolean {
    return this.#needs.account.server === null
  }

  get #canOpenFiles(): boolean {
    return this.needsNoSignIn || this.#needs.account.session !== null
  }

  /** Whether the welcome window is shown, since no file can open before the user signs in */
  get isWelcoming(): boolean {
    return this.#welcome !== null
  }

  /**
   * Runs an action that opens something, such as a file. If no window with files is open, the action waits for one, and
   * replaces a waiting action with the same key.
   */
  whenOpen(dedupeKey: string, action: () => void): 'ran' | 'queued' {
    if (this.#hasStarted && this.#canOpenFiles && this.#needs.windows.controllers.size > 0) {
      action()
      return 'ran'
    }
    this.#queue = [
      ...this.#queue.filter((kept) => kept.key !== dedupeKey),
      { key: dedupeKey, run: action },
    ].slice(-MAX_WAITING_ACTIONS)
    this.#welcome?.focus()
    // The application may be running without any window. Open one, which then runs the waiting actions.
    if (this.#hasStarted && this.#canOpenFiles && !this.#needs.windows.keepSession) void this.#open()
    return 'queued'
  }

  /** Opens the first window: one with files, or the welcome window if the user has to sign in. */
  start(): Promise<void> {
    this.started = this.#start()
    return this.started
  }

  async #start(): Promise<void> {
    const { account } = this.#needs
    account.sessionChanges.on(() => void this.#follow())
    this.#hasStarted = true
    if (this.needsNoSignIn) return this.#open()
    const late = new Promise((done) => setTimeout(done, WELCOME_DELAY_MS))
    await Promise.race([account.load(), late])
    if (!account.session) this.#welcome = this.#createWelcomeWindow()
    await this.#follow()
  }

  #createWelcomeWindow(bounds = this.#needs.windows.readFirstWindowBounds()): WelcomeWindow {
    return new WelcomeWindow(this.#needs, bounds, () => {
      this.#welcome = null
      const { controllers, keepSession } = this.#needs.windows
      if (controllers.size === 0 && !this.#isOpening && !keepSession) this.ended.emit()
    })
  }

  /** Opens a window again after the browser has crashed and all windows are gone. */
  async reopen(): Promise<void> {
    if (this.#canOpenFiles) await this.#open()
    else this.#welcome ??= this.#createWelcomeWindow()
  }

  /** Opens or closes windows after an account has signed in or out. */
  async #follow(): Promise<void> {
    const { account, windows } = this.#needs
    if (!this.#hasStarted || account.state.loading) return
    if (this.#canOpenFiles) {
      if (windows.controllers.size === 0) await this.#open()
      else this.#flush()
      return
    }
    const open = [...windows.controllers.values()]
    if (open.length === 0) return
    // Close all tabs without saving them for the next start: another user may sign in next.
    for (const { tabs } of open) tabs.forgetAll()
    windows.flushSession()
    this.#welcome ??= this.#createWelcomeWindow(open[0]!.bounds)
    // Wait until the welcome window is visible, because a window that is closing can't open another one.
    await this.#welcome.whenShown()
    if (this.#canOpenFiles) return void (await this.#welcome?.close())
    await Promise.all(open.map(({ win }) => win.destroy()))
  }

  async #open(): Promise<void> {
    const { account, windows, platform } = this.#needs
    if (this.#isOpening || windows.controllers.size > 0) return
    this.#isOpening = true
    try {
      if (!this.needsNoSignIn) await account.sendSessionToStore()
      if (!this.#canOpenFiles) return
      const welcome = this.#welcome
      const first = windows.restoreSession(welcome ? await welcome.bounds() : undefined)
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
