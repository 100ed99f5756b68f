import { type Refusal, refusalSentence } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { showToast } from '../../design/index.ts'

/** Returns the reason why the engine refused a change, in the user's language. */
export const refusalText = (refusal: Refusal): string =>
  t(refusalSentence(refusal), { name: refusal.name ?? t('This'), n: refusal.n ?? '' })

export const showRefusal = (refusal: Refusal): number => showToast({ message: refusalText(refusal) })
