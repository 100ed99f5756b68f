import { AiRunError, aiMessage, readableError } from '../../../shared/ai/errors.ts'
import { t } from '../../../shared/i18n/index.ts'
import { dismissToast, showToast, type ToastOptions } from '../../design/index.ts'
import { openSettings } from '../../settings/state.ts'

/** For these a provider's own words say less than ours. */
const RUN_CODES: readonly string[] = ['network', 'timeout', 'over-limit']

/** The month's credits stand there. */
const openBalance = () => openSettings('ai')

let shown = 0
/** What went wrong last stays until it is closed, or until somebody tries again. */
export const forgetToolError = (): void => dismissToast(shown)
const tell = (toast: ToastOptions) => {
  shown = showToast({ kind: 'error', ...toast })
}

export function showToolError(error: unknown): void {
  if (!(error instanceof AiRunError)) {
    const message = error instanceof Error ? error.message : String(error)
    return tell({ message: t(readableError(message)) })
  }
  if (error.code === 'cancelled') return
  const standard = RUN_CODES.includes(error.code) ? aiMessage(error.code, error.message) : undefined
  const spent = error.code === 'over-limit'
  if (spent) openBalance()
  tell({
    message: t(standard ?? readableError(error.message)),
    ...(spent && { action: { label: t('AI balance'), onAction: openBalance } }),
  })
}
