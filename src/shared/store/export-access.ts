import type { StoreClient } from './client.ts'
import { isStoreError } from './errors.ts'

/**
 * Whether this person may copy, duplicate or export the file. `onShared`: that is for its owner to say, and the answer
 * takes longer; rejected when it can't be had.
 */
export async function loadExportAllowed(
  { workspace, multiplayer }: Pick<StoreClient, 'workspace' | 'multiplayer'>,
  fileKey: string,
  onShared?: () => void,
): Promise<boolean> {
  const { space } = await workspace.getFile(fileKey)
  if (space) onShared?.()
  const role = await multiplayer.fileState(fileKey).then(
    (state) => state.role,
    (error) => {
      // where nothing can be shared, all files are one's own
      if (space || !isStoreError(error) || error.code !== 'unavailable') throw error
      return null
    },
  )
  // one's own files have no role until somebody shares them
  if (role !== 'viewer') return role !== null || !space
  onShared?.()
  return (await multiplayer.fileInfo(fileKey)).access.canExport
}
