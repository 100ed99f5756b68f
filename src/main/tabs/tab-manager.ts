import type { MenuStatePatch, TabAttach, TabsSnapshot } from '../../shared/bridge.ts'
import { tabCalls } from '../../shared/calls/tabs.ts'
import { isCommandId } from '../../shared/commands/menu.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import type { LinkedPosition } from '../../shared/shared-link.ts'
import { HOME_TAB_ID } from '../../shared/tabs.ts'
import { sendEventToPages } from '../calls.ts'
import type { Off, Rect, View } from '../platform/types.ts'
import { requestFlush } from './flush.ts'
import { HomePage } from './home-page.ts'
import type { TabNeeds, TabWindow } from './needs.ts'
import { type TabAction, tabsReducer } from './reducer.ts'
import { SpareEditor } from './spare-editor.ts'
import {
  findSplitPartner,
  groupsOf,
  haveSameContent,
  isPageTab,
  type TabRecord,
  type TabsState,
} from './state.ts'
import { TabFiles } from './tab-files.ts'
import { TabSaver } from './tab-saver.ts'
import { findTabsToLoadAtStart } from './unload-rules.ts'

/** Width of the gap between the two halves of a split view, in pixels. */
const SPLIT_GAP = 1
const MAX_OPEN_RECORDS = 10

export interface MenuState {
  enabled: Record<string, boolean>
  checked: Record<string, boolean>
}

/** The loaded page of a tab, and the state of the page's process. */
export interface LoadedTab {
  view: View
  crashed: boolean
  /** Whether the page shows an error because its file can't be opened. */
  failed?: boolean
  /** Whether the page was loaded because the user returned to a tab that had been unloaded to free memory. */
  woken: boolean
  /** Set while the user is being asked about a page that doesn't respond. Aborting it withdraws the question. */
  hung: AbortController | null
  /** Whether the user is being asked about a crash of the page. */
  asking: boolean
  /** Whether the page's process is being ended on purpose, to reload the page. */
  restarting: boolean
}

interface OpenRecord {
  at: number
  fileKey: string
  tabId: string
  adopted: boolean
  view: string
}

/** Returns the title that is shown on a tab. Fixed titles are translated. */
export const getDisplayTitle = (tab: Pick<TabRecord, 'kind' | 'title'>) =>
  tab.kind === 'new-tab'
    ? t('New tab')
    : tab.kind === 'developer'
      ? t('Developer')
      : tab.title || t('Untitled')

export class TabManager {
  readonly ctl: TabWindow
  readonly primary: boolean
  readonly home: View
  readonly saver: TabSaver
  readonly files: TabFiles
  readonly spare: SpareEditor
  readonly loadedTabs = new Map<string, LoadedTab>()
  readonly menuStates = new Map<string, MenuState>()
  /** Memory in MB that was freed by unloading a tab, by tab id. Removed when the tab loads again. */
  readonly freedMemory = new Map<string, number>()
  state: TabsState
  shownTabId: string | null = null
  /** When the user last pressed a key in one of the window's pages, in ms since 1970. */
  typedAt = 0
  visibleTabIds: string[] = []
  /** Key of the file in the front tab. */
  #viewed: string | null = null
  readonly needs: TabNeeds
  #openRecords: OpenRecord[] = []
  /**
   * The file that is being opened, and when the user requested it. The tab created for the file records this time for
   * `getDebugState`.
   */
  openRequest: { at: number; fileKey: string } | null = null
  /** Where to go in a tab's file once its page is ready: to a layer, a comment or a version. By tab id. */
  #pendingPlaces = new Map<string, LinkedPosition>()
  #home: HomePage
  /** The half of a split view that the user has just focused. `showActiveTab` must not focus it again. */
  #justFocused: View | null = null
  #off: Off[] = []

  constructor(needs: TabNeeds, ctl: TabWindow, state: TabsState, primary: boolean) {
    this.needs = needs
    this.ctl = ctl
    this.state = state
    this.primary = primary
    this.saver = new TabSaver(this)
    this.files = new TabFiles(this)
    this.home = this.createHiddenView('home', null, 'files', null)
    this.#home = new HomePage(this.home)
    ctl.reloadOnCrash(this.home, () => t('Home'))
    this.home.on('ready', () => this.spare.scheduleLoading())
    this.home.on('navigated', () => this.menuStates.delete(HOME_TAB_ID))
    this.spare = new SpareEditor(
      {
        create: () => this.createHiddenView('editor', null, 'editor', null),
        attach: (view, attach) => this.#attach(view, attach),
      },
      primary && process.env.QUORIX_DISABLE_SPARE !== '1',
    )
    this.#off.push(needs.store.workspaceEvents.on((event) => this.files.handleWorkspaceEvent(event)))
  }

  /**
   * Shows the window's front page. Then it closes tabs whose files were deleted, and the first window loads recently
   * viewed tabs in the background.
   */
  start() {
    this.showActiveTab()
    this.broadcastState()
    this.saver.startUnloadingUnusedTabs()
    void this.files.closeTabsOfMissingFiles().then(() => (this.primary ? this.loadRecentTabs() : undefined))
  }

  async loadRecentTabs() {
    for (const id of findTabsToLoadAtStart(this.state, Date.now())) {
      const tab = this.tab(id)
      if (this.ctl.closed) return
      if (!tab || this.loadedTabs.has(id)) continue
      const { view } = this.ensureLoaded(tab, true)
      this.broadcastState()
      await new Promise<void>((done) => {
        for (const event of ['loaded', 'gone', 'destroyed'] as const) view.on(event, () => done())
      })
    }
  }

  tab(id: string): TabRecord | undefined {
    return this.state.tabs.find((tab) => tab.id === id)
  }

  get front(): TabRecord | undefined {
    return this.tab(this.state.active)
  }

  dispatch(action: TabAction) {
    // ignore actions after the window has closed: a file that only now finishes opening would load a page that is never
    // shown
    if (this.ctl.closed) return
    const before = this.state
    const next = tabsReducer(before, action)
    if (next === before) return
    this.state = next
    const splits = (state: TabsState) => state.tabs.map((tab) => findSplitPartner(state, tab.id)?.id).join()
    for (const id of this.freedMemory.keys())
      if (this.tab(id)?.status !== 'discarded') this.freedMemory.delete(id)
    for (const id of [...this.loadedTabs.keys()]) if (!this.tab(id)) this.unload(id)
    const partner = (state: TabsState) => findSplitPartner(state, state.active)?.id
    const lost =
      this.shownTabId !== null && this.shownTabId !== HOME_TAB_ID && !this.loadedTabs.has(this.shownTabId)
    if (next.active !== before.active || partner(next) !== partner(before) || lost) this.showActiveTab()
    else if (splits(next) !== splits(before)) this.layout()
    this.broadcastState()
    this.ctl.persist()
  }

  get frontView(): View {
    return (this.front && this.loadedTabs.get(this.front.id)?.view) ?? this.home
  }

  snapshot(): TabsSnapshot {
    const home = { id: HOME_TAB_ID, kind: 'home', title: 'Home', status: 'ready' } as const
    return {
      windowId: this.ctl.id,
      tabs: [home, ...this.state.tabs],
      activeTabId: this.state.active,
      canReopen: this.state.closed.length > 0,
      fullScreen: this.ctl.win.state.fullScreen,
      groups: groupsOf(this.state),
    }
  }

  broadcastState() {
    const snapshot = this.snapshot()
    sendEventToPages([this.ctl.tabbar, this.home], tabCalls, 'onState', snapshot)
    this.needs.windows.tabsChanged(this, 'history')
    this.applyMenu()
  }

  /** Closes a tab's page. All changes in it must have been saved before. */
  unload(id: string) {
    const view = this.loadedTabs.get(id)?.view
    this.loadedTabs.delete(id)
    this.menuStates.delete(id)
    view?.destroy()
  }

  /** Shows the page of the front tab, or Home. Pages that are no longer visible save their changes. */
  showActiveTab() {
    const front = this.front
    const partner = front && findSplitPartner(this.state, front.id)
    const target = front ? this.ensureLoaded(front).view : this.home
    if (partner) this.ensureLoaded(partner)
    const before = this.visibleTabIds
    const changed = this.shownTabId !== this.state.active
    this.shownTabId = this.state.active
    this.visibleTabIds = front ? [front.id, ...(partner ? [partner.id] : [])] : []
    this.layout()
    this.home.push('home:state', { visible: !front })

    for (const id of before) {
      const runtime = this.loadedTabs.get(id)
      const tab = this.tab(id)
      if (this.visibleTabIds.includes(id) || !runtime || !tab || isPageTab(tab)) continue
      // the user is switching quickly through unloaded tabs, so stop loading the pages that are no longer visible
      if (runtime.woken && runtime.view.state === 'loading') {
        this.unload(id)
        this.state = tabsReducer(this.state, { type: 'status', id, status: 'discarded' })
        continue
      }
      runtime.view.push('tab:visibility', { visible: false })
      if (!runtime.crashed) void requestFlush(runtime.view, 'hide')
    }
    for (const id of this.visibleTabIds) {
      const tab = this.tab(id)!
      if (before.includes(id) || isPageTab(tab)) continue
      this.loadedTabs.get(id)!.view.push('tab:visibility', { visible: true })
    }
    if (changed) {
      this.#recordViews(front?.fileKey ?? null)
      void this.saver.unloadExcessEditors()
    }
    if (target !== this.#justFocused) target.focus()
    this.applyMenu()
    if (front?.status === 'crashed') void this.saver.offerReloadAfterCrash(front.id)
    if (front?.status === 'unresponsive') void this.saver.offerReloadAfterHang(front.id)
  }

  /**
   * Records that two files have just been viewed: the file that was in front until now, and the file that comes to the
   * front. Home shows when each file was last viewed.
   */
  #recordViews(fileKey: string | null) {
    const { store } = this.needs
    const seen = [this.#viewed, fileKey]
    this.#viewed = fileKey
    if (store.running)
      for (const key of seen) if (key) store.client.workspace.recordViewed(key).catch(() => {})
  }

  layout() {
    const bounds = this.ctl.contentBounds()
    const { zoom } = this.needs.look
    this.home.place({ rect: bounds, zoom, shown: this.visibleTabIds.length === 0, layer: 0 })
    for (const [id, { view }] of this.loadedTabs) {
      view.place({
        rect: this.getTabBounds(id, bounds),
        zoom,
        shown: this.visibleTabIds.includes(id),
        layer: 0,
      })
    }
  }

  getTabBounds(tabId: string, contentBounds: Rect): Rect {
    const partner = findSplitPartner(this.state, tabId)
    if (!partner) return contentBounds
    const left = Math.floor((contentBounds.width - SPLIT_GAP) / 2)
    const order = this.state.tabs.map((tab) => tab.id)
    if (order.indexOf(tabId) < order.indexOf(partner.id)) return { ...contentBounds, width: left }
    return {
      ...contentBounds,
      x: contentBounds.x + left + SPLIT_GAP,
      width: contentBounds.width - left - SPLIT_GAP,
    }
  }

  createHiddenView(
    role: 'home' | 'editor',
    tabId: string | null,
    query: string,
    fileKey: string | null,
  ): View {
    const view = this.needs.views.create(role, this.ctl, tabId, query, fileKey)
    const rect = this.ctl.contentBounds()
    view.place({ rect, zoom: this.needs.look.zoom, shown: false, layer: 0 })
    return view
  }

  /** Returns the loaded page of a tab. Creates it if the tab has none. */
  ensureLoaded(tab: TabRecord, inBackground = false): LoadedTab {
    const known = this.loadedTabs.get(tab.id)
    if (known) return known
    if (tab.kind === 'file') for (const listener of this.needs.views.showListeners) listener(tab.fileKey)
    const attach: TabAttach = { tabId: tab.id, fileKey: tab.fileKey, mode: 'edit' }
    const adopted = tab.kind === 'file' && !inBackground ? this.spare.assignToTab(attach) : null
    const view = adopted ?? this.createHiddenView(...this.#viewArguments(tab))
    const request = this.openRequest
    this.openRequest = null
    const at = request?.fileKey === tab.fileKey ? request.at : Date.now()
    const record = { at, fileKey: tab.fileKey, tabId: tab.id, adopted: adopted !== null, view: view.id }
    this.#openRecords = [...this.#openRecords, record].slice(-MAX_OPEN_RECORDS)
    const woken = tab.status === 'discarded'
    const runtime: LoadedTab = { view, crashed: false, woken, hung: null, asking: false, restarting: false }
    this.loadedTabs.set(tab.id, runtime)
    this.#followView(tab.id, runtime)
    if (woken) {
      this.state = tabsReducer(this.state, { type: 'status', id: tab.id, status: 'loading' })
      this.freedMemory.delete(tab.id)
    }
    return runtime
  }

  #viewArguments(tab: TabRecord): ['home' | 'editor', string, string, string | null] {
    if (tab.kind === 'new-tab') return ['home', tab.id, 'newtab', null]
    if (tab.kind === 'developer') return ['home', tab.id, 'gallery', null]
    const file = `file=${tab.fileKey}&tab=${tab.id}`
    if (tab.kind === 'file') return ['editor', tab.id, `editor&${file}`, tab.fileKey]
    const page = tab.pageId ? `&page=${encodeURIComponent(tab.pageId)}` : ''
    const node = tab.startNodeId ? `&node=${encodeURIComponent(tab.startNodeId)}` : ''
    return ['editor', tab.id, `present&${file}${page}${node}`, tab.fileKey]
  }

  #attach(view: View, attach: TabAttach) {
    // update this before notifying the page, which may be requesting its tab and file right now
    Object.assign(this.needs.views.infoOf(view)!, { tabId: attach.tabId, fileKey: attach.fileKey })
    view.push('tab:attach', attach)
  }

  #followView(id: string, runtime: LoadedTab) {
    const { view } = runtime
    const own = () => this.loadedTabs.get(id) === runtime
    const status = (to: TabRecord['status']) => this.dispatch({ type: 'status', id, status: to })
    view.on('gone', ({ clean }) => {
      if (clean || !own()) return
      runtime.hung?.abort()
      runtime.hung = null
      if (runtime.restarting) {
        runtime.restarting = false
        return view.reload()
      }
      runtime.crashed = true
      status('crashed')
      if (this.visibleTabIds.includes(id)) void this.saver.offerReloadAfterCrash(id)
    })
    view.on('hung', () => {
      if (!own()) return
      status('unresponsive')
      if (this.visibleTabIds.includes(id)) void this.saver.offerReloadAfterHang(id)
    })
    view.on('back', () => {
      runtime.hung?.abort()
      runtime.hung = null
      if (own() && this.tab(id)?.status === 'unresponsive') status('ready')
    })
    view.on('focus', () => {
      if (own() && findSplitPartner(this.state, this.state.active)?.id === id) {
        // `#justFocused` prevents focusing the page again. That would take the focus away for a moment, and cancel a
        // drag that has just begun.
        this.#justFocused = view
        this.dispatch({ type: 'activate', id, at: Date.now() })
        this.#justFocused = null
      }
    })
    view.on('navigated', () => {
      this.menuStates.delete(id)
      runtime.failed = false
    })
    const ownReady = () => {
      const tab = this.tab(id)
      if (own() && tab && isPageTab(tab) && tab.status === 'loading') status('ready')
    }
    view.on('loaded', ownReady)
  }

  /** Finds the tab in which another window has this file open. */
  findInOtherWindow(fileKey: string): { tabs: TabManager; tab: TabRecord } | undefined {
    for (const { tabs } of this.needs.windows.controllers.values()) {
      const tab =
        tabs === this
          ? undefined
          : tabs.state.tabs.find((one) => haveSameContent(one, { kind: 'file', fileKey }))
      if (tab) return { tabs, tab }
    }
    return undefined
  }

  bringForward(id: string) {
    this.ctl.win.focus()
    this.dispatch({ type: 'activate', id, at: Date.now() })
  }

  land(id: string, place: LinkedPosition) {
    if (this.tab(id)?.status === 'ready') this.loadedTabs.get(id)?.view.push('tab:navigate', place)
    else this.#pendingPlaces.set(id, place)
  }

  newTab() {
    this.dispatch({ type: 'open', kind: 'new-tab', fileKey: '', at: Date.now() })
  }

  openDeveloper() {
    this.dispatch({ type: 'open', kind: 'developer', fileKey: '', title: 'Developer', at: Date.now() })
  }

  goHome(revealFileKey?: string) {
    this.dispatch({ type: 'activate', id: HOME_TAB_ID, at: Date.now() })
    if (revealFileKey) this.#home.tell('home:reveal', { fileKey: revealFileKey })
  }

  goToFolder(folderId: string) {
    this.goHome()
    this.#home.tell('home:reveal', { folderId })
  }

  /** Shows Home with the dialog in which the user can enter a link to open. */
  showOpenLinkDialog() {
    this.goHome()
    this.#home.tell('menu:command', { id: 'file.open-link', source: 'menu' })
  }

  openSharedLink(key: string, link?: string) {
    this.goHome()
    this.#home.tell('home:openShared', { key, ...(link ? { link: link.slice(0, 2000) } : {}) })
  }

  /** Returns the id of the tab that shows this page, or null if no tab does. */
  tabIdOf(view: View): string | null {
    const id = this.needs.views.infoOf(view)?.tabId
    return id && this.loadedTabs.get(id)?.view === view ? id : null
  }

  handlePageReport(
    sender: View,
    { failed, ...report }: { title?: string; status?: TabRecord['status']; failed?: boolean },
  ) {
    const id = this.tabIdOf(sender)
    if (!id) return
    this.loadedTabs.get(id)!.failed = failed
    this.dispatch({ type: 'report', id, report })
    const place = this.#pendingPlaces.get(id)
    if (report.status !== 'ready' || !place) return
    this.#pendingPlaces.delete(id)
    sender.push('tab:navigate', place)
  }

  /**
   * Moves a tab to another window, or to a new one. A loaded page can't move to another window, so the page saves its
   * changes and is loaded again there.
   */
  async moveToWindow(tabId: string, targetWindow?: TabWindow) {
    const tab = this.tab(tabId)
    if (!tab || tab.splitWith || targetWindow === this.ctl || targetWindow?.closed) return
    if (!(await this.saver.saveBeforeClosing(tabId, 'close'))) return
    const last = this.tab(tabId)
    if (!last || targetWindow?.closed) return
    const target = targetWindow ?? this.needs.windows.openNewWindow(this.ctl)
    this.dispatch({ type: 'detach', ids: [tabId] })
    target.tabs.dispatch({ type: 'adopt', tabs: [{ ...last, status: 'discarded' }], at: Date.now() })
    target.win.focus()
  }

  windowLabel(): string {
    const others = this.state.tabs.length - (this.front ? 1 : 0)
    const tabName = this.front ? getDisplayTitle(this.front) : t('Home')
    if (others === 0) return tabName
    return tp(others, '{tabName} and {n} Other Tab', '{tabName} and {n} Other Tabs', { tabName })
  }

  updateMenuState(sender: View, patch: MenuStatePatch) {
    const key = sender === this.home ? HOME_TAB_ID : this.tabIdOf(sender)
    if (!key) return
    const own = this.menuStates.get(key) ?? { enabled: {}, checked: {} }
    for (const map of ['enabled', 'checked'] as const) {
      for (const [id, on] of Object.entries(patch?.[map] ?? {}).slice(0, 500)) {
        if (isCommandId(id) && typeof on === 'boolean') own[map][id] = on
      }
    }
    this.menuStates.set(key, own)
    if (key === this.shownTabId) this.applyMenu()
  }

  applyMenu() {
    this.needs.windows.tabsChanged(this, 'commands')
  }

  /**
   * Closes all tabs and clears the recently closed ones, because another user is signing in. All tabs must have been
   * saved before.
   */
  forgetAll() {
    this.dispatch({ type: 'close', ids: this.state.tabs.map(({ id }) => id) })
    this.state = { ...this.state, closed: [] }
    this.broadcastState()
    this.ctl.persist()
  }

  getDebugState() {
    const views = [...this.loadedTabs].map(([id, { view, crashed }]) => ({
      id,
      view: view.id,
      query: view.query,
      state: view.state,
      visible: this.visibleTabIds.includes(id),
      crashed,
    }))
    return {
      shown: this.shownTabId,
      state: this.state,
      views,
      spare: this.spare.view()?.id ?? null,
      spareSince: this.spare.since(),
      spareEnabled: this.spare.enabled,
      opens: this.#openRecords,
      menu: Object.fromEntries(this.menuStates),
    }
  }

  destroy() {
    this.#recordViews(null)
    for (const off of this.#off) off()
    this.saver.destroy()
    this.spare.destroy()
    for (const { view } of this.loadedTabs.values()) view.destroy()
    this.home.destroy()
  }
}
