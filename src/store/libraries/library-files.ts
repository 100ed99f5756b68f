import { access, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRoomKey } from '../../shared/cloud/keys.ts'
import { messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import {
  type AssetVersion,
  countLibraryAssets,
  isLocalLibraryKey,
  isStoreError,
  type LibraryRecord,
  type LibraryVersion,
} from '../../shared/store/index.ts'
import {
  atomicWrite,
  createDurableFolder,
  fallbackIfMissing,
  readJsonOrNull,
  writeJsonAtomic,
} from '../disk/atomic-files.ts'
import { encodeInCurrentSchema, encodeSnapshot, readSnapshotFile } from '../disk/snapshot-file.ts'
import type { Log } from '../log.ts'
import type { LibraryStorage, MovedLibrary } from './local-libraries.ts'
import type { AvailableLibraries, LibraryCache } from './org/cache.ts'

/** Suffix for damaged files. They are renamed, so that the same content can be saved again under the original name. */
const DAMAGED_SUFFIX = '.damaged'

/**
 * Stores libraries in the workspace's folder, as `library.json`, `versions/<n>.json` and `assets/<key>/<hash>.kiwi`.
 */
export class LibraryFiles implements LibraryStorage {
  constructor(
    protected readonly dir: string,
    protected readonly tmpDir: string,
  ) {}

  protected isLibraryKey(name: string): boolean {
    return isLocalLibraryKey(name)
  }

  /** Reads the records of all libraries. Missing and damaged ones are rebuilt. */
  async load(log: Log): Promise<LibraryRecord[]> {
    const records: LibraryRecord[] = []
    for (const key of (await readdir(this.dir)).filter((name) => this.isLibraryKey(name))) {
      const kept = await readJsonOrNull<LibraryRecord>(join(this.dir, key, 'library.json'))
      if (kept?.libraryFileKey === key) {
        records.push(kept)
        continue
      }
      const record = await this.#rebuildRecord(key)
      log(
        'warn',
        `library ${key} has no readable library.json${record ? ': made anew from its versions' : ''}`,
      )
      if (record) records.push(record)
    }
    return records
  }

  /**
   * Rebuilds a library's record from its versions, which contain nearly everything. Without a record, the next version
   * would get the number 1 and overwrite the first one.
   */
  async #rebuildRecord(key: string): Promise<LibraryRecord | null> {
    const numbers = await this.versions(key)
    const read = await Promise.all(numbers.sort((a, b) => a - b).map((each) => this.readVersion(key, each)))
    const versions = read.filter((each) => each !== null)
    const last = versions.at(-1)
    if (!last) return null
    return {
      libraryFileKey: key,
      status: 'published',
      latestVersion: last.version,
      firstPublishedAt: versions[0]!.publishedAt,
      lastPublishedAt: last.publishedAt,
      counts: countLibraryAssets(last.assets),
      movedIn: versions.flatMap(({ changes }) =>
        changes.moved.filter((each) => each.toLibraryFileKey === key),
      ),
      _clk: {},
    }
  }

  /** Returns the numbers of the stored versions. */
  async versions(library: string): Promise<number[]> {
    const names = await readdir(join(this.dir, library, 'versions')).catch(() => [])
    return names.map((name) => Number.parseInt(name, 10)).filter((number) => number >= 1)
  }

  async loadReplacements(): Promise<[string, MovedLibrary][]> {
    const keys = (await readdir(this.dir)).filter((name) => this.isLibraryKey(name))
    const found = await Promise.all(
      keys.map(async (key): Promise<[string, MovedLibrary][]> => {
        const moved = await readJsonOrNull<MovedLibrary>(join(this.dir, key, 'moved.json'))
        return typeof moved?.to === 'string' ? [[key, { to: moved.to, at: Number(moved.at) || 0 }]] : []
      }),
    )
    return found.flat()
  }

  writeMoved(library: string, moved: MovedLibrary): Promise<void> {
    return this.#writeJson(join(this.dir, library, 'moved.json'), moved)
  }

  async #writeJson(path: string, value: unknown): Promise<void> {
    await createDurableFolder(join(path, '..'))
    await writeJsonAtomic(this.tmpDir, path, value)
  }

  writeRecord(record: LibraryRecord): Promise<void> {
    return this.#writeJson(join(this.dir, record.libraryFileKey, 'library.json'), record)
  }

  #versionPath(library: string, version: number): string {
    return join(this.dir, library, 'versions', `${version}.json`)
  }

  readVersion(library: string, version: number): Promise<LibraryVersion | null> {
    return readJsonOrNull(this.#versionPath(library, version))
  }

  writeVersion(manifest: LibraryVersion): Promise<void> {
    return this.#writeJson(this.#versionPath(manifest.libraryFileKey, manifest.version), manifest)
  }

  #payload(library: string, { key, versionHash }: AssetVersion): string {
    return join(this.dir, library, 'assets', key, `${versionHash}.kiwi`)
  }

  hasPayload(library: string, asset: AssetVersion): Promise<boolean> {
    return access(this.#payload(library, asset)).then(
      () => true,
      () => false,
    )
  }

  async readPayload(library: string, asset: AssetVersion): Promise<Uint8Array | null> {
    if (!(await this.hasPayload(library, asset))) return null
    const path = this.#payload(library, asset)
    try {
      return encodeInCurrentSchema(await readSnapshotFile(path))
    } catch (error) {
      if (isStoreError(error) && error.code === 'corrupt')
        await rename(path, `${path}${DAMAGED_SUFFIX}`).catch(() => {})
      throw error
    }
  }

  async writePayload(library: string, asset: AssetVersion, message: Uint8Array): Promise<void> {
    const path = this.#payload(library, asset)
    await createDurableFolder(join(path, '..'))
    await atomicWrite(this.tmpDir, path, encodeSnapshot(message))
  }

  async deleteVersionAndPayloads(
    library: string,
    version: number,
    payloads: readonly AssetVersion[],
  ): Promise<void> {
    const paths = [
      this.#versionPath(library, version),
      ...payloads.map((asset) => this.#payload(library, asset)),
    ]
    for (const path of paths) await rm(path, { force: true })
  }

  async deleteVersionsAndAssets(library: string): Promise<void> {
    for (const name of ['versions', 'assets']) {
      await rm(join(this.dir, library, name), { recursive: true, force: true })
    }
  }

  /**
   * Called if a file of a library can't be read while collecting the images that are still used. Throws, so that no
   * images are deleted: the unreadable file may need them.
   */
  protected handleUnreadable(error: Error): null {
    throw error
  }

  /** Returns the ids of all images that versions and assets use. */
  async blobRefs(): Promise<Set<string>> {
    const refs = new Set<string>()
    const list = (...path: string[]) =>
      readdir(join(this.dir, ...path)).catch(fallbackIfMissing<string[]>([]))
    for (const library of (await list()).filter((name) => this.isLibraryKey(name))) {
      for (const name of await list(library, 'versions')) {
        const manifest = await readJsonOrNull<LibraryVersion>(join(this.dir, library, 'versions', name))
        if (!manifest) this.handleUnreadable(new Error(`version ${name} of library ${library} can't be read`))
        else for (const { thumbnail } of manifest.assets) if (thumbnail) refs.add(thumbnail.sha1)
      }
      for (const key of await list(library, 'assets')) {
        const names = await list(library, 'assets', key)
        for (const name of names) {
          // Skip a damaged file if the same content was published again.
          if (name.endsWith(DAMAGED_SUFFIX) && names.includes(name.slice(0, -DAMAGED_SUFFIX.length))) continue
          const asset = { key, versionHash: name.replace(/\.kiwi$/, '') }
          const message = await this.readPayload(library, asset).catch((error) =>
            this.handleUnreadable(error),
          )
          if (!message) this.handleUnreadable(new Error(`asset ${key} of library ${library} can't be read`))
          else for (const id of messageImageHashes(decodeMessage(message))) refs.add(id)
        }
      }
    }
    return refs
  }
}

/**
 * Caches the organisations' libraries that an account has used. Damaged files are ignored, because everything can be
 * requested from the cloud service again.
 */
export class DiskLibraryCache extends LibraryFiles implements LibraryCache {
  protected override isLibraryKey(name: string): boolean {
    return isRoomKey(name)
  }

  protected override handleUnreadable(): null {
    return null
  }

  async records(): Promise<LibraryRecord[]> {
    await createDurableFolder(this.dir)
    return this.load(() => {})
  }

  offers(): Promise<AvailableLibraries | null> {
    return readJsonOrNull(join(this.dir, 'offers.json'))
  }

  async writeOffers(offers: AvailableLibraries): Promise<void> {
    await createDurableFolder(this.dir)
    await writeJsonAtomic(this.tmpDir, join(this.dir, 'offers.json'), offers)
  }
}
