import { emailDomain } from '../../src/shared/cloud/governance.ts'
import type { IdpConfig } from '../../src/shared/cloud/orgs/identity-records.ts'
import { identityProvidersOf } from '../../src/shared/cloud/orgs/idp.ts'
import type { Db } from '../engines/db.ts'
import { findOrgByDomainOrTenant } from '../orgs/domains.ts'
import { readStatePart } from '../orgs/org-state.ts'
import { type Org, orgSettingsOf, readOrgAsAdmin } from '../orgs/orgs.ts'
import type { Service } from '../service.ts'

/** An identity provider and the organisation that has set it up */
export interface Tenant {
  org: Org
  idp: IdpConfig
  /**
   * Whether the organisation has verified that it owns a domain. Without this check, its identity provider could log in
   * as anybody.
   */
  isVerifiedDomain(domain: string): boolean
  /** Whether users at this email domain log in through this provider, if the organisation has several */
  isResponsibleForDomain(domain: string): boolean
}

export const readIdentityProviders = async (db: Db, orgId: string): Promise<IdpConfig[]> =>
  identityProvidersOf({
    identity: await readStatePart(db, orgId, 'identity'),
    governance: await readStatePart(db, orgId, 'governance'),
  })

/**
 * Returns an organisation with one of its identity providers, which `chooseProvider` selects. `chooseProvider` can call
 * `ofDomain` to get the provider for an email domain.
 */
async function readTenant(
  db: Db,
  orgId: string | null,
  chooseProvider: (
    idps: IdpConfig[],
    ofDomain: (domain: string) => IdpConfig | undefined,
  ) => IdpConfig | undefined,
): Promise<Tenant | null> {
  const org = orgId && (await readOrgAsAdmin(db, orgId))
  if (!org) return null
  const identity = await readStatePart(db, org.id, 'identity')
  const governance = await readStatePart(db, org.id, 'governance')
  const idps = identityProvidersOf({ identity, governance })
  const ofDomain = (domain: string) =>
    idps.find(({ tenantId }) => tenantId === governance.domainIdp[domain]) ?? idps[0]
  const idp = chooseProvider(idps, ofDomain)
  if (!idp) return null
  return {
    org,
    idp,
    isVerifiedDomain: (name) => identity.domains.some(({ domain, verified }) => verified && domain === name),
    isResponsibleForDomain: (domain) => ofDomain(domain) === idp,
  }
}

export const findTenant = async (db: Db, tenantId: string): Promise<Tenant | null> =>
  readTenant(db, await findOrgByDomainOrTenant(db, 'tenant', tenantId), (idps) =>
    idps.find((idp) => idp.tenantId === tenantId),
  )

/**
 * Returns the identity provider through which a user with this email address can log in. It is the provider set for
 * their domain, or the first one of the organisation that owns the domain.
 */
export async function findTenantForEmail(db: Db, email: string): Promise<Tenant | null> {
  const domain = emailDomain(email)
  return domain
    ? readTenant(db, await findOrgByDomainOrTenant(db, 'domain', domain), (_, ofDomain) => ofDomain(domain))
    : null
}

/**
 * Returns the identity provider through which a user with this email address must log in, or null if none is required.
 * A provider is only required if a login through it has worked before.
 */
export async function findRequiredSsoTenant(db: Db, email: string): Promise<Tenant | null> {
  const tenant = await findTenantForEmail(db, email)
  return tenant && orgSettingsOf(tenant.org).authMethod === 'saml' && tenant.idp.testedAt !== null
    ? tenant
    : null
}

type RequiredSignInMethod = { by: 'saml'; tenant: string } | { by: 'google' }

/**
 * Returns the login method that a user's organisations require, or null if any is allowed. Guests can always choose.
 * Admins and the service's operators don't have to use the identity provider, so that they can change the settings if
 * it is down or doesn't know them.
 */
export async function requiredSignInMethod(
  { db, provider }: Service,
  { id, email }: { id: string; email: string },
): Promise<RequiredSignInMethod | null> {
  const orgs = await db.all<{ id: string; settings: string; role: string; operator: number }>(
    `SELECT o.id, o.settings, p.role, u.operator FROM org_people p
     JOIN orgs o ON o.id = p.org_id AND o.deleted_at IS NULL JOIN users u ON u.id = p.user_id
     WHERE p.user_id = $1 AND p.role <> 'guest'`,
    [id],
  )
  if (orgs.length === 0) return null
  // The organisation that owns the user's email domain decides, so that two organisations can't require different
  // methods.
  const required = await findRequiredSsoTenant(db, email)
  const owner = required && orgs.find((org) => org.id === required.org.id)
  if (owner)
    return owner.role === 'admin' || owner.operator === 1
      ? null
      : { by: 'saml', tenant: required.idp.tenantId }
  const isGoogle = provider !== null && orgs.some((org) => orgSettingsOf(org).authMethod === 'google')
  return isGoogle ? { by: 'google' } : null
}
