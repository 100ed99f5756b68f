/**
 * The file browser's state and what people do with it. The state lies outside of the components, so that
 * a key or a menu acts on what is shown at that moment, and a new selection draws only the cards it touches.
 */
import { createContext, useContext, useRef, useSyncExternalStore } from 'react'
import { t } from '../../shared/i18n/index.ts'
import type { NotificationItem } from '../../shared/notifications/records.ts'
import type { OpenIntent } from '../../shared/shared-link.ts'
import type { BrowseSort, ListedFile } from '../../shared/store/index.ts'
import type { MenuEntry } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { desktopAs } from '../files/desktop.ts'
import { newDesignFile, openFile } from '../files/open.ts'
import { openSharedFile } from '../files/shared.ts'
import { EMPTY, type LiveWorkspace } from './data.ts'
import { FolderIndex } from './folders.ts'
import {
  fileItemId,
  folderItemId,
  type HomeFilter,
  type HomeItem,
  type HomeTargets,
  selectedTargets,
} from './items.ts'
import { errorText, guarded, showError, tell } from './messages.ts'
import { type HomeLocation, locationKey, newFileFolder, viewOf } from './places.ts'
import { EMPTY_SELECTION, type HomeSelection } from './selection.ts'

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
  /** The current place's index. */
  at: number
  /** What stands in the search field. */
  text: string
  selection: HomeSelection
  /** The item whose name is being edited. */
  renaming: string | null
  dialog: HomeDialog | null
  menu: HomeMenu | null
  /** Folders that show what is inside, in the sidebar's tree. */
  expanded: ReadonlySet<string>
  filter: HomeFilter
  /** "local", or the organisation whose places are shown. */
  space: string
  /** How often somebody went to the place where they were: one with pages of its own shows its first. */
  returns: number
}

/** What the screen shows at this moment; the screen keeps it up to date. */
export interface Shown {
  location: HomeLocation
  live: LiveWorkspace
  index: FolderIndex
  items: readonly HomeItem[]
  ids: readonly string[]
  sort: BrowseSort
  layout: 'grid' | 'list'
  /** Cards in a row; 1 in a list. */
  columns: number
  /** Scrolls to the wanted item and gives it the keyboard, once it is in the list. */
  reach: () => void
}

export type Places = Pick<BrowserState, 'space' | 'history' | 'at'>

export interface TabHistory {
  /** Notes the current place; a new one is a step of its own. */
  note(isNew: boolean): void
  go(by: 1 | -1): void
}

export const START: HomeLocation = { kind: 'recents' }
const startOf = (space: string): HomeLocation => (space === 'local' ? START : { kind: 'all-projects' })
/** More tabs at once are a slip, not a wish. */
const MOST_OPENED = 20

export class Browser {
  readonly backend: FilesBackend
  shown: Shown = {
    location: START,
    live: { data: EMPTY, reload() {}, setPrefs() {}, expect() {} },
    index: new FolderIndex([]),
    items: [],
    ids: [],
    sort: { key: 'last-viewed', order: 'default' },
    layout: 'grid',
    columns: 1,
    reach() {},
  }
  #state: BrowserState = {
    history: [START],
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
    return this.#state.history[this.#state.at] ?? START
  }

  isSelected(id: string): boolean {
    const { selection } = this.#state
    if (this.#selected.of !== selection) this.#selected = { of: selection, ids: new Set(selection.ids) }
    return this.#selected.ids.has(id)
  }

  /** What the keys and the menu bar act on: never on something that was just made in another place. */
  get targets(): HomeTargets {
    return selectedTargets(this.shown.ids.filter((id) => this.isSelected(id)))
  }

  /** For what takes its time: answers what selects its outcome, unless somebody chose something else meanwhile. */
  selectLater(): (ids: readonly string[]) => void {
    const { selection } = this.#state
    return (ids) => {
      if (this.#state.selection !== selection) return
      this.select(ids)
      if (ids[0]) this.focusItem(ids[0])
    }
  }

  /** The one item that the Tab key stops at. */
  get tabStop(): string | undefined {
    const { anchor, ids } = this.#state.selection
    const { ids: shown } = this.shown
    return [anchor, ids[0]].find((id) => id != null && shown.includes(id)) ?? shown[0]
  }

  /** What an organisation's page does for a new file. */
  newFileInSpace: (() => void) | null = null

  /** The history of a browser's tab, where the places stand, too. */
  tab: TabHistory | null = null

  /** When something was last selected by more than a click, in ms. */
  selectedAt = 0

  select(ids: readonly string[], anchor: string | null = ids[0] ?? null): void {
    this.selectedAt = Date.now()
    this.set({ selection: { ids, anchor } })
  }

  /** The item that gets the focus as soon as it is there; a new place's list finds it here. */
  wanted: string | null = null

  focusItem(id: string): void {
    const reach = () => {
      this.wanted = id
      this.shown.reach()
    }
    reach()
    // a field that goes with this change takes its focus with it
    requestAnimationFrame(() => document.activeElement === document.body && reach())
  }

  /** The file's record as far as it is on the screen. */
  known(fileKey: string): ListedFile | undefined {
    const { files, starredFiles } = this.shown.live.data
    const is = (file: ListedFile) => file.fileKey === fileKey
    return files.find(is) ?? starredFiles.find(is)
  }

  // places

  go(location: HomeLocation): void {
    const { history, at } = this.#state
    const text = location.kind === 'search' ? location.text : ''
    if (locationKey(location) === locationKey(this.location))
      return this.set({ text, returns: this.#state.returns + 1 })
    this.set({
      history: [...history.slice(0, at + 1), location],
      at: at + 1,
      ...this.#fresh(text),
      expanded: this.#expandedTo(location),
    })
    this.tab?.note(true)
  }

  /** The tree shows where a folder lies. */
  #expandedTo(location: HomeLocation): ReadonlySet<string> {
    const { expanded } = this.#state
    if (location.kind !== 'folder') return expanded
    const above = this.shown.index.path(location.folderId).slice(0, -1)
    return above.every(({ id }) => expanded.has(id))
      ? expanded
      : new Set([...expanded, ...above.map(({ id }) => id)])
  }

  /** One place back or forward. */
  step(by: 1 | -1): void {
    const { space, history } = this.#state
    const at = this.#state.at + by
    if (!history[at]) return
    if (this.tab) this.tab.go(by)
    else this.show({ space, history, at })
  }

  /** As it was before. */
  show(places: Places): void {
    const place = places.history[places.at]
    this.set({ ...places, ...this.#fresh(place?.kind === 'search' ? place.text : '') })
  }

  /** Shows another space in place of this one: the person's own files, or an organisation's. */
  enterSpace(space: string, place: HomeLocation = startOf(space)): void {
    this.show({ space, history: [place], at: 0 })
    this.tab?.note(false)
  }

  async switchSpace(space: string, place?: HomeLocation): Promise<void> {
    if (space === this.#state.space) {
      if (place) this.go(place)
      return
    }
    const first = place ?? (space === 'local' ? { kind: 'drafts' } : startOf(space))
    this.show({ space, history: [first], at: 0 })
    this.tab?.note(true)
    await this.keepSpace()
  }

  /** The window opens with it next time. */
  keepSpace(): Promise<void> {
    return this.#browse({ space: this.#state.space })
  }

  #fresh(text: string): Partial<BrowserState> {
    this.wanted = null
    return { text, selection: EMPTY_SELECTION, renaming: null, filter: 'all' }
  }

  onSearch(text: string): void {
    if (!text.trim()) {
      this.set({ text })
      return this.leaveSearch()
    }
    const { history, at } = this.#state
    // the letters of one search are one step back
    const kept = this.location.kind === 'search' ? at : at + 1
    const { filter } = this.#state
    this.set({
      history: [...history.slice(0, kept), { kind: 'search', text }],
      at: kept,
      ...this.#fresh(text),
      // a search that is typed on goes on among the same kind
      filter: kept === at ? filter : 'all',
    })
    this.tab?.note(kept !== at)
  }

  leaveSearch(): void {
    if (this.location.kind !== 'search') return
    const { history, at, space } = this.#state
    const before = at > 0 ? history.slice(0, at) : [startOf(space)]
    this.set({ history: before, at: before.length - 1, ...this.#fresh('') })
    this.tab?.note(false)
  }

  // opening

  open(item: HomeItem): void {
    if (this.shown.location.kind === 'trash') {
      const message =
        item.kind === 'file' ? t('Restore this file to open it') : t('Restore this folder to open it')
      tell({ message })
    } else if (item.kind === 'folder') this.go({ kind: 'folder', folderId: item.folder.id })
    else void this.openFiles([item.file.fileKey])
  }

  /** One folder is entered; of a mixed selection the files open. */
  openSelection({ files, folders }: HomeTargets): void {
    const id = files[0] ? fileItemId(files[0]) : folderItemId(folders[0] ?? '')
    const first = this.shown.items.find((item) => item.id === id)
    if (first && this.shown.location.kind === 'trash') this.open(first)
    else if (files.length > 0) void this.openFiles(files)
    // the sidebar's folders needn't be in the list
    else if (folders[0]) this.go({ kind: 'folder', folderId: folders[0] })
  }

  async openFiles(fileKeys: readonly string[], newTab = false): Promise<void> {
    if (fileKeys.length > MOST_OPENED)
      return showError(t('Up to {n} files can be opened at once.', { n: MOST_OPENED }))
    // a plain browser leaves this page with the first file, so the others go first
    const order = desktopAs.home() ? [...fileKeys] : [...fileKeys].reverse()
    for (const fileKey of order) {
      const options = { title: this.known(fileKey)?.name, newTab: newTab || fileKey !== fileKeys[0] }
      await guarded(() => openFile(fileKey, options, { workspace: this.workspace }))
    }
  }

  async newFile(editorType: 'design' | 'buzz' = 'design'): Promise<void> {
    const { workspace } = this
    if (this.#state.space !== 'local') return this.newFileInSpace?.()
    await guarded(() => newDesignFile(this.#liveFolder(), workspace, { workspace }, editorType))
  }

  /** The folder for new things here; one in Trash takes none. */
  #liveFolder(): string | null {
    const folderId = newFileFolder(this.location)
    return folderId !== null && this.shown.index.hidden(folderId) ? null : folderId
  }

  get newFolderParent(): string | null {
    return this.#liveFolder()
  }

  async reveal(fileKey: string): Promise<void> {
    try {
      let file = await this.workspace.getFile(fileKey)
      // a branch is listed nowhere; people look for it with its main file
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
      this.go(place)
      const id = fileItemId(file.fileKey)
      this.select([id])
      this.focusItem(id)
    } catch (error) {
      showError(error)
    }
  }

  /** One that a link names, which may be gone. */
  async goToFolder(folderId: string): Promise<void> {
    try {
      const folders = await this.workspace.listFolders()
      const folder = folders.find(({ id }) => id === folderId)
      if (!folder) return showError(t('This folder isn’t here any more'))
      this.go(folder.trashedAt ? { kind: 'trash' } : { kind: 'folder', folderId })
    } catch (error) {
      showError(error)
    }
  }

  /** One of this workspace that a link names. Trash shows what lies in it, and what is gone is told. */
  async openLinked(fileKey: string, intent: OpenIntent): Promise<void> {
    const file = await this.workspace.getFile(fileKey).catch(() => null)
    if (!file || file.trashedAt) return this.reveal(fileKey)
    await guarded(() => openFile(fileKey, { title: file.name, intent }, { workspace: this.workspace }))
  }

  async openShared(key: string, intent: OpenIntent, server: string | null = null): Promise<void> {
    try {
      const opened = await openSharedFile(key, intent, { server })
      if (opened) await this.openLinked(opened.fileKey, intent)
    } catch (error) {
      showError(t('Couldn’t open the shared file: {error}', { error: errorText(error) }))
    }
  }

  // settings that are kept

  async setSort(sort: BrowseSort): Promise<void> {
    const view = viewOf(this.shown.location)
    if (view) await this.#browse({ sorts: { ...this.#prefs?.browse.sorts, [view]: sort } })
  }

  async setLayout(layout: 'grid' | 'list'): Promise<void> {
    await this.#browse({ layout })
  }

  get #prefs() {
    return this.shown.live.data.prefs
  }

  /** Shown at once; the store's answer follows, and a refusal is told. */
  async #browse(patch: Parameters<FilesBackend['workspace']['setBrowsePrefs']>[0]): Promise<void> {
    const prefs = this.#prefs
    const { live } = this.shown
    if (prefs) live.setPrefs({ ...prefs, browse: { ...prefs.browse, ...patch } })
    const saved = await guarded(() => this.workspace.setBrowsePrefs(patch))
    if (saved) live.setPrefs(saved)
  }
}

export const BrowserContext = createContext<Browser | null>(null)

export function useBrowser(): Browser {
  const browser = useContext(BrowserContext)
  if (!browser) throw new Error('There is no file browser around this component')
  return browser
}

/** A part of the browser's state; the component is drawn again only when that part changes. */
export function useBrowserState<T>(pick: (browser: Browser) => T): T {
  const browser = useBrowser()
  const latest = useRef(pick)
  latest.current = pick
  const read = () => latest.current(browser)
  return useSyncExternalStore(browser.subscribe, read)
}
