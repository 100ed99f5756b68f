import { t } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { openSharedFile } from '../files/open-shared-file.ts'

/**
 * Returns the key of the local file that belongs to a key from a URL. If it is the key of a shared file, creates the
 * local copy first.
 */
export async function ensureLocalCopy(keyFromUrl: string): Promise<string> {
  const { workspace } = getStoreClient()
  if (await workspace.getFile(keyFromUrl).catch(() => null)) return keyFromUrl
  // in a plain browser, update an existing copy from the cloud first; the desktop application keeps copies up to date
  // by itself
  const opened = await openSharedFile(keyFromUrl, undefined, { fresh: typeof window.quorix !== 'object' })
  // the user has cancelled; the editor shows this message with a button to try again
  if (!opened) throw new Error(t('Cancelled'))
  return opened.fileKey
}
