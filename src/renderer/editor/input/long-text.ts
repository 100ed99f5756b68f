import { timing } from '../../../shared/design/tokens.ts'
import { t } from '../../../shared/i18n/index.ts'
import { showToast } from '../../design/index.ts'

/** A long novel. Setting more of them in one layer takes so long that the editor seems to hang. */
const MOST_CHARACTERS = 1_000_000

/** Whether a pasted text is refused for its length; the person is told. */
export function refusesLength(text: string): boolean {
  if (text.length <= MOST_CHARACTERS) return false
  showToast({ kind: 'error', message: t('This text is too long to paste.'), duration: timing.toastLong })
  return true
}
