import { t } from '../../../shared/i18n/index.ts'
import type { BranchRecord, StoreClient } from '../../../shared/store/index.ts'
import { openSharedFile } from '../open-shared-file.ts'

/**
 * Returns the key of a branch's file on this device. If the branch was created on another device, its file is
 * downloaded first. Returns null if the user cancels, for example when asked for a password.
 */
export async function ensureBranchFile(
  branches: Pick<StoreClient['branches'], 'list'>,
  { branchFileKey, branchKey, mainFileKey, status }: BranchRecord,
): Promise<string | null> {
  if (branchFileKey) return branchFileKey
  if (!branchKey) throw new Error(t('This branch isn’t on this computer'))
  const opened = await openSharedFile(branchKey)
  if (!opened) return null
  // list the branches again, because only then the store knows that the downloaded file is a branch of this main file
  await branches.list(mainFileKey, status === 'active' ? 'active' : 'archived').catch(() => {})
  return opened.fileKey
}
