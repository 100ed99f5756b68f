import type { StoreClient } from '../../shared/store/index.ts'

interface Sharing {
  role?: string
  viewersCanCopy?: boolean
}

/** Whether this person may copy, duplicate or export the file. `onShared`: it is somebody's, and the answer takes longer. */
export async function loadExportAllowed(
  { workspace, multiplayer }: Pick<StoreClient, 'workspace' | 'multiplayer'>,
  fileKey: string,
  onShared?: () => void,
): Promise<boolean> {
  const file = await workspace.getFile(fileKey)
  if (!file.space) return true
  onShared?.()
  try {
    const state = (await multiplayer.fileState(fileKey)) as Sharing | null
    return state?.role === 'owner' || state?.role === 'editor' || state?.viewersCanCopy === true
  } catch {
    // somebody else's file stays closed until its rules are known
    return false
  }
}
