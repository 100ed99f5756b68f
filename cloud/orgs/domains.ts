import { normalizeDomain } from '../../src/shared/cloud/governance.ts'
import { identityProvidersOf } from '../../src/shared/cloud/orgs/idp.ts'
import type { OrgState } from '../../src/shared/cloud/orgs/org-context.ts'
import type { Db } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'

/**
 * The kinds of names that belong to one organisation: domains that it has verified, and IDs of its identity providers
 * ("tenants")
 */
type OrgNameKind = 'domain' | 'tenant'

/** Returns the ID of the organisation to which a domain or identity provider belongs, or null. */
export async function findOrgByDomainOrTenant(
  db: Db,
  kind: OrgNameKind,
  domainOrTenantId: string,
): Promise<string | null> {
  const [row] = await db.all<{ org_id: string }>(
    `SELECT n.org_id FROM org_names n JOIN orgs o ON o.id = n.org_id AND o.deleted_at IS NULL
     WHERE n.kind = $1 AND n.name = $2`,
    [kind, domainOrTenantId],
  )
  return row?.org_id ?? null
}

/** Returns the domain in a list if another organisation has verified it, otherwise an empty list. */
export async function findTakenDomain(db: Db, orgId: string, typedDomain: string): Promise<string[]> {
  const domain = normalizeDomain(typedDomain)
  const owner = domain && (await findOrgByDomainOrTenant(db, 'domain', domain))
  return owner && owner !== orgId ? [domain] : []
}

/**
 * Stores the verified domains and the identity providers of an organisation, so that the organisation can be found by
 * them.
 */
export async function storeDomainsAndTenants(t: Db, org: OrgState): Promise<void> {
  const { id, identity } = org
  const wanted = new Set([
    ...identity.domains.flatMap(({ domain, verified }) => (verified ? `domain ${domain}` : [])),
    ...identityProvidersOf(org).map(({ tenantId }) => `tenant ${tenantId}`),
  ])
  const rows = await t.all<{ kind: OrgNameKind; name: string }>(
    'SELECT kind, name FROM org_names WHERE org_id = $1',
    [id],
  )
  for (const { kind, name } of rows)
    if (!wanted.delete(`${kind} ${name}`))
      await t.all('DELETE FROM org_names WHERE kind = $1 AND name = $2', [kind, name])
  for (const each of wanted) {
    const [kind, name] = each.split(' ')
    const [stored] = await t.all(
      `INSERT INTO org_names (kind, name, org_id) VALUES ($1, $2, $3)
       ON CONFLICT (kind, name) DO UPDATE SET org_id = excluded.org_id
         WHERE org_names.org_id IN (SELECT id FROM orgs WHERE deleted_at IS NOT NULL)
       RETURNING name`,
      [kind, name, id],
    )
    // Another organisation has verified the same domain at the same moment.
    if (!stored) throw new Refusal('domain_taken', `${name} is verified by another organization`)
  }
}
