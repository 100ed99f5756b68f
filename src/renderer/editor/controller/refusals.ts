import { type Refusal, refusalSentence } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { showToast } from '../../design/index.ts'

/** Why the engine refused something, in the user's language. */
export const refusalText = (refusal: Refusal): string =>
  t(refusalSentence(refusal), { name: refusal.name ?? t('This'), n: refusal.n ?? '' })

export const tellRefusal = (refusal: Refusal): number => showToast({ message: refusalText(refusal) })
