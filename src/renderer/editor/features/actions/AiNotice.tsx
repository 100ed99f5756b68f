import { Banner, Button, useT } from '../../../design/index.ts'
import { type AiState, ai } from '../../ai/service.ts'

/** Why actions of AI are greyed. */
export function AiNotice({ state }: { state: Pick<AiState, 'unavailable' | 'outOfCredits'> }) {
  const t = useT()
  const { unavailable, outOfCredits } = state
  const service = ai()
  const [title, body] =
    unavailable === 'org-disabled'
      ? [
          t('AI features are off for your organization'),
          t("An admin turned them off in the organization's settings."),
        ]
      : unavailable === 'turned-off'
        ? [t('AI features are turned off'), t('Turn them on in Settings › AI.')]
        : outOfCredits && service
          ? [
              t("You're out of AI credits"),
              t('They reset on {date}. Rename layers still works.', {
                date: service.resetDate(outOfCredits.resetsAt),
              }),
            ]
          : []
  if (!title) return null
  return (
    <Banner role="note" className="actions-notice">
      <strong>{title}</strong>
      <span>{body}</span>
      {!unavailable && (
        <Button variant="link" onClick={() => service?.openBalance()}>
          {t('AI balance')}
        </Button>
      )}
    </Banner>
  )
}
