/*
 * Publishes files of this workspace as numbered library versions and answers what files ask about
 * them: which libraries they can use, what a version lists, the content of assets, and what has
 * changed since assets were copied. Records and replacements are kept in maps that the constructor
 * fills, while versions and payloads are read through `libraryStorage`. Publishing, unpublishing,
 * deletion and replacement go through `queue`; reads don't wait for it. A publish saves payloads
 * first, then the version, then the record, so a record names a new version only once that version
 * is written. The status in the file's metadata and the event follow after that.
 */
import { t } from '../../shared/i18n/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import {
  type AssetVersion,
  compareWithLibraryHistory,
  countLibraryAssets,
  createPublishPreview,
  createRedirects,
  type FileMeta,
  isAssetKey,
  isLocalLibraryKey,
  type LibrariesRepository,
  type LibraryAsset,
  type LibraryDiff,
  type LibraryEvent,
  type LibraryRecord,
  type LibraryVersion,
  PAYLOAD_MISSING,
  type PublishAsset,
  type PublishPreview,
  type PublishRequest,
  redirectsFromLibrary,
  StoreError,
  toLibraryAsset,
  validatePublishAssets,
  withDependencies,
  withUserFacingVersions,
} from '../../shared/store/index.ts'
import type { HlcClock } from '../clock.ts'
import type { Log } from '../log.ts'
import { readPngSize } from '../png-size.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { NewVersion } from '../versions.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { LibraryVersionReader } from './library-versions.ts'

/** How many assets are saved at the same time. Each has to wait for the disk. */
const MAX_PARALLEL_ASSETS = 32

/** Records that a library's file was moved to an organisation, where another library replaces it. */
export interface MovedLibrary {
  /** The key of the organisation's library. */
  to: string
  /** When the file was moved, in ms since 1970. */
  at: number
}

/**
 * Stores libraries in the workspace's folder, or in a browser's storage. Reading something that doesn't exist returns
 * null.
 */
export interface LibraryStorage {
  writeRecord(record: LibraryRecord): Promise<void>
  readVersion(library: string, version: number): Promise<LibraryVersion | null>
  writeVersion(manifest: LibraryVersion): Promise<void>
  /**
   * If this returns true, publishing neither checks nor writes the asset's payload, so a request
   * may leave that payload out.
   */
  hasPayload(library: string, asset: AssetVersion): Promise<boolean>
  /** Returns the content of an asset, converted to the current schema. */
  readPayload(library: string, asset: AssetVersion): Promise<Uint8Array | null>
  writePayload(library: string, asset: AssetVersion, message: Uint8Array): Promise<void>
  /** Deletes what a failed attempt to publish has saved. */
  deleteVersionAndPayloads(library: string, version: number, payloads: readonly AssetVersion[]): Promise<void>
  writeMoved(library: string, moved: MovedLibrary): Promise<void>
  /** Deletes all versions of a library and the content of its assets. Its record stays. */
  deleteVersionsAndAssets(library: string): Promise<void>
}

export interface LibraryParts {
  libraryStorage: LibraryStorage
  records: Iterable<LibraryRecord>
  moved: Iterable<[library: string, moved: MovedLibrary]>
  workspace: WorkspaceModel
  hlc: HlcClock
  log: Log
  putBlob(bytes: Uint8Array, hint: { mime: string }): Promise<{ sha1: string }>
  /**
   * Adds an entry to the file's own history. A publish succeeds even if this fails.
   */
  addVersion(fileKey: string, version: NewVersion): Promise<unknown>
}

/**
 * The libraries that were published from files of this workspace. Their records are in memory. Versions and the content
 * of assets are read when needed.
 */
export class LocalLibraries implements LibrariesRepository {
  readonly events = new Emitter<LibraryEvent>()
  /**
   * Its tasks wait for `workspace.queue` in `#saveStatusInFile`. A task on that queue must
   * therefore not wait for this one, or neither would finish.
   */
  readonly queue = new SerialQueue()
  /**
   * Holds the records as they were last written. Their `status` doesn't tell whether the file is
   * in Trash or gone, so use `#withCurrentStatus` before showing or judging it.
   */
  readonly records = new Map<string, LibraryRecord>()
  readonly #moved: Map<string, MovedLibrary>
  /**
   * Must `forget` a library whenever stored versions of it are deleted, so that it doesn't answer
   * with versions that are gone.
   */
  readonly #pastVersions: LibraryVersionReader

  constructor(private readonly parts: LibraryParts) {
    this.#pastVersions = new LibraryVersionReader((library, version) =>
      parts.libraryStorage.readVersion(library, version),
    )
    this.#moved = new Map(parts.moved)
    for (const record of parts.records) this.records.set(record.libraryFileKey, record)
  }

  /**
   * Returns a copy of a library's record with its current status: if the library's file is in Trash, the library can't
   * be used.
   */
  #withCurrentStatus(record: LibraryRecord): LibraryRecord {
    const { workspace } = this.parts
    const file = workspace.files.get(record.libraryFileKey)
    // The file decides before the stored status does. A record stored as 'published' reads as
    // 'trashed' while its file is in Trash and as 'published' again after the file is restored,
    // without any write.
    const status = !file ? 'deleted' : workspace.isInTrash(file) ? 'trashed' : record.status
    // The clone lets callers change what they receive without changing the record in the map.
    return { ...structuredClone(record), status }
  }

  /**
   * Returns the record from the map itself, with its stored status, so callers must not change it.
   * Throws only for unknown and deleted libraries: those that are unpublished or in Trash pass,
   * and their versions stay readable.
   */
  #library(key: string): LibraryRecord {
    const record = this.records.get(key)
    if (!record || this.#withCurrentStatus(record).status === 'deleted') {
      throw new StoreError('not-found', `${key} is not a library`)
    }
    return record
  }

  /**
   * Leaves out `forFileKey`, because a file can't use itself as a library. Without that argument,
   * no file is left out for this reason.
   */
  async listAvailable(forFileKey?: string): Promise<LibraryRecord[]> {
    return [...this.records.values()]
      .map((record) => this.#withCurrentStatus(record))
      .filter(({ libraryFileKey: key }) => key !== forFileKey && this.isAvailableToUser(key))
  }

  /**
   * Unlike `#library`, this also returns records of deleted libraries, with that status. Null
   * means that the key was never a library here.
   */
  async getRecord(key: string): Promise<LibraryRecord | null> {
    const record = this.records.get(key)
    return record ? this.#withCurrentStatus(record) : null
  }

  isPublished(key: string): boolean {
    const record = this.records.get(key)
    return record !== undefined && this.#withCurrentStatus(record).status === 'published'
  }

  /** Whether the current user can use a library in files. False for libraries of other accounts on this device. */
  isAvailableToUser(libraryKey: string): boolean {
    const { workspace } = this.parts
    const file = workspace.files.get(libraryKey)
    return file !== undefined && this.isPublished(libraryKey) && !workspace.belongsToOtherAccount(file)
  }

  async getVersion(libraryKey: string, version?: number): Promise<LibraryVersion> {
    const record = this.#library(libraryKey)
    // Rejects 0, 1.5 and NaN before storage is asked for them.
    if (version !== undefined && !(Number.isInteger(version) && version >= 1))
      throw invalidInputError('bad version')
    const number = version ?? record.latestVersion
    const manifest = await this.parts.libraryStorage.readVersion(libraryKey, number)
    if (!manifest) throw new StoreError('not-found', `library ${libraryKey} has no version ${number}`)
    return manifest
  }

  /**
   * Returns null where `getVersion` would throw, because having no earlier version is normal for a
   * first publish. Unpublished libraries still return their last version, so publishing them again
   * is compared with it.
   */
  async #latest(key: string): Promise<LibraryVersion | null> {
    const record = this.records.get(key)
    if (!record || record.latestVersion < 1 || this.#withCurrentStatus(record).status === 'deleted')
      return null
    return this.parts.libraryStorage.readVersion(key, record.latestVersion)
  }

  /**
   * Saves nothing and doesn't wait for `queue`. `#publishVersion` makes the same comparison again,
   * so the result can differ if another publish finishes in between.
   */
  async previewPublish(libraryKey: string, assets: PublishAsset[]): Promise<PublishPreview> {
    this.parts.workspace.getMeta(libraryKey)
    validatePublishAssets(assets)
    return createPublishPreview(
      await this.#latest(libraryKey),
      assets,
      redirectsFromLibrary(this.records.values(), libraryKey),
    )
  }

  async publish(request: PublishRequest): Promise<LibraryVersion> {
    const { workspace } = this.parts
    const file = workspace.getMeta(request?.libraryFileKey)
    if (workspace.isInTrash(file)) throw new StoreError('trashed', t('This file is in Trash'))
    if (file.branch) {
      const message = t('Libraries can only be published from the main file')
      throw new StoreError('forbidden', message, { code: 'branch_cannot_publish' })
    }
    if (file.folderId === null) {
      const move = t('Move this file to a folder to publish it as a library')
      throw new StoreError('draft-cannot-publish', move)
    }
    // The request is checked before it is queued, so an invalid one fails at once and leaves
    // nothing to clean up.
    validatePublishAssets(request.assets)
    const published = new Set(request.assets.map((asset) => asset.key))
    for (const { key, fromLibraryFileKey, fromKey, mode } of request.moves ?? []) {
      // A move describes where an asset of this publish came from, so its `key` must be among the
      // published assets.
      if (!published.has(key)) throw invalidInputError(`moved asset ${key} is not in this publish`)
      const sound = isLocalLibraryKey(fromLibraryFileKey) && isAssetKey(fromKey)
      if (!sound || (mode !== 'move' && mode !== 'copy')) throw invalidInputError('bad move')
    }
    return this.queue.run(async () => {
      // Read inside the queue, so that it includes a publish that finished while this one was
      // waiting. The same object is compared again after a failure.
      const before = this.records.get(file.fileKey)
      const { baseVersion } = request
      // If the caller prepared its publish from version 3 and the library is now at 4, this is a
      // conflict. A library that was never published counts as version 0. Without `baseVersion`,
      // nothing is compared.
      if (baseVersion !== undefined && baseVersion !== (before?.latestVersion ?? 0))
        throw new StoreError('conflict', t('Someone else published this library'))
      // Filled by `#store` during the publish, so it is also complete when the publish stops
      // halfway.
      const written: AssetVersion[] = []
      try {
        return await this.#publishVersion(request, written)
      } catch (error) {
        // Delete the files that were already saved for the new version. But if the library's record already lists that
        // version, keep it, although a later step has failed.
        if (this.records.get(file.fileKey) === before) {
          // The next attempt uses the same version number again, so nothing may be remembered
          // under it.
          this.#pastVersions.forget(file.fileKey)
          // If the latest version is 3, this deletes version 4 and the payloads in `written`.
          // Errors of the cleanup are dropped, so that the caller receives the one that made the
          // publish fail.
          await this.parts.libraryStorage
            .deleteVersionAndPayloads(file.fileKey, (before?.latestVersion ?? 0) + 1, written)
            .catch(() => {})
        }
        throw error
      }
    })
  }

  /**
   * Publishes a new version. Assets whose content is new are added to `savedAssets`, so that they can be deleted after
   * a failure.
   */
  async #publishVersion(request: PublishRequest, savedAssets: AssetVersion[]): Promise<LibraryVersion> {
    const { libraryStorage, workspace, hlc, log } = this.parts
    const key = request.libraryFileKey
    const previous = await this.#latest(key)
    const preview = createPublishPreview(
      previous,
      request.assets,
      redirectsFromLibrary(this.records.values(), key),
    )
    // Taken once, so that the version, its redirects and the record carry the same time.
    const publishedAt = workspace.clock.now()
    const entries: LibraryAsset[] = []
    // 70 assets are saved in groups of 32, 32 and 6, and a group starts only when the one before
    // it has finished.
    for (let at = 0; at < request.assets.length; at += MAX_PARALLEL_ASSETS) {
      const some = request.assets.slice(at, at + MAX_PARALLEL_ASSETS)
      // Waits for the whole group even if an asset fails. With `Promise.all`, the cleanup in
      // `publish` could start while other payloads of the group are still being written, and would
      // leave them behind.
      const stored = await Promise.allSettled(
        some.map((asset) => this.#store(key, asset, previous, savedAssets)),
      )
      for (const result of stored) {
        if (result.status === 'rejected') throw result.reason
        // Results come in the order of the group, so the entries keep the order of the request.
        entries.push(result.value)
      }
    }

    const old = this.records.get(key)
    // Unpublishing keeps `latestVersion`, so numbers continue: a library unpublished at version 3
    // is published again as 4. A first publish gets 1.
    const version = (old?.latestVersion ?? 0) + 1
    const moves = createRedirects(request.moves, key, version, publishedAt, old?.movedIn)
    const keys = (assets: LibraryAsset[]) => assets.map((asset) => asset.key)
    const manifest: LibraryVersion = {
      libraryFileKey: key,
      version,
      publishedAt,
      description: typeof request.description === 'string' ? request.description : '',
      changes: {
        created: keys(preview.created),
        modified: keys(preview.modified),
        removed: keys(preview.removed),
        moved: [...preview.moved, ...moves],
      },
      assets: withUserFacingVersions(entries, previous, version),
    }
    // Has to come before the record. In the opposite order, a failure here would leave a record
    // that lists a version nobody can read.
    await libraryStorage.writeVersion(manifest)
    // Names the fields that get a new stamp in `_clk`. The others keep their old stamp: publishing
    // again without moves leaves those of `movedIn` and `firstPublishedAt` unchanged.
    const stamped = ['status', 'latestVersion', 'lastPublishedAt', 'counts']
    if (moves.length > 0) stamped.push('movedIn')
    if (!old) stamped.push('firstPublishedAt')
    const stamp = hlc.now()
    // Once this succeeds, the version counts as published, and `publish` no longer deletes it
    // after an error.
    await this.#write({
      libraryFileKey: key,
      status: 'published',
      latestVersion: version,
      firstPublishedAt: old?.firstPublishedAt ?? publishedAt,
      lastPublishedAt: publishedAt,
      counts: countLibraryAssets(manifest.assets),
      movedIn: [...(old?.movedIn ?? []), ...moves],
      _clk: { ...old?._clk, ...Object.fromEntries(stamped.map((name) => [name, stamp])) },
    })
    const description = manifest.description || null
    // The record already lists the version, so a missing history entry is only logged.
    await this.parts
      .addVersion(key, { kind: 'publish', description, libraryVersion: version })
      .catch((error) => log('warn', `${key}: publish version entry`, error))
    await this.#saveStatusInFile(key, 'published', version)
    // Sent last, so that listeners find the record and the file's metadata already updated.
    this.events.emit({ type: 'published', libraryFileKey: key, version })
    return manifest
  }

  /** Saves the content and the thumbnail of an asset. Content is identified by its digest, so it isn't saved twice. */
  async #store(
    key: string,
    asset: PublishAsset,
    previous: LibraryVersion | null,
    savedAssets: AssetVersion[],
  ): Promise<LibraryAsset> {
    const { libraryStorage, putBlob } = this.parts
    // Content that is already stored is not decoded or written again, even if the request includes
    // it.
    if (!(await libraryStorage.hasPayload(key, asset))) {
      if (!(asset.payload instanceof Uint8Array))
        throw new StoreError('invalid', `asset ${asset.key} needs its payload`, { code: PAYLOAD_MISSING })
      try {
        // The decoded message isn't needed. Decoding only ensures that unreadable content is
        // refused before it is saved.
        decodeMessage(asset.payload)
      } catch {
        throw invalidInputError(`asset ${asset.key}'s payload is not a NODE_CHANGES message`)
      }
      // Added before the write, so that a write that fails halfway is cleaned up too. Content that
      // was stored before is never added, because earlier versions may need it.
      savedAssets.push(asset)
      await libraryStorage.writePayload(key, asset, asset.payload)
    }
    // An old thumbnail is reused only for identical content. If an asset's `versionHash` has
    // changed and the request has no thumbnail, the new entry has none either.
    const old = previous?.assets.find(
      (each) => each.key === asset.key && each.versionHash === asset.versionHash,
    )
    let thumbnail = old?.thumbnail ?? null
    if (asset.thumbnailPng instanceof Uint8Array) {
      const size = readPngSize(asset.thumbnailPng)
      if (!size) throw invalidInputError(`asset ${asset.key}'s thumbnail must be a PNG`)
      const { sha1 } = await putBlob(asset.thumbnailPng, { mime: 'image/png' })
      thumbnail = { sha1, ...size }
    }
    return toLibraryAsset(asset, thumbnail)
  }

  /**
   * Storage comes first, so a failed write leaves the map as it was. Pass a new object instead of
   * changing the one in the map, because `publish` detects a stored record by its identity.
   */
  async #write(record: LibraryRecord): Promise<void> {
    await this.parts.libraryStorage.writeRecord(record)
    this.records.set(record.libraryFileKey, record)
  }

  /** Stores a library's status in the metadata of its file. */
  async #saveStatusInFile(
    key: string,
    status: 'published' | 'unpublished',
    latestVersion: number,
  ): Promise<void> {
    const { workspace } = this.parts
    // Changes to a file's metadata go through the workspace's own queue, here as in `setEnabled`.
    await workspace.queue.run(() => workspace.patchFile(key, { library: { status, latestVersion } }))
  }

  async #setStatus(record: LibraryRecord, status: LibraryRecord['status']): Promise<void> {
    // Only `status` gets a new stamp, because the other fields don't change.
    await this.#write({ ...record, status, _clk: { ...record._clk, status: this.parts.hlc.now() } })
    this.events.emit({ type: 'status', libraryFileKey: record.libraryFileKey, status })
  }

  unpublish(libraryKey: string): Promise<void> {
    return this.queue.run(async () => {
      // Looked up inside the queue, so that a publish that was requested earlier is taken into
      // account.
      const record = this.#library(libraryKey)
      // Unpublishing twice writes nothing and sends no second event.
      if (record.status === 'unpublished') return
      await this.#setStatus(record, 'unpublished')
      await this.#saveStatusInFile(libraryKey, 'unpublished', record.latestVersion)
    })
  }

  /** Deletes a library whose file was deleted permanently, with all of its versions. */
  deleteLibrary(libraryKey: string): Promise<void> {
    return this.queue.run(async () => {
      // Read directly from the map, because `#library` throws once the file is gone, which is the
      // normal case here.
      const record = this.records.get(libraryKey)
      // Compares the stored status. The current one is already 'deleted' when the file no longer
      // exists, and nothing would be cleaned up.
      if (!record || record.status === 'deleted') return
      // Written before the versions are deleted, so that the stored record doesn't offer versions
      // that no longer exist.
      await this.#setStatus(record, 'deleted')
      this.#pastVersions.forget(libraryKey)
      await this.parts.libraryStorage.deleteVersionsAndAssets(libraryKey)
    })
  }

  /** Returns the organisation's library that has replaced a local one, or null. */
  replacementOf(key: string): MovedLibrary | null {
    return this.#moved.get(key) ?? null
  }

  /** Returns the local libraries that an organisation's library has replaced. */
  librariesReplacedBy(to: string): string[] {
    return [...this.#moved].flatMap(([key, moved]) => (moved.to === to ? [key] : []))
  }

  /**
   * Notes that an organisation's library has replaced a local one. Files that use the local one are then offered the
   * organisation's.
   */
  async storeReplacement(localKey: string, replacementKey: string): Promise<void> {
    // Unknown libraries and repeated notes are ignored. A different replacement overwrites the
    // earlier one.
    if (!this.records.has(localKey) || this.#moved.get(localKey)?.to === replacementKey) return
    await this.queue.run(async () => {
      const moved = { to: replacementKey, at: this.parts.workspace.clock.now() }
      // Saved before the map changes, so a failed write doesn't offer a replacement that would be
      // lost after a restart.
      await this.parts.libraryStorage.writeMoved(localKey, moved)
      this.#moved.set(localKey, moved)
    })
  }

  async setEnabled(fileKey: string, libraryKey: string, enabled: boolean): Promise<FileMeta> {
    const { workspace } = this.parts
    const file = workspace.getMeta(fileKey)
    if (fileKey === libraryKey) throw invalidInputError(t("A file can't use itself as a library"))
    // Only enabling requires an available library. One that was unpublished or deleted can still
    // be disabled.
    if (enabled && !this.isAvailableToUser(libraryKey))
      throw new StoreError('not-found', t("That library isn't published"))
    // Nothing is written if the file already has the wanted state. The caller gets a copy, as the
    // metadata belongs to the workspace.
    if (file.enabledLibraries.includes(libraryKey) === Boolean(enabled)) return structuredClone(file)
    return workspace.queue.run(() => {
      // Read again inside the queue, because the list may have changed during the wait. Removing
      // the key first prevents duplicates: enabling c turns [a, b] into [a, b, c], and disabling a
      // turns it into [b].
      const others = workspace.getMeta(fileKey).enabledLibraries.filter((each) => each !== libraryKey)
      return workspace.patchFile(fileKey, { enabledLibraries: enabled ? [...others, libraryKey] : others })
    })
  }

  /** Finds the newest version of a library that contains an asset with exactly the content `versionHash`. */
  async findEntry(
    library: string,
    key: string,
    versionHash: string,
  ): Promise<{ asset: LibraryAsset; manifest: LibraryVersion } | null> {
    // An unknown library counts as having 0 versions.
    const latest = this.records.get(library)?.latestVersion ?? 0
    return this.#pastVersions.findAssetVersion(library, latest, { key, versionHash })
  }

  async getPayloads(
    library: string,
    wants: AssetVersion[],
    options: { withDependencies?: boolean } = {},
  ): Promise<(AssetVersion & { message: Uint8Array })[]> {
    this.#library(library)
    const find = (key: string, versionHash: string) => this.findEntry(library, key, versionHash)
    // Without the option, the finder knows no asset, so no dependencies are added to the wanted
    // assets.
    const list = await withDependencies(options?.withDependencies ? find : async () => null, wants)
    const found = await Promise.all(
      list.map(async (asset) => {
        // Malformed keys never reach storage. They are treated like assets whose content is
        // missing.
        const sound = isAssetKey(asset.key) && isAssetKey(asset.versionHash)
        const message = sound ? await this.parts.libraryStorage.readPayload(library, asset) : null
        return message ? [{ ...asset, message }] : []
      }),
    )
    // If the content of some assets is lost, the others are still returned.
    const payloads = found.flat()
    const [first] = wants
    // Throws only if none of the wanted assets was found. If A and B are wanted and only B is
    // stored, B is returned; if only a dependency of them is stored, this throws. An empty list of
    // wants returns an empty result.
    if (first && !payloads.some(({ key }) => wants.some((asset) => asset.key === key)))
      throw new StoreError('not-found', `library ${library} has no asset ${first.key}@${first.versionHash}`)
    return payloads
  }

  async diff(libraryKey: string, copiedAssets: AssetVersion[]): Promise<LibraryDiff> {
    const record = this.records.get(libraryKey)
    const latestVersion = record?.latestVersion ?? 0
    // A library that is unpublished, in Trash or deleted reports no changes, so its copies aren't
    // listed as removed.
    if (!this.isPublished(libraryKey)) return { latestVersion, updated: [], removed: [], moved: [] }
    // Searches all records, because a redirect is stored in `movedIn` of the library that received
    // the asset, not in the one it left.
    const movedOut = redirectsFromLibrary(this.records.values(), libraryKey)
    return compareWithLibraryHistory(
      await this.#latest(libraryKey),
      latestVersion,
      copiedAssets ?? [],
      movedOut,
      {
        // Lets the comparison look up a copied asset in older versions, when the latest one no
        // longer lists that content.
        entry: async (key, versionHash) =>
          (await this.findEntry(libraryKey, key, versionHash))?.asset ?? null,
        version: async (number) =>
          (await this.#pastVersions.getVersion(libraryKey, number))?.manifest ?? null,
      },
    )
  }
}
