/** The commands in Help › Troubleshooting. */
import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { arch, release } from 'node:os'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { Emitter } from '../../shared/store/index.ts'
import type { FileDialogs } from '../file-dialogs.ts'
import type { Lifecycle } from '../lifecycle/lifecycle.ts'
import type { AppWindow, Platform } from '../platform/types.ts'
import type { QuestionDialogs } from '../question-dialogs.ts'
import type { Appearance } from '../settings/appearance.ts'
import type { GraphicsBackend, Settings } from '../settings/settings.ts'
import type { StoreHost } from '../store-host.ts'
import type { Windows } from '../windows/windows.ts'

const NETWORK_LOG_MS = 30_000
const NAME = 'Mirelo'

/**
 * The time is in UTC: an ISO string ending in "T14:07:09.123Z" is cut after the seconds and
 * becomes " 14.07.09". The colons have to go because the result is used in file names, and Windows
 * doesn't allow them there.
 */
const timestamp = () => new Date().toISOString().slice(0, 19).replace('T', ' ').replaceAll(':', '.')

interface TroubleshootingNeeds {
  platform: Platform
  settings: Settings
  look: Appearance
  store: StoreHost
  windows: Windows
  questions: QuestionDialogs
  files: FileDialogs
  lifecycle: Lifecycle
}

export class Troubleshooting {
  /** Emitted when the menu must be updated, because a recording has started or ended or a setting has changed */
  readonly changes = new Emitter<void>()
  /**
   * Decides which half of togglePerformanceLog runs. It changes only together with an emit on
   * `changes`, so a menu that reads it on that event stays current.
   */
  tracing = false
  /**
   * Blocks a second network recording. It stays set until the save dialog has closed and the
   * temporary folder is gone, not just for the 30 seconds.
   */
  #logging = false
  #needs: TroubleshootingNeeds

  constructor(needs: TroubleshootingNeeds) {
    this.#needs = needs
  }

  /** Asks the user where to save a file, and writes it. Returns false if the user cancels. */
  async #saveAs(window: AppWindow, title: string, name: string, write: (path: string) => Promise<unknown>) {
    const { files, platform } = this.#needs
    const saved = await files.save(window, { title, name, folder: platform.app.paths.downloads }, write)
    return saved !== null
  }

  /**
   * The folder is deleted as soon as `work` settles, so `work` must wait for everything that still
   * reads from it, including the copy to the user's chosen path. An error in `work` still reaches
   * the caller after the cleanup.
   */
  async #withTemporaryFolder(prefix: string, work: (folder: string) => Promise<unknown>) {
    const folder = await mkdtemp(join(this.#needs.platform.app.paths.temp, prefix))
    try {
      await work(folder)
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }

  async collectDebugInfo() {
    const { platform, look, settings, windows, store } = this.#needs
    // Takes the shortcuts out of the settings; everything else in them goes into the report.
    const { shortcuts: _, ...shown } = settings.read()
    return {
      app: {
        name: NAME,
        version: platform.app.version,
        ...(await platform.debug.versions()),
        locale: platform.app.language,
      },
      system: { platform: process.platform, arch: arch(), release: release() },
      graphics: {
        backend: look.resolveGraphicsBackend(),
        hardwareAccelerationDisabled: shown.disableHardwareAcceleration === true,
        info: await platform.debug.graphics().catch(() => null),
      },
      processes: await platform.debug.processes(),
      store: store.describeState(),
      windows: [...windows.controllers.values()].map(({ tabs }) => {
        // Tabs are only counted, by kind and status together. Three tabs of which two share both
        // give two keys with the counts 2 and 1, while `tabs` is 3.
        const byKindAndState: Record<string, number> = {}
        for (const { kind, status } of tabs.state.tabs) {
          byKindAndState[`${kind}:${status}`] = (byKindAndState[`${kind}:${status}`] ?? 0) + 1
        }
        return { tabs: tabs.state.tabs.length, closed: tabs.state.closed.length, byKindAndState }
      }),
      settings: shown,
      savedAt: new Date().toISOString(),
    }
  }

  async saveDebugInfo(window: AppWindow) {
    // Collected before the dialog opens, so the file describes the moment of the command, however
    // long the user takes to choose a name.
    const info = JSON.stringify(await this.collectDebugInfo(), null, 2)
    await this.#saveAs(window, t('Save Debug Info'), `${NAME} Debug Info ${timestamp()}.json`, (path) =>
      writeFile(path, info),
    )
  }

  /**
   * Returns true only when the log was saved; false means that the user cancelled or that a
   * recording was already running.
   */
  async recordNetworkLog(window: AppWindow): Promise<boolean> {
    if (this.#logging) return false
    this.#logging = true
    const { platform, questions } = this.#needs
    let saved = false
    try {
      await this.#withTemporaryFolder('net-log-', async (folder) => {
        const file = join(folder, 'net-log.json')
        await platform.debug.startNetworkLog()
        // Not awaited, because the 30 seconds must run while the message is open. Otherwise the
        // recording would last until the user dismisses it, plus 30 seconds.
        void questions.ask(window, {
          type: 'info',
          message: t('Recording the network log'),
          detail: t("You'll get a prompt after 30 seconds to save the network log file."),
          buttons: ['OK'],
          defaultId: 0,
          cancelId: 0,
        })
        await new Promise((done) => setTimeout(done, NETWORK_LOG_MS))
        // Stops into a temporary file before asking for a name, so that the time spent in the
        // dialog isn't recorded.
        await platform.debug.stopNetworkLog(file)
        const name = `${NAME} Network Log ${timestamp()}.json`
        saved = await this.#saveAs(window, t('Save Network Log'), name, (path) => copyFile(file, path))
      })
    } finally {
      this.#logging = false
    }
    return saved
  }

  async togglePerformanceLog(window: AppWindow) {
    const { platform } = this.#needs
    if (!this.tracing) {
      await platform.debug.startTrace()
      // Set only after the trace has started. If startTrace fails, the next call tries to start
      // again instead of stopping nothing.
      this.tracing = true
      return this.changes.emit()
    }
    try {
      await this.#withTemporaryFolder('perf-log-', async (folder) => {
        const file = join(folder, 'trace.json')
        await platform.debug.stopTrace(file)
        // Cleared before the save dialog opens, so the menu doesn't show a running recording while
        // the user picks a name. The `finally` below covers a failure before this point; after a
        // normal run it just emits once more.
        this.tracing = false
        this.changes.emit()
        const name = `${NAME} Performance Log ${timestamp()}.json`
        await this.#saveAs(window, t('Save Performance Log'), name, (path) => copyFile(file, path))
      })
    } finally {
      this.tracing = false
      this.changes.emit()
    }
  }

  async toggleAccelerationAndRestart(window: AppWindow) {
    const { settings, questions, lifecycle } = this.#needs
    const before = settings.read().disableHardwareAcceleration
    if (await questions.confirmRestart(window)) {
      // Toggles between true and absent, never false. The launch code turns acceleration off only
      // for exactly true, so an absent value means it is on.
      settings.update({ disableHardwareAcceleration: before ? undefined : true })
      // If the user cancels the restart, restore the setting.
      if (!(await lifecycle.quit({ relaunch: true })))
        settings.update({ disableHardwareAcceleration: before })
    }
    this.changes.emit()
  }

  /**
   * Changes how the canvas is drawn, for example with WebGL. Editors and presentations read the setting from their URL,
   * so they are reloaded with a new one.
   */
  async applyGraphicsBackend(_window: AppWindow, backend: GraphicsBackend) {
    const { settings, windows } = this.#needs
    settings.update({ graphicsBackend: backend === 'default' ? undefined : backend })
    this.changes.emit()
    const rewrite = (query: string) => {
      // Cuts out the old value before the current one is added, so repeated changes don't pile up:
      // "editor?a=1&gfx=webgl" first becomes "editor?a=1". Pages other than editors and
      // presentations keep the shortened query.
      const plain = query.replace(/&gfx=\w+/, '')
      return plain.startsWith('editor') || plain.startsWith('present')
        ? plain + this.#needs.look.backendQuery()
        : plain
    }
    await Promise.all(
      [...windows.controllers.values()].map(({ tabs }) => tabs.saver.saveAndReloadAll(rewrite)),
    )
  }
}
