import { isAllowedAccountRequest } from '../../shared/account/allowed-requests.ts'
import type { AccountCalls } from '../../shared/account/calls.ts'
import { type IdleSession, IdleTimer, parseIdleSession } from '../../shared/account/idle-timer.ts'
import { fetchServerStatus } from '../../shared/account/server-status.ts'
import { type AccountSession, parseAccountUser } from '../../shared/account/session.ts'
import {
  createLoginUrl,
  createSignInSecrets,
  exchangeCodeForSession,
  isTenantId,
  redirectError,
  SignInError,
  type SignInOptions,
} from '../../shared/account/sign-in.ts'
import type { AccountState, IdleNotice, SignInResult } from '../../shared/account/state.ts'
import { parseResponseBody } from '../../shared/cloud/responses.ts'
import { t } from '../../shared/i18n/index.ts'
import { deleteStoredFilesOf } from '../../store/page/index.ts'
import { webPageFor } from '../boot/web-version.ts'
import { storeBeforeLogIn } from './data-during-log-in.ts'
import {
  currentWebSession,
  endedByInactivity,
  endWebSession,
  onWebSession,
  saveWebSession,
  webGuest,
  webServer,
} from './web-session.ts'

type AskUser = () => Promise<boolean>
/**
 * Sets the function that asks the user whether a link may sign them in. The page calls this when it can show the
 * question.
 */
export let askBeforeSignIn: (ask: AskUser) => void
const askUser = new Promise<AskUser>((done) => {
  askBeforeSignIn = done
})

const PENDING_KEY = 'mirelo-sign-in'
const SIGN_IN_PARAMETERS = ['auth_code', 'auth_state', 'auth_error']

let hasGoogle = false
let logInMethodsLoaded: Promise<void> | null = null
/**
 * Requests the log-in methods that the server offers. Returns a promise only if no user is signed in, because signed-in
 * users needn't wait for the result.
 */
const loadLogInMethods = () => {
  logInMethodsLoaded ??= fetchServerStatus(webServer()).then(({ google }) => {
    hasGoogle = google === true
  })
  return currentWebSession() ? undefined : logInMethodsLoaded
}

const currentState = (): AccountState => {
  const user = currentWebSession()?.user ?? null
  return {
    loading: false,
    user,
    accounts: user ? [user] : [],
    signingIn: false,
    server: webServer() || null,
    google: hasGoogle,
    ...(!user && endedByInactivity() && { wentIdle: true }),
  }
}
const failureResult = (error: unknown): SignInResult => {
  const code = error instanceof SignInError ? error.code : 'failed'
  return { ok: false, error: code, message: (error as Error).message, state: currentState() }
}

/** Returns this page's URL without some of its query parameters. */
function currentUrlWithout(parameterNames: readonly string[]): URL {
  const address = new URL(location.href)
  for (const name of parameterNames) address.searchParams.delete(name)
  return address
}
const removeFromUrl = (names: readonly string[]) =>
  history.replaceState(history.state, '', currentUrlWithout(names))

/** Leaves this page for the server's log-in page. When the user comes back, `completeWebSignIn` handles the result. */
async function signIn({ tenant, method, isNew }: SignInOptions = {}): Promise<SignInResult> {
  if (tenant !== undefined && !isTenantId(tenant)) return failureResult(new Error('not a tenant id'))
  const proof = await createSignInSecrets()
  const { state, verifier } = proof
  sessionStorage.setItem(PENDING_KEY, JSON.stringify({ state, verifier }))
  const back = { return: currentUrlWithout([...SIGN_IN_PARAMETERS, 'sso']).href }
  const way = method === 'sso' ? method : 'google'
  // logging in with Google also creates new accounts, so the sign-up page is needed only if the server doesn't offer
  // Google
  const who = tenant === undefined ? { method: way, isNew: isNew && !hasGoogle } : { tenant }
  storeBeforeLogIn()
  location.assign(createLoginUrl(webServer(), back, proof, who as SignInOptions))
  return new Promise(() => {})
}

async function completeSignIn(): Promise<SignInResult | null> {
  if (typeof window === 'undefined') return null
  const { searchParams } = new URL(location.href)
  const tenant = searchParams.get('sso')
  if (tenant !== null) {
    removeFromUrl(['sso'])
    // ask the user first: any website can contain such a link, and it could log them in to an account that belongs to
    // the website's author. Links from identity providers always lead to the file list, so ignore the parameter on
    // other pages
    const isAskable = isTenantId(tenant) && webPageFor(new URL(location.href).search) === 'files'
    if (isAskable && (await (await askUser)())) return signIn({ tenant })
  }
  const [code, state, error] = SIGN_IN_PARAMETERS.map((name) => searchParams.get(name))
  if (!code && !error) return null
  removeFromUrl(SIGN_IN_PARAMETERS)
  const pending = JSON.parse(sessionStorage.getItem(PENDING_KEY) ?? 'null') as {
    state: string
    verifier: string
  } | null
  sessionStorage.removeItem(PENDING_KEY)
  if (error || !code) return failureResult(redirectError(error ?? null))
  if (!pending || state !== pending.state) return failureResult(new Error('state mismatch'))
  try {
    saveWebSession(
      await exchangeCodeForSession(webServer(), code, pending.verifier, (to, request) => fetch(to, request)),
    )
    return { ok: true, state: currentState() }
  } catch (reason) {
    return failureResult(reason)
  }
}

let completed: Promise<SignInResult | null> | null = null
/**
 * Completes a log-in after the server has sent the user back to this page. The code in the URL works only once, so all
 * callers receive the same result.
 */
export function completeWebSignIn(): Promise<SignInResult | null> {
  completed ??= completeSignIn()
  return completed
}

const idleListeners = new Set<(notice: IdleNotice) => void>()
const notifyIdle = (notice: IdleNotice) => {
  for (const listener of [...idleListeners]) listener(notice)
}

async function sendRequest(session: AccountSession, method: string, path: string, body?: unknown) {
  const answer = await fetch(new URL(path, session.server), {
    method,
    headers: {
      authorization: `Bearer ${session.token}`,
      ...(body !== undefined && { 'content-type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  return { status: answer.status, ok: answer.ok, body: await parseResponseBody(answer) }
}

/**
 * Ends a session after the server has refused it. The code "login_required" is an exception: it only means that a guest
 * needs an account for this request, so the guest session continues.
 */
function endRejectedSession(session: AccountSession, responseBody: unknown): void {
  const { code } = (responseBody ?? {}) as { code?: unknown }
  if (code === 'login_required' || currentWebSession()?.token !== session.token) return
  endWebSession(code === 'idle_timeout')
  if (code === 'idle_timeout') notifyIdle({ state: 'logged-out' })
}

async function request({ method, path, body }: Parameters<AccountCalls['request']>[0]) {
  if (!isAllowedAccountRequest(method, path)) throw new Error('not an account path')
  const session = currentWebSession()
  if (!session) return { status: 401, body: { error: t('Log in first') } }
  const answer = await sendRequest(session, method, path, body).catch(() => null)
  if (!answer) return { status: 0, body: { error: t("You're offline") } }
  const { status } = answer
  if (status === 401) endRejectedSession(session, answer.body)
  else if (answer.ok && method === 'DELETE' && path === '/me') {
    endWebSession()
    // delete the files that this browser stores for the deleted account, because they can't be opened any more
    deleteStoredFilesOf(session.user.id)
  } else if (answer.ok && method === 'PATCH' && path === '/me/profile') {
    const user = parseAccountUser(answer.body)
    const current = currentWebSession()
    if (user && current?.token === session.token) saveWebSession({ ...current, user })
  }
  return { status, body: answer.body }
}

/**
 * Requests the time at which the session will end because of inactivity. Returns "unknown" if the server doesn't
 * respond.
 */
async function requestIdleSession(method: string, path: string): Promise<IdleSession | 'unknown'> {
  const session = currentWebSession()
  const answer = session && (await sendRequest(session, method, path).catch(() => null))
  if (!session || !answer) return 'unknown'
  if (answer.status === 401) endRejectedSession(session, answer.body)
  const facts = path === '/me' ? (answer.body as { session?: unknown } | null)?.session : answer.body
  return (answer.ok && parseIdleSession(facts)) || 'unknown'
}

let idleTimer: IdleTimer | null = null
/** Token of the session for which the timer is running. */
let timedToken: string | null = null

function startIdleTimer(): IdleTimer {
  if (idleTimer) return idleTimer
  const own = new IdleTimer({
    now: Date.now,
    after(ms, run) {
      const timeout = setTimeout(run, ms)
      return () => clearTimeout(timeout)
    },
    async postActive() {
      const facts = await requestIdleSession('POST', '/me/sessions/active')
      return facts === 'unknown' ? null : facts
    },
    fetchSession: () => requestIdleSession('GET', '/me'),
    async endSession() {
      const session = currentWebSession()
      if (session) await sendRequest(session, 'DELETE', '/me/sessions/current?reason=idle')
    },
    signOut: () => endWebSession(true),
    notify: notifyIdle,
  })
  idleTimer = own
  for (const name of ['pointerdown', 'keydown', 'wheel'])
    window.addEventListener(name, () => own.handleUserInput(), { capture: true, passive: true })
  const follow = async () => {
    const token = currentWebSession()?.token ?? null
    if (token === timedToken) return
    timedToken = token
    if (token === null) return own.stop()
    own.start(null)
    const facts = await requestIdleSession('GET', '/me')
    if (timedToken === token && facts !== 'unknown') own.start(facts)
  }
  onWebSession(() => void follow())
  void follow()
  return own
}

/** The account calls of a plain browser, without the desktop application. */
export const webAccount: AccountCalls = {
  async get() {
    await loadLogInMethods()
    return currentState()
  },
  signIn,
  cancelSignIn: async () => currentState(),
  async signOut() {
    const session = currentWebSession()
    endWebSession()
    if (session) void sendRequest(session, 'DELETE', '/me/sessions/current').catch(() => {})
    return currentState()
  },
  onChanged: (listener) => onWebSession(() => listener(currentState())),
  async staySignedIn() {
    await startIdleTimer().staySignedIn()
    return currentState()
  },
  onIdle(listener) {
    idleListeners.add(listener)
    startIdleTimer()
    return () => void idleListeners.delete(listener)
  },
  request,
}

interface SessionReceiver {
  setSession(session: unknown): Promise<unknown>
}

/**
 * Sends the session of the signed-in user to the page's store, now and after each change. If no user is signed in and
 * the page shows a shared file, sends the guest session instead.
 */
export function syncSessionToStore(store: SessionReceiver, fileKey?: string): () => void {
  const hand = () => {
    const person = currentWebSession()
    const session = person ?? (fileKey ? webGuest() : null)
    const given = session && {
      server: session.server,
      token: session.token,
      userId: session.user.id,
      ...(!person && { isGuest: true }),
    }
    store.setSession(given).catch((error) => console.warn('[multiplayer]', error))
  }
  hand()
  return onWebSession(hand)
}
