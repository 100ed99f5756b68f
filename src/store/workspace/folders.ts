/*
 * Keeps the folder hierarchy as flat records that point to their parent, and derives paths, depths
 * and subtrees from those links on demand. The map of folders belongs to the shared workspace
 * model; this code holds no copy. Changes made here are checked against the current tree, stamped
 * with the names of the changed fields, and then written, put into the model and announced, in
 * that order. Records that come from another page skip the checks and the stamping.
 */
import { t } from '../../shared/i18n/index.ts'
import { type FileMeta, type FolderRecord, MAX_FOLDER_DEPTH, StoreError } from '../../shared/store/index.ts'
import type { WorkspaceModel, WorkspaceWriter } from './model.ts'
import {
  checkFolderColor,
  checkName,
  folderWithAncestors,
  invalidInputError,
  newFolderRecord,
} from './rules.ts'

type Stamp = <R extends { _clk: Record<string, string> }>(record: R, fields: string[]) => R

/** Creates, moves, renames and deletes the folders of the workspace. */
export class FolderTree {
  constructor(
    private readonly model: WorkspaceModel,
    private readonly writer: WorkspaceWriter,
    private readonly stamp: Stamp,
  ) {}

  path(id: string | null): FolderRecord[] {
    return folderWithAncestors(this.model.folders, id)
  }

  /**
   * The result includes `id` itself. A Set's loop also visits entries added while it runs, so one
   * pass reaches every level, and since a Set ignores duplicates, even a circular chain of parents
   * would end.
   */
  folderIdsWithin(id: string): Set<string> {
    const found = new Set([id])
    for (const parent of found) {
      for (const folder of this.model.folders.values()) if (folder.parentId === parent) found.add(folder.id)
    }
    return found
  }

  filesWithin(id: string): FileMeta[] {
    const folders = this.folderIdsWithin(id)
    return [...this.model.files.values()].filter((file) => {
      const folderId = this.model.folderOf(file)
      return folderId !== null && folders.has(folderId)
    })
  }

  /**
   * Lets a caller handle a parent before the folders in it: a path of length 1 sorts ahead of one
   * of length 3. The array passed in isn't reordered.
   */
  sortOutermostFirst(ids: readonly string[]): string[] {
    const depths = new Map(ids.map((id) => [id, this.path(id).length]))
    return [...ids].sort((a, b) => depths.get(a)! - depths.get(b)!)
  }

  /** Returns the folder with this id, to put something into it. Throws if the folder doesn't exist or is in Trash. */
  requireUntrashedFolder(id: unknown): FolderRecord {
    const folder = typeof id === 'string' ? this.model.folders.get(id) : undefined
    if (!folder) throw new StoreError('not-found', t('No such folder'))
    if (this.model.isFolderTrashed(folder.id)) throw invalidInputError(t('That folder is in Trash'))
    return folder
  }

  async create(
    input: { name: string; parentId?: string | null; color?: string },
    id: string,
  ): Promise<FolderRecord> {
    const name = checkName(input.name, 'folder')
    const parentId = input.parentId ?? null
    if (parentId !== null) this.requireUntrashedFolder(parentId)
    // The new folder sits one level below its parent: with a parent path of length 2, level 3 is
    // checked.
    this.#checkDepth(this.path(parentId).length + 1)
    const { account } = this.model
    const made = newFolderRecord(id, this.model.clock.now())
    if (account !== null) made.madeBy = account
    const folder = this.stamp<FolderRecord>(
      { ...made, name, parentId, color: checkFolderColor(input.color ?? 'none') },
      ['name', 'parentId', 'color', 'createdAt', 'updatedAt', 'trashedAt'],
    )
    return this.#save(folder, 'folder.created')
  }

  async update(
    id: string,
    patch: { name?: string; parentId?: string | null; color?: string },
  ): Promise<FolderRecord> {
    const folder = this.model.getFolder(id)
    const changes: Partial<FolderRecord> = { updatedAt: this.model.clock.now() }
    if (patch.name !== undefined) changes.name = checkName(patch.name, 'folder')
    if (patch.color !== undefined) changes.color = checkFolderColor(patch.color)
    // An undefined `parentId` leaves the folder where it is, while null moves it to the top level.
    // An unchanged parent skips the checks, so a rename that repeats it isn't refused because of
    // the parent.
    if (patch.parentId !== undefined && patch.parentId !== folder.parentId) {
      if (patch.parentId !== null) {
        const parent = this.requireUntrashedFolder(patch.parentId)
        // The set contains the folder and all its descendants. Moving it under one of them would
        // create a loop cut off from the top level.
        if (this.folderIdsWithin(id).has(parent.id))
          throw invalidInputError(t("A folder can't be moved into itself"))
        // The whole subtree moves along, so its deepest level counts: a parent at level 2 and a
        // subtree of height 3 give 5.
        this.#checkDepth(this.path(parent.id).length + this.#height(id))
      }
      changes.parentId = patch.parentId
    }
    return this.#save(this.stamp({ ...folder, ...changes }, Object.keys(changes)), 'folder.updated')
  }

  async setTrashed(id: string, trashedAt: number | null): Promise<void> {
    const folder = this.model.getFolder(id)
    const changes: Partial<FolderRecord> = { trashedAt, updatedAt: this.model.clock.now() }
    const { parentId } = folder
    // A restored folder goes to the top level if its parent is gone or still in Trash, since it
    // couldn't be reached there.
    if (trashedAt === null && parentId !== null) {
      if (!this.model.folders.has(parentId) || this.model.isFolderTrashed(parentId)) changes.parentId = null
    }
    const next = this.stamp({ ...folder, ...changes }, Object.keys(changes))
    await this.#save(next, trashedAt === null ? 'folder.restored' : 'folder.trashed')
  }

  async deleteFolder(id: string): Promise<void> {
    if (!this.model.folders.has(id)) return
    // move the remaining files out of the folder; they belong to other accounts on this device and must not be deleted
    for (const file of this.model.files.values())
      if (file.folderId === id) await this.model.patchFile(file.fileKey, { folderId: null }, { silent: true })
    // The stored record goes before the one in memory, so if removal fails, the model still has
    // the folder.
    await this.writer.removeFolder(id)
    this.model.folders.delete(id)
    const { starred } = this.model.prefs
    if (starred.folders.includes(id)) {
      const folders = starred.folders.filter((each) => each !== id)
      await this.model.savePrefs({ starred: { ...starred, folders } })
    }
    this.model.events.emit({ type: 'folder.deleted', folderId: id })
  }

  /** Takes over a folder's record that another page of the browser has written. */
  async adoptFolderRecord(folder: FolderRecord, options: { persist: boolean }): Promise<void> {
    // Must be read before the map is overwritten, because the event type depends on the old state.
    // If both records are in Trash with different times, the event is 'folder.updated'.
    const before = this.model.folders.get(folder.id)
    if (options.persist) await this.writer.folder(folder)
    this.model.folders.set(folder.id, structuredClone(folder))
    const type = !before
      ? 'folder.created'
      : (before.trashedAt === null) === (folder.trashedAt === null)
        ? 'folder.updated'
        : folder.trashedAt === null
          ? 'folder.restored'
          : 'folder.trashed'
    this.model.events.emit({ type, folder: structuredClone(folder) })
  }

  /**
   * Writes first, so a failed write leaves the model unchanged and emits nothing. Listeners and
   * callers get copies, as changing the model's own object would bypass storage.
   */
  async #save(
    folder: FolderRecord,
    type: 'folder.created' | 'folder.updated' | 'folder.trashed' | 'folder.restored',
  ): Promise<FolderRecord> {
    await this.writer.folder(folder)
    this.model.folders.set(folder.id, folder)
    this.model.events.emit({ type, folder: structuredClone(folder) })
    return structuredClone(folder)
  }

  /**
   * Counts the levels of a subtree including its root: a folder at depth 2 whose deepest
   * descendant is at 4 gives 4 - 2 + 1 = 3, and one without subfolders gives 1.
   */
  #height(id: string): number {
    const depth = this.path(id).length
    return Math.max(...[...this.folderIdsWithin(id)].map((each) => this.path(each).length)) - depth + 1
  }

  #checkDepth(levels: number) {
    if (levels > MAX_FOLDER_DEPTH) {
      throw invalidInputError(t('Folders can be nested {n} levels deep', { n: MAX_FOLDER_DEPTH }))
    }
  }
}
