import { t } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { openSharedFile } from '../files/shared.ts'

/** The file of this workspace that a key means: a shared one is opened here first. */
export async function localKey(key: string): Promise<string> {
  const { workspace } = getStoreClient()
  if (await workspace.getFile(key).catch(() => null)) return key
  // the application keeps its copies in step by itself
  const opened = await openSharedFile(key, undefined, { fresh: typeof window.quorix !== 'object' })
  // by the sentence with its reason stands the button that asks again
  if (!opened) throw new Error(t('Cancelled'))
  return opened.fileKey
}
