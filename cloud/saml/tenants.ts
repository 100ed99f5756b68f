import { emailDomain } from '../../src/shared/cloud/governance.ts'
import type { IdpConfig } from '../../src/shared/cloud/orgs/identity-records.ts'
import { allIdps } from '../../src/shared/cloud/orgs/idp.ts'
import type { Db } from '../engines/db.ts'
import { partOf } from '../orgs/desk.ts'
import { orgNamed } from '../orgs/domains.ts'
import { type Org, orgItself, settingsOf } from '../orgs/orgs.ts'
import type { Service } from '../service.ts'

/** An identity provider with the organisation that set it up. */
export interface Tenant {
  org: Org
  idp: IdpConfig
  /** Whether the organisation proved that the domain is its own: it could name anybody's address otherwise. */
  isProven(domain: string): boolean
  /** Whether people with addresses there log in through this one, of all that the organisation has. */
  hasDomain(domain: string): boolean
}

export const idpsOf = async (db: Db, orgId: string): Promise<IdpConfig[]> =>
  allIdps({
    identity: await partOf(db, orgId, 'identity'),
    governance: await partOf(db, orgId, 'governance'),
  })

/** One provider of an organisation. `choose` gets the one whose people have addresses at a domain. */
async function read(
  db: Db,
  orgId: string | null,
  choose: (idps: IdpConfig[], ofDomain: (domain: string) => IdpConfig | undefined) => IdpConfig | undefined,
): Promise<Tenant | null> {
  const org = orgId && (await orgItself(db, orgId))
  if (!org) return null
  const identity = await partOf(db, org.id, 'identity')
  const governance = await partOf(db, org.id, 'governance')
  const idps = allIdps({ identity, governance })
  const ofDomain = (domain: string) =>
    idps.find(({ tenantId }) => tenantId === governance.domainIdp[domain]) ?? idps[0]
  const idp = choose(idps, ofDomain)
  if (!idp) return null
  return {
    org,
    idp,
    isProven: (name) => identity.domains.some(({ domain, verified }) => verified && domain === name),
    hasDomain: (domain) => ofDomain(domain) === idp,
  }
}

export const tenantOf = async (db: Db, tenantId: string): Promise<Tenant | null> =>
  read(db, await orgNamed(db, 'tenant', tenantId), (idps) => idps.find((idp) => idp.tenantId === tenantId))

/** Where people with such an address log in: the provider of their domain, or their organisation's first one. */
export async function tenantFor(db: Db, email: string): Promise<Tenant | null> {
  const domain = emailDomain(email)
  return domain ? read(db, await orgNamed(db, 'domain', domain), (_, ofDomain) => ofDomain(domain)) : null
}

/**
 * The provider that people with such an address have to log in through. One that never let anybody in keeps nobody out.
 */
export async function requiredTenant(db: Db, email: string): Promise<Tenant | null> {
  const tenant = await tenantFor(db, email)
  return tenant && settingsOf(tenant.org).authMethod === 'saml' && tenant.idp.testedAt !== null
    ? tenant
    : null
}

type Asked = { by: 'saml'; tenant: string } | { by: 'google' }

/**
 * How the organisations of somebody have them log in; null where any way will do. Guests choose for themselves. A
 * provider that is down, or doesn't know them, keeps out neither admins nor who runs the service: nobody else could mend it.
 */
export async function methodAsked(
  { db, provider }: Service,
  { id, email }: { id: string; email: string },
): Promise<Asked | null> {
  const orgs = await db.all<{ id: string; settings: string; role: string; operator: number }>(
    `SELECT o.id, o.settings, p.role, u.operator FROM org_people p
     JOIN orgs o ON o.id = p.org_id AND o.deleted_at IS NULL JOIN users u ON u.id = p.user_id
     WHERE p.user_id = $1 AND p.role <> 'guest'`,
    [id],
  )
  if (orgs.length === 0) return null
  // who owns the address has the first word, so that two organisations never ask for two ways at once
  const required = await requiredTenant(db, email)
  const owner = required && orgs.find((org) => org.id === required.org.id)
  if (owner)
    return owner.role === 'admin' || owner.operator === 1
      ? null
      : { by: 'saml', tenant: required.idp.tenantId }
  const isGoogle = provider !== null && orgs.some((org) => settingsOf(org).authMethod === 'google')
  return isGoogle ? { by: 'google' } : null
}
