import { isStoreError, type WorkspaceEvent } from '../../shared/store/index.ts'
import { requestFlush } from './flush.ts'
import type { TabManager } from './tab-manager.ts'

/**
 * Keeps tabs up to date with their files: renames a tab when its file is renamed, and closes it when the file is
 * deleted.
 */
export class TabFiles {
  #tabs: TabManager
  constructor(tabs: TabManager) {
    this.#tabs = tabs
  }

  /** Closes the tabs of files that were deleted while the application wasn't running. */
  async closeTabsOfMissingFiles() {
    for (const fileKey of new Set(this.#tabs.state.tabs.map((tab) => tab.fileKey).filter(Boolean))) {
      if ((await this.state(fileKey)) === 'gone') this.#tabs.dispatch({ type: 'drop-file', fileKey })
    }
  }

  /** Updates the titles of a file's tabs to the file's current name. Tabs can be opened without a title. */
  async refreshTabTitles(fileKey: string) {
    const state = await this.state(fileKey)
    if (state === 'gone') this.#tabs.dispatch({ type: 'drop-file', fileKey })
    else if (state !== 'unknown') this.#tabs.dispatch({ type: 'retitle-file', fileKey, title: state.name })
  }

  handleWorkspaceEvent(event: WorkspaceEvent) {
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
        void this.closeTabsOfDeletedFile(event.fileKey)
    }
  }

  /** Closes all tabs of a deleted file without asking the user. Their pages can save first. */
  async closeTabsOfDeletedFile(fileKey: string) {
    if (!fileKey) return
    const open = this.#tabs.state.tabs.filter((tab) => tab.fileKey === fileKey)
    const views = open.flatMap((tab) => this.#tabs.loadedTabs.get(tab.id)?.view ?? [])
    await Promise.all(views.map((view) => requestFlush(view, 'close')))
    // saving can take a while, and the user may have restored the file in the meantime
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
