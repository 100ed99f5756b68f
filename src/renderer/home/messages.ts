import { t } from '../../shared/i18n/index.ts'
import { errorMessageForUsers, isStoreError } from '../../shared/store/index.ts'
import { currentToast, dismissToast, showToast, type ToastOptions, updateToast } from '../design/index.ts'
import { runOrShowError } from '../load-and-run.ts'

/** Messages within this time count as results of the same action, in ms. */
const SAME_ACTION_MS = 700
/** Minimum time that an error stays visible before the next message replaces it, in ms. */
const MIN_ERROR_MS = 4000
/**
 * How long a message about a missing connection stays visible, in ms. This is long enough to be noticed by users who
 * are looking elsewhere.
 */
const OFFLINE_MESSAGE_MS = 10_000
let toldAt = 0

/**
 * Shows the result of an action as a toast. Messages of earlier actions are removed, while messages of the same action
 * are shown one after another.
 */
export function showMessage(options: ToastOptions): void {
  const now = Date.now()
  const current = currentToast()
  const isError = current?.kind === 'error'
  if (current && now - toldAt > (isError ? MIN_ERROR_MS : SAME_ACTION_MS)) dismissToast(current.id)
  // Errors normally stay until the user closes them. Let this one disappear, because the next message is waiting and
  // may offer "Undo".
  else if (current && isError) updateToast(current.id, { duration: MIN_ERROR_MS, timeoutType: 'exact' })
  toldAt = now
  showToast(options)
}

/** A progress message appears only if a task takes longer than this, in ms. */
const PROGRESS_DELAY_MS = 500
/** Shows a message with a spinner while a task is running. */
export async function showMessageWhile<T>(message: string, task: Promise<T>): Promise<T> {
  const toast = showToast({ message, spinner: true, delay: PROGRESS_DELAY_MS, duration: 0 })
  return task.finally(() => dismissToast(toast))
}

/** Returns the text that the user sees for an error. */
export function errorText(error: unknown): string {
  return errorMessageForUsers(error) ?? t('Your files aren’t answering right now.')
}

/**
 * Shows an error message. If there is no connection, the message disappears by itself, because the connection may soon
 * be back.
 */
export const showErrorMessage = (error: unknown, message: string): void =>
  showMessage({
    kind: 'error',
    message,
    ...(isStoreError(error) && error.code === 'offline' && { duration: OFFLINE_MESSAGE_MS }),
  })

export const showError = (error: unknown): void =>
  showErrorMessage(error, typeof error === 'string' ? error : errorText(error))

/** Runs an action that may fail. If it fails, shows the error and returns undefined. */
export const guarded = async <T>(step: () => Promise<T>): Promise<T | undefined> =>
  (await runOrShowError(step, { tell: (_, reason) => showError(reason) }))?.value
