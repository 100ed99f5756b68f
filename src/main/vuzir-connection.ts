/** Stores the connection to the Vuzir service. Its access token is encrypted on disk and never reaches a page. */
import {
  type VuzirImages,
  type VuzirOutcome,
  type VuzirProgress,
  type VuzirStatus,
  type VuzirUser,
  vuzirCalls,
} from '../shared/vuzir/calls.ts'
import {
  fetchVuzirImages,
  isImageRef,
  isVuzirFileKey,
  loadVuzirUser,
  looksLikeVuzirToken,
  MAX_IMAGES_PER_PASTE,
  type VuzirService,
} from '../shared/vuzir/rest.ts'
import { registerCallHandlers, sendEventToPages } from './calls.ts'
import type { DataFolder } from './data-folder.ts'
import type { Platform } from './platform/types.ts'
import { decryptSecret, encryptSecret, type SecretOptions } from './secrets.ts'

const FILE = 'vuzir.json'
const DISCONNECTED: VuzirStatus = { connected: false, user: null }

export class VuzirConnectionStore {
  readonly #folder: DataFolder
  readonly #service: VuzirService
  readonly #sealing: SecretOptions
  /** The decrypted token; null if there is none, undefined until it is first needed. */
  #token: string | null | undefined

  constructor(folder: DataFolder, service: VuzirService, sealing: SecretOptions) {
    this.#folder = folder
    this.#service = service
    this.#sealing = sealing
  }

  /**
   * Returns whether Vuzir is connected, and as which user. A token that can't be decrypted any more counts as not
   * connected.
   */
  async status(): Promise<VuzirStatus> {
    return (await this.#readToken()) ? { connected: true, user: parseUser(this.#read().user) } : DISCONNECTED
  }

  async connect(givenToken: string): Promise<VuzirOutcome<VuzirStatus>> {
    const token = givenToken.trim()
    if (!looksLikeVuzirToken(token)) return { ok: false, error: 'invalid-token' }
    const me = await loadVuzirUser(this.#service, token)
    if (!me.ok) return me
    const user = me.value
    this.#folder.writeJson(FILE, { token: await encryptSecret(token, this.#sealing), user }, 0o600)
    this.#token = token
    return { ok: true, value: { connected: true, user } }
  }

  async disconnect(): Promise<VuzirStatus> {
    this.#folder.writeJson(FILE, {}, 0o600)
    this.#token = null
    return DISCONNECTED
  }

  async images(
    fileKey: string,
    hashes: readonly string[],
    onProgress?: VuzirProgress,
  ): Promise<VuzirOutcome<VuzirImages>> {
    if (!isVuzirFileKey(fileKey)) return { ok: false, error: 'not-found' }
    const token = await this.#readToken()
    if (!token) return { ok: false, error: 'no-token' }
    const wanted = hashes.filter(isImageRef).slice(0, MAX_IMAGES_PER_PASTE)
    return fetchVuzirImages(this.#service, token, fileKey, wanted, { onProgress })
  }

  async #readToken(): Promise<string | null> {
    if (this.#token !== undefined) return this.#token
    const { token } = this.#read()
    const opened = await decryptSecret(token, this.#sealing)
    // don't replace a token that was stored while this one was being decrypted; if decrypting has failed, try again
    // next time, because the key store may only be locked for now
    if (this.#token === undefined && (opened || !token)) this.#token = opened
    return this.#token ?? opened
  }

  #read(): { token?: unknown; user?: unknown } {
    const kept = this.#folder.readJson(FILE)
    return typeof kept === 'object' && kept !== null ? kept : {}
  }
}

function parseUser(kept: unknown): VuzirUser | null {
  const { handle, email } = (kept ?? {}) as Partial<VuzirUser>
  return typeof handle === 'string' && typeof email === 'string' ? { handle, email } : null
}

export function registerVuzirCalls(platform: Platform, vuzir: VuzirConnectionStore): void {
  registerCallHandlers(platform.channels, vuzirCalls, {
    status: () => vuzir.status(),
    connect: ({ token }) => vuzir.connect(token),
    disconnect: () => vuzir.disconnect(),
    images: ({ fileKey, hashes, job }, view) =>
      vuzir.images(fileKey, hashes, (done, total) =>
        sendEventToPages([view], vuzirCalls, 'onProgress', { job, done, total }),
      ),
  })
}
