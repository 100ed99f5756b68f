import { timing } from '../../../shared/design/tokens.ts'
import { missingContentMessage } from '../../../shared/export/loss-messages.ts'
import type { MissingContent } from '../../../shared/export/render-export.ts'
import { showToast } from '../../design/index.ts'

/**
 * Shows an error if images or texts are missing in an exported file. Returns false if nothing is missing, so that the
 * caller can report success.
 */
export function showMissingContentError(missing: MissingContent | undefined): boolean {
  if (!missing) return false
  showToast({ kind: 'error', message: missingContentMessage(missing), duration: timing.toastLong })
  return true
}

/** Shows that an export has finished, and whether images or texts are missing in the file. */
export function showExportResult(message: string, missing: MissingContent | undefined): void {
  if (!missing) return void showToast({ message })
  showToast({
    kind: 'error',
    message: `${message}. ${missingContentMessage(missing)}`,
    duration: timing.toastLong,
  })
}
