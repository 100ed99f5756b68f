import { normalizeDomain } from '../../src/shared/cloud/governance.ts'
import type { IdentityState } from '../../src/shared/cloud/orgs/desk.ts'
import type { Db } from '../engines/db.ts'

/** The domain, if another organisation proved that it is theirs. */
export async function domainTaken(db: Db, orgId: string, typed: string): Promise<string[]> {
  const domain = normalizeDomain(typed)
  if (!domain) return []
  const rows = await db.all<{ value: string }>(
    `SELECT p.value FROM org_parts p JOIN orgs o ON o.id = p.org_id AND o.deleted_at IS NULL
     WHERE p.part = 'identity' AND p.org_id <> $1 AND p.value LIKE $2`,
    [orgId, `%"${domain}"%`],
  )
  const isTheirs = ({ value }: { value: string }) =>
    (JSON.parse(value) as IdentityState).domains.some((one) => one.domain === domain && one.verified)
  return rows.some(isTheirs) ? [domain] : []
}
