/**
 * Changes that an identity provider makes automatically when it adds, updates or removes people of its
 * domains. They never affect guests or anybody's role.
 */
import { t } from '../../i18n/index.ts'
import {
  allowRejoining,
  logEvent,
  type OrgContext,
  refuse,
  updateMemberAndTeamCounts,
  userEntity,
} from './org-context.ts'
import type { OrgPerson, PersonIdp } from './records.ts'

export interface Newcomer {
  email: string
  /** Null until the person logs in for the first time. */
  account: { id: string; name: string; picture: string } | null
}

export const createProvisioningOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  const find = (email: string) => org.people.find((person) => person.email === email)

  return {
    /** Adds a member, or updates an existing member with the identity provider's data. */
    add({ email, account }: Newcomer, idp: PersonIdp): OrgPerson {
      const known = find(email)
      if (known?.role === 'guest')
        refuse('conflict', t('{email} is a guest. Only an admin can change guests.', { email }))
      if (known) {
        known.idp = idp
        return known
      }
      const person: OrgPerson = {
        id: account?.id ?? email,
        email,
        name: account?.name || null,
        picture: account?.picture || null,
        role: 'member',
        seat: org.settings.defaultSeat,
        workspaceId: null,
        billingGroupId: null,
        lastActiveAt: null,
        joinedAt: orgContext.now(),
        pending: account === null,
        teams: 0,
        twoFactor: false,
        idp,
      }
      org.people.push(person)
      allowRejoining(orgContext, new Set([email]))
      logEvent(orgContext, 'org_user_create', userEntity(person), { provisioned_by: idp.provisionedBy })
      updateMemberAndTeamCounts(orgContext)
      return person
    },

    /**
     * Removes a member, which frees the seat. Returns null for guests and unknown people, and throws for the
     * organisation's last admin.
     */
    remove(email: string): OrgPerson | null {
      const person = find(email)
      if (!person || person.role === 'guest') return null
      const others = org.people.filter((one) => one !== person)
      if (person.role === 'admin' && !others.some(({ role, pending }) => role === 'admin' && !pending))
        refuse('conflict', 'An organization needs at least one admin')
      org.people = others
      for (const group of org.groups) {
        group.members = group.members.filter(({ id }) => id !== person.id)
        group.memberCount = group.members.length
      }
      logEvent(orgContext, 'org_user_delete', userEntity(person), { provisioned_by: 'scim' })
      updateMemberAndTeamCounts(orgContext)
      return person
    },
  }
}
