import type { StoreClient } from './client.ts'

interface Sharing {
  role?: string
  viewersCanCopy?: boolean
}

/**
 * Whether this person may copy, duplicate or export the file. `onShared`: it is in somebody's space, and the answer
 * takes longer; rejected when that can't be had.
 */
export async function loadExportAllowed(
  { workspace, multiplayer }: Pick<StoreClient, 'workspace' | 'multiplayer'>,
  fileKey: string,
  onShared?: () => void,
): Promise<boolean> {
  const file = await workspace.getFile(fileKey)
  if (!file.space) return true
  onShared?.()
  const state = (await multiplayer.fileState(fileKey)) as Sharing | null
  return state?.role === 'owner' || state?.role === 'editor' || state?.viewersCanCopy === true
}
