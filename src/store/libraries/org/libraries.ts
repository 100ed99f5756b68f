import { unpackFrames } from '../../../shared/cloud/frames.ts'
import { SHA1 } from '../../../shared/cloud/keys.ts'
import { messageImageHashes } from '../../../shared/document/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { settleUntilStalled } from '../../../shared/settle-in-time.ts'
import { Emitter } from '../../../shared/store/emitter.ts'
import {
  type AssetVersion,
  compareWithLibrary,
  createAssetFinder,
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
import { isTemporaryError } from '../../cloud/retry.ts'
import { sha1Hex } from '../../cloud/schemas.ts'
import { forEachLimited } from '../../for-each-limited.ts'
import type { LibraryNotice } from '../../notifications/service.ts'
import { invalidInputError } from '../../workspace/rules.ts'
import type { AvailableLibraries, LibraryCache } from './cache.ts'
import type { LibraryCloud, LibraryHost } from './host.ts'

/** How many images are downloaded at the same time. */
const MAX_PARALLEL_IMAGES = 8
/** How long a request waits for images, in ms. Slower images are downloaded in the background. */
const IMAGE_WAIT_MS = 1000
/** A library that doesn't exist isn't requested again for this time, in ms. */
const MISSING_LIBRARY_MS = 60_000

const hasErrorCode = (error: unknown, code: StoreErrorCode) => isStoreError(error) && error.code === code
export const isOfflineError = (error: unknown) => hasErrorCode(error, 'offline')

/** The data that one account has received about its organisations' libraries. */
export interface AccountLibraries {
  cache: LibraryCache
  records: Map<string, LibraryRecord>
  offers: AvailableLibraries
  /** Loaded versions, by library and version number. */
  versions: Map<string, Map<number, LibraryVersion>>
  /** Libraries that don't exist, each with the time before which it isn't requested again. */
  absent: Map<string, number>
}

/**
 * The libraries of the signed-in user's organisations. Everything that is read from the cloud service is saved for the
 * account, so that it can be used offline.
 */
export class OrgLibraries {
  readonly events = new Emitter<LibraryEvent>()
  /** Whether the service accepts several items in one upload. Becomes false when the service refuses such an upload. */
  acceptsBundles = true
  /** The data of each account that was signed in since the start, by account id. */
  readonly #librariesByAccount = new Map<string, Promise<AccountLibraries>>()
  /** Images that are still missing, each with the library that contains it. */
  readonly #missingImages = new Map<string, string>()
  /** Images that are being downloaded, by id. */
  readonly #coming = new Map<string, Promise<boolean>>()

  constructor(
    readonly cloud: LibraryCloud,
    readonly host: LibraryHost,
  ) {}

  get signedIn(): boolean {
    return this.cloud.userId !== null
  }

  /**
   * Returns the library data of the signed-in account. A function that waits for a response keeps using the returned
   * object, because another account may sign in before the response arrives.
   */
  loadAccountLibraries(): Promise<AccountLibraries> {
    const uid = this.cloud.userId ?? ''
    let accountLibraries = this.#librariesByAccount.get(uid)
    if (!accountLibraries) {
      accountLibraries = this.#load(this.host.cacheOf(uid || 'nobody'))
      this.#librariesByAccount.set(uid, accountLibraries)
    }
    return accountLibraries
  }

  async #load(cache: LibraryCache): Promise<AccountLibraries> {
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

  /** Saves data in the background. If that fails, the data can be requested again, so the error is only logged. */
  logIfSaveFails(savePromise: Promise<unknown>): void {
    savePromise.catch((error) =>
      this.host.log('warn', 'libraries: something read from the cloud is not kept', error),
    )
  }

  /** Returns a file's metadata, and where the file is in its organisation. Throws if it belongs to none. */
  #space(fileKey: string): { file: FileMeta; space: FileSpace } {
    const file = this.host.getMeta(fileKey)
    if (!file) throw new StoreError('not-found', t('No such file'))
    const space = this.host.placeOf(fileKey)
    if (!space) throw invalidInputError('this file lies in no organization')
    return { file, space }
  }

  // ------------------------------------------------------------ the libraries of a file

  /** Returns the libraries that a file can use. Offline, these are the last known ones. */
  async listAvailable(fileKey: string): Promise<LibraryRecord[]> {
    const { space } = this.#space(fileKey)
    const accountLibraries = await this.loadAccountLibraries()
    try {
      const { client } = this.cloud
      const [{ libraries }] = await Promise.all([
        client.call('GET /libraries', { query: { file: space.key } }),
        client
          .call('GET /files/:key/libraries', { params: { key: space.key } })
          .then(({ enabled }) => this.#saveEnabledLibraries(fileKey, enabled))
          .catch((error) => this.host.log('warn', "libraries: the file's enabled libraries", error)),
      ])
      const found = libraries.filter(({ libraryFileKey }) => typeof libraryFileKey === 'string')
      for (const record of found) this.saveRecord(accountLibraries, record)
      accountLibraries.offers[space.key] = found.map(({ libraryFileKey }) => libraryFileKey)
      this.logIfSaveFails(accountLibraries.cache.writeOffers(accountLibraries.offers))
      return found
    } catch (error) {
      if (!isOfflineError(error)) throw error
      return (accountLibraries.offers[space.key] ?? []).flatMap(
        (key) => accountLibraries.records.get(key) ?? [],
      )
    }
  }

  saveRecord(accountLibraries: AccountLibraries, record: LibraryRecord): void {
    accountLibraries.records.set(record.libraryFileKey, record)
    this.logIfSaveFails(accountLibraries.cache.writeRecord(record))
  }

  /**
   * Saves which libraries the service has enabled for a file. Local libraries stay enabled, because the service doesn't
   * know them.
   */
  async #saveEnabledLibraries(fileKey: string, enabled: readonly string[]): Promise<FileMeta> {
    const { file } = this.#space(fileKey)
    const next = [...new Set([...file.enabledLibraries.filter(isLocalLibraryKey), ...enabled])]
    if (next.join() === file.enabledLibraries.join()) return structuredClone(file)
    return this.host.patchFile(fileKey, { enabledLibraries: next })
  }

  async setEnabled(fileKey: string, libraryKey: string, isEnabled: boolean): Promise<FileMeta> {
    const { space } = this.#space(fileKey)
    if (space.key === libraryKey) throw invalidInputError(t("A file can't use itself as a library"))
    const { enabled } = await this.cloud.client.call('PUT /files/:key/libraries/:library', {
      params: { key: space.key, library: libraryKey },
      body: { enabled: isEnabled },
    })
    return this.#saveEnabledLibraries(fileKey, enabled)
  }

  // ------------------------------------------------------------ reading libraries

  async getRecord(libraryKey: string): Promise<LibraryRecord | null> {
    const accountLibraries = await this.loadAccountLibraries()
    if ((accountLibraries.absent.get(libraryKey) ?? 0) > this.host.now()) return null
    try {
      const { library } = await this.cloud.client.call('GET /libraries/:library', {
        params: { library: libraryKey },
      })
      this.saveRecord(accountLibraries, library)
      return library
    } catch (error) {
      if (isOfflineError(error)) return accountLibraries.records.get(libraryKey) ?? null
      if (!hasErrorCode(error, 'not-found')) throw error
      accountLibraries.absent.set(libraryKey, this.host.now() + MISSING_LIBRARY_MS)
      return null
    }
  }

  cacheVersion(storedLibraries: AccountLibraries, manifest: LibraryVersion): LibraryVersion {
    const { libraryFileKey: key, version } = manifest
    storedLibraries.versions.set(key, (storedLibraries.versions.get(key) ?? new Map()).set(version, manifest))
    return manifest
  }

  async #kept(
    accountLibraries: AccountLibraries,
    key: string,
    version: number,
  ): Promise<LibraryVersion | null> {
    const known = accountLibraries.versions.get(key)?.get(version)
    if (known) return known
    const kept = await accountLibraries.cache.readVersion(key, version).catch(() => null)
    return kept && this.cacheVersion(accountLibraries, kept)
  }

  async newestStoredVersion(libraryKey: string): Promise<LibraryVersion | null> {
    const accountLibraries = await this.loadAccountLibraries()
    const numbers = [
      ...(accountLibraries.versions.get(libraryKey)?.keys() ?? []),
      ...(await accountLibraries.cache.versions(libraryKey).catch(() => [])),
    ]
    return numbers.length === 0 ? null : this.#kept(accountLibraries, libraryKey, Math.max(...numbers))
  }

  async getVersion(libraryKey: string, version?: number): Promise<LibraryVersion> {
    if (version !== undefined && !(Number.isInteger(version) && version >= 1))
      throw invalidInputError('bad version')
    const accountLibraries = await this.loadAccountLibraries()
    try {
      // Versions may list thousands of assets. Read the library's record first, to avoid requesting a list that hasn't
      // changed.
      const record =
        version === undefined && accountLibraries.versions.has(libraryKey)
          ? await this.getRecord(libraryKey)
          : null
      const wanted = version ?? record?.latestVersion
      const kept = wanted === undefined ? null : await this.#kept(accountLibraries, libraryKey, wanted)
      // A service that was restored from a backup may use a version number again, so the times are compared too.
      if (kept && (!record || record.lastPublishedAt === kept.publishedAt)) return kept
      const manifest = await this.cloud.client.call('GET /libraries/:library/versions/:version', {
        params: { library: libraryKey, version: String(version ?? 'latest') },
      })
      await this.#downloadMissingImages(
        libraryKey,
        manifest.assets.flatMap(({ thumbnail }) => thumbnail?.sha1 ?? []),
      )
      this.logIfSaveFails(accountLibraries.cache.writeVersion(manifest))
      return this.cacheVersion(accountLibraries, manifest)
    } catch (error) {
      const newest =
        version === undefined && isOfflineError(error) ? await this.newestStoredVersion(libraryKey) : null
      if (newest) return newest
      throw error
    }
  }

  /** Returns the newest version, or null if the library was never published. */
  async latest(libraryKey: string): Promise<LibraryVersion | null> {
    return this.getVersion(libraryKey).catch((error) => {
      if (hasErrorCode(error, 'not-found')) return null
      throw error
    })
  }

  /** Returns those images that aren't on this device. */
  async #missingAmong(ids: Iterable<string>): Promise<string[]> {
    const wanted = [...new Set(ids)].filter((id) => SHA1.test(id))
    const here = await this.host.blobs.has(wanted).catch(() => [])
    return wanted.filter((_, i) => !here[i])
  }

  /** Downloads missing images. Returns after a short time, even if some are still missing or can't be downloaded. */
  async #downloadMissingImages(library: string, ids: Iterable<string>): Promise<void> {
    const missing = await this.#missingAmong(ids)
    for (const sha1 of missing) this.#missingImages.set(sha1, library)
    const bring = async (sha1: string) => void (await this.downloadImage(sha1).catch(() => false))
    await settleUntilStalled([forEachLimited(missing, MAX_PARALLEL_IMAGES, bring)], IMAGE_WAIT_MS)
  }

  /**
   * Downloads a missing image when it is needed. If it isn't known which library contains the image, as after a
   * restart, tries all libraries that the file uses. Returns false if none of them contains it. Throws if there is no
   * connection.
   */
  downloadImage(sha1: string, fileKey?: string): Promise<boolean> {
    const known = this.#coming.get(sha1)
    if (known) return known
    const library = this.#missingImages.get(sha1)
    const libraries = library === undefined ? this.#orgLibrariesOf(fileKey) : [library]
    if (libraries.length === 0) return Promise.resolve(false)
    const coming = this.#downloadFromLibraries(sha1, libraries).finally(() => this.#coming.delete(sha1))
    this.#coming.set(sha1, coming)
    return coming
  }

  #orgLibrariesOf(fileKey: string | undefined): string[] {
    const file = fileKey === undefined ? null : this.host.getMeta(fileKey)
    return file?.enabledLibraries.filter((key) => !isLocalLibraryKey(key)) ?? []
  }

  /** Downloads an image from the first library that contains it. */
  async #downloadFromLibraries(sha1: string, libraries: readonly string[]): Promise<boolean> {
    let lacking: unknown = null
    for (const library of libraries)
      try {
        await this.#downloadBlob(library, sha1)
        this.#missingImages.delete(sha1)
        return true
      } catch (error) {
        this.host.log('warn', `libraries: picture ${sha1} of ${library}`, error)
        if (isTemporaryError(error)) lacking = error
      }
    if (lacking) throw lacking
    return false
  }

  async #downloadBlob(library: string, sha1: string): Promise<void> {
    const { bytes } = await this.cloud.client.bytes('GET /libraries/:library/blobs/:sha1', {
      params: { library, sha1 },
    })
    if ((await sha1Hex(bytes)) !== sha1) throw new StoreError('corrupt', t('This image arrived damaged'))
    await this.host.blobs.put(bytes)
    this.host.onImageDownloaded(sha1)
  }

  async diff(libraryKey: string, copiedAssets: readonly AssetVersion[]): Promise<LibraryDiff> {
    const copies = validAssetVersions(copiedAssets)
    const nothing: LibraryDiff = { latestVersion: 0, updated: [], removed: [], moved: [] }
    try {
      return await this.cloud.client.call('POST /libraries/:library/diff', {
        params: { library: libraryKey },
        body: { have: copies },
      })
    } catch (error) {
      if (hasErrorCode(error, 'not-found')) return nothing
      if (!isOfflineError(error)) throw error
      const newest = await this.newestStoredVersion(libraryKey)
      return newest ? compareWithLibrary(newest, newest.version, copies, []) : nothing
    }
  }

  async getPayloads(
    key: string,
    wants: readonly AssetVersion[],
    includesDependencies: boolean,
  ): Promise<(AssetVersion & { message: Uint8Array })[]> {
    const accountLibraries = await this.loadAccountLibraries()
    // Only the list of a version says on which other assets an asset depends. After a restart, that list may not be
    // loaded yet.
    if (includesDependencies && !accountLibraries.versions.has(key)) await this.newestStoredVersion(key)
    const list = includesDependencies
      ? await withDependencies(this.#assetFinder(accountLibraries, key), validAssetVersions(wants))
      : validAssetVersions(wants)
    const asked = new Map(list.map((asset) => [asset.key, asset]))
    const taken = new Map<string, AssetVersion & { message: Uint8Array }>()
    const missing: AssetVersion[] = []
    for (const asset of asked.values()) {
      const message = await accountLibraries.cache.readPayload(key, asset).catch(() => null)
      if (message) taken.set(asset.key, { ...asset, message })
      else missing.push(asset)
    }
    if (missing.length > 0) {
      const { bytes } = await this.cloud.client.bytes('POST /libraries/:library/payloads', {
        params: { library: key },
        body: { wants: missing, withDependencies: includesDependencies },
      })
      for (const { bytes: container, ...asset } of parsePayloadFrames(bytes)) {
        if (!isAssetKey(asset.key) || !isAssetKey(asset.versionHash) || taken.has(asset.key)) continue
        const message = await this.host.decompressAsset(container)
        taken.set(asset.key, { ...asset, message })
        this.logIfSaveFails(accountLibraries.cache.writePayload(key, asset, message))
      }
    }
    for (const { key: asset, versionHash } of asked.values())
      if (!taken.has(asset))
        this.host.log('warn', `libraries: ${key} has no asset ${asset}@${versionHash}; the others come`)
    // If a dependency is missing, the assets are still returned. But if all requested assets are missing, there is
    // nothing to return.
    const [first] = validAssetVersions(wants)
    if (first && !wants.some((asset) => taken.has(asset.key)))
      throw new StoreError('not-found', `library ${key} has no asset ${first.key}@${first.versionHash}`)
    await this.#fetchImages(key, [...taken.values()])
    const rest = [...taken.values()].filter((asset) => !asked.has(asset.key))
    return [...[...asked.keys()].flatMap((each) => taken.get(each) ?? []), ...rest]
  }

  /** Returns a function that finds an asset in the newest loaded version that lists it. */
  #assetFinder(accountLibraries: AccountLibraries, library: string) {
    const held = [...(accountLibraries.versions.get(library)?.values() ?? [])].sort(
      (a, b) => b.version - a.version,
    )
    const find = createAssetFinder(held)
    return async (key: string, versionHash: string) => find(key, versionHash)
  }

  /** Downloads the images that assets use, so that these can be drawn at once. Slow images follow later. */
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
    await this.#downloadMissingImages(library, images)
  }

  async unpublish(libraryKey: string): Promise<void> {
    await this.cloud.client.call('POST /libraries/:key/unpublish', { params: { key: libraryKey } })
    const copy = this.host.localCopyOf(libraryKey)
    if (copy) {
      const library = { ...copy.library, status: 'unpublished' as const }
      await this.host.patchFile(copy.fileKey, { library }).catch(() => {})
    }
    this.events.emit({ type: 'status', libraryFileKey: libraryKey, status: 'unpublished' })
  }

  /**
   * Called when notifications from the cloud service may have been missed. Any library may have been published or
   * removed in the meantime, so listeners must request the libraries again.
   */
  async refreshAfterMissedNotices(): Promise<void> {
    ;(await this.loadAccountLibraries()).absent.clear()
    for (const sha1 of this.#missingImages.keys()) void this.downloadImage(sha1).catch(() => {})
    this.events.emit({ type: 'missed' })
  }

  /** Handles a notification that a library was published or that its status changed. */
  async handleNotice({ libraryKey: key, version, status }: LibraryNotice): Promise<void> {
    if (typeof key !== 'string' || isLocalLibraryKey(key)) return
    ;(await this.loadAccountLibraries()).absent.delete(key)
    const copy = this.host.localCopyOf(key)
    const latestVersion = typeof version === 'number' ? version : (copy?.library.latestVersion ?? null)
    const now = typeof version === 'number' ? 'published' : status
    if (copy && (now === 'published' || now === 'unpublished'))
      await this.host.patchFile(copy.fileKey, { library: { status: now, latestVersion } }).catch(() => {})
    if (typeof version === 'number') this.events.emit({ type: 'published', libraryFileKey: key, version })
    else if (status)
      this.events.emit({ type: 'status', libraryFileKey: key, status: status as LibraryRecord['status'] })
  }
}

/** Returns the valid entries of a list of assets. The list comes from a page, so it may contain anything. */
const validAssetVersions = (pairs: readonly AssetVersion[]): AssetVersion[] =>
  (Array.isArray(pairs) ? pairs : []).flatMap(({ key, versionHash }) =>
    isAssetKey(key) && isAssetKey(versionHash) ? [{ key, versionHash }] : [],
  )

/** Splits the service's response into the contents of single assets. */
export function parsePayloadFrames(bytes: Uint8Array): (AssetVersion & { bytes: Uint8Array })[] {
  const frames = unpackFrames(bytes)?.map(({ head: { key, versionHash }, bytes }) => ({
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
