/** Operations on access tokens that belong to an organisation instead of a person. */
import { PLAN_TOKEN_SCOPES } from '../governance.ts'
import {
  DAY,
  logEvent,
  nextRecordNumber,
  type OrgContext,
  orgEntity,
  randomAlphanumeric,
  refuse,
} from './org-context.ts'
import type { PlanTokenInfo } from './records.ts'

export const NAME_MAX = 100

export const createTokenOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  return {
    planTokens: (_org: string): PlanTokenInfo[] =>
      org.planTokens.toSorted((a, b) => b.createdAt - a.createdAt),

    /**
     * Creates an access token. The secret `token` is returned only here and isn't part of the stored record.
     */
    createPlanToken(
      _org: string,
      input: { description: string; expiresInDays: number; scopes: string[] },
    ): { token: string; info: PlanTokenInfo } {
      const description = input.description.trim().slice(0, NAME_MAX)
      const { expiresInDays: days } = input
      const scopes = [...new Set(input.scopes)]
      if (!description) refuse('invalid', 'Give the token a name')
      if (!(Number.isInteger(days) && days >= 1 && days <= 365))
        refuse('invalid', 'expiresInDays is 1 to 365')
      if (scopes.length === 0 || scopes.some((scope) => !PLAN_TOKEN_SCOPES.some((known) => known === scope)))
        refuse('invalid', `a plan access token holds only ${PLAN_TOKEN_SCOPES.join(', ')}`)
      const number = nextRecordNumber(orgContext)
      const createdAt = orgContext.now()
      const info: PlanTokenInfo = {
        id: `t_${number}`,
        description,
        scopes,
        kind: 'plan',
        orgId: org.id,
        createdAt,
        expiresAt: createdAt + days * DAY,
        lastUsedAt: null,
      }
      org.planTokens.push(info)
      logEvent(orgContext, 'plan_access_token_create', orgEntity(orgContext), {
        token_id: info.id,
        description,
        scopes,
      })
      return { token: `mrlo_plan_${randomAlphanumeric(orgContext, 32)}${number}`, info }
    },

    revokePlanToken(_org: string, id: string): void {
      if (!org.planTokens.some((token) => token.id === id)) return
      org.planTokens = org.planTokens.filter((token) => token.id !== id)
      logEvent(orgContext, 'plan_access_token_delete', orgEntity(orgContext), { token_id: id })
    },
  }
}
