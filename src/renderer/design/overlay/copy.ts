import { t } from '../../../shared/i18n/index.ts'
import { showToast } from './toasts.ts'

/** Puts a text on the clipboard and says whether it is there: the browser gives it to the window in front alone. */
export async function copyText(text: string, done = t('Copied to clipboard')): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    showToast({ message: done })
  } catch {
    const action = { label: t('Retry'), onAction: () => void copyText(text, done) }
    showToast({ kind: 'error', message: t("Couldn't copy"), action })
  }
}
