import type { SignInErrorCode } from '../../src/shared/cloud/errors.ts'
import { createCode, redeemCode } from '../accounts/one-time-codes.ts'
import { maySignUp } from '../accounts/server-settings.ts'
import { createUser, type UserRow, userByEmail } from '../accounts/users.ts'
import { firstRow } from '../engines/db.ts'
import type { ProviderIdentity } from '../engines/identity-provider.ts'
import { Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'
import type { PageResponse, RouteGroup } from './checked-routes.ts'
import { continueSignIn, redirectBack, type SignInParameters } from './sign-in-flow.ts'

/** Time to log in at the identity provider, in ms. The application waits for the same time. */
const LOGIN_TIME_MS = 10 * 60 * 1000

interface PendingLogin {
  flow: SignInParameters
  nonce: string
  verifier: string
}

const callbackUrlOf = (service: Service) => `${service.origin}/auth/oidc`

/**
 * Redirects the user to the external identity provider. The data that is needed to check its response is stored until
 * the user returns.
 */
export async function redirectToProvider(service: Service, flow: SignInParameters): Promise<PageResponse> {
  if (!service.provider) throw providerUnavailableError()
  const away: PendingLogin = { flow, nonce: randomCharacters(32), verifier: randomCharacters(64) }
  const state = await createCode(service, service.db, 'provider', { data: away, life: LOGIN_TIME_MS })
  try {
    return { redirect: await service.provider.address({ ...away, state, back: callbackUrlOf(service) }) }
  } catch (error) {
    service.settings.printLine(`The sign-in provider failed: ${error}`)
    throw providerUnavailableError()
  }
}

const providerUnavailableError = () =>
  new Refusal('busy', 'That way to log in doesn’t answer. Try again in a moment.')

/** Registers the page to which the external identity provider sends users back. */
export const registerProviderCallback: RouteGroup = (serve, service) => {
  serve('GET /auth/oidc', async ({ query, near, languages }) => {
    const state = query.state ?? ''
    const away = (await redeemCode<PendingLogin>(service, 'provider', state))?.data
    if (!away || !service.provider)
      throw new Refusal('invalid', 'This sign-in is out of date. Start again from Mirelo.')
    if (query.error) return redirectBack(service, away.flow, { error: 'access_denied' })
    const answer = new URL(callbackUrlOf(service))
    answer.search = String(new URLSearchParams(query))
    const person = await service.provider
      .person({ ...away, state, back: callbackUrlOf(service) }, answer)
      .catch((error) => {
        service.settings.printLine(`The sign-in provider's answer failed: ${error}`)
        throw providerUnavailableError()
      })
    const user = await findOrCreateUser(service, person, near)
    if (typeof user === 'string') return redirectBack(service, away.flow, { error: user })
    return continueSignIn(service, away.flow, user, languages, { by: 'google' })
  })
}

/**
 * Returns the account of a user whom the identity provider has confirmed: the account that is linked to this identity,
 * one with the same email address, or a new one. Returns an error code if the user can't log in.
 */
async function findOrCreateUser(
  service: Service,
  identity: ProviderIdentity,
  isLocalRequest: boolean,
): Promise<UserRow | SignInErrorCode> {
  const { db } = service
  const { subject, email, name } = identity
  const known = await firstRow(
    db.all<UserRow>(`SELECT * FROM users WHERE provider = 'google' AND subject = $1`, [subject]),
  )
  if (known) return known
  if (!identity.confirmed) return 'email_unconfirmed'
  if (await userByEmail(db, email)) {
    // Link this identity only to an account that has a confirmed address and no other identity. Any other account may
    // belong to another person who had this address before.
    const [joined] = await db.all<UserRow>(
      `UPDATE users SET provider = 'google', subject = $2
       WHERE lower(email) = $1 AND subject IS NULL AND confirmed_at IS NOT NULL RETURNING *`,
      [email.toLowerCase(), subject],
    )
    return joined ?? 'email_unconfirmed'
  }
  if (!(await maySignUp(service, email, isLocalRequest))) return 'signup_closed'
  return createUser(service, db, { email, name, provider: 'google', subject, confirmed: true })
}
