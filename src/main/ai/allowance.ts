import { type AiBalance, costsCredits } from '../../shared/ai/actions.ts'
import { AiError } from '../../shared/ai/errors.ts'
import { type AiSettings, monthlyCreditLimit } from '../../shared/ai/settings.ts'
import { type AiPolicy, loadAiPolicy } from '../../shared/cloud/orgs/ai-policy.ts'
import { t } from '../../shared/i18n/index.ts'
import type { StoreClient } from '../../shared/store/index.ts'

/** How long the settings of organisations are reused before they are requested again, in ms. */
const POLICY_TTL_MS = 5 * 60_000
const NO_RESTRICTIONS: AiPolicy = { disabled: false, limit: null }

export interface AllowanceNeeds {
  settings(): AiSettings
  store: Pick<StoreClient, 'orgs' | 'ai'>
  /** Returns the id of the signed-in user, or null. */
  account(): string | null
  now?(): number
}

function overLimitMessage({ allowance, resetsAt }: Pick<AiBalance, 'allowance' | 'resetsAt'>): string {
  const when = new Date(resetsAt).toLocaleDateString('en-US', { month: 'long', day: 'numeric' })
  return allowance <= 0
    ? `You don't have any AI credits this month. They reset on ${when}.`
    : `You've used all ${allowance.toLocaleString('en-US')} AI credits for this month. They reset on ${when}.`
}

/**
 * Decides whether AI may be used. That depends on the user's settings and credits, and on the rules of the user's
 * organisations.
 */
export class Allowance {
  readonly #needs: AllowanceNeeds
  #known: { account: string | null; at: number; policy: AiPolicy } | null = null
  /** Number of changes to the user's organisations so far. Shows whether one of them has changed during a request. */
  #told = 0

  constructor(needs: AllowanceNeeds) {
    this.#needs = needs
  }

  /** Clears the cached rules, because an organisation has changed. */
  clearPolicy(): void {
    this.#known = null
    this.#told++
  }

  async loadPolicy(): Promise<AiPolicy> {
    const { store, account: who, now = Date.now } = this.#needs
    const account = who()
    if (account === null) return NO_RESTRICTIONS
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
    // don't cache the rules if the request has failed, or if an organisation has changed during the request
    if (isRead && told === this.#told) this.#known = { account, at: now(), policy }
    return policy
  }

  /**
   * Returns why an action may not run now, or null if it may. Actions are allowed if the balance of credits can't be
   * read.
   */
  async findActionError(action: string): Promise<AiError | null> {
    const { settings: read, store } = this.#needs
    const settings = read()
    if (!settings.enabled) return new AiError('disabled', t('AI is turned off in Settings › AI.'))
    const policy = await this.loadPolicy()
    if (policy.disabled) return new AiError('disabled', t('Your organization has turned off AI features.'))
    const allowance = costsCredits(action) ? monthlyCreditLimit(settings, policy) : null
    if (allowance === null) return null
    const balance = await store.ai.balance(allowance).catch(() => null)
    return balance && balance.remaining <= 0 ? new AiError('over-limit', overLimitMessage(balance)) : null
  }
}
