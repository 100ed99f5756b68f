import { t } from '../../../shared/i18n/index.ts'
import { showToast } from './toasts.ts'

/**
 * Copies a text to the clipboard, and then shows a toast. Browsers refuse to copy while another window is in front. In
 * that case, the toast has a Retry button.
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
