/*
 * Wraps adding, removing and updating libraries in toasts, so that callers get a plain result
 * instead of an exception. Both functions await the library code, which does the actual change to
 * the file, and then turn its outcome into a translated message. Whatever it throws is logged to
 * the console and shown as an error toast.
 */
import { t, tp } from '../../../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { applyLibraryUpdates } from '../../libraries/apply-updates.ts'
import { setLibraryEnabled } from '../../libraries/enable-library.ts'
import type { LibraryUpdate } from '../../libraries/updates.ts'

/** Adds a library to the file or removes it, and shows the result in a toast. Returns whether it worked. */
export async function setLibraryEnabledWithToast(
  ed: EditorController,
  libraryKey: string,
  enabled: boolean,
  libraryName: string,
): Promise<boolean> {
  try {
    await setLibraryEnabled(ed, libraryKey, enabled)
    const message = enabled
      ? t('Added {name} to this file', { name: libraryName })
      : t('Removed {name} from this file', { name: libraryName })
    showToast({ kind: 'success', message })
    return true
  } catch (error) {
    console.error('editor: the file’s libraries stay as they are', error)
    const message = enabled ? t("The library couldn't be added") : t("The library couldn't be removed")
    showToast({ kind: 'error', message })
    return false
  }
}

/** Applies library updates, with a toast for the progress and the result. Returns how many assets were updated. */
export async function applyUpdatesWithToast(
  ed: EditorController,
  updates: readonly LibraryUpdate[],
): Promise<number> {
  // Holds the id of the toast that is showing; 0 means that no progress has been reported yet.
  let progressToast = 0
  const showProgress = (done: number, total: number) => {
    // Each report takes the place of the previous toast, so that they don't pile up.
    if (progressToast) dismissToast(progressToast)
    const message = t('Updating assets… {done}/{total}', { done, total })
    progressToast = showToast({ message, icon: '24.library', duration: 0 })
  }
  try {
    const n = await applyLibraryUpdates(ed, updates, showProgress)
    dismissToast(progressToast)
    const total = updates.length
    // An empty list gives 0 of 0, which shows no toast. With 2 of 3 assets updated, the error
    // toast names both numbers.
    if (n === total) {
      if (n > 0) showToast({ kind: 'success', message: tp(n, 'Updated {n} asset', 'Updated {n} assets') })
    } else {
      const message =
        n === 0 ? t('Nothing could be updated') : t('Updated {n} of {total} assets', { n, total })
      showToast({ kind: 'error', message })
    }
    return n
  } catch (error) {
    console.error('editor: library updates', error)
    dismissToast(progressToast)
    const message = t('An error occurred while updating the instances of this component.')
    showToast({ kind: 'error', message })
    // A failure and a run that updated nothing look the same to the caller.
    return 0
  }
}
