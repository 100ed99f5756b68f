import type { SignInErrorCode } from '../../src/shared/cloud/errors.ts'
import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import type { Query } from '../../src/shared/cloud/routes.ts'
import { createCode } from '../accounts/one-time-codes.ts'
import type { UserRow } from '../accounts/users.ts'
import { Refusal } from '../refusal.ts'
import { requiredSignInMethod } from '../saml/tenants.ts'
import type { Service } from '../service.ts'
import type { PageResponse } from './checked-routes.ts'
import { renderTwoFactorPage, signInPageUrl } from './sign-in-pages.ts'

/** The parameters with which a sign-in was started. They say where to redirect the user afterwards. */
export type SignInParameters = Query<'GET /auth/login'>

/**
 * How a user has proved their identity: with a password, through the configured identity provider, or through an
 * organisation's single sign-on (SAML). `until` is the time at which single sign-on ends the session; null if it sets
 * no end.
 */
export type IdentityProof =
  { by: 'password' | 'google' } | { by: 'saml'; tenant: string; until: number | null }

/** Time in which a two-factor code must be entered, in ms */
const TWO_FACTOR_TIME_MS = 10 * 60 * 1000

/**
 * Continues a sign-in after the user has proved their identity. If their organisation requires another login method,
 * redirects them to it. If they use two-factor login, asks for the code.
 */
export async function continueSignIn(
  service: Service,
  flow: SignInParameters,
  user: UserRow,
  acceptLanguage: string,
  proof: IdentityProof,
): Promise<PageResponse> {
  if (user.suspended_at !== null) return redirectBack(service, flow, { error: 'account_suspended' })
  const asked = await requiredSignInMethod(service, user)
  if (asked && asked.by !== proof.by) {
    const { method: _, tenant: __, ...rest } = flow
    const way = asked.by === 'saml' ? { tenant: asked.tenant } : { method: asked.by }
    return { redirect: signInPageUrl('/auth/login', rest, way) }
  }
  const until = proof.by === 'saml' ? proof.until : null
  return user.two_factor === null
    ? completeSignIn(service, flow, user, until)
    : askForTwoFactorCode(service, flow, user, acceptLanguage, { until })
}

/** Returns the page that asks for a two-factor code. After a wrong code, `wrong` is the error message. */
export async function askForTwoFactorCode(
  service: Service,
  flow: SignInParameters,
  user: UserRow,
  acceptLanguage: string,
  { until, wrong }: { until: number | null; wrong?: string },
) {
  const code = { userId: user.id, data: { until }, life: TWO_FACTOR_TIME_MS }
  const pending = await createCode(service, service.db, 'second', code)
  const cancel = returnUrlOf(service, flow, { error: 'access_denied' })
  return { html: renderTwoFactorPage(acceptLanguage, flow, cancel, pending, wrong) }
}

/** Data that is stored with the code of a completed sign-in, until the client redeems it */
export interface SignInCodeData {
  challenge: string
  /** When the organisation's identity provider ends the session; null if it sets no end */
  until: number | null
}

/**
 * Redirects the user back to the client that has started the sign-in. The URL contains a code that only this client can
 * exchange for a session.
 */
export async function completeSignIn(
  service: Service,
  flow: SignInParameters,
  user: UserRow,
  sessionEndsAt: number | null,
): Promise<PageResponse> {
  const data: SignInCodeData = { challenge: flow.challenge, until: sessionEndsAt }
  const code = await createCode(service, service.db, 'sign-in', {
    userId: user.id,
    data,
    life: LIFETIMES.loginCode,
  })
  return redirectBack(service, flow, { code })
}

type SignInOutcome = { code: string } | { error: SignInErrorCode }

export const redirectBack = (
  service: Service,
  flow: SignInParameters,
  outcome: SignInOutcome,
): PageResponse => ({
  redirect: returnUrlOf(service, flow, outcome),
})

/**
 * Returns the URL to which a sign-in leads back: a port on the user's own device, a link that opens the application, or
 * a page of an allowed web build. Throws for all other targets, because the URL can contain the sign-in code.
 */
export function returnUrlOf(service: Service, flow: SignInParameters, outcome: SignInOutcome): string {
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
