/**
 * What the image tools need from the application: AI models, credits, usage statistics and the user's consent to
 * downloads.
 */
import { type AiBalance, type AiUsageEntry, costsCredits } from '../../../shared/ai/actions.ts'
import type { AiCalls } from '../../../shared/ai/calls.ts'
import { formatRenewalDate } from '../../../shared/ai/credit-texts.ts'
import { AiRunError } from '../../../shared/ai/errors.ts'
import type { AiModelInfo } from '../../../shared/ai/models.ts'
import { type AiSettings, DEFAULT_AI_SETTINGS, monthlyCreditLimit } from '../../../shared/ai/settings.ts'
import type { AiPolicy } from '../../../shared/cloud/orgs/ai-policy.ts'
import { intlLocale, t } from '../../../shared/i18n/index.ts'

/** One use of an image tool, as recorded in the usage statistics. */
export type ImageToolUsage = Omit<AiUsageEntry, 'input' | 'output' | 'fileKey' | 'orgId'>

/** The user's answer when a model must be downloaded. "provider" means to use an online provider's model instead. */
export type DownloadAnswer = 'yes' | 'no' | 'provider'

export interface ToolHooks {
  /** The AI functions of the desktop application. Null in a plain browser. */
  api: AiCalls | null
  /** Throws an error with the reason if an AI action isn't allowed now, for example because all credits are used up. */
  checkCredits(action: string): Promise<void>
  record(spent: ImageToolUsage): void
  /**
   * Asks the user whether to download a model. `provider` is the name of an online provider that could be used instead.
   */
  confirmDownload(info: AiModelInfo, provider?: string): Promise<DownloadAnswer>
  /** Called when the download of a model begins. */
  onDownload?(info: AiModelInfo): void
}

export interface CreditSources {
  api: Pick<AiCalls, 'settings'> | null
  policy(): Promise<AiPolicy>
  /**
   * Returns this month's remaining credits. `allowance` is the monthly limit. Null if the credits can't be determined.
   */
  balance(allowance: number): Promise<AiBalance | null>
}

/** The AI settings to use if the user's own can't be read. They stop AI actions at the credit limit. */
const FALLBACK_SETTINGS: AiSettings = { ...DEFAULT_AI_SETTINGS, stopAtLimit: true }

export async function assertAiActionAllowed(
  action: string,
  { api, policy, balance }: CreditSources,
): Promise<void> {
  const settings = (await api?.settings().catch(() => null)) ?? FALLBACK_SETTINGS
  if (!settings.enabled) throw new AiRunError('disabled', t('AI is turned off in Settings › AI.'))
  const rules = await policy().catch(() => ({ disabled: false, limit: null }))
  if (rules.disabled) throw new AiRunError('disabled', t('Your organization has turned off AI features.'))
  const allowance = costsCredits(action) ? monthlyCreditLimit(settings, rules) : null
  if (allowance === null) return
  const left = await balance(allowance).catch(() => null)
  if (!left || left.remaining > 0) return
  const when = formatRenewalDate(left.resetsAt)
  throw new AiRunError(
    'over-limit',
    left.allowance <= 0
      ? t("You don't have any AI credits this month. They reset on {when}.", { when })
      : t("You've used all {n} AI credits for this month. They reset on {when}.", {
          n: left.allowance.toLocaleString(intlLocale()),
          when,
        }),
  )
}
