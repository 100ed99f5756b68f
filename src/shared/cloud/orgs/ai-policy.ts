import type { StoreClient } from '../../store/index.ts'
import type { OrgInfo } from './records.ts'

/** The AI settings that apply to a user, combined from all their organisations. */
export interface AiPolicy {
  /** Whether at least one organisation has turned AI off. */
  disabled: boolean
  /** Lowest limit of all organisations, in credits per month. Null if there is no limit. */
  limit: number | null
}

export function combineAiPolicies(orgs: readonly Pick<OrgInfo, 'role' | 'settings'>[]): AiPolicy {
  const settings = orgs.flatMap(({ role, settings }) => (role === 'guest' ? [] : settings))
  const limits = settings.flatMap(({ aiCreditLimit: limit }) =>
    limit !== null && Number.isFinite(limit) && limit >= 0 ? limit : [],
  )
  return {
    disabled: settings.some(({ aiEnabled }) => aiEnabled === false),
    limit: limits.length > 0 ? Math.min(...limits) : null,
  }
}

/**
 * Loads the AI settings that apply to the user. Never fails: an organisation that can't be loaded doesn't
 * restrict AI.
 */
export async function loadAiPolicy({ orgs }: Pick<StoreClient, 'orgs'>): Promise<AiPolicy> {
  const list = (await orgs.list().catch(() => [])) as Pick<OrgInfo, 'id' | 'role'>[]
  const read = list
    .filter(({ role }) => role !== 'guest')
    .map(({ id }) => (orgs.get(id) as Promise<OrgInfo>).catch(() => null))
  return combineAiPolicies((await Promise.all(read)).filter((org) => org !== null))
}
