import { t } from '../../shared/i18n/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import {
  type BrowsePrefs,
  type EditorType,
  type FileMeta,
  type FileQuery,
  type FileSpace,
  type FolderRecord,
  type ItemSelection,
  isFileKey,
  type ListedFile,
  StoreError,
  spaceOf,
  type WorkspaceEvent,
  type WorkspacePrefs,
  type WorkspaceRecord,
} from '../../shared/store/index.ts'
import type { Clock, HlcClock } from '../clock.ts'
import { eachOf } from '../each-of.ts'
import { SerialQueue } from '../queue.ts'
import { FolderTree } from './folders.ts'
import { listFiles } from './listing.ts'
import {
  BROWSE_SORT_KEYS,
  checkName,
  checkSorts,
  checkTeamName,
  cleanEditorType,
  invalid,
  isSpaceId,
  sameSpace,
} from './rules.ts'

/** Where the records are kept: the workspace folder, or a page's storage. */
export interface WorkspaceWriter {
  workspace(record: WorkspaceRecord): Promise<void>
  prefs(record: WorkspacePrefs): Promise<void>
  folder(record: FolderRecord): Promise<void>
  removeFolder(id: string): Promise<void>
  file(record: FileMeta): Promise<void>
}

export interface WorkspaceParts {
  workspace: WorkspaceRecord
  prefs: WorkspacePrefs
  folders: Iterable<FolderRecord>
  files: Iterable<FileMeta>
  clock: Clock
  hlc: HlcClock
  writer: WorkspaceWriter
}

const MOST_RECENTS = 200
/** Records that are written at once: each waits for the disk several times. */
const AT_ONCE = 16

/**
 * The workspace's files and folders, and the home screen's preferences. Mutations run one at a time on
 * `queue`; they check everything before they save anything, and answer copies.
 */
export class WorkspaceModel {
  workspace: WorkspaceRecord
  prefs: WorkspacePrefs
  readonly files = new Map<string, FileMeta>()
  readonly folders = new Map<string, FolderRecord>()
  readonly events = new Emitter<WorkspaceEvent>()
  readonly queue = new SerialQueue()
  readonly clock: Clock
  /** The signed-in account, whose files the listings follow; null when signed out. */
  account: string | null = null
  /** Whose session was lost: they didn't log out, and go on with their files. */
  absent: string | null = null
  /** Whose accounts were deleted: nobody can log in as them again, so their things are whoever's who uses this computer. */
  readonly deleted = new Set<string>()
  /** Whose copy of a shared file it is. */
  ownerOfCopy: (fileKey: string) => string | null = () => null
  /** Whether somebody's access to a file ended for good, and their copy of it with that. */
  isLost: (fileKey: string) => boolean = () => false
  /** Whether the service keeps a file from whoever sits here, or all of it but its prototype. */
  isClosed: (fileKey: string) => boolean = () => false
  /** Whether somebody shared a file with whoever sits here to be looked at and no more. */
  isViewOnly: (fileKey: string) => boolean = () => false
  readonly tree: FolderTree
  readonly #hlc: HlcClock
  readonly #writer: WorkspaceWriter

  constructor(parts: WorkspaceParts) {
    this.workspace = parts.workspace
    this.prefs = parts.prefs
    this.clock = parts.clock
    this.#hlc = parts.hlc
    this.#writer = parts.writer
    for (const folder of parts.folders) this.folders.set(folder.id, folder)
    for (const file of parts.files) this.files.set(file.fileKey, file)
    this.tree = new FolderTree(this, parts.writer, (record, fields) => this.stamp(record, fields))
  }

  getMeta(fileKey: string): FileMeta {
    const meta = this.files.get(fileKey)
    if (!meta) throw new StoreError('not-found', t('No such file'))
    return meta
  }

  /** The same for whoever sits here: somebody else's file stays closed, also to who still knows its key. */
  ownMeta(fileKey: string): FileMeta {
    const meta = this.getMeta(fileKey)
    if (this.isForeign(meta))
      throw new StoreError(
        'forbidden',
        t('It belongs to another account on this computer. Log in with that account to open it.'),
      )
    return meta
  }

  getFolder(id: string): FolderRecord {
    const folder = this.folders.get(id)
    if (!folder) throw new StoreError('not-found', t('No such folder'))
    return folder
  }

  isFolderTrashed(id: string | null): boolean {
    return this.tree.path(id).some((folder) => folder.trashedAt !== null)
  }

  /** The folder in which a file lies. A branch lies with its main file, wherever that went since they parted. */
  folderOf(file: FileMeta): string | null {
    return (this.#mainOf(file) ?? file).folderId
  }

  /** In Trash by itself or through a folder. An organisation's files have a trash of their own. */
  isHidden(file: FileMeta): boolean {
    return !file.space && (file.trashedAt !== null || this.isFolderTrashed(this.folderOf(file)))
  }

  #mainOf({ branch }: FileMeta): FileMeta | null {
    const main = branch && this.files.get(branch.mainFileKey)
    // a damaged record may name another branch, or itself
    return main && !main.branch ? main : null
  }

  /** Whose a file is, of those who sign in on this computer; null for nobody's. */
  ownerOf(file: FileMeta): string | null {
    const { uid } = file.cloud ?? {}
    const own = typeof uid === 'string' ? uid : this.ownerOfCopy(file.fileKey)
    const main = this.#mainOf(file)
    return own ?? (main && this.ownerOf(main))
  }

  /** Everybody who has one of these files. */
  owners(files: Iterable<FileMeta> = this.files.values()): string[] {
    return [...new Set([...files].flatMap((file) => this.ownerOf(file) ?? []))]
  }

  /** Who sits here from now on. Where nobody noted who is `absent`, it's the only one who ever signed in here. */
  seat(account: string | null, absent?: string | null): void {
    if (account !== null) this.deleted.delete(account)
    if (absent === undefined) {
      const [only = null, ...others] = this.owners()
      absent = others.length === 0 ? only : null
    }
    if (account === this.account && absent === this.absent) return
    this.account = account
    this.absent = absent
    // all lists are others now
    this.events.emit({ type: 'prefs.updated' })
  }

  /** Whether somebody's things are in reach of whoever sits here; null stands for what is nobody's. */
  isHere(uid: string | null): boolean {
    return uid === null || uid === this.account || uid === this.absent || this.deleted.has(uid)
  }

  /** Of somebody else who signs in on this computer, or of who logged out. */
  isForeign(file: FileMeta): boolean {
    return !this.isHere(this.ownerOf(file))
  }

  /** Whether whoever sits here finds a file in any list. */
  isListed(file: FileMeta): boolean {
    return !this.isForeign(file) && !this.isLost(file.fileKey)
  }

  /** A copy of the record. What is closed shows no picture either. */
  recordOf(file: FileMeta): FileMeta {
    return { ...structuredClone(file), ...(this.isClosed(file.fileKey) && { thumbnail: null }) }
  }

  /** The organisation whose rules hold in a file of this computer. */
  spaceOf(fileKey: string): FileSpace | null {
    const file = this.files.get(fileKey)
    return file ? spaceOf(file, this.#mainOf(file)) : null
  }

  listFiles(query: FileQuery): ListedFile[] {
    return listFiles(this, query)
  }

  async updateWorkspace(
    patch: Partial<Pick<WorkspaceRecord, 'teamName' | 'defaultLibraries'>>,
  ): Promise<WorkspaceRecord> {
    const changes: Partial<WorkspaceRecord> = {}
    if (patch.teamName !== undefined) changes.teamName = checkTeamName(patch.teamName)
    if (patch.defaultLibraries !== undefined) {
      const libraries: unknown = patch.defaultLibraries
      if (!Array.isArray(libraries) || !libraries.every(isFileKey)) {
        throw invalid('defaultLibraries must be file keys')
      }
      changes.defaultLibraries = [...new Set(libraries)]
    }
    if (changes.teamName === this.workspace.teamName) delete changes.teamName
    if (Object.keys(changes).length === 0) return structuredClone(this.workspace)
    const next = this.stamp({ ...this.workspace, ...changes }, Object.keys(changes))
    await this.#writer.workspace(next)
    this.workspace = next
    this.events.emit({ type: 'workspace.updated', workspace: structuredClone(next) })
    return structuredClone(next)
  }

  async setTeamName(name: string): Promise<WorkspaceRecord> {
    return this.updateWorkspace({ teamName: checkTeamName(name) })
  }

  async setBrowsePrefs(patch: Partial<BrowsePrefs>): Promise<WorkspacePrefs> {
    const browse = { ...this.prefs.browse }
    if (patch.layout !== undefined) {
      if (patch.layout !== 'grid' && patch.layout !== 'list') throw invalid(`bad layout ${patch.layout}`)
      browse.layout = patch.layout
    }
    if (patch.sort !== undefined) {
      if (!BROWSE_SORT_KEYS.includes(patch.sort)) throw invalid(`bad sort ${patch.sort}`)
      browse.sort = patch.sort
    }
    if (patch.space !== undefined) {
      if (!isSpaceId(patch.space)) throw invalid(`bad space ${patch.space}`)
      browse.space = patch.space
    }
    if (patch.sorts !== undefined) browse.sorts = { ...browse.sorts, ...checkSorts(patch.sorts) }
    await this.savePrefs({ browse })
    return structuredClone(this.prefs)
  }

  async recordViewed(fileKey: string): Promise<void> {
    this.getMeta(fileKey)
    const viewedAt = this.clock.now()
    const others = this.prefs.recents.filter((entry) => entry.fileKey !== fileKey)
    await this.savePrefs({
      recents: [{ fileKey, viewedAt }, ...others].slice(0, MOST_RECENTS),
      viewedAt: { ...this.prefs.viewedAt, [fileKey]: viewedAt },
    })
  }

  async removeFromRecents(fileKeys: string[]): Promise<void> {
    const gone = new Set(fileKeys)
    const recents = this.prefs.recents.filter((entry) => !gone.has(entry.fileKey))
    if (recents.length < this.prefs.recents.length) await this.savePrefs({ recents })
  }

  async setStarred(target: { fileKey?: string; folderId?: string }, on: boolean): Promise<void> {
    const kind = target.fileKey !== undefined ? 'files' : 'folders'
    const id =
      kind === 'files' ? this.getMeta(target.fileKey!).fileKey : this.getFolder(target.folderId ?? '').id
    const list = this.prefs.starred[kind]
    if (list.includes(id) === Boolean(on)) return
    const next = on ? [...list, id] : list.filter((each) => each !== id)
    await this.savePrefs({ starred: { ...this.prefs.starred, [kind]: next } })
  }

  async savePrefs(changes: Partial<WorkspacePrefs>): Promise<void> {
    const next = { ...this.prefs, ...changes }
    await this.#writer.prefs(next)
    this.prefs = next
    this.events.emit({ type: 'prefs.updated' })
  }

  /** Adds the record of a file whose document is there already. */
  async addFile(meta: FileMeta): Promise<FileMeta> {
    const added = this.stamp({ ...meta }, [
      'name',
      'folderId',
      'createdAt',
      'updatedAt',
      'trashedAt',
      'enabledLibraries',
      'library',
      'importedFrom',
    ])
    await this.#writer.file(added)
    this.files.set(added.fileKey, added)
    this.events.emit({ type: 'file.created', file: structuredClone(added) })
    return structuredClone(added)
  }

  async patchFile(
    fileKey: string,
    patch: Partial<FileMeta>,
    options: { silent?: boolean } = {},
  ): Promise<FileMeta> {
    const before = this.getMeta(fileKey)
    const next = this.stamp({ ...before, ...patch }, Object.keys(patch))
    await this.#writer.file(next)
    this.files.set(fileKey, next)
    if (options.silent) return structuredClone(next)
    this.#tellTrashed(before, next)
    this.events.emit({ type: 'file.updated', file: structuredClone(next) })
    return structuredClone(next)
  }

  /** Notes a saved thumbnail, in the size given or else the picture's own. It counts up with each save. */
  countThumbnail(
    fileKey: string,
    own: { width: number; height: number },
    size: { width?: number; height?: number },
  ): Promise<FileMeta> {
    const version = (this.getMeta(fileKey).thumbnail?.version ?? 0) + 1
    const { width = own.width, height = own.height } = size ?? {}
    return this.patchFile(fileKey, { thumbnail: { version, width, height } })
  }

  async renameFile(fileKey: string, name: string): Promise<FileMeta> {
    const checked = checkName(name, 'file')
    const meta = this.ownMeta(fileKey)
    return meta.name === checked ? structuredClone(meta) : this.patchFile(fileKey, { name: checked })
  }

  async setFileSpace(fileKey: string, space: FileSpace | null): Promise<FileMeta> {
    const meta = this.getMeta(fileKey)
    if (sameSpace(meta.space, space)) return structuredClone(meta)
    if (!space) return this.patchFile(fileKey, { space: null })
    return this.patchFile(fileKey, {
      space,
      folderId: null,
      ...(meta.cloud && { cloud: null }),
      ...(meta.invitedTo && { invitedTo: null }),
    })
  }

  async setEditorType(fileKey: string, editorType: EditorType): Promise<FileMeta> {
    const meta = this.getMeta(fileKey)
    if (meta.space) throw invalid(t("An organization's file keeps its kind"))
    const next = cleanEditorType(editorType)
    return next === meta.editorType ? structuredClone(meta) : this.patchFile(fileKey, { editorType: next })
  }

  async moveFiles(fileKeys: string[], folderId: string | null): Promise<void> {
    if (folderId !== null) this.tree.checkParent(folderId)
    const { files } = this.#items({ files: fileKeys })
    if (files.some((file) => file.space)) {
      throw invalid(t("An organization's file moves within its organization"))
    }
    await this.#eachFile(files, async ({ fileKey, folderId: from }) => {
      if (from === folderId) return
      await this.patchFile(fileKey, { folderId }, { silent: true })
      this.events.emit({ type: 'file.moved', fileKey, folderId })
    })
  }

  /** Refuses what can't go to this computer's trash. */
  checkTrash(items: ItemSelection): void {
    if (this.#items(items).files.some((file) => file.space))
      throw invalid(t("An organization's file goes to the trash of its organization"))
  }

  async trash(items: ItemSelection): Promise<{ files: { fileKey: string; viaFolder: string | null }[] }> {
    this.checkTrash(items)
    const { files, folders } = this.#items(items)
    const hidden: { fileKey: string; viaFolder: string | null }[] = []
    const tell = (fileKey: string, viaFolder: string | null) => {
      hidden.push({ fileKey, viaFolder })
      this.events.emit({ type: 'file.trashed', fileKey, viaFolder })
    }
    for (const { id } of folders) {
      if (this.getFolder(id).trashedAt !== null) continue
      const shown = this.tree.filesUnder(id).filter((file) => !this.isHidden(file))
      await this.tree.setTrashed(id, this.clock.now())
      for (const file of shown) tell(file.fileKey, id)
    }
    await this.#eachFile(files, async ({ fileKey }) => {
      const file = this.getMeta(fileKey)
      if (file.trashedAt !== null) return
      const shown = !this.isHidden(file)
      await this.patchFile(fileKey, { trashedAt: this.clock.now() }, { silent: true })
      if (shown) tell(fileKey, null)
    })
    return { files: hidden }
  }

  async restore(items: ItemSelection): Promise<{ files: string[] }> {
    const { files, folders } = this.#items(items)
    const shown: string[] = []
    const tell = (fileKey: string) => {
      shown.push(fileKey)
      this.events.emit({ type: 'file.restored', file: structuredClone(this.getMeta(fileKey)) })
    }
    // what lies in a folder that comes back as well finds it there
    for (const id of this.tree.outermostFirst(folders.map((folder) => folder.id))) {
      if (this.getFolder(id).trashedAt === null) continue
      const hidden = this.tree.filesUnder(id).filter((file) => this.isHidden(file))
      await this.tree.setTrashed(id, null)
      for (const file of hidden) if (!this.isHidden(file)) tell(file.fileKey)
    }
    await this.#eachFile(files, async ({ fileKey }) => {
      const file = this.getMeta(fileKey)
      if (!this.isHidden(file)) return
      const homeless =
        file.folderId !== null && (!this.folders.has(file.folderId) || this.isFolderTrashed(file.folderId))
      const patch = { trashedAt: null, ...(homeless ? { folderId: null } : {}) }
      await this.patchFile(fileKey, patch, { silent: true })
      tell(fileKey)
    })
    return { files: shown }
  }

  /** What deleting the items for ever takes with it. Changes nothing. */
  collectDeletion(items: ItemSelection): { files: string[]; folders: string[] } {
    const { files, folders } = this.#items(items)
    const inTrash =
      files.every((file) => this.isHidden(file)) && folders.every((folder) => this.isFolderTrashed(folder.id))
    if (!inTrash) throw invalid(t('Only items in Trash can be deleted forever'))
    const doomed = new Set(folders.flatMap((folder) => [...this.tree.subtree(folder.id)]))
    const keys = new Set(files.map((file) => file.fileKey))
    for (const file of this.files.values()) {
      const folderId = this.folderOf(file)
      if (folderId && doomed.has(folderId) && !this.isForeign(file)) keys.add(file.fileKey)
    }
    return { files: [...keys], folders: [...doomed] }
  }

  async forgetFile(fileKey: string): Promise<void> {
    if (!this.files.delete(fileKey)) return
    try {
      await this.#forgetInLists(fileKey)
    } finally {
      this.events.emit({ type: 'file.deleted', fileKey })
    }
  }

  async #forgetInLists(fileKey: string): Promise<void> {
    const { recents, starred, viewedAt } = this.prefs
    if (
      fileKey in viewedAt ||
      starred.files.includes(fileKey) ||
      recents.some((entry) => entry.fileKey === fileKey)
    ) {
      const { [fileKey]: _, ...others } = viewedAt
      await this.savePrefs({
        recents: recents.filter((entry) => entry.fileKey !== fileKey),
        starred: { ...starred, files: starred.files.filter((key) => key !== fileKey) },
        viewedAt: others,
      })
    }
    if (this.workspace.defaultLibraries.includes(fileKey)) {
      const defaultLibraries = this.workspace.defaultLibraries.filter((key) => key !== fileKey)
      await this.updateWorkspace({ defaultLibraries })
    }
  }

  /** Takes over a record that was written elsewhere. */
  async adoptMeta(meta: FileMeta, options: { persist: boolean }): Promise<void> {
    if (options.persist) await this.#writer.file(meta)
    const before = this.files.get(meta.fileKey)
    this.files.set(meta.fileKey, structuredClone(meta))
    const { fileKey, name, folderId } = meta
    const file = structuredClone(meta)
    if (!before) return this.events.emit({ type: 'file.created', file })
    if (before.name !== name) this.events.emit({ type: 'file.renamed', fileKey, name })
    if (before.folderId !== folderId) this.events.emit({ type: 'file.moved', fileKey, folderId })
    this.#tellTrashed(before, meta)
    this.events.emit({ type: 'file.updated', file })
  }

  /** An editor that has the file open must know. */
  #tellTrashed(before: FileMeta, now: FileMeta) {
    const { fileKey } = now
    if (before.trashedAt === null && now.trashedAt !== null)
      this.events.emit({ type: 'file.trashed', fileKey, viaFolder: null })
    else if (before.trashedAt !== null && now.trashedAt === null)
      this.events.emit({ type: 'file.restored', file: structuredClone(now) })
  }

  /** The record with one fresh stamp under each field that changed. */
  stamp<R extends { _clk: Record<string, string> }>(record: R, fields: string[]): R {
    const now = this.#hlc.now()
    const stamps = Object.fromEntries(fields.filter((name) => name !== '_clk').map((name) => [name, now]))
    return { ...record, _clk: { ...record._clk, ...stamps } }
  }

  /** Nothing goes on when it ends, whatever failed: the next change may be about the same files. */
  async #eachFile(files: readonly FileMeta[], change: (file: FileMeta) => Promise<void>): Promise<void> {
    const changes: Promise<void>[] = []
    const run = (file: FileMeta) => {
      const changing = change(file)
      changes.push(changing)
      return changing
    }
    await eachOf(files, AT_ONCE, run).finally(() => Promise.allSettled(changes))
  }

  #items(items: ItemSelection) {
    return {
      files: [...new Set(items.files ?? [])].map((key) => this.ownMeta(key)),
      folders: [...new Set(items.folders ?? [])].map((id) => this.getFolder(id)),
    }
  }
}
