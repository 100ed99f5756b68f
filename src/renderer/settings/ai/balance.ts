import type { AiBalance } from '../../../shared/ai/actions.ts'
import { DEFAULT_AI_SETTINGS, monthlyCreditLimit } from '../../../shared/ai/settings.ts'
import { type AiPolicy, loadAiPolicy } from '../../../shared/cloud/orgs/ai-policy.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { getAiCalls } from './client.ts'

export interface AiBalanceView {
  balance: AiBalance
  /** The monthly limit that the user has set, in credits. An organisation's limit may be lower. */
  own: number
  policy: AiPolicy
}

/**
 * Returns how many AI credits were used this month and how many are left. If the settings or the organisations' limits
 * can't be read, defaults apply. `monthlyLimit` is the user's monthly limit, if the caller knows it.
 */
export async function loadAiBalance(monthlyLimit?: number): Promise<AiBalanceView> {
  const settings = async () =>
    (await getAiCalls()
      ?.settings()
      .catch(() => null)) ?? DEFAULT_AI_SETTINGS
  const own = monthlyLimit ?? (await settings()).monthlyCredits
  const store = getStoreClient()
  const policy = await loadAiPolicy(store)
  const allowance = monthlyCreditLimit({ stopAtLimit: true, monthlyCredits: own }, policy)
  return { balance: await store.ai.balance(allowance!), own, policy }
}
