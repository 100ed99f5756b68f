/** Quitting: nothing closes before everything is saved or let go, and one "stay" calls it all off. */

import type { Questions } from '../ask.ts'
import { drainGovernanceReportsWithin } from '../governance-reports.ts'
import type { Updater } from '../help/updater.ts'
import type { Platform } from '../platform/types.ts'
import type { StoreHost } from '../store-host.ts'
import type { Windows } from '../windows/windows.ts'
import { within } from '../within.ts'
import type { Gate } from './gate.ts'

const UPLOADS_ASK_TIMEOUT_MS = 2000
/** A browser that has stuck must not hold the end back. */
const BOUNDS_TIMEOUT_MS = 1000
/** A browser that dies this often in a minute won't come back. */
const MOST_BROWSER_ENDS = 3
/** Time for what is left of the old browser to let go of its profile. */
const AGAIN_MS = 300

interface LifecycleNeeds {
  platform: Platform
  store: StoreHost
  windows: Windows
  gate: Gate
  questions: Questions
  updater: Updater
  /** What else has to stop before the application ends. */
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
    needs.platform.app.on('browserGone', () => this.#browserGone())
  }

  get quitting(): boolean {
    return this.#quitting !== null
  }

  /** False when the user stayed. */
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
    // asked before any window closes: afterwards a "no" would come too late
    const settled = (await this.#uploadsMayStop()) && (await this.#settleWindows())
    if (!settled) {
      // a later quit must not open the application again
      this.#relaunch = false
      return false
    }
    const bounds = [...windows.controllers.values()].map((window) => window.refreshBounds())
    await within(Promise.all(bounds), BOUNDS_TIMEOUT_MS)
    windows.flushSession()
    windows.keepSession = true
    await this.#finish()
    return true
  }

  async #settleWindows(): Promise<boolean> {
    for (const window of [...this.#needs.windows.controllers.values()]) {
      if (!(await window.tabs.keeping.settleAll('quit'))) return false
    }
    return true
  }

  async #uploadsMayStop(): Promise<boolean> {
    const { store, questions } = this.#needs
    if (!store.running) return true
    const list = store.client.multiplayer.uploads().catch(() => [])
    const late = new Promise<[]>((done) => setTimeout(() => done([]), UPLOADS_ASK_TIMEOUT_MS).unref())
    const uploads = await Promise.race([list, late])
    const inFlight = uploads.filter(({ state }) => ['queued', 'uploading', 'retrying'].includes(state)).length
    if (inFlight === 0) return true
    return questions.uploadsInFlight(inFlight)
  }

  /** The store keeps stopping. Who wants to quit, but stays for what isn't saved, needs it more than anybody. */
  async storeGone(reason: string | null) {
    const { questions, store } = this.#needs
    if ((await questions.storeGone(reason)) === 'quit' && (await this.quit())) return
    store.retry()
  }

  /** Outside macOS an application without windows has ended. */
  #lastWindowClosed() {
    if (!this.#finishing) this.#needs.platform.app.leaving(this.#finish().then(() => true))
  }

  async #finish() {
    this.#finishing = true
    const { platform, store, updater, stopping } = this.#needs
    for (const stop of stopping) stop()
    await drainGovernanceReportsWithin()
    await store.shutdown()
    platform.app.relaunchOnExit(this.#relaunch)
    if (await updater.exitForUpdate()) return
    await platform.app.exit(0)
  }

  /** The windows died with the browser, nobody closed them: they come back as they were. */
  #browserGone() {
    if (this.#finishing) return
    const { windows, platform, gate } = this.#needs
    windows.flushSession()
    windows.keepSession = true
    if (this.quitting) return
    const now = Date.now()
    this.#browserEnds = [...this.#browserEnds.filter((at) => now - at < 60_000), now]
    if (this.#browserEnds.length > MOST_BROWSER_ENDS) {
      console.error('Mirelo ends, because the browser that shows its windows keeps stopping.')
      this.#finishing = true
      return void this.#needs.store.shutdown().then(() => platform.app.exit(1))
    }
    console.warn('[windows] the browser stopped; the windows open again')
    setTimeout(() => {
      windows.keepSession = false
      void gate.reopen()
    }, AGAIN_MS)
  }
}
