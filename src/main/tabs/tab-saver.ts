/**
 * Saves the work in tabs before they close, reload or are unloaded. Also handles pages that crash or stop responding.
 */

import { type FlushOutcome, requestFlush } from './flush.ts'
import { isPageTab, type TabRecord } from './state.ts'
import type { LoadedTab, TabManager } from './tab-manager.ts'
import { getDisplayTitle } from './tab-manager.ts'
import { DISCARD_IDLE_MS, DISCARD_SWEEP_MS, findTabsToUnload, maxLoadedEditors } from './unload-rules.ts'

/**
 * Time limit for Home and the tab strip to save before their window closes. At most a half-typed name could be lost, so
 * the user isn't asked if saving fails.
 */
const HOME_FLUSH_TIMEOUT_MS = 2000
/** The longest delay that `setTimeout` supports. Used to wait without a time limit. */
const MAX_TIMER_MS = 2 ** 31 - 1

export class TabSaver {
  #tabs: TabManager
  /** The latest request to close tabs. Requests run one after another, because each may ask the user questions. */
  #lastRequest: Promise<unknown> = Promise.resolve()
  /**
   * Set while `saveAndCloseActiveTab` closes a tab. Resolves with the id of the tab that comes to the front next, or
   * undefined if the user keeps the tab open.
   */
  #closing: Promise<string | undefined> | null = null
  #sweepTimer: NodeJS.Timeout | undefined
  #unfocusedSince: number | null = null
  #off = () => {}

  constructor(tabs: TabManager) {
    this.#tabs = tabs
  }

  startUnloadingUnusedTabs() {
    this.#sweepTimer = setInterval(() => {
      if (this.#unfocusedSince === null || Date.now() - this.#unfocusedSince < DISCARD_IDLE_MS)
        void this.unloadUnusedTabs()
    }, DISCARD_SWEEP_MS)
    this.#sweepTimer.unref()
    this.#off = this.#tabs.ctl.win.on('state', ({ focused }) => {
      if (!focused) {
        this.#unfocusedSince ??= Date.now()
        return
      }
      const long = this.#unfocusedSince !== null && Date.now() - this.#unfocusedSince >= DISCARD_IDLE_MS
      this.#unfocusedSince = null
      if (long) void this.unloadUnusedTabs()
    })
  }

  destroy() {
    clearInterval(this.#sweepTimer)
    this.#off()
  }

  #runInTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = this.#lastRequest.then(work)
    this.#lastRequest = run.catch(() => {})
    return run
  }

  /**
   * Saves and closes tabs one after another. If the user keeps one open, the remaining tabs stay open, too, and the
   * result is false.
   */
  saveAndCloseTabs(tabIds: string[]): Promise<boolean> {
    return this.#runInTurn(async () => {
      for (const id of tabIds) {
        if (!this.#tabs.tab(id)) continue
        if (!(await this.saveBeforeClosing(id, 'close'))) return false
        this.#tabs.dispatch({ type: 'close', ids: [id] })
      }
      return true
    })
  }

  /**
   * Closes the front tab. When the user presses the shortcut repeatedly, each call waits for the previous one and then
   * closes the tab that has come to the front. It does nothing if the user kept the previous tab open or has switched
   * to another one.
   */
  async saveAndCloseActiveTab(): Promise<void> {
    const last = this.#closing
    const next = this.#runInTurn(async () => {
      const id = last ? await last : this.#tabs.front?.id
      if (!id || id !== this.#tabs.front?.id || !(await this.saveBeforeClosing(id, 'close'))) return undefined
      this.#tabs.dispatch({ type: 'close', ids: [id] })
      return this.#tabs.front?.id
    })
    this.#closing = next
    try {
      await next
    } finally {
      if (this.#closing === next) this.#closing = null
    }
  }

  #loadedTab(id: string): LoadedTab | null {
    const tab = this.#tabs.tab(id)
    const runtime = this.#tabs.loadedTabs.get(id)
    return tab && runtime && !runtime.crashed && !isPageTab(tab) ? runtime : null
  }

  /** Saves a tab, and asks the user what to do if that fails. Returns true if the tab may be closed. */
  async saveBeforeClosing(id: string, action: 'close' | 'quit'): Promise<boolean> {
    for (;;) {
      const runtime = this.#loadedTab(id)
      if (!runtime) return true
      const next = await this.#resolveOutcome(id, await requestFlush(runtime.view, action), action)
      if (next !== 'again') return next === 'go'
    }
  }

  async #resolveOutcome(
    id: string,
    outcome: FlushOutcome,
    action: 'close' | 'quit',
  ): Promise<'go' | 'stay' | 'again'> {
    const tab = this.#tabs.tab(id)
    if (outcome.ok || !tab) return 'go'
    const { questions } = this.#tabs.needs
    const { win } = this.#tabs.ctl
    // bring the window to the front: when the application quits, the question may be about a tab in a window behind
    // others
    win.focus()
    if (outcome.timeout) {
      const question = new AbortController()
      const runtime = this.#loadedTab(id)
      // the question is withdrawn if the page finishes saving after all
      const late = runtime && requestFlush(runtime.view, action, MAX_TIMER_MS)
      void late?.then(() => question.abort())
      const answer = await questions.askAfterSaveTimeout(
        win,
        getDisplayTitle(tab),
        action,
        outcome.works,
        question.signal,
      )
      if (question.signal.aborted) return this.#resolveOutcome(id, await late!, action)
      return answer === 'go' ? 'go' : 'again'
    }
    const answer = await questions.askAfterFailedSave(win, getDisplayTitle(tab), outcome.error, action)
    return answer === 'go' ? 'go' : answer === 'retry' ? 'again' : 'stay'
  }

  /**
   * Saves all tabs before the window closes. All pages save at the same time. Then the user is asked about each page
   * that couldn't save. Returns false if the user cancels.
   */
  saveAllBeforeClosing(action: 'close' | 'quit'): Promise<boolean> {
    return this.#runInTurn(async () => {
      const { home, ctl } = this.#tabs
      await Promise.all([home, ctl.tabbar].map((page) => requestFlush(page, action, HOME_FLUSH_TIMEOUT_MS)))
      const asked = this.#tabs.state.tabs.map(({ id }) => {
        const runtime = this.#loadedTab(id)
        return {
          id,
          outcome: runtime ? requestFlush(runtime.view, action) : Promise.resolve({ ok: true } as const),
        }
      })
      for (const { id, outcome } of asked) {
        const next = await this.#resolveOutcome(id, await outcome, action)
        if (next === 'stay' || (next === 'again' && !(await this.saveBeforeClosing(id, action)))) return false
      }
      return true
    })
  }

  /** Saves all tabs without asking the user anything, for example before the device goes to sleep. */
  async saveAllWithoutAsking(timeoutMs?: number) {
    const live = this.#tabs.state.tabs.flatMap(({ id }) => this.#loadedTab(id) ?? [])
    await Promise.all(live.map((runtime) => requestFlush(runtime.view, 'hide', timeoutMs)))
  }

  async offerReloadAfterCrash(id: string) {
    const runtime = this.#tabs.loadedTabs.get(id)
    const tab = this.#tabs.tab(id)
    if (!runtime || !tab || runtime.asking) return
    runtime.asking = true
    const answer = await this.#tabs.needs.questions.askAfterCrash(this.#tabs.ctl.win, getDisplayTitle(tab))
    runtime.asking = false
    if (this.#tabs.loadedTabs.get(id) !== runtime || !runtime.crashed) return
    if (answer === 'close') this.#tabs.dispatch({ type: 'close', ids: [id] })
    else await this.saveAndReload(id)
  }

  async offerReloadAfterHang(id: string) {
    const runtime = this.#tabs.loadedTabs.get(id)
    const tab = this.#tabs.tab(id)
    if (!runtime || !tab || runtime.hung) return
    const question = new AbortController()
    runtime.hung = question
    const { questions } = this.#tabs.needs
    const answer = await questions.askAboutUnresponsivePage(
      this.#tabs.ctl.win,
      getDisplayTitle(tab),
      question.signal,
    )
    if (runtime.hung === question) runtime.hung = null
    if (answer === 'reload' && !question.signal.aborted) this.#restartProcess(id, runtime)
  }

  /**
   * Reloads a page that doesn't respond by ending its process. When the process has ended, the view loads the page
   * again in a new one.
   */
  #restartProcess(id: string, runtime: LoadedTab) {
    if (this.#tabs.loadedTabs.get(id) !== runtime) return
    runtime.restarting = true
    this.#tabs.dispatch({ type: 'status', id, status: 'loading' })
    runtime.view.kill()
  }

  async saveAndReload(id: string) {
    const runtime = this.#tabs.loadedTabs.get(id)
    const tab = this.#tabs.tab(id)
    if (!runtime || !tab) return
    while (!runtime.crashed && !isPageTab(tab)) {
      let outcome = await requestFlush(runtime.view, 'reload')
      // the page has saved, but an export is taking too long: the reload cancels it, so save edits that were made
      // during the export
      if (!outcome.ok && outcome.timeout && outcome.works) outcome = await requestFlush(runtime.view, 'hide')
      if (outcome.ok) break
      if (outcome.timeout) return this.#restartProcess(id, runtime)
      const { questions } = this.#tabs.needs
      const answer = await questions.askAfterFailedSave(
        this.#tabs.ctl.win,
        getDisplayTitle(tab),
        outcome.error,
        'reload',
      )
      if (answer === 'cancel') return
      if (answer === 'go') break
    }
    this.#load(id, runtime)
  }

  #load(id: string, runtime: LoadedTab, query = runtime.view.query) {
    if (this.#tabs.loadedTabs.get(id) !== runtime) return
    runtime.crashed = false
    this.#tabs.dispatch({ type: 'status', id, status: 'loading' })
    runtime.view.load(query)
  }

  /**
   * Saves and reloads all pages. `rewriteQuery` can change the query string with which a page is loaded. A page that
   * can't save isn't reloaded.
   */
  async saveAndReloadAll(rewriteQuery: (query: string) => string = (query) => query) {
    const spare = this.#tabs.spare.view()
    if (spare && rewriteQuery(spare.query) !== spare.query) spare.load(rewriteQuery(spare.query))
    await Promise.all(
      [...this.#tabs.loadedTabs].map(async ([id, runtime]) => {
        const live = this.#loadedTab(id)
        const outcome = live ? await requestFlush(live.view, 'reload') : null
        if (outcome && !outcome.ok) return
        if (!runtime.view.destroyed && runtime.view.state !== 'gone') {
          this.#load(id, runtime, rewriteQuery(runtime.view.query))
        }
      }),
    )
  }

  async unloadUnusedTabs() {
    const loaded = [...this.#tabs.loadedTabs.keys()]
    for (const id of findTabsToUnload(this.#tabs.state, loaded, Date.now())) await this.saveAndUnload(id)
  }

  /**
   * Unloads tabs in all windows until the remaining editors fit into the device's memory. The least recently viewed
   * files are unloaded first.
   */
  async unloadExcessEditors() {
    const { windows, platform } = this.#tabs.needs
    const live = () =>
      [...windows.controllers.values()].flatMap(({ tabs }) =>
        tabs.state.tabs.filter((tab) => tabs.saver.#loadedTab(tab.id)).map((tab) => ({ tabs, tab })),
      )
    const most = maxLoadedEditors(platform.system.memoryMb)
    const seen = ({ tab }: { tab: TabRecord }) => tab.viewedAt ?? 0
    for (const { tabs, tab } of live().sort((a, b) => seen(a) - seen(b))) {
      if (live().length <= most) return
      if (tab.kind === 'file') await tabs.saver.saveAndUnload(tab.id)
    }
  }

  /**
   * Unloads a tab's page to free its memory. Returns false if the tab stays loaded, because it is visible, pinned or
   * can't be saved.
   */
  async saveAndUnload(id: string): Promise<boolean> {
    const runtime = this.#loadedTab(id)
    const viewedAt = this.#tabs.tab(id)?.viewedAt
    const refused = () => {
      const tab = this.#tabs.tab(id)
      return (
        !tab ||
        tab.pinned === true ||
        tab.status === 'unresponsive' ||
        tab.viewedAt !== viewedAt ||
        this.#tabs.visibleTabIds.includes(id) ||
        this.#loadedTab(id) !== runtime
      )
    }
    if (!runtime || refused()) return false
    const memory = runtime.view.memoryMb()
    const outcome = await requestFlush(runtime.view, 'discard')
    const mb = await memory
    if (!outcome.ok || refused()) return false
    this.#tabs.unload(id)
    this.#tabs.dispatch({ type: 'status', id, status: 'discarded' })
    if (mb !== null) this.#tabs.freedMemory.set(id, mb)
    return true
  }
}
