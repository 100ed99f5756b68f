import { t } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { withLinkPassword } from './link-password.tsx'

/**
 * Asks for the password of the link through which the user has a shared file. If this happens because the password was
 * changed (`wasChanged`) and the user cancels, a message says that their copy no longer receives changes.
 */
export async function askForLinkPassword(fileKey: string, wasChanged = true): Promise<void> {
  const { multiplayer } = getStoreClient()
  try {
    const opened = await withLinkPassword(
      (password) =>
        password === undefined ? openWithoutPassword(fileKey) : multiplayer.unlockFile(fileKey, password),
      { ask: true },
    )
    if (opened || !wasChanged) return
    const message = t(
      'This file’s password changed. Your copy stays here but won’t get new changes until you enter it.',
    )
    showToast({ message })
  } catch (error) {
    showToast({ kind: 'error', message: (error as Error).message })
  }
}

/** Opens the file if it needs no password by now, and otherwise throws an error. */
async function openWithoutPassword(fileKey: string): Promise<unknown> {
  const { multiplayer } = getStoreClient()
  const { locked } = await multiplayer.fileState(fileKey)
  if (!locked) return true
  const { key, needsPassword } = await multiplayer.fileInfo(fileKey)
  if (needsPassword) throw new Error('the file is locked')
  return multiplayer.openShared(key)
}
