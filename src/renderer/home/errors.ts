import { t } from '../../shared/i18n/index.ts'
import { showToast } from '../design/index.ts'

/** What the user reads of a failure. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null)?.message
  if (typeof message !== 'string' || !message) return t('Your files aren’t answering right now.')
  return t(message)
}

export const showError = (error: unknown): void => {
  showToast({ kind: 'error', message: typeof error === 'string' ? error : errorText(error) })
}

/** Runs a step that the store may refuse; a refusal is told and gives undefined. */
export async function guarded<T>(step: () => Promise<T>): Promise<T | undefined> {
  try {
    return await step()
  } catch (error) {
    showError(error)
    return undefined
  }
}
