import { t } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { withLinkPassword } from './link-password.tsx'

/** Asks for the password of the link by which somebody has a file open. `isNew`: they knew the one before. */
export async function askNewPassword(fileKey: string, isNew = true): Promise<void> {
  const { multiplayer } = getStoreClient()
  try {
    const opened = await withLinkPassword((password) => multiplayer.unlockFile(fileKey, password), {
      ask: true,
    })
    if (opened || !isNew) return
    const message = t(
      'This file’s password changed. Your copy stays here but won’t get new changes until you enter it.',
    )
    showToast({ message })
  } catch (error) {
    showToast({ kind: 'error', message: (error as Error).message })
  }
}
