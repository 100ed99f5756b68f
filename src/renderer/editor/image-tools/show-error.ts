import { AiRunError, errorMessageFor, toReadableError } from '../../../shared/ai/errors.ts'
import { t } from '../../../shared/i18n/index.ts'
import { dismissToast, showToast, type ToastOptions } from '../../design/index.ts'
import { openSettings } from '../../settings/state.ts'

/** Errors for which our own messages are more helpful than those of the providers. */
const OWN_MESSAGE_CODES: readonly string[] = ['network', 'timeout', 'over-limit']

/** Opens the AI settings, which show this month's credits. */
const openAiSettings = () => openSettings('ai')

let errorToast = 0
/** Closes the error message of the last image tool. Without this, the message stays open until the user closes it. */
export const closeToolError = (): void => dismissToast(errorToast)
const showErrorToast = (toast: ToastOptions) => {
  errorToast = showToast({ kind: 'error', ...toast })
}

export function showToolError(error: unknown): void {
  if (!(error instanceof AiRunError)) {
    const message = error instanceof Error ? error.message : String(error)
    return showErrorToast({ message: t(toReadableError(message)) })
  }
  if (error.code === 'cancelled') return
  const standard = OWN_MESSAGE_CODES.includes(error.code)
    ? errorMessageFor(error.code, error.message)
    : undefined
  const spent = error.code === 'over-limit'
  if (spent) openAiSettings()
  showErrorToast({
    message: t(standard ?? toReadableError(error.message)),
    ...(spent && { action: { label: t('AI balance'), onAction: openAiSettings } }),
  })
}
