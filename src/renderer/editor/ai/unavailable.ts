import { t } from '../../../shared/i18n/index.ts'
import type { AiState } from './service.ts'

/** Returns a title and a text that tell the user why AI features aren't available. */
export const explainUnavailableAi = (
  reason: NonNullable<AiState['unavailable']>,
): { title: string; body: string } =>
  reason === 'org-disabled'
    ? {
        title: t('AI features are off for your organization'),
        body: t("An admin turned them off in the organization's settings."),
      }
    : { title: t('AI features are turned off'), body: t('Turn them on in Settings › AI.') }
