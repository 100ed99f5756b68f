import { type AiBalance, isPriced } from '../../shared/ai/actions.ts'
import { AiError } from '../../shared/ai/errors.ts'
import { type AiSettings, allowanceOf } from '../../shared/ai/settings.ts'
import { type AiPolicy, loadAiPolicy } from '../../shared/cloud/orgs/ai-policy.ts'
import { t } from '../../shared/i18n/index.ts'
import type { StoreClient } from '../../shared/store/index.ts'

/** ms that what organisations say counts. */
const POLICY_TTL_MS = 5 * 60_000
const FREE: AiPolicy = { disabled: false, limit: null }

export interface AllowanceNeeds {
  settings(): AiSettings
  store: Pick<StoreClient, 'orgs' | 'ai'>
  /** Who is signed in. */
  account(): string | null
  now?(): number
}

function overLimitMessage({ allowance, resetsAt }: Pick<AiBalance, 'allowance' | 'resetsAt'>): string {
  const when = new Date(resetsAt).toLocaleDateString('en-US', { month: 'long', day: 'numeric' })
  return allowance <= 0
    ? `You don't have any AI credits this month. They reset on ${when}.`
    : `You've used all ${allowance.toLocaleString('en-US')} AI credits for this month. They reset on ${when}.`
}

/** Whether AI may do something now: the user's own switch and credits, and what their organisations say. */
export class Allowance {
  readonly #needs: AllowanceNeeds
  #known: { account: string | null; at: number; policy: AiPolicy } | null = null
  /** How often it heard of a change. */
  #told = 0

  constructor(needs: AllowanceNeeds) {
    this.#needs = needs
  }

  /** An organisation changed: it is asked anew. */
  forget(): void {
    this.#known = null
    this.#told++
  }

  async policy(): Promise<AiPolicy> {
    const { store, account: who, now = Date.now } = this.#needs
    const account = who()
    if (account === null) return FREE
    if (this.#known?.account === account && now() - this.#known.at < POLICY_TTL_MS) return this.#known.policy
    let isRead = true
    const told = this.#told
    const { orgs } = store
    const list = () =>
      orgs.list().catch((error: unknown) => {
        isRead = false
        throw error
      })
    const policy = await loadAiPolicy({ orgs: { list, get: (id: string) => orgs.get(id) } as typeof orgs })
    // the store may only have started, and a change may have come meanwhile
    if (isRead && told === this.#told) this.#known = { account, at: now(), policy }
    return policy
  }

  /** Null when it may. A balance that can't be read stops nobody. */
  async refusal(action: string): Promise<AiError | null> {
    const { settings: read, store } = this.#needs
    const settings = read()
    if (!settings.enabled) return new AiError('disabled', t('AI is turned off in Settings › AI.'))
    const policy = await this.policy()
    if (policy.disabled) return new AiError('disabled', t('Your organization has turned off AI features.'))
    const allowance = isPriced(action) ? allowanceOf(settings, policy) : null
    if (allowance === null) return null
    const balance = await store.ai.balance(allowance).catch(() => null)
    return balance && balance.remaining <= 0 ? new AiError('over-limit', overLimitMessage(balance)) : null
  }
}
