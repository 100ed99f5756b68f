/*
 * Serves the pages to log in and sign up, checks what users submit, and turns a finished sign-in
 * into a session. The parameters of the sign-in travel in the query of every page and form, so the
 * handlers keep no state between requests. Once a password is accepted or an account is made,
 * `continueSignIn` decides whether another login method or a two-factor code is needed, or
 * redirects to the client with a one-time code. The browser never gets a session here: the client
 * exchanges that code at `POST /auth/token`. Guests skip all this and get a session directly.
 */
import { createHash } from 'node:crypto'
import { QUOTAS, TRIES } from '../../src/shared/cloud/limits.ts'
import { redeemCode } from '../accounts/one-time-codes.ts'
import { getOrCreateSetupCode, makeOperator, redeemSetupCode, storeSetupCode } from '../accounts/operators.ts'
import { maySignUp, readServerSettings } from '../accounts/server-settings.ts'
import { createSession, suspendedError } from '../accounts/sessions.ts'
import { redeemTwoFactorCode } from '../accounts/two-factor.ts'
import { createUser, toPublicUser, userByEmail, userById } from '../accounts/users.ts'
import { enforceAttemptLimit, resetAttempts } from '../counters.ts'
import { DbError } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { findRequiredSsoTenant, findTenantForEmail } from '../saml/tenants.ts'
import { hashPassword, randomCharacters, verifyPassword } from '../secrets.ts'
import type { RouteGroup } from './checked-routes.ts'
import { sendConfirmationEmail, sendPasswordResetEmail } from './email-links.ts'
import { redirectToProvider } from './external-provider.ts'
import { redirectToSsoProvider } from './saml.ts'
import {
  askForTwoFactorCode,
  completeSignIn,
  continueSignIn,
  returnUrlOf,
  type SignInCodeData,
} from './sign-in-flow.ts'
import {
  renderCheckYourEmailPage,
  renderForgotPasswordPage,
  renderSignInPage,
  renderSignUpPage,
  renderSsoPage,
} from './sign-in-pages.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Registers the pages to log in and sign up, and the route on which the application exchanges the resulting code for a
 * session.
 */
export const registerSignIn: RouteGroup = (serve, service) => {
  /** Returns which ways to log in the service offers besides passwords. */
  const otherSignInMethods = async () => ({
    provider: service.provider?.name,
    sso: (await service.db.all("SELECT name FROM org_names WHERE kind = 'tenant' LIMIT 1")).length > 0,
  })

  serve('GET /auth/login', async ({ query, languages }) => {
    const cancel = returnUrlOf(service, query, { error: 'access_denied' })
    if (query.show === 'sign-up')
      return {
        html: renderSignUpPage(languages, query, cancel, {
          setup: (await getOrCreateSetupCode(service)) !== null,
        }),
      }
    if (query.show === 'forgot') return { html: renderForgotPasswordPage(languages, query, cancel) }
    if (query.tenant) return redirectToSsoProvider(service, query, query.tenant)
    if (query.method === 'sso') return { html: renderSsoPage(languages, query, cancel) }
    // Without a configured provider, this falls through to the ordinary page instead of failing.
    if (query.method === 'google' && service.provider) return redirectToProvider(service, query)
    return { html: renderSignInPage(languages, query, cancel, await otherSignInMethods()) }
  })

  serve('POST /auth/sso', async ({ query, body, languages }) => {
    const tenant = await findTenantForEmail(service.db, body.email)
    if (tenant) return redirectToSsoProvider(service, query, tenant.idp.tenantId)
    const cancel = returnUrlOf(service, query, { error: 'access_denied' })
    const wrong = 'This address has no single sign-on here. Log in another way.'
    return { status: 403, html: renderSsoPage(languages, query, cancel, { email: body.email, wrong }) }
  })

  serve('POST /auth/password', async ({ query, body, ip, languages }) => {
    const cancel = returnUrlOf(service, query, { error: 'access_denied' })
    const account = `account:${body.email.toLowerCase()}`
    const { each, all, window } = TRIES.password
    // The first limit counts attempts on this account from one IP address, the second those from
    // everywhere. Both must come before the password is checked, or guesses beyond the limit would
    // still be tested.
    await enforceAttemptLimit(service, `${account} from ${ip}`, 'password', each, window)
    await enforceAttemptLimit(service, account, 'password', all, window)
    const user = await userByEmail(service.db, body.email)
    // `verifyPassword` is called even if there is no such user. With the operands swapped, unknown
    // addresses would skip it, and the response time could reveal them.
    if (!(await verifyPassword(body.password, user?.password)) || !user) {
      // In an organisation that requires single sign-on, most people have no password. Redirect all of them after a
      // failed attempt, so that the response doesn't reveal who has a password.
      const tenant = await findRequiredSsoTenant(service.db, body.email)
      if (tenant) return redirectToSsoProvider(service, query, tenant.idp.tenantId)
      const filled = {
        ...(await otherSignInMethods()),
        email: body.email,
        wrong: 'Email or password isn’t right.',
      }
      return { status: 403, html: renderSignInPage(languages, query, cancel, filled) }
    }
    // Clears only the counter for this IP address. The one for the whole account keeps running, so
    // a login by the owner gives no new attempts to others.
    await resetAttempts(service, `${account} from ${ip}`, 'password')
    return continueSignIn(service, query, user, languages, { by: 'password' })
  })

  serve('POST /auth/second', async ({ query, body, languages }) => {
    // Redeeming uses up the pending code, so each attempt needs a new one. After a wrong
    // two-factor code, the page is therefore rendered with a fresh pending code.
    const proven = await redeemCode<{ until: number | null }>(service, 'second', body.pending)
    const user = proven?.userId && (await userById(service.db, proven.userId))
    if (!user) throw new Refusal('invalid', 'This sign-in is out of date. Start again from Mirelo.')
    try {
      await redeemTwoFactorCode(service, user.id, body.code)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      // Carries `until` over to the next attempt. Otherwise, one mistyped code would lift the end
      // that single sign-on set for the session.
      const showSignUpAgain = { until: proven.data.until, wrong: error.message }
      return {
        status: error.status,
        ...(await askForTwoFactorCode(service, query, user, languages, showSignUpAgain)),
      }
    }
    // Doesn't go through `continueSignIn`, which would ask for a two-factor code again.
    return completeSignIn(service, query, user, proven.data.until)
  })

  serve('POST /auth/forgot', async ({ query, body, languages }) => {
    // Not awaited, so that the response time doesn't depend on whether the address has an account.
    void sendPasswordResetEmail(service, body.email, languages)
    return { html: renderCheckYourEmailPage(languages, query, 'forgot', !service.settings.smtp) }
  })

  serve('POST /auth/sign-up', async ({ query, body, ip, near, languages }) => {
    const cancel = returnUrlOf(service, query, { error: 'access_denied' })
    const again = async (wrong: string) => ({
      status: 403,
      html: renderSignUpPage(languages, query, cancel, {
        email: body.email,
        name: body.name,
        setup: (await getOrCreateSetupCode(service)) !== null,
        wrong,
      }),
    })
    const { email, name } = body
    const password = await hashPassword(body.password)
    const setup = body.setup?.trim()
    // Uses the code up, so a later failure has to store it again. A blank code counts as none and
    // leads to an ordinary sign-up.
    const operator = Boolean(setup) && (await redeemSetupCode(service, setup!))
    if (setup && !operator) return again('The set-up code isn’t right.')
    // The set-up code replaces the quotas, the invitation and the confirmation by email.
    if (!operator) {
      await enforceAttemptLimit(service, `address:${ip}`, 'sign-up', QUOTAS.signups_per_ip_per_day, DAY_MS)
      await enforceAttemptLimit(service, 'everybody', 'sign-up', QUOTAS.signups_per_day, DAY_MS)
      // Only selects the message on the page.
      const isOpen = near || (await readServerSettings(service.db)).signupMode === 'open'
      // The address must be confirmed by email. The only exception is a service without a mail server that can only be
      // reached from the device on which it runs.
      if (!near || service.settings.smtp) {
        void sendConfirmationEmail(service, { email, name, password }, near, languages)
        return {
          html: renderCheckYourEmailPage(
            languages,
            query,
            isOpen ? 'sign-up' : 'invited',
            !service.settings.smtp,
          ),
        }
      }
      // Reached only from the same device and without a mail server.
      if (!(await maySignUp(service, email, near)))
        return again('Only people who were invited can sign up here. Ask whoever runs the service.')
    }
    try {
      const user = await createUser(service, service.db, {
        email,
        name,
        provider: 'password',
        password,
        operator,
        confirmed: true,
      })
      // Returned without `await`, so the `catch` below handles only errors of `createUser`. A
      // later error must not store the set-up code again, because the operator exists by then.
      return continueSignIn(service, query, user, languages, { by: 'password' })
    } catch (error) {
      const known = error instanceof DbError && error.kind === 'unique'
      // The user created this account earlier without the set-up code. Now it becomes the operator's account.
      const user = operator && known ? await makeOperator(service, email, body.password) : null
      if (user) return continueSignIn(service, query, user, languages, { by: 'password' })
      // Stands before the rethrow, so that the code is restored after every failure. For example,
      // an operator who mistypes the password of an existing account gets 403 and can try again
      // with the same code.
      if (operator) await storeSetupCode(service, setup!)
      if (!known) throw error
      return again('That account couldn’t be made. If the address has one already, log in.')
    }
  })

  serve('POST /auth/token', async ({ body, client, ip }) => {
    const found = await redeemCode<SignInCodeData>(service, 'sign-in', body.code)
    // Proves that the caller started this sign-in: only it knows the text whose hash was sent as
    // the challenge. A code taken from the redirect URL is useless without it.
    const challenge = createHash('sha256').update(body.verifier).digest('base64url')
    const user =
      found?.userId && found.data.challenge === challenge && (await userById(service.db, found.userId))
    if (!user) throw new Refusal('invalid', 'This sign-in is out of date. Start again.', { field: 'code' })
    // Checked again because the account may have been suspended after the code was issued.
    if (user.suspended_at !== null) throw suspendedError()
    const { until } = found.data
    // Must come before `createSession`, so that a refusal leaves no session behind.
    await service.networks.check(user.id, ip)
    return {
      ...(await createSession(service, service.db, { userId: user.id, until, client, ip })),
      user: toPublicUser(user),
    }
  })

  serve('POST /auth/guest', async ({ client, ip }) => {
    // The handler creates no user for this ID. The response has the ID and empty profile fields.
    const userId = `guest-${randomCharacters(20)}`
    await service.networks.check(userId, ip)
    const { token } = await createSession(service, service.db, { userId, guest: true, client, ip })
    return { token, user: { id: userId, email: '', name: '', picture: '' } }
  })
}
