/** Moves files and folders to Trash and from folder to folder. The message after each move offers "Undo". */
import { t, tp } from '../../shared/i18n/index.ts'
import type { ListedFile } from '../../shared/store/index.ts'
import type { FolderIndex } from './folders.ts'
import type { HomeTargets } from './items.ts'
import { guarded, showMessage } from './messages.ts'
import type { WorkspaceService } from './workspace-data.ts'

/**
 * `files` are the files already listed, which saves a request for each file's current folder.
 * `moveToFolder` fetches files that aren't among them.
 */
export interface ActionContext {
  workspace: Pick<WorkspaceService, 'trash' | 'restore' | 'getFile' | 'moveFiles' | 'updateFolder'>
  files: readonly Pick<ListedFile, 'fileKey' | 'folderId'>[]
  folders: FolderIndex
}

/**
 * `guarded` shows the error and returns undefined on failure. Returning true from the step makes
 * success recognisable even if the step itself resolves to undefined.
 */
const hasSucceeded = async (step: () => Promise<unknown>): Promise<boolean> =>
  (await guarded(async () => {
    await step()
    return true
  })) ?? false

/**
 * Returns false if there is nothing to move or the store fails; in the second case the error has
 * already been shown. "Undo" restores exactly the same targets.
 */
export async function moveToTrash({ workspace }: ActionContext, targets: HomeTargets): Promise<boolean> {
  const count = targets.files.length + targets.folders.length
  if (count === 0 || !(await hasSucceeded(() => workspace.trash(targets)))) return false
  showMessage({
    message: tp(count, 'Moved to Trash', '{n} items moved to Trash'),
    action: { label: t('Undo'), onAction: () => void hasSucceeded(() => workspace.restore(targets)) },
  })
  return true
}

/**
 * Moves files and folders into a folder. If `destinationFolderId` is null, files go to Drafts and folders to the top
 * level. Returns whether anything was moved.
 */
export async function moveToFolder(
  context: ActionContext,
  targets: HomeTargets,
  destinationFolderId: string | null,
): Promise<boolean> {
  const { workspace, folders } = context
  const listed = new Map(context.files.map((file) => [file.fileKey, file]))
  // Groups the file keys by the folder they come from, because "Undo" has to send each group back
  // to its own folder. The key null stands for Drafts.
  const from = new Map<string | null, string[]>()
  for (const fileKey of targets.files) {
    const file = listed.get(fileKey) ?? (await workspace.getFile(fileKey).catch(() => null))
    // Files that can't be looked up or are already in the destination are left out, so "Undo"
    // won't touch them.
    if (!file || file.folderId === destinationFolderId) continue
    from.set(file.folderId, [...(from.get(file.folderId) ?? []), fileKey])
  }
  // The old parents are recorded before anything moves, since "Undo" needs them. A folder that the
  // index doesn't know counts as top-level.
  const moving = targets.folders
    .filter((id) => id !== destinationFolderId)
    .map((id) => ({ id, parentId: folders.get(id)?.parentId ?? null }))
    .filter(({ parentId }) => parentId !== destinationFolderId)

  const fileKeys = [...from.values()].flat()
  const moved: typeof moving = []
  let movedFiles = false
  const complete = await hasSucceeded(async () => {
    if (fileKeys.length > 0) await workspace.moveFiles(fileKeys, destinationFolderId)
    movedFiles = fileKeys.length > 0
    for (const folder of moving) {
      await workspace.updateFolder(folder.id, { parentId: destinationFolderId })
      moved.push(folder)
    }
  })
  if (!complete || (!movedFiles && moved.length === 0)) return false
  // Used when the destination has no name in the index, as with null. If files and folders move
  // together, the message says Drafts.
  const root = movedFiles ? t('Drafts') : t('All folders')
  showMessage({
    message: t('Moved to {place}', { place: folders.get(destinationFolderId)?.name ?? root }),
    action: {
      label: t('Undo'),
      onAction: () =>
        void hasSucceeded(async () => {
          // One call for each original folder: two files from X and one from Drafts make two
          // calls.
          for (const [folderId, keys] of from) await workspace.moveFiles(keys, folderId)
          for (const { id, parentId } of moved) await workspace.updateFolder(id, { parentId })
        }),
    },
  })
  return true
}

/**
 * Returns the items that can be dropped on a folder. Folders can't be moved into themselves, into their subfolders or
 * into Drafts.
 */
export function filterDroppableItems(
  targets: HomeTargets,
  destinationFolderId: string | null,
  folders: FolderIndex,
): HomeTargets {
  // `subtreeIds` includes the folder itself, so one check covers both the folder and its
  // subfolders. For null no folder remains, because Drafts takes only files.
  return {
    files: targets.files,
    folders:
      destinationFolderId === null
        ? []
        : targets.folders.filter((id) => !folders.subtreeIds(id).has(destinationFolderId)),
  }
}
