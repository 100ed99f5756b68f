import type { WorkspaceRepository } from '../../shared/store/index.ts'
import { listVisibleFolders, summariseFolders } from './listing.ts'
import type { WorkspaceModel } from './model.ts'
import { newId } from './rules.ts'

/** Operations that need more than the workspace's records, such as creating a document. The store implements them. */
export type FileOperations = Pick<WorkspaceRepository, 'createFile' | 'duplicateFile' | 'emptyTrash'> & {
  deleteItems(items: { files: string[]; folders: string[] }): Promise<void>
}

/**
 * Creates the interface through which pages use the workspace. `runInQueue` runs a change after all earlier ones, and
 * resolves when it is saved.
 */
export function createWorkspaceRepository(
  ws: WorkspaceModel,
  operations: FileOperations,
  runInQueue: <T>(task: () => Promise<T>) => Promise<T> = (task) => ws.queue.run(task),
): WorkspaceRepository {
  return {
    getWorkspace: async () => structuredClone(ws.workspace),
    getPrefs: async () => structuredClone(ws.prefs),
    listFolders: async () => listVisibleFolders(ws),
    listFiles: async (query) => ws.listFiles(query),
    getFile: async (fileKey) => ws.publicRecordOf(ws.getAccessibleMeta(fileKey)),
    recordViewed: (fileKey) => runInQueue(() => ws.recordViewed(fileKey)),
    createFile: (input) => operations.createFile(input),
    duplicateFile: (fileKey, options) => operations.duplicateFile(fileKey, options),
    renameFile: (fileKey, name) => runInQueue(() => ws.renameFile(fileKey, name)),
    moveFiles: (fileKeys, folderId) => runInQueue(() => ws.moveFiles(fileKeys, folderId)),
    setEditorType: (fileKey, editorType) => runInQueue(() => ws.setEditorType(fileKey, editorType)),
    setStarred: (target, on) => runInQueue(() => ws.setStarred(target, on)),
    trash: (items) => runInQueue(() => ws.trash(items)),
    restore: (items) => runInQueue(() => ws.restore(items)),
    emptyTrash: () => operations.emptyTrash(),
    deleteForever: async (items) => operations.deleteItems(ws.collectItemsToDelete(items)),
    removeFromRecents: (fileKeys) => runInQueue(() => ws.removeFromRecents(fileKeys)),
    folderContents: async () => summariseFolders(ws),
    createFolder: (input) => runInQueue(() => ws.tree.create(input, newId())),
    updateFolder: (id, patch) => runInQueue(() => ws.tree.update(id, patch)),
    updateWorkspace: (patch) => runInQueue(() => ws.updateWorkspace(patch)),
    setBrowsePrefs: (patch) => runInQueue(() => ws.setBrowsePrefs(patch)),
  }
}

/**
 * Returns what emptying Trash deletes: everything that Trash shows. Folders that another account on this device created
 * are kept.
 */
export function collectItemsInTrash(ws: WorkspaceModel): { files: string[]; folders: string[] } {
  const files = ws.listFiles({ in: 'trash' }).map((file) => file.fileKey)
  const folders = listVisibleFolders(ws).filter(
    ({ trashedAt, madeBy = null }) => trashedAt !== null && ws.isAccessibleOwner(madeBy),
  )
  return ws.collectItemsToDelete({ files, folders: folders.map((folder) => folder.id) })
}
