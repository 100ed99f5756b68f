/** The services of the main process. Each knows the others through here. */
import type { UpdaterStatus } from '../shared/bridge.ts'
import { t } from '../shared/i18n/index.ts'
import { VUZIR_API } from '../shared/vuzir/rest.ts'
import { Account } from './account/account.ts'
import { Questions } from './ask.ts'
import { FileDialogs } from './file-dialogs.ts'
import { DataFolder } from './files.ts'
import { Gate } from './gate.ts'
import { Lifecycle } from './lifecycle.ts'
import { Look } from './look.ts'
import { AppMenu } from './menu.ts'
import type { Platform } from './platform/types.ts'
import { type DesktopPolicy, mergePolicy, storeProxyEnv } from './policy.ts'
import { Settings } from './settings.ts'
import { StoreHost } from './store-host.ts'
import { Troubleshooting } from './troubleshooting.ts'
import { type UpdateComponent, Updater } from './updater.ts'
import { Views } from './views.ts'
import { VuzirConnectionStore } from './vuzir.ts'
import { Windows } from './windows/windows.ts'

export class Shell {
  readonly platform: Platform
  readonly data: DataFolder
  readonly settings: Settings
  policy: DesktopPolicy = mergePolicy([])
  readonly gate: Gate
  readonly look: Look
  readonly views: Views
  readonly store: StoreHost
  readonly windows: Windows
  readonly account: Account
  readonly questions: Questions
  readonly files: FileDialogs
  readonly troubleshooting: Troubleshooting
  readonly updater: Updater
  readonly menu: AppMenu
  readonly lifecycle: Lifecycle
  readonly vuzir: VuzirConnectionStore
  /** What else has to stop before the application ends. */
  readonly stopping: (() => void)[] = []

  constructor(platform: Platform, updates: UpdateComponent | null = null, vuzirApi = VUZIR_API) {
    this.platform = platform
    this.data = new DataFolder(platform.app.paths.userData)
    this.settings = new Settings(this.data)
    this.look = new Look(this)
    this.views = new Views(this)
    this.store = new StoreHost(this)
    this.windows = new Windows(this)
    this.account = new Account(this)
    this.gate = new Gate(this)
    this.questions = new Questions(platform)
    this.files = new FileDialogs(platform)
    this.troubleshooting = new Troubleshooting(this)
    this.updater = new Updater(
      updates,
      {
        announce: (status) => this.#announceUpdate(status),
        quit: () => void this.lifecycle.quit(),
        now: Date.now,
      },
      platform.app.version,
    )
    this.menu = new AppMenu(this)
    this.lifecycle = new Lifecycle(this)
    this.vuzir = new VuzirConnectionStore(this.data, { api: vuzirApi, fetch }, { keys: platform.keys })
  }

  proxy() {
    return storeProxyEnv(this.policy)
  }

  async #announceUpdate({ state, current }: UpdaterStatus) {
    const window = this.windows.front?.win ?? null
    const name = 'Mirelo'
    const ok = { buttons: ['OK'], defaultId: 0, cancelId: 0 }
    if (state.kind === 'upToDate') {
      const detail = t('{name} {version} is the latest version.', { name, version: current })
      await this.questions.ask(window, { type: 'info', message: t('You’re up to date'), detail, ...ok })
    } else if (state.kind === 'error') {
      const detail = `${t('Check your internet connection and try again.')}\n\n${state.message}`
      await this.questions.ask(window, {
        type: 'warning',
        message: t('Couldn’t check for updates'),
        detail,
        ...ok,
      })
    } else if (state.kind === 'ready') {
      const answer = await this.questions.ask(window, {
        type: 'info',
        message: t('{name} {version} is ready to install', { name, version: state.version }),
        detail: t('Restart to update now, or it installs the next time you quit.'),
        buttons: ['Restart to Update', 'Later'],
        defaultId: 0,
        cancelId: 1,
      })
      if (answer === 'Restart to Update') this.updater.restart()
    }
  }
}
