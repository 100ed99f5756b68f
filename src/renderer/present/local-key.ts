import { t } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { openSharedFile } from '../files/open-shared-file.ts'

/**
 * Returns the key of the local file for a key in a URL. If the key belongs to a shared file, this first creates a local
 * copy.
 */
export async function ensureLocalCopy(keyFromUrl: string): Promise<string> {
  const { workspace } = getStoreClient()
  if (await workspace.getFile(keyFromUrl).catch(() => null)) return keyFromUrl
  // in a plain browser, update an existing copy; the desktop application does that by itself
  const opened = await openSharedFile(keyFromUrl, undefined, { fresh: typeof window.quorix !== 'object' })
  // the user has cancelled; the editor shows this message with a button to try again
  if (!opened) throw new Error(t('Cancelled'))
  return opened.fileKey
}
