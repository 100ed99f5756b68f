import { t } from '../../../shared/i18n/index.ts'
import type { BranchRecord, StoreClient } from '../../../shared/store/index.ts'
import { openSharedFile } from '../shared.ts'

/** A branch's file on this computer, to which it comes first where another made it. Null: the person gave up. */
export async function fileOfBranch(
  branches: Pick<StoreClient['branches'], 'list'>,
  { branchFileKey, branchKey, mainFileKey, status }: BranchRecord,
): Promise<string | null> {
  if (branchFileKey) return branchFileKey
  if (!branchKey) throw new Error(t('This branch isn’t on this computer'))
  const opened = await openSharedFile(branchKey)
  if (!opened) return null
  // with the list the store learns whose branch it is
  await branches.list(mainFileKey, status === 'active' ? 'active' : 'archived').catch(() => {})
  return opened.fileKey
}
