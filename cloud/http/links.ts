import { TRIES } from '../../src/shared/cloud/limits.ts'
import { linkRuleViolation, looksGenerated } from '../../src/shared/cloud/link-rules.ts'
import { createLinkPass, type FileRow, isLinkPassValid, requireAccessBeyondLink } from '../access/access.ts'
import { orgAccessPolicyFor } from '../access/org-limits.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { authenticate } from '../accounts/sessions.ts'
import { enforceAttemptLimit, resetAttempts } from '../counters.ts'
import { addHistoryEvent, recordVisit } from '../files/file-history.ts'
import { fileInfoFor } from '../files/file-records.ts'
import { logLinkAccessChange } from '../files/org-log.ts'
import { forbidden, Refusal } from '../refusal.ts'
import { hashPassword, verifyPassword } from '../secrets.ts'
import type { RouteGroup } from './checked-routes.ts'

/** Registers the routes for a file's link: its settings, and the password that unlocks it. */
export const registerLinks: RouteGroup = (serve, service) => {
  serve('POST /files/:key/unlock', async ({ access: { file }, body, caller, ip }) => {
    const person = { id: caller.user.id, guest: caller.guest }
    if (file.link_password === null) return { pass: createLinkPass(service, person, file) }
    const scope = `file:${file.key}`
    // The user has unlocked the file as a guest and then logged in. Replace the guest's pass by one for the user's
    // account, without asking for the password again.
    if ('guestToken' in body) {
      const guest = await authenticate(service, body.guestToken, ip)
      if (!guest.guest || !isLinkPassValid(service, { id: guest.user.id, guest: true }, file, body.guestPass))
        throw new Refusal('password_wrong', 'Incorrect password')
      return { pass: createLinkPass(service, person, file) }
    }
    const { each, all, window } = TRIES.filePassword
    await enforceAttemptLimit(service, `${scope} from ${ip}`, 'file-password', each, window)
    await enforceAttemptLimit(service, scope, 'file-password', all, window)
    if (!(await verifyPassword(body.password, file.link_password)))
      throw new Refusal('password_wrong', 'Incorrect password')
    await resetAttempts(service, `${scope} from ${ip}`, 'file-password')
    if (!caller.guest) await recordVisit(service, file.key, caller.user.id)
    return { pass: createLinkPass(service, person, file) }
  })

  serve('PATCH /files/:key/link', async (call) => {
    const { access, body, caller } = call
    const { file } = access
    if (body.viewersCanCopy !== undefined && !access.rights.canManage) throw forbidden()
    const loosens = body.linkPassword !== undefined || body.linkExpiresAt !== undefined
    // Users who only have access through the file's link may not change the link's password or expiry date. Otherwise,
    // they could extend their access or open the file to everyone.
    if (loosens) requireAccessBeyondLink(access)
    const bounds = await orgAccessPolicyFor(service.db, file, caller.user.id)
    if (
      bounds?.settings.passwordMode === 'generated' &&
      body.linkPassword &&
      !looksGenerated(body.linkPassword)
    )
      throw new Refusal('forbidden', 'This organization only allows generated passwords', {
        field: 'linkPassword',
      })
    const password =
      typeof body.linkPassword === 'string' ? await hashPassword(body.linkPassword) : body.linkPassword
    const next: FileRow = {
      ...file,
      link_access: body.linkAccess ?? file.link_access,
      org_link_access: body.orgLinkAccess ?? file.org_link_access,
      proto_link_access: body.protoLinkAccess ?? file.proto_link_access,
      proto_org_link_access: body.protoOrgLinkAccess ?? file.proto_org_link_access,
      link_expires_at: body.linkExpiresAt === undefined ? file.link_expires_at : body.linkExpiresAt,
      link_password: password === undefined ? file.link_password : password,
      pass_version: file.pass_version + (password === undefined ? 0 : 1),
      viewers_can_copy: Number(body.viewersCanCopy ?? file.viewers_can_copy),
    }
    // Closing a link or changing unrelated settings is always allowed, even if the link breaks the organisation's
    // rules.
    const isOpen = next.link_access !== 'none' || next.proto_link_access !== 'none'
    const opens = [body.linkAccess, body.protoLinkAccess].some((access) => access && access !== 'none')
    const link = { hasPassword: next.link_password !== null, endsAt: next.link_expires_at }
    const fault =
      bounds && isOpen && (opens || loosens) && linkRuleViolation(bounds.settings, link, service.now())
    if (fault) throw new Refusal('forbidden', fault)
    await service.db.tx(async (t) => {
      await t.all(
        `UPDATE files SET link_access = $2, org_link_access = $3, proto_link_access = $4,
           proto_org_link_access = $5, link_expires_at = $6, link_password = $7, pass_version = $8,
           viewers_can_copy = $9 WHERE key = $1`,
        [
          file.key,
          next.link_access,
          next.org_link_access,
          next.proto_link_access,
          next.proto_org_link_access,
          next.link_expires_at,
          next.link_password,
          next.pass_version,
          next.viewers_can_copy,
        ],
      )
      // If the link was turned off or got a new password, the file disappears from the lists of users who came by it.
      // After they enter the new password, it is listed again.
      if ((next.link_access === 'none' && next.proto_link_access === 'none') || body.linkPassword)
        await t.all(
          `DELETE FROM opened WHERE file_key = $1 AND user_id <> $2
             AND NOT EXISTS (SELECT 1 FROM members m WHERE m.file_key = $1 AND m.user_id = opened.user_id)`,
          [file.key, file.owner_id],
        )
      if (next.link_access !== file.link_access)
        await addHistoryEvent(service, t, file.key, 'link', caller.user.id, next.link_access)
      else
        await addHistoryEvent(
          service,
          t,
          file.key,
          password === undefined ? 'link-settings' : 'link-password',
          caller.user.id,
        )
      await logLinkAccessChange(service, t, call, file, next)
      await markRightsChanged(t, `file:${file.key}`)
    })
    recheckRights(service, `file:${file.key}`)
    // Return the rights from before the change, because users who came by the link may just have lost their access.
    return fileInfoFor(service, { ...access, file: next }, caller.user.id)
  })
}
