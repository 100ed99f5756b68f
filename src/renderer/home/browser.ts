/**
 * The file browser's state and actions. The state is kept outside of React's components, so that shortcuts and menus
 * always see the current state, and a new selection renders only the affected cards.
 */
import { createContext, useContext, useRef, useSyncExternalStore } from 'react'
import { t } from '../../shared/i18n/index.ts'
import type { NotificationItem } from '../../shared/notifications/notification-types.ts'
import type { OpenIntent } from '../../shared/shared-link.ts'
import type { BrowseSort, ListedFile } from '../../shared/store/index.ts'
import type { MenuEntry } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { bridgeFor } from '../files/desktop.ts'
import { createDesignFileOnce, openFile } from '../files/open-file.ts'
import { openSharedFile } from '../files/open-shared-file.ts'
import { FolderIndex } from './folders.ts'
import {
  fileItemId,
  folderItemId,
  type HomeFilter,
  type HomeItem,
  type HomeTargets,
  targetsOfItemIds,
} from './items.ts'
import { folderForNewFiles, type HomeLocation, locationKey, sortViewOf } from './locations.ts'
import { errorText, guarded, showError, showMessage } from './messages.ts'
import { EMPTY_SELECTION, type HomeSelection } from './selection.ts'
import { EMPTY_WORKSPACE, type LiveWorkspace } from './workspace-data.ts'

export type HomeDialog =
  | { kind: 'join-org'; orgId: string; invitation: NotificationItem }
  | { kind: 'move'; targets: HomeTargets }
  | { kind: 'delete-forever'; targets: HomeTargets }
  | { kind: 'new-folder'; parentId: string | null }
  | { kind: 'empty-trash' }
  | { kind: 'open-link' }
  | { kind: 'file-settings'; file: ListedFile }
  | { kind: 'rename-local-team' }
  | { kind: 'create-org' }

export interface HomeMenu {
  at: { x: number; y: number }
  entries: readonly MenuEntry[]
  onSelect: (id: string) => void
}

export interface BrowserState {
  history: readonly HomeLocation[]
  /** Index of the current location in `history`. */
  at: number
  /** The text in the search field. */
  text: string
  selection: HomeSelection
  /** Id of the item whose name is being edited. */
  renaming: string | null
  dialog: HomeDialog | null
  menu: HomeMenu | null
  /** Ids of the folders that are expanded in the sidebar. */
  expanded: ReadonlySet<string>
  filter: HomeFilter
  /** "local" while the user's own files are shown, otherwise the id of the organisation that is shown. */
  space: string
  /**
   * Increases when the user chooses the location that is already open. The Brands location, which has several pages,
   * then returns to its first page.
   */
  returns: number
}

/** What the page currently shows. `FileBrowser` updates these values after each render. */
export interface ShownContents {
  location: HomeLocation
  live: LiveWorkspace
  index: FolderIndex
  items: readonly HomeItem[]
  ids: readonly string[]
  sort: BrowseSort
  layout: 'grid' | 'list'
  /** Number of cards per row, or 1 for a list. */
  columns: number
  /** Scrolls to the item whose id is in `FileBrowserModel.itemToFocus` and focuses it, if the list contains it. */
  focusWantedItem: () => void
}

export type LocationHistory = Pick<BrowserState, 'space' | 'history' | 'at'>

export interface TabHistory {
  /** Saves the current location in the browser tab's history: as a new entry, or in place of the current one. */
  saveLocation(isNew: boolean): void
  go(by: 1 | -1): void
}

export const FIRST_LOCATION: HomeLocation = { kind: 'recents' }
const firstLocationOf = (space: string): HomeLocation =>
  space === 'local' ? FIRST_LOCATION : { kind: 'all-projects' }
/** Maximum number of files to open at once. If more are selected, the command was probably a mistake. */
const MAX_FILES_TO_OPEN = 20

export class FileBrowserModel {
  readonly backend: FilesBackend
  shown: ShownContents = {
    location: FIRST_LOCATION,
    live: { data: EMPTY_WORKSPACE, reload() {}, setPrefs() {}, showExpectedChange() {} },
    index: new FolderIndex([]),
    items: [],
    ids: [],
    sort: { key: 'last-viewed', order: 'default' },
    layout: 'grid',
    columns: 1,
    focusWantedItem() {},
  }
  #state: BrowserState = {
    history: [FIRST_LOCATION],
    at: 0,
    text: '',
    selection: EMPTY_SELECTION,
    renaming: null,
    dialog: null,
    menu: null,
    expanded: new Set(),
    filter: 'all',
    space: 'local',
    returns: 0,
  }
  #listeners = new Set<() => void>()
  #selected: { of: HomeSelection; ids: ReadonlySet<string> } = { of: EMPTY_SELECTION, ids: new Set() }

  constructor(backend: FilesBackend) {
    this.backend = backend
  }

  get state(): BrowserState {
    return this.#state
  }

  set(patch: Partial<BrowserState>): void {
    this.#state = { ...this.#state, ...patch }
    for (const listener of [...this.#listeners]) listener()
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  get workspace() {
    return this.backend.workspace
  }

  get location(): HomeLocation {
    return this.#state.history[this.#state.at] ?? FIRST_LOCATION
  }

  isSelected(id: string): boolean {
    const { selection } = this.#state
    if (this.#selected.of !== selection) this.#selected = { of: selection, ids: new Set(selection.ids) }
    return this.#selected.ids.has(id)
  }

  /**
   * The selected items, for shortcuts and the menu bar. Selected items that the current list doesn't show are left out.
   */
  get selectedItems(): HomeTargets {
    return targetsOfItemIds(this.shown.ids.filter((id) => this.isSelected(id)))
  }

  /**
   * Prepares to select the result of a slow action, such as a duplicated file. Returns a function that selects the
   * given items, unless the user has changed the selection in the meantime.
   */
  createSelectIfUnchanged(): (ids: readonly string[]) => void {
    const { selection } = this.#state
    return (ids) => {
      if (this.#state.selection !== selection) return
      this.select(ids)
      if (ids[0]) this.focusItem(ids[0])
    }
  }

  /** Id of the item that gets the focus when the user enters the list with the Tab key. */
  get tabStopItemId(): string | undefined {
    const { anchor, ids } = this.#state.selection
    const { ids: shown } = this.shown
    return [anchor, ids[0]].find((id) => id != null && shown.includes(id)) ?? shown[0]
  }

  /** Creates a file in the organisation that is currently shown. Null while the user's own files are shown. */
  newFileInSpace: (() => void) | null = null

  /** The history of the browser tab, which also contains the visited locations. Null in the desktop application. */
  tab: TabHistory | null = null

  /** When `select` was last called, in ms since 1970. Clicks on items don't change it. */
  selectedAt = 0

  select(ids: readonly string[], anchor: string | null = ids[0] ?? null): void {
    this.selectedAt = Date.now()
    this.set({ selection: { ids, anchor } })
  }

  /** Id of an item to focus as soon as the list contains it, for example after opening the item's folder. */
  itemToFocus: string | null = null

  focusItem(id: string): void {
    const reach = () => {
      this.itemToFocus = id
      this.shown.focusWantedItem()
    }
    reach()
    // if the text field that has the focus disappears with this change, the focus is lost, so set it again
    requestAnimationFrame(() => document.activeElement === document.body && reach())
  }

  /** Returns a file's record, if the file is in the current list or starred. */
  findShownFile(fileKey: string): ListedFile | undefined {
    const { files, starredFiles } = this.shown.live.data
    const is = (file: ListedFile) => file.fileKey === fileKey
    return files.find(is) ?? starredFiles.find(is)
  }

  // going to another location

  goToLocation(location: HomeLocation): void {
    const { history, at } = this.#state
    const text = location.kind === 'search' ? location.text : ''
    if (locationKey(location) === locationKey(this.location))
      return this.set({ text, returns: this.#state.returns + 1 })
    this.set({
      history: [...history.slice(0, at + 1), location],
      at: at + 1,
      ...this.#stateForNewLocation(text),
      expanded: this.#expandedFoldersFor(location),
    })
    this.tab?.saveLocation(true)
  }

  /**
   * Returns the folders that are expanded in the sidebar, and adds the parents of the location's folder, so that it is
   * visible there.
   */
  #expandedFoldersFor(location: HomeLocation): ReadonlySet<string> {
    const { expanded } = this.#state
    if (location.kind !== 'folder') return expanded
    const above = this.shown.index.path(location.folderId).slice(0, -1)
    return above.every(({ id }) => expanded.has(id))
      ? expanded
      : new Set([...expanded, ...above.map(({ id }) => id)])
  }

  /** Goes one location back or forward in the history. */
  navigateHistory(direction: 1 | -1): void {
    const { space, history } = this.#state
    const at = this.#state.at + direction
    if (!history[at]) return
    if (this.tab) this.tab.go(direction)
    else this.show({ space, history, at })
  }

  /** Shows a location from a saved history. Nothing is selected, and no filter is active. */
  show(places: LocationHistory): void {
    const place = places.history[places.at]
    this.set({ ...places, ...this.#stateForNewLocation(place?.kind === 'search' ? place.text : '') })
  }

  /**
   * Replaces the current space with another one: the user's own files, or an organisation. The user can't go back to
   * the previous space.
   */
  replaceSpace(space: string, place: HomeLocation = firstLocationOf(space)): void {
    this.show({ space, history: [place], at: 0 })
    this.tab?.saveLocation(false)
  }

  async switchSpace(spaceId: string, location?: HomeLocation): Promise<void> {
    if (spaceId === this.#state.space) {
      if (location) this.goToLocation(location)
      return
    }
    const first = location ?? (spaceId === 'local' ? { kind: 'drafts' } : firstLocationOf(spaceId))
    this.show({ space: spaceId, history: [first], at: 0 })
    this.tab?.saveLocation(true)
    await this.saveSpace()
  }

  /** Saves which space is shown, so that the home page opens with it next time. */
  saveSpace(): Promise<void> {
    return this.#saveDisplaySettings({ space: this.#state.space })
  }

  #stateForNewLocation(text: string): Partial<BrowserState> {
    this.itemToFocus = null
    return { text, selection: EMPTY_SELECTION, renaming: null, filter: 'all' }
  }

  searchFor(text: string): void {
    if (!text.trim()) {
      this.set({ text })
      return this.leaveSearch()
    }
    const { history, at } = this.#state
    // while the user types a search, only its latest text stays in the history
    const kept = this.location.kind === 'search' ? at : at + 1
    const { filter } = this.#state
    this.set({
      history: [...history.slice(0, kept), { kind: 'search', text }],
      at: kept,
      ...this.#stateForNewLocation(text),
      // continuing to type keeps the filter; a new search starts without one
      filter: kept === at ? filter : 'all',
    })
    this.tab?.saveLocation(kept !== at)
  }

  leaveSearch(): void {
    if (this.location.kind !== 'search') return
    const { history, at, space } = this.#state
    const before = at > 0 ? history.slice(0, at) : [firstLocationOf(space)]
    this.set({ history: before, at: before.length - 1, ...this.#stateForNewLocation('') })
    this.tab?.saveLocation(false)
  }

  // opening files and folders

  open(item: HomeItem): void {
    if (this.shown.location.kind === 'trash') {
      const message =
        item.kind === 'file' ? t('Restore this file to open it') : t('Restore this folder to open it')
      showMessage({ message })
    } else if (item.kind === 'folder') this.goToLocation({ kind: 'folder', folderId: item.folder.id })
    else void this.openFiles([item.file.fileKey])
  }

  /** Opens the selected files. If only folders are selected, goes to the first one. */
  openFilesOrFolder({ files, folders }: HomeTargets): void {
    const id = files[0] ? fileItemId(files[0]) : folderItemId(folders[0] ?? '')
    const first = this.shown.items.find((item) => item.id === id)
    if (first && this.shown.location.kind === 'trash') this.open(first)
    else if (files.length > 0) void this.openFiles(files)
    // the folder may have been chosen in the sidebar, so don't look for it in the current list
    else if (folders[0]) this.goToLocation({ kind: 'folder', folderId: folders[0] })
  }

  async openFiles(fileKeys: readonly string[], newTab = false): Promise<void> {
    if (fileKeys.length > MAX_FILES_TO_OPEN)
      return showError(t('Up to {n} files can be opened at once.', { n: MAX_FILES_TO_OPEN }))
    // in a plain browser, the first file replaces this page, so open it last
    const order = bridgeFor.home() ? [...fileKeys] : [...fileKeys].reverse()
    for (const fileKey of order) {
      const options = { title: this.findShownFile(fileKey)?.name, newTab: newTab || fileKey !== fileKeys[0] }
      await guarded(() => openFile(fileKey, options, { workspace: this.workspace }))
    }
  }

  async createAndOpenFile(editorType: 'design' | 'buzz' = 'design'): Promise<void> {
    const { workspace } = this
    if (this.#state.space !== 'local') return this.newFileInSpace?.()
    await guarded(() => createDesignFileOnce(this.#folderForNewItems(), workspace, { workspace }, editorType))
  }

  /**
   * Returns the id of the folder in which new files and folders are created, or null for the top level. A folder in
   * Trash is never used.
   */
  #folderForNewItems(): string | null {
    const folderId = folderForNewFiles(this.location)
    return folderId !== null && this.shown.index.isTrashedOrMissing(folderId) ? null : folderId
  }

  get newFolderParent(): string | null {
    return this.#folderForNewItems()
  }

  async revealFile(fileKey: string): Promise<void> {
    try {
      let file = await this.workspace.getFile(fileKey)
      // lists don't contain branches, so show the main file instead
      if (file.branch) file = await this.workspace.getFile(file.branch.mainFileKey)
      if (file.space) {
        const { orgId, projectId } = file.space
        const folder: HomeLocation = projectId ? { kind: 'project', projectId } : { kind: 'org-drafts' }
        return await this.switchSpace(orgId, folder)
      }
      if (this.#state.space !== 'local') await this.switchSpace('local')
      const place: HomeLocation = file.trashedAt
        ? { kind: 'trash' }
        : file.folderId === null
          ? { kind: 'drafts' }
          : { kind: 'folder', folderId: file.folderId }
      this.goToLocation(place)
      const id = fileItemId(file.fileKey)
      this.select([id])
      this.focusItem(id)
    } catch (error) {
      showError(error)
    }
  }

  /** Shows the folder that a link leads to, or a message if the folder no longer exists. */
  async goToFolder(folderId: string): Promise<void> {
    try {
      const folders = await this.workspace.listFolders()
      const folder = folders.find(({ id }) => id === folderId)
      if (!folder) return showError(t('This folder isn’t here any more'))
      this.goToLocation(folder.trashedAt ? { kind: 'trash' } : { kind: 'folder', folderId })
    } catch (error) {
      showError(error)
    }
  }

  /**
   * Opens the file on this device that a link leads to. If the file is in Trash, shows it there; if it no longer
   * exists, shows a message.
   */
  async openOrRevealFile(fileKey: string, intent: OpenIntent): Promise<void> {
    const file = await this.workspace.getFile(fileKey).catch(() => null)
    if (!file || file.trashedAt) return this.revealFile(fileKey)
    await guarded(() => openFile(fileKey, { title: file.name, intent }, { workspace: this.workspace }))
  }

  async openSharedFileByKey(
    sharedKey: string,
    intent: OpenIntent,
    serverUrl: string | null = null,
  ): Promise<void> {
    try {
      const opened = await openSharedFile(sharedKey, intent, { server: serverUrl })
      if (opened) await this.openOrRevealFile(opened.fileKey, intent)
    } catch (error) {
      showError(t('Couldn’t open the shared file: {error}', { error: errorText(error) }))
    }
  }

  // display settings, which are saved

  async setSort(sort: BrowseSort): Promise<void> {
    const view = sortViewOf(this.shown.location)
    if (view) await this.#saveDisplaySettings({ sorts: { ...this.#prefs?.browse.sorts, [view]: sort } })
  }

  async setLayout(layout: 'grid' | 'list'): Promise<void> {
    await this.#saveDisplaySettings({ layout })
  }

  get #prefs() {
    return this.shown.live.data.prefs
  }

  /**
   * Changes display settings, such as the sort order. They apply immediately, before the store has saved them. If
   * saving fails, the user sees a message.
   */
  async #saveDisplaySettings(
    patch: Parameters<FilesBackend['workspace']['setBrowsePrefs']>[0],
  ): Promise<void> {
    const prefs = this.#prefs
    const { live } = this.shown
    if (prefs) live.setPrefs({ ...prefs, browse: { ...prefs.browse, ...patch } })
    const saved = await guarded(() => this.workspace.setBrowsePrefs(patch))
    if (saved) live.setPrefs(saved)
  }
}

export const FileBrowserContext = createContext<FileBrowserModel | null>(null)

export function useFileBrowser(): FileBrowserModel {
  const browser = useContext(FileBrowserContext)
  if (!browser) throw new Error('There is no file browser around this component')
  return browser
}

/** Returns a value from the browser's state. The component renders again only when this value changes. */
export function useFileBrowserState<T>(selector: (browser: FileBrowserModel) => T): T {
  const browser = useFileBrowser()
  const latest = useRef(selector)
  latest.current = selector
  const read = () => latest.current(browser)
  return useSyncExternalStore(browser.subscribe, read)
}
