/**
 * Quits the application. Windows close only after all work is saved or the user has agreed to lose it. If the user
 * cancels one of the questions, all windows stay open.
 */

import { drainGovernanceReportsWithin } from '../governance-reports.ts'
import type { Updater } from '../help/updater.ts'
import type { Platform } from '../platform/types.ts'
import type { QuestionDialogs } from '../question-dialogs.ts'
import type { StoreHost } from '../store-host.ts'
import { waitAtMost } from '../wait-at-most.ts'
import type { Windows } from '../windows/windows.ts'
import type { SignInGate } from './sign-in-gate.ts'

const UPLOADS_ASK_TIMEOUT_MS = 2000
/**
 * How long to wait for the windows' positions before quitting, in ms. A browser that hangs must not delay it further.
 */
const BOUNDS_TIMEOUT_MS = 1000
/**
 * How often the browser may stop within a minute. After that, the application ends instead of opening its windows
 * again.
 */
const MAX_BROWSER_CRASHES = 3
/**
 * Delay before the windows open again after the browser has stopped, in ms. Its remaining processes need this time to
 * release the browser profile.
 */
const REOPEN_DELAY_MS = 300

interface LifecycleNeeds {
  platform: Platform
  store: StoreHost
  windows: Windows
  gate: SignInGate
  questions: QuestionDialogs
  updater: Updater
  /** Functions that stop other services before the application ends */
  stopping: readonly (() => void)[]
}

export class Lifecycle {
  #needs: LifecycleNeeds
  #quitting: Promise<boolean> | null = null
  #relaunch = false
  #finishing = false
  #browserEnds: number[] = []

  constructor(needs: LifecycleNeeds) {
    this.#needs = needs
    needs.gate.ended.on(() => this.#lastWindowClosed())
    needs.platform.app.on('browserGone', () => this.#reopenAfterBrowserCrash())
  }

  get quitting(): boolean {
    return this.#quitting !== null
  }

  /** Quits the application. Resolves to false if the user cancels. */
  quit(options: { relaunch?: boolean } = {}): Promise<boolean> {
    if (options.relaunch) this.#relaunch = true
    if (this.#quitting) return this.#quitting
    this.#quitting = this.#quit().finally(() => {
      this.#quitting = null
    })
    this.#needs.platform.app.leaving(this.#quitting)
    return this.#quitting
  }

  async #quit(): Promise<boolean> {
    const { windows, updater } = this.#needs
    updater.beforeQuit()
    // Ask before any window closes: afterwards the user could no longer cancel.
    const settled = (await this.#confirmStoppingUploads()) && (await this.#saveAllWindows())
    if (!settled) {
      // Forget a requested restart, or the next quit would open the application again.
      this.#relaunch = false
      return false
    }
    const bounds = [...windows.controllers.values()].map((window) => window.refreshBounds())
    await waitAtMost(Promise.all(bounds), BOUNDS_TIMEOUT_MS)
    windows.flushSession()
    windows.keepSession = true
    await this.#endApplication()
    return true
  }

  async #saveAllWindows(): Promise<boolean> {
    for (const window of [...this.#needs.windows.controllers.values()]) {
      if (!(await window.tabs.saver.saveAllBeforeClosing('quit'))) return false
    }
    return true
  }

  async #confirmStoppingUploads(): Promise<boolean> {
    const { store, questions } = this.#needs
    if (!store.running) return true
    const list = store.client.multiplayer.uploads().catch(() => [])
    const late = new Promise<[]>((done) => setTimeout(() => done([]), UPLOADS_ASK_TIMEOUT_MS).unref())
    const uploads = await Promise.race([list, late])
    const inFlight = uploads.filter(({ state }) => ['queued', 'uploading', 'retrying'].includes(state)).length
    if (inFlight === 0) return true
    return questions.confirmQuitDuringUploads(inFlight)
  }

  /**
   * Asks the user what to do when the store process keeps crashing. If the user quits but then cancels because of
   * unsaved work, the store is started again, since it is needed to save that work.
   */
  async handleRepeatedStoreCrash(reason: string | null) {
    const { questions, store } = this.#needs
    if ((await questions.askAfterStoreFailure(reason)) === 'quit' && (await this.quit())) return
    store.startAfterGivingUp()
  }

  /** Ends the application after its last window has closed. */
  #lastWindowClosed() {
    if (!this.#finishing) this.#needs.platform.app.leaving(this.#endApplication().then(() => true))
  }

  async #endApplication() {
    this.#finishing = true
    const { platform, store, updater, stopping } = this.#needs
    for (const stop of stopping) stop()
    await drainGovernanceReportsWithin()
    await store.shutdown()
    platform.app.relaunchOnExit(this.#relaunch)
    if (await updater.installIfRestartRequested()) return
    await platform.app.exit(0)
  }

  /** Opens the windows again, with their tabs, after the browser that shows them has stopped. */
  #reopenAfterBrowserCrash() {
    if (this.#finishing) return
    const { windows, platform, gate } = this.#needs
    windows.flushSession()
    windows.keepSession = true
    if (this.quitting) return
    const now = Date.now()
    this.#browserEnds = [...this.#browserEnds.filter((at) => now - at < 60_000), now]
    if (this.#browserEnds.length > MAX_BROWSER_CRASHES) {
      console.error('Mirelo ends, because the browser that shows its windows keeps stopping.')
      this.#finishing = true
      return void this.#needs.store.shutdown().then(() => platform.app.exit(1))
    }
    console.warn('[windows] the browser stopped; the windows open again')
    setTimeout(() => {
      windows.keepSession = false
      void gate.reopen()
    }, REOPEN_DELAY_MS)
  }
}
