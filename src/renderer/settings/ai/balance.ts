import type { AiBalance } from '../../../shared/ai/actions.ts'
import { allowanceOf, DEFAULT_AI_SETTINGS } from '../../../shared/ai/settings.ts'
import { type AiPolicy, loadAiPolicy } from '../../../shared/cloud/orgs/ai-policy.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { aiClient } from './client.ts'

export interface AiBalanceView {
  balance: AiBalance
  /** The user's own credits a month. */
  own: number
  policy: AiPolicy
}

/** How the month stands. Fails only where nobody counts. */
export async function loadAiBalance(given?: number): Promise<AiBalanceView> {
  const settings = async () =>
    (await aiClient()
      ?.settings()
      .catch(() => null)) ?? DEFAULT_AI_SETTINGS
  const own = given ?? (await settings()).monthlyCredits
  const store = getStoreClient()
  const policy = await loadAiPolicy(store)
  const allowance = allowanceOf({ stopAtLimit: true, monthlyCredits: own }, policy)
  return { balance: await store.ai.balance(allowance!), own, policy }
}
