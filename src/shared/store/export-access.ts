import type { StoreClient } from './client.ts'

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
  const { role } = await multiplayer.fileState(fileKey)
  if (role !== 'viewer') return role !== null
  return (await multiplayer.fileInfo(fileKey)).access.canExport
}
