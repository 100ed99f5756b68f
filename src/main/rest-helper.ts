import type { Account } from './account/account.ts'
import type { View } from './platform/types.ts'
import type { StoreHost } from './store-host.ts'
import type { Views } from './views.ts'
import type { Windows } from './windows/windows.ts'

/** Maximum number of hidden editors at a time, because each has a whole document in memory. */
const MAX_HELPERS = 2
/** How long a hidden editor stays open without a request, in ms. */
const HELPER_IDLE_MS = 5 * 60_000
/** How often to look for hidden editors that can be closed, in ms. */
const HELPER_SWEEP_MS = 30_000
/** How long the user's setting for hidden editors is cached, in ms. */
const SETTING_FRESH_MS = 60_000

/**
 * An event from the store about a shared file:
 * - `restWanted`: a REST request needs the file to be open in an editor.
 * - `restJob`: an open editor is handling such a request.
 */
interface RestEvent {
  fileKey?: string
  state?: { role?: string | null }
  restJob?: unknown
  restWanted?: boolean
}

interface Helper {
  view: View
  lastJob: number
}

interface RestHelperHost {
  open(fileKey: string): View | null
  close(view: View): void
  isOpenInTab(fileKey: string): boolean
  enabled(): Promise<boolean>
  log(text: string): void
  now?: () => number
}

/**
 * Opens files in hidden editors while other programs access them through the REST API. Files that are open in a tab
 * don't need one.
 */
export class HiddenRestEditors {
  readonly #helpers = new Map<string, Helper>()
  readonly #opening = new Set<string>()
  readonly #sweeping: NodeJS.Timeout
  readonly #now: () => number
  #setting: { on: boolean; at: number } | null = null

  constructor(private readonly host: RestHelperHost) {
    this.#now = host.now ?? Date.now
    this.#sweeping = setInterval(() => this.closeUnused(), HELPER_SWEEP_MS)
    this.#sweeping.unref()
  }

  /** Returns the keys of the files that are open in hidden editors. */
  open(): string[] {
    return [...this.#helpers.keys()]
  }

  async onEvent({ fileKey, state, restJob, restWanted }: RestEvent): Promise<void> {
    const helper = fileKey === undefined ? undefined : this.#helpers.get(fileKey)
    if (helper && restJob) helper.lastJob = this.#now()
    if (!fileKey || !restWanted || this.#opening.has(fileKey) || state?.role !== 'owner') return
    const isNeeded = () =>
      !this.#helpers.has(fileKey) &&
      !this.host.isOpenInTab(fileKey) &&
      this.#helpers.size + this.#opening.size <= MAX_HELPERS
    this.#opening.add(fileKey)
    try {
      if (!isNeeded() || !(await this.isEnabled()) || !isNeeded()) return
      const view = this.host.open(fileKey)
      if (!view) return
      this.#helpers.set(fileKey, { view, lastJob: this.#now() })
      // the page has crashed or its window was closed, so forget the hidden editor
      view.on('destroyed', () => this.#helpers.get(fileKey)?.view === view && this.#helpers.delete(fileKey))
      this.host.log(`[rest] helper opened for ${fileKey}`)
    } finally {
      this.#opening.delete(fileKey)
    }
  }

  closeUnused(): void {
    for (const [fileKey, { lastJob }] of this.#helpers)
      if (this.#now() - lastJob >= HELPER_IDLE_MS || this.host.isOpenInTab(fileKey)) this.close(fileKey)
  }

  /**
   * Closes a file's hidden editor. Must be called before a tab opens the file, because only one editor can have it
   * open.
   */
  close(fileKey: string): void {
    const helper = this.#helpers.get(fileKey)
    this.#helpers.delete(fileKey)
    if (!helper) return
    this.host.close(helper.view)
    this.host.log(`[rest] helper closed for ${fileKey}`)
  }

  async isEnabled(): Promise<boolean> {
    const now = this.#now()
    if (!this.#setting || now - this.#setting.at >= SETTING_FRESH_MS)
      this.#setting = { on: await this.host.enabled().catch(() => false), at: now }
    return this.#setting.on
  }

  /**
   * Updates the cached setting that allows hidden editors. Null means that the setting is unknown and must be read
   * again.
   */
  setEnabled(on: boolean | null): void {
    this.#setting = on === null ? null : { on, at: this.#now() }
    if (on === false) for (const fileKey of this.open()) this.close(fileKey)
  }

  dispose(): void {
    clearInterval(this.#sweeping)
    for (const fileKey of this.open()) this.close(fileKey)
  }
}

/**
 * Starts hidden editors for files that the signed-in user owns, unless the user's settings forbid it. Returns a
 * function that stops them.
 */
export function startHiddenRestEditors({
  account,
  store,
  views,
  windows,
}: {
  account: Account
  store: StoreHost
  views: Views
  windows: Windows
}): () => void {
  const hidden = new Set<View>()
  const helper = new HiddenRestEditors({
    open(fileKey) {
      const window = windows.front
      if (!window) return null
      const query = `editor&file=${encodeURIComponent(fileKey)}&restHelper`
      const view = views.create('editor', window, null, query, fileKey)
      hidden.add(view)
      view.on('destroyed', () => hidden.delete(view))
      return view
    },
    close: (view) => view.destroy(),
    isOpenInTab: (fileKey) =>
      views
        .all()
        .some(([view, info]) => info.role === 'editor' && info.fileKey === fileKey && !hidden.has(view)),
    async enabled() {
      const { status, body } = await account.request({ method: 'GET', path: '/me/profile' })
      const { prefs } = (body ?? {}) as { prefs?: { restHelper?: boolean } }
      return status === 200 && prefs?.restHelper !== false
    },
    log: (text) => console.log(text),
  })
  views.showListeners.push((fileKey) => helper.close(fileKey))
  const offPrefs = account.prefsSaved.on(({ restHelper }) => {
    if (typeof restHelper === 'boolean') helper.setEnabled(restHelper)
  })
  const end = store.client.multiplayer.watch((event) => void helper.onEvent(event))
  return () => {
    end()
    offPrefs()
    helper.dispose()
  }
}
