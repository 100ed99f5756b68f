/** Checks for a new version once a day, downloads it, and installs it when the user chooses to restart. */

import type { UpdaterState, UpdaterStatus } from '../../shared/bridge.ts'
import { updateCalls } from '../../shared/calls/updates.ts'
import { registerCallHandlers, sendEventToPages } from '../calls.ts'
import type { Platform } from '../platform/types.ts'

const FIRST_CHECK_MS = 30_000
const HOUR_MS = 60 * 60 * 1000
const CHECK_EVERY_MS = 24 * HOUR_MS
/**
 * How long a requested restart stays valid, in ms. If the user cancels the restart and quits later, the application
 * isn't opened again.
 */
const RESTART_MS = 2000

/** Checks for updates, downloads them and verifies their signatures. */
export interface UpdateInstaller {
  on(listener: (event: UpdateEvent) => void): void
  check(): Promise<void>
  /** Ends the application, installs the update, and opens the application again */
  install(): Promise<void>
}
export type UpdateEvent =
  | { type: 'available'; version: string | null }
  | { type: 'progress'; percent: number }
  | { type: 'none' }
  | { type: 'downloaded'; version: string | null }
  | { type: 'error'; error: Error }

export interface UpdaterHost {
  announce(status: UpdaterStatus): Promise<void>
  quit(): void
  now(): number
}

export interface UpdaterConditions {
  packaged: boolean
  platform: string
  disableUpdater: boolean
  /** Whether an administrator has installed the application from an MSI package, which also provides its updates */
  msi: boolean
  /**
   * Whether the application was installed by the installer that supports updates, which is recognised by its
   * uninstaller
   */
  nsis: boolean
}

export function whyUpdaterIsDisabled(conditions: UpdaterConditions): string | null {
  if (!conditions.packaged) return 'not packaged'
  if (conditions.disableUpdater) return 'disabled by policy'
  if (conditions.platform === 'win32' && conditions.msi) return 'installed by a package'
  return conditions.platform === 'win32' && !conditions.nsis ? 'not installed' : null
}

export class Updater {
  #component: UpdateInstaller | null
  #host: UpdaterHost
  #current: string
  #state: UpdaterState = { kind: 'idle' }
  #manual = false
  #lastCheck = Number.NEGATIVE_INFINITY
  #restartAskedAt = Number.NEGATIVE_INFINITY
  #restartRequested = false
  #timers: NodeJS.Timeout[] = []
  #listeners = new Set<(status: UpdaterStatus) => void>()

  /** `component` is null if updates are disabled. */
  constructor(component: UpdateInstaller | null, host: UpdaterHost, current: string) {
    this.#component = component
    this.#host = host
    this.#current = current
    component?.on((event) => this.#take(event))
  }

  start() {
    if (!this.#component) return
    const first = setTimeout(() => this.check(false), FIRST_CHECK_MS)
    const tick = setInterval(() => this.checkIfDue(), HOUR_MS)
    first.unref()
    tick.unref()
    this.#timers.push(first, tick)
  }

  stop() {
    for (const timer of this.#timers.splice(0)) clearTimeout(timer)
  }

  onChange(listener: (status: UpdaterStatus) => void) {
    this.#listeners.add(listener)
  }

  status(): UpdaterStatus {
    return {
      enabled: this.#component !== null,
      state: this.#state,
      manual: this.#manual,
      current: this.#current,
    }
  }

  #setState(state: UpdaterState) {
    this.#state = state
    this.#notifyListeners()
  }

  #notifyListeners() {
    for (const listener of this.#listeners) listener(this.status())
  }

  #showStatusToUser() {
    this.#host.announce(this.status()).catch((error) => console.warn('[updater] message box', error))
  }

  #take(event: UpdateEvent) {
    const loading = this.#state.kind === 'downloading' ? this.#state.version : null
    switch (event.type) {
      case 'available':
        return this.#setState({ kind: 'downloading', percent: 0, version: event.version })
      case 'progress': {
        const percent = Math.max(0, Math.min(100, Math.round(event.percent)))
        return this.#setState({ kind: 'downloading', percent, version: loading })
      }
      case 'none':
        this.#setState({ kind: 'upToDate', version: this.#current })
        break
      case 'downloaded':
        this.#setState({ kind: 'ready', version: event.version ?? loading ?? '' })
        break
      case 'error':
        return this.#failed(event.error)
    }
    if (this.#manual) this.#showStatusToUser()
  }

  #failed(error: Error) {
    console.warn('[updater] check or download failed', error.message)
    if (['ready', 'error', 'idle'].includes(this.#state.kind)) return
    if (!this.#manual) return this.#setState({ kind: 'idle' })
    this.#setState({ kind: 'error', message: error.message })
    this.#showStatusToUser()
  }

  check(isManual: boolean) {
    if (!this.#component) return
    const { kind } = this.#state
    const busy = kind === 'ready' || kind === 'checking' || kind === 'downloading'
    if (busy && !isManual) return
    this.#manual = isManual
    if (kind === 'ready') return this.#showStatusToUser()
    if (busy) return this.#notifyListeners()
    this.#lastCheck = this.#host.now()
    this.#setState({ kind: 'checking' })
    this.#component.check().catch((error) => this.#failed(error))
  }

  checkIfDue() {
    if (this.#host.now() - this.#lastCheck >= CHECK_EVERY_MS) this.check(false)
  }

  restartToUpdate() {
    if (this.#state.kind !== 'ready') return
    this.#restartRequested = true
    this.#restartAskedAt = this.#host.now()
    this.#host.quit()
  }

  beforeQuit() {
    if (this.#host.now() - this.#restartAskedAt > RESTART_MS) this.#restartRequested = false
  }

  /**
   * Installs the downloaded update as the last step of quitting, if the user chose to restart for it. Returns whether
   * this ends the application.
   */
  async installIfRestartRequested(): Promise<boolean> {
    if (!this.#component || !this.#restartRequested || this.#state.kind !== 'ready') return false
    this.#restartRequested = false
    this.stop()
    await this.#component.install()
    return true
  }
}

export function registerUpdateCalls(platform: Platform, updater: Updater): void {
  registerCallHandlers(platform.channels, updateCalls, {
    get: () => updater.status(),
    restart: () => updater.restartToUpdate(),
  })
  updater.onChange((status) => sendEventToPages(platform.views(), updateCalls, 'onState', status))
}
