import { t as text } from '../../src/shared/i18n/index.ts'
import { type Access, type FileRow, requireAccessBeyondLink } from '../access/access.ts'
import { editRequestsOf, membersOf, setMember } from '../access/members.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { notifyRequestAnswered, notifyRoom } from '../access/room-notices.ts'
import { createSeatEditCheck } from '../access/seats.ts'
import {
  mentionablePeople,
  peopleWithAccess,
  peopleWithTeamAccess,
  redactMembers,
} from '../access/team-people.ts'
import { consumeDailyQuota, requireQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { userByEmail, userById } from '../accounts/users.ts'
import { notificationPrefsOf } from '../comments/inbox-messages.ts'
import { wantsEmail } from '../comments/notification-rules.ts'
import { deleteNotificationsOfFile } from '../comments/notifications.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { addHistoryEvent } from '../files/file-history.ts'
import { notifyFileListChanged } from '../orgs/org-files.ts'
import { type LoggedInActor, notifyOrgAndRecheckRights, type Org, requireOrg } from '../orgs/orgs.ts'
import {
  adminsOnlyError,
  type InvitationResult,
  inviteOrRequestApproval,
  isInOrg,
} from '../orgs/team-members.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'
import { type EmailText, markInviteesNotEmailed, sendInvitationEmail } from './emails.ts'
import { notifyAfterInvitation } from './guest-invitations.ts'

interface MemberRequest {
  access: Access
  caller: Caller
  params: { user: string }
}

/** Registers the routes for a file's members and its owner, and for requests for permission to edit it. */
export const registerFileMembers: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /files/:key/members', async ({ params: { key }, access }) => ({
    members: redactMembers(access, await membersOf(db, key)),
  }))
  serve('GET /files/:key/people', async ({ access, caller }) => ({
    members: redactMembers(access, await mentionablePeople(db, access.file, caller.user.id)).map(
      ({ byTeam: _, ...person }) => person,
    ),
  }))

  serve('POST /files/:key/members', async (call) => {
    const { body, caller, languages } = call
    const { file } = call.access
    const { key } = file
    const email = body.email.toLowerCase()
    if ((await userByEmail(db, email))?.id === file.owner_id)
      throw new Refusal('invalid', 'This person owns the file', { field: 'email' })
    const known = await firstRow(
      db.all<{ role: string }>('SELECT role FROM members WHERE file_key = $1 AND email = $2', [key, email]),
    )
    if (known?.role === body.role) return { members: await membersOf(db, key) }
    if (known?.role === 'editor' || email === caller.user.email.toLowerCase())
      requireAccessBeyondLink(call.access)
    if (!known) await consumeDailyQuota(service, caller.user.id, 'invitations_per_day')

    const entered = known
      ? null
      : await db.tx((t) => inviteToOrgIfNeeded(service, t, call, file, email, body.role))
    if (entered && (await notifyOrgOfNewPerson(service, call, entered, email)))
      return { members: await membersOf(db, key), asked: true }

    const userId = await db.tx(async (t) => {
      // Read the account in the transaction. If the person signs up at this moment, the invitation would otherwise
      // never be linked to their account.
      const user = await userByEmail(t, email)
      const userId = user?.confirmed_at ? user.id : null
      await setMember(t, key, { email, userId, role: body.role, now: service.now() })
      await addHistoryEvent(service, t, key, 'invited', caller.user.id, email)
      await markRightsChanged(t, `file:${key}`)
      return userId
    })
    if (userId && body.role === 'editor') {
      notifyRoom(service, key, userId, { kind: 'access-granted', name: caller.user.name })
      notifyRequestAnswered(service, key)
    }
    recheckRights(service, `file:${key}`)
    if (userId)
      await sendNotifications(service, [
        { userId, kind: 'invite', actorId: caller.user.id, fileKey: key, role: body.role },
      ])
    const members = await membersOf(db, key)
    if (known) return { members }
    const reader = userId ? await userById(db, userId) : null
    const isTold = await sendInvitationEmail(
      service,
      email,
      reader?.language || languages,
      () => fileInvitationEmail(service, file, caller.user, userId),
      !reader || wantsEmail(await notificationPrefsOf(db, reader.id), 'invite'),
    )
    return { members: markInviteesNotEmailed(members, isTold ? [] : [email]) }
  })

  serve('DELETE /files/:key/members/:email', async ({ access, params: { key, email }, caller }) => {
    const address = email.toLowerCase()
    const leaves = address === caller.user.email.toLowerCase()
    if (!leaves && !access.rights.canShare) throw forbidden()
    if (!leaves) requireAccessBeyondLink(access)
    const user = await userByEmail(db, address)
    if (user?.id === access.file.owner_id)
      throw new Refusal('invalid', 'The owner stays. Make somebody else the owner first.', { field: 'email' })
    await db.tx(async (t) => {
      const removed = await t.all('DELETE FROM members WHERE file_key = $1 AND email = $2 RETURNING email', [
        key,
        address,
      ])
      // Remove the file from the user's list of shared files. If the file's link is on, it would otherwise stay there.
      if (user) {
        await t.all('DELETE FROM opened WHERE file_key = $1 AND user_id = $2', [key, user.id])
        await deleteNotificationsOfFile(t, user.id, key)
      }
      if (removed.length === 0) return
      await addHistoryEvent(
        service,
        t,
        key,
        leaves ? 'left' : 'removed',
        caller.user.id,
        leaves ? null : address,
      )
      await markRightsChanged(t, `file:${key}`)
    })
    recheckRights(service, `file:${key}`)
    // Users who have the file only by its link can leave it too, but may not see the members' email addresses.
    return { members: redactMembers(access, await membersOf(db, key)) }
  })

  serve('GET /files/:key/exclusions', async ({ access: { file } }) => ({
    people: await peopleWithTeamAccess(db, file),
  }))

  const createExclusionHandler =
    (isExcluded: boolean) =>
    async ({ access, caller, params: { user } }: MemberRequest) => {
      if (isExcluded || user === caller.user.id) requireAccessBeyondLink(access)
      const { file } = access
      const { key } = file
      const person = (await peopleWithTeamAccess(db, file)).find(({ userId }) => userId === user)
      if (!person) throw notFound()
      if (person.owner) throw forbidden()
      await db.tx(async (t) => {
        const sql = isExcluded
          ? 'INSERT INTO exclusions (file_key, user_id) VALUES ($1, $2) ON CONFLICT (file_key, user_id) DO NOTHING'
          : 'DELETE FROM exclusions WHERE file_key = $1 AND user_id = $2'
        await t.all(sql, [key, user])
        if (isExcluded) await deleteNotificationsOfFile(t, user, key)
        await markRightsChanged(t, `file:${key}`)
      })
      recheckRights(service, `file:${key}`)
      await notifyFileListChanged(service, file)
      return { people: await peopleWithTeamAccess(db, file) }
    }
  serve('PUT /files/:key/exclusions/:user', createExclusionHandler(true))
  serve('DELETE /files/:key/exclusions/:user', createExclusionHandler(false))

  serve('GET /files/:key/requests', async ({ params: { key } }) => ({
    requests: await editRequestsOf(db, key),
  }))

  serve('POST /files/:key/requests', async ({ access, params: { key }, caller }) => {
    if (access.rights.canEdit) throw new Refusal('already', 'You can edit this file')
    // Editors recognise the user by their email address, so it must be confirmed.
    if (!(await userById(db, caller.user.id))?.confirmed_at)
      throw new Refusal('forbidden', 'Confirm your email address first')
    const added = await db.all(
      `INSERT INTO edit_requests (file_key, user_id, at) VALUES ($1, $2, $3)
       ON CONFLICT (file_key, user_id) DO NOTHING RETURNING at`,
      [key, caller.user.id, service.now()],
    )
    if (added.length > 0) {
      notifyRoom(service, key, 'editors', { kind: 'access-request', name: caller.user.name })
      const editors = (await peopleWithAccess(db, access.file)).filter(({ role }) => role !== 'viewer')
      // Editors whose seat doesn't include editing can't answer the request, so don't notify them.
      const mayEdit = await createSeatEditCheck(db, access.file)
      await sendNotifications(
        service,
        editors.flatMap(({ userId }) =>
          userId && mayEdit(userId)
            ? [{ userId, kind: 'edit-request', actorId: caller.user.id, fileKey: key }]
            : [],
        ),
      )
    }
    return {}
  })

  serve('POST /files/:key/requests/:user', async (call) => {
    const { access, params, body, caller } = call
    if (params.user === caller.user.id) requireAccessBeyondLink(access)
    await answerEditRequest(service, access.file, params.user, body.approve, call)
    return { requests: await editRequestsOf(db, params.key) }
  })

  serve('POST /files/:key/transfer', async ({ params: { key }, body, caller }) => {
    const next = await userByEmail(db, body.email)
    await db.tx(async (t) => {
      const member =
        next &&
        (await t.all('DELETE FROM members WHERE file_key = $1 AND user_id = $2 RETURNING email', [
          key,
          next.id,
        ]))
      if (!next || !member?.length || next.suspended_at !== null)
        throw new Refusal('invalid', 'Only somebody who has joined this file can own it', { field: 'email' })
      await t.all('UPDATE files SET owner_id = $2 WHERE key = $1 OR main_key = $1', [key, next.id])
      await requireQuota(service, t, next.id, 'shared_files', 0)
      await requireQuota(service, t, next.id, 'storage_bytes', 0)
      const { email, id: userId } = caller.user
      await setMember(t, key, { email, userId, role: 'editor', now: service.now() })
      await addHistoryEvent(service, t, key, 'transferred', userId, next.name || next.email)
      await markRightsChanged(t, `file:${key}`)
    })
    recheckRights(service, `file:${key}`)
    if (next)
      await sendNotifications(service, [
        { userId: next.id, kind: 'ownership', actorId: caller.user.id, fileKey: key },
      ])
    return {}
  })
}

type SharingContext = LoggedInActor & { languages: string }
type AddedToOrg = { org: Org; entry: InvitationResult }

/**
 * Adds a person to the organisation that owns the file, according to the organisation's rules. Call this before giving
 * the person access to the file. Returns null if they are already in the organisation, or if no organisation owns the
 * file.
 */
async function inviteToOrgIfNeeded(
  service: Service,
  t: Db,
  actor: SharingContext,
  { key: id, name, org_id: orgId }: FileRow,
  email: string,
  role: 'editor' | 'viewer',
): Promise<AddedToOrg | null> {
  if (!orgId || (await isInOrg(t, orgId, email))) return null
  // A user who can edit the file only by its link isn't in the organisation, and can't bring anybody into it.
  const org = await requireOrg(t, actor.caller, orgId).catch(() => Promise.reject(adminsOnlyError()))
  return {
    org,
    entry: await inviteOrRequestApproval(service, t, org, actor, email, {
      role,
      resource: { type: 'file', id, name },
    }),
  }
}

/**
 * Notifies the organisation of a person whom `inviteToOrgIfNeeded` has added. Returns true if an admin must approve the
 * person first. Call this after the commit.
 */
async function notifyOrgOfNewPerson(
  service: Service,
  actor: SharingContext,
  { org, entry }: AddedToOrg,
  email: string,
) {
  const isAsked = typeof entry === 'object'
  if (isAsked) await notifyAfterInvitation(service, actor, org, email, entry)
  else await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
  return isAsked
}

/**
 * Approves or denies a user's request for permission to edit a file. Check before that the caller may edit the file.
 */
export async function answerEditRequest(
  service: Service,
  file: FileRow,
  userId: string,
  isApproved: boolean,
  actor: SharingContext,
): Promise<void> {
  const { key } = file
  const { id: answerer, name } = actor.caller.user
  const given = await service.db.tx(async (t) => {
    const asked = await t.all(
      'DELETE FROM edit_requests WHERE file_key = $1 AND user_id = $2 RETURNING user_id',
      [key, userId],
    )
    const user = asked.length > 0 && (await userById(t, userId))
    if (!user) throw new Refusal('already', 'This request was answered')
    await t.all(
      `UPDATE notifications SET state = $3 WHERE kind = 'edit-request' AND file_key = $1 AND actor_id = $2
       AND state IS NULL`,
      [key, userId, isApproved ? 'approved' : 'denied'],
    )
    if (!isApproved) return null
    const email = user.email.toLowerCase()
    const entered = await inviteToOrgIfNeeded(service, t, actor, file, email, 'editor')
    if (typeof entered?.entry === 'object') return { email, entered }
    await setMember(t, key, { email, userId, role: 'editor', now: service.now() })
    await addHistoryEvent(service, t, key, 'invited', answerer, user.email)
    await markRightsChanged(t, `file:${key}`)
    return { email, entered }
  })
  notifyRequestAnswered(service, key)
  // If an admin must approve the person first, the person is notified only after that.
  if (given?.entered && (await notifyOrgOfNewPerson(service, actor, given.entered, given.email))) return
  // Notify the user before their rights change, because that closes the connection on which they receive the
  // notification.
  notifyRoom(service, key, userId, { kind: isApproved ? 'access-granted' : 'access-denied', name })
  if (isApproved) recheckRights(service, `file:${key}`)
  const kind = isApproved ? 'request-approved' : 'request-denied'
  await sendNotifications(service, [{ userId, kind, actorId: answerer, fileKey: key }])
}

/**
 * Returns the text of an invitation to a file. It contains the file's URL only if the recipient has an account: while
 * the file's link is on, anybody who reads the URL can open the file.
 */
export function fileInvitationEmail(
  service: Service,
  file: FileRow,
  inviter: { name: string; email: string },
  inviteeId: string | null,
): EmailText {
  const { origin, settings } = service
  const values = { name: inviter.name || inviter.email, file: file.name, server: origin }
  const opening = { text: text('Open in Mirelo'), address: `${origin}/f/${file.key}` }
  const shared = text('{name} shared the file “{file}” with you in Mirelo.', values)
  const subject = text('{name} shared “{file}” with you', values)
  if (inviteeId) return { subject, lines: [shared], link: opening }
  if (settings.web)
    return {
      subject,
      lines: [shared, text('To open it, log in with this email address, or create an account with it.')],
      link: { text: opening.text, address: `${origin}/?place=shared` },
    }
  const way = text(
    'To open it, connect Mirelo to {server} and create an account with this email address.',
    values,
  )
  return { subject, lines: [shared, way] }
}
