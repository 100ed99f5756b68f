import { switchDraftsToUser } from '../../shared/account/drafts.ts'
import { IdleTimer, parseIdleSession } from '../../shared/account/idle-timer.ts'
import { fetchServerStatus } from '../../shared/account/server-status.ts'
import type { AccountSession } from '../../shared/account/session.ts'
import type { AccountResponse, AccountState, IdleNotice, SignInResult } from '../../shared/account/state.ts'
import { groupBy } from '../../shared/group-by.ts'
import { t } from '../../shared/i18n/index.ts'
import { Emitter } from '../../shared/store/index.ts'
import type { DataFolder } from '../data-folder.ts'
import type { Platform } from '../platform/types.ts'
import { chooseAllowedServer, type DesktopPolicy, mergePolicySources } from '../settings/policy.ts'
import type { Settings } from '../settings/settings.ts'
import type { StoreHost } from '../store-host.ts'
import { Accounts, type AccountWindows, type SessionEnding, toSessionEnding } from './accounts.ts'
import { AccountsFile } from './accounts-file.ts'

const SIGNED_OUT: AccountState = { loading: false, user: null, accounts: [], signingIn: false, server: null }

interface AccountNeeds {
  platform: Platform
  data: DataFolder
  settings: Settings
  store: StoreHost
}
interface SignInRequest {
  tenant?: unknown
  method?: unknown
  isNew?: unknown
}
/** Timeout for asking a server which accounts were deleted, in ms. */
const DELETED_ACCOUNTS_TIMEOUT = 10_000
/** Maximum number of accounts in one request about deleted accounts. */
const MAX_ACCOUNTS_PER_REQUEST = 100
/** Used while no window is open: there is no work to save and no page to update. */
const NO_WINDOWS: AccountWindows = {
  saveAllTabsBeforeClosing: async () => true,
  confirmOfflineLogOut: async () => true,
  saveAndCloseAllTabs: async () => {},
  reloadHome: async () => {},
}

/** The cloud server that this installation is connected to, if any, and the accounts signed in there. */
export class Account {
  /** Emits when the current session or the connected server has changed. */
  readonly sessionChanges = new Emitter<void>()
  /** Emits the account state that pages show, whenever it changes. */
  readonly changes = new Emitter<AccountState>()
  readonly idleNotices = new Emitter<IdleNotice>()
  /** Emits the preferences that a page has just saved for the account. */
  readonly prefsSaved = new Emitter<Record<string, unknown>>()
  /** Saves, closes and updates windows when the account changes. Set by the service that opens windows. */
  windows = NO_WINDOWS
  #needs: AccountNeeds
  #policy: DesktopPolicy = mergePolicySources([])
  #accounts: Accounts | null = null
  /** Accounts of the server that the user is switching to. Only set while the log-in there is running. */
  #newServerAccounts: Accounts | null = null
  /** URL of the connected server. Another server replaces it only after a successful log-in there. */
  #server: string | null = null
  #idle: IdleTimer
  /** Whether the last session ended because the user was inactive. */
  #wentIdle = false
  #google = false
  /**
   * Ids of deleted accounts whose local files must still be released, so that they open without an account. Stored in
   * the settings, so that the next start can repeat a release that has failed.
   */
  #accountsToRelease: Set<string>
  /** Ids of accounts whose server has already been asked whether they were deleted. */
  readonly #askedAccounts = new Set<string>()

  constructor(needs: AccountNeeds) {
    this.#needs = needs
    this.#accountsToRelease = new Set(needs.settings.read().deleted)
    this.#idle = new IdleTimer({
      now: Date.now,
      after(ms, run) {
        const timer = setTimeout(run, ms)
        timer.unref()
        return () => clearTimeout(timer)
      },
      postActive: async () =>
        parseIdleSession((await this.request({ method: 'POST', path: '/me/sessions/active' })).body),
      fetchSession: async () => (await this.#accounts?.refreshCurrentSession()) ?? 'unknown',
      endSession: async () => {
        this.#wentIdle = true
        await this.#accounts?.endIdleSession()
      },
      signOut: () => void this.#sessionEnded(),
      notify: (notice) => this.idleNotices.emit(notice),
    })
    // the store process forgets the session when it restarts, so send it again
    const { client } = needs.store
    client.connected.on(() => void this.sendSessionToStore())
    client.multiplayer.watchSession((event) => {
      const ending = toSessionEnding((event as { reason?: unknown } | null)?.reason)
      this.#wentIdle ||= ending === 'idle'
      void this.#sessionEnded(ending)
    })
  }

  /**
   * Reads the server's URL from the environment or the settings, and connects to it if the administrator's policy
   * allows that.
   */
  selectConfiguredServer(policy = this.#policy): void {
    this.#policy = policy
    const wanted = process.env.MIRELO_SERVER || this.#needs.settings.read().server
    const { server, ignored } = chooseAllowedServer(wanted, this.#policy, '')
    if (ignored) console.warn(`[account] ${ignored} isn't a server that the administrator allows`)
    if (!server) return
    this.#setServer(server)
    this.#accounts = this.#createAccounts(server)
  }

  #setServer(server: string | null): void {
    this.#server = server
    this.#needs.store.requireSession = server !== null
  }

  get server(): string | null {
    return this.#server
  }

  get state(): AccountState {
    const own = this.#accounts
      ? { ...this.#accounts.state, server: this.#server, google: this.#google }
      : { ...SIGNED_OUT, lastServer: this.#needs.settings.read().lastServer }
    const state = this.#wentIdle && !own.user ? { ...own, wentIdle: true } : own
    const joining = this.#newServerAccounts?.state
    return joining?.signingIn ? { ...state, signingIn: true, logInAddress: joining.logInAddress } : state
  }

  get session(): AccountSession | null {
    return this.#accounts?.session ?? null
  }

  /** Resolves when the stored accounts have been read. */
  async load(): Promise<void> {
    await this.#accounts?.load()
    if (!this.session) void this.#updateLogInMethods()
  }

  /** Asks the server whether users can log in with Google, and updates the account state. */
  async #updateLogInMethods(): Promise<void> {
    const server = this.#server
    const google = server !== null && (await fetchServerStatus(server)).google === true
    if (server !== this.#server || google === this.#google) return
    this.#google = google
    this.#emitState()
  }

  #createAccounts(server: string): Accounts {
    const { data, platform } = this.#needs
    const accounts: Accounts = new Accounts({
      server,
      file: new AccountsFile(data, server, { keys: platform.keys }),
      windows: this.windows,
      userAgent: `Mirelo/${platform.app.version}`,
      openBrowser: (address) => platform.system.openExternal(address),
      fetch: (address, request) => fetch(address, request),
      stateChanged: (state) => {
        this.#rememberServers(server, state)
        if (this.#accounts === accounts || this.#newServerAccounts === accounts) this.#emitState()
      },
      sessionChanged: (session, ending) => {
        if (this.#accounts === accounts) this.#sessionChanged(server, session, ending)
      },
      accountDeleted: (userId) => {
        this.#setFilesToRelease(userId, true)
        void this.sendSessionToStore()
      },
    })
    return accounts
  }

  #emitState(): void {
    this.changes.emit(this.state)
  }

  #sessionChanged(server: string, session: AccountSession | null, ending: SessionEnding): void {
    this.#wentIdle ||= ending === 'idle'
    // the account was reported as deleted, but its user could log in: don't release its files
    if (session && this.#accountsToRelease.has(session.user.id))
      this.#setFilesToRelease(session.user.id, false)
    // Remember the last signed-in user, whose local files can be opened without signing in again. A lost session
    // doesn't change this user. After a log-out or a sign-out for inactivity, forget the user, so that the files stay
    // closed.
    if (session || ending !== 'lost') this.#rememberUser(session?.user.id ?? '')
    if (session && server !== this.#server) {
      this.#setServer(server)
      this.#needs.settings.update({ server })
      this.#emitState()
    }
    if (session) {
      this.#wentIdle = false
      switchDraftsToUser(this.#needs.platform.pageItems, session.user.id)
    }
    void this.sendSessionToStore()
    if (session) void this.#startIdleTimer(session)
    else {
      this.#idle.stop()
      void this.#updateLogInMethods()
    }
    this.sessionChanges.emit()
  }

  #rememberUser(userId: string): void {
    const { settings } = this.#needs
    if (settings.read().person !== userId) settings.update({ person: userId })
  }

  #rememberServers(server: string, { accounts }: AccountState): void {
    const { settings } = this.#needs
    const { homes = {} } = settings.read()
    const found = accounts.filter(({ id }) => homes[id] !== server).map(({ id }) => [id, server])
    if (found.length > 0) settings.update({ homes: { ...homes, ...Object.fromEntries(found) } })
  }

  #setFilesToRelease(userId: string, isWaiting: boolean): void {
    // forget the deleted account: new files would belong to it, and the next user couldn't open them
    if (this.#needs.settings.read().person === userId) this.#rememberUser('')
    if (isWaiting) this.#accountsToRelease.add(userId)
    else this.#accountsToRelease.delete(userId)
    this.#needs.settings.update({ deleted: [...this.#accountsToRelease] })
  }

  async #startIdleTimer(session: AccountSession): Promise<void> {
    this.#idle.start(null)
    const idle = await this.#accounts?.refreshCurrentSession()
    if (idle && this.session?.token === session.token) this.#idle.start(idle)
  }

  /** Sends the current session to the store process, and the ids of deleted accounts whose files it should release. */
  async sendSessionToStore(): Promise<void> {
    const { store } = this.#needs
    if (this.state.loading) return
    const { session } = this
    const { multiplayer } = store.client
    const warn = (error: unknown) => console.warn("[account] the store didn't take the session", error)
    // don't wait until the files are released: an account may have hundreds of them
    for (const userId of [...this.#accountsToRelease].filter((each) => each !== session?.user.id))
      void multiplayer
        .setSession({ userId, isDeleted: true })
        .then(() => this.#setFilesToRelease(userId, false), warn)
    const { person } = this.#needs.settings.read()
    const given = session
      ? { server: session.server, token: session.token, userId: session.user.id }
      : person === ''
        ? null
        : { userId: person }
    await multiplayer.setSession(given).catch(warn)
    void this.#findDeletedAccounts().catch(warn)
  }

  /** Returns the ids of accounts that have files on this device but aren't signed in. */
  async #findSignedOutOwners(): Promise<string[]> {
    const owners = await this.#needs.store.client.multiplayer.owners()
    const here = new Set(this.state.accounts.map(({ id }) => id))
    return owners.filter((id) => !here.has(id) && !this.#accountsToRelease.has(id))
  }

  /**
   * Finds accounts that were deleted while they weren't signed in on this device. Each server is only asked about the
   * accounts that it hosts. Otherwise, any server could make an account's files accessible by reporting the account as
   * deleted.
   */
  async #findDeletedAccounts(): Promise<void> {
    const { homes = {} } = this.#needs.settings.read()
    const unsure = (await this.#findSignedOutOwners()).filter(
      (id) => homes[id] && !this.#askedAccounts.has(id),
    )
    const asks = groupBy(unsure, (id) => homes[id]!)
    await Promise.all(
      [...asks].map(([server, ids]) => this.#checkForDeleted(server, ids.slice(0, MAX_ACCOUNTS_PER_REQUEST))),
    )
  }

  async #checkForDeleted(server: string, ids: readonly string[]): Promise<void> {
    for (const id of ids) this.#askedAccounts.add(id)
    const deleted = await fetchDeletedAccounts(server, ids)
    if (deleted) await this.#releaseFiles(deleted)
    else for (const id of ids) this.#askedAccounts.delete(id)
  }

  async #releaseFiles(userIds: readonly string[]): Promise<void> {
    if (userIds.length === 0) return
    for (const id of userIds) this.#setFilesToRelease(id, true)
    await this.sendSessionToStore()
  }

  /**
   * Releases the files of all accounts that aren't signed in, so that they open without an account. Meant for accounts
   * whose users can't log in any more. Returns the number of accounts.
   */
  async releaseFilesOfSignedOutAccounts(): Promise<number> {
    await this.load()
    const people = await this.#findSignedOutOwners()
    await this.#releaseFiles(people)
    return people.length
  }

  async #sessionEnded(ending: Exclude<SessionEnding, 'left'> = 'lost'): Promise<void> {
    const token = this.session?.token
    if (token) await this.#accounts?.removeEndedSession(token, this.#wentIdle ? 'idle' : ending)
  }

  async signIn(options?: SignInRequest): Promise<SignInResult> {
    if (!this.#accounts) {
      // no server is connected: log in to the last one again, because it has the user's shared files
      const { lastServer } = this.#needs.settings.read()
      if (lastServer) return this.connect(lastServer, options)
      return { ok: false, error: 'failed', message: t('Connect to a server first.'), state: this.state }
    }
    const result = await this.#accounts.signIn(options)
    if (result.ok) this.#needs.platform.app.toFront()
    return { ...result, state: this.state }
  }

  /** Logs in to another server. The current one stays connected until that has succeeded. */
  async connect(typedAddress: string, options?: SignInRequest): Promise<SignInResult> {
    const fail = (message: string): SignInResult => ({
      ok: false,
      error: 'failed',
      message,
      state: this.state,
    })
    const server = parseServerOrigin(typedAddress)
    if (!server) return fail(t('Enter an address such as https://files.example.com.'))
    if (chooseAllowedServer(server, this.#policy, '').ignored)
      return fail(t('Your administrator doesn’t allow this server.'))
    if ((await fetchServerStatus(server)).ok !== true)
      return fail(t('There is no Mirelo cloud service at {server}.', { server }))
    if (server === this.#server) return this.signIn(options)
    this.#newServerAccounts?.cancelSignIn()
    const before = this.#accounts
    const own = this.#createAccounts(server)
    this.#newServerAccounts = own
    const result = await own.signIn(options, async () => {
      await before?.signOutAll()
      if (before?.session || this.#newServerAccounts !== own) return false
      this.#accounts = own
      return true
    })
    if (this.#newServerAccounts === own) this.#newServerAccounts = null
    this.#emitState()
    if (result.ok) this.#needs.platform.app.toFront()
    return { ...result, state: this.state }
  }

  /**
   * Logs out of all accounts and disconnects from the server. Files on this device still belong to the accounts that
   * created them.
   */
  async disconnect(): Promise<AccountState> {
    await this.#accounts?.signOutAll()
    if (this.session) return this.state
    const lastServer = this.#server ?? undefined
    this.#accounts = null
    this.#setServer(null)
    this.#needs.settings.update({ server: undefined, lastServer })
    this.#emitState()
    await this.#needs.store.restart()
    this.sessionChanges.emit()
    return this.state
  }

  async #after(change: Promise<unknown> | undefined): Promise<AccountState> {
    await change
    return this.state
  }

  cancelSignIn(): AccountState {
    this.#newServerAccounts?.cancelSignIn()
    this.#accounts?.cancelSignIn()
    return this.state
  }
  switchTo = (userId: string) => this.#after(this.#accounts?.switchTo(userId))
  signOut = () => this.#after(this.#accounts?.signOut())
  signOutAll = () => this.#after(this.#accounts?.signOutAll())
  staySignedIn = () => this.#after(this.#idle.staySignedIn())

  async request(accountRequest: {
    method: unknown
    path: unknown
    body?: unknown
  }): Promise<AccountResponse> {
    const answer = await this.#accounts?.request(accountRequest)
    const { prefs } = (accountRequest.body ?? {}) as { prefs?: Record<string, unknown> }
    if (
      accountRequest.method === 'PATCH' &&
      accountRequest.path === '/me/profile' &&
      answer?.status === 200 &&
      prefs
    )
      this.prefsSaved.emit(prefs)
    return answer ?? { status: 401, body: { error: t('Log in first') } }
  }

  /** Restarts the inactivity timer, because the user has pressed a key or used the pointer. */
  input(): void {
    this.#idle.handleUserInput()
  }

  /** Updates the inactivity timer after the device was asleep. */
  resumeAfterSleep(): void {
    this.#idle.rescheduleAfterSleep()
  }
}

/** Returns which of the accounts were deleted. Null if the server can't be reached or is too old to answer. */
async function fetchDeletedAccounts(server: string, ids: readonly string[]): Promise<string[] | null> {
  try {
    const answer = await fetch(new URL('/accounts/deleted', server), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ids }),
      signal: AbortSignal.timeout(DELETED_ACCOUNTS_TIMEOUT),
    })
    if (!answer.ok) return null
    const { ids: deleted } = ((await answer.json()) ?? {}) as { ids?: unknown }
    return Array.isArray(deleted) ? deleted.filter((id) => ids.includes(id)) : null
  } catch {
    return null
  }
}

/**
 * Converts an address typed by the user to a URL's origin, or null if it isn't valid. If no scheme is given, it is HTTP
 * for this device and HTTPS for all others.
 */
function parseServerOrigin(typedAddress: string): string | null {
  const text = typedAddress.trim()
  const isOwn = /^(localhost|127\.|\[::1\])/.test(text)
  const address = /^https?:\/\//i.test(text) ? text : `${isOwn ? 'http' : 'https'}://${text}`
  return text && URL.canParse(address) ? new URL(address).origin : null
}
