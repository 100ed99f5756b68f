import type { View } from '../platform/types.ts'
import type { TabManager } from '../tabs/manager.ts'
import { openFile } from '../tabs/opening.ts'
import { sameTab, type TabRecord } from '../tabs/state.ts'
import type { Windows } from '../windows/windows.ts'

/** How long a file that opens may take until it can be worked on, and how often that is looked at. */
const OPENING_MS = 15_000
const LOOK_MS = 50
/** Whoever pressed a key so long ago may still be typing. */
const TYPING_MS = 1500

interface Place {
  tabs: TabManager
  tab: TabRecord
}

/** The files that are open in tabs, and their pages. Presentations and pages without a tab are none of them. */
export class Editors {
  readonly #windows: Pick<Windows, 'controllers' | 'front'>

  constructor(windows: Pick<Windows, 'controllers' | 'front'>) {
    this.#windows = windows
  }

  #find(fileKey: string): Place | null {
    for (const { tabs } of this.#windows.controllers.values()) {
      const tab = tabs.state.tabs.find((one) => sameTab(one, { kind: 'file', fileKey }))
      if (tab) return { tabs, tab }
    }
    return null
  }

  isOpen(fileKey: string): boolean {
    const place = this.#find(fileKey)
    return place !== null && place.tab.status !== 'crashed'
  }

  /** The file that the person looks at; with several windows and the application behind others there is none. */
  front(): string | null {
    const windows = [...this.#windows.controllers.values()]
    for (const { tabs, win } of windows) {
      if (windows.length > 1 && !win.state.focused) continue
      if (tabs.front?.kind === 'file' && tabs.front.fileKey) return tabs.front.fileKey
    }
    return null
  }

  /** The file's page once it can be worked on. A tab that gave its memory back wakes up, unseen. */
  async page(fileKey: string, signal: AbortSignal): Promise<View | null> {
    for (;;) {
      const place = this.#find(fileKey)
      if (!place || place.tab.status === 'crashed' || signal.aborted) return null
      const { tabs, tab } = place
      const { view, failed } = tabs.ensure(tab, true)
      if (failed) throw new Error("The file couldn't be opened. Its tab tells the owner why.")
      if (tab.status === 'discarded') tabs.push()
      // also one that has stopped answering: it may just be busy
      if (tabs.tab(tab.id)?.status !== 'loading' && view.state !== 'loading') return view
      await new Promise((done) => setTimeout(done, LOOK_MS))
    }
  }

  /** Brings the file's tab forward, and leaves the keyboard where its owner types, in whatever program or file. */
  async open({ fileKey, name }: { fileKey: string; name: string }): Promise<void> {
    const tabs = this.#windows.front?.tabs
    if (!tabs) throw new Error('Mirelo has no window open. Ask the owner to open one.')
    const { typedAt } = this.#find(fileKey)?.tabs ?? tabs
    // the rest of somebody's sentence would go into this file, where each letter is a shortcut
    const background = Date.now() - typedAt < TYPING_MS
    openFile(tabs, { fileKey, title: name, unasked: true, background })
    const place = this.#find(fileKey)
    if (place?.tab.status === 'crashed') void place.tabs.keeping.reload(place.tab.id)
    const view = await this.page(fileKey, AbortSignal.timeout(OPENING_MS))
    if (!view && !this.isOpen(fileKey)) throw new Error('The file was closed while it opened.')
  }
}
