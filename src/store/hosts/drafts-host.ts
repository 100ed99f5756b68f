import type { EditorType, FileMeta } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { cleanEditorType, newFileKey, newFileRecord } from '../workspace/rules.ts'

/** A draft that is in the cloud, but not on this device yet. */
export interface RemoteDraft {
  name?: string
  createdAt: number
  updatedAt: number
  trashedAt: number | null
  editorType?: EditorType
  cloud: Record<string, unknown>
}

/**
 * What the service for personal cloud drafts needs from the store. The store on disk and the one in a browser each
 * implement it.
 */
export interface DraftFiles {
  log: Log
  setTimeout(run: () => void, ms: number): unknown
  clearTimeout(timer: unknown): void
  /** Prepares the storage of a file whose document isn't on this device. */
  prepareFolder(fileKey: string): Promise<void>
  /** Deletes a file from this device, including its metadata. */
  deleteFile(fileKey: string): Promise<void>
  /** Removes a file's document from this device. Its metadata stays. */
  removeDocument(fileKey: string): Promise<void>
  /** Returns the size of a document and its images, in bytes. */
  documentSize(fileKey: string): Promise<number>
  isOpen(fileKey: string): boolean
  isLibrary(fileKey: string): boolean
  /** Whether the file has versions from before it was shared. They exist only on this device. */
  hasLocalVersions(fileKey: string): Promise<boolean>
  /** Returns the complete current document, encoded. */
  headSnapshot(fileKey: string): Promise<Uint8Array>
  lastChangeSeq(fileKey: string): Promise<number>
  /** Reads the saved state of the drafts service. */
  load(): Promise<unknown>
  save(state: unknown): Promise<void>
}

/** Maximum number of parent folders to examine. Metadata written by other programs may contain a cycle. */
const MAX_FOLDER_DEPTH = 12

/** The functions that the service for personal cloud drafts uses. */
export type DraftsHost = ReturnType<typeof createDraftsHost>

export function createDraftsHost(ws: WorkspaceModel, files: DraftFiles) {
  const path = (meta: FileMeta) => ws.tree.path(meta.folderId).slice(0, MAX_FOLDER_DEPTH)
  return {
    ...files,
    now: () => ws.clock.now(),
    metas: (): FileMeta[] => structuredClone([...ws.files.values()]),
    getMeta: (fileKey: string): FileMeta | null => structuredClone(ws.files.get(fileKey) ?? null),
    /** Changes a file's metadata. If the change depends on the latest metadata, `patch` is a function of it. */
    async patchMeta(
      fileKey: string,
      patch: Partial<FileMeta> | ((now: FileMeta) => Partial<FileMeta> | null),
    ): Promise<void> {
      await ws.queue.run(async () => {
        const now = ws.files.get(fileKey)
        const changes = now && (typeof patch === 'function' ? patch(now) : patch)
        if (changes) await ws.patchFile(fileKey, changes)
      })
    },
    /** Adds a draft from the cloud to the workspace, without its document. */
    async addRemote(draft: RemoteDraft): Promise<FileMeta> {
      const fileKey = newFileKey()
      await files.prepareFolder(fileKey)
      const name = draft.name?.trim() || 'Untitled'
      const { createdAt, updatedAt, trashedAt } = draft
      const meta = newFileRecord(fileKey, name, null, createdAt, cleanEditorType(draft.editorType))
      const cloud = structuredClone(draft.cloud)
      return ws.queue.run(() => ws.addFile({ ...meta, updatedAt, trashedAt, cloud }))
    },
    /**
     * Deletes one of two records of the same draft. The remaining record gets the deleted one's star and entry in
     * Recents.
     */
    async deleteDuplicate(fileKey: string, remainingFileKey: string): Promise<void> {
      await ws.queue.run(() => ws.transferStarAndRecents(fileKey, remainingFileKey))
      await files.deleteFile(fileKey)
    },
    lastOpened: (fileKey: string): number | null => ws.prefs.viewedAt[fileKey] ?? null,
    trashedAt: (meta: FileMeta): number | null =>
      meta.trashedAt ?? path(meta).find((folder) => folder.trashedAt !== null)?.trashedAt ?? null,
    /** Returns the names of the folders that contain a file, outermost first. */
    folderPath: (meta: FileMeta): string[] =>
      path(meta)
        .map((folder) => folder.name)
        .reverse(),
    ownerOf(fileKey: string): string | null {
      const file = ws.files.get(fileKey)
      return file ? ws.ownerOf(file) : null
    },
    /** Returns the account whose session was lost without a logout, or null. Its user can continue working offline. */
    absent: (): string | null => ws.absentAccount,
    /** Whether an account was deleted. Nothing can be uploaded for it any more. */
    isDeleted: (uid: string): boolean => ws.deletedAccounts.has(uid),
    /** Notes that an account was deleted. */
    deleted(uid: string): void {
      ws.deletedAccounts.add(uid)
      // Lists of files must be updated, because they now show the account's files.
      ws.events.emit({ type: 'prefs.updated' })
    },
  }
}
