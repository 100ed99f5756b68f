import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import { t as text } from '../../src/shared/i18n/index.ts'
import { claimInvitations } from '../access/members.ts'
import { recheckRights } from '../access/rights-changes.ts'
import { createCode, readCode, redeemCode } from '../accounts/one-time-codes.ts'
import { maySignUp } from '../accounts/server-settings.ts'
import { closeEndedSockets, logOutSessions } from '../accounts/sessions.ts'
import { createUser, type UserRow, userByEmail, userById } from '../accounts/users.ts'
import { resetAttempts } from '../counters.ts'
import { DbError } from '../engines/db.ts'
import { joinOrgByEmailDomain } from '../orgs/domain-capture.ts'
import { Refusal } from '../refusal.ts'
import { hashPassword, verifyPassword } from '../secrets.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'
import { type EmailText, sendEmail } from './emails.ts'
import { orgUrl } from './orgs.ts'
import { renderMessagePage } from './page-template.ts'
import { renderConfirmEmailPage, renderNewPasswordPage } from './sign-in-pages.ts'

/** A new account whose email address isn't confirmed yet */
export interface UnconfirmedAccount {
  email: string
  name: string
  /** The password's hash (argon2id) */
  password: string
}

/** Registers the pages that links in emails open: to confirm a new account, and to replace a forgotten password. */
export const registerEmailLinks: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /auth/confirm', async ({ query, languages }) => {
    const found = await readCode<UnconfirmedAccount>(service, 'confirm', query.code)
    if (!found) throw expiredLinkError()
    return { html: renderConfirmEmailPage(languages, query.code, found.data.email) }
  })

  // The link proves that the user receives emails at this address. The password proves that they are the person who
  // signed up.
  serve('POST /auth/confirm', async ({ body, languages }) => {
    const found = await readCode<UnconfirmedAccount>(service, 'confirm', body.code)
    if (!found) throw expiredLinkError()
    const { email, name, password } = found.data
    if (!(await verifyPassword(body.password, password)))
      return {
        status: 403,
        html: renderConfirmEmailPage(
          languages,
          body.code,
          email,
          'That isn’t the password you signed up with.',
        ),
      }
    if (!(await redeemCode(service, 'confirm', body.code))) throw expiredLinkError()
    const user = await createUser(service, db, {
      email,
      name,
      password,
      provider: 'password',
      confirmed: true,
    }).catch((error) => {
      if (error instanceof DbError && error.kind === 'unique')
        throw new Refusal('already', 'This address has an account already. Go back to Mirelo and log in.')
      throw error
    })
    if (!service.settings.web)
      return { html: renderMessagePage(languages, 'Your account is ready', 'Go back to Mirelo and log in.') }
    const [invited] = await db.all<{ org_id: string }>(
      'SELECT org_id FROM org_people WHERE email = $1 ORDER BY joined_at LIMIT 1',
      [user.email.toLowerCase()],
    )
    const address = invited ? orgUrl(service, invited.org_id) : `${service.origin}/`
    return {
      html: renderMessagePage(languages, 'Your account is ready', 'Log in, and you can begin.', {
        text: 'Log in',
        address,
      }),
    }
  })

  serve('GET /auth/reset', async ({ query, languages }) => {
    const userId = (await readCode(service, 'reset', query.code))?.userId
    const user = userId && (await userById(db, userId))
    if (!user) throw expiredLinkError()
    return { html: renderNewPasswordPage(languages, query.code, user.email) }
  })

  serve('POST /auth/reset', async ({ body, ip, languages }) => {
    const password = await hashPassword(body.password)
    const userId = (await redeemCode(service, 'reset', body.code))?.userId
    if (!userId) throw expiredLinkError()
    const now = service.now()
    const { user, ended } = await db.tx(async (t) => {
      const [user] = await t.all<UserRow>(
        'UPDATE users SET password = $2, confirmed_at = COALESCE(confirmed_at, $3) WHERE id = $1 RETURNING *',
        [userId, password, now],
      )
      if (!user) throw expiredLinkError()
      await claimInvitations(t, userId, user.email, now)
      // If this request has confirmed the address, the account joins the organisation that owns the address's domain.
      // If the address was confirmed before, the account has done so already.
      if (user.confirmed_at === now) await joinOrgByEmailDomain(service, t, user)
      // Another person may have known the old password. Delete all codes and access tokens, and end all sessions.
      await t.all('DELETE FROM codes WHERE user_id = $1', [userId])
      await t.all('DELETE FROM api_tokens WHERE user_id = $1', [userId])
      return { user, ended: await logOutSessions(t, userId, now) }
    })
    closeEndedSockets(service, ended)
    recheckRights(service, `user:${userId}`)
    await resetAttempts(service, `account:${user.email.toLowerCase()} from ${ip}`, 'password')
    return { html: renderMessagePage(languages, 'Your password is changed', 'Go back to Mirelo and log in.') }
  })
}

const expiredLinkError = () => new Refusal('invalid', 'This link is out of date. Ask for a new email.')

/**
 * Sends an email with a link to confirm a new account, so that users can't create accounts with other people's email
 * addresses. Don't wait for this function: the response must not reveal, not even by its timing, whether the address
 * already has an account.
 */
export const sendConfirmationEmail = (
  service: Service,
  account: UnconfirmedAccount,
  isLocalRequest: boolean,
  acceptLanguage: string,
) =>
  runInBackground(service, async () => {
    if (await userByEmail(service.db, account.email))
      return sendEmail(service, account.email, acceptLanguage, () => existingAccountEmail(), true)
    if (!(await maySignUp(service, account.email, isLocalRequest))) return
    const code = await createCode(service, service.db, 'confirm', {
      data: account,
      life: LIFETIMES.emailLink,
    })
    const address = `${service.origin}/auth/confirm?code=${code}`
    await sendEmail(service, account.email, acceptLanguage, () => confirmationEmail(address), true)
  })

/**
 * Sends a link to choose a new password, if the address has an account. Don't wait for it, because the response time
 * would reveal whether there is an account.
 */
export const sendPasswordResetEmail = (service: Service, email: string, acceptLanguage: string) =>
  runInBackground(service, async () => {
    const user = await userByEmail(service.db, email)
    if (!user || user.suspended_at !== null) return
    const code = await createCode(service, service.db, 'reset', {
      userId: user.id,
      life: LIFETIMES.emailLink,
    })
    const address = `${service.origin}/auth/reset?code=${code}`
    await sendEmail(service, user.email, acceptLanguage, () => newPasswordEmail(address), true)
  })

const runInBackground = (service: Service, work: () => Promise<unknown>) =>
  work().catch((error) => service.settings.printLine(`A letter failed: ${error}`))

const confirmationEmail = (address: string): EmailText => ({
  subject: text('Confirm your email address'),
  lines: [
    text('Somebody signed up to Mirelo with this address. If it was you, confirm it within a day.'),
    text('If it wasn’t you, there is nothing to do.'),
  ],
  link: { text: text('Confirm address'), address },
})

const existingAccountEmail = (): EmailText => ({
  subject: text('You have a Mirelo account'),
  lines: [
    text('Somebody signed up to Mirelo with this address, but it has an account already.'),
    text('If it was you, log in. If you forgot your password, the page to log in helps you to a new one.'),
  ],
})

const newPasswordEmail = (address: string): EmailText => ({
  subject: text('Choose a new password'),
  lines: [
    text('Somebody asked for a new password for your Mirelo account. The link works for a day.'),
    text('If it wasn’t you, there is nothing to do.'),
  ],
  link: { text: text('Choose a new password'), address },
})
