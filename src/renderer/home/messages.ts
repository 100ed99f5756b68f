import { t } from '../../shared/i18n/index.ts'
import { failureText, isStoreError } from '../../shared/store/index.ts'
import { currentToast, dismissToast, showToast, type ToastOptions, updateToast } from '../design/index.ts'
import { attempt } from '../reads.ts'

/** Messages that come closer together, in ms, belong to one action. */
const ONE_ACTION_MS = 700
/** Long enough to read a failure. */
const READ_MS = 4000
/** For somebody who looks elsewhere meanwhile. */
const LONG_MS = 10_000
let toldAt = 0

/** Shows what came of an action. It takes the place of what an earlier action said, and waits for its own. */
export function tell(options: ToastOptions): void {
  const now = Date.now()
  const current = currentToast()
  const isError = current?.kind === 'error'
  if (current && now - toldAt > (isError ? READ_MS : ONE_ACTION_MS)) dismissToast(current.id)
  // a failure stays until it is closed, but not when an "Undo" waits behind it
  else if (current && isError) updateToast(current.id, { duration: READ_MS, timeoutType: 'exact' })
  toldAt = now
  showToast(options)
}

/** Says that something is still being done, once it takes longer than people wait without a sign, in ms. */
const SILENT_MS = 500
export async function tellWhile<T>(message: string, task: Promise<T>): Promise<T> {
  const toast = showToast({ message, spinner: true, delay: SILENT_MS, duration: 0 })
  return task.finally(() => dismissToast(toast))
}

/** What the user reads of a failure. */
export function errorText(error: unknown): string {
  return failureText(error) ?? t('Your files aren’t answering right now.')
}

/** Tells a failure in these words. A missing connection may soon be there again, and nobody need close that it wasn't. */
export const tellFailure = (error: unknown, message: string): void =>
  tell({
    kind: 'error',
    message,
    ...(isStoreError(error) && error.code === 'offline' && { duration: LONG_MS }),
  })

export const showError = (error: unknown): void =>
  tellFailure(error, typeof error === 'string' ? error : errorText(error))

/** Runs a step that the store may refuse; a refusal is told and gives undefined. */
export const guarded = async <T>(step: () => Promise<T>): Promise<T | undefined> =>
  (await attempt(step, { tell: (_, reason) => showError(reason) }))?.value
