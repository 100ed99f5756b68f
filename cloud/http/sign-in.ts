import { createHash } from 'node:crypto'
import { QUOTAS, TRIES } from '../../src/shared/cloud/limits.ts'
import { takeCode } from '../accounts/codes.ts'
import { makeOperator, putBackSetupCode, setupCode, takeSetupCode } from '../accounts/operators.ts'
import { maySignUp, serverSettings } from '../accounts/server.ts'
import { openSession, suspended } from '../accounts/sessions.ts'
import { spendCode } from '../accounts/two-factor.ts'
import { createUser, publicUser, userByEmail, userById } from '../accounts/users.ts'
import { countTry, forgetTries } from '../counting.ts'
import { DbError } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { requiredTenant, tenantFor } from '../saml/tenants.ts'
import { hashPassword, passwordFits, random } from '../secrets.ts'
import { askSecond, finish, type SignedIn, signedIn, wayBack } from './flow.ts'
import { askToConfirm, askToReset } from './letter-links.ts'
import { goToProvider } from './provider.ts'
import { goToTenant } from './saml.ts'
import type { Group } from './serve.ts'
import { forgotPage, letterSentPage, signInPage, signUpPage, ssoPage } from './sign-in-pages.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Registers the pages to log in and sign up, and the route on which the application exchanges the resulting code for a
 * session.
 */
export const registerSignIn: Group = (serve, service) => {
  /** Returns which ways to log in the service offers besides passwords. */
  const otherSignInMethods = async () => ({
    provider: service.provider?.name,
    sso: (await service.db.all("SELECT name FROM org_names WHERE kind = 'tenant' LIMIT 1")).length > 0,
  })

  serve('GET /auth/login', async ({ query, languages }) => {
    const cancel = wayBack(service, query, { error: 'access_denied' })
    if (query.show === 'sign-up')
      return { html: signUpPage(languages, query, cancel, { setup: (await setupCode(service)) !== null }) }
    if (query.show === 'forgot') return { html: forgotPage(languages, query, cancel) }
    if (query.tenant) return goToTenant(service, query, query.tenant)
    if (query.method === 'sso') return { html: ssoPage(languages, query, cancel) }
    if (query.method === 'google' && service.provider) return goToProvider(service, query)
    return { html: signInPage(languages, query, cancel, await otherSignInMethods()) }
  })

  serve('POST /auth/sso', async ({ query, body, languages }) => {
    const tenant = await tenantFor(service.db, body.email)
    if (tenant) return goToTenant(service, query, tenant.idp.tenantId)
    const cancel = wayBack(service, query, { error: 'access_denied' })
    const wrong = 'This address has no single sign-on here. Log in another way.'
    return { status: 403, html: ssoPage(languages, query, cancel, { email: body.email, wrong }) }
  })

  serve('POST /auth/password', async ({ query, body, ip, languages }) => {
    const cancel = wayBack(service, query, { error: 'access_denied' })
    const account = `account:${body.email.toLowerCase()}`
    const { each, all, window } = TRIES.password
    await countTry(service, `${account} from ${ip}`, 'password', each, window)
    await countTry(service, account, 'password', all, window)
    const user = await userByEmail(service.db, body.email)
    if (!(await passwordFits(body.password, user?.password)) || !user) {
      // If the organisation requires single sign-on, most of its people have no password. All of them are redirected,
      // so that this doesn't reveal who has one.
      const tenant = await requiredTenant(service.db, body.email)
      if (tenant) return goToTenant(service, query, tenant.idp.tenantId)
      const filled = {
        ...(await otherSignInMethods()),
        email: body.email,
        wrong: 'Email or password isn’t right.',
      }
      return { status: 403, html: signInPage(languages, query, cancel, filled) }
    }
    await forgetTries(service, `${account} from ${ip}`, 'password')
    return finish(service, query, user, languages, { by: 'password' })
  })

  serve('POST /auth/second', async ({ query, body, languages }) => {
    const proven = await takeCode<{ until: number | null }>(service, 'second', body.pending)
    const user = proven?.userId && (await userById(service.db, proven.userId))
    if (!user) throw new Refusal('invalid', 'This sign-in is out of date. Start again from Mirelo.')
    try {
      await spendCode(service, user.id, body.code)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      const showSignUpAgain = { until: proven.data.until, wrong: error.message }
      return { status: error.status, ...(await askSecond(service, query, user, languages, showSignUpAgain)) }
    }
    return signedIn(service, query, user, proven.data.until)
  })

  serve('POST /auth/forgot', async ({ query, body, languages }) => {
    void askToReset(service, body.email, languages)
    return { html: letterSentPage(languages, query, 'forgot', !service.settings.smtp) }
  })

  serve('POST /auth/sign-up', async ({ query, body, ip, near, languages }) => {
    const cancel = wayBack(service, query, { error: 'access_denied' })
    const again = async (wrong: string) => ({
      status: 403,
      html: signUpPage(languages, query, cancel, {
        email: body.email,
        name: body.name,
        setup: (await setupCode(service)) !== null,
        wrong,
      }),
    })
    const { email, name } = body
    const password = await hashPassword(body.password)
    const setup = body.setup?.trim()
    const operator = Boolean(setup) && (await takeSetupCode(service, setup!))
    if (setup && !operator) return again('The set-up code isn’t right.')
    if (!operator) {
      await countTry(service, `address:${ip}`, 'sign-up', QUOTAS.signups_per_ip_per_day, DAY_MS)
      await countTry(service, 'everybody', 'sign-up', QUOTAS.signups_per_day, DAY_MS)
      const isOpen = near || (await serverSettings(service.db)).signupMode === 'open'
      // The address must be confirmed by email, except on the user's own device without a mail server.
      if (!near || service.settings.smtp) {
        void askToConfirm(service, { email, name, password }, near, languages)
        return {
          html: letterSentPage(languages, query, isOpen ? 'sign-up' : 'invited', !service.settings.smtp),
        }
      }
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
      return finish(service, query, user, languages, { by: 'password' })
    } catch (error) {
      const known = error instanceof DbError && error.kind === 'unique'
      // The user created this account earlier without the set-up code. Now it becomes the operator's account.
      const user = operator && known ? await makeOperator(service, email, body.password) : null
      if (user) return finish(service, query, user, languages, { by: 'password' })
      if (operator) await putBackSetupCode(service, setup!)
      if (!known) throw error
      return again('That account couldn’t be made. If the address has one already, log in.')
    }
  })

  serve('POST /auth/token', async ({ body, client, ip }) => {
    const found = await takeCode<SignedIn>(service, 'sign-in', body.code)
    const challenge = createHash('sha256').update(body.verifier).digest('base64url')
    const user =
      found?.userId && found.data.challenge === challenge && (await userById(service.db, found.userId))
    if (!user) throw new Refusal('invalid', 'This sign-in is out of date. Start again.', { field: 'code' })
    if (user.suspended_at !== null) throw suspended()
    const { until } = found.data
    await service.networks.check(user.id, ip)
    return {
      ...(await openSession(service, service.db, { userId: user.id, until, client, ip })),
      user: publicUser(user),
    }
  })

  serve('POST /auth/guest', async ({ client, ip }) => {
    const userId = `guest-${random(20)}`
    await service.networks.check(userId, ip)
    const { token } = await openSession(service, service.db, { userId, guest: true, client, ip })
    return { token, user: { id: userId, email: '', name: '', picture: '' } }
  })
}
