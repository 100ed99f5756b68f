/**
 * Creates the services of the main process in the order of their dependencies. Each service receives the earlier
 * services that it needs, and notifies later services through events. Services declare the parts they need in an
 * interface, instead of depending on this class.
 */
import { VUZIR_API } from '../shared/vuzir/rest.ts'
import { Account } from './account/account.ts'
import { DataFolder } from './data-folder.ts'
import { FileDialogs } from './file-dialogs.ts'
import { Troubleshooting } from './help/troubleshooting.ts'
import { type UpdateInstaller, Updater } from './help/updater.ts'
import { Lifecycle } from './lifecycle/lifecycle.ts'
import { SignInGate } from './lifecycle/sign-in-gate.ts'
import { AppMenu } from './menu/app-menu.ts'
import type { Platform } from './platform/types.ts'
import { QuestionDialogs } from './question-dialogs.ts'
import { Appearance } from './settings/appearance.ts'
import { Settings } from './settings/settings.ts'
import { StoreHost } from './store-host.ts'
import { Views } from './views.ts'
import { VuzirConnectionStore } from './vuzir-connection.ts'
import { Windows } from './windows/windows.ts'

/**
 * Builds each main-process service once and exposes it as a readonly field. Several services
 * receive the shell itself, so while the constructor runs they can read only the fields assigned
 * above their own line; later fields are still undefined. Callbacks that need a later service look
 * it up through `this` when they run. Constructing the shell doesn't spawn the store process,
 * which waits for `store.start`.
 */
export class Shell {
  readonly platform: Platform
  readonly data: DataFolder
  readonly questions: QuestionDialogs
  readonly files: FileDialogs
  readonly settings: Settings
  readonly look: Appearance
  readonly store: StoreHost
  readonly account: Account
  readonly views: Views
  readonly windows: Windows
  readonly gate: SignInGate
  readonly updater: Updater
  /** Functions that stop further services before the application ends. */
  readonly stopping: (() => void)[] = []
  readonly lifecycle: Lifecycle
  readonly troubleshooting: Troubleshooting
  readonly menu: AppMenu
  readonly vuzir: VuzirConnectionStore

  constructor(platform: Platform, updates: UpdateInstaller | null = null, vuzirApi = VUZIR_API) {
    this.platform = platform
    this.data = new DataFolder(platform.app.paths.userData)
    this.questions = new QuestionDialogs(platform)
    this.files = new FileDialogs(platform)
    this.settings = new Settings(this.data)
    this.look = new Appearance(platform.system, this.settings)
    // `StoreHost` subscribes to `look.changes` in its constructor, so `look` has to be assigned
    // before this line.
    this.store = new StoreHost(this)
    this.account = new Account(this)
    this.views = new Views(this)
    this.windows = new Windows(this)
    this.gate = new SignInGate(this)
    this.updater = new Updater(
      updates,
      {
        announce: async (status) => {
          // The window is looked up when the status is announced, and is null if none is in front.
          // The restart happens only if the dialog resolves to a truthy answer.
          if (await this.questions.showUpdateStatus(this.windows.front?.win ?? null, status))
            this.updater.restartToUpdate()
        },
        // `lifecycle` is still undefined here. The arrow function delays the lookup until the
        // updater quits, whereas passing `this.lifecycle.quit` directly would throw in the
        // constructor.
        quit: () => void this.lifecycle.quit(),
        now: Date.now,
      },
      platform.app.version,
    )
    this.lifecycle = new Lifecycle(this)
    this.troubleshooting = new Troubleshooting(this)
    this.menu = new AppMenu(this)
    this.vuzir = new VuzirConnectionStore(this.data, { api: vuzirApi, fetch }, { keys: platform.keys })
  }
}
