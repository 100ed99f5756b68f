import type { SignInErrorCode } from '../../src/shared/cloud/errors.ts'
import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import type { Query } from '../../src/shared/cloud/routes.ts'
import { makeCode } from '../accounts/codes.ts'
import type { UserRow } from '../accounts/users.ts'
import { Refusal } from '../refusal.ts'
import { methodAsked } from '../saml/tenants.ts'
import type { Service } from '../service.ts'
import type { PageAnswer } from './serve.ts'
import { flowAddress, secondPage } from './sign-in-pages.ts'

/** How a sign-in began, and so where it goes back to. */
export type Flow = Query<'GET /auth/login'>

/** What somebody proved who they are by. */
export type Proof = { by: 'password' | 'google' } | { by: 'saml'; tenant: string; until: number | null }

/** ms to find the second factor. */
const SECOND = 10 * 60 * 1000

/**
 * Somebody proved who they are by one thing. Where their organisation asks for another they go on to that, and the
 * second factor follows where they have one.
 */
export async function finish(
  service: Service,
  flow: Flow,
  user: UserRow,
  languages: string,
  proof: Proof,
): Promise<PageAnswer> {
  if (user.suspended_at !== null) return goBack(service, flow, { error: 'account_suspended' })
  const asked = await methodAsked(service, user)
  if (asked && asked.by !== proof.by) {
    const { method: _, tenant: __, ...rest } = flow
    const way = asked.by === 'saml' ? { tenant: asked.tenant } : { method: asked.by }
    return { redirect: flowAddress('/auth/login', rest, way) }
  }
  const until = proof.by === 'saml' ? proof.until : null
  return user.two_factor === null
    ? signedIn(service, flow, user, until)
    : askSecond(service, flow, user, languages, { until })
}

/** Asks for the second factor, again where `wrong` says why. */
export async function askSecond(
  service: Service,
  flow: Flow,
  user: UserRow,
  languages: string,
  { until, wrong }: { until: number | null; wrong?: string },
) {
  const code = { userId: user.id, data: { until }, life: SECOND }
  const pending = await makeCode(service, service.db, 'second', code)
  const cancel = wayBack(service, flow, { error: 'access_denied' })
  return { html: secondPage(languages, flow, cancel, pending, wrong) }
}

/** What the code of a sign-in stands for, beside whose it is. */
export interface SignedIn {
  challenge: string
  /** When whoever vouched for them ends the session; null where nobody does. */
  until: number | null
}

/** Back to where it began, with a code that only who began it can use. */
export async function signedIn(
  service: Service,
  flow: Flow,
  user: UserRow,
  until: number | null,
): Promise<PageAnswer> {
  const data: SignedIn = { challenge: flow.challenge, until }
  const code = await makeCode(service, service.db, 'sign-in', { userId: user.id, data, life: LIFETIMES.code })
  return goBack(service, flow, { code })
}

type Outcome = { code: string } | { error: SignInErrorCode }

export const goBack = (service: Service, flow: Flow, outcome: Outcome): PageAnswer => ({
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
