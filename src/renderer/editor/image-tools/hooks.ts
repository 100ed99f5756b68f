/** What the tools need of the application: the bridge, credits, the month's record, and the user's word. */
import { type AiBalance, type AiUsageEntry, isPriced } from '../../../shared/ai/actions.ts'
import type { AiCalls } from '../../../shared/ai/calls.ts'
import { resetDate } from '../../../shared/ai/credit-words.ts'
import { AiRunError } from '../../../shared/ai/errors.ts'
import type { AiModelInfo } from '../../../shared/ai/models.ts'
import { type AiSettings, allowanceOf, DEFAULT_AI_SETTINGS } from '../../../shared/ai/settings.ts'
import type { AiPolicy } from '../../../shared/cloud/orgs/ai-policy.ts'
import { intlLocale, t } from '../../../shared/i18n/index.ts'

/** One run, as the tools tell of it; the rest is the same for all of them. */
export type Spent = Omit<AiUsageEntry, 'input' | 'output' | 'fileKey' | 'orgId'>

/** "provider": neither yes nor no, somebody else's model shall do it. */
export type DownloadAnswer = 'yes' | 'no' | 'provider'

export interface ToolHooks {
  /** Null in a page without the desktop application. */
  api: AiCalls | null
  /** Fails with the reason when the action may not run now. */
  checkCredits(action: string): Promise<void>
  record(spent: Spent): void
  /** `provider`: whose model can do the same. */
  confirmDownload(info: AiModelInfo, provider?: string): Promise<DownloadAnswer>
  /** A model's download begins. */
  onDownload?(info: AiModelInfo): void
}

export interface CreditSources {
  api: Pick<AiCalls, 'settings'> | null
  policy(): Promise<AiPolicy>
  /** Of this month, for an allowance; null where nobody counts. */
  balance(allowance: number): Promise<AiBalance | null>
}

/** Where nobody can say, credits count. */
const UNKNOWN: AiSettings = { ...DEFAULT_AI_SETTINGS, stopAtLimit: true }

export async function checkCredits(action: string, { api, policy, balance }: CreditSources): Promise<void> {
  const settings = (await api?.settings().catch(() => null)) ?? UNKNOWN
  if (!settings.enabled) throw new AiRunError('disabled', t('AI is turned off in Settings › AI.'))
  const rules = await policy().catch(() => ({ disabled: false, limit: null }))
  if (rules.disabled) throw new AiRunError('disabled', t('Your organization has turned off AI features.'))
  const allowance = isPriced(action) ? allowanceOf(settings, rules) : null
  if (allowance === null) return
  const left = await balance(allowance).catch(() => null)
  if (!left || left.remaining > 0) return
  const when = resetDate(left.resetsAt)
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
