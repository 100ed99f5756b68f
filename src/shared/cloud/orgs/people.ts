/** Operations on an organisation's people, and on requests for seats and for inviting guests. */

import { t } from '../../i18n/index.ts'
import { normalizeForSearch } from '../../store/browse.ts'
import {
  allowRejoining,
  DAY,
  isEqualAsJson,
  logEvent,
  namedEntity,
  newGuestExpiry,
  nextRecordNumber,
  type OrgContext,
  refuse,
  removeAdminRoles,
  requireAdminScope,
  requirePerson,
  updateMemberAndTeamCounts,
  userEntity,
} from './org-context.ts'
import {
  type AdminDashboard,
  type AskedSeat,
  type GuestRequest,
  type OrgFile,
  type OrgPerson,
  type OrgRole,
  type PeopleQuery,
  SEATS,
  type Seat,
  type SeatRequest,
} from './records.ts'

const EMAIL_MOST = 254
const EMAIL = /^[^@\s]+@[^@\s.]+(\.[^@\s.]+)+$/
const ANSWERED = 'This request was already answered'
const GONE = "This request isn't there any more"

/**
 * The role, seat, workspace and billing group apply to all the addresses in one call. Without a
 * seat, people get the default seat from the organisation's settings.
 */
export interface NewPeople {
  emails: string[]
  role: OrgRole
  seat?: Seat
  workspaceId?: string | null
  billingGroupId?: string | null
}
/**
 * An undefined field stays as it is. For the workspace and billing group, null has its own
 * meaning: it takes the people out of their current one.
 */
export interface PeoplePatch {
  userIds: string[]
  role?: OrgRole
  seat?: Seat
  workspaceId?: string | null
  billingGroupId?: string | null
}

/**
 * Whether an id passes a filter. The filter "none" matches records without an id, and undefined matches all.
 */
export const matchesIdFilter = (id: string | null, wanted: string | undefined): boolean =>
  wanted === undefined || (wanted === 'none' ? id === null : id === wanted)

/**
 * A person must pass all the given filters, but the text may match either the name or the email.
 * Invited people have no name yet and can still be found by email. People who were never active
 * pass any activeBefore filter, while someone last active exactly at that time doesn't.
 */
export function filterPeople(people: readonly OrgPerson[], query: PeopleQuery = {}): OrgPerson[] {
  const text = normalizeForSearch(query.text?.trim() ?? '')
  return people.filter(
    (person) =>
      (normalizeForSearch(person.name ?? '').includes(text) ||
        normalizeForSearch(person.email).includes(text)) &&
      (query.role === undefined || person.role === query.role) &&
      (query.seat === undefined || person.seat === query.seat) &&
      matchesIdFilter(person.workspaceId, query.workspaceId) &&
      matchesIdFilter(person.billingGroupId, query.billingGroupId) &&
      (query.activeBefore === undefined ||
        person.lastActiveAt === null ||
        person.lastActiveAt < query.activeBefore),
  )
}

/**
 * Builds the record without adding it to the organisation, so the caller has to push it. Each call
 * takes a new record number for the id. The caller also sets what depends on the invitation, such
 * as the expiry of a guest's access.
 */
const createInvitedPerson = (
  orgContext: OrgContext,
  email: string,
  role: OrgRole,
  seat: Seat,
): OrgPerson => ({
  id: `n${nextRecordNumber(orgContext)}`,
  email,
  name: null,
  picture: null,
  role,
  seat,
  workspaceId: null,
  billingGroupId: null,
  lastActiveAt: null,
  joinedAt: orgContext.now(),
  pending: true,
  teams: 0,
  twoFactor: false,
})

/**
 * Creates an example draft for a member who is removed from a synthetic organisation. The cloud service lists the
 * person's real drafts instead.
 */
const createExampleDraft = (orgContext: OrgContext, person: OrgPerson): OrgFile => ({
  key: `d${nextRecordNumber(orgContext)}`,
  name: 'Untitled',
  editorType: 'design',
  ownerId: person.id,
  ownerName: person.name,
  orgId: orgContext.org.id,
  teamId: null,
  projectId: null,
  updatedAt: orgContext.now() - DAY,
  createdAt: orgContext.now() - 30 * DAY,
  trashedAt: null,
  thumbnailUrl: null,
  access: {
    role: 'editor',
    canEdit: true,
    canComment: true,
    canExport: true,
    canDevMode: true,
    canShare: true,
    canManage: true,
    capped: null,
    prototypeOnly: false,
    via: ['org-admin'],
  },
  fileKey: null,
})

/** Whether the organisation has an admin other than these people. */
const hasOtherAdmin = ({ org }: OrgContext, ids: ReadonlySet<string>): boolean =>
  org.people.some(({ id, role, pending }) => role === 'admin' && !pending && !ids.has(id))

export const createPeopleOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  return {
    dashboard(_org: string): AdminDashboard {
      const joined = org.people.filter(({ pending }) => !pending)
      // The comparison with this time is strict, and people without any recorded activity count as
      // active at 0, so they are never recent.
      const recent = orgContext.now() - 30 * DAY
      const waiting = (requests: readonly { state: string }[]) =>
        requests.filter(({ state }) => state === 'pending').length
      // Starts each seat at 0 so that the increment below works and unused seats still appear in
      // the result. Guests whose expiry is exactly now already count as expired.
      const seats = Object.fromEntries(SEATS.map((seat) => [seat, 0])) as AdminDashboard['seats']
      // guests whose access has expired don't occupy a seat
      for (const { seat, guestExpiresAt } of joined)
        if (!guestExpiresAt || guestExpiresAt > orgContext.now()) seats[seat]++
      return {
        members: joined.filter(({ role }) => role !== 'guest').length,
        guests: joined.filter(({ role }) => role === 'guest').length,
        seats,
        pendingSeatRequests: waiting(org.seatRequests),
        pendingGuestRequests: waiting(org.guestRequests),
        teams: org.teams.filter(({ deletedAt }) => deletedAt === null).length,
        workspaces: org.workspaces.length,
        activeLast30Days: joined.filter(({ lastActiveAt }) => (lastActiveAt ?? 0) > recent).length,
      }
    },

    people(_org: string, query?: PeopleQuery) {
      requireAdminScope(orgContext)
      return { items: filterPeople(org.people, query) }
    },

    addPeople(_org: string, input: NewPeople): OrgPerson[] {
      // The whole input is checked before anyone is added, so one bad or known address refuses the
      // call without leaving some of the people invited.
      const known = new Set(org.people.map(({ email }) => email))
      const emails = new Set<string>()
      for (const typed of input.emails) {
        const email = typed.trim().toLowerCase()
        if (!EMAIL.test(email) || email.length > EMAIL_MOST)
          refuse('invalid', t('"{typed}" isn\'t an email address', { typed }))
        if (known.has(email)) refuse('conflict', t('{email} is already in the organization', { email }))
        emails.add(email)
      }
      const added = [...emails].map((email) => {
        // For roles other than guest, the last spread is of false and adds nothing, so
        // guestExpiresAt stays absent. Readers have to treat a missing value like null.
        const person: OrgPerson = {
          ...createInvitedPerson(orgContext, email, input.role, input.seat ?? org.settings.defaultSeat),
          workspaceId: input.workspaceId ?? null,
          billingGroupId: input.billingGroupId ?? null,
          ...(input.role === 'guest' && { guestExpiresAt: newGuestExpiry(orgContext) }),
        }
        org.people.push(person)
        logEvent(orgContext, 'org_invite_create', userEntity(person), {
          role: person.role,
          seat: person.seat,
        })
        return person
      })
      allowRejoining(orgContext, emails)
      updateMemberAndTeamCounts(orgContext)
      return added
    },

    updatePeople(_org: string, patch: PeoplePatch): OrgPerson[] {
      // Resolves all ids before the first change, so that an unknown one can't leave the update
      // half done. Repeated ids are handled once.
      const people = [...new Set(patch.userIds)].map((id) => requirePerson(orgContext, id))
      const { role, seat, workspaceId, billingGroupId } = patch
      // Protects the last admin when a role change would take the admin role from someone. Pending
      // admins and everyone in this patch don't count as remaining. If A and B are the only joined
      // admins, demoting A alone is allowed, but demoting both in one call is refused.
      if (role && role !== 'admin' && people.some((person) => person.role === 'admin'))
        if (!hasOtherAdmin(orgContext, new Set(patch.userIds)))
          refuse('invalid', 'An organization needs at least one admin')
      const place = (id: string) => org.workspaces.find((workspace) => workspace.id === id)
      // Null passes this check because it clears the workspace instead of naming one.
      if (workspaceId && !place(workspaceId)) refuse('not-found', "This workspace isn't there any more")
      for (const person of people) {
        if (role && role !== person.role) {
          // The log entry has to be made before the assignment, since it reads the old role from
          // the person. The seat and billing group changes below follow the same order.
          logEvent(orgContext, 'org_user_permission_change', userEntity(person), {
            from: person.role,
            to: role,
          })
          person.role = role
          // only the access of guests can expire
          person.guestExpiresAt = role === 'guest' ? newGuestExpiry(orgContext) : null
          // Guests can't keep admin roles that they held before the change.
          if (role === 'guest') removeAdminRoles(org, new Set([person.id]))
        }
        if (seat && seat !== person.seat) {
          // Only a change to the full seat has an event type of its own. Other seats share the
          // general type and differ in the logged details.
          const type = `org_user_account_type_change${seat === 'full' ? '_to_full' : ''}`
          logEvent(orgContext, type, userEntity(person), { from: person.seat, to: seat })
          person.seat = seat
        }
        if (workspaceId !== undefined && workspaceId !== person.workspaceId) {
          // Both workspaces are looked up before the person is moved. A move from A to B logs a
          // removal and an addition, while a first assignment logs only the addition.
          const [from, to] = [place(person.workspaceId ?? ''), place(workspaceId ?? '')]
          const details = { user_id: person.id }
          if (from) logEvent(orgContext, 'workspace_member_remove', namedEntity('workspace', from), details)
          if (to) logEvent(orgContext, 'workspace_member_add', namedEntity('workspace', to), details)
          person.workspaceId = workspaceId
        }
        if (billingGroupId !== undefined && billingGroupId !== person.billingGroupId) {
          const details = { from: person.billingGroupId, to: billingGroupId }
          logEvent(orgContext, 'license_group_membership_change', userEntity(person), details)
          person.billingGroupId = billingGroupId
        }
      }
      // One recount after the loop covers all the people changed.
      updateMemberAndTeamCounts(orgContext)
      return people
    },

    removePeople(_org: string, ids: string[]): void {
      if (ids.includes(orgContext.me)) refuse('invalid', "You can't remove yourself")
      // Keeps the full records, because the log entries and drafts below need names and emails
      // after the people have left the list. It also refuses unknown ids before anything changes.
      const leaving = [...new Set(ids)].map((id) => requirePerson(orgContext, id))
      const gone = new Set(ids)
      org.people = org.people.filter(({ id }) => !gone.has(id))
      removeAdminRoles(org, gone)
      // people who were only invited by email never joined, so they don't count as removed
      const out = leaving.filter(({ id, email, pending, idp }) => !pending || id !== email || idp)
      // The set keeps each email once, even if a person is removed, invited again and removed a
      // second time. The list may not exist yet, hence the empty default.
      org.identity.removed = [...new Set([...(org.identity.removed ?? []), ...out.map(({ email }) => email)])]
      for (const person of leaving) {
        const guest = person.role === 'guest'
        logEvent(orgContext, guest ? 'org_user_delete_external' : 'org_user_delete', userEntity(person))
        // Guests and pending people get a log entry, but no entry among the unassigned files.
        if (guest || person.pending) continue
        const { id, email, name } = person
        // Adds to the front, so the latest removal comes first. If A and then B leave in one call,
        // B is listed before A.
        org.unassigned.unshift({
          owner: { id, email, name, removedAt: orgContext.now() },
          files: [createExampleDraft(orgContext, person)],
        })
      }
      // Groups hold their own references to people, so removing someone from org.people isn't
      // enough. The stored count has to follow the shortened list.
      for (const group of org.groups) {
        group.members = group.members.filter(({ id }) => !gone.has(id))
        group.memberCount = group.members.length
      }
      updateMemberAndTeamCounts(orgContext)
    },

    seatRequests: (_org: string, which: 'pending' | 'all' = 'pending'): SeatRequest[] =>
      org.seatRequests.filter(({ state }) => which === 'all' || state === 'pending'),

    guestRequests: (_org: string): GuestRequest[] =>
      org.guestRequests.filter(({ state }) => state === 'pending'),

    answerSeatRequest(_org: string, id: string, approve: boolean): SeatRequest {
      const request = org.seatRequests.find((one) => one.id === id) ?? refuse('not-found', GONE)
      // A request can be answered once. Without this check, a later denial could overwrite an
      // approval whose seat was already given.
      if (request.state !== 'pending') refuse('conflict', ANSWERED)
      const state = approve ? 'approved' : 'denied'
      Object.assign(request, { state, answeredAt: orgContext.now(), answeredBy: orgContext.me })
      // The person may have left since asking. The request still counts as answered then, but no
      // seat changes and nothing is logged.
      const person = org.people.find((one) => one.id === request.userId)
      if (person) {
        if (approve) person.seat = request.seat
        // The state doubles as the end of the event type, so renaming a state would also change
        // the logged type.
        const type = `org_user_account_type_upgrade_${state}`
        logEvent(orgContext, type, userEntity(person), { seat: request.seat })
      }
      return request
    },

    answerGuestRequest(_org: string, id: string, approve: boolean): GuestRequest {
      const request = org.guestRequests.find((one) => one.id === id) ?? refuse('not-found', GONE)
      if (request.state !== 'pending') refuse('conflict', ANSWERED)
      // The answer is recorded before the early return below, so the request stops being pending
      // even if nobody needs to be added.
      request.state = approve ? 'approved' : 'denied'
      // the guest may have joined through another invitation in the meantime
      const known = org.people.some(({ email }) => email === request.email.toLowerCase())
      // A denial adds nobody, and neither does an approval for someone who is already in the
      // organisation.
      if (!approve || known) return request
      // The email is stored in lowercase because the checks for known people compare it in that
      // form. The requested role isn't used for the organisation role, which is always guest here.
      const guest = createInvitedPerson(orgContext, request.email.toLowerCase(), 'guest', 'view')
      // A request for a team starts the guest with a team count of 1. Other resources start with
      // 0.
      guest.teams = request.resource.type === 'team' ? 1 : 0
      guest.guestExpiresAt = newGuestExpiry(orgContext)
      org.people.push(guest)
      allowRejoining(orgContext, new Set([guest.email]))
      logEvent(orgContext, 'org_user_create_external', userEntity(guest), { resource: request.resource })
      return request
    },
  }
}

export const createRequestOperations = (orgContext: OrgContext) => ({
  /**
   * Requests a seat for the acting user. The organisation's settings determine whether it is granted
   * immediately or needs an admin's approval.
   */
  requestSeat(_org: string, seat: AskedSeat, note = ''): SeatRequest {
    const person = requirePerson(orgContext, orgContext.me)
    if (person.seat === seat) refuse('conflict', 'You have this seat already')
    // The setting is looked up for the requested seat, so one seat can be granted at once while
    // another waits. Any value other than "automatic" leaves the request pending.
    const isGiven = orgContext.org.settings.seatApproval[seat] === 'automatic'
    const { name, email, picture } = person
    // Read once, so an automatic approval has exactly the same time for createdAt and answeredAt.
    // Its answeredBy stays null because no admin was involved.
    const now = orgContext.now()
    const request: SeatRequest = {
      id: `sr${nextRecordNumber(orgContext)}`,
      userId: orgContext.me,
      person: { name, email, picture },
      seat,
      note: note.trim(),
      state: isGiven ? 'approved' : 'pending',
      createdAt: now,
      answeredAt: isGiven ? now : null,
      answeredBy: null,
    }
    // a new request replaces the user's pending one
    const isOlder = (one: SeatRequest) => one.userId === orgContext.me && one.state === 'pending'
    // Answered requests stay in the list as a history. The pending one goes even when the new
    // request is granted at once, so an admin can't later answer it and change the seat again.
    orgContext.org.seatRequests = [request, ...orgContext.org.seatRequests.filter((one) => !isOlder(one))]
    if (isGiven) person.seat = seat
    const type = isGiven ? 'org_user_account_type_upgrade_approved' : 'org_user_account_type_upgrade_request'
    logEvent(orgContext, type, userEntity(person), { seat })
    return request
  },

  /** Requests an admin's approval for inviting a person from outside the organisation. */
  askForGuest(
    _org: string,
    { email, role, resource }: Pick<GuestRequest, 'email' | 'role' | 'resource'>,
  ): GuestRequest {
    const { name, email: from } = requirePerson(orgContext, orgContext.me)
    // The resource is part of the match, so the same email can have separate pending requests for
    // two teams. Answered requests don't match, which allows asking again after a denial.
    const waiting = orgContext.org.guestRequests.find(
      (one) => one.state === 'pending' && one.email === email && isEqualAsJson(one.resource, resource),
    )
    // a repeated invitation only updates the pending request
    if (waiting) return Object.assign(waiting, { role })
    const request: GuestRequest = {
      id: `gr${nextRecordNumber(orgContext)}`,
      email,
      resource,
      role,
      invitedBy: { name, email: from },
      state: 'pending',
      createdAt: orgContext.now(),
    }
    orgContext.org.guestRequests.unshift(request)
    // The invited person has no record in the organisation at this point, so the email serves as
    // both the id and the name in the log.
    logEvent(
      orgContext,
      'org_guest_request_create',
      { type: 'user', id: email, name: email, email },
      { resource },
    )
    return request
  },
})
