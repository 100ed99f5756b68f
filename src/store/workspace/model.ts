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
  organisationSpaceOf,
  StoreError,
  type WorkspaceEvent,
  type WorkspacePrefs,
  type WorkspaceRecord,
} from '../../shared/store/index.ts'
import type { Clock, HlcClock } from '../clock.ts'
import { forEachLimited } from '../for-each-limited.ts'
import { SerialQueue } from '../serial-queue.ts'
import { FolderTree } from './folders.ts'
import { listFiles } from './listing.ts'
import {
  BROWSE_SORT_KEYS,
  checkName,
  checkSorts,
  checkTeamName,
  cleanEditorType,
  invalidInputError,
  isSameSpace,
  isSpaceId,
} from './rules.ts'

/** Saves the workspace's records, in the workspace folder or in a browser's storage. */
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

const MAX_RECENTS = 200
/**
 * How many records are saved at the same time. Each save waits for the disk several times, so this is faster than one
 * after another.
 */
const CONCURRENT_WRITES = 16

/**
 * The files, folders and preferences of the workspace. Changes run one at a time in `queue`. They check all input
 * before they save anything, and return copies of the records.
 */
export class WorkspaceModel {
  workspace: WorkspaceRecord
  prefs: WorkspacePrefs
  readonly files = new Map<string, FileMeta>()
  readonly folders = new Map<string, FolderRecord>()
  readonly events = new Emitter<WorkspaceEvent>()
  readonly queue = new SerialQueue()
  readonly clock: Clock
  /** Id of the signed-in account, whose files are listed. Null when signed out. */
  account: string | null = null
  /**
   * The account whose login session was lost without logging out, for example because it expired. The user can still
   * work on that account's files.
   */
  absentAccount: string | null = null
  /**
   * Accounts that were deleted. Users can't log in to them any more, so their files belong to any user of this device.
   */
  readonly deletedAccounts = new Set<string>()
  /** Returns the account that a local copy of a shared file belongs to, or null. */
  ownerOfCopy: (fileKey: string) => string | null = () => null
  /**
   * Whether the owner of a local copy has permanently lost access to the shared file. The copy is then no longer shown.
   */
  hasLostAccess: (fileKey: string) => boolean = () => false
  /** Returns the other local copy of the same shared file that lists show instead of this one, or null. */
  replacementOf: (fileKey: string) => string | null = () => null
  /** Whether the current user may not open a file, or may only play its prototype. */
  isAccessDenied: (fileKey: string) => boolean = () => false
  /** Whether the current user may view a shared file but not edit it. */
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
    this.tree = new FolderTree(this, parts.writer, (record, fields) => this.withTimestamps(record, fields))
  }

  getMeta(fileKey: string): FileMeta {
    const meta = this.files.get(fileKey)
    if (!meta) throw new StoreError('not-found', t('No such file'))
    return meta
  }

  /**
   * Returns a file's record, like `getMeta`, but throws if the file belongs to another account. Knowing a file's key
   * isn't enough to open it.
   */
  getAccessibleMeta(fileKey: string): FileMeta {
    const meta = this.getMeta(fileKey)
    if (this.belongsToOtherAccount(meta))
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

  /**
   * Returns the folder that contains a file. A branch is always in the folder of its main file, even if that has moved.
   */
  folderOf(file: FileMeta): string | null {
    return (this.#mainOf(file) ?? file).folderId
  }

  /** Whether a file or one of its parent folders is in Trash. Organisations have a separate trash for their files. */
  isInTrash(file: FileMeta): boolean {
    return !file.space && (file.trashedAt !== null || this.isFolderTrashed(this.folderOf(file)))
  }

  #mainOf({ branch }: FileMeta): FileMeta | null {
    const main = branch && this.files.get(branch.mainFileKey)
    // a damaged record may name another branch as main file, or the branch itself
    return main && !main.branch ? main : null
  }

  /** Returns the account that a file on this device belongs to, or null if it belongs to none. */
  ownerOf(file: FileMeta): string | null {
    const { uid } = file.cloud ?? {}
    const own = typeof uid === 'string' ? uid : this.ownerOfCopy(file.fileKey)
    const main = this.#mainOf(file)
    return own ?? (main && this.ownerOf(main))
  }

  /** Returns the accounts that own at least one of these files. */
  ownersOf(files: Iterable<FileMeta> = this.files.values()): string[] {
    return [...new Set([...files].flatMap((file) => this.ownerOf(file) ?? []))]
  }

  /**
   * Sets `account` and `absentAccount`. If no `absentAccount` is given, uses the account that owns files on this
   * device, provided there is only one.
   */
  setAccounts(signedInAccount: string | null, absentAccount?: string | null): void {
    if (signedInAccount !== null) this.deletedAccounts.delete(signedInAccount)
    if (absentAccount === undefined) {
      const [only = null, ...others] = this.ownersOf()
      absentAccount = others.length === 0 ? only : null
    }
    if (signedInAccount === this.account && absentAccount === this.absentAccount) return
    this.account = signedInAccount
    this.absentAccount = absentAccount
    // notify pages, because all lists of files may have changed
    this.events.emit({ type: 'prefs.updated' })
  }

  /**
   * Whether the current user may use files and folders of the account `uid`. Null means files and folders that belong
   * to no account.
   */
  isAccessibleOwner(uid: string | null): boolean {
    return uid === null || uid === this.account || uid === this.absentAccount || this.deletedAccounts.has(uid)
  }

  /** Whether a file belongs to an account that the current user isn't signed in to. */
  belongsToOtherAccount(file: FileMeta): boolean {
    return !this.isAccessibleOwner(this.ownerOf(file))
  }

  /** Whether lists show a file to the current user. */
  isListed(file: FileMeta): boolean {
    const { fileKey } = file
    const isReplaced = this.replacementOf(fileKey) !== null
    return !this.belongsToOtherAccount(file) && !this.hasLostAccess(fileKey) && !isReplaced
  }

  /** Returns a copy of a file's record. If the user may not open the file, its thumbnail is left out. */
  publicRecordOf(file: FileMeta): FileMeta {
    return { ...structuredClone(file), ...(this.isAccessDenied(file.fileKey) && { thumbnail: null }) }
  }

  /** Returns the organisation whose rules apply to a file, or null. */
  spaceOf(fileKey: string): FileSpace | null {
    const file = this.files.get(fileKey)
    return file ? organisationSpaceOf(file, this.#mainOf(file)) : null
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
        throw invalidInputError('defaultLibraries must be file keys')
      }
      changes.defaultLibraries = [...new Set(libraries)]
    }
    if (changes.teamName === this.workspace.teamName) delete changes.teamName
    if (Object.keys(changes).length === 0) return structuredClone(this.workspace)
    const next = this.withTimestamps({ ...this.workspace, ...changes }, Object.keys(changes))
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
      if (patch.layout !== 'grid' && patch.layout !== 'list')
        throw invalidInputError(`bad layout ${patch.layout}`)
      browse.layout = patch.layout
    }
    if (patch.sort !== undefined) {
      if (!BROWSE_SORT_KEYS.includes(patch.sort)) throw invalidInputError(`bad sort ${patch.sort}`)
      browse.sort = patch.sort
    }
    if (patch.space !== undefined) {
      if (!isSpaceId(patch.space)) throw invalidInputError(`bad space ${patch.space}`)
      browse.space = patch.space
    }
    if (patch.sorts !== undefined) browse.sorts = { ...browse.sorts, ...checkSorts(patch.sorts) }
    await this.savePrefs({ browse })
    return structuredClone(this.prefs)
  }

  async recordViewed(openedKey: string): Promise<void> {
    this.getMeta(openedKey)
    const fileKey = this.replacementOf(openedKey) ?? openedKey
    const viewedAt = this.clock.now()
    const others = this.prefs.recents.filter((entry) => entry.fileKey !== fileKey)
    await this.savePrefs({
      recents: [{ fileKey, viewedAt }, ...others].slice(0, MAX_RECENTS),
      viewedAt: { ...this.prefs.viewedAt, [fileKey]: viewedAt },
    })
  }

  async removeFromRecents(fileKeys: string[]): Promise<void> {
    const gone = new Set(fileKeys)
    const recents = this.prefs.recents.filter((entry) => !gone.has(entry.fileKey))
    if (recents.length < this.prefs.recents.length) await this.savePrefs({ recents })
  }

  async setStarred(target: { fileKey?: string; folderId?: string }, isStarred: boolean): Promise<void> {
    const kind = target.fileKey !== undefined ? 'files' : 'folders'
    const id =
      kind === 'files' ? this.getMeta(target.fileKey!).fileKey : this.getFolder(target.folderId ?? '').id
    const list = this.prefs.starred[kind]
    if (list.includes(id) === Boolean(isStarred)) return
    const next = isStarred ? [...list, id] : list.filter((each) => each !== id)
    await this.savePrefs({ starred: { ...this.prefs.starred, [kind]: next } })
  }

  /**
   * Stars the local copy `replacement` instead of `fileKey`, another copy of the same shared file, and adds it to
   * Recents. The other copy stays in Recents only if lists still show it, as a separate file.
   */
  async transferStarAndRecents(fileKey: string, replacement: string): Promise<void> {
    const { recents, starred, viewedAt } = this.prefs
    const { [fileKey]: lastViewedAt, ...others } = viewedAt
    if (lastViewedAt === undefined && !starred.files.includes(fileKey)) return
    const isListed = this.replacementOf(fileKey) === null
    const isRecent = recents.some((entry) => entry.fileKey === replacement)
    await this.savePrefs({
      recents: recents.flatMap((entry) => {
        if (entry.fileKey !== fileKey) return [entry]
        return [...(isRecent ? [] : [{ ...entry, fileKey: replacement }]), ...(isListed ? [entry] : [])]
      }),
      starred: {
        ...starred,
        files: [...new Set(starred.files.map((key) => (key === fileKey ? replacement : key)))],
      },
      viewedAt: {
        ...(lastViewedAt !== undefined && { [replacement]: lastViewedAt }),
        ...(isListed ? viewedAt : others),
      },
    })
  }

  async savePrefs(changes: Partial<WorkspacePrefs>): Promise<void> {
    const next = { ...this.prefs, ...changes }
    await this.#writer.prefs(next)
    this.prefs = next
    this.events.emit({ type: 'prefs.updated' })
  }

  /** Adds the record of a new file whose document is already saved. */
  async addFile(meta: FileMeta): Promise<FileMeta> {
    const added = this.withTimestamps({ ...meta }, [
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
    const next = this.withTimestamps({ ...before, ...patch }, Object.keys(patch))
    await this.#writer.file(next)
    this.files.set(fileKey, next)
    if (options.silent) return structuredClone(next)
    this.#emitTrashEvents(before, next)
    this.events.emit({ type: 'file.updated', file: structuredClone(next) })
    return structuredClone(next)
  }

  /**
   * Updates a file's record after its thumbnail was saved. `imageSize` is the image's size, which `displaySize` can
   * override. The version number increases, so that pages load the new thumbnail.
   */
  updateThumbnailRecord(
    fileKey: string,
    imageSize: { width: number; height: number },
    displaySize: { width?: number; height?: number },
  ): Promise<FileMeta> {
    const version = (this.getMeta(fileKey).thumbnail?.version ?? 0) + 1
    const { width = imageSize.width, height = imageSize.height } = displaySize ?? {}
    return this.patchFile(fileKey, { thumbnail: { version, width, height } })
  }

  async renameFile(fileKey: string, name: string): Promise<FileMeta> {
    const checked = checkName(name, 'file')
    const meta = this.getAccessibleMeta(fileKey)
    return meta.name === checked ? structuredClone(meta) : this.patchFile(fileKey, { name: checked })
  }

  async setFileSpace(fileKey: string, space: FileSpace | null): Promise<FileMeta> {
    const meta = this.getMeta(fileKey)
    if (isSameSpace(meta.space, space)) return structuredClone(meta)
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
    if (meta.space) throw invalidInputError(t("An organization's file keeps its kind"))
    const next = cleanEditorType(editorType)
    return next === meta.editorType ? structuredClone(meta) : this.patchFile(fileKey, { editorType: next })
  }

  async moveFiles(fileKeys: string[], folderId: string | null): Promise<void> {
    if (folderId !== null) this.tree.requireUntrashedFolder(folderId)
    const { files } = this.#items({ files: fileKeys })
    if (files.some((file) => file.space)) {
      throw invalidInputError(t("An organization's file moves within its organization"))
    }
    await this.#changeFiles(files, async ({ fileKey, folderId: from }) => {
      if (from === folderId) return
      await this.patchFile(fileKey, { folderId }, { silent: true })
      this.events.emit({ type: 'file.moved', fileKey, folderId })
    })
  }

  /** Throws if one of the items belongs to an organisation, because such files can't go to this device's Trash. */
  requireLocalItems(items: ItemSelection): void {
    if (this.#items(items).files.some((file) => file.space))
      throw invalidInputError(t("An organization's file goes to the trash of its organization"))
  }

  async trash(items: ItemSelection): Promise<{ files: { fileKey: string; viaFolder: string | null }[] }> {
    this.requireLocalItems(items)
    const { files, folders } = this.#items(items)
    const hidden: { fileKey: string; viaFolder: string | null }[] = []
    const tell = (fileKey: string, viaFolder: string | null) => {
      hidden.push({ fileKey, viaFolder })
      this.events.emit({ type: 'file.trashed', fileKey, viaFolder })
    }
    for (const { id } of folders) {
      if (this.getFolder(id).trashedAt !== null) continue
      const shown = this.tree.filesWithin(id).filter((file) => !this.isInTrash(file))
      await this.tree.setTrashed(id, this.clock.now())
      for (const file of shown) tell(file.fileKey, id)
    }
    await this.#changeFiles(files, async ({ fileKey }) => {
      const file = this.getMeta(fileKey)
      if (file.trashedAt !== null) return
      const shown = !this.isInTrash(file)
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
    // restore outer folders first, so that inner ones return to their place in them
    for (const id of this.tree.sortOutermostFirst(folders.map((folder) => folder.id))) {
      if (this.getFolder(id).trashedAt === null) continue
      const hidden = this.tree.filesWithin(id).filter((file) => this.isInTrash(file))
      await this.tree.setTrashed(id, null)
      for (const file of hidden) if (!this.isInTrash(file)) tell(file.fileKey)
    }
    await this.#changeFiles(files, async ({ fileKey }) => {
      const file = this.getMeta(fileKey)
      if (!this.isInTrash(file)) return
      const homeless =
        file.folderId !== null && (!this.folders.has(file.folderId) || this.isFolderTrashed(file.folderId))
      const patch = { trashedAt: null, ...(homeless ? { folderId: null } : {}) }
      await this.patchFile(fileKey, patch, { silent: true })
      tell(fileKey)
    })
    return { files: shown }
  }

  /**
   * Returns everything that is deleted when these items are deleted forever, such as files in folders. Changes nothing
   * yet.
   */
  collectItemsToDelete(items: ItemSelection): { files: string[]; folders: string[] } {
    const { files, folders } = this.#items(items)
    const inTrash =
      files.every((file) => this.isInTrash(file)) &&
      folders.every((folder) => this.isFolderTrashed(folder.id))
    if (!inTrash) throw invalidInputError(t('Only items in Trash can be deleted forever'))
    const doomed = new Set(folders.flatMap((folder) => [...this.tree.folderIdsWithin(folder.id)]))
    const keys = new Set(files.map((file) => file.fileKey))
    for (const file of this.files.values()) {
      const folderId = this.folderOf(file)
      if (folderId && doomed.has(folderId) && !this.belongsToOtherAccount(file)) keys.add(file.fileKey)
    }
    return { files: [...keys], folders: [...doomed] }
  }

  async removeFileRecord(fileKey: string): Promise<void> {
    if (!this.files.delete(fileKey)) return
    try {
      await this.#removeFromLists(fileKey)
    } finally {
      this.events.emit({ type: 'file.deleted', fileKey })
    }
  }

  async #removeFromLists(fileKey: string): Promise<void> {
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

  /** Takes over a file's record that another page of the browser has written. */
  async adoptFileRecord(meta: FileMeta, options: { persist: boolean }): Promise<void> {
    if (options.persist) await this.#writer.file(meta)
    const before = this.files.get(meta.fileKey)
    this.files.set(meta.fileKey, structuredClone(meta))
    const { fileKey, name, folderId } = meta
    const file = structuredClone(meta)
    if (!before) return this.events.emit({ type: 'file.created', file })
    if (before.name !== name) this.events.emit({ type: 'file.renamed', fileKey, name })
    if (before.folderId !== folderId) this.events.emit({ type: 'file.moved', fileKey, folderId })
    this.#emitTrashEvents(before, meta)
    this.events.emit({ type: 'file.updated', file })
  }

  /** Emits an event if a file was moved to Trash or restored. An editor that has the file open needs to know. */
  #emitTrashEvents(before: FileMeta, now: FileMeta) {
    const { fileKey } = now
    if (before.trashedAt === null && now.trashedAt !== null)
      this.events.emit({ type: 'file.trashed', fileKey, viaFolder: null })
    else if (before.trashedAt !== null && now.trashedAt === null)
      this.events.emit({ type: 'file.restored', file: structuredClone(now) })
  }

  /**
   * Returns the record with a new timestamp for each of the changed fields. If two pages change the same field, the
   * later timestamp wins.
   */
  withTimestamps<R extends { _clk: Record<string, string> }>(record: R, fields: string[]): R {
    const now = this.#hlc.now()
    const stamps = Object.fromEntries(fields.filter((name) => name !== '_clk').map((name) => [name, now]))
    return { ...record, _clk: { ...record._clk, ...stamps } }
  }

  /**
   * Changes several files at the same time. Waits for all changes even after an error, since the next change may
   * concern the same files.
   */
  async #changeFiles(files: readonly FileMeta[], change: (file: FileMeta) => Promise<void>): Promise<void> {
    const changes: Promise<void>[] = []
    const run = (file: FileMeta) => {
      const changing = change(file)
      changes.push(changing)
      return changing
    }
    await forEachLimited(files, CONCURRENT_WRITES, run).finally(() => Promise.allSettled(changes))
  }

  #items(items: ItemSelection) {
    return {
      files: [...new Set(items.files ?? [])].map((key) => this.getAccessibleMeta(key)),
      folders: [...new Set(items.folders ?? [])].map((id) => this.getFolder(id)),
    }
  }
}
