import { emailDomain } from '../governance.ts'
import { logEvent, type OrgContext, removedEmailCheck, userEntity } from './org-context.ts'
import type { OrgPerson } from './records.ts'

/**
 * Adds all accounts with an email address at the organisation's verified domains as members. Accounts that an admin has
 * removed before are left out.
 */
export function captureDomainAccounts(orgContext: OrgContext): void {
  const { org } = orgContext
  const ours = new Set(org.identity.domains.filter(({ verified }) => verified).map(({ domain }) => domain))
  const isRemoved = removedEmailCheck(org.identity)
  const caught = org.identity.outside.filter(
    ({ email }) => ours.has(emailDomain(email) ?? '') && !isRemoved(email),
  )
  org.identity.outside = org.identity.outside.filter((account) => !caught.includes(account))
  for (const { id, email, name, picture } of caught) {
    const person: OrgPerson = {
      id,
      email,
      name,
      picture,
      role: 'member',
      seat: 'view',
      workspaceId: null,
      billingGroupId: null,
      lastActiveAt: null,
      joinedAt: orgContext.now(),
      pending: false,
      teams: 0,
      idp: null,
    }
    org.people.push(person)
    logEvent(orgContext, 'org_user_create', userEntity(person), { domain_capture: true })
  }
}
