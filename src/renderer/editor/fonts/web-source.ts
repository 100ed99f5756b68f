/*
 * Combines bundled fonts, Google Fonts and fonts shared with the account into one list, and reads
 * a face's bytes by the prefix of its ID. `list` first switches the shared fonts to the current
 * account, then takes them from the cache or the cloud service. Downloads go through the cache and
 * are checked before they are stored, and cache failures only cost another download. The shared
 * list belongs to one account at a time, so code that waits for a response compares the account
 * again before storing the result. Listeners hear about changes that arrive after a list was
 * returned.
 */
import {
  type FileFontScope,
  FONT_TIMEOUT_MS,
  type FontFaceEntry,
  type GoogleFamily,
  haveSameFaceIds,
  isSfnt,
  parseSharedFaces,
  type SharedFontFace,
  sfntFormat,
} from '../../../shared/fonts/face.ts'
import {
  type FamilyFile,
  familyFolderName,
  GOOGLE_FONTS_URLS,
  LICENCE_FOLDERS,
  parseGoogleFaceId,
  parseMetadataPb,
  pickFontFile,
} from '../../../shared/fonts/google.ts'
import { mergeFaces, sharedFacesForFile } from '../../../shared/fonts/match.ts'
import { sha1 } from '../source/image-store.ts'
import { BUNDLED_FACES } from './bundled.ts'
import { readBundledFont } from './desktop-source.ts'
import type { FontSource } from './font-manager.ts'

/**
 * Provides fonts to the editor in a browser, which can't read the fonts installed on the device. Downloaded font files
 * are kept in the browser's cache.
 */

export interface FontSession {
  token: string
  userId: string
}

export interface WebFontOptions {
  /** Returns the URL of the cloud service. */
  server: () => string
  /**
   * Called again whenever the session is needed, so it must return the current one, or null if
   * nobody is signed in.
   */
  session: () => FontSession | null
  onSessionChange: (listener: () => void) => () => void
  fetch?: typeof fetch
  caches?: CacheStorage
  repository?: string
}

const CACHE_NAME = 'mirelo-fonts'
const TIMEOUT_MS = 30_000
const CATALOG_RETRY_MS = 60_000
const SHARED_FONTS_MAX_AGE_MS = 5 * 60_000

export class WebFontSource implements FontSource {
  readonly #fetch: typeof fetch
  #cache: Promise<Cache | null> | undefined
  #catalog: Promise<GoogleFamily[]> | undefined
  readonly #metadata = new Map<string, Promise<{ license: string; fonts: FamilyFile[] } | null>>()
  readonly #downloads = new Map<string, Promise<Uint8Array>>()
  #shared: SharedFontFace[] = []
  /**
   * The account that `#shared` belongs to, in the form of `#account`. It is empty at the start and
   * when signed out.
   */
  #sharedFacesAccount = ''
  #refreshing: { account: string; done: Promise<boolean> } | null = null
  /**
   * Time of the last successful refresh for this account, from `performance.now()`. 0 means that
   * there was none yet, which makes `list` start one.
   */
  #refreshedAt = 0
  readonly #listeners = new Set<() => void>()

  constructor(private readonly options: WebFontOptions) {
    // The browser's `fetch` throws if it is called as a method of another object, as
    // `this.#fetch(...)` would do, hence the binding.
    this.#fetch = options.fetch ?? fetch.bind(globalThis)
    options.onSessionChange(() => void this.#refreshAndNotify())
    globalThis.addEventListener?.('focus', () => {
      // Returning to the page refreshes the shared fonts only if the last refresh is more than
      // five minutes old, so that switching windows doesn't cause a request each time.
      const due = performance.now() - this.#refreshedAt > SHARED_FONTS_MAX_AGE_MS
      if (due && options.session()) void this.#refreshAndNotify()
    })
  }

  get #base() {
    return this.options.server().replace(/\/+$/, '')
  }
  /**
   * Includes the server, so the same user ID on two servers counts as two accounts.
   */
  get #account() {
    const session = this.options.session()
    return session ? `${this.#base}\n${session.userId}` : ''
  }

  async list(scope: FileFontScope | null): Promise<FontFaceEntry[]> {
    await this.#loadCachedSharedFaces()
    if (this.#account && this.#refreshedAt === 0) {
      // Return the cached list of shared fonts at once, and refresh it in the background. If there is no cached list,
      // wait for the cloud service.
      const refreshed = this.#shared.length > 0 ? this.#refreshAndNotify() : this.refreshSharedFaces()
      // Nobody is notified in this case, because the list returned below already contains the
      // result.
      if (this.#shared.length === 0) await refreshed
    }
    const google = await this.#googleFamilies()
    return mergeFaces([], BUNDLED_FACES, google, sharedFacesForFile(this.#shared, scope))
  }

  read(face: FontFaceEntry): Promise<Uint8Array> {
    if (face.source === 'bundled') return readBundledFont(face)
    if (face.id.startsWith('g:')) return this.#readGoogleFont(face.id)
    if (face.id.startsWith('s:')) return this.#readSharedFont(face.id.slice(2))
    return Promise.reject(new Error(`no font ${face.family} ${face.style}`))
  }

  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #notifyListeners() {
    for (const listener of [...this.#listeners]) listener()
  }

  // ---------------------------------------------------------------- downloading and caching files

  #get(address: string, headers?: HeadersInit, timeoutMs = TIMEOUT_MS): Promise<Response> {
    // The time limit also covers reading the body, not just waiting for the headers.
    return this.#fetch(address, { headers, signal: AbortSignal.timeout(timeoutMs) })
  }

  #open(): Promise<Cache | null> {
    // The async wrapper also turns an exception thrown by `open` into null. The result is kept, so
    // a page without a usable cache doesn't try again and treats each lookup as a miss.
    this.#cache ??= (async () => this.options.caches?.open(CACHE_NAME) ?? null)().catch(() => null)
    return this.#cache
  }

  async #kept(key: string): Promise<Response | undefined> {
    return (await this.#open())?.match(key).catch(() => undefined)
  }

  /**
   * A failed write, for example when storage is full, is ignored, because the caller already has
   * the content.
   */
  async #writeToCache(key: string, body: Uint8Array | string, type: string): Promise<void> {
    const response = new Response(body as BodyInit, { headers: { 'content-type': type } })
    await (await this.#open())?.put(key, response).catch(() => {})
  }

  /** Downloads a file. Simultaneous requests for the same URL share one download. */
  #downloadOnce(address: string, download: () => Promise<Uint8Array>): Promise<Uint8Array> {
    const running = this.#downloads.get(address)
    if (running) return running
    const started = download()
    this.#downloads.set(address, started)
    const done = () => void this.#downloads.delete(address)
    // Passing `done` for both outcomes keeps this side chain from causing an unhandled rejection.
    // The caller still gets the error through `started`.
    started.then(done, done)
    return started
  }

  // ---------------------------------------------------------------- Google Fonts

  async #googleFamilies(): Promise<GoogleFamily[]> {
    this.#catalog ??= this.#loadCatalog()
    const loading = this.#catalog
    try {
      return await loading
    } catch {
      // Several calls may wait for the same failed promise. Only the first one gets here with it
      // still in place, so a single timer is started.
      if (this.#catalog === loading) {
        // Remember the failure for a while. Otherwise, each call would send a new request and wait until it times out.
        this.#catalog = Promise.resolve([])
        // If this attempt fails too, `#googleFamilies` sets the next timer itself. Listeners are
        // told only once families have arrived.
        setTimeout(() => {
          this.#catalog = undefined
          void this.#googleFamilies().then((families) => families.length > 0 && this.#notifyListeners())
        }, CATALOG_RETRY_MS)
      }
      return []
    }
  }

  async #loadCatalog(): Promise<GoogleFamily[]> {
    const answer = await this.#get(`${this.#base}/google-fonts/catalog`)
    if (!answer.ok) throw new Error(`google fonts: catalog ${answer.status}`)
    const { families } = (await answer.json()) as { families?: GoogleFamily[] }
    if (!families?.length) throw new Error('google fonts: empty catalog')
    return families
  }

  /**
   * Tries the licence folders in order, because a family's folder name doesn't tell which one
   * holds it. A failed request is parsed as empty text, and a folder that yields no fonts is
   * passed over.
   */
  #familyMetadata(dir: string) {
    const known = this.#metadata.get(dir)
    if (known) return known
    const asked = (async () => {
      for (const license of LICENCE_FOLDERS) {
        const address = `${this.#repository}/${license}/${dir}/METADATA.pb`
        const kept = await this.#kept(address)
        const answer = kept ?? (await this.#get(address).catch(() => undefined))
        const text = answer?.ok ? await answer.text() : ''
        const fonts = parseMetadataPb(text)
        if (fonts.length === 0) continue
        if (!kept) await this.#writeToCache(address, text, 'text/plain')
        return { license, fonts }
      }
      return null
    })()
    this.#metadata.set(dir, asked)
    const forget = () => void this.#metadata.delete(dir)
    // Forgets a family that wasn't found, so that the next read tries again. Metadata that was
    // found stays for the life of the page.
    asked.then((files) => files ?? forget(), forget)
    return asked
  }

  get #repository() {
    return this.options.repository ?? GOOGLE_FONTS_URLS.repository
  }

  /**
   * For example, `g:400:Open` leads to the folder `open`, whose metadata names `Open.ttf` for
   * weight 400, so the address ends in `/ofl/open/Open.ttf`.
   */
  async #readGoogleFont(id: string): Promise<Uint8Array> {
    const face = parseGoogleFaceId(id)
    const dir = face && familyFolderName(face.family)
    if (!face || !dir) throw new Error(`google fonts: bad id ${id}`)
    const files = await this.#familyMetadata(dir)
    const file = files && pickFontFile(files.fonts, face.weight, face.italic)
    if (!file) throw new Error(`google fonts: no file for ${face.family}`)
    const address = `${this.#repository}/${files.license}/${dir}/${encodeURIComponent(file.filename)}`
    return this.#downloadOnce(address, async () => {
      const kept = await this.#kept(address)
      const before = kept && new Uint8Array(await kept.arrayBuffer())
      // A damaged cache entry is skipped here, then downloaded again and overwritten.
      if (before && isSfnt(before)) return before
      const answer = await this.#get(address, undefined, FONT_TIMEOUT_MS)
      if (!answer.ok) throw new Error(`google fonts: ${face.family} ${answer.status}`)
      const bytes = new Uint8Array(await answer.arrayBuffer())
      if (!isSfnt(bytes)) throw new Error(`google fonts: ${face.family}: not a font`)
      await this.#writeToCache(address, bytes, 'font/ttf')
      return bytes
    })
  }

  // ---------------------------------------------------------------- fonts shared in organisations and teams

  get #listKey() {
    // Serves only as a cache key. The user ID keeps the lists of several accounts apart, while the
    // request itself goes to `/me/fonts` without it.
    return `${this.#base}/me/fonts?user=${encodeURIComponent(this.options.session()?.userId ?? '')}`
  }

  async #loadCachedSharedFaces(): Promise<void> {
    const account = this.#account
    if (this.#sharedFacesAccount === account) return
    // These fields are reset before the first await, so that no other call can see the previous
    // account's fonts while the cache is being read.
    this.#sharedFacesAccount = account
    this.#shared = []
    this.#refreshedAt = 0
    const kept = account ? await this.#kept(this.#listKey) : undefined
    const list = (await kept?.json().catch(() => null)) as { faces?: unknown } | null | undefined
    // The account may have changed during the wait, or a refresh may have filled the list. The
    // cached list must not overwrite either.
    if (this.#sharedFacesAccount === account && this.#shared.length === 0)
      this.#shared = parseSharedFaces(list?.faces)
  }

  async #refreshAndNotify() {
    if (await this.refreshSharedFaces()) this.#notifyListeners()
  }

  /** Reloads the list of fonts that are shared with the account. Resolves to true if it has changed. */
  async refreshSharedFaces(): Promise<boolean> {
    const account = this.#account
    if (this.#refreshing) {
      const { account: asked, done } = this.#refreshing
      if (asked === account) return done
      // The running request is for another account, so wait for it and then ask for the current
      // one. A change in either counts.
      const before = await done
      return (await this.refreshSharedFaces()) || before
    }
    const done = this.#fetchSharedFaces(account).finally(() => {
      this.#refreshing = null
    })
    this.#refreshing = { account, done }
    return done
  }

  async #fetchSharedFaces(account: string): Promise<boolean> {
    // Taken before the account is switched, so that losing the previous account's fonts counts as
    // a change, for example after signing out.
    const before = this.#shared
    await this.#loadCachedSharedFaces()
    const session = this.options.session()
    if (!account || !session) return !haveSameFaceIds(before, this.#shared)
    const headers = { authorization: `Bearer ${session.token}` }
    const answer = await this.#get(`${this.#base}/me/fonts`, headers).catch(() => null)
    // A 401 continues with no list, which drops the faces held in memory. After other failures,
    // the faces loaded so far stay.
    if (!answer || this.#account !== account || (!answer.ok && answer.status !== 401)) return false
    const list = answer.ok
      ? ((await answer.json().catch(() => null)) as { version?: unknown; faces?: unknown })
      : null
    // Reading the body takes time as well, so the account is compared once more before its list is
    // replaced.
    if (this.#account !== account) return false
    this.#shared = parseSharedFaces(list?.faces)
    if (answer.ok) {
      this.#refreshedAt = performance.now()
      const version = typeof list?.version === 'string' ? list.version : ''
      await this.#writeToCache(
        this.#listKey,
        JSON.stringify({ version, faces: this.#shared }),
        'application/json',
      )
      await this.#evict()
    }
    return !haveSameFaceIds(before, this.#shared)
  }

  /**
   * Deletes cached files of shared fonts that the current list no longer names. Only URLs of this
   * server that end in a SHA-1 of 40 hex digits qualify, so font lists and Google files stay.
   */
  async #evict() {
    const cache = await this.#open()
    const files = `${this.#base}/fonts/`
    const listed = new Set(this.#shared.map((face) => files + face.sha1))
    for (const { url } of (await cache?.keys().catch(() => [])) ?? []) {
      const isFile = url.startsWith(files) && /^[0-9a-f]{40}$/.test(url.slice(files.length))
      if (isFile && !listed.has(url)) await cache?.delete(url).catch(() => {})
    }
  }

  async #readSharedFont(id: string): Promise<Uint8Array> {
    await this.#loadCachedSharedFaces()
    const face = this.#shared.find((each) => each.id === id)
    const session = this.options.session()
    if (!face || !session) throw new Error(`shared fonts: no face ${id}`)
    const name = `${face.family} ${face.style}`
    // The address contains the hash of the content, so a replaced font gets a new address and an
    // old cache entry can't be mistaken for it.
    const address = `${this.#base}/fonts/${face.sha1}`
    return this.#downloadOnce(address, async () => {
      const kept = await this.#kept(address)
      // Needs no second check, because bytes are written under this address only after their hash
      // has matched.
      if (kept) return new Uint8Array(await kept.arrayBuffer())
      const headers = { authorization: `Bearer ${session.token}` }
      const answer = await this.#get(address, headers, FONT_TIMEOUT_MS)
      if (!answer.ok) throw new Error(`shared fonts: ${name}: ${answer.status}`)
      const bytes = new Uint8Array(await answer.arrayBuffer())
      if ((await sha1(bytes)) !== face.sha1 || !sfntFormat(bytes)) {
        throw new Error(`shared fonts: ${name}: not the listed file`)
      }
      await this.#writeToCache(address, bytes, `font/${face.format}`)
      return bytes
    })
  }
}
