import type { SignInErrorCode } from '../cloud/errors.ts'
import { randomLettersAndDigits } from '../cloud/keys.ts'
import { t } from '../i18n/index.ts'
import { type AccountSession, parseAccountUser } from './session.ts'

export class SignInError extends Error {
  override readonly name = 'SignInError'

  constructor(
    readonly code: 'cancelled' | 'failed' | 'timeout',
    message: string,
  ) {
    super(message)
  }
}

const ERRORS: Record<SignInErrorCode, () => string> = {
  access_denied: () => t('Sign-in was cancelled.'),
  signup_closed: () => t('This server takes no new accounts.'),
  account_suspended: () => t('Your account is suspended.'),
  sso_required: () => t('Your organization asks you to log in with its single sign-on.'),
  saml_invalid: () => t('Your organization’s single sign-on didn’t confirm who you are.'),
  email_unconfirmed: () => t('Confirm your email address first, then log in.'),
  network_restricted: () => t('Your organization doesn’t allow logging in from this network.'),
}

/** Returns the message for the server's error code, or null if the code is unknown. */
export const signInErrorMessage = (code: string | null): string | null =>
  code !== null && Object.hasOwn(ERRORS, code) ? ERRORS[code as SignInErrorCode]() : null

/** Whether a message explains a known log-in problem. Messages of other errors are too technical for users. */
export const isSignInErrorMessage = (text: string): boolean =>
  Object.values(ERRORS).some((each) => each() === text)

/** Returns the error for a log-in that ended without a log-in code. `error` is the reason that the server gave. */
export function redirectError(error: string | null): SignInError {
  const code = error === 'access_denied' ? 'cancelled' : 'failed'
  return new SignInError(code, signInErrorMessage(error) ?? (error || 'no code'))
}

const TENANT_ID = /^[\w-]{1,64}$/
export const isTenantId = (value: unknown): value is string =>
  typeof value === 'string' && TENANT_ID.test(value)

/** Texts of the confirmation dialog that is shown when a link starts a log-in. */
export const SIGN_IN_BY_LINK_TEXTS = {
  title: 'Log in with SSO?',
  detail: 'A link wants to log you in to Mirelo. Log in only if you came from your organization’s own page.',
  action: 'Log in',
} as const

export interface SignInOptions {
  /** Id of an organisation, to log in with its single sign-on. */
  tenant?: string
  method?: 'google' | 'sso'
  /** Whether to show the sign-up page first, for users without an account. */
  isNew?: boolean
}

/**
 * Random values that protect a log-in. The server sends `state` back, so that its response can be matched to this
 * log-in. `verifier` proves that this program started the log-in. The log-in page only gets its hash, `challenge`.
 */
export interface SignInSecrets {
  state: string
  verifier: string
  challenge: string
}

const STATE = 32
const VERIFIER = 64

export async function createSignInSecrets(): Promise<SignInSecrets> {
  const random = (length: number) => randomLettersAndDigits(length, (bytes) => crypto.getRandomValues(bytes))
  const verifier = random(VERIFIER)
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(verifier))
  const base64 = btoa(String.fromCharCode(...new Uint8Array(digest)))
  const challenge = base64.replace(/\+/g, '-').replace(/\//g, '_').replace(/=+$/, '')
  return { state: random(STATE), verifier, challenge }
}

/**
 * Returns the URL of the server's log-in page. `redirectTarget` is where the browser goes after the log-in: to a port
 * on this device or to a web page.
 */
export function createLoginUrl(
  server: string,
  redirectTarget: { port: string } | { return: string },
  { state, challenge }: SignInSecrets,
  { tenant, method, isNew }: SignInOptions = {},
): string {
  if (tenant !== undefined && !isTenantId(tenant)) throw new SignInError('failed', 'not a tenant id')
  const address = new URL('/auth/login', server)
  const who = tenant === undefined ? (method ? { method } : {}) : { tenant }
  const page = isNew ? { show: 'sign-up' } : {}
  for (const [name, value] of Object.entries({ ...redirectTarget, state, challenge, ...who, ...page }))
    address.searchParams.set(name, value)
  return String(address)
}

/** Exchanges the code from the log-in page for a session. */
export async function exchangeCodeForSession(
  server: string,
  code: string,
  verifier: string,
  sendRequest: (address: URL, request: RequestInit) => Promise<Response>,
): Promise<AccountSession> {
  const answer = await sendRequest(new URL('/auth/token', server), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ code, verifier }),
  })
  if (!answer.ok) {
    const { code = null } = ((await answer.json().catch(() => null)) ?? {}) as { code?: string }
    throw new SignInError('failed', signInErrorMessage(code) ?? `token exchange ${answer.status}`)
  }
  const { token, expiresAt, user } = ((await answer.json().catch(() => null)) ?? {}) as Record<
    string,
    unknown
  >
  const person = parseAccountUser(user)
  const isWhole =
    typeof token === 'string' && token && typeof expiresAt === 'number' && expiresAt > Date.now()
  if (!isWhole || !person) throw new SignInError('failed', t('The server gave no session. Try again.'))
  return { server, token, expiresAt, user: person }
}
