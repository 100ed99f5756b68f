import { createHash } from 'node:crypto'
import type { SignInErrorCode } from '../../src/shared/cloud/errors.ts'
import { LIFETIMES, TRIES } from '../../src/shared/cloud/limits.ts'
import type { Query } from '../../src/shared/cloud/routes.ts'
import { makeCode, takeCode } from '../accounts/codes.ts'
import { openSession, suspended } from '../accounts/sessions.ts'
import { createUser, publicUser, type UserRow, userByEmail, userById } from '../accounts/users.ts'
import { countTry, forgetTries } from '../counting.ts'
import { DbError } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { hashPassword, passwordFits, random } from '../secrets.ts'
import type { Service } from '../service.ts'
import { isLoopback } from '../settings.ts'
import type { Group, PageAnswer } from './serve.ts'
import { signInPage, signUpPage } from './sign-in-pages.ts'

/** How a sign-in began, and so where it goes back to. */
type Flow = Query<'GET /auth/login'>

/** Pages that lead to a code, and what the application trades it for. */
export const registerSignIn: Group = (serve, service) => {
  serve('GET /auth/login', async ({ query, languages }) => {
    const cancel = wayBack(service, query, { error: 'access_denied' })
    return { html: (query.show === 'sign-up' ? signUpPage : signInPage)(languages, query, cancel) }
  })

  serve('POST /auth/password', async ({ query, body, ip, languages }) => {
    const cancel = wayBack(service, query, { error: 'access_denied' })
    const account = `account:${body.email.toLowerCase()}`
    const { each, all, window } = TRIES.password
    await countTry(service, `${account} from ${ip}`, 'password', each, window)
    await countTry(service, account, 'password', all, window)
    const user = await userByEmail(service.db, body.email)
    if (!(await passwordFits(body.password, user?.password)) || !user)
      return {
        status: 403,
        html: signInPage(languages, query, cancel, {
          email: body.email,
          wrong: 'Email or password isn’t right.',
        }),
      }
    await forgetTries(service, `${account} from ${ip}`, 'password')
    return finish(service, query, user)
  })

  serve('POST /auth/sign-up', async ({ query, body, languages }) => {
    const cancel = wayBack(service, query, { error: 'access_denied' })
    const again = (wrong: string) => ({
      status: 403,
      html: signUpPage(languages, query, cancel, { email: body.email, name: body.name, wrong }),
    })
    const setup = body.setup?.trim()
    const operator = Boolean(setup) && setup === service.setupCode
    if (setup && !operator) return again('The set-up code isn’t right.')
    if (!operator && !isLoopback(service.settings.host))
      return goBack(service, query, { error: 'signup_closed' })
    const { email, name } = body
    const password = await hashPassword(body.password)
    // taken before the account is stored: it makes one operator, however many ask at once
    if (operator) service.setupCode = null
    try {
      const user = await createUser(service, service.db, {
        email,
        name,
        provider: 'password',
        password,
        operator,
        confirmed: true,
      })
      return finish(service, query, user)
    } catch (error) {
      if (operator) service.setupCode = setup ?? null
      if (!(error instanceof DbError) || error.kind !== 'unique') throw error
      return again('That account couldn’t be made. If the address has one already, log in.')
    }
  })

  serve('POST /auth/token', async ({ body, client, ip }) => {
    const found = await takeCode<{ challenge: string }>(service, 'sign-in', body.code)
    const challenge = createHash('sha256').update(body.verifier).digest('base64url')
    const user =
      found?.userId && found.data.challenge === challenge && (await userById(service.db, found.userId))
    if (!user) throw new Refusal('invalid', 'This sign-in is out of date. Start again.', { field: 'code' })
    if (user.suspended_at !== null) throw suspended()
    return {
      ...(await openSession(service, service.db, { userId: user.id, client, ip })),
      user: publicUser(user),
    }
  })

  serve('POST /auth/guest', async ({ client, ip }) => {
    const userId = `guest-${random(20)}`
    const { token } = await openSession(service, service.db, { userId, guest: true, client, ip })
    return { token, user: { id: userId, email: '', name: '', picture: '' } }
  })
}

/** Signed in: back to where it began, with a code that only who began it can use. */
export async function finish(service: Service, flow: Flow, user: UserRow): Promise<PageAnswer> {
  if (user.suspended_at !== null) return goBack(service, flow, { error: 'account_suspended' })
  const data = { challenge: flow.challenge }
  const code = await makeCode(service, service.db, 'sign-in', { userId: user.id, data, life: LIFETIMES.code })
  return goBack(service, flow, { code })
}

type Outcome = { code: string } | { error: SignInErrorCode }

const goBack = (service: Service, flow: Flow, outcome: Outcome): PageAnswer => ({
  redirect: wayBack(service, flow, outcome),
})

/** The address that ends a sign-in: this computer, the application's link, or a page of ours. Nowhere else. */
export function wayBack(service: Service, flow: Flow, outcome: Outcome): string {
  const values = { ...outcome, state: flow.state }
  const targets = [flow.port, flow.callback, flow.return].filter(Boolean)
  if (targets.length === 1) {
    if (flow.port && Number(flow.port) < 65536)
      return `http://127.0.0.1:${flow.port}/callback?${new URLSearchParams(values)}`
    if (flow.callback) return `${flow.callback}://auth/callback?${new URLSearchParams(values)}`
    if (flow.return && URL.canParse(flow.return)) {
      const url = new URL(flow.return)
      if ([service.origin, ...service.settings.returns].includes(url.origin)) {
        for (const [name, value] of Object.entries(values)) url.searchParams.set(`auth_${name}`, value)
        return url.href
      }
    }
  }
  throw new Refusal('invalid', 'This sign-in link isn’t complete. Start again from Mirelo.')
}
