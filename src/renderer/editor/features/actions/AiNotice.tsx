/*
 * Renders a short banner from two optional reasons, where unavailable AI takes precedence over
 * spent credits, and draws nothing if neither applies.
 */
import { Banner, Button, useT } from '../../../design/index.ts'
import { type AiState, getAi } from '../../ai/service.ts'
import { explainUnavailableAi } from '../../ai/unavailable.ts'

/** Explains why AI actions are disabled: AI is turned off or there are no credits left. */
export function AiNotice({ state }: { state: Pick<AiState, 'unavailable' | 'outOfCredits'> }) {
  const t = useT()
  const { unavailable, outOfCredits } = state
  const service = getAi()
  // Spent credits need the service to format the reset date. Without it, `words` stays falsy and
  // nothing is shown, even though `outOfCredits` is set.
  const words = unavailable
    ? explainUnavailableAi(unavailable)
    : outOfCredits &&
      service && {
        title: t("You're out of AI credits"),
        body: t('They reset on {date}. Rename layers still works.', {
          date: service.resetDate(outOfCredits.resetsAt),
        }),
      }
  if (!words) return null
  return (
    <Banner role="note" className="actions-notice">
      <strong>{words.title}</strong>
      <span>{words.body}</span>
      {!unavailable && (
        <Button variant="link" onClick={() => service?.openBalance()}>
          {t('AI balance')}
        </Button>
      )}
    </Banner>
  )
}
