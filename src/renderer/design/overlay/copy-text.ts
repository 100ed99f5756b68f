import { t } from '../../../shared/i18n/index.ts'
import { showToast } from './toasts.ts'

/**
 * Copies a text to the clipboard, and shows a message when that is done. Browsers refuse it while another window is in
 * front; the message then offers to retry.
 */
export async function copyTextWithToast(
  text: string,
  successMessage = t('Copied to clipboard'),
): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    showToast({ message: successMessage })
  } catch {
    const action = { label: t('Retry'), onAction: () => void copyTextWithToast(text, successMessage) }
    showToast({ kind: 'error', message: t("Couldn't copy"), action })
  }
}
