import { emailDomain } from '../../src/shared/cloud/governance.ts'
import { type IdentityState, removedEmailCheck, userEntity } from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgSettings } from '../../src/shared/cloud/orgs/records.ts'
import type { User } from '../../src/shared/cloud/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { addLogEvent } from './activity-log.ts'
import { findOrgByDomainOrTenant } from './domains.ts'
import { notifyAddedByDomain } from './org-membership.ts'

/**
 * Whether a person was removed from the organisation by an admin, or is inactive according to its identity provider.
 * Such people don't become members again automatically.
 */
export async function isRemovedFromOrg(t: Db, orgId: string, email: string): Promise<boolean> {
  const links = await t.all<{ record: string }>(
    `SELECT l.record FROM scim_links l JOIN org_names n ON n.kind = 'tenant' AND n.name = l.tenant
     WHERE n.org_id = $1 AND l.kind = 'user' AND l.target = $2`,
    [orgId, email],
  )
  if (links.some(({ record }) => JSON.parse(record).active === false)) return true
  const identity = await firstRow(
    t.all<{ value: string }>("SELECT value FROM org_parts WHERE org_id = $1 AND part = 'identity'", [orgId]),
  )
  const known: Pick<IdentityState, 'removed'> = identity ? JSON.parse(identity.value) : {}
  return removedEmailCheck(known)(email)
}

/**
 * Makes a user a member of the organisation that owns the domain of their email address, if the organisation has turned
 * this on. Call this after the address was confirmed. People who were removed from the organisation don't join again.
 */
export async function joinOrgByEmailDomain(service: Service, t: Db, user: User): Promise<void> {
  const email = user.email.toLowerCase()
  const orgId = await findOrgByDomainOrTenant(t, 'domain', emailDomain(email) ?? '')
  const org =
    orgId &&
    (await firstRow(
      t.all<{ id: string; name: string; settings: string }>(
        'SELECT id, name, settings FROM orgs WHERE id = $1',
        [orgId],
      ),
    ))
  if (!org || !(JSON.parse(org.settings) as Partial<OrgSettings>).domainCapture) return
  if (await isRemovedFromOrg(t, org.id, email)) return
  const added = await t.all(
    `INSERT INTO org_people (org_id, email, user_id, role, seat, joined_at) VALUES ($1, $2, $3, 'member', 'view', $4)
     ON CONFLICT (org_id, email) DO NOTHING RETURNING email`,
    [org.id, email, user.id, service.now()],
  )
  if (added.length === 0) return
  await notifyAddedByDomain(t, org.id, user.id, service.now())
  const { id, name, picture } = user
  const person = userEntity({ id, email, name: name || null, picture: picture || null, role: 'member' })
  const by = { caller: { user: { id, email, name, picture } }, client: '', ip: '' }
  await addLogEvent(service, t, org, by, 'org_user_create', person, { domain_capture: true })
}
