import type { AiBalance, AiUsageEntry } from '../../../../shared/ai/actions.ts'
import type { AiCalls } from '../../../../shared/ai/calls.ts'
import { type AiPolicy, loadAiPolicy } from '../../../../shared/cloud/orgs/ai-policy.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import type { AiRunApi } from '../../ai/run-once.ts'
import { editorBridge } from '../../route/spare-page.ts'

/**
 * The services that AI actions use: models, the organisation's rules, credits and the usage log. Tests replace them.
 */
export interface AiBackend {
  /** Runs requests to models. Null in a browser without the desktop application. */
  api: (AiRunApi & Pick<AiCalls, 'settings'>) | null
  policy(): Promise<AiPolicy>
  balance(allowance: number): Promise<AiBalance | null>
  record(entry: AiUsageEntry): Promise<unknown>
}

export const createDefaultBackend = (): AiBackend => ({
  api: (editorBridge()?.ai as AiBackend['api'] | undefined) ?? null,
  policy: () => loadAiPolicy(getStoreClient()),
  balance: async (allowance) => getStoreClient().ai.balance(allowance),
  record: async (entry) => getStoreClient().ai.record(entry),
})
