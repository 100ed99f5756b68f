import type { View } from '../platform/types.ts'
import { openFile } from '../tabs/open-tabs.ts'
import { haveSameContent, type TabRecord } from '../tabs/state.ts'
import type { TabManager } from '../tabs/tab-manager.ts'
import type { Windows } from '../windows/windows.ts'

/** How long opening a file may take until it can be edited, in ms. */
const OPENING_MS = 15_000
/** How often to check whether a file can be edited, in ms. */
const POLL_MS = 50
/** How long the user counts as typing after the last key press, in ms. */
const TYPING_MS = 1500

interface FileTab {
  tabs: TabManager
  tab: TabRecord
}

/** Finds the files that are open in tabs, and their pages. Presentations and pages without a tab don't count. */
export class OpenFiles {
  readonly #windows: Pick<Windows, 'controllers' | 'front'>

  constructor(windows: Pick<Windows, 'controllers' | 'front'>) {
    this.#windows = windows
  }

  #findTab(fileKey: string): FileTab | null {
    for (const { tabs } of this.#windows.controllers.values()) {
      const tab = tabs.state.tabs.find((one) => haveSameContent(one, { kind: 'file', fileKey }))
      if (tab) return { tabs, tab }
    }
    return null
  }

  isOpen(fileKey: string): boolean {
    const place = this.#findTab(fileKey)
    return place !== null && place.tab.status !== 'crashed'
  }

  /** Returns the file that the user is looking at. With several windows, it is null if none of them has the focus. */
  frontFileKey(): string | null {
    const windows = [...this.#windows.controllers.values()]
    for (const { tabs, win } of windows) {
      if (windows.length > 1 && !win.state.focused) continue
      if (tabs.front?.kind === 'file' && tabs.front.fileKey) return tabs.front.fileKey
    }
    return null
  }

  /**
   * Waits until the file can be edited and returns its page. If its tab was unloaded to save memory, the page loads
   * again in the background. Null if no tab has the file open.
   */
  async page(fileKey: string, signal: AbortSignal): Promise<View | null> {
    for (;;) {
      const place = this.#findTab(fileKey)
      if (!place || place.tab.status === 'crashed' || signal.aborted) return null
      const { tabs, tab } = place
      const { view, failed } = tabs.ensureLoaded(tab, true)
      if (failed) throw new Error("The file couldn't be opened. Its tab tells the owner why.")
      if (tab.status === 'discarded') tabs.broadcastState()
      // return the page even if it doesn't respond, because it may only be busy
      if (tabs.tab(tab.id)?.status !== 'loading' && view.state !== 'loading') return view
      await new Promise((done) => setTimeout(done, POLL_MS))
    }
  }

  /**
   * Opens a file in a tab and waits until it can be edited. While the user is typing, the tab stays in the background.
   */
  async open({ fileKey, name }: { fileKey: string; name: string }): Promise<void> {
    const tabs = this.#windows.front?.tabs
    if (!tabs) throw new Error('Mirelo has no window open. Ask the owner to open one.')
    const { typedAt } = this.#findTab(fileKey)?.tabs ?? tabs
    // don't bring the new file to the front while the user is typing: each further letter would run a shortcut there
    const background = Date.now() - typedAt < TYPING_MS
    openFile(tabs, { fileKey, title: name, unasked: true, background })
    const place = this.#findTab(fileKey)
    if (place?.tab.status === 'crashed') void place.tabs.saver.saveAndReload(place.tab.id)
    const view = await this.page(fileKey, AbortSignal.timeout(OPENING_MS))
    if (!view && !this.isOpen(fileKey)) throw new Error('The file was closed while it opened.')
  }
}
