import { timing } from '../../../shared/design/tokens.ts'
import { t } from '../../../shared/i18n/index.ts'
import { showToast } from '../../design/index.ts'

/**
 * The maximum number of characters that can be pasted into a text, which is about the length of a long novel. With
 * more, layout would take so long that the editor seems to hang.
 */
const MAX_PASTED_CHARACTERS = 1_000_000

/** Returns true if a text is too long to be pasted, and tells the user so. */
export function warnIfTextTooLong(text: string): boolean {
  if (text.length <= MAX_PASTED_CHARACTERS) return false
  showToast({ kind: 'error', message: t('This text is too long to paste.'), duration: timing.toastLong })
  return true
}
