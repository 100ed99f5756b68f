import { readFrames } from '../../../shared/cloud/frames.ts'
import { SHA1 } from '../../../shared/cloud/keys.ts'
import { messageImageHashes } from '../../../shared/document/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { inTime } from '../../../shared/in-time.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { Emitter } from '../../../shared/store/emitter.ts'
import {
  type AssetVersion,
  diffAgainst,
  entryFinder,
  type FileMeta,
  type FileSpace,
  isAssetKey,
  isLocalLibraryKey,
  isStoreError,
  type LibraryDiff,
  type LibraryEvent,
  type LibraryRecord,
  type LibraryVersion,
  StoreError,
  type StoreErrorCode,
  withDependencies,
} from '../../../shared/store/index.ts'
import { isTransient } from '../../cloud/retry.ts'
import { sha1Of } from '../../cloud/schemas.ts'
import { eachOf } from '../../each-of.ts'
import type { LibraryNotice } from '../../notifications/service.ts'
import { invalid } from '../../workspace/rules.ts'
import type { LibraryCache, Offers } from './cache.ts'
import type { LibraryCloud, LibraryHost } from './host.ts'

const PICTURES_AT_ONCE = 8
/** ms that people wait for pictures. What takes longer comes behind. */
const SOON = 1000
/** ms that nobody asks again for a library that there isn't. */
const NOT_PUBLISHED = 60_000

const isCode = (error: unknown, code: StoreErrorCode) => isStoreError(error) && error.code === code
export const isOffline = (error: unknown) => isCode(error, 'offline')

/** What is known for one account. */
export interface Shelf {
  cache: LibraryCache
  records: Map<string, LibraryRecord>
  offers: Offers
  /** By library and number. */
  versions: Map<string, Map<number, LibraryVersion>>
  /** Until when a library isn't asked for. */
  absent: Map<string, number>
}

/**
 * The libraries of the signed-in person's organisations. What was read once is kept for its account, so that it can be
 * used without a connection.
 */
export class OrgLibraries {
  readonly events = new Emitter<LibraryEvent>()
  /** Until a service refuses one. */
  takesBundles = true
  readonly #shelves = new Map<string, Promise<Shelf>>()
  /** Pictures that didn't come yet, with the library that has them. */
  readonly #late = new Map<string, string>()
  readonly #coming = new Map<string, Promise<boolean>>()

  constructor(
    readonly cloud: LibraryCloud,
    readonly host: LibraryHost,
  ) {}

  get signedIn(): boolean {
    return this.cloud.userId !== null
  }

  /** The account's own, also while an answer for it is under way and another one signs in. */
  shelf(): Promise<Shelf> {
    const uid = this.cloud.userId ?? ''
    let shelf = this.#shelves.get(uid)
    if (!shelf) {
      shelf = this.#load(this.host.cacheOf(uid || 'nobody'))
      this.#shelves.set(uid, shelf)
    }
    return shelf
  }

  async #load(cache: LibraryCache): Promise<Shelf> {
    const [records, offers] = await Promise.all([
      cache.records().catch(() => []),
      cache.offers().catch(() => null),
    ])
    return {
      cache,
      records: new Map(records.map((record) => [record.libraryFileKey, record])),
      offers: offers ?? {},
      versions: new Map(),
      absent: new Map(),
    }
  }

  /** Nobody waits for the disk, and nothing fails with it. */
  keep(writing: Promise<unknown>): void {
    writing.catch((error) =>
      this.host.log('warn', 'libraries: something read from the cloud is not kept', error),
    )
  }

  #space(fileKey: string): { file: FileMeta; space: FileSpace } {
    const file = this.host.getMeta(fileKey)
    if (!file) throw new StoreError('not-found', t('No such file'))
    const space = this.host.placeOf(fileKey)
    if (!space) throw invalid('this file lies in no organization')
    return { file, space }
  }

  // ------------------------------------------------------------------------------------------------- in files

  async listAvailable(fileKey: string): Promise<LibraryRecord[]> {
    const { space } = this.#space(fileKey)
    const shelf = await this.shelf()
    try {
      const { client } = this.cloud
      const [{ libraries }] = await Promise.all([
        client.call('GET /libraries', { query: { file: space.key } }),
        client
          .call('GET /files/:key/libraries', { params: { key: space.key } })
          .then(({ enabled }) => this.#adopt(fileKey, enabled))
          .catch((error) => this.host.log('warn', "libraries: the file's enabled libraries", error)),
      ])
      const found = libraries.filter(({ libraryFileKey }) => typeof libraryFileKey === 'string')
      for (const record of found) this.keepRecord(shelf, record)
      shelf.offers[space.key] = found.map(({ libraryFileKey }) => libraryFileKey)
      this.keep(shelf.cache.writeOffers(shelf.offers))
      return found
    } catch (error) {
      if (!isOffline(error)) throw error
      return (shelf.offers[space.key] ?? []).flatMap((key) => shelf.records.get(key) ?? [])
    }
  }

  keepRecord(shelf: Shelf, record: LibraryRecord): void {
    shelf.records.set(record.libraryFileKey, record)
    this.keep(shelf.cache.writeRecord(record))
  }

  /** Local libraries are this computer's alone: the service knows of the others. */
  async #adopt(fileKey: string, enabled: readonly string[]): Promise<FileMeta> {
    const { file } = this.#space(fileKey)
    const next = [...new Set([...file.enabledLibraries.filter(isLocalLibraryKey), ...enabled])]
    if (next.join() === file.enabledLibraries.join()) return structuredClone(file)
    return this.host.patchFile(fileKey, { enabledLibraries: next })
  }

  async setEnabled(fileKey: string, library: string, isOn: boolean): Promise<FileMeta> {
    const { space } = this.#space(fileKey)
    if (space.key === library) throw invalid(t("A file can't use itself as a library"))
    const { enabled } = await this.cloud.client.call('PUT /files/:key/libraries/:library', {
      params: { key: space.key, library },
      body: { enabled: isOn },
    })
    return this.#adopt(fileKey, enabled)
  }

  // ------------------------------------------------------------------------------------------------- libraries

  async getRecord(key: string): Promise<LibraryRecord | null> {
    const shelf = await this.shelf()
    if ((shelf.absent.get(key) ?? 0) > this.host.now()) return null
    try {
      const { library } = await this.cloud.client.call('GET /libraries/:library', {
        params: { library: key },
      })
      this.keepRecord(shelf, library)
      return library
    } catch (error) {
      if (isOffline(error)) return shelf.records.get(key) ?? null
      if (!isCode(error, 'not-found')) throw error
      shelf.absent.set(key, this.host.now() + NOT_PUBLISHED)
      return null
    }
  }

  remember(shelf: Shelf, manifest: LibraryVersion): LibraryVersion {
    const { libraryFileKey: key, version } = manifest
    shelf.versions.set(key, (shelf.versions.get(key) ?? new Map()).set(version, manifest))
    return manifest
  }

  async #kept(shelf: Shelf, key: string, version: number): Promise<LibraryVersion | null> {
    const known = shelf.versions.get(key)?.get(version)
    if (known) return known
    const kept = await shelf.cache.readVersion(key, version).catch(() => null)
    return kept && this.remember(shelf, kept)
  }

  /** The newest version that is on this computer. */
  async newestHere(key: string): Promise<LibraryVersion | null> {
    const shelf = await this.shelf()
    const numbers = [
      ...(shelf.versions.get(key)?.keys() ?? []),
      ...(await shelf.cache.versions(key).catch(() => [])),
    ]
    return numbers.length === 0 ? null : this.#kept(shelf, key, Math.max(...numbers))
  }

  async getVersion(key: string, version?: number): Promise<LibraryVersion> {
    if (version !== undefined && !(Number.isInteger(version) && version >= 1)) throw invalid('bad version')
    const shelf = await this.shelf()
    try {
      // a list may hold thousands of assets: it isn't read again to learn that nothing is new
      const record = version === undefined && shelf.versions.has(key) ? await this.getRecord(key) : null
      const wanted = version ?? record?.latestVersion
      const kept = wanted === undefined ? null : await this.#kept(shelf, key, wanted)
      // a service that was restored from a backup gives a number again
      if (kept && (!record || record.lastPublishedAt === kept.publishedAt)) return kept
      const manifest = await this.cloud.client.call('GET /libraries/:library/versions/:version', {
        params: { library: key, version: String(version ?? 'latest') },
      })
      await this.#fetchPictures(
        key,
        manifest.assets.flatMap(({ thumbnail }) => thumbnail?.sha1 ?? []),
      )
      this.keep(shelf.cache.writeVersion(manifest))
      return this.remember(shelf, manifest)
    } catch (error) {
      const newest = version === undefined && isOffline(error) ? await this.newestHere(key) : null
      if (newest) return newest
      throw error
    }
  }

  /** Null for a library that was never published. */
  async latest(key: string): Promise<LibraryVersion | null> {
    return this.getVersion(key).catch((error) => {
      if (isCode(error, 'not-found')) return null
      throw error
    })
  }

  async #lacking(ids: Iterable<string>): Promise<string[]> {
    const wanted = [...new Set(ids)].filter((id) => SHA1.test(id))
    const here = await this.host.blobs.has(wanted).catch(() => [])
    return wanted.filter((_, i) => !here[i])
  }

  /** Gets pictures, and lets nobody wait for one that is slow, or can't be had. */
  async #fetchPictures(library: string, ids: Iterable<string>): Promise<void> {
    const missing = await this.#lacking(ids)
    for (const sha1 of missing) this.#late.set(sha1, library)
    const bring = async (sha1: string) => void (await this.comes(sha1).catch(() => false))
    await inTime([eachOf(missing, PICTURES_AT_ONCE, bring)], SOON)
  }

  /**
   * Somebody wants a picture that isn't here: whether a library gave it. After a start nobody knows any more which one has
   * it: those that `fileKey` uses are asked. Fails where only the connection is lacking.
   */
  comes(sha1: string, fileKey?: string): Promise<boolean> {
    const known = this.#coming.get(sha1)
    if (known) return known
    const library = this.#late.get(sha1)
    const libraries = library === undefined ? this.#usedBy(fileKey) : [library]
    if (libraries.length === 0) return Promise.resolve(false)
    const coming = this.#bring(sha1, libraries).finally(() => this.#coming.delete(sha1))
    this.#coming.set(sha1, coming)
    return coming
  }

  #usedBy(fileKey: string | undefined): string[] {
    const file = fileKey === undefined ? null : this.host.getMeta(fileKey)
    return file?.enabledLibraries.filter((key) => !isLocalLibraryKey(key)) ?? []
  }

  async #bring(sha1: string, libraries: readonly string[]): Promise<boolean> {
    let lacking: unknown = null
    for (const library of libraries)
      try {
        await this.#fetchBlob(library, sha1)
        this.#late.delete(sha1)
        return true
      } catch (error) {
        this.host.log('warn', `libraries: picture ${sha1} of ${library}`, error)
        if (isTransient(error)) lacking = error
      }
    if (lacking) throw lacking
    return false
  }

  async #fetchBlob(library: string, sha1: string): Promise<void> {
    const { bytes } = await this.cloud.client.bytes('GET /libraries/:library/blobs/:sha1', {
      params: { library, sha1 },
    })
    if ((await sha1Of(bytes)) !== sha1) throw new StoreError('corrupt', t('This image arrived damaged'))
    await this.host.blobs.put(bytes)
    this.host.arrived(sha1)
  }

  async diff(key: string, have: readonly AssetVersion[]): Promise<LibraryDiff> {
    const copies = soundPairs(have)
    const nothing: LibraryDiff = { latestVersion: 0, updated: [], removed: [], moved: [] }
    try {
      return await this.cloud.client.call('POST /libraries/:library/diff', {
        params: { library: key },
        body: { have: copies },
      })
    } catch (error) {
      if (isCode(error, 'not-found')) return nothing
      if (!isOffline(error)) throw error
      const newest = await this.newestHere(key)
      return newest ? diffAgainst(newest, newest.version, copies, []) : nothing
    }
  }

  async getPayloads(
    key: string,
    wants: readonly AssetVersion[],
    isClosed: boolean,
  ): Promise<(AssetVersion & { message: Uint8Array })[]> {
    const shelf = await this.shelf()
    // only its list says what an asset needs, and after a start nobody may have read it yet
    if (isClosed && !shelf.versions.has(key)) await this.newestHere(key)
    const list = isClosed
      ? await withDependencies(this.#entryIn(shelf, key), soundPairs(wants))
      : soundPairs(wants)
    const asked = new Map(list.map((asset) => [asset.key, asset]))
    const taken = new Map<string, AssetVersion & { message: Uint8Array }>()
    const missing: AssetVersion[] = []
    for (const asset of asked.values()) {
      const message = await shelf.cache.readPayload(key, asset).catch(() => null)
      if (message) taken.set(asset.key, { ...asset, message })
      else missing.push(asset)
    }
    if (missing.length > 0) {
      const { bytes } = await this.cloud.client.bytes('POST /libraries/:library/payloads', {
        params: { library: key },
        body: { wants: missing, withDependencies: isClosed },
      })
      for (const { bytes: container, ...asset } of parsePayloadFrames(bytes)) {
        if (!isAssetKey(asset.key) || !isAssetKey(asset.versionHash) || taken.has(asset.key)) continue
        const message = await this.host.unpack(container)
        taken.set(asset.key, { ...asset, message })
        this.keep(shelf.cache.writePayload(key, asset, message))
      }
    }
    for (const { key: asset, versionHash } of asked.values())
      if (!taken.has(asset))
        this.host.log('warn', `libraries: ${key} has no asset ${asset}@${versionHash}; the others come`)
    // what is wanted may lack one that it needs, but with none of it there is nothing to bring
    const [first] = soundPairs(wants)
    if (first && !wants.some((asset) => taken.has(asset.key)))
      throw new StoreError('not-found', `library ${key} has no asset ${first.key}@${first.versionHash}`)
    await this.#fetchImages(key, [...taken.values()])
    const rest = [...taken.values()].filter((asset) => !asked.has(asset.key))
    return [...[...asked.keys()].flatMap((each) => taken.get(each) ?? []), ...rest]
  }

  /** Finds an asset's state in the newest version held that lists it. */
  #entryIn(shelf: Shelf, library: string) {
    const held = [...(shelf.versions.get(library)?.values() ?? [])].sort((a, b) => b.version - a.version)
    const find = entryFinder(held)
    return async (key: string, versionHash: string) => find(key, versionHash)
  }

  /** What payloads show is here before anybody draws them, where it comes in time. */
  async #fetchImages(
    library: string,
    payloads: readonly { key: string; message: Uint8Array }[],
  ): Promise<void> {
    const images = payloads.flatMap(({ key, message }) => {
      try {
        return [...messageImageHashes(decodeMessage(message))]
      } catch (error) {
        this.host.log('warn', `libraries: ${library}/${key} is unreadable`, error)
        return []
      }
    })
    await this.#fetchPictures(library, images)
  }

  async unpublish(key: string): Promise<void> {
    await this.cloud.client.call('POST /libraries/:key/unpublish', { params: { key } })
    const copy = this.host.copyOf(key)
    if (copy) {
      const library = { ...copy.library, status: 'unpublished' as const }
      await this.host.patchFile(copy.fileKey, { library }).catch(() => {})
    }
    this.events.emit({ type: 'status', libraryFileKey: key, status: 'unpublished' })
  }

  /** Any library may have been published or taken away meanwhile. */
  async missed(): Promise<void> {
    ;(await this.shelf()).absent.clear()
    for (const sha1 of this.#late.keys()) void this.comes(sha1).catch(() => {})
    this.events.emit({ type: 'missed' })
  }

  /** The inbox tells of a library. */
  async notice({ libraryKey: key, version, status }: LibraryNotice): Promise<void> {
    if (typeof key !== 'string' || isLocalLibraryKey(key)) return
    ;(await this.shelf()).absent.delete(key)
    const copy = this.host.copyOf(key)
    const latestVersion = typeof version === 'number' ? version : (copy?.library.latestVersion ?? null)
    const now = typeof version === 'number' ? 'published' : status
    if (copy && (now === 'published' || now === 'unpublished'))
      await this.host.patchFile(copy.fileKey, { library: { status: now, latestVersion } }).catch(() => {})
    if (typeof version === 'number') this.events.emit({ type: 'published', libraryFileKey: key, version })
    else if (status)
      this.events.emit({ type: 'status', libraryFileKey: key, status: status as LibraryRecord['status'] })
  }
}

const soundPairs = (pairs: readonly AssetVersion[]): AssetVersion[] =>
  (Array.isArray(pairs) ? pairs : []).flatMap(({ key, versionHash }) =>
    isAssetKey(key) && isAssetKey(versionHash) ? [{ key, versionHash }] : [],
  )

export function parsePayloadFrames(bytes: Uint8Array): (AssetVersion & { bytes: Uint8Array })[] {
  const frames = readFrames(bytes)?.map(({ head: { key, versionHash }, bytes }) => ({
    key,
    versionHash,
    bytes,
  }))
  const isSound = (frame: object): frame is AssetVersion & { bytes: Uint8Array } => {
    const { key, versionHash } = frame as Record<string, unknown>
    return typeof key === 'string' && typeof versionHash === 'string'
  }
  if (!frames?.every(isSound)) throw new StoreError('corrupt', t("The library's payloads couldn't be read"))
  return frames
}
