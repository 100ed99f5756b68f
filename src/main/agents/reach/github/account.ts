import type { GithubRepo } from '../../../../shared/agents/reach/access.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { EncryptedKeys } from '../../encrypted-keys.ts'
import type { PrivateFile } from '../../private-file.ts'
import { GithubError, type GithubUrls, githubJson, rethrowAsNetworkError } from './api.ts'

export interface GithubNeeds {
  places: GithubUrls
  keys: Pick<EncryptedKeys, 'get' | 'set'>
  /** Stores the user's name on GitHub and how they signed in. The access token is stored in `keys`. */
  file: PrivateFile
  /** Id of this build's GitHub App. Without it, users can only connect with an access token. */
  clientId?: string
  now?(): number
}

export interface GithubStatus {
  connected: boolean
  login?: string
  via?: string
  deviceFlow: boolean
  /** Set if the user had connected GitHub, but the stored access token can't be decrypted any more. */
  lost?: true
}

type SignInMethod = 'token' | 'app'
export type DeviceState = 'pending' | 'connected' | 'denied' | 'expired'

const KEY = 'github'
const TOKEN = /^(?:github_pat_|ghp_|gho_|ghu_)\w{20,}$/
const SIGN_IN_MS = 30_000
const PAGE = 100
const MOST_PAGES = 3

/** The user's connection to GitHub: signs them in and stores their access token. */
export class GithubAccount {
  readonly #needs: GithubNeeds
  #deviceSignIn: { code: string; interval: number; until: number; next: number } | null = null

  constructor(needs: GithubNeeds) {
    this.#needs = needs
  }

  #now = (): number => (this.#needs.now ?? Date.now)()

  /** Returns the access token. Null if GitHub isn't connected or the token can't be decrypted. */
  token = (): Promise<string | null> => this.#needs.keys.get(KEY).catch(() => null)

  async status(): Promise<GithubStatus> {
    const deviceFlow = Boolean(this.#needs.clientId)
    const { via, login } = await this.#needs.file.read()
    if (typeof via !== 'string') return { connected: false, deviceFlow }
    if ((await this.token()) === null) return { connected: false, deviceFlow, lost: true }
    return { connected: true, deviceFlow, via, ...(typeof login === 'string' && login && { login }) }
  }

  async connectWithToken(givenToken: string): Promise<void> {
    const token = givenToken.trim()
    if (!TOKEN.test(token))
      throw new Error(t('That doesn’t look like a GitHub token: those start with github_pat_.'))
    await this.#storeToken(token, 'token')
  }

  async #storeToken(token: string, via: SignInMethod): Promise<void> {
    const signal = AbortSignal.timeout(SIGN_IN_MS)
    const { login } = await githubJson<{ login?: unknown }>(this.#needs.places, '/user', { token, signal })
    await this.#needs.keys.set(KEY, token)
    await this.#needs.file.change(() => ({ login: typeof login === 'string' ? login : '', via }))
  }

  async disconnect(): Promise<void> {
    this.#deviceSignIn = null
    await this.#needs.keys.set(KEY, null)
    await this.#needs.file.change(() => ({}))
  }

  /** Lists the repositories that the user can access, the most recently changed first. */
  async listRepos(): Promise<GithubRepo[]> {
    const token = await this.token()
    if (token === null) return []
    const found: GithubRepo[] = []
    for (let page = 1; page <= MOST_PAGES; page++) {
      const list = await githubJson<{ full_name: string; private: boolean }[]>(
        this.#needs.places,
        `/user/repos?per_page=${PAGE}&sort=pushed&page=${page}`,
        { token, signal: AbortSignal.timeout(SIGN_IN_MS) },
      )
      found.push(
        ...list.map((repo) => ({ fullName: String(repo.full_name), private: repo.private === true })),
      )
      if (list.length < PAGE) break
    }
    return found
  }

  async #post(path: string, body: object): Promise<{ ok: boolean; answer: Record<string, unknown> }> {
    const response = await rethrowAsNetworkError(
      fetch(`${this.#needs.places.web}${path}`, {
        method: 'POST',
        headers: { accept: 'application/json', 'content-type': 'application/json', 'user-agent': 'Mirelo' },
        body: JSON.stringify({ client_id: this.#needs.clientId, ...body }),
        signal: AbortSignal.timeout(SIGN_IN_MS),
      }),
    )
    const answer = (await response.json().catch(() => null)) as Record<string, unknown> | null
    return { ok: response.ok, answer: answer ?? {} }
  }

  /** Starts a sign-in for which the user enters a code on GitHub's website. */
  async startDeviceSignIn(): Promise<{ userCode: string; verificationUri: string }> {
    const { clientId, places } = this.#needs
    if (!clientId) throw new Error(t('This build has no GitHub App for signing in: use a token.'))
    const { ok, answer } = await this.#post('/login/device/code', {})
    const { device_code: code, user_code: userCode, verification_uri: uri } = answer
    if (!ok || typeof code !== 'string' || typeof userCode !== 'string')
      throw new Error(t("GitHub didn't start the sign-in. Try again, or use a token."))
    const interval = Math.max(5, Number(answer.interval) || 5) * 1000
    const until = this.#now() + (Number(answer.expires_in) || 900) * 1000
    this.#deviceSignIn = { code, interval, until, next: this.#now() + interval }
    // accept only a page of GitHub's website: the URL is opened in the user's browser, and one with another scheme
    // could start a program
    const isPage = typeof uri === 'string' && uri.startsWith(`${places.web}/`)
    return { userCode, verificationUri: isPage ? uri : `${places.web}/login/device` }
  }

  /**
   * Checks whether the user has entered the code. Can be called at any rate: GitHub is asked only as often as it
   * allows.
   */
  async pollDeviceSignIn(): Promise<{ state: DeviceState }> {
    const flow = this.#deviceSignIn
    if (!flow || this.#now() >= flow.until) {
      this.#deviceSignIn = null
      return { state: 'expired' }
    }
    if (this.#now() < flow.next) return { state: 'pending' }
    flow.next = this.#now() + flow.interval
    const { answer } = await this.#post('/login/oauth/access_token', {
      device_code: flow.code,
      grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    })
    // ignore the response if the user has disconnected or started again in the meantime
    if (this.#deviceSignIn !== flow) return { state: 'expired' }
    if (typeof answer.access_token === 'string') {
      this.#deviceSignIn = null
      await this.#storeToken(answer.access_token, 'app')
      return { state: 'connected' }
    }
    if (answer.error === 'slow_down') {
      flow.interval += 5000
      flow.next = this.#now() + flow.interval
    }
    if (answer.error !== 'expired_token' && answer.error !== 'access_denied') return { state: 'pending' }
    this.#deviceSignIn = null
    return { state: answer.error === 'access_denied' ? 'denied' : 'expired' }
  }
}

/** Returns an error message for the user. It contains GitHub's own text, which agents only get marked as untrusted. */
export function errorTextForUser(error: unknown): string {
  if (!(error instanceof GithubError)) return error instanceof Error ? error.message : String(error)
  return error.githubText ? `${error.message.replace(/\.$/, '')}: ${error.githubText}` : t(error.message)
}
