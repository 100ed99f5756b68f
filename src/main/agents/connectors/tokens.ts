import { isObject } from '../../../shared/json.ts'
import { createCallDeduplicator } from '../../fonts/file-access.ts'
import type { EncryptedKeys } from '../encrypted-keys.ts'
import type { TokenSource } from './http-client.ts'
import { refreshTokens, type StoredTokens } from './oauth/sign-in.ts'

const RENEW_BEFORE_MS = 60_000

export const apiKeyName = (id: string) => `connector:${id}`
const storedTokensName = (id: string) => apiKeyName(`${id}:tokens`)

/** Stores the access tokens of connectors encrypted, and renews them when they expire. */
export class ConnectorTokens {
  readonly #keys: EncryptedKeys
  readonly #renewing = createCallDeduplicator<StoredTokens | null>()

  constructor(keys: EncryptedKeys) {
    this.#keys = keys
  }

  async get(id: string): Promise<StoredTokens | null> {
    const kept = await this.#keys.get(storedTokensName(id))
    try {
      const set: unknown = JSON.parse(kept ?? 'null')
      return isObject(set) && typeof set.accessToken === 'string' ? (set as unknown as StoredTokens) : null
    } catch {
      return null
    }
  }

  async store(id: string, set: StoredTokens | null): Promise<void> {
    if (set || (await this.#keys.has(storedTokensName(id))))
      await this.#keys.set(storedTokensName(id), set && JSON.stringify(set))
  }

  /**
   * Renews a connector's tokens. Concurrent callers share one renewal, because a second one would invalidate the tokens
   * of the first.
   */
  #renew(id: string): Promise<StoredTokens | null> {
    return this.#renewing(id, async () => {
      const old = await this.get(id)
      const set = old && (await refreshTokens(old))
      // don't store the new tokens if the user has signed out in the meantime
      if (!set || !(await this.get(id))) return null
      await this.store(id, set)
      return set
    }).catch(() => null)
  }

  async createTokenSource(id: string): Promise<TokenSource | undefined> {
    if (!(await this.get(id))) return undefined
    return {
      token: async () => {
        const set = await this.get(id)
        const endsSoon = set?.expiresAt !== undefined && set.expiresAt - Date.now() < RENEW_BEFORE_MS
        return ((endsSoon && (await this.#renew(id))) || set)?.accessToken ?? null
      },
      refresh: async (refused) => {
        // use the stored token if another request has already renewed it
        const now = (await this.get(id))?.accessToken
        if (now && now !== refused) return now
        return (await this.#renew(id))?.accessToken ?? null
      },
    }
  }
}
