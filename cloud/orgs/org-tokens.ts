import type { PlanTokenScope } from '../../src/shared/cloud/governance.ts'
import type { PlanTokenInfo } from '../../src/shared/cloud/orgs/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { hashSecret } from '../secrets.ts'
import type { Service } from '../service.ts'
import { readStatePart } from './org-state.ts'

/** Minimum time between two updates of a token's last use, in ms */
const LAST_USE_INTERVAL_MS = 60_000

interface TokenPurpose {
  /** ID of the identity provider that manages people with this token; null if other programs use the token */
  tenant: string | null
  /**
   * Details of a token for the organisation's own programs, such as its scopes; null for an identity provider's token
   */
  plan: PlanTokenInfo | null
}

/** Returns the organisation's valid tokens by ID. All others were revoked. */
async function readValidTokens(db: Db, orgId: string): Promise<Map<string, TokenPurpose>> {
  const { idp, scimToken } = await readStatePart(db, orgId, 'identity')
  const { scimTokens } = await readStatePart(db, orgId, 'governance')
  const live = new Map<string, TokenPurpose>()
  for (const plan of await readStatePart(db, orgId, 'planTokens')) live.set(plan.id, { tenant: null, plan })
  if (scimToken && idp) live.set(scimToken.id, { tenant: idp.tenantId, plan: null })
  for (const [tenant, { id }] of Object.entries(scimTokens)) live.set(id, { tenant, plan: null })
  return live
}

/**
 * Stores a new token, which makes it valid. Call this in the transaction that adds it to the organisation's list. Only
 * the token's hash is stored, so it can't be shown again.
 */
export async function storeTokenAndDeleteRevoked(
  t: Db,
  orgId: string,
  newToken: { token: string; info: { id: string } },
) {
  const live = await readValidTokens(t, orgId)
  for (const { id } of await t.all<{ id: string }>('SELECT id FROM org_tokens WHERE org_id = $1', [orgId]))
    if (!live.has(id)) await t.all('DELETE FROM org_tokens WHERE org_id = $1 AND id = $2', [orgId, id])
  await t.all('INSERT INTO org_tokens (hash, id, org_id) VALUES ($1, $2, $3)', [
    hashSecret(newToken.token),
    newToken.info.id,
    orgId,
  ])
}

export interface OrgToken extends TokenPurpose {
  id: string
  orgId: string
}

/** Returns the token with this secret, or null if it is unknown or revoked. */
export async function findAndTouchOrgToken(service: Service, secret: string): Promise<OrgToken | null> {
  const { db } = service
  const hash = hashSecret(secret)
  const row = await firstRow(
    db.all<{ id: string; org_id: string; last_used_at: number | null }>(
      `SELECT k.id, k.org_id, k.last_used_at FROM org_tokens k
       JOIN orgs o ON o.id = k.org_id AND o.deleted_at IS NULL WHERE k.hash = $1`,
      [hash],
    ),
  )
  const live = row && (await readValidTokens(db, row.org_id)).get(row.id)
  if (!live) return null
  const now = service.now()
  if ((row.last_used_at ?? 0) < now - LAST_USE_INTERVAL_MS)
    await db.all('UPDATE org_tokens SET last_used_at = $2 WHERE hash = $1', [hash, now])
  return { id: row.id, orgId: row.org_id, ...live }
}

/** An external program that sends requests with an organisation's token */
export interface AuthenticatedApiClient {
  orgId: string
  token: PlanTokenInfo
}

/** Returns the program that sent a request. Throws if its token is invalid or lacks the scope. */
export async function authenticateApiClient(
  service: Service,
  secret: string | undefined,
  requiredScope: PlanTokenScope,
): Promise<AuthenticatedApiClient> {
  const found = secret ? await findAndTouchOrgToken(service, secret) : null
  const token = found?.plan
  if (!token || (token.expiresAt !== null && token.expiresAt <= service.now()))
    throw new Refusal(
      'session_ended',
      'This token doesn’t work. An admin of the organization can make a new one.',
    )
  if (!token.scopes.includes(requiredScope))
    throw new Refusal('forbidden', `This token lacks the scope ${requiredScope}`)
  return { orgId: found.orgId, token }
}
