import { isStoreError, type WorkspaceEvent } from '../../shared/store/index.ts'
import { askFlush } from './flush.ts'
import type { TabManager } from './manager.ts'

/** What the store says about the files that have tabs. */
export class TabFiles {
  #tabs: TabManager
  constructor(tabs: TabManager) {
    this.#tabs = tabs
  }

  /** Files that went away while the application was closed lose their tabs. */
  async check() {
    for (const fileKey of new Set(this.#tabs.state.tabs.map((tab) => tab.fileKey).filter(Boolean))) {
      if ((await this.state(fileKey)) === 'gone') this.#tabs.dispatch({ type: 'drop-file', fileKey })
    }
  }

  /** A tab that was opened without a title learns it. */
  async name(fileKey: string) {
    const state = await this.state(fileKey)
    if (state === 'gone') this.#tabs.dispatch({ type: 'drop-file', fileKey })
    else if (state !== 'unknown') this.#tabs.dispatch({ type: 'retitle-file', fileKey, title: state.name })
  }

  follow(event: WorkspaceEvent) {
    switch (event.type) {
      case 'file.renamed':
        return this.#tabs.dispatch({ type: 'retitle-file', fileKey: event.fileKey, title: event.name })
      case 'file.created':
      case 'file.updated':
      case 'file.restored':
        return this.#tabs.dispatch({
          type: 'retitle-file',
          fileKey: event.file.fileKey,
          title: event.file.name,
        })
      case 'file.trashed':
      case 'file.deleted':
        void this.drop(event.fileKey)
    }
  }

  /** The file is gone: nobody is asked. */
  async drop(fileKey: string) {
    if (!fileKey) return
    const open = this.#tabs.state.tabs.filter((tab) => tab.fileKey === fileKey)
    const views = open.flatMap((tab) => this.#tabs.runtime.get(tab.id)?.view ?? [])
    await Promise.all(views.map((view) => askFlush(view, 'close')))
    // saving can take a while, and people restore what they didn't mean to delete
    const state = views.length > 0 ? await this.state(fileKey) : 'gone'
    if (typeof state === 'string') this.#tabs.dispatch({ type: 'drop-file', fileKey })
  }

  async state(fileKey: string): Promise<'gone' | 'unknown' | { name: string }> {
    try {
      const file = await this.#tabs.needs.store.client.workspace.getFile(fileKey)
      return file.trashedAt ? 'gone' : { name: file.name }
    } catch (error) {
      const gone = isStoreError(error) && (error.code === 'not-found' || error.code === 'trashed')
      return gone ? 'gone' : 'unknown'
    }
  }
}
