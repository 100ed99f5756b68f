/*
 * Detects the agent programs and model servers for chats and carries out the user's actions on
 * them. An id with a CLI spec leads to an installed program; other ids are looked up among the
 * local servers and those in the settings. The detected list is cached briefly, and actions that
 * may change it drop the cache, so that the next request detects again. A server's label and URL
 * are in the settings, while its key is kept apart under the same id.
 */
import { randomUUID } from 'node:crypto'
import type { AgentSettings } from '../../shared/agents/calls.ts'
import type {
  AuthState,
  InstallResult,
  ProviderInfo,
  ProviderTest,
  UsageInfo,
} from '../../shared/agents/providers.ts'
import { t } from '../../shared/i18n/index.ts'
import { findCliSpec } from '../ai/cli/specs.ts'
import { LOCAL_SERVERS, listModels, type ModelServer, trimBase } from '../ai/servers/models.ts'
import { createCallDeduplicator } from '../fonts/file-access.ts'
import type { EncryptedKeys } from './encrypted-keys.ts'
import type { PrivateFile } from './private-file.ts'
import { ProgramAccounts, type ProgramFolders } from './programs/accounts.ts'
import { detectProviders } from './programs/detect-providers.ts'
import { cliPath } from './programs/find-program.ts'
import { installProgram } from './programs/install.ts'
import { runProgram } from './programs/run-program.ts'
import { PlanUsage } from './programs/usage.ts'
import { toAgentSettings } from './settings.ts'

const FRESH_MS = 15_000
const VERSION_MS = 8000
const TEST_MS = 3000
const MOST_LABEL = 80

/**
 * Whether a model server's URL has no path. Users often know only the host and port, but most servers expect "/v1"
 * behind them.
 */
const hasNoPath = (baseUrl: string) => URL.parse(baseUrl)?.pathname === '/'

export interface ProvidersNeeds extends ProgramFolders {
  settings: PrivateFile
  keys: EncryptedKeys
  openPage(url: string): void
  /** Called with the providers found so far while others are still being checked. */
  onFound(list: ProviderInfo[]): void
}

/**
 * The agent programs and model servers that can respond in chats. Finds, tests and installs them, and signs the user
 * in.
 */
export class Providers {
  readonly accounts: ProgramAccounts
  readonly #needs: ProvidersNeeds
  readonly #usage: PlanUsage
  readonly #installing = createCallDeduplicator<InstallResult>()
  /**
   * Holds the promise and not its result, so callers that come during a detection wait for the
   * same one.
   */
  #cachedList: { at: number; list: Promise<ProviderInfo[]> } | null = null

  constructor(needs: ProvidersNeeds) {
    this.#needs = needs
    this.accounts = new ProgramAccounts(needs)
    this.#usage = new PlanUsage(needs.work)
  }

  list(skipCache = false): Promise<ProviderInfo[]> {
    if (this.#cachedList && !skipCache && Date.now() - this.#cachedList.at < FRESH_MS)
      return this.#cachedList.list
    const known = { at: Date.now(), list: this.#detect() }
    this.#cachedList = known
    // A failed detection must not stay cached, or callers would get the same error for 15 seconds.
    // The caller still receives the rejection through the returned promise.
    known.list.catch(() => this.#clearCache())
    return known.list
  }

  #clearCache(): void {
    this.#cachedList = null
  }

  async #addedServers(): Promise<ModelServer[]> {
    return toAgentSettings(await this.#needs.settings.read()).custom
  }

  async #detect(): Promise<ProviderInfo[]> {
    const { keys, settings } = this.#needs
    const own = await this.#addedServers()
    // The entries only say whether a key exists. The key itself is read through the callback below
    // when it is needed.
    const custom = await Promise.all(
      own.map(async (server) => ({ ...server, hasKey: await keys.has(server.id) })),
    )
    const list = await detectProviders(custom, (id) => keys.get(id), {
      authOf: (spec, path) => this.accounts.cliAuthStatus(spec, path),
      modelsOf: ({ id }) => this.accounts.models.get(id),
      found: this.#needs.onFound,
    })
    // earlier versions stored URLs without completing them: add "/v1" where that works
    const silent = own.filter(
      ({ id, baseUrl }) => hasNoPath(baseUrl) && list.some((info) => info.id === id && !info.available),
    )
    const listing = await Promise.all(
      silent.map(async ({ id, baseUrl }) => {
        const apiKey = await keys.get(id)
        // An error counts as "no models", so one unreachable server doesn't make the whole
        // detection fail.
        const models = await listModels(`${baseUrl}/v1`, { apiKey }).catch(() => [])
        // The empty array disappears in `flat()` below: ['a', [], 'b'] becomes ['a', 'b'].
        return models.length > 0 ? id : []
      }),
    )
    const found = listing.flat()
    if (found.length === 0) return list
    // The settings may have changed while the servers were being asked, so the current URL is
    // checked again. This keeps "/v1" from being added to a URL that has a path by now.
    await settings.change((now) => ({
      ...now,
      custom: toAgentSettings(now).custom.map((server) =>
        found.includes(server.id) && hasNoPath(server.baseUrl)
          ? { ...server, baseUrl: `${server.baseUrl}/v1` }
          : server,
      ),
    }))
    return this.#detect()
  }

  /** Returns a model server with its API key, or null if there is none with this id. */
  async serverRoute(id: string): Promise<(ModelServer & { apiKey?: string }) | null> {
    // Local servers come first, so one of them wins if an added server has the same id.
    const found = [...LOCAL_SERVERS, ...(await this.#addedServers())].find((server) => server.id === id)
    if (!found) return null
    const { label, baseUrl } = found
    const apiKey = await this.#needs.keys.get(id)
    return { id, label, baseUrl, ...(apiKey && { apiKey }) }
  }

  async test(providerId: string): Promise<ProviderTest> {
    const answer = await this.#testProvider(providerId)
    // The test may have found another state than the cached list shows, so the next request must
    // detect again.
    this.#clearCache()
    return answer
  }

  async #testProvider(providerId: string): Promise<ProviderTest> {
    const failed = (error: string): ProviderTest => ({ ok: false, models: [], error })
    const spec = findCliSpec(providerId)
    if (!spec) return this.#testServer(providerId, failed)
    const path = await cliPath(spec)
    if (!path)
      return failed(
        `${spec.bins[0]} isn't installed (looked on PATH and in ~/.local/bin, /opt/homebrew/bin, /usr/local/bin)`,
      )
    const { stdout } = await runProgram(path, ['--version'], { cwd: this.#needs.work, ms: VERSION_MS })
    // The exit code isn't looked at: a program counts as working if it prints something. Only the
    // first line is kept, and empty output gives an empty string, which fails the check below.
    const version = stdout.trim().split('\n')[0]
    if (!version) return failed(`${path} didn't answer --version`)
    const { state } = await this.accounts.cliAuthStatus(spec, path)
    if (state !== 'connected') return failed(`${version} — signed out: use Sign in`)
    // Models known for the account take precedence over the list in the spec, which is copied
    // because the spec is shared.
    return { ok: true, models: this.accounts.models.get(spec.id)?.models ?? [...spec.models], version }
  }

  async #testServer(id: string, failed: (error: string) => ProviderTest): Promise<ProviderTest> {
    const server = await this.serverRoute(id)
    if (!server) return failed(t('Unknown provider'))
    try {
      const models = await listModels(server.baseUrl, { apiKey: server.apiKey, timeoutMs: TEST_MS })
      return models.length > 0
        ? { ok: true, models }
        : failed(t('The server answers but has no models loaded'))
    } catch (error) {
      return failed(`${server.baseUrl}: ${(error as Error).message}`)
    }
  }

  async addServer(newServer: { label: string; baseUrl: string; apiKey?: string }): Promise<AgentSettings> {
    const { settings, keys } = this.#needs
    let baseUrl = trimBase(newServer.baseUrl)
    // Both checks are needed: "localhost:8080" can be parsed, with "localhost:" as its scheme, but
    // isn't a web address, and the pattern alone would accept a malformed host.
    if (!/^https?:\/\/\S+$/i.test(baseUrl) || !URL.canParse(baseUrl))
      throw new Error(t('A base URL like {example}', { example: 'http://localhost:8080/v1' }))
    const { apiKey } = newServer
    if (hasNoPath(baseUrl)) {
      const models = await listModels(baseUrl, { apiKey }).catch(() => [])
      if (models.length === 0) baseUrl += '/v1'
    }
    const id = `custom:${randomUUID().slice(0, 8)}`
    // A blank label is replaced by the host with its port, such as "localhost:8080".
    const label = (newServer.label.trim() || new URL(baseUrl).host).slice(0, MOST_LABEL)
    // store the key first: if that fails, no server without a key is added
    if (apiKey) await keys.set(id, apiKey)
    const stored = await settings.change((now) => ({
      ...now,
      custom: [...toAgentSettings(now).custom, { id, label, baseUrl }],
    }))
    this.#clearCache()
    return toAgentSettings(stored)
  }

  async removeServer(id: string): Promise<AgentSettings> {
    const { settings, keys } = this.#needs
    // The server and its selection go in the same change, so the stored settings don't keep a
    // removed server as the chosen provider.
    const stored = await settings.change((now) => ({
      ...now,
      custom: toAgentSettings(now).custom.filter((server) => server.id !== id),
      ...(now.providerId === id && { providerId: null }),
    }))
    // clear the cache first: pages are notified of the change and request the list again
    this.#clearCache()
    if (await keys.has(id)) await keys.set(id, null)
    return toAgentSettings(stored)
  }

  signIn(providerId: string): Promise<AuthState> {
    this.#clearCache()
    return this.accounts.signIn(providerId)
  }

  signOut(providerId: string): Promise<AuthState> {
    this.#clearCache()
    // Cleared a second time at the end, even after a failure, because a list requested during the
    // sign-out may have cached the old state.
    return this.accounts.signOut(providerId).finally(() => this.#clearCache())
  }

  usage(providerId: string, skipCache = false): Promise<UsageInfo | null> {
    return this.#usage.usageOf(providerId, skipCache)
  }

  async install(providerId: string): Promise<InstallResult> {
    const found = findCliSpec(providerId) ?? LOCAL_SERVERS.find(({ id }) => id === providerId)
    if (!found) return { ok: false, error: t('Unknown agent') }
    // Servers without `bins` get an empty list, while a spec's own `bins` override it. The cache
    // is also dropped after a failed installation.
    return this.#installing(providerId, () =>
      installProgram({ bins: [], ...found }, this.#needs).finally(() => this.#clearCache()),
    )
  }

  stop(): void {
    this.accounts.stop()
  }
}
