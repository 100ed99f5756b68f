/*
 * Stores libraries in a key-value storage: a record per library, a manifest per version, asset
 * payloads, and entries for moved libraries. Keys come from `KEYS`, and an empty name gives the
 * prefix that lists a whole group. Writing a version or payload doesn't flush, while writing a
 * record or a move and deleting do, so a caller that needs the former on disk has to follow them
 * with one of these.
 */
import type { AssetVersion, LibraryRecord, LibraryVersion } from '../../shared/store/index.ts'
import type { LibraryStorage, MovedLibrary } from '../libraries/local-libraries.ts'
import { flushToDisk, KEYS, parseRecord, readMessage, writeMessage, writeRecord } from './records.ts'
import type { KeyValueStorage } from './storage.ts'

export class LibraryStorageInPage implements LibraryStorage {
  constructor(private readonly storage: KeyValueStorage) {}

  /**
   * Entries that don't parse, or that lack a `libraryFileKey`, are left out instead of failing the
   * whole load.
   */
  load(): LibraryRecord[] {
    return this.storage
      .keys(KEYS.library(''))
      .flatMap((key) => parseRecord<LibraryRecord>(this.storage.get(key)) ?? [])
      .filter((record) => record.libraryFileKey)
  }

  /**
   * The library's key is not taken from the value but from what follows the prefix in the storage
   * key. The pair is wrapped in another array because `flatMap` removes one level.
   */
  loadReplacements(): [string, MovedLibrary][] {
    return this.storage.keys(KEYS.libraryMoved('')).flatMap((key): [string, MovedLibrary][] => {
      const moved = parseRecord<MovedLibrary>(this.storage.get(key))
      return moved ? [[key.slice(KEYS.libraryMoved('').length), moved]] : []
    })
  }

  async writeMoved(library: string, moved: MovedLibrary): Promise<void> {
    writeRecord(this.storage, KEYS.libraryMoved(library), moved)
    await flushToDisk(this.storage)
  }

  async writeRecord(record: LibraryRecord): Promise<void> {
    // This calls the imported function, not the method of the same name.
    writeRecord(this.storage, KEYS.library(record.libraryFileKey), record)
    await flushToDisk(this.storage)
  }

  async readVersion(library: string, version: number): Promise<LibraryVersion | null> {
    return parseRecord(this.storage.get(KEYS.libraryVersion(library, version)))
  }

  async writeVersion(manifest: LibraryVersion): Promise<void> {
    writeRecord(this.storage, KEYS.libraryVersion(manifest.libraryFileKey, manifest.version), manifest)
  }

  async hasPayload(library: string, asset: AssetVersion): Promise<boolean> {
    const key = KEYS.libraryAsset(library, asset)
    // `has` is optional in a storage. Without it the whole payload is fetched, and only null
    // counts as absent, so an empty payload is still present.
    return this.storage.has ? this.storage.has(key) : this.storage.get(key) !== null
  }

  readPayload(library: string, asset: AssetVersion): Promise<Uint8Array | null> {
    return readMessage(this.storage, KEYS.libraryAsset(library, asset))
  }

  async writePayload(library: string, asset: AssetVersion, message: Uint8Array): Promise<void> {
    writeMessage(this.storage, KEYS.libraryAsset(library, asset), message)
  }

  /**
   * Payload keys contain the library and asset but not this version number, so `payloads` must
   * leave out assets that other versions still use. The manifest goes first: if a later removal
   * throws, payloads without a manifest remain, not a manifest without its payloads.
   */
  async deleteVersionAndPayloads(
    libraryKey: string,
    version: number,
    payloads: readonly AssetVersion[],
  ): Promise<void> {
    this.storage.remove(KEYS.libraryVersion(libraryKey, version))
    for (const asset of payloads) this.storage.remove(KEYS.libraryAsset(libraryKey, asset))
    await flushToDisk(this.storage)
  }

  /**
   * Removes by prefix, so payloads that no manifest lists go too. The library's record and its
   * moved entry are not removed here.
   */
  async deleteVersionsAndAssets(libraryKey: string): Promise<void> {
    for (const prefix of [KEYS.libraryVersions(libraryKey), KEYS.libraryAssets(libraryKey)]) {
      for (const key of this.storage.keys(prefix)) this.storage.remove(key)
    }
    await flushToDisk(this.storage)
  }
}
