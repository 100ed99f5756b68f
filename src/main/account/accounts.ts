import { isAllowedAccountRequest } from '../../shared/account/allowed-requests.ts'
import { type IdleSession, parseIdleSession } from '../../shared/account/idle-timer.ts'
import { fetchServerStatus } from '../../shared/account/server-status.ts'
import { type AccountSession, parseAccountUser } from '../../shared/account/session.ts'
import { isTenantId, SignInError, type SignInOptions } from '../../shared/account/sign-in.ts'
import type { AccountState, SignInResult } from '../../shared/account/state.ts'
import { parseResponseBody } from '../../shared/cloud/responses.ts'
import { t } from '../../shared/i18n/index.ts'
import { AccountList, MAX_ACCOUNTS } from './account-list.ts'
import type { AccountsFile } from './accounts-file.ts'
import { type BrowserSignIn, signInWithBrowser } from './browser-sign-in.ts'
import { ProfilePictures } from './profile-pictures.ts'

/** Functions that save, close and update the open windows when the account changes. */
export interface AccountWindows {
  /** Saves all work, and asks the user if that fails. Returns false if the user wants to keep the windows open. */
  saveAllTabsBeforeClosing(): Promise<boolean>
  /**
   * Asks the user whether to log out although the server can't be reached. Their files open again only after a log-in,
   * which needs the server.
   */
  confirmOfflineLogOut(server: string): Promise<boolean>
  /** Saves and closes the files of the previous account. */
  saveAndCloseAllTabs(): Promise<unknown>
  /** Reloads the start page in all windows, because it still lists the previous user's files. */
  reloadHome(): Promise<unknown>
}

/**
 * Why a session ended: the user logged out here or elsewhere, was inactive for too long, deleted the account, or lost
 * the session for another reason.
 */
export type SessionEnding = 'left' | 'left-elsewhere' | 'idle' | 'lost' | 'deleted'

export interface AccountsParts {
  server: string
  file: AccountsFile
  windows: AccountWindows
  userAgent: string
  openBrowser: BrowserSignIn['openBrowser']
  fetch: BrowserSignIn['fetch']
  /** Called when the account state has changed. */
  stateChanged(state: AccountState): void
  /** Called when another session has become current, or none is left. */
  sessionChanged(session: AccountSession | null, ending: SessionEnding): void
  /** Called when an account was deleted, here or elsewhere. Its user can't log in again. */
  accountDeleted(userId: string): void
}

export type SwitchResult = 'switched' | 'same' | 'stayed' | 'unknown' | 'full'

const REQUEST_TIMEOUT = 20_000
const ME_TIMEOUT = 10_000
/** How long a log-out waits to find out whether the server can be reached, in ms. */
const HEALTH_TIMEOUT = 3000

/**
 * The accounts signed in at one server. Changes run one after another, so that none starts while windows are still
 * closing the previous account's files.
 */
export class Accounts {
  #list = new AccountList()
  #loading: Promise<void> | null = null
  #isLoaded = false
  #signIn: AbortController | null = null
  #logInAddress: string | null = null
  #queue: Promise<unknown> = Promise.resolve()
  #token: string | null = null
  readonly #pictures: ProfilePictures

  constructor(private readonly parts: AccountsParts) {
    this.#pictures = new ProfilePictures(parts.fetch, () => this.#emitState())
  }

  get state(): AccountState {
    const view = ({ user }: AccountSession) => ({
      ...user,
      picture: this.#pictures.getOrLoadDataUrl(user.picture),
    })
    const { current } = this.#list
    return {
      loading: !this.#isLoaded,
      user: current && view(current),
      accounts: this.#list.all().map(view),
      signingIn: this.#signIn !== null,
      ...(this.#signIn && this.#logInAddress && { logInAddress: this.#logInAddress }),
      server: this.parts.server,
      ...(this.parts.file.notKept && { notKept: true }),
    }
  }

  get session(): AccountSession | null {
    return this.#list.current
  }

  #emitState(): void {
    this.parts.stateChanged(this.state)
  }

  load(): Promise<void> {
    this.#loading ??= this.parts.file
      .read()
      .catch(() => new AccountList())
      .then((list) => {
        this.#list = list
        this.#isLoaded = true
        this.#notifyListeners()
      })
    return this.#loading
  }

  #runInTurn<T>(run: () => Promise<T>): Promise<T> {
    const result = this.#queue.then(() => this.load()).then(run)
    this.#queue = result.catch(() => {})
    return result
  }

  #notifyListeners(ending: SessionEnding = 'lost'): void {
    const session = this.#list.current
    this.#emitState()
    if (this.#token === (session?.token ?? null)) return
    this.#token = session?.token ?? null
    this.parts.sessionChanged(session, ending)
  }

  /**
   * Saves the account list and notifies listeners. Doesn't wait for the key store, which may be asking the user for
   * access.
   */
  #saveAndNotify(ending?: SessionEnding): void {
    const { file } = this.parts
    const saving = file.save(this.#list)
    const { notKept } = file
    this.#notifyListeners(ending)
    void saving.then(() => file.notKept !== notKept && this.#emitState())
  }

  /**
   * Logs in through the browser. `beforeChange` is called before the new session is used; if it returns false, the
   * session is ended again.
   */
  async signIn(
    requested: { tenant?: unknown; method?: unknown; isNew?: unknown } = {},
    beforeChange: () => Promise<boolean> = async () => true,
  ): Promise<SignInResult> {
    const fail = (error: SignInError['code'], message: string): SignInResult => ({
      ok: false,
      error,
      message,
      state: this.state,
    })
    const options: SignInOptions = { isNew: requested.isNew === true }
    if (typeof requested.tenant === 'string') options.tenant = requested.tenant
    if (requested.method === 'google' || requested.method === 'sso') options.method = requested.method
    if (options.tenant !== undefined && !isTenantId(options.tenant))
      return fail('failed', t("Not an organization's single sign-on."))
    this.#signIn?.abort()
    const own = new AbortController()
    this.#signIn = own
    this.#logInAddress = null
    this.#emitState()
    const end = () => {
      if (this.#signIn === own) this.#signIn = null
    }
    try {
      const { server, openBrowser } = this.parts
      const session = await signInWithBrowser({
        ...options,
        server,
        openBrowser: (address) => {
          this.#logInAddress = address
          this.#emitState()
          openBrowser(address)
        },
        signal: own.signal,
        fetch: (address, request) => this.#send(address, request),
      })
      end()
      if (!(await beforeChange())) {
        this.#endSessionAtServer(session)
        throw new SignInError('failed', t('Log out first.'))
      }
      if ((await this.#addSession(session)) === 'full')
        throw new SignInError(
          'failed',
          t('You can be signed in to {n} accounts at most. Sign out of one first.', { n: MAX_ACCOUNTS }),
        )
      return { ok: true, state: this.state }
    } catch (error) {
      end()
      this.#emitState()
      return fail(error instanceof SignInError ? error.code : 'failed', (error as Error).message)
    }
  }

  cancelSignIn(): AccountState {
    this.#signIn?.abort()
    this.#signIn = null
    this.#emitState()
    return this.state
  }

  #addSession(session: AccountSession): Promise<SwitchResult> {
    const { id } = session.user
    return this.#runInTurn(async () => {
      const { current } = this.#list
      if (!this.#list.has(id) && this.#list.isFull) return 'full'
      this.parts.file.removeUndecryptedEntries(id)
      const isOther = current !== null && current.user.id !== id
      const isStaying = isOther && !(await this.parts.windows.saveAllTabsBeforeClosing())
      if (isOther && !isStaying) await this.parts.windows.saveAndCloseAllTabs()
      this.#list.addOrReplace(session)
      if (!isStaying) this.#list.select(id)
      this.#saveAndNotify()
      if (isOther && !isStaying) await this.parts.windows.reloadHome()
      return isStaying ? 'stayed' : isOther || current === null ? 'switched' : 'same'
    })
  }

  switchTo(userId: string): Promise<SwitchResult> {
    return this.#runInTurn(async () => {
      const { windows } = this.parts
      const { current } = this.#list
      if (!this.#list.has(userId)) return 'unknown'
      if (current?.user.id === userId) return 'same'
      if (current && !(await windows.saveAllTabsBeforeClosing())) return 'stayed'
      if (current) await windows.saveAndCloseAllTabs()
      this.#list.select(userId)
      this.#saveAndNotify()
      await windows.reloadHome()
      return 'switched'
    })
  }

  /**
   * Saves all work before a log-out. Returns false if the user wants to stay logged in. If the server can't be reached,
   * the user is asked first, because files open again only after a log-in.
   */
  async #prepareLogOut(): Promise<boolean> {
    const { windows, server } = this.parts
    const { ok } = await fetchServerStatus(server, HEALTH_TIMEOUT)
    return (ok === true || (await windows.confirmOfflineLogOut(server))) && windows.saveAllTabsBeforeClosing()
  }

  signOut(): Promise<AccountState> {
    return this.#runInTurn(async () => {
      const { current } = this.#list
      if (current && (await this.#prepareLogOut())) await this.#removeSessions([current])
      return this.state
    })
  }

  signOutAll(): Promise<AccountState> {
    return this.#runInTurn(async () => {
      if (this.#list.current && !(await this.#prepareLogOut())) return this.state
      this.parts.file.removeUndecryptedEntries()
      await this.#removeSessions(this.#list.all())
      return this.state
    })
  }

  /**
   * Removes sessions and closes the files of the current one. All work must have been saved before. Notifies the server
   * if it can be reached.
   */
  async #removeSessions(sessions: readonly AccountSession[], ending: SessionEnding = 'left'): Promise<void> {
    const { windows, file } = this.parts
    const wasCurrent = this.#list.current
    const isLeaving = sessions.some((each) => each === wasCurrent)
    if (isLeaving) await windows.saveAndCloseAllTabs()
    for (const session of sessions) {
      file.removeUndecryptedEntries(session.user.id)
      this.#list.remove(session.user.id)
      if (ending === 'left') this.#endSessionAtServer(session)
    }
    this.#saveAndNotify(ending)
    if (isLeaving && this.#list.current) await windows.reloadHome()
  }

  #endSessionAtServer(session: AccountSession): void {
    void this.#ask(session, 'DELETE', '/me/sessions/current', undefined, ME_TIMEOUT).catch(() => {})
  }

  /**
   * Removes a session that the server has ended. If work can't be saved and the user keeps the windows open, the
   * session stays for now.
   */
  removeEndedSession(token: string, ending: Exclude<SessionEnding, 'left'> = 'lost'): Promise<void> {
    return this.#runInTurn(async () => {
      const session = this.#list.all().find((each) => each.token === token)
      if (!session) return
      if (session === this.#list.current && !(await this.parts.windows.saveAllTabsBeforeClosing())) return
      if (ending === 'deleted') this.parts.accountDeleted(session.user.id)
      await this.#removeSessions([session], ending)
    })
  }

  #send(address: URL, { headers, ...request }: RequestInit): Promise<Response> {
    const { userAgent } = this.parts
    return this.parts.fetch(address, {
      ...request,
      headers: { ...(headers as object), 'user-agent': userAgent },
    })
  }

  #ask(
    session: AccountSession,
    method: string,
    path: string,
    body: unknown,
    timeout: number,
  ): Promise<Response> {
    return this.#send(new URL(path, session.server), {
      method,
      signal: AbortSignal.timeout(timeout),
      headers: {
        authorization: `Bearer ${session.token}`,
        ...(body !== undefined && { 'content-type': 'application/json' }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
  }

  /** Sends a request to the server for a settings page. The page never receives the session's token. */
  async request({ method, path, body }: { method: unknown; path: unknown; body?: unknown }): Promise<{
    status: number
    body: unknown
  }> {
    if (!isAllowedAccountRequest(method, path)) throw new Error(`not an account path: ${path}`)
    const session = this.#list.current
    if (!session) return { status: 401, body: { error: t('Log in first') } }
    let answer: Response
    let told: unknown
    try {
      answer = await this.#ask(session, method as string, path as string, body, REQUEST_TIMEOUT)
      told = await parseResponseBody(answer)
    } catch {
      return { status: 0, body: { error: t("You're offline") } }
    }
    if (answer.status === 401) this.#refused(session, told)
    else if (answer.ok && method === 'DELETE' && path === '/me') {
      // call this directly, because `removeEndedSession` does nothing if the session has already ended
      this.parts.accountDeleted(session.user.id)
      void this.removeEndedSession(session.token, 'deleted')
    } else if (answer.ok && method === 'PATCH' && path === '/me/profile') this.#update(session.token, told)
    return { status: answer.status, body: told }
  }

  #refused({ token }: AccountSession, body: unknown): void {
    const { code } = (body ?? {}) as { code?: unknown }
    // `login_required` means that the request needs an account, not that the session has ended
    if (code !== 'login_required') void this.removeEndedSession(token, toSessionEnding(code))
  }

  /** Ends the current session at the server, with inactivity as the reason. */
  async endIdleSession(): Promise<void> {
    const session = this.#list.current
    if (session) await this.#ask(session, 'DELETE', '/me/sessions/current?reason=idle', undefined, ME_TIMEOUT)
  }

  /**
   * Updates the current user's profile from the server, and returns when the session ends for inactivity. Null if the
   * request failed.
   */
  async refreshCurrentSession(): Promise<IdleSession | null> {
    const session = this.#list.current
    const answer =
      session && (await this.#ask(session, 'GET', '/me', undefined, ME_TIMEOUT).catch(() => null))
    const body = answer && (await parseResponseBody(answer).catch(() => null))
    if (!session || !answer || !body) return null
    if (answer.status === 401) this.#refused(session, body)
    if (!answer.ok) return null
    this.#update(session.token, body)
    return parseIdleSession((body as { session?: unknown }).session)
  }

  #update(token: string, body: unknown): void {
    const user = parseAccountUser(body)
    const session = this.#list.all().find((each) => each.token === token)
    if (!user || session?.user.id !== user.id || JSON.stringify(user) === JSON.stringify(session.user)) return
    this.#list.addOrReplace({ ...session, user })
    this.#saveAndNotify()
  }
}

/** Converts the server's error code to the reason why a session ended. */
export function toSessionEnding(code: unknown): Exclude<SessionEnding, 'left'> {
  const endings = { idle_timeout: 'idle', account_deleted: 'deleted', logged_out: 'left-elsewhere' } as const
  return endings[code as keyof typeof endings] ?? 'lost'
}
